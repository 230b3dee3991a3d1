// Support data of ICEYE products: images of one polarisation, in one file.
#include <algorithm>
#include <stdexcept>
#include "sar/foundation/SARSupportData.h"
#include "sar/metadata/ICEYEMetadata.h"
#include "sar/supportdata/GeoLocationGrid.h"

// Copies the metadata of an ICEYE product into the fields of the base class RSD and adds
// coordinate conversions and a grid for tie points. LoadMetadata reads the parts in turn and
// returns false when one that it tests is absent or unreadable. Init then runs the steps of the
// base class and ends with ValidateInputs, which throws instead of returning false. The overrides
// for corners, centre and line times read the metadata pointer, so LoadMetadata has to set it
// before they can succeed.
inline namespace tessarin {

namespace {

// A position in the image: column, row, latitude and longitude.
bool readPosition(const std::vector<double>& position, double& latitude, double& longitude) {
    // Both outputs are written before the range check, so after a refusal they may hold values out
    // of range. The limits themselves are allowed, and NaN fails the comparison.
    if (position.size() != 4) return false;
    latitude = position[2];
    longitude = position[3];
    return std::abs(latitude) <= 90 && std::abs(longitude) <= 180;
}

class RSDICEYE : public RSD {
public:
    // Null until LoadMetadata has made the grid, which it does near its end.
    TiePointGeocoding* GetTiePointGeocoding() const override { return grid ? grid->GetTiePointGeocoding() : nullptr; }
    TiePointGrid* GetTiePointGridIncidenceAngle() const override { return grid ? grid->GetTiePointGridIncidenceAngle() : nullptr; }

    CoordinateConversion* NewCoordinateConversion() const override { return new CoordinateConversion; }
    // An index without a conversion gives NaN here and the base class's coefficients in the two
    // methods below, so asking past the end of the list does no harm.
    double GetCoordinateConversionAzimuthTimeMJD(size_t index) const override {
        const auto* conversion = GetCoordinateConversion(index);
        return conversion ? conversion->GetAzimuthTimeMJD() : NAN;
    }
    const Numbers& GetCoordConversionGR2SRCoefficients(size_t index) const override {
        const auto* conversion = GetCoordinateConversion(index);
        return conversion ? conversion->GetGR2SRCoefficients() : RSD::GetCoordConversionGR2SRCoefficients(index);
    }
    const Numbers& GetCoordConversionSR2GRCoefficients(size_t index) const override {
        const auto* conversion = GetCoordinateConversion(index);
        return conversion ? conversion->GetSR2GRCoefficients() : RSD::GetCoordConversionSR2GRCoefficients(index);
    }

protected:
    bool LoadMetadata(const ISARSupportData& supportData, AppParameters& appParameters, Parameters** parameters) override;
    // Validation comes after the steps of the base class and so judges the values as those leave
    // them.
    bool Init(bool revalidate) override {
        validCalibratedBandNames["Beta0_VV"] = "Beta0_VV";
        return RSD::Init(revalidate) && ValidateInputs(revalidate);
    }
    bool ValidateInputs(bool revalidate) override;  // throws std::runtime_error for an unusable product

    // Stops at the first bad corner. setNearRangeSide depends on its success, because it indexes
    // the near and far positions without testing their size.
    bool PopulateFirstAndLastNearFarLatLon() override {
        return metadata && readPosition(metadata->GetCoordFirstNear(), firstNearLatitude, firstNearLongitude) &&
               readPosition(metadata->GetCoordFirstFar(), firstFarLatitude, firstFarLongitude) &&
               readPosition(metadata->GetCoordLastNear(), lastNearLatitude, lastNearLongitude) &&
               readPosition(metadata->GetCoordLastFar(), lastFarLatitude, lastFarLongitude);
    }
    bool SetCenterLatLonAndCenterHeading() override {
        if (!metadata) return false;
        sceneHeading = sceneReverseHeading = metadata->GetHeading();
        return std::isfinite(sceneHeading) && readPosition(metadata->GetCoordCenter(), sceneCentreLatitude, sceneCentreLongitude);
    }
    bool SetFirstAndLastLineTimeMJD() override;
    // The arguments play no part, as a single file leaves nothing to choose. With no file or
    // several, the answer is null.
    const std::string* FindMeasurementFile(const std::string&, const std::string&) const override {
        return measurementFileNames.size() == 1 ? &measurementFileNames[0] : nullptr;
    }

private:
    bool setupCoordinateConversion();
    void setNearRangeSide();

    const MetadataUtil::ICEYEMetadata* metadata = nullptr;  // owned by the support data of the operator's parameters
    std::unique_ptr<GeoLocationGridICEYE> grid;
};

bool RSDICEYE::LoadMetadata(const ISARSupportData& supportData, AppParameters& appParameters, Parameters** parameters) {
    if (!RSD::LoadMetadata(supportData, appParameters, parameters)) return false;
    metadata = dynamic_cast<const MetadataUtil::ICEYEMetadata*>(supportData.GetAbstractMetadata(nullptr));
    if (!metadata) return false;
    // A sensor of another family is not refused here but later, in ValidateInputs.
    sensorCode = SARSensorUtil::IsSupportedSARSensor(metadata->GetSensorName().c_str());

    averagePRF = metadata->GetAcquisitionPrf();
    startTime = metadata->GetStartTime();
    stopTime = metadata->GetStopTime();
    acquisitionMode = metadata->GetAcquisitionMode();
    averageHeight = metadata->GetAvgSceneHeight();
    azimuthTimeIntervalSeconds = metadata->GetAzimuthTimeInterval();
    azimuthPixelSpacings = {metadata->GetAzimuthSpacing()};
    rangePixelSpacings = {metadata->GetRangeSpacing()};
    numberOfLines = metadata->GetNumAzSamples();
    numberOfSamples = metadata->GetNumRgSamples();
    // setupCoordinateConversion needs numberOfSamples from above to know how far the image
    // reaches.
    if (!PopulateFirstAndLastNearFarLatLon() || !SetCenterLatLonAndCenterHeading() || !setupCoordinateConversion()) return false;

    incidenceAngleNearRange = metadata->GetIncidenceNear();
    incidenceAngleFarRange = metadata->GetIncidenceFar();
    incidenceAngleMidSwath = metadata->GetIncidenceCenter();
    slantRangeTime = metadata->GetFirstPixelTime();
    slantRangeToFirstPixel = metadata->GetSlantRangeToFirstPixel();
    rangeSamplingRate = metadata->GetRangeSamplingRate();
    radarFrequency = metadata->GetCarrierFrequency();
    for (const auto* vector : metadata->GetStateVectors())
        if (!AddOrbitStateVector(vector)) return false;

    polarizationList = {metadata->GetPolarization()};
    // Look side and pass give a first answer for the side of near range. setNearRangeSide has to
    // follow, so that the corners can overrule it.
    if (!SetSideOfOrbit(metadata->GetLookSide(), metadata->GetOrbitDirection())) return false;
    setNearRangeSide();
    const std::string& level = metadata->GetProductLevel();
    // The comparison is exact: "grd" in small letters is unknown, leaves productType alone and
    // fails in ValidateInputs.
    const bool isKnown = level == "GRD" || level == "SLC";
    inputDataCoordinate = isKnown ? SARSysCnst::CoordinateRadar : SARSysCnst::CoordinateUnknown;
    if (isKnown) productType = level;
    isSLC = level == "SLC";
    measurementFileNames.push_back(metadata->GetProductFile());

    // Just the presence of the coefficients is tested here; their values are not read.
    if (!metadata->GetIncidenceAngleCoefficients()) return false;
    // Sized by the image, so the numbers of lines and samples must be known: 2000 by 5000 in the
    // tests.
    grid = std::make_unique<GeoLocationGridICEYE>(size_t(numberOfLines), size_t(numberOfSamples));
    return SetupDataLinks(appParameters) && SetSourceBands("-");
}

// Determined by the corners, because images are not always oriented as look side and pass suggest.
void RSDICEYE::setNearRangeSide() {
    // Columns 1 and 5000 put near range on the left, 5000 and 1 on the right. Equal columns decide
    // nothing, and the earlier answer stays.
    const double nearColumn = metadata->GetCoordFirstNear()[0], farColumn = metadata->GetCoordFirstFar()[0];
    if (nearColumn != farColumn) nearRangeOnLeft = nearColumn < farColumn;
}

// Makes one conversion for each entry. A product without the element is refused, while an empty
// list passes and leaves the flag for slant to ground range as it was.
bool RSDICEYE::setupCoordinateConversion() {
    const auto* conversions = metadata->GetCoordinateConversion();
    if (!conversions) return false;
    const double spacing = metadata->GetRangeSpacing();
    for (const auto* entry : conversions->GetCoordinateConversionList()) {
        auto* conversion = coordinateConversions.emplace_back(NewCoordinateConversion());
        conversion->SetAzimuthTime(entry->GetAzimuthTime());
        conversion->SetGroundRangeOrigin(entry->GetGr0());
        conversion->SetSlantRangeTime(entry->GetSlantRangeTime());
        for (double coefficient : entry->GetGrsrCoefficients()) conversion->AddGR2SRCoefficient(coefficient);
        // The inverse is built up to the far end of the image: an origin of 0 and 5000 samples of
        // 2.5 m give 12500 m. It is derived from the coefficients added above, so they come first.
        // Failing to build it does not end the load by itself; IsValid decides that.
        if (conversion->BuildSR2GRCoefficients(entry->GetGr0() + double(numberOfSamples) * spacing, spacing))
            slantRangeToGroundRangeCoeffsExist = true;
        if (!conversion->IsValid()) return false;
    }
    return true;
}

// Lines are timed by zero Doppler, not by the start and stop of the acquisition, which may lie
// further apart. Equal times are refused too, so an image has to span some time.
bool RSDICEYE::SetFirstAndLastLineTimeMJD() {
    UTCTime first, last;
    firstLineTime = metadata->GetZeroDopplerStartTime();
    lastLineTime = metadata->GetZeroDopplerStopTime();
    if (!first.Set(firstLineTime) || !last.Set(lastLineTime)) return false;
    timeFirstLineMJD = first.mjd;
    timeLastLineMJD = last.mjd;
    return timeFirstLineMJD < timeLastLineMJD;
}

// Returns true or throws, but never returns false. The argument is not used.
bool RSDICEYE::ValidateInputs(bool) {
    // The test product says "stripmap" and still passes as "Stripmap", whereas a trailing blank
    // makes it fail.
    const auto isMode = [&](const char* mode) { return SARUtilString::Compare(true, acquisitionMode, mode) == 0; };
    // The test for an empty list comes first, since reading element 0 would otherwise go past the
    // end. A NaN spacing is not greater than 0 and fails.
    const auto isSpacing = [](const Numbers& spacings) { return !spacings.empty() && spacings[0] > 0; };
    // Gathered so that a single check finds a NaN or an infinity. Whether near, middle and far
    // angles are in order is not judged here.
    const double angles[] = {sceneCentreLatitude, sceneCentreLongitude, sceneHeading, sceneReverseHeading,
                             firstNearLatitude, firstNearLongitude, firstFarLatitude, firstFarLongitude,
                             lastNearLatitude, lastNearLongitude, lastFarLatitude, lastFarLongitude,
                             incidenceAngleFarRange, incidenceAngleNearRange, incidenceAngleMidSwath};
    // Comparisons with NaN are false, so a number that was never set fails instead of slipping
    // through. The limit of the height belongs to the range: 15000 passes, 15000.5 does not.
    if (SARSysCnst::FamilyOf(sensorCode) == SARSysCnst::FamilyICEYE && averagePRF > 0 &&
        (isMode("Spotlight") || isMode("Scan") || isMode("Stripmap")) && std::abs(averageHeight) <= 15000 &&
        azimuthTimeIntervalSeconds > 0 && isSpacing(azimuthPixelSpacings) && isSpacing(rangePixelSpacings) && numberOfLines >= 1 &&
        numberOfSamples >= 1 && std::all_of(std::begin(angles), std::end(angles), [](double value) { return std::isfinite(value); }) &&
        polarizationList == Texts{"VV"} && (productType == "GRD" || productType == "SLC") &&
        inputDataCoordinate == SARSysCnst::CoordinateRadar && measurementFileNames.size() == 1)
        return true;
    throw std::runtime_error("metadata validation error");
}

const RSDFactory::Family family{SARSysCnst::FamilyICEYE, &RSDFactory::Load<RSDICEYE>};

}

}
