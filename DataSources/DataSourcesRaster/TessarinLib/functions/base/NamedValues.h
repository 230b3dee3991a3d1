// Storage of property sets: as a binary record, and in XML as an element "Names" and an element "Values" in the same order.
#pragma once
#include "util/RasterKeyPropertiesHelper.h"

inline namespace tessarin {

// Calls visit(name, value) up to the end of the shorter list, or to the first failure.
template <class Visit> HRESULT EachNamedValue(IStringArray* names, IVariantArray* values, Visit&& visit) {
    int32_t nameCount = 0, valueCount = 0;
    RETURN_IF_FAILED(names->get_Count(&nameCount));
    RETURN_IF_FAILED(values->get_Count(&valueCount));
    for (int32_t i = 0; i < std::min(nameCount, valueCount); ++i) {
        BString name;
        Variant value;
        RETURN_IF_FAILED(names->get_Element(i, &name));
        RETURN_IF_FAILED(values->get_Element(i, &value));
        RETURN_IF_FAILED(visit(name, value));
    }
    return S_OK;
}
template <class Visit> HRESULT EachNamedValue(IPropertySet* set, Visit&& visit) {
    ComPtr<IStringArray> names;
    ComPtr<IVariantArray> values;
    RETURN_IF_FAILED(RasterKeyPropertiesHelper::GetAllProperties(set, &names, &values));
    return EachNamedValue(names.get(), values.get(), visit);
}

HRESULT SaveNamedValues(IUnknown* storable, IStream* stream, BOOL clearDirty);  // storable: a set converted by ConvertFunctionArgument
HRESULT LoadNamedValues(IStream* stream, ComPtr<IPropertySet>& set);  // unchanged if loading fails
// Datasets that cannot be stored themselves are saved as their full names.
HRESULT SaveObjectOrName(IUnknown* object, IStream* stream, BOOL clearDirty);

HRESULT WriteNamedValues(IXMLSerializeData* data, BSTR typeName, IPropertySet* set);  // objects that XML cannot represent become null
HRESULT ReadNamedValues(IXMLSerializeData* data, IPropertySet* set);  // adds to the set; S_OK even if the elements are missing

}
