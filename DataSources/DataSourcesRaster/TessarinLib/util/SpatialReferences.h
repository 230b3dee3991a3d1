// Comparing spatial references, and projection files.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API bool IsValidSpatialReference(ISpatialReference* reference);  // neither null nor unknown
// Compares neither names nor the first longitude, and heights only when checkVertical is true. Two nulls are the same.
TESSARIN_API bool IsSameSpatialReference(ISpatialReference* first, ISpatialReference* second);
TESSARIN_API bool IsSameSpatialReference(ISpatialReference* first, ISpatialReference* second, int16_t checkVertical);
// The same without heights.
TESSARIN_API bool IsEqualLeftLongitudeNoNames(ISpatialReference* first, ISpatialReference* second);
// Equal, and both count longitudes from the same one on: a place has the same coordinates in them.
TESSARIN_API bool HasSameCoordinates(ISpatialReference* first, ISpatialReference* second);
TESSARIN_API double GetFullTurn(ISpatialReference* reference);  // round the Earth, in the unit of its longitudes; 0: it has none
// Puts a copy that counts longitudes as a grid does, from 0 to 360 or across the 180th meridian, in the reference's place. S_FALSE: it does
// so already, or the grid lies on no longitudes, like an image on its pixel numbers.
TESSARIN_API HRESULT FitLongitudes(const WKSEnvelope& grid, double cellWidth, ComPtr<ISpatialReference>& reference);
// S_OK when GetPrjString gives the same text for both, else S_FALSE.
TESSARIN_API HRESULT CompareSpatialReference(ISpatialReference* first, ISpatialReference* second);
TESSARIN_API HRESULT GetPrjString(ISpatialReference* reference, BSTR* text);  // of a .prj file; E_FAIL for null and an unknown one
// Writes the prj.ywk of a grid, or deletes it for null and an unknown reference.
TESSARIN_API HRESULT RewritePrjFile(const wchar_t* gridFolder, ISpatialReference* reference);
TESSARIN_API HRESULT ValidateSpatialReference(IRasterDataset* dataset, ISpatialReference* reference);  // stores it unless it is there
// Itself, or the one below a projected system; null and S_OK when it has none.
TESSARIN_API HRESULT GetGeographicCoordinateSystem(ISpatialReference* reference, IGeographicCoordinateSystem** geographic);
TESSARIN_API bool CompareDatums(IGeographicCoordinateSystem* first, IGeographicCoordinateSystem* second);
TESSARIN_API bool NeedReproject(ISpatialReference* target, IRaster* raster);  // false where either reference is unknown

}
