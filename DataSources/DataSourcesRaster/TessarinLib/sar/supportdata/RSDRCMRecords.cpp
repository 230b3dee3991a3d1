// Copies the metadata of RCM products, and checks them against the rules of the format.
#include <algorithm>
#include <stdexcept>
#include "sar/foundation/OrNull.h"
#include "sar/supportdata/RSDRCM.h"

inline namespace tessarin {

namespace {

// Reports a broken rule by an exception, so that a constructor can refuse its node halfway.
// makeRecord() turns it into a null pointer, while a nested record built by std::make_unique lets
// it pass and so brings down the record around it.
void require(bool condition) {
    if (!condition) throw std::invalid_argument("ERROR: Invalid input argument(s).");
}

template <class Node> const Node& needed(const Node* node) {
    require(node);
    return *node;
}

// Gives null where the constructor throws, as the test of NewSourceAttributesRCM() with a single
// line shows.
template <class Record, class... Arguments> std::unique_ptr<Record> makeRecord(const Arguments&... arguments) {
    return orNull([&] { return std::make_unique<Record>(arguments...); });
}

template <class List> bool isOneOf(const std::string& text, const List& list) {
    return std::any_of(std::begin(list), std::end(list), [&](const char* entry) { return text == entry; });
}
// A list in braces cannot be deduced as List, hence this overload. The explicit template argument
// picks the template above; a plain call would choose this function again and recurse without end.
bool isOneOf(const std::string& text, std::initializer_list<const char*> list) { return isOneOf<decltype(list)>(text, list); }

// The acceleration of a satellite in the Earth-fixed frame: by the gravity of the flattened Earth, and by its rotation.
PosVector accelerationOf(const OrbitStateVector& satellite) {
    // In metres and seconds. oblateness already holds the square of the equatorial radius, so that
    // dividing it by radius2 gives a plain number, about 0.00135 at a radius of 7000 km.
    constexpr double gravity = 3.986004418e14, oblateness = 1.5 * 1.08263e-3 * 6378137 * 6378137, rotation = 7.292115e-5;
    const auto& [x, y, z] = satellite.GetPosition();
    const auto& [vx, vy, vz] = satellite.GetVelocity();
    const double radius2 = x * x + y * y + z * z, pull = -gravity / (radius2 * std::sqrt(radius2)), latitudeTerm = 5 * z * z / radius2;
    const double factor = pull * (1 + oblateness / radius2 * (1 - latitudeTerm)) + rotation * rotation;
    // The terms with vy and vx are the Coriolis acceleration, and rotation * rotation in factor is
    // the centrifugal one. The Earth turns about z, so z gets neither of them.
    return {x * factor + 2 * rotation * vy, y * factor - 2 * rotation * vx, z * pull * (1 + oblateness / radius2 * (3 - latitudeTerm))};
}

// Replaces the velocities by those of the free-flight trajectory that fits the positions best. The products' own are off by up to 0.4 m/s:
// points seen at right angles to them would be displaced by 60 m.
void fitVelocities(std::vector<OrbitStateVector*>& vectors) {
    // A position is taken as p0 + v0 * seconds + offset, where offset follows from the
    // accelerations alone. Without it, each coordinate runs along a straight line, whose slope v0
    // comes from a least-squares fit.
    struct Fall { double seconds; PosVector offset, velocity; };  // since the first vector, relative to uniform motion with its velocity
    std::vector<Fall> falls{{0, {0, 0, 0}, {0, 0, 0}}};
    double meanTime = 0, squareSum = 0;
    for (size_t i = 1; i < vectors.size(); ++i) {
        const double step = (vectors[i]->GetTimeMJD() - vectors[i - 1]->GetTimeMJD()) * 86400;
        const PosVector a0 = accelerationOf(*vectors[i - 1]), a1 = accelerationOf(*vectors[i]);
        const auto [seconds, offset, velocity] = falls.back();
        // Between two vectors the acceleration is taken to run linearly from a0 to a1, and is
        // integrated once for the velocity and twice for the offset. A constant 6 m/s^2 over 2 s
        // adds 12 m/s and 12 m.
        falls.push_back({seconds + step, offset + velocity * step + (a0 * 2 + a1) * (step * step / 6), velocity + (a0 + a1) * (step / 2)});
        meanTime += falls.back().seconds / double(vectors.size());
    }
    PosVector weightedSum(0, 0, 0);
    for (size_t i = 0; i < vectors.size(); ++i) {
        // Counted from their mean, the seconds add up to zero as weights, so the unknown p0 drops
        // out of the sum.
        const double seconds = falls[i].seconds - meanTime;
        weightedSum = weightedSum + (vectors[i]->GetPosition() - falls[i].offset) * seconds;
        squareSum += seconds * seconds;
    }
    for (size_t i = 0; i < vectors.size(); ++i) {
        const auto& [x, y, z] = vectors[i]->GetPosition();
        // The quotient is the fitted velocity at the first vector, to which the change since then
        // is added. If all times are equal, it is 0 / 0 and thus NaN.
        const auto [vx, vy, vz] = weightedSum / squareSum + falls[i].velocity;
        // Time and position stay as they are. falls is complete by now, so replacing vectors one
        // by one does not disturb the fit. The list owns its vectors: the old one is deleted once
        // its successor is stored, and stays if there is none.
        auto* const newVector = OrbitStateVector::NewOrbitStateVector(vectors[i]->GetTimeMJD(), x, y, z, vx, vy, vz);
        if (newVector) delete std::exchange(vectors[i], newVector);  // vectors of the same time cannot be fitted
    }
}

bool isDigit(char c) { return c >= '0' && c <= '9'; }
bool isNameCharacter(char c) { return isDigit(c) || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' || c == '-'; }
// Both limits are allowed lengths themselves. An empty text is refused only through minLength,
// since std::all_of is true for no characters.
bool isName(const std::string& text, size_t minLength, size_t maxLength) {
    return text.size() >= minLength && text.size() <= maxLength && std::all_of(text.begin(), text.end(), isNameCharacter);
}

bool isCoefficientCount(size_t count) { return count >= 1 && count <= 5; }

}

bool RSDRCM::IsValidProductType(const std::string& type) { return isOneOf(type, {"GCC", "GCD", "GRC", "GRD", "MLC", "SLC"}); }

bool RSDRCM::IsPolarizationSupportedBySensor(const std::string& polarization) { return isOneOf(polarization, c_validPolarizations); }

// An unknown type is an error and not just false, so that it cannot pass for an image that is
// never flipped.
bool RSDRCM::IsImageFlippable(const std::string& productType) {
    if (!IsValidProductType(productType)) throw std::invalid_argument("ERROR: Invalid input argument.");
    return productType != "GCC" && productType != "GCD";
}

// Source

RSDRCM::RadarParametersRCM::RadarParametersRCM(const MetadataUtil::RCMRadarParameters& node) {
    SetAntennaPointingDirection(node.GetAntennaPointing());
    SetRadarCenterFrequency(node.GetRadarCenterFrequency());
    require(Validate());
}

bool RSDRCM::RadarParametersRCM::ValidateAntennaPointingDirection() const {
    return GetAntennaPointingDirection() == SARSysCnst::ANTENNA_POINTING_RIGHT;
}

RSDRCM::OrbitInformationRCM::OrbitInformationRCM(const MetadataUtil::RCMOrbitInformation& node, const std::string& timeFirstLine,
                                                 size_t lines) {
    require(SetNumBerOfLine(lines) && SetTimeFirstLine(timeFirstLine));
    SetIsSatelliteWithinOrbitTubeTo(node.GetWithinOrbitTube());
    SetOrbitDataFileName(node.GetOrbitDataFileName());
    SetOrbitDataSource(node.GetOrbitDataSource());
    SetPassDirection(node.GetPassDirection());
    require(PopulateOrbitStateVectors(node) && Validate());
}

// Copies the vectors, corrects their velocities and fills up short orbits. It fails on an empty
// list, a missing vector or one that OrbitStateVector refuses; those copied until then stay in
// stateVectors.
bool RSDRCM::OrbitInformationRCM::PopulateOrbitStateVectors(const MetadataUtil::RCMOrbitInformation& node) {
    for (const auto* from : node.GetStateVectors()) {
        auto* vector = from ? OrbitStateVector::NewOrbitStateVector(from->GetTimeMJD(), from->GetPositionX(), from->GetPositionY(),
                                                                    from->GetPositionZ(), from->GetVelocityX(), from->GetVelocityY(),
                                                                    from->GetVelocityZ())
                            : nullptr;
        if (!vector) return false;
        stateVectors.push_back(vector);
    }
    const size_t count = stateVectors.size();
    // One or two vectors keep the velocities of the product. The fit comes before the enhancement
    // below, which is thus given the corrected velocities.
    if (count > 2) fitVelocities(stateVectors);
    if (count == 0 || count >= 8) return count > 0;
    // Only one to seven vectors get here. The last argument is 4 for one vector, 3 for three and 1
    // for seven: twice that number plus the count makes 9 or 10.
    return OrbitStateVectors::EnhanceOrbitStateVectorsInPlace(stateVectors, stateVectors.front()->GetTimeMJD(),
                                                              stateVectors.back()->GetTimeMJD(), int(8 - count) / 2 + 1);
}

bool RSDRCM::OrbitInformationRCM::check() {
    return !GetOrbitDataFileName().empty() && isOneOf(GetOrbitDataSource(), {"Definitive", "Downlinked", "Predicted"}) &&
           ValidateOrbitStateVectors() && SARUtil::IsValidSatellitePassDirection(GetPassDirection());
}

// The attitude node must be there, but nothing is copied from it: the record stays as its base
// class builds it, and its check() accepts that. The raw data attributes of the source are treated
// in the same way.
RSDRCM::OrbitAndAttitudeRCM::OrbitAndAttitudeRCM(const MetadataUtil::RCMOrbitAndAttitude& node, const std::string& timeFirstLine,
                                                 size_t lines) {
    struct Attitude : AttitudeInformation {
        bool check() override { return true; }
    };
    needed(node.GetAttitudeInformation());
    attitude = std::make_unique<Attitude>();
    orbit = std::make_unique<OrbitInformationRCM>(needed(node.GetOrbitInformation()), timeFirstLine, lines);
}

std::unique_ptr<RSDRCM::SourceAttributesRCM>
RSDRCM::SourceAttributesRCM::NewSourceAttributesRCM(const MetadataUtil::RCMSourceAttributes& node, size_t lines) {
    return makeRecord<SourceAttributesRCM>(node, lines);
}

RSDRCM::SourceAttributesRCM::SourceAttributesRCM(const MetadataUtil::RCMSourceAttributes& node, size_t lines)
    : beamModeVersion(node.GetBeamModeVersion()), beamModeDefinitionId(node.GetBeamModeDefinitionId()),
      beamMode(trimmed(node.GetBeamMode())), beamModeMnemonic(trimmed(node.GetBeamModeMnemonic())),
      downlinkSegmentId(trimmed(node.GetDownlinkSegmentId())), facilityId(trimmed(node.GetInputDatasetFacilityId())) {
    struct RawData : RawDataAttributes {
        bool check() override { return true; }
    };
    rawDataStart.Set(trimmed(node.GetRawDataStartTime()));
    SetPolarizationDataMode(node.GetPolarizationDataMode());
    SetSatellite(node.GetMissionID());
    SetSensor(node.GetSensor());
    // Validate() comes before the orbit is built, because the orbit takes the start of the raw
    // data as the time of its first line.
    require(lines >= 2 && Validate());
    orbitAndAttitude = std::make_unique<OrbitAndAttitudeRCM>(needed(node.GetOrbitAndAttitude()), rawDataStart.text, lines);
    radarParameters = std::make_unique<RadarParametersRCM>(needed(node.GetRadarParameters()));
    needed(node.GetRawDataAttributes());
    rawDataAttributes = std::make_unique<RawData>();
}

// More than a check: SplitDownlinkSegmentID() also fills dataSegmentId and
// uniqueDownlinkSegmentId. It stands behind &&, so they are set only once the conditions before it
// hold.
bool RSDRCM::SourceAttributesRCM::check() {
    return rawDataStart.IsValid() && !beamMode.empty() && beamModeVersion >= 0 && beamModeDefinitionId >= 0 &&
           beamModeDefinitionId <= UINT32_MAX && isName(beamModeMnemonic, 2, 16) && SplitDownlinkSegmentID() && isName(facilityId, 1, 36) &&
           isOneOf(polarizationDataMode, {"Compact", "Dual Co/Cross", "Dual HH-VV", "Quad", "Single"}) && ValidateSatellite() &&
           sensor == "SAR";
}

// Splits at the first underscore: "12_a_b" gives the number 12 and the id "a_b". The shortest form
// is a digit, the underscore and one more character, hence the minimum of 3.
bool RSDRCM::SourceAttributesRCM::SplitDownlinkSegmentID() {
    const size_t end = downlinkSegmentId.find('_');
    // An underscore at the start must fail here, because std::all_of below would be true for an
    // empty number.
    if (!isName(downlinkSegmentId, 3, 36) || end == std::string::npos || end == 0 || end + 1 == downlinkSegmentId.size()) return false;
    const std::string number = downlinkSegmentId.substr(0, end);
    uniqueDownlinkSegmentId = downlinkSegmentId.substr(end + 1);
    // The digits are checked first, so a sign never reaches ToInteger(): "-1_a" is a name, but not
    // an id. uniqueDownlinkSegmentId has already changed when this fails.
    return std::all_of(number.begin(), number.end(), isDigit) && SARUtilString::ToInteger(number.c_str(), dataSegmentId) &&
           dataSegmentId >= 0;
}

bool RSDRCM::SourceAttributesRCM::ValidateSatellite() const {
    const char* const satellites[] = {"RCM-1", "RCM-2", "RCM-3"};
    // Case is ignored, so "rcm-2" passes, and satellite keeps that spelling.
    return std::any_of(std::begin(satellites), std::end(satellites),
                       [&](const char* name) { return SARUtilString::Compare(true, satellite, name) == 0; });
}

// Processing

using Generation = RSDRCM::ImageGenerationParametersRCM;

Generation::GeneralProcessingInfoRCM::GeneralProcessingInfoRCM(const MetadataUtil::RCMGeneralProcessingInformation& node)
    : GeneralProcessingInfo(node.GetProcessingFacility(), node.GetProcessingMode(), node.GetProcessingPriority(), node.GetProcessingTime(),
                            node.GetProductType(), node.GetSoftwareVersion(), node.GetPolarizationsInProduct()) {
    require(Validate());
}

// Mode and priority may be empty, but a given one must match a word of its list exactly. The
// polarisations need the separate test for an empty list, which std::all_of would accept.
bool Generation::GeneralProcessingInfoRCM::check() {
    const auto& poles = GetProductPolarizations();
    return !poles.empty() && std::all_of(poles.begin(), poles.end(), IsPolarizationSupportedBySensor) &&
           isName(GetProcessingFacilityName(), 1, 36) && isOneOf(GetProcessingMode(), {"", "Expedited", "NRT", "Standard"}) &&
           isOneOf(GetProcessingPriority(), {"", "High", "Low", "Medium"}) && IsValidProductType(GetProductType()) &&
           !GetSoftwareVersion().empty();
}

Generation::SARProcessingInfoRCM::SARProcessingInfoRCM(const MetadataUtil::RCMSarProcessingInformation& node) {
    SetNumberOfLinesProcessed(node.GetNumberOfLinesProcessed());
    SetZeroDopplerTimeFirstLine(node.GetZeroDopplerTimeFirstLine());
    SetZeroDopplerTimeLastLine(node.GetZeroDopplerTimeLastLine());
    require(Validate());
}

bool Generation::SARProcessingInfoRCM::check() {
    return !linesProcessed.empty() && linesProcessed.size() <= 4 &&
           std::all_of(linesProcessed.begin(), linesProcessed.end(),
                       [](const auto& entry) { return IsPolarizationSupportedBySensor(entry.first) && entry.second >= 2; }) &&
           ValidateZeroDopplerTimeFirstAndLastLines();
}

// The last line may be earlier than the first, as in an ascending product with its latest line on
// top. Equal times are refused, as they would leave no interval between the lines.
bool Generation::SARProcessingInfoRCM::ValidateZeroDopplerTimeFirstAndLastLines() const {
    return firstLine.IsValid() && lastLine.IsValid() && firstLine.mjd != lastLine.mjd;
}

Generation::SlantRangeToGroundRangeRCM::SlantRangeToGroundRangeRCM(const MetadataUtil::RCMSlantRangeToGroundRange& node)
    : SlantRangeToGroundRange(node.GetGroundRangeOrigin(), node.GetSlantRangeTimeToFirstRangeSample(), node.GetZeroDopplerAzimuthTime(),
                              node.GetGroundToSlantRangeCoefficients()) {
    const auto& coefficients = GetGroundRangeToSlantRangeCoefficients();
    // The constant term of the polynomial is the slant range at the ground range origin: 750000,
    // 0.4 and 1e-7 give 750000. The order of the conditions keeps front() away from an empty list.
    require(!coefficients.empty() && coefficients.size() <= 13 && holdsNoNaN(coefficients) && SetSlantRangeOrigin(coefficients.front()));
}

std::unique_ptr<Generation> Generation::NewImageGenerationParametersRCM(const MetadataUtil::RCMImageGenerationParameters& node) {
    return makeRecord<ImageGenerationParametersRCM>(node);
}

Generation::ImageGenerationParametersRCM(const MetadataUtil::RCMImageGenerationParameters& node) {
    general = std::make_unique<GeneralProcessingInfoRCM>(needed(node.GetGeneralProcessingInformation()));
    sar = std::make_unique<SARProcessingInfoRCM>(needed(node.GetSarProcessingInformation()));
    for (const auto& [name, from] : node.GetChirp()) {
        // Only the names of the chirps are kept; each ChirpRCM stays as constructed.
        needed(from);
        chirps[name] = std::make_unique<ChirpRCM>();
    }
    for (const auto* from : node.GetSlantRangeToGroundRange())
        conversions.push_back(std::make_unique<SlantRangeToGroundRangeRCM>(needed(from)));
    require(!chirps.empty() && !conversions.empty());
    slantRangeTime = conversions.front()->GetTwoWaySlantRangeTimeToFirstSample();
    // All conversions must agree on the time that is stored for the whole image; 1e-13 s is about
    // 15 micrometres of range. The first one is compared with itself too, which refuses NaN, as a
    // comparison with NaN is false.
    for (const auto& conversion : conversions)
        require(std::abs(conversion->GetTwoWaySlantRangeTimeToFirstSample() - slantRangeTime) <= 1e-13);

    const auto& files = node.GetDynamicProcessingParameterFile();
    const auto fileCount = std::count_if(files.begin(), files.end(), [](const std::string& file) { return !file.empty(); });
    // At most one entry may be empty: five names pass, and so do six entries with one of them
    // empty, but seven entries do not.
    require(fileCount >= 5 && files.size() <= 6);
}

// Image

RSDRCM::ImageAttributesRCM::ImageAttributesRCM(const MetadataUtil::RCMImageAttribute& node, bool slc) : ipdf(node.GetIpdf()) {
    // Checked before the casts to size_t, which would turn a negative count into a huge one.
    require(node.GetNumLines() >= 2 && node.GetSamplesPerLine() >= 2);
    SetIsSLCDataTo(slc);
    SetIncidenceAngleFarRange(node.GetIncAngFarRng());
    SetIncidenceAngleNearRange(node.GetIncAngNearRng());
    SetLineOffset(node.GetLineOffset());
    SetSampleOffset(node.GetPixelOffset());
    SetNumberOfLines(size_t(node.GetNumLines()));
    SetNumberOfsamples(size_t(node.GetSamplesPerLine()));
    SetSlantRangeFarEdge(node.GetSlantRangeFarEdge());
    SetSlantRangeNearEdge(node.GetSlantRangeNearEdge());
    // SetStatistics() depends on the SLC flag set above, and Validate() on the statistics, so this
    // order must stay.
    require(SetStatistics(node.GetMean(), mean) && SetStatistics(node.GetSigma(), standardDeviation) && Validate());
}

// Expects the real part, the imaginary part and the magnitude of each polarisation, and keeps
// either the first two or the last, with NaN for the rest. In a complex image {0.1, -0.2, NaN}
// stays as it is, and {NaN, NaN, 5} is a magnitude of 5.
bool RSDRCM::ImageAttributesRCM::SetStatistics(const MetadataUtil::ByText<Numbers>& from, Statistics& to) const {
    for (const auto& [pole, values] : from) {
        if (values.size() < 3) return false;
        const bool isComplex = isSLC && !std::isnan(values[0]);  // mixed images hold magnitudes too
        to[pole] = isComplex ? std::tuple{values[0], values[1], double(NAN)} : std::tuple{double(NAN), double(NAN), values[2]};
    }
    return true;
}

bool RSDRCM::ImageAttributesRCM::ValidatePixelDataStatistics() const {
    // Equal sizes, together with the search for each entry below, ensure that the three maps hold
    // the same polarisations.
    if (ipdf.empty() || ipdf.size() > 4 || mean.size() != ipdf.size() || standardDeviation.size() != ipdf.size()) return false;
    const auto areNumbers = [](const auto& values) {
        const auto& [real, imaginary, magnitude] = values;
        return !std::isnan(magnitude) || (!std::isnan(real) && !std::isnan(imaginary));
    };
    // Comparisons with NaN are false, so the last condition finds a positive deviation in
    // whichever of real part and magnitude is given. The deviation of the imaginary part only has
    // to be a number.
    return std::all_of(ipdf.begin(), ipdf.end(), [&](const auto& entry) {
        const auto meanEntry = mean.find(entry.first), deviationEntry = standardDeviation.find(entry.first);
        return IsPolarizationSupportedBySensor(entry.first) && !entry.second.empty() && meanEntry != mean.end() &&
               deviationEntry != standardDeviation.end() && areNumbers(meanEntry->second) && areNumbers(deviationEntry->second) &&
               (std::get<0>(deviationEntry->second) > 0 || std::get<2>(deviationEntry->second) > 0);
    });
}

std::unique_ptr<RSDRCM::SceneAttributesRCM> RSDRCM::SceneAttributesRCM::NewSceneAttributesRCM(const MetadataUtil::RCMSceneAttributes& node,
                                                                                              bool slc) {
    return makeRecord<SceneAttributesRCM>(node, slc);
}

RSDRCM::SceneAttributesRCM::SceneAttributesRCM(const MetadataUtil::RCMSceneAttributes& node, bool slc) {
    isSLC = slc;
    double far = 0, near = 0;
    for (const auto* from : node.GetImageAttributes()) {
        images.push_back(std::make_unique<ImageAttributesRCM>(needed(from), slc));
        const auto &image = *images.back(), &first = *images.front();
        // The first image is compared with itself, and each later one must have its size, which
        // then holds for the scene.
        require(image.GetNumberOfLines() == first.GetNumberOfLines() && image.GetNumberOfsamples() == first.GetNumberOfsamples());
        far += image.GetIncidenceAngleFarRange();
        near += image.GetIncidenceAngleNearRange();
    }
    // Must come before front() and the divisions by the number of images.
    require(!images.empty());
    numberOfLines = images.front()->GetNumberOfLines();
    numberOfSamples = images.front()->GetNumberOfsamples();
    incidenceAngleFarRange = far / double(images.size());
    incidenceAngleNearRange = near / double(images.size());
    incidenceAngleMidRange = (incidenceAngleFarRange + incidenceAngleNearRange) / 2;
}

// Doppler

RSDRCM::DopplerCentroidEstimateRCM::DopplerCentroidEstimateRCM(const MetadataUtil::RCMDopplerCentroidEstimate& node)
    : confidence(node.GetDopplerCentroidConfidence()), ambiguity(node.GetDopplerAmbiguity()) {
    const auto& coefficients = node.GetDopplerCentroidCoefficients();
    // The results of the setters count as rules too, and the first failure ends the chain. A
    // confidence of NaN is refused, since its comparisons are false.
    require(Set2WaySLTimeOriginForDCEstimate(node.GetDopplerCentroidReferenceTime()) &&
            SetAzimuthTime(node.GetTimeOfDopplerCentroidEstimate()) && SetBurstIndex(node.GetBurst()) &&
            isCoefficientCount(coefficients.size()) && SetDCPolyEstimatedFromData(coefficients) && confidence >= 0 && confidence <= 1 &&
            ambiguity >= 0 && Validate());
}

std::unique_ptr<RSDRCM::DopplerCentroidRCM> RSDRCM::DopplerCentroidRCM::NewDopplerCentroidRCM(const MetadataUtil::RCMDopplerCentroid& node,
                                                                                              const std::string& pole) {
    return makeRecord<DopplerCentroidRCM>(node, pole);
}

RSDRCM::DopplerCentroidRCM::DopplerCentroidRCM(const MetadataUtil::RCMDopplerCentroid& node, const std::string& pole) {
    // The node's own polarisation takes precedence; pole only fills in for a missing one.
    polarizations = node.GetPole().empty() ? pole : node.GetPole();
    for (const auto* from : node.GetDopplerCentroidEstimate())
        estimates.push_back(std::make_unique<DopplerCentroidEstimateRCM>(needed(from)));
    require(IsValidPolarizationIdentifiers(polarizations) && !estimates.empty());
}

bool RSDRCM::DopplerCentroidRCM::IsValidPolarizationIdentifiers(const std::string& pole) {
    return pole == "All Polarizations" || IsPolarizationSupportedBySensor(pole);
}

RSDRCM::DopplerRateEstimateRCM::DopplerRateEstimateRCM(const MetadataUtil::RCMDopplerRateEstimate& node) {
    // The result is not required here, unlike for the centroid: the rate estimates of the test
    // product name no burst.
    SetBurstIndex(node.GetBurst());
    require(Set2WaySLTimeOriginForDFREstimate(node.GetDopplerRateReferenceTime()) && SetAzimuthTime(node.GetTimeOfDopplerRateEstimate()) &&
            isCoefficientCount(node.GetDopplerRateCoefficients().size()) &&
            SetDopplerFrequencyRatePolyCoefficients(node.GetDopplerRateCoefficients()) && Validate());
}

// Drops the estimates that cannot be built and keeps the others, whereas a single bad one makes
// DopplerCentroidRCM fail. The list may therefore end up empty.
RSDRCM::DopplerRateRCM::DopplerRateRCM(const MetadataUtil::RCMDopplerRate& node, const std::string& pole) {
    polarizations = pole;
    for (const auto* from : node.GetDopplerRateEstimates())
        if (auto estimate = from ? makeRecord<DopplerRateEstimateRCM>(*from) : nullptr) estimates.push_back(std::move(estimate));
}

// Geography

using Geography = RSDRCM::GeographicInformationRCM;

std::unique_ptr<Geography::GeoLocationGridRCM> Geography::GeoLocationGridRCM::NewGeoLocationGridRCM(const Numbers& heights,
    const Numbers& latitudes, const Numbers& longitudes, const Numbers& columns, const Numbers& rows) {
    return orNull([&] {
        std::unique_ptr<GeoLocationGridRCM> grid(new GeoLocationGridRCM(heights, latitudes, longitudes, columns, rows));
        return grid->PopulateImageTiePointsMap() ? std::move(grid) : nullptr;
    });
}

// Groups the points by row, each as (column, latitude, longitude, height). The lists are read at
// the same index, so the others must be as long as rows.
bool Geography::GeoLocationGridRCM::PopulateImageTiePointsMap() {
    double last = 0;
    for (size_t i = 0; i < rows.size(); ++i) {
        // Rows begin at 0 or above and never fall: 0, 50, 20 is refused. The negated form refuses
        // NaN as well.
        if (!(rows[i] >= last)) return false;
        last = rows[i];
        tiePoints[last].emplace_back(columns[i], latitudes[i], longitudes[i], heights[i]);
    }
    const size_t length = tiePoints.begin()->second.size();
    // Five points in row 0 and four in row 100 do not make a grid, and neither does a single row.
    return tiePoints.size() >= 2 && length >= 4 &&
           std::all_of(tiePoints.begin(), tiePoints.end(), [&](const auto& row) { return row.second.size() == length; });
}

// Only the ellipsoid is compulsory. Grid, map corners and rational functions may be missing, but a
// grid or functions that are given and cannot be built make the whole record fail.
Geography::GeographicInformationRCM(const MetadataUtil::RCMGeographicInformation& node) {
    const auto& shape = needed(node.GetEllipsoidParameters());
    ellipsoid.reset(EllipsoidParameters::NewEllipsoidParameters(shape.GetEllipsoidName(), shape.GetDatumShiftParameters(),
                                                                shape.GetGeodeticTerrainHeight(), shape.GetSemiMajorAxis(),
                                                                shape.GetSemiMinorAxis()));
    require(ellipsoid != nullptr);

    if (const auto* points = node.GetGeolocationGrid()) {
        Numbers heights, latitudes, longitudes, columns, rows;
        for (const auto* point : points->GetImageTiePoints()) {
            heights.push_back(needed(point).GetHeight());
            latitudes.push_back(point->GetLatitude());
            longitudes.push_back(point->GetLongitude());
            columns.push_back(point->GetPixel());
            rows.push_back(point->GetLine());
        }
        grid = GeoLocationGridRCM::NewGeoLocationGridRCM(heights, latitudes, longitudes, columns, rows);
        require(grid != nullptr);
    }

    if (const auto* map = node.GetMapProjection())
        if (const auto* points = map->GetPositioningInformation()) {
            const auto read = [](const MetadataUtil::RCMMapTiePoint* point) {
                const auto* position = point ? point->GetGeodeticCoordinate() : nullptr;
                return position ? Corner{position->GetLatitude(), position->GetLongitude(), position->GetHeight()} : Corner();
            };
            // Clockwise from the upper left. The members are filled by position, so the order
            // matters. A corner without coordinates is no error and becomes a default Corner.
            corners = {read(points->GetUpperLeftCorner()), read(points->GetUpperRightCorner()), read(points->GetLowerRightCorner()),
                       read(points->GetLowerLeftCorner())};
        }

    if (const auto* from = node.GetRationalFunctions()) {
        // What the metadata call pixel is called sample here. Designated initialisers have to
        // follow the order of the fields in the struct, so they cannot be sorted freely.
        rationalFunctions.reset(RationalFunctions::NewRationalFunctions(
            {.lineDenominator = from->GetLineDenominatorCoefficients(), .lineNumerator = from->GetLineNumeratorCoefficients(),
             .sampleDenominator = from->GetPixelDenominatorCoefficients(), .sampleNumerator = from->GetPixelNumeratorCoefficients(),
             .biasError = from->GetBiasError(), .heightOffset = from->GetHeightOffset(), .heightScale = from->GetHeightScale(),
             .latitudeOffset = from->GetLatitudeOffset(), .latitudeScale = from->GetLatitudeScale(),
             .lineFitQuality = from->GetLineFitQuality(), .longitudeOffset = from->GetLongitudeOffset(),
             .longitudeScale = from->GetLongitudeScale(), .randomError = from->GetRandomError(),
             .sampleFitQuality = from->GetPixelFitQuality(), .lineOffset = from->GetLineOffset(), .lineScale = from->GetLineScale(),
             .sampleOffset = from->GetPixelOffset(), .sampleScale = from->GetPixelScale()}));
        require(rationalFunctions != nullptr);
    }
}

// Without a grid the four corners stand in: heights of 1, 2, 3 and 8 give 3.5.
double Geography::GetAverageEllipsoidalHeight() const {
    if (grid) return grid->GetAverageEllipsoidalHeight();
    return (corners.upperLeft.height + corners.upperRight.height + corners.lowerRight.height + corners.lowerLeft.height) / 4;
}

RSDRCM::RasterAttributesRCM::RasterAttributesRCM(const MetadataUtil::RCMRasterAttributes& node, const std::string& type,
                                                 const std::string& pass) {
    sampleType = node.GetSampleType();
    complexData = sampleType == "Complex";
    magnitudeDetected = sampleType == "Magnitude Detected";
    mixedData = sampleType == "Mixed";
    // Just one of the three flags is set from here on. The pass is checked because anything but
    // ascending would count as descending below.
    require((complexData || magnitudeDetected || mixedData) && SARUtil::IsValidSatellitePassDirection(pass));
    lineSpacing = node.GetSampledLineSpacing();
    lineSpacingTime = node.GetSampledLineSpacingTime();
    pixelSpacing = node.GetSampledPixelSpacing();
    pixelSpacingTime = node.GetSampledPixelSpacingTime();
    dataType = node.GetDataType();
    lineTimeOrdering = node.GetLineTimeOrdering();
    pixelTimeOrdering = node.GetPixelTimeOrdering();
    productType = type;
    satellitePassDirection = pass;
    if (!IsImageFlippable(type)) return;
    // Ascending passes have their latest line on top, descending ones their near range on the
    // right. GCC and GCD images have left above with both flags untouched.
    flippedTopBottom = pass == SARSysCnst::PASS_ASCENDING;
    flippedLeftRight = !flippedTopBottom;
}

std::unique_ptr<RSDRCM::ImageReferenceAttributesRCM>
RSDRCM::ImageReferenceAttributesRCM::NewImageReferenceAttributesRCM(const MetadataUtil::RCMImageReferenceAttributes& node,
                                                                    const std::string& productType, const std::string& pass) {
    return makeRecord<ImageReferenceAttributesRCM>(node, productType, pass);
}

RSDRCM::ImageReferenceAttributesRCM::ImageReferenceAttributesRCM(const MetadataUtil::RCMImageReferenceAttributes& node,
                                                                 const std::string& productType, const std::string& pass) {
    require(SetProductFormat(node.GetProductFormat()) && isOneOf(productFormat, {"GeoTIFF", "NITF 2.1"}));
    geography = std::make_unique<GeographicInformationRCM>(needed(node.GetGeographicInformation()));
    raster = std::make_unique<RasterAttributesRCM>(needed(node.GetRasterAttributes()), productType, pass);
}

bool RSDRCM::CoordinateConversionRCM::IsValid() const {
    // The inverse polynomial is optional, but a given one has as many coefficients as the other.
    // groundRangeOrigin may be 0 and needs its own test for NaN, while the comparisons with 0
    // refuse NaN by themselves.
    return !groundToSlant.empty() && (slantToGround.empty() || slantToGround.size() == groundToSlant.size()) &&
           holdsNoNaN(groundToSlant) && holdsNoNaN(slantToGround) && !azimuthTime.empty() && !std::isnan(groundRangeOrigin) &&
           !std::isnan(azimuthTimeMJD) && slantRangeTime > 0 && slantRangeOrigin > 0;
}

}
