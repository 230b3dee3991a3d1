#pragma once
#include "storage/geodatabase/engine.h"

inline namespace tessarin {

class PloxRasterAttr;

// Builds complete levels of a stored band.
class ImagePyramid : public Pyramid {
public:
    ImagePyramid(const QvRasterBand& band, PloxRasterAttr& attribute) : Pyramid(band), attribute(attribute) {}
    using Pyramid::build;
    int32_t tileExists(const IntEnvelope& tiles, int32_t level) override;
    void storeTile(const RasterTileData& data, const RasterBand& band, int32_t row, int32_t column, int32_t level) override;
    RasterTileData* getTileArray(const IntEnvelope& tiles, int32_t level) override;

protected:
    PloxRasterAttr& attribute;
};

// Rebuilds the tiles above a changed region and uses the stored ones elsewhere.
class PartialImagePyramid final : public ImagePyramid {
public:
    PartialImagePyramid(const QvRasterBand& band, PloxRasterAttr& attribute, const IntEnvelope& changedTiles);  // of level 0
    void build(int32_t stopLevel) override;  // the levels 1 to stopLevel
    void build(const IntEnvelope& tiles, int32_t sourceLevel, int32_t targetLevel, RasterTileData& out) override;

private:
    const IntEnvelope changed;
};

}
