/*
 * Cuts a source, read through a callback or from a pixel block in memory, into tiles that fit the
 * raster's grid, and hands them to the attribute. One of the two init methods has to run first, as
 * it works out the position in the grid and the sizes of the shared buffers. The store methods
 * then call prepareTiles until it returns 0; a call fills the block, cuts it into entries and
 * moves the block cursor on. Entries go through combine on the caller's thread and are then
 * inserted directly, or pass through encoder threads between two ring buffers.
 */
#include "storage/geodatabase/PloxRasterInsert.h"
#include <algorithm>
#include <cstring>
#include <mutex>
#include "storage/geodatabase/PloxRasterAttr.h"
#include "storage/geodatabase/tableRows.h"

inline namespace tessarin {

namespace {

constexpr int64_t blockBytes = 64 << 20;  // of a block and its tiles

// Reads the pixels of a raster that is completely in memory.
int32_t readBlock(void* context, int32_t x, int32_t y, int32_t columnOffset, int32_t rowOffset, int32_t band, QvPixelBlock& block) {
    auto& source = *static_cast<QvPixelBlock*>(context);
    PixelUtil copier;
    copier.initCopyPixels(source.pixelType() >> 3, 1);
    // Copies no more than both sides have left from their start positions. The rest of the block
    // keeps the fill that prepareTiles gave it.
    const int32_t columns = std::min(source.width() - x, block.width() - columnOffset);
    const int32_t rows = std::min(source.height() - y, block.height() - rowOffset);
    for (int32_t plane = 0; plane < block.planes(); ++plane) {
        // A negative band copies plane by plane; otherwise the given band is the source. The -1
        // for a missing plane becomes E_FAIL in prepareTiles.
        const int32_t sourcePlane = band < 0 ? plane : band;
        if (sourcePlane >= source.planes()) return -1;
        for (int32_t row = 0; row < rows; ++row) {
            const int64_t to = int64_t(row + rowOffset) * block.width() + columnOffset, start = int64_t(row + y) * source.width() + x;
            copier.copyPixels(block.pixels(plane), to, source.pixels(sourcePlane), start, columns);
            PixelUtil::copyPixels_1bit(block.mask(plane), to, source.mask(sourcePlane), start, columns);
        }
    }
    return 0;
}

}

// Encoder threads between two ring buffers of tiles. The destructor ends them.
class PloxRasterInsert::Encoders {
public:
    Encoders(int32_t count, int32_t slotBytes, const QvRasterBand& band, int32_t quality)
        : count(count), tileWidth(band.tileWidth), tileHeight(band.tileHeight), quality(quality),
          encoders(RasterCodecThreaded::createArray(count)),
          arguments(count) {
        input.initialize(slotBytes, 8);
        output.initialize(slotBytes, 8);
        // The destructor does not run when a constructor throws, so threads that have already
        // started must be ended here, before the buffers they use are destroyed.
        try {
            for (int32_t i = 0; i < count; ++i) {
                // The threads keep pointers to these elements, so the vector gets its full size
                // beforehand and must not grow.
                arguments[i] = {this, &encoders[i]};
                encoders[i].thread.create(&encoderThreadMain, &arguments[i]);
            }
        }
        catch (...) {
            end();
            throw;
        }
    }
    ~Encoders() { end(); }
    Encoders(const Encoders&) = delete;

    int32_t capacity() const { return count + 8; }  // number of tiles that can be in progress without a thread waiting for the caller

    void put(const QvRasterTile& tile) {
        const std::lock_guard lock(input.mutex);
        input.waitToAddData();
        input.putTile(tile);
        input.dataCondition.broadcast();
    }
    bool take(bool wait, QvRasterTile& tile) {  // an encoded tile; its bytes are valid until the next call
        const std::lock_guard lock(output.mutex);
        if (wait) output.waitToRemoveData();
        // A failure in an encoder thread reaches the caller here, as an exception on its own
        // thread.
        if (output.errorCode) throw ComError(output.errorCode);
        if (output.tileCount == 0) return false;
        tile = output.getTile();
        // The bytes are copied while the lock is held, since an encoder may fill the slot again
        // afterwards. memcpy returns its destination, so tile.data then points into scratch.
        tile.data = static_cast<uint8_t*>(std::memcpy(scratch.allocate(tile.length), tile.data, tile.length));
        output.spaceCondition.broadcast();
        return true;
    }

private:
    struct Argument { Encoders* owner; RasterCodecThreaded* encoder; };

    // Sets done under each lock and wakes both kinds of waiters, so that a thread stuck on either
    // ring leaves its loop. The encoders may be freed only after the joins. Tiles still in the
    // rings are dropped.
    void end() {
        for (RasterTileBuffer* buffer : {&input, &output}) {
            const std::lock_guard lock(buffer->mutex);
            buffer->done = true;
            buffer->dataCondition.broadcast();
            buffer->spaceCondition.broadcast();
        }
        if (encoders) for (int32_t i = 0; i < count; ++i) encoders[i].thread.join();
        RasterCodecThreaded::freeArray(encoders);
        encoders = nullptr;
    }

    static void* encoderThreadMain(void* argument) {
        const auto& [owner, encoder] = *static_cast<Argument*>(argument);
        // An exception must not leave a thread function, as that would end the process, so it is
        // turned into a status. Setting it in both rings also makes the other encoders leave their
        // loops.
        const HRESULT result = rasterRows::statusOf([&] { owner->encoderLoop(*encoder); });
        if (FAILED(result)) {  // wakes the caller, which waits for the lost tile
            for (RasterTileBuffer* buffer : {&owner->output, &owner->input}) {
                const std::lock_guard lock(buffer->mutex);
                buffer->errorCode = result;
                buffer->dataCondition.broadcast();
                buffer->spaceCondition.broadcast();
            }
        }
        return nullptr;
    }

    void encoderLoop(RasterCodecThreaded& encoder) {
        for (;;) {
            {
                const std::lock_guard lock(input.mutex);
                input.waitToRemoveData();
                if (input.tileCount == 0 || input.done || input.errorCode) return;
                encoder.putTile(input.getTile(), tileWidth, tileHeight, quality);
                input.spaceCondition.broadcast();
            }
            // Encoding runs without a lock, which is what lets the threads work in parallel. Tiles
            // can therefore come out in another order than they were put in.
            encoder.encode();
            const std::lock_guard lock(output.mutex);
            output.waitToAddData();
            if (output.done || output.errorCode) return;
            output.putTile(encoder.encodedTile());
            encoder.readyForNext();
            output.dataCondition.broadcast();
        }
    }

    const int32_t count, tileWidth, tileHeight, quality;
    RasterTileBuffer input, output;
    RasterCodecThreaded* encoders;
    std::vector<Argument> arguments;
    MemBuffer scratch;
};

// The codec is built from band, so band must stay declared before it in the class.
PloxRasterInsert::PloxRasterInsert(PloxRasterAttr& attribute, const QvRasterBand* bands)
    : attribute(attribute), bands(bands), band(bands[0]), codec(band) {}

PloxRasterInsert::~PloxRasterInsert() = default;

void PloxRasterInsert::checkContinue() {
    if (status.IsCancelled()) throw ComError(RASTER_E_CANCELLED);
}

PloxRasterInsert::Grid PloxRasterInsert::computeTileOffsets(const QvEnvelope& extent) const {
    Grid result;
    if (extent.isEmpty()) return result;
    const QvRasterBand& first = band.record();
    double cx, cy;
    attribute.getCellSize(cx, cy);
    int32_t column, row;
    // Map y grows upwards and rows grow downwards, hence origin minus maxY for the rows but minX
    // minus origin for the columns.
    RasterBand::GetBlockOffsetXY(extent.minX - first.blockOriginX, first.blockOriginY - extent.maxY, first.tileWidth, first.tileHeight,
                                 cx, cy, column, row, result.firstColumn, result.firstRow);
    // What remains is the position inside the tile: column 300 in tile 2 with a width of 128 gives
    // 300 - 256 = 44.
    result.columnOffset = column - result.firstColumn * first.tileWidth;
    result.rowOffset = row - result.firstRow * first.tileHeight;
    return result;
}

void PloxRasterInsert::checkInterleave() {
    if (bandLayout == 1 && (sourceBands != 3 || codec.bitsPerPixel() != 24 || band.record().bandTypes >> 16 != 64)) throw ComError(E_FAIL);
    if (sourceLayout != 1) return;
    if (codec.bitsPerPixel() < 8) throw ComError(E_FAIL);
    // All source bands are then read together, one plane each, and cutTile assigns each plane to
    // its own target band.
    if (bandLayout == 0) planesPerBlock = sourceBands;
}

void PloxRasterInsert::initFromReader() {
    mergeMode = record->mergeMode;
    fillByte = mergeMode == 2 && updates ? 255 : 0;  // areas outside the source must not erase anything
    sourceWidth = record->width;
    sourceHeight = record->height;
    sourceBands = record->bandCount;
    attribute.setQuality(record->compressionQuality);
    codec.setMergeMode(mergeMode);
    sourceLayout = record->options >> 3 & 3;
    bandLayout = band.record().bandTypes >> 8 & 3;
    planesPerBlock = 1;
    // Needs the band count and both layouts from above, and may raise planesPerBlock, on which the
    // buffer sizes below depend.
    checkInterleave();
    initCopyPixels(codec.bitsPerPixel(), sourceBands);
    grid = computeTileOffsets(record->extent);

    const QvRasterBand& first = band.record();
    // Rounds up, in 64 bits so that the sum cannot overflow: offset 44, size 300 and side 128 give
    // (44 + 300 + 127) / 128 = 3 tiles.
    const auto tilesAcross = [](int32_t offset, int32_t size, int32_t side) { return int32_t((int64_t(offset) + size + side - 1) / side); };
    tileColumns = tilesAcross(grid.columnOffset, sourceWidth, first.tileWidth);
    tileRows = tilesAcross(grid.rowOffset, sourceHeight, first.tileHeight);
    // Bytes of one grid position over all planes. The side is halved while block and tiles
    // together, hence the factor 2, exceed the limit: at 4 MiB a position, 8 per side needs 512
    // MiB and 4 needs 128 MiB, so 2 per side with 32 MiB is used. One tile per side is accepted at
    // any size.
    const int64_t tileBytes = int64_t(codec.pixelAndMaskBytes()) * planesPerBlock;
    while (tilesPerSide > 1 && 2 * tileBytes * tilesPerSide * tilesPerSide > blockBytes) tilesPerSide /= 2;
    blocksAcross = (tileColumns + tilesPerSide - 1) / tilesPerSide;
    blocksDown = (tileRows + tilesPerSide - 1) / tilesPerSide;
    // A pixel type carries its bits per pixel above the lowest three bits. The type of an
    // interleaved band, 64, would give 8 bits, so 24-bit pixels need a type made from their real
    // size.
    const int32_t pixelType = codec.bitsPerPixel() == 24 ? 24 << 3 : int32_t(first.bandTypes >> 16);
    block.create(planesPerBlock, tilesPerSide * first.tileWidth, tilesPerSide * first.tileHeight, pixelType);
    // Room for all tiles of one block, since entries point into this buffer until the next block
    // is prepared.
    tileBuffer.allocate(size_t(tileBytes) * tilesPerSide * tilesPerSide);
}

void PloxRasterInsert::initFromImage() {
    const QvPixelBlock* image = record->pixelBlock;
    // readBlock copies pixels without converting them, so size and bits per pixel must match
    // exactly.
    if (!image || image->planes() < 1 || image->width() != record->width || image->height() != record->height
        || image->pixelType() >> 3 != codec.bitsPerPixel()) throw ComError(E_FAIL);
    fromBlock = true;
    initFromReader();
}

void PloxRasterInsert::cutTile(int32_t plane, int32_t row, int32_t column) {
    const QvRasterBand& target = bands[std::min(currentBand + plane, int32_t(attribute.getNumBands()) - 1)];
    const int32_t pixelBytes = codec.pixelBytes(), maskBytes = codec.maskBytes();
    // The tile takes the first free slot, counted by the entries so far, so this must come before
    // emplace_back. A slot holds the pixels and then the mask.
    uint8_t* data = tileBuffer.data() + entries.size() * codec.pixelAndMaskBytes();
    uint8_t* mask = data + pixelBytes;
    // Clears the bits behind the last pixel, which the copies below do not reach if the pixel
    // count is not a multiple of 8.
    mask[maskBytes - 1] = 0;
    for (int32_t line = 0; line < target.tileHeight; ++line) {
        const int64_t from = (int64_t(row) * target.tileHeight + line) * block.width() + int64_t(column) * target.tileWidth;
        const int64_t to = int64_t(line) * target.tileWidth;
        copyPixels(data, to, block.pixels(plane), from, target.tileWidth);
        copyPixels_1bit(mask, to, block.mask(plane), from, target.tileWidth);
    }
    RasterBitmap validMask;
    validMask.setBuffer(mask, maskBytes);
    validMask.setSize(target.tileWidth, target.tileHeight);
    QvRasterTile& tile = entries.emplace_back();
    tile.bandId = target.bandId;
    tile.bandTypes = target.bandTypes;
    tile.row = blockRow * tilesPerSide + grid.firstRow + row;
    tile.column = blockColumn * tilesPerSide + grid.firstColumn + column;
    tile.data = data;
    // The length tells the state of the tile: pixels alone if all are valid, pixels and mask if
    // some are, 0 if none is. Merge mode 2 keeps a wholly invalid tile, because its invalid pixels
    // are the ones that erase.
    tile.length = validMask.allValid() ? pixelBytes : validMask.anyValid() || mergeMode == 2 ? pixelBytes + maskBytes : 0;
    tile.pixelCount = target.tileWidth * target.tileHeight;
    tile.pixelBytes = pixelBytes;
}

int32_t PloxRasterInsert::prepareTiles() {
    entries.clear();
    if (currentBand < 0) return 0;
    block.clear(uint8_t(fillByte));
    // The first block can begin inside a tile, all others begin with a tile.
    const int32_t x = blockColumn ? blockColumn * block.width() - grid.columnOffset : 0, columnOffset = blockColumn ? 0 : grid.columnOffset;
    // With a block height of 1024 and a rowOffset of 44, the first block puts source row 0 at its
    // row 44; the second starts with source row 1024 - 44 = 980.
    const int32_t y = blockRow ? blockRow * block.height() - grid.rowOffset : 0, rowOffset = blockRow ? 0 : grid.rowOffset;
    const QvPixelReader reader = fromBlock ? readBlock : record->reader;
    void* const context = fromBlock ? record->pixelBlock : record->readerContext;
    if (!reader || !context) throw ComError(E_FAIL);
    const int32_t result = reader(context, x, y, columnOffset, rowOffset, planesPerBlock > 1 || bandLayout == 1 ? -1 : currentBand, block);
    // A reader's -1 is a general failure; other negative results are thrown as the status they
    // are.
    if (result < 0) throw ComError(result == -1 ? E_FAIL : result);
    for (int32_t plane = 0; plane < planesPerBlock; ++plane) {
        for (int32_t row = 0; row < std::min(tilesPerSide, tileRows - blockRow * tilesPerSide); ++row) {
            const int32_t columns = std::min(tilesPerSide, tileColumns - blockColumn * tilesPerSide);
            for (int32_t column = 0; column < columns; ++column) cutTile(plane, row, column);
        }
    }
    // Moves on by column, then row, then band, only after cutTile has used the old position. One
    // pass over the blocks is enough if it reads all bands together.
    if (++blockColumn == blocksAcross) {
        blockColumn = 0;
        if (++blockRow == blocksDown) {
            blockRow = 0;
            const bool isLast = planesPerBlock > 1 || bandLayout == 1 || currentBand + 1 == sourceBands;
            currentBand = isLast ? -1 : currentBand + 1;
        }
    }
    // Entries of length 0 count too, so a block without valid pixels does not end the caller's
    // loop.
    return int32_t(entries.size());
}

void PloxRasterInsert::storeTiles() {
    checkContinue();
    while (prepareTiles() > 0) {
        checkContinue();
        for (QvRasterTile& tile : entries) {
            combine(tile);
            attribute.insertTile(codec, {tile.data, tile.data + tile.pixelBytes, tile.length}, band, tile.row, tile.column, tile.level,
                                 tile.bandId);
        }
    }
}

void PloxRasterInsert::storeTilesThreaded() {
    checkContinue();
    // Only encoding leaves the caller's thread; reading, combine and inserting stay on it. If any
    // of them throws, the destructor joins the threads first.
    Encoders encoders(std::max(2, attribute.getProcessorCount()), codec.maximumBytes(), band.record(), attribute.getQuality());
    // Tiles put but not yet taken. The last loop must bring this to 0, as ending the encoders
    // drops the rest.
    int32_t pendingTiles = 0;
    const auto storeOne = [&](bool wait) {
        QvRasterTile tile;
        if (!encoders.take(wait, tile)) return false;
        --pendingTiles;
        attribute.insertTileRaw(band, tile);
        return true;
    };
    while (prepareTiles() > 0) {
        checkContinue();
        for (QvRasterTile& tile : entries) {
            combine(tile);
            if (tile.length < 1) continue;
            // Takes finished tiles without waiting, and waits only at capacity: with 4 encoders
            // that is 4 + 8 = 12 pending tiles. This leaves room for the next put.
            while (pendingTiles > 0 && storeOne(pendingTiles >= encoders.capacity())) {}
            encoders.put(tile);
            ++pendingTiles;
        }
    }
    while (pendingTiles > 0) storeOne(true);
}

}
