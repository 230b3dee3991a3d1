/*
 * Converts pixel values between numeric types, with rounding and clamping, for plain arrays and
 * for whole pixel blocks. The block version of Convert matches sizes, then hands each selected
 * band to the array version and carries over the mask. The array version reduces complex types to
 * their parts or amplitudes by calling itself, then picks a typed loop for real types, in which
 * convertValue handles each number. Nothing is kept between calls.
 */
#include "pixelops/conversion.h"
#include <bit>
#include <cmath>
#include <cstring>
#include <limits>
#include "pixelops/PixelLoop.h"
#include "pixelops/copying.h"
#include "pixelops/pixelTypes.h"

inline namespace tessarin {

namespace {

// floor(x + 0.5) for values in the range of Target, even if x + 0.5 itself would be rounded.
template <class Target, class F> PIXEL_INLINE Target roundHalfUp(F x) {
    // The sum stays below the next integer for 0.49999997, which gives 0, while 2.5 is rounded up
    // to 3 by the addition itself. The cast truncates, which equals floor only because these
    // targets have no negative values.
    if constexpr (std::is_unsigned_v<Target> && sizeof(Target) < 4) {
        constexpr F almostHalf = std::is_same_v<F, float> ? F(0.49999997f) : F(0.49999999999999994);  // the number below 0.5
        return Target(int32_t(x + almostHalf));
    } else {  // adding the large number rounds x + 1/4 to halves, and leaves their count in the lowest bits
        using Bits = std::conditional_t<std::is_same_v<F, float>, uint32_t, uint64_t>;
        constexpr F almostQuarter = std::is_same_v<F, float> ? F(0.24999999f) : F(0.24999999999999997);  // the number below 0.25
        // This is 1.5 times 2^22 for float and 2^51 for double, where neighbouring numbers are 0.5
        // apart. For 2.5 the sum holds 6 halves, and the shift gives 3; for -2.5 it holds -4
        // halves, giving -2. The higher bits are cut off by the cast to Target. This needs the
        // default rounding mode, to nearest even.
        constexpr F onlyHalves = std::is_same_v<F, float> ? F(6291456.0) : F(3377699720527872.0);
        return Target(std::bit_cast<Bits>(x + almostQuarter + onlyHalves) >> 1);
    }
}

template <class Target, class Source> PIXEL_INLINE Target convertValue(Source x) {
    using TargetLimits = std::numeric_limits<Target>;
    using SourceLimits = std::numeric_limits<Source>;
    if constexpr (std::is_floating_point_v<Target>) {
        if constexpr (std::is_integral_v<Source>) return Target(x);
        else if constexpr (sizeof(Target) > sizeof(Source)) {  // only infinity lies outside
            const Target value = x;
            return value < -TargetLimits::max() ? -TargetLimits::max() : value > TargetLimits::max() ? TargetLimits::max() : value;
        } else {
            // NaN fails both comparisons and stays NaN, while infinity becomes the largest finite
            // number. This also holds from float to float, so equal floating-point types can't
            // simply be copied.
            constexpr Source bound = TargetLimits::max();
            return Target(x < -bound ? -bound : x > bound ? bound : x);
        }
    } else if constexpr (std::is_integral_v<Source>) {
        // The bounds are the overlap of both ranges, so that they can be cast to Source without
        // wrapping. From int32_t to uint8_t they are 0 and 255: -5 gives 0 and 300 gives 255. From
        // uint8_t to int8_t the lower bound is 0, as -128 would turn into 128.
        constexpr int64_t low = std::max<int64_t>(TargetLimits::min(), SourceLimits::min()),
                          high = std::min<int64_t>(TargetLimits::max(), SourceLimits::max());
        return Target(x < Source(low) ? Source(low) : x > Source(high) ? Source(high) : x);
    } else if constexpr (std::is_same_v<Source, float> && std::is_same_v<Target, int32_t>) {
        constexpr float end = 2147483648.0f;  // no float lies between the largest integer and this
        float value = x == x ? x : 0;
        value = value > -end ? value : -end;
        const float integer = std::floor(value);
        // The fraction is compared instead of adding 0.5, because that sum could be rounded in
        // float. NaN was set to 0 above, and values from 2^31 up give the largest integer.
        return value < end ? int32_t(integer) + (value - integer >= 0.5f) : TargetLimits::max();
    } else {
        using F = std::conditional_t<sizeof(Target) == 4, double, Source>;
        // Targets of 32 bits are computed in double, as float can't hold limits such as 4294967295
        // exactly.
        constexpr F low = TargetLimits::min(), high = TargetLimits::max();
        F value = x;
        if constexpr (std::is_signed_v<Target>) value = value == value ? value : 0;
        value = value > low ? value : low;  // also converts NaN to 0 if low is 0
        return roundHalfUp<Target>(value < high ? value : high);
    }
}

template <class Source, class Target> PIXEL_LOOP void convertRun(const Source* source, Target* target, size_t count) {
    for (size_t i = 0; i < count; ++i) target[i] = convertValue<Target>(source[i]);
}

template <class Source, class Target>
void convertValues(const Source* source, Target* target, size_t count, size_t offset, size_t sourceValues, size_t targetValues) {
    // Source values fill the target pixels completely, so both arrays are handled as one run of
    // count * sourceValues numbers.
    if (sourceValues == targetValues && offset == 0) {
        if constexpr (std::is_same_v<Source, Target> && std::is_integral_v<Source>)
            std::memmove(target, source, count * sourceValues * sizeof(Source));
        else convertRun(source, target, count * sourceValues);
        return;
    }
    // Values that belong to other positions of the target pixel are left as they are. With one
    // source value, three target values and offset 1, the pixels go to target[1], target[4],
    // target[7] and so on.
    for (size_t value = 0; value < sourceValues; ++value)
        for (size_t i = 0; i < count; ++i)
            target[i * targetValues + offset + value] = convertValue<Target>(source[i * sourceValues + value]);
}

template <class Part> void computeIntensity(const Part* source, double* intensity, size_t count) {
    for (size_t i = 0; i < count; ++i) {
        // The parts are widened to double before squaring, since the square of a 32-bit integer
        // would overflow its own type.
        const double real = source[2 * i], imaginary = source[2 * i + 1];
        intensity[i] = real * real + imaginary * imaginary;
    }
}

// Relies on the enumeration keeping the complex types together, from rstPixelC64 to rstPixelC32.
bool isComplex(rstPixelType type) { return type >= rstPixelC64 && type <= rstPixelC32; }

}

HRESULT ComputeIntensity(void* source, double* intensity, rstPixelType type, int32_t count) {
    switch (elementType(type)) {
    case rstPixelC64: computeIntensity(static_cast<const float*>(source), intensity, count); return S_OK;
    case rstPixelC128: computeIntensity(static_cast<const double*>(source), intensity, count); return S_OK;
    case rstPixelC16: computeIntensity(static_cast<const int16_t*>(source), intensity, count); return S_OK;
    case rstPixelC32: computeIntensity(static_cast<const int32_t*>(source), intensity, count); return S_OK;
    default: return S_FALSE;
    }
}

HRESULT ComputeAmplitude(void* source, double* amplitude, rstPixelType type, int32_t count) {
    // S_FALSE for types that aren't complex is passed on too, as no intensities were written then.
    if (const HRESULT hr = ComputeIntensity(source, amplitude, type, count); hr != S_OK) return hr;
    for (int32_t i = 0; i < count; ++i) amplitude[i] = std::sqrt(amplitude[i]);
    return S_OK;
}

HRESULT Convert(void* source, void* target, rstPixelType sourceType, rstPixelType targetType, int32_t count, int32_t offset,
                int32_t sourceValues, int32_t targetValues) {
    if (count < 1) return S_OK;
    const rstPixelType fromType = elementType(sourceType), toType = elementType(targetType);
    if (isComplex(toType) && fromType != toType) {  // real numbers have no imaginary part
        // Only the real parts are written below, at every second position, so the imaginary ones
        // must be zeroed first. Source and target must not overlap here, or the source would be
        // wiped before it is read.
        if (!isComplex(fromType)) std::memset(target, 0, size_t(count) * bytesPerPixel(toType));
        // The parts are converted as ordinary numbers, two per pixel; the caller's offset and
        // value counts aren't used for complex types.
        return Convert(source, target, ComplexPartType(fromType), ComplexPartType(toType), count, 0, isComplex(fromType) ? 2 : 1, 2);
    }
    if (isComplex(fromType)) {
        if (fromType == toType) {
            std::memmove(target, source, size_t(count) * bytesPerPixel(fromType));
            return S_OK;
        }
        // Amplitudes pass through a fixed buffer on the stack, so no memory is allocated: 10000
        // pixels take chunks of 4096, 4096 and 1808. The second conversion rounds and clamps them,
        // so 3 + 4i becomes 5.
        const int32_t chunkSize = 4096, size = bytesPerPixel(fromType);
        double amplitudes[chunkSize];
        for (int32_t start = 0; start < count; start += chunkSize) {
            const int32_t n = std::min(chunkSize, count - start);
            ComputeAmplitude(static_cast<uint8_t*>(source) + size_t(start) * size, amplitudes, fromType, n);
            void* to = static_cast<uint8_t*>(target) + size_t(start) * bytesPerPixel(toType);
            RETURN_IF_FAILED(Convert(amplitudes, to, rstPixelF64, targetType, n, 0, 1, 1));
        }
        return S_OK;
    }
    // The source values must fit into the target pixel from offset on: three values in a pixel of
    // four allow offsets 0 and 1.
    if (offset < 0 || sourceValues < 1 || offset > targetValues - sourceValues) return E_INVALIDARG;
    // The visitors pass a sample value of the element type, and its decltype selects the instance
    // of convertValues.
    const bool isSupported = visitElementType(fromType, [&](auto from) {
        visitElementType(toType, [&](auto to) {
            convertValues(static_cast<const decltype(from)*>(source), static_cast<decltype(to)*>(target), count, offset, sourceValues,
                          targetValues);
        });
    });
    return isSupported ? S_OK : E_INVALIDARG;
}

HRESULT Convert(IPixelBlock3* source, int32_t* const bands, IPixelBlock3* target, int32_t offset) {
    if (!source || !target) return E_INVALIDARG;
    int32_t bandCount = 0, targetBands = 0, width = 0, height = 0, sourceWidth = 0, sourceHeight = 0;
    source->get_Planes(&bandCount);
    target->get_Planes(&targetBands);
    if (bandCount != targetBands) return E_INVALIDARG;
    source->get_Width(&sourceWidth);
    source->get_Height(&sourceHeight);
    target->get_Width(&width);
    target->get_Height(&height);

    ComPtr<IPixelBlock3> from(source);
    // Blocks of different size go through a temporary block with the target's size and the
    // source's pixel type, so that the planes below have equal pixel counts.
    if (width != sourceWidth || height != sourceHeight) {
        rstPixelType type = rstPixelUnknown;
        source->get_PixelType(0, &type);
        ComPtr<IPixelBlockInit> newBlock;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_PixelBlock, newBlock));
        RETURN_IF_FAILED(newBlock->Initialize(bandCount, width, height, type));
        RETURN_IF_FAILED(Copy(0, 0, query<IPixelBlock>(source).get(), query<IPixelBlock>(newBlock).get()));
        from = query<IPixelBlock3>(newBlock);
    }
    for (int32_t band = 0; band < bandCount; ++band) {
        // Without a band list all bands are converted; bands with an entry of 0 or less keep their
        // target pixels and mask.
        if (bands && bands[band] <= 0) continue;
        const PixelPlane a = planeOf(from.get(), band), b = planeOf(target, band);
        if (!a || !b) continue;
        RETURN_IF_FAILED(Convert(a.data, b.data, a.type, b.type, int32_t(a.count()), offset, a.values, b.values));
        if (!b.mask) continue;
        // Masks hold one bit per pixel, rounded up to whole bytes: 10 pixels take 2. A source
        // without a mask counts as entirely valid.
        if (a.mask) std::memcpy(b.mask, a.mask, (a.count() + 7) / 8);
        else std::memset(b.mask, 0xFF, (a.count() + 7) / 8);
    }
    return S_OK;
}

HRESULT Convert(IPixelBlock3* source, IPixelBlock3* target, int32_t offset) { return Convert(source, nullptr, target, offset); }

}
