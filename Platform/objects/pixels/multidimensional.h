#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// A selection along one dimension, such as a period of time. The time dimension is named "StdTime" and measured in days since 30 December
// 1899, whatever the file uses. A value between two slices selects no slice.
struct IDimensionalDefinition : IUnknown {
    static constexpr GUID iid = "{1C23B1DC-DE74-4EDC-89AF-B24C4641E0D5}"_guid;
    virtual HRESULT put_VariableName(BSTR name) = 0;
    virtual HRESULT get_VariableName(BSTR* name) = 0;                          // "*" or empty: every variable
    virtual HRESULT get_DimensionName(BSTR* name) = 0;                         // empty selects the whole variable
    virtual HRESULT put_DimensionName(BSTR name) = 0;
    virtual HRESULT get_MinimumValues(IDoubleArray** values) = 0;              // the live list; may be null
    virtual HRESULT put_MinimumValues(IDoubleArray* values) = 0;
    // The upper limits of the ranges that begin at MinimumValues, in the same order. Null: MinimumValues are single values. Both may be
    // the same list.
    virtual HRESULT get_MaximumValues(IDoubleArray** values) = 0;
    virtual HRESULT put_MaximumValues(IDoubleArray* values) = 0;
    // May be null. "IsSlice" (true, as VT_BOOL or VT_I2): only slices with exactly these values match.
    virtual HRESULT get_Properties(IPropertySet** properties) = 0;
    virtual HRESULT put_Properties(IPropertySet* properties) = 0;
};
// The intersection of two selections.
struct IDimensionalIntersection : IUnknown {
    static constexpr GUID iid = "{C7CF0412-A8CD-4BEC-B1E4-CD416793A285}"_guid;
    // Returns a new definition. RASTER_E_DIMENSIONS if dimension or variable differ, E_FAIL if the intersection is empty.
    virtual HRESULT Intersect(IDimensionalDefinition* other, IDimensionalDefinition** common) = 0;
};
// Implements IDimensionalDefinition, IDimensionalIntersection, IClone, IPersistStream and IXMLSerialize, as the type
// "DimensionalDefinition".
inline constexpr GUID CLSID_DimensionalDefinition = "{6877A80A-99A5-4A57-9398-06EB8FCD5A5D}"_guid;

// Selects slices by their values along one or more dimensions, or describes a single slice by its value along each dimension.
struct IMultidimensionalDefinition : IUnknown {
    static constexpr GUID iid = "{D92F47CC-C320-4B03-A547-236CD233962F}"_guid;
    virtual HRESULT get_Count(int32_t* count) = 0;
    // the live element; item 0 specifies the variable
    virtual HRESULT get_Item(int32_t index, IDimensionalDefinition** item) = 0;
    virtual HRESULT Add(IDimensionalDefinition* item) = 0;
};
// How well a slice matches a selection. Implemented by every definition.
struct IMultidimensionalSlice : IUnknown {
    static constexpr GUID iid = "{75117C64-6D3E-4F99-A667-85A379493D41}"_guid;
    // 0: no match; larger is better; 1 if all values of the definition match exactly
    virtual HRESULT GetSliceScore(IMultidimensionalDefinition* definition, float* score) = 0;
    // zero-based; returned by ISingleRasterDefinition
    virtual HRESULT put_SliceIndex(int32_t index) = 0;
};
// Initially empty. Implements IMultidimensionalDefinition, IMultidimensionalSlice, ISingleRasterDefinition (raster/bandCollection.h),
// IClone and IPersistStream. Two definitions are equal if they save the same bytes, the slice index included.
inline constexpr GUID CLSID_MultidimensionalDefinition = "{27AEBDC9-D676-4015-8F2C-424F54B47B58}"_guid;

// The variables of multidimensional data, their dimensions, and the values along each dimension. "*" or an empty string stands for all
// variables: if several have the dimension, GetDimensionValues merges their values and returns new lists.
struct IMultidimensionalInfo : IUnknown {
    static constexpr GUID iid = "{583C9454-50F0-4DEF-BAD5-C9B39ADD39D2}"_guid;
    // description: an IPropertySet, or null for a new one. An existing variable keeps its dimensions.
    virtual HRESULT AddVariable(BSTR variable, IUnknown* description) = 0;
    // The live property set; for "*" that of the first variable. "Statistics", "Histograms" and "Colormap" hold objects. Unknown variable:
    // null and E_INVALIDARG.
    virtual HRESULT GetVariableInfo(BSTR variable, IPropertySet** description) = 0;
    virtual HRESULT GetVariableNames(IStringArray** names) = 0;                // in the order in which they were added
    virtual HRESULT GetDimensionNames(BSTR variable, IStringArray** names) = 0;   // unknown variable: null and E_INVALIDARG
    // S_FALSE if there is no such dimension. Properties: "Recurring" and "HasRanges" (VT_BOOL), "FieldType" (VT_I4), "RenameDimensionMap"
    // (a property set).
    virtual HRESULT GetDimensionInfo(BSTR dimension, BSTR variable, IPropertySet** properties) = 0;
    virtual HRESULT AddVariableDimension(BSTR dimension, BSTR variable, IPropertySet* properties) = 0;
    // The live lists, in the order of the slices. maximum may be null, and receives null for single values. Unknown dimension: both null
    // and S_FALSE.
    virtual HRESULT GetDimensionValues(BSTR dimension, BSTR variable, IDoubleArray** minimum, IDoubleArray** maximum) = 0;
    virtual HRESULT SetDimensionValues(BSTR dimension, BSTR variable, IDoubleArray* minimum, IDoubleArray* maximum) = 0;
    // Inserts a value or range into the ascending list, unless it is already there.
    virtual HRESULT AddDimensionValue(BSTR dimension, BSTR variable, double lower, double upper) = 0;
    virtual HRESULT get_GlobalProperties(IPropertySet** properties) = 0;       // live; contains "RasterType" if read from a file
};
// The slices of multidimensional data. Each is an IMultidimensionalDefinition, which can be set on a raster to show it
// (IMultidimensionalRaster).
struct IMultidimensionalInfo2 : IMultidimensionalInfo {
    static constexpr GUID iid = "{63236E74-1EF4-473D-A28B-0D0CDCD3274D}"_guid;
    using Extends = IMultidimensionalInfo;
    // empty list and S_OK when there are none
    virtual HRESULT GetAllSlices(IArray** slices) = 0;
};
// Narrows the information to a selection, merges it with other information, and generates values of dimensions.
struct IMultidimensionalInfo3 : IMultidimensionalInfo2 {
    static constexpr GUID iid = "{CA498124-469B-4BE1-9E25-1A78BE553F78}"_guid;
    using Extends = IMultidimensionalInfo2;
    // narrowed: a copy with only the variables and values that the definition selects
    virtual HRESULT Narrow(IMultidimensionalDefinition* definition, IMultidimensionalInfo** narrowed) = 0;
    virtual HRESULT get_RasterCount(int32_t* count) = 0;                       // the number of slices
    // 1: slice after slice; 2: transposed, all values of a pixel together
    virtual HRESULT get_Layout(int32_t* layout) = 0;
    virtual HRESULT put_Layout(int32_t layout) = 0;
    virtual HRESULT GetVariableSlices(BSTR variable, int32_t flag, IArray** slices) = 0;   // flag is 0
    // Merges each variable with the variable of the same name in `other`. If there is none, the variable is removed (matchVariable true)
    // or merged with the first variable of `other` (false). A dimension of both variables keeps the values that occur in both or, with
    // unionDimension, in either; dimensions that only `other` has are added. Variables are removed if they have no dimension in common, or
    // if a common dimension has no values left.
    virtual HRESULT MergeInfo(IMultidimensionalInfo* other, int16_t matchVariable, int16_t unionDimension) = 0;
    virtual HRESULT IsEmptyInfo(int16_t* empty) = 0;                           // true if no variable has a dimension
    // Dates are converted to days, other strings to the number that they contain.
    virtual HRESULT ParseDimensionValue(BSTR dimension, BSTR variable, BSTR text, double* value) = 0;
    // Generates ranges of `length` (in days for times) from start to end, at intervals of `step` in `units`. A length of -1 generates
    // single values, which both lists then contain. end NaN: the highest value of the dimension. ranges is ignored.
    virtual HRESULT GenerateDimensionValues(BSTR dimension, double start, double end, double length, double step, norvTimeUnits units,
                                            int16_t ranges, IDoubleArray** minimum, IDoubleArray** maximum) = 0;
};
// Set Changed to true after changing an object in a variable's properties, so that the information is written with its dataset again.
struct IMultidimensionalInfoEdit : IUnknown {
    static constexpr GUID iid = "{B5DC8C12-261A-405B-80A8-39E192E1CA06}"_guid;
    virtual HRESULT get_Changed(VARIANT_BOOL* changed) = 0;
    virtual HRESULT put_Changed(VARIANT_BOOL changed) = 0;
};
// Initially without variables, with layout 1. Implements IMultidimensionalInfo3, IMultidimensionalInfoEdit, IClone (deep), IPersistStream
// and IJSONRasterSerialize.
inline constexpr GUID CLSID_MultidimensionalInfo = "{6CFDCC77-373A-4A99-8E5B-14AC99D71692}"_guid;

// Metadata about the slices of a dataset. Datasets without slices do not support this interface, and their bands return E_NOTIMPL: query a
// raster instead, which always supports IMultidimensionalRaster2.
struct IMultidimensionalDataset : IUnknown {
    static constexpr GUID iid = "{BBF7AF56-98AE-4EE7-98F2-CCF44F24BF25}"_guid;
    virtual HRESULT putref_MultidimensionalInfo(IMultidimensionalInfo* info) = 0;
    virtual HRESULT get_MultidimensionalInfo(IMultidimensionalInfo** info) = 0;
    virtual HRESULT get_IsMultidimensional(VARIANT_BOOL* is) = 0;
    virtual HRESULT ConstructQueryExpression(IMultidimensionalDefinition* definition, BSTR* whereClause) = 0;   // E_NOTIMPL here
};
// Renames and removes variables, and adds dimensions. Not supported by the datasets of this library: E_NOTIMPL.
struct IMultidimensionalDataset2 : IMultidimensionalDataset {
    static constexpr GUID iid = "{8C4537C5-83E8-438A-90FE-958FA9160C9D}"_guid;
    using Extends = IMultidimensionalDataset;
    virtual HRESULT RenameVariable(BSTR oldName, BSTR newName, IPropertySet* properties) = 0;
    virtual HRESULT RemoveVariable(BSTR name) = 0;
    virtual HRESULT AddDimension(BSTR dimension, BSTR variable, double value, IPropertySet* properties) = 0;
};
// Adds and replaces slices and variables. Not supported by the datasets of this library: E_NOTIMPL.
struct IMultidimensionalDataset3 : IMultidimensionalDataset2 {
    static constexpr GUID iid = "{CB6C4EB0-84FF-4319-AFA8-4530239476A7}"_guid;
    using Extends = IMultidimensionalDataset2;
    using IMultidimensionalDataset2::AddDimension;
    virtual HRESULT AddDimension(BSTR dimension, BSTR variable, double minimum, double maximum, IPropertySet* properties) = 0;
    virtual HRESULT AppendSlices(IMultidimensionalDataset2* source, IStringArray* variables) = 0;
    virtual HRESULT PutVariableAttributes(BSTR name, IPropertySet* attributes) = 0;
    virtual HRESULT ReplaceSlices(IMultidimensionalDataset2* source, IStringArray* variables) = 0;
    virtual HRESULT AppendVariables(IMultidimensionalDataset2* source) = 0;
    virtual HRESULT RemoveDimension() = 0;
};
// All slices of a dataset as rasters. Datasets without slices do not support this interface.
struct IMultidimensionalRasterDataset : IUnknown {
    static constexpr GUID iid = "{F5FB0698-E94F-459F-A1AC-63E0785AA77E}"_guid;
    // one raster per slice, with all bands of the dataset; if called on a band, only with that band
    virtual HRESULT CreateRasters(IArray** rasters) = 0;
};
// The items in which multidimensional data are stored. Not implemented in this library.
struct IMultidimensionalDatasetItems : IUnknown {
    static constexpr GUID iid = "{634CEBBD-F000-4AE3-A3B9-E81BBFDC9725}"_guid;
    virtual HRESULT GetLocation(int32_t index, BSTR* location) = 0;            // 0 is the first
    virtual HRESULT PutProperties(int32_t index, IPropertySet* properties) = 0;   // "uri" (a string) or "inline" (true)
};

// The slices that a raster shows. To iterate over them, set each element of IMultidimensionalInfo2::GetAllSlices as its definition.
struct IMultidimensionalRaster : IUnknown {
    static constexpr GUID iid = "{C36CB5B7-ECEE-429A-9856-56513B04DC06}"_guid;
    virtual HRESULT get_MultidimensionalDefinition(IMultidimensionalDefinition** definition) = 0;   // null and S_FALSE when there is none
    // null: the whole dataset; the next read shows the selection
    virtual HRESULT putref_MultidimensionalDefinition(IMultidimensionalDefinition* definition) = 0;
};
// The slices that a raster shows: their description, and a raster for each.
struct IMultidimensionalRaster2 : IMultidimensionalRaster {
    static constexpr GUID iid = "{C733AA49-C849-40FC-9054-9E6D0BB02CB0}"_guid;
    using Extends = IMultidimensionalRaster;
    // Describes the selected slices. S_FALSE for data that are not multidimensional.
    virtual HRESULT get_MultidimensionalInfo(IMultidimensionalInfo** info) = 0;
    virtual HRESULT get_Rasters(IEnumRaster** rasters) = 0;                    // one per slice, each created on request
    virtual HRESULT CreateRasters(IArray** rasters) = 0;                       // all slices at once; null and S_FALSE for plain data
    virtual HRESULT get_RasterCount(int32_t* count) = 0;                       // 0 and S_FALSE for plain data
    virtual HRESULT get_Layout(int32_t* layout) = 0;
    // values: the number of values per pixel; below 1: one for each selected slice
    virtual HRESULT CreatePixelBlock(int32_t width, int32_t height, int32_t values, IPixelBlock** block) = 0;
    // true: functions treat the raster as if it had no slices
    virtual HRESULT get_IgnoreMultidimensionalRules(VARIANT_BOOL* ignore) = 0;
    virtual HRESULT put_IgnoreMultidimensionalRules(VARIANT_BOOL ignore) = 0;
    virtual HRESULT get_IsMultidimensional(VARIANT_BOOL* is) = 0;
    virtual HRESULT get_Variables(IStringArray** names) = 0;
    // index: among the selected slices, so get all slices before selecting one. S_FALSE past the last.
    virtual HRESULT get_Slice(int32_t index, IMultidimensionalDefinition** slice) = 0;
};

// Statistics, histogram and colormap of a band for one variable; "*" or an empty string stands for the first.
struct IMultidimensionalRasterBand : IUnknown {
    static constexpr GUID iid = "{ACD2AF07-FC70-49C7-8C62-06472EBEEEB2}"_guid;
    virtual HRESULT get_Statistics(BSTR variable, IRasterStatistics** statistics) = 0;
    virtual HRESULT get_Histogram(BSTR variable, IRasterHistogram** histogram) = 0;
    virtual HRESULT get_Colormap(BSTR variable, IRasterColormap** colormap) = 0;
};
// Changes the statistics, histogram and colormap of a band for one variable.
struct IMultidimensionalRasterBandEdit : IMultidimensionalRasterBand {
    static constexpr GUID iid = "{556A2629-2987-4F0D-BBFF-F2A842B32D75}"_guid;
    using Extends = IMultidimensionalRasterBand;
    virtual HRESULT AlterStatistics(BSTR variable, IRasterStatistics* statistics) = 0;
    virtual HRESULT AlterHistogram(BSTR variable, IRasterHistogram* histogram) = 0;
    virtual HRESULT AlterColormap(BSTR variable, IRasterColormap* colormap) = 0;
};

// How slices are grouped along one dimension, so that programs can compute one slice from each group. This library only stores the
// definition. The class is CLSID_AggregationDefinition (raster/bandCollection.h).
struct IAggregationDefinition : IUnknown {
    static constexpr GUID iid = "{BE27B2EB-EF83-4553-9969-D87853F3B218}"_guid;
    virtual HRESULT put_Dimension(BSTR dimension) = 0;
    virtual HRESULT put_RecurrenceValue(double value) = 0;                     // NaN (default): groups do not recur
    virtual HRESULT put_IntervalValue(double value) = 0;                       // the length of a group, in IntervalUnits
    virtual HRESULT put_IntervalUnits(norvTimeUnits units) = 0;
    virtual HRESULT PutRanges(IDoubleArray* minimum, IDoubleArray* maximum) = 0;
    virtual HRESULT get_Dimension(BSTR* dimension) = 0;
    virtual HRESULT get_RecurrenceValue(double* value) = 0;
    virtual HRESULT get_IntervalValue(double* value) = 0;
    virtual HRESULT get_IntervalUnits(norvTimeUnits* units) = 0;
    virtual HRESULT GetRanges(IDoubleArray** minimum, IDoubleArray** maximum) = 0;   // null if not set
};

// The descriptions of the multidimensional datasets that were opened last, by path. One cache for the whole process.
struct IMultidimensionalInfoCache : IUnknown {
    static constexpr GUID iid = "{D408269B-8ADA-4BBD-A0BF-6CB592247A88}"_guid;
    // path: VT_BSTR. Returns the information as saved to a stream, compressed by CompressBuffer; null and S_FALSE if it is not cached.
    virtual HRESULT Lookup(VARIANT path, IMemoryBlobStream** blob) = 0;
    virtual HRESULT Add(VARIANT path, IMultidimensionalInfo* info) = 0;        // called when a multidimensional dataset is opened
};
inline constexpr GUID CLSID_MultidimensionalInfoCache = "{6D2FEDC4-EB42-4444-B54A-9635E2C7A693}"_guid;

}
