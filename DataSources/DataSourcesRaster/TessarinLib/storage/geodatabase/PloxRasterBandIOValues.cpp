// Properties of a band that need no access to its tables.
#include "storage/geodatabase/PloxRasterBandIO.h"

inline namespace tessarin {

void PloxRasterBandIO::getBandSize(int32_t& width, int32_t& height) const {
    width = band.width;
    height = band.height;
}

void PloxRasterBandIO::getTileSize(int32_t& width, int32_t& height) const {
    width = band.tileWidth;
    height = band.tileHeight;
}

void PloxRasterBandIO::getBlockOrigin(double& x, double& y) const {
    x = band.blockOriginX;
    y = band.blockOriginY;
}

norvRasterCompressionType PloxRasterBandIO::getCompressionType() const {
    QV_COMPRESSION_TYPE type;
    getCompressionType(type);
    return rstCompressionType(type);
}

int32_t PloxRasterBandIO::getCompressionQuality() const {
    QV_COMPRESSION_TYPE type;
    getCompressionType(type);
    int32_t converted = quality;
    return rstCompressionQuality(type, converted);
}

void PloxRasterBandIO::getXform(IGeodataXform** out) const {
    if (!out) throw ComError(E_POINTER);
    transform.copyTo(out);
}

void PloxRasterBandIO::getKeyProps(IPropertySet** out) const {
    if (!out) throw ComError(E_POINTER);
    keyProperties.copyTo(out);
}

void PloxRasterBandIO::setXform(IGeodataXform* xform) {
    transform = xform;
    band.bandFlags = xform ? band.bandFlags | QV_BAND_TRANSFORM : band.bandFlags & ~QV_BAND_TRANSFORM;
    band.updateMask |= QV_CHANGED_TRANSFORM;
}

void PloxRasterBandIO::setKeyProps(IPropertySet* properties) {
    keyProperties = properties;
    band.bandFlags = properties ? band.bandFlags | QV_BAND_KEY_PROPERTIES : band.bandFlags & ~QV_BAND_KEY_PROPERTIES;
    band.updateMask |= QV_CHANGED_KEY_PROPERTIES;
}

void PloxRasterBandIO::setColormap(const RasterColormap* newColormap) {
    if (!newColormap) return clntRasterBand::setColormap(&band, 0, 0, 0, nullptr, false);
    allocColormap();
    clntRasterBand::setColormap(&band, newColormap, false);
}

void PloxRasterBandIO::setStats(const QvStatistics* newStatistics) {
    if (newStatistics) allocStats()->set(*newStatistics);
}

void PloxRasterBandIO::setStats(IRasterStatistics* source) {
    if (!source) return;
    double values[4]{};
    source->get_Minimum(&values[0]);
    source->get_Maximum(&values[1]);
    source->get_Mean(&values[2]);
    source->get_StandardDeviation(&values[3]);
    QvStatistics& bandStatistics = *allocStats();
    bandStatistics.reset();
    bandStatistics.minimum = values[0];
    bandStatistics.maximum = values[1];
    bandStatistics.mean = values[2];
    bandStatistics.standardDeviation = values[3];
    bandStatistics.binFunction = QV_BIN_EQUAL;
    bandStatistics.binCount = 1;
    bandStatistics.histogram = {-1.0};
    clntRasterBand::setUpdateMask(&band);
}

void PloxRasterBandIO::setStatsMin(double value) {
    allocStats()->minimum = value;
    clntRasterBand::setUpdateMask(&band);
}

void PloxRasterBandIO::setStatsMax(double value) {
    allocStats()->maximum = value;
    clntRasterBand::setUpdateMask(&band);
}

void PloxRasterBandIO::setStatsMean(double value) {
    allocStats()->mean = value;
    clntRasterBand::setUpdateMask(&band);
}

void PloxRasterBandIO::setStatsStddev(double value) {
    allocStats()->standardDeviation = value;
    clntRasterBand::setUpdateMask(&band);
}

void PloxRasterBandIO::setStatsUpdate(bool changed) {
    band.updateMask = changed ? band.updateMask | QV_CHANGED_STATISTICS : band.updateMask & ~QV_CHANGED_STATISTICS;
}

void PloxRasterBandIO::setStatsHistogram(QV_BIN_FUNCTION_TYPE type, int32_t count, const double* binTable, const double* histogram) {
    QvStatistics& bandStatistics = *allocStats();
    bandStatistics.binFunction = type;
    bandStatistics.binCount = count;
    if (type == QV_BIN_TABLE && count >= 2 && binTable) bandStatistics.binTable.assign(binTable, binTable + count);
    if (histogram && count > 0) bandStatistics.histogram.assign(histogram, histogram + count);
    clntRasterBand::setUpdateMask(&band);
}

void PloxRasterBandIO::setBinFunction(QV_BIN_FUNCTION_TYPE type, int32_t count, const double* binTable) {
    if (type != QV_BIN_NONE) {
        const bool needsTable = type == QV_BIN_TABLE;
        const bool countFits = type == QV_BIN_AUTO ? count <= 0 : type == QV_BIN_UNIQUE ? count == 0 : count >= 2;
        if (!countFits || needsTable != bool(binTable)) throw ComError(E_FAIL);
    }
    band.statistics = nullptr;
    band.updateMask |= QV_CHANGED_STATISTICS;
    band.bandFlags &= ~QV_BAND_STATISTICS;
    if (type == QV_BIN_NONE) return;
    QvStatistics& bandStatistics = *allocStats();
    bandStatistics.reset();
    bandStatistics.binFunction = type;
    bandStatistics.binCount = count;
    if (binTable) bandStatistics.binTable.assign(binTable, binTable + count);
    band.bandFlags |= QV_BAND_STATISTICS;
}

QvStatistics* PloxRasterBandIO::allocStats() {
    if (!band.statistics) band.statistics = &statistics;
    return band.statistics;
}

RasterColormap* PloxRasterBandIO::allocColormap() {
    if (!band.colormap) band.colormap = &colormap;
    return band.colormap;
}

norvRasterCompressionType PloxRasterBandIO::rstCompressionType(QV_COMPRESSION_TYPE type) {
    switch (int32_t(type) & 0xFFFF) {
        case QV_COMPRESSION_LZ77: return norvCompressionLZ77;
        case QV_COMPRESSION_JPEG: return norvCompressionJPEG;
        case QV_COMPRESSION_JPEG2000: return norvCompressionJPEG2000;
        default: return norvCompressionNone;
    }
}

rstResamplingTypes PloxRasterBandIO::rstResampleType(QV_INTERPOLATION_TYPE type) {
    return type == QV_INTERPOLATION_BILINEAR ? rstResampleBilinear : type == QV_INTERPOLATION_CUBIC ? rstResampleCubic : rstResampleNearest;
}

QV_INTERPOLATION_TYPE PloxRasterBandIO::qvResampleType(rstResamplingTypes type) {
    return type >= rstResampleNearest && type <= rstResampleCubic ? QV_INTERPOLATION_TYPE(type + 1) : QV_INTERPOLATION_NONE;
}

int32_t PloxRasterBandIO::rstCompressionQuality(QV_COMPRESSION_TYPE type, int32_t& quality) {
    if (type == QV_COMPRESSION_JPEG2000) quality = quality == 0 ? 100 : int32_t(quality / 2.55 + 0.5);
    return quality;
}

rstPixelType PloxRasterBandIO::RasterPixelType(int32_t engineType) {
    switch (engineType) {
        case 8: return rstPixelU1;
        case 32: return rstPixelU4;
        case 65: return rstPixelS8;
        case 128: return rstPixelU16;
        case 129: return rstPixelS16;
        case 256: return rstPixelU32;
        case 257: return rstPixelS32;
        case 258: return rstPixelF32;
        case 512: return rstPixelF64;
        default: return rstPixelU8;
    }
}

}
