// The terrain around a tile, seen from the radar.
#pragma once
#include <functional>
#include "sar/terrain/GroundHeights.h"
#include "sar/terrain/ImageLocator.h"
#include "sar/terrain/PixelSums.h"

inline namespace tessarin {

namespace TerrainFlattening {

// The points of one row of nodes, on the ground and vertically below on the ellipsoid. NaN where the height is unknown.
struct GroundRow {
    std::vector<PosVector> ground, ellipsoid;

    explicit GroundRow(int64_t columns) : ground(size_t(columns)), ellipsoid(size_t(columns)) {}
    struct Direction {
        double sine, cosine;
        explicit Direction(double degrees);
    };
    void set(int64_t column, double height, const Direction& latitude, const Direction& longitude);
};

// A mesh of terrain cells, from north to south and from west to east.
struct Mesh {
    int64_t rows, columns;  // of nodes
    std::function<void(int64_t row, GroundRow& points)> fill;
};
// The mesh of a grid of heights, with `factor` by `factor` cells for each height.
Mesh makeMesh(const HeightGrid& heights, int32_t factor);

// Finds the image position of a ground point. Returns 0 if the point is in or near the tile, otherwise the number of nodes to skip along
// the row, including this one. `position`: in, that of the previous point.
using Placement = std::function<int64_t(const PosVector& ground, ImageLocator::Position& position, double& line, double& column)>;
// Computes the nodes that have an image position, and the view of their cells. False if the operation is cancelled.
bool computeNodes(const Mesh& mesh, const Placement& placement, double nearRange, NodeGrid& nodes);
// Extends shadow and layover from the cells that cause them: sets ShadowNode for the ground in the shadow of cells that face away, and
// LayoverNode for the ground that has the same position in the image as cells that lean over.
TESSARIN_API bool extendLayoverAndShadowGeometry(NodeGrid& nodes);

// The return value of a Placement: 0 if a cell of this size in pixels can reach into the window, otherwise the number of nodes to skip.
// Terrain displaces points along their line by any distance, but hardly to other lines.
inline int64_t nodesToSkip(const TileWindow& window, double line, double column, double cellLines, double cellColumns) {
    const double distance = std::max(window.firstRow - line, line - (window.firstRow + window.rows));
    if (distance > cellLines) return int64_t(distance / cellLines);
    return column >= window.firstColumn - cellColumns && column <= window.firstColumn + window.columns + cellColumns ? 0 : 1;
}

}

}
