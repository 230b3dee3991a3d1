/*
 * Converts between paths and the name objects of workspaces and mosaic datasets, answers questions
 * about opened datasets, and saves raster products to files. OpenMosaicDataset builds on
 * ConstructMosaicDatasetName, which builds on ConstructWorkspaceName, where factoryOf selects the
 * workspace factory from the path. SaveProductAsWVFX writes through saveProduct to a temporary
 * file and then renames it. Several functions answer with S_FALSE, which passes SUCCEEDED, so
 * callers must compare with S_OK.
 */
#include "util/DatasetNames.h"
#include "os/filePermissions.h"
#include "paths/PathStrings.h"
#include "util/RasterTypes.h"

inline namespace tessarin {

namespace {

// A path that matches no known kind of workspace, such as a plain folder, gets the raster
// workspace factory.
const wchar_t* factoryOf(const wchar_t* path) {
    const workspaces::WorkspaceKind* database = workspaces::findKindOfPath(path);
    return database ? database->progId : L"norvDataSourcesRaster.RasterWorkspaceFactory";
}

// The product writes itself to an object stream on top of a file stream. Missing interfaces are
// detected before the file is opened. Both streams are local and thus released before
// SaveProductAsWVFX renames the file.
HRESULT saveProduct(IFunctionRasterDataset* product, const wchar_t* path) {
    const auto file = createObject<IFileStream>(CLSID_FileStream);
    const auto stream = createObject<IObjectStream>(CLSID_ObjectStream);
    const auto persistent = query<IPersistStream>(product);
    if (!file || !stream) return E_FAIL;
    if (!persistent) return E_NOINTERFACE;
    RETURN_IF_FAILED(file->Open(BString(path), 2));
    RETURN_IF_FAILED(stream->putref_Stream(query<IStream>(file).get()));
    return persistent->Save(stream.get(), 1);
}

}

HRESULT ConvertCacheLocationToPath(IName* location, String& path) {
    // Cleared first, so a rejected location leaves an empty path and not the caller's old text.
    path = L"";
    const auto workspace = query<IWorkspaceName>(location);
    norvWorkspaceType type = norvWorkspaceType(-1);
    BString name;
    if (!workspace || FAILED(workspace->get_Type(&type)) || type != norvWorkspaceFolder || FAILED(workspace->get_PathName(&name)))
        return E_INVALIDARG;
    path = String(name);
    return S_OK;
}

// The path goes into the name as it is; nothing but an empty one is rejected here.
HRESULT ConvertCachePathToLocation(String path, IName** location) {
    RETURN_IF_FAILED(answer(nullptr, location));
    if (path.IsEmpty()) return E_INVALIDARG;
    ComPtr<IWorkspaceName> workspace;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_WorkspaceName, workspace));
    RETURN_IF_FAILED(workspace->put_WorkspaceFactoryProgID(L"norvDataSourcesRaster.RasterWorkspaceFactory"_bstr));
    RETURN_IF_FAILED(workspace->put_PathName(BString(path)));
    return query<IName>(workspace).copyTo(location);
}

HRESULT ConstructWorkspaceName(const wchar_t* path, IWorkspaceName** name) {
    if (!path || !*path) return E_INVALIDARG;
    if (!name) return E_POINTER;
    ComPtr<IWorkspaceName> workspace;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_WorkspaceName, workspace));
    RETURN_IF_FAILED(workspace->put_PathName(BString(path)));
    RETURN_IF_FAILED(workspace->put_BrowseName(BString(FileSystemPath(path).GetFile())));
    RETURN_IF_FAILED(workspace->put_WorkspaceFactoryProgID(BString(factoryOf(path))));
    return workspace.copyTo(name);
}

HRESULT ConstructMosaicDatasetName(const wchar_t* path, IName** name) {
    if (!name) return E_POINTER;
    String folder, file;
    SplitPath(path, folder, file);
    ComPtr<IWorkspaceName> workspace;
    // An empty folder part is rejected by ConstructWorkspaceName with E_INVALIDARG.
    RETURN_IF_FAILED(ConstructWorkspaceName(folder, &workspace));
    const auto mosaic = createObject<IDatasetName>(CLSID_MosaicDatasetName);
    if (!mosaic) return E_FAIL;
    RETURN_IF_FAILED(mosaic->putref_WorkspaceName(workspace.get()));
    RETURN_IF_FAILED(mosaic->put_Name(BString(file)));
    return query<IName>(mosaic).copyTo(name);
}

HRESULT OpenMosaicDataset(const wchar_t* path, IMosaicDataset** mosaic) {
    if (!mosaic) return E_POINTER;
    ComPtr<IName> name;
    ComPtr<IUnknown> object;
    RETURN_IF_FAILED(ConstructMosaicDatasetName(path, &name));
    if (!name) return E_FAIL;
    RETURN_IF_FAILED(name->Open(&object));
    // The name may open successfully and still yield an object of another kind, which gives
    // E_FAIL.
    const auto found = query<IMosaicDataset>(object);
    return found ? found.copyTo(mosaic) : E_FAIL;
}

// Compares the class ID of the workspace's own factory with the given one. A null argument or a
// failing step counts as different.
bool IsSameWorkspaceType(IWorkspace* workspace, IUID* factoryClass) {
    ComPtr<IWorkspaceFactory> factory;
    ComPtr<IUID> identifier;
    VARIANT_BOOL equal = VARIANT_FALSE;
    return workspace && factoryClass && SUCCEEDED(workspace->get_WorkspaceFactory(&factory)) && factory
           && SUCCEEDED(factory->get_ClassID(&identifier)) && identifier && SUCCEEDED(identifier->Compare(factoryClass, &equal)) && equal;
}

HRESULT UserIsOwner(IDataset* dataset) {
    norvDatasetType type = norvDatasetTypeUnknown;
    if (!dataset || FAILED(dataset->get_Type(&type)) || type == norvDatasetTypeUnknown) return S_FALSE;
    ComPtr<IDataset> ownedDataset = dataset;
    // For a mosaic dataset, the owner of its catalog decides. If the catalog cannot be obtained,
    // ownedDataset is null and the answer is S_FALSE.
    if (type == norvDatasetTypeMosaic) {
        ComPtr<IUnknown> catalog;
        if (const auto mosaic = query<IMosaicDataset>(dataset)) mosaic->get_Catalog(&catalog);
        ownedDataset = query<IDataset>(catalog);
    }
    ComPtr<IName> name;
    if (!ownedDataset || FAILED(ownedDataset->get_FullName(&name)) || !name) return S_FALSE;
    const bool isOwner = FdaCoreUtil::UserIsOwner(query<IDatasetName>(name).get());
    // Clears the thread's COM error object, so that an error left by the check is not taken for
    // that of a later call.
    SetErrorInfo(0, nullptr);
    return isOwner ? S_OK : S_FALSE;
}

bool IsMosaicDatasetFromAnOlderVersion(IMosaicDataset* mosaic) {
    // Starts as true: a mosaic dataset whose version cannot be determined counts as older.
    VARIANT_BOOL isOlder = VARIANT_TRUE;
    const auto version = query<IMosaicVersion>(mosaic);
    return !version || FAILED(version->get_IsOlderVersion(&isOlder)) || isOlder == VARIANT_TRUE;
}

HRESULT GetSensorMetFileWorkspaceName(IFunctionRasterDataset* product, IName** workspaceName) {
    if (!product) return E_INVALIDARG;
    RETURN_IF_FAILED(answer(nullptr, workspaceName));
    ComPtr<IPropertySet> properties;
    String path;
    if (FAILED(product->get_Properties(&properties)) || !textProperty(properties.get(), L"CatalogPath", path)) return S_FALSE;
    if (!FileSystemPath(path).IsFile()) {  // "scene/metadata.txt/Multispectral"
        // The later of the two separators is used, as a path may mix them. One level is removed:
        // the example above becomes "scene/metadata.txt".
        const int32_t cut = std::max(path.ReverseFind(L'\\'), path.ReverseFind(L'/'));
        if (cut < 0) return S_FALSE;
        path = path.Left(cut);
    }
    const auto factory = createObject<IWorkspaceFactory>(CLSID_RasterWorkspaceFactory);
    ComPtr<IWorkspace> workspace;
    // Unlike the Construct functions, this opens the workspace and asks it for its name, so a
    // folder that cannot be opened gives S_FALSE.
    if (!factory || FAILED(factory->OpenFromFile(BString(FileSystemPath(path).GetPath(false)), 0, &workspace))) return S_FALSE;
    const auto dataset = query<IDataset>(workspace);
    return dataset && SUCCEEDED(dataset->get_FullName(workspaceName)) && *workspaceName ? S_OK : S_FALSE;
}

HRESULT SaveProductAsWVFX(IFunctionRasterDataset* product, const wchar_t* folder) {
    const auto dataset = query<IDataset>(product);
    if (!dataset) return E_INVALIDARG;
    BString browseName;
    RETURN_IF_FAILED(dataset->get_BrowseName(&browseName));
    const String name(browseName);
    if (name.IsEmpty() || name == L"." || name == L".." || name.Find(L'/') >= 0 || name.Find(L'\\') >= 0 || name.Find(L':') >= 0)
        return E_INVALIDARG;  // must be the name of a file in the folder
    FileSystemPath path(AppendFile(folder, name));
    path.SetExtension(L"wvfx");
    // The temporary file is in the target folder, so the rename stays on one volume, and an
    // existing file is not replaced until the new one is completely written.
    const String tempPath = GenerateFileName(folder, L"new_", L".tmp");
    HRESULT status = saveProduct(product, tempPath);
    // A failed rename is reported as STG_E_ACCESSDENIED, whatever its cause.
    if (SUCCEEDED(status) && !RenameOver(ExactHostPath(tempPath), ExactHostPath(path))) status = STG_E_ACCESSDENIED;
    if (FAILED(status)) DeleteFileW(tempPath);
    // Other success codes from saving are reduced to S_OK.
    return FAILED(status) ? status : S_OK;
}

}
