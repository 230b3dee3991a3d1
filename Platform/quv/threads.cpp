/*
 * Provides the thread primitives and the buffers that hand raster tiles from one thread to
 * another. A producer locks the buffer's mutex, waits for space, puts a tile and signals
 * dataCondition; a consumer does the same with waitToRemoveData, getTile and spaceCondition.
 * Setting done or errorCode ends both waits, so callers must look at tileCount again afterwards.
 * RasterCodecThreaded instead holds a single tile of its own, which putTile fills and encode then
 * replaces by its compressed form.
 */
#include <algorithm>
#include <cstring>
#include <thread>
#include "os/gdalDrivers.h"
#include "quv/quv.h"

inline namespace tessarin {

namespace quv {

int32_t Utility::getProcessorCount() {
    // queried for each raster that is opened
    static const int32_t count = areThreadsScarce() ? 1 : std::max(1, int32_t(std::thread::hardware_concurrency()));
    return count;
}

void SystemCondition::wait(SystemMutex& mutex) {
    // The caller already holds the mutex, so the lock adopts it; release() below keeps the
    // destructor from unlocking it, and the caller still holds it on return.
    std::unique_lock lock(mutex.mutex, std::adopt_lock);
    condition.wait(lock);
    lock.release();
}

void SystemThread::create(void* (*function)(void*), void* argument) {
    // Assigning to a std::thread that is still joinable would terminate the process.
    join();
    thread = std::thread(function, argument);
}

void SystemThread::join() {
    if (thread.joinable()) thread.join();
}

void BufferAccessThreaded::waitToAddData() {
    while (tileCount >= slotCount && !done && !errorCode) spaceCondition.wait(mutex);
}

void BufferAccessThreaded::waitToRemoveData() {
    while (tileCount < 1 && !done && !errorCode) dataCondition.wait(mutex);
}

void RasterTileBuffer::initialize(int32_t newSlotBytes, int32_t newSlots) {
    // Slots are replaced when their number changes; otherwise they are kept for reuse. There is at
    // least one, so that the modulo by slotCount is defined.
    if (int32_t(slots.size()) != newSlots) slots = std::vector<Slot>(std::max(newSlots, 1));
    slotCount = int32_t(slots.size());
    slotBytes = newSlotBytes;
    first = tileCount = errorCode = 0;
    done = false;
}

void RasterTileBuffer::putTile(const QvRasterTile& tile) {
    // A tile that finds no room or is too long is dropped without an error.
    if (tileCount >= slotCount || tile.length > slotBytes) return;
    // The slots form a ring: with 8 slots, first 6 and 3 tiles waiting, the next one goes to (6 +
    // 3) % 8 = 1.
    Slot& slot = slots[(first + tileCount) % slotCount];
    slot.tile = tile;
    slot.tile.data = slot.bytes.allocate(std::max(tile.length, 1));
    if (tile.length > 0) std::memcpy(slot.tile.data, tile.data, tile.length);
    ++tileCount;
}

const QvRasterTile& RasterTileBuffer::getTile() {
    // The reference points into the slot, which a later putTile may overwrite, so use it before
    // giving up the mutex. If the buffer is empty, it refers to an old tile.
    const QvRasterTile& tile = slots[first].tile;
    if (tileCount > 0) {
        first = (first + 1) % slotCount;
        --tileCount;
    }
    return tile;
}

RasterCodecThreaded* RasterCodecThreaded::createArray(int32_t count) { return new RasterCodecThreaded[std::max(count, 0)]; }
void RasterCodecThreaded::freeArray(RasterCodecThreaded* encoders) { delete[] encoders; }
void RasterCodecThreaded::initialize(int32_t slotBytes) { bytes.allocate(slotBytes); }

void RasterCodecThreaded::putTile(const QvRasterTile& newTile, int32_t tileWidth, int32_t tileHeight, int32_t newQuality) {
    // The codec is rebuilt just when the pixel type or tile size changes; shape remembers what it
    // was built for.
    if (!codec || shape.bandTypes != newTile.bandTypes || shape.tileWidth != tileWidth || shape.tileHeight != tileHeight) {
        shape = {};
        shape.bandTypes = newTile.bandTypes;
        shape.tileWidth = tileWidth;
        shape.tileHeight = tileHeight;
        codec = std::make_unique<RasterTile>(RasterBand(shape));
    }
    tile = newTile;
    tile.data = bytes.allocate(std::max(newTile.length, 1));
    if (newTile.length > 0) std::memcpy(tile.data, newTile.data, newTile.length);
    quality = newQuality;
    full = newTile.length > 0;
}

void RasterCodecThreaded::encode() {
    tile.length = codec->encode(tile.data, tile.length, quality);
    // The result stays in the codec's buffer and tile.length is now the encoded length, so another
    // encode needs a new putTile first.
    tile.data = codec->outputBuffer() + 4;
}

}

}
