// Iterates over the blocks of a raster: left to right, then top to bottom.
#include <algorithm>
#include "platform.h"

inline namespace tessarin {

namespace {

// Initialize reads the first block at once, so the getters can be used before the first call of
// Next. Blocks at the right and bottom edges are cut to the raster: 5000 columns in blocks of 2048
// give widths 2048, 2048 and 904.
class RasterCursor final : public ComObject<RasterCursor, IRasterCursorInit, IRasterCursor> {
public:
    HRESULT Initialize(IRaster* source, IPnt* blockSize) override { return InitializeEx(source, blockSize, 0, 0, 0, 0); }

    HRESULT InitializeEx(IRaster* source, IPnt* blockSize, int32_t, int32_t, int32_t, int32_t) override {
        // Cleared first, so that after a failed check Next returns E_UNEXPECTED instead of going
        // on with the old raster.
        raster.reset();
        block.reset();
        const auto props = query<IRasterProps>(source);
        if (!props) return E_INVALIDARG;
        RETURN_IF_FAILED(props->get_Width(&columns));
        RETURN_IF_FAILED(props->get_Height(&rows));
        double width = 2048, height = 512;
        if (blockSize) blockSize->QueryCoords(&width, &height);
        // Written as a negated test so that NaN is refused too.
        if (!(width >= 1 && height >= 1) || columns < 1 || rows < 1) return E_INVALIDARG;
        // The minimum is taken in double, as a huge block size would not fit into int32_t; a
        // fraction is then cut off.
        blockWidth = int32_t(std::min<double>(width, columns));
        blockHeight = int32_t(std::min<double>(height, rows));
        RETURN_IF_FAILED(HxCreateInstance(CLSID_Pnt, corner));
        RETURN_IF_FAILED(HxCreateInstance(CLSID_Pnt, size));
        column = row = 0;
        raster = source;
        return read();
    }

    HRESULT get_TopLeft(IPnt** topLeft) override { return corner ? corner.copyTo(topLeft) : E_UNEXPECTED; }

    HRESULT get_PixelBlock(IPixelBlock** current) override {
        RETURN_IF_FAILED(answer(nullptr, current));
        return block ? block.copyTo(current) : E_UNEXPECTED;
    }

    HRESULT Next(int32_t) override {
        if (!raster) return E_UNEXPECTED;
        // Stays at the end: row is not advanced again, and further calls return S_FALSE.
        if (row >= rows) return S_FALSE;
        column += blockWidth;
        if (column >= columns) column = 0, row += blockHeight;
        return row < rows ? read() : S_FALSE;
    }

private:
    HRESULT read() {
        const int32_t width = std::min(blockWidth, columns - column), height = std::min(blockHeight, rows - row);
        int32_t oldWidth = 0, oldHeight = 0;
        if (block) block->get_Width(&oldWidth), block->get_Height(&oldHeight);
        // The block is reused while the size stays the same, so its pixels are overwritten by the
        // next read. Without a block the old size is 0, which never matches.
        if (width != oldWidth || height != oldHeight) {
            size->PutCoords(width, height);
            RETURN_IF_FAILED(raster->CreatePixelBlock(size.get(), &block));
        }
        corner->PutCoords(column, row);
        return raster->Read(corner.get(), block.get());
    }

    ComPtr<IRaster> raster;
    ComPtr<IPixelBlock> block;
    ComPtr<IPnt> corner, size;
    int32_t columns = 0, rows = 0, blockWidth = 0, blockHeight = 0, column = 0, row = 0;
};

const RegisterClass<RasterCursor> registration{CLSID_RasterCursor, L"RasterCursor"};

}

}
