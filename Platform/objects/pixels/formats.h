#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// A raster format of the catalogue. Its strings never contain '"' or '=', since settings store them as attributes.
struct IRasterFormat : IUnknown {
    static constexpr GUID iid = "{22A325A7-010D-404E-9206-BFF1771BF9C9}"_guid;
    // The format name, such as "TIFF". Unique, and the same in every release: settings refer to it.
    virtual HRESULT get_Title(BSTR* title) = 0;
    virtual HRESULT get_DisplayName(BSTR* name) = 0;                           // may be empty
    virtual HRESULT get_ExtensionTemplate(BSTR* extensions) = 0;               // "*.tif;*.tiff", in lower case
    virtual HRESULT get_NeedsNoTemplate(VARIANT_BOOL* none) = 0;               // whether the title alone is unique; always true here
    virtual HRESULT get_TakesPart(VARIANT_BOOL* part) = 0;                     // false hides the format; always true here
    virtual HRESULT get_IsRecognised(VARIANT_BOOL* recognised) = 0;            // whether a reader exists here; always true
    virtual HRESULT get_IsFolder(VARIANT_BOOL* folder) = 0;                    // whether its rasters are folders, as those of "GRID" are
};
// Lists the formats that can be read here.
struct IRasterFormatEnumeration : IUnknown {
    static constexpr GUID iid = "{34BD97E1-5ED8-11D3-80EA-00500462E955}"_guid;
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT get_Format(int32_t index, IRasterFormat** format) = 0;
};
// Finds formats, and returns what they support.
struct IRasterFormatRegistration : IUnknown {
    static constexpr GUID iid = "{C64AB0F7-F876-405F-A35D-BBD9A1E7BA65}"_guid;
    virtual HRESULT get_Version(int32_t* version) = 0;                         // changes with the list of formats
    // Identifies a file by its content, or by its name if it does not exist; null and S_FALSE if no format matches.
    virtual HRESULT FindFormat(BSTR path, IRasterFormat** format) = 0;
    // The widest pixel type that a format can store. extension: a file extension (".tif") or a format name ("TIFF"). -1 if the format is
    // unknown, or cannot be written here with so many bands. "GRID" always gives 32-bit floats.
    virtual HRESULT GetHighestPixelType(BSTR extension, int32_t bands, VARIANT_BOOL reserved, rstPixelType* type) = 0;
    virtual HRESULT CanSaveAs(BSTR format, VARIANT_BOOL* can) = 0;             // format: a format name, case-insensitive
    virtual HRESULT RegisterExtension(BSTR displayName, BSTR extension) = 0;   // extension: "tif", without a dot; for use by FindFormat
    virtual HRESULT Reload() = 0;                                              // rebuilds the list
};
// Whether FindFormat may read files. One setting for the whole process.
struct IRasterFormatControl : IUnknown {
    static constexpr GUID iid = "{07F9AF37-9121-480B-82E9-760C96E16618}"_guid;
    virtual HRESULT get_Control(int32_t* control) = 0;                         // 1: by name only; 0 (default): by content
    virtual HRESULT put_Control(int32_t control) = 0;
};
// The catalogue of raster formats. Implements IRasterFormatEnumeration, IRasterFormatRegistration and IRasterFormatControl.
inline constexpr GUID CLSID_RasterFormatCatalogue = "{53B7C0B9-41FB-4B00-B51A-FA5CC5B785FE}"_guid;

// Saves rasters in one format. ISaveAs of a raster uses a writer for temporary datasets, and for all formats except TIFF, NITF, COG, GRID,
// VRK, CACHE and IMAGINE Image, which the raster saves itself.
struct IRasterFormatWriter : IUnknown {
    static constexpr GUID iid = "{29743537-D262-40D0-9A80-D6946252DB72}"_guid;
    // An empty name creates a temporary dataset, whose files are deleted with the object. The workspace must be able to create datasets.
    virtual HRESULT Save(BSTR name, IRaster* raster, IRasterStorageDef* definition, IWorkspace* workspace, IRasterDataset** dataset) = 0;
    // A complete copy, with pyramid levels, masks and metadata. The format "COG" creates cloud-optimised GeoTIFFs.
    virtual HRESULT Copy(IRasterDataset* source, BSTR name, IWorkspace* workspace, IRasterStorageDef* definition,
                         IRasterDataset** dataset) = 0;
};
// Returns the writer of a format. "Temporary Image" is an "IMAGINE Image" that is not permanent. For "MEM" and "ZIREZ", the formats of
// datasets without a file, the file extension determines the format of a new file, "TIFF" by default.
struct IRasterFormatFactory : IUnknown {
    static constexpr GUID iid = "{3A164A60-AA2B-4F5E-B827-79C24CA58185}"_guid;
    // format: case-insensitive. E_INVALIDARG if it is unknown, E_NOTIMPL if it is not written here.
    virtual HRESULT GetWriter(BSTR format, IRasterFormatWriter** writer) = 0;
};
// If this class is not registered, a save copies the pixels into a dataset that the workspace creates.
inline constexpr GUID CLSID_RasterFormatFactory = "{ABBAAA4E-AF9F-44CB-80E9-D61C298C3A4A}"_guid;

// A raster dataset that is read and written through GDAL: from a file, a URL or bytes in memory. The class is CLSID_GdalRasterDataset
// (raster/classes.h), initially closed.
struct IGdalDataset : IUnknown {
    static constexpr GUID iid = "{19D0332D-53C3-44D9-B5D3-057D67B9F653}"_guid;
    virtual HRESULT Open(BSTR path, int32_t options) = 0;                      // path, URL or name of a subdataset; options is 0
    // bytes: VT_ARRAY | VT_UI1, the content of an image file. E_FAIL when it cannot be read.
    virtual HRESULT OpenBytes(VARIANT bytes, IUnknown* reserved, IUnknown* reserved2) = 0;
    // The items of a domain: "" (the common ones), "EXIF", "FLIR", "xml:XMP" (a single item, the whole XMP packet). Null and S_FALSE if the
    // file has no items in the domain.
    virtual HRESULT GetMetadata(BSTR domain, IPropertySet** items) = 0;
};

// Sets GDAL's configuration options, and two options of this library. OPEN_SUBDATASETS=NO: files without an image of their own fail to
// open, instead of showing their first subdataset. OPEN_AS_MDIM=NO: netCDF and Zarr files are opened as plain images, without dimensions.
struct IGdalConfiguration : IUnknown {
    static constexpr GUID iid = "{7CFB3C71-C97C-486B-95DF-13208BC40352}"_guid;
    virtual HRESULT SetOption(BSTR name, BSTR value) = 0;
};
// Sets options for the whole process; they remain set.
inline constexpr GUID CLSID_GdalConfiguration = "{6DFA49A1-A44F-4D43-A0A7-86A92DAC64C8}"_guid;
// Sets options for the thread that creates the object, until its last reference is released.
inline constexpr GUID CLSID_GdalConfigurationScope = "{B95F682D-E0A1-4359-8668-E2E91279719E}"_guid;

// Finds the GDAL driver that reads a file.
struct IGdalIdentification : IUnknown {
    static constexpr GUID iid = "{61E5BC26-83C1-450F-9A5E-95FDBBC95052}"_guid;
    virtual HRESULT Identify(BSTR path, BSTR* driver) = 0;                     // "GTiff"; null and E_FAIL if there is none
};
inline constexpr GUID CLSID_GdalIdentification = "{E4823CB6-AB94-474C-8ADB-2AE3F940AC48}"_guid;

// Checks whether a file is a NetCDF dataset.
struct INetCDFChecker : IUnknown {
    static constexpr GUID iid = "{2E3BA7D1-2BBA-4CD4-8010-D4466ED91191}"_guid;
    virtual HRESULT Check(BSTR path) = 0;                                      // S_OK if the file can be read as NetCDF, otherwise S_FALSE
};
inline constexpr GUID CLSID_NetCDFChecker = "{971681EA-56DA-46EF-B849-0A2996E39E2B}"_guid;

// Fills CACHE and VRK datasets. Not implemented in this library. A save uses the helper that a program has put into the object cache as
// "_GenerateRasterHelper", otherwise one of the class registered as CLSID_GenerateRasterHelper. Without a helper, it copies the pixels.
struct IGenerateRasterHelper : IUnknown {
    static constexpr GUID iid = "{2D2DE774-4409-4A11-A081-6B7D7EF139EF}"_guid;
    virtual HRESULT Generate(IRasterDataset* source, IEnvelope* extent, IRasterDataset* target, int32_t reserved) = 0;
    virtual HRESULT put_ResampleMethod(rstResamplingTypes method) = 0;
    virtual HRESULT put_Overwrite(VARIANT_BOOL overwrite) = 0;
    virtual HRESULT put_Layout(int32_t layout) = 0;                            // 4: transposed
    virtual HRESULT Accepts(IRaster* raster) = 0;                              // S_OK if the helper supports the raster
};
inline constexpr GUID CLSID_GenerateRasterHelper = "{D1DD4995-9923-4EF6-8457-61C5EB2D3D20}"_guid;

// Two raster types of multispectral cameras. They only identify a type: no objects are created from them. The dataset of a camera has
// exactly one member of one of these types (IFunctionRasterDataset::FindMembers).
inline constexpr GUID CLSID_MultispectralRasterType  = "{A71B48A6-B986-4DCA-9B26-1D000D725BEF}"_guid;
inline constexpr GUID CLSID_MultispectralRasterType2 = "{94DB1F02-05B3-49F1-A1A2-D6884B436E7B}"_guid;

}
