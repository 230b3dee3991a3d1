// The sensor model, coordinate transform and adjustment inside a tree of transforms. S_FALSE: the tree holds none.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// firstItemOnly: of each chain only the first transform is looked at.
TESSARIN_API HRESULT GetSensorXform(IGeodataXform* xform, int16_t firstItemOnly, IGeodataXform** sensor);
TESSARIN_API HRESULT GetSensorXform(IGeodataXform* xform, IGeodataXform** sensor);
TESSARIN_API HRESULT GetCoordinateXform(IGeodataXform* xform, IGeodataXform** coordinate);  // the last one
TESSARIN_API HRESULT GetSensorAdjustment(IGeodataXform* xform, IGeodataXform** adjustment);  // stands before a rational polynomial model
// The settings of heights. `to` may be a transform or a raster; without a sensor model on both sides nothing happens, and it is S_OK.
TESSARIN_API HRESULT CopySensorXformProperties(IGeodataXform* from, IUnknown* to);
TESSARIN_API bool ContainFrameImages(IMosaicDataset* mosaic);  // whether its first image is a photograph

}
