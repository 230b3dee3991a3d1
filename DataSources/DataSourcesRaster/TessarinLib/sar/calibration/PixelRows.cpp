/*
 * Turns the pixels of a plane into powers and stores converted values where the mask allows it.
 * Open resolves the pixel types once and keeps two function pointers, so the loops over pixels
 * need no test of the type. It must succeed before Process is called. It keeps plain pointers into
 * the blocks, which therefore have to outlive the object.
 */
#include "sar/calibration/PixelRows.h"
#include "pixelops/pixelTypes.h"

inline namespace tessarin {

namespace {

template <class Pixel> PIXEL_LOOP void readIntensity(const void* source, size_t first, size_t count, double* powers) {
    const Pixel* pixels = static_cast<const Pixel*>(source) + first;
    for (size_t i = 0; i < count; ++i) powers[i] = double(pixels[i]);
}

// The factors are converted before they are multiplied, since 65535 * 65535 = 4294836225 does not
// fit a 32-bit int.
template <class Pixel> PIXEL_LOOP void readAmplitude(const void* source, size_t first, size_t count, double* powers) {
    const Pixel* pixels = static_cast<const Pixel*>(source) + first;
    for (size_t i = 0; i < count; ++i) powers[i] = double(pixels[i]) * double(pixels[i]);
}

template <class Part> PIXEL_LOOP void readComplex(const void* source, size_t first, size_t count, double* powers) {
    // `first` counts pixels, and each has two parts: pixel 3 starts at part 6.
    const Part* parts = static_cast<const Part*>(source) + 2 * first;
    for (size_t i = 0; i < count; ++i) {
        const double real = double(parts[2 * i]), imaginary = double(parts[2 * i + 1]);
        powers[i] = real * real + imaginary * imaginary;
    }
}

template <class Pixel> PIXEL_LOOP void writeValues(const double* values, size_t count, void* target, size_t first) {
    using Integer = std::conditional_t<std::is_same_v<Pixel, uint32_t>, int64_t, int32_t>;
    // Whole numbers go through a wider signed type and keep its low bits: 300.7 becomes 300 and is
    // stored as 44 in 8 bits. For uint32_t that type has 64 bits, because 4294967295 is out of
    // range for int32_t.
    Pixel* pixels = static_cast<Pixel*>(target) + first;
    for (size_t i = 0; i < count; ++i) {
        if constexpr (std::is_floating_point_v<Pixel>) pixels[i] = Pixel(values[i]);
        else pixels[i] = Pixel(truncated<Integer>(values[i]));
    }
}

}

bool PixelRows::Open(const void* sourcePixels, rstPixelType sourceType, int32_t unit, const PixelPlane& output) {
    columns = output.width;
    rows = output.height;
    source = sourcePixels;
    target = output.data;
    mask = output.mask;
    const rstPixelType partType = ComplexPartType(sourceType);
    isComplex = partType != sourceType;
    if (!visitElementType(partType, [&](auto zero) {
        using Pixel = decltype(zero);
        if (isComplex) read = readComplex<Pixel>;
        else read = unit == norvIntensity ? readIntensity<Pixel> : readAmplitude<Pixel>;
    })) return false;
    return visitElementType(output.type, [&](auto zero) { write = writeValues<decltype(zero)>; });
}

void PixelRows::WriteValid(const double* values, size_t first, size_t count) const {
    if (MaskBits::isFull(mask, first, count)) return write(values, count, target, first);
    for (size_t offset = 0; offset < count; offset += 64)
        for (uint64_t validBits = MaskBits::read(mask, first + offset, std::min<size_t>(64, count - offset)); validBits != 0;) {
            // The highest bit is the first pixel. Bits 10110001 give runs at 0, 2 and 7 with
            // lengths 1, 2 and 1. `start` stays below 64, as the loop ends when no bit is left, so
            // the shift is defined.
            const size_t start = size_t(std::countl_zero(validBits)), length = size_t(std::countl_one(validBits << start));
            write(values + offset + start, length, target, first + offset + start);
            validBits &= ~(MaskBits::first(length) >> start);
        }
}

}
