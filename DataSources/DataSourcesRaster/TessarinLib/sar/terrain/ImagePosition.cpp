/*
 * Converts ground points to image positions and back with the orbit and range records of the
 * product. In one direction, the time of closest approach gives the line and the slant range, and
 * the range gives the column; the two public searches share this path and differ only in the
 * function that computes the column. In the other direction, line and column give a time and a
 * slant range, and the look angle is bisected until the point at that range has the requested
 * height. Both need the side to which the antenna looks, because time and range alone fit a point
 * on either side of the flight path.
 */
#include "sar/terrain/ImagePosition.h"
#include <algorithm>
#include <numbers>
#include <stdexcept>
#include "sar/foundation/MathUtils.h"
#include "sar/foundation/SARUtil.h"
#include "sar/supportdata/rsd.h"
#include "sar/terrain/SARGeocoding.h"
#include "sar/terrain/Vectors.h"

inline namespace tessarin {

namespace {

// All formulas number columns from near range; the image may begin with far range.
double mirrored(const RSD& rsd, double column) { return rsd.IsNearRangeOnLeft() ? column : double(rsd.GetNumberOfSamples() - 1) - column; }

double columnOf(const RSD& rsd, const ImagePosition& position) {
    const double spacing = rsd.GetRangePixelSpacing(), first = rsd.GetTimeFirstLineMJD(), last = rsd.GetTimeLastLineMJD();
    if (!rsd.SlantRangeToGroundRangeCoeffsExist()) return (position.slantRange - rsd.GetSlantRangeToFirstPixel()) / spacing;
    // The first line may be the later one, and std::clamp needs its bounds in order.
    const auto [start, end] = std::minmax(first, last);
    // The result counts from near range, whichever way the image runs; the caller mirrors it.
    return SARGeocoding::ComputeExtendedRangeIndex(true, rsd.GetCoordinateConversionList(), first, last, spacing, position.slantRange,
                                                   rsd.GetSlantRangeToFirstPixel(), std::clamp(position.time, start, end),
                                                   size_t(rsd.GetNumberOfSamples()), 1e-8, spacing);
}

double slantRangeOf(const RSD& rsd, double column, double time) {
    const double range = mirrored(rsd, column) * rsd.GetRangePixelSpacing();
    const auto& records = rsd.GetCoordinateConversionList();
    // Unlike the other range functions here, this one takes a column as numbered in the image and
    // mirrors it itself.
    if (!rsd.SlantRangeToGroundRangeCoeffsExist()) return rsd.GetSlantRangeToFirstPixel() + range;
    return records.empty() || !records[0] ? NAN
                                          : SARGeocoding::CalculateSlantRange(records, records[0]->GetGroundRangeOrigin() + range, time);
}

// Outside the image, columns are extrapolated from its edge.
double columnAnywhere(const RSD& rsd, const ImagePosition& position) {
    if (const double column = columnOf(rsd, position); std::isfinite(column)) return column;
    const double last = double(rsd.GetNumberOfSamples() - 1);
    // `column` counts from near range here. Mirroring is its own inverse, so this call undoes the
    // one inside slantRangeOf.
    const auto rangeError = [&](double column) { return position.slantRange - slantRangeOf(rsd, mirrored(rsd, column), position.time); };
    const bool isNear = std::abs(rangeError(0)) < std::abs(rangeError(last));
    const double edge = isNear ? 0 : last, inner = isNear ? 1 : last - 1;
    // A straight line through the errors at the edge and its neighbour, followed to zero. With
    // slant ranges of 800000 and 800010 m at columns 0 and 1, a range of 799950 m has errors of
    // -50 and -60 and gives column -50 / 10 = -5.
    return edge + (inner - edge) * rangeError(edge) / (rangeError(edge) - rangeError(inner));
}

bool looksRight(const RSD& rsd, const VelVector& velocity) {
    const std::string& side = rsd.GetAntennaPointingDirection();
    // Without a stated side, the orbit tells: the scene is on the right if the satellite flies
    // north to the west of it or south to the east of it.
    return side.empty() ? rsd.IsOrbitOnWest() == (velocity.vz > 0) : side == SARSysCnst::ANTENNA_POINTING_RIGHT;
}

// A point on the other side of the flight path has the same time and range.
bool isOnSeenSide(const RSD& rsd, const PosVector& ground, double time) {
    PosVector satellite;
    VelVector velocity;
    if (!rsd.GetOrbitStateVectors()->RetrievePositionVelocity(time, satellite, velocity)) return false;
    // Velocity cross position points to the right of the flight. It is perpendicular to the
    // satellite's position, so the ground point needn't be made relative to the satellite.
    return looksRight(rsd, velocity) == (dot(cross({velocity.vx, velocity.vy, velocity.vz}, satellite), ground) > 0);
}

bool find(const RSD& rsd, double height, double latitude, double longitude, double (*computeColumn)(const RSD&, const ImagePosition&),
          ImagePosition& position) {
    position = {};
    PosVector ground;
    // The remainder brings longitudes into -180 to 180, for example 190 to -170. The negated
    // comparison also refuses a latitude of NaN.
    if (!(std::abs(latitude) <= 90) || !SARUtil::GeoToXYZWGS84(height, latitude, std::remainder(longitude, 360), &ground)) return false;
    ImagePosition result;
    // The order matters: findClosestApproach returns false without an orbit, and isOnSeenSide uses
    // the orbit unchecked.
    if (!findClosestApproach(rsd, ground, result) || !isOnSeenSide(rsd, ground, result.time)) return false;
    try {
        result.column = mirrored(rsd, computeColumn(rsd, result));
    } catch (const std::out_of_range&) {  // inconsistent records of the product
        return false;
    }
    if (!std::isfinite(result.column)) return false;
    // Copied only now, so that callers find NaN after a failure at any step.
    position = result;
    return true;
}

}

bool findClosestApproach(const RSD& rsd, const PosVector& ground, ImagePosition& position) {
    const auto* orbit = rsd.GetOrbitStateVectors();
    position = {};
    if (!orbit) return false;
    position.time = SARGeocoding::GetZeroDopplerTime(*orbit, ground, rsd.GetLineTimeIntervalMJD(), rsd.GetWaveLength());
    if (!(position.time >= 0)) return false;
    position.slantRange = SARGeocoding::CalculateSlantRange(*orbit, ground, position.satellite, position.time);
    int64_t line = 0;
    do {  // if bursts overlap, the first that shows the point
        const auto [first, start] = rsd.GetBurstStart(line);
        position.line = double(first) + (position.time - start) * rsd.GetLineTimeIntervalMJDInverse();
        line = first + rsd.GetLinesPerBurst();
    } while (position.line > double(line) - 0.5 && line > 0 && line < rsd.GetNumberOfLines());
    return position.slantRange > 1e-16 && std::isfinite(position.line);
}

bool findInImage(const RSD& rsd, double height, double latitude, double longitude, ImagePosition& position) {
    return find(rsd, height, latitude, longitude, columnOf, position);
}

bool findExtrapolated(const RSD& rsd, double height, double latitude, double longitude, ImagePosition& position) {
    return find(rsd, height, latitude, longitude, columnAnywhere, position);
}

bool findOnGround(const RSD& rsd, double line, double column, double height, double& latitude, double& longitude) {
    return findOnGround(rsd, saturated<int64_t>(line), line, column, height, latitude, longitude);
}

bool findOnGround(const RSD& rsd, int64_t burstLine, double line, double column, double height, double& latitude, double& longitude) {
    latitude = longitude = NAN;
    const auto* orbit = rsd.GetOrbitStateVectors();
    const auto [firstLine, firstTime] = rsd.GetBurstStart(burstLine);
    const double time = firstTime + (line - double(firstLine)) * rsd.GetLineTimeIntervalMJD();
    PosVector satellite;
    VelVector velocity;
    if (!orbit || !orbit->RetrievePositionVelocity(time, satellite, velocity)) return false;
    double slantRange = NAN;
    try {
        slantRange = slantRangeOf(rsd, column, time);
    } catch (const std::out_of_range&) {
    }
    PosVector flight(velocity.vx, velocity.vy, velocity.vz), side;
    // After an exception the slant range is still NaN and fails here.
    if (!(slantRange > 0) || std::isnan(height) || !MathUtils::NormalizeVector(&flight)) return false;
    // The direction to the Earth's centre without its part along the flight, so that the angles
    // below turn in the plane perpendicular to the flight.
    PosVector down = flight * MathUtils::InnerProduct(&satellite, &flight) - satellite;
    if (!MathUtils::NormalizeVector(&down) || !MathUtils::CrossProduct(&side, &down, &flight)) return false;
    if (!looksRight(rsd, velocity)) side *= -1;

    // The further the antenna looks up, the higher the point at this range.
    struct GeographicPoint { double latitude, longitude, height; };
    const auto pointAt = [&](double angle) {
        const PosVector point = satellite + (down * std::cos(angle) + side * std::sin(angle)) * slantRange;
        GeographicPoint result{};
        rq_cart_to_curv(6378137.0, 0.006694379990141381, point.x, point.y, point.z, &result.latitude, &result.longitude, &result.height);
        return result;
    };
    double low = 0, high = std::numbers::pi / 2;
    // The height must lie between those straight down and at the horizontal, or bisection has
    // nothing to enclose. A range of 500 km from an altitude of 700 km ends 200 km above the
    // ground even straight down, so it is refused for a height of 0.
    if (!(pointAt(low).height <= height) || !(pointAt(high).height >= height)) return false;
    // 50 halvings of a right angle leave about 1.4e-15 radians, or some nanometres at a range of
    // 1000 km.
    for (int step = 0; step < 50; ++step) {
        const double middle = (low + high) / 2;
        (pointAt(middle).height > height ? high : low) = middle;
    }
    const GeographicPoint ground = pointAt(low);
    latitude = ground.latitude * SARSysCnst::RAD_TO_DEG;
    longitude = ground.longitude * SARSysCnst::RAD_TO_DEG;
    return std::isfinite(latitude) && std::isfinite(longitude);
}

}
