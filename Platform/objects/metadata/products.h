#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

struct ISensorProductFinderOptions : IUnknown {  // options for finding sensor products
    static constexpr GUID iid = "{2127D1AE-1E6F-4B55-8295-EC0D343E5893}"_guid;
    virtual HRESULT put_Input(VARIANT path) = 0;                            // VT_BSTR: a folder or a file
    virtual HRESULT put_ActiveTemplatesOnly(VARIANT_BOOL on) = 0;           // has no effect: each product has one template
    virtual HRESULT put_MetadataFilesOnly(VARIANT_BOOL on) = 0;             // false: also image files of products
    virtual HRESULT put_Recursive(VARIANT_BOOL on) = 0;                     // also in sub-folders that are not products themselves
    virtual HRESULT put_SkipUnreadable(VARIANT_BOOL on) = 0;                // false: a file that cannot be read ends the search
    virtual HRESULT put_OpenImages(VARIANT_BOOL on) = 0;                    // only products whose image can be opened
};
// All false by default.
inline constexpr GUID CLSID_SensorProductFinderOptions = "{98AB60AA-951A-4835-94CA-2C45561B4C57}"_guid;

// Finds radar products in a folder by the names and first bytes of files.
struct ISensorProductFinder : IUnknown {
    static constexpr GUID iid = "{CA1D1AB9-63CC-40E6-AC24-5A69D2BBDE4D}"_guid;
    // A list of ISensorProduct; S_FALSE: there is none. products may be null.
    virtual HRESULT FindProducts(ISensorProductFinderOptions* options, IArray** products) = 0;
    // The files of products; S_FALSE: there is none.
    virtual HRESULT FindFiles(ISensorProductFinderOptions* options, IStringArray** paths, IUnknown* reserved) = 0;
};
inline constexpr GUID CLSID_SensorProductFinder = "{D7083778-3135-4BF9-A727-B37E5DDC3FE7}"_guid;

struct ISensorProduct : IUnknown {  // a product of a sensor: its images with their metadata
    static constexpr GUID iid = "{E5EEA64C-91C9-4DCA-B16A-516AF8A0CA0B}"_guid;
    virtual HRESULT get_Templates(IArray** templates) = 0;                  // a list of one ISensorProductTemplate
};
struct ISensorProductTemplate : IUnknown {  // the type of a product
    static constexpr GUID iid = "{568C0118-B191-48DD-8466-1060F360597C}"_guid;
    // The product type, such as "GRD".
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT get_IsActive(VARIANT_BOOL* active) = 0;
};
struct ISensorSubdatasetTemplate : IUnknown {  // whether a product is part of a file; implemented by every template, always false
    static constexpr GUID iid = "{63215C2B-86B2-4B41-84FB-50283CAD0A7A}"_guid;
    virtual HRESULT get_IsSubdataset(VARIANT_BOOL* subdataset) = 0;
};

// Cameras with a fixed lens, identified by the make and model in the metadata of their images.
struct ICameraDatabase : IUnknown {
    static constexpr GUID iid = "{0DD5EB2B-E38F-45C9-A563-EB8EFA0DB467}"_guid;
    // dataset: VT_UNKNOWN. camera: "pixelsize" and "focallength" in millimetres, VT_R8. S_FALSE if the camera is unknown, or if the focal
    // length or size of the image does not match it.
    virtual HRESULT FindCamera(VARIANT dataset, IPropertySet** camera) = 0;
};
inline constexpr GUID CLSID_CameraDatabase = "{747BB540-1F87-4F2A-A9FF-E0F8056929C6}"_guid;

}
