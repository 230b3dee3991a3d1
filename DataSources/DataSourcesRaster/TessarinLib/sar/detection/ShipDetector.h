#pragma once
#include "sar/detection/DetectionMasks.h"

inline namespace tessarin {

namespace ShipDetectionUtil {

// Finds ships: small groups of pixels far brighter than the sea around them, in one or more channels of the same area.
class TESSARIN_API ShipDetector {
public:
    int32_t borderWidth = 15;  // pixels; width of the border next to invalid pixels that is not searched
    int32_t minSizeI = 3, minSizeJ = 3;  // last pixel minus first; minimum in i or j if several channels show a ship as one island each
    int32_t maxSizeI = 100, maxSizeJ = 100;  // last pixel minus first; islands that exceed one of the two are not ships
    double numLooks = 5;
    double localFalseAlarmProb = 3.162277568708599e-13;  // no ship is what clutter alone makes more often than this
    double minValue = 1e-8, maxValue = 1e8;  // intensities that count as clutter

    // Channels and mask have one size, and each channel a name that ends in its polarisation ("Sigma0_VV"). The mask says where to search
    // and comes back with 1 on ships and 0 elsewhere. The first box is empty, then comes one for each ship.
    void doWork(const std::vector<TwoDimDoubleArray>& channels, TwoDimCharArray& mask, signed char validValue, signed char excludedValue,
                const std::vector<std::string>& channelNames, Boxes& boxes) const;
    // The same, with the boxes a pixel wider on each side, and frames of value -50 around them in an otherwise empty boxMask.
    void doWork(const std::vector<TwoDimDoubleArray>& channels, TwoDimCharArray& mask, TwoDimCharArray& boxMask, signed char validValue,
                signed char excludedValue, const std::vector<std::string>& channelNames, Boxes& boxes) const;

private:
    bool tooLarge(int32_t extentI, int32_t extentJ) const { return extentI > maxSizeI || extentJ > maxSizeJ; }
    Boxes matchedBoxes(const std::vector<struct ChannelIslands>& channels) const;
};

}

}
