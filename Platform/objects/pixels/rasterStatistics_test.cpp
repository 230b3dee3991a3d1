// Statistics, unique values and filters over whole rasters.
#include <gtest/gtest.h>
#include <atomic>
#include <cmath>
#include <gdal.h>
#include <sys/resource.h>
#include "Modules/testing/testing.h"
#include "objects/pixels/PixelWalk.h"
#include "objects/property/fields.h"

// Runs the calculators, the pixel walk, the unique values and the clip filter on small rasters or
// on files written to a temporary folder, and compares the results with figures that follow from
// how the pixels were made. The statistics tests hand result objects to Compute, which fills them,
// and mostly read them back through outcomeOf. Tests with large input use sparse files or a great
// number of tiny bands, and some of them limit the growth of the process's peak memory. Each test
// builds its own data.
inline namespace tessarin {

using namespace testing_support;

namespace {

struct Outcome { double minimum, maximum, mean; int32_t skipX, skipY; double scale; };
// The skip factors come from the separate statistics object. Without one, get_Statistics gives
// S_FALSE, which is also a success code, so only exactly S_OK may lead to the calls on the
// pointer. The factors then stay 0, which differs from 1 for a full read.
Outcome outcomeOf(const ComPtr<IStatsHistogram>& result) {
    Outcome outcome{};
    double deviation = 0;
    result->GetStatistics(&outcome.minimum, &outcome.maximum, &outcome.mean, &deviation);
    result->get_CountScale(&outcome.scale);
    ComPtr<IRasterStatistics> statistics;
    if (query<IStatsHistogramResult>(result)->get_Statistics(&statistics) == S_OK) {
        statistics->get_SkipFactorX(&outcome.skipX);
        statistics->get_SkipFactorY(&outcome.skipY);
    }
    return outcome;
}

TEST(RasterStatsCalculator, CountsWhatTheRasterShows) {
    for (const rstPixelType type : {rstPixelU8, rstPixelF32}) {
        const auto raster = makeRaster(
            {.columns = 600, .rows = 40, .bands = 2, .type = type, .noData = 3, .value = [](int32_t column, int32_t, int32_t band) {
                 // Band 1 holds 1, 2, 3 and 4 equally often, because 600 columns are a multiple of
                 // 4. Without the no-data value 3, the mean is (1 + 2 + 4) / 3.
                 return double(column % 4 + band);
             }});
        const auto calculator = create<IRasterStatsCalculator>(CLSID_StatsCalculator);
        const auto result = create<IStatsHistogram>(CLSID_StatsHistogram);
        ASSERT_EQ(calculator->Compute(raster.get(), 1, result.get()), S_OK);
        Outcome outcome = outcomeOf(result);
        EXPECT_EQ(outcome.minimum, 1);
        EXPECT_EQ(outcome.maximum, 4);
        EXPECT_DOUBLE_EQ(outcome.mean, 7 / 3.0);   // 3 is no data
        EXPECT_EQ(outcome.skipX, 1);
        EXPECT_EQ(outcome.scale, 1);

        const auto window = create<IEnvelope>(CLSID_Envelope);
        const auto properties = query<IRasterProps>(raster);
        // Shows the left half at one pixel per native column. The ratio is 300 / 300 = 1, so the
        // scale stays 1, but the skip factor must still tell that columns were left out. The
        // result object is used again, so Compute has to replace its earlier content.
        window->PutCoords(0, 0, 300, 40);
        properties->put_Extent(window.get());
        properties->put_Width(300);
        ASSERT_EQ(calculator->Compute(raster.get(), 0, result.get()), S_OK);
        outcome = outcomeOf(result);
        EXPECT_EQ(outcome.skipX, 2);   // a part is also a sample
        EXPECT_EQ(outcome.scale, 1);
        // Now 100 columns cover the 300 of the extent, so the skip factor is 3 and not 600 / 100 =
        // 6. The rows are not thinned out, which makes the scale 3 x 1.
        properties->put_Width(100);
        ASSERT_EQ(calculator->Compute(raster.get(), 0, result.get()), S_OK);
        outcome = outcomeOf(result);
        EXPECT_EQ(outcome.skipX, 3);
        EXPECT_NEAR(outcome.scale, 3, 0.01);
    }
}

TEST(RasterStatsCalculator, CountsABandAtNativeSize) {
    const auto dataset = makeDataset({.columns = 5, .rows = 1, .type = rstPixelS16, .values = {-7, 1, 2, 3, 500}});
    const auto band = bandOf(dataset);
    const auto result = create<IStatsHistogram>(CLSID_StatsHistogram);
    const auto calculator = create<IRasterBandStatsCalculator>(CLSID_StatsCalculator);
    ASSERT_EQ(calculator->Compute(band.get(), Variant(), -1, result.get()), S_OK);
    EXPECT_EQ(outcomeOf(result).maximum, 500);
    // The ignored number is a 32-bit integer although the band has 16 bits: it has to match by
    // value. Without 500, the largest pixel is 3. Text is refused.
    ASSERT_EQ(calculator->Compute(band.get(), Variant(int32_t(500)), -1, result.get()), S_OK);
    EXPECT_EQ(outcomeOf(result).maximum, 3);
    EXPECT_EQ(calculator->Compute(band.get(), Variant(L"x"), -1, result.get()), E_INVALIDARG);
}

// Each thread that counts holds 49 MB of these rows.
TEST(RasterStatsCalculator, CountsWideRowsOfManyBandsInLittleMemory) {
    const TemporaryFolder folder;
    GDALAllRegister();
    // Blocks that are never written take no space in a sparse file, and they read as 0. The pixels
    // would otherwise need 4000 x 2048 x 12 x 8 bytes, or 786 MB, so holding the whole raster at
    // once would break the limit below.
    char sparse[] = "SPARSE_OK=YES";
    char* options[] = {sparse, nullptr};
    GDALClose(GDALCreate(GDALGetDriverByName("GTiff"), (folder / "a.tif").c_str(), 4000, 2048, 12, GDT_Float64, options));
    const auto raster = fullRaster(openDataset(folder / "a.tif").get());
    const auto results = create<IArray>(CLSID_ObjectArray);
    for (int i = 0; i < 12; ++i) results->Add(create<IStatsHistogram>(CLSID_StatsHistogram).get());
    rusage before{}, after{};
    // ru_maxrss is the peak of the process so far and never falls. The difference is therefore how
    // far Compute raised that peak, and the raster and the results have to exist before the first
    // reading.
    getrusage(RUSAGE_SELF, &before);
    ASSERT_EQ(create<IRasterBandsStatsCalculator>(CLSID_StatsCalculator)->Compute(raster.get(), results.get()), S_OK);
    getrusage(RUSAGE_SELF, &after);
    EXPECT_LT(after.ru_maxrss - before.ru_maxrss, 300'000);  // KB
}

// A 16-bit band needs half a megabyte for each thread that counts.
TEST(RasterStatsCalculator, CountsThousandsOfBandsInLittleMemory) {
    // At half a megabyte for each band, one thread with tables for all 1100 bands needs about
    // 563,000 KB, and two need about 1,126,000 KB. The limit below thus fails as soon as two
    // threads hold a full set.
    constexpr int32_t bands = 1100;
    const auto numberOf = [](int32_t, int32_t, int32_t band) { return double(band); };
    const auto raster = makeRaster({.columns = 2, .rows = 1, .bands = bands, .type = rstPixelU16, .value = numberOf});
    const auto results = create<IArray>(CLSID_ObjectArray);
    std::vector<ComPtr<IStatsHistogram>> each;
    // The vector keeps a typed pointer to each result, so that the loop at the end can read them
    // without going through the array.
    for (int32_t i = 0; i < bands; ++i) results->Add(each.emplace_back(create<IStatsHistogram>(CLSID_StatsHistogram)).get());
    rusage before{}, after{};
    getrusage(RUSAGE_SELF, &before);
    ASSERT_EQ(create<IRasterBandsStatsCalculator>(CLSID_StatsCalculator)->Compute(raster.get(), results.get()), S_OK);
    getrusage(RUSAGE_SELF, &after);
    EXPECT_LT(after.ru_maxrss - before.ru_maxrss, 1'000'000);  // KB
    // Every pixel of band i is i, so a result that landed at the wrong band shows up here.
    for (int32_t i = 0; i < bands; ++i) ASSERT_EQ(outcomeOf(each[size_t(i)]).maximum, i);
}

// Large files are read by several threads: the results are identical to the last bit.
TEST(RasterStatsCalculator, GivesTheSameForLargeFilesEveryTime) {
    const TemporaryFolder folder;
    GDALAllRegister();
    constexpr int32_t width = 4000, height = 2600;
    const GDALDatasetH file = GDALCreate(GDALGetDriverByName("GTiff"), (folder / "a.tif").c_str(), width, height, 1, GDT_Float32, nullptr);
    std::vector<float> row(width);
    for (int32_t y = 0; y < height; ++y) {
        // Most of these values are rounded fractions, whose sum can depend on the order of
        // addition. A result that varied with the timing of the threads would thus differ in its
        // last bits.
        for (int32_t x = 0; x < width; ++x) row[x] = float(x) * 0.1f + float(y);
        ASSERT_EQ(GDALRasterIO(GDALGetRasterBand(file, 1), GF_Write, 0, y, width, 1, row.data(), width, 1, GDT_Float32, 0, 0), CE_None);
    }
    // Closing writes what is still buffered, so it has to come before the file is opened for
    // reading.
    GDALClose(file);
    const auto dataset = openDataset(folder / "a.tif");
    const auto band = bandOf(dataset);
    const auto first = create<IStatsHistogram>(CLSID_StatsHistogram), second = create<IStatsHistogram>(CLSID_StatsHistogram);
    // The same pixels take two routes, through a raster and straight from the band, and both must
    // give equal objects.
    ASSERT_EQ(create<IRasterStatsCalculator>(CLSID_StatsCalculator)->Compute(fullRaster(dataset.get()).get(), 0, first.get()), S_OK);
    ASSERT_EQ(create<IRasterBandStatsCalculator>(CLSID_StatsCalculator)->Compute(band.get(), Variant(), -1, second.get()), S_OK);
    // The columns average 3999 x 0.05 = 199.95 and the rows 2599 x 0.5 = 1299.5, together 1499.45.
    // The tolerance allows for the rounding to float.
    EXPECT_NEAR(outcomeOf(first).mean, (width - 1) * 0.05 + (height - 1) * 0.5, 1e-4);
    VARIANT_BOOL equal = 0;
    query<IClone>(first)->IsEqual(query<IClone>(second).get(), &equal);
    EXPECT_TRUE(equal);
    double pixels = 0;
    Variant counts;
    std::vector<double> numbers;
    first->get_Counts(counts.Out());
    ASSERT_TRUE(numbersOf(counts, numbers));
    // The counts must add up to 10,400,000, so no block was missed or counted twice.
    for (const double count : numbers) pixels += count;
    EXPECT_EQ(pixels, double(width) * height);
}

// Files in strips decompress a whole row for each block that has a part of it.
TEST(PixelWalk, TakesWholeRowsOfWideFiles) {
    constexpr int32_t columns = 160000, rows = 200;
    const TemporaryFolder folder;
    GDALAllRegister();
    char sparse[] = "SPARSE_OK=YES";
    char* options[] = {sparse, nullptr};
    GDALClose(GDALCreate(GDALGetDriverByName("GTiff"), (folder / "a.tif").c_str(), columns, rows, 4, GDT_Byte, options));
    // Atomic, so that the callback may add to it from several threads.
    std::atomic<int64_t> pixels = 0;
    EXPECT_EQ(walkRaster(fullRaster(openDataset(folder / "a.tif").get()).get(), 4, [&](IPixelBlock* block, const BlockPosition&) {
        const PixelPlane plane = planeOf(block, 3);
        EXPECT_EQ(plane.width, columns);
        // count() covers one plane, and the four bands have one byte per pixel. A row takes
        // 640,000 bytes, so a block of whole rows can have at most 14 of them.
        EXPECT_LE(plane.count() * 4, 9 << 20);  // each thread holds one
        pixels += int64_t(plane.count());
        return S_OK;
    }), S_OK);
    EXPECT_EQ(pixels, int64_t(columns) * rows);
}

TEST(UniqueValuesBuilder, CountsValidPixels) {
    const auto raster = makeRaster({.columns = 4, .rows = 2, .type = rstPixelF32, .values = {1, 1, NAN, 2.5, 1, -3, -3, 2.5}});
    const auto values = create<IUniqueValues>(CLSID_UniqueValues);
    ASSERT_EQ(create<IUniqueValuesBuilder>(CLSID_UniqueValuesBuilder)->FromRaster(raster.get(), 0, values.get()), S_OK);
    int32_t count = 0;
    double amount = 0;
    values->get_Count(&count);
    // In ascending order the values are -3, 1 and 2.5, so index 1 is the value 1, which occurs
    // three times. NAN is not counted.
    values->GetValueCount(1, &amount);
    EXPECT_EQ(count, 3);
    EXPECT_EQ(amount, 3);
}

TEST(ClipFilter, LeavesPixelsWithTheirCentreInside) {
    const auto raster = makeRaster({.columns = 4, .rows = 3, .values = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}});
    const auto filter = create<IClipFilter>(CLSID_ClipFilter);
    const auto clip = create<IEnvelope>(CLSID_Envelope);
    // The centres lie at 0.5, 1.5 and so on, with the last row at y = 0.5. The first column (0.5 <
    // 0.6) and the last row (0.5 < 1.4) fall outside, while the column at 3.5, exactly on the
    // edge, stays.
    clip->PutCoords(0.6, 1.4, 3.5, 9);
    ASSERT_EQ(filter->put_Extent(clip.get()), S_OK);
    clip->PutCoords(0, 0, 0, 0);   // a copy was stored
    ASSERT_EQ(query<IPixelOperation>(raster)->putref_PixelFilter(query<IPixelFilter>(filter).get()), S_OK);
    EXPECT_EQ(pixels(raster.get()), "1 2 3 4 / 5 6 7 8 / 9 10 11 12");
    // The raster refers to this same filter object, so a mode set after attaching it works on the
    // next read. In the initial mode the pixels came through unchanged.
    filter->put_Mode(1);
    EXPECT_EQ(pixels(raster.get()), ". 2 3 4 / . 6 7 8 / . . . .");
}

}

}
