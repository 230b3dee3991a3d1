// What others find in a file: other programs, other processes, and recipients of the file alone.
#include <cmath>
#include <filesystem>
#include <gdal_priv.h>
#include <gdal_utils.h>
#include "Modules/testing/OtherProcess.h"
#include "Modules/testing/testing.h"

inline namespace tessarin {

using namespace testing_support;
using namespace std::literals;

namespace {

void refresh(IUnknown* dataset) { check(query<IRasterDataset3>(dataset)->RefreshRasterBlocks()); }

ComPtr<IDataset> save(IRaster* raster, const std::filesystem::path& path, const wchar_t* format) {
    ComPtr<IDataset> saved;
    check(query<ISaveAs>(raster)->SaveAs(BString(String(path.filename().c_str())), openFolder(path.parent_path()).get(), BString(format),
                                         &saved));
    return saved;
}

// With it, pixels are written to disk long before the file is closed, as those of a large raster are.
struct SmallCache {
    // One MiB. Of the rasters in the first test, 40 by 40 bytes fit in it, while 1000 by 1000
    // 16-bit pixels take 2,000,000 bytes and overflow it.
    SmallCache() { GDALSetCacheMax64(1 << 20); }
    ~SmallCache() { GDALSetCacheMax64(before); }
    // Initialised before the constructor's body runs, so it holds the limit from before the
    // change.
    const GIntBig before = GDALGetCacheMax64();
};

// "10 to 16 without 200, ..." of each band; NaN: no such value
std::string valuesOf(const std::filesystem::path& path, const char* option = nullptr) {
    // Without an option the list begins with null and is simply empty.
    const char* const options[] = {option, nullptr};
    const GDALDatasetUniquePtr file(GDALDataset::Open(path.c_str(), GDAL_OF_RASTER, nullptr, options));
    std::string text;
    for (GDALRasterBand* band : file->GetBands()) {
        int has = FALSE;
        double ends[2]{};
        const double noData = band->GetNoDataValue(&has);
        // FALSE asks for the exact range from all pixels, not an estimate. Pixels equal to the
        // NoData value are left out, so the range shows which pixels GDAL takes as missing.
        EXPECT_EQ(band->ComputeRasterMinMax(FALSE, ends), CE_None) << path;
        text += CPLSPrintf("%g to %g without %g, ", ends[0], ends[1], has ? noData : NAN);
    }
    return text;
}

std::filesystem::path warped(const std::filesystem::path& path) {  // with a rim around its three pixels
    const std::filesystem::path to = path.string() + "_warped.tif";
    // From -1 to 4 and from -1 to 2 in steps of 1 makes 5 by 3 pixels around a source of 3 by 1.
    // The rim has no source pixels, so it shows up in the range unless the copy marks it as
    // missing.
    CPLStringList arguments(CSLTokenizeString("-te -1 -1 4 2 -tr 1 1"));
    const std::unique_ptr<GDALWarpAppOptions, void (*)(GDALWarpAppOptions*)> options(GDALWarpAppOptionsNew(arguments.List(), nullptr),
                                                                                    GDALWarpAppOptionsFree);
    const GDALDatasetUniquePtr file(GDALDataset::Open(path.c_str(), GDAL_OF_RASTER));
    GDALDatasetH source = file.get();
    // Closing the result writes it out before its path is returned.
    GDALClose(GDALWarp(to.c_str(), nullptr, 1, &source, options.get(), nullptr));
    return to;
}

std::filesystem::path averaged(const std::filesystem::path& path) {  // of four pixels each
    const std::filesystem::path to = path.string() + "_averaged.tif";
    // Half the size in each direction makes one pixel of every 2 by 2: 4 columns and 2 rows become
    // 2 columns and 1 row.
    CPLStringList arguments(CSLTokenizeString("-r average -outsize 50% 50%"));
    const std::unique_ptr<GDALTranslateOptions, void (*)(GDALTranslateOptions*)> options(GDALTranslateOptionsNew(arguments.List(), nullptr),
                                                                                        GDALTranslateOptionsFree);
    const GDALDatasetUniquePtr file(GDALDataset::Open(path.c_str(), GDAL_OF_RASTER));
    GDALClose(GDALTranslate(to.c_str(), file.get(), options.get(), nullptr));
    return to;
}

}

// GDAL leaves out blocks that are all zero, and fills them when it knows the NoData value.
TEST(HandedOnFiles, KeepZerosBesideANoDataValue) {
    GDALAllRegister();
    const SmallCache cache;
    // The sizes run from a raster that fits in the small cache to one of 72,000,000 bytes, so
    // blocks are written both at closing and long before.
    const struct { const char* name; const wchar_t* format; int32_t size; rstPixelType type;
    } cases[] = {{"a.tif", L"TIFF", 40, rstPixelU8}, {"b.tif", L"TIFF", 1000, rstPixelS16}, {"c.tif", L"COG", 3000, rstPixelF64}};
    const TemporaryFolder folder;
    for (const auto& [name, format, size, type] : cases) {
        const auto raster = makeRaster({.columns = size, .rows = size, .type = type, .noData = 255, .value = [](auto...) { return 0; }});
        save(raster.get(), folder / name, format);
        // Blocks left out and later filled with 255 would be missing from the range, so "0 to 0"
        // proves that the zeros are really there.
        EXPECT_EQ(valuesOf(folder / name), "0 to 0 without 255, ") << name;
    }
    const auto file = makeFile(folder / "late.tif", {.columns = 40, .rows = 40, .value = [](auto...) { return 0; }});
    // Here the NoData value comes only after the pixels. Zero blocks that had been left out must
    // not turn into 255 now.
    check(query<IRasterDatasetImpl>(file)->AlterNoDataValue(Variant(int32_t(255))));
    EXPECT_EQ(valuesOf(folder / "late.tif"), "0 to 0 without 255, ");
}

TEST(HandedOnFiles, TellWhichBandIsTransparencyHoweverLargeTheyAre) {
    GDALAllRegister();
    const SmallCache cache;
    const TemporaryFolder folder;
    {
        const auto dataset = create<IRasterDatasetInit>(CLSID_GdalRasterDataset);
        // 600 by 600 pixels in 4 bands are 1,440,000 bytes, more than the cache of 1,048,576.
        // Pixels can therefore reach the disk before the band gets its name below.
        check(dataset->Create(nullptr, BString(String((folder / "a.tif").c_str())), L"TIFF"_bstr, makePoint(0, 0).get(), 600, 600, 1, 1, 4,
                              rstPixelU8, nullptr, VARIANT_TRUE, nullptr));
        writePixels(query<IRasterDataset>(dataset).get(), {.columns = 600, .rows = 600, .bands = 4, .value = [](auto...) { return 7; }});
        // Counted from 0 here, so this is band 4 for GDAL.
        check(query<IRasterKeyProperties>(dataset)->SetBandProperty(L"BandName"_bstr, 3, Variant(L"Alpha")));
        EXPECT_EQ(query<IRasterDataset3>(dataset)->RefreshRasterBlocks(), S_OK);
    }
    const GDALDatasetUniquePtr file(GDALDataset::Open((folder / "a.tif").c_str(), GDAL_OF_RASTER));
    EXPECT_EQ(file->GetRasterBand(4)->GetColorInterpretation(), GCI_AlphaBand);
}

// GDAL treats the fourth band of any new TIFF as transparency. A band that is only named "alpha" may contain angles.
TEST(HandedOnFiles, TellWhichBandIsTransparencyWhateverItIsCalled) {
    GDALAllRegister();
    // Each case gives the fourth band's name, whether it is marked as transparency, and its
    // highest value, where 0 stands for ordinary pixels. Only a mark together with values up to
    // 255 is to survive; the name decides nothing, and a marked band of zeros and ones, such as
    // "forest", is no transparency.
    for (const auto& [bandName, isMarked, most] :  // 0: infrared
         {std::tuple("alpha", true, 255), {"Band_4", true, 255}, {"alpha", false, 255}, {"B08", true, 0}, {"forest", true, 1}}) {
        const TemporaryFolder folder;
        // The fourth band is 0 in columns 0 to 9 and the highest value in the other 30. With 0 as
        // the highest value it holds column plus row like the other bands, from 0 to 78. The reset
        // lets go of the file before GDAL opens it for update.
        makeFile(folder / "photo.tif", {.columns = 40, .rows = 40, .bands = 4, .value = [&](int32_t column, int32_t row, int32_t band) {
                                            return band < 3 || !most ? column + row : column > 9 ? most : 0;
                                        }}).reset();
        {
            const GDALDatasetUniquePtr photo(GDALDataset::Open((folder / "photo.tif").c_str(), GDAL_OF_RASTER | GDAL_OF_UPDATE));
            photo->GetRasterBand(4)->SetDescription(bandName);
            if (isMarked) photo->GetRasterBand(4)->SetColorInterpretation(GCI_AlphaBand);
        }
        for (const auto& [name, format] : {std::pair("a.tif", L"TIFF"), {"b.tif", L"COG"}, {"a.jp2", L"JP2"}}) {
            save(fullRaster(openDataset(folder / "photo.tif").get()).get(), folder / name, format);
            const GDALDatasetUniquePtr file(GDALDataset::Open((folder / name).c_str(), GDAL_OF_RASTER));
            // "alpha" without a mark must fail this comparison just as "B08" with one must; only
            // the first two cases expect transparency.
            EXPECT_EQ(file->GetRasterBand(4)->GetColorInterpretation() == GCI_AlphaBand, isMarked && most == 255) << bandName << name;
        }
    }
}

// GDAL calls any three bands of bytes red, green and blue: only other colour interpretations, and names, are meaningful.
TEST(HandedOnFiles, TellWhichBandsAreRedGreenAndBlue) {
    GDALAllRegister();
    const std::string usual = "Red Green Blue ", satellite = "Blue Green Red ";
    // The marks are the colour interpretations set on the source, and named bands are also called
    // Blue, Green and Red. The list of bands tells which ones go into the raster, and in what
    // order; the last text is what the saved file has to report. For bytes marked red, green,
    // blue, the names win if there are any; without names, taking the bands as 2, 1, 0 still gives
    // red, green, blue. The marks blue, green, red do move with their bands, so that order gives
    // red, green, blue as well.
    const struct { rstPixelType type; std::string marks; bool areNamed; std::vector<int32_t> bands; std::string told;
    } cases[] = {{rstPixelU8, satellite, false, {0, 1, 2}, satellite}, {rstPixelU16, satellite, false, {0, 1, 2}, satellite},
                 {rstPixelU16, usual, false, {0, 1, 2}, usual},        {rstPixelU8, usual, true, {0, 1, 2}, satellite},
                 {rstPixelU8, usual, false, {2, 1, 0}, usual},         {rstPixelU8, satellite, false, {2, 1, 0}, usual},
                 {rstPixelU8, "Undefined " + usual, false, {0, 1, 2, 3}, "Undefined " + usual}};
    for (const auto& [type, marks, areNamed, bands, told] : cases) {
        const TemporaryFolder folder;
        makeFile(folder / "scene.tif", {.bands = int32_t(bands.size()), .type = type}).reset();
        {
            const GDALDatasetUniquePtr scene(GDALDataset::Open((folder / "scene.tif").c_str(), GDAL_OF_RASTER | GDAL_OF_UPDATE));
            const CPLStringList colors(CSLTokenizeString(marks.c_str())), names(CSLTokenizeString(satellite.c_str()));
            // There are only three names, so a named case must have three marks; the case with
            // four bands goes unnamed.
            for (int i = 0; i < colors.size(); ++i) {
                scene->GetRasterBand(i + 1)->SetColorInterpretation(GDALGetColorInterpretationByName(colors[i]));
                if (areNamed) scene->GetRasterBand(i + 1)->SetDescription(names[i]);
            }
        }
        const auto source = query<IRasterBandCollection>(openDataset(folder / "scene.tif"));
        const auto raster = create<IRaster>(CLSID_Raster);
        // Appending band by band builds the order of the case, which need not be that of the file.
        for (const int32_t index : bands) {
            ComPtr<IRasterBand> band;
            check(source->Item(index, &band));
            check(query<IRasterBandCollection>(raster)->AppendBand(band.get()));
        }
        // Both formats are written to the same path, so the second save also has to replace the
        // first file.
        for (const wchar_t* format : {L"TIFF", L"COG"}) {
            save(raster.get(), folder / "a.tif", format);
            const GDALDatasetUniquePtr file(GDALDataset::Open((folder / "a.tif").c_str(), GDAL_OF_RASTER));
            std::string seen;
            for (GDALRasterBand* band : file->GetBands()) seen += GDALGetColorInterpretationName(band->GetColorInterpretation()) + " "s;
            EXPECT_EQ(seen, told) << String(format).ToUtf8() << " of " << marks << "in type " << type;
        }
    }
}

TEST(HandedOnFiles, TellWhatWasPutOnThemAfterMeasuring) {
    GDALAllRegister();
    // Files are either made directly in their format or saved from a raster, since the two ways
    // may store things differently. ENVI is not asked for its colour table.
    const struct { const char* name; const wchar_t* format; bool isSaved, takesColors;
    } cases[] = {{"a.tif", L"TIFF", false, true}, {"a.img", L"IMAGINE Image", false, true}, {"a.bil", L"BIL", false, true},
                 {"b.tif", L"TIFF", true, true},  {"b.bil", L"BIL", true, true},            {"b.dat", L"ENVI", true, false}};
    for (const auto& [name, format, isSaved, takesColors] : cases) {
        const TemporaryFolder folder;
        {
            const RasterSpec spec{.wkid = 32633};
            const ComPtr<IUnknown> dataset = isSaved ? query<IUnknown>(save(makeRaster(spec).get(), folder / name, format))
                                                     : query<IUnknown>(makeFile(folder / name, spec, format));
            // Statistics come first, so that everything after them has to be added to a file that
            // was already measured and stored.
            check(query<IDatasetStatistics>(dataset)->ComputeStatistics(0));
            refresh(dataset.get());
            // Two rounds, so that the second has to replace values that are already stored. Zone
            // 32 and NoData value 5 are expected at the end, not 31 and 4.
            for (const auto& [wkid, noData] : {std::pair(32631, 4), {32632, 5}}) {
                check(query<IGeoDatasetSchemaEdit>(dataset)->AlterSpatialReference(spatialReference(wkid).get()));
                check(query<IRasterDatasetImpl>(dataset)->AlterNoDataValue(Variant(int32_t(noData))));
                refresh(dataset.get());
            }
            check(query<IRasterDatasetEdit>(dataset)->AlterColormap(redMap().get()));
            refresh(dataset.get());
        }
        // The order matters, because the second round removes the side-car for good. What is then
        // still found must be in the file itself or in a companion such as a header.
        for (const bool isAlone : {false, true}) {
            if (isAlone) std::filesystem::remove(folder / (std::string(name) + ".aux.xml"));
            const GDALDatasetUniquePtr file(GDALDataset::Open((folder / name).c_str(), GDAL_OF_RASTER));
            GDALRasterBand* const band = file->GetRasterBand(1);
            int has = FALSE;
            EXPECT_TRUE(file->GetSpatialRef() && file->GetSpatialRef()->GetUTMZone() == 32) << name << isAlone;
            EXPECT_TRUE(band->GetNoDataValue(&has) == 5 && has) << name << isAlone;
            if (!takesColors) continue;
            ASSERT_TRUE(band->GetColorTable()) << name << isAlone;
            EXPECT_EQ(band->GetColorTable()->GetColorEntry(1)->c1, 255) << name << isAlone;
        }
    }
}

// GDAL replaces a value that pixels cannot hold by the nearest one that they can.
TEST(HandedOnFiles, KeepTheirDarkPixelsInAveragedCopies) {
    GDALAllRegister();
    const std::string whole = "0 to 2 without nan, ";
    for (const auto& [name, format] : {std::pair("a.tif", L"TIFF"), {"a.img", L"IMAGINE Image"}, {"a.bil", L"BIL"}})
        for (const int32_t bands : {1, 2}) {
            const TemporaryFolder folder;
            // Columns 0 and 1 hold 0, columns 2 and 3 hold 2, so averaging gives exactly one pixel
            // of 0 and one of 2.
            const auto heights = makeRaster({.columns = 4,
                                             .rows = 2,
                                             .bands = bands,
                                             .type = rstPixelF32,
                                             .noData = -9999,
                                             .value = [](int32_t column, auto...) { return column / 2 * 2; }});
            // Bytes cannot hold -9999. The nearest value would be 0, and with that as NoData the
            // dark half would vanish and the range would be "2 to 2".
            check(query<IRasterProps>(heights)->put_PixelType(rstPixelU8));
            save(heights.get(), folder / name, format);
            EXPECT_EQ(valuesOf(averaged(folder / name)), bands == 1 ? whole : whole + whole) << name;
        }
}

// Most formats can store one NoData value, and a stack gives the band without one a value that stands for none.
TEST(HandedOnFiles, TellWhichPixelsAStackLacks) {
    GDALAllRegister();
    // Each band lacks a different pixel, the first and the third, so one mask for both bands would
    // not do.
    const std::vector<double> heights{NAN, 10, 11, 12, 13, 14, 15, 16}, slopes{20, 21, NAN, 23, 24, 25, 26, 27};
    for (const auto& [name, format] : {std::pair("a.tif", L"TIFF"), {"a.bil", L"BIL"}, {"a.dat", L"ENVI"}, {"b.tif", L"COG"}})
        for (const rstPixelType type : {rstPixelS16, rstPixelF32, rstPixelF64})
            for (const bool areTurned : {false, true}) {
                if (format == std::wstring_view(L"COG") && type == rstPixelS16) continue;  // has no mask for each band
                if (format == std::wstring_view(L"BIL") && type == rstPixelF64) continue;  // has no such pixels
                const TemporaryFolder folder;
                auto first = makeRaster({.columns = 8, .rows = 1, .type = type, .values = heights, .noData = -9999}),
                     second = makeRaster({.columns = 8, .rows = 1, .type = type, .values = slopes});
                // Turned round, the band without a NoData value of its own comes first, which
                // shows whether the result depends on the order.
                if (areTurned) std::swap(first, second);
                const auto stack = create<IRaster>(CLSID_Raster);
                for (const auto& one : {first, second})
                    check(query<IRasterBandCollection>(stack)->AppendBands(query<IRasterBandCollection>(one).get()));
                save(stack.get(), folder / name, format);
                // Compares every pixel of the reopened file with the stack, holes included.
                EXPECT_EQ(pixels(openDataset(folder / name).get()), pixels(stack.get())) << name << type << areTurned;
                // Both bands are to report -9999, although only the heights brought it along. The
                // ranges start at 10 and 20, so neither the holes nor their filling count as
                // values.
                const std::string low = "10 to 16 without -9999, ", high = "20 to 27 without -9999, ";
                EXPECT_EQ(valuesOf(folder / name), areTurned ? high + low : low + high) << name << type;
            }
}

// Classes have a NoData value, and heights have none. Alone, a TIFF has one value for all bands.
TEST(HandedOnFiles, ShowTheSeaBesideClasses) {
    GDALAllRegister();
    const TemporaryFolder folder;
    makeFile(folder / "classes.tif", {.columns = 3, .rows = 1, .values = {0, 1, 2}, .noData = 0});
    makeFile(folder / "heights.tif", {.columns = 3, .rows = 1, .type = rstPixelS16, .values = {0, 32767, 256}});
    // The height of 0 is a real one and equals the classes' NoData value. 32767 is the highest
    // 16-bit value and is taken too, so neither can stand for a missing height.
    const auto stack = fullRaster(openDataset(folder / "heights.tif").get());
    check(query<IRasterBandCollection>(stack)->AppendBands(query<IRasterBandCollection>(openDataset(folder / "classes.tif")).get()));
    // The last text is what GDAL finds without the side-car. The TIFFs then apply 0 to both bands,
    // and the sea is lost from the heights, which start at 256. The IMAGINE file keeps a value per
    // band, and the heights' one lies beyond 16 bits, where no pixel can match it.
    for (const auto& [name, format, alone] : {std::tuple("a.tif", L"TIFF", "256 to 32767 without 0, 1 to 2 without 0, "),
                                              {"b.tif", L"COG", "256 to 32767 without 0, 1 to 2 without 0, "},
                                              {"a.img", L"IMAGINE Image", "0 to 32767 without 2.14748e+09, 1 to 2 without 0, "}}) {
        save(stack.get(), folder / name, format);
        EXPECT_EQ(pixels(openDataset(folder / name).get()), "0 32767 256 | . 1 2") << name;
        // Eleven characters cover just the first range, "0 to 32767 ", so the NoData value that
        // follows may differ between formats.
        EXPECT_EQ(valuesOf(folder / name).substr(0, 11), "0 to 32767 ") << name;
        std::filesystem::remove(folder / (std::string(name) + ".aux.xml"));
        EXPECT_EQ(valuesOf(folder / name), alone) << name;
    }
}

// GDAL's tools give the NoData value of one band to all.
TEST(HandedOnFiles, LackTheSamePixelsOnAnotherMap) {
    GDALAllRegister();
    const std::string low = "1 to 2 without 0, ", high = "5 to 7 without 0, ";
    const TemporaryFolder folder;
    for (const auto& [name, format] : {std::pair("a.tif", L"TIFF"), {"b.tif", L"COG"}, {"a.dat", L"ENVI"}})
        for (const bool areTurned : {false, true}) {
            // The first raster lacks its first pixel and has 0 as NoData; the second has no NoData
            // value and no pixel of 0. Sharing 0 between the bands therefore hides nothing at this
            // point.
            auto first = makeRaster({.columns = 3, .rows = 1, .type = rstPixelU16, .values = {NAN, 1, 2}, .noData = 0}),
                 second = makeRaster({.columns = 3, .rows = 1, .type = rstPixelU16, .values = {5, 6, 7}});
            if (areTurned) std::swap(first, second);
            check(query<IRasterBandCollection>(first)->AppendBands(query<IRasterBandCollection>(second).get()));
            save(first.get(), folder / name, format);
            // The rim must be missing from both bands. If the heights had no NoData value in the
            // file, their rim of zeros would make the range "0 to 7".
            EXPECT_EQ(valuesOf(warped(folder / name)), areTurned ? high + low : low + high) << name;
            if (format == std::wstring_view(L"COG")) continue;
            auto dataset = openDataset(folder / name);
            // Finds the bands by content: the heights of 5 to 7 come second, or first when turned.
            auto heights = bandOf(dataset, areTurned ? 0 : 1), classes = bandOf(dataset, areTurned ? 1 : 0);
            if (areTurned) check(query<IRasterProps>(classes)->put_NoDataValue(Variant(9))), refresh(dataset.get());  // beside the file's 0
            // Puts a real 0 into the third height, so 5, 6, 7 becomes 5, 6, 0. The file's shared
            // value of 0 would now hide it, so that sharing has to end.
            check(query<IRawPixels>(heights)->Write(makePnt(2, 0).get(), makeBlock(1, 1, 1, rstPixelU16, {0.0}).get()));
            const auto open = [&] { return GDALDatasetUniquePtr(GDALDataset::Open((folder / name).c_str(), GDAL_OF_RASTER)); };
            // The temporary dataset is closed at the end of this statement, so its metadata is
            // stored while the editing dataset is still open.
            open()->SetMetadataItem("Author", "another program");  // while the file is being edited
            // Lets go of the dataset and both bands, so that nothing here still holds the file
            // when it is read again.
            dataset = {}, heights = {}, classes = {};
            // The new 0 counts as a height, and 6 is now the highest. Only the range is looked
            // for, whatever the NoData value is.
            EXPECT_NE(valuesOf(folder / name).find("0 to 6 "), std::string::npos) << name << areTurned;
            // The item stored by the other dataset has to outlive the editor's own closing.
            EXPECT_TRUE(open()->GetMetadataItem("Author")) << name;
        }
    const auto late = create<IRasterDatasetInit>(CLSID_GdalRasterDataset);  // gets its NoData value after the pixels
    check(late->Create(nullptr, BString(String((folder / "late.tif").c_str())), L"TIFF"_bstr, makePoint(0, 0).get(), 3, 1, 1, 1, 2, rstPixelU16,
                       nullptr, VARIANT_TRUE, nullptr));
    const auto dataset = query<IRasterDataset>(late);
    // The values go band by band: 0, 1, 2 and then 5, 6, 7. The first 0 is an ordinary pixel until
    // the value set below makes it missing.
    writePixels(dataset.get(), {.columns = 3, .rows = 1, .bands = 2, .type = rstPixelU16, .values = {0, 1, 2, 5, 6, 7}});
    const auto classes = bandOf(dataset);
    check(query<IRasterProps>(classes)->put_NoDataValue(Variant(0)));
    refresh(dataset.get());
    EXPECT_EQ(valuesOf(warped(folder / "late.tif")), low + high);
}

TEST(HandedOnFiles, ShowNoHoleAsAHeight) {
    GDALAllRegister();
    const TemporaryFolder folder;
    const auto path = folder / "a.tif";
    {
        const auto file = makeFile(path, {.columns = 4, .rows = 4, .bands = 2, .type = rstPixelF32});
        // Two different NoData values in a format that stores one for the whole file, so at least
        // one band cannot rely on the file's own value.
        for (const auto& [index, noData] : {std::pair(0, -1.0), {1, -9999.0}}) {
            const auto band = bandOf(file, index);
            check(query<IRasterProps>(band)->put_NoDataValue(Variant(noData)));
        }
    }
    // Makes holes of the four pixels in the upper left corner of both bands.
    check(query<IRasterEdit>(fullRaster(openDataset(path).get()))
              ->Write(makePnt(0, 0).get(), makeBlock(2, 2, 2, rstPixelF32, std::vector<double>(8, NAN)).get()));
    // The lowest pixels left are 2 and 102, in the third column of the first row. The text "nan"
    // stands for a band without a NoData value as well as for one whose value is NaN; in neither
    // case may -1 or -9999 show up as a height.
    EXPECT_EQ(valuesOf(path), "2 to 33 without nan, 102 to 133 without nan, ");
    check(query<IRasterPyramid3>(openDataset(path))->BuildPyramid(1, rstResampleAverage));
    // Each overview pixel averages 2 by 2. The upper left one is all hole; the upper right one is
    // (2 + 3 + 12 + 13) / 4 = 7.5, and the lower right one (22 + 23 + 32 + 33) / 4 = 27.5. A hole
    // averaged as a number would pull the lower end to -1 or -9999.
    EXPECT_EQ(valuesOf(path, "OVERVIEW_LEVEL=0"), "7.5 to 27.5 without nan, 107.5 to 127.5 without nan, ");
}

TEST(HandedOnFiles, OpenEveryTimeWhileTheirMakerStores) {
    for (const auto& [name, format] : {std::pair("a.tif", L"TIFF"), {"a.img", L"IMAGINE Image"}, {"a.bil", L"BIL"}}) {
        constexpr int count = 60;
        const TemporaryFolder folder;
        const auto path = folder / name;
        // Each round stores a key of its own, such as "own7" or "others42", so a lost update can
        // be told from the others at the end.
        const auto store = [](IUnknown* dataset, const char* who, int i) {
            check(query<IRasterKeyProperties>(dataset)->SetProperty(BString(String(CPLSPrintf("%s%d", who, i))), Variant(L"here")));
            refresh(dataset);
        };
        OtherProcess maker([&](OtherProcess& parent) {
            const auto dataset = makeFile(path, {.columns = 100, .rows = 100}, format);
            store(dataset.get(), "own", 0);
            // Gives the signal only after the first store, so that the file and "own0" exist
            // before the other side opens it.
            parent.tell();
            for (int i = 1; i < count; ++i) {
                // A new NoData value in every round changes more than the added key alone.
                check(query<IRasterDatasetImpl>(dataset)->AlterNoDataValue(Variant(int32_t(i))));
                store(dataset.get(), "own", i);
            }
        });
        maker.await();
        const auto has = [](IUnknown* dataset, const char* who, int i) {
            Variant value;
            return query<IRasterKeyProperties>(dataset)->GetProperty(BString(String(CPLSPrintf("%s%d", who, i))), value.Out()) == S_OK;
        };
        // Rounds 0 to 29 only read while the maker stores; rounds 30 to 59 also write, so both
        // sides then change the same file.
        for (int i = 0; i < count; ++i) {
            const auto dataset = openDataset(path);
            // This key was stored before the signal, so an opening that finds it gone has met a
            // half-written or emptied side-car.
            EXPECT_TRUE(has(dataset.get(), "own", 0)) << name << i;
            if (i >= count / 2) store(dataset.get(), "others", i);
        }
        // Waits for the maker to finish, so that the checks below see the final state.
        EXPECT_EQ(maker.end(), 0) << name;
        const auto dataset = openDataset(path);
        // All 60 keys of the maker and the 30 of this process, "others30" to "others59", must be
        // there: neither side may overwrite what the other has stored.
        for (int i = 0; i < count; ++i) {
            EXPECT_TRUE(has(dataset.get(), "own", i)) << name << i;
            EXPECT_TRUE(i < count / 2 || has(dataset.get(), "others", i)) << name << i;
        }
    }
}

}
