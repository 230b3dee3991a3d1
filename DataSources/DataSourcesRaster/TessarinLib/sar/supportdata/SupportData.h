// The properties that radar datasets carry beside their pixels.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RadarUtil {
TESSARIN_API HRESULT FindSupportData(IUnknown* object, IRadarSupportData** data);  // of a dataset, or of the dataset of a raster
TESSARIN_API HRESULT ConstructSupportData(IUnknown* object, IRadarSupportData** data);  // new and empty, in place of what there was
// S_FALSE: nothing to copy, or the target takes none. Copies what it can and answers the first failure. Those of a raster are copied only
// when they hold for its cells.
TESSARIN_API HRESULT CopySupportData(IUnknown* source, IUnknown* target);
}

}
