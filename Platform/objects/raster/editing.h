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
    // The pixels are converted to the type of the raster; those beyond its edges are ignored. Undo does not restore the previous pixels.
    virtual HRESULT Write(IPnt* topLeft, IPixelBlock* block) = 0;
    virtual HRESULT Erase(IPnt* topLeft, IPixelBlock* block) = 0;              // all pixels that the block covers, whatever its mask
    virtual HRESULT Refresh() = 0;                                             // ends writing: stores all changes except uncommitted edits
};

// Edits of single values, and of areas from other rasters, that can be undone until Commit. Most methods return E_PENDING before Enable;
// SetPixelValue and CopyFrom also do so outside Begin and End. The undo history belongs to the dataset: each thread that undoes edits
// needs a dataset of its own.
struct ITransactionalRasterEdit : IUnknown {
    static constexpr GUID iid = "{766D7EAB-09E8-47E7-AB3E-8F7441C99ECC}"_guid;
    // undoLevels: E_INVALIDARG below 1; E_FAIL if edits are already enabled with another number
    virtual HRESULT Enable(int32_t undoLevels) = 0;
    virtual HRESULT Disable() = 0;                                             // discards uncommitted edits
    virtual HRESULT Begin() = 0;
    virtual HRESULT End() = 0;
    // A number for all bands, or an array with one element per band. NaN erases.
    virtual HRESULT SetPixelValue(int32_t column, int32_t row, VARIANT value) = 0;
    // Pastes `source`, which must have the same number of bands, and changes its grid to that of this raster. RASTER_E_CANCELLED if the
    // operation was cancelled.
    virtual HRESULT CopyFrom(IRaster* source) = 0;
    virtual HRESULT get_IsEnabled(VARIANT_BOOL* enabled) = 0;                  // S_OK if true, otherwise S_FALSE; the pointer may be null
    virtual HRESULT get_UndoLevels(int32_t* levels) = 0;
    // A step is what was edited between Begin and End. done: the number of steps undone; -1 with E_UNEXPECTED if it differs between bands.
    virtual HRESULT Undo(int32_t steps, int32_t* done) = 0;
    virtual HRESULT Redo(int32_t steps, int32_t* done) = 0;
    // Whether pixels from column x1 and row y1 to x2 and y2, both included, have pending edits.
    virtual HRESULT IsDirty(int32_t x1, int32_t y1, int32_t x2, int32_t y2, VARIANT_BOOL* dirty) = 0;
    virtual HRESULT GetDirtyExtent(IEnvelope** extent) = 0;                    // in map units; null when nothing is pending
    virtual HRESULT Commit() = 0;                                              // stores the edits: they can no longer be undone
    virtual HRESULT Discard() = 0;                                             // discards the edits; editing remains enabled
};

// The part of a band that has pending edits.
struct IRasterTransaction2 : IRasterTransaction {
    static constexpr GUID iid = "{BC9D9441-DB84-4F42-934A-9812CAFD2CBA}"_guid;
    using Extends = IRasterTransaction;
    // S_OK if the rectangle has pending edits, otherwise S_FALSE; the pointer may be null
    virtual HRESULT IsDirty(int32_t x1, int32_t y1, int32_t x2, int32_t y2, VARIANT_BOOL* dirty) = 0;
    virtual HRESULT GetDirtyExtent(IEnvelope** extent) = 0;                    // in map units; null when nothing is pending
};

// Keeps the pending edits of one band. Implements IRasterEditStore, IRasterTransaction and IRasterTransaction2.
inline constexpr GUID CLSID_RasterEditStore = "{6678CF73-6A0C-418E-8903-A34B21A4A382}"_guid;

// Collects the edits of a band, and applies them to pixels that are read.
struct IRasterEditStore : IUnknown {
    static constexpr GUID iid = "{10318D36-5615-481C-B773-1886C8089890}"_guid;
    // Holds no reference to the band, since that owns the store. reserved is ignored.
    virtual HRESULT Init(IRasterBand* band, int32_t reserved) = 0;
    // Applies pending edits to pixels that were just read. topLeft is rounded down.
    virtual HRESULT Overlay(IPnt* topLeft, IPixelBlock* block) = 0;
    virtual HRESULT Write(IPnt* topLeft, IPixelBlock* block) = 0;              // keeps the block as a pending edit
    // Not 0 if writes go to the store. The result is not an HRESULT.
    virtual int32_t IsOpen(int32_t reserved) = 0;
};

}
