/*
 * Answers questions about a product folder by running the sensor product finder and walking its
 * results. Searches for metadata files go through metadataFiles, searches for templates through
 * eachTemplate, and both start from the settings of optionsFor. A folder is first reduced to its
 * first metadata file before products are looked up. The path of a function file is built from the
 * text of the path, and the finder is needed only if the path names no template.
 */
#include "functions/inputs/SensorProducts.h"
#include <set>
#include "paths/DatasetKinds.h"
#include "paths/ObjectGraph.h"

inline namespace tessarin {

namespace {

// Settings shared by both searches; eachTemplate overrides some of them afterwards. Null if the
// options object cannot be created, which callers must check.
ComPtr<ISensorProductFinderOptions> optionsFor(const wchar_t* path) {
    const auto options = createObject<ISensorProductFinderOptions>(CLSID_SensorProductFinderOptions);
    if (!options) return {};
    options->put_Input(Variant(path));
    options->put_ActiveTemplatesOnly(VARIANT_TRUE);
    options->put_MetadataFilesOnly(VARIANT_TRUE);
    options->put_SkipUnreadable(VARIANT_TRUE);
    options->put_OpenImages(VARIANT_FALSE);
    return options;
}

// Null for a grid, without a finder, or if nothing is delivered. The status of FindFiles is not
// passed on, so callers rely on countOf, which takes null as 0.
ComPtr<IStringArray> metadataFiles(const String& folder) {
    ComPtr<IStringArray> files;
    if (IsNorvGrid(folder)) return {};
    const auto finder = createObject<ISensorProductFinder>(CLSID_SensorProductFinder);
    const auto options = optionsFor(folder);
    if (finder && options) finder->FindFiles(options.get(), &files, nullptr);
    return files;
}

int32_t countOf(IStringArray* files) {
    int32_t count = 0;
    if (files) files->get_Count(&count);
    return count;
}

// Every template of every product, in order: visit(product, template). False: there is no product.
template <class Visit> bool eachTemplate(const String& path, bool activeOnly, Visit&& visit) {
    const String input = FileSystemPath(path).IsDirectory() ? GetFirstSensorMetFileFromDirectory(path) : path;
    const auto finder = createObject<ISensorProductFinder>(CLSID_SensorProductFinder);
    const auto options = optionsFor(input);
    ComPtr<IArray> products;
    int32_t count = 0;
    if (!finder || !options) return false;
    options->put_ActiveTemplatesOnly(asVariantBool(activeOnly));
    options->put_Recursive(VARIANT_FALSE);
    // S_FALSE from the finder also means that there is no product, hence the comparison with S_OK.
    if (finder->FindProducts(options.get(), &products) != S_OK || !products || FAILED(products->get_Count(&count)) || count < 1)
        return false;
    eachElement(products.get(), [&](int32_t product, IUnknown* element) {
        const auto source = query<ISensorProduct>(element);
        ComPtr<IArray> templates;
        if (source && source->get_Templates(&templates) == S_OK && templates)
            eachElement(templates.get(), [&](int32_t, IUnknown* item) { visit(product, query<ISensorProductTemplate>(item)); });
    });
    // True even if no template was visited: the result tells only that products exist.
    return true;
}

// The later of the two kinds of separator, so mixed paths work; -1 if there is neither.
int32_t lastSeparator(const String& path) { return std::max(path.ReverseFind(L'/'), path.ReverseFind(L'\\')); }

}

int32_t DoesDirectoryContainSensorMetFiles(String folder) { return countOf(metadataFiles(folder).get()) > 0 ? 1 : 0; }

String GetFirstSensorMetFileFromDirectory(String folder) {
    const auto files = metadataFiles(folder);
    BString first;
    return countOf(files.get()) > 0 && SUCCEEDED(files->get_Element(0, &first)) ? String(first) : String(L"");
}

// The first active template of a product counts, and a later product replaces the name from an
// earlier one. With SWIR active in the first product, and MS and then QA active in the second, the
// result is MS. Without an active template *name is not written.
int32_t GetActiveTemplateName(const wchar_t* path, BSTR* name) {
    int32_t found = -1;  // the last product whose template name was returned
    const bool isFound = eachTemplate(path, true, [&](int32_t product, const ComPtr<ISensorProductTemplate>& item) {
        VARIANT_BOOL active = VARIANT_FALSE;
        BString text;
        if (!name || !item || product == found || item->get_IsActive(&active) != S_OK || !active || item->get_Name(&text) != S_OK) return;
        // Frees only a name that this call stored itself, not what the caller had in *name before.
        if (found >= 0) SysFreeString(*name);
        *name = text.Detach();
        found = product;
    });
    return isFound ? 1 : 0;
}

int32_t GetRasterProductWVFXPath(const wchar_t* path, BSTR* file) {
    const String fullPath(path);
    const int32_t end = lastSeparator(fullPath);
    if (!file || end < 0) return 0;
    String folder = fullPath.Left(end), product = fullPath.Mid(end + 1);
    // A path that ends in a separator or in "Container" names no template, so the active one is
    // used: "/data/S2A.SAFE/Container" with MS active becomes "/data/MS_S2A.wvfx".
    if (product.IsEmpty() || product.CompareNoCase(L"Container") == 0) {
        BString active;
        // The call returns 1 for a product without an active template too, so the name has to be
        // checked as well.
        if (!GetActiveTemplateName(folder, &active) || active.IsEmpty()) return 0;
        product = String(active);
    }
    // With doubled separators the folder still ends in one, and its last part would come out empty
    // without this.
    folder.TrimRight(L"/\\");
    // If the folder has no parent, -1 + 1 gives 0: the whole folder is the name and nothing
    // precedes the file.
    const int32_t start = lastSeparator(folder) + 1;
    String name = product + L"_" + folder.Mid(start);
    if (const int32_t dot = name.ReverseFind(L'.'); dot >= 0) name = name.Left(dot);
    *file = String(folder.Left(start) + name + L".wvfx").ToBSTR();
    return 1;
}

// Inactive templates are included. Names that differ only in case count as one, and the first
// spelling is kept: SWIR followed by swir gives SWIR.
int32_t QuerySensorSubdatasetNames(String path, StringArray& names, int32_t withPath) {
    std::set<std::wstring> seenNames;
    names.clear();
    eachTemplate(path, false, [&](int32_t, const ComPtr<ISensorProductTemplate>& item) {
        const auto subdataset = query<ISensorSubdatasetTemplate>(item);
        VARIANT_BOOL isSubdataset = VARIANT_FALSE;
        BString name;
        if (!subdataset || item->get_Name(&name) != S_OK || name.IsEmpty() || subdataset->get_IsSubdataset(&isSubdataset) != S_OK
            || !isSubdataset) return;
        if (!seenNames.insert(static_cast<const wchar_t*>(String(name).MakeLower())).second) return;
        // The separator follows the style of the path passed in; a path without any slash gets a
        // backslash.
        const wchar_t* const separator = path.Find(L'/') >= 0 ? L"/" : L"\\";
        names.push_back(withPath ? path + separator + String(name) : String(name));
    });
    return names.empty() ? 0 : 1;
}

}
