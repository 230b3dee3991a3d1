// Raster dimensions that follow a cell size or the stored pixels, and snapping to cells.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Gives the raster so many square cells, from its lower left corner on. extent gets a copy of the new one, and may be null.
TESSARIN_API HRESULT SetRasterCellsizeAndDimensions(IRaster* raster, double cellSize, int32_t rows, int32_t columns, IEnvelope** extent);
// The same with as many cells as its extent holds; rows and columns tell how many.
TESSARIN_API HRESULT AdjustRasterDimensionsAndExtent(IRaster* raster, double cellSize, int32_t* rows, int32_t* columns, IEnvelope** extent);
TESSARIN_API HRESULT RoundCellSize(IPnt* cellSize);  // to eight decimals; below 1 to eight digits behind the first one of the width

// Makes the raster, created over the band or its dataset, show every stored pixel once. On the map a turned image repeats some and loses
// others, and square cells count oblong ones more than once.
TESSARIN_API HRESULT ShowStoredPixels(IRasterBand* band, IRaster* raster);

namespace RasterUtil {

// A point moves to the upper left corner of its cell, an extent grows to whole cells. origin: a corner of the grid; null: (0, 0).
TESSARIN_API HRESULT SnapToCellSize(IPoint* point, double cellX, double cellY, IPoint* origin);
TESSARIN_API HRESULT SnapToCellSize(IEnvelope* extent, double cellX, double cellY, IPoint* origin);
// Of a grid that two rasters describe: one holds the x of each cell, the other the y. The extent is not used.
TESSARIN_API HRESULT ComputeCellSize(IRaster* x, IRaster* y, const double& noData, double& cellX, double& cellY, IEnvelope* extent);

}

}
