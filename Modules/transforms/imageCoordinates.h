#pragma once
#include "com/types.h"
#include "objects/forward.h"

inline namespace tessarin {

// What CreateFullRaster of every raster dataset does with its new raster while the mode is on.
HRESULT PutImageCoordinates(IRasterDataset* dataset, IRaster* raster);

}
