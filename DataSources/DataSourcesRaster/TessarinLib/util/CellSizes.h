// Raster dimensions that follow a cell size, and snapping to cells.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API HRESULT SetRasterCellsizeAndDimensions(IRaster* raster, double cellSize, int32_t rows, int32_t columns, IEnvelope** extent);
TESSARIN_API HRESULT AdjustRasterDimensionsAndExtent(IRaster* raster, double cellSize, int32_t* rows, int32_t* columns, IEnvelope** extent);
TESSARIN_API HRESULT RoundCellSize(IPnt* cellSize);

namespace RasterUtil {

TESSARIN_API HRESULT SnapToCellSize(IPoint* point, double cellX, double cellY, IPoint* origin);
TESSARIN_API HRESULT SnapToCellSize(IEnvelope* extent, double cellX, double cellY, IPoint* origin);
TESSARIN_API HRESULT ComputeCellSize(IRaster* x, IRaster* y, const double& noData, double& cellX, double& cellY, IEnvelope* extent);

}

}
