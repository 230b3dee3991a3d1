#pragma once
#include "objects/workspace/RasterMaking.h"

inline namespace tessarin {

namespace workspaces {

// The grid on which a raster is stored: its own. The definition's spatial reference, when there is one, comes before the raster's.
HRESULT gridOf(IRaster* raster, IRasterDef* definition, NewRaster& grid, ComPtr<IPoint>& corner, ComPtr<ISpatialReference>& reference);

// Copies the pixels, NoData values and colormap; also statistics and attribute table if they are valid for the copy. storage (may be
// null) specifies the pyramid.
HRESULT fillFromRaster(IRasterDataset* dataset, IRaster* raster, IRasterStorageDef* storage);

}

// Whether a raster shows only one dataset, and has its grid. Data of the dataset that refer to rows and columns are then also valid for a
// copy of the raster.
bool showsWholeGrid(IRaster* raster);

// Whether it shows, besides, each stored pixel as it is. The dataset's statistics and the counts of its attribute table hold for a copy of
// it then.
bool showsWholeBands(IRaster* raster);

}
