// Converts the simulation of a tile to pixels of the products. The functions fill some rows of a tile, starting at `firstRow`. They return
// false, and write nothing, if sizes don't match. Missing values become the output's NoData value. referenceIncidenceAngleGrid is used only
// for images in map coordinates, and for products without a grid of incidence angles.
#pragma once
#include <span>
#include "sar/terrain/FlatteningStages.h"

inline namespace tessarin {

namespace TerrainFlattening {

// Backscatter divided by the area of the terrain in a pixel, relative to the area of the pixel itself.
template<typename Value>
bool OutputNormalizedImage(const Scene& scene, const Grid<double>& area, const Grid<double>& referenceIncidenceAngleGrid,
                           const TileWindow& window, int32_t firstRow, std::span<const Value> source, std::span<float> target);
// Like the first function, for a block that may begin before the image; the grids contain only the part inside. Null if sizes don't match.
std::unique_ptr<double[]> OutputNormalizedImage(const Scene& scene, const float* pixels, const Grid<double>& area,
                                                const Grid<double>& referenceIncidenceAngleGrid, const TileWindow& window);
// The relative area of the terrain itself. Pixels where it is almost 0 stay unchanged.
bool OutputSimulatedArea(const Scene& scene, const Grid<double>& area, const Grid<double>& referenceIncidenceAngleGrid,
                         const TileWindow& window, int32_t firstRow, std::span<float> target);
bool OutputDiagnostic(const Scene& scene, const Grid<double>& values, int32_t firstRow, std::span<float> target);
bool OutputShadowMask(const Grid<int8_t>& layoverShadowMask, int32_t firstRow, std::span<float> target);

}

}
