// What every pixel type holds. Codes from 65 up pack several values into one pixel; elementType, valuesPerPixel and bytesPerPixel of
// objects/pixels/PixelPlane.h take them apart.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// The VARIANT type that carries one value of the type; for complex and raw types a carrier of a like size, no number.
TESSARIN_API VARTYPE VariantTypeOf(rstPixelType type);

TESSARIN_API rstPixelType VTToPixelType(VARTYPE type);  // unknown (-1) when there is none
TESSARIN_API rstPixelType GetPixelType(const VARIANT& value, rstPixelType otherwise);
TESSARIN_API rstPixelType GetGRIDPixelType(const VARIANT& value, rstPixelType otherwise);  // for a store without U32

TESSARIN_API rstPixelType MaxPixelType(rstPixelType a, rstPixelType b);  // holds the values of both
TESSARIN_API HRESULT QueryMinMax(rstPixelType type, double* minimum, double* maximum);  // E_FAIL for types without a range
TESSARIN_API rstPixelType ConvertComplexPixelType(rstPixelType type);  // of the magnitude; other types stay
TESSARIN_API rstPixelType ComplexPartType(rstPixelType type);  // of the two numbers side by side; other types stay
// Takes packed pixels apart: the type becomes that of their values, and count grows to the number of these.
TESSARIN_API HRESULT AdjustPixelType(rstPixelType& type, int32_t& count);
// Whether pixels can move from one plane to the other as they are: S_OK, E_INVALIDARG when their elements differ, S_FALSE for complex,
// packed and missing ones. 1, 2, 4 and 8 bits are bytes all.
TESSARIN_API HRESULT CompareElements(const PixelPlane& a, const PixelPlane& b);
TESSARIN_API int32_t ExceedsMaxBlockSize(int32_t columns, int32_t rows, rstPixelType type);  // more than 2,147,483,647 bytes

}
