/*
 * Presents a folder of tables as a workspace, with one class for all table formats. The factory
 * identifier selects the kind of files when the folder is opened, and later decides which optional
 * interfaces the object offers. Deletion distinguishes rasters, whose files are removed here, from
 * tables, which are left to the base class or to the dataset itself.
 */
#include "com/answer.h"
#include "objects/table/FolderTables.h"
#include "objects/workspace/RasterCreation.h"
#include "objects/workspace/Workspaces.h"

inline namespace tessarin {

namespace workspaces {
namespace {

using tables::FolderTables;

class TableFolder final : public ComObject<TableFolder, TableWorkspace, IDatasetDeletion, ITableRules> {
public:
    TableFolder(const String& folder, const GUID& factory, std::shared_ptr<FolderTables> files)
        : ComObject(folder, factory, std::move(files)) {}
    // ITableRules is only for the Dravel factory, and IDatasetDeletion for all but the text
    // factory. A folder of text files therefore offers neither.
    bool answers(const GUID& iid) const {
        if (iid == ITableRules::iid) return factory == CLSID_DravelWorkspaceFactory;
        return iid != IDatasetDeletion::iid || factory != CLSID_TextFileWorkspaceFactory;
    }

    HRESULT CanDelete(VARIANT_BOOL* can) override { return Workspace::CanDelete(can); }
    HRESULT Delete() override { return Workspace::Delete(); }
    HRESULT CanDelete(IDataset* dataset, VARIANT_BOOL* can) override {
        // A table decides for itself, a raster can be deleted as far as this test goes, and null
        // gives false.
        return dataset && !isRaster(dataset) ? dataset->CanDelete(can) : answer(bool(dataset), can);
    }
    HRESULT Delete(IDataset* dataset) override {
        if (!dataset) return E_INVALIDARG;
        // A raster must not be sent to its own Delete, which would call this method again.
        const HRESULT result = isRaster(dataset) ? guarded([&] { return deleteRasterFiles(dataset); }) : deleteTable(dataset);
        return result == S_FALSE ? dataset->Delete() : result;  // a table that was opened through another object for this folder
    }
    HRESULT DeleteByName(IDatasetName* name) override { return deleteNamed(*this, name); }

private:
    static bool isRaster(IDataset* dataset) { return bool(query<IRasterDatasetFiles>(dataset)); }  // its own Delete calls this folder's
};

}

HRESULT openTableFolder(const String& folder, const GUID& factory, IWorkspace** workspace) {
    // Factories other than these two open the folder as dBASE tables.
    const auto kind = factory == CLSID_DravelWorkspaceFactory     ? FolderTables::Grid
                      : factory == CLSID_TextFileWorkspaceFactory ? FolderTables::Text
                                                                  : FolderTables::Dbase;
    std::shared_ptr<FolderTables> files;
    RETURN_IF_FAILED(FolderTables::open(folder, kind, files));
    *workspace = makeObject<TableFolder>(folder, factory, std::move(files)).detach();
    return S_OK;
}

}

}
