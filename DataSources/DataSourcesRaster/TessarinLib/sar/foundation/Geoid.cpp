/*
 * Converts an array of heights between the geoid EGM96 and the ellipsoid, through one of two
 * vertical transformations that differ only in their interpolation schema.
 */
#include "sar/foundation/Geoid.h"
#include <algorithm>
#include <cmath>
#include "sar/foundation/SARSysCnst.h"
#include "sar/foundation/SARUtilString.h"

inline namespace tessarin {

bool convertHeights(GeoidInterpolation interpolation, HeightConversion conversion, int32_t count, const double* lonLat, double* heights,
                    const char* geoid) {
    constexpr int32_t verticalTransformation = 0x80000;
    if (geoid && SARUtilString::Compare(true, geoid, SARSysCnst::EARTH_GRAVITATIONAL_MODEL_EGM96) != 0) return false;
    // Made once and kept until the process ends.
    static const auto bilinear =
        rq_factory_object_from_string_by_type(verticalTransformation, SARSysCnst::NORV_RQ_INTERPOLATION_SCHEMA_CODE_BILINEAR);
    static const auto spline =
        rq_factory_object_from_string_by_type(verticalTransformation, SARSysCnst::NORV_RQ_INTERPOLATION_SCHEMA_CODE_NATURAL_SPLINE);
    const auto transformation = interpolation == GeoidInterpolation::Bilinear ? bilinear : spline;
    if (rq_verttran_p(transformation) <= 0) return false;
    // Vert1 is the ellipsoidal side of the transformation and vert2 the orthometric one, so the
    // direction is chosen by function while the transformation stays the same.
    const auto convert = conversion == HeightConversion::OrthometricToEllipsoidal ? rq_vert2_to_vert1 : rq_vert1_to_vert2;
    // One NaN fails the whole call, but `heights` has been overwritten by then. Callers that need
    // the old values must keep a copy.
    return convert(transformation, count, lonLat, heights) > 0
           && std::none_of(heights, heights + count, [](double height) { return std::isnan(height); });
}

}
