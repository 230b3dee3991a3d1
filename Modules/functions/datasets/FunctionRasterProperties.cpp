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

bool take(HRESULT found, VARIANT* value) {  // clears the value if there is none
    if (found == S_OK && value->vt != VT_EMPTY) return true;
    VariantClear(value);
    return false;
}

// Collects each raster dataset of a function tree once, from top to bottom.
class SourceCollector final : public ForeachOperator {
public:
    SourceCollector(IUnknown* root, IArray* datasets) : root(root), datasets(datasets) {}

    HRESULT BeforeOperate(IUnknown* node) override { return isNew(node) ? add(node) : S_OK; }
    HRESULT GetObjects(IRasterFunctionArguments* arguments, IArray** children) override {  // each set once: shared ones would multiply
        return isNew(arguments) ? ForeachOperator::GetObjects(arguments, children) : S_OK;
    }

    HRESULT Operate(IUnknown* node) override {
        if (const auto band = query<IRasterBand>(node)) {
            ComPtr<IRasterDataset> dataset;
            band->get_RasterDataset(&dataset);
            return dataset && isNew(dataset.get()) ? add(dataset.get()) : S_OK;
        }
        return query<IRasterDataset>(node) && isNew(node) ? add(node) : S_OK;
    }

private:
    bool isNew(IUnknown* node) {
        const auto identity = query<IUnknown>(node);
        return !node || seen.try_emplace(identity.get(), identity).second;
    }
    HRESULT add(IUnknown* node) { return query<IRasterDataset>(node) && !sameObject(node, root) ? datasets->Add(node) : S_OK; }

    IUnknown* root;
    IArray* datasets;
    std::map<IUnknown*, ComPtr<IUnknown>> seen;  // held, so that no other object gets the same address
};

}

// Key properties

// While a dataset determines its band names, its inputs return those of their own bands: if they searched down to the file, each function
// of a long chain would take longer than the one before.
static thread_local int datasetsNaming = 0;

String FunctionRasterDataset::nameOfBand(int32_t band) {
    struct Naming {
        Naming() { ++datasetsNaming; }
        ~Naming() { --datasetsNaming; }
    } naming;
    Variant text;
    if (const auto own = bandProperties(band, false)) own->GetProperty(BString(RasterDB::c_name_BandName), text.Out());
    if (text.IsText()) return text.Text();
    RasterKeyPropertiesHelper::GetBandProperty(content->function.get(), content->arguments.get(), RasterDB::c_name_BandName, band,
                                               text.Out());
    return text.IsText() ? text.Text() : String();
}

HRESULT FunctionRasterDataset::GetProperty(BSTR key, VARIANT* value) {
    const ComputingLock::Guard guard(computing);  // for the inputs
    if (!guard) return E_UNEXPECTED;
    const OpenedInputs::Scope scope(inputs);
    if (!value) return E_POINTER;
    VariantInit(value);
    if (!key || !*key) return E_INVALIDARG;
    if (content->properties && take(content->properties->GetProperty(key, value), value)) return S_OK;
    RETURN_IF_FAILED(EnsureBound());
    if (take(RasterKeyPropertiesHelper::GetProperty(content->function.get(), content->arguments.get(), key, value), value)) return S_OK;
    return BasicRasterDataset::GetProperty(key, value);
}

HRESULT FunctionRasterDataset::SetProperty(BSTR key, VARIANT value) {
    RETURN_IF_FAILED(content->MakeProperties());
    if (!key || !*key) return E_INVALIDARG;
    if (!isName(key, L"FunctionTemplates")) return content->properties->SetProperty(key, value);
    ComPtr<IPropertySet> converted;  // the base class stores templates as strings
    Variant text;
    RETURN_IF_FAILED(BasicRasterDataset::SetProperty(key, value));
    RETURN_IF_FAILED(get_PropertySet(&converted));
    RETURN_IF_FAILED(converted->GetProperty(key, text.Out()));
    return content->properties->SetProperty(key, text);
}

HRESULT FunctionRasterDataset::RemoveProperty(BSTR key) {
    if (!key || !*key) return E_INVALIDARG;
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
    ComPtr<IStringArray> ownNames, computedNames;
    ComPtr<IVariantArray> ownValues, computedValues;
    int32_t count = 0;
    RETURN_IF_FAILED(RasterKeyPropertiesHelper::GetAllProperties(content->properties.get(), &ownNames, &ownValues));
    ownNames->get_Count(&count);
    for (int32_t i = count - 1; i >= 0; --i) {
        BString name;
        ownNames->get_Element(i, &name);
        if (isName(name, metadataName)) ownNames->Remove(i), ownValues->Remove(i), --count;
    }
    if (SUCCEEDED(RasterKeyPropertiesHelper::GetAllProperties(content->function.get(), content->arguments.get(), &computedNames,
                                                              &computedValues)))
        RasterKeyPropertiesHelper::MergeProperties(computedNames.get(), computedValues.get(), ownNames.get(), ownValues.get());
    ownNames->get_Count(&count);
    answer(ownNames, names);
    answer(ownValues, values);
    return count > 0 ? S_OK : S_FALSE;
}

// The property set also contains the properties of the bands, as a list of property sets.
ComPtr<IPropertySet> FunctionRasterDataset::bandProperties(int32_t band, bool make) {
    if (make && FAILED(content->MakeProperties())) return {};
    return propertiesOfBand(content->properties.get(), band, make);
}

HRESULT FunctionRasterDataset::GetBandProperty(BSTR key, int32_t band, VARIANT* value) {
    const ComputingLock::Guard guard(computing);  // for the inputs
    if (!guard) return E_UNEXPECTED;
    const OpenedInputs::Scope scope(inputs);
    if (!value) return E_POINTER;
    VariantInit(value);
    RETURN_IF_FAILED(EnsureBound());
    if (!key || !*key || band < 0 || band >= bandCount) return E_INVALIDARG;
    if (const auto own = bandProperties(band, false); own && take(own->GetProperty(key, value), value)) return S_OK;
    const bool isBandName = isName(key, RasterDB::c_name_BandName);
    if (!(isBandName && datasetsNaming)
        && take(RasterKeyPropertiesHelper::GetBandProperty(content->function.get(), content->arguments.get(), key, band, value), value)) {
        if (Variant(*value) != firstVariableProperty(key)) return S_OK;
        VariantClear(value);  // rasters know which variable they show
    }
    if (!isBandName) return BasicRasterDataset::GetBandProperty(key, band, value);
    BString bandName;
    bands[band]->get_Bandname(&bandName);
    *value = Variant(bandName).Detach();
    return S_OK;
}

HRESULT FunctionRasterDataset::SetBandProperty(BSTR key, int32_t band, VARIANT value) {
    RETURN_IF_FAILED(EnsureBound());
    const HRESULT own = BasicRasterDataset::SetBandProperty(key, band, value);
    if (own != S_FALSE) return own;
    const auto properties = bandProperties(band, true);
    return properties ? properties->SetProperty(key, value) : E_FAIL;
}

HRESULT FunctionRasterDataset::RemoveBandProperty(BSTR key, int32_t band) {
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
    const auto own = bandProperties(band, false);
    const HRESULT computed = RasterKeyPropertiesHelper::GetAllBandProperties(content->function.get(), content->arguments.get(), band, names,
                                                                             values);
    if (!own) return computed;
    ComPtr<IStringArray> ownNames;
    ComPtr<IVariantArray> ownValues;
    RETURN_IF_FAILED(RasterKeyPropertiesHelper::GetAllProperties(own.get(), &ownNames, &ownValues));
    const auto computedNames = ComPtr<IStringArray>::adopt(std::exchange(*names, nullptr));
    const auto computedValues = ComPtr<IVariantArray>::adopt(std::exchange(*values, nullptr));
    RasterKeyPropertiesHelper::MergeProperties(computedNames.get(), computedValues.get(), ownNames.get(), ownValues.get());
    answer(ownNames, names);
    return answer(ownValues, values);
}

// Source datasets

HRESULT FunctionRasterDataset::get_SourceDatasets(IArray** datasets) {
    RETURN_IF_FAILED(answer(nullptr, datasets));
    const ComputingLock::Guard guard(computing);  // for the inputs
    if (!guard) return E_UNEXPECTED;
    const OpenedInputs::Scope scope(inputs);
    return guarded([&]() -> HRESULT {
        if (!sources) {
            ComPtr<IArray> found;
            RETURN_IF_FAILED(HxCreateInstance(CLSID_ObjectArray, found));
            SourceCollector collector(asUnknown(), found.get());
            ForeachDataset(asUnknown(), &collector);
            sources = found;
        }
        return answer(sources, datasets);
    });
}

template <class Visit> HRESULT FunctionRasterDataset::eachDataset(Visit&& visit) {
    ComPtr<IArray> below;
    RETURN_IF_FAILED(get_SourceDatasets(&below));
    visit(asUnknown());
    eachElement(below.get(), [&](int32_t, IUnknown* dataset) { visit(dataset); });
    return S_OK;
}

HRESULT FunctionRasterDataset::FindMembers(IUID* rasterType, IArray** members) {
    RETURN_IF_FAILED(answer(nullptr, members));
    Variant wanted;
    ComPtr<IArray> found;
    if (!rasterType) return E_INVALIDARG;
    RETURN_IF_FAILED(rasterType->get_Value(wanted.Out()));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_ObjectArray, found));
    RETURN_IF_FAILED(eachDataset([&](IUnknown* dataset) {
        ComPtr<IPropertySet> properties;
        Variant type;
        if (const auto computed = query<IFunctionRasterDataset>(dataset)) computed->get_Properties(&properties);
        if (properties) properties->GetProperty(L"RasterTypeID"_bstr, type.Out());
        if (type.IsText() && isName(type.Text(), wanted.Text())) found->Add(dataset);
    }));
    return answer(found, members);
}

HRESULT FunctionRasterDataset::get_FileList(IStringArray** files) {
    RETURN_IF_FAILED(answer(nullptr, files));
    ComPtr<IStringArray> all;
    std::set<String> known;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_StringArray, all));
    RETURN_IF_FAILED(eachDataset([&](IUnknown* dataset) {
        ComPtr<IStringArray> own;
        int32_t count = 0;
        const auto stored = query<IFunctionRasterDataset>(dataset) ? nullptr : query<IRasterDatasetInfo>(dataset);
        if (stored && SUCCEEDED(stored->get_FileList(&own)) && own) own->get_Count(&count);
        for (int32_t i = 0; i < count; ++i)
            if (BString file; SUCCEEDED(own->get_Element(i, &file)) && known.insert(String(file)).second) all->Add(file);
    }));
    return answer(all, files);
}

// Caches. All datasets are processed, even after a failure. Returns the result of this dataset's own function.

template <class OfFunction, class OfDataset> HRESULT FunctionRasterDataset::maintainCaches(OfFunction&& ofFunction, OfDataset&& ofDataset) {
    HRESULT result = S_OK;
    RETURN_IF_FAILED(eachDataset([&](IUnknown* node) {
        ComPtr<IRasterFunction> function;
        ComPtr<IUnknown> arguments;
        if (const auto computed = query<IFunctionRasterDataset>(node)) {
            computed->get_Function(&function);
            computed->get_Arguments(&arguments);
            const auto caching = query<IRasterFunction2>(function);
            const HRESULT done = caching ? ofFunction(*caching, arguments.get()) : S_OK;
            if (sameObject(node, asUnknown())) result = done;
        }
        else if (const auto cached = query<ICacheMaintainedDataset>(node)) ofDataset(*cached);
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
