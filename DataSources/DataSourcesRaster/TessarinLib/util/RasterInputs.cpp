/*
 * Turns raster inputs that are given as text into objects that can be opened. InputOf picks the
 * text or object out of a value or variable, and ValuesWithInputs does so for the "Raster"
 * argument; text goes on to DatasetNameAt, which resolves relative paths first. Failures give null
 * rather than an error code, so callers must test the result.
 */
#include "util/RasterInputs.h"
#include "paths/PathStrings.h"

inline namespace tessarin {

BString BasePathOf(IUnknown* object) {
    BString folder;
    if (const auto pathSupport = query<IBasePathSupport>(object)) pathSupport->get_BasePath(&folder);
    return folder;
}

// Paths that exist only in the current directory are taken from there: stored paths may rely on it. URLs and subdatasets have a colon.
static String resolvePath(const wchar_t* path, const wchar_t* folder) {
    if (!folder || !*folder) return String(path);
    const String fullPath = RasterUtil::GetAbsolutePath(path, folder);
    // The folder comes first, so a dataset that exists in both places is taken from there. If it
    // exists in neither, the path in the folder is the result.
    if (GPCatalogPath(fullPath).Exists()) return fullPath;
    return wcschr(path, L':') || GPCatalogPath(path).Exists() ? String(path) : fullPath;
}

ComPtr<IUnknown> DatasetNameAt(const wchar_t* path, const wchar_t* folder) {
    const auto opener = createObject<IDatasetOpener>(CLSID_DatasetOpener);
    const wchar_t* start = path ? path : L"";
    while (iswspace(wint_t(*start))) ++start;
    ComPtr<IUnknown> result;
    if (!opener || !*start) return {};
    if (*start == L'{' || *start == L'<') opener->OpenObject(BString(path), &result);
    else opener->CreateName(BString(resolvePath(path, folder)), &result);
    return result;
}

ComPtr<IUnknown> InputOf(const VARIANT& raster, const wchar_t* folder) {
    if (raster.vt == VT_BSTR) return DatasetNameAt(raster.bstrVal, folder);
    return raster.vt == VT_UNKNOWN ? ComPtr<IUnknown>(raster.punkVal) : nullptr;
}

ComPtr<IUnknown> InputOf(IRasterFunctionVariable* variable, const wchar_t* folder) {
    Variant value;
    VARIANT_BOOL isDataset = VARIANT_FALSE;
    if (!variable || FAILED(variable->get_Value(value.Out()))) return {};
    if (value.IsText()) variable->get_IsDataset(&isDataset);
    // Text that does not stand for a dataset is an ordinary value and must not be opened as a
    // path.
    return value.IsText() && !isDataset ? nullptr : InputOf(value, folder);
}

ComPtr<IVariantArray> ValuesWithInputs(IRasterFunctionArguments* arguments) {
    ComPtr<IStringArray> names;
    ComPtr<IVariantArray> values;
    Variant raster;
    int32_t count = 0;
    if (!arguments || FAILED(arguments->get_Values(&values)) || !values) return {};
    if (arguments->GetValue(L"Raster"_bstr, raster.Out()) != S_OK || !raster.IsText()) return values;
    const auto input = DatasetNameAt(raster.Text(), BasePathOf(arguments));
    arguments->get_Names(&names);
    if (names) names->get_Count(&count);
    // Names and values share their index. If no dataset name could be made, the loop does not run
    // and the path stays in the list.
    for (int32_t i = 0; input && i < count; ++i)
        if (BString name; SUCCEEDED(names->get_Element(i, &name)) && CompareNoCase(name, L"Raster") == 0)
            values->put_Element(i, Variant(input));
    return values;
}

}
