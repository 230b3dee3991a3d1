#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

struct TESSARIN_API DTMUtil {  // digital terrain models
    // Computes the bare ground from a surface model with buildings and trees, given as a raster or dataset: detects ground points, and
    // interpolates them to a new raster at the path output, whose file extension determines the format. The parameter
    // "GroundDetectionMethod" is 0 (standard), 1 (conservative) or 2 (aggressive); parameters and tracker may be null.
    //
    // In cells larger than 3.3 m, nearly all houses are left in the result. In smaller cells, it can contain bridges, above all short, wide
    // or low ones, and long low halls and greenhouses, above all where the surface shows their walls blurred. Dikes that are densely
    // overgrown or have rows of houses built into a bank are lowered, and so are narrow banks steeper than 1:2. If the surface was made
    // from photographs, the lower part of rows of solar panels, fruit trees and vines can be left, too.
    static HRESULT DSMToDTM(IUnknown* input, const wchar_t* output, IPropertySet* parameters, ITrackCancel* tracker);
};

}
