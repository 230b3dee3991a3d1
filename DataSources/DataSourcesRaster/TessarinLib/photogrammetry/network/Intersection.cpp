/*
 * Computes a 3D point from the image rays that see it. A linear solution supplies the start,
 * least-squares steps on the pixel differences refine it, and the result is then tested for depth,
 * residuals and, for n rays, the widest angle between them. The two-ray and n-ray entry points
 * wrap their arguments in Rays and share one solver. The output point may have been changed even
 * when the answer is false, so callers must go by the return value.
 */
#include <algorithm>
#include <cmath>
#include "photogrammetry/network/FreeNetworkBuilder.h"
#include "photogrammetry/network/NormalEquations.h"
#include "photogrammetry/network/Projection.h"

inline namespace tessarin {

namespace {

struct Equations {  // of a point
    // The six values hold the symmetric 3 x 3 normal matrix without its repeated half.
    // Observations accumulate in both sums, so every solution needs a fresh object.
    double matrix[6]{}, right[3]{};
    void add(const double coefficients[3], double difference) { addNormalEquation(coefficients, 3, difference, matrix, right, 1.0); }
    Point3D solve() const {
        double pivots[3], multipliers[3], x[3];
        factorNormalMatrix(matrix, pivots, multipliers, 3, 3);
        solveNormalEquation(multipliers, pivots, right, x, 3, 3);
        return {x[0], x[1], x[2]};
    }
};

bool isNumber(const Point3D& p) { return !std::isnan(p.x) && !std::isnan(p.y) && !std::isnan(p.z); }

// The observations of two rays are already relative to the principal point; for n rays, it is taken from their cameras.
struct Rays {
    int n;
    const Obs* obs;
    const InteriorOrientation* cameras;
    const ExteriorOrientation* images;
    bool withPrincipalPoint;
    double principalX(int i) const { return withPrincipalPoint ? cameras[i].principalX : 0.0; }
    double principalY(int i) const { return withPrincipalPoint ? cameras[i].principalY : 0.0; }
};

// Multiplying the projection x = camera x / camera z by its denominator gives an equation linear
// in the point. With no rotation, translation (-2, 0, 0) and x = 0.1 it reads X - 0.1 Z = 2, which
// (3, 0, 10) satisfies. Lens distortion does not enter here.
Point3D intersectLinear(const Rays& rays) {
    Equations equations;
    for (int i = 0; i < rays.n; ++i) {
        const double f = rays.cameras[i].focalLength, x = (rays.obs[i].x - rays.principalX(i)) / f,
                     y = (rays.obs[i].y - rays.principalY(i)) / f;
        const double *const r = rays.images[i].rotation, *const t = rays.images[i].translation;
        const double u[3]{r[0] - x * r[6], r[1] - x * r[7], r[2] - x * r[8]}, v[3]{r[3] - y * r[6], r[4] - y * r[7], r[5] - y * r[8]};
        equations.add(u, x * t[2] - t[0]);
        equations.add(v, y * t[2] - t[1]);
    }
    return equations.solve();
}

// point is both start value and result. It moves step by step even when the answer is false, so a
// caller that falls back on the start value must keep a copy.
bool refine(const Rays& rays, Point3D& point) {
    constexpr double absurd = 100000;
    const auto usable = [](double value) { return std::abs(value) <= absurd; };  // false for NaN
    const auto finite = [](const double* a) { return std::isfinite(a[0]) && std::isfinite(a[1]) && std::isfinite(a[2]); };
    Point3D step{};
    for (int iteration = 0; iteration < 6; ++iteration) {
        Equations equations;
        for (int i = 0; i < rays.n; ++i) {
            const ProjectedPoint p = project(rays.cameras[i], rays.images[i], point);
            // Observed minus computed, the sign that lets the solved step be added to the point.
            const double du = rays.obs[i].x - (p.u + rays.principalX(i)), dv = rays.obs[i].y - (p.v + rays.principalY(i));
            if (!usable(du) || !usable(dv)) return false;
            if (!rays.withPrincipalPoint && (!finite(p.du) || !finite(p.dv))) return false;
            equations.add(p.du, du);
            equations.add(p.dv, dv);
        }
        step = equations.solve();
        if (!usable(step.x) || !usable(step.y) || !usable(step.z)) return false;
        point = {point.x + step.x, point.y + step.y, point.z + step.z};
        // Only the z step ends the loop early; x and y are judged after it. A step of (0.5, 0.2,
        // 0.0005) stops and is accepted, (1.5, 0.2, 0.0005) stops and is refused.
        if (std::abs(step.z) <= 0.001) break;
    }
    return std::abs(step.x) <= 1.0 && std::abs(step.y) <= 1.0 && std::abs(step.z) <= 1.0;
}

bool intersect(const Rays& rays, Point3D& point) {  // the refined point, or the linear one when refining fails
    const Point3D linearPoint = intersectLinear(rays);
    point = linearPoint;
    if (!isNumber(linearPoint)) return false;
    if (!refine(rays, point)) point = linearPoint;
    return isNumber(point);
}

struct RadialResidual { double u, v, depth; };  // computed minus observed, without decentering distortion

RadialResidual residualOf(const Rays& rays, int i, const Point3D& point) {
    const CameraPoint c = toCamera(rays.images[i], point);
    const double x = c.x / c.z, y = c.y / c.z, scale = rays.cameras[i].focalLength * radialFactor(rays.cameras[i], x * x + y * y);
    return {scale * x + rays.principalX(i) - rays.obs[i].x, scale * y + rays.principalY(i) - rays.obs[i].y, c.z};
}

}

bool FreeNetworkBuilder::intersectionRefinement(Obs obsA, InteriorOrientation cameraA, ExteriorOrientation imageA, Obs obsB,
                                                InteriorOrientation cameraB, ExteriorOrientation imageB, Point3D& point) {
    const Obs obs[2]{obsA, obsB};
    const InteriorOrientation cameras[2]{cameraA, cameraB};
    const ExteriorOrientation images[2]{imageA, imageB};
    return refine({2, obs, cameras, images, false}, point);
}

bool FreeNetworkBuilder::intersectionRefinement(int n, Obs* obs, InteriorOrientation* cameras, ExteriorOrientation* images,
                                                Point3D& point) {
    return refine({n, obs, cameras, images, true}, point);
}

bool FreeNetworkBuilder::computeIntersection(Obs obsA, InteriorOrientation cameraA, ExteriorOrientation imageA, Obs obsB,
                                             InteriorOrientation cameraB, ExteriorOrientation imageB, Point3D& point, double&) {
    const Obs obs[2]{obsA, obsB};
    const InteriorOrientation cameras[2]{cameraA, cameraB};
    const ExteriorOrientation images[2]{imageA, imageB};
    const Rays rays{2, obs, cameras, images, false};
    if (!intersect(rays, point)) return false;
    double squares = 0;
    for (int i = 0; i < 2; ++i) {
        const RadialResidual residual = residualOf(rays, i, point);
        if (config.minDepth > residual.depth) return false;
        const double f = cameras[i].focalLength;
        squares += (residual.u / f) * (residual.u / f) + (residual.v / f) * (residual.v / f);
    }
    constexpr double limit = 4.0;  // pixels
    // Root mean square over the two rays, measured in focal lengths and brought back to pixels
    // with their mean. With both focal lengths 1000 and residuals (3, 0) and (0, 4) it is
    // sqrt(0.000025 / 2) * 1000, about 3.5, and passes. NaN fails the comparison.
    return std::sqrt(squares * 0.5) * ((double(cameraA.focalLength) + double(cameraB.focalLength)) / 2) <= limit;
}

bool FreeNetworkBuilder::computeIntersection(int n, Obs* obs, InteriorOrientation* cameras, ExteriorOrientation* images, Point3D& point,
                                             Obs* residualsOut) {
    if (n < 1) return false;
    double spread = -1.0;
    for (int i = 0; i < n; ++i)
        for (int j = i + 1; j < n; ++j) {
            const double dx = obs[i].x - obs[j].x, dy = obs[i].y - obs[j].y;
            spread = std::max(spread, std::sqrt(dx * dx + dy * dy));
        }
    // The observations must lie at least 1/200 of the first focal length apart somewhere, 15
    // pixels for 3000. A single ray leaves spread at -1 and is refused too. Neither point nor
    // residualsOut has been written yet.
    if (spread < cameras[0].focalLength / 200) return false;
    const Rays rays{n, obs, cameras, images, true};
    // The answer can be ignored: a NaN point gives NaN residuals, and the negated comparisons
    // below refuse those.
    intersect(rays, point);

    bool accepted = true;
    for (int i = 0; i < n; ++i) {
        const RadialResidual residual = residualOf(rays, i, point);
        // Written for every ray, without stopping at the first refusal, so that residualsOut is
        // complete.
        residualsOut[i] = {float(residual.u), float(residual.v)};
        if (config.minDepth > residual.depth || !(std::abs(residual.u) <= config.maxResidual)
            || !(std::abs(residual.v) <= config.maxResidual))
            accepted = false;
    }
    return accepted && widestAngle(n, images, point) >= config.minIntersectionAngle;
}

double FreeNetworkBuilder::widestAngle(int n, const ExteriorOrientation* images, const Point3D& point) {
    thread_local std::vector<Point3D> rays;
    rays.clear();
    for (int i = 0; i < n; ++i) {
        const Point3D c = projectionCentre(images[i]);
        const Point3D ray{c.x - point.x, c.y - point.y, c.z - point.z};
        const double length = std::sqrt(ray.x * ray.x + ray.y * ray.y + ray.z * ray.z);
        rays.push_back({ray.x / length, ray.y / length, ray.z / length});
    }
    double smallest = 2;  // cosine
    for (int i = 0; i < n; ++i)
        for (int j = i + 1; j < n; ++j)
            smallest = std::min(smallest, rays[i].x * rays[j].x + rays[i].y * rays[j].y + rays[i].z * rays[j].z);
    // The smallest cosine belongs to the widest angle: 0.9 and 0.5 give acos(0.5), about 1.05
    // radians. With fewer than two rays the start value 2 survives and -1 is returned. The clamp
    // keeps a cosine rounded below -1 from turning into NaN.
    return smallest > 1 ? -1.0 : std::acos(std::max(smallest, -1.0));
}

}
