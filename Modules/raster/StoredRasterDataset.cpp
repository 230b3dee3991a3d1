/*
 * Keeps the state around a dataset's stored pixels: its bands, grid and georeferencing, edits
 * waiting to be committed, statistics and attribute table. SetBands has to come before SetGrid,
 * which hands the grid to the bands that exist by then. Changes in a band arrive through
 * BandChanged, which marks the dataset as changed, while CommitBands writes the pending edits of
 * the bands together. Counters tell whether slow work is still valid when it ends: pixelChanges
 * for computed statistics, updatesBegun and updatesEnded for metadata read from the storage.
 * SetGrid replaces the store and the grid fields under one lock, so that a reader holding the lock
 * does not combine an old grid with a new store.
 */
#include "Modules/raster/StoredRasterDataset.h"
#include <algorithm>
#include <set>
#include "Modules/raster/RasterDatasetName.h"
#include "Modules/transforms/imageCoordinates.h"
#include "frame/frame.h"
#include "pixelops/pixelops.h"
#include "util/SpatialReferences.h"

inline namespace tessarin {

bool StoredRasterDataset::answers(const GUID& iid) const { return iid != ITemporaryDataset::iid || !permanent; }

void StoredRasterDataset::LoadStatistics(int32_t, ComPtr<IRasterStatistics>&) {}
void StoredRasterDataset::LoadHistogram(int32_t, ComPtr<IRasterHistogram>&) {}
void StoredRasterDataset::LoadColormap(int32_t, ComPtr<IRasterColormap>&) {}
bool StoredRasterDataset::HasAttributeTable() const { return bool(attributeTable); }
// Unless a derived class overrides this, a dataset without a grid refuses the first raster that
// writes to it.
HRESULT StoredRasterDataset::AdoptGrid(const RasterRequest&) { return E_UNEXPECTED; }
int32_t StoredRasterDataset::FindSlice(const RasterRequest&) const { return 0; }
HRESULT StoredRasterDataset::StoreGeoreferencing() { return S_OK; }

// The refresh runs once the edits of all bands are stored, but before the bands discard them. If
// it fails, the bands are told that the commit failed.
HRESULT StoredRasterDataset::CommitBands() {
    return commitEdits([this] { return RefreshRasterBlocks(); });  // which updates the pyramids
}

HRESULT StoredRasterDataset::commitEdits(const std::function<HRESULT()>& finish) {
    std::vector<ComPtr<IPendingEdits>> startedEdits;
    // With the space reserved, adding to the list cannot fail halfway and leave edits that were
    // stored but never get their FinishCommit.
    startedEdits.reserve(storedBands.size());
    HRESULT result = S_OK;
    // An edit joins the list before its Store runs, so a band whose Store fails is finished too.
    // With three bands and a failure in the second, the third is never started, `finish` is
    // skipped, and the first two get FinishCommit(false).
    for (size_t i = 0; i < storedBands.size() && SUCCEEDED(result); ++i)
        if (const auto edits = storedBands[i]->PendingEdits()) result = startedEdits.emplace_back(edits)->Store();
    if (SUCCEEDED(result)) result = guarded(finish);
    for (const ComPtr<IPendingEdits>& edits : startedEdits) edits->FinishCommit(SUCCEEDED(result));
    return result;
}

HRESULT StoredRasterDataset::BandChanged(int32_t band, uint32_t change) {
    // Statistics depend on which pixels count as NoData, so a new NoData value outdates running
    // computations just as new pixels do.
    if (change & StoredRasterBand::NoDataChange) ++pixelChanges;
    // The cast turns a negative index into a huge one, so this single comparison rejects both ends
    // of the range.
    if (size_t(band) < storedBands.size()) storedBands[size_t(band)]->AddChanges(change);  // none when the dataset is closed
    return put_Changed(VARIANT_TRUE);
}

int64_t StoredRasterDataset::PixelState() { return pixelChanges; }

// Bands without a result, and results without a band, are ignored. AdoptStatistics returns 0 when
// there is nothing to store, and the dataset is then not marked as changed. The first failure ends
// the loop, so later bands keep what they had.
HRESULT StoredRasterDataset::StoreStatistics(int64_t state, const std::vector<ComputedStatistics>& results) {
    for (size_t i = 0; i < std::min(storedBands.size(), results.size()); ++i)
        if (const uint32_t change = storedBands[i]->AdoptStatistics(state, results[i])) RETURN_IF_FAILED(BandChanged(int32_t(i), change));
    return S_OK;
}

// Grid and bands

void StoredRasterDataset::SetBands(const std::vector<BandDescription>& descriptions) {
    // storedBands holds plain pointers to objects that `bands` owns. Both lists must be emptied
    // together, or the pointers would outlive their bands.
    ReleaseBands();
    storedBands.clear();
    std::set<std::wstring> usedNames;
    for (size_t i = 0; i < descriptions.size(); ++i) {
        BandDescription description = descriptions[i];
        // usedNames lives through the whole loop, so each name is checked against those of all
        // earlier bands.
        description.name = uniqueBandName(description.name, int32_t(i), usedNames);
        storedBands.push_back(new StoredRasterBand(*this, int32_t(i), description));
        bands.Append(ComPtr<IRasterBand>::adopt(storedBands.back()));
    }
    bandCount = int32_t(storedBands.size());
    // The first band's type stands for the whole dataset, even if other bands differ.
    pixelType = descriptions.empty() ? rstPixelUnknown : descriptions[0].type;
}

// Whatever can fail comes before the lock, so a failure leaves the dataset's old grid and store in
// place. The given transform may be modified, however: it can receive an adapted spatial
// reference. Callers therefore pass one that they do not share.
HRESULT StoredRasterDataset::SetGrid(int32_t columns, int32_t rows, IGeodataXform* xform, const WKSEnvelope& native,
                                     std::shared_ptr<PixelStore> newStore) {
    if (!xform) return E_INVALIDARG;
    const bool isIdentity = bool(query<IIdentityXform>(xform));
    ComPtr<ISpatialReference> mapReference, imageReference;
    xform->get_SpatialReference(&mapReference);
    auto mapExtent = makeEnvelope(native.xmin, native.ymin, native.xmax, native.ymax, mapReference.get());
    if (!mapExtent) return E_OUTOFMEMORY;
    if (!isIdentity) RETURN_IF_FAILED(xform->TransformExtent(norvTransformForward, mapExtent.get()));
    WKSEnvelope box;
    RETURN_IF_FAILED(mapExtent->QueryWKSEnvelope(&box));
    // Data that are projected to the dataset must use its range of longitudes.
    const HRESULT status = FitLongitudes(box, (box.xmax - box.xmin) / std::max(columns, 1), mapReference);
    // Only S_OK writes mapReference back to the transform; another success code leaves the
    // transform as it is. The cell width passed above is in map units: a box from 0 to 360 with
    // 720 columns gives 0.5, and a grid of 0 columns is treated as having one, which avoids a
    // division by zero.
    RETURN_IF_FAILED(status);
    if (status == S_OK) RETURN_IF_FAILED(xform->putref_SpatialReference(mapReference.get()));
    RETURN_IF_FAILED(mapExtent->putref_SpatialReference(mapReference.get()));
    // With an identity transform, image space is map space and shares its reference. Otherwise the
    // image reference stays null unless the transform can name one.
    if (isIdentity) imageReference = mapReference;
    else if (const auto settings = query<IProjectionXformSettings>(xform)) settings->get_NativeSpatialReference(&imageReference);
    const auto imageExtent = makeEnvelope(native.xmin, native.ymin, native.xmax, native.ymax, imageReference.get());
    if (!imageExtent) return E_OUTOFMEMORY;
    {
        std::lock_guard guard(lock);
        width = columns;
        height = rows;
        geodataXform = xform;
        spatialReference = mapReference;
        extent = mapExtent;
        nativeExtent = imageExtent;
        // The swap moves the old store into the parameter, which outlives this block. If this was
        // its last reference, the store is destroyed after the lock is released.
        if (newStore) store.swap(newStore);
    }
    for (StoredRasterBand* band : storedBands) band->SetGrid(columns, rows, xform, mapExtent.get(), imageExtent.get());
    return S_OK;
}

HRESULT StoredRasterDataset::SetMapGrid(int32_t columns, int32_t rows, const WKSEnvelope& box, ISpatialReference* reference,
                                        std::shared_ptr<PixelStore> newStore) {
    ComPtr<IGeodataXform> identity;  // with an unknown coordinate system by default
    RETURN_IF_FAILED(HxCreateInstance(CLSID_IdentityXform, identity));
    if (reference) RETURN_IF_FAILED(identity->putref_SpatialReference(reference));
    return SetGrid(columns, rows, identity.get(), box, std::move(newStore));
}

// Both counters start at 1, giving version 1. During an update they are 2 and 1, which gives 0;
// afterwards both are 2, and version 1 is no longer current. updatesEnded must be read first: if
// updatesBegun still equals it later, no update was running at that moment. In the opposite order,
// one update could begin and another end between the two reads, making the counters look equal
// during an update.
uint64_t StoredRasterDataset::MetadataVersion() const {
    const uint64_t ended = updatesEnded;
    return updatesBegun == ended ? ended : 0;
}

bool StoredRasterDataset::AdoptMetadata(const std::vector<Variant>& noData, uint64_t version) {
    for (size_t i = 0; i < std::min(noData.size(), storedBands.size()); ++i) storedBands[i]->AdoptMetadata(noData[i], version);
    std::lock_guard guard(lock);
    if (!IsCurrent(version)) return false;
    // The cached set is dropped only while no property set here waits to be stored, since dropping
    // it would lose that value. An outdated version leaves the set alone.
    if (changedProperties.IsEmpty()) propertySet.reset();
    return true;
}

// Afterwards get_IsEditable answers false because the store is gone, and BandChanged finds no band
// to notify.
void StoredRasterDataset::ResetState() {
    ReleaseBands();
    storedBands.clear();
    std::lock_guard guard(lock);
    store.reset();
    width = height = bandCount = pyramidLevel = 0;
    pixelType = rstPixelUnknown;
    geodataXform.reset();
    spatialReference.reset();
    extent.reset();
    propertySet.reset();
    hasChanges = false;
}

// Reinterprets coordinates instead of projecting them: size and native extent stay, so with an
// identity transform a box from 0 to 100 keeps these numbers under the new reference. SetGrid must
// have set a native extent before.
HRESULT StoredRasterDataset::AlterSpatialReference(ISpatialReference* reference) {
    return guarded([&]() -> HRESULT {
        if (!reference) return E_INVALIDARG;
        ComPtr<IGeodataXform> xform;
        get_GeodataXform(&xform);
        WKSEnvelope native;
        nativeExtent->QueryWKSEnvelope(&native);
        if (!xform || query<IIdentityXform>(xform)) RETURN_IF_FAILED(SetMapGrid(width, height, native, reference));
        else {
            ComPtr<IGeodataXform> newXform;  // rasters share the old one
            RETURN_IF_FAILED(CloneAs(xform.get(), &newXform));
            RETURN_IF_FAILED(newXform->putref_SpatialReference(reference));
            RETURN_IF_FAILED(SetGrid(width, height, newXform.get(), native));
        }
        return StoreGeoreferencing();
    });
}

HRESULT StoredRasterDataset::AlterGeodataXform(IGeodataXform* xform) {
    return guarded([&]() -> HRESULT {
        if (!xform) return E_INVALIDARG;
        // An identity transform contributes only its spatial reference. It does not replace an
        // existing transform, and without a reference nothing changes and the call still succeeds.
        if (query<IIdentityXform>(xform)) {
            ComPtr<ISpatialReference> reference;
            xform->get_SpatialReference(&reference);
            return reference ? AlterSpatialReference(reference.get()) : S_OK;
        }
        // SetGrid may change the spatial reference of the transform it gets, so it works on a copy
        // and the caller's object stays as it was.
        ComPtr<IGeodataXform> newXform;
        RETURN_IF_FAILED(CloneAs(xform, &newXform));
        WKSEnvelope native;
        nativeExtent->QueryWKSEnvelope(&native);
        RETURN_IF_FAILED(SetGrid(width, height, newXform.get(), native));
        return StoreGeoreferencing();
    });
}

// Identity and state

HRESULT StoredRasterDataset::get_Format(BSTR* result) { return answer(format, result); }

// Reduces the result to two codes: any success becomes S_OK, any failure E_FAIL.
HRESULT StoredRasterDataset::OpenFromFile(BSTR source) { return SUCCEEDED(Open(nullptr, source)) ? S_OK : E_FAIL; }

HRESULT StoredRasterDataset::get_FullName(IName** fullName) {
    return guarded([&]() -> HRESULT {
        // The result starts as null, so a caller sees no stale pointer if a later step fails.
        RETURN_IF_FAILED(answer(nullptr, fullName));
        const auto result = makeObject<RasterDatasetName>();
        ComPtr<IWorkspaceName> parentName;
        if (const auto dataset = query<IDataset>(workspace)) {
            ComPtr<IName> workspaceName;
            dataset->get_FullName(&workspaceName);
            parentName = query<IWorkspaceName>(workspaceName);
        }
        result->put_Name(name);
        if (parentName) result->putref_WorkspaceName(parentName.get());
        *fullName = ComPtr<IName>(result).detach();
        return S_OK;
    });
}

HRESULT StoredRasterDataset::get_Category(BSTR* category) { return answer(L"Raster Dataset", category); }

HRESULT StoredRasterDataset::put_Workspace(IWorkspace* newWorkspace) {
    std::lock_guard guard(lock);
    workspace = newWorkspace;
    return S_OK;
}

HRESULT StoredRasterDataset::CanDelete(VARIANT_BOOL* can) {
    // This answer stands if the workspace does not offer IDatasetDeletion; otherwise the workspace
    // decides.
    RETURN_IF_FAILED(answer(VARIANT_TRUE, can));
    const auto deletion = query<IDatasetDeletion>(workspace);
    return deletion ? deletion->CanDelete(this, can) : S_OK;
}

HRESULT StoredRasterDataset::Delete() {
    // The dataset is closed only after the deletion succeeded, and stays open if it fails.
    RETURN_IF_FAILED(Delete(true));
    Close();
    return S_OK;
}

HRESULT StoredRasterDataset::CanRename(VARIANT_BOOL* can) { return answer(VARIANT_FALSE, can); }

HRESULT StoredRasterDataset::Rename(BSTR) { return E_NOTIMPL; }

HRESULT StoredRasterDataset::get_IsEditable(VARIANT_BOOL* editable) { return answer(bool(store), editable); }

HRESULT StoredRasterDataset::RefreshRasterBlocks() { return S_OK; }

// The options are not used. Level -1 requests all levels, and DeletePyramid passes 0 to keep none.
HRESULT StoredRasterDataset::BuildPyramid(IPropertySet*) { return BuildPyramid(-1, pyramidResamplingMethod); }
HRESULT StoredRasterDataset::DeletePyramid() { return BuildPyramid(0, pyramidResamplingMethod); }

HRESULT StoredRasterDataset::MakePermanent() { return put_Permanent(VARIANT_TRUE); }

HRESULT StoredRasterDataset::get_Permanent(VARIANT_BOOL* result) { return answer(permanent, result); }

HRESULT StoredRasterDataset::put_Permanent(VARIANT_BOOL value) {
    permanent = value != VARIANT_FALSE;
    return S_OK;
}

HRESULT StoredRasterDataset::get_Changed(VARIANT_BOOL* result) {
    std::lock_guard guard(lock);
    return answer(hasChanges, result);
}

HRESULT StoredRasterDataset::put_Changed(VARIANT_BOOL value) {
    std::lock_guard guard(lock);
    hasChanges = value != VARIANT_FALSE;
    return S_OK;
}

HRESULT StoredRasterDataset::put_ImageCoordinates(VARIANT_BOOL enabled) {
    imageCoordinates = enabled != VARIANT_FALSE;
    return S_OK;
}

HRESULT StoredRasterDataset::get_ImageCoordinates(VARIANT_BOOL* enabled) { return answer(imageCoordinates, enabled); }

// Whole rasters

HRESULT StoredRasterDataset::CreateFullRaster(IRaster** raster) {
    return guarded([&]() -> HRESULT {
        RETURN_IF_FAILED(BasicRasterDataset::CreateFullRaster(raster));
        // The mode is applied when a raster is made, so switching it later does not affect rasters
        // that already exist.
        return imageCoordinates ? PutImageCoordinates(static_cast<IRasterDataset3*>(this), *raster) : S_OK;
    });
}

HRESULT StoredRasterDataset::WriteRaster(IRaster* source, double) {
    return guarded([&]() -> HRESULT {
        if (!source) return E_INVALIDARG;
        ComPtr<IRaster> target;
        // Calls the base version, so that the target stays in map coordinates even while image
        // coordinates are enabled.
        RETURN_IF_FAILED(BasicRasterDataset::CreateFullRaster(&target));
        return ::SaveAs(source, target.get(), RasterUtil::LoadStringW(RasterUtil::SavingText), String(), nullptr, 0, 0, 0, 0, String());
    });
}

// Affects the first band only. A colormap also makes that band thematic, whereas null is passed on
// to the band without changing its representation type.
HRESULT StoredRasterDataset::AlterColormap(IRasterColormap* colormap) {
    return guarded([&]() -> HRESULT {
        if (storedBands.empty()) return E_UNEXPECTED;
        RETURN_IF_FAILED(storedBands[0]->put_Colormap(colormap));
        return colormap ? storedBands[0]->put_RepresentationType(rstRepresentationThematic) : S_OK;
    });
}

HRESULT StoredRasterDataset::AlterAttributeTable(ITable* table) {
    return guarded([&]() -> HRESULT {
        if (!CanVAT()) return E_NOTIMPL;
        // Held until SetupVAT returns, so that other threads that take the lock do not find a
        // table that is not set up yet.
        std::lock_guard guard(lock);
        attributeTable = table;
        return SetupVAT();
    });
}

void StoredRasterDataset::closeAttributeTable() {
    std::lock_guard guard(lock);
    // Must come before the reset, because the registry identifies the table by its pointer.
    if (attributeTable && tableRegistry) tableRegistry->Unregister(attributeTable.get());
    attributeTable.reset();
}

HRESULT StoredRasterDataset::ComputeStatistics(int32_t) {
    return guarded([&]() -> HRESULT {
        ComPtr<IRaster> raster;
        ComPtr<IRasterBandsStatsCalculator> calculator;
        ComPtr<IArray> results;
        // Taken before any pixel is read. If the state is 5 here and a write raises it to 6 during
        // the computation, the bands reject the results instead of keeping outdated ones.
        const int64_t state = PixelState();
        RETURN_IF_FAILED(BasicRasterDataset::CreateFullRaster(&raster));
        if (const auto settings = query<IRasterPrivate>(raster)) settings->RemoveGeodataXform();  // the native pixels, each once
        RETURN_IF_FAILED(HxCreateInstance(CLSID_StatsCalculator, calculator));
        RETURN_IF_FAILED(HxCreateInstance(CLSID_ObjectArray, results));
        // The calculator fills the same objects through `results`, in band order, so entry i
        // belongs to band i.
        std::vector<ComPtr<IStatsHistogram>> bandResults(storedBands.size());
        for (ComPtr<IStatsHistogram>& result : bandResults) {
            RETURN_IF_FAILED(HxCreateInstance(CLSID_StatsHistogram, result));
            RETURN_IF_FAILED(results->Add(result.get()));
        }
        RETURN_IF_FAILED(calculator->Compute(raster.get(), results.get()));
        std::vector<ComputedStatistics> statistics(bandResults.size());
        for (size_t i = 0; i < bandResults.size(); ++i) {
            const auto result = query<IStatsHistogramResult>(bandResults[i]);
            // The skipped band keeps its place with null pointers, so the results of later bands
            // do not shift to the wrong band.
            if (!result || result->get_Statistics(&statistics[i].statistics) != S_OK) continue;  // no valid pixel
            result->get_Histogram(&statistics[i].histogram);
        }
        return StoreStatistics(state, statistics);
    });
}

}
