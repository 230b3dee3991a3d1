// Heights above the geoid EGM96 and above the ellipsoid.
#pragma once
#include "platform.h"

inline namespace tessarin {

enum class GeoidInterpolation { Bilinear, NaturalSpline };
enum class HeightConversion { OrthometricToEllipsoidal, EllipsoidalToOrthometric };

// Converts the heights in place; `lonLat` has pairs of longitude and latitude in degrees. False when a height comes out as none, or for a
// geoid other than "EGM96" (in any letter case; null stands for it). Several threads may call.
bool convertHeights(GeoidInterpolation interpolation, HeightConversion conversion, int32_t count, const double* lonLat, double* heights,
                    const char* geoid);

}
