// Comparing spatial references, and projection files.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API bool IsValidSpatialReference(ISpatialReference* reference);  // neither null nor unknown
// Ignores names and the first longitude, and compares heights only if checkVertical is true. Two nulls are the same.
TESSARIN_API bool IsSameSpatialReference(ISpatialReference* first, ISpatialReference* second);
TESSARIN_API bool IsSameSpatialReference(ISpatialReference* first, ISpatialReference* second, int16_t checkVertical);
// Like IsSameSpatialReference, without comparing heights.
TESSARIN_API bool IsEqualLeftLongitudeNoNames(ISpatialReference* first, ISpatialReference* second);
// Whether both are the same and their longitudes start at the same value, so that a position has the same coordinates in them.
TESSARIN_API bool HasSameCoordinates(ISpatialReference* first, ISpatialReference* second);
// 360 degrees in the unit of the longitudes; 0 if the reference has no longitudes
TESSARIN_API double GetFullTurn(ISpatialReference* reference);
// Replaces the reference by a copy whose range of longitudes fits the grid, such as 0 to 360 or across the 180th meridian. S_FALSE if it
// fits already, or if the grid's coordinates are not longitudes, such as the pixel numbers of an image.
TESSARIN_API HRESULT FitLongitudes(const WKSEnvelope& grid, double cellWidth, ComPtr<ISpatialReference>& reference);
// S_OK if GetPrjString returns the same string for both, otherwise S_FALSE.
TESSARIN_API HRESULT CompareSpatialReference(ISpatialReference* first, ISpatialReference* second);
TESSARIN_API HRESULT GetPrjString(ISpatialReference* reference, BSTR* text);  // text of a .prj file; E_FAIL for null and an unknown one
// Writes the prj.ywk of a grid, or deletes it for null and an unknown reference.
TESSARIN_API HRESULT RewritePrjFile(const wchar_t* gridFolder, ISpatialReference* reference);
TESSARIN_API HRESULT ValidateSpatialReference(IRasterDataset* dataset, ISpatialReference* reference);  // stores the reference if it differs
// The reference itself, or the one that a projected system is based on; null and S_OK if there is none.
TESSARIN_API HRESULT GetGeographicCoordinateSystem(ISpatialReference* reference, IGeographicCoordinateSystem** geographic);
TESSARIN_API bool CompareDatums(IGeographicCoordinateSystem* first, IGeographicCoordinateSystem* second);
TESSARIN_API bool NeedReproject(ISpatialReference* target, IRaster* raster);  // false if either reference is unknown

}
