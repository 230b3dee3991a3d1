#pragma once
#include "frame/api.h"
#include "storage/geodatabase/engine.h"

inline namespace tessarin {

class PloxRasterAttr;

// One band of a stored raster: the engine's record of it, and the contents of its rows in the tables of bands and of auxiliary objects.
// Setters change the record in memory and mark the changes; `create` and `alter` store it. Not thread-safe. Failures are thrown as
// ComError, except by functions that return an HRESULT.
class TESSARIN_API PloxRasterBandIO {
public:
    PloxRasterBandIO();
    virtual ~PloxRasterBandIO();
    PloxRasterBandIO(const PloxRasterBandIO&) = delete;
    PloxRasterBandIO& operator=(const PloxRasterBandIO&) = delete;

    void setContent(const QvRasterBand& band);  // all except the engine's internal word, statistics and colormap
    HRESULT Initialize(const QvRasterBand* band);  // a copy without statistics and colormap; E_FAIL for null
    // Loads the band from its rows. Auxiliary objects stay unset if they are damaged or excluded by the band's flags. Fails for unreadable
    // rows and invalid sizes.
    HRESULT Initialize(IRow* bandRow, ITable* auxiliaryTable);
    HRESULT create(ITable* bandTable, ITable* auxiliaryTable);  // new rows; gives the band its id
    HRESULT alter(ITable* bandTable, ITable* auxiliaryTable);  // rewrites the band's row and the objects that changed
    void copyBlk(ITable* from, ITable* to, int32_t fromBand, int32_t toBand);  // all tiles of a band
    void copyAux(ITable* from, ITable* to, int32_t fromBand);  // all auxiliary objects of fromBand, to this band

    QvRasterBand& record() { return band; }
    const QvRasterBand& record() const { return band; }
    int32_t getBandId() const { return band.bandId; }
    int32_t getSequenceNumber() const { return band.sequenceNumber; }

    const String& getBandName() const { return name; }
    void setBandName(const wchar_t* text) { name = text ? text : L""; }
    int32_t getSRID() const { return srid; }
    void setSRID(int32_t id) { srid = id; }
    bool hasCompressionQuality() const { return quality >= 0; }
    void setCompressionQuality(int32_t value) { quality = value; }  // on the engine's scale; -1: none is stored
    int32_t getEngineQuality() const { return quality; }
    int32_t getCompressionQuality() const;  // on the scale of the product family, 0 to 100

    bool skipLevel1() const { return band.bandFlags & QV_BAND_SKIPS_LEVEL1; }
    bool isAutoLevel() const { return band.bandFlags & QV_BAND_AUTO_LEVELS; }
    bool hasColormap() const { return band.bandFlags & QV_BAND_COLORMAP; }
    int32_t getMaxLevel() const { return band.maximumLevel(); }
    bool hasXform() const { return bool(transform); }
    bool hasKeyProps() const { return bool(keyProperties); }
    bool hasStats() const { return clntRasterBand::hasStats(&band); }
    const QvStatistics* getStatsAndHistogram() const { return band.statistics; }  // null: none
    const RasterColormap* getColormap() const { return band.colormap; }
    int32_t getPixelType() const { return clntRasterBand::getPixelType(&band); }  // engine code
    void getPixelType(rstPixelType& type) const { type = RasterPixelType(getPixelType()); }
    void getBandSize(int32_t& width, int32_t& height) const;
    void getTileSize(int32_t& width, int32_t& height) const;
    void getBlockOrigin(double& x, double& y) const;
    void getExtent(QvEnvelope& extent) const { extent = clntRasterBand::getExtent(&band); }  // between the centres of the outer cells
    QV_INTERPOLATION_TYPE getInterpolation() const { return QV_INTERPOLATION_TYPE(band.bandFlags & QV_BAND_INTERPOLATION); }
    rstResamplingTypes getResampleType() const { return rstResampleType(getInterpolation()); }
    void getCompressionType(QV_COMPRESSION_TYPE& type) const { type = QV_COMPRESSION_TYPE(band.bandTypes >> 10 & 0x3F); }
    norvRasterCompressionType getCompressionType() const;
    String getCompressionName() const { return clntRasterBand::getCompressionName(&band); }
    void getXform(IGeodataXform** out) const;  // adds a reference; null if there is no transform
    void getKeyProps(IPropertySet** out) const;

    void setXform(IGeodataXform* xform);  // null removes it
    void setKeyProps(IPropertySet* properties);  // null removes them
    void setColormap(const RasterColormap* colormap);  // null removes it
    void setRasterAttr(PloxRasterAttr* attribute) { owner = attribute; }  // used to compute requested statistics that are missing

    void setStats(const QvStatistics* statistics);  // null: unchanged
    void setStats(IRasterStatistics* statistics);  // without a histogram
    void resetStats() { allocStats()->reset(); }
    void setStatsMin(double value);
    void setStatsMax(double value);
    void setStatsMean(double value);
    void setStatsStddev(double value);
    void setStatsUpdate(bool changed);
    void setStatsHistogram(QV_BIN_FUNCTION_TYPE type, int32_t count, const double* binTable, const double* histogram);
    // Defines the histogram of the band, which is computed when the band is written. E_FAIL for counts and tables that do not fit the type.
    void setBinFunction(QV_BIN_FUNCTION_TYPE type, int32_t count, const double* binTable);
    void addIgnoreValue(double value) { allocStats()->addIgnoreValue(value); }
    QvStatistics* allocStats();  // the band's statistics, attached to the record if there were none
    RasterColormap* allocColormap();

    static norvRasterCompressionType rstCompressionType(QV_COMPRESSION_TYPE type);
    static rstResamplingTypes rstResampleType(QV_INTERPOLATION_TYPE type);
    static QV_INTERPOLATION_TYPE qvResampleType(rstResamplingTypes type);
    // Converts the engine's quality to the scale of the product family. Returns the converted value, and also stores it in `quality`.
    static int32_t rstCompressionQuality(QV_COMPRESSION_TYPE type, int32_t& quality);
    static rstPixelType RasterPixelType(int32_t engineType);

private:
    HRESULT putRecord(IRowBuffer* row) const;
    HRESULT processAuxRow(IRow* row);
    HRESULT updateAux(ITable* auxiliaryTable);
    int32_t getStatsLevel() const;

    QvRasterBand band;
    String name;
    int32_t srid = 0, quality = -1;
    ComPtr<IGeodataXform> transform;
    ComPtr<IPropertySet> keyProperties;
    QvStatistics statistics;
    RasterColormap colormap;
    PloxRasterAttr* owner = nullptr;
};

}
