// Which way a film lies in its scan, and the marks that a dataset's frame camera already knows. Image points are (column, -row), pixel
// centres on whole numbers; film points are micrometres.
#pragma once
#include "photogrammetry/cameras/camera/XformKinds.h"
#include "photogrammetry/cameras/fiducial/FiducialTypes.h"

inline namespace tessarin {

namespace FiducialUtil {

TESSARIN_API HRESULT ToFCSID(const wchar_t* name, int32_t* system);  // 0 for unknown names
TESSARIN_API HRESULT ToFPTYPE(const wchar_t* code, int32_t* bit);  // S_FALSE and 0 for unknown codes

// Where the film's axes point in the image (a tagFCSID), by the first two pairs of points. E_FAIL when it lies askew by 0.3 radians or
// more.
TESSARIN_API HRESULT ComputeFCS(IPointCollection* imagePoints, IPointCollection* filmPoints, int32_t* system);
TESSARIN_API HRESULT ComputeFCS(IRasterDataset* dataset, int32_t* system);  // by the points that GetFiducials tells
TESSARIN_API HRESULT EstimateFCS(IPolynomialXform* xform, int32_t* system);  // S_OK too, with the system untouched, when none fits

// Turns the film points, at least 4, into another system. S_FALSE when they are in it, and for systems that do not exist.
TESSARIN_API HRESULT ChangeFCS(IPointCollection* imagePoints, IPointCollection* filmPoints, int32_t system);

// The pairs that the interior orientation was fitted to: the live collections. Without them the image's four outer corners and their places
// on the film, and `estimated` (may be null) is true. Either collection may be left out.
TESSARIN_API HRESULT GetFiducials(IRasterDataset* dataset, IPointCollection** imagePoints, IPointCollection** filmPoints, bool* estimated);

ComPtr<IPolynomialXform> interiorOrientation(IFrameXform* frame);  // null too for a null frame
bool queryPixelCounts(IRasterDataset* dataset, int32_t& columns, int32_t& rows);  // false unless both are above 0

std::vector<WKSPoint> pointsOf(IPointCollection* points);
ComPtr<IPointCollection> newPoints(const std::vector<WKSPoint>& points);

}

}
