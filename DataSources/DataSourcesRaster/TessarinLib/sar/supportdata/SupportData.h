// Support data: the properties that radar datasets have in addition to their pixels.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RadarUtil {
TESSARIN_API HRESULT FindSupportData(IUnknown* object, IRadarSupportData** data);  // of a dataset, or of the dataset of a raster
TESSARIN_API HRESULT ConstructSupportData(IUnknown* object, IRadarSupportData** data);  // new and empty, replaces existing ones
// S_FALSE if there is nothing to copy, or if the target cannot have support data. Copies what it can and returns the first failure. Support
// data of a raster are copied only if they are valid for its cells.
TESSARIN_API HRESULT CopySupportData(IUnknown* source, IUnknown* target);
}

}
