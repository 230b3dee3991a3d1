/*
 * Resamples values that were computed at the nodes of one map net onto the pixels of another. For
 * every pixel, its position among the centres of the cells is computed, and the four surrounding
 * nodes are interpolated bilinearly. Rows are processed independently, and pixels that cannot be
 * interpolated keep what the grids already contain, so the caller has to fill these beforehand.
 */
#include <algorithm>
#include "sar/terrain/PixelSums.h"

inline namespace tessarin {

namespace TerrainFlattening {

bool interpolateNodesOntoImagePixels(const NodeGrid& nodes, const MapNet& nodeNet, const MapNet& imageNet, TileGeometry& geometry) {
    const int64_t columns = geometry.illuminatedArea.columns();
    if (nodes.rows() < 2 || nodes.columns() < 2) return true;
    return forRows(geometry.illuminatedArea.rows(), [&](int64_t row) {
        // Cells have their first node in the south-west: their centre is half a step north and east of it.
        const double y = (nodeNet.top - imageNet.top + double(row) * imageNet.rowStep) / nodeNet.rowStep + 0.5;
        // If both nets are equal, row 0 has y = 0.5 and column 0 has x = -0.5, so that column is
        // left out and column 1 has x = 0.5.
        if (!(y >= 0 && y <= double(nodes.rows() - 1))) return;
        // Keeps a second row available: at the last node, the fraction becomes 1 instead.
        const int64_t top = std::min(int64_t(y), nodes.rows() - 2);
        const double down = y - double(top);
        for (int64_t column = 0; column < columns; ++column) {
            const double x = (imageNet.left - nodeNet.left + double(column) * imageNet.columnStep) / nodeNet.columnStep - 0.5;
            if (!(x >= 0 && x <= double(nodes.columns() - 1))) continue;
            const int64_t left = std::min(int64_t(x), nodes.columns() - 2);
            const double right = x - double(left);
            const Node *upper = nodes[top] + left, *lower = nodes[top + 1] + left;
            // A node without flags has no values, and a single one would distort the result.
            if (!upper[0].flags || !upper[1].flags || !lower[0].flags || !lower[1].flags) continue;
            const auto interpolate = [&](float Node::*value) {
                return std::lerp(std::lerp(double(upper[0].*value), double(upper[1].*value), right),
                                 std::lerp(double(lower[0].*value), double(lower[1].*value), right), down);
            };
            const auto set = [&](Grid<double>& grid, double value) {
                // An empty grid is an output that was not requested.
                if (!grid.empty()) grid[row][column] = value;
            };
            set(geometry.illuminatedArea, interpolate(&Node::gamma0Area));
            set(geometry.sigma0Area, interpolate(&Node::sigma0Area));
            set(geometry.localIncidenceAngleGrid, interpolate(&Node::localIncidenceAngle));
            set(geometry.referenceIncidenceAngleGrid, interpolate(&Node::referenceIncidenceAngle));
            set(geometry.foreshorteningRatioGrid, interpolate(&Node::foreshortening));
            set(geometry.terrainSlopeGrid, interpolate(&Node::terrainSlope));
            set(geometry.lookAngleGrid, 90 - interpolate(&Node::depressionAngle));
            // Flags cannot be interpolated, so one affected node is enough: shadow at one and
            // layover at another give the combined class.
            const int flags = upper[0].flags | upper[1].flags | lower[0].flags | lower[1].flags;
            const bool shadow = flags & ShadowNode, layover = flags & LayoverNode;
            if (!geometry.layoverShadowMask.empty())
                geometry.layoverShadowMask[row][column] = shadow && layover ? LayoverAndShadow
                                                          : shadow          ? Shadow
                                                          : layover         ? Layover
                                                                            : NoGeometry;
        }
    });
}

}

}
