#pragma once
#include <vector>
#include "frame/api.h"
#include "storage/geodatabase/PloxRasterConstraint.h"
#include "storage/geodatabase/PloxTileDataQuery.h"

inline namespace tessarin {

// Reads the tiles that a constraint selects, one band after the other and each from the top row down. Skips empty and damaged tiles.
// Failures are thrown as ComError.
class TESSARIN_API PloxRasterTileQuery {
public:
    PloxRasterTileQuery(ITable* blockTable, std::vector<QvRasterBand> bands);  // at least one band
    virtual ~PloxRasterTileQuery();
    PloxRasterTileQuery(const PloxRasterTileQuery&) = delete;

    void start(const PloxRasterConstraint& constraint);  // without an envelope: all tiles of the level
    const QvRasterTile* nextTile();  // decoded, numbered from the band's first tile; null at the end. Bytes are valid until the next call

private:
    bool nextBand();

    const std::vector<QvRasterBand> bands;
    PloxRasterConstraint constraint;
    RasterTile codec;
    PloxTileDataQuery query;
    MemBuffer decoded;
    IntEnvelope tiles{1, 1, 0, 0};
    int32_t columnOffset = 0, rowOffset = 0;  // stored numbers of the level's first tile
    size_t bandIndex = 0;
    QvRasterTile tile{};
};

}
