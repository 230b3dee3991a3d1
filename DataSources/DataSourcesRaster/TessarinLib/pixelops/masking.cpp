/*
 * Makes pixel values and validity masks agree in both directions: NoData pixels become invalid,
 * and invalid pixels get the NoData value. The block functions go through maskBands, which finds
 * the value of each band, to maskPlane, which converts it to the pixel type and picks the loop for
 * single or packed values. Clear goes the other way: it invalidates pixels first and then fills
 * them through fillPlane. Masks hold one bit per pixel, the highest bit of a byte first, without
 * padding between rows.
 */
#include "pixelops/masking.h"
#include <type_traits>
#include "pixelops/MaskBits.h"
#include "pixelops/PixelLoop.h"
#include "pixelops/WidePixels.h"
#include "pixelops/noData.h"
#include "pixelops/pixelTypes.h"

inline namespace tessarin {

namespace {

// Uses | instead of || so that there is no branch and the loops can be vectorised. Only NaN
// differs from itself, so the last test finds it, also when the NoData value is NaN.
template <class T> PIXEL_INLINE bool isNoData(T pixel, T noData, T other) {
    return (pixel == noData) | (pixel == other) | (pixel != pixel);
}

// Handles the pixels from start on; those before it must be done already. Without a mask all
// pixels count as valid, and hits are still set to the NoData value.
template <class T> PIXEL_LOOP void maskPixelsFrom(size_t start, uint8_t* mask, T* pixels, size_t count, T noData, T other) {
    using Sum = std::conditional_t<sizeof(T) == 1, uint8_t,
                                   std::conditional_t<sizeof(T) == 2, uint16_t, std::conditional_t<sizeof(T) == 4, uint32_t, uint64_t>>>;
    constexpr size_t chunkSize = 512;
    alignas(64) uint8_t valid[chunkSize];
    for (size_t length; start < count; start += length) {
        length = std::min(chunkSize, count - start);
        T* chunk = pixels + start;
        Sum hits = 0, becameInvalid = 0;  // as wide as a pixel, or vectors would have to be repacked
        // Chunks that need no change are skipped without a write. A chunk with invalid pixels
        // cannot be skipped even if nothing matches, because those pixels still have to get the
        // NoData value.
        if (!mask || MaskBits::isFull(mask, start, length)) {  // nearly always there is no NoData among valid pixels
            for (size_t i = 0; i < length; ++i) hits |= Sum(isNoData(chunk[i], noData, other));
            if (!hits) continue;
        }
        for (size_t i = 0; i < length; i += 64) {
            const size_t n = std::min<size_t>(64, length - i);
            // One byte of 0 or 1 per pixel, which the arithmetic below relies on. Without a mask
            // the first n bits are set, so all are valid.
            MaskBits::unpack(mask ? MaskBits::read(mask, start + i, n) : MaskBits::first(n), valid + i);
        }
        for (size_t i = 0; i < length; ++i) {
            const T pixel = chunk[i];
            const Sum hit = isNoData(pixel, noData, other), wasValid = valid[i];
            const Sum isValid = wasValid & (hit ^ 1);
            // Only counts pixels that were valid until now: a hit on an invalid pixel leaves the
            // mask as it is and needs no write.
            becameInvalid |= hit & wasValid;
            chunk[i] = isValid ? pixel : noData;
        }
        if (!becameInvalid || !mask) continue;
        // Each pixel that became invalid now holds noData, so testing for that value alone finds
        // it; the second value has already been replaced.
        for (size_t i = 0; i < length; ++i) valid[i] &= !isNoData(chunk[i], noData, noData);
        for (size_t i = 0; i < length; i += 64)
            MaskBits::write(mask, start + i, std::min<size_t>(64, length - i), MaskBits::pack(valid + i));
    }
}

template <class T> void maskPixels(uint8_t* mask, T* pixels, size_t count, T noData, T other) {
    // The wide version returns how many pixels it has done, and the plain loop continues from
    // there.
    maskPixelsFrom(WidePixels::mask(mask, pixels, count, noData, other), mask, pixels, count, noData, other);
}

// Packed pixels: values never make a pixel invalid.
template <class T> void maskPackedPixels(const uint8_t* mask, T* pixels, size_t count, size_t values, T noData, T other) {
    // The mask has one bit per pixel, not per value: pixel 10 is bit 0x20 of byte 1.
    for (size_t i = 0; i < count; ++i, pixels += values) {
        if (mask && !(mask[i / 8] & 0x80 >> i % 8)) std::fill_n(pixels, values, noData);
        else if (other != noData) std::replace(pixels, pixels + values, other, noData);
    }
}

HRESULT maskPlane(uint8_t* mask, void* pixels, rstPixelType type, const VARIANT& noData, const VARIANT& other, size_t count, bool strict) {
    const rstPixelType element = elementType(type);
    Variant typedNoData;
    // A copy, because the conversion below changes the variant in place and the caller's value is
    // const.
    RETURN_IF_FAILED(VariantCopy(&typedNoData, &noData));
    // A value that cannot be converted is an error only in strict mode; otherwise the plane simply
    // stays unchanged.
    if (const HRESULT hr = ChangeType(&typedNoData, element); hr < 0) return strict ? hr : S_OK;
    HRESULT result = S_OK;
    if (pixels) visitElementType(element, [&](auto zero) {
        using T = decltype(zero);
        T value{}, otherValue{};
        if (!NoDataAs(typedNoData, element, &value)) {
            if (strict) result = E_FAIL;
            return;
        }
        // If there is no usable second value, the first one takes its place, so the loops need no
        // special case.
        if (!NoDataAs(other, element, &otherValue)) otherValue = value;
        if (valuesPerPixel(type) > 1) maskPackedPixels(mask, static_cast<T*>(pixels), count, valuesPerPixel(type), value, otherValue);
        else maskPixels(mask, static_cast<T*>(pixels), count, value, otherValue);
    });
    return result;
}

// Bands are handled in order, so if one fails, those before it have already been changed.
HRESULT maskBands(const VARIANT& noData, const VARIANT& other, const int32_t* bands, IPixelBlock3* block, bool strict) {
    if (!block) return E_INVALIDARG;
    // Without a NoData value nothing is done at all: NaN pixels stay valid too.
    if (noData.vt == VT_EMPTY) return S_OK;
    int32_t bandCount = 0;
    block->get_Planes(&bandCount);
    for (int32_t band = 0; band < bandCount; ++band) {
        if (bands && bands[band] < 0) continue;
        Variant value, otherValue;
        GetNoDataElement(noData, band, value);
        GetNoDataElement(other, band, otherValue);
        // A band without a number of its own is skipped, also in strict mode.
        if (!value.IsNumeric()) continue;
        rstPixelType type = rstPixelUnknown;
        block->get_PixelType(band, &type);
        const PixelPlane plane = planeOf(block, band);
        RETURN_IF_FAILED(maskPlane(plane.mask, plane.data, type, value, otherValue, plane.count(), strict));
    }
    return S_OK;
}

// Fills all pixels, or those that are invalid in the mask. Complex and raw pixels repeat the lowest byte of the value.
void fillPlane(const PixelPlane& plane, const VARIANT& noData, const uint8_t* mask) {
    const size_t count = plane.count(), values = plane.values;
    const bool isNumber = visitElementType(plane.type, [&](auto zero) {
        using T = decltype(zero);
        T value{};
        T* pixels = plane.as<T>();
        const bool fits = NoDataAs(noData, plane.type, &value);
        // Without a mask the plane is filled in any case, with 0 if the value does not fit. With a
        // mask, a value that does not fit leaves the pixels alone.
        if (!mask) std::fill_n(pixels, count * values, value);
        else if (fits && values == 1)
            for (size_t start = 0; start < count; start += 64) {
                const size_t n = std::min<size_t>(64, count - start);
                uint8_t valid[64];
                MaskBits::unpack(MaskBits::read(mask, start, n), valid);
                for (size_t i = 0; i < n; ++i) pixels[start + i] = valid[i] ? pixels[start + i] : value;
            }
        else if (fits) maskPackedPixels(mask, pixels, count, values, value, value);
    });
    if (isNumber) return;

    // For types that visitElementType does not handle, whole pixels are filled byte by byte: a
    // value of 1 gives a pixel of 4 bytes 01 01 01 01.
    const size_t size = bytesPerPixel(plane.type) * values;
    Variant value;
    if (VariantCopy(&value, &noData) < 0) return;
    const bool fits = ChangeType(&value, plane.type) >= 0 && value.vt == VariantTypeOf(plane.type);
    if (!fits && mask) return;
    for (size_t i = 0; i < count; ++i)
        if (!mask || !(mask[i / 8] & 0x80 >> i % 8)) std::memset(plane.as<uint8_t>() + i * size, fits ? value.bVal : 0, size);
}

const VARIANT none{};

}

HRESULT Mask(const VARIANT& noData, IPixelBlock3* block) { return maskBands(noData, none, nullptr, block, false); }
HRESULT Mask(const VARIANT& noData, int32_t* const bands, IPixelBlock3* block) { return maskBands(noData, none, bands, block, false); }
HRESULT Mask(const VARIANT& noData, const VARIANT& other, IPixelBlock3* block) { return maskBands(noData, other, nullptr, block, false); }
HRESULT MaskStrict(const VARIANT& noData, IPixelBlock3* block) { return maskBands(noData, none, nullptr, block, true); }
HRESULT MaskStrict(const VARIANT& noData, int32_t* const bands, IPixelBlock3* block) { return maskBands(noData, none, bands, block, true); }

HRESULT Mask(uint8_t* mask, void* pixels, rstPixelType type, VARIANT noData, int32_t count) {
    // A negative count has to become 0 here, as it would turn into a huge number when converted to
    // size_t.
    return maskPlane(mask, pixels, type, noData, none, std::max(count, 0), false);
}

HRESULT MaskStrict(uint8_t* mask, void* pixels, rstPixelType type, VARIANT noData, int32_t count) {
    return maskPlane(mask, pixels, type, noData, none, std::max(count, 0), true);
}

HRESULT Clear(const VARIANT& noData, IPixelBlock3* block) {
    if (!block) return E_INVALIDARG;
    // fillPlane only writes pixels, so the masks depend on this Reset; a block without the
    // interface keeps its masks.
    if (const auto state = query<IPixelBlockState>(block)) state->Reset();
    int32_t bandCount = 0;
    block->get_Planes(&bandCount);
    for (int32_t band = 0; band < bandCount; ++band) {
        Variant value;
        GetNoDataElement(noData, band, value);
        if (const PixelPlane plane = planeOf(block, band)) fillPlane(plane, value, nullptr);
    }
    return S_OK;
}

HRESULT Clear(const VARIANT& noData, int32_t columns, int32_t rows, IPixelBlock3* block) {
    if (columns <= 0 && rows <= 0) return Clear(noData, block);
    if (!block) return E_INVALIDARG;
    int32_t width = 0, height = 0, bandCount = 0;
    block->get_Width(&width);
    block->get_Height(&height);
    block->get_Planes(&bandCount);
    // Nothing lies outside the window, so the block is left alone, including the values of pixels
    // that are already invalid.
    if (columns >= width && rows >= height) return S_OK;
    const int32_t keptColumns = columns < 1 ? width : std::min(columns, width), keptRows = rows < 1 ? height : std::min(rows, height);

    for (int32_t band = 0; band < bandCount; ++band) {
        const PixelPlane plane = planeOf(block, band);
        // Without a mask the pixels outside the window could not be marked, so the plane is
        // skipped.
        if (!plane || !plane.mask) continue;
        for (int32_t row = 0; row < height; ++row) {
            // With width 10 and a window of 4 columns and 2 rows, row 1 clears bits 14 to 19, and
            // row 2 clears bits 20 to 29.
            const int32_t columnsToKeep = row < keptRows ? keptColumns : 0;
            MaskBits::fill(plane.mask, size_t(row) * width + columnsToKeep, width - columnsToKeep, false);
        }
        Variant value;
        GetNoDataElement(noData, band, value);
        // Has to follow the changes to the mask, since it fills exactly the pixels that are
        // invalid there.
        fillPlane(plane, value, plane.mask);
    }
    return S_OK;
}

HRESULT MissingPixelBlock(IPixelBlock* block) {
    const auto block3 = query<IPixelBlock3>(block);
    if (!block3) return E_INVALIDARG;
    int32_t bandCount = 0;
    block3->get_Planes(&bandCount);
    for (int32_t band = 0; band < bandCount; ++band) {
        const PixelPlane plane = planeOf(block3.get(), band);
        // A plane without a mask counts as valid throughout. One valid pixel in any band is enough
        // to end the search.
        if (plane && (!plane.mask || MaskBits::any(plane.mask, 0, plane.count()))) return S_FALSE;
    }
    return S_OK;
}

HRESULT CreateIgnoreFilter(VARIANT values, IPixelFilter** filter) {
    RETURN_IF_FAILED(answer(nullptr, filter));
    if (values.vt == VT_EMPTY) return S_FALSE;
    ComPtr<IValueRanges> ranges;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_ValueRangeFilter, ranges));

    bool hasRange = false;
    const auto add = [&](const Variant& value) {
        Variant number;
        // Text is read by the rules of the user's locale. Values that cannot become a number are
        // left out without an error.
        if (VariantChangeTypeEx(&number, &value, LOCALE_USER_DEFAULT, 0, VT_R8) < 0) return;
        ranges->AddRange(number.dblVal, number.dblVal);
        hasRange = true;
    };
    if (values.vt & VT_ARRAY) {
        Variant element;
        // The array's length is not asked for: the loop ends at the first index that cannot be
        // read.
        for (int32_t i = 0; GetSafeArrayElement(values, i, element) >= 0; ++i) add(element);
    } else if (const Variant value(values); value.IsNumeric()) add(value);
    if (!hasRange) return S_FALSE;
    // The caller gets a reference of its own, so the filter outlives the local pointer.
    return ranges->QueryInterface(IPixelFilter::iid, reinterpret_cast<void**>(filter));
}

}
