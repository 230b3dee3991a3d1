// Finds the marks of a scanned film by itself, and what follows from them.
#pragma once
#include "photogrammetry/cameras/fiducial/FiducialSystems.h"

inline namespace tessarin {

namespace FiducialUtil {

// Measures the marks that the dataset's interior orientation names, with the templates of the camera (null: of all). system: where the
// film's axes point, 0 when the present pairs shall tell. Image and film points are the orientation's own collections, filled anew; it is
// not fitted to them yet. Scores are percent, flags 1 where a mark may be fitted, sigma pixels: always 0 for two or three such marks.
// S_FALSE for an empty collection of templates: the pairs as they stand, with scores of 0.
//
// The templates must have the scan's pixel size, and be negatives if it is one. Those out of a table count as photographs of a film that
// lay like this one. If it lay otherwise, SetTemplateFCS must tell each template where the film's axes point in its photograph.
TESSARIN_API HRESULT LocateFiducials(IRasterDataset* dataset, FiducialTemplateCollection* templates, int32_t system,
                                     const wchar_t* cameraID, IPointCollection** imagePoints, IPointCollection** filmPoints,
                                     IDoubleArray** scores, ILongArray** flags, double* sigma);
// The same for a row of a raster catalog, whose field "CameraID" names the camera.
TESSARIN_API HRESULT LocateFiducials(IFeature* feature, FiducialTemplateCollection* templates, int32_t system,
                                     IPointCollection** imagePoints, IPointCollection** filmPoints, IDoubleArray** scores,
                                     ILongArray** flags, double* sigma);

// Where film points would lie if the film's origin were the middle of the image. Without a known pixel size the marks are taken to fill it.
TESSARIN_API HRESULT EstimateImageFiducials(IRasterDataset* dataset, IPointCollection* filmPoints, int32_t system,
                                            IPointCollection** imagePoints);

TESSARIN_API HRESULT ComputeFootprint(IRasterDataset* dataset, IGeometry** footprint);  // on the ground, of what the marks enclose

}

}
