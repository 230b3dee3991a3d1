#pragma once
#include <cstdint>
#include "frame/api.h"

inline namespace tessarin {

// Run-length codec of mask files. A stream is a row of runs: a signed 16-bit count, little-endian; above 0 that many bytes as they are,
// below 0 one byte to be repeated. The count -32768 ends it.
class TESSARIN_API RLE {
public:
    virtual ~RLE() = default;

    uint64_t computeNumBytesRLE(const uint8_t* input, uint64_t size) const;  // exactly what compress writes; 0 without input
    // New buffers are the caller's, for free(). False: no input or no memory; with verify also when the result does not read back.
    bool compress(const uint8_t* input, uint64_t size, uint8_t** encoded, uint64_t* encodedSize, bool verify = false) const;
    // False: a damaged stream, or one that holds nothing.
    static bool decompress(const uint8_t* encoded, uint64_t encodedSize, uint8_t** output, uint64_t* size);
    // Into the caller's buffer: false also when the stream holds more than it takes. What was written until then stays.
    static bool decompress(const uint8_t* encoded, uint64_t encodedSize, uint8_t* output, uint64_t capacity);

protected:
    static void writeCount(int16_t count, uint8_t** slot, uint8_t** output);  // into the reserved slot; the next one is reserved at output
    static int16_t readCount(const uint8_t** input);
};

}
