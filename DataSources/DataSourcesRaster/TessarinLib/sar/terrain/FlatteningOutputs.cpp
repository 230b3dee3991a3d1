/*
 * Converts the simulated grids of a tile to product pixels, either by dividing backscatter by the
 * terrain's relative area or by copying a grid. NormalizedArea holds the shared rule for that
 * relative area: Raw scales the simulated area, and Project relates it to the ground for detected
 * images. Sizes are checked before anything is written, so a refused call leaves its target
 * untouched. Most functions take a strip of rows, while the overload returning an array handles a
 * whole block that may start outside the image.
 */
#include "sar/terrain/FlatteningOutputs.h"
#include <algorithm>
#include "sar/supportdata/rsd.h"
#include "sar/terrain/TiePointGrid.h"

inline namespace tessarin {

namespace TerrainFlattening {
namespace {

// The terrain area of a pixel relative to its own area, which is measured on the ground in detected images, otherwise in the line of sight.
class NormalizedArea {
public:
    // Keeps references, so the scene and both grids must outlive the object. The first row and
    // column place the grids in the image, which matters for the tie points, as these are
    // addressed by image position.
    NormalizedArea(const Scene& scene, const Grid<double>& area, const Grid<double>& angles, int32_t firstRow, int32_t firstColumn)
        : scene(scene), area(area), angles(angles), firstRow(firstRow), firstColumn(firstColumn), isDetected(!scene.rsd->IsSLC()) {
        if (scene.rsd->GetInputDataCoordinate() == SARSysCnst::CoordinateRadar) tiePoints = scene.rsd->GetTiePointGridIncidenceAngle();
    }

    // The angle grid may have any size, even none, if tie points supply the angles. Negative
    // positions are refused because Project converts them to size_t.
    bool IsUsable(int64_t rows, int64_t columns) const {
        return rows >= 1 && columns >= 1 && firstRow >= 0 && firstColumn >= 0 && area.rows() == rows && area.columns() == columns &&
               (tiePoints || (angles.rows() == rows && angles.columns() == columns));
    }
    // Rows and columns are those of the grids. NaN if unknown.
    double Raw(int64_t row, int64_t column) const {
        // An area equal to the output's NoData value is unknown, and NaN carries that through the
        // later arithmetic.
        const double value = area[row][column];
        return value == scene.outputNoData ? NAN : value * scene.pixelAreaInverse;
    }
    // At an incidence angle of 30 degrees the sine is 0.5, so a share of 0.5 becomes 1. A NaN
    // angle gives NaN, which fails the callers' threshold comparison.
    double Project(double share, int64_t row, int64_t column) const {
        if (!isDetected) return share;
        const double angle = tiePoints ? tiePoints->GetPixelValue(size_t(firstRow + row), size_t(firstColumn + column))
                                       : angles[row][column];
        return share / std::sin(angle * 0.017453292519943295);
    }

private:
    const Scene& scene;
    const Grid<double>&area, &angles;
    int32_t firstRow, firstColumn;
    bool isDetected;
    const TiePointGrid* tiePoints = nullptr;
};

// The pixels must make up whole rows that lie inside the grid. With 100 rows of 50 columns, 200
// pixels are 4 rows and fit from row 96, but not from row 97. The test for an empty grid comes
// first, since it prevents a division by zero columns.
template<typename Value> bool fits(const Grid<Value>& grid, int32_t firstRow, size_t pixels) {
    const auto columns = size_t(grid.columns());
    return !grid.empty() && firstRow >= 0 && pixels % columns == 0 && firstRow + int64_t(pixels / columns) <= grid.rows();
}

}

template<typename Value>
bool OutputNormalizedImage(const Scene& scene, const Grid<double>& area, const Grid<double>& referenceIncidenceAngleGrid,
                           const TileWindow& window, int32_t firstRow, std::span<const Value> source, std::span<float> target) {
    const NormalizedArea shares(scene, area, referenceIncidenceAngleGrid, window.firstRow, window.firstColumn);
    if (!shares.IsUsable(window.rows, window.columns) || !fits(area, firstRow, target.size()) || source.size() != target.size())
        return false;
    // Fetched in the type of the source, as a double that was rounded to float in the pixels would
    // not compare equal.
    const Value noData = std::is_same_v<Value, float> ? Value(scene.rsd->GetNoData().GetNoDataFloat(nullptr))
                                                      : Value(scene.rsd->GetNoData().GetNoDataDouble(nullptr));
    for (size_t pixel = 0, row = size_t(firstRow); pixel < target.size(); ++row)
        for (int64_t column = 0; column < window.columns; ++column, ++pixel) {
            // Set first, so that each `continue` and a failed comparison below leave NoData.
            target[pixel] = float(scene.outputNoData);
            if (std::isnan(source[pixel]) || source[pixel] == noData) continue;
            const double raw = shares.Raw(int64_t(row), column);
            // Tested before the projection too, because division by a small sine could lift a
            // negligible area above the threshold.
            if (std::isnan(raw) || raw < areaThreshold) continue;
            const double share = shares.Project(raw, int64_t(row), column);
            if (share > areaThreshold) target[pixel] = float(double(source[pixel]) / share);
        }
    return true;
}

// The header only declares the template, so other source files can link to just these two
// instances.
template bool OutputNormalizedImage(const Scene&, const Grid<double>&, const Grid<double>&, const TileWindow&, int32_t,
                                    std::span<const float>, std::span<float>);
template bool OutputNormalizedImage(const Scene&, const Grid<double>&, const Grid<double>&, const TileWindow&, int32_t,
                                    std::span<const double>, std::span<float>);

std::unique_ptr<double[]> OutputNormalizedImage(const Scene& scene, const float* pixels, const Grid<double>& area,
                                                const Grid<double>& referenceIncidenceAngleGrid, const TileWindow& window) {
    // A block starting at row -3 skips 3 rows: its row 3 belongs to row 0 of the grids. The result
    // still covers the whole block, with NoData in the skipped part.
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
            // An unknown area or angle arrives here as NaN and fails the comparison, so the pixel
            // keeps NoData.
            const double share = shares.Project(shares.Raw(gridRow, gridColumn), gridRow, gridColumn);
            if (share > areaThreshold && !std::isnan(pixels[pixel])) result[pixel] = double(pixels[pixel]) / share;
        }
    return result;
}

bool OutputSimulatedArea(const Scene& scene, const Grid<double>& area, const Grid<double>& referenceIncidenceAngleGrid,
                         const TileWindow& window, int32_t firstRow, std::span<float> target) {
    const NormalizedArea shares(scene, area, referenceIncidenceAngleGrid, window.firstRow, window.firstColumn);
    if (!shares.IsUsable(window.rows, window.columns) || !fits(area, firstRow, target.size())) return false;
    for (size_t pixel = 0, row = size_t(firstRow); pixel < target.size(); ++row)
        for (int64_t column = 0; column < window.columns; ++column, ++pixel) {
            const double raw = shares.Raw(int64_t(row), column), share = shares.Project(raw, int64_t(row), column);
            // A known area with a negligible share or an unknown angle takes neither branch and
            // keeps the caller's value. writeTile passes zeros.
            if (std::isnan(raw)) target[pixel] = float(scene.outputNoData);
            else if (share > areaThreshold) target[pixel] = float(share);
        }
    return true;
}

bool OutputDiagnostic(const Scene& scene, const Grid<double>& values, int32_t firstRow, std::span<float> target) {
    if (!fits(values, firstRow, target.size())) return false;
    // Reads several rows as one run, which relies on the grid storing its rows without gaps.
    std::transform(values[firstRow], values[firstRow] + target.size(), target.begin(),
                   [&](double value) { return float(std::isnan(value) ? scene.outputNoData : value); });
    return true;
}

bool OutputShadowMask(const Grid<int8_t>& layoverShadowMask, int32_t firstRow, std::span<float> target) {
    if (!fits(layoverShadowMask, firstRow, target.size())) return false;
    // The classes are converted to float as they are; no value is replaced by NoData.
    std::copy_n(layoverShadowMask[firstRow], target.size(), target.begin());
    return true;
}

}

}
