// The stages of terrain flattening, in the order of a run, and what each takes and leaves. All work on one tile of an image.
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

// Values row by row: grid[row][column]. An empty grid stands for a quantity that was not asked for.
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

// What a pixel shows. Where classes meet in a pixel the geometry decides.
enum MaskClass : int8_t { NoGeometry, Foreshortened, NotDistorted, Shadow, Layover, LayoverAndShadow };
// What is known of a node of the densified heights; flags add up.
enum NodeFlag : int8_t { ShadowNode = 1, LayoverNode = 2, FacingNode = 4, ComputedNode = 8 };
// Below this share of a pixel's own area there is nothing to divide by.
constexpr double areaThreshold = 0.0002;
// No ground lies 15 km above or below the sea: such values stand for missing ones, declared or not.
constexpr bool isHeight(double metres) { return metres >= -15000 && metres <= 15000; }

// What all stages read and none changes, so that threads may share it.
struct Scene {
    const RSD* rsd = nullptr;  // has an orbit and a terrain model
    const IResampler* resampler = nullptr;  // of heights
    double demNoData = NAN, demMinHeight = NAN, demMaxHeight = NAN;
    double outputNoData = NAN;
    double pixelArea = NAN, pixelAreaInverse = NAN;  // square metres
    double baseOverlap = 0.1;
    bool gamma0Requested = false, sigma0Requested = false;
};

// The part of the image that is worked on.
struct TileWindow {
    int32_t firstRow = 0, firstColumn = 0, rows = 0, columns = 0;
};

// How far beyond a tile the ground is read, as shares of its rows and columns. Throws std::invalid_argument for NaN.
struct OverlapPercentage {
    OverlapPercentage(double above, double below, double left, double right) : below(below), left(left), right(right), above(above) {
        if (std::isnan(above + below + left + right)) throw std::invalid_argument("Invalid input argument(s).");
    }

    double below, left, right, above;
};

// What the simulation of a tile leaves, each of the tile's size. Areas are square metres and begin at 0, angles are degrees and
// begin at NaN, as does the ratio. What is empty is not wanted, but for illuminatedArea, which is always there.
struct TileGeometry {
    Grid<double> illuminatedArea;  // across the line of sight: for gamma nought
    Grid<double> sigma0Area;       // of the surface itself
    Grid<int8_t> layoverShadowMask;  // a MaskClass, beginning with NoGeometry
    Grid<double> localIncidenceAngleGrid, referenceIncidenceAngleGrid, foreshorteningRatioGrid, terrainSlopeGrid, lookAngleGrid;
};

// Where the image shows a point on the ground, as a line and a sample with their fractions; both NaN after a false.
TESSARIN_API bool GetPixelPosition(const Scene& scene, double height, double latitude, double longitude, double& azimuthIndex,
                                   double& rangeIndex);
// Finds a terrain point that the image shows within two pixels of the given line and sample, and returns its exact position. False and NaN
// if none is found.
TESSARIN_API bool GetTruePixelPosition(const Scene& scene, const TiePointGeocoding* geocoding, double line, double sample,
                                       double& azimuthIndex, double& rangeIndex);

// Degrees, of an image on the map; NaN without measurements. False for images in radar geometry and for bands that differ.
TESSARIN_API bool ComputeMeasurementRasterCellSize_geoRaster(const Scene& scene, double& cellHeight, double& cellWidth);

// How far relief can move the ground into a tile or out of it; nothing when that can't be told.
TESSARIN_API std::optional<OverlapPercentage> ComputeTileOverlapPercentage(const Scene& scene, const TileWindow& window);

// What the terrain of a tile shows to the radar, for images that lie on the ellipsoid, on the terrain, and in radar geometry. Where no
// heights reach, areas and angles are the output's NoData value. False, or an exception, when a tile can't be simulated; false when the
// operation is cancelled.
TESSARIN_API bool IntegrateDEMellipse(const Scene& scene, const TileWindow& window, const OverlapPercentage& margins,
                                      TileGeometry& geometry);
TESSARIN_API bool IntegrateDEMortho(const Scene& scene, const TileWindow& window, const OverlapPercentage& margins, TileGeometry& geometry);
TESSARIN_API bool IntegrateDEMinterp(const Scene& scene, const TileWindow& window, const OverlapPercentage& margins,
                                     TileGeometry& geometry);
// In radar geometry too, but each piece of ground goes to the four pixels around its corner. Quicker to follow, and rough where the ground
// is known less densely than the image. Adds to grids that hold zeros and sets no NoData.
TESSARIN_API bool IntegrateDEM(const Scene& scene, const TileWindow& window, const OverlapPercentage& margins, TileGeometry& geometry);
}

}
