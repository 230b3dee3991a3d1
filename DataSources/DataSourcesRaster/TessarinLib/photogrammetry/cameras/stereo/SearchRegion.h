// The part of an image that a search for a point's height can reach. Images too large for memory are read only there.
#pragma once
#include "frame/api.h"
#include "photogrammetry/cameras/stereo/HeightSearch.h"
#include "platform.h"

inline namespace tessarin {

namespace NORV {

inline constexpr int32_t largestRegion = 6400;  // pixels each way at full resolution

struct SearchRegion {  // at full resolution
    int32_t left = 0, top = 0, width = 0, height = 0;
    bool contains(const SearchRegion& other) const {
        return other.left >= left && other.top >= top && other.left + other.width <= left + width
               && other.top + other.height <= top + height;
    }
};

// The region that a search along a vertical line can reach, in whole pixels of the top level. An affine transform of the window enlarges
// the region. If the region exceeds largestRegion, only its centre is used, or, with fromCorner, the part at its upper left corner; the
// start of the search and its first steps are always inside.
struct ProjectedLine { WKSPoint lowest, start, highest; };
TESSARIN_API SearchRegion regionAbout(const ProjectedLine& line, int32_t imageWidth, int32_t imageHeight, int32_t topLevel, int32_t steps,
                                      const WindowSettings& settings, bool fromCorner);

}

}
