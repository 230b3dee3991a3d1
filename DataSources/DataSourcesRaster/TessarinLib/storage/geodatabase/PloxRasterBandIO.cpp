#include "storage/geodatabase/PloxRasterBandIO.h"
#include <algorithm>
#include <ctime>
#include "storage/geodatabase/PloxRasterAttr.h"
#include "storage/geodatabase/PloxRasterKeyProperties.h"
#include "storage/geodatabase/PloxRasterXform.h"
#include "storage/geodatabase/tableRows.h"

inline namespace tessarin {

using namespace rasterRows;

namespace {

enum ObjectKind : int32_t { StatisticsKind = 2, ColormapKind = 3, TransformKind = 4, QualityKind = 6, KeyPropertiesKind = 9 };

struct StoredKind { ObjectKind kind; uint32_t flag; };  // without this flag, a stored object is treated as removed; 0: no flag
constexpr StoredKind storedKinds[] = {{StatisticsKind, QV_BAND_STATISTICS}, {ColormapKind, QV_BAND_COLORMAP},
                                      {TransformKind, QV_BAND_TRANSFORM}, {QualityKind, 0}, {KeyPropertiesKind, QV_BAND_KEY_PROPERTIES}};

int32_t now() { return int32_t(std::time(nullptr)); }

ComPtr<IMemoryBlobStream> newBlob() {
    ComPtr<IMemoryBlobStream> blob;
    check(HxCreateInstance(CLSID_MemoryBlobStream, blob));
    return blob;
}

// Replaces the band's object of that kind.
void setSerializedObject(ITable* table, int32_t bandId, ObjectKind kind, const void* data, int32_t length) {
    check(table->DeleteSearchedRows(rowsWhere(L"rasterband_id = %ld AND type = %ld", bandId, int32_t(kind)).get()));
    if (!data) return;
    const auto blob = newBlob();
    check(blob->ImportMemory(data, length));
    Inserter rows(table);
    rows.put(1, bandId);
    rows.put(2, int32_t(kind));
    rows.put(3, Variant(blob));
    rows.insert();
}

}

PloxRasterBandIO::PloxRasterBandIO() { clntRasterBand::handleInit(&band); }
PloxRasterBandIO::~PloxRasterBandIO() = default;

void PloxRasterBandIO::setContent(const QvRasterBand& other) {
    const int32_t word = band.engineWord;
    band = other;
    band.engineWord = word;
    band.clearObjects();
}

HRESULT PloxRasterBandIO::Initialize(const QvRasterBand* other) {
    if (!other) return E_FAIL;
    band = *other;
    band.clearObjects();
    return S_OK;
}

HRESULT PloxRasterBandIO::Initialize(IRow* row, ITable* auxiliaryTable) {
    if (!row || !auxiliaryTable) return E_INVALIDARG;
    return statusOf([&] {
        const auto number = [&](int32_t position) { return numberOf<int32_t>(row, position); };
        band.bandId = number(0);
        band.sequenceNumber = number(1);
        band.rasterId = number(2);
        if (const Variant text = valueOf(row, 3); text.vt != VT_NULL) name = text.Text();
        band.bandFlags = uint32_t(number(4));
        band.width = number(5);
        band.height = number(6);
        band.bandTypes = uint32_t(number(7));
        band.tileWidth = number(8);
        band.tileHeight = number(9);
        double* const coordinates[] = {&band.blockOriginX, &band.blockOriginY, &band.extent.minX, &band.extent.minY, &band.extent.maxX,
                                       &band.extent.maxY};
        for (int32_t i = 0; i < 6; ++i) *coordinates[i] = numberOf<double>(row, 10 + i);
        band.creationTime = number(16);
        band.modificationTime = number(17);
        srid = number(18);
        const auto isSide = [](int32_t side) { return side >= 1 && side <= 4096; };
        if (!isSide(band.tileWidth) || !isSide(band.tileHeight) || band.width < 0 || band.height < 0) throw ComError(E_FAIL);
        forRows(auxiliaryTable, rowsWhere(L"rasterband_id = %ld", band.bandId).get(), [&](IRow* object) { processAuxRow(object); });
    });
}

// Returns the failure for a damaged object, which the band then lacks; the caller continues with the next row.
HRESULT PloxRasterBandIO::processAuxRow(IRow* row) {
    const int32_t kind = numberOf<int32_t>(row, 2);
    const auto* entry = std::find_if(std::begin(storedKinds), std::end(storedKinds),
                                     [&](const StoredKind& stored) { return stored.kind == kind; });
    if (entry == std::end(storedKinds) || (entry->flag && !(band.bandFlags & entry->flag))) return S_OK;
    const auto blob = query<IMemoryBlobStream>(valueOf(row, 3).Object());
    void* data = nullptr;
    int32_t length = 0;
    if (!blob || FAILED(blob->GetMemory(&data, &length)) || !data) return E_FAIL;
    const auto* bytes = static_cast<const uint8_t*>(data);
    return statusOf([&] {
        ComPtr<IPersistStream> object;
        switch (kind) {
            case StatisticsKind: {
                QvStatistics storedStatistics;
                storedStatistics.deserialize(bytes, length);
                *allocStats() = storedStatistics;
                break;
            }
            case ColormapKind: {
                RasterColormap storedColormap;
                storedColormap.deserialize(bytes, length);
                *allocColormap() = storedColormap;
                break;
            }
            case TransformKind:
                check(PloxRasterXform().deserialize(&object, bytes, uint32_t(length)));
                transform = query<IGeodataXform>(object);
                break;
            case QualityKind:
                if (length < 4) throw ComError(E_FAIL);
                quality = int32_t(bytes[0] | bytes[1] << 8 | bytes[2] << 16 | uint32_t(bytes[3]) << 24);
                break;
            case KeyPropertiesKind:
                check(PloxRasterKeyProperties().deserialize(&object, bytes, uint32_t(length)));
                keyProperties = query<IPropertySet>(object);
                break;
        }
    });
}

HRESULT PloxRasterBandIO::putRecord(IRowBuffer* row) const {
    int32_t position = 1;
    const auto put = [&](const Variant& value) { check(row->put_Value(position++, value)); };
    return statusOf([&] {
        put(band.sequenceNumber);
        put(band.rasterId);
        if (name.IsEmpty()) {
            Variant null;
            null.vt = VT_NULL;
            put(null);
        }
        else put(Variant(static_cast<const wchar_t*>(name)));
        for (const int32_t value : {int32_t(band.bandFlags), band.width, band.height, int32_t(band.bandTypes), band.tileWidth,
                                    band.tileHeight}) put(value);
        for (const double value : {band.blockOriginX, band.blockOriginY, band.extent.minX, band.extent.minY, band.extent.maxX,
                                   band.extent.maxY}) put(value);
    });
}

HRESULT PloxRasterBandIO::create(ITable* bandTable, ITable* auxiliaryTable) {
    if (!bandTable) return E_FAIL;
    RETURN_IF_FAILED(statusOf([&] {
        Inserter rows(bandTable);
        check(putRecord(rows.row()));
        band.creationTime = band.modificationTime = now();
        rows.put(16, band.creationTime);
        rows.put(17, band.modificationTime);
        rows.put(18, srid);
        band.bandId = int32_t(rows.insert());
    }));
    return updateAux(auxiliaryTable);
}

HRESULT PloxRasterBandIO::alter(ITable* bandTable, ITable* auxiliaryTable) {
    if (!bandTable) return E_FAIL;
    RETURN_IF_FAILED(statusOf([&] {
        ComPtr<IRow> row;
        check(bandTable->GetRow(band.bandId, &row));
        check(putRecord(row.get()));
        band.modificationTime = now();
        check(row->put_Value(17, Variant(band.modificationTime)));
        check(row->put_Value(18, Variant(srid)));
        check(row->Store());
    }));
    return updateAux(auxiliaryTable);
}

HRESULT PloxRasterBandIO::updateAux(ITable* table) {
    if (!table) return E_INVALIDARG;
    return statusOf([&] {
        const auto hasChanged = [&](QV_BAND_CHANGE change, QV_BAND_FLAG flag) { return band.updateMask & change && band.bandFlags & flag; };
        const auto store = [&](ObjectKind kind, auto& object) {
            const uint8_t* bytes = nullptr;
            int32_t length = 0;
            if (object.serialize(bytes, length) != 0) throw ComError(E_FAIL);
            setSerializedObject(table, band.bandId, kind, bytes, length);
        };
        const auto storeObject = [&](ObjectKind kind, const StoredObject& object) {
            if (!object.serializable()) return;
            const auto blob = newBlob();
            void* data = nullptr;
            int32_t length = 0;
            check(object.serialize(blob.get(), &data, &length));
            setSerializedObject(table, band.bandId, kind, data, length);
        };
        if (hasChanged(QV_CHANGED_COLORMAP, QV_BAND_COLORMAP) && band.colormap) store(ColormapKind, *band.colormap);
        if (hasChanged(QV_CHANGED_STATISTICS, QV_BAND_STATISTICS) && band.statistics) {
            QvStatistics* newStatistics = band.statistics;
            int32_t count = 0;
            if (band.statistics->histogram.empty() && owner) owner->calculateStats(band, newStatistics, count, getStatsLevel());
            store(StatisticsKind, *newStatistics);
        }
        if (hasChanged(QV_CHANGED_TRANSFORM, QV_BAND_TRANSFORM)) storeObject(TransformKind, PloxRasterXform(transform.get()));
        if (hasChanged(QV_CHANGED_KEY_PROPERTIES, QV_BAND_KEY_PROPERTIES) && keyProperties)
            storeObject(KeyPropertiesKind, PloxRasterKeyProperties(keyProperties.get()));
        const uint32_t compression = band.bandTypes >> 10 & 0x3F;
        if (quality >= 0 && (compression == QV_COMPRESSION_JPEG || compression == QV_COMPRESSION_JPEG2000)) {
            const uint8_t bytes[4] = {uint8_t(quality), uint8_t(quality >> 8), uint8_t(quality >> 16), uint8_t(quality >> 24)};
            setSerializedObject(table, band.bandId, QualityKind, bytes, 4);
        }
    });
}

int32_t PloxRasterBandIO::getStatsLevel() const {
    if (band.statistics->binFunction != QV_BIN_AUTO || band.statistics->binCount >= 0) return 0;
    return int32_t(std::min(-int64_t(band.statistics->binCount), int64_t(getMaxLevel())));
}

void PloxRasterBandIO::copyBlk(ITable* from, ITable* to, int32_t fromBand, int32_t toBand) {
    if (!from || !to) throw ComError(E_INVALIDARG);
    Inserter rows(to);
    rows.put(1, toBand);
    forRows(from, tilesOf(fromBand).get(), [&](IRow* tile) {
        const int32_t level = numberOf<int32_t>(tile, 2), row = numberOf<int32_t>(tile, 3), column = numberOf<int32_t>(tile, 4);
        rows.put(2, level);
        rows.put(3, row);
        rows.put(4, column);
        rows.put(5, valueOf(tile, 5));
        rows.put(6, Variant(static_cast<const wchar_t*>(PloxRasterTile::generateKey(toBand, level, row, column))));
        rows.insert();
    });
}

void PloxRasterBandIO::copyAux(ITable* from, ITable* to, int32_t fromBand) {
    if (!from || !to) throw ComError(E_INVALIDARG);
    Inserter rows(to);
    forRows(from, rowsWhere(L"rasterband_id = %ld", fromBand).get(), [&](IRow* object) {
        rows.put(1, band.bandId);
        rows.put(2, valueOf(object, 2));
        rows.put(3, valueOf(object, 3));
        rows.insert();
    });
}

}
