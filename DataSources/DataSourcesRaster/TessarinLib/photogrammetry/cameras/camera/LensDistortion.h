// Cameras that need handling of their own, and how lenses bend the picture.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace CameraUtil {

TESSARIN_API bool IsDatasetRedEdge(IRasterDataset* dataset);
TESSARIN_API bool IsDatasetAltum(IRasterDataset* dataset);
TESSARIN_API bool IsDatasetSequoia(IRasterDataset* dataset);
TESSARIN_API bool IsDatasetRJPEG(IRasterDataset* dataset);  // a thermal picture with the constants that turn it into temperatures

// The calibration that the camera wrote into the image, in pixels: "Model" ("OpenCV Perspective"), "fx", "fy", "cx", "cy", "k1", "k2",
// "k3", "p1", "p2". E_FAIL for makers that write none.
TESSARIN_API HRESULT QueryDistortionProps(IRasterDataset* dataset, IPropertySet** distortion);

// The distortion that a transform works with, in film units: "Model" ("Norv Perspective"), "cx", "cy", "ps" (a pixel's size), "w" and "h"
// (the film's), the coefficients, and "dd", the direction in which they work. E_PENDING while the transform isn't complete.
TESSARIN_API HRESULT QueryDistortionProps(IFrameXform* frame, IPropertySet** distortion);

}

}
