#pragma once
#include "frame/api.h"
#include "sar/detection/TwoDimStorage.h"

inline namespace tessarin {

namespace ShipDetectionUtil {

// Flags dark spots on the sea, which may be oil. Only co-polarised channels, whose names begin with two equal letters, are searched.
class TESSARIN_API OilSpillDetector {
public:
    int32_t numBins = 100;
    int32_t tileWidth = 4096, tileHeight = 4096;
    double minContrastDb = 3;  // below the surrounding sea
    int32_t minSpotSize = 100;  // pixels

    // Output, mask and channels must have the same size. Dark spots get 1 where the mask is valid, all other pixels 0; false if there are
    // none. Scenes whose width or height is at most two thirds of a tile's are not searched. With several channels, the output is that of
    // the last one searched, but the result is true if any of them has dark spots.
    bool flagDarkSpots(TwoDimCharArray& output, const TwoDimCharArray& mask, signed char validValue,
                       const std::vector<TwoDimDoubleArray>& channels, const std::vector<std::string>& channelNames) const;

private:
    struct Sea {
        double median, threshold;  // NaN: unknown
    };
    bool flagDarkSpotsOnChannelCC(TwoDimCharArray& output, const TwoDimCharArray& mask, signed char validValue,
                                  const TwoDimDoubleArray& channel) const;
    Sea computeMedianAndDarkSpotThreshold(const TwoDimDoubleArray& channel, const TwoDimCharArray& mask, signed char validValue, int32_t i0,
                                          int32_t i1, int32_t j0, int32_t j1) const;
};

}

}
