#pragma once
#include "objects/raster/classes.h"
#include "objects/raster/rasterDataset.h"
#include "objects/workspace/Workspaces.h"

inline namespace tessarin {

namespace workspaces {

// Dataset classes stand above the workspaces, which know them by identifier alone.
HRESULT openRaster(const GUID& datasetClass, IWorkspace* workspace, BSTR name, IRasterDataset** dataset);

struct NewRaster {
    BSTR name, format;
    IPoint* lowerLeft;
    int32_t columns, rows;
    double cellWidth, cellHeight;
    int32_t bands;
    rstPixelType pixelType;
    ISpatialReference* reference;
    VARIANT_BOOL permanent;
    IRasterStorageDef* storage;
};
HRESULT createRaster(const GUID& datasetClass, IWorkspace* workspace, const NewRaster& raster, IRasterDataset** dataset);

// STG_E_ACCESSDENIED when the dataset cannot be deleted, E_PENDING while another process writes it; nothing is touched then.
HRESULT deleteRasterFiles(IDataset* dataset);
// Through the workspace's IDatasetDeletion. A name without a workspace belongs to the one that is asked.
HRESULT deleteNamed(Workspace& workspace, IDatasetName* name);

}

}
