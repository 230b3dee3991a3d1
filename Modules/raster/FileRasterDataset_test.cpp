// Raster files: what is written is there again, for us and for GDAL.
#include <cmath>
#include <fstream>
#include <map>
#include <numeric>
#include <gdal_priv.h>
#include <gmock/gmock.h>
#include "Modules/testing/testing.h"

// Writes small raster files into a temporary folder through the library and reads them back,
// either through a newly opened dataset or straight through GDAL, so that an error shared by the
// library's writer and reader still shows. Changes reach the disk when the last reference to a
// dataset goes or when RefreshRasterBlocks is called, so each test does one of these before GDAL
// opens the file; that is what the inner scopes and the reset calls are for. Pixels are mostly
// compared as text: blanks part columns, "/" parts rows, "|" parts bands, and "." is an invalid
// pixel.
inline namespace tessarin {

using namespace testing_support;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// Closing is what makes GDAL write out its cached blocks and headers, so the end of a
// GdalPointer's life is also the moment when a file made with it is complete. unique_ptr does not
// call this for null.
struct Closing { void operator()(GDALDataset* dataset) const { GDALClose(dataset); } };
using GdalPointer = std::unique_ptr<GDALDataset, Closing>;
// Returns null if GDAL cannot open the file. It is opened read-only and without any object of the
// library in between, so the result shows what other programs would find.
GdalPointer openWithGdal(const std::filesystem::path& path) {
    GDALAllRegister();
    return GdalPointer(GDALDataset::FromHandle(GDALOpen(path.c_str(), GA_ReadOnly)));
}

// Takes the getter as a pointer to member, so one helper serves every text property of
// IRasterDataset. A failing getter is reported, but the test goes on.
std::string textOf(IRasterDataset* dataset, HRESULT (IRasterDataset::*getter)(BSTR*)) {
    BString text;
    EXPECT_EQ((dataset->*getter)(&text), S_OK);
    return String(text).ToUtf8();
}

// The text is "left bottom right top", for example "500000 4000000 500600 4000300".
std::string extentOf(IUnknown* dataset) {
    ComPtr<IEnvelope> extent;
    EXPECT_EQ(query<IGeoDataset>(dataset)->get_Extent(&extent), S_OK);
    return extentText(extent.get());
}

// An image with ground control points where the columns and rows cross. `ground` returns the longitude and latitude of each.
ComPtr<IRasterDataset> makePinned(const std::filesystem::path& path, int32_t width, int32_t height, const std::vector<double>& columns,
                                  const std::vector<double>& rows, const std::function<WKSPoint(double column, double row)>& ground) {
    GDALAllRegister();
    std::vector<GDAL_GCP> points;
    // GDAL_GCP wants writable strings for its name and its description. All points share this one,
    // which outlives the call of SetGCPs.
    char empty[] = "";
    for (const double row : rows)
        for (const double column : columns) {
            const WKSPoint place = ground(column, row);
            // Longitudes are wrapped to -180 to 180, as files usually store them: 180.6 becomes
            // -179.4, so a picture across the 180th meridian has a jump between its points.
            // Exactly 180 and -180 both stay as they are, because remainder rounds a tie to the
            // even quotient, here 0.
            points.push_back({empty, empty, column, row, std::remainder(place.x, 360), place.y, 0});
        }
    OGRSpatialReference reference;
    reference.importFromEPSG(4326);
    GdalPointer file(GetGDALDriverManager()->GetDriverByName("GTiff")->Create(path.c_str(), width, height, 1, GDT_Byte, nullptr));
    EXPECT_EQ(file->SetGCPs(int(points.size()), points.data(), &reference), CE_None);
    // The file is complete only once GDAL has closed it, so this must come before it is opened
    // again.
    file.reset();
    return openDataset(path);
}

}

TEST(FileRasterDataset, EveryFormatBringsThePixelsBack) {
    const TemporaryFolder folder;
    struct Case { const wchar_t* format; const char* name; rstPixelType type; };
    // The list varies the format and the pixel type together, from one bit to 64-bit floating
    // point.
    for (const Case& test : {Case{L"TIFF", "a.tif", rstPixelU8},
                             {L"TIFF", "b.tif", rstPixelS8},
                             {L"TIFF", "c.tif", rstPixelU1},
                             {L"TIFF", "d.tif", rstPixelF64},
                             {L"IMAGINE Image", "a.img", rstPixelS16},
                             {L"BMP", "a.bmp", rstPixelU8},
                             {L"PNG", "a.png", rstPixelU16},
                             {L"GIF", "a.gif", rstPixelU8},
                             {L"BIL", "b.bil", rstPixelF32},
                             {L"ENVI", "a.dat", rstPixelS32},
                             {L"COG", "g.tif", rstPixelU8}}) {
        // One bit holds just 0 and 1, hence a chessboard. Otherwise the 200 pixels count from 0 to
        // 199, so swapped rows or columns would show.
        const auto value = [&](int32_t column, int32_t row, int32_t) {
            return test.type == rstPixelU1 ? (column + row) % 2 : column + 20.0 * row;
        };
        const RasterSpec spec{.columns = 20,
                              .rows = 10,
                              .type = test.type,
                              .left = 500000,
                              .bottom = 4000000,
                              .cellSize = 30,
                              .wkid = 32633,
                              .value = value};
        // The expected text comes from a raster in memory with the same specification, not from
        // the formula. Values that the type cannot hold, such as 199 in a signed byte, are thus
        // treated alike on both sides.
        const std::string expected = pixels(makeRaster(spec).get());
        // The returned dataset is dropped at once, which completes the file before the next line
        // opens it.
        makeFile(folder / test.name, spec, test.format);
        const auto dataset = openDataset(folder / test.name);
        EXPECT_EQ(pixels(dataset.get()), expected) << test.name;
        rstPixelType type;
        query<IRasterProps>(bandOf(dataset.get()))->get_PixelType(&type);
        EXPECT_EQ(type, test.type) << test.name;
        // COG is a way to lay out a TIFF file when writing it. Once written, it is opened as an
        // ordinary TIFF.
        EXPECT_EQ(String(textOf(dataset.get(), &IRasterDataset::get_Format).c_str()),
                  std::wstring_view(test.format) == L"COG" ? L"TIFF" : test.format);
        // 20 columns of 30 reach from 500000 to 500600, and 10 rows of 30 from 4000000 to 4000300.
        EXPECT_EQ(extentOf(dataset.get()), "500000 4000000 500600 4000300") << test.name;
    }
}

TEST(FileRasterDataset, LargePicturesAreCopiedFromDisk) {  // in memory they would be too much
    const TemporaryFolder folder;
    const int32_t size = 8200;
    // Division binds more tightly than ^, so this makes squares of 64 × 64 equal pixels. Both
    // quotients run from 0 to 128, and their largest combination, 127 ^ 128 = 255, still fits a
    // byte.
    const auto steps = [](int32_t column, int32_t row, int32_t) { return column / 64 ^ row / 64; };
    const auto picture = makeFile(folder / "a.png", {.columns = size, .rows = size, .value = steps}, L"PNG");
    check(query<IRasterDatasetEdit>(picture)->AlterColormap(redMap().get()));
    // `picture` stays open, so its destruction cannot write the file here. GDAL's PNG driver has
    // no way to change a file in place: the picture is written as a whole, with the colormap set
    // above.
    EXPECT_EQ(query<IRasterDataset3>(picture)->RefreshRasterBlocks(), S_OK);
    const auto file = openWithGdal(folder / "a.png");
    ASSERT_TRUE(file);
    EXPECT_TRUE(file->GetRasterBand(1)->GetColorTable());
    // The first, a middle and the last row are enough to notice a file that was cut off or
    // shifted. Row 4100 lies in square row 64, so its first pixel must be 64.
    for (const int row : {0, 4100, size - 1}) {
        std::vector<uint8_t> line(size_t(size), 0);
        ASSERT_EQ(file->GetRasterBand(1)->RasterIO(GF_Read, 0, row, size, 1, line.data(), size, 1, GDT_Byte, 0, 0, nullptr), CE_None);
        for (int column = 0; column < size; ++column)
            ASSERT_EQ(line[size_t(column)], uint8_t(column / 64 ^ row / 64)) << column << " " << row;
    }
}

TEST(FileRasterDataset, GdalSeesWhatWasSaved) {
    const TemporaryFolder folder;
    // The values run row by row and then band by band: the first six belong to band 1, and NAN is
    // the middle pixel of its second row.
    makeFile(folder / "a.tif", {.columns = 3,
                                .rows = 2,
                                .bands = 2,
                                .type = rstPixelF32,
                                .values = {1, 2, 3, 4, NAN, 6, 7, 8, 9, 10, 11, 12},
                                .noData = -9999,
                                .left = 100,
                                .bottom = 50,
                                .cellSize = 10,
                                .wkid = 3857});
    const auto file = openWithGdal(folder / "a.tif");
    ASSERT_TRUE(file);
    double geo[6], value[6];
    ASSERT_EQ(file->GetGeoTransform(geo), CE_None);
    // GDAL counts from the upper left corner, so the origin is the top, 50 + 2 × 10 = 70, and the
    // cell height is negative.
    EXPECT_THAT(geo, ElementsAre(100, 10, 0, 70, 0, -10));
    EXPECT_STREQ(file->GetSpatialRef()->GetAuthorityCode(nullptr), "3857");
    EXPECT_EQ(file->GetRasterBand(2)->GetNoDataValue(), -9999);
    ASSERT_EQ(file->GetRasterBand(1)->RasterIO(GF_Read, 0, 0, 3, 2, value, 3, 2, GDT_Float64, 0, 0, nullptr), CE_None);
    // The pixel given as NAN must be stored as the NoData value, because GDAL returns the raw
    // number here and does not hide it.
    EXPECT_THAT(value, ElementsAre(1, 2, 3, 4, -9999, 6));
}

// Without a NoData value that the pixels can hold, a mask in the file marks the valid ones; pixels never written are invalid.
TEST(FileRasterDataset, KeepsInvalidPixels) {
    const TemporaryFolder folder;
    // The pixels are bytes, and neither NaN nor 256 is a value of a byte. The second pass writes
    // over the file of the first, so a mask left from the first must not get in the way either.
    for (const double noData : {double(NAN), 256.0}) {
        makeFile(folder / "a.tif", {.columns = 3, .rows = 1, .values = {1, NAN, 3}, .noData = noData});
        EXPECT_EQ(pixels(openDataset(folder / "a.tif").get()), "1 . 3");
    }
    {
        const auto dataset = makeFile(folder / "b.tif",
                                      {.columns = 600, .rows = 2, .value = [](int32_t column, int32_t, int32_t) { return column % 200; }});
    }
    for (const auto& [name, format] : {std::pair("c.tif", L"TIFF"), {"c.bil", L"BIL"}}) {
        ComPtr<IRasterDatasetInit> fresh;
        ASSERT_EQ(HxCreateInstance(CLSID_GdalRasterDataset, fresh), S_OK);
        // Makes a file of 4 × 2 bytes without giving it any pixels. The call returns with the
        // object open on the new file, so it can be read and written right away.
        ASSERT_EQ(fresh->Create(nullptr, BString(String((folder / name).c_str())), BString(format), makePoint(0, 0).get(), 4, 2, 1, 1, 1,
                                rstPixelU8, nullptr, VARIANT_TRUE, nullptr),
                  S_OK);
        EXPECT_EQ(pixels(query<IRasterDataset>(fresh).get()), ". . . . / . . . .");
        // Writes two pixels from column 1 of row 0. The other six must stay invalid, although they
        // share a file block with valid ones.
        ASSERT_EQ(query<IRawPixels>(bandOf(fresh.get()))->Write(makePnt(1, 0).get(), makeBlock(1, 2, 1, rstPixelU8, {5, 6}).get()), S_OK);
        EXPECT_EQ(pixels(query<IRasterDataset>(fresh).get()), ". 5 6 . / . . . .");
        // The last reference goes here, so the file is stored and closed. The next line then shows
        // what is on the disk, not what the object still had in memory.
        fresh.reset();
        EXPECT_EQ(pixels(openDataset(folder / name).get()), ". 5 6 . / . . . .") << name;
    }
}

TEST(FileRasterDataset, BandsMayHaveNoDataValuesOfTheirOwn) {
    const TemporaryFolder folder;
    {
        const auto dataset = makeFile(folder / "a.tif", {.columns = 2, .rows = 1, .bands = 2, .type = rstPixelS16, .values = {1, 2, 1, 2}});
        // Both bands hold 1 and 2, but the first hides the 1 and the second the 2. A single value
        // for the whole file would give the same pattern twice.
        ASSERT_EQ(query<IRasterProps>(bandOf(dataset.get(), 0))->put_NoDataValue(Variant(1)), S_OK);
        ASSERT_EQ(query<IRasterProps>(bandOf(dataset.get(), 1))->put_NoDataValue(Variant(2)), S_OK);
    }
    EXPECT_EQ(pixels(openDataset(folder / "a.tif").get()), ". 2 | 1 .");
}

TEST(FileRasterDataset, TellsGdalItsNoDataValues) {
    const TemporaryFolder folder;
    struct Case { const wchar_t* format; const char* name; double first, second; };
    // GDAL keeps one NoData value for all bands of a TIFF file but one per band in an IMAGINE
    // file, so just the latter is tested with two different values.
    for (const Case& test : {Case{L"TIFF", "a.tif", NAN, NAN}, {L"IMAGINE Image", "a.img", 7, 9}}) {
        {
            const auto dataset = makeFile(folder / test.name, {.columns = 2, .rows = 1, .bands = 2, .type = rstPixelF32}, test.format);
            ASSERT_EQ(query<IRasterProps>(bandOf(dataset.get(), 0))->put_NoDataValue(Variant(test.first)), S_OK);
            ASSERT_EQ(query<IRasterProps>(bandOf(dataset.get(), 1))->put_NoDataValue(Variant(test.second)), S_OK);
        }
        const auto file = openWithGdal(folder / test.name);
        int has = FALSE;
        // NaN is not equal to itself, so an ordinary comparison would fail for the TIFF file even
        // if the value is right.
        EXPECT_THAT(file->GetRasterBand(1)->GetNoDataValue(&has), testing::NanSensitiveDoubleEq(test.first)) << test.name;
        EXPECT_TRUE(has) << test.name;
        EXPECT_THAT(file->GetRasterBand(2)->GetNoDataValue(&has), testing::NanSensitiveDoubleEq(test.second)) << test.name;
    }
}

// Other programs hide pixels by the alpha band: an infrared band must not be stored as one.
TEST(FileRasterDataset, OnlyABandNamedAlphaIsTransparency) {
    const TemporaryFolder folder;
    for (const wchar_t* bandName : {L"Infrared", L"Alpha"}) {
        {
            const auto dataset = makeFile(folder / "a.tif", {.columns = 2, .rows = 1, .bands = 4});
            // Bands are counted from 0 here and from 1 by GDAL, so band 3 is the one that
            // GetRasterBand(4) returns below.
            ASSERT_EQ(query<IRasterKeyProperties>(dataset)->SetBandProperty(L"BandName"_bstr, 3, Variant(bandName)), S_OK);
        }
        // The test is for equality of two conditions, so it also fails if the infrared band is
        // marked as alpha. The name is turned into a string view because == on two pointers would
        // compare addresses.
        EXPECT_EQ(openWithGdal(folder / "a.tif")->GetRasterBand(4)->GetColorInterpretation() == GCI_AlphaBand,
                  std::wstring_view(bandName) == L"Alpha");
    }
}

TEST(FileRasterDataset, StoresWhatBelongsToThePixels) {
    const TemporaryFolder folder;
    {
        // Column and row each run from 0 to 15, so the sums have the maximum 30 and the mean 15.
        // Each part has the variance (16² - 1) / 12 = 21.25, which gives a deviation of √42.5 ≈
        // 6.519.
        const auto dataset = makeFile(folder / "a.tif", {.columns = 16, .rows = 16, .value = [](int32_t column, int32_t row, int32_t) {
                                                             return column + row;
                                                         }});
        // The statistics are computed before the colormap and the properties are set. These leave
        // the pixels as they are, so the statistics must survive them.
        ASSERT_EQ(query<IDatasetStatistics>(dataset)->ComputeStatistics(0), S_OK);
        const auto colormap = redMap();
        ASSERT_EQ(query<IRasterDatasetEdit>(dataset)->AlterColormap(colormap.get()), S_OK);
        ASSERT_EQ(query<IRasterKeyProperties>(dataset)->SetProperty(L"Unit"_bstr, Variant(L"Amplitude")), S_OK);
        ASSERT_EQ(query<IRasterKeyProperties>(dataset)->SetBandProperty(L"BandName"_bstr, 0, Variant(L"VV")), S_OK);
    }
    const auto dataset = openDataset(folder / "a.tif");
    const auto band = bandOf(dataset.get());
    ComPtr<IRasterStatistics> statistics;
    ComPtr<IRasterHistogram> histogram;
    ComPtr<IRasterColormap> colormap;
    ASSERT_EQ(band->get_Statistics(&statistics), S_OK);
    // The result code alone proves little: a band without statistics also returns S_OK, with a
    // null pointer.
    ASSERT_TRUE(statistics);
    double maximum = 0, deviation = 0;
    statistics->get_Maximum(&maximum);
    statistics->get_StandardDeviation(&deviation);
    EXPECT_EQ(maximum, 30);
    EXPECT_NEAR(deviation, 6.519, 0.001);
    ASSERT_EQ(band->get_Histogram(&histogram), S_OK);
    ASSERT_TRUE(histogram);
    ASSERT_EQ(band->get_Colormap(&colormap), S_OK);
    ASSERT_TRUE(colormap);
    rstRepresentationType kind;
    band->get_RepresentationType(&kind);
    // A band with a colormap counts as thematic: its pixels are classes, not measurements.
    EXPECT_EQ(kind, rstRepresentationThematic);
    BString name;
    band->get_Bandname(&name);
    EXPECT_EQ(name, L"VV");
    Variant unit;
    ASSERT_EQ(query<IRasterKeyProperties>(dataset)->GetProperty(L"Unit"_bstr, unit.Out()), S_OK);
    EXPECT_EQ(unit.Text(), L"Amplitude");

    const auto file = openWithGdal(folder / "a.tif");
    double low, high, mean, spread;
    // The second FALSE forbids GDAL to compute missing statistics; it would then return a warning.
    // CE_None thus proves that they were stored in a form that GDAL reads.
    EXPECT_EQ(file->GetRasterBand(1)->GetStatistics(FALSE, FALSE, &low, &high, &mean, &spread), CE_None);
    EXPECT_EQ(mean, 15);
    ASSERT_TRUE(file->GetRasterBand(1)->GetColorTable());
    // c1 is the red part of the colour.
    EXPECT_EQ(file->GetRasterBand(1)->GetColorTable()->GetColorEntry(1)->c1, 255);
}

TEST(FileRasterDataset, WritingShowsToEverybodyAndDropsStatistics) {
    const TemporaryFolder folder;
    makeFile(folder / "a.tif", {.columns = 3, .rows = 1});
    // Two objects have the same file open at the same time, as two layers of a map might.
    const auto reader = openDataset(folder / "a.tif"), writer = openDataset(folder / "a.tif");
    // This read comes before the write on purpose: whatever the reader keeps of these pixels must
    // be given up when the writer changes them.
    EXPECT_EQ(pixels(reader.get()), "0 1 2");
    ASSERT_EQ(query<IDatasetStatistics>(writer)->ComputeStatistics(0), S_OK);
    // Changes the middle pixel, which makes the statistics computed above wrong.
    ASSERT_EQ(query<IRasterEdit>(fullRaster(writer.get()))->Write(makePnt(1, 0).get(), makeBlock(1, 1, 1, rstPixelU8, {99}).get()), S_OK);
    EXPECT_EQ(pixels(reader.get()), "0 99 2");
    ComPtr<IRasterStatistics> statistics;
    // Having no statistics is not an error: the call succeeds and leaves the pointer null.
    EXPECT_EQ(bandOf(writer.get())->get_Statistics(&statistics), S_OK);
    EXPECT_FALSE(statistics);
    // Both datasets are still open, so the changes are stored explicitly. The statistics must then
    // be gone from the file too, or other programs would go on showing the old maximum.
    ASSERT_EQ(query<IRasterDataset3>(writer)->RefreshRasterBlocks(), S_OK);
    EXPECT_EQ(openWithGdal(folder / "a.tif")->GetRasterBand(1)->GetMetadataItem("STATISTICS_MAXIMUM"), nullptr);
}

TEST(FileRasterDataset, PyramidsServeCoarseReads) {
    const TemporaryFolder folder;
    // Each 2 × 2 square has a single value, so level 1, which averages such squares, is exact: its
    // pixel (c, r) is (c + r) % 200.
    const auto value = [](int32_t column, int32_t row, int32_t) { return (column / 2 + row / 2) % 200; };
    const auto dataset = makeFile(folder / "a.tif", {.columns = 1024, .rows = 600, .value = value});
    VARIANT_BOOL present = VARIANT_TRUE;
    const auto pyramid = query<IRasterPyramid3>(dataset);
    EXPECT_EQ(pyramid->get_Present(&present), S_OK);
    EXPECT_FALSE(present);
    // With -1 the dataset chooses the number of levels itself. Here it makes two: 512 × 300 and
    // 256 × 150.
    ASSERT_EQ(pyramid->BuildPyramid(-1, rstResampleAverage), S_OK);
    int32_t level = 0;
    EXPECT_EQ(pyramid->get_PyramidLevel(&level), S_OK);
    EXPECT_EQ(level, 2);  // 256 × 150
    const auto block = makeBlock(1, 4, 1, rstPixelU8);
    // Position and block count in pixels of the level that is asked for, not in those of the full
    // image: column 10 of level 1 has the value 10.
    ASSERT_EQ(query<IRasterDataset3>(dataset)->ReadPyramidBlock(makePnt(10, 0).get(), 1, fullRaster(dataset.get()).get(), block.get()),
              S_OK);
    EXPECT_EQ(pixelsOfBlock(block.get()), "10 11 12 13");
    // not stored: from level 2
    ASSERT_EQ(query<IRasterDataset3>(dataset)->ReadPyramidBlock(makePnt(0, 0).get(), 3, fullRaster(dataset.get()).get(), block.get()),
              S_OK);
    EXPECT_NE(pixelsOfBlock(block.get()), "0 0 0 0");
    const auto coarse = fullRaster(dataset.get());  // the largest pixel cannot be derived from averages
    query<IRasterProps>(coarse)->put_Width(256);
    query<IRasterProps>(coarse)->put_Height(150);
    coarse->put_ResampleMethod(rstResampleMaximum);
    // Pixel c covers columns 4c to 4c + 3 and rows 0 to 3, whose largest value is (2c + 1) + 1 =
    // 2c + 2, that is 2 4 6 8. From the averages of level 2 it would be 1 3 5 7.
    EXPECT_EQ(pixels(coarse.get(), 0, 0, 4, 1), "2 4 6 8");
}

TEST(FileRasterDataset, FilesGoAlong) {
    const TemporaryFolder folder;
    const auto dataset = makeFile(folder / "a.tif", {.columns = 2, .rows = 1});
    // This file appears after the dataset was opened, so the list of files must come from the
    // folder as it is now.
    std::ofstream(folder / "a.tif.xml") << "<metadata/>";
    ComPtr<IStringArray> files;
    int32_t count = 0;
    ASSERT_EQ(query<IRasterDatasetFiles>(dataset)->get_Files(&files), S_OK);
    files->get_Count(&count);
    EXPECT_EQ(count, 2);
    create_directory(folder / "archive");
    // The first name has a folder in it and moves the file there. The second is taken relative to
    // where the file is by then, so it ends up as archive/b.tif. The object follows its file and
    // can still be read afterwards.
    for (const wchar_t* name : {L"archive\\a.tif", L"b.tif"}) ASSERT_EQ(query<IDataset>(dataset)->Rename(BString(name)), S_OK);
    EXPECT_FALSE(exists(folder / "a.tif") || exists(folder / "a.tif.xml"));
    EXPECT_TRUE(exists(folder / "archive/b.tif") && exists(folder / "archive/b.tif.xml"));
    EXPECT_EQ(pixels(dataset.get()), "0 1");
    VARIANT_BOOL can = VARIANT_FALSE;
    {
        // As long as another object has the file open, deleting is refused and nothing is removed.
        // The scope ends this, and then the same call succeeds.
        const auto other = openDataset(folder / "archive/b.tif");
        EXPECT_EQ(query<IDataset>(dataset)->CanDelete(&can), S_OK);
        EXPECT_FALSE(can);
        EXPECT_EQ(query<IDataset>(dataset)->Delete(), E_PENDING);
    }
    ASSERT_EQ(query<IDataset>(dataset)->Delete(), S_OK);
    // An empty folder shows that the side-car file went as well.
    EXPECT_TRUE(is_empty(folder / "archive"));
}

TEST(FileRasterDataset, AVirtualRasterLeavesItsSourcesAlone) {
    const TemporaryFolder folder;
    makeFile(folder / "a.tif", {.columns = 2, .rows = 1});
    // The copy is a small XML document that refers to a.tif and holds no pixels. GDALClose writes
    // it, and the source stays open until the end of the statement.
    GDALClose(GDALCreateCopy(GDALGetDriverByName("VRT"), (folder / "a.vrt").c_str(), openWithGdal(folder / "a.tif").get(), FALSE, nullptr,
                             nullptr, nullptr));
    const auto dataset = openDataset(folder / "a.vrt");
    EXPECT_EQ(pixels(dataset.get()), "0 1");
    // GDAL counts a.tif among the files of this dataset, but it belongs to somebody else: just the
    // document may go.
    EXPECT_EQ(query<IDataset>(dataset)->Delete(), S_OK);
    EXPECT_FALSE(exists(folder / "a.vrt"));
    EXPECT_TRUE(exists(folder / "a.tif"));
}

TEST(FileRasterDataset, ATemporaryDatasetTakesItsFilesAlong) {
    const TemporaryFolder folder;
    // The pass that keeps nothing comes first, so the second starts without the file.
    for (const bool keep : {false, true}) {
        ComPtr<IRasterDatasetInit> dataset;
        ASSERT_EQ(HxCreateInstance(CLSID_GdalRasterDataset, dataset), S_OK);
        ASSERT_EQ(dataset->Create(nullptr, BString(String((folder / "a.tif").c_str())), L"TIFF"_bstr, makePoint(0, 0).get(), 2, 1, 1, 1, 1,
                                  rstPixelU8, nullptr, VARIANT_FALSE, nullptr),
                  S_OK);
        const auto temporary = query<ITemporaryDataset>(dataset);
        ASSERT_TRUE(temporary);
        if (keep) temporary->MakePermanent();
        // Whether the object answers to ITemporaryDataset depends on its state: after
        // MakePermanent the same object no longer does.
        EXPECT_EQ(bool(query<ITemporaryDataset>(dataset)), !keep);
        const_cast<ComPtr<ITemporaryDataset>&>(temporary).reset();
        // The file goes with the object, not with a call to Delete, so this must be the last
        // reference to it.
        dataset.reset();
        EXPECT_EQ(exists(folder / "a.tif"), keep);
    }
}

TEST(FileRasterDataset, RefusesWhatIsNoRaster) {
    const TemporaryFolder folder;
    makeFile(folder / "whole.tif", {.columns = 300, .rows = 300});
    std::ofstream(folder / "empty.tif");
    std::ofstream(folder / "text.tif") << "no picture at all";
    create_directory(folder / "folder.tif");
    ComPtr<IRasterDatasetInit> dataset;
    ASSERT_EQ(HxCreateInstance(CLSID_GdalRasterDataset, dataset), S_OK);
    // One object tries them all, so a failed attempt must leave it closed and ready for the next.
    // A missing file, an unreadable one and a folder give the same code.
    for (const char* name : {"missing.tif", "empty.tif", "text.tif", "folder.tif"})
        EXPECT_EQ(dataset->Open(nullptr, BString(String((folder / name).c_str()))), HRESULT(0x80048018)) << name;
    ComPtr<IErrorInfo> error;
    BString message;
    // COM keeps the error of the latest failure for the thread, here that of the last name in the
    // list. Its text must name the file, as the code does not tell which one it was.
    ASSERT_EQ(GetErrorInfo(0, &error), S_OK);
    error->GetDescription(&message);
    EXPECT_THAT(String(message).ToUtf8(), HasSubstr("folder.tif"));

    resize_file(folder / "whole.tif", 2000);  // cut off in the middle of the pixels
    // Both outcomes are right: whether a shortened file can still be opened depends on where its
    // directory lies. If it can, reading the missing pixels must fail and not return made-up ones.
    if (SUCCEEDED(dataset->Open(nullptr, BString(String((folder / "whole.tif").c_str()))))) {
        const auto raster = fullRaster(dataset.get());
        const auto block = makeBlock(1, 300, 300, rstPixelU8);
        EXPECT_LT(raster->Read(makePnt(0, 0).get(), block.get()), 0);
    }
    ComPtr<IRasterDatasetInit> fresh;
    ASSERT_EQ(HxCreateInstance(CLSID_GdalRasterDataset, fresh), S_OK);
    const auto create = [&](const wchar_t* format, rstPixelType type) {
        return fresh->Create(nullptr, BString(String((folder / "new").c_str())), BString(format), makePoint(0, 0).get(), 2, 1, 1, 1, 1,
                             type, nullptr, VARIANT_TRUE, nullptr);
    };
    // Three reasons to refuse give three codes: an unknown format, a known one that cannot be
    // created, and a pixel type that the format cannot hold.
    EXPECT_EQ(create(L"nonsense", rstPixelU8), E_INVALIDARG);
    EXPECT_EQ(create(L"GRID", rstPixelU8), E_NOTIMPL);
    EXPECT_EQ(create(L"PNG", rstPixelF32), RASTER_E_PIXELTYPE);
    // A refused creation must leave nothing behind.
    EXPECT_FALSE(exists(folder / "new"));
}

TEST(FileRasterDataset, KnowsWhereAPictureLies) {
    const TemporaryFolder folder;
    GDALAllRegister();
    GDALDriver* driver = GetGDALDriverManager()->GetDriverByName("GTiff");
    // x = 1000 + 10 × row and y = 2000 + 10 × column. With 4 columns and 2 rows this covers 1000
    // to 1020 and 2000 to 2040, the extent expected below.
    double rotated[6] = {1000, 0, 10, 2000, 10, 0};  // columns run to the north, rows to the east
    GdalPointer(driver->Create((folder / "plain.tif").c_str(), 4, 2, 1, GDT_Byte, nullptr));
    GdalPointer(driver->Create((folder / "rotated.tif").c_str(), 4, 2, 1, GDT_Byte, nullptr))->SetGeoTransform(rotated);

    const auto plain = openDataset(folder / "plain.tif"), turned = openDataset(folder / "rotated.tif");
    // Without georeferencing, the centre of the first pixel is the origin and rows run down. The
    // edges therefore lie half a pixel out: 4 columns reach from -0.5 to 3.5 and 2 rows from 0.5
    // to -1.5.
    EXPECT_EQ(extentOf(plain.get()), "-0.5 -1.5 3.5 0.5");
    // The answer is also in the result code, so a caller may pass null for the value.
    EXPECT_EQ(query<IRasterDatasetImpl>(plain)->get_IsGeoreferenced(nullptr), S_FALSE);
    EXPECT_EQ(extentOf(turned.get()), "1000 2000 1020 2040");
    ComPtr<IEnvelope> native;
    ASSERT_EQ(query<IGeoDataset2>(turned)->get_NativeExtent(&native), S_OK);
    // The native extent is in pixels and does not depend on the rotation: it is the same as that
    // of the plain file of this size.
    EXPECT_EQ(extentText(native.get()), "-0.5 -1.5 3.5 0.5");
}

TEST(FileRasterDataset, LiesWhereItsControlPointsSay) {
    const TemporaryFolder folder;
    const std::vector<double> eleven{0, 12, 24, 36, 48, 60, 72, 84, 96, 108, 120};
    const auto plain = [](double column, double row) { return WKSPoint{10 + column / 100, 50 - row / 100}; };
    // The cubic term adds -0.125 at the left edge and 0.125 at the right one. The lower left
    // corner is thus at 48.8 - 0.125 = 48.675 and the upper right one at 50.125, which a
    // polynomial of a lower order would miss.
    const auto bent = [&](double column, double row) {
        return WKSPoint{10 + column / 100, 50 - row / 100 + std::pow(column / 120 - 0.5, 3)};
    };
    const auto acrossTheMeridian = [](double column, double row) { return WKSPoint{179.4 + column / 100, 50 - row / 100}; };
    const auto world = [](double column, double row) { return WKSPoint{3 * column - 180, 90 - 1.5 * row}; };
    const auto onePlace = [](double, double) { return WKSPoint{10, 50}; };
    // All places lie on one line, since longitude and latitude both depend on column + 2 × row
    // alone. Many pixels share a place, so there is no way back from the ground to the pixel.
    const auto oneLine = [](double column, double row) { return WKSPoint{10 + (column + 2 * row) / 100, 50 - (column + 2 * row) / 100}; };
    // The points may be too few for a high order, and the fit must then fall back to a lower one.
    // In the case with columns 10 and 110 they do not reach the edges, so the extent has to be
    // extrapolated from them.
    const struct { std::vector<double> columns, rows; std::function<WKSPoint(double, double)> ground; std::string extent; } cases[] = {
        {eleven, eleven, bent, "10 48.675 11.2 50.125"},
        {eleven, {0, 60, 120}, plain, "10 48.8 11.2 50"},  // too few rows for a third order
        {{0, 60, 120}, {0, 120}, plain, "10 48.8 11.2 50"},  // and for a second
        {eleven, eleven, acrossTheMeridian, "179.4 48.8 180.6 50"},
        {{0, 120}, {0, 120}, acrossTheMeridian, "179.4 48.8 180.6 50"},
        {eleven, eleven, world, "-180 -90 180 90"},
        {{10, 110}, {20, 100}, world, "-180 -90 180 90"},
        // Without an inverse transform there is no georeferencing: only pixel coordinates remain, which are not degrees.
        {{0, 120}, {0, 120}, onePlace, "-0.5 -119.5 119.5 0.5"},
        {{0, 120}, {0, 120}, oneLine, "-0.5 -119.5 119.5 0.5"},
        {eleven, eleven, oneLine, "-0.5 -119.5 119.5 0.5"},
        {{0, 60, 120}, {60}, plain, "-0.5 -119.5 119.5 0.5"}};
    for (const auto& [columns, rows, ground, extent] : cases) {
        const auto dataset = makePinned(folder / "a.tif", 120, 120, columns, rows, ground);
        ComPtr<ISpatialReference> reference;
        check(need<IGeoDataset>(dataset)->get_SpatialReference(&reference));
        EXPECT_EQ(extentOf(dataset.get()), extent);
        // Pixel coordinates must not claim to be degrees, so the reference is unknown in just
        // those cases whose extent begins with -0.5.
        EXPECT_EQ(bool(query<IUnknownSpatialReference>(reference)), extent.starts_with("-0.5"));
    }

    // The points of row 60 are moved 0.05 degrees to the west, which no smooth curve through all
    // 121 points can follow.
    const auto hilly = [](double column, double row) { return WKSPoint{10 + column / 100 - (row == 60) * 0.05, 50 - row / 100}; };
    ComPtr<IDataset> copy;
    check(query<IDataset>(makePinned(folder / "a.tif", 120, 120, eleven, eleven, hilly))
              ->Copy(L"b.tif"_bstr, openFolder(folder.path()).get(), &copy));
    for (const char* name : {"a.tif", "b.tif"}) {
        ComPtr<IGeodataXform> xform;
        // Control points count from the corner of the image, this transform from the centre of the
        // first pixel: column 24 and row 60 become 23.5 and -59.5. The longitude there is 10 +
        // 0.24 - 0.05 = 10.19, so the small tolerance demands that the transform meets the control
        // point itself, in the copy too.
        WKSPoint place{23.5, -59.5};
        check(need<IGeoDataset2>(openDataset(folder / name))->get_GeodataXform(&xform));
        check(xform->Transform(norvTransformForward, 1, &place));
        EXPECT_NEAR(place.x, 10.19, 1e-9) << name;
    }

    const auto countOnMap = [&](double left) {
        const auto ground = [&](double column, double row) { return WKSPoint{left + column / 100, 50 - row / 100}; };
        const auto raster = fullRaster(makePinned(folder / "a.tif", 120, 120, {0, 120}, {0, 120}, ground).get());
        // This Mercator map is centred on 150° east, so the 180th meridian lies well inside it and
        // not at its edge.
        check(query<IRasterProps>(raster)->put_SpatialReference(spatialReference(3832).get()));
        // The image was created without writing pixels, so it reads as 0, while cells outside it
        // are NaN. The count is thus the number of cells that the image covers on the map.
        return std::ranges::count(readPixels(raster.get()), 0);
    };
    EXPECT_GT(countOnMap(119.4), 10000);
    // The two pictures lie 30 degrees to the west and to the east of the centre of the map, as
    // mirror images. If the jump of the longitudes at 180 were misread, the second would be torn
    // apart and cover a different number of cells.
    EXPECT_EQ(countOnMap(179.4), countOnMap(119.4));
}

TEST(FileRasterDataset, IsMadeAndOpenedByItsFolder) {
    const TemporaryFolder folder;
    const auto workspace = openFolder(folder.path());
    ComPtr<IRasterDataset> file, opened;
    ASSERT_EQ(query<IFileRasterWorkspace>(workspace)->CreateRasterDataset(L"a.tif"_bstr, L"TIFF"_bstr, makePoint(10, 20).get(), 2, 1, 5, 5,
                                                                          1, rstPixelS16, nullptr, VARIANT_TRUE, &file),
              S_OK);
    ASSERT_EQ(query<IRawPixels>(bandOf(file.get()))->Write(makePnt(0, 0).get(), makeBlock(1, 2, 1, rstPixelS16, {-5, 6}).get()), S_OK);
    // `file` stays open, so its pixels are stored explicitly before the folder opens the file a
    // second time.
    ASSERT_EQ(query<IRasterDataset3>(file)->RefreshRasterBlocks(), S_OK);
    ASSERT_EQ(query<IRasterWorkspace>(workspace)->OpenRasterDataset(L"a.tif"_bstr, &opened), S_OK);
    EXPECT_EQ(pixels(opened.get()), "-5 6");
    // The point given is the lower left corner: two columns of 5 lead from 10 to 20, one row of 5
    // from 20 to 25.
    EXPECT_EQ(extentOf(opened.get()), "10 20 20 25");
    EXPECT_LT(query<IRasterWorkspace>(workspace)->OpenRasterDataset(L"b.tif"_bstr, &opened), 0);
}

TEST(FileRasterDataset, ItsAttributeTableLiesBesideIt) {
    const TemporaryFolder folder;
    const auto source = makeTable(makeGeodatabase(folder.path()).get(), L"classes",
                                  {{L"Value", norvFieldInteger}, {L"Count", norvFieldDouble}, {L"Class", norvFieldText}},
                                  {{0, 7.0, L"water"}, {1, 5.0, L"wood"}});
    {
        makeFile(folder / "a.tif", {.columns = 2, .rows = 1});
        const auto workspace = openFolder(folder.path());
        ComPtr<IRasterDataset> dataset;
        ASSERT_EQ(query<IRasterWorkspace>(workspace)->OpenRasterDataset(L"a.tif"_bstr, &dataset), S_OK);
        // It starts as true, so a call that succeeds without setting it would be noticed.
        VARIANT_BOOL has = VARIANT_TRUE;
        EXPECT_EQ(bandOf(dataset.get())->HasTable(&has), S_OK);
        EXPECT_FALSE(has);
        // The rows come from a table in a geodatabase and go into a dBASE file named after the
        // image. This happens at once, not when the dataset is closed.
        ASSERT_EQ(query<IRasterDatasetEdit>(dataset)->AlterAttributeTable(source.get()), S_OK);
        EXPECT_TRUE(exists(folder / "a.tif.vat.dbf"));
    }
    // A new workspace and a new dataset, after the scope has released the first ones, have to find
    // the table by the name of its file.
    const auto workspace = openFolder(folder.path());
    ComPtr<IRasterDataset> dataset;
    ASSERT_EQ(query<IRasterWorkspace>(workspace)->OpenRasterDataset(L"a.tif"_bstr, &dataset), S_OK);
    ComPtr<ITable> table;
    ASSERT_EQ(bandOf(dataset.get())->get_AttributeTable(&table), S_OK);
    ASSERT_TRUE(table);
    EXPECT_EQ(rows(table.get(), {L"Value", L"Class"}), "0 water / 1 wood");
    // The table reads from the file that the next line removes, so it is released first.
    table.reset();
    // Null takes the table away, and its file with it.
    ASSERT_EQ(query<IRasterDatasetEdit>(dataset)->AlterAttributeTable(nullptr), S_OK);
    EXPECT_FALSE(exists(folder / "a.tif.vat.dbf"));
}

TEST(FileRasterDataset, TakesAnAttributeTableInTheCurrentFolder) {
    const TemporaryFolder folder;
    const auto source = makeTable(makeGeodatabase(folder.path()).get(), L"classes", {{L"Value", norvFieldInteger}}, {{0}, {1}});
    makeFile(folder / "a.tif");
    // The leftover has the name of the file in which a new table is prepared. It must neither stop
    // the next attempt nor stay behind.
    std::ofstream(folder / "a.tif.vat.new.dbf");  // of a process that was killed
    const auto before = std::filesystem::current_path();
    // The folder is then opened as ".", so the paths of image and table are relative. The current
    // folder belongs to the whole process: the checks up to its restoration use EXPECT, since
    // ASSERT would return and leave the other tests in the wrong place.
    std::filesystem::current_path(folder.path());
    ComPtr<IRasterDataset> dataset;
    EXPECT_EQ(query<IRasterWorkspace>(openFolder("."))->OpenRasterDataset(L"a.tif"_bstr, &dataset), S_OK);
    EXPECT_EQ(query<IRasterDatasetEdit>(dataset)->AlterAttributeTable(source.get()), S_OK);
    std::filesystem::current_path(before);
    EXPECT_TRUE(exists(folder / "a.tif.vat.dbf"));
    EXPECT_FALSE(exists(folder / "a.tif.vat.new.dbf"));
}

TEST(FileRasterDataset, SavedRastersAreTheSameForGdal) {
    const TemporaryFolder folder;
    const auto workspace = openFolder(folder.path());
    const RasterSpec spec{.columns = 300,
                          .rows = 200,
                          .bands = 3,
                          .noData = 7,
                          .left = 500000,
                          .bottom = 4000000,
                          .cellSize = 30,
                          .wkid = 32633,
                          .value = [](int32_t column, int32_t row, int32_t band) { return (column + 3 * row + 50 * band) % 200; }};
    const auto source = makeRaster(spec);
    // Pixels with the value 7 are NoData and come back as NaN, so they need care in the comparison
    // below.
    const std::vector<double> expected = readPixels(source.get());
    for (const auto& [format, name] :
         {std::pair(L"TIFF", "a.tif"), {L"IMAGINE Image", "a.img"}, {L"PNG", "a.png"}, {L"ENVI", "a.dat"}, {L"BMP", "a.bmp"}}) {
        {
            ComPtr<IDataset> saved;
            ASSERT_EQ(query<ISaveAs>(source)->SaveAs(BString(String(name)), workspace.get(), BString(format), &saved), S_OK) << name;
            EXPECT_TRUE(readPixels(fullRaster(saved.get()).get()).size() == expected.size()) << name;
        }
        const auto file = openWithGdal(folder / name);
        ASSERT_TRUE(file) << name;
        double geo[6] = {};
        file->GetGeoTransform(geo);
        // The top is 4000000 + 200 × 30 = 4006000.
        EXPECT_THAT(geo, ElementsAre(500000, 30, 0, 4006000, 0, -30)) << name;
        int wrong = 0;
        std::vector<double> values(300 * 200);
        for (int band = 0; band < 3; ++band) {
            ASSERT_EQ(file->GetRasterBand(band + 1)->RasterIO(GF_Read, 0, 0, 300, 200, values.data(), 300, 200, GDT_Float64, 0, 0, nullptr),
                      CE_None);
            for (size_t i = 0; i < values.size(); ++i) {
                // `expected` holds one band after the other, 60000 values each. GDAL returns the
                // stored number, so where we see NaN the file must hold 7.
                const double want = expected[size_t(band) * values.size() + i];
                wrong += values[i] != (std::isnan(want) ? 7 : want);
            }
        }
        EXPECT_EQ(wrong, 0) << name;
    }
}

// Some formats are only written then.
TEST(FileRasterDataset, NewFilesLandWhereTheyWereMade) {
    const TemporaryFolder folder;
    const auto before = std::filesystem::current_path();
    for (const char* place : {"first", "second"}) std::filesystem::create_directory(folder / place);
    for (const auto& [format, name] : {std::pair(L"TIFF", "a.tif"), {L"PNG", "a.png"}, {L"NetCDF", "a.nc"}, {L"ENVI", "a.dat"}}) {
        std::filesystem::current_path(folder / "first");
        ComPtr<IRasterDataset> dataset;
        const auto place = query<IFileRasterWorkspace>(openFolder("."));
        check(place->CreateRasterDataset(BString(String(name)), BString(format), makePoint(0, 0).get(), 2, 1, 1, 1, 1, rstPixelU8, nullptr,
                                         VARIANT_TRUE, &dataset));
        writePixels(dataset.get(), {.columns = 2, .rows = 1});
        // The current folder changes between making and closing. A format written at closing time
        // would land in "second" if the relative path were resolved only then.
        std::filesystem::current_path(folder / "second");
        dataset.reset();
        // Restored before the check, so that a failure cannot leave the process in a folder that
        // is about to be deleted.
        std::filesystem::current_path(before);
        EXPECT_EQ(pixels(openDataset(folder / "first" / name).get()), "0 1") << name;
    }
    EXPECT_TRUE(std::filesystem::is_empty(folder / "second"));
}

// With 256, no byte is NoData.
TEST(FileRasterDataset, SavedRastersKeepWhatIsValid) {
    const TemporaryFolder folder;
    const auto workspace = openFolder(folder.path());
    for (const double noData : {double(NAN), 256.0})
        for (const auto& [format, name] : {std::pair(L"TIFF", "a.tif"), {L"COG", "b.tif"}, {L"PNG", "a.png"}, {L"NetCDF", "a.nc"}}) {
            // The valid zeros matter: a format that fills invalid pixels with 0 must still tell
            // the two apart.
            const auto source = makeRaster({.columns = 4, .rows = 2, .values = {0, 1, NAN, 3, 4, 0, 6, NAN}});
            // NaN stands for no NoData value at all and is not set. 256 needs a 16-bit number, as
            // it does not fit the byte of the pixels.
            if (!std::isnan(noData)) query<IRasterProps>(source)->put_NoDataValue(Variant(int16_t(noData)));
            ComPtr<IDataset> saved;
            ASSERT_EQ(query<ISaveAs>(source)->SaveAs(BString(String(name)), workspace.get(), BString(format), &saved), S_OK) << name;
            saved.reset();
            EXPECT_EQ(pixels(openDataset(folder / name).get()), "0 1 . 3 / 4 0 6 .") << name << noData;
        }
}

// Also with cells that are not square, and in rotated images.
TEST(FileRasterDataset, ABandIsCopiedAsItIsStored) {
    const TemporaryFolder folder;
    GDALAllRegister();
    // Six numbers as GDAL orders them: the first has cells of 1 × 1.25, in the second columns run
    // to the north and rows to the east.
    for (const std::array<double, 6>& place : {std::array{100.0, 1.0, 0.0, 50.0, 0.0, -1.25}, {100.0, 0.0, 10.0, 50.0, 10.0, 0.0}}) {
        std::vector<uint8_t> values(24), copied(12);
        // Band 1 gets 0 to 11 and band 2 gets 12 to 23, so a copy of the wrong band cannot pass.
        std::iota(values.begin(), values.end(), uint8_t(0));
        {
            const GdalPointer file(
                GetGDALDriverManager()->GetDriverByName("GTiff")->Create((folder / "a.tif").c_str(), 4, 3, 2, GDT_Byte, nullptr));
            ASSERT_EQ(file->SetGeoTransform(const_cast<double*>(place.data())), CE_None);
            // 15 occurs in the second band. The copy must keep both the number in the pixel and
            // its meaning.
            ASSERT_EQ(file->GetRasterBand(1)->SetNoDataValue(15), CE_None);
            ASSERT_EQ(file->RasterIO(GF_Write, 0, 0, 4, 3, values.data(), 4, 3, GDT_Byte, 2, nullptr, 0, 0, 0, nullptr), CE_None);
        }
        ComPtr<IDataset> copy;
        // Just the band is kept; the dataset it came from is released at the end of the statement
        // and the copy must work nevertheless.
        const auto band = bandOf(openDataset(folder / "a.tif").get(), 1);
        ASSERT_EQ(query<IDataset>(band)->Copy(L"b.tif"_bstr, openFolder(folder.path()).get(), &copy), S_OK);
        copy.reset();
        const auto file = openWithGdal(folder / "b.tif");
        double found[6];
        file->GetGeoTransform(found);
        // An exact match means that the image was not resampled to square cells or turned to the
        // north.
        EXPECT_THAT(found, testing::ElementsAreArray(place));
        ASSERT_TRUE(file->GetRasterXSize() == 4 && file->GetRasterYSize() == 3 && file->GetRasterCount() == 1);
        ASSERT_EQ(file->GetRasterBand(1)->RasterIO(GF_Read, 0, 0, 4, 3, copied.data(), 4, 3, GDT_Byte, 0, 0, nullptr), CE_None);
        EXPECT_THAT(copied, testing::ElementsAreArray(values.begin() + 12, values.end()));
        EXPECT_EQ(file->GetRasterBand(1)->GetNoDataValue(), 15);
    }
}

TEST(FileRasterDataset, KeepsWhereANewTransformBegins) {
    const TemporaryFolder folder;
    // In the first case the map extent is 100 200 112 208. In the second it is -0.5 -3.5 5.5 0.5,
    // which equals the native extent, so map and pixel coordinates cannot be told apart by their
    // numbers.
    for (const double left : {100.0, -0.5}) {  // on the map, and on the grid of pixels
        const bool onMap = left > 0;
        auto dataset = makeFile(folder / "a.tif",
                                {.columns = 6, .rows = 4, .left = left, .bottom = onMap ? 200 : -3.5, .cellSize = onMap ? 2.0 : 1.0});
        ComPtr<IEnvelope> native, extent;
        const auto target = makeEnvelope(1000, 1000, 1600, 1400);
        query<IGeoDataset2>(dataset)->get_NativeExtent(&native);
        const auto xform = create<IPolynomialXform>(CLSID_PolynomialXform);
        // The transform starts from pixels, not from the old map coordinates, so it must replace
        // the old position. Both cases then end at the same extent, with cells of 600 / 6 = 100.
        ASSERT_EQ(xform->DefineFromEnvelopes(native.get(), target.get()), S_OK);
        ASSERT_EQ(query<IGeoDatasetSchemaEdit2>(dataset)->AlterGeodataXform(xform.get()), S_OK);
        // Stores the transform explicitly; the reference is dropped afterwards so that the file is
        // opened anew.
        ASSERT_EQ(query<IRasterDataset3>(dataset)->RefreshRasterBlocks(), S_OK);
        dataset.reset();
        query<IGeoDataset>(openDataset(folder / "a.tif"))->get_Extent(&extent);
        EXPECT_EQ(extentText(extent.get()), "1000 1000 1600 1400") << left;
    }
}

TEST(FileRasterDataset, TakesItsReferenceFromEachFile) {
    const TemporaryFolder folder;
    // Two files share a reference, one has another and one has none, so a reference that is
    // remembered from one file and handed to the wrong one would show.
    for (const auto& [name, wkid] : {std::pair{"a.tif", 32632}, {"b.tif", 32632}, {"c.tif", 32633}, {"d.tif", 0}})
        makeFile(folder / name, {.left = 500000, .bottom = 5000000, .wkid = wkid});
    // Opens the file anew at each call, so the answers below are those of the file and not of an
    // object kept from before.
    const auto referenceOf = [&](const char* name) {
        ComPtr<ISpatialReference> reference;
        check(need<IGeoDataset>(openDataset(folder / name))->get_SpatialReference(&reference));
        return reference;
    };
    const auto codeOf = [&](const char* name) {
        int32_t code = 0;
        referenceOf(name)->get_FactoryCode(&code);
        return code;
    };
    EXPECT_EQ(codeOf("a.tif"), 32632);
    EXPECT_EQ(codeOf("b.tif"), 32632);
    EXPECT_EQ(codeOf("c.tif"), 32633);
    EXPECT_TRUE(query<IUnknownSpatialReference>(referenceOf("d.tif")));
    EXPECT_NE(referenceOf("a.tif").get(), referenceOf("b.tif").get());  // callers may change them
    // The dataset lives until the end of this statement and then stores the change. The reference
    // of a.tif was equal and must not change with it.
    check(need<IGeoDatasetSchemaEdit>(openDataset(folder / "b.tif"))->AlterSpatialReference(spatialReference(32631).get()));
    EXPECT_EQ(codeOf("b.tif"), 32631);
    EXPECT_EQ(codeOf("a.tif"), 32632);
}

// If rows are stored separately, those that are not needed are not read.
TEST(FileRasterDataset, ShowsTheSameFromStripsAndTiles) {
    const TemporaryFolder folder;
    // Sizes without a common divisor with the blocks or the output: one cell shown covers about
    // 23.2 × 23.9 pixels, so the windows to read begin and end inside strips and tiles.
    constexpr int32_t columns = 301, rows = 407, width = 13, height = 17;
    // Squares of 4 × 4 pixels, a fifth of them invalid. The largest value is 300 × 7 + 406 × 13 =
    // 7378, which fits 16 bits, and no valid one equals the NoData value -1.
    const auto value = [](int32_t column, int32_t row, int32_t) { return (column / 4 + row / 4) % 5 ? column * 7.0 + row * 13 : NAN; };
    makeFile(folder / "a.tif", {.columns = columns, .rows = rows, .type = rstPixelS16, .noData = -1, .value = value}).reset();
    std::vector<double> nearest;
    for (int32_t i = 0; i < width * height; ++i)
        nearest.push_back(value(int32_t((i % width + 0.5) * columns / width), int32_t((i / width + 0.5) * rows / height), 0));
    std::map<rstResamplingTypes, std::string> shown{{rstResampleNearest, testing::PrintToString(nearest)}};
    // One strip for the whole image, one per row, compressed strips of three rows with a shorter
    // last one, and tiles.
    for (const char* storage :
         {"BLOCKYSIZE=407", "BLOCKYSIZE=1", "BLOCKYSIZE=3 COMPRESS=DEFLATE", "TILED=YES BLOCKXSIZE=16 BLOCKYSIZE=16"}) {
        // The list takes over the strings that CSLTokenizeString2 allocates and frees them.
        const CPLStringList options(CSLTokenizeString2(storage, " ", 0));
        const GdalPointer source = openWithGdal(folder / "a.tif");
        // The new file is closed at once and thereby complete.
        GdalPointer(source->GetDriver()->CreateCopy((folder / "b.tif").c_str(), source.get(), false, options.List(), nullptr, nullptr));
        const auto raster = fullRaster(openDataset(folder / "b.tif").get());
        query<IRasterProps>(raster)->put_Width(width);
        query<IRasterProps>(raster)->put_Height(height);
        for (const rstResamplingTypes method : {rstResampleNearest, rstResampleBilinear, rstResampleCubic, rstResampleAverage}) {
            raster->put_ResampleMethod(method);
            const std::string text = testing::PrintToString(readPixels(raster.get()));
            // emplace keeps an entry that is already there, so the first storage sets the text for
            // a method and the later ones are compared with it. For the nearest pixel, the text
            // computed above is the standard. Text also makes two NaN equal.
            EXPECT_EQ(shown.emplace(method, text).first->second, text) << storage << ", method " << method;
        }
    }
}

TEST(FileRasterDataset, ReadsLargeWindowsOfWholeBlocks) {
    const TemporaryFolder folder;
    // The values reach 2099 × 7 + 1029 × 13 = 28070 and so fit 16 bits. Neighbours differ by 7
    // along a row and by 13 down a column, so a block put in the wrong place shows.
    const RasterSpec spec{.columns = 2100, .rows = 1030, .type = rstPixelS16, .value = [](int32_t column, int32_t row, int32_t) {
                              return (column * 7 + row * 13) % 30000;
                          }};
    makeFile(folder / "large.tif", spec);
    // One call reads the whole image of more than two million pixels.
    const std::vector<double> values = readPixels(fullRaster(openDataset(folder / "large.tif").get()).get());
    // ASSERT stops at the first wrong pixel; otherwise one misplaced block would print thousands
    // of messages.
    for (int32_t i = 0; i < spec.columns * spec.rows; ++i)
        ASSERT_EQ(values[size_t(i)], spec.value(i % spec.columns, i / spec.columns, 0)) << i;
}

}
