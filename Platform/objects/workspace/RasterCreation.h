#pragma once
#include "objects/raster/classes.h"
#include "objects/raster/rasterDataset.h"
#include "objects/workspace/Workspaces.h"

inline namespace tessarin {

namespace workspaces {

// Dataset classes are in a layer above the workspaces, which know only their class identifiers.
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

// STG_E_ACCESSDENIED if the dataset cannot be deleted, E_PENDING while another process writes it; nothing is changed then.
HRESULT deleteRasterFiles(IDataset* dataset);
// Opens the named dataset, and deletes it through the workspace's IDatasetDeletion. A name without a workspace refers to `workspace`.
HRESULT deleteNamed(Workspace& workspace, IDatasetName* name);

}

}
