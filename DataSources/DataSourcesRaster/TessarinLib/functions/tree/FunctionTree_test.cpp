/*
 * Checks in which order both traversals call the visitor and where they end, on small trees built
 * for each case. The visitor writes a short word for each call into one string, which is compared
 * with the expected sequence. Two small classes supply a raster with members, so that sources can
 * be tested without a real collection of rasters.
 */
#include <gmock/gmock.h>
#include "functions/tree/TreeFixture.h"
#include "raster/raster.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

// The order of the tests matters, since one object can have several of these interfaces: function
// datasets come before datasets, their names before other names, and arguments before property
// sets. Variables appear under their own names and holders as their numbers, which tells nodes of
// the same kind apart.
std::string kindOf(IUnknown* node) {
    BString name;
    if (!node) return "null";
    if (query<IFunctionTemplate>(node)) return "template";
    if (const auto variable = query<IRasterFunctionVariable>(node)) { variable->get_Name(&name); return String(name).ToUtf8(); }
    if (query<IFunctionRasterDataset>(node)) return "computed";
    if (query<IFunctionRasterDatasetName>(node)) return "computedName";
    if (query<IDataset>(node)) return "file";
    if (query<IName>(node)) return "name";
    if (query<IRaster>(node)) return "raster";
    if (query<IRasterFunctionArguments>(node)) return "arguments";
    if (query<IPropertySet>(node)) return "properties";
    if (query<IArray>(node)) return "array";
    if (const auto holder = query<IValueHolder>(node)) {
        Variant value;
        holder->get_Value(value.Out());
        return std::to_string(int32_t(value));
    }
    return "object";
}

struct Recorder : ForeachOperator {
    std::string visits;  // "<" before the children
    std::string refused;  // the visit that returns the code
    HRESULT code = E_ABORT;

    HRESULT note(const std::string& visit) {
        visits += (visits.empty() ? "" : " ") + visit;
        // The refused visit is recorded before its code is returned, so it is the last word if the
        // traversal ends there.
        return visit == refused ? code : S_OK;
    }
    HRESULT BeforeOperate(IUnknown* node) override { return note("<" + kindOf(node)); }
    HRESULT Operate(IUnknown* node) override { return note(kindOf(node)); }
};

struct MemberRaster : ComObject<MemberRaster, BasicRaster, IRasterSources> {  // a raster that lists its members
    explicit MemberRaster(const ComPtr<IArray>& members) : members(members) {}
    HRESULT get_Sources(IArray** sources) override { return members.copyTo(sources); }
    HRESULT put_Sources(IArray*) override { return E_NOTIMPL; }
    HRESULT GetClassID(GUID*) override { return E_NOTIMPL; }
    const ComPtr<IArray> members;
};
struct Member : ComObject<Member, IRasterSourceItem> {
    explicit Member(const ComPtr<IUnknown>& name) : name(query<IName>(name)) {}
    HRESULT get_DatasetName(IName** result) override { return name.copyTo(result); }
    const ComPtr<IName> name;
};

using Walk = HRESULT(IUnknown*, ForeachOperator*);

// Only for traversals that should succeed; the tests of failures use a recorder of their own.
std::string visits(Walk* walk, IUnknown* root) {
    Recorder recorder;
    EXPECT_EQ(walk(root, &recorder), S_OK);
    return recorder.visits;
}

ComPtr<IUnknown> nameOf(const ComPtr<IRasterDataset>& dataset) {
    ComPtr<IName> name;
    check(query<IDataset>(dataset)->get_FullName(&name));
    return query<IUnknown>(name);
}

}

TEST(FunctionTree, VisitsChildrenFirst) {
    const TemporaryFolder folder;
    const auto file = makeFile(folder / "a.tif");
    const auto settings = create<IPropertySet>(CLSID_PropertySet);
    settings->SetProperty(L"a"_bstr, Variant(makeHolder(2)));
    settings->SetProperty(L"b"_bstr, Variant(3));
    // One variable with an object as its value and one without any, to show that the value comes
    // before its variable and that an empty one stands alone.
    const auto gain = makeVariable(L"gain", Variant(makeHolder(1))), input = makeVariable(L"input");
    const auto functionTemplate = makeTemplate(CLSID_IdentityFunction,
                                               makeArguments({{L"Gain", Variant(gain)}, {L"Raster", Variant(input)}}).get());
    // The same file twice, by name and as a raster, because the two are reported differently.
    const auto rasters = makeArray({nameOf(file), query<IUnknown>(fullRaster(file.get()))});
    const auto arguments = makeArguments({{L"Raster", Variant(rasters)}, {L"Factor", Variant(2.5)}, {L"Settings", Variant(settings)}});
    const auto root = makeFunctionDataset(query<IRasterFunction>(functionTemplate).get(), arguments.get());

    EXPECT_EQ(visits(ForeachDataset, root.get()), "<computed <template 1 gain input array arguments template "
              "<file file name file raster array 2 array properties array arguments computed");
    // Nothing is opened here: the name is just "name" and the raster, which lists no sources, just
    // "raster".
    EXPECT_EQ(visits(ForeachDatasetName, root.get()), "<computedName <template 1 gain input array arguments template "
              "name name raster array 2 array properties array arguments computed");
    const auto member = makeObject<Member>(nameOf(file));
    // The holder is not a source item and must be skipped. The repeated member must be reported
    // twice, since only lists are remembered; the array of sources is not reported itself.
    const auto raster = makeObject<MemberRaster>(makeArray({member->asUnknown(), makeHolder(1), member->asUnknown()}));
    EXPECT_EQ(visits(ForeachDatasetName, raster->asUnknown()), "name name raster");

    const auto plain = makeFunctionDataset(create<IRasterFunction>(CLSID_IdentityFunction).get(),
                                           makeArguments({{L"Factor", Variant(1)}}).get());
    // Neither the function nor the number 1 is a node, but the empty list of children still is.
    EXPECT_EQ(visits(ForeachDataset, plain.get()), "<computed array arguments computed");
    EXPECT_EQ(visits(ForeachDataset, nullptr), "null");
    EXPECT_EQ(visits(ForeachDatasetName, nullptr), "null");
}

TEST(FunctionTree, EndsWhereTheVisitorSays) {
    const auto list = makeArray({makeHolder(1), makeHolder(2), makeHolder(3)});
    const auto dataset = makeFunctionDataset(create<IRasterFunction>(CLSID_IdentityFunction).get(), makeArguments({}).get());
    struct Case { Walk* walk; ComPtr<IUnknown> root; const char* refused; HRESULT code; const char* visits; };
    // The second element is refused. After E_ABORT only ForeachDataset goes on to 3, and even
    // there "array" is missing at the end because the array counts as failed. With E_FAIL both 3
    // and "array" are missing. In the last case the refusal comes before the children, so nothing
    // else is visited.
    for (const Case& test : {Case{ForeachDataset, query<IUnknown>(list), "2", E_ABORT, "1 2 3"},
                             {ForeachDataset, query<IUnknown>(list), "2", E_FAIL, "1 2"},
                             {ForeachDatasetName, query<IUnknown>(list), "2", E_ABORT, "1 2"},
                             {ForeachDataset, query<IUnknown>(dataset), "<computed", E_FAIL, "<computed"}}) {
        Recorder recorder;
        recorder.refused = test.refused;
        recorder.code = test.code;
        EXPECT_EQ(test.walk(test.root.get(), &recorder), test.code);
        EXPECT_EQ(recorder.visits, test.visits);
    }
}

TEST(FunctionTree, EndsInTreesThatContainThemselves) {
    const auto arguments = makeArguments({{L"Gain", Variant(makeHolder(1))}});
    const auto dataset = makeFunctionDataset(create<IRasterFunction>(CLSID_IdentityFunction).get(), arguments.get());
    // Closes the circle: the dataset is now an input of its own arguments.
    arguments->PutValue(L"Raster"_bstr, Variant(dataset));
    // On meeting the dataset again the walk adds no word and reports no failure, so the sequence
    // is that of a dataset with the holder alone.
    EXPECT_EQ(visits(ForeachDataset, dataset.get()), "<computed 1 array arguments computed");
    EXPECT_EQ(visits(ForeachDatasetName, dataset.get()), "<computedName 1 array arguments computed");
    // Breaks the circle of references; otherwise the dataset and its arguments would keep each
    // other alive after the test.
    arguments->RemoveAll();
}

}
