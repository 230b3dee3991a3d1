// Converts cell sizes to another spatial reference, in place.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Between two projected or two geographic systems, ProjectCellSize converts only the units. ProjectCellSize2 with norvCellSizeByArea or
// norvCellSizeByCentrePoint also includes the local scale. Between a projected and a geographic system, the scale is that of the extent, or
// of the equator if the extent is null. S_FALSE, with the cell size unchanged, if no scale can be derived from the extent.
TESSARIN_API HRESULT ProjectCellSize(double& cellX, double& cellY, ISpatialReference* from, ISpatialReference* to, IEnvelope* extent);
TESSARIN_API HRESULT ProjectCellSize(IEnvelope* extent, ISpatialReference* to, double& cellX, double& cellY);
// norvCellSizeByCoordinateSystem: the same as ProjectCellSize.
TESSARIN_API HRESULT ProjectCellSize2(norvRasterCellSizeProjectionEnum method, IEnvelope* extent, ISpatialReference* to, double& cellX,
                                      double& cellY);
}
