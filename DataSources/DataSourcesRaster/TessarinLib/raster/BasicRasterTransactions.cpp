// Edits that can be undone. They are stored by the bands: a raster calls all of them and combines their results.
#include <algorithm>
#include <cmath>
#include "raster/BasicRaster.h"
#include "raster/BasicRasterHelpers.h"
#include "util/TableNames.h"

inline namespace tessarin {

using namespace rasterobject;

namespace {

// Stops at the first band that fails. Changes to the previous ones are not undone.
template <class Transaction, class Call> HRESULT forEachBand(const BaseArray<ComPtr<IRasterBand>>& bands, Call&& call) {
    // Without bands the loop does nothing and returns S_OK, so callers that need a result must
    // also check that one was collected.
    for (const ComPtr<IRasterBand>& band : bands) {
        const auto transaction = query<Transaction>(band);
        if (!transaction) return E_NOTIMPL;
        RETURN_IF_FAILED(call(*transaction));
    }
    return S_OK;
}

// The results of the same call for all bands.
template <class T> struct CommonResult {
    T value{};
    int32_t count = 0;
    bool agree = true;
    void add(T result) {
        // The first result becomes the value and later ones are only compared with it: 3, 3, 5
        // leaves value 3 and agree false.
        if (count++ == 0) value = result;
        else if (result != value) agree = false;
    }
    // False without any result, so an empty raster is not mistaken for one whose bands agree.
    explicit operator bool() const { return count > 0 && agree; }
};

HRESULT notEnabled() { return refuse(E_PENDING, L"Edits are not enabled on this raster."); }

}

// Succeeds only if all bands report the same number and it equals the one this raster has stored.
// Levels that were changed on a band directly therefore count as an error, and the caller keeps
// -1.
HRESULT BasicRaster::get_UndoLevels(int32_t* levels) {
    RETURN_IF_FAILED(answer(-1, levels));
    CommonResult<int32_t> results;
    const HRESULT hr = forEachBand<IRasterTransaction>(bands, [&](IRasterTransaction& band) {
        int32_t bandLevels = 0;
        const HRESULT status = band.get_UndoLevels(&bandLevels);
        results.add(bandLevels);
        return status;
    });
    if (FAILED(hr) || !results || results.value != undoLevels) return E_UNEXPECTED;
    *levels = results.value;
    return S_OK;
}

// The status of get_UndoLevels can be ignored because a failure leaves -1, which is not above 0.
// Callers in this class pass null and look only at S_OK or S_FALSE.
HRESULT BasicRaster::get_IsEnabled(VARIANT_BOOL* enabled) {
    int32_t levels = 0;
    get_UndoLevels(&levels);
    if (enabled) *enabled = levels > 0 ? VARIANT_TRUE : VARIANT_FALSE;
    return levels > 0 ? S_OK : S_FALSE;
}

HRESULT BasicRaster::Enable(int32_t levels) {
    if (levels < 1) return refuse(E_INVALIDARG, L"Edits need at least one undo level.");
    // Enabling again with the same number does nothing. Another number is refused, because it
    // would need Disable first.
    if (get_IsEnabled(nullptr) == S_OK)
        return levels == undoLevels
                   ? S_OK
                   : refuse(E_FAIL, String().Format(L"Edits are enabled already, with %d undo levels.", undoLevels));
    // Must be stored along with the bands' levels, since get_UndoLevels compares the two.
    undoLevels = levels;
    return forEachBand<IRasterTransaction>(bands, [&](IRasterTransaction& band) { return band.put_UndoLevels(levels); });
}

HRESULT BasicRaster::Disable() {
    if (get_IsEnabled(nullptr) != S_OK) return notEnabled();
    // Named so that it lives until the method returns and spans all calls to the bands; an unnamed
    // temporary would end at once.
    const PixelChange change;
    undoLevels = editBandCount = 0;
    return forEachBand<IRasterTransaction>(bands, [](IRasterTransaction& band) { return band.put_UndoLevels(0); });
}

HRESULT BasicRaster::Begin() {
    if (get_IsEnabled(nullptr) != S_OK) return notEnabled();
    editBandCount = 0;
    return forEachBand<IRasterTransaction>(bands, [&](IRasterTransaction& band) {
        // Counted before Start is called, so a band whose Start fails is included.
        ++editBandCount;
        return band.Start();
    });
}

HRESULT BasicRaster::End() {
    if (get_IsEnabled(nullptr) != S_OK) return notEnabled();
    return forEachBand<IRasterTransaction>(bands, [&](IRasterTransaction& band) {
        // Takes back what Begin counted: with three bands 3 goes down to 0. The limit keeps the
        // count from going negative if End is called without Begin or after Discard.
        editBandCount = std::max(editBandCount - 1, 0);
        return band.End();
    });
}

// Negative steps redo, which is how Redo uses this method. The number of steps is reported as 0 if
// edits are not enabled and as -1 if a band fails or the bands disagree.
HRESULT BasicRaster::Undo(int32_t steps, int32_t* done) {
    if (done) *done = 0;
    if (get_IsEnabled(nullptr) != S_OK) return notEnabled();
    const PixelChange change;
    CommonResult<int32_t> results;
    HRESULT hr = forEachBand<IRasterTransaction>(bands, [&](IRasterTransaction& band) {
        int32_t bandSteps = 0;
        const HRESULT status = band.Undo(steps, &bandSteps);
        results.add(bandSteps);
        return status;
    });
    // Bands that undo 2 and 1 steps no longer show the same state, so this is an error. The steps
    // already taken are not reversed.
    if (SUCCEEDED(hr) && !results) hr = E_UNEXPECTED;
    if (done) *done = FAILED(hr) ? -1 : results.value;
    return hr;
}

HRESULT BasicRaster::Redo(int32_t steps, int32_t* done) { return Undo(-steps, done); }

HRESULT BasicRaster::IsDirty(int32_t x1, int32_t y1, int32_t x2, int32_t y2, VARIANT_BOOL* dirty) {
    RETURN_IF_FAILED(answer(VARIANT_FALSE, dirty));
    if (get_IsEnabled(nullptr) != S_OK) return notEnabled();
    CommonResult<VARIANT_BOOL> results;
    int32_t index = 0;
    const HRESULT hr = forEachBand<IRasterTransaction2>(bands, [&](IRasterTransaction2& band) {
        VARIANT_BOOL isBandDirty = VARIANT_FALSE;
        BandGrid grid;
        // Bands can have other cell sizes than the raster, so the rectangle is converted to the
        // grid of each band. The index follows the order in which forEachBand visits them.
        RETURN_IF_FAILED(FindOnBand(index++, grid));
        // First band cell under a raster cell. The 0.05 absorbs rounding: a corner at 1.98 gives
        // floor(2.03) = 2, not cell 1, which is barely touched.
        const auto first = [](double corner, double scale, int32_t cell) {
            return saturated<int32_t>(std::floor(corner + cell * scale + 0.05));
        };
        // Last band cell, inclusive. With corner 0 and scale 2, raster cell 1 covers 2 to 4:
        // ceil(4 - 0.05) - 1 = 3, and first gives 2, so band cells 2 and 3 are checked.
        const auto last = [](double corner, double scale, int32_t cell) {
            return saturated<int32_t>(std::ceil(corner + (cell + 1.0) * scale - 0.05) - 1);
        };
        const HRESULT status = band.IsDirty(first(grid.column, grid.scaleX, x1), first(grid.row, grid.scaleY, y1),
                                            last(grid.column, grid.scaleX, x2), last(grid.row, grid.scaleY, y2), &isBandDirty);
        results.add(isBandDirty);
        return status;
    });
    if (SUCCEEDED(hr) && results) *dirty = results.value;
    return hr;
}

// Joins the changed areas of the bands. Bands without one are passed over, and the result is null
// if none has any.
HRESULT BasicRaster::GetDirtyExtent(IEnvelope** result) {
    RETURN_IF_FAILED(answer(nullptr, result));
    ComPtr<IEnvelope> unionExtent;
    forEachBand<IRasterTransaction2>(bands, [&](IRasterTransaction2& band) {
        ComPtr<IEnvelope> bandExtent;
        band.GetDirtyExtent(&bandExtent);
        // Union changes its object in place, so the first extent is copied below and the band's
        // own object stays as it was.
        if (bandExtent && unionExtent) unionExtent->Union(bandExtent.get());
        else if (bandExtent) unionExtent = copyOf(bandExtent.get());
        return S_OK;
    });
    return unionExtent.copyTo(result);
}

HRESULT BasicRaster::Discard() {
    if (get_IsEnabled(nullptr) != S_OK) return notEnabled();
    const PixelChange change;
    // Pending edits are dropped, so no band counts as being edited any more, but undoLevels is
    // kept and edits stay enabled.
    editBandCount = 0;
    return forEachBand<IRasterTransaction>(bands, [&](IRasterTransaction& band) {
        band.put_UndoLevels(0);  // discards pending edits
        return band.put_UndoLevels(undoLevels);
    });
}

HRESULT BasicRaster::Commit() {
    if (get_IsEnabled(nullptr) != S_OK) return notEnabled();
    // The status doubles as the number of datasets: negative is an error, and 0 means there is
    // nothing to commit to.
    const HRESULT datasetCount = FindRasterDatasets();
    RETURN_IF_FAILED(datasetCount);
    if (datasetCount < 1) return E_FAIL;
    const PixelChange change;
    editBandCount = 0;
    // Datasets are written one after another. If one fails, those before it stay committed.
    for (int32_t i = 0; i < datasetCount; ++i) RETURN_IF_FAILED(CommitDataset(i));
    return S_OK;
}

// Commits the bands of one dataset in the way its format needs, then refreshes what depends on the
// pixels.
HRESULT BasicRaster::CommitDataset(int32_t index) {
    BaseArray<ComPtr<IRasterBand>> datasetBands;
    for (const int32_t band : bandsOfDataset[size_t(index)]) datasetBands.Append(bands[band]);
    IRasterDataset* const dataset = datasets[index];
    BString format;
    dataset->get_Format(&format);
    // Setting the levels to 0 and back then clears the undo steps that the bands still hold.
    if (!IsNonGDALFormat(format)) {  // all bands are written with the first one
        RETURN_IF_FAILED(query<IRasterTransaction>(datasetBands[0])->Commit());
        return forEachBand<IRasterTransaction>(datasetBands, [&](IRasterTransaction& band) {
            band.put_UndoLevels(0);
            return band.put_UndoLevels(undoLevels);
        });
    }
    ComPtr<IEnvelope> dirtyExtent;
    // Fetched before the commit, while the bands still have pending edits to report. For other
    // formats it stays null and is passed on like that.
    if (String(format).BeginsWithNoCase(L"CACHE") || CompareNoCase(format, L"VRK") == 0) GetDirtyExtent(&dirtyExtent);
    RETURN_IF_FAILED(forEachBand<IRasterTransaction>(datasetBands, [](IRasterTransaction& band) { return band.Commit(); }));
    // These formats are finished here, without an update of extent or pyramids.
    if (format == L"ZIREZ" || isConnectionFormat(format)) return S_OK;

    // Update data that are derived from the pixels.
    if (auto extentUpdate = query<IRasterDatasetExtentUpdate>(dataset)) {
        extentUpdate->Update(dirtyExtent.get(), 0);
        return S_OK;
    }
    int32_t count = 0;
    VARIANT_BOOL present = VARIANT_FALSE;
    if (auto members = query<IRasterBandCollection>(dataset)) members->get_Count(&count);
    const auto pyramid = query<IRasterPyramid3>(dataset);
    // Only a dataset with several bands and an existing pyramid gets a new one; none is created
    // where there was none.
    if (count > 1 && pyramid && SUCCEEDED(pyramid->get_Present(&present)) && present == VARIANT_TRUE) {
        int32_t level = 0;
        rstResamplingTypes method = rstResampleNearest;
        // The present level and method are read first, so the rebuilt pyramid keeps its settings.
        pyramid->get_PyramidLevel(&level);
        pyramid->get_PyramidResamplingMethod(&method);
        pyramid->BuildPyramid(level, method);
    }
    return S_OK;
}

}
