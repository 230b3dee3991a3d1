// Building, splitting, comparing and intersecting selections of slices.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// text: for the dimension "StdTime" a date, for others a number.
TESSARIN_API HRESULT StringToDimensionValue(const wchar_t* dimension, const wchar_t* text, double& value);
// Whether a slice from lower to upper is inside the range or, with `overlap` or for a range of a single value, intersects it. Times may
// recur every year (util/TimeValues.h).
TESSARIN_API bool InDimensionRange(const wchar_t* dimension, double lower, double upper, double rangeLower, double rangeUpper,
                                   bool overlap);

namespace RasterUtil {

// Selects the first slice of every dimension; the last one if the values begin below 0, as depths and times before 1900 do. S_FALSE: there
// is no dimension.
TESSARIN_API HRESULT ConstructDefaultDefinition(IMultidimensionalInfo* info, IMultidimensionalDefinition** definition);
// Splits a definition into the selection in one dimension and the rest. The selection of variables belongs to the rest.
TESSARIN_API HRESULT SplitByDimensionDefinition(IMultidimensionalDefinition* definition, const wchar_t* dimension,
                                                IMultidimensionalDefinition** selected, IMultidimensionalDefinition** remaining);
// Changes the range of the dimension, or adds the dimension for this variable.
TESSARIN_API HRESULT UpdateDefinition(IMultidimensionalDefinition* definition, const wchar_t* dimension, const wchar_t* variable,
                                      double lower, double upper);
// Limits the first selection to the second in the dimensions that both contain; other dimensions of the second are ignored. If the
// selections have no common values in a dimension, the result selects too much; if the second is empty, the result selects everything.
TESSARIN_API HRESULT IntersectDefinition(IMultidimensionalDefinition* first, IMultidimensionalDefinition* second,
                                         IMultidimensionalDefinition** result);
TESSARIN_API HRESULT GetDefinitionVariable(IMultidimensionalDefinition* definition, BSTR* variable);  // of its first element
// S_FALSE: they differ.
TESSARIN_API HRESULT CompareMdimDefns(IMultidimensionalDefinition* first, IMultidimensionalDefinition* second);
// MDDef2Str, MDInfo2Str and Slices2Str create a string for the debugger.
TESSARIN_API void MDDef2Str(IMultidimensionalDefinition* definition);
TESSARIN_API void MDInfo2Str(IMultidimensionalInfo* info);
TESSARIN_API void Slices2Str(IArray* slices);

}

}
