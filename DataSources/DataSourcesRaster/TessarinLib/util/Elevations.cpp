/*
 * Reads heights from a raster, interpolated at a point or averaged over an area. ComputeAverageZ
 * turns its input into a raster, projects the area into the raster's reference and picks a way:
 * GetZ for areas of less than two cells, averageOver for areas in several pieces, and statistics
 * of a resampled raster for the rest. averageOver calls ComputeAverageZ again for each piece. The
 * raster object is reconfigured while it is read, so its pixel type, size and extent are state
 * shared by these functions.
 */
#include "util/Elevations.h"
#include <cmath>
#include <vector>
#include "util/RasterPropertyHelper.h"

inline namespace tessarin {

namespace {

constexpr double undefined = -9999;

// Tries a raster as it is, then the elevation model of a sensor, then a dataset or a name that
// opens to one. For get_DEM and Open the pointer they fill decides, not their return value.
HRESULT findRaster(IUnknown* heights, ComPtr<IRaster>& raster) {
    if ((raster = query<IRaster>(heights))) return S_OK;
    if (const auto sensor = query<ISensorXform>(heights)) {
        sensor->get_DEM(&raster);
        return raster ? S_OK : E_INVALIDARG;
    }
    ComPtr<IUnknown> object = heights;
    if (const auto name = query<IName>(heights); name && !query<IRasterDataset2>(heights)) {
        object.reset();
        name->Open(&object);
    }
    const auto dataset = query<IRasterDataset2>(object);
    if (!dataset) return E_INVALIDARG;
    RETURN_IF_FAILED(dataset->CreateFullRaster(&raster));
    return raster ? S_OK : E_INVALIDARG;
}

bool isKnown(double average) { return !IsUndefinedElevation(average) && average != 0; }

HRESULT statisticsOf(IRaster* raster, double* average, double* minimum, double* maximum) {  // S_FALSE: no valid cell
    const auto calculator = createObject<IRasterStatsCalculator>(CLSID_StatsCalculator);
    const auto result = createObject<IStatsHistogram>(CLSID_StatsHistogram);
    if (!calculator || !result) return E_FAIL;
    RETURN_IF_FAILED(calculator->Compute(raster, 0, result.get()));
    VARIANT_BOOL hasStatistics = VARIANT_FALSE;
    // S_FALSE has to stay apart from errors, as ComputeAverageZ answers it by widening the area
    // and trying again.
    if (FAILED(result->get_HasStatistics(&hasStatistics)) || !hasStatistics) return S_FALSE;
    result->get_Mean(average);
    if (minimum) result->get_Minimum(minimum);
    if (maximum) result->get_Maximum(maximum);
    return S_OK;
}

double fullTurnOf(ISpatialReference* reference) {  // the range of longitudes of a geographic reference, in its unit; 0 for projected ones
    WKSEnvelope world;
    const auto longitudes = query<IGeographicHorizon>(reference);
    return longitudes && SUCCEEDED(longitudes->QueryHorizon(&world)) ? world.xmax - world.xmin : 0;
}

// Positions of an area on a grid, whose longitudes may start at another value. There are several if the area crosses the edge of the grid,
// or of a map of the world.
std::vector<WKSEnvelope> positionsOn(const WKSEnvelope& grid, IEnvelope* area, const WKSEnvelope& box, ISpatialReference* reference) {
    std::vector<WKSEnvelope> positions;
    if (const double fullTurn = fullTurnOf(reference)) {
        if (box.xmin >= grid.xmin && box.xmax <= grid.xmax) return {box};
        // Keeps the shifted copies that overlap the grid by more than a shared edge. On a grid
        // from 0 to 360, an area from -10 to 10 counts twice: unshifted for 0 to 10, and shifted
        // by 360 for 350 to 360.
        for (const double shift : {0.0, -fullTurn, fullTurn, -2 * fullTurn, 2 * fullTurn})
            if (std::min(box.xmax + shift, grid.xmax) > std::max(box.xmin + shift, grid.xmin))
                positions.push_back({box.xmin + shift, box.ymin, box.xmax + shift, box.ymax});
        return positions;
    }
    WKSEnvelope world;
    const auto map = query<IProjectedHorizon>(reference);
    // An area across the edge of a world map gets a box about as wide as the map, though it covers
    // only strips at its ends. From 99 % of that width on, the outline is projected in parts;
    // narrower boxes are taken as they are.
    if (!map || FAILED(map->QueryHorizon(&world)) || box.xmax - box.xmin < 0.99 * (world.xmax - world.xmin)) return {box};
    ComPtr<IGeometryCollection> parts;
    int32_t count = 0;
    if (SUCCEEDED(area->ProjectOutline(0, 20, reference, norvTransformForward, nullptr, &parts)) && parts) parts->get_GeometryCount(&count);
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IGeometry> part;
        ComPtr<IEnvelope> extent;
        WKSEnvelope position;
        parts->get_Geometry(i, &part);
        if (!part || FAILED(part->get_Envelope(&extent)) || FAILED(extent->QueryWKSEnvelope(&position))) continue;
        if (std::min(position.xmax, grid.xmax) > std::max(position.xmin, grid.xmin)) positions.push_back(position);
    }
    return positions;
}

// Weights the mean of each piece by its width within the grid: means of 100 and 200 over widths of
// 10 and 30 give (1000 + 6000) / 40 = 175. Pieces without heights are left out of both sums.
HRESULT averageOver(const std::vector<WKSEnvelope>& positions, const WKSEnvelope& grid, IRaster* raster, ISpatialReference* reference,
                    double* average, double* minimum, double* maximum) {
    double sum = 0, width = 0, lowest = INFINITY, highest = -INFINITY;
    for (const WKSEnvelope& position : positions) {
        const double left = std::max(position.xmin, grid.xmin), right = std::min(position.xmax, grid.xmax);
        // mean must start at 0, because ComputeAverageZ would keep another known height found
        // there instead of sampling a small piece.
        double mean = 0, low = undefined, high = undefined;
        const auto part = makeEnvelope(left, position.ymin, right, position.ymax, reference);
        const HRESULT status = ComputeAverageZ(raster, query<IGeometry>(part).get(), &mean, &low, &high);
        RETURN_IF_FAILED(status);
        if (status != S_OK || IsUndefinedElevation(mean)) continue;
        sum += mean * (right - left);
        width += right - left;
        lowest = std::min(lowest, IsUndefinedElevation(low) ? mean : low);
        highest = std::max(highest, IsUndefinedElevation(high) ? mean : high);
    }
    if (!(width > 0)) return S_FALSE;
    *average = sum / width;
    if (minimum) *minimum = lowest;
    if (maximum) *maximum = highest;
    return S_OK;
}

}

double UndefinedElevation() { return undefined; }
// Written as a negation so that NaN, which fails the comparison, counts as undefined too, like
// values below -9999.
bool IsUndefinedElevation(double elevation) { return !(elevation > undefined); }

HRESULT GetZ(IRaster* raster, IPoint* point, bool clamp, double* elevation) {
    RETURN_IF_FAILED(answer(undefined, elevation));
    const auto grid = query<IRasterProps>(raster);
    if (!grid || !point) return E_INVALIDARG;
    ComPtr<ISpatialReference> reference;
    ComPtr<IPoint> gridPoint;
    RETURN_IF_FAILED(grid->get_SpatialReference(&reference));
    if (FAILED(CloneAs(point, &gridPoint)) || !gridPoint || gridPoint->Project(reference.get()) != S_OK) return E_INVALIDARG;

    const RasterPropertyHelper savedType(grid.get(), saveRasterPixelType);
    RETURN_IF_FAILED(grid->put_PixelType(rstPixelF32));
    int32_t width = 0, height = 0;
    ComPtr<IEnvelope> extent;
    WKSEnvelope box;
    double x = 0, y = 0;
    RETURN_IF_FAILED(grid->get_Width(&width));
    RETURN_IF_FAILED(grid->get_Height(&height));
    RETURN_IF_FAILED(grid->get_Extent(&extent));
    RETURN_IF_FAILED(extent->QueryWKSEnvelope(&box));
    RETURN_IF_FAILED(gridPoint->QueryCoords(&x, &y));
    const double fullTurn = fullTurnOf(reference.get());
    // Moves a longitude outside the grid by whole turns: on a grid from 0 to 360, x = -10 gives
    // floor(-10 / 360) = -1 and becomes 350. If the grid ends before the new value, x stays and
    // counts as outside.
    if (fullTurn && !(x >= box.xmin && x < box.xmax)) {
        const double shiftedX = x - std::floor((x - box.xmin) / fullTurn) * fullTurn;
        if (shiftedX <= box.xmax) x = shiftedX;
    }
    double column = (x - box.xmin) / ((box.xmax - box.xmin) / width), row = (box.ymax - y) / ((box.ymax - box.ymin) / height);
    if (fullTurn && box.xmax - box.xmin > fullTurn * 0.999999) column = std::max(column, 0.5);  // a grid round the world has no edge
    if (clamp) {  // onto the centres of the outer cells
        column = std::min(std::max(column, 0.5), width - 0.5);
        row = std::min(std::max(row, 0.5), height - 0.5);
    }
    if (!(row >= 0 && row < height && column >= 0 && column < width)) return S_OK;

    // Cell centres lie at halves, so these are the four cells whose centres surround the point.
    // Column 3.7 gives left = 3 and right = 0.2, a fifth of the way from the centre of cell 3 to
    // that of cell 4.
    const int32_t left = int32_t(std::floor(column - 0.5)), top = int32_t(std::floor(row - 0.5));
    const double right = column - 0.5 - left, down = row - 0.5 - top;
    const auto size = createObject<IPnt>(CLSID_Pnt), corner = createObject<IPnt>(CLSID_Pnt);
    if (!size || !corner) return E_FAIL;
    size->PutCoords(2, 2);
    corner->PutCoords(left, top);
    ComPtr<IPixelBlock> block;
    RETURN_IF_FAILED(raster->CreatePixelBlock(size.get(), &block));
    RETURN_IF_FAILED(raster->Read(corner.get(), block.get()));
    const PixelPlane plane = planeOf(block.get(), 0);
    if (!plane || plane.type != rstPixelF32) return E_FAIL;
    const float* const z = plane.as<float>();
    // One bit per cell, from the highest down: after the shift, 8 is the upper left cell and 15
    // means all four. With a gap among the other three, the upper left value is returned without
    // interpolation.
    const uint8_t valid = plane.mask ? plane.mask[0] >> 4 : 15;
    if (!(valid & 8)) return S_OK;
    *elevation = z[0];
    if (valid != 15) return S_OK;
    const double upper = z[0] + (double(z[1]) - z[0]) * right, lower = z[2] + (double(z[3]) - z[2]) * right;
    *elevation = upper + (lower - upper) * down;
    return S_OK;
}

// *average is also an input, so callers have to initialise it. Only points and envelopes are
// served: for other geometries extent and sample both stay null, which ends in E_FAIL.
HRESULT ComputeAverageZ(IUnknown* heights, IGeometry* area, double* average, double* minimum, double* maximum) {
    if (!heights || !area) return E_INVALIDARG;
    if (!average) return E_POINTER;
    if (minimum) *minimum = undefined;
    if (maximum) *maximum = undefined;
    ComPtr<IRaster> raster;
    RETURN_IF_FAILED(findRaster(heights, raster));
    const auto grid = query<IRasterProps>(raster);
    if (!grid) return E_INVALIDARG;

    ComPtr<ISpatialReference> reference;
    ComPtr<IGeometry> gridArea;
    RETURN_IF_FAILED(grid->get_SpatialReference(&reference));
    RETURN_IF_FAILED(CloneAs(area, &gridArea));
    RETURN_IF_FAILED(gridArea->Project(reference.get()));
    ComPtr<IEnvelope> extent = query<IEnvelope>(gridArea);
    ComPtr<IPoint> sample = query<IPoint>(gridArea);
    WKSEnvelope box{0, 0, 0, 0};
    if (extent) RETURN_IF_FAILED(extent->QueryWKSEnvelope(&box));
    if (extent) {
        ComPtr<IEnvelope> gridExtent;
        WKSEnvelope gridBox;
        RETURN_IF_FAILED(grid->get_Extent(&gridExtent));
        RETURN_IF_FAILED(gridExtent->QueryWKSEnvelope(&gridBox));
        const std::vector<WKSEnvelope> positions = positionsOn(gridBox, query<IEnvelope>(area).get(), box, reference.get());
        if (positions.size() > 1) return averageOver(positions, gridBox, raster.get(), reference.get(), average, minimum, maximum);
        if (!positions.empty()) box = positions[0];
        RETURN_IF_FAILED(extent->PutCoords(box.xmin, box.ymin, box.xmax, box.ymax));
    }
    ComPtr<IPnt> cell;
    double cellWidth = 0, cellHeight = 0;
    RETURN_IF_FAILED(grid->MeanCellSize(&cell));
    RETURN_IF_FAILED(cell->QueryCoords(&cellWidth, &cellHeight));
    double columns = std::trunc((box.xmax - box.xmin) / cellWidth + 0.5), rows = std::trunc((box.ymax - box.ymin) / cellHeight + 0.5);
    if (!std::isfinite(columns + rows)) return E_FAIL;

    const auto returnAverage = [&] {
        if (minimum) *minimum = *average;
        if (maximum) *maximum = *average;
        return S_OK;
    };
    if (columns < 2 && rows < 2) {
        if (extent) RETURN_IF_FAILED(extent->get_LowerLeft(&sample));
        if (!sample) return E_FAIL;
        if (!isKnown(*average)) RETURN_IF_FAILED(GetZ(raster.get(), sample.get(), true, average));
        // Minimum and maximum are filled only if the area rounds to at least one cell each way;
        // for a point they stay -9999.
        if (!IsUndefinedElevation(*average)) return columns > 0 && rows > 0 ? returnAverage() : S_OK;
        if (!extent) {
            double x = 0, y = 0;
            RETURN_IF_FAILED(sample->QueryCoords(&x, &y));
            extent = makeEnvelope(x, y, x, y, reference.get());
            if (!extent) return E_FAIL;
        }
        RETURN_IF_FAILED(extent->Expand(16 * cellWidth, 16 * cellHeight, VARIANT_FALSE));
        columns = rows = 32;
    } else if (columns * rows > 250000) {
        // Brings the longer side to 500 cells: 2000 by 1000 cells are read as 500 by 250. The
        // limit of 1 is for narrow strips such as 100000 by 10, where rows would become 0.
        const double shrink = std::max(columns, rows) / 500;
        columns = std::max(std::trunc(columns / shrink), 1.0);
        rows = std::max(std::trunc(rows / shrink), 1.0);
    }

    // Comes after the GetZ call above, which needs the raster at its own resolution, and before
    // the first change. If heights is itself a raster, the loop reconfigures that very object.
    const RasterPropertyHelper savedProperties(grid.get(), saveRasterAll);
    for (int attempt = 0; attempt < 12; ++attempt) {
        RETURN_IF_FAILED(grid->put_Width(saturated<int32_t>(std::max(columns, 1.0))));
        RETURN_IF_FAILED(grid->put_Height(saturated<int32_t>(std::max(rows, 1.0))));
        RETURN_IF_FAILED(grid->put_Extent(extent.get()));
        // sample is set only for points and small areas. GetZ uses the width, height and extent
        // just put, so it now interpolates between the coarser cells of the widened area.
        if (attempt > 0 && sample) {
            double height = undefined;
            RETURN_IF_FAILED(GetZ(raster.get(), sample.get(), true, &height));
            if (!IsUndefinedElevation(height)) {
                *average = height;
                return returnAverage();
            }
        }
        if (const HRESULT status = statisticsOf(raster.get(), average, minimum, maximum); status != S_FALSE) return status;
        // Columns and rows stay the same while the area grows, so a further attempt reads no more
        // cells than the one before.
        RETURN_IF_FAILED(extent->Expand(2, 2, VARIANT_TRUE));
    }
    // *average holds no result in this case; callers have to check for S_FALSE.
    return S_FALSE;
}

}
