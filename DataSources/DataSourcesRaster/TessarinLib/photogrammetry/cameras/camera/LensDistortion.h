// Recognises cameras that need special handling, and reads lens distortion.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace CameraUtil {

TESSARIN_API bool IsDatasetRedEdge(IRasterDataset* dataset);
TESSARIN_API bool IsDatasetAltum(IRasterDataset* dataset);
TESSARIN_API bool IsDatasetSequoia(IRasterDataset* dataset);
TESSARIN_API bool IsDatasetRJPEG(IRasterDataset* dataset);  // a thermal image with the constants for converting it to temperatures

// Returns the lens calibration that the camera stored in the image: "Model" ("OpenCV Perspective"), in pixels "fx", "fy", "cx" and "cy",
// and the coefficients "k1", "k2", "k3", "p1" and "p2". E_FAIL for makers other than MicaSense and DJI.
TESSARIN_API HRESULT QueryDistortionProps(IRasterDataset* dataset, IPropertySet** distortion);

// Returns the distortion that a transform applies, in film units: "Model" ("Norv Perspective"), "cx", "cy", "ps" (pixel size), "w" and "h"
// (film size), the coefficients, and "dd" (IFrameXform2's DistortionDirection). E_PENDING while the transform is incomplete.
TESSARIN_API HRESULT QueryDistortionProps(IFrameXform* frame, IPropertySet** distortion);

}

}
