/*
 * Reads the ICEYE parts that need code of their own: reloading the coordinate conversions, and
 * state vectors whose numbers arrive as text in nested objects.
 */
#include "sar/metadata/ICEYEMetadata.h"
#include "frame/Conversions.h"
#include "sar/foundation/SARUtilString.h"

inline namespace tessarin {

namespace MetadataUtil {

// Assigning a new object replaces the fields and the status together, so the result reflects this
// read alone.
HRESULT ICEYECoordConversion::Init(IRadarSupportData* properties) {
    *this = ICEYECoordConversion(properties);
    return GetStatus().empty() ? S_OK : E_FAIL;
}

HRESULT ICEYEStateVector::Init(IJSONObjectEx* object) {
    const auto isText = [](const Variant& value) { return value.vt == VT_BSTR && value.bstrVal; };
    return eachMember(object, [&](const String& name, const Variant& value) -> HRESULT {
        // A time that is not text is passed over, and the walk goes on.
        if (isText(value) && name.CompareNoCase(L"time") == 0) setTime(SARUtilString::ToString(value.bstrVal));
        double* coordinates = axesOf(name);
        const auto components = coordinates && value.vt == VT_UNKNOWN ? query<IJSONObjectEx>(value.punkVal) : nullptr;
        if (!components) return S_OK;
        return eachMember(components.get(), [&](const String& axis, const Variant& component) -> HRESULT {
            if (!isText(component)) return E_FAIL;
            // The letter gives the index: L'x' - L'x' is 0, y gives 1 and z gives 2. Names other
            // than these are ignored.
            for (const wchar_t* axisName : {L"x", L"y", L"z"})
                if (axis.CompareNoCase(axisName) == 0) coordinates[*axisName - L'x'] = ToDouble(String(component.bstrVal));
            return S_OK;
        });
    });
}

}

}
