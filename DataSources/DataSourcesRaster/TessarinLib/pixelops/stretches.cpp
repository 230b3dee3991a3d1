/*
 * Builds the pixel classifiers that stretch a band's values to output levels 0 to 255, clears bit
 * masks and reads histograms into a wanted number of bins. A typical creator reads the band's
 * ranges into BandValues, derives the interval to stretch, fills the caller's summary, curve and
 * breaks, and ends in makeStretch. Equalizing instead gives the classifier explicit bounds taken
 * from the cumulative histogram. The creators return an object the caller owns, and those that
 * read a band return null when the data they need cannot be had. Output arrays may already be
 * written when null is returned.
 */
#include "pixelops/stretches.h"
#include <cmath>
#include "pixelops/ArrayElements.h"
#include "pixelops/pixelTypes.h"
#include "pixelops/statistics.h"

inline namespace tessarin {

namespace {

struct Span { double low = 0, high = 0; };

// Merges neighbouring counts when there are more than `bins`; otherwise copies them one to one and
// leaves zeros at the end. With 1024 counts and 256 bins the scale is 0.25, so counts 0 to 3 go to
// bin 0. The sum of the counts is kept, and bins below 1 give an empty result.
std::vector<double> fold(std::span<const double> counts, int32_t bins) {
    std::vector<double> result(std::max(bins, 0));
    if (result.empty()) return result;
    const double scale = counts.size() > result.size() ? double(bins) / counts.size() : 1;
    // The upper limit guards against rounding in i * scale giving an index one past the end.
    for (size_t i = 0; i < counts.size(); ++i) result[std::min(size_t(i * scale), result.size() - 1)] += counts[i];
    return result;
}

struct BandValues {
    // readData always enters the range of the type; for floating-point pixels the creators then
    // replace it with the range they work in.
    Span data;                 // range of the pixel type, or for floating-point pixels of the band
    bool isFloating = false;
    Span statistics;
    double mean = 0, deviation = 0;

    bool readData(IRasterBand* band) {
        const auto properties = query<IRasterProps>(band);
        rstPixelType type = rstPixelUnknown;
        // Types that come after rstPixelF64 in the enumeration are refused.
        if (!properties || properties->get_PixelType(&type) < 0 || type > rstPixelF64 || QueryMinMax(type, &data.low, &data.high) < 0)
            return false;
        isFloating = type >= rstPixelF32;
        return true;
    }
    bool readStatistics(IRasterBand* band) {
        ComPtr<IRasterStatistics> found;
        GetStatistics(band, &found);
        if (!found || found->get_Minimum(&statistics.low) < 0 || found->get_Maximum(&statistics.high) < 0) return false;
        // Only minimum and maximum are required; mean and deviation keep 0 if they cannot be read.
        found->get_Mean(&mean);
        found->get_StandardDeviation(&deviation);
        return true;
    }
    bool read(IRasterBand* band) { return readData(band) && readStatistics(band); }
};

ClassifyPixelRect* makeStretch(rstPixelType type, const Span& data, const Span& stretch, double* noData, double* background) {
    auto result = std::make_unique<ClassifyPixelRect>();
    // Ownership passes to the caller only if Init returns 0; otherwise the object is destroyed
    // here.
    return result->Init(data.low, data.high, stretch.low, stretch.high, type, noData, background) == 0 ? result.release() : nullptr;
}

void putSummary(double* summary, const Span& range) {
    summary[0] = range.low;
    // The middle entry stays 0 except in equalizing, which later puts its middle break there.
    summary[1] = 0;
    summary[2] = range.high;
}

// Fills 257 values: the inner ones split `range` evenly, while the outer two come from `ends`.
// With range 50 to 150 and ends 0 to 255, breaks[0] is 0, breaks[1] about 50.4, breaks[128] 100
// and breaks[256] 255, so the outer classes take in what lies beyond the stretch.
void putBreaks(double* breaks, const Span& range, const Span& ends) {
    if (!breaks) return;
    for (int k = 1; k < 256; ++k) breaks[k] = range.low + k * (range.high - range.low) / 256;
    breaks[0] = ends.low;
    breaks[256] = ends.high;
}

// Expresses the ends of the stretch as levels of the data range. For data 0 to 65535 and a stretch
// from 1000 to 3000 they are 4 and 12, so the curve climbs from 0 to 255 between those two.
void putCurve(StretchCurve* curve, const Span& data, const Span& stretch) {
    const auto level = [&](double value, int16_t otherwise) {
        const double position = (value - data.low) * 255 / (data.high - data.low) + 0.5;
        // An empty data range would divide by zero, so the end then takes its fixed level, 0 or
        // 255. A NaN position becomes 0.
        return data.high > data.low ? int16_t(position > 0 ? std::min(position, 255.0) : 0) : otherwise;
    };
    *curve = {0, 2, {{level(stretch.low, 0), 0}, {level(stretch.high, 255), 255}}};
}

constexpr int levels = 256;

// Values at which each output level begins, so that all levels have the same number of cells.
std::vector<double> equalizingBreaks(const std::vector<double>& counts, double total, const Span& range, size_t usedBins) {
    std::vector<double> breaks(levels + 1, range.low);
    double position = 0, value = range.low, sum = 0;
    for (size_t bin = 0; bin < usedBins; ++bin) {
        sum += counts[bin];
        const double nextPosition = sum / total * levels, nextValue = range.low + (bin + 1) * (range.high - range.low) / usedBins;
        // An empty bin does not move the position and would divide by zero. Value still advances
        // past it, so a break exactly at such a gap is overwritten by the next filled bin with the
        // gap's upper end.
        if (nextPosition != position)
            for (int k = std::max(int(std::ceil(position)), 0); k <= std::min(int(std::floor(nextPosition)), levels); ++k)
                breaks[k] = value + (k - position) * (nextValue - value) / (nextPosition - position);
        position = nextPosition;
        value = nextValue;
    }
    return breaks;
}

void putCurveTable(int16_t* table, const std::vector<double>& counts, double total) {
    // Levels are measured from the middle of the first bin to the middle of the last, so entry 0
    // becomes 0 and entry 255 becomes 255. This divisor is positive whenever total is. With counts
    // 2, 4, zeros and a final 2 it is 6, and entry 1 is 3 * 255 / 6 rounded, 128.
    const double innerTotal = total - (counts.front() + counts.back()) / 2;
    double sum = 0;
    for (int i = 0; i < levels; ++i) {
        const double level = (sum + counts[i] / 2 - counts[0] / 2) * 255 / innerTotal + 0.5;
        table[i] = int16_t(level > 0 ? std::min(level, 255.0) : 0);
        sum += counts[i];
    }
}

}

ClassifyPixelRect* CreateStretchDefault(rstPixelType type, void*, StretchCurve* curve, void*, void*, double* noData, double* background) {
    auto result = std::make_unique<ClassifyPixelRect>();
    result->Init(type, noData, background);
    if (curve) *curve = {0, 2, {{0, 0}, {255, 255}}};
    return result.release();
}

ClassifyPixelRect* CreateStretchNone(rstPixelType type, double* summary, IRasterBand* band, double* noData, double* background,
                                     double* breaks) {
    BandValues values;
    if (!values.readData(band)) return nullptr;
    // Integer pixels use the full range of their type and need no statistics; floating-point
    // pixels use the range found in the band.
    if (values.isFloating) {
        if (!values.readStatistics(band)) return nullptr;
        values.data = values.statistics;
    }
    putSummary(summary, values.data);
    putBreaks(breaks, values.data, values.data);
    return makeStretch(type, values.data, values.data, noData, background);
}

ClassifyPixelRect* CreateStretchMinMax(rstPixelType type, double* summary, StretchCurve* curve, void*, IRasterBand* band, double* range,
                                       double* noData, double* background, double* breaks) {
    BandValues values;
    if (!values.read(band)) return nullptr;
    putSummary(summary, values.statistics);
    Span stretch = values.statistics;
    if (range) {
        // The caller's range is cut to what the pixel type can hold. For bytes, 300 to 400 becomes
        // 300 to 255, which the next line turns into the empty interval 300 to 300 rather than a
        // reversed one.
        stretch = {std::max(range[0], values.data.low), std::min(range[1], values.data.high)};
        stretch.high = std::max(stretch.high, stretch.low);
    }
    // Must follow the clipping above, which still needs the range of the type.
    if (values.isFloating) values.data = stretch;
    putCurve(curve, values.data, stretch);
    putBreaks(breaks, stretch, stretch);
    return makeStretch(type, values.data, stretch, noData, background);
}

ClassifyPixelRect* CreateStretchPercentMinMax(rstPixelType type, double* summary, StretchCurve* curve, void*, IRasterBand* band,
                                              double* range, double* lowPercent, double* highPercent, double* noData, double* background,
                                              double* breaks) {
    if (!lowPercent || !highPercent) return nullptr;
    ComPtr<IRasterHistogram> histogram;
    EstimateHistogram(band, &histogram);
    // Declared outside the if because range may point to it until the call at the end. If no cut
    // values are found, the caller's range is used, or the statistics when that is null.
    double cutRange[2];
    if (const auto histogram2 = query<IRasterHistogram2>(histogram);
        histogram2 && histogram2->GetValuesAt(*lowPercent, *highPercent, &cutRange[0], &cutRange[1]) == S_OK)
        range = cutRange;
    return CreateStretchMinMax(type, summary, curve, nullptr, band, range, noData, background, breaks);
}

ClassifyPixelRect* CreateStretchNStdDev(rstPixelType type, double* summary, StretchCurve* curve, void*, IRasterBand* band,
                                        double deviations, double* noData, double* background, double* breaks) {
    BandValues values;
    if (!values.read(band)) return nullptr;
    if (values.isFloating) values.data = values.statistics;
    putSummary(summary, values.statistics);
    // In this order, a standard deviation of NaN leaves the whole range.
    const Span stretch{std::max(values.statistics.low, values.mean - deviations * values.deviation),
                       std::min(values.statistics.high, values.mean + deviations * values.deviation)};
    putCurve(curve, values.data, stretch);
    // The inner breaks divide the stretch, but the outer two reach to the band's minimum and
    // maximum. Mean 120, deviation 30 and 2 deviations give a stretch from 60 to 180.
    putBreaks(breaks, stretch, values.statistics);
    return makeStretch(type, values.data, stretch, noData, background);
}

ClassifyPixelRect* CreateStretchHistogramEqualize(rstPixelType type, double* summary, StretchCurve* curve, int16_t* curveTable,
                                                  IRasterBand* band, double* noData, double* background, double* breaks) {
    BandValues values;
    ComPtr<IRasterHistogram> histogram;
    if (!values.read(band) || EstimateHistogram(band, &histogram) < 0 || !histogram) return nullptr;
    Variant array;
    histogram->get_Counts(array.Out());
    const std::span<const double> sourceCounts = elementsOf<double>(array);
    Span range = values.statistics;
    int32_t binCount = 0;
    // The bins may span another range than the statistics, and the breaks must be interpolated
    // over the range the counts belong to.
    if (const auto histogram2 = query<IRasterHistogram2>(histogram)) histogram2->GetBins(&binCount, &range.low, &range.high);
    const std::vector<double> counts = fold(sourceCounts, levels);
    // Summed in the same order as in equalizingBreaks, so the last quotient there is exactly 1 and
    // the final break is reached.
    double total = 0;
    for (const double count : counts) total += count;
    if (!(total > 0)) return nullptr;

    putSummary(summary, values.statistics);
    std::vector<double> bounds = equalizingBreaks(counts, total, range, std::min<size_t>(sourceCounts.size(), levels));
    // One entry more than there are bounds: 0, 0, 1, 2 and so on to 255, 255. The outer levels are
    // repeated for the two open ends.
    std::vector<int32_t> classes(levels + 2);
    for (int i = 0; i < levels; ++i) classes[i + 1] = i;
    classes.back() = levels - 1;
    auto result = std::make_unique<ClassifyPixelRect>();
    if (result->Init(bounds.data(), int32_t(bounds.size()), classes.data(), type, noData, background) != 0) return nullptr;
    if (breaks) {
        // The caller's array needs room for 257 values. Its ends are then widened to the
        // histogram's range, while the classifier was given the interpolated bounds.
        std::copy(bounds.begin(), bounds.end(), breaks);
        breaks[0] = range.low;
        breaks[256] = range.high;
    }
    curve->kind = 2;
    putCurveTable(curveTable, counts, total);
    summary[1] = bounds[128];
    return result.release();
}

void ClearMask(uint8_t* mask, int32_t, int32_t rows, int32_t rowPixels) {
    // One bit per pixel, with rows padded to 4 bytes: 33 pixels take (33 + 31) / 32 * 4 = 8 bytes.
    // Whole rows are cleared, whatever the column count.
    if (mask && rows > 0 && rowPixels > 0) std::fill_n(mask, size_t(rows) * ((rowPixels + 31) / 32 * 4), uint8_t(0));
}

void ClearMaskNoDataBkValue(uint8_t* noDataMask, uint8_t* backgroundMask, int32_t columns, int32_t rows, int32_t rowPixels) {
    const auto bytesOf = [](int32_t pixels) { return (size_t(std::max(pixels, 0)) + 31) / 32 * 4; };
    // Only the 4-byte groups that hold the given columns are cleared. With 40 columns in rows of
    // 100 pixels, that is 8 of 16 bytes per row; the rest keep their content.
    const size_t pitch = bytesOf(rowPixels), usedBytes = std::min(bytesOf(columns), pitch);
    for (uint8_t* mask : {noDataMask, backgroundMask})
        for (int32_t row = 0; mask && row < rows; ++row) std::fill_n(mask + row * pitch, usedBytes, uint8_t(0));
}

HRESULT GetHistogram(IRasterHistogram* histogram, double& minimum, double& maximum, int32_t bins, int32_t* counts) {
    if (!histogram) return E_FAIL;
    const auto histogram2 = query<IRasterHistogram2>(histogram);
    Variant array;
    histogram->get_Counts(array.Out());
    int32_t binCount = 0;
    // The type of the array is checked before elementsOf reads it as doubles.
    if (array.vt != (VT_ARRAY | VT_R8) || !histogram2 || !counts || bins < 1) return E_INVALIDARG;
    RETURN_IF_FAILED(histogram2->GetBins(&binCount, &minimum, &maximum));
    const std::vector<double> binCounts = fold(elementsOf<double>(array), bins);
    // Merged counts can exceed 32 bits, so they are limited instead of wrapping round.
    for (int32_t i = 0; i < bins; ++i) counts[i] = saturated<int32_t>(binCounts[i]);
    return S_OK;
}

HRESULT GetHistogram(IStatsHistogram* histogram, double& minimum, double& maximum, int32_t bins, VARIANT* counts) {
    if (!histogram) return E_FAIL;
    Variant array;
    histogram->get_Counts(array.Out());
    if (array.vt != (VT_ARRAY | VT_R8) || !counts || bins < 1) return E_INVALIDARG;
    int32_t binCount = 0;
    double width = 0;
    RETURN_IF_FAILED(histogram->GetBins(&binCount, &width, &minimum, &maximum));
    const std::span<const double> sourceCounts = elementsOf<double>(array);
    const std::vector<double> binCounts = fold(sourceCounts, bins);
    // Applies only when counts were really merged; -0.5 to 65535.5 would become 0 to 65535. The
    // overload above leaves its range as read.
    if (sourceCounts.size() > binCounts.size()) {
        minimum += 0.5;
        maximum -= 0.5;
    }
    return makeArray(binCounts, counts);
}

}
