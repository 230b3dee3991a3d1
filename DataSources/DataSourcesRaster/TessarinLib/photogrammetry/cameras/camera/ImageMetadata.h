// All that an image's file says about the camera, in one set: "EXIF_<tag>", "XMP:<prefix>:<name>", "FLIR:<name>".
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace CameraUtil {

// Adds "width", "height" and "planes". Lengths and directions are numbers. A computed dataset answers for the first file below it.
TESSARIN_API HRESULT QueryEXIFMetadata(IRasterDataset* dataset, IPropertySet** metadata);

// Adds the constants of thermal pictures, and leaves all values as they are stored. E_INVALIDARG for datasets that are no files.
TESSARIN_API HRESULT QueryMetadata(IRasterDataset* dataset, IPropertySet** metadata);
TESSARIN_API HRESULT QueryMetadata(const wchar_t* path, IPropertySet** metadata);

}

}
