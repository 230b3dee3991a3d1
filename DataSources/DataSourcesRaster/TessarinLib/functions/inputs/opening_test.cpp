/*
 * Exercises how a raster function turns its input into rasters and what it reports when that
 * fails. The first tests make small rasters, hand them over in many wrappings (names, variables,
 * argument sets, arrays, JSON, attachments, numbers with a grid) and compare the pixels as text.
 * Such text has one group per band, so the wrong source, band count or order shows up as a
 * different string. The later tests read back the error records left by the bind error methods,
 * and look at how arguments are filtered by a list of ignored names in a cache.
 */
#include <fstream>
#include <gtest/gtest.h>
#include <sstream>
#include "functions/inputs/InputFixture.h"
#include "util/JsonReader.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

// The tests expect this code both from opening a name whose file is gone and from InvalidRaster.
constexpr HRESULT cannotOpen = HRESULT(0x80048018);

// A name can be kept after its dataset is released, which lets a test remove the file and still
// try to open it.
ComPtr<IName> nameOf(IRasterDataset* dataset) {
    ComPtr<IName> name;
    check(need<IDataset>(dataset)->get_FullName(&name));
    return name;
}

// Hands out the object it was made with, which may be null to play an attachment without content.
struct Attachment : ComObject<Attachment, IAttachment> {
    ComPtr<IUnknown> data;
    explicit Attachment(const ComPtr<IUnknown>& data) : data(data) {}
    HRESULT get_Data(IUnknown** out) override { return data.copyTo(out); }
};

// A table by its name, and all that leads to the attachments of row 7.
struct Catalog : ComObject<Catalog, IName, IAttachmentAccess, IAttachmentManager, IEnumAttachment> {
    std::vector<ComPtr<IAttachment>> attachments;
    // Nothing sets this back to 0, so the attachments of a catalog can be walked through once.
    size_t next = 0;
    HRESULT put_NameString(BSTR) override { return E_NOTIMPL; }
    HRESULT get_NameString(BSTR*) override { return E_NOTIMPL; }
    // Name, table, manager and enumeration are one object: Open, get_AttachmentManager and Query
    // each return this catalog through another interface.
    HRESULT Open(IUnknown** table) override { return ComPtr<IUnknown>(asUnknown()).copyTo(table); }
    HRESULT get_AttachmentManager(IAttachmentManager** manager) override { return ComPtr<IAttachmentManager>(this).copyTo(manager); }
    HRESULT Query(IFIDSet* ids, IEnumAttachment** found) override {
        // Starts at 0 so that a set from which no ID is read ends in E_FAIL. Only the first ID of
        // the set is looked at.
        int64_t id = 0;
        ids->Next(&id);
        return id == 7 ? ComPtr<IEnumAttachment>(this).copyTo(found) : E_FAIL;
    }
    // At the end S_FALSE is returned and the output is not written.
    HRESULT Next(IAttachment** attachment) override { return next < attachments.size() ? attachments[next++].copyTo(attachment) : S_FALSE; }
};

ComPtr<IUnknown> blobOf(const std::string& bytes) {
    const auto blob = create<IMemoryBlobStream>(CLSID_MemoryBlobStream);
    check(blob->ImportMemory(bytes.data(), int32_t(bytes.size())));
    return blob;
}

// The values 1 and 2 differ so that the test can tell which number filled which band.
template <class T> ComPtr<T> numbers(const GUID& clsid) {
    const auto array = create<T>(clsid);
    array->Add(1);
    array->Add(2);
    return array;
}

}

// Each input either opens to the same eight pixels or fails with the given code and leaves no
// raster.
TEST(Inputs, OpenAsRasters) {
    const TemporaryFolder folder;
    // The values reach 301, more than 8 bits can hold, hence the 16-bit pixel type.
    const auto dataset = makeFile(folder / "a.tif", {.columns = 2, .rows = 1, .bands = 4, .type = rstPixelS16});  // default rasters have three bands
    const String path((folder / "a.tif").c_str());
    const auto fileName = nameOf(dataset.get());
    // The dataset is a temporary that is released at the end of this statement, before the file is
    // removed below. Only the name remains.
    const auto lostName = nameOf(makeFile(folder / "b.tif").get());
    std::filesystem::remove(folder / "b.tif");
    // Following this variable to its value never ends, so opening it has to give up with E_FAIL
    // instead of recursing until the stack is full.
    const auto endless = makeObject<EndlessVariable>();
    // Both are valid JSON objects, but only the first has the "url" from which a raster can be
    // opened.
    const JSON description(String().Format(L"{\"url\": \"%s\"}", path)), nonsense(std::string("{\"a\": 1}"));
    // A case without a code expects S_OK. A null input is E_INVALIDARG, an input of the wrong kind
    // E_FAIL, and a proper name whose file is missing has its own code.
    const struct { const char* what; ComPtr<IUnknown> input; HRESULT result = S_OK; } cases[] = {
        {"dataset", dataset},
        {"raster", fullRaster(dataset.get())},
        {"name", fileName},
        {"variable of a variable", makeVariable(L"", makeVariable(L"", fileName))},
        {"argument set", makeArguments({{L"Other", 1}, {L"Raster", makeVariable(L"", dataset)}})},
        {"argument set with a path", makeArguments({{L"Raster", Variant(path)}})},
        {"array of one", makeArray({dataset})},
        {"JSON", description.get()},
        {"nothing", nullptr, E_INVALIDARG},
        {"JSON of something else", nonsense.get(), E_FAIL},
        {"number", makeVariable(L"", 5), E_FAIL},
        {"array of two", makeArray({dataset, dataset}), E_FAIL},
        {"variable that holds itself", endless, E_FAIL},
        {"name without a file", lostName, cannotOpen},
    };
    const auto function = makeObject<InputFunction>();
    for (const auto& each : cases) {
        SCOPED_TRACE(each.what);
        // Declared inside the loop, so that a raster from the case before cannot make a failed one
        // look good.
        ComPtr<IRaster> raster;
        EXPECT_EQ(function->Open(each.input.get(), &raster), each.result);
        // Success without a raster is as wrong as a raster after a failure. This has to hold
        // before the pixels are read.
        ASSERT_EQ(bool(raster), each.result == S_OK);
        if (!raster) continue;
        // A pixel is its column plus 100 times its band, both counted from 0: column 1 of band 3
        // is 301.
        EXPECT_EQ(pixels(raster.get()), "0 1 | 100 101 | 200 201 | 300 301");
    }
}

// An attachment is found through the catalog and the ID together. The first two attachments of the
// row cannot be opened, so the function has to go on to the third.
TEST(Inputs, OpenFromAttachments) {
    const TemporaryFolder folder;
    makeFile(folder / "a.tif", {.columns = 2, .rows = 1});
    std::ostringstream image;
    // Binary mode keeps the bytes as they are; on Windows, text mode would change line ends inside
    // the image.
    image << std::ifstream(folder / "a.tif", std::ios::binary).rdbuf();
    const auto catalog = makeObject<Catalog>();
    // The image comes last on purpose: null data and a blob that is no image must be passed over,
    // not end the search.
    for (const auto& data : {ComPtr<IUnknown>(), blobOf("a letter"), blobOf(image.str())})
        catalog->attachments.push_back(makeObject<Attachment>(data));
    const auto properties = create<IPropertySet>(CLSID_PropertySet);
    // The catalog inherits IUnknown through several interfaces, so asUnknown() picks one where a
    // plain conversion would be ambiguous.
    check(properties->SetProperty(L"Catalog"_bstr, Variant(catalog->asUnknown())));
    const auto function = makeObject<InputFunction>();
    ComPtr<IRaster> raster;
    // A catalog alone does not say which row is meant.
    EXPECT_EQ(function->Open(properties.get(), &raster), E_FAIL);
    // The ID is given as text and must still arrive in Query as the number 7.
    check(properties->SetProperty(L"AttachmentID"_bstr, Variant(L"7")));
    ASSERT_EQ(function->Open(properties.get(), &raster), S_OK);
    EXPECT_EQ(pixels(raster.get()), "0 1");
}

// OpenNC takes names of scientific files only. A TIFF, which Open would accept, and a null name
// both give E_FAIL.
TEST(Inputs, OpenAsScientificData) {
    const TemporaryFolder folder;
    const auto scientific = nameOf(makeFile(folder / "a.nc", {.columns = 2, .rows = 1, .type = rstPixelS16}, L"netCDF").get());
    const auto image = nameOf(makeFile(folder / "a.tif").get());
    const auto function = makeObject<InputFunction>();
    ComPtr<IRaster> raster;
    ASSERT_EQ(function->OpenNC(scientific.get(), &raster), S_OK);
    EXPECT_EQ(pixels(raster.get()), "0 1");
    // The raster must come from the multidimensional function, not from a plain reading of the
    // file.
    EXPECT_TRUE(query<IMultidimensionalRaster2>(raster));
    EXPECT_EQ(function->OpenNC(image.get(), &raster), E_FAIL);
    EXPECT_EQ(function->OpenNC(nullptr, &raster), E_FAIL);
}

// Numbers have no extent or cell size of their own, so they need a second input for these. Each
// number fills one band: 1 and 2 on a grid of two columns give "1 1 | 2 2".
TEST(Inputs, NumbersOpenOnAGrid) {
    const auto grid = makeRaster({.columns = 2, .rows = 1, .left = 100, .cellSize = 10});
    ComPtr<IRasterInfo> info;
    check(need<IRawBlocks>(grid)->get_RasterInfo(&info));
    const auto holder = create<IValueHolder>(CLSID_ValueHolder);
    check(holder->put_Value(Variant(7)));
    // The grid may be a raster or just its raster info. Null pixels mark the cases that must fail
    // with E_FAIL: a number without a grid, and a raster in place of the number.
    const struct { const char* what; ComPtr<IUnknown> value, grid; const char* pixels; } cases[] = {
        {"integers", numbers<ILongArray>(CLSID_LongArray), grid, "1 1 | 2 2"},
        {"numbers", numbers<IDoubleArray>(CLSID_DoubleArray), info, "1 1 | 2 2"},
        {"held number", holder, grid, "7 7"},
        {"no grid", holder, nullptr, nullptr},
        {"no number", grid, grid, nullptr},
    };
    const auto function = makeObject<InputFunction>();
    for (const auto& each : cases) {
        SCOPED_TRACE(each.what);
        ComPtr<IRaster> raster;
        EXPECT_EQ(function->Open(each.value.get(), each.grid.get(), &raster), each.pixels ? S_OK : E_FAIL);
        if (!each.pixels) continue;
        ASSERT_TRUE(raster);
        EXPECT_EQ(pixels(raster.get()), each.pixels);
        ComPtr<IEnvelope> extent;
        need<IRasterProps>(raster)->get_Extent(&extent);
        // The order is left, bottom, right, top. Two columns of 10 from 100 end at 120, and one
        // row of 10 from 0 ends at 10.
        EXPECT_EQ(extentText(extent.get()), "100 0 120 10");
    }
}

// OpenRasters brings each kind of input into an array, and MakeBaseArray opens what is in it. An
// empty array is no error and gives no rasters.
TEST(Inputs, OpenAsLists) {
    const auto function = makeObject<InputFunction>();
    // The single pixels are 0 and 9, so the text shows which raster came and in what order.
    const auto a = makeDataset({.columns = 1, .rows = 1}), b = makeDataset({.columns = 1, .rows = 1, .values = {9}});
    const struct { const char* what; ComPtr<IUnknown> input; std::string pixels; } cases[] = {
        {"one", a, "0;"},
        {"list of one", makeArray({b}), "9;"},
        {"variable with a list", makeVariable(L"", makeArray({a, fullRaster(b.get())})), "0;9;"},
        {"none", makeArray({}), ""}};
    for (const auto& each : cases) {
        SCOPED_TRACE(each.what);
        ComPtr<IArray> list;
        BaseArray<IRaster*> rasters;
        ASSERT_EQ(function->OpenRasters(each.input.get(), &list), S_OK);
        ASSERT_EQ(function->MakeBaseArray(list.get(), rasters), S_OK);
        std::string found;
        // MakeBaseArray leaves one reference per pointer to its caller. Adopting the pointer takes
        // that reference over and releases it after the pixels are read.
        for (IRaster* raster : rasters) found += pixels(ComPtr<IRaster>::adopt(raster).get()) + ";";
        EXPECT_EQ(found, each.pixels);
    }
    BaseArray<IRaster*> rasters;
    // The first element opens and the second does not. The list must stay empty all the same, or
    // its caller would have to release rasters after a failure.
    EXPECT_EQ(function->MakeBaseArray(makeArray({a, nullptr}).get(), rasters), E_INVALIDARG);
    EXPECT_EQ(rasters.Count(), 0);
}

// Each call must return its code and leave error records for the thread, the general message
// before the detailed one.
TEST(BindErrors, TellWhatWentWrong) {
    const TemporaryFolder folder;
    const auto missing = nameOf(makeFile(folder / "gone.tif").get());
    std::filesystem::remove(folder / "gone.tif");
    BString name;
    check(missing->get_NameString(&name));
    // The expected messages need some text for the dataset, so the dataset name stands in where
    // the name string is empty.
    if (name.IsEmpty()) need<IDatasetName>(missing)->get_Name(&name);
    const auto function = makeObject<InputFunction>();
    // The reports are lambdas because the error may be raised only after the loop has cleared the
    // old one. S_OK is no error code and becomes E_INVALIDARG. In an address, the query is cut
    // from its "?" to the next blank, so a later "1?" in the text stays. User and password are cut
    // up to the last "@" before the path, so an "@" within the password is covered and one in a
    // file name is kept.
    const struct { const char* what; std::function<HRESULT()> report; HRESULT code; std::vector<String> messages; } cases[] = {
        {"input that does not open",
         [&] { return function->ChainParamBindError(L"Raster", missing.get(), norvDatasetTypeRaster, cannotOpen, nullptr); }, cannotOpen,
         {L"Parameter 'Raster' is missing or invalid. Bind failed in function 'Test' [first input].",
          L"Failed to open raster dataset [" + name + L"]"}},
        {"parameter", [&] { return function->ChainParamBindError(L"Size", RASTER_E_CELLSIZE, L"-1"); }, RASTER_E_CELLSIZE,
         {L"Parameter 'Size' is missing or invalid. Bind failed in function 'Test' [first input].", L"Invalid cell size [-1]"}},
        {"success is none", [&] { return function->ChainBindError(S_OK, L"", L"detail", false); }, E_INVALIDARG,
         {L"Bind failed in function 'Test' [first input]. [detail]"}},
        {"label", [&] { return function->InvalidRaster(missing.get(), L"Pan"); }, cannotOpen,
         {L"Failed to open raster dataset [[Pan]: " + name + L"]"}},
        {"path", [&] { return function->InvalidRaster(makeArguments({{L"Raster", L"/lost.tif"}}).get(), nullptr); }, cannotOpen,
         {L"Failed to open raster dataset [/lost.tif]"}},
        {"key in an address", [&] { return function->ChainBindError(E_FAIL, L"", L"https://host/a.tif?sig=abc 1? of 2", false); }, E_FAIL,
         {L"Bind failed in function 'Test' [first input]. [https://host/a.tif? 1? of 2]"}},
        {"password in an address", [&] { return function->ChainBindError(E_FAIL, L"", L"https://me:w@rd@host/a@b.tif", false); }, E_FAIL,
         {L"Bind failed in function 'Test' [first input]. [https://host/a@b.tif]"}},
        {"no name", [&] { return function->InvalidRaster(function->asUnknown(), L"Pan"); }, cannotOpen, {L"Failed to open raster dataset [Pan]"}},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.what);
        // Without this, a report that sets nothing could pass with the error of the case before.
        SetErrorInfo(0, nullptr);
        EXPECT_EQ(each.report(), each.code);
        ComPtr<IErrorInfo> info;
        ASSERT_EQ(GetErrorInfo(0, &info), S_OK);
        const auto records = need<IErrorRecords>(info);
        uint32_t count = 0;
        records->GetRecordCount(&count);
        // Has to stop the test on a mismatch, since the loop below uses the record number as an
        // index into the messages.
        ASSERT_EQ(count, each.messages.size());
        for (uint32_t i = 0; i < count; ++i) {
            ERRORINFO error;
            ComPtr<IErrorInfo> record;
            BString message, source;
            records->GetBasicErrorInfo(i, &error);
            records->GetErrorInfo(i, 0, &record);
            record->GetDescription(&message);
            record->GetSource(&source);
            // Not just the first record but each one carries the code, the interface and the
            // source.
            EXPECT_EQ(error.hrError, each.code);
            EXPECT_EQ(error.iid, IRasterFunction::iid);
            EXPECT_EQ(source, L"Test");
            EXPECT_EQ(message, each.messages[i]);
        }
    }
}

// Names listed in the cache under a special key are dropped from the arguments, in a copy. Without
// such an entry the same object comes back.
TEST(Arguments, LoseWhatTheProcessIgnores) {
    const auto function = makeObject<InputFunction>();
    const auto raster = makeRaster();  // without a stored form
    const auto arguments = makeArguments({{L"NoData", 3}, {L"Other", 4}, {L"Raster", Variant(raster)}});
    const auto cache = create<IRasterObjectCache>(CLSID_RasterObjectCache);
    const Variant key(L"_IgnoreFunctionArguments_");
    const auto ignored = create<IValueHolder>(CLSID_ValueHolder);
    ComPtr<IRasterFunctionArguments> prepared;
    ASSERT_EQ(function->PrepareArguments(arguments.get(), &prepared), S_OK);
    EXPECT_TRUE(sameObject(prepared.get(), arguments.get()));

    // "Mask" is not among the arguments, so a listed name that does not occur must do no harm.
    check(ignored->put_Value(Variant(L"Mask;NoData")));
    check(cache->Add(key, ignored.get()));
    const HRESULT result = function->PrepareArguments(arguments.get(), &prepared);
    // Removed before the result is asserted: a failed ASSERT leaves the test at once, and the
    // entry would then affect later tests.
    cache->Remove(key);
    ASSERT_EQ(result, S_OK);
    Variant value;
    EXPECT_NE(prepared->GetValue(L"NoData"_bstr, value.Out()), S_OK);
    EXPECT_EQ(prepared->GetValue(L"Other"_bstr, value.Out()), S_OK);
    EXPECT_EQ(prepared->GetValue(L"Raster"_bstr, value.Out()), S_OK);
    // The copy must share its values with the original. A raster that cannot be stored could not
    // be cloned by saving and loading it.
    EXPECT_TRUE(sameObject(value.punkVal, raster.get()));
    // The caller's own arguments keep what the copy has lost.
    EXPECT_EQ(arguments->GetValue(L"NoData"_bstr, value.Out()), S_OK);
    EXPECT_EQ(function->PrepareArguments(function->asUnknown(), &prepared), E_INVALIDARG);
}

}
