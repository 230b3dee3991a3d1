#pragma once
#include "frame/api.h"
#include "sar/detection/TwoDimStorage.h"

inline namespace tessarin {

namespace ShipDetectionUtil {

// Flags dark spots on the sea, where oil may float. Only channels whose names begin with two equal letters ("VV") are searched.
class TESSARIN_API OilSpillDetector {
public:
    int32_t numBins = 100;
    int32_t tileWidth = 4096, tileHeight = 4096;
    double minContrastDb = 3;  // below the sea around
    int32_t minSpotSize = 100;  // pixels

    // Output, mask and channels have one size. Flags are 1 and stand where the mask is valid, all else is 0; false without any. A scene
    // that isn't larger than two thirds of a tile both ways is not searched. Of several channels, the last one searched counts.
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
