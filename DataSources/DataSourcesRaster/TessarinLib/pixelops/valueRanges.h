// Lists of class bounds for ClassifyPixelRect.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API double NextSmallestNumber(double value);  // the smallest number above value

// Assigns excluded values and closed intervals to their own class, which has the number boundCount - 1. excludedRanges: excludedRangeValues
// numbers, two per interval. bounds and classes must be allocated with malloc and are replaced; returns the new number of bounds.
TESSARIN_API int32_t ExcludeFromDiapasones(double** bounds, int32_t** classes, int32_t boundCount, double* excludedRanges,
                                           int32_t excludedRangeValues, double* excludedValues, int32_t excludedValueCount);
}
