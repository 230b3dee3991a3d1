#pragma once
#include <memory>
#include "storage/geodatabase/engine.h"

inline namespace tessarin {

class PloxRasterAttr;

// Threads that encode and store tiles, as part of the transaction of the thread that created them.
class TileWriters {
public:
    TileWriters(PloxRasterAttr& attribute, IWorkspace* workspace, const QvRasterBand& band, int32_t threads);
    ~TileWriters() { stop(); }
    void put(const QvRasterTile& tile);  // tile: decoded; is copied. Throws errors of the threads
    HRESULT stop();  // returns when every tile is stored, with the first error or S_OK

private:
    static void* ThreadMainWriter(void* writers);
    void writeTilesThreaded();

    PloxRasterAttr& attribute;
    IWorkspace* const workspace;
    const RasterBand band;
    const int32_t quality;
    RasterTileBuffer buffer;
    const int32_t count;
    std::unique_ptr<SystemThread[]> threads;
};

}
