/*
 * Encodes and decodes with two walks: forEachRun cuts input into literal and repeat runs, and
 * forEachEncodedRun steps through a stream and checks its bounds. computeNumBytesRLE and compress
 * share the first walk, so the buffer allocated beforehand has exactly the size that is written.
 * Both forms of decompress share the second; the allocating one walks the stream once to count and
 * once more to fill. No state is kept between calls.
 */
#include "raster/RLE.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>

inline namespace tessarin {

namespace {

// The word tricks below need this order too: the lowest byte of a word is the first in memory, so
// countr_zero / 8 is the offset of the first hit.
static_assert(std::endian::native == std::endian::little, "counts and words are taken from memory as they are");

constexpr int16_t endMarker = -32768;
// The negative of this still fits 16 bits and differs from endMarker, so no run can be mistaken
// for the end.
constexpr uint64_t longestRun = 32767;
constexpr uint64_t minimumRepeat = 5;  // shorter ones are not worth a run of their own

uint64_t loadWord(const uint8_t* bytes) {
    uint64_t word;
    std::memcpy(&word, bytes, sizeof word);
    return word;
}

// Start of the next repeat run: minimumRepeat equal bytes with at least one more byte after them. `size` if there is none.
uint64_t findRepeat(const uint8_t* input, uint64_t position, uint64_t size) {
    // Also keeps the subtraction below from wrapping around.
    if (size <= minimumRepeat) return size;
    const uint64_t limit = size - minimumRepeat;
    constexpr uint64_t low = 0x7F7F7F7F7F7F7F7F;
    // Compares bytes 0 to 7 with their successors, which reads nine bytes. Four adjacent matches
    // mean five equal bytes; eight comparisons can show that for starts 0 to 4, hence the step of
    // 5.
    for (; position + 9 <= size; position += 5) {
        const uint64_t difference = loadWord(input + position) ^ loadWord(input + position + 1);
        // Adding 0x7F to the low seven bits sets the top bit unless they are 0, and cannot carry
        // into the next byte.
        const uint64_t equal = ~(((difference & low) + low) | difference | low);  // the top bit of each byte that equals the next one
        const uint64_t found = equal & equal >> 8 & equal >> 16 & equal >> 24;
        if (found) {
            position += std::countr_zero(found) / 8;
            // If the five bytes end the input, no byte follows them, and a later start would be
            // even closer to the end.
            return position < limit ? position : size;
        }
    }
    for (; position < limit; ++position)
        if (std::all_of(input + position + 1, input + position + minimumRepeat, [&](uint8_t byte) { return byte == input[position]; }))
            return position;
    return size;
}

// Returns the position after the last equal byte. Unlike findRepeat, it may run up to the end of
// the input.
uint64_t endOfRepeat(const uint8_t* input, uint64_t position, uint64_t size) {
    const uint8_t byte = input[position];
    const uint64_t pattern = byte * 0x0101010101010101u;
    for (; position + 8 <= size; position += 8)
        if (const uint64_t difference = loadWord(input + position) ^ pattern) return position + std::countr_zero(difference) / 8;
    while (position < size && input[position] == byte) ++position;
    return position;
}

// Splits the input into runs: literal(first byte, count) and repeat(first byte, count).
template <class Literal, class Repeat> void forEachRun(const uint8_t* input, uint64_t size, Literal&& literal, Repeat&& repeat) {
    // Cuts long runs: 40000 equal bytes become 32767 and 7233. Does nothing if position equals
    // end, as when a repeat begins right away.
    const auto inPieces = [&](uint64_t position, uint64_t end, auto& run) {
        for (uint64_t count; position < end; position += count) {
            count = std::min(end - position, longestRun);
            run(input + position, count);
        }
    };
    for (uint64_t position = 0; position < size;) {
        const uint64_t start = findRepeat(input, position, size);
        inPieces(position, start, literal);
        if (start == size) break;
        position = endOfRepeat(input, start, size);
        inPieces(start, position, repeat);
    }
}

}

// A count stands before its data but is written after them, so two pointers travel along: slot for
// the open count, output for the next free byte.
void RLE::writeCount(int16_t count, uint8_t** slot, uint8_t** output) {
    std::memcpy(*slot, &count, sizeof count);
    *slot = *output;
    *output += sizeof count;
}

int16_t RLE::readCount(const uint8_t** input) {
    int16_t count;
    std::memcpy(&count, *input, sizeof count);
    *input += sizeof count;
    return count;
}

uint64_t RLE::computeNumBytesRLE(const uint8_t* input, uint64_t size) const {
    if (!input || size == 0) return 0;
    // Starts with the end marker. A literal run costs 2 bytes plus its data, a repeat run 3:
    // ABCCCCCCCD takes 2 + 4 + 3 + 3 = 12.
    uint64_t bytes = sizeof endMarker;
    forEachRun(input, size, [&](const uint8_t*, uint64_t count) { bytes += 2 + count; }, [&](const uint8_t*, uint64_t) { bytes += 3; });
    return bytes;
}

bool RLE::compress(const uint8_t* input, uint64_t size, uint8_t** encoded, uint64_t* encodedSize, bool verify) const {
    *encoded = nullptr;
    *encodedSize = computeNumBytesRLE(input, size);
    if (*encodedSize == 0) return false;
    *encoded = static_cast<uint8_t*>(std::malloc(*encodedSize));
    if (!*encoded) {
        *encodedSize = 0;
        return false;
    }

    uint8_t* slot = *encoded;
    uint8_t* output = slot + 2;
    forEachRun(
        input, size,
        [&](const uint8_t* bytes, uint64_t count) {
            std::memcpy(output, bytes, count);
            output += count;
            writeCount(int16_t(count), &slot, &output);
        },
        [&](const uint8_t* byte, uint64_t count) {
            *output++ = *byte;
            writeCount(int16_t(-int32_t(count)), &slot, &output);
        });
    // The slot reserved by the last writeCount is left over for the end marker, which completes
    // encodedSize.
    std::memcpy(slot, &endMarker, sizeof endMarker);
    if (!verify) return true;

    uint8_t* decoded = nullptr;
    uint64_t decodedSize = 0;
    // After a mismatch the caller still owns the encoded buffer and has to free it.
    const bool same = decompress(*encoded, *encodedSize, &decoded, &decodedSize) && decodedSize == size
                      && std::memcmp(decoded, input, size) == 0;
    std::free(decoded);
    return same;
}

// Calls run(count, data) for each run until it returns false. Returns false then, and for a stream that ends before its end marker.
template <class Run>
static bool forEachEncodedRun(const uint8_t* encoded, uint64_t size, int16_t (*readCount)(const uint8_t**), Run&& run) {
    if (!encoded || size < 2) return false;
    // Bytes beyond the count that is read next. A run must leave two bytes for the following
    // count, so readCount stays inside the stream. Bytes after the end marker are ignored.
    uint64_t remaining = size - 2;
    for (int32_t count = readCount(&encoded); count != endMarker; count = readCount(&encoded)) {
        // A count of 0 also takes one data byte, but produces no output.
        const uint64_t data = count > 0 ? count : 1;
        if (remaining < data + 2 || !run(count, encoded)) return false;
        encoded += data;
        remaining -= data + 2;
    }
    return true;
}

bool RLE::decompress(const uint8_t* encoded, uint64_t encodedSize, uint8_t** output, uint64_t* size) {
    *output = nullptr;
    uint64_t total = 0;
    const bool isComplete = forEachEncodedRun(encoded, encodedSize, readCount, [&](int32_t count, const uint8_t*) {
        total += std::abs(count);
        return true;
    });
    *size = isComplete ? total : 0;
    if (*size == 0) return false;
    *output = static_cast<uint8_t*>(std::malloc(total));
    return *output && decompress(encoded, encodedSize, *output, total);
}

bool RLE::decompress(const uint8_t* encoded, uint64_t encodedSize, uint8_t* output, uint64_t capacity) {
    if (!output) return false;
    return forEachEncodedRun(encoded, encodedSize, readCount, [&](int32_t count, const uint8_t* data) {
        const uint64_t length = std::abs(count);
        // capacity is the room that is left. A stream that needs less succeeds as well, and the
        // rest of the buffer keeps its content.
        if (length > capacity) return false;
        if (count > 0) std::memcpy(output, data, length);
        else std::memset(output, *data, length);
        output += length;
        capacity -= length;
        return true;
    });
}

}
