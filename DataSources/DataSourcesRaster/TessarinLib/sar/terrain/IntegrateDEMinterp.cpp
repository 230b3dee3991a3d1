/*
 * Computes the terrain geometry of one tile of an image in radar coordinates. The tile is first
 * widened by its margins, and the heights of the ground below it are read and turned into an
 * oversampled mesh. The placement callback gives the mesh nodes their image positions, layover and
 * shadow are then extended over the finished nodes, and only after that are the cells spread over
 * the pixels of the original tile.
 */
#include <algorithm>
#include <numbers>
#include "sar/supportdata/rsd.h"
#include "sar/terrain/TerrainNodes.h"

inline namespace tessarin {

namespace TerrainFlattening {

namespace {

// The factor by which heights are oversampled: the coarser they are than the image, the larger it is.
int32_t oversampling(const Scene& scene, double spacing) {
    double height = scene.rsd->GetAverageHeight();
    if (!std::isfinite(height)) height = (scene.demMinHeight + scene.demMaxHeight) / 2;
    if (!std::isfinite(height)) height = 0;
    // Both steps are compared in metres: a height spacing of 1/3600 degree is about 30.9 m, which
    // with range pixels of 5 m gives a ratio of 6.2, a root of 2.5 and a factor of 2. A NaN ratio
    // fails the comparison below and gives 1.
    const double ratio = (height + 6378137) * spacing * std::numbers::pi / 180 / scene.rsd->GetRangePixelSpacing();
    return ratio > 1 ? int32_t(std::min(std::round(std::sqrt(ratio)), 100.0)) : 1;
}

}

// The tile with its surroundings: a ridge outside may cast its shadow into it.
TileWindow widened(const TileWindow& tile, const OverlapPercentage& margins, const RSD& rsd) {
    const auto edges = [](int32_t first, int32_t count, double marginBefore, double marginAfter, int64_t size) {
        // With first 100, count 50 and both margins 0.25, the range runs from 88 to 162, so the
        // count becomes 74. The image borders cut it off.
        const double start = std::max(0.0, first - std::trunc(count * marginBefore));
        const double end = std::min(double(size), first + count + std::trunc(count * marginAfter));
        return std::pair(int32_t(start), int32_t(end - start));
    };
    const auto [firstRow, rows] = edges(tile.firstRow, tile.rows, margins.above, margins.below, rsd.GetNumberOfLines());
    const auto [firstColumn, columns] = edges(tile.firstColumn, tile.columns, margins.left, margins.right, rsd.GetNumberOfSamples());
    return {firstRow, firstColumn, rows, columns};
}

bool IntegrateDEMinterp(const Scene& scene, const TileWindow& window, const OverlapPercentage& margins, TileGeometry& geometry) {
    if (window.rows < 2 || window.columns < 2 || !scene.rsd || !scene.rsd->GetTerrainModel() ||
        scene.rsd->GetInputDataCoordinate() != SARSysCnst::CoordinateRadar)
        return false;
    const TileWindow widenedWindow = widened(window, margins, *scene.rsd);
    const HeightGrid heights = readHeights(scene, groundOf(scene, widenedWindow, window.firstRow));
    if (heights.heights.empty()) {
        setToNoData(scene, geometry);
        return true;
    }
    constexpr double columnMargin = 64;  // next to the image, where cells at its edge may begin
    const ImageLocator locator(*scene.rsd, columnMargin, window.firstRow);
    const int32_t factor = oversampling(scene, heights.columnStep);
    // In metres, with degrees measured along the equator and the larger of the two steps.
    const double cellLength = 2 * 6378137.0 * std::numbers::pi / 180 * std::max(heights.rowStep, heights.columnStep) / factor;
    const double cellLines = cellLength / scene.rsd->GetAzimuthPixelSpacing() + 2;
    const double cellColumns = cellLength / scene.rsd->GetRangePixelSpacing() + 2;
    const auto placement = [&](const PosVector& ground, ImageLocator::Position& position, double& line, double& column) {
        const bool found = locator.find(ground, position);
        line = position.line + 0.5;  // pixel centres have integer coordinates in the locator, pixel corners in the nodes
        column = position.column + 0.5;
        // Without a position no distance can be derived, so the search goes on with the next node.
        if (std::isnan(line)) return int64_t(1);
        const int64_t distance = nodesToSkip(widenedWindow, line, column, cellLines, cellColumns);
        return found ? distance : std::max(distance, int64_t(1));
    };
    NodeGrid nodes;
    // The order matters: cells are distributed by the flags that the two stages before have set,
    // and a failed stage ends the chain with false.
    return computeNodes(makeMesh(heights, factor), placement, scene.rsd->GetSlantRangeToFirstPixel(), nodes) &&
           extendLayoverAndShadowGeometry(nodes) &&
           distributeCells(nodes, window, [&](int32_t firstRow, int32_t rows, const Grid<PixelSum>& sums) {
               for (int32_t row = 0; row < rows; ++row) finishPixels(scene, sums[row], firstRow + row, false, geometry);
           });
}

}

}
