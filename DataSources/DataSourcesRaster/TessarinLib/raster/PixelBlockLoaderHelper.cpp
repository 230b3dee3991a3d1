/*
 * Brings the pixels and masks of a block into the layout for storage. Init must come first; it
 * takes the size and the type of plane 0 for all planes and rewinds. NextRows then hands out chunk
 * after chunk, pointing into the source block where its layout already fits and otherwise into
 * buffers that later calls overwrite. CopyWindow does not depend on that position and keeps one
 * block of a single plane for windows of equal size and type.
 */
#include "raster/PixelBlockLoaderHelper.h"

#include <algorithm>
#include <cstring>
#include "raster/BitMask.h"

inline namespace tessarin {

namespace {

// The shift relies on the values 0, 1 and 2 of the three smallest types, which give 1, 2 and 4
// bits.
int32_t packedBits(rstPixelType type) { return type >= rstPixelU1 && type <= rstPixelU4 ? 1 << type : 8 * bytesPerPixel(type); }

// Packs pixels of 1, 2 or 4 bits, which take a byte each; the first pixel gets the highest bits. With 1 bit, all values except 0 become 1.
void packRow(const uint8_t* pixels, int32_t count, int32_t bits, uint8_t* packed) {
    const uint8_t valueMask = uint8_t((1 << bits) - 1);
    // The pixels are combined by OR, so the bytes must start at 0. This also clears the unused
    // bits at the end of the row.
    std::memset(packed, 0, (int64_t(count) * bits + 7) / 8);
    for (int32_t i = 0; i < count; ++i) {
        const uint8_t value = bits == 1 ? pixels[i] != 0 : pixels[i] & valueMask;
        const int64_t position = int64_t(i) * bits;
        // With 2 bits, the pixels 1, 2, 3, 0 are shifted by 6, 4, 2 and 0 and give the byte 0x6C.
        packed[position / 8] |= uint8_t(value << (8 - bits - position % 8));
    }
}

}

HRESULT PixelBlockLoaderHelper::Init(IPixelBlock* newSource, int32_t newFillMode) {
    if (!newSource) return E_INVALIDARG;
    RETURN_IF_FAILED(newSource->get_Width(&columns));
    RETURN_IF_FAILED(newSource->get_Height(&rows));
    RETURN_IF_FAILED(newSource->get_Planes(&planes));
    RETURN_IF_FAILED(newSource->get_PixelType(0, &type));
    source = newSource;
    fillMode = newFillMode;
    currentRow = currentPlane = 0;
    return S_OK;
}

HRESULT PixelBlockLoaderHelper::NextRows(int32_t* pixelBytes, const uint8_t** pixels, int32_t* maskBytes, const uint8_t** mask) {
    if (!pixelBytes || !pixels || !maskBytes || !mask) return E_POINTER;
    *pixelBytes = *maskBytes = 0;
    *pixels = *mask = nullptr;
    // The step to the next plane waits until the next call, so a chunk does not mix rows of two
    // planes.
    if (currentRow >= rows) {
        currentRow = 0;
        ++currentPlane;
    }
    // The end is not an error: callers recognise it by the null pointers and zero sizes set above.
    if (currentPlane >= planes) return S_OK;
    const PixelPlane plane = planeOf(source.get(), currentPlane);
    const int32_t bits = packedBits(type);
    // A type without a size has to be refused here, since rowBytes would be 0 and is a divisor
    // below.
    if (!plane || bits == 0) return E_FAIL;

    // Every row is padded to whole bytes: 10 pixels of 2 bits are 20 bits and take 3 bytes.
    const int64_t rowBytes = (int64_t(bits) * columns + 7) / 8;
    const int32_t maxRows = int32_t(std::max<int64_t>(1, INT32_MAX / rowBytes));  // counts have 31 bits
    const int32_t count = std::min({rows - currentRow, rowsPerChunk > 0 ? rowsPerChunk : rows, maxRows});
    *pixelBytes = int32_t(rowBytes * count);
    *pixels = plane.as<uint8_t>() + int64_t(bytesPerPixel(type)) * currentRow * columns;
    // The block holds such pixels in a byte each, so source rows are `columns` bytes apart and
    // packed rows `rowBytes`.
    if (bits < 8) {
        packBuffer.resize(*pixelBytes);
        for (int32_t row = 0; row < count; ++row)
            packRow(*pixels + int64_t(row) * columns, columns, bits, packBuffer.data() + row * rowBytes);
        *pixels = packBuffer.data();
    }

    *maskBytes = int32_t((int64_t(count) * columns + 7) / 8);
    // Mask rows follow each other without padding. With 10 columns, row 4 starts at bit 40 and the
    // mask can be used from byte 5 on; row 3 starts at bit 30, so its bits must be moved to a byte
    // boundary.
    const int64_t firstBit = int64_t(currentRow) * columns;
    if (plane.mask && firstBit % 8 == 0) {
        *mask = plane.mask + firstBit / 8;
    } else {
        // Set bits mean valid, so a plane without a mask is reported as entirely valid.
        maskBuffer.assign(*maskBytes, 0xFF);
        if (plane.mask)
            BitMask(columns, count, maskBuffer.data(), false)
                .Copy(BitMask(columns, rows, plane.mask, false), 0, 0, 0, currentRow, columns, count);
        *mask = maskBuffer.data();
    }
    currentRow += count;
    return S_OK;
}

HRESULT PixelBlockLoaderHelper::CopyWindow(int32_t sourceColumn, int32_t sourceRow, int32_t width, int32_t height, int32_t column,
                                           int32_t row, int32_t plane, IPixelBlock** result) {
    RETURN_IF_FAILED(answer(nullptr, result));
    PixelPlane target = planeOf(window.get(), 0);
    // The type is compared separately, because a plane of the same size may hold pixels of another
    // type.
    if (!target || target.width != width || target.height != height || windowType != type) {
        window.reset();
        ComPtr<IPixelBlockInit> block;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_PixelBlock, block));
        RETURN_IF_FAILED(block->Initialize(1, width, height, type));
        window = query<IPixelBlock>(block);
        windowType = type;
        target = planeOf(window.get(), 0);
    }
    const PixelPlane from = planeOf(source.get(), plane);
    if (!from || !target.mask) return E_FAIL;

    const int64_t bytes = bytesPerPixel(type);
    // A reused block still holds the previous window. Pixels that the copy does not reach become
    // 0, and the fill mode decides whether they count as valid.
    std::memset(target.data, 0, target.count() * bytes);
    BitMask targetMask(width, height, target.mask, false);
    if (fillMode == 2) targetMask.SetAllValid();
    else targetMask.SetAllInvalid();

    // A window that begins outside the source or the target is clipped in both.
    const auto clip = [](int32_t& first, int32_t& second) { if (first < 0) { second -= first; first = 0; } };
    // A source column of -2 with target column 0 becomes source 0 and target 2. The second call
    // does the same for a negative target, after which neither is below 0.
    clip(sourceColumn, column);
    clip(column, sourceColumn);
    clip(sourceRow, row);
    clip(row, sourceRow);
    const int32_t copiedColumns = std::min(width - column, from.width - sourceColumn),
                  copiedRows = std::min(height - row, from.height - sourceRow);
    // The counts are 0 or negative if the window misses the source; the block is then returned
    // with nothing but the fill.
    if (copiedColumns > 0 && copiedRows > 0) {
        for (int32_t i = 0; i < copiedRows; ++i)
            std::memcpy(target.as<uint8_t>() + (int64_t(row + i) * width + column) * bytes,
                        from.as<uint8_t>() + (int64_t(sourceRow + i) * from.width + sourceColumn) * bytes, copiedColumns * bytes);
        if (from.mask)
            targetMask.Copy(BitMask(from.width, from.height, from.mask, false), column, row, sourceColumn, sourceRow, copiedColumns,
                            copiedRows);
        else targetMask.SetValid(column, row, copiedColumns, copiedRows);
    }
    return window.copyTo(result);
}

HRESULT PixelBlockLoaderHelper::GetPlaneArrays(IPixelBlock* block, int32_t plane, VARIANT* pixels, VARIANT* mask) {
    if (!block || !pixels || !mask) return E_POINTER;
    int32_t count = 0;
    const auto arrays = query<IPixelBlock3>(block);
    if (!arrays || FAILED(arrays->get_Planes(&count)) || plane < 0 || plane >= count) return E_FAIL;
    RETURN_IF_FAILED(arrays->get_PixelDataByRef(plane, pixels));
    // Success codes other than S_OK are not passed on, and every failure becomes E_FAIL.
    return arrays->get_MaskByRef(plane, mask) < 0 ? E_FAIL : S_OK;
}

}
