// NoData values: an empty VARIANT (there is none), a number for every band, or an array with an element a band, whose last one also
// serves the bands behind it.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// The type's default. Those of types up to U16 and S8 lie outside the type, so that no pixel equals them. Raw and packed types have
// none: value keeps what it holds.
TESSARIN_API HRESULT GetNoDataValue(rstPixelType type, VARIANT* value);

// The largest value of a type up to U16 (of 1 to 4 bits rather 0) if data between minimum and maximum leave it free; else value stays.
TESSARIN_API HRESULT ComputeNoDataValue(rstPixelType type, double minimum, double maximum, VARIANT* value);

// As it is put on rasters of the pixel type: in the smallest integer type that fits, or as floating point.
TESSARIN_API HRESULT MakeNoData(double value, rstPixelType type, VARIANT& noData);

// One array from the values of all bands, of a type that holds all of them when type is VT_EMPTY. Bands without a value then get one that
// no pixel of the raster has, whose type is told by pixels. Of floating-point numbers it is the default.
TESSARIN_API HRESULT MakeNoData(BaseArray<VARIANT>& values, VARTYPE& type, VARIANT& noData, rstPixelType pixels = rstPixelUnknown);

// Converts value to what carries the pixel type. E_FAIL, and an unchanged value, when an integer type cannot hold it. For floating
// types the answer is S_OK even then: to read value as the pixel type, ask NoDataAs instead.
TESSARIN_API HRESULT ChangeType(VARIANT* value, rstPixelType type);

// Writes a NoData value of one band as one element of the pixel type (U8: a byte, F32: a float). False, and nothing written, when the type
// cannot hold it, and for complex and raw types.
TESSARIN_API bool NoDataAs(const VARIANT& noData, rstPixelType type, void* element);

TESSARIN_API HRESULT GetSafeArrayElement(const VARIANT& array, int32_t index, VARIANT& element);
TESSARIN_API HRESULT GetNoDataElement(const VARIANT& noData, int32_t band, VARIANT& element);  // the band's own value
TESSARIN_API HRESULT CompareNoData(VARIANT& a, VARIANT& b);  // S_OK when equal, S_FALSE when not
// Whether both mark the same pixels of the type as missing: for F32, 0.1 and 0.1f are the same value, and so is NaN as double or float.
TESSARIN_API bool IsSameNoData(VARIANT& a, VARIANT& b, rstPixelType type);

// Gives the raster this NoData value or, when it is empty, its own or a new one. Integer pixels that cannot have it get a wider type.
TESSARIN_API HRESULT FixNoData(IRaster* raster, VARIANT noData);

}
