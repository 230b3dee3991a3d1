/*
 * Turns the metadata tree of a RADARSAT Constellation Mission product into checked support data.
 * LoadMetadata runs a chain of setters that stops at the first failure, and the order matters:
 * later setters read the product type, line count, pass direction and records stored by earlier
 * ones. Init then derives line timing from the stored times, extends the orbit and settles the
 * corner positions, so it needs a completed load. IsImageFlippable(productType) splits many steps
 * in two: images in radar geometry rely on tie points, time order and orientation, while images in
 * map coordinates rely on their corners. The getters report NaN, OrderUnknown or the base class
 * result when a record or conversion is absent.
 */
#include "sar/supportdata/RSDRCM.h"
#include <algorithm>
#include "sar/foundation/Band.h"
#include "sar/foundation/SARSupportData.h"

inline namespace tessarin {

namespace {

// Built during static initialisation, it pairs the family constant with the loader instantiated
// for this class. Nothing else in the file refers to it, so it must not be removed as an idle
// variable.
const RSDFactory::Family family{SARSysCnst::FamilyRCM, &RSDFactory::Load<RSDRCM>};

// SetProductID and ValidateProductID share the length limit, so both must keep using this
// constant. Limits are inclusive: 116 characters and 10 applications pass, 117 and 11 fail.
constexpr size_t longestProductID = 116, maxApplications = 10;

}

// Returns false at the first step that fails, with members set by earlier steps left as they are.
// A caller must therefore not use the object after a failure.
bool RSDRCM::LoadMetadata(const ISARSupportData& supportData, AppParameters& appParameters, Parameters** parameters) {
    if (!RSD::LoadMetadata(supportData, appParameters, parameters)) return false;
    // The cast yields null for a tree of another mission, which ends the load here. The tree is
    // only borrowed for this call.
    const auto* tree = dynamic_cast<const MetadataUtil::RCMMetadata*>(supportData.GetAbstractMetadata(nullptr));
    if (!tree) return false;
    const auto* generation = tree->GetImageGenerationParameters();
    const auto* reference = tree->GetImageReferenceAttributes();
    const auto* scene = tree->GetSceneAttributes();
    const auto* security = tree->GetSecurityAttributes();
    const auto* source = tree->GetSourceAttributes();
    if (!generation || !reference || !scene || !security || !source) return false;

    // Defaults come first so that values from the metadata can replace them.
    SetDefaultParameters();
    // The sequence carries dependencies. SetSceneAttributes needs isSLC from the product type,
    // SetSourceAttributes needs numberOfLines from the scene, and SetImageReferenceAttributes
    // dereferences both the generation and the source record. The flip test needs the pass
    // direction, and the grid and corners need the reference record. Bands are set up only if
    // measurement data is required, and ValidateInputs comes last because it looks at the results
    // of all these steps.
    return SetImageGenerationParameters(*generation) && SetSceneAttributes(*scene) && SetSourceAttributes(*source) &&
           SetImageReferenceAttributes(*reference) && SetDoppler(*tree) && SetDocumentIdentifier(tree->GetDocumentID()) &&
           SetProductApplication(tree->GetProductApplication()) && SetProductID(tree->GetProductID()) &&
           SetSecurityClassification(security->GetClassification()) && SetImageIsFlippedLeftRightOrTopBottom() &&
           PopulateFirstAndLastNearFarLatLon() && CreateGeoLocationGrid() && PopulateCoordinateConversionList() &&
           (!requiredMeasurementData || (SetupDataLinks(appParameters) && SetSourceBands(SARSysCnst::DELIMITER_UNDERSCORE))) &&
           ValidateInputs(true);
}

bool RSDRCM::SetDefaultParameters() {
    missionDataTakeId = sliceNumber = 1;
    swath = "001";
    // Each calibrated band name maps to itself, so a lookup returns the name unchanged.
    for (const char* name : {"Beta0_CH", "Beta0_CV", "Beta0_HH", "Beta0_HV", "Beta0_VH", "Beta0_VV", "Beta0_CX"})
        validCalibratedBandNames[name] = name;
    return true;
}

// ValidateProductType must follow SetProductType directly: it reads productType and derives isSLC,
// which SetSceneAttributes passes on. It also ensures that later calls of IsImageFlippable get a
// known type and do not throw.
bool RSDRCM::SetImageGenerationParameters(const MetadataUtil::RCMImageGenerationParameters& node) {
    imageGenerationParameters = ImageGenerationParametersRCM::NewImageGenerationParametersRCM(node);
    const auto* record = imageGenerationParameters.get();
    return record && PopulatePolarizationList(record->GetProductPolarizations()) && SetProductType(record->GetProductType()) &&
           ValidateProductType() && SetSlantRangeTime(record->GetTwoWaySlantRangeTimeToFirstSample()) &&
           SetStartAndEndTimes(record->GetZeroDopplerAzimuthTimeOfTheFirstLine(), record->GetZeroDopplerAzimuthTimeOfTheLastLine());
}

bool RSDRCM::SetSceneAttributes(const MetadataUtil::RCMSceneAttributes& node) {
    sceneAttributes = SceneAttributesRCM::NewSceneAttributesRCM(node, isSLC);
    if (!sceneAttributes || !SetNearAndFarIncidenceAngle()) return false;
    // The two counts are widened to 64 bits before use. They become numberOfLines and
    // numberOfSamples, on which the orbit record, the geolocation grid and the line interval
    // depend.
    const auto lines = int64_t(sceneAttributes->GetNumberOfLines()), samples = int64_t(sceneAttributes->GetNumberOfSamples());
    return SetNumberOfLinesAndSamples(lines, samples) && SetSceneDimension(lines, samples);
}

bool RSDRCM::SetNearAndFarIncidenceAngle() {
    incidenceAngleFarRange = sceneAttributes ? sceneAttributes->GetIncidenceAngleFarRange() : NAN;
    incidenceAngleMidSwath = sceneAttributes ? sceneAttributes->GetIncidenceAngleMidRange() : NAN;
    incidenceAngleNearRange = sceneAttributes ? sceneAttributes->GetIncidenceAngleNearRange() : NAN;
    // The angle at mid swath alone decides success; the near and far angles may stay NaN, so code
    // that uses them has to test for that.
    return !std::isnan(incidenceAngleMidSwath);
}

bool RSDRCM::SetSourceAttributes(const MetadataUtil::RCMSourceAttributes& node) {
    // The line count is handed down to the orbit record, from which SetOrbitStateVectors reads it
    // back. It must be known by now, which is why the scene comes before the source.
    sourceAttributes = SourceAttributesRCM::NewSourceAttributesRCM(node, size_t(numberOfLines));
    return sourceAttributes && SetAntennaPointingDirection(sourceAttributes->GetAntennaPointingDirection()) &&
           SetPolarizationDataMode(sourceAttributes->GetPolarizatonDataMode()) &&
           SetRadarFrequency(sourceAttributes->GetRadarParameters()->GetRadarCenterFrequency()) && SetOrbitStateVectors() &&
           SetSatellitePassDirection(sourceAttributes->GetSatellitePassDirection());
}

bool RSDRCM::SetOrbitStateVectors() {
    // An existing list is kept. Building it again after ExtendOrbit has run would discard the
    // added vectors.
    if (orbitStateVectors) return true;
    const auto* orbit = sourceAttributes ? sourceAttributes->GetOrbitAndAttitude()->GetOrbitInformation() : nullptr;
    if (orbit)
        orbitStateVectors.reset(OrbitStateVectors::NewOrbitStateVectors(orbit->GetOrbitStateVectorList(), orbit->GetNumberOfLines()));
    return orbitStateVectors != nullptr;
}

// Dereferences imageGenerationParameters and sourceAttributes without a test, so it may only run
// after their setters have succeeded. Product type and pass direction go in because the
// orientation of the raster depends on them.
bool RSDRCM::SetImageReferenceAttributes(const MetadataUtil::RCMImageReferenceAttributes& node) {
    imageReferenceAttributes = ImageReferenceAttributesRCM::NewImageReferenceAttributesRCM(
        node, imageGenerationParameters->GetProductType(), sourceAttributes->GetSatellitePassDirection());
    return imageReferenceAttributes && SetAverageTerrainHeight() && SetAverageAzimuthAndRangePixelSpacings() &&
           SetPixelValue(imageReferenceAttributes->GetSampleType());
}

bool RSDRCM::SetAverageTerrainHeight() {
    averageHeight = imageReferenceAttributes ? imageReferenceAttributes->GetAverageEllipsoidalHeight() : NAN;
    return !std::isnan(averageHeight);
}

// Stores one spacing per direction, or NaN without a record. The result of the base class is
// ignored on purpose, so a product without spacings still loads.
bool RSDRCM::SetAverageAzimuthAndRangePixelSpacings() {
    azimuthPixelSpacings = {imageReferenceAttributes ? imageReferenceAttributes->GetSampledLineSpacing() : NAN};
    rangePixelSpacings = {imageReferenceAttributes ? imageReferenceAttributes->GetSampledPixelSpacing() : NAN};
    RSD::SetAverageAzimuthAndRangePixelSpacings();  // products may lack them
    return true;
}

// Fills one map of centroids and one of rates, keyed by polarisation. A failure part way leaves
// the entries made so far, but the two validated flags are set only after both loops have
// finished.
bool RSDRCM::SetDoppler(const MetadataUtil::RCMMetadata& tree) {
    const auto& centroids = tree.GetDopplerCentroid();
    const auto& rates = tree.GetDopplerRate();
    const auto* burstMaps = tree.GetGRDBurstMap();
    const auto isCount = [](size_t count) { return count == 1 || count == 2; };
    // One or two entries are required for centroids and for rates. The burst map is optional, but
    // may not hold more than two if present.
    if (!isCount(centroids.size()) || !isCount(rates.size()) || (burstMaps && burstMaps->size() > 2)) return false;
    for (const auto& [pole, node] : centroids) {
        auto centroid = node ? DopplerCentroidRCM::NewDopplerCentroidRCM(*node, pole) : nullptr;
        if (!centroid || !DopplerCentroidRCM::IsValidPolarizationIdentifiers(pole)) return false;
        dopplerCentroidMap[pole] = std::move(centroid);
    }
    for (const auto& [pole, node] : rates) {
        if (!node || !DopplerCentroidRCM::IsValidPolarizationIdentifiers(pole)) return false;
        dopplerRateMap[pole] = std::make_unique<DopplerRateRCM>(*node, pole);
    }
    // The chained assignment sets both flags and returns true.
    return dopplerCentroidsValidated = dopplerRatesValidated = true;
}

// An empty list is accepted, as applications are optional, but a list with an empty string in it
// is refused as a whole and the stored list stays unchanged.
bool RSDRCM::SetProductApplication(const std::vector<std::string>& applications) {
    if (applications.size() > maxApplications || std::find(applications.begin(), applications.end(), "") != applications.end())
        return false;
    productApplications = applications;
    return true;
}

// The length is measured after trimming, so surrounding blanks do not count towards the 116
// characters. The characters themselves are checked later, by ValidateProductID.
bool RSDRCM::SetProductID(const std::string& identifier) {
    const std::string text = trimmed(identifier);
    return text.size() <= longestProductID && setText(text, productId);
}

bool RSDRCM::CreateGeoLocationGrid() {
    const auto* points = imageReferenceAttributes->GetGeoLocationGrid();
    // Missing points are an error only for radar geometry. A product in map coordinates passes
    // here with geoLocationGrid left null, and GetNumberOfGeoLocationGridPoints then reports 0.
    if (!points) return !IsImageFlippable(productType);
    geoLocationGrid.reset(GeoLocationGridRCM::NewGeoLocationGridRCM(*points, size_t(numberOfLines), size_t(numberOfSamples)));
    return geoLocationGrid != nullptr;
}

// Copies each record into a conversion of the type the base class works with. At least one is
// required, and a single invalid one fails the load.
bool RSDRCM::PopulateCoordinateConversionList() {
    for (const auto& from : imageGenerationParameters->GetSlantRangeToGroundRangeVector()) {
        // Held by a unique_ptr until it has proved valid, so the early return frees it. The
        // release below hands the raw pointer to the list.
        auto conversion = std::make_unique<CoordinateConversionRCM>();
        conversion->SetAzimuthTime(from->GetZeroDopplerAzimuthTime());
        conversion->SetGroundRangeOrigin(0);
        conversion->SetSlantRangeTime(from->GetTwoWaySlantRangeTimeToFirstSample());
        conversion->SetSlantRangeOrigin(from->GetSlantRangeOrigin());
        for (double coefficient : from->GetGroundRangeToSlantRangeCoefficients()) conversion->AddGR2SRCoefficient(coefficient);
        for (double coefficient : from->GetSlantRangeToGroundRangeCoefficients()) conversion->AddSR2GRCoefficient(coefficient);
        if (!conversion->IsValid()) return false;
        coordinateConversions.push_back(conversion.release());
    }
    return !coordinateConversions.empty();
}

// An index without a conversion gives NaN rather than an error.
double RSDRCM::GetCoordinateConversionAzimuthTimeMJD(size_t index) const {
    const auto* conversion = GetCoordinateConversion(index);
    return conversion ? conversion->GetAzimuthTimeMJD() : NAN;
}

const RSD::Numbers& RSDRCM::GetCoordConversionGR2SRCoefficients(size_t index) const {
    const auto* conversion = GetCoordinateConversion(index);
    // A reference must be returned even without a conversion, so the base class supplies the
    // result for that case.
    return conversion ? conversion->GetGR2SRCoefficients() : RSD::GetCoordConversionGR2SRCoefficients(index);
}

const RSD::Numbers& RSDRCM::GetCoordConversionSR2GRCoefficients(size_t index) const {
    const auto* conversion = GetCoordinateConversion(index);
    return conversion ? conversion->GetSR2GRCoefficients() : RSD::GetCoordConversionSR2GRCoefficients(index);
}

// Orientation

RSD::TimeOrdering RSDRCM::LineNumbersIncreaseWithAzimuthTime() const {
    return imageReferenceAttributes ? imageReferenceAttributes->LineNumbersIncreaseWithAzimuthTime() : OrderUnknown;
}

RSD::TimeOrdering RSDRCM::SampleNumbersIncreaseWithRangeTime() const {
    return imageReferenceAttributes ? imageReferenceAttributes->SampleNumbersIncreaseWithRangeTime() : OrderUnknown;
}

// Writes all five outputs on every path. If the record or the pass direction is missing, both
// flags are false and the rest unknown, so false flags mean "not flipped" only when the function
// returns true.
bool RSDRCM::GetImageOrientationInformation(bool& flippedLeftRight, bool& flippedTopBottom, SatellitePassDirection& pass,
                                            TimeOrdering& lines, TimeOrdering& samples) const {
    const bool isKnown = imageReferenceAttributes && satellitePassDirectionCode != PassUnknown;
    pass = isKnown ? satellitePassDirectionCode : PassUnknown;
    lines = isKnown ? LineNumbersIncreaseWithAzimuthTime() : OrderUnknown;
    samples = isKnown ? SampleNumbersIncreaseWithRangeTime() : OrderUnknown;
    // Flipped means that time runs against the numbering. Samples with decreasing range time have
    // far range on the left; lines with decreasing azimuth time have the latest line on top.
    flippedLeftRight = samples == OrderDecreasing;
    flippedTopBottom = lines == OrderDecreasing;
    return isKnown;
}

bool RSDRCM::SetImageIsFlippedLeftRightOrTopBottom() {
    bool leftRight = false, topBottom = false;
    // These can stay uninitialised, because the call below assigns them even when it fails.
    SatellitePassDirection pass;
    TimeOrdering lines, samples;
    if (!GetImageOrientationInformation(leftRight, topBottom, pass, lines, samples)) return false;
    imageFlipped = leftRight || topBottom;
    return true;
}

// Besides checking, it sets nearRangeOnLeft and orbitOnWest, so it has to run even where the
// outcome seems certain.
bool RSDRCM::ValidateImageOrientationInformation() {
    if (satellitePassDirectionCode == PassUnknown) return false;
    const double first = imageGenerationParameters->GetZeroDopplerAzimuthTimeOfTheFirstLineMJD();
    const double last = imageGenerationParameters->GetZeroDopplerAzimuthTimeOfTheLastLineMJD();
    const bool ascending = satellitePassDirectionCode == PassAscending;
    // With north on top, an ascending pass records the top line last, so its first line must not
    // be earlier than its last. For example, a first line at MJD 60000.002 and a last line at
    // 60000.001 fit an ascending pass and are refused for a descending one.
    if (IsImageFlippable(productType) && (ascending ? last > first : first > last)) return false;
    nearRangeOnLeft = ascending || !IsImageFlippable(productType);  // in map coordinates, the corners treat the left edge as near range
    orbitOnWest = ascending;  // the antenna always points to the right
    return true;
}

bool RSDRCM::GetImageBoundingBox(double& north, double& east, double& south, double& west) const {
    // Set before anything can fail, so a caller that ignores the result finds NaN and not stale
    // numbers.
    north = east = south = west = NAN;
    return imageReferenceAttributes && imageReferenceAttributes->GetImageBoundingBox(north, east, south, west);
}

// Sets the four corner positions from the product itself, by corners for map coordinates and by
// tie points otherwise. It stops at the first NaN, so a failure can leave some corners new and
// others old. Init calls it again as the fallback for forward projection.
bool RSDRCM::PopulateFirstAndLastNearFarLatLon() {
    // Takes latitude and longitude, the second and third elements, from a tie point of four
    // values. Generic parameters let it serve the tuples made from corners as well.
    const auto set = [](const auto& point, double& latitude, double& longitude) {
        std::tie(std::ignore, latitude, longitude, std::ignore) = point;
        return !std::isnan(latitude) && !std::isnan(longitude);
    };
    const auto setAll = [&](const auto& firstNear, const auto& firstFar, const auto& lastNear, const auto& lastFar) {
        return set(firstNear, firstNearLatitude, firstNearLongitude) && set(firstFar, firstFarLatitude, firstFarLongitude) &&
               set(lastNear, lastNearLatitude, lastNearLongitude) && set(lastFar, lastFarLatitude, lastFarLongitude);
    };
    if (!imageReferenceAttributes) return false;
    if (!IsImageFlippable(productType)) {
        const auto pointOf = [](const GeographicInformationRCM::Corner& corner) {
            // The leading 0.0 only fills the first place of the tuple, so that a corner has the
            // shape of a tie point; it is ignored.
            return std::tuple(0.0, corner.latitude, corner.longitude, corner.height);
        };
        const auto& corners = reference()->GetCorners();
        // The left corners serve as near range and the upper ones as the first line, in agreement
        // with nearRangeOnLeft, which is true for map coordinates.
        return setAll(pointOf(corners.upperLeft), pointOf(corners.upperRight), pointOf(corners.lowerLeft), pointOf(corners.lowerRight));
    }

    double north, east, south, west;
    const auto* rows = imageReferenceAttributes->GetImageTiePointsMap();
    // The box is not used further; it is computed here to reject tie points whose extent is not
    // plausible.
    if (!rows || rows->empty() || !GetImageBoundingBox(north, east, south, west) ||
        !SARUtil::ValidateGeodeticImageBoundingBox(north, east, south, west))
        return false;
    const auto &first = rows->begin()->second, &last = rows->rbegin()->second;
    // When range grows with the sample number, the front of a row is near range. Otherwise near
    // and far swap ends, while the first and last rows keep their roles.
    return SampleNumbersIncreaseWithRangeTime() == OrderIncreasing ? setAll(first.front(), first.back(), last.front(), last.back())
                                                                   : setAll(first.back(), first.front(), last.back(), last.front());
}

// Bands

bool RSDRCM::SetSourceBands(const std::string& separator) {
    // Clearing first keeps a second call from adding the same names again. With the separator "_"
    // and polarisations HH and HV, the list gets STR_UNKNOWN followed by "_HH" and by "_HV".
    measurementFileNames.clear();  // rasters and bands are identified by polarisation
    for (const auto& polarization : polarizationList)
        measurementFileNames.push_back(SARSysCnst::STR_UNKNOWN + separator + polarization);
    return RSD::SetSourceBands(separator);
}

// Rebuilds the name in the way SetSourceBands made it, so the separator must be the same in both.
// The result points into measurementFileNames and becomes invalid when that list is rebuilt.
const std::string* RSDRCM::FindMeasurementFile(const std::string& polarization, const std::string& separator) const {
    const auto found = std::find(measurementFileNames.begin(), measurementFileNames.end(),
                                 SARSysCnst::STR_UNKNOWN + separator + polarization);
    return found == measurementFileNames.end() ? nullptr : &*found;
}

// Checks and times

bool RSDRCM::ValidatePixelValue() const { return pixelValue == "Complex" || pixelValue == "Magnitude Detected" || pixelValue == "Mixed"; }

bool RSDRCM::ValidateProductID() const {
    // Explicit ASCII ranges keep the test independent of the locale. An empty identifier fails.
    return !productId.empty() && productId.size() <= longestProductID && std::all_of(productId.begin(), productId.end(), [](char c) {
        return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '-' || c == '.' || c == '_';
    });
}

// Also derives isGroundRange, isSLC and sampleType, so it must run again whenever productType
// changes. Here isSLC covers all valid types other than GCD and GRD: MLC and GRC count as complex
// too.
bool RSDRCM::ValidateProductType() {
    if (!IsValidProductType(productType)) return false;
    isGroundRange = productType == "GCD" || productType == "GRD";
    isSLC = !isGroundRange;
    sampleType = isSLC ? "COMPLEX" : "DETECTED";
    return true;
}

// Success is remembered and returned at once from then on; a failure is examined afresh on the
// next call. The four records are tested first, because the checks after them dereference some of
// these.
bool RSDRCM::ValidateInputs(bool) {
    if (inputsValidated) return true;
    inputsValidated = imageGenerationParameters && imageReferenceAttributes && sceneAttributes && sourceAttributes &&
                      ValidateAntennaPointingDirection() && ValidateDataReqSpecialHandlingSettings() && ValidateSatellitePassDirection() &&
                      ValidateImageOrientationInformation() && ValidateNumberOfLinesAndSamples() && ValidatePixelValue() &&
                      ValidateProductID() && ValidateSecurityClassificationString();
    return inputsValidated;
}

bool RSDRCM::SetStartAndEndTimeMJDs() {
    UTCTime start, stop;
    const bool areValid = start.Set(startTime) && stop.Set(stopTime);
    startTimeMJD = start.mjd;
    stopTimeMJD = stop.mjd;
    // Only equal times are refused, since they would make the line interval zero. The stop may
    // precede the start, as in images with the latest line on top.
    return areValid && startTimeMJD != stopTimeMJD;
}

// Needs the times from SetStartAndEndTimeMJDs.
bool RSDRCM::SetFirstAndLastLineTimeMJD() {
    timeFirstLineMJD = startTimeMJD;
    timeLastLineMJD = stopTimeMJD;
    // The comparison is also false for NaN, so an unset time fails here.
    return std::abs(timeLastLineMJD - timeFirstLineMJD) > 0;
}

bool RSDRCM::Init(bool revalidate) {
    if (initialized) return true;
    if (!RSD::Init(revalidate)) return false;
    slantRangeToGroundRangeCoeffsExist = productType == "GRC" || productType == "GRD";  // samples of SLC and MLC follow slant range
    if (!IsImageFlippable(productType)) slantRangeToFirstPixel = NAN;  // in map coordinates, time and range determine no positions
    // There is one interval fewer than lines. It is negative if the last line is the earlier:
    // 10001 lines with the last 10 seconds before the first give -0.001 seconds per line.
    lineTimeIntervalMJD = (timeLastLineMJD - timeFirstLineMJD) / double(numberOfLines - 1);
    lineTimeIntervalMJDInverse = 1 / lineTimeIntervalMJD;
    azimuthTimeIntervalSeconds = lineTimeIntervalMJD * 86400;
    // A single line makes the divisor zero and equal times make the inverse infinite; both are
    // caught here. Clearing initialized makes the next call start over instead of returning true
    // at once.
    if (!std::isfinite(lineTimeIntervalMJD) || !std::isfinite(lineTimeIntervalMJDInverse) || !ExtendOrbit()) return initialized = false;

    // Corners computed with the terrain are more accurate than those of the product, which are used if that fails.
    if (IsImageFlippable(productType) && !PopulateFirstAndLastNearFarLatLonFromForwardProjection()) PopulateFirstAndLastNearFarLatLon();
    return true;
}

// Extends the state vectors so that the times of all lines lie within them as far as the limit
// allows. It needs a list of at least two vectors in time order, because their mean spacing is
// used as a divisor.
bool RSDRCM::ExtendOrbit() {
    constexpr int maxAdded = 8;  // on either side; extrapolation is useless further out
    auto& orbit = *orbitStateVectors;
    const size_t count = orbit.GetNumberOfOrbitStateVectors();
    const double first = orbit.GetOrbitStateVector(0)->GetTimeMJD(), last = orbit.GetOrbitStateVector(count - 1)->GetTimeMJD();
    const double interval = (last - first) / double(count - 1);
    // Either line may be the earlier one, so the times are sorted first. The two names refer to
    // the members themselves, which must not change while they are in use.
    const auto [earliest, latest] = std::minmax(timeFirstLineMJD, timeLastLineMJD);
    // Clamping comes before the conversion to int, so an orbit that already reaches past the line
    // gives 0 and a huge gap gives 8.
    const int before = int(std::clamp(std::ceil((first - earliest) / interval), 0.0, double(maxAdded)));
    const int after = int(std::clamp(std::ceil((latest - last) / interval), 0.0, double(maxAdded)));
    const int margin = std::max(before, after);  // extends both ends by exactly what is missing, so that no vector is removed
    // With vectors every 10 s from 100 to 200 and lines from 85 to 195, before is 2, after is 0
    // and margin is 2. The call gets 100 and 180, and two intervals beyond these lead to 80 and
    // 200. A margin of 0 leaves the orbit untouched.
    return !margin || orbit.EnhanceOrbitStateVectors(first + (margin - before) * interval, last - (margin - after) * interval, margin);
}

}
