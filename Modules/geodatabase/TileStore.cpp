/*
 * Reads and writes windows of pixels in the tile table of a raster. A read opens a snapshot, takes
 * the State that belongs to its version, fetches the tiles under the window through that State's
 * cache and copies the overlapping parts into the caller's planes. A write sorts its pieces by
 * band and tile, changes each tile once inside a transaction, and then rebuilds the pyramid above
 * the changed tiles. A WriteBatch delays the writes of its thread to join them. Windows count from
 * the dataset's first pixel, and State's column and row shift them into the tile grid. The mutex
 * guards only the cached State.
 */
#include "Modules/geodatabase/TileStore.h"
#include <algorithm>
#include <cmath>
#include <cstring>
#include <map>
#include <set>
#include "Modules/geodatabase/DecodedTileCache.h"
#include "Modules/geodatabase/bandObjects.h"
#include "pixelops/MaskBits.h"
#include "quv/PackedPixels.h"
#include "storage/geodatabase/tableRows.h"

inline namespace tessarin {

using namespace rasterRows;

namespace {

// Rounds down for negative values too, where plain division would round towards zero: with 128, -1
// and -128 give -1, and -129 gives -2. Pixels left of or above the grid's origin thus get tiles of
// their own.
int32_t floorDivide(int32_t value, int32_t by) { return value >= 0 ? value / by : -((-value + by - 1) / by); }

// A range of rows or columns in a tile, and its position in the window.
struct Overlap {
    // first counts from the tile's edge, at from the window's edge.
    int32_t tile, first, count, at;
};

// The tiles under `count` pixels from `start` on.
std::vector<Overlap> overlaps(int32_t start, int32_t count, int32_t side) {
    // With start 100, count 200 and side 128, the parts are 28 pixels of tile 0 from its pixel 100
    // on, all 128 of tile 1, and the first 44 of tile 2. The tiles are consecutive and ascending,
    // which Row::Fetch relies on to index its tiles.
    std::vector<Overlap> parts;
    for (int32_t at = 0; at < count;) {
        const int32_t tile = floorDivide(start + at, side), first = start + at - tile * side, length = std::min(side - first, count - at);
        parts.push_back({tile, first, length, at});
        at += length;
    }
    return parts;
}

// column, row: the window's corner in the tile grid.
bool contains(const RasterBand& band, int32_t column, int32_t row, const PixelWindow& window) {
    int32_t left, top;
    band.getFirstPixel(left, top);
    return column >= left && row >= top && column + window.width <= left + band.record().width
           && row + window.height <= top + band.record().height;
}

// Copies the part of a decoded tile that lies under the window, which begins at (x, y) of the plane. valueIndex: among interleaved values.
void copyPart(const std::vector<uint8_t>& tile, const RasterTile& codec, const QvRasterBand& band, int32_t valueIndex, const Overlap& row,
              const Overlap& column, const PixelPlane& plane, int32_t x, int32_t y) {
    const size_t planeWidth = size_t(plane.width), tileWidth = size_t(band.tileWidth), count = size_t(column.count);
    const size_t target = size_t(y + row.at) * planeWidth + size_t(x + column.at);
    const size_t source = size_t(row.first) * tileWidth + size_t(column.first);
    const size_t pixelBytes = size_t(codec.pixelBytes()), pixelCount = tileWidth * size_t(band.tileHeight);
    const int32_t values = quv::isInterleaved(band.bandTypes) ? 3 : 1;
    const uint8_t* const bytes = tile.data();
    for (int32_t line = 0; line < row.count; ++line) {
        const size_t to = target + size_t(line) * planeWidth, at = source + size_t(line) * tileWidth;
        // The size of the decoded bytes tells what the tile holds: more than the pixel bytes means
        // that a mask follows them, exactly the pixel bytes means that every pixel is present, and
        // an empty tile is not stored, so its pixels are marked missing.
        if (tile.size() > pixelBytes) MaskBits::combine<MaskBits::Copied>(plane.mask, to, bytes + pixelBytes, at, count);
        else MaskBits::fill(plane.mask, to, count, !tile.empty());
    }
    quv::visitPixels(clntRasterBand::getPixelType(&band), bytes, [&](const auto& view) {
        using Value = typename std::decay_t<decltype(view)>::Value;
        for (int32_t line = 0; line < row.count; ++line) {
            Value* const to = plane.as<Value>() + target + size_t(line) * planeWidth;
            const size_t at = source + size_t(line) * tileWidth;
            // Pixels of tiles that are not stored become zero, so the caller's plane keeps no old
            // values there.
            if (tile.empty()) std::fill_n(to, count, Value());
            else if (values == 1 && pixelBytes == pixelCount * sizeof(Value))
                std::memcpy(to, bytes + at * sizeof(Value), count * sizeof(Value));
            else for (size_t k = 0; k < count; ++k) to[k] = view.get(int64_t(at + k) * values + valueIndex);
        }
    });
}

}

// A committed state of the raster, with the tiles that were read from it.
struct TileStore::State {
    int64_t version = 0;  // 0: uncommitted, for one read only
    std::vector<RasterBand> bands;
    ComPtr<ITileRows> rows;
    int32_t column = 0, row = 0;  // of the dataset's first pixel, in the tile grid
    int32_t levels = 0;
    bool skipsFirst = false;
    // The cache belongs to this one version. When another State takes its place, the old tiles go
    // with it and cannot be mixed with newer ones.
    DecodedTileCache tiles;
    struct Row;
};

// The tiles of one band in a range of columns, one row at a time.
struct TileStore::State::Row {
    // The columns are kept by reference, so the vector must outlive the Row. A Row serves one band
    // and level, and its tiles are replaced by each Fetch.
    Row(State& state, int32_t band, int32_t level, const std::vector<Overlap>& columns)
        : codec(state.bands[size_t(band)]), tiles(columns.size()), state(state), band(band), level(level), columns(columns) {}

    void Fetch(int32_t row) {  // tiles that are not cached are read from the table; those that are not stored are empty
        int32_t from = INT32_MAX, to = INT32_MIN;  // the tiles that are not cached
        for (size_t i = 0; i < columns.size(); ++i) {
            tiles[i] = state.tiles.Find({band, level, row, columns[i].tile});
            if (!tiles[i]) from = std::min(from, columns[i].tile), to = std::max(to, columns[i].tile);
        }
        // With nothing missing, from is still INT32_MAX and to INT32_MIN, and the table is not
        // touched.
        if (from > to) return;
        buffer.resize(size_t(codec.pixelAndMaskBytes()));
        // One span from the first to the last missing tile is requested, even if cached tiles lie
        // between them.
        for (const auto& [start, end] : PloxRasterTile::keyRanges(state.bands[size_t(band)].record().bandId, level, row, from, to)) {
            check(state.rows->Read(start, end, [&](const TileRow& tileRow) -> HRESULT {
                if (tileRow.column < from || tileRow.column > to) return E_FAIL;  // the row's column does not match its key
                std::shared_ptr<DecodedTileCache::Tile>& tile = tiles[size_t(tileRow.column - columns[0].tile)];
                // A tile that was cached already, inside the span, is not decoded again.
                if (tile) return S_OK;
                const int32_t length = codec.decode(tileRow.data, tileRow.length, buffer.data());
                if (length < codec.pixelBytes()) return E_FAIL;  // a damaged tile is not a missing one
                tile = std::make_shared<DecodedTileCache::Tile>(DecodedTileCache::Tile{{buffer.begin(), buffer.begin() + length}});
                return S_OK;
            }));
        }
        for (size_t i = 0; i < columns.size(); ++i) {
            // Tiles not found in the table are cached as empty ones as well, so the next read of
            // this version need not search for them again. Uncommitted pixels, with version 0, are
            // not kept in the cache.
            if (!tiles[i]) tiles[i] = std::make_shared<DecodedTileCache::Tile>();
            if (state.version) state.tiles.Keep({band, level, row, columns[i].tile}, tiles[i]);
        }
    }

    RasterTile codec;
    std::vector<std::shared_ptr<DecodedTileCache::Tile>> tiles;  // one per column

private:
    State& state;
    const int32_t band, level;
    const std::vector<Overlap>& columns;
    std::vector<uint8_t> buffer;
};

TileStore::TileStore(IWorkspace* workspace, const wchar_t* name, const StoredGrid& grid, const std::shared_ptr<tables::TableLock>& useLock)
    : workspace(workspace), name(name), grid(grid), useLock(useLock) {}
TileStore::~TileStore() = default;

std::unique_ptr<PloxRasterAttr> TileStore::OpenRaster(IWorkspace* workspace, const wchar_t* name) {
    auto raster = std::make_unique<PloxRasterAttr>();
    check(raster->SetWorkspace(workspace));
    check(raster->Initialize(name, L"raster", rasterId, false));
    raster->setNoData(noDataOf(ExtrasOf(*raster)));
    return raster;
}

std::shared_ptr<TileStore::State> TileStore::load(PloxRasterAttr& raster, int64_t version) const {
    auto state = std::make_shared<State>();
    const QvRasterBand* records = raster.getQvBandArray(false);
    if (!records) throw ComError(DATASET_E_MISSING);
    const QvRasterBand& firstBand = records[0];
    const int32_t count = raster.getNumBands(), type = clntRasterBand::getPixelType(&firstBand);
    // Later code takes the size, tile size and pixel type from the first band for all bands, so a
    // raster whose bands differ is refused here.
    const auto isLikeFirst = [&](const QvRasterBand& band) {  // all bands are read with one geometry
        return band.width == firstBand.width && band.height == firstBand.height && band.tileWidth == firstBand.tileWidth
               && band.tileHeight == firstBand.tileHeight && clntRasterBand::getPixelType(&band) == type
               && quv::isInterleaved(band.bandTypes) == quv::isInterleaved(firstBand.bandTypes);
    };
    // The pixel type must survive the conversion to a raster type and back, which rejects engine
    // types without an exact counterpart. Interleaved bands are accepted only as three bands of
    // unsigned bytes.
    if (!std::all_of(records, records + count, isLikeFirst) || EnginePixelType(PloxRasterBandIO::RasterPixelType(type)) != type
        || (quv::isInterleaved(firstBand.bandTypes) && (count != 3 || type != EnginePixelType(rstPixelU8)))) throw ComError(E_FAIL);
    // The distance, in cells, from the origin of the tile grid to the dataset's first pixel. Rows
    // count downwards while y grows upwards, hence the reversed subtraction.
    const double column = (grid.x - firstBand.blockOriginX) / grid.cellWidth, row = (firstBand.blockOriginY - grid.y) / grid.cellHeight;
    double cellWidth, cellHeight;
    raster.getCellSize(cellWidth, cellHeight);
    // Cell sizes may differ as long as the error over the whole extent stays below half a cell:
    // with 1000 cells, a ratio of 1.0004 adds up to 0.4 and passes, 1.0006 gives 0.6 and does not.
    // The negated comparison also makes NaN count as different.
    const auto differ = [](double a, double b, int32_t cells) { return !(std::fabs(a / b - 1) * cells < 0.5); };
    // The raster's pixels were deleted and replaced by others.
    if (type != grid.pixelType || differ(cellWidth, grid.cellWidth, grid.width) || differ(cellHeight, grid.cellHeight, grid.height)
        || !(std::fabs(column) < 1e9) || !(std::fabs(row) < 1e9))
        throw ComError(E_PENDING);
    for (int32_t i = 0; i < count; ++i) state->bands.emplace_back(records[i]);
    // The check against 1e9 above keeps both rounded values within int32_t.
    state->column = int32_t(std::lround(column));
    state->row = int32_t(std::lround(row));
    QV_INTERPOLATION_TYPE interpolation;
    raster.getPyramidInfo(state->levels, state->skipsFirst, interpolation);
    ComPtr<ITable> table;
    raster.getBlkTable(&table);
    state->rows = query<ITileRows>(table);
    if (!state->rows) throw ComError(E_NOINTERFACE);
    state->version = version;
    return state;
}

void TileStore::checkLock() const {
    // Fails if the lock object no longer exists or no longer holds its lock. Both reads and writes
    // check this before they touch the raster.
    const auto tableLock = useLock.lock();
    if (!tableLock || !*tableLock) throw ComError(E_PENDING);
}

// Must be called inside a snapshot of that version.
std::shared_ptr<TileStore::State> TileStore::stateOf(int64_t version) const {
    checkLock();
    {
        const std::lock_guard guard(mutex);
        if (version && cachedState && cachedState->version == version) return cachedState;
    }
    // Loading runs without the mutex, so other threads can go on using the cached state meanwhile.
    // That is why the cache is checked a second time below.
    auto state = load(*OpenRaster(workspace.get(), name), version);
    const std::lock_guard guard(mutex);
    if (version && cachedState && cachedState->version == version) return cachedState;  // another thread was faster
    // Only one state is cached. A thread still reading from the previous one holds it by its
    // shared pointer.
    cachedState = state;
    return state;
}

std::shared_ptr<TileStore::State> TileStore::newestState() const {
    std::shared_ptr<State> state;
    // The status is dropped on purpose: after a failure the state stays null, and callers fall
    // back to a default.
    statusOf([&] {
        const RasterSnapshot snapshot(workspace.get());
        state = stateOf(snapshot.version());
    });
    return state;
}

// Any known state will do: pixels keep their positions in the tile grid.
std::shared_ptr<TileStore::State> TileStore::anyState() const {
    {
        const std::lock_guard guard(mutex);
        if (cachedState) return cachedState;
    }
    return newestState();
}

StorageBlock TileStore::Block() const {
    const auto state = anyState();
    return state ? StorageBlock{state->bands[0].record().tileWidth, state->bands[0].record().tileHeight} : StorageBlock();
}

int32_t TileStore::FindLevel(int32_t level) const {
    if (level < 1) return 0;
    // The number of levels can change between versions, so any cached state would not do here.
    const auto state = newestState();
    const int32_t found = state ? std::min(level, state->levels) : 0;
    // If level 1 is skipped in storage, it falls back to the full resolution, level 0.
    return found == 1 && state->skipsFirst ? 0 : found;
}

LevelGrid TileStore::FindGrid(int32_t columns, int32_t rows, int32_t level) const {
    if (level < 1) return LevelGrid::Stretched(columns, rows, level);
    const auto state = anyState();
    if (!state) return LevelGrid::Stretched(columns, rows, level);
    const int64_t cell = int64_t(1) << level, column = state->column, row = state->row;
    // Pyramid pixels are aligned to the tile grid, not to the dataset, so the edges are rounded
    // outwards. With column 5, 10 columns and level 1, left is 2 and right is 8: the level has 6
    // columns and begins at 2 * 2 - 5 = -1, one pixel before the dataset. The shift also rounds
    // down for negative positions.
    const int64_t left = column >> level, right = (column + columns + cell - 1) >> level;
    const int64_t top = row >> level, bottom = (row + rows + cell - 1) >> level;
    const double side = double(cell);
    return {int32_t(right - left), int32_t(bottom - top), double(left * cell - column), double(top * cell - row), side, side};
}

HRESULT TileStore::Read(const PixelWindow& window, std::span<const BandPlane> planes, int32_t x, int32_t y) {
    return statusOf([&] {
        // The snapshot must stay open until the end of the read, so that the state and the tiles
        // come from the same version.
        const RasterSnapshot snapshot(workspace.get());
        const std::shared_ptr<State> state = stateOf(snapshot.version());
        if (window.level < 0) throw ComError(E_INVALIDARG);
        if (window.level > state->levels || (window.level == 1 && state->skipsFirst)) throw ComError(E_PENDING);  // deleted meanwhile
        const QvRasterBand& firstBand = state->bands[0].record();
        const bool isInterleaved = quv::isInterleaved(firstBand.bandTypes);
        // Shifts the dataset's corner as FindGrid does, so that window positions at a level mean
        // the same pixels in both.
        const auto columns = overlaps((state->column >> window.level) + window.x, window.width, firstBand.tileWidth);
        const auto rows = overlaps((state->row >> window.level) + window.y, window.height, firstBand.tileHeight);
        for (const BandPlane& bandPlane : planes) {
            // The cast turns a negative band into a huge number, so this one test rejects it too.
            if (size_t(bandPlane.band) >= state->bands.size()) throw ComError(E_INVALIDARG);
            // Interleaved tiles are stored under the first band and hold the values of all three,
            // so the band only selects the value within a pixel.
            State::Row tileRow(*state, isInterleaved ? 0 : bandPlane.band, window.level, columns);
            const int32_t valueIndex = isInterleaved ? bandPlane.band : 0;
            for (const Overlap& row : rows) {
                tileRow.Fetch(row.tile);
                for (size_t i = 0; i < columns.size(); ++i)
                    copyPart(tileRow.tiles[i]->bytes, tileRow.codec, firstBand, valueIndex, row, columns[i], bandPlane.plane, x, y);
            }
        }
        checkLock();  // the raster may have vanished meanwhile
    });
}

// Writing. A tile is read, changed and stored once, however many windows lie in it.

struct WrittenPixels {
    PixelWindow window;
    BandPlane bandPlane;
    int32_t x = 0, y = 0;  // where the window begins in the plane
    std::vector<uint8_t> memory = {};  // of a plane that is kept for longer than the caller's
};

namespace {

// from points into the caller's pieces, which must stay in place until the tiles are written.
struct Part { const WrittenPixels* from; Overlap row, column; };
using TileParts = std::map<std::pair<int32_t, int32_t>, std::vector<Part>>;  // by row and column of the tile

void writeBand(PloxRasterAttr& raster, const RasterBand& band, const TileParts& tiles) {
    const QvRasterBand& record = band.record();
    RasterTile codec(band);
    std::vector<uint8_t> buffer(size_t(codec.pixelAndMaskBytes()));
    uint8_t* const mask = buffer.data() + codec.pixelBytes();
    const size_t pixelCount = size_t(record.tileWidth) * size_t(record.tileHeight);
    for (const auto& [tile, parts] : tiles) {
        const auto [row, column] = tile;
        RasterTileData data{buffer.data(), mask, 0};
        // If a single part covers the whole tile, the old content need not be read. Parts that
        // cover it only together do not count, and the tile is then fetched.
        const bool coversTile = std::any_of(parts.begin(), parts.end(), [&](const Part& part) {
            return part.row.count == record.tileHeight && part.column.count == record.tileWidth;
        });
        if (!coversTile) raster.fetchTile(band, codec, {column, row, column, row}, 0, data);
        // The buffer is reused for all tiles. If nothing was fetched, it must be cleared, or
        // pixels and mask bits of the previous tile would get into this one.
        if (data.length == 0) std::fill(buffer.begin(), buffer.end(), uint8_t(0));
        else if (data.length <= codec.pixelBytes()) MaskBits::fill(mask, 0, pixelCount, true);
        quv::visitPixels(clntRasterBand::getPixelType(&record), buffer.data(), [&](const auto& view) {
            using Value = typename std::decay_t<decltype(view)>::Value;
            // Parts are applied in the order of the writes, so where windows overlap the last one
            // wins.
            for (const Part& part : parts) {
                const PixelPlane& plane = part.from->bandPlane.plane;
                for (int32_t line = 0; line < part.row.count; ++line) {
                    const size_t from = size_t(part.from->y + part.row.at + line) * size_t(plane.width)
                                        + size_t(part.from->x + part.column.at);
                    const size_t to = size_t(part.row.first + line) * size_t(record.tileWidth) + size_t(part.column.first);
                    const auto count = size_t(part.column.count);
                    for (size_t k = 0; k < count; ++k) view.set(int64_t(to + k), plane.as<Value>()[from + k]);
                    // A plane without a mask has no missing pixels. With one, missing pixels also
                    // clear bits that the stored tile had set.
                    if (plane.mask) MaskBits::combine<MaskBits::Copied>(mask, to, plane.mask, from, count);
                    else MaskBits::fill(mask, to, count, true);
                }
            }
        });
        if (MaskBits::any(mask, 0, pixelCount)) {
            // The mask is stored only if some pixel is missing, and the length tells a reader
            // whether it is there.
            data.length = MaskBits::isFull(mask, 0, pixelCount) ? codec.pixelBytes() : codec.pixelAndMaskBytes();
            raster.insertTile(codec, data, band, row, column, 0, record.bandId);
        } else if (coversTile || data.length > 0) {
            QvRasterTile deletedTile{};
            deletedTile.bandId = record.bandId;
            deletedTile.row = row;
            deletedTile.column = column;
            raster.deleteTile(deletedTile);
        }
    }
}

// As few ranges as possible: neighbours in a row are merged, and so are equal ranges in consecutive rows.
std::vector<IntEnvelope> rangesOf(const std::set<std::pair<int32_t, int32_t>>& tiles) {
    std::vector<IntEnvelope> parts, ranges;
    // The set is sorted by row, then column, so only the last part can be a neighbour. Tiles in
    // columns 0 and 1 of rows 0 and 1 first give one part per row, and then a single range.
    for (const auto& [row, column] : tiles)
        if (!parts.empty() && parts.back().maxRow == row && parts.back().maxColumn == column - 1) parts.back().maxColumn = column;
        else parts.push_back({column, row, column, row});
    for (const IntEnvelope& part : parts)
        if (!ranges.empty() && ranges.back().maxRow == part.minRow - 1 && ranges.back().minColumn == part.minColumn
            && ranges.back().maxColumn == part.maxColumn) ranges.back().maxRow = part.maxRow;
        else ranges.push_back(part);
    return ranges;
}

}

void TileStore::write(std::span<const WrittenPixels> pieces) const {
    RasterChange transaction(workspace.get());
    check(transaction.begin());
    checkLock();
    const auto raster = OpenRaster(workspace.get(), name);
    // Loaded afresh inside the transaction, as version 0, so that neither the cached state nor its
    // tiles are used or changed.
    const std::shared_ptr<State> state = load(*raster, 0);
    const QvRasterBand& firstBand = state->bands[0].record();
    if (quv::isInterleaved(firstBand.bandTypes)) throw ComError(E_NOTIMPL);
    std::map<int32_t, TileParts> bands;
    std::set<std::pair<int32_t, int32_t>> changedTiles;
    for (const WrittenPixels& piece : pieces) {
        const int32_t column = state->column + piece.window.x, row = state->row + piece.window.y;
        if (size_t(piece.bandPlane.band) >= state->bands.size()) throw ComError(E_INVALIDARG);
        // The first band can stand for all, since load accepts only bands of equal size.
        if (!contains(state->bands[0], column, row, piece.window))
            throw ComError(E_PENDING);  // a transaction that enlarged the raster was aborted
        for (const Overlap& rows : overlaps(row, piece.window.height, firstBand.tileHeight))
            for (const Overlap& columns : overlaps(column, piece.window.width, firstBand.tileWidth)) {
                bands[piece.bandPlane.band][{rows.tile, columns.tile}].push_back({&piece, rows, columns});
                // Shared by all bands, because the pyramid is rebuilt once per range of tiles
                // after the last band has been written.
                changedTiles.emplace(rows.tile, columns.tile);
            }
    }
    raster->change([&] {
        for (const auto& [band, tiles] : bands) {
            writeBand(*raster, state->bands[size_t(band)], tiles);
            PloxRasterBandIO* storedBand = raster->getRasterBand(band);
            if (!storedBand->hasStats()) continue;
            // The stored statistics describe the old pixels, so the flag is cleared.
            storedBand->record().bandFlags &= ~QV_BAND_STATISTICS;
            raster->alter(storedBand);
        }
        for (const IntEnvelope& tiles : rangesOf(changedTiles)) {
            const auto x = [&](int32_t pixel) { return grid.x + (pixel - state->column) * grid.cellWidth; };
            const auto y = [&](int32_t pixel) { return grid.y - (pixel - state->row) * grid.cellHeight; };
            // The envelope runs from the first to the last pixel of the range, not to the next
            // tile: with a tile width of 128, tile column 2 spans pixels 256 to 383. The highest
            // row gives the lowest y.
            raster->buildPartialPyramid({x(tiles.minColumn * firstBand.tileWidth), y((tiles.maxRow + 1) * firstBand.tileHeight - 1),
                                         x((tiles.maxColumn + 1) * firstBand.tileWidth - 1), y(tiles.minRow * firstBand.tileHeight)});
        }
    });
    check(transaction.commit());
}

static thread_local TileStore::WriteBatch* batch;  // of this thread

// A thread has one current batch at a time: a second one would replace the first, and its end
// would leave the thread with none. A batch must be destroyed on the thread that created it.
TileStore::WriteBatch::WriteBatch(TileStore& tiles) : tiles(tiles) { batch = this; }
// Pieces not yet stored are dropped here, so Store must be called first.
TileStore::WriteBatch::~WriteBatch() { batch = nullptr; }
HRESULT TileStore::WriteBatch::Store() { return statusOf([&] { store(); }); }

void TileStore::WriteBatch::store() {
    if (!pieces.empty()) tiles.write(pieces);
    // Reached only if the write succeeded; after an exception the pieces are still in the batch.
    pieces.clear();
    bytes = 0;
}

void TileStore::WriteBatch::add(WrittenPixels&& piece) {
    constexpr size_t maxBytes = 64 << 20;
    PixelPlane& plane = piece.bandPlane.plane;
    const size_t pixelBytes = plane.count() * size_t(bytesPerPixel(plane.type)), maskBytes = plane.mask ? plane.maskBytes() : 0;
    // The whole plane is copied, pixels first and then the mask, because the caller may reuse its
    // memory once Write returns. The window's x and y thus stay valid in the copy.
    piece.memory.resize(pixelBytes + maskBytes);
    std::memcpy(piece.memory.data(), plane.data, pixelBytes);
    if (plane.mask) std::memcpy(piece.memory.data() + pixelBytes, plane.mask, maskBytes);
    // These pointers lead into the vector's heap memory, which stays where it is when the piece is
    // moved into the list or the list grows. Copying a piece would leave them pointing at the
    // original's memory.
    plane.data = piece.memory.data();
    if (plane.mask) plane.mask = piece.memory.data() + pixelBytes;
    bytes += sizeof piece + piece.memory.size();
    pieces.push_back(std::move(piece));
    // Limits the memory held to about 64 MiB plus the last piece. A large batch is therefore
    // stored in several transactions, and an error from an earlier piece can appear in a later
    // Write.
    if (bytes > maxBytes) store();
}

HRESULT TileStore::Write(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) {
    return statusOf([&] {
        // Only the full resolution can be written; the other levels are derived from it.
        if (window.level != 0) throw ComError(E_INVALIDARG);
        std::vector<WrittenPixels> pieces;
        for (const BandPlane& band : bands) pieces.push_back({window, band, x, y});
        // A batch collects only writes to its own store. Writes to another one on the same thread
        // take effect at once.
        if (!batch || &batch->tiles != this) return write(pieces);
        for (WrittenPixels& piece : pieces) batch->add(std::move(piece));
    });
}

}
