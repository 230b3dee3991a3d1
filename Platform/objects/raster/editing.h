#pragma once
#include "com/unknown.h"
#include "objects/forward.h"
#include "objects/pixels/access.h"

inline namespace tessarin {

// Writes pixels through a raster into its dataset.
struct IRasterEdit : IUnknown {
    static constexpr GUID iid = "{32656121-4DF9-45F3-BDD1-507D481E9B49}"_guid;
    // S_FALSE and false when the dataset cannot be written, or the raster shows its bands converted or resampled
    virtual HRESULT CanEdit(VARIANT_BOOL* can) = 0;
    // The pixels are converted to the type of the raster; those over its edges are ignored. Undo does not bring back what stood there.
    virtual HRESULT Write(IPnt* topLeft, IPixelBlock* block) = 0;
    virtual HRESULT Erase(IPnt* topLeft, IPixelBlock* block) = 0;              // all pixels that the block covers, whatever its mask
    virtual HRESULT Refresh() = 0;                                             // ends writing: stores all changes except uncommitted edits
};

// Edits of single values, and of areas from other rasters, that can be undone until Commit. Most methods answer E_PENDING until Enable, the
// two that edit also outside Begin and End. What can be undone belongs to the dataset: threads that undo open their own.
struct ITransactionalRasterEdit : IUnknown {
    static constexpr GUID iid = "{766D7EAB-09E8-47E7-AB3E-8F7441C99ECC}"_guid;
    // below 1: E_INVALIDARG; another number while it is on: E_FAIL
    virtual HRESULT Enable(int32_t undoLevels) = 0;
    virtual HRESULT Disable() = 0;                                             // drops what was not committed
    virtual HRESULT Begin() = 0;
    virtual HRESULT End() = 0;
    // A number for all bands, or an array with an element a band. NaN erases.
    virtual HRESULT SetPixelValue(int32_t column, int32_t row, VARIANT value) = 0;
    // Pastes another raster with as many bands, which is left on this one's grid. RASTER_E_CANCELLED when it was cancelled.
    virtual HRESULT CopyFrom(IRaster* source) = 0;
    virtual HRESULT get_IsEnabled(VARIANT_BOOL* enabled) = 0;                  // S_OK or S_FALSE; the pointer may be null
    virtual HRESULT get_UndoLevels(int32_t* levels) = 0;
    // A step is what was edited between Begin and End. done: how many there were; -1 with E_UNEXPECTED when the bands disagree.
    virtual HRESULT Undo(int32_t steps, int32_t* done) = 0;
    virtual HRESULT Redo(int32_t steps, int32_t* done) = 0;
    // Whether pixels from column x1 and row y1 to x2 and y2, both included, have pending edits.
    virtual HRESULT IsDirty(int32_t x1, int32_t y1, int32_t x2, int32_t y2, VARIANT_BOOL* dirty) = 0;
    virtual HRESULT GetDirtyExtent(IEnvelope** extent) = 0;                    // in map units; null when nothing is pending
    virtual HRESULT Commit() = 0;                                              // stores the edits: they cannot be undone then
    virtual HRESULT Discard() = 0;                                             // drops them; editing stays enabled
};

// Which part of a band has pending edits.
struct IRasterTransaction2 : IRasterTransaction {
    static constexpr GUID iid = "{BC9D9441-DB84-4F42-934A-9812CAFD2CBA}"_guid;
    using Extends = IRasterTransaction;
    // S_OK when the rectangle has some, else S_FALSE; the pointer may be null
    virtual HRESULT IsDirty(int32_t x1, int32_t y1, int32_t x2, int32_t y2, VARIANT_BOOL* dirty) = 0;
    virtual HRESULT GetDirtyExtent(IEnvelope** extent) = 0;                    // in map units; null when there are none
};

// Keeps the pending edits of one band. Answers IRasterEditStore, IRasterTransaction and IRasterTransaction2.
inline constexpr GUID CLSID_RasterEditStore = "{6678CF73-6A0C-418E-8903-A34B21A4A382}"_guid;

// Takes the edits of a band, and shows them in what is read.
struct IRasterEditStore : IUnknown {
    static constexpr GUID iid = "{10318D36-5615-481C-B773-1886C8089890}"_guid;
    // The band is not counted, since it owns the store. reserved is ignored.
    virtual HRESULT Init(IRasterBand* band, int32_t reserved) = 0;
    // Lays pending edits over pixels that were just read. The corner may be fractional.
    virtual HRESULT Overlay(IPnt* topLeft, IPixelBlock* block) = 0;
    virtual HRESULT Write(IPnt* topLeft, IPixelBlock* block) = 0;              // keeps the block as a pending edit
    // Not 0 when writes go to the store. It is no HRESULT.
    virtual int32_t IsOpen(int32_t reserved) = 0;
};

}
