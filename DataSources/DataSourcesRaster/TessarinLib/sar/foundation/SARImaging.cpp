/*
 * Finds where a point on the ground appears in a radar image, and which geographic box a part of
 * the image covers. For a point, the orbit gives the time at which the sensor passes it with zero
 * Doppler; that time gives the line, and the distance at that time gives the sample. The box comes
 * from four corner positions, taken from tie points if the image has them and otherwise
 * interpolated between the corners of the image.
 */
#include <algorithm>
#include <stdexcept>
#include "sar/foundation/SARUtil.h"
#include "sar/supportdata/rsd.h"
#include "sar/terrain/SARGeocoding.h"
#include "sar/terrain/TiePointGeocoding.h"

inline namespace tessarin {

// Works on a local copy and assigns out at the end, so a failure leaves out with default values.
// The indices are not limited to the image: a point outside it may give a negative line or one
// past the end.
bool SARUtil::GetRadarImagingGeometryInfo(const RSD& rsd, double height, double latitude, double longitude, PositionData& out) {
    out = {};
    PositionData position;
    const auto* orbit = rsd.GetOrbitStateVectors();
    if (!orbit || !GeoToXYZWGS84(height, latitude, longitude, &position.target)) return false;
    const double time = SARGeocoding::GetZeroDopplerTime(*orbit, position.target, rsd.GetLineTimeIntervalMJD(), rsd.GetWaveLength());
    position.slantRange = SARGeocoding::CalculateSlantRange(*orbit, position.target, position.sensor, time);
    if (!(position.slantRange > 1e-16)) return false;
    position.azimuthIndex = (time - rsd.GetTimeFirstLineMJD()) * rsd.GetLineTimeIntervalMJDInverse();
    position.rangeIndex = rsd.SlantRangeToGroundRangeCoeffsExist()
                           ? SARGeocoding::ComputeRangeIndex(true, rsd.GetCoordinateConversionList(), rsd.GetTimeFirstLineMJD(),
                                                             rsd.GetTimeLastLineMJD(), rsd.GetRangePixelSpacing(), position.slantRange,
                                                             rsd.GetSlantRangeToFirstPixel(), time, size_t(rsd.GetNumberOfSamples()))
                           : (position.slantRange - rsd.GetSlantRangeToFirstPixel()) / rsd.GetRangePixelSpacing();
    // Ranges were counted from the near edge. If that edge is on the right, the index is mirrored:
    // 0 in an image of 1000 samples becomes 999.
    if (!rsd.IsNearRangeOnLeft()) position.rangeIndex = double(rsd.GetNumberOfSamples() - 1) - position.rangeIndex;
    if (std::isnan(position.azimuthIndex) || std::isnan(position.rangeIndex) || !position.sensor.IsValid()) return false;
    out = position;
    return true;
}

// Once there is an orbit, time is overwritten even if the result is false. A negative or NaN time
// means that none was found.
bool SARUtil::GetZeroDopplerTime(const PosVector& target, const RSD& rsd, double& time) {
    const auto* orbit = rsd.GetOrbitStateVectors();
    if (!orbit) return false;
    time = SARGeocoding::GetZeroDopplerTime(*orbit, target, rsd.GetLineTimeIntervalMJD(), rsd.GetWaveLength());
    return time >= 0;
}

bool SARUtil::ComputeImageGeographicBoundaryCoordinates(const RSD* rsd, double* box, int64_t lineA, int64_t lineB, int64_t sampleA,
                                                        int64_t sampleB) {
    if (!rsd || !box) throw std::invalid_argument("ERROR: Invalid input argument(s).");
    const auto* geocoding = rsd->GetTiePointGeocoding();
    // Starts with the bounds inside out, so that the first valid corner replaces them all.
    double south = 90, north = -90, west = 180, east = -180;
    for (const int64_t line : {lineA, lineB})
        for (const int64_t sample : {sampleA, sampleB}) {
            double latitude = NAN, longitude = NAN;
            if (geocoding) {
                if (!geocoding->GetGeoPosition(double(line), double(sample), latitude, longitude)) {
                    std::fill_n(box, 4, NAN);
                    return false;
                }
            } else {  // interpolates between the corners of the image
                // 0 at the first line and 1 at the last.
                const double down = double(line) / double(rsd->GetNumberOfLines() - 1);
                double across = double(sample) / double(rsd->GetNumberOfSamples() - 1);
                // Here sample 0 is at far range, while the interpolation counts from near range.
                if (rsd->SampleNumbersIncreaseWithRangeTime() == RSD::OrderDecreasing) across = 1 - across;
                // Interpolates along both edges first, then between them. Near values 10 and 12
                // and far values 20 and 22, halfway down and a quarter across, give 11 and 21 and
                // then 13.5.
                const auto between = [&](double firstNear, double lastNear, double firstFar, double lastFar) {
                    return std::lerp(std::lerp(firstNear, lastNear, down), std::lerp(firstFar, lastFar, down), across);
                };
                latitude =
                    between(rsd->GetFirstNearLatitude(), rsd->GetLastNearLatitude(), rsd->GetFirstFarLatitude(), rsd->GetLastFarLatitude());
                longitude = between(rsd->GetFirstNearLongitude(), rsd->GetLastNearLongitude(), rsd->GetFirstFarLongitude(),
                                    rsd->GetLastFarLongitude());
            }
            south = std::min(south, latitude);
            north = std::max(north, latitude);
            west = std::min(west, longitude);
            east = std::max(east, longitude);
        }
    // min and max keep the bound when the new value is NaN, so corners without coordinates leave
    // the bounds inside out and fail here. A box without height or width fails too. The box holds
    // four values: south, north, west, east.
    if (south < north && west < east) {
        const double corners[] = {south, north, west, east};
        std::copy(std::begin(corners), std::end(corners), box);
        return true;
    }
    // Without tie points the caller's box stays as it was.
    if (geocoding) std::fill_n(box, 4, NAN);
    return false;
}

}
