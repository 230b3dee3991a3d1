/*
 * Saves small generated rasters through several save interfaces into a temporary folder, then
 * judges the outcome by reading pixels, tables and radar data back and by listing the folder. The
 * fixture shares the folder, a way to open it as a workspace and one save call. Pixel filters and
 * datasets defined first are plugged into a raster so that its save fails, stalls or changes
 * values at a known point. Many tests depend on the order of their saves: an earlier one makes the
 * file that a later one must replace, leave intact or tidy up after.
 */
#include <fstream>
#include <gmock/gmock.h>
#include "Modules/testing/OtherProcess.h"
#include "Modules/testing/testing.h"
#include "raster/raster.h"
#include "util/util.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

class BasicRasterSave : public testing::Test {
protected:
    // Uses a storage definition with nothing set. Without a saved argument the reference to the
    // new dataset ends on return, so this helper does not hold the file when a test reopens or
    // replaces it.
    HRESULT save(const ComPtr<IRaster>& raster, const wchar_t* name, const wchar_t* format, IRasterDataset** saved = nullptr) {
        ComPtr<IRasterStorageDef> definition;
        HxCreateInstance(CLSID_RasterStorageDef, definition);
        ComPtr<IRasterDataset> dataset;
        // The temporary strings live until the end of the full expression, hence throughout the
        // call.
        const HRESULT hr = query<ISaveAsImpl>(raster)->SaveAsRasterDatasetEx(BString(name), workspace().get(), BString(format),
                                                                             definition.get(), nullptr, &dataset);
        if (saved) dataset.copyTo(saved);
        return hr;
    }
    // Asks the factory anew at each call, so the fixture keeps no workspace between saves.
    ComPtr<IWorkspace> workspace() {
        ComPtr<IWorkspaceFactory> factory;
        ComPtr<IWorkspace> result;
        HxCreateInstance(CLSID_RasterWorkspaceFactory, factory);
        factory->OpenFromFile(BString(String(folder.path().c_str())), 0, &result);
        return result;
    }
    // Names come without their folder and in the unspecified order of the directory iterator, so
    // tests compare them without regard to order. Adding a path to strings compiles where native
    // paths consist of char.
    std::vector<std::string> files() const {
        std::vector<std::string> names;
        for (const auto& entry : std::filesystem::directory_iterator(folder.path())) names.push_back(entry.path().filename());
        return names;
    }
    // The test framework builds a new fixture for each test, so tests do not see each other's
    // files.
    TemporaryFolder folder;
};

// Makes a save fail halfway.
class FailingFilter : public ComObject<FailingFilter, IPixelFilter> {
    HRESULT GetSize(int32_t* columns, int32_t* rows) override { *columns = *rows = 1; return S_OK; }
    HRESULT GetCenterPosition(int32_t* column, int32_t* row) override { *column = *row = 0; return S_OK; }
    // The save has to pass on this very code; KeepsTheOldFileUntilTheNewOneIsWhole compares it
    // with the result.
    HRESULT Filter(IPixelBlock*) override { return E_ABORT; }
};

// Waits to be killed in the middle of a save.
class LastFilter : public ComObject<LastFilter, IPixelFilter> {
public:
    // Keeps a reference, so the process object must outlive the filter and the raster that holds
    // it.
    explicit LastFilter(OtherProcess& killer) : killer(killer) {}
private:
    HRESULT GetSize(int32_t* columns, int32_t* rows) override { *columns = *rows = 1; return S_OK; }
    HRESULT GetCenterPosition(int32_t* column, int32_t* row) override { *column = *row = 0; return S_OK; }
    // Telling comes first: the other side learns that the save has reached its pixels, and this
    // side then blocks with the output incomplete. Should the wait ever end normally, E_ABORT
    // still prevents a complete file.
    HRESULT Filter(IPixelBlock*) override { killer.tell(); killer.await(); return E_ABORT; }
    OtherProcess& killer;
};

// Radar data with a value that cannot be copied: its stated size exceeds the actual data.
class BoastfulRadar : public ComObject<BoastfulRadar, PartialDataset, IRadarDataset, IRadarSupportData> {
    // The object serves as its own support data, so one class answers for both interfaces.
    HRESULT get_SupportData(IRadarSupportData** data) override { return ComPtr<IRadarSupportData>(this).copyTo(data); }
    HRESULT CreateSupportData(IRadarSupportData**) override { return E_NOTIMPL; }
    // Two dimensions of 0x7FFFFFFF one-byte elements claim about 4.6e18 bytes, more than a copy
    // can allocate. That is how KeepsRadarDataOrFails gets its E_OUTOFMEMORY. The answer is the
    // same for every name.
    HRESULT GetProperty(BSTR, VARIANT* value) override {
        const SAFEARRAYBOUND bounds[] = {{0x7FFFFFFF, 0}, {0x7FFFFFFF, 0}};
        value->vt = VT_ARRAY | VT_I1;
        value->parray = SafeArrayCreateOver(VT_I1, 2, bounds, this);
        return S_OK;
    }
    HRESULT SetProperty(BSTR, VARIANT) override { return E_NOTIMPL; }
    // One listed name is enough to lead a copier that walks the names to GetProperty.
    HRESULT GetPropertyNames(IStringArray** names) override {
        const auto list = create<IStringArray>(CLSID_StringArray);
        list->Add(L"Orbit"_bstr);
        return list.copyTo(names);
    }
};

class WoodFilter : public ComObject<WoodFilter, IPixelFilter> {  // all is wood
    HRESULT GetSize(int32_t* columns, int32_t* rows) override { *columns = *rows = 1; return S_OK; }
    HRESULT GetCenterPosition(int32_t* column, int32_t* row) override { *column = *row = 0; return S_OK; }
    HRESULT Filter(IPixelBlock* block) override {
        const PixelPlane plane = planeOf(block, 0);
        // Value 2 is the wood class in the table of CountsTheClassesThatItSaves. Only plane 0 is
        // filled, as bytes, so this suits one-band rasters of 8 bits. Widening the width first
        // keeps the product from overflowing 32 bits.
        std::fill_n(plane.as<uint8_t>(), size_t(plane.width) * plane.height, uint8_t(2));
        return S_OK;
    }
};

// Has ordinary bands with readable pixels but names the radar object as its dataset, so it is the
// radar data and not the pixels that make its save fail.
class BoastfulRaster : public ComObject<BoastfulRaster, BasicRaster> {
public:
    // Members are initialized before this body runs, so radar already exists while the bands are
    // appended.
    BoastfulRaster() { AppendBands(query<IRasterBandCollection>(makeDataset()).get()); }
    HRESULT GetClassID(GUID*) override { return E_NOTIMPL; }
    HRESULT get_RasterDataset(IRasterDataset** result) override { return ComPtr<IRasterDataset>(radar).copyTo(result); }
    ComPtr<BoastfulRadar> radar = makeObject<BoastfulRadar>();
};

}

TEST_F(BasicRasterSave, WritesAFileThatOpensByName) {
    const auto raster = makeRaster({.columns = 300,
                                    .rows = 200,
                                    .type = rstPixelS16,
                                    .noData = -7,
                                    .left = 500000,
                                    .bottom = 5000000,
                                    .cellSize = 30,
                                    .wkid = 32632,
                                    .value = [](int32_t column, int32_t row, int32_t) { return column == row ? NAN : column - row; }});
    // Read before the save, so the expectation comes from the source itself. Missing pixels arise
    // on the diagonal from NAN, and column 0, row 7 has the value -7, which equals noData. The
    // comparison below therefore has to treat two NaN as equal.
    const std::vector<double> expected = readPixels(raster.get());
    ASSERT_EQ(save(raster, L"out.tif", L"TIFF"), S_OK);
    const auto opened = fullRaster(openDataset(folder.path() / "out.tif").get());
    EXPECT_THAT(readPixels(opened.get()), testing::Pointwise(testing::NanSensitiveDoubleEq(), expected));
    for (const auto& one : {raster, opened}) {
        const auto properties = query<IRasterProps>(one);
        ComPtr<IEnvelope> extent;
        ComPtr<ISpatialReference> reference;
        int32_t code = 0;
        properties->get_Extent(&extent);
        properties->get_SpatialReference(&reference);
        reference->get_FactoryCode(&code);
        // 300 columns of 30 units reach from 500000 to 509000, and 200 rows from 5000000 to
        // 5006000. Source and copy must both agree.
        EXPECT_EQ(extentText(extent.get()), "500000 5000000 509000 5006000");
        EXPECT_EQ(code, 32632);
    }
    // The opened raster is still in scope, so this also covers lock files that a reader would
    // hold.
    EXPECT_THAT(files(), testing::Not(testing::Contains(testing::HasSubstr("lock"))));
}

TEST_F(BasicRasterSave, KeepsTheOldFileUntilTheNewOneIsWhole) {
    for (const auto& [name, format] :
         {std::pair{L"out.tif", L"TIFF"}, {L"out.png", L"PNG"}, {L"out.bil", L"BIL"}, {L"cloud.tif", L"COG"}}) {
        SCOPED_TRACE(String(name).ToUtf8());
        const std::filesystem::path path = folder.path() / name;
        ASSERT_EQ(save(makeRaster(), name, format), S_OK);
        const auto before = files();
        // Nine columns differ from the four of the default raster, so a file replaced by mistake
        // would show in the pixels.
        const auto broken = makeRaster({.columns = 9});
        query<IPixelOperation>(broken)->putref_PixelFilter(makeObject<FailingFilter>().get());
        // Plants an error from before the save. The message read below must belong to the save and
        // name its path, not repeat this one.
        RasterUtil::ChainError(E_ABORT, IRaster::iid, L"", L"An older failure", nullptr);
        EXPECT_EQ(save(broken, name, format), E_ABORT);
        ComPtr<IErrorInfo> error;
        BString reason;
        // GetErrorInfo hands over the thread's error and clears it, so it has to follow the save
        // before other calls can set or clear an error.
        ASSERT_EQ(GetErrorInfo(0, &error), S_OK);
        error->GetDescription(&reason);
        EXPECT_THAT(String(reason).ToUtf8(), testing::AllOf(testing::HasSubstr(path.string()), testing::Not(testing::HasSubstr("older"))));
        EXPECT_THAT(files(), testing::UnorderedElementsAreArray(before));
        EXPECT_EQ(pixels(openDataset(path).get()), "0 1 2 3 / 10 11 12 13 / 20 21 22 23");

        // For out.tif this makes out.tif.unfinished-1-1.tif. The stream is a temporary and closes
        // at once, leaving an empty file that the next save must remove for the list to equal the
        // earlier one.
        std::ofstream(path.string() + ".unfinished-1-1" + path.extension().string());  // left by a save that was killed
        ASSERT_EQ(save(makeRaster({.columns = 2, .rows = 1}), name, format), S_OK);
        EXPECT_THAT(files(), testing::UnorderedElementsAreArray(before));
        EXPECT_EQ(pixels(openDataset(path).get()), "0 1");

        // Here the raster reads from the very file that the save would replace. Any failure code
        // will do, but the pixels must still be readable afterwards.
        const auto itself = fullRaster(openDataset(path).get());
        EXPECT_LT(save(itself, name, format), 0);
        EXPECT_EQ(pixels(itself.get()), "0 1");
    }
}

// Saves list a full folder once in a while.
TEST_F(BasicRasterSave, RemovesWhatAKilledOneLeftInAFullFolder) {
    OtherProcess killed([&](OtherProcess& parent) {
        // Holds the second process back until the folder is full and b.tif is saved.
        parent.await();
        const auto raster = makeRaster();
        query<IPixelOperation>(raster)->putref_PixelFilter(makeObject<LastFilter>(parent).get());
        // The result is ignored because the process is meant to end inside this call.
        save(raster, L"a.tif", L"TIFF");
    });
    for (int i = 0; i < 1100; ++i) std::ofstream(folder / std::to_string(i));
    // This save runs before the leftover exists, so whatever it finds in the folder cannot include
    // it. The later save of a.tif has to notice the leftover by itself.
    ASSERT_EQ(save(makeRaster(), L"b.tif", L"TIFF"), S_OK);
    killed.tell();
    // Returns once LastFilter has reported, which puts the kill in the middle of writing.
    killed.await();
    killed.endNow();
    // Proves that the kill did leave something; without it the last check could pass with nothing
    // to clean.
    EXPECT_THAT(files(), testing::Contains(testing::HasSubstr("unfinished")));
    ASSERT_EQ(save(makeRaster(), L"a.tif", L"TIFF"), S_OK);
    EXPECT_THAT(files(), testing::Not(testing::Contains(testing::HasSubstr("unfinished"))));
}

// The folder in a name is ignored if a workspace is given.
TEST_F(BasicRasterSave, ReplacesOnlyWhatTheNameMeans) {
    const String here = String(folder.path().c_str()) + L"/";
    for (const auto& [name, format] : {std::pair{L"a.tif", L"TIFF"}, {L"a.png", L"PNG"}, {L"a.tif", L"COG"}})
        for (const auto& [path, result] : {std::pair(String(L"sub/"), DATASET_E_EXISTS), {here + L"sub/", DATASET_E_EXISTS},
                                           {L"", S_OK}, {here, S_OK}, {L"./", S_OK}}) {
            // Restores a file of two columns before each attempt, so the pixels tell which save
            // won: "0 1" is the old file, "0 1 2" the new one.
            ASSERT_EQ(save(makeRaster({.columns = 2, .rows = 1}), name, format), S_OK);
            // A name with sub/ points elsewhere than the file it would land on, so the save is
            // refused. An empty prefix, ./ and the full path of the folder all mean the existing
            // file and may replace it.
            EXPECT_EQ(save(makeRaster({.columns = 3, .rows = 1}), path + name, format), result) << path.ToUtf8();
            EXPECT_EQ(pixels(openDataset(folder.path() / name).get()), result == S_OK ? "0 1 2" : "0 1");
        }
}

TEST_F(BasicRasterSave, MakesCloudOptimizedFilesOfAnySize) {
    ComPtr<IDataset> dataset;
    const auto raster = makeRaster(
        {.columns = 1500, .rows = 1100, .value = [](int32_t column, int32_t row, int32_t) { return (column + row) % 200; }});
    // Plain saves request no pyramids, which these files need.
    ASSERT_EQ(query<ISaveAs>(raster)->SaveAs(L"big.tif"_bstr, workspace().get(), L"COG"_bstr, &dataset), S_OK);
    // At column 1000, row 700 the sum is 1700, and 1700 % 200 is 100; the next column gives 101.
    EXPECT_EQ(pixels(fullRaster(dataset.get()).get(), 1000, 700, 2, 1), "100 101");
    // Dropped before the folder is listed, so the names seen are those that remain after the
    // dataset is let go.
    dataset.reset();
    EXPECT_THAT(files(), testing::Contains("big.tif"));
    EXPECT_THAT(files(), testing::Not(testing::Contains(testing::HasSubstr("unfinished"))));
}

TEST_F(BasicRasterSave, KeepsRadarDataOrFails) {
    const auto source = makeFile(folder / "source.tif");
    ComPtr<IRadarSupportData> data;
    ASSERT_EQ(query<IRadarDataset>(source)->CreateSupportData(&data), S_OK);
    // The value contains an equals sign, a colon and spaces, which text headers such as that of
    // ENVI use as separators, so it must survive being written and parsed.
    data->SetProperty(L"Orbit"_bstr, Variant(L"a = b: c"));
    for (const auto& [name, format] : {std::pair{L"a.tif", L"TIFF"}, {L"a.img", L"IMAGINE Image"}, {L"cloud.tif", L"COG"},
                                       {L"a.dat", L"ENVI"}, {L"b.bil", L"BIL"}, {L"a.png", L"PNG"}, {L"a.mrf", L"MRF"}}) {
        ASSERT_EQ(save(fullRaster(source.get()), name, format), S_OK);
        auto copy = query<IRadarDataset>(openDataset(folder.path() / name));
        // The query gives null if the reopened file has no radar data; stopping here avoids a call
        // through that pointer.
        ASSERT_TRUE(copy) << String(name).ToUtf8();
        Variant value;
        copy->get_SupportData(&data);
        EXPECT_EQ(data->GetProperty(L"Orbit"_bstr, value.Out()), S_OK);
        EXPECT_EQ(value, Variant(L"a = b: c")) << String(name).ToUtf8();
        // Gives up this reference before the next save tries to replace the same file.
        copy.reset();
        EXPECT_EQ(save(makeObject<BoastfulRaster>(), name, format), E_OUTOFMEMORY) << String(name).ToUtf8();
        // The failed save must leave the earlier file, which still has its radar data.
        EXPECT_TRUE(query<IRadarDataset>(openDataset(folder.path() / name)));
    }
}

// A plain copy keeps the table unchanged, with everything that its owner added. Any other has the counts of its own pixels.
TEST_F(BasicRasterSave, CountsTheClassesThatItSaves) {
    const auto geodatabase = makeGeodatabase(folder.path());
    // No pixel has class 3, whose count is 0. It tells a table copied as it stands from one
    // counted anew, which would drop that row.
    const auto table = makeTable(geodatabase.get(), L"classes",
                                 {{L"Value", norvFieldInteger}, {L"Count", norvFieldDouble}, {L"Class", norvFieldText}},
                                 {{1, 16.0, L"water"}, {2, 16.0, L"wood"}, {3, 0.0, L"rock"}});
    const auto classes = [&](const char* name) {
        // Four of eight columns in four rows give 16 pixels to each class, matching the counts in
        // the table.
        const auto value = [](int32_t column, int32_t, int32_t) { return column < 4 ? 1 : 2; };
        const auto dataset = makeFile(folder / name, {.columns = 8, .rows = 4, .wkid = 32632, .value = value});
        check(query<IRasterDatasetEdit>(dataset)->AlterAttributeTable(table.get()));
        return dataset;
    };
    const auto plain = fullRaster(classes("a.tif").get()), coarse = fullRaster(classes("b.tif").get()),
               filtered = fullRaster(classes("c.tif").get());
    // Half the columns remain, so the stored counts no longer fit.
    query<IRasterProps>(coarse)->put_Width(4);
    query<IPixelOperation>(filtered)->putref_PixelFilter(makeObject<WoodFilter>().get());

    ComPtr<IFunctionRasterDataset> clipped;
    const auto triangle = create<IPointCollection>(CLSID_Polygon);
    // The triangle covers half of the 8 by 4 rectangle around it and is wide at the left, so the
    // two classes lose different numbers of pixels.
    for (const WKSPoint& corner : {WKSPoint{0, 0}, {8, 0}, {0, 4}}) triangle->AddPoint(makePoint(corner.x, corner.y).get());
    need<IGeometry>(triangle)->putref_SpatialReference(spatialReference(32632).get());
    ASSERT_EQ(ClipDataset(classes("d.tif").get(), need<IGeometry>(triangle).get(), &clipped), S_OK);

    const auto turned = classes("e.tif");
    const auto rotation = create<IPolynomialXform>(CLSID_PolynomialXform);
    const auto from = create<IPointCollection>(CLSID_Multipoint), to = create<IPointCollection>(CLSID_Multipoint);
    // The pairs map x, y to x - y, x + y, a turn by 45 degrees with lengths scaled by the square
    // root of 2: 1, 0 goes to 1, 1. Three pairs fix the six coefficients of a first-order
    // polynomial exactly.
    for (const WKSPoint& point : {WKSPoint{0, 0}, {1, 0}, {0, 1}}) {
        from->AddPoint(makePoint(point.x, point.y).get());
        to->AddPoint(makePoint(point.x - point.y, point.x + point.y).get());
    }
    ASSERT_EQ(rotation->DefineFromControlPoints(from.get(), to.get(), 1), S_OK);
    ASSERT_EQ(query<IGeoDatasetSchemaEdit2>(turned)->AlterGeodataXform(rotation.get()), S_OK);

    for (const auto& [raster, name] : {std::pair{plain, L"plain"}, {coarse, L"coarse"}, {filtered, L"filtered"},
                                       {fullRaster(clipped.get()), L"clipped"}, {fullRaster(turned.get()), L"turned"}})
        for (const auto& target : {workspace(), geodatabase}) {
            SCOPED_TRACE(String(name).ToUtf8());
            ComPtr<IRasterDataset> saved;
            ComPtr<ITable> found;
            ASSERT_EQ(query<ISaveAs2>(raster)->SaveAsRasterDataset(BString(name), target.get(), L"TIFF"_bstr,
                                                                   create<IRasterStorageDef>(CLSID_RasterStorageDef).get(), &saved),
                      S_OK);
            ASSERT_EQ(query<IRaster2>(fullRaster(saved.get()))->get_AttributeTable(&found), S_OK);
            ASSERT_TRUE(found);
            std::string expected;
            // Expected counts come from the saved pixels, so the test need not know how each
            // change resamples. Values that do not occur get no row.
            const auto values = readPixels(fullRaster(saved.get()).get());
            for (const auto& [value, text] : {std::pair{1, "water"}, {2, "wood"}})
                if (const auto count = std::count(values.begin(), values.end(), value))
                    expected += (expected.empty() ? "" : " / ") + std::to_string(value) + " " + std::to_string(count) + " " + text;
            // Overrides the counted text, as the plain copy must also keep the row of class 3.
            if (name == String(L"plain")) expected = "1 16 water / 2 16 wood / 3 0 rock";
            EXPECT_EQ(rows(found.get(), {L"Value", L"Count", L"Class"}), expected);
        }
}

// Radar data refer to positions in the image; those of geocoded products (GCD) apply to any part of the map.
TEST_F(BasicRasterSave, LeavesRadarDataOfOtherCellsBehind) {
    const auto source = makeFile(folder / "source.tif");
    ComPtr<IRadarSupportData> data;
    ASSERT_EQ(query<IRadarDataset>(source)->CreateSupportData(&data), S_OK);
    for (const wchar_t* product : {L"GRD", L"GCD"})
        for (const bool isPart : {false, true}) {
            // Set before the raster is made from the source, so each round saves with its own
            // product type.
            data->SetProperty(L"SAR_Product_ProductType"_bstr, Variant(product));
            const auto raster = fullRaster(source.get());
            // A new pixel type leaves the cells where they are and must not cost the radar data.
            query<IRasterProps>(raster)->put_PixelType(rstPixelF32);
            if (isPart) query<IRasterProps>(raster)->put_Extent(makeEnvelope(1, 0, 5, 3).get());
            ASSERT_EQ(save(raster, L"copy.tif", L"TIFF"), S_OK);
            const bool isCopied = bool(query<IRadarDataset>(openDataset(folder / "copy.tif")));
            // Of the four cases, only a part of the GRD product loses its radar data.
            EXPECT_EQ(isCopied, !isPart || product == String(L"GCD")) << String(product).ToUtf8() << isPart;
        }
}

TEST_F(BasicRasterSave, TakesTheWayOfEachFormat) {
    for (const auto& [name, format] : {std::pair{L"a.png", L"PNG"}, {L"a.img", L"IMAGINE Image"}, {L"a.bil", L"BIL"}}) {
        ComPtr<IRasterDataset> saved;
        ASSERT_EQ(save(makeRaster(), name, format, &saved), S_OK) << String816Helper::convert(format);
        // Reads the dataset that the save returned instead of reopening the file by name.
        EXPECT_EQ(pixels(saved.get()), "0 1 2 3 / 10 11 12 13 / 20 21 22 23") << String816Helper::convert(format);
    }
}

TEST_F(BasicRasterSave, TemporaryImageGoesWithItsDataset) {
    ComPtr<IRasterDataset> saved;
    ASSERT_EQ(save(makeRaster(), L"a.img", L"Temporary Image", &saved), S_OK);
    EXPECT_EQ(pixels(saved.get()), "0 1 2 3 / 10 11 12 13 / 20 21 22 23");
    saved.reset();
    // An empty folder means that companion files went as well as the image.
    EXPECT_THAT(files(), testing::IsEmpty());
}

TEST_F(BasicRasterSave, LetsAGeodatabaseSaveByItself) {
    // Any dataset will do: the workspace makes and fills it.
    const ClassEntry inMemory(CLSID_GeodatabaseRasterDataset, nullptr,
                              [](const GUID& iid, void** object) { return HxCreateInstance(CLSID_MemoryRasterDataset, iid, object); });
    ComPtr<IRasterStorageDef> definition;
    HxCreateInstance(CLSID_RasterStorageDef, definition);
    ComPtr<IRasterDataset> saved;
    const auto geodatabase = makeGeodatabase(folder.path());
    ASSERT_EQ(query<ISaveAs2>(makeRaster({.bands = 2}))
                  ->SaveAsRasterDataset(L"scene"_bstr, geodatabase.get(), L""_bstr, definition.get(), &saved),
              S_OK);
    // Reads two columns from column 1, row 0: 1 and 2 in the first band, 101 and 102 in the
    // second, so both bands arrived in order.
    EXPECT_EQ(pixels(fullRaster(saved.get()).get(), 1, 0, 2, 1), "1 2 | 101 102");
}

TEST_F(BasicRasterSave, PutsTheMaskBesideTheFile) {
    ASSERT_EQ(save(makeRaster({.columns = 2, .rows = 1, .values = {5, NAN}}), L"out.tif", L"tiff+"), S_OK);
    const BitMask mask(String((folder.path() / "out.tif.msk").c_str()));
    ASSERT_EQ(mask.GetWidth(), 2);
    // IsValid takes the row first: the raster has one row, so 0, 1 is its second pixel, the one
    // made from NAN.
    EXPECT_TRUE(mask.IsValid(0, 0) && !mask.IsValid(0, 1));
}

TEST_F(BasicRasterSave, SavesIntoTheCurrentFolderWithoutAWorkspace) {
    const auto before = std::filesystem::current_path();
    // The current folder belongs to the whole process. The checks before it is restored use
    // EXPECT, since a failed ASSERT would return early and leave later tests in this folder.
    std::filesystem::current_path(folder.path());
    ComPtr<IDataset> saved;
    EXPECT_EQ(query<ISaveAs>(makeRaster())->SaveAs(L"a.tif"_bstr, nullptr, L"TIFF"_bstr, &saved), S_OK);
    EXPECT_EQ(query<ISaveAs>(makeRaster())->SaveAs(L""_bstr, nullptr, L"TIFF"_bstr, &saved), E_INVALIDARG);
    std::filesystem::current_path(before);
    // The refused empty name must add nothing to the files of the first save.
    EXPECT_THAT(files(), testing::UnorderedElementsAre("a.tif", "a.tif.aux.xml"));
}

TEST_F(BasicRasterSave, RefusesMissingArguments) {
    const auto raster = query<ISaveAsImpl>(makeRaster());
    ComPtr<IRasterDataset> dataset;
    // The workspace is missing too, yet the missing result pointer decides the code; with that
    // pointer given, the next call reports the other arguments.
    EXPECT_EQ(raster->SaveAsRasterDatasetEx(L"a.tif"_bstr, nullptr, nullptr, nullptr, nullptr, nullptr), E_POINTER);
    EXPECT_EQ(raster->SaveAsRasterDatasetEx(L"a.tif"_bstr, nullptr, nullptr, nullptr, nullptr, &dataset), E_INVALIDARG);
}

}
