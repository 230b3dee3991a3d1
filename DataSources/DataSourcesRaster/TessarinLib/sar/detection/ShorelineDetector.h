#pragma once
#include "frame/api.h"
#include "sar/detection/TwoDimStorage.h"

inline namespace tessarin {

namespace ShipDetectionUtil {

// Separates open water from land. The sea returns far more in the polarisation that was sent (names that end in "HH" or "VV") than in the
// other one ("HV", "VH"); land does so less. Both channels are needed: without one of them every operation throws.
class TESSARIN_API ShorelineDetector {
public:
    double numLooks = 5;
    int32_t minWaterBodySize = 10000;  // pixels
    int32_t maxHoleSize = 100;         // pixels of land inside water that become water
    int32_t histogramBins = 100;
    double tinyValue = 1e-9;           // equal intensities up to it are no measurement
    double leastMeasured = 1e-5;       // the removal of noise leaves intensities up to it: no statistics count them
    // Of all pixels: what a bin must hold for the search of a valley to start there. 0.001 is safer for scenes below some four million.
    double histogramFraction = 1e-5;
    double maxValidValue = 0.1;        // what returns as much counts as land, even a rough sea
    double minSolidity = 0.9;          // of a region that isn't porous

    // For scenes that hold both: one of land only looks like open sea, and all of it becomes water.
    // Channels and masks have one size; non-zero elements of the ship mask are ships. The third value is not used.
    void buildMaskFromScratch(const std::vector<TwoDimDoubleArray>& channels, TwoDimCharArray& waterMask, const TwoDimCharArray& shipMask,
                              signed char waterValue, signed char landValue, signed char thirdValue,
                              const std::vector<std::string>& channelNames) const;
    // Recomputes the mask from the clutter statistics of its largest water area. Without one, all valid pixels are treated as water.
    void adjustMask(const std::vector<TwoDimDoubleArray>& channels, TwoDimCharArray& waterMask, const TwoDimCharArray& shipMask,
                    signed char waterValue, signed char landValue, signed char thirdValue,
                    const std::vector<std::string>& channelNames) const;
    bool pixelIsValid(const TwoDimDoubleArray& same, const TwoDimDoubleArray& cross, uint64_t position) const;

private:
    TwoDimIntArray computeWaterMaskFromCCCXratio(const TwoDimDoubleArray& same, const TwoDimDoubleArray& cross) const;
    double computeWaterThreshold(const TwoDimDoubleArray& channel, const TwoDimIntArray& labels, int32_t island) const;
    void adjustMaskBasedOnTopology(TwoDimIntArray& water, const TwoDimCharArray& shipMask) const;
};

}

}
