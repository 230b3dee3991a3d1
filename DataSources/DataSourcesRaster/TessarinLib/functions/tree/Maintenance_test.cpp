/*
 * Checks dataset repair, object listing and advance statistics against small fakes. MovedData
 * stands in for the path repair service while it is registered, and its static table decides which
 * folders have a new place. CountingFunction counts the calls it gets and answers with a fixed
 * result, which shows where the statistics walk stopped. EndlessName gives that walk a tree
 * without leaves.
 */
#include <gmock/gmock.h>
#include "functions/tree/TreeFixture.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

struct MovedData : ComObject<MovedData, IPathRepair> {
    // Shared by all instances, because the code under test creates the service itself and a test
    // cannot reach that object. The keys are whole folder paths, as Repair passes the path of the
    // workspace and not that of the file.
    static inline std::map<String, String> newPaths;
    HRESULT Repair(BSTR stored, BSTR* repaired) override {
        const auto entry = newPaths.find(stored);
        *repaired = entry == newPaths.end() ? nullptr : entry->second.ToBSTR();
        return *repaired ? S_OK : S_FALSE;
    }
};

struct CountingFunction : ComObject<CountingFunction, BasicFunction> {
    CountingFunction(HRESULT answer, int32_t& count) : ComObject(norvVeltisVersionOldest), answer(answer), count(count) {}
    HRESULT GetClassID(GUID*) override { return E_NOTIMPL; }
    HRESULT ComputeStatsHistogram() override { ++count; return answer; }
    const HRESULT answer;
    // Refers to a counter of the test, which must outlive the function.
    int32_t& count;
};

struct EndlessName : ComObject<EndlessName, IName> {  // a file that names itself twice
    HRESULT put_NameString(BSTR) override { return E_NOTIMPL; }
    HRESULT get_NameString(BSTR*) override { return E_NOTIMPL; }
    HRESULT Open(IUnknown** object) override {
        // Each Open makes two new objects, so level n of the tree holds 2^n names, 1024 at the
        // tenth. Recognising a node that was visited before cannot end such a walk.
        return query<IUnknown>(makeArray({makeObject<EndlessName>()->asUnknown(), makeObject<EndlessName>()->asUnknown()})).copyTo(object);
    }
};

String textOf(const std::filesystem::path& path) { return String816(path.c_str()); }

}

TEST(Maintenance, OpensDataThatMoved) {
    const RegisterClass<MovedData> registration(CLSID_PathRepair);
    const TemporaryFolder folder;
    std::filesystem::create_directory(folder / "old");
    ComPtr<IName> name;
    const auto dataset = makeFile(folder / "old/a.tif", {.columns = 2, .rows = 1});
    check(query<IDataset>(dataset)->get_FullName(&name));
    const String path = GetFullPath(query<IDatasetName>(name).get());
    EXPECT_EQ(path, textOf(folder / "old/a.tif"));
    std::filesystem::rename(folder / "old", folder / "new");

    ComPtr<IUnknown> opened;
    ComPtr<IErrorInfo> error;
    const HRESULT status = name->Open(&opened);
    ASSERT_LT(status, 0);
    // The table is still empty, so the repair finds nothing and the error of the plain Open must
    // come back unchanged.
    EXPECT_EQ(OpenDataset(name.get(), &opened), status);
    EXPECT_EQ(Repair(name.get(), &opened), S_FALSE);

    MovedData::newPaths = {{textOf(folder / "old"), textOf(folder / "new")}};
    ASSERT_EQ(OpenDataset(name.get(), &opened), S_OK);
    // The failed first Open must leave no error object behind once the repair has worked.
    EXPECT_EQ(GetErrorInfo(0, &error), S_FALSE);
    EXPECT_EQ(pixels(opened.get()), "0 1");
    EXPECT_EQ(GetFullPath(query<IDatasetName>(name).get()), path);  // the caller's name is not touched

    FileSystemPath movedPath(textOf(folder / "old")), unknown(L"/nowhere");
    EXPECT_EQ(Repair(movedPath), S_OK);
    EXPECT_EQ(movedPath.Text(), textOf(folder / "new"));
    EXPECT_EQ(Repair(unknown), S_FALSE);
    EXPECT_EQ(unknown.Text(), L"/nowhere");
    // A holder is an object but no dataset name, which is S_FALSE and not an error.
    EXPECT_EQ(Repair(makeHolder(1).get(), &opened), S_FALSE);
}

TEST(Maintenance, ListsObjectsInOrder) {
    const auto first = makeHolder(1), second = makeHolder(2);
    const auto arguments = makeArguments(
        {{L"Factor", Variant(2.5)}, {L"A", Variant(first)}, {L"Text", Variant(L"x")}, {L"B", Variant(second)}});
    ComPtr<IArray> ofArguments, ofProperties;
    ASSERT_EQ(GetObjects(arguments.get(), &ofArguments), S_OK);
    // The same object is read through its other interface, so both overloads must give the same
    // list.
    ASSERT_EQ(GetObjects(query<IPropertySet>(arguments).get(), &ofProperties), S_OK);
    for (const auto& objects : {ofArguments, ofProperties}) {
        int32_t count = 0;
        ComPtr<IUnknown> element;
        objects->get_Count(&count);
        // Of the four values only A and B are objects; 2.5 and the text are dropped.
        ASSERT_EQ(count, 2);
        objects->get_Element(1, &element);
        EXPECT_TRUE(sameObject(element.get(), second.get()));
    }
}

TEST(Maintenance, ComputesStatisticsWhereTheFirstFunctionCan) {
    int32_t inner = 0, outer = 0;
    const auto innerDataset = makeFunctionDataset(makeObject<CountingFunction>(S_OK, inner).get(), nullptr);
    const auto failing = makeFunctionDataset(makeObject<CountingFunction>(E_FAIL, outer).get(),
                                             makeArguments({{L"Raster", Variant(innerDataset)}}).get());
    const auto arguments = makeArguments({{L"Raster", Variant(makeVariable(L"v", Variant(innerDataset)))}});
    const auto plain = makeFunctionDataset(create<IRasterFunction>(CLSID_IdentityFunction).get(), arguments.get());
    // The outer function can compute and fails. Its error comes back, and the walk does not try
    // the inner one instead.
    EXPECT_EQ(PreComputeStatsHistogram(failing.get(), 0), E_FAIL);
    EXPECT_EQ(inner, 0);
    // In an array the same failure is ignored, which raises outer to 2. The identity function is
    // passed through, and the variable in its arguments leads to the inner dataset, so inner
    // becomes 1.
    EXPECT_EQ(PreComputeStatsHistogram(makeArray({query<IUnknown>(failing), query<IUnknown>(plain)}).get(), 0), S_OK);
    EXPECT_EQ(outer, 2);
    EXPECT_EQ(inner, 1);
    PreComputeStatsHistogram(makeObject<EndlessName>()->asUnknown(), 0);  // comes to an end
}

}
