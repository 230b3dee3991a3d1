/*
 * Holds the non-inline accessors, setters and validators of the support data of one radar product,
 * plus the factory functions for coordinate conversions. Lookups answer a missing key or index
 * with null or a shared empty string, so callers can chain them without checks. Setters test their
 * input before storing it, and several clear the old value when they reject the new one. Objects
 * handed in through a pointer to a pointer become owned here. The destructor frees those kept as
 * raw pointers, and smart pointers free the rest.
 */
#include "sar/supportdata/rsd.h"
#include <algorithm>
#include "sar/foundation/Band.h"

inline namespace tessarin {

namespace {

// Null if the map lacks the key.
template<typename Map, typename Key> const typename Map::mapped_type* find(const Map& map, const Key& key) {
    const auto found = map.find(key);
    return found == map.end() ? nullptr : &found->second;
}

// Returns a reference in both cases, so the text must outlive the caller's use of it; a map entry
// does so until it is erased or overwritten.
const std::string& textOr(const std::string* text) { return text ? *text : SARSysCnst::EMPTY_STR; }

template<typename Entry> bool takeOwnership(Entry** entry, auto& list) {
    if (!entry || !*entry) return false;
    list.emplace_back(*entry);
    *entry = nullptr;
    return true;
}

}

RSD::RSD() = default;

RSD::~RSD() {
    // Must run in the destructor's body, while the band maps and the flag that says which of them
    // owns the bands still exist.
    clearSourceBands();
    for (auto* conversion : coordinateConversions) delete conversion;
    OrbitStateVector::DeleteOrbitStateVectorList(orbitList);
}

const std::string& RSD::GetPolarizationString(size_t index) const {
    return index < polarizationList.size() ? polarizationList[index] : SARSysCnst::EMPTY_STR;
}

const std::string& RSD::GetPolarizationBandName(PolarizationBand band) {
    // In the order of the enum, with the fallback last: PolarizationDualHHVV is 4 and gives
    // "DUAL_HH_VV", while a value outside the enum, such as 20, gives index 11, "UNKNOWN".
    static const std::string names[] = {"C2", "C3", "C4", "DUAL_HH_HV", "DUAL_HH_VV", "DUAL_VH_VV", "FULL", "LCHCP", "RCHCP", "T3", "T4",
                                        "UNKNOWN"};
    return names[band >= PolarizationC2 && band <= PolarizationT4 ? size_t(band) : std::size(names) - 1];
}

const std::string& RSD::GetMetadata(const std::string& key) const { return textOr(find(metadataTexts, key)); }

RSD::SensorSpecificMetadata* RSD::GetMetadataObject(const std::string& key) const {
    const auto* object = find(metadataObjects, key);
    return object ? *object : nullptr;
}

const std::string& RSD::GetSensorSpecificMetadata(const char* key) const { return textOr(find(sensorSpecificMetadata, key)); }

// The result says whether the flag exists, not whether it is set; `value` stays untouched if it
// does not.
bool RSD::GetProcessingFlag(bool& value, const std::string& name) const {
    const bool* flag = find(processingFlags, name);
    return flag && (value = *flag, true);
}

SARSysCnst::DataType RSD::GetOutputDataType(const char* productName) const {
    // The null check comes first because the lookup converts the name to a std::string, which must
    // not be built from null.
    const auto* type = productName ? find(outputDataTypes, productName) : nullptr;
    return type ? *type : SARSysCnst::DataTypeInvalid;
}

// Unlike the Add methods, this accepts a pointer to null: it then deletes the current model and
// returns true.
bool RSD::SetTerrainModel(ITerrainModel** model) { return model && (terrainModel.reset(std::exchange(*model, nullptr)), true); }

const OrbitStateVector* RSD::GetOrbitStateVector(size_t index) const {
    // Individually added vectors take precedence; the interpolating object is asked only while
    // there are none.
    if (orbitList.empty()) return orbitStateVectors ? orbitStateVectors->GetOrbitStateVector(index) : nullptr;
    return index < orbitList.size() ? orbitList[index] : nullptr;
}

bool RSD::EnhanceOrbitStateVectors(double start, double end, int margin) {
    return orbitStateVectors && orbitStateVectors->EnhanceOrbitStateVectors(start, end, margin);
}

std::unique_ptr<RSD::DopplerCentroidCoefficients> RSD::GetDopplerCentroidCoefficients(const std::string&, size_t) const { return nullptr; }
bool RSD::GetDopplerCentroidCoefficientsList(const std::string&, List<DopplerCentroidCoefficients>&) const { return false; }
RSD::DopplerCentroidEstimate* RSD::GetDopplerCentroidEstimate(const std::string&, size_t) { return nullptr; }

bool RSD::GetImageOrientationInformation(bool& flippedLeftRight, bool& flippedTopBottom, SatellitePassDirection& pass, TimeOrdering& lines,
                                         TimeOrdering& samples) const {
    flippedLeftRight = flippedTopBottom = false;
    pass = satellitePassDirectionCode;
    lines = samples = OrderIncreasing;
    return true;
}

const RSD::GeographicInformation::EllipsoidParameters* RSD::GetEllipsoidParameters() const {
    return imageReferenceAttributes ? imageReferenceAttributes->GetEllipsoidParameters() : nullptr;
}

const RSD::GeographicInformation::MapProjection* RSD::GetMapProjection() const {
    return imageReferenceAttributes ? imageReferenceAttributes->GetMapProjection() : nullptr;
}

const RSD::GeographicInformation::RationalFunctions* RSD::GetRationalFunctions() const {
    return imageReferenceAttributes ? imageReferenceAttributes->GetRationalFunctions() : nullptr;
}

CoordinateConversion* RSD::GetCoordinateConversion(size_t index) const {
    return index < coordinateConversions.size() ? coordinateConversions[index] : nullptr;
}

const RSD::Numbers& RSD::GetCoordConversionGR2SRCoefficients(size_t) const {
    // Static because the caller gets a reference, which must remain valid after the return.
    static const Numbers none;
    return none;
}

// The qualified call bypasses virtual dispatch. A family that overrides only the ground-to-slant
// method thus still gets an empty list here, not coefficients for the opposite direction.
const RSD::Numbers& RSD::GetCoordConversionSR2GRCoefficients(size_t index) const { return RSD::GetCoordConversionGR2SRCoefficients(index); }

bool RSD::AddAntennaPattern(AntennaPattern** pattern) { return takeOwnership(pattern, antennaPatterns); }
bool RSD::AddCoordinateConversionObject(CoordinateConversion** conversion) { return takeOwnership(conversion, coordinateConversions); }
bool RSD::AddOrbitStateVectorObject(OrbitStateVector** vector) { return takeOwnership(vector, orbitList); }
bool RSD::AddMeasurementFile(const std::string& name) { return !name.empty() && (measurementFileNames.push_back(name), true); }

// An empty input keeps the old list, but one with only empty strings clears it and returns false.
// {"HH", "", "HV"} gives two entries.
bool RSD::PopulatePolarizationList(const std::vector<std::string>& polarizations) {
    if (polarizations.empty()) return false;
    polarizationList.clear();
    std::copy_if(polarizations.begin(), polarizations.end(), std::back_inserter(polarizationList),
                 [](const std::string& polarization) { return !polarization.empty(); });
    return !polarizationList.empty();
}

bool RSD::SetAntennaPointingDirection(const std::string& direction) {
    return setDirection(direction, antennaPointingDirection) || (antennaPointingDirection.clear(), false);
}

bool RSD::SetAscendingNodeTime(const std::string& utc) {
    UTCTime time;
    // Text and MJD are assigned only after the conversion succeeds, so they continue to describe
    // the same moment.
    if (!time.Set(utc)) return false;
    ascendingNodeTime = time.text;
    ascendingNodeTimeMJD = time.mjd;
    return true;
}

// No stored time counts as success. The copy keeps the argument independent of the field that the
// call overwrites.
bool RSD::SetAscendingNodeTime() { return ascendingNodeTime.empty() || SetAscendingNodeTime(std::string(ascendingNodeTime)); }

bool RSD::SetLineSampleOffsetValues(double line, double sample) {
    return !std::isnan(line) && !std::isnan(sample) && (offsetLine = line, offsetSample = sample, true);
}

bool RSD::SetMetadataVerion(const std::string& version) { return setText(trimmed(version), metadataVersion); }

bool RSD::SetSatellitePassDirection(const std::string& direction) {
    // Reset first, so that text matching neither direction leaves the code unknown and the stored
    // string empty.
    satellitePassDirectionCode = PassUnknown;
    if (SARUtilString::Compare(true, direction, SARSysCnst::PASS_ASCENDING) == 0) satellitePassDirectionCode = PassAscending;
    if (SARUtilString::Compare(true, direction, SARSysCnst::PASS_DESCENDING) == 0) satellitePassDirectionCode = PassDescending;
    const bool isKnown = satellitePassDirectionCode != PassUnknown;
    satellitePassDirection = isKnown ? direction : std::string();
    return isKnown;
}

bool RSD::SetSensorCode() {
    // Needs the platform to be set beforehand, and overwrites the earlier code even if the sensor
    // is unsupported.
    sensorCode = SARSensorUtil::IsSupportedSARSensor(platform.c_str());
    return sensorCode != SARSysCnst::SensorUnsupported;
}

bool RSD::SetSensorSpecificMetadata(const char* key, const char* value, bool) {
    return key && *key && value && (sensorSpecificMetadata[key] = value, true);
}

bool RSD::SetStartAndEndTimes(const std::string& start, const std::string& stop) {
    // Stored before validation because SetStartAndEndTimeMJDs takes no arguments; a failure
    // therefore has to clear both strings again.
    startTime = start;
    stopTime = stop;
    if (!start.empty() && !stop.empty() && SetStartAndEndTimeMJDs()) return true;
    startTime.clear();
    stopTime.clear();
    return false;
}

bool RSD::ValidateNumberOfLinesAndSamples() {
    // One bad size invalidates both: 1 line and 5000 samples become 0 and 0.
    return (numberOfLines >= 2 && numberOfSamples >= 2) || (numberOfLines = numberOfSamples = 0, false);
}

bool RSD::ValidateDataReqSpecialHandlingSettings() {
    // Required handling needs instructions; otherwise leftover instructions are discarded, so this
    // check can change the object.
    if (dataRequiredSpecialHandling) return !dataSpecialHandlingInstructions.empty();
    dataSpecialHandlingInstructions.clear();
    return true;
}

CoordinateConversion* CoordinateConversionFactory::NewCoordinateConversion(const RSD* rsd) {
    // The virtual call lets the product's family choose the type. The caller owns the result until
    // it passes it to AddCoordinateConversionObject.
    return rsd ? rsd->NewCoordinateConversion() : nullptr;
}

bool CoordinateConversionFactory::DeleteCoordinateConversion(CoordinateConversion** conversion) {
    if (conversion) delete std::exchange(*conversion, nullptr);
    return true;
}

}
