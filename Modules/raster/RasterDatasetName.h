#pragma once
#include "raster/raster.h"
#include "raster/BasicRasterName.h"

inline namespace tessarin {

// The persisted name of a stored raster dataset. It opens the dataset again, and reads and writes its metadata document.
class RasterDatasetName final
    : public ComObject<RasterDatasetName, BasicRasterName, IRasterDatasetName, INativeTypeInfo, IMetadata, IMetadataEdit> {
public:
    HRESULT Open(IUnknown** object) override;

    HRESULT GetClassID(GUID* clsid) override;
    HRESULT Load(IStream* stream) override;
    HRESULT Save(IStream* stream, BOOL clearDirty) override;

    using BasicRasterName::Serialize;
    HRESULT Serialize(IXMLSerializeData* data) override;
    HRESULT get_TypeName(BSTR* text) override;

    HRESULT get_NativeType(INativeType** type) override;
    HRESULT get_Metadata(IPropertySet** document) override;
    HRESULT put_Metadata(IPropertySet* document) override;
    HRESULT Synchronize(norvMetadataSyncAction action, int32_t interval) override;
    HRESULT get_CanEditMetadata(VARIANT_BOOL* can) override;

private:
    String documentPath();  // "<file>.xml"; empty for datasets without a file
    ComPtr<IWorkspace> geodatabase();  // the workspace, if it is a geodatabase, which stores the document itself; otherwise null
};
}
