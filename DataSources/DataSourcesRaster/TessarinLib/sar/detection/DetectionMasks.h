// Masks of a radar scene, and islands of bright pixels, the candidates for ships.
#pragma once
#include "frame/api.h"
#include "sar/detection/TwoDimStorage.h"

inline namespace tessarin {

namespace ShipDetectionUtil {

struct TESSARIN_API DataUtilities {
    struct bbox {  // bounds of an island, all four inclusive; initially empty
        int32_t iMin = std::numeric_limits<int32_t>::max(), iMax = std::numeric_limits<int32_t>::min();
        int32_t jMin = iMin, jMax = iMax;
        bool strong = false;  // so bright that no other channel need confirm it

        bool empty() const { return iMin > iMax || jMin > jMax; }
        void clear() { *this = {.strong = strong}; }
        void extend(int32_t i, int32_t j) {
            iMin = std::min(iMin, i), iMax = std::max(iMax, i);
            jMin = std::min(jMin, j), jMax = std::max(jMax, j);
        }
        bool contains(const bbox& other) const {
            return !empty() && !other.empty() && iMin <= other.iMin && iMax >= other.iMax && jMin <= other.jMin && jMax >= other.jMax;
        }
        bbox widened(int32_t by, int32_t ni, int32_t nj) const {  // clipped to an array of ni x nj
            return {std::max(iMin - by, 0), std::min(iMax + by, ni - 1), std::max(jMin - by, 0), std::min(jMax + by, nj - 1), strong};
        }
        template <class Visit> void visit(Visit&& pixel) const {  // row by row
            for (int32_t j = jMin; j <= jMax; ++j)
                for (int32_t i = iMin; i <= iMax; ++i) pixel(i, j);
        }
    };
    using Polygon = std::vector<std::pair<double, double>>;  // (i, j) in pixels; closed implicitly

    // Sets the mask elements that the cells of a geographic grid cover. `range` and `azimuth` contain the image positions of its nodes.
    // Cells with a NaN are skipped.
    static bool computeMaskCoveredByLatLonCellsWithValidRangeAzim(TwoDimCharArray& mask, signed char value, const TwoDimDoubleArray& range,
                                                                  const TwoDimDoubleArray& azimuth);
    // Splits the mask along closed polygons. With j drawn upward, a clockwise polygon has `cwValue` inside and `ccwValue` outside. If
    // `fixBorder` > 0, the three outermost rows and columns on each side become copies of the fourth. `unflaggedValue` is only for the log.
    static void applyPolyMask(TwoDimCharArray& mask, const std::vector<Polygon>& polygons, signed char cwValue, signed char ccwValue,
                              signed char boundaryValue, signed char unflaggedValue, int32_t fixBorder);
};

struct TESSARIN_API DebugIO {
    // Reads a text file with a header and a line "i,j,value,label" for every pixel, i varying fastest. Throws if the file is incomplete.
    static std::pair<TwoDimIntArray, TwoDimDoubleArray> readData(const std::string& path);
};

using Boxes = std::vector<DataUtilities::bbox>;  // one for each label; label 0 is the sea between the islands, and its box is empty

TESSARIN_API Boxes computeIslandBoxes(const TwoDimIntArray& labels);
// Labels islands of valid pixels above the threshold, joined across gaps of one pixel and numbered from the brightest down.
TESSARIN_API void growIslandsAboveThreshold(TwoDimIntArray& labels, Boxes& boxes, const TwoDimDoubleArray& values,
                                            const TwoDimCharArray& mask, signed char validValue, double threshold);
// Removes a border from the valid area: fills all pixels within `halfWidth` rows and columns of each valid pixel that has an invalid
// neighbour. 0: no border.
TESSARIN_API void shrinkValidArea(TwoDimCharArray& mask, int32_t halfWidth, signed char validValue, signed char fillValue);
// Copies the flags of the first channel, but clears them where another channel has an island without a flag. False if sizes differ.
TESSARIN_API bool intersectChannelMasks(TwoDimCharArray& result, const std::vector<TwoDimCharArray>& flags,
                                        const std::vector<const TwoDimIntArray*>& labels);
// Flags the dim pixels in those rows and columns of an island that a single peak dominates. False if sizes differ.
TESSARIN_API bool flagIslandStreakPixels(TwoDimCharArray& flags, const TwoDimIntArray& labels, const TwoDimDoubleArray& values);
bool flagIslandStreakPixels(TwoDimCharArray& flags, const TwoDimIntArray& labels, const Boxes& boxes, const TwoDimDoubleArray& values);
// Widens every box by a pixel and draws a frame around it that is four pixels wide.
void drawFrames(TwoDimCharArray& mask, Boxes& boxes, signed char value);

}

}
