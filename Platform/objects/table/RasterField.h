#pragma once
#include <string>
#include "com/unknown.h"

inline namespace tessarin {

namespace tables {

// A raster field stores its raster by reference: the dataset's full name.
std::string packRaster(IUnknown* value);  // value: IRasterFieldValue, IDataset or IName; empty if it cannot be stored
ComPtr<IUnknown> unpackRaster(const std::string& bytes);  // implements IRasterFieldValue, which opens the dataset on first use

}

}
