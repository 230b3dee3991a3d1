#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Base of the names of raster datasets: small objects with which a dataset can be opened again. A derived class adds IUnknown (through
// ComObject), Open, and reading and writing streams.
class TESSARIN_API BasicRasterName
    : public Implements<IName, IDatasetName, IPersistStream, IXMLSerialize, IXMLVersionSupport, IJSONRasterSerialize> {
public:
    virtual ~BasicRasterName() = default;

    // IName
    HRESULT put_NameString(BSTR text) override;
    HRESULT get_NameString(BSTR* text) override;

    // IDatasetName
    HRESULT get_Name(BSTR* text) override;  // if the workspace was moved, the path in the name of a subdataset is updated
    HRESULT put_Name(BSTR text) override;
    HRESULT get_Type(norvDatasetType* type) override;
    HRESULT get_Category(BSTR* text) override;
    HRESULT put_Category(BSTR text) override;
    HRESULT get_WorkspaceName(IWorkspaceName** workspace) override;
    HRESULT putref_WorkspaceName(IWorkspaceName* workspace) override;
    HRESULT get_SubsetNames(IEnumDatasetName** names) override;

    // IPersistStream
    HRESULT IsDirty() override;
    HRESULT GetSizeMax(ULARGE_INTEGER* size) override;

    // IXMLSerialize, IXMLVersionSupport
    HRESULT Serialize(IXMLSerializeData* data) override;  // E_NOTIMPL: derived classes call the protected overload
    HRESULT Deserialize(IXMLSerializeData* data) override;
    HRESULT get_MinNamespaceSupported(BSTR* text) override;

    // IJSONRasterSerialize
    HRESULT SerializeJSONObject(IPropertySet* options, IJSONObjectEx* json) override;
    HRESULT DeserializeJSONObject(IPropertySet* options, IJSONObjectEx* json) override;
    HRESULT get_TypeName(BSTR* text) override;  // E_NOTIMPL

protected:
    HRESULT Serialize(IXMLSerializeData* data, const wchar_t* typeName);
    IRasterJSONConverter* Converter();  // borrowed; null if it cannot be created

    ComPtr<IWorkspaceName> workspaceName;
    String name, nameString, category;
    String fullPath;  // in folders: workspace path and name joined
    norvDatasetType datasetType = norvDatasetTypeRaster;
    ComPtr<IRasterJSONConverter> jsonConverter;

private:
    ComPtr<IWorkspaceName> storableWorkspaceName() const;  // without the connection properties of remote databases
};
}
