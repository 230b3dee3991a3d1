#pragma once
#include <memory>
#include "storage/geodatabase/engine.h"

inline namespace tessarin {

class PloxRasterAttr;

// Threads that encode and store the tiles they are given, inside the change of the thread that made them.
class TileWriters {
public:
    TileWriters(PloxRasterAttr& attribute, IWorkspace* workspace, const QvRasterBand& band, int32_t threads);
    ~TileWriters() { stop(); }
    void put(const QvRasterTile& tile);  // decoded; copies it. Throws what went wrong on the threads
    HRESULT stop();  // when every tile is stored; what went wrong, S_OK for nothing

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
