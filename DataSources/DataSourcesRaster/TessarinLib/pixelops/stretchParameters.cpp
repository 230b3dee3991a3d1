/*
 * Turns the histograms of 1 or 3 unsigned bands into a centre and a strength per band for an
 * S-shaped display curve. The two entry points differ in where the histograms come from: a
 * raster's bands, with absent ones computed, or an array. Both hand a callback to
 * computeParameters, which runs describe on the bands first and chooseCurve afterwards, because
 * one skewed band can shift the centres of the others. The outputs are nulled at the start and
 * filled once the bands are done.
 */
#include "pixelops/stretchParameters.h"
#include <cmath>
#include <vector>
#include "pixelops/ArrayElements.h"

inline namespace tessarin {

namespace {

// Properties of a band's histogram that determine the curve.
struct Band {
    // Stays false when describe gives up early; mean, deviation and both cuts are then still 0.
    bool valid = false;
    double mean = 0, deviation = 0, skew = 0, lowCut = 0, highCut = 0;
    double statisticsMinimum = 0, statisticsMaximum = 0;
};

struct Bins {
    int32_t count = 0;
    double width = 1, minimum = 0, maximum = 0;
    // A view into the array held by describe, so it must not outlive that array. sum relies on it
    // having `count` elements.
    std::span<double> counts;  // scaled to cells
    double value(int32_t bin) const { return minimum + (bin + 0.5) * width; }  // its centre
    double sum(int32_t first, int32_t last) const {  // excluding the bin `last`
        double total = 0;
        // Clamping to 0 and count lets callers pass ends outside the histogram; an empty interval
        // gives 0.
        for (int32_t i = std::max(first, 0); i < std::min(last, count); ++i) total += counts[i];
        return total;
    }
};

// Relative difference between the numbers of cells below and above the mean, within 2.5 standard deviations: -1 to 1.
double skewOf(const Band& band, const Bins& bins, IRasterHistogram* histogram, int32_t meanBin) {
    int32_t first = 0, last = 0;
    histogram->GetBin(std::max(band.mean - 2.5 * band.deviation, band.lowCut), &first);
    histogram->GetBin(std::min(band.mean + 2.5 * band.deviation, band.highCut), &last);
    if (last + 1 < bins.count) ++last;
    // The bin of the mean counts on neither side. 600 cells below and 400 above give 200 / 1000 =
    // 0.2. With no cells on either side the result is NaN, which fails the later test against 0.2,
    // so the band counts as not skewed.
    const double below = bins.sum(first, meanBin), above = bins.sum(meanBin + 1, last);
    return (below - above) / (below + above);
}

// Finds the cuts first, then mean and deviation between them, and the skew last, since it needs
// the final values of all of these.
Band describe(IStatsHistogram* source, rstPixelType type) {
    Band band;
    VARIANT_BOOL hasStatistics = VARIANT_FALSE, hasHistogram = VARIANT_FALSE;
    if (!source || source->get_HasStatistics(&hasStatistics) < 0 || source->get_HasHistogram(&hasHistogram) < 0 || !hasStatistics
        || !hasHistogram)
        return band;
    Bins bins;
    double statisticsMean = 0, statisticsDeviation = 0, scale = 1;
    Variant counts;  // a copy, to be scaled in place
    ComPtr<IRasterHistogram2> histogram2;
    // The size comparison keeps the loops below, which index by bin number, inside the array.
    if (source->GetStatistics(&band.statisticsMinimum, &band.statisticsMaximum, &statisticsMean, &statisticsDeviation) < 0
        || source->GetBins(&bins.count, &bins.width, &bins.minimum, &bins.maximum) < 0 || source->get_Counts(counts.Out()) < 0
        || elementsOf<double>(counts).size() != size_t(bins.count) || HxCreateInstance(CLSID_RasterHistogram, histogram2) < 0
        || histogram2->SetBins(bins.count, bins.minimum, bins.maximum, counts) < 0)
        return band;
    const auto histogram = query<IRasterHistogram>(histogram2);
    // The result is not tested: scale starts at 1, which leaves the counts as they are.
    source->get_CountScale(&scale);
    histogram2->put_LastBin(bins.count - 5);
    constexpr double almostZero = 2.220446049250313e-16;  // percent
    if (histogram2->GetValuesAt(almostZero, almostZero, &band.lowCut, &band.highCut) != S_OK) {  // all cells lie in the last bins
        band.lowCut = band.statisticsMinimum;
        band.highCut = band.statisticsMaximum;
    }
    band.lowCut = std::max(band.lowCut, band.statisticsMinimum);
    band.highCut = std::min(band.highCut, band.statisticsMaximum);
    int32_t first = 0, last = 0, meanBin = 0;
    histogram->GetBin(band.lowCut, &first);
    histogram->GetBin(band.highCut, &last);
    if (last + 1 < bins.count) ++last;

    bins.counts = elementsOf<double>(counts);
    for (double& count : bins.counts) count *= scale;
    double total = 0, sum = 0, squares = 0;
    for (int32_t i = first; i < last; ++i) {
        total += bins.counts[i];
        sum += bins.counts[i] * bins.value(i);
        squares += bins.counts[i] * bins.value(i) * bins.value(i);
    }
    // Each cell is taken to lie at the centre of its bin. Two cells at 1 and two at 3 give total
    // 4, sum 8 and squares 20, so the mean is 2 and the deviation sqrt((20 - 16) / 3), about 1.15.
    band.mean = sum / total;
    band.deviation = std::sqrt((squares - sum * sum / total) / (total - 1));
    // An empty range gives 0 / 0, and a scaled total below 1 can put a negative number under the
    // root; both end up here as NaN.
    if (std::isnan(band.deviation)) band.deviation = statisticsDeviation;
    if (std::isnan(band.mean) || (type != rstPixelU8 && bins.count <= 256)) {  // bins too wide for a mean
        double low = 0, high = 0;
        // The midpoint between the values that cut off 15 percent at either end stands in for the
        // mean.
        band.mean = histogram2->GetValuesAt(15, 15, &low, &high) == S_OK ? (low + high) / 2 : statisticsMean;
        // A deviation under a tenth of the recorded one is not believed either.
        if (band.deviation / statisticsDeviation < 0.1) band.deviation = statisticsDeviation;
    }
    histogram->GetBin(band.mean, &meanBin);
    band.skew = skewOf(band, bins, histogram.get(), meanBin);
    band.valid = true;
    return band;
}

// The smallest strength, in steps of a tenth, at which the curve has passed the wanted level at x.
template <class Reached> double strengthFor(double centre, double x, Reached reached) {
    double strength = 0.1;
    while (!reached(255 / (1 + std::pow(centre / x, strength)))) {
        strength += 0.1;
        if (!(strength < 50)) break;
    }
    return strength;
}

// Picks a low and a high value around the mean, decides how far from 127.5 their levels must lie,
// and takes the strength that satisfies both. A band left invalid by describe comes out with
// centre 0 and strength 0.1.
void chooseCurve(const Band& band, rstPixelType type, bool anySkewed, double& centre, double& strength) {
    const bool isByte = type == rstPixelU8;
    const double factor = isByte ? 2 : 1;
    double low = band.mean - factor * band.deviation, high = band.mean + factor * band.deviation;
    // Keeps the two values one unit inside the cuts when the deviation reaches past them.
    if (band.lowCut > low) low = band.lowCut + 1;
    if (high > band.highCut) high = band.highCut - 1;
    const double spread = isByte ? band.deviation
                                 : (band.deviation - band.statisticsMinimum) / (band.statisticsMaximum - band.statisticsMinimum) * 255;
    // The distance is smallest at a spread of 45 and grows to either side up to the cap. For bytes
    // with deviation 20 it is 2 * (45 + 25 / 5) = 100, so the wanted levels are 27.5 and 227.5.
    // With mean 100 and cuts outside 60 to 140, the low side then needs 4.2 and the high side 6.3.
    const double half = std::min(127.0, factor * std::min(60.0, 45 + std::abs(45 - spread) / (isByte ? 5 : 10)));
    const double below = low == band.lowCut ? 0.1 : strengthFor(band.mean, low, [=](double level) { return level <= 127.5 - half; });
    const double above = high == band.highCut ? 0.1 : strengthFor(band.mean, high, [=](double level) { return level >= 127.5 + half; });
    // The greater strength meets both demands, since raising it moves both levels further from the
    // middle.
    strength = std::max(below, above);
    // The shift applies to the 16 and 32 bit bands together, even to those not skewed themselves.
    // The strength was still found with the unshifted mean.
    centre = !isByte && anySkewed ? band.mean + band.deviation / 2 : band.mean;
}

// histogramOf(band) returns the statistics and histogram of each band.
template <class HistogramOf> HRESULT computeParameters(int32_t bandCount, rstPixelType type, bool needsAll, HistogramOf histogramOf,
                                                       IDoubleArray** centres, IDoubleArray** strengths) {
    if ((bandCount != 1 && bandCount != 3) || (type != rstPixelU8 && type != rstPixelU16 && type != rstPixelU32)) return E_INVALIDARG;
    ComPtr<IDoubleArray> centreList, strengthList;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_DoubleArray, centreList));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_DoubleArray, strengthList));
    std::vector<Band> bands;
    bool anySkewed = false;
    for (int32_t i = 0; i < bandCount; ++i) {
        bands.push_back(describe(histogramOf(i).get(), type));
        // Without needsAll an unusable band stays in the list, so the results keep one entry per
        // band in band order.
        if (needsAll && !bands.back().valid) return E_FAIL;
        anySkewed |= bands.back().skew > 0.2;
    }
    for (const Band& band : bands) {
        double centre = 0, strength = 0;
        chooseCurve(band, type, anySkewed, centre, strength);
        centreList->Add(centre);
        strengthList->Add(strength);
    }
    centreList.copyTo(centres);
    return strengthList.copyTo(strengths);
}
}

HRESULT ComputeNORVRasterStretchParams(IRaster* raster, IDoubleArray** centres, IDoubleArray** strengths) {
    if (!centres || !strengths) return E_POINTER;
    *centres = *strengths = nullptr;
    const auto properties = query<IRasterProps>(raster);
    const auto bands = query<IRasterBandCollection>(raster);
    if (!properties || !bands) return E_INVALIDARG;
    // These starting values fail the check in computeParameters, so a read that leaves them
    // untouched ends in E_INVALIDARG.
    rstPixelType type = rstPixelUnknown;
    int32_t count = 0;
    properties->get_PixelType(&type);
    bands->get_Count(&count);
    return computeParameters(count, type, false, [&](int32_t index) {
        ComPtr<IRasterBand> band;
        ComPtr<IStatsHistogram> result;
        bands->Item(index, &band);
        if (const auto bandImpl = query<IRasterBandImpl>(band)) bandImpl->get_StatsHistogram(&result);
        ComPtr<IRasterBandStatsCalculator> calculator;
        // Runs only when the band brought no histogram of its own. The outcome of Compute is not
        // tested here, because describe asks the object whether it holds statistics and a
        // histogram.
        if (!result && band && HxCreateInstance(CLSID_StatsHistogram, result) >= 0
            && HxCreateInstance(CLSID_StatsCalculator, calculator) >= 0)
            calculator->Compute(band.get(), VARIANT{}, -1, result.get());
        return result;
    }, centres, strengths);
}

HRESULT ComputeNORVRasterStretchParams(IArray* statsHistograms, rstPixelType type, IDoubleArray** centres, IDoubleArray** strengths) {
    if (!centres || !strengths) return E_POINTER;
    *centres = *strengths = nullptr;
    if (!statsHistograms) return E_INVALIDARG;
    int32_t count = 0;
    statsHistograms->get_Count(&count);
    // Here needsAll is true: an element that is no usable IStatsHistogram makes the whole call
    // fail with E_FAIL.
    return computeParameters(count, type, true, [&](int32_t index) {
        ComPtr<IUnknown> element;
        statsHistograms->get_Element(index, &element);
        return query<IStatsHistogram>(element);
    }, centres, strengths);
}

}
