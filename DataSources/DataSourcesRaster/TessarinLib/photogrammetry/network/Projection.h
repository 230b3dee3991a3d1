// Projects model points into images, with the partial derivatives that every refinement needs.
#pragma once
#include "photogrammetry/network/NetworkRecords.h"

inline namespace tessarin {

// A point in the camera's coordinate system; z is the depth.
struct CameraPoint { double x, y, z; };

// Rotates by the matrix, stored by rows, and then adds the translation. The translation is
// therefore not the camera's position, which projectionCentre derives.
inline CameraPoint toCamera(const ExteriorOrientation& image, const Point3D& p) {
    const double *const r = image.rotation, *const t = image.translation;
    return {r[0] * p.x + r[1] * p.y + r[2] * p.z + t[0], r[3] * p.x + r[4] * p.y + r[5] * p.z + t[1],
            r[6] * p.x + r[7] * p.y + r[8] * p.z + t[2]};
}

// Solves rotation * centre + translation = 0 with the transposed matrix, which is the inverse only
// as long as the rotation is orthonormal.
inline Point3D projectionCentre(const ExteriorOrientation& image) {
    const double *const r = image.rotation, *const t = image.translation;
    return {-(r[0] * t[0] + r[3] * t[1] + r[6] * t[2]), -(r[1] * t[0] + r[4] * t[1] + r[7] * t[2]),
            -(r[2] * t[0] + r[5] * t[1] + r[8] * t[2])};
}

inline void setCentre(ExteriorOrientation& image, const Point3D& c) {  // keeps the rotation
    const double* const r = image.rotation;
    for (int i = 0; i < 3; ++i) image.translation[i] = -(r[3 * i] * c.x + r[3 * i + 1] * c.y + r[3 * i + 2] * c.z);
}

// Takes the squared distance from the axis, in units of the focal length.
inline double radialFactor(const InteriorOrientation& camera, double r2) {
    return 1 + camera.k1 * r2 + camera.k2 * r2 * r2 + camera.k3 * r2 * r2 * r2;
}

struct ProjectedPoint {  // relative to the principal point
    double u, v;
    double du[3], dv[3];  // derivatives by the point's model coordinates
};

inline ProjectedPoint project(const InteriorOrientation& camera, const ExteriorOrientation& image, const Point3D& point) {
    // The depth must not be 0, as everything below divides by it. A point behind the camera is
    // projected all the same.
    const CameraPoint c = toCamera(image, point);
    const double x = c.x / c.z, y = c.y / c.z, s = x * x + y * y, f = camera.focalLength, radial = radialFactor(camera, s);
    const double xd = x * radial + 2 * camera.p1 * x * y + camera.p2 * (s + 2 * x * x),
                 yd = y * radial + camera.p1 * (s + 2 * y * y) + 2 * camera.p2 * x * y;
    // Multiplied by x or y, this is the derivative of the radial factor by that coordinate.
    const double slope = 2 * camera.k1 + 4 * camera.k2 * s + 6 * camera.k3 * s * s;
    // The distortion's derivative matrix is symmetric, so xy serves both mixed terms.
    const double xx = radial + slope * x * x + 2 * camera.p1 * y + 6 * camera.p2 * x,
                 xy = slope * x * y + 2 * camera.p1 * x + 2 * camera.p2 * y;
    const double yy = radial + slope * y * y + 6 * camera.p1 * y + 2 * camera.p2 * x;
    ProjectedPoint result{f * xd, f * yd, {}, {}};
    for (int j = 0; j < 3; ++j) {
        // The quotient rule for c.x / c.z and c.y / c.z, whose derivatives by model coordinate j
        // are elements of the rotation.
        const double dx = (image.rotation[j] - x * image.rotation[6 + j]) / c.z,
                     dy = (image.rotation[3 + j] - y * image.rotation[6 + j]) / c.z;
        result.du[j] = f * (xx * dx + xy * dy);
        result.dv[j] = f * (xy * dx + yy * dy);
    }
    return result;
}

}
