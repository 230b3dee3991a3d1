/*
 * Creates, opens, lists, saves and deletes rasters through the workspace interfaces of folders,
 * memory and geodatabases. The folder and memory tests mostly build a small raster with create,
 * open it again by name and compare its pixels as text, then look at which files or names remain.
 * The geodatabase tests save a raster while a class entry puts a memory dataset in the place of
 * the stored one, so they check what the workspace itself adds, such as pixels, extent and
 * statistics.
 */
#include <fstream>
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"
#include "util/util.h"

inline namespace tessarin {

namespace {

using testing_support::TemporaryFolder, testing_support::makeRaster, testing_support::pixels;

BString text(const std::filesystem::path& path) { return BString(String(path.c_str())); }

// Makes a raster of 3 by 2 cells in which column c of row r has the value 10 r + c, hence "0 1 2 /
// 10 11 12" in the tests. If creation fails, the expectation reports it and null is returned.
ComPtr<IRasterDataset> create(const ComPtr<IWorkspace>& workspace, const BString& name, const wchar_t* format, bool permanent = true) {
    ComPtr<IRasterDataset> dataset;
    EXPECT_EQ(query<IFileRasterWorkspace>(workspace)->CreateRasterDataset(name, BString(format), makePoint(10, 20).get(), 3, 2, 1, 1, 1,
                                                                          rstPixelU8, nullptr, permanent ? VARIANT_TRUE : VARIANT_FALSE,
                                                                          &dataset),
              S_OK);
    if (dataset) testing_support::writePixels(dataset.get(), {.columns = 3, .rows = 2});
    return dataset;
}

TEST(RasterFolders, CreateOpenListAndDelete) {
    TemporaryFolder folder;
    const auto workspace = testing_support::openFolder(folder.path());
    const auto rasters = query<IFileRasterWorkspace>(workspace);
    // The name has a space, a quote and a letter outside ASCII, all of which must survive
    // creating, listing and opening.
    create(workspace, L"b 'ü'.tif", L"TIFF");
    create(workspace, text(folder / "a.tif"), L"TIFF");
    // The returned dataset is dropped at the end of the statement, and as it is not permanent, its
    // file goes with it.
    create(workspace, L"gone.tif", L"TIFF", false);
    EXPECT_FALSE(std::filesystem::exists(folder / "gone.tif"));  // nothing uses it any more

    ComPtr<IRasterDataset> dataset;
    ASSERT_EQ(rasters->OpenRasterDataset(L"b 'ü'.tif"_bstr, &dataset), S_OK);
    EXPECT_EQ(pixels(dataset.get()), "0 1 2 / 10 11 12");
    // Failures are negative HRESULTs; which one is returned is left open here.
    EXPECT_LT(rasters->OpenRasterDataset(L"none.tif"_bstr, &dataset), 0);

    ComPtr<IEnumDatasetName> names;
    ComPtr<IDatasetName> name;
    std::string listed;
    ASSERT_EQ(workspace->get_DatasetNames(norvDatasetTypeRaster, &names), S_OK);
    // At the end Next returns S_FALSE, which is a success code, so the loop has to compare with
    // S_OK.
    while (names->Next(&name) == S_OK) {
        BString one;
        name->get_Name(&one);
        listed += String(one).ToUtf8() + "; ";
    }
    // Sorted by name, though "a.tif" was created second. The file that was not permanent is
    // missing.
    EXPECT_EQ(listed, "a.tif; b 'ü'.tif; ");
    EXPECT_EQ(workspace->get_DatasetNames(norvDatasetTypeMosaic, &names), E_NOTIMPL);

    ASSERT_EQ(rasters->OpenRasterDataset(L"a.tif"_bstr, &dataset), S_OK);
    // The dataset still refers to the file that it deletes. Its own use is no obstacle, unlike
    // that by a second object in the next test.
    EXPECT_EQ(query<IDatasetDeletion>(workspace)->Delete(query<IDataset>(dataset).get()), S_OK);
    EXPECT_FALSE(std::filesystem::exists(folder / "a.tif"));
}

TEST(RasterFolders, KeepWhatAnotherObjectReads) {
    TemporaryFolder folder;
    // Two separate datasets have the same file open; the deletion is asked for through the first
    // and must fail because of the second.
    const auto file = testing_support::makeFile(folder / "a.tif"), reader = testing_support::openDataset(folder / "a.tif");
    // Folders of rasters and folders of tables must refuse alike.
    for (const auto& workspace : {testing_support::openFolder(folder.path()), testing_support::openTableFolder(folder.path())})
        EXPECT_EQ(query<IDatasetDeletion>(workspace)->Delete(query<IDataset>(file).get()), STG_E_ACCESSDENIED);
    EXPECT_EQ(pixels(reader.get()), pixels(file.get()));
}

// GDAL lists the picture that an OziExplorer map shows among the map's files.
TEST(RasterFolders, DeleteAMapWithoutThePictureThatItShows) {
    TemporaryFolder folder;
    // The map gets a folder of its own, and names the picture in the parent folder by its full
    // path.
    std::filesystem::create_directory(folder / "maps");
    create(testing_support::openFolder(folder.path()), L"scan.tif", L"TIFF");
    // The stream is a temporary object: it is closed at the end of the statement, so the map is
    // complete before it is opened.
    std::ofstream(folder / "maps/photo.map")
        << "OziExplorer Map Data File Version 2.2\nphoto\n" << (folder / "scan.tif").string()
        << "\n1 ,Map Code,\nWGS 84,WGS 84,0,0,WGS 84\nReserved 1\nReserved 2\n"
           "Magnetic Variation,,,E\nMap Projection,Latitude/Longitude,PolyCal,No,AutoCalOnly,No,BSBUseWPX,No\n";
    const auto maps = testing_support::openFolder(folder / "maps");
    ComPtr<IRasterDataset> dataset;
    ASSERT_EQ(query<IRasterWorkspace>(maps)->OpenRasterDataset(L"photo.map"_bstr, &dataset), S_OK);
    // These are the pixels of scan.tif, which proves that the map really refers to it. Otherwise
    // the picture's survival below would mean nothing.
    EXPECT_EQ(pixels(dataset.get()), "0 1 2 / 10 11 12");
    EXPECT_EQ(query<IDataset>(dataset)->Delete(), S_OK);
    EXPECT_FALSE(std::filesystem::exists(folder / "maps/photo.map"));
    EXPECT_TRUE(std::filesystem::exists(folder / "scan.tif"));
}

TEST(RasterFolders, OpenWhatAFunctionComputes) {
    TemporaryFolder folder;
    const auto workspace = testing_support::openFolder(folder.path());
    ComPtr<IFunctionRasterDataset> computed;
    ASSERT_EQ(CreateFunctionDataset(CLSID_IdentityFunction, create(workspace, L"a.tif", L"TIFF").get(), nullptr, &computed), S_OK);
    // The browse name becomes the file name: "seen" is saved as seen.wvfx.
    query<IDataset>(computed)->put_BrowseName(L"seen"_bstr);
    ASSERT_EQ(SaveProductAsWVFX(computed.get(), String(folder.path().c_str())), S_OK);
    ComPtr<IRasterDataset> dataset;
    ASSERT_EQ(query<IRasterWorkspace>(workspace)->OpenRasterDataset(L"seen.wvfx"_bstr, &dataset), S_OK);
    // The identity function passes on the pixels of a.tif, so the reopened file must show the same
    // values.
    EXPECT_EQ(pixels(dataset.get()), "0 1 2 / 10 11 12");
}

TEST(MemoryWorkspaces, KeepTheirRasters) {
    const auto workspace = testing_support::memoryWorkspace();
    // The returned dataset is dropped at once, so only the workspace can keep the raster alive.
    create(workspace, L"kept", L"TIFF");
    ComPtr<IRasterDataset> dataset;
    // A second call of memoryWorkspace reaches the same rasters, and the name is found in a
    // different case.
    ASSERT_EQ(query<IRasterWorkspace>(testing_support::memoryWorkspace())->OpenRasterDataset(L"KEPT"_bstr, &dataset), S_OK);
    EXPECT_EQ(pixels(dataset.get()), "0 1 2 / 10 11 12");
    EXPECT_EQ(query<IDatasetDeletion>(workspace)->Delete(query<IDataset>(dataset).get()), S_OK);
    EXPECT_EQ(query<IRasterWorkspace>(workspace)->OpenRasterDataset(L"kept"_bstr, &dataset), DATASET_E_MISSING);
}

// The workspace fills a saved raster whatever class stores it: here the one for memory.
TEST(Geodatabases, SaveRastersWithAllThatBelongsToThem) {
    TemporaryFolder folder;
    const auto workspace = testing_support::makeGeodatabase(folder.path());
    const auto rasters = query<IGeodatabaseRasterWorkspace>(workspace);
    // The value 11 occurs among the pixels of a raster of this kind, so the comparison of pixels
    // covers NoData as well.
    const auto raster = makeRaster({.columns = 3, .rows = 2, .bands = 2, .noData = 11, .left = 5, .cellSize = 2});
    ComPtr<IRasterDataset> dataset;
    // While this entry exists, a request for the geodatabase's dataset class yields a memory
    // dataset. It must therefore be in place before SaveRasterDataset.
    const ClassEntry keeper(CLSID_GeodatabaseRasterDataset, nullptr,
                            [](const GUID& iid, void** object) { return HxCreateInstance(CLSID_MemoryRasterDataset, iid, object); });
    ASSERT_EQ(rasters->SaveRasterDataset(L"dem"_bstr, raster.get(), nullptr, L"DEFAULTS"_bstr, nullptr, nullptr, &dataset), S_OK);
    EXPECT_EQ(pixels(dataset.get()), pixels(raster.get()));
    ComPtr<IEnvelope> extent;
    query<IGeoDataset>(dataset)->get_Extent(&extent);
    // 3 columns of size 2 from 5 reach 11, and 2 rows of size 2 from 0 reach 4.
    EXPECT_EQ(testing_support::extentText(extent.get()), "5 0 11 4");

    // Only the tables exist, without a dataset made by SaveRasterDataset; that is enough for the
    // name to be taken, in any case of letters.
    ASSERT_EQ(CreateRasterTables(workspace.get(), L"taken"), S_OK);
    EXPECT_EQ(rasters->SaveRasterDataset(L"Taken"_bstr, raster.get(), nullptr, nullptr, nullptr, nullptr, &dataset), DATASET_E_EXISTS);
    // Starts as true, so that the check below cannot pass if get_InTransaction fails. The refused
    // save must not leave a transaction open.
    VARIANT_BOOL open = VARIANT_TRUE;
    query<ITransactions>(workspace)->get_InTransaction(&open);
    EXPECT_EQ(open, VARIANT_FALSE);
}

// Those of the dataset, unless the saved raster shows other pixels.
TEST(Geodatabases, TakeStatisticsThatHoldForTheRaster) {
    TemporaryFolder folder;
    const auto workspace = testing_support::makeGeodatabase(folder.path());
    const auto rasters = query<IGeodatabaseRasterWorkspace>(workspace);
    const ClassEntry keeper(CLSID_GeodatabaseRasterDataset, nullptr,
                            [](const GUID& iid, void** object) { return HxCreateInstance(CLSID_MemoryRasterDataset, iid, object); });
    // Each case alters the raster in one way before it is saved; its name is also that of the
    // saved dataset.
    const struct {
        const wchar_t* name;
        std::function<HRESULT(IRaster* raster)> change;
        // Whether the dataset's statistics still describe the raster after the change.
        bool hold;
    } cases[] = {
        {L"plain", [](IRaster*) { return S_OK; }, true},
        {L"coarse", [](IRaster* raster) { return query<IRasterProps>(raster)->put_Width(2); }, false},
        {L"converted", [](IRaster* raster) { return query<IRasterProps>(raster)->put_PixelType(rstPixelU4); }, false},
        {L"hidden", [](IRaster* raster) { return query<IRasterProps>(raster)->put_NoDataValue(Variant(int32_t(23))); }, false},
        {L"selected", [](IRaster* raster) {
            // The definition is left as created: setting one is enough for the statistics to be
            // dropped.
            const auto slice = testing_support::create<IMultidimensionalDefinition>(CLSID_MultidimensionalDefinition);
            return query<IMultidimensionalRaster>(raster)->putref_MultidimensionalDefinition(slice.get());
        }, false},
        {L"edited", [](IRaster* raster) {
            const auto edit = query<ITransactionalRasterEdit>(raster);
            edit->Enable(1);
            edit->Begin();
            // A single edited pixel suffices, for it can move the minimum, maximum or mean.
            edit->SetPixelValue(0, 0, Variant(int32_t(99)));
            return edit->End();
        }, false},
        {L"turned", [](IRaster* raster) {
            const auto xform = testing_support::create<IPolynomialXform>(CLSID_PolynomialXform);
            // From 4 by 3 to 8 by 6 is a factor of 2 along both axes.
            xform->DefineFromEnvelopes(makeEnvelope(0, 0, 4, 3).get(), makeEnvelope(0, 0, 8, 6).get());
            return query<IRaster2>(raster)->put_GeodataXform(xform.get());
        }, false}};
    for (const auto& test : cases) {
        SCOPED_TRACE(String(test.name).ToUtf8());
        // A new dataset for each case, so that no change carries over to the next.
        const auto source = testing_support::makeDataset();
        // Must come before the save, as there would be nothing to take over in the first case.
        ASSERT_EQ(query<IDatasetStatistics>(source)->ComputeStatistics(0), S_OK);
        const auto raster = testing_support::fullRaster(source.get());
        // If the change were refused, an unaltered raster would be saved and the case would test
        // the wrong thing.
        ASSERT_EQ(test.change(raster.get()), S_OK);
        ComPtr<IRasterDataset> saved;
        ComPtr<IRasterBand> band;
        VARIANT_BOOL has = VARIANT_FALSE;
        ASSERT_EQ(rasters->SaveRasterDataset(BString(test.name), raster.get(), nullptr, nullptr, nullptr, nullptr, &saved), S_OK);
        query<IRasterBandCollection>(saved)->Item(0, &band);
        band->HasStatistics(&has);
        // The first band stands for the dataset. Comparing with VARIANT_FALSE turns the
        // VARIANT_BOOL, whose true is -1, into a bool.
        EXPECT_EQ(has != VARIANT_FALSE, test.hold);
    }
}

}

}
