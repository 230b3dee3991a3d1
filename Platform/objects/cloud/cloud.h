#pragma once
#include "com/unknown.h"
#include "objects/forward.h"
#include "os/files.h"

inline namespace tessarin {

// is a path held in cloud storage, and where does a raster-store location lie?
struct ICloudPathClassifier : IUnknown {
    static constexpr GUID iid = "{283A6CA6-4B32-4DEA-9FAA-57E629965AFE}"_guid;
    // S_OK only for paths in an object store: /vsis3/, /vsiaz/, /vsiadls/, /vsigs/, /vsioss/, /vsiswift/, /vsiwebhdfs/, each also as
    // "..._streaming". S_FALSE for archives, /vsicurl/, /vsimem/, web addresses and all else. inCloud may be null.
    virtual HRESULT Test(BSTR path, VARIANT_BOOL* inCloud) = 0;
    virtual HRESULT MapRasterStoreLocation(BSTR relative, BSTR* location) = 0;
};
inline constexpr GUID CLSID_CloudPathClassifier = "{3AA17A49-B95F-4FD0-AF9A-C66BD4D225FF}"_guid;

struct ICloudFile : IUnknown {  // an open file of a store
    static constexpr GUID iid = "{0AB310B6-369D-4DA5-B14A-2AC5F3C1C8F4}"_guid;
    virtual HRESULT get_Length(int64_t* length) = 0;
    virtual HRESULT Seek(int64_t offset, int32_t origin) = 0;  // 0 start, 1 current, 2 end
    virtual HRESULT Tell(int64_t* position) = 0;
    virtual HRESULT Read(void* buffer, int32_t size, int32_t count, int32_t* read) = 0;  // size is 1; S_OK and fewer at the end
    virtual HRESULT Write(const void* buffer, int32_t size, int32_t count, int32_t* written) = 0;
    virtual HRESULT Close() = 0;  // reports a failed upload; releasing closes too
};

// One store. Object paths are GDAL paths; every test is true only with S_OK and VARIANT_TRUE. Here and in the copier a path that leads
// through a
// ".ywq" file ("/data/store.ywq/dir/a.tif"), of this store or another one, is taken as well: destinations come in that form.
struct IRasterCloudStorage : IUnknown {
    static constexpr GUID iid = "{72E9A28F-6E80-4671-B263-98EFAD51D3C4}"_guid;
    virtual HRESULT OpenStream(BSTR object, BSTR mode, IStream** stream) = 0;  // "r"
    virtual HRESULT FileExists(BSTR object, VARIANT_BOOL* exists) = 0;
    virtual HRESULT FolderExists(BSTR object, VARIANT_BOOL* exists) = 0;
    virtual HRESULT DeleteFile(BSTR object) = 0;
    virtual HRESULT UploadFile(BSTR localPath, BSTR object, int32_t flags) = 0;  // flags 0; replaces
    virtual HRESULT DownloadFile(BSTR object, BSTR localPath, int32_t flags) = 0;  // makes missing folders
    virtual HRESULT OpenConnectionFile(BSTR path) = 0;  // a ".ywq" file
    virtual HRESULT get_ConnectionDescription(IJSONObject** description) = 0;  // members connectionString, options, endpoint
    virtual HRESULT get_Root(BSTR* text) = 0;  // the store's own part of object paths; empty for plain "/vsi" paths
    virtual HRESULT get_CopyContext(IUnknown** context) = 0;  // asked once before a copy; S_OK and null will do
    virtual HRESULT OpenFile(BSTR object, BSTR mode, ICloudFile** file) = 0;  // "rb", "wb"
    virtual HRESULT MoveFile(BSTR object, BSTR destination) = 0;
    virtual HRESULT Stat(BSTR object, struct _stat64* info) = 0;  // the structure of Platform/os
};
// serves any "/vsi" path without being opened
inline constexpr GUID CLSID_RasterCloudStorage = "{AA3E2B0D-4CD4-4238-8DDC-74B194052B33}"_guid;

// finds the store of a path. object path = part2 + root + part1 + part3, without separators.
// ".ywq" file inside the path: the store of that file, part1 the text after it ("/dir/a.tif"). "/vsi..." path: part3 is the whole path; a
// web address: "/vsicurl/" and the address. Other parts empty.
struct ICloudStoreConnector : IUnknown {
    static constexpr GUID iid = "{27E5F07B-6498-4D8B-BDBC-71064CF25F2D}"_guid;
    virtual HRESULT Open(BSTR path, int32_t flags) = 0;  // flags 0; failures reach the caller unchanged
    virtual HRESULT get_ConnectionPath(BSTR* text) = 0;  // further text: the ".ywq" file or empty; text may be null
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
    // S_OK means yes, S_FALSE no. A folder ".vrk" is a dataset: S_FALSE, or callers would walk into its tiles
    virtual HRESULT IsFolder() = 0;
    virtual HRESULT IsDots() = 0;  // "." or ".."
};
inline constexpr GUID CLSID_CloudLister = "{C3B536E5-B3A1-4392-A6FE-06115991DC56}"_guid;

struct ICloudCopier : IUnknown {  // local and cloud paths on either side
    static constexpr GUID iid = "{B3F8BD9C-B081-4C39-89A4-0D438205B8AA}"_guid;
    virtual HRESULT Copy(BSTR source, BSTR destination, IPropertySet* options) = 0;  // "SYNC_STRATEGY" = "OVERWRITE"; S_OK alone is success
};
inline constexpr GUID CLSID_CloudCopier = "{452FABFF-9BAE-49EF-8F24-5A8A59A137E0}"_guid;

}
