/*
 * Computes the MD5 digest of an object's serialized bytes as text. GetDigest obtains the bytes
 * from a memory stream, and MD5Update cuts them into blocks of 64 bytes for MD5Transform, keeping
 * a remainder in the context. Padding and length pass through MD5Update as well, after which the
 * state is the digest. Words are copied without swapping bytes, which presumes a little-endian
 * machine.
 */
#include "util/ObjectDigests.h"
#include <array>
#include <bit>
#include <cmath>
#include <cstring>

inline namespace tessarin {

namespace {

// MD5, RFC 1321.
struct MD5Context {
    uint32_t state[4]{0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476};
    // Bits processed so far. MD5Update also derives the fill level of `buffer` from it, so no
    // second counter is needed.
    uint64_t bits = 0;
    uint8_t buffer[64];
};

// The sixteen steps of one round. Unrolled, every index and shift is a constant.
template <int round, class Mix>
void mixRound(uint32_t& a, uint32_t& b, uint32_t& c, uint32_t& d, const uint32_t* words, const uint32_t* sines, Mix&& mix) {
    // Step i of a round uses word (stride * i + start) % 16: in round 1, step 2 takes word 11.
    constexpr int stride[]{1, 5, 3, 7}, start[]{0, 1, 5, 0},
        shifts[4][4]{{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};
#pragma GCC unroll 16
    for (int i = 0; i < 16; ++i) {
        const uint32_t sum = a + mix(b, c, d) + words[(stride[round] * i + start[round]) % 16] + sines[16 * round + i];
        // The four variables change roles with each step. Sixteen steps are four full turns, so
        // each is back in its place for the next round.
        a = d;
        d = c;
        c = b;
        b += std::rotl(sum, shifts[round][i % 4]);
    }
}

void MD5Transform(uint32_t state[4], const uint8_t* block) {
    // Filled once, on first use. The first entry is |sin(1)| * 2^32 rounded down, 0xD76AA478.
    static const auto sines = [] {
        std::array<uint32_t, 64> values;
        for (int i = 0; i < 64; ++i) values[size_t(i)] = uint32_t(std::floor(std::abs(std::sin(i + 1.0)) * 4294967296.0));
        return values;
    }();
    uint32_t words[16], a = state[0], b = state[1], c = state[2], d = state[3];
    std::memcpy(words, block, 64);
    mixRound<0>(a, b, c, d, words, sines.data(), [](uint32_t x, uint32_t y, uint32_t z) { return (x & y) | (~x & z); });
    // The two terms have no bit in common, so the sum equals a bitwise or.
    mixRound<1>(a, b, c, d, words, sines.data(), [](uint32_t x, uint32_t y, uint32_t z) { return (x & z) + (y & ~z); });
    mixRound<2>(a, b, c, d, words, sines.data(), [](uint32_t x, uint32_t y, uint32_t z) { return x ^ y ^ z; });
    mixRound<3>(a, b, c, d, words, sines.data(), [](uint32_t x, uint32_t y, uint32_t z) { return y ^ (x | ~z); });
    state[0] += a;
    state[1] += b;
    state[2] += c;
    state[3] += d;
}

void MD5Update(MD5Context& context, const uint8_t* bytes, size_t count) {
    size_t filled = context.bits / 8 % 64;
    context.bits += uint64_t(count) * 8;
    while (count > 0) {
        // Whole blocks are hashed in place as long as nothing is buffered; only the remainder is
        // copied.
        if (filled == 0 && count >= 64) {
            MD5Transform(context.state, bytes);
            bytes += 64;
            count -= 64;
            continue;
        }
        const size_t part = std::min(count, 64 - filled);
        std::memcpy(context.buffer + filled, bytes, part);
        bytes += part;
        count -= part;
        filled = (filled + part) % 64;
        if (filled == 0) MD5Transform(context.state, context.buffer);
    }
}

void DigestToHexString(const uint8_t digest[16], wchar_t text[33]) {
    for (int i = 0; i < 16; ++i) {
        text[2 * i] = L"0123456789abcdef"[digest[i] >> 4];
        text[2 * i + 1] = L"0123456789abcdef"[digest[i] & 15];
    }
    text[32] = 0;
}

}

namespace RasterUtil {

HRESULT GetDigest(IUnknown* object, BSTR* text) {
    if (!text) return E_POINTER;
    if (!object) return E_INVALIDARG;
    *text = nullptr;
    // A blob stream is digested by its content. Other objects are serialized into a new one first.
    ComPtr<IMemoryBlobStream> blob = query<IMemoryBlobStream>(object);
    if (!blob) {
        blob = createObject<IMemoryBlobStream>(CLSID_MemoryBlobStream);
        const auto stream = createObject<IObjectStream>(CLSID_ObjectStream);
        if (!blob || !stream) return E_FAIL;
        RETURN_IF_FAILED(stream->putref_Stream(blob.get()));
        RETURN_IF_FAILED(stream->SaveObject(object));
    }
    void* data = nullptr;
    int32_t size = 0;
    RETURN_IF_FAILED(blob->GetMemory(&data, &size));

    MD5Context context;
    MD5Update(context, static_cast<const uint8_t*>(data), size_t(size));
    // Taken before the padding, because MD5Update would add the padding to the length.
    const uint64_t bits = context.bits;
    const uint8_t padding[64]{0x80};
    const size_t filled = bits / 8 % 64;
    // Pads to 56 bytes modulo 64, leaving eight for the length. A message of 3 bytes gets 53, and
    // one of 60 bytes gets 60, which adds a block. The count lies between 1 and 64, so the array
    // suffices.
    MD5Update(context, padding, filled < 56 ? 56 - filled : 120 - filled);
    uint8_t length[8], digest[16];
    std::memcpy(length, &bits, 8);
    MD5Update(context, length, 8);
    std::memcpy(digest, context.state, 16);
    wchar_t digits[33];
    DigestToHexString(digest, digits);
    *text = SysAllocString(digits);
    return *text ? S_OK : E_OUTOFMEMORY;
}

}

}
