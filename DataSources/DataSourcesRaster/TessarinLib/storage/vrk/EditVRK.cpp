/*
 * Merges pixel blocks into the tiles of a VRK dataset and writes a tile only when its cache slot
 * is needed or on Flush. Init finds out whether the raster belongs to such a dataset and where its
 * first pixel lies in the dataset's tile grid. Write and Read both go through forEachTile, which
 * divides a block at the tile borders; Write changes cached tiles, and Read prefers them to the
 * raster. Flush empties the cache and has to come before any change of raster, tile size or
 * offsets, since cached tiles are known only by row and column. For other rasters the cache stays
 * empty and the calls go straight through.
 */
#include "storage/vrk/EditVRK.h"
#include <algorithm>
#include <cmath>
#include "pixelops/conversion.h"
#include "storage/clearing.h"

inline namespace tessarin {

using rasterobject::makePnt, rasterobject::reuseBlock, rasterobject::shapeOf;

namespace {

// Halves go up for negative values too: 100.5 gives 101 and -100.5 gives -100. Results are kept in
// the int32_t range, so the int64_t sums made from them can't overflow.
int64_t rounded(double value) { return saturated<int32_t>(std::floor(value + 0.5)); }
// Plain division rounds towards zero and would put pixels left of the grid's origin into tile 0.
// With by = 512, -1 and -512 give -1, and -513 gives -2.
int64_t floorDivide(int64_t value, int64_t by) { return value >= 0 ? value / by : -((by - 1 - value) / by); }
bool fillsBytes(rstPixelType type) { return type >= rstPixelU8 && type <= rstPixelF64; }

// Returns the block itself if it has that type already.
HRESULT convert(IPixelBlock* source, rstPixelType type, ComPtr<IPixelBlock>& result) {
    const auto shape = shapeOf(source);
    // The result may thus be the caller's own block, so it must only be read.
    if (shape.type == type) { result = source; return S_OK; }
    RETURN_IF_FAILED(makeBlock(shape.planes, shape.width, shape.height, type, result));
    return Convert(query<IPixelBlock3>(source).get(), query<IPixelBlock3>(result).get(), 0);
}

// (x, y) is the place of the source's corner in the target and may be negative when the source
// begins left of the target or above it.
HRESULT copyBlock(int64_t x, int64_t y, IPixelBlock* source, IPixelBlock* target) {
    if (shapeOf(source).planes != shapeOf(target).planes) return E_FAIL;
    ComPtr<IPixelBlock> typedBlock;
    RETURN_IF_FAILED(convert(source, shapeOf(target).type, typedBlock));
    return Copy(int32_t(x), int32_t(y), {}, false, typedBlock.get(), target);
}

}

HRESULT EditVRK::Init(IRaster* newRaster, int32_t newWidth, int32_t newHeight) {
    if (!newRaster || newWidth < 1 || newHeight < 1) return E_INVALIDARG;
    return guarded([&] {
        // Cached tiles belong to the old raster and its tile grid, so they are written before
        // anything changes.
        RETURN_IF_FAILED(Flush());
        bool isVrk = false;
        int64_t column = 0, row = 0;
        ComPtr<IRasterDataset> dataset;
        // A raster without a dataset is no error; it is edited directly.
        if (const auto raster2 = query<IRaster2>(newRaster)) raster2->get_RasterDataset(&dataset);
        BString name;
        if (dataset) dataset->get_CompleteName(&name);
        const auto tiling = query<IDatasetTiling>(dataset);
        // Both conditions are needed: a dataset that offers tiling but has another extension is
        // edited directly.
        if (tiling && FileSystemPath(name).GetExtension().CompareNoCase(L".vrk") == 0) {
            double x = 0, y = 0, cellWidth = 0, cellHeight = 0;
            RETURN_IF_FAILED(tiling->GetTilingOrigin(&x, &y));
            const auto properties = query<IRasterProps>(newRaster);
            if (!properties) return E_NOINTERFACE;
            ComPtr<IEnvelope> extent;
            ComPtr<IPnt> cell;
            RETURN_IF_FAILED(properties->get_Extent(&extent));
            RETURN_IF_FAILED(properties->MeanCellSize(&cell));
            RETURN_IF_FAILED(cell->QueryCoords(&cellWidth, &cellHeight));
            const WKSEnvelope box = rasterobject::cornersOf(extent.get());
            column = rounded((box.xmin - x) / cellWidth);
            // Rows count downwards while y grows upwards, hence the reversed difference. With an
            // origin at 0 and cells of 1, a left edge of 100.4 gives column 100, and 100.5 gives
            // 101.
            row = rounded((y - box.ymax) / cellHeight);
            isVrk = true;
        }
        // Members change only from here on, after the last step that can fail, so a failed Init
        // leaves the editor as it was.
        cache = {};
        nextSlot = 0;
        raster = newRaster;
        tileWidth = newWidth, tileHeight = newHeight;
        columnOffset = column, rowOffset = row;
        isVrkDataset = isVrk;
        return S_OK;
    });
}

// Converts a tile's grid position to raster pixels. The result is negative if the tile begins
// before the raster: with a width of 512 and an offset of 100, column 0 starts at -100 and column
// 1 at 412. The product is formed in 64 bits.
HRESULT EditVRK::cornerOf(int32_t row, int32_t column, ComPtr<IPnt>& corner) const {
    return makePnt(double(int64_t(column) * tileWidth - columnOffset), double(int64_t(row) * tileHeight - rowOffset), corner);
}

IPixelBlock* EditVRK::find(int32_t row, int32_t column) const {
    const auto slot = std::find_if(cache.begin(), cache.end(),
                                   [&](const Slot& entry) { return entry.block && entry.row == row && entry.column == column; });
    return slot == cache.end() ? nullptr : slot->block.get();
}

HRESULT EditVRK::writeBack(IRasterEdit* edit, Slot& slot) {
    if (!slot.block) return S_OK;
    ComPtr<IPnt> corner;
    RETURN_IF_FAILED(cornerOf(slot.row, slot.column, corner));
    RETURN_IF_FAILED(edit->Write(corner.get(), slot.block.get()));
    // The slot is emptied only after a successful write; after a failure the tile stays cached and
    // can be written later.
    slot.block.reset();
    return S_OK;
}

// Calls visit(row, column, x, y) for each tile that the block touches inside the raster, (x, y) being the block's corner in the tile.
template <class Visit> HRESULT EditVRK::forEachTile(IPnt* origin, IPixelBlock* block, const Visit& visit) {
    const auto properties = query<IRasterProps>(raster);
    if (!properties) return E_NOINTERFACE;
    int32_t width = 0, height = 0;
    double left = 0, top = 0;
    RETURN_IF_FAILED(properties->get_Width(&width));
    RETURN_IF_FAILED(properties->get_Height(&height));
    RETURN_IF_FAILED(origin->QueryCoords(&left, &top));
    const auto shape = shapeOf(block);
    // Clipping decides which tiles are visited, but visit gets positions derived from the
    // unclipped corner, because the block's pixels are counted from there.
    const int64_t x = rounded(left), y = rounded(top), x0 = std::max<int64_t>(x, 0), y0 = std::max<int64_t>(y, 0),
                  x1 = std::min<int64_t>(x + shape.width, width), y1 = std::min<int64_t>(y + shape.height, height);
    if (x0 >= x1 || y0 >= y1) return S_OK;
    if (!fillsBytes(shape.type)) return E_NOTIMPL;
    // x1 and y1 lie one past the end, hence the - 1. With an offset of 100 and a width of 512, a
    // block of 3 pixels at 411 touches tile 0, where it begins at 511, and tile 1, where it begins
    // at -1.
    const int64_t lastRow = floorDivide(y1 - 1 + rowOffset, tileHeight), lastColumn = floorDivide(x1 - 1 + columnOffset, tileWidth);
    for (int64_t row = floorDivide(y0 + rowOffset, tileHeight); row <= lastRow; ++row)
        for (int64_t column = floorDivide(x0 + columnOffset, tileWidth); column <= lastColumn; ++column)
            RETURN_IF_FAILED(visit(int32_t(row), int32_t(column), x + columnOffset - column * tileWidth, y + rowOffset - row * tileHeight));
    return S_OK;
}

// For VRK datasets success means that the edit is cached; a failure to write it may show only in a
// later Write, in Flush or in Init.
HRESULT EditVRK::Write(IPnt* origin, IPixelBlock* block) {
    if (!origin || !block) return E_POINTER;
    return guarded([&] {
        const auto edit = query<IRasterEdit>(raster);
        if (!edit) return E_FAIL;
        if (!isVrkDataset) {
            const HRESULT status = edit->Write(origin, block);
            RETURN_IF_FAILED(status);
            RETURN_IF_FAILED(edit->Refresh());
            // The write's own status is returned, so a success code other than S_OK is not lost.
            return status;
        }
        // Tiles have the raster's pixel type: converting them to a narrower one would damage the pixels around the block.
        auto shape = shapeOf(block);
        rstPixelType type = rstPixelUnknown;
        if (const auto properties = query<IRasterProps>(raster)) properties->get_PixelType(&type);
        if (!fillsBytes(type)) type = shape.type;
        RETURN_IF_FAILED(forEachTile(origin, block, [&](int32_t row, int32_t column, int64_t x, int64_t y) {
            // A cached tile already holds all its pixels, so neither the raster nor the order of
            // the slots is touched. The copy fails if the block has another number of planes than
            // that tile.
            if (IPixelBlock* cachedTile = find(row, column)) return copyBlock(x, y, block, cachedTile);
            ComPtr<IPnt> corner;
            ComPtr<IPixelBlock> tile;
            RETURN_IF_FAILED(cornerOf(row, column, corner));
            RETURN_IF_FAILED(makeBlock(shape.planes, tileWidth, tileHeight, type, tile));
            // Tiles can reach beyond the raster, so they start as invalid zeros, and only what
            // Read fills counts as data.
            clearBlock(tile.get());
            // The tile is written as a whole later, so the pixels around the block have to be in
            // it.
            RETURN_IF_FAILED(raster->Read(corner.get(), tile.get()));
            RETURN_IF_FAILED(copyBlock(x, y, block, tile.get()));
            Slot& slot = cache[size_t(nextSlot)];
            // The slot's old tile must be written before it is replaced. If that fails, the old
            // tile stays, the new one is dropped and the caller gets the error.
            RETURN_IF_FAILED(writeBack(edit.get(), slot));
            slot = {row, column, tile};
            // Slots are taken in turn, so the tile cached first goes first, however recently it
            // was used.
            nextSlot = (nextSlot + 1) % cMaxNumCacheTiles;
            return S_OK;
        }));
        const HRESULT status = edit->Refresh();
        return FAILED(status) ? status : S_OK;
    });
}

HRESULT EditVRK::Read(IPnt* origin, IPixelBlock* block) {
    if (!origin || !block) return E_POINTER;
    if (!raster) return E_FAIL;
    return guarded([&] {
        // Clears the block, so that pixels outside the raster come back invalid, and refuses
        // unsupported pixel types before either way of reading.
        RETURN_IF_FAILED(ResetBlock(block));
        if (!isVrkDataset) return raster->Read(origin, block);
        auto shape = shapeOf(block);
        shape.width = tileWidth, shape.height = tileHeight;
        ComPtr<IPixelBlock> tile;
        return forEachTile(origin, block, [&](int32_t row, int32_t column, int64_t x, int64_t y) {
            // (x, y) is the block's corner in the tile, so the tile's corner in the block is the
            // negative of it: a block that begins at pixel 5 of a tile sees the tile begin at -5.
            if (IPixelBlock* cachedTile = find(row, column)) return copyBlock(-x, -y, cachedTile, block);
            ComPtr<IPnt> corner;
            RETURN_IF_FAILED(cornerOf(row, column, corner));
            // One block serves all tiles that are not cached, so it is cleared before each use.
            // Tiles read here do not enter the cache and can't push out edited ones.
            RETURN_IF_FAILED(reuseBlock(shape, tile));
            clearBlock(tile.get());
            RETURN_IF_FAILED(raster->Read(corner.get(), tile.get()));
            return copyBlock(-x, -y, tile.get(), block);
        });
    });
}

HRESULT EditVRK::Flush() {
    if (!raster) return S_OK;
    return guarded([&] {
        // This has to be found out before the loop below, which empties the slots.
        const bool hasEdits = std::any_of(cache.begin(), cache.end(), [](const Slot& slot) { return bool(slot.block); });
        const auto edit = query<IRasterEdit>(raster);
        // A raster that can't be edited is a failure only if edits would be lost, so Init can
        // still leave such a raster.
        if (!edit) return hasEdits ? E_FAIL : S_OK;
        // The first failure ends the loop; that tile and the ones after it stay cached for another
        // try.
        for (Slot& slot : cache) RETURN_IF_FAILED(writeBack(edit.get(), slot));
        nextSlot = 0;
        const HRESULT status = edit->Refresh();
        // If there was nothing to write, a failed refresh is ignored.
        return hasEdits && FAILED(status) ? status : S_OK;
    });
}

HRESULT EditVRK::ResetBlock(IPixelBlock* block) {
    if (!block) return E_POINTER;
    if (!fillsBytes(shapeOf(block).type)) return E_NOTIMPL;
    clearBlock(block);
    return S_OK;
}

}
