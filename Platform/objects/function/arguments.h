// Arguments of functions. All argument classes of this header implement IRasterFunctionArguments2, IPropertySet2, IPersistStream,
// IXMLSerialize, IJSONRasterSerialize and IBasePathSupport; "adds" means in addition to these.
#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// Ordered list of named values. A value may be a number, a string, an array, an object, or a variable that contains one of these.
struct IRasterFunctionArguments : IUnknown {
    static constexpr GUID iid = "{04AA081E-28B0-47E4-B375-F367046DA924}"_guid;
    virtual HRESULT GetValue(BSTR name, VARIANT* value) = 0;           // S_OK if the name exists
    virtual HRESULT PutValue(BSTR name, VARIANT value) = 0;
    virtual HRESULT Remove(BSTR name) = 0;
    virtual HRESULT RemoveAll() = 0;
    virtual HRESULT get_Names(IStringArray** names) = 0;               // null and S_FALSE when there are none
    virtual HRESULT get_Values(IVariantArray** values) = 0;            // in the order of the names
    virtual HRESULT get_FileList(IStringArray** files) = 0;            // the files of the values that are rasters
    // Fills "@Field." variables from a row; S_OK when all are resolved. values: receives the value of each field; may be null.
    virtual HRESULT Resolve(IRow* row, IPropertySet* values) = 0;
    virtual HRESULT Update(IRow* row, IPropertySet* controls, IRasterFunctionArguments* templateArguments) = 0;
};
struct IRasterFunctionArguments2 : IRasterFunctionArguments {  // writes and reads the values as JSON
    static constexpr GUID iid = "{FD4F0D2D-1F81-4B2D-8AE5-90CEF59C3CFE}"_guid;
    using Extends = IRasterFunctionArguments;
    virtual HRESULT ToJSON(IJSONObject** json) = 0;
    virtual HRESULT FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) = 0;
};

struct IRasterNameArguments : IUnknown {  // the input of a function
    static constexpr GUID iid = "{FD89A54B-05D2-4377-B610-8E2EDDED3E42}"_guid;
    virtual HRESULT get_RasterName(IUnknown** nameOrObject) = 0;       // "Raster"; null and S_FALSE when it holds no object
};
struct ISensorModelArguments : IUnknown {  // for functions that georeference an image by a sensor model
    static constexpr GUID iid = "{EE17FF50-4762-46B4-A1D0-E111FD7FFDE1}"_guid;
    virtual HRESULT get_PrincipalMember(IUnknown** member) = 0;        // "Raster"
    virtual HRESULT get_ConstantZ(double* z) = 0;                      // "ConstantZ"; 0.0 when missing
    virtual HRESULT put_ConstantZ(double z) = 0;
};
struct ILeafFunctionArguments : IUnknown {  // the stored dataset that a leaf function shows
    static constexpr GUID iid = "{43CD7AD2-77FD-4D83-A95B-4F015FCB9E87}"_guid;
    virtual HRESULT get_Input(IUnknown** datasetOrName) = 0;           // "Raster"; a path is returned as its dataset name
    virtual HRESULT get_RasterInfo(IRasterInfo** info) = 0;            // "RasterInfo", the live object
};
struct IConstantFunctionArguments : IUnknown {  // one value for all pixels of a band
    static constexpr GUID iid = "{0346AD7C-02DA-48D1-BA9A-CE8CDB31E2AB}"_guid;
    virtual HRESULT put_Value(VARIANT value) = 0;                      // "Constant": a number, or an IDoubleArray with one value per band
    virtual HRESULT PutRasterAndValue(IRaster* geometry, VARIANT value) = 0;   // "Raster", which gives the grid, and "Constant"
};
struct IQueryFilterFunctionArguments : IUnknown {  // a raster, and the rows of its attribute table whose pixels stay valid
    static constexpr GUID iid = "{E36DC2E7-0A56-4824-8468-7C0CA449AA09}"_guid;
    virtual HRESULT put_RasterDataset(IRasterDataset* dataset) = 0;    // "Raster"; required
    virtual HRESULT put_QueryFilter(IQueryFilter* filter) = 0;         // "QueryFilter"; required
};
struct ITableToRasterFunctionArguments : IUnknown {  // a table of shapes, and the grid on which they are rasterised
    static constexpr GUID iid = "{E20840EA-3A4C-4E87-B623-3D92A4633529}"_guid;
    virtual HRESULT put_Table(ITable* table) = 0;                      // "Table"
    virtual HRESULT put_RasterInfo(IRasterInfo* info) = 0;             // "RasterInfo"
    virtual HRESULT put_FieldName(BSTR field) = 0;                     // "ValueField", optional; "QueryFilter" is optional too
};
struct IPathFunctionArguments : IUnknown {  // a source that is given by its path
    static constexpr GUID iid = "{EBF97556-DA12-4495-AE53-1D508E4F9F17}"_guid;
    virtual HRESULT get_Path(VARIANT* path) = 0;                       // "Raster", VT_BSTR; empty if it is not a string
    virtual HRESULT put_Path(VARIANT path) = 0;
    virtual HRESULT put_Names(IStringArray* names) = 0;                // "Variables": variables or coverages wanted; null: all
};
struct IRastersFunctionArguments : IUnknown {  // several rasters in one object; not implemented in this library
    static constexpr GUID iid = "{49087AB8-039F-41EF-8E0A-CE6A6FC769D6}"_guid;
    virtual HRESULT get_Rasters(IUnknown** rasters) = 0;               // "Rasters"
    virtual HRESULT put_Rasters(IUnknown* rasters) = 0;
};
// Where a function caches its output; "_RetainCache" (VT_BOOL) keeps the cache. Not implemented in this library.
struct ICachedFunctionArguments : IUnknown {
    static constexpr GUID iid = "{89E52C6F-52C8-4DD0-B9FA-DF2E4A10EFFC}"_guid;
    virtual HRESULT get_CacheLocation(IName** location) = 0;           // "CacheLocation", a workspace name; null and S_FALSE when none
    virtual HRESULT put_CacheLocation(IName* location) = 0;
};
struct IGeometricFunctionArguments : IUnknown {   // an input and the transform that warps it
    static constexpr GUID iid = "{26E4B600-1BEE-43AC-BF15-CCF352ACEFAC}"_guid;
    virtual HRESULT get_Raster(IUnknown** raster) = 0;                 // "Raster": dataset, name or variable
    virtual HRESULT get_GeodataXform(IGeodataXform** xform) = 0;       // "GeodataXform"; null: none
    virtual HRESULT putref_GeodataXform(IGeodataXform* xform) = 0;     // null removes it
    // "UseRasterXform": whether the input's own transform is used if "GeodataXform" is missing. Default: true.
    virtual HRESULT put_UseRasterXform(VARIANT_BOOL use) = 0;
};
struct IPythonAdapterFunctionArguments : IUnknown {  // a class in a Python module
    static constexpr GUID iid = "{B154BEA9-E567-4A10-A442-0624B3D49233}"_guid;
    virtual HRESULT get_ClassName(BSTR* name) = 0;
    virtual HRESULT put_ClassName(BSTR name) = 0;
    virtual HRESULT get_ModulePath(BSTR* path) = 0;
    virtual HRESULT put_ModulePath(BSTR path) = 0;                     // always stored; 0x80048269 if there is no such file
};
struct ICCDCFunctionArguments : IUnknown {  // settings of the CCDC change detection; an unusable value makes its getter fail
    static constexpr GUID iid = "{35A12E61-A7AC-4E16-ADDC-2C22A3684053}"_guid;
    virtual HRESULT get_ModelBands(ILongArray** bands) = 0;            // "ModelBands", zero-based; fails if missing
    virtual HRESULT get_TmaskBands(ILongArray** bands) = 0;            // "TmaskBands"; may be empty, never null
    virtual HRESULT get_UpdateInterval(double* years) = 0;             // "UpdateInterval", 0.5
    virtual HRESULT get_ChangeProbability(double* probability) = 0;    // "ChangeProbability", 0.99
    virtual HRESULT get_ConsecutiveAnomalies(int32_t* count) = 0;      // "ConsecutiveAnomalies", 6
};
struct ILandTrendrFunctionArguments : IUnknown {  // settings of the LandTrendr change detection; an unusable value makes its getter fail
    static constexpr GUID iid = "{24AC1DD8-A1A2-4486-9C72-6EA2FE2CA3F3}"_guid;
    virtual HRESULT get_CompositeDate(BSTR* monthAndDay) = 0;                       // "CompositeDate", "06-30"
    virtual HRESULT get_MaxSegments(int32_t* count) = 0;                            // "MaxSegments", 5
    virtual HRESULT get_SpikeThreshold(double* threshold) = 0;                      // "SpikeThreshold", 0.9; from 1.0 up: off
    virtual HRESULT get_MinObservations(int32_t* count) = 0;                        // "MinObservations", 6
    virtual HRESULT get_VertexCountOvershoot(int32_t* count) = 0;                   // "VertexCountOvershoot", 3
    virtual HRESULT get_PreventOneYearRecovery(VARIANT_BOOL* prevent) = 0;          // "PreventOneYearRecovery", true
    virtual HRESULT get_RecoveryThreshold(double* threshold) = 0;                   // "RecoveryThreshold", 0.25
    virtual HRESULT get_PValueThreshold(double* threshold) = 0;                     // "PValueThreshold", 0.1
    virtual HRESULT get_BestModelProportion(double* proportion) = 0;                // "BestModelProportion", 1.25
    // "RecoveryIncreasing", false. True for values that rise while the land recovers, such as a vegetation index.
    virtual HRESULT get_RecoveryIncreasing(VARIANT_BOOL* increasing) = 0;
};

// The arguments of every function without an arguments class of its own. Adds IRasterNameArguments and IPathFunctionArguments. "Type" may
// contain the name of an arguments class that was requested, but does not exist. Resolve converts variables flagged as datasets to
// datasets, others to numbers if the field contains one, otherwise to strings, and returns S_OK.
inline constexpr GUID CLSID_RasterFunctionArguments = "{3FA3C9D8-D5EC-4619-BC27-9C67F76B4BE3}"_guid;

// Adds IConstantFunctionArguments. "RasterInfo" can specify the grid instead of "Raster".
inline constexpr GUID CLSID_ConstantFunctionArguments = "{4036254E-3CC0-460E-98BE-8E9FB309F0A3}"_guid;

// Adds IQueryFilterFunctionArguments.
inline constexpr GUID CLSID_QueryFilterFunctionArguments = "{A7340AA2-4B37-4C71-9CAC-2C47D8AC1E09}"_guid;

// Adds ITableToRasterFunctionArguments.
inline constexpr GUID CLSID_TableToRasterFunctionArguments = "{40562CC1-96AA-440E-9015-B2C33A2D9682}"_guid;

// Adds IPathFunctionArguments. "DisableND" (true: plain bands, no dimensions) and "SpatialReference" (a string) are optional.
inline constexpr GUID CLSID_MultidimensionalFunctionArguments = "{65B4990C-276E-474E-B645-050F6C0ECC0E}"_guid;

// Adds IPathFunctionArguments. Strings, empty for the service's default: "InterpolationMethod", "Format", "BlockSize", "Subset",
// "RangeSubset".
inline constexpr GUID CLSID_WCSFunctionArguments = "{DBF2B31D-A9C5-4FEA-966D-07FD45634F64}"_guid;

// Adds ILeafFunctionArguments.
inline constexpr GUID CLSID_LeafFunctionArguments = "{C028A56C-A3B2-479D-9069-A4F8D0B2B7BF}"_guid;

// Adds IGeometricFunctionArguments and ISensorModelArguments.
inline constexpr GUID CLSID_GeometricFunctionArguments = "{3A2B4F4D-2A7E-4C69-8DDA-1E495A02BB90}"_guid;

// Adds IPythonAdapterFunctionArguments. "BlockUntrustedModules" (VT_BOOL) is true by default.
inline constexpr GUID CLSID_PythonAdapterFunctionArguments = "{C4339D4C-CFA9-4610-A06F-21E5C6DA7300}"_guid;

// Adds ICCDCFunctionArguments.
inline constexpr GUID CLSID_CCDCFunctionArguments = "{EC03BF3C-9B67-4EEE-A6D2-498C0F2BEAA7}"_guid;

// Adds ILandTrendrFunctionArguments.
inline constexpr GUID CLSID_LandTrendrFunctionArguments = "{0764F467-E19E-47DE-B007-1BEEF37A6C81}"_guid;

// Several rasters as one value: IRasterArray, IArray, IArrayReplace, IPersistStream, IXMLSerialize.
inline constexpr GUID CLSID_RasterArray = "{66012FED-11FF-47DB-9417-34B45822C7DB}"_guid;

}
