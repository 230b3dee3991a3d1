#pragma once
#include "storage/geodatabase/PloxTileDataQuery.h"

inline namespace tessarin {

// Statistics and histogram of the stored tiles of a band. The calling thread reads the tiles, another thread decodes and counts them.
class BandStatistics {
public:
    BandStatistics(ITable* blockTable, const QvRasterBand& band, int32_t level);
    void calculateStatsThreaded();  // throws errors of either thread

    QvStatistics results[3];
    int32_t count = 1;  // 3 for interleaved bands

private:
    void run(void* (*threadMain)(void*));
    static void* ThreadMainStats(void* self);
    static void* ThreadMainHistogram(void* self);
    void statsThreaded();
    void histogramThreaded();
    template <class Work> void forTiles(Work&& work);  // runs on the decoding thread; `work` gets each decoded tile
    void fail(HRESULT code);
    void allocateHistogram(QvStatistics& statistics, QV_BIN_FUNCTION_TYPE function, int32_t bins);

    const RasterBand band;
    const int32_t level, largestTile;
    PloxTileDataQuery query;
    RasterTileBuffer buffer;
};

}
