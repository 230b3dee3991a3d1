// Filtering and numbering the slices of a multidimensional raster.
#pragma once
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

TESSARIN_API HRESULT FilterSlices(IArray* slices, IMultidimensionalDefinition* definition, IArray** result);  // S_FALSE: none
// The best match first. S_FALSE: there is none. Without slices or a definition: 0.
TESSARIN_API HRESULT FilterSliceIndexes(IArray* slices, IMultidimensionalDefinition* definition, std::vector<int>& indexes);
TESSARIN_API HRESULT AssignSliceIndex(IArray* slices);  // from 0 on
TESSARIN_API HRESULT UpdateRasterInfoXform(IRasterInfo* info, IGeodataXform* xform);  // with extent and cell size

}

}
