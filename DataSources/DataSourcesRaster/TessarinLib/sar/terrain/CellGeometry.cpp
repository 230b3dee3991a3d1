/*
 * Derives the areas, ranges, angles and distortion flags of one terrain cell from its corners on
 * the ground, the same corners on the ellipsoid and the satellite's position. The cell is split
 * into two triangles: both count towards the areas, but the local angle and the flags rest on the
 * south-western one. The difference between the ellipsoidal and the local incidence angle then
 * gives slope and foreshortening.
 */
#include "sar/terrain/CellGeometry.h"
#include <algorithm>
#include <numbers>
#include "sar/terrain/FlatteningStages.h"
#include "sar/terrain/Vectors.h"

inline namespace tessarin {

namespace TerrainFlattening {

CellGeometry geometryOf(const Corners& ground, const Corners& ellipsoid, const PosVector& satellite) {
    constexpr double degrees = 180 / std::numbers::pi;
    constexpr double minSlope = 1e-3;  // degrees; smaller slopes result from rounding and the curvature of the earth
    const auto arc = [](double cosine) { return std::acos(std::clamp(cosine, -1.0, 1.0)); };
    CellGeometry view{};

    const PosVector centre = ground.centre(), lineOfSight = satellite - centre;
    view.slantRange = length(lineOfSight);
    const PosVector look = lineOfSight / view.slantRange;
    view.depressionAngle = std::asin(std::clamp(dot(satellite, look) / length(satellite), -1.0, 1.0)) * degrees;

    // East times north points up, so a projection on `look` is positive for ground facing the
    // satellite. The length of a cross product is twice the triangle's area, hence the halving
    // below.
    const PosVector firstNormal = cross(ground.southEast - ground.southWest, ground.northWest - ground.southWest);
    const PosVector secondNormal = cross(ground.northEast - ground.northWest, ground.northEast - ground.southEast);
    const double firstArea = length(firstNormal), projectedArea = dot(firstNormal, look);
    view.surfaceArea = (firstArea + length(secondNormal)) / 2;
    view.illuminatedArea = (std::max(projectedArea, 0.0) + std::max(dot(secondNormal, look), 0.0)) / 2;
    const double localAngle = arc(projectedArea / firstArea);

    const PosVector ellipsoidCentre = ellipsoid.centre(), ellipsoidLineOfSight = satellite - ellipsoidCentre;
    constexpr double a2 = 6378137.0 * 6378137.0, b2 = 6356752.314245179 * 6356752.314245179;
    // The gradient of the ellipsoid's equation, which is perpendicular to its surface, unlike the
    // direction from the earth's centre.
    const PosVector normal(ellipsoidCentre.x / a2, ellipsoidCentre.y / a2, ellipsoidCentre.z / b2);
    view.ellipsoidSlantRange = length(ellipsoidLineOfSight);
    const double referenceAngle = arc(dot(normal, ellipsoidLineOfSight) / (length(normal) * view.ellipsoidSlantRange));

    view.localIncidenceAngle = localAngle * degrees;
    view.referenceIncidenceAngle = referenceAngle * degrees;
    view.terrainSlope = (referenceAngle - localAngle) * degrees;
    if (std::abs(view.terrainSlope) < minSlope) view.terrainSlope = 0;
    // With a local angle of 20 and a reference of 40 degrees: 1 - 0.342 / 0.643 = 0.47. Slopes
    // facing away would be negative and become 0.
    view.foreshortening = std::clamp(1 - std::sin(localAngle) / std::sin(referenceAngle), 0.0, 1.0);

    view.flags = ComputedNode;
    // Shadow takes precedence. Layover means that the normal has tipped past the line of sight, to
    // the side opposite the vertical.
    if (projectedArea < 0) {
        view.flags |= ShadowNode;
    } else if (dot(cross(firstNormal, look), cross(centre, look)) < 0) {
        view.flags |= LayoverNode;
        view.localIncidenceAngle *= -1;
    } else if (view.terrainSlope > 0) {
        view.flags |= FacingNode;
    }
    return view;
}

}

}
