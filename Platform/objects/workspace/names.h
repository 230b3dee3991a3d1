#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// Identifies an object that can be opened later, also after the name was stored.
struct IName : IUnknown {
    static constexpr GUID iid = "{4BA33331-D55F-11D1-8882-0000F877762D}"_guid;
    virtual HRESULT put_NameString(BSTR text) = 0;  // for a workspace whose path was replaced: "Raster Workspace = <path>;"
    virtual HRESULT get_NameString(BSTR* text) = 0;  // may be empty
    virtual HRESULT Open(IUnknown** object) = 0;  // fails if the object no longer exists
};

// The name of a workspace: its factory and location.
struct IWorkspaceName : IUnknown {
    static constexpr GUID iid = "{FADD975C-E36F-11D1-AA81-00C04FA33A15}"_guid;
    virtual HRESULT get_PathName(BSTR* path) = 0;  // folder, database or connection file
    virtual HRESULT put_PathName(BSTR path) = 0;
    virtual HRESULT get_BrowseName(BSTR* name) = 0;
    virtual HRESULT put_BrowseName(BSTR name) = 0;
    // "norvDataSourcesRaster.RasterWorkspaceFactory"; WorkspaceKinds.h lists them all
    virtual HRESULT get_WorkspaceFactoryProgID(BSTR* progId) = 0;
    virtual HRESULT put_WorkspaceFactoryProgID(BSTR progId) = 0;
    virtual HRESULT get_Type(norvWorkspaceType* type) = 0;  // the type of the factory's workspaces
    virtual HRESULT get_ConnectionString(BSTR* text) = 0;  // "SERVER=...;USER=...;ENCRYPTED_PASSWORD=..."
    virtual HRESULT put_ConnectionString(BSTR text) = 0;
};

// The connection of an IWorkspaceName as single properties. Setting null removes server, user and password.
struct IWorkspaceNameConnection : IUnknown {
    static constexpr GUID iid = "{5A35000F-E371-11D1-AA82-00C04FA33A15}"_guid;
    virtual HRESULT get_ConnectionProperties(IPropertySet** properties) = 0;
    virtual HRESULT putref_ConnectionProperties(IPropertySet* properties) = 0;
};

// By default a raster folder without a path. Open uses get_ConnectionProperties if there is a connection string, or if connection
// properties are set without a path; otherwise the path. Implements IWorkspaceName, IName, IWorkspaceNameConnection, IClone,
// IPersistStream, IXMLSerialize and IJSONRasterSerialize.
inline constexpr GUID CLSID_WorkspaceName = "{5A350011-E371-11D1-AA82-00C04FA33A15}"_guid;

struct IEnumDatasetName;
// The name of a dataset inside its workspace.
struct IDatasetName : IUnknown {
    static constexpr GUID iid = "{89E75917-C287-11D1-AA77-00C04FA33A15}"_guid;
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT put_Name(BSTR name) = 0;
    virtual HRESULT get_Type(norvDatasetType* type) = 0;
    virtual HRESULT get_Category(BSTR* category) = 0;
    virtual HRESULT put_Category(BSTR category) = 0;
    // The live object: if data have moved, its path is changed in place. Therefore no two dataset names share a workspace name.
    virtual HRESULT get_WorkspaceName(IWorkspaceName** workspace) = 0;
    virtual HRESULT putref_WorkspaceName(IWorkspaceName* workspace) = 0;
    virtual HRESULT get_SubsetNames(IEnumDatasetName** names) = 0;  // E_NOTIMPL
};

// Iterates over names.
struct IEnumDatasetName : IUnknown {
    static constexpr GUID iid = "{FF297005-70F5-4AA6-851A-CCBC5ED4024C}"_guid;
    virtual HRESULT Next(IDatasetName** name) = 0;  // null and S_FALSE at the end
    virtual HRESULT Reset() = 0;
};

// The operations allowed on a dataset: 15 is all. Not implemented in this library.
struct IDatasetNamePermission : IUnknown {
    static constexpr GUID iid = "{D8060DDB-12FD-442A-9AB8-D30CFDCBD390}"_guid;
    virtual HRESULT get_Permission(int32_t* mask) = 0;
};

// The name of a table. Implements IDatasetName, IName, IClone and IPersistStream. Raster datasets return their names themselves
// (IDataset::get_FullName).
inline constexpr GUID CLSID_TableName = "{4A1B86A6-2304-44A3-9B4C-C60614B2C547}"_guid;
// The name of a mosaic dataset. Implements the interfaces of CLSID_TableName. No workspace in this library contains one: Open returns
// DATASET_E_MISSING.
inline constexpr GUID CLSID_MosaicDatasetName = "{5CD5BB6D-6549-429E-80F4-0DD4731198D1}"_guid;

// Refers to a dataset by a name, which can be changed. Implemented by the items of IRasterSources (pixels/access.h).
struct INameHolder : IUnknown {
    static constexpr GUID iid = "{8911E302-D22B-42CB-B994-D3774B276460}"_guid;
    virtual HRESULT get_Name(IName** name) = 0;
    virtual HRESULT putref_Name(IName* name) = 0;
};

// The location of an object. Not implemented in this library.
struct ILocation : IUnknown {
    static constexpr GUID iid = "{E2C87DF0-33D9-4A47-9B67-FA54B2FD7966}"_guid;
    virtual HRESULT get_Location(BSTR* text) = 0;
};

}
