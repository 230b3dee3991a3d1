/*
 * Serves one band of a stored raster: pixels are read and written through the dataset, while
 * statistics, histogram and colormap are loaded from it on first need and kept in the base class's
 * fields. Setters run the base version, mark the part as known and report the change to the
 * dataset, which later collects it as bits in `changes`. Edits pending in a transaction are laid
 * over pixels already read. Fields shared between threads are guarded by `lock`, which is released
 * before changes are reported to the dataset. A count of pixel changes keeps results computed from
 * older pixels out.
 */
#include "Modules/raster/StoredRasterBand.h"
#include <cmath>
#include <cstring>
#include "Modules/raster/StoredRasterDataset.h"
#include "pixelops/noData.h"
#include "raster/BasicRasterHelpers.h"

inline namespace tessarin {

using rasterobject::pixelAt;

StoredRasterBand::StoredRasterBand(StoredRasterDataset& dataset, int32_t index, const BandDescription& description)
    : dataset(dataset), index(index) {
    // No bit is set in `changes` here: the values come from the description, so there is nothing
    // to store yet.
    rasterDataset = &dataset;
    name = browseName = description.name;
    pixelType = description.type;
    noData = description.noData;
    representationType = description.representation;
}

Variant StoredRasterBand::StoredNoData() const {
    std::lock_guard guard(lock);
    return noData;
}

// The colormap is asked for only if the representation does not settle the answer. If that call
// fails without setting `has`, the band counts as not thematic.
bool StoredRasterBand::IsThematic() {
    VARIANT_BOOL has = VARIANT_FALSE;
    return representationType == rstRepresentationThematic || (HasColormap(&has), has != VARIANT_FALSE);
}

void StoredRasterBand::SetGrid(int32_t columns, int32_t rows, IGeodataXform* xform, IEnvelope* mapExtent, IEnvelope* imageExtent) {
    {
        std::lock_guard guard(lock);
        width = columns;
        height = rows;
        geodataXform = xform;
        extent = mapExtent;
        nativeExtent = imageExtent;
    }
    // The edit store is set up again for the new grid, through a copy of the pointer and after the
    // lock is released, so no foreign code runs under it.
    if (const auto edits = query<IRasterEditStore>(lock.copy(transaction))) edits->Init(this, -1);
}

void StoredRasterBand::Rename(const String& newName) {
    std::lock_guard guard(lock);
    name = browseName = newName;
    changes |= NameChange;
}

// Removes statistics and histogram from memory and, through the overridden setters, from storage
// as well. The setters get null, which `keep` reports even while edits are pending.
void StoredRasterBand::DropStatistics() {
    dataset.CountPixelChange();
    {
        std::lock_guard guard(lock);  // released before the dataset stores the change
        uniqueValues.reset();
        statsHistogram.reset();
        analysisStatsHistogram.reset();
    }
    VARIANT_BOOL has = VARIANT_FALSE;
    // Asking first avoids reporting a change to the dataset when there is nothing to remove.
    if (HasStatistics(&has); has) AlterStatistics(static_cast<IRasterStatistics*>(nullptr));
    if (HasHistogram(&has); has) AlterHistogram(static_cast<IRasterHistogram*>(nullptr));
}

// Takes over what was read from storage, but only if `version` is still current once the lock is
// held. Anything with its bit set in `changes` is newer than the stored state and stays; the other
// parts are dropped and load again on demand.
void StoredRasterBand::AdoptMetadata(const Variant& storedNoData, uint64_t version) {
    bool hasNewNoData = false;
    {
        std::lock_guard guard(lock);
        if (!dataset.IsCurrent(version)) return;
        if (!(changes & NoDataChange)) {
            Variant oldNoData = std::exchange(noData, storedNoData);
            hasNewNoData = !IsSameNoData(oldNoData, noData, pixelType);  // a number may be read back with another type
        }
        discard(StatisticsChange, statisticsPart, statistics);
        discard(HistogramChange, histogramPart, histogram);
        discard(ColormapChange, colormapPart, colormap);
    }
    // Called after the lock is released, since it may go on to `DropStatistics`, which reports to
    // the dataset.
    if (hasNewNoData) DiscardOutdatedStatistics();  // another thread may have computed statistics with the old value
}

// Reading and clearing are one step under the lock, so a bit set by another thread is either
// returned now or left for the next call.
uint32_t StoredRasterBand::TakeChanges() {
    std::lock_guard guard(lock);
    return std::exchange(changes, 0);
}

// Bits are merged rather than assigned, so those set since the last `TakeChanges` survive.
void StoredRasterBand::AddChanges(uint32_t newChanges) {
    std::lock_guard guard(lock);
    changes |= newChanges;
}

// Common path of the setters: `put` changes the base class's state, then the dataset is told.
// `isMeasured` marks values computed from pixels; with edits pending these stay in memory only. A
// success code from `put`, such as S_FALSE, is passed on unless the dataset fails.
template <class Put> HRESULT StoredRasterBand::keep(Change change, Put&& put, bool isMeasured) {
    const StoredRasterDataset::MetadataUpdate update(dataset);
    const HRESULT result = put();
    {
        std::lock_guard guard(lock);
        // The change bits of these three parts double as their flag bits; any other change is
        // masked out to zero and leaves `flags` alone.
        flags |= change & (statisticsPart | histogramPart | colormapPart);  // null is kept, too: the stored object is not loaded again
    }
    if (FAILED(result) || (isMeasured && HasPendingEdits())) return result;
    const HRESULT status = dataset.BandChanged(index, change);
    return FAILED(status) ? status : result;
}

HRESULT StoredRasterBand::AlterStatistics(IRasterStatistics* value) {
    return keep(StatisticsChange, [&] { return BasicRasterBand::AlterStatistics(value); }, value != nullptr);
}
HRESULT StoredRasterBand::AlterHistogram(IRasterHistogram* value) {
    return keep(HistogramChange, [&] { return BasicRasterBand::AlterHistogram(value); }, value != nullptr);
}
HRESULT StoredRasterBand::put_Colormap(IRasterColormap* value) {
    return keep(ColormapChange, [&] { return BasicRasterBand::put_Colormap(value); });
}
HRESULT StoredRasterBand::put_RepresentationType(rstRepresentationType type) {
    return keep(RepresentationChange, [&] { return BasicRasterBand::put_RepresentationType(type); });
}
HRESULT StoredRasterBand::put_NoDataValue(VARIANT value) {
    Variant oldNoData = StoredNoData();
    const HRESULT result = keep(NoDataChange, [&] { return BasicRasterBand::put_NoDataValue(value); });
    // Compared after the setter, so a rejected or equivalent value leaves the statistics in place.
    if (Variant newNoData = StoredNoData(); !IsSameNoData(oldNoData, newNoData, pixelType)) DropStatistics();  // they include other pixels
    return result;
}

// Changes of pixels are counted before outdated statistics are discarded here: no old results can be set in between.
uint32_t StoredRasterBand::AdoptStatistics(int64_t pixelChanges, const ComputedStatistics& results) {
    const StoredRasterDataset::MetadataUpdate update(dataset);
    const bool isStored = !HasPendingEdits();
    uint32_t adoptedParts = 0;
    std::lock_guard guard(lock);
    if (dataset.PixelChanges() != pixelChanges) return 0;
    // The base versions are called directly, bypassing `keep`: the caller learns what to store
    // from the returned bits.
    if (results.statistics) BasicRasterBand::AlterStatistics(results.statistics.get()), adoptedParts |= StatisticsChange;
    if (results.histogram) BasicRasterBand::AlterHistogram(results.histogram.get()), adoptedParts |= HistogramChange;
    return isStored ? adoptedParts : 0;
}

HRESULT StoredRasterBand::get_PixelState(int64_t* state) {
    return guarded([&] { return answer(dataset.PixelState(), state); });
}

HRESULT StoredRasterBand::PutStatistics(int64_t state, IRasterStatistics* newStatistics, IRasterHistogram* newHistogram) {
    return guarded([&] {
        // The list is indexed by band, so it must reach up to this one: band 2 gets three entries,
        // with the first two left empty.
        std::vector<ComputedStatistics> results(size_t(index) + 1);
        results.back() = {newStatistics, newHistogram};
        return dataset.StoreStatistics(state, results);
    });
}

// Pending edits are only visible here: statistics that include them are not stored, and are discarded with them.

bool StoredRasterBand::HasPendingEdits() { return IsDirty(0, 0, INT32_MAX, INT32_MAX, nullptr) == S_OK; }

// The caller must hold `lock`. A part with an unstored change is kept. Otherwise its flag is
// cleared along with the bit eight places higher (0x1 would clear 0x101), which lets the
// `Initialize` methods load it again.
template <class T> void StoredRasterBand::discard(Change change, uint32_t part, ComPtr<T>& object) {
    if (changes & change) return;
    object.reset();
    flags &= ~(part | part << 8);
}

// Unlike `DropStatistics`, this first forgets only what is in memory, so that the stored
// statistics can come back. Only if statistics or histogram have an unstored change are both
// removed from storage too.
void StoredRasterBand::DiscardOutdatedStatistics() {
    dataset.CountPixelChange();
    {
        std::lock_guard guard(lock);
        uniqueValues.reset();
        statsHistogram.reset();
        analysisStatsHistogram.reset();
        discard(StatisticsChange, statisticsPart, statistics);
        discard(HistogramChange, histogramPart, histogram);
        if (!(changes & (StatisticsChange | HistogramChange))) return;
    }
    DropStatistics();  // those in the file are older, and may include other pixels
}

HRESULT StoredRasterBand::put_UndoLevels(int32_t levels) {
    // Must be tested before the base call, after which the edits may no longer be there to find.
    const bool discards = levels == 0 && HasPendingEdits();
    const HRESULT result = BasicRasterBand::put_UndoLevels(levels);
    if (discards) DiscardOutdatedStatistics();
    return result;
}

HRESULT StoredRasterBand::Undo(int32_t steps, int32_t* done) {
    const HRESULT result = BasicRasterBand::Undo(steps, done);
    if (steps != 0) DiscardOutdatedStatistics();
    return result;
}

HRESULT StoredRasterBand::ReadBasic(IPnt* topLeft, IPixelBlock* block) {
    double x = 0, y = 0;
    if (!topLeft || !block) return E_INVALIDARG;
    topLeft->QueryCoords(&x, &y);
    // Rounding down keeps negative positions in their own pixel: -0.5 belongs to pixel -1, where
    // truncation would give 0.
    return dataset.ReadNative({pixelAt(std::floor(x)), pixelAt(std::floor(y))}, {&index, 1}, block);
}

HRESULT StoredRasterBand::WriteBasic(IPnt* topLeft, IPixelBlock* block) {
    double x = 0, y = 0;
    if (!topLeft || !block) return E_INVALIDARG;
    topLeft->QueryCoords(&x, &y);
    return dataset.WriteNative(pixelAt(std::floor(x)), pixelAt(std::floor(y)), {&index, 1}, false, block);
}

HRESULT StoredRasterBand::ReadBlockBasic(int32_t blockColumn, int32_t blockRow, int32_t level, IPixelBlock* block) {
    if (!block || level < 0) return E_INVALIDARG;
    return dataset.ReadNative(dataset.CornerOf(blockColumn, blockRow, level), {&index, 1}, block);
}

HRESULT StoredRasterBand::WriteBlockBasic(int32_t blockColumn, int32_t blockRow, int32_t level, IPixelBlock* block) {
    // Reading accepts any level from 0 up, but only level 0 can be written.
    if (!block || level != 0) return E_INVALIDARG;
    const PixelWindow corner = dataset.CornerOf(blockColumn, blockRow, level);
    return dataset.WriteNative(corner.x, corner.y, {&index, 1}, false, block);
}

HRESULT StoredRasterBand::InitializeStats() {
    std::lock_guard guard(lock);
    // Loads once: a set flag means the value is already known, even if it is null. The lock is
    // held through the base call, so no other thread can replace the loaded object before it is
    // used.
    if (!(flags & statisticsPart) && !statistics) dataset.LoadStatistics(index, statistics);
    return BasicRasterBand::InitializeStats();
}

HRESULT StoredRasterBand::InitializeHistogram() {
    std::lock_guard guard(lock);
    if (!(flags & histogramPart) && !histogram) dataset.LoadHistogram(index, histogram);
    return BasicRasterBand::InitializeHistogram();
}

HRESULT StoredRasterBand::InitializeColormap() {
    std::lock_guard guard(lock);
    if (!(flags & colormapPart) && !colormap) dataset.LoadColormap(index, colormap);
    return BasicRasterBand::InitializeColormap();
}

namespace {

// Edits under the larger cells of a plane, found by quartering it, since they are few.
struct CoarseOverlay {
    IRasterTransaction2& transaction;
    IRasterEditStore& edits;
    double column, row, cellWidth, cellHeight;
    const PixelPlane& plane;
    ComPtr<IPnt> corner;
    ComPtr<IPixelBlock> pixel;

    // Handles the cells from `left`, `top` up to but excluding `right`, `bottom`. An area without
    // edits ends the recursion at once, so the cost follows the number of edits rather than the
    // size of the plane.
    HRESULT copy(int32_t left, int32_t top, int32_t right, int32_t bottom) {
        const auto at = [](double start, double cell, double position) { return saturated<int32_t>(std::floor(start + position * cell)); };
        if (left >= right || top >= bottom
            || transaction.IsDirty(at(column, cellWidth, left), at(row, cellHeight, top), at(column, cellWidth, right),
                                   at(row, cellHeight, bottom), nullptr) != S_OK)
            return S_OK;
        if (right - left > 1 || bottom - top > 1) {
            // Halves are rounded up: 0 to 5 splits at 3. In a strip one cell wide, `x` equals
            // `right`, so the right quarters are empty and return immediately.
            const int32_t x = (left + right + 1) / 2, y = (top + bottom + 1) / 2;
            RETURN_IF_FAILED(copy(left, top, x, y));
            RETURN_IF_FAILED(copy(x, top, right, y));
            RETURN_IF_FAILED(copy(left, y, x, bottom));
            return copy(x, y, right, bottom);
        }
        // A cell takes the pixel at its centre: with `column` 100, cells 4 wide and `left` 2, that
        // is 100 + 2.5 * 4 = 110.
        const int32_t x = at(column, cellWidth, left + 0.5), y = at(row, cellHeight, top + 0.5);
        // The area test above covers the whole cell and its far edge, so the one pixel is tested
        // again. `pixel` is reused between cells and could otherwise carry over an earlier value.
        if (transaction.IsDirty(x, y, x, y, nullptr) != S_OK) return S_OK;
        corner->PutCoords(x, y);
        RETURN_IF_FAILED(edits.Overlay(corner.get(), pixel.get()));
        const PixelPlane from = planeOf(pixel.get(), 0);
        const size_t to = size_t(top) * size_t(plane.width) + size_t(left), size = size_t(bytesPerPixel(plane.type)) * size_t(plane.values);
        std::memcpy(plane.as<uint8_t>() + to * size, from.data, size);
        // Mask bits run from the highest down: cell 10 is bit 0x20 of byte 1.
        const auto bit = uint8_t(0x80 >> to % 8);
        plane.mask[to / 8] = uint8_t(from.isValid(0) ? plane.mask[to / 8] | bit : plane.mask[to / 8] & ~bit);
        return S_OK;
    }
};

}

// Lays pending edits over `plane`, whose top left corner is at `column`, `row` in pixels of the
// band. Bytes are copied without conversion, so the plane must have the band's pixel type.
HRESULT StoredRasterBand::OverlayEdits(double column, double row, double cellWidth, double cellHeight, const PixelPlane& plane) {
    const auto current = lock.copy(transaction);
    const auto edits = query<IRasterEditStore>(current);
    if (!edits || current->IsDirty(saturated<int32_t>(std::floor(column)), saturated<int32_t>(std::floor(row)),
                                   saturated<int32_t>(column + plane.width * cellWidth),
                                   saturated<int32_t>(row + plane.height * cellHeight), nullptr) != S_OK)
        return S_OK;
    const bool isNative = cellWidth == 1 && cellHeight == 1;
    ComPtr<IPnt> corner;
    ComPtr<IPixelBlockInit> block;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_Pnt, corner));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_PixelBlock, block));
    RETURN_IF_FAILED(block->Initialize(1, isNative ? plane.width : 1, isNative ? plane.height : 1, pixelType));
    const auto pixels = query<IPixelBlock>(block);
    if (!isNative)
        return CoarseOverlay{*current, *edits, column, row, cellWidth, cellHeight, plane, corner, pixels}.copy(0, 0, plane.width,
                                                                                                             plane.height);
    const PixelPlane copy = planeOf(pixels.get(), 0);
    const size_t size = plane.count() * size_t(bytesPerPixel(plane.type)) * size_t(plane.values);
    // The plane's pixels go in first, because the whole block is copied back afterwards and
    // unedited pixels must come through unchanged.
    std::memcpy(copy.data, plane.data, size);
    std::memcpy(copy.mask, plane.mask, plane.maskBytes());
    corner->PutCoords(column, row);
    RETURN_IF_FAILED(edits->Overlay(corner.get(), pixels.get()));
    std::memcpy(plane.data, copy.data, size);
    std::memcpy(plane.mask, copy.mask, plane.maskBytes());
    return S_OK;
}

ComPtr<IPendingEdits> StoredRasterBand::PendingEdits() const { return query<IPendingEdits>(lock.copy(transaction)); }

HRESULT StoredRasterBand::Commit() { return guarded([this] { return dataset.CommitBands(); }); }
HRESULT StoredRasterBand::Flush() { return dataset.RefreshRasterBlocks(); }

HRESULT StoredRasterBand::HasTable(VARIANT_BOOL* has) { return answer(dataset.HasAttributeTable(), has); }

HRESULT StoredRasterBand::get_AttributeTable(ITable** table) {
    // The result is cleared first, so a dataset without a table gives S_OK and null.
    RETURN_IF_FAILED(answer(nullptr, table));
    return dataset.HasAttributeTable() ? dataset.GetVAT(table) : S_OK;
}

}
