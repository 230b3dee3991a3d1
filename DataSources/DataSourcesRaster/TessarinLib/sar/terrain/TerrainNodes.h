// The terrain around a tile, seen from the radar.
#pragma once
#include <functional>
#include "sar/terrain/GroundHeights.h"
#include "sar/terrain/ImageLocator.h"
#include "sar/terrain/PixelSums.h"

inline namespace tessarin {

namespace TerrainFlattening {

// The points of one row of nodes, on the ground and straight below it on the ellipsoid. NaN where no height is known.
struct GroundRow {
    std::vector<PosVector> ground, ellipsoid;

    explicit GroundRow(int64_t columns) : ground(size_t(columns)), ellipsoid(size_t(columns)) {}
    struct Direction {
        double sine, cosine;
        explicit Direction(double degrees);
    };
    void set(int64_t column, double height, const Direction& latitude, const Direction& longitude);
};

// A net of cells over the ground, from north to south and from west to east.
struct Mesh {
    int64_t rows, columns;  // of nodes
    std::function<void(int64_t row, GroundRow& points)> fill;
};
// The mesh over known heights, with `factor` by `factor` cells for each.
Mesh meshOf(const HeightGrid& heights, int32_t factor);

// Where an image has a point of the ground: 0 when it has a place there. Else the number of nodes that surely have none either, from this
// one on along the row. The position is that of the point before.
using Placement = std::function<int64_t(const PosVector& ground, ImageLocator::Position& position, double& line, double& column)>;
// Looks at all cells that have a place. False when the operation is cancelled.
bool viewTerrain(const Mesh& mesh, const Placement& placement, double nearRange, NodeGrid& nodes);
// Only cells that face away or lean over are marked so far. Marks also what they hide and what appears in the same place.
TESSARIN_API bool extendLayoverAndShadowGeometry(NodeGrid& nodes);

// The answer of a Placement: whether a cell of a size in pixels can reach into a window. Terrain moves a point along its line at will, but
// hardly to another one.
inline int64_t distanceFrom(const TileWindow& window, double line, double column, double cellLines, double cellColumns) {
    const double beside = std::max(window.firstRow - line, line - (window.firstRow + window.rows));
    if (beside > cellLines) return int64_t(beside / cellLines);
    return column >= window.firstColumn - cellColumns && column <= window.firstColumn + window.columns + cellColumns ? 0 : 1;
}

}

}
