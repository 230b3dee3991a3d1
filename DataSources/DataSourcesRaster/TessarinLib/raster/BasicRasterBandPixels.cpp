// Pixels of a band: blocks of its own or another type, and pending edits.
#include "pixelops/conversion.h"
#include "raster/BasicRasterBand.h"
#include "raster/BasicRasterHelpers.h"

// Read, Write, ReadBlock and WriteBlock bring the caller's block to the band's pixel type, pass it
// to the matching Basic method of the derived class, and convert back after a read. While the undo
// levels are above 0, a transaction exists whose edit store can take the writes, and Read lays the
// pending edits over the stored pixels. put_UndoLevels creates and drops this transaction, and the
// other methods reach it through a copy made under the lock.
inline namespace tessarin {

using namespace rasterobject;

HRESULT BasicRasterBand::ReadBasic(IPnt*, IPixelBlock*) { return E_NOTIMPL; }
HRESULT BasicRasterBand::WriteBasic(IPnt*, IPixelBlock*) { return E_NOTIMPL; }
HRESULT BasicRasterBand::ReadBlockBasic(int32_t, int32_t, int32_t, IPixelBlock*) { return E_NOTIMPL; }
HRESULT BasicRasterBand::WriteBlockBasic(int32_t, int32_t, int32_t, IPixelBlock*) { return E_NOTIMPL; }

HRESULT BasicRasterBand::CreatePixelBlock(IPnt* size, IPixelBlock** block) {
    // The output is cleared before the size is checked, so a failing call leaves no stale pointer
    // with the caller.
    RETURN_IF_FAILED(answer(nullptr, block));
    if (!size) return E_INVALIDARG;
    double columns = 0, rows = 0;
    RETURN_IF_FAILED(size->QueryCoords(&columns, &rows));
    ComPtr<IPixelBlock> newBlock;
    if (FAILED(makeBlock(1, saturated<int32_t>(columns), saturated<int32_t>(rows), pixelType, newBlock))) return E_FAIL;
    return answer(newBlock, block);
}

HRESULT BasicRasterBand::CreatePixelBlock(IPixelBlock** block) {
    RETURN_IF_FAILED(answer(nullptr, block));
    // Without a size, the block takes the block width and height of the dataset, so the dataset
    // must offer IRasterDataset3; otherwise the result is E_FAIL.
    const auto dataset = query<IRasterDataset3>(rasterDataset);
    int32_t columns = 0, rows = 0;
    if (!dataset || FAILED(dataset->get_BlockWidth(&columns)) || FAILED(dataset->get_BlockHeight(&rows))) return E_FAIL;
    ComPtr<IPixelBlock> newBlock;
    if (FAILED(makeBlock(1, columns, rows, pixelType, newBlock))) return E_FAIL;
    return answer(newBlock, block);
}

HRESULT BasicRasterBand::PreparePixelBlock(IPixelBlock* block, rstPixelType* type, IPixelBlock** bandBlock) {
    if (!block) return E_INVALIDARG;
    RETURN_IF_FAILED(block->get_PixelType(0, type));
    // With equal types the pixels go straight into or out of the caller's block. Callers compare
    // the returned type with pixelType to learn whether a conversion is still due.
    if (*type == pixelType) return answer(ComPtr(block), bandBlock);
    int32_t columns = 0, rows = 0;
    RETURN_IF_FAILED(block->get_Width(&columns));
    RETURN_IF_FAILED(block->get_Height(&rows));
    ComPtr<IPnt> size;
    RETURN_IF_FAILED(makePnt(columns, rows, size));
    return CreatePixelBlock(size.get(), bandBlock);
}

// Converts the pixels if the caller's block is of another type.
HRESULT BasicRasterBand::finishRead(HRESULT status, rstPixelType type, IPixelBlock* bandBlock, IPixelBlock* block) {
    // With equal types bandBlock is the caller's block itself, so there is nothing to copy. After
    // a failed read the caller's block is not converted into.
    if (FAILED(status) || type == pixelType) return status;
    return Convert(query<IPixelBlock3>(bandBlock).get(), query<IPixelBlock3>(block).get(), 0);
}

HRESULT BasicRasterBand::prepareWrite(IPixelBlock* block, ComPtr<IPixelBlock>& bandBlock) {
    rstPixelType type = rstPixelUnknown;
    RETURN_IF_FAILED(PreparePixelBlock(block, &type, &bandBlock));
    return type == pixelType ? S_OK : Convert(query<IPixelBlock3>(block).get(), query<IPixelBlock3>(bandBlock).get(), 0);
}

HRESULT BasicRasterBand::Read(IPnt* topLeft, IPixelBlock* block) {
    return guarded([&]() -> HRESULT {
        rstPixelType type = rstPixelUnknown;
        ComPtr<IPixelBlock> bandBlock;
        RETURN_IF_FAILED(PreparePixelBlock(block, &type, &bandBlock));
        RETURN_IF_FAILED(ReadBasic(topLeft, bandBlock.get()));
        // The store receives blocks in the band's type from Write, so the edits are overlaid
        // before the conversion to the caller's type. They must follow ReadBasic, which would
        // otherwise overwrite them with the stored pixels.
        if (const auto edits = pendingEdits()) RETURN_IF_FAILED(edits->Overlay(topLeft, bandBlock.get()));
        return finishRead(S_OK, type, bandBlock.get(), block);
    });
}

HRESULT BasicRasterBand::Write(IPnt* topLeft, IPixelBlock* block) {
    return guarded([&]() -> HRESULT {
        ComPtr<IPixelBlock> bandBlock;
        RETURN_IF_FAILED(prepareWrite(block, bandBlock));
        // pendingEdits is not used here because it is empty when the pending count is 0. If 3 of 3
        // steps were undone, an open store must still take the next write; otherwise the pixels go
        // directly to WriteBasic.
        const auto edits = query<IRasterEditStore>(lock.copy(transaction));  // also after all of its edits were undone
        return edits && edits->IsOpen(0) ? edits->Write(topLeft, bandBlock.get()) : WriteBasic(topLeft, bandBlock.get());
    });
}

HRESULT BasicRasterBand::ReadBlock(int32_t blockColumn, int32_t blockRow, int32_t level, IPixelBlock* block) {
    return guarded([&]() -> HRESULT {
        // Block reads do not overlay edits, so they are refused as long as a transaction exists,
        // even one with nothing pending. Otherwise the caller would get stored pixels that differ
        // from those of Read.
        if (lock.copy(transaction)) return E_FAIL;
        rstPixelType type = rstPixelUnknown;
        ComPtr<IPixelBlock> bandBlock;
        RETURN_IF_FAILED(PreparePixelBlock(block, &type, &bandBlock));
        return finishRead(ReadBlockBasic(blockColumn, blockRow, level, bandBlock.get()), type, bandBlock.get(), block);
    });
}

HRESULT BasicRasterBand::WriteBlock(int32_t blockColumn, int32_t blockRow, int32_t level, IPixelBlock* block) {
    return guarded([&]() -> HRESULT {
        // A block written here would bypass the edit store and could not be undone through it.
        if (lock.copy(transaction)) return E_FAIL;
        ComPtr<IPixelBlock> bandBlock;
        RETURN_IF_FAILED(prepareWrite(block, bandBlock));
        return WriteBlockBasic(blockColumn, blockRow, level, bandBlock.get());
    });
}

HRESULT BasicRasterBand::Flush() { return S_OK; }

// The band itself represents its cache.

HRESULT BasicRasterBand::AcquireCache(IUnknown** cache) {
    const std::lock_guard guard(lock);
    // The count rises only after the pointer was handed out, so a failed call needs no matching
    // ReturnCache.
    RETURN_IF_FAILED(answer(query<IUnknown>(this), cache));
    ++cacheRefs;
    return S_OK;
}

HRESULT BasicRasterBand::ReturnCache(IUnknown* cache, int32_t* count) {
    // Both checks come before the decrement, so a rejected call leaves the count as it was. After
    // two acquisitions, the first return reports 1.
    if (!sameObject(cache, this)) return E_FAIL;
    if (!count) return E_POINTER;
    const std::lock_guard guard(lock);
    return answer(--cacheRefs, count);
}

HRESULT BasicRasterBand::get_NumCacheRefs(int32_t* count) { return answer(lock.copy(cacheRefs), count); }

// Pending edits

ComPtr<IRasterEditStore> BasicRasterBand::pendingEdits() const {
    int32_t pendingSteps = 0;
    const auto current = lock.copy(transaction);
    // Undo with 0 steps is called just to learn how many steps are pending.
    return current && SUCCEEDED(current->Undo(0, &pendingSteps)) && pendingSteps != 0 ? query<IRasterEditStore>(current) : nullptr;
}

HRESULT BasicRasterBand::put_UndoLevels(int32_t levels) {
    if (levels < 0) return E_INVALIDARG;
    const std::lock_guard guard(lock);
    // A change from 5 to 10 levels keeps the existing store and its edits; a new store is made
    // only when there is none.
    if (levels > 0 && !transaction) {
        ComPtr<IRasterEditStore> store;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterEditStore, store));
        RETURN_IF_FAILED(store->Init(this, -1));
        transaction = query<IRasterTransaction2>(store);
        if (!transaction) return E_NOINTERFACE;
    }
    // This is reached only if levels is 0 or a transaction exists, so a failed creation leaves
    // undoLevels unchanged. Level 0 releases the store without calling Commit, so edits that are
    // to be kept must be committed first.
    undoLevels = levels;
    if (levels == 0) transaction.reset();
    else transaction->put_UndoLevels(levels);
    return S_OK;
}

HRESULT BasicRasterBand::get_UndoLevels(int32_t* levels) { return answer(lock.copy(undoLevels), levels); }

HRESULT BasicRasterBand::Commit() {
    // The copy holds a reference, so the store survives the call even if another thread sets the
    // undo levels to 0. Without a transaction, writes went directly to WriteBasic and there is
    // nothing to commit.
    const auto current = lock.copy(transaction);
    return current ? current->Commit() : S_OK;
}

HRESULT BasicRasterBand::Start() {
    const auto current = lock.copy(transaction);
    return current ? current->Start() : S_OK;
}

HRESULT BasicRasterBand::End() {
    const auto current = lock.copy(transaction);
    return current ? current->End() : S_OK;
}

HRESULT BasicRasterBand::Undo(int32_t steps, int32_t* done) {
    if (const auto current = lock.copy(transaction)) return current->Undo(steps, done);
    // Without a transaction no step can be undone, which counts as success with 0 steps done.
    if (done) *done = 0;
    return S_OK;
}

HRESULT BasicRasterBand::IsDirty(int32_t x1, int32_t y1, int32_t x2, int32_t y2, VARIANT_BOOL* dirty) {
    if (const auto current = lock.copy(transaction)) return current->IsDirty(x1, y1, x2, y2, dirty);
    if (dirty) *dirty = VARIANT_FALSE;
    // S_FALSE tells a band without a transaction apart from one whose transaction gave the answer.
    return S_FALSE;
}

HRESULT BasicRasterBand::GetDirtyExtent(IEnvelope** result) {
    if (const auto current = lock.copy(transaction)) return current->GetDirtyExtent(result);
    if (result) *result = nullptr;
    return S_FALSE;
}

}
