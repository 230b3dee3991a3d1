/*
 * Builds image pyramids by reading a raster in strips and halving the result level by level.
 * BandReader delivers 16-bit pixels of one band, either at full resolution or from a stored level.
 * The direct way halves each strip as it arrives, so that the full image is never held in memory.
 * The other way reads a whole stored level first. Both then fill the remaining levels with
 * ReducePyramidLevel and drop level 1, which only serves as an intermediate step.
 */
#include "photogrammetry/cameras/stereo/PyramidLevels.h"
#include <algorithm>
#include <cstring>
#include <new>
#include "pixelops/PixelLoop.h"
#include "pixelops/conversion.h"

inline namespace tessarin {

namespace NORV {

namespace {

using Buffer = std::unique_ptr<uint16_t[]>;

// The pixels are not initialised, so the caller must fill them all. Throws if memory runs out,
// unlike the allocation in ReducePyramidLevel.
Buffer newBuffer(int64_t width, int64_t height) { return Buffer(new uint16_t[size_t(std::max<int64_t>(width * height, 0))]); }

// The pixels that have neighbours on all sides. Each target pixel lies on an odd column of the middle row.
PIXEL_LOOP void halveRow(const uint16_t* __restrict above, const uint16_t* __restrict middle, const uint16_t* __restrict below,
                         int32_t count, uint16_t* __restrict target) {
    // Reads 2 * count + 1 pixels from each of the three rows.
    for (int32_t i = 0; i < count; ++i) {
        const uint32_t edges = uint32_t(above[2 * i]) + above[2 * i + 2] + below[2 * i] + below[2 * i + 2];
        const uint32_t sides = uint32_t(above[2 * i + 1]) + middle[2 * i] + middle[2 * i + 2] + below[2 * i + 1];
        // The weights add up to 16; adding 8 before the shift rounds to nearest. Even 16 * 65535 +
        // 8 fits in 32 bits.
        target[i] = uint16_t((4 * uint32_t(middle[2 * i + 1]) + 2 * sides + edges + 8) >> 4);
    }
}

// Fills the levels from + 1 to `to`; level `from` must already be filled. Existing buffers are
// reused, so they must have the given sizes, and each size must be half the previous one, rounded
// down, because ReducePyramidLevel computes it that way itself.
void halveLevels(Buffer* levelPixels, const int32_t* widths, const int32_t* heights, int32_t from, int32_t to) {
    for (int32_t level = from; level < to; ++level) {
        if (!levelPixels[level + 1]) levelPixels[level + 1] = newBuffer(widths[level + 1], heights[level + 1]);
        uint16_t* target = levelPixels[level + 1].get();
        int32_t width = 0, height = 0;
        ReducePyramidLevel(levelPixels[level].get(), &target, widths[level], heights[level], &width, &height);
    }
}

}

// Target pixels are centred on the odd columns and rows: a width of 5 gives centres 1 and 3, and
// so does a width of 4, where column 3 has no right neighbour. Sizes are passed by value, so the
// output pointers may refer to the caller's own width and height.
int16_t ReducePyramidLevel(const uint16_t* source, uint16_t** target, int32_t width, int32_t height, int32_t* targetWidth,
                           int32_t* targetHeight) {
    const int32_t columns = width / 2, rows = height / 2;
    if (!*target) *target = new (std::nothrow) uint16_t[size_t(columns) * size_t(rows)]();
    if (!*target) return 1;
    *targetWidth = columns;
    *targetHeight = rows;
    // If the size is even, the last pixel has no neighbour after it: the weights there are omitted.
    const bool cutRight = width % 2 == 0, cutBelow = height % 2 == 0;
    // The last column of an even width is computed separately at the end of each row.
    const int32_t fullColumns = columns - cutRight;
    for (int32_t row = 0; row < rows; ++row) {
        const uint16_t *const middle = source + size_t(2 * row + 1) * size_t(width), *const above = middle - width,
                              *const below = middle + width;
        uint16_t* const out = *target + size_t(row) * size_t(columns);
        const bool isLast = cutBelow && row == rows - 1;
        // In the last row of an even height, `below` points past the image and must not be read.
        if (!isLast) halveRow(above, middle, below, fullColumns, out);
        else
            for (int32_t i = 0; i < fullColumns; ++i) {
                const uint16_t *const m = middle + 2 * i, *const a = above + 2 * i;
                // Without the row below, the weights add up to 4 + 2 * 3 + 2 = 12, and 6 is half
                // of that for rounding.
                out[i] = uint16_t((4u * m[1] + 2u * (a[1] + m[0] + m[2]) + a[0] + a[2] + 6) / 12);
            }
        if (!cutRight || columns == 0) continue;
        // Starts at the left neighbour of the last column, so m[1] is the final pixel of the row.
        // The weights are 12 without a column on the right, and 4 + 2 * 2 + 1 = 9 if the row below
        // is missing too.
        const uint16_t *const m = middle + width - 2, *const a = above + width - 2, *const b = below + width - 2;
        out[columns - 1] = uint16_t(isLast ? (4u * m[1] + 2u * (a[1] + m[0]) + a[0] + 4) / 9
                                           : (4u * m[1] + 2u * (a[1] + b[1] + m[0]) + a[0] + b[0] + 6) / 12);
    }
    return 0;
}

// Must succeed before read(). The caller's index is corrected as well, so that it knows which band
// is used.
HRESULT BandReader::open(int32_t& bandIndex) {
    const auto properties = query<IRasterProps>(raster);
    const auto collection = query<IRasterBandCollection>(raster);
    if (!properties || !collection) return E_FAIL;
    RETURN_IF_FAILED(properties->get_PixelType(&type));
    RETURN_IF_FAILED(collection->get_Count(&bands));
    if (bandIndex >= bands) bandIndex = 0;
    band = bandIndex;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_PixelBlock, block));
    return HxCreateInstance(CLSID_Pnt, corner);
}

HRESULT BandReader::read(int32_t column, int32_t row, int32_t width, int32_t height, uint16_t* target, int32_t level) {
    if (width != blockWidth || height != blockHeight) {
        // Forgets the old size first: if Initialize fails, the next call must not take the block
        // for a usable one.
        blockWidth = blockHeight = 0;
        if (block->Initialize(bands, width, height, type) != S_OK) return E_FAIL;
        blockWidth = width;
        blockHeight = height;
    }
    const auto pixels = query<IPixelBlock>(block);
    RETURN_IF_FAILED(corner->PutCoords(column, row));
    // A level above 0 needs a reader; GetRasterPixelByPyramidRead checks this beforehand. Column
    // and row then count pixels of that level.
    const HRESULT code = level > 0 ? reader->ReadPyramidBlock(corner.get(), level, raster.get(), pixels.get())
                         : reader  ? reader->ReadRasterBlock(corner.get(), raster.get(), pixels.get())
                                   : raster->Read(corner.get(), pixels.get());
    const PixelPlane plane = planeOf(pixels.get(), band);
    // The plane must have the requested size, because its pixel count decides how much is written
    // to `target`.
    if (code != S_OK || !plane || plane.width != width || plane.height != height) return E_FAIL;
    if (plane.type == rstPixelU16 && plane.values == 1) {
        std::memcpy(target, plane.data, plane.count() * sizeof(uint16_t));
        return S_OK;
    }
    return Convert(plane.data, target, plane.type, rstPixelU16, int32_t(plane.count()), 0, plane.values, 1) < 0 ? E_FAIL : S_OK;
}

HRESULT GetRasterPixelByDirectRead(IRasterDataset3* reader, IRaster* raster, Buffer* levelPixels, const int32_t* levelWidths,
                                   const int32_t* levelHeights, int32_t topLevel, int32_t& band) {
    if (topLevel < 2) return S_OK;
    return guarded([&]() -> HRESULT {
        BandReader pixels(raster, reader);
        RETURN_IF_FAILED(pixels.open(band));
        const int32_t width = levelWidths[0], height = levelHeights[0];
        levelPixels[1] = newBuffer(levelWidths[1], levelHeights[1]);

        // Strips have an odd height and share a row, so that each of their halved rows has its neighbours. Only the image's last row may
        // lack one, as when the whole image is halved at once.
        const int32_t stripHeight = std::max(height / (1 << (topLevel - 1)) | 1, 3);
        const Buffer strip = newBuffer(width, stripHeight);
        uint16_t* target = levelPixels[1].get();
        // Consecutive strips share one row. With 1000 rows and topLevel 4 a strip has 125 rows,
        // the step is 124, and each full strip yields 62 halved rows. The minimum strip of 3 keeps
        // the step at 2 or more, so the loop advances. A single remaining row yields nothing, so
        // it is not read.
        for (int32_t row = 0; row + 1 < height; row += stripHeight - 1) {
            const int32_t rows = std::min(stripHeight, height - row);
            int32_t halfWidth = 0, halfHeight = 0;
            RETURN_IF_FAILED(pixels.read(0, row, width, rows, strip.get()));
            // `target` is not null, so the halved strip goes straight into level 1, behind the
            // rows of the strips before it.
            ReducePyramidLevel(strip.get(), &target, width, rows, &halfWidth, &halfHeight);
            target += size_t(halfWidth) * size_t(halfHeight);
        }
        halveLevels(levelPixels, levelWidths, levelHeights, 1, topLevel);
        levelPixels[1].reset();
        return S_OK;
    });
}

HRESULT GetRasterPixelByPyramidRead(IRasterDataset3* reader, IRaster* raster, Buffer* levelPixels, const int32_t* levelWidths,
                                    const int32_t* levelHeights, int32_t topLevel, int32_t readLevel, int32_t& band) {
    if (topLevel < 2) return S_OK;
    // With topLevel 2 no readLevel is accepted.
    if (!reader || readLevel < 1 || readLevel > topLevel - 2) return E_FAIL;
    return guarded([&]() -> HRESULT {
        BandReader pixels(raster, reader);
        RETURN_IF_FAILED(pixels.open(band));
        const int32_t width = levelWidths[readLevel], height = levelHeights[readLevel];
        // Level 1 is allocated anew because it is released at the end; a buffer for a higher level
        // is kept and reused.
        if (readLevel == 1 || !levelPixels[readLevel]) levelPixels[readLevel] = newBuffer(width, height);

        constexpr int32_t minStripHeight = 12;  // fewer remaining rows are read with the last strip
        const int32_t stripHeight = std::max(height / (1 << (topLevel - readLevel - 1)), 1);
        // These strips need no shared row, since halving starts only when the level is complete.
        // With 215 rows, readLevel 1 and topLevel 4, the strip height is 53; the strips have 53,
        // 53, 53 and 56 rows, as the 3 left over join the last one.
        for (int32_t row = 0, rows = 0; row < height; row += rows) {
            const int32_t rowsLeft = height - row;
            rows = rowsLeft - stripHeight < minStripHeight ? rowsLeft : stripHeight;
            RETURN_IF_FAILED(pixels.read(0, row, width, rows, levelPixels[readLevel].get() + size_t(row) * size_t(width), readLevel));
        }
        halveLevels(levelPixels, levelWidths, levelHeights, readLevel, topLevel);
        if (readLevel == 1) levelPixels[1].reset();
        return S_OK;
    });
}

HRESULT GetRasterPixelMinMaxRange(const uint16_t* pixels, int32_t width, int32_t height, double& minimum, double& contrast) {
    const size_t count = size_t(width) * size_t(height);
    if (!pixels || count == 0) return E_FAIL;
    uint16_t lowest = pixels[0], highest = pixels[0];
    for (size_t i = 0; i < count; ++i) {
        lowest = std::min(lowest, pixels[i]);
        highest = std::max(highest, pixels[i]);
    }
    minimum = lowest;
    // Values from 1000 to 3000 give a contrast of 40.
    contrast = highest > lowest ? 0.02 * (highest - lowest) : 1.0;
    return S_OK;
}

}

}
