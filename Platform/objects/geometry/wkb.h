#pragma once
#include <cstddef>
#include <string>
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// Shapes as ISO WKB: little-endian, with Z when the shape is Z-aware. An envelope becomes a polygon.
std::string ToWkb(IGeometry* geometry);  // an empty string if the shape cannot be written
ComPtr<IGeometry> FromWkb(const void* bytes, size_t size, ISpatialReference* reference);  // null for damaged bytes or an unsupported type

}
