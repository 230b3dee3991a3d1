/*
 * Stores and moves packed pixels and their validity masks. QvPixelBlock::create() lays all planes
 * out in one buffer, each with its pixels before its mask, and serialize() writes them without the
 * padding in between. For the way back, allocSerializedObject() supplies memory, the caller fills
 * it, and deserialize() checks the sizes before it builds the block. RasterBitmap edits a mask
 * that it does not own, and PixelUtil copies runs of pixels at any bit position.
 */
#include "quv/quv.h"
#include <algorithm>
#include <cstring>
#include "quv/StoredBytes.h"

inline namespace tessarin {

namespace quv {

uint8_t* MemBuffer::allocate(size_t bytes) {
    if (bytes > capacity || !memory) {
        // Freeing first keeps the old and the new memory from existing at once, and leaves size
        // and capacity at 0 if the allocation throws.
        free();
        memory.reset(new uint8_t[bytes + 1]);
        capacity = bytes;
    }
    used = bytes;
    return memory.get();
}

void MemBuffer::free() {
    memory.reset();
    used = capacity = 0;
}

QvPixelBlock::QvPixelBlock(const QvPixelBlock& other) {
    if (other.planeCount < 1) return;
    create(other.planeCount, other.columns, other.rows, other.type);
    std::memcpy(memory.data(), other.memory.data(), memory.size());
}

void QvPixelBlock::create(int32_t newPlanes, int32_t newWidth, int32_t newHeight, int32_t newType) {
    if (newPlanes < 1 || newWidth < 1 || newHeight < 1 || newType < 8) throw damaged;
    const uint64_t pixels = uint64_t(newWidth) * uint64_t(newHeight), bitsPerPixel = uint64_t(newType) >> 3;
    const auto aligned = [](uint64_t bytes) { return (bytes + 15) & ~uint64_t(15); };
    // Dividing the limit of 2^40 bits instead of multiplying the sizes avoids an overflow. Types
    // below 8 were refused above because they would make the divisor 0.
    if (pixels > (uint64_t(1) << 40) / bitsPerPixel / uint64_t(newPlanes)) throw std::bad_alloc();
    // A plane of 5 x 3 pixels of type 128 has 30 bytes of pixels, rounded up to 32, and 2 bytes of
    // mask, rounded up to 16: the mask starts at 32 and the next plane at 48.
    const size_t pixelPart = aligned((pixels * bitsPerPixel + 7) / 8);
    const size_t plane = pixelPart + aligned((pixels + 7) / 8);
    memory.allocate(plane * newPlanes);
    maskAt = pixelPart;
    planeBytes = plane;
    planeCount = newPlanes;
    columns = newWidth;
    rows = newHeight;
    type = newType;
    // A form serialized earlier no longer describes this block.
    object.reset();
}

void QvPixelBlock::clear(uint8_t fill) {
    if (planeCount) std::memset(memory.data(), fill, memory.size());
}

SerializedObject* QvPixelBlock::serialize() {
    const int64_t pixels = int64_t(columns) * rows, pixelPart = (pixels * (type >> 3) + 7) / 8, maskPart = (pixels + 7) / 8;
    const int32_t header[4] = {planeCount, columns, rows, type};
    object = std::make_unique<SerializedObject>(sizeof header + planeCount * (pixelPart + maskPart));
    uint8_t* next = object->getObject();
    const auto append = [&](const void* bytes, int64_t count) {
        std::memcpy(next, bytes, size_t(count));
        next += count;
    };
    append(header, sizeof header);
    for (int32_t plane = 0; plane < planeCount; ++plane) {
        append(this->pixels(plane), pixelPart);
        append(mask(plane), maskPart);
    }
    return object.get();
}

SerializedObject* QvPixelBlock::allocSerializedObject(uint64_t length) {
    object = std::make_unique<SerializedObject>(length);
    return object.get();
}

void QvPixelBlock::deserialize() {
    // create() discards the serialized form, so it is held here while the planes are read from it,
    // and put back at the end. If an exception leaves the method, the form is gone.
    auto source = std::move(object);
    planeCount = columns = rows = type = 0;
    if (source && source->getObjectLength()) {
        ByteReader reader(source->getObject(), int64_t(source->getObjectLength()));
        int32_t fields[4];
        for (int32_t& field : fields) field = reader.get<int32_t>();
        const auto [newPlanes, newWidth, newHeight, newType] = fields;
        const bool isPlausible = newPlanes > 0 && newWidth > 0 && newHeight > 0 && newType >= 8 && newType <= 0x10000;
        const int64_t pixels = isPlausible ? int64_t(newWidth) * newHeight : 0, bytesLeft = int64_t(reader.left());
        if (pixels > bytesLeft * 8 || !isPlausible) throw damaged;  // before memory is allocated for pixels that cannot be there
        const int64_t pixelPart = (pixels * (newType >> 3) + 7) / 8, maskPart = (pixels + 7) / 8;
        // The remaining bytes must be exactly the planes: for two planes of 5 x 3 pixels of type
        // 128, 64 / (30 + 2) is 2.
        if (bytesLeft % (pixelPart + maskPart) || bytesLeft / (pixelPart + maskPart) != newPlanes) throw damaged;
        create(newPlanes, newWidth, newHeight, newType);
        for (int32_t plane = 0; plane < planeCount; ++plane) {
            reader.getBytes(this->pixels(plane), pixelPart);
            reader.getBytes(mask(plane), maskPart);
        }
    }
    object = std::move(source);
}

void RasterBitmap::setBuffer(uint8_t* bytes, int32_t size) {
    bits = bytes;
    byteCount = size;
}

void RasterBitmap::setSize(int32_t width, int32_t height) {
    columns = width;
    rows = height;
}

int64_t RasterBitmap::pixelCount() const { return std::min(int64_t(columns) * rows, int64_t(byteCount) * 8); }

void RasterBitmap::fill(IntEnvelope rectangle, bool valid) {
    const int32_t first = std::max(rectangle.minColumn, 0), last = std::min(rectangle.maxColumn, columns - 1);
    for (int32_t row = std::max(rectangle.minRow, 0); row <= std::min(rectangle.maxRow, rows - 1); ++row) {
        // Rows follow each other without padding, so a row can start inside a byte. The end is
        // also limited to the bits that the buffer holds.
        const int64_t end = std::min(int64_t(row) * columns + last + 1, pixelCount());
        for (int64_t pixel = int64_t(row) * columns + first; pixel < end;) {
            if (pixel % 8 == 0 && end - pixel >= 8) {
                bits[pixel / 8] = valid ? 0xFF : 0;
                pixel += 8;
                continue;
            }
            const uint8_t bit = uint8_t(0x80 >> pixel % 8);
            if (valid) bits[pixel / 8] |= bit;
            else bits[pixel / 8] &= uint8_t(~bit);
            ++pixel;
        }
    }
}

void RasterBitmap::setRectangle(int32_t minColumn, int32_t minRow, int32_t maxColumn, int32_t maxRow) {
    fill({minColumn, minRow, maxColumn, maxRow}, true);
}

void RasterBitmap::clearRectangle(int32_t minColumn, int32_t minRow, int32_t maxColumn, int32_t maxRow) {
    fill({minColumn, minRow, maxColumn, maxRow}, false);
}

bool RasterBitmap::allValid() const {
    const int64_t pixels = pixelCount();
    // Selects the pixels in the last, partly used byte: 25 pixels give 0xFF00 >> 1, cut to 0x80.
    // For a multiple of 8 it is 0, and the byte past the end is not read.
    const uint8_t tail = uint8_t(0xFF00 >> pixels % 8);
    return std::all_of(bits, bits + pixels / 8, [](uint8_t byte) { return byte == 0xFF; }) && (!tail || (bits[pixels / 8] & tail) == tail);
}

bool RasterBitmap::anyValid() const {
    const int64_t pixels = pixelCount();
    const uint8_t tail = uint8_t(0xFF00 >> pixels % 8);
    return std::any_of(bits, bits + pixels / 8, [](uint8_t byte) { return byte != 0; }) || (tail && (bits[pixels / 8] & tail));
}

void PixelUtil::initCopyPixels(int32_t bitsPerPixel, int32_t) { bits = bitsPerPixel; }

void PixelUtil::copyPixels(uint8_t* to, int64_t toPixel, const uint8_t* from, int64_t fromPixel, int32_t count) const {
    if (count < 1) return;
    if (bits % 8) {
        // One call takes its bit count as an int32_t, so long runs are cut into pieces of 2^30
        // bits: 600 million 4-bit pixels, 2.4 billion bits, take three.
        for (int64_t start = 0, total = int64_t(count) * bits; start < total; start += 1 << 30) {
            copyPixels_1bit(to, toPixel * bits + start, from, fromPixel * bits + start, int32_t(std::min<int64_t>(total - start, 1 << 30)));
        }
        return;
    }
    const int64_t bytes = bits / 8;
    std::memcpy(to + toPixel * bytes, from + fromPixel * bytes, count * bytes);
}

void PixelUtil::copyPixels_1bit(uint8_t* to, int64_t toBit, const uint8_t* from, int64_t fromBit, int32_t count) {
    const auto copyBit = [&] {
        const uint8_t bit = uint8_t(0x80 >> toBit % 8);
        if (from[fromBit / 8] & 0x80 >> fromBit % 8) to[toBit / 8] |= bit;
        else to[toBit / 8] &= uint8_t(~bit);
        ++toBit, ++fromBit, --count;
    };
    while (count > 0 && toBit % 8) copyBit();
    const int shift = int(fromBit % 8), fullBytes = std::max(count, 0) / 8;
    uint8_t* target = to + toBit / 8;
    const uint8_t* source = from + fromBit / 8;
    if (!shift) {
        if (fullBytes) std::memcpy(target, source, fullBytes);
    }
    else {
        // With a shift of 3, a target byte takes the low 5 bits of one source byte and the high 3
        // of the next. The last source[i + 1] still holds bits of the run because the shift is not
        // 0; with a shift of 0 it could lie past the end.
        for (int i = 0; i < fullBytes; ++i) target[i] = uint8_t(source[i] << shift | source[i + 1] >> (8 - shift));
    }
    toBit += int64_t(fullBytes) * 8;
    fromBit += int64_t(fullBytes) * 8;
    count -= fullBytes * 8;
    while (count > 0) copyBit();
}

}

}
