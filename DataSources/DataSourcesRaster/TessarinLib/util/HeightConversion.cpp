// Converts heights of a vertical system to metres.
#include <cfloat>
#include <cmath>
#include <limits>
#include "util/SpatialReferenceHelper.h"

inline namespace tessarin {

namespace {

struct Rescaling {  // (value + shift) * factor; for integers rounded, halves away from zero
    double shift = 0, factor = 1;
    bool changesNothing = true;

    // A given, nonzero unitFactor takes precedence over the unit of the vertical system. With
    // neither, the constructor returns while changesNothing is still true, so the heights stay as
    // they are even if there is a shift.
    Rescaling(IVerticalCoordinateSystem* vertical, const double* unitFactor) {
        ComPtr<ILinearUnit> unit;
        int32_t direction = 1;
        vertical->get_CoordinateUnit(&unit);
        vertical->get_Direction(&direction);
        vertical->get_VerticalShift(&shift);
        if (unit) unit->get_MetersPerUnit(&factor);
        if (unitFactor && *unitFactor != 0) factor = *unitFactor;
        else if (!unit) return;  // the unit is unknown
        changesNothing = factor == 1 && shift == 0 && direction == 1;
        // The sign covers the shifted value: 10 with shift 2, factor 0.3048 and direction -1
        // becomes (10 + 2) * -0.3048 = -3.6576.
        if (direction == -1) factor = -factor;
    }

    // Calculates in double and then fits the result to T. Integers are clamped to their range, so
    // a uint8_t of 200 with factor 1.5 gives 255 instead of wrapping round from 300. NaN becomes 0
    // for integers but passes through for float and double.
    template <class T> T operator()(T value) const {
        const double result = (double(value) + shift) * factor;
        if constexpr (std::is_same_v<T, double>) return result;
        else if constexpr (std::is_same_v<T, float>) return float(std::min(std::max(result, -double(FLT_MAX)), double(FLT_MAX)));
        else {
            // For int32_t the range ends at -2147483647, so INT32_MIN never results.
            constexpr double lowest = std::is_same_v<T, int32_t> ? -double(INT32_MAX) : double(std::numeric_limits<T>::min());
            return T(std::min(std::max(std::round(std::isnan(result) ? 0 : result), lowest), double(std::numeric_limits<T>::max())));
        }
    }
};

// Pixels that the mask marks as invalid keep their stored value; without a mask all of them are
// converted.
template <class T> void RescaleMaskedPixels(const PixelPlane& plane, size_t count, const Rescaling& rescale) {
    T* const pixels = plane.as<T>();
    if (!plane.mask) {
        for (size_t i = 0; i < count; ++i) pixels[i] = rescale(pixels[i]);
        return;
    }
    for (size_t i = 0; i < count; ++i)
        if (plane.isValid(i)) pixels[i] = rescale(pixels[i]);
}

}

namespace RasterUtil {

// Changes the value in place and keeps its type, so an integer height loses its fraction: 10 feet
// as VT_I2 become 3, not 3.048. Types not listed stay unchanged and still give S_OK. A null or
// zero factor selects the system's own unit.
HRESULT SpatialReferenceHelper::ConvertToMeter(VARIANT* value, double* factor) {
    if (!vertical) return S_FALSE;
    if (!value) return E_POINTER;
    const Rescaling rescale(vertical.get(), factor);
    if (rescale.changesNothing) return S_OK;
    switch (value->vt) {
        case VT_I1: value->cVal = rescale(value->cVal); break;
        case VT_UI1: value->bVal = rescale(value->bVal); break;
        case VT_I2: value->iVal = rescale(value->iVal); break;
        case VT_UI2: value->uiVal = rescale(value->uiVal); break;
        case VT_I4: value->lVal = rescale(value->lVal); break;
        case VT_UI4: value->ulVal = rescale(value->ulVal); break;
        case VT_R4: value->fltVal = rescale(value->fltVal); break;
        case VT_R8: value->dblVal = rescale(value->dblVal); break;
        default: break;
    }
    return S_OK;
}

// Applies the same rule as ConvertToMeter to the valid pixels of each band. S_OK does not prove a
// conversion: it is also returned if nothing needs changing, the planes are unavailable or the
// pixel type is outside the range.
HRESULT SpatialReferenceHelper::PixelBlockConvertToMeter(IPixelBlock* block, double* factor) {
    if (!vertical) return S_FALSE;
    if (!block) return E_POINTER;
    const auto planes = query<IPixelBlock3>(block);
    const Rescaling rescale(vertical.get(), factor);
    int32_t count = 0;
    rstPixelType type = rstPixelUnknown;  // of every band
    if (rescale.changesNothing || !planes || FAILED(planes->get_Planes(&count)) || FAILED(planes->get_PixelType(0, &type))
        || type < rstPixelU8 || type > rstPixelF64)
        return S_OK;
    for (int32_t band = 0; band < count; ++band) {
        planes->PreparePlane(band);
        const PixelPlane plane = planeOf(block, band);
        if (!plane) continue;
        size_t width = 0;
        visitElementType(plane.type, [&](auto element) { width = sizeof(element); });
        visitElementType(type, [&]<class T>(T) {
            // The pixels are read as the block's type, whose size may differ from that of the
            // plane's elements. The smaller count keeps the loop inside the plane: 100 elements of
            // 2 bytes read as 4-byte values allow 50.
            RescaleMaskedPixels<T>(plane, std::min(plane.count(), plane.count() * width / sizeof(T)), rescale);
        });
    }
    return S_OK;
}

}

}
