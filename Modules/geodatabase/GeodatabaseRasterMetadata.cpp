// Metadata: statistics, colours, NoData values, key properties, the attribute table.
#include <algorithm>
#include "Modules/geodatabase/GeodatabaseRasterDataset.h"
#include "functions/base/NamedValues.h"
#include "pixelops/pixelops.h"
#include "storage/geodatabase/tableRows.h"
#include "util/util.h"

// Moves raster metadata between the band objects in memory and the stored raster. Setters leave
// change flags on the bands and in changedProperties; storeChanges begins a transaction,
// storeWithin takes the flags, and putBands applies just those to a freshly opened raster. If that
// fails, the flags go back, so the next store tries again. StoredParts holds a copy of the names,
// colormaps and key properties, so that they can be put back after the pixels are rewritten. The
// attribute table is a separate table found by its name, and replacing it has a transaction of its
// own.
inline namespace tessarin {

using namespace rasterRows;

// Leaves the output untouched when no raster is open. The skip factors come from the band's
// extras, not from the stored statistics, so they have to be added to the object after it is
// built.
void GeodatabaseRasterDataset::LoadStatistics(int32_t band, ComPtr<IRasterStatistics>& statistics) {
    std::lock_guard guard(lock);
    if (!storedRaster) return;
    statistics = StatisticsOf(*storedRaster->getRasterBand(band));
    if (!statistics) return;
    const BandExtras extras = ExtrasOf(*storedRaster)[size_t(band)];
    statistics->put_SkipFactorX(extras.skipFactorX);
    statistics->put_SkipFactorY(extras.skipFactorY);
}

void GeodatabaseRasterDataset::LoadHistogram(int32_t band, ComPtr<IRasterHistogram>& histogram) {
    std::lock_guard guard(lock);
    if (storedRaster) histogram = HistogramOf(*storedRaster->getRasterBand(band));
}

// The band's own colormap decides whether there is one at all. The one in the extras replaces it
// when present: putBands keeps the full colormap there if PutColormap could not store it
// completely in the band.
void GeodatabaseRasterDataset::LoadColormap(int32_t band, ComPtr<IRasterColormap>& colormap) {
    std::lock_guard guard(lock);
    if (!storedRaster) return;
    colormap = ColormapOf(*storedRaster->getRasterBand(band));
    if (!colormap) return;
    if (const auto fullColormap = ExtrasOf(*storedRaster)[size_t(band)].colormap) colormap = fullColormap;
}

// With useLock set, a change is written at once and a failure to store it reaches the caller. Code
// that already has a transaction, such as StoreStatistics, calls the base version directly so that
// this store is not triggered for each band.
HRESULT GeodatabaseRasterDataset::BandChanged(int32_t band, uint32_t change) {
    RETURN_IF_FAILED(StoredRasterDataset::BandChanged(band, change));
    return useLock ? storeChanges() : S_OK;
}

// Combines the state in memory with the number of tile changes in the workspace, so that edits by
// others alter it too. The result is 0 if the tile store does not fit the stored grid;
// StoreStatistics never stores results for that state.
int64_t GeodatabaseRasterDataset::PixelState() {
    const RasterSnapshot snapshot(workspace.get());
    const auto raster = openRaster();
    int64_t changes = 0;
    check(CountTileChanges(workspace.get(), name, changes));
    // The local shared pointer keeps the tile store alive during the check, even if another thread
    // replaces the member meanwhile.
    const auto tileStore = std::dynamic_pointer_cast<TileStore>(lock.copy(store));
    const bool isWhole = tileStore && tileStore->IsFor(storedGridOf(*raster), useLock);  // others may have enlarged it
    return isWhole ? StoredRasterDataset::PixelState() + changes : 0;
}

// Results that cannot be stored now are not stored later: the pixels may have changed by then.
HRESULT GeodatabaseRasterDataset::StoreStatistics(int64_t state, const std::vector<ComputedStatistics>& results) {
    return statusOf([&] {
        VARIANT_BOOL editable = VARIANT_FALSE;
        check(get_IsEditable(&editable));
        RasterChange transaction(workspace.get());
        // A raster that cannot be edited is treated like one locked by others: both give
        // TABLE_E_LOCKED, which is no error here but means that the results can at most be shown,
        // not stored.
        const HRESULT status = editable ? transaction.beginSoon() : TABLE_E_LOCKED;
        if (status != TABLE_E_LOCKED) check(status);
        // Taken before the states are compared. The other way round, an edit between the two steps
        // would be counted in although the results do not cover it.
        const int64_t changes = PixelChanges();
        if (PixelState() != state) return;
        const bool isStored = status != TABLE_E_LOCKED && state != 0;
        if (!isStored && (lock.copy(hasChanges) || MetadataVersion() == 0)) return;  // they would be stored with pending changes
        for (size_t i = 0; i < std::min(storedBands.size(), results.size()); ++i) {
            const uint32_t change = storedBands[i]->AdoptStatistics(changes, results[i]);
            if (isStored && change) check(StoredRasterDataset::BandChanged(int32_t(i), change));
        }
        if (isStored) check(storeWithin(transaction));
    });
}

// Returns once everything is stored that was set before the call, by any thread.
HRESULT GeodatabaseRasterDataset::storeChanges() {
    {
        std::lock_guard guard(lock);
        // Even without changes of its own, a call goes on while activeStores is above 0: another
        // thread has then taken the flags but not yet committed them, and S_OK would come too
        // early.
        if (storedBands.empty() || (!hasChanges && activeStores == 0)) return S_OK;
        adoptedVersion = -1;  // the transaction may be aborted, and what is shown here rolled back
    }
    return statusOf([&] {
        RasterChange transaction(workspace.get());
        check(transaction.begin());
        check(storeWithin(transaction));
    });
}

// Expects a transaction that has begun, and commits it. The lock is held only while the shared
// members are exchanged, not during the writing.
HRESULT GeodatabaseRasterDataset::storeWithin(RasterChange& transaction) {
    const MetadataUpdate update(*this);
    std::vector<uint32_t> changes(storedBands.size());
    PropertyChanges properties;
    {
        std::lock_guard guard(lock);
        properties = std::exchange(changedProperties, {});
        // Cleared before the bands are asked for their flags. A change arriving in between sets it
        // again and costs at most a needless store; cleared afterwards, the mark of that change
        // would be lost.
        hasChanges = false;
        ++activeStores;
    }
    for (size_t i = 0; i < changes.size(); ++i) changes[i] = storedBands[i]->TakeChanges();
    std::shared_ptr<PloxRasterAttr> raster;
    const HRESULT result = statusOf([&] {
        if (!properties.IsEmpty() || std::any_of(changes.begin(), changes.end(), [](uint32_t change) { return change != 0; })) {
            raster = openRaster();
            raster->change([&] { putBands(*raster, changes, properties); });
        }
        check(transaction.commit());
    });
    // After a failure, the bands get their changes back before the next thread stores its own: it may have made some of them.
    for (size_t i = 0; FAILED(result) && i < changes.size(); ++i) storedBands[i]->AddChanges(changes[i]);
    std::lock_guard guard(lock);
    --activeStores;
    // Replaced only after the commit, so that readers never get a raster whose changes may still
    // be rolled back.
    if (SUCCEEDED(result) && raster) storedRaster = raster;
    if (FAILED(result)) changedProperties.Add(std::move(properties));
    // Combined with the present value, since another thread may have set it while this store was
    // running.
    hasChanges |= FAILED(result);
    return result;
}

// Works on a clone of the key properties, so the raster's own set stays as it is until
// putProperties. TakeExtras is told whether the raster is a single column or row: 1 x 500 cells
// gives true, 2 x 500 gives false.
GeodatabaseRasterDataset::StoredParts::StoredParts(const PloxRasterAttr& raster) {
    const PloxRasterBandIO& first = *raster.getRasterBand(0);
    ComPtr<IPropertySet> liveProperties;
    first.getKeyProps(&liveProperties);
    if (liveProperties) check(CloneAs(liveProperties.get(), &properties));
    else check(HxCreateInstance(CLSID_PropertySet, properties));
    extras = TakeExtras(properties.get(), raster.getNumBands(), first.record().width == 1 || first.record().height == 1);
    for (int32_t i = 0; i < raster.getNumBands(); ++i) {
        const PloxRasterBandIO& band = *raster.getRasterBand(i);
        names.push_back(band.getBandName());
        // A band without a colormap still gets an entry, which keeps the list aligned with the
        // band numbers. putAll turns a colormap without entries back into null.
        colormaps.push_back(band.getColormap() ? *band.getColormap() : quv::RasterColormap());
    }
}

bool GeodatabaseRasterDataset::StoredParts::isThematic() const {
    for (size_t i = 0; i < extras.size(); ++i)
        if (extras[i].representation == rstRepresentationThematic || colormaps[i].entries > 0) return true;
    return false;
}

// The first band carries the key properties for the whole raster. They are only set here; the
// caller has to alter that band afterwards to store them.
void GeodatabaseRasterDataset::StoredParts::putProperties(PloxRasterAttr& raster) {
    const QvRasterBand& record = raster.getRasterBand(0)->record();
    // Reset first, so that a cell size read earlier does not survive in a raster that now has
    // several columns and rows.
    extras[0].cellWidth = extras[0].cellHeight = 0;
    if (record.width == 1 || record.height == 1) raster.getCellSize(extras[0].cellWidth, extras[0].cellHeight);
    AddExtras(properties.get(), extras);
    raster.getRasterBand(0)->setKeyProps(properties.get());
}

// Needs a raster with as many bands as the one the parts were read from, since names and colormaps
// are looked up by band number without a check.
void GeodatabaseRasterDataset::StoredParts::putAll(PloxRasterAttr& raster) {
    extras[0].hasGrid = true;
    putProperties(raster);
    for (int32_t i = 0; i < raster.getNumBands(); ++i) {
        PloxRasterBandIO& band = *raster.getRasterBand(i);
        const quv::RasterColormap& colormap = colormaps[size_t(i)];
        band.setBandName(names[size_t(i)]);
        band.setColormap(colormap.entries > 0 ? &colormap : nullptr);
        raster.alter(&band);
    }
}

static void storeStatistics(PloxRasterBandIO& band, BandExtras& extras, IRasterStatistics* statistics, IRasterHistogram* histogram) {
    PutStatistics(band, statistics, histogram);
    // Reset even when the statistics are being removed, otherwise the factors of the old ones
    // would stay in the extras.
    extras.skipFactorX = extras.skipFactorY = 1;
    if (!statistics) return;
    statistics->get_SkipFactorX(&extras.skipFactorX);
    statistics->get_SkipFactorY(&extras.skipFactorY);
}

// Only what changed here: other objects may have stored the rest since this one was opened.
void GeodatabaseRasterDataset::putBands(PloxRasterAttr& raster, const std::vector<uint32_t>& changes, const PropertyChanges& properties) {
    using Change = StoredRasterBand::Change;
    // Flags and bands are matched by position, so another number of bands makes them meaningless.
    // Nothing has been altered yet at this point.
    if (raster.getNumBands() != int32_t(changes.size())) throw ComError(E_PENDING);
    StoredParts parts(raster);
    ComPtr<IPropertySet> keyProperties;
    check(get_PropertySet(&keyProperties));
    // Copies the changed keys into the set just read from the raster, which leaves keys stored by
    // others in place.
    check(properties.CarryOver(keyProperties.get(), parts.properties.get()));
    bool isThematic = false, withProperties = !properties.IsEmpty(), skipsFirst = false;
    int32_t levels = 0;
    QV_INTERPOLATION_TYPE interpolation;
    raster.getPyramidInfo(levels, skipsFirst, interpolation);
    const bool mixes = interpolation != QV_INTERPOLATION_NEAREST;
    std::vector<int32_t> outdated;  // bands whose pyramid levels do not match the new NoData value
    for (size_t i = 0; i < changes.size(); ++i) {
        StoredRasterBand& band = *storedBands[i];
        PloxRasterBandIO& target = *raster.getRasterBand(int32_t(i));
        BandExtras& extras = parts.extras[i];
        if (changes[i] & Change::NameChange) {
            BString bandName;
            check(band.get_Bandname(&bandName));
            target.setBandName(bandName);
        }
        Variant noData = band.StoredNoData();
        const bool differs = !IsSameNoData(noData, extras.noData, pixelType), isNoDataSet = changes[i] & Change::NoDataChange;
        if (isNoDataSet && differs) {
            // Suppose 0 becomes NoData where none was set. Nearest levels hold copies of cells, so
            // their zeros now count as missing too. An interpolated level may hold 5 as the mean
            // of 0 and 10 and has to be rebuilt. If a value was set before, even nearest levels
            // may have left out cells that are now valid.
            if (mixes || !extras.noData.IsEmpty()) outdated.push_back(int32_t(i));  // nearest levels lack only what was missing before
            PutStatistics(target, nullptr, nullptr);  // the stored ones were computed with the old value
        }
        if (isNoDataSet) extras.noData = noData;
        if (changes[i] & (Change::StatisticsChange | Change::HistogramChange)) {
            ComPtr<IRasterStatistics> statistics;
            ComPtr<IRasterHistogram> histogram;
            // Whether the statistics do not describe the stored pixels: others have set another NoData value since, or edits are pending.
            const bool isOutdated = (differs && !isNoDataSet) || band.HasPendingEdits();
            band.get_Statistics(&statistics);
            band.get_Histogram(&histogram);
            // Outdated statistics are not written, but a removal is: with both objects null there
            // is nothing that could contradict the pixels.
            if (!isOutdated || !(statistics || histogram)) storeStatistics(target, extras, statistics.get(), histogram.get());
        }
        if (changes[i] & Change::ColormapChange) {
            ComPtr<IRasterColormap> colormap;
            band.get_Colormap(&colormap);
            extras.colormap.reset();
            // The extras take the whole colormap when the band could not hold it. They were
            // emptied just before, so a colormap that fits, or none, leaves no older one for
            // LoadColormap to prefer.
            if (!PutColormap(target, colormap.get())) extras.colormap = colormap;
        }
        if (changes[i] & Change::RepresentationChange) band.get_RepresentationType(&extras.representation);
        isThematic |= changes[i] && band.IsThematic();
        // Changes other than a new name may touch the extras, which are stored within the key
        // properties. If only NameChange is set, the key properties are not written again.
        withProperties |= (changes[i] & ~uint32_t(Change::NameChange)) != 0;
    }
    if (withProperties) parts.putProperties(raster);
    for (size_t i = 0; i < changes.size(); ++i)
        if (changes[i] || (i == 0 && withProperties)) raster.alter(raster.getRasterBand(int32_t(i)));
    raster.setNoData(noDataOf(parts.extras));
    // Building the pyramid anew covers all bands, so the list of outdated ones matters only in the
    // other case.
    if (isThematic && mixes) raster.buildPyramid(levels, QV_INTERPOLATION_NEAREST, raster.getQuality());  // classes are not interpolated
    else for (const int32_t band : outdated) raster.rebuildLevels(band);
}

HRESULT GeodatabaseRasterDataset::get_PropertySet(IPropertySet** properties) {
    return guarded([&]() -> HRESULT {
        std::lock_guard guard(lock);
        // Has to be read before the base class creates the set. The stored properties are filled
        // in only that once; doing it on later calls would overwrite values set since.
        const bool isFresh = !propertySet;
        RETURN_IF_FAILED(StoredRasterDataset::get_PropertySet(properties));
        if (!isFresh || !storedProperties) return S_OK;
        return EachNamedValue(storedProperties.get(), [&](BSTR key, const Variant& value) {
            return (*properties)->SetProperty(key, value);
        });
    });
}

HRESULT GeodatabaseRasterDataset::get_CompressionType(BSTR* text) {
    std::lock_guard guard(lock);
    return storedRaster ? answer(static_cast<const wchar_t*>(storedRaster->getRasterBand(0)->getCompressionName()), text) : E_PENDING;
}

HRESULT GeodatabaseRasterDataset::get_StorageDef(IRasterStorageDef** definition) {
    std::lock_guard guard(lock);
    return storedRaster ? storedRaster->CreateStorageDef(definition) : E_PENDING;
}

// Georeferencing

HRESULT GeodatabaseRasterDataset::StoreGeoreferencing() {
    return useLock ? change([&](PloxRasterAttr& raster) { putGeoreferencing(raster); }) : E_PENDING;
}

void GeodatabaseRasterDataset::putGeoreferencing(PloxRasterAttr& raster) {
    ComPtr<ISpatialReference> reference, referenceCopy;
    ComPtr<IGeodataXform> xform;
    check(get_SpatialReference(&reference));
    check(get_GeodataXform(&xform));
    if (IsValidSpatialReference(reference.get())) check(CloneAs(reference.get(), &referenceCopy));  // it gets its domains completed
    raster.setSpatialReference(referenceCopy.get());
    // Read after the reference has been set on the raster; without a valid reference it is 0 for
    // each band.
    const int32_t srid = referenceCopy ? raster.getSRID() : 0;
    for (int32_t i = 0; i < raster.getNumBands(); ++i) {
        raster.getRasterBand(i)->setSRID(srid);
        if (i > 0) raster.alter(raster.getRasterBand(i));
    }
    // Comes last because it writes out the first band, whose SRID was set in the loop without
    // altering it. An identity transform is stored as none.
    raster.setAndUpdateXform(query<IIdentityXform>(xform) ? nullptr : xform.get());  // also updates the first band
}

// Attribute table

HRESULT GeodatabaseRasterDataset::openTable(ComPtr<ITable>& table) const {
    const auto tables = query<ITableWorkspace>(workspace);
    // The table belongs to the raster by its name alone, for example VAT_Soils for a raster named
    // Soils. CreateAttributeTableName and AlterAttributeTable build the same name, so all three
    // have to change together.
    return tables ? tables->OpenTable(BString(L"VAT_" + String(name)), &table) : E_NOINTERFACE;
}

// A missing table is a normal result, other failures are thrown. Only hasTable is set when one is
// found; GetVAT opens the table when it is first asked for.
void GeodatabaseRasterDataset::lookForTable() {
    ComPtr<ITable> table;
    const HRESULT status = CanVAT() ? openTable(table) : DATASET_E_MISSING;
    if (status != DATASET_E_MISSING) check(status);
    if (!table) closeAttributeTable();
    hasTable = bool(table);
}

bool GeodatabaseRasterDataset::HasAttributeTable() const { return hasTable; }

HRESULT GeodatabaseRasterDataset::CreateAttributeTableName(BSTR* tableName, IWorkspace** tableWorkspace) {
    RETURN_IF_FAILED(answer(workspace, tableWorkspace));
    return answer(static_cast<const wchar_t*>(L"VAT_" + String(name)), tableName);
}

HRESULT GeodatabaseRasterDataset::GetVAT(ITable** table) {
    return guarded([&]() -> HRESULT {
        RETURN_IF_FAILED(answer(nullptr, table));
        std::lock_guard guard(lock);
        if (hasTable && !attributeTable) {
            if (!hasRaster()) return E_PENDING;
            // The table may have been deleted since hasTable was set; the caller then gets S_FALSE
            // and a null table instead of an error.
            if (const HRESULT status = openTable(attributeTable); FAILED(status)) return status == DATASET_E_MISSING ? S_FALSE : status;
            SetupVAT();
        }
        return StoredRasterDataset::GetVAT(table);
    });
}

// Replaces the attribute table by a copy of the given one, or deletes it if null is passed.
HRESULT GeodatabaseRasterDataset::AlterAttributeTable(ITable* table) {
    if (!CanVAT()) return E_NOTIMPL;
    if (!useLock) return E_PENDING;
    return statusOf([&] {
        RasterChange transaction(workspace.get());
        check(transaction.begin());
        if (!hasRaster()) throw ComError(E_PENDING);
        ComPtr<ITable> oldTable;
        // Looks again within the transaction, since others may have created or deleted the table
        // after the raster was loaded.
        lookForTable();
        check(GetVAT(&oldTable));
        if (table && sameObject(table, oldTable.get())) return;
        ComPtr<IDataset> oldDataset;  // rows of the old table may be among the new ones
        if (const auto dataset = query<IDataset>(oldTable)) {
            // Renaming frees the name for the copy while the old rows can still be read. Without a
            // new table the old one is deleted directly.
            if (table) check(dataset->Rename(BString(L"VAT_" + GetUniqueName())));
            oldDataset = dataset;
        }
        if (table) check(::CopyVAT(table, L"VAT_" + String(name), L"", workspace.get(), nullptr, true));
        if (oldDataset) check(oldDataset->Delete());
        check(transaction.commit());
        // Done after the commit, so that a failed copy does not leave hasTable describing a table
        // that was rolled back. The next GetVAT opens the new one.
        closeAttributeTable();
        hasTable = table != nullptr;
    });
}

}
