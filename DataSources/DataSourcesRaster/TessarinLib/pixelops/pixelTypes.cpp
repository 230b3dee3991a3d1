/*
 * Answers questions about pixel types from one table and a few rules on the order of their codes.
 * The functions that pick a type from a VARIANT build on VTToPixelType, and QueryMinMax and
 * VariantTypeOf read the same rows. Nothing is kept between calls, so results depend on the
 * arguments alone.
 */
#include "pixelops/pixelTypes.h"
#include <algorithm>
#include <limits>

inline namespace tessarin {

namespace {

constexpr double largestFloat = std::numeric_limits<float>::max(), largestDouble = std::numeric_limits<double>::max();

struct TypeRow { VARTYPE carrier; double minimum, maximum; };  // minimum above maximum: no range
// Indexed by the numeric pixel type, so the order of rows must follow the enumeration. Rows
// without a range keep the later indices in place.
constexpr TypeRow types[] = {
    {VT_UI1, 0, 1},
    {VT_UI1, 0, 3},
    {VT_UI1, 0, 15},
    {VT_UI1, 0, 255},
    {VT_I1, -128, 127},
    {VT_UI2, 0, 65535},
    {VT_I2, -32768, 32767},
    {VT_UI4, 0, 4294967295.0},
    {VT_I4, -2147483648.0, 2147483647},
    {VT_R4, -largestFloat, largestFloat},
    {VT_R8, -largestDouble, largestDouble},
    {VT_CY, -largestFloat, largestFloat},
    {VT_DECIMAL, -largestDouble, largestDouble},
    {VT_DATE, -32768, 32767},
    {VT_UI8, -2147483648.0, 2147483647},
    {VT_UI1, 1, 0},
    {VT_UI1, 1, 0},
    {VT_UI1, 1, 0},
    {VT_UI1, 1, 0},
    {VT_UI1, 1, 0},
    {VT_UI1, 1, 0},
    {VT_UI1, 1, 0},
    {VT_UI1, 1, 0},
};
}

VARTYPE VariantTypeOf(rstPixelType type) {
    // The low byte of rstPixelUnknown (-1) is 255, which lies past the table and yields VT_EMPTY.
    const uint32_t element = uint32_t(type) & 0xFF;
    return element < std::size(types) ? types[element].carrier : VARTYPE(VT_EMPTY);
}

rstPixelType VTToPixelType(VARTYPE type) {
    // An array is judged by its elements: VT_ARRAY | VT_R4 gives F32. VT_BYREF is not removed, so
    // a reference ends in the default case.
    switch (type & ~VT_ARRAY) {
    case VT_I1: return rstPixelS8;
    case VT_UI1: return rstPixelU8;
    case VT_I2: return rstPixelS16;
    case VT_UI2: return rstPixelU16;
    case VT_I4: return rstPixelS32;
    case VT_UI4: return rstPixelU32;
    case VT_R4: return rstPixelF32;
    case VT_R8: return rstPixelF64;
    case VT_CY: return rstPixelC64;
    case VT_DECIMAL: return rstPixelC128;
    case VT_DATE: return rstPixelC16;
    case VT_UI8: return rstPixelC32;
    default: return rstPixelUnknown;
    }
}

rstPixelType GetPixelType(const VARIANT& value, rstPixelType otherwise) {
    const rstPixelType type = VTToPixelType(value.vt);
    return type == rstPixelUnknown ? otherwise : type;
}

rstPixelType GetGRIDPixelType(const VARIANT& value, rstPixelType otherwise) {
    // From S32 up, the fallback wins without a look at the value.
    if (otherwise >= rstPixelS32) return otherwise;
    const rstPixelType type = GetPixelType(value, otherwise);
    // This also catches a U32 that came from the fallback, when the value has no pixel type.
    return type == rstPixelU32 ? rstPixelS32 : type;
}

rstPixelType MaxPixelType(rstPixelType a, rstPixelType b) {
    // The rules below test ordered pairs, so the order of the arguments does not matter. Pairs
    // that match no rule take the higher code, such as S16 for U8 and S16.
    const auto [low, high] = std::minmax(a, b);
    const auto isSigned = [](rstPixelType type) { return type == rstPixelS8 || type == rstPixelS16 || type == rstPixelS32; };
    if (low == rstPixelU8 && high == rstPixelS8) return rstPixelS16;
    if ((low == rstPixelS8 && high == rstPixelU16) || (low == rstPixelU16 && high == rstPixelS16)) return rstPixelS32;
    if (high == rstPixelU32 && isSigned(low)) return rstPixelF64;
    if (low == rstPixelU32 && isSigned(high)) return rstPixelF64;
    if (high == rstPixelF32 && (low == rstPixelU32 || low == rstPixelS32)) return rstPixelF64;  // a float cannot hold 32 bits
    return high;
}

HRESULT QueryMinMax(rstPixelType type, double* minimum, double* maximum) {
    if (type < 0 || type > rstPixelC32) return E_FAIL;
    *minimum = types[type].minimum;
    *maximum = types[type].maximum;
    return S_OK;
}

rstPixelType ConvertComplexPixelType(rstPixelType type) {
    // The magnitude needs more room than the parts: two S16 parts of -32768 give about 46341,
    // which S16 cannot hold.
    if (type == rstPixelC64 || type == rstPixelC16) return rstPixelF32;
    if (type == rstPixelC128 || type == rstPixelC32) return rstPixelF64;
    return type;
}

rstPixelType ComplexPartType(rstPixelType type) {
    switch (type) {
    case rstPixelC64: return rstPixelF32;
    case rstPixelC128: return rstPixelF64;
    case rstPixelC16: return rstPixelS16;
    case rstPixelC32: return rstPixelS32;
    default: return type;
    }
}

HRESULT AdjustPixelType(rstPixelType& type, int32_t& count) {
    // The count has to be worked out first, because the next line replaces the packed type that
    // valuesPerPixel reads.
    count *= std::max(valuesPerPixel(type), 1);
    type = elementType(type);
    return S_OK;
}

HRESULT CompareElements(const PixelPlane& a, const PixelPlane& b) {
    // The empty visitor only asks whether the type has an element type. Raising the code to at
    // least U8 makes types of 1, 2, 4 and 8 bits compare as equal.
    const auto carrier = [](const PixelPlane& plane) {
        return !plane || plane.values != 1 || !visitElementType(plane.type, [](auto) {}) ? rstPixelUnknown
                                                                                         : std::max(plane.type, rstPixelU8);
    };
    const rstPixelType first = carrier(a), second = carrier(b);
    return first == rstPixelUnknown || second == rstPixelUnknown ? S_FALSE : first == second ? S_OK : E_INVALIDARG;
}

int32_t ExceedsMaxBlockSize(int32_t columns, int32_t rows, rstPixelType type) {
    if (columns < 1 || rows < 1) return 0;
    // Dividing the limit instead of multiplying by the pixel size keeps the arithmetic within 64
    // bits. With one byte per pixel, 46340 x 46340 still fits and 46341 x 46341 does not.
    return uint64_t(columns) * uint64_t(rows) > uint64_t(std::numeric_limits<int32_t>::max()) / std::max(bytesPerPixel(type), 1);
}

}
