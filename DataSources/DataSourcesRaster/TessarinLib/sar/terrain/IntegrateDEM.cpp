/*
 * Adds up, for each pixel of a window, the area of the terrain that appears in it, with mean
 * angles and a class for shadow, layover or foreshortening. The terrain is a mesh of small facets;
 * each row of facets is handled on its own: its facets are located in the image, measured,
 * classified from near to far and then spread over the nearest pixels. Rows may run in parallel
 * and share only the sums, which are locked by pixel row. Angles and ratios are summed with
 * weights and become means at the end, after all rows, whereas areas stay sums.
 */
#include <algorithm>
#include <limits>
#include "sar/supportdata/rsd.h"
#include "sar/terrain/FacetAreas.h"
#include "sar/terrain/TerrainNodes.h"
#include "sar/terrain/Vectors.h"

inline namespace tessarin {

namespace TerrainFlattening {

namespace {

constexpr double minArea = 1e-16;

struct SeenFacet : Facet {
    double slantRange = NAN, depressionAngle = NAN, meanHeight = NAN;
};

// From near to far: ground below the line of sight over nearer ground is in shadow, ground at a shorter range than nearer ground in
// layover.
template<typename Iterator> void classify(Iterator begin, Iterator end) {
    // With these starting values, the first facet can be neither behind a nearer one nor at a
    // shorter range.
    double lowestAngle = std::numeric_limits<double>::max(), farthest = -1;
    for (Iterator facet = begin; facet != end; ++facet) {
        // Seen from near to far, the angle must keep falling. Of 60, 55, 57 and 50 degrees, the
        // third is hidden behind the second and the fourth is visible again. Facets that face
        // away, or have no angle, are in shadow by themselves.
        if (!(facet->localIncidenceAngle <= 90) || facet->depressionAngle >= lowestAngle) {
            facet->maskClass = Shadow;
            continue;
        }
        lowestAngle = facet->depressionAngle;
        // The farthest range isn't lowered by layover: with 800, 790, 795 and 805 km, both the
        // second and the third are layover. Their angles still count for shadows, as set above.
        if (facet->slantRange < farthest) {
            facet->maskClass = Layover;
            continue;
        }
        farthest = facet->slantRange;
        // The previous facet is the next nearer one in either iteration direction, whatever its
        // class.
        if (facet != begin && facet->meanHeight > std::prev(facet)->meanHeight) facet->maskClass = Foreshortened;
    }
}

}

bool ComputeIlluminatedArea(const Corners& ground, const PosVector& satellite, double& gamma0Area, double& sigma0Area) {
    const PosVector lineOfSight = satellite - ground.southWest, look = lineOfSight / length(lineOfSight);
    const PosVector across = ground.southEast - ground.northWest;  // both triangles have this side
    const PosVector first = cross(across, ground.southWest - ground.northWest), second = cross(across, ground.northEast - ground.northWest);
    // Each cross product is twice the area of a triangle, hence the half. The projection onto the
    // plane across the line of sight is taken as an absolute value per triangle, so that opposite
    // signs don't cancel. A flat cell of 10 by 10 m seen at 60 degrees from the vertical has 100
    // m² of surface and 50 m² of projected area.
    gamma0Area = (std::abs(dot(first, look)) + std::abs(dot(second, look))) / 2;
    sigma0Area = (length(first) + length(second)) / 2;
    if (std::isfinite(gamma0Area) && std::isfinite(sigma0Area)) return true;
    gamma0Area = sigma0Area = NAN;
    return false;
}

bool SaveIlluminatedArea(const Scene& scene, const Facet& facet, FacetSums& sums) {
    if (!(facet.gamma0Area >= minArea) || (scene.sigma0Requested && !(facet.sigma0Area >= minArea)) ||
        !std::isfinite(facet.line + facet.column))
        return false;
    TileGeometry& tile = sums.geometry;
    const double top = std::floor(facet.line), left = std::floor(facet.column), down = facet.line - top, right = facet.column - left;
    for (const int i : {0, 1}) {
        const double row = top + i - sums.window.firstRow;
        // Compared as floating-point numbers, because a far position might not fit into an
        // integer.
        if (!(row >= 0 && row < sums.window.rows)) continue;
        const auto y = int64_t(row);
        // Only one row is locked at a time, so threads that work on neighbouring rows can't block
        // each other for good.
        const std::lock_guard guard(sums.locks[size_t(y)]);
        for (const int j : {0, 1}) {
            const double column = left + j - sums.window.firstColumn, weight = (i ? down : 1 - down) * (j ? right : 1 - right);
            if (!(column >= 0 && column < sums.window.columns)) continue;
            const auto x = int64_t(column);
            const auto add = [&](Grid<double>& grid, double value) {
                if (!grid.empty() && !std::isnan(value)) grid[y][x] += weight * value;
            };
            add(tile.illuminatedArea, facet.gamma0Area);
            if (scene.sigma0Requested) add(tile.sigma0Area, facet.sigma0Area);
            add(tile.localIncidenceAngleGrid, facet.localIncidenceAngle);
            add(tile.foreshorteningRatioGrid, facet.foreshortening);
            add(tile.terrainSlopeGrid, facet.terrainSlope);
            add(tile.lookAngleGrid, facet.lookAngle);
            // The sum of weights by which IntegrateDEM divides the angles and ratios.
            add(sums.weights, 1);
            if (tile.layoverShadowMask.empty() || !facet.maskClass) continue;
            int8_t& pixelClass = tile.layoverShadowMask[y][x];
            // Classes aren't weighted: of all facets that touch a pixel, the lowest nonzero class
            // wins, so the order in which threads arrive doesn't matter.
            if (!pixelClass || facet.maskClass < pixelClass) pixelClass = facet.maskClass;
        }
    }
    return true;
}

// Spreads an area over 4 by 4 pixels by the inverse square of their distance. It takes no lock, so
// threads must not share `areas`.
bool SaveIlluminatedArea2(double area, double line, double column, const TileWindow& window, Grid<double>& areas) {
    if (window.rows < 2 || window.columns < 2 || areas.rows() != window.rows || areas.columns() != window.columns || !(area >= minArea) ||
        !std::isfinite(line + column))
        return false;
    const double top = std::floor(line), left = std::floor(column);
    const bool isOnPixel = top == line && left == column;
    const auto weight = [&](int i, int j) {
        const double down = top + i - line, right = left + j - column;
        // Exactly on a pixel the distance would be 0, so that pixel gets everything.
        return isOnPixel ? double(i == 0 && j == 0) : 1 / (down * down + right * right);
    };
    // The sum includes pixels outside the window, so their share is dropped rather than moved to
    // those inside. Halfway between four pixels, each of these has a weight of 2 out of about
    // 12.1, or 16.5 percent.
    double sum = 0;
    for (int i = -1; i <= 2; ++i)
        for (int j = -1; j <= 2; ++j) sum += weight(i, j);
    for (int i = -1; i <= 2; ++i)
        for (int j = -1; j <= 2; ++j) {
            const double pixelRow = top + i - window.firstRow, pixelColumn = left + j - window.firstColumn;
            if (pixelRow >= 0 && pixelRow < window.rows && pixelColumn >= 0 && pixelColumn < window.columns)
                areas[int64_t(pixelRow)][int64_t(pixelColumn)] += weight(i, j) / sum * area;
        }
    return true;
}

bool IntegrateDEM(const Scene& scene, const TileWindow& window, const OverlapPercentage& margins, TileGeometry& geometry) {
    constexpr int32_t factor = 3;  // facets per side of a height's own cell
    if (window.rows < 2 || window.columns < 2 || !scene.rsd || !scene.rsd->GetTerrainModel() ||
        scene.rsd->GetInputDataCoordinate() != SARSysCnst::CoordinateRadar)
        return false;
    const HeightGrid heights = readHeights(scene, groundOf(scene, widened(window, margins, *scene.rsd), window.firstRow));
    // Without heights there is nothing to add, which counts as success.
    if (heights.heights.empty()) return true;
    const Mesh mesh = makeMesh(heights, factor);
    // The margin of one column matches the one pixel around the window that is accepted below.
    const ImageLocator locator(*scene.rsd, 1, window.firstRow);
    FacetSums sums(window, geometry);
    const bool completed = forRows(mesh.rows - 1, [&](int64_t item) {
        GroundRow above(mesh.columns), current(mesh.columns);
        mesh.fill(item, above);
        mesh.fill(item + 1, current);
        std::vector<SeenFacet> facets;
        // Kept from facet to facet, because each search starts from the previous result, but
        // separate for each row, as threads must not share it.
        ImageLocator::Position position;
        for (size_t column = 0; column + 1 < current.ground.size(); ++column) {
            const Corners ground{current.ground[column], above.ground[column], current.ground[column + 1], above.ground[column + 1]};
            SeenFacet facet;
            if (std::isnan(ground.southWest.x) || !locator.find(ground.southWest, position) ||
                !(position.line >= window.firstRow - 1 && position.line <= window.firstRow + window.rows) ||
                !(position.column >= window.firstColumn - 1 && position.column <= window.firstColumn + window.columns) ||
                !ComputeIlluminatedArea(ground, position.satellite, facet.gamma0Area, facet.sigma0Area))
                continue;
            const CellGeometry view = geometryOf(ground, {current.ellipsoid[column], above.ellipsoid[column], current.ellipsoid[column + 1],
                                                          above.ellipsoid[column + 1]}, position.satellite);
            facet.line = position.line;
            facet.column = position.column;
            facet.localIncidenceAngle = view.localIncidenceAngle;
            facet.foreshortening = view.foreshortening;
            facet.terrainSlope = view.terrainSlope;
            facet.lookAngle = 90 - view.depressionAngle;
            facet.slantRange = view.slantRange;
            facet.depressionAngle = view.depressionAngle;
            // Serves only for comparison with the neighbouring facet in classify.
            facet.meanHeight = length(ground.centre()) - length(current.ellipsoid[column]);
            facets.push_back(facet);
        }
        // Facets are in order from west to east, which is from near to far only if the orbit is on
        // the west. Classification must come before saving, which copies the class to the mask.
        if (scene.rsd->IsOrbitOnWest()) classify(facets.begin(), facets.end());
        else classify(facets.rbegin(), facets.rend());
        for (const Facet& facet : facets) SaveIlluminatedArea(scene, facet, sums);
    });
    // Pixels that no facet reached have a weight of 0 and are left as they are; grids that weren't
    // requested have no rows.
    for (auto* grid : {&geometry.localIncidenceAngleGrid, &geometry.foreshorteningRatioGrid, &geometry.terrainSlopeGrid,
                       &geometry.lookAngleGrid})
        for (int64_t row = 0; row < grid->rows(); ++row)
            for (int64_t column = 0; column < grid->columns(); ++column)
                if (const double weight = sums.weights[row][column]; weight != 0) (*grid)[row][column] /= weight;
    return completed;
}

}

}
