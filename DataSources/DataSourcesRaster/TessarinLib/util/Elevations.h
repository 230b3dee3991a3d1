// Heights of a raster at points and over areas.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API double UndefinedElevation();  // -9999
TESSARIN_API bool IsUndefinedElevation(double elevation);
// S_OK and -9999 where there is no height. clamp: points outside the raster get the height at its edge.
TESSARIN_API HRESULT GetZ(IRaster* raster, IPoint* point, bool clamp, double* elevation);
// heights: a raster, a dataset or its name, or a sensor model with an elevation model. For areas of less than two cells, a height already
// in *average is kept, unless it is 0 or -9999. For an area without heights, those around it are used; S_FALSE if there are none.
TESSARIN_API HRESULT ComputeAverageZ(IUnknown* heights, IGeometry* area, double* average, double* minimum, double* maximum);

}
