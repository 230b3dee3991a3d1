/*
 * Computes statistics and a histogram for a stored band by passing encoded tiles through a small
 * shared buffer to one decoding thread. Pixels of up to 8 bits need a single pass; deeper ones
 * need a second, because their bins depend on the minimum and maximum found by the first. The
 * decoding thread gathers its numbers in local variables and merges them into the results under
 * the buffer's lock at the end. An error of either thread is kept in the buffer and thrown after
 * the join.
 */
#include "storage/geodatabase/BandStatistics.h"
#include <mutex>
#include "storage/geodatabase/tableRows.h"

inline namespace tessarin {

// The initializers rely on the declaration order in the class: band comes first, as largestTile is
// computed from it, and query needs largestTile.
BandStatistics::BandStatistics(ITable* blockTable, const QvRasterBand& record, int32_t level)
    : band(record), level(level), largestTile(RasterTile(band).maximumBytes()), query(blockTable, largestTile) {
    if (record.statistics) results[0].ignoreValues = record.statistics->ignoreValues;
}

void BandStatistics::allocateHistogram(QvStatistics& statistics, QV_BIN_FUNCTION_TYPE function, int32_t bins) {
    statistics.binFunction = function;
    if (!statistics.histogramAlloc(bins)) throw ComError(E_OUTOFMEMORY);
}

void BandStatistics::calculateStatsThreaded() {
    // The type code holds the bit depth above its lowest three bits: 258 >> 3 is 32.
    const int32_t type = clntRasterBand::getPixelType(&band.record()), depth = type >> 3;
    if (RasterTile(band).bitsPerPixel() == 24) count = 3;
    for (int32_t i = 0; i < count && depth <= 8; ++i) allocateHistogram(results[i], QV_BIN_UNIQUE, 1 << depth);
    run(&ThreadMainStats);
    if (results[0].pixelCount == 0 || depth <= 8) return;

    const double range = results[0].maximum - results[0].minimum + 1;  // the range is known only now
    // With values from 100 to 355 the range is 256 and each whole number gets a bin of its own;
    // with 100 to 356 it is 257, so 256 equal bins share it.
    const bool fewValues = depth <= 32 && type != 258 && range <= 256;  // 258: floats of 32 bits
    allocateHistogram(results[0], fewValues ? QV_BIN_UNIQUE : QV_BIN_EQUAL, fewValues ? int32_t(range) : 256);
    run(&ThreadMainHistogram);
}

void BandStatistics::run(void* (*threadMain)(void*)) {
    buffer.initialize(largestTile, 8);
    query.start(band.record().bandId, level, band.getBlockExtentByLevel(level));
    SystemThread thread;
    thread.create(threadMain, this);
    // Exceptions become a status here, because leaving before the join would let the thread go on
    // using this object.
    const HRESULT status = rasterRows::statusOf([&] {
        while (const QvRasterTile* tile = query.nextTile()) {
            const std::lock_guard lock(buffer.mutex);
            buffer.waitToAddData();
            if (buffer.errorCode) return;
            buffer.putTile(*tile);
            buffer.dataCondition.broadcast();
        }
    });
    if (FAILED(status)) fail(status);
    {
        const std::lock_guard lock(buffer.mutex);
        buffer.done = true;
        // Without this wake-up, a decoder waiting at an empty buffer could keep the join from
        // returning.
        buffer.dataCondition.broadcast();
    }
    thread.join();
    if (buffer.errorCode) throw ComError(buffer.errorCode);
}

void BandStatistics::fail(HRESULT code) {
    const std::lock_guard lock(buffer.mutex);
    // The first error wins. Both conditions are signalled, since either thread may be the one
    // waiting.
    if (!buffer.errorCode) buffer.errorCode = code;
    buffer.spaceCondition.broadcast();
    buffer.dataCondition.broadcast();
}

template <class Work> void BandStatistics::forTiles(Work&& work) {
    RasterTile codec(band);
    MemBuffer encoded, decoded;
    decoded.allocate(codec.pixelAndMaskBytes());
    for (;;) {
        int32_t length;
        {
            const std::lock_guard lock(buffer.mutex);
            buffer.waitToRemoveData();
            if (buffer.tileCount == 0 || buffer.errorCode) return;
            const QvRasterTile& tile = buffer.getTile();
            length = tile.length;
            // Copied under the lock, so that the slow decoding can run without it while the reader
            // refills the buffer.
            std::copy_n(tile.data, length, encoded.allocate(length));
            buffer.spaceCondition.broadcast();
        }
        length = codec.decode(encoded.data(), length, decoded.data());
        work(codec, decoded.data(), length);
    }
}

void* BandStatistics::ThreadMainStats(void* self) {
    auto& run = *static_cast<BandStatistics*>(self);
    if (const HRESULT result = rasterRows::statusOf([&] { run.statsThreaded(); }); FAILED(result)) run.fail(result);
    return nullptr;
}

void* BandStatistics::ThreadMainHistogram(void* self) {
    auto& run = *static_cast<BandStatistics*>(self);
    if (const HRESULT result = rasterRows::statusOf([&] { run.histogramThreaded(); }); FAILED(result)) run.fail(result);
    return nullptr;
}

void BandStatistics::statsThreaded() {
    QvStatistics tileStatistics[3];
    QvStatistics* const pointers[3] = {&tileStatistics[0], &tileStatistics[1], &tileStatistics[2]};
    // Band i counts from index i * 256, so the third band starts at 512.
    std::vector<double> histograms(3 * 256);
    for (int32_t i = 0; i < count; ++i) tileStatistics[i].ignoreValues = results[i].ignoreValues;
    const bool hasHistogram = !results[0].histogram.empty();
    forTiles([&](const RasterTile& codec, const uint8_t* data, int32_t length) {
        codec.calculateStats(data, length, pointers, count, hasHistogram ? histograms.data() : nullptr);
    });
    const std::lock_guard lock(buffer.mutex);
    for (int32_t i = 0; i < count; ++i) {
        results[i].add(tileStatistics[i]);
        results[i].addHistogram(histograms.data() + i * 256);
    }
}

void BandStatistics::histogramThreaded() {
    std::vector<double> histogram(256);
    forTiles([&](const RasterTile& codec, const uint8_t* data, int32_t length) {
        codec.getHistogram(data, length, results[0], histogram.data());
    });
    const std::lock_guard lock(buffer.mutex);
    results[0].addHistogram(histogram.data());
}

}
