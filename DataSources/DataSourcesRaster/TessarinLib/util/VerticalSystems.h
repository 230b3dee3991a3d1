// Vertical and geographic coordinate systems of spatial references.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

// The live object; null and S_OK when there is none.
TESSARIN_API HRESULT GetVCS(ISpatialReference* reference, IVerticalCoordinateSystem** vertical);
TESSARIN_API bool HasVCS(ISpatialReference* reference);
// Puts a copy; null takes the system away. E_FAIL when it does not fit (IsVCSCompatible).
TESSARIN_API HRESULT SetVCS(ISpatialReference* reference, IVerticalCoordinateSystem* vertical);
// Puts a copy, or takes the system away where `from` has none. E_FAIL when it does not fit (IsVCSCompatible).
TESSARIN_API HRESULT CopyVCS(ISpatialReference* from, ISpatialReference* to);
TESSARIN_API HRESULT GetGCS(ISpatialReference* reference, IGeographicCoordinateSystem** geographic);
TESSARIN_API bool IsVCSSame(ISpatialReference* first, ISpatialReference* second);
// Heights above an ellipsoid fit only a reference on the same datum, all others any.
TESSARIN_API bool IsVCSCompatible(ISpatialReference* reference, IVerticalCoordinateSystem* vertical);
TESSARIN_API HRESULT ParseSRS(VARIANT value, ISpatialReference** reference);  // a code, two as "32633;5773", a file or a text
TESSARIN_API HRESULT ParseVCS(VARIANT value, IVerticalCoordinateSystem** vertical);
TESSARIN_API String GetSRSBrowseName(ISpatialReference* reference);  // to show: its name, and that of the vertical system

}

}
