// Cell sizes in another spatial reference. They change in place.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Between two maps, and between two systems in degrees, only the units count, wherever the extent lies: ProjectCellSize2 with
// norvCellSizeByArea looks at the place. Between a map and degrees the extent counts, or the equator where it is null. S_FALSE: the extent
// tells no size, and the old one stays.
TESSARIN_API HRESULT ProjectCellSize(double& cellX, double& cellY, ISpatialReference* from, ISpatialReference* to, IEnvelope* extent);
TESSARIN_API HRESULT ProjectCellSize(IEnvelope* extent, ISpatialReference* to, double& cellX, double& cellY);
// norvCellSizeByCoordinateSystem does the same.
TESSARIN_API HRESULT ProjectCellSize2(norvRasterCellSizeProjectionEnum method, IEnvelope* extent, ISpatialReference* to, double& cellX,
                                      double& cellY);
}
