#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

struct TESSARIN_API DTMUtil {  // digital terrain models
    // Computes the bare ground from a surface model with buildings and trees, given as a raster or dataset: detects ground points, and
    // interpolates them to a new raster at the path output, whose file extension determines the format. The parameter
    // "GroundDetectionMethod" is 0 (standard), 1 (conservative) or 2 (aggressive); parameters and tracker may be null.
    static HRESULT DSMToDTM(IUnknown* input, const wchar_t* output, IPropertySet* parameters, ITrackCancel* tracker);
};

}
