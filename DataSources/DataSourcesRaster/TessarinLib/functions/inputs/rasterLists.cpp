/*
 * Brings the inputs of a function into lists of rasters, and copies arguments between argument
 * sets. The OpenRasters methods unwrap a variable, accept lists that exist already and otherwise
 * go through Open, splitting a multidimensional raster into its slices. The array they give may
 * still hold elements that are not rasters; MakeBaseArray opens these and passes ownership to its
 * caller. OpenNC is the separate way in for netCDF and Zarr, through a multidimensional function
 * dataset.
 */
#include "functions/base/BasicFunction.h"
#include "functions/multidimensional/FunctionDatasets.h"
#include "paths/PathGrammar.h"
#include "paths/PathStrings.h"
#include "paths/ScientificFiles.h"
#include "util/ArrayConversions.h"

inline namespace tessarin {

namespace {

// Returns an empty text if no path can be told. In a folder workspace the dataset is appended to
// the folder; in other workspaces the path of the workspace itself is the result.
String pathOf(IDatasetName* name) {
    BString dataset, folder;
    ComPtr<IWorkspaceName> workspace;
    // Folder is the assumption if the type cannot be read below.
    norvWorkspaceType type = norvWorkspaceFolder;
    if (!name || FAILED(name->get_Name(&dataset))) return L"";
    if (IsDatasetURL(dataset)) return dataset;  // complete without the folder
    if (FAILED(name->get_WorkspaceName(&workspace)) || !workspace) return L"";
    workspace->get_PathName(&folder);
    workspace->get_Type(&type);
    return type == norvWorkspaceFolder && !dataset.IsEmpty() && !folder.IsEmpty() ? AppendFile(folder, dataset) : String(folder);
}

}

HRESULT BasicFunction::OpenNC(IName* name, IRaster** raster) {
    RETURN_IF_FAILED(answer(nullptr, raster));
    const String path = pathOf(query<IDatasetName>(name).get());
    // A null name ends here too, as its path is empty.
    if (path.IsEmpty() || !(RasterUtil::IsNetCDF(path) || RasterUtil::IsZarr(path))) return E_FAIL;
    const auto properties = createObject<IPropertySet>(CLSID_PropertySet);
    if (!properties) return E_FAIL;
    RETURN_IF_FAILED(properties->SetProperty(L"DataType"_bstr, Variant(L"Scientific")));
    ComPtr<IFunctionRasterDataset> dataset;
    // Success codes other than S_OK also count as failure, and the detailed code is replaced by
    // E_FAIL.
    if (CreateMultidimensionalDataset(path, nullptr, properties.get(), &dataset) != S_OK) return E_FAIL;
    const auto dataset2 = query<IRasterDataset2>(dataset);
    return dataset2 ? dataset2->CreateFullRaster(raster) : E_FAIL;
}

// A list of two or more is handed on without opening its elements. A single raster, alone or in a
// list of one, is opened to see whether it has slices.
HRESULT BasicFunction::OpenRasters(IUnknown* input, IArray** rasters) {
    RETURN_IF_FAILED(answer(nullptr, rasters));
    ComPtr<IUnknown> object = input;
    if (const auto variable = query<IRasterFunctionVariable>(input)) GetValue(variable.get(), &object);
    ComPtr<IArray> list = query<IArray>(object);
    if (const auto values = query<IVariantArray>(object)) RETURN_IF_FAILED(VariantArrayToArray(values.get(), &list));
    ComPtr<IRaster> single;
    int32_t count = 0;
    // A raster list is asked for only if the object is no array, and Open is the last resort.
    if (const auto enumeration = list ? nullptr : query<IRasterList>(object)) {
        RETURN_IF_FAILED(enumeration->Reset());
        RETURN_IF_FAILED(enumeration->get_Rasters(&list));
    }
    else if (!list) RETURN_IF_FAILED(Open(object.get(), &single));
    if (list && list->get_Count(&count) == S_OK && count == 1) {
        ComPtr<IUnknown> element;
        RETURN_IF_FAILED(list->get_Element(0, &element));
        single = query<IRaster>(element);
        if (!single) RETURN_IF_FAILED(Open(element.get(), &single));
    }
    // The slices replace a list of one. If there are none, such a list is returned as it came, so
    // its element may still be a dataset.
    if (const auto slices = query<IMultidimensionalRaster2>(single)) RETURN_IF_FAILED(slices->CreateRasters(&list));
    if (single && !list) {
        RETURN_IF_FAILED(HxCreateInstance(CLSID_ObjectArray, list));
        RETURN_IF_FAILED(list->Add(single.get()));
    }
    return list.copyTo(rasters);
}

// Unlike the array form, this accepts no plain raster: without slices or an enumeration the result
// is E_INVALIDARG.
HRESULT BasicFunction::OpenRasters(IUnknown* input, IEnumRaster** rasters) {
    RETURN_IF_FAILED(answer(nullptr, rasters));
    ComPtr<IUnknown> object = input;
    if (const auto variable = query<IRasterFunctionVariable>(input)) GetValue(variable.get(), &object);
    if (const auto enumeration = query<IEnumRaster>(object)) return enumeration.copyTo(rasters);
    ComPtr<IRaster> raster;
    RETURN_IF_FAILED(Open(object.get(), &raster));
    const auto slices = query<IMultidimensionalRaster2>(raster);
    return slices ? slices->get_Rasters(rasters) : E_INVALIDARG;
}

// Appends to the list without clearing it. The caller must release each pointer added. One element
// that does not open fails the whole call and adds nothing.
HRESULT BasicFunction::MakeBaseArray(IArray* array, BaseArray<IRaster*>& rasters) {
    if (!array) return E_INVALIDARG;
    int32_t count = 0;
    RETURN_IF_FAILED(array->get_Count(&count));
    std::vector<ComPtr<IRaster>> inputs;  // opens all of them before the caller's list changes
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IUnknown> element;
        RETURN_IF_FAILED(array->get_Element(i, &element));
        ComPtr<IRaster> raster = query<IRaster>(element);
        if (!raster) RETURN_IF_FAILED(Open(element.get(), &raster));
        inputs.push_back(std::move(raster));
    }
    for (ComPtr<IRaster>& raster : inputs) {
        // Detached only after it is in the list, so the reference has an owner even if Append
        // throws.
        rasters.Append(raster.get());
        raster.detach();
    }
    return S_OK;
}

// Arguments of the target that the source does not name are kept. A pair whose name or value
// cannot be read is left out without failing the copy.
HRESULT BasicFunction::CopyArguments(IRasterFunctionArguments* source, IRasterFunctionArguments* target) {
    if (!source || !target) return E_INVALIDARG;
    ComPtr<IStringArray> names;
    ComPtr<IVariantArray> values;
    RETURN_IF_FAILED(source->get_Names(&names));
    RETURN_IF_FAILED(source->get_Values(&values));
    int32_t count = 0;
    if (names) names->get_Count(&count);
    // Without names there is nothing to copy and null values do not matter; with names they do.
    if (count > 0 && !values) return E_INVALIDARG;
    for (int32_t i = 0; i < count; ++i) {
        BString name;
        Variant value;
        if (SUCCEEDED(names->get_Element(i, &name)) && SUCCEEDED(values->get_Element(i, &value))) target->PutValue(name, value);
    }
    return S_OK;
}

}
