#pragma once
#include "frame/api.h"
#include "sar/detection/TwoDimStorage.h"

inline namespace tessarin {

namespace ShipDetectionUtil {

// Connected-component labelling: numbers the islands of non-zero elements 1, 2, … in the order of their first pixels. counts[k] becomes the
// size of island k, and counts[0] is 0. Pixels are connected along rows and columns, and the end of a row to the start of the next.
TESSARIN_API void labelIslands(TwoDimIntArray& array, std::vector<uint64_t>& counts);

struct MergedIslands {
    int32_t largest, highestLabel;  // labels; 0 without an island
};
// Like labelIslands, but islands within two pixels of each other get the smallest of their labels; their other labels stay unused.
TESSARIN_API MergedIslands mergeNearbyIslands(TwoDimIntArray& array);

// Labels the islands and clears those of fewer than minSize or, with a positive maxSize, more than maxSize pixels. Returns the label of the
// largest island with at least minSize pixels, even if it was cleared for being too large.
TESSARIN_API int32_t filterIslandsBySize(TwoDimIntArray& array, int32_t minSize, int32_t maxSize);

}

}
