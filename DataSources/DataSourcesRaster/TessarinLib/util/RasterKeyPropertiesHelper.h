#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Key properties of functions, datasets and bands, such as the date of a scene.
class TESSARIN_API RasterKeyPropertiesHelper {
public:
    // Of a function with these arguments. It answers itself if it has key properties, else its arguments do. Where neither has any, the
    // inputs are asked in their order, and the first that knows the name counts (S_FALSE: none does); removing then concerns all of them.
    static HRESULT GetProperty(IRasterFunction* function, IUnknown* arguments, const wchar_t* name, VARIANT* value);
    static HRESULT RemoveProperty(IRasterFunction* function, IUnknown* arguments, const wchar_t* name);
    static HRESULT GetAllProperties(IRasterFunction* function, IUnknown* arguments, IStringArray** names, IVariantArray** values);
    static HRESULT GetBandProperty(IRasterFunction* function, IUnknown* arguments, const wchar_t* name, int32_t band, VARIANT* value);
    static HRESULT RemoveBandProperty(IRasterFunction* function, IUnknown* arguments, const wchar_t* name, int32_t band);
    static HRESULT GetAllBandProperties(IRasterFunction* function, IUnknown* arguments, int32_t band, IStringArray** names,
                                        IVariantArray** values);
    // The set as two lists in step; S_FALSE when it is empty.
    static HRESULT GetAllProperties(IPropertySet* properties, IStringArray** names, IVariantArray** values);
    // The live set of a band, from the list "BandProperties" of a dataset's set. S_FALSE and null: there is none.
    static HRESULT GetBandProperties(IPropertySet* properties, int32_t band, IPropertySet** result);
    // Adds those whose names the target lacks. S_FALSE: it has them all.
    static HRESULT MergeProperties(IStringArray* sourceNames, IVariantArray* sourceValues, IStringArray* targetNames,
                                   IVariantArray* targetValues);
    // All of them; of the dataset and of its first bands, as many as are asked for.
    static HRESULT CopyProperties(IRasterKeyProperties* source, IRasterKeyProperties* target, int32_t bands, int16_t keepExisting);
    // Of the object itself, of the value of a function's variable, or of what a name opens. S_FALSE and null: it has none.
    static HRESULT ToRasterKeyProperty(IUnknown* object, IRasterKeyProperties** properties);
    // Only those that RasterDB.h lists.
    static HRESULT CopyKeyProperties(IRasterKeyProperties* source, IRasterKeyProperties* target, int32_t bands, int16_t keepExisting);
    // The value as the content of an XML element. Objects become JSON. The name is not used.
    static HRESULT ConvertKeyProperty(const wchar_t* name, const VARIANT& value, String& text);
    // All of a set into the key properties of a dataset, and back.
    static HRESULT SetProperties(IRasterKeyProperties* target, IPropertySet* properties);
    static HRESULT GetProperties(IRasterKeyProperties* source, IPropertySet* properties);
};

}
