// A fictitious product for tests: a satellite that flies north over a meridian and looks east, at the equator.
#pragma once
#include "sar/foundation/SARUtil.h"
#include "sar/supportdata/rsd.h"
#include "sar/terrain/ImagePosition.h"

// Builds an RSD by filling its fields directly, so that code that needs an orbit, line times and
// image corners can run without a product on disk. The constructor sets the orbit, spacings and
// times first and finds the corners last, because findOnGround works from this object. A test that
// later changes the size, the times or the side of near range has to call SetCorners again, as
// FlyDownwards does.
inline namespace tessarin {

class RadarScene : public RSD {
public:
    RadarScene(int64_t lines = 1000, int64_t samples = 800, double spacing = 10, double meridian = 0) {
        constexpr double day = 59000, radius = 7.07e6, speed = 7500, earth = 6378137;
        const double longitude = meridian * 0.017453292519943295, x = std::cos(longitude), y = std::sin(longitude);
        // Thirteen state vectors, 10 s apart, cover a minute before and after the first line,
        // which is taken over the equator at k = 0.
        for (int k = -6; k <= 6; ++k) {
            const double angle = 10 * k * speed / radius, c = std::cos(angle), s = std::sin(angle);
            auto* vector =
                OrbitStateVector::NewOrbitStateVector(day + 10 * k / 86400.0, radius * c * x, radius * c * y, radius * s,
                                                      -speed * s * x, -speed * s * y, speed * c);
            AddOrbitStateVectorObject(&vector);
        }
        orbitStateVectors.reset(OrbitStateVectors::NewOrbitStateVectors(orbitList));
        numberOfLines = lines;
        numberOfSamples = samples;
        azimuthPixelSpacing = rangePixelSpacing = spacing;
        rangePixelSpacingInverse = 1 / spacing;
        // The point below the satellite moves slower than the satellite by earth / radius, so a
        // line of 10 m takes 10 * 7.07e6 / 6378137 / 7500 = 0.00148 s, stored in days.
        lineTimeIntervalMJD = spacing * radius / earth / speed / 86400;
        lineTimeIntervalMJDInverse = 1 / lineTimeIntervalMJD;
        azimuthTimeIntervalSeconds = lineTimeIntervalMJD * 86400;
        timeFirstLineMJD = day;
        timeLastLineMJD = day + double(lines - 1) * lineTimeIntervalMJD;
        slantRangeToFirstPixel = 850000;
        waveLength = 0.0555;
        averageHeight = 0;
        antennaPointingDirection = "Right";
        inputDataCoordinate = SARSysCnst::CoordinateRadar;
        initialized = true;
        SetCorners();
    }

    // The first line is then the last in time, as in images that are rotated to have north at the top.
    void FlyDownwards() {
        // With the times swapped and the interval negative, first time + line * interval still
        // gives the time of each line.
        std::swap(timeFirstLineMJD, timeLastLineMJD);
        lineTimeIntervalMJD *= -1;
        lineTimeIntervalMJDInverse *= -1;
        SetCorners();
    }
    void SetCorners() {
        const double lastLine = double(numberOfLines - 1), lastSample = double(numberOfSamples - 1);
        // With near range on the right and 800 samples, near is 799 and far is 0.
        const double near = nearRangeOnLeft ? 0 : lastSample, far = lastSample - near;
        findOnGround(*this, 0, near, 0, firstNearLatitude, firstNearLongitude);
        findOnGround(*this, 0, far, 0, firstFarLatitude, firstFarLongitude);
        findOnGround(*this, lastLine, near, 0, lastNearLatitude, lastNearLongitude);
        findOnGround(*this, lastLine, far, 0, lastFarLatitude, lastFarLongitude);
    }
    TimeOrdering SampleNumbersIncreaseWithRangeTime() const override { return nearRangeOnLeft ? OrderIncreasing : OrderDecreasing; }
    TiePointGeocoding* GetTiePointGeocoding() const override { return geocoding; }

    using RSD::burstTimes;
    using RSD::coordinateConversions;
    using RSD::inputDataCoordinate;
    using RSD::inputRasters;
    using RSD::linesPerBurst;
    using RSD::nearRangeOnLeft;
    using RSD::orbitStateVectors;
    using RSD::sceneHeight;
    using RSD::sceneWidth;
    using RSD::slantRangeToGroundRangeCoeffsExist;
    TiePointGeocoding* geocoding = nullptr;
};

}
