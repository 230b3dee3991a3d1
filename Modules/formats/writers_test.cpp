// Saving and copying in formats that only GDAL writes.
#include <fstream>
#include <gtest/gtest.h>
#include <gdal_alg.h>
#include <gdal_priv.h>
#include "Modules/testing/testing.h"
#include "objects/property/fields.h"

// Checks format writers from the outside: small synthetic rasters are saved or copied into a
// temporary folder, and the result is opened again, either through the library's own objects or
// directly through GDAL, as another program would. The helpers at the top supply the workspace and
// the writer, while makeRaster and makeFile supply sources whose pixel values can be worked out by
// hand. No files pass from one test to another. Several tests release a dataset before they look
// at its files, and that order must stay, because they check what remains on disk and not what an
// open object remembers.
inline namespace tessarin {

using namespace testing_support;

namespace {

BString text(const std::filesystem::path& path) { return BString(String(path.c_str())); }
// Uses EXPECT instead of ASSERT, because googletest allows ASSERT only in functions that return
// void. After a failure the caller therefore goes on with an empty pointer.
ComPtr<IWorkspace> openFolder(const TemporaryFolder& folder) {
    ComPtr<IWorkspace> workspace;
    EXPECT_EQ(create<IWorkspaceFactory>(CLSID_RasterWorkspaceFactory)->OpenFromFile(text(folder.path()), 0, &workspace), S_OK);
    return workspace;
}
ComPtr<IRasterFormatWriter> writerOf(const wchar_t* format) {
    ComPtr<IRasterFormatWriter> writer;
    EXPECT_EQ(create<IRasterFormatFactory>(CLSID_RasterFormatFactory)->GetWriter(const_cast<BSTR>(format), &writer), S_OK);
    return writer;
}
// Counts the direct entries only: a subfolder counts as one, whatever it holds.
size_t fileCount(const TemporaryFolder& folder) { return size_t(std::distance(std::filesystem::directory_iterator(folder.path()), {})); }

// Three outcomes are told apart: a format that can be written, one that is known but has no
// writer, and a name that is not known at all.
TEST(RasterFormatFactory, HandsOutWritersOfWritableFormats) {
    const auto factory = create<IRasterFormatFactory>(CLSID_RasterFormatFactory);
    for (const auto& [format, expected] : {std::pair(L"png", S_OK),
                                           {L"COG", S_OK},
                                           {L"MEM", S_OK},
                                           {L"Temporary Image", S_OK},
                                           {L"GRID", E_NOTIMPL},
                                           {L"VRK", E_NOTIMPL},
                                           {L"no such", E_INVALIDARG}}) {
        ComPtr<IRasterFormatWriter> writer;
        EXPECT_EQ(factory->GetWriter(const_cast<BSTR>(format), &writer), expected) << std::wstring(format).c_str();
        // The pointer must agree with the status, so a caller may test either of them.
        EXPECT_EQ(bool(writer), expected == S_OK);
    }
}

TEST(RasterFormatWriter, SavesFilesThatAreWholeAtOnce) {
    const TemporaryFolder folder;
    const auto workspace = openFolder(folder);
    // The top edge follows from the bottom: 200 + 2 rows * 10 = 220, which is what the transform
    // must show below.
    const auto raster = makeRaster({.columns = 3, .rows = 2, .values = {1, 2, 3, 4, 5, 6}, .left = 100, .bottom = 200, .cellSize = 10});
    struct Case { const wchar_t* format; const char* file; const char* driver; };
    // For MEM the extension of the name decides what is written: c.img becomes an HFA file and
    // d.tif a GTiff file.
    for (const Case& test :
         {Case{L"PNG", "a.png", "PNG"}, {L"ENVI", "b.dat", "ENVI"}, {L"MEM", "c.img", "HFA"}, {L"MEM", "d.tif", "GTiff"}}) {
        ComPtr<IRasterDataset> dataset;
        ASSERT_EQ(writerOf(test.format)->Save(text(test.file), raster.get(), nullptr, workspace.get(), &dataset), S_OK) << test.file;
        const GDALDatasetH file = GDALOpen((folder / test.file).c_str(), GA_ReadOnly);   // as others see it, while ours is open
        ASSERT_TRUE(file) << test.file;
        EXPECT_STREQ(GDALGetDriverShortName(GDALGetDatasetDriver(file)), test.driver);
        uint8_t values[6]{};
        double transform[6]{};
        EXPECT_EQ(GDALRasterIO(GDALGetRasterBand(file, 1), GF_Read, 0, 0, 3, 2, values, 3, 2, GDT_Byte, 0, 0), CE_None);
        // The last of the six pixels is checked, because it would be missing first if the end of
        // the file had not been written yet.
        EXPECT_EQ(values[5], 6);
        GDALGetGeoTransform(file, transform);
        EXPECT_EQ(transform[0], 100);
        EXPECT_EQ(transform[3], 220);
        GDALClose(file);
    }
}

TEST(RasterFormatWriter, TakesOptionsInAnyLetterCase) {
    const TemporaryFolder folder;
    // The second case combines lower-case keys, a space after the semicolon and spaces around an
    // equals sign. All of them must be understood for the box to disappear.
    for (const auto& [options, hasPlace] : {std::pair(L"", true), {L"gmljp2=no; geojp2 = no", false}}) {
        const auto definition = create<IRasterStorageDef>(CLSID_RasterStorageDef);
        check(definition->put_CreationOptions(BString(options)));
        ComPtr<IRasterDataset> dataset;
        // Both rounds save under the same name in the same folder, so the second one also has to
        // replace the file of the first.
        check(writerOf(L"JP2")->Save(L"a.jp2"_bstr, makeRaster().get(), definition.get(), openFolder(folder).get(), &dataset));
        std::ifstream file(folder / "a.jp2", std::ios::binary);
        const std::string bytes(std::istreambuf_iterator<char>(file), {});
        EXPECT_EQ(bytes.find("\xB1\x4B\xF8\xBD\x08\x3D\x4B\x43") != std::string::npos, hasPlace);  // how the box "GeoJP2" begins
    }
}

TEST(RasterFormatWriter, CutsZarrIntoTheBlocksThatAreAskedFor) {
    // Without a BLOCKSIZE the tile size of the definition counts; with one, the option wins over
    // the 64 by 64 tiles. A single number gives square blocks, while two are rows before columns:
    // "20,30" becomes a block 30 wide and 20 high. The last case has a comma inside the value of
    // another option, which must not be taken for a block size.
    const struct { int32_t tileWidth, tileHeight; const wchar_t* options; std::pair<int, int> expected; } cases[] = {
        {30, 20, L"", {30, 20}}, {64, 64, L"BLOCKSIZE=16", {16, 16}}, {64, 64, L"BLOCKSIZE=20,30;COMPRESS=DEFLATE", {30, 20}},
        {30, 20, L"MAX_Z_ERROR=0,01", {30, 20}}};
    for (const auto& [tileWidth, tileHeight, options, expected] : cases) {
        const TemporaryFolder folder;
        const auto definition = create<IRasterStorageDef>(CLSID_RasterStorageDef);
        check(definition->put_Tiled(VARIANT_TRUE));
        check(definition->put_TileWidth(tileWidth));
        check(definition->put_TileHeight(tileHeight));
        check(definition->put_CreationOptions(BString(options)));
        ComPtr<IRasterDataset> dataset;
        // 90 columns are three blocks of 30, but 70 rows are three and a half blocks of 20. The
        // size reported is that of a full block, even where the raster ends inside one.
        const auto raster = makeRaster({.columns = 90, .rows = 70});
        ASSERT_EQ(writerOf(L"Zarr")->Save(L"a.zarr"_bstr, raster.get(), definition.get(), openFolder(folder).get(), &dataset), S_OK);
        const GDALDatasetH file = GDALOpen((folder / "a.zarr").c_str(), GA_ReadOnly);
        ASSERT_TRUE(file);
        std::pair<int, int> block;
        GDALGetBlockSize(GDALGetRasterBand(file, 1), &block.first, &block.second);
        GDALClose(file);
        EXPECT_EQ(block, expected);
    }
}

// JPEG images keep the levels that they contain.
TEST(RasterFormatWriter, BuildsThePyramidThatIsAskedFor) {
    // Columns alternate between 0 and 100. Averaging two neighbours gives 50, whereas picking the
    // nearest pixel would give 0 or 100, so the value of a level reveals how it was resampled.
    const auto stripes = [](int32_t column, int32_t, int32_t) { return column % 2 * 100; };
    const auto raster = makeRaster({.columns = 600, .rows = 600, .value = stripes});
    const auto definition = create<IRasterStorageDef>(CLSID_RasterStorageDef);
    check(definition->put_PyramidLevel(1));
    check(definition->put_PyramidResamplingMethod(rstResampleAverage));
    // By default one level is expected, in an .ovr file beside the image. The TIFF file holds its
    // level inside. The JPEG file shows two levels although one was asked for, and no .ovr file
    // may appear.
    const struct { const wchar_t* format; const char* name; int levels = 1; bool areBeside = true; } cases[] = {
        {L"PNG", "a.png"}, {L"BIL", "a.bil"}, {L"ENVI", "a.dat"}, {L"MRF", "a.mrf"}, {L"NetCDF", "a.nc"}, {L"MEM", "a.tif", 1, false},
        {L"JPEG", "a.jpg", 2, false}};
    for (const auto& [format, name, levels, areBeside] : cases) {
        const TemporaryFolder folder;
        ComPtr<IRasterDataset> dataset;
        ASSERT_EQ(writerOf(format)->Save(text(name), raster.get(), definition.get(), openFolder(folder).get(), &dataset), S_OK) << name;
        // Closes the dataset first, so that the checks see the files as they are left behind.
        dataset.reset();
        EXPECT_EQ(std::filesystem::exists(folder / (std::string(name) + ".ovr")), areBeside) << name;
        const GDALDatasetH file = GDALOpen((folder / name).c_str(), GA_ReadOnly);
        ASSERT_TRUE(file) << name;
        const GDALRasterBandH band = GDALGetRasterBand(file, 1);
        uint8_t value = 0;
        EXPECT_EQ(GDALGetOverviewCount(band), levels) << name;
        // Pixel (9, 9) of the half-size level covers columns 18 and 19 of the image, with values 0
        // and 100, hence 50. The tolerance of 1 leaves room for lossy compression.
        EXPECT_EQ(GDALRasterIO(GDALGetOverview(band, 0), GF_Read, 9, 9, 1, 1, &value, 1, 1, GDT_Byte, 0, 0), CE_None);
        EXPECT_NEAR(value, 50, 1) << name;
        GDALClose(file);
    }
}

TEST(RasterFormatWriter, TemporaryImagesGoWithTheirObject) {
    const TemporaryFolder folder;
    const auto workspace = openFolder(folder);
    ComPtr<IRasterDataset> dataset;
    // No name is given, so the writer has to choose one. The files lie in the workspace's folder
    // as long as the dataset lives.
    ASSERT_EQ(writerOf(L"Temporary Image")->Save(nullptr, makeRaster().get(), nullptr, workspace.get(), &dataset), S_OK);
    EXPECT_GT(fileCount(folder), 0u);
    // This was the only reference the test held; releasing it must delete every file, including
    // any that accompany the image.
    dataset.reset();
    EXPECT_EQ(fileCount(folder), 0u);
}

TEST(RasterFormatWriter, CopiesIntoACloudOptimisedFileWithAllThatIsOurs) {
    const TemporaryFolder folder;
    const auto workspace = openFolder(folder);
    makeFile(folder / "copy.tif", {.columns = 2, .rows = 2});   // an older dataset that is replaced
    const auto source =
        makeFile(folder / "source.tif",
                 {.columns = 1100, .rows = 700, .type = rstPixelF32, .noData = -9999, .left = 10, .bottom = 20, .wkid = 32618});
    // A key property is not a pixel and not part of the grid. It is read back from the copy below
    // to show that such additions are carried over.
    ASSERT_EQ(query<IRasterKeyProperties>(source)->SetProperty(L"Unit"_bstr, Variant(L"Amplitude")), S_OK);
    // The source gets levels before it is copied, and the copy must have some as well.
    ASSERT_EQ(query<IRasterPyramid3>(source)->BuildPyramid(-1, rstResampleNearest), S_OK);
    ComPtr<IRasterDataset> copy;
    const auto tracker = makeObject<TrackCancel>();
    const auto progressor = makeObject<StepProgressor>();
    check(tracker->put_Progressor(progressor.get()));
    {
        // Copy has no parameter for a tracker, so the writer can only learn of it through this
        // scope. The braces end the operation before the results are checked.
        const ScopedOperation operation(tracker.get());
        ASSERT_EQ(writerOf(L"COG")->Copy(source.get(), L"copy.tif"_bstr, workspace.get(), nullptr, &copy), S_OK);
    }
    // A report of 0 or 100 alone would not do: at least one position must lie strictly between
    // them, which shows that progress is passed on while the work is running.
    EXPECT_TRUE(std::ranges::any_of(progressor->positions, [](int32_t position) { return position > 0 && position < 100; }));
    const GDALDatasetH file = GDALOpen((folder / "copy.tif").c_str(), GA_ReadOnly);
    ASSERT_TRUE(file);
    EXPECT_STREQ(GDALGetMetadataItem(file, "LAYOUT", "IMAGE_STRUCTURE"), "COG");
    EXPECT_GT(GDALGetOverviewCount(GDALGetRasterBand(file, 1)), 0);
    GDALClose(file);
    // The window lies near the lower right corner of the 1100 by 700 pixels, far from the origin,
    // where misplaced or cut-off tiles would show.
    EXPECT_EQ(pixels(fullRaster(copy.get()).get(), 1090, 690, 4, 2), pixels(fullRaster(source.get()).get(), 1090, 690, 4, 2));
    Variant unit;
    EXPECT_EQ(query<IRasterKeyProperties>(copy)->GetProperty(L"Unit"_bstr, unit.Out()), S_OK);
    EXPECT_EQ(unit, Variant(L"Amplitude"));
    // Whatever was written on the way must be gone. Files that accompany the two datasets pass,
    // because their names begin with the full name of the dataset.
    for (const auto& entry : std::filesystem::directory_iterator(folder.path()))
        EXPECT_TRUE(entry.path().filename().string().starts_with("copy.tif") || entry.path().filename().string().starts_with("source.tif"))
            << entry.path();
}

// The gaps of a single band become a NoData value of ten digits, which a BIL header must hold, too.
TEST(RasterFormatWriter, CopiesKeepTheGapsOfSingleBandsWithAllThatIsOurs) {
    const TemporaryFolder folder;
    const auto workspace = openFolder(folder);
    // Only the first band has a gap, at its first pixel; the same pixel of the second band holds
    // 3. A mask shared by both bands would lose that 3 or fill the gap.
    auto source = makeFile(folder / "source.tif",
                           {.columns = 3, .rows = 1, .bands = 2, .type = rstPixelS32, .values = {NAN, 1, 2, 3, 4, 5}});
    ASSERT_EQ(query<IRasterKeyProperties>(source)->SetProperty(L"Unit"_bstr, Variant(L"Amplitude")), S_OK);
    for (const auto& [format, name] : {std::pair(L"COG", "copy.tif"), {L"BIL", "copy.bil"}}) {
        ComPtr<IRasterDataset> copy;
        // The name has no extension: the writer adds .tif or .bil according to the format.
        ASSERT_EQ(writerOf(format)->Copy(source.get(), L"copy"_bstr, workspace.get(), nullptr, &copy), S_OK) << name;
        copy.reset();
        // The copy becomes the source of the next round. The BIL file is thus made from the COG
        // file, and gaps and property have to survive two copies in a row.
        source = openDataset(folder / name);
        EXPECT_EQ(pixels(source.get()), ". 1 2 | 3 4 5") << name;
        Variant unit;
        EXPECT_EQ(query<IRasterKeyProperties>(source)->GetProperty(L"Unit"_bstr, unit.Out()), S_OK);
        EXPECT_EQ(unit, Variant(L"Amplitude")) << name;
    }
}

// Compression turns a NoData value into others and others into it: a mask replaces it, and photographs without gaps need none. Where the
// value is 0, a dark pixel lacks a band. Without a value, bands that lack different pixels cannot share a mask.
TEST(RasterFormatWriter, CompressedPhotosMissTheSamePixels) {
    // Turns a raster of three bands into one character for each value, '.' for missing and 'x' for
    // present. With inAllBands, a value counts as missing only if its pixel is missing in all
    // three bands, which is all that a shared mask can express.
    const auto missing = [](IRaster* raster, bool inAllBands) {
        const std::vector<double> values = readPixels(raster);
        std::string flags;
        // The values come band after band. With 64 * 48 = 3072 pixels in a band, index 3073 is
        // band 1, pixel 1.
        for (size_t i = 0, count = values.size() / 3; i < values.size(); ++i) {
            const auto lacks = [&](size_t band) { return std::isnan(values[band * count + i % count]); };
            flags += (inAllBands ? lacks(0) && lacks(1) && lacks(2) : lacks(i / count)) ? '.' : 'x';
        }
        return flags;
    };
    // Two kinds of gaps overlap: rectangles of 5 by 7 pixels that are missing in all bands, and
    // single values that are missing in at most one band. At column 6 of row 0, for example, the
    // sums 6, 7 and 8 leave a gap in band 2 only. The other values run from 1 to 90 and thus never
    // equal the NoData value 0.
    const auto shade = [](int32_t column, int32_t row, int32_t band) -> double {
        return (column / 5 + row / 7) % 3 == 0 || (column + row + band) % 4 == 0 ? NAN : (column * row + band) % 90 + 1;
    };
    // Has no gaps, but only values from 1 to 4, so close to the NoData value 0 that lossy
    // compression can easily turn one into the other.
    const auto dark = [](int32_t column, int32_t row, int32_t band) { return 1 + (column * 7 + row * 3 + band) % 4; };
    // isMasked says that the result has a mask in place of a NoData value. Deflate restores each
    // value exactly, so those cases keep their NoData value and the separate gaps of each band.
    const struct { const wchar_t* format; norvRasterCompressionType compression; double noData; bool isMasked, isWhole; } cases[] = {
        {L"TIFF", norvCompressionJPEG, 0, true, false},
        {L"TIFF", norvCompressionJPEG, 0, true, true},
        {L"COG", norvCompressionJPEG, 0, true, false},
        {L"COG", norvCompressionJPEG, 0, true, true},
        {L"JPEG", norvCompressionJPEG, 0, true, false},
        {L"JPEG", norvCompressionJPEG, 0, true, true},
        {L"COG", norvCompressionJPEG, NAN, false, false},
        {L"TIFF", norvCompressionDeflate, 0, false, false},
        {L"COG", norvCompressionDeflate, 0, false, false}};
    for (const auto& [format, compression, noData, isMasked, isWhole] : cases) {
        const TemporaryFolder folder;
        const auto workspace = openFolder(folder);
        RasterSpec photo{.columns = 64, .rows = 48, .bands = 3, .noData = noData, .value = shade};
        if (isWhole) photo.value = dark;
        const auto definition = create<IRasterStorageDef>(CLSID_RasterStorageDef);
        check(definition->put_CompressionType(compression));
        ComPtr<IRasterDataset> saved, copied;
        // The same photograph takes both ways into the format, saved from a raster in memory and
        // copied from a file, and both must give the same gaps. The names keep their .tif ending
        // even where the format is JPEG.
        check(writerOf(format)->Save(L"saved.tif"_bstr, makeRaster(photo).get(), definition.get(), workspace.get(), &saved));
        const auto file = makeFile(folder / "photo.tif", photo);
        check(writerOf(format)->Copy(file.get(), L"copied.tif"_bstr, workspace.get(), definition.get(), &copied));
        saved.reset(), copied.reset();
        for (const char* name : {"saved.tif", "copied.tif"}) {
            const auto raster = fullRaster(openDataset(folder / name).get());
            // The result is examined value by value, and only the expectation depends on the mask.
            // Column 6 of row 0 lacks band 2 alone: with a mask all three values are present,
            // without one band 2 remains a gap.
            EXPECT_EQ(missing(raster.get(), false), missing(makeRaster(photo).get(), isMasked)) << String(format).ToUtf8() << name;
            Variant value;
            query<IRasterProps>(raster)->get_NoDataValue(value.Out());
            EXPECT_EQ(value.vt == VT_EMPTY, isMasked) << String(format).ToUtf8() << name;
        }
        EXPECT_FALSE(std::filesystem::exists(folder / "copied.tif.msk"));  // the file may be handed on alone
    }
}

// A compressed copy keeps the levels of the photograph in spite of its mask, which has levels of its own.
TEST(RasterFormatWriter, CompressedPhotosKeepTheirLevels) {
    const TemporaryFolder folder;
    // The gap ends at column 96, which is column 48 of the half-size level. Both are multiples of
    // 16, so no JPEG block of 8 or 16 pixels holds gaps and photograph together.
    const auto value = [](int32_t column, int32_t, int32_t) { return column < 96 ? NAN : 90.0; };
    const auto file = makeFile(folder / "photo.tif", {.columns = 300, .rows = 260, .bands = 3, .noData = 0, .value = value});
    check(query<IRasterPyramid3>(file)->BuildPyramid(1, rstResampleNearest));
    const auto definition = create<IRasterStorageDef>(CLSID_RasterStorageDef);
    check(definition->put_CompressionType(norvCompressionJPEG));
    ComPtr<IRasterDataset> copy;
    check(writerOf(L"COG")->Copy(file.get(), L"copy.tif"_bstr, openFolder(folder).get(), definition.get(), &copy));
    int32_t levels = 0;
    check(query<IRasterPyramid3>(copy)->get_PyramidLevel(&levels));
    // Exactly one: the levels of the mask must not be counted as levels of the photograph.
    EXPECT_EQ(levels, 1);
    const auto raster = fullRaster(copy.get());
    // Half of 300 by 260 pixels is the size of the level, so reading at this size makes use of it.
    check(query<IRasterProps>(raster)->put_Width(150));
    check(query<IRasterProps>(raster)->put_Height(130));
    // Columns 46 and 47 come from columns 92 to 95 and are gaps; 48 and 49 begin at column 96 and
    // hold 90. The level of the mask must therefore line up with that of the photograph.
    EXPECT_EQ(pixels(raster.get(), 46, 0, 4, 1), ". . 90 90 | . . 90 90 | . . 90 90");
}

// A level may be a file of its own, which gets no mask.
TEST(RasterFormatWriter, CompressedPhotosLeaveFilesOfTheirLevelsAlone) {
    const TemporaryFolder folder;
    makeFile(folder / "photo.tif", {.columns = 2, .rows = 2, .values = {NAN, 90, 90, 90}, .noData = 0});
    makeFile(folder / "half.tif", {.columns = 1, .rows = 1, .values = {90}, .noData = 0});
    // The VRT file takes its pixels from photo.tif and its only level from half.tif. The stream is
    // a temporary, so the text is written out and the file closed before the dataset is opened
    // below.
    std::ofstream(folder / "photo.vrt") << R"(<VRTDataset rasterXSize="2" rasterYSize="2"><VRTRasterBand dataType="Byte" band="1">
        <NoDataValue>0</NoDataValue>
        <Overview><SourceFilename relativeToVRT="1">half.tif</SourceFilename><SourceBand>1</SourceBand></Overview>
        <SimpleSource><SourceFilename relativeToVRT="1">photo.tif</SourceFilename></SimpleSource></VRTRasterBand></VRTDataset>)";
    const auto definition = create<IRasterStorageDef>(CLSID_RasterStorageDef);
    check(definition->put_CompressionType(norvCompressionJPEG));
    ComPtr<IRasterDataset> copy;
    const auto photo = openDataset(folder / "photo.vrt");
    EXPECT_EQ(writerOf(L"TIFF")->Copy(photo.get(), L"copy.tif"_bstr, openFolder(folder).get(), definition.get(), &copy), S_OK);
    // Adding a mask to the level would create this file beside a dataset that is only referred to.
    EXPECT_FALSE(std::filesystem::exists(folder / "half.tif.msk"));
}

TEST(RasterFormatWriter, CopiesTakeNothingFromOtherDatasets) {
    const TemporaryFolder folder;
    const auto workspace = openFolder(folder);
    // The BIL dataset keeps its description in a.hdr, the name that an ENVI dataset called a.dat
    // would need for its own header. Releasing it at once leaves complete files behind.
    makeFile(folder / "a.bil", {.columns = 2, .rows = 1}, L"BIL").reset();
    const auto source = makeFile(folder / "source.tif", {.columns = 1, .rows = 1, .values = {9}});
    const size_t oldCount = fileCount(folder);
    ComPtr<IRasterDataset> copy;
    // There is no a.dat yet, but the header would overwrite that of a.bil. The copy must be
    // refused before anything is written, unlike a copy onto a dataset of its own name, which
    // replaces it.
    EXPECT_EQ(writerOf(L"ENVI")->Copy(source.get(), L"a.dat"_bstr, workspace.get(), nullptr, &copy), DATASET_E_EXISTS);
    EXPECT_EQ(pixels(openDataset(folder / "a.bil").get()), "0 1");
    // The refused copy may leave no new files either.
    EXPECT_EQ(fileCount(folder), oldCount);
}

// Each cell is two pixels wide, and the first corner lies at (9.5, -19.5) of the image.
TEST(SavedFiles, LieInOtherProgramsWhereTheirTransformSays) {
    // The ten first values are the offsets of line, sample, latitude, longitude and height, then
    // their scales in the same order. Four polynomials of 20 terms each follow, which makes 90
    // values.
    std::vector<double> values{60, 40, 50, 10, 0, 60, 40, 1, 1, 1};
    values.resize(90);
    // Term 2 is the latitude and term 1 the longitude. The line is thus minus the latitude and the
    // sample the longitude, both normalised; the constant 1 in the two denominators makes them
    // plain linear functions.
    values[12] = -1, values[51] = 1, values[30] = values[70] = 1;  // lines go to the south, columns to the east
    const auto polynomials = create<IRPCXform>(CLSID_RPCXform);
    check(polynomials->put_Coefficients(arrayValue(values.data(), values.size())));
    const auto image = create<IPointCollection>(CLSID_Multipoint), ground = create<IPointCollection>(CLSID_Multipoint);
    const WKSPoint pixels[] = {{0, 0}, {80, 0}, {40, -60}}, groundPoints[] = {{9, 51}, {11, 51}, {10, 50}};
    check(image->SetPoints(3, pixels));
    check(ground->SetPoints(3, groundPoints));
    const auto gcpXform = create<IPolynomialXform>(CLSID_PolynomialXform);
    check(gcpXform->DefineFromControlPoints(image.get(), ground.get(), 1));
    const TemporaryFolder folder;
    const auto make = [&](const char* name, const wchar_t* format, IUnknown* xform) {
        const auto dataset = makeFile(folder / name, {.columns = 30, .rows = 20, .left = 9.5, .bottom = -59.5, .cellSize = 2}, format);
        check(need<IGeoDatasetSchemaEdit2>(dataset)->AlterGeodataXform(query<IGeodataXform>(xform).get()));
        return dataset;
    };
    const auto open = [&](const char* name) { return GDALDatasetUniquePtr(GDALDataset::Open((folder / name).c_str())); };
    for (const auto& [name, format] : {std::pair("a.tif", L"TIFF"), {"a.img", L"IMAGINE Image"}, {"a.png", L"PNG"}}) {
        double geo[6], x = 3, y = 5, z = 0;
        int isFound = FALSE;
        GDALRPCInfoV2 info;
        auto dataset = make(name, format, polynomials.get());
        GDALDatasetUniquePtr file = open(name);
        EXPECT_NE(file->GetGeoTransform(geo), CE_None) << name;  // would take precedence
        ASSERT_TRUE(GDALExtractRPCInfoV2(file->GetMetadata("RPC"), &info)) << name;
        void* const transformer = GDALCreateRPCTransformerV2(&info, FALSE, 1e-6, nullptr);
        // Replaces x and y, the pixel position (3, 5), by longitude and latitude. Both are used
        // again further down as the expected result of the control points.
        GDALRPCTransform(transformer, FALSE, 1, &x, &y, &z, &isFound);
        GDALDestroyRPCTransformer(transformer);
        EXPECT_NEAR(x, 10 + (15.5 - 40) / 40, 1e-9) << name;
        EXPECT_NEAR(y, 50 - (29.5 - 60) / 60, 1e-9) << name;
        // Once the image has a place on the map, polynomials left in the file would contradict it.
        placeOnMap(dataset.get(), 100, 50);
        EXPECT_FALSE(open(name)->GetMetadata("RPC")) << name;

        // The same name is written again next, so the old dataset has to let go of its file first.
        dataset.reset();
        make(name, format, gcpXform.get());
        file = open(name);
        EXPECT_NE(file->GetGeoTransform(geo), CE_None) << name;
        ASSERT_TRUE(GDALGCPsToGeoTransform(file->GetGCPCount(), file->GetGCPs(), geo, TRUE)) << name;
        // Applies the fitted transform to pixel (3, 5), which must land where the polynomials put
        // it.
        EXPECT_NEAR(geo[0] + 3 * geo[1] + 5 * geo[2], x, 1e-9) << name;
        EXPECT_NEAR(geo[3] + 3 * geo[4] + 5 * geo[5], y, 1e-9) << name;
    }
    // Named as the polynomials of b.tif would be, yet it belongs to another image. Removing the
    // polynomials of b.tif must not delete it.
    std::ofstream(folder / "b.RPB") << "of b.ntf";
    placeOnMap(make("b.tif", L"TIFF", polynomials.get()).get(), 100, 50);
    EXPECT_TRUE(exists(folder / "b.RPB"));
}

// These formats cannot store the first spatial reference, ellipsoidal heights, or US survey feet.
TEST(SavedFiles, KeepReferencesThatTheirFormatChanges) {
    for (const auto& [name, format, wkid] : {std::tuple("a.img", L"IMAGINE Image", 8857), {"a.img", L"IMAGINE Image", 4979},
                                             {"a.dat", L"ENVI", 2263}, {"a.bil", L"BIL", 2304}}) {
        const TemporaryFolder folder;
        // The source is a TIFF file, so the copy gets its reference from another format, while the
        // file made next is written in the tested format directly.
        const auto source = makeFile(folder / "source.tif", {.wkid = wkid});
        makeFile(folder / name, {.wkid = wkid}, format);
        ComPtr<IRasterDataset> copy;
        check(writerOf(format)->Copy(source.get(), L"copy"_bstr, openFolder(folder).get(), nullptr, &copy));
        copy.reset();
        // Dropping the first letter of the name leaves the extension, as in "copy" + ".img".
        for (const auto& path : {folder / name, folder / ("copy" + std::string(name).substr(1))}) {
            ComPtr<ISpatialReference> reference;
            VARIANT_BOOL isSame = VARIANT_FALSE;
            check(need<IGeoDataset>(openDataset(path))->get_SpatialReference(&reference));
            check(need<IClone>(reference)->IsEqual(need<IClone>(spatialReference(wkid)).get(), &isSame));
            EXPECT_TRUE(isSame) << path << " " << wkid;
        }
    }
}

// A satellite image may have a transform that only numbers its pixels, a tile one that numbers those of its scene. Maps without a spatial
// reference keep theirs, and so do parts that were cut out of a scene: their polynomials are those of the whole. Empty polynomials are
// ignored.
TEST(SavedFiles, KeepThePolynomialsOfImagesThatCountPixels) {
    // The sources are made with GDAL itself, whose drivers must be registered before one is looked
    // up by name.
    GDALAllRegister();
    const TemporaryFolder folder;
    // With offsets of 0 and scales of 1, these polynomials map longitude to sample and latitude to
    // line unchanged. They only have to be recognised, not to be realistic.
    CPLStringList camera;
    for (const char* part : {"LINE", "SAMP", "LAT", "LONG", "HEIGHT"}) {
        camera.SetNameValue(CPLSPrintf("%s_OFF", part), "0");
        camera.SetNameValue(CPLSPrintf("%s_SCALE", part), "1");
    }
    // Each polynomial has 20 terms, of which one is 1: term 2 is the latitude, term 1 the
    // longitude and term 0 the constant of the denominators.
    for (const auto& [part, unitTerm] : {std::pair("LINE_NUM", 2), {"LINE_DEN", 0}, {"SAMP_NUM", 1}, {"SAMP_DEN", 0}}) {
        std::string terms;
        for (int i = 0; i < 20; ++i) terms += i == unitTerm ? "1 " : "0 ";
        camera.SetNameValue(CPLSPrintf("%s_COEFF", part), terms.c_str());
    }
    OGRSpatialReference scene;
    scene.SetLocalCS("scene");
    // isPlaced says that the copy is placed by its polynomials; otherwise the plain transform must
    // have survived.
    struct Case { const char* copy; double left, top, cell; bool isLocal, isPlaced; const char* scale = "1"; };
    // Cells of size 1 number pixels. In a local scene the start may be anywhere, as at 1208, but
    // cells of size 2 make it a map. Without a reference the numbering must begin at the image's
    // own first pixel, at (0.5, -0.5); a start at (500.5, -300.5) marks a part cut out of a scene.
    // The last case has a line scale of 0, which makes its polynomials count as empty.
    for (const Case& each : {Case{"b.tif", 1208, 1825, 1, true, true}, Case{"c.tif", 1208, 1825, 2, true, false},
                             Case{"d.tif", 0.5, -0.5, 1, false, true}, Case{"e.tif", 0, 0, 2, false, false},
                             Case{"f.tif", 500.5, -300.5, 1, false, false}, Case{"g.tif", 0.5, -0.5, 1, false, false, "0"}}) {
        SCOPED_TRACE(each.copy);
        GDALDriver& driver = *GetGDALDriverManager()->GetDriverByName("GTiff");
        GDALDatasetUniquePtr file(driver.Create((folder / "a.tif").c_str(), 4, 3, 1, GDT_Byte, nullptr));
        double transform[]{each.left, each.cell, 0, each.top, 0, -each.cell};
        if (each.isLocal) file->SetSpatialRef(&scene);
        file->SetGeoTransform(transform);
        // Set in every round, because the list lives on from case to case.
        camera.SetNameValue("LINE_SCALE", each.scale);
        file->SetMetadata(camera.List(), "RPC");
        // Closing writes the file out, so that it can be opened by the library below.
        file.reset();
        ComPtr<IDataset> saved;
        const auto image = need<ISaveAs>(openDataset(folder / "a.tif"));
        check(image->SaveAs(BString(String(each.copy)), openFolder(folder).get(), L"TIFF"_bstr, &saved));
        file.reset(GDALDataset::Open((folder / each.copy).c_str()));
        // A copy has either polynomials or a transform, never both, since programs would have to
        // choose between them.
        EXPECT_EQ(file->GetMetadata("RPC") != nullptr, each.isPlaced);
        EXPECT_EQ(file->GetGeoTransform(transform) == CE_None, !each.isPlaced);
    }
}

}

}
