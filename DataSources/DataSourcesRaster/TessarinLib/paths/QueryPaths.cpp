/*
 * Walks a graph of raster objects and collects the paths of the datasets it refers to.
 * PathQuery::visit enters an object, and list decides by its interfaces whether to go on to the
 * objects it contains or to add a path, so the recursion runs through these two. The flags apply
 * to the whole walk: they ask for names and caches, for folders instead of paths, and for missing
 * datasets only. Separately, GetNewPath assigns old paths to places below an output folder and
 * records them, so that paths with the same key get the same place.
 */
#include "paths/QueryPaths.h"
#include "paths/CloudFiles.h"
#include "paths/FileAdapter.h"
#include "paths/ObjectGraph.h"
#include "paths/Opening.h"
#include "paths/PathGrammar.h"
#include "paths/PathStrings.h"
#include "util/DatasetNames.h"

inline namespace tessarin {

namespace {

class PathQuery {
public:
    PathQuery(IStringArray* paths, int32_t flags) : paths(paths), flags(flags) {}

    // Every nested object comes back through here, so that visitedObjects covers the whole walk.
    // Null is rejected; visitIf is for objects that may be absent.
    HRESULT visit(IUnknown* object) { return object ? visitedObjects.enter(object, [&] { return list(object); }) : E_INVALIDARG; }

private:
    // The order of the tests matters, because an object can support several of these interfaces
    // and the first match ends the method. A function raster must be followed to its arguments
    // before it is taken for an ordinary dataset.
    HRESULT list(IUnknown* object) {
        if (const auto value = valueOf(query<IRasterFunctionVariable>(object).get())) return visit(value.get());
        // Does not end the method: the object's own list comes in addition to what the walk finds.
        if (wants(norvQueryNames)) addOwnList(object);
        if (visitComputed(query<IFunctionRasterDataset>(object)) || visitComputed(query<IFunctionRasterDatasetName>(object))) return S_OK;
        if (const auto functionTemplate = query<IFunctionTemplate>(object)) {
            ComPtr<IUnknown> arguments;
            ComPtr<IRasterFunction> function;
            functionTemplate->get_Arguments(&arguments);
            functionTemplate->get_Function(&function);
            visitIf(arguments);
            visitIf(function);
            return S_OK;
        }
        if (const auto dataset = query<IDataset>(object)) {
            ComPtr<IName> name;
            dataset->get_FullName(&name);
            // A dataset is handled through its name, so that open datasets and mere names end in
            // the same code.
            return name ? visit(name.get()) : S_OK;
        }
        if (const auto array = query<IArray>(object)) {
            // The results of the elements are dropped, so one that fails does not end the walk.
            eachElement(array.get(), [this](int32_t, IUnknown* element) { visit(element); });
            return S_OK;
        }
        if (const auto arguments = query<IRasterFunctionArguments>(object)) return visitArguments(arguments.get());
        if (const auto properties = query<IPropertySet>(object))
            return eachObjectProperty(properties.get(), [this](const BString&, IUnknown* value) { visit(value); });
        if (const auto members = membersOf(object)) {
            eachElement(members.get(), [this](int32_t, IUnknown* member) {
                ComPtr<IName> name;
                if (const auto item = query<IRasterSourceItem>(member)) item->get_DatasetName(&name);
                visitIf(name);
            });
            return S_OK;
        }
        if (const auto dataset = datasetOfRaster(object)) return visit(dataset.get());
        // addName is the second choice. It is also tried if addFileObject finds a file but does
        // not add it, for instance because it belongs to a sub-dataset.
        return wants(norvQueryNames) && !addFileObject(object) ? addName(object) : S_OK;
    }

    template <class T> bool visitComputed(const ComPtr<T>& datasetOrName) {  // false for names that only refer to a file
        ComPtr<IUnknown> arguments;
        ComPtr<IRasterFunction> function;
        if (!datasetOrName) return false;
        datasetOrName->get_Arguments(&arguments);
        datasetOrName->get_Function(&function);
        visitIf(arguments);
        visitIf(query<IFunctionTemplate>(function));
        // The arguments are visited even without a function. The result tells list whether to stop
        // or to go on and treat the object as a file.
        return bool(function);
    }

    bool wants(int32_t flag) const { return flags & flag; }
    template <class T> void visitIf(const ComPtr<T>& object) { if (object) visit(object.get()); }
    HRESULT add(const String& path) { return paths->Add(BString(path)); }
    // Leaves out existing datasets if only missing ones are requested.
    bool isHidden(const String& path, const String& folder, IUnknown* name) {
        // The file test comes first, because opening a dataset can take long.
        return wants(norvQueryMissing) && (isFile(path) || opens(path, folder, name));
    }

    static bool isFile(const String& path) {  // or is inside a file
        if (outerFile(path).IsEmpty()) return RasterUtil::FileExistsHelper(path);
        RasterUtil::FileAdapter file(IsSubDataset(path) ? ExtractFileName(path) : path);
        return file.Open(1, 1);
    }
    // Data in a geodatabase or in memory is not a file, nor is a raster that is a folder. Without a name, the path itself is opened.
    bool opens(const String& path, const String& folder, IUnknown* name) {
        const auto datasetName = query<IName>(name);
        const auto opener = datasetName ? nullptr : createObject<IDatasetOpener>(CLSID_DatasetOpener);
        const auto settings = createObject<IGdalConfiguration>(CLSID_GdalConfigurationScope);
        ComPtr<IUnknown> object;
        // A geodatabase that cannot be opened settles the matter here, without an attempt to open
        // the dataset in it. For other folders keepOpen is not called.
        if (lacksArchive(path) || (workspaces::findKindOfPath(folder) && !keepOpen(folder))) return false;
        for (const BSTR limit : {L"GDAL_HTTP_CONNECTTIMEOUT"_bstr, L"GDAL_HTTP_LOW_SPEED_TIME"_bstr})
            if (settings) settings->SetOption(limit, L"10"_bstr);  // seconds; otherwise each image on a dead server would take minutes
        if (datasetName) datasetName->Open(&object);
        else if (opener) opener->OpenObject(BString(path), &object);
        return bool(object);
    }
    // Whether the archive that contains the dataset is missing: an open raster continues without it, and opening the raster again would
    // succeed. Remote archives are not checked.
    static bool lacksArchive(const String& path) {
        const String archive = IsSubDataset(path) ? String() : outerFile(path);
        return !archive.IsEmpty() && !PathIsRelativeW(archive) && !IsDatasetURL(archive) && !FileExists(archive);
    }
    // Opening a geodatabase takes long, and the next datasets are often in the same one.
    bool keepOpen(const String& geodatabase) {
        ComPtr<IWorkspace> workspace;
        if (!FileExists(geodatabase)) return false;  // opening would create a ".gpkg"
        if (FAILED(RasterUtil::OpenRasterWorkspace(geodatabase, &workspace))) return false;
        // Lets the workspace stay open beyond this method, whose own reference ends on return.
        if (geodatabases) geodatabases->Add(Variant(geodatabase), workspace.get());
        return true;
    }
    static String folderOf(const String& path) {
        String folder, name;
        SplitPath(path, folder, name);
        return folder;
    }
    static String parentOf(const String& path) {  // keeps a root
        const String folder = FileSystemPath(path).GetPath(false);
        return folder.IsEmpty() ? folderOf(path) : folder;
    }

    void addOwnList(IUnknown* object) {
        const auto pathSupport = query<ISelfRewritingPaths>(object);
        const auto options = pathSupport ? createObject<IPathQueryOptions>(CLSID_PathQueryOptions) : nullptr;
        if (!options) return;
        // The object itself receives these filters, so its paths are added below without isHidden.
        options->put_MissingOnly(wants(norvQueryMissing) ? VARIANT_TRUE : VARIANT_FALSE);
        options->put_FoldersOnly(wants(norvQueryFolders) ? VARIANT_TRUE : VARIANT_FALSE);
        ComPtr<IStringArray> list;
        int32_t count = 0;
        if (SUCCEEDED(pathSupport->ListPaths(options.get(), &list)) && list) list->get_Count(&count);
        for (int32_t i = 0; i < count; ++i) {
            BString path;
            if (SUCCEEDED(list->get_Element(i, &path))) paths->Add(path);
        }
    }

    HRESULT visitArguments(IRasterFunctionArguments* arguments) {
        String skippedName;
        if (const auto rasterArguments = query<IRastersFunctionArguments>(arguments)) {
            ComPtr<IUnknown> rasters;
            rasterArguments->get_Rasters(&rasters);
            if (rasters) {
                visit(rasters.get());
                skippedName = L"Rasters";
            }
        }
        if (const auto pathArguments = query<IPathFunctionArguments>(arguments)) {
            Variant path;
            // A path counts as existing if the file system knows it, as a file or as a folder, or
            // if it can be opened as a dataset. The cheaper test comes first.
            if (SUCCEEDED(pathArguments->get_Path(&path)) && path.IsText()
                && !(wants(norvQueryMissing)
                     && (GetFileAttributesW(path.Text()) != INVALID_FILE_ATTRIBUTES || opens(path.Text(), parentOf(path.Text()), nullptr))))
                add(wants(norvQueryFolders) ? parentOf(path.Text()) : path.Text());
        }
        if (const auto cache = wants(norvQueryCaches) ? query<ICachedFunctionArguments>(arguments) : nullptr) {
            ComPtr<IName> location;
            String path;
            if (SUCCEEDED(cache->get_CacheLocation(&location)) && location) {
                // Set even if no path is added, since the location must not be visited again as an
                // ordinary argument.
                skippedName = L"CacheLocation";
                if (SUCCEEDED(ConvertCacheLocationToPath(location.get(), path)) && !(wants(norvQueryMissing) && FileExists(path)))
                    add(path);
            }
        }
        eachObjectArgument(arguments, [&](const BString& name, IUnknown* value) {
            if (skippedName.IsEmpty() || skippedName.CompareNoCase(name) != 0) visit(value);
        });
        return S_OK;
    }

    bool addFileObject(IUnknown* object) {
        const auto file = query<IFileObject>(object);
        const auto kind = query<IFileObjectKind>(object);
        VARIANT_BOOL hasNone = VARIANT_TRUE;
        BString path;
        if (!file || !kind || FAILED(kind->get_HasNoFile(&hasNone)) || hasNone || FAILED(file->get_Path(&path)) || path.IsEmpty()
            || IsSubDataset(path) || isHidden(String(path), folderOf(String(path)), object))
            return false;
        add(wants(norvQueryFolders) ? folderOf(String(path)) : String(path));
        return true;
    }

    HRESULT addName(IUnknown* object) {
        const auto dataset = query<IDatasetName>(object);
        // The object may itself be the name of a workspace. Without a dataset name the path is
        // then the folder.
        ComPtr<IWorkspaceName> workspace = query<IWorkspaceName>(object);
        if (!workspace && dataset) dataset->get_WorkspaceName(&workspace);
        if (!workspace) return S_OK;
        BString folderText, name;
        workspace->get_PathName(&folderText);
        if (dataset) dataset->get_Name(&name);
        String folder(folderText), path = name.IsEmpty() ? folder : AppendFile(folder, name);
        // Such names are complete in themselves and must not be appended to the folder.
        if (!name.IsEmpty() && (RasterUtil::IsMRFString(name) || IsSubDataset(name) || IsDatasetURL(name))) path = String(name);
        else if (folder.IsEmpty()) path = String(name), folder = folderOf(path);  // an open raster whose file has been deleted
        if (RasterUtil::IsMRFString(name))
            if (const String cache = ExtractCachePathFromMRF(name); !cache.IsEmpty()) {
                folder = folderOf(cache);
                // With object set to null, opens tests the cache path itself instead of opening
                // the image by its name.
                if (wants(norvQueryMissing)) path = cache, object = nullptr;  // the image can be opened without its cache
            }
        // For data inside another file, the folder is the one that contains the outer file.
        if (const String file = outerFile(path); !file.IsEmpty()) folder = folderOf(file);
        // Existence is judged by the path of the dataset, even if its folder is what gets added.
        return isHidden(path, folder, object) ? S_OK : add(wants(norvQueryFolders) ? folder : path);
    }

    // Not owned, and only appended to, so what the array already holds stays.
    IStringArray* paths;
    int32_t flags;
    VisitedObjects visitedObjects;
    const ComPtr<IDataSourceCache> geodatabases = createObject<IDataSourceCache>(CLSID_DataSourceCache);  // the most recent ones
};

}

HRESULT QueryDatasetPaths(IUnknown* object, IStringArray* paths, int32_t flags) {
    if (!object || !paths) return E_INVALIDARG;
    return PathQuery(paths, flags).visit(object);
}

namespace RasterUtil {

// For an ordinary file these are its last three folders at most: "/a/b/c/d/e.tif" collects "d",
// then "c/d", then "b/c/d". The file name is not part of the result, whereas an item without
// extension in an ".mdb" adds its own name to that of the database.
String GetLastFolders(FileSystemPath path) {
    const String extension = path.GetExtension();
    if (extension == L".jov" || extension == L".quv") return path.GetBaseName();
    FileSystemPath folder(path.GetPath(false));
    if (extension.IsEmpty() && folder.GetExtension() == L".mdb") return AppendFile(folder.GetBaseName(), path.GetBaseName());
    String folders;
    for (int i = 0; i < 3 && !folder.GetFile().IsEmpty(); ++i) {
        folders = folders.IsEmpty() ? folder.GetFile() : folder.GetFile() + (path.Text().Find(L'/') >= 0 ? L"/" : L"\\") + folders;
        folder = FileSystemPath(folder.GetPath(false));
    }
    return folders;
}

void GetNewPath(const wchar_t* outputFolder, const wchar_t* path, BSTR* newPath) {
    if (!newPath) return;
    *newPath = nullptr;
    const FileSystemPath oldPath(path);
    const String folder = oldPath.GetPath(false);
    const bool isInDatabase = oldPath.GetExtension().IsEmpty() && FileSystemPath(folder).GetExtension().CompareNoCase(L".mdb") == 0;
    // Files of one folder share a key and thus one new place. An item in an ".mdb" gets a key of
    // its own, because its folder is the database.
    const BString key(isInDatabase ? oldPath.Text() : folder);
    const auto map = createObject<IPathMap>(CLSID_PathMap);
    // Without a map newPath stays null; a place recorded earlier for the key is used again.
    if (!map || map->GetNewPath(key, newPath) == S_OK) return;
    BString base;
    // A new base is generated only if the map has none for this key.
    if (map->GetBaseFolder(key, &base) != S_OK) base = BString(GenerateFileName(outputFolder, L"sk", L""));
    FileSystemPath target(static_cast<const wchar_t*>(base));
    target.AppendFile(GetLastFolders(oldPath));
    *newPath = target.Text().ToBSTR();
    // Has to come last, since the map is to give the finished target to the next path with this
    // key.
    map->Record(key, *newPath, base);
}

}

}
