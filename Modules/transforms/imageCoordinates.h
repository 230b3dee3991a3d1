#pragma once
#include "com/types.h"
#include "objects/forward.h"

inline namespace tessarin {

// Sets the raster's analysis extent to the native extent of its dataset. Used by CreateFullRaster in image coordinate mode.
HRESULT PutImageCoordinates(IRasterDataset* dataset, IRaster* raster);

}
