// Times, spacings, angles and corners of the image, derived from the metadata of the product.
#include <algorithm>
#include "sar/foundation/Band.h"
#include "sar/foundation/OrNull.h"
#include "sar/metadata/StateVector.h"
#include "sar/supportdata/rsd.h"
#include "sar/terrain/DemLineIntersector.h"
#include "sar/terrain/Vectors.h"

inline namespace tessarin {

namespace {

// A NaN fails this comparison, as it does in the two checks below, so a missing value is refused
// like one out of range.
bool isLatitude(double value) { return std::abs(value) <= 90; }
bool isLongitude(double value) { return std::abs(value) <= 180; }
bool isIncidence(double value) { return value >= 0 && value <= 90; }

}

// Keeps both MJDs even when it returns false, so callers must heed the result. The stop has to be
// strictly later than the start.
bool RSD::SetStartAndEndTimeMJDs() {
    UTCTime start, stop;
    const bool areValid = start.Set(startTime) && stop.Set(stopTime);
    startTimeMJD = start.mjd;
    stopTimeMJD = stop.mjd;
    return areValid && stopTimeMJD > startTimeMJD;
}

bool RSD::AddOrbitStateVector(const MetadataUtil::StateVectorNode* vector) {
    if (!vector) return false;
    auto* copy =
        OrbitStateVector::NewOrbitStateVector(vector->GetTimeMJD(), vector->GetPositionX(), vector->GetPositionY(), vector->GetPositionZ(),
                                              vector->GetVelocityX(), vector->GetVelocityY(), vector->GetVelocityZ());
    return AddOrbitStateVectorObject(&copy);
}

// Right-looking on an ascending pass and left-looking on a descending one set both flags; the
// other two pairings clear them. Case is ignored, and any other text returns false with the flags
// unchanged.
bool RSD::SetSideOfOrbit(const std::string& lookSide, const std::string& passDirection) {
    const auto is = [](const std::string& text, const char* name) { return SARUtilString::Compare(true, text, name) == 0; };
    const bool right = is(lookSide, "right"), ascending = is(passDirection, "ascending");
    if ((!right && !is(lookSide, "left")) || (!ascending && !is(passDirection, "descending"))) return false;
    orbitOnWest = nearRangeOnLeft = right == ascending;
    return true;
}

bool RSD::SetFirstAndLastLineTimeMJD() {
    timeFirstLineMJD = startTimeMJD;
    timeLastLineMJD = stopTimeMJD;
    return timeLastLineMJD > timeFirstLineMJD;
}

// Needs timeFirstLineMJD, so SetFirstAndLastLineTimeMJD has to run first. The interval is in days:
// 0.002 s is 0.002 / 86400, whose inverse is 43,200,000 lines a day.
bool RSD::SetOrbitStateVectors() {
    lineTimeIntervalMJD = SARUtil::ComputeLineTimeIntervalMJD(azimuthTimeIntervalSeconds);
    if (std::isnan(lineTimeIntervalMJD)) return false;
    orbitStateVectors.reset(
        OrbitStateVectors::NewOrbitStateVectors(orbitList, timeFirstLineMJD, lineTimeIntervalMJD, size_t(numberOfLines)));
    lineTimeIntervalMJDInverse = 1 / lineTimeIntervalMJD;
    return orbitStateVectors != nullptr;
}

std::pair<int64_t, double> RSD::GetBurstStart(int64_t line) const {
    if (burstTimes.empty()) return {0, timeFirstLineMJD};
    const auto burst = std::clamp<int64_t>(line / linesPerBurst, 0, int64_t(burstTimes.size()) - 1);
    return {burst * linesPerBurst, burstTimes[size_t(burst)]};
}

bool RSD::ComputePixelSpacing(double& azimuth, double& range, const Numbers& azimuthList, const Numbers& rangeList) {
    const auto mean = [](const Numbers& list) {
        double sum = 0;
        // One spacing that is not above tiny turns the whole sum into NaN, so a bad entry spoils
        // the mean instead of shifting it: {10.0, 0.0, 10.2} gives NaN, not 6.73.
        for (double spacing : list) sum += spacing > tiny ? spacing : NAN;
        return sum / double(list.size());  // NaN for an empty list
    };
    azimuth = mean(azimuthList);
    range = mean(rangeList);
    // NaN fails the comparisons; the comma expression then sets both outputs to NaN, even if just
    // one list was bad, and yields false.
    return (azimuth > tiny && range > tiny) || (azimuth = range = NAN, false);
}

bool RSD::SetAverageAzimuthAndRangePixelSpacings() {
    if (!ComputePixelSpacing(azimuthPixelSpacing, rangePixelSpacing, azimuthPixelSpacings, rangePixelSpacings)) return false;
    rangePixelSpacingInverse = 1 / rangePixelSpacing;
    return true;
}

bool RSD::ComputeAveragePRF() {
    if (pulseRepetitionFrequencies.empty()) return false;
    double sum = 0;
    // As with the spacings, one unnamed or non-positive frequency makes the average NaN; 480 and
    // 490 give 485.
    for (const auto& [name, frequency] : pulseRepetitionFrequencies) sum += !name.empty() && frequency > 0 ? frequency : NAN;
    averagePRF = sum / double(pulseRepetitionFrequencies.size());
    return !std::isnan(averagePRF);
}

// Without inputs the average is 0 and the result true. A NaN height, an unreadable time or a time
// already in terrainHeightsByTime stops the loop, with averageHeight still 0 and the earlier
// entries kept.
bool RSD::SetAverageTerrainHeight() {
    averageHeight = 0;
    double sum = 0;
    for (const auto& [utc, height] : terrainHeightInputs) {
        UTCTime time;
        if (std::isnan(height) || !time.Set(utc) || !terrainHeightsByTime.try_emplace(utc, time.mjd, height).second) return false;
        sum += height;
    }
    if (!terrainHeightInputs.empty()) averageHeight = sum / double(terrainHeightInputs.size());
    return true;
}

// Stores nothing and lets equal angles pass, while GetFarMidAndNearIncidenceAngle wants them
// strictly rising.
bool RSD::SetNearAndFarIncidenceAngle() {
    return isIncidence(incidenceAngleNearRange) && isIncidence(incidenceAngleFarRange) &&
           incidenceAngleNearRange <= incidenceAngleMidSwath && incidenceAngleMidSwath <= incidenceAngleFarRange;
}

bool RSD::GetFarMidAndNearIncidenceAngle(double& far, double& mid, double& near) const {
    far = incidenceAngleFarRange;
    mid = incidenceAngleMidSwath;
    near = incidenceAngleNearRange;
    return far > mid && mid > near;
}

// NaN stands for a missing scene or image; the forward projection tests !(farRange > 0), which
// catches it.
double RSD::GetSlantRangeFarEdge() const {
    const auto* image = sceneAttributes ? sceneAttributes->GetImageAttributes(0) : nullptr;
    return image ? image->GetSlantRangeFarEdge() : NAN;
}

double RSD::GetSlantRangeNearEdge() const {
    const auto* image = sceneAttributes ? sceneAttributes->GetImageAttributes(0) : nullptr;
    return image ? image->GetSlantRangeNearEdge() : NAN;
}

bool RSD::GetFirstAndLastNearFarLatLon() {
    return PopulateFirstAndLastNearFarLatLon() && isLatitude(firstNearLatitude) && isLongitude(firstNearLongitude) &&
           isLatitude(firstFarLatitude) && isLongitude(firstFarLongitude) && isLatitude(lastNearLatitude) &&
           isLongitude(lastNearLongitude) && isLatitude(lastFarLatitude) && isLongitude(lastFarLongitude);
}

bool RSD::PopulateFirstAndLastNearFarLatLonFromForwardProjection() {
    const double nearRange = GetSlantRangeNearEdge(), farRange = GetSlantRangeFarEdge();
    if (!(nearRange > 0) || !(farRange > 0) || !terrainModel || !orbitStateVectors) return false;
    // The entries refer to the members themselves, so corners done before a failure keep their new
    // values.
    const struct {
        double time, range;
        double &latitude, &longitude;
    } corners[] = {{timeFirstLineMJD, nearRange, firstNearLatitude, firstNearLongitude},
                   {timeFirstLineMJD, farRange, firstFarLatitude, firstFarLongitude},
                   {timeLastLineMJD, nearRange, lastNearLatitude, lastNearLongitude},
                   {timeLastLineMJD, farRange, lastFarLatitude, lastFarLongitude}};
    const bool looksLeft = SARUtilString::Compare(true, antennaPointingDirection, "left") == 0;
    return orNull([&] {
        const DemLineIntersector terrain(terrainModel.get());
        for (const auto& corner : corners) {
            PosVector satellite, sum(0, 0, 0);
            VelVector velocity;
            if (!orbitStateVectors->RetrievePositionVelocity(corner.time, satellite, velocity)) return false;
            auto points = terrain.Intersect(corner.range, satellite, velocity);
            // For a satellite on the x axis moving towards +z, velocity x position points to +y,
            // the right-hand side as seen along the flight. A negative dot product therefore means
            // left, and points on the side the antenna does not look at are dropped.
            const PosVector toTheRight = cross({velocity.vx, velocity.vy, velocity.vz}, satellite);
            std::erase_if(points, [&](const PosVector& point) { return (dot(point - satellite, toTheRight) < 0) != looksLeft; });
            if (points.empty()) return false;
            for (const auto& point : points) sum = sum + point;
            const PosVector mean = sum / double(points.size());
            double height = 0;
            rq_cart_to_curv(6378137.0, 0.006694379990141381, mean.x, mean.y, mean.z, &corner.latitude, &corner.longitude, &height);
            corner.latitude *= SARSysCnst::RAD_TO_DEG;
            corner.longitude *= SARSysCnst::RAD_TO_DEG;
            // A corner is accepted only where a DEM tile covers it.
            if (size_t raster = 0; !terrainModel->FindDEMRasterTile(corner.latitude, corner.longitude, raster)) return false;
        }
        return true;
    });
}

}
