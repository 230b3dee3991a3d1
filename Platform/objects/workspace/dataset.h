#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

struct IWorkspace; struct IEnumDataset;
// An object with a name in a workspace: a raster dataset, a band, a table, or the workspace itself.
struct IDataset : IUnknown {
    static constexpr GUID iid = "{2D04C042-7766-11D0-B77D-00805F7CED21}"_guid;
    virtual HRESULT get_Name(BSTR* name) = 0;
    // A name that can be stored, and opens the dataset again; may be null. Each call returns a new name, except for computed datasets:
    // these return their live name, and changing it changes the dataset.
    virtual HRESULT get_FullName(IName** name) = 0;
    virtual HRESULT get_BrowseName(BSTR* name) = 0;  // for display
    virtual HRESULT put_BrowseName(BSTR name) = 0;
    virtual HRESULT get_Type(norvDatasetType* type) = 0;
    virtual HRESULT get_Category(BSTR* category) = 0;
    virtual HRESULT get_Subsets(IEnumDataset** subsets) = 0;  // the bands of a raster dataset
    virtual HRESULT get_Workspace(IWorkspace** workspace) = 0;  // null and a failure if the dataset is in no workspace
    virtual HRESULT get_PropertySet(IPropertySet** properties) = 0;
    virtual HRESULT CanCopy(VARIANT_BOOL* can) = 0;
    // Copying a raster file into a folder never replaces a file, unlike ISaveAs: DATASET_E_EXISTS. Other copies may replace a raster.
    virtual HRESULT Copy(BSTR name, IWorkspace* workspace, IDataset** copy) = 0;
    virtual HRESULT CanDelete(VARIANT_BOOL* can) = 0;
    virtual HRESULT Delete() = 0;  // with all its files; E_PENDING while another object has a raster file open
    virtual HRESULT CanRename(VARIANT_BOOL* can) = 0;
    virtual HRESULT Rename(BSTR name) = 0;  // for files, with the extension: "north.tif"
};

// Iterates over datasets.
struct IEnumDataset : IUnknown {
    static constexpr GUID iid = "{85C43972-2E91-4E01-AA6D-EA0F0655B4D3}"_guid;
    virtual HRESULT Next(IDataset** dataset) = 0;  // null and S_FALSE at the end
    virtual HRESULT Reset() = 0;
};

// The storage format of a dataset.
struct INativeType : IUnknown {
    static constexpr GUID iid = "{2A68D964-5CFE-4A2C-A396-616E992170A4}"_guid;
    virtual HRESULT get_DatasetType(norvDatasetType* type) = 0;
    virtual HRESULT get_Name(BSTR* name) = 0;
};
// Implemented by raster datasets, bands and dataset names.
struct INativeTypeInfo : IUnknown {
    static constexpr GUID iid = "{530085C6-5D1B-489E-B006-6ED80F3E3845}"_guid;
    virtual HRESULT get_NativeType(INativeType** type) = 0;  // null and S_FALSE when there is none
};
// The storage format of a dataset with a given type and name. Implemented by geodatabases.
struct INativeTypeSource : IUnknown {
    static constexpr GUID iid = "{284ACC00-8EDF-4E95-8130-CF9D00B5ADAE}"_guid;
    virtual HRESULT get_NativeType(norvDatasetType type, BSTR name, INativeType** nativeType) = 0;
};

// Excludes a dataset from events. Not implemented in this library.
struct IDatasetSkipEvents : IUnknown {
    static constexpr GUID iid = "{74855C7E-798A-463C-9EB1-C9DC3C33E69A}"_guid;
    virtual HRESULT get_SkipEvents(VARIANT_BOOL* skip) = 0;
};
// Represents a receiver of a workspace's events. This library sends no events, and only passes the object on.
struct IWorkspaceEvents : IUnknown {
    static constexpr GUID iid = "{557120B1-7F6B-49B3-8AFD-7EF318C3E659}"_guid;
};
// Connects an event sink to a workspace, one at a time.
struct IConnectionHelper : IUnknown {
    static constexpr GUID iid = "{5A3F40DE-F53F-408E-AB91-8E3C9B4F0C67}"_guid;
    virtual HRESULT get_Connection(IUnknown** sink) = 0;  // null if there is none
    virtual HRESULT Connect(IWorkspace* workspace, IUnknown* sink) = 0;
    virtual HRESULT Disconnect(IWorkspace* workspace) = 0;
};
inline constexpr GUID CLSID_ConnectionHelper = "{D5FB2BF0-2BB2-4432-82E9-57AD9EF0E66C}"_guid;

}
