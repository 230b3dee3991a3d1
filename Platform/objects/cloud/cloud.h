#pragma once
#include "com/unknown.h"
#include "objects/forward.h"
#include "os/files.h"

inline namespace tessarin {

// Tells paths in cloud storage from all others.
struct ICloudPathClassifier : IUnknown {
    static constexpr GUID iid = "{283A6CA6-4B32-4DEA-9FAA-57E629965AFE}"_guid;
    // S_OK only for paths in an object store: /vsis3/, /vsiaz/, /vsiadls/, /vsigs/, /vsioss/, /vsiswift/, /vsiwebhdfs/, each also as
    // "..._streaming". S_FALSE for archives, /vsicurl/, /vsimem/, web addresses and all else. inCloud may be null.
    virtual HRESULT Test(BSTR path, VARIANT_BOOL* inCloud) = 0;
    // There is no raster store here: S_FALSE and null.
    virtual HRESULT MapRasterStoreLocation(BSTR relative, BSTR* location) = 0;
};
inline constexpr GUID CLSID_CloudPathClassifier = "{3AA17A49-B95F-4FD0-AF9A-C66BD4D225FF}"_guid;

struct ICloudFile : IUnknown {  // an open file of a store
    static constexpr GUID iid = "{0AB310B6-369D-4DA5-B14A-2AC5F3C1C8F4}"_guid;
    virtual HRESULT get_Length(int64_t* length) = 0;
    virtual HRESULT Seek(int64_t offset, int32_t origin) = 0;  // 0 start, 1 current, 2 end
    virtual HRESULT Tell(int64_t* position) = 0;
    virtual HRESULT Read(void* buffer, int32_t size, int32_t count, int32_t* read) = 0;  // S_OK with fewer at the end
    virtual HRESULT Write(const void* buffer, int32_t size, int32_t count, int32_t* written) = 0;
    virtual HRESULT Close() = 0;  // reports a failed upload; releasing closes too
};

// One store. Objects are given by GDAL's paths. A path that leads through a ".ywq" file ("/data/store.ywq/dir/a.tif"), of this store or
// another one, is taken as well, here and in the copier.
struct IRasterCloudStorage : IUnknown {
    static constexpr GUID iid = "{72E9A28F-6E80-4671-B263-98EFAD51D3C4}"_guid;
    virtual HRESULT OpenStream(BSTR object, BSTR mode, IStream** stream) = 0;  // mode "r" or "w"
    virtual HRESULT FileExists(BSTR object, VARIANT_BOOL* exists) = 0;
    virtual HRESULT FolderExists(BSTR object, VARIANT_BOOL* exists) = 0;
    virtual HRESULT DeleteFile(BSTR object) = 0;
    virtual HRESULT UploadFile(BSTR localPath, BSTR object, int32_t flags) = 0;  // replaces; flags are ignored
    virtual HRESULT DownloadFile(BSTR object, BSTR localPath, int32_t flags) = 0;  // replaces and makes missing folders; flags are ignored
    virtual HRESULT OpenConnectionFile(BSTR path) = 0;  // a ".ywq" file
    virtual HRESULT get_ConnectionDescription(IJSONObject** description) = 0;  // a copy of what the file says: root, endpoint, options
    virtual HRESULT get_Root(BSTR* text) = 0;  // the store's own part of object paths; empty for plain "/vsi" paths
    virtual HRESULT get_CopyContext(IUnknown** context) = 0;  // S_OK and null
    virtual HRESULT OpenFile(BSTR object, BSTR mode, ICloudFile** file) = 0;  // mode "rb" or "wb"
    virtual HRESULT MoveFile(BSTR object, BSTR destination) = 0;
    virtual HRESULT Stat(BSTR object, struct _stat64* info) = 0;  // the structure of os/files.h
};
// Serves any "/vsi" path without being opened.
inline constexpr GUID CLSID_RasterCloudStorage = "{AA3E2B0D-4CD4-4238-8DDC-74B194052B33}"_guid;

// Finds the store of a path, and the object's path there: part2 + root + part1 + part3, without separators between them. Through a ".ywq"
// file: the store of that file, and part1 is the text behind it ("/dir/a.tif"). "/vsi..." path: part3 is the path itself, for a web address
// "/vsicurl/" and that. Other parts are empty.
struct ICloudStoreConnector : IUnknown {
    static constexpr GUID iid = "{27E5F07B-6498-4D8B-BDBC-71064CF25F2D}"_guid;
    virtual HRESULT Open(BSTR path, int32_t flags) = 0;  // flags are ignored; DATASET_E_MISSING: the path lies in no store
    virtual HRESULT get_ConnectionPath(BSTR* text) = 0;  // the ".ywq" file or empty; text may be null
    virtual HRESULT get_Storage(IUnknown** storage) = 0;  // answers IRasterCloudStorage
    virtual HRESULT get_Part1(BSTR* text) = 0;
    virtual HRESULT get_Part2(BSTR* text) = 0;
    virtual HRESULT get_Part3(BSTR* text) = 0;
};
inline constexpr GUID CLSID_CloudStoreConnector = "{C9A7C794-7165-49CC-BDDE-C1F713B07CD9}"_guid;

struct ICloudLister : IUnknown {  // one folder, not what lies below
    static constexpr GUID iid = "{A69C0921-3A4B-4B91-AD36-A65EC67D9CC0}"_guid;
    virtual HRESULT Open(BSTR path, int32_t flags) = 0;
    virtual HRESULT Next() = 0;  // S_OK while an entry is current
    virtual HRESULT get_PathName(BSTR* path) = 0;  // begins with the text that was opened; folders ".vrk" end in "/"
    // S_OK means yes, S_FALSE no. A folder ".vrk" is a dataset: S_FALSE.
    virtual HRESULT IsFolder() = 0;
    virtual HRESULT IsDots() = 0;  // "." or ".."
};
inline constexpr GUID CLSID_CloudLister = "{C3B536E5-B3A1-4392-A6FE-06115991DC56}"_guid;

struct ICloudCopier : IUnknown {  // copies files and folders, each side on this machine or in a store
    static constexpr GUID iid = "{B3F8BD9C-B081-4C39-89A4-0D438205B8AA}"_guid;
    virtual HRESULT Copy(BSTR source, BSTR destination, IPropertySet* options) = 0;  // replaces; options are ignored
};
inline constexpr GUID CLSID_CloudCopier = "{452FABFF-9BAE-49EF-8F24-5A8A59A137E0}"_guid;

}
