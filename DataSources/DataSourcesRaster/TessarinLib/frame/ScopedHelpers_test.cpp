/*
 * Tests the scoped helpers and the basic behaviour of raster commands. Small COM objects defined
 * here record calls or give set answers, while the property store, the cache and the coordinate
 * settings are created through their class IDs as in the library. The tests of scoped objects
 * check a value before or inside an inner block and again after it, where the destructors have
 * run. The command tests cover versions, saving and loading, and how arguments are turned into
 * datasets and rasters.
 */
#include <gmock/gmock.h>
#include "Modules/testing/testing.h"
#include "frame/frame.h"

inline namespace tessarin {

namespace {

// Notes the requested lock kinds in order and returns the set answer to all of them.
struct SchemaLock final : ComObject<SchemaLock, ISchemaLock> {
    HRESULT answer = S_OK;
    std::vector<int32_t> kinds;
    HRESULT ChangeSchemaLock(int32_t kind) override { kinds.push_back(kind); return answer; }
};

// GetErrorInfo hands over the thread's error object and clears it, so a second call without a new
// error returns an empty text.
String newestError() {
    ComPtr<IErrorInfo> info;
    BString text;
    if (GetErrorInfo(0, &info) == S_OK) info->GetDescription(&text);
    return text;
}

// The free object sees 2 when it is locked and 1 when the scope ends. The taken one refuses the 2
// and must not get a 1 afterwards, because a lock that was not acquired is not to be released.
TEST(SchemaLocks, GoBackToSharedAndReportTheirFailure) {
    const auto free = makeObject<SchemaLock>(), taken = makeObject<SchemaLock>();
    taken->answer = TABLE_E_SCHEMA_LOCKED;
    {
        SchemaLockHelper locks;
        EXPECT_EQ(locks.AcquireLock(free.get(), GUID_NULL), S_OK);
        EXPECT_EQ(locks.AcquireLock(makeObject<Log>()->asUnknown(), GUID_NULL), S_OK);
        EXPECT_EQ(locks.AcquireLock(taken.get(), GUID_NULL), TABLE_E_SCHEMA_LOCKED);
        EXPECT_EQ(newestError(), L"Cannot acquire a schema lock because of an existing lock.");
    }
    EXPECT_THAT(free->kinds, testing::ElementsAre(2, 1));
    EXPECT_THAT(taken->kinds, testing::ElementsAre(2));
    ReadWriteLockHelper nothing;
    EXPECT_EQ(nothing.AcquireLock(nullptr, 1, GUID_NULL), E_INVALIDARG);
}

TEST(ToolRuns, MarkTheirSpan) {
    const auto environment = makeObject<Log>();
    // The flag lives in a shared store, so this also requires that earlier tests left no run
    // behind.
    EXPECT_FALSE(ScopedEnableInGPTContext::IsEnabled());
    {
        const ScopedEnableInGPTContext run(true, environment->asUnknown());
        EXPECT_TRUE(ScopedEnableInGPTContext::IsEnabled());
        EXPECT_TRUE(sameObject(ScopedEnableInGPTContext::GetEnvironment().get(), environment->asUnknown()));
        ScopedEnableInGPTContext::Suspend();
        EXPECT_FALSE(ScopedEnableInGPTContext::IsEnabled());
        ScopedEnableInGPTContext::Resume();
        EXPECT_TRUE(ScopedEnableInGPTContext::IsEnabled());
    }
    EXPECT_FALSE(ScopedEnableInGPTContext::IsEnabled() || ScopedEnableInGPTContext::GetEnvironment());
    // Outside a run there is no flag to save, so Resume must not switch one on.
    ScopedEnableInGPTContext::Suspend();
    ScopedEnableInGPTContext::Resume();
    EXPECT_FALSE(ScopedEnableInGPTContext::IsEnabled());
}

TEST(EnvironmentSettings, ComeBack) {
    // Reads through a store object of its own, which shows that the setting is visible beyond the
    // object that wrote it.
    const auto current = [] {
        ComPtr<ISharedPropertyStore> store;
        Variant value;
        HxCreateInstance(CLSID_SharedPropertyStore, store);
        store->GetValue(L"test"_bstr, value.Out());
        return value.Text();
    };
    const ScopedRasterEnvironmentSetting outer(L"test", Variant(1));
    {
        // Takes the other way in, by default construction and PutProperty. It saves the outer 1,
        // sets 2 and puts 1 back at the end of the block.
        ScopedRasterEnvironmentSetting inner;
        EXPECT_EQ(inner.PutProperty(L"test", Variant(2)), S_OK);
        EXPECT_EQ(current(), L"2");
    }
    EXPECT_EQ(current(), L"1");
}

TEST(CachedObjects, GoWithTheirScope) {
    // Returns the cached path, or an empty text if the key has no entry.
    const auto held = [] {
        ComPtr<IRasterObjectCache> cache;
        ComPtr<IUnknown> object;
        HxCreateInstance(CLSID_RasterObjectCache, cache);
        cache->Get(Variant(L"test"), &object);
        Variant value;
        if (const auto holder = query<IValueHolder>(object)) holder->get_Value(value.Out());
        return value.Text();
    };
    {
        // Both use the same key, but the empty path enters nothing. As the second helper is
        // destroyed first, it must not remove the entry of the first.
        const RasterObjectCacheHelper path(L"test", L"/a"), nothing(L"test", L"");
        EXPECT_EQ(held(), L"/a");
    }
    EXPECT_EQ(held(), L"");
}

TEST(Progressors, AreOutOfUseForAWhile) {
    const auto tracker = makeObject<TrackCancel>();
    const auto progressor = makeObject<StepProgressor>();
    tracker->put_Progressor(progressor->asUnknown());
    // Shown first, as the check for hiding would otherwise prove nothing.
    progressor->Show();
    { const RemoveProgressor hidden(tracker.get()); EXPECT_FALSE(progressor->shown); }
    ComPtr<IUnknown> back;
    tracker->get_Progressor(&back);
    EXPECT_TRUE(sameObject(back.get(), progressor->asUnknown()));
}

TEST(CoordinateSettings, ComeBack) {
    ComPtr<ITransformationSettings> settings;
    HxCreateInstance(CLSID_SpatialReferenceEnvironment, settings);
    const auto reference = testing_support::spatialReference(4326);
    const auto horizon = query<IGeographicHorizon>(reference);
    // Reads both settings as a pair, so that one comparison covers the two helpers.
    const auto current = [&] {
        VARIANT_BOOL allowed = VARIANT_FALSE;
        double left = 0;
        settings->get_AllowHVTransformations(&allowed);
        horizon->get_LeftLongitude(VARIANT_TRUE, &left);
        return std::pair(allowed != VARIANT_FALSE, left);
    };
    const auto before = current();
    {
        // The opposite of the present value is set, so the change shows whatever the default is.
        const RasterUtil::HVTransformHelper transformations(!before.first);
        RasterUtil::LeftLongitudeResetHelper longitude;
        // Has to come before the longitude is changed, since reset notes the value to be restored.
        longitude.reset(query<IGeographicCoordinateSystem>(reference).get());
        horizon->put_LeftLongitude(VARIANT_TRUE, before.second + 180);
        // Comparing the doubles exactly works here because both sides come from the same sum.
        EXPECT_EQ(current(), std::pair(!before.first, before.second + 180));
    }
    EXPECT_EQ(current(), before);
}

// Writes down the order of calls, so that one string shows that the command was added before the
// run.
struct Commander final : ComObject<Commander, IMultithreadedCommander> {
    std::string calls;
    HRESULT Add(IRasterCommand*) override { calls += "add "; return S_OK; }
    HRESULT Run() override { calls += "run "; return S_OK; }
};

constexpr GUID CLSID_TestCommand = "{33333333-0000-4000-8000-000000000001}"_guid;

// The using declarations make the two inherited methods callable from the tests. The version given
// to the constructor is the first one that the command supports.
struct Command final : ComObject<Command, BasicCommand> {
    Command() : ComObject(norvVeltisVersion(5)) {}
    HRESULT GetClassID(GUID* clsid) override { *clsid = CLSID_TestCommand; return S_OK; }
    using BasicCommand::GetDataset;
    using BasicCommand::GetRaster;
};
// The test below loads a command without naming its class, so the class has to be found by its
// registered ID.
const RegisterClass<Command> registration{CLSID_TestCommand, L"Tests.Command"};

TEST(Commands, RunAtTheEndOfTheScope) {
    const auto commander = makeObject<Commander>();
    {
        // The command is a temporary that nobody else holds after this statement; the helper's own
        // reference keeps it alive until the end of the block.
        const RasterUtil::MultithreadedCommanderHelper scope(commander.get(),
                                                             query<IRasterCommand>(makeObject<Command>()->asUnknown()).get());
    }
    { const RasterUtil::MultithreadedCommanderHelper scope(commander.get(), nullptr), nobody(nullptr, nullptr); }
    // The first block gives "add run ". In the second, the null command gives a mere "run ", and
    // the helper without a commander does nothing.
    EXPECT_EQ(commander->calls, "add run run ");
}

TEST(Commands, AreStoredForTheirVersions) {
    const auto command = makeObject<Command>();
    // Version 4 lies below the command's version 5 and is refused; 5 and 6 are accepted.
    for (const int version : {4, 5, 6}) {
        VARIANT_BOOL supported = VARIANT_FALSE;
        command->IsSupportedAtVersion(norvVeltisVersion(version), &supported);
        EXPECT_EQ(supported, version < 5 ? VARIANT_FALSE : VARIANT_TRUE);
    }
    command->Init(L"name"_bstr, 7, Variant(L"argument"));
    ComPtr<IObjectStream> stream;
    CreateMemoryStream(nullptr, &stream, 1);
    stream->put_DocumentVersion(norvVeltisVersion(7));
    // Saving asks for more than support does: a document of version 7 is refused although the
    // command supports versions from 5, and 8 is the first one tried here that works.
    EXPECT_EQ(command->Save(stream.get(), 0), E_FAIL);
    stream->put_DocumentVersion(norvVeltisVersion(8));
    ASSERT_EQ(SaveObject(command->asUnknown(), stream.get(), 0), S_OK);
    // Loading starts at position 0, so the refused Save above must not have left anything in the
    // stream.
    stream->Seek(0, 0, nullptr);
    ComPtr<IRasterCommand2> loaded;
    ASSERT_EQ(LoadObject(stream.get(), loaded), S_OK);
    int32_t id = 0;
    BString name, machine;
    Variant argument;
    loaded->get_ID(&id);
    loaded->get_Name(&name);
    loaded->get_MachineName(&machine);
    loaded->get_Argument(argument.Out());
    // The machine name "*" was not set by the test; it is what a command has by default.
    EXPECT_TRUE(id == 7 && name == L"name" && machine == L"*" && argument.Text() == L"argument");
}

// A name that can be opened but has no text: asking for its string fails, and Open hands out the
// object given at construction.
struct Name final : ComObject<Name, IName> {
    const ComPtr<IUnknown> object;
    explicit Name(ComPtr<IUnknown> object) : object(std::move(object)) {}
    HRESULT put_NameString(BSTR) override { return E_NOTIMPL; }
    HRESULT get_NameString(BSTR*) override { return E_NOTIMPL; }
    HRESULT Open(IUnknown** out) override { return object.copyTo(out); }
};

TEST(Commands, ShareOpenedDatasetsByTheirCompleteName) {
    const auto command = makeObject<Command>();
    const testing_support::TemporaryFolder folder;
    const auto file = testing_support::makeFile(folder / "a.tif", {.columns = 1, .rows = 1, .values = {{1}}}, L"TIFF");
    ComPtr<IName> fileName;
    query<IDataset>(file)->get_FullName(&fileName);
    ComPtr<IDataset> first, second;
    ASSERT_EQ(command->GetDataset(Variant(fileName), L"", true, &first), S_OK);
    // The same file name yields the same object again, even though the flag differs from the first
    // call.
    ASSERT_EQ(command->GetDataset(Variant(fileName), L"", false, &second), S_OK);
    EXPECT_TRUE(first && sameObject(first.get(), second.get()));

    // If datasets were shared under an empty name, the second round would get the dataset of the
    // first.
    for (int i = 0; i < 2; ++i) {  // empty names: each opens its own dataset
        const auto name = makeObject<Name>(query<IUnknown>(testing_support::makeDataset({.columns = 1, .rows = 1, .values = {{1}}})));
        ComPtr<IDataset> found;
        EXPECT_EQ(command->GetDataset(Variant(name->asUnknown()), L"", true, &found), S_OK);
        EXPECT_TRUE(sameObject(found.get(), name->object.get()));
    }
}

TEST(Commands, FindTheRasterOfAnArgument) {
    const auto command = makeObject<Command>();
    const auto raster = testing_support::makeRaster({.columns = 2, .rows = 1, .values = {{3, 4}}});
    ComPtr<IRasterDataset> dataset;
    query<IRaster2>(raster)->get_RasterDataset(&dataset);
    ComPtr<IPropertySet> arguments;
    HxCreateInstance(CLSID_PropertySet, arguments);
    // The argument holds a dataset, not a raster, so GetRaster has to derive the raster from it.
    arguments->SetProperty(L"In"_bstr, Variant(dataset));

    ComPtr<IRaster> found;
    EXPECT_EQ(command->GetRaster(Variant(arguments), L"In", &found), S_OK);
    EXPECT_EQ(testing_support::pixels(found.get()), "3 4");
    // Neither an argument that is not in the set nor, below, a plain number leads to a dataset.
    EXPECT_EQ(command->GetRaster(Variant(arguments), L"Out", &found), E_INVALIDARG);
    ComPtr<IDataset> none;
    EXPECT_EQ(command->GetDataset(Variant(5), &none), E_INVALIDARG);
}

}

}
