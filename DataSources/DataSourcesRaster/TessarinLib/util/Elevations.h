// Heights of a raster at points and over areas.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API double UndefinedElevation();  // -9999
TESSARIN_API bool IsUndefinedElevation(double elevation);
TESSARIN_API HRESULT GetZ(IRaster* raster, IPoint* point, bool clamp, double* elevation);
TESSARIN_API HRESULT ComputeAverageZ(IUnknown* heights, IGeometry* area, double* average, double* minimum, double* maximum);

}
