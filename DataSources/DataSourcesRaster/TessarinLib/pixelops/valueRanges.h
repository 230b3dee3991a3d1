// Lists of class bounds as ClassifyPixelRect takes them.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API double NextSmallestNumber(double value);  // the smallest one above it

// Puts excluded values and closed intervals (pairs of excludedRanges, whose length counts numbers) into a class of their own, with the
// number boundCount - 1. Both arrays come from malloc and are replaced; answers the new number of bounds.
TESSARIN_API int32_t ExcludeFromDiapasones(double** bounds, int32_t** classes, int32_t boundCount, double* excludedRanges,
                                           int32_t excludedRangeValues, double* excludedValues, int32_t excludedValueCount);
}
