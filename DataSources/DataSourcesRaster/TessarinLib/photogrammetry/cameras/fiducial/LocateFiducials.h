// Finds the fiducial marks of a scanned film automatically, and the footprint that they enclose.
#pragma once
#include "photogrammetry/cameras/fiducial/FiducialSystems.h"

inline namespace tessarin {

namespace FiducialUtil {

// Measures the fiducial marks of the dataset's interior orientation, with the templates of a camera (null: of all cameras). system: the
// direction of the film's axes; 0: derived from the present pairs of points. imagePoints, filmPoints: the live collections of the interior
// orientation, with the measured marks; the orientation is not yet fitted to them. scores: in percent. flags: 1 for marks that may be used
// for the fit. sigma: in pixels, always 0 for two or three such marks. If `templates` is empty, returns S_FALSE and the present pairs of
// points, with film points rotated to `system` and scores of 0. Fails for scans with a side below 2,100 pixels: AutoFiducialOrientation
// finds their marks after SetInitialOrientation.
//
// The templates must have the scan's pixel size, and be negatives if the scan is a negative. Templates from a table are assumed to show the
// film in the same orientation as this scan. Otherwise SetTemplateFCS must specify the direction of the film's axes in each template.
TESSARIN_API HRESULT LocateFiducials(IRasterDataset* dataset, FiducialTemplateCollection* templates, int32_t system,
                                     const wchar_t* cameraID, IPointCollection** imagePoints, IPointCollection** filmPoints,
                                     IDoubleArray** scores, ILongArray** flags, double* sigma);
// Measures the marks for a row of a raster catalog, whose field "CameraID" identifies the camera.
TESSARIN_API HRESULT LocateFiducials(IFeature* feature, FiducialTemplateCollection* templates, int32_t system,
                                     IPointCollection** imagePoints, IPointCollection** filmPoints, IDoubleArray** scores,
                                     ILongArray** flags, double* sigma);

// Estimates the image positions of film points, assuming that the film's origin is at the centre of the image. If the pixel size is
// unknown, the marks are assumed to fill the image.
TESSARIN_API HRESULT EstimateImageFiducials(IRasterDataset* dataset, IPointCollection* filmPoints, int32_t system,
                                            IPointCollection** imagePoints);

TESSARIN_API HRESULT ComputeFootprint(IRasterDataset* dataset, IGeometry** footprint);  // on the ground, of the area that the marks enclose

}

}
