// Arrays, variants and plain buffers into each other.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// index: as the array itself counts; false outside of it. Elements that are no numbers leave the value as it was.
TESSARIN_API bool VariantArrayToDouble(const VARIANT& array, int32_t index, double* value);
TESSARIN_API void VariantFromPixelType(double value, rstPixelType type, VARIANT* result);  // raw types and those below 8 bits leave it
TESSARIN_API HRESULT LongToArray(const int32_t* values, int32_t count, ILongArray** array);
TESSARIN_API HRESULT DoubleToArray(const double* values, int32_t count, IDoubleArray** array);
TESSARIN_API HRESULT DoubleToArray(const double* values, int32_t count, IJSONArray* array);
TESSARIN_API HRESULT ArrayToDouble(IDoubleArray* array, double** values, int32_t* count);  // the caller frees with delete[]
TESSARIN_API HRESULT ArrayToDouble(IDoubleArray* array, double* values, int32_t length);  // the first ones; a shorter array leaves the rest
TESSARIN_API HRESULT ArrayToDouble(IJSONArray* array, double** values, int32_t* count);
TESSARIN_API HRESULT ArrayToDouble(IJSONArray* array, double* values, int32_t length);
TESSARIN_API HRESULT ArrayToDouble(IJSONArray* json, IDoubleArray** array);
TESSARIN_API HRESULT VariantArrayToArray(IVariantArray* array, IArray** result);
TESSARIN_API HRESULT LongArrayToDoubleArray(ILongArray* array, IDoubleArray** result);
TESSARIN_API HRESULT DoubleArrayToLongArray(IDoubleArray* array, ILongArray** result);
TESSARIN_API HRESULT CopyStrings(IStringArray* source, IStringArray* target);  // both append
TESSARIN_API HRESULT CopyDoubleValues(IDoubleArray* source, IDoubleArray* target);
TESSARIN_API int32_t QueryIndexes(const VARIANT& indexes, int32_t* result);  // of one number or an array; answers how many it wrote

}
