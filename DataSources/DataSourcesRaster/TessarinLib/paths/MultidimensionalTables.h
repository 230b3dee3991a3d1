// Variables and dimensions of a raster whose slices are rows of a table.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

// dimensionFields: comma-separated names; null: the object ID. A field "<name>_Max" contains upper limits.
TESSARIN_API HRESULT ComputeMultidimensionalInfo(ITable* table, IQueryFilter* filter, const wchar_t* variableField,
                                                 const wchar_t* dimensionFields, IMultidimensionalInfo** info);
// Adds the variable and the dimension value of one row. The indexes are those of the row's fields; -1: there is no such field.
TESSARIN_API HRESULT AggregateMultidimensionalInfo(IRowBuffer* row, const wchar_t* variableField, const wchar_t* dimension,
                                                   int32_t variableIndex, int32_t minimumIndex, int32_t maximumIndex,
                                                   IMultidimensionalInfo* info);
// Adds a field for each dimension, and "<name>_Max" if slices are ranges.
TESSARIN_API HRESULT AddFields(IMultidimensionalInfo* info, IFields* fields);
// Creates a parser for the filter's query on the rasters in the rows ("_raster_query"). S_FALSE: the filter has no such query.
TESSARIN_API HRESULT CreateRasterQueryParser(IQueryFilter* filter, IRasterQueryParser** parser);
TESSARIN_API bool IsMultidimensionalRaster(IUnknown* object);
// For a raster, the result is limited to the raster's selection. E_INVALIDARG if the object is not multidimensional.
TESSARIN_API HRESULT GetMultidimensionalInfo(IUnknown* object, IMultidimensionalInfo** info);

}

}
