// Support data of Capella products. Images in map coordinates get an artificial range geometry; those in the slant plane have their own.
#include <charconv>
#include "sar/foundation/SARSupportData.h"
#include "sar/metadata/CapellaMetadata.h"
#include "sar/supportdata/rsd.h"

// Turns the metadata of a Capella product into the fields of the base class RSD. LoadMetadata
// fills them in a fixed order, since later setters read what earlier ones left: the line interval
// comes from the azimuth spacing, the choice of geometry from the product type. Init then
// completes the timing and builds the orbit. Images on the map get their line count and first
// slant range there, whereas those in the slant plane have taken theirs from the image geometry. A
// setter that returns false makes LoadMetadata fail.
inline namespace tessarin {

namespace {

class RSDCapella : public RSD {
protected:
    bool LoadMetadata(const ISARSupportData& supportData, AppParameters& appParameters, Parameters** parameters) override;
    bool Init(bool revalidate) override;

private:
    bool setAverageHeight(const MetadataUtil::CapellaImage& image);
    bool setCentre(const MetadataUtil::CapellaImage& image);
    void setMeasurementFiles(const std::string& product);
    bool setOrbit(const MetadataUtil::CapellaState& state);
    void setProductType(const std::string& type, const MetadataUtil::CapellaImage& image);
    bool setSlantPlane(const MetadataUtil::CapellaImageGeometry* geometry);
    // Keeps the list, the scalar and the inverse in step. For a slant plane product it runs twice:
    // the range resolution comes first and the sample spacing of the geometry replaces it, as 0.25
    // replaces 0.5 in the tests.
    void setRangeSpacing(double spacing) {
        rangePixelSpacings = {rangePixelSpacing = spacing};
        rangePixelSpacingInverse = 1 / spacing;
    }

    // Reads inputDataCoordinate, so setProductType has to run first. An unknown type counts as not
    // on the map.
    bool isOnMap() const {
        return inputDataCoordinate == SARSysCnst::CoordinateEllipsoid || inputDataCoordinate == SARSysCnst::CoordinateTerrain;
    }
};

bool RSDCapella::LoadMetadata(const ISARSupportData& supportData, AppParameters& appParameters, Parameters** parameters) {
    if (!RSD::LoadMetadata(supportData, appParameters, parameters)) return false;
    const auto* metadata = dynamic_cast<const MetadataUtil::CapellaMetadata*>(supportData.GetAbstractMetadata(nullptr));
    const auto* collect = metadata ? metadata->GetCapellaCollect() : nullptr;
    const auto* properties = metadata ? metadata->GetCapellaProperties() : nullptr;
    const auto* image = collect ? collect->GetImage() : nullptr;
    // The steps below use these parts without testing them again. The image is tested before the
    // collect is used, because a non-null image implies a collect.
    if (!properties || !image || !image->GetCenterPixel() || !collect->GetState() || !collect->GetRadar()) return false;

    polarizationList = metadata->GetPolarizations();
    setMeasurementFiles(metadata->GetID());
    missionId = productName = metadata->GetID();
    // setOrbit divides this spacing by the speed, so it has to be set before that call.
    azimuthPixelSpacings = {azimuthPixelSpacing = image->GetAzimuthResolution()};
    setRangeSpacing(image->GetRangeResolution());
    startTime = collect->GetStartTimestamp();
    stopTime = collect->GetStopTimestamp();
    waveLength = 299792458.0 / collect->GetRadar()->GetCenterFrequency();
    waveLengthInverse = 1 / waveLength;
    sensorCode = SARSysCnst::SensorCapella;
    if (!setAverageHeight(*image) || !setCentre(*image) || !setOrbit(*collect->GetState()) ||
        !SetSideOfOrbit(properties->GetObservationDirection(), properties->GetOrbitState()))
        return false;
    setProductType(metadata->GetProductType(), *image);
    // An image on the map skips setSlantPlane even if it carries such a geometry, whose line
    // interval would otherwise replace the one from the orbit.
    return (isOnMap() || setSlantPlane(image->GetImageGeometry())) && SetupDataLinks(appParameters) && SetSourceBands("_");
}

// The name of a product contains one of its polarisations. For the measurement files of the others, it is replaced by theirs.
void RSDCapella::setMeasurementFiles(const std::string& product) {
    // CAPELLA_SM_HH_1 with HH and HV gives CAPELLA_SM_HH_1 and CAPELLA_SM_HV_1. The search
    // includes both underscores, and at + 1 steps over the first. If no polarisation is found, the
    // product's name stays the sole entry.
    measurementFileNames = {product};
    for (const auto& polarization : polarizationList) {
        const size_t at = product.find("_" + polarization + "_");
        if (at == std::string::npos) continue;
        for (const auto& other : polarizationList)
            if (other != polarization) measurementFileNames.push_back(std::string(product).replace(at + 1, polarization.size(), other));
        return;
    }
}

// The height of the plane that the image was projected on, as in "ExplicitInflatedWGS84(123.5)".
bool RSDCapella::setAverageHeight(const MetadataUtil::CapellaImage& image) {
    constexpr std::string_view plane = "ExplicitInflatedWGS84";
    const auto found = image.GetTerrainModels().find("reprojection");
    // Without a reprojection entry the height keeps its former value. With one it starts at 0,
    // which remains if the name denotes another model.
    if (found == image.GetTerrainModels().end()) return true;
    averageHeight = 0;
    const std::string& name = found->second->GetName();
    if (!name.starts_with(plane)) return true;
    // A bare name has no bracket to step over, and the start of the number below would lie past
    // the end of the text.
    if (name.size() == plane.size()) return false;
    // Reading stops at the closing bracket. If there is no number, from_chars leaves the 0
    // untouched.
    std::from_chars(name.data() + plane.size() + 1, name.data() + name.size(), averageHeight);
    return true;
}

bool RSDCapella::setCentre(const MetadataUtil::CapellaImage& image) {
    const auto& point = image.GetCenterPixel()->GetTargetPosition();
    if (point.size() != 3) return false;
    incidenceAngleMidSwath = image.GetCenterPixel()->GetIncidenceAngle();
    double height = 0;
    rq_cart_to_curv(6378137.0, 0.006694379990141381, point[0], point[1], point[2], &sceneCentreLatitude, &sceneCentreLongitude, &height);
    sceneCentreLatitude *= SARSysCnst::RAD_TO_DEG;
    sceneCentreLongitude *= SARSysCnst::RAD_TO_DEG;
    const double radius = std::hypot(point[0], point[1], point[2]);
    // The spacing as an angle seen from the earth's centre: 1.5 m at a radius of 6378137 m is
    // about 0.0000135 degrees.
    cellHeight = image.GetPixelSpacingRow() / radius * SARSysCnst::RAD_TO_DEG;
    cellWidth = image.GetPixelSpacingColumn() / radius * SARSysCnst::RAD_TO_DEG;
    return true;
}

// The line interval is the time in which the satellite flies one pixel spacing.
bool RSDCapella::setOrbit(const MetadataUtil::CapellaState& state) {
    double squareSum = 0;
    for (const auto* vector : state.GetOrbitList()) {
        if (!AddOrbitStateVector(vector)) return false;
        const double speed = std::hypot(vector->GetVelocityX(), vector->GetVelocityY(), vector->GetVelocityZ());
        squareSum += speed * speed;
    }
    // Uses the root mean square of the speeds: 2.25 m at 7500 m/s take 0.0003 s, and 86400 turns
    // seconds into days. Without vectors the mean is 0/0, so the interval becomes NaN.
    lineTimeIntervalMJD = azimuthPixelSpacing / std::sqrt(squareSum / double(orbitList.size())) / 86400;
    lineTimeIntervalMJDInverse = 1 / lineTimeIntervalMJD;
    return true;
}

// Rows and columns of an image on the map measure the scene, not radar lines, so they go to the
// scene's dimensions and Init works out the number of lines.
void RSDCapella::setProductType(const std::string& type, const MetadataUtil::CapellaImage& image) {
    inputDataCoordinate = type == "GEO"   ? SARSysCnst::CoordinateTerrain
                          : type == "GEC" ? SARSysCnst::CoordinateEllipsoid
                          : type == "SLC" ? SARSysCnst::CoordinateRadar
                                          : SARSysCnst::CoordinateUnknown;
    if (isOnMap()) productType = "GRD";
    isSLC = type == "SLC";
    if (isSLC) productType = type;
    (isOnMap() ? sceneHeight : numberOfLines) = image.GetNumberOfRows();
    (isOnMap() ? sceneWidth : numberOfSamples) = image.GetNumberOfCols();
}

// Without this geometry the first slant range remains unknown, and so do positions.
bool RSDCapella::setSlantPlane(const MetadataUtil::CapellaImageGeometry* geometry) {
    if (!geometry || !MetadataUtil::isNamed(geometry->GetType(), "slant_plane")) return true;
    UTCTime firstLine;
    if (!firstLine.Set(geometry->GetFirstLineTime())) return false;
    azimuthTimeIntervalSeconds = geometry->GetDeltaLineTime();
    // Replaces the estimate made by setOrbit.
    lineTimeIntervalMJD = azimuthTimeIntervalSeconds / 86400;
    lineTimeIntervalMJDInverse = 1 / lineTimeIntervalMJD;
    timeFirstLineMJD = firstLine.mjd;
    // There is one interval fewer than there are lines: 6000 lines at 0.0005 s end 2.9995 s after
    // the first. The number of lines must have been set by setProductType.
    timeLastLineMJD = firstLine.mjd + double(numberOfLines - 1) * lineTimeIntervalMJD;
    slantRangeToFirstPixel = geometry->GetRangeToFirstSample();
    setRangeSpacing(geometry->GetDeltaRangeTime());
    nearRangeOnLeft = true;
    return true;
}

bool RSDCapella::Init(bool) {
    // The negated comparison refuses NaN as well as zero and negative intervals.
    if (!SetStartAndEndTimeMJDs() || !(lineTimeIntervalMJD > 0)) return false;
    // NaN here means that setSlantPlane gave no line times, so those of the acquisition are used.
    if (std::isnan(timeFirstLineMJD)) {
        timeFirstLineMJD = startTimeMJD;
        timeLastLineMJD = stopTimeMJD;
    }
    if (isOnMap()) {
        // Whole intervals plus one: 1 s at 0.0003 s holds 3333 intervals, hence 3334 lines. The
        // orbit below is built for this count, so the count comes first.
        numberOfLines = int64_t((stopTimeMJD - startTimeMJD) / lineTimeIntervalMJD) + 1;
        slantRangeToFirstPixel = 100000;
    }
    orbitStateVectors.reset(
        OrbitStateVectors::NewOrbitStateVectors(orbitList, timeFirstLineMJD, lineTimeIntervalMJD, size_t(numberOfLines)));
    for (const char* name : {"Beta0_HH", "Beta0_VV"}) validCalibratedBandNames[name] = name;
    return initialized = orbitStateVectors != nullptr;
}

const RSDFactory::Family family{SARSysCnst::FamilyCapella, &RSDFactory::Load<RSDCapella>};

}

}
