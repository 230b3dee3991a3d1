#pragma once
#include "objects/workspace/RasterMaking.h"

inline namespace tessarin {

namespace workspaces {

// The grid on which a raster is stored: its own. The definition's spatial reference, when there is one, comes before the raster's.
HRESULT gridOf(IRaster* raster, IRasterDef* definition, NewRaster& grid, ComPtr<IPoint>& corner, ComPtr<ISpatialReference>& reference);

// Pixels and all that belongs to them; storage (may be null) tells the pyramids.
HRESULT fillFromRaster(IRasterDataset* dataset, IRaster* raster, IRasterStorageDef* storage);

}

// Whether a raster has the lines and columns of its one dataset, each in its place. What is told by lines and columns holds for a copy of
// it then.
bool showsWholeGrid(IRaster* raster);

// Whether it shows, besides, each stored pixel as it is. The dataset's statistics and the counts of its attribute table hold for a copy of
// it then.
bool showsWholeBands(IRaster* raster);

}
