// Functions that compute rasters. In the comments on their identifiers, such as CLSID_StretchFunction, names in quotes are arguments, and
// "Raster" is the input. CreateFunctionDataset (function/functionDataset.h) takes the arguments and returns a dataset to read or save.
#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// Computes the pixels of one raster from others: Bind takes the arguments, get_RasterInfo then describes the output. A failed Bind also
// sets error information with this interface's identifier and the function's name.
struct IRasterFunction : IUnknown {
    static constexpr GUID iid = "{CF7B7F99-3698-4F1F-AFF8-E3430E106B1E}"_guid;
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT put_Name(BSTR name) = 0;
    virtual HRESULT get_Description(BSTR* description) = 0;
    virtual HRESULT put_Description(BSTR description) = 0;
    virtual HRESULT get_PixelType(rstPixelType* type) = 0;          // of the output; -1 (not set): that of the input
    virtual HRESULT put_PixelType(rstPixelType type) = 0;
    virtual HRESULT Bind(IUnknown* arguments) = 0;                  // S_OK: bound
    virtual HRESULT get_Valid(VARIANT_BOOL* valid) = 0;
    virtual HRESULT Update() = 0;                                   // to be called after changes of arguments or inputs
    virtual HRESULT get_RasterInfo(IRasterInfo** info) = 0;
    // Fills the block with pixels and masks on the cells of `grid`, from topLeft on.
    virtual HRESULT Read(IPnt* topLeft, IRaster* grid, IPixelBlock* block) = 0;
};

// Further properties of a function. The functions of this library have no caches, and do not provide their files (E_FAIL), their cost (0)
// or whether they are active (E_NOTIMPL).
struct IRasterFunction2 : IUnknown {
    static constexpr GUID iid = "{CB7476D9-8621-4A5E-A693-ADBA10F25308}"_guid;
    virtual HRESULT ComputeFootprint(int32_t densification, IGeometry** footprint) = 0;   // E_PENDING while unbound
    virtual HRESULT RefreshCache() = 0;                             // an output without attribute table gets that of a computed input
    virtual HRESULT ClearCache(IUnknown* arguments) = 0;
    virtual HRESULT GetFiles(IGeometry* area, IStringArray** files) = 0;
    virtual HRESULT get_ProcessingCost(double* cost) = 0;
    virtual HRESULT get_IsCacheStale(VARIANT_BOOL* stale) = 0;
    virtual HRESULT get_IsActive(VARIANT_BOOL* active) = 0;
    // Stored, but without effect.
    virtual HRESULT get_InvalidDatasetProperties(int32_t* properties) = 0;
    virtual HRESULT put_InvalidDatasetProperties(int32_t properties) = 0;
};

// Statistics that a function computes for its output. PreComputeStatsHistogram (functions/tree/Maintenance.h) requests them, and does not
// visit the function tree below such a function. BasicFunction implements this interface, but computes nothing; the functions of this
// header do not support it.
struct IRasterFunctionImpl : IUnknown {
    static constexpr GUID iid = "{A596DD8E-A081-4F44-A0A1-29F9ED4055F2}"_guid;
    virtual HRESULT get_Resampling(VARIANT_BOOL* resampling) = 0;
    virtual HRESULT put_Resampling(VARIANT_BOOL resampling) = 0;    // S_FALSE if the flag is locked; it is then unchanged
    virtual HRESULT ComputeStatsHistogram() = 0;                    // statistics and histograms of every output band
    virtual HRESULT get_WorkingBlockSize(IPnt** size) = 0;          // E_NOTIMPL in this library
};

// For functions that georeference an image: cell size and extent in the image's own space, and the transform to map coordinates.
struct IGeodataXformFunction : IUnknown {
    static constexpr GUID iid = "{81B2F5C1-9958-4A8C-BA91-57DE9635FC7F}"_guid;
    virtual HRESULT get_CellSize(IPnt** cellSize) = 0;
    virtual HRESULT get_Extent(IEnvelope** extent) = 0;
    virtual HRESULT get_GeodataXform(IGeodataXform** xform) = 0;
};

// The base folder of relative paths. A function raster dataset passes its base path to the function and the arguments.
struct IBasePathSupport : IUnknown {
    static constexpr GUID iid = "{69AC1F81-65CD-46D5-BD98-3BD49C6BE233}"_guid;
    virtual HRESULT get_BasePath(BSTR* folder) = 0;                 // empty unless set
    virtual HRESULT put_BasePath(BSTR folder) = 0;
};

struct ILeafFunction : IUnknown {  // marker interface: the function shows one stored dataset
    static constexpr GUID iid = "{E280A51B-2DFB-4735-B6AE-EB1CD1961761}"_guid; };
// A marker interface for third-party functions: QueryMemberDatasets (functions/tree/Members.h) lists the function's own dataset instead of
// those that it reads.
struct IMemberFunction : IUnknown {
    static constexpr GUID iid = "{099AB20B-ED70-4971-8400-FE605C77C620}"_guid; };
struct IMemberFunction2 : IUnknown {  // IMemberFunction under another identifier
    static constexpr GUID iid = "{CB711FE1-954F-4D31-B161-4E8D125AD063}"_guid; };
// A marker interface for third-party arguments: "ItemFunction", "AggregationFunction" and "ProcessingFunction" contain functions.
struct IAggregationFunctionArguments : IUnknown {
    static constexpr GUID iid = "{0269F071-30F9-4C31-96CC-915C81E6D863}"_guid; };
struct IMosaicFunctionArguments : IUnknown {  // marker interface of a mosaic function's arguments; not implemented in this library
    static constexpr GUID iid = "{685E0867-600E-4C0C-843C-A2795E08E21A}"_guid; };
struct IRasterArray : IUnknown {  // marker interface of arrays (IArray) that hold several rasters as one value
    static constexpr GUID iid = "{6C659D26-29F1-4FD1-A4F3-06335A5CA29E}"_guid; };
// A marker interface of property sets: when they are saved, objects are replaced by forms that can be stored.
struct IFunctionProperties : IUnknown {
    static constexpr GUID iid = "{A913D3DA-5878-479F-8A74-C80B7F54B445}"_guid; };

// Reads the input of a function on any grid, and describes it.
struct IRasterFunctionHelper : IUnknown {
    static constexpr GUID iid = "{EB3AA1A6-1FA8-4F1B-9A4A-653A5D553212}"_guid;
    virtual HRESULT get_RasterInfo(IRasterInfo** info) = 0;         // the live object, never null
    virtual HRESULT Read(IPnt* topLeft, IUnknown* context, IRaster* grid, IPixelBlock* block) = 0;   // context may be null
    virtual HRESULT put_Resampling(VARIANT_BOOL resampling) = 0;    // false: input cells as large as the grid's are shifted, not resampled
    virtual HRESULT IsReadContextRequired(VARIANT_BOOL* required, IRaster* grid, IPixelBlock* block) = 0;  // always VARIANT_FALSE
    virtual HRESULT CreateReadContext(IUnknown* reserved, IRaster* grid, IUnknown* reserved2, IUnknown** context) = 0;   // S_FALSE and null
    virtual HRESULT get_InputRaster(IUnknown** raster) = 0;         // IRaster2, IRasterKeyProperties, IRasterBandCollection; or null
    virtual HRESULT Update() = 0;                                   // describes the input again
    virtual HRESULT put_ReadOption(int32_t option) = 0;  // 4: nearest neighbour, whatever the grid's method; others are ignored
    virtual HRESULT BindInput(IUnknown* raster) = 0;                // null: no input
};

// Describes any dataset, band or raster.
struct IRasterInfoBuilder : IUnknown {
    static constexpr GUID iid = "{D6DEB4C8-8D59-4CCA-8174-8C7C95A5707A}"_guid;
    virtual HRESULT Describe(IUnknown* datasetBandOrRaster) = 0;    // S_OK if the object can be described
    virtual HRESULT get_RasterInfo(IRasterInfo** info) = 0;
};

// Implements IRasterFunctionHelper and IRasterInfoBuilder.
inline constexpr GUID CLSID_RasterFunctionHelper = "{B55F1F83-3745-4C88-BBE1-4FC7A0273409}"_guid;

// Returns pixels and description unchanged. JSON documents may also call it "None".
inline constexpr GUID CLSID_IdentityFunction = "{DC71D132-E02E-4DFF-852B-7E1F10024D9B}"_guid;

// All pixels of band i have the value of element i of "Constant" (a single number: one band), on the grid of "Raster" or "RasterInfo".
// Output pixel type, unless set: F32 if it represents every value exactly, otherwise F64.
inline constexpr GUID CLSID_ConstantFunction = "{1423A723-2865-4B58-98AD-01928DAF4CE8}"_guid;

// Selects the bands "Bands" (ILongArray, zero-based), in that order. Bind fails for an index outside the input.
inline constexpr GUID CLSID_ExtractBandFunction = "{A48CAB57-1AA2-4B99-AB9E-95B208DC3CB1}"_guid;

// Stretches each band linearly to the range from "OutputMinimum" (0) to "OutputMaximum" (255.0), rounded and clamped to the output pixel
// type. "StretchType": only 5 is supported, from the band's minimum to its maximum; both are computed if the band has no statistics.
inline constexpr GUID CLSID_StretchFunction = "{65D9D7E8-2DBB-4FE8-8408-D79B50B0365D}"_guid;

// Output: one band, the sum of the input bands multiplied by their "Weights" (IDoubleArray), in the input's pixel type. Bands without a
// weight are ignored. Default weights: 0.299, 0.587, 0.114, or only the first band if there are fewer than three.
inline constexpr GUID CLSID_GrayscaleFunction = "{164E3ABC-4BE1-47BA-99AA-5E6A8E502F91}"_guid;

// Invalidates pixels from the first to the second value of "NoDataRange" (IDoubleArray, both ends inclusive), band by band.
inline constexpr GUID CLSID_MaskFunction = "{EF91C6BD-1CEA-4987-9346-86F79891DA7C}"_guid;

// Clips to the whole cells that "Extent" (IEnvelope, required) touches. "ClippingType" 1: invalidates pixels whose centre is outside
// "ClippingGeometry" (IGeometry, any spatial reference); 2: those inside.
inline constexpr GUID CLSID_ClipFunction = "{2FDFB192-B82C-4520-BD38-381FAC548E1F}"_guid;

// Projects the input to "SpatialReference" (ISpatialReference), with square cells. Heights are not converted to its vertical coordinate
// system. If the input already has that reference, or one of the two is unknown, the cells are unchanged.
inline constexpr GUID CLSID_ReprojectFunction = "{46B5E53D-F4B5-4E93-9ABF-DB5B812364E8}"_guid;

// Georeferences the input by "GeodataXform". Adds IGeodataXformFunction. Arguments: CLSID_GeometricFunctionArguments.
inline constexpr GUID CLSID_GeometricFunction = "{AF7A0B20-E3C0-4C72-A2E0-3222C5664FBB}"_guid;

// Each Read returns the radiometric quantity that "OutputRadiometricQuantityType" (VT_I4) specifies at that time. Only 0, the values as
// stored, is supported; others give E_NOTIMPL. Has the key properties "RadiometricQuantityType" (the current one) and
// "SupportedRadiometricQuantityType" (0).
inline constexpr GUID CLSID_RadiometricQuantityFunction = "{9725B410-C978-409F-ACAF-FA179E1F1059}"_guid;

// Shows the dataset of its CLSID_LeafFunctionArguments. Adds ILeafFunction and ILeafFunctionOptions.
inline constexpr GUID CLSID_LeafFunction = "{1013A267-0E0E-428F-8816-5551F450D711}"_guid;

// Invalidates cells whose row in the attribute table does not match the filter. Bind fails without such a table.
inline constexpr GUID CLSID_QueryFilterFunction = "{838E348B-33C6-4853-8E51-2E056884B669}"_guid;

// Rasterises the shapes of a table on the grid of "RasterInfo", with the values of "ValueField", otherwise with object ids. If the pixel
// type of "RasterInfo" is -1, that of the field is used (object ids: S32); if its NoData value is empty, the default of the pixel type.
inline constexpr GUID CLSID_TableToRasterFunction = "{CC5CB612-212C-4DB5-ACDF-D70CC5D2E4EA}"_guid;

// Reads variables of a NetCDF or Zarr store. The raster information contains their dimensions.
inline constexpr GUID CLSID_MultidimensionalFunction = "{7C99EF41-F156-46DB-BF1D-4B68EDAE62B3}"_guid;

// Coverages of a Web Coverage Service. There is no reader for them: Bind fails.
inline constexpr GUID CLSID_WCSFunction = "{82027364-FD1A-4B63-938A-D2E300797708}"_guid;

// A class in a Python module. This library cannot run it: Bind fails.
inline constexpr GUID CLSID_PythonAdapterFunction = "{E7B6C5BE-C037-468C-957B-79AF29EF7B2A}"_guid;

struct ILeafFunctionOptions : IUnknown {  // whether a leaf function describes its output by the "RasterInfo" of its arguments
    static constexpr GUID iid = "{381ACE7D-B284-4494-BC7A-0DDCFE466F24}"_guid;
    virtual HRESULT put_UseStoredRasterInfo(VARIANT_BOOL use) = 0;  // default: true; false: described by the input alone
};

// How the rasters of a mosaic are selected, ordered and merged. Implemented by the mosaics of a host, not in this library.
struct IMosaicFunction : IUnknown {
    static constexpr GUID iid = "{083ADFC8-6C89-4155-AD22-56505798518E}"_guid;
    virtual HRESULT get_SelectedIds(IFIDSet** ids) = 0;                virtual HRESULT put_SelectedIds(IFIDSet* ids) = 0;
    virtual HRESULT get_Ascending(VARIANT_BOOL* ascending) = 0;        virtual HRESULT put_Ascending(VARIANT_BOOL ascending) = 0;
    virtual HRESULT get_Viewpoint(IUnknown** point) = 0;               virtual HRESULT put_Viewpoint(IUnknown* point) = 0;
    virtual HRESULT get_OrderField(BSTR* field) = 0;                   virtual HRESULT put_OrderField(BSTR field) = 0;
    virtual HRESULT get_WhereClause(BSTR* clause) = 0;                 virtual HRESULT put_WhereClause(BSTR clause) = 0;
    virtual HRESULT get_OrderMethod(int32_t* method) = 0;              virtual HRESULT put_OrderMethod(int32_t method) = 0;
    virtual HRESULT get_OrderBase(VARIANT* value) = 0;                 virtual HRESULT put_OrderBase(VARIANT value) = 0;
    virtual HRESULT get_LockedItems(BSTR* items) = 0;                  virtual HRESULT put_LockedItems(BSTR items) = 0;
    virtual HRESULT get_Operator(int32_t* rstMosaicOperator) = 0;      virtual HRESULT put_Operator(int32_t rstMosaicOperator) = 0;
    virtual HRESULT get_FootprintsOnly(VARIANT_BOOL* only) = 0;        virtual HRESULT put_FootprintsOnly(VARIANT_BOOL only) = 0;
    virtual HRESULT get_MaximumItems(int32_t* count) = 0;              virtual HRESULT put_MaximumItems(int32_t count) = 0;
    virtual HRESULT get_OverviewsOnly(VARIANT_BOOL* only) = 0;         virtual HRESULT put_OverviewsOnly(VARIANT_BOOL only) = 0;
};
struct IMosaicFunction2 : IUnknown {  // two more filters of a mosaic; not implemented in this library
    static constexpr GUID iid = "{DA068AFC-E225-4CC7-A2A4-48877FF5C678}"_guid;
    virtual HRESULT get_AreaFilter(IUnknown** filter) = 0;             virtual HRESULT put_AreaFilter(IUnknown* filter) = 0;
    virtual HRESULT get_DimensionFilter(IUnknown** filter) = 0;        virtual HRESULT put_DimensionFilter(IUnknown* filter) = 0;
};
struct IBasicImageView : IUnknown {  // the settings of a view; not implemented in this library
    static constexpr GUID iid = "{FA1623E1-9166-4DDD-87EA-A58CDA04000D}"_guid;
    virtual HRESULT GetProperty(BSTR name, VARIANT* value) = 0;        // "MosaicRule.FIDs": an IFIDSet
};

}
