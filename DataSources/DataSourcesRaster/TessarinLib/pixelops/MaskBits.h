// Runs of validity bits, up to 64 at a time. The first pixel is the highest bit of a byte and of a word, and rows follow each other without
// padding, so a run may begin anywhere. No byte after a run is read or written, and bits next to it are unchanged.
#pragma once
#include <algorithm>
#include <cstdint>
#include <cstring>
#include "pixelops/PixelLoop.h"

inline namespace tessarin {

namespace MaskBits {

inline constexpr uint64_t all = ~uint64_t(0);

inline uint64_t first(size_t count) { return count >= 64 ? all : ~(all >> count); }  // the highest count bits

inline uint64_t load(const uint8_t* bytes, size_t count) {
    uint64_t word = 0;
    if (count >= 8) {
        std::memcpy(&word, bytes, 8);
        return __builtin_bswap64(word);
    }
    for (size_t i = 0; i < count; ++i) word |= uint64_t(bytes[i]) << (56 - 8 * i);
    return word;
}

inline void store(uint8_t* bytes, size_t count, uint64_t word) {
    if (count >= 8) {
        word = __builtin_bswap64(word);
        std::memcpy(bytes, &word, 8);
    } else for (size_t i = 0; i < count; ++i) bytes[i] = uint8_t(word >> (56 - 8 * i));
}

inline uint64_t read(const uint8_t* mask, size_t start, size_t count) {
    const uint8_t* bytes = mask + start / 8;
    const size_t shift = start % 8, length = (shift + count + 7) / 8;
    uint64_t word = load(bytes, length) << shift;
    if (length > 8) word |= bytes[8] >> (8 - shift);
    return word & first(count);
}

inline void write(uint8_t* mask, size_t start, size_t count, uint64_t bits) {
    uint8_t* bytes = mask + start / 8;
    const size_t shift = start % 8, length = (shift + count + 7) / 8;
    const uint64_t selection = first(count);
    bits &= selection;
    store(bytes, length, (load(bytes, length) & ~(selection >> shift)) | bits >> shift);
    if (length > 8) bytes[8] = uint8_t((bytes[8] & ~(selection << (8 - shift))) | bits << (8 - shift));
}

inline void fill(uint8_t* mask, size_t start, size_t count, bool valid) {
    const size_t head = std::min(count, (8 - start % 8) % 8), body = (count - head) / 8, tail = count - head - body * 8;
    if (head) write(mask, start, head, valid ? all : 0);
    std::memset(mask + (start + head) / 8, valid ? 0xFF : 0, body);
    if (tail) write(mask, start + count - tail, tail, valid ? all : 0);
}

// Copied, Intersected and United define how the target's bits are combined with those of a source.
struct Copied { template <class T> static T combine(T, T source) { return source; } };
struct Intersected { template <class T> static T combine(T target, T source) { return target & source; } };
struct United { template <class T> static T combine(T target, T source) { return target | source; } };

// Combines whole bytes of the target; the source begins `shift` bits inside its first byte. Plain loops, for the compiler to vectorize.
template <class Operation> PIXEL_INLINE void combineBytes(uint8_t* target, const uint8_t* source, size_t shift, size_t count) {
    size_t i = 0;
    if (shift != 0) {  // eight bytes at a time, with the bits that cross into a neighbour masked out
        const uint64_t left = 0x0101010101010101u * (0xFF << shift & 0xFF), right = ~left;
        for (; i + 8 <= count; i += 8) {
            uint64_t bytes, nextBytes, targetBytes;
            std::memcpy(&bytes, source + i, 8);
            std::memcpy(&nextBytes, source + i + 1, 8);
            std::memcpy(&targetBytes, target + i, 8);
            targetBytes = Operation::combine(targetBytes, (bytes << shift & left) | (nextBytes >> (8 - shift) & right));
            std::memcpy(target + i, &targetBytes, 8);
        }
        for (; i < count; ++i) target[i] = Operation::combine(target[i], uint8_t(source[i] << shift | source[i + 1] >> (8 - shift)));
    }
    for (; i < count; ++i) target[i] = Operation::combine(target[i], source[i]);
}

template <class Operation>
PIXEL_INLINE void combine(uint8_t* target, size_t targetStart, const uint8_t* source, size_t sourceStart, size_t count) {
    const auto combinePart = [&](size_t bits) {
        write(target, targetStart, bits, Operation::combine(read(target, targetStart, bits), read(source, sourceStart, bits)));
        targetStart += bits, sourceStart += bits, count -= bits;
    };
    if (const size_t head = std::min(count, (8 - targetStart % 8) % 8)) combinePart(head);
    const size_t wholeBits = count / 8 * 8;
    combineBytes<Operation>(target + targetStart / 8, source + sourceStart / 8, sourceStart % 8, wholeBits / 8);
    targetStart += wholeBits, sourceStart += wholeBits, count -= wholeBits;
    if (count > 0) combinePart(count);
}

// A window of rows; pitches are in bits.
template <class Operation>
PIXEL_LOOP static void combineRows(uint8_t* target, size_t targetStart, size_t targetPitch, const uint8_t* source, size_t sourceStart,
                                   size_t sourcePitch, size_t width, size_t height) {
    if (width == targetPitch && width == sourcePitch) width *= height, height = height > 0;  // rows follow each other without a gap
    for (; height > 0; --height, targetStart += targetPitch, sourceStart += sourcePitch)
        combine<Operation>(target, targetStart, source, sourceStart, width);
}

inline bool isUniform(const uint8_t* mask, size_t start, size_t count, bool valid) {
    const size_t head = std::min(count, (8 - start % 8) % 8), body = (count - head) / 8, tail = count - head - body * 8;
    const uint64_t expected = valid ? all : 0;
    if ((head && read(mask, start, head) != (expected & first(head)))
        || (tail && read(mask, start + count - tail, tail) != (expected & first(tail))))
        return false;
    const uint8_t* bytes = mask + (start + head) / 8;
    return body == 0 || (bytes[0] == uint8_t(expected) && std::memcmp(bytes, bytes + 1, body - 1) == 0);  // each byte like the one before
}
inline bool any(const uint8_t* mask, size_t start, size_t count) { return !isUniform(mask, start, count, false); }
inline bool isFull(const uint8_t* mask, size_t start, size_t count) { return isUniform(mask, start, count, true); }

// Conversion between 64 bits and 64 bytes of 0 or 1, all of which must be initialized.
inline uint64_t pack(const uint8_t* flags) {
    uint64_t bits = 0;
    for (int i = 0; i < 8; ++i) {
        uint64_t eight;
        std::memcpy(&eight, flags + 8 * i, 8);
        bits = bits << 8 | (eight * 0x8040201008040201) >> 56;
    }
    return bits;
}

PIXEL_INLINE void unpack(uint64_t bits, uint8_t* flags) {
    using Bytes [[gnu::vector_size(16)]] = uint8_t;
    using Fours [[gnu::vector_size(16)]] = uint32_t;
    using Eights [[gnu::vector_size(16)]] = uint64_t;
    constexpr Bytes masks = {128, 64, 32, 16, 8, 4, 2, 1, 128, 64, 32, 16, 8, 4, 2, 1};
    const auto twice = [](Bytes x) { return __builtin_shufflevector(x, x, 0, 0, 1, 1, 2, 2, 3, 3, 4, 4, 5, 5, 6, 6, 7, 7); };
    for (int half = 0; half < 2; ++half, bits <<= 32) {
        const Fours fourTimes = Fours(twice(twice(Bytes(Eights{__builtin_bswap64(bits), 0}))));  // each of four bytes of the mask
        const Bytes first = Bytes(__builtin_shufflevector(fourTimes, fourTimes, 0, 0, 1, 1)),
                    second = Bytes(__builtin_shufflevector(fourTimes, fourTimes, 2, 2, 3, 3));
        const Bytes found[] = {Bytes((first & masks) == masks) & 1, Bytes((second & masks) == masks) & 1};
        std::memcpy(flags + 32 * half, found, sizeof found);
    }
}

}

}
