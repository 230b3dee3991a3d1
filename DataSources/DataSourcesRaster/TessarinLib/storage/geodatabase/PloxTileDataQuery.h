#pragma once
#include <vector>
#include "frame/api.h"
#include "storage/geodatabase/PloxRasterTile.h"

inline namespace tessarin {

// Iterates over the stored tiles of one band, level and range, row by row, and returns their encoded bytes. Fetches a few tiles at a time,
// so that nothing stays open between calls. One thread at a time. Failures are thrown as ComError.
class TESSARIN_API PloxTileDataQuery {
public:
    PloxTileDataQuery(ITable* blockTable, int32_t largestTile);  // longer tiles are skipped
    virtual ~PloxTileDataQuery();
    PloxTileDataQuery(const PloxTileDataQuery&) = delete;

    void start(int32_t bandId, int32_t level, const IntEnvelope& tiles);  // in stored tile numbers
    void startAll();  // every tile of the table, in the order of the keys
    const QvRasterTile* nextTile();  // null at the end; the bytes are valid until the next call

private:
    struct Entry { int32_t bandId, level, row, column; size_t at; int32_t length; };
    bool fetch();  // the next tiles; false at the end

    ComPtr<ITileRows> table;
    int32_t largestTile;
    int32_t bandId = 0, level = 0, nextRow = 1, lastRow = 0, minColumn = 0, maxColumn = 0;
    std::vector<PloxRasterTile::KeyRange> ranges;  // still to be read, the next one last
    std::vector<Entry> entries;
    std::vector<uint8_t> bytes;
    size_t position = 0;
    QvRasterTile tile{};
};

}
