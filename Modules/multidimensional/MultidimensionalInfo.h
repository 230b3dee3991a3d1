/*
 * Keeps a list of variables, each with its own dimensions and their values, and derives slices,
 * narrowed infos and merged infos from it. Slices are not stored: their number and their indexes
 * follow from the order of the variables, the order of the dimensions within each and the number
 * of values. An index is therefore only good for as long as the variables, dimensions and values
 * stay as they are.
 */
#pragma once
#include "Modules/multidimensional/selections.h"
#include "objects/property/NameTable.h"
#include "objects/property/ValueObject.h"

inline namespace tessarin {

// Variables with their dimensions, and the slices that result from them.
class MultidimensionalInfo final
    : public PersistentObject<MultidimensionalInfo, IMultidimensionalInfo3, IMultidimensionalInfoEdit, IJSONRasterSerialize> {
public:
    static constexpr GUID classId = CLSID_MultidimensionalInfo;

    MultidimensionalInfo() { HxCreateInstance(CLSID_PropertySet, globals); }
    // Narrow and MergeInfo start from a copy made here and give its dimensions new lists, so that
    // this object keeps its own variables until the work has succeeded.
    MultidimensionalInfo(const MultidimensionalInfo& other);
    MultidimensionalInfo& operator=(MultidimensionalInfo&&) = default;
    bool equals(const MultidimensionalInfo& other) const;
    HRESULT load(IStream* stream);
    HRESULT save(IStream* stream) const;

    HRESULT AddVariable(BSTR variable, IUnknown* description) override;
    HRESULT GetVariableInfo(BSTR variable, IPropertySet** description) override;
    HRESULT GetVariableNames(IStringArray** names) override;
    HRESULT GetDimensionNames(BSTR variable, IStringArray** names) override;
    HRESULT GetDimensionInfo(BSTR dimension, BSTR variable, IPropertySet** properties) override;
    HRESULT AddVariableDimension(BSTR dimension, BSTR variable, IPropertySet* properties) override;
    HRESULT GetDimensionValues(BSTR dimension, BSTR variable, IDoubleArray** minimum, IDoubleArray** maximum) override;
    HRESULT SetDimensionValues(BSTR dimension, BSTR variable, IDoubleArray* minimum, IDoubleArray* maximum) override;
    HRESULT AddDimensionValue(BSTR dimension, BSTR variable, double lower, double upper) override;
    HRESULT get_GlobalProperties(IPropertySet** properties) override;

    HRESULT GetAllSlices(IArray** slices) override;
    HRESULT Narrow(IMultidimensionalDefinition* definition, IMultidimensionalInfo** narrowed) override;
    HRESULT get_RasterCount(int32_t* count) override;
    HRESULT get_Layout(int32_t* layout) override;
    HRESULT put_Layout(int32_t layout) override;
    // The flag has no effect on the result. Slices are numbered through all variables even when
    // only one is listed.
    HRESULT GetVariableSlices(BSTR variable, int32_t flag, IArray** slices) override;
    // With matchVariable 0, a variable without a namesake is merged with the first variable of the
    // other info. With unionDimension 0, shared dimensions keep only common values.
    HRESULT MergeInfo(IMultidimensionalInfo* other, int16_t matchVariable, int16_t unionDimension) override;
    HRESULT IsEmptyInfo(int16_t* empty) override;
    HRESULT ParseDimensionValue(BSTR dimension, BSTR variable, BSTR text, double* value) override;
    HRESULT GenerateDimensionValues(BSTR dimension, double start, double end, double length, double step, norvTimeUnits units,
                                    int16_t ranges, IDoubleArray** minimum, IDoubleArray** maximum) override;

    HRESULT get_Changed(VARIANT_BOOL* changed) override;
    HRESULT put_Changed(VARIANT_BOOL changed) override;

    HRESULT get_TypeName(BSTR* name) override;
    HRESULT SerializeJSONObject(IPropertySet* options, IJSONObjectEx* json) override;
    HRESULT DeserializeJSONObject(IPropertySet* options, IJSONObjectEx* json) override;

private:
    struct Dimension {
        ComPtr<IPropertySet> properties;
        ComPtr<IDoubleArray> minimum, maximum;   // maximum null: single values
        HRESULT ranges(std::vector<Range>& values) const { return readRanges(minimum.get(), maximum.get(), values); }
    };
    // The order of the dimensions matters, because the last one varies fastest in the slices.
    struct Variable {
        ComPtr<IPropertySet> description;
        NameTable<Dimension, true> dimensions;
    };
    using Variables = NameTable<Variable, false>;   // case-sensitive: files may contain both "T" and "t"

    // Callers compare the returned address with the entries they loop over, which keeps "T" and
    // "t" apart.
    Variables::Entry* find(const wchar_t* variable);   // with exactly this name, otherwise case-insensitive
    const Dimension* findDimension(const wchar_t* dimension, const wchar_t* variable);   // of the first variable that has it
    template <class Visitor> HRESULT eachVariable(const wchar_t* variable, Visitor&& visit);   // the named one, or all
    // The product of the value counts, so 1 without dimensions and 0 if a dimension has no values.
    int64_t sliceCount(const Variable& variable) const;
    HRESULT addSlices(const Variables::Entry& variable, int64_t firstIndex, IArray* slices) const;
    // Changes the variable even when it fails or returns S_FALSE, so callers pass one from a copy.
    static HRESULT mergeVariable(Variable& variable, IMultidimensionalInfo* other, const wchar_t* otherName, bool unite);

    Variables variables;
    ComPtr<IPropertySet> globals;
    int32_t layout = 1;
    bool isChanged = false;
};
}
