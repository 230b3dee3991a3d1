// What kind of transform leads an image to the ground.
#pragma once
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API bool isNoXform(IGeodataXform* xform);  // null, or an identity
// What a wrapper holds, perhaps null; any other transform itself.
TESSARIN_API ComPtr<IGeodataXform> unwrapped(IGeodataXform* xform);
// The members of a chain in order; any other transform alone, and nothing for null.
TESSARIN_API std::vector<ComPtr<IGeodataXform>> stepsOf(IGeodataXform* xform);

TESSARIN_API ComPtr<IFrameXform> FindFrameXform(IRasterDataset* dataset);  // null when the dataset has no frame camera

}
