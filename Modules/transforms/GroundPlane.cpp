/*
 * Turns longitudes and latitudes into metres on a plane that touches the ellipsoid, and back. The
 * constructor reads the ellipsoid and the angular unit and sets up a local frame at the given
 * point, which both conversions then share. With a reference that is not geographic, both return
 * their input unchanged.
 */
#include "Modules/transforms/GroundPlane.h"

inline namespace tessarin {

GroundPlane::GroundPlane(ISpatialReference* reference, const WKSPoint& point) {
    const auto system = query<IGeographicCoordinateSystem>(reference);
    if (!system) return;
    ComPtr<IDatum> datum;
    ComPtr<IUnknown> spheroid;
    ComPtr<IUnit> unit;
    double flattening = 0;
    if (system->get_Datum(&datum) != S_OK || datum->get_Spheroid(&spheroid) != S_OK || system->get_CoordinateUnit(&unit) != S_OK) return;
    query<ISpheroid>(spheroid)->get_SemiMajorAxis(&semiMajorAxis);
    query<ISpheroid>(spheroid)->get_Flattening(&flattening);
    query<IAngularUnit>(unit)->get_RadiansPerUnit(&radiansPerUnit);
    squaredEccentricity = flattening * (2 - flattening);
    isGeographic = true;

    originLongitude = point.x;
    const double longitude = point.x * radiansPerUnit, latitude = point.y * radiansPerUnit;
    const Vector3 up{std::cos(latitude) * std::cos(longitude), std::cos(latitude) * std::sin(longitude), std::sin(latitude)};
    const Vector3 east{-std::sin(longitude), std::cos(longitude), 0};
    // These rows take an earth-centred difference to east, north and up; the transpose takes it
    // back. At longitude and latitude 0, up is (1, 0, 0) and east (0, 1, 0), so their cross
    // product is (0, 0, 1), north.
    axes = {east, cross(up, east), up};
    rq_curv_to_cart(semiMajorAxis, squaredEccentricity, latitude, longitude, 0, &origin[0], &origin[1], &origin[2]);
}

WKSPoint GroundPlane::fromGround(const WKSPoint& ground) const {
    if (!isGeographic) return ground;
    Vector3 position;
    rq_curv_to_cart(semiMajorAxis, squaredEccentricity, ground.y * radiansPerUnit, ground.x * radiansPerUnit, 0, &position[0], &position[1],
                    &position[2]);
    const Vector3 local = axes * (position - origin);
    return {local[0], local[1]};
}

WKSPoint GroundPlane::toGround(const WKSPoint& plane) const {
    if (!isGeographic) return plane;
    double latitude = NAN, longitude = NAN, height = 0, depth = 0;
    for (int round = 0; round < 10; ++round) {  // down to where the curved ground lies below the plane
        const Vector3 position = origin + transposed(axes) * Vector3{plane.x, plane.y, depth};
        rq_cart_to_curv(semiMajorAxis, squaredEccentricity, position[0], position[1], position[2], &latitude, &longitude, &height);
        // Written as a negation so that a NaN height also ends the loop.
        if (!(std::abs(height) > 1e-6)) break;
        depth -= height;
    }
    // Keeps longitudes within half a turn of the origin, without a jump at 180 degrees: origin 179
    // and result -179 give 179 + remainder(-358, 360) = 181.
    const double fullTurn = 2 * M_PI / radiansPerUnit;
    return {originLongitude + std::remainder(longitude / radiansPerUnit - originLongitude, fullTurn), latitude / radiansPerUnit};
}

}
