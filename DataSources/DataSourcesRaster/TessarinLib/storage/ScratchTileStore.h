#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// A temporary raster on disk for a single operation, in its own folder inside the temporary folder. Blocks are written and read at any
// pixel; pixels that were never written are 0 and invalid. All blocks of a store must have the same number of planes and the same pixel
// type. Not thread-safe.
class TESSARIN_API WrensTempRasterDs {
public:
    WrensTempRasterDs() = default;
    virtual ~WrensTempRasterDs() { Clear(); }
    WrensTempRasterDs(const WrensTempRasterDs&) = delete;  // two owners would delete each other's tiles
    WrensTempRasterDs& operator=(const WrensTempRasterDs&) = delete;

    // Discards the previous content. prefix: start of the folder's name; not empty. tileSize: pixels per side, at least 2.
    HRESULT Init(const String& prefix, int32_t width, int32_t height, int32_t tileSize);
    HRESULT Write(IPnt* origin, IPixelBlock* block);
    HRESULT Read(IPnt* origin, IPixelBlock* block);
    void Clear();  // deletes the folder

private:
    template <class Visit> HRESULT forEachTile(IPnt* origin, IPixelBlock* block, const Visit& visit);
    HRESULT readTile(int32_t row, int32_t column, IPixelBlock* tile);  // S_FALSE if the tile was never written
    HRESULT writeTile(int32_t row, int32_t column, IPixelBlock* tile);
    String rowFolder(int32_t row) const { return String().Format(L"%sdir%d/", folder, row); }

    String folder;  // ends with a separator; empty: no store
    int32_t width = 0, height = 0, tileSize = 0;
};

}
