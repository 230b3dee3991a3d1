// Registers the image of a band to that of the reference band of the same camera. Both functions define `transform` (projective, or
// first-order polynomial) from the band to the reference band. Points are pixels (column, -row). E_INVALIDARG if a raster is null, or if
// `transform` is of another kind.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Aligns the edges in the two images, starting from `transform` unless that is in its initial state. `correlation` may be null. E_FAIL,
// with the transform unchanged, if the images do not match.
TESSARIN_API HRESULT RegisterBandImage(IRaster* band, IRaster* reference, IUnknown* transform, double* correlation);

// Matches tie points and fits the transform to them. E_FAIL if there are fewer than 30, if their extent covers less than 60 % of either
// image, or if the fit error is 1 pixel or more; the transform may then have changed.
TESSARIN_API HRESULT EstimateBandXformFromTiePoints(IRaster* band, IRaster* reference, IUnknown* transform);

}
