// Converts settings between JSON and property sets, with nested objects and arrays. Plain values are copied unchanged, in order. Objects of
// any other kind are left out. E_FAIL if objects and arrays are nested more than 256 levels deep.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace CameraUtil {

TESSARIN_API HRESULT JO2PS(IJSONObject* object, IPropertySet** properties);
TESSARIN_API HRESULT JA2VA(IJSONArray* array, IVariantArray** values);
TESSARIN_API HRESULT PS2JO(IPropertySet* properties, IJSONObject** object);
TESSARIN_API HRESULT VA2JA(IVariantArray* values, IJSONArray** array);

}

}
