// Key properties, source datasets and caches of function raster datasets.
#include <map>
#include <set>
#include "Modules/functions/datasets/FunctionRasterDataset.h"
#include "functions/tree/FunctionTree.h"
#include "objects/property/ValueObject.h"
#include "paths/ObjectGraph.h"
#include "paths/paths.h"
#include "util/RasterDB.h"
#include "util/util.h"

inline namespace tessarin {

namespace {

constexpr const wchar_t* metadataName = L"Metadata";  // the document, which is not a key property

bool isName(const wchar_t* a, const wchar_t* b) { return CompareNoCase(a, b) == 0; }

// S_OK with an empty value counts as no value, just like S_FALSE or a failure. As the value is
// cleared then, callers can hand the same VARIANT to the next place they search.
bool found(HRESULT status, VARIANT* value) {  // clears the value if there is none
    if (status == S_OK && value->vt != VT_EMPTY) return true;
    VariantClear(value);
    return false;
}

// Collects each raster dataset of a function tree once, from top to bottom.
class SourceCollector final : public ForeachOperator {
public:
    SourceCollector(IUnknown* root, IArray* datasets) : root(root), datasets(datasets) {}

    // Datasets are added on the way down, before their inputs, which gives the order from top to
    // bottom.
    HRESULT BeforeOperate(IUnknown* node) override { return isNew(node) ? add(node) : S_OK; }
    HRESULT GetObjects(IRasterFunctionArguments* arguments, IArray** children) override {  // each set once: shared ones would multiply
        return isNew(arguments) ? ForeachOperator::GetObjects(arguments, children) : S_OK;
    }

    HRESULT Operate(IUnknown* node) override {
        // A band stands for the dataset it belongs to, so a dataset that is used only through one
        // of its bands is listed too.
        if (const auto band = query<IRasterBand>(node)) {
            ComPtr<IRasterDataset> dataset;
            band->get_RasterDataset(&dataset);
            return dataset && isNew(dataset.get()) ? add(dataset.get()) : S_OK;
        }
        return query<IRasterDataset>(node) && isNew(node) ? add(node) : S_OK;
    }

private:
    // Asking also marks the node as seen, so the same node gives false the second time. COM
    // guarantees equal pointers only for IUnknown, hence the query: two interface pointers of one
    // object could otherwise count as two nodes. A null node is never recorded.
    bool isNew(IUnknown* node) {
        const auto identity = query<IUnknown>(node);
        return !node || seenNodes.try_emplace(identity.get(), identity).second;
    }
    // The root and nodes that are not datasets are passed over with S_OK. eachDataset visits the
    // root separately.
    HRESULT add(IUnknown* node) { return query<IRasterDataset>(node) && !sameObject(node, root) ? datasets->Add(node) : S_OK; }

    IUnknown* root;
    IArray* datasets;
    std::map<IUnknown*, ComPtr<IUnknown>> seenNodes;  // held, so that no other object gets the same address
};

}

// Key properties

// While a dataset determines its band names, its inputs return those of their own bands: if they searched down to the file, each function
// of a long chain would take longer than the one before.
static thread_local int datasetsNaming = 0;

// Looks in the stored properties first, then asks the function, and returns an empty string if
// neither has a text. The counter stays raised meanwhile, so a GetBandProperty call that reaches
// an input on this thread does not ask that input's function for the band name.
String FunctionRasterDataset::nameOfBand(int32_t band) {
    // The destructor lowers the counter on every way out, including an exception. It is a count
    // and not a flag because naming can be nested: the end of an inner call must leave the outer
    // one in force.
    struct Naming {
        Naming() { ++datasetsNaming; }
        ~Naming() { --datasetsNaming; }
    } naming;
    Variant text;
    if (const auto properties = bandProperties(band, false)) properties->GetProperty(BString(RasterDB::c_name_BandName), text.Out());
    if (text.IsText()) return text.Text();
    RasterKeyPropertiesHelper::GetBandProperty(content->function.get(), content->arguments.get(), RasterDB::c_name_BandName, band,
                                               text.Out());
    return text.IsText() ? text.Text() : String();
}

// Searches the stored properties, then those that the function computes, then the base class. The
// first value that is not empty wins, so a stored property hides a computed one of the same name.
HRESULT FunctionRasterDataset::GetProperty(BSTR key, VARIANT* value) {
    const ComputingLock::Guard guard(computing);  // for the inputs
    if (!guard) return E_UNEXPECTED;
    const OpenedInputs::Scope scope(inputs);
    if (!value) return E_POINTER;
    VariantInit(value);
    if (!key || !*key) return E_INVALIDARG;
    // This comes before EnsureBound, so a stored property can be read even if the function cannot
    // be bound.
    if (content->properties && found(content->properties->GetProperty(key, value), value)) return S_OK;
    RETURN_IF_FAILED(EnsureBound());
    if (found(RasterKeyPropertiesHelper::GetProperty(content->function.get(), content->arguments.get(), key, value), value)) return S_OK;
    return BasicRasterDataset::GetProperty(key, value);
}

HRESULT FunctionRasterDataset::SetProperty(BSTR key, VARIANT value) {
    RETURN_IF_FAILED(content->MakeProperties());
    if (!key || !*key) return E_INVALIDARG;
    if (!isName(key, L"FunctionTemplates")) return content->properties->SetProperty(key, value);
    ComPtr<IPropertySet> converted;  // the base class stores templates as strings
    Variant text;
    // The value makes a round trip: it is set in the base class, read back from get_PropertySet
    // and stored in the form that came back. GetProperty looks in the stored set first, so storing
    // the caller's value directly would let it return the unconverted form.
    RETURN_IF_FAILED(BasicRasterDataset::SetProperty(key, value));
    RETURN_IF_FAILED(get_PropertySet(&converted));
    RETURN_IF_FAILED(converted->GetProperty(key, text.Out()));
    return content->properties->SetProperty(key, text);
}

HRESULT FunctionRasterDataset::RemoveProperty(BSTR key) {
    if (!key || !*key) return E_INVALIDARG;
    // Only a stored value is removed, and a computed one of the same name then shows through again
    // in GetProperty. Without a property set there is nothing to remove, which counts as success.
    return content->properties ? content->properties->RemoveProperty(key) : S_OK;
}

HRESULT FunctionRasterDataset::GetAllProperties(IStringArray** names, IVariantArray** values) {
    const ComputingLock::Guard guard(computing);  // for the inputs
    if (!guard) return E_UNEXPECTED;
    const OpenedInputs::Scope scope(inputs);
    if (!names || !values) return E_POINTER;
    *names = nullptr;
    *values = nullptr;
    RETURN_IF_FAILED(EnsureBound());
    RETURN_IF_FAILED(content->MakeProperties());
    ComPtr<IStringArray> storedNames, computedNames;
    ComPtr<IVariantArray> storedValues, computedValues;
    int32_t count = 0;
    RETURN_IF_FAILED(RasterKeyPropertiesHelper::GetAllProperties(content->properties.get(), &storedNames, &storedValues));
    storedNames->get_Count(&count);
    // Runs backwards because a removal shifts the later elements. With A, Metadata and B, index 2
    // is kept, index 1 is removed and index 0 is still A. Names and values go together, as they
    // are paired by index.
    for (int32_t i = count - 1; i >= 0; --i) {
        BString name;
        storedNames->get_Element(i, &name);
        if (isName(name, metadataName)) storedNames->Remove(i), storedValues->Remove(i), --count;
    }
    // If the function cannot list its properties, the stored ones are still returned. The merge
    // goes into the stored arrays, which is why their count is read again afterwards.
    if (SUCCEEDED(RasterKeyPropertiesHelper::GetAllProperties(content->function.get(), content->arguments.get(), &computedNames,
                                                              &computedValues)))
        RasterKeyPropertiesHelper::MergeProperties(computedNames.get(), computedValues.get(), storedNames.get(), storedValues.get());
    storedNames->get_Count(&count);
    answer(storedNames, names);
    answer(storedValues, values);
    return count > 0 ? S_OK : S_FALSE;
}

// The property set also contains the properties of the bands, as a list of property sets.
ComPtr<IPropertySet> FunctionRasterDataset::bandProperties(int32_t band, bool make) {
    if (make && FAILED(content->MakeProperties())) return {};
    return propertiesOfBand(content->properties.get(), band, make);
}

// Searches the stored properties of the band, then the function, then the base class. For the band
// name, the last step is the name of the band object instead.
HRESULT FunctionRasterDataset::GetBandProperty(BSTR key, int32_t band, VARIANT* value) {
    const ComputingLock::Guard guard(computing);  // for the inputs
    if (!guard) return E_UNEXPECTED;
    const OpenedInputs::Scope scope(inputs);
    if (!value) return E_POINTER;
    VariantInit(value);
    RETURN_IF_FAILED(EnsureBound());
    if (!key || !*key || band < 0 || band >= bandCount) return E_INVALIDARG;
    if (const auto bandSet = bandProperties(band, false); bandSet && found(bandSet->GetProperty(key, value), value)) return S_OK;
    const bool isBandName = isName(key, RasterDB::c_name_BandName);
    // While datasetsNaming is above 0, a request for the band name skips the function and ends at
    // the band object below. Other keys are not affected.
    if (!(isBandName && datasetsNaming)
        && found(RasterKeyPropertiesHelper::GetBandProperty(content->function.get(), content->arguments.get(), key, band, value), value)) {
        // A value equal to that of firstVariableProperty does not count as an answer, and the
        // search goes on as if the function had none.
        if (Variant(*value) != firstVariableProperty(key)) return S_OK;
        VariantClear(value);  // rasters then use the property of the variable that they select
    }
    if (!isBandName) return BasicRasterDataset::GetBandProperty(key, band, value);
    BString bandName;
    bands[band]->get_Bandname(&bandName);
    *value = Variant(bandName).Detach();
    return S_OK;
}

HRESULT FunctionRasterDataset::SetBandProperty(BSTR key, int32_t band, VARIANT value) {
    RETURN_IF_FAILED(EnsureBound());
    const HRESULT status = BasicRasterDataset::SetBandProperty(key, band, value);
    // Only S_FALSE leads on to the stored set. Any other status of the base class, success or
    // failure, is final.
    if (status != S_FALSE) return status;
    const auto properties = bandProperties(band, true);
    return properties ? properties->SetProperty(key, value) : E_FAIL;
}

HRESULT FunctionRasterDataset::RemoveBandProperty(BSTR key, int32_t band) {
    // The dataset is not bound here, so the band is not compared with bandCount. A band without a
    // stored set gives S_FALSE.
    if (!key || !*key || band < 0) return E_INVALIDARG;
    const auto properties = bandProperties(band, false);
    return properties ? properties->RemoveProperty(key) : S_FALSE;
}

HRESULT FunctionRasterDataset::GetAllBandProperties(int32_t band, IStringArray** names, IVariantArray** values) {
    const ComputingLock::Guard guard(computing);  // for the inputs
    if (!guard) return E_UNEXPECTED;
    const OpenedInputs::Scope scope(inputs);
    if (!names || !values) return E_POINTER;
    *names = nullptr;
    *values = nullptr;
    RETURN_IF_FAILED(EnsureBound());
    if (band < 0 || band >= bandCount) return E_INVALIDARG;
    const auto properties = bandProperties(band, false);
    const HRESULT status = RasterKeyPropertiesHelper::GetAllBandProperties(content->function.get(), content->arguments.get(), band, names,
                                                                           values);
    if (!properties) return status;
    ComPtr<IStringArray> storedNames;
    ComPtr<IVariantArray> storedValues;
    RETURN_IF_FAILED(RasterKeyPropertiesHelper::GetAllProperties(properties.get(), &storedNames, &storedValues));
    // The function's arrays move out of the caller's pointers into smart pointers. adopt takes
    // over the existing references, and the pointers are null again before answer writes the
    // merged arrays to them, so each reference is released once.
    const auto computedNames = ComPtr<IStringArray>::adopt(std::exchange(*names, nullptr));
    const auto computedValues = ComPtr<IVariantArray>::adopt(std::exchange(*values, nullptr));
    RasterKeyPropertiesHelper::MergeProperties(computedNames.get(), computedValues.get(), storedNames.get(), storedValues.get());
    answer(storedNames, names);
    return answer(storedValues, values);
}

// Source datasets

HRESULT FunctionRasterDataset::get_SourceDatasets(IArray** datasets) {
    RETURN_IF_FAILED(answer(nullptr, datasets));
    const ComputingLock::Guard guard(computing);  // for the inputs
    if (!guard) return E_UNEXPECTED;
    const OpenedInputs::Scope scope(inputs);
    return guarded([&]() -> HRESULT {
        // The tree is walked once and the array is kept for later calls. The member is set after
        // the walk, so an exception on the way leaves it empty and the next call starts again.
        if (!sources) {
            ComPtr<IArray> datasetArray;
            RETURN_IF_FAILED(HxCreateInstance(CLSID_ObjectArray, datasetArray));
            SourceCollector collector(asUnknown(), datasetArray.get());
            ForeachDataset(asUnknown(), &collector);
            sources = datasetArray;
        }
        return answer(sources, datasets);
    });
}

// Visits this dataset first, then its sources. If the sources cannot be collected, the error is
// returned before anything is visited. Visitors return nothing, so they keep their results in
// captured variables.
template <class Visit> HRESULT FunctionRasterDataset::eachDataset(Visit&& visit) {
    ComPtr<IArray> sourceDatasets;
    RETURN_IF_FAILED(get_SourceDatasets(&sourceDatasets));
    visit(asUnknown());
    eachElement(sourceDatasets.get(), [&](int32_t, IUnknown* dataset) { visit(dataset); });
    return S_OK;
}

HRESULT FunctionRasterDataset::FindMembers(IUID* rasterType, IArray** members) {
    RETURN_IF_FAILED(answer(nullptr, members));
    Variant typeId;
    ComPtr<IArray> matches;
    if (!rasterType) return E_INVALIDARG;
    RETURN_IF_FAILED(rasterType->get_Value(typeId.Out()));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_ObjectArray, matches));
    RETURN_IF_FAILED(eachDataset([&](IUnknown* dataset) {
        ComPtr<IPropertySet> properties;
        Variant type;
        // Only function raster datasets are asked for the type. Others leave it empty and do not
        // match.
        if (const auto functionDataset = query<IFunctionRasterDataset>(dataset)) functionDataset->get_Properties(&properties);
        if (properties) properties->GetProperty(L"RasterTypeID"_bstr, type.Out());
        if (type.IsText() && isName(type.Text(), typeId.Text())) matches->Add(dataset);
    }));
    return answer(matches, members);
}

HRESULT FunctionRasterDataset::get_FileList(IStringArray** files) {
    RETURN_IF_FAILED(answer(nullptr, files));
    ComPtr<IStringArray> result;
    std::set<String> seenFiles;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_StringArray, result));
    RETURN_IF_FAILED(eachDataset([&](IUnknown* dataset) {
        ComPtr<IStringArray> datasetFiles;
        int32_t count = 0;
        // Function raster datasets are passed over, as eachDataset reaches their inputs anyway.
        // This dataset is visited too, and asking it for its files would call this method again
        // without end.
        const auto datasetInfo = query<IFunctionRasterDataset>(dataset) ? nullptr : query<IRasterDatasetInfo>(dataset);
        if (datasetInfo && SUCCEEDED(datasetInfo->get_FileList(&datasetFiles)) && datasetFiles) datasetFiles->get_Count(&count);
        // insert reports true only for a file that is new, so each one is listed once, in the
        // order in which it is first met.
        for (int32_t i = 0; i < count; ++i)
            if (BString file; SUCCEEDED(datasetFiles->get_Element(i, &file)) && seenFiles.insert(String(file)).second) result->Add(file);
    }));
    return answer(result, files);
}

// Caches. All datasets are processed, even after a failure. Returns the result of this dataset's own function.

template <class OfFunction, class OfDataset> HRESULT FunctionRasterDataset::maintainCaches(OfFunction&& ofFunction, OfDataset&& ofDataset) {
    HRESULT result = S_OK;
    RETURN_IF_FAILED(eachDataset([&](IUnknown* node) {
        ComPtr<IRasterFunction> function;
        ComPtr<IUnknown> arguments;
        if (const auto functionDataset = query<IFunctionRasterDataset>(node)) {
            functionDataset->get_Function(&function);
            functionDataset->get_Arguments(&arguments);
            const auto function2 = query<IRasterFunction2>(function);
            // A function without IRasterFunction2 has neither cache method, which counts as
            // success.
            const HRESULT status = function2 ? ofFunction(*function2, arguments.get()) : S_OK;
            if (sameObject(node, asUnknown())) result = status;
        }
        else if (const auto cachingDataset = query<ICacheMaintainedDataset>(node)) ofDataset(*cachingDataset);
    }));
    return result;
}

HRESULT FunctionRasterDataset::RefreshCache() {
    return maintainCaches([](IRasterFunction2& function, IUnknown*) { return function.RefreshCache(); },
                          [](ICacheMaintainedDataset& dataset) { dataset.RefreshCache(); });
}

HRESULT FunctionRasterDataset::ClearCache() {
    return maintainCaches([](IRasterFunction2& function, IUnknown* arguments) { return function.ClearCache(arguments); },
                          [](ICacheMaintainedDataset& dataset) { dataset.ClearCache(); });
}

}
