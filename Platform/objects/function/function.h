// Functions that compute rasters. At their identifiers, such as CLSID_StretchFunction, the names in quotes are those of arguments, and
// "Raster" is the input: CreateFunctionDataset (function/functionDataset.h) takes them, and gives a dataset to read or save.
#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// Computes the pixels of one raster from others: Bind takes the arguments, get_RasterInfo then describes the output. A failed Bind is also
// told as error information with this identifier and the function's name.
struct IRasterFunction : IUnknown {
    static constexpr GUID iid = "{CF7B7F99-3698-4F1F-AFF8-E3430E106B1E}"_guid;
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT put_Name(BSTR name) = 0;
    virtual HRESULT get_Description(BSTR* description) = 0;
    virtual HRESULT put_Description(BSTR description) = 0;
    virtual HRESULT get_PixelType(rstPixelType* type) = 0;          // of the output; -1 not set: the input's
    virtual HRESULT put_PixelType(rstPixelType type) = 0;
    virtual HRESULT Bind(IUnknown* arguments) = 0;                  // S_OK: bound
    virtual HRESULT get_Valid(VARIANT_BOOL* valid) = 0;
    virtual HRESULT Update() = 0;                                   // arguments or inputs changed
    virtual HRESULT get_RasterInfo(IRasterInfo** info) = 0;
    // Fills the block with the grid's pixels from topLeft on, masks included.
    virtual HRESULT Read(IPnt* topLeft, IRaster* grid, IPixelBlock* block) = 0;
};

// What else a function tells of itself. Those here have no caches, and do not tell their files (E_FAIL), their cost (0) or whether they are
// active (E_NOTIMPL).
struct IRasterFunction2 : IUnknown {
    static constexpr GUID iid = "{CB7476D9-8621-4A5E-A693-ADBA10F25308}"_guid;
    virtual HRESULT ComputeFootprint(int32_t densification, IGeometry** footprint) = 0;   // E_PENDING while unbound
    virtual HRESULT RefreshCache() = 0;                             // takes the attribute table of a computed input, unless it has one
    virtual HRESULT ClearCache(IUnknown* arguments) = 0;
    virtual HRESULT GetFiles(IGeometry* area, IStringArray** files) = 0;
    virtual HRESULT get_ProcessingCost(double* cost) = 0;
    virtual HRESULT get_IsCacheStale(VARIANT_BOOL* stale) = 0;
    virtual HRESULT get_IsActive(VARIANT_BOOL* active) = 0;
    // Kept, without effect.
    virtual HRESULT get_InvalidDatasetProperties(int32_t* properties) = 0;
    virtual HRESULT put_InvalidDatasetProperties(int32_t properties) = 0;
};

// Statistics that a function computes for its output. PreComputeStatsHistogram (functions/tree/Maintenance.h) asks for them, and looks no
// further below such a function. BasicFunction answers this, and computes nothing; none of the functions of this header does.
struct IRasterFunctionImpl : IUnknown {
    static constexpr GUID iid = "{A596DD8E-A081-4F44-A0A1-29F9ED4055F2}"_guid;
    virtual HRESULT get_Resampling(VARIANT_BOOL* resampling) = 0;
    virtual HRESULT put_Resampling(VARIANT_BOOL resampling) = 0;    // S_FALSE, nothing changed: the flag is locked
    virtual HRESULT ComputeStatsHistogram() = 0;                    // statistics and histograms of every output band
    virtual HRESULT get_WorkingBlockSize(IPnt** size) = 0;          // E_NOTIMPL: no function here has one
};

// Of a function that places an image: its cell size and extent in the image's own space, and the transform to the map.
struct IGeodataXformFunction : IUnknown {
    static constexpr GUID iid = "{81B2F5C1-9958-4A8C-BA91-57DE9635FC7F}"_guid;
    virtual HRESULT get_CellSize(IPnt** cellSize) = 0;
    virtual HRESULT get_Extent(IEnvelope** extent) = 0;
    virtual HRESULT get_GeodataXform(IGeodataXform** xform) = 0;
};

// The folder where relative paths begin. A function raster dataset hands its own on to the function and the arguments.
struct IBasePathSupport : IUnknown {
    static constexpr GUID iid = "{69AC1F81-65CD-46D5-BD98-3BD49C6BE233}"_guid;
    virtual HRESULT get_BasePath(BSTR* folder) = 0;                 // empty text when none was put
    virtual HRESULT put_BasePath(BSTR folder) = 0;
};

struct ILeafFunction : IUnknown {  // a mark: the function shows one stored dataset
    static constexpr GUID iid = "{E280A51B-2DFB-4735-B6AE-EB1CD1961761}"_guid; };
// A mark that functions of other makers may have: QueryMemberDatasets (functions/tree/Members.h) lists the function's own dataset in place
// of those that it reads.
struct IMemberFunction : IUnknown {
    static constexpr GUID iid = "{099AB20B-ED70-4971-8400-FE605C77C620}"_guid; };
struct IMemberFunction2 : IUnknown {  // the mark IMemberFunction under another identifier
    static constexpr GUID iid = "{CB711FE1-954F-4D31-B161-4E8D125AD063}"_guid; };
// A mark that arguments of other makers may have: "ItemFunction", "AggregationFunction" and "ProcessingFunction" hold functions.
struct IAggregationFunctionArguments : IUnknown {
    static constexpr GUID iid = "{0269F071-30F9-4C31-96CC-915C81E6D863}"_guid; };
struct IMosaicFunctionArguments : IUnknown {  // a mark of the arguments of a mosaic's function; no class here has it
    static constexpr GUID iid = "{685E0867-600E-4C0C-843C-A2795E08E21A}"_guid; };
struct IRasterArray : IUnknown {  // a mark of arrays that hold several rasters as one value; they answer IArray
    static constexpr GUID iid = "{6C659D26-29F1-4FD1-A4F3-06335A5CA29E}"_guid; };
// A mark of property sets: when they are saved, object values are replaced by forms that can be stored.
struct IFunctionProperties : IUnknown {
    static constexpr GUID iid = "{A913D3DA-5878-479F-8A74-C80B7F54B445}"_guid; };

// Reads the input of a function on any grid, and tells what it is.
struct IRasterFunctionHelper : IUnknown {
    static constexpr GUID iid = "{EB3AA1A6-1FA8-4F1B-9A4A-653A5D553212}"_guid;
    virtual HRESULT get_RasterInfo(IRasterInfo** info) = 0;         // the live object, never null
    virtual HRESULT Read(IPnt* topLeft, IUnknown* context, IRaster* grid, IPixelBlock* block) = 0;   // context may be null
    virtual HRESULT put_Resampling(VARIANT_BOOL resampling) = 0;    // false: whole input pixels, shifted but never resampled
    virtual HRESULT IsReadContextRequired(VARIANT_BOOL* required, IRaster* grid, IPixelBlock* block) = 0;  // never: VARIANT_FALSE
    virtual HRESULT CreateReadContext(IUnknown* reserved, IRaster* grid, IUnknown* reserved2, IUnknown** context) = 0;   // S_FALSE and null
    virtual HRESULT get_InputRaster(IUnknown** raster) = 0;         // IRaster2, IRasterKeyProperties, IRasterBandCollection; or null
    virtual HRESULT Update() = 0;                                   // describes the input anew
    virtual HRESULT put_ReadOption(int32_t option) = 0;  // 4: the nearest pixel, whatever resampling the grid has; others change nothing
    virtual HRESULT BindInput(IUnknown* raster) = 0;                // null: no input
};

// Describes any dataset, band or raster.
struct IRasterInfoBuilder : IUnknown {
    static constexpr GUID iid = "{D6DEB4C8-8D59-4CCA-8174-8C7C95A5707A}"_guid;
    virtual HRESULT Describe(IUnknown* datasetBandOrRaster) = 0;    // S_OK: it can be described
    virtual HRESULT get_RasterInfo(IRasterInfo** info) = 0;
};

// Answers IRasterFunctionHelper and IRasterInfoBuilder.
inline constexpr GUID CLSID_RasterFunctionHelper = "{B55F1F83-3745-4C88-BBE1-4FC7A0273409}"_guid;

// Pixels and description unchanged. In JSON documents "None" stands for it, too.
inline constexpr GUID CLSID_IdentityFunction = "{DC71D132-E02E-4DFF-852B-7E1F10024D9B}"_guid;

// Band i holds element i of "Constant" everywhere (a single number: one band), on the grid of "Raster" or "RasterInfo". Output pixel type,
// unless put: F32 when every value survives it, else F64.
inline constexpr GUID CLSID_ConstantFunction = "{1423A723-2865-4B58-98AD-01928DAF4CE8}"_guid;

// The bands of "Bands" (ILongArray, counted from 0) in that order. An index outside the input fails Bind.
inline constexpr GUID CLSID_ExtractBandFunction = "{A48CAB57-1AA2-4B99-AB9E-95B208DC3CB1}"_guid;

// Each band linearly onto "OutputMinimum" (0) to "OutputMaximum" (255.0), rounded and clamped to the output pixel type. "StretchType" 5,
// the only one: between the band's minimum and maximum, computed when the band has no statistics.
inline constexpr GUID CLSID_StretchFunction = "{65D9D7E8-2DBB-4FE8-8408-D79B50B0365D}"_guid;

// One band: the sum of weight times band over "Weights" (IDoubleArray), in the input's pixel type. Bands without a weight do not count.
// Without weights 0.299, 0.587, 0.114; the first band alone where there are fewer.
inline constexpr GUID CLSID_GrayscaleFunction = "{164E3ABC-4BE1-47BA-99AA-5E6A8E502F91}"_guid;

// Pixels from the first to the second value of "NoDataRange" (IDoubleArray, both ends included) become invalid, band by band.
inline constexpr GUID CLSID_MaskFunction = "{EF91C6BD-1CEA-4987-9346-86F79891DA7C}"_guid;

// The whole cells that "Extent" (IEnvelope, always needed) touches. "ClippingType" 1: pixels whose centre lies outside "ClippingGeometry"
// (IGeometry, any spatial reference) become invalid; 2: those inside.
inline constexpr GUID CLSID_ClipFunction = "{2FDFB192-B82C-4520-BD38-381FAC548E1F}"_guid;

// The input in "SpatialReference" (ISpatialReference, its vertical coordinate system included). On another map its cells become square; on
// its own one, and where either is unknown, they stay as they are.
inline constexpr GUID CLSID_ReprojectFunction = "{46B5E53D-F4B5-4E93-9ABF-DB5B812364E8}"_guid;

// Puts the input where "GeodataXform" leads it. Adds IGeodataXformFunction. Arguments: CLSID_GeometricFunctionArguments.
inline constexpr GUID CLSID_GeometricFunction = "{AF7A0B20-E3C0-4C72-A2E0-3222C5664FBB}"_guid;

// The input as the quantity that "OutputRadiometricQuantityType" (VT_I4) names at the time of each Read: 0, as stored, or E_NOTIMPL.
// Answers the key properties "RadiometricQuantityType" (the one in force) and "SupportedRadiometricQuantityType" (0).
inline constexpr GUID CLSID_RadiometricQuantityFunction = "{9725B410-C978-409F-ACAF-FA179E1F1059}"_guid;

// The dataset of its CLSID_LeafFunctionArguments. Adds ILeafFunction and ILeafFunctionOptions.
inline constexpr GUID CLSID_LeafFunction = "{1013A267-0E0E-428F-8816-5551F450D711}"_guid;

// Cells whose row in the attribute table does not meet the filter become invalid. Without such a table Bind fails.
inline constexpr GUID CLSID_QueryFilterFunction = "{838E348B-33C6-4853-8E51-2E056884B669}"_guid;

// The shapes of a table on the grid of the raster information, with the values of a field, else object ids. A pixel type of -1 in the
// information becomes the field's (object ids: S32), an empty NoData value the type's default.
inline constexpr GUID CLSID_TableToRasterFunction = "{CC5CB612-212C-4DB5-ACDF-D70CC5D2E4EA}"_guid;

// Variables of a NetCDF or Zarr store. The raster information carries their dimensions.
inline constexpr GUID CLSID_MultidimensionalFunction = "{7C99EF41-F156-46DB-BF1D-4B68EDAE62B3}"_guid;

// Coverages of a Web Coverage Service. There is no reader for them: Bind fails.
inline constexpr GUID CLSID_WCSFunction = "{82027364-FD1A-4B63-938A-D2E300797708}"_guid;

// A class in a Python module. Nothing here runs it: Bind fails.
inline constexpr GUID CLSID_PythonAdapterFunction = "{E7B6C5BE-C037-468C-957B-79AF29EF7B2A}"_guid;

struct ILeafFunctionOptions : IUnknown {  // whether a leaf function describes its output by the "RasterInfo" of its arguments
    static constexpr GUID iid = "{381ACE7D-B284-4494-BC7A-0DDCFE466F24}"_guid;
    virtual HRESULT put_UseStoredRasterInfo(VARIANT_BOOL use) = 0;  // true at birth; false: described by the input alone
};

// How the rasters of a mosaic are chosen, ordered and joined. No class here answers it: a host's mosaics do.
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
struct IMosaicFunction2 : IUnknown {  // two more filters of a mosaic; no class here answers it
    static constexpr GUID iid = "{DA068AFC-E225-4CC7-A2A4-48877FF5C678}"_guid;
    virtual HRESULT get_AreaFilter(IUnknown** filter) = 0;             virtual HRESULT put_AreaFilter(IUnknown* filter) = 0;
    virtual HRESULT get_DimensionFilter(IUnknown** filter) = 0;        virtual HRESULT put_DimensionFilter(IUnknown* filter) = 0;
};
struct IBasicImageView : IUnknown {  // the settings of a view; no class here answers it
    static constexpr GUID iid = "{FA1623E1-9166-4DDD-87EA-A58CDA04000D}"_guid;
    virtual HRESULT GetProperty(BSTR name, VARIANT* value) = 0;        // "MosaicRule.FIDs": an IFIDSet
};

}
