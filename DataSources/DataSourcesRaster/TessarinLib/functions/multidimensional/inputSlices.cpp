// Variables, dimensions and slices of the inputs of a function.
#include "functions/Values.h"
#include "functions/base/BasicFunction.h"
#include "functions/templates/RasterValues.h"
#include "paths/Slices.h"

// Combines the multidimensional information of a function's input rasters and finds the slices
// that a raster selects. ComputeMultidimensionalInfo starts from a copy of the information with
// the most dimensions and merges the others into it, while UnionMultidimensionalInfo starts from
// nothing and widens one range per variable and dimension. Both skip inputs for which infoOf
// returns null. QuerySlices lists the slices of one variable or of all and has them filtered by
// the raster's selection.
inline namespace tessarin {

namespace {

// A null list or a failed call counts as 0, so loops over names need no check of their own.
int32_t countOf(IStringArray* names) {
    int32_t count = 0;
    return names && names->get_Count(&count) == S_OK ? count : 0;
}

// Stops at the first failure and returns it; a null list succeeds without a visit.
template <class Visit> HRESULT eachName(IStringArray* names, Visit&& visit) {
    for (int32_t i = 0, count = countOf(names); i < count; ++i) {
        BString name;
        RETURN_IF_FAILED(names->get_Element(i, &name));
        RETURN_IF_FAILED(visit(name));
    }
    return S_OK;
}

// Null for rasters without multidimensional information, and for those that ignore multidimensional rules.
ComPtr<IMultidimensionalInfo> infoOf(IRaster* raster) {
    const auto source = query<IMultidimensionalRaster2>(raster);
    VARIANT_BOOL ignores = VARIANT_FALSE;
    ComPtr<IMultidimensionalInfo> info;
    // The rules count as ignored only if the raster says so; a failure to read the setting does
    // not exclude it.
    if (!source || (SUCCEEDED(source->get_IgnoreMultidimensionalRules(&ignores)) && ignores)) return {};
    return source->get_MultidimensionalInfo(&info) == S_OK ? info : nullptr;
}

int16_t flagOf(IUnknown* arguments, const wchar_t* name, int16_t standard) {
    const auto set = query<IRasterFunctionArguments>(arguments);
    Variant value, number;
    if (!set) return standard;
    // Tried first because a number keeps its value this way, whereas the Boolean conversion
    // further down can give only -1 or 0.
    if (GetDereferencedValue(name, set.get(), &value) == S_OK && SUCCEEDED(ChangeVariantType(&number, &value, 0, VT_I4)))
        return int16_t(number.lVal);
    if (set->GetValue(BString(name), value.Out()) != S_OK) return standard;
    // The argument may be a variable that wraps the value, which is unwrapped before the
    // conversion.
    if (const auto variable = query<IRasterFunctionVariable>(value.Object()))
        if (variable->get_Value(value.Out()) != S_OK) return standard;
    return !value.IsEmpty() && SUCCEEDED(ChangeVariantType(&number, &value, 0, VT_BOOL)) ? number.boolVal : standard;
}

// Lowest and highest of the values added so far. A low above the high marks the range as empty,
// which is how it starts.
struct Range {
    double low = 1, high = 0;  // empty

    // The first value replaces both ends, so the initial 1 and 0 never count: adding 5 gives 5 to
    // 5, and adding 2 then gives 2 to 5.
    void add(double value) { low > high ? low = high = value : (low = std::min(low, value), high = std::max(high, value)); }
    void add(IDoubleArray* values) {
        int32_t count = 0;
        double value = 0;
        if (values) values->get_Count(&count);
        for (int32_t i = 0; i < count; ++i)
            if (SUCCEEDED(values->get_Element(i, &value))) add(value);
    }
};

// Widens the range of one dimension in the union so that it takes in the input's values. The
// variable and the dimension are added first if the union lacks them.
HRESULT uniteDimension(IMultidimensionalInfo* input, IMultidimensionalInfo* unionInfo, BSTR variable, BSTR dimension) {
    ComPtr<IDoubleArray> minimum, maximum, low, high;
    Range range;
    input->GetDimensionValues(dimension, variable, &minimum, &maximum);
    range.add(minimum.get());
    range.add(maximum.get());
    unionInfo->GetDimensionValues(dimension, variable, &minimum, &maximum);
    // No minimums are taken to mean that the union does not have this dimension yet.
    if (!minimum) {
        ComPtr<IStringArray> dimensionNames;
        ComPtr<IPropertySet> description, properties;
        // A variable without dimension names is missing as well and must be added before its
        // dimension.
        if (FAILED(unionInfo->GetDimensionNames(variable, &dimensionNames)) || !dimensionNames) {
            input->GetVariableInfo(variable, &description);
            RETURN_IF_FAILED(unionInfo->AddVariable(variable, description.get()));
        }
        input->GetDimensionInfo(dimension, variable, &properties);
        RETURN_IF_FAILED(unionInfo->AddVariableDimension(dimension, variable, properties.get()));
    }
    range.add(minimum.get());
    range.add(maximum.get());
    if (range.low > range.high) return S_OK;  // a dimension without values
    // The union keeps one range from the lowest to the highest value, gaps included: inputs with 0
    // to 10 and 20 to 30 give 0 to 30.
    RETURN_IF_FAILED(HxCreateInstance(CLSID_DoubleArray, low));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_DoubleArray, high));
    RETURN_IF_FAILED(low->Add(range.low));
    RETURN_IF_FAILED(high->Add(range.high));
    return unionInfo->SetDimensionValues(dimension, variable, low.get(), high.get());
}

HRESULT slicesOf(IMultidimensionalInfo3* info, IMultidimensionalDefinition* selection, bool ofOneVariable, ComPtr<IArray>& slices) {
    if (!ofOneVariable) return info->GetAllSlices(&slices);
    ComPtr<IDimensionalDefinition> first;
    ComPtr<IStringArray> names;
    BString variable;
    int32_t count = 0;
    // The first item of the selection decides the variable; names in later items are not looked
    // at.
    if (SUCCEEDED(selection->get_Count(&count)) && count > 0 && SUCCEEDED(selection->get_Item(0, &first))
        && first) first->get_VariableName(&variable);
    // A selection without a variable name falls back to the first variable of the information.
    if (variable.IsEmpty()) {
        RETURN_IF_FAILED(info->GetVariableNames(&names));
        if (!names) return E_FAIL;
        RETURN_IF_FAILED(names->get_Element(0, &variable));
    }
    return info->GetVariableSlices(variable, 0, &slices);
}

}

HRESULT BasicFunction::ComputeMultidimensionalInfo(BaseArray<IRaster*>& inputs, IUnknown* arguments, IMultidimensionalInfo** info) {
    // Without these arguments, variables are matched (-1) and dimensions are not united (0).
    return ComputeMultidimensionalInfo(inputs, flagOf(arguments, L"MatchVariable", -1), flagOf(arguments, L"UnionDimension", 0), info);
}

HRESULT BasicFunction::ComputeMultidimensionalInfo(BaseArray<IRaster*>& inputs, int16_t matchVariable, int16_t unionDimension,
                                                   IMultidimensionalInfo** info) {
    if (!info) return E_POINTER;
    std::vector<ComPtr<IMultidimensionalInfo>> infos;
    size_t bestIndex = 0;
    int32_t maxDimensions = 0;
    for (IRaster* const raster : inputs) {
        const auto inputInfo = infoOf(raster);
        ComPtr<IStringArray> dimensions;
        if (!inputInfo || inputInfo->GetDimensionNames(L"*"_bstr, &dimensions) != S_OK) continue;
        const int32_t count = countOf(dimensions.get());
        if (count < 1) continue;
        // With equal counts the earlier input stays the best one. The index is taken before
        // push_back, when the size of the list is the position this information is about to get.
        if (count > maxDimensions) {
            maxDimensions = count;
            bestIndex = infos.size();
        }
        infos.push_back(inputInfo);
    }
    // No input has dimensions: S_FALSE tells the caller that nothing was written to `info`.
    if (infos.empty()) return S_FALSE;
    ComPtr<IMultidimensionalInfo3> mergedInfo;
    int16_t isEmpty = 0;
    // Merging changes the object, so it works on a copy and leaves the information of the input
    // raster alone.
    RETURN_IF_FAILED(CloneAs(infos[bestIndex].get(), &mergedInfo));
    if (!mergedInfo) return E_NOINTERFACE;
    for (size_t i = 0; i < infos.size(); ++i)
        if (i != bestIndex) RETURN_IF_FAILED(mergedInfo->MergeInfo(infos[i].get(), matchVariable, unionDimension));
    mergedInfo->IsEmptyInfo(&isEmpty);
    // Inputs that have nothing in common after the merge are an error, unlike inputs without any
    // dimensions.
    return isEmpty ? RASTER_E_DIMENSIONS : ComPtr<IMultidimensionalInfo>(mergedInfo).copyTo(info);
}

// Inputs without usable information are skipped, and if none has any, the result is an empty
// object rather than S_FALSE.
HRESULT BasicFunction::UnionMultidimensionalInfo(BaseArray<IRaster*>& inputs, IMultidimensionalInfo** info) {
    if (!info) return E_POINTER;
    ComPtr<IMultidimensionalInfo> unionInfo;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_MultidimensionalInfo, unionInfo));
    for (IRaster* const raster : inputs) {
        const auto source = infoOf(raster);
        ComPtr<IStringArray> variables;
        if (!source || source->GetVariableNames(&variables) != S_OK) continue;
        RETURN_IF_FAILED(eachName(variables.get(), [&](const BString& variable) {
            ComPtr<IStringArray> dimensions;
            // Variables enter the union through their dimensions, so one for which no dimension
            // names are returned is left out.
            source->GetDimensionNames(variable, &dimensions);
            return eachName(dimensions.get(),
                            [&](const BString& dimension) { return uniteDimension(source.get(), unionInfo.get(), variable, dimension); });
        }));
    }
    return unionInfo.copyTo(info);
}

HRESULT BasicFunction::QuerySlices(IRasterInfo* info, IRaster* raster, bool ofOneVariable, std::vector<int32_t>& indexes, int32_t& count) {
    const auto multidimensionalRaster = query<IMultidimensionalRaster>(raster);
    const auto storage = query<IRasterInfoStorage>(info);
    ComPtr<IMultidimensionalDefinition> selection;
    ComPtr<IMultidimensionalInfo> multidimensionalInfo;
    ComPtr<IArray> slices;
    // S_FALSE means that no selection applies; `indexes` and `count` are then left as the caller
    // set them.
    if (!multidimensionalRaster || !storage) return S_FALSE;
    multidimensionalRaster->get_MultidimensionalDefinition(&selection);
    storage->get_MultidimensionalInfo(&multidimensionalInfo);
    const auto source = query<IMultidimensionalInfo3>(multidimensionalInfo);
    if (!selection || !source || FAILED(slicesOf(source.get(), selection.get(), ofOneVariable, slices)) || !slices) return S_FALSE;
    // `count` is the number of slices before filtering, whereas `indexes` receives the outcome of
    // the filter.
    slices->get_Count(&count);
    return RasterUtil::FilterSliceIndexes(slices.get(), selection.get(), indexes);
}

}
