// The bands of a new raster, and of one that grows.
#include <algorithm>
#include <cmath>
#include "storage/geodatabase/PloxRasterAttr.h"
#include "storage/geodatabase/tableRows.h"

// Turns the record of a raster into band records and band rows, both for a new raster and for one
// that a mosaic enlarges. bandTemplate packs the record into one band, which createBands copies
// for each band number, either into bandArray alone or into the band table. For growth,
// checkMosaicPrerequisites compares the record with the stored bands and changes nothing, while
// alterBands resizes the bands to the union of old raster and region. alterBands leaves the old
// records in previousBands and the number of usable pyramid levels in keptLevels. CreateStorageDef
// goes the other way and describes the first band as a storage definition.
inline namespace tessarin {

using namespace rasterRows;

namespace {

// Halves round up, so 2.5 cells give 3 and -2.5 give -2. The clamp comes before the cast because
// converting a double outside the int32_t range is undefined.
int32_t toPixels(double distance, double cell) { return int32_t(std::clamp(std::floor(distance / cell + 0.5), -1e9, 1e9)); }

// JPEG 2000 passes on its quality whatever the value, whereas JPEG needs at least 1.
bool carriesQuality(int32_t compression, int32_t quality) {
    return compression == QV_COMPRESSION_JPEG2000 || (compression == QV_COMPRESSION_JPEG && quality >= 1);
}

uint32_t flagIf(bool condition, QV_BAND_FLAG flag) { return condition ? uint32_t(flag) : 0; }

// How levels are built, according to the record of the raster that is written.
uint32_t levelFlags(const _QV_RasterAttrRecord& record) {
    // The interpolation is masked so that a stray bit of the record can't set another band flag.
    return (uint32_t(record.pyramidInterpolation) & QV_BAND_INTERPOLATION) | flagIf(record.options & 1, QV_BAND_SKIPS_LEVEL1);
}

// The flags passed in must already hold QV_BAND_SKIPS_LEVEL1, because the automatic level depends
// on it. A count of -1 asks for the automatic level and is remembered in QV_BAND_AUTO_LEVELS, so
// the level can be worked out again after growth. A fixed count of 3 becomes 0x30000 in the flags,
// with the automatic bit cleared.
uint32_t withLevels(uint32_t flags, int32_t levels, int32_t width, int32_t height) {
    const int32_t level = levels == -1 ? Pyramid::getMaxLevel(width, height, flags & QV_BAND_SKIPS_LEVEL1) : levels;
    // The range is checked before the shift, since a negative level would fill the upper flag
    // bits.
    if (level < 0 || level > PloxRasterAttr::highestLevel) throw ComError(E_INVALIDARG);
    return (flags & ~(QV_BAND_LEVELS | QV_BAND_AUTO_LEVELS)) | uint32_t(level) << 16 | flagIf(levels == -1, QV_BAND_AUTO_LEVELS);
}

}

QvRasterBand PloxRasterAttr::bandTemplate(int32_t id) {
    if (!record || record->width < 1 || record->height < 1 || record->bandCount < 1 || record->pixelType < 8) throw ComError(E_INVALIDARG);
    // A single column or row has no known cell size, so its tiles would not be found again from another origin.
    const bool isArea = record->width > 1 && record->height > 1, hasOrigin = isArea && clntRasterAttr::isOriginSet(record);
    // An explicit origin places the tile grid even where the record's origin doesn't count as set,
    // but it doesn't earn the band QV_BAND_ORIGIN. Without either, the grid starts at the centre
    // of the raster's upper left pixel.
    const bool hasBlockOrigin = hasOrigin || (isArea && record->explicitOrigin);
    QvRasterBand band{};
    // The pixel type starts at bit 16, six bits of compression at bit 10, and bits 5 and 6 of the
    // options at bit 8. Pixel type 8, compression 2 and options 0x20 give 0x80000 + 0x800 + 0x100
    // = 0x80900.
    band.bandTypes = uint32_t(record->pixelType) << 16 | uint32_t(record->compression & 0x3F) << 10 | (record->options >> 5 & 3) << 8;
    band.bandFlags = levelFlags(*record) | flagIf(hasOrigin, QV_BAND_ORIGIN) | flagIf(record->colormap, QV_BAND_COLORMAP)
                   | flagIf(bool(keyProperties), QV_BAND_KEY_PROPERTIES);
    // This follows levelFlags because withLevels reads the skip bit that levelFlags sets.
    band.bandFlags = withLevels(band.bandFlags, record->maxLevel, record->width, record->height);
    band.width = record->width;
    band.height = record->height;
    band.tileWidth = record->tileWidth;
    band.tileHeight = record->tileHeight;
    band.extent = record->extent;
    band.blockOriginX = hasBlockOrigin ? record->blockOriginX : band.extent.minX;
    band.blockOriginY = hasBlockOrigin ? record->blockOriginY : band.extent.maxY;
    band.rasterId = id > 0 ? id : rasterId;
    return band;
}

// Replaces all bands by new ones made from the record. An inline raster gets entries in bandArray
// only and touches no table. Otherwise each band is created through bandTable and auxiliaryTable,
// and the array is built from the finished bands at the end.
void PloxRasterAttr::createBands(bool isInline, int32_t id) {
    QvRasterBand band = bandTemplate(id);
    const auto isValidSide = [](int32_t side) { return side >= 1 && side <= 4096; };
    if (isInline) band.tileWidth = band.width, band.tileHeight = band.height;  // one tile contains all
    else if (!isValidSide(band.tileWidth) || !isValidSide(band.tileHeight)) throw ComError(E_INVALIDARG);
    quality = record->compressionQuality;
    // The old bands go only after the record and the tile size have been accepted, so a rejected
    // record leaves them in place.
    deleteBands();
    bandCount = record->bandCount;
    if (isInline) {
        for (int32_t number = 1; number <= bandCount; ++number) {
            // An inline band has no row to give it an ID, so its number from 1 serves as both ID
            // and sequence number.
            band.bandId = band.sequenceNumber = number;
            bandArray.push_back(band);
        }
        return;
    }
    const auto sourceBands = query<IRasterBandCollection>(sourceDataset);
    for (int32_t i = 0; i < bandCount; ++i) {
        // Sequence numbers start at 1, while Item of the source collection below counts from 0.
        band.sequenceNumber = i + 1;
        addBand(&band);
        PloxRasterBandIO& newBand = *bands.back();
        newBand.setSRID(srid);
        // Quality, colormap and key properties are attached to the first band alone. The template
        // carries the flags of the last two for every band, so the others must drop them.
        if (i == 0) {
            if (carriesQuality(record->compression & 0xFFFF, quality)) newBand.setCompressionQuality(quality);
            if (record->colormap) newBand.setColormap(record->colormap);
            if (keyProperties) newBand.setKeyProps(keyProperties.get());
        }
        else newBand.record().bandFlags &= ~(QV_BAND_COLORMAP | QV_BAND_KEY_PROPERTIES);  // only the first band has these
        ComPtr<IRasterBand> sourceBand;
        ComPtr<IRasterStatistics> sourceStatistics;
        // Statistics are optional: a source with fewer bands, or a band without statistics, is
        // passed over without an error.
        if (sourceBands && SUCCEEDED(sourceBands->Item(i, &sourceBand)) && sourceBand
            && SUCCEEDED(sourceBand->get_Statistics(&sourceStatistics))) {
            newBand.setStats(sourceStatistics.get());
        }
        check(newBand.create(bandTable.get(), auxiliaryTable.get()));
    }
    allocAndSetBandArray();
    getQvBandArray(true);
}

// Throws E_FAIL unless the record has the same band count, cell size and level 1 setting as the
// stored raster and the first band has no colormap. The region is measured here between pixel
// centres.
void PloxRasterAttr::checkMosaicPrerequisites(const QvEnvelope& region) const {
    const PloxRasterBandIO& band = firstBand();
    double cx, cy, newX, newY;
    getCellSize(cx, cy);
    region.getCellSizeCenter(record->width, record->height, newX, newY);
    if (record->width == 1) newX = cx;  // the cell size of a single column is unknown
    if (record->height == 1) newY = cy;
    const QvEnvelope& extent = band.record().extent;
    if (record->bandCount != bandCount || band.hasColormap() || !RasterMisc::cellSizeEqual(cx, newX, extent.maxX)
        || !RasterMisc::cellSizeEqual(cy, newY, extent.maxY) || band.skipLevel1() != bool(record->options & 1)) throw ComError(E_FAIL);
}

// Grows the bands to the smallest rectangle of whole cells that holds both the old raster and the
// region, whose bounds are outer edges here. Pixels are counted from the block origin, so stored
// tiles keep their row and column numbers.
void PloxRasterAttr::alterBands(const QvEnvelope& region) {
    const QvRasterBand firstRecord = firstBand().record();
    double cx, cy;
    getCellSize(cx, cy);
    int32_t firstColumn, firstRow;
    RasterBand(firstRecord).getFirstPixel(firstColumn, firstRow);
    // The region's cells in the band's grid: a source that is slightly misaligned must not extend the raster.
    const int32_t column = toPixels(region.minX + cx / 2 - firstRecord.blockOriginX, cx);
    // Half a cell leads from the region's edge to the centre of its first pixel, which is what the
    // block origin marks too. With origin 0 and cells of 10, an edge at 95 gives column 10, and so
    // does one at 97.
    const int32_t row = toPixels(firstRecord.blockOriginY - region.maxY + cy / 2, cy);
    const int32_t left = std::min(column, firstColumn), top = std::min(row, firstRow);
    const int64_t regionWidth = toPixels(region.maxX - region.minX, cx), regionHeight = toPixels(region.maxY - region.minY, cy);
    // The sums are 64-bit so that the check below sees a too large size before it's narrowed. A
    // region of 20 columns from column 10 and an old raster of 15 columns from 0 give max(30, 15)
    // - 0 = 30.
    const int64_t width = std::max(column + regionWidth, int64_t(firstColumn) + firstRecord.width) - left;
    const int64_t height = std::max(row + regionHeight, int64_t(firstRow) + firstRecord.height) - top;
    if (width > INT32_MAX || height > INT32_MAX) throw ComError(E_INVALIDARG);
    // The new corner is the old one moved by whole cells, so existing pixels stay where they are
    // on the map.
    const double minX = firstRecord.extent.minX - (firstColumn - left) * cx, maxY = firstRecord.extent.maxY + (firstRow - top) * cy;
    // The extent runs between the centres of the outer pixels, hence one cell less than the width
    // and height.
    const QvEnvelope extent{minX, maxY - double(height - 1) * cy, minX + double(width - 1) * cx, maxY};

    quality = record->compressionQuality;
    previousBands.clear();
    // Starts at the top and falls to the lowest count of any band, because one limit is applied to
    // all bands.
    keptLevels = INT32_MAX;
    for (int32_t i = 0; i < bandCount; ++i) {
        QvRasterBand& band = bandPointers[i]->record();
        // The old record is copied before the band changes: reusable levels and the later deletion
        // are worked out from it.
        const QvRasterBand oldBand = previousBands.emplace_back(band);
        previousBands.back().clearObjects();
        band.width = int32_t(width);
        band.height = int32_t(height);
        band.extent = extent;
        // The statistics described the old pixels. The two level settings are cleared so that
        // those of the record replace them instead of being merged with them.
        band.bandFlags &= ~(QV_BAND_STATISTICS | QV_BAND_SKIPS_LEVEL1 | QV_BAND_INTERPOLATION);
        // Growth to the left of or above the block origin gives negative pixel numbers, and the
        // band then gives up its origin flag.
        if (left < 0 || top < 0) band.bandFlags &= ~QV_BAND_ORIGIN;
        band.bandFlags |= levelFlags(*record);
        band.bandFlags = withLevels(band.bandFlags, record->maxLevel, band.width, band.height);
        keptLevels = std::min(keptLevels, countReusableLevels(oldBand, band));
        check(bandPointers[i]->alter(bandTable.get(), auxiliaryTable.get()));
    }
    getQvBandArray(true);
    for (const QvRasterBand& oldBand : previousBands) {
        // Deletion waits until every band has been altered and keptLevels is final. With 2 levels
        // kept and an old maximum of 5, levels 3 to 5 go; if all are kept, the range is empty.
        deleteLevels(oldBand, keptLevels + 1, oldBand.maximumLevel(), RasterBand(oldBand).getBlockExtentByLevel(0));
    }
}

// An inline raster has no band objects, only records, so a temporary band wraps the first record
// to give access to the same getters. The result is handed over only when every required property
// has been set.
HRESULT PloxRasterAttr::CreateStorageDef(IRasterStorageDef** definition) {
    RETURN_IF_FAILED(answer(nullptr, definition));
    return guarded([&]() -> HRESULT {
        PloxRasterBandIO temporaryBand;
        const PloxRasterBandIO* band = bandPointers.empty() ? nullptr : bandPointers[0];
        if (!band) {
            if (bandArray.empty()) return E_FAIL;
            temporaryBand.setContent(bandArray[0]);
            band = &temporaryBand;
        }
        ComPtr<IRasterStorageDef> storageDef;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterStorageDef, storageDef));
        const QvRasterBand& bandRecord = band->record();
        RETURN_IF_FAILED(storageDef->put_TileWidth(bandRecord.tileWidth));
        RETURN_IF_FAILED(storageDef->put_TileHeight(bandRecord.tileHeight));
        RETURN_IF_FAILED(storageDef->put_PyramidResamplingMethod(band->getResampleType()));
        // The automatic level is reported as -1, the same value that withLevels takes as a request
        // for it.
        RETURN_IF_FAILED(storageDef->put_PyramidLevel(band->isAutoLevel() ? -1 : band->getMaxLevel()));
        RETURN_IF_FAILED(storageDef->put_CompressionType(band->getCompressionType()));
        if (band->hasCompressionQuality()) storageDef->put_CompressionQuality(band->getCompressionQuality());

        double cx = 0, cy = 0;
        if (bandPointers.empty()) bandRecord.extent.getCellSizeCenter(bandRecord.width, bandRecord.height, cx, cy);
        else getCellSize(cx, cy);
        // Written as a negated comparison so that NaN is caught as well as zero. One unusable side
        // resets both to 1.
        if (!(cx > 0) || !(cy > 0)) cx = cy = 1;
        ComPtr<IPnt> cell;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_Pnt, cell));
        RETURN_IF_FAILED(cell->PutCoords(cx, cy));
        RETURN_IF_FAILED(storageDef->put_CellSize(cell.get()));
        // A band whose block origin is NaN gets a definition without an origin.
        if (!std::isnan(bandRecord.blockOriginX) && !std::isnan(bandRecord.blockOriginY)) {
            ComPtr<IPoint> corner;
            RETURN_IF_FAILED(HxCreateInstance(CLSID_Point, corner));
            // The block origin is a pixel centre, but the definition takes the outer corner.
            // Origin (100, 200) with cells of 10 gives (95, 205).
            RETURN_IF_FAILED(corner->PutCoords(bandRecord.blockOriginX - cx / 2, bandRecord.blockOriginY + cy / 2));
            RETURN_IF_FAILED(storageDef->put_Origin(corner.get()));
        }
        RETURN_IF_FAILED(storageDef->put_Tiled(VARIANT_TRUE));
        *definition = storageDef.detach();
        return S_OK;
    });
}

}
