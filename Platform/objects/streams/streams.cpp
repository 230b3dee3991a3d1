/*
 * Transfers exact byte counts to and from an IStream, measures what is left of one, decodes Base64
 * text into one, and offers zlib as a COM object. The decoder collects its whole result in memory
 * and passes it on through HxStreamWrite. Both zlib directions share one routine that checks the
 * arguments and turns zlib's results into HRESULTs.
 */
#include "objects/streams/streams.h"
#include <zlib.h>
#include <vector>
#include "com/factory.h"

inline namespace tessarin {

HRESULT HxStreamWrite(IStream* stream, const void* data, uint32_t count) {
    if (!stream) return E_INVALIDARG;
    uint32_t written = 0;
    if (count) RETURN_IF_FAILED(stream->Write(data, count, &written));
    // A short write is an error even if the stream reported success. With count 0 the stream is
    // not called, so data may be null.
    return written == count ? S_OK : E_FAIL;
}

HRESULT HxStreamRead(IStream* stream, void* data, uint32_t count, uint32_t* read) {
    if (read) *read = 0;
    if (!stream) return E_INVALIDARG;
    uint32_t bytesRead = 0;
    if (count) RETURN_IF_FAILED(stream->Read(data, count, &bytesRead));
    if (read) *read = bytesRead;
    return read || bytesRead == count ? S_OK : E_FAIL;
}

uint64_t HxStreamLeft(IStream* stream) {
    uint64_t position = 0, end = 0;
    // Origin 1 is the current position and 2 the end. Measuring moves the stream, so the next line
    // has to move it back.
    if (!stream || FAILED(stream->Seek(0, 1, &position)) || FAILED(stream->Seek(0, 2, &end))) return 0;
    // A position beyond the end gives 0 instead of a wrapped unsigned difference.
    return SUCCEEDED(stream->Seek(int64_t(position), 0, nullptr)) && position < end ? end - position : 0;
}

HRESULT StrmUtil::DecodeStreamFromBase64(const wchar_t* text, IStream* stream) {
    if (!text || !stream) return E_INVALIDARG;
    std::vector<uint8_t> bytes;
    uint32_t bits = 0;
    int digits = 0, padding = 0;
    for (; *text; ++text) {
        const wchar_t c = *text;
        if (c == L' ' || (c >= L'\t' && c <= L'\r')) continue;
        if (c == L'=') { ++padding; continue; }
        const int value = c >= L'A' && c <= L'Z'   ? c - L'A'
                          : c >= L'a' && c <= L'z' ? c - L'a' + 26
                          : c >= L'0' && c <= L'9' ? c - L'0' + 52
                          : c == L'+'              ? 62
                          : c == L'/'              ? 63
                                                   : -1;
        if (value < 0 || padding) return E_INVALIDARG;
        // Four digits make 24 bits: SGVs is 18, 6, 21, 44, which gives the bytes 48 65 6C, "Hel".
        bits = bits << 6 | uint32_t(value);
        if (++digits % 4) continue;
        bytes.insert(bytes.end(), {uint8_t(bits >> 16), uint8_t(bits >> 8), uint8_t(bits)});
    }
    const int rest = digits % 4;
    // One leftover digit has only 6 bits, too few for a byte. Padding may be missing, but if
    // present it must complete the group of four.
    if (rest == 1 || padding > 2 || (padding && rest + padding != 4)) return E_INVALIDARG;
    if (rest >= 2) bytes.push_back(uint8_t(bits >> (rest == 2 ? 4 : 10)));
    if (rest == 3) bytes.push_back(uint8_t(bits >> 2));
    return HxStreamWrite(stream, bytes.data(), uint32_t(bytes.size()));
}

namespace {

class ZlibCompression final : public ComObject<ZlibCompression, IZlibCompression> {
public:
    HRESULT GetBound(int32_t size, int32_t* bound) override {
        if (!bound) return E_POINTER;
        const uLong largest = size < 0 ? 0 : compressBound(uLong(size));
        if (size < 0 || largest > INT32_MAX) return E_INVALIDARG;
        *bound = int32_t(largest);
        return S_OK;
    }
    HRESULT Compress(const uint8_t* source, int32_t size, uint8_t* target, int32_t* targetSize) override {
        return run(source, size, target, targetSize, [](auto... arguments) { return compress(arguments...); });
    }
    HRESULT Uncompress(const uint8_t* source, int32_t size, uint8_t* target, int32_t* targetSize) override {
        return run(source, size, target, targetSize, [](auto... arguments) { return uncompress(arguments...); });
    }

private:
    template <class Work> static HRESULT run(const uint8_t* source, int32_t size, uint8_t* target, int32_t* targetSize, Work work) {
        if (!target || !targetSize || (!source && size)) return E_POINTER;
        if (size < 0 || *targetSize < 0) return E_INVALIDARG;
        // zlib reads the capacity from length and replaces it by the number of bytes produced;
        // targetSize changes only on success.
        uLongf length = uLongf(*targetSize);
        const int result = work(target, &length, source, uLong(size));
        if (result == Z_MEM_ERROR) return E_OUTOFMEMORY;
        if (result != Z_OK) return E_FAIL;
        *targetSize = int32_t(length);
        return S_OK;
    }
};

const RegisterClass<ZlibCompression> registration{CLSID_ZlibCompression, L"ZlibCompression"};

}

}
