/*
 * Resizes rasters in place, snaps points and extents to cell boundaries, and derives the cell size
 * of a grid from rasters of coordinates. AdjustRasterDimensionsAndExtent just counts the cells and
 * leaves the change itself to SetRasterCellsizeAndDimensions. Both SnapToCellSize overloads round
 * through Grid, so points and extents land on the same lines for the same origin and cell size.
 * ComputeCellSize reads both rasters whole into Coordinates, then evaluates the differences
 * between neighbouring values with smallestStep or Steps. No state is kept between calls.
 */
#include "util/CellSizes.h"
#include <algorithm>
#include <cfloat>
#include <cmath>

inline namespace tessarin {

HRESULT SetRasterCellsizeAndDimensions(IRaster* raster, double cellSize, int32_t rows, int32_t columns, IEnvelope** extent) {
    const auto properties = query<IRasterProps>(raster);
    if (!properties) return E_INVALIDARG;
    ComPtr<IEnvelope> oldExtent, newExtent;
    RETURN_IF_FAILED(properties->get_Extent(&oldExtent));
    // Works on a clone, so that the envelope handed out by the raster is not edited. With xmin =
    // 1000, 200 columns and a cell size of 30, xmax becomes 7000.
    RETURN_IF_FAILED(CloneAs<IEnvelope>(oldExtent.get(), &newExtent));
    double xmin, ymin, xmax, ymax;
    newExtent->QueryCoords(&xmin, &ymin, &xmax, &ymax);
    newExtent->PutCoords(xmin, ymin, xmin + columns * cellSize, ymin + rows * cellSize);
    properties->put_Width(columns);
    properties->put_Height(rows);
    properties->put_Extent(newExtent.get());
    return extent ? CloneAs<IEnvelope>(newExtent.get(), extent) : S_OK;
}

HRESULT AdjustRasterDimensionsAndExtent(IRaster* raster, double cellSize, int32_t* rows, int32_t* columns, IEnvelope** extent) {
    const auto properties = query<IRasterProps>(raster);
    // Written as !(cellSize > 0) so that NaN is rejected too, before the divisions below.
    if (!properties || !(cellSize > 0)) return E_INVALIDARG;
    if (!rows || !columns) return E_POINTER;
    ComPtr<IEnvelope> rasterExtent;
    RETURN_IF_FAILED(properties->get_Extent(&rasterExtent));
    double width = 0, height = 0;
    rasterExtent->get_Width(&width);
    rasterExtent->get_Height(&height);
    *rows = saturated<int32_t>(height / cellSize + 0.5);
    *columns = saturated<int32_t>(width / cellSize + 0.5);
    return SetRasterCellsizeAndDimensions(raster, cellSize, *rows, *columns, extent);
}

// The power of ten is chosen from x and applied to y as well. For x = 0.0123456789012, scale
// reaches 100 and then 1e10, which gives 0.0123456789.
HRESULT RoundCellSize(IPnt* cellSize) {
    if (!cellSize) return E_INVALIDARG;
    double x = 0, y = 0, scale = 1.0;
    cellSize->QueryCoords(&x, &y);
    // A width of 0 would keep the loop below running forever.
    if (!(x > 0) || !(y > 0)) return E_FAIL;
    while (scale * x < 1.0) scale *= 10;  // until its first digit is before the decimal point
    scale *= 100000000.0;
    return cellSize->PutCoords(std::floor(scale * x + 0.5) / scale, std::floor(scale * y + 0.5) / scale);
}

HRESULT ShowStoredPixels(IRasterBand* band, IRaster* raster) {
    const auto bandProperties = query<IRasterProps>(band), rasterProperties = query<IRasterProps>(raster);
    int32_t width = 0, height = 0;
    ComPtr<IEnvelope> extent;
    if (!bandProperties || !rasterProperties) return E_INVALIDARG;
    RETURN_IF_FAILED(bandProperties->get_Width(&width));
    RETURN_IF_FAILED(bandProperties->get_Height(&height));
    RETURN_IF_FAILED(bandProperties->get_Extent(&extent));
    RETURN_IF_FAILED(rasterProperties->put_Width(width));
    RETURN_IF_FAILED(rasterProperties->put_Height(height));
    RETURN_IF_FAILED(rasterProperties->put_Extent(extent.get()));
    // A raster without IRasterPrivate still gets the band's size and extent, and the call
    // succeeds.
    const auto rasterPrivate = query<IRasterPrivate>(raster);
    return rasterPrivate ? rasterPrivate->RemoveGeodataXform() : S_OK;
}

namespace {

// Absorbs rounding errors: with cells of 10 and origin 0, 29.999999 counts as 30 instead of
// falling into the cell that starts at 20.
constexpr double tolerance = 0x1p-23;  // of a cell

// Grid lines through an origin, (0, 0) if it is null. x is rounded down and y up, towards the
// upper left corner: with cells of 10, the point (27, 27) becomes (20, 30).
struct Grid {
    double x = 0, y = 0, cellX, cellY;
    Grid(IPoint* origin, double cellX, double cellY) : cellX(cellX), cellY(cellY) { if (origin) origin->QueryCoords(&x, &y); }
    double left(double value) const { return std::floor((value - x) / cellX + tolerance) * cellX + x; }
    double top(double value) const { return std::ceil((value - y) / cellY - tolerance) * cellY + y; }
};

// Coordinates of a raster's cells, read as a whole.
struct Coordinates {
    int32_t width = 0, height = 0;
    // values and mask point into arrays obtained by reference from this block, so it must be held
    // as long as they are used.
    ComPtr<IPixelBlock3> block;
    const double* values = nullptr;
    const uint8_t* mask = nullptr;  // null: all cells are valid
    // The highest bit of a byte belongs to its first cell: k = 10 is tested in byte 1 after a
    // shift by 5.
    bool valid(int64_t k) const { return !mask || (mask[k / 8] >> (7 - k % 8) & 1); }

    // width must be set before the call, because it determines the size of the block.
    HRESULT read(IRaster* raster, int32_t rows) {
        const auto init = createObject<IPixelBlockInit>(CLSID_PixelBlock);
        const auto corner = createObject<IPnt>(CLSID_Pnt);
        if (!init || !corner) return E_FAIL;
        // The pixel type must stay a 64-bit float, since the data are accessed as doubles below.
        RETURN_IF_FAILED(init->Initialize(1, width, rows, rstPixelF64));
        block = query<IPixelBlock3>(init);
        RETURN_IF_FAILED(raster->Read(corner.get(), query<IPixelBlock>(init).get()));
        VARIANT pixels{}, bits{};
        block->get_PixelDataByRef(0, &pixels);
        block->get_MaskByRef(0, &bits);
        void* data = nullptr;
        if (SAFEARRAY* const array = Variant(pixels).Array()) SafeArrayAccessData(array, &data);
        values = static_cast<const double*>(data);
        data = nullptr;
        if (SAFEARRAY* const array = Variant(bits).Array()) SafeArrayAccessData(array, &data);
        mask = static_cast<const uint8_t*>(data);
        return values ? S_OK : E_FAIL;
    }
};

// Smallest nonzero difference between neighbours, or 0 if all values are equal. Needs n >= 2. For
// 0, 0, 10, 15 the step goes from 0 to 10 to 5.
double smallestStep(const double* v, int32_t n) {
    double step = std::abs(v[1] - v[0]);
    for (int32_t i = 1; i <= n - 2; ++i) {
        const double d = std::abs(v[i + 1] - v[i]);
        if (d > 0 && (step == 0 || step > d)) step = d;
    }
    return step;
}

// Collects the range of the steps and returns its centre, not the mean: steps of 10, 10.5 and 12
// give 11. Without an accepted step, maximum is still negative and the result is 0.
struct Steps {
    double noData, minimum = DBL_MAX, maximum = -DBL_MAX;
    // bothKinds: ignores pairs that contain noData or -9999; otherwise, only pairs that contain both
    void add(double a, double b, bool bothKinds) {
        const bool notGiven = a != noData && b != noData, notUsual = a != -9999.0 && b != -9999.0;
        const double d = std::abs(a - b);
        // Equal values are left out, since a step of 0 would pull minimum down to 0.
        if (!(bothKinds ? notGiven && notUsual : notGiven || notUsual) || !(d > 0)) return;
        minimum = std::min(minimum, d);
        maximum = std::max(maximum, d);
    }
    double middle() const { return maximum < 0 ? 0.0 : (maximum + minimum) * 0.5; }
};

}

namespace RasterUtil {

HRESULT SnapToCellSize(IPoint* point, double cellX, double cellY, IPoint* origin) {
    if (!point || !(cellX > 0) || !(cellY > 0)) return E_INVALIDARG;
    const Grid grid(origin, cellX, cellY);
    double x, y;
    point->QueryCoords(&x, &y);
    return point->PutCoords(grid.left(x), grid.top(y));
}

HRESULT SnapToCellSize(IEnvelope* extent, double cellX, double cellY, IPoint* origin) {
    if (!extent || !(cellX > 0) || !(cellY > 0)) return E_INVALIDARG;
    const Grid grid(origin, cellX, cellY);
    constexpr double growth = 0.99;  // a remainder below a hundredth of a cell is dropped
    double xmin, ymin, xmax, ymax;
    extent->QueryCoords(&xmin, &ymin, &xmax, &ymax);
    // The upper left corner is snapped first because whole cells are counted from it. With cells
    // of 10 and origin 0, an x range of 3 to 25 starts at 0, and trunc(2.5 + 0.99) = 3 cells end
    // it at 30.
    const double left = grid.left(xmin), top = grid.top(ymax);
    return extent->PutCoords(left, top - std::trunc((top - ymin) / cellY + growth) * cellY,
                             left + std::trunc((xmax - left) / cellX + growth) * cellX, top);
}

HRESULT ComputeCellSize(IRaster* xRaster, IRaster* yRaster, const double& noData, double& cellX, double& cellY, IEnvelope*) {
    const auto xProperties = query<IRasterProps>(xRaster), yProperties = query<IRasterProps>(yRaster);
    if (!xProperties || !yProperties) return E_INVALIDARG;
    Coordinates x, y;
    xProperties->get_Width(&x.width);
    xProperties->get_Height(&x.height);
    yProperties->get_Width(&y.width);
    yProperties->get_Height(&y.height);
    // Two single rows hold the coordinates of the columns and of the rows, so their widths may
    // differ. Otherwise both rasters describe the same cells and must match in size.
    const bool vectors = x.height == 1 && y.height == 1;
    if (!vectors && (x.width != y.width || x.height != y.height)) return E_FAIL;
    if (vectors && (x.width < 2 || y.width < 2)) return E_FAIL;
    RETURN_IF_FAILED(x.read(xRaster, x.height));
    RETURN_IF_FAILED(y.read(yRaster, x.height));
    if (vectors) {
        cellX = smallestStep(x.values, x.width);
        cellY = smallestStep(y.values, y.width);
        return S_OK;
    }
    // 64 bits, so that r * w cannot overflow in large rasters.
    const int64_t w = x.width, h = x.height;
    Steps xSteps{noData}, ySteps{noData};
    // The first row and column are sufficient.
    if (h > 1 && x.valid(0) && x.valid(w) && x.values[0] == x.values[w] && (h == 2 || x.values[w] == x.values[2 * w])) {
        // x is the same down the first column here, so the grid is taken as parallel to the axes:
        // the first row gives the steps of x, the first column those of y.
        for (int64_t i = 0; i + 1 < w; ++i) if (x.valid(i)) xSteps.add(x.values[i + 1], x.values[i], true);
        for (int64_t r = 0; r + 1 < h; ++r) if (y.valid(r * w)) ySteps.add(y.values[(r + 1) * w], y.values[r * w], true);
    } else
        for (int64_t r = 0; r < h; ++r)
            for (int64_t k = r * w; k + 1 < (r + 1) * w; ++k) {
                // Both coordinates are compared along the row here, and a pair counts only if x
                // and y are valid in both cells.
                if (!x.valid(k) || !x.valid(k + 1) || !y.valid(k) || !y.valid(k + 1)) continue;
                xSteps.add(x.values[k + 1], x.values[k], false);
                ySteps.add(y.values[k + 1], y.values[k], false);
            }
    // A cell size of 0 together with S_OK means that no usable step was found.
    cellX = xSteps.middle();
    cellY = ySteps.middle();
    return S_OK;
}

}

}
