#pragma once
#include "objects/workspace/RasterCreation.h"

inline namespace tessarin {

namespace workspaces {

// Sets `grid` to the raster's own grid. The spatial reference of `definition` (may be null) takes precedence over the raster's. corner and
// reference receive the objects to which `grid` points.
HRESULT gridOf(IRaster* raster, IRasterDef* definition, NewRaster& grid, ComPtr<IPoint>& corner, ComPtr<ISpatialReference>& reference);

// Copies the pixels, NoData values and colormap; also statistics and attribute table if they are valid for the copy. storage (may be
// null) specifies the pyramid.
HRESULT fillFromRaster(IRasterDataset* dataset, IRaster* raster, IRasterStorageDef* storage);

}

// Whether a raster shows only one dataset, and has its grid. Data of the dataset that refer to rows and columns are then also valid for a
// copy of the raster.
bool showsWholeGrid(IRaster* raster);

// Like showsWholeGrid, but the raster must also show every stored pixel unchanged. The dataset's statistics and the counts of its attribute
// table are then also valid for a copy of the raster.
bool showsWholeBands(IRaster* raster);

}
