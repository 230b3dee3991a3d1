/*
 * Builds the reduced levels of a tile pyramid from a stored level, combining four tiles of one
 * level into one of the next. The work goes depth first, so four tile buffers per level are enough
 * for a raster of any size. Each part of the extent is first reduced to a single tile, which is
 * then carried up to the last level wanted. rebind sets the extents and buffers that the build
 * methods rely on.
 */
#include <algorithm>
#include "quv/quv.h"

inline namespace tessarin {

namespace quv {

// Halves the longer side, rounding up, until it is at most 128: 1000, 500, 250, 125 makes 3
// levels. With skipFirst, a single level isn't worth having, so a side of 200 gives 0 instead of
// 1.
int32_t Pyramid::getMaxLevel(int32_t width, int32_t height, bool skipFirst) {
    int32_t levels = 0;
    for (int32_t side = std::max(width, height); side > 128; side = side / 2 + side % 2) ++levels;
    return skipFirst && levels == 1 ? 0 : levels;
}

int32_t Pyramid::getMaxLevel(const IntEnvelope& tiles) {
    int32_t levels = 0;
    for (const IntEnvelope& part : tiles.split()) {
        IntEnvelope halved = part;
        for (int32_t level = 0; halved.minColumn != halved.maxColumn || halved.minRow != halved.maxRow; halved = part.getByLevel(level)) {
            levels = std::max(levels, ++level);
        }
    }
    return levels;
}

Pyramid::Pyramid(const QvRasterBand& record) : band(record), tile(band), topLevel(0), fetchLevel(0), stopLevel(0), lowerLevelBound(0) {
    for (RasterTileData& data : fetchBuffer) allocate(data);
    rebind(record);
}

void Pyramid::allocate(RasterTileData& data) {
    // The mask directly follows the pixels in one block, so both can be stored as one run of
    // bytes. A length of 0 marks an empty tile.
    data.pixels = memory.emplace_back().allocate(tile.pixelAndMaskBytes());
    data.mask = data.pixels + tile.pixelBytes();
    data.length = 0;
}

void Pyramid::rebind(const QvRasterBand& record) {
    band.rebind(record);
    const IntEnvelope tiles = band.getBlockExtentByLevel(0);
    topLevel = getMaxLevel(tiles);
    stopLevel = maximumLevel();
    // Levels are only added, never removed, and their buffers are reused by later records.
    while (int32_t(levels.size()) <= std::max(topLevel, stopLevel)) {
        for (RasterTileData& data : levels.emplace_back().tiles) allocate(data);
    }
    for (int32_t level = 0; level < int32_t(levels.size()); ++level) levels[level].extent = tiles.getByLevel(level);
}

void Pyramid::build(int32_t level) {
    stopLevel = maximumLevel();
    buildParts(level);
}

void Pyramid::buildParts(int32_t sourceLevel) {
    if (sourceLevel >= stopLevel) return;
    fetchLevel = sourceLevel;
    const int32_t top = std::max(topLevel, sourceLevel);  // of all parts, so that none ends before the others
    for (const IntEnvelope& part : levels[sourceLevel].extent.split()) {
        const int32_t halvings = top - sourceLevel;
        // The shift rounds down for negative indexes too: with 3 halvings, column -5 lies in top
        // tile -1, whose square covers columns -8 to -1.
        const int64_t side = int64_t(1) << halvings, column = part.minColumn >> halvings, row = part.minRow >> halvings;
        const IntEnvelope square{int32_t(column * side), int32_t(row * side), int32_t((column + 1) * side - 1),
                                 int32_t((row + 1) * side - 1)};
        topTile = {int32_t(column), int32_t(row), int32_t(column), int32_t(row)};
        if (halvings > 0) build(square, sourceLevel, top, levels[top].tiles[0]);
        build(top, stopLevel);
    }
}

void Pyramid::build(int32_t top, int32_t stop) {
    for (int32_t level = top + 1; level <= stop; ++level) {
        const IntEnvelope lowerTile = topTile.getByLevel(level - 1 - top);
        // Clearing the lowest bit finds the first of the four siblings, also left of the origin:
        // column -1 belongs to the pair -2 and -1, as its right half.
        const int32_t column = lowerTile.minColumn & ~1, row = lowerTile.minRow & ~1;
        const IntEnvelope children{column, row, column + 1, row + 1};
        if (level - 1 != fetchLevel) {  // the tile below is still the first of its level: move it to its position among the four
            RasterTileData* tiles = levels[level - 1].tiles;
            const int32_t quadrant = (lowerTile.minColumn & 1) + 2 * (lowerTile.minRow & 1);
            std::swap(tiles[0], tiles[quadrant]);
            for (int32_t child = 0; child < 4; ++child) {
                // These buffers may still hold tiles of an earlier part.
                if (child != quadrant) tiles[child].length = 0;
            }
        }
        build(children, level - 1, level, levels[level].tiles[0]);
    }
}

void Pyramid::build(const IntEnvelope& tiles, int32_t source, int32_t target, RasterTileData& out) {
    out.length = 0;  // it may still be that of another quadrant
    if (source >= target || target <= lowerLevelBound || !tiles.intersects(levels[source].extent)) return;
    if (target == source + 1) {
        // The top can lie above stopLevel; nothing is made for those levels.
        if (target > stopLevel) return;
        const RasterTileData* children = getTileArray(tiles, source);
        if (!children) return;
        tile.interpolate(children, out);
        if (out.length > 0) storeTile(out, band, tiles.minRow >> 1, tiles.minColumn >> 1, target);
        return;
    }
    // Asked only at distances of 3, 6 and so on, where the square has 64, 4096 or more tiles. -4
    // means that none of them exists.
    if ((target - source) % 3 == 0 && tileExists(tiles, source) == -4) return;  // large empty regions need only one query
    const int32_t half = (tiles.maxColumn - tiles.minColumn + 1) / 2;
    // Deeper calls use the scratch of lower levels, so this one stays intact while they refer to
    // it as their tiles.
    IntEnvelope& quadrant = levels[target - 1].scratch;
    for (int child = 0; child < 4; ++child) {
        const int32_t column = tiles.minColumn + child % 2 * half, row = tiles.minRow + child / 2 * half;
        quadrant = {column, row, column + half - 1, row + half - 1};
        build(quadrant, source, target - 1, levels[target - 1].tiles[child]);
    }
    // The four results now lie in the buffers of target - 1. Reducing the square to that level
    // leaves two by two tiles, which the branch above combines.
    build(tiles.getByLevel(target - 1 - source), target - 1, target, out);
}

}

}
