#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Visits the blocks of a raster in one of several orders: set mode, size and block size, then ask for block after block.
class TESSARIN_API RasterScan {
public:
    int32_t HasSize() const { return size.cx >= 1 && size.cy >= 1; }
    int32_t HasBlockSize() const { return blockSize.cx >= 1 && blockSize.cy >= 1; }
    SIZE* GetSize() { return &size; }
    SIZE* GetBlockSize() { return &blockSize; }

    void SetMode(norvRasterScanModeEnum newMode);
    void SetSize(SIZE newSize);  // and back to the first block; a scan that was over needs its mode again
    int32_t SetBlockSize(SIZE newSize);  // 1 when there are blocks to visit
    int32_t ScanBlock(POINT& topLeft, SIZE& extent);  // 0 when the scan is over; blocks at the edges are cut

private:
    SIZE size{0, 0}, blockSize{0, 0};
    int32_t blocksAcross = 1, blocksDown = 1;
    int32_t column = 0, row = 0, counter = 0;
    norvRasterScanModeEnum mode = norvScanOver;
};

}
