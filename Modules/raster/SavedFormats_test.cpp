// Saves every kind of raster in every format: the new file shows the same pixels, here and in other programs, or saving fails.
#include <array>
#include <cmath>
#include <complex>
#include <thread>
#include <gdal_priv.h>
#include <gmock/gmock.h>
#include "Modules/testing/testing.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

// The limits are the values that specOf puts into the raster. Those of F32 are float literals, so
// they survive storage as float exactly and can be compared without a tolerance.
struct Type { rstPixelType type; const char* name; double lowest, highest; };
constexpr Type types[] = {{rstPixelU1, "U1", 0, 1},
                          {rstPixelU4, "U4", 0, 15},
                          {rstPixelU8, "U8", 0, 255},
                          {rstPixelS8, "S8", -128, 127},
                          {rstPixelU16, "U16", 0, 65535},
                          {rstPixelS16, "S16", -32768, 32767},
                          {rstPixelU32, "U32", 0, 4294967295},
                          {rstPixelS32, "S32", -2147483648.0, 2147483647},
                          {rstPixelF32, "F32", -1e38f, 1e38f},
                          {rstPixelF64, "F64", -1.7e308, 1.7e308}};
// How pixels are missing: NoData marks them by the type's highest value, Mask leaves out the same
// places in all bands, and BandMasks leaves out different places in each band.
enum Missing { None, NoData, Mask, BandMasks };

struct Format {
    const wchar_t* name;
    const char* ending;
    // Tells which rasters a format may refuse, by default none. It is only asked after saving has
    // failed: a listed raster that is saved all the same must still show the right pixels.
    bool (*refuses)(const Type& type, int32_t bands, Missing missing) = [](const Type&, int32_t, Missing) { return false; };
};
// Relies on the order of the enumeration, in which U1 and U4 come before U8.
bool isByte(const Type& type) { return type.type <= rstPixelU8; }
const Format formats[] =
    {{L"TIFF", ".tif"},
     {L"COG", ".tif"},
     {L"IMAGINE Image", ".img"},
     {L"BIL", ".bil", [](const Type& type, int32_t, Missing) { return type.type == rstPixelF64; }},
     {L"ENVI", ".dat", [](const Type& type, int32_t, Missing) { return type.type == rstPixelS8; }},
     {L"NITF", ".ntf", [](const Type& type, int32_t, Missing) { return type.type == rstPixelS8 || type.type == rstPixelF64; }},
     {L"BMP", ".bmp", [](const Type& type, int32_t, Missing missing) { return !isByte(type) || missing == Mask; }},
     {L"PNG", ".png",
      [](const Type& type, int32_t bands, Missing) {
          // The second condition excludes U1 and U4 with several bands, as their highest values
          // are 1 and 15.
          return !(isByte(type) || type.type == rstPixelU16) || (bands > 1 && type.highest < 255);
      }},
     {L"GIF", ".gif", [](const Type& type, int32_t bands, Missing) { return !isByte(type) || bands > 1; }},
     {L"JP2", ".jp2", [](const Type& type, int32_t, Missing) { return type.type == rstPixelS8 || type.highest > 65535; }},
     {L"MRF", ".mrf", [](const Type& type, int32_t, Missing) { return type.type == rstPixelS8; }},
     {L"NetCDF", ".nc", [](const Type& type, int32_t bands, Missing) { return type.type == rstPixelS8 || bands > 1; }},
     {L"Zarr", ".zarr", [](const Type& type, int32_t bands, Missing) { return type.type == rstPixelS8 || bands > 1; }}};


// The type's limits, its middle, and steps between, so that no value is unused by chance.
RasterSpec specOf(const Type& type, int32_t bands, Missing missing) {
    RasterSpec spec{.columns = 23,
                    .rows = 17,
                    .bands = bands,
                    .type = type.type,
                    .left = 500012.5,
                    .bottom = 5200007.25,
                    .cellSize = 30.04,
                    .wkid = 32633};
    // The highest value now means missing, so no valid pixel may have it: place 1 gives it up
    // below, and the remainders stay under it.
    if (missing == NoData) spec.noData = type.highest;
    // type is captured by value, so the returned function does not depend on the caller's object.
    // The 23 in place must equal spec.columns.
    spec.value = [type, missing](int32_t column, int32_t row, int32_t band) {
        const int32_t place = column + 23 * row;
        // NaN stands for a missing pixel. Places 3, 10, 17 and so on are missing; with BandMasks,
        // band 1 lacks 2, 9, 16 instead.
        if (missing != None && (place + (missing == BandMasks ? band : 0)) % 7 == 3) return double(NAN);
        if (place == 0) return type.lowest;
        if (place == 1 && missing != NoData) return type.highest;
        // Place 100 in band 1 gives 301 mod 250 = 51. For U4 the divisor is 15, so the values end
        // at 14; for U1 it is 1, so they are all 0 and only place 1 can hold a 1.
        return std::fmod(place * 3 + band, std::min(type.highest, 250.0));
    };
    return spec;
}

// The same string as from pixels(), read by GDAL alone.
std::vector<double> plainPixels(GDALDataset& file) {
    // One band follows the other, each row by row, which is the order that the comparison with
    // readPixels needs.
    std::vector<double> values;
    for (GDALRasterBand* band : file.GetBands()) {
        const size_t count = size_t(file.GetRasterXSize()) * size_t(file.GetRasterYSize());
        std::vector<double> pixels(count);
        std::vector<uint8_t> mask(count);
        // EXPECT is used because ASSERT works only in functions that return void.
        EXPECT_EQ(band->RasterIO(GF_Read, 0, 0, file.GetRasterXSize(), file.GetRasterYSize(), pixels.data(), file.GetRasterXSize(),
                                 file.GetRasterYSize(), GDT_Float64, 0, 0, nullptr),
                  CE_None);
        EXPECT_EQ(band->GetMaskBand()->RasterIO(GF_Read, 0, 0, file.GetRasterXSize(), file.GetRasterYSize(), mask.data(),
                                                file.GetRasterXSize(), file.GetRasterYSize(), GDT_Byte, 0, 0, nullptr),
                  CE_None);
        // GDAL can describe signed bytes by this metadata item while it delivers them as 0 to 255.
        // The casts restore the sign: 200 becomes -56.
        const char* kind = band->GetMetadataItem("PIXELTYPE", "IMAGE_STRUCTURE");
        int has = FALSE;
        const double noData = band->GetNoDataValue(&has);  // the mask of a PNG image applies to all bands
        for (size_t i = 0; i < count; ++i)
            values.push_back(!mask[i] || (has && pixels[i] == noData) ? NAN
                             : kind && EQUAL(kind, "SIGNEDBYTE")      ? int8_t(uint8_t(pixels[i]))
                                                                      : pixels[i]);
    }
    return values;
}

// Compares exactly, except that NaN equals NaN, since both mean a missing pixel. The sizes are
// compared first, so that one index serves both lists.
std::string firstDifference(const std::vector<double>& is, const std::vector<double>& wanted) {
    if (is.size() != wanted.size()) return std::to_string(is.size()) + " pixels in place of " + std::to_string(wanted.size());
    for (size_t i = 0; i < is.size(); ++i)
        if (is[i] != wanted[i] && !(std::isnan(is[i]) && std::isnan(wanted[i])))
            return "pixel " + std::to_string(i) + " is " + std::to_string(is[i]) + ", not " + std::to_string(wanted[i]);
    return "";
}

// Empty when all is well.
std::string trySave(const Format& format, const Type& type, int32_t bands, Missing missing) {
    // A folder for each attempt lets the threads use the same file names and makes any file left
    // after a refusal visible.
    const TemporaryFolder folder;
    const std::string name = std::string("a") + format.ending;
    const auto raster = makeRaster(specOf(type, bands, missing));
    const auto definition = create<IRasterStorageDef>(CLSID_RasterStorageDef);
    ComPtr<IRasterDataset> saved;
    if (query<ISaveAs2>(raster)->SaveAsRasterDataset(BString(String(name.c_str())), openFolder(folder.path()).get(), BString(format.name),
                                                     definition.get(), &saved)
        != S_OK) {
        ComPtr<IErrorInfo> error;
        BString text;
        // COM keeps the error object for each thread, so it must be fetched on the thread that
        // tried to save.
        if (GetErrorInfo(0, &error) == S_OK) error->GetDescription(&text);
        if (!std::filesystem::is_empty(folder.path())) return "refused, and leaves files";
        const bool mayRefuse = missing == BandMasks || format.refuses(type, bands, missing);
        // A refusal must pass all of these in turn: the text names the requested file, does not
        // mention an unfinished one, and the table allows it. Thus even a permitted refusal fails
        // the test if its message is of no use.
        return String(text).Find(String(name.c_str())) < 0 ? "refused without a word"
               : String(text).Find(L"unfinished") >= 0     ? "tells the name of a working file"
               : mayRefuse                                 ? ""
                                                           : "refused: " + String(text).ToUtf8();
    }
    // The saved dataset is let go first, so that both readers below open the file anew.
    saved.reset();
    const std::vector<double> wanted = readPixels(raster.get());
    if (const std::string found = firstDifference(readPixels(fullRaster(openDataset(folder / name).get()).get()), wanted); !found.empty())
        return found;
    const ScopedPlainLocale locale;
    const GDALDatasetUniquePtr plain(GDALDataset::Open((folder / name).c_str(), GDAL_OF_RASTER));
    if (!plain) return "GDAL cannot open it";
    if (const std::string found = firstDifference(plainPixels(*plain), wanted); !found.empty()) return "by GDAL " + found;
    double geo[6]{};
    plain->GetGeoTransform(geo);
    // geo[0] is the left edge and geo[1] the cell width, as set in specOf. A file without a
    // position fails too, because its left edge is then 0.
    if (std::fabs(geo[0] - 500012.5) > 0.01 || std::fabs(geo[1] - 30.04) > 0.001) return "lies elsewhere";
    // The zone is positive only in the north, so this also tells 32633 from its southern
    // counterpart.
    if (const OGRSpatialReference* reference = plain->GetSpatialRef(); !reference || reference->GetUTMZone() != 33)
        return "has no reference";
    int has = FALSE;
    // The call stands on the left of || because it sets has, which the right side reads.
    if (missing == NoData && (plain->GetRasterBand(1)->GetNoDataValue(&has) != type.highest || !has)) return "has no NoData value";
    return "";
}

}

TEST(SavedFormats, ShowTheSamePixelsOrRefuse) {
    // Drivers are registered once, before any thread needs them.
    GDALAllRegister();
    std::vector<std::thread> threads;
    for (const Format& format : formats) {
        // Each thread gets a copy of this closure. Its reference to format stays good after the
        // loop moves on, since it leads to an element of the static table.
        const auto tryAll = [&] {
            for (const Type& type : types)
                for (const int32_t bands : {1, 3})
                    for (const Missing missing : {None, NoData, Mask, BandMasks}) {
                        // A single band has no other band to differ from, so Mask already covers
                        // this case.
                        if (bands == 1 && missing == BandMasks) continue;
                        EXPECT_EQ(trySave(format, type, bands, missing), "")
                            << String(format.name).ToUtf8() << ' ' << type.name << ", bands: " << bands << ", missing: " << missing;
                    }
        };
        // Formats before it run at the same time, while the thread for Zarr, which comes after it,
        // starts only when this call returns.
        if (format.name == std::wstring_view(L"NetCDF")) tryAll();  // its library wants the main thread
        else threads.emplace_back(tryAll);
    }
    // Destroying a thread that has not been joined would end the process.
    for (std::thread& thread : threads) thread.join();
}

TEST(SavedFormats, KeepComplexPixels) {
    using Values = std::array<std::complex<float>, 2>;
    GDALAllRegister();
    const TemporaryFolder folder;
    // values is a copy that is either written to the file or filled from it, so one function
    // serves both ways; when writing, the result can be ignored.
    const auto exchange = [](GDALDataset& file, GDALRWFlag way, Values values) {
        EXPECT_EQ(file.GetRasterBand(1)->RasterIO(way, 0, 0, 2, 1, values.data(), 2, 1, GDT_CFloat32, 0, 0, nullptr), CE_None);
        return values;
    };
    // All four parts differ, so exchanged or lost parts would show.
    const Values values{{{1, 2}, {0, -4}}};
    const auto source = folder / "source.tif";
    GDALDriver* const tiff = GetGDALDriverManager()->GetDriverByName("GTiff");
    // The temporary pointer closes the file at the end of this statement, so the pixels are on
    // disk before the next one opens it.
    exchange(*GDALDatasetUniquePtr(tiff->Create(source.c_str(), 2, 1, 1, GDT_CFloat32, nullptr)), GF_Write, values);
    const auto raster = fullRaster(openDataset(source).get());
    for (const auto& [format, name] : {std::pair(L"TIFF", "a.tif"), {L"Zarr", "a.zarr"}}) {
        ComPtr<IDataset> saved;
        ASSERT_EQ(query<ISaveAs>(raster)->SaveAs(BString(String(name)), openFolder(folder.path()).get(), BString(format), &saved), S_OK);
        saved.reset();
        const GDALDatasetUniquePtr file(GDALDataset::Open((folder / name).c_str(), GDAL_OF_RASTER));
        ASSERT_TRUE(file) << name;
        EXPECT_EQ(exchange(*file, GF_Read, {}), values) << name;
    }
}

// Their extents are in pixels, whatever the spatial reference is.
TEST(SavedFormats, ShowPicturesWithoutAPlaceAsTheyAre) {
    const TemporaryFolder folder;
    const auto workspace = openFolder(folder.path());
    // With cells of size 1 the upper left pixel's centre is at (0, 0): x runs from -0.5 to 2.5 and
    // y from -1.5 to 0.5.
    const auto picture = makeRaster({.columns = 3, .rows = 2, .left = -0.5, .bottom = -1.5, .wkid = 32632});
    for (const Format& format : formats) {
        // The format's name is part of the file's, as TIFF and COG have the same ending and all
        // files share one folder.
        const std::string name = String(format.name).ToUtf8() + format.ending;
        ComPtr<IDataset> saved;
        // No refusal is accepted here: every format has to store this small raster.
        check(query<ISaveAs>(picture)->SaveAs(BString(String(name.c_str())), workspace.get(), BString(format.name), &saved));
        saved.reset();
        ComPtr<IEnvelope> extent;
        const auto opened = openDataset(folder / name);
        check(query<IGeoDataset>(opened)->get_Extent(&extent));
        EXPECT_EQ(pixels(opened.get()) + ", " + extentText(extent.get()), "0 1 2 / 10 11 12, -0.5 -1.5 2.5 0.5") << name;
        const GDALDatasetUniquePtr plain(GDALDataset::Open((folder / name).c_str(), GDAL_OF_RASTER));
        EXPECT_THAT(plainPixels(*plain), testing::ElementsAre(0, 1, 2, 10, 11, 12)) << name;
    }
}

// Names may look like those of parts of files. The process's folder has other rasters of the same names.
TEST(SavedFormats, LieInTheirFolderWhateverTheirName) {
    const TemporaryFolder folder, elsewhere;
    const auto workspace = openFolder(folder.path());
    const auto before = std::filesystem::current_path();
    // This changes the folder of the whole process, so nothing else may use relative paths
    // meanwhile.
    std::filesystem::current_path(elsewhere.path());
    for (const Format& format : formats) {
        const std::string file = std::string("L1B_2024-01-01T12:30:00") + format.ending;
        const BString name{String(file.c_str())}, second(L"bands 4:3 " + String(name)), third(L"map 1:50 " + String(name));
        // These decoys are in the process's folder. If a name were resolved against it instead of
        // the workspace, 8 9 would appear or a decoy would be overwritten, which the last check of
        // the loop would show.
        for (const BString& other : {name, second, third}) makeFile(std::wstring(other), {.columns = 2, .rows = 1, .values = {8, 9}});
        const auto definition = create<IRasterStorageDef>(CLSID_RasterStorageDef);
        ComPtr<IRasterDataset> saved, opened;
        ComPtr<IRasterFormatWriter> writer;
        ComPtr<IDataset> copy;
        // Nothing has been saved in the workspace yet, so a success could only come from a decoy.
        EXPECT_EQ(query<IRasterWorkspace>(workspace)->OpenRasterDataset(name, &opened), RASTER_E_OPEN) << file;
        for (int i = 0; i < 2; ++i) {  // over the first one
            // Lets go of the first file before the second pass replaces it.
            saved.reset();
            const auto raster = query<ISaveAs2>(makeRaster());
            check(raster->SaveAsRasterDataset(name, workspace.get(), BString(format.name), definition.get(), &saved));
        }
        EXPECT_EQ(query<IDataset>(saved)->Copy(second, workspace.get(), &copy), S_OK) << file;
        // Renaming frees the second name, which the format writer then uses for its own copy. In
        // the end saved, copy and opened lie under three different names.
        EXPECT_EQ(copy->Rename(third), S_OK) << file;
        check(create<IRasterFormatFactory>(CLSID_RasterFormatFactory)->GetWriter(BString(format.name), &writer));
        EXPECT_EQ(writer->Copy(saved.get(), second, workspace.get(), definition.get(), &opened), S_OK) << file;
        for (IUnknown* one : std::initializer_list<IUnknown*>{saved.get(), copy.get(), opened.get()}) {
            EXPECT_EQ(pixels(one), "0 1 2 3 / 10 11 12 13 / 20 21 22 23") << file;
            EXPECT_EQ(query<IDataset>(one)->Delete(), S_OK) << file;
        }
        // Delete must also remove any side files, or the folder would not be empty.
        EXPECT_TRUE(std::filesystem::is_empty(folder.path())) << file;
        for (const BString& other : {name, second, third}) EXPECT_EQ(pixels(openDataset(std::wstring(other)).get()), "8 9") << file;
    }
    // Done before elsewhere is destroyed, so that the process is not left in a folder that no
    // longer exists.
    std::filesystem::current_path(before);
}

}
