// Copies of objects, and values of any type as the type that is wanted.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API HRESULT CloneObject(IUnknown* source, IUnknown** copy);  // through a stream: a deep copy
// Whether a raster without a stored form lies anywhere below the object. Sets and lists leave out what has none: they would come back
// without their input.
TESSARIN_API bool HoldsRaster(IUnknown* object);
TESSARIN_API HRESULT ChangeVariantType(VARIANT* target, const VARIANT* source, uint16_t flags, VARTYPE type);  // flags are not used
// E_FAIL, and `value` as it was: there is no such value, or none that becomes a number. A text without a number gives 0.
TESSARIN_API HRESULT GetPropertyAsDouble(IPropertySet* properties, const wchar_t* name, double* value);
// E_FAIL, and `value` as it was: there is no such value, or none that becomes true or false.
TESSARIN_API HRESULT GetPropertyAsBool(IPropertySet* properties, const wchar_t* name, bool* value);
TESSARIN_API String RemoveSpaces(String text);

// Replaces the statistics of every band: minimum and maximum are then known, mean and standard deviation are not.
HRESULT PutMinimumMaximum(IRasterInfoBands* bands, double minimum, double maximum);

// What an argument set, or a single input, gives for a variable of a template; empty when that is nothing, or a variable that is open
// itself.
TESSARIN_API Variant GivenValue(IUnknown* given, const wchar_t* name);

// What `find` knows for a variable's name, else for one of its aliases. Empty when it knows none.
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
