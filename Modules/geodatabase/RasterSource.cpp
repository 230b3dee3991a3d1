/*
 * Feeds the pixels of a raster to the storage engine on demand. Describe registers a static
 * callback and this object in the engine's record. When the callback is called for a block, it
 * passes the request to fill, which reads the matching window, converts it to the stored pixel
 * type if needed, and copies values and mask bits into the block. Describe also finds out whether
 * NoData is lost, which changes the masks that fill uses, so it has to run before the first read.
 */
#include "Modules/geodatabase/RasterSource.h"
#include <algorithm>
#include "Modules/raster/BlockSampler.h"
#include "frame/frame.h"
#include "pixelops/MaskBits.h"
#include "pixelops/pixelops.h"
#include "quv/PackedPixels.h"
#include "storage/geodatabase/tableRows.h"

inline namespace tessarin {

using namespace rasterRows;

RasterSource::RasterSource(IRaster* raster, rstPixelType storedType, int32_t width, int32_t height)
    : raster(raster), storedType(storedType), width(width), height(height), progress(RasterUtil::LoadStringW(RasterUtil::SavingText)) {}

// record.compression must be set before this call, because it helps to decide whether NoData is
// lost.
void RasterSource::Describe(_QV_RasterAttrRecord& record, int32_t bands) {
    record.reader = read;
    record.readerContext = record.source = this;
    if (bands > 1 && storedType >= rstPixelU8) record.options |= 1 << 3;  // all bands of a block in one read
    Variant noData;
    query<IRasterProps>(raster)->get_NoDataValue(noData.Out());
    losesNoData = record.compression == QV_COMPRESSION_JPEG && (storedType == rstPixelU8 || storedType == rstPixelS8) && !noData.IsEmpty();
}

// Turns exceptions from fill into a status code, so that none passes through the engine's
// callback. Success codes other than zero are returned as 0.
int32_t RasterSource::read(void* context, int32_t x, int32_t y, int32_t columnOffset, int32_t rowOffset, int32_t band,
                           QvPixelBlock& block) {
    const HRESULT result = statusOf([&] { static_cast<RasterSource*>(context)->fill(x, y, columnOffset, rowOffset, band, block); });
    return FAILED(result) ? result : 0;
}

void RasterSource::fill(int32_t x, int32_t y, int32_t columnOffset, int32_t rowOffset, int32_t band, QvPixelBlock& block) {
    // Clips the request to the raster and to the block: with width 1000, x 896 and a block of 128
    // columns at offset 0, 104 columns are read.
    const int32_t columns = std::min(width - x, block.width() - columnOffset), rows = std::min(height - y, block.height() - rowOffset);
    if (columns < 1 || rows < 1) return;
    if (!std::exchange(started, true)) progress.FireStart(0, height);
    if (progress.FirePosition(y) != S_OK) throw ComError(RASTER_E_CANCELLED);

    ComPtr<IPnt> size, corner;
    ComPtr<IPixelBlock> pixels;
    check(HxCreateInstance(CLSID_Pnt, size));
    check(HxCreateInstance(CLSID_Pnt, corner));
    check(size->PutCoords(columns, rows));
    check(corner->PutCoords(x, y));
    check(raster->CreatePixelBlock(size.get(), &pixels));
    check(raster->Read(corner.get(), pixels.get()));
    int32_t planes = 0;
    rstPixelType type = rstPixelUnknown;
    check(pixels->get_Planes(&planes));
    check(pixels->get_PixelType(0, &type));
    if (type != storedType) {
        ComPtr<IPixelBlock> convertedBlock;
        check(makeBlock(planes, columns, rows, storedType, convertedBlock));
        check(Convert(query<IPixelBlock3>(pixels).get(), query<IPixelBlock3>(convertedBlock).get(), 0));
        pixels = convertedBlock;
    }
    const PixelPlane firstPlane = planeOf(pixels.get(), 0);
    // Unites the masks of all planes in the first one, so a pixel missing in band 0 but present in
    // band 1 counts as present.
    for (int32_t i = 1; losesNoData && i < planes; ++i)
        MaskBits::combine<MaskBits::United>(firstPlane.mask, 0, planeOf(pixels.get(), i).mask, 0, firstPlane.count());
    const int32_t bandsPerPlane = block.pixelType() == 3 * 8 << 3 ? 3 : 1;  // interleaved bands have one plane, and a mask for all
    for (int32_t i = 0; i < block.planes() * bandsPerPlane; ++i) {
        // A negative band requests all bands, so plane i is taken.
        const PixelPlane plane = planeOf(pixels.get(), band < 0 ? i : band);
        if (!plane || plane.width < columns || plane.height < rows) throw ComError(E_FAIL);
        const int32_t targetPlane = i / bandsPerPlane, bandInPlane = i % bandsPerPlane;
        uint8_t *const mask = block.mask(targetPlane), *const sourceMask = losesNoData ? firstPlane.mask : plane.mask;
        quv::visitPixels(block.pixelType(), block.pixels(targetPlane), [&](const auto& view) {
            using Value = typename std::decay_t<decltype(view)>::Value;
            for (int32_t row = 0; row < rows; ++row) {
                const int64_t to = int64_t(row + rowOffset) * block.width() + columnOffset;
                const size_t from = size_t(row) * size_t(plane.width);
                for (int32_t k = 0; k < columns; ++k) view.set((to + k) * bandsPerPlane + bandInPlane, plane.as<Value>()[from + size_t(k)]);
                // Only the first interleaved band sets the mask bits. Setting them again for the
                // next band would undo what the earlier band's mask had cleared.
                if (bandInPlane == 0) MaskBits::fill(mask, size_t(to), size_t(columns), true);
                if (sourceMask) MaskBits::combine<MaskBits::Intersected>(mask, size_t(to), sourceMask, from, size_t(columns));
            }
        });
    }
}

}
