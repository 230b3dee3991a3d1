/*
 * Stores the two range polynomials with their origins and time, and can derive the slant-to-ground
 * one from the other. Setters filter their input, BuildSR2GRCoefficients() needs the ground range
 * origin and the ground-to-slant coefficients first, and IsValid() judges the record as a whole.
 */
#include "sar/metadata/CoordinateConversion.h"
#include <algorithm>
#include <cmath>
#include "sar/foundation/MJD.h"
#include "sar/foundation/MathUtils.h"

inline namespace tessarin {

namespace {

// Infinity counts as a number here, so setters and IsValid() accept it; only the fit insists on
// finite values.
bool isNumber(double value) { return !std::isnan(value); }

bool store(double value, double& field) {
    if (isNumber(value)) field = value;
    return isNumber(value);
}

bool append(double value, std::vector<double>& list) {
    if (isNumber(value)) list.push_back(value);
    return isNumber(value);
}

}

bool CoordinateConversion::AddGR2SRCoefficient(double coefficient) { return append(coefficient, groundToSlant); }
bool CoordinateConversion::AddSR2GRCoefficient(double coefficient) { return append(coefficient, slantToGround); }
bool CoordinateConversion::SetGroundRangeOrigin(double origin) { return store(origin, groundRangeOrigin); }
bool CoordinateConversion::SetSlantRangeOrigin(double origin) { return store(origin, slantRangeOrigin); }
// NaN fails the comparison, so it is rejected before store() sees it.
bool CoordinateConversion::SetSlantRangeTime(double time) { return time > 1e-15 && store(time, slantRangeTime); }

bool CoordinateConversion::SetAzimuthTime(std::string time) {
    double date = NAN;
    // Written as a negated comparison so that a NaN date is refused along with a negative one.
    // Both fields are set only after this, so text and MJD stay in step.
    if (time.empty() || !SARSysCnst::MJD::GregorianUTCToModifiedJulianDate(time.c_str(), date) || !(date >= 0)) return false;
    azimuthTime = std::move(time);
    azimuthTimeMJD = date;
    return true;
}

// An unset range is NaN and fails `> 0`, which makes a separate NaN test needless for the slant
// values.
bool CoordinateConversion::IsValid() const {
    return !groundToSlant.empty() && groundToSlant.size() == slantToGround.size()
           && std::all_of(groundToSlant.begin(), groundToSlant.end(), isNumber)
           && std::all_of(slantToGround.begin(), slantToGround.end(), isNumber) && !azimuthTime.empty() && isNumber(azimuthTimeMJD)
           && isNumber(groundRangeOrigin) && slantRangeTime > 0 && slantRangeOrigin > 0;
}

bool CoordinateConversion::BuildSR2GRCoefficients(double extent, double step) {
    // `!(step > 0)` also catches NaN. These checks come before the fit, so a refusal here changes
    // nothing.
    if (!std::isfinite(groundRangeOrigin) || groundToSlant.empty() || !(step > 0)) return false;
    // Writes the slant range origin as well as the coefficients, replacing an origin set earlier.
    // The checks below look at the outcome, so a false from them does not mean that the old values
    // are still there.
    MathUtils::invertPolyFit(groundRangeOrigin, groundToSlant, slantRangeOrigin, slantToGround, extent, step);
    const auto isFinite = [](double value) { return std::isfinite(value); };
    return isFinite(slantRangeOrigin) && std::all_of(slantToGround.begin(), slantToGround.end(), isFinite)
           && slantToGround.size() == groundToSlant.size();
}

}
