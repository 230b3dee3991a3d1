// Properties of pixel types. Codes from 65 up pack several values into one pixel; elementType, valuesPerPixel and bytesPerPixel of
// objects/pixels/PixelPlane.h decode them.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// The VARIANT type that stores one value of the type; for complex and raw types only a container of similar size, not a number.
TESSARIN_API VARTYPE VariantTypeOf(rstPixelType type);

TESSARIN_API rstPixelType VTToPixelType(VARTYPE type);  // rstPixelUnknown (-1) if there is none
TESSARIN_API rstPixelType GetPixelType(const VARIANT& value, rstPixelType otherwise);
TESSARIN_API rstPixelType GetGRIDPixelType(const VARIANT& value, rstPixelType otherwise);  // for a format without U32

TESSARIN_API rstPixelType MaxPixelType(rstPixelType a, rstPixelType b);  // can represent the values of both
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
