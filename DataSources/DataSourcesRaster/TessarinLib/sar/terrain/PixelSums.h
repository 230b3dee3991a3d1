// Shares out the area of the ground over the pixels that show it.
#pragma once
#include <cstdlib>
#include "sar/terrain/FlatteningStages.h"
#include "sar/terrain/RowWorkers.h"

inline namespace tessarin {

namespace TerrainFlattening {

// A point of the densified terrain, and what the radar sees of the cell between it and its neighbours above and to the right. Only zeros
// stand where nothing was looked at.
struct Node {
    double line, column;  // of the image
    float gamma0Area, sigma0Area;
    float slantRange, ellipsoidSlantRange;  // beyond the image's near range, for the sake of digits
    float depressionAngle, localIncidenceAngle, referenceIncidenceAngle, terrainSlope, foreshortening;
    int8_t flags;   // 0: nothing is known of the cell
    bool isPlaced;  // the image has the point
};

// A tile lies askew on the net of heights and shows a band across it. Memory is taken only for nodes that are written.
class NodeGrid {
public:
    struct Span {
        int64_t begin, end;
    };

    NodeGrid() = default;
    NodeGrid(int64_t rows, int64_t columns)
        : rowCount(rows), columnCount(columns), nodes(static_cast<Node*>(std::calloc(size_t(rows * columns), sizeof(Node)))),
          spans(size_t(rows), {0, columns}) {
        if (!nodes) throw std::bad_alloc();
    }

    int64_t rows() const { return rowCount; }
    int64_t columns() const { return columnCount; }
    Node* operator[](int64_t row) { return nodes.get() + row * columnCount; }
    const Node* operator[](int64_t row) const { return nodes.get() + row * columnCount; }
    Span& span(int64_t row) { return spans[size_t(row)]; }  // of the columns that hold something
    const Span& span(int64_t row) const { return spans[size_t(row)]; }

private:
    struct Free {
        void operator()(Node* memory) const { std::free(memory); }
    };
    int64_t rowCount = 0, columnCount = 0;
    std::unique_ptr<Node[], Free> nodes;
    std::vector<Span> spans;
};

// Sums over the cells in a pixel, each weighted by the part of the pixel that it covers. Cells whose only flag is ShadowNode are included
// in `covered`, but have no weight.
struct PixelSum {
    double covered = 0, weight = 0, gamma0Area = 0, sigma0Area = 0;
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

// Pixel (column, row) of the window covers the square from there to the next column and row. Cells whose only flag is ShadowNode add no
// area. Several threads call `finish` with the sums of some rows of the window, from `firstRow` on. False if the operation is cancelled.
using FinishSums = std::function<void(int32_t firstRow, int32_t rows, const Grid<PixelSum>& sums)>;
TESSARIN_API bool shareOut(const NodeGrid& nodes, const TileWindow& window, const FinishSums& finish);

struct ImagePoint { double column, line; };
// The part of a quadrilateral that lies in one pixel, in pixels.
TESSARIN_API double ComputeQuadPixelOverlap(int32_t column, int32_t row, const ImagePoint (&corners)[4]);
// The area between a segment and the axis below it, within the unit square. Throws std::runtime_error when the segment runs leftwards.
TESSARIN_API double ComputeAreaUnderSegment(double leftX, double leftY, double rightX, double rightY);

// A net over the map: its first point and the way to the next one, southwards and eastwards; degrees.
struct MapNet {
    double top, left, rowStep, columnStep;
};
// The quick way for images on the map: each pixel takes what lies between the four nodes around it, and what they hide. Pixels without
// them stay as they are. False when the operation is cancelled.
TESSARIN_API bool interpolateNodesOntoImagePixels(const NodeGrid& nodes, const MapNet& nodeNet, const MapNet& imageNet,
                                                  TileGeometry& geometry);

// Turns the sums of one row into means, areas and classes. Pixels in shadow keep their areas in images on the map only.
void finishPixels(const Scene& scene, const PixelSum* sums, int64_t row, bool onMap, TileGeometry& geometry);
// What a tile holds that no heights reach.
void setToNoData(const Scene& scene, TileGeometry& geometry);

}

}
