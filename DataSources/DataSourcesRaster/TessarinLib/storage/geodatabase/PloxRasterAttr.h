#pragma once
#include <functional>
#include <memory>
#include <vector>
#include "frame/api.h"
#include "storage/geodatabase/PloxPyramidIO.h"
#include "storage/geodatabase/PloxRasterBandIO.h"
#include "storage/geodatabase/PloxRasterTile.h"
#include "storage/geodatabase/PloxRasterTileQuery.h"

inline namespace tessarin {

class BandStatistics;
class TileWriters;

// One raster of a raster column N, stored in four tables of a geodatabase: "fras_ras_N" contains the rasters, "fras_bnd_N" their bands,
// "fras_blk_N" the tiles, "fras_aux_N" colormaps, statistics, transforms and key properties.
//
// Call SetWorkspace and Initialize, then read and write. To write, describe the raster in the engine's record (conversion operator) and
// call writeRaster. Every writing operation is atomic; after a failure this object shows the stored state again. While a raster is written,
// other processes cannot write to the geodatabase: they wait 5 seconds, then get TABLE_E_LOCKED. Readers see the last committed state.
//
// Not thread-safe, except for the functions from fetchTile to deleteTile: any number of threads may call these concurrently, each with a
// RasterTile of its own. During `change`, only the thread that called it, threads of runWorkers and threads with a RasterChangeHelper may
// write; others wait, and can fail. Functions without an HRESULT throw a ComError if they fail.
class TESSARIN_API PloxRasterAttr {
public:
    PloxRasterAttr();
    virtual ~PloxRasterAttr();
    virtual void startWriterThread();  // does nothing unless setThreadedWriting was called
    virtual void stopWriterThread();  // returns when every queued tile is stored; throws errors of the threads
    PloxRasterAttr(const PloxRasterAttr&) = delete;
    PloxRasterAttr& operator=(const PloxRasterAttr&) = delete;

    static constexpr int32_t highestLevel = 24;  // higher ones are not needed: keys cannot hold 2^24 tiles per side

    static String GetRasName(const wchar_t* name);
    static String GetBndName(const wchar_t* name);
    static String GetBlkName(const wchar_t* name);
    static String GetAuxName(const wchar_t* name);

    HRESULT SetWorkspace(IWorkspace* workspace);
    HRESULT Initialize(const wchar_t* name, const wchar_t* column, int32_t rasterId, bool isNew);  // unless isNew, also loads the bands
    HRESULT Initialize(PloxRasterAttr& other);  // copies the bands and the pixel block of `other`; E_FAIL if it has no bands
    void setTableName(const wchar_t* name) { tableName = name; }
    void setColumnName(const wchar_t* name) { columnName = name; }
    void setRasterID(int32_t id) { rasterId = id; }
    void setQuality(int32_t value) { quality = value; }
    const String& getTableName() const { return tableName; }
    const String& getColumnName() const { return columnName; }
    int32_t getRasterID() const { return rasterId; }
    int32_t getQuality() const { return quality; }
    int32_t getNumBands() const { return bandCount; }
    int32_t getProcessorCount() const { return processorCount; }
    void getBlkTable(ITable** table) const { blockTable.copyTo(table); }

    // Bands, by sequence number
    PloxRasterBandIO* const* getRasterBandList() const { return bandPointers.empty() ? nullptr : bandPointers.data(); }
    PloxRasterBandIO* getRasterBand(int32_t index) const;  // null for an invalid index
    QvRasterBand* getQvBandArray(bool refresh);  // the bands' records, without statistics and colormaps; null without bands
    void addBand(const QvRasterBand* band);  // null: reads the band from the current band row
    void allocAndSetBandArray();  // after addBand
    void deleteBands();  // from memory
    void alter(PloxRasterBandIO* band);  // rewrites the band's rows

    // Properties of the first band; E_FAIL without bands.
    void getImageSize(int32_t& width, int32_t& height, int32_t& bands) const;
    void getTileSize(int32_t& width, int32_t& height) const;
    void getExtent(QvEnvelope& extent) const;  // between the centres of the outer cells
    void getCellSize(double& cellWidth, double& cellHeight) const;  // always above 0, also for a single column or row
    void getCompressionType(QV_COMPRESSION_TYPE& type) const;
    void getPixelType(rstPixelType& type) const;
    void getPyramidInfo(int32_t& levels, bool& skipsFirst, QV_INTERPOLATION_TYPE& interpolation) const;
    HRESULT CreateStorageDef(IRasterStorageDef** definition);

    // The grid of a pyramid level. Each of its cells covers 2^level by 2^level cells of the raster and is aligned with the tile grid, which
    // does not move if the raster grows to the left or upwards. The first cell may therefore begin outside the raster. The offsets are the
    // position of the first cell in its tile, in cells of the level (getImageSize) or in map units (getExtent). E_INVALIDARG for a level
    // below 0.
    void getImageSize(int32_t& width, int32_t& height, int32_t& columnOffset, int32_t& rowOffset, int32_t& bands, int32_t level) const;
    void getExtent(QvEnvelope& extent, double& xOffset, double& yOffset, int32_t level, double* cellWidth, double* cellHeight) const;

    // The raster to be written
    operator _QV_RasterAttrRecord*() const { return record; }
    void releaseRasterAttribute() { record = nullptr; }  // the caller has taken ownership of the record
    QvPixelBlock* GetPixelBlock() const { return record ? record->pixelBlock : nullptr; }
    bool isEmpty() const;  // the record refers to no pixels
    // The dataset from which band statistics are copied. Set it only if its bands are written completely and in order.
    void setSourceDataset(IRasterDataset* dataset);
    void getSourceDataset(IRasterDataset** dataset) const;
    bool hasSourceDataset() const { return bool(sourceDataset); }
    HRESULT setKeyProps(IPropertySet* properties);  // of the raster, stored with its first band
    HRESULT getKeyProps(IPropertySet** properties) const;
    // The NoData value of each band; empty: none. When levels are built, pixels with this value are treated as missing, like masked ones.
    void setNoData(std::vector<Variant> values) { noData = std::move(values); }
    void setThreadedWriting(bool on) { threadedWriting = on; }  // tiles passed to insertTile are encoded and stored by other threads
    void setThreadedEncoding(bool on) { threadedEncoding = on; }  // on by default

    bool rasterExists() const;
    void createRaster();  // adds the raster's row; if the table assigns IDs, the raster gets a new ID
    void rasterDropBands(bool dropTiles);
    void rename(const wchar_t* name);  // of all four tables
    void copyRaster(PloxRasterAttr& source);  // after createRaster, also from another workspace; Initialize then loads the bands
    // Writes a new raster or, if the record's update indicator is set, pixels for a region of the stored one, which grows as needed. Builds
    // the levels.
    void writeRaster();
    // levels: in, the number of levels, or -1 for as many as are useful; out, the number of levels. Existing levels up to this number are
    // kept if they have the same interpolation and level 1 was not skipped.
    void buildPyramid(int32_t& levels, QV_INTERPOLATION_TYPE interpolation, int32_t quality);
    void rebuildLevels(int32_t band);  // after its NoData value has changed
    void buildPartialPyramid(const QvEnvelope& region);  // after insertTile changed pixels; region: between the centres of its outer cells
    void setAndUpdateColormap(const RasterColormap* colormap);  // of the first band; null removes it
    void setAndUpdateXform(IGeodataXform* transform);  // of the first band; null removes it
    void setAndUpdateKeyProperties(IPropertySet* properties);  // of the first band; null removes them
    int32_t getSRID() const;
    void setSpatialReference(ISpatialReference* reference);  // registers it in the workspace; null is ignored
    void getSpatialReference(ISpatialReference** reference);
    // Runs several of these operations, and tiles stored between them, as one transaction.
    void change(const std::function<void()>& work);

    // Rows and columns of tiles are the stored numbers, ranges are inclusive.
    int32_t fetchTile(const RasterBand& band, const IntEnvelope& tiles, int32_t level) const;  // 0 if the range has a tile, otherwise -4
    // Decodes the first stored tile of the range into data.pixels, which has room for pixelAndMaskBytes. data.length: 0 if there is none.
    void fetchTile(int32_t bandId, RasterTile& codec, const IntEnvelope& tiles, int32_t level, RasterTileData& data) const;
    void fetchTile(const RasterBand& band, RasterTile& codec, const IntEnvelope& tiles, int32_t level, RasterTileData& data) const;
    // 2 x 2 tiles: entry = (column - first column) + 2 * (row - first row).
    void fetchTileArray(const RasterBand& band, RasterTile& codec, const IntEnvelope& tiles, int32_t level, RasterTileData array[4]) const;

    // Stores a decoded tile and replaces an existing one. Empty tiles are not stored, nor is a level that the band skips. bandId: below 1:
    // that of `band`. E_INVALIDARG for rows and columns that a key cannot hold.
    void insertTile(RasterTile& codec, const RasterTileData& data, const RasterBand& band, int32_t row, int32_t column,
                    int32_t level, int32_t bandId);
    void insertTileRegular(RasterTile& codec, const RasterTileData& data, const RasterBand& band, int32_t row, int32_t column,
                           int32_t level, int32_t bandId);
    void insertTileThreaded(RasterTile& codec, const RasterTileData& data, const RasterBand& band, int32_t row, int32_t column,
                            int32_t level, int32_t bandId);
    void insertTileRaw(const RasterBand& band, const QvRasterTile& tile);  // already encoded
    void tileInsertRun(const QvRasterTile& tile);  // like insertTileRaw, but also stores empty tiles and skipped levels
    void deleteTile(const QvRasterTile& tile);  // at level 0, whatever the tile's level

    // Starts an iteration over the tiles that the constraint selects.
    void queryRasterTile(const PloxRasterConstraint* constraint);
    const PloxRasterTile* nextRasterTile();  // decoded; null at the end. Valid until the next call
    // Returns the next encoded tile of the table, with the index of its band as bandId. count: 1, or 0 at the end.
    HRESULT CallbackQuvRawImpl(const QvRasterTile** tile, int32_t* count);
    // Invalidates pixels of an edge tile that are outside the raster. Tile numbers are relative to the tile grid.
    void clipTile(int32_t row, int32_t column, const RasterTile& codec, RasterBitmap& mask, RasterTileData& data) const;

    void maskNoData(const RasterBand& band, const RasterTile& codec, RasterTileData& data) const;  // for tiles of level 0

    // Statistics and histogram of the tiles of a level. `count` is 3 for interleaved bands, otherwise 1. Valid until the next call.
    void calculateStats(const QvRasterBand& band, QvStatistics*& statistics, int32_t& count, int32_t level);

    // A small raster inside a stream, with the record's pixel block
    HRESULT SaveInlineRaster(IStream* stream, int32_t rasterId);
    HRESULT LoadInlineRaster(IStream* stream, bool engineWorkspace);

    // Steps of writeRaster, to be called separately
    void createBands(bool isInline, int32_t rasterId);
    void alterBands(const QvEnvelope& regionCorner);
    void checkMosaicPrerequisites(const QvEnvelope& region) const;
    const QvRasterBand* getPreviousBands() const { return previousBands.data(); }

private:
    PloxRasterBandIO& firstBand() const;
    HRESULT openTables(const wchar_t* name);
    HRESULT loadBands();
    void registerReference(ISpatialReference* reference);
    void writeRasterInsert();
    void writeRasterUpdate();
    void storePixels(bool isUpdate);
    void releaseInsertCursor();
    QvRasterBand bandTemplate(int32_t rasterId);
    int32_t bandsToBuild() const;  // interleaved bands are one
    PloxPyramidIO& getPyramidIO();
    // Returns how many levels stay valid if `oldBand` becomes `newBand`, except for changed pixels.
    static int32_t countReusableLevels(const QvRasterBand& oldBand, const QvRasterBand& newBand);
    void deleteLevels(const QvRasterBand& band, int32_t first, int32_t last, const IntEnvelope& tiles);  // tiles of level 0
    // Builds levels up to `validLevels` only above the changed tiles of level 0 (null: none changed), the others completely.
    void buildLevels(int32_t validLevels, const IntEnvelope* changedTiles);

    HRESULT writeQvBandArray(IStream* stream);
    HRESULT writeQvBand(IStream* stream, const QvRasterBand& band);
    HRESULT readQvBandArray(IStream* stream);
    HRESULT readQvBand(IStream* stream, QvRasterBand& band);
    HRESULT readQvBandArrayQUV(IStream* stream);

    ComPtr<IWorkspace> workspace;
    ComPtr<ITable> auxiliaryTable, bandTable, blockTable, rasterTable;
    ComPtr<ITileRows> tileRows;  // of the block table
    ComPtr<IRow> bandRow;
    ComPtr<IRowBuffer> blockRow;
    ComPtr<ICursor> insertCursor;  // protected by the mutex, like blockRow
    SystemMutex mutex;
    String tableName, columnName;
    int32_t rasterId = 0, bandCount = 0, srid = 0, quality = 0;
    const int32_t processorCount = Utility::getProcessorCount();
    bool threadedWriting = false, threadedEncoding = true;
    ComPtr<IRasterDataset> sourceDataset;
    ComPtr<IPropertySet> keyProperties;
    std::vector<Variant> noData;
    _QV_RasterAttrRecord* record;
    std::vector<std::unique_ptr<PloxRasterBandIO>> bands;  // by sequence number
    std::vector<PloxRasterBandIO*> bandPointers;
    std::vector<QvRasterBand> bandArray, previousBands;  // previousBands: before the last alterBands
    int32_t keptLevels = 0;  // by the last alterBands
    std::unique_ptr<PloxPyramidIO> pyramidIO;
    std::unique_ptr<PloxRasterTileQuery> tileQuery;
    std::unique_ptr<PloxTileDataQuery> rawQuery;
    PloxRasterTile currentTile;
    QvRasterTile rawTile{};
    bool storesNewBands = false;  // these have no tiles that must be deleted first
    std::unique_ptr<TileWriters> writers;
    std::unique_ptr<BandStatistics> statistics;
};

}
