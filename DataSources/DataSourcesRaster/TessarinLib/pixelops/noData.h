// NoData values: an empty VARIANT (there is none), one number for all bands, or an array with one element per band, whose last element also
// applies to any further bands.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// The default value of the type. For types up to U16 and S8, it is outside the range of the type, so that no pixel equals it. Raw and
// packed types have none: value is unchanged.
TESSARIN_API HRESULT GetNoDataValue(rstPixelType type, VARIANT* value);

// A value that the data do not contain: for 1 to 4 bits 0 if minimum is above 0, otherwise the type's largest value if maximum is below it.
// If there is no such value, or the type is not one of U1 to U16 or S8, `value` is unchanged.
TESSARIN_API HRESULT ComputeNoDataValue(rstPixelType type, double minimum, double maximum, VARIANT* value);

// Converts a value to the form for rasters of the pixel type: the smallest integer type that fits, or floating point.
TESSARIN_API HRESULT MakeNoData(double value, rstPixelType type, VARIANT& noData);

// Combines the values of all bands in one array. If type is VT_EMPTY, it receives a type that can represent all values, and bands without a
// value get one that no pixel of the type `pixels` has (for floating-point types, the default value).
TESSARIN_API HRESULT MakeNoData(BaseArray<VARIANT>& values, VARTYPE& type, VARIANT& noData, rstPixelType pixels = rstPixelUnknown);

// Converts value to the VARIANT type of the pixel type. E_FAIL, with value unchanged, if it is outside the range of an integer type.
// Fractions are rounded. Floating-point types give S_OK even if they cannot represent it: to read value as the pixel type, use NoDataAs
// instead.
TESSARIN_API HRESULT ChangeType(VARIANT* value, rstPixelType type);

// Writes a NoData value of one band as one element of the pixel type (U8: a byte, F32: a float). Returns false, and writes nothing, if it
// is outside the range of an integer type, and for complex and raw types. Fractions are rounded.
TESSARIN_API bool NoDataAs(const VARIANT& noData, rstPixelType type, void* element);

TESSARIN_API HRESULT GetSafeArrayElement(const VARIANT& array, int32_t index, VARIANT& element);
TESSARIN_API HRESULT GetNoDataElement(const VARIANT& noData, int32_t band, VARIANT& element);  // the band's own value
TESSARIN_API HRESULT CompareNoData(VARIANT& a, VARIANT& b);  // S_OK when equal, S_FALSE when not
// Whether both mark the same pixels of the type as missing: for F32, 0.1 and 0.1f are the same value, and so is NaN as double or float.
TESSARIN_API bool IsSameNoData(VARIANT& a, VARIANT& b, rstPixelType type);

// Sets the raster's NoData value to noData or, if that is VT_EMPTY, to the raster's own value or a new one. An integer pixel type that
// cannot represent the value is replaced by a wider one that can, if there is one.
TESSARIN_API HRESULT FixNoData(IRaster* raster, VARIANT noData);

}
