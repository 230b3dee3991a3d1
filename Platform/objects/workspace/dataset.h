#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

struct IWorkspace; struct IEnumDataset;
struct IDataset : IUnknown {
    static constexpr GUID iid = "{2D04C042-7766-11D0-B77D-00805F7CED21}"_guid;
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT get_FullName(IName** name) = 0;  // a persistable name, new on every call, with a workspace name of its own; may be null
    virtual HRESULT get_BrowseName(BSTR* name) = 0;  // for display; becomes a file name when a product is saved
    virtual HRESULT put_BrowseName(BSTR name) = 0;
    virtual HRESULT get_Type(norvDatasetType* type) = 0;
    virtual HRESULT get_Category(BSTR* category) = 0;
    virtual HRESULT get_Subsets(IEnumDataset** subsets) = 0;  // the bands of a raster dataset
    virtual HRESULT get_Workspace(IWorkspace** workspace) = 0;
    virtual HRESULT get_PropertySet(IPropertySet** properties) = 0;
    virtual HRESULT CanCopy(VARIANT_BOOL* can) = 0;
    virtual HRESULT Copy(BSTR name, IWorkspace* workspace, IDataset** copy) = 0;
    virtual HRESULT CanDelete(VARIANT_BOOL* can) = 0;
    virtual HRESULT Delete() = 0;
    virtual HRESULT CanRename(VARIANT_BOOL* can) = 0;
    virtual HRESULT Rename(BSTR name) = 0;
};
// The complete name (full path) of a raster dataset is IRasterDataset::get_CompleteName. CanCopy and Copy stand there too, with the
// same signatures: one function serves both.

struct IEnumDataset : IUnknown {
    static constexpr GUID iid = "{85C43972-2E91-4E01-AA6D-EA0F0655B4D3}"_guid;
    virtual HRESULT Next(IDataset** dataset) = 0;  // S_FALSE and null at the end
    virtual HRESULT Reset() = 0;
};

struct INativeType : IUnknown {  // the form in which a dataset is stored ("native type")
    static constexpr GUID iid = "{2A68D964-5CFE-4A2C-A396-616E992170A4}"_guid;
    virtual HRESULT get_DatasetType(norvDatasetType* type) = 0;
    virtual HRESULT get_Name(BSTR* name) = 0;
};
struct INativeTypeInfo : IUnknown {  // of datasets, bands and dataset names
    static constexpr GUID iid = "{530085C6-5D1B-489E-B006-6ED80F3E3845}"_guid;
    virtual HRESULT get_NativeType(INativeType** type) = 0;  // S_FALSE and null when there is none
};
struct INativeTypeSource : IUnknown {  // of workspaces; a band asks with type 13 and its name
    static constexpr GUID iid = "{284ACC00-8EDF-4E95-8130-CF9D00B5ADAE}"_guid;
    virtual HRESULT get_NativeType(norvDatasetType type, BSTR name, INativeType** nativeType) = 0;
};

struct IDatasetSkipEvents : IUnknown {  // true leaves the dataset out of event wiring
    static constexpr GUID iid = "{74855C7E-798A-463C-9EB1-C9DC3C33E69A}"_guid;
    virtual HRESULT get_SkipEvents(VARIANT_BOOL* skip) = 0;
};
struct IWorkspaceEvents : IUnknown {  // event sink; held and handed on only
    static constexpr GUID iid = "{557120B1-7F6B-49B3-8AFD-7EF318C3E659}"_guid;
};
struct IConnectionHelper : IUnknown {  // keeps at most one event connection
    static constexpr GUID iid = "{5A3F40DE-F53F-408E-AB91-8E3C9B4F0C67}"_guid;
    virtual HRESULT get_Connection(IUnknown** sink) = 0;  // null when not connected
    virtual HRESULT Connect(IWorkspace* workspace, IUnknown* sink) = 0;
    virtual HRESULT Disconnect(IWorkspace* workspace) = 0;
};
inline constexpr GUID CLSID_ConnectionHelper = "{D5FB2BF0-2BB2-4432-82E9-57AD9EF0E66C}"_guid;

}
