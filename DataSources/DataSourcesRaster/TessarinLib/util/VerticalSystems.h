// Vertical and geographic coordinate systems of spatial references.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

// The reference's own object, not a copy; null and S_OK if there is none.
TESSARIN_API HRESULT GetVCS(ISpatialReference* reference, IVerticalCoordinateSystem** vertical);
TESSARIN_API bool HasVCS(ISpatialReference* reference);
// Sets a copy; null removes the vertical system. E_FAIL if it is not compatible (IsVCSCompatible).
TESSARIN_API HRESULT SetVCS(ISpatialReference* reference, IVerticalCoordinateSystem* vertical);
// Sets a copy, or removes the vertical system if `from` has none. E_FAIL if it is not compatible (IsVCSCompatible).
TESSARIN_API HRESULT CopyVCS(ISpatialReference* from, ISpatialReference* to);
TESSARIN_API HRESULT GetGCS(ISpatialReference* reference, IGeographicCoordinateSystem** geographic);
TESSARIN_API bool IsVCSSame(ISpatialReference* first, ISpatialReference* second);
// Systems with ellipsoidal heights are compatible only with references on the same datum, all other systems with any reference.
TESSARIN_API bool IsVCSCompatible(ISpatialReference* reference, IVerticalCoordinateSystem* vertical);
TESSARIN_API HRESULT ParseSRS(VARIANT value, ISpatialReference** reference);  // a code, "32633;5773", a file, WKT, PROJ text
TESSARIN_API HRESULT ParseVCS(VARIANT value, IVerticalCoordinateSystem** vertical);
TESSARIN_API String GetSRSBrowseName(ISpatialReference* reference);  // for display: its name and that of the vertical system

}

}
