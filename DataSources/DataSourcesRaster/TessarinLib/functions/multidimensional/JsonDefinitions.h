// Selections and groupings of multidimensional data, written as small JSON texts.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Which values of which dimensions are wanted. The information of the data knows its variables and reads the values. "definitionType" says
// how they are listed: BY_VALUES, BY_RANGES, BY_ITERATION, BY_INTERVAL, BY_TARGET_RASTER; without it whole variables are wanted.
TESSARIN_API HRESULT ToMultidimensionalDefinition(const wchar_t* json, IMultidimensionalInfo3* info,
                                                  IMultidimensionalDefinition** definition);

// How slices are grouped along a dimension: INTERVAL_KEYWORD, INTERVAL_VALUE, INTERVAL_RANGES.
TESSARIN_API HRESULT ToAggregationDefinition(const wchar_t* json, IAggregationDefinition** definition);

}
