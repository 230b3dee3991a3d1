/*
 * Fills, checks and queries the metadata records of a radar product. Static New functions build a
 * record and return a raw pointer that the caller owns, or null for invalid values, while the
 * constructors report such values by throwing. Larger records hold smaller ones and pass queries
 * on to them, answering with NaN, null or false where a part is absent. Comparisons are mostly
 * written so that NaN fails them, which lets one test reject unset and out-of-range values
 * together.
 */
#include "sar/supportdata/records.h"
#include <algorithm>
#include <stdexcept>
#include "sar/foundation/OrNull.h"

inline namespace tessarin {

namespace {

[[noreturn]] void refuse(const char* reason = "ERROR: Invalid input argument(s).") { throw std::invalid_argument(reason); }

// NaN gives false, since it compares false with everything; callers need no separate test for it.
bool isWithin(double value, double limit) { return std::abs(value) <= limit; }

// Returns false so that a caller can set the four outputs to NaN and report failure in one
// expression.
bool unknownBox(double& north, double& east, double& south, double& west) { north = east = south = west = NAN; return false; }

}

bool RSDRecords::isDirection(const std::string& value) {
    return value == SARSysCnst::ANTENNA_POINTING_LEFT || value == SARSysCnst::ANTENNA_POINTING_RIGHT;
}

// An empty list passes, so callers that need values must also test empty().
bool RSDRecords::holdsNoNaN(const Numbers& values) {
    return std::none_of(values.begin(), values.end(), [](double value) { return std::isnan(value); });
}

std::string RSDRecords::trimmed(const std::string& value) {
    return SARUtilString::TrimOuterBlanks(value);
}

// The text is parsed into a local first, and text and mjd are written together only after that
// succeeded. A failed call therefore leaves the earlier time whole. The local starts as NaN and
// the test is !(time >= 0), so NaN and dates before the MJD epoch are both refused.
bool RSDRecords::UTCTime::Set(const std::string& utc) {
    double time = NAN;
    if (!SARSysCnst::MJD::GregorianUTCToModifiedJulianDate(utc.c_str(), time) || !(time >= 0)) return false;
    text = utc;
    mjd = time;
    return true;
}

// The result of Initialize can be ignored: a new object is never initialized yet, so the call
// either succeeds or throws.
RSDRecords::DCPolynomial::DCPolynomial(double time0, double time, double*& coefficients, size_t count, bool adopt) {
    Initialize(time0, time, coefficients, count, adopt);
}

bool RSDRecords::DCPolynomial::Initialize(double newTime0, double newTime, double*& values, size_t number, bool adopt) {
    // This comes before the argument checks, so an object that is in use answers false even to
    // arguments that would otherwise throw.
    if (initialized) return false;
    if (!values || !number || !(newTime0 >= 0) || !(newTime >= 0)) refuse("Invalid input argument(s).");
    if (adopt) {
        // The exchange sets the caller's pointer to null in the same step, so the array has one
        // owner.
        coefficients.reset(std::exchange(values, nullptr));
    } else {
        coefficients.reset(new double[number]);
        std::copy_n(values, number, coefficients.get());
    }
    time0 = newTime0;
    time = newTime;
    count = number;
    // Needed because Validate may have run on the object before. Without it, Validate would return
    // the new initialized flag without looking at the values.
    validated = false;
    return initialized = true;
}

// Assigning a default object frees the array, sets the times to NaN and the count to 0, and clears
// both flags.
void RSDRecords::DCPolynomial::Reset() { *this = {}; }

bool RSDRecords::DCPolynomial::Validate() {
    if (validated) return initialized;
    validated = true;
    // Stricter than Initialize, which accepts a time of 0: with time 0 the object initializes but
    // fails here. The result also overwrites initialized, and that is what lets Initialize run
    // again after a failure. The count is tested first, so an object without an array is never
    // scanned.
    return initialized = count && !std::isnan(time0) && time > 0 &&
                         std::none_of(coefficients.get(), coefficients.get() + count, [](double value) { return std::isnan(value); });
}

RSDRecords::DopplerCentroidCoefficients::DopplerCentroidCoefficients(const Numbers& coefficients, double slantRangeTime,
                                                                     std::string zeroDopplerTimeUTC, const double* mjd)
    : coefficients(coefficients), slantRangeTime(slantRangeTime) {
    if (coefficients.empty()) refuse("Invalid input argument(s).");
    // With a number given, the text is stored without being parsed. An empty text or a NaN or
    // negative number is then caught by check below, which leads to the runtime_error instead of
    // the invalid_argument.
    if (mjd) {
        zeroDopplerTime = {std::move(zeroDopplerTimeUTC), *mjd};
    } else if (!zeroDopplerTime.Set(zeroDopplerTimeUTC)) {
        refuse("Invalid input argument(s).");
    }
    // Named with its class because overrides in derived classes do not take part while the base is
    // being constructed.
    if (!DopplerCentroidCoefficients::check())
        throw std::runtime_error("Invalid input(s) and/or exception caught while initializing the object.");
}

bool RSDRecords::DopplerCentroidCoefficients::check() {
    return !coefficients.empty() && slantRangeTime > 0 && zeroDopplerTime.IsValid() && holdsNoNaN(coefficients);
}

// Replaces the earlier coefficients, whereas the function for the orbit geometry below adds to
// them.
bool RSDRecords::DopplerCentroidEstimate::SetDCPolyEstimatedFromData(const Numbers& values) {
    return !values.empty() && holdsNoNaN(values) && (fromData = values, true);
}

// An empty list is accepted and changes nothing. Calls with {1, 2} and then {3} leave {1, 2, 3}; a
// list with a NaN is refused as a whole, before anything is appended.
bool RSDRecords::DopplerCentroidEstimate::SetDCPolyEstimatedFromOrbitGeom(const Numbers& values) {
    return holdsNoNaN(values) && (fromOrbit.insert(fromOrbit.end(), values.begin(), values.end()), true);
}

bool RSDRecords::DopplerRateEstimate::SetDopplerFrequencyRatePolyCoefficients(const Numbers& values) {
    return !values.empty() && holdsNoNaN(values) && (coefficients = values, true);
}

using Geography = RSDRecords::GeographicInformation;

Geography::EllipsoidParameters* Geography::EllipsoidParameters::NewEllipsoidParameters(const std::string& name, const Numbers& datumShift,
    double terrainHeight, double semiMajorAxis, double semiMinorAxis) {
    // The unique_ptr deletes the object if validation fails; release passes it to the caller only
    // after it has passed.
    std::unique_ptr<EllipsoidParameters> parameters(new EllipsoidParameters);
    parameters->name = name;
    parameters->datumShift = datumShift;
    parameters->terrainHeight = terrainHeight;
    parameters->semiMajorAxis = semiMajorAxis;
    parameters->semiMinorAxis = semiMinorAxis;
    return parameters->Validate() ? parameters.release() : nullptr;
}

// Equal axes, a sphere, are allowed. Axes of 6378137 and 6356752.3 pass, but the same two in the
// wrong order fail. NaN axes fail the comparisons without a test of their own.
bool Geography::EllipsoidParameters::check() {
    return !name.empty() && !std::isnan(terrainHeight) && semiMinorAxis > tiny && semiMajorAxis >= semiMinorAxis &&
           datumShift.size() == 3 && holdsNoNaN(datumShift);
}

Geography::RationalFunctions* Geography::RationalFunctions::NewRationalFunctions(RationalFunctionValues values) {
    std::unique_ptr<RationalFunctions> functions(new RationalFunctions);
    functions->values = std::move(values);
    return functions->Validate() ? functions.release() : nullptr;
}

// The four lists must have exactly 20 coefficients. The qualities must be positive, while the
// scales may be negative but not zero. A latitude offset of 90 or a longitude offset of 180 is
// already too large. The line and sample offsets are not tested, as any integer is possible there.
bool Geography::RationalFunctions::check() {
    const auto& v = values;
    for (const Numbers* list : {&v.lineDenominator, &v.lineNumerator, &v.sampleDenominator, &v.sampleNumerator})
        if (list->size() != 20 || !holdsNoNaN(*list)) return false;
    for (double quality : {v.biasError, v.lineFitQuality, v.randomError, v.sampleFitQuality})
        if (!(quality > tiny)) return false;
    for (double scale : {v.heightScale, v.latitudeScale, v.longitudeScale})
        if (std::isnan(scale) || scale == 0) return false;
    return !std::isnan(v.heightOffset) && std::abs(v.latitudeOffset) < 90 && std::abs(v.longitudeOffset) < 180 && v.lineScale &&
           v.sampleScale;
}

Geography::GeoLocationGrid::GeoLocationGrid(const Numbers& heights, const Numbers& latitudes, const Numbers& longitudes,
                                            const Numbers& columns, const Numbers& rows)
    : heights(heights), latitudes(latitudes), longitudes(longitudes), columns(columns), rows(rows) {
    // The order matters: check proves that the lists are filled and of equal length before the
    // average and the box are computed from them. The box is what demands four points and a real
    // extent.
    if (!GeoLocationGrid::check() || !GeoLocationGrid::ComputeAverageEllipsoidalHeight() || !GeoLocationGrid::FindMaxMinLatLon()) refuse();
}

Geography::GeoLocationGrid* Geography::GeoLocationGrid::NewGeoLocationGrid(const Numbers& heights, const Numbers& latitudes,
    const Numbers& longitudes, const Numbers& columns, const Numbers& rows) {
    // The constructor throws for invalid lists, and orNull is there to give the caller null in
    // that case.
    return orNull([&] { return new GeoLocationGrid(heights, latitudes, longitudes, columns, rows); });
}

bool Geography::GeoLocationGrid::check() {
    const size_t count = heights.size();
    if (!count || latitudes.size() != count || longitudes.size() != count || columns.size() != count || rows.size() != count) return false;
    // Coordinates may lie on the limits of 90 and 180 degrees, and image positions start at 0. NaN
    // fails each of these comparisons; heights have no range, so they need the separate NaN test
    // below.
    for (size_t i = 0; i < count; ++i)
        if (!isWithin(latitudes[i], 90) || !isWithin(longitudes[i], 180) || !(columns[i] >= 0) || !(rows[i] >= 0)) return false;
    return holdsNoNaN(heights);
}

bool Geography::GeoLocationGrid::ComputeAverageEllipsoidalHeight() {
    double sum = 0;
    for (double height : heights) sum += height;
    averageHeight = heights.empty() ? NAN : sum / double(heights.size());
    return !heights.empty();
}

bool Geography::GeoLocationGrid::FindMaxMinLatLon() {
    // Latitudes {10, 12, 10, 12} with longitudes {5, 5, 6, 6} give north 12, east 6, south 10 and
    // west 5. If the four latitudes were all 10, the points would lie on one line, the box would
    // become NaN and the result false.
    if (latitudes.size() >= 4 && longitudes.size() == latitudes.size()) {
        const auto [south, north] = std::minmax_element(latitudes.begin(), latitudes.end());
        const auto [west, east] = std::minmax_element(longitudes.begin(), longitudes.end());
        maxLatitude = *north;
        maxLongitude = *east;
        minLatitude = *south;
        minLongitude = *west;
        if (maxLatitude > minLatitude && maxLongitude > minLongitude) return true;
    }
    return unknownBox(maxLatitude, maxLongitude, minLatitude, minLongitude);
}

// The outputs are filled before the validation, so they are set even when the result is false.
bool Geography::GeoLocationGrid::GetImageBoundingBox(double& north, double& east, double& south, double& west) const {
    north = maxLatitude;
    east = maxLongitude;
    south = minLatitude;
    west = minLongitude;
    return SARUtil::ValidateGeodeticImageBoundingBox(north, east, south, west);
}

bool Geography::GetImageBoundingBox(double& north, double& east, double& south, double& west) const {
    return grid ? grid->GetImageBoundingBox(north, east, south, west) : unknownBox(north, east, south, west);
}

// The times are those of the first and last state vectors in list order, not of image lines.
// Without vectors both are NaN, and the comparisons in the last line turn that into false. Only
// the two end entries are tested for null.
bool RSDRecords::OrbitInformation::GetFirstAndLastLineTimesOfStateVectors(double& first, double& last) const {
    const bool hasVectors = !stateVectors.empty() && stateVectors.front() && stateVectors.back();
    first = hasVectors ? stateVectors.front()->GetTimeMJD() : NAN;
    last = hasVectors ? stateVectors.back()->GetTimeMJD() : NAN;
    return first >= 0 && last >= 0;
}

OrbitStateVectors* RSDRecords::OrbitInformation::NewOrbitStateVectors(const OrbitInformation& orbit) {
    return OrbitStateVectors::NewOrbitStateVectors(orbit.stateVectors, orbit.timeFirstLine.mjd, orbit.lineTimeIntervalMJD,
                                                   orbit.numberOfLines);
}

// Null entries are tested before IsValid is called on them. Order and spacing in time are not
// examined here.
bool RSDRecords::OrbitInformation::ValidateOrbitStateVectors() const {
    return stateVectors.size() >= 8 && std::all_of(stateVectors.begin(), stateVectors.end(),
                                                   [](const OrbitStateVector* vector) { return vector && vector->IsValid(); });
}

const std::string& RSDRecords::SourceAttributes::GetAntennaPointingDirection() const {
    return radarParameters ? radarParameters->GetAntennaPointingDirection() : SARSysCnst::EMPTY_STR;
}

bool RSDRecords::SourceAttributes::GetFirstAndLastLineTimesOfStateVectors(double& first, double& last) const {
    const auto* orbit = orbitAndAttitude ? orbitAndAttitude->GetOrbitInformation() : nullptr;
    return orbit ? orbit->GetFirstAndLastLineTimesOfStateVectors(first, last) : (first = last = NAN, false);
}

const std::string& RSDRecords::SourceAttributes::GetSatellitePassDirection() const {
    return orbitAndAttitude ? orbitAndAttitude->GetSatellitePassDirection() : SARSysCnst::EMPTY_STR;
}

bool RSDRecords::SourceAttributes::SetPolarizationDataMode(const std::string& mode) {
    if (mode.empty()) return false;
    polarizationDataMode = trimmed(mode);
    return !polarizationDataMode.empty();
}

// ValidateSatellite takes no argument and examines the member, so the name has to be stored before
// it can be tested. If the test fails the member is cleared, and an earlier name is lost too.
bool RSDRecords::SourceAttributes::SetSatellite(const std::string& name) {
    if (name.empty()) return false;
    satellite = trimmed(name);
    return ValidateSatellite() || (satellite.clear(), false);
}

// The incidence angles, sizes and slant ranges have default tests in the header; the statistics
// are judged by the derived class. The first failure ends the sequence.
bool RSDRecords::ImageAttributes::check() {
    return ValidateIncidenceAngles() && ValidateNumberOfLinesSamples() && ValidateSlantRangeEdges() && ValidatePixelDataStatistics();
}

using Reference = RSDRecords::ImageReferenceAttributes;

const Geography::EllipsoidParameters* Reference::GetEllipsoidParameters() const {
    return geography ? geography->GetEllipsoidParameters() : nullptr;
}

const Geography::GeoLocationGrid* Reference::GetGeoLocationGrid() const { return geography ? geography->GetGeoLocationGrid() : nullptr; }

bool Reference::GetImageBoundingBox(double& north, double& east, double& south, double& west) const {
    return geography ? geography->GetImageBoundingBox(north, east, south, west) : unknownBox(north, east, south, west);
}

const Geography::GeoLocationGrid::ImageTiePoints* Reference::GetImageTiePointsMap() const {
    return geography ? geography->GetImageTiePointsMap() : nullptr;
}

const Geography::MapProjection* Reference::GetMapProjection() const { return geography ? geography->GetMapProjection() : nullptr; }

const Geography::RationalFunctions* Reference::GetRationalFunctions() const {
    return geography ? geography->GetRationalFunctions() : nullptr;
}

using Generation = RSDRecords::ImageGenerationParameters;

Generation::GeneralProcessingInfo::GeneralProcessingInfo(const std::string& facility, const std::string& mode, const std::string& priority,
    const std::string& time, const std::string& productType, const std::string& softwareVersion, const Texts& polarizations) {
    // These four strings are optional, so the results are ignored. Time, polarisations and product
    // type are required and decide below. The members need this-> because the parameters have the
    // same names.
    setTrimmed(facility, this->facility);
    setTrimmed(mode, this->mode);
    setTrimmed(priority, this->priority);
    setTrimmed(softwareVersion, this->softwareVersion);
    if (!this->time.Set(time) || !GeneralProcessingInfo::SetProductPolarizations(polarizations) ||
        !setText(productType, this->productType))
        refuse();
}

Generation::GeneralProcessingInfo* Generation::GeneralProcessingInfo::NewGeneralProcessingInfo(const std::string& facility,
    const std::string& mode, const std::string& priority, const std::string& time, const std::string& productType,
    const std::string& softwareVersion, const Texts& polarizations) {
    return orNull([&] { return new GeneralProcessingInfo(facility, mode, priority, time, productType, softwareVersion, polarizations); });
}

bool Generation::GeneralProcessingInfo::setTrimmed(const std::string& value, std::string& field) {
    setText(trimmed(value), field);
    return true;
}

// The result tells whether the list has entries after the call, not whether this call added some.
// {"HH", ""} on an empty list stores "HH" and returns true.
bool Generation::GeneralProcessingInfo::SetProductPolarizations(const Texts& values) {
    for (const auto& value : values)
        if (auto polarization = trimmed(value); !polarization.empty()) polarizations.push_back(std::move(polarization));
    return !polarizations.empty();
}

bool Generation::GeneralProcessingInfo::check() {
    return std::none_of(polarizations.begin(), polarizations.end(), [](const std::string& value) { return value.empty(); });
}

// The map is read in key order and earlier entries stay: {"HH": 100, "HV": 1} stores HH, then
// returns false. A polarisation that is already known gets the new count.
bool Generation::SARProcessingInfo::SetNumberOfLinesProcessed(const std::map<std::string, int>& lines) {
    for (const auto& [polarization, count] : lines) {
        if (polarization.empty() || count < 2) return false;
        linesProcessed[polarization] = size_t(count);
    }
    return true;
}

bool Generation::SARProcessingInfo::ValidateZeroDopplerTimeFirstAndLastLines() const {
    return firstLine.IsValid() && lastLine.IsValid() && firstLine.mjd > lastLine.mjd;
}

using RangeConversion = Generation::SlantRangeToGroundRange;

// groundRangeOrigin may be any number, even negative. The time string is parsed first, as check
// needs the parsed value.
RangeConversion::SlantRangeToGroundRange(double groundRangeOrigin, double slantRangeTime, const std::string& azimuthTime,
                                         const Numbers& groundToSlant)
    : groundRangeOrigin(groundRangeOrigin), slantRangeTime(slantRangeTime), groundToSlant(groundToSlant) {
    if (!this->azimuthTime.Set(azimuthTime) || !RangeConversion::check()) refuse();
}

RangeConversion* RangeConversion::NewSlantRangeToGroundRange(double groundRangeOrigin, double slantRangeTime,
                                                             const std::string& azimuthTime, const Numbers& groundToSlant) {
    return orNull([&] { return new SlantRangeToGroundRange(groundRangeOrigin, slantRangeTime, azimuthTime, groundToSlant); });
}

bool RangeConversion::check() {
    return !std::isnan(groundRangeOrigin) && slantRangeTime > tiny && azimuthTime.IsValid() && ValidateGroundToSlantRangeCoefficients();
}

double RangeConversion::GetSlantRangeOrigin() const {
    // An origin that was never set is NaN, fails this comparison and leads to the first
    // coefficient. For {800000, 0.5} the result is then 800000.
    if (slantRangeOrigin > 1e-10) return slantRangeOrigin;
    return groundToSlant.empty() ? NAN : groundToSlant.front();
}

bool RangeConversion::append(const Numbers& values, Numbers& list) {
    if (values.empty()) return false;
    // From {1, 2, NaN, 3} the values 1 and 2 are appended and the result is false. The 3 is
    // dropped because a coefficient's position gives it its meaning.
    const auto firstNaN = std::find_if(values.begin(), values.end(), [](double value) { return std::isnan(value); });
    list.insert(list.end(), values.begin(), firstNaN);
    return firstNaN == values.end();
}

double Generation::GetAverageSlantRangeOrigin() const {
    double sum = 0;
    for (const auto& record : conversions) {
        const double origin = record ? record->GetSlantRangeOrigin() : NAN;
        // One missing or unusable record makes the whole average NaN instead of being left out.
        // Origins of 800000 and 800010 give 800005.
        if (!(origin > 1e-10)) return NAN;
        sum += origin;
    }
    return conversions.empty() ? NAN : sum / double(conversions.size());
}

const RSDRecords::Texts& Generation::GetProductPolarizations() const {
    // Static, because the function returns a reference that must outlive the call.
    static const Texts none;
    return general ? general->GetProductPolarizations() : none;
}

// The argument is an index into the range conversion records, not an image line. A null record is
// answered like an index past the end.
std::string Generation::GetZeroDopplerAzimuthTimeOfLine(size_t record) const {
    return record < conversions.size() && conversions[record] ? conversions[record]->GetZeroDopplerAzimuthTime() : std::string();
}

bool Generation::AddChirp(const std::string& name, Chirp** chirp) {
    // The chirp is validated last, after the cheap tests. On false nothing is stored and the
    // caller still owns the chirp; a name that is in use is never overwritten.
    if (!chirp || !*chirp || name.empty() || chirps.contains(name) || !(*chirp)->Validate()) return false;
    chirps[name].reset(std::exchange(*chirp, nullptr));
    return true;
}

// If the azimuth looks are 0, the && ends there and range keeps the caller's value. GetWindowType,
// in contrast, fills both outputs first.
bool RSDRecords::SwathProcParams::GetNumberOfLooks(size_t& azimuth, size_t& range) const {
    return (azimuth = looksAzimuth) && (range = looksRange);
}

bool RSDRecords::SwathProcParams::GetWindowType(std::string& azimuth, std::string& range) const {
    azimuth = windowTypeAzimuth;
    range = windowTypeRange;
    return !azimuth.empty() && !range.empty();
}

bool RSDRecords::SwathProcParams::SetWindowType(const std::string& azimuth, const std::string& range) {
    return !azimuth.empty() && !range.empty() && (windowTypeAzimuth = azimuth, windowTypeRange = range, true);
}

bool RSDRecords::SwathProcParams::check() {
    // Applies one rule to both directions of a pair. Values that were never set are NaN and fail
    // each of the rules.
    const auto both = [](bool (*allowed)(double), const Pair& pair) { return allowed(pair.azimuth) && allowed(pair.range); };
    // Look overlaps may be 0, but bandwidths, looks and the scaling factor may not. Window
    // coefficients only have to be numbers. The swath name is not part of the test.
    return SARSensorUtil::IsSupportedSARSensor(sensor) && IsValidPolarizationBand() && both(above, lookBandwidth) &&
           both(notBelow, lookOverlap) && looksAzimuth && looksRange && both(above, processingBandwidth) && scalingFactor > 0 &&
           both(above, totalBandwidth) && both(any, windowCoefficient) && !windowTypeAzimuth.empty() && !windowTypeRange.empty();
}

// A band of "HH_HV" is split into "HH" and "HV", and every part must be a known polarisation. One
// unknown part makes the whole band invalid.
bool RSDRecords::SwathProcParams::IsValidPolarizationBand() const {
    Texts parts;
    return SARUtilString::Tokenize(SARSysCnst::DELIMITER_UNDERSCORE, band.c_str(), parts) &&
           std::all_of(parts.begin(), parts.end(), [](const std::string& part) { return SARUtil::IsValidPolarizationBand(part.c_str()); });
}

}
