// How the picture of one band lies on that of another band of the same camera. Both functions fill a transform (projective, or polynomial
// of the first order) that leads from the band to the reference. Points are pixels (column, -row). E_INVALIDARG for a null raster and for
// other transforms.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Compares the edges in the two pictures. Begins with what the transform holds, unless it is as new. `correlation` may be null. E_FAIL, and
// the transform as it was, for pictures that don't fit.
TESSARIN_API HRESULT RegisterBandImage(IRaster* band, IRaster* reference, IUnknown* transform, double* correlation);

// Matches points that both pictures show. E_FAIL unless there are enough of them all over both; the transform is of no use then.
TESSARIN_API HRESULT EstimateBandXformFromTiePoints(IRaster* band, IRaster* reference, IUnknown* transform);

}
