/*
 * Opens what a path, URL or subdataset name refers to, after choosing the factory that fits its
 * form. Apart from MRF texts, rasters are first offered to an installed NITF reader; then URLs go
 * to openAddress, which looks in the data source cache before it uses GDAL, and the rest goes to
 * openFromWorkspace, which opens the parent folder or geodatabase and asks it for the dataset.
 * Tables are chosen by extension if they are files, otherwise looked up by name in a workspace.
 * The NITF factory is created once and shared by all calls.
 */
#include "paths/Opening.h"
#include "frame/ErrorChain.h"
#include "paths/CloudFiles.h"
#include "paths/CloudRecognition.h"
#include "paths/PathGrammar.h"
#include "paths/PathStrings.h"
#include "util/DatasetNames.h"

inline namespace tessarin {

namespace {

// E_INVALIDARG here means that the factory could not be created. Otherwise the factory's own
// result reaches the caller unchanged.
HRESULT openWith(const GUID& factoryClass, const wchar_t* path, IWorkspace** workspace) {
    const auto factory = createObject<IWorkspaceFactory>(factoryClass);
    return factory ? factory->OpenFromFile(BString(path), 0, workspace) : E_INVALIDARG;
}

// The search runs once, on the first call, and its outcome is kept even if it is null: a reader
// installed later is noticed only by a new process. The reference given up by detach is never
// released, which keeps the pointer valid.
IWorkspaceFactory* nitfFactory() {  // exists as long as the process
    static IWorkspaceFactory* const factory = [] {
        ComPtr<IUnknown> object;
        HxCreateInstance(L"norvDataSourcesNITF.NITFWorkspaceFactory", IUnknown::iid, reinterpret_cast<void**>(&object));
        return query<IWorkspaceFactory>(object).detach();
    }();
    return factory;
}

// An empty name means that the dataset is the last part of the path. For a subdataset, file only
// leads to the folder, and name is the whole string: NETCDF:"/data/a.nc":v opens "/data" and asks
// it for that full name.
HRESULT openFromWorkspace(const String& file, const String& name, ComPtr<IRasterDataset>& dataset) {
    String fullPath = RasterUtil::GetAbsolutePath(file, nullptr);  // a name without a folder is in the current folder
    RemoveTrailingSlash(fullPath);  // which shells add to folders
    const FileSystemPath path(fullPath);
    // For "scenes.jov/north" this is the database "scenes.jov". A parent that is a file passes the
    // next check only if it is of a known database kind.
    const String folder = path.GetPath(false);
    // "a.png/b.tif" is not the b.tif next to a.png
    if (!workspaces::findKindOfPath(folder) && FileSystemPath(folder).IsFile()) return DATASET_E_MISSING;
    ComPtr<IWorkspace> workspace;
    RETURN_IF_FAILED(RasterUtil::OpenRasterWorkspace(folder, &workspace));
    const BString datasetName(name.IsEmpty() ? path.GetFile() : name);
    if (const auto files = query<IRasterWorkspace>(workspace)) return files->OpenRasterDataset(datasetName, &dataset);
    if (const auto database = query<IGeodatabaseRasterWorkspace>(workspace)) return database->OpenRasterDataset(datasetName, &dataset);
    return E_FAIL;
}

// S_OK can come with a null dataset, if the cached object is not a raster dataset.
// OpenRasterDataset turns that into E_FAIL.
HRESULT openAddress(const wchar_t* path, ComPtr<IRasterDataset>& dataset) {
    ComPtr<IDataSourceCache> cache;
    if (const auto context = createObject<IDataSourceContext>(CLSID_DataSourceContext)) context->get_Cache(&cache);
    ComPtr<IUnknown> cachedObject;
    // Only S_OK counts as a hit. S_FALSE, which SUCCEEDED would accept, leads to a newly opened
    // dataset.
    if (cache && cache->Lookup(Variant(path), &cachedObject) == S_OK && cachedObject) {
        dataset = query<IRasterDataset>(cachedObject);
        return S_OK;
    }
    const auto gdalDataset = createObject<IGdalDataset>(CLSID_GdalRasterDataset);
    if (!gdalDataset) return E_FAIL;
    RETURN_IF_FAILED(gdalDataset->Open(BString(path), 0));
    dataset = query<IRasterDataset>(gdalDataset);
    return S_OK;
}

// A shapefile consists of several files. Those that the store lacks must not remain from an older copy.
HRESULT fetchOtherParts(const wchar_t* path, const wchar_t* copy) {
    const String pathExtension = FileSystemPath(path).GetExtension();
    // For "ROADS.SHP" the loop looks for "ROADS.DBF", but for "Roads.Shp" it looks for
    // "Roads.dbf": only an extension wholly in capitals changes the suffixes.
    for (const wchar_t* suffix : {L".shp", L".dbf", L".shx", L".prj", L".cpg"}) {
        String extension(suffix);
        // The caller has already downloaded this part.
        if (pathExtension.CompareNoCase(extension) == 0) continue;
        if (pathExtension == String(pathExtension).MakeUpper()) extension.MakeUpper();  // names in stores are case-sensitive
        FileSystemPath part(path), partCopy(copy);
        part.SetExtension(extension);
        partCopy.SetExtension(extension);
        BString localPath;
        // A part that the store lacks is no error. A failed download ends the loop, so the parts
        // after it are neither fetched nor deleted.
        if (RasterUtil::FileExistsHelper(part)) RETURN_IF_FAILED(RasterUtil::DownloadCloudFileToTemp(part, &localPath));
        else DeleteFileW(partCopy);
    }
    return S_OK;
}

HRESULT openFileTable(const GUID& factoryClass, const String& folder, const String& file, ITable** table) {
    ComPtr<IWorkspace> workspace;
    RETURN_IF_FAILED(openWith(factoryClass, folder, &workspace));
    const auto tables = query<ITableWorkspace>(workspace);
    if (!tables) return E_FAIL;
    RETURN_IF_FAILED(tables->OpenTable(BString(file), table));
    // A workspace that reports success without a table must not pass as success: S_OK from here
    // means that there is a table.
    return *table ? S_OK : E_FAIL;
}

// Null stands for every failure, without its error code, so that OpenTable can try one candidate
// after another.
ComPtr<IUnknown> openByName(const GUID& nameClass, IWorkspaceName* workspace, const String& name) {
    const auto dataset = createObject<IDatasetName>(nameClass);
    ComPtr<IUnknown> object;
    if (dataset && SUCCEEDED(dataset->putref_WorkspaceName(workspace)) && SUCCEEDED(dataset->put_Name(BString(name))))
        if (const auto opener = query<IName>(dataset)) opener->Open(&object);
    return object;
}

}

// How much is tested depends on the arguments: without workspace, the reader only says whether it
// accepts the path; with it, the file must open as a workspace, and with dataset, the raster must
// open, too. After false, the outputs may still hold objects, which the caller has to discard.
bool IsNITFDataset(const wchar_t* path, IWorkspace** workspace, IRasterDataset** dataset) {
    IWorkspaceFactory* const factory = nitfFactory();
    const BString text(path);
    VARIANT_BOOL accepts = VARIANT_FALSE;
    if (!factory || factory->IsWorkspace(text, &accepts) != S_OK || !accepts) return false;
    if (!workspace) return true;
    if (factory->OpenFromFile(text, 0, workspace) != S_OK || !*workspace) return false;
    if (!dataset) return true;
    const auto rasters = query<IRasterWorkspace>(*workspace);
    return rasters && rasters->OpenRasterDataset(text, dataset) == S_OK;
}

HRESULT CreateRasterWorkspace(const wchar_t* path, IWorkspace** workspace) {
    if (!workspace) return E_POINTER;
    const auto factory = createObject<IWorkspaceFactory>(CLSID_RasterWorkspaceFactory);
    if (!factory) return E_FAIL;
    // A URL has no folder on disk, so that of a temporary name is used. The URL test comes first
    // because it also covers subdatasets of URLs, whose extracted file is no local path either.
    const String file = IsDatasetURL(path) ? GetTempName(L"x", L"") : IsSubDataset(path) ? ExtractFileName(path) : String(path);
    return factory->OpenFromFile(BString(FileSystemPath(file).GetPath(true)), 0, workspace);
}

namespace RasterUtil {

HRESULT OpenRasterWorkspace(const wchar_t* path, IWorkspace** workspace) {
    RETURN_IF_FAILED(answer(nullptr, workspace));
    if (!path) return E_INVALIDARG;
    // Known database paths are settled first, so "in_memory" somewhere in such a path has no
    // effect.
    if (const auto* database = workspaces::findKindOfPath(path)) return openWith(database->factory, path, workspace);
    const String text(path);
    // A path that exists is never taken for a memory workspace. Otherwise "in_memory" may stand
    // anywhere in the text, in upper or lower case, but "memory" only at its start.
    if (!FileExists(path)) {
        if (text.FindNoCase(L"in_memory") >= 0) return openWith(CLSID_InMemoryWorkspaceFactory, L"GPInMemoryWorkspace", workspace);
        if (text.Left(6) == L"memory") return openWith(CLSID_MemoryWorkspaceFactory, L"GPTrelMemoryWorkspace", workspace);
    }
    return openWith(CLSID_RasterWorkspaceFactory, path, workspace);
}

HRESULT OpenRasterDataset(const wchar_t* path, IRasterDataset** dataset) {
    if (!path || !*path) return ChainError(E_INVALIDARG, IRasterDataset::iid, L"OpenRasterDataset", L"The path is empty.", nullptr);
    RETURN_IF_FAILED(answer(nullptr, dataset));
    const bool isPart = IsSubDataset(path);
    const String file = isPart ? ExtractFileName(path) : String(path);
    ComPtr<IRasterDataset> newDataset;
    ComPtr<IWorkspace> workspace;
    // This text begins with "<", so IsDatasetURL would accept it as well; the test must therefore
    // come before the branch for URLs.
    if (IsMRFString(path)) {
        newDataset = createObject<IRasterDataset>(CLSID_GdalRasterDataset);
        if (!newDataset || FAILED(newDataset->OpenFromFile(BString(path)))) return E_FAIL;
    } else if (!IsNITFDataset(file, &workspace, &newDataset)) {
        // IsNITFDataset may have stored a dataset before it returned false.
        newDataset.reset();
        // Both functions need the full name to find a part inside a file. Only openFromWorkspace
        // needs the file, too, to get the folder.
        RETURN_IF_FAILED(IsDatasetURL(file) ? openAddress(path, newDataset)
                                            : openFromWorkspace(file, isPart ? String(path) : String(), newDataset));
    }
    return newDataset ? newDataset.copyTo(dataset) : E_FAIL;
}

HRESULT GetDatasetName(norvDatasetType type, const wchar_t* path, IName** name) {
    if (!name) return E_POINTER;
    if (type == norvDatasetTypeMosaic) return ConstructMosaicDatasetName(path, name);
    if (type != norvDatasetTypeRaster) return E_INVALIDARG;
    // The option has to be set before the dataset is opened below. It is set for every URL, netCDF
    // or not, and a missing configuration object does not end the call.
    if (IsDatasetURL(path))
        if (const auto gdal = createObject<IGdalConfiguration>(CLSID_GdalConfiguration))
            gdal->SetOption(L"GDAL_NETCDF_OPEN_HTTP_URLS"_bstr, L"YES"_bstr);
    ComPtr<IRasterDataset> dataset;
    RETURN_IF_FAILED(OpenRasterDataset(path, &dataset));
    const auto dataset2 = query<IDataset>(dataset);
    return dataset2 ? dataset2->get_FullName(name) : E_FAIL;
}

// An object that is not a dataset name gives an empty text and S_OK. A URL stays as it is, since
// it is complete without a folder; other names, even empty ones, are appended to the workspace's
// path if there is one.
HRESULT GetCompleteName(IName* name, BSTR* text) {
    if (!text) return E_POINTER;
    String completeName(L"");
    if (const auto dataset = query<IDatasetName>(name)) {
        BString datasetName, folder;
        dataset->get_Name(&datasetName);
        completeName = String(datasetName);
        ComPtr<IWorkspaceName> workspace;
        if ((completeName.IsEmpty() || !IsDatasetURL(completeName)) && SUCCEEDED(dataset->get_WorkspaceName(&workspace)) && workspace
            && SUCCEEDED(workspace->get_PathName(&folder)) && !folder.IsEmpty())
            completeName = AppendFile(folder, completeName);
    }
    *text = completeName.ToBSTR();
    return S_OK;
}

String ExtractDatasetName(BString format, BString path) {
    const String file = IsSubDataset(path) ? ExtractFileName(path) : String(path);
    // the file describes the content of its folder
    const bool isFolderFormat = CompareNoCase(format, L"DIMAP") == 0 || CompareNoCase(format, L"RS2") == 0;
    // For "RS2" and "/s/product.xml" the result is "/s". If the path is already the folder, IsFile
    // is false, and the folder itself is returned instead of its parent.
    return isFolderFormat && FileSystemPath(file).IsFile() ? FileSystemPath(file).GetPath(false) : file;
}

HRESULT OpenTable(const wchar_t* path, ITable** table) {
    if (!path || !*path) return E_INVALIDARG;
    RETURN_IF_FAILED(answer(nullptr, table));
    const FileSystemPath input(path);
    const String extension = input.GetExtension();
    const auto is = [&](const wchar_t* candidate) { return extension.CompareNoCase(candidate) == 0; };
    const bool isText = is(L".csv") || is(L".txt");
    if (isText || is(L".shp") || is(L".dbf")) {
        String folder = FileSystemPath(GetAbsolutePath(path, nullptr)).GetPath(true);
        // The table is read from a local copy. Its file name below still comes from the original
        // path, so this relies on the copy having the same name; only the folder changes. Text
        // files have no other parts to fetch.
        if (IsCloudStorage(path)) {
            BString localPath;
            RETURN_IF_FAILED(DownloadCloudFileToTemp(path, &localPath));
            if (!isText) RETURN_IF_FAILED(fetchOtherParts(path, localPath));
            folder = FileSystemPath(static_cast<const wchar_t*>(localPath)).GetPath(true);
        }
        return openFileTable(isText ? CLSID_TextFileWorkspaceFactory : CLSID_ShapefileWorkspaceFactory, folder, input.GetFile(), table);
    }
    ComPtr<IWorkspaceName> workspace;
    const String folder = input.GetPath(false);
    RETURN_IF_FAILED(ConstructWorkspaceName(folder.IsEmpty() ? String(L".") : folder, &workspace));
    const String name = input.GetBaseName();
    // The whole last part is tried first, because the name of a table may contain a dot: of
    // "scenes.jov/north.places" the second attempt would keep only "north".
    ComPtr<ITable> result = query<ITable>(openByName(CLSID_TableName, workspace.get(), input.GetFile()));
    if (!result) result = query<ITable>(openByName(CLSID_TableName, workspace.get(), name));
    // A mosaic dataset is not a table itself; its catalog is returned in its place.
    if (!result)
        if (const auto mosaic = query<IMosaicDataset>(openByName(CLSID_MosaicDatasetName, workspace.get(), name))) {
            ComPtr<IUnknown> catalog;
            mosaic->get_Catalog(&catalog);
            result = query<ITable>(catalog);
        }
    if (result) return result.copyTo(table);
    // Nothing was found. The database is opened only to choose the message that explains why.
    ComPtr<IUnknown> database;
    const auto databaseName = query<IName>(workspace);
    const bool isOpen = databaseName && SUCCEEDED(databaseName->Open(&database));
    return ChainError(E_FAIL, ITable::iid, L"OpenTable",
                      !isOpen          ? L"The table's database cannot be opened"
                      : input.Exists() ? L"Tables are .csv, .txt, .shp and .dbf files, or stored in a geodatabase, as in data.gpkg/Roads"
                                       : L"There is no such table",
                      path);
}

bool IsReadOnly(ComPtr<IDataset> dataset) {
    ComPtr<IName> name;
    return dataset && SUCCEEDED(dataset->get_FullName(&name)) && IsReadOnly(name);
}

// True requires that every step succeeds: a dataset that does not reveal its rights or its
// workspace counts as writable. One missing right is enough: in a remote database, a mask of 7
// gives true and 15 gives false.
bool IsReadOnly(ComPtr<IName> name) {
    constexpr int32_t allRights = 15;
    const auto dataset = query<IDatasetName>(name);
    const auto rights = query<IDatasetNamePermission>(name);
    ComPtr<IWorkspaceName> workspace;
    norvWorkspaceType type{};
    int32_t mask = allRights;
    return dataset && rights && SUCCEEDED(rights->get_Permission(&mask)) && SUCCEEDED(dataset->get_WorkspaceName(&workspace)) && workspace
           && SUCCEEDED(workspace->get_Type(&type)) && type == norvWorkspaceRemoteDatabase && mask != allRights;
}

// The type is opened through a name object, which must have its name before Open is called. If the
// opened object is no raster type, the result is E_FAIL.
HRESULT CreateRasterType(const wchar_t* name, IRasterType** type) {
    RETURN_IF_FAILED(answer(nullptr, type));
    const auto typeName = createObject<IRasterTypeName>(CLSID_RasterTypeName);
    const auto opener = query<IName>(typeName);
    if (!opener) return E_UNEXPECTED;
    ComPtr<IUnknown> object;
    RETURN_IF_FAILED(typeName->put_Name(BString(name)));
    RETURN_IF_FAILED(opener->Open(&object));
    const auto found = query<IRasterType>(object);
    return found ? found.copyTo(type) : E_FAIL;
}

}

}
