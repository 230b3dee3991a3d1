// All camera metadata of an image file in one property set: "EXIF_<tag>", "XMP:<prefix>:<name>", "FLIR:<name>".
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace CameraUtil {

// Also returns the dataset's "width", "height" and "planes" (bands). Focal lengths and directions are numbers. For a function raster
// dataset, the tags are read from the first file in its function tree.
TESSARIN_API HRESULT QueryEXIFMetadata(IRasterDataset* dataset, IPropertySet** metadata);

// Return all values as stored, without "width", "height" and "planes", but with the calibration constants of thermal images ("FLIR:").
// E_INVALIDARG for datasets that are not files.
TESSARIN_API HRESULT QueryMetadata(IRasterDataset* dataset, IPropertySet** metadata);
TESSARIN_API HRESULT QueryMetadata(const wchar_t* path, IPropertySet** metadata);

}

}
