/*
 * Relates points on the ground to the time and the range at which a radar on a known orbit sees
 * them. A caller first finds the time at which the Doppler frequency of a point is zero, then the
 * slant range at that time, then the column in the image; for images in ground range, the last
 * step inverts a polynomial that is interpolated between two records. Further functions compute
 * incidence angles from heights and find the side of the near range. Nothing is kept between
 * calls. Numeric results are NaN when the input can't be used.
 */
#include "sar/terrain/SARGeocoding.h"
#include <algorithm>
#include <cmath>
#include <numbers>
#include <stdexcept>
#include "sar/foundation/MathUtils.h"
#include "sar/foundation/SARUtil.h"
#include "sar/terrain/TiePointGrid.h"

inline namespace tessarin {

namespace {

// Below this, a length, a time span or a frequency counts as zero, mostly to avoid a division by
// it.
constexpr double tiny = 1e-16;
constexpr size_t maxIterations = 300;
constexpr size_t fewestVectors = 8;

// NaN if the orbit has no position for this time, which the solvers take as a reason to stop.
double frequencyAt(const OrbitStateVectors& orbit, const PosVector& point, double time, double waveLength) {
    PosVector satellite;
    VelVector velocity;
    return orbit.RetrievePositionVelocity(time, satellite, velocity)
               ? SARGeocoding::GetDopplerFrequency(point, satellite, velocity, waveLength)
               : NAN;
}

// The step may be negative here, because just its size is tested. Solvers that need a positive
// step check that themselves.
bool canSolve(const OrbitStateVectors& orbit, const PosVector& point, double step, double waveLength) {
    return orbit.GetNumberOfOrbitStateVectors() >= fewestVectors && point.IsValid() && std::abs(step) > tiny && waveLength > tiny;
}

// The records around a time, and its relative position between them.
struct RecordPair {
    // Both pointers stay null if the time is before the first record or a record on the way is
    // unusable. A weight that is not NaN implies that both are set.
    const CoordinateConversion* before = nullptr;
    const CoordinateConversion* after = nullptr;
    double weight = NAN;

    // Needs records sorted by time, and at least two of them; callers handle a single record
    // before they come here. With records at 10, 20 and 30, a time of 25 gives the last two and a
    // weight of 0.5.
    RecordPair(const std::vector<CoordinateConversion*>& records, double time) {
        size_t index = records.size();
        for (size_t i = 0; i < records.size(); ++i) {
            if (!records[i] || !(records[i]->GetAzimuthTimeMJD() >= 0)) return;
            if (records[i]->GetAzimuthTimeMJD() > time) break;
            index = i;
        }
        if (index == records.size()) return;
        // A time at or after the last record still needs a pair, so the last two are used and the
        // weight reaches 1 or more: 35 gives 1.5 in the example above.
        index = std::min(index, records.size() - 2);
        before = records[index];
        after = records[index + 1];
        if (!after) return;
        const auto start = before->GetAzimuthTimeMJD(), span = after->GetAzimuthTimeMJD() - start;
        if (span > tiny) weight = (time - start) / span;
    }
    // Interpolates the two polynomials term by term. Call it when the weight is valid. Further
    // terms of the later record are ignored.
    std::vector<double> coefficients() const {  // throws std::out_of_range when the later record has fewer
        auto result = before->GetGR2SRCoefficients();
        for (size_t i = 0; i < result.size(); ++i)
            result[i] = MathUtils::LinearInterpolation(weight, result[i], after->GetGR2SRCoefficients().at(i));
        return result;
    }
};

}

double SARGeocoding::GetDopplerFrequency(const OrbitStateVector& state, const PosVector& point, double waveLength) {
    return state.IsValid() ? GetDopplerFrequency(point, state.GetPosition(), state.GetVelocity(), waveLength) : NAN;
}

// The line of sight runs from the satellite to the point, so the frequency is positive while the
// satellite approaches and zero when the point is exactly abeam. At a distance of 800000, an
// approach of 100 and a wavelength of 0.05 it is 2 * 800000 * 100 / (800000 * 0.05) = 4000. NaN if
// satellite and point coincide.
double SARGeocoding::GetDopplerFrequency(const PosVector& point, const PosVector& satellite, const VelVector& velocity, double waveLength) {
    const auto lineOfSight = point - satellite;
    const auto scale = std::sqrt(MathUtils::InnerProduct(&lineOfSight, &lineOfSight)) * waveLength;
    return scale > tiny ? 2 * (lineOfSight.x * velocity.vx + lineOfSight.y * velocity.vy + lineOfSight.z * velocity.vz) / scale : NAN;
}

// Walks along the orbit to the first two neighbouring vectors between which the frequency changes
// its sign, and lets the secant method find the time between them. NaN if the point is never abeam
// within the orbit.
double SARGeocoding::GetZeroDopplerTime(const OrbitStateVectors& orbit, const PosVector& point, double step, double waveLength,
                                        size_t* iterations) {
    if (iterations) *iterations = 0;
    if (!canSolve(orbit, point, step, waveLength)) return NAN;
    Bracket bracket{NAN, NAN, NAN, NAN};
    for (size_t i = 0; i < orbit.GetNumberOfOrbitStateVectors(); ++i) {
        const auto state = orbit.GetOrbitStateVector(i);
        // The end of the last interval becomes the start of the next. In the first round the start
        // is still NaN, so the test for a change of sign fails and the loop moves on.
        bracket = {bracket.frequencyB, bracket.timeB, GetDopplerFrequency(*state, point, waveLength), state->GetTimeMJD()};
        if (std::isnan(bracket.frequencyB)) return NAN;
        if (bracket.frequencyA * bracket.frequencyB <= 0)
            return GetZeroDopplerTimeSecantAdap(orbit, point, bracket, step, waveLength, iterations);
    }
    return NAN;
}

// Draws a line through both ends of the bracket, evaluates the frequency where that line crosses
// zero, and replaces the end with the same sign. The crossing therefore stays enclosed.
double SARGeocoding::GetZeroDopplerTimeSecantAdap(const OrbitStateVectors& orbit, const PosVector& point, const Bracket& bracket,
                                                  double step, double waveLength, size_t* iterations) {
    auto [fA, start, fB, end] = bracket;
    // An end that is already zero is the answer. It has to be caught here, since the loop relies
    // on ends of opposite sign.
    if (std::abs(fA) <= tiny) return start;
    if (std::abs(fB) <= tiny) return end;
    // Times are relative to the start of the bracket: full dates would leave no digits for the last steps.
    double a = 0, b = end - start;
    // With 30 at time 0 and -10 at time 10, this gives (10 * 30 + 10 * 0) / 40 = 7.5. Equal
    // frequencies give no finite result, which the callers of this lambda check.
    const auto crossing = [&] { return (b * fA - fB * a) / (fA - fB); };
    for (size_t i = 0; i < maxIterations; ++i) {
        if (iterations) *iterations = i;
        const auto x = crossing(), f = frequencyAt(orbit, point, start + x, waveLength);
        if (!std::isfinite(x) || !std::isfinite(f)) return NAN;
        // The crossing lies inside the bracket, so once the bracket is shorter than the step, its
        // error is smaller than the step too.
        if (std::abs(step) > std::abs(a - b) && fA * fB < 0) return start + x;
        (f * fA > 0 ? a : b) = x;
        (f * fA > 0 ? fA : fB) = f;
        if (std::abs(f) < 0.001) {
            // The newest point has just become an end of the bracket, so one more crossing refines
            // the time without another look at the orbit.
            const auto last = crossing();
            return std::isfinite(last) ? start + last : NAN;
        }
    }
    return NAN;
}

// Searches the whole orbit at once, starting in its middle. Each round estimates the slope from a
// second frequency one step later and moves to where that slope would reach zero.
double SARGeocoding::GetEarthPointZeroDopplerTimeSecant(const OrbitStateVectors& orbit, const PosVector& point, double step,
                                                        double waveLength) {
    if (!canSolve(orbit, point, step, waveLength) || step < 0) return NAN;
    const auto first = orbit.GetOrbitStateVector(0), last = orbit.GetOrbitStateVector(orbit.GetNumberOfOrbitStateVectors() - 1);
    const auto fA = GetDopplerFrequency(*first, point, waveLength), fB = GetDopplerFrequency(*last, point, waveLength);
    if (fA == 0) return first->GetTimeMJD();
    if (fB == 0) return last->GetTimeMJD();
    // Written as a negation so that NaN at either end is refused along with equal signs.
    if (!(fA * fB < 0)) return NAN;
    auto time = (first->GetTimeMJD() + last->GetTimeMJD()) / 2, f = frequencyAt(orbit, point, time, waveLength);
    for (size_t i = 0; i <= maxIterations && std::abs(f) > 0.001; ++i) {
        const auto slope = (frequencyAt(orbit, point, time + step, waveLength) - f) / step;
        // A flat slope would send the next time to infinity, and NaN means that the orbit gave no
        // frequency at one of the two times.
        if (std::isnan(slope) || slope == 0) return NAN;
        time = std::clamp(time - f / slope, 0.0, last->GetTimeMJD());
        f = frequencyAt(orbit, point, time, waveLength);
    }
    // NaN ends the loop above as well, because it is not greater than the limit, so it has to be
    // told apart from success here.
    return std::isnan(f) ? NAN : time;
}

// Works on one position and velocity per image line, not on the orbit. It halves the range of
// lines until the zero lies between two neighbours, then interpolates between them.
double SARGeocoding::GetEarthPointZeroDopplerTimeBinary(const PosVector& point, const std::vector<PosVector*>& positions,
                                                        const std::vector<VelVector*>& velocities, double firstLineTime,
                                                        double lineTimeInterval, double waveLength) {
    const auto lines = positions.size();
    if (lines < 2 || velocities.size() != lines || !(firstLineTime > 0) || !(lineTimeInterval > 0) || !(waveLength > 0)) return NAN;
    const auto frequency = [&](size_t line) {
        return positions[line] && velocities[line] ? GetDopplerFrequency(point, *positions[line], *velocities[line], waveLength) : NAN;
    };
    const auto timeOf = [&](double line) { return firstLineTime + line * lineTimeInterval; };
    size_t low = 0, high = lines - 1;
    auto fLow = frequency(low), fHigh = frequency(high);
    if (std::isnan(fLow) || std::isnan(fHigh) || fLow * fHigh > 0) return NAN;
    // Less than 1 at the first or last line is close enough to take the time of that line. This
    // also settles the case of a product of zero, which the check above lets through.
    if (std::abs(fLow) < 1) return timeOf(0);
    if (std::abs(fHigh) < 1) return timeOf(double(high));
    // The frequencies at `low` and `high` keep opposite signs. `fLow` may change only after the
    // line has been chosen, because both choices depend on its sign.
    while (high - low > 1) {
        const auto middle = (low + high) / 2;
        const auto f = frequency(middle);
        if (std::isnan(f)) return NAN;
        if (f == 0) return timeOf(double(middle));
        (f * fLow > 0 ? low : high) = middle;
        (f * fLow > 0 ? fLow : fHigh) = f;
    }
    return std::abs(fHigh - fLow) <= tiny ? NAN : timeOf(double(low) - fLow / (fHigh - fLow));
}

// Also returns the satellite's position at that time in `satellite`, for later use by the caller.
double SARGeocoding::CalculateSlantRange(const OrbitStateVectors& orbit, const PosVector& point, PosVector& satellite, double time) {
    if (!orbit.GetPosition(time, satellite)) return NAN;
    const auto lineOfSight = point - satellite;
    return std::sqrt(MathUtils::InnerProduct(&lineOfSight, &lineOfSight));
}

// Returns a column that may be a fraction. NaN means that the arguments or the interpolation
// between records can't be used; -1 means that a ground range image has no record for this time or
// no column for this slant range.
double SARGeocoding::ComputeRangeIndex(bool isGroundRange, const std::vector<CoordinateConversion*>& records, double firstLineTime,
                                       double lastLineTime, double rangeSpacing, double slantRange, double nearRange, double time,
                                       size_t samples) {
    // The first line may be later than the last, so the times are sorted before the check.
    const auto [start, end] = std::minmax(firstLineTime, lastLineTime);
    if (records.empty() || !(firstLineTime >= 0) || std::isnan(lastLineTime) || firstLineTime == lastLineTime || !(rangeSpacing > tiny)
        || !(slantRange > tiny) || !(nearRange > tiny) || !(time >= tiny) || samples == 0 || time < start || time > end) return NAN;
    // A slant range 1000 beyond the near range, at a spacing of 10, is column 100.
    if (!isGroundRange) return (slantRange - nearRange) / rangeSpacing;
    if (records.size() == 1) {
        if (!records[0]) return -1;
        const auto origin = records[0]->GetGroundRangeOrigin();
        const auto range = CalculateGroundRange(records[0]->GetGR2SRCoefficients(), origin, rangeSpacing, slantRange, samples, 0);
        // A NaN from CalculateGroundRange fails the comparison and becomes -1.
        return range >= 0 ? (range - origin) / rangeSpacing : -1;
    }
    const RecordPair pair(records, time);
    // The time is before the first record, or a record is unusable.
    if (!pair.before || !pair.after) return -1;
    if (pair.before->GetGR2SRCoefficients().empty() || std::isnan(pair.weight)) return NAN;
    const auto origin = pair.before->GetGroundRangeOrigin();
    const auto range = CalculateGroundRange(pair.coefficients(), origin, rangeSpacing, slantRange, samples, 0);
    return range > 0 ? (range - origin) / rangeSpacing : -1;
}

// The lenient form of ComputeRangeIndex: times may lie outside the image by `tolerance`, and
// ground ranges by `margin`, so columns before or after the image are possible. A margin of 50 at
// a spacing of 10 allows columns from -5. Failures are NaN here, not -1.
double SARGeocoding::ComputeExtendedRangeIndex(bool isGroundRange, const std::vector<CoordinateConversion*>& records, double firstLineTime,
                                               double lastLineTime, double rangeSpacing, double slantRange, double nearRange, double time,
                                               size_t samples, double tolerance, double margin) {
    // Also replaces NaN.
    if (!(tolerance > 0)) tolerance = 1e-8;
    const auto [start, end] = std::minmax(firstLineTime, lastLineTime);
    if (records.empty() || !(rangeSpacing >= tiny) || std::isnan(slantRange) || std::isnan(nearRange) || samples < 2
        || !(time >= start - tolerance && time <= end + tolerance)) return NAN;
    if (!isGroundRange) return (slantRange - nearRange) / rangeSpacing;
    const auto index = [&](const std::vector<double>& coefficients, double origin) {
        return (CalculateGroundRange(coefficients, origin, rangeSpacing, slantRange, samples, margin) - origin) / rangeSpacing;
    };
    const auto first = records.front(), last = records.back();
    if (!first || !last) return NAN;
    // Outside the times of the records, the nearest record is used as it is; extrapolated
    // coefficients could stray far from any real range.
    if (records.size() == 1 || time < first->GetAzimuthTimeMJD())
        return index(first->GetGR2SRCoefficients(), first->GetGroundRangeOrigin());
    if (time > last->GetAzimuthTimeMJD()) return index(last->GetGR2SRCoefficients(), last->GetGroundRangeOrigin());
    const RecordPair pair(records, time);
    if (std::isnan(pair.weight)) return NAN;
    // The column is counted from the mean of both origins: 0 and 20 give 10.
    return index(pair.coefficients(), (pair.before->GetGroundRangeOrigin() + pair.after->GetGroundRangeOrigin()) / 2);
}

// Inverts the polynomial from ground range to slant range over the width of the image, widened by
// `margin` on both sides. With an origin of 0, 1000 samples of 10 and a margin of 50, it searches
// from -50 to 10050.
double SARGeocoding::CalculateGroundRange(const std::vector<double>& groundToSlant, double origin, double rangeSpacing, double slantRange,
                                          size_t samples, double margin) {
    if (std::isnan(origin) || !(rangeSpacing > tiny) || !(slantRange > tiny) || samples < 2 || groundToSlant.empty()) return NAN;
    const auto low = origin - margin, high = double(samples) * rangeSpacing + origin + margin;
    // The slant range must lie between the values at both ends, which assumes that it grows with
    // the ground range. Without this check, the search would stop at an end of the interval
    // without a solution.
    if (!(MathUtils::ComputePolynomialValue(groundToSlant, low) <= slantRange)
        || !(MathUtils::ComputePolynomialValue(groundToSlant, high) >= slantRange))
        return NAN;
    return ComputeExtendedRangeIndexSecant(groundToSlant, low, high, slantRange, rangeSpacing);
}

// The opposite direction of CalculateGroundRange, with the same choice of records as
// ComputeExtendedRangeIndex: the nearest one outside their times, an interpolated one between
// them.
double SARGeocoding::CalculateSlantRange(const std::vector<CoordinateConversion*>& records, double groundRange, double time) {
    if (records.empty() || !records.front() || !records.back()) return NAN;
    const auto range = [&](const std::vector<double>& coefficients) {
        return coefficients.empty() ? NAN : MathUtils::ComputePolynomialValue(coefficients, groundRange);
    };
    if (records.size() == 1 || time < records.front()->GetAzimuthTimeMJD()) return range(records.front()->GetGR2SRCoefficients());
    if (time > records.back()->GetAzimuthTimeMJD()) return range(records.back()->GetGR2SRCoefficients());
    const RecordPair pair(records, time);
    return std::isnan(pair.weight) ? NAN : range(pair.coefficients());
}

double SARGeocoding::ComputeExtendedRangeIndexSecant(const std::vector<double>& coefficients, double a, double b, double target,
                                                     double step, size_t* iterations) {
    if (iterations) *iterations = 0;
    if (coefficients.empty() || !(b > a) || !(target > 1e-8) || !(step > 1e-8)) return NAN;
    const auto error = [&](double x) { return MathUtils::ComputePolynomialValue(coefficients, x) - target; };
    auto x = (a + b) / 2, e = error(x);
    // The condition is negated so that NaN enters the loop and leaves it through the check of the
    // slope. For 800000 + 0.5 * x, a target of 801000 and an interval from 0 to 10000, the search
    // starts at 5000 with an error of 1500, moves by 1500 / 0.5 to 2000, and is done.
    for (size_t i = 0; i <= maxIterations && !(std::abs(e) <= 1e-4); ++i) {
        const auto slope = (error(x + step) - e) / step;
        if (std::isnan(slope) || slope == 0) return NAN;
        x = std::clamp(x - e / slope, a, b);
        e = error(x);
        if (iterations) *iterations = i + 1;
    }
    return std::isnan(e) ? NAN : x;
}

// Finds the same solution by halving the interval, which needs no slope and no step but takes more
// rounds. The polynomial must increase: a value above the target moves the upper end down.
double SARGeocoding::ComputeExtendedRangeIndexBinary(const std::vector<double>& coefficients, double a, double b, double target,
                                                     size_t* iterations) {
    if (iterations) *iterations = 0;
    if (coefficients.empty() || !(b > a) || !(target > 1e-8)) return NAN;
    for (size_t i = 0; i <= maxIterations && b > a; ++i) {
        const auto x = (a + b) / 2, e = MathUtils::ComputePolynomialValue(coefficients, x) - target;
        if (std::isnan(e)) return NAN;
        if (std::abs(e) < 1e-4) return x;
        (e > 0 ? b : a) = x;
        if (iterations) *iterations = i + 1;
    }
    return NAN;
}

// Derives the slope of the ground from a block of three by three heights and measures its angle to
// the direction of the sensor, in degrees. Both angles are NaN unless they are requested and can
// be computed.
bool SARGeocoding::ComputeLocalIncidenceAngle(bool wantsLocal, bool wantsProjected, bool wantsProjectedToo,
                                              const SARGeoCodeingLocalGeometry& geometry, const TileGeoreferencing& georeferencing,
                                              double noData, const double* const* heights, double& local, double& projected, size_t columns,
                                              size_t rows, size_t pointRow, size_t pointColumn, size_t rowOffset, size_t columnOffset) {
    local = projected = NAN;
    if (!heights || columns < 2 || rows < 2 || pointRow < rowOffset || pointColumn <= columnOffset) return false;
    // The indices are unsigned, so the offsets were compared first; a negative difference would
    // wrap around to a huge index.
    const auto top = pointRow - rowOffset, left = pointColumn - columnOffset;
    if (top + 2 >= rows || left + 2 >= columns) return false;
    // One missing height among the nine is enough to give up.
    for (auto row = top; row <= top + 2; ++row)
        if (std::count(heights[row] + left, heights[row] + left + 3, noData)) return false;

    const auto pointAt = [&](size_t row, size_t column) {
        PosVector point;
        SARUtil::GeoToXYZWGS84(heights[row][column], georeferencing.latitude + double(row) * georeferencing.latitudeStep,
                               georeferencing.longitude + double(column) * georeferencing.longitudeStep, &point);
        return point;
    };
    // Two tangents through the neighbours on either side of the centre. Their cross product is
    // perpendicular to the slope; the height of the centre itself does not enter into it.
    const auto along = pointAt(top + 1, left + 2) - pointAt(top + 1, left), down = pointAt(top + 2, left + 1) - pointAt(top, left + 1);
    const auto& ground = geometry.groundPoint;
    PosVector normal, side;
    auto look = geometry.sensorPosition - ground;
    if (!MathUtils::CrossProduct(&normal, &along, &down) || !MathUtils::NormalizeVector(&normal) || !MathUtils::NormalizeVector(&look))
        return false;
    // Coordinates start at the centre of the earth, so a normal that points away from the ground
    // point's own direction points downwards. Turning it makes the result independent of the signs
    // of the grid steps.
    if (MathUtils::InnerProduct(&normal, &ground) < tiny) normal *= -1;

    const auto angle = [&](const PosVector& direction) {
        // Rounding can push the product of two unit vectors slightly past 1, for which acos would
        // return NaN. A product of 0.5 is 60 degrees.
        return std::acos(std::clamp(MathUtils::InnerProduct(&look, &direction), -1.0, 1.0)) * 180 / std::numbers::pi;
    };
    if (wantsLocal) local = angle(normal);
    if (!wantsProjected && !wantsProjectedToo) return true;
    if (MathUtils::CrossProduct(&side, &look, &ground) && MathUtils::NormalizeVector(&side)) {
        // `side` is perpendicular to the plane of the look direction and the vertical. Without its
        // part along `side`, the normal lies in that plane, and the angle ignores any slope across
        // the line of sight.
        auto projectedNormal = normal - side * MathUtils::InnerProduct(&side, &normal);
        if (MathUtils::NormalizeVector(&projectedNormal)) {
            projected = angle(projectedNormal);
            return true;
        }
    }
    // Clears the local angle too, so that a failed call leaves no half result.
    local = NAN;
    return false;
}

// Compares the grid's values at both ends of the first line: an angle that grows from 20 to 45
// means that the near range is on the left. Equal values count as the right side, and no grid at
// all as the left.
bool SARGeocoding::IsNearRangeOnLeft(size_t samples, const TiePointGrid* grid) {
    if (!grid) return true;
    // Has to come before `samples - 1`, which would wrap around for zero.
    if (samples == 0) throw std::invalid_argument("Invalid input argument.");
    auto first = double(NAN), last = first;
    try {
        first = grid->GetPixelValue(0, 0);
        last = grid->GetPixelValue(0, samples - 1);
    } catch (const std::exception&) {
    }
    if (std::isnan(first) || std::isnan(last))
        throw std::runtime_error("Exception caught while checking to see if near range is on the left side of the satellite.");
    return last > first;
}

}
