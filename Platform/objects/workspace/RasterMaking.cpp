/*
 * Creates dataset objects from a class identifier, and deletes or opens existing datasets.
 * openRaster and createRaster work alike: they make an empty object, initialize it through
 * IRasterDatasetInit, and only then ask it for IRasterDataset. The caller's pointer is cleared
 * first, so it stays null if one of these steps fails.
 */
#include "objects/workspace/RasterMaking.h"
#include "com/bstr.h"
#include "com/factory.h"
#include "halvex/String.h"
#include "objects/workspace/codes.h"
#include "objects/workspace/dataset.h"
#include "objects/workspace/names.h"

inline namespace tessarin {

namespace workspaces {

HRESULT openRaster(const GUID& datasetClass, IWorkspace* workspace, BSTR name, IRasterDataset** dataset) {
    if (!dataset) return E_POINTER;
    *dataset = nullptr;
    if (!name || !*name) return E_INVALIDARG;
    ComPtr<IRasterDatasetInit> made;
    RETURN_IF_FAILED(HxCreateInstance(datasetClass, made));
    RETURN_IF_FAILED(made->Open(workspace, name));
    return query<IRasterDataset>(made).copyTo(dataset);
}

HRESULT createRaster(const GUID& datasetClass, IWorkspace* workspace, const NewRaster& raster, IRasterDataset** dataset) {
    if (!dataset) return E_POINTER;
    *dataset = nullptr;
    if (!raster.name || !*raster.name) return E_INVALIDARG;
    ComPtr<IRasterDatasetInit> made;
    RETURN_IF_FAILED(HxCreateInstance(datasetClass, made));
    RETURN_IF_FAILED(made->Create(workspace, raster.name, raster.format, raster.lowerLeft, raster.columns, raster.rows, raster.cellWidth,
                                  raster.cellHeight, raster.bands, raster.pixelType, raster.reference, raster.permanent, raster.storage));
    return query<IRasterDataset>(made).copyTo(dataset);
}

// Both interfaces are checked before DeleteSelf, so that E_INVALIDARG leaves the files as they
// were. Close follows only a successful deletion; after an error the object is not closed.
HRESULT deleteRasterFiles(IDataset* dataset) {
    const auto raster = query<IRasterDatasetImpl>(dataset);
    if (!query<IRasterDatasetFiles>(dataset) || !raster) return E_INVALIDARG;
    RETURN_IF_FAILED(raster->DeleteSelf());
    if (const auto object = query<IRasterDatasetPrivate>(dataset)) object->Close();
    return S_OK;
}

// Returns E_FAIL if the name opens an object that is not a dataset. If Open itself fails,
// `dataset` keeps its former value.
HRESULT openNamed(IDatasetName* given, ComPtr<IDataset>& dataset) {
    auto name = query<IName>(given);
    if (!name) return E_INVALIDARG;
    ComPtr<IUnknown> object;
    RETURN_IF_FAILED(name->Open(&object));
    dataset = query<IDataset>(object);
    return dataset ? S_OK : E_FAIL;
}

}

}
