/*
 * Finds the ground that a part of an image can show and gathers the terrain heights there in one
 * regular grid. A tile is first located at a low and a high terrain height, and the points found
 * make up a box in degrees. Each elevation raster that crosses the box is then read into a grid
 * aligned to the first of them, from which heights can be interpolated. Failures to locate or read
 * throw; an empty grid yields NaN at every position.
 */
#include "sar/terrain/GroundHeights.h"
#include <algorithm>
#include "sar/foundation/ITerrainModel.h"
#include "sar/supportdata/rsd.h"
#include "sar/terrain/ImagePosition.h"

inline namespace tessarin {

namespace TerrainFlattening {

void GeographicBox::add(double latitude, double longitude) {
    // An empty box has west > east and takes its first longitude as it is. Later ones move to
    // within half a turn of the middle: with 179 to 179.5 in the box, -179 becomes 181.
    if (west <= east) longitude += 360 * std::round(((west + east) / 2 - longitude) / 360);
    south = std::min(south, latitude);
    north = std::max(north, latitude);
    west = std::min(west, longitude);
    east = std::max(east, longitude);
}

double HeightGrid::at(double row, double column) const {
    const double top = std::floor(row), left = std::floor(column);
    // Negated so that NaN positions are rejected, too.
    if (!(top >= 0 && left >= 0 && top < double(heights.rows()) && left < double(heights.columns()))) return NAN;
    const double down = row - top, across = column - left;
    const auto r = int64_t(top), c = int64_t(left);
    if (down == 0 && across == 0) return heights[r][c];
    if ((down > 0 && r + 1 >= heights.rows()) || (across > 0 && c + 1 >= heights.columns())) return NAN;
    // Without a fraction, the neighbour is the cell itself, so an unknown height or the grid's end
    // beyond it does no harm. Row 2.25, column 3.5 weights row 2 with 0.375 twice and row 3 with
    // 0.125 twice.
    const double *above = heights[r] + c, *below = heights[r + (down > 0)] + c;
    const int64_t next = across > 0;
    return (above[0] * (1 - across) + above[next] * across) * (1 - down) + (below[0] * (1 - across) + below[next] * across) * down;
}

GeographicBox groundOf(const Scene& scene, const TileWindow& window, int64_t burstLine) {
    const double lowest = std::isfinite(scene.demMinHeight) ? scene.demMinHeight : -500;
    const double highest = std::isfinite(scene.demMaxHeight) ? scene.demMaxHeight : 9000;
    GeographicBox box;
    for (const double down : {0.0, 0.5, 1.0})  // also at the centre: edges of images are curved
        for (const double across : {0.0, 0.5, 1.0})
            for (const double height : {lowest - 100, highest + 100}) {  // the range of heights ignores the geoid
                double latitude = NAN, longitude = NAN;
                // One point that cannot be located fails the whole tile, as the box might
                // otherwise be too small.
                if (!findOnGround(*scene.rsd, burstLine, window.firstRow + down * window.rows,
                                  window.firstColumn + across * window.columns, height, latitude, longitude))
                    throw std::runtime_error("The tile cannot be geolocated.");
                box.add(latitude, longitude);
            }
    return box;
}

HeightGrid readHeights(const Scene& scene, const GeographicBox& box) {
    const ITerrainModel* terrain = scene.rsd->GetTerrainModel();
    HeightGrid grid;
    if (!terrain || !terrain->GetDEMCellSize(0, grid.columnStep, grid.rowStep) || !(grid.columnStep > 1e-16) || !(grid.rowStep > 1e-16))
        throw std::runtime_error("cannot compute lat,lon,height");

    std::vector<double*> rows;
    const auto read = [&](size_t index, const GeographicBox& extent, double shift) {
        // Cell centres lie half a step inside the extent. With north 50, step 0.5 and a box up to
        // 48, this gives row 2, whose centre is 48.75.
        const auto firstCell = [&](double high, double low, double step) { return std::floor((high - low) / step - 0.5) - 1; };
        if (grid.heights.empty()) {  // the first raster's cells, and one more on each side
            const double firstRow = firstCell(extent.north, box.north, grid.rowStep);
            const double firstColumn = firstCell(box.west, extent.west + shift, grid.columnStep);
            grid.top = extent.north - (firstRow + 0.5) * grid.rowStep;
            grid.left = extent.west + shift + (firstColumn + 0.5) * grid.columnStep;
            const double rowCount = std::ceil((grid.top - box.south) / grid.rowStep) + 2;
            const double columnCount = std::ceil((box.east - grid.left) / grid.columnStep) + 2;
            if (!(rowCount * columnCount < 1e9)) throw std::runtime_error("cannot compute lat,lon,height");
            grid.heights = Grid<double>(int64_t(rowCount), int64_t(columnCount), NAN);
            // These pointers stay valid because the grid is not resized afterwards; later rasters
            // are read through them, too.
            for (int64_t row = 0; row < grid.heights.rows(); ++row) rows.push_back(grid.heights[row]);
        }
        const auto window = createObject<IEnvelope>(CLSID_Envelope);
        // The grid's longitudes include the shift; taking it off gives the raster's own.
        window->PutCoords(grid.left - shift, grid.top - double(grid.heights.rows()) * grid.rowStep,
                          grid.left - shift + double(grid.heights.columns()) * grid.columnStep, grid.top);
        if (!terrain->GetElevationsOnEnvelope(window.get(), rows.data(), index, size_t(grid.heights.columns()),
                                              size_t(grid.heights.rows()), scene.rsd->GetApplyGeoid()))
            throw std::runtime_error("The heights can't be read.");
    };
    for (int index = 0; index < terrain->GetNumOfRasterTilesInDEMDataset(); ++index) {
        const auto properties = query<IRasterProps>(terrain->GetDEMRasterTile(size_t(index)));
        ComPtr<IEnvelope> envelope;
        GeographicBox extent;
        if (!properties || FAILED(properties->get_Extent(&envelope)) || !envelope ||
            FAILED(envelope->QueryCoords(&extent.west, &extent.south, &extent.east, &extent.north)))
            throw std::runtime_error("cannot compute lat,lon,height");
        // Box and raster may count longitudes from different turns: a box from 179 to 181 meets a
        // raster starting at -180 only after a shift by 360.
        for (const double shift : {0.0, 360.0, -360.0})
            if (box.crosses({extent.south, extent.north, extent.west + shift, extent.east + shift})) read(size_t(index), extent, shift);
    }
    for (double& height : grid.heights)
        if (!isHeight(height)) height = NAN;
    return grid;
}

}

}
