#pragma once
#include <string>
#include "com/unknown.h"

inline namespace tessarin {

namespace tables {

// A raster field stores its raster by reference: the dataset's full name.
std::string packRaster(IUnknown* value);  // a raster field value, a dataset or a name; empty for anything else
ComPtr<IUnknown> unpackRaster(const std::string& bytes);  // answers IRasterFieldValue; the dataset opens when it is asked for

}

}
