/*
 * Copies statistics and histograms from one raster dataset to another, merges those of several
 * rasters, and maps compression types to formats and names to types. CanCopyStats decides whether
 * two datasets match closely enough; CopyStatsHistogram does not repeat that and checks little
 * more than the number of bands, so callers ask first. The merge goes through its inputs once,
 * collecting statistics in a StatisticsSum and readable histograms as Bins. The bins are then
 * added to one accumulator, and the final statistics come from there or from the sum, depending on
 * which of the two inputs has gaps.
 */
#include "util/StatisticsCopy.h"
#include <cmath>
#include <optional>
#include "pixelops/noData.h"

inline namespace tessarin {

namespace {

// Null if the dataset does not offer IRasterDataset2; the interface queries in CanCopyStats then
// fail and give false.
ComPtr<IRaster> fullRaster(IRasterDataset* dataset) {
    ComPtr<IRaster> raster;
    if (const auto dataset2 = query<IRasterDataset2>(dataset)) dataset2->CreateFullRaster(&raster);
    return raster;
}

bool hasGoodStatistics(IRasterBandCollection* bands, int32_t index) {
    ComPtr<IRasterBand> band;
    ComPtr<IRasterStatistics> statistics;
    VARIANT_BOOL isValid = VARIANT_FALSE;
    // The maximum starts below the minimum, so that the final comparison fails unless real values
    // are read.
    double minimum = 0, maximum = -1;
    return SUCCEEDED(bands->Item(index, &band)) && band && SUCCEEDED(band->get_Statistics(&statistics)) && statistics
           && SUCCEEDED(statistics->get_IsValid(&isValid)) && isValid && SUCCEEDED(statistics->get_Minimum(&minimum))
           && SUCCEEDED(statistics->get_Maximum(&maximum)) && minimum <= maximum;
}

bool hasHistogram(IRasterBand* band) {
    VARIANT_BOOL result = VARIANT_FALSE;
    const auto details = query<IRasterBandImpl>(band);
    return details && SUCCEEDED(details->HasHistogram(&result)) && result;
}

bool hasStatistics(IRasterBand* band) {
    VARIANT_BOOL result = VARIANT_FALSE;
    return SUCCEEDED(band->HasStatistics(&result)) && result;
}

// Merges means and deviations without the pixels. The variance is the weighted mean of deviation²
// + mean², less the square of the merged mean. For means 5 and 25, deviations 3 and 4, and weights
// 10 and 30, the mean is (50 + 750) / 40 = 20, the squares are (10 * 34 + 30 * 641) / 40 = 489.25,
// and the deviation is the root of 89.25, about 9.45.
struct StatisticsSum {
    struct Entry { double mean, deviation, weight; };
    std::vector<Entry> entries;
    // Start values that the first valid element replaces. They remain infinite without entries, so
    // result() must not be called then.
    double minimum = INFINITY, maximum = -INFINITY;
    // False as soon as one element is missing or invalid. The entries then describe only some of
    // the rasters, which matters for the choice at the end of the merge.
    bool isComplete = true;

    void add(IRasterStatisticsArray* statistics, int32_t index) {
        ComPtr<IRasterStatistics> element;
        VARIANT_BOOL isValid = VARIANT_FALSE;
        if (statistics->get_Element(index, &element) != S_OK || !element || element->get_IsValid(&isValid) != S_OK || !isValid) {
            isComplete = false;
            return;
        }
        double low = 0, high = 0;
        Entry entry{};
        element->get_Minimum(&low);
        element->get_Maximum(&high);
        element->get_Mean(&entry.mean);
        element->get_StandardDeviation(&entry.deviation);
        entry.weight = high - low;  // the wider a raster's range, the greater its weight
        minimum = std::min(minimum, low);
        maximum = std::max(maximum, high);
        entries.push_back(entry);
    }

    ComPtr<IRasterStatistics> result() {
        double weights = 0, mean = 0, squares = 0;
        // A raster of a single value has weight 0. Beside wider ranges it affects the minimum and
        // maximum, but not the mean or deviation.
        for (const Entry& entry : entries) weights += entry.weight;
        if (!(weights > 0)) {  // rasters of one value each have equal weights
            for (Entry& entry : entries) entry.weight = 1;
            weights = double(entries.size());
        }
        for (const Entry& entry : entries) {
            mean += entry.weight * entry.mean / weights;
            squares += entry.weight * (entry.deviation * entry.deviation + entry.mean * entry.mean) / weights;
        }
        auto statistics = createObject<IRasterStatistics>(CLSID_RasterStatistics);
        if (!statistics) return nullptr;
        statistics->put_Minimum(minimum);
        statistics->put_Maximum(maximum);
        statistics->put_Mean(mean);
        // Rounding can make the difference slightly negative if all values are alike, and the root
        // would then be NaN.
        statistics->put_StandardDeviation(std::sqrt(std::max(squares - mean * mean, 0.0)));
        return statistics;
    }
};

// The counts of a histogram with the outer edges of its bins: bin j reaches from low + j * width
// to low + (j + 1) * width. Integers from 0 to 255 have 256 bins between -0.5 and 255.5.
struct Bins {
    Variant counts;
    int32_t count = 0;
    double low = 0, high = 0;

    // In that example, 256 / 256 - 1 is 0. The count is tested first, as it is the divisor.
    bool areUnits() const { return count > 0 && std::abs((high - low) / count - 1) < 1e-10; }  // bins of width 1, as for integers
};

// No value if the histogram is missing, has no counts or does not tell its bins. The merge leaves
// such a raster out and later notices the gap by the number of sets.
std::optional<Bins> binsOf(IRasterHistogramArray* histograms, int32_t index) {
    ComPtr<IRasterHistogram> histogram;
    if (histograms->get_Element(index, &histogram) != S_OK || !histogram) return std::nullopt;
    Bins bins;
    const auto layout = query<IRasterHistogram2>(histogram);
    if (!layout || FAILED(histogram->get_Counts(&bins.counts)) || bins.counts.IsEmpty()
        || FAILED(layout->GetBins(&bins.count, &bins.low, &bins.high)))
        return std::nullopt;
    return bins;
}

}

HRESULT CopyStatsHistogram(IRasterDataset* source, IRasterDataset* target) {
    const auto sourceDataset = query<IRasterDataset2>(source);
    const auto sourceBands = query<IRasterBandCollection>(source), targetBands = query<IRasterBandCollection>(target);
    VARIANT_BOOL isEmpty = VARIANT_TRUE;
    // An empty source is not an error, and this is settled before the bands are compared.
    if (!sourceDataset || FAILED(sourceDataset->get_IsEmpty(&isEmpty)) || isEmpty) return S_FALSE;
    int32_t count = 0, targetCount = 0;
    if (!sourceBands || !targetBands || FAILED(sourceBands->get_Count(&count)) || FAILED(targetBands->get_Count(&targetCount))
        || count != targetCount)
        return E_INVALIDARG;
    // Bands are written one by one: a failure leaves the changes to the earlier bands in place.
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IRasterBand> from, to;
        if (FAILED(sourceBands->Item(i, &from)) || FAILED(targetBands->Item(i, &to)) || !from || !to) return E_FAIL;
        const auto edit = query<IRasterBandEdit>(to);
        if (!edit) return E_FAIL;
        // Statistics and histogram are treated separately, and each only fills a gap: what the
        // target band already has is kept.
        if (hasStatistics(from.get()) && !hasStatistics(to.get())) {
            ComPtr<IRasterStatistics> statistics;
            if (from->get_Statistics(&statistics) == S_OK && FAILED(edit->AlterStatistics(statistics.get()))) return E_FAIL;
        }
        if (hasHistogram(from.get()) && !hasHistogram(to.get())) {
            ComPtr<IRasterHistogram> histogram;
            if (from->get_Histogram(&histogram) == S_OK && FAILED(edit->AlterHistogram(histogram.get()))) return E_FAIL;
        }
    }
    return S_OK;
}

// Either output may be null, but not both. Element i of the two arrays has to belong to the same
// raster. S_OK does not promise results: an output stays untouched if nothing usable was found for
// it, so callers should set their pointers to null before the call.
HRESULT AggregateHistogramStatistics(IRasterStatisticsArray* statistics, IRasterHistogramArray* histograms,
                                     IRasterStatistics** mergedStatistics, IRasterHistogram** mergedHistogram) {
    if (!statistics || !histograms) return E_INVALIDARG;
    if (!mergedStatistics && !mergedHistogram) return E_POINTER;
    int32_t count = 0, histogramCount = 0;
    RETURN_IF_FAILED(statistics->get_Count(&count));
    RETURN_IF_FAILED(histograms->get_Count(&histogramCount));
    // Comes before the comparison of the counts: 0 statistics and 3 histograms give S_FALSE, not
    // E_INVALIDARG.
    if (count == 0 || histogramCount == 0) return S_FALSE;
    if (count != histogramCount) return E_INVALIDARG;

    StatisticsSum sum;
    std::vector<Bins> binSets;
    int32_t maxBins = 0;
    double low = INFINITY, high = -INFINITY;
    bool areUnits = false;
    for (int32_t i = 0; i < count; ++i) {
        sum.add(statistics, i);
        const auto bins = binsOf(histograms, i);
        if (!bins) continue;
        // With edges of -0.5 and 255.5, this gives the integers 0 and 255. Other bins keep their
        // edges.
        const double inset = bins->areUnits() ? 0.5 : 0;  // the centres of the outer bins
        areUnits |= bins->areUnits();
        maxBins = std::max(maxBins, bins->count);
        low = std::min(low, bins->low + inset);
        high = std::max(high, bins->high - inset);
        binSets.push_back(*bins);
    }

    ComPtr<IRasterStatistics> statisticsResult;
    if (maxBins > 0) {
        // The merged histogram has as many bins as the largest input, with maxBins - 1 steps from
        // low to high. Two histograms of 0 to 255 give 255 / 255 = 1. Those of 0 to 255 and 100 to
        // 355, of 256 bins each, give 355 / 255, about 1.39. A single bin has no steps, and the
        // division would be by zero.
        double spacing = maxBins > 1 ? (high - low) / (maxBins - 1) : 1;
        // Removes rounding errors, so that bins of integers stay exactly on the integers.
        if (areUnits && std::abs(spacing - 1) < 1e-10) spacing = 1;
        const auto accumulator = createObject<IStatsHistogram>(CLSID_StatsHistogram);
        if (!accumulator) return E_FAIL;
        RETURN_IF_FAILED(accumulator->SetUp(maxBins, spacing, low, high));
        for (const Bins& bins : binSets) {
            void* data = nullptr;
            int32_t last = -1;
            if (bins.counts.vt != (VT_ARRAY | VT_R8) || FAILED(SafeArrayAccessData(bins.counts.Array(), &data))
                || FAILED(SafeArrayGetUBound(bins.counts.Array(), 1, &last)))
                continue;
            // The upper bound is inclusive: 255 means 256 values. The smaller number is used in
            // case the histogram claims more bins than it has counts. Each count is added at the
            // centre of its bin, without decimals: for bin 3 of 256 between -0.5 and 255.5, the
            // value is -0.5 + 3.5 * 1 = 3.
            for (int32_t j = 0; j < std::min(bins.count, last + 1); ++j)
                RETURN_IF_FAILED(accumulator->Add(bins.low + (j + 0.5) * (bins.high - bins.low) / bins.count,
                                                  std::trunc(static_cast<const double*>(data)[j])));
        }
        RETURN_IF_FAILED(accumulator->Complete());
        const auto result = query<IStatsHistogramResult>(accumulator);
        ComPtr<IRasterHistogram> histogram;
        if (mergedHistogram && result->get_Histogram(&histogram) == S_OK) histogram.copyTo(mergedHistogram);
        result->get_Statistics(&statisticsResult);
    }
    // Compares with all inputs, as rasters without a readable histogram have no entry in binSets.
    const bool allHistograms = binSets.size() == size_t(count);
    // Statistics from the histograms are preferred unless these have gaps and the statistics do
    // not. With three rasters, three valid statistics and two histograms, the sum is used; with
    // two of each, the histograms. Without any histogram, the sum is used even if it is
    // incomplete. The merged histogram is not affected by this and covers the readable ones only.
    if (!sum.entries.empty() && ((sum.isComplete && !allHistograms) || maxBins == 0)) statisticsResult = sum.result();
    if (mergedStatistics && statisticsResult) statisticsResult.copyTo(mergedStatistics);
    return S_OK;
}

HRESULT DeriveFormat(IRasterStorageDef* definition, String& format, String& extension) {
    // A null definition counts as uncompressed.
    norvRasterCompressionType type = norvCompressionNone;
    if (definition) definition->get_CompressionType(&type);
    switch (type) {
        case norvCompressionJPEG: format = L"JPG"; extension = L"jpg"; break;
        case norvCompressionJPEG2000: format = L"JP2"; extension = L"jp2"; break;
        case norvCompressionPackBits: case norvCompressionLZW: format = L"TIFF"; extension = L"tif"; break;
        // Takes all types without a case of their own, no compression and LZ77 among them. Format
        // and extension are set together in each case and must match.
        default: format = L"IMAGINE Image"; extension = L"img"; break;
    }
    return S_OK;
}

// The counterpart of DeriveFormat for JP2 only, since such files hold no other compression. With
// any other format, the definition keeps the type it has.
HRESULT DeriveCompression(IRasterStorageDef* definition, const wchar_t* format) {
    if (definition && CompareNoCase(format, L"JP2") == 0) definition->put_CompressionType(norvCompressionJPEG2000);
    return S_OK;
}

// Compares whole names and ignores case, so JPEG does not match JPEG2000 and the order of the
// entries is irrelevant. Several names may share a type, so the table cannot be read backwards
// without a choice. An unknown name gives the same result as no compression.
norvRasterCompressionType ConvertToRasterCompressionType(const wchar_t* name) {
    static constexpr std::pair<const wchar_t*, norvRasterCompressionType> types[]{{L"LZ77", norvCompressionLZ77},
                                                                                  {L"JPEG", norvCompressionJPEG},
                                                                                  {L"JPEG_YCBCR", norvCompressionJPEGYCbCr},
                                                                                  {L"JPEG2000", norvCompressionJPEG2000},
                                                                                  {L"PackBits", norvCompressionPackBits},
                                                                                  {L"LZW", norvCompressionLZW},
                                                                                  {L"Run-Length Encoding (Norv)", norvCompressionRLE},
                                                                                  {L"RLE", norvCompressionRLE},
                                                                                  {L"CCITT Group 3", norvCompressionCCITTG3},
                                                                                  {L"CCITT Group 4", norvCompressionCCITTG4},
                                                                                  {L"LERC", norvCompressionLERC},
                                                                                  {L"LERC2D", norvCompressionLERC},
                                                                                  {L"DEFLATE", norvCompressionDeflate}};
    for (const auto& [text, type] : types)
        if (CompareNoCase(name, text) == 0) return type;
    return norvCompressionNone;
}

// Only None and Lossy have types of their own; any other name, even a misspelt one, gives the
// default.
norvCachedRasterCompressionType ConvertToCachedRasterCompressionType(const wchar_t* name) {
    if (CompareNoCase(name, L"None") == 0) return norvCachedCompressionNone;
    return CompareNoCase(name, L"Lossy") == 0 ? norvCachedCompressionLossy : norvCachedCompressionDefault;
}

namespace RasterUtil {

// Statistics hold only for the cells they were computed from. The target must therefore have the
// same number of bands, pixel type and NoData value and lie within the source. It is enough for
// one test or call to fail for the answer to be false.
bool CanCopyStats(IRasterDataset* source, IRasterDataset* target) {
    const auto from = fullRaster(source), to = fullRaster(target);
    const auto fromBands = query<IRasterBandCollection>(from), toBands = query<IRasterBandCollection>(to);
    const auto fromGrid = query<IRasterProps>(from), toGrid = query<IRasterProps>(to);
    int32_t count = 0, targetCount = 0;
    // Zero bands are excluded here, as the loop at the end would find no fault with them and
    // return true.
    if (!fromBands || !toBands || !fromGrid || !toGrid || FAILED(fromBands->get_Count(&count)) || FAILED(toBands->get_Count(&targetCount))
        || count != targetCount || count == 0)
        return false;
    rstPixelType fromType = rstPixelUnknown, toType = rstPixelUnknown;
    if (FAILED(fromGrid->get_PixelType(&fromType)) || FAILED(toGrid->get_PixelType(&toType)) || fromType != toType) return false;

    ComPtr<IRasterBand> band;
    Variant fromNoData, toNoData;
    if (FAILED(fromBands->Item(0, &band)) || !band) return false;
    const auto bandGrid = query<IRasterProps>(band);
    if (!bandGrid || FAILED(bandGrid->get_NoDataValue(&fromNoData)) || FAILED(toGrid->get_NoDataValue(&toNoData))) return false;
    // A NoData value may hold one element per band. Only the first of each side is compared, the
    // source's being read from its first band.
    Variant fromFirst, toFirst;
    GetNoDataElement(fromNoData, 0, fromFirst);
    GetNoDataElement(toNoData, 0, toFirst);
    // Either type would do, as both are known to be equal by now.
    if (!IsSameNoData(fromFirst, toFirst, fromType)) return false;

    const auto source2 = query<IGeoDataset>(source), target2 = query<IGeoDataset>(target);
    ComPtr<IEnvelope> fromExtent, toExtent;
    VARIANT_BOOL contains = VARIANT_FALSE;
    if (!source2 || !target2 || FAILED(source2->get_Extent(&fromExtent)) || FAILED(target2->get_Extent(&toExtent))) return false;
    // The direction matters: a source from 0 to 100 contains a target from 20 to 50, but not the
    // reverse, where some cells would have no part in the statistics.
    const auto area = query<IRelationalTest>(fromExtent);
    if (!area || !toExtent || FAILED(area->Contains(toExtent.get(), &contains)) || !contains) return false;
    // One band without usable statistics rules out the copy for all bands.
    for (int32_t i = 0; i < count; ++i)
        if (!hasGoodStatistics(fromBands.get(), i)) return false;
    return true;
}

}

}
