#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// Raster format object: one entry of the catalogue, read only.
struct IRasterFormat : IUnknown {
    static constexpr GUID iid = "{22A325A7-010D-404E-9206-BFF1771BF9C9}"_guid;
    virtual HRESULT get_Title(BSTR* title) = 0;  // the format name: "TIFF". Unique, and the same in every release: settings hang on it.
        // No text here holds '"' or '=': settings keep them as attributes and drop such a format
    virtual HRESULT get_DisplayName(BSTR* name) = 0;                           // may be empty
    virtual HRESULT get_ExtensionTemplate(BSTR* extensions) = 0;  // "*.tif;*.tiff", in lower case: extensions are compared so
    virtual HRESULT get_NeedsNoTemplate(
        VARIANT_BOOL* none) = 0;  // true for every format here: its title alone tells it. Only such formats are found by title again
    virtual HRESULT get_TakesPart(VARIANT_BOOL* part) = 0;                     // true; false hides a format from the list
    virtual HRESULT get_IsRecognised(VARIANT_BOOL* recognised) = 0;            // of a looked-up path: a reader exists here
    virtual HRESULT get_IsFolder(VARIANT_BOOL* folder) = 0;                    // folder format, such as "GRID"
};
struct IRasterFormatEnumeration : IUnknown {                                   // format enumeration
    static constexpr GUID iid = "{34BD97E1-5ED8-11D3-80EA-00500462E955}"_guid;
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT get_Format(int32_t index, IRasterFormat** format) = 0;
};
struct IRasterFormatRegistration : IUnknown {                                  // format registration
    static constexpr GUID iid = "{C64AB0F7-F876-405F-A35D-BBD9A1E7BA65}"_guid;
    virtual HRESULT get_Version(int32_t* version) = 0;  // decides whether stored format entries are current: changes with the list
    virtual HRESULT FindFormat(BSTR path, IRasterFormat** format) = 0;         // look-up: null, S_FALSE when no format takes the path
    virtual HRESULT GetHighestPixelType(BSTR extension, int32_t bands, VARIANT_BOOL reserved,
                                        rstPixelType* type) = 0;  // ".tif", or "GRID": output is refused above it;
        // -1 when the format is unknown or cannot be written. GRID: F32
    virtual HRESULT CanSaveAs(BSTR format, VARIANT_BOOL* can) = 0;             // any letter case
    virtual HRESULT RegisterExtension(BSTR displayName, BSTR extension) = 0;   // "tif", without a dot; FindFormat then knows it too
    virtual HRESULT Reload() = 0;
};
struct IRasterFormatControl : IUnknown {  // format-control setting, shared by the process; saved, put to 1 for a scope, restored
    static constexpr GUID iid = "{07F9AF37-9121-480B-82E9-760C96E16618}"_guid;
    virtual HRESULT get_Control(int32_t* control) = 0;  // 0 at the start: FindFormat may look into the file; 1: it decides by name alone
    virtual HRESULT put_Control(int32_t control) = 0;
};
// Raster format catalogue, format catalogue object, raster format list, format-control object. Answers the three above.
inline constexpr GUID CLSID_RasterFormatCatalogue = "{53B7C0B9-41FB-4B00-B51A-FA5CC5B785FE}"_guid;

// The generic save road: every format but TIFF, NITF, COG, GRID, VRK, CACHE and IMAGINE Image; and the cloud-optimised copy.
struct IRasterFormatWriter : IUnknown {
    static constexpr GUID iid = "{29743537-D262-40D0-9A80-D6946252DB72}"_guid;
    virtual HRESULT Save(BSTR name, IRaster* raster, IRasterStorageDef* definition, IWorkspace* workspace,
                         IRasterDataset** dataset) = 0;  // empty name: a temporary one
    virtual HRESULT Copy(IRasterDataset* source, BSTR name, IWorkspace* workspace, IRasterStorageDef* definition,
                         IRasterDataset** dataset) = 0;  // "COG": a true
};  // cloud-optimised GeoTIFF with the source's overviews, mask and metadata
// Save creates the dataset through the workspace (IExtendedRasterWorkspace: memory workspaces come here too), fills it with the library's
// SaveAs, and ends with the file whole: callers open it by name at once. Copy refreshes the source first, and carries the metadata items of
// our own (key properties, geodata transform, …) and the metadata document over, which GDAL leaves behind.
// "Temporary Image" is an "IMAGINE Image" that is not permanent. "MEM" and "ZIREZ" are formats of datasets without a file: in a folder the
// name's ending decides, "TIFF" without one.
struct IRasterFormatFactory : IUnknown {
    static constexpr GUID iid = "{3A164A60-AA2B-4F5E-B827-79C24CA58185}"_guid;
    virtual HRESULT GetWriter(BSTR format,
                              IRasterFormatWriter** writer) = 0;  // any letter case; unknown: E_INVALIDARG; cannot be written: E_NOTIMPL
};
// Raster format factory, format factory. When it cannot be made, a save takes the main road.
inline constexpr GUID CLSID_RasterFormatFactory = "{ABBAAA4E-AF9F-44CB-80E9-D61C298C3A4A}"_guid;

// Answered by datasets that are read and written through GDAL: these are guarded by lock files and copied with Copy instead of SaveAs.
struct IGdalDataset : IUnknown {
    static constexpr GUID iid = "{19D0332D-53C3-44D9-B5D3-057D67B9F653}"_guid;
    virtual HRESULT Open(BSTR path, int32_t options) = 0;                      // path, address or subdataset name; 0. Opens a closed object
    virtual HRESULT OpenBytes(VARIANT bytes, IUnknown* reserved,
                              IUnknown* reserved2) = 0;  // VT_ARRAY | VT_UI1: exactly S_OK when they are a readable image
    virtual HRESULT GetMetadata(BSTR domain,
                                IPropertySet** items) = 0;  // "" (default), "EXIF", "xml:XMP" (item "xml:XMP": the packet text), "FLIR";
};  // null, S_FALSE when the domain is missing. Names and values can be listed at once
// GDAL dataset, GDAL raster dataset object: CLSID_GdalRasterDataset {51298BDE-B405-446C-8A12-3EABC2716B0B}, closed at birth.
// As IRasterDataset it opens MRF XML text; a failure there is E_FAIL.

struct IGdalConfiguration : IUnknown {
    static constexpr GUID iid = "{7CFB3C71-C97C-486B-95DF-13208BC40352}"_guid;
    virtual HRESULT SetOption(BSTR name, BSTR value) = 0;                      // later settings win
};
// GDAL configuration object, GDAL option set: for the whole process, and left set.
inline constexpr GUID CLSID_GdalConfiguration = "{6DFA49A1-A44F-4D43-A0A7-86A92DAC64C8}"_guid;
// GDAL configuration-option scope object: for the thread that made it; the last release puts back what was there.
inline constexpr GUID CLSID_GdalConfigurationScope = "{B95F682D-E0A1-4359-8668-E2E91279719E}"_guid;
// Callers put, process-wide: GDAL_NETCDF_OPEN_HTTP_URLS=YES, OPEN_SUBDATASETS=NO, JPEG_READ_FLIR=YES, OPEN_AS_MDIM=YES (NetCDF and Zarr
// outputs); for a scope: TIFF_USE_OVR=NO, GDAL_TIFF_OVR_BLOCKSIZE=512, GDAL_TIFF_INTERNAL_MASK=TRUE, VLT_FORMAT_COG=TRUE. Two are read by
// the GDAL dataset itself: OPEN_SUBDATASETS=NO opens a file with subdatasets as its main image, OPEN_AS_MDIM=NO opens NetCDF and Zarr
// without their dimensions (not set: with them).

struct IGdalIdentification : IUnknown {                                        // GDAL identification object
    static constexpr GUID iid = "{61E5BC26-83C1-450F-9A5E-95FDBBC95052}"_guid;
    virtual HRESULT Identify(BSTR path,
                             BSTR* driver) = 0;  // S_OK with the driver's short name ("GTiff"); E_FAIL and null when not recognised
};
inline constexpr GUID CLSID_GdalIdentification = "{E4823CB6-AB94-474C-8ADB-2AE3F940AC48}"_guid;

struct INetCDFChecker : IUnknown {                                             // NetCDF checker
    static constexpr GUID iid = "{2E3BA7D1-2BBA-4CD4-8010-D4466ED91191}"_guid;
    virtual HRESULT Check(BSTR path) = 0;                                      // S_OK: a NetCDF dataset that can be read; else S_FALSE
};
inline constexpr GUID CLSID_NetCDFChecker = "{971681EA-56DA-46EF-B849-0A2996E39E2B}"_guid;

// Generate-raster helper: fills CACHE and VRK datasets. No class at first. A prepared one may lie in the object cache under
// "_GenerateRasterHelper".
struct IGenerateRasterHelper : IUnknown {
    static constexpr GUID iid = "{2D2DE774-4409-4A11-A081-6B7D7EF139EF}"_guid;
    virtual HRESULT Generate(IRasterDataset* source, IEnvelope* extent, IRasterDataset* target, int32_t reserved) = 0;
    virtual HRESULT put_ResampleMethod(rstResamplingTypes method) = 0;
    virtual HRESULT put_Overwrite(VARIANT_BOOL overwrite) = 0;                 // the flag that saves put to true
    virtual HRESULT put_Layout(int32_t layout) = 0;                            // 4 for transposed outputs
    virtual HRESULT Accepts(IRaster* raster) = 0;                              // anything but S_OK selects the ordinary pixel copy
};
inline constexpr GUID CLSID_GenerateRasterHelper = "{D1DD4995-9923-4EF6-8457-61C5EB2D3D20}"_guid;

// Class identifiers of the first and second multispectral raster type: a multispectral camera dataset has exactly one member of one of them
// (IFunctionRasterDataset::FindMembers, function). They name a type, they create nothing. RasterType itself
// {B2E3F2D4-5182-4299-AFF5-41E5C9017D4F}: IRasterType, raster.
inline constexpr GUID CLSID_MultispectralRasterType  = "{A71B48A6-B986-4DCA-9B26-1D000D725BEF}"_guid;
inline constexpr GUID CLSID_MultispectralRasterType2 = "{94DB1F02-05B3-49F1-A1A2-D6884B436E7B}"_guid;

}
