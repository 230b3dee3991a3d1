// Shares out the area of the ground over the pixels that show it.
#pragma once
#include "sar/terrain/FlatteningStages.h"

inline namespace tessarin {

namespace TerrainFlattening {

// A point of the densified terrain, and what the radar sees of the cell between it and its neighbours above and to the right.
struct Node {
    double line = NAN, column = NAN;  // of the image; NaN where nothing was computed
    float gamma0Area = NAN, sigma0Area = NAN;
    float slantRange = NAN, ellipsoidSlantRange = NAN;  // beyond the image's near range, for the sake of digits
    float depressionAngle = NAN, localIncidenceAngle = NAN, referenceIncidenceAngle = NAN, terrainSlope = NAN, foreshortening = NAN;
    int8_t flags = 0;
};

// What the cells add up to in one pixel, each weighted with the part of the pixel that it covers.
struct PixelSum {
    double weight = 0, gamma0Area = 0, sigma0Area = 0;
    float localIncidenceAngle = 0, referenceIncidenceAngle = 0, terrainSlope = 0, foreshortening = 0, depressionAngle = 0;
    int8_t flags = 0;

    bool reached() const { return weight > 0; }
    MaskClass maskClass() const {  // without a look at areas
        const bool shadow = flags & ShadowNode, layover = flags & LayoverNode;
        return shadow && layover    ? LayoverAndShadow
               : shadow             ? Shadow
               : layover            ? Layover
               : flags & FacingNode ? Foreshortened
                                    : NotDistorted;
    }
};

// Pixel (column, row) of the window covers the square from there to the next column and row. Cells that are in shadow and nothing else
// add no area. False when the operation is cancelled.
TESSARIN_API bool shareOut(const Grid<Node>& nodes, const TileWindow& window, Grid<PixelSum>& pixels);

struct ImagePoint { double column, line; };
// The part of a quadrilateral that lies in one pixel, in pixels.
TESSARIN_API double ComputeQuadPixelOverlap(int32_t column, int32_t row, const ImagePoint (&corners)[4]);
// Of the unit square, what lies between a segment and the axis below it. Throws std::runtime_error when the segment runs leftwards.
TESSARIN_API double ComputeAreaUnderSegment(double leftX, double leftY, double rightX, double rightY);

// Turns the sums into means, areas and classes. Pixels in shadow keep their areas in images on the map only.
void finishPixels(const Scene& scene, const Grid<PixelSum>& pixels, bool onMap, TileGeometry& geometry);
// What a tile holds that no heights reach.
void setToNoData(const Scene& scene, TileGeometry& geometry);

}

}
