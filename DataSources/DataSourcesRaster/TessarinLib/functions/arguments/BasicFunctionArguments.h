#pragma once
#include "frame/CommandBases.h"
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Base class of the arguments of raster functions: an ordered list of named values. Copies share the list until RemoveAll. The typed
// getters accept a value in any form: the object itself, a number, a string, JSON, or a variable that contains one of these.
class TESSARIN_API BasicFunctionArguments
    : public Implements<BasicDocumentVersionSupport, IRasterFunctionArguments2, IPropertySet2, IPersistStream, IXMLSerialize,
                        IXMLVersionSupport, IJSONRasterSerialize, IBasePathSupport> {
public:
    explicit BasicFunctionArguments(norvVeltisVersion oldest);

    // IRasterFunctionArguments2
    HRESULT GetValue(BSTR name, VARIANT* value) override;
    HRESULT PutValue(BSTR name, VARIANT value) override;
    HRESULT Remove(BSTR name) override;
    HRESULT RemoveAll() override;
    HRESULT get_Names(IStringArray** names) override;
    HRESULT get_Values(IVariantArray** values) override;
    HRESULT get_FileList(IStringArray** files) override;
    HRESULT Resolve(IRow* row, IPropertySet* values) override;
    HRESULT Update(IRow* row, IPropertySet* controls, IRasterFunctionArguments* templateArguments) override;
    HRESULT ToJSON(IJSONObject** json) override;
    HRESULT FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) override;

    // IPropertySet2: the list itself
    HRESULT get_Count(int32_t* count) override;
    HRESULT GetProperty(BSTR name, VARIANT* value) override;
    HRESULT GetProperties(VARIANT names, VARIANT* values) override;
    HRESULT GetAllProperties(VARIANT* names, VARIANT* values) override;
    HRESULT SetProperty(BSTR name, VARIANT value) override;
    HRESULT SetProperties(VARIANT names, VARIANT values) override;
    HRESULT IsEqual(IPropertySet* other, VARIANT_BOOL* equal) override;
    HRESULT RemoveProperty(BSTR name) override;
    HRESULT IsEqualNoCase(IPropertySet* other, VARIANT_BOOL* equal) override;

    HRESULT IsDirty() override;
    HRESULT Load(IStream* stream) override;
    HRESULT Save(IStream* stream, BOOL clearDirty) override;
    HRESULT GetSizeMax(ULARGE_INTEGER* size) override;
    HRESULT Serialize(IXMLSerializeData* data) override;  // E_NOTIMPL: derived classes call the overload with their type name
    HRESULT Deserialize(IXMLSerializeData* data) override;
    HRESULT get_MinNamespaceSupported(BSTR* text) override;
    HRESULT SerializeJSONObject(IPropertySet* options, IJSONObjectEx* json) override;
    HRESULT DeserializeJSONObject(IPropertySet* options, IJSONObjectEx* json) override;
    HRESULT get_TypeName(BSTR* name) override;

    // IBasePathSupport: the base folder of relative paths in the arguments; not stored
    HRESULT get_BasePath(BSTR* folder) override { return answer(m_basePath, folder); }
    HRESULT put_BasePath(BSTR folder) override { m_basePath = folder; return S_OK; }

protected:
    IRasterJSONConverter* Converter();
    HRESULT QueryFileList(IUnknown* value, IStringArray* files);
    HRESULT Save(IUnknown* object, IStream* stream, BOOL clearDirty);
    HRESULT Serialize(IXMLSerializeData* data, BSTR typeName);
    HRESULT SerializeJSONObject(IJSONObjectEx* json, IPropertySet* nameMap);  // nameMap: JSON keys by name; an empty string omits a value

    // S_FALSE, with null or the fallback, if the value is missing or cannot be converted. Exceptions: for an object of another type,
    // IRasterInfo and IMultidimensionalInfo return E_NOINTERFACE, and rstMosaicOperatorType returns E_INVALIDARG.
    HRESULT GetDereferencedValue(const wchar_t* name, VARIANT* value);
    HRESULT GetValue(const wchar_t* name, IUnknown** object);
    // baseName: an argument with a number that is subtracted from each element, unless the value is already an array object.
    HRESULT GetValue(const wchar_t* name, ILongArray** array, const wchar_t* baseName);
    HRESULT GetValue(const wchar_t* name, IStringArray** array);
    HRESULT GetValue(const wchar_t* name, IDoubleArray** array);
    HRESULT GetValue(const wchar_t* name, IPnt** point);
    HRESULT GetValue(const wchar_t* name, IEnvelope** envelope);
    HRESULT GetValue(const wchar_t* name, double* value, double fallback);
    HRESULT GetValue(const wchar_t* name, int32_t* value, int32_t fallback);
    HRESULT GetValue(const wchar_t* name, int16_t* value, int16_t fallback);
    HRESULT GetValue(const wchar_t* name, BSTR* text, const wchar_t* fallback);
    HRESULT GetValue(const wchar_t* name, ITable** table);  // E_FAIL: neither a location nor an object; null: the object is not a table
    HRESULT GetValue(const wchar_t* name, IGeometryArray** geometries);
    HRESULT GetValue(const wchar_t* name, IRasterInfo** info);
    HRESULT GetValue(const wchar_t* name, IMultidimensionalInfo** info);
    HRESULT GetValue(const wchar_t* name, rstMosaicOperatorType* type);

    // Read arguments from the members of a JSON object. listsBecomeArrays, takesScalars: see GetRasterValue. useRasterMember: if there is
    // no member `key`, "Raster" is read instead.
    HRESULT FromJSON(IJSONObject* json, const wchar_t* rasterKey, IRasterFunctionTemplateMapper* mapper, int32_t listsBecomeArrays,
                     int32_t takesScalars);
    HRESULT UpdateRasterValue(const wchar_t* key, IJSONObject* json, IRasterFunctionTemplateMapper* mapper, int32_t useRasterMember,
                              int32_t listsBecomeArrays, int32_t takesScalars);
    HRESULT TryGetValue(const wchar_t* key, IJSONObject* json, Variant& value);
    HRESULT UpdateValue(const wchar_t* name, IJSONObject* json, VARTYPE type);
    HRESULT UpdateLong(const wchar_t* name, IJSONObject* json) { return UpdateValue(name, json, VT_I4); }
    HRESULT UpdateDouble(const wchar_t* name, IJSONObject* json) { return UpdateValue(name, json, VT_R8); }
    HRESULT UpdateBoolean(const wchar_t* name, IJSONObject* json) { return UpdateValue(name, json, VT_BOOL); }
    HRESULT UpdateString(const wchar_t* name, IJSONObject* json) { return UpdateValue(name, json, VT_BSTR); }
    HRESULT UpdateArray(const wchar_t* name, IJSONObject* json, VARTYPE type);
    HRESULT UpdateLongArray(const wchar_t* name, IJSONObject* json) { return UpdateArray(name, json, VT_I4); }
    HRESULT UpdateDoubleArray(const wchar_t* name, IJSONObject* json) { return UpdateArray(name, json, VT_R8); }
    HRESULT UpdateStringArray(const wchar_t* name, IJSONObject* json) { return UpdateArray(name, json, VT_BSTR); }
    HRESULT UpdateTableValue(const wchar_t* name, IJSONObject* json);
    HRESULT TryUpdateValueFromJSON(const wchar_t* name, const wchar_t* key, IJSONObject* json, VARTYPE type, bool asStatisticsArray);
    HRESULT TryUpdateValueFromJSON(const wchar_t* name, IJSONObject* json, VARTYPE type, bool asStatisticsArray) {
        return TryUpdateValueFromJSON(name, name, json, type, asStatisticsArray);
    }

    String m_basePath;
    ComPtr<IPropertySet> m_properties;
    ComPtr<IRasterJSONConverter> m_converter;  // created on first use

private:  // shared by the typed getters
    template <class T> HRESULT GetNumber(const wchar_t* name, VARTYPE type, T VARIANT::*member, T* value, T fallback);
    template <class Kind> HRESULT GetArray(const wchar_t* name, typename Kind::Array** array, int32_t base = 0);
    template <class T> HRESULT GetObject(const wchar_t* name, BSTR jsonType, T** object);
};
}
