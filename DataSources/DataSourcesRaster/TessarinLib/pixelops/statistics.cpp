/*
 * Answers for a band's statistics and histogram from two places: the figures the band holds
 * itself, and an estimate object attached to it, which the getters prefer. Estimating for a band
 * collection reads a sample through one shared calculator, makes a second pass where bins are
 * missing, and attaches one result per band. The next call then finds usable figures and returns
 * early. Computing for a single band writes to that band's own statistics, while the overload with
 * two lists reuses or computes results and hands them out without attaching them.
 */
#include "pixelops/statistics.h"
#include "frame/ErrorChain.h"
#include "paths/ScopedDataSources.h"
#include "pixelops/masking.h"
#include "util/CellSizes.h"
#include "util/RasterPropertyHelper.h"

inline namespace tessarin {

namespace {

// These tell the caller of the list-returning ComputeStatsHistogram which of its two passes
// failed: the first, which finds the statistics, or the second, which fills missing bins.
constexpr HRESULT RASTER_E_STATISTICS = HRESULT(0x80048013), RASTER_E_HISTOGRAM = HRESULT(0x80048014);

// Null stands for a null band as well as for a band without an estimate. The status of the getter
// is dropped, so a failure also reads as no estimate.
ComPtr<IStatsHistogram> estimateOf(IRasterBandImpl* band) {
    ComPtr<IStatsHistogram> estimate;
    if (band) band->get_StatsHistogram(&estimate);
    return estimate;
}

// Accepts a null object as false, so the result of a failed query can be passed in unchecked. Only
// S_OK counts: a getter that answers S_FALSE is taken as false whatever it wrote.
template <class Object, class Interface> bool isTrue(Object* object, HRESULT (Interface::*getter)(VARIANT_BOOL*)) {
    VARIANT_BOOL value = VARIANT_FALSE;
    return object && (object->*getter)(&value) == S_OK && value;
}

// Gives E_FAIL a description, so that a raster without valid pixels can be told from other
// failures with the same code.
HRESULT noPixelsError(const wchar_t* source) {
    return RasterUtil::ChainError(E_FAIL, IRasterBand::iid, source, L"The raster has no valid pixel to compute statistics from", nullptr);
}

// Whether a band's statistics are complete enough to be used.
bool hasUsableStatistics(IRasterBand* band, int32_t bandCount) {
    ComPtr<IRasterStatistics> statistics;
    // The deviation starts negative, so if it cannot be read below, the band is rejected rather
    // than taken for a constant one.
    double minimum = 0, maximum = 0, deviation = -1;
    if (GetStatistics(band, &statistics) < 0 || !statistics || statistics->get_Minimum(&minimum) < 0
        || statistics->get_Maximum(&maximum) < 0 || maximum < minimum)
        return false;
    rstPixelType type = rstPixelUnknown;
    if (const auto properties = query<IRasterProps>(band)) properties->get_PixelType(&type);
    if (bandCount == 1 && type > rstPixelU16) return true;  // displayed without a histogram
    statistics->get_StandardDeviation(&deviation);
    if (deviation < 0) return false;
    // A constant band has no spread to describe, so it is usable without a histogram. A deviation
    // of zero with differing limits goes on to the histogram test.
    if (!(deviation > 0) && minimum == maximum) return true;
    ComPtr<IRasterHistogram> histogram;
    return GetHistogram(band, &histogram) >= 0 && histogram;
}

// Together these bound a resampled raster to 1000 by 10000 pixels, which is ten million. The short
// side alone also bounds the window that estimate cuts from the centre.
constexpr double shortSide = 1000, longSide = 10000;

// The whole raster at a resolution with enough pixels for an estimate.
HRESULT sampleRaster(IRasterProps* raster, int32_t width, int32_t height) {
    // The strictest limit wins, and 1.0 keeps small rasters from being enlarged. For 30000 by 2000
    // pixels the candidates are 2, 3 and 1, so the factor is 3 and the sample has 10000 by 667
    // pixels.
    const double factor = std::max({std::min(width, height) / shortSide, std::max(width, height) / longSide, 1.0});
    // The lower bound of 1 matters for very narrow rasters: one row divided by a factor of 5 would
    // round to zero rows.
    RETURN_IF_FAILED(raster->put_Width(std::max(int32_t(width / factor + 0.5), 1)));
    return raster->put_Height(std::max(int32_t(height / factor + 0.5), 1));
}

// An existing list is emptied and refilled with new objects, so nothing from an earlier attempt or
// a partly collected list remains. The position in the list is the band index.
HRESULT makeResults(int32_t count, ComPtr<IArray>& results) {
    if (!results) RETURN_IF_FAILED(HxCreateInstance(CLSID_ObjectArray, results));
    RETURN_IF_FAILED(results->RemoveAll());
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IStatsHistogram> result;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_StatsHistogram, result));
        RETURN_IF_FAILED(results->Add(result.get()));
    }
    return S_OK;
}

// The status of get_Element is not looked at. Callers test the pointer or pass it to isTrue, which
// takes null as false.
ComPtr<IStatsHistogram> resultAt(IArray* results, int32_t index) {
    ComPtr<IUnknown> element;
    results->get_Element(index, &element);
    return query<IStatsHistogram>(element);
}

bool allHaveHistograms(IArray* results, int32_t count) {
    for (int32_t i = 0; i < count; ++i)
        if (!isTrue(resultAt(results, i).get(), &IStatsHistogram::get_HasHistogram)) return false;
    return true;
}

// One result per band from enough pixels for an estimate, whatever the raster's size: with pyramids from the whole raster, resampled,
// otherwise from its centre at full resolution, unless nothing is valid there. The raster keeps the extent and size that were used.
HRESULT estimate(IRaster* raster, int32_t count, bool hasPyramids, double cellSize, ComPtr<IArray>& results) {
    const auto properties = query<IRasterProps>(raster);
    int32_t width = 0, height = 0;
    if (!properties) return E_FAIL;
    RETURN_IF_FAILED(properties->get_Width(&width));
    RETURN_IF_FAILED(properties->get_Height(&height));
    if (width < 1 || height < 1) return E_FAIL;
    ComPtr<IEnvelope> extent;
    double xmin = 0, ymin = 0, xmax = 0, ymax = 0;
    // The centre is read when resampling cannot rely on pyramids or a cell size is given, but only
    // if a side exceeds 1000. Without pyramids, 1200 by 1100 pixels give a window of 1000 by 1000,
    // while 800 by 600 are read whole and unscaled.
    const bool usesCentre = !(cellSize == 0 && hasPyramids) && std::max(width, height) > shortSide;
    if (usesCentre) {
        RETURN_IF_FAILED(properties->get_Extent(&extent));
        if (!extent) return E_FAIL;
        RETURN_IF_FAILED(extent->QueryCoords(&xmin, &ymin, &xmax, &ymax));
        // A given cell size replaces the one that follows from the current extent and size, so the
        // window covers that many cells of the given resolution.
        const double cellWidth = cellSize > 0 ? cellSize : (xmax - xmin) / width,
                     cellHeight = cellSize > 0 ? cellSize : (ymax - ymin) / height;
        // Each side is limited separately: 5000 by 400 pixels give a window of 1000 by 400.
        const int32_t columns = std::min<int32_t>(width, shortSide), rows = std::min<int32_t>(height, shortSide);
        const double x = (xmin + xmax) / 2, y = (ymin + ymax) / 2, halfWidth = columns * cellWidth / 2, halfHeight = rows * cellHeight / 2;
        // This overwrites the extent object in place. The four corner values keep the full extent
        // for the second attempt below.
        RETURN_IF_FAILED(extent->PutCoords(x - halfWidth, y - halfHeight, x + halfWidth, y + halfHeight));
        RETURN_IF_FAILED(properties->put_Width(columns));
        RETURN_IF_FAILED(properties->put_Height(rows));
        RETURN_IF_FAILED(properties->put_Extent(extent.get()));
    } else if (cellSize == 0 && hasPyramids) RETURN_IF_FAILED(sampleRaster(properties.get(), width, height));

    ComPtr<IRasterBandsStatsCalculator> calculator;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_StatsCalculator, calculator));
    // S_FALSE means that some band found no valid pixel. It is a success code, so RETURN_IF_FAILED
    // lets it through and the code below has to compare for it.
    const auto compute = [&]() -> HRESULT {
        // Each attempt needs new results, since the second pass builds on what the first left in
        // the list. Figures from the centre must not reach the attempt on the whole raster.
        RETURN_IF_FAILED(makeResults(count, results));
        RETURN_IF_FAILED(calculator->Compute(raster, results.get()));
        // One band without statistics is enough to give up the window for all bands, so that all
        // results come from the same pixels.
        for (int32_t i = 0; i < count; ++i)
            if (!isTrue(resultAt(results.get(), i).get(), &IStatsHistogram::get_HasStatistics)) return S_FALSE;
        // Wide pixels need their range first, and get their bins in a second pass.
        return allHaveHistograms(results.get(), count) ? S_OK : calculator->Compute(raster, results.get());
    };
    HRESULT hr = compute();
    // Only the centre has an alternative. If the whole raster was already read, S_FALSE is final
    // and becomes an error at the end.
    if (hr == S_FALSE && usesCentre) {
        RETURN_IF_FAILED(extent->PutCoords(xmin, ymin, xmax, ymax));
        // Width and height are still those from before the window was set, so the sample is scaled
        // from the full raster and not from the window.
        RETURN_IF_FAILED(sampleRaster(properties.get(), width, height));
        RETURN_IF_FAILED(properties->put_Extent(extent.get()));
        hr = compute();
    }
    return hr == S_FALSE ? noPixelsError(L"ComputeStatsHistogram") : hr;
}

// Picks the raster to read. A source that is no dataset must itself be a raster, and a function
// dataset is replaced by its first inner item. The caller owns the helper, so it stays alive while
// the raster is in use.
HRESULT rasterOf(IUnknown* source, RasterUtil::CreateRasterHelper& helper, ComPtr<IRaster>& raster) {
    const auto dataset = query<IRasterDataset>(source);
    if (!dataset) raster = query<IRaster>(source);
    else if (query<IFunctionRasterDataset>(source)) {
        const auto datasetImpl = query<IRasterDatasetImpl>(source);
        ComPtr<IUnknown> item;
        if (datasetImpl) datasetImpl->get_InnerItem(0, &item);
        const auto innerDataset = query<IRasterDataset>(item);
        if (!innerDataset) return E_INVALIDARG;
        RETURN_IF_FAILED(helper.CreateRaster(innerDataset.get(), true, &raster));
    } else if (const auto dataset2 = query<IRasterDataset2>(source)) RETURN_IF_FAILED(dataset2->CreateFullRaster(&raster));
    else RETURN_IF_FAILED(dataset->CreateDefaultRaster(&raster));
    return raster ? S_OK : E_INVALIDARG;
}

// Collects the estimates of the bands if these have all that is requested, and if they were made from enough pixels.
HRESULT collectExisting(IRasterBandCollection* bands, int32_t count, bool wantsStatistics, bool wantsHistograms, IArray* results,
                        bool& complete) {
    // S_OK with complete still false is no error: it tells the caller to compute. The list may
    // then hold the first few bands, which makeResults removes.
    complete = false;
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IRasterBand> band;
        if (bands->Item(i, &band) < 0 || !band) return E_FAIL;
        const auto bandImpl = query<IRasterBandImpl>(band);
        if (wantsStatistics && !isTrue(band.get(), &IRasterBand::HasStatistics)) return S_OK;
        if (wantsHistograms && !isTrue(bandImpl.get(), &IRasterBandImpl::HasHistogram)) return S_OK;
        ComPtr<IRasterStatistics> statistics;
        // Zero is no valid skip factor, so one that cannot be read fails the range test below.
        int32_t skipX = 0, skipY = 0;
        if (band->get_Statistics(&statistics) < 0 || !statistics) return S_OK;
        statistics->get_SkipFactorX(&skipX);
        statistics->get_SkipFactorY(&skipY);
        const auto estimate = estimateOf(bandImpl.get());
        // Factors from 1 to 3 are accepted, so at worst one pixel in nine was used. Factors of 1
        // and 4 are rejected because the larger one counts.
        if (std::min(skipX, skipY) < 1 || std::max(skipX, skipY) > 3 || !estimate) return S_OK;
        RETURN_IF_FAILED(results->Add(estimate.get()));
    }
    complete = true;
    return S_OK;
}
}

int32_t HasStatistics(IRasterBand* band) {
    const auto bandImpl = query<IRasterBandImpl>(band);
    // A band that lacks IRasterBandImpl gives 0 even if its own HasStatistics would say yes.
    return bandImpl
           && (isTrue(band, &IRasterBand::HasStatistics) || isTrue(estimateOf(bandImpl.get()).get(), &IStatsHistogram::get_HasStatistics));
}

int32_t HasHistogram(IRasterBand* band) {
    const auto bandImpl = query<IRasterBandImpl>(band);
    return bandImpl
           && (isTrue(bandImpl.get(), &IRasterBandImpl::HasHistogram)
               || isTrue(estimateOf(bandImpl.get()).get(), &IStatsHistogram::get_HasHistogram));
}

HRESULT GetStatistics(IRasterBand* band, IRasterStatistics** statistics) {
    if (!band) return E_INVALIDARG;
    RETURN_IF_FAILED(answer(nullptr, statistics));
    const auto estimate = query<IStatsHistogramResult>(estimateOf(query<IRasterBandImpl>(band).get()));
    return estimate ? estimate->get_Statistics(statistics) : band->get_Statistics(statistics);
}

HRESULT GetHistogram(IRasterBand* band, IRasterHistogram** histogram) {
    if (!band) return E_INVALIDARG;
    // The output pointer is dealt with before anything else, because EstimateHistogram looks at
    // *histogram after every status except E_INVALIDARG and E_POINTER.
    RETURN_IF_FAILED(answer(nullptr, histogram));
    const auto estimate = query<IStatsHistogramResult>(estimateOf(query<IRasterBandImpl>(band).get()));
    // An attached estimate decides alone: if it has no histogram, the band's own is not tried.
    return estimate ? estimate->get_Histogram(histogram) : band->get_Histogram(histogram);
}

HRESULT EstimateHistogram(IRasterBand* band, IRasterHistogram** histogram) {
    // Bad arguments and a histogram that was found end here. Other failures, and success with a
    // null histogram, lead to the computation.
    if (const HRESULT hr = GetHistogram(band, histogram); hr == E_INVALIDARG || hr == E_POINTER || *histogram) return hr;
    const auto dataset = query<IRasterDataset>(band);
    ComPtr<IRaster> raster;
    ComPtr<IArray> results;
    RETURN_IF_FAILED(dataset ? dataset->CreateDefaultRaster(&raster) : E_FAIL);
    RETURN_IF_FAILED(ShowStoredPixels(band, raster.get()));
    // A cell size of 0 leaves the choice between resampling and the centre to the pyramids. The
    // results are local, so the band stays as it was.
    RETURN_IF_FAILED(estimate(raster.get(), 1, isTrue(query<IRasterPyramid>(band).get(), &IRasterPyramid::get_Present), 0, results));
    const auto result = query<IStatsHistogramResult>(resultAt(results.get(), 0));
    return result ? result->get_Histogram(histogram) : E_FAIL;
}

HRESULT ComputeStatistics(IRasterBand* band, IRasterStatistics* statistics) {
    const auto dataset = query<IRasterDataset>(band);
    const auto bandEdit = query<IRasterBandEdit>(band);
    if (!dataset || !bandEdit || !statistics) return E_INVALIDARG;
    int32_t skipX = 1, skipY = 1, width = 0, height = 0;
    RETURN_IF_FAILED(statistics->get_SkipFactorX(&skipX));
    RETURN_IF_FAILED(statistics->get_SkipFactorY(&skipY));
    // The factors are divisors below, so zero must be refused here.
    if (skipX < 1 || skipY < 1) return E_INVALIDARG;

    const auto statisticsStore = query<IRasterBandStatisticsStore>(band);
    int64_t pixelState = 0;
    // A state taken after the pixels were read could already include a change made meanwhile, and
    // figures of the old pixels would then be stored as current.
    if (statisticsStore) RETURN_IF_FAILED(statisticsStore->get_PixelState(&pixelState));
    ComPtr<IRaster> raster;
    RETURN_IF_FAILED(dataset->CreateDefaultRaster(&raster));
    const auto properties = query<IRasterProps>(raster);
    RETURN_IF_FAILED(ShowStoredPixels(band, raster.get()));
    if (skipX > 1 || skipY > 1) {
        if (!properties) return E_FAIL;
        properties->get_Width(&width);
        properties->get_Height(&height);
        // The division drops the remainder, and a factor beyond the size still leaves one pixel: 6
        // columns with a factor of 100 give 0, raised to 1.
        RETURN_IF_FAILED(properties->put_Width(std::max(width / skipX, 1)));
        RETURN_IF_FAILED(properties->put_Height(std::max(height / skipY, 1)));
    }
    Variant ignoredValues;
    ComPtr<IPixelFilter> filter;
    statistics->get_IgnoredValues(ignoredValues.Out());
    // With any status other than S_OK there is no filter to set, and the pixels are read
    // unfiltered.
    if (CreateIgnoreFilter(ignoredValues, &filter) == S_OK)
        if (const auto operation = query<IPixelOperation>(raster)) RETURN_IF_FAILED(operation->putref_PixelFilter(filter.get()));

    ComPtr<IStatsHistogram> result;
    ComPtr<IRasterStatsCalculator> calculator;
    double minimum = 0, maximum = 0, mean = 0, deviation = 0;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_StatsHistogram, result));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_StatsCalculator, calculator));
    RETURN_IF_FAILED(calculator->Compute(raster.get(), 0, result.get()));
    // This comes before the first write, so the caller's statistics keep their figures when no
    // pixel is valid.
    if (!isTrue(result.get(), &IStatsHistogram::get_HasStatistics)) return noPixelsError(L"ComputeStatistics");
    RETURN_IF_FAILED(result->GetStatistics(&minimum, &maximum, &mean, &deviation));
    statistics->put_Minimum(minimum);
    statistics->put_Maximum(maximum);
    statistics->put_Mean(mean);
    statistics->put_StandardDeviation(deviation);
    return statisticsStore ? statisticsStore->PutStatistics(pixelState, statistics, nullptr) : bandEdit->AlterStatistics(statistics);
}

HRESULT ComputeStatsHistogram(IRasterBandCollection* bands) {
    if (!bands) return E_INVALIDARG;
    ComPtr<IRasterBand> firstBand;
    int32_t count = 0;
    bands->get_Count(&count);
    if (bands->Item(0, &firstBand) < 0 || !firstBand) return E_FAIL;
    bool allUsable = true;
    // The loop stops at the first unusable band. After that all bands are estimated anew,
    // including those that were usable.
    for (int32_t i = 0; i < count && allUsable; ++i) {
        ComPtr<IRasterBand> band;
        allUsable = bands->Item(i, &band) >= 0 && band && hasUsableStatistics(band.get(), count);
    }
    if (allUsable) return S_OK;

    auto raster = query<IRaster>(bands);
    auto dataset = query<IRasterDataset>(bands);
    // The collection can be a raster or a dataset. For a raster, its dataset is needed for the
    // cell size.
    if (const auto source = raster ? query<IRaster2>(raster) : nullptr) source->get_RasterDataset(&dataset);
    double currentSize = 0, cellSize = 0;
    // Only the second value is used. It stays 0 for datasets without this interface, which lets
    // estimate consider pyramids.
    if (const auto resolutions = query<IMultiresolutionDataset>(dataset)) resolutions->get_CellSize(&currentSize, &cellSize);

    RasterUtil::CreateRasterHelper helper;
    if (!raster) {
        if (helper.CreateRaster(dataset.get(), cellSize <= 0, &raster) < 0 || !raster) return E_FAIL;
        if (cellSize <= 0) RETURN_IF_FAILED(ShowStoredPixels(firstBand.get(), raster.get()));
    }
    // The raster may be the caller's own, and estimate leaves it with another extent and size.
    // This object must live until the results have been attached.
    const RasterPropertyHelper restore(raster.get(), saveRasterAll);
    ComPtr<IArray> results;
    RETURN_IF_FAILED(
        estimate(raster.get(), count, isTrue(query<IRasterPyramid>(firstBand).get(), &IRasterPyramid::get_Present), cellSize, results));
    for (int32_t i = 0; i < count; ++i) {
        const auto result = resultAt(results.get(), i);
        ComPtr<IRasterBand> band;
        RETURN_IF_FAILED(bands->Item(i, &band));
        // Attaching the result is what lets GetStatistics and GetHistogram find it, and what makes
        // the next call return early.
        if (const auto bandImpl = query<IRasterBandImpl>(band)) RETURN_IF_FAILED(bandImpl->putref_StatsHistogram(result.get()));
    }
    return S_OK;
}

HRESULT ComputeStatsHistogram(IUnknown* source, IArray** statistics, IArray** histograms) {
    RasterUtil::CreateRasterHelper helper;
    ComPtr<IRaster> raster;
    RETURN_IF_FAILED(rasterOf(source, helper, raster));
    const auto rasterImpl = query<IRasterImpl>(raster);
    const auto bands = query<IRasterBandCollection>(raster);
    int32_t count = 0;
    if (!rasterImpl || !bands || rasterImpl->get_BandCount(&count) < 0 || count < 1) return E_INVALIDARG;
    // The source has been checked by now, so an unsuitable one is reported even if nothing is
    // requested.
    if (!statistics && !histograms) return S_OK;

    ComPtr<IArray> results;
    bool complete = false;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_ObjectArray, results));
    if (ComPtr<IRasterBand> first; query<IRasterDataset>(source) && bands->Item(0, &first) >= 0 && first)
        RETURN_IF_FAILED(ShowStoredPixels(first.get(), raster.get()));
    // The output pointers serve as flags here: a null one means that this kind of result is not
    // requested and need not exist.
    RETURN_IF_FAILED(collectExisting(bands.get(), count, statistics, histograms, results.get(), complete));
    if (!complete) {
        ComPtr<IRasterBandsStatsCalculator2> calculator;
        RETURN_IF_FAILED(makeResults(count, results));
        RETURN_IF_FAILED(HxCreateInstance(CLSID_StatsCalculator, calculator));
        if (calculator->Compute(raster.get(), results.get()) < 0) return RASTER_E_STATISTICS;
        // The second pass uses the same list, which holds the ranges from the first. It is left
        // out if only statistics are requested.
        if (histograms && !allHaveHistograms(results.get(), count) && calculator->Compute(raster.get(), results.get()) < 0)
            return RASTER_E_HISTOGRAM;
    }

    ComPtr<IArray> statisticsList, histogramList;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_ObjectArray, statisticsList));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_ObjectArray, histogramList));
    for (int32_t i = 0; i < count; ++i) {
        const auto result = query<IStatsHistogramResult>(resultAt(results.get(), i));
        if (!result) return E_INVALIDARG;
        ComPtr<IRasterStatistics> bandStatistics;
        ComPtr<IRasterHistogram> bandHistogram;
        result->get_Statistics(&bandStatistics);
        result->get_Histogram(&bandHistogram);
        if ((statistics && !bandStatistics) || (histograms && !bandHistogram)) return noPixelsError(L"ComputeStatsHistogram");
        statisticsList->Add(bandStatistics.get());
        histogramList->Add(bandHistogram.get());
    }
    // Outputs are written only after every band has succeeded, so a failure in a later band does
    // not leave the caller with one list.
    if (statistics) statisticsList.copyTo(statistics);
    if (histograms) histogramList.copyTo(histograms);
    return S_OK;
}

}
