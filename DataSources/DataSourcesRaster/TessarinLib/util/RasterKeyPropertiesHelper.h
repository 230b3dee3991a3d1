#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Key properties of functions, datasets and bands, such as the date of a scene.
class TESSARIN_API RasterKeyPropertiesHelper {
public:
    // Key properties of a function with these arguments: from the function itself if it supports them, otherwise from its arguments. If
    // neither supports key properties, the value is that of the first input with this property (S_FALSE: no input has it), and removing
    // applies to all inputs.
    static HRESULT GetProperty(IRasterFunction* function, IUnknown* arguments, const wchar_t* name, VARIANT* value);
    static HRESULT RemoveProperty(IRasterFunction* function, IUnknown* arguments, const wchar_t* name);
    static HRESULT GetAllProperties(IRasterFunction* function, IUnknown* arguments, IStringArray** names, IVariantArray** values);
    static HRESULT GetBandProperty(IRasterFunction* function, IUnknown* arguments, const wchar_t* name, int32_t band, VARIANT* value);
    static HRESULT RemoveBandProperty(IRasterFunction* function, IUnknown* arguments, const wchar_t* name, int32_t band);
    static HRESULT GetAllBandProperties(IRasterFunction* function, IUnknown* arguments, int32_t band, IStringArray** names,
                                        IVariantArray** values);
    // Converts a property set to parallel lists of names and values; S_FALSE if it is empty.
    static HRESULT GetAllProperties(IPropertySet* properties, IStringArray** names, IVariantArray** values);
    // The live property set of a band, from the list "BandProperties" of a dataset's property set. S_FALSE and null if there is none.
    static HRESULT GetBandProperties(IPropertySet* properties, int32_t band, IPropertySet** result);
    // Adds the properties that are missing in the target. S_FALSE if none is missing.
    static HRESULT MergeProperties(IStringArray* sourceNames, IVariantArray* sourceValues, IStringArray* targetNames,
                                   IVariantArray* targetValues);
    // Copies all properties of the dataset and of its first `bands` bands.
    static HRESULT CopyProperties(IRasterKeyProperties* source, IRasterKeyProperties* target, int32_t bands, int16_t keepExisting);
    // The key properties of the object itself, of the value of a function's variable, or of the object that a name opens. S_FALSE and null
    // if there are none.
    static HRESULT ToRasterKeyProperty(IUnknown* object, IRasterKeyProperties** properties);
    // Copies only the properties that RasterDB.h lists.
    static HRESULT CopyKeyProperties(IRasterKeyProperties* source, IRasterKeyProperties* target, int32_t bands, int16_t keepExisting);
    // Converts the value to the content of an XML element. Objects become JSON. The name is not used.
    static HRESULT ConvertKeyProperty(const wchar_t* name, const VARIANT& value, String& text);
    // Copies a whole property set to the key properties of a dataset, and back.
    static HRESULT SetProperties(IRasterKeyProperties* target, IPropertySet* properties);
    static HRESULT GetProperties(IRasterKeyProperties* source, IPropertySet* properties);
};

}
