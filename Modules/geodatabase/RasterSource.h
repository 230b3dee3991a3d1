#pragma once
#include "frame/RasterStatusHelper.h"
#include "storage/geodatabase/geodatabase.h"

inline namespace tessarin {

// Hands the pixels of a raster to the storage engine, converted to the pixel type that is stored, and tells how far it is. What goes
// wrong comes back as the engine's failure, with the code that the raster gave.
class RasterSource {
public:
    RasterSource(IRaster* raster, rstPixelType storedType, int32_t width, int32_t height);
    // Makes it the reader of a raster to be written. The source must outlive the writing.
    void Describe(_QV_RasterAttrRecord& record, int32_t bands);
    IRaster* Raster() const { return raster.get(); }
    // Its NoData value is not stored: JPEG would change it, and turn other pixels into it. The tiles miss what all bands lack.
    bool LosesNoData() const { return losesNoData; }

private:
    static int32_t read(void* context, int32_t x, int32_t y, int32_t columnOffset, int32_t rowOffset, int32_t band, QvPixelBlock& block);
    void fill(int32_t x, int32_t y, int32_t columnOffset, int32_t rowOffset, int32_t band, QvPixelBlock& block);

    const ComPtr<IRaster> raster;
    const rstPixelType storedType;
    const int32_t width, height;
    RasterStatusHelper status;
    bool started = false, losesNoData = false;
};

}
