// What users store is there when the file is opened again, and nothing next to it is lost.
#include <atomic>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <map>
#include <sched.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>
#include <gdal_priv.h>
#include <gmock/gmock.h>
#include "Modules/testing/OtherProcess.h"
#include "Modules/testing/patientTracker.h"
#include "Modules/testing/testing.h"
#include "pixelops/attributeTables.h"
#include "pixelops/noData.h"
#include "pixelops/statistics.h"

// Stores rasters through the library's interfaces, ends or flushes the session, and opens the path
// again to see what a later reader gets. Tests work in a TemporaryFolder: `makeFile` or `save`
// makes a file, `openDataset` reads it again, and `pixels` gives text in which "." is a missing
// pixel, "/" parts rows and "|" parts bands. Where other programs matter, GDAL opens the file
// directly. An OtherProcess runs in step with the test through `tell` and `await`, and its
// failures show only in the result of `end`. The limit on file size holds for the whole process,
// so whoever lowers it has to restore it.
inline namespace tessarin {

using namespace testing_support;
using namespace std::literals;

namespace {

// A new TIFF of 64 x 64 pixels
ComPtr<IRasterDataset> makePhoto(const std::filesystem::path& path, int32_t bands, norvRasterCompressionType type = norvCompressionJPEG) {
    const auto definition = create<IRasterStorageDef>(CLSID_RasterStorageDef);
    check(definition->put_CompressionType(type));
    check(definition->put_CompressionQuality(90));
    const auto file = create<IRasterDatasetInit>(CLSID_GdalRasterDataset);
    // The argument VARIANT_TRUE makes the file permanent; OfOtherProgramsStayInTheirPlace passes
    // VARIANT_FALSE there for a temporary one.
    check(file->Create(nullptr, BString(String(path.c_str())), L"TIFF"_bstr, makePoint(0, 0).get(), 64, 64, 1, 1, bands, rstPixelU8,
                       nullptr, VARIANT_TRUE, definition.get()));
    // The caller gets the object that created the file, still open. What it writes next belongs to
    // the same session, until it resets the pointer.
    return query<IRasterDataset>(file);
}

// Gives entry 1 of the colours, or 0 without a colormap, so that a test can compare both cases in
// one expectation. The array holds signed numbers: 0xFF0000FF arrives as -16776961, and the casts
// turn it back into the unsigned value.
uint32_t secondColor(IRasterColormap* colormap) {
    Variant colors, color;
    if (!colormap) return 0;
    check(colormap->get_Colors(colors.Out()));
    check(GetSafeArrayElement(colors, 1, color));
    return uint32_t(int32_t(color));
}

// Makes a table with a single row, value 1, whose class is the name of the table itself.
// `classesOf` then tells which of several tables a raster has got.
ComPtr<ITable> makeClass(const TemporaryFolder& folder, const wchar_t* name) {
    return makeTable(openTableFolder(folder.path()).get(), name, {{L"Value", norvFieldInteger}, {L"Class", norvFieldText}}, {{1, name}});
}

// The call has to succeed even for a band without a table; the pointer that stays null then
// becomes "none".
std::string classesOf(IUnknown* dataset) {
    ComPtr<ITable> table;
    check(bandOf(dataset)->get_AttributeTable(&table));
    return table ? rows(table.get(), {L"Class"}) : "none";
}

// Returns the result unchecked, because many tests expect a refusal. `change` adjusts the storage
// definition before the save, and is skipped if it is empty. The dataset that the save hands out
// is released on return, so the caller opens the file anew.
HRESULT save(IRaster* raster, const TemporaryFolder& folder, const char* name, const wchar_t* format,
             const std::function<void(IRasterStorageDef*)>& change = {}) {
    const auto definition = create<IRasterStorageDef>(CLSID_RasterStorageDef);
    if (change) change(definition.get());
    ComPtr<IRasterDataset> saved;
    return query<ISaveAs2>(raster)->SaveAsRasterDataset(BString(String(name)), openFolder(folder.path()).get(), BString(format),
                                                        definition.get(), &saved);
}
}

// Puts a NoData value, a band name, a spatial reference and, on single bands, colours on finished
// files of several formats in one session, and looks for all of them in the next. Formats that
// have no place for one of these must still give it back.
TEST(StoredFiles, KeepWhatIsPutOnThemLater) {
    const struct { const char* name; const wchar_t* format; int32_t bands;
    } files[] = {{"a.tif", L"TIFF", 3}, {"a.img", L"IMAGINE Image", 2}, {"a.png", L"PNG", 1}, {"b.png", L"PNG", 3}, {"a.gif", L"GIF", 1},
                 {"a.dat", L"ENVI", 2}, {"a.bil", L"BIL", 2},           {"a.bmp", L"BMP", 1}, {"a.jpg", L"JPEG", 3}};
    for (const auto& [name, format, bands] : files) {
        const TemporaryFolder folder;
        makeFile(folder / name,
                 {.columns = 8, .rows = 8, .bands = bands, .value = [](int32_t column, int32_t, int32_t) { return column < 4 ? 5 : 7; }},
                 format)
            .reset();
        {
            // The scope releases this dataset before the file is opened again, so the expectations
            // below are not answered by the object that made the changes.
            const auto dataset = openDataset(folder / name);
            for (int32_t i = 0; i < bands; ++i) check(query<IRasterProps>(bandOf(dataset.get(), i))->put_NoDataValue(Variant(int32_t(5))));
            check(query<IRasterKeyProperties>(dataset)->SetBandProperty(L"BandName"_bstr, 0, Variant(L"infrared")));
            check(query<IGeoDatasetSchemaEdit>(dataset)->AlterSpatialReference(spatialReference(32632).get()));
            // Only files with one band get colours. The last expectation therefore wants the red
            // entry for these, and 0 from `secondColor` for the others.
            if (bands == 1) check(query<IRasterDatasetEdit>(dataset)->AlterColormap(redMap().get()));
            EXPECT_EQ(query<IRasterDataset3>(dataset)->RefreshRasterBlocks(), S_OK) << name;
        }
        const auto dataset = openDataset(folder / name);
        for (int32_t i = 0; i < bands; ++i) {
            Variant noData;
            // The result is not checked: if there is no value, the Variant stays empty, IsNumeric
            // is false, and the expectation names the file and the band.
            query<IRasterProps>(bandOf(dataset.get(), i))->get_NoDataValue(noData.Out());
            EXPECT_TRUE(noData.IsNumeric() && double(noData) == 5) << name << ' ' << i;
        }
        BString bandName;
        bandOf(dataset.get())->get_Bandname(&bandName);
        EXPECT_EQ(bandName, L"infrared") << name;
        ComPtr<ISpatialReference> reference;
        int32_t code = 0;
        query<IGeoDataset>(dataset)->get_SpatialReference(&reference);
        reference->get_FactoryCode(&code);
        EXPECT_EQ(code, 32632) << name;
        ComPtr<IRasterColormap> colormap;
        bandOf(dataset.get())->get_Colormap(&colormap);
        EXPECT_EQ(secondColor(colormap.get()), bands == 1 ? 0xFF0000FFu : 0) << name;
    }
}

// A BMP cannot store a mask, and reports that a NoData value would work.
TEST(StoredFiles, MissingPixelsGetTheirNoDataValueAfterTheyWereRefused) {
    // The middle one of three pixels is missing, and no NoData value is known yet when it is
    // written.
    const TemporaryFolder folder;
    const auto file = create<IRasterDatasetInit>(CLSID_GdalRasterDataset);
    check(file->Create(nullptr, BString(String((folder / "a.bmp").c_str())), L"BMP"_bstr, makePoint(0, 0).get(), 3, 1, 1, 1, 1, rstPixelU8,
                       nullptr, VARIANT_TRUE, nullptr));
    check(query<IRasterEdit>(fullRaster(file.get()))->Write(makePnt(0, 0).get(), makeBlock(1, 3, 1, rstPixelU8, {1, NAN, 3}).get()));
    // The refusal must not drop the edit. The gap has to wait in memory, since the next call gives
    // it a value and is expected to store it.
    EXPECT_EQ(query<IRasterDataset3>(file)->RefreshRasterBlocks(), E_NOTIMPL);
    // 0 is free to mark the gap, as the other pixels are 1 and 3. Once it is known, the pixels
    // that were refused can be stored.
    EXPECT_EQ(query<IRasterDatasetImpl>(file)->AlterNoDataValue(Variant(int32_t(0))), S_OK);
    EXPECT_EQ(pixels(openDataset(folder / "a.bmp").get()), "1 . 3");
}

// A BIL has one NoData value for all bands in its header.
TEST(StoredFiles, BandsLoseNoPixelsToTheNoDataValueOfAnother) {
    const TemporaryFolder folder;
    makeFile(folder / "a.bil", {.columns = 3, .rows = 1, .bands = 2, .values = {1, 2, 3, 1, 2, 3}}, L"BIL").reset();
    // Both bands contain a 2, but only the first one is told that 2 means missing. With a single
    // value in the header, the 2 of the second band would vanish as well.
    check(query<IRasterProps>(bandOf(openDataset(folder / "a.bil").get()))->put_NoDataValue(Variant(2)));
    const auto block = makeBlock(1, 1, 1, rstPixelU8, {9});
    // A write in another session stores the bands once more, with the value already in place.
    // Afterwards the first band still lacks its middle pixel, and the second still shows 1 2 3.
    check(query<IRawPixels>(bandOf(openDataset(folder / "a.bil").get()))->Write(makePnt(0, 0).get(), block.get()));
    EXPECT_EQ(pixels(openDataset(folder / "a.bil").get()), "9 . 3 | 1 2 3");
}

// Places a raster on the map with a transform that turns it, and reads the position back with GDAL
// alone. The transform is given once as control points and once as bare coefficients, which other
// programs look for in different places.
TEST(StoredFiles, LieWhereOtherProgramsFindThem) {
    GDALAllRegister();
    for (const auto& [name, format] : {std::pair("a.tif", L"TIFF"), std::pair("a.png", L"PNG"), std::pair("a.img", L"IMAGINE Image")})
        for (const bool byPoints : {false, true}) {
            const TemporaryFolder folder;
            const auto turn = create<IPolynomialXform>(CLSID_PolynomialXform);
            // The points exchange the axes and enlarge ten times: map x = 1000 + 10 * (208 - y)
            // and map y = 2000 + 10 * (x - 100). For example, (112, 200) becomes (1080, 2120).
            const WKSPoint from[] = {{100, 208}, {112, 208}, {100, 200}, {112, 200}},
                           to[] = {{1000, 2000}, {1000, 2120}, {1080, 2000}, {1080, 2120}};
            const auto sources = create<IPointCollection>(CLSID_Multipoint), targets = create<IPointCollection>(CLSID_Multipoint);
            check(sources->SetPoints(4, from));
            check(targets->SetPoints(4, to));
            check(turn->DefineFromControlPoints(sources.get(), targets.get(), 1));
            // A transform made from points is expected to leave its four points in the file.
            // Defining it anew from its own coefficients drops the points but keeps the position,
            // so that the file needs a geotransform instead.
            if (!byPoints) {
                Variant coefficients;
                check(turn->get_Coefficients(norvTransformForward, coefficients.Out()));
                check(turn->DefineFromCoefficients(coefficients, Variant(), 1));
            }
            {
                const auto dataset = makeFile(folder / name, {.columns = 6, .rows = 4, .left = 100, .bottom = 200, .cellSize = 2}, format);
                check(query<IGeoDatasetSchemaEdit2>(dataset)->AlterGeodataXform(turn.get()));
                check(query<IRasterDataset3>(dataset)->RefreshRasterBlocks());
            }
            const GDALDatasetUniquePtr plain(GDALDataset::Open((folder / name).c_str()));
            double geo[6]{};
            EXPECT_EQ(plain->GetGCPCount(), byPoints ? 4 : 0) << name;
            for (const GDAL_GCP& point : std::span(plain->GetGCPs(), size_t(plain->GetGCPCount()))) {
                // Cells are 2 wide and the top is at 208, so line n lies at y = 208 - 2n, which
                // the transform moves to x = 1000 + 20n. In the same way, pixel n gives y = 2000 +
                // 20n.
                EXPECT_NEAR(point.dfGCPX, 1000 + 20 * point.dfGCPLine, 1e-6) << name;
                EXPECT_NEAR(point.dfGCPY, 2000 + 20 * point.dfGCPPixel, 1e-6) << name;
            }
            EXPECT_TRUE(byPoints || plain->GetGeoTransform(geo) == CE_None) << name;
            // In GDAL's order, x = [0] + column * [1] + line * [2] and y = [3] + column * [4] +
            // line * [5]. With exchanged axes, the cell sizes stand in [2] and [4], and [1] and
            // [5] are 0.
            const double wanted[] = {1000, 0, 20, 2000, 20, 0};
            // Comparing with a std::wstring compares the text, where two literals would compare
            // addresses. For IMAGINE Image, the numbers are left to the comparison of the extent
            // below.
            for (int i = 0; i < 6 && !byPoints && format != std::wstring(L"IMAGINE Image"); ++i)
                EXPECT_NEAR(geo[i], wanted[i], 1e-6) << name << i;
            ComPtr<IEnvelope> extent;
            check(query<IGeoDataset>(openDataset(folder / name))->get_Extent(&extent));
            // Four rows of 20 reach from 1000 to 1080, and six columns of 20 from 2000 to 2120.
            // Both ways of storing must give this same extent.
            EXPECT_EQ(extentText(extent.get()), "1000 2000 1080 2120") << name << byPoints;
        }
}

TEST(StoredFiles, SayWhenNothingCanBeStoredBesideThem) {
    const TemporaryFolder folder;
    makeFile(folder / "a.png", {}, L"PNG").reset();
    std::filesystem::remove(folder / "a.png.aux.xml");
    // A folder that is not empty takes the name of the side-car. No file can be renamed over it,
    // and it cannot be removed like a file. This stops root too, whom write permissions would not
    // stop.
    std::filesystem::create_directories(folder / "a.png.aux.xml" / "taken");
    const auto dataset = openDataset(folder / "a.png");
    // Any failure will do, but not success: the reference has no other place here, and the caller
    // has to learn that it was not stored.
    EXPECT_LT(query<IGeoDatasetSchemaEdit>(dataset)->AlterSpatialReference(spatialReference(32632).get()), 0);
}

// Statistics are an extra that readers may compute on their own. Neither an archive that holds the
// picture nor a side-car that already holds its spatial reference may suffer when they cannot be
// stored.
TEST(StoredFiles, MeasuringDestroysNothingBesideThem) {
    const TemporaryFolder folder;
    makeFile(folder / "a.png", {.wkid = 32632}, L"PNG").reset();
    // With the prefix /vsizip/, GDAL reads and writes files within an archive, so the copy below
    // creates "a.zip" with the picture alone, without its side-car.
    const std::string archive = folder / "a.zip", inside = "/vsizip/" + archive + "/a.png";
    ASSERT_EQ(CPLCopyFile(inside.c_str(), (folder / "a.png").c_str()), 0);
    const auto size = std::filesystem::file_size(archive);
    // Measuring has to succeed here although its result may not be put into the archive, whose
    // size must stay the same.
    check(query<IDatasetStatistics>(openDataset(inside))->ComputeStatistics(0));
    EXPECT_EQ(std::filesystem::file_size(archive), size);

    rlimit old;
    getrlimit(RLIMIT_FSIZE, &old);
    // A write beyond RLIMIT_FSIZE raises SIGXFSZ, which ends the process by default. Ignored, it
    // lets the write fail with an error that the code under test can handle.
    const auto previous = std::signal(SIGXFSZ, SIG_IGN);
    // Only the soft limit is lowered. The hard limit keeps its value, since a process without
    // privileges could not raise it again.
    const rlimit full{100, old.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
    // The result does not matter. A side-car with a spatial reference needs more than 100 bytes,
    // so it cannot be written anew, and the one that exists has to stay whole.
    query<IDatasetStatistics>(openDataset(folder / "a.png"))->ComputeStatistics(0);
    setrlimit(RLIMIT_FSIZE, &old);
    std::signal(SIGXFSZ, previous);
    ComPtr<ISpatialReference> reference;
    int32_t code = 0;
    query<IGeoDataset>(openDataset(folder / "a.png"))->get_SpatialReference(&reference);
    reference->get_FactoryCode(&code);
    EXPECT_EQ(code, 32632);
}

// ENVI keeps names, gains and offsets of bands in its header. A side-car with statistics is
// written beside it, and must not change what GDAL tells about the bands.
TEST(StoredFiles, MeasuringLeavesTheBandsToOtherPrograms) {
    const TemporaryFolder folder;
    makeFile(folder / "a.dat", {.bands = 2}, L"ENVI").reset();
    // Without the first side-car, the names, gains and offsets that `tell` finds before the
    // measuring come from the header appended below.
    std::filesystem::remove(folder / "a.dat.aux.xml");
    std::ofstream(folder / "a.hdr", std::ios::app)
        << "band names = {green, red}\ndata gain values = {0.5, 0.25}\ndata offset values = {1, 2}\n";
    // Opens the file with GDAL each time, so it sees what has reached the folder, as another
    // program would.
    const auto tell = [&] {
        std::string text;
        const GDALDatasetUniquePtr plain(GDALDataset::Open((folder / "a.dat").c_str(), GDAL_OF_RASTER));
        for (GDALRasterBand* band : plain->GetBands())
            text += CPLSPrintf("%s * %g + %g, ", band->GetDescription(), band->GetScale(), band->GetOffset());
        return text;
    };
    const std::string before = tell();
    EXPECT_EQ(before, "green * 0.5 + 1, red * 0.25 + 2, ");
    check(query<IDatasetStatistics>(openDataset(folder / "a.dat"))->ComputeStatistics(0));
    // Makes sure that a new side-car was in fact written; otherwise the comparison after it would
    // show nothing.
    EXPECT_TRUE(std::filesystem::exists(folder / "a.dat.aux.xml"));
    EXPECT_EQ(tell(), before);
}

// These keep it in "a.aux" beside "a.tif", or in "a.img" itself, and histograms among the items.
TEST(StoredFiles, MeasuringReplacesOnlyWhatOlderProgramsMeasured) {
    // In the first round the pixels are in "a.tif", and the old measurements in "a.aux", which
    // names its raster in DEPENDENT_FILE. In the second, "a.img" holds both, and is what gets
    // measured.
    for (const auto& [name, holder] : {std::pair("a.tif", "a.aux"), {"a.img", "a.img"}}) {
        const TemporaryFolder folder;
        makeFile(folder / "a.tif", {.value = [](auto...) { return 0; }}).reset();
        const CPLErrorHandlerPusher quiet(CPLQuietErrorHandler);
        CPLStringList options;
        options.AddString("DEPENDENT_FILE=a.tif");
        GDALDriver& driver = *GetGDALDriverManager()->GetDriverByName("HFA");
        // Has the size of the raster made above, 4 x 3 pixels, so all twelve zeros fall into the
        // first bin of a histogram.
        GDALDatasetUniquePtr old(driver.Create((folder / holder).c_str(), 4, 3, 1, GDT_Byte, options.List()));
        GDALRasterBand& former = *old->GetRasterBand(1);
        former.Fill(0);
        // No pixel is 7, so this does not change what is measured. It is there to be found again
        // at the end, as something that was not a measurement.
        former.SetNoDataValue(7);
        // The former histogram counts 1, 2 and 9 pixels, which is wrong for twelve zeros. If any
        // of it survived, the first bin would be 1 instead of 12.
        for (const auto& [item, value] : {std::pair("MIN", "0"), {"MAX", "2"}, {"NUMBINS", "3"}, {"BINVALUES", "1|2|9|"}})
            former.SetMetadataItem((std::string("STATISTICS_HISTO") + item).c_str(), value);
        // Closing the dataset writes it to disk; it has to happen before another object opens the
        // same file.
        old.reset();

        check(query<IDatasetStatistics>(openDataset(folder / name))->ComputeStatistics(0));
        const GDALDatasetUniquePtr plain(GDALDataset::Open((folder / name).c_str(), GDAL_OF_RASTER));
        GDALRasterBand& band = *plain->GetRasterBand(1);
        double low = 0, high = 0;
        int count = 0;
        GUIntBig* bins = nullptr;
        // With FALSE, GDAL returns only a histogram that is stored, and does not compute one
        // itself. The array belongs to the caller, hence the CPLFree below.
        ASSERT_EQ(band.GetDefaultHistogram(&low, &high, &count, &bins, FALSE, nullptr, nullptr), CE_None);
        EXPECT_EQ(bins[0], 12u) << name;
        EXPECT_THAT(band.GetMetadataItem("STATISTICS_HISTOBINVALUES"), testing::StartsWith("12|0|")) << name;
        EXPECT_EQ(band.GetNoDataValue(), 7) << name;
        CPLFree(bins);
    }
}

// Saves rasters in many formats and compressions and expects exactly the same pixels, missing ones
// included. Some ask for a compression that loses detail, or that cannot take the pixel type, and
// must still lose nothing.
TEST(StoredFiles, SavesLoseNoPixels) {
    const auto heights = [](int32_t column, int32_t row, int32_t) { return column + 4 * row; };
    // Makes runs of different lengths in each band. In row 0, the first band starts with 0 0 0 1 1
    // 0 and the second with 0 0 1 1 0 1, so that mixed up bands are noticed.
    const auto bits = [](int32_t column, int32_t row, int32_t band) { return (column * (band + 2) + row) / 5 % 2; };
    // Changes at each pixel, so no run is longer than one: the hardest case for fax compression,
    // which stores lengths of runs.
    const auto dots = [](int32_t column, int32_t row, int32_t) { return (column + row) % 2; };
    // A band lacks the pixels where (column + row) % 5 is its own number. At the upper left
    // corner, only the first band has a gap, so one mask for all bands cannot describe them.
    const auto gaps = [](int32_t column, int32_t row, int32_t band) { return (column + row) % 5 == band ? NAN : column + row; };
    // Here all bands lack the same nine columns, in contrast to `gaps`.
    const auto edge = [](int32_t column, int32_t row, int32_t) { return column < 9 ? NAN : column + row; };
    const auto even = [](int32_t, int32_t, int32_t band) { return 8 + band; };  // so that JPEG keeps it
    // Captures `type` by value, because the function that is returned outlives this call.
    const auto compress = [](norvRasterCompressionType type) {
        return [type](IRasterStorageDef* definition) { definition->put_CompressionType(type); };
    };
    const struct { const char* name; const wchar_t* format; RasterSpec spec; std::function<void(IRasterStorageDef*)> change;
    } cases[] = {
        {"lerc.tif", L"TIFF", {.columns = 20, .rows = 20, .type = rstPixelF32, .value = heights}, compress(norvCompressionLERC)},
        {"gaps.tif", L"TIFF", {.columns = 90, .rows = 90, .bands = 3, .type = rstPixelF32, .value = gaps}, compress(norvCompressionLERC)},
        {"gaps", L"COG", {.columns = 90, .rows = 90, .bands = 3, .type = rstPixelF32, .value = gaps}, compress(norvCompressionLERC)},
        {"edge", L"COG", {.columns = 90, .rows = 90, .bands = 3, .type = rstPixelF32, .value = edge}, compress(norvCompressionLERC)},
        {"bits.tif", L"TIFF", {.columns = 600, .rows = 600, .type = rstPixelU4, .value = even}, compress(norvCompressionLERC)},
        {"seven.tif", L"TIFF", {.columns = 100, .rows = 100, .bands = 7, .value = even}, compress(norvCompressionJPEG)},
        {"seven", L"COG", {.columns = 100, .rows = 100, .bands = 7, .value = even}, compress(norvCompressionJPEG)},
        {"g3.tif", L"TIFF", {.columns = 40, .rows = 20, .bands = 3, .type = rstPixelU1, .value = bits}, compress(norvCompressionCCITTG3)},
        {"dots.tif", L"TIFF", {.columns = 64, .rows = 20, .type = rstPixelU1, .value = dots}, compress(norvCompressionCCITTG3)},
        {"g4.tif", L"TIFF", {.columns = 40, .rows = 20, .bands = 3, .type = rstPixelU1, .value = bits}, compress(norvCompressionCCITTG4)},
        {"rle.tif", L"TIFF", {.columns = 40, .rows = 20, .bands = 3, .type = rstPixelU1, .value = bits}, compress(norvCompressionCCITTRLE)},
        {"a.jp2",
         L"JP2",
         {.columns = 64, .rows = 64, .value = [](int32_t column, int32_t row, int32_t) { return (column * 7 + row * 5) % 3; }},
         {}},
        {"a.mrf", L"MRF", {.columns = 20, .rows = 20, .value = heights}, {}},
        {"short.mrf", L"MRF", {.columns = 20, .rows = 20, .type = rstPixelU16, .value = heights}, compress(norvCompressionJPEG)},
        {"float.mrf", L"MRF", {.columns = 20, .rows = 20, .type = rstPixelF32, .value = heights}, compress(norvCompressionJPEG)},
        {"seven.mrf", L"MRF", {.columns = 96, .rows = 96, .bands = 7, .value = even}, compress(norvCompressionJPEG)},
        {"packed.zarr", L"Zarr", {.columns = 20, .rows = 20, .value = heights}, compress(norvCompressionLZ77)},
        {"u16.nc", L"NetCDF", {.columns = 4, .rows = 1, .type = rstPixelU16, .values = {0, 65535, NAN, 3}}, {}},
        {"s16.nc", L"NetCDF", {.columns = 4, .rows = 1, .type = rstPixelS16, .values = {0, -32767, NAN, 3}}, {}},
        {"s32.nc", L"NetCDF", {.columns = 4, .rows = 1, .type = rstPixelS32, .values = {0, -2147483647, NAN, -2147483648.0}}, {}},
        {"f32.nc", L"NetCDF", {.columns = 4, .rows = 1, .type = rstPixelF32, .values = {0, 1.5, NAN, 1}}, {}},
        {"u32.nc", L"NetCDF", {.columns = 4, .rows = 1, .type = rstPixelU32, .values = {0, 4294967295, NAN, 1}}, {}},
        {"narrow.mrf",
         L"MRF",
         {.columns = 5, .rows = 300, .value = [](int32_t column, int32_t row, int32_t) { return column + row % 200; }},
         {}},
        {"large.img",
         L"IMAGINE Image",
         {.columns = 20, .rows = 20, .type = rstPixelU32, .value = [](int32_t column, int32_t, int32_t) { return 3e9 + column; }},
         {}},
        {"scene", L"COG", {.columns = 20, .rows = 20, .value = heights}, {}},
        {"packed", L"COG", {.columns = 20, .rows = 20, .value = heights},
         [](IRasterStorageDef* definition) { definition->put_CreationOptions(L"compress=lzw;predictor=yes"_bstr); }},
        {"photo", L"COG", {.columns = 20, .rows = 20, .bands = 3, .value = [](int32_t, int32_t, int32_t) { return 128; }},
         [](IRasterStorageDef* definition) { definition->put_CreationOptions(L"COMPRESS=JPEG;PHOTOMETRIC=YCBCR"_bstr); }},
    };
    for (const auto& [name, format, spec, change] : cases) {
        const TemporaryFolder folder;
        const auto raster = makeRaster(spec);
        ASSERT_EQ(save(raster.get(), folder, name, format, change), S_OK) << name;
        // Compares with the source instead of a fixed text. Among the cases are MRF files of U16
        // and F32 pixels for which JPEG is asked; these have varying values and must come back
        // unchanged too.
        EXPECT_EQ(pixels(openDataset(folder / name).get()), pixels(raster.get())) << name;
        // The cases for NetCDF use its default fill values, such as 65535, -32767 and 4294967295,
        // as real pixels next to a missing one. Gaps therefore need another mark, in a save as
        // well as in a file that is created and written step by step.
        if (std::wstring_view(format) != L"NetCDF") continue;
        EXPECT_EQ(pixels(makeFile(folder / "open.nc", spec, format).get()), pixels(raster.get())) << name;  // while it stays open
    }
}

TEST(StoredFiles, ScansKeepTheFaxThatIsAskedForWhereItHoldsAllLines) {
    // The request is the same for both widths. At 600 columns Group 3 has to be kept, and at 640
    // the file is expected in Group 4 instead.
    for (const auto& [columns, kept] : {std::pair(600, L"CCITT Group 3"), {640, L"CCITT Group 4"}}) {
        const TemporaryFolder folder;
        ASSERT_EQ(save(makeRaster({.columns = columns, .type = rstPixelU1}).get(), folder, "a.tif", L"TIFF",
                       [](IRasterStorageDef* definition) { definition->put_CompressionType(norvCompressionCCITTG3); }), S_OK);
        BString compression;
        check(openDataset(folder / "a.tif")->get_CompressionType(&compression));
        EXPECT_STREQ(compression, kept);
    }
}

// No value can mark missing pixels if compression changes all of them a little.
TEST(StoredFiles, BandsOfPhotosMayMissDifferentPixels) {
    // Gaps are squares of 5 x 5 pixels, in other places for each band. The remaining values run
    // from 20 to 159, so none of them is close to 0.
    const auto gaps = [](int32_t column, int32_t row, int32_t band) { return (column / 5 + row / 5) % 5 == band ? NAN : 20 + column; };
    const auto raster = makeRaster({.columns = 140, .rows = 90, .bands = 3, .value = gaps});
    // Looks only at which pixels are missing, since JPEG may change the values of the others.
    const auto findMissing = [](IRaster* raster) {
        std::vector<bool> missing;
        for (const double value : readPixels(raster)) missing.push_back(std::isnan(value));
        return missing;
    };
    for (const norvRasterCompressionType type : {norvCompressionJPEG, norvCompressionJPEGYCbCr}) {
        const TemporaryFolder folder;
        ASSERT_EQ(save(raster.get(), folder, "a.tif", L"TIFF", [&](IRasterStorageDef* definition) {
            definition->put_CompressionType(type);
            // Tiles of 64 divide 140 x 90 pixels into three columns and two rows, with incomplete
            // tiles at the right and the bottom. The squares of 5 cross the borders of tiles and
            // of the 8 x 8 blocks of JPEG.
            definition->put_Tiled(VARIANT_TRUE);
            definition->put_TileWidth(64);
            definition->put_TileHeight(64);
        }), S_OK);
        EXPECT_EQ(findMissing(fullRaster(openDataset(folder / "a.tif").get()).get()), findMissing(raster.get())) << type;
    }
}

// In JPEG, GDAL corrupts pixels that are written after a property, and crashes over those written after colours.
TEST(StoredFiles, PhotosKeepPixelsThatFollowAProperty) {
    GDALAllRegister();
    for (const auto& [bands, type] : {std::pair(1, norvCompressionJPEG), {2, norvCompressionJPEG}, {3, norvCompressionJPEG},
                                      {3, norvCompressionJPEGYCbCr}, {4, norvCompressionJPEG}}) {
        const TemporaryFolder folder;
        const auto photo = makePhoto(folder / "a.tif", bands, type);
        // A single value everywhere survives JPEG without change, so the pixels can be compared
        // exactly at the end.
        const auto half = makeBlock(bands, 64, 32, rstPixelU8, std::vector<double>(size_t(bands) * 64 * 32, 96));
        check(query<IRasterEdit>(fullRaster(photo.get()))->Write(makePnt(0, 0).get(), half.get()));
        check(query<IRasterKeyProperties>(photo)->SetProperty(L"SensorName"_bstr, Variant(L"camera")));
        if (bands == 1) check(query<IRasterDatasetEdit>(photo)->AlterColormap(redMap().get()));
        // The name "Alpha" on the fourth band is expected to reach the file as its colour
        // interpretation, which is checked at the end.
        if (bands == 4) check(query<IRasterKeyProperties>(photo)->SetBandProperty(L"BandName"_bstr, 3, Variant(L"Alpha")));
        openDataset(folder / "a.tif");  // lets the maker store it
        // Rows 32 to 63 follow after the properties, through the object that has been open all
        // along. Both halves have to be there afterwards.
        check(query<IRasterEdit>(fullRaster(photo.get()))->Write(makePnt(0, 32).get(), half.get()));
        check(query<IRasterDataset3>(photo)->RefreshRasterBlocks());
        EXPECT_EQ(readPixels(fullRaster(photo.get()).get()), std::vector<double>(size_t(bands) * 64 * 64, 96)) << bands;
        const GDALDatasetUniquePtr file(GDALDataset::Open((folder / "a.tif").c_str(), GDAL_OF_RASTER));
        // A colour table belongs only in the file with one band, and an alpha band only in the one
        // with four. Comparing the two truths for each case also catches either of them where it
        // does not belong.
        EXPECT_EQ(file->GetRasterBand(1)->GetColorTable() != nullptr, bands == 1);
        EXPECT_EQ(file->GetRasterBand(bands)->GetColorInterpretation() == GCI_AlphaBand, bands == 4);
    }
}

// Writes 37 of 64 rows, and gives the NoData value either before or after the pixels. In both
// orders, the rows never written and the columns with zeros must be missing.
TEST(StoredFiles, HalfWrittenPhotosLackTheRest) {
    for (const int32_t bands : {1, 3, 4})
        for (const bool isValueFirst : {true, false}) {
            const TemporaryFolder folder;
            auto photo = makePhoto(folder / "a.tif", bands);
            const auto putNoData = [&] { check(query<IRasterDatasetImpl>(photo)->AlterNoDataValue(Variant(int32_t(0)))); };
            // Edge 9 cuts through a block of JPEG, and is used where the value is known before the
            // pixels arrive. Edge 8 lies between two blocks, so the zeros there are not mixed with
            // 220 when the value comes later.
            const int32_t edge = isValueFirst ? 9 : 8, end = 37;  // JPEG mixes 8 columns and rows
            std::vector<double> values;
            // Values go row by row within each band, so i % 64 is the column in all bands.
            for (int32_t i = 0; i < bands * 64 * end; ++i) values.push_back(i % 64 < edge ? 0 : 220);
            if (isValueFirst) putNoData();
            check(query<IRasterEdit>(fullRaster(photo.get()))
                      ->Write(makePnt(0, 0).get(), makeBlock(bands, 64, end, rstPixelU8, values).get()));
            if (!isValueFirst) putNoData();
            // Ends the session, so that what is read next comes from a new one.
            photo.reset();
            const std::vector<double> stored = readPixels(fullRaster(openDataset(folder / "a.tif").get()).get());
            for (size_t i = 0; i < stored.size(); ++i) {
                // The second remainder drops the band: with 64 rows in each, i / 64 counts rows
                // through all bands, and row 64 is the first row of the second band.
                const int32_t column = int32_t(i % 64), row = int32_t(i / 64 % 64);
                ASSERT_EQ(std::isnan(stored[i]), row >= end || column < edge) << bands << isValueFirst << " " << column << " " << row;
                // Exact values are wanted only where whole squares of 16 x 16 pixels contain
                // nothing but 220. Columns 0 to 15 include the edge, and rows 32 to 47 the end at
                // row 37, so compression may blur values there.
                ASSERT_TRUE(column < 16 || row >= 32 || stored[i] == 220) << stored[i];
            }
        }
}

// Each tile has zeros for missing pixels, and is written in a session of its own.
TEST(StoredFiles, PhotosLackThePixelsOfLaterTiles) {
    for (const int32_t bands : {1, 3}) {
        const TemporaryFolder folder;
        auto photo = makePhoto(folder / "a.tif", bands);
        check(query<IRasterDatasetImpl>(photo)->AlterNoDataValue(Variant(int32_t(0))));
        std::vector<double> values;
        // The first five columns of each tile are 0, which is the NoData value, and the rest is
        // 220.
        for (int32_t i = 0; i < bands * 32 * 32; ++i) values.push_back(i % 32 < 5 ? 0 : 220);
        for (int32_t tile = 0; tile < 4; ++tile) {
            const auto block = makeBlock(bands, 32, 32, rstPixelU8, values);
            // Tiles 0 to 3 go to (0, 0), (32, 0), (0, 32) and (32, 32).
            EXPECT_EQ(query<IRasterEdit>(fullRaster(photo.get()))->Write(makePnt(tile % 2 * 32, tile / 2 * 32).get(), block.get()), S_OK);
            // Has to come before the assignment below, which would otherwise open the file while
            // the former object still holds it.
            photo.reset();
            photo = openDataset(folder / "a.tif");
        }
        const std::vector<double> stored = readPixels(fullRaster(photo.get()).get());
        // As rows are 64 wide and tiles 32, i % 32 is the column within the tile. Columns 0 to 4
        // and 32 to 36 are missing in all rows and bands, whichever session wrote them.
        for (size_t i = 0; i < stored.size(); ++i) ASSERT_EQ(std::isnan(stored[i]), i % 32 < 5) << bands << " " << i % 64 << " " << i / 64;
    }
}

// A photo has 20 as its NoData value for one session, which either writes pixels or leaves the
// file blank. Once the value is taken away, a pixel of 20 is an ordinary one, and no mask from
// before may hide it.
TEST(StoredFiles, PhotosKeepAValueThatIsNoDataNoMore) {
    const auto all = makeBlock(1, 64, 64, rstPixelU8, std::vector<double>(64 * 64, 20));
    for (const bool isBlank : {true, false}) {
        const TemporaryFolder folder;
        auto photo = makePhoto(folder / "a.tif", 1);
        check(query<IRasterDatasetImpl>(photo)->AlterNoDataValue(Variant(int32_t(20))));
        if (!isBlank) check(query<IRasterEdit>(fullRaster(photo.get()))->Write(makePnt(0, 0).get(), all.get()));
        photo.reset();
        photo = openDataset(folder / "a.tif");
        // An empty Variant removes the value. It is stored by the refresh before the pixels are
        // written again.
        check(query<IRasterProps>(bandOf(photo.get()))->put_NoDataValue(Variant()));
        check(query<IRasterDataset3>(photo)->RefreshRasterBlocks());
        check(query<IRasterEdit>(fullRaster(photo.get()))->Write(makePnt(0, 0).get(), all.get()));
        photo.reset();
        EXPECT_EQ(readPixels(fullRaster(openDataset(folder / "a.tif").get()).get()), std::vector<double>(64 * 64, 20)) << isBlank;
    }
}

// The mask is in the file before there are pixels.
TEST(StoredFiles, MasksLackALateNoDataValue) {
    const TemporaryFolder folder;
    auto photo = makePhoto(folder / "a.tif", 1, norvCompressionDeflate);
    // Stores the file while it is still blank; the pixels and the value arrive only afterwards.
    check(query<IRasterDataset3>(photo)->RefreshRasterBlocks());
    const auto block = makeBlock(1, 64, 64, rstPixelU8, std::vector<double>(64 * 64, 20));
    check(query<IRasterEdit>(fullRaster(photo.get()))->Write(makePnt(0, 0).get(), block.get()));
    check(query<IRasterDatasetImpl>(photo)->AlterNoDataValue(Variant(int32_t(20))));
    photo.reset();
    const GDALDatasetUniquePtr file(GDALDataset::Open((folder / "a.tif").c_str(), GDAL_OF_RASTER));
    // Starts as 1, so a read that changes nothing does not pass. In a mask of GDAL, 0 is a missing
    // pixel: the late value 20 has to turn all pixels into such.
    uint8_t isThere = 1;
    ASSERT_EQ(file->GetRasterBand(1)->GetMaskBand()->RasterIO(GF_Read, 0, 0, 1, 1, &isThere, 1, 1, GDT_Byte, 0, 0, nullptr), CE_None);
    EXPECT_EQ(isThere, 0);
}

TEST(StoredFiles, BandsMayMissDifferentPixels) {
    // Rows 0 to 15 contain each byte from 0 to 255 once, and row 16 repeats 0 to 15, with one gap
    // per band. No byte is left over that could mark the gap, so another way has to be found.
    const auto everyByte = [](int32_t column, int32_t row, int32_t band) {
        return row == 16 && column == band ? NAN : (column + 16 * row) % 256;
    };
    // Leaves many values unused, so that a NoData value could be chosen; the gap is in column 0 of
    // the first band, column 1 of the second, and so on.
    const auto few = [](int32_t column, int32_t, int32_t band) { return column == band ? NAN : column; };
    const struct { const char* name; const wchar_t* format; RasterSpec spec;
    } cases[] = {{"a.tif", L"TIFF", {.bands = 2, .value = few}},
                 {"b.tif", L"TIFF", {.columns = 16, .rows = 17, .bands = 2, .value = everyByte}},
                 {"c.tif", L"COG", {.bands = 3, .type = rstPixelS16, .value = few}},
                 {"a.img", L"IMAGINE Image", {.columns = 16, .rows = 17, .bands = 2, .value = everyByte}},
                 {"a.dat", L"ENVI", {.bands = 2, .type = rstPixelS32, .value = few}},
                 {"u16.tif", L"TIFF", {.bands = 2, .type = rstPixelU16, .value = few}},
                 {"a.png", L"PNG", {.bands = 3, .value = few}},
                 {"256.png", L"PNG", {.bands = 3, .noData = 256, .value = few}}};  // which no byte is
    for (const auto& [name, format, spec] : cases) {
        const TemporaryFolder folder;
        const auto raster = makeRaster(spec);
        ASSERT_EQ(save(raster.get(), folder, name, format), S_OK) << name;
        EXPECT_EQ(pixels(openDataset(folder / name).get()), pixels(raster.get())) << name;
        // The second way to write the same pixels: into a file that is created first and stays
        // open, instead of a save in one go.
        const auto file = makeFile(folder / (std::string("open") + name), spec, format);
        EXPECT_EQ(pixels(file.get()), pixels(raster.get())) << name;  // while it stays open
        // Opening another object may make the first one store what it holds. Neither of them may
        // then see other pixels than before.
        const auto other = openDataset(folder / (std::string("open") + name));
        EXPECT_EQ(pixels(other.get()), pixels(raster.get())) << name;
        EXPECT_EQ(pixels(file.get()), pixels(raster.get())) << name << " with another object on it";
    }
}

// Gaps that differ between bands must not cost the compression. The limit is the size without any:
// 3 bands of 300 x 300 bytes, 270000 in all.
TEST(StoredFiles, BandsThatMissDifferentPixelsTakeNoMoreRoom) {
    constexpr int32_t size = 300;
    const TemporaryFolder folder;
    // Values end at 199, so there are bytes left to mark missing pixels.
    const auto gaps = [](int32_t column, int32_t row, int32_t band) { return (column + row) % 5 == band ? NAN : column % 200; };
    const auto raster = makeRaster({.columns = size, .rows = size, .bands = 3, .value = gaps});
    ASSERT_EQ(save(raster.get(), folder, "a.tif", L"TIFF", [](IRasterStorageDef* definition) {
        definition->put_CompressionType(norvCompressionDeflate);
        definition->put_Tiled(VARIANT_TRUE);
    }), S_OK);
    EXPECT_LT(std::filesystem::file_size(folder / "a.tif"), 3 * size * size);
}

TEST(StoredFiles, LackWhatWasNeverWrittenInAllBands) {
    for (const auto& [name, format] : {std::pair("a.tif", L"TIFF"), {"a.img", L"IMAGINE Image"}, {"a.png", L"PNG"}})
        for (const int32_t bandsWithValue : {0, 1, 3}) {
            const TemporaryFolder folder;
            const auto fresh = create<IRasterDatasetInit>(CLSID_GdalRasterDataset);
            check(fresh->Create(nullptr, BString(String((folder / name).c_str())), BString(format), makePoint(0, 0).get(), 4, 1, 1, 1, 3,
                                rstPixelU8, nullptr, VARIANT_TRUE, nullptr));
            for (int32_t i = 0; i < bandsWithValue; ++i)
                check(query<IRasterProps>(bandOf(fresh.get(), i))->put_NoDataValue(Variant(int32_t(5))));
            // Values go band by band: 1 2, then 3 4, then 6 7. None is 5, which is the NoData
            // value in some rounds and would turn a written pixel into a gap.
            check(query<IRasterEdit>(fullRaster(fresh.get()))
                      ->Write(makePnt(0, 0).get(), makeBlock(3, 2, 1, rstPixelU8, {1, 2, 3, 4, 6, 7}).get()));
            check(query<IRasterDataset3>(fresh)->RefreshRasterBlocks());
            EXPECT_EQ(pixels(openDataset(folder / name).get()), "1 2 . . | 3 4 . . | 6 7 . .") << name << bandsWithValue;
        }
}

// GDAL fills the rest with copies of one strip, and levels with zeros. In JPEG, a mask corrupts all pixels of an MRF.
TEST(StoredFiles, HalfWrittenOnesAndTheirLevelsLackTheRest) {
    // Half of 50 rows is 25, so the level of half the size also ends between two rows, and the
    // counts below divide without remainder.
    constexpr int32_t size = 260, end = 50;
    const struct { const wchar_t *format, *compression; int32_t bands; rstPixelType type; Variant noData = {}; } cases[] = {
        {L"MRF", L"COMPRESS=JPEG", 1, rstPixelU8},
        {L"TIFF", L"COMPRESS=LERC", 1, rstPixelU8},     {L"TIFF", L"COMPRESS=LERC;INTERLEAVE=BAND", 3, rstPixelU8},
        {L"TIFF", L"COMPRESS=WEBP", 3, rstPixelU8},     {L"COG", L"COMPRESS=DEFLATE", 1, rstPixelF32},
        {L"COG", L"COMPRESS=DEFLATE", 3, rstPixelU8, 255}};
    for (const auto& [format, compression, bands, type, noData] : cases) {
        const TemporaryFolder folder;
        const auto path = folder / "a.mrf";  // which that format asks for
        const auto definition = create<IRasterStorageDef>(CLSID_RasterStorageDef);
        check(definition->put_CreationOptions(BString(compression)));
        auto file = create<IRasterDatasetInit>(CLSID_GdalRasterDataset);
        check(file->Create(nullptr, BString(String(path.c_str())), BString(format), makePoint(0, 0).get(), size, size, 1, 1, bands, type,
                           nullptr, VARIANT_TRUE, definition.get()));
        // Only the last case has a NoData value; the others have to find their own way to mark
        // what was never written.
        for (int32_t i = 0; i < bands && !noData.IsEmpty(); ++i) check(query<IRasterProps>(bandOf(file.get(), i))->put_NoDataValue(noData));
        const auto part = makeBlock(bands, size, end, type, std::vector<double>(size_t(bands * size * end), 96));
        check(query<IRasterEdit>(fullRaster(file.get()))->Write(makePnt(0, 0).get(), part.get()));
        // A single level of half the size, made while the lower 210 rows of the file are still
        // unwritten.
        check(query<IRasterPyramid3>(file)->BuildPyramid(1, rstResampleNearest));
        file.reset();
        for (const int32_t scale : {1, 2}) {
            const auto raster = fullRaster(openDataset(path).get());
            // A raster of 130 x 130 pixels over the whole extent corresponds to the level, while
            // scale 1 reads the file's own pixels.
            check(query<IRasterProps>(raster)->put_Width(size / scale));
            check(query<IRasterProps>(raster)->put_Height(size / scale));
            const std::vector<double> stored = readPixels(raster.get());
            // Several of the compressions change values a little, so anything within 9 of 96
            // counts as written.
            const auto there = std::ranges::count_if(stored, [](double value) { return std::abs(value - 96) < 9; }),
                       missing = std::ranges::count_if(stored, [](double value) { return std::isnan(value); });
            // With one band at scale 2, 260 * 50 / 4 = 3250 pixels are there and 260 * 210 / 4 =
            // 13650 are missing. Together these are all 130 * 130, so there is no room for zeros
            // or copied strips.
            EXPECT_EQ(there, bands * size * end / scale / scale) << String(compression).ToUtf8() << scale;
            EXPECT_EQ(missing, bands * size * (size - end) / scale / scale) << String(compression).ToUtf8() << scale;
        }
    }
}

// Takes a pixel away from one band while the other keeps its own there. This has to work for one
// block over both bands as well as for a write to a single band.
TEST(StoredFiles, EditsMayTakeAPixelFromOneBand) {
    for (const auto& [name, format] : {std::pair("a.tif", L"TIFF"), {"a.img", L"IMAGINE Image"}, {"a.dat", L"ENVI"}, {"a.bil", L"BIL"}}) {
        const TemporaryFolder folder;
        makeFile(folder / name, {.columns = 4, .rows = 1, .bands = 2, .values = {1, 2, 3, 4, 5, 6, 7, 8}}, format).reset();
        const auto dataset = openDataset(folder / name);
        // The block covers both bands at column 2: the first gets 9 and the second a gap.
        check(query<IRasterEdit>(fullRaster(dataset.get()))->Write(makePnt(2, 0).get(), makeBlock(2, 1, 1, rstPixelU8, {9, NAN}).get()));
        // Goes to the first band alone; the 5 at the same place in the second must stay.
        check(query<IRawPixels>(bandOf(dataset.get()))->Write(makePnt(0, 0).get(), makeBlock(1, 1, 1, rstPixelU8, {NAN}).get()));
        // The same text is expected four times: from edits in memory, after they were stored, from
        // another object, and from the first object after that one has opened the file.
        EXPECT_EQ(pixels(dataset.get()), ". 2 9 4 | 5 6 . 8") << name;
        check(query<IRasterDataset3>(dataset)->RefreshRasterBlocks());
        EXPECT_EQ(pixels(dataset.get()), ". 2 9 4 | 5 6 . 8") << name << " stored";
        EXPECT_EQ(pixels(openDataset(folder / name).get()), ". 2 9 4 | 5 6 . 8") << name << " for others";
        EXPECT_EQ(pixels(dataset.get()), ". 2 9 4 | 5 6 . 8") << name << " after others opened it";
    }
}

TEST(StoredFiles, SavesRefuseWhatAFormatCannotHold) {
    const TemporaryFolder folder;
    const struct { const char* name; const wchar_t* format; RasterSpec spec; norvRasterCompressionType compression = norvCompressionNone;
    } cases[] = {{"a.nc", L"NetCDF", {.bands = 2}},
                 {"a.zarr", L"Zarr", {.bands = 2}},
                 {"b.nc", L"NetCDF", {.type = rstPixelS8}},
                 {"a.jpg", L"JPEG", {.bands = 4}},
                 {"a.tif", L"TIFF", {.columns = 70000, .rows = 20}, norvCompressionJPEG}};
    // The cases exceed what the format can hold: too many bands, an unsuitable pixel type, or
    // 70000 columns in JPEG, whose sides end at 65535. The save has to fail instead of storing
    // less.
    for (const auto& [name, format, spec, compression] : cases) {
        const auto compress = [&](IRasterStorageDef* definition) { definition->put_CompressionType(compression); };
        EXPECT_LT(save(makeRaster(spec).get(), folder, name, format, compress), 0) << name;
    }
    // Checked once after all the cases: a save that is refused leaves neither the file nor a
    // side-car or a part of it.
    EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
}

// A save may replace the file of its own name with all that belongs to it. It must stop if a
// side-car or header it would write, or that would be read with it, belongs to another file.
TEST(StoredFiles, SavesLeaveOtherFilesAlone) {
    const TemporaryFolder folder;
    const auto small = makeRaster({.columns = 2, .rows = 1}), other = makeRaster({.columns = 1, .rows = 1, .values = {9}});
    ASSERT_EQ(save(small.get(), folder, "scene.tif", L"TIFF"), S_OK);
    // The two names differ only in case, and are two files here. Finding the file to replace must
    // not ignore the case.
    ASSERT_EQ(save(other.get(), folder, "scene.TIF", L"TIFF"), S_OK);
    EXPECT_EQ(pixels(openDataset(folder / "scene.tif").get()), "0 1");
    EXPECT_EQ(pixels(openDataset(folder / "scene.TIF").get()), "9");

    ASSERT_EQ(save(small.get(), folder, "a.bil", L"BIL"), S_OK);
    EXPECT_EQ(save(other.get(), folder, "a.dat", L"ENVI"), DATASET_E_EXISTS);  // both have a header "a.hdr"
    // Creating a file has to refuse for the same reason as saving one.
    EXPECT_THROW(makeFile(folder / "a.dat", {}, L"ENVI"), ComError);
    EXPECT_EQ(pixels(openDataset(folder / "a.bil").get()), "0 1");
    ASSERT_EQ(save(other.get(), folder, "a.bil", L"BIL"), S_OK);  // its own are replaced
    EXPECT_EQ(pixels(openDataset(folder / "a.bil").get()), "9");

    std::ofstream(folder / "roads.shp") << "shapes";
    std::ofstream(folder / "roads.prj") << "their reference";
    EXPECT_EQ(save(small.get(), folder, "roads.bil", L"BIL"), DATASET_E_EXISTS);  // it would be read with that reference
    save(makeRaster({.wkid = 2056}).get(), folder, "swiss.nc", L"NetCDF");  // GDAL has no words for this map, and may throw
    // Even the save above, whose result is left open, may not leave a file under a name of
    // unfinished work.
    for (const auto& file : std::filesystem::directory_iterator(folder.path()))
        EXPECT_EQ(file.path().string().find("unfinished"), std::string::npos) << file.path();
}

// Whoever may write into a shared folder could replace every file in it.
TEST(StoredFiles, SavesRefuseToReplaceWhatIsWriteProtected) {
    const TemporaryFolder folder;
    // In a process of its own, because it gives up its user for good and could not become root
    // again for the tests that follow.
    OtherProcess colleague([&](OtherProcess&) {
        const auto raster = makeRaster({.columns = 1, .rows = 1});
        const std::pair<const char*, const wchar_t*> files[] = {{"a.tif", L"TIFF"}, {"b.tif", L"COG"}, {"a.png", L"PNG"}};
        for (const auto& [name, format] : files) {
            check(save(makeRaster({.columns = 2, .rows = 1}).get(), folder, name, format));
            // Write-protects files that were made under the first user, before the process changes
            // to another one.
            chmod((folder / name).c_str(), 0444);
        }
        // Everybody may now add, rename and delete in the folder. The system itself would thus let
        // a new file take the place of a protected one, and only the save can refuse.
        chmod(folder.path().c_str(), 0777);
        EXPECT_TRUE(getuid() != 0 || setresuid(65534, 65534, 65534) == 0);  // root may write all
        for (const auto& [name, format] : files) {
            EXPECT_EQ(save(raster.get(), folder, name, format), STG_E_ACCESSDENIED) << name;
            EXPECT_THROW(makeFile(folder / name, {}, format), ComError) << name;
            const std::string link = std::string("link-") + name;
            std::filesystem::create_symlink(name, folder / link);
            // The link points to a protected file, but a save under the name of the link replaces
            // only the link. The pixels "0 1" below show that the file behind it was not touched.
            EXPECT_EQ(save(raster.get(), folder, link.c_str(), format), S_OK) << name;  // takes the place of the link alone
            EXPECT_EQ(pixels(openDataset(folder / name).get()), "0 1") << name;
        }
    });
    EXPECT_EQ(colleague.end(), 0);
}

TEST(StoredFiles, CopiesLeaveOtherFilesAlone) {
    const TemporaryFolder folder;
    const auto source = makeFile(folder / "a.bil", {.wkid = 32632}, L"BIL");
    // Returns the result unchecked, and releases the copy at once.
    const auto copy = [&](const wchar_t* name) {
        ComPtr<IDataset> file;
        return query<IDataset>(source)->Copy(BString(name), openFolder(folder.path()).get(), &file);
    };
    for (const char* name : {"b.hdr", "c.shp", "c.prj"}) std::ofstream(folder / name) << "of others";
    // "b.bil" would need the header "b.hdr", and "c.prj" belongs to the shapefile "c.shp". In both
    // cases the copy has to be refused before it writes anything.
    for (const wchar_t* name : {L"b.bil", L"c.bil"}) EXPECT_EQ(copy(name), DATASET_E_EXISTS);
    // The text "of others" has 9 bytes, so any other size means that the file was overwritten.
    for (const char* name : {"b.hdr", "c.prj"}) EXPECT_EQ(std::filesystem::file_size(folder / name), 9) << name;
    EXPECT_FALSE(std::filesystem::exists(folder / "b.bil"));
    // No file with this stem is there, so the same copy goes through.
    EXPECT_EQ(copy(L"d.bil"), S_OK);
}

TEST(StoredFiles, CopiesAreWhatTheirNameSays) {
    const TemporaryFolder folder;
    GDALAllRegister();
    const auto source = makeFile(folder / "a.tif");
    std::filesystem::create_directory(folder / "sub");
    // The ending decides the format: ".png" converts the TIFF, and ".tiff" keeps it. An ending
    // that belongs to no format, ".old", keeps the format of the source. A name may lead into a
    // subfolder.
    for (const auto& [name, driver] : {std::pair("b.png", "PNG"), {"b.tiff", "GTiff"}, {"b.old", "GTiff"}, {"sub/b.png", "PNG"}})
        for (const HRESULT expected : {S_OK, DATASET_E_EXISTS}) {
            ComPtr<IDataset> copy;
            EXPECT_EQ(query<IDataset>(source)->Copy(BString(String(name)), openFolder(folder.path()).get(), &copy), expected) << name;
            const GDALDatasetUniquePtr file(GDALDataset::Open((folder / name).c_str(), GDAL_OF_RASTER));
            EXPECT_STREQ(file->GetDriver()->GetDescription(), driver) << name;
        }
}

TEST(StoredFiles, CopiesOfPartsAreWhatTheirNameSays) {
    const TemporaryFolder folder;
    makeFile(folder / "a.nc", {.noData = 11, .left = 5, .wkid = 32632}, L"NetCDF").reset();
    // With this name, GDAL opens one variable within a NetCDF file. There is no separate file that
    // could be copied as it is, so a new one has to be written, even for "b.nc".
    const auto source = openDataset("NETCDF:\"" + (folder / "a.nc").string() + "\":Band1");
    for (const auto& [name, driver] : {std::pair("b.tif", "GTiff"), {"b.img", "HFA"}, {"b.png", "PNG"}, {"b.nc", "netCDF"}}) {
        ComPtr<IDataset> copy;
        ComPtr<IEnvelope> extent;
        ASSERT_EQ(query<IDataset>(source)->Copy(BString(String(name)), openFolder(folder.path()).get(), &copy), S_OK) << name;
        EXPECT_EQ(pixels(copy.get()), pixels(source.get())) << name;
        query<IGeoDataset>(copy)->get_Extent(&extent);
        // The left edge is 5 and the bottom 0, with 4 x 3 cells of size 1.
        EXPECT_EQ(extentText(extent.get()), "5 0 9 3") << name;
        const GDALDatasetUniquePtr file(GDALDataset::Open((folder / name).c_str(), GDAL_OF_RASTER));
        EXPECT_STREQ(file->GetDriver()->GetDescription(), driver) << name;
    }
}

// Data on another disk are often linked into the folder of a picture.
TEST(StoredFiles, GoWithoutWhatTheyLinkTo) {
    const TemporaryFolder folder;
    std::filesystem::create_directory(folder / "home");
    std::ofstream(folder / "home/letter") << "dear";
    // A Zarr raster is a folder, and removing it means going through its contents. That happens
    // when it is deleted, and also when a save replaces it.
    for (const bool isDeleted : {true, false}) {
        makeFile(folder / "a.zarr", {}, L"Zarr").reset();
        // Puts a link to another folder among the files of the raster. Following it while deleting
        // would empty "home".
        std::filesystem::create_directory_symlink(folder / "home", folder / "a.zarr/more");
        if (isDeleted) check(query<IDataset>(openDataset(folder / "a.zarr"))->Delete());
        else check(save(makeRaster().get(), folder, "a.zarr", L"Zarr"));
        // The link has to go with the raster, while the letter it led to stays.
        EXPECT_FALSE(std::filesystem::exists(folder / "a.zarr/more"));
        EXPECT_TRUE(std::filesystem::exists(folder / "home/letter"));
    }
}

TEST(StoredFiles, TakeNothingOfALostRaster) {
    const TemporaryFolder folder;
    // A side-car and a table of classes remain from a raster that is gone. If the new one took
    // over the value 3, its pixels would read "0 1 2 ." instead of "0 1 2 3".
    std::ofstream(folder / "a.tif.aux.xml")
        << "<PAMDataset><PAMRasterBand band='1'><NoDataValue>3</NoDataValue></PAMRasterBand></PAMDataset>";
    makeClass(folder, L"a.tif.vat");
    makeFile(folder / "a.tif", {.columns = 4, .rows = 1}).reset();
    EXPECT_EQ(pixels(openDataset(folder / "a.tif").get()), "0 1 2 3");
    EXPECT_EQ(classesOf(openDataset(folder / "a.tif").get()), "none");
}

// An archive may contain links with the names of side-cars, and of files that are about to become side-cars.
TEST(StoredFiles, WriteNothingThroughLinks) {
    const TemporaryFolder folder;
    std::ofstream(folder / "letter") << "dear";
    // Replaces the names of side-cars, and of files on their way to become one, with links to
    // "letter". Called again after a store, it puts links in place of what was just written.
    const auto link = [&](const std::string& name) {
        for (const char* ending : {".aux.xml", ".aux.xml.new", ".msk", ".xml.tmp"}) {
            std::filesystem::remove(folder / (name + ending));
            create_symlink(folder / "letter", folder / (name + ending));
        }
    };
    // A property is enough to need a side-car, and the refresh writes it at once.
    const auto store = [](const ComPtr<IRasterDataset>& dataset) {
        check(query<IRasterKeyProperties>(dataset)->SetProperty(L"SensorName"_bstr, Variant(L"eye")));
        EXPECT_EQ(query<IRasterDataset3>(dataset)->RefreshRasterBlocks(), S_OK);
    };
    for (const char* name : {"a.png", "b.img", "c.png"}) link(name);
    // Contains a missing pixel, so that marking it is tried as well, with a link waiting under the
    // name ".msk".
    store(makeFile(folder / "b.img", {.columns = 2, .rows = 1, .values = {NAN, 1}}, L"IMAGINE Image"));
    link("b.img");
    const auto edited = openDataset(folder / "b.img");
    // Exchanges the missing pixel and the other one. The session must store the gap in its new
    // place although all four names are links again.
    writePixels(edited.get(), {.columns = 2, .rows = 1, .values = {1, NAN}});
    store(edited);
    EXPECT_EQ(pixels(openDataset(folder / "b.img").get()), "1 .");

    const auto dataset = makeFile(folder / "a.png", {}, L"PNG");
    link("a.png");
    store(dataset);
    ComPtr<IName> name;
    ComPtr<IDataset> copy;
    check(query<IDataset>(dataset)->get_FullName(&name));
    // Writes the metadata of the dataset, for which "a.png.xml.tmp" is waiting as a link.
    EXPECT_EQ(query<IMetadata>(name)->Synchronize(norvMetadataSyncDefault, 0), S_OK);
    // The side-cars of the copy would get names that are links too, made for "c.png" at the start.
    EXPECT_EQ(query<IDataset>(dataset)->Copy(L"c.png"_bstr, openFolder(folder.path()).get(), &copy), S_OK);
    std::string text;
    std::ifstream(folder / "letter") >> text;
    // The stream reads the first word, which anything written through one of the links would have
    // replaced.
    EXPECT_EQ(text, "dear");
}

// Puts colours on a file that already has a property, a table of classes and pixels in place.
// Whatever the format needs to do for the colours, even writing the picture anew, must keep the
// rest.
TEST(StoredFiles, KeepTheirValuesAndAllElseWithNewColours) {
    for (const auto& [name, format] : {std::pair("a.png", L"PNG"), {"a.gif", L"GIF"}, {"a.jp2", L"JP2"}}) {
        const TemporaryFolder folder;
        const auto dataset = makeFile(folder / name, {.columns = 8, .rows = 1}, format);
        check(query<IRasterKeyProperties>(dataset)->SetProperty(L"SensorName"_bstr, Variant(L"eye")));
        check(query<IRasterDatasetEdit>(dataset)->AlterAttributeTable(makeClass(folder, L"water").get()));
        check(query<IRasterDataset3>(dataset)->RefreshRasterBlocks());
        // The pixels run from 0 to 7, so 3 to 7 have no colour of their own. They have to stay as
        // they are, not move to an entry that exists.
        check(query<IRasterDatasetEdit>(dataset)->AlterColormap(redMap().get()));  // of three colours
        check(query<IRasterDataset3>(dataset)->RefreshRasterBlocks());
        const auto again = openDataset(folder / name);
        EXPECT_EQ(pixels(again.get()), "0 1 2 3 4 5 6 7") << name;
        Variant sensor;
        EXPECT_EQ(query<IRasterKeyProperties>(again)->GetProperty(L"SensorName"_bstr, sensor.Out()), S_OK) << name;
        EXPECT_EQ(classesOf(again.get()), "water") << name;
        // GDAL has to find the colour table on its own, so it must be stored where other programs
        // look for it.
        const GDALDatasetUniquePtr file(GDALDataset::Open((folder / name).c_str(), GDAL_OF_RASTER));
        EXPECT_TRUE(file->GetRasterBand(1)->GetColorTable()) << name;
    }
}

// Two bands, 16 bits or a lossy compression keep colours out of the picture itself. They must be
// stored nevertheless, and without changing a pixel.
TEST(StoredFiles, KeepColoursThatTheirPictureHasNoPlaceFor) {
    const TemporaryFolder folder;
    const struct { const char* name; const wchar_t* format; int32_t bands; rstPixelType type; const wchar_t* options;
    } cases[] = {{"pair.jp2", L"JP2", 2, rstPixelU8, L""}, {"wide.png", L"PNG", 1, rstPixelU16, L""},
                 {"lossy.jp2", L"JP2", 1, rstPixelU8, L"QUALITY=10"}};
    for (const auto& [name, format, bands, type, options] : cases) {
        const auto definition = create<IRasterStorageDef>(CLSID_RasterStorageDef);
        definition->put_CreationOptions(BString(options));
        ComPtr<IRasterDataset> file;
        check(query<IExtendedRasterWorkspace>(openFolder(folder.path()))
                  ->CreateRasterDataset(BString(String(name)), BString(format), makePoint(0, 0).get(), 90, 70, 1, 1, bands, type, nullptr,
                                        VARIANT_TRUE, definition.get(), L""_bstr, &file));
        writePixels(file.get(), {.columns = 90, .rows = 70, .bands = bands, .type = type});
        check(query<IRasterDataset3>(file)->RefreshRasterBlocks());
        // Read after the first store instead of taken from the spec, because QUALITY=10 may change
        // values. Compressing the picture a second time for its colours could change them again.
        const std::string before = pixels(file.get());
        check(query<IRasterDatasetEdit>(file)->AlterColormap(redMap().get()));
        EXPECT_EQ(query<IRasterDataset3>(file)->RefreshRasterBlocks(), S_OK) << name;
        const auto again = openDataset(folder / name);
        ComPtr<IRasterColormap> colors;
        check(bandOf(again.get())->get_Colormap(&colors));
        EXPECT_EQ(secondColor(colors.get()), 0xFF0000FFu) << name;
        // Compares within EXPECT_TRUE, so a failure does not print the text of 6300 pixels per
        // band twice.
        EXPECT_TRUE(pixels(again.get()) == before) << name;
    }
}

// A raster keeps to its dataset, not to a path: classes put on the band after the raster was made,
// and a new name of the file, must both reach the save. A table put on the raster itself comes
// first.
TEST(StoredFiles, SavesTakeTheClassesThatTheBandHasByThen) {
    const TemporaryFolder folder;
    const auto dataset = makeFile(folder / "old.tif");
    const auto raster = fullRaster(dataset.get());
    check(query<IRasterDatasetEdit>(dataset)->AlterAttributeTable(makeClass(folder, L"water").get()));
    EXPECT_EQ(classesOf(dataset.get()), "water");
    check(query<IDataset>(dataset)->Rename(L"new.tif"_bstr));
    // Another file takes over the former name, with classes of its own. If the save looked up the
    // old path, it would find "wood" instead of "water".
    check(query<IRasterDatasetEdit>(makeFile(folder / "old.tif"))->AlterAttributeTable(makeClass(folder, L"wood").get()));
    const auto expectClass = [&](const char* expected) {
        for (const auto& [name, format] : {std::pair("a.tif", L"TIFF"), {"b.tif", L"COG"}, {"a.img", L"IMAGINE Image"}}) {
            ASSERT_EQ(save(raster.get(), folder, name, format), S_OK) << name;
            EXPECT_EQ(classesOf(openDataset(folder / name).get()), expected) << name;
        }
    };
    expectClass("water");
    // The band still has "water"; the raster's own table has to win over it.
    check(query<IRaster2>(raster)->putref_AttributeTable(makeClass(folder, L"rock").get()));
    expectClass("rock");
}

TEST(StoredFiles, SavesTakeTheColoursPutOnTheRaster) {
    const TemporaryFolder folder;
    const auto raster = makeRaster();
    // The colours are set only on the raster, and its dataset does not get them. The save has to
    // take them from there.
    check(query<IRaster2>(raster)->putref_Colormap(redMap().get()));
    ASSERT_EQ(save(raster.get(), folder, "a.tif", L"TIFF"), S_OK);
    ComPtr<IRasterColormap> colormap;
    bandOf(openDataset(folder / "a.tif").get())->get_Colormap(&colormap);
    EXPECT_EQ(secondColor(colormap.get()), 0xFF0000FFu);
}

// Somebody who opens the file while it is being replaced must find the old or the new one.
// Removing the old one before the new one is in place would leave a gap, which the watcher looks
// for.
TEST(StoredFiles, ThereIsAlwaysOneWhileSavesReplaceIt) {
    for (const auto& [name, format] : {std::pair("a.tif", L"TIFF"), {"a.png", L"PNG"}, {"a.zarr", L"Zarr"}}) {
        const TemporaryFolder folder;
        const auto raster = makeRaster();
        ASSERT_EQ(save(raster.get(), folder, name, format), S_OK) << name;
        std::atomic<bool> done = false;
        std::atomic<int> missed = 0;
        // Asks for the path without pause, and counts how often it is not there.
        std::thread watcher([&] { while (!done) missed += access((folder / name).c_str(), F_OK) != 0; });
        HRESULT result = S_OK;
        // Stops at the first failure, but keeps the result for later. Leaving the test here would
        // destroy a thread that was not joined, which ends the program.
        for (int i = 0; i < 30 && result == S_OK; ++i) result = save(raster.get(), folder, name, format);
        done = true;
        watcher.join();
        EXPECT_EQ(result, S_OK) << name;
        EXPECT_EQ(missed, 0) << name;
        // Also after thirty replacements, the last file is complete.
        EXPECT_EQ(pixels(openDataset(folder / name).get()), pixels(raster.get())) << name;
    }
}

// Otherwise, a save that is killed leaves the pyramid of other pixels.
TEST(StoredFiles, NeverStandBesideThePyramidOfTheOneThatTheyReplace) {
    using Stamp = std::pair<ino_t, long>;
    const TemporaryFolder folder;
    const auto raster = makeRaster({.columns = 300, .rows = 300});
    // The inode and the nanoseconds of the last change tell one file from the next under the same
    // name. A file that is not there gives the empty stamp.
    const auto stampOf = [&](const char* name) {
        struct stat status{};
        return stat((folder / name).c_str(), &status) == 0 ? Stamp(status.st_ino, status.st_mtim.tv_nsec) : Stamp();
    };
    std::atomic<bool> done = false;
    // Needs no atomic: only the watcher changes it, and it is read after the join.
    int mixed = 0;
    std::thread watcher([&] {
        std::map<Stamp, Stamp> rasters;  // by pyramid
        while (!done) {
            // Reads the raster before and after the pyramid. Only if both stamps agree do the
            // three belong to one moment; otherwise a replacement came in between, and the round
            // is skipped.
            const Stamp before = stampOf("a.png"), pyramid = stampOf("a.png.ovr"), after = stampOf("a.png");
            // Remembers the raster beside which a pyramid was first seen. If the same pyramid is
            // found later beside another raster, try_emplace returns the former entry, and the
            // comparison counts it as mixed.
            if (before == after && pyramid != Stamp()) mixed += rasters.try_emplace(pyramid, after).first->second != after;
        }
    });
    for (int i = 0; i < 30; ++i) EXPECT_EQ(save(raster.get(), folder, "a.png", L"PNG"), S_OK);
    done = true;
    watcher.join();
    EXPECT_EQ(mixed, 0);
}

// After an edit, the level has to be computed again with the method it was built with. Stripes of
// 0 and 100 tell the methods apart: the average is 50, which picking the nearest pixel never
// gives.
TEST(StoredFiles, PyramidsFollowEditsByTheirOwnMethod) {
    const TemporaryFolder folder;
    const auto stripes = [](int32_t column, int32_t, int32_t) { return column % 2 ? 100 : 0; };
    makeFile(folder / "a.tif", {.columns = 64, .rows = 64, .value = stripes}).reset();
    check(query<IRasterPyramid3>(openDataset(folder / "a.tif"))->BuildPyramid(1, rstResampleAverage));
    const auto dataset = openDataset(folder / "a.tif");
    rstResamplingTypes method = rstResampleNearest;
    // The method is known to a dataset that did not build the pyramid, so it has to come from the
    // file.
    query<IRasterPyramid3>(dataset)->get_PyramidResamplingMethod(&method);
    EXPECT_EQ(method, rstResampleAverage);
    const auto raster = fullRaster(dataset.get());
    const auto edit = query<ITransactionalRasterEdit>(raster);
    // Edits in a transaction reach the file, and then its pyramid, only with the commit.
    edit->Enable(1);
    edit->Begin();
    check(edit->SetPixelValue(0, 0, Variant(200)));
    edit->End();
    ASSERT_EQ(edit->Commit(), S_OK);
    const auto coarse = fullRaster(dataset.get());
    // Half the size of the raster, so the pixels correspond to the level.
    query<IRasterProps>(coarse)->put_Width(32);
    query<IRasterProps>(coarse)->put_Height(32);
    // The first square of 2 x 2 pixels is now 200, 100, 0, 100, with the average 100. Its
    // neighbours are unchanged at (0 + 100 + 0 + 100) / 4 = 50.
    EXPECT_EQ(pixels(coarse.get(), 0, 0, 3, 1), "100 50 50");
}

// Statistics describe certain pixels. After a write to even one of them, no reader may find the
// former ones, and measuring again must bring them back.
TEST(StoredFiles, StatisticsGoWithThePixelsTheyWereOf) {
    for (const auto& [name, format] : {std::pair("a.tif", L"TIFF"), {"a.img", L"IMAGINE Image"}}) {
        const TemporaryFolder folder;
        check(query<IDatasetStatistics>(makeFile(folder / name, {}, format))->ComputeStatistics(0));
        // Opens the file anew for each question, so the answer comes from what is stored and not
        // from an object that did the work.
        const auto known = [&] {
            VARIANT_BOOL has = VARIANT_FALSE;
            bandOf(openDataset(folder / name).get())->HasStatistics(&has);
            return has != VARIANT_FALSE;
        };
        EXPECT_TRUE(known()) << name;
        // The temporary dataset ends with this statement, and the pixel has to be stored by then.
        check(query<IRawPixels>(bandOf(openDataset(folder / name).get()))
                  ->Write(makePnt(0, 0).get(), makeBlock(1, 1, 1, rstPixelU8, {99}).get()));
        EXPECT_FALSE(known()) << name;
        check(query<IDatasetStatistics>(openDataset(folder / name))->ComputeStatistics(0));
        EXPECT_TRUE(known()) << name;
    }
}

TEST(StoredFiles, MetadataCanBeWrittenAgain) {
    const TemporaryFolder folder;
    const auto dataset = makeFile(folder / "a.tif");
    ComPtr<IName> name;
    ComPtr<IPropertySet> document;
    check(query<IDataset>(dataset)->get_FullName(&name));
    const auto metadata = query<IMetadata>(name);
    // The second round reads the document that the first one wrote, and writes it back through the
    // same object. The later title has to take the place of the earlier one.
    for (const wchar_t* title : {L"first", L"second"}) {
        check(metadata->get_Metadata(&document));
        check(document->SetProperty(L"title"_bstr, Variant(title)));
        EXPECT_EQ(metadata->put_Metadata(document.get()), S_OK);
    }
    Variant title;
    check(metadata->get_Metadata(&document));
    check(document->GetProperty(L"title"_bstr, title.Out()));
    EXPECT_EQ(title.Text(), L"second");
}

// An object may outlive the file it was opened on. Once another program has put a new raster under
// the same path, the old object must report failure instead of reading, renaming or deleting a
// file that is not its own.
TEST(StoredFiles, TellThatAnotherProgramReplacedThem) {
    const TemporaryFolder folder;
    makeFile(folder / "a.tif", {.columns = 2, .rows = 2, .value = [](int32_t, int32_t, int32_t) { return 1; }}).reset();
    const auto old = openDataset(folder / "a.tif");
    EXPECT_EQ(pixels(old.get()), "1 1 / 1 1");
    makeFile(folder / "b.tif", {.columns = 3, .rows = 1, .value = [](int32_t, int32_t, int32_t) { return 2; }}).reset();
    // Renaming replaces the entry in the folder in one step. Whoever has the old file open still
    // holds the old one, so the path has to be compared with it.
    std::filesystem::rename(folder / "b.tif", folder / "a.tif");
    check(query<IRasterDataset3>(old)->RefreshRasterBlocks());
    // Has the old size of 2 x 2, while the file under this path is now 3 x 1.
    const auto block = makeBlock(2, 2, 1, rstPixelU8, {0, 0, 0, 0});
    EXPECT_LT(query<IRawPixels>(bandOf(old.get()))->Read(makePnt(0, 0).get(), block.get()), 0);
    EXPECT_EQ(query<IDataset>(old)->Rename(L"b.tif"_bstr), STG_E_ACCESSDENIED);
    EXPECT_EQ(query<IDataset>(old)->Delete(), STG_E_ACCESSDENIED);
    // Neither the refused Rename nor Delete has touched the new file.
    EXPECT_EQ(pixels(openDataset(folder / "a.tif").get()), "2 2 2");
}

TEST(StoredFiles, OfOtherProgramsStayInTheirPlace) {
    for (const bool isTemporary : {false, true}) {
        const TemporaryFolder folder;
        const auto path = folder / "a.tif";
        auto own = create<IRasterDatasetInit>(CLSID_GdalRasterDataset);
        // With VARIANT_FALSE the raster is a temporary one, which is not meant to stay when its
        // object ends.
        check(own->Create(nullptr, BString(String(path.c_str())), L"TIFF"_bstr, makePoint(0, 0).get(), 2, 1, 1, 1, 1, rstPixelU8, nullptr,
                          isTemporary ? VARIANT_FALSE : VARIANT_TRUE, nullptr));
        ComPtr<IRasterDataset3> dataset = query<IRasterDataset3>(own);
        check(dataset->RefreshRasterBlocks());
        writePixels(dataset.get(), {.columns = 2, .rows = 1});
        makeFile(folder / "b.tif", {.columns = 1, .rows = 1, .values = {7}}).reset();
        // Happens while the object still holds edits, and in the second round while it still
        // considers the path its own to clean up.
        std::filesystem::rename(folder / "b.tif", path);
        // The refresh is only called on the permanent raster. For the temporary one, the releases
        // below are what is tested.
        EXPECT_TRUE(isTemporary || dataset->RefreshRasterBlocks() == STG_E_WRITEFAULT);  // the edits are lost
        // Both pointers refer to the same object, which ends when the second is released. Neither
        // late edits nor the removal of a temporary file may then hit the other raster.
        dataset.reset();
        own.reset();
        EXPECT_EQ(pixels(openDataset(path).get()), "7");
    }
}

TEST(StoredFiles, AreOpenInAnyNumber) {
    // Only a run in which this returns false goes on with the test.
    if (runsWithFewFiles(128)) return;
    const TemporaryFolder folder;
    GDALAllRegister();
    makeFile(folder / "a.tif", {.columns = 2, .rows = 2}).reset();
    {
        // Opened read only, so GDAL puts the mask and the overviews into files of their own,
        // ".msk" and ".ovr", which are copied below.
        const GDALDatasetUniquePtr plain(GDALDataset::Open((folder / "a.tif").c_str()));
        const int factor = 2;
        ASSERT_EQ(plain->CreateMaskBand(GMF_PER_DATASET), CE_None);
        // A mask of zeros makes all pixels missing. Reading only gaps at the end proves that the
        // mask of each raster was opened, and not just its pixels.
        ASSERT_EQ(plain->GetRasterBand(1)->GetMaskBand()->Fill(0), CE_None);
        ASSERT_EQ(plain->BuildOverviews("NEAREST", 1, &factor, 0, nullptr, nullptr, nullptr), CE_None);
    }
    std::vector<ComPtr<IRasterDataset>> open;
    // 100 rasters of three files each are 300 files, more than the 128 named above. The datasets
    // stay open, so not all of their files can be.
    for (int i = 0; i < 100; ++i) {
        const auto path = folder / (std::to_string(i) + ".tif");
        for (const char* part : {"", ".msk", ".ovr"})
            std::filesystem::copy_file((folder / "a.tif").string() + part, path.string() + part);
        open.push_back(openDataset(path));
    }
    for (const auto& dataset : open) ASSERT_EQ(pixels(dataset.get()), ". . / . .");
}

// A pyramid that is already inside a TIFF has to be built again in that place. A second one beside
// it in ".ovr" would leave two that may differ.
TEST(StoredFiles, BuildThePyramidInsideThemAnew) {
    const TemporaryFolder folder;
    GDALAllRegister();
    makeFile(folder / "a.tif", {.columns = 300, .rows = 300}).reset();
    const int factor = 2;
    // Opened for update, so that GDAL puts the overviews into the TIFF itself.
    GDALDataset* plain = GDALDataset::FromHandle(GDALOpen((folder / "a.tif").c_str(), GA_Update));
    ASSERT_EQ(plain->BuildOverviews("NEAREST", 1, &factor, 0, nullptr, nullptr, nullptr), CE_None);
    GDALClose(plain);
    const auto pyramid = query<IRasterPyramid4>(openDataset(folder / "a.tif"));
    VARIANT_BOOL present = VARIANT_FALSE;
    EXPECT_EQ(pyramid->Create(), S_OK);
    EXPECT_EQ(pyramid->get_Present(&present), S_OK);
    EXPECT_TRUE(present);
    // Together with `present`, this shows that the new pyramid is inside the file.
    EXPECT_FALSE(std::filesystem::exists(folder / "a.tif.ovr"));
    EXPECT_EQ(pyramid->DeletePyramid(), S_OK);
    pyramid->get_Present(&present);
    // Nothing is left after deleting: the part inside the TIFF has to go as well, not just a file
    // beside it.
    EXPECT_FALSE(present);
}

TEST(StoredFiles, LoseWhatAKilledSaveLeft) {
    const TemporaryFolder folder;
    const struct { const char* name; int days; bool isKept;
    } cases[] = {{"~4194303.a.png", 0, false},  // no process has this number
                 {"~4194303-10000.a.png", 0, true},  // may still run in another container
                 {"~4194302-10000.a.png", 2, false},
                 {"~mine.a.png", 2, true}};
    for (const auto& [name, days, isKept] : cases) {
        std::ofstream(folder / name) << "cut";
        // Sets the age by hand. The two names with a second number differ in it: the one from now
        // is kept, and the one of two days ago is removed. A name without any number is not from a
        // save, and is kept however old it is.
        last_write_time(folder / name, std::filesystem::file_time_type::clock::now() - std::chrono::hours(24 * days));
    }
    // A save clears the folder as part of its work, of remains that carry the name it writes.
    ASSERT_EQ(save(makeRaster({}).get(), folder, "a.png", L"PNG"), S_OK);
    for (const auto& [name, days, isKept] : cases) EXPECT_EQ(std::filesystem::exists(folder / name), isKept) << name;
}

// Pixels of a packed raster are small integers, and their meaning is pixel * scale + offset in
// some unit. With 0.01 and 250, a pixel of 100 means 251 K. Formats, copies and functions that
// keep the pixels have to keep this too.
TEST(StoredFiles, PackedValuesKeepTheirMeaning) {
    const TemporaryFolder folder;
    GDALAllRegister();
    // Gives the scale 1, the offset 0 and no unit where a property is not there, which is how
    // plain values are read. A raster without packing therefore equals `none`.
    const auto packingOf = [](IUnknown* raster) {
        Variant scale, offset, units;
        const auto properties = query<IRasterKeyProperties>(raster);
        properties->GetBandProperty(L"Scale"_bstr, 0, scale.Out());
        properties->GetBandProperty(L"Offset"_bstr, 0, offset.Out());
        properties->GetBandProperty(L"units"_bstr, 0, units.Out());
        return std::tuple(scale.IsNumeric() ? double(scale) : 1, offset.IsNumeric() ? double(offset) : 0,
                          std::wstring(units.IsText() ? units.Text() : L""));
    };
    const std::tuple wanted(0.01, 250.0, std::wstring(L"K")), none(1.0, 0.0, std::wstring());
    makeFile(folder / "plain.tif", {.type = rstPixelS16}).reset();
    {
        // Set by GDAL alone, as another program would do it. The scope closes the dataset, so that
        // the file is complete before it is read.
        const GDALDatasetUniquePtr plain(GDALDataset::Open((folder / "plain.tif").c_str(), GDAL_OF_UPDATE | GDAL_OF_RASTER));
        plain->GetRasterBand(1)->SetScale(0.01);
        plain->GetRasterBand(1)->SetOffset(250);
        plain->GetRasterBand(1)->SetUnitType("K");
    }
    {
        // Two variables on the same grid and the same two times: "heat" is packed like the plain
        // file, while "rain" has only a unit. The packing thus belongs to the slice, not to the
        // file.
        const GDALDatasetUniquePtr cube(
            GetGDALDriverManager()->GetDriverByName("netCDF")->CreateMultiDimensional((folder / "cube.nc").c_str(), nullptr, nullptr));
        const auto root = cube->GetRootGroup();
        const std::vector<std::shared_ptr<GDALDimension>> axes{root->CreateDimension("time", "", "", 2, nullptr),
                                                               root->CreateDimension("y", GDAL_DIM_TYPE_HORIZONTAL_Y, "", 3, nullptr),
                                                               root->CreateDimension("x", GDAL_DIM_TYPE_HORIZONTAL_X, "", 4, nullptr)};
        const auto array = root->CreateMDArray("heat", axes, GDALExtendedDataType::Create(GDT_Int16), nullptr);
        array->SetScale(0.01);
        array->SetOffset(250);
        array->SetUnit("K");
        root->CreateMDArray("rain", axes, GDALExtendedDataType::Create(GDT_Int16), nullptr)->SetUnit("mm");
    }
    for (const char* source : {"plain.tif", "cube.nc"}) {
        // For the cube, the raster shows the first slice, which is one of "heat"; hence the same
        // packing is wanted from both sources.
        const auto raster = fullRaster(openDataset(folder / source).get());
        EXPECT_EQ(packingOf(raster.get()), wanted) << source;
        for (const auto& [name, format] : {std::pair("a.tif", L"TIFF"), {"b.tif", L"COG"}, {"a.img", L"IMAGINE Image"}, {"a.dat", L"ENVI"},
                                           {"b.bil", L"BIL"}, {"a.mrf", L"MRF"}, {"a.nc", L"NetCDF"}, {"a.zarr", L"Zarr"}}) {
            ASSERT_EQ(save(raster.get(), folder, name, format), S_OK) << name;
            EXPECT_EQ(packingOf(openDataset(folder / name).get()), wanted) << name << " of " << source;
            const GDALDatasetUniquePtr saved(GDALDataset::Open((folder / name).c_str(), GDAL_OF_RASTER));
            // Asks GDAL for the offset as well, so that other programs find it and not just this
            // library.
            EXPECT_EQ(saved->GetRasterBand(1)->GetOffset(), 250) << name << " of " << source;
            if (format == L"TIFF"sv || format == L"NetCDF"sv) { EXPECT_STREQ(saved->GetRasterBand(1)->GetUnitType(), "K") << name; }
        }
    }
    const auto memory = makeDataset({.type = rstPixelS16});
    // Copying into a raster in memory has to take the packing along with the pixels.
    check(query<IRasterDatasetImpl>(openDataset(folder / "plain.tif"))->CopyRasterDataset(memory.get()));
    EXPECT_EQ(packingOf(memory.get()), wanted);
    // Identity passes pixels on, so their scale, offset and unit still hold. Stretch computes new
    // values, for which the old packing would be wrong.
    for (const auto& [function, expected] : {std::pair(CLSID_IdentityFunction, wanted), {CLSID_StretchFunction, none}}) {
        ComPtr<IFunctionRasterDataset> computed;
        check(CreateFunctionDataset(function, openDataset(folder / "plain.tif").get(), nullptr, &computed));
        EXPECT_EQ(packingOf(computed.get()), expected);
    }
    {
        ComPtr<IFunctionRasterDataset> computed;
        ComPtr<IMultidimensionalDefinition> rain;
        check(CreateFunctionDataset(CLSID_IdentityFunction, fullRaster(openDataset(folder / "cube.nc").get()).get(), nullptr, &computed));
        const auto shown = query<IMultidimensionalRaster2>(fullRaster(computed.get()));
        EXPECT_EQ(packingOf(shown.get()), wanted);
        // Slices count through the variables: 0 and 1 are the two times of "heat", so 2 is the
        // first of "rain".
        check(shown->get_Slice(2, &rain));
        check(shown->putref_MultidimensionalDefinition(rain.get()));
        // The packing has to follow the slice that is shown, even through a function. Nothing of
        // the scale and offset of "heat" may remain.
        EXPECT_EQ(packingOf(shown.get()), std::tuple(1.0, 0.0, std::wstring(L"mm")));
    }
    {
        const auto opened = openDataset(folder / "plain.tif");
        // A unit set by the user has to win over the "K" that is in the file.
        check(query<IRasterKeyProperties>(opened)->SetBandProperty(L"units"_bstr, 0, Variant(L"C")));
        check(query<IRasterDataset3>(opened)->RefreshRasterBlocks());
    }
    EXPECT_EQ(std::get<2>(packingOf(openDataset(folder / "plain.tif").get())), L"C");
    // Files from the loop above, whose unit is in the format itself. Removing the property must
    // hold in the next session too, where the stored unit could come back.
    for (const char* name : {"a.tif", "a.nc"}) {
        {
            const auto opened = openDataset(folder / name);
            check(query<IRasterKeyProperties>(opened)->RemoveBandProperty(L"units"_bstr, 0));
            check(query<IRasterDataset3>(opened)->RefreshRasterBlocks());
        }
        Variant units;
        // S_FALSE says that there is no such property, which differs from an empty text.
        EXPECT_EQ(query<IRasterKeyProperties>(openDataset(folder / name))->GetBandProperty(L"units"_bstr, 0, units.Out()), S_FALSE) << name;
    }
}

TEST(StoredFiles, KnowTheTableThatWasWrittenForThem) {
    const TemporaryFolder folder;
    makeFile(folder / "a.tif").reset();
    // Opened before the table is written. The same object has to find the new table below, without
    // being opened again.
    const auto dataset = openDataset(folder / "a.tif");
    const auto table = makeTable(memoryWorkspace().get(), L"written", {{L"Value", norvFieldInteger}, {L"Count", norvFieldDouble}},
                                 {{Variant(int32_t(7)), Variant(5.0)}});
    ComPtr<ICursor> source;
    ComPtr<ITable> known;
    check(table->Search(nullptr, VARIANT_TRUE, &source));
    // Takes the rows from a cursor, so the table in memory and the one stored for the raster are
    // two different ones.
    ASSERT_EQ(CopyVAT(source.get(), dataset.get()), S_OK);
    ASSERT_EQ(bandOf(dataset.get())->get_AttributeTable(&known), S_OK);
    ASSERT_TRUE(known);
    EXPECT_EQ(rows(known.get(), {L"Value"}), "7");
}

// Both compute statistics and set a property again and again; each side-car is complete, and contains what either of them has set.
TEST(StoredFiles, AreMeasuredByTwoProcessesAtATime) {
    const TemporaryFolder folder;
    const auto measure = [&](const wchar_t* property) {
        for (int i = 0; i < 40; ++i) {
            const auto dataset = openDataset(folder / "a.png");
            check(query<IDatasetStatistics>(dataset)->ComputeStatistics(0));
            check(query<IRasterDataset3>(dataset)->RefreshRasterBlocks());
            ComPtr<ISpatialReference> reference;
            int32_t code = 0;
            query<IGeoDataset>(dataset)->get_SpatialReference(&reference);
            reference->get_FactoryCode(&code);
            // A PNG has its spatial reference in the side-car. If either process ever found it cut
            // off, or replaced it without the content of the other, the code would be missing in
            // some round.
            ASSERT_EQ(code, 32632) << i << ' ' << String(property).ToUtf8();
        }
    };
    OtherProcess other([&](OtherProcess& parent) {
        makeFile(folder / "a.png", {.wkid = 32632}, L"PNG").reset();
        // Tells only after the file is complete, as the first process waits for this before it
        // opens the path. From here on both measure at the same time.
        parent.tell();
        measure(L"other");
    });
    other.await();
    measure(L"own");
    EXPECT_EQ(other.end(), 0);
}

static void writeWhenTold(OtherProcess& parent, const std::filesystem::path& path) {  // 99 into the first pixel
    // The tests start this process before they make the file, so the path may not be opened until
    // they tell.
    parent.await();
    const auto raster = fullRaster(openDataset(path).get());
    check(query<IRasterEdit>(raster)->Write(makePnt(0, 0).get(), makeBlock(1, 1, 1, rstPixelU8, {99}).get()));
    // Stores the pixel before the process ends, which is when the test goes on.
    check(query<IRasterEdit>(raster)->Refresh());
}

TEST(StoredFiles, LeaveOutWhatWasMeasuredBeforeAnotherProcessWroteThem) {
    const TemporaryFolder folder;
    OtherProcess writer([&](OtherProcess& parent) { writeWhenTold(parent, folder / "a.tif"); });
    makeFile(folder / "a.tif").reset();
    auto dataset = openDataset(folder / "a.tif");
    int64_t state = 0;
    // Stands for the pixels as they are now. Whoever measures takes it first and hands it back
    // with the result, so that a change in between can be noticed.
    check(need<IRasterBandStatisticsStore>(bandOf(dataset.get()))->get_PixelState(&state));
    writer.tell();
    EXPECT_EQ(writer.end(), 0);
    // The object was open during the foreign write, and has to learn of it here.
    check(query<IRasterDataset3>(dataset)->RefreshRasterBlocks());
    const auto statistics = create<IRasterStatistics>(CLSID_RasterStatistics);
    // The state is from before the write, so these statistics are of pixels that are gone. The
    // call succeeds, yet nothing may be stored.
    check(need<IRasterBandStatisticsStore>(bandOf(dataset.get()))->PutStatistics(state, statistics.get(), nullptr));
    dataset.reset();
    EXPECT_FALSE(HasStatistics(bandOf(openDataset(folder / "a.tif").get()).get()));
}

TEST(StoredFiles, ShowWhoeverOpensThemWhatAnotherProcessWrote) {
    const TemporaryFolder folder;
    OtherProcess writer([&](OtherProcess& parent) { writeWhenTold(parent, folder / "a.tif"); });
    makeFile(folder / "a.tif", {.columns = 3, .rows = 1, .values = {1, 2, 3}}).reset();
    // Stays open until the end. The library may not answer the next opening from what this object
    // has already read.
    const auto held = openDataset(folder / "a.tif");
    EXPECT_EQ(pixels(held.get()), "1 2 3");
    writer.tell();
    EXPECT_EQ(writer.end(), 0);
    // Opening has to look at the file itself: 99 is from the other process, while 2 and 3 were
    // there before.
    EXPECT_EQ(pixels(openDataset(folder / "a.tif").get()), "99 2 3");
}

// The limit on the size of files simulates a full disk.
TEST(StoredFiles, LeaveNothingUnfinishedOnAFullDisk) {
    rlimit old;
    getrlimit(RLIMIT_FSIZE, &old);
    const auto previous = std::signal(SIGXFSZ, SIG_IGN);
    const auto raster = makeRaster({.columns = 300, .rows = 300, .type = rstPixelU8});
    for (const auto& [name, format] : {std::pair("a.tif", L"TIFF"), {"b.tif", L"COG"}, {"a.img", L"IMAGINE Image"}, {"a.ntf", L"NITF"},
                                       {"a.bil", L"BIL"}, {"a.dat", L"ENVI"}, {"a.png", L"PNG"}, {"a.nc", L"NetCDF"}, {"a.zarr", L"Zarr"}})
        for (const rlim_t room : {10, 300}) {
            const TemporaryFolder folder;
            const rlimit full{room, old.rlim_max};
            // Holds only during the save, so neither making the folder nor reporting a failure is
            // affected. With 10 bytes hardly anything can be written, and with 300 some formats
            // get further before they fail.
            setrlimit(RLIMIT_FSIZE, &full);
            const HRESULT result = save(raster.get(), folder, name, format);
            setrlimit(RLIMIT_FSIZE, &old);
            // `check` turns the result into an exception, whose text has to name the file that did
            // not fit. The limit is lifted by then, so the reason must have been kept from the
            // save itself.
            EXPECT_THAT([&] { check(result); }, testing::ThrowsMessage<CallFailed>(testing::HasSubstr(folder / name))) << room;
            // Also covers headers, side-cars and the folder of a Zarr raster.
            EXPECT_TRUE(std::filesystem::is_empty(folder.path())) << name << ' ' << room;
        }
    std::signal(SIGXFSZ, previous);
}

// No file may grow beyond it, whatever free space the disk reports: as under a quota.
struct LargestFile {
    // `previous` is initialised before this body runs, so SIGXFSZ is already ignored when the
    // limit begins to hold. Only the soft limit changes, which the destructor may raise again.
    explicit LargestFile(rlim_t bytes) {
        getrlimit(RLIMIT_FSIZE, &old);
        const rlimit limit{bytes, old.rlim_max};
        setrlimit(RLIMIT_FSIZE, &limit);
    }
    // Lifts the limit first and restores the signal after it; in the other order, a write in
    // between could end the process.
    ~LargestFile() {
        setrlimit(RLIMIT_FSIZE, &old);
        std::signal(SIGXFSZ, previous);
    }
    rlimit old;
    // std::signal returns the handler that was there before, which the destructor puts back.
    void (*const previous)(int) = std::signal(SIGXFSZ, SIG_IGN);
};

// Mixes column and row by multiplications that wrap around at 32 bits, and keeps the top 8 bits: a
// number from 0 to 255. Neighbours have little in common, so the pixels hardly compress. The same
// place always gives the same value.
static double noiseAt(int32_t column, int32_t row, int32_t) {
    const uint32_t mixed = (uint32_t(column) * 2654435761u ^ uint32_t(row) * 2246822519u) * 3266489917u;
    return (mixed ^ mixed >> 15) * 668265263u >> 24;
}

// Saves a TIFF with Deflate and the given number of pyramid levels, always as "a.tif", which the
// tests below rely on.
static HRESULT savePacked(IRaster* raster, const TemporaryFolder& folder, int32_t levels) {
    return save(raster, folder, "a.tif", L"TIFF", [&](IRasterStorageDef* definition) {
        definition->put_CompressionType(norvCompressionDeflate);
        definition->put_PyramidLevel(levels);
    });
}

// The directory of a packed TIFF comes last. GDAL looks for it, and finds pixels.
TEST(StoredFiles, AreWholeOrGoneWhenTheirEndDoesNotFit) {
    const auto raster = makeRaster({.columns = 400, .rows = 400, .value = noiseAt});
    const auto countLevels = [](const TemporaryFolder& folder) {
        // The dataset lives until the end of this expression, long enough for the count to be
        // read.
        return GDALDatasetUniquePtr(GDALDataset::Open((folder / "a.tif").c_str()))->GetRasterBand(1)->GetOverviewCount();
    };
    for (const int32_t levels : {0, 2}) {
        // A first save without a limit shows how large the whole file is. The limits below are set
        // a little under this size, so that just the end is cut off.
        const TemporaryFolder roomy;
        check(savePacked(raster.get(), roomy, levels));
        EXPECT_EQ(countLevels(roomy), levels);
        const auto size = std::filesystem::file_size(roomy / "a.tif");
        // 32 limits, from 256 to 8192 bytes too small, so that the file breaks off at different
        // places near its end.
        for (rlim_t lacking = 256; lacking <= 8192; lacking += 256) {
            const TemporaryFolder folder;
            // The inner function ends the limit before the folder is looked at, and hands out only
            // the result.
            const HRESULT saved = [&] {
                const LargestFile limit(size - lacking);
                return savePacked(raster.get(), folder, levels);
            }();
            if (levels) EXPECT_TRUE(saved == S_OK && countLevels(folder) == 0) << lacking;  // the raster is whole without them
            else EXPECT_TRUE(saved == STG_E_MEDIUMFULL && std::filesystem::is_empty(folder.path())) << lacking;
        }
    }
}

// An edit that does not fit must not damage the raster that was there. It has to fail as a whole,
// and the former pixels have to be readable afterwards.
TEST(StoredFiles, StayAsTheyWereWhenAQuotaEndsAnEdit) {
    const TemporaryFolder folder;
    const auto raster = makeRaster({.columns = 400, .rows = 400, .value = [](int32_t, int32_t, int32_t) { return 7; }});
    check(savePacked(raster.get(), folder, 0));
    {
        // A raster of nothing but 7 packs very small. The noise for its 160000 pixels hardly packs
        // at all, so 10000 more bytes cannot hold it.
        const LargestFile limit(std::filesystem::file_size(folder / "a.tif") + 10000);
        // Declared after the limit and thus released before it ends. An attempt to store the edits
        // on release would still meet the full quota.
        const auto dataset = openDataset(folder / "a.tif");
        writePixels(dataset.get(), {.columns = 400, .rows = 400, .value = noiseAt});
        EXPECT_EQ(query<IRasterDataset3>(dataset)->RefreshRasterBlocks(), STG_E_MEDIUMFULL);
    }
    EXPECT_EQ(pixels(openDataset(folder / "a.tif").get()), pixels(raster.get()));
}

TEST(StoredFiles, AreNotCopiedWithoutTheirTransform) {
    const TemporaryFolder folder;
    const auto photograph = makeFile(folder / "a.png", {}, L"PNG");
    // Gives the picture a transform, which a PNG cannot hold itself, so it goes into the side-car.
    placeOnMap(photograph.get(), 40, 30);
    const auto workspace = openFolder(folder.path());
    ComPtr<IDataset> copy, other, band;
    check(query<ISaveAs>(photograph)->SaveAs(L"b.png"_bstr, workspace.get(), L"PNG"_bstr, &copy));
    // "b.png" was copied without a limit and shows the size of a complete side-car. One byte less
    // lets the copy go on until its very last part.
    const LargestFile limit(std::filesystem::file_size(folder / "b.png.aux.xml") - 1);  // the transform is stored last
    EXPECT_EQ(query<ISaveAs>(photograph)->SaveAs(L"c.png"_bstr, workspace.get(), L"PNG"_bstr, &other), STG_E_MEDIUMFULL);
    EXPECT_EQ(query<IDataset>(bandOf(photograph))->Copy(L"d.png"_bstr, workspace.get(), &band), STG_E_MEDIUMFULL);
    // Together with the error, no object is given out that would look like a good copy.
    EXPECT_FALSE(other || band);
}

// The header of a NITF has no room for most spatial references, but the transform contains them.
TEST(StoredFiles, KeepTransformsToAnyReference) {
    const TemporaryFolder folder;
    // The corner at 7 degrees east and 46 degrees north lies in Switzerland, where the Swiss
    // reference 2056 applies, so the positions can be projected.
    const auto dataset = makeFile(folder / "a.tif", {.left = 7, .bottom = 46, .wkid = 4326});
    const auto projection = create<IProjectionXform>(CLSID_ProjectionXform);
    check(need<IProjectionXformSettings>(projection)->putref_NativeSpatialReference(spatialReference(4326).get()));
    check(need<IGeodataXform>(projection)->putref_SpatialReference(spatialReference(2056).get()));
    check(need<IGeoDatasetSchemaEdit2>(dataset)->AlterGeodataXform(need<IGeodataXform>(projection).get()));
    ComPtr<IDataset> copy;
    // Success is all that is asked: the save must not refuse because the header alone could not
    // name the reference.
    EXPECT_EQ(query<ISaveAs>(dataset)->SaveAs(L"a.ntf"_bstr, openFolder(folder.path()).get(), L"NITF"_bstr, &copy), S_OK);
}

// Mounts a disk of 4 MB on the folder, for this process alone. False if that is not allowed.
static bool putSmallDisk(const std::filesystem::path& folder) {
    // Each map says that number 0 inside stands for the present user or group outside, for a range
    // of 1. The numbers have to be taken before `unshare`, after which they are unknown to the new
    // namespace until the maps are written.
    const std::string user = "0 " + std::to_string(getuid()) + " 1", group = "0 " + std::to_string(getgid()) + " 1";
    // A user namespace of its own gives the right to mount without being root, and the mount
    // namespace keeps the disk out of sight of others. This works only in a process with a single
    // thread.
    if (unshare(CLONE_NEWUSER | CLONE_NEWNS) != 0) return false;
    // The order matters: without privileges, Linux accepts a gid_map only after "deny" was written
    // to setgroups. Each stream is closed at the end of its statement, so one file is written
    // before the next.
    for (const auto& [file, text] : {std::pair("setgroups", std::string("deny")), {"uid_map", user}, {"gid_map", group}})
        std::ofstream(std::string("/proc/self/") + file) << text;
    return mount("none", folder.c_str(), "tmpfs", 0, "size=4m") == 0;
}

// GDAL appends changed blocks to a compressed TIFF. Masks are such files, whatever the pixels are.
TEST(StoredFiles, OutliveEditsOnAFullDisk) {
    const TemporaryFolder folder;
    // An exit code that tells "not allowed here" apart from failed expectations.
    constexpr int noDisk = 77;
    const struct { const char* name; const wchar_t* format; norvRasterCompressionType compression; int32_t levels; double value;
    } cases[] = {{"a.tif", L"TIFF", norvCompressionDeflate, 0, 252}, {"b.tif", L"TIFF", norvCompressionDeflate, 1, 252},
                 {"c.tif", L"TIFF", norvCompressionNone, 1, NAN},    {"a.bil", L"BIL", norvCompressionNone, 0, NAN}};
    OtherProcess editor([&](OtherProcess&) {
        // Leaves at once, without destructors, since the temporary folder belongs to the process
        // that started this one.
        if (!putSmallDisk(folder.path())) _exit(noDisk);
        const auto noise = [](int32_t column, int32_t row, int32_t) {
            // All values are below 251, so 252 is new to the file when it is written. The pixel
            // beside the edited one is missing from the start, and has to stay so.
            return column == 1 && row == 0 ? NAN : (column * 7919 + row * row % 251 * 104729) % 251;
        };
        const auto raster = makeRaster({.columns = 600, .rows = 600, .value = noise});
        for (const auto& [name, format, compression, levels, value] : cases) {
            check(save(raster.get(), folder, name, format, [&](IRasterStorageDef* definition) {
                definition->put_CompressionType(compression);
                definition->put_PyramidLevel(levels);
            }));
            // Returns the first failure, as a full disk may show in the write or only when the
            // blocks are stored.
            const auto edit = [&] {
                const auto dataset = openDataset(folder / name);
                const HRESULT written = query<IRasterEdit>(fullRaster(dataset.get()))
                                            ->Write(makePnt(0, 0).get(), makeBlock(1, 1, 1, rstPixelU8, {value}).get());
                return FAILED(written) ? written : query<IRasterDataset3>(dataset)->RefreshRasterBlocks();
            };
            const auto build = [&] { return query<IRasterPyramid3>(openDataset(folder / name))->BuildPyramid(2, rstResampleNearest); };
            // Tries to write 4 MB, the size of the whole disk. The stream stops when nothing more
            // fits, and the disk is full.
            std::ofstream(folder / "others") << std::string(4 << 20, 'x');
            EXPECT_EQ(edit(), STG_E_MEDIUMFULL) << name;
            EXPECT_EQ(build(), STG_E_MEDIUMFULL) << name;
            // Neither the failed edit nor the failed pyramid may have changed a pixel of the file.
            EXPECT_EQ(pixels(openDataset(folder / name).get()), pixels(raster.get())) << name;
            std::filesystem::remove(folder / "others");
            // With room again, the same steps have to succeed. Nothing left by the failed attempts
            // may stand in their way.
            EXPECT_EQ(edit(), S_OK) << name;
            EXPECT_EQ(build(), S_OK) << name;
            // The first pixel is now 252 or missing, depending on the case, and the second one is
            // the gap that was always there.
            EXPECT_EQ(pixels(fullRaster(openDataset(folder / name).get()).get(), 0, 0, 2, 1), value == 252 ? "252 ." : ". .") << name;
            // Makes room for the next case on the small disk.
            check(query<IDataset>(openDataset(folder / name))->Delete());
        }
    });
    const int end = editor.end();
    // Where namespaces are not allowed, the test says so and counts as skipped, not as passed.
    if (WEXITSTATUS(end) == noDisk) GTEST_SKIP() << "no disk of its own is allowed here";
    EXPECT_EQ(end, 0);
}

// The threads that compress stay behind in the first process.
TEST(StoredFiles, AreSavedByForkedProcessesToo) {
    const TemporaryFolder folder;
    const auto raster = makeRaster({.columns = 600, .rows = 600});
    const auto compress = [](IRasterStorageDef* definition) {
        definition->put_CompressionType(norvCompressionDeflate);
        definition->put_CreationOptions(L"NUM_THREADS=4"_bstr);
    };
    // Uses names of its own for each process, so that neither replaces the files of the other.
    const auto saveAll = [&](const std::string& stem) {
        for (const wchar_t* format : {L"TIFF", L"COG"}) {
            const std::string name = stem + String(format).ToUtf8() + ".tif";
            EXPECT_EQ(save(raster.get(), folder, name.c_str(), format, compress), S_OK) << name;
            EXPECT_EQ(readPixels(fullRaster(openDataset(folder / name).get()).get()), readPixels(raster.get())) << name;
        }
    };
    // Has to run before the other process is started: only then are there threads for compression
    // that the fork does not take along.
    saveAll("first");
    OtherProcess other([&](OtherProcess&) {
        alarm(60);  // instead of waiting without end
        saveAll("forked");
    });
    EXPECT_EQ(other.end(), 0);
}

// Whatever was being done when the save was cancelled, pyramids included.
TEST(StoredFiles, CancelledSavesSaySoAndLeaveNothing) {
    const auto raster = makeRaster({.columns = 600, .rows = 600});
    // Starts as cancelled, so that the loop runs at least once.
    HRESULT result = RASTER_E_CANCELLED;
    // Each round has a tracker with more patience, so the save is cancelled a step later than
    // before, until one goes through. This visits the steps one by one without knowing how many
    // there are.
    for (int32_t patience = 0; result == RASTER_E_CANCELLED; ++patience) {
        const TemporaryFolder folder;
        const auto tracker = makeObject<PatientTracker>(patience);
        // Makes the tracker the one that the save asks; it ends with this round.
        const ScopedOperation operation(tracker.get());
        result = save(raster.get(), folder, "a.tif", L"COG");
        // Checks both directions: a cancelled save leaves an empty folder, and a successful one
        // leaves a file.
        EXPECT_EQ(std::filesystem::is_empty(folder.path()), result != S_OK) << patience;
    }
    // A failure of another kind also ends the loop, and is caught here.
    EXPECT_EQ(result, S_OK);
}

// A cloud-optimised file always has pyramids: those of classes contain no other values.
TEST(StoredFiles, CloudOptimisedPyramidsFollowTheDefinition) {
    // Fields of 3 columns and 2 rows, with the values 10 and 200. As 3 is odd, halving joins
    // columns 2 and 3 of different fields: their average is 105, which is neither class.
    const auto classes = [](int32_t column, int32_t row, int32_t) { return (column / 3 + row / 2) % 2 ? 200 : 10; };
    for (const rstResamplingTypes method : {rstResampleNearest, rstResampleAverage}) {
        const TemporaryFolder folder;
        const auto raster = makeRaster({.columns = 600, .rows = 600, .value = classes});
        ASSERT_EQ(save(raster.get(), folder, "a.tif", L"COG", [&](IRasterStorageDef* definition) {
                      definition->put_PyramidResamplingMethod(method);
                  }),
                  S_OK);
        const GDALDatasetUniquePtr plain(GDALDataset::Open((folder / "a.tif").c_str(), GDAL_OF_RASTER));
        // The first level belongs to the dataset, and is null if the file has no pyramid.
        GDALRasterBand* coarse = plain->GetRasterBand(1)->GetOverview(0);
        ASSERT_TRUE(coarse);
        std::vector<uint8_t> values(size_t(coarse->GetXSize()) * size_t(coarse->GetYSize()));
        ASSERT_EQ(coarse->RasterIO(GF_Read, 0, 0, coarse->GetXSize(), coarse->GetYSize(), values.data(), coarse->GetXSize(),
                                   coarse->GetYSize(), GDT_Byte, 0, 0, nullptr),
                  CE_None);
        const bool onlyClasses = std::all_of(values.begin(), values.end(), [](uint8_t value) { return value == 10 || value == 200; });
        // Fails in both directions: if nearest brings in a new value, and if the request for
        // averages was ignored.
        EXPECT_EQ(onlyClasses, method == rstResampleNearest);
    }
}

}
