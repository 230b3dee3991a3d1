/*
 * Checks the statistics code and its users, from tile counting through band statistics to
 * stretches, sigmoid tables, gamma and plain histogram arrays. Most tests build a tiny dataset
 * whose figures can be worked out by hand, run one or more entry points on it and compare. Two
 * helpers feed many of them: one gives a band an invented histogram, so that results depend on
 * known counts, and the other measures a raster and returns the result object. Files are written
 * only where another library has to read or create the same image.
 */
#include "pixelops/statistics.h"
#include <gdal_priv.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <cmath>
#include <functional>
#include <memory>
#include "Modules/testing/testing.h"
#include "pixelops/pixelops.h"
#include "util/ArrayConversions.h"

inline namespace tessarin {

using namespace testing_support;
using testing::ElementsAre;

namespace {

// Owns the arrays that the tile functions leave in the descriptor, and frees them when the test
// ends.
struct Descriptor : StatDescriptor {
    // The braces zero the base, so the first run and the destructor find null pointers, which
    // delete[] accepts.
    Descriptor() : StatDescriptor{} {}
    ~Descriptor() { delete[] valueCounts; delete[] histogram; delete[] byteHistogram; delete[] distinctTable; }
    // Runs one pass over a band and returns the number of tiles visited. Minimum and maximum are
    // left alone between runs, so a histogram pass can follow a statistics pass on the same
    // object.
    int run(IRasterBand* band, int32_t pass) {
        // The arrays of the previous run are freed and set to null first, since the next pass
        // brings its own.
        for (double** array : {&valueCounts, &histogram, &byteHistogram}) delete[] std::exchange(*array, nullptr);
        delete[] std::exchange(distinctTable, nullptr);
        const int tiles = StatCalcInit(band, *this, pass);
        int read = 0;
        // The count rises before the next tile is processed, so the last tile is included although
        // the call then ends the loop. If the start yields no tiles, nothing is read and the
        // result is 0.
        while (tiles && (++read, StatCalcNextTile(*this))) {}
        return read;
    }
};

// A band of one row with its own histogram.
ComPtr<IRasterBand> bandWithHistogram(const ComPtr<IRasterDataset>& dataset, int32_t bins, double low, double high,
                                      std::initializer_list<std::pair<int, double>> counts) {
    // Bins that are not named stay zero, so a test lists only the ones that matter.
    std::vector<double> all(bins);
    for (const auto& [bin, count] : counts) all[bin] = count;
    ComPtr<IRasterHistogram2> histogram;
    ComPtr<IRasterStatistics> statistics;
    EXPECT_EQ(HxCreateInstance(CLSID_RasterHistogram, histogram), S_OK);
    EXPECT_EQ(HxCreateInstance(CLSID_RasterStatistics, statistics), S_OK);
    EXPECT_EQ(histogram->Define(bins, low, high, nullptr, all.data()), S_OK);
    // The figures follow from the limits and not from the counts: 1000 to 3000 gives a mean of
    // 2000 and a deviation of 500, whatever the bins hold.
    statistics->put_Minimum(low), statistics->put_Maximum(high), statistics->put_Mean((low + high) / 2),
        statistics->put_StandardDeviation((high - low) / 4);
    const auto band = bandOf(dataset.get());
    const auto edit = query<IRasterBandEdit>(band);
    EXPECT_EQ(edit->AlterStatistics(statistics.get()), S_OK);
    EXPECT_EQ(edit->AlterHistogram(query<IRasterHistogram>(histogram).get()), S_OK);
    return band;
}

TEST(TileStatistics, countSmallPixelsByValue) {
    const auto dataset = makeDataset({.columns = 4, .rows = 1, .type = rstPixelS16, .values = {-5, 0, 3, 3}});
    Descriptor result;
    EXPECT_EQ(result.run(bandOf(dataset.get()).get(), statCalcStatistics), 1);
    EXPECT_TRUE(result.minimum == -5 && result.maximum == 3 && result.mean == 0.25 && result.pixelCount == 4);
    // The squared distances from 0.25 add up to 42.75. Divided by 3, one less than the number of
    // pixels, this is 14.25, whose root is 3.774917.
    EXPECT_NEAR(result.standardDeviation, 3.774917, 1e-6);
    ASSERT_EQ(result.distinctCount, 3);
    // The table is sorted by value and has one entry for each distinct value, so the two pixels of
    // 3 share the last one.
    EXPECT_TRUE(result.distinctTable[0].value == -5 && result.distinctTable[2].value == 3 && result.distinctTable[2].count == 2);
    // The 256 bins span -5 to 3. Zero lies 5/8 of the way, which is bin 160, and the maximum would
    // fall into bin 256 but is put into the last one.
    EXPECT_TRUE(result.histogram[0] == 1 && result.histogram[160] == 1 && result.histogram[255] == 2);
    // These bins follow the high byte after a shift by 0x8000, which keeps negative values below
    // positive ones: -5 becomes 0x7FFB, 0 becomes 0x8000 and 3 becomes 0x8003.
    EXPECT_TRUE(result.byteHistogram[0x7F] == 1 && result.byteHistogram[0x80] == 3);
}

TEST(TileStatistics, leaveOutNoDataAndNaN) {
    const double noData = -3.4e38;  // no float
    const auto dataset = makeDataset(
        {.columns = 600, .rows = 300, .type = rstPixelF32, .noData = noData, .value = [=](int32_t column, int32_t row, int32_t) {
             return column % 3 == 0 ? noData : double(row % 5);
         }});
    Descriptor result;
    // Two tiles are needed, so the figures also depend on totals being carried from one tile to
    // the next.
    EXPECT_EQ(result.run(bandOf(dataset.get()).get(), statCalcStatistics), 2);
    // Every third of the 600 columns holds the missing value, which leaves 400 columns in each of
    // 300 rows.
    EXPECT_EQ(result.pixelCount, 400 * 300);
    EXPECT_TRUE(result.minimum == 0 && result.maximum == 4 && result.mean == 2);
    // The same descriptor is used again because the bins are laid over the range that the first
    // pass found.
    result.run(bandOf(dataset.get()).get(), statCalcHistogram);
    // Each value from 0 to 4 fills 60 rows of 400 valid pixels, which makes 24000. Over this
    // range, 2 lies in the middle at bin 128 and 4 in the last bin.
    EXPECT_TRUE(result.histogram[0] == 24000 && result.histogram[128] == 24000 && result.histogram[255] == 24000);

    ComPtr<IUniqueValues> values;
    ASSERT_EQ(HxCreateInstance(CLSID_UniqueValues, values), S_OK);
    Descriptor listed;
    listed.collector = values.get();
    listed.run(bandOf(dataset.get()).get(), statCalcValues);
    ASSERT_EQ(listed.distinctCount, 5);
    EXPECT_EQ(listed.distinctTable[4].count, 24000);
    // Listing the distinct values must lead to the same deviation as adding up the pixels.
    EXPECT_NEAR(listed.standardDeviation, result.standardDeviation, 1e-9);
}

// The same file, the same figures.
TEST(Statistics, agreeWithGdal) {
    const TemporaryFolder folder;
    for (const rstPixelType type : {rstPixelU8, rstPixelS16, rstPixelF32}) {
        const auto path = folder / ("statistics" + std::to_string(type) + ".tif");
        // The integer pixels do take the value 7, so some are really left out. The float pixels
        // run from 0 to 250 and never reach -9999, so all of them count.
        const double noData = type == rstPixelF32 ? -9999 : 7;
        auto dataset = makeFile(path,
                                {.columns = 700,
                                 .rows = 500,
                                 .bands = 2,
                                 .type = type,
                                 .noData = noData,
                                 .value = [](int32_t column, int32_t row, int32_t band) { return (column * 7 + row * 13 + band) % 251; }});
        GDALAllRegister();
        std::unique_ptr<GDALDataset> gdal(GDALDataset::Open(path.c_str()));
        ASSERT_TRUE(gdal);
        ComPtr<IArray> statistics, histograms;
        ASSERT_EQ(ComputeStatsHistogram(dataset.get(), &statistics, &histograms), S_OK);
        for (int32_t band = 0; band < 2; ++band) {
            double expected[4], found[4];
            // The first argument forbids an approximation, so GDAL reads every pixel as well. Its
            // bands are numbered from 1.
            ASSERT_EQ(gdal->GetRasterBand(band + 1)->ComputeStatistics(false, &expected[0], &expected[1], &expected[2], &expected[3],
                                                                       nullptr, nullptr),
                      CE_None);
            ComPtr<IUnknown> element;
            statistics->get_Element(band, &element);
            const auto result = query<IRasterStatistics>(element);
            result->get_Minimum(&found[0]), result->get_Maximum(&found[1]), result->get_Mean(&found[2]),
                result->get_StandardDeviation(&found[3]);
            // The tolerance is relative, so an expected minimum of 0 has to be met exactly. For
            // some 350000 pixels, dividing by one less would shift the deviation by about 1.4e-6
            // of its value, which this would notice.
            for (int i = 0; i < 4; ++i)
                EXPECT_NEAR(found[i], expected[i], 1e-9 * std::abs(expected[i])) << "type " << type << " figure " << i;
        }
    }
}

TEST(Statistics, countEveryPixelOfATurnedImage) {
    const TemporaryFolder folder;
    {
        GDALAllRegister();
        // The file is closed at the end of this block, so its pixels are written before it is
        // opened again below.
        std::unique_ptr<GDALDataset> file(
            GetGDALDriverManager()->GetDriverByName("GTiff")->Create((folder / "a.tif").c_str(), 15, 10, 1, GDT_Byte, nullptr));
        // One column moves by (8.66, 5) and one row by (5, -8.66). Both steps are 10 long, so the
        // cells are square and turned by 30 degrees.
        double geo[6] = {500000, 8.66, 5, 5000000, 5, -8.66};
        file->SetGeoTransform(geo);
        // Only the first pixel, a corner, is set, and the other 149 are zero. The mean is then
        // exactly 1, and losing that corner would bring the maximum down to 0.
        uint8_t values[150] = {150};
        ASSERT_EQ(file->GetRasterBand(1)->RasterIO(GF_Write, 0, 0, 15, 10, values, 15, 10, GDT_Byte, 0, 0, nullptr), CE_None);
    }
    ComPtr<IRasterStatistics> exact, ofBand, ofDataset;
    ComPtr<IArray> list;
    ComPtr<IUnknown> element;
    ASSERT_EQ(HxCreateInstance(CLSID_RasterStatistics, exact), S_OK);
    // Each of the three ways opens the file for itself. The one that stores its result comes last,
    // so the other two cannot pick it up.
    ASSERT_EQ(ComputeStatsHistogram(openDataset(folder / "a.tif").get(), &list, nullptr), S_OK);
    ASSERT_EQ(list->get_Element(0, &element), S_OK);
    ofDataset = query<IRasterStatistics>(element);
    const auto dataset = openDataset(folder / "a.tif");
    ASSERT_EQ(ComputeStatsHistogram(query<IRasterBandCollection>(dataset).get()), S_OK);
    ASSERT_EQ(GetStatistics(bandOf(dataset.get()).get(), &ofBand), S_OK);
    ASSERT_EQ(ComputeStatistics(bandOf(openDataset(folder / "a.tif").get()).get(), exact.get()), S_OK);
    for (const auto& statistics : {exact, ofBand, ofDataset}) {
        double maximum = 0, mean = 0;
        statistics->get_Maximum(&maximum), statistics->get_Mean(&mean);
        EXPECT_EQ(maximum, 150);
        EXPECT_EQ(mean, 1);
    }
}

TEST(Statistics, countEveryPixelOfOblongCells) {
    // Cells that are lower or higher than wide would gain or lose rows if they were resampled to
    // squares. The counts below would show that.
    for (const double cellHeight : {0.25, 1.01, 1.5, 4.0}) {
        const auto dataset = makeDataset(
            {.columns = 3, .rows = 4, .values = {1, 1, 9, 1, 1, 1, 1, 1, 1, 1, 1, 5}, .cellHeight = cellHeight});
        const auto band = bandOf(dataset.get());
        ComPtr<IRasterStatistics> statistics;
        ASSERT_EQ(HxCreateInstance(CLSID_RasterStatistics, statistics), S_OK);
        ASSERT_EQ(ComputeStatistics(band.get(), statistics.get()), S_OK);
        double mean = 0;
        statistics->get_Mean(&mean);
        // Ten ones, a 9 and a 5 add up to 24 over 12 pixels. The two larger values lie at the
        // right edge, in the first and the last row, so a lost edge changes the mean.
        EXPECT_EQ(mean, 2) << cellHeight;
        ComPtr<IUniqueValues> values;
        ASSERT_EQ(query<IRasterBandImpl>(band)->ComputeUniqueValues(&values), S_OK);
        double count = 0;
        values->GetValueCount(0, &count);
        // The first listed value is 1, the smallest, and it occurs ten times.
        EXPECT_EQ(count, 10) << cellHeight;
        ComPtr<IRasterHistogram> histogram;
        double bins[256], total = 0;
        int32_t first = 0, last = 0;
        ASSERT_EQ(EstimateHistogram(band.get(), &histogram), S_OK);
        ASSERT_EQ(GetHistDataFromHistogramObj(histogram.get(), 256, bins, &total, &first, &last), S_OK);
        EXPECT_EQ(total, 12) << cellHeight;
    }
}

TEST(Statistics, leaveOutValuesThatFloatsOnlyComeNear) {
    // Three of these have no exact float, so the pixel differs slightly from the double it is
    // compared with. 0.5 is exact and serves as the plain case. The last lies just beyond the
    // lowest float and rounds to it.
    for (const double ignored : {-3.4e38, 0.1, 0.5, -3.4028235e38}) {
        const auto dataset = makeDataset({.columns = 3, .rows = 1, .type = rstPixelF32, .values = {ignored, 2, 4}});
        ComPtr<IRasterStatistics> statistics;
        ComPtr<IStatsHistogram> counted;
        ComPtr<IRasterBandStatsCalculator> calculator;
        ASSERT_EQ(HxCreateInstance(CLSID_RasterStatistics, statistics), S_OK);
        statistics->put_IgnoredValues(Variant(ignored));
        ASSERT_EQ(ComputeStatistics(bandOf(dataset.get()).get(), statistics.get()), S_OK);
        double minimum = 0, ownMinimum = 0;
        statistics->get_Minimum(&minimum);
        // Each ignored value is below 2, so it would itself be the minimum if the comparison
        // missed it.
        EXPECT_EQ(minimum, 2) << ignored;
        ASSERT_EQ(HxCreateInstance(CLSID_StatsHistogram, counted), S_OK);
        ASSERT_EQ(HxCreateInstance(CLSID_StatsCalculator, calculator), S_OK);
        // The same value is passed directly to the calculator, since this path takes it as an
        // argument and not from the statistics.
        ASSERT_EQ(calculator->Compute(bandOf(dataset.get()).get(), Variant(ignored), -1, counted.get()), S_OK);
        counted->get_Minimum(&ownMinimum);
        EXPECT_EQ(ownMinimum, 2) << ignored;
    }
}

// The first has no valid pixels in its centre; in the second, only the first band has statistics.
TEST(Statistics, areFoundWhereverPixelsLie) {
    // The centre window of 1000 by 1000 pixels starts at column 100, while valid pixels end at
    // column 89. The estimate has to turn to the whole raster, resampled to 1091 by 1000.
    const auto ring = makeDataset(
        {.columns = 1200, .rows = 1100, .noData = 0, .value = [](int32_t column, int32_t, int32_t) { return column < 90 ? 7 : 0; }});
    ASSERT_EQ(ComputeStatsHistogram(query<IRasterBandCollection>(ring).get()), S_OK);
    ComPtr<IRasterStatistics> statistics;
    double mean = 0;
    ASSERT_EQ(GetStatistics(bandOf(ring.get()).get(), &statistics), S_OK);
    statistics->get_Mean(&mean);
    EXPECT_EQ(mean, 7);

    const auto pair = makeDataset({.bands = 2, .type = rstPixelU16});
    const auto own = bandWithHistogram(pair, 4, 0, 23, {{0, 12}});
    // The first band passes the check and the second fails it, so the call must not stop after
    // looking at the first.
    ASSERT_EQ(ComputeStatsHistogram(query<IRasterBandCollection>(pair).get()), S_OK);
    EXPECT_TRUE(HasStatistics(bandOf(pair.get(), 1).get()));
}

TEST(Statistics, areComputedOnceAndTrustedLater) {
    const auto dataset = makeDataset({.columns = 40, .rows = 30, .bands = 2});
    const auto bands = query<IRasterBandCollection>(dataset);
    EXPECT_FALSE(HasStatistics(bandOf(dataset.get(), 1).get()));
    ASSERT_EQ(ComputeStatsHistogram(bands.get()), S_OK);
    EXPECT_TRUE(HasStatistics(bandOf(dataset.get(), 1).get()) && HasHistogram(bandOf(dataset.get(), 1).get()));
    ComPtr<IStatsHistogram> first, second;
    query<IRasterBandImpl>(bandOf(dataset.get()))->get_StatsHistogram(&first);
    ASSERT_EQ(ComputeStatsHistogram(bands.get()), S_OK);
    query<IRasterBandImpl>(bandOf(dataset.get()))->get_StatsHistogram(&second);
    // The same object is still attached, which shows that the second call returned early and did
    // not replace an equal result.
    EXPECT_TRUE(first && sameObject(first.get(), second.get()));
    // With both outputs null there is nothing to compute, and a valid source is still a success.
    EXPECT_EQ(ComputeStatsHistogram(dataset.get(), nullptr, nullptr), S_OK);
    EXPECT_EQ(ComputeStatsHistogram(static_cast<IRasterBandCollection*>(nullptr)), E_INVALIDARG);
}

TEST(Statistics, heedSkipFactorsAndIgnoredValues) {
    const auto dataset = makeDataset({.columns = 6, .rows = 2, .values = {0, 1, 2, 3, 4, 255, 0, 1, 2, 3, 4, 255}});
    ComPtr<IRasterStatistics> statistics;
    ASSERT_EQ(HxCreateInstance(CLSID_RasterStatistics, statistics), S_OK);
    // Without this the maximum would be 255. What remains is 0 to 4 in each row, with a mean of 2.
    statistics->put_IgnoredValues(Variant(int32_t(255)));
    ASSERT_EQ(ComputeStatistics(bandOf(dataset.get()).get(), statistics.get()), S_OK);
    double maximum = 0, mean = 0;
    statistics->get_Maximum(&maximum), statistics->get_Mean(&mean);
    EXPECT_TRUE(maximum == 4 && mean == 2);
    statistics->put_SkipFactorX(100);  // more than there are columns
    // The width becomes 6 / 100 = 0 and is raised to one column. Only success is checked, since
    // which column is sampled does not matter here.
    EXPECT_EQ(ComputeStatistics(bandOf(dataset.get()).get(), statistics.get()), S_OK);
    EXPECT_EQ(ComputeStatistics(nullptr, statistics.get()), E_INVALIDARG);
}

TEST(Statistics, endWithTheOperation) {
    const auto tracker = makeObject<TrackCancel>();
    // The operation is cancelled before it starts, so the outcome does not depend on timing.
    tracker->Cancel();
    const ScopedOperation operation(tracker.get());
    // The abort must arrive unchanged and not be reported as a lack of valid pixels.
    EXPECT_EQ(ComputeStatsHistogram(query<IRasterBandCollection>(makeRaster()).get()), E_ABORT);
}

TEST(Statistics, sayThatThereIsNoValidPixel) {
    const auto dataset = makeDataset({.columns = 2, .rows = 1, .values = {NAN, NAN}});
    const auto statistics = create<IRasterStatistics>(CLSID_RasterStatistics);
    ComPtr<IArray> found;
    // The three entry points find the lack of pixels in different places, but have to report it
    // alike.
    const std::function<HRESULT()> ways[] = {[&] { return ComputeStatistics(bandOf(dataset.get()).get(), statistics.get()); },
                                             [&] { return ComputeStatsHistogram(query<IRasterBandCollection>(dataset).get()); },
                                             [&] { return ComputeStatsHistogram(dataset.get(), &found, nullptr); }};
    for (const auto& compute : ways) {
        ComPtr<IErrorInfo> error;
        BString text;
        EXPECT_EQ(compute(), E_FAIL);
        // GetErrorInfo also takes the error from the thread, so each way has to set its own and
        // cannot pass with the text of the one before.
        ASSERT_EQ(GetErrorInfo(0, &error), S_OK);
        error->GetDescription(&text);
        EXPECT_GE(String(text).Find(L"no valid pixel"), 0) << String(text).ToUtf8();
    }
    // This starts as true, so the check passes only if the band really answers that nothing was
    // stored.
    VARIANT_BOOL has = VARIANT_TRUE;
    bandOf(dataset.get())->HasStatistics(&has);
    EXPECT_FALSE(has);
}

TEST(Stretches, equalizeTheHistogram) {
    const auto dataset = makeDataset();
    // Of 40 pixels, 10 lie in bin 100 and 30 in bin 200. This gives a cumulative curve with two
    // steps, at a quarter and at the whole.
    const auto band = bandWithHistogram(dataset, 256, 0, 256, {{100, 10}, {200, 30}});
    double summary[3], breaks[257];
    StretchCurve curve{};
    int16_t table[256];
    const std::unique_ptr<ClassifyPixelRect> stretch(
        CreateStretchHistogramEqualize(rstPixelF32, summary, &curve, table, band.get(), nullptr, nullptr, breaks));
    ASSERT_TRUE(stretch);
    EXPECT_EQ(curve.kind, 2);
    // Each entry is the share of pixels up to the middle of its bin, times 255. Bin 100 has 5 of
    // 40, which gives 32, and bin 200 has 25 of 40, which gives 159. Between the two the share
    // stays at a quarter, which is 64.
    EXPECT_THAT((std::vector<int>{table[99], table[100], table[101], table[199], table[200], table[201]}),
                ElementsAre(0, 32, 64, 64, 159, 255));
    EXPECT_TRUE(breaks[0] == 0 && breaks[256] == 256);
    // Break 64 stands for 64/256, a quarter of the pixels. The share is flat from 101 to 200, and
    // the upper end is taken.
    EXPECT_NEAR(breaks[64], 200, 1e-9);
    // Half of the pixels are 20. Ten come from bin 100, and the other ten are a third of the 30 in
    // bin 200. The middle figure of the summary is this same value.
    EXPECT_NEAR(breaks[128], 200 + 1 / 3.0, 1e-9);
    EXPECT_NEAR(summary[1], 200 + 1 / 3.0, 1e-9);
}

TEST(Stretches, spreadTheirRange) {
    const auto dataset = makeDataset({.type = rstPixelU16});
    const auto band = bandWithHistogram(dataset, 4, 1000, 3000, {{0, 1}});
    double summary[3], breaks[257], noData = 5;
    StretchCurve curve{};
    std::unique_ptr<ClassifyPixelRect> stretch(
        CreateStretchMinMax(rstPixelU16, summary, &curve, nullptr, band.get(), nullptr, &noData, nullptr, breaks));
    ASSERT_TRUE(stretch);
    // The curve takes inputs on a scale of 0 to 255 over the 16-bit range. There 1000 is 3.9,
    // rounded to 4, and 3000 is 11.7, rounded to 12.
    EXPECT_THAT((std::vector<int>{curve.kind, curve.count, curve.points[0].input, curve.points[0].output, curve.points[1].input,
                                  curve.points[1].output}),
                ElementsAre(0, 2, 4, 0, 12, 255));
    EXPECT_THAT(summary, ElementsAre(1000, 0, 3000));
    EXPECT_EQ(breaks[128], 2000);
    // A lower limit that is no number must not reach the curve, which then starts at input 0.
    double noNumber[] = {NAN, 3000};
    stretch.reset(CreateStretchMinMax(rstPixelU16, summary, &curve, nullptr, band.get(), noNumber, nullptr, nullptr, breaks));
    EXPECT_EQ(curve.points[0].input, 0);
    stretch.reset(CreateStretchNStdDev(rstPixelU16, summary, &curve, nullptr, band.get(), 1, nullptr, nullptr, breaks));
    // The band has a mean of 2000 and a deviation of 500, so one deviation starts the rise at
    // 1500. The outermost breaks still stay at the limits of the band.
    EXPECT_TRUE(stretch && breaks[0] == 1000 && breaks[1] > 1500 && breaks[256] == 3000);
    // This stretch works without a band, and its curve then spans the full scale up to 255.
    stretch.reset(CreateStretchDefault(rstPixelU16, nullptr, &curve, nullptr, nullptr, &noData, nullptr));
    EXPECT_TRUE(stretch && stretch->IsNoDataPresent() && curve.points[1].input == 255);
    stretch.reset(CreateStretchNone(rstPixelU16, summary, band.get(), nullptr, nullptr, nullptr));
    // Without a stretch the upper end is that of the pixel type and not the 3000 of the band.
    EXPECT_TRUE(stretch && summary[2] == 65535);
    const auto floats = makeDataset({.type = rstPixelF32});
    EXPECT_FALSE(CreateStretchNone(rstPixelF32, summary, bandOf(floats.get()).get(), nullptr, nullptr, nullptr));  // no statistics
}

// The histogram is missing, is empty between its margins, or is completely empty.
TEST(Stretches, goOnWithoutUsefulHistograms) {
    // The first row is all zero and the other nine hold their column number. That makes 109 zeros
    // and nine pixels for each value from 1 to 99.
    const auto heights = makeDataset({.columns = 100, .rows = 10, .type = rstPixelF32, .value = [](int32_t column, int32_t row, int32_t) {
                                          return row ? column : row;
                                      }});
    const auto band = bandOf(heights.get());
    ComPtr<IRasterStatistics> statistics;
    ASSERT_EQ(HxCreateInstance(CLSID_RasterStatistics, statistics), S_OK);
    // Only statistics are stored here, so the stretches below have to get their histogram in
    // another way.
    ASSERT_EQ(ComputeStatistics(band.get(), statistics.get()), S_OK);
    double summary[3], breaks[257], low = 20, high = 20, range[] = {5, 6};
    StretchCurve curve{};
    int16_t table[256];
    std::unique_ptr<ClassifyPixelRect> stretch(
        CreateStretchPercentMinMax(rstPixelF32, summary, &curve, nullptr, band.get(), nullptr, &low, &high, nullptr, nullptr, breaks));
    ASSERT_TRUE(stretch);
    // Twenty percent are 200 of the 1000 pixels. From below, the 109 zeros and about ten more
    // values reach 11. From above, 200 pixels are about 22 values, which leads to 77. The
    // tolerance allows for the width of the bins.
    EXPECT_NEAR(breaks[0], 12, 2);
    EXPECT_NEAR(breaks[256], 78, 2);
    stretch.reset(CreateStretchHistogramEqualize(rstPixelF32, summary, &curve, table, band.get(), nullptr, nullptr, breaks));
    EXPECT_TRUE(stretch);

    const auto empty = makeDataset({.type = rstPixelU16});
    stretch.reset(CreateStretchPercentMinMax(rstPixelU16, summary, &curve, nullptr, bandWithHistogram(empty, 256, 0, 256, {}).get(), range,
                                             &low, &high, nullptr, nullptr, breaks));
    ASSERT_TRUE(stretch);
    // No percentage can be cut from a histogram without counts, so the passed range of 5 to 6 is
    // used as it is.
    EXPECT_TRUE(breaks[0] == 5 && breaks[256] == 6);
}

// Copies the numbers, so they remain usable after the array is replaced by the next table.
std::vector<int32_t> numbers(const ComPtr<ILongArray>& array) {
    const int32_t* values = nullptr;
    int32_t count = 0;
    array->GetData(&values, &count);
    return {values, values + count};
}

TEST(SigmoidStretch, followsItsCurve) {
    ComPtr<ILongArray> table;
    ASSERT_EQ(ComputeSigmoidLUT(rstPixelU16, 5, 1000, 3000, 1, &table), S_OK);
    std::vector<int32_t> all = numbers(table);
    ASSERT_EQ(all.size(), 65536u);
    // With 1 as the last argument the table has an entry for every value of the type, with 0 below
    // the range and 255 above it. Inside, the curve need not rise throughout: it falls from 29 to
    // 14 at first.
    EXPECT_THAT((std::vector<int>{all[999], all[1000], all[1500], all[2000], all[2500], all[3000], all[3001]}),
                ElementsAre(0, 29, 14, 119, 233, 242, 255));
    ASSERT_EQ(ComputeSigmoidLUT(rstPixelU8, 3, 10, 20, 0, &table), S_OK);
    // With 0 as the last argument the table covers only the range: 10 to 20 gives 11 entries, the
    // first of which belongs to 10. The outputs stay within the range as well.
    EXPECT_THAT(numbers(table), ElementsAre(11, 11, 11, 12, 13, 15, 16, 17, 19, 20, 20));
    ASSERT_EQ(ComputeSigmoidLUT(rstPixelS16, 3, -20, -10, 0, &table), S_OK);
    EXPECT_THAT(numbers(table), ElementsAre(-19, -19, -19, -18, -17, -15, -14, -13, -11, -10, -10));  // the same 30 below
    ASSERT_EQ(ComputeSigmoidLUT(rstPixelU8, 1, 50, 149, 1, &table), S_OK);
    EXPECT_EQ(numbers(table)[50], 46);  // the curve begins below its range
    double coefficients[4];
    ASSERT_EQ(SigmoidStretch().GetSigParam(2, coefficients), S_OK);
    ASSERT_EQ(ComputeSigmoidLUT1(rstPixelU8, coefficients, 50, 200, 1, &table), S_OK);
    all = numbers(table);
    // Given as coefficients, the curve is not cut to 0 and 255 outside its range: the entries next
    // to it are 37 and 68, close to those at its ends.
    EXPECT_THAT((std::vector<int>{all[0], all[49], all[50], all[100], all[150], all[200], all[201], all[230], all[255]}),
                ElementsAre(0, 37, 38, 106, 142, 71, 68, 167, 253));
    // Not every number stands for a curve: 7 is refused.
    EXPECT_EQ(ComputeSigmoidLUT(rstPixelU8, 7, 0, 255, 1, &table), E_INVALIDARG);
}

// Makes a result object from a raster with the given pixels, for tests that need measured bands
// but no dataset. Only the first band is measured, in one pass.
ComPtr<IStatsHistogram> measured(const RasterSpec& spec) {
    ComPtr<IStatsHistogram> result;
    ComPtr<IRasterStatsCalculator> calculator;
    EXPECT_EQ(HxCreateInstance(CLSID_StatsHistogram, result), S_OK);
    EXPECT_EQ(HxCreateInstance(CLSID_StatsCalculator, calculator), S_OK);
    EXPECT_EQ(calculator->Compute(makeRaster(spec).get(), 0, result.get()), S_OK);
    return result;
}

TEST(SigmoidStretch, passesOverBandsWithoutContent) {
    const auto image = measured({.columns = 100, .rows = 10, .value = [](int32_t column, int32_t, int32_t) { return 50 + column; }});
    const auto opaque = measured({.value = [](int32_t, int32_t, int32_t) { return 255; }});
    const auto level = measured({.type = rstPixelS16, .value = [](int32_t, int32_t, int32_t) { return 300; }});
    // Returns the range chosen for a list of bands. On the way it checks that this range lies
    // within that of the histogram and that the table has an entry for every value of the type.
    const auto rangeOf = [](rstPixelType type, std::initializer_list<ComPtr<IStatsHistogram>> bands) {
        ComPtr<IArray> list;
        SigmoidStretch stretch;
        double minimum = -1, maximum = -1;
        EXPECT_EQ(HxCreateInstance(CLSID_ObjectArray, list), S_OK);
        for (const auto& band : bands) list->Add(band.get());
        EXPECT_EQ(stretch.ComputeSigmoidLUTFromHist(type, int32_t(bands.size()), 0, list.get()), S_OK);
        stretch.GetValueMinMax(&minimum, &maximum);
        double first = -1, last = -1;
        ComPtr<ILongArray> table;
        EXPECT_EQ(stretch.GetHistMinMax(&first, &last), S_OK);
        EXPECT_TRUE(first <= minimum && maximum <= last) << first << " " << minimum << " " << maximum << " " << last;
        EXPECT_EQ(stretch.GetLUT(&table), S_OK);
        EXPECT_EQ(numbers(table).size(), type == rstPixelU8 ? 256u : 65536u);
        return std::pair(minimum, maximum);
    };
    // A band that is 255 throughout must have no influence, so the range is the same with and
    // without it.
    EXPECT_EQ(rangeOf(rstPixelU8, {image, opaque}), rangeOf(rstPixelU8, {image}));
    EXPECT_GE(rangeOf(rstPixelU8, {image}).first, 50);
    // A band with a single level other than 255 is not passed over: its range begins at that
    // level.
    EXPECT_NEAR(rangeOf(rstPixelS16, {level}).first, 300, 1);
}

TEST(Gamma, followsTheBrightness) {
    // The values are given band by band, so the three bands are evenly 100, 150 and 200.
    const auto dataset = makeDataset({.columns = 2, .rows = 1, .bands = 3, .values = {100, 100, 150, 150, 200, 200}});
    const auto bands = query<IRasterBandCollection>(dataset);
    ASSERT_EQ(ComputeStatsHistogram(bands.get()), S_OK);
    ComPtr<IDoubleArray> gammas;
    ASSERT_EQ(ComputeGamma(bands.get(), &gammas), S_OK);
    double first = 0, second = 0, third = 0;
    gammas->get_Element(0, &first), gammas->get_Element(1, &second), gammas->get_Element(2, &third);
    // The formula is the logarithm of the present brightness over that of the wanted one, both as
    // shares of 255. Here 100 is to become about 122.5, which gives a gamma near 1.28.
    EXPECT_NEAR(first, std::log(100 / 255.0) / std::log((100 + 45 * std::cos(1.047)) / 255), 1e-12);
    // The band at 150 keeps its brightness, and the brighter one gets a gamma below 1.
    EXPECT_EQ(second, 1);
    EXPECT_NEAR(third, 0.76, 0.01);
    const auto histograms = createObject<IArray>(CLSID_ObjectArray);
    for (const double value : {100, 150}) histograms->Add(measured({.columns = 2, .rows = 1, .values = {value, value}}).get());
    ASSERT_EQ(ComputeGamma(histograms.get(), rstPixelU8, &gammas), S_OK);
    gammas->get_Element(0, &second);
    // The first gamma is the same without the band at 200, so that band has no influence on it.
    EXPECT_EQ(second, first);
    EXPECT_EQ(ComputeGamma(bands.get(), nullptr, 1), first);  // one band: the first
    // Without any band the result is 1, which changes nothing.
    EXPECT_EQ(ComputeGamma(nullptr, nullptr, 1), 1);
}

TEST(Histograms, becomePlainNumbers) {
    double bell[256], counts[100] = {}, total = 0;
    ASSERT_EQ(GetGaussianHistogram(256, 0.5, 0.2, 0.2, 0, bell), 1);
    // With the centre at 0.5 and equal widths the curve is symmetric, and bins 100 and 155 mirror
    // each other because their numbers add up to 255.
    EXPECT_NEAR(bell[100], bell[155], 1e-12);
    ASSERT_EQ(GetGaussianHistogram(256, 1.5, 0.2, 0.2, 1, bell), 1);  // the centre lies outside
    // The last bin is the one nearest to a centre at 1.5. It still reaches 1, so the curve is
    // scaled by the highest bin there is.
    EXPECT_NEAR(bell[255], 1, 1e-9);

    ComPtr<IRasterHistogram> histogram;
    query<IStatsHistogramResult>(measured({.columns = 4, .rows = 1, .values = {0, 99, 100, 255}}))->get_Histogram(&histogram);
    int32_t first = -1, last = -1, folded[2] = {9, 9};
    double low = -1, high = -1;
    ASSERT_EQ(GetHistogram(histogram.get(), low, high, 2, folded), S_OK);
    // Two bins split the 256 values at 128, so 0, 99 and 100 fall into the first and 255 into the
    // second.
    EXPECT_THAT(folded, ElementsAre(3, 1));
    Variant foldedToo;
    ASSERT_EQ(GetHistogram(measured({.columns = 4, .rows = 1, .values = {0, 99, 100, 255}}).get(), low, high, 2, &foldedToo), S_OK);
    double upper = 0;
    EXPECT_TRUE(VariantArrayToDouble(foldedToo, 1, &upper) && upper == 1);
    ASSERT_EQ(GetHistDataFromHistogramObj(histogram.get(), 100, counts, &total, &first, &last), S_OK);
    // Values beyond the array are counted in its last entry, so 99, 100 and 255 share it. The last
    // value is still reported as 255, not as 99.
    EXPECT_TRUE(total == 4 && first == 0 && last == 255 && counts[0] == 1 && counts[99] == 3);

    for (const rstPixelType type : {rstPixelU16, rstPixelS16, rstPixelS32, rstPixelF32}) {
        // The array starts at -1, so the zero expected for value 0 shows that empty entries are
        // written too.
        std::vector<double> byValue(1000, -1);
        query<IStatsHistogramResult>(measured({.columns = 4, .rows = 1, .type = type, .values = {500, 640, 640, 700}}))
            ->get_Histogram(&histogram);
        ASSERT_EQ(GetHistDataFromHistogramObj(histogram.get(), 1000, byValue.data(), &total, &first, &last), S_OK);
        EXPECT_TRUE(total == 4 && last == 700 && byValue[500] == 1 && byValue[640] == 2 && byValue[700] == 1 && byValue[0] == 0) << type;
        // The first value is reported as 0 for unsigned 16-bit pixels, and as the lowest value
        // present for the other types.
        EXPECT_EQ(first, type == rstPixelU16 ? 0 : 500);
    }
}

TEST(StretchParameters, describeTheBandsOfAnImage) {
    ComPtr<IArray> bands;
    ASSERT_EQ(HxCreateInstance(CLSID_ObjectArray, bands), S_OK);
    bands->Add(
        measured({.columns = 100, .rows = 100, .value = [](int32_t column, int32_t row, int32_t) { return 60 + (column + row) / 2; }})
            .get());
    ComPtr<IDoubleArray> centres, strengths;
    ASSERT_EQ(ComputeNORVRasterStretchParams(bands.get(), rstPixelU8, &centres, &strengths), S_OK);
    double centre = 0, strength = 0;
    centres->get_Element(0, &centre), strengths->get_Element(0, &strength);
    // Columns and rows add up to 99 on average, half of which is 49.5. The integer division loses
    // 0.5 for every second pixel, which is 0.25 on average, so the mean is 60 + 49.25.
    EXPECT_NEAR(centre, 109.25, 0.01);  // the mean of the values
    EXPECT_TRUE(strength > 1 && strength < 50);
    const auto raster = makeRaster(
        {.columns = 100, .rows = 100, .value = [](int32_t column, int32_t row, int32_t) { return 60 + (column + row) / 2; }});
    double same = 0;
    ASSERT_EQ(ComputeNORVRasterStretchParams(raster.get(), &centres, &strengths), S_OK);
    centres->get_Element(0, &same);
    // The raster holds the same pixels as the measured band, so both overloads must agree exactly.
    EXPECT_EQ(same, centre);
    ComPtr<IArray> white;
    ASSERT_EQ(HxCreateInstance(CLSID_ObjectArray, white), S_OK);
    white->Add(measured({.value = [](int32_t, int32_t, int32_t) { return 255; }}).get());
    ASSERT_EQ(ComputeNORVRasterStretchParams(white.get(), rstPixelU8, &centres, &strengths), S_OK);
    centres->get_Element(0, &centre);
    // A band without any spread still gets a centre, at its only value.
    EXPECT_EQ(centre, 255);
    EXPECT_EQ(ComputeNORVRasterStretchParams(bands.get(), rstPixelF32, &centres, &strengths), E_INVALIDARG);
    bands->Add(nullptr), bands->Add(nullptr);
    // The list now has three entries, two of them null, and is refused although the first is
    // usable.
    EXPECT_EQ(ComputeNORVRasterStretchParams(bands.get(), rstPixelU8, &centres, &strengths), E_FAIL);
}

}

}
