#pragma once
#include <array>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Edits a raster block by block. Where its dataset is a VRK dataset, whose tiles are stored whole, blocks are merged into tiles first, and
// up to 8 edited tiles wait here: several blocks in one tile cost one write. Read sees them. Other rasters are read and written directly.
// The caller keeps the raster alive until the editor is gone. Copies share the waiting tiles, and each writes them. One thread at a time.
class TESSARIN_API EditVRK {
public:
    static constexpr int32_t cMaxNumCacheTiles = 8;

    EditVRK() = default;
    EditVRK(const EditVRK&) = default;
    EditVRK& operator=(const EditVRK&) = default;
    virtual ~EditVRK() { Flush(); }  // call Flush before to learn of a failure

    HRESULT Init(IRaster* raster, int32_t tileWidth, int32_t tileHeight);  // flushes first; when that fails, the editor stays as it was
    HRESULT Write(IPnt* origin, IPixelBlock* block);
    HRESULT Read(IPnt* origin, IPixelBlock* block);  // E_NOTIMPL for pixels that do not fill whole bytes, and complex ones
    HRESULT Flush();
    HRESULT ResetBlock(IPixelBlock* block);  // all planes 0 and invalid

private:
    struct Slot {
        int32_t row = -1, column = -1;
        ComPtr<IPixelBlock> block;  // empty: nothing waits
    };
    template <class Use> HRESULT forEachTile(IPnt* origin, IPixelBlock* block, const Use& use);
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
