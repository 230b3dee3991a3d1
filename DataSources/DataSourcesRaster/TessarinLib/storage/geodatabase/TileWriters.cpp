/*
 * Encodes and stores tiles on several threads while one buffer with a mutex and two conditions
 * links them to the producer. put waits for space and adds a tile; the writers take tiles out,
 * compress them and insert them through the shared attribute. The first failure is kept in the
 * buffer, ends the writers and is thrown by later calls of put. stop must be called to finish the
 * remaining tiles and to learn the result.
 */
#include "storage/geodatabase/TileWriters.h"
#include <cstring>
#include <mutex>
#include "storage/geodatabase/PloxRasterAttr.h"
#include "storage/geodatabase/tableRows.h"

inline namespace tessarin {

TileWriters::TileWriters(PloxRasterAttr& attribute, IWorkspace* workspace, const QvRasterBand& record, int32_t count)
    : attribute(attribute), workspace(workspace), band(record), quality(attribute.getQuality()), count(count),
      threads(std::make_unique<SystemThread[]>(count)) {
    // Has to be ready before the first thread starts, since the writers use it at once.
    buffer.initialize(RasterTile(band).maximumBytes(), 8);
    try { for (int32_t i = 0; i < count; ++i) threads[i].create(&ThreadMainWriter, this); }
    catch (...) {
        // Threads already running use this object, so they must end before the exception destroys
        // its members.
        stop();
        throw;
    }
}

void TileWriters::put(const QvRasterTile& tile) {
    const std::lock_guard lock(buffer.mutex);
    buffer.waitToAddData();
    // Checked after the wait, because a failing writer also wakes a producer that waits for space.
    if (buffer.errorCode) throw ComError(buffer.errorCode);
    buffer.putTile(tile);
    buffer.dataCondition.broadcast();
}

HRESULT TileWriters::stop() {
    {
        const std::lock_guard lock(buffer.mutex);
        buffer.done = true;
        buffer.dataCondition.broadcast();
    }
    // Joins without holding the mutex, which the writers need in order to empty the buffer and
    // end.
    for (int32_t i = 0; i < count; ++i) threads[i].join();
    return buffer.errorCode;
}

void* TileWriters::ThreadMainWriter(void* writers) {
    static_cast<TileWriters*>(writers)->writeTilesThreaded();
    return nullptr;
}

void TileWriters::writeTilesThreaded() {
    const HRESULT result = rasterRows::statusOf([&] {
        const RasterChangeHelper changeHelper(workspace);
        RasterTile codec(band);
        MemBuffer copy;
        for (;;) {
            QvRasterTile tile;
            {
                const std::lock_guard lock(buffer.mutex);
                buffer.waitToRemoveData();
                if (buffer.tileCount == 0 || buffer.errorCode) return;
                tile = buffer.getTile();
                // Copied under the lock, because the slot may be overwritten once space is
                // signalled. The slow encoding and inserting then run unlocked, in parallel with
                // other writers.
                std::memcpy(copy.allocate(tile.length), tile.data, tile.length);
                buffer.spaceCondition.broadcast();
            }
            tile.length = codec.encode(copy.data(), tile.length, quality);
            tile.data = codec.outputBuffer() + 4;
            attribute.tileInsertRun(tile);
        }
    });
    if (SUCCEEDED(result)) return;
    const std::lock_guard lock(buffer.mutex);
    if (!buffer.errorCode) buffer.errorCode = result;
    // Wakes both sides: a producer waiting for space and writers waiting for data would otherwise
    // not notice the failure.
    buffer.spaceCondition.broadcast();
    buffer.dataCondition.broadcast();
}

}
