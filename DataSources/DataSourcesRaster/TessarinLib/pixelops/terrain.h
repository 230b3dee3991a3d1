#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

struct TESSARIN_API DTMUtil {
    // Bare ground from a surface with buildings and trees: finds the ground among the cells' points and interpolates it into a new raster
    // at the path output. parameters: "GroundDetectionMethod"; parameters and tracker may be null.
    static HRESULT DSMToDTM(IUnknown* input, const wchar_t* output, IPropertySet* parameters, ITrackCancel* tracker);
};

}
