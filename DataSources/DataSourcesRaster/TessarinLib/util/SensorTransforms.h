// Finds the sensor model, coordinate transform and adjustment in a tree of transforms. S_FALSE if there is none.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// firstItemOnly: only the first transform of each chain is searched.
TESSARIN_API HRESULT GetSensorXform(IGeodataXform* xform, int16_t firstItemOnly, IGeodataXform** sensor);
TESSARIN_API HRESULT GetSensorXform(IGeodataXform* xform, IGeodataXform** sensor);
TESSARIN_API HRESULT GetCoordinateXform(IGeodataXform* xform, IGeodataXform** coordinate);  // the last one
TESSARIN_API HRESULT GetSensorAdjustment(IGeodataXform* xform, IGeodataXform** adjustment);  // the adjustment before an RPC model
// Copies the height settings. `to` may be a transform or a raster. Returns S_OK without effect unless both have a sensor model.
TESSARIN_API HRESULT CopySensorXformProperties(IGeodataXform* from, IUnknown* to);
TESSARIN_API bool ContainFrameImages(IMosaicDataset* mosaic);  // whether its first image has a frame camera model

}
