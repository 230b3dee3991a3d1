/*
 * Merges a block of pixels into a larger one at a given offset, as the validity masks of both
 * allow. The block overload goes through the bands and hands each usable pair of planes to one of
 * two plane overloads, which wrap sizes and masks in an Overlay, check its bounds and select the
 * pixel type. Overlay walks the rows in runs of up to 64 pixels, and the merging functions supply
 * the work for one run. Target pixels and target mask are changed in place.
 */
#include "pixelops/mosaicking.h"
#include <cstring>
#include "pixelops/MaskBits.h"
#include "pixelops/pixelTypes.h"

inline namespace tessarin {

namespace {

// Rows follow each other without padding, in the pixels as in the masks, so one index, row * width
// + column, finds both a pixel and its mask bit.
struct Overlay {
    int32_t x, y, sourceWidth, sourceHeight, targetWidth, targetHeight;
    const uint8_t* sourceMask;
    uint8_t* targetMask;

    // Must hold before forEachRun, which checks no bounds itself. The sums are made in 64 bits
    // because x = 2147483647 with a width of 1 would overflow int32_t.
    bool fits() const {
        return x >= 0 && y >= 0 && sourceWidth >= 0 && sourceHeight >= 0 && int64_t(x) + sourceWidth <= targetWidth
               && int64_t(y) + sourceHeight <= targetHeight;
    }
    // Calls merge(source pixel, target pixel, count, valid bits of the source, valid bits of the target) for up to 64 pixels of a row, and
    // makes those valid that are valid in the source.
    template <class Merge> void forEachRun(Merge merge) const {
        for (int32_t row = 0; row < sourceHeight; ++row)
            for (int32_t column = 0; column < sourceWidth; column += 64) {
                // A run ends with its row at the latest: a source 100 pixels wide gives runs of 64
                // and 36. In the mask, it can start in the middle of a byte.
                const size_t n = std::min(64, sourceWidth - column), from = size_t(row) * sourceWidth + column,
                             to = size_t(y + row) * targetWidth + x + column;
                // Pixel i of the run is bit 63 - i, so the first pixel is the highest bit.
                const uint64_t sourceValid = sourceMask ? MaskBits::read(sourceMask, from, n) : MaskBits::first(n);
                if (!sourceValid) continue;
                const uint64_t targetValid = targetMask ? MaskBits::read(targetMask, to, n) : MaskBits::first(n);
                merge(from, to, n, sourceValid, targetValid);
                // Comes after merge and only if a pixel becomes valid. The condition also keeps a
                // null targetMask from being written: targetValid then has all n bits set, and
                // sourceValid must have none beyond them.
                if (sourceValid & ~targetValid) MaskBits::write(targetMask, to, n, sourceValid | targetValid);
            }
    }
};

// The sum is made in the unsigned type and cast back, because signed overflow is undefined. For
// bytes, 200 + 100 gives 44.
template <class T> T add(T a, T b) {  // integers wrap
    if constexpr (std::is_floating_point_v<T>) return a + b;
    else return T(std::make_unsigned_t<T>(a) + std::make_unsigned_t<T>(b));
}

// decide(source, target) where both are valid.
template <class T, class Decide> void mergePixels(const Overlay& overlay, const T* source, T* target, Decide decide) {
    overlay.forEachRun([=](size_t from, size_t to, size_t n, uint64_t sourceValid, uint64_t targetValid) {
        alignas(64) uint8_t sourceFlags[64], targetFlags[64];
        MaskBits::unpack(sourceValid, sourceFlags);
        MaskBits::unpack(targetValid, targetFlags);
        const T* a = source + from;
        T* b = target + to;
        for (size_t i = 0; i < n; ++i) {
            // decide also runs where only the target is valid, and the next line then drops its
            // result. It must therefore cope with whatever an invalid source pixel contains.
            const T merged = targetFlags[i] ? decide(a[i], b[i]) : a[i];
            b[i] = sourceFlags[i] ? merged : b[i];
        }
    });
}

template <class T> void mergeByType(const Overlay& overlay, rstMosaicOperatorType type, const T* source, T* target) {
    switch (type) {
    case rstMosaicFirst: return mergePixels(overlay, source, target, [](T, T b) { return b; });
    case rstMosaicLast: return mergePixels(overlay, source, target, [](T a, T) { return a; });
    // If either pixel is NaN, the comparison is false and the target's pixel stays; the same holds
    // for the maximum.
    case rstMosaicMinimum: return mergePixels(overlay, source, target, [](T a, T b) { return a < b ? a : b; });
    case rstMosaicMaximum: return mergePixels(overlay, source, target, [](T a, T b) { return a > b ? a : b; });
    case rstMosaicSum: return mergePixels(overlay, source, target, [](T a, T b) { return add(a, b); });
    // Mean, blend and custom end here, with pixels and mask as they were.
    default: return;
    }
}

// The rule's result as a pixel; for U32, clamped to its range.
template <class T> T toPixel(double value) {
    // Converting a double outside the range to uint32_t is undefined, hence the clamp: -3 and NaN
    // give 0, 5e9 gives 4294967295. Fractions are cut off, so 2.7 gives 2.
    if constexpr (std::is_same_v<T, uint32_t>) return value > 0 ? value < 4294967295.0 ? uint32_t(value) : 4294967295u : 0;
    else return T(value);
}

template <class T>
void mergeByRule(const Overlay& overlay, IMosaicOperator* rule, IMosaicOperatorDouble* doubles, const T* source, T* target) {
    // An int32_t holds neither fractions nor the upper half of U32, so these types go through the
    // double interface. The list must match needsDoubles in the overload with a rule, because
    // doubles is used below without a test for null.
    constexpr bool usesDoubles = std::is_floating_point_v<T> || std::is_same_v<T, uint32_t>;
    overlay.forEachRun([&](size_t from, size_t to, size_t n, uint64_t sourceValid, uint64_t targetValid) {
        for (size_t i = 0; i < n; ++i) {
            const uint64_t bit = uint64_t(1) << (63 - i);
            if (!(sourceValid & bit)) continue;
            T& pixel = target[to + i];
            // The rule gets coordinates in the target. With a target 100 pixels wide, to = 205 and
            // i = 3 give column 8 in row 2; adding i cannot pass the end of the row, since the run
            // does not either.
            const int32_t column = int32_t(to % overlay.targetWidth + i), row = int32_t(to / overlay.targetWidth);
            if (!(targetValid & bit)) pixel = source[from + i];
            else if constexpr (usesDoubles) {
                // Unless the rule answers S_OK, the target's pixel keeps its value.
                if (double merged = 0; doubles->Merge(column, row, source[from + i], pixel, &merged) == S_OK) pixel = toPixel<T>(merged);
            } else if (int32_t merged = 0; rule->Merge(column, row, source[from + i], pixel, &merged) == S_OK) pixel = T(merged);
        }
    });
}
}

HRESULT Mosaic(int32_t x, int32_t y, rstMosaicOperatorType type, IMosaicOperator* rule, IPixelBlock* source, IPixelBlock* target) {
    const auto from = query<IPixelBlock3>(source), to = query<IPixelBlock3>(target);
    const bool usesRule = type == rstMosaicMean || type == rstMosaicBlend || type == rstMosaicCustom;
    if (!from || !to || (usesRule && !rule)) return E_INVALIDARG;
    const auto blocks = query<IMosaicOperatorBlocks>(rule);
    int32_t bandCount = 0;
    to->get_Planes(&bandCount);
    for (int32_t band = 0; band < bandCount; ++band) {
        const PixelPlane a = planeOf(from.get(), band), b = planeOf(to.get(), band);
        RETURN_IF_FAILED(CompareElements(a, b));
        // Types up to U8 may be mixed, above that both must be the same. Bands that fail this,
        // lack a plane or have a `values` other than 1 are skipped without an error.
        if (!a || !b || (a.type != b.type && std::max(a.type, b.type) > rstPixelU8) || a.values != 1 || b.values != 1) continue;
        // The rule keeps state between calls: it must know the band, and the blocks if it takes
        // them, before its first Merge of this band.
        if (rule) rule->put_Band(band);
        if (blocks) blocks->PutBlocks(x, y, source, target);
        if (usesRule) Mosaic(x, y, a.width, a.height, b.width, b.height, b.type, rule, a.data, a.mask, b.data, b.mask);
        else Mosaic(x, y, a.width, a.height, b.width, b.height, b.type, type, a.data, a.mask, b.data, b.mask);
    }
    return S_OK;
}

HRESULT Mosaic(int32_t x, int32_t y, int32_t sourceWidth, int32_t sourceHeight, int32_t targetWidth, int32_t targetHeight,
               rstPixelType pixelType, rstMosaicOperatorType type, void* sourcePixels, void* sourceMask, void* targetPixels,
               void* targetMask) {
    const Overlay overlay{x,
                          y,
                          sourceWidth,
                          sourceHeight,
                          targetWidth,
                          targetHeight,
                          static_cast<uint8_t*>(sourceMask),
                          static_cast<uint8_t*>(targetMask)};
    if (!overlay.fits()) return E_INVALIDARG;
    // The lambda's argument serves only to name the type T. Codes from 65 up are replaced by
    // rstPixelUnknown, so that they select no T themselves.
    if (visitElementType(pixelType < 65 ? pixelType : rstPixelUnknown, [&](auto zero) {
            using T = decltype(zero);
            mergeByType(overlay, type, static_cast<const T*>(sourcePixels), static_cast<T*>(targetPixels));
        })) return S_OK;
    // Relies on the complex types lying side by side in the enumeration, from C64 to C32.
    if (pixelType < rstPixelC64 || pixelType > rstPixelC32) return E_FAIL;

    const size_t size = bytesPerPixel(pixelType);  // complex pixels have no order: the last one is used
    overlay.forEachRun([&](size_t from, size_t to, size_t, uint64_t sourceValid, uint64_t) {
        // Each step clears the lowest set bit, so the valid pixels are visited from last to first.
        // If bit 61 is the lowest, countr_zero gives 61 and i is 2.
        for (; sourceValid; sourceValid &= sourceValid - 1) {
            const size_t i = 63 - std::countr_zero(sourceValid);
            std::memcpy(static_cast<uint8_t*>(targetPixels) + (to + i) * size, static_cast<uint8_t*>(sourcePixels) + (from + i) * size,
                        size);
        }
    });
    return S_OK;
}

HRESULT Mosaic(int32_t x, int32_t y, int32_t sourceWidth, int32_t sourceHeight, int32_t targetWidth, int32_t targetHeight,
               rstPixelType pixelType, IMosaicOperator* rule, void* sourcePixels, void* sourceMask, void* targetPixels, void* targetMask) {
    const Overlay overlay{x,
                          y,
                          sourceWidth,
                          sourceHeight,
                          targetWidth,
                          targetHeight,
                          static_cast<uint8_t*>(sourceMask),
                          static_cast<uint8_t*>(targetMask)};
    const auto doubles = query<IMosaicOperatorDouble>(rule);
    const bool needsDoubles = pixelType == rstPixelU32 || pixelType == rstPixelF32 || pixelType == rstPixelF64;
    // query runs before this test, but its result is used only after it. From here on, doubles is
    // set for each type that mergeByRule sends to it.
    if (!overlay.fits() || !rule || (needsDoubles && !doubles)) return E_INVALIDARG;
    // A type that visitElementType does not take gives E_FAIL; unlike the overload without a rule,
    // this one has no copying of complex pixels.
    return visitElementType(pixelType < 65 ? pixelType : rstPixelUnknown, [&](auto zero) {
        using T = decltype(zero);
        mergeByRule(overlay, rule, doubles.get(), static_cast<const T*>(sourcePixels), static_cast<T*>(targetPixels));
    }) ? S_OK : E_FAIL;
}

HRESULT Mosaic8(int32_t x, int32_t y, int32_t sourceWidth, int32_t sourceHeight, int32_t targetWidth, int32_t targetHeight, int32_t mode,
                uint8_t* sourcePixels, uint8_t* sourceMask, uint8_t* targetPixels, uint8_t* targetMask) {
    if (mode != 0)
        return Mosaic(x, y, sourceWidth, sourceHeight, targetWidth, targetHeight, rstPixelU8, rstMosaicFirst, sourcePixels, sourceMask,
                      targetPixels, targetMask);
    const Overlay overlay{x, y, sourceWidth, sourceHeight, targetWidth, targetHeight, sourceMask, targetMask};
    if (!overlay.fits()) return E_INVALIDARG;
    for (int32_t row = 0; row < sourceHeight; ++row) {
        // With y = 2, x = 3 and a target 10 pixels wide, row 1 of the source starts at target
        // index 33.
        const size_t from = size_t(row) * sourceWidth, to = size_t(y + row) * targetWidth + x;
        std::memcpy(targetPixels + to, sourcePixels + from, sourceWidth);
        // Validity is replaced, not merged: a valid target pixel becomes invalid where the source
        // is. A source without a mask makes the whole row segment valid.
        if (targetMask && sourceMask) MaskBits::combine<MaskBits::Copied>(targetMask, to, sourceMask, from, sourceWidth);
        else if (targetMask) MaskBits::fill(targetMask, to, sourceWidth, true);
    }
    return S_OK;
}

// Gives S_OK even if nothing was copied; the target keeps its operator if either raster is null or
// the source cannot name its own.
HRESULT CopyMosaicProperties(IMosaicRaster* target, IMosaicRaster* source) {
    rstMosaicOperatorType type = rstMosaicFirst;
    if (target && source && source->get_MosaicOperator(&type) >= 0) target->put_MosaicOperator(type);
    return S_OK;
}

}
