#pragma once
#include "sar/detection/DetectionMasks.h"

inline namespace tessarin {

namespace ShipDetectionUtil {

// Finds ships: small groups of pixels far brighter than the sea around them, in one or more channels of the same area.
class TESSARIN_API ShipDetector {
public:
    int32_t borderWidth = 15;  // pixels; width of the border next to invalid pixels that is not searched
    int32_t minSizeI = 3, minSizeJ = 3;  // last pixel minus first; ships shown as one island in several channels must reach one of the two
    int32_t maxSizeI = 100, maxSizeJ = 100;  // last pixel minus first; islands that exceed one of the two are not ships
    double numLooks = 5;
    double localFalseAlarmProb = 3.162277568708599e-13;  // islands that clutter produces with a higher probability are not ships
    double minValue = 1e-8, maxValue = 1e8;  // intensities used as clutter

    // Channels and mask must have the same size; each channel's name must end in its polarisation ("Sigma0_VV"). mask: in, the pixels to
    // search; out, 1 on ships and 0 elsewhere. The first box is empty, the others are those of the ships.
    void doWork(const std::vector<TwoDimDoubleArray>& channels, TwoDimCharArray& mask, signed char validValue, signed char excludedValue,
                const std::vector<std::string>& channelNames, Boxes& boxes) const;
    // Like the first doWork, but boxes are a pixel wider on each side, and boxMask has frames of value -50 around them and 0 elsewhere.
    void doWork(const std::vector<TwoDimDoubleArray>& channels, TwoDimCharArray& mask, TwoDimCharArray& boxMask, signed char validValue,
                signed char excludedValue, const std::vector<std::string>& channelNames, Boxes& boxes) const;

private:
    bool tooLarge(int32_t extentI, int32_t extentJ) const { return extentI > maxSizeI || extentJ > maxSizeJ; }
    Boxes matchedBoxes(const std::vector<struct ChannelIslands>& channels) const;
};

}

}
