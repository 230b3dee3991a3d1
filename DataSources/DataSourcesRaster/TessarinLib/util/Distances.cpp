/*
 * Computes distances and directions on an ellipsoid with closed formulas, without iteration, and
 * interpolates the scale of the Mercator projection in a table. The three public functions are
 * independent of each other and share no changeable state.
 */
#include "util/Distances.h"
#include <cmath>
#include <limits>
#include <numbers>

inline namespace tessarin {

namespace {

constexpr double pi = std::numbers::pi;

// Scale of the Mercator projection on WGS 84 every 500 km from the equator.
constexpr double mercatorScales[64]{1,           1.003094976, 1.012398551, 1.027966803, 1.049893662, 1.078311603, 1.113392593, 1.155349299,
                                    1.20443654,  1.260952981, 1.325243071, 1.397699244, 1.478764379, 1.568934558, 1.668762121, 1.778859061,
                                    1.899900769, 2.032630168, 2.177862253, 2.336489077, 2.509485212, 2.697913716, 2.902932648, 3.125802169,
                                    3.367892277, 3.63069121,  3.915814592, 4.225015351, 4.560194494, 4.923412784, 5.316903408, 5.743085704,
                                    6.204580029, 6.704223874, 7.245089302, 7.830501837, 8.464060914, 9.149662001, 9.891520557, 10.69419795,
                                    11.56262948, 12.50215478, 13.51855058, 14.61806627, 15.80746229, 17.09405175, 18.48574534, 19.99109999,
                                    21.61937149, 23.3805714,  25.28552859, 27.34595583, 29.57452184, 31.98492912, 34.59199824, 37.41175898,
                                    40.46154886, 43.76011975, 47.32775317, 51.18638499, 55.35974032, 59.87347936, 60,          60};

double square(double x) { return x * x; }

}

// Takes the distance on a sphere and corrects it to first order in the flattening.
double DistanceUtil::AndoyerDistance(double semiMajorAxis, double flattening, const WKSPoint& first, const WKSPoint& second) {
    double longitudes = std::abs(first.x - second.x);
    // Goes the short way round: longitudes 3.1 and -3.1 differ by 6.2, which becomes about 0.083.
    if (longitudes > pi) longitudes = 2 * pi - longitudes;
    const double f = (first.y - second.y) / 2, g = (first.y + second.y) / 2, l = longitudes / 2;
    // Sine and cosine of half the central angle. Both are computed, so that atan2 is accurate for
    // very near and very distant points alike.
    const double s = std::hypot(std::cos(l) * std::sin(f), std::sin(l) * std::cos(g)),
                 c = std::hypot(std::cos(l) * std::cos(f), std::sin(l) * std::sin(g));
    const double omega = std::atan2(s, c), r = c * s / omega;
    const double h1 = (3 * r - 1) / (2 * c * c), h2 = (3 * r + 1) / (2 * s * s);
    const double distance = 2 * omega * semiMajorAxis
                            * (1 + flattening * (h1 * square(std::sin(g) * std::cos(f)) - h2 * square(std::cos(g) * std::sin(f))));
    // If s is 0, omega is 0 as well, and r = 0 / 0 makes the distance NaN. c is then 1, which
    // tells this case from c = 0, where h1 divides by zero.
    if (std::isfinite(distance)) return distance;
    if (c >= std::numeric_limits<double>::epsilon()) return 0;  // identical points
    const double n = flattening / (2 - flattening), n2 = n * n;  // antipodal points: half a meridian
    return pi * semiMajorAxis / (1 + n) * (1 + n2 * (0.25 + n2 * (0.015625 + n2 * (0.00390625 + n2 * 0.00152587890625))));
}

double DistanceUtil::BesselAzimuth(double, double flattening, const double* first, const double* second) {
    struct Reduced { double sine, cosine; };
    // Sine and cosine of the reduced latitude, whose tangent is (1 - flattening) times that of the
    // latitude. Dividing by the length avoids the tangent, which grows without bound at the poles.
    const auto reduce = [flattening](double latitude) {
        const double sine = (1 - flattening) * std::sin(latitude), cosine = std::cos(latitude), length = std::hypot(sine, cosine);
        return Reduced{sine / length, cosine / length};
    };
    const Reduced a = reduce(first[1]), b = reduce(second[1]);
    double longitudes = second[0] - first[0];
    if (longitudes < 0) longitudes += 2 * pi;
    if (longitudes > 2 * pi) longitudes -= 2 * pi;
    const double e2 = flattening * (2 - flattening);
    // East component first, then north. On the equator, a second point 0.1 to the east gives pi /
    // 2; one to the west gives -pi / 2, returned as 3 * pi / 2.
    const double azimuth = std::atan2(b.cosine * std::sin(longitudes),
                                      std::sqrt(1 - e2 * square(a.sine)) * (b.sine * a.cosine - std::cos(longitudes) * b.cosine * a.sine));
    return azimuth < 0 ? azimuth + 2 * pi : azimuth;
}

void MercatorUtil::LookupScaleFactor(double distance, double* scale) {
    if (!scale) return;
    // The limit of 62 keeps i + 1 within the table, so the scale stays at 60 from 31000 km on. For
    // 1250 km, x = 2.5 gives the mean of entries 2 and 3, about 1.0202.
    const double x = std::min(std::abs(distance) / 500000, 62.0);
    const int i = saturated<int>(x);
    *scale = mercatorScales[i] + (mercatorScales[i + 1] - mercatorScales[i]) * (x - i);
}

}
