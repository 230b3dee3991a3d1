// Distributes the areas of terrain cells to the pixels that show them.
#pragma once
#include <cstdlib>
#include "sar/terrain/FlatteningStages.h"
#include "sar/terrain/RowWorkers.h"

inline namespace tessarin {

namespace TerrainFlattening {

// A point of the oversampled terrain, and what the radar sees of the cell between it and its neighbours above and to the right. All members
// are 0 where nothing was computed.
struct Node {
    double line, column;  // of the image
    float gamma0Area, sigma0Area;
    float slantRange, ellipsoidSlantRange;  // minus the near range of the image, for the precision of floats
    float depressionAngle, localIncidenceAngle, referenceIncidenceAngle, terrainSlope, foreshortening;
    int8_t flags;   // 0: nothing is known of the cell
    bool isPlaced;  // the image shows the point
};

// A tile is rotated relative to the elevation grid and covers only a diagonal strip of it. Only nodes that are written use memory.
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
    Span& span(int64_t row) { return spans[size_t(row)]; }  // the columns that may contain data
    const Span& span(int64_t row) const { return spans[size_t(row)]; }

private:
    struct Free {
        void operator()(Node* memory) const { std::free(memory); }
    };
    int64_t rowCount = 0, columnCount = 0;
    std::unique_ptr<Node[], Free> nodes;
    std::vector<Span> spans;
};

// Sums over the cells in a pixel. Angles are weighted by the part of the pixel that a cell covers, areas by the part of the cell inside the
// pixel. Cells whose only flag is ShadowNode are included in `covered`, but have no weight.
struct PixelSum {
    double covered = 0, weight = 0, gamma0Area = 0, sigma0Area = 0;
    float localIncidenceAngle = 0, referenceIncidenceAngle = 0, terrainSlope = 0, foreshortening = 0, depressionAngle = 0;
    int8_t flags = 0;

    bool reached() const { return weight > 0; }
    MaskClass maskClass() const {  // from the flags alone
        const bool shadow = flags & ShadowNode, layover = flags & LayoverNode;
        return shadow && layover    ? LayoverAndShadow
               : shadow             ? Shadow
               : layover            ? Layover
               : flags & FacingNode ? Foreshortened
                                    : NotDistorted;
    }
};

// Sums the cells in each pixel of the window. Pixel (column, row) covers the square from there to the next column and row. Cells whose only
// flag is ShadowNode add no area. Several threads call `finish` with the sums of some rows of the window, from `firstRow` on. False if the
// operation is cancelled.
using FinishSums = std::function<void(int32_t firstRow, int32_t rows, const Grid<PixelSum>& sums)>;
TESSARIN_API bool distributeCells(const NodeGrid& nodes, const TileWindow& window, const FinishSums& finish);

struct ImagePoint { double column, line; };
// The area, in pixels, of the part of a quadrilateral that lies in one pixel.
TESSARIN_API double ComputeQuadPixelOverlap(int32_t column, int32_t row, const ImagePoint (&corners)[4]);
// The area between a segment and the axis below it, within the unit square. Throws std::runtime_error when the segment runs leftwards.
TESSARIN_API double ComputeAreaUnderSegment(double leftX, double leftY, double rightX, double rightY);

// A grid in geographic coordinates: its first point, and the steps to the next ones southwards and eastwards, in degrees.
struct MapNet {
    double top, left, rowStep, columnStep;
};
// The fast method for images in map coordinates: interpolates each pixel from the four nodes around it, and combines their shadow and
// layover flags. Pixels without these nodes stay unchanged. False if the operation is cancelled.
TESSARIN_API bool interpolateNodesOntoImagePixels(const NodeGrid& nodes, const MapNet& nodeNet, const MapNet& imageNet,
                                                  TileGeometry& geometry);

// Converts the sums of one row to means, areas and classes. Pixels in shadow keep their areas only in images in map coordinates.
void finishPixels(const Scene& scene, const PixelSum* sums, int64_t row, bool onMap, TileGeometry& geometry);
// For tiles without any heights.
void setToNoData(const Scene& scene, TileGeometry& geometry);

}

}
