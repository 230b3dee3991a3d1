#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// the one entry by which texts become datasets: paths, subdataset names, addresses, whole
// JSON and XML texts. Files ".wvf" and ".wvfx" open as function raster datasets (CLSID_FunctionRasterDatasetName, function). The class
// stands in Modules/catalog/ and uses the library's path functions.
struct IDatasetOpener : IUnknown {
    static constexpr GUID iid = "{794D1BA2-5152-4F68-B631-7B8D18631620}"_guid;
    virtual HRESULT OpenDataset(VARIANT location, IDataset** dataset) = 0;  // VT_BSTR; callers hand the code on
    virtual HRESULT OpenTable(BSTR location, IUnknown** table) = 0;  // null when it cannot
    virtual HRESULT OpenObject(BSTR location, IUnknown** object) = 0;  // S_OK and null when the text opens nothing
    virtual HRESULT get_Location(VARIANT object, BSTR* location) = 0;  // S_OK only when the object (dataset or name) has one, else S_FALSE
    virtual HRESULT CreateName(BSTR location, IUnknown** name) = 0;  // answers IName and IDatasetName; its workspace name opens
};
inline constexpr GUID CLSID_DatasetOpener = "{4488B2C0-1BFB-4C9A-9D75-FA62DACF471C}"_guid;

// datasets opened from addresses, kept by path while a caller holds them.
struct IDataSourceCache : IUnknown {
    static constexpr GUID iid = "{B323B8F2-17AF-4531-80E5-BF1C3BD3970C}"_guid;
    virtual HRESULT put_Limit(int32_t entries) = 0;  // callers set 10; the oldest entry goes first
    virtual HRESULT Lookup(VARIANT path, IUnknown** object) = 0;  // VT_BSTR, exact text; S_FALSE and null when absent
    virtual HRESULT Add(VARIANT path, IUnknown* object) = 0;  // done by the GDAL dataset object after it opened an address
    virtual HRESULT Clear() = 0;
};
struct IDataSourceContext : IUnknown {  // one cache a thread, shared by all context objects
    static constexpr GUID iid = "{7F98D1FB-4393-45EE-A27E-C375E024D603}"_guid;
    virtual HRESULT get_Cache(IDataSourceCache** cache) = 0;  // S_OK and null when none is installed, as at the start
    virtual HRESULT putref_Cache(IDataSourceCache* cache) = 0;  // null takes it out
};
inline constexpr GUID CLSID_DataSourceContext = "{F227EA76-E2D7-43C1-A4BD-536CE500E275}"_guid;
inline constexpr GUID CLSID_DataSourceCache   = "{550BDDC6-6DA2-436A-B3D8-19B16F1819E7}"_guid;

struct IPathMap : IUnknown {  // where moved data went. One content a process, guarded
    static constexpr GUID iid = "{C5CA65DB-4F67-47E6-A076-5327E3DBBD77}"_guid;
    virtual HRESULT GetNewPath(BSTR key, BSTR* path) = 0;  // S_FALSE (1) when there is none
    virtual HRESULT GetBaseFolder(BSTR key, BSTR* folder) = 0;  // the same
    virtual HRESULT Record(BSTR key, BSTR newPath, BSTR baseFolder) = 0;
};
inline constexpr GUID CLSID_PathMap = "{B0A99C9E-3D77-475A-80A9-2F909AB2B502}"_guid;

struct IPathRepair : IUnknown {  // finds data that moved
    static constexpr GUID iid = "{CFC7E9A2-2941-4832-92FF-9F21F2566951}"_guid;
    virtual HRESULT Repair(BSTR storedPath, BSTR* repairedPath) = 0;  // S_OK only when it found one; S_FALSE nothing known
};
inline constexpr GUID CLSID_PathRepair = "{C012229B-6FD7-4610-9130-002A588BF177}"_guid;

struct IFileFinder : IUnknown {  // lists the files of a folder
    static constexpr GUID iid = "{9781B5AF-25B0-4648-868D-3881800422B7}"_guid;
    virtual HRESULT put_Folder(BSTR folder) = 0;
    virtual HRESULT put_Pattern(BSTR pattern) = 0;  // "*.rft.xml", any letter case
    virtual HRESULT put_Recursive(VARIANT_BOOL recursive) = 0;
    virtual HRESULT Next(VARIANT* path) = 0;  // VT_BSTR full path, sorted; S_FALSE at the end
};
inline constexpr GUID CLSID_FileFinder = "{5680B18A-1F7A-4B60-BE7A-FD64D6242760}"_guid;

struct IFileObject : IUnknown {  // a file or folder that exists
    static constexpr GUID iid = "{4331A5B5-8089-4E44-AF9C-198D4C062B99}"_guid;
    virtual HRESULT put_Path(BSTR path) = 0;  // refused (DATASET_E_MISSING) when no such file or folder exists, on disk or in a store
    virtual HRESULT get_Path(BSTR* path) = 0;
};
struct IFileObjectKind : IUnknown {
    static constexpr GUID iid = "{0CDBF599-3FE7-449E-899F-DAA152888D61}"_guid;
    virtual HRESULT get_HasNoFile(VARIANT_BOOL* hasNone) = 0;  // true for kinds without a file of their own
};
// IFileObject, IFileObjectKind, IName (opens the raster dataset)
inline constexpr GUID CLSID_FileObject = "{6AF6A19A-A4A1-41F4-8519-839068D2A668}"_guid;

struct IFolderSort : IUnknown {  // supplied by callers
    static constexpr GUID iid = "{8986DDF2-1BF2-40C4-BD36-62DAD4A1D4B1}"_guid;
    virtual HRESULT Sort(IStringArray* fullPaths) = 0;  // in place; a failure ends the caller's step
};

}
