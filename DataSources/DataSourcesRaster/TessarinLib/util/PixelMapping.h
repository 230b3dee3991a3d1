// Points between map and pixel space, and pixel values there.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API HRESULT MapToPixel(IRaster* raster, IImageFeaturePoint* point, IImageFeaturePoint** result);
TESSARIN_API HRESULT PixelToMap(IRaster* raster, IImageFeaturePoint* point, IImageFeaturePoint** result);
TESSARIN_API HRESULT GetPixelValues(IRaster* raster, double x, double y, BaseArray<double>& values);
TESSARIN_API bool IsEmptyRaster(IRaster* raster);  // judges by the corners and the middle
TESSARIN_API HRESULT EnableImageCoordinateSystem(IRaster* raster, IRasterDataset** dataset);

}
