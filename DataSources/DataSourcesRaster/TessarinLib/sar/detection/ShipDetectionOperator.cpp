#include "sar/detection/ShipDetectionOperator.h"
#include <numbers>
#include "sar/detection/DiagnosticLog.h"
#include "sar/detection/ShipDetector.h"
#include "sar/foundation/OrNull.h"
#include "sar/foundation/SARUtil.h"
#include "sar/supportdata/rsd.h"
#include "sar/terrain/ImagePosition.h"
#include "sar/terrain/MapImage.h"
#include "sar/terrain/TiePointGeocoding.h"

inline namespace tessarin {

using namespace ShipDetectionUtil;
using TerrainFlattening::MapImage;

namespace {

int32_t pixelsIn(double metres, double spacing, int32_t fewest) {
    const double pixels = metres / spacing;
    return pixels > fewest ? int32_t(std::min(pixels, double(std::numeric_limits<int32_t>::max()))) : fewest;
}

}

ShipDetectionOperator::ShipDetectionOperator() : SAROperator(SARSysCnst::SAR_OPERATOR_SHIP_DETECTION) {}
ShipDetectionOperator::~ShipDetectionOperator() = default;

void ShipDetectionOperator::Release::operator()(RSD* data) const { RSDFactory::DeleteRSD(&data); }

ShipDetectionOperator* ShipDetectionOperator::NewShipDetectionOperator(RSDParameters& parameters, RSDParameters** sensor) {
    return orNull([&] {
        std::unique_ptr<ShipDetectionOperator> newOperator(new ShipDetectionOperator);
        return newOperator->Init(parameters, sensor) ? newOperator.release() : nullptr;
    });
}

bool ShipDetectionOperator::DeleteShipDetectionOperator(ShipDetectionOperator** shipDetection) {
    if (shipDetection) delete std::exchange(*shipDetection, nullptr);
    return true;
}

bool ShipDetectionOperator::SetShipDetectionGenericParameters(Parameters& parameters) {
    try {
        parameters.appParameters.textParameters["SupportedUncalibratedInput"] = "false";
        return SetGenericParameters(parameters);
    } catch (const std::exception&) {
        return false;
    }
}

bool ShipDetectionOperator::Init(RSDParameters& parameters, RSDParameters** sensor) {
    if (!dynamic_cast<Parameters*>(&parameters) || !parameters.supportData) return false;
    const auto rasters = parameters.appParameters.inputRasters;  // loading removes them
    rsd.reset(RSDFactory::NewRSD(*parameters.supportData, parameters.appParameters, sensor));
    if (!rsd || !rsd->Initialized()) return false;
    sensorCode = rsd->GetSensorCode();
    const std::string& type = rsd->GetProductType();
    isOnMap = rsd->GetInputDataCoordinate() != SARSysCnst::CoordinateRadar || type == "GCC" || type == "GCD";
    if (isOnMap && !rasters.empty()) mapImage = std::make_unique<MapImage>(rasters);
    return true;
}

bool ShipDetectionOperator::FindShips(const std::vector<TwoDimDoubleArray>& channels, TwoDimCharArray& mask, TwoDimCharArray& boxMask,
                                      signed char validValue, signed char excludedValue, signed char, double minShipSize,
                                      double maxShipSize, double borderDistance, const std::vector<std::string>& channelNames,
                                      std::vector<Corners>& boxCorners) const {
    const double range = rsd->GetRangePixelSpacing(), azimuth = rsd->GetAzimuthPixelSpacing(), looks = rsd->GetENL();
    ShipDetector detector;
    detector.borderWidth = pixelsIn(borderDistance, std::sqrt(range * azimuth), 0);
    detector.minSizeI = pixelsIn(minShipSize, range, 1);
    detector.minSizeJ = pixelsIn(minShipSize, azimuth, 1);
    detector.maxSizeI = pixelsIn(maxShipSize, range, 1);
    detector.maxSizeJ = pixelsIn(maxShipSize, azimuth, 1);
    detector.numLooks = std::isfinite(looks) && looks > 0 ? looks : 4.4;

    Boxes boxes;
    detector.doWork(channels, mask, validValue, excludedValue, channelNames, boxes);
    for (DataUtilities::bbox& box : boxes) {
        bool hasShip = false;
        box.visit([&](int32_t i, int32_t j) { hasShip |= mask(i, j) == 1; });
        const double length = std::hypot((double(box.iMax) - box.iMin + 1) * range, (double(box.jMax) - box.jMin + 1) * azimuth);
        if (!hasShip || length < minShipSize) box.clear();
    }
    boxMask.reset(0);
    drawFrames(boxMask, boxes, 10);
    for (const DataUtilities::bbox& box : boxes)
        if (!box.empty() && !getBboxLatLonCorners(box, boxCorners.emplace_back())) {
            boxCorners.pop_back();
            return false;
        }
    if (diagnosticLog()) logAmbiguities(boxes);
    return true;
}

bool ShipDetectionOperator::geolocate(double line, double pixel, double& latitude, double& longitude) const {
    if (isOnMap) {
        std::vector<WKSPoint> points{{pixel + 0.5, line + 0.5}};
        if (mapImage) mapImage->toGround(points);
        latitude = points[0].y, longitude = points[0].x;
        return mapImage && std::isfinite(latitude) && std::isfinite(longitude);
    }
    if (rsd->GetOrbitStateVectors()) return findOnGround(*rsd, line, pixel, 0, latitude, longitude);
    const auto* geocoding = rsd->GetTiePointGeocoding();  // less exact: its points may be on hills
    return geocoding && geocoding->GetGeoPosition(line, pixel, latitude, longitude);
}

bool ShipDetectionOperator::getBboxLatLonCorners(const DataUtilities::bbox& box, Corners& corners) const {
    corners.clear();
    for (const auto& [i, j] : {std::pair(box.iMin, box.jMin), {box.iMax, box.jMin}, {box.iMax, box.jMax}, {box.iMin, box.jMax}}) {
        auto& [latitude, longitude] = corners.emplace_back(NAN, NAN);
        if (!geolocate(j, i, latitude, longitude)) {
            corners.clear();
            return false;
        }
    }
    return true;
}

bool ShipDetectionOperator::GetPixelPosition(double height, double latitude, double longitude, double& azimuthIndex,
                                             double& rangeIndex) const {
    if (isOnMap) {
        std::vector<WKSPoint> points{{longitude, latitude}};
        if (mapImage && std::abs(latitude) <= 90) mapImage->toImage(points);
        else points = {{NAN, NAN}};
        const bool isKnown = std::isfinite(points[0].x) && std::isfinite(points[0].y);
        azimuthIndex = isKnown ? points[0].y - 0.5 : NAN;
        rangeIndex = isKnown ? points[0].x - 0.5 : NAN;
        return isKnown;
    }
    ImagePosition position;
    const bool found = rsd && findExtrapolated(*rsd, height, latitude, longitude, position);
    azimuthIndex = position.line;
    rangeIndex = position.column;
    return found;
}

// Logs how far along the track the ambiguities of a bright ship appear.
void ShipDetectionOperator::logAmbiguities(const Boxes& boxes) const {
    const auto* orbit = rsd->GetOrbitStateVectors();
    if (!orbit) return;
    const double inclination = rsd->GetOrbitInclination(), revolutions = rsd->GetRevolutionsPerDay(), prf = rsd->GetAveragePRF();
    const double factor = rsd->GetWaveLength() / (2 * (1 - std::cos(inclination * std::numbers::pi / 180) / revolutions));
    logLine("metadata: ");
    logLine("orbitalInclAngle = ", inclination, " degrees");
    logLine("revPerDay = ", revolutions);
    logLine("waveLen=", rsd->GetWaveLength());
    logLine("DazambFactor = ", factor);
    for (const DataUtilities::bbox& box : boxes) {
        if (box.empty()) continue;
        const int32_t line = (box.jMin + box.jMax) / 2, sample = (box.iMin + box.iMax) / 2;
        double latitude = NAN, longitude = NAN;
        PosVector ground, satellite;
        VelVector velocity;
        if (!geolocate(line, sample, latitude, longitude) || !SARUtil::GeoToXYZWGS84(0, latitude, longitude, &ground) ||
            !orbit->RetrievePositionVelocity(line * rsd->GetLineTimeIntervalMJD() + rsd->GetTimeFirstLineMJD(), satellite, velocity))
            return;
        const PosVector offset = satellite - ground;
        const double range = std::hypot(offset.x, offset.y, offset.z), speed = std::hypot(velocity.vx, velocity.vy, velocity.vz);
        logLine("box: azim=", line, ", range = ", sample, ", lat=", latitude, ", lon=", longitude, ", slantRange = ", range,
                ", prf = ", prf, ", vSat = ", speed, ", Dazamb1 = ", prf * factor * range / speed);
    }
}

}
