/*
 * Turns a running step, kept in column and row, into the block that the mode puts at that step,
 * then into pixels clipped to the raster. SetBlockSize derives the block counts from the size, so
 * it must follow SetSize. ScanBlock ends a scan by switching the mode to norvScanOver.
 */
#include "raster/RasterScan.h"

#include <algorithm>
#include <bit>

inline namespace tessarin {

void RasterScan::SetMode(norvRasterScanModeEnum newMode) { mode = newMode == 2 || newMode == 5 ? norvScanAlternatingRows : newMode; }

void RasterScan::SetSize(SIZE newSize) {
    size = newSize;
    column = row = counter = 0;
}

int32_t RasterScan::SetBlockSize(SIZE newSize) {
    blockSize = newSize;
    const bool hasBlocks = HasSize() && HasBlockSize();
    // Rounds up: 1000 pixels in blocks of 256 give 999 / 256 + 1 = 4. Without blocks, both counts
    // are 0 and a scan that starts at row 0 is over at once.
    blocksAcross = hasBlocks ? (size.cx - 1) / blockSize.cx + 1 : 0;
    blocksDown = hasBlocks ? (size.cy - 1) / blockSize.cy + 1 : 0;
    return hasBlocks;
}

int32_t RasterScan::ScanBlock(POINT& topLeft, SIZE& extent) {
    if (row == blocksDown) mode = norvScanOver;
    if (mode == norvScanOver) return 0;

    int32_t x = 0, y = 0;
    switch (mode) {
    case norvScanRows:
        x = column;
        y = row;
        break;
    case norvScanAlternatingRows:
        x = row % 2 == 0 ? column : blocksAcross - 1 - column;
        y = row;
        break;
    case norvScanRowPairs: {  // a path through two rows at a time in which successive blocks are adjacent
        // With 4 blocks across, steps 0 to 3 give x = 0 0 1 1 and y = 0 1 1 0; the second row of
        // steps goes on at x = 2.
        const int32_t step = column + (row & 1 ? blocksAcross : 0);
        x = step / 2;
        y = (row & ~1) | ((step ^ step / 2) & 1);
        if (blocksDown % 2 == 1 && row == blocksDown - 1) {
            mode = norvScanRows;  // a single row is left
        } else if (row & 2) {
            x = blocksAcross - 1 - x;
            if (blocksAcross % 2 == 0) y ^= 1;
        }
        break;
    }
    case norvScanProgressiveRows: {  // 0, then the middle, then the middles of the halves, ...
        x = column;
        const int32_t highestLevel = std::bit_width(uint32_t(blocksDown - 1)) - 1;
        // With 5 rows, counters 1 to 5 give 4, 2, 6, 1, 3. Row 6 does not exist and is passed
        // over, so counter can run ahead of row.
        for (;; ++counter) {
            const int32_t level = std::bit_width(uint32_t(counter)) - 1;
            y = counter == 0 ? 0 : ((counter - (1 << level)) << (highestLevel - level + 1)) + (1 << (highestLevel - level));
            if (y < blocksDown) break;
        }
        break;
    }
    default:
        break;
    }

    if (++column == blocksAcross) {
        column = 0;
        ++row;
        ++counter;
    }
    topLeft = {x * blockSize.cx, y * blockSize.cy};
    extent = {std::min(blockSize.cx, size.cx - topLeft.x), std::min(blockSize.cy, size.cy - topLeft.y)};
    return 1;
}

}
