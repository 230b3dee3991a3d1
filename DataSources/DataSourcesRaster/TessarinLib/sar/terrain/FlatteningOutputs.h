// From the simulation of a tile to the pixels of the products. All fill some rows of a tile, from `firstRow` on. They answer false, and
// write nothing, when sizes don't fit. What has no value becomes the output's NoData value. The reference angles serve where the product
// has no grid of incidence angles.
#pragma once
#include <span>
#include "sar/terrain/FlatteningStages.h"

inline namespace tessarin {

namespace TerrainFlattening {

// Backscatter divided by the area that the terrain shows, as a share of a pixel's own.
template<typename Value>
bool OutputNormalizedImage(const Scene& scene, const Grid<double>& area, const Grid<double>& referenceIncidenceAngleGrid,
                           const TileWindow& window, int32_t firstRow, std::span<const Value> source, std::span<float> target);
// The same for a block that may begin before the image; the grids hold only the part inside. Null when they don't fit.
std::unique_ptr<double[]> OutputNormalizedImage(const Scene& scene, const float* pixels, const Grid<double>& area,
                                                const Grid<double>& referenceIncidenceAngleGrid, const TileWindow& window);
// That share itself. Where it is next to nothing the pixel stays as it is.
bool OutputSimulatedArea(const Scene& scene, const Grid<double>& area, const Grid<double>& referenceIncidenceAngleGrid,
                         const TileWindow& window, int32_t firstRow, std::span<float> target);
bool OutputDiagnostic(const Scene& scene, const Grid<double>& values, int32_t firstRow, std::span<float> target);
bool OutputShadowMask(const Grid<int8_t>& layoverShadowMask, int32_t firstRow, std::span<float> target);

}

}
