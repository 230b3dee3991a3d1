/*
 * Checks the codec against fixed streams, against a second encoder and with damaged input. encode
 * runs compress with verification, so each use of it also tests the round trip and the computed
 * size. encodeSlowly produces the same format one byte at a time, without word comparisons, and
 * serves as the reference for random input and for run lengths around the limit of 32767.
 */
#include <gmock/gmock.h>
#include <random>
#include "raster/RLE.h"

inline namespace tessarin {

using Bytes = std::vector<uint8_t>;
using testing::ElementsAre;

namespace {

Bytes encode(const Bytes& input) {
    uint8_t* encoded = nullptr;
    uint64_t size = 0;
    EXPECT_TRUE(RLE().compress(input.data(), input.size(), &encoded, &size, true));
    EXPECT_EQ(size, RLE().computeNumBytesRLE(input.data(), input.size()));
    const Bytes result(encoded, encoded + size);
    std::free(encoded);
    return result;
}

// Low byte first: 0xF9, 0xFF gives 0xFFF9, which is -7 as a signed count.
int16_t countAt(const Bytes& stream, size_t position) { return int16_t(stream[position] | stream[position + 1] << 8); }

// The rules of the format, byte by byte.
Bytes encodeSlowly(const Bytes& input) {
    // The first two bytes are the slot of the first count; close fills the open slot and appends
    // the next one.
    Bytes output(2);
    size_t slot = 0;
    int32_t literals = 0, repeats = 0;
    bool repeating = false;
    const auto close = [&](int32_t count) {
        output[slot] = uint8_t(count);
        output[slot + 1] = uint8_t(count >> 8);
        slot = output.size();
        output.resize(slot + 2);
    };
    // Stops before the last byte, since each step looks at the next one. The last byte is added
    // after the loop.
    for (size_t i = 0; i + 1 < input.size(); ++i) {
        const uint8_t byte = input[i];
        if (byte != input[i + 1] && repeating) {
            // This byte still belongs to the run but is not in repeats yet, hence the + 1.
            output.push_back(byte);
            close(-(repeats + 1));
            literals = repeats = 0;
            repeating = false;
        } else if (byte == input[i + 1] && repeating) {
            ++repeats;
        } else if (byte == input[i + 1] && i + 5 < input.size()
                   && std::all_of(&input[i], &input[i] + 5, [&](uint8_t b) { return b == byte; })) {
            if (literals > 0) close(literals);
            literals = 0;
            repeating = true;
            repeats = 1;
        } else {
            output.push_back(byte);
            ++literals;
        }
        if (literals == 32767) close(32767), literals = 0;
        // repeating stays set, so the rest of the run goes on from 0: after 32767 of 40000 equal
        // bytes, 7232 more are counted here and the last one makes 7233.
        if (repeats == 32767) output.push_back(byte), close(-32767), repeats = 0;
    }
    output.push_back(input.back());
    close(repeating ? -(repeats + 1) : literals + 1);
    // The low byte of the open slot is still 0 from resize, so this makes it 0x8000, the end
    // marker.
    output[slot + 1] = 0x80;
    return output;
}

}

TEST(RLE, WritesTheStoredFormat) {
    EXPECT_THAT(encode({'A', 'B', 'C', 'C', 'C', 'C', 'C', 'C', 'C', 'D'}),
                ElementsAre(2, 0, 'A', 'B', 0xF9, 0xFF, 'C', 1, 0, 'D', 0, 0x80));
    // Five equal bytes at the end stay literal, because a repeat run must have another byte after
    // its first five. The B in the next case provides it.
    EXPECT_THAT(encode({'A', 'A', 'A', 'A', 'A'}), ElementsAre(5, 0, 'A', 'A', 'A', 'A', 'A', 0, 0x80));
    EXPECT_THAT(encode({'A', 'A', 'A', 'A', 'A', 'B'}), ElementsAre(0xFB, 0xFF, 'A', 1, 0, 'B', 0, 0x80));
    EXPECT_THAT(encode({7}), ElementsAre(1, 0, 7, 0, 0x80));

    const Bytes equal = encode(Bytes(40000, 9));
    // Two repeat runs of 3 bytes each and the end marker.
    EXPECT_EQ(equal.size(), 8u);
    EXPECT_EQ(countAt(equal, 0), -32767);
    EXPECT_EQ(countAt(equal, 3), -7233);

    Bytes different(40000);
    for (size_t i = 0; i < different.size(); ++i) different[i] = uint8_t(i);
    const Bytes literal = encode(different);
    EXPECT_EQ(countAt(literal, 0), 32767);
    // The second count follows the first one and its 32767 literals.
    EXPECT_EQ(countAt(literal, 2 + 32767), 7233);
}

TEST(RLE, EncodesEveryMixtureOfRunsByTheRules) {
    // The fixed seed makes a failure repeatable.
    std::mt19937 random(1);
    for (int round = 0; round < 3000; ++round) {
        // Pieces of 1 to 9 bytes lie on both sides of the minimum of five. With three values,
        // neighbours often merge into longer runs.
        Bytes input;
        while (input.empty() || random() % 8) input.insert(input.end(), 1 + random() % 9, uint8_t(random() % 3));
        ASSERT_EQ(encode(input), encodeSlowly(input));
    }
    for (const size_t run : {32766, 32767, 32768, 32769, 65534, 65535})  // where runs are cut
        for (const size_t before : {0, 1})
            for (const size_t after : {0, 1, 6}) {
                // One byte before shifts the run against the word steps; six bytes after are just
                // enough for a second repeat run.
                Bytes input(before, 1);
                input.resize(before + run, 2);
                input.resize(before + run + after, 3);
                ASSERT_EQ(encode(input), encodeSlowly(input)) << run << ' ' << before << ' ' << after;
            }
}

TEST(RLE, RefusesDamagedStreams) {
    // The last two cases tell the two forms of decompress apart: an empty stream fits a buffer but
    // gives nothing to allocate, and 16 repeated bytes exceed the buffer of 10 but can be
    // allocated.
    struct { const char* what; Bytes stream; } cases[] = {
        {"empty", {}},
        {"no end marker", {1, 0, 7}},
        {"literals beyond the end", {9, 0, 1, 2, 0, 0x80}},
        {"no byte to repeat", {0xFB, 0xFF}},
        {"nothing inside", {0, 0x80}},
        {"more than the buffer takes", {0xF0, 0xFF, 1, 0, 0x80}},
    };
    for (const auto& [what, stream] : cases) {
        uint8_t small[10] = {};
        const bool fits = RLE::decompress(stream.data(), stream.size(), small, sizeof small);
        EXPECT_EQ(fits, std::string(what) == "nothing inside") << what;

        uint8_t* output = nullptr;
        uint64_t size = 0;
        const bool decoded = RLE::decompress(stream.data(), stream.size(), &output, &size);
        EXPECT_EQ(decoded, std::string(what) == "more than the buffer takes") << what;
        std::free(output);
    }
    uint8_t* output = nullptr;
    uint64_t size = 0;
    EXPECT_FALSE(RLE().compress(nullptr, 0, &output, &size));
}

}
