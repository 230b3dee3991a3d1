// Cell sizes in another spatial reference. They change in place.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// S_FALSE: the area tells no size, and the old one stays.
TESSARIN_API HRESULT ProjectCellSize(double& cellX, double& cellY, ISpatialReference* from, ISpatialReference* to, IEnvelope* extent);
TESSARIN_API HRESULT ProjectCellSize(IEnvelope* extent, ISpatialReference* to, double& cellX, double& cellY);
TESSARIN_API HRESULT ProjectCellSize2(norvRasterCellSizeProjectionEnum method, IEnvelope* extent, ISpatialReference* to, double& cellX,
                                      double& cellY);
}
