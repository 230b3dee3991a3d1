#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// Opens objects identified by a string: a path, a URL, the name of a subdataset, or a complete JSON or XML document.
struct IDatasetOpener : IUnknown {
    static constexpr GUID iid = "{794D1BA2-5152-4F68-B631-7B8D18631620}"_guid;
    virtual HRESULT OpenDataset(VARIANT location, IDataset** dataset) = 0;  // location: VT_BSTR
    virtual HRESULT OpenTable(BSTR location, IUnknown** table) = 0;  // null when there is none
    virtual HRESULT OpenObject(BSTR location, IUnknown** object) = 0;  // null and S_OK if the location identifies nothing
    virtual HRESULT get_Location(VARIANT object, BSTR* location) = 0;  // object: a dataset or name; S_FALSE if it has no location
    virtual HRESULT CreateName(BSTR location, IUnknown** name) = 0;  // an IName and IDatasetName
};
inline constexpr GUID CLSID_DatasetOpener = "{4488B2C0-1BFB-4C9A-9D75-FA62DACF471C}"_guid;

// Keeps datasets open that were opened from URLs, and finds them by their paths.
struct IDataSourceCache : IUnknown {
    static constexpr GUID iid = "{B323B8F2-17AF-4531-80E5-BF1C3BD3970C}"_guid;
    virtual HRESULT put_Limit(int32_t entries) = 0;  // 10 by default; the oldest is removed first
    virtual HRESULT Lookup(VARIANT path, IUnknown** object) = 0;  // path: VT_BSTR, matched exactly; null and S_FALSE when there is none
    virtual HRESULT Add(VARIANT path, IUnknown* object) = 0;  // called when a dataset is opened from a URL
    virtual HRESULT Clear() = 0;
};
// The cache that this thread uses.
struct IDataSourceContext : IUnknown {
    static constexpr GUID iid = "{7F98D1FB-4393-45EE-A27E-C375E024D603}"_guid;
    virtual HRESULT get_Cache(IDataSourceCache** cache) = 0;  // null and S_OK if there is none, as by default
    virtual HRESULT putref_Cache(IDataSourceCache* cache) = 0;  // null removes it
};
inline constexpr GUID CLSID_DataSourceContext = "{F227EA76-E2D7-43C1-A4BD-536CE500E275}"_guid;
inline constexpr GUID CLSID_DataSourceCache   = "{550BDDC6-6DA2-436A-B3D8-19B16F1819E7}"_guid;

// Records the new locations of moved data for the whole process, so that data from one folder stay together. Filled by
// RasterUtil::GetNewPath (paths/QueryPaths.h). key: the old folder, or the complete path of a dataset in an .mdb file.
struct IPathMap : IUnknown {
    static constexpr GUID iid = "{C5CA65DB-4F67-47E6-A076-5327E3DBBD77}"_guid;
    virtual HRESULT GetNewPath(BSTR key, BSTR* path) = 0;  // null and S_FALSE if none is recorded
    virtual HRESULT GetBaseFolder(BSTR key, BSTR* folder) = 0;  // null and S_FALSE if none is recorded
    virtual HRESULT Record(BSTR key, BSTR newPath, BSTR baseFolder) = 0;  // baseFolder: the new folder that contains newPath
};
inline constexpr GUID CLSID_PathMap = "{B0A99C9E-3D77-475A-80A9-2F909AB2B502}"_guid;

// Finds data that have moved. The class in this library never finds any, and returns S_FALSE.
struct IPathRepair : IUnknown {
    static constexpr GUID iid = "{CFC7E9A2-2941-4832-92FF-9F21F2566951}"_guid;
    virtual HRESULT Repair(BSTR storedPath, BSTR* repairedPath) = 0;
};
inline constexpr GUID CLSID_PathRepair = "{C012229B-6FD7-4610-9130-002A588BF177}"_guid;

// Lists the files of a folder.
struct IFileFinder : IUnknown {
    static constexpr GUID iid = "{9781B5AF-25B0-4648-868D-3881800422B7}"_guid;
    virtual HRESULT put_Folder(BSTR folder) = 0;
    virtual HRESULT put_Pattern(BSTR pattern) = 0;  // "*.rft.xml", case-insensitive
    virtual HRESULT put_Recursive(VARIANT_BOOL recursive) = 0;
    virtual HRESULT Next(VARIANT* path) = 0;  // VT_BSTR, in sorted order; begins with the folder as it was set. S_FALSE at the end
};
inline constexpr GUID CLSID_FileFinder = "{5680B18A-1F7A-4B60-BE7A-FD64D6242760}"_guid;

// An existing file or folder.
struct IFileObject : IUnknown {
    static constexpr GUID iid = "{4331A5B5-8089-4E44-AF9C-198D4C062B99}"_guid;
    virtual HRESULT put_Path(BSTR path) = 0;  // DATASET_E_MISSING if it exists neither on disk nor in a cloud store
    virtual HRESULT get_Path(BSTR* path) = 0;
};
// Whether an object has a file at all.
struct IFileObjectKind : IUnknown {
    static constexpr GUID iid = "{0CDBF599-3FE7-449E-899F-DAA152888D61}"_guid;
    virtual HRESULT get_HasNoFile(VARIANT_BOOL* hasNone) = 0;  // false for CLSID_FileObject
};
// Implements IFileObject, IFileObjectKind and IName, which opens the raster dataset.
inline constexpr GUID CLSID_FileObject = "{6AF6A19A-A4A1-41F4-8519-839068D2A668}"_guid;

// Sorts the entries of each folder for a FolderIterator (paths/FolderIterator.h). Not implemented in this library: programs provide their
// own.
struct IFolderSort : IUnknown {
    static constexpr GUID iid = "{8986DDF2-1BF2-40C4-BD36-62DAD4A1D4B1}"_guid;
    virtual HRESULT Sort(IStringArray* fullPaths) = 0;  // in place; if it fails, FolderIterator::Next returns the error
};

}
