/*
 * Turns a co-polarised and a cross-polarised intensity channel into a mask of water and land.
 * buildMaskFromScratch makes a first guess from the ratio of the channels and hands it to
 * adjustMask, which also accepts a mask made elsewhere. That mask only selects the water area
 * whose clutter is fitted; the resulting two limits then classify the whole scene again, and
 * adjustMaskBasedOnTopology corrects the result by shape and size. In between, water is an integer
 * array in which 0 is land and other values, 1 or a label, are water. The methods are const and
 * keep no state between calls.
 */
#include "sar/detection/ShorelineDetector.h"
#include "sar/detection/DetectionStatistics.h"
#include "sar/detection/DiagnosticLog.h"
#include "sar/detection/InParallel.h"
#include "sar/detection/IslandLabels.h"
#include "sar/detection/SumsAround.h"

inline namespace tessarin {

namespace ShipDetectionUtil {

namespace {

// Returns the positions of the first co-polarised channel and of the first one sent alike but
// received differently, judged by the last two letters of each name. {"Sigma0_VH", "Sigma0_VV"}
// gives {1, 0}; an HV channel would not fit VV, because it was sent in H.
std::pair<size_t, size_t> findSameAndCross(const std::vector<std::string>& names) {
    const auto find = [&](auto&& fits) {
        return size_t(std::find_if(names.begin(), names.end(), [&](const std::string& name) {
            return name.size() > 1 && fits(name[name.size() - 2], name[name.size() - 1]);
        }) - names.begin());
    };
    const size_t same = find([](char sent, char received) { return sent == received; });
    if (same == names.size()) throw std::runtime_error("neeed to provide two channels, or need to develop a cross-channel algorihtm");
    const size_t cross = find([&](char sent, char received) { return sent == names[same].back() && received != sent; });
    if (cross == names.size()) throw std::runtime_error("neeed to provide two channels, or need to develop a single-channel algorihtm");
    return {same, cross};
}

void reportMask(const char* event, const TwoDimCharArray& mask, signed char waterValue, signed char landValue) {
    // Each count passes over the whole mask, so none is made without a log.
    if (!diagnosticLog()) return;
    const double size = double(mask.size()), land = mask.count(landValue), water = mask.count(waterValue);
    logLine(event, " waterMask.  N_land = ", land, " (", land / size, "), N_water = ", water, " (", water / size, ")");
}

void reportWater(const char* event, const TwoDimIntArray& water) {
    if (!diagnosticLog()) return;
    const int64_t size = int64_t(water.size()), count = size - water.count(0);
    logLine(event);
    logLine("wmask: ", count, " water pixels out of ", size, ", frac = ", double(count) / double(size));
}

// Zeros become 1 and labels become 0, so the result marks the opposite kind of pixel but does not
// yet tell its regions apart.
TwoDimIntArray inverted(const TwoDimIntArray& mask) {
    TwoDimIntArray result(mask.ni, mask.nj, 0);
    std::transform(mask.data.begin(), mask.data.end(), result.data.begin(), [](int32_t label) { return label == 0; });
    return result;
}

// Land regions of up to `maxSize` pixels become water (below 1: all land). On return, the mask contains the labels of its water bodies.
void fillHoles(TwoDimIntArray& water, int32_t maxSize) {
    TwoDimIntArray holes = inverted(water);
    filterIslandsBySize(holes, 0, maxSize);
    logLine("total number of small non-water pixels in water bodies::", int64_t(holes.size()) - holes.count(0));
    for (size_t k = 0; k < water.size(); ++k)
        if (holes[k]) water[k] = 1;
    // Filled pixels hold 1 whichever water body surrounds them, so labels must be computed again
    // before removePorousRegions can use them.
    mergeNearbyIslands(water);
    logLine("water pixel count after filling in small holes:", int64_t(water.size()) - water.count(0));
}

// Solid regions have few empty diagonal neighbours. Pixels at the edge of the scene are ignored.
void removePorousRegions(TwoDimIntArray& labels, double minSolidity) {
    const size_t count = labels.size() ? size_t(*std::max_element(labels.data.begin(), labels.data.end())) + 1 : 1;
    std::vector<int64_t> neighbours(count), emptyNeighbours(count);
    for (int32_t j = 1; j < labels.nj - 1; ++j)
        for (int32_t i = 1; i < labels.ni - 1; ++i)
            if (const size_t label = size_t(labels(i, j))) {
                neighbours[label] += 4;
                // Neighbours with a different label count as filled. A square of n x n pixels away
                // from the scene's edge has a solidity of ((n - 1) / n)²: 0.8975 for 19 pixels and
                // 0.9025 for 20, so at a limit of 0.9 only the latter stays.
                emptyNeighbours[label] += !labels(i - 1, j - 1) + !labels(i + 1, j - 1) + !labels(i - 1, j + 1) + !labels(i + 1, j + 1);
            }
    for (int32_t& label : labels.data) {
        const size_t k = size_t(label);
        // Testing for neighbours first avoids a division by zero. Label 0 has none, and neither
        // have regions that lie entirely on the scene's edge, which are therefore removed.
        if (!(neighbours[k] > 0 && 1 - double(emptyNeighbours[k]) / double(neighbours[k]) > minSolidity)) label = 0;
    }
}

// Land regions become water if more than a fifth of their pixels are ships.
void floodLandUnderShips(TwoDimIntArray& water, const TwoDimCharArray& shipMask) {
    TwoDimIntArray land = inverted(water);
    const size_t count = size_t(mergeNearbyIslands(land).highestLabel) + 1;
    logLine("number of islands: ", count - 1);
    std::vector<int64_t> pixels(count), ships(count);
    for (size_t k = 0; k < land.size(); ++k) ++pixels[size_t(land[k])], ships[size_t(land[k])] += shipMask[k] != 0;
    int64_t flooded = 0, regions = 0;
    // Label 0 is water and is skipped. Merging can leave labels unused; these have no pixels, and
    // 0 > 0 does not count them. Of 10 land pixels, 2 ships are not enough (10 > 10 fails), but 3
    // are.
    for (size_t label = 1; label < count; ++label)
        if (ships[label] * 5 > pixels[label]) flooded += pixels[label], ++regions;
    for (size_t k = 0; k < land.size(); ++k)
        if (const size_t label = size_t(land[k]); label && ships[label] * 5 > pixels[label]) water[k] = 1;
    logLine("Have unflagged ", flooded, " pixels in ", regions, " small islands that overlap ships");
}

}

// NaN fails the comparisons and is invalid too. Equal values of 1e-10 are invalid with the default
// tinyValue, but 1e-10 next to 2e-10 is valid.
bool ShorelineDetector::pixelIsValid(const TwoDimDoubleArray& same, const TwoDimDoubleArray& cross, uint64_t position) const {
    const double a = same[position], b = cross[position];
    return a > 0 && a < maxValidValue && b > 0 && b < maxValidValue && (a != b || a > tinyValue);
}

TwoDimIntArray ShorelineDetector::computeWaterMaskFromCCCXratio(const TwoDimDoubleArray& same, const TwoDimDoubleArray& cross) const {
    TwoDimStorage<float> ratios(same.ni, same.nj, 0);
    inParallel(same.nj, [&](int64_t row) {
        const int32_t j = int32_t(row);
        // Intensities up to minIntensity count as 0 in their own channel only. If this leaves no
        // cross-polarised intensity in the window, the ratio becomes infinite or NaN. The sample
        // omits both; in the final comparison, infinity is water and NaN is land.
        const auto sumsOf = [&](const TwoDimDoubleArray& channel) {
            return sumsAround(same.ni, same.nj, j, [&](int32_t k) {
                return channel[k] > minIntensity && pixelIsValid(same, cross, k) ? channel[k] : 0;
            });
        };
        const std::vector<double> sameSums = sumsOf(same), crossSums = sumsOf(cross);
        for (int32_t i = 0; i < same.ni; ++i)
            if (pixelIsValid(same, cross, same.ij2l(i, j))) ratios(i, j) = float(sameSums[i] / crossSums[i]);
    });
    SampleCollector sample(ratios.size());
    for (const float ratio : ratios.data)
        if (ratio > 0 && std::isfinite(ratio)) sample.add(ratio);
    // The bins are even in the logarithm, so the valley's centre is turned back into a ratio: a
    // centre of 0.8 gives a threshold of about 6.3.
    const Histogram histogram = computePositiveLog10Histogram(sample.values, histogramBins);
    const int32_t valley = findHistogramValley(histogram.counts, histogramFraction);
    const double threshold = valley < 0 ? std::numeric_limits<double>::quiet_NaN() : std::pow(10, histogram.centres[size_t(valley)]);
    logLine("ShipDetectionUtil::ShorelineDetector::computeWaterMaskFromCCCXratio:: CC/CX: thresholdBinIdx=", valley,
            ", value = ", threshold);
    // Without a valley, the ratios do not show two kinds of surface, and the totals of both
    // channels decide which one it is.
    if (valley < 0) {
        TwoDimIntArray calmWater(same.ni, same.nj, 0);
        double sameSum = 0, crossSum = 0;
        for (size_t k = 0; k < same.size(); ++k) {
            calmWater[k] = cross[k] > 0 && cross[k] <= minIntensity;
            if (pixelIsValid(same, cross, k)) sameSum += same[k], crossSum += cross[k];
        }
        // Land backscatters a sixth to a half as much in the cross-polarised channel. The sea backscatters less there, and mere noise is
        // the same in both. If there is land, pixels in which noise removal left nothing are calm water.
        const bool isLand = crossSum * 2 < sameSum && sameSum < crossSum * 6;
        if (isLand) fillHoles(calmWater, maxHoleSize);
        // The array of size 0 means that there is no first guess. Callers must loop over its own
        // size, not over that of the scene.
        return isLand && filterIslandsBySize(calmWater, minWaterBodySize, -1) ? calmWater : TwoDimIntArray(0, 0, 0);
    }
    TwoDimIntArray water(same.ni, same.nj, 0);
    // Invalid pixels kept the ratio 0 and so become land.
    for (size_t k = 0; k < same.size(); ++k) water[k] = ratios[k] > threshold;
    reportWater("initial flagging is done (based on dual histogram)", water);
    return water;
}

void ShorelineDetector::buildMaskFromScratch(const std::vector<TwoDimDoubleArray>& channels, TwoDimCharArray& waterMask,
                                             const TwoDimCharArray& shipMask, signed char waterValue, signed char landValue,
                                             signed char thirdValue, const std::vector<std::string>& channelNames) const {
    const auto [same, cross] = findSameAndCross(channelNames);
    {
        // If the first guess is empty, the loop does not run and adjustMask starts from the mask
        // as the caller passed it. The block frees the guess before adjustMask allocates its own
        // arrays.
        const TwoDimIntArray water = computeWaterMaskFromCCCXratio(channels[same], channels[cross]);
        for (size_t k = 0; k < water.size(); ++k) waterMask[k] = water[k] ? waterValue : landValue;
    }
    adjustMask(channels, waterMask, shipMask, waterValue, landValue, thirdValue, channelNames);
}

// Returns the intensity above which a pixel is too bright for the water of the given island; an
// island below 1 stands for all labelled pixels.
double ShorelineDetector::computeWaterThreshold(const TwoDimDoubleArray& channel, const TwoDimIntArray& labels, int32_t island) const {
    SampleCollector collector(labels.size());
    for (size_t k = 0; k < labels.size(); ++k)
        if (labels[k] && (island < 1 || labels[k] == island) && channel[k] > minIntensity) collector.add(channel[k]);
    const KDistribution water = fitKDistribution(trimSample(std::move(collector.values), 0.99, 100), numLooks);
    // The 2 is a negative power of ten: about one water pixel in 100 exceeds the threshold.
    // adjustMaskBasedOnTopology later fills the small holes that these pixels leave.
    return computeKDistributionThreshold(2, water.mean, water.shape, numLooks);
}

void ShorelineDetector::adjustMask(const std::vector<TwoDimDoubleArray>& channels, TwoDimCharArray& waterMask,
                                   const TwoDimCharArray& shipMask, signed char waterValue, signed char landValue, signed char,
                                   const std::vector<std::string>& channelNames) const {
    reportMask("received an initial", waterMask, waterValue, landValue);
    const auto [sameIndex, crossIndex] = findSameAndCross(channelNames);
    const TwoDimDoubleArray &same = channels[sameIndex], &cross = channels[crossIndex];
    TwoDimIntArray water(waterMask.ni, waterMask.nj, 0);
    for (size_t k = 0; k < water.size(); ++k) water[k] = waterMask[k] == waterValue && pixelIsValid(same, cross, k);
    // The call replaces the ones in water by labels, which computeWaterThreshold compares with the
    // largest island's label.
    const int32_t largest = mergeNearbyIslands(water).largest;
    const double sameLimit = computeWaterThreshold(same, water, largest), crossLimit = computeWaterThreshold(cross, water, largest);
    // The mask stays as it was if a limit is infinite or NaN. A fit with a NaN shape gives the
    // largest double instead, which is finite, so the limit then excludes no valid pixel.
    if (!std::isfinite(sameLimit) || !std::isfinite(crossLimit)) return;
    logLine("KthresholdCC = ", sameLimit);
    logLine("KthresholdCX = ", crossLimit);
    // Former land is tested as well, so water can grow beyond the area that supplied the
    // statistics. A pixel must be dark in both channels.
    for (size_t k = 0; k < water.size(); ++k) water[k] = pixelIsValid(same, cross, k) && same[k] < sameLimit && cross[k] < crossLimit;
    adjustMaskBasedOnTopology(water, shipMask);
    for (size_t k = 0; k < water.size(); ++k) waterMask[k] = water[k] ? waterValue : landValue;
    reportMask("received a return", waterMask, waterValue, landValue);
}

// Expects 1 or labels for water and leaves non-zero values there. The order matters: porous
// regions are judged after speckle holes are closed, and water bodies are measured last, when they
// have their final extent.
void ShorelineDetector::adjustMaskBasedOnTopology(TwoDimIntArray& water, const TwoDimCharArray& shipMask) const {
    reportWater("flagging is done (based on K-distrib)", water);
    fillHoles(water, 4);
    removePorousRegions(water, minSolidity);
    reportWater("unflagged porous in-land water patches.", water);
    {
        // The same test for land: regions that are mostly gaps, such as scattered bright waves, do
        // not survive it and become water.
        TwoDimIntArray land = inverted(water);
        mergeNearbyIslands(land);
        removePorousRegions(land, minSolidity);
        // This also overwrites the water labels with 1; the next fillHoles restores labels.
        for (size_t k = 0; k < water.size(); ++k)
            if (!land[k]) water[k] = 1;
    }
    reportWater("unflagged porous in-water land patches.", water);
    fillHoles(water, maxHoleSize);
    reportWater("removed small unflagged regions in water mask.", water);
    floodLandUnderShips(water, shipMask);
    // The -1 sets no upper limit, so only water bodies that are too small become land.
    filterIslandsBySize(water, minWaterBodySize, -1);
    reportWater("flagged tightly connected islands.", water);
}

}

}
