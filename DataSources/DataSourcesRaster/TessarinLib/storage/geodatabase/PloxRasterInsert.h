#pragma once
#include <vector>
#include "frame/RasterStatusHelper.h"
#include "frame/api.h"
#include "storage/geodatabase/engine.h"

inline namespace tessarin {

class PloxRasterAttr;

// Cuts the pixels of a source into tiles of the raster's grid and stores them: block by block, each up to eight tiles wide and high, while
// encoder threads work on the tiles of the previous block. Tiles without a valid pixel are not stored. Failures are thrown as ComError,
// after all threads have ended.
class TESSARIN_API PloxRasterInsert : public PixelUtil {
public:
    PloxRasterInsert(PloxRasterAttr& attribute, const QvRasterBand* bands);
    virtual ~PloxRasterInsert();
    virtual void storeTiles();  // on the caller's thread
    virtual void storeTilesThreaded();
    PloxRasterInsert(const PloxRasterInsert&) = delete;

    _QV_RasterAttrRecord* record = nullptr;  // to be set before initFromReader and initFromImage; not owned
    void initFromReader();
    void initFromImage();  // reads the record's pixel block; E_FAIL without one

protected:
    struct Grid {  // position of the source in the tile grid
        int32_t firstColumn = 0, firstRow = 0;  // the tile that contains the first pixel of the source
        int32_t columnOffset = 0, rowOffset = 0;  // the position of this pixel in the tile
    };
    int32_t prepareTiles();  // reads the next block and returns its number of entries; 0 at the end
    void checkContinue();  // throws RASTER_E_CANCELLED
    virtual void combine(QvRasterTile&) {}  // PloxRasterUpdate merges the stored tile into the new one; length 0: store nothing

    PloxRasterAttr& attribute;
    const QvRasterBand* const bands;
    const RasterBand band;
    RasterTile codec;
    std::vector<QvRasterTile> entries;  // the tiles of the current block; length 0: no valid pixel
    bool updates = false;  // the raster already has tiles

private:
    class Encoders;
    Grid computeTileOffsets(const QvEnvelope& extent) const;
    void checkInterleave();
    void cutTile(int32_t plane, int32_t row, int32_t column);

    bool fromBlock = false;  // the record's pixel block is the source
    int32_t mergeMode = 0, fillByte = 0;
    int32_t sourceWidth = 0, sourceHeight = 0, sourceBands = 0;
    int32_t sourceLayout = 0, bandLayout = 0;
    Grid grid;
    int32_t tileColumns = 0, tileRows = 0;  // number of tiles with pixels of the source
    int32_t tilesPerSide = 8, blocksAcross = 0, blocksDown = 0;
    int32_t blockColumn = 0, blockRow = 0, currentBand = 0;  // currentBand -1: all blocks are done
    QvPixelBlock block;
    MemBuffer tileBuffer;
    RasterStatusHelper status;
};

}
