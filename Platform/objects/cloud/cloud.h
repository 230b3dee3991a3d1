#pragma once
#include "com/unknown.h"
#include "objects/forward.h"
#include "os/files.h"

inline namespace tessarin {

// Recognises paths in cloud storage.
struct ICloudPathClassifier : IUnknown {
    static constexpr GUID iid = "{283A6CA6-4B32-4DEA-9FAA-57E629965AFE}"_guid;
    // S_OK only for paths in an object store: /vsis3/, /vsiaz/, /vsiadls/, /vsigs/, /vsioss/, /vsiswift/, /vsiwebhdfs/, each also as
    // "..._streaming". S_FALSE for archives, /vsicurl/, /vsimem/, web addresses and all other paths. inCloud may be null.
    virtual HRESULT Test(BSTR path, VARIANT_BOOL* inCloud) = 0;
    // Raster stores are not supported: returns S_FALSE and null.
    virtual HRESULT MapRasterStoreLocation(BSTR relative, BSTR* location) = 0;
};
inline constexpr GUID CLSID_CloudPathClassifier = "{3AA17A49-B95F-4FD0-AF9A-C66BD4D225FF}"_guid;

struct ICloudFile : IUnknown {  // an open file of a store
    static constexpr GUID iid = "{0AB310B6-369D-4DA5-B14A-2AC5F3C1C8F4}"_guid;
    virtual HRESULT get_Length(int64_t* length) = 0;
    virtual HRESULT Seek(int64_t offset, int32_t origin) = 0;  // 0 start, 1 current, 2 end
    virtual HRESULT Tell(int64_t* position) = 0;
    virtual HRESULT Read(void* buffer, int32_t size, int32_t count, int32_t* read) = 0;  // at the end S_OK, and read is less than count
    virtual HRESULT Write(const void* buffer, int32_t size, int32_t count, int32_t* written) = 0;
    virtual HRESULT Close() = 0;  // returns an error if the upload failed; releasing the object also closes the file
};

// Accesses a store. Objects of this store and of others are identified by their GDAL paths, or by paths through a connection file ".ywq"
// ("/data/store.ywq/dir/a.tif"). ICloudCopier accepts the same paths.
struct IRasterCloudStorage : IUnknown {
    static constexpr GUID iid = "{72E9A28F-6E80-4671-B263-98EFAD51D3C4}"_guid;
    virtual HRESULT OpenStream(BSTR object, BSTR mode, IStream** stream) = 0;  // mode "r" or "w"
    virtual HRESULT FileExists(BSTR object, VARIANT_BOOL* exists) = 0;
    virtual HRESULT FolderExists(BSTR object, VARIANT_BOOL* exists) = 0;
    virtual HRESULT DeleteFile(BSTR object) = 0;
    virtual HRESULT UploadFile(BSTR localPath, BSTR object, int32_t flags) = 0;  // replaces; flags are ignored
    virtual HRESULT DownloadFile(BSTR object, BSTR localPath, int32_t flags) = 0;  // replaces, creates missing folders; flags are ignored
    virtual HRESULT OpenConnectionFile(BSTR path) = 0;  // a ".ywq" file
    virtual HRESULT get_ConnectionDescription(IJSONObject** description) = 0;  // a copy of the file's content: root, endpoint, options
    virtual HRESULT get_Root(BSTR* text) = 0;  // the prefix of object paths in this store; empty for plain "/vsi" paths
    virtual HRESULT get_CopyContext(IUnknown** context) = 0;  // S_OK and null
    virtual HRESULT OpenFile(BSTR object, BSTR mode, ICloudFile** file) = 0;  // mode "rb" or "wb"
    virtual HRESULT MoveFile(BSTR object, BSTR destination) = 0;
    virtual HRESULT Stat(BSTR object, struct _stat64* info) = 0;  // the structure of os/files.h
};
// Handles any "/vsi" path without OpenConnectionFile.
inline constexpr GUID CLSID_RasterCloudStorage = "{AA3E2B0D-4CD4-4238-8DDC-74B194052B33}"_guid;

// Finds the store of a path, and the object's path in it: part2 + root + part1 + part3 without separators, where root is the get_Root of
// the store. For a path through a ".ywq" file, the store is that of the file, and part1 is the rest of the path ("/dir/a.tif"). For a
// "/vsi..." path, part3 is the path itself; for a web address, it is "/vsicurl/" and the address. Other parts are empty.
struct ICloudStoreConnector : IUnknown {
    static constexpr GUID iid = "{27E5F07B-6498-4D8B-BDBC-71064CF25F2D}"_guid;
    virtual HRESULT Open(BSTR path, int32_t flags) = 0;  // flags are ignored; DATASET_E_MISSING: the path is not in a store
    virtual HRESULT get_ConnectionPath(BSTR* text) = 0;  // the ".ywq" file or empty; text may be null
    virtual HRESULT get_Storage(IUnknown** storage) = 0;  // implements IRasterCloudStorage
    virtual HRESULT get_Part1(BSTR* text) = 0;
    virtual HRESULT get_Part2(BSTR* text) = 0;
    virtual HRESULT get_Part3(BSTR* text) = 0;
};
inline constexpr GUID CLSID_CloudStoreConnector = "{C9A7C794-7165-49CC-BDDE-C1F713B07CD9}"_guid;

struct ICloudLister : IUnknown {  // lists one folder, without the contents of its subfolders
    static constexpr GUID iid = "{A69C0921-3A4B-4B91-AD36-A65EC67D9CC0}"_guid;
    virtual HRESULT Open(BSTR path, int32_t flags) = 0;
    virtual HRESULT Next() = 0;  // moves to the next entry; S_FALSE at the end
    virtual HRESULT get_PathName(BSTR* path) = 0;  // begins with the path passed to Open; folders ".vrk" end in "/"
    // S_OK: true; S_FALSE: false. A folder ".vrk" is a dataset: S_FALSE.
    virtual HRESULT IsFolder() = 0;
    virtual HRESULT IsDots() = 0;  // "." or ".."
};
inline constexpr GUID CLSID_CloudLister = "{C3B536E5-B3A1-4392-A6FE-06115991DC56}"_guid;

struct ICloudCopier : IUnknown {  // copies files and folders, each side on this machine or in a store
    static constexpr GUID iid = "{B3F8BD9C-B081-4C39-89A4-0D438205B8AA}"_guid;
    virtual HRESULT Copy(BSTR source, BSTR destination, IPropertySet* options) = 0;  // replaces existing files; options are ignored
};
inline constexpr GUID CLSID_CloudCopier = "{452FABFF-9BAE-49EF-8F24-5A8A59A137E0}"_guid;

}
