#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// A raster on disk for the time of one operation, in a folder of its own below the temporary folder. Blocks are written and read at any
// pixel; what was never written is 0 and invalid. All blocks of a store have the same planes and pixel type. One thread at a time.
class TESSARIN_API WrensTempRasterDs {
public:
    WrensTempRasterDs() = default;
    virtual ~WrensTempRasterDs() { Clear(); }
    WrensTempRasterDs(const WrensTempRasterDs&) = delete;  // two owners would delete each other's tiles
    WrensTempRasterDs& operator=(const WrensTempRasterDs&) = delete;

    // Tiles from 2 pixels a side; drops what the store held. The folder's name begins with the prefix, which must not be empty.
    HRESULT Init(const String& prefix, int32_t width, int32_t height, int32_t tileSize);
    HRESULT Write(IPnt* origin, IPixelBlock* block);
    HRESULT Read(IPnt* origin, IPixelBlock* block);
    void Clear();  // deletes the folder

private:
    template <class Use> HRESULT forEachTile(IPnt* origin, IPixelBlock* block, const Use& use);
    HRESULT readTile(int32_t row, int32_t column, IPixelBlock* tile);  // S_FALSE: there is none
    HRESULT writeTile(int32_t row, int32_t column, IPixelBlock* tile);
    String rowFolder(int32_t row) const { return String().Format(L"%sdir%d/", folder, row); }

    String folder;  // ends with a separator; empty: no store
    int32_t width = 0, height = 0, tileSize = 0;
};

}
