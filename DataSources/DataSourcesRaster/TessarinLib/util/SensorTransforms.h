// The sensor model, coordinate transform and adjustment inside a tree of transforms. S_FALSE: the tree holds none.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API HRESULT GetSensorXform(IGeodataXform* xform, int16_t firstItemOnly, IGeodataXform** sensor);
TESSARIN_API HRESULT GetSensorXform(IGeodataXform* xform, IGeodataXform** sensor);
TESSARIN_API HRESULT GetCoordinateXform(IGeodataXform* xform, IGeodataXform** coordinate);
TESSARIN_API HRESULT GetSensorAdjustment(IGeodataXform* xform, IGeodataXform** adjustment);
TESSARIN_API HRESULT CopySensorXformProperties(IGeodataXform* from, IUnknown* to);
TESSARIN_API bool ContainFrameImages(IMosaicDataset* mosaic);

}
