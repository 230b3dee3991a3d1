/*
 * Prepares what is needed to coregister the bursts of a Sentinel-1 sub-swath. The constructor runs
 * the steps in a fixed order: it reads the product, copies the burst timing, tie points and
 * antenna patterns into a SubswathInfoS1, and then fills tables with a row per burst and a column
 * per sample. The azimuth FM rate feeds both the Doppler centroid rate and, together with the
 * Doppler centroid, the reference time. Flags record finished steps, so that steps which share a
 * table can request it without computing it twice. Slant range times are stored one-way and
 * doubled for the polynomials.
 */
#include "sar/supportdata/CplxRSDS1.h"
#include "sar/foundation/OrNull.h"
#include "sar/foundation/SARSupportData.h"
#include "sar/supportdata/AntennaPatternS1.h"
#include "sar/supportdata/RSDS1.h"

inline namespace tessarin {

namespace {

constexpr double secondsPerDay = 86400;
constexpr double earliestRangeTime = -1e-12;  // before a record's origin: sample 0 is at the origin, except for rounding

using Polynomials = RSD::List<RSD::DCPolynomial>;

// The coefficients are taken by value because Initialize is given a non-const pointer to them.
bool setPolynomial(RSD::DCPolynomial& polynomial, double time0, double time, RSD::Numbers coefficients) {
    double* values = coefficients.data();
    return polynomial.Initialize(time0, time, values, coefficients.size(), false);
}

// The polynomial at a time between two estimates, or beyond the outer ones.
bool interpolate(const Polynomials& estimates, double time, RSD::DCPolynomial& result) {
    // Written as a negated comparison so that a NaN time is rejected too.
    if (estimates.size() < 2 || !(time > 0)) return false;
    // The search leaves out the first and the last estimate, so `next` always has a predecessor
    // and is never the end iterator. With estimates at 10, 20 and 30, a time of 35 selects 20 and
    // 30, and a time of 5 selects 10 and 20.
    const auto next = std::find_if(estimates.begin() + 1, estimates.end() - 1, [&](const auto& entry) { return time < entry->GetTime(); });
    const RSD::DCPolynomial &before = **(next - 1), &after = **next;
    size_t count = 0, countAfter = 0;
    const double* a = before.GetDCPolynomialCoefficients(count);
    const double* b = after.GetDCPolynomialCoefficients(countAfter);
    const double step = after.GetTime() - before.GetTime();
    if (!count || count != countAfter || !(step > 0)) return false;
    RSD::Numbers coefficients(count);
    // std::lerp extrapolates when the weight is outside 0 to 1. Between estimates at 20 and 30, a
    // time of 35 has the weight 1.5.
    for (size_t i = 0; i < count; ++i) coefficients[i] = std::lerp(a[i], b[i], (time - before.GetTime()) / step);
    return setPolynomial(result, before.GetTime0(), time, std::move(coefficients));
}

// At least one per burst. Estimates are assigned to bursts by position; bursts without one get the polynomial interpolated at their centre.
Polynomials polynomialsOfBursts(Polynomials estimates, const CplxRSDS1::SubswathInfoS1& swath) {
    // Interpolated polynomials are collected apart from the estimates, so that they do not serve
    // as neighbours for later bursts. With 3 estimates and 5 bursts, bursts 3 and 4, counted from
    // 0, are both derived from the original three. An empty result tells the caller that a burst
    // could not be served.
    Polynomials interpolations;
    for (size_t burst = estimates.size(); burst < swath.numberOfBursts; ++burst) {
        interpolations.push_back(std::make_unique<RSD::DCPolynomial>());
        if (!interpolate(estimates, (swath.firstLineTimes[burst] + swath.lastLineTimes[burst]) * 0.5, *interpolations.back())) return {};
    }
    std::move(interpolations.begin(), interpolations.end(), std::back_inserter(estimates));
    return estimates;
}

// Fills the tie point tables, which get at least one row more than there are bursts, so that every
// burst has a row at its start and one at its end. For 9 bursts and a grid of 8 rows, the tables
// have 10 rows and the last two are extrapolated.
bool copyTiePoints(const RSD& rsd, CplxRSDS1::SubswathInfoS1& swath) {
    size_t rows = 0, columns = 0;
    if (!rsd.GetTiePointGridDimension(rows, columns) || !rows || !columns) return false;
    const size_t tableRows = std::max(rows, swath.numberOfBursts + 1);
    constexpr double oneWaySeconds = 1e-9 * 0.5;  // from two-way times in nanoseconds
    for (const auto& [grid, table, factor] : {std::tuple(rsd.GetTiePointGridAzimuthTimeMJD(), &swath.tiePointTimes, 1.),
                                              {rsd.GetTiePointGridIncidenceAngle(), &swath.tiePointIncidenceAngles, 1.},
                                              {rsd.GetTiePointGridLatitude(), &swath.tiePointLatitudes, 1.},
                                              {rsd.GetTiePointGridLongitude(), &swath.tiePointLongitudes, 1.},
                                              {rsd.GetTiePointGridSlantRangeTime(), &swath.tiePointSlantRangeTimes, oneWaySeconds}}) {
        if (!grid || grid->GetValues().size() != rows * columns) return false;
        *table = {tableRows, columns, NAN};
        // Writes all the rows in one pass from the start of row 0, which relies on the table being
        // stored contiguously, row by row, with the same number of columns as the grid.
        std::transform(grid->GetValues().begin(), grid->GetValues().end(), (*table)[0],
                       [&, factor = factor](double v) { return v * factor; });
        // Continues the line through the last two grid rows. The first added row has the weight 2,
        // so values of 30 and 31 continue with 32, then 33. A grid of one row has no slope, and
        // its added rows stay NaN.
        for (size_t row = rows; row < tableRows && rows >= 2; ++row)
            for (size_t column = 0; column < columns; ++column)
                (*table)[row][column] = std::lerp((*table)[rows - 2][column], (*table)[rows - 1][column], double(row - (rows - 2)));
    }
    return true;
}

bool copyAntennaPatterns(const RSD& rsd, CplxRSDS1::SubswathInfoS1& swath) {
    for (size_t i = 0; i < rsd.GetSizeAntennaPatternList(); ++i) {
        const auto* pattern = dynamic_cast<const AntennaPatternS1*>(rsd.GetAntennaPattern(i));
        if (!pattern) return false;
        const auto &angles = pattern->GetElevationAngleArray(), &times = pattern->GetSlantRangeTimeArray();
        // The first pattern fixes the width of both tables; patterns with another number of points
        // are rejected below, as their values would not fit the rows.
        if (!i) {
            swath.antennaElevationAngles = {rsd.GetSizeAntennaPatternList(), angles.size(), NAN};
            swath.antennaSlantRangeTimes = swath.antennaElevationAngles;
        }
        const size_t points = swath.antennaElevationAngles.GetColumns();
        if (!points || angles.size() != points || times.size() != points) return false;
        std::copy(angles.begin(), angles.end(), swath.antennaElevationAngles[i]);
        std::copy(times.begin(), times.end(), swath.antennaSlantRangeTimes[i]);
    }
    return true;
}

// Copies the positions of the valid pixels of the bursts.
bool copyBursts(const CplxRSD::SwathTiming& timing, CplxRSDS1::SubswathInfoS1& swath) {
    const size_t bursts = swath.numberOfBursts, lines = swath.linesPerBurst;
    swath.firstLineTimes.assign(bursts, NAN);
    swath.firstValidLineTimes = swath.lastLineTimes = swath.lastValidLineTimes = swath.firstLineTimes;
    swath.firstValidLines.assign(bursts, -1);
    swath.lastValidLines = swath.firstValidLines;
    swath.firstValidSamples = swath.lastValidSamples = {bursts, lines, -1};
    // Start with the widest range and narrow it to the samples that are valid in all the lines
    // that have valid ones. First valid samples of 5, 9 and -1 give 9; last valid samples of 90,
    // 95 and -1 give 90. The -1 of an invalid line loses the maximum by itself, but has to be
    // skipped for the minimum.
    swath.firstValidSample = 0;
    swath.lastValidSample = int64_t(swath.GetNumberOfSamples());
    for (size_t b = 0; b < bursts; ++b) {
        auto* burst = dynamic_cast<CplxRSDS1::BurstS1*>(timing.GetBurst(b));
        if (!burst) return false;
        const auto &first = burst->GetFirstValidSamples(), &last = burst->GetLastValidSamples();
        // The rows of the tables are exactly this long, so a different length would overrun a row
        // or leave part of it unset.
        if (first.size() != lines || last.size() != lines) return false;
        std::copy(first.begin(), first.end(), swath.firstValidSamples[b]);
        std::copy(last.begin(), last.end(), swath.lastValidSamples[b]);

        const auto isValid = [](int64_t sample) { return sample != -1; };
        const auto begin = std::find_if(first.begin(), first.end(), isValid);
        if (begin != first.end()) {
            swath.firstValidLines[b] = begin - first.begin();
            // Counts the valid lines instead of searching from the end, which relies on them being
            // contiguous. For -1, -1, 7, 7, 7, -1 the first valid line is 2, the count is 3 and
            // the last valid line is 4. A burst without valid lines keeps -1 for both.
            swath.lastValidLines[b] = swath.firstValidLines[b] + std::count_if(begin, first.end(), isValid) - 1;
        }
        swath.firstValidSample = std::max(swath.firstValidSample, *std::max_element(first.begin(), first.end()));
        for (int64_t sample : last)
            if (isValid(sample)) swath.lastValidSample = std::min(swath.lastValidSample, sample);

        // Reads the first line time of the burst by reference, so the assignment on the next line
        // must come before the first call.
        const auto timeOf = [&](int64_t line) { return swath.firstLineTimes[b] + double(line) * swath.azimuthTimeIntervalMJD; };
        swath.firstLineTimes[b] = burst->GetAzimuthTimeMJD();
        swath.lastLineTimes[b] = timeOf(int64_t(lines) - 1);
        swath.firstValidLineTimes[b] = timeOf(swath.firstValidLines[b]);
        swath.lastValidLineTimes[b] = timeOf(swath.lastValidLines[b]);
    }
    // The valid span of the sub-swath is taken from the first and the last burst, so the bursts
    // have to be listed in order of time.
    swath.firstValidLineTime = swath.firstValidLineTimes.front();
    swath.lastValidLineTime = swath.lastValidLineTimes.back();
    return true;
}

}

// Converts the text on first use and keeps the result, which is why neither this method nor
// IsValid is const. A failed conversion yields NaN; as NaN is not greater than 0, the next call
// tries again.
double CplxRSDS1::BurstS1::GetAzimuthTimeMJD() {
    if (!(azimuthTimeMJD > 0) && !azimuthTime.empty() &&
        !SARSysCnst::MJD::GregorianUTCToModifiedJulianDate(azimuthTime.c_str(), azimuthTimeMJD))
        azimuthTimeMJD = NAN;
    return azimuthTimeMJD;
}

bool CplxRSDS1::BurstS1::IsValid() {
    return !std::isnan(anxTime) && !sensingTime.empty() && !std::isnan(GetAzimuthTimeMJD()) && !firstValid.empty() &&
           firstValid.size() == lastValid.size();
}

CplxRSDS1::CplxRSDS1(const ISARSupportData& supportData, RSD::AppParameters& appParameters, RSD::Parameters** parameters) {
    // The order matters: the sub-swath parameters need the RSD object, the Doppler rate needs the
    // sub-swath, and the bands are added only once all the tables exist. The qualified names make
    // plain that a constructor does not reach overrides in derived classes.
    if (!CplxRSDS1::InitRSD(supportData, appParameters, parameters) || !InitSubswathParameters(supportData) ||
        !ComputeDopplerRate(supportData) || !CplxRSDS1::ComputeReferenceTime(supportData) || !CplxRSDS1::Init(appParameters))
        throw std::invalid_argument("ERROR: invalid argument(s).");
}

CplxRSD* CplxRSDS1::NewCplxRSDS1(const ISARSupportData& supportData, RSD::AppParameters& appParameters, RSD::Parameters** parameters) {
    return orNull([&] { return new CplxRSDS1(supportData, appParameters, parameters); });
}

// The static cast relies on the list holding nothing but SubswathInfoS1 objects, which is what
// InitSubswathParameters puts there.
CplxRSDS1::SubswathInfoS1* CplxRSDS1::subswathAt(size_t index) const {
    return index < subswaths.size() ? static_cast<SubswathInfoS1*>(subswaths[index].get()) : nullptr;
}

size_t CplxRSDS1::GetNumberOfBursts(size_t subswath) const {
    const auto* swath = subswathAt(subswath);
    return swath ? swath->numberOfBursts : 0;
}

const CplxRSD::SubswathInfo* CplxRSDS1::GetSubswathInfo(const std::string& name) const {
    const auto found = std::find_if(subswaths.begin(), subswaths.end(), [&](const auto& info) { return info->GetSubswathName() == name; });
    // Names shorter than three characters, such as "IW", never match, whatever the sub-swaths are
    // called.
    return name.size() >= 3 && found != subswaths.end() ? found->get() : nullptr;
}

// One-way time in seconds to a sample counted from 0, in a sub-swath counted from 1. Sample 1000
// at a spacing of 3 m adds 3000 m, or about 10 microseconds, to the time of the first sample. An
// unknown sub-swath gives -1, which the callers here catch by testing for a positive time.
double CplxRSDS1::GetSlantRangeTime(size_t sample, size_t subswathNumber) const {
    const auto* swath = subswathNumber ? subswathAt(subswathNumber - 1) : nullptr;
    if (!swath) return -1;
    return swath->slantRangeTimeToFirstSample + double(sample) * swath->rangePixelSpacing * SARSysCnst::LIGHT_SPEED_INVERSE;
}

bool CplxRSDS1::ExtractSLCMetadata(const ISARSupportData& supportData) {
    if (extracted) return true;
    const auto* tree = dynamic_cast<const MetadataUtil::Sentinel1Metadata*>(supportData.GetAbstractMetadata(nullptr));
    const auto* from = tree ? tree->GetSwathTiming() : nullptr;
    if (!from) return false;
    auto timing = std::make_unique<SwathTiming>();
    if (!timing->SetNumOfLinesAndSamplesPerBurst(from->GetLinesPerBurst(), from->GetSamplesPerBurst())) return false;
    for (const auto* node : from->GetBurstList()) {
        if (!node) return false;
        auto burst = std::make_unique<BurstS1>();
        burst->SetAzimuthAnxTime(node->GetAzimuthAnxTime());
        burst->SetAzimuthTime(node->GetAzimuthTime());
        burst->SetByteOffset(node->GetByteOffset());
        burst->SetSensingTime(node->GetSensingTime());
        if (!burst->SetFirstAndLastValidSamples(node->GetFirstValidSample(), node->GetLastValidSample())) return false;
        Burst* newBurst = burst.release();
        timing->AddBurst(&newBurst);
    }
    if (!timing->IsValid()) return false;
    // The member is replaced only after the new timing has passed its check, so a failure part way
    // leaves the object without half-read bursts.
    swathTiming = std::move(timing);
    return extracted = true;
}

bool CplxRSDS1::InitSubswathParameters(const ISARSupportData& supportData) {
    if (!subswaths.empty()) return true;
    // ExtractSLCMetadata has to be evaluated before the last condition, because it creates the
    // swathTiming that is read there.
    if (!rsd || !rsd->GetSizeAntennaPatternList() || rsd->GetSwath().empty() || !(rsd->GetAscendingNodeTimeMJD() > 0) ||
        rsd->GetNumberOfLines() <= 0 || rsd->GetNumberOfSamples() <= 0 || !ExtractSLCMetadata(supportData) ||
        swathTiming->GetSamplesPerBurst() > rsd->GetNumberOfSamples())  // tables are as wide as a burst
        return false;
    auto swath = std::make_unique<SubswathInfoS1>();
    swath->SetLineSampleValues(uint64_t(rsd->GetNumberOfLines()), uint64_t(rsd->GetNumberOfSamples()));
    swath->SetSubswathName(rsd->GetSwath());
    swath->linesPerBurst = size_t(swathTiming->GetLinesPerBurst());
    swath->samplesPerBurst = size_t(swathTiming->GetSamplesPerBurst());
    swath->numberOfBursts = swathTiming->GetNumberOfBursts();
    swath->azimuthSteeringRate = rsd->GetAzimuthSteeringRate();
    swath->azimuthPixelSpacing = rsd->GetAzimuthPixelSpacing();
    swath->rangePixelSpacing = rsd->GetRangePixelSpacing();
    swath->azimuthTimeInterval = rsd->GetAzimuthTimeIntervalSeconds();
    swath->azimuthTimeIntervalMJD = swath->azimuthTimeInterval / secondsPerDay;
    swath->radarFrequency = rsd->GetRadarFrequency() * 1e9;
    swath->rangeSamplingRate = rsd->GetRangeSamplingRate() * 1e6;
    swath->ascendingNodeTime = rsd->GetAscendingNodeTimeMJD();
    swath->firstLineTime = rsd->GetTimeFirstLineMJD();
    swath->lastLineTime = rsd->GetTimeLastLineMJD();
    // Needs the number of samples, the burst dimensions and the line interval in days, all set
    // above. It supplies the valid samples whose range times are computed below.
    if (!copyBursts(*swathTiming, *swath)) return false;

    swath->slantRangeTimeToFirstSample = rsd->GetSlantRangeTime() * 0.5;
    const auto timeOf = [&](int64_t sample) {
        return swath->slantRangeTimeToFirstSample + double(sample) * swath->rangePixelSpacing * SARSysCnst::LIGHT_SPEED_INVERSE;
    };
    swath->slantRangeTimeToLastSample = timeOf(rsd->GetNumberOfSamples() - 1);
    swath->slantRangeTimeToFirstValidSample = timeOf(swath->firstValidSample);
    swath->slantRangeTimeToLastValidSample = timeOf(swath->lastValidSample);
    if (!copyTiePoints(*rsd, *swath) || !copyAntennaPatterns(*rsd, *swath)) return false;
    const auto& angles = swath->tiePointIncidenceAngles;
    // Near range is on the left if the incidence angle grows from the first column to the second,
    // as from 30 to 31 degrees. A single column or a NaN angle gives false.
    rsd->SetIsNearRangeOnLeft(angles.GetColumns() > 1 && angles[0][1] > angles[0][0]);
    // The sub-swath is added last, so after a failure the list is still empty and a later call
    // starts afresh instead of returning early.
    subswaths.push_back(std::move(swath));
    return true;
}

bool CplxRSDS1::ComputeRangeDependentDopplerRate(const ISARSupportData& supportData) {
    if (dopplerRateComputed) return true;
    const auto rates = RSDS1::GetAzimuthFmRateList(supportData);
    for (size_t i = 0; i < subswaths.size(); ++i) {
        auto& swath = *subswathAt(i);
        if (rates.size() < swath.numberOfBursts) return false;
        swath.azimuthFmRate = {swath.numberOfBursts, swath.samplesPerBurst, NAN};
        for (size_t burst = 0; burst < swath.numberOfBursts; ++burst)
            for (size_t sample = 0; sample < swath.samplesPerBurst; ++sample) {
                const auto& rate = rates[burst];
                // The rate polynomials expect two-way times, hence the factor 2.
                const double time = 2 * CplxRSDS1::GetSlantRangeTime(sample, i + 1), fromOrigin = time - rate.t0;
                if (!(time > 0) || !(fromOrigin >= earliestRangeTime)) return false;
                const double dt = std::max(fromOrigin, 0.);
                // For c0 = -2300, c1 = 4e5, c2 = -7e7 and dt = 0.001 s, the bracket is 4e5 - 7e4 =
                // 3.3e5 and the rate is -2300 + 330 = -1970. Tiny negative offsets from rounding
                // have been raised to 0 above.
                swath.azimuthFmRate[burst][sample] = rate.c0 + (rate.c1 + rate.c2 * dt) * dt;
            }
    }
    return dopplerRateComputed = true;
}

bool CplxRSDS1::ComputeDopplerRate(const ISARSupportData& supportData) {
    if (subswaths.empty() || !rsd || !rsd->GetOrbitStateVectors() || !(rsd->GetWaveLength() > 0) ||
        !ComputeRangeDependentDopplerRate(supportData))
        return false;
    for (size_t i = 0; i < subswaths.size(); ++i) {
        auto& swath = *subswathAt(i);
        const double speed = GetVelocityMagnitude((swath.firstLineTime + swath.lastLineTime) * 0.5);
        if (!(speed > 0)) return false;
        // The Doppler rate caused by steering the antenna: twice the speed times the steering rate
        // in radians, over the wavelength. With 1.59 degrees per second, 7500 m/s and 0.0555 m it
        // is about 7500 Hz/s.
        const double steering = 2 * swath.azimuthSteeringRate * (M_PI / 180) * speed * rsd->GetWaveLengthInverse();
        // Works on a copy, because ComputeReferenceTime still needs the unchanged azimuth FM rate.
        swath.dopplerCentroidRate = swath.azimuthFmRate;
        for (size_t burst = 0; burst < swath.numberOfBursts; ++burst)
            for (size_t sample = 0; sample < swath.samplesPerBurst; ++sample) {
                double& rate = swath.dopplerCentroidRate[burst][sample];
                // Equal rates would make the denominator below zero.
                if (rate == steering) return false;
                // An FM rate of -2500 and a steering rate of 7500 give -18750000 / -10000 = 1875
                // Hz/s.
                rate = rate * steering / (rate - steering);
            }
    }
    return true;
}

bool CplxRSDS1::ComputeDopplerCentroid(const ISARSupportData& supportData) {
    if (dopplerCentroidComputed) return true;
    for (size_t i = 0; i < subswaths.size(); ++i) {
        auto& swath = *subswathAt(i);
        // A non-empty list has at least one polynomial per burst, so it can be indexed by burst
        // below; surplus estimates are ignored.
        const auto polynomials = polynomialsOfBursts(RSDS1::GetDCEstimatePolynomialList(swath.GetSubswathName(), supportData, *rsd), swath);
        if (polynomials.empty()) return false;
        swath.dopplerCentroid = {swath.numberOfBursts, swath.samplesPerBurst, NAN};
        for (size_t burst = 0; burst < swath.numberOfBursts; ++burst) {
            size_t count = 0;
            const double* coefficients = polynomials[burst]->GetDCPolynomialCoefficients(count);
            if (!count) return false;
            for (size_t sample = 0; sample < swath.samplesPerBurst; ++sample) {
                const double time = 2 * CplxRSDS1::GetSlantRangeTime(sample, i + 1);
                if (!(time > 0)) return false;
                swath.dopplerCentroid[burst][sample] = MathUtils::PolyValue(coefficients, time - polynomials[burst]->GetTime0(), count);
            }
        }
    }
    return dopplerCentroidComputed = true;
}

// Computes the reference time of the samples in seconds from the start of their burst. It is the
// middle of the burst, shifted by how much centroid / rate differs from its value at the first
// valid sample, where the shift is therefore 0.
bool CplxRSDS1::ComputeReferenceTime(const ISARSupportData& supportData) {
    if (!ComputeDopplerCentroid(supportData) || !ComputeRangeDependentDopplerRate(supportData)) return false;
    for (size_t i = 0; i < subswaths.size(); ++i) {
        auto& swath = *subswathAt(i);
        const auto first = size_t(swath.firstValidSample);
        // The first valid sample serves as a column index below, so it must lie within a burst's
        // width.
        if (first >= swath.samplesPerBurst) return false;
        swath.referenceTime = {swath.numberOfBursts, swath.samplesPerBurst, NAN};
        for (size_t burst = 0; burst < swath.numberOfBursts; ++burst) {
            const double *centroid = swath.dopplerCentroid[burst], *rate = swath.azimuthFmRate[burst];
            const double middle = double(swath.linesPerBurst) * swath.azimuthTimeInterval * 0.5;
            // With 1500 lines at 0.002 s the middle is 1.5 s. If centroid / rate is 0.02 s at the
            // first valid sample and -0.01 s at this one, the result is 0.02 + 1.5 + 0.01 = 1.53
            // s.
            for (size_t sample = 0; sample < swath.samplesPerBurst; ++sample)
                swath.referenceTime[burst][sample] = centroid[first] / rate[first] + middle - centroid[sample] / rate[sample];
        }
    }
    return true;
}

}
