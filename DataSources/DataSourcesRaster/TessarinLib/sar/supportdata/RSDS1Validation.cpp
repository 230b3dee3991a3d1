// Validation of Sentinel-1 products, their numbers of looks, and the geometry derived from their tie points.
#include "sar/supportdata/RSDS1.h"

// Decides whether a loaded Sentinel-1 product can be used, and derives further members on the way.
// ValidateInputs leads: the base class and a flag come first, then looks, calibration, single
// values and finally lists, and a refusal ends the sequence. These steps also write members, so
// their order matters: the lists are judged by isSLC, which ValidateProductType sets from the
// pixel value. The tie point grids supply corners, scene centre, headings and incidence angles,
// and the getters fall back to NaN or the base class where an entry is missing.
inline namespace tessarin {

// A flag missing in the product matches neither value, so hasFlag(name, false) is not the negation
// of hasFlag(name, true).
bool RSDS1::hasFlag(const char* name, bool value) const {
    const auto flag = processingFlags.find(name);
    return flag != processingFlags.end() && flag->second == value;
}

bool RSDS1::ValidateInputs(bool strict) {
    if (!RSD::ValidateInputs(strict) || !hasFlag("bistaticDelayCorrectionApplied", true)) return false;
    // The result is not tested: without processing sets the averages stay 0, and GetENL then gives
    // NaN for a detected image.
    ComputeAverageLooks();
    if (requiredMeasurementData) {
        if (inputRasters.empty() || (measurementDataCalibrationRequired && !validateCalibration())) return false;
        // Values and lists have passed in an earlier call at this point, so they need not be gone
        // through again.
        if (measurementDataCalibrationRequired && inputsValidated) return true;
    }
    return inputsValidated = validateValues(strict) && validateLists(strict);
}

// Bands must exist exactly when the product is calibrated. A missing flag is entered as false:
// with no bands, false != true passes; with bands, false != false fails. The bands of a calibrated
// product must all be non-null.
bool RSDS1::validateCalibration() {
    const bool calibrated = processingFlags.try_emplace("calibrated", false).first->second;
    return calibrated != sourceBands.empty() &&
           std::all_of(sourceBands.begin(), sourceBands.end(), [](const auto& entry) { return entry.second != nullptr; });
}

bool RSDS1::validateValues(bool strict) {
    if (acquisitionMode.empty() || productName.empty() || (missionId != "S1A" && missionId != "S1B" && missionId != "S1C")) return false;
    orbitInclination = 98.18;
    revolutionsPerDay = 175.0 / 12;
    // isGroundRange comes from ValidateProductType, so the flag has to be true for GRD and false
    // for SLC.
    if (!hasFlag("srgrConversionApplied", isGroundRange) || (productType != "GRD" && productType != "SLC") || startTime.empty() ||
        stopTime.empty() || !SARUtil::IsSupportedSentinel1ProductLevel(productLevel) ||
        !SARUtil::IsValidSwathCode(swath, sensorCode, nullptr))
        return false;
    numberOfSubswaths = 1;
    productDescription = "Sentinel-1 " + acquisitionMode + " " + productLevel + " " + productType + " Product";
    satelliteName = platform + missionId.back();
    if (!ValidateAntennaPointingDirection() || !ValidateNumberOfLinesAndSamples() || !ValidatePixelValue() ||
        !ValidateSatellitePassDirection())
        return false;
    // Flying south and looking right, or north and looking left, the radar looks west, so the
    // orbit lies east of the scene. Other combinations keep the present value.
    if ((satellitePassDirection == "Descending" && antennaPointingDirection == "Right") ||
        (satellitePassDirection == "Ascending" && antennaPointingDirection == "Left"))
        orbitOnWest = false;
    if (pixelDataType == SARSysCnst::DataTypeInvalid) {
        if (outputPixels == "16 bit Signed Integer") pixelDataType = SARSysCnst::DataTypeInt16;
        else if (outputPixels == "16 bit Unsigned Integer") pixelDataType = SARSysCnst::DataTypeUInt16;
        else return false;
    }

    // Sizes out of range become the minimum even if the image is smaller: with 2000 samples each
    // preferred width ends up as 4096.
    if (preferTileSizeColumn < 4096 || preferTileSizeColumn > size_t(numberOfSamples)) preferTileSizeColumn = 4096;
    if (preferTileSizeRow < 1024 || preferTileSizeRow > size_t(numberOfLines)) preferTileSizeRow = 1024;
    // The negated comparisons also catch NaN. An overlap of 0 is kept, while a factor of 0 is
    // replaced.
    if (!(baseTileOverlap >= 0)) baseTileOverlap = 0.1;
    if (!(defaultDEMOverSamplingFactor > 0)) defaultDEMOverSamplingFactor = 1;
    if (!(demOverSamplingMultiplier > 0)) demOverSamplingMultiplier = 1.5;

    // NaN fails all these comparisons. zeroDopplerMinusAcqTime may be zero or negative, so only
    // NaN is refused there. A missing terrain model matters only if strict and requiredTerrainData
    // are both set.
    return absoluteOrbit > 0 && relativeOrbit > 0 && orbitCycle > 0 && sliceNumber > 0 && missionDataTakeId > 0 && azimuthFrequency > 0 &&
           azimuthTimeIntervalSeconds > 0 && radarFrequency > 0 && rangeSamplingRate > 0 && slantRangeTime > 0 &&
           !std::isnan(zeroDopplerMinusAcqTime) && incidenceAngleMidSwath >= 0 && incidenceAngleMidSwath <= 90 &&
           std::abs(platformHeading) <= 180 && (!strict || terrainModel || !requiredTerrainData);
}

bool RSDS1::validateLists(bool strict) {
    const auto allOf = [](const auto& list, auto&& test) { return std::all_of(list.begin(), list.end(), test); };
    const auto isAbove0 = [](double value) { return value > 0; };
    const auto isNamed = [](const std::string& name) { return !name.empty(); };
    const size_t count = polarizationList.size();  // products specify one spacing, which is in the lists twice
    if (!count || terrainHeightInputs.empty() || azimuthPixelSpacings.size() < count || rangePixelSpacings.size() < count ||
        measurementFileNames.size() < count || orbitList.size() < 8 || !grid || !allOf(sourceBandNames, isNamed))
        return false;
    if (strict && (!allOf(azimuthPixelSpacings, isAbove0) || !allOf(rangePixelSpacings, isAbove0) || !allOf(measurementFileNames, isNamed)))
        return false;
    if (!allOf(antennaPatterns, [](const auto& pattern) { return pattern && pattern->Validate(); }) ||
        !allOf(orbitList, [](const auto* vector) { return vector && vector->IsValid(); }))
        return false;
    // Only SLC products can do without conversions; where some exist, all need the same non-zero
    // number of coefficients as the first.
    if (coordinateConversions.empty()) return isSLC;
    const size_t coefficients = coordinateConversions[0]->GetSR2GRCoefficientsVectorSize();
    return slantRangeToGroundRangeCoeffsExist = coefficients && allOf(coordinateConversions, [&](const CoordinateConversion* conversion) {
               return conversion->IsValid() && conversion->GetSR2GRCoefficientsVectorSize() == coefficients;
           });
}

// Types other than GRD and SLC pass here with isSLC and isGroundRange unchanged; validateValues
// refuses them.
bool RSDS1::ValidateProductType() {
    if (!ValidatePixelValue()) return false;
    const bool isComplex = pixelValue == "Complex";
    if (productType != "GRD" && productType != "SLC") return true;
    if (isComplex != (productType == "SLC")) return false;
    isSLC = isComplex;
    isGroundRange = !isComplex;
    sampleType = isComplex ? "COMPLEX" : "DETECTED";
    return true;
}

// An invalid name returns false and leaves the present swath; the comma expression assigns only
// after the test has passed.
bool RSDS1::SetSwath(const std::string& name) {
    return SARUtil::IsValidSwathCode(name, SARSysCnst::SensorSentinel1, nullptr) && (swath = name, true);
}

bool RSDS1::ComputeAveragePRF() {
    RSD::ComputeAveragePRF();  // NaN if one is missing in the product
    return true;
}

bool RSDS1::ComputeAverageLooks() {
    // Cleared first because each validation calls this again; try_emplace below would otherwise
    // keep old bandwidths.
    averageAzimuthLooks = averageRangeLooks = 0;
    averageLooksPerSwath.clear();
    azimuthProcessingBandwidths.clear();
    rangeProcessingBandwidths.clear();
    size_t azimuthSum = 0, rangeSum = 0, count = 0;
    for (const auto& [name, sets] : swathProcessingParams) {
        size_t azimuth = 0, range = 0;
        for (const auto& [key, set] : sets) {  // all sets are valid, so they have looks
            azimuthProcessingBandwidths.try_emplace(name, set->GetProcessingBandWidthAzimuth());
            rangeProcessingBandwidths.try_emplace(name, set->GetProcessingBandWidthRange());
            azimuth += set->GetNumberOfLooksAzimuth();
            range += set->GetNumberOfLooksRange();
        }
        averageLooksPerSwath[name] = {azimuth / sets.size(), range / sets.size()};
        azimuthSum += azimuth;
        rangeSum += range;
        count += sets.size();
    }
    if (!count) return false;
    // Weighted by sets, not by swaths, and rounded down: two sets with 1 look in one swath and one
    // set with 5 in another give 7 / 3 = 2, where the mean of the swath means would be 3.
    averageAzimuthLooks = azimuthSum / count;
    averageRangeLooks = rangeSum / count;
    return true;
}

// The looks must match a row exactly, along with the mode: 1 by 5 looks in IW give 4.4, but in EW
// no row fits and the result is NaN.
double RSDS1::GetENL() const {
    if (isSLC) return 1;
    const auto found = averageLooksPerSwath.find(swath);  // images merged of several swaths have no entry
    const auto looks = found == averageLooksPerSwath.end() ? std::pair(averageAzimuthLooks, averageRangeLooks) : found->second;
    static constexpr struct {
        const char* mode;
        size_t azimuth, range;
        double enl;
    } table[] = {{"EW", 1, 3, 2.7}, {"EW", 2, 6, 10.7}, {"IW", 1, 5, 4.4},     {"IW", 5, 22, 81.8},
                 {"SM", 2, 2, 3.7}, {"SM", 6, 6, 29.7}, {"SM", 22, 22, 398.4}, {"WV", 13, 13, 123.7}};
    for (const auto& row : table)
        if (looks == std::pair(row.azimuth, row.range) && SARUtilString::Compare(true, acquisitionMode, row.mode) == 0) return row.enl;
    return NAN;
}

bool RSDS1::GetTiePointGridDimension(size_t& rows, size_t& columns) const {
    rows = columns = 0;
    return grid && grid->GetTiePointGridDimension(rows, columns) && rows && columns;
}

// Far and last corners are read at the counts themselves, one past the last pixel, so the grids
// have to accept these positions.
bool RSDS1::PopulateFirstAndLastNearFarLatLon() {
    const auto *latitudes = GetTiePointGridLatitude(), *longitudes = GetTiePointGridLongitude();
    if (!latitudes || !longitudes) return false;
    const auto read = [&](int64_t line, int64_t sample, double& latitude, double& longitude) {
        latitude = latitudes->GetPixelValue(size_t(line), size_t(sample));
        longitude = longitudes->GetPixelValue(size_t(line), size_t(sample));
    };
    read(0, numberOfSamples, firstFarLatitude, firstFarLongitude);
    read(0, 0, firstNearLatitude, firstNearLongitude);
    read(numberOfLines, numberOfSamples, lastFarLatitude, lastFarLongitude);
    read(numberOfLines, 0, lastNearLatitude, lastNearLongitude);
    return true;
}

bool RSDS1::SetCenterLatLonAndCenterHeading() {
    const auto* geocoding = GetTiePointGeocoding();
    const double line = double(numberOfLines / 2), sample = double(numberOfSamples / 2);
    double latitude = NAN, longitude = NAN, nextLatitude = NAN, nextLongitude = NAN;
    if (!geocoding || !geocoding->GetGeoPosition(line, sample, latitude, longitude) ||
        !geocoding->GetGeoPosition(line + 100, sample, nextLatitude, nextLongitude))
        return false;
    const auto heading = ComputeDistanceAndHeading(latitude, longitude, nextLatitude, nextLongitude);
    if (!heading) return false;
    sceneHeading = heading->forwardAzimuth;
    sceneReverseHeading = heading->reverseAzimuth;
    sceneCentreLatitude = latitude;
    sceneCentreLongitude = longitude;
    return true;
}

bool RSDS1::SetNearAndFarIncidenceAngle() {
    const auto* angles = GetTiePointGridIncidenceAngle();
    if (!angles) return false;
    incidenceAngleFarRange = angles->GetPixelValue(size_t(numberOfLines / 2), size_t(numberOfSamples));
    incidenceAngleNearRange = angles->GetPixelValue(size_t(numberOfLines / 2), 0);
    return RSD::SetNearAndFarIncidenceAngle();
}

double RSDS1::GetCoordinateConversionAzimuthTimeMJD(size_t index) const {
    const auto* conversion = GetCoordinateConversion(index);
    return conversion ? conversion->GetAzimuthTimeMJD() : NAN;
}

// Returns a reference, so a missing conversion needs an existing object to refer to, which the
// base class supplies.
const RSD::Numbers& RSDS1::GetCoordConversionGR2SRCoefficients(size_t index) const {
    const auto* conversion = GetCoordinateConversion(index);
    return conversion ? conversion->GetGR2SRCoefficients() : RSD::GetCoordConversionGR2SRCoefficients(index);
}

const RSD::Numbers& RSDS1::GetCoordConversionSR2GRCoefficients(size_t index) const {
    const auto* conversion = GetCoordinateConversion(index);
    return conversion ? conversion->GetSR2GRCoefficients() : RSD::GetCoordConversionSR2GRCoefficients(index);
}

}
