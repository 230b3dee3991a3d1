// Raster dimensions that follow a cell size or the stored pixels, and snapping to cells.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Gives the raster rows × columns square cells and keeps its lower left corner. extent receives a copy of the new extent and may be null.
TESSARIN_API HRESULT SetRasterCellsizeAndDimensions(IRaster* raster, double cellSize, int32_t rows, int32_t columns, IEnvelope** extent);
// Computes rows and columns from the raster's extent, returns them, and calls SetRasterCellsizeAndDimensions.
TESSARIN_API HRESULT AdjustRasterDimensionsAndExtent(IRaster* raster, double cellSize, int32_t* rows, int32_t* columns, IEnvelope** extent);
TESSARIN_API HRESULT RoundCellSize(IPnt* cellSize);  // to 8 decimals, or more if the width is below 1: it keeps 9 significant digits

// Makes the raster, created from the band or its dataset, show every stored pixel exactly once. In map coordinates, a rotated image would
// repeat some pixels and omit others, and square cells would repeat oblong ones.
TESSARIN_API HRESULT ShowStoredPixels(IRasterBand* band, IRaster* raster);

namespace RasterUtil {

// A point is moved to the upper left corner of its cell, an extent enlarged to whole cells. origin: a corner of the grid; null: (0, 0).
TESSARIN_API HRESULT SnapToCellSize(IPoint* point, double cellX, double cellY, IPoint* origin);
TESSARIN_API HRESULT SnapToCellSize(IEnvelope* extent, double cellX, double cellY, IPoint* origin);
// The cell size of a grid given by two rasters: one contains the x of each cell, the other the y. The extent is not used.
TESSARIN_API HRESULT ComputeCellSize(IRaster* x, IRaster* y, const double& noData, double& cellX, double& cellY, IEnvelope* extent);

}

}
