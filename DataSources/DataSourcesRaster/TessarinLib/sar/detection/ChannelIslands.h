// The bright islands of one channel, passed between the steps of ship detection.
#pragma once
#include "sar/detection/DetectionMasks.h"

inline namespace tessarin {

namespace ShipDetectionUtil {

class ShipDetector;

struct ChannelIslands {
    const TwoDimDoubleArray& values;
    std::string name;
    TwoDimIntArray labels;
    Boxes boxes;

    ChannelIslands(const TwoDimDoubleArray& values, const std::string& name)
        : values(values), name(name), labels(values.ni, values.nj, 0), boxes(1) {}

    template <class Visit> void visitIsland(int32_t label, Visit&& pixel) const {
        boxes[size_t(label)].visit([&](int32_t i, int32_t j) { if (labels(i, j) == label) pixel(i, j); });
    }
    void relabel(int32_t label, int32_t to) {
        visitIsland(label, [&](int32_t i, int32_t j) { labels(i, j) = to; });
        boxes[size_t(label)].clear();
    }
    void remove(int32_t label) { relabel(label, 0); }
    std::vector<int32_t> compact();  // renumbers the remaining islands; returns the new label of each old one, -1 for removed ones
};

// Keeps only islands that are outliers against the clutter around them, and flags the strongest (`bbox::strong`).
void keepLocalOutliers(ChannelIslands& channel, const TwoDimCharArray& mask, signed char validValue, const ShipDetector& settings);

}

}
