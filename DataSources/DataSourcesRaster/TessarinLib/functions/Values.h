// Copying objects, and converting values to other types.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API HRESULT CloneObject(IUnknown* source, IUnknown** copy);  // through a stream: a deep copy
// Whether the object contains, at any depth, a raster that cannot be stored. Such an object must not be saved: property sets and lists
// would omit the raster.
TESSARIN_API bool HoldsRaster(IUnknown* object);
TESSARIN_API HRESULT ChangeVariantType(VARIANT* target, const VARIANT* source, uint16_t flags, VARTYPE type);  // flags are not used
// E_FAIL, with `value` unchanged, if the property is missing or cannot be converted to a number. A string that is not numeric gives 0.
TESSARIN_API HRESULT GetPropertyAsDouble(IPropertySet* properties, const wchar_t* name, double* value);
// E_FAIL, with `value` unchanged, if the property is missing or cannot be converted to a boolean.
TESSARIN_API HRESULT GetPropertyAsBool(IPropertySet* properties, const wchar_t* name, bool* value);
TESSARIN_API String RemoveSpaces(String text);

// Replaces the statistics of every band: minimum and maximum are then known, mean and standard deviation are not.
HRESULT PutMinimumMaximum(IRasterInfoBands* bands, double minimum, double maximum);

// The value that `source`, an argument set or a single input, provides for the template variable `name`. Empty if it provides none, or only
// a variable without a value.
TESSARIN_API Variant GivenValue(IUnknown* source, const wchar_t* name);

// The value that `find` returns for a variable's name, else for one of its aliases. Empty if there is none.
template <class Find> Variant ValueByName(IRasterFunctionVariable* variable, const Find& find) {
    BString name, alias;
    ComPtr<IStringArray> aliases;
    int32_t count = 0;
    variable->get_Name(&name);
    variable->get_Aliases(&aliases);
    if (aliases) aliases->get_Count(&count);
    Variant value = find(name);
    for (int32_t i = 0; i < count && value.IsEmpty(); ++i)
        if (SUCCEEDED(aliases->get_Element(i, &alias))) value = find(alias);
    return value;
}

}
