#pragma once
#include "storage/geodatabase/PloxRasterInsert.h"

inline namespace tessarin {

// Writes a source over a region of a raster that has tiles already: where the new pixels are invalid, the stored ones stay. In merge mode 2
// it is the other way round: stored pixels stay only where the new ones are valid, and nothing is added.
class TESSARIN_API PloxRasterUpdate : public PloxRasterInsert {
public:
    // previousBands: as they were before they grew.
    PloxRasterUpdate(PloxRasterAttr& attribute, const QvRasterBand* bands, const QvRasterBand* previousBands);

protected:
    void combine(QvRasterTile& tile) override;

private:
    int32_t fetchStored(const QvRasterTile& tile);  // the tile in its place, decoded; its length, 0 when there is none

    const IntEnvelope existing;  // the tiles of the raster before
    MemBuffer stored;
};

}
