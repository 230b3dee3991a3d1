// Rasters that tests store in a geodatabase of their own.
#pragma once
#include <cstring>
#include <functional>
#include <map>
#include <memory>
#include "Modules/testing/testing.h"
#include "storage/geodatabase/geodatabase.h"

inline namespace tessarin {

namespace stored_rasters {

using namespace testing_support;


// Store, openRaster and keys share this name, so that they address the same tables.
inline constexpr const wchar_t* column = L"hills";

// Pixels of the source by position; below 0: invalid.
using Pixels = std::function<int32_t(int32_t x, int32_t y, int32_t band)>;

// Acts as the reader of a raster under test: write registers read as the callback and the object
// itself as its context. onRead runs before a block is filled and lets a test observe or interrupt
// the reading.
struct Source {
    int32_t width, height;
    Pixels pixels;
    std::function<void(int32_t y)> onRead = [](int32_t) {};

    // (x, y) is the first source pixel to deliver; the offsets say where in the block it belongs.
    static int32_t read(void* context, int32_t x, int32_t y, int32_t columnOffset, int32_t rowOffset, int32_t band, QvPixelBlock& block) {
        auto& self = *static_cast<Source*>(context);
        self.onRead(y);
        const int32_t bytes = block.pixelType() >> 6;
        for (int32_t plane = 0; plane < block.planes(); ++plane) {
            // Stops at the edge of the source or of the block, whichever comes first. With a block
            // height of 128 and a row offset of 28, at most 100 rows are copied.
            for (int32_t row = y; row < std::min(self.height, y + block.height() - rowOffset); ++row) {
                for (int32_t at = x; at < std::min(self.width, x + block.width() - columnOffset); ++at) {
                    // Index within the block, row by row. In a block 128 wide, offsets of 2 rows
                    // and 3 columns start at 2 * 128 + 3 = 259, whose mask bit is 0x10 in byte 32.
                    const int64_t pixel = int64_t(row - y + rowOffset) * block.width() + at - x + columnOffset;
                    // A negative band asks for all planes together, so the plane number serves as
                    // the band.
                    const int32_t value = self.pixels(at, row, band < 0 ? plane : band);
                    const uint8_t bit = uint8_t(0x80 >> pixel % 8);
                    uint8_t& mask = block.mask(plane)[pixel / 8];
                    // An invalid pixel just loses its mask bit; its bytes in the block stay as
                    // they were.
                    mask = value < 0 ? mask & ~bit : mask | bit;
                    if (value >= 0) std::memcpy(block.pixels(plane) + pixel * bytes, &value, bytes);
                }
            }
        }
        return 0;
    }
};

struct Store {
    Store() { check(CreateRasterTables(workspace.get(), column)); }
    // Must be declared before workspace: the geodatabase is created in this folder, and members
    // are destroyed in reverse order, so the workspace is released before the folder goes.
    TemporaryFolder folder;
    ComPtr<IWorkspace> workspace = makeGeodatabase(folder.path());
};

inline std::unique_ptr<PloxRasterAttr> openRaster(IWorkspace* workspace, int32_t id, bool isNew = false) {
    auto attribute = std::make_unique<PloxRasterAttr>();
    check(attribute->SetWorkspace(workspace));
    check(attribute->Initialize(column, L"raster", id, isNew));
    return attribute;
}

struct Options {
    int32_t levels = 0, mergeMode = 0, type = 64, bands = 1, compression = QV_COMPRESSION_LZ77, tile = 128;
    int32_t interpolation = QV_INTERPOLATION_NEAREST;
};

// Cells of size 1; the source's upper-left one is centred at (x, y).
inline void write(PloxRasterAttr& attribute, Source& source, double x, double y, bool isUpdate, const Options& options = {}) {
    _QV_RasterAttrRecord* record = attribute;
    clntRasterAttr::setImageSize(record, source.width, source.height, options.bands);
    clntRasterAttr::setTileSize(record, options.tile, options.tile);
    // The extent runs between cell centres, hence the 1: a source of 10 by 5 cells at (100, 50)
    // covers x from 100 to 109 and y from 46 to 50.
    clntRasterAttr::setExtent(record, {x, y - source.height + 1, x + source.width - 1, y});
    record->pixelType = options.type;
    record->compression = options.compression;
    record->maxLevel = options.levels;
    record->pyramidInterpolation = options.interpolation;
    record->mergeMode = options.mergeMode;
    record->updateIndicator = isUpdate;
    record->reader = Source::read;
    // The record keeps plain pointers to the source, so the source must outlive any use of them.
    record->readerContext = record->source = &source;
    attribute.writeRaster();
}

inline std::vector<std::string> keys(IWorkspace* workspace) {  // without the band ID
    ComPtr<ITable> table;
    check(query<ITableWorkspace>(workspace)->OpenTable(BString(PloxRasterAttr::GetBlkName(column)), &table));
    std::vector<std::string> found;
    check(query<ITileRows>(table)->Read(L"0", L"G", [&](const TileRow& tile) {
        // Generates the key with band 0 and cuts off its first 8 characters, so that expected keys
        // do not depend on the ID a band received.
        found.push_back(PloxRasterTile::generateKey(0, tile.level, tile.row, tile.column).ToUtf8().substr(8));
        return S_OK;
    }));
    return found;
}

// All valid pixels of a level, by row and column counted from the tile grid.
inline std::map<std::pair<int32_t, int32_t>, int32_t> pixelsOf(PloxRasterAttr& attribute, int32_t level, int32_t index = 0) {
    const RasterBand band(attribute.getRasterBand(index)->record());
    RasterTile codec(band);
    // The tile width serves as the height too, so this works for square tiles, which is what write
    // sets up.
    const int32_t side = band.record().tileWidth, bytes = codec.bitsPerPixel() / 8;
    std::vector<uint8_t> buffer(codec.pixelAndMaskBytes());
    std::map<std::pair<int32_t, int32_t>, int32_t> found;
    const IntEnvelope tiles = band.getBlockExtentByLevel(level);
    for (int32_t row = tiles.minRow; row <= tiles.maxRow; ++row) {
        for (int32_t at = tiles.minColumn; at <= tiles.maxColumn; ++at) {
            RasterTileData data{buffer.data(), nullptr, 0};
            attribute.fetchTile(band, codec, {at, row, at, row}, level, data);
            // A mask follows the pixels only if the tile is longer than they are; without one, all
            // its pixels count as valid. A length of 0 adds no pixels at all.
            const uint8_t* mask = data.length > codec.pixelBytes() ? buffer.data() + codec.pixelBytes() : nullptr;
            for (int32_t i = 0; data.length && i < side * side; ++i) {
                if (mask && !(mask[i / 8] & 0x80 >> i % 8)) continue;
                // Cleared first because a pixel may fill only some of the 4 bytes.
                int32_t value = 0;
                std::memcpy(&value, buffer.data() + i * bytes, bytes);
                // With a side of 128, pixel 130 of the tile in row 2 and column 1 gets the
                // position (257, 130).
                found[{row * side + i / side, at * side + i % side}] = value;
            }
        }
    }
    return found;
}

// Other exceptions than ComError pass through to the test.
inline HRESULT failureOf(const std::function<void()>& work) {
    try { work(); }
    catch (const ComError& error) { return error.Error(); }
    return S_OK;
}

// For positions from 0 on, values stay within 0 to 250: they fit into one byte and none is taken
// as invalid. A step right adds 1 and a step down adds 3, modulo 251, so swapped axes show up.
inline int32_t pattern(int32_t x, int32_t y, int32_t) { return (x + 3 * y) % 251; }

}

}
