/*
 * Turns scales and sizes into numbers of halvings, and holds small helpers for resampling weights,
 * time, error texts and inverted pixels. The functions do not depend on each other and keep no
 * state. Only Reverse changes pixels, and it does so in place.
 */
#include "pixelops/pyramidLevels.h"
#include <bit>
#include <chrono>
#include <cmath>
#include "frame/ErrorChain.h"
#include "pixelops/pixelTypes.h"

inline namespace tessarin {

int32_t Snap(double scale, norvRasterResamplingHint hint) {
    constexpr double thresholds[] = {0.99, 0.5, 0.99, 0.01, 0.5};
    if (!std::isfinite(scale)) return 0;
    int32_t level = 0;
    // Leaves a remainder of at most 2, which the threshold of the hint rounds up or down. A scale
    // of 7 gives level 2 and 1.75: 0.75 is above 0.5 but not above 0.99, so the result is 3 or 2.
    for (; scale > 2; scale /= 2) ++level;
    const bool isValidHint = hint >= 0 && size_t(hint) < std::size(thresholds);
    return scale - 1 > thresholds[isValidHint ? hint : norvResamplingHintDefault] ? level + 1 : level;
}

int32_t Log2(double a, double b) {
    // With b at 0 or below, the loop would never end, since a only shrinks towards 0.
    if (!(b > 0) || !std::isfinite(a)) return 0;
    int32_t halvings = 0;
    for (a /= 2; b <= a; a /= 2) ++halvings;
    return halvings;
}

int32_t ComputePyramidLevel(int32_t columns, int32_t rows) {
    const int32_t shorterSide = std::min(columns, rows);
    // The bit width less one is the logarithm rounded down: 1000 has 10 bits and gives 9.
    return shorterSide < 2 ? 0 : int32_t(std::bit_width(uint32_t(shorterSide))) - 1;
}

double CubicKernel(double x, double a) {
    const double t = std::abs(x);
    if (t < 1) return ((a + 2) * t - (a + 3)) * t * t + 1;
    if (t < 2) return a * t * t * t - 5 * a * t * t + 8 * a * t - 4 * a;
    return 0;
}

double CurrentTimeMillis() {
    constexpr double from1601To1970 = 11644473600000.0;
    return double(std::chrono::floor<std::chrono::milliseconds>(std::chrono::system_clock::now()).time_since_epoch().count())
           + from1601To1970;
}

int32_t RasterErrorMessage(int32_t status, BSTR* message) {
    if (message) {
        const String text = RasterUtil::LoadErrorString(status, false);
        *message = text.IsEmpty() ? nullptr : text.ToBSTR();
    }
    return status;
}

HRESULT Reverse(IPixelBlock3* block) {
    if (!block) return E_INVALIDARG;
    int32_t bandCount = 0;
    block->get_Planes(&bandCount);
    for (int32_t band = 0; band < bandCount; ++band) {
        const PixelPlane plane = planeOf(block, band);
        if (!plane || plane.type < 0 || plane.type == rstPixelS8 || (plane.type > rstPixelU16 && plane.type != rstPixelF32)) continue;
        double minimum = 0, maximum = 1;
        // F32 keeps the range 0 to 1, since its range in the table is that of the whole type.
        if (plane.type != rstPixelF32) QueryMinMax(plane.type, &minimum, &maximum);
        visitElementType(plane.type, [&](auto zero) {
            using T = decltype(zero);
            const T top = T(maximum);
            T* pixels = plane.as<T>();
            for (size_t i = 0, n = plane.count() * plane.values; i < n; ++i) pixels[i] = T(top - pixels[i]);
        });
    }
    return S_OK;
}

}
