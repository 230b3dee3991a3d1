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
TESSARIN_API rstPixelType ConvertComplexPixelType(rstPixelType type);  // type of the magnitude; types that are not complex are unchanged
TESSARIN_API rstPixelType ComplexPartType(rstPixelType type);  // type of the real and the imaginary part; other types are unchanged
// For packed types: type becomes that of the packed values, and count is multiplied by their number.
TESSARIN_API HRESULT AdjustPixelType(rstPixelType& type, int32_t& count);
// S_OK if pixels can be copied from one plane to the other without conversion; E_INVALIDARG if their elements differ; S_FALSE for complex
// and packed pixels and for missing planes. Unsigned pixels of 1 to 8 bits are all bytes.
TESSARIN_API HRESULT CompareElements(const PixelPlane& a, const PixelPlane& b);
TESSARIN_API int32_t ExceedsMaxBlockSize(int32_t columns, int32_t rows, rstPixelType type);  // more than 2,147,483,647 bytes

}
