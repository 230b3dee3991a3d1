#include "sar/terrain/FlatteningOutputs.h"
#include <algorithm>
#include "sar/supportdata/rsd.h"
#include "sar/terrain/TiePointGrid.h"

inline namespace tessarin {

namespace TerrainFlattening {
namespace {

// The area of a pixel as a share of its own size. Pixels of detected images lie on the ground, those of others in the line of sight.
class NormalizedArea {
public:
    NormalizedArea(const Scene& scene, const Grid<double>& area, const Grid<double>& angles, int32_t firstRow, int32_t firstColumn)
        : scene(scene), area(area), angles(angles), firstRow(firstRow), firstColumn(firstColumn), detected(!scene.rsd->IsSLC()) {
        if (scene.rsd->GetInputDataCoordinate() == SARSysCnst::CoordinateRadar) tiePoints = scene.rsd->GetTiePointGridIncidenceAngle();
    }

    bool IsUsable(int64_t rows, int64_t columns) const {
        return rows >= 1 && columns >= 1 && firstRow >= 0 && firstColumn >= 0 && area.rows() == rows && area.columns() == columns &&
               (tiePoints || (angles.rows() == rows && angles.columns() == columns));
    }
    // Row and column count from those of the grids. NaN where nothing is known.
    double Raw(int64_t row, int64_t column) const {
        const double value = area[row][column];
        return value == scene.outputNoData ? NAN : value * scene.pixelAreaInverse;
    }
    double Project(double share, int64_t row, int64_t column) const {
        if (!detected) return share;
        const double angle = tiePoints ? tiePoints->GetPixelValue(size_t(firstRow + row), size_t(firstColumn + column))
                                       : angles[row][column];
        return share / std::sin(angle * 0.017453292519943295);
    }

private:
    const Scene& scene;
    const Grid<double>&area, &angles;
    int32_t firstRow, firstColumn;
    bool detected;
    const TiePointGrid* tiePoints = nullptr;
};

bool fits(const ImageTile& tile, int64_t rows, int64_t columns) {
    return int64_t(tile.GetTileHeight()) == rows && int64_t(tile.GetTileWidth()) == columns;
}

template<typename Value> void normalize(const Scene& scene, const NormalizedArea& area, const TileWindow& window, const Value* source,
                                        Value noData, float* target) {
    for (int32_t row = 0; row < window.rows; ++row)
        for (int32_t column = 0; column < window.columns; ++column, ++source, ++target) {
            *target = float(scene.outputNoData);
            if (std::isnan(*source) || *source == noData) continue;
            const double raw = area.Raw(row, column);
            if (std::isnan(raw) || raw < areaThreshold) continue;
            const double share = area.Project(raw, row, column);
            if (share > areaThreshold) *target = float(double(*source) / share);
        }
}

}

bool OutputNormalizedImage(const Scene& scene, const Grid<double>& area, const Grid<double>& referenceIncidenceAngleGrid,
                           const TileWindow& window, const ImageTile& source, ImageTile& target) {
    const NormalizedArea shares(scene, area, referenceIncidenceAngleGrid, window.firstRow, window.firstColumn);
    float* to = target.GetPixelArrayFloatingPoint32Data();
    if (!to || !shares.IsUsable(window.rows, window.columns) || !fits(source, window.rows, window.columns) ||
        !target.IsIdenticalTileGeometry(source))
        return false;
    const auto& noData = scene.rsd->GetNoData();
    if (const float* from = source.GetPixelArrayFloatingPoint32Data()) {
        normalize(scene, shares, window, from, noData.GetNoDataFloat(nullptr), to);
    } else if (const double* wide = source.GetPixelArrayFloatingPoint64Data()) {
        normalize(scene, shares, window, wide, noData.GetNoDataDouble(nullptr), to);
    } else {
        return false;
    }
    return true;
}

std::unique_ptr<double[]> OutputNormalizedImage(const Scene& scene, const float* pixels, const Grid<double>& area,
                                                const Grid<double>& referenceIncidenceAngleGrid, const TileWindow& window) {
    const int32_t skippedRows = std::max(-window.firstRow, 0), skippedColumns = std::max(-window.firstColumn, 0);
    const NormalizedArea shares(scene, area, referenceIncidenceAngleGrid, std::max(window.firstRow, 0), std::max(window.firstColumn, 0));
    if (!pixels || !shares.IsUsable(window.rows - skippedRows, window.columns - skippedColumns)) return nullptr;

    const size_t count = size_t(window.rows) * size_t(window.columns);
    auto result = std::make_unique_for_overwrite<double[]>(count);
    std::fill_n(result.get(), count, scene.outputNoData);
    for (int32_t row = skippedRows; row < window.rows; ++row)
        for (int32_t column = skippedColumns; column < window.columns; ++column) {
            const int32_t gridRow = row - skippedRows, gridColumn = column - skippedColumns;
            const size_t pixel = size_t(row) * size_t(window.columns) + size_t(column);
            const double share = shares.Project(shares.Raw(gridRow, gridColumn), gridRow, gridColumn);
            if (share > areaThreshold && !std::isnan(pixels[pixel])) result[pixel] = double(pixels[pixel]) / share;
        }
    return result;
}

bool OutputSimulatedArea(const Scene& scene, const Grid<double>& area, const Grid<double>& referenceIncidenceAngleGrid,
                         const TileWindow& window, ImageTile& target) {
    const NormalizedArea shares(scene, area, referenceIncidenceAngleGrid, window.firstRow, window.firstColumn);
    float* to = target.GetPixelArrayFloatingPoint32Data();
    if (!to || !shares.IsUsable(window.rows, window.columns) || !fits(target, window.rows, window.columns)) return false;
    for (int32_t row = 0; row < window.rows; ++row)
        for (int32_t column = 0; column < window.columns; ++column, ++to) {
            const double raw = shares.Raw(row, column), share = shares.Project(raw, row, column);
            if (std::isnan(raw)) *to = float(scene.outputNoData);
            else if (share > areaThreshold) *to = float(share);
        }
    return true;
}

bool OutputDiagnostic(const Scene& scene, const Grid<double>& values, ImageTile& target) {
    float* to = target.GetPixelArrayFloatingPoint32Data();
    if (!to || values.empty() || !fits(target, values.rows(), values.columns())) return false;
    std::transform(values.begin(), values.end(), to, [&](double value) { return float(std::isnan(value) ? scene.outputNoData : value); });
    return true;
}

bool OutputShadowMask(const Grid<int8_t>& layoverShadowMask, ImageTile& target) {
    float* to = target.GetPixelArrayFloatingPoint32Data();
    if (!to || layoverShadowMask.empty() || !fits(target, layoverShadowMask.rows(), layoverShadowMask.columns())) return false;
    std::copy(layoverShadowMask.begin(), layoverShadowMask.end(), to);
    return true;
}

}

}
