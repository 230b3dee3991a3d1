// Points between map and pixel space, and pixel values there.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// A new point with the attribute of the other one. Pixels are whole columns and rows.
TESSARIN_API HRESULT MapToPixel(IRaster* raster, IImageFeaturePoint* point, IImageFeaturePoint** result);
TESSARIN_API HRESULT PixelToMap(IRaster* raster, IImageFeaturePoint* point, IImageFeaturePoint** result);
// Appends a value for each band, 0 where the pixel is invalid; E_FAIL when all are. x and y: a place on the map.
TESSARIN_API HRESULT GetPixelValues(IRaster* raster, double x, double y, BaseArray<double>& values);
TESSARIN_API bool IsEmptyRaster(IRaster* raster);  // judges by the corners and the middle
// The raster's dataset, switched to the coordinates of its image. A computed one is opened once more for that: the raster's own stays as
// it is.
TESSARIN_API HRESULT EnableImageCoordinateSystem(IRaster* raster, IRasterDataset** dataset);

}
