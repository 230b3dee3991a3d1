#pragma once
#include "storage/geodatabase/PloxRasterInsert.h"

inline namespace tessarin {

// Writes a source into a raster that already has pixels. Invalid pixels of the source have no effect, except in merge mode 2: this copies
// nothing, but erases the stored pixels where the source is invalid.
class TESSARIN_API PloxRasterUpdate : public PloxRasterInsert {
public:
    // previousBands: the bands before the raster grew.
    PloxRasterUpdate(PloxRasterAttr& attribute, const QvRasterBand* bands, const QvRasterBand* previousBands);

protected:
    void combine(QvRasterTile& tile) override;

private:
    int32_t fetchStored(const QvRasterTile& tile);  // decodes the stored tile at the same position; returns its length, 0 if there is none

    const IntEnvelope existing;  // the tiles of the raster before the update
    MemBuffer stored;
};

}
