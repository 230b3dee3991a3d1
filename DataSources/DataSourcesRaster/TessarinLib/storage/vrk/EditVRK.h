#pragma once
#include <array>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Edits a raster block by block. VRK datasets store tiles as a whole, so blocks are merged into tiles first, and up to 8 edited tiles are
// cached: several blocks in one tile cost one write. Read returns cached edits, too. Other rasters are read and written directly. The
// raster must exist until the editor is destroyed. Copies of an editor share the cached tiles, and each copy writes them. Not thread-safe.
class TESSARIN_API EditVRK {
public:
    static constexpr int32_t cMaxNumCacheTiles = 8;

    EditVRK() = default;
    EditVRK(const EditVRK&) = default;
    EditVRK& operator=(const EditVRK&) = default;
    virtual ~EditVRK() { Flush(); }  // call Flush before to detect failures

    HRESULT Init(IRaster* raster, int32_t tileWidth, int32_t tileHeight);  // flushes first; if that fails, the editor stays unchanged
    HRESULT Write(IPnt* origin, IPixelBlock* block);
    HRESULT Read(IPnt* origin, IPixelBlock* block);  // E_NOTIMPL unless pixels are real numbers of 8 to 64 bits
    HRESULT Flush();
    HRESULT ResetBlock(IPixelBlock* block);  // all planes 0 and invalid

private:
    struct Slot {
        int32_t row = -1, column = -1;
        ComPtr<IPixelBlock> block;  // null: unused slot
    };
    template <class Visit> HRESULT forEachTile(IPnt* origin, IPixelBlock* block, const Visit& visit);
    IPixelBlock* find(int32_t row, int32_t column) const;
    HRESULT cornerOf(int32_t row, int32_t column, ComPtr<IPnt>& corner) const;
    HRESULT writeBack(IRasterEdit* edit, Slot& slot);

    bool isVrkDataset = false;
    int32_t tileHeight = 0, tileWidth = 0;
    int64_t columnOffset = 0, rowOffset = 0;  // of the raster's first pixel in the dataset's tile grid
    IRaster* raster = nullptr;
    int32_t nextSlot = 0;
    std::array<Slot, cMaxNumCacheTiles> cache;
};

}
