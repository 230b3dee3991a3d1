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

// One raster of a raster column N, kept in four tables of a geodatabase: "fras_ras_N" holds the rasters, "fras_bnd_N" their bands,
// "fras_blk_N" the tiles, "fras_aux_N" colormaps, statistics, transforms and key properties.
//
// SetWorkspace, Initialize, then read and write. To write, describe the raster in the engine's record (conversion operator) and call
// writeRaster. Every writing operation happens whole or not at all; after a failure the attribute shows the stored state again. While a
// raster is written, no other process can write to the geodatabase: it waits 5 seconds, then gets TABLE_E_LOCKED. Readers see the last
// finished state.
//
// One thread at a time, but for the operations from fetchTile to deleteTile, which any number of threads may call at once, each with a
// RasterTile of its own. Inside `change` these are threads of runWorkers, or begin with a RasterChangeHelper; others wait, and fail.
// Operations without a result throw a ComError.
class TESSARIN_API PloxRasterAttr {
public:
    PloxRasterAttr();
    virtual ~PloxRasterAttr();
    virtual void startWriterThread();  // does nothing unless setThreadedWriting was called
    virtual void stopWriterThread();  // returns when every queued tile is stored; throws what went wrong on the threads
    PloxRasterAttr(const PloxRasterAttr&) = delete;
    PloxRasterAttr& operator=(const PloxRasterAttr&) = delete;

    static constexpr int32_t highestLevel = 24;  // 2^24 tiles a side are more than any key holds

    static String GetRasName(const wchar_t* name);
    static String GetBndName(const wchar_t* name);
    static String GetBlkName(const wchar_t* name);
    static String GetAuxName(const wchar_t* name);

    HRESULT SetWorkspace(IWorkspace* workspace);
    HRESULT Initialize(const wchar_t* name, const wchar_t* column, int32_t rasterId, bool isNew);  // not new: loads the bands too
    HRESULT Initialize(PloxRasterAttr& other);  // takes over its bands and its pixel block; E_FAIL when it has none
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
    PloxRasterBandIO* getRasterBand(int32_t index) const;  // null outside the bands
    QvRasterBand* getQvBandArray(bool refresh);  // the records alone; null without bands
    void addBand(const QvRasterBand* band);  // null: reads it from the current band row
    void allocAndSetBandArray();  // after addBand
    void deleteBands();  // from memory
    void alter(PloxRasterBandIO* band);  // rewrites its rows

    // What the first band says; E_FAIL without bands.
    void getImageSize(int32_t& width, int32_t& height, int32_t& bands) const;
    void getTileSize(int32_t& width, int32_t& height) const;
    void getExtent(QvEnvelope& extent) const;  // centre form
    void getCellSize(double& cellWidth, double& cellHeight) const;  // also of a single column or row
    void getCompressionType(QV_COMPRESSION_TYPE& type) const;
    void getPixelType(rstPixelType& type) const;
    void getPyramidInfo(int32_t& levels, bool& skipsFirst, QV_INTERPOLATION_TYPE& interpolation) const;
    HRESULT CreateStorageDef(IRasterStorageDef** definition);

    // The grid of a level. Its cells are exactly 2^level cells wide and counted from the tile grid, which stays where it is when the raster
    // grows to the left or above: a level may begin up to one of its cells outside the raster. The offsets tell where it begins in its
    // first tile, in its cells (getImageSize) and in map units (getExtent). E_INVALIDARG for a level below 0.
    void getImageSize(int32_t& width, int32_t& height, int32_t& columnOffset, int32_t& rowOffset, int32_t& bands, int32_t level) const;
    void getExtent(QvEnvelope& extent, double& xOffset, double& yOffset, int32_t level, double* cellWidth, double* cellHeight) const;

    // The raster to be written
    operator _QV_RasterAttrRecord*() const { return record; }
    void releaseRasterAttribute() { record = nullptr; }  // the caller has taken it over
    QvPixelBlock* GetPixelBlock() const { return record ? record->pixelBlock : nullptr; }
    bool isEmpty() const;  // the record names no pixels
    // Whose band statistics are taken over; only when its bands are written whole and in order.
    void setSourceDataset(IRasterDataset* dataset);
    void getSourceDataset(IRasterDataset** dataset) const;
    bool hasSourceDataset() const { return bool(sourceDataset); }
    HRESULT setKeyProps(IPropertySet* properties);  // of the raster, kept with its first band
    HRESULT getKeyProps(IPropertySet** properties) const;
    // By band, empty for none: pixels with this value are missing when levels are built from them, as are those that the masks tell.
    void setNoData(std::vector<Variant> values) { noData = std::move(values); }
    void setThreadedWriting(bool on) { threadedWriting = on; }  // tiles that are handed to insertTile are encoded and stored on threads
    void setThreadedEncoding(bool on) { threadedEncoding = on; }  // on in a new attribute

    bool rasterExists() const;
    void createRaster();  // the raster's row; a table that assigns ids gives it a new one
    void rasterDropBands(bool dropTiles);
    void rename(const wchar_t* name);  // of all four tables
    void copyRaster(PloxRasterAttr& source);  // after createRaster, also from another workspace; Initialize then shows the bands
    // A new raster, or, with the record's update indicator set, pixels for a region of the stored one, which grows as needed. Builds the
    // levels.
    void writeRaster();
    // -1: as many levels as are useful, told in `levels`. Builds what is not there yet.
    void buildPyramid(int32_t& levels, QV_INTERPOLATION_TYPE interpolation, int32_t quality);
    void rebuildLevels(int32_t band);  // after its NoData value has changed
    void buildPartialPyramid(const QvEnvelope& region);  // after pixels of the region (centre form) were changed by insertTile
    void setAndUpdateColormap(const RasterColormap* colormap);  // of the first band; null takes it away
    void setAndUpdateXform(IGeodataXform* transform);  // of the first band; null takes it away
    void setAndUpdateKeyProperties(IPropertySet* properties);  // of the first band; null takes them away
    int32_t getSRID() const;
    void setSpatialReference(ISpatialReference* reference);  // registers it in the workspace; null is ignored
    void getSpatialReference(ISpatialReference** reference);
    // Runs several of these operations, and tiles stored between them, as one change.
    void change(const std::function<void()>& work);

    // Rows and columns of tiles are stored numbers, ranges include their ends.
    int32_t fetchTile(const RasterBand& band, const IntEnvelope& tiles, int32_t level) const;  // 0 when a tile is stored there, else -4
    // Decodes the first stored tile of the range into data.pixels, which has room for pixelAndMaskBytes. data.length: 0 when there is none.
    void fetchTile(int32_t bandId, RasterTile& codec, const IntEnvelope& tiles, int32_t level, RasterTileData& data) const;
    void fetchTile(const RasterBand& band, RasterTile& codec, const IntEnvelope& tiles, int32_t level, RasterTileData& data) const;
    // 2 x 2 tiles: entry = (column - first column) + 2 * (row - first row).
    void fetchTileArray(const RasterBand& band, RasterTile& codec, const IntEnvelope& tiles, int32_t level, RasterTileData array[4]) const;

    // Stores a decoded tile and replaces the one that was there. Empty tiles and those of a level that the band skips are left out. bandId
    // below 1: the band's own. E_INVALIDARG for numbers that a key cannot hold.
    void insertTile(RasterTile& codec, const RasterTileData& data, const RasterBand& band, int32_t row, int32_t column,
                    int32_t level, int32_t bandId);
    void insertTileRegular(RasterTile& codec, const RasterTileData& data, const RasterBand& band, int32_t row, int32_t column,
                           int32_t level, int32_t bandId);
    void insertTileThreaded(RasterTile& codec, const RasterTileData& data, const RasterBand& band, int32_t row, int32_t column,
                            int32_t level, int32_t bandId);
    void insertTileRaw(const RasterBand& band, const QvRasterTile& tile);  // already encoded
    void tileInsertRun(const QvRasterTile& tile);  // one block row
    void deleteTile(const QvRasterTile& tile);  // at level 0, whatever the tile's level

    // Begins a walk over the tiles that the constraint names.
    void queryRasterTile(const PloxRasterConstraint* constraint);
    const PloxRasterTile* nextRasterTile();  // decoded; null at the end. Stays until the next call
    // Every encoded tile of the table, its band id the band's index; count 0 at the end.
    HRESULT CallbackQuvRawImpl(const QvRasterTile** tile, int32_t* count);
    // Makes pixels of an edge tile (numbers counted from the tile grid) invalid that lie outside the raster.
    void clipTile(int32_t row, int32_t column, const RasterTile& codec, RasterBitmap& mask, RasterTileData& data) const;

    void maskNoData(const RasterBand& band, const RasterTile& codec, RasterTileData& data) const;  // of a tile of level 0

    // Statistics and histogram of the tiles of a level. `count` is 3 for interleaved bands, else 1. They stay until the next call.
    void calculateStats(const QvRasterBand& band, QvStatistics*& statistics, int32_t& count, int32_t level);

    // A small raster inside a stream, with the record's pixel block
    HRESULT SaveInlineRaster(IStream* stream, int32_t rasterId);
    HRESULT LoadInlineRaster(IStream* stream, bool engineWorkspace);

    // Steps of writeRaster, to be taken alone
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
    // The levels 1 to the result of the one band are right for the other too, but for pixels that changed.
    static int32_t levelsKept(const QvRasterBand& before, const QvRasterBand& after);
    void deleteLevels(const QvRasterBand& band, int32_t first, int32_t last, const IntEnvelope& tiles);  // tiles of level 0
    // The levels up to `kept` above the changed tiles of level 0 (null: none changed), the others whole.
    void buildLevels(int32_t kept, const IntEnvelope* changed);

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
    ComPtr<ICursor> insertCursor;  // both under the mutex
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
    std::vector<QvRasterBand> bandArray, previousBands;  // the latter as they were before the last alterBands
    int32_t keptLevels = 0;  // by the last alterBands
    std::unique_ptr<PloxPyramidIO> pyramidIO;
    std::unique_ptr<PloxRasterTileQuery> tileQuery;
    std::unique_ptr<PloxTileDataQuery> rawQuery;
    PloxRasterTile currentTile;
    QvRasterTile rawTile{};
    bool storesNewBands = false;  // no tile of theirs can be there yet
    std::unique_ptr<TileWriters> writers;
    std::unique_ptr<BandStatistics> statistics;
};

}
