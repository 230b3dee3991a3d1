/*
 * Holds the statistics and histogram of a band's pixels, which arrive in one of two ways. Either
 * take receives a finished summary, or a caller runs SetUp, then Add for the values, then
 * Complete, which turns the running sums into a summary and passes it to take. SetUp drops earlier
 * results, so the getters answer with defaults until Complete succeeds. If no pixels were counted,
 * both objects stay null.
 */
#include "objects/pixels/StatsHistogram.h"
#include <algorithm>
#include <cmath>

inline namespace tessarin {

namespace {

const RegisterClass<StatsHistogram> registration{CLSID_StatsHistogram, L"StatsHistogram"};

}

// The running sums are copied too, so a copy made between SetUp and Complete can go on counting by
// itself.
StatsHistogram::StatsHistogram(const StatsHistogram& other)
    : RecordObject(),
      statistics(cloneOf(other.statistics)),
      histogram(cloneOf(other.histogram)),
      countScale(other.countScale),
      sums(other.sums) {}

HRESULT StatsHistogram::take(const PixelSummary& summary, const Variant& ignoredValues, int32_t skipX, int32_t skipY, double scale) {
    statistics.reset();
    histogram.reset();
    countScale = scale;
    // Written as a negation so that a NaN count also ends here, with S_OK and no objects.
    if (!(summary.pixels > 0)) return S_OK;
    ComPtr<IRasterStatistics> newStatistics;
    ComPtr<IRasterHistogram2> newHistogram;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterStatistics, newStatistics));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterHistogram, newHistogram));
    newStatistics->put_Minimum(summary.minimum);
    newStatistics->put_Maximum(summary.maximum);
    newStatistics->put_Mean(summary.mean);
    newStatistics->put_StandardDeviation(summary.deviation);
    newStatistics->put_SkipFactorX(std::max(skipX, 1));
    newStatistics->put_SkipFactorY(std::max(skipY, 1));
    RETURN_IF_FAILED(newStatistics->put_IgnoredValues(ignoredValues));
    // The summary gives bin centres but Define takes the outer edges: 256 bins with first centre 0
    // and spacing 1 cover -0.5 to 255.5.
    const double low = summary.firstCentre - summary.spacing / 2;
    RETURN_IF_FAILED(newHistogram->Define(int32_t(summary.counts.size()), low, low + summary.spacing * double(summary.counts.size()),
                                          nullptr, summary.counts.data()));
    // Stored only after every checked step has succeeded, so a failure leaves both members null.
    statistics = newStatistics;
    histogram = query<IRasterHistogram>(newHistogram);
    return S_OK;
}

HRESULT StatsHistogram::get_HasStatistics(VARIANT_BOOL* has) { return answer(bool(statistics), has); }
HRESULT StatsHistogram::get_HasHistogram(VARIANT_BOOL* has) { return answer(bool(histogram), has); }

// Without statistics, these return the values of a new statistics object.
HRESULT StatsHistogram::get_Minimum(double* minimum) { return statistics ? statistics->get_Minimum(minimum) : answer(0.0, minimum); }
HRESULT StatsHistogram::get_Maximum(double* maximum) { return statistics ? statistics->get_Maximum(maximum) : answer(-1.0, maximum); }
HRESULT StatsHistogram::get_Mean(double* mean) { return statistics ? statistics->get_Mean(mean) : answer(0.0, mean); }
HRESULT StatsHistogram::get_StandardDeviation(double* deviation) {
    return statistics ? statistics->get_StandardDeviation(deviation) : answer(-1.0, deviation);
}
HRESULT StatsHistogram::GetStatistics(double* minimum, double* maximum, double* mean, double* deviation) {
    RETURN_IF_FAILED(get_Minimum(minimum));
    RETURN_IF_FAILED(get_Maximum(maximum));
    RETURN_IF_FAILED(get_Mean(mean));
    return get_StandardDeviation(deviation);
}

HRESULT StatsHistogram::get_Counts(VARIANT* counts) {
    if (!counts) return E_POINTER;
    VariantInit(counts);
    return histogram ? histogram->get_Counts(counts) : S_OK;
}
HRESULT StatsHistogram::GetBins(int32_t* count, double* width, double* minimum, double* maximum) {
    if (!count || !width || !minimum || !maximum) return E_POINTER;
    *count = 0;
    *width = *minimum = *maximum = 0;
    const auto bins = query<IRasterHistogram2>(histogram);
    if (!bins) return S_OK;
    RETURN_IF_FAILED(bins->GetBins(count, minimum, maximum));
    // The range runs from edge to edge, so it is divided by the number of bins: -0.5 to 255.5 with
    // 256 bins gives 1.
    if (*count > 0) *width = (*maximum - *minimum) / *count;
    return S_OK;
}
HRESULT StatsHistogram::get_CountScale(double* scale) { return answer(countScale, scale); }

HRESULT StatsHistogram::SetUp(int32_t bins, double spacing, double low, double high) {
    if (bins < 1 || !std::isfinite(low) || !std::isfinite(high) || low > high) return E_INVALIDARG;
    // Here low and high are the centres of the first and last bin: 5 bins from 0 to 100 give 100 /
    // 4 = 25.
    if (!(spacing > 0)) spacing = bins > 1 && high > low ? (high - low) / (bins - 1) : 1;
    return guarded([&] {
        sums = PixelSummary{};
        sums.counts.assign(bins, 0.0);
        sums.firstCentre = low;
        sums.spacing = spacing;
        sums.deviation = 0;
        statistics.reset();
        histogram.reset();
        countScale = 1;
    });
}
HRESULT StatsHistogram::Add(double value, double count) {
    if (sums.counts.empty()) return E_UNEXPECTED;
    if (!std::isfinite(value) || !(count > 0)) return S_FALSE;
    sums.minimum = sums.pixels > 0 ? std::min(sums.minimum, value) : value;
    sums.maximum = sums.pixels > 0 ? std::max(sums.maximum, value) : value;
    sums.pixels += count;
    // Updates the mean and the sum of squared differences without keeping the values; the last
    // factor needs the new mean. Adding 2 and then 4, once each, moves the mean from 2 to 3 and
    // the sum to 2 * (4 - 3) = 2.
    const double difference = value - sums.mean;
    sums.mean += difference * count / sums.pixels;
    sums.deviation += count * difference * (value - sums.mean);
    // Adding 0.5 selects the nearest centre: with centres 0, 25 and 50, the value 40 gives 2.1,
    // thus bin 2. Values beyond the ends count in the first or last bin.
    const double position = (value - sums.firstCentre) / sums.spacing + 0.5;
    sums.counts[position > 0 ? size_t(std::min(position, double(sums.counts.size() - 1))) : 0] += count;
    return S_OK;
}
HRESULT StatsHistogram::Complete() {
    if (sums.counts.empty()) return E_UNEXPECTED;
    return guarded([&] {
        // Empties the sums, so Add and a second Complete return E_UNEXPECTED until the next SetUp.
        PixelSummary summary = std::exchange(sums, {});
        if (summary.pixels > 0) summary.deviation = std::sqrt(summary.deviation / summary.pixels);
        return take(summary, Variant(), 1, 1, 1);
    });
}

HRESULT StatsHistogram::get_Statistics(IRasterStatistics** result) {
    RETURN_IF_FAILED(statistics.copyTo(result));
    return statistics ? S_OK : S_FALSE;
}
HRESULT StatsHistogram::get_Histogram(IRasterHistogram** result) {
    RETURN_IF_FAILED(histogram.copyTo(result));
    return histogram ? S_OK : S_FALSE;
}

}
