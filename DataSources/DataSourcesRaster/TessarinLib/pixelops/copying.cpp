/*
 * Copies rectangles of pixels and their mask bits between planes of equal type, and picks single
 * values out of packed pixels. The public functions query both blocks for IPixelBlock3, then go
 * through the bands and look at each pair of planes as PixelPlane. All Copy overloads end in the
 * one that takes both bands and values, which clips the rectangle to both planes, whereas Subset
 * works out its own window. The window goes to copyWindow if pixels can be moved whole, or to
 * copyValues if source and target pack different numbers of values. Slice needs planes of equal
 * size and has its own loop, driven by the mask.
 */
#include "pixelops/copying.h"
#include <cstring>
#include "pixelops/MaskBits.h"

inline namespace tessarin {

namespace {

// A rectangle in pixels: where it starts in the source, where it starts in the target, and its
// size, which is the same in both.
struct Window { int32_t fromColumn, fromRow, toColumn, toRow, width, height; };

// Mask bits are numbered through the whole plane without padding between rows, so a window's first
// bit is row * width + column and may lie inside a byte.
void copyMask(const PixelPlane& source, const PixelPlane& target, const Window& window) {
    if (!target.mask) return;
    const size_t from = size_t(window.fromRow) * source.width + window.fromColumn,
                 to = size_t(window.toRow) * target.width + window.toColumn;
    if (source.mask)
        return MaskBits::combineRows<MaskBits::Copied>(target.mask, to, target.width, source.mask, from, source.width, window.width,
                                                       window.height);
    // A source without a mask has only valid pixels, so the target's bits must be set; otherwise
    // old NoData marks would hide the new pixels.
    for (int32_t row = 0; row < window.height; ++row) MaskBits::fill(target.mask, to + size_t(row) * target.width, window.width, true);
}

// Plain loops: for short rows a call of memcpy takes longer than the copying.
PIXEL_LOOP void copyRows(uint8_t* __restrict to, size_t toPitch, const uint8_t* __restrict from, size_t fromPitch, size_t width,
                         int32_t height) {
    for (; height > 0; --height, to += toPitch, from += fromPitch)
        for (size_t i = 0; i < width; ++i) to[i] = from[i];
}

// Needs planes of equal width and height, since everything is copied in one piece. The mask takes
// one bit per pixel, rounded up to bytes: 10 pixels take 2 bytes.
void copyPlane(const PixelPlane& source, const PixelPlane& target, size_t pixelSize) {
    std::memcpy(target.data, source.data, source.count() * pixelSize);
    if (!target.mask) return;
    if (source.mask) std::memcpy(target.mask, source.mask, (source.count() + 7) / 8);
    else std::memset(target.mask, 0xFF, (source.count() + 7) / 8);
}

void copyWindow(const PixelPlane& source, const PixelPlane& target, size_t pixelSize, const Window& window) {
    // Subset passes a negative size if x or y lies beyond the source; converted to size_t below,
    // it would become a huge length.
    if (window.width <= 0 || window.height <= 0) return;
    // A window as large as both planes can only start at 0 in each, so the offsets need no check.
    if (window.width == source.width && window.width == target.width && window.height == source.height && window.height == target.height)
        return copyPlane(source, target, pixelSize);
    const uint8_t* from = source.as<uint8_t>() + (size_t(window.fromRow) * source.width + window.fromColumn) * pixelSize;
    uint8_t* to = target.as<uint8_t>() + (size_t(window.toRow) * target.width + window.toColumn) * pixelSize;
    copyRows(to, target.width * pixelSize, from, source.width * pixelSize, window.width * pixelSize, window.height);
    copyMask(source, target, window);
}

// Copies value by value, for blocks whose pixels pack different numbers of values.
void copyValues(const PixelPlane& source, const PixelPlane& target, size_t valueSize, const Window& window,
                const std::vector<int32_t>& sourceValues) {
    // A slot beyond the end of the list takes the source value of its own number. With the list
    // {2} and three slots, slot 0 gets value 2, slot 1 value 1 and slot 2 value 2.
    for (int32_t slot = 0; slot < target.values; ++slot) {
        const int32_t value = size_t(slot) < sourceValues.size() ? sourceValues[slot] : slot;
        // A negative entry, or one the source lacks, leaves this slot of the target as it was.
        if (value < 0 || value >= source.values) continue;
        for (int32_t row = 0; row < window.height; ++row) {
            const uint8_t* from = source.as<uint8_t>()
                                  + ((size_t(window.fromRow + row) * source.width + window.fromColumn) * source.values + value) * valueSize;
            uint8_t* to = target.as<uint8_t>()
                          + ((size_t(window.toRow + row) * target.width + window.toColumn) * target.values + slot) * valueSize;
            for (int32_t column = 0; column < window.width; ++column, from += source.values * valueSize, to += target.values * valueSize)
                std::memcpy(to, from, valueSize);
        }
    }
    // The mask has one bit per pixel, not per value, so it is copied once, after all slots.
    copyMask(source, target, window);
}

// Limits the rectangle to both planes, each axis by itself. A negative offset skips the start of
// the source, a positive one the start of the target. Offset -2, length 10, source 5 and target 4
// give from 2, to 0 and size min(10, 4, 3) = 3.
Window clip(int32_t x, int32_t y, int32_t width, int32_t height, int32_t sourceWidth, int32_t sourceHeight, int32_t targetWidth,
            int32_t targetHeight) {
    // The arithmetic is in 64 bits so that negating the smallest int32_t or subtracting the
    // offsets can't overflow.
    const auto clipAxis = [](int64_t offset, int64_t length, int64_t source, int64_t target, int32_t& from, int32_t& to, int32_t& size) {
        const int64_t sourceStart = std::max<int64_t>(-offset, 0), targetStart = std::max<int64_t>(offset, 0);
        size = int32_t(std::max<int64_t>(std::min({length, target - targetStart, source - sourceStart}), 0));
        // Without overlap the starts become 0, so that no position outside the planes is passed
        // on.
        from = size ? int32_t(sourceStart) : 0;
        to = size ? int32_t(targetStart) : 0;
    };
    Window window{};
    clipAxis(x, width, sourceWidth, targetWidth, window.fromColumn, window.toColumn, window.width);
    clipAxis(y, height, sourceHeight, targetHeight, window.fromRow, window.toRow, window.height);
    return window;
}

// `source` points at the wanted value of the first pixel, and `values` is the step to the same
// value of the next one. Target pixels that are masked out keep their old content.
template <class T> void sliceValues(const T* source, T* target, const uint8_t* mask, size_t count, size_t values) {
    for (size_t start = 0; start < count; start += 64) {
        const size_t n = std::min<size_t>(64, count - start);
        const uint64_t validBits = mask ? MaskBits::read(mask, start, n) : MaskBits::all;
        // The first pixel of a group is in the highest bit, so a number not below the one with the
        // top n bits set has all n pixels valid, and the group is copied without looking at single
        // bits.
        if (validBits >= MaskBits::first(n)) for (size_t i = start; i < start + n; ++i) target[i] = source[i * values];
        else for (uint64_t remaining = validBits; remaining; remaining &= remaining - 1) {
            // Takes the lowest set bit, which is the last valid pixel left; 63 trailing zeros mean
            // bit 63, the pixel at `start`.
            const size_t i = start + 63 - std::countr_zero(remaining);
            target[i] = source[i * values];
        }
    }
}

}

// Both blocks need the same number of bands, and their first bands the same type. A negative x or
// y is refused because the window would then reach beyond the source.
HRESULT Subset(int32_t x, int32_t y, IPixelBlock* source, IPixelBlock* target) {
    const auto from = query<IPixelBlock3>(source), to = query<IPixelBlock3>(target);
    if (!from || !to) return E_INVALIDARG;
    int32_t bandCount = 0, targetBands = 0;
    rstPixelType type = rstPixelUnknown, targetType = rstPixelUnknown;
    from->get_Planes(&bandCount);
    to->get_Planes(&targetBands);
    from->get_PixelType(0, &type);
    to->get_PixelType(0, &targetType);
    if (bandCount != targetBands || type != targetType || x < 0 || y < 0) return E_INVALIDARG;
    for (int32_t band = 0; band < bandCount; ++band) {
        const PixelPlane a = planeOf(from.get(), band);
        // The target's plane is looked up only after it has been prepared. A failure ends the
        // call, with the earlier bands already written.
        RETURN_IF_FAILED(to->PreparePlane(band));
        const PixelPlane b = planeOf(to.get(), band);
        if (!a || !b || a.type != b.type || a.values != b.values) continue;
        // With a source 100 wide, x = 90 and a target 20 wide, 10 columns are copied and the other
        // 10 stay as they are.
        copyWindow(a, b, size_t(bytesPerPixel(a.type)) * a.values,
                   {x, y, 0, 0, std::min(a.width - x, b.width), std::min(a.height - y, b.height)});
    }
    return S_OK;
}

// If `bands` is given, it needs an entry for each band of the target. Bands that can't be paired,
// because the source band is out of range, a plane is missing or the types differ, are skipped,
// and the result is still S_OK.
HRESULT Copy(int32_t x, int32_t y, int32_t width, int32_t height, int32_t* const bands, const std::vector<int32_t>& values,
             IPixelBlock* source, IPixelBlock* target) {
    const auto from = query<IPixelBlock3>(source), to = query<IPixelBlock3>(target);
    if (!from || !to) return E_INVALIDARG;
    int32_t bandCount = 0, sourceBands = 0;
    rstPixelType type = rstPixelUnknown, targetType = rstPixelUnknown;
    from->get_Planes(&sourceBands);
    to->get_Planes(&bandCount);
    from->get_PixelType(0, &type);
    to->get_PixelType(0, &targetType);
    if (elementType(type) != elementType(targetType)) return E_INVALIDARG;
    for (int32_t band = 0; band < bandCount; ++band) {
        const int32_t sourceBand = bands ? bands[band] : band;
        if (sourceBand < 0 || sourceBand >= sourceBands) continue;
        const PixelPlane a = planeOf(from.get(), sourceBand), b = planeOf(to.get(), band);
        if (!a || !b || a.type != b.type) continue;
        const Window window = clip(x, y, width, height, a.width, a.height, b.width, b.height);
        const size_t valueSize = bytesPerPixel(a.type);
        if (a.values == b.values) copyWindow(a, b, valueSize * a.values, window);
        else copyValues(a, b, valueSize, window, values);
    }
    return S_OK;
}

HRESULT Copy(int32_t x, int32_t y, int32_t width, int32_t height, int32_t* const bands, IPixelBlock* source, IPixelBlock* target) {
    return Copy(x, y, width, height, bands, {}, source, target);
}

HRESULT Copy(int32_t x, int32_t y, const std::vector<int32_t>& values, bool reset, IPixelBlock* source, IPixelBlock* target) {
    if (!target) return E_INVALIDARG;
    // The reset comes before the test of the source, so a null source still leaves a reset target.
    // Blocks without IPixelBlockState are not reset.
    if (const auto state = reset ? query<IPixelBlockState>(target) : nullptr) state->Reset();
    if (!source) return S_OK;
    int32_t width = 0, height = 0;
    target->get_Width(&width);
    target->get_Height(&height);
    // The target's size serves as the upper limit; clip reduces it to what the source can fill.
    return Copy(x, y, width, height, nullptr, values, source, target);
}

HRESULT Copy(int32_t x, int32_t y, const std::vector<int32_t>& values, IPixelBlock* source, IPixelBlock* target) {
    return Copy(x, y, values, true, source, target);
}
HRESULT Copy(int32_t x, int32_t y, IPixelBlock* source, IPixelBlock* target) { return Copy(x, y, {}, true, source, target); }

// The target must hold one value per pixel and have a plane of equal size and type for each source
// band. Bands are checked as they are reached, so after an error the earlier ones are already
// written.
HRESULT Slice(IPixelBlock* source, IPixelBlock* target, int32_t value) {
    const auto from = query<IPixelBlock3>(source), to = query<IPixelBlock3>(target);
    if (!from || !to) return E_INVALIDARG;
    int32_t bandCount = 0;
    from->get_Planes(&bandCount);
    for (int32_t band = 0; band < bandCount; ++band) {
        const PixelPlane a = planeOf(from.get(), band), b = planeOf(to.get(), band);
        if (!a || !b || a.width != b.width || a.height != b.height || b.values != 1 || value < 0 || value >= a.values) return E_INVALIDARG;
        copyMask(a, b, {0, 0, 0, 0, a.width, a.height});
        if (a.type != b.type) return E_INVALIDARG;
        const bool isSupported = visitElementType(a.type, [&](auto zero) {
            using T = decltype(zero);
            // `value` is added to a typed pointer and thus moves to that value of the first pixel;
            // sliceValues steps on from there by whole pixels.
            sliceValues(a.as<T>() + value, b.as<T>(), a.mask, a.count(), a.values);
        });
        if (!isSupported) return E_NOTIMPL;
    }
    return S_OK;
}

}
