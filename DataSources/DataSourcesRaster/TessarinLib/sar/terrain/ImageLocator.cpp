/*
 * Turns ground points into lines and columns by Newton's method: first for the time at which the
 * satellite was closest, then, in ground-range images, for the ground range whose slant range
 * fits. The constructor samples the orbit once a second and fits cubics to it, so that a search
 * evaluates polynomials instead of querying the orbit. Each search starts from the time and ground
 * range that the last success left in the caller's position, hence near points in sequence need
 * few steps. The locator doesn't change after construction; all that changes is in the position.
 */
#include "sar/terrain/ImageLocator.h"
#include <algorithm>
#include <stdexcept>
#include "sar/supportdata/rsd.h"
#include "sar/terrain/Vectors.h"

inline namespace tessarin {

namespace {

constexpr double secondsPerDay = 86400;

template<typename Vector> Vector at(const Vector (&c)[4], double x) { return ((c[3] * x + c[2]) * x + c[1]) * x + c[0]; }
PosVector slopeAt(const PosVector (&c)[4], double x) { return (c[3] * (3 * x) + c[2] * 2) * x + c[1]; }

// The cubic through values at -1, 0, 1 and 2.
void fitCubic(const PosVector& before, const PosVector& first, const PosVector& second, const PosVector& after, PosVector (&c)[4]) {
    c[0] = first;
    // The sum of the values at -1 and 1 contains no odd terms and so gives c[2]. The values -1, 0,
    // 1 and 8 give c[2] = 0, c[3] = 9 / 6 - 1 / 2 = 1 and c[1] = 0, which is the cube of x.
    c[2] = (before + second) / 2 - first;
    c[3] = (after - before) / 6 - (second - first) / 2;
    c[1] = second - first - c[2] - c[3];
}

}

ImageLocator::ImageLocator(const RSD& rsd, double margin, int64_t line) : margin(margin) {
    const auto* orbit = rsd.GetOrbitStateVectors();
    if (!orbit) throw std::runtime_error("Cannot fetch OrbitStateVectors object");
    const double firstTime = rsd.GetTimeFirstLineMJD(), duration = (rsd.GetTimeLastLineMJD() - firstTime) * secondsPerDay;
    if (!std::isfinite(duration)) throw std::runtime_error("The image has no acquisition times.");
    const auto [burstLine, burstTime] = rsd.GetBurstStart(line);
    firstLine = double(burstLine);
    firstSeconds = (burstTime - firstTime) * secondsPerDay;
    linesPerSecond = rsd.GetLineTimeIntervalMJDInverse() / secondsPerDay;
    nearRange = rsd.GetSlantRangeToFirstPixel();
    spacing = rsd.GetRangePixelSpacing();
    samples = double(rsd.GetNumberOfSamples());
    nearRangeOnLeft = rsd.IsNearRangeOnLeft();

    const double extraSeconds = 3 + std::abs(duration) / 10;
    // The duration is negative if lines run backwards in time, so the earlier end is taken. An
    // image of 20 seconds has 3 + 2 = 5 extra seconds and starts at -5.
    start = std::min(duration, 0.0) - extraSeconds;
    std::vector<PosVector> positions, velocities;
    // A cubic needs one sample before its second and one after it, hence the wider limits. For 20
    // seconds, the samples at -6 to 27 are 34 positions and make 31 tracks.
    for (double second = start - 1; second <= std::max(duration, 0.0) + extraSeconds + 2; ++second) {
        VelVector velocity;
        if (!orbit->RetrievePositionVelocity(firstTime + second / secondsPerDay, positions.emplace_back(), velocity))
            throw std::runtime_error("The orbit data do not cover the acquisition time of the image.");
        velocities.emplace_back(velocity.vx, velocity.vy, velocity.vz);
    }
    tracks.resize(positions.size() - 3);
    for (size_t i = 0; i < tracks.size(); ++i) {
        fitCubic(positions[i], positions[i + 1], positions[i + 2], positions[i + 3], tracks[i].position);
        fitCubic(velocities[i], velocities[i + 1], velocities[i + 2], velocities[i + 3], tracks[i].velocity);
    }

    if (!rsd.SlantRangeToGroundRangeCoeffsExist()) return;
    size_t maxCoefficients = 1;
    for (const auto* record : rsd.GetCoordinateConversionList())
        if (record && !record->GetGR2SRCoefficients().empty()) {
            ranges.push_back({(record->GetAzimuthTimeMJD() - firstTime) * secondsPerDay, record->GetGroundRangeOrigin(),
                              record->GetGR2SRCoefficients()});
            maxCoefficients = std::max(maxCoefficients, record->GetGR2SRCoefficients().size());
        }
    // An empty list must not remain, because findColumn would take it for an image with equal
    // steps of slant range.
    if (ranges.empty()) throw std::runtime_error("The image has no coefficients for converting ground range to slant range.");
    // findColumn blends the coefficients of two records index by index, so all need the same
    // number; zeros don't change a polynomial.
    for (auto& record : ranges) record.coefficients.resize(maxCoefficients, 0);
}

const ImageLocator::Track& ImageLocator::trackAt(double seconds, double& fraction) const {
    const double offset = seconds - start;
    // Before the first and after the last track the index stays at the end, and the fraction
    // leaves 0 to 1: the nearest cubic is extrapolated.
    const auto index = size_t(std::clamp(offset, 0.0, double(tracks.size() - 1)));
    fraction = offset - double(index);
    return tracks[index];
}

bool ImageLocator::find(const PosVector& ground, Position& position) const {
    return findClosestApproach(ground, position) && findColumn(length(ground - position.satellite), position);
}

bool ImageLocator::findClosestApproach(const PosVector& ground, Position& position) const {
    constexpr int maxSteps = 30;
    double seconds = std::isfinite(position.seconds) ? position.seconds : 0;
    // A failed search leaves NaN here but keeps the old time, so that the next point still has a
    // good start.
    position.line = position.column = NAN;
    for (int step = 0; step < maxSteps; ++step) {
        double fraction = 0;
        const Track& track = trackAt(seconds, fraction);
        position.satellite = at(track.position, fraction);
        const PosVector velocity = at(track.velocity, fraction), lineOfSight = ground - position.satellite;
        // Newton's step for the time at which the line of sight is perpendicular to the velocity.
        // The denominator is the negative derivative of the dot product: the satellite's own
        // motion and its acceleration.
        const double change = dot(lineOfSight, velocity) / (dot(velocity, velocity) - dot(lineOfSight, slopeAt(track.velocity, fraction)));
        // The orbit is not known this far out.
        if (!(std::abs(fraction) < 1e3)) return false;
        seconds += change;
        // At about 7.5 km/s, 1e-7 seconds are less than a millimetre of flight, so the satellite
        // position from before this last change is good enough.
        if (std::abs(change) > 1e-7) continue;
        position.seconds = seconds;
        position.line = firstLine + (seconds - firstSeconds) * linesPerSecond;
        return true;
    }
    return false;
}

bool ImageLocator::findColumn(double slantRange, Position& position) const {
    double column = (slantRange - nearRange) / spacing;
    if (!ranges.empty()) {
        // The last record is left out of the search and serves as the result if none is later.
        // With records at 0, 10 and 20 seconds, a time of 12 gives the pair 10 and 20 with a
        // weight of 0.2; a time of 25 gives the same pair with the weight clamped to 1.
        const auto after = std::find_if(ranges.begin() + 1, ranges.end() - (ranges.size() > 1), [&](const Ranges& record) {
            return record.seconds > position.seconds;
        });
        const Ranges& first = *(after - 1);
        const Ranges& second = after == ranges.end() ? first : *after;
        const double span = second.seconds - first.seconds;
        const double weight = span > 0 ? std::clamp((position.seconds - first.seconds) / span, 0.0, 1.0) : 0;
        const double origin = std::lerp(first.origin, second.origin, weight);
        const double low = origin - margin * spacing, high = origin + (samples + margin) * spacing;
        double range = std::isfinite(position.groundRange) ? position.groundRange : (low + high) / 2, error = NAN;
        for (int step = 0; step < 30; ++step) {
            double value = 0, slope = 0;
            for (size_t i = first.coefficients.size(); i-- > 0;) {
                // Horner's scheme for the derivative uses the value from before this round's
                // update, so the two lines must stay in this order.
                slope = slope * range + value;
                value = value * range + first.coefficients[i] + weight * (second.coefficients[i] - first.coefficients[i]);
            }
            error = value - slantRange;
            if (std::abs(error) <= 1e-4) break;
            const double next = std::clamp(range - error / slope, low, high);
            // If the step is clamped to the bound where the range already is, no more progress is
            // possible; the error is then still too large and the point is refused below.
            if (!std::isfinite(next) || next == range) break;
            range = next;
        }
        if (!(std::abs(error) <= 1e-4)) return false;
        // Stored only after success, so that a point beside the image doesn't spoil the start of
        // the next search.
        position.groundRange = range;
        column = (range - origin) / spacing;
    }
    // Written as a negation so that NaN is refused too.
    if (!(column >= -margin && column <= samples + margin)) return false;
    position.column = nearRangeOnLeft ? column : samples - 1 - column;
    return true;
}

// Needs a position that a search has filled. Turning the line of sight about the velocity keeps
// both the range and the time; starting from the direction to `ground` keeps the point on the same
// side of the flight path.
bool ImageLocator::moveToHeight(const PosVector& ground, const Position& position, double height, PosVector& point) const {
    double fraction = 0;
    const Track& track = trackAt(position.seconds, fraction);
    const PosVector velocity = at(track.velocity, fraction), lineOfSight = ground - position.satellite;
    const double range = length(lineOfSight), a = 6378137.0 + height, b = 6356752.314245179 + height;
    PosVector forward = lineOfSight / range, upward = cross(forward, velocity);
    upward /= length(upward);
    // Rotated about the flight path until it meets the ellipsoid.
    for (int step = 0; step < 20; ++step) {
        point = position.satellite + forward * range;
        const PosVector normal(point.x / (a * a), point.y / (a * a), point.z / (b * b));
        // On the ellipsoid, the product of point and normal is 1. A turn by a small angle changes
        // it by twice the angle times the denominator here, hence the half. The sign of `upward`
        // cancels out.
        const double angle = (1 - dot(point, normal)) / 2 / (dot(upward, normal) * range);
        if (!(std::abs(angle) < 1)) return false;
        forward = forward * std::cos(angle) + upward * std::sin(angle);
        upward = cross(forward, velocity);
        upward /= length(upward);
        // The point was computed before this last turn, so it is off by less than a millimetre.
        if (std::abs(angle) * range < 1e-3) return true;
    }
    return false;
}

}
