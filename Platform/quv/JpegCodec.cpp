/*
 * Compresses and decompresses 8-bit samples with libjpeg, from memory to memory. Fatal errors of
 * the library jump back into the function that called it, which then releases the library's state
 * and returns 0 or false. Rows go one at a time directly from or to the caller's unpadded pixels.
 */
#include <algorithm>
#include <csetjmp>
#include <cstdio>
#include <cstdlib>
#include <jpeglib.h>
#include "quv/TileCodec.h"

inline namespace tessarin {

namespace quv {

namespace {

// manager must remain the first member, because error_exit casts info->err back to the whole
// Errors to find the jump buffer.
struct Errors {
    jpeg_error_mgr manager;
    std::jmp_buf back;

    jpeg_error_mgr* start() {
        jpeg_std_error(&manager);
        manager.error_exit = [](j_common_ptr info) { std::longjmp(reinterpret_cast<Errors*>(info->err)->back, 1); };
        manager.emit_message = [](j_common_ptr info, int level) { if (level < 0) ++info->err->num_warnings; };
        manager.output_message = [](j_common_ptr) {};
        return &manager;
    }
};

}

// These two functions must have no objects with destructors: errors leave them with longjmp.
int32_t encodeJpeg(const uint8_t* pixels, const Picture& picture, int32_t quality, uint8_t* out, int32_t room) {
    // Given a size of 0, jpeg_mem_dest would ignore the buffer and allocate its own.
    if (room < 1) return 0;
    Errors errors;
    jpeg_compress_struct info{};
    info.err = errors.start();
    // When out is full, libjpeg continues in a larger buffer of its own and finally stores that in
    // target, so the original address is needed to tell the two cases apart.
    unsigned char* volatile callerBuffer = out;
    unsigned char* target = out;
    unsigned long length = static_cast<unsigned long>(room);
    // Must come before the first call that can fail. As info starts zeroed, destroying it works
    // even if its creation failed.
    if (setjmp(errors.back)) {
        jpeg_destroy_compress(&info);
        return 0;
    }
    jpeg_create_compress(&info);
    jpeg_mem_dest(&info, &target, &length);
    info.image_width = JDIMENSION(picture.width);
    info.image_height = JDIMENSION(picture.height);
    info.input_components = picture.bands;
    info.in_color_space = picture.bands == 3 ? JCS_RGB : JCS_GRAYSCALE;
    jpeg_set_defaults(&info);
    jpeg_set_quality(&info, quality < 1 ? 75 : std::min(quality, 100), TRUE);
    jpeg_start_compress(&info, TRUE);
    while (info.next_scanline < info.image_height) {
        auto* row = const_cast<JSAMPROW>(pixels + int64_t(info.next_scanline) * picture.width * picture.bands);
        jpeg_write_scanlines(&info, &row, 1);
    }
    jpeg_finish_compress(&info);
    jpeg_destroy_compress(&info);
    if (target == callerBuffer) return int32_t(length);
    std::free(target);  // the result needed more than `room`
    return 0;
}

bool decodeJpeg(const uint8_t* encoded, int32_t length, const Picture& picture, uint8_t* pixels) {
    Errors errors;
    jpeg_decompress_struct info{};
    info.err = errors.start();
    if (setjmp(errors.back)) {
        jpeg_destroy_decompress(&info);
        return false;
    }
    jpeg_create_decompress(&info);
    jpeg_mem_src(&info, encoded, static_cast<unsigned long>(length));
    jpeg_read_header(&info, TRUE);
    // Must hold before decompression starts, since the rows are written straight into pixels.
    bool valid = info.num_components == picture.bands
              && int64_t(info.image_width) * info.image_height == int64_t(picture.width) * picture.height;
    if (valid) {
        info.out_color_space = picture.bands == 3 ? JCS_RGB : JCS_GRAYSCALE;
        jpeg_start_decompress(&info);
        while (info.output_scanline < info.output_height) {
            JSAMPROW row = pixels + int64_t(info.output_scanline) * info.output_width * picture.bands;
            jpeg_read_scanlines(&info, &row, 1);
        }
        jpeg_finish_decompress(&info);
        // Truncated or damaged data may cause only warnings, with libjpeg filling in the missing
        // pixels, so a single warning rejects the result.
        valid = info.err->num_warnings == 0;
    }
    jpeg_destroy_decompress(&info);
    return valid;
}

}

}
