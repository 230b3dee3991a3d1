#pragma once
#include "storage/geodatabase/PloxRasterInsert.h"

inline namespace tessarin {

// Puts a source into a raster that has pixels already. Invalid pixels of the source change nothing. Merge mode 2 only erases: it keeps the
// stored pixels under the source's valid ones, and takes nothing from it.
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
