/*
 * Packs a pixel block into a byte array and restores it from one. Export describes the block in a
 * header, runs each plane's pixels and mask through a Deflater, and writes the header last, once
 * the compressed size is known. Import locks the array and lets import compare the header with the
 * target block, unpack the stream into memory and only then copy it into the planes. Both
 * directions must keep the same plane order and sizes, because nothing in the stream separates the
 * planes.
 */
#include <cstring>
#include <zlib.h>
#include "objects/pixels/PixelPlane.h"
#include "objects/pixels/pixelBlock.h"
#include "objects/property/ValueObject.h"

inline namespace tessarin {

namespace {

// Layout: this record, little-endian, then one zlib stream with each plane's pixels and mask.
struct Header {
    uint32_t mark = 0x314B4250;   // "PBK1"
    int32_t planes = 0, width = 0, height = 0, type = 0;
    uint32_t packedSize = 0;
};
// The record is copied as raw bytes, so padding would become part of the format: six fields of
// four bytes give 24.
static_assert(sizeof(Header) == 24);

HRESULT describe(IPixelBlock* block, Header& header) {
    rstPixelType type = rstPixelUnknown;
    RETURN_IF_FAILED(block->get_Planes(&header.planes));
    RETURN_IF_FAILED(block->get_Width(&header.width));
    RETURN_IF_FAILED(block->get_Height(&header.height));
    RETURN_IF_FAILED(block->get_PixelType(0, &type));
    header.type = type;
    return S_OK;
}

class PixelBlockBytes final : public ComObject<PixelBlockBytes, IPixelBlockBytes> {
public:
    HRESULT Export(IPixelBlock* block, double, SAFEARRAY** bytes) override {
        RETURN_IF_FAILED(answer(nullptr, bytes));
        if (!block) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            Header header;
            RETURN_IF_FAILED(describe(block, header));
            // Keeps 24 bytes free at the front for the header; the Deflater appends behind them.
            std::vector<uint8_t> packed(sizeof header);
            Deflater deflater(packed);
            for (int32_t index = 0; index < header.planes; ++index) {
                const PixelPlane plane = planeOf(block, index);
                if (!plane) return E_INVALIDARG;
                deflater.add(plane.data, plane.count() * bytesPerPixel(rstPixelType(header.type)));
                // A plane without a mask is written as all valid, so that the stream has the same
                // shape either way: 30 pixels bring 4 mask bytes.
                if (plane.mask) deflater.add(plane.mask, plane.maskBytes());
                else deflater.add(std::vector<uint8_t>(plane.maskBytes(), 0xFF).data(), plane.maskBytes());
            }
            deflater.end();
            // Array bounds are signed 32-bit numbers; the limit also lets packedSize fit its
            // field.
            if (packed.size() > INT32_MAX) return E_OUTOFMEMORY;
            header.packedSize = uint32_t(packed.size() - sizeof header);
            std::memcpy(packed.data(), &header, sizeof header);
            const SAFEARRAYBOUND bound{uint32_t(packed.size()), 0};
            void* target = nullptr;
            SAFEARRAY* array = SafeArrayCreate(VT_UI1, 1, &bound);
            if (!array || SafeArrayAccessData(array, &target) < 0) return E_OUTOFMEMORY;
            std::memcpy(target, packed.data(), packed.size());
            SafeArrayUnaccessData(array);
            *bytes = array;
            return S_OK;
        });
    }

    HRESULT Import(SAFEARRAY* bytes, IPixelBlock* block) override {
        if (!block) return E_INVALIDARG;
        int32_t low = 0, high = -1;
        VARTYPE element = VT_EMPTY;
        void* data = nullptr;
        // A null or empty array is no error: the block stays as it was.
        if (!bytes || SafeArrayGetLBound(bytes, 1, &low) < 0 || SafeArrayGetUBound(bytes, 1, &high) < 0 || high < low) return S_FALSE;
        if (SafeArrayGetVartype(bytes, &element) < 0 || element != VT_UI1 || SafeArrayGetDim(bytes) != 1
            || SafeArrayAccessData(bytes, &data) < 0)
            return E_INVALIDARG;
        // Widened before the subtraction, since distant bounds would overflow 32 bits; bounds 0
        // and 23 give 24 bytes. The result is held so that the array is unlocked after a failure
        // too.
        const HRESULT result = guarded([&] { return import(static_cast<const uint8_t*>(data), size_t(int64_t(high) - low + 1), block); });
        SafeArrayUnaccessData(bytes);
        return result;
    }

private:
    class Deflater {
    public:
        explicit Deflater(std::vector<uint8_t>& target) : target(target) {
            if (deflateInit(&stream, Z_BEST_SPEED) != Z_OK) throw std::bad_alloc();
        }
        ~Deflater() { deflateEnd(&stream); }
        // zlib counts its input in a uInt, so a large plane goes in by parts of at most 1 GiB: 2.5
        // GiB take three rounds.
        void add(const void* data, size_t size) {
            const uint8_t* next = static_cast<const uint8_t*>(data);
            while (size > 0) {
                const size_t part = std::min<size_t>(size, 1 << 30);
                stream.next_in = const_cast<uint8_t*>(next);
                stream.avail_in = uInt(part);
                run(Z_NO_FLUSH);
                next += part;
                size -= part;
            }
        }
        // Must follow the last add: it writes out what zlib still holds back, and the checksum.
        void end() { run(Z_FINISH); }
    private:
        void run(int flush) {
            uint8_t buffer[65536];
            // A full buffer may mean that more output waits; only room left in it shows that zlib
            // has taken all the input.
            do {
                stream.next_out = buffer;
                stream.avail_out = sizeof buffer;
                deflate(&stream, flush);
                target.insert(target.end(), buffer, buffer + (sizeof buffer - stream.avail_out));
            } while (stream.avail_out == 0);
        }
        std::vector<uint8_t>& target;
        z_stream stream{};
    };

    static bool unpack(const uint8_t* packed, uint32_t size, std::vector<uint8_t>& content) {
        z_stream stream{};
        if (inflateInit(&stream) != Z_OK) throw std::bad_alloc();
        stream.next_in = const_cast<uint8_t*>(packed);
        stream.avail_in = size;
        size_t filled = 0;
        int state = Z_OK;
        while (state == Z_OK && filled < content.size()) {
            const size_t part = std::min<size_t>(content.size() - filled, 1 << 30);
            stream.next_out = content.data() + filled;
            stream.avail_out = uInt(part);
            state = inflate(&stream, Z_NO_FLUSH);
            filled += part - stream.avail_out;
            if (stream.avail_in == 0 && stream.avail_out > 0) break;
        }
        uint8_t spare = 0;   // the stream must end here: this verifies its checksum, and that no data are left
        if (state == Z_OK) {
            stream.next_out = &spare;
            stream.avail_out = 1;
            state = inflate(&stream, Z_FINISH);
        }
        // total_out also counts a byte that went to `spare`, so a stream that is one byte too long
        // fails here.
        const bool isComplete = state == Z_STREAM_END && filled == content.size() && stream.total_out == content.size();
        inflateEnd(&stream);
        return isComplete;
    }

    // No plane is written until the header has matched and the whole stream is unpacked, so a
    // damaged stream leaves the block unchanged.
    static HRESULT import(const uint8_t* bytes, size_t size, IPixelBlock* block) {
        Header header, target;
        if (size < sizeof header || describe(block, target) < 0) return E_INVALIDARG;
        std::memcpy(&header, bytes, sizeof header);
        if (header.mark != target.mark || header.planes != target.planes || header.width != target.width || header.height != target.height
            || header.type != target.type || header.packedSize > size - sizeof header)
            return E_INVALIDARG;
        // For 10 by 3 pixels of two bytes: 60 pixel bytes and (30 + 7) / 8 = 4 mask bytes, so 64
        // per plane.
        const size_t pixels = size_t(header.width) * header.height, pixelBytes = pixels * bytesPerPixel(rstPixelType(header.type)),
                     maskBytes = (pixels + 7) / 8;
        std::vector<uint8_t> content((pixelBytes + maskBytes) * header.planes);
        if (!unpack(bytes + sizeof header, header.packedSize, content)) return E_INVALIDARG;
        const uint8_t* source = content.data();
        for (int32_t index = 0; index < header.planes; ++index) {
            const PixelPlane plane = planeOf(block, index);
            if (!plane) return E_INVALIDARG;
            std::memcpy(plane.data, source, pixelBytes);
            if (plane.mask) std::memcpy(plane.mask, source + pixelBytes, maskBytes);
            source += pixelBytes + maskBytes;
        }
        return S_OK;
    }
};

const RegisterClass<PixelBlockBytes> registration{CLSID_PixelBlockBytes, L"PixelBlockBytes"};

}

}
