/*
 * Builds datasets whose pixels come from a raster function instead of a raster format. Both
 * creators put the path and the names of variables or coverages into an arguments object, complete
 * it, and pass it with the properties to CreateFunctionDataset under the class of their function.
 * The multidimensional one first splits the path and moves some properties to the arguments, which
 * changes the caller's property set.
 */
#include "functions/multidimensional/FunctionDatasets.h"
#include "objects/property/ValueObject.h"

inline namespace tessarin {

namespace {

// Each serves as the name of the property and of the argument it becomes.
constexpr BSTR disableDimensions = L"DisableND"_bstr, spatialReference = L"SpatialReference"_bstr;

// Splits off the variables after "#" and appends them to the list, which is created if it is null.
HRESULT splitPath(const wchar_t* path, String& dataPath, ComPtr<IStringArray>& variables) {
    // Set to the whole path first, so that the early return below leaves a usable result.
    // Otherwise "/a.nc#temp;ice" becomes "/a.nc" with temp and ice added to the list.
    dataPath = path;
    const DelimitedList parts(path, L"#", false, false);
    if (parts.Count() < 2 || FileSystemPath(path).Exists()) return S_OK;  // folders may have a "#" in their names
    dataPath = parts.Item(0);
    if (!variables) RETURN_IF_FAILED(HxCreateInstance(CLSID_StringArray, variables));
    for (const String& name : DelimitedList(parts.Item(1), L';')) RETURN_IF_FAILED(variables->Add(BString(name)));
    return S_OK;
}

// The property is removed only once the argument is set, so a failure in between does not lose the
// value.
HRESULT move(IPropertySet* properties, BSTR name, const Variant& value, IRasterFunctionArguments* arguments) {
    RETURN_IF_FAILED(arguments->PutValue(name, value));
    return properties->RemoveProperty(name);
}

// A missing property is no error. A spatial reference given as a number, such as 4326, stays among
// the properties; the text "EPSG:4326" is moved.
HRESULT moveSettings(IPropertySet* properties, IRasterFunctionArguments* arguments) {
    Variant value;
    if (properties->GetProperty(disableDimensions, value.Out()) == S_OK && !value.IsEmpty())
        RETURN_IF_FAILED(move(properties, disableDimensions, value, arguments));
    if (properties->GetProperty(spatialReference, value.Out()) == S_OK && value.IsText())
        RETURN_IF_FAILED(move(properties, spatialReference, value, arguments));
    return S_OK;
}

HRESULT createArguments(const GUID& argumentsClass, const wchar_t* path, IStringArray* names, ComPtr<IRasterFunctionArguments>& arguments) {
    ComPtr<IPathFunctionArguments> pathArguments;
    RETURN_IF_FAILED(HxCreateInstance(argumentsClass, pathArguments));
    // A second interface of the same object: the path and names set below are seen through it as
    // well.
    arguments = query<IRasterFunctionArguments>(pathArguments);
    if (!arguments) return E_NOINTERFACE;
    RETURN_IF_FAILED(pathArguments->put_Path(Variant(path)));
    return pathArguments->put_Names(names);
}

}

HRESULT CreateMultidimensionalDataset(const wchar_t* path, IStringArray* variables, IPropertySet* properties,
                                      IFunctionRasterDataset** dataset) {
    if (!dataset) return E_POINTER;
    if (!path) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        String dataPath;
        // Shares the caller's list, so names from the path show up there. If it is null, splitPath
        // creates one that stays local.
        ComPtr<IStringArray> names = variables;
        RETURN_IF_FAILED(splitPath(path, dataPath, names));
        ComPtr<IPropertySet> settings = properties;
        // The data type is set only in a property set made here. One from the caller is taken as
        // it is.
        if (!settings) {
            RETURN_IF_FAILED(HxCreateInstance(CLSID_PropertySet, settings));
            RETURN_IF_FAILED(settings->SetProperty(L"DataType"_bstr, Variant(L"Scientific")));
        }
        ComPtr<IRasterFunctionArguments> arguments;
        RETURN_IF_FAILED(createArguments(CLSID_MultidimensionalFunctionArguments, dataPath, names.get(), arguments));
        RETURN_IF_FAILED(moveSettings(settings.get(), arguments.get()));
        // Received in a local pointer first; the caller's pointer is written only when all steps
        // have succeeded.
        ComPtr<IFunctionRasterDataset> functionDataset;
        RETURN_IF_FAILED(CreateFunctionDataset(CLSID_MultidimensionalFunction, arguments.get(), settings.get(), &functionDataset));
        return functionDataset.copyTo(dataset);
    });
}

// The path is used whole, without splitting it at "#", and null properties are passed on as they
// are.
HRESULT CreateWCSDataset(const wchar_t* path, IStringArray* coverages, IPropertySet* properties, IFunctionRasterDataset** dataset) {
    // Put into the arguments in this order. The empty values are put as well, so that these
    // arguments exist with an empty text rather than being absent.
    static constexpr std::pair<BSTR, const wchar_t*> request[]{
        {L"InterpolationMethod"_bstr, L"nearest"}, {L"Format"_bstr, L"image/tiff"},
        {L"BlockSize"_bstr, L""}, {L"Subset"_bstr, L""}, {L"RangeSubset"_bstr, L""}};
    if (!dataset) return E_POINTER;
    if (!path) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        ComPtr<IRasterFunctionArguments> arguments;
        RETURN_IF_FAILED(createArguments(CLSID_WCSFunctionArguments, path, coverages, arguments));
        for (const auto& [name, value] : request) RETURN_IF_FAILED(arguments->PutValue(name, Variant(value)));
        ComPtr<IFunctionRasterDataset> functionDataset;
        RETURN_IF_FAILED(CreateFunctionDataset(CLSID_WCSFunction, arguments.get(), properties, &functionDataset));
        return functionDataset.copyTo(dataset);
    });
}

}
