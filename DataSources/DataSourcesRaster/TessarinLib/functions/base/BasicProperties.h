#pragma once
#include "frame/CommandBases.h"
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Base class of objects that consist only of named values. Copies share the values until RemoveAll.
class TESSARIN_API BasicProperties : public Implements<BasicDocumentVersionSupport, IPersistStream, IXMLSerialize, IXMLVersionSupport> {
public:
    BasicProperties(norvVeltisVersion minVersion, const wchar_t* minNamespace);

    HRESULT GetValue(BSTR name, VARIANT* value);
    HRESULT PutValue(BSTR name, VARIANT value);
    HRESULT Remove(BSTR name);
    HRESULT RemoveAll();

    // Converted to the type of `value`. S_FALSE, with null or the fallback, if the value is missing or cannot be converted.
    HRESULT GetValue(BSTR name, IUnknown** object);
    HRESULT GetValue(BSTR name, double* value, double fallback);
    HRESULT GetValue(BSTR name, int32_t* value, int32_t fallback);
    HRESULT GetValue(BSTR name, int16_t* value, int16_t fallback);
    HRESULT GetValue(BSTR name, BSTR* value, const wchar_t* fallback);

    HRESULT IsDirty() override;
    HRESULT Load(IStream* stream) override;
    HRESULT Save(IStream* stream, BOOL clearDirty) override;
    HRESULT GetSizeMax(ULARGE_INTEGER* size) override;
    HRESULT Serialize(IXMLSerializeData* data) override;  // E_NOTIMPL: derived classes call the overload with their type name
    HRESULT Deserialize(IXMLSerializeData* data) override;
    HRESULT get_MinNamespaceSupported(BSTR* text) override;

protected:
    HRESULT Serialize(IXMLSerializeData* data, BSTR typeName);
    HRESULT Save(IUnknown* object, IStream* stream, BOOL clearDirty);

    ComPtr<IPropertySet> m_properties;
    String m_minNamespace;
};

}
