#pragma once
#include "platform.h"

inline namespace tessarin {

// Marks functions that compute each pixel from those at its own place. They make none beside their input.
struct IPointFunction : IUnknown {
    static constexpr GUID iid = "{9A1E5B0C-6D6F-4E0B-8C53-2F7C1D0A4B96}"_guid;
    virtual HRESULT get_InputRaster(IUnknown** raster) = 0;  // null: it reads none
};

// Marks functions that make pixels invalid by their values. Resampled values would be mixtures, and tell nothing.
struct IValueMaskFunction : IUnknown {
    static constexpr GUID iid = "{0D8C3F57-9B1A-4E62-A5C4-3E71B8F2960D}"_guid;
};

// Marks functions that cut pixels off along a line on the map. On other maps that line runs through the cells.
struct IClippingFunction : IUnknown {
    static constexpr GUID iid = "{5E2B9D14-83C7-4F0A-B6D1-72A9C04E3F58}"_guid;
};

}
