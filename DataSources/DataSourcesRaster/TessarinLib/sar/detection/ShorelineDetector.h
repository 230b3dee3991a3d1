#pragma once
#include "frame/api.h"
#include "sar/detection/TwoDimStorage.h"

inline namespace tessarin {

namespace ShipDetectionUtil {

// Separates open water from land. The sea backscatters far more in the co-polarised channel (whose name ends in "HH" or "VV") than in the
// cross-polarised one ("HV", "VH"); on land, the difference is smaller. Every operation throws unless it has both channels.
class TESSARIN_API ShorelineDetector {
public:
    double numLooks = 5;
    int32_t minWaterBodySize = 10000;  // pixels
    int32_t maxHoleSize = 100;         // pixels; areas of land up to this size inside water become water
    int32_t histogramBins = 100;
    double tinyValue = 1e-9;           // up to this intensity, pixels with equal values in both channels are invalid
    double minIntensity = 1e-5;        // noise removal leaves intensities up to this; statistics ignore them
    // The search for a histogram valley starts at the last bin with this share of all pixels. 0.001 is safer below about 4 million pixels.
    double histogramFraction = 1e-5;
    double maxValidValue = 0.1;        // intensities of this and more are treated as land, even on a rough sea
    double minSolidity = 0.9;          // removes regions in which at most this share of the diagonal neighbours is of the same kind

    // Only for scenes with both water and land: land alone is mistaken for open sea and becomes water.
    // Channels and masks must have the same size; non-zero elements of the ship mask are ships. `thirdValue` is not used.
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
