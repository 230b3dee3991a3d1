#pragma once
#include <cstddef>
#include "com/types.h"
#include "objects/forward.h"
#include "objects/pixels/enumerations.h"

constexpr rstPixelType elementType(rstPixelType type);          // low byte; unknown stays unknown
constexpr int32_t valuesPerPixel(rstPixelType type);            // 1 below 65, else type >> 8
constexpr int32_t bytesPerPixel(rstPixelType type);             // all values; 0 when there is no such type

struct PixelPlane {                                             // plain pointers into the block: the block must outlive it
    void* data = nullptr;  uint8_t* mask = nullptr;             // mask null: all valid
    int32_t width = 0, height = 0;
    rstPixelType type = rstPixelUnknown;                        // of one element
    int32_t values = 0;                                         // elements a pixel
    template <class T> T* as() const { return static_cast<T*>(data); }
    size_t count() const { return size_t(width) * height; }     // pixels
    explicit operator bool() const { return data != nullptr; }
};

PixelPlane planeOf(IUnknown* block, int32_t plane);             // empty view: null, no pixel block, no such plane, not initialised

// Calls visitor(T{}) with uint8_t (types 0 to 3), int8_t, uint16_t, int16_t, uint32_t, int32_t, float or double.
// False, and no call, for complex and raw types: callers answer E_NOTIMPL.
template <class Visitor> bool visitElementType(rstPixelType type, Visitor&& visitor);
