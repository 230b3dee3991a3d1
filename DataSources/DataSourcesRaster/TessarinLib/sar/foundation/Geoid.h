// Conversion between heights above the geoid EGM96 and ellipsoidal heights.
#pragma once
#include "platform.h"

inline namespace tessarin {

enum class GeoidInterpolation { Bilinear, NaturalSpline };
enum class HeightConversion { OrthometricToEllipsoidal, EllipsoidalToOrthometric };

// Converts the heights in place. `lonLat`: pairs of longitude and latitude in degrees. `geoid`: "EGM96" (case-insensitive) or null,
// which also means EGM96. False for another geoid, or if the conversion fails or a result is NaN. Thread-safe.
bool convertHeights(GeoidInterpolation interpolation, HeightConversion conversion, int32_t count, const double* lonLat, double* heights,
                    const char* geoid);

}
