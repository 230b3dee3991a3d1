#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// A failed bind is also reported as error information that carries this identifier and the function's name.
struct IRasterFunction : IUnknown {
    static constexpr GUID iid = "{CF7B7F99-3698-4F1F-AFF8-E3430E106B1E}"_guid;
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT put_Name(BSTR name) = 0;
    virtual HRESULT get_Description(BSTR* description) = 0;
    virtual HRESULT put_Description(BSTR description) = 0;
    virtual HRESULT get_PixelType(rstPixelType* type) = 0;          // of the output; -1 not set: the input's
    virtual HRESULT put_PixelType(rstPixelType type) = 0;
    virtual HRESULT Bind(IUnknown* arguments) = 0;                  // exactly S_OK: bound; never another success code
    virtual HRESULT get_Valid(VARIANT_BOOL* valid) = 0;
    virtual HRESULT Update() = 0;                                   // arguments or inputs changed
    virtual HRESULT get_RasterInfo(IRasterInfo** info) = 0;
    virtual HRESULT Read(IPnt* topLeft, IRaster* grid, IPixelBlock* block) = 0;
};

struct IRasterFunction2 : IUnknown {
    static constexpr GUID iid = "{CB7476D9-8621-4A5E-A693-ADBA10F25308}"_guid;
    virtual HRESULT ComputeFootprint(int32_t densification, IGeometry** footprint) = 0;   // E_PENDING while unbound
    virtual HRESULT RefreshCache() = 0;
    virtual HRESULT ClearCache(IUnknown* arguments) = 0;
    virtual HRESULT GetFiles(IGeometry* area, IStringArray** files) = 0;
    virtual HRESULT get_ProcessingCost(double* cost) = 0;
    virtual HRESULT get_IsCacheStale(VARIANT_BOOL* stale) = 0;
    virtual HRESULT get_IsActive(VARIANT_BOOL* active) = 0;
    virtual HRESULT get_InvalidDatasetProperties(int32_t* properties) = 0;
    virtual HRESULT put_InvalidDatasetProperties(int32_t properties) = 0;
};

// PreComputeStatsHistogram stops at the first function that
// answers it, so a function lists it only when its ComputeStatsHistogram really computes something.
struct IRasterFunctionImpl : IUnknown {
    static constexpr GUID iid = "{A596DD8E-A081-4F44-A0A1-29F9ED4055F2}"_guid;
    virtual HRESULT get_Resampling(VARIANT_BOOL* resampling) = 0;
    virtual HRESULT put_Resampling(VARIANT_BOOL resampling) = 0;    // S_FALSE, nothing changed: the flag is locked
    virtual HRESULT ComputeStatsHistogram() = 0;                    // statistics and histograms of every output band
    virtual HRESULT get_WorkingBlockSize(IPnt** size) = 0;
};

// A function that reports its own geometry. Callers ask in this order; the last answer is the result, and cell size
// and extent may be asked for with a null pointer (E_POINTER then).
struct IGeodataXformFunction : IUnknown {
    static constexpr GUID iid = "{81B2F5C1-9958-4A8C-BA91-57DE9635FC7F}"_guid;
    virtual HRESULT get_CellSize(IPnt** cellSize) = 0;
    virtual HRESULT get_Extent(IEnvelope** extent) = 0;
    virtual HRESULT get_GeodataXform(IGeodataXform** xform) = 0;
};

// Folder against which relative paths are resolved; on datasets, functions and argument sets. A function hands it on
// to its arguments. Also the interface through which Python adapter arguments give their base folder.
struct IBasePathSupport : IUnknown {
    static constexpr GUID iid = "{69AC1F81-65CD-46D5-BD98-3BD49C6BE233}"_guid;
    virtual HRESULT get_BasePath(BSTR* folder) = 0;                 // empty text when none was put
    virtual HRESULT put_BasePath(BSTR folder) = 0;
};

struct ILeafFunction : IUnknown {                 // reads one dataset directly; decides what counts as a member dataset
    static constexpr GUID iid = "{E280A51B-2DFB-4735-B6AE-EB1CD1961761}"_guid; };
struct IMemberFunction : IUnknown {               // member-making function, first kind: its dataset is a member itself
    static constexpr GUID iid = "{099AB20B-ED70-4971-8400-FE605C77C620}"_guid; };
struct IMemberFunction2 : IUnknown {              // member-making function, second kind; no extension of the first
    static constexpr GUID iid = "{CB711FE1-954F-4D31-B161-4E8D125AD063}"_guid; };
struct IAggregationFunctionArguments : IUnknown { // "ItemFunction", "AggregationFunction", "ProcessingFunction" hold functions
    static constexpr GUID iid = "{0269F071-30F9-4C31-96CC-915C81E6D863}"_guid; };
struct IMosaicFunctionArguments : IUnknown {      // arguments of a mosaic dataset's function
    static constexpr GUID iid = "{685E0867-600E-4C0C-843C-A2795E08E21A}"_guid; };
struct IRasterArray : IUnknown {                  // raster array object: a value that holds several rasters, read as IArray
    static constexpr GUID iid = "{6C659D26-29F1-4FD1-A4F3-06335A5CA29E}"_guid; };
struct IFunctionProperties : IUnknown {           // function-properties interface: a property set whose object values are
    static constexpr GUID iid = "{A913D3DA-5878-479F-8A74-C80B7F54B445}"_guid; };   // replaced by persistable forms on saving

struct IRasterFunctionHelper : IUnknown {
    static constexpr GUID iid = "{EB3AA1A6-1FA8-4F1B-9A4A-653A5D553212}"_guid;
    virtual HRESULT get_RasterInfo(IRasterInfo** info) = 0;         // the live object, never null
    virtual HRESULT Read(IPnt* topLeft, IUnknown* context, IRaster* grid, IPixelBlock* block) = 0;   // context may be null
    virtual HRESULT put_Resampling(VARIANT_BOOL resampling) = 0;    // false: whole input pixels, shifted but never resampled
    virtual HRESULT IsReadContextRequired(VARIANT_BOOL* required, IRaster* grid, IPixelBlock* block) = 0;
    virtual HRESULT CreateReadContext(IUnknown* reserved, IRaster* grid, IUnknown* reserved2, IUnknown** context) = 0;   // reserved: null
    virtual HRESULT get_InputRaster(IUnknown** raster) = 0;         // IRaster2, IRasterKeyProperties, IRasterBandCollection; or null
    virtual HRESULT Update() = 0;                                   // re-reads what was taken from the input
    virtual HRESULT put_ReadOption(int32_t option) = 0;             // before BindInput
    virtual HRESULT BindInput(IUnknown* raster) = 0;                // null is allowed and succeeds
};

struct IRasterInfoBuilder : IUnknown {
    static constexpr GUID iid = "{D6DEB4C8-8D59-4CCA-8174-8C7C95A5707A}"_guid;
    virtual HRESULT Describe(IUnknown* datasetBandOrRaster) = 0;    // exactly S_OK when it can be described
    virtual HRESULT get_RasterInfo(IRasterInfo** info) = 0;
};

// The helper that a function binds and reads its input with.
inline constexpr GUID CLSID_RasterFunctionHelper = "{B55F1F83-3745-4C88-BBE1-4FC7A0273409}"_guid;

// Identity raster function: pixels and description unchanged. Registered
// too for the JSON name "None" (any case), which then reads itself through IJSONRasterSerialize.
inline constexpr GUID CLSID_IdentityFunction = "{DC71D132-E02E-4DFF-852B-7E1F10024D9B}"_guid;

// Constant raster function: band i holds element i of "Constant" everywhere (a single number: one band), on the grid of
// "Raster" or "RasterInfo".
// Output pixel type, unless put: F32 when every value survives it, else F64.
inline constexpr GUID CLSID_ConstantFunction = "{1423A723-2865-4B58-98AD-01928DAF4CE8}"_guid;

// Band extraction function: the bands of "Bands" (ILongArray, counted from 0) in that order. An index outside the input
// fails Bind.
inline constexpr GUID CLSID_ExtractBandFunction = "{A48CAB57-1AA2-4B99-AB9E-95B208DC3CB1}"_guid;

// Stretch function: each band linearly onto "OutputMinimum" (0) to "OutputMaximum" (255.0), rounded and clamped to the output pixel type.
// "StretchType" 5, the only one: between the band's minimum and maximum, computed when the band has no statistics.
inline constexpr GUID CLSID_StretchFunction = "{65D9D7E8-2DBB-4FE8-8408-D79B50B0365D}"_guid;

// One band: the sum of weight times band over "Weights" (IDoubleArray; without it 0.299, 0.587, 0.114), in the input's
// pixel type. Bands without a weight do not count.
inline constexpr GUID CLSID_GrayscaleFunction = "{164E3ABC-4BE1-47BA-99AA-5E6A8E502F91}"_guid;

// Mask raster function: pixels from the first to the second value of "NoDataRange" (IDoubleArray, both ends included) become
// invalid, band by band.
inline constexpr GUID CLSID_MaskFunction = "{EF91C6BD-1CEA-4987-9346-86F79891DA7C}"_guid;

// Clip raster function: the output is the whole cells that "Extent" (IEnvelope) touches. "ClippingType" 1: pixels whose centre lies
// outside "ClippingGeometry" (IGeometry, any spatial reference) become invalid; 2: those inside.
inline constexpr GUID CLSID_ClipFunction = "{2FDFB192-B82C-4520-BD38-381FAC548E1F}"_guid;

// The input seen in "SpatialReference" (ISpatialReference, its vertical coordinate system included).
// Calibrated radar data are put into geographic 4326 with vertical 5773 by it.
inline constexpr GUID CLSID_ReprojectFunction = "{46B5E53D-F4B5-4E93-9ABF-DB5B812364E8}"_guid;

// Geometric function: warps the input by its arguments' geodata transform. Adds IGeodataXformFunction. Arguments:
// CLSID_GeometricFunctionArguments.
inline constexpr GUID CLSID_GeometricFunction = "{AF7A0B20-E3C0-4C72-A2E0-3222C5664FBB}"_guid;

// Radiometric quantity function: "OutputRadiometricQuantityType" (VT_I4; 0 = pixels as stored) is looked up at every Read,
// since callers change it without a refresh. Answers the key properties "RadiometricQuantityType" (the type in force) and
// "SupportedRadiometricQuantityType" (0).
inline constexpr GUID CLSID_RadiometricQuantityFunction = "{9725B410-C978-409F-ACAF-FA179E1F1059}"_guid;

// Leaf raster function: reads the dataset of its CLSID_LeafFunctionArguments. Adds ILeafFunction and ILeafFunctionOptions.
inline constexpr GUID CLSID_LeafFunction = "{1013A267-0E0E-428F-8816-5551F450D711}"_guid;

// Query-filter raster function: cells whose attribute-table row does not meet the filter become invalid. Without an
// attribute table Bind fails.
inline constexpr GUID CLSID_QueryFilterFunction = "{838E348B-33C6-4853-8E51-2E056884B669}"_guid;

// Table-to-raster function: rasterises a table's features on the grid of the raster information, with values of the field,
// else object ids. A pixel type of -1 in the information becomes the field's (object ids: S32), an empty NoData value the
// type's default.
inline constexpr GUID CLSID_TableToRasterFunction = "{CC5CB612-212C-4DB5-ACDF-D70CC5D2E4EA}"_guid;

// Multidimensional raster function: variables of a NetCDF or Zarr store; its raster information carries the
// multidimensional information.
inline constexpr GUID CLSID_MultidimensionalFunction = "{7C99EF41-F156-46DB-BF1D-4B68EDAE62B3}"_guid;

// WCS raster function: coverages of a Web Coverage Service.
inline constexpr GUID CLSID_WCSFunction = "{82027364-FD1A-4B63-938A-D2E300797708}"_guid;

// Python adapter function: runs a script module.
inline constexpr GUID CLSID_PythonAdapterFunction = "{E7B6C5BE-C037-468C-957B-79AF29EF7B2A}"_guid;

struct ILeafFunctionOptions : IUnknown {          // leaf-function option; only some leaf functions answer it
    static constexpr GUID iid = "{381ACE7D-B284-4494-BC7A-0DDCFE466F24}"_guid;
    virtual HRESULT put_UseStoredRasterInfo(VARIANT_BOOL use) = 0;  // true at birth; false: described by the input alone
};

// How the rasters of a mosaic are chosen, ordered and joined. The comments tell the values at birth.
struct IMosaicFunction : IUnknown {
    static constexpr GUID iid = "{083ADFC8-6C89-4155-AD22-56505798518E}"_guid;
    // none
    virtual HRESULT get_SelectedIds(IFIDSet** ids) = 0;                virtual HRESULT put_SelectedIds(IFIDSet* ids) = 0;
    // -1
    virtual HRESULT get_Ascending(VARIANT_BOOL* ascending) = 0;        virtual HRESULT put_Ascending(VARIANT_BOOL ascending) = 0;
    // none
    virtual HRESULT get_Viewpoint(IUnknown** point) = 0;               virtual HRESULT put_Viewpoint(IUnknown* point) = 0;
    // none
    virtual HRESULT get_OrderField(BSTR* field) = 0;                   virtual HRESULT put_OrderField(BSTR field) = 0;
    // none
    virtual HRESULT get_WhereClause(BSTR* clause) = 0;                 virtual HRESULT put_WhereClause(BSTR clause) = 0;
    virtual HRESULT get_OrderMethod(int32_t* method) = 0;              virtual HRESULT put_OrderMethod(int32_t method) = 0;             // 0
    // empty
    virtual HRESULT get_OrderBase(VARIANT* value) = 0;                 virtual HRESULT put_OrderBase(VARIANT value) = 0;
    // none
    virtual HRESULT get_LockedItems(BSTR* items) = 0;                  virtual HRESULT put_LockedItems(BSTR items) = 0;
    // 1, first
    virtual HRESULT get_Operator(int32_t* rstMosaicOperator) = 0;      virtual HRESULT put_Operator(int32_t rstMosaicOperator) = 0;
    virtual HRESULT get_FootprintsOnly(VARIANT_BOOL* only) = 0;        virtual HRESULT put_FootprintsOnly(VARIANT_BOOL only) = 0;       // 0
    // 20
    virtual HRESULT get_MaximumItems(int32_t* count) = 0;              virtual HRESULT put_MaximumItems(int32_t count) = 0;
    virtual HRESULT get_OverviewsOnly(VARIANT_BOOL* only) = 0;         virtual HRESULT put_OverviewsOnly(VARIANT_BOOL only) = 0;        // 0
};
struct IMosaicFunction2 : IUnknown {              // filters that come on top; none at birth
    static constexpr GUID iid = "{DA068AFC-E225-4CC7-A2A4-48877FF5C678}"_guid;
    virtual HRESULT get_AreaFilter(IUnknown** filter) = 0;             virtual HRESULT put_AreaFilter(IUnknown* filter) = 0;
    virtual HRESULT get_DimensionFilter(IUnknown** filter) = 0;        virtual HRESULT put_DimensionFilter(IUnknown* filter) = 0;
};
struct IBasicImageView : IUnknown {               // a view's settings
    static constexpr GUID iid = "{FA1623E1-9166-4DDD-87EA-A58CDA04000D}"_guid;
    virtual HRESULT GetProperty(BSTR name, VARIANT* value) = 0;        // "MosaicRule.FIDs": an IFIDSet; missing: S_FALSE, empty
};

}
