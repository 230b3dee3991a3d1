// The network of image pairs, and the shifts that are measured along its links.
#include "sar/foundation/Band.h"
#include "sar/foundation/OrNull.h"
#include "sar/foundation/SARProduct.h"
#include "sar/spectraldiversity/ShiftEstimation.h"
#include "sar/spectraldiversity/SpectralDiversityOperator.h"

inline namespace tessarin {

namespace {

constexpr double sameShift = 0.5;  // pixels; correlations farther from their median are outliers

std::string pairName(const CplxData& image) { return image.GetPolarization() + "_" + image.GetSubswath(); }

// Only images with the same polarization and sub-swath can be compared pixel by pixel.
bool formPair(const CplxData& a, const CplxData& b) { return pairName(a) == pairName(b); }

}

bool SpectralDiversityOperator::ComputeShiftPhaseArray(double shift, double* factors, uint64_t count, uint64_t length) {
    return makeShiftFactors(shift, factors, count, length);
}
bool SpectralDiversityOperator::MultiplySpectrumByShiftFactor(double* spectrum, const double* factors, uint64_t reals) {
    return multiplySpectrum(spectrum, factors, reals);
}

// Division that rounds down, also for positions before the origin, where C++ would round towards
// 0. With a size of 10 and origin 0, position -1 gives (-1 + 1 - 10) / 10 = -1, and -11 gives -2.
bool SpectralDiversityOperator::GetNumTileSegments(int64_t position, int64_t origin, int64_t size, int64_t& segment) {
    segment = 0;
    if (size <= 0) return false;
    const int64_t distance = position - origin;
    segment = (distance < 0 ? distance + 1 - size : distance) / size;
    return true;
}

bool SpectralDiversityOperator::ComputeNumOfTiles(uint64_t lines, uint64_t samples, uint64_t tileHeight, uint64_t tileWidth, uint64_t& rows,
                                                  uint64_t& columns) {
    rows = columns = 0;
    if (lines < 2 || samples < 2 || tileHeight < 2 || tileHeight > lines || tileWidth < 2 || tileWidth > samples) return false;
    // Rounds up so that a partly filled last tile counts: 100 lines in tiles of 30 give 99 / 30 +
    // 1 = 4 rows. The checks above ensure that lines - 1 does not wrap around.
    rows = (lines - 1) / tileHeight + 1;
    columns = (samples - 1) / tileWidth + 1;
    return true;
}

// Links and measured shifts refer to images by their position in this list. The content and order
// of `pairs` must therefore stay the same from the building of the links until both shifts are
// estimated.
SpectralDiversityOperator::Images SpectralDiversityOperator::GetComplexImagesVector() const {
    Images images;
    for (const auto& [name, pair] : pairs) images.insert(images.end(), pair.begin(), pair.end());
    return images;
}

std::map<const CplxData*, int64_t> SpectralDiversityOperator::MapIndicesOfSortedImages(const Images& images) const {
    std::vector<std::pair<uint64_t, const CplxData*>> imagesByTime;
    for (const CplxData* image : images) {
        uint64_t time = 0;
        // One unreadable date makes the whole result empty, because the ranks of the other images
        // would be wrong without it.
        if (!SARSysCnst::MJD::FromUTCStringToMillisecSinceEpoch(image->GetDate(), time)) return {};
        imagesByTime.emplace_back(time, image);
    }
    std::stable_sort(imagesByTime.begin(), imagesByTime.end(), [](const auto& a, const auto& b) { return a.first < b.first; });
    std::map<const CplxData*, int64_t> ranks;
    // Images of the same time get different ranks, in the order in which they were given.
    for (const auto& [time, image] : imagesByTime) ranks.emplace(image, int64_t(ranks.size()));
    return ranks;
}

// Builds the links once and refuses to run again while there are any. The baseline is either the
// difference of the start times in whole days or the distance between the ranks in time. Images of
// different sub-swaths may be linked as well; measureLinks skips those links.
bool SpectralDiversityOperator::ConstructIntegrationNetworkArcs() {
    const Images images = GetComplexImagesVector();
    if (!links.empty() || images.size() < 2) return false;
    const bool inDays = settings.baselineType == SpectralDiversitySettings::BaselineInDays;
    const auto ranks = inDays ? std::map<const CplxData*, int64_t>() : MapIndicesOfSortedImages(images);
    if (!inDays && ranks.size() < 2) return false;
    const auto baselineOf = [&](const CplxData* a, const CplxData* b) {
        // Start times of 10.2 and 16.1 are 6 days apart. Less than half a day rounds to 0, and
        // such a pair is not linked below.
        return std::abs(inDays ? std::llround(a->GetRealBand()->GetStartTimeMJD() - b->GetRealBand()->GetStartTimeMJD())
                               : (long long)(ranks.at(a) - ranks.at(b)));
    };
    // A setting of 1 or less means that the baseline is not limited.
    const int64_t limit = settings.maxTemporalBaseline > 1 ? settings.maxTemporalBaseline : INT32_MAX;
    for (size_t i = 0; i < images.size(); ++i)
        for (size_t j = i + 1; j < images.size(); ++j) {
            const int64_t baseline = baselineOf(images[i], images[j]);
            if (baseline >= 1 && baseline <= limit) links.emplace_back(int64_t(i), int64_t(j));
        }
    return !links.empty() && SARUtil::IsNetworkConnected(links, images.size());
}

bool SpectralDiversityOperator::ComputeTileStack(const ImageTile::Rectangle& area, const std::vector<ImageTile*>& tiles) {
    // The shifts apply to whole images, so the area and the tiles are only checked. Later calls
    // return quickly, because known shifts are not measured again.
    return area.IsValid() && !tiles.empty() && MeasureShifts();
}

bool SpectralDiversityOperator::MeasureShifts() {
    // Range comes first, because EstimateAzimuthOffset moves the second image by
    // settings.rangeShift before it compares phases.
    return orNull([&] { return (rangeShiftKnown || EstimateRangeOffset()) && (azimuthShiftKnown || EstimateAzimuthOffset()); });
}

// Creates the reader of an image at its first use and keeps it; the returned pointer belongs to
// the cache. If the raster or the sub-swath is not found, the entry stays empty and the next call
// tries again.
const BurstPixels* SpectralDiversityOperator::pixelsOf(const CplxData& image) const {
    auto& burstPixels = pixels[&image];
    if (!burstPixels) {
        const std::string role = std::any_of(referenceImages.begin(), referenceImages.end(),
                                             [&](const auto& entry) { return entry.second.get() == &image; }) ? "reference" : "secondary";
        // This key starts with the sub-swath, unlike pairName, which starts with the polarization.
        const auto raster = rasters.find(image.GetSubswath() + "_" + image.GetPolarization() + "_" + role);
        const CplxRSD* data = GetCplxRSD(image.GetPolarization().c_str(), image.GetSubswath().c_str(), role.c_str());
        const auto* swath = data ? dynamic_cast<const CplxRSDS1::SubswathInfoS1*>(data->GetSubswathInfo(0)) : nullptr;
        if (!swath || raster == rasters.end() || !raster->second) return nullptr;
        burstPixels = std::make_unique<BurstPixels>(raster->second.get(), *swath);
    }
    return burstPixels.get();
}

std::unique_ptr<SpectralDiversityOperator::AzRnShiftData> SpectralDiversityOperator::CrossCorrelateDataPair(
    const CplxData& reference, const CplxData& secondary) const {
    const auto *referencePixels = pixelsOf(reference), *secondaryPixels = pixelsOf(secondary);
    if (links.empty() || !formPair(reference, secondary) || !referencePixels || !secondaryPixels) return nullptr;
    const auto peaks = correlateBursts(*referencePixels, *secondaryPixels, settings);
    std::vector<WeightedShift> azimuth, range;
    for (const auto& peak : peaks) {
        azimuth.push_back({peak.azimuth, peak.height});
        range.push_back({peak.range, peak.height});
    }
    // Azimuth and range are filtered separately, so a window can be an outlier in one and still
    // count in the other. Without any peaks both results are empty, which also protects the
    // division below.
    const auto lines = combineShifts(azimuth, SpectralDiversitySettings::MethodL1L2, sameShift);
    const auto samples = combineShifts(range, SpectralDiversitySettings::MethodL1L2, sameShift);
    if (!lines || !samples) return nullptr;
    const Images images = GetComplexImagesVector();
    const auto indexOf = [&](const CplxData& image) { return std::find(images.begin(), images.end(), &image) - images.begin(); };
    // The correlation is the sum of the heights kept for azimuth divided by the number of all
    // peaks, so outliers lower it. Ten peaks of height 0.5, two of them outliers, give 4 / 10 =
    // 0.4.
    return std::make_unique<AzRnShiftData>(
        AzRnShiftData{lines->shift, samples->shift, lines->weight / double(peaks.size()), indexOf(reference), indexOf(secondary)});
}

// Correlates each usable link once and keeps the results for both estimates. A link that cannot be
// measured is left out; the call fails only if none remains.
bool SpectralDiversityOperator::measureLinks() {
    if (!measuredLinks.empty()) return true;
    const Images images = GetComplexImagesVector();
    for (const auto& [i, j] : links) {  // links between images without a common area are not measured
        const CplxData &reference = *images.at(size_t(i)), &secondary = *images.at(size_t(j));
        if (!formPair(reference, secondary)) continue;
        if (const auto shift = CrossCorrelateDataPair(reference, secondary)) measuredLinks.push_back(*shift);
    }
    return !measuredLinks.empty();
}

bool SpectralDiversityOperator::EstimateRangeOffset() {
    if (rangeShiftKnown) return true;
    if (!measureLinks()) return false;
    std::vector<WeightedShift> shifts;
    for (const auto& link : measuredLinks) shifts.push_back({link.rangeShift, link.correlation});
    const auto shift = combineShifts(shifts, settings.networkMethod, sameShift);
    if (!shift) return false;
    settings.rangeShift = shift->shift;
    const Images images = GetComplexImagesVector();
    // The azimuth shift stored here is still the one from the correlation; EstimateAzimuthOffset
    // replaces it where the phases give a better one.
    for (const auto& link : measuredLinks) offsets[pairName(*images[size_t(link.first)])] = {link.azimuthShift, link.rangeShift};
    return rangeShiftKnown = true;
}

bool SpectralDiversityOperator::EstimateAzimuthOffset() {
    if (azimuthShiftKnown) return true;
    if (!measureLinks()) return false;
    std::vector<WeightedShift> shifts;
    for (const auto& link : measuredLinks) shifts.push_back({link.azimuthShift, link.correlation});
    // Uses a fixed method whatever the settings say. The phases repeat after a small fraction of a
    // line, so this start value must be close and must not be pulled away by outliers.
    const auto coarse = combineShifts(shifts, SpectralDiversitySettings::MethodL1L2, sameShift);
    if (!coarse) return false;

    shifts.clear();
    const Images images = GetComplexImagesVector();
    for (const auto& link : measuredLinks) {
        const CplxData &reference = *images[size_t(link.first)], &secondary = *images[size_t(link.second)];
        // Both pointers are valid: a link is only measured if CrossCorrelateDataPair found the
        // pixels of both images.
        const auto phases = compareOverlaps(*pixelsOf(reference), *pixelsOf(secondary), {settings.rangeShift, coarse->shift}, settings);
        const auto residual = solvePhases(phases, settings);
        if (!residual) continue;
        // The phases give only what is left after the coarse shift, so the two are added. The
        // weight is the sum over the windows, so links with many coherent windows count more.
        shifts.push_back({coarse->shift + residual->shift, residual->weight});
        offsets[pairName(reference)] = {shifts.back().shift, link.rangeShift};
    }
    // Much smaller than sameShift, because shifts from phases scatter far less than those from
    // correlation.
    constexpr double tolerance = 0.01;  // lines
    const auto shift = combineShifts(shifts, settings.networkMethod, tolerance);
    if (!shift) return false;
    settings.azimuthShift = shift->shift;
    return azimuthShiftKnown = true;
}

}
