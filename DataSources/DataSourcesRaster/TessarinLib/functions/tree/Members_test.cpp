/*
 * Builds small function trees and compares what the member queries and Simplify make of them. Most
 * checks turn the result into text: kindOf gives one word for a node, while membersBy and kindsOf
 * join these words for a set or an array. The fakes at the top supply interfaces that decide how a
 * node is treated, such as that of a function whose dataset is a member. Trees that need real
 * files create them in a temporary folder.
 */
#include <gmock/gmock.h>
#include "functions/tree/TreeFixture.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

struct MemberFunction : ComObject<MemberFunction, BasicFunction, IMemberFunction> {  // its dataset is a member itself
    MemberFunction() : ComObject(norvVeltisVersion(4)) {}
    HRESULT GetClassID(GUID*) override { return E_NOTIMPL; }
};

// The additional interface is what sets these arguments apart: Simplify is expected to leave a
// function alone that they hold for their items.
struct MosaicArguments : ComObject<MosaicArguments, BasicFunctionArguments, IAggregationFunctionArguments> {
    MosaicArguments() : ComObject(norvVeltisVersion(4)) {}
    HRESULT GetClassID(GUID*) override { return E_NOTIMPL; }
};

// Function and arguments are null, so there is no content that could replace this template. All it
// offers is the name that it gives as the value of a variable.
struct StoredReference : ComObject<StoredReference, IFunctionTemplate, IRasterFunctionVariable> {  // a template that names a stored dataset
    explicit StoredReference(IUnknown* name) : name(name) {}
    HRESULT get_Function(IRasterFunction** result) override { *result = nullptr; return S_OK; }
    HRESULT put_Function(IRasterFunction*) override { return S_OK; }
    HRESULT get_Arguments(IUnknown** result) override { *result = nullptr; return S_OK; }
    HRESULT put_Arguments(IUnknown*) override { return S_OK; }
    HRESULT get_Name(BSTR* text) override { return answer(L"stored", text); }
    HRESULT put_Name(BSTR) override { return E_NOTIMPL; }
    // Detach hands the reference in the variant to the caller, while `name` keeps its own.
    HRESULT get_Value(VARIANT* value) override { *value = Variant(name).Detach(); return S_OK; }
    HRESULT put_Value(VARIANT) override { return E_NOTIMPL; }
    HRESULT get_Aliases(IStringArray** names) override { *names = nullptr; return S_OK; }
    HRESULT get_IsDataset(VARIANT_BOOL* dataset) override { return answer(VARIANT_TRUE, dataset); }
    HRESULT put_IsDataset(VARIANT_BOOL) override { return E_NOTIMPL; }
    const ComPtr<IUnknown> name;
};

// The narrower interfaces are tested first. A function dataset would otherwise pass for a file,
// and its name for a plain name.
std::string kindOf(IUnknown* node) {
    BString name;
    if (const auto function = query<IRasterFunction>(node)) { function->get_Name(&name); return String(name).ToUtf8(); }
    if (query<IFunctionRasterDataset>(node)) return "computed";
    if (query<IFunctionRasterDatasetName>(node)) return "computedName";
    return query<IRasterDataset>(node)             ? "file"
           : query<IName>(node)                    ? "name"
           : query<IRasterFunctionArguments>(node) ? "arguments"
                                                   : "other";
}

// The text follows the order in which the set hands out its members, so the expected texts depend
// on that order too.
template <class Query> std::string membersBy(Query&& fill) {
    const auto set = create<ISet>(CLSID_Set);
    EXPECT_EQ(fill(set.get()), S_OK);
    std::string text;
    ComPtr<IUnknown> member;
    set->Reset();
    while (set->Next(&member) == S_OK && member) text += (text.empty() ? "" : " ") + kindOf(member.get());
    return text;
}

std::string kindsOf(const ComPtr<IArray>& list) {
    std::string text;
    int32_t count = 0;
    list->get_Count(&count);
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IUnknown> element;
        list->get_Element(i, &element);
        text += (i ? " " : "") + kindOf(element.get());
    }
    return text;
}

ComPtr<IRasterFunction> makeFunction(const GUID& clsid, const wchar_t* name) {
    const auto function = create<IRasterFunction>(clsid);
    function->put_Name(BString(name));
    return function;
}

Variant argument(const ComPtr<IRasterFunctionArguments>& arguments, BSTR name) {
    Variant value;
    // A missing argument fails the test here, before an empty value can confuse a later check.
    check(arguments->GetValue(name, value.Out()));
    return value;
}

}

TEST(Members, AreTheStoredDatasetsOrTheirLeaves) {
    const TemporaryFolder folder;
    const auto file = makeFile(folder / "a.tif", {.columns = 2, .rows = 1});
    ComPtr<IFunctionRasterDataset> leaf;
    check(CreateFunctionDataset(CLSID_LeafFunction, makeArguments({{L"Raster", Variant(file)}}).get(), nullptr, &leaf));
    const auto member = makeFunctionDataset(makeObject<MemberFunction>().get(), makeArguments({{L"Raster", Variant(file)}}).get());
    const auto arguments = makeArguments({{L"Raster", Variant(makeVariable(L"v", Variant(leaf)))},
                                          {L"Other", Variant(makeArray({query<IUnknown>(member)}))}});
    const auto root = makeFunctionDataset(create<IRasterFunction>(CLSID_IdentityFunction).get(), arguments.get());
    // The tree now contains itself, so the queries below also show that the walk ends on a cycle.
    arguments->PutValue(L"Self"_bstr, Variant(root));
    // The variable leads to the leaf, and its arguments lead to the file. The dataset of
    // MemberFunction in the array is added itself, which gives "file computed".
    EXPECT_EQ(membersBy([&](ISet* set) { return QueryMemberDatasets(root.get(), 0, set); }), "file computed");
    // Now the leaf stands for the file that it reads, so both members are function datasets.
    EXPECT_EQ(membersBy([&](ISet* set) { return QueryMemberDatasets(root.get(), -1, set); }), "computed computed");
    EXPECT_EQ(membersBy([&](ISet* set) { return QueryMemberDatasetNames(root.get(), 0, set); }), "name computedName");
    EXPECT_EQ(membersBy([&](ISet* set) { return QueryMemberDatasetNames(root.get(), -1, set); }), "computedName computedName");
    // Root and arguments hold references to each other. Without this, their counts would not reach
    // zero and they would not be released.
    arguments->RemoveAll();
}

TEST(Members, AreFoundBehindBandsAndPaths) {
    const TemporaryFolder folder;
    const auto file = makeFile(folder / "a.tif");
    const auto band = bandOf(file);
    // The band is followed to its dataset. For the path there is no principal member, so the walk
    // must find the file through the elements of the arguments.
    for (const Variant& raster : {Variant(band), Variant(String((folder / "a.tif").c_str()))}) {
        const auto arguments = create<IRasterFunctionArguments>(CLSID_GeometricFunctionArguments);
        check(arguments->PutValue(L"Raster"_bstr, raster));
        EXPECT_EQ(membersBy([&](ISet* set) { return QueryMemberDatasets(arguments.get(), 0, -1, set); }), "file");
    }
}

TEST(Members, AreTheFunctionsByClassOrName) {
    const auto inner = makeFunctionDataset(makeFunction(CLSID_MaskFunction, L"Mask one").get(), makeArguments({}).get());
    // The root's function is a template around a stretch function, which reads the dataset with
    // the mask function.
    const auto functionTemplate = makeTemplate(CLSID_StretchFunction, makeArguments({{L"Raster", Variant(inner)}}).get());
    query<IRasterFunction>(functionTemplate)->put_Name(L"Template"_bstr);
    const auto root = makeFunctionDataset(query<IRasterFunction>(functionTemplate).get(), nullptr);
    ComPtr<IArray> found;
    const auto uid = create<IUID>(CLSID_UID);
    uid->PutGuid(CLSID_MaskFunction);
    ASSERT_EQ(FindMemberFunctionsByName(root.get(), L"*", &found), S_OK);
    // The template is not in the list, only the stretch function inside it and the mask function
    // below.
    EXPECT_EQ(kindsOf(found), "StretchFunction Mask one");
    ASSERT_EQ(FindMemberFunctionsByName(root.get(), L"mask ONE", &found), S_OK);
    EXPECT_EQ(kindsOf(found), "Mask one");
    ASSERT_EQ(FindMemberFunctionsByCLSID(root.get(), uid.get(), &found), S_OK);
    EXPECT_EQ(kindsOf(found), "Mask one");
    uid->PutGuid(CLSID_RasterFunctionArguments);
    ASSERT_EQ(FindMemberFunctionsArgumentsByCLSID(root.get(), uid.get(), &found), S_OK);
    // Stretch and mask each have an argument set of this class, so there are two matches. The null
    // arguments of the root are not listed, since those of the template take their place.
    EXPECT_EQ(kindsOf(found), "arguments arguments");
    EXPECT_EQ(FindMemberFunctionsByCLSID(root.get(), nullptr, &found), E_INVALIDARG);

    // A new list is needed, as QueryMemberFunctions adds to the one it gets and `found` still
    // holds the two argument sets.
    found = create<IArray>(CLSID_ObjectArray);
    ComPtr<IName> name;
    check(query<IDataset>(root)->get_FullName(&name));
    EXPECT_EQ(QueryMemberFunctions(name.get(), 0, -1, found.get(), nullptr), S_OK);
    // Starting from the name and with withTemplates set, the template is listed before its
    // content.
    EXPECT_EQ(kindsOf(found), "Template StretchFunction Mask one");
}

TEST(Members, LieInFunctionFilesToo) {
    const TemporaryFolder folder;
    const String path((folder / "inner.wvf").c_str());
    const auto inner = makeFunctionDataset(create<IRasterFunction>(CLSID_StretchFunction).get(),
                                           makeArguments({{L"Raster", Variant(makeFile(folder / "a.tif"))}}).get());
    {
        // The block releases the streams at its end, so the file is no longer held open by them
        // when the queries read it.
        const auto file = create<IFileStream>(CLSID_FileStream);
        const auto stream = create<IObjectStream>(CLSID_ObjectStream);
        check(file->Open(BString(path), 2));
        check(stream->putref_Stream(need<IStream>(file).get()));
        check(need<IPersistStream>(inner)->Save(stream.get(), 1));
    }
    const auto root = makeFunctionDataset(create<IRasterFunction>(CLSID_IdentityFunction).get(),
                                          makeArguments({{L"Raster", Variant(path)}}).get());
    ComPtr<IArray> found;
    ASSERT_EQ(FindMemberFunctionsByName(root.get(), L"*", &found), S_OK);
    // The root knows the inner dataset only as a path. Its stretch function is found because the
    // search by name follows function files.
    EXPECT_EQ(kindsOf(found), "IdentityFunction StretchFunction");
    EXPECT_EQ(membersBy([&](ISet* set) { return QueryMemberDatasets(root.get(), 0, set); }), "file");
    // Names are listed without opening the file, so the walk ends at the name of inner.wvf and
    // does not see a.tif.
    EXPECT_EQ(membersBy([&](ISet* set) { return QueryMemberDatasetNames(root.get(), 0, set); }), "computedName");
}

// A default gives way to what the caller says, and templates inside are read by plain functions.
TEST(Members, AreThoseThatATemplateReads) {
    const TemporaryFolder folder;
    const auto path = [&](const char* name) { return Variant(String((folder / name).c_str())); };
    for (const char* name : {"a.tif", "b.tif", "c.tif"}) makeFile(folder / name);
    const auto image = makeVariable(L"Image", path("a.tif"), true), other = makeVariable(L"Other", path("b.tif"), true);
    const auto inner = makeTemplate(CLSID_IdentityFunction, makeArguments({{L"Raster", Variant(image)}}).get());
    const auto outer = makeTemplate(CLSID_IdentityFunction, makeArguments({{L"Raster", Variant(inner)}, {L"Mask", Variant(other)}}).get());
    // The root gives a value for Image but none for Other. So c.tif takes the place of a.tif,
    // although Image is used one template deeper, and b.tif remains as the default.
    const auto root = makeFunctionDataset(query<IRasterFunction>(outer).get(), makeArguments({{L"Image", path("c.tif")}}).get());
    const auto names = create<ISet>(CLSID_Set);
    ASSERT_EQ(QueryMemberDatasetNames(root.get(), 0, names.get()), S_OK);
    std::vector<std::string> files;
    ComPtr<IUnknown> member;
    // get_Name gives the file name without its folder, which keeps the temporary path out of the
    // comparison.
    for (names->Reset(); names->Next(&member) == S_OK && member;) {
        BString name;
        check(need<IDatasetName>(member)->get_Name(&name));
        files.push_back(String(name).ToUtf8());
    }
    EXPECT_THAT(files, testing::UnorderedElementsAre("c.tif", "b.tif"));
}

TEST(Simplify, TakesTemplatesOut) {
    const auto file = makeDataset({.columns = 3, .rows = 1});
    // Input has no value of its own; it must come from the arguments of the dataset, where the
    // file is given under the same name.
    const auto templateArguments = makeArguments({{L"Raster", Variant(makeVariable(L"Input", {}, true))}, {L"Bands", longs({0})}});
    const auto functionTemplate = makeTemplate(CLSID_ExtractBandFunction, templateArguments.get());
    ComPtr<IFunctionRasterDataset> dataset;
    check(HxCreateInstance(CLSID_FunctionRasterDataset, dataset));
    check(dataset->Init(query<IRasterFunction>(functionTemplate).get(), makeArguments({{L"Input", Variant(file)}}).get()));
    EXPECT_EQ(Simplify(dataset.get()), S_OK);
    ComPtr<IRasterFunction> function;
    check(dataset->get_Function(&function));
    EXPECT_FALSE(query<IFunctionTemplate>(function));
    EXPECT_EQ(pixels(query<IUnknown>(dataset).get()), "0 1 2");  // still knows its input
    // The first call has taken out the only template, so there is nothing left to change.
    EXPECT_EQ(Simplify(dataset.get()), S_FALSE);

    const auto plain = makeFunctionDataset(query<IRasterFunction>(functionTemplate).get(), nullptr);
    ComPtr<IUnknown> arguments;
    Simplify(plain.get());
    check(plain->get_Arguments(&arguments));
    // Without arguments of its own, the dataset takes over the very object that the template held,
    // not a copy.
    EXPECT_TRUE(sameObject(arguments.get(), templateArguments.get()));
}

TEST(Simplify, OpensReferencesAndKeepsFunctionsThatRunOnItems) {
    const auto functionDataset = makeFunctionDataset(create<IRasterFunction>(CLSID_IdentityFunction).get(),
                                                     makeArguments({{L"Raster", Variant(makeDataset())}}).get());
    ComPtr<IName> name;
    check(query<IDataset>(functionDataset)->get_FullName(&name));
    // The same reference is placed behind a variable and in an array, as both places have to be
    // handled.
    const auto reference = makeObject<StoredReference>(name.get());
    const auto arguments = makeArguments({{L"Raster", Variant(makeVariable(L"v", Variant(reference->asUnknown())))},
                                          {L"Rasters", Variant(makeArray({reference->asUnknown()}))}});
    EXPECT_EQ(Simplify(arguments.get()), S_OK);
    EXPECT_TRUE(query<IFunctionRasterDataset>(argument(arguments, L"Raster"_bstr).Object()));
    ComPtr<IUnknown> element;
    check(query<IArray>(argument(arguments, L"Rasters"_bstr).Object())->get_Element(0, &element));
    EXPECT_TRUE(query<IFunctionRasterDataset>(element));

    const ComPtr<IRasterFunctionArguments> mosaic = query<IRasterFunctionArguments>(makeObject<MosaicArguments>()->asUnknown());
    mosaic->PutValue(L"ItemFunction"_bstr, Variant(reference->asUnknown()));
    // The reference would be opened under another argument, but here it must stay the same object,
    // and S_FALSE tells that nothing was changed.
    EXPECT_EQ(Simplify(mosaic.get()), S_FALSE);
    EXPECT_TRUE(sameObject(argument(mosaic, L"ItemFunction"_bstr).punkVal, reference->asUnknown()));
    // An object that holds nothing to simplify is no error, whereas null is.
    EXPECT_EQ(Simplify(create<IVariantArray>(CLSID_VariantArray).get()), S_FALSE);
    EXPECT_EQ(Simplify(nullptr), E_INVALIDARG);
}

}
