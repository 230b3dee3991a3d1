#pragma once
#include "com/unknown.h"
#include "objects/forward.h"
#include "objects/pixels/access.h"

inline namespace tessarin {

struct IRasterEdit : IUnknown {
    static constexpr GUID iid = "{32656121-4DF9-45F3-BDD1-507D481E9B49}"_guid;
    // S_FALSE and false when the raster shows its bands converted or resampled
    virtual HRESULT CanEdit(VARIANT_BOOL* can) = 0;
    // converts to the raster's pixel type; what hangs over the edges is ignored. No Undo brings back what stood there
    virtual HRESULT Write(IPnt* topLeft, IPixelBlock* block) = 0;
    virtual HRESULT Erase(IPnt* topLeft, IPixelBlock* block) = 0;
    virtual HRESULT Refresh() = 0;                                             // ends the writing: flushes
};

// E_PENDING unless enabled; SetPixelValue and CopyFrom, which Undo takes back, only between Begin and End. What can be undone belongs to
// the dataset: threads that undo open their own.
struct ITransactionalRasterEdit : IUnknown {
    static constexpr GUID iid = "{766D7EAB-09E8-47E7-AB3E-8F7441C99ECC}"_guid;
    virtual HRESULT Enable(int32_t undoLevels) = 0;                            // below 1: E_INVALIDARG; other levels while on: E_FAIL
    virtual HRESULT Disable() = 0;
    virtual HRESULT Begin() = 0;
    virtual HRESULT End() = 0;
    // a number for all bands, or an array with an element a band; NaN erases
    virtual HRESULT SetPixelValue(int32_t column, int32_t row, VARIANT value) = 0;
    // snaps the source to this grid and leaves it so; 0x80048026 when cancelled
    virtual HRESULT CopyFrom(IRaster* source) = 0;
    virtual HRESULT get_IsEnabled(VARIANT_BOOL* enabled) = 0;                  // S_OK or S_FALSE; the pointer may be null
    virtual HRESULT get_UndoLevels(int32_t* levels) = 0;
    virtual HRESULT Undo(int32_t steps, int32_t* done) = 0;                    // E_UNEXPECTED and -1 when the bands disagree
    virtual HRESULT Redo(int32_t steps, int32_t* done) = 0;
    virtual HRESULT IsDirty(int32_t x1, int32_t y1, int32_t x2, int32_t y2, VARIANT_BOOL* dirty) = 0;
    virtual HRESULT GetDirtyExtent(IEnvelope** extent) = 0;
    virtual HRESULT Commit() = 0;
    virtual HRESULT Discard() = 0;
};

// A band's pending edits. Rasters find it on a band by dynamic_cast; it is one of the band's bases all the same.
struct IRasterTransaction2 : IRasterTransaction {                              // IRasterTransaction: pixels
    static constexpr GUID iid = "{BC9D9441-DB84-4F42-934A-9812CAFD2CBA}"_guid;
    using Extends = IRasterTransaction;
    // S_OK when edits touch the rectangle, else S_FALSE; the pointer may be null
    virtual HRESULT IsDirty(int32_t x1, int32_t y1, int32_t x2, int32_t y2, VARIANT_BOOL* dirty) = 0;
    virtual HRESULT GetDirtyExtent(IEnvelope** extent) = 0;                    // in map units; null when clean
};

// Edit store: the transaction object of a band. Answers IRasterEditStore, IRasterTransaction and IRasterTransaction2.
inline constexpr GUID CLSID_RasterEditStore = "{6678CF73-6A0C-418E-8903-A34B21A4A382}"_guid;

// Edit store access.
struct IRasterEditStore : IUnknown {
    static constexpr GUID iid = "{10318D36-5615-481C-B773-1886C8089890}"_guid;
    // ties the store to the band, which owns it: held weakly; reserved is -1
    virtual HRESULT Init(IRasterBand* band, int32_t reserved) = 0;
    // lays pending edits, values and masks, over pixels just read; the corner may be fractional
    virtual HRESULT Overlay(IPnt* topLeft, IPixelBlock* block) = 0;
    virtual HRESULT Write(IPnt* topLeft, IPixelBlock* block) = 0;              // keeps the block as a pending edit
    // not an HRESULT: non-zero when writes are to go to the store
    virtual int32_t IsOpen(int32_t reserved) = 0;
};

}
