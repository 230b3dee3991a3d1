// Selection and aggregation of multidimensional data, defined in JSON.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Selects values of dimensions. `info` provides the variables of the data and parses the values. "definitionType" specifies how the values
// are listed: BY_VALUES, BY_RANGES, BY_ITERATION, BY_INTERVAL, BY_TARGET_RASTER; without it, whole variables are selected.
TESSARIN_API HRESULT ToMultidimensionalDefinition(const wchar_t* json, IMultidimensionalInfo3* info,
                                                  IMultidimensionalDefinition** definition);

// Defines how slices are grouped along a dimension. "definitionType": INTERVAL_KEYWORD, INTERVAL_VALUE, INTERVAL_RANGES.
TESSARIN_API HRESULT ToAggregationDefinition(const wchar_t* json, IAggregationDefinition** definition);

}
