// Examines the transform of an image: identities, wrappers, chains and frame cameras.
#pragma once
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API bool isNoXform(IGeodataXform* xform);  // null, or an identity
// Returns the transform inside an IXformWrapper (may be null), and any other transform itself.
TESSARIN_API ComPtr<IGeodataXform> unwrapped(IGeodataXform* xform);
// Returns the members of an IXformChain in order. Returns any other transform as the only step; empty for null.
TESSARIN_API std::vector<ComPtr<IGeodataXform>> stepsOf(IGeodataXform* xform);

TESSARIN_API ComPtr<IFrameXform> FindFrameXform(IRasterDataset* dataset);  // null when the dataset has no frame camera

}
