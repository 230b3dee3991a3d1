// Conversion of points between map and pixel coordinates, and pixel values at points.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Returns a new point with the same get_Attribute value. Pixel coordinates are integers.
TESSARIN_API HRESULT MapToPixel(IRaster* raster, IImageFeaturePoint* point, IImageFeaturePoint** result);
TESSARIN_API HRESULT PixelToMap(IRaster* raster, IImageFeaturePoint* point, IImageFeaturePoint** result);
// Appends one value per band, 0 if the pixel is missing; E_FAIL if it is missing in all bands. x and y: map coordinates.
TESSARIN_API HRESULT GetPixelValues(IRaster* raster, double x, double y, BaseArray<double>& values);
TESSARIN_API bool IsEmptyRaster(IRaster* raster);  // checks only the corners and the centre
// Returns the raster's dataset, switched to image coordinates. A function raster dataset is opened again for this, so that the dataset of
// the raster remains unchanged.
TESSARIN_API HRESULT EnableImageCoordinateSystem(IRaster* raster, IRasterDataset** dataset);

}
