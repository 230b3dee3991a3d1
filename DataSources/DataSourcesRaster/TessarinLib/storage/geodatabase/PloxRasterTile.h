#pragma once
#include <vector>
#include "frame/api.h"
#include "storage/geodatabase/engine.h"

inline namespace tessarin {

// A tile returned by a query. Its bytes belong to the query and are valid until the next tile.
class TESSARIN_API PloxRasterTile {
public:
    PloxRasterTile();
    virtual ~PloxRasterTile();
    PloxRasterTile(const PloxRasterTile&) = default;
    PloxRasterTile& operator=(const PloxRasterTile&) = default;

    void copy(const _QV_RasterTileRecord* tile);
    const QvRasterTile& record() const { return tile; }

    // The "block_key" of a tile. Rows and columns have four hexadecimal digits: tiles with larger numbers cannot be stored (isStorable).
    static String generateKey(int32_t bandId, int32_t level, int32_t row, int32_t column);
    static bool isStorable(int32_t level, int32_t row, int32_t column);

    // Keys sort negative columns from -1 downwards and before column 0, so a row of tiles needs one range of keys for each side of 0.
    struct KeyRange { String first, last; };
    static std::vector<KeyRange> keyRanges(int32_t bandId, int32_t level, int32_t row, int32_t minColumn, int32_t maxColumn);

private:
    QvRasterTile tile;
};

}
