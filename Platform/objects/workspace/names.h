#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

struct IName : IUnknown {
    static constexpr GUID iid = "{4BA33331-D55F-11D1-8882-0000F877762D}"_guid;
    virtual HRESULT put_NameString(BSTR text) = 0;  // "Raster Workspace = <path>;" after a path was rewritten
    virtual HRESULT get_NameString(BSTR* text) = 0;  // may be empty
    virtual HRESULT Open(IUnknown** object) = 0;  // fails when the data are gone
};

struct IWorkspaceName : IUnknown {
    static constexpr GUID iid = "{FADD975C-E36F-11D1-AA81-00C04FA33A15}"_guid;
    virtual HRESULT get_PathName(BSTR* path) = 0;  // folder, database or connection file
    virtual HRESULT put_PathName(BSTR path) = 0;
    virtual HRESULT get_BrowseName(BSTR* name) = 0;
    virtual HRESULT put_BrowseName(BSTR name) = 0;
    virtual HRESULT get_WorkspaceFactoryProgID(BSTR* progId) = 0;  // a name of the table under "Workspace factories"
    virtual HRESULT put_WorkspaceFactoryProgID(BSTR progId) = 0;
    virtual HRESULT get_Type(norvWorkspaceType* type) = 0;  // by the factory: folders 0, geodatabases and memory 1, ".quv" 2
    virtual HRESULT get_ConnectionString(BSTR* text) = 0;  // "SERVER=...;USER=...;ENCRYPTED_PASSWORD=...", unparsed
    virtual HRESULT put_ConnectionString(BSTR text) = 0;
};

// With null the name forgets server, user and password:
// done on a copy before a remote database's name is written as XML.
struct IWorkspaceNameConnection : IUnknown {
    static constexpr GUID iid = "{5A35000F-E371-11D1-AA82-00C04FA33A15}"_guid;
    virtual HRESULT get_ConnectionProperties(IPropertySet** properties) = 0;
    virtual HRESULT putref_ConnectionProperties(IPropertySet* properties) = 0;
};

// WorkspaceName ("IWorkspaceName / IName", workspace name class): IWorkspaceName, IName, IWorkspaceNameConnection, IClone,
// IPersistStream, IXMLSerialize (type "WorkspaceName"), IJSONRasterSerialize. New: empty, raster folder factory, type 0.
// Open makes the factory from its program identifier and opens the path, or the connection text when there is one.
inline constexpr GUID CLSID_WorkspaceName = "{5A350011-E371-11D1-AA82-00C04FA33A15}"_guid;

struct IEnumDatasetName;
struct IDatasetName : IUnknown {
    static constexpr GUID iid = "{89E75917-C287-11D1-AA77-00C04FA33A15}"_guid;
    virtual HRESULT get_Name(BSTR* name) = 0;  // inside its workspace
    virtual HRESULT put_Name(BSTR name) = 0;
    virtual HRESULT get_Type(norvDatasetType* type) = 0;
    virtual HRESULT get_Category(BSTR* category) = 0;
    virtual HRESULT put_Category(BSTR category) = 0;
    // the object itself: when data moved, its path is changed in place. So no two names share one, and who remembers it by its address
    // keeps a reference
    virtual HRESULT get_WorkspaceName(IWorkspaceName** workspace) = 0;
    virtual HRESULT putref_WorkspaceName(IWorkspaceName* workspace) = 0;
    virtual HRESULT get_SubsetNames(IEnumDatasetName** names) = 0;  // E_NOTIMPL
};

struct IEnumDatasetName : IUnknown {
    static constexpr GUID iid = "{FF297005-70F5-4AA6-851A-CCBC5ED4024C}"_guid;
    virtual HRESULT Next(IDatasetName** name) = 0;  // S_FALSE and null at the end
    virtual HRESULT Reset() = 0;
};

// 15 = all rights. In a remote database any other mask means read-only.
struct IDatasetNamePermission : IUnknown {
    static constexpr GUID iid = "{D8060DDB-12FD-442A-9AB8-D30CFDCBD390}"_guid;
    virtual HRESULT get_Permission(int32_t* mask) = 0;
};

// TableName (table name): IName, IDatasetName, IClone, IPersistStream. Open gives the table, through the workspace's ITableWorkspace.
inline constexpr GUID CLSID_TableName = "{4A1B86A6-2304-44A3-9B4C-C60614B2C547}"_guid;
// MosaicDatasetName (mosaic dataset name): IDatasetName, IName, IClone, IPersistStream; type 29. Open gives an object that answers
// IMosaicDataset.
inline constexpr GUID CLSID_MosaicDatasetName = "{5CD5BB6D-6549-429E-80F4-0DD4731198D1}"_guid;
// Names of raster datasets come from the datasets themselves (IDataset::get_FullName).

// an object that refers to a dataset through a name.
// Such an object also answers IName and is opened afresh on every lock attempt.
struct INameHolder : IUnknown {
    static constexpr GUID iid = "{8911E302-D22B-42CB-B994-D3774B276460}"_guid;
    virtual HRESULT get_Name(IName** name) = 0;
    virtual HRESULT putref_Name(IName* name) = 0;
};

struct ILocation : IUnknown {
    static constexpr GUID iid = "{E2C87DF0-33D9-4A47-9B67-FA54B2FD7966}"_guid;
    virtual HRESULT get_Location(BSTR* text) = 0;
};

}
