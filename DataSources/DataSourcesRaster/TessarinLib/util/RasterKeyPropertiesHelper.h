// Key properties of functions, datasets and bands.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

class TESSARIN_API RasterKeyPropertiesHelper {
public:
    static HRESULT GetProperty(IRasterFunction* function, IUnknown* arguments, const wchar_t* name, VARIANT* value);
    static HRESULT RemoveProperty(IRasterFunction* function, IUnknown* arguments, const wchar_t* name);
    static HRESULT GetAllProperties(IRasterFunction* function, IUnknown* arguments, IStringArray** names, IVariantArray** values);
    static HRESULT GetBandProperty(IRasterFunction* function, IUnknown* arguments, const wchar_t* name, int32_t band, VARIANT* value);
    static HRESULT RemoveBandProperty(IRasterFunction* function, IUnknown* arguments, const wchar_t* name, int32_t band);
    static HRESULT GetAllBandProperties(IRasterFunction* function, IUnknown* arguments, int32_t band, IStringArray** names,
                                        IVariantArray** values);
    static HRESULT GetAllProperties(IPropertySet* properties, IStringArray** names, IVariantArray** values);
    static HRESULT GetBandProperties(IPropertySet* properties, int32_t band, IPropertySet** result);
    static HRESULT MergeProperties(IStringArray* sourceNames, IVariantArray* sourceValues, IStringArray* targetNames,
                                   IVariantArray* targetValues);
    // All of them; of the dataset and of its first bands, as many as are asked for.
    static HRESULT CopyProperties(IRasterKeyProperties* source, IRasterKeyProperties* target, int32_t bands, int16_t keepExisting);
    static HRESULT ToRasterKeyProperty(IUnknown* object, IRasterKeyProperties** properties);
    // Only those that RasterDB.h lists.
    static HRESULT CopyKeyProperties(IRasterKeyProperties* source, IRasterKeyProperties* target, int32_t bands, int16_t keepExisting);
    static HRESULT ConvertKeyProperty(const wchar_t* name, const VARIANT& value, String& text);
    static HRESULT SetProperties(IRasterKeyProperties* target, IPropertySet* properties);
    static HRESULT GetProperties(IRasterKeyProperties* source, IPropertySet* properties);
};

}
