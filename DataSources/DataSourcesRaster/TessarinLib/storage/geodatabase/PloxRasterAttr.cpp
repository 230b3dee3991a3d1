/*
 * Keeps one raster's tables, bands and engine record together and runs changes to them as
 * transactions. Initialize opens the four tables and loads the bands in sequence order. The vector
 * `bands` owns the band objects, while bandPointers and bandArray are derived from it and must be
 * refreshed after bands are added. Operations that alter rows pass through `change`, which reloads
 * the bands from the tables if anything fails, so callers may modify the objects in memory first.
 */
#include "storage/geodatabase/PloxRasterAttr.h"
#include <algorithm>
#include <exception>
#include "quv/PackedPixels.h"
#include "storage/geodatabase/BandStatistics.h"
#include "storage/geodatabase/TileWriters.h"
#include "storage/geodatabase/tableRows.h"

inline namespace tessarin {

using namespace rasterRows;

PloxRasterAttr::PloxRasterAttr() : record(clntRasterAttr::handleCreate2()) {}
PloxRasterAttr::~PloxRasterAttr() { clntRasterAttr::handleFree(record, true); }

String PloxRasterAttr::GetRasName(const wchar_t* name) { return String().Format(L"fras_ras_%s", name); }
String PloxRasterAttr::GetBndName(const wchar_t* name) { return String().Format(L"fras_bnd_%s", name); }
String PloxRasterAttr::GetBlkName(const wchar_t* name) { return String().Format(L"fras_blk_%s", name); }
String PloxRasterAttr::GetAuxName(const wchar_t* name) { return String().Format(L"fras_aux_%s", name); }

// Tables that are already open stay in use until Initialize opens those of the new workspace.
HRESULT PloxRasterAttr::SetWorkspace(IWorkspace* newWorkspace) {
    if (!newWorkspace) return E_INVALIDARG;
    workspace = newWorkspace;
    return S_OK;
}

HRESULT PloxRasterAttr::openTables(const wchar_t* name) {
    const auto tables = query<ITableWorkspace>(workspace);
    if (!tables) return E_FAIL;
    RETURN_IF_FAILED(tables->OpenTable(BString(GetAuxName(name)), &auxiliaryTable));
    RETURN_IF_FAILED(tables->OpenTable(BString(GetBndName(name)), &bandTable));
    RETURN_IF_FAILED(tables->OpenTable(BString(GetBlkName(name)), &blockTable));
    tileRows = query<ITileRows>(blockTable);
    if (FAILED(tables->OpenTable(BString(GetRasName(name)), &rasterTable))) rasterTable.reset();  // rasters can be read without it
    return S_OK;
}

HRESULT PloxRasterAttr::Initialize(const wchar_t* name, const wchar_t* column, int32_t id, bool isNew) {
    if (!workspace) return E_FAIL;
    return guarded([&]() -> HRESULT {
        // These helpers belong to the tables opened before, so they are dropped before other
        // tables take their place.
        releaseInsertCursor();
        pyramidIO.reset();
        tileQuery.reset();
        rawQuery.reset();
        // Covers opening the tables and loading the bands, so that both see the same state.
        // loadBands takes a snapshot of its own because `change` also calls it directly.
        const RasterSnapshot snapshot(workspace.get());
        RETURN_IF_FAILED(openTables(name));
        tableName = name;
        columnName = column;
        rasterId = id;
        deleteBands();
        return isNew ? S_OK : loadBands();
    });
}

HRESULT PloxRasterAttr::loadBands() {
    return statusOf([&] {
        const RasterSnapshot snapshot(workspace.get());
        deleteBands();
        forRows(bandTable.get(), rowsWhere(L"raster_id = %ld", rasterId).get(), [&](IRow* row) {
            // addBand(nullptr) reads its row from this member, which is therefore set for each row
            // and released after the loop.
            bandRow = row;
            addBand(nullptr);
        });
        bandRow.reset();
        allocAndSetBandArray();
        getQvBandArray(true);
        if (bands.empty()) return;
        // Quality and key properties of the raster are taken from its first band, the one with the
        // lowest sequence number.
        if (bands[0]->hasCompressionQuality()) quality = bands[0]->getEngineQuality();
        if (bands[0]->hasKeyProps()) bands[0]->getKeyProps(&keyProperties);
    });
}

HRESULT PloxRasterAttr::Initialize(PloxRasterAttr& other) {
    const QvRasterBand* records = other.getQvBandArray(false);
    if (other.bandCount < 1 || !records || !record) return E_FAIL;
    return statusOf([&] {
        const int32_t count = int32_t(other.bandArray.size());
        // The pixel block and the records are copied before anything here is freed. A failed copy
        // thus leaves this object as it was, and deleteBands cannot invalidate the records even if
        // `other` is this object.
        std::unique_ptr<QvPixelBlock> block;
        if (other.GetPixelBlock()) block = std::make_unique<QvPixelBlock>(*other.GetPixelBlock());
        const std::vector<QvRasterBand> copies(records, records + count);
        srid = other.srid;
        delete record->pixelBlock;
        record->pixelBlock = block.release();
        deleteBands();
        for (const QvRasterBand& copy : copies) addBand(&copy);
        allocAndSetBandArray();
        getQvBandArray(true);
    });
}

PloxRasterBandIO& PloxRasterAttr::firstBand() const {
    // Both tests are needed: deleteBands empties the pointers but leaves bandCount at its former
    // value.
    if (bandPointers.empty() || bandCount < 1) throw ComError(E_FAIL);
    return *bandPointers[0];
}

PloxRasterBandIO* PloxRasterAttr::getRasterBand(int32_t index) const {
    return index >= 0 && index < int32_t(bandPointers.size()) ? bandPointers[index] : nullptr;
}

// The returned array is a cached copy. It does not follow later changes to the bands unless
// refresh is true, and the pointer is invalid after the next refresh or deleteBands.
QvRasterBand* PloxRasterAttr::getQvBandArray(bool refresh) {
    if (refresh || bandArray.empty()) {
        bandArray.clear();
        for (const PloxRasterBandIO* band : bandPointers) bandArray.emplace_back(band->record()).clearObjects();
    }
    return bandArray.empty() || bandCount < 1 ? nullptr : bandArray.data();
}

void PloxRasterAttr::addBand(const QvRasterBand* source) {
    auto band = std::make_unique<PloxRasterBandIO>();
    check(source ? band->Initialize(source) : band->Initialize(bandRow.get(), auxiliaryTable.get()));
    band->setRasterAttr(this);
    // Keeps the bands sorted whatever the order of the rows: with 1 and 3 present, 2 goes before
    // 3. A band with an equal number is placed before the existing one.
    const auto position = std::find_if(bands.begin(), bands.end(),
                                       [&](const auto& other) { return other->getSequenceNumber() >= band->getSequenceNumber(); });
    bands.insert(position, std::move(band));
}

// Needed after addBand, which changes only the owning vector; until then the pointer list and the
// count lack the new band.
void PloxRasterAttr::allocAndSetBandArray() {
    bandPointers.clear();
    for (const auto& band : bands) bandPointers.push_back(band.get());
    if (!bands.empty()) bandCount = int32_t(bands.size());
}

void PloxRasterAttr::deleteBands() {
    bandPointers.clear();
    bands.clear();
    bandArray.clear();
}

void PloxRasterAttr::alter(PloxRasterBandIO* band) {
    if (!band) return;
    change([&] { check(band->alter(bandTable.get(), auxiliaryTable.get())); });
}

void PloxRasterAttr::getImageSize(int32_t& width, int32_t& height, int32_t& count) const {
    firstBand().getBandSize(width, height);
    count = bandCount;
}

void PloxRasterAttr::getTileSize(int32_t& width, int32_t& height) const { firstBand().getTileSize(width, height); }
void PloxRasterAttr::getExtent(QvEnvelope& extent) const { firstBand().getExtent(extent); }
void PloxRasterAttr::getCompressionType(QV_COMPRESSION_TYPE& type) const { firstBand().getCompressionType(type); }
void PloxRasterAttr::getPixelType(rstPixelType& type) const { firstBand().getPixelType(type); }

void PloxRasterAttr::getPyramidInfo(int32_t& levels, bool& skipsFirst, QV_INTERPOLATION_TYPE& interpolation) const {
    const PloxRasterBandIO& band = firstBand();
    levels = band.getMaxLevel();
    skipsFirst = band.skipLevel1();
    interpolation = band.getInterpolation();
}

bool PloxRasterAttr::isEmpty() const { return !record || (!record->source && !record->reader && !record->pixelBlock); }

void PloxRasterAttr::setSourceDataset(IRasterDataset* dataset) {
    if (dataset) sourceDataset = dataset;
}

void PloxRasterAttr::getSourceDataset(IRasterDataset** dataset) const {
    if (!dataset) throw ComError(E_INVALIDARG);
    if (!sourceDataset) throw ComError(E_FAIL);
    sourceDataset.copyTo(dataset);
}

// Null leaves the present properties in place and still returns S_OK.
HRESULT PloxRasterAttr::setKeyProps(IPropertySet* properties) {
    if (properties) keyProperties = properties;
    return S_OK;
}

HRESULT PloxRasterAttr::getKeyProps(IPropertySet** properties) const {
    return properties ? keyProperties.copyTo(properties) : E_INVALIDARG;
}

// The raster's own ID takes precedence; 0 counts as not set and falls back to the first band.
int32_t PloxRasterAttr::getSRID() const { return srid || bands.empty() ? srid : bands[0]->getSRID(); }

void PloxRasterAttr::setSpatialReference(ISpatialReference* reference) {
    if (!reference) return;
    const auto store = query<ISpatialReferenceStore>(workspace);
    if (!store) throw ComError(E_FAIL);
    // A default domain is set only where the reference reports that it has none; if the question
    // itself fails, the domain is left alone. These calls modify the caller's object.
    VARIANT_BOOL hasDomain = VARIANT_FALSE;
    if (SUCCEEDED(reference->get_HasXYDomain(&hasDomain)) && !hasDomain) reference->PutXYOriginAndUnits(0, 0, 1);
    if (SUCCEEDED(reference->get_HasZDomain(&hasDomain)) && !hasDomain) reference->PutZOriginAndUnits(0, 1);
    if (SUCCEEDED(reference->get_HasMDomain(&hasDomain)) && !hasDomain) reference->PutMOriginAndUnits(0, 1);
    if (const auto precision = query<IPrecisionSwitch>(reference)) precision->put_HighPrecision(VARIANT_TRUE);
    check(store->Register(reference, &srid));
}

void PloxRasterAttr::getSpatialReference(ISpatialReference** reference) {
    if (!workspace) throw ComError(E_FAIL);
    const auto store = query<ISpatialReferenceStore>(workspace);
    if (!store) throw ComError(E_FAIL);
    srid = getSRID();
    check(store->Get(srid, reference));
}

void PloxRasterAttr::change(const std::function<void()>& work) {
    if (!workspace) throw ComError(E_FAIL);
    // Taken before the work runs, because the work may assign a new raster ID or register another
    // reference.
    const int32_t oldId = rasterId, oldSrid = srid;
    std::exception_ptr failure;
    HRESULT code = E_FAIL;  // of an engine failure
    {
        RasterChange scope(workspace.get());
        // A failure to begin is thrown at once, as there is nothing to restore yet.
        check(scope.begin());
        try {
            work();
            // The cursor is released before the commit, so that it does not outlive the
            // transaction it inserted into.
            releaseInsertCursor();
            check(scope.commit());
            return;
        }
        catch (int32_t) { failure = std::make_exception_ptr(ComError(code)); }
        catch (...) { failure = std::current_exception(); }
        // The writers go first, since their threads may still be storing tiles when the cursor is
        // released.
        writers.reset();
        releaseInsertCursor();
        // Left set, this would make later writes assume that no stored tiles have to be replaced.
        storesNewBands = false;
    }
    rasterId = oldId;  // changes in memory are rolled back, too
    srid = oldSrid;
    // Runs after the scope has closed, so it reads the tables without the abandoned changes. It
    // reports failure as a status, which is ignored here in favour of the original error.
    loadBands();
    std::rethrow_exception(failure);
}

void PloxRasterAttr::setAndUpdateColormap(const RasterColormap* colormap) {
    // The band in memory is modified before its rows are rewritten. If the rewrite fails, `change`
    // discards this band object and loads the stored one; the two functions below rely on the same
    // behaviour.
    change([&] {
        firstBand().setColormap(colormap);
        check(firstBand().alter(bandTable.get(), auxiliaryTable.get()));
    });
}

void PloxRasterAttr::setAndUpdateXform(IGeodataXform* transform) {
    change([&] {
        firstBand().setXform(transform);
        check(firstBand().alter(bandTable.get(), auxiliaryTable.get()));
    });
}

void PloxRasterAttr::setAndUpdateKeyProperties(IPropertySet* properties) {
    change([&] {
        firstBand().setKeyProps(properties);
        check(firstBand().alter(bandTable.get(), auxiliaryTable.get()));
    });
}

void PloxRasterAttr::calculateStats(const QvRasterBand& band, QvStatistics*& results, int32_t& count, int32_t level) {
    // A copy, so that redirecting the band ID for interleaved tiles does not alter the caller's
    // record.
    QvRasterBand source = band;
    if (isInterleaved(band.bandTypes) && !bandPointers.empty())  // the first band holds the tiles of all three
        source.bandId = bandPointers[0]->getBandId();
    // The member keeps the object alive because the caller receives a pointer into it. Replacing
    // it invalidates earlier results, even if the calculation then throws and leaves the output
    // arguments untouched.
    statistics = std::make_unique<BandStatistics>(blockTable.get(), source, level);
    statistics->calculateStatsThreaded();
    results = statistics->results;
    count = statistics->count;
}

}
