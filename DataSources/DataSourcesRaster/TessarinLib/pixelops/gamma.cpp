/*
 * Derives gamma values that move an image's mean brightness towards the middle, and builds or
 * reads histograms. The ComputeGamma overloads that fill an array give one gamma per band or
 * histogram through listGammas. The one that returns a number either weights existing band
 * statistics or lets measureBrightness build a chain of raster functions and compute statistics on
 * its result. All of them reduce their input to a brightness from 0 to 255 and pass it to gammaOf.
 * The two histogram functions at the end work independently of this.
 */
#include "pixelops/gamma.h"
#include <cmath>
#include <vector>
#include "pixelops/ArrayElements.h"
#include "pixelops/statistics.h"

inline namespace tessarin {

namespace {

constexpr double luminance[] = {0.299, 0.587, 0.114};

// Empirical: brightens dark images by up to 45 levels, and darkens bright ones by up to 17.
double gammaOf(double brightness) {
    // The logarithm of 0 is infinite, so black is left alone.
    if (brightness == 0) return 1;
    double lift = 0;
    // The cosine falls to about 0 at 150, and the sine below is negative from there to 255, so the
    // lift passes through 0 between the two ranges.
    if (brightness > 0 && brightness < 150) lift = 45 * std::cos(0.01047 * brightness);
    else if (brightness > 150 && brightness < 255) lift = 17 * std::sin(0.021 * brightness);
    // The gamma for which (brightness / 255) ^ (1 / gamma) is the lifted brightness. Brightness
    // 100 has a lift of about 22.5, which gives log(0.392) / log(0.480), about 1.28.
    const double gamma = std::log(brightness / 255) / std::log((lift + brightness) / 255);
    // Brightness 255 gives 0 / 0, and a negative one has no logarithm; both end as 1, no change.
    return std::isnan(gamma) ? 1 : std::clamp(gamma, 0.01, 9.9);
}

// Mean on the scale 0 to 255, of IRasterStatistics or IStatsHistogram.
template <class Statistics> bool brightnessOf(Statistics* statistics, rstPixelType type, double& brightness) {
    double minimum = 0, maximum = 0, mean = 0;
    if (!statistics || statistics->get_Minimum(&minimum) < 0 || statistics->get_Maximum(&maximum) < 0 || statistics->get_Mean(&mean) < 0)
        return false;
    // Bytes are already on the scale; other types are stretched from their own range: mean 150
    // between 100 and 300 becomes 63.75. If all pixels are equal, this is 0 / 0, which gammaOf
    // turns into 1.
    brightness = type == rstPixelU8 ? mean : (mean - minimum) / (maximum - minimum) * 255;
    return true;
}

bool brightnessOf(IRasterBandCollection* bands, int32_t index, rstPixelType type, double& brightness) {
    ComPtr<IRasterBand> band;
    ComPtr<IRasterStatistics> statistics;
    if (bands->Item(index, &band) < 0 || !band) return false;
    // The result is not tested here: if no statistics arrive, the pointer stays null and the
    // template above returns false.
    GetStatistics(band.get(), &statistics);
    return brightnessOf(statistics.get(), type, brightness);
}

// The type of the first band stands for that of the whole raster.
bool firstType(IRasterBandCollection* bands, rstPixelType& type) {
    ComPtr<IRasterBand> band;
    if (bands->Item(0, &band) < 0) return false;
    const auto properties = query<IRasterProps>(band);
    return properties && properties->get_PixelType(&type) >= 0;
}

// `brightnessAt` fills in the brightness for an index or returns false. One failure ends the whole
// call, and `gammas` receives the array only when it is complete.
template <class Brightness> HRESULT listGammas(int32_t count, Brightness brightnessAt, IDoubleArray** gammas) {
    ComPtr<IDoubleArray> result;
    if (HxCreateInstance(CLSID_DoubleArray, result) < 0) return E_OUTOFMEMORY;
    for (int32_t i = 0; i < count; ++i) {
        double brightness = 0;
        if (!brightnessAt(i, brightness)) return E_INVALIDARG;
        RETURN_IF_FAILED(result->Add(gammaOf(brightness)));
    }
    return result.copyTo(gammas);
}

// Uses the statistics that the bands provide, without building a new raster. If one band has none,
// the result is 1.
double gammaFromStatistics(IRasterBandCollection* bands, ILongArray* indexes, rstPixelType type) {
    int32_t count = 0, bandCount = 0;
    std::vector<int32_t> bandIndexes;
    bands->get_Count(&bandCount);
    if (indexes) indexes->get_Count(&count);
    for (int32_t i = 0; i < std::min({count, 3, bandCount}); ++i) {
        bandIndexes.push_back(0);
        indexes->get_Element(i, &bandIndexes.back());
    }
    // The weights need exactly three bands. With one or two, the first is used alone; with none,
    // resize adds index 0, the first band.
    if (bandIndexes.size() != 3) bandIndexes.resize(1);
    double sum = 0;
    for (size_t i = 0; i < bandIndexes.size(); ++i) {
        double brightness = 0;
        if (!brightnessOf(bands, bandIndexes[i], type, brightness)) return 1;
        // Means of 100, 50 and 200 give 29.9 + 29.35 + 22.8 = 82.05.
        sum += brightness * (bandIndexes.size() == 3 ? luminance[i] : 1);
    }
    return gammaOf(sum);
}

// type: that of the computed pixels; rstPixelUnknown: that of the bands.
HRESULT applyFunction(const GUID& functionClass, rstPixelType type, std::initializer_list<std::pair<const wchar_t*, Variant>> values,
                      ComPtr<IRasterBandCollection>& bands) {
    ComPtr<IRasterFunctionArguments> arguments;
    ComPtr<IRasterFunction> function;
    ComPtr<IFunctionRasterDataset> dataset;
    RETURN_IF_FAILED(CreateFunctionArguments(values, &arguments));
    RETURN_IF_FAILED(HxCreateInstance(functionClass, function));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_FunctionRasterDataset, dataset));
    RETURN_IF_FAILED(function->put_PixelType(type));
    RETURN_IF_FAILED(dataset->Init(function.get(), arguments.get()));
    bands = query<IRasterBandCollection>(dataset);
    return bands ? S_OK : E_NOINTERFACE;
}

// The bands to extract: the first three of those given, or the first three of the raster if none are given.
HRESULT completeIndexes(ComPtr<ILongArray>& indexes) {
    int32_t count = 0;
    if (!indexes) RETURN_IF_FAILED(HxCreateInstance(CLSID_LongArray, indexes));
    RETURN_IF_FAILED(indexes->get_Count(&count));
    for (int32_t i = 0; count == 0 && i < 3; ++i) RETURN_IF_FAILED(indexes->Add(i));
    // Removes from the end, so the first three keep their places: {4, 2, 1, 0} becomes {4, 2, 1}.
    for (; count > 3; --count) RETURN_IF_FAILED(indexes->Remove(count - 1));
    return S_OK;
}

// Builds up to three stages, each reading the one before: extraction of the bands, stretch to
// bytes, and weighted grey. The mean of the resulting band is the brightness.
HRESULT measureBrightness(IRasterBandCollection* source, ILongArray* bandIndexes, rstPixelType type, double& brightness) {
    ComPtr<IRasterBandCollection> bands(source);
    int32_t count = 0;
    bands->get_Count(&count);
    if (count >= 3) {
        ComPtr<ILongArray> indexes(bandIndexes);
        RETURN_IF_FAILED(completeIndexes(indexes));
        RETURN_IF_FAILED(
            applyFunction(CLSID_ExtractBandFunction, rstPixelUnknown, {{L"Raster", Variant(bands)}, {L"Bands", Variant(indexes)}}, bands));
    }
    // The stretch comes before the weighting so that the weights apply to bands on the same scale
    // of 0 to 255.
    if (type != rstPixelU8)
        RETURN_IF_FAILED(applyFunction(CLSID_StretchFunction, rstPixelU8,
                                       {{L"Raster", Variant(bands)},
                                        {L"OutputMinimum", Variant(int32_t(0))},
                                        {L"OutputMaximum", Variant(255.0)},
                                        {L"StretchType", Variant(int32_t(5))}},
                                       bands));
    // Counted again because the extraction may have left one or two bands, for which the three
    // weights don't fit.
    bands->get_Count(&count);
    if (count > 2) {
        ComPtr<IDoubleArray> weights;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_DoubleArray, weights));
        for (const double weight : luminance) RETURN_IF_FAILED(weights->Add(weight));
        RETURN_IF_FAILED(
            applyFunction(CLSID_GrayscaleFunction, rstPixelUnknown, {{L"Raster", Variant(bands)}, {L"Weights", Variant(weights)}}, bands));
    }
    // Statistics are computed only for a newly built raster. A byte raster with fewer than three
    // bands passes all stages unchanged, and its own statistics are read.
    if (!sameObject(bands.get(), source)) RETURN_IF_FAILED(ComputeStatsHistogram(bands.get()));
    // The pixels are bytes by now, whatever the source had, so the mean is used as it is.
    return brightnessOf(bands.get(), 0, rstPixelU8, brightness) ? S_OK : E_FAIL;
}

}

HRESULT ComputeGamma(IRasterBandCollection* bands, IDoubleArray** gammas) {
    if (!bands) return E_INVALIDARG;
    RETURN_IF_FAILED(answer(nullptr, gammas));
    rstPixelType type = rstPixelUnknown;
    int32_t count = 0;
    if (!firstType(bands, type)) return E_INVALIDARG;
    bands->get_Count(&count);
    return listGammas(count, [&](int32_t i, double& brightness) { return brightnessOf(bands, i, type, brightness); }, gammas);
}

// The caller names the pixel type, which decides whether the means are rescaled. An empty array is
// refused, as is an element that is not an IStatsHistogram.
HRESULT ComputeGamma(IArray* statsHistograms, rstPixelType type, IDoubleArray** gammas) {
    int32_t count = 0;
    if (!statsHistograms || statsHistograms->get_Count(&count) < 0 || count < 1) return E_INVALIDARG;
    RETURN_IF_FAILED(answer(nullptr, gammas));
    return listGammas(count, [&](int32_t i, double& brightness) {
        ComPtr<IUnknown> element;
        statsHistograms->get_Element(i, &element);
        // The queried pointer is a temporary that lives until the end of this statement, long
        // enough for the call.
        return brightnessOf(query<IStatsHistogram>(element).get(), type, brightness);
    }, gammas);
}

// Whatever fails, the result is 1, which changes nothing. `existing` other than 0 takes the
// statistics at hand instead of measuring.
double ComputeGamma(IRasterBandCollection* bands, ILongArray* indexes, int32_t existing) {
    rstPixelType type = rstPixelUnknown;
    if (!bands || !firstType(bands, type)) return 1;
    if (existing) return gammaFromStatistics(bands, indexes, type);
    double brightness = 0;
    return measureBrightness(bands, indexes, type, brightness) < 0 ? 1 : gammaOf(brightness);
}

// A bell curve whose two sides may differ in width. The centre and both spreads are fractions of
// the range from the first bin to the last. Returns 1 on success and 0 for unusable arguments, so
// it is no HRESULT.
int32_t GetGaussianHistogram(int32_t count, double centre, double lowSpread, double highSpread, int32_t cumulative, double* histogram) {
    if (!histogram || count < 1) return 0;
    const double position = centre * (count - 1), lowScale = 1 / ((count - 1) * lowSpread), highScale = 1 / ((count - 1) * highSpread);
    const double split = std::trunc(position);
    double sum = 0;
    for (int32_t i = 0; i < count; ++i) {
        // There is no factor of 1/2, so the curve falls to 1/e at one spread. With 5 bins, centre
        // 0.5 and spreads 0.25, the position is 2 and the heights relative to the peak are 0.018,
        // 0.368, 1, 0.368 and 0.018.
        const double distance = (i - position) * (i <= split ? lowScale : highScale);
        sum += histogram[i] = 65535 * std::exp(-distance * distance);
    }
    // Makes the bins add up to 1, which also cancels the factor 65535; the example gives 0.564 in
    // the middle. The running sum that may follow therefore ends at 1.
    for (int32_t i = 0; i < count; ++i) histogram[i] /= sum;
    for (int32_t i = 1; cumulative && i < count; ++i) histogram[i] += histogram[i - 1];
    return 1;
}

HRESULT GetHistDataFromHistogramObj(IRasterHistogram* histogram, int32_t size, double* counts, double* total, int32_t* first,
                                    int32_t* last) {
    if (!histogram || !counts || !total || !first || !last) return E_POINTER;
    if (size < 1) return E_INVALIDARG;
    Variant array;
    if (histogram->get_Counts(array.Out()) < 0) return S_FALSE;
    // The span owns nothing, so `array` has to stay alive as long as it is used.
    const std::span<const double> from = elementsOf<double>(array);
    const int32_t count = int32_t(from.size());
    if (count < 1) return S_FALSE;
    *total = 0;
    for (int32_t i = 0; i < count; ++i) *total += from[i];

    // If the bins have ranges, counts are placed by pixel value instead of bin number. This needs
    // exactly one range per bin.
    if (const auto ranges = query<IHistogramBinRanges>(histogram)) {
        int32_t rangeCount = 0;
        ranges->get_Count(&rangeCount);
        if (rangeCount != count) return S_FALSE;
        const auto valueOf = [&](int32_t bin) {  // the centre of the bin as an integer
            double start = 0, end = 0;
            ranges->GetRange(bin, &start, &end);
            return saturated<int32_t>((start + end) / 2 + 0.5);
        };
        *first = std::max(valueOf(0), 0);
        *last = valueOf(count - 1);
        // Cleared first because several bins may fall on the same value and are added up. Values
        // outside 0 to size - 1 go to the nearest end, so no count is lost.
        std::fill_n(counts, size, 0.0);
        for (int32_t i = 0; i < count; ++i) counts[std::clamp(valueOf(i), 0, size - 1)] += from[i];
        return S_OK;
    }
    *first = 0;
    *last = count - 1;
    std::copy_n(from.data(), std::min(count, size), counts);
    // Bins that don't fit are added to the last one: with 300 bins and size 256, bins 256 to 299
    // go to counts[255], so the sum still equals the total.
    for (int32_t i = size; i < count; ++i) counts[size - 1] += from[i];
    return S_OK;
}
}
