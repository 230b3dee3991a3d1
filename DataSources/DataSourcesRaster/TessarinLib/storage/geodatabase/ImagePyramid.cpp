/*
 * Connects the general pyramid builder to the tile table: source tiles come from the raster
 * attribute and finished ones go back to it. A partial build decides for each target tile whether
 * to compute it again or to take the stored one.
 */
#include "storage/geodatabase/ImagePyramid.h"
#include <algorithm>
#include "storage/geodatabase/PloxRasterAttr.h"

inline namespace tessarin {

int32_t ImagePyramid::tileExists(const IntEnvelope& tiles, int32_t level) { return attribute.fetchTile(band, tiles, level); }

void ImagePyramid::storeTile(const RasterTileData& data, const RasterBand& target, int32_t row, int32_t column, int32_t level) {
    attribute.insertTile(tile, data, target, row, column, level, 0);
}

RasterTileData* ImagePyramid::getTileArray(const IntEnvelope& tiles, int32_t level) {
    // Only the fetch level is read from the table; for other levels the four tiles are already in
    // memory.
    RasterTileData* children = level == fetchLevel ? fetchBuffer : levels[level].tiles;
    if (level == fetchLevel) attribute.fetchTileArray(band, tile, tiles, level, children);
    if (level == 0) std::for_each(children, children + 4, [&](RasterTileData& child) { attribute.maskNoData(band, tile, child); });
    return std::any_of(children, children + 4, [](const RasterTileData& child) { return child.length > 0; }) ? children : nullptr;
}

PartialImagePyramid::PartialImagePyramid(const QvRasterBand& band, PloxRasterAttr& attribute, const IntEnvelope& changedTiles)
    : ImagePyramid(band, attribute), changed(changedTiles) {}

void PartialImagePyramid::build(int32_t lastLevel) {
    stopLevel = lastLevel;
    buildParts(0);
}

void PartialImagePyramid::build(const IntEnvelope& tiles, int32_t source, int32_t target, RasterTileData& out) {
    const IntEnvelope region = tiles.getByLevel(target - source);
    // A skipped level 1 has no stored tiles to reuse, so its tiles are computed even outside the
    // changed region.
    if (region.intersects(changed.getByLevel(target)) || (target == 1 && skipsLevel1())) return Pyramid::build(tiles, source, target, out);
    // Length 0 marks the tile as empty, which it stays above stopLevel.
    out.length = 0;
    if (target <= stopLevel) attribute.fetchTile(band, tile, region, target, out);
}

}
