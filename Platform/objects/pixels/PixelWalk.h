#pragma once
#include <functional>
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

struct BlockPosition { int32_t worker = 0; int64_t index = 0; };   // index: number of the block, row by row from the upper left

// walkRaster passes all pixels of a raster with its settings to `visitor`, walkBand those of a band at native size, in blocks of a
// few megabytes, usually of whole stored tiles. Blocks of large files are read in parallel by up to `workers` threads: `visitor` is then
// called concurrently, and position.worker is the thread's number, below `workers`. If a read or `visitor` fails, the remaining blocks are
// skipped and its HRESULT is returned; E_ABORT if the operation was cancelled. A block is valid only during the call of `visitor`.
using BlockVisitor = std::function<HRESULT(IPixelBlock* block, const BlockPosition& position)>;
HRESULT walkRaster(IRaster* raster, int32_t workers, const BlockVisitor& visitor);
HRESULT walkBand(IRasterBand* band, int32_t workers, const BlockVisitor& visitor);

}
