#pragma once
#include <cstdint>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Validity mask with one bit per pixel, row after row without padding between rows; the first pixel of a byte is its highest bit. A mask
// owns its buffer or refers to that of a pixel block. Methods for single pixels check neither the size nor whether there is a buffer.
// Windows are clipped at the right and lower edges; a negative column or row is treated as 0, without reducing the size.
class TESSARIN_API BitMask {
public:
    BitMask() = default;
    BitMask(int32_t columns, int32_t rows);  // all invalid
    // owned: the mask frees the bits, which must come from malloc.
    BitMask(int32_t columns, int32_t rows, uint8_t* bits, bool owned) : bits(bits), columns(columns), rows(rows), owned(owned) {}
    BitMask(const BitMask& other);
    BitMask(IPixelBlock* block, int32_t plane);  // refers to the plane's mask; empty if the plane has none
    explicit BitMask(const wchar_t* path);  // reads a mask file; empty if that fails
    virtual ~BitMask() { Clear(); }
    BitMask& operator=(const BitMask&) = delete;

    uint8_t IsValid(int64_t pixel) const { return (bits[pixel >> 3] & Bit(pixel)) != 0; }
    uint8_t IsValid(int32_t row, int32_t column) const { return IsValid(Index(row, column)); }
    void SetValid(int64_t pixel) const { bits[pixel >> 3] |= Bit(pixel); }
    void SetValid(int32_t row, int32_t column) const { SetValid(Index(row, column)); }
    void SetInvalid(int64_t pixel) const { bits[pixel >> 3] &= uint8_t(~Bit(pixel)); }
    void SetInvalid(int32_t row, int32_t column) const { SetInvalid(Index(row, column)); }
    void SetValid(int32_t column, int32_t row, int32_t width, int32_t height);  // a window; column before row, unlike for one pixel
    void SetAllValid() const;
    void SetAllInvalid() const;
    void FlipBits();

    // For inner rows only. In the first and last column, the outer neighbour is the previous or next pixel in memory.
    uint8_t IsValid3(int64_t pixel) const { return IsValid(pixel - 1) && IsValid(pixel) && IsValid(pixel + 1); }
    uint8_t IsValid3x3(int64_t pixel) const { return IsValid3(pixel - columns) && IsValid3(pixel) && IsValid3(pixel + columns); }
    uint8_t IsValid3x3(int32_t row, int32_t column) const { return IsValid3x3(Index(row, column)); }
    uint8_t CountValidAroundValidPixel(int64_t pixel) const;  // 0 to 8 neighbours

    int64_t NextValidPixel64(int64_t pixel) const;  // the first one at or after `pixel`; -1 if there is none
    int32_t NextValidPixel(int64_t pixel) const;  // -1 also if the index needs more than 31 bits
    int64_t CountValidBits64() const;  // -1 without a buffer
    int32_t CountValidBits() const;

    int64_t Size64() const { return (int64_t(columns) * rows + 7) / 8; }  // bytes
    int32_t Size() const;
    int32_t GetWidth() const { return columns; }
    int32_t GetHeight() const { return rows; }
    uint8_t* Bits() { return bits; }
    const uint8_t* Bits() const { return bits; }
    static uint8_t Bit(int64_t pixel) { return uint8_t(0x80 >> (pixel & 7)); }

    // Returns 1; on failure 0, and the mask is empty. An owned buffer keeps its bits if the size is unchanged; otherwise all pixels become
    // invalid.
    int32_t SetSize(int32_t columns, int32_t rows);
    void Clear();
    bool IsEqual(const BitMask& other) const;

    void ClipFrameToMask(int32_t& column, int32_t& row, int32_t& width, int32_t& height) const;
    // Copies a window of the source into this mask; Intersect and Union combine the two. Width or height 0: that of the source.
    void Copy(const BitMask& source, int32_t column, int32_t row, int32_t sourceColumn, int32_t sourceRow, int32_t width, int32_t height);
    void Intersect(const BitMask& source, int32_t column, int32_t row, int32_t sourceColumn, int32_t sourceRow, int32_t width,
                   int32_t height);
    void Union(const BitMask& source, int32_t column, int32_t row, int32_t sourceColumn, int32_t sourceRow, int32_t width, int32_t height);

    bool SaveTo(const wchar_t* path) const;  // false if the file could not be written; no incomplete file remains

private:
    int64_t Index(int32_t row, int32_t column) const { return int64_t(row) * columns + column; }
    template <class Operation> void Combine(const BitMask& source, int32_t column, int32_t row, int32_t sourceColumn, int32_t sourceRow,
                                            int32_t width, int32_t height);
    bool Load(const wchar_t* path);

    uint8_t* bits = nullptr;
    int32_t columns = 0, rows = 0;
    bool owned = false;
};

}
