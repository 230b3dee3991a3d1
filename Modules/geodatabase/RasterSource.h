#pragma once
#include "frame/RasterStatusHelper.h"
#include "storage/geodatabase/geodatabase.h"

inline namespace tessarin {

// Passes the pixels of a raster to the storage engine, converted to the stored pixel type, and reports progress. Failures are returned as
// those of the engine, with the raster's error code.
class RasterSource {
public:
    RasterSource(IRaster* raster, rstPixelType storedType, int32_t width, int32_t height);
    // Sets this object as the reader in the record of a raster that is to be written. The object must exist until writing has ended.
    void Describe(_QV_RasterAttrRecord& record, int32_t bands);
    IRaster* Raster() const { return raster.get(); }
    // Whether the raster's NoData value is not stored: JPEG compression would change it, and change other values to it. In the
    // tiles, a pixel is then missing only if it is missing in all bands.
    bool LosesNoData() const { return losesNoData; }

private:
    static int32_t read(void* context, int32_t x, int32_t y, int32_t columnOffset, int32_t rowOffset, int32_t band, QvPixelBlock& block);
    void fill(int32_t x, int32_t y, int32_t columnOffset, int32_t rowOffset, int32_t band, QvPixelBlock& block);

    const ComPtr<IRaster> raster;
    const rstPixelType storedType;
    const int32_t width, height;
    RasterStatusHelper progress;
    bool started = false, losesNoData = false;
};

}
