#pragma once
#include "platform.h"

inline namespace tessarin {

// Implemented by functions that compute each pixel only from the input pixels at its position. They produce no pixels outside their input.
struct IPointFunction : IUnknown {
    static constexpr GUID iid = "{9A1E5B0C-6D6F-4E0B-8C53-2F7C1D0A4B96}"_guid;
    virtual HRESULT get_InputRaster(IUnknown** raster) = 0;  // null: the function has no input
};

// A marker interface of functions that mask pixels by value. Masking must precede resampling, which mixes the values.
struct IValueMaskFunction : IUnknown {
    static constexpr GUID iid = "{0D8C3F57-9B1A-4E62-A5C4-3E71B8F2960D}"_guid;
};

// A marker interface of functions that clip along a line in map coordinates. In other spatial references that line runs through the cells.
struct IClippingFunction : IUnknown {
    static constexpr GUID iid = "{5E2B9D14-83C7-4F0A-B6D1-72A9C04E3F58}"_guid;
};

}
