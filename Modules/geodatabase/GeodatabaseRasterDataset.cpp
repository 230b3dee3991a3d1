/*
 * Runs the life cycle of a raster stored in geodatabase tables: opening, creating, reloading,
 * renaming and closing. Create writes the raster's record in a transaction and leaves the rest to
 * Open, which takes the use lock and calls loadRaster; refreshing and renaming end in loadRaster
 * too. That method reads the record, fills the members and has loadGeoreferencing turn stored cell
 * centres into the outer box. Helpers throw, and statusOf turns this into an HRESULT. Close saves
 * changes only while useLock is set, so failed paths reset it before they call Close.
 */
#include "Modules/geodatabase/GeodatabaseRasterDataset.h"
#include <algorithm>
#include <cmath>
#include "frame/frame.h"
#include "storage/geodatabase/tableRows.h"
#include "util/util.h"

inline namespace tessarin {

using namespace rasterRows;

static const RegisterClass<GeodatabaseRasterDataset> registration{CLSID_GeodatabaseRasterDataset, L"GeodatabaseRasterDataset"};

namespace {

HRESULT report(HRESULT result, const wchar_t* description, const wchar_t* detail) {
    return RasterUtil::ChainError(result, IRasterDataset::iid, L"GeodatabaseRasterDataset", description, detail);
}

void describeStorage(_QV_RasterAttrRecord& record, IRasterStorageDef* definition) {
    norvRasterCompressionType compression = norvCompressionLZ77;
    rstResamplingTypes method = rstResampleNearest;
    int32_t quality = 75;
    record.tileWidth = record.tileHeight = 128;
    record.maxLevel = 0;
    if (definition) {
        definition->get_TileWidth(&record.tileWidth);
        definition->get_TileHeight(&record.tileHeight);
        definition->get_PyramidLevel(&record.maxLevel);
        definition->get_PyramidResamplingMethod(&method);
        definition->get_CompressionType(&compression);
        definition->get_CompressionQuality(&quality);
    }
    record.pyramidInterpolation = PyramidInterpolation(method);
    switch (compression) {
        case norvCompressionNone: record.compression = QV_COMPRESSION_NONE; break;
        case norvCompressionJPEG: case norvCompressionJPEGYCbCr: record.compression = QV_COMPRESSION_JPEG; break;
        case norvCompressionJPEG2000: record.compression = QV_COMPRESSION_JPEG2000; break;
        default: record.compression = QV_COMPRESSION_LZ77;
    }
    // Clamping comes first, so a quality of 0 or less becomes 1 and cannot end up as the lossless
    // 0. For JPEG 2000, 1 becomes 3, 75 becomes 191 (191.25 rounded) and only 100 becomes 0.
    quality = std::clamp(quality, 1, 100);
    // JPEG 2000 has qualities up to 255, and 0 is lossless.
    if (record.compression == QV_COMPRESSION_JPEG2000) quality = quality == 100 ? 0 : int32_t(std::lround(quality * 2.55));
    record.compressionQuality = int16_t(quality);
}

}

GeodatabaseRasterDataset::~GeodatabaseRasterDataset() {
    // hasRaster depends on useLock, which Close releases, so the decision is made first and the
    // name and workspace are copied. The deletion has to follow Close, because a raster cannot be
    // deleted while a dataset has it open.
    const BString rasterName = name;
    const ComPtr<IWorkspace> owner = workspace;
    const bool isTemporary = hasRaster() && !permanent;
    Close();
    if (!isTemporary) return;
    guarded([&]() -> HRESULT {
        ComPtr<IDatasetName> datasetName;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterDatasetName, datasetName));
        datasetName->put_Name(rasterName);
        const auto deletion = query<IDatasetDeletion>(owner);
        return deletion ? deletion->DeleteByName(datasetName.get()) : E_NOINTERFACE;
    });
}

void GeodatabaseRasterDataset::setName(const wchar_t* newName) {
    BString path;
    workspace->get_PathName(&path);
    std::lock_guard guard(lock);
    name = browseName = BString(newName);
    completeName = BString(path.IsEmpty() ? String(newName) : String(path).TrimRight(L"/") + L"/" + newName);
}

HRESULT GeodatabaseRasterDataset::Open(IWorkspace* owner, BSTR datasetName) {
    if (!owner || !datasetName || !*datasetName) return E_INVALIDARG;
    const HRESULT result = statusOf([&] {
        const ComPtr<IWorkspace> newOwner(owner);  // copies, because the arguments may be members of this dataset
        const BString newName(datasetName);
        Close();
        workspace = newOwner;
        ComPtr<ITable> rasters;
        const auto tables = query<ITableWorkspace>(workspace);
        if (!tables) throw ComError(E_INVALIDARG);
        if (FAILED(tables->OpenTable(BString(PloxRasterAttr::GetRasName(newName)), &rasters))) throw ComError(RASTER_E_OPEN);
        check(UseRaster(workspace.get(), newName, useLock));
        // The name must be set before loading, since openRaster finds the raster by it. UseRaster
        // comes earlier still, so that nobody can delete or rename the raster in between.
        setName(newName);
        format = L"ZIREZ";
        loadRaster(true);
    });
    if (SUCCEEDED(result)) return S_OK;
    // With useLock gone, Close skips storeChanges, so a dataset that failed halfway writes
    // nothing.
    useLock.reset();
    Close();
    return report(result, nullptr, datasetName);
}

HRESULT GeodatabaseRasterDataset::Create(IWorkspace* owner, BSTR datasetName, BSTR, IPoint* lowerLeft, int32_t columns, int32_t rows,
                                         double cellWidth, double cellHeight, int32_t newBandCount, rstPixelType type,
                                         ISpatialReference* reference, VARIANT_BOOL isPermanent, IRasterStorageDef* definition) {
    const bool withGrid = columns > 0 && rows > 0;
    if (!owner || !datasetName || !*datasetName || columns < 0 || rows < 0 || newBandCount < 1) return E_INVALIDARG;
    if (withGrid && (!lowerLeft || !(cellWidth > 0) || !(cellHeight > 0))) return E_INVALIDARG;
    const int32_t storedType = EnginePixelType(type);
    if (!storedType) return report(RASTER_E_PIXELTYPE, nullptr, datasetName);
    const HRESULT result = statusOf([&] {
        double x = 0, y = 0;
        if (withGrid) check(lowerLeft->QueryCoords(&x, &y));
        else cellWidth = cellHeight = columns = rows = 1;  // placeholders until the first raster is written
        if (!std::isfinite(x + columns * cellWidth) || !std::isfinite(y + rows * cellHeight)) throw ComError(E_INVALIDARG);
        // Close saves the pending changes of the raster that was open so far. This happens before
        // the transaction begins, so a failed creation does not roll them back.
        Close();
        RasterChange transaction(owner);
        check(transaction.begin());
        check(CreateRasterTables(owner, datasetName));
        PloxRasterAttr raster;
        check(raster.SetWorkspace(owner));
        check(raster.Initialize(datasetName, L"raster", TileStore::rasterId, true));
        _QV_RasterAttrRecord& record = *static_cast<_QV_RasterAttrRecord*>(raster);
        describeStorage(record, definition);
        record.pixelType = storedType;
        clntRasterAttr::setImageSize(&record, columns, rows, newBandCount);
        // The stored extent runs between the centres of the outer cells. With x = 100, y = 0, 5
        // columns, 4 rows and cells of 10 by 10, left is 105, the right side 145, top 35 and the
        // bottom 5.
        const double left = x + cellWidth / 2, top = y + (rows - 0.5) * cellHeight;
        clntRasterAttr::setExtent(&record, {left, y + cellHeight / 2, x + (columns - 0.5) * cellWidth, top});
        ComPtr<IPoint> origin;
        double originX, originY;
        if (withGrid && definition && definition->get_Origin(&origin) == S_OK && origin
            && SUCCEEDED(origin->QueryCoords(&originX, &originY))) {
            // Whole cells between the requested tile origin and the raster's upper left corner. In
            // the example above, an origin at (0, 100) gives column 10 and row 6, so the block
            // origin becomes (5, 95), the centre of the cell below and right of it. An origin off
            // the grid is rounded to the nearest cell corner.
            const double column = std::round((x - originX) / cellWidth), row = std::round((originY - top - cellHeight / 2) / cellHeight);
            const auto isNear = [](double pixel, int32_t side) { return std::fabs(pixel / side) < 0x7FFF; };  // keys of tiles hold no more
            // With tiles of 128 cells, the origin must be less than 32767 * 128 = 4194176 cells
            // away. One farther off is ignored, and the creation goes on without it.
            if (isNear(column, record.tileWidth) && isNear(row, record.tileHeight))
                clntRasterAttr::setBlockOrigin(&record, left - column * cellWidth, top + row * cellHeight);
        }
        std::vector<BandExtras> extras{size_t(newBandCount)};
        extras[0].hasGrid = withGrid;
        // With a single column or row, the two outer centres coincide and the extent no longer
        // tells the cell size, so it is kept in the extras.
        if (columns == 1 || rows == 1) extras[0].cellWidth = cellWidth, extras[0].cellHeight = cellHeight;
        ComPtr<IPropertySet> properties;
        check(HxCreateInstance(CLSID_PropertySet, properties));
        AddExtras(properties.get(), extras);
        check(raster.setKeyProps(properties.get()));
        ComPtr<ISpatialReference> referenceCopy;  // gets its domains completed
        if (IsValidSpatialReference(reference)) check(CloneAs(reference, &referenceCopy));
        raster.setSpatialReference(referenceCopy.get());
        raster.writeRaster();
        if (raster.getRasterID() != TileStore::rasterId) throw ComError(E_FAIL);
        // Opening inside the transaction reads back the raster just written, before others can see
        // it. If that fails, the creation is not committed.
        check(Open(owner, datasetName));
        check(transaction.commit());
        permanent = isPermanent != VARIANT_FALSE;
    });
    if (SUCCEEDED(result)) return S_OK;
    useLock.reset();
    Close();
    return report(result, nullptr, datasetName);
}

// With bands, as in Open, the band descriptions are built anew. Without, as in a refresh, the
// existing bands stay and only what is stored is adopted, which is why the number of bands must
// then be unchanged.
void GeodatabaseRasterDataset::loadRaster(bool withBands) {
    const uint64_t version = MetadataVersion();
    const RasterSnapshot snapshot(workspace.get());
    std::shared_ptr<PloxRasterAttr> raster = openRaster();
    const QvRasterBand* records = raster->getQvBandArray(false);
    if (!records) throw ComError(RASTER_E_OPEN);
    const int32_t count = raster->getNumBands();
    if (!withBands && count != bandCount) throw ComError(E_PENDING);

    ComPtr<IPropertySet> liveProperties, properties;
    raster->getKeyProps(&liveProperties);
    // TakeExtras works on a copy, because the raster that owns the original set stays in use as
    // storedRaster.
    if (liveProperties) check(CloneAs(liveProperties.get(), &properties));
    const auto extras = TakeExtras(properties.get(), count, records[0].width == 1 || records[0].height == 1);
    {
        std::lock_guard guard(lock);
        storedRaster = raster;
        // The version was taken before reading. If the metadata has changed in the meantime, a
        // refresh keeps the properties this dataset already has.
        if (withBands || IsCurrent(version)) storedProperties = properties;
        hasGrid = extras[0].hasGrid;
        if (snapshot.version() == 0) adoptedVersion = -1;  // inside a transaction, changes by others cannot be detected
        raster->getTileSize(blockWidth, blockHeight);
        bool skipsFirst = false;
        QV_INTERPOLATION_TYPE interpolation = QV_INTERPOLATION_NEAREST;
        raster->getPyramidInfo(pyramidLevel, skipsFirst, interpolation);
        pyramidResamplingMethod = PloxRasterBandIO::rstResampleType(interpolation);
    }
    if (withBands) {
        std::vector<BandDescription> descriptions{size_t(count)};
        for (int32_t i = 0; i < count; ++i) {
            BandDescription& description = descriptions[size_t(i)];
            const PloxRasterBandIO& band = *raster->getRasterBand(i);
            description.name = band.getBandName();
            band.getPixelType(description.type);
            description.noData = extras[size_t(i)].noData;
            description.representation = extras[size_t(i)].representation;
            if (description.representation == rstRepresentationUnknown)
                description.representation = band.hasColormap() ? rstRepresentationThematic : rstRepresentationContinuous;
        }
        SetBands(descriptions);
    }
    lookForTable();
    // AdoptMetadata is skipped if the geodatabase is still at the version adopted last. Inside a
    // transaction the snapshot's version is 0, which never equals the -1 set above, so the
    // metadata is adopted anew each time. If it is refused, adoptedVersion stays as it is and the
    // next load tries again.
    const bool isAdopted = withBands || snapshot.version() == adoptedVersion || AdoptMetadata(noDataOf(extras), version);
    if (isAdopted) adoptedVersion = snapshot.version();
    loadGeoreferencing(*raster);
}

StoredGrid GeodatabaseRasterDataset::storedGridOf(const PloxRasterAttr& raster) {
    const QvRasterBand& record = raster.getRasterBand(0)->record();
    // x and y are the centre of the upper left cell, not its corner.
    StoredGrid grid{record.extent.minX, record.extent.maxY, 1, 1, record.width, record.height, clntRasterBand::getPixelType(&record)};
    raster.getCellSize(grid.cellWidth, grid.cellHeight);
    return grid;
}

void GeodatabaseRasterDataset::loadGeoreferencing(PloxRasterAttr& raster) {
    ComPtr<ISpatialReference> reference;
    if (raster.getSRID() != 0) raster.getSpatialReference(&reference);
    if (!hasGrid) {
        check(SetMapGrid(0, 0, {0, 0, 0, 0}, reference.get()));
        return;
    }
    const auto tileStore = std::dynamic_pointer_cast<TileStore>(lock.copy(store));
    const bool stays = tileStore && std::any_of(storedBands.begin(), storedBands.end(), [](auto* band) { return band->HasPendingEdits(); });
    const StoredGrid newGrid = stays ? tileStore->Grid() : storedGridOf(raster);  // edits are relative to the corner where they were made
    // Half a cell leads from the centre back to the corner. A centre of (105, 35) with cells of 10
    // gives left 100 and top 40; 5 columns and 4 rows then make a box from (100, 0) to (150, 40).
    const double left = newGrid.x - newGrid.cellWidth / 2, top = newGrid.y + newGrid.cellHeight / 2;
    const WKSEnvelope box{left, top - newGrid.height * newGrid.cellHeight, left + newGrid.width * newGrid.cellWidth, top};
    std::shared_ptr<PixelStore> tiles;
    // A new store is made only if the grid or the use lock differs from those of the current one;
    // otherwise tiles stays null.
    if (!tileStore || !tileStore->IsFor(newGrid, useLock)) tiles = std::make_shared<TileStore>(workspace.get(), name, newGrid, useLock);
    ComPtr<IGeodataXform> xform;
    raster.getRasterBand(0)->getXform(&xform);
    check(xform ? SetGrid(newGrid.width, newGrid.height, xform.get(), box, tiles)
                : SetMapGrid(newGrid.width, newGrid.height, box, reference.get(), tiles));
}

std::unique_ptr<PloxRasterAttr> GeodatabaseRasterDataset::openRaster() const {
    // Only a lock that has become invalid is refused. A null lock passes, which Rename needs: it
    // releases its lock before it calls change.
    if (useLock && !*useLock) throw ComError(E_PENDING);
    return TileStore::OpenRaster(workspace.get(), name);
}

// If the edit throws, commit is not reached and the edit is rolled back. Within an outer
// transaction, as in Rename, this is a savepoint, and the outer commit still decides.
HRESULT GeodatabaseRasterDataset::change(const Edit& edit) {
    return statusOf([&] {
        RasterChange transaction(workspace.get());
        check(transaction.begin());
        const auto raster = openRaster();  // only now nobody else can change it
        raster->change([&] { edit(*raster); });
        check(transaction.commit());
    });
}

HRESULT GeodatabaseRasterDataset::RefreshRasterBlocks() {
    if (!hasRaster()) return E_PENDING;
    const FilteredRaster::PixelChange change;
    // Changes are stored before loading, so that the load reads them back. If storing fails,
    // nothing is loaded.
    RETURN_IF_FAILED(storeChanges());
    return statusOf([&] { loadRaster(false); });
}

HRESULT GeodatabaseRasterDataset::get_IsEditable(VARIANT_BOOL* editable) {
    RETURN_IF_FAILED(answer(false, editable));
    const auto deletion = query<IDatasetDeletion>(workspace);  // users who may delete may also write
    return hasRaster() && deletion ? deletion->CanDelete(this, editable) : S_OK;
}

HRESULT GeodatabaseRasterDataset::Close() {
    return guarded([&]() -> HRESULT {
        // A failure to store does not stop the closing: the state below is cleared all the same,
        // and the caller gets the error at the end.
        const HRESULT result = useLock ? storeChanges() : S_OK;
        ResetState();
        closeAttributeTable();
        std::lock_guard guard(lock);
        metadata.reset();
        storedRaster.reset();
        storedProperties.reset();
        hasGrid = hasTable = false;
        useLock.reset();
        return result;
    });
}

HRESULT GeodatabaseRasterDataset::Reopen() {
    // An open dataset is only refreshed and keeps its bands; a closed one is opened again by its
    // last name and workspace, if it still has both.
    if (useLock) return RefreshRasterBlocks();
    return name.IsEmpty() || !workspace ? E_UNEXPECTED : Open(workspace.get(), name);
}

HRESULT GeodatabaseRasterDataset::get_FullName(IName** fullName) {
    // A lock that exists but is no longer valid means that the transaction that created the raster
    // was aborted, so there is nothing a name could refer to.
    if (!useLock || *useLock) return StoredRasterDataset::get_FullName(fullName);
    return fullName ? (*fullName = nullptr, E_PENDING) : E_POINTER;
}

HRESULT GeodatabaseRasterDataset::Copy(BSTR copyName, IWorkspace* target, IDataset** copy) {
    RETURN_IF_FAILED(answer(nullptr, copy));
    // Refreshing first stores pending changes and adopts the current extent, so the copy includes
    // both.
    RETURN_IF_FAILED(RefreshRasterBlocks());
    return StoredRasterDataset::Copy(copyName, target, copy);
}

HRESULT GeodatabaseRasterDataset::CanRename(VARIANT_BOOL* can) { return get_IsEditable(can); }

HRESULT GeodatabaseRasterDataset::Rename(BSTR newName) {
    if (!newName || !*newName) return E_INVALIDARG;
    if (!useLock) return E_PENDING;
    // Stored before the transaction of the renaming begins, so a failed renaming does not undo
    // these changes.
    RETURN_IF_FAILED(storeChanges());
    const BString requestedName(newName);
    std::shared_ptr<tables::TableLock> newUseLock;
    RasterChange transaction(workspace.get());
    RETURN_IF_FAILED(transaction.begin());
    if (!hasRaster()) return E_PENDING;
    useLock.reset();  // the tables can only be renamed if nobody has the raster open
    HRESULT result = change([&](PloxRasterAttr& raster) {
        raster.rename(requestedName);
        ComPtr<ITable> table;
        // A missing attribute table is no error, as there is nothing to rename. Any other failure
        // throws and undoes the renaming of the raster as well.
        if (const HRESULT status = openTable(table); status != DATASET_E_MISSING) {
            check(status);
            const auto dataset = query<IDataset>(table);
            check(dataset ? dataset->Rename(BString(L"VAT_" + String(requestedName))) : E_NOINTERFACE);
        }
        // The new name is locked before the commit, so nobody can take the raster away once it is
        // visible. The lock stays in a local variable until the commit succeeds; only then do
        // useLock and the name change, together.
        check(UseRaster(workspace.get(), requestedName, newUseLock));
    });
    if (SUCCEEDED(result)) result = transaction.commit();
    if (SUCCEEDED(result)) {
        useLock = newUseLock;
        setName(requestedName);
    } else if (FAILED(UseRaster(workspace.get(), name, useLock))) {  // another process was faster and deletes it
        Close();
        return report(result, nullptr, name);
    }
    closeAttributeTable();
    // Runs after a failed renaming too, since others may have changed the raster while it was not
    // locked. The error of the renaming takes precedence over that of the load.
    const HRESULT loadStatus = statusOf([&] { loadRaster(false); });
    return FAILED(result) ? report(result, nullptr, name) : loadStatus;
}

}
