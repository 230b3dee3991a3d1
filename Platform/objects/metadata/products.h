#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

struct ISensorProductFinderOptions : IUnknown {  // what a search for sensor products looks at
    static constexpr GUID iid = "{2127D1AE-1E6F-4B55-8295-EC0D343E5893}"_guid;
    virtual HRESULT put_Input(VARIANT path) = 0;                            // VT_BSTR: a folder or a file
    virtual HRESULT put_ActiveTemplatesOnly(VARIANT_BOOL on) = 0;           // switch A: false lists every template of a product
    virtual HRESULT put_MetadataFilesOnly(VARIANT_BOOL on) = 0;             // switch B: false lists image files of products too
    virtual HRESULT put_Recursive(VARIANT_BOOL on) = 0;                     // switch C: sub-folders that are no products themselves
    virtual HRESULT put_SkipUnreadable(VARIANT_BOOL on) = 0;                // switch D: false: a file that cannot be read ends the search
    virtual HRESULT put_OpenImages(VARIANT_BOOL on) = 0;                    // switch E: true: a product counts only when its image opens
};
// all false
inline constexpr GUID CLSID_SensorProductFinderOptions = "{98AB60AA-951A-4835-94CA-2C45561B4C57}"_guid;
// Callers that speak of four switches put A, B, D and E.

struct ISensorProductFinder : IUnknown {
    static constexpr GUID iid = "{CA1D1AB9-63CC-40E6-AC24-5A69D2BBDE4D}"_guid;
    // of ISensorProduct; exactly S_OK when there is one. products may be null
    virtual HRESULT FindProducts(ISensorProductFinderOptions* options, IArray** products) = 0;
    // sensor metadata files
    virtual HRESULT FindFiles(ISensorProductFinderOptions* options, IStringArray** paths, IUnknown* reserved) = 0;
};
// Asked for every folder that is listed: it decides from names and first bytes.
inline constexpr GUID CLSID_SensorProductFinder = "{D7083778-3135-4BF9-A727-B37E5DDC3FE7}"_guid;

struct ISensorProduct : IUnknown {
    static constexpr GUID iid = "{E5EEA64C-91C9-4DCA-B16A-516AF8A0CA0B}"_guid;
    virtual HRESULT get_Templates(IArray** templates) = 0;                  // of ISensorProductTemplate; one of them is active
};
struct ISensorProductTemplate : IUnknown {
    static constexpr GUID iid = "{568C0118-B191-48DD-8466-1060F360597C}"_guid;
    // a radar product has one template, named by its product type: "GRD"
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT get_IsActive(VARIANT_BOOL* active) = 0;
};
struct ISensorSubdatasetTemplate : IUnknown {                               // second interface of every template
    static constexpr GUID iid = "{63215C2B-86B2-4B41-84FB-50283CAD0A7A}"_guid;
    virtual HRESULT get_IsSubdataset(VARIANT_BOOL* subdataset) = 0;
};

// Built-in camera database: a table in the source, by EXIF make and model (any letter case).
struct ICameraDatabase : IUnknown {
    static constexpr GUID iid = "{0DD5EB2B-E38F-45C9-A563-EB8EFA0DB467}"_guid;
    // VT_UNKNOWN in; "pixelsize" and "focallength" in millimetres, VT_R8
    virtual HRESULT FindCamera(VARIANT dataset, IPropertySet** camera) = 0;
};
inline constexpr GUID CLSID_CameraDatabase = "{747BB540-1F87-4F2A-A9FF-E0F8056929C6}"_guid;

}
