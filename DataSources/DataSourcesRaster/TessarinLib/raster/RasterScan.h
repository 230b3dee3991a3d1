#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Iterates over the blocks of a raster in one of several orders: set mode, size and block size, then call ScanBlock for each block.
class TESSARIN_API RasterScan {
public:
    int32_t HasSize() const { return size.cx >= 1 && size.cy >= 1; }
    int32_t HasBlockSize() const { return blockSize.cx >= 1 && blockSize.cy >= 1; }
    SIZE* GetSize() { return &size; }
    SIZE* GetBlockSize() { return &blockSize; }

    void SetMode(norvRasterScanModeEnum newMode);
    void SetSize(SIZE newSize);  // also returns to the first block; after a finished scan, the mode must be set again, too
    int32_t SetBlockSize(SIZE newSize);  // returns 1 if there are blocks
    int32_t ScanBlock(POINT& topLeft, SIZE& extent);  // returns 0 at the end of the scan; blocks are clipped at the edges

private:
    SIZE size{0, 0}, blockSize{0, 0};
    int32_t blocksAcross = 1, blocksDown = 1;
    int32_t column = 0, row = 0, counter = 0;
    norvRasterScanModeEnum mode = norvScanOver;
};

}
