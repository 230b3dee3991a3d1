/*
 * Turns locations into datasets, tables or names, and objects back into locations. A location may
 * be a path, a URL, a subdataset or a whole document in JSON or XML. `open` is the centre: it
 * tries a document first, then a function file, a table file, a raster and at last a table of a
 * geodatabase. OpenDataset and OpenObject end there, and so does a document that merely refers to
 * an address. CreateName classifies paths with the same helpers but builds a name for the dataset,
 * and get_Location goes the opposite way.
 */
#include "objects/table/copies.h"
#include "paths/paths.h"
#include "platform.h"

inline namespace tessarin {

namespace {

bool hasExtension(const wchar_t* path, std::initializer_list<const wchar_t*> extensions) {
    // The extension keeps its dot, so the items of the list need one as well; case does not
    // matter.
    const String extension = GPCatalogPath(path).GetExtension(true);
    return std::any_of(extensions.begin(), extensions.end(), [&](const wchar_t* item) { return extension.CompareNoCase(item) == 0; });
}
bool isTextGrid(const wchar_t* path) {  // lists of x, y and z are tables, though GDAL takes them for grids too
    // Asking GDAL is left for last, as it may have to look into the file; other extensions are
    // settled by the name.
    if (!hasExtension(path, {L".txt"})) return false;
    BString driver;
    const auto gdal = createObject<IGdalIdentification>(CLSID_GdalIdentification);
    // Any other driver, or no GDAL at all, leaves the file a table.
    return gdal && gdal->Identify(BString(path), &driver) == S_OK && (driver == L"AAIGrid" || driver == L"GRASSASCIIGrid");
}
bool isTableFile(const wchar_t* path) { return hasExtension(path, {L".csv", L".txt", L".dbf", L".shp"}) && !isTextGrid(path); }

// Returns the terminating zero for a text that is empty or blank. The text must not be null.
wchar_t firstCharacter(const wchar_t* text) {
    while (*text == L' ' || (*text >= L'\t' && *text <= L'\r')) ++text;
    return *text;
}

// The name of the workspace that contains a path; nothing is opened.
ComPtr<IWorkspaceName> workspaceNameOf(const wchar_t* path, bool isFileTable) {
    ComPtr<IWorkspaceName> name;
    if (FAILED(HxCreateInstance(CLSID_WorkspaceName, name))) return {};
    // A URL has no folder of its own and gets the temporary one; for a subdataset, it is the
    // folder of the file inside the name. A bare file name gives no folder and so means the
    // current one.
    String folder = IsDatasetURL(path) ? GetTempPath()
                                       : GPCatalogPath(IsSubDataset(path) ? ExtractFileName(path) : String(path)).GetPath(false);
    if (folder.IsEmpty()) folder = L".";
    const wchar_t* factory = L"norvDataSourcesRaster.RasterWorkspaceFactory";
    // The extension goes before the folder: a .csv or .shp file gets its file factory even where
    // the folder would pass for a database.
    if (isFileTable)
        factory = hasExtension(path, {L".csv", L".txt"}) ? L"norvDataSourcesFile.TextFileWorkspaceFactory"
                                                         : L"norvDataSourcesFile.ShapefileWorkspaceFactory";
    else if (const auto* database = workspaces::findKindOfPath(folder)) factory = database->progId;
    name->put_PathName(BString(folder));
    name->put_WorkspaceFactoryProgID(BString(factory));
    return name;
}

// Rasters and tables of a geodatabase have the same kind of path.
bool isGeodatabaseTable(IWorkspaceName* geodatabase, const wchar_t* path) {
    // Unlike workspaceNameOf, this opens the workspace, which can be slow. A raster wins if the
    // name exists as both, and a workspace that cannot check names counts as having no table.
    ComPtr<IUnknown> workspace;
    ComPtr<ITable> table;
    VARIANT_BOOL isRaster = VARIANT_FALSE;
    const BString name(GPCatalogPath(path).GetFile());
    if (query<IName>(geodatabase)->Open(&workspace) != S_OK || !query<INameExistence>(workspace)) return false;
    query<INameExistence>(workspace)->get_NameExists(norvDatasetTypeRaster, name, &isRaster);
    return !isRaster && query<ITableWorkspace>(workspace)->OpenTable(name, &table) == S_OK;
}

class DatasetOpener final : public ComObject<DatasetOpener, IDatasetOpener> {
public:
    HRESULT OpenDataset(VARIANT location, IDataset** dataset) override {
        RETURN_IF_FAILED(answer(nullptr, dataset));
        // Only a string that is not empty is a location; there is no default to fall back on.
        if (location.vt != VT_BSTR || !location.bstrVal || !*location.bstrVal) return E_INVALIDARG;
        return guarded([&] { return open(location.bstrVal, dataset); });
    }

    HRESULT OpenTable(BSTR location, IUnknown** table) override {
        RETURN_IF_FAILED(answer(nullptr, table));
        return guarded([&] {
            ComPtr<ITable> found;
            // Every failure becomes S_FALSE with a null table, so callers must compare with S_OK
            // and not just test for failure.
            return RasterUtil::OpenTable(location, &found) == S_OK && found ? ComPtr<IUnknown>(found).copyTo(table) : S_FALSE;
        });
    }

    HRESULT OpenObject(BSTR location, IUnknown** object) override {
        RETURN_IF_FAILED(answer(nullptr, object));
        // An empty location is not an error here, but gives a null object.
        if (!location || !*location) return S_OK;
        return guarded([&] {
            ComPtr<IUnknown> document;
            const bool isDocument = readDocument(location, document);
            if (isDocument && document) return document.copyTo(object);
            ComPtr<IDataset> dataset;
            // A document that could not be read is not tried again as a path. The result of `open`
            // is dropped, so its error code does not reach the caller.
            if (!isDocument) open(location, &dataset);
            return ComPtr<IUnknown>(dataset).copyTo(object);
        });
    }

    HRESULT get_Location(VARIANT object, BSTR* location) override {
        if (!location) return E_POINTER;
        *location = nullptr;
        // Other kinds of variants have no location, which is S_FALSE and not an error.
        if (object.vt != VT_UNKNOWN || !object.punkVal) return S_FALSE;
        return guarded([&] {
            auto name = query<IName>(object.punkVal);
            // The object may be a name already; a dataset is asked for its name instead.
            if (auto dataset = query<IDataset>(object.punkVal)) dataset->get_FullName(&name);
            BString text, folder;
            if (auto functionName = query<IFunctionRasterDatasetName>(name)) functionName->get_Path(&text);
            else if (auto datasetName = query<IDatasetName>(name)) {
                ComPtr<IWorkspaceName> workspace;
                BString factory;
                if (datasetName->get_WorkspaceName(&workspace) == S_OK && workspace) {
                    workspace->get_WorkspaceFactoryProgID(&factory);
                    workspace->get_PathName(&folder);
                }
                // Datasets in memory have nothing to be reopened from, so their text stays empty
                // and ends in S_FALSE.
                const bool isInMemory = String(factory).FindNoCase(L"MemoryWorkspaceFactory") >= 0;
                if (!isInMemory) RasterUtil::GetCompleteName(name.get(), &text);
                // A name without a folder is only a location if it is a URL, a subdataset or a file.
                if (folder.IsEmpty() && !IsDatasetURL(text) && !IsSubDataset(text) && !FileSystemPath(text).Exists()) return S_FALSE;
            }
            if (text.IsEmpty()) return S_FALSE;
            *location = text.Detach();
            return S_OK;
        });
    }

    HRESULT CreateName(BSTR location, IUnknown** result) override {
        RETURN_IF_FAILED(answer(nullptr, result));
        if (!location || !*location) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            ComPtr<IDatasetName> name;
            if (isFunctionFile(location)) {
                ComPtr<IFunctionRasterDatasetName> functionName;
                RETURN_IF_FAILED(HxCreateInstance(CLSID_FunctionRasterDatasetName, functionName));
                RETURN_IF_FAILED(functionName->put_Path(location));
                return ComPtr<IUnknown>(functionName).copyTo(result);
            }
            // URLs and subdatasets keep their whole text as the name. A path is split: /data/a.tif
            // becomes the name a.tif in the workspace /data.
            const bool isFullName = IsDatasetURL(location) || IsSubDataset(location);
            const auto workspace = workspaceNameOf(location, isTableFile(location));
            // The order spares work: the geodatabase is opened only if the extension does not
            // settle the matter and the location is a path.
            const bool isTable = isTableFile(location) || (!isFullName && isGeodatabaseTable(workspace.get(), location));
            RETURN_IF_FAILED(HxCreateInstance(isTable ? CLSID_TableName : CLSID_RasterDatasetName, name));
            RETURN_IF_FAILED(name->put_Name(isFullName ? BString(location) : BString(GPCatalogPath(location).GetFile())));
            RETURN_IF_FAILED(name->putref_WorkspaceName(workspace.get()));
            return ComPtr<IUnknown>(name).copyTo(result);
        });
    }

private:
    // Reads objects written as JSON or XML, which contain their datasets. False for other strings; unreadable documents give null.
    static bool readDocument(const wchar_t* text, ComPtr<IUnknown>& object) {
        const wchar_t first = firstCharacter(text);
        // MRF strings are left to the raster opener, even though they begin like a document.
        if ((first != L'{' && first != L'<') || RasterUtil::IsMRFString(text)) return false;
        ComPtr<IUnknown> document;
        if (first == L'<') {
            ComPtr<IXMLSerializer> serializer;
            if (SUCCEEDED(HxCreateInstance(CLSID_XMLSerializer, serializer)))
                serializer->LoadFromText(BString(text), nullptr, nullptr, &document);
        } else {
            ComPtr<IJSONObject> json;
            ComPtr<IRasterJSONConverter> converter;
            // Broken JSON is still a document: returning true keeps callers from trying the text
            // as a path. `object` stays as it was passed, which is empty for the callers here.
            if (FAILED(HxCreateInstance(CLSID_JSONObject, json)) || json->Parse(BString(text)) != S_OK) return true;
            if (SUCCEEDED(HxCreateInstance(CLSID_RasterJSONConverter, converter))) converter->ToObject(json.get(), nullptr, &document);
            BString address;
            // If the converter makes nothing of the JSON, its address is opened. An address that
            // is a document itself is refused, which ends the recursion: the inner `open` gets
            // true from readDocument for nothing but documents.
            if (!document
                && (json->GetString(L"url"_bstr, &address, nullptr) == S_OK || json->GetString(L"uri"_bstr, &address, nullptr) == S_OK)
                && firstCharacter(address) != L'{' && firstCharacter(address) != L'<') {
                ComPtr<IDataset> dataset;
                open(address, &dataset);
                document = ComPtr<IUnknown>(dataset);
            }
        }
        // A document may describe just the name of a dataset, which is opened here. If that fails,
        // the name itself is kept: OpenObject can return it, while `open` reports E_INVALIDARG
        // because it is no dataset.
        if (auto name = query<IName>(document); name && !query<IDataset>(document)) {
            ComPtr<IUnknown> target;
            if (name->Open(&target) == S_OK) document = target;
        }
        object = document;
        return true;
    }

    static HRESULT open(const wchar_t* location, IDataset** dataset) {
        ComPtr<IUnknown> object;
        // Must come first, since the tests below would take the text of a document for a path.
        if (readDocument(location, object)) {
            const auto found = query<IDataset>(object);
            return found ? found.copyTo(dataset) : E_INVALIDARG;
        }
        if (isFunctionFile(location)) {
            ComPtr<IFunctionRasterDatasetName> name;
            RETURN_IF_FAILED(HxCreateInstance(CLSID_FunctionRasterDatasetName, name));
            RETURN_IF_FAILED(name->put_Path(BString(location)));
            RETURN_IF_FAILED(query<IName>(name)->Open(&object));
            return query<IDataset>(object).copyTo(dataset);
        }
        ComPtr<IRasterDataset> raster;
        ComPtr<ITable> table;
        // A table file that does not open as a table is still tried as a raster.
        if (isTableFile(location) && RasterUtil::OpenTable(location, &table) == S_OK) return query<IDataset>(table).copyTo(dataset);
        const HRESULT result = RasterUtil::OpenRasterDataset(location, &raster);
        if (result == S_OK && raster) return query<IDataset>(raster).copyTo(dataset);
        // Paths in a geodatabase do not tell rasters from tables, so the table is tried after the
        // raster has failed.
        const bool inGeodatabase = workspaces::findKindOfPath(GPCatalogPath(location).GetPath(false));
        if (inGeodatabase && RasterUtil::OpenTable(location, &table) == S_OK) return query<IDataset>(table).copyTo(dataset);
        // The error is that of the raster, also when a table was tried. Success without a raster
        // becomes E_FAIL, so that no caller sees success with a null dataset.
        return FAILED(result) ? result : E_FAIL;
    }
};
// Nothing refers to this object; its constructor does the work when the module is loaded.
const RegisterClass<DatasetOpener> registration{CLSID_DatasetOpener, L"DatasetOpener"};

}

}
