/*
 * Exercises the operators that visit the nodes of a raster function tree: finding datasets,
 * refreshing caches, tagging arguments, renaming, setting flags and bringing leaves up to date.
 * The stub COM objects return a result chosen by the test and count the calls they get, so a test
 * can tell a skipped object from one that failed. Some tests hand an object straight to Operate;
 * others let ForeachDataset or ForeachDatasetName walk a tree or an array. Effects are then read
 * back from counters, properties, paths or pixels.
 */
#include <gmock/gmock.h>
#include "functions/tree/TreeFixture.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

// Reports itself as stale whatever the answer is, so with E_FAIL a caller has to look at the
// result before it uses the flag.
struct CachingFunction : ComObject<CachingFunction, BasicFunction> {
    explicit CachingFunction(HRESULT answer) : ComObject(norvVeltisVersion(4)), answer(answer) {}
    HRESULT GetClassID(GUID*) override { return E_NOTIMPL; }
    HRESULT get_IsCacheStale(VARIANT_BOOL* stale) override { ++asked; *stale = VARIANT_TRUE; return answer; }
    HRESULT RefreshCache() override { ++refreshed; return answer; }
    const HRESULT answer;
    int32_t asked = 0, refreshed = 0;
};

struct CachedArguments : ComObject<CachedArguments, BasicFunctionArguments, ICachedFunctionArguments> {
    CachedArguments() : ComObject(norvVeltisVersion(4)) {}
    HRESULT GetClassID(GUID*) override { return E_NOTIMPL; }
    HRESULT get_CacheLocation(IName**) override { return E_NOTIMPL; }
    HRESULT put_CacheLocation(IName*) override { return E_NOTIMPL; }
    // A property that is absent and one with another value both count as untagged, so the tests do
    // not depend on how a tag is taken back.
    bool isTagged() {
        Variant value;
        return GetProperty(L"_RetainCache"_bstr, value.Out()) == S_OK && value == Variant(true);
    }
};

struct CachedDataset : ComObject<CachedDataset, ICacheMaintainedDataset> {
    explicit CachedDataset(HRESULT answer) : answer(answer) {}
    // The call is counted before the answer is returned, so failed attempts show up in the
    // counters too.
    HRESULT RefreshCache() override { ++refreshed; return answer; }
    HRESULT ClearCache() override { ++cleared; return answer; }
    const HRESULT answer;
    int32_t refreshed = 0, cleared = 0;
};

// Starts without a property set, so a test can see whether an operator creates one and hands it
// over through put_Properties.
struct Holder : ComObject<Holder, IPropertiesHolder> {
    HRESULT get_Properties(IPropertySet** result) override { return properties.copyTo(result); }
    HRESULT put_Properties(IPropertySet* value) override { properties = value; return S_OK; }
    ComPtr<IPropertySet> properties;
};

// The result of GetProperty is not checked: if the name is not set, the value stays empty and the
// comparison in the test fails.
Variant property(const ComPtr<IUnknown>& object, BSTR name) {
    Variant value;
    need<IPropertySet>(object)->GetProperty(name, value.Out());
    return value;
}

}

TEST(Visitors, FindGdalDatasets) {
    const TemporaryFolder folder;
    const auto file = makeFile(folder / "a.tif", {.columns = 2, .rows = 1});
    ComPtr<IName> name;
    check(query<IDataset>(file)->get_FullName(&name));
    const auto path = makeHolder(Variant(String((folder / "a.tif").c_str())));
    const auto text = makeArguments({{L"Raster", Variant(String((folder / "a.tif").c_str()))}});
    // The same raster in four forms: opened dataset, dataset name, holder of a path, and arguments
    // that contain the path. Each becomes the input of an identity function, so the walk has to
    // pass through a function dataset before it meets the raster.
    for (const auto& input : {query<IUnknown>(file), query<IUnknown>(name), path, query<IUnknown>(text)}) {
        RasterUtil::FindGdalDatasetOperator first;
        const auto root = makeFunctionDataset(create<IRasterFunction>(CLSID_IdentityFunction).get(),
                                              makeArguments({{L"Raster", Variant(input)}}).get());
        // E_ABORT means success here: the operator ends the walk with it as soon as it has a
        // dataset.
        EXPECT_EQ(ForeachDataset(root.get(), &first), E_ABORT);
        EXPECT_TRUE(first.dataset);
    }
    RasterUtil::FindAllGdalDatasetsOperator all;
    int32_t count = 0;
    // The number 1 is no raster and is passed over without ending the walk. The name and the path
    // both lead to a.tif and both count, which gives 2: the operator does not merge duplicates.
    EXPECT_EQ(ForeachDatasetName(makeArray({query<IUnknown>(name), makeHolder(1), path}).get(), &all), S_OK);
    all.datasets->get_Count(&count);
    EXPECT_EQ(count, 2);
}

TEST(Visitors, MaintainCaches) {
    // The order matters. The first function fails, which must not end the search; the second gives
    // a valid answer; the third comes after it, so its counter at 0 shows that no more functions
    // are asked once the answer is known.
    const auto unsure = makeObject<CachingFunction>(E_FAIL), stale = makeObject<CachingFunction>(S_OK),
        last = makeObject<CachingFunction>(S_OK);
    IsCacheStaleOperator staleness;
    for (const auto& function : {unsure, stale, last}) staleness.Operate(function->asUnknown());
    EXPECT_TRUE(staleness.stale);
    EXPECT_EQ(last->asked, 0);

    const auto root = makeFunctionDataset(stale.get(), makeArguments({}).get());
    RefreshCacheOperator refresh;
    // The walk starts from the name of the dataset, not the dataset, so the refresh has to reach
    // the function through the name.
    ComPtr<IName> name;
    check(query<IDataset>(root)->get_FullName(&name));
    EXPECT_EQ(ForeachDatasetName(name.get(), &refresh), S_OK);
    EXPECT_EQ(stale->refreshed, 1);

    // The failing dataset comes first in each array, so the counters of the good one show that a
    // failure does not keep later elements from being handled. The array as a whole still gives
    // S_OK.
    const auto failing = makeObject<CachedDataset>(E_FAIL), good = makeObject<CachedDataset>(S_OK);
    EXPECT_EQ(RefreshCache(makeArray({failing->asUnknown(), good->asUnknown()}).get()), S_OK);
    EXPECT_EQ(good->refreshed, 1);
    EXPECT_EQ(ClearCache(makeArray({failing->asUnknown(), good->asUnknown()}).get()), S_OK);
    EXPECT_EQ(good->cleared, 1);
    // A variable with a single input passes the failure on, unlike an array. If it contains
    // nothing that has a cache, such as a number, the result is S_FALSE.
    EXPECT_EQ(RefreshCache(makeVariable(L"v", Variant(failing->asUnknown())).get()), E_FAIL);
    EXPECT_EQ(RefreshCache(makeVariable(L"v", Variant(1)).get()), S_FALSE);
}

TEST(Visitors, KeepCachedOutputsWhileOneGuardLives) {
    const auto arguments = makeObject<CachedArguments>();
    {
        // The tag belongs to the guard and its copies together. The copy below dies first and must
        // leave the tag in place; it goes when the last of them ends.
        const RasterUtil::RetainCachedOutputTagger guard(arguments->asUnknown());
        EXPECT_TRUE(arguments->isTagged());
        { const RasterUtil::RetainCachedOutputTagger copy(guard); }
        EXPECT_TRUE(arguments->isTagged());
    }
    EXPECT_FALSE(arguments->isTagged());
}

TEST(Visitors, ChangeNamesAndFlags) {
    const auto function = create<IRasterFunction>(CLSID_IdentityFunction);
    const auto arguments = makeArguments({});
    const auto script = create<IRasterFunctionArguments>(CLSID_PythonAdapterFunctionArguments);
    const auto root = makeFunctionDataset(function.get(), arguments.get());
    // The dataset refers to this same function object, so the new name can be read back from here.
    // An exact "Slope_1" also shows that the suffix was added once.
    function->put_Name(L"Slope"_bstr);
    RasterUtil::SuffixFunctionName suffix(L"_1");
    BString name;
    EXPECT_EQ(ForeachDatasetName(root.get(), &suffix), S_OK);
    function->get_Name(&name);
    EXPECT_EQ(name, BString(L"Slope_1"));

    QuickOpenEnabler quickly;
    EXPECT_EQ(quickly.Operate(arguments.get()), S_OK);
    // The flag is stored as a 16-bit integer, not as VT_BOOL, so the test checks the type as well.
    EXPECT_EQ(property(query<IUnknown>(arguments), L"AllowQuickOpen"_bstr).vt, VT_I2);
    RasterUtil::BlockUntrustedModulesOperator trust(false);
    // Covers the two places for the flag: a property set that the object holds, which has to be
    // created here, and the arguments themselves if they are a property set.
    const auto holder = makeObject<Holder>();
    EXPECT_EQ(trust.Operate(holder->asUnknown()), S_OK);
    EXPECT_EQ(property(query<IUnknown>(holder->properties), L"BlockUntrustedModules"_bstr), Variant(false));
    EXPECT_EQ(trust.Operate(script.get()), S_OK);
    EXPECT_EQ(property(query<IUnknown>(script), L"BlockUntrustedModules"_bstr), Variant(false));

    ResetFullNameOperator renaming;
    ComPtr<IName> fullName;
    BString oldPath, newPath;
    check(query<IDataset>(root)->get_FullName(&fullName));
    EXPECT_EQ(renaming.BeforeOperate(fullName.get()), S_OK);
    // Read between the two calls, so that the comparison below shows what Operate itself changes.
    need<IFunctionRasterDatasetName>(fullName)->get_Path(&oldPath);
    EXPECT_EQ(renaming.Operate(fullName.get()), S_OK);
    need<IFunctionRasterDatasetName>(fullName)->get_Path(&newPath);
    // Without this check, a name that had no path at first would pass the comparison.
    EXPECT_FALSE(oldPath.IsEmpty());
    EXPECT_NE(oldPath, newPath);
}

TEST(Visitors, ShowWhatStoredDataAreNow) {
    const TemporaryFolder folder;
    const auto file = makeFile(folder / "a.tif", {.columns = 2, .rows = 1});
    const auto info = create<IRasterInfo>(CLSID_RasterInfo);
    const auto arguments = create<IRasterFunctionArguments>(CLSID_LeafFunctionArguments);
    ComPtr<IFunctionRasterDataset> leaf;
    arguments->PutValue(L"Raster"_bstr, Variant(file));
    check(CreateFunctionDataset(CLSID_LeafFunction, arguments.get(), nullptr, &leaf));
    // Stored after the leaf was created. The operator is given the leaf alone, so the level has to
    // travel from the leaf's current info to this object, from 0 levels set here to the 3 set
    // below.
    arguments->PutValue(L"RasterInfo"_bstr, Variant(info));
    ComPtr<IRasterInfo> currentInfo;
    int32_t level = 0;
    check(leaf->get_RasterInfo(&currentInfo));
    currentInfo->put_MaximumPyramidLevel(3);
    UpdateLeafRasterInfoPyramidLevels levels;
    EXPECT_EQ(levels.Operate(leaf.get()), S_OK);
    info->get_MaximumPyramidLevel(&level);
    EXPECT_EQ(level, 3);
    // This info describes no raster apart from its level, so it is taken out before the pixels are
    // read.
    arguments->Remove(L"RasterInfo"_bstr);

    // Reading once before the file changes gives the leaf a chance to hold on to old pixels; "5 6"
    // at the end then shows that they were replaced.
    EXPECT_EQ(pixels(query<IUnknown>(leaf).get()), "0 1");
    writePixels(file.get(), {.columns = 2, .rows = 1, .values = {5, 6}});
    RefreshLeafDatasetsOperator refresh;
    SynchronizeOperator synchronize;
    EXPECT_EQ(refresh.Operate(leaf.get()), S_OK);
    // A plain file dataset is no leaf function, so there is nothing to do and the result is
    // S_FALSE, not an error.
    EXPECT_EQ(refresh.Operate(file.get()), S_FALSE);
    EXPECT_EQ(synchronize.Operate(leaf.get()), S_OK);
    EXPECT_EQ(synchronize.Operate(file.get()), S_FALSE);
    EXPECT_EQ(pixels(query<IUnknown>(leaf).get()), "5 6");
}

}
