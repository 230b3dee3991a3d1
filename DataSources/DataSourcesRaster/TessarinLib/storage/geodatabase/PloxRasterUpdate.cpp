/*
 * Merges each new tile with the stored one at its position, on the caller's thread, before the
 * base class stores the result.
 */
#include "storage/geodatabase/PloxRasterUpdate.h"
#include <cstring>
#include "storage/geodatabase/PloxRasterAttr.h"

inline namespace tessarin {

PloxRasterUpdate::PloxRasterUpdate(PloxRasterAttr& attribute, const QvRasterBand* bands, const QvRasterBand* previousBands)
    : PloxRasterInsert(attribute, bands), existing(RasterBand(previousBands[0]).getBlockExtentByLevel(0)) {
    updates = true;
    stored.allocate(codec.pixelAndMaskBytes());
}

int32_t PloxRasterUpdate::fetchStored(const QvRasterTile& tile) {
    // Positions outside the earlier extent had no tile, which saves a query.
    if (!existing.contains(tile.column, tile.row)) return 0;
    RasterTileData data{stored.data(), stored.data() + tile.pixelBytes, 0};
    attribute.fetchTile(tile.bandId, codec, {tile.column, tile.row, tile.column, tile.row}, 0, data);
    return data.length;
}

void PloxRasterUpdate::combine(QvRasterTile& tile) {
    const bool erases = record->mergeMode == 2, isAllValid = tile.length == tile.pixelBytes;
    // The stored tile need not be read here: a fully valid tile replaces it, and one without valid
    // pixels changes nothing.
    if (isAllValid || tile.length < 1) {
        if (erases) tile.length = 0;  // all stored pixels are kept
        return;
    }
    const int32_t storedLength = fetchStored(tile);
    if (storedLength < 1) {
        if (erases) tile.length = 0;
        return;
    }
    codec.setDecodedData(tile.data, tile.length);
    codec.merge(stored.data(), storedLength > tile.pixelBytes ? stored.data() + tile.pixelBytes : nullptr, tile.length);
    std::memcpy(tile.data, codec.decodedData(), tile.length);
    // No valid pixel is left after the merge. Length 0 only keeps the new tile from being stored,
    // so the old one must be deleted explicitly.
    if (tile.length == 0) attribute.deleteTile(tile);
}

}
