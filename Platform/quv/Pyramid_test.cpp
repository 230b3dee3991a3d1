/*
 * Checks the pyramid builder against a much simpler calculation on random rasters around the
 * grid's origin. Store replaces the database with a map of tiles, which serves as both source and
 * destination. Each round builds all levels from level 0, sometimes builds the upper ones again
 * from a stored level, and then compares every valid pixel with indexes halved one level at a
 * time.
 */
#include <cstring>
#include <gtest/gtest.h>
#include <map>
#include <random>
#include <tuple>
#include "quv/quv.h"

using namespace quv;

namespace {

using Place = std::tuple<int32_t, int32_t, int32_t>;  // level, row, column

constexpr int32_t side = 4;

struct Store final : Pyramid {
    Store(const QvRasterBand& band, std::map<Place, std::vector<uint8_t>>& tiles) : Pyramid(band), tiles(tiles) {}
    int32_t tileExists(const IntEnvelope& range, int32_t level) override {
        for (const auto& [position, bytes] : tiles) {
            if (std::get<0>(position) == level && range.contains(std::get<2>(position), std::get<1>(position))) return 0;
        }
        return -4;
    }
    void storeTile(const RasterTileData& data, const RasterBand&, int32_t row, int32_t column, int32_t level) override {
        // emplace fails for a place already taken, so this also checks that no tile is stored
        // twice.
        EXPECT_TRUE(tiles.emplace(Place{level, row, column}, std::vector<uint8_t>(data.pixels, data.pixels + data.length)).second);
    }
    RasterTileData* getTileArray(const IntEnvelope& range, int32_t level) override {
        // Only the level being read comes from the map; the others are still in the builder's
        // buffers.
        if (level != fetchLevel) return levels[level].tiles;
        for (int i = 0; i < 4; ++i) {
            const auto found = tiles.find({level, range.minRow + i / 2, range.minColumn + i % 2});
            // The buffers are reused, so a missing tile must be marked empty explicitly.
            fetchBuffer[i].length = found == tiles.end() ? 0 : int32_t(found->second.size());
            if (found != tiles.end()) std::copy(found->second.begin(), found->second.end(), fetchBuffer[i].pixels);
        }
        return fetchBuffer;
    }
    std::map<Place, std::vector<uint8_t>>& tiles;
};

QvRasterBand makeBand(int32_t left, int32_t top, int32_t width, int32_t height, int32_t levels) {  // in pixels from the grid's origin
    QvRasterBand band{};
    // One band of 8 bits per pixel: (64 << 16) >> 19 is 8.
    band.bandTypes = 64 << 16;
    band.bandFlags = uint32_t(levels) << 16 | QV_INTERPOLATION_NEAREST;
    band.width = width;
    band.height = height;
    band.tileWidth = band.tileHeight = side;
    // Rows count downwards but y upwards, hence the changed signs: top -3 and height 10 give y
    // from -6 to 3.
    band.extent = {double(left), double(1 - top - height), double(left + width - 1), double(-top)};
    return band;
}

}

// Every pixel of every level, computed only by halving its indexes.
TEST(Pyramid, LevelsAreRightOnBothSidesOfTheOrigin) {
    std::mt19937 random(5);
    for (int round = 0; round < 60; ++round) {
        // From -25 to 4, so that many rasters reach across the origin and have tiles with negative
        // indexes.
        const int32_t left = int32_t(random() % 30) - 25, top = int32_t(random() % 30) - 25;
        const int32_t width = 2 + random() % 60, height = 2 + random() % 60;
        const int32_t levelCount = 1 + random() % 6, start = random() % levelCount;
        const QvRasterBand band = makeBand(left, top, width, height, levelCount);
        std::map<Place, std::vector<uint8_t>> tiles;
        std::map<std::pair<int32_t, int32_t>, uint8_t> pixels;  // row, column; the valid ones
        const IntEnvelope range = RasterBand(band).getBlockExtentByLevel(0);
        for (int32_t row = range.minRow; row <= range.maxRow; ++row) {
            for (int32_t column = range.minColumn; column <= range.maxColumn; ++column) {
                // Leaves out about a quarter of the tiles, to test gaps.
                if (random() % 4 == 0) continue;
                std::vector<uint8_t> tile(side * side + 2);
                for (int32_t i = 0; i < side * side; ++i) {
                    const int32_t x = column * side + i % side, y = row * side + i / side;
                    if (x < left || y < top || x >= left + width || y >= top + height) continue;
                    // The mask follows the 16 pixels, highest bit first: pixel 10 has bit 0x20 of
                    // byte 17. Pixels outside the raster keep a cleared bit.
                    tile[side * side + i / 8] |= uint8_t(0x80 >> i % 8);
                    pixels[{y, x}] = tile[i] = uint8_t(random());
                }
                tiles[{0, row, column}] = tile;
            }
        }
        Store pyramid(band, tiles);
        pyramid.build(0);
        if (start > 0) {  // once more, from a level that is stored
            // The levels above start must go first, because storeTile accepts only new places.
            std::erase_if(tiles, [&](const auto& tile) { return std::get<0>(tile.first) > start; });
            pyramid.build(start);
        }
        for (int32_t level = 1; level <= levelCount; ++level) {
            std::map<std::pair<int32_t, int32_t>, uint8_t> halved, stored;
            for (const auto& [position, value] : pixels) {
                // The map is sorted by row, then column, so the first valid pixel of each two by
                // two wins, in the order top left, top right, bottom left, bottom right. The shift
                // rounds down: rows -2 and -1 both become -1.
                halved.emplace(std::pair(position.first >> 1, position.second >> 1), value);  // keeps the first
            }
            for (const auto& [position, tile] : tiles) {
                if (std::get<0>(position) != level) continue;
                for (int32_t i = 0; i < side * side; ++i) {
                    // A tile of just 16 bytes has no mask, and all its pixels count as valid.
                    if (tile.size() > side * side && !(tile[side * side + i / 8] & 0x80 >> i % 8)) continue;
                    stored[{std::get<1>(position) * side + i / side, std::get<2>(position) * side + i % side}] = tile[i];
                }
            }
            // Comparing whole maps finds missing and surplus pixels as well as wrong values.
            ASSERT_EQ(stored, halved) << "round " << round << " level " << level << " from " << start;
            pixels = halved;
        }
    }
}
