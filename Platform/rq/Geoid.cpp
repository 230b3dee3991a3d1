/*
 * Loads a global geoid grid once and interpolates heights in it. egm96 tries two grid names that
 * PROJ may know and keeps the first that read accepts; read turns the rows so that they run from
 * south to north and drops repeated columns. For a query, find converts the position to a cell
 * with fractions, and then bilinear combines the 4 corners or naturalSpline 6 x 6 nodes, fetched
 * through node. Queries change no state, so threads can share the grid.
 */
#include "rq/Geoid.h"
#include <gdal.h>
#include <proj.h>
#include <array>
#include <cmath>
#include "os/gdalDrivers.h"

inline namespace tessarin {

namespace {

// The second derivatives of a natural spline through six equidistant values are fixed combinations of the values; here those at the two
// central nodes. The inner matrix has 4 on its diagonal and 1 next to it; the derivatives at the ends are 0.
struct SplineCurvature {
    std::array<double, 6> left{}, right{};
    SplineCurvature() {
        for (int value = 0; value < 6; ++value) {
            std::array<double, 4> side{}, diagonal{};
            // Feeding in unit values gives the weight of each value in turn. For value 2 the right
            // side is 6, -12, 6, 0.
            for (int i = 0; i < 4; ++i) side[i] = 6.0 * ((value == i) - 2 * (value == i + 1) + (value == i + 2));
            diagonal[0] = 4;
            for (int i = 1; i < 4; ++i) {
                // Elimination from the top, for neighbours that are 1: the diagonal becomes 4,
                // 3.75, 3.733 and so on. The loop further down substitutes backwards.
                diagonal[i] = 4 - 1 / diagonal[i - 1];
                side[i] -= side[i - 1] / diagonal[i - 1];
            }
            std::array<double, 4> solution{};
            solution[3] = side[3] / diagonal[3];
            for (int i = 2; i >= 0; --i) solution[i] = (side[i] - solution[i + 1]) / diagonal[i];
            // solution leaves out the two end nodes, so its indexes 1 and 2 are the nodes 2 and 3.
            left[value] = solution[1];
            right[value] = solution[2];
        }
    }
    std::array<double, 6> weights(double t) const {  // between the nodes 2 and 3
        // At t = 0 both a and b are 0 and node 2 alone counts, so the curve passes through the
        // nodes. At t = 0.5 both are (0.125 - 0.5) / 6 = -0.0625.
        const double s = 1 - t, a = (s * s * s - s) / 6, b = (t * t * t - t) / 6;
        std::array<double, 6> result{};
        for (int i = 0; i < 6; ++i) result[i] = a * left[i] + b * right[i];
        result[2] += s;
        result[3] += t;
        return result;
    }
};

}

const Geoid* Geoid::egm96() {
    // The search runs once, and a null result is kept as well: a grid installed later is not
    // noticed until the process restarts.
    static const Geoid* const shared = []() -> const Geoid* {
        for (const char* name : {"us_nga_egm96_15.tif", "egm96_15.gtx"}) {
            const PJ_GRID_INFO info = proj_grid_info(name);
            auto* geoid = new Geoid;
            if (info.filename[0] && geoid->read(info.filename)) return geoid;
            delete geoid;
        }
        return nullptr;
    }();
    return shared;
}

bool Geoid::read(const char* path) {
    RegisterGdalDrivers();
    const GDALDatasetH file = GDALOpen(path, GA_ReadOnly);
    if (!file) return false;
    double transform[6]{};
    const int width = GDALGetRasterXSize(file), height = GDALGetRasterYSize(file);
    std::vector<float> northFirst(size_t(width) * size_t(height));
    const bool read = GDALGetGeoTransform(file, transform) == CE_None
                      && GDALRasterIO(GDALGetRasterBand(file, 1), GF_Read, 0, 0, width, height, northFirst.data(), width, height,
                                      GDT_Float32, 0, 0)
                             == CE_None;
    GDALClose(file);
    step = transform[1];
    const int nodeCount = step > 0 ? int(std::lround(360 / step)) : 0;
    // A step of 0.25 degrees needs 1440 columns and 721 rows. Further columns repeat the first
    // ones and are ignored; the spline needs at least 6.
    if (!read || nodeCount < 6 || width < nodeCount || height != nodeCount / 2 + 1) return false;  // nodes on both poles
    // The transform gives the outer edge of the first pixel, but the node lies at its centre: an
    // edge at -180.125 with step 0.25 gives -180.
    west = transform[0] + step / 2;
    rows = height;
    columns = nodeCount;
    heights.resize(size_t(rows) * size_t(columns));
    for (int row = 0; row < rows; ++row)
        for (int column = 0; column < columns; ++column)
            heights[size_t(row) * columns + column] = northFirst[size_t(rows - 1 - row) * width + column];
    return true;
}

bool Geoid::find(double longitude, double latitude, Cell& cell) const {
    // Written as a negation so that a NaN latitude is rejected, too.
    if (!(std::abs(latitude) <= 90) || !std::isfinite(longitude)) return false;
    const double y = (latitude + 90) / step;
    double x = (std::remainder(longitude, 360) - west) / step;
    // Brings x into the grid: longitude 369.7 becomes 9.7, and with west -180 and step 0.25 x is
    // 758.8, hence column 758 and right 0.8.
    x -= std::floor(x / columns) * columns;
    // The north pole has no row above it, so it belongs to the last cell with up = 1. The limit on
    // the column covers an x that rounding lifted to columns.
    cell.row = std::min(int(y), rows - 2);
    cell.column = std::min(int(x), columns - 1);
    cell.up = y - cell.row;
    cell.right = x - cell.column;
    return true;
}

double Geoid::node(int row, int column) const {
    if (row < 0 || row >= rows) {
        // Beyond a pole the grid continues on the opposite meridian: row -1 is row 1, and with 721
        // rows row 721 is 719, half a turn away.
        row = row < 0 ? -row : 2 * (rows - 1) - row;
        column += columns / 2;
    }
    column = (column + columns) % columns;
    return heights[size_t(row) * columns + column];
}

double Geoid::bilinear(double longitude, double latitude) const {
    Cell cell;
    if (!find(longitude, latitude, cell)) return NAN;
    const float* const south = &heights[size_t(cell.row) * columns];
    const float* const north = south + columns;
    const int next = cell.column + 1 < columns ? cell.column + 1 : 0;
    const double below = south[cell.column] + (double(south[next]) - south[cell.column]) * cell.right;
    const double above = north[cell.column] + (double(north[next]) - north[cell.column]) * cell.right;
    return below + (above - below) * cell.up;
}

double Geoid::naturalSpline(double longitude, double latitude) const {
    static const SplineCurvature curvature;
    Cell cell;
    if (!find(longitude, latitude, cell)) return NAN;
    const auto across = curvature.weights(cell.right), along = curvature.weights(cell.up);
    double height = 0;
    for (int row = 0; row < 6; ++row) {
        double line = 0;
        // Starting 2 nodes to the south-west puts the cell's own corners at the indexes 2 and 3,
        // between which the weights apply.
        for (int column = 0; column < 6; ++column) line += across[column] * node(cell.row + row - 2, cell.column + column - 2);
        height += along[row] * line;
    }
    return height;
}

}
