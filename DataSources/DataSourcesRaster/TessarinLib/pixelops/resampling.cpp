/*
 * Copies pixels and their validity from one block to another at a different resolution, without
 * interpolating. One form of Resample maps each target pixel to a source position by origin and
 * scale, and computes the positions once for all bands. The other takes the middle pixel of each
 * cell of xStep by yStep source pixels and places it at an offset in the target. Both check each
 * pair of planes with CompareElements before choosing the template for the element type.
 */
#include "pixelops/resampling.h"
#include <cstring>
#include <vector>
#include "pixelops/MaskBits.h"
#include "pixelops/pixelTypes.h"

inline namespace tessarin {

namespace {

std::vector<int32_t> sourcePositions(int32_t count, double origin, double scale, int32_t length) {
    std::vector<int32_t> positions(count);
    for (int32_t i = 0; i < count; ++i) {
        const double position = i * scale + origin;
        // Limits the position before the cast, because converting a double outside the range of
        // int32_t is undefined. With scale 2.5 and length 4, the positions are 0, 2 and 3 (from
        // 5).
        positions[i] = position >= length ? length - 1 : position > 0 ? int32_t(position) : 0;  // NaN: 0
    }
    return positions;
}

template <class T> void gatherPixels(const T* in, const std::vector<int32_t>& columns, T* out) {
    const int32_t* positions = columns.data();  // read once: the compiler must assume that writing `out` may change the vector
    const size_t count = columns.size();
    size_t i = 0;
    // The lower half of each load is the first position, which holds on little-endian machines.
    // Positions must not be negative, as they are read as unsigned.
    for (; i + 4 <= count; i += 4) {  // two positions per load: the speed of this loop is limited by loads
        uint64_t first, second;
        std::memcpy(&first, positions + i, sizeof first);
        std::memcpy(&second, positions + i + 2, sizeof second);
        out[i] = in[uint32_t(first)];
        out[i + 1] = in[first >> 32];
        out[i + 2] = in[uint32_t(second)];
        out[i + 3] = in[second >> 32];
    }
    for (; i < count; ++i) out[i] = in[positions[i]];
}

void gatherBits(const uint8_t* source, size_t sourceStart, uint8_t* target, size_t targetStart, const std::vector<int32_t>& columns,
                std::vector<uint8_t>& flags) {
    // Positions only rise or only fall, so the largest is at one of the ends.
    const size_t width = std::max(columns.front(), columns.back()) + 1;  // a mirrored row runs backwards
    // The extra 64 leave room for the last group, which is unpacked from a full word even if fewer
    // columns remain.
    flags.resize(width + 64);
    for (size_t i = 0; i < width; i += 64)
        MaskBits::unpack(MaskBits::read(source, sourceStart + i, std::min<size_t>(64, width - i)), &flags[i]);
    alignas(64) uint8_t targetFlags[64] = {};
    for (size_t start = 0; start < columns.size(); start += 64) {
        const size_t n = std::min<size_t>(64, columns.size() - start);
        // Flags past n may be left from the previous group; they do no harm, as only n bits are
        // written.
        for (size_t i = 0; i < n; ++i) targetFlags[i] = flags[columns[start + i]];
        MaskBits::write(target, targetStart + start, n, MaskBits::pack(targetFlags));
    }
}

template <class T> void resamplePlane(const PixelPlane& source, const PixelPlane& target, const std::vector<int32_t>& columns,
                                      const std::vector<int32_t>& rows) {
    const bool allValid = !source.mask || MaskBits::isFull(source.mask, 0, source.count());
    const size_t width = target.width;
    // less_equal makes the check reject equal neighbours, so columns must rise strictly. Together
    // with a span of width - 1, each step is then exactly 1: 3, 4, 5 passes, while 3, 3, 5 has the
    // same span but fails.
    const bool contiguous = size_t(columns.back() - columns.front()) == width - 1
                            && std::is_sorted(columns.begin(), columns.end(), std::less_equal<>());
    std::vector<uint8_t> flags;
    for (int32_t row = 0; row < target.height; ++row) {
        T* out = target.as<T>() + row * width;
        // When enlarging, neighbouring rows often share a source row (scale 0.5 gives 0, 0, 1, 1),
        // and the finished target row above can be copied.
        if (row && rows[row] == rows[row - 1]) {
            std::memcpy(out, out - width, width * sizeof(T));
            if (!allValid && target.mask)
                MaskBits::combine<MaskBits::Copied>(target.mask, row * width, target.mask, (row - 1) * width, width);
            continue;
        }
        const size_t start = size_t(rows[row]) * source.width;
        const T* in = source.as<T>() + start;
        if (contiguous) std::memcpy(out, in + columns.front(), width * sizeof(T));
        else gatherPixels(in, columns, out);
        if (!allValid && target.mask) gatherBits(source.mask, start, target.mask, row * width, columns, flags);
    }
    if (allValid && target.mask) MaskBits::fill(target.mask, 0, target.count(), true);
}

struct Decimation { int32_t xOffset, yOffset, xStep, yStep; };

template <class T> void decimatePlane(const PixelPlane& source, const PixelPlane& target, const Decimation& steps) {
    const auto isValid = [&](size_t i) { return source.isValid(i); };
    // A negative offset skips the cells that would land before the target: with -2, the first one
    // used is number 2.
    const int64_t firstColumn = std::max<int64_t>(0, -int64_t(steps.xOffset)), firstRow = std::max<int64_t>(0, -int64_t(steps.yOffset));
    // With a step of 3, rows 1, 4, 7 and so on are read. A cut-off cell at the edge counts only if
    // its middle is still inside the source.
    for (int64_t k = firstRow; steps.yStep / 2 + k * steps.yStep < source.height && steps.yOffset + k < target.height; ++k) {
        // A negative xOffset may wrap this unsigned sum around, but adding i, which is at least
        // -xOffset, brings the index back into the row.
        const size_t from = size_t(steps.yStep / 2 + k * steps.yStep) * source.width,
                     to = size_t(steps.yOffset + k) * target.width + steps.xOffset;
        for (int64_t i = firstColumn; steps.xStep / 2 + i * steps.xStep < source.width && steps.xOffset + i < target.width; ++i) {
            const size_t pixel = from + steps.xStep / 2 + i * steps.xStep;
            target.as<T>()[to + i] = source.as<T>()[pixel];
            if (target.mask) MaskBits::write(target.mask, to + i, 1, isValid(pixel) ? MaskBits::all : 0);
        }
    }
}

// Calls work(T{}) for pixels of one plain value; complex and packed ones are skipped.
template <class Work> HRESULT forPlainPixels(const PixelPlane& source, const PixelPlane& target, Work&& work) {
    const HRESULT status = CompareElements(source, target);
    if (status == S_OK) visitElementType(source.type, work);
    return status;
}

}

HRESULT Resample(IPixelBlock3* source, IPixelBlock3* target, int32_t* const bands, double xOrigin, double yOrigin, double xScale,
                 double yScale) {
    if (!source || !target) return E_INVALIDARG;
    int32_t bandCount = 0, sourceWidth = 0, sourceHeight = 0, width = 0, height = 0;
    source->get_Planes(&bandCount);
    source->get_Width(&sourceWidth);
    source->get_Height(&sourceHeight);
    target->get_Width(&width);
    target->get_Height(&height);
    // Besides saving work, this guarantees that the position lists are not empty, which
    // resamplePlane needs for front() and back().
    if (std::min({sourceWidth, sourceHeight, width, height}) < 1) return S_OK;
    const auto columns = sourcePositions(width, xOrigin, xScale, sourceWidth),
               rows = sourcePositions(height, yOrigin, yScale, sourceHeight);
    for (int32_t band = 0; band < bandCount; ++band) {
        // Here the array holds a switch for each source band, and 0 or less skips the band. In the
        // overload with steps it holds source band numbers instead.
        if (bands && bands[band] <= 0) continue;
        const PixelPlane from = planeOf(source, band), to = planeOf(target, band);
        // S_FALSE is not a failure, so planes that cannot be compared are passed over and the loop
        // goes on. Differing elements end the call, with earlier bands already written.
        RETURN_IF_FAILED(forPlainPixels(from, to, [&](auto zero) { resamplePlane<decltype(zero)>(from, to, columns, rows); }));
    }
    return S_OK;
}

HRESULT Resample(IPixelBlock3* source, IPixelBlock3* target, double xOrigin, double yOrigin, double xScale, double yScale) {
    return Resample(source, target, nullptr, xOrigin, yOrigin, xScale, yScale);
}

HRESULT Resample(IPixelBlock3* source, IPixelBlock3* target, int32_t* const bands, int32_t xOffset, int32_t yOffset, int32_t xStep,
                 int32_t yStep) {
    if (!source || !target || xStep < 1 || yStep < 1) return E_INVALIDARG;
    int32_t bandCount = 0;
    target->get_Planes(&bandCount);
    for (int32_t band = 0; band < bandCount; ++band) {
        // The target decides how many bands are filled, so the array needs an entry for each
        // target band.
        const PixelPlane from = planeOf(source, bands ? bands[band] : band), to = planeOf(target, band);  // none for a negative band
        RETURN_IF_FAILED(forPlainPixels(from, to, [&](auto zero) {
            decimatePlane<decltype(zero)>(from, to, {xOffset, yOffset, xStep, yStep});
        }));
    }
    return S_OK;
}

HRESULT Resample(IPixelBlock3* source, IPixelBlock3* target, int32_t xOffset, int32_t yOffset, int32_t xStep, int32_t yStep) {
    return Resample(source, target, nullptr, xOffset, yOffset, xStep, yStep);
}

}
