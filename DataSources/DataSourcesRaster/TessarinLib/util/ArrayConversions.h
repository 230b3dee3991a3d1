// Conversions between arrays, variants and plain buffers.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Returns false if `index` is outside the array's own bounds. If the elements are not numbers, `value` is unchanged.
TESSARIN_API bool VariantArrayToDouble(const VARIANT& array, int32_t index, double* value);
TESSARIN_API void VariantFromPixelType(double value, rstPixelType type, VARIANT* result);  // no change for raw types and those below 8 bits
TESSARIN_API HRESULT LongToArray(const int32_t* values, int32_t count, ILongArray** array);
TESSARIN_API HRESULT DoubleToArray(const double* values, int32_t count, IDoubleArray** array);
TESSARIN_API HRESULT DoubleToArray(const double* values, int32_t count, IJSONArray* array);
TESSARIN_API HRESULT ArrayToDouble(IDoubleArray* array, double** values, int32_t* count);  // the caller frees with delete[]
TESSARIN_API HRESULT ArrayToDouble(IDoubleArray* array, double* values, int32_t length);  // at most length values; others are unchanged
TESSARIN_API HRESULT ArrayToDouble(IJSONArray* array, double** values, int32_t* count);
TESSARIN_API HRESULT ArrayToDouble(IJSONArray* array, double* values, int32_t length);
TESSARIN_API HRESULT ArrayToDouble(IJSONArray* json, IDoubleArray** array);
TESSARIN_API HRESULT VariantArrayToArray(IVariantArray* array, IArray** result);
TESSARIN_API HRESULT LongArrayToDoubleArray(ILongArray* array, IDoubleArray** result);
TESSARIN_API HRESULT DoubleArrayToLongArray(IDoubleArray* array, ILongArray** result);
TESSARIN_API HRESULT CopyStrings(IStringArray* source, IStringArray* target);  // this and the next function append
TESSARIN_API HRESULT CopyDoubleValues(IDoubleArray* source, IDoubleArray* target);
TESSARIN_API int32_t QueryIndexes(const VARIANT& indexes, int32_t* result);  // indexes: a number or an array; returns how many it wrote

}
