// The orientation of a film in its scan, and the fiducial marks that a dataset's frame camera already has. Image points are (column, -row),
// with integer coordinates at pixel centres; film points are in micrometres.
#pragma once
#include "photogrammetry/cameras/camera/XformKinds.h"
#include "photogrammetry/cameras/fiducial/FiducialTypes.h"

inline namespace tessarin {

namespace FiducialUtil {

TESSARIN_API HRESULT ToFCSID(const wchar_t* name, int32_t* system);  // 0 for unknown names
TESSARIN_API HRESULT ToFPTYPE(const wchar_t* code, int32_t* bit);  // S_FALSE and 0 for unknown codes

// Computes the direction of the film's axes in the image (a tagFCSID) from the first two pairs of points. E_FAIL if the film's rotation
// differs from all multiples of 90 degrees by 0.3 radians or more.
TESSARIN_API HRESULT ComputeFCS(IPointCollection* imagePoints, IPointCollection* filmPoints, int32_t* system);
TESSARIN_API HRESULT ComputeFCS(IRasterDataset* dataset, int32_t* system);  // from the points of GetFiducials
TESSARIN_API HRESULT EstimateFCS(IPolynomialXform* xform, int32_t* system);  // S_OK, with `system` unchanged, if no direction fits

// Rotates the film points, at least 4, to the axis direction `system`. S_FALSE if they already have this direction, or if `system` is not
// 1 to 4.
TESSARIN_API HRESULT ChangeFCS(IPointCollection* imagePoints, IPointCollection* filmPoints, int32_t system);

// Returns the pairs of points that the interior orientation was fitted to, as live collections. If there are none, returns the image's four
// outer corners with their film coordinates, and sets `estimated` to true. `estimated` and one of the collections may be null.
TESSARIN_API HRESULT GetFiducials(IRasterDataset* dataset, IPointCollection** imagePoints, IPointCollection** filmPoints, bool* estimated);

ComPtr<IPolynomialXform> interiorOrientation(IFrameXform* frame);  // null for a null frame, too
bool queryPixelCounts(IRasterDataset* dataset, int32_t& columns, int32_t& rows);  // false unless both are above 0

std::vector<WKSPoint> pointsOf(IPointCollection* points);
ComPtr<IPointCollection> newPoints(const std::vector<WKSPoint>& points);

}

}
