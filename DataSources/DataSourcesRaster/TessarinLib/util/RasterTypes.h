#pragma once
#include "platform.h"

inline namespace tessarin {

// The properties of a raster type; null if there is no such type.
inline ComPtr<IPropertySet> rasterTypeProperties(const wchar_t* name) {
    const auto typeName = createObject<IRasterTypeName>(CLSID_RasterTypeName);
    const auto opener = query<IName>(typeName);
    ComPtr<IUnknown> object;
    ComPtr<IPropertySet> properties;
    if (opener && SUCCEEDED(typeName->put_Name(BString(name))) && SUCCEEDED(opener->Open(&object)))
        if (const auto type = query<IRasterType>(object)) type->get_PropertySet(&properties);
    return properties;
}

// Calls visit for every raster type that opens; false if no raster types are available.
template <class Visit> bool eachRasterType(Visit&& visit) {
    const auto environment = createObject<IRasterTypeEnvironment>(CLSID_RasterTypeEnvironment);
    if (!environment) return false;
    ComPtr<IStringArray> names;
    int32_t count = 0;
    if (SUCCEEDED(environment->get_RasterTypeNames(&names)) && names) names->get_Count(&count);
    for (int32_t i = 0; i < count; ++i) {
        BString name;
        if (FAILED(names->get_Element(i, &name))) continue;
        if (const auto properties = rasterTypeProperties(name)) visit(String(name), properties.get());
    }
    return true;
}

inline bool textProperty(IPropertySet* properties, const wchar_t* name, String& text) {
    Variant value;
    if (!properties || properties->GetProperty(BString(name), &value) != S_OK || value.vt != VT_BSTR || !value.bstrVal) return false;
    text = value.Text();
    return true;
}

}
