/*
 * Builds a swath's antenna pattern from plain values and hands it out only if it passes
 * validation. The factory accepts two layouts of the pattern and stores both as complex numbers,
 * so readers need not tell them apart.
 */
#include "sar/supportdata/AntennaPatternS1.h"
#include <algorithm>

inline namespace tessarin {

AntennaPatternS1* AntennaPatternS1::NewAntennaPatternS1(const Values& values) {
    const size_t count = values.elevationAngles.size();
    // With 3 angles, 3 values are magnitudes and 6 are pairs; other sizes are refused. Magnitudes
    // get an imaginary part of 0.
    const bool hasMagnitudes = values.elevationPattern.size() == count;  // in products of 2014
    if ((!hasMagnitudes && values.elevationPattern.size() != 2 * count) ||
        !SARUtil::IsValidSwathCode(values.swath, SARSysCnst::SensorSentinel1, nullptr))
        return nullptr;
    auto pattern = std::make_unique<AntennaPatternS1>();
    pattern->SetSwath(values.swath);
    pattern->SetAzimuthTime(values.azimuthTime);
    pattern->roll = std::isnan(values.roll) ? 0 : values.roll;
    // Unlike the roll, a missing height is not replaced, so its NaN makes check fail.
    pattern->terrainHeight = values.terrainHeight;
    pattern->elevationAngles = values.elevationAngles;
    pattern->incidenceAngles = values.incidenceAngles;
    pattern->slantRangeTimes = values.slantRangeTimes;
    for (size_t i = 0; i < count; ++i) {
        if (hasMagnitudes) pattern->elevationPattern.emplace_back(values.elevationPattern[i], 0);
        else pattern->elevationPattern.emplace_back(values.elevationPattern[2 * i], values.elevationPattern[2 * i + 1]);
    }
    return pattern->Validate() ? pattern.release() : nullptr;
}

// Requires equally long arrays with at least one angle. Incidence angles are checked only for
// their number.
bool AntennaPatternS1::check() {
    const size_t count = elevationAngles.size();
    return GetAzimuthTimeMJD() >= 0 && count && incidenceAngles.size() == count && slantRangeTimes.size() == count &&
           elevationPattern.size() == count && !std::isnan(roll) && !std::isnan(terrainHeight) &&
           std::all_of(elevationAngles.begin(), elevationAngles.end(), [](double angle) { return angle >= 0 && angle <= 90; }) &&
           std::all_of(slantRangeTimes.begin(), slantRangeTimes.end(), [](double time) { return time > 0; });
}

}
