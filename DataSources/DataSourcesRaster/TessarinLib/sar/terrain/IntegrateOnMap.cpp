// The simulation for images in map coordinates: every pixel has its own piece of ground there, or a piece of the ellipsoid.
#include <algorithm>
#include "sar/foundation/SARUtil.h"
#include "sar/supportdata/rsd.h"
#include "sar/terrain/MapImage.h"
#include "sar/terrain/TerrainNodes.h"

inline namespace tessarin {

namespace TerrainFlattening {

namespace {

constexpr double widestTile = 30;  // degrees
constexpr int64_t knot = 16;       // pixels between points that are projected

bool canIntegrate(const Scene& scene, const TileWindow& window, SARSysCnst::DataCoordinate coordinate) {
    return window.rows >= 2 && window.columns >= 2 && scene.rsd && scene.rsd->GetTerrainModel() &&
           scene.rsd->GetInputDataCoordinate() == coordinate;
}

// The net has one step more than fit into the window, so that its far edge is covered: 100 columns
// give 100 / 16 + 1 = 7 steps, or 112 pixels. The callback refers to the image, but the net calls
// it only while it is constructed.
PointNet groundNet(const MapImage& image, const TileWindow& window) {
    return {double(window.firstColumn),
            double(window.firstRow),
            double(knot),
            double(knot),
            window.columns / knot + 1,
            window.rows / knot + 1,
            [&](std::vector<WKSPoint>& points) {
                image.toGround(points);
                // Longitudes follow the first point: if that is at 179.9, a point at -179.9
                // becomes 180.1. Results can therefore lie beyond 180 degrees, which later steps
                // have to undo before they project or convert them.
                for (WKSPoint& point : points) point.x += 360 * std::round((points[0].x - point.x) / 360);  // no jump at 180 degrees
            }};
}

GeographicBox boxOf(const PointNet& ground, const TileWindow& window) {
    GeographicBox box;
    // The last step is shortened so that the outer edge is visited as well: 40 rows give 0, 16, 32
    // and 40. At the edge itself the step is 1, which ends the loop.
    for (int64_t row = 0; row <= window.rows; row += std::min<int64_t>(knot, std::max<int64_t>(window.rows - row, 1)))
        for (int64_t column = 0; column <= window.columns;
             column += std::min<int64_t>(knot, std::max<int64_t>(window.columns - column, 1))) {
            const WKSPoint point = ground.at(window.firstColumn + double(column), window.firstRow + double(row));
            // The sum is finite only if both coordinates are, so points that could not be
            // projected do not spoil the box.
            if (std::isfinite(point.x + point.y)) box.add(point.y, point.x);
        }
    return box;
}

// The comparison is negated so that a box with a NaN extent counts as too wide, too.
bool isTooWide(const GeographicBox& box) { return !(box.north - box.south <= widestTile && box.east - box.west <= widestTile); }

// The position, in degrees, at which the satellite saw a point's time and slant range at another height. NaN if there is none.
WKSPoint positionAtHeight(double height, const PosVector& ground, const ImageLocator& locator, ImageLocator::Position& position) {
    PosVector movedPoint;
    WKSPoint result{NAN, NAN};
    double ignored = NAN;
    // The closest approach has to come first, because its position is the input for moving the
    // point to the other height.
    if (!locator.findClosestApproach(ground, position) || !locator.moveToHeight(ground, position, height, movedPoint)) return result;
    // Semi-major axis and squared eccentricity of WGS84. The angles come back in radians.
    rq_cart_to_curv(6378137.0, 0.006694379990141381, movedPoint.x, movedPoint.y, movedPoint.z, &result.y, &result.x, &ignored);
    return {result.x * SARSysCnst::RAD_TO_DEG, result.y * SARSysCnst::RAD_TO_DEG};
}

// The image displaces ground by its height above the plane of the image. How far, depends on the heights themselves: the box is extended
// until it contains all ground of such heights that the tile can show.
HeightGrid readShownHeights(const Scene& scene, const ImageLocator& locator, double plane, const GeographicBox& tile, GeographicBox& box) {
    // Each round reads the heights in the box, takes their extremes, and adds the places to which
    // the corners of the tile move at these two heights. A larger box can contain more extreme
    // heights, hence the repetition.
    for (;;) {
        HeightGrid heights = readHeights(scene, box);
        const GeographicBox oldBox = box;
        double lowest = INFINITY, highest = -INFINITY;
        for (const double height : heights.heights) lowest = std::min(lowest, height), highest = std::max(highest, height);
        for (const double height : {lowest, highest})
            for (const double latitude : {tile.south, tile.north})
                for (const double longitude : {tile.west, tile.east}) {
                    PosVector corner;
                    ImageLocator::Position position;
                    // The box may run past 180 degrees, so a longitude of 181 is passed on as
                    // -179.
                    if (!SARUtil::GeoToXYZWGS84(plane, latitude, std::remainder(longitude, 360), &corner)) continue;
                    const WKSPoint point = positionAtHeight(height, corner, locator, position);
                    box.add(point.y, point.x);
                }
        // The corners have not extended the box, so the heights just read already cover it. The
        // caller gets the final box through the reference.
        if (box == oldBox) return heights;
    }
}

}

bool IntegrateDEMortho(const Scene& scene, const TileWindow& window, const OverlapPercentage&, TileGeometry& geometry) {
    if (!canIntegrate(scene, window, SARSysCnst::CoordinateTerrain)) return false;
    const MapImage image(*scene.rsd);
    const PointNet ground = groundNet(image, window);
    const GeographicBox box = boxOf(ground, window);
    if (isTooWide(box)) return false;
    const HeightGrid heights = readHeights(scene, box);
    // A tile without heights is a valid result, not a failure: its grids are filled and the caller
    // sees success.
    if (heights.heights.empty()) {
        setToNoData(scene, geometry);
        return true;
    }
    // The corners of the pixels are the nodes: a cell is what one pixel shows.
    const Mesh mesh{window.rows + 1, window.columns + 1, [&](int64_t row, GroundRow& points) {
                        for (int64_t column = 0; column <= window.columns; ++column) {
                            const WKSPoint point = ground.at(window.firstColumn + double(column), window.firstRow + double(row));
                            // Heights are addressed in steps from the north-west corner, so rows
                            // count southwards while latitudes decrease.
                            const double height = heights.at((heights.top - point.y) / heights.rowStep,
                                                             (point.x - heights.left) / heights.columnStep);
                            points.set(column, height, GroundRow::Direction(point.y), GroundRow::Direction(point.x));
                        }
                    }};
    const ImageLocator locator(*scene.rsd, 0);
    const auto placement = [&](const PosVector& point, ImageLocator::Position& position, double& line, double& column) {
        line = column = 0;  // not needed
        // 0 accepts the node, 1 passes over it. No distance is estimated, since the tile's own
        // pixels define the nodes.
        return int64_t(!locator.findClosestApproach(point, position));
    };
    NodeGrid nodes;
    return computeNodes(mesh, placement, 0, nodes) && forRows(window.rows, [&](int64_t row) {
               std::vector<PixelSum> sums(size_t(window.columns));
        // The values of a cell are stored at its south-west node, so the pixel in this row takes
        // them from the row of nodes below it. Coverage and weight of 1 let them pass through the
        // averaging unchanged. A node without flags leaves an empty sum.
        for (int64_t column = 0; column < window.columns; ++column)
            if (const Node& node = nodes[row + 1][column]; node.flags)
                       sums[size_t(column)] = {.covered = 1, .weight = 1, .gamma0Area = node.gamma0Area, .sigma0Area = node.sigma0Area,
                                       .localIncidenceAngle = node.localIncidenceAngle,
                                       .referenceIncidenceAngle = node.referenceIncidenceAngle, .terrainSlope = node.terrainSlope,
                                               .foreshortening = node.foreshortening, .depressionAngle = node.depressionAngle,
                                               .flags = node.flags};
               finishPixels(scene, sums.data(), row, true, geometry);
           });
}

// Such an image shows ground at the position where the ellipsoid, raised to the scene's average height, has the same time and slant range.
bool IntegrateDEMellipse(const Scene& scene, const TileWindow& window, const OverlapPercentage& margins, TileGeometry& geometry) {
    if (!canIntegrate(scene, window, SARSysCnst::CoordinateEllipsoid)) return false;
    const MapImage image(*scene.rsd);
    // Margins are rounded up and get two more pixels: 100 pixels with a share of 0.125 give 13 + 2
    // = 15. The area is not cut off at the image borders, so its first row and column may be
    // negative.
    const auto pixels = [](int32_t count, double share) { return int32_t(std::ceil(count * share)) + 2; };
    const TileWindow area{window.firstRow - pixels(window.rows, margins.above), window.firstColumn - pixels(window.columns, margins.left),
                          window.rows + pixels(window.rows, margins.above) + pixels(window.rows, margins.below),
                          window.columns + pixels(window.columns, margins.left) + pixels(window.columns, margins.right)};
    GeographicBox box = boxOf(groundNet(image, area), area);
    if (isTooWide(box)) return false;
    // Without a usable average height, the ellipsoid itself is the plane of the image.
    const double averageHeight = std::isfinite(scene.rsd->GetAverageHeight()) ? scene.rsd->GetAverageHeight() : 0;
    const ImageLocator locator(*scene.rsd, 0);
    // This call may enlarge the box, and the net of pixels below has to be built from the enlarged
    // one.
    const HeightGrid heights = readShownHeights(scene, locator, averageHeight, boxOf(groundNet(image, window), window), box);
    if (heights.heights.empty()) {
        setToNoData(scene, geometry);
        return true;
    }
    double cellHeight = NAN, cellWidth = NAN;
    if (!ComputeMeasurementRasterCellSize_geoRaster(scene, cellHeight, cellWidth)) return false;
    // Both are in degrees, so this is the number of pixels per height step. A ratio of 9 gives a
    // factor of 3 and cells of at most 2 * 9 / 3 + 2 = 8 columns for the skipping of nodes.
    const double ratio = heights.columnStep / cellWidth;
    const int32_t factor = ratio > 1 ? int32_t(std::min(std::round(std::sqrt(ratio)), 100.0)) : 1;
    const double cellRows = 2 * heights.rowStep / factor / cellHeight + 2, cellColumns = 2 * ratio / factor + 2;

    // Converts degrees to pixels, for all positions to which terrain can be displaced.
    const double columnStep = double(knot) * cellWidth, rowStep = double(knot) * cellHeight;
    // Starts in the north-west and goes south, hence the negative row step. The additional step in
    // both directions takes the net beyond the east and south edges of the box, because positions
    // outside the net become NaN.
    const PointNet pixelNet(box.west, box.north, columnStep, -rowStep, int64_t((box.east - box.west) / columnStep) + 1,
                            int64_t((box.north - box.south) / rowStep) + 1, [&](std::vector<WKSPoint>& points) {
                                // Undoes longitudes beyond 180 degrees, which the box may contain,
                                // before they are projected.
                                for (WKSPoint& point : points) point.x -= 360 * std::round(point.x / 360);
                                image.toImage(points);
                            });
    const auto placement = [&](const PosVector& ground, ImageLocator::Position& position, double& line, double& column) {
        const WKSPoint point = positionAtHeight(averageHeight, ground, locator, position);
        // Chooses the turn of the longitude that is nearest to the middle of the box: for a box
        // from 179 to 183, a point at -179 is looked up at 181.
        const WKSPoint pixel = pixelNet.at(point.x + 360 * std::round(((box.west + box.east) / 2 - point.x) / 360), point.y);
        line = pixel.y;
        column = pixel.x;
        return std::min(nodesToSkip(window, line, column, cellRows, cellColumns), int64_t(1));  // terrain moves points to other rows, too
    };
    NodeGrid nodes;
    return computeNodes(makeMesh(heights, factor), placement, 0, nodes) &&
           distributeCells(nodes, window, [&](int32_t firstRow, int32_t rows, const Grid<PixelSum>& sums) {
               for (int32_t row = 0; row < rows; ++row) finishPixels(scene, sums[row], firstRow + row, true, geometry);
           });
}

}

}
