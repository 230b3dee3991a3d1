#include "objects/workspace/RasterCreation.h"
#include "com/bstr.h"
#include "com/factory.h"
#include "halvex/String.h"
#include "objects/workspace/WorkspaceKinds.h"
#include "os/files.h"

inline namespace tessarin {

namespace workspaces {

HRESULT openRaster(const GUID& datasetClass, IWorkspace* workspace, BSTR name, IRasterDataset** dataset) {
    RETURN_IF_FAILED(answer(nullptr, dataset));
    if (!name || !*name) return E_INVALIDARG;
    ComPtr<IRasterDatasetInit> object;
    RETURN_IF_FAILED(HxCreateInstance(datasetClass, object));
    RETURN_IF_FAILED(object->Open(workspace, name));
    return query<IRasterDataset>(object).copyTo(dataset);
}

HRESULT createRaster(const GUID& datasetClass, IWorkspace* workspace, const NewRaster& raster, IRasterDataset** dataset) {
    RETURN_IF_FAILED(answer(nullptr, dataset));
    if (!raster.name || !*raster.name) return E_INVALIDARG;
    ComPtr<IRasterDatasetInit> object;
    RETURN_IF_FAILED(HxCreateInstance(datasetClass, object));
    RETURN_IF_FAILED(object->Create(workspace, raster.name, raster.format, raster.lowerLeft, raster.columns, raster.rows, raster.cellWidth,
                                    raster.cellHeight, raster.bands, raster.pixelType, raster.reference, raster.permanent, raster.storage));
    return query<IRasterDataset>(object).copyTo(dataset);
}

HRESULT deleteRasterFiles(IDataset* dataset) {
    const auto raster = query<IRasterDatasetImpl>(dataset);
    VARIANT_BOOL can = VARIANT_TRUE;
    if (SUCCEEDED(dataset->CanDelete(&can)) && can == VARIANT_FALSE) return STG_E_ACCESSDENIED;
    if (!query<IRasterDatasetFiles>(dataset) || !raster) return E_INVALIDARG;
    RETURN_IF_FAILED(raster->DeleteSelf());
    if (const auto object = query<IRasterDatasetPrivate>(dataset)) object->Close();
    return S_OK;
}

static HRESULT openNamed(const Workspace& workspace, IDatasetName* datasetName, ComPtr<IDataset>& dataset) {
    auto name = query<IName>(datasetName);
    if (!name) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        const String path = locationOf(datasetName);
        ComPtr<IUnknown> object;
        if (const auto persistent = query<IPersistStream>(datasetName); persistent && path.IsEmpty()) {  // the original stays unchanged
            ComPtr<IDatasetName> copy;
            GUID classId{};
            BString text;
            RETURN_IF_FAILED(persistent->GetClassID(&classId));
            RETURN_IF_FAILED(datasetName->get_Name(&text));
            RETURN_IF_FAILED(HxCreateInstance(classId, copy));
            RETURN_IF_FAILED(copy->put_Name(text));
            RETURN_IF_FAILED(copy->putref_WorkspaceName(makeWorkspaceName(workspace.location, workspace.factory).get()));
            name = query<IName>(copy);
        }
        if (workspace.location.ResolvesElsewhere(path)) return DATASET_E_MISSING;  // the path now refers to another folder, such as a copy
        if (findKindOfPath(path) && !FileSystemPath(path).Exists()) return DATASET_E_MISSING;  // opening it may create a new geodatabase
        RETURN_IF_FAILED(name->Open(&object));
        dataset = query<IDataset>(object);
        return dataset ? S_OK : E_FAIL;
    });
}

HRESULT deleteNamed(Workspace& workspace, IDatasetName* name) {
    ComPtr<IDataset> dataset;
    RETURN_IF_FAILED(openNamed(workspace, name, dataset));
    return query<IDatasetDeletion>(&workspace)->Delete(dataset.get());
}

}

}
