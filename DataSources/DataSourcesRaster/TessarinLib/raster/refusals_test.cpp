/*
 * Makes calls that must fail and checks that the error text tells the user why. A table pairs a
 * part of the expected message with a call; the loop gives each call a new raster with one band,
 * and check turns the failed result into a CallFailed whose text is searched. Preparations within
 * the calls go through check as well, so if one of them fails unexpectedly, its message lacks the
 * expected part and the case fails.
 */
#include <fstream>
#include <gmock/gmock.h>
#include "Modules/testing/testing.h"
#include "paths/paths.h"
#include "raster/raster.h"
#include "util/util.h"

inline namespace tessarin {

using namespace testing_support;

TEST(Refusals, SayWhatIsWrong) {
    // Shared by all cases, and files stay in it until the end, so cases that create files need
    // different names.
    const TemporaryFolder folder;
    const auto geodatabase = makeGeodatabase(folder.path(), "data");
    // Leaves the edit open, so that the case can go straight to the change that should be refused.
    const auto change = [](IRaster* raster) {  // begun
        const auto edit = query<ITransactionalRasterEdit>(raster);
        check(edit->Enable(2));
        check(edit->Begin());
        return edit;
    };
    // Sets the width but not the extent, so the pixels of the raster no longer match the stored
    // ones and writing would require resampling.
    const auto shrink = [](IRaster* raster) { check(query<IRasterProps>(raster)->put_Width(2)); };
    const struct { const char* reason; std::function<HRESULT(IRaster*)> call; } cases[] = {
        {"no band at index 7", [](IRaster* raster) {
             ComPtr<IRasterBand> band;
             return query<IRasterBandCollection>(raster)->Item(7, &band);
         }},
        {"no band at index 7", [](IRaster* raster) {
             Variant value;
             return query<IRaster2>(raster)->GetPixelValue(7, 0, 0, value.Out());
         }},
        {"no band named \"Infrared\"", [](IRaster* raster) {
             ComPtr<IRasterBand> band;
             return query<IRasterBandCollection>(raster)->get_BandByName(L"Infrared"_bstr, &band);
         }},
        {"1 planes, the raster 3 bands", [](IRaster*) {
             // Ignores the raster of the loop, which has a single band, and writes a block with
             // one plane to one with three.
             return query<IRasterEdit>(makeRaster({.bands = 3}))->Write(makePnt(0, 0).get(), makeBlock(1, 1, 1, rstPixelU8).get());
         }},
        {"3 planes, the raster 1 bands", [](IRaster* raster) {
             return raster->Read(makePnt(0, 0).get(), makeBlock(3, 1, 1, rstPixelU8).get());
         }},
        {"extent 190 95 195 99 is outside", [](IRaster* raster) {
             // Latitudes above 90 degrees do not exist, so this extent cannot be brought into the
             // projected coordinates of the raster. The message must show the numbers as they were
             // given.
             return query<IRasterProps>(raster)->put_Extent(makeEnvelope(190, 95, 195, 99, spatialReference(4326).get()).get());
         }},
        {"The extent is empty", [](IRaster* raster) { return query<IRasterProps>(raster)->put_Extent(nullptr); }},
        {"not enabled", [](IRaster* raster) { return query<ITransactionalRasterEdit>(raster)->Begin(); }},
        {"No edit has begun", [](IRaster* raster) { return query<ITransactionalRasterEdit>(raster)->SetPixelValue(0, 0, Variant(1)); }},
        {"must be a number", [&](IRaster* raster) { return change(raster)->SetPixelValue(0, 0, Variant(L"a")); }},
        {"without resampling", [&](IRaster* raster) { shrink(raster); return change(raster)->SetPixelValue(0, 0, Variant(1)); }},
        {"without resampling", [&](IRaster* raster) {
             shrink(raster);
             return query<IRasterEdit>(raster)->Write(makePnt(0, 0).get(), makeBlock(1, 1, 1, rstPixelU8).get());
         }},
        {"2 bands instead of 1", [&](IRaster* raster) { return change(raster)->CopyFrom(makeRaster({.bands = 2}).get()); }},
        {"The path is empty", [](IRaster*) {
             ComPtr<IRasterDataset> dataset;
             return RasterUtil::OpenRasterDataset(L"", &dataset);
         }},
        {"Unknown format [GTiff; available: TIFF, COG, ", [&](IRaster* raster) {
             // GTiff is GDAL's name for the format, which is TIFF here; the message has to list
             // the accepted names.
             ComPtr<IDataset> saved;
             return query<ISaveAs>(raster)->SaveAs(L"a.tif"_bstr, openFolder(folder.path()).get(), L"GTiff"_bstr, &saved);
         }},
        {"/data.jov/Roads]", [&](IRaster*) {
             ComPtr<ITable> table;
             return RasterUtil::OpenTable(String((folder / "data.jov/Roads").c_str()), &table);
         }},
        {"/none.jov/Roads]", [&](IRaster*) {
             ComPtr<ITable> table;
             return RasterUtil::OpenTable(String((folder / "none.jov/Roads").c_str()), &table);
         }},
        {"There is no such table [none.kml]", [](IRaster*) {
             ComPtr<ITable> table;
             return RasterUtil::OpenTable(L"none.kml", &table);
         }},
        {"a geodatabase, as in data.gpkg/Roads [", [&](IRaster*) {
             ComPtr<ITable> table;
             // The file must exist, or the refusal would be about a missing one. The temporary
             // stream closes it at the end of this statement, before OpenTable looks at it.
             std::ofstream(folder / "roads.geojson") << "{}";
             return RasterUtil::OpenTable(String((folder / "roads.geojson").c_str()), &table);
         }},
        {"/cut.tif: ", [&](IRaster*) {
             const auto save = [&](const ComPtr<IRaster>& raster, BSTR name) {
                 ComPtr<IDataset> saved;
                 return query<ISaveAs>(raster)->SaveAs(name, openFolder(folder.path()).get(), L"COG"_bstr, &saved);
             };
             check(save(makeRaster({.rows = 5000}), L"cut.tif"_bstr));
             // Removes only the last 9 bytes: the dataset must still open, and the error appears
             // when its pixels are copied. It has to name the damaged source, not copy.tif.
             resize_file(folder / "cut.tif", file_size(folder / "cut.tif") - 9);
             return save(fullRaster(openDataset(folder / "cut.tif").get()), L"copy.tif"_bstr);
         }},
        {"outside of the raster", [](IRaster* raster) {
             ComPtr<IRasterDataset> dataset;
             ComPtr<IFunctionRasterDataset> clipped;
             const auto polygon = create<IRectangleShape>(CLSID_Polygon);
             // One degree by one degree at the equator and the prime meridian, while the raster
             // lies near 9 degrees east and 45 degrees north.
             check(polygon->SetRectangle(makeEnvelope(0, 0, 1, 1, spatialReference(4326).get()).get()));
             check(query<IRaster2>(raster)->get_RasterDataset(&dataset));
             return ClipDataset(dataset.get(), need<IGeometry>(polygon).get(), &clipped);
         }},
        {"/none.tif]", [&](IRaster*) {
             ComPtr<IFunctionRasterDataset> computed;
             // The raster is given as a path, so the missing file is only noticed when the
             // function dataset is created.
             const auto arguments = makeArguments({{L"Raster", Variant(String((folder / "none.tif").c_str()))}});
             return CreateFunctionDataset(CLSID_IdentityFunction, arguments.get(), nullptr, &computed);
         }},
        {"/cut.png", [&](IRaster*) {
             makeFile(folder / "cut.png", {.columns = 30, .rows = 30}, L"PNG");
             // Half of the file remains, with the signature and header at its start, so it still
             // looks like a PNG.
             resize_file(folder / "cut.png", file_size(folder / "cut.png") / 2);
             ComPtr<IFunctionRasterDataset> stretched;
             const auto arguments = makeArguments({{L"Raster", Variant(String((folder / "cut.png").c_str()))}});
             return CreateFunctionDataset(CLSID_StretchFunction, arguments.get(), nullptr, &stretched);
         }},
        {"/none.rft.xml]", [&](IRaster*) {
             ComPtr<IRasterFunction> function;
             ComPtr<IRasterFunctionArguments> arguments;
             return RasterUtil::LoadRasterFunction(String((folder / "none.rft.xml").c_str()), &function, &arguments);
         }},
    };
    for (const auto& [reason, call] : cases) {
        // Some cases change the raster or leave an edit open, so each one gets its own. The
        // coordinates are in meters, in UTM zone 32 north.
        const auto raster = makeRaster({.left = 500000, .bottom = 5000000, .cellSize = 1000, .wkid = 32632});
        try {
            check(call(raster.get()));
            // Reached only if the call succeeded. The failure is not fatal, so the remaining cases
            // still run.
            ADD_FAILURE() << "accepted: " << reason;
        } catch (const CallFailed& failure) { EXPECT_THAT(failure.what(), testing::HasSubstr(reason)); }
    }
}

}
