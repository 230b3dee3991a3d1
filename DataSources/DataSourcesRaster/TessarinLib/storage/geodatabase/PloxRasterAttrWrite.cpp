// Rasters as a whole: their rows, their pixels, their levels.
#include <algorithm>
#include "quv/PackedPixels.h"
#include "storage/geodatabase/ImagePyramid.h"
#include "storage/geodatabase/PloxRasterAttr.h"
#include "storage/geodatabase/PloxRasterUpdate.h"
#include "storage/geodatabase/TileWriters.h"
#include "storage/geodatabase/tableRows.h"

inline namespace tessarin {

using namespace rasterRows;

bool PloxRasterAttr::rasterExists() const {
    ComPtr<IRow> row;
    return rasterTable && rasterTable->GetRow(rasterId, &row) == S_OK;
}

void PloxRasterAttr::createRaster() {
    if (!workspace || !rasterTable) throw ComError(E_FAIL);
    Inserter rows(rasterTable.get());
    VARIANT_BOOL assignsIds = VARIANT_FALSE;
    if (const auto ids = query<ITableObjectId>(rasterTable)) ids->get_AssignsObjectIds(&assignsIds);
    if (assignsIds) {
        rasterId = int32_t(rows.insert());
        return;
    }
    const auto rowObjectId = query<IRowObjectId>(rows.row());
    if (!rowObjectId) throw ComError(E_FAIL);
    check(rowObjectId->put_OID(rasterId));
    rows.insertWithId();
}

void PloxRasterAttr::rasterDropBands(bool dropTiles) {
    if (!workspace || rasterId < 0) throw ComError(E_FAIL);
    change([&] {
        const auto rasterFilter = rowsWhere(L"raster_id = %ld", rasterId);
        std::vector<int32_t> ids;
        forRows(bandTable.get(), rasterFilter.get(), [&](IRow* row) { ids.push_back(numberOf<int32_t>(row, 0)); });
        for (const int32_t id : ids) {
            const auto bandFilter = rowsWhere(L"rasterband_id = %ld", id);
            check(auxiliaryTable->DeleteSearchedRows(bandFilter.get()));
            // Tiles are found by their keys; a search by band would read the whole table.
            if (dropTiles) check(blockTable->DeleteSearchedRows(tilesOf(id).get()));
        }
        check(bandTable->DeleteSearchedRows(rasterFilter.get()));
    });
}

void PloxRasterAttr::rename(const wchar_t* name) {
    if (!blockTable || !auxiliaryTable || !bandTable) throw ComError(E_FAIL);
    change([&] {
        const auto renameTable = [](const ComPtr<ITable>& table, const String& to) {
            const auto dataset = query<IDataset>(table);
            if (!dataset) throw ComError(E_FAIL);
            check(dataset->Rename(BString(to)));
        };
        renameTable(blockTable, GetBlkName(name));
        renameTable(auxiliaryTable, GetAuxName(name));
        renameTable(bandTable, GetBndName(name));
        if (rasterTable) renameTable(rasterTable, GetRasName(name));
    });
}

void PloxRasterAttr::copyRaster(PloxRasterAttr& source) {
    const bool sameTables = sameObject(source.workspace.get(), workspace.get()) && source.tableName == tableName;
    if (&source == this || (sameTables && source.rasterId == rasterId)) return;
    const QvRasterBand* records = source.getQvBandArray(false);
    if (!records) throw ComError(E_FAIL);
    change([&] {
        rasterDropBands(true);
        ComPtr<ISpatialReference> reference;
        if (source.getSRID()) source.getSpatialReference(&reference);
        setSpatialReference(reference.get());
        for (int32_t i = 0; i < source.bandCount; ++i) {
            PloxRasterBandIO band;
            band.setContent(records[i]);
            band.record().rasterId = rasterId;
            band.record().updateMask = 0;
            band.setBandName(source.bandPointers[i]->getBandName());
            band.setSRID(srid);
            check(band.create(bandTable.get(), auxiliaryTable.get()));
            band.copyAux(source.auxiliaryTable.get(), auxiliaryTable.get(), records[i].bandId);
            band.copyBlk(source.blockTable.get(), blockTable.get(), records[i].bandId, band.getBandId());
        }
    });
}

void PloxRasterAttr::writeRaster() {
    if (!record) throw ComError(E_FAIL);
    change([&] {
        if (record->updateIndicator == 0) writeRasterInsert();
        else writeRasterUpdate();
        check(loadBands());
    });
}

void PloxRasterAttr::writeRasterInsert() {
    if (rasterExists()) rasterDropBands(true);
    else createRaster();
    createBands(false, rasterId);
    if (isEmpty()) return;
    storesNewBands = true;
    storePixels(false);
    buildLevels(0, nullptr);
    storesNewBands = false;
}

void PloxRasterAttr::writeRasterUpdate() {
    const QvEnvelope region = record->extent;
    checkMosaicPrerequisites(region);
    double cx, cy;
    getCellSize(cx, cy);
    alterBands({region.minX - cx / 2, region.minY - cy / 2, region.maxX + cx / 2, region.maxY + cy / 2});
    const IntEnvelope changedTiles = RasterBand(bandArray[0]).getBlockExtentByLevel(region, 0);
    for (const QvRasterBand& band : bandArray) deleteLevels(band, 1, keptLevels, changedTiles);
    storePixels(true);
    buildLevels(keptLevels, &changedTiles);
}

void PloxRasterAttr::storePixels(bool isUpdate) {
    startWriterThread();
    const QvRasterBand* records = getQvBandArray(true);
    std::unique_ptr<PloxRasterInsert> pixels;
    if (isUpdate) pixels = std::make_unique<PloxRasterUpdate>(*this, records, previousBands.data());
    else pixels = std::make_unique<PloxRasterInsert>(*this, records);
    pixels->record = record;
    if (record->reader) pixels->initFromReader();
    else pixels->initFromImage();
    if (threadedEncoding) pixels->storeTilesThreaded();
    else pixels->storeTiles();
    stopWriterThread();
}

int32_t PloxRasterAttr::bandsToBuild() const { return isInterleaved(firstBand().record().bandTypes) ? 1 : bandCount; }

PloxPyramidIO& PloxRasterAttr::getPyramidIO() {
    if (!pyramidIO) pyramidIO = std::make_unique<PloxPyramidIO>(blockTable.get());
    return *pyramidIO;
}

int32_t PloxRasterAttr::countReusableLevels(const QvRasterBand& oldBand, const QvRasterBand& newBand) {
    const auto near = [](double a, double b) { return RasterMisc::cellSizeEqual(a, b, a); };
    const bool compatible = ((oldBand.bandFlags ^ newBand.bandFlags) & (QV_BAND_SKIPS_LEVEL1 | QV_BAND_INTERPOLATION)) == 0
                         && near(oldBand.blockOriginX, newBand.blockOriginX) && near(oldBand.blockOriginY, newBand.blockOriginY);
    const int32_t levels = std::min(oldBand.maximumLevel(), newBand.maximumLevel());
    return !compatible || (levels == 1 && newBand.bandFlags & QV_BAND_SKIPS_LEVEL1) ? 0 : levels;
}

void PloxRasterAttr::deleteLevels(const QvRasterBand& band, int32_t first, int32_t last, const IntEnvelope& tiles) {
    PloxPyramidIO& pyramidTiles = getPyramidIO();
    pyramidTiles.bandId = band.bandId;
    pyramidTiles.deleteRegion(first, last, tiles.getByLevel(first));
}

void PloxRasterAttr::buildLevels(int32_t validLevels, const IntEnvelope* changedTiles) {
    const int32_t levels = firstBand().getMaxLevel(), count = bandsToBuild();
    if (changedTiles && validLevels > 0) {
        PartialImagePyramid pyramid(bandArray[0], *this, *changedTiles);
        for (int32_t i = 0; i < count; ++i) {
            pyramid.rebind(bandArray[i]);
            pyramid.build(validLevels);
        }
    }
    if (levels > validLevels) {
        ImagePyramid pyramid(bandArray[0], *this);
        for (int32_t i = 0; i < count; ++i) {
            pyramid.rebind(bandArray[i]);
            pyramid.build(validLevels);
        }
    }
    releaseInsertCursor();
}

void PloxRasterAttr::buildPyramid(int32_t& levels, QV_INTERPOLATION_TYPE interpolation, int32_t newQuality) {
    int32_t width, height, count;
    getImageSize(width, height, count);
    if (levels == -1) levels = Pyramid::getMaxLevel(width, height, firstBand().skipLevel1());
    if (levels < 0 || levels > highestLevel) throw ComError(E_INVALIDARG);
    change([&] {
        quality = newQuality;
        int32_t validLevels = levels;
        std::vector<QvRasterBand> oldBands;
        for (PloxRasterBandIO* band : bandPointers) {
            QvRasterBand& bandRecord = band->record();
            oldBands.push_back(bandRecord);
            bandRecord.bandFlags &= ~(QV_BAND_LEVELS | QV_BAND_SKIPS_LEVEL1 | QV_BAND_INTERPOLATION);
            bandRecord.bandFlags |= uint32_t(levels) << 16 | (uint32_t(interpolation) & QV_BAND_INTERPOLATION);
            bandRecord.updateMask &= ~QV_CHANGED_STATISTICS;
            validLevels = std::min(validLevels, countReusableLevels(oldBands.back(), bandRecord));
            check(band->alter(bandTable.get(), auxiliaryTable.get()));
        }
        getQvBandArray(true);
        for (const QvRasterBand& band : oldBands) {
            deleteLevels(band, validLevels + 1, band.maximumLevel(), RasterBand(band).getBlockExtentByLevel(0));
        }
        buildLevels(validLevels, nullptr);
    });
}

void PloxRasterAttr::rebuildLevels(int32_t index) {
    const int32_t levels = firstBand().getMaxLevel();
    if (levels == 0) return;
    change([&] {
        const QvRasterBand& band = getQvBandArray(true)[index];
        deleteLevels(band, 1, levels, RasterBand(band).getBlockExtentByLevel(0));
        ImagePyramid(band, *this).build(0);
        releaseInsertCursor();
    });
}

void PloxRasterAttr::buildPartialPyramid(const QvEnvelope& region) {
    const int32_t levels = firstBand().getMaxLevel();
    if (levels == 0) return;
    change([&] {
        getQvBandArray(true);
        const IntEnvelope changedTiles = RasterBand(bandArray[0]).getBlockExtentByLevel(region, 0);
        const int32_t validLevels = countReusableLevels(bandArray[0], bandArray[0]);
        for (const QvRasterBand& band : bandArray) deleteLevels(band, 1, levels, changedTiles);
        buildLevels(validLevels, &changedTiles);
    });
}

}
