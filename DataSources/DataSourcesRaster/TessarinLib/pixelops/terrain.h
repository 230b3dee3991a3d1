#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

struct TESSARIN_API DTMUtil {  // models of the bare ground
    // Bare ground from a surface with buildings and trees, a raster or dataset: finds the ground among the cells' points, and interpolates
    // it into a new raster at the path output, whose ending chooses the format. The parameter "GroundDetectionMethod" is 0 (standard),
    // 1 (conservative) or 2 (aggressive); parameters and tracker may be null.
    static HRESULT DSMToDTM(IUnknown* input, const wchar_t* output, IPropertySet* parameters, ITrackCancel* tracker);
};

}
