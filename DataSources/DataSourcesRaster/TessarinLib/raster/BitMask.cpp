/*
 * Creates, edits, combines, counts, compares and stores masks with one bit per pixel. A mask
 * either owns its buffer, as after SetSize, or points at the one of a pixel block; `owned` records
 * which, and Clear frees only an owned one. Copy, Intersect and Union all go through Combine,
 * which clips the window to both masks before any bits are touched. The padding bits after the
 * last pixel may hold anything, so counting, searching and comparing have to leave them out. Files
 * hold a four-word header and the run-length encoded buffer.
 */
#include "raster/BitMask.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <memory>
#include <new>
#include <vector>
#include "paths/paths.h"
#include "pixelops/MaskBits.h"
#include "raster/RLE.h"

inline namespace tessarin {

namespace {

// Four independent sums, which the processor can compute in parallel.
[[gnu::always_inline]] inline int64_t countBits(const uint8_t* bytes, int64_t size) {
    int64_t sums[4] = {};
    int64_t i = 0;
    for (; i + 32 <= size; i += 32) {
        uint64_t words[4];
        std::memcpy(words, bytes + i, sizeof words);
        for (int k = 0; k < 4; ++k) sums[k] += __builtin_popcountll(words[k]);
    }
    // The tail of up to 31 bytes is counted singly, so nothing beyond `size` is read.
    for (; i < size; ++i) sums[0] += __builtin_popcountll(bytes[i]);
    return sums[0] + sums[1] + sums[2] + sums[3];
}

#ifdef __x86_64__
// countBits is inlined here and thus compiled with the popcnt instruction; call this only after
// checking that the processor has it.
[[gnu::target("popcnt")]] int64_t countBitsByInstruction(const uint8_t* bytes, int64_t size) { return countBits(bytes, size); }
#endif

// -1 stands for a value that does not fit; a -1 passed in stays -1.
int32_t toInt32(int64_t value) { return value <= INT32_MAX ? int32_t(value) : -1; }

// A mask file begins with four words: tag and version, columns, rows, size in bytes of the run-length stream that follows.
using FileHeader = std::array<uint32_t, 4>;
constexpr uint32_t fileTag = 16, fileVersion = 1;

bool readHeader(RasterUtil::FileAdapter& file, FileHeader& header) {
    if (file.Read(header.data(), sizeof header) != sizeof header) return false;
    if ((header[0] & 0xFFFF) != fileTag) {  // written on a big-endian machine; only the header differs
        // Tag and version are two 16-bit halves of one word, so reversing all four bytes also
        // exchanges the halves. Bytes 0, 16, 0, 1 are read as 0x01001000, reversed to 0x00100001,
        // and the next line makes that 0x00010010: tag 16, version 1.
        for (uint32_t& word : header) word = __builtin_bswap32(word);
        header[0] = header[0] << 16 | header[0] >> 16;
    }
    return (header[0] & 0xFFFF) == fileTag && header[0] >> 16 <= fileVersion;
}

}

BitMask::BitMask(int32_t columns, int32_t rows) { SetSize(columns, rows); }

// The copy always owns its buffer, even if `other` only refers to a block. It is empty if `other`
// has no buffer or memory runs out.
BitMask::BitMask(const BitMask& other) {
    if (other.bits && SetSize(other.columns, other.rows)) std::memcpy(bits, other.bits, Size64());
}

BitMask::BitMask(IPixelBlock* block, int32_t plane) {
    const PixelPlane view = planeOf(block, plane);
    if (!view.mask) return;
    // `owned` stays false, so Clear will not free these bits. Changes to the mask go straight into
    // the block, which must outlive it.
    bits = view.mask;
    columns = view.width;
    rows = view.height;
}

BitMask::BitMask(const wchar_t* path) {
    bool isLoaded = false;
    try { isLoaded = Load(path); }
    catch (const std::bad_alloc&) {}
    // Load can fail after SetSize has already allocated the buffer, so a half-decoded mask is
    // dropped here.
    if (!isLoaded) Clear();
}

void BitMask::SetValid(int32_t column, int32_t row, int32_t width, int32_t height) {
    ClipFrameToMask(column, row, width, height);
    if (width < 1 || height < 1) return;
    // After clipping, the full width is possible only from column 0. The rows then follow each
    // other without a gap and can be filled as one run of bits.
    if (width == columns) return MaskBits::fill(bits, Index(row, 0), int64_t(width) * height, true);
    for (; height > 0; --height, ++row) MaskBits::fill(bits, Index(row, column), width, true);
}

void BitMask::SetAllValid() const {
    // This sets the padding bits too, as FlipBits may.
    if (bits) std::memset(bits, 0xFF, Size64());
}

void BitMask::SetAllInvalid() const {
    if (bits) std::memset(bits, 0, Size64());
}

void BitMask::FlipBits() {
    if (bits) std::transform(bits, bits + Size64(), bits, [](uint8_t byte) { return uint8_t(~byte); });
}

uint8_t BitMask::CountValidAroundValidPixel(int64_t pixel) const {
    // An invalid pixel returns before its neighbours are read; for a valid one, the rows above and
    // below must exist.
    if (!IsValid(pixel)) return 0;
    const auto threeAround = [&](int64_t k) { return IsValid(k - 1) + IsValid(k) + IsValid(k + 1); };
    return uint8_t(threeAround(pixel - columns) + IsValid(pixel - 1) + IsValid(pixel + 1) + threeAround(pixel + columns));
}

int64_t BitMask::NextValidPixel64(int64_t pixel) const {
    const int64_t pixels = int64_t(columns) * rows, size = Size64();
    if (!bits || pixel < 0 || pixel >= pixels) return -1;
    int64_t byte = pixel >> 3;
    // Clears the pixels before the start within its byte: for pixel 131, byte 16 is masked with
    // 0x1F, which drops pixels 128 to 130.
    uint8_t validBits = bits[byte] & (0xFF >> (pixel & 7));
    while (!validBits) {
        ++byte;
        while (byte + 8 <= size && MaskBits::load(bits + byte, 8) == 0) byte += 8;
        if (byte >= size) return -1;
        validBits = bits[byte];
    }
    const int64_t result = byte * 8 + std::countl_zero(validBits);
    // The bit found may be padding. In a 1 x 1 mask with byte 0x7F the search gives 1, which is
    // not a pixel.
    return result < pixels ? result : -1;
}

int32_t BitMask::NextValidPixel(int64_t pixel) const { return toInt32(NextValidPixel64(pixel)); }

int64_t BitMask::CountValidBits64() const {
    if (!bits) return -1;
    const int64_t fullBytes = int64_t(columns) * rows / 8;
    const int32_t restBits = int64_t(columns) * rows & 7;
    // Shifts the padding out of the last byte: 18 pixels fill 2 bytes and leave 2 bits, so the
    // third byte is shifted by 6. Without rest bits there is no such byte to read.
    const int64_t restCount = restBits ? std::popcount(uint8_t(bits[fullBytes] >> (8 - restBits))) : 0;
#ifdef __x86_64__
    if (__builtin_cpu_supports("popcnt")) return countBitsByInstruction(bits, fullBytes) + restCount;
#endif
    return countBits(bits, fullBytes) + restCount;
}

int32_t BitMask::CountValidBits() const { return toInt32(CountValidBits64()); }

int32_t BitMask::Size() const { return toInt32(Size64()); }

int32_t BitMask::SetSize(int32_t newColumns, int32_t newRows) {
    // A mask that refers to foreign bits goes on even if the size matches, and gets a buffer of
    // its own.
    if (owned && newColumns == columns && newRows == rows) return 1;
    Clear();
    // 0 x 0 is a valid request for an empty mask; 0 x 5 or a negative size is a failure.
    if (newColumns < 1 || newRows < 1) return newColumns == 0 && newRows == 0;
    bits = static_cast<uint8_t*>(std::calloc((int64_t(newColumns) * newRows + 7) / 8, 1));
    if (!bits) return 0;
    columns = newColumns;
    rows = newRows;
    owned = true;
    return 1;
}

void BitMask::Clear() {
    if (owned) std::free(bits);
    bits = nullptr;
    columns = rows = 0;
    owned = false;
}

bool BitMask::IsEqual(const BitMask& other) const {
    if (columns != other.columns || rows != other.rows) return false;
    if (bits == other.bits) return true;
    if (!bits || !other.bits) return false;
    const int64_t last = Size64() - 1;
    // Between 0 and 7 bits of the last byte are padding. For 1 x 1 it is 7, so 0xFF and 0x80 both
    // shift to 1 and count as equal.
    const int32_t padding = int32_t(Size64() * 8 - int64_t(columns) * rows);
    return std::memcmp(bits, other.bits, last) == 0 && bits[last] >> padding == other.bits[last] >> padding;
}

void BitMask::ClipFrameToMask(int32_t& column, int32_t& row, int32_t& width, int32_t& height) const {
    column = std::clamp(column, 0, columns);
    row = std::clamp(row, 0, rows);
    // The result can be zero or negative when nothing is left, so callers must test for less than
    // 1.
    width = std::min(width, columns - column);
    height = std::min(height, rows - row);
}

template <class Operation> void BitMask::Combine(const BitMask& source, int32_t column, int32_t row, int32_t sourceColumn,
                                                 int32_t sourceRow, int32_t width, int32_t height) {
    // Zero must be replaced before clipping, because afterwards it means an empty window. With a
    // source 5 wide read from column 1 and a target 10 wide written at column 8, width 0 becomes
    // 5, then 4, then 2.
    if (width == 0) width = source.columns;
    if (height == 0) height = source.rows;
    source.ClipFrameToMask(sourceColumn, sourceRow, width, height);
    ClipFrameToMask(column, row, width, height);
    if (!bits || !source.bits || width < 1 || height < 1) return;
    MaskBits::combineRows<Operation>(bits, Index(row, column), columns, source.bits, source.Index(sourceRow, sourceColumn), source.columns,
                                     width, height);
}

void BitMask::Copy(const BitMask& source, int32_t column, int32_t row, int32_t sourceColumn, int32_t sourceRow, int32_t width,
                   int32_t height) {
    Combine<MaskBits::Copied>(source, column, row, sourceColumn, sourceRow, width, height);
}

void BitMask::Intersect(const BitMask& source, int32_t column, int32_t row, int32_t sourceColumn, int32_t sourceRow, int32_t width,
                        int32_t height) {
    Combine<MaskBits::Intersected>(source, column, row, sourceColumn, sourceRow, width, height);
}

void BitMask::Union(const BitMask& source, int32_t column, int32_t row, int32_t sourceColumn, int32_t sourceRow, int32_t width,
                    int32_t height) {
    Combine<MaskBits::United>(source, column, row, sourceColumn, sourceRow, width, height);
}

bool BitMask::SaveTo(const wchar_t* path) const {
    uint8_t* stream = nullptr;
    uint64_t size = 0;
    // Encoding comes before Create, so a mask that cannot be encoded leaves no file behind. The
    // size limit is needed because Load reads the size as a signed 32-bit number.
    const bool isEncoded = bits && RLE().compress(bits, Size64(), &stream, &size) && size <= INT32_MAX;
    const std::unique_ptr<uint8_t, decltype(&std::free)> owner(stream, &std::free);
    RasterUtil::FileAdapter file(path);
    if (!isEncoded || !file.Create(1)) return false;

    const FileHeader header{fileVersion << 16 | fileTag, uint32_t(columns), uint32_t(rows), uint32_t(size)};
    bool isWritten = file.Write(header.data(), sizeof header) == sizeof header && file.Write(stream, int32_t(size)) == int32_t(size);
    // Close comes first in the condition so that it also runs after a failed write.
    isWritten = file.Close() && isWritten;
    _stat64 status;  // a full disk may be noticed only now
    if (isWritten && file.Stat(status) && status.st_size == int64_t(sizeof header + size)) return true;
    file.Delete();
    return false;
}

bool BitMask::Load(const wchar_t* path) {
    if (!RasterUtil::FileExistsHelper(path)) return false;
    RasterUtil::FileAdapter file(path);
    FileHeader header;
    if (!file.Open(1) || !readHeader(file, header)) return false;
    const int32_t size = int32_t(header[3]);
    if (size < 0 || size > file.GetLength() - int64_t(sizeof header)) return false;
    // Three bytes of the stream represent at most 32767 bytes of the mask: a small file must not allocate all the memory there is.
    const int64_t maxBytes = (size / 3 + 1) * int64_t(INT16_MAX);
    // A stream of 7 bytes allows 3 * 32767 = 98301 bytes, so a header asking for 65536 x 64
    // pixels, or 524288 bytes, is refused before anything is allocated.
    if (uint64_t(header[1]) * header[2] / 8 > uint64_t(maxBytes)) return false;

    std::vector<uint8_t> stream(size);
    // Dimensions above INT32_MAX turn negative here, and SetSize refuses them. Bytes the stream
    // does not reach remain zero, that is, invalid.
    return file.Read(stream.data(), size) == size && SetSize(int32_t(header[1]), int32_t(header[2]))
        && RLE::decompress(stream.data(), stream.size(), bits, Size64());
}

}
