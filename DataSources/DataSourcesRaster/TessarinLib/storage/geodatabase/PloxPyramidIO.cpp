/*
 * Deletes the tiles of a region level by level and row by row, using ranges of block keys.
 */
#include "storage/geodatabase/PloxPyramidIO.h"
#include "storage/geodatabase/PloxRasterTile.h"
#include "storage/geodatabase/tableRows.h"

inline namespace tessarin {

using namespace rasterRows;

PloxPyramidIO::~PloxPyramidIO() = default;

void PloxPyramidIO::deleteRegion(int32_t firstLevel, int32_t lastLevel, IntEnvelope tiles) {
    if (!blockTable || tiles.isEmpty()) return;
    // The range is reduced together with the level, so it is always expressed in tiles of the
    // level being deleted.
    for (int32_t level = firstLevel; level <= lastLevel; ++level, tiles = tiles.getByLevel(1)) {
        for (int32_t row = tiles.minRow; row <= tiles.maxRow; ++row) {
            for (const auto& [first, last] : PloxRasterTile::keyRanges(bandId, level, row, tiles.minColumn, tiles.maxColumn)) {
                check(blockTable->DeleteSearchedRows(rowsWhere(L"block_key BETWEEN '%s' AND '%s'", first, last).get()));
            }
        }
    }
}

}
