/*
 * Implements the workspace of a geodatabase stored in one file, either alone or inside a folder,
 * together with the raster datasets kept in its tables. A process-wide registry maps each
 * canonical file path to its open workspace, so opening the same file again returns the same
 * object. Reference counting and the registry share one mutex, which keeps a dying object from
 * being handed out. The file's device and inode numbers are remembered from the time of opening
 * and show later whether the path still leads to the same file. Raster changes that touch several
 * tables run inside a RasterChange that is committed at the end.
 */
#include <atomic>
#include <filesystem>
#include <map>
#include <sys/stat.h>
#include <unistd.h>
#include "com/answer.h"
#include "com/factory.h"
#include "halvex/text.h"
#include "objects/table/GeodatabaseTables.h"
#include "objects/table/rasterTables.h"
#include "objects/workspace/RasterCreation.h"
#include "objects/workspace/RasterSaving.h"
#include "objects/workspace/Workspaces.h"
#include "os/files.h"

inline namespace tessarin {

namespace workspaces {
namespace {

using tables::GeodatabaseTables;

class GeodatabaseWorkspace;
// The map holds plain pointers without a reference, so each workspace must remove its entry before
// it is destroyed. The mutex has to be recursive: when openGeodatabase returns a known workspace,
// its temporary ComPtr calls Release on the same thread while the mutex is held.
struct OpenGeodatabases {
    std::recursive_mutex mutex;
    std::map<std::string, GeodatabaseWorkspace*> byFile;
};
OpenGeodatabases& openGeodatabases() {
    // Never deleted, so that a workspace released during process exit still finds a valid mutex
    // and map.
    static auto* instance = new OpenGeodatabases;
    return *instance;
}

class NativeRaster final : public ComObject<NativeRaster, INativeType> {
public:
    HRESULT get_DatasetType(norvDatasetType* type) override { return answer(norvDatasetTypeRaster, type); }
    HRESULT get_Name(BSTR* name) override { return answer(L"ZIREZ", name); }
};

// Follows links and returns a pair of zeros if the file cannot be examined. Two missing files
// therefore compare equal, but a missing file differs from any that was found.
std::pair<dev_t, ino_t> identityOf(const std::string& file) {
    struct stat info;
    return stat(file.c_str(), &info) == 0 ? std::pair(info.st_dev, info.st_ino) : std::pair<dev_t, ino_t>();
}

class GeodatabaseWorkspace final
    : public ComObject<GeodatabaseWorkspace, TransactionalWorkspace, IExtendedRasterWorkspace, IGeodatabaseRasterWorkspace, INameExistence,
                       ISpatialReferenceStore, INativeTypeSource, IDatasetDeletion> {
public:
    GeodatabaseWorkspace(const String& path, const GUID& factory, std::shared_ptr<GeodatabaseTables> content, std::string file)
        : ComObject(path, factory, std::move(content)), file(std::move(file)) {}

    // Counted here, so that opening the geodatabase again never returns an object that is being destroyed.
    uint32_t AddRef() override { return ++references; }
    uint32_t Release() override {
        {
            // The count drops under the registry mutex, and openGeodatabase adds its reference
            // under the same mutex. A workspace found in the map thus has at least one reference
            // left.
            const std::lock_guard guard(openGeodatabases().mutex);
            if (const uint32_t left = --references; left > 0) return left;
            // Cleanup code may briefly take and release a reference to this object. Starting from
            // 1, the count goes to 2 and back; from 0 it would reach 0 again and delete the object
            // twice.
            references = 1;
            unregister();
        }
        // Runs after the mutex is released, so closing the database does not block other openings.
        delete this;
        return 0;
    }

    bool isOnDisk() const { return identityOf(file) == identity; }  // false if another process has deleted or replaced it
    // The cast holds because the constructor accepts nothing but GeodatabaseTables as content.
    GeodatabaseTables& content() const { return static_cast<GeodatabaseTables&>(*database); }

    HRESULT ExecuteSQL(BSTR statement) override { return guarded([&] { return content().execute(statement); }); }
    HRESULT get_DatasetNames(norvDatasetType type, IEnumDatasetName** names) override {
        RETURN_IF_FAILED(answer(nullptr, names));
        if (type != norvDatasetTypeRaster) return E_NOTIMPL;
        return guarded([&]() -> HRESULT {
            // There is no separate list of rasters: each one is found by its "fras_ras_" table.
            // The prefix has 9 characters, so "fras_ras_dem" yields "dem".
            std::vector<String> allTables, rasters;
            RETURN_IF_FAILED(content().tableNames(allTables));
            for (const String& table : allTables)
                if (table.BeginsWithNoCase(L"fras_ras_")) rasters.push_back(table.Mid(9));
            return makeRasterNames(std::move(rasters), location, factory).copyTo(names);
        });
    }

    HRESULT CreateRasterDataset(BSTR name, BSTR format, IPoint* origin, int32_t columns, int32_t rows, double cellWidth, double cellHeight,
                                int32_t bands, rstPixelType pixelType, ISpatialReference* reference, VARIANT_BOOL permanent,
                                IRasterStorageDef* storage, BSTR, IRasterDataset** dataset) override {
        return create({name, format, origin, columns, rows, cellWidth, cellHeight, bands, pixelType, reference, permanent, storage},
                      dataset);
    }
    HRESULT CreateRasterDataset(BSTR name, int32_t bands, rstPixelType pixelType, IRasterStorageDef* storage, BSTR, IRasterDef* definition,
                                IGeometryDef*, IRasterDataset** dataset) override {
        ComPtr<ISpatialReference> reference;
        if (definition) definition->get_SpatialReference(&reference);
        // This overload receives no grid, so the raster starts without an origin and with zero
        // columns, rows and cell sizes.
        return create({name, L"ZIREZ"_bstr, nullptr, 0, 0, 0, 0, bands, pixelType, reference.get(), VARIANT_TRUE, storage}, dataset);
    }
    HRESULT SaveRasterDataset(BSTR name, IRaster* raster, IRasterStorageDef* storage, BSTR, IRasterDef* definition, IGeometryDef*,
                              IRasterDataset** dataset) override {
        RETURN_IF_FAILED(answer(nullptr, dataset));
        if (!name || !*name || !raster) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            // The new dataset stays in a local pointer until the commit has succeeded. If
            // creating, filling or committing fails, the caller gets null and not an object for an
            // unfinished raster.
            RasterChange change(this);
            RETURN_IF_FAILED(change.begin());
            ComPtr<IRasterDataset> newDataset;
            RETURN_IF_FAILED(save(name, raster, storage, definition, &newDataset));
            RETURN_IF_FAILED(change.commit());
            return newDataset.copyTo(dataset);
        });
    }
    HRESULT OpenRasterDataset(BSTR name, IRasterDataset** dataset) override {
        return openRaster(CLSID_GeodatabaseRasterDataset, this, name, dataset);
    }

    HRESULT get_NameExists(norvDatasetType type, BSTR name, VARIANT_BOOL* exists) override {
        return guarded([&] {
            // Answers false for every type but rasters, even if a table of that name exists.
            return answer(type == norvDatasetTypeRaster && name && content().hasTable(L"fras_ras_" + String(name)), exists);
        });
    }
    HRESULT Register(ISpatialReference* reference, int32_t* srid) override {
        return guarded([&] { return content().registerReference(reference, srid); });
    }
    HRESULT Get(int32_t srid, ISpatialReference** reference) override {
        return guarded([&] { return content().findReference(srid, reference); });
    }
    HRESULT get_NativeType(norvDatasetType type, BSTR, INativeType** nativeType) override {
        RETURN_IF_FAILED(answer(nullptr, nativeType));
        // S_FALSE with a null result tells the caller that this type has no native description
        // here, which is not an error.
        if (type != norvDatasetTypeRaster && type != norvDatasetTypeRasterBand) return S_FALSE;
        *nativeType = makeObject<NativeRaster>().detach();
        return S_OK;
    }

    HRESULT CanDelete(VARIANT_BOOL* can) override { return answer(!content().isReadOnly(), can); }
    HRESULT Delete() override {
        return guarded([&]() -> HRESULT {
            // Path() still leads to the original folder if the process has changed its working
            // directory since opening.
            const std::filesystem::path folder = HostPath(location.Path());
            std::error_code error;
            const bool isFolder = factory == CLSID_FileJOVWorkspaceFactory;
            // For a folder, the identity is checked before anything is removed, so a geodatabase
            // that has since taken its place is left alone.
            if (isFolder && identityOf(folder / "geodatabase.gpkg") != identity) return DATASET_E_MISSING;  // there is another one, or none
            if (isFolder && std::filesystem::is_symlink(folder, error))  // delete the link, not its target
                return std::filesystem::remove(folder, error) ? S_OK : STG_E_ACCESSDENIED;
            // The content is discarded before the folder is removed. If that fails, the folder and
            // the registry entry stay as they are.
            RETURN_IF_FAILED(content().discard());
            { const std::lock_guard guard(openGeodatabases().mutex); unregister(); }
            if (isFolder) std::filesystem::remove_all(folder, error);
            return error ? STG_E_ACCESSDENIED : S_OK;
        });
    }
    HRESULT CanDelete(IDataset* dataset, VARIANT_BOOL* can) override {
        return answer(dataset && !content().isReadOnly(), can);
    }
    HRESULT Delete(IDataset* dataset) override {
        if (!dataset) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            // Tables are tried first. S_FALSE is the only result that continues with rasters;
            // success and real errors are returned at once.
            if (const HRESULT result = deleteTable(dataset); result != S_FALSE) return result;
            ComPtr<IWorkspace> owner;
            dataset->get_Workspace(&owner);
            if (!sameObject(owner.get(), this)) return DATASET_E_MISSING;
            BString name;
            ComPtr<IName> fullName;  // null if the dataset's raster was deleted: another one may have its name now
            std::shared_ptr<tables::TableLock> lock;
            if (content().isReadOnly()) return STG_E_ACCESSDENIED;
            RETURN_IF_FAILED(dataset->get_FullName(&fullName));
            if (!query<IRasterDatasetName>(fullName)) return DATASET_E_MISSING;  // a band, or a computed raster
            RETURN_IF_FAILED(dataset->get_Name(&name));
            // The lock variable lives until the end of the lambda, so it spans both the closing of
            // the caller's object and the deletion.
            RETURN_IF_FAILED(content().lockRaster(String(name), true, lock, 1));  // before the caller's object is closed in vain
            if (auto object = query<IRasterDatasetPrivate>(dataset)) object->Close();
            return deleteRaster(name);
        });
    }
    HRESULT DeleteByName(IDatasetName* name) override {
        if (!name) return E_INVALIDARG;
        norvDatasetType type = norvDatasetTypeOther;
        BString text;
        // Must come first: the steps below use only the dataset's name, and this geodatabase may
        // hold a different dataset with the same one.
        RETURN_IF_FAILED(checkLocation(name));
        name->get_Type(&type);
        RETURN_IF_FAILED(name->get_Name(&text));
        if (query<IRasterDatasetName>(name)) return guarded([&] { return deleteRaster(text); });
        if (type != norvDatasetTypeOther) return DATASET_E_MISSING;  // a computed raster, or a mosaic
        ComPtr<ITable> table;
        RETURN_IF_FAILED(OpenTable(text, &table));
        return Delete(query<IDataset>(table).get());
    }

private:
    // A name may refer to another geodatabase. Its location is compared, and not opened: that could create a new geodatabase.
    HRESULT checkLocation(IDatasetName* name) const {
        return guarded([&] {
            const String location = locationOf(name);
            const std::string ending = FileSystemPath(location).IsDirectory() ? "/geodatabase.gpkg" : "";
            return location.IsEmpty() || identityOf(HostPath(location) + ending) == identity ? S_OK : DATASET_E_MISSING;
        });
    }
    // Call this with the registry mutex held. The pointer is compared because a newer workspace
    // may have taken over the entry after the file was replaced; its entry must survive the
    // release of the old object.
    void unregister() {
        const auto entry = openGeodatabases().byFile.find(file);
        if (entry != openGeodatabases().byFile.end() && entry->second == this) openGeodatabases().byFile.erase(entry);
    }
    HRESULT create(const NewRaster& raster, IRasterDataset** dataset) {
        RETURN_IF_FAILED(answer(nullptr, dataset));
        VARIANT_BOOL exists = VARIANT_FALSE;
        RETURN_IF_FAILED(get_NameExists(norvDatasetTypeRaster, raster.name, &exists));
        if (exists) return tables::reportFailure(DATASET_E_EXISTS, L"The raster dataset \"" + String(raster.name) + L"\" already exists.");
        return createRaster(CLSID_GeodatabaseRasterDataset, this, raster, dataset);
    }
    // Opens no RasterChange itself and relies on the one in SaveRasterDataset, since the raster is
    // created first and filled afterwards. `corner` and `reference` are locals here so that they
    // outlive the use of `grid`.
    HRESULT save(BSTR name, IRaster* raster, IRasterStorageDef* storage, IRasterDef* definition, IRasterDataset** dataset) {
        NewRaster grid{};
        ComPtr<IPoint> corner;
        ComPtr<ISpatialReference> reference;
        RETURN_IF_FAILED(gridOf(raster, definition, grid, corner, reference));
        grid.name = name;
        grid.storage = storage;
        RETURN_IF_FAILED(create(grid, dataset));
        return fillFromRaster(*dataset, raster, storage);
    }
    HRESULT deleteRaster(const wchar_t* name) {
        RasterChange change(this);
        RETURN_IF_FAILED(change.begin());
        // A raster "dem" consists of "fras_ras_dem", "fras_bnd_dem", "fras_aux_dem",
        // "fras_blk_dem" and perhaps "VAT_dem". Only the last may be missing, and its prefix is
        // the only one starting with V. Any other failure returns before the commit.
        for (const wchar_t* start : {L"fras_ras_", L"fras_bnd_", L"fras_aux_", L"fras_blk_", L"VAT_"}) {
            tables::SchemaPtr table;
            const HRESULT status = database->openTable(start + String(name), table);
            if (status == DATASET_E_MISSING && *start == L'V') continue;  // few rasters have an attribute table
            RETURN_IF_FAILED(status);
            RETURN_IF_FAILED(database->deleteTable(*table));
        }
        return change.commit();
    }

    const std::string file;
    // Initialised from `file`, so it must stay declared after it.
    const std::pair<dev_t, ino_t> identity = identityOf(file);
    std::atomic<uint32_t> references = 1;
};
}

// Returns the workspace that is already open for this file, or opens and registers a new one. A
// shared workspace keeps the path and factory of its first opening, whatever is passed later.
HRESULT openGeodatabase(const String& path, const GUID& factory, bool make, IWorkspace** workspace) {
    const bool isFolder = factory == CLSID_FileJOVWorkspaceFactory;
    std::error_code failure;
    std::string file = HostPath(path);
    if (isFolder && make) std::filesystem::create_directory(file, failure);
    if (isFolder) file += "/geodatabase.gpkg";
    // The result is the registry key, so different spellings must give the same text:
    // "/data/x/../a.gpkg" and "/data/a.gpkg" share one workspace.
    file = std::filesystem::weakly_canonical(std::filesystem::absolute(file), failure);  // weakly_canonical may leave new paths relative
    if (failure)
        return tables::reportFailure(WORKSPACE_E_CONNECT, L"\"" + path + L"\" cannot be opened: " + String816(failure.message()));

    // Held from the lookup to the registration; otherwise two threads could each create a
    // workspace for the same file.
    const std::lock_guard guard(openGeodatabases().mutex);
    if (const auto entry = openGeodatabases().byFile.find(file); entry != openGeodatabases().byFile.end() && entry->second->isOnDisk())
        return ComPtr<IWorkspace>(entry->second).copyTo(workspace);
    std::shared_ptr<GeodatabaseTables> content;
    const HRESULT result = GeodatabaseTables::open(file, make, content);
    // The folder exists but holds no geodatabase, which is reported differently from a missing
    // folder.
    if (result == DATASET_E_MISSING && isFolder && FileSystemPath(path).IsDirectory()) return WORKSPACE_E_CONNECT;
    RETURN_IF_FAILED(result);
    auto newWorkspace = makeObject<GeodatabaseWorkspace>(path, factory, std::move(content), file);
    // Replaces the entry of a workspace whose file is gone or was exchanged. That older object
    // lives on for those who still hold it.
    openGeodatabases().byFile[file] = newWorkspace.get();
    *workspace = newWorkspace.detach();
    return S_OK;
}

}

}
