// Filtering and numbering the slices of a multidimensional raster.
#pragma once
#include <vector>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

TESSARIN_API HRESULT FilterSlices(IArray* slices, IMultidimensionalDefinition* definition, IArray** result);  // S_FALSE: no slice matches
// Indexes of the matching slices, best match first; index 0 alone if `slices` or `definition` is null. S_FALSE: no slice matches.
TESSARIN_API HRESULT FilterSliceIndexes(IArray* slices, IMultidimensionalDefinition* definition, std::vector<int>& indexes);
TESSARIN_API HRESULT AssignSliceIndex(IArray* slices);  // from 0 on
TESSARIN_API HRESULT UpdateRasterInfoXform(IRasterInfo* info, IGeodataXform* xform);  // changes extent and cell size, too

}

}
