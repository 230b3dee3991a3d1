// Ground heights: from the elevation model, point by point or from a grid that was read for an area, with geoid correction.
#include <algorithm>
#include <cmath>
#include "raster/BasicRasterHelpers.h"
#include "raster/BasicXform.h"
#include "util/util.h"

inline namespace tessarin {

using namespace rasterobject;

namespace {

constexpr double noElevation = -9999.0;
// This is 16,777,216 cells, or 64 MiB as 32-bit floats.
constexpr double largestGrid = 1 << 24;  // cells that are read at a time

bool isElevation(double z) { return z > noElevation; }  // false for NaN too

struct Cell {  // the last cell whose centre is at or before a position, and the distance from there in cells
    int32_t index;
    double fraction;
    // Centres lie at half units: position 9.0 gives index 8 and fraction 0.5, while 0.3 gives
    // index -1 and fraction 0.8. The fraction is computed from the index, so index has to stay the
    // first member.
    explicit Cell(double position) : index(saturated<int32_t>(std::floor(position - 0.5))), fraction(position - 0.5 - index) {}
};

// Blends along both rows first and then between them. It reads two values from each row even if a
// fraction is 0, so the right and lower neighbours must exist.
double interpolate(const float* upper, const float* lower, double x, double y) {
    const double top = upper[0] + (double(upper[1]) - upper[0]) * x, bottom = lower[0] + (double(lower[1]) - lower[0]) * x;
    return top + (bottom - top) * y;
}

ComPtr<ISpatialReference> referenceOf(IRasterProps* raster) {
    ComPtr<ISpatialReference> reference;
    raster->get_SpatialReference(&reference);
    return reference;
}

}

// A copy of an area in map space. If its spatial reference is missing, as in many calls, it gets that of the map.
HRESULT BasicXform::areaInMapSpace(IEnvelope* area, ComPtr<IEnvelope>& mapArea) {
    // Callers project or clip the result, which would change their own caller's envelope if this
    // were not a clone.
    RETURN_IF_FAILED(CloneAs(area, &mapArea));
    ComPtr<ISpatialReference> reference;
    if (mapArea) mapArea->get_SpatialReference(&reference);
    if (mapArea && !IsValidSpatialReference(reference.get()) && IsValidSpatialReference(spatialReference.get()))
        mapArea->putref_SpatialReference(spatialReference.get());
    return S_OK;
}

// Projecting the shared point replaces its coordinates and its reference, so both are set anew
// before each use.
void BasicXform::setPoint(double x, double y) {
    point->PutCoords(x, y);
    point->putref_SpatialReference(spatialReference.get());
}

HRESULT BasicXform::GetZ(double x, double y, double* z) { return GetZ(x, y, false, z); }
HRESULT BasicXform::GetNearestZ(double x, double y, double* z) { return GetZ(x, y, true, z); }
double BasicXform::get_Z() { return constantZ; }

// The height starts as the constant and is replaced by one from the prepared grid or, without a
// grid, from the model itself. Factor and offset come next and the geoid last: a model height of
// 15 with factor 2 and offset 10 becomes 40 before the geoid correction. A missing height is
// returned as S_FALSE without any of these steps.
HRESULT BasicXform::GetZ(double x, double y, bool search, double* z) {
    if (!z) return E_POINTER;
    *z = get_Z();
    const bool fromDEM = applyDEM && dem;
    if (fromDEM) {
        // The lookup leaves z alone where the model has a gap. Without this line the constant
        // would pass for a height of the model; with search, the constant is the accepted
        // fallback.
        if (!search) *z = noElevation;
        if (grid.values) *z = GetZ(x, y, search);
        else RETURN_IF_FAILED(lookUpElevation(x, y, search, z));
    }
    if (!isElevation(*z)) return S_FALSE;
    if (fromDEM) *z = *z * zFactor + zOffset;
    if (correctGeoid) *z = aboveEllipsoid(x, y, *z);
    return S_OK;
}

// Reads the elevation model itself. z is unchanged where the model has no height.
HRESULT BasicXform::lookUpElevation(double x, double y, bool search, double* z) {
    const auto properties = query<IRasterProps>(dem);
    if (!properties) return E_NOINTERFACE;
    setPoint(x, y);
    // If the point cannot be projected, x and y are used unchanged, as if they were coordinates of
    // the model.
    if (point->Project(referenceOf(properties.get()).get()) == S_OK) point->QueryCoords(&x, &y);

    // The pixel type is changed on the raster itself, so the helper has to note the old one before
    // the next line.
    const RasterPropertyHelper restore(dem.get(), saveRasterPixelType);
    // The values are read as float below, and the block's type is checked before that.
    properties->put_PixelType(rstPixelF32);
    int32_t columns = 0, rows = 0;
    ComPtr<IEnvelope> extent;
    properties->get_Width(&columns);
    properties->get_Height(&rows);
    if (FAILED(properties->get_Extent(&extent)) || !extent) return E_FAIL;
    const WKSEnvelope box = cornersOf(extent.get());
    // Positions are counted in cells from the top left corner, so rows grow to the south. In a
    // model from 95 to 115 with 20 columns and rows, (103.5, 105.5) gives column 8.5 and row 9.5,
    // the centre of cell (8, 9).
    double column = (x - box.xmin) / ((box.xmax - box.xmin) / columns), row = (box.ymax - y) / ((box.ymax - box.ymin) / rows);
    if (search) {
        // Between the outermost centres.
        const auto inside = [](double position, int32_t count) { return position > 0.5 ? std::min(position, count - 0.5) : 0.5; };
        // With 20 columns, -5 becomes 0.5 and 25 becomes 19.5. NaN fails the comparison and
        // becomes 0.5 as well.
        column = inside(column, columns);
        row = inside(row, rows);
    }
    // Written as a negation so that NaN is turned away too. S_OK with z unchanged tells the caller
    // that there is no height here.
    if (!(column >= 0 && column < columns && row >= 0 && row < rows)) return S_OK;

    const Cell left(column), top(row);
    ComPtr<IPnt> corner;
    ComPtr<IPixelBlock> block;
    RETURN_IF_FAILED(makePnt(2, 2, corner));
    RETURN_IF_FAILED(dem->CreatePixelBlock(corner.get(), &block));
    // The same object held the size of the block until now; from here it is the position of the
    // block's upper left cell.
    corner->PutCoords(left.index, top.index);
    RETURN_IF_FAILED(dem->Read(corner.get(), block.get()));
    const PixelPlane cells = planeOf(block.get(), 0);
    if (!cells || cells.type != rstPixelF32 || cells.count() < 4) return E_FAIL;
    const float* values = cells.as<float>();
    // The cells are numbered upper left, upper right, lower left, lower right. The upper left one
    // decides: if it is missing there is no height except by search, and if only others are
    // missing its value is taken without interpolation.
    if (!cells.isValid(0)) {
        if (search) *z = FindValidElevation(query<IRaster2>(dem).get(), left.index, top.index, columns, rows);
    } else if (cells.isValid(1) && cells.isValid(2) && cells.isValid(3)) {
        *z = interpolate(values, values + 2, left.fraction, top.fraction);
    } else {
        *z = values[0];
    }
    return S_OK;
}

// Works on the prepared grid in map coordinates. It interpolates between four valid cells, falls
// back to the cell that contains the position and, if that is missing too, searches the
// surroundings or gives up with noElevation.
double BasicXform::GetZ(double x, double y, bool search) {
    if (!grid.values) return noElevation;
    const double column = (x - grid.xmin) / grid.cellWidth, row = (grid.ymax - y) / grid.cellHeight;
    // One bit per cell, the highest bit first, and a set bit means valid: cell 10 is bit 0x20 of
    // byte 1. Without a mask every cell is valid.
    const auto isValid = [&](int64_t cell) { return !grid.mask || grid.mask[cell / 8] & 0x80 >> cell % 8; };
    const auto cellAt = [&](int32_t c, int32_t r) { return int64_t(r) * grid.columns + c; };
    const auto within = [](double position, int32_t count) { return std::clamp(saturated<int32_t>(position), 0, count - 1); };

    Cell left(column), top(row);
    // Keeps all four neighbours inside the grid. With 14 columns the largest column is 13.499,
    // whose index is 12 and whose right neighbour is 13, the last one; at 13.5 the neighbour would
    // be outside.
    const bool isInner = column >= 0.501 && row >= 0.501 && column <= grid.columns - 0.501 && row <= grid.rows - 0.501;
    if (isInner) {
        const int64_t upper = cellAt(left.index, top.index), lower = upper + grid.columns;
        if (isValid(upper) && isValid(upper + 1) && isValid(lower) && isValid(lower + 1))
            return interpolate(grid.values + upper, grid.values + lower, left.fraction, top.fraction);
    } else if (search) {
        // Outside the inner part an index can be -1 or beyond the last cell, so the search starts
        // from the nearest cell of the grid.
        left.index = within(column, grid.columns);
        top.index = within(row, grid.rows);
    } else {  // the elevation model may extend beyond the grid
        double z = noElevation;
        setPoint(x, y);
        return ::GetZ(dem.get(), point.get(), false, &z) == S_OK ? z : noElevation;
    }
    // This is the cell around the position, not the one whose centre precedes it: column 5.2 lies
    // in cell 5, while left.index is 4.
    const int64_t containingCell = cellAt(within(column, grid.columns), within(row, grid.rows));
    if (isValid(containingCell)) return grid.values[containingCell];
    return search ? FindValidElevation(nullptr, left.index, top.index, grid.columns, grid.rows) : noElevation;
}

// Samples the raster or, if that is null, the grid in eight directions at distances of 4, 8 and so
// on up to 80 cells. The first valid sample wins, beginning with north, so the result need not be
// the closest valid cell. From cell (5, 5) the first try is (5, 1). After at most 160 samples the
// constant is returned.
double BasicXform::FindValidElevation(IRaster2* raster, int32_t column, int32_t row, int32_t columns, int32_t rows) {
    if (!raster && !grid.values) return get_Z();
    constexpr int32_t directions[8][2] = {{0, -1}, {1, -1}, {1, 0}, {1, 1}, {0, 1}, {-1, 1}, {-1, 0}, {-1, -1}};
    for (int32_t distance = 4; distance <= 80; distance += 4)
        for (const auto& [dx, dy] : directions) {
            const int32_t c = column + dx * distance, r = row + dy * distance;
            // Near an edge some directions leave the raster, but the others may still find a
            // height.
            if (c < 0 || c >= columns || r < 0 || r >= rows) continue;
            if (raster) {
                Variant value;
                if (SUCCEEDED(raster->GetPixelValue(0, c, r, value.Out())) && value.IsNumeric()) return double(value);
            } else if (const int64_t cell = int64_t(r) * grid.columns + c; !grid.mask || grid.mask[cell / 8] & 0x80 >> cell % 8) {
                return grid.values[cell];
            }
        }
    return get_Z();
}

void BasicXform::InitGeoid() {
    // The lock covers the check and the setup together, so that callers arriving at the same time
    // do not load the transformation twice.
    const std::lock_guard guard(geoidLock);
    if (geoidTransformation || geoidMissing) return;
    // Set before the attempt, so that each early return below records the failure and later calls
    // do not try again. Only complete success clears it.
    geoidMissing = true;
    ComPtr<ISpatialReferenceFactory2> factory;
    ComPtr<IGeographicCoordinateSystem> wgs84;
    if (FAILED(HxCreateInstance(CLSID_SpatialReferenceEnvironment, factory))
        || FAILED(factory->CreateGeographicCoordinateSystem(4326, &wgs84)) || !wgs84)
        return;
    rq_object* const transformation = rq_factory_verttran(110007);  // EGM96
    if (transformation && rq_verttran_load_constants(transformation, 1)) {
        geoidTransformation = transformation;
        geoidSpatialReference = wgs84;
        geoidMissing = false;
    } else {
        rq_verttran_del(transformation);
    }
}

// Converts a height above the geoid to an ellipsoidal height; unchanged if the geoid height at this map position is unknown.
double BasicXform::aboveEllipsoid(double x, double y, double z) {
    if (!IsValidSpatialReference(spatialReference.get())) return z;
    InitGeoid();
    if (!geoidTransformation) return z;
    setPoint(x, y);
    double position[2], height = z;
    if (point->Project(geoidSpatialReference.get()) != S_OK || FAILED(point->QueryCoords(&position[0], &position[1]))) return z;
    // The height is converted in place, and NaN is discarded in favour of z. Called with a z of 0,
    // the result is the geoid height itself, which is how readGrid gets it.
    return rq_vert2_to_vert1(geoidTransformation, 1, position, &height) && !std::isnan(height) ? height : z;
}

// The prepared grid

HRESULT BasicXform::Finish() {
    const double geoidHeight = grid.geoidHeight;
    // Values and mask point into the pixel block, so all of them are dropped together. Only the
    // geoid height survives.
    grid = {};
    grid.geoidHeight = geoidHeight;
    return S_OK;
}

// Whether the area is inside the grid, at least `margin` cells from its edges, and the grid's cells are as fine as the requested ones.
bool BasicXform::isPreparedFor(double cellWidth, double cellHeight, const WKSEnvelope& area, double margin) const {
    // A negative margin lets the area reach beyond the grid. With a grid that starts at 98 and
    // cells of 1, a margin of 1.5 requires xmin to be at least 99.5, and -0.5 accepts it from
    // 97.5.
    const double dx = margin * grid.cellWidth, dy = margin * grid.cellHeight;
    // The cell sizes count only if both are positive. Cells of 1 serve requests for 1 or 2, but
    // not for 0.98, since 1 / 0.98 is above 1.01.
    return grid.values && area.xmin >= grid.xmin + dx && area.xmax <= grid.xmax - dx && area.ymin >= grid.ymin + dy
           && area.ymax <= grid.ymax - dy
           && (!(cellWidth > 0 && cellHeight > 0) || (grid.cellWidth / cellWidth < 1.01 && grid.cellHeight / cellHeight < 1.01));
}

HRESULT BasicXform::Prepared(int32_t, double cellWidth, double cellHeight, IEnvelope* area, VARIANT_BOOL* prepared) {
    if (!prepared) return E_POINTER;
    // More lenient than Prepare, which reads a new grid once the area comes within 1.5 cells of
    // the edge. Without an area, any grid will do.
    const bool isReady = !dem || (grid.values && (!area || isPreparedFor(cellWidth, cellHeight, cornersOf(area), -0.5)));
    *prepared = isReady ? VARIANT_TRUE : VARIANT_FALSE;
    return isReady ? S_OK : S_FALSE;
}

HRESULT BasicXform::Prepare(int32_t, double cellWidth, double cellHeight, IEnvelope* area) {
    if (!dem) return S_OK;
    if (!(cellWidth > 0 && cellHeight > 0)) RETURN_IF_FAILED(cellSizeOfDEM(area, cellWidth, cellHeight));
    // Must come before the pointers are cleared, since a grid that still fits is kept as it is.
    if (area && isPreparedFor(cellWidth, cellHeight, cornersOf(area), 1.5)) return S_OK;
    // The block itself is kept, because readGrid can fill it again if the size is the same.
    grid.values = nullptr;
    grid.mask = nullptr;
    if (!applyDEM) return S_OK;
    if (!area) return E_INVALIDARG;
    const HRESULT hr = readGrid(cellWidth, cellHeight, area);
    // A failure can come after the grid's bounds or block have changed, so nothing of it may
    // remain.
    if (FAILED(hr)) Finish();
    return hr;
}

// The cell size of the elevation model, converted to map units at the area.
HRESULT BasicXform::cellSizeOfDEM(IEnvelope* area, double& cellWidth, double& cellHeight) {
    const auto properties = query<IRasterProps>(dem);
    if (!properties) return E_NOINTERFACE;
    ComPtr<IPnt> size;
    RETURN_IF_FAILED(properties->MeanCellSize(&size));
    RETURN_IF_FAILED(size->QueryCoords(&cellWidth, &cellHeight));
    const auto reference = referenceOf(properties.get());
    // In the same reference the size already is in map units.
    if (IsSameSpatialReference(reference.get(), spatialReference.get())) return S_OK;
    ComPtr<IEnvelope> demArea;
    RETURN_IF_FAILED(areaInMapSpace(area, demArea));
    // The conversion depends on the place. If the area cannot be brought into the model's
    // reference, the whole model stands in for it.
    if (!demArea || demArea->Project(reference.get()) != S_OK) RETURN_IF_FAILED(properties->get_Extent(&demArea));
    ProjectCellSize2(norvCellSizeByCentrePoint, demArea.get(), spatialReference.get(), cellWidth, cellHeight);
    return S_OK;
}

HRESULT BasicXform::readGrid(double cellWidth, double cellHeight, IEnvelope* area) {
    const auto properties = query<IRasterProps>(dem);
    if (!properties) return E_NOINTERFACE;
    WKSEnvelope box = cornersOf(area);
    if (box.IsEmpty()) return E_INVALIDARG;
    // An area narrower than a cell is widened, and two more cells on each side serve adjacent areas.
    const auto widen = [](double& low, double& high, double cell) {
        // With cells of 1, an area from 100 to 110.4 becomes 98 to 112.4. One from 100 to 100.5 is
        // narrower than a cell and becomes 97.5 to 103.
        const double margin = (high - low < cell ? 0.5 : 0.0) * cell + 2 * cell;
        low -= margin;
        high += margin;
    };
    // The 5 stands for two cells of margin on each side and one for the widening of a narrow area.
    const double cells = ((box.xmax - box.xmin) / cellWidth + 5) * ((box.ymax - box.ymin) / cellHeight + 5);
    if (cells > largestGrid) {
        // Both sides grow by the square root, so four times too many cells means cells twice as
        // wide and high. The margins do not shrink in number, so the result can slightly exceed
        // largestGrid.
        cellWidth *= std::sqrt(cells / largestGrid);
        cellHeight *= std::sqrt(cells / largestGrid);
    }
    widen(box.xmin, box.xmax, cellWidth);
    widen(box.ymin, box.ymax, cellHeight);
    grid.cellWidth = cellWidth;
    grid.cellHeight = cellHeight;
    grid.xmin = box.xmin;
    grid.xmax = box.xmax;
    grid.ymin = box.ymin;
    grid.ymax = box.ymax;
    grid.geoidHeight = correctGeoid ? aboveEllipsoid((box.xmin + box.xmax) / 2, (box.ymin + box.ymax) / 2, 0.0) : 0.0;

    // Rounded to whole cells: 14.4 gives 14 columns. The extent set below is built from these
    // counts, so that the cells keep their exact size and start at the top left corner.
    const int32_t columns = saturated<int32_t>((box.xmax - box.xmin) / cellWidth + 0.5),
                  rows = saturated<int32_t>((box.ymax - box.ymin) / cellHeight + 0.5);
    // What follows changes the raster that others may hold too, so its state is saved first and
    // put back on return.
    const RasterPropertyHelper restore(dem.get(), saveRasterGrid);
    RETURN_IF_FAILED(properties->put_PixelType(rstPixelF32));
    // Comes before the extent, which is given in map coordinates.
    if (spatialReference) RETURN_IF_FAILED(properties->put_SpatialReference(spatialReference.get()));
    RETURN_IF_FAILED(properties->put_Width(columns));
    RETURN_IF_FAILED(properties->put_Height(rows));
    RETURN_IF_FAILED(properties->put_Extent(
        makeEnvelope(box.xmin, box.ymax - rows * cellHeight, box.xmin + columns * cellWidth, box.ymax, spatialReference.get()).get()));
    dem->put_ResampleMethod(rstResampleBilinear);

    ComPtr<IPnt> corner;
    RETURN_IF_FAILED(makePnt(columns, rows, corner));
    // Compares with the columns and rows of the previous grid, so those are updated only
    // afterwards.
    if (!grid.block || grid.columns != columns || grid.rows != rows) RETURN_IF_FAILED(dem->CreatePixelBlock(corner.get(), &grid.block));
    grid.columns = columns;
    grid.rows = rows;
    corner->PutCoords(0, 0);
    RETURN_IF_FAILED(dem->Read(corner.get(), grid.block.get()));
    const PixelPlane heights = planeOf(grid.block.get(), 0);
    // Cells are addressed as row * columns + column, which would hit the wrong ones if the plane
    // had another width.
    if (!heights || heights.type != rstPixelF32 || heights.width != columns || heights.height != rows) return E_FAIL;
    // Points into grid.block and is usable only while that block is kept.
    grid.values = heights.as<float>();
    grid.mask = heights.mask;
    return S_OK;
}

// The range of heights

HRESULT BasicXform::ComputeMinimumMaximumZ(IEnvelope* area, double cellWidth, double cellHeight) {
    // Reset first, so that an early return leaves no range of an earlier area behind.
    minimumZ = maximumZ = noElevation;
    if (!area) return E_INVALIDARG;
    const auto properties = query<IRasterProps>(dem);
    if (!properties) return S_FALSE;
    ComPtr<IEnvelope> part, extent;
    RETURN_IF_FAILED(areaInMapSpace(area, part));
    if (part->Project(referenceOf(properties.get()).get()) != S_OK) return S_FALSE;
    RETURN_IF_FAILED(properties->get_Extent(&extent));
    part->Intersect(extent.get());
    const WKSEnvelope box = cornersOf(part.get());
    if (box.IsEmpty()) return S_FALSE;

    const double width = box.xmax - box.xmin, height = box.ymax - box.ymin;
    ComPtr<IPnt> size;
    double demCellWidth = 0, demCellHeight = 0;
    RETURN_IF_FAILED(properties->MeanCellSize(&size));
    size->QueryCoords(&demCellWidth, &demCellHeight);
    if (!(cellWidth > 0 && cellHeight > 0)) {
        cellWidth = demCellWidth;
        cellHeight = demCellHeight;
        // Without a given cell size, large areas are only sampled: 1000 by 500 units with cells of
        // 1 are read with cells of 10, as 100 by 50.
        if (width / cellWidth > 100 || height / cellHeight > 100) cellWidth = cellHeight = std::max(width, height) / 100;
    }
    // The sizes may be in degrees, and the model in metres: 0.0001 would then be a tenth of a millimetre.
    const auto count = [](double length, double cell, double demCell) {
        // A length of 10 with cells of 0.000001 would need ten million samples and gets 1000. A
        // length of 5000 model cells may have up to 5000.
        return saturated<int32_t>(std::min(length / cell, std::max(1000.0, length / demCell)));
    };
    const int32_t columns = count(width, cellWidth, demCellWidth), rows = count(height, cellHeight, demCellHeight);
    if (columns < 1 || rows < 1) return S_FALSE;

    const RasterPropertyHelper restore(dem.get(), saveRasterGrid);
    RETURN_IF_FAILED(properties->put_Width(columns));
    RETURN_IF_FAILED(properties->put_Height(rows));
    RETURN_IF_FAILED(properties->put_Extent(part.get()));
    ComPtr<IRasterStatsCalculator> calculator;
    ComPtr<IStatsHistogram> statistics;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_StatsCalculator, calculator));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_StatsHistogram, statistics));
    RETURN_IF_FAILED(calculator->Compute(dem.get(), 0, statistics.get()));
    VARIANT_BOOL has = VARIANT_FALSE;
    // The range starts out empty, with the minimum above the maximum, so that missing statistics
    // fail the check below. NaN fails it too.
    double minimum = 0.0, maximum = -1.0, mean = 0.0;
    statistics->get_HasStatistics(&has);
    if (has) statistics->get_Minimum(&minimum), statistics->get_Maximum(&maximum), statistics->get_Mean(&mean);
    if (!(minimum <= maximum)) return S_FALSE;
    minimumZ = minimum;
    maximumZ = maximum;
    // A constant of 0 outside the range is replaced by the mean: heights from 200 to 299 make it
    // 249.5. If the range includes 0, it stays.
    if (constantZ == 0.0 && (minimum > 0.0 || maximum < 0.0)) constantZ = mean;
    return S_OK;
}

}
