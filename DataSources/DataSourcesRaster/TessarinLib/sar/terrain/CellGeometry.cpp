#include "sar/terrain/CellGeometry.h"
#include <algorithm>
#include <numbers>
#include "sar/terrain/FlatteningStages.h"
#include "sar/terrain/Vectors.h"

inline namespace tessarin {

namespace TerrainFlattening {

CellGeometry geometryOf(const Corners& ground, const Corners& ellipsoid, const PosVector& satellite) {
    constexpr double degrees = 180 / std::numbers::pi;
    constexpr double level = 1e-3;  // degrees: rounding and the curvature of the earth are not slopes
    const auto arc = [](double cosine) { return std::acos(std::clamp(cosine, -1.0, 1.0)); };
    CellGeometry view{};

    const PosVector centre = ground.centre(), way = satellite - centre;
    view.slantRange = length(way);
    const PosVector look = way / view.slantRange;
    view.depressionAngle = std::asin(std::clamp(dot(satellite, look) / length(satellite), -1.0, 1.0)) * degrees;

    const PosVector first = cross(ground.southEast - ground.southWest, ground.northWest - ground.southWest);
    const PosVector second = cross(ground.northEast - ground.northWest, ground.northEast - ground.southEast);
    const double size = length(first), towards = dot(first, look);
    view.surfaceArea = (size + length(second)) / 2;
    view.illuminatedArea = (std::max(towards, 0.0) + std::max(dot(second, look), 0.0)) / 2;
    const double local = arc(towards / size);

    const PosVector below = ellipsoid.centre(), flatWay = satellite - below;
    constexpr double a2 = 6378137.0 * 6378137.0, b2 = 6356752.314245179 * 6356752.314245179;
    const PosVector normal(below.x / a2, below.y / a2, below.z / b2);
    view.ellipsoidSlantRange = length(flatWay);
    const double reference = arc(dot(normal, flatWay) / (length(normal) * view.ellipsoidSlantRange));

    view.localIncidenceAngle = local * degrees;
    view.referenceIncidenceAngle = reference * degrees;
    view.terrainSlope = (reference - local) * degrees;
    if (std::abs(view.terrainSlope) < level) view.terrainSlope = 0;
    view.foreshortening = std::clamp(1 - std::sin(local) / std::sin(reference), 0.0, 1.0);

    view.flags = ComputedNode;
    if (towards < 0) {
        view.flags |= ShadowNode;
    } else if (dot(cross(first, look), cross(centre, look)) < 0) {
        view.flags |= LayoverNode;
        view.localIncidenceAngle *= -1;
    } else if (view.terrainSlope > 0) {
        view.flags |= FacingNode;
    }
    return view;
}

}

}
