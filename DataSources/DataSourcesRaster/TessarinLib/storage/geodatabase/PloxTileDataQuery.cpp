/*
 * Copies stored tiles into memory in batches and hands them out one at a time. nextTile serves the
 * current batch and calls fetch when it is used up; fetch turns tile rows into key ranges and
 * reads these until it has a tile or nothing is left. A range cut short by the batch limits goes
 * back on the list and is resumed behind its last key.
 */
#include "storage/geodatabase/PloxTileDataQuery.h"
#include <algorithm>
#include "storage/geodatabase/tableRows.h"

inline namespace tessarin {

namespace {

constexpr size_t tilesAtOnce = 64, bytesAtOnce = 4 << 20;

}

PloxTileDataQuery::PloxTileDataQuery(ITable* blockTable, int32_t largestTile)
    : table(query<ITileRows>(blockTable)), largestTile(largestTile) {
    if (!table) throw ComError(E_UNEXPECTED);
}

PloxTileDataQuery::~PloxTileDataQuery() = default;

void PloxTileDataQuery::start(int32_t band, int32_t newLevel, const IntEnvelope& tiles) {
    bandId = band;
    level = newLevel;
    nextRow = tiles.minRow;
    // An empty extent puts the last row before the next one, so that fetch ends at once.
    lastRow = tiles.isEmpty() ? tiles.minRow - 1 : tiles.maxRow;
    minColumn = tiles.minColumn;
    maxColumn = tiles.maxColumn;
    ranges.clear();
    entries.clear();
    position = 0;
}

void PloxTileDataQuery::startAll() {
    // The empty extent gives fetch no rows to turn into ranges, so the single range set below is
    // all it reads.
    start(0, 0, {1, 1, 0, 0});
    ranges = {{L"0", L"G"}};  // every key begins with a hexadecimal digit
}

bool PloxTileDataQuery::fetch() {
    entries.clear();
    bytes.clear();
    position = 0;
    while (entries.empty()) {
        if (ranges.empty()) {
            if (nextRow > lastRow) return false;
            ranges = PloxRasterTile::keyRanges(bandId, level, nextRow++, minColumn, maxColumn);
            // Ranges are taken from the back; reversing them keeps the order in which keyRanges
            // lists them.
            std::reverse(ranges.begin(), ranges.end());
        }
        const PloxRasterTile::KeyRange range = ranges.back();
        ranges.pop_back();
        String lastKey;  // the key at which reading was interrupted
        rasterRows::check(table->Read(range.first, range.last, [&](const TileRow& row) -> HRESULT {
            if (row.length >= 1 && row.length <= largestTile) {
                // Stores an offset, not a pointer, because bytes may move in memory while it
                // grows.
                entries.push_back({row.bandId, row.level, row.row, row.column, bytes.size(), row.length});
                bytes.insert(bytes.end(), row.data, row.data + row.length);
            }
            if (entries.size() < tilesAtOnce && bytes.size() < bytesAtOnce) return S_OK;
            lastKey = PloxRasterTile::generateKey(row.bandId, row.level, row.row, row.column);
            return S_FALSE;
        }));
        if (!lastKey.IsEmpty()) ranges.push_back({lastKey += L'!', range.last});  // "!" sorts before all characters of keys
    }
    return true;
}

const QvRasterTile* PloxTileDataQuery::nextTile() {
    if (position >= entries.size() && !fetch()) return nullptr;
    const Entry& entry = entries[position++];
    tile = {};
    tile.bandId = entry.bandId;
    tile.level = entry.level;
    tile.row = entry.row;
    tile.column = entry.column;
    tile.data = bytes.data() + entry.at;
    tile.length = entry.length;
    return &tile;
}

}
