/*
 * Queries the block table for one selected band at a time and decodes the tiles it returns. start
 * must come before nextTile, which moves to the next band whenever the current query runs out.
 * Callers count tiles from the level's first tile but the table uses grid numbers, so start adds
 * the offsets to the range and nextTile takes them off again.
 */
#include "storage/geodatabase/PloxRasterTileQuery.h"
#include <algorithm>

inline namespace tessarin {

PloxRasterTileQuery::PloxRasterTileQuery(ITable* blockTable, std::vector<QvRasterBand> allBands)
    : bands(std::move(allBands)), codec(RasterBand(bands.at(0))), query(blockTable, codec.maximumBytes()) {}

PloxRasterTileQuery::~PloxRasterTileQuery() = default;

void PloxRasterTileQuery::start(const PloxRasterConstraint& newConstraint) {
    if (newConstraint.level < 0) throw ComError(E_INVALIDARG);
    constraint = newConstraint;
    // An empty list is replaced by the numbers of all bands, so nextBand has just one case.
    if (constraint.getBands().empty()) {
        std::vector<int32_t> numbers;
        for (const QvRasterBand& band : bands) numbers.push_back(band.sequenceNumber);
        constraint.setBands(int32_t(numbers.size()), numbers.data());
    }
    tiles = RasterBand(bands[0]).getBlockExtentByLevel(newConstraint.level);
    columnOffset = tiles.minColumn;
    rowOffset = tiles.minRow;
    if (constraint.hasEnvelope()) {
        constraint.getEnvelope(tiles.minColumn, tiles.minRow, tiles.maxColumn, tiles.maxRow);
        // With a first stored column of 5, the caller's columns 0 to 3 become 5 to 8.
        tiles = {tiles.minColumn + columnOffset, tiles.minRow + rowOffset, tiles.maxColumn + columnOffset, tiles.maxRow + rowOffset};
    }
    bandIndex = 0;
    // The reversed range holds no tile, so the first nextTile finds nothing and goes to nextBand.
    query.start(0, 0, {1, 1, 0, 0});
}

bool PloxRasterTileQuery::nextBand() {
    const std::vector<int32_t>& numbers = constraint.getBands();
    while (bandIndex < numbers.size()) {
        const int32_t number = numbers[bandIndex++];
        const auto band = std::find_if(bands.begin(), bands.end(), [&](const QvRasterBand& item) { return item.sequenceNumber == number; });
        // A number without a matching band is passed over without an error.
        if (band == bands.end()) continue;
        query.start(band->bandId, constraint.level, tiles);
        return true;
    }
    return false;
}

const QvRasterTile* PloxRasterTileQuery::nextTile() {
    for (;;) {
        const QvRasterTile* storedTile = query.nextTile();
        if (!storedTile) {
            if (!nextBand()) return nullptr;
            continue;
        }
        tile = *storedTile;
        tile.row -= rowOffset;
        tile.column -= columnOffset;
        tile.bandTypes = bands[0].bandTypes;
        tile.pixelCount = bands[0].tileWidth * bands[0].tileHeight;
        tile.pixelBytes = codec.pixelBytes();
        tile.data = decoded.allocate(codec.pixelAndMaskBytes());
        tile.length = codec.decode(storedTile->data, storedTile->length, tile.data);
        if (tile.length > 0) return &tile;
    }
}

}
