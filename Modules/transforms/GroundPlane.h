#pragma once
#include "Modules/transforms/Matrix3.h"
#include "platform.h"

inline namespace tessarin {

// A plane in which a camera's rays are straight: the ground coordinates themselves or, with a geographic reference, the tangent plane at
// the point below the camera, in metres east and north of it. Heights are unchanged.
class GroundPlane {
public:
    GroundPlane() = default;
    GroundPlane(ISpatialReference* reference, const WKSPoint& point);
    WKSPoint fromGround(const WKSPoint& ground) const;
    WKSPoint toGround(const WKSPoint& plane) const;

private:
    bool isGeographic = false;
    double radiansPerUnit = 0, semiMajorAxis = 0, squaredEccentricity = 0;
    Vector3 origin{};
    Matrix3 axes{};  // east, north, up
    double originLongitude = 0;
};

}
