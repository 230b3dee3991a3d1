/*
 * Turns the search for a slant range on the terrain into a search along a profile. For each row or
 * column of the height raster, the point is found where the terrain crosses the plane through the
 * satellite perpendicular to its velocity. These points form the profile, and wherever their
 * distance from the satellite passes the wanted slant range, a result is interpolated between two
 * neighbours. Heights come from square tiles that are read on first use and kept, so even the
 * const methods change the cache.
 */
#include "sar/terrain/DemLineIntersector.h"
#include <algorithm>
#include <cmath>
#include <stdexcept>
#include "sar/foundation/ITerrainModel.h"
#include "sar/foundation/SARSysCnst.h"

inline namespace tessarin {

namespace {

double dot(const PosVector& a, const VelVector& b) { return a.x * b.vx + a.y * b.vy + a.z * b.vz; }
double length(const PosVector& a) { return std::sqrt(a.x * a.x + a.y * a.y + a.z * a.z); }

// A missing height gives a default PosVector instead of a position. Intersect sorts such points
// out with IsValid.
PosVector toEcef(double latitude, double longitude, double height) {
    PosVector point;
    rq_curv_to_cart(6378137.0, 0.006694379990141381, latitude * SARSysCnst::DEG_TO_RAD, longitude * SARSysCnst::DEG_TO_RAD, height,
                    &point.x, &point.y, &point.z);
    return std::isnan(height) ? PosVector() : point;
}

}

DemLineIntersector::DemLineIntersector(const ITerrainModel* model) {
    if (!model) throw std::invalid_argument("invalid pointer");
    if (model->GetNumOfRasterTilesInDEMDataset() != 1) throw std::runtime_error("add support for multiple DEM raster datasets!");
    raster = model->GetDEMRasterTile(0);
    ComPtr<IEnvelope> extent;
    double east = NAN, south = NAN;
    const auto properties = query<IRasterProps>(raster);
    if (!properties || FAILED(properties->get_Extent(&extent)) || !extent || FAILED(extent->QueryCoords(&west, &south, &east, &north)) ||
        !model->GetDEMCellSize(0, cellWidth, cellSizeY) || !(cellWidth > 0) || !(cellSizeY > 0) || !(east > west) || !(north > south))
        throw std::runtime_error("cannot get extents");
    // Rounding absorbs the small error of dividing the extent by the cell size; truncation could
    // lose a column.
    columns = int(std::lround((east - west) / cellWidth));
    rows = int(std::lround((north - south) / cellSizeY));
    if (columns < 2 || rows < 2) throw std::runtime_error("cannot get extents");
    // Rounded up, so that a partly filled tile counts: 600 columns need (600 + 255) / 256 = 3
    // tiles.
    tileColumns = (columns + tileSize - 1) / tileSize;
    tiles.resize(size_t(tileColumns) * ((rows + tileSize - 1) / tileSize));
}

float DemLineIntersector::cellHeight(int column, int row) const {
    column = std::clamp(column, 0, columns - 1);
    row = std::clamp(row, 0, rows - 1);
    const int tileColumn = column / tileSize, tileRow = row / tileSize;
    auto& tile = tiles[size_t(tileRow) * tileColumns + tileColumn];
    // The tile is filled with NaN before reading. If the block cannot be created or read, it stays
    // that way, and the heights count as missing without another attempt.
    if (!tile) {
        tile = std::make_unique_for_overwrite<float[]>(tileSize * tileSize);
        std::fill_n(tile.get(), tileSize * tileSize, NAN);
        const auto point = createObject<IPnt>(CLSID_Pnt);
        ComPtr<IPixelBlock> block;
        // Tiles at the right and lower edge read a smaller block, but are stored with the full row
        // length of 256. With 600 columns the third block is 88 wide, and its pixel 90 goes to row
        // 1, column 2, which is index 258.
        point->PutCoords(std::min(tileSize, columns - tileColumn * tileSize), std::min(tileSize, rows - tileRow * tileSize));
        if (SUCCEEDED(raster->CreatePixelBlock(point.get(), &block)) && block) {
            point->PutCoords(tileColumn * tileSize, tileRow * tileSize);
            const PixelPlane plane = SUCCEEDED(raster->Read(point.get(), block.get())) ? planeOf(block.get(), 0) : PixelPlane();
            if (plane && plane.values == 1)
                visitElementType(plane.type, [&](auto element) {
                    const auto* values = plane.as<decltype(element)>();
                    for (size_t pixel = 0; pixel < plane.count(); ++pixel)
                        if (plane.isValid(pixel))
                            tile[pixel / size_t(plane.width) * tileSize + pixel % size_t(plane.width)] = float(values[pixel]);
                });
        }
    }
    const float height = tile[size_t(row % tileSize) * tileSize + size_t(column % tileSize)];
    return std::isfinite(height) ? height : float(NAN);
}

PosVector DemLineIntersector::cellPoint(int column, int row) const {
    return toEcef(north - (row + 0.5) * cellSizeY, west + (column + 0.5) * cellWidth, cellHeight(column, row));
}

PosVector DemLineIntersector::pointAt(double latitude, double longitude) const {
    // Measured from cell centres, hence the half cell. At x = 3.25, column 3 contributes 0.75 and
    // column 4 contributes 0.25 of the height.
    const double y = (north - latitude) / cellSizeY - 0.5, x = (longitude - west) / cellWidth - 0.5;
    // Phrased so that NaN fails as well, which covers a search without a result. The limit also
    // keeps the conversion to int in range.
    if (!(std::abs(y) < 1e9 && std::abs(x) < 1e9)) return {};
    const int row = int(y), column = int(x);
    const double down = y - row, right = x - column;
    const double upper = cellHeight(column, row) * (1 - right) + cellHeight(column + 1, row) * right;
    const double lower = cellHeight(column, row + 1) * (1 - right) + cellHeight(column + 1, row + 1) * right;
    return toEcef(latitude, longitude, upper * (1 - down) + lower * down);
}

// The longitude on a row, or the latitude on a column, where the terrain crosses the plane; NaN without a crossing.
double DemLineIntersector::findOnPlane(bool alongRow, double fixedCoordinate, const PosVector& satellite, const VelVector& normal) const {
    // The distance is scaled by the speed, which doesn't matter, since only its sign, comparisons
    // and ratios are used. It is positive for ground behind the satellite.
    const auto distance = [&](double value) {
        return dot(satellite - (alongRow ? pointAt(fixedCoordinate, value) : pointAt(value, fixedCoordinate)), normal);
    };
    const double outwardStep = alongRow ? -0.1 : 0.1;  // degrees; added to the first end of the bracket, subtracted from the other
    const auto clampLatitude = [&](double value) { return alongRow ? value : std::clamp(value, -90.0, 90.0); };
    double a = alongRow ? west + cellWidth : north - cellSizeY;
    double b = alongRow ? a + (columns - 2) * cellWidth : a - (rows - 2) * cellSizeY;
    double atA = distance(a), atB = distance(b);
    if (std::isnan(atA) || std::isnan(atB)) return NAN;
    // Widens the bracket until the plane lies between its ends, moving the end that is nearer to
    // the plane. The terrain beyond the raster continues at the height of its edge cells. 100
    // steps of 0.1 degrees allow 10 degrees in total.
    for (int pass = 0; pass < 100 && !(atA * atB < 0); ++pass) {
        double &end = std::abs(atB) > std::abs(atA) ? a : b, &atEnd = &end == &a ? atA : atB;
        end = clampLatitude(end + (&end == &a ? outwardStep : -outwardStep));
        if (const double newDistance = distance(end); !std::isnan(newDistance)) atEnd = newDistance;
    }
    if (atA * atB > 0) return NAN;
    for (int pass = 0; pass < 100; ++pass) {
        // The zero of the straight line through both ends: for a = 10, b = 11 and distances of 300
        // and -100, x = (3300 + 1000) / 400 = 10.75. The search ends once x is within a thousandth
        // of a cell of either end.
        const double x = (atA * b - atB * a) / (atA - atB), tolerance = cellSizeY / 1000;
        if (std::abs(x - a) < tolerance || std::abs(x - b) < tolerance) return x;
        const double atX = distance(x);
        if (std::isnan(atX)) return NAN;
        // Replaces the end on the same side of the plane, so that the crossing stays between a and
        // b.
        if ((atX > 0) == (atA > 0)) a = x, atA = atX;
        else b = x, atB = atX;
    }
    return NAN;
}

std::vector<PosVector> DemLineIntersector::Intersect(double slantRange, const PosVector& satellite, const VelVector& velocity) const {
    const PosVector corner = cellPoint(0, 0);
    const auto slope = [&](const PosVector& next) {
        const PosVector step = next - corner;
        const double square = length(step) * length(step);
        return std::abs(dot(square == 0 ? step : step / square, velocity));
    };
    // Searches along the raster direction in which the distance to the plane changes faster, as
    // the other may run almost parallel to it. For a flight close to north, each column is
    // searched for a latitude. If a height at the corner is missing, the comparison fails and rows
    // are walked.
    const bool walksRows = !(slope(cellPoint(0, 1)) > slope(cellPoint(1, 0)));

    struct Sample {
        PosVector point;
        double error;  // its distance from the satellite minus the slant range
    };
    std::vector<Sample> profile;
    for (int i = 0, end = (walksRows ? rows : columns) - 1; i < end; ++i) {
        const double fixedCoordinate = walksRows ? north - (i + 0.5) * cellSizeY : west + (i + 0.5) * cellWidth;
        const double found = findOnPlane(walksRows, fixedCoordinate, satellite, velocity);
        const PosVector point = walksRows ? pointAt(fixedCoordinate, found) : pointAt(found, fixedCoordinate);
        if (point.IsValid()) profile.push_back({point, length(point - satellite) - slantRange});
    }
    std::vector<PosVector> points;
    // Linear interpolation to an error of 0: errors of 30 at a and -10 at b give 0.25 a + 0.75 b.
    const auto addCrossing = [&](const Sample& a, const Sample& b) {
        points.push_back((b.point * a.error - a.point * b.error) / (a.error - b.error));
    };
    for (size_t i = 1; i < profile.size(); ++i)
        if (profile[i - 1].error * profile[i].error <= 0) addCrossing(profile[i - 1], profile[i]);
    // The same formula extrapolates if both errors have one sign: 100 at a and 60 at b lead to 2.5
    // b - 1.5 a, one and a half steps beyond b. The end with the smaller error is the nearer one.
    if (points.empty() && profile.size() >= 2) {
        const bool atStart = std::abs(profile.back().error) > std::abs(profile.front().error);
        const size_t first = atStart ? 0 : profile.size() - 2;
        addCrossing(profile[first], profile[first + 1]);
    }
    return points;
}

}
