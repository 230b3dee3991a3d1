// How the picture of one band lies on that of another band of the same camera.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// The transform (projective, or polynomial of the first order) leads from the band to the reference, both counted in pixels (column, -row).
// E_INVALIDARG for a null raster and for other transforms.

// Refines what the transform holds, or finds it from the start when it is as new. The correlation of the two pictures may be null. E_FAIL,
// and the transform as it was, for pictures that don't fit.
TESSARIN_API HRESULT RegisterBandImage(IRaster* band, IRaster* reference, IUnknown* transform, double* correlation);

// From points that are seen in both. E_FAIL unless there are enough of them all over both pictures; the transform is of no use then.
TESSARIN_API HRESULT EstimateBandXformFromTiePoints(IRaster* band, IRaster* reference, IUnknown* transform);

}
