/*
 * Converts raw pixels to and from JPEG 2000 codestreams with OpenJPEG, entirely in memory. Both
 * directions give the library a stream whose callbacks copy from or to the caller's buffer, with
 * the position kept in a Bytes passed as user data. Encoding splits the pixels into one plane per
 * band; decoding checks the header against the expected picture and interleaves the planes again.
 * Coding failures return 0 or false, while a codec or stream that can't be created throws
 * std::bad_alloc.
 */
#include <algorithm>
#include <bit>
#include <cstring>
#include <memory>
#include <openjpeg.h>
#include "quv/TileCodec.h"

inline namespace tessarin {

namespace quv {

namespace {

template <auto destroy> struct Destroyer {
    template <class T> void operator()(T* object) const { destroy(object); }
};
using Codec = std::unique_ptr<opj_codec_t, Destroyer<opj_destroy_codec>>;
using Image = std::unique_ptr<opj_image_t, Destroyer<opj_image_destroy>>;
using Stream = std::unique_ptr<opj_stream_t, Destroyer<opj_stream_destroy>>;

// room is the capacity when writing and the size of the input when reading. length is the furthest
// end of the written data, even if position has since moved back.
struct Bytes {
    uint8_t* data;
    int64_t room, position = 0, length = 0;
};

bool seek(Bytes& bytes, int64_t position) {
    if (position < 0 || position > bytes.room) return false;
    bytes.position = position;
    return true;
}

// The stream keeps the address of bytes, so bytes must outlive it; both callers declare it before
// the stream.
Stream openStream(Bytes& bytes, bool reading) {
    Stream stream(opj_stream_create(1 << 16, reading));
    if (!stream) throw std::bad_alloc();
    opj_stream_set_user_data(stream.get(), &bytes, nullptr);
    opj_stream_set_user_data_length(stream.get(), OPJ_UINT64(reading ? bytes.room : 0));
    opj_stream_set_read_function(stream.get(), [](void* to, OPJ_SIZE_T count, void* user) -> OPJ_SIZE_T {
        auto& from = *static_cast<Bytes*>(user);
        const int64_t read = std::min<int64_t>(int64_t(count), from.room - from.position);
        // OpenJPEG takes -1 as the end of the stream.
        if (read < 1) return OPJ_SIZE_T(-1);
        std::memcpy(to, from.data + from.position, size_t(read));
        from.position += read;
        return OPJ_SIZE_T(read);
    });
    opj_stream_set_write_function(stream.get(), [](void* data, OPJ_SIZE_T count, void* user) -> OPJ_SIZE_T {
        auto& to = *static_cast<Bytes*>(user);
        // Writes the whole block or nothing, so a result larger than the buffer fails the encoding
        // instead of being cut off.
        if (int64_t(count) > to.room - to.position) return OPJ_SIZE_T(-1);
        std::memcpy(to.data + to.position, data, count);
        to.position += int64_t(count);
        to.length = std::max(to.length, to.position);
        return count;
    });
    opj_stream_set_skip_function(stream.get(), [](OPJ_OFF_T count, void* user) -> OPJ_OFF_T {
        auto& buffer = *static_cast<Bytes*>(user);
        return seek(buffer, buffer.position + count) ? count : -1;
    });
    opj_stream_set_seek_function(stream.get(), [](OPJ_OFF_T position, void* user) -> OPJ_BOOL {
        return seek(*static_cast<Bytes*>(user), position);
    });
    return stream;
}

}

// quality: 0 lossless; otherwise the maximum size of the image, in 255ths of its uncompressed size.
int32_t encodeJpeg2000(const uint8_t* pixels, const Picture& picture, int32_t quality, uint8_t* out, int32_t room) {
    opj_image_cmptparm_t shapes[3]{};
    for (auto& shape : shapes) {
        shape.dx = shape.dy = 1;
        shape.w = OPJ_UINT32(picture.width);
        shape.h = OPJ_UINT32(picture.height);
        shape.prec = OPJ_UINT32(picture.bits);
    }
    const Image image(opj_image_create(OPJ_UINT32(picture.bands), shapes, picture.bands == 3 ? OPJ_CLRSPC_SRGB : OPJ_CLRSPC_GRAY));
    if (!image) throw std::bad_alloc();
    image->x1 = OPJ_UINT32(picture.width);
    image->y1 = OPJ_UINT32(picture.height);
    const int64_t count = int64_t(picture.width) * picture.height;
    for (int32_t band = 0; band < picture.bands; ++band) {
        OPJ_INT32* values = image->comps[band].data;
        for (int64_t i = 0; i < count; ++i) {
            // 16-bit pixels have one band and the low byte first: bytes 0x34 0x12 give 0x1234.
            // With three 8-bit bands, band 1 of pixel 2 is at byte 2 * 3 + 1 = 7.
            values[i] = picture.bits == 16 ? pixels[2 * i] | pixels[2 * i + 1] << 8 : pixels[i * picture.bands + band];
        }
    }

    opj_cparameters_t options;
    opj_set_default_encoder_parameters(&options);
    options.tcp_numlayers = 1;
    options.cp_disto_alloc = 1;
    // The rate is a compression ratio: quality 51 gives 255 / 51 = 5, a fifth of the size. 0 sets
    // no limit, which lossless coding needs along with the reversible transform.
    options.tcp_rates[0] = quality > 0 ? std::max(255.0f / float(quality), 1.0f) : 0;
    options.irreversible = quality > 0;
    options.tcp_mct = picture.bands == 3;
    // Each further resolution halves the sides, so small pictures get fewer: 3 if the smaller side
    // is 5, and the full 6 from 32 on.
    options.numresolution = std::clamp(int(std::bit_width(unsigned(std::min(picture.width, picture.height)))), 1, 6);
    const Codec codec(opj_create_compress(OPJ_CODEC_J2K));
    if (!codec) throw std::bad_alloc();
    Bytes bytes{out, room};
    const Stream stream = openStream(bytes, false);
    // Each step needs the one before it. The last one also flushes the stream's own buffer, so
    // length is complete only afterwards.
    const bool isOk = opj_setup_encoder(codec.get(), &options, image.get()) && opj_start_compress(codec.get(), image.get(), stream.get())
                   && opj_encode(codec.get(), stream.get()) && opj_end_compress(codec.get(), stream.get());
    return isOk ? int32_t(bytes.length) : 0;
}

bool decodeJpeg2000(const uint8_t* encoded, int32_t length, const Picture& picture, uint8_t* pixels) {
    Bytes bytes{const_cast<uint8_t*>(encoded), length};
    const Stream stream = openStream(bytes, true);
    const Codec codec(opj_create_decompress(OPJ_CODEC_J2K));
    if (!codec) throw std::bad_alloc();
    opj_dparameters_t options;
    opj_set_default_decoder_parameters(&options);
    opj_image_t* header = nullptr;
    const bool read = opj_setup_decoder(codec.get(), &options) && opj_read_header(stream.get(), codec.get(), &header);
    // Takes ownership before the checks, so that the image is freed on every return.
    const Image image(header);
    if (!read || !image || image->numcomps != OPJ_UINT32(picture.bands)) return false;
    const int64_t count = int64_t(picture.width) * picture.height;
    for (int32_t band = 0; band < picture.bands; ++band) {
        const opj_image_comp_t& values = image->comps[band];
        // Rejects a picture of another size or depth before the cost of decoding it.
        if (int64_t(values.w) * values.h != count || values.prec != OPJ_UINT32(picture.bits) || values.sgnd) return false;
    }
    if (!opj_decode(codec.get(), stream.get(), image.get()) || !opj_end_decompress(codec.get(), stream.get())) return false;
    const int32_t highest = (1 << picture.bits) - 1;
    for (int32_t band = 0; band < picture.bands; ++band) {
        const opj_image_comp_t& values = image->comps[band];
        // The loop below reads count values, so the planes are checked again as decoding left
        // them.
        if (!values.data || int64_t(values.w) * values.h != count) return false;
        for (int64_t i = 0; i < count; ++i) {
            // Without the clamp, a value just out of range would wrap around: 256 would become 0
            // in an 8-bit pixel.
            const int32_t value = std::clamp(values.data[i], 0, highest);
            if (picture.bits == 16) {
                pixels[2 * i] = uint8_t(value);
                pixels[2 * i + 1] = uint8_t(value >> 8);
            }
            else pixels[i * picture.bands + band] = uint8_t(value);
        }
    }
    return true;
}

}

}
