/*
 * Turns a grid of heights into Earth-centred points and records, for nodes with an image position,
 * how the radar sees the cell to their north-east. The mesh holds no points, only a function that
 * computes a row on demand. The workers call it concurrently and out of row order, each item with
 * its own row buffers. The northernmost row serves only as corners of the cells below it.
 */
#include "sar/terrain/TerrainNodes.h"
#include <algorithm>
#include <numbers>
#include "sar/terrain/CellGeometry.h"

inline namespace tessarin {

namespace TerrainFlattening {

GroundRow::Direction::Direction(double degrees)
    : sine(std::sin(degrees * std::numbers::pi / 180)), cosine(std::cos(degrees * std::numbers::pi / 180)) {}

// Uses the WGS84 ellipsoid. `radius` runs from its surface along the vertical to the axis: 6378137
// m at the equator, about 6399594 m at a pole, where the factor 1 - e2 brings z to about 6356752
// m. A NaN height makes only the ground point NaN.
void GroundRow::set(int64_t column, double height, const Direction& latitude, const Direction& longitude) {
    constexpr double a = 6378137.0, e2 = 0.006694379990141381;
    const double radius = a / std::sqrt(1 - e2 * latitude.sine * latitude.sine);
    const auto point = [&](double altitude) {
        const double toAxis = (radius + altitude) * latitude.cosine;
        return PosVector(toAxis * longitude.cosine, toAxis * longitude.sine, (radius * (1 - e2) + altitude) * latitude.sine);
    };
    ground[size_t(column)] = point(height);
    ellipsoid[size_t(column)] = point(0);
}

Mesh makeMesh(const HeightGrid& heights, int32_t factor) {
    // Counts nodes, not cells: 5 rows of heights have 4 gaps, so a factor of 2 gives 9 rows of
    // nodes.
    const int64_t rows = (heights.heights.rows() - 1) * factor + 1, columns = (heights.heights.columns() - 1) * factor + 1;
    std::vector<GroundRow::Direction> longitudes;
    for (int64_t column = 0; column < columns; ++column)
        longitudes.emplace_back(heights.left + double(column) / factor * heights.columnStep);
    // The function keeps a reference to the heights, so they must outlive the mesh. The longitudes
    // are the same for each row and move into it, which saves their sines and cosines later.
    return {rows, columns, [&heights, factor, longitudes = std::move(longitudes)](int64_t row, GroundRow& points) {
                const double heightRow = double(row) / factor;
                const GroundRow::Direction latitude(heights.top - heightRow * heights.rowStep);
                for (size_t column = 0; column < longitudes.size(); ++column)
                    points.set(int64_t(column), heights.at(heightRow, double(column) / factor), latitude, longitudes[column]);
            }};
}

bool computeNodes(const Mesh& mesh, const Placement& placement, double nearRange, NodeGrid& nodes) {
    constexpr int64_t rowsAtOnce = 16;
    nodes = NodeGrid(mesh.rows, mesh.columns);
    nodes.span(0) = {0, 0};
    // The division rounds up: 40 rows leave 39 after the first, which make 3 items, the last with
    // rows 33 to 39.
    return runWorkers((mesh.rows - 1 + rowsAtOnce - 1) / rowsAtOnce, usefulWorkers(), [&](int64_t item, int32_t) {
        const int64_t first = 1 + item * rowsAtOnce, end = std::min(first + rowsAtOnce, mesh.rows);
        GroundRow above(mesh.columns), current(mesh.columns);
        // The row before the block becomes `above` in the first swap. Later passes reuse the row
        // they have just computed.
        mesh.fill(first - 1, current);
        ImageLocator::Position position;
        for (int64_t row = first; row < end; ++row) {
            std::swap(above, current);
            mesh.fill(row, current);
            const auto corners = [](const std::vector<PosVector>& south, const std::vector<PosVector>& north, size_t column) {
                return Corners{south[column], north[column], south[column + 1], north[column + 1]};
            };
            // The span runs from the first placed node to one past the last and may include
            // unplaced nodes between them. An end of 0 means that none is placed yet.
            NodeGrid::Span& span = nodes.span(row) = {0, 0};
            for (size_t column = 0; column < current.ground.size(); ++column) {
                const PosVector& ground = current.ground[column];
                double line = NAN, sample = NAN;
                if (std::isnan(ground.x)) continue;
                if (const int64_t skipCount = placement(ground, position, line, sample)) {
                    // The loop adds the last step itself: a count of 5 at column 10 continues at
                    // column 15.
                    column += size_t(skipCount - 1);
                    continue;
                }
                if (!span.end) span.begin = int64_t(column);
                span.end = int64_t(column) + 1;
                Node& node = nodes[row][column];
                node.line = line;
                node.column = sample;
                node.isPlaced = true;
                if (column + 1 == current.ground.size()) continue;  // only a corner
                const Corners cell = corners(current.ground, above.ground, column);
                if (std::isnan(cell.centre().x)) continue;
                // Needs the satellite position that the placement has just left in `position` for
                // this node.
                const CellGeometry view = geometryOf(cell, corners(current.ellipsoid, above.ellipsoid, column), position.satellite);
                node.gamma0Area = float(view.illuminatedArea);
                node.sigma0Area = float(view.surfaceArea);
                // Subtracting before the conversion to float keeps precision: near 850 km, floats
                // are 0.0625 m apart.
                node.slantRange = float(view.slantRange - nearRange);
                node.ellipsoidSlantRange = float(view.ellipsoidSlantRange - nearRange);
                node.depressionAngle = float(view.depressionAngle);
                node.localIncidenceAngle = float(view.localIncidenceAngle);
                node.referenceIncidenceAngle = float(view.referenceIncidenceAngle);
                node.terrainSlope = float(view.terrainSlope);
                node.foreshortening = float(view.foreshortening);
                node.flags = view.flags;
            }
        }
        return S_OK;
    }) >= 0;
}

}

}
