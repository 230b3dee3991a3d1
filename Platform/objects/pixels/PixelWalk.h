#pragma once
#include <functional>
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

struct BlockPlace { int32_t worker = 0; int64_t index = 0; };   // index: rows of blocks from the top, each from the left

// Hand all pixels of a raster, as it stands, or of a band at native size, to `use`, in blocks of some megabytes along the stored tiles.
// Blocks of large files are read side by side by up to `workers` threads: `use` is then called by several at once, each with its own number
// below that. A failed read or use ends the walk with its code, a cancelled operation with E_ABORT. A block is valid during the call only.
using BlockUse = std::function<HRESULT(IPixelBlock* block, const BlockPlace& place)>;
HRESULT walkRaster(IRaster* raster, int32_t workers, const BlockUse& use);
HRESULT walkBand(IRasterBand* band, int32_t workers, const BlockUse& use);

}
