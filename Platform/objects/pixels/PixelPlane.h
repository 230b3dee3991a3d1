#pragma once
#include <cstddef>
#include "com/unknown.h"
#include "objects/forward.h"
#include "objects/pixels/enumerations.h"

inline namespace tessarin {

constexpr rstPixelType elementType(rstPixelType type) {         // the type of each value in a packed pixel
    return type < 0 ? rstPixelUnknown : rstPixelType(type & 0xFF);
}
constexpr int32_t valuesPerPixel(rstPixelType type) {
    return type < 65 ? 1 : type >> 8;
}
constexpr int32_t bytesPerPixel(rstPixelType type) {            // all values of a packed pixel together; 0 for an unknown type
    constexpr int32_t bytes[] = {1, 1, 1, 1, 1, 2, 2, 4, 4, 4, 8, 8, 16, 4, 8, 8, 10, 12, 16, 20, 24, 32, 36};
    const int32_t element = elementType(type);
    return element < 0 || element > rstPixelD36 ? 0 : bytes[element] * valuesPerPixel(type);
}

// The pixels of one band in a block, as plain pointers: the block must outlive them.
struct PixelPlane {
    void* data = nullptr;  uint8_t* mask = nullptr;             // mask null: all valid
    int32_t width = 0, height = 0;
    rstPixelType type = rstPixelUnknown;                        // of each value in a pixel
    int32_t values = 0;                                         // per pixel
    template <class T> T* as() const { return static_cast<T*>(data); }
    size_t count() const { return size_t(width) * height; }     // pixels
    size_t maskBytes() const { return (count() + 7) / 8; }
    bool isValid(size_t pixel) const { return !mask || mask[pixel / 8] & 0x80 >> pixel % 8; }
    void setValid(size_t pixel, bool valid) const {             // needs a mask, which CLSID_PixelBlock always has
        const uint8_t bit = uint8_t(0x80 >> pixel % 8);
        mask[pixel / 8] = uint8_t(valid ? mask[pixel / 8] | bit : mask[pixel / 8] & ~bit);
    }
    explicit operator bool() const { return data != nullptr; }
};

// The result converts to false if the block is null or not an initialised pixel block, or has no such plane.
PixelPlane planeOf(IUnknown* block, int32_t plane);

// A new block whose pixels are 0 and valid.
HRESULT makeBlock(int32_t planes, int32_t width, int32_t height, rstPixelType type, ComPtr<IPixelBlock>& block);

// Calls visitor(T{}) with uint8_t (types 0 to 3), int8_t, uint16_t, int16_t, uint32_t, int32_t, float or double.
// False, without a call, for complex and raw types.
template <class Visitor> bool visitElementType(rstPixelType type, Visitor&& visitor) {
    switch (elementType(type)) {
        case rstPixelU1: case rstPixelU2: case rstPixelU4: case rstPixelU8: visitor(uint8_t{}); return true;
        case rstPixelS8: visitor(int8_t{}); return true;
        case rstPixelU16: visitor(uint16_t{}); return true;
        case rstPixelS16: visitor(int16_t{}); return true;
        case rstPixelU32: visitor(uint32_t{}); return true;
        case rstPixelS32: visitor(int32_t{}); return true;
        case rstPixelF32: visitor(float{}); return true;
        case rstPixelF64: visitor(double{}); return true;
        default: return false;
    }
}

}
