// Single tiles of a stored raster: read on any thread, written inside `change`.
#include <algorithm>
#include "pixelops/masking.h"
#include "quv/PackedPixels.h"
#include "storage/geodatabase/TileWriters.h"
#include "storage/geodatabase/PloxRasterAttr.h"
#include "storage/geodatabase/tableRows.h"

// Reads, writes, deletes and masks single tiles of the block table. Reads go through visitTiles,
// which walks key ranges row by row, and a codec decodes what is found into the caller's buffer.
// Writes start at insertTile, which hands the pixels to the writers if they run and otherwise
// encodes them at once for tileInsertRun. The row buffer and insert cursor are shared and used
// under the mutex, until releaseInsertCursor drops them. maskNoData and clipTile work afterwards
// on decoded tiles and mark pixels as invalid in a mask behind the pixels.
inline namespace tessarin {

using namespace rasterRows;

namespace {

// Calls the visitor with the stored tiles of a range until it returns S_FALSE.
void visitTiles(ITileRows* table, int32_t bandId, int32_t level, const IntEnvelope& tiles, const TileVisitor& visitor) {
    if (!table) throw ComError(E_FAIL);
    bool isDone = false;
    for (int32_t row = tiles.minRow; row <= tiles.maxRow && !isDone; ++row) {
        // Each tile row has its own key ranges, so tiles outside the wanted columns needn't be
        // read.
        for (const auto& [first, last] : PloxRasterTile::keyRanges(bandId, level, row, tiles.minColumn, tiles.maxColumn)) {
            // The outer loop tests isDone only between rows, so a row with several ranges needs
            // this test too.
            if (isDone) break;
            check(table->Read(first, last, [&](const TileRow& tile) -> HRESULT {
                // An empty tile is passed over as if it weren't stored. Any visitor result but
                // S_OK, including a failure, sets isDone.
                const HRESULT result = tile.length > 0 ? visitor(tile) : S_OK;
                isDone = result != S_OK;
                return result;
            }));
        }
    }
}

// Tiles without pixels aren't stored, and neither is level 1 of a band that skips it.
bool isLeftOut(const RasterBand& band, int32_t length, int32_t level) {
    return length < 1 || (level == 1 && band.record().bandFlags & QV_BAND_SKIPS_LEVEL1);
}

}

// Only tests for presence: 0 if the range holds a tile with data, -4 if not. Nothing is decoded,
// and the first hit ends the search.
int32_t PloxRasterAttr::fetchTile(const RasterBand& band, const IntEnvelope& tiles, int32_t level) const {
    int32_t result = -4;
    visitTiles(tileRows.get(), band.record().bandId, level, tiles, [&](const TileRow&) {
        result = 0;
        return S_FALSE;
    });
    return result;
}

// Decodes the first stored tile of the range and ignores the rest, so callers pass a range of one
// tile to get a certain one. A length of 0 afterwards means that nothing was found.
void PloxRasterAttr::fetchTile(int32_t bandId, RasterTile& codec, const IntEnvelope& tiles, int32_t level, RasterTileData& data) const {
    data.length = 0;
    visitTiles(tileRows.get(), bandId, level, tiles, [&](const TileRow& tile) {
        data.length = codec.decode(tile.data, tile.length, data.pixels);
        return S_FALSE;
    });
}

void PloxRasterAttr::fetchTile(const RasterBand& band, RasterTile& codec, const IntEnvelope& tiles, int32_t level,
                               RasterTileData& data) const {
    fetchTile(band.record().bandId, codec, tiles, level, data);
}

// Reads a square of two by two tiles in one pass, which begins at the smallest column and row of
// the range; its upper ends are ignored. Entries run left to right, then down.
void PloxRasterAttr::fetchTileArray(const RasterBand& band, RasterTile& codec, const IntEnvelope& tiles, int32_t level,
                                    RasterTileData array[4]) const {
    // Cleared first because missing tiles cause no visit and must end up with length 0.
    for (int32_t i = 0; i < 4; ++i) array[i].length = 0;
    const IntEnvelope square{tiles.minColumn, tiles.minRow, tiles.minColumn + 1, tiles.minRow + 1};
    visitTiles(tileRows.get(), band.record().bandId, level, square, [&](const TileRow& tile) -> HRESULT {
        if (!square.contains(tile.column, tile.row)) return E_FAIL;  // the numbers in the row differ from its key
        // With the square starting at column 6 and row 4, the tile at column 7 and row 5 goes to
        // entry 1 + 2 * 1 = 3.
        RasterTileData& entry = array[tile.column - tiles.minColumn + 2 * (tile.row - tiles.minRow)];
        entry.length = codec.decode(tile.data, tile.length, entry.pixels);
        return S_OK;
    });
}

void PloxRasterAttr::insertTile(RasterTile& codec, const RasterTileData& data, const RasterBand& band, int32_t row, int32_t column,
                                int32_t level, int32_t bandId) {
    if (writers) insertTileThreaded(codec, data, band, row, column, level, bandId);
    else insertTileRegular(codec, data, band, row, column, level, bandId);
}

void PloxRasterAttr::insertTileRegular(RasterTile& codec, const RasterTileData& data, const RasterBand& band, int32_t row, int32_t column,
                                       int32_t level, int32_t bandId) {
    if (isLeftOut(band, data.length, level)) return;
    QvRasterTile tile{};
    // A band ID below 1 stands for the band's own ID.
    tile.bandId = bandId < 1 ? band.record().bandId : bandId;
    tile.row = row;
    tile.column = column;
    tile.level = level;
    tile.length = codec.encode(data.pixels, data.length, quality);
    // The stored bytes begin 4 bytes into the codec's output buffer. They are copied into a blob
    // before the codec is used again.
    tile.data = codec.outputBuffer() + 4;
    tileInsertRun(tile);
}

// The tile is handed over unencoded, with the pixel length instead of an encoded one. Without
// writers it falls back to the regular way.
void PloxRasterAttr::insertTileThreaded(RasterTile& codec, const RasterTileData& data, const RasterBand& band, int32_t row, int32_t column,
                                        int32_t level, int32_t bandId) {
    if (isLeftOut(band, data.length, level)) return;
    if (!writers) return insertTileRegular(codec, data, band, row, column, level, bandId);
    QvRasterTile tile{};
    tile.bandId = bandId < 1 ? band.record().bandId : bandId;
    tile.row = row;
    tile.column = column;
    tile.level = level;
    tile.data = data.pixels;
    tile.length = data.length;
    writers->put(tile);
}

// For tiles whose data is already in stored form: no codec is involved, but the same tiles are
// left out.
void PloxRasterAttr::insertTileRaw(const RasterBand& band, const QvRasterTile& tile) {
    if (!isLeftOut(band, tile.length, tile.level)) tileInsertRun(tile);
}

// Stores one encoded tile, or does nothing if there is no block table. The blob and the key are
// made before the lock is taken, so that threads wait for each other only around the shared row
// and cursor.
void PloxRasterAttr::tileInsertRun(const QvRasterTile& tile) {
    if (!blockTable) return;
    if (!PloxRasterTile::isStorable(tile.level, tile.row, tile.column)) throw ComError(E_INVALIDARG);
    ComPtr<IMemoryBlobStream> blob;
    check(HxCreateInstance(CLSID_MemoryBlobStream, blob));
    check(blob->ImportMemory(tile.data, tile.length));
    const String key = PloxRasterTile::generateKey(tile.bandId, tile.level, tile.row, tile.column);
    const std::lock_guard lock(mutex);
    if (!blockRow) check(blockTable->CreateRowBuffer(&blockRow));
    // The order must match the table's fields 1 to 6, as the loop puts value i into field i + 1
    // and leaves field 0 alone.
    const Variant values[] = {tile.bandId, tile.level, tile.row, tile.column, Variant(blob), Variant(static_cast<const wchar_t*>(key))};
    for (int32_t i = 0; i < 6; ++i) check(blockRow->put_Value(i + 1, values[i]));
    // Replaces a tile by deleting the row with its key first. While storesNewBands is set this
    // search is saved, so a key must not be written twice then.
    if (!storesNewBands) check(blockTable->DeleteSearchedRows(rowsWhere(L"block_key = '%s'", key).get()));
    // The cursor stays open across tiles and is opened again on the first write after
    // releaseInsertCursor.
    if (!insertCursor) check(blockTable->Insert(VARIANT_FALSE, &insertCursor));
    check(insertCursor->InsertRow(blockRow.get(), nullptr));
}

void PloxRasterAttr::deleteTile(const QvRasterTile& tile) {
    const std::lock_guard lock(mutex);
    PloxPyramidIO& tiles = getPyramidIO();
    // The pyramid object is shared and takes the band from this member, so setting it and deleting
    // have to stay under one lock.
    tiles.bandId = tile.bandId;
    tiles.deleteRegion(0, 0, {tile.column, tile.row, tile.column, tile.row});
}

void PloxRasterAttr::releaseInsertCursor() {
    const std::lock_guard lock(mutex);
    insertCursor.reset();
    blockRow.reset();
}

void PloxRasterAttr::startWriterThread() {
    // A second call while writers run changes nothing. Without a band there is no record to set
    // the writers up with.
    if (!threadedWriting || writers || bandArray.empty()) return;
    writers = std::make_unique<TileWriters>(*this, workspace.get(), bandArray[0], 2 * processorCount);
}

void PloxRasterAttr::stopWriterThread() {
    if (!writers) return;
    // The member is emptied before stop is called, so even if that fails, later tiles go the
    // regular way and another call returns at once.
    const auto oldWriters = std::move(writers);
    if (const HRESULT failure = oldWriters->stop(); FAILED(failure)) throw ComError(failure);
}

void PloxRasterAttr::queryRasterTile(const PloxRasterConstraint* constraint) {
    if (!constraint || bandPointers.empty()) throw ComError(E_FAIL);
    std::vector<QvRasterBand> records;
    // The query gets copies of the band records and so doesn't depend on the band objects while it
    // runs.
    for (const PloxRasterBandIO* band : bandPointers) records.push_back(band->record());
    tileQuery = std::make_unique<PloxRasterTileQuery>(blockTable.get(), std::move(records));
    tileQuery->start(*constraint);
}

// The result points to a member that the next call overwrites, so a caller who needs it longer
// must copy it. Null means the end, or that no query was started.
const PloxRasterTile* PloxRasterAttr::nextRasterTile() {
    const QvRasterTile* tile = tileQuery ? tileQuery->nextTile() : nullptr;
    if (!tile) return nullptr;
    currentTile.copy(tile);
    return &currentTile;
}

// Delivers one stored tile per call, still encoded. The first call starts a query over all tiles
// and later calls continue it. At the end the result is S_OK with a null tile and a count of 0.
HRESULT PloxRasterAttr::CallbackQuvRawImpl(const QvRasterTile** tile, int32_t* count) {
    if (!tile || !count) return E_POINTER;
    *tile = nullptr;
    *count = 0;
    return statusOf([&] {
        if (!rawQuery) {
            rawQuery = std::make_unique<PloxTileDataQuery>(blockTable.get(), INT32_MAX);
            rawQuery->startAll();
        }
        const QvRasterTile* storedTile = rawQuery->nextTile();
        if (!storedTile) return;
        rawTile = *storedTile;
        const auto band = std::find_if(bandPointers.begin(), bandPointers.end(),
                                       [&](const PloxRasterBandIO* other) { return other->getBandId() == storedTile->bandId; });
        // Callers get a band number from 0 instead of the stored ID, so sequence number 3 becomes
        // 2.
        rawTile.bandId = band == bandPointers.end() ? 0 : (*band)->getSequenceNumber() - 1;
        *tile = &rawTile;
        *count = 1;
    });
}

// Marks pixels equal to the band's NoData value as invalid. The values in noData are matched by
// the band's position in bandArray, and a band without a value is left as it is.
void PloxRasterAttr::maskNoData(const RasterBand& band, const RasterTile& codec, RasterTileData& data) const {
    const QvRasterBand& record = band.record();
    const rstPixelType type = PloxRasterBandIO::RasterPixelType(int32_t(record.bandTypes >> 16));
    const auto isSame = [&](const QvRasterBand& other) { return other.bandId == record.bandId; };
    const size_t index = size_t(std::find_if(bandArray.begin(), bandArray.end(), isSame) - bandArray.begin());
    // Pixels below a byte are packed, and have no NoData value among those that they can hold.
    const bool isPlain = type >= rstPixelU8 && !quv::isInterleaved(record.bandTypes);
    if (data.length < 1 || !isPlain || index >= noData.size() || noData[index].IsEmpty()) return;
    // The mask lies directly behind the pixels, so the buffer must have room for pixelAndMaskBytes
    // even if the tile came without a mask.
    data.mask = data.pixels + codec.pixelBytes();
    // A tile without a mask starts with all pixels valid, while a mask that was decoded with it is
    // kept as the starting point.
    if (data.length <= codec.pixelBytes()) std::fill_n(data.mask, codec.maskBytes(), uint8_t(0xFF));
    data.length = codec.pixelAndMaskBytes();
    Mask(data.mask, data.pixels, type, noData[index], record.tileWidth * record.tileHeight);
}

// Marks the part of an edge tile that lies outside the raster as invalid. It works with the
// full-size raster, so row and column must be those of level 0.
void PloxRasterAttr::clipTile(int32_t row, int32_t column, const RasterTile& codec, RasterBitmap& mask, RasterTileData& data) const {
    const QvRasterBand& band = firstBand().record();
    int32_t firstColumn, firstRow;
    RasterBand(band).getFirstPixel(firstColumn, firstRow);
    const auto rangeOf = [](int32_t first, int32_t size, int32_t tile, int32_t side) {  // the pixels of the tile that belong to the raster
        const int64_t start = int64_t(tile) * side;
        // The end is exclusive. For a raster of 300 columns from pixel 100 and tiles of 128, tile
        // 0 gives 100 to 128 and tile 3, starting at 384, gives 0 to 16.
        return std::pair(int32_t(std::clamp<int64_t>(first - start, 0, side)),
                         int32_t(std::clamp<int64_t>(int64_t(first) + size - start, 0, side)));
    };
    const auto [left, right] = rangeOf(firstColumn, band.width, column, band.tileWidth);
    const auto [top, bottom] = rangeOf(firstRow, band.height, row, band.tileHeight);
    // Inner tiles lie wholly in the raster and return without gaining a mask.
    if (data.length < 1 || (left == 0 && top == 0 && right == band.tileWidth && bottom == band.tileHeight)) return;
    data.mask = data.pixels + codec.pixelBytes();
    mask.setBuffer(data.mask, codec.maskBytes());
    mask.setSize(band.tileWidth, band.tileHeight);
    if (data.length <= codec.pixelBytes()) {
        // A new mask must first be set to valid, or the pixels inside the raster would keep
        // whatever the buffer held.
        mask.setRectangle(0, 0, band.tileWidth - 1, band.tileHeight - 1);
        data.length = codec.pixelAndMaskBytes();
    }
    // Rectangles include their last pixel, hence the -1. On a side that isn't cut the rectangle is
    // empty: left = 0 ends at -1, and right = tileWidth starts behind the last column.
    mask.clearRectangle(0, 0, left - 1, band.tileHeight - 1);
    mask.clearRectangle(right, 0, band.tileWidth - 1, band.tileHeight - 1);
    mask.clearRectangle(0, 0, band.tileWidth - 1, top - 1);
    mask.clearRectangle(0, bottom, band.tileWidth - 1, band.tileHeight - 1);
}

}
