#pragma once
#include <cstdint>
#include "frame/api.h"

inline namespace tessarin {

// Run-length codec for mask files. A stream is a sequence of runs, each with a signed 16-bit little-endian count: if positive, that many
// literal bytes follow; if negative, a single byte that is repeated -count times. The count -32768 ends the stream.
class TESSARIN_API RLE {
public:
    virtual ~RLE() = default;

    uint64_t computeNumBytesRLE(const uint8_t* input, uint64_t size) const;  // number of bytes that compress writes; 0 without input
    // The caller frees `encoded` with free(). False without input or memory; with verify, also if decompressing does not restore the input.
    bool compress(const uint8_t* input, uint64_t size, uint8_t** encoded, uint64_t* encodedSize, bool verify = false) const;
    // The caller frees `output` with free(). False if the stream is damaged or contains no data.
    static bool decompress(const uint8_t* encoded, uint64_t encodedSize, uint8_t** output, uint64_t* size);
    // Decompresses into the caller's buffer. False if the stream is damaged or exceeds the capacity; the buffer may then be partly filled.
    static bool decompress(const uint8_t* encoded, uint64_t encodedSize, uint8_t* output, uint64_t capacity);

protected:
    static void writeCount(int16_t count, uint8_t** slot, uint8_t** output);  // fills the reserved slot, reserves the next one at output
    static int16_t readCount(const uint8_t** input);
};

}
