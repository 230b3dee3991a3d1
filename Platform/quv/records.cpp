#include "quv/quv.h"
#include <algorithm>
#include <cmath>
#include "quv/StoredBytes.h"

inline namespace tessarin {

namespace quv {

_QV_RasterAttrRecord* clntRasterAttr::handleCreate2() {
    auto* record = new _QV_RasterAttrRecord{};
    record->maxLevel = -1;
    return record;
}

void clntRasterAttr::handleFree(_QV_RasterAttrRecord* record, bool withObjects) {
    if (!record) return;
    if (withObjects) {
        delete record->colormap;
        delete record->pixelBlock;
    }
    delete[] record->bandList;
    delete[] record->bandArray;
    delete record;
}

bool clntRasterAttr::isOriginSet(const _QV_RasterAttrRecord* record) { return record->originSet; }

void clntRasterAttr::setImageSize(_QV_RasterAttrRecord* record, int32_t width, int32_t height, int32_t bands) {
    record->width = width;
    record->height = height;
    record->bandCount = bands;
}

void clntRasterAttr::setTileSize(_QV_RasterAttrRecord* record, int32_t width, int32_t height) {
    record->tileWidth = width;
    record->tileHeight = height;
}

void clntRasterAttr::setBlockOrigin(_QV_RasterAttrRecord* record, double x, double y) {
    record->blockOriginX = x;
    record->blockOriginY = y;
    record->originSet = true;
}

void clntRasterAttr::setExtent(_QV_RasterAttrRecord* record, const QvEnvelope& extent) { record->extent = extent; }

void QvRasterBand::clearObjects() {
    statistics = nullptr;
    colormap = nullptr;
}

void clntRasterBand::handleInit(QvRasterBand* band) { *band = {}; }
QvEnvelope clntRasterBand::getExtent(const QvRasterBand* band) { return band->extent; }
int32_t clntRasterBand::getPixelType(const QvRasterBand* band) { return int32_t(band->bandTypes >> 16); }
bool clntRasterBand::hasStats(const QvRasterBand* band) { return band->bandFlags & QV_BAND_STATISTICS; }

const wchar_t* clntRasterBand::getCompressionName(const QvRasterBand* band) {
    switch (band->bandTypes >> 10 & 0x3F) {
        case QV_COMPRESSION_LZ77: return L"LZ77";
        case QV_COMPRESSION_JPEG: return L"JPEG";
        case QV_COMPRESSION_JPEG2000: return L"JPEG2000";
        default: return L"Uncompressed";
    }
}

void clntRasterBand::setColormap(QvRasterBand* band, const RasterColormap* colormap, bool) {
    if (!colormap) return setColormap(band, 0, 0, 0, nullptr, false);
    if (band->colormap && band->colormap != colormap) *band->colormap = *colormap;
    band->bandFlags |= QV_BAND_COLORMAP;
    band->updateMask |= QV_CHANGED_COLORMAP;
}

void clntRasterBand::setColormap(QvRasterBand* band, int32_t type, int32_t dataType, int32_t entries, const void* data, bool) {
    band->updateMask |= QV_CHANGED_COLORMAP;
    if (!type || !entries || !data) {
        band->colormap = nullptr;
        band->bandFlags &= ~QV_BAND_COLORMAP;
        return;
    }
    if (band->colormap) {
        band->colormap->type = type;
        band->colormap->dataType = dataType;
        band->colormap->entries = entries;
        const auto* bytes = static_cast<const uint8_t*>(data);
        band->colormap->data.assign(bytes, bytes + size_t(entries) * type * (dataType ? 2 : 1));
    }
    band->bandFlags |= QV_BAND_COLORMAP;
}

void clntRasterBand::setUpdateMask(QvRasterBand* band) {
    band->updateMask |= QV_CHANGED_STATISTICS;
    if (band->statistics && band->statistics->binFunction != QV_BIN_NONE) band->bandFlags |= QV_BAND_STATISTICS;
}

void clntRasterBand::duplicateList(int32_t count, const QvRasterBand* bands, QvRasterBand**& list, QvRasterBand*& array, int32_t rasterId,
                                   ClientRecord*) {
    auto records = std::make_unique<QvRasterBand[]>(std::max(count, 0));
    auto pointers = std::make_unique<QvRasterBand*[]>(std::max(count, 0));
    for (int32_t i = 0; i < count; ++i) {
        records[i] = bands[i];
        records[i].clearObjects();
        records[i].rasterId = rasterId;
        pointers[i] = &records[i];
    }
    list = pointers.release();
    array = records.release();
}

int32_t RasterColormap::serialize(const uint8_t*& bytes, int32_t& length) {
    if (data.size() < size_t(entries) * type * (dataType ? 2 : 1)) return -1;
    ByteWriter writer(stored);
    writer.put(type);
    writer.put(dataType);
    writer.put(entries);
    writer.putBytes(data.data(), size_t(entries) * type * (dataType ? 2 : 1));
    bytes = stored.data();
    length = int32_t(stored.size());
    return 0;
}

void RasterColormap::deserialize(const uint8_t* bytes, int32_t length) {
    ByteReader reader(bytes, length);
    const auto newType = reader.get<int32_t>(), newDataType = reader.get<int32_t>(), newEntries = reader.get<int32_t>();
    const bool isKnown = (newType == 0 || newType == 3 || newType == 4) && (newDataType == 0 || newDataType == 1);
    if (!isKnown || newEntries < 0 || newEntries > 65536) throw damaged;
    std::vector<uint8_t> colours(size_t(newEntries) * newType * (newDataType + 1));
    reader.getBytes(colours.data(), colours.size());
    type = newType;
    dataType = newDataType;
    entries = newEntries;
    data = std::move(colours);
}

void QvStatistics::set(const QvStatistics& other) {
    if (this != &other) *this = other;
}

void QvStatistics::reset() { *this = {}; }

void QvStatistics::add(const QvStatistics& other) {
    if (other.pixelCount < 1) return;
    if (pixelCount < 1) {
        pixelCount = other.pixelCount;
        minimum = other.minimum;
        maximum = other.maximum;
        mean = other.mean;
        standardDeviation = other.standardDeviation;
        return;
    }
    const double count = double(pixelCount), otherCount = double(other.pixelCount), total = count + otherCount, shift = other.mean - mean;
    const double squares = standardDeviation * standardDeviation * count + other.standardDeviation * other.standardDeviation * otherCount
                         + shift * shift * count * otherCount / total;
    minimum = std::min(minimum, other.minimum);
    maximum = std::max(maximum, other.maximum);
    mean += shift * otherCount / total;
    standardDeviation = std::sqrt(squares / total);
    pixelCount += other.pixelCount;
}

void QvStatistics::addHistogram(const double* counts) {
    for (double& bin : histogram) bin += *counts++;
}

void QvStatistics::addIgnoreValue(double value) { ignoreValues.push_back(value); }

bool QvStatistics::histogramAlloc(int32_t bins) {
    try { histogram.assign(std::max(bins, 0), 0.0); }
    catch (const std::exception&) { return false; }
    binCount = bins;
    return true;
}

int32_t QvStatistics::serialize(const uint8_t*& bytes, int32_t& length) {
    ByteWriter writer(stored);
    writer.put(pixelCount);
    for (const double value : {minimum, maximum, mean, standardDeviation}) writer.put(value);
    writer.put(int32_t(binFunction));
    writer.put(binCount);
    for (const auto* values : {&ignoreValues, &binTable, &histogram}) {
        writer.put(int32_t(values->size()));
        writer.putBytes(values->data(), values->size() * sizeof(double));
    }
    bytes = stored.data();
    length = int32_t(stored.size());
    return 0;
}

void QvStatistics::deserialize(const uint8_t* bytes, int32_t length) {
    ByteReader reader(bytes, length);
    QvStatistics record;
    record.pixelCount = reader.get<int64_t>();
    for (double* value : {&record.minimum, &record.maximum, &record.mean, &record.standardDeviation}) *value = reader.get<double>();
    record.binFunction = QV_BIN_FUNCTION_TYPE(reader.get<int32_t>());
    record.binCount = reader.get<int32_t>();
    for (auto* values : {&record.ignoreValues, &record.binTable, &record.histogram}) {
        const auto count = reader.get<int32_t>();
        if (count < 0 || size_t(count) > reader.left() / sizeof(double)) throw damaged;
        values->resize(count);
        reader.getBytes(values->data(), count * sizeof(double));
    }
    *this = std::move(record);
}

}

}
