#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// What is selected along one dimension, such as a span of time. A time is called "StdTime" and counts days since 30 December 1899, whatever
// its file calls it. A value between two slices selects none.
struct IDimensionalDefinition : IUnknown {
    static constexpr GUID iid = "{1C23B1DC-DE74-4EDC-89AF-B24C4641E0D5}"_guid;
    virtual HRESULT put_VariableName(BSTR name) = 0;
    virtual HRESULT get_VariableName(BSTR* name) = 0;                          // "*" or empty: every variable
    virtual HRESULT get_DimensionName(BSTR* name) = 0;                         // empty selects the whole variable
    virtual HRESULT put_DimensionName(BSTR name) = 0;
    virtual HRESULT get_MinimumValues(IDoubleArray** values) = 0;              // the live list; may be null
    virtual HRESULT put_MinimumValues(IDoubleArray* values) = 0;
    // Upper ends: pair i is a range; null: single values. One list may be both.
    virtual HRESULT get_MaximumValues(IDoubleArray** values) = 0;
    virtual HRESULT put_MaximumValues(IDoubleArray* values) = 0;
    // May be null. "IsSlice" (VT_I2 -1 or VT_BOOL): the values name slices exactly.
    virtual HRESULT get_Properties(IPropertySet** properties) = 0;
    virtual HRESULT put_Properties(IPropertySet* properties) = 0;
};
// What two selections have in common.
struct IDimensionalIntersection : IUnknown {
    static constexpr GUID iid = "{C7CF0412-A8CD-4BEC-B1E4-CD416793A285}"_guid;
    // A new definition. RASTER_E_DIMENSIONS when dimension or variable differ, E_FAIL when nothing is left.
    virtual HRESULT Intersect(IDimensionalDefinition* other, IDimensionalDefinition** common) = 0;
};
// Answers IDimensionalDefinition, IDimensionalIntersection, IClone, IPersistStream and IXMLSerialize, as the type "DimensionalDefinition".
inline constexpr GUID CLSID_DimensionalDefinition = "{6877A80A-99A5-4A57-9398-06EB8FCD5A5D}"_guid;

// A selection of slices, or the description of a single one: what is selected along each dimension.
struct IMultidimensionalDefinition : IUnknown {
    static constexpr GUID iid = "{D92F47CC-C320-4B03-A547-236CD233962F}"_guid;
    virtual HRESULT get_Count(int32_t* count) = 0;
    // the live element; item 0 names the variable
    virtual HRESULT get_Item(int32_t index, IDimensionalDefinition** item) = 0;
    virtual HRESULT Add(IDimensionalDefinition* item) = 0;
};
// How well a slice fits a selection. Every definition answers it.
struct IMultidimensionalSlice : IUnknown {
    static constexpr GUID iid = "{75117C64-6D3E-4F99-A667-85A379493D41}"_guid;
    // 0: not at all; larger is better; 1 when all wanted values are met exactly
    virtual HRESULT GetSliceScore(IMultidimensionalDefinition* wanted, float* score) = 0;
    // counted from 0; ISingleRasterDefinition tells it
    virtual HRESULT put_SliceIndex(int32_t index) = 0;
};
// Empty at birth. Answers IMultidimensionalDefinition, IMultidimensionalSlice, ISingleRasterDefinition (raster/bandCollection.h), IClone
// and IPersistStream. Two definitions are equal when they save the same bytes, the slice index included.
inline constexpr GUID CLSID_MultidimensionalDefinition = "{27AEBDC9-D676-4015-8F2C-424F54B47B58}"_guid;

// Which variables multidimensional data have, along which dimensions, and with which values. "*" or an empty text stands for all variables
// together: their values come as new lists, united, unless there is one variable.
struct IMultidimensionalInfo : IUnknown {
    static constexpr GUID iid = "{583C9454-50F0-4DEF-BAD5-C9B39ADD39D2}"_guid;
    // description: an IPropertySet, or null for a new one. An existing variable keeps its dimensions.
    virtual HRESULT AddVariable(BSTR variable, IUnknown* description) = 0;
    // The live property set; for "*" that of the first variable. "Statistics", "Histograms" and "Colormap" hold objects. Unknown variable:
    // null and E_INVALIDARG.
    virtual HRESULT GetVariableInfo(BSTR variable, IPropertySet** description) = 0;
    virtual HRESULT GetVariableNames(IStringArray** names) = 0;                // in the order of adding
    virtual HRESULT GetDimensionNames(BSTR variable, IStringArray** names) = 0;   // unknown variable: null and E_INVALIDARG
    // S_OK only when the dimension exists. "Recurring" and "HasRanges" (VT_BOOL), "FieldType" (VT_I4), "RenameDimensionMap" (a property
    // set).
    virtual HRESULT GetDimensionInfo(BSTR dimension, BSTR variable, IPropertySet** properties) = 0;
    virtual HRESULT AddVariableDimension(BSTR dimension, BSTR variable, IPropertySet* properties) = 0;
    // The live lists, in the order of the slices. maximum may be left out with null, and is null for single values. Unknown dimension: both
    // null and S_FALSE.
    virtual HRESULT GetDimensionValues(BSTR dimension, BSTR variable, IDoubleArray** minimum, IDoubleArray** maximum) = 0;
    virtual HRESULT SetDimensionValues(BSTR dimension, BSTR variable, IDoubleArray* minimum, IDoubleArray* maximum) = 0;
    // Adds a value or range where it belongs in the ascending list, unless it is there.
    virtual HRESULT AddDimensionValue(BSTR dimension, BSTR variable, double lower, double upper) = 0;
    virtual HRESULT get_GlobalProperties(IPropertySet** properties) = 0;       // live; "RasterType"
};
// The slices of multidimensional data. Each is an IMultidimensionalDefinition, which a raster takes to show it (IMultidimensionalRaster).
struct IMultidimensionalInfo2 : IMultidimensionalInfo {
    static constexpr GUID iid = "{63236E74-1EF4-473D-A28B-0D0CDCD3274D}"_guid;
    using Extends = IMultidimensionalInfo;
    // empty list and S_OK when there are none
    virtual HRESULT GetAllSlices(IArray** slices) = 0;
};
// Narrows the information to a selection, merges it with another one, and makes values of dimensions.
struct IMultidimensionalInfo3 : IMultidimensionalInfo2 {
    static constexpr GUID iid = "{CA498124-469B-4BE1-9E25-1A78BE553F78}"_guid;
    using Extends = IMultidimensionalInfo2;
    // new information of what the definition selects
    virtual HRESULT Narrow(IMultidimensionalDefinition* definition, IMultidimensionalInfo** narrowed) = 0;
    virtual HRESULT get_RasterCount(int32_t* count) = 0;                       // of the slices
    // 1: slice after slice; 2: transposed, all values of a pixel together
    virtual HRESULT get_Layout(int32_t* layout) = 0;
    virtual HRESULT put_Layout(int32_t layout) = 0;
    virtual HRESULT GetVariableSlices(BSTR variable, int32_t flag, IArray** slices) = 0;   // flag is 0
    // Merges each variable with the variable of the same name in `other`. A dimension of both keeps the values that occur in both or, with
    // unionDimension, in either; dimensions that only `other` has are added. Variables are removed if `other` lacks them, if they have no
    // dimension in common, or if a common dimension has no values left. Without matchVariable, variables that `other` lacks are merged with
    // its first variable instead.
    virtual HRESULT MergeInfo(IMultidimensionalInfo* other, int16_t matchVariable, int16_t unionDimension) = 0;
    virtual HRESULT IsEmptyInfo(int16_t* empty) = 0;                           // true when no dimension is left
    // Dates become days, others the number that the text says.
    virtual HRESULT ParseDimensionValue(BSTR dimension, BSTR variable, BSTR text, double* value) = 0;
    // Ranges of this length (of times in days) from start to end, a step in units apart. A length of -1 makes single values, which both
    // lists hold then. end NaN: the last value that the dimension has. ranges is ignored.
    virtual HRESULT GenerateDimensionValues(BSTR dimension, double start, double end, double length, double step, norvTimeUnits units,
                                            int16_t ranges, IDoubleArray** minimum, IDoubleArray** maximum) = 0;
};
// Put true after an object in a variable's properties was changed: the information is then written with its dataset again.
struct IMultidimensionalInfoEdit : IUnknown {
    static constexpr GUID iid = "{B5DC8C12-261A-405B-80A8-39E192E1CA06}"_guid;
    virtual HRESULT get_Changed(VARIANT_BOOL* changed) = 0;
    virtual HRESULT put_Changed(VARIANT_BOOL changed) = 0;
};
// No variables and layout 1 at birth. Answers IMultidimensionalInfo3, IMultidimensionalInfoEdit, IClone (deep), IPersistStream and
// IJSONRasterSerialize.
inline constexpr GUID CLSID_MultidimensionalInfo = "{6CFDCC77-373A-4A99-8E5B-14AC99D71692}"_guid;

// What datasets with slices tell about them. Others do not answer it, and their bands tell E_NOTIMPL: ask a raster instead, whose
// IMultidimensionalRaster2 always answers.
struct IMultidimensionalDataset : IUnknown {
    static constexpr GUID iid = "{BBF7AF56-98AE-4EE7-98F2-CCF44F24BF25}"_guid;
    virtual HRESULT putref_MultidimensionalInfo(IMultidimensionalInfo* info) = 0;
    virtual HRESULT get_MultidimensionalInfo(IMultidimensionalInfo** info) = 0;
    virtual HRESULT get_IsMultidimensional(VARIANT_BOOL* is) = 0;
    virtual HRESULT ConstructQueryExpression(IMultidimensionalDefinition* definition, BSTR* whereClause) = 0;   // E_NOTIMPL here
};
// Renames and removes variables, and adds dimensions. No dataset here can: E_NOTIMPL.
struct IMultidimensionalDataset2 : IMultidimensionalDataset {
    static constexpr GUID iid = "{8C4537C5-83E8-438A-90FE-958FA9160C9D}"_guid;
    using Extends = IMultidimensionalDataset;
    virtual HRESULT RenameVariable(BSTR oldName, BSTR newName, IPropertySet* properties) = 0;
    virtual HRESULT RemoveVariable(BSTR name) = 0;
    virtual HRESULT AddDimension(BSTR dimension, BSTR variable, double value, IPropertySet* properties) = 0;
};
// Adds and replaces slices and variables. No dataset here can: E_NOTIMPL.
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
// All slices of a dataset as rasters. Datasets without slices do not answer it.
struct IMultidimensionalRasterDataset : IUnknown {
    static constexpr GUID iid = "{F5FB0698-E94F-459F-A1AC-63E0785AA77E}"_guid;
    // one a slice, with all bands; those of a band show that band alone
    virtual HRESULT CreateRasters(IArray** rasters) = 0;
};
// The items that multidimensional data lie in. No class here answers it.
struct IMultidimensionalDatasetItems : IUnknown {
    static constexpr GUID iid = "{634CEBBD-F000-4AE3-A3B9-E81BBFDC9725}"_guid;
    virtual HRESULT GetLocation(int32_t index, BSTR* location) = 0;            // 0 is the first
    virtual HRESULT PutProperties(int32_t index, IPropertySet* properties) = 0;   // "uri" (a text) or "inline" (true)
};

// Which slices a raster shows. To walk over them, put each element of IMultidimensionalInfo2::GetAllSlices as its definition.
struct IMultidimensionalRaster : IUnknown {
    static constexpr GUID iid = "{C36CB5B7-ECEE-429A-9856-56513B04DC06}"_guid;
    virtual HRESULT get_MultidimensionalDefinition(IMultidimensionalDefinition** definition) = 0;   // null and S_FALSE when there is none
    // null: the whole dataset; the next read shows the selection
    virtual HRESULT putref_MultidimensionalDefinition(IMultidimensionalDefinition* definition) = 0;
};
// The slices that a raster shows: what they are, and a raster for each.
struct IMultidimensionalRaster2 : IMultidimensionalRaster {
    static constexpr GUID iid = "{C733AA49-C849-40FC-9054-9E6D0BB02CB0}"_guid;
    using Extends = IMultidimensionalRaster;
    // Of what is selected. S_FALSE for data that are not multidimensional.
    virtual HRESULT get_MultidimensionalInfo(IMultidimensionalInfo** info) = 0;
    virtual HRESULT get_Rasters(IEnumRaster** rasters) = 0;                    // one a slice, each made when it is asked for
    virtual HRESULT CreateRasters(IArray** rasters) = 0;                       // of all slices at once; null and S_FALSE for plain data
    virtual HRESULT get_RasterCount(int32_t* count) = 0;                       // 0 and S_FALSE for plain data
    virtual HRESULT get_Layout(int32_t* layout) = 0;
    // values: how many a pixel has; below 1: as many as there are slices
    virtual HRESULT CreatePixelBlock(int32_t width, int32_t height, int32_t values, IPixelBlock** block) = 0;
    // true: functions see no slices in this raster
    virtual HRESULT get_IgnoreMultidimensionalRules(VARIANT_BOOL* ignore) = 0;
    virtual HRESULT put_IgnoreMultidimensionalRules(VARIANT_BOOL ignore) = 0;
    virtual HRESULT get_IsMultidimensional(VARIANT_BOOL* is) = 0;
    virtual HRESULT get_Variables(IStringArray** names) = 0;
    // index counts within the selection, so take all slices before you select one. S_FALSE past the last.
    virtual HRESULT get_Slice(int32_t index, IMultidimensionalDefinition** slice) = 0;
};

// What a band tells for one variable; "*" or an empty text stands for the first.
struct IMultidimensionalRasterBand : IUnknown {
    static constexpr GUID iid = "{ACD2AF07-FC70-49C7-8C62-06472EBEEEB2}"_guid;
    virtual HRESULT get_Statistics(BSTR variable, IRasterStatistics** statistics) = 0;
    virtual HRESULT get_Histogram(BSTR variable, IRasterHistogram** histogram) = 0;
    virtual HRESULT get_Colormap(BSTR variable, IRasterColormap** colormap) = 0;
};
// Changes what a band tells for one variable.
struct IMultidimensionalRasterBandEdit : IMultidimensionalRasterBand {
    static constexpr GUID iid = "{556A2629-2987-4F0D-BBFF-F2A842B32D75}"_guid;
    using Extends = IMultidimensionalRasterBand;
    virtual HRESULT AlterStatistics(BSTR variable, IRasterStatistics* statistics) = 0;
    virtual HRESULT AlterHistogram(BSTR variable, IRasterHistogram* histogram) = 0;
    virtual HRESULT AlterColormap(BSTR variable, IRasterColormap* colormap) = 0;
};

// How slices are grouped along one dimension, to compute one from many. Programs do that: nothing here goes by it. The class is
// CLSID_AggregationDefinition (raster/bandCollection.h).
struct IAggregationDefinition : IUnknown {
    static constexpr GUID iid = "{BE27B2EB-EF83-4553-9969-D87853F3B218}"_guid;
    virtual HRESULT put_Dimension(BSTR dimension) = 0;
    virtual HRESULT put_RecurrenceValue(double value) = 0;                     // NaN, as at birth: groups do not recur
    virtual HRESULT put_IntervalValue(double value) = 0;                       // the length of a group, in IntervalUnits
    virtual HRESULT put_IntervalUnits(norvTimeUnits units) = 0;
    virtual HRESULT PutRanges(IDoubleArray* minimum, IDoubleArray* maximum) = 0;
    virtual HRESULT get_Dimension(BSTR* dimension) = 0;
    virtual HRESULT get_RecurrenceValue(double* value) = 0;
    virtual HRESULT get_IntervalValue(double* value) = 0;
    virtual HRESULT get_IntervalUnits(norvTimeUnits* units) = 0;
    virtual HRESULT GetRanges(IDoubleArray** minimum, IDoubleArray** maximum) = 0;   // null when not put
};

// The descriptions of multidimensional data that were opened, by their paths; one list for the whole process.
struct IMultidimensionalInfoCache : IUnknown {
    static constexpr GUID iid = "{D408269B-8ADA-4BBD-A0BF-6CB592247A88}"_guid;
    // path: VT_BSTR. The information as it is stored in a stream, packed by CompressBuffer.
    virtual HRESULT Lookup(VARIANT path, IMemoryBlobStream** blob) = 0;
    virtual HRESULT Add(VARIANT path, IMultidimensionalInfo* info) = 0;        // done when such data are opened
};
inline constexpr GUID CLSID_MultidimensionalInfoCache = "{6D2FEDC4-EB42-4444-B54A-9635E2C7A693}"_guid;

}
