// The stages of terrain flattening in their order, with their inputs and outputs. All work on one tile of an image.
#pragma once
#include <cmath>
#include <optional>
#include <stdexcept>
#include <vector>
#include "frame/api.h"
#include "platform.h"
#include "sar/foundation/IResampler.h"
#include "sar/foundation/ResamplingRaster.h"

inline namespace tessarin {

class RSD;
class TiePointGeocoding;

namespace TerrainFlattening {

// Values row by row: grid[row][column]. An empty grid stands for a quantity that was not requested.
template<typename Value> class Grid {
public:
    Grid() = default;
    Grid(int64_t rows, int64_t columns, Value value) : rowCount(rows), columnCount(columns), values(size_t(rows * columns), value) {}

    bool empty() const { return values.empty(); }
    int64_t rows() const { return rowCount; }
    int64_t columns() const { return columnCount; }
    Value* operator[](int64_t row) { return values.data() + row * columnCount; }
    const Value* operator[](int64_t row) const { return values.data() + row * columnCount; }
    void fill(Value value) { values.assign(values.size(), value); }
    void reset(int64_t newRows, int64_t newColumns, Value value) {  // keeps its memory
        rowCount = newRows, columnCount = newColumns;
        values.assign(size_t(newRows * newColumns), value);
    }
    auto begin() { return values.begin(); }
    auto end() { return values.end(); }
    auto begin() const { return values.begin(); }
    auto end() const { return values.end(); }

private:
    int64_t rowCount = 0, columnCount = 0;
    std::vector<Value> values;
};

// Geometric distortion of a pixel. If several classes meet in a pixel, shadow and layover take precedence, then its slopes decide. A pixel
// with too small an area is in shadow. In IntegrateDEM, the lowest class applies instead.
enum MaskClass : int8_t { NoGeometry, Foreshortened, NotDistorted, Shadow, Layover, LayoverAndShadow };
// Flags of a node of the oversampled heights; they can be combined.
enum NodeFlag : int8_t { ShadowNode = 1, LayoverNode = 2, FacingNode = 4, ComputedNode = 8 };
// Terrain areas below this share of a pixel's own area are too small to divide by.
constexpr double areaThreshold = 0.0002;
// Heights of more than 15 km above or below sea level are missing values, whether declared as NoData or not.
constexpr bool isHeight(double metres) { return metres >= -15000 && metres <= 15000; }

// Input of all stages. The stages only read it, so threads may share it.
struct Scene {
    const RSD* rsd = nullptr;  // has an orbit and a terrain model
    const IResampler* resampler = nullptr;  // for heights; not used by the stages
    double demNoData = NAN, demMinHeight = NAN, demMaxHeight = NAN;
    double outputNoData = NAN;
    double pixelArea = NAN, pixelAreaInverse = NAN;  // square metres
    double baseOverlap = 0.1;
    bool gamma0Requested = false, sigma0Requested = false;
};

// The part of the image that is processed.
struct TileWindow {
    int32_t firstRow = 0, firstColumn = 0, rows = 0, columns = 0;
};

// Margins around a tile in which terrain is read, too, as shares of its rows and columns. Throws std::invalid_argument for NaN.
struct OverlapPercentage {
    OverlapPercentage(double above, double below, double left, double right) : below(below), left(left), right(right), above(above) {
        if (std::isnan(above + below + left + right)) throw std::invalid_argument("Invalid input argument(s).");
    }

    double below, left, right, above;
};

// Results of the simulation of a tile, each of the tile's size. Areas are in square metres and initially 0; angles are in degrees and, like
// the ratio, initially NaN. Empty grids are not computed; illuminatedArea is never empty.
struct TileGeometry {
    Grid<double> illuminatedArea;  // perpendicular to the line of sight: for gamma nought
    Grid<double> sigma0Area;       // of the surface itself
    Grid<int8_t> layoverShadowMask;  // a MaskClass, initially NoGeometry
    Grid<double> localIncidenceAngleGrid, referenceIncidenceAngleGrid, foreshorteningRatioGrid, terrainSlopeGrid, lookAngleGrid;
};

// Computes the fractional line and sample of a ground point; both are NaN if it returns false.
TESSARIN_API bool GetPixelPosition(const Scene& scene, double height, double latitude, double longitude, double& azimuthIndex,
                                   double& rangeIndex);
// Finds a terrain point that the image shows within two pixels of the given line and sample, and returns its exact position. False and NaN
// if none is found.
TESSARIN_API bool GetTruePixelPosition(const Scene& scene, const TiePointGeocoding* geocoding, double line, double sample,
                                       double& azimuthIndex, double& rangeIndex);

// Degrees, for images in map coordinates; NaN without rasters. False for radar geometry, and if the georeferencing of bands differs.
TESSARIN_API bool ComputeMeasurementRasterCellSize_geoRaster(const Scene& scene, double& cellHeight, double& cellWidth);

// Margins across which relief can displace ground into a tile or out of it; empty if they cannot be determined.
TESSARIN_API std::optional<OverlapPercentage> ComputeTileOverlapPercentage(const Scene& scene, const TileWindow& window);

// Simulate how a radar sees the terrain of a tile, for images projected onto the ellipsoid, terrain-corrected images, and images in radar
// geometry. Where there are no heights, areas and angles are the output's NoData value. False, or an exception, if a tile can't be
// simulated; false if the operation is cancelled.
TESSARIN_API bool IntegrateDEMellipse(const Scene& scene, const TileWindow& window, const OverlapPercentage& margins,
                                      TileGeometry& geometry);
TESSARIN_API bool IntegrateDEMortho(const Scene& scene, const TileWindow& window, const OverlapPercentage& margins, TileGeometry& geometry);
TESSARIN_API bool IntegrateDEMinterp(const Scene& scene, const TileWindow& window, const OverlapPercentage& margins,
                                     TileGeometry& geometry);
// Like IntegrateDEMinterp, but distributes each facet to the four pixels around its corner: simpler, and coarse where heights are less
// dense than pixels. Adds to grids that must contain zeros, and sets no NoData.
TESSARIN_API bool IntegrateDEM(const Scene& scene, const TileWindow& window, const OverlapPercentage& margins, TileGeometry& geometry);
}

}
