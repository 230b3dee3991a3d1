// Variables and dimensions of a raster whose slices are rows of a table.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

// dimensionFields: names with commas between them; null: the object id. A field "<name>_Max" holds upper ends.
TESSARIN_API HRESULT ComputeMultidimensionalInfo(ITable* table, IQueryFilter* filter, const wchar_t* variableField,
                                                 const wchar_t* dimensionFields, IMultidimensionalInfo** info);
// Adds what one row says.
TESSARIN_API HRESULT AggregateMultidimensionalInfo(IRowBuffer* row, const wchar_t* variableField, const wchar_t* dimension,
                                                   int32_t variableIndex, int32_t minimumIndex, int32_t maximumIndex,
                                                   IMultidimensionalInfo* info);
// A field for each dimension, and "<name>_Max" where slices are ranges.
TESSARIN_API HRESULT AddFields(IMultidimensionalInfo* info, IFields* fields);
// Of the condition on the rasters themselves, which a filter may carry. S_FALSE: it has none.
TESSARIN_API HRESULT CreateRasterQueryParser(IQueryFilter* filter, IRasterQueryParser** parser);
TESSARIN_API bool IsMultidimensionalRaster(IUnknown* object);
// Of a raster only what is selected on it. E_INVALIDARG for what isn't multidimensional.
TESSARIN_API HRESULT GetMultidimensionalInfo(IUnknown* object, IMultidimensionalInfo** info);

}

}
