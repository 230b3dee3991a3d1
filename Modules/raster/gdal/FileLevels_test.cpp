// Pyramids show the raster that they belong to.
#include <atomic>
#include <chrono>
#include <complex>
#include <csignal>
#include <fstream>
#include <sstream>
#include <thread>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/resource.h>
#include <unistd.h>
#include <gdal_alg.h>
#include <gdal_priv.h>
#include <gmock/gmock.h>
#include "Modules/testing/OtherProcess.h"
#include "Modules/testing/otherUsers.h"
#include "Modules/testing/testing.h"

// Makes small rasters in temporary folders, builds, edits or deletes their levels, and compares
// what is then read at reduced size with values worked out by hand. The usual path is to write a
// file, let go of it so that the disk holds everything, and open it anew for each step; where a
// test keeps a dataset open, it calls RefreshRasterBlocks before others look at the file. Pixels
// are compared as text: a dot is a missing pixel, and a bar separates bands. GDAL is also used
// directly, to prepare files as other programs leave them and to see levels as they see them.
// Tests that limit GDAL's cache, measure memory or kill a build do so in a process of their own,
// since the cache limit and peak memory belong to the whole process.
inline namespace tessarin {

using namespace testing_support;

namespace {

// Opens the file for this call alone. The temporary dataset is released before the caller goes on,
// so a later opening does not depend on an object that this function kept. Only the result of
// BuildPyramid is returned.
HRESULT buildPyramid(const std::filesystem::path& path, int32_t levels, rstResamplingTypes method = rstResampleNearest) {
    return query<IRasterPyramid3>(openDataset(path))->BuildPyramid(levels, method);
}

// What others do while levels are built
class Others final : public ComObject<Others, ITrackCancel> {
public:
    explicit Others(const std::function<void()>& act) : act(act) {}
    // The answer is always true, so the action can disturb a build but never cancels it. It may
    // run many times in one build, and must therefore bear repetition.
    HRESULT Continue(VARIANT_BOOL* goOn) override { act(); return answer(true, goOn); }
    HRESULT get_Progressor(IUnknown** progressor) override { return answer(ComPtr<IUnknown>(), progressor); }
    HRESULT put_Progressor(IUnknown*) override { return S_OK; }
private:
    const std::function<void()> act;
};

// The result of get_Present is not checked: if the call fails without an answer, the initial
// VARIANT_FALSE stands and the file counts as one without levels.
bool hasPyramid(const std::filesystem::path& path) {
    VARIANT_BOOL present = VARIANT_FALSE;
    query<IRasterPyramid>(openDataset(path))->get_Present(&present);
    return present;
}

// The band, and with it the dataset opened here, is let go on return, so that the next opening
// finds the new value in the file.
void putNoData(const std::filesystem::path& path, double value) {
    const auto band = bandOf(openDataset(path));
    check(query<IRasterProps>(band)->put_NoDataValue(Variant(value)));
}

// The first line of this Linux file is "rchar:" and a number: the bytes that read calls have
// delivered so far, including those that the system had in its page cache. So the difference
// between two calls does not depend on whether the file was read before. If the file cannot be
// read, the result is 0.
int64_t bytesRead() {  // by this process
    std::ifstream counts("/proc/self/io");
    std::string name;
    int64_t bytes = 0;
    counts >> name >> bytes;
    return bytes;
}

// Reads one line of the raster at half size, which is where the first level is used. The line is
// row 5, made from rows 10 and 11 of a square raster, so edits that these tests want to see here
// begin at row 10. Width and height are both set to size / 2; a raster that is not square is
// stretched, which is harmless only if its rows are alike.
std::string pixelsAtHalf(const std::filesystem::path& path, int32_t size, int32_t left, int32_t width) {
    const auto raster = fullRaster(openDataset(path).get());
    query<IRasterProps>(raster)->put_Width(size / 2);
    query<IRasterProps>(raster)->put_Height(size / 2);
    return pixels(raster.get(), left, 5, width, 1);
}

}

// Runs through formats that keep levels and missing pixels in different ways, with levels made on
// saving and with levels made afterwards.
TEST(FileLevels, LackThePixelsThatTheRasterLacks) {
    constexpr int32_t size = 400;
    // The left half is missing. At half size the border lies at column 100, and four pixels from
    // column 98 straddle it: ". . 7 7".
    const auto half = [](int32_t column, int32_t, int32_t) { return column < size / 2 ? NAN : 7; };
    for (const auto& [name, format] : {std::pair("a.png", L"PNG"), {"a.tif", L"TIFF"}, {"a.img", L"IMAGINE Image"}, {"a.dat", L"ENVI"},
                                       {"a.bil", L"BIL"}})
        for (const int32_t saved : {0, -1}) {
            // With 0 no levels are saved, so the first reading below comes from the raster itself;
            // with -1 they are made while saving. Both must show the same pixels.
            const TemporaryFolder folder;
            const auto definition = create<IRasterStorageDef>(CLSID_RasterStorageDef);
            definition->put_PyramidLevel(saved);
            ComPtr<IRasterDataset> dataset;
            ASSERT_EQ(query<ISaveAs2>(makeRaster({.columns = size, .rows = size, .value = half}))
                          ->SaveAsRasterDataset(BString(String(name)), openFolder(folder.path()).get(), BString(format), definition.get(),
                                                &dataset),
                      S_OK);
            // The file must be closed before it is opened again by name below.
            dataset.reset();
            const std::string wanted = ". . 7 7";
            EXPECT_EQ(hasPyramid(folder / name), saved != 0) << name;
            EXPECT_EQ(pixelsAtHalf(folder / name, size, size / 4 - 2, 4), wanted) << name << saved << " saved";
            EXPECT_EQ(buildPyramid(folder / name, 1), S_OK) << name << saved;
            EXPECT_TRUE(hasPyramid(folder / name)) << name << saved;
            EXPECT_EQ(pixelsAtHalf(folder / name, size, size / 4 - 2, 4), wanted) << name << saved << " built again";
            if (std::wstring_view(format) == L"PNG") continue;
            // The block covers columns 202 and 203 of rows 10 and 11, which is exactly pixel (101,
            // 5) at half size. That is the last of the four pixels read, so a level that was not
            // rebuilt would still show 7 there.
            check(query<IRasterEdit>(fullRaster(openDataset(folder / name).get()))
                      ->Write(makePnt(size / 2 + 2, 10).get(), makeBlock(1, 2, 2, rstPixelU8, {9, 9, 9, 9}).get()));
            EXPECT_EQ(pixelsAtHalf(folder / name, size, size / 4 - 2, 4), ". . 7 9") << name << saved << " edited";
            EXPECT_TRUE(hasPyramid(folder / name)) << name << saved << " edited";
        }
}

// GDAL builds them in single precision, and rounds the NoData value with the pixels.
TEST(FileLevels, ThatGdalBuiltLackTheSamePixels) {
    // These values change when they are rounded to single precision: -2147483647 becomes
    // -2147483648, and 4294967294 becomes 4294967296. A comparison of the level's pixels with the
    // exact value would therefore miss them, and show them as numbers.
    const struct { GDALDataType type; double noData; } cases[] = {
        {GDT_Float64, std::numeric_limits<double>::lowest()}, {GDT_Float64, -3.4e38}, {GDT_Float64, 1e20},
        {GDT_Int32, -2147483647}, {GDT_UInt32, 4294967294}};
    GDALAllRegister();
    for (const auto& [type, noData] : cases) {
        const TemporaryFolder folder;
        {
            const GDALDatasetUniquePtr file(
                GetGDALDriverManager()->GetDriverByName("GTiff")->Create((folder / "a.tif").c_str(), 4, 2, 1, type, nullptr));
            // Two rows of four become one row of two: the left pixel has nothing but missing ones
            // beneath it, the right one nothing but sevens.
            double values[] = {noData, noData, 7, 7, noData, noData, 7, 7};
            const int factor = 2;
            ASSERT_EQ(file->GetRasterBand(1)->SetNoDataValue(noData), CE_None);
            ASSERT_EQ(file->GetRasterBand(1)->RasterIO(GF_Write, 0, 0, 4, 2, values, 4, 2, GDT_Float64, 0, 0, nullptr), CE_None);
            // A band count of 0 with a null list stands for the whole set of bands. The file is
            // closed at the end of this block, which writes the levels out before they are read
            // below.
            ASSERT_EQ(file->BuildOverviews("AVERAGE", 1, &factor, 0, nullptr, nullptr, nullptr, nullptr), CE_None);
        }
        const auto raster = fullRaster(openDataset(folder / "a.tif").get());
        // At 2 x 1 the raster has exactly the size of the level.
        check(query<IRasterProps>(raster)->put_Width(2));
        check(query<IRasterProps>(raster)->put_Height(1));
        EXPECT_EQ(pixels(raster.get()), ". 7") << noData;
    }
}

// In an IMG, GDAL finds them by their band's name, case-insensitively.
TEST(FileLevels, BelongToTheirBandsWhateverTheseAreCalled) {
    GDALAllRegister();
    // The names are given before the levels are built, then after, followed by those that the file
    // must end up with. In the first case they differ in case only, so the second and third band
    // get a suffix. In the second, bands 1 and 3 swap names while their levels exist, so both get
    // one, but green stays as it is. In the third there is nothing to confuse.
    const struct { std::vector<const wchar_t*> first, later; const char* inside; } cases[] = {
        {{L"near", L"Near", L"near"}, {}, "near Near_2 near_3 "},
        {{L"red", L"green", L"blue"}, {L"blue", L"green", L"red"}, "blue_1 green red_3 "},
        {{}, {L"red", L"green", L"blue"}, "red green blue "}};
    for (const auto& [first, later, inside] : cases) {
        const TemporaryFolder folder;
        // Each band is filled with its own index, so a pixel of a level tells which band it was
        // made from.
        const auto dataset = makeFile(folder / "a.img", {.columns = 64, .rows = 64, .bands = 3, .value = [](auto, auto, int32_t band) {
                                                             return band;
                                                         }}, L"IMAGINE Image");
        const auto put = [&](const std::vector<const wchar_t*>& names) {
            for (size_t i = 0; i < names.size(); ++i)
                check(query<IRasterKeyProperties>(dataset)->SetBandProperty(L"BandName"_bstr, int32_t(i), Variant(names[i])));
            // Brings the names into the file, since GDAL opens it separately below while this
            // dataset is still open.
            check(query<IRasterDataset3>(dataset)->RefreshRasterBlocks());
        };
        put(first);
        check(query<IRasterPyramid3>(dataset)->BuildPyramid(2, rstResampleNearest));
        put(later);
        const GDALDatasetUniquePtr file(GDALDataset::Open((folder / "a.img").c_str(), GDAL_OF_RASTER));
        std::string names, values;
        for (GDALRasterBand* band : file->GetBands()) {
            // Starts with a number that no band contains, so that a failed read cannot pass for a
            // right one.
            uint8_t value = 9;
            EXPECT_EQ(band->GetOverview(0)->RasterIO(GF_Read, 0, 0, 1, 1, &value, 1, 1, GDT_Byte, 0, 0, nullptr), CE_None);
            names += band->GetDescription() + std::string(" ");
            values += std::to_string(value);
        }
        EXPECT_EQ(names, inside);
        // The levels of bands 0, 1 and 2 in this order: a mix-up of names would change the digits
        // or their order.
        EXPECT_EQ(values, "012") << inside;
        BString name;
        // The suffix is a matter of the file alone. In the first case the second band is "Near_2"
        // inside, but callers must still get "Near".
        const auto band = bandOf(openDataset(folder / "a.img"), 1);
        check(band->get_Bandname(&name));
        EXPECT_EQ(String(name), String(later.empty() ? first[1] : later[1]));
    }
}

TEST(FileLevels, LeaveAMaskThatIsYoungerThanThey) {
    constexpr int32_t size = 64;
    for (const auto& [name, format, byteOrder] :
         {std::tuple("a.tif", L"TIFF", "NATIVE"), {"big.tif", L"TIFF", "BIG"}, {"a.img", L"IMAGINE Image", "NATIVE"}}) {
        // The option is replaced for this pass only, and gets its old value back at the end of the
        // scope. The big-endian file is there because a TIFF may be edited in either byte order.
        const CPLConfigOptionSetter endianness("GDAL_TIFF_ENDIANNESS", byteOrder, false);
        const TemporaryFolder folder;
        const auto seven = [](int32_t, int32_t, int32_t) { return 7; };
        const auto dataset = makeFile(folder / name, {.columns = size, .rows = size, .value = seven}, format);
        const auto pyramid = query<IRasterPyramid4>(dataset);
        // The raster has no missing pixels yet, so these levels are made without a mask.
        check(pyramid->BuildPyramid(2, rstResampleNearest));
        ASSERT_FALSE(exists(folder / (std::string(name) + ".ovr"))) << name;  // they are inside
        // Missing pixels now require a mask, which comes into the file after the levels. They
        // cover columns 10 and 11, so pixel 5 at half size must be missing between two sevens.
        check(query<IRasterEdit>(fullRaster(dataset.get()))
                  ->Write(makePnt(10, 10).get(), makeBlock(1, 2, 2, rstPixelU8, {NAN, NAN, NAN, NAN}).get()));
        check(query<IRasterDataset3>(dataset)->RefreshRasterBlocks());
        EXPECT_TRUE(hasPyramid(folder / name)) << name << " edited";
        // Built again although they were refreshed after the edit: now the old levels and the mask
        // are both in the file, and only the levels may be replaced.
        EXPECT_EQ(pyramid->BuildPyramid(2, rstResampleNearest), S_OK) << name;
        EXPECT_TRUE(hasPyramid(folder / name)) << name;
        EXPECT_EQ(pixelsAtHalf(folder / name, size, 4, 3), "7 . 7") << name;
        EXPECT_EQ(pyramid->DeletePyramid(), S_OK) << name;
        EXPECT_FALSE(hasPyramid(folder / name)) << name;
        // Deleting the levels must not take the mask along: at full size columns 10 and 11 are
        // still missing between their neighbours.
        EXPECT_EQ(pixels(fullRaster(openDataset(folder / name).get()).get(), 9, 10, 4, 1), "7 . . 7") << name;
    }
}

// Other programs store levels next to a TIFF whose mask is inside it.
TEST(FileLevels, CountAsNoneWithoutTheMaskOfTheRaster) {
    const TemporaryFolder folder;
    makeFile(folder / "a.tif", {.columns = 64, .rows = 64, .value = [](int32_t column, int32_t, int32_t) { return column < 32 ? NAN : 7; }})
        .reset();
    const int factor = 2;
    // The file is opened for reading only, so GDAL puts the level into a file next to it and
    // cannot touch the mask inside.
    ASSERT_EQ(GDALDatasetUniquePtr(GDALDataset::Open((folder / "a.tif").c_str()))
                  ->BuildOverviews("NEAREST", 1, &factor, 0, nullptr, nullptr, nullptr, nullptr),
              CE_None);
    ASSERT_TRUE(exists(folder / "a.tif.ovr"));
    // Columns below 32 are missing, so the border at half size is at column 16 and the four pixels
    // begin at 14. The level beside the file knows nothing of the gap; the two dots show that it
    // was not believed.
    EXPECT_EQ(pixelsAtHalf(folder / "a.tif", 64, 14, 4), ". . 7 7");
    EXPECT_EQ(buildPyramid(folder / "a.tif", 1), S_OK);
    EXPECT_TRUE(hasPyramid(folder / "a.tif"));
    // The new levels are inside, with the mask. The old file must go, or it would remain as a
    // second pyramid that nobody keeps up to date.
    EXPECT_FALSE(exists(folder / "a.tif.ovr"));
}

// Older programs store them in a.aux, and those of the mask in a.tif.aux.
TEST(FileLevels, TakeThePlaceOfOldOnesBesideAMask) {
    const TemporaryFolder folder;
    makeFile(folder / "a.tif", {.columns = 64, .rows = 64, .bands = 2}).reset();
    {
        // Both options hold for this block only: the first puts the mask next to the TIFF, the
        // second makes GDAL store levels in its older format. The build that follows runs with the
        // usual settings.
        const CPLConfigOptionSetter beside("GDAL_TIFF_INTERNAL_MASK", "NO", false), old("USE_RRD", "YES", false);
        const GDALDatasetUniquePtr file(GDALDataset::Open((folder / "a.tif").c_str(), GDAL_OF_UPDATE));
        const int factor = 2;
        ASSERT_EQ(file->CreateMaskBand(GMF_PER_DATASET), CE_None);  // all are missing
        ASSERT_EQ(file->BuildOverviews("NEAREST", 1, &factor, 0, nullptr, nullptr, nullptr, nullptr), CE_None);
    }
    ASSERT_TRUE(exists(folder / "a.tif.aux"));
    EXPECT_EQ(buildPyramid(folder / "a.tif", 1), S_OK);
    // A new mask is zero throughout, so both bands must be missing at half size. Numbers here
    // would mean that the levels were read without their mask.
    EXPECT_EQ(pixelsAtHalf(folder / "a.tif", 64, 0, 2), ". . | . .");
}

// The mask is inside a file that accepts no levels. Those of other programs lack it, and stay until there are better ones.
TEST(FileLevels, HaveTheGapsOfPhotosAndMosaics) {
    GDALAllRegister();
    const TemporaryFolder folder;
    // Half of 416 is 208, a multiple of both 8 and 16. So the border between missing pixels and
    // sevens falls between the blocks that JPEG compresses separately, and the sevens beside it
    // are not blurred.
    constexpr int32_t size = 416;
    const auto half = [](int32_t column, int32_t, int32_t) { return column < size / 2 ? NAN : 7; };
    makeFile(folder / "a.tif", {.columns = size, .rows = size, .bands = 3, .value = half}).reset();
    rlimit old{};
    getrlimit(RLIMIT_FSIZE, &old);
    // Files may grow to 1000 bytes only, which stands in for a full disk. The hard limit is kept,
    // so that the soft one can be raised again afterwards.
    const rlimit full{1000, old.rlim_max};
    // Beyond the limit the system sends this signal, which would end the process. While it is
    // ignored the write fails with an error instead, and the build can report it.
    const auto previous = std::signal(SIGXFSZ, SIG_IGN);
    for (const auto& [name, driver] : {std::pair("a.jpg", "JPEG"), {"a.vrt", "VRT"}}) {
        const auto path = folder / name, levels = folder / (std::string(name) + ".ovr");
        {
            const ScopedPlainLocale plain;
            const GDALDatasetUniquePtr source(GDALDataset::Open((folder / "a.tif").c_str()));
            const GDALDatasetUniquePtr copy(GetGDALDriverManager()->GetDriverByName(driver)->CreateCopy(path.c_str(), source.get(), FALSE,
                                                                                                       nullptr, nullptr, nullptr));
            const int factor = 2;
            // These levels come from GDAL and lie beside the file. They are the old ones that must
            // survive the failed build below.
            ASSERT_EQ(copy->BuildOverviews("NEAREST", 1, &factor, 0, nullptr, nullptr, nullptr, nullptr), CE_None);
        }
        setrlimit(RLIMIT_FSIZE, &full);
        // The new levels do not fit, so the build fails before they can replace the old ones, and
        // these must still exist.
        EXPECT_EQ(buildPyramid(path, 3), STG_E_MEDIUMFULL) << name;
        setrlimit(RLIMIT_FSIZE, &old);
        EXPECT_TRUE(exists(levels)) << name;
        EXPECT_EQ(buildPyramid(path, 3, rstResampleAverage), S_OK) << name;
        const auto dataset = openDataset(path);
        int32_t count = 0;
        query<IRasterPyramid3>(dataset)->get_PyramidLevel(&count);
        EXPECT_EQ(count, 3) << name;
        for (int32_t level = 1; level <= 3; ++level) {
            const auto raster = fullRaster(dataset.get());
            // Level 3 is 52 pixels wide and its border is at 26, so the four pixels from column 24
            // straddle it, as they do at the other sizes. The text holds the same four pixels for
            // three bands.
            query<IRasterProps>(raster)->put_Width(size >> level);
            query<IRasterProps>(raster)->put_Height(size >> level);
            EXPECT_EQ(pixels(raster.get(), (size >> level) / 2 - 2, 5, 4, 1), ". . 7 7 | . . 7 7 | . . 7 7") << name << level;
        }
    }
    std::signal(SIGXFSZ, previous);
}

// GDAL loses levels inside a TIFF if one before them gets the NoData value after it was created.
TEST(FileLevels, OutliveANoDataValueThatCameLater) {
    const int factors[] = {2, 4};
    // The first number says how many levels there are already. With 0 GDAL builds none, so the
    // levels made later are the first ones.
    for (const auto& [old, access] : {std::pair(0, GDAL_OF_READONLY), {1, GDAL_OF_UPDATE}, {2, GDAL_OF_READONLY}}) {  // inside, and beside
        const TemporaryFolder folder;
        const auto path = folder / "a.tif";
        const auto half = [](int32_t column, int32_t, int32_t) { return column < 32 ? NAN : 7; };
        makeFile(path, {.columns = 64, .rows = 64, .value = half}).reset();
        {
            const ScopedPlainLocale plain;
            const GDALDatasetUniquePtr other(GDALDataset::Open(path.c_str(), access));
            ASSERT_EQ(other->BuildOverviews("NEAREST", old, factors, 0, nullptr, nullptr, nullptr, nullptr), CE_None);
        }
        // The file now has two ways to say that a pixel is missing: the mask from its creation,
        // and the value 9.
        putNoData(path, 9);
        const auto dataset = openDataset(path);
        // Nines in columns 34 and 35 are missing by value, not by mask. Together with the masked
        // columns below 32, the five pixels from column 14 at half size read: two masked, 7, one
        // missing by value, 7.
        check(query<IRasterEdit>(fullRaster(dataset.get()))
                  ->Write(makePnt(34, 10).get(), makeBlock(1, 2, 2, rstPixelU8, {9, 9, 9, 9}).get()));
        EXPECT_EQ(query<IRasterDataset3>(dataset)->RefreshRasterBlocks(), S_OK) << old;
        EXPECT_EQ(buildPyramid(path, 3), S_OK) << old;
        int32_t levels = 0;
        query<IRasterPyramid3>(openDataset(path))->get_PyramidLevel(&levels);
        // All three must be found on a new opening. A level that moved when it got the NoData
        // value would take those after it out of reach, and the count would be lower.
        EXPECT_EQ(levels, 3) << old;
        EXPECT_EQ(pixelsAtHalf(path, 64, 14, 5), ". . 7 . 7") << old;
    }
}

// GDAL continues to use the value in the file.
TEST(FileLevels, HaveThePixelsThatAnotherNoDataValueBringsBack) {
    const TemporaryFolder folder;
    const auto path = folder / "a.vrt";
    // Column 1 at half size covers columns 2 and 3, with the values 0 and 8, so it tells whether
    // the zeros take part.
    makeFile(folder / "a.tif", {.columns = 16, .rows = 16, .value = [](int32_t column, int32_t, int32_t) { return column < 3 ? 0 : 8; }});
    // The VRT declares 0 as missing. The stream is a temporary, so the file is closed and complete
    // before it is opened below.
    std::ofstream(path) << "<VRTDataset rasterXSize='16' rasterYSize='16'><VRTRasterBand dataType='Byte' band='1'><NoDataValue>0"
                           "</NoDataValue><SimpleSource><SourceFilename relativeToVRT='1'>a.tif</SourceFilename></SimpleSource>"
                           "</VRTRasterBand></VRTDataset>";
    // Either another value is declared missing, or none. In both cases the zeros are valid again.
    // The average of 0, 0, 8 and 8 is then 4, whereas a level made without the zeros would have 8
    // there; the majority is a tie, which 0 wins.
    for (const Variant& value : {Variant(9), Variant()})
        for (const auto& [method, expected] : {std::pair(rstResampleAverage, "0 4 8 8"), {rstResampleMajority, "0 0 8 8"}}) {
            auto band = bandOf(openDataset(path));
            check(query<IRasterProps>(band)->put_NoDataValue(value));
            // Lets go of the dataset, so that the build opens the file on its own and meets the
            // value as it was stored.
            band.reset();
            EXPECT_EQ(buildPyramid(path, 1, method), S_OK);
            EXPECT_EQ(pixelsAtHalf(path, 16, 0, 4), expected) << value.IsNumeric() << " method " << method;
        }
}

// GDAL hangs when it closes such a file with levels.
TEST(FileLevels, AreRefusedWithANoDataValueOf64Bits) {
    GDALAllRegister();
    const TemporaryFolder folder;
    const auto path = folder / "a.tif";
    GDALDriver* const driver = GetGDALDriverManager()->GetDriverByName("GTiff");
    GDALDatasetUniquePtr(driver->Create(path.c_str(), 64, 64, 1, GDT_Int64, nullptr)).reset();
    // Writes one pixel and returns the result of the refresh, which is the step that brings levels
    // up to date. The write itself must succeed, or the test ends there.
    const auto write = [&](double value) {
        const auto dataset = openDataset(path);
        check(query<IRasterEdit>(fullRaster(dataset.get()))->Write(makePnt(0, 0).get(), makeBlock(1, 1, 1, rstPixelU8, {value}).get()));
        return query<IRasterDataset3>(dataset)->RefreshRasterBlocks();
    };
    ASSERT_EQ(write(NAN), S_OK);  // by a mask inside, where the levels belong then
    ASSERT_EQ(buildPyramid(path, 3), S_OK);
    // From here on the file has levels inside and a NoData value of a 64-bit type, the combination
    // that must not be written.
    putNoData(path, 50);
    // The edit counts for more than the levels: it succeeds, and they are dropped because they
    // cannot be rebuilt.
    EXPECT_EQ(write(7), S_OK);
    EXPECT_FALSE(hasPyramid(path));  // it would show the old pixels
    EXPECT_EQ(buildPyramid(path, 3), E_NOTIMPL);
    // The refused build leaves the raster as it was: the first pixel has the 7, and the second
    // still the 0 of the new file.
    EXPECT_EQ(pixels(fullRaster(openDataset(path).get()).get(), 0, 0, 2, 1), "7 0");
}

TEST(FileLevels, AreMixedFromThePixelsThatAreThere) {
    constexpr int32_t size = 64;
    // The second number is set as NoData after the file was made. In two cases it has fewer digits
    // than the pixels, as -3.40282e38 for -3.4028234663852886e38, and the pixels must count as
    // missing all the same.
    const struct { rstPixelType type; double noData, newValue; } cases[] = {{rstPixelF32, -9999, -9999},
                                                                            {rstPixelS16, -9999, -9999},
                                                                            {rstPixelF64, -1.7976931348623157e308, -1.7976931348623157e308},
                                                                            {rstPixelF64, -1.7976931348623157e308, -1.79769e308},
                                                                            {rstPixelF32, -3.4028234663852886e38, -3.40282e38}};
    for (const auto& [type, noData, newValue] : cases)
        for (const rstResamplingTypes method : {rstResampleAverage, rstResampleBilinear})
            for (const auto& [name, format] : {std::pair("a.tif", L"TIFF"), {"a.dat", L"ENVI"}}) {
                const TemporaryFolder folder;
                const auto value = [&, hole = noData](int32_t column, int32_t row, int32_t) {  // missing by a mask or NaN, and by the value
                    // The first 16 columns are missing altogether. Beyond them each square of 8 x
                    // 8 loses one pixel to NaN and one column to the NoData value, and has 100
                    // elsewhere.
                    return column < 16 ? hole : column % 8 == 3 && row % 8 == 3 ? NAN : column % 8 == 6 ? hole : 100;
                };
                makeFile(folder / name, {.columns = size, .rows = size, .type = type, .value = value}, format).reset();
                putNoData(folder / name, newValue);
                EXPECT_EQ(buildPyramid(folder / name, 3, method), S_OK);
                const auto raster = fullRaster(openDataset(folder / name).get());
                // Full size first: column 15 holds the old number and must be missing under the
                // new value, column 16 is the first valid one.
                EXPECT_EQ(pixels(raster.get(), 15, 2, 2, 1), ". 100") << name << type;
                // At an eighth one pixel stands for 8 x 8, so the third level is used.
                query<IRasterProps>(raster)->put_Width(size / 8);
                query<IRasterProps>(raster)->put_Height(size / 8);
                // Pixel 0 stands for columns 0 to 7, where nothing is valid, so it must be missing
                // too.
                EXPECT_EQ(pixels(raster.get(), 0, 2, 1, 1), ".") << name << type << " method " << method;
                // These stand for columns 24 to 47. Whatever is missing there must be left out of
                // the mean: a single -9999 among 64 pixels would pull it far below 100.
                EXPECT_EQ(pixels(raster.get(), 3, 2, 3, 1), "100 100 100") << name << type << " method " << method;
            }
}

// GDAL hangs on them.
TEST(FileLevels, AreMixedWhereNoDataValuesAreTooLargeForThePixels) {
    // No 32-bit integer can equal either number, so nothing is missing. Column 1 at half size is
    // the mean of 0 and 8, and the zeros must take part in it.
    for (const double noData : {-3.4e38, 1.79e308}) {
        const TemporaryFolder folder;
        const auto value = [](int32_t column, int32_t, int32_t) { return column < 3 ? 0 : 8; };
        makeFile(folder / "a.tif", {.columns = 16, .rows = 16, .type = rstPixelS32, .noData = noData, .value = value}).reset();
        EXPECT_EQ(buildPyramid(folder / "a.tif", 1, rstResampleAverage), S_OK);
        EXPECT_EQ(pixelsAtHalf(folder / "a.tif", 16, 0, 3), "0 4 8") << noData;
    }
}

// Looks at levels as another program would, by GDAL's pixels and mask, and not by what this
// library makes of them.
TEST(FileLevels, ShowNoPixelThatIsMissing) {
    for (const auto& [method, type] : {std::pair(rstResampleNearest, rstPixelS16), {rstResampleAverage, rstPixelS16},
                                       {rstResampleBilinear, rstPixelS16}, {rstResampleMajority, rstPixelU8}})
        for (const auto& [name, format] : {std::pair("a.tif", L"TIFF"), {"a.dat", L"ENVI"}}) {
            const TemporaryFolder folder;
            // Gaps of 7 x 5 pixels, in a third of the places: (0, 0) is missing, (7, 0) is not.
            // Such gaps do not line up with squares of 2, 4, 8 or 16 pixels, so many level pixels
            // cover valid and missing ones together. The odd size also leaves incomplete squares
            // at the right and bottom edges.
            const auto value = [](int32_t column, int32_t row, int32_t) { return (column / 7 + row / 5) % 3 ? 100 : NAN; };
            makeFile(folder / name, {.columns = 203, .rows = 117, .bands = 2, .type = type, .value = value}, format).reset();
            ASSERT_EQ(buildPyramid(folder / name, 4, method), S_OK);
            const GDALDatasetUniquePtr file(GDALDataset::Open((folder / name).c_str()));
            for (int i = 0; i < 4; ++i) {
                // The second band is taken, as a mask that was applied to the first one only would
                // show there.
                GDALRasterBand* const level = file->GetRasterBand(2)->GetOverview(i);
                const int width = level->GetXSize(), height = level->GetYSize();
                // Bytes suffice although the raster may have 16 bits: the only valid value is 100,
                // and pixels with a flag of 0 are not compared, whatever they are converted to.
                std::vector<uint8_t> values(size_t(width) * size_t(height)), flags(values.size());
                for (const auto& [band, to] : {std::pair(level, &values), {level->GetMaskBand(), &flags}})
                    ASSERT_EQ(band->RasterIO(GF_Read, 0, 0, width, height, to->data(), width, height, GDT_Byte, 0, 0, nullptr), CE_None);
                // Both are counted, since a level without any valid pixel would have no wrong one
                // either.
                int valid = 0, wrong = 0;
                for (size_t pixel = 0; pixel < values.size(); ++pixel)
                    if (flags[pixel]) ++valid, wrong += values[pixel] != 100;
                EXPECT_GT(valid, 0) << name << " method " << method << " level " << i;
                EXPECT_EQ(wrong, 0) << name << " method " << method << " level " << i;
            }
        }
}

// GDAL converts them to 32-bit floats.
TEST(FileLevels, KeepEveryDigitOfNumbersAndClasses) {
    const ScopedPlainLocale plain;
    GDALAllRegister();
    // None of them survives a 32-bit float: 400000001 becomes 400000000, the lowest double is out
    // of range, and the complex number would lose its imaginary part. Nearest and majority only
    // pick pixels, so the value must come back digit for digit.
    for (const auto& [type, value] : {std::pair(GDT_Int32, std::complex(400000001.0)), {GDT_Float64, -1.7976931348623157e308},
                                      {GDT_CFloat32, {3, 4}}})
        for (const bool isMasked : {false, true})
            for (const rstResamplingTypes method : {rstResampleNearest, rstResampleMajority}) {
                const TemporaryFolder folder;
                const auto path = folder / "a.tif";
                std::vector<std::complex<double>> pixels(25, value);
                const auto transfer = [&](GDALRWFlag way, GDALRasterBand* band, int size) {
                    return band->RasterIO(way, 0, 0, size, size, pixels.data(), size, size, GDT_CFloat64, 0, 0, nullptr);
                };
                GDALDatasetUniquePtr file(GetGDALDriverManager()->GetDriverByName("GTiff")->Create(path.c_str(), 5, 5, 1, type, nullptr));
                ASSERT_EQ(transfer(GF_Write, file->GetRasterBand(1), 5), CE_None);
                if (isMasked) {
                    ASSERT_EQ(file->CreateMaskBand(GMF_PER_DATASET), CE_None);
                    // 255 marks each pixel as valid. The mask changes no value, but the levels
                    // then have to carry one too.
                    ASSERT_EQ(file->GetRasterBand(1)->GetMaskBand()->Fill(255), CE_None);
                }
                file.reset();
                EXPECT_EQ(buildPyramid(path, 1, method), S_OK);
                file.reset(GDALDataset::Open(path.c_str()));
                ASSERT_EQ(file->GetRasterBand(1)->GetOverviewCount(), 1);
                // Cleared, so that the count below cannot find values that were left from writing.
                pixels.assign(25, 0);
                ASSERT_EQ(transfer(GF_Read, file->GetRasterBand(1)->GetOverview(0), 3), CE_None);
                // Five pixels are halved to three, rounded up, so the level has 3 x 3 = 9 pixels.
                // The other 16 places of the buffer keep their zeros.
                EXPECT_EQ(std::count(pixels.begin(), pixels.end(), value), 9)
                    << GDALGetDataTypeName(type) << " masked " << isMasked << " method " << method;
            }
}

TEST(FileLevels, AreMadeWithoutTheWholeRasterInMemory) {
    const ScopedPlainLocale plain;
    GDALAllRegister();
    const TemporaryFolder folder;
    const auto path = folder / "a.tif";
    constexpr int size = 12000;
    // A process of its own is needed because ru_maxrss is a peak that never falls: what earlier
    // tests used would hide the growth. The small cache set inside also ends with that process.
    OtherProcess builder([&](OtherProcess&) {
        {
            CPLStringList options;
            // Blocks that were never written take no room in the file, so a raster of 432 MB is
            // made at once and costs little disk space.
            for (const char* option : {"TILED=YES", "SPARSE_OK=YES", "COMPRESS=DEFLATE"}) options.AddString(option);
            const GDALDatasetUniquePtr file(
                GetGDALDriverManager()->GetDriverByName("GTiff")->Create(path.c_str(), size, size, 3, GDT_Byte, options.List()));
            ASSERT_EQ(file->CreateMaskBand(GMF_PER_DATASET), CE_None);
        }
        // GDAL's own cache would otherwise count as memory used by the build.
        GDALSetCacheMax64(16 << 20);
        rusage before{}, after{};
        getrusage(RUSAGE_SELF, &before);
        EXPECT_EQ(buildPyramid(path, 6), S_OK);
        getrusage(RUSAGE_SELF, &after);
        // The three bands have 12000 x 12000 x 3 bytes, about 422,000 KB, so a build that held
        // them at once would exceed this limit even without the mask.
        EXPECT_LT(after.ru_maxrss - before.ru_maxrss, 400'000);  // KB
    });
    // Failed expectations in the other process reach this one only by its exit code.
    EXPECT_EQ(builder.end(), 0);
}

TEST(FileLevels, AreMadeInOnePassOverBandsThatArePackedTogether) {
    const ScopedPlainLocale plain;
    GDALAllRegister();
    const TemporaryFolder folder;
    constexpr int width = 2001, height = 1803, bands = 12;
    // The same pixels twice: once with the bands together in each tile, once with each band in
    // tiles of its own. The second file tells what the levels of the first must be.
    for (const char* interleave : {"PIXEL", "BAND"}) {
        CPLStringList options;
        options.SetNameValue("INTERLEAVE", interleave).SetNameValue("TILED", "YES");
        const GDALDatasetUniquePtr file(GetGDALDriverManager()->GetDriverByName("GTiff")->Create(
            (folder / interleave).c_str(), width, height, bands, GDT_Byte, options.List()));
        std::vector<uint8_t> values(size_t(width) * height);
        for (GDALRasterBand* band : file->GetBands()) {
            // The last term depends on the band, so levels that were assigned to the wrong band
            // differ.
            for (size_t i = 0; i < values.size(); ++i) values[i] = uint8_t(i * i / 1000 + i % 7 * size_t(band->GetBand()));
            ASSERT_EQ(band->RasterIO(GF_Write, 0, 0, width, height, values.data(), width, height, GDT_Byte, 0, 0, nullptr), CE_None);
        }
    }
    // Strings the pixels of the levels together, band by band, so that one comparison covers them
    // all. A file without levels gives an empty result.
    const auto levelsOf = [&](const char* name) {
        std::vector<uint8_t> all;
        const GDALDatasetUniquePtr file(GDALDataset::Open((folder / name).c_str()));
        for (GDALRasterBand* band : file->GetBands())
            for (int i = 0; i < band->GetOverviewCount(); ++i) {
                GDALRasterBand* const level = band->GetOverview(i);
                const int columns = level->GetXSize(), rows = level->GetYSize();
                std::vector<uint8_t> values(size_t(columns) * size_t(rows));
                EXPECT_EQ(level->RasterIO(GF_Read, 0, 0, columns, rows, values.data(), columns, rows, GDT_Byte, 0, 0, nullptr), CE_None);
                all.insert(all.end(), values.begin(), values.end());
            }
        return all;
    };
    OtherProcess builder([&](OtherProcess&) {
        // The raster has about 41 MB. If the bands were processed one after the other, the tiles
        // would be gone from the cache each time and would have to be read again for the next
        // band.
        GDALSetCacheMax64(32 << 20);  // less than the raster
        for (const rstResamplingTypes method : {rstResampleNearest, rstResampleAverage, rstResampleBilinear}) {
            const int64_t before = bytesRead();
            EXPECT_EQ(buildPyramid(folder / "PIXEL", 3, method), S_OK);
            // The file is not compressed, so the product is about its size. Twelve passes, one for
            // each band, would read about twelve times as much; four times leaves room for reading
            // the levels themselves.
            EXPECT_LT(bytesRead() - before, 4 * width * height * bands) << method;
            EXPECT_EQ(buildPyramid(folder / "BAND", 3, method), S_OK);
            // Compared outside of EXPECT_EQ, which would print millions of bytes on failure.
            EXPECT_TRUE(levelsOf("PIXEL") == levelsOf("BAND")) << method;
        }
    });
    EXPECT_EQ(builder.end(), 0);
}

// A row of level blocks covers many strips, and each strip holds all bands.
TEST(FileLevels, AreMadeOfStripsThatTheCacheCannotKeep) {
    const ScopedPlainLocale plain;
    GDALAllRegister();
    const TemporaryFolder folder;
    // A line of one 16-bit pixel row takes 8001 x 6 x 2 = 96,012 bytes, and the raster about 25
    // MB, against the cache of 4 MB below.
    constexpr int width = 8001, height = 260, bands = 6;
    CPLStringList options;
    options.SetNameValue("INTERLEAVE", "PIXEL");
    for (const GDALDataType type : {GDT_UInt16, GDT_Float32}) {
        const auto path = folder / GDALGetDataTypeName(type);
        const GDALDatasetUniquePtr file(
            GetGDALDriverManager()->GetDriverByName("GTiff")->Create(path.c_str(), width, height, bands, type, options.List()));
        // A constant in each band: the expected text is then simply the band's number, and no
        // method can change it.
        for (GDALRasterBand* band : file->GetBands()) ASSERT_EQ(band->Fill(band->GetBand()), CE_None);
    }
    OtherProcess builder([&](OtherProcess&) {
        GDALSetCacheMax64(4 << 20);
        for (const GDALDataType type : {GDT_UInt16, GDT_Float32})
            for (const rstResamplingTypes method : {rstResampleNearest, rstResampleAverage}) {
                const auto path = folder / GDALGetDataTypeName(type);
                const int64_t before = bytesRead();
                EXPECT_EQ(buildPyramid(path, 3, method), S_OK);
                // Compared with the size of the file, since the pixels are not compressed. Reading
                // each strip anew for each block of a level would go far beyond it.
                EXPECT_LT(bytesRead() - before, 3 * bands * int64_t(file_size(path))) << path << method;
                // The helper makes this wide raster square, which does not matter because the rows
                // are alike.
                EXPECT_EQ(pixelsAtHalf(path, width, 9, 2), "1 1 | 2 2 | 3 3 | 4 4 | 5 5 | 6 6") << path << method;
            }
    });
    EXPECT_EQ(builder.end(), 0);
}

TEST(FileLevels, AreMadeWithEachStripUnpackedOnce) {
    const ScopedPlainLocale plain;
    GDALAllRegister();
    const TemporaryFolder folder;
    constexpr int width = 2001, height = 2100, bands = 6;
    // The rows in each strip, the cache in MB, and the method. The names of the files are the
    // numbers of rows.
    const struct { const char* rows; int cache; rstResamplingTypes method; } cases[] = {
        {"2100", 4, rstResampleNearest},  // a single one
        {"256", 4, rstResampleNearest},  // the cache cannot keep one
        {"16", 16, rstResampleAverage},  // the second is empty
    };
    const GDALDatasetUniquePtr pixels(GetGDALDriverManager()->GetDriverByName("MEM")->Create("", width, height, bands, GDT_Byte, nullptr));
    std::vector<uint8_t> values(size_t(width) * height * bands);
    // The buffer holds one band after the other, so i / width % height is the row. Rows 16 to 31
    // are zero, which is the second strip of the file with 16 rows in each; as the file may be
    // sparse, that strip is not stored at all.
    for (size_t i = 0; i < values.size(); ++i) values[i] = i / width % height / 16 == 1 ? 0 : uint8_t(i * i / 1000);
    ASSERT_EQ(pixels->RasterIO(GF_Write, 0, 0, width, height, values.data(), width, height, GDT_Byte, bands, nullptr, 0, 0, 0, nullptr),
              CE_None);
    for (const auto& strips : cases) {
        CPLStringList options;
        for (const char* option : {"INTERLEAVE=PIXEL", "COMPRESS=PACKBITS", "SPARSE_OK=YES"}) options.AddString(option);
        options.SetNameValue("BLOCKYSIZE", strips.rows);
        ASSERT_TRUE(GDALDatasetUniquePtr(GetGDALDriverManager()->GetDriverByName("GTiff")->CreateCopy(
            (folder / strips.rows).c_str(), pixels.get(), FALSE, options.List(), nullptr, nullptr)));
    }
    OtherProcess builder([&](OtherProcess&) {
        for (const auto& strips : cases) {
            GDALSetCacheMax64(strips.cache << 20);
            const int64_t before = bytesRead();
            // Bytes read cannot reveal that a strip is unpacked repeatedly from memory, so the
            // calls of the progress function are counted as well.
            int steps = 0;
            const auto counter = makeObject<Others>([&] { ++steps; });
            const ScopedOperation operation(counter.get());
            EXPECT_EQ(buildPyramid(folder / strips.rows, 3, strips.method), S_OK);
            EXPECT_LT(bytesRead() - before, 2 * int64_t(file_size(folder / strips.rows))) << strips.rows;
            EXPECT_LT(steps, 2 * height) << strips.rows;  // GDAL reads a tall strip once, but unpacks it again for each pass over its lines
        }
    });
    EXPECT_EQ(builder.end(), 0);
}

// GDAL's cache is too small for all, so that each thread flushes blocks of others to make room.
TEST(FileLevels, AreTheSameWhenManyAreMadeAtOnce) {
    // The levels of a build that ran alone are the measure for those of twelve that run together
    // and compete for the same cache.
    const ScopedPlainLocale plain;
    GDALAllRegister();
    constexpr int count = 12;
    // The second and third raster are wide and low, so a row of blocks is long. The last column
    // decides whether the file already has a level inside when the builds begin.
    const struct { int width, height, bands; GDALDataType type; bool areInside; } cases[] = {
        {1999, 1201, 3, GDT_Byte, false}, {19999, 601, 1, GDT_Int32, false}, {19999, 601, 2, GDT_Byte, true}};
    for (const auto& [width, height, bands, type, areInside] : cases) {
        const TemporaryFolder folder;
        std::vector<uint8_t> values(size_t(width) * size_t(height) * size_t(bands));
        for (size_t i = 0; i < values.size(); ++i) values[i] = uint8_t(i * i / 1000);
        CPLStringList options;
        for (const char* option : {areInside ? "INTERLEAVE=BAND" : "INTERLEAVE=PIXEL", "COMPRESS=LZW", "TILED=YES"})
            options.AddString(option);
        const auto fileOf = [&](int number) { return folder / (std::to_string(number) + ".tif"); };
        {
            const GDALDatasetUniquePtr first(
                GetGDALDriverManager()->GetDriverByName("GTiff")->Create(fileOf(0).c_str(), width, height, bands, type, options.List()));
            const CPLErr written =
                first->RasterIO(GF_Write, 0, 0, width, height, values.data(), width, height, GDT_Byte, bands, nullptr, 0, 0, 0, nullptr);
            ASSERT_EQ(written, CE_None);
            // The method "NONE" creates a level but does not fill it. The number of factors is
            // areInside: with 1 the file gets an empty level at half size, with 0 it gets none. It
            // is the same for the copies, since they are made only after this file is closed.
            const int half = 2;
            ASSERT_EQ(first->BuildOverviews("NONE", areInside, &half, 0, nullptr, nullptr, nullptr, nullptr), CE_None);
        }
        for (int i = 1; i <= count; ++i) copy_file(fileOf(0), fileOf(i));
        // A checksum of each level is enough to compare files, and a missing level shows as a
        // shorter list.
        const auto sumsOf = [&](int number) {
            std::vector<int> sums;
            const GDALDatasetUniquePtr file(GDALDataset::Open(fileOf(number).c_str()));
            for (GDALRasterBand* band : file->GetBands())
                for (int i = 0; i < band->GetOverviewCount(); ++i) {
                    GDALRasterBand* const level = band->GetOverview(i);
                    sums.push_back(GDALChecksumImage(level, 0, 0, level->GetXSize(), level->GetYSize()));
                }
            return sums;
        };
        OtherProcess builder([&](OtherProcess&) {
            // The reference is built first, before the cache is reduced and before there are other
            // threads.
            EXPECT_EQ(buildPyramid(fileOf(0), 4), S_OK);
            GDALSetCacheMax64(4 << 20);
            std::vector<std::thread> threads;
            for (int i = 1; i <= count; ++i) threads.emplace_back([&, i] { EXPECT_EQ(buildPyramid(fileOf(i), 4), S_OK); });
            // The levels are read only when the builds have ended, so the comparison does not
            // compete with them.
            for (std::thread& thread : threads) thread.join();
            for (int i = 1; i <= count; ++i) EXPECT_EQ(sumsOf(i), sumsOf(0)) << i << " of " << width;
        });
        EXPECT_EQ(builder.end(), 0);
    }
}

// By default, their levels get the colour space of the file, which other compressions do not support.
TEST(FileLevels, BelongToMaskedPhotosInJpegToo) {
    const ScopedPlainLocale plain;
    GDALAllRegister();
    const TemporaryFolder folder;
    const auto path = folder / "a.tif";
    {
        CPLStringList options;
        // The colours are stored as brightness and colour differences, which the file passes on to
        // its levels unless told otherwise.
        for (const char* option : {"COMPRESS=JPEG", "PHOTOMETRIC=YCBCR"}) options.AddString(option);
        const GDALDatasetUniquePtr file(
            GetGDALDriverManager()->GetDriverByName("GTiff")->Create(path.c_str(), 64, 64, 3, GDT_Byte, options.List()));
        for (GDALRasterBand* band : file->GetBands()) ASSERT_EQ(band->Fill(100), CE_None);
    }
    const auto dataset = openDataset(path);
    // The missing square begins at a multiple of 16 and is 16 wide, so it covers whole blocks of
    // JPEG, and the pixels beside it keep their 100.
    check(query<IRasterEdit>(fullRaster(dataset.get()))
              ->Write(makePnt(16, 0).get(), makeBlock(3, 16, 16, rstPixelU8, std::vector<double>(3 * 16 * 16, NAN)).get()));
    check(query<IRasterDataset3>(dataset)->RefreshRasterBlocks());
    EXPECT_EQ(buildPyramid(path, 2), S_OK);
    EXPECT_TRUE(hasPyramid(path));
    // Pixels 7 and 8 at half size stand for columns 14 and 15, and 16 and 17: the last valid ones
    // and the first missing ones.
    EXPECT_EQ(pixelsAtHalf(path, 64, 7, 2), "100 . | 100 . | 100 .");
}

// GDAL rounds the sizes of levels down when it makes a cloud-optimised TIFF, and up in others.
TEST(FileLevels, AreFoundWhicheverWayTheyWereRounded) {
    GDALAllRegister();
    const TemporaryFolder folder;
    const auto path = folder / "a.tif";
    constexpr int32_t columns = 603, rows = 405;
    // Each value is its own position: the column plus ten times the row, measured to the centre of
    // the pixel. A shift in a level therefore appears as a difference in value, ten times as large
    // for rows.
    const auto ramp = [](int32_t column, int32_t row, int32_t) { return column + 0.5 + 10 * (row + 0.5); };
    makeFile(folder / "ramp.tif", {.columns = columns, .rows = rows, .type = rstPixelF32, .value = ramp}).reset();
    {
        const ScopedPlainLocale plain;
        const GDALDatasetUniquePtr source(GDALDataset::Open((folder / "ramp.tif").c_str()));
        CPLStringList options;
        for (const char* option : {"BLOCKSIZE=128", "OVERVIEW_RESAMPLING=BILINEAR"}) options.AddString(option);
        GDALDatasetUniquePtr(GetGDALDriverManager()->GetDriverByName("COG")->CreateCopy(path.c_str(), source.get(), FALSE, options.List(),
                                                                                       nullptr, nullptr)).reset();
    }
    // Used for both kinds of rounding with the same tolerances, so callers cannot tell them apart
    // by the pixels.
    const auto expectLevels = [&](int32_t wanted, const char* when) {
        const auto dataset = openDataset(path);
        int32_t levels = 0;
        query<IRasterPyramid3>(dataset)->get_PyramidLevel(&levels);
        EXPECT_EQ(levels, wanted) << when;
        const auto last = makeBlock(1, 1, 1, rstPixelF32);  // callers count the pixels of a level as if it were rounded up
        // Asks for pixel (301, 202) of level 1. Rounded up, the level has 302 x 203 pixels and
        // this is the last one; rounded down, it has 301 x 202 and ends before it. A value near
        // the lower right corner is expected either way.
        check(query<IRasterDataset3>(dataset)
                  ->ReadPyramidBlock(makePnt(columns / 2, rows / 2).get(), 1, fullRaster(dataset.get()).get(), last.get()));
        EXPECT_NEAR(planeOf(last.get(), 0).as<float>()[0], columns + 10 * rows, 25) << when;
        for (const int32_t factor : {2, 3, 4, 8}) {
            const auto raster = fullRaster(dataset.get());
            // Close to the far corner, because an error of scale grows with the distance from the
            // origin. At half size the width is 301, so column 297 has its centre at 297.5 x 603 /
            // 301 = 595.99. With a factor of exactly 2 it would be 595, and the rows would add an
            // error of almost 10, far above the tolerance. A factor of 3 lies between two levels.
            const int32_t width = columns / factor, height = rows / factor, x = width - 4, y = height - 4;
            query<IRasterProps>(raster)->put_Width(width);
            query<IRasterProps>(raster)->put_Height(height);
            raster->put_ResampleMethod(rstResampleBilinear);
            const double exact = (x + 0.5) * columns / width + 10 * (y + 0.5) * rows / height;
            EXPECT_NEAR(readPixels(raster.get(), x, y, 1, 1)[0], exact, 0.1) << when << " 1 / " << factor;
        }
    };
    expectLevels(3, "cloud-optimised");
    std::stringstream content;
    content << std::ifstream(path).rdbuf();
    std::string text = content.str();
    // Both texts have 12 characters: the space after the line gives way to the longer word.
    // Positions in a TIFF are absolute, so a change in length would make the rest of the file
    // unreadable.
    text.replace(text.find("EDITION=NO\n "), 12, "EDITION=YES\n");  // other programs leave that, and then it may be edited here too
    std::ofstream(path) << text;
    const auto dataset = openDataset(path);
    const auto eighth = fullRaster(dataset.get());
    // The raster still has its full size here, so the sevens go to the first 32 x 32 pixels of the
    // file. It is reduced only afterwards, to look at them through the coarsest level.
    check(query<IRasterEdit>(eighth)->Write(makePnt(0, 0).get(), makeBlock(1, 32, 32, rstPixelF32, std::vector<double>(1024, 7)).get()));
    check(query<IRasterDataset3>(dataset)->RefreshRasterBlocks());
    query<IRasterProps>(eighth)->put_Width(columns / 8);
    query<IRasterProps>(eighth)->put_Height(rows / 8);
    EXPECT_EQ(pixels(eighth.get(), 0, 0, 1, 1), "7");
    EXPECT_EQ(buildPyramid(path, 5, rstResampleAverage), S_OK);
    expectLevels(5, "built again");
    // GDAL counts them itself. More than five would mean that the old levels, which were rounded
    // down, are still in the file next to the new ones.
    EXPECT_EQ(GDALDatasetUniquePtr(GDALDataset::Open(path.c_str()))->GetRasterBand(1)->GetOverviewCount(), 5);
}

TEST(FileLevels, ShowPixelsInTheirPlaceOnMapsThatAreCoarser) {
    const TemporaryFolder folder;
    constexpr int32_t columns = 4160, rows = 4480;  // too many to read them all
    makeFile(folder / "a.tif", {.columns = columns, .rows = rows, .type = rstPixelU16, .value = [](int32_t column, int32_t, int32_t) {
        return 10 * column;
    }}).reset();
    ASSERT_EQ(buildPyramid(folder / "a.tif", 3, rstResampleAverage), S_OK);
    const auto raster = fullRaster(openDataset(folder / "a.tif").get());
    // A twentieth is coarser than the third level, so the pixels have to be resampled from it and
    // a shift of half a pixel would show.
    query<IRasterProps>(raster)->put_Width(columns / 20);
    query<IRasterProps>(raster)->put_Height(rows / 20);
    raster->put_ResampleMethod(rstResampleBilinear);
    // Pixel 100 has its centre at 100.5 x 20 = 2010 columns from the left edge. A column's value
    // belongs to its centre, half a pixel further on than its index, hence the 0.5: 20095 is
    // expected. The tolerance of 2 is a fifth of a column.
    EXPECT_NEAR(readPixels(raster.get())[100], 10 * (100.5 * 20 - 0.5), 2);
}

TEST(FileLevels, KeepTransparencyAndClasses) {
    const ScopedPlainLocale plain;
    const TemporaryFolder folder;
    const auto path = folder / "classes.tif", transparent = folder / "transparent.tif";
    // Reads the first pixel of the first level by GDAL. The -1 stays if the read fails, and no
    // test here expects it.
    const auto firstOfLevel = [](const std::filesystem::path& path, int band) {
        double value = -1;
        const GDALDatasetUniquePtr file(GDALDataset::Open(path.c_str()));
        GDALRasterBand* const level = file->GetRasterBand(band)->GetOverview(0);
        EXPECT_EQ(level->RasterIO(GF_Read, 0, 0, 1, 1, &value, 1, 1, GDT_Float64, 0, 0, nullptr), CE_None);
        return value;
    };
    // Twos and zeros alternate, so the mean is 1, a class that would not exist in the raster.
    makeFile(path, {.columns = 8, .rows = 8, .value = [](int32_t column, int32_t, int32_t) { return column % 2 ? 0 : 2; }}).reset();
    ASSERT_EQ(buildPyramid(path, 1, rstResampleAverage), S_OK);
    check(query<IRasterDatasetEdit>(openDataset(path))->AlterColormap(redMap().get()));  // then the pixels are classes
    const auto dataset = openDataset(path);
    // The pixel is in the far corner of the row, so the first pixel of the level has the same
    // sources as before. The edit only causes the levels to be rebuilt.
    check(query<IRasterEdit>(fullRaster(dataset.get()))->Write(makePnt(7, 0).get(), makeBlock(1, 1, 1, rstPixelU8, {1}).get()));
    check(query<IRasterDataset3>(dataset)->RefreshRasterBlocks());
    // The levels were built as averages, but numbers of classes must not be mixed: after the edit
    // the pixel is one that occurs, and not 1.
    EXPECT_EQ(firstOfLevel(path, 1), 2);

    CPLStringList options;
    options.AddString("ALPHA=YES");
    GDALDriver* const driver = GetGDALDriverManager()->GetDriverByName("GTiff");
    // Nothing is written, so the second band, which is the transparency, is zero throughout.
    GDALDatasetUniquePtr(driver->Create(transparent.c_str(), 8, 8, 2, GDT_Float32, options.List())).reset();
    ASSERT_EQ(buildPyramid(transparent, 1, rstResampleAverage), S_OK);
    // Fully transparent must remain so in the level, rather than be taken for missing or filled
    // in.
    EXPECT_EQ(firstOfLevel(transparent, 2), 0);
}

// Another program makes a mask and levels while the file is open here.
TEST(FileLevels, FollowEditsWhoeverMadeThem) {
    for (const auto& [name, format] : {std::pair("a.tif", L"TIFF"), {"a.dat", L"ENVI"}}) {
        const TemporaryFolder folder;
        makeFile(folder / name, {.columns = 64, .rows = 64, .value = [](int32_t, int32_t, int32_t) { return 7; }}, format).reset();
        // Opened before the other program begins, so whatever this dataset knows about mask and
        // levels is out of date when the edit comes.
        const auto dataset = openDataset(folder / name);
        {
            const ScopedPlainLocale plain;
            const GDALDatasetUniquePtr other(GDALDataset::Open((folder / name).c_str(), GDAL_OF_UPDATE));
            const int factor = 2;
            ASSERT_EQ(other->CreateMaskBand(GMF_PER_DATASET), CE_None);  // all are missing
            ASSERT_EQ(other->BuildOverviews("NEAREST", 1, &factor, 0, nullptr, nullptr, nullptr, nullptr), CE_None);
        }
        check(query<IRasterEdit>(fullRaster(dataset.get()))
                  ->Write(makePnt(10, 10).get(), makeBlock(1, 2, 2, rstPixelU8, {5, 5, 5, 5}).get()));
        check(query<IRasterDataset3>(dataset)->RefreshRasterBlocks());
        // The four edited pixels are valid and those around them missing, so the edit was entered
        // in a mask that did not exist when the dataset was opened.
        EXPECT_EQ(pixels(fullRaster(openDataset(folder / name).get()).get(), 9, 10, 4, 1), ". 5 5 .") << name;
        EXPECT_TRUE(hasPyramid(folder / name)) << name;
        // Columns 10 and 11 are pixel 5 at half size. A level that was left alone would be missing
        // there.
        EXPECT_EQ(pixelsAtHalf(folder / name, 64, 4, 3), ". 5 .") << name;
    }
}

TEST(FileLevels, AreNeverAPictureThatAMosaicNames) {
    const TemporaryFolder folder;
    const auto seven = [](int32_t, int32_t, int32_t) { return 7; };
    makeFile(folder / "10m.tif", {.columns = 30, .rows = 30, .value = seven}).reset();
    makeFile(folder / "30m.tif", {.columns = 10, .rows = 10, .value = seven}).reset();
    // For GDAL the picture named in the Overview element is a level of the mosaic, although it is
    // a raster in its own right. Building must neither replace nor delete it.
    std::ofstream(folder / "a.vrt") << R"(<VRTDataset rasterXSize="30" rasterYSize="30"><VRTRasterBand dataType="Byte" band="1">
        <SimpleSource><SourceFilename relativeToVRT="1">10m.tif</SourceFilename></SimpleSource>
        <Overview><SourceFilename relativeToVRT="1">30m.tif</SourceFilename><SourceBand>1</SourceBand></Overview>
        </VRTRasterBand></VRTDataset>)";
    // Refused as a whole: levels in a file next to the mosaic would not be an alternative either,
    // so none may be left behind.
    EXPECT_EQ(buildPyramid(folder / "a.vrt", 1), E_NOTIMPL);
    EXPECT_TRUE(exists(folder / "30m.tif"));
    EXPECT_FALSE(exists(folder / "a.vrt.ovr"));
}

TEST(FileLevels, AreWholeOrNotThere) {
    using Clock = std::chrono::steady_clock;
    constexpr int32_t size = 1500;
    for (const auto& [name, format] : {std::pair("a.png", L"PNG"), {"a.tif", L"TIFF"}}) {  // levels beside a file, and inside, as its mask
        const TemporaryFolder folder;
        const auto path = folder / name, levels = folder / (std::string(name) + ".ovr"), original = folder / "original";
        // Tells the parent when the build is about to begin. The parent waits for that, so the
        // time until the kill is measured from the build and not from the start of the process.
        const auto build = [&](OtherProcess& parent) {
            GDALSetCacheMax64(1 << 20);  // so that levels reach the disk bit by bit
            parent.tell();
            EXPECT_EQ(buildPyramid(path, 2), S_OK);
        };
        OtherProcess maker([&](OtherProcess& parent) {
            // Only the first column is missing, which gives the TIFF a mask. At half size column 0
            // is affected, so the reader begins at column 1 and expects nothing but sevens.
            const auto sevens = [](int32_t column, int32_t, int32_t) { return column ? 7 : NAN; };
            makeFile(path, {.columns = size, .rows = size, .value = sevens}, format).reset();
            // Copied before the first build, so that each attempt can start with a file that has
            // no levels.
            std::filesystem::copy_file(path, original);
            build(parent);
        });
        maker.await();
        const auto start = Clock::now();
        ASSERT_EQ(maker.end(), 0);
        // The time of an undisturbed build, by which the moments of the kills are spread.
        const auto whole = Clock::now() - start;
        constexpr int kills = 12;
        for (int moment = 0; moment < kills; ++moment) {
            // Needed for levels beside the file. Those inside disappear with the copy that
            // overwrites it.
            std::filesystem::remove(levels);
            std::filesystem::copy_file(original, path, std::filesystem::copy_options::overwrite_existing);
            OtherProcess killed(build);
            killed.await();
            // The first kill comes at once, the last after eleven twelfths of the time, so that
            // different stages of writing are interrupted.
            std::this_thread::sleep_for(whole * moment / kills);
            killed.endNow();
            // A process of its own opens the file without anything that was cached earlier.
            // Unfinished levels would show other values than 7; if there are none, the raster
            // itself supplies the sevens.
            OtherProcess reader([&](OtherProcess&) {
                const auto raster = fullRaster(openDataset(path).get());
                query<IRasterProps>(raster)->put_Width(size / 2);
                query<IRasterProps>(raster)->put_Height(size / 2);
                for (const double value : readPixels(raster.get(), 1)) ASSERT_EQ(value, 7);
            });
            EXPECT_EQ(reader.end(), 0) << name << moment;
        }
        std::filesystem::copy_file(original, path, std::filesystem::copy_options::overwrite_existing);
        // Kills may leave unfinished files behind, whose names begin with a tilde. A build that
        // runs to its end must clear them away.
        OtherProcess last(build);
        EXPECT_EQ(last.end(), 0);
        for (const auto& file : std::filesystem::directory_iterator(folder.path()))
            EXPECT_NE(file.path().filename().string()[0], '~') << file;
    }
}

TEST(FileLevels, AreNotWrittenThroughLinks) {
    const TemporaryFolder folder;
    makeFile(folder / "a.png", {.columns = 300, .rows = 300}, L"PNG").reset();
    std::ofstream(folder / "letter") << "dear";
    std::filesystem::path unfinished;
    // Unfinished levels exist only during the build, so their name is noted while it runs. The
    // next build is expected to use the same name.
    const auto observer = makeObject<Others>([&] {
        for (const std::filesystem::path& file : std::filesystem::directory_iterator(folder.path()))
            if (file.filename().string().starts_with('~')) unfinished = file;
    });
    {
        const ScopedOperation operation(observer.get());
        EXPECT_EQ(buildPyramid(folder / "a.png", 1), S_OK);
    }
    // A link cannot be created where a file exists.
    remove(folder / "a.png.ovr");
    // Each name that the build might write to now leads to the letter: the levels, the levels of
    // the mask, and the unfinished file.
    for (const auto& link : {folder / "a.png.ovr", folder / "a.png.msk.ovr", unfinished}) create_symlink(folder / "letter", link);
    EXPECT_EQ(buildPyramid(folder / "a.png", 1), S_OK);
    EXPECT_TRUE(hasPyramid(folder / "a.png"));
    std::string text;
    std::ifstream(folder / "letter") >> text;
    // The build replaced the links themselves. Had it opened one of them for writing, the letter
    // would contain pixels.
    EXPECT_EQ(text, "dear");
}

TEST(FileLevels, AreNextToTheMaskWhateverGdalPrefers) {
    const TemporaryFolder folder;
    makeFile(folder / "a.tif", {.columns = 300, .rows = 300, .value = [](int32_t column, auto...) { return column ? 7 : NAN; }}).reset();
    // Asks GDAL to keep levels next to a TIFF. The mask is inside, and levels without it would not
    // count, so the request must not be followed.
    const CPLConfigOptionSetter beside("TIFF_USE_OVR", "YES", false);
    EXPECT_EQ(buildPyramid(folder / "a.tif", 1), S_OK);
    EXPECT_TRUE(hasPyramid(folder / "a.tif"));
}

TEST(FileLevels, EndWhereNothingIsLeftToHalve) {
    const TemporaryFolder folder;
    for (const auto& [name, columns, rows] : {std::tuple("a.png", 1000, 2000), {"b.png", 7, 9}, {"c.png", 1, 700}}) {
        makeFile(folder / name, {.columns = columns, .rows = rows, .value = [](int32_t, int32_t, int32_t) { return 7; }}, L"PNG").reset();
        // Thirteen halvings are more than any of these sizes allow: 7 columns are down to 1 after
        // three. The call succeeds all the same, with as many levels as there can be.
        EXPECT_EQ(buildPyramid(folder / name, 13), S_OK) << name;
        // With a single column there is nothing to halve, whatever the number of rows, so success
        // here means no levels.
        EXPECT_EQ(hasPyramid(folder / name), columns > 1) << name;
    }
}

TEST(FileLevels, StayWhenASmallRasterIsToGetWhatItNeeds) {
    const TemporaryFolder folder;
    makeFile(folder / "a.tif", {.columns = 64, .rows = 64}).reset();
    // The order matters, since each step finds what the one before left. With -1 the builder
    // decides: a raster of 64 x 64 needs no levels and gets none, but those that were asked for
    // stay. Only 0 removes them.
    for (const auto& [levels, areThere] : {std::pair(-1, false), {2, true}, {-1, true}, {0, false}}) {
        EXPECT_EQ(buildPyramid(folder / "a.tif", levels), S_OK);
        EXPECT_EQ(hasPyramid(folder / "a.tif"), areThere) << levels;
    }
}

TEST(FileLevels, AreMadeAnewTogetherThoughFewerAreNeeded) {
    const TemporaryFolder folder;
    const auto path = folder / "a.tif";
    // Columns of 0 and 100 alternate, so the nearest method gives one of these numbers, whereas an
    // average gives 50.
    makeFile(path, {.columns = 512, .rows = 512, .value = [](int32_t column, int32_t, int32_t) { return column % 2 * 100; }}).reset();
    {
        const ScopedPlainLocale plain;
        const GDALDatasetUniquePtr other(GDALDataset::Open(path.c_str(), GDAL_OF_UPDATE));
        // Three levels, more than the builder would choose for this size.
        const int factors[] = {2, 4, 8};
        ASSERT_EQ(other->BuildOverviews("NEAREST", 3, factors, 0, nullptr, nullptr, nullptr, nullptr), CE_None);
    }
    EXPECT_EQ(buildPyramid(path, -1, rstResampleAverage), S_OK);
    const auto raster = fullRaster(openDataset(path).get());
    query<IRasterProps>(raster)->put_Width(64);
    query<IRasterProps>(raster)->put_Height(64);
    // An eighth is the size of the third level. If only the levels that are needed had been made
    // anew, the old one would still be here, and would not show 50.
    EXPECT_EQ(pixels(raster.get(), 0, 0, 2, 1), "50 50");
}

// Otherwise they would show old pixels.
TEST(FileLevels, AreNotBuiltWhileAnotherProcessWrites) {
    const TemporaryFolder folder;
    makeFile(folder / "a.png", {.columns = 40, .rows = 40}, L"PNG").reset();
    // A lock of this kind belongs to the opened file and not to the process, so this separate
    // opening competes with the builder as another process would.
    const int other = open((folder / "a.png").c_str(), O_RDONLY);
    bool wasRefused = false;
    const auto writer = makeObject<Others>([&] {
        // LOCK_NB makes the attempt return at once instead of waiting for the build, which could
        // not go on meanwhile. One refusal is enough, and a lock that was obtained is given back.
        wasRefused |= flock(other, LOCK_EX | LOCK_NB) != 0;
        flock(other, LOCK_UN);
    });
    const ScopedOperation operation(writer.get());
    EXPECT_EQ(buildPyramid(folder / "a.png", 1), S_OK);
    EXPECT_TRUE(wasRefused);
    // This does two things: it shows that the builder has released its lock, and it holds the lock
    // for the next build, which must be turned away rather than wait.
    EXPECT_EQ(flock(other, LOCK_EX | LOCK_NB), 0);
    EXPECT_EQ(buildPyramid(folder / "a.png", 1), E_PENDING);
    close(other);
}

TEST(FileLevels, AreNotLeftToARasterThatTookTheName) {
    const TemporaryFolder folder;
    for (const char* name : {"a.png", "b.png"}) makeFile(folder / name, {.columns = 40, .rows = 40}, L"PNG").reset();
    // There are levels to begin with, so the build that follows is about to replace a file that
    // belonged to the old raster.
    ASSERT_EQ(buildPyramid(folder / "a.png", 1), S_OK);
    // In the middle of the build another raster takes the name, as when a program saves a new file
    // over the old one. The rename of the C library is used because it only returns an error when
    // b.png is gone, which is the case from the second call on.
    const auto saver = makeObject<Others>([&] {
        std::filesystem::remove(folder / "a.png.ovr");
        rename((folder / "b.png").c_str(), (folder / "a.png").c_str());
    });
    const ScopedOperation operation(saver.get());
    // The new levels were made from a raster that no longer has this name. They must be discarded,
    // since next to the new file they would be taken for its own.
    EXPECT_EQ(buildPyramid(folder / "a.png", 1), RASTER_E_OPEN);
    EXPECT_FALSE(std::filesystem::exists(folder / "a.png.ovr"));
}

TEST(FileLevels, MayGoWhileOthersReadThem) {
    const TemporaryFolder folder;
    makeFile(folder / "a.png", {.columns = 40, .rows = 40, .value = [](int32_t, int32_t, int32_t) { return 7; }}, L"PNG").reset();
    // Readers and builder share this one dataset, so levels are deleted and made while reads
    // through the same object are under way.
    const auto dataset = openDataset(folder / "a.png");
    std::atomic<bool> done = false;
    std::atomic<int> failed = 0;
    std::vector<std::thread> readers;
    for (int i = 0; i < 4; ++i)
        readers.emplace_back([&] {
            // Each thread has a raster of its own, at the size of the level, so that its reads
            // depend on whether the level is there.
            const auto raster = fullRaster(dataset.get());
            query<IRasterProps>(raster)->put_Width(20);
            query<IRasterProps>(raster)->put_Height(20);
            const auto block = makeBlock(1, 20, 20, rstPixelU8);
            while (!done) failed += raster->Read(makePnt(0, 0).get(), block.get()) != S_OK || pixelsOfBlock(block.get())[0] != '7';
        });
    // Builds one level and deletes it in turn, fifty times each.
    for (int i = 0; i < 100; ++i) EXPECT_EQ(query<IRasterPyramid3>(dataset)->BuildPyramid(1 - i % 2, rstResampleNearest), S_OK);
    done = true;
    // The threads use the dataset and the counters, so they must end before these are checked and
    // destroyed.
    for (std::thread& reader : readers) reader.join();
    EXPECT_EQ(failed, 0);
}

// GDAL hides levels and masks from writers that may only read them. In a folder with the sticky bit they cannot be replaced either, nor in
// a read-only one.
TEST(FileLevels, OfColleaguesFollowEditsOrForbidThem) {
    if (geteuid() != 0) GTEST_SKIP() << "only the superuser can become somebody else";
    // The option decides where GDAL puts the levels, and the mode who may read or write them. The
    // last column is what an edit returns in a folder with the sticky bit.
    const struct { const char* name; const wchar_t* format; bool hasMask; const char* option; mode_t mode; HRESULT ifSticky; } cases[] = {
        {"a.tif", L"TIFF", false, "TIFF_USE_OVR", 0440, STG_E_ACCESSDENIED},
        {"a.tif", L"TIFF", true, "TIFF_USE_OVR", 0440, STG_E_ACCESSDENIED},
        {"a.dat", L"ENVI", false, "TIFF_USE_OVR", 0440, STG_E_ACCESSDENIED},
        {"a.dat", L"ENVI", false, "TIFF_USE_OVR", 0400, STG_E_ACCESSDENIED},  // only their owner can read how many levels there are
        {"a.img", L"IMAGINE Image", false, "HFA_USE_RRD", 0440, STG_E_ACCESSDENIED},  // a.rrd
        {"a.tif", L"TIFF", false, "USE_RRD", 0440, S_OK}};  // a.aux, which is ignored once there are new ones
    for (const auto& [name, format, hasMask, option, mode, ifSticky] : cases)
        for (const auto& [ofFolder, expected] : {std::pair(0777, S_OK), {01777, ifSticky}, {0755, STG_E_ACCESSDENIED}}) {
            const TemporaryFolder folder;
            const auto path = folder / name;
            actAs(0, [&] {
                makeFile(path, {.columns = 64, .rows = 64, .value = [](auto...) { return 7; }}, format).reset();
                const ScopedPlainLocale plain;
                // The mask goes into a file next to the TIFF, so that it can have other
                // permissions than the raster.
                CPLSetConfigOption("GDAL_TIFF_INTERNAL_MASK", "NO");
                CPLSetConfigOption(option, "YES");
                const GDALDatasetUniquePtr file(GDALDataset::Open(path.c_str(), GDAL_OF_UPDATE));
                const int factor = 2;
                EXPECT_TRUE(!hasMask || file->CreateMaskBand(GMF_PER_DATASET) == CE_None);  // all are missing
                EXPECT_EQ(file->BuildOverviews("NEAREST", 1, &factor, 0, nullptr, nullptr, nullptr, nullptr), CE_None);
            });
            for (const std::filesystem::path& file : std::filesystem::directory_iterator(folder.path())) {
                ASSERT_EQ(chown(file.c_str(), anna, team), 0);
                // The raster and its header can be written by the team; the levels and the mask
                // keep the restrictive mode. So the edit itself would be possible, and only its
                // consequences are not.
                ASSERT_EQ(chmod(file.c_str(), file == path || file.extension() == ".hdr" ? 0660 : mode), 0);
            }
            ASSERT_EQ(chmod(folder.path().c_str(), mode_t(ofFolder)), 0);
            const auto look = [&] {
                // Where there is a mask, whatever was not edited is missing. A refused edit must
                // leave the edited place like its neighbours.
                const std::string others = hasMask ? "." : "7", edited = expected == S_OK ? "5" : others;
                // Columns 11 and 12: the last that was edited, and the first that was not.
                EXPECT_EQ(pixels(fullRaster(openDataset(path).get()).get(), 11, 10, 2, 1), edited + " " + others) << path;
                EXPECT_EQ(pixelsAtHalf(path, 64, 5, 2), edited + " " + others) << path;
                const GDALDatasetUniquePtr file(GDALDataset::Open(path.c_str()));
                uint8_t value = 0;  // as other programs show it
                // Reducing 2 x 2 pixels to one makes GDAL take the level. It returns the stored
                // number even where the mask says missing, hence 7 and not a gap when the edit is
                // refused.
                EXPECT_EQ(file->RasterIO(GF_Read, 10, 10, 2, 2, &value, 1, 1, GDT_Byte, 1, nullptr, 0, 0, 0, nullptr), CE_None);
                EXPECT_EQ(value, expected == S_OK ? 5 : 7) << path;
            };
            actAs(bert, [&] {
                const auto dataset = openDataset(path);
                // The refusal must come with the write. If it came later, the raster would already
                // contain pixels that its levels do not show.
                EXPECT_EQ(query<IRasterEdit>(fullRaster(dataset.get()))
                              ->Write(makePnt(10, 10).get(), makeBlock(1, 2, 2, rstPixelU8, {5, 5, 5, 5}).get()),
                          expected) << path;
                // Succeeds in both cases: after a refusal there is nothing left to bring into the
                // file.
                EXPECT_EQ(query<IRasterDataset3>(dataset)->RefreshRasterBlocks(), S_OK) << path;
                look();
            });
            // Owner and superuser may open files that are closed to the colleague, so they could
            // be shown levels that he is not. They must see the same pixels.
            for (const uid_t user : {anna, uid_t(0)}) actAs(user, look);
            for (const auto& file : std::filesystem::directory_iterator(folder.path()))
                EXPECT_EQ(file.status().permissions() & std::filesystem::perms::others_all, std::filesystem::perms::none) << file;
        }
}

}
