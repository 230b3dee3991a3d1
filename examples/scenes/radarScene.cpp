// Creates the test data of the example `radar`: radarScene.SAFE, a small Sentinel-1 product of uniform brightness, and heights.tif, a hill
// in a plain. The satellite flies north along the Greenwich meridian, looks east, and crosses the equator at the first line.
#include <sstream>
#include "sample.h"

// The image covers 300 lines of 10 m northwards and 400 samples of 10 m eastwards, so 3 km by 4
// km. Orbit, tie points, annotation and pixels all derive from these constants, which keeps them
// consistent with each other.
constexpr int32_t lines = 300, samples = 400;
constexpr double spacing = 10, nearRange = 850000, orbitRadius = 7.07e6, earthRadius = 6378137, speed = 7500, lightSpeed = 299792458;
// The satellite flies on a larger circle than the ground below it: 10 m on the ground are about
// 11.08 m of orbit, which take 0.001478 s at 7500 m/s.
constexpr double lineSeconds = spacing * orbitRadius / earthRadius / speed;

double degrees(double angle) { return angle * 180 / M_PI; }

// In the triangle of the Earth's centre, the satellite and a pixel: the angle between sides a and b, and the side opposite an angle.
double angleBetween(double a, double b, double opposite) { return std::acos((a * a + b * b - opposite * opposite) / (2 * a * b)); }
double sideAcross(double a, double b, double angle) { return std::sqrt(a * a + b * b - 2 * a * b * std::cos(angle)); }

// Angle at the Earth's centre between the satellite and the first sample, about 4.2 degrees.
// Because the orbit lies above the Greenwich meridian, it is also the longitude of that sample at
// the equator.
const double nearAngle = angleBetween(orbitRadius, earthRadius, nearRange);
// The ground distance is an arc from the first sample, so it adds ground / earthRadius to the
// angle at the centre. rangeAt(0) gives nearRange again.
double rangeAt(double ground) { return sideAcross(orbitRadius, earthRadius, nearAngle + ground / earthRadius); }
// The triangle's angle at the pixel is measured from the direction to the Earth's centre; the
// incidence angle counts from the upward vertical, hence the difference from 180 degrees. It is
// about 37.7 degrees at the first sample.
double incidenceAt(double ground) { return M_PI - angleBetween(rangeAt(ground), earthRadius, orbitRadius); }

std::string timeAt(double seconds) {  // around ten o'clock
    char text[40];
    // Works from -60 up to, but not including, 60 seconds: -50 becomes 09:59:10.000000. Six
    // decimals are needed, as lines are only about 1.5 ms apart.
    std::snprintf(text, sizeof text, "2020-06-01T%s:%09.6f", seconds < 0 ? "09:59" : "10:00", seconds < 0 ? 60 + seconds : seconds);
    return text;
}

// Replaces each % in an XML template by the next value.
template <class... Values> std::string fill(const std::string& text, const Values&... values) {
    std::ostringstream result;
    size_t position = 0;
    // The default of 6 significant digits would round orbit positions of 7070000 m to tens of
    // metres.
    result.precision(15);
    // Copies the text up to the next mark, then the value. Inserted values aren't searched, so a %
    // within them would stay. The text needs a mark for each value: without one, position would
    // wrap to 0 and the text would be repeated.
    const auto next = [&](const auto& value) {
        const size_t mark = text.find('%', position);
        result << text.substr(position, mark - position) << value;
        position = mark + 1;
    };
    (next(values), ...);
    return result.str() + text.substr(position);
}

std::string orbit() {
    std::string list;
    for (int seconds = -50; seconds <= 50; seconds += 10) {
        // The angle is 0 at the equator at time 0, where the position is (7070000, 0, 0) and the
        // velocity (0, 0, 7500). The velocity is the derivative of the position, so both must
        // change together.
        const double angle = seconds * speed / orbitRadius, c = std::cos(angle), s = std::sin(angle);
        list += fill("<orbit><time>%</time><position><x>%</x><y>0</y><z>%</z></position>"
                     "<velocity><x>%</x><y>0</y><z>%</z></velocity></orbit>",
                     timeAt(seconds), orbitRadius * c, orbitRadius * s, -speed * s, speed * c);
    }
    return list;
}

std::string tiePoints() {
    std::string list;
    // The first and last line and sample are included, so that the 3 by 3 points enclose all
    // pixels and nothing needs extrapolation.
    for (const int32_t line : {0, lines / 2, lines - 1})
        for (const int32_t sample : {0, samples / 2, samples - 1}) {
            // Both are angles at the Earth's centre. In lineSeconds the satellite advances by the
            // same angle as one line does here, so each line lies abeam of the satellite at its
            // time.
            const double north = line * spacing / earthRadius, east = nearAngle + sample * spacing / earthRadius;
            // The division turns the geocentric latitude into a geodetic one. This approximation
            // holds only near the equator; the scene reaches just 0.027 degrees north.
            const double latitude = std::asin(std::cos(east) * std::sin(north)) / (1 - 0.00669438);  // on the ellipsoid
            const double longitude = std::atan2(std::sin(east), std::cos(east) * std::cos(north));
            const double incidence = incidenceAt(sample * spacing);
            // The slant range time is that of the way there and back, hence the factor 2. The
            // angles of the triangle add up to 180 degrees, so the one at the satellite is
            // incidence minus east.
            list += fill("<geolocationGridPoint><azimuthTime>%</azimuthTime><slantRangeTime>%</slantRangeTime><line>%</line><pixel>%</pixel>"
                         "<latitude>%</latitude><longitude>%</longitude><height>0</height><incidenceAngle>%</incidenceAngle>"
                         "<elevationAngle>%</elevationAngle></geolocationGridPoint>",
                         timeAt(line * lineSeconds), 2 * rangeAt(sample * spacing) / lightSpeed, line, sample, degrees(latitude),
                         degrees(longitude), degrees(incidence), degrees(incidence - east));
        }
    return list;
}

// The coefficients of a parabola through (0, 0), (x, y) and (width, height).
std::string parabola(double x, double y, double width, double height) {
    // Dividing y = b * x + c * x * x by x leaves a straight line, whose slope is c. For (1, 1) and
    // (2, 4) this gives c = 1 and b = 0. x and width must differ and not be 0.
    const double second = (height / width - y / x) / (width - x);
    return fill("% %", y / x - second * x, second);
}

std::string annotation(const std::string& header) {
    // Slant range grows more slowly than ground range: 4000 m on the ground add only about 2450 m.
    // These offsets feed the two parabolas, one for each direction of the conversion.
    const double width = samples * spacing, middle = rangeAt(width / 2) - nearRange, far = rangeAt(width) - nearRange;
    const std::string looks = "<windowType>Hamming</windowType><windowCoefficient>0.7</windowCoefficient><totalBandwidth>300</totalBandwidth>"
                              "<processingBandwidth>300</processingBandwidth><lookBandwidth>300</lookBandwidth><lookOverlap>0</lookOverlap>";
    // Values are matched to the marks by position alone, so an element and its argument must be
    // moved together. The slant-to-ground polynomial starts at 0, as it takes offsets from sr0;
    // the ground-to-slant one starts at nearRange, as it yields full ranges.
    return fill(R"(<product>%<generalAnnotation><productInformation><pass>Ascending</pass><platformHeading>0</platformHeading>
        <rangeSamplingRate>64345238</rangeSamplingRate><radarFrequency>5405000454</radarFrequency></productInformation><orbitList>%</orbitList>
        <terrainHeightList><terrainHeight><azimuthTime>%</azimuthTime><value>0</value></terrainHeight></terrainHeightList></generalAnnotation>
        <imageAnnotation><imageInformation><sliceNumber>1</sliceNumber><slantRangeTime>%</slantRangeTime><pixelValue>Detected</pixelValue>
        <outputPixels>16 bit Unsigned Integer</outputPixels><rangePixelSpacing>%</rangePixelSpacing><azimuthPixelSpacing>%</azimuthPixelSpacing>
        <azimuthTimeInterval>%</azimuthTimeInterval><azimuthFrequency>%</azimuthFrequency><numberOfSamples>%</numberOfSamples>
        <numberOfLines>%</numberOfLines><zeroDopMinusAcqTime>0</zeroDopMinusAcqTime><incidenceAngleMidSwath>%</incidenceAngleMidSwath>
        </imageInformation><processingInformation><srgrConversionApplied>true</srgrConversionApplied><referenceRange>800000</referenceRange>
        <bistaticDelayCorrectionApplied>true</bistaticDelayCorrectionApplied><swathProcParamsList><swathProcParams><swath>IW1</swath>
        <processorScalingFactor>1</processorScalingFactor><azimuthProcessing>%<numberOfLooks>1</numberOfLooks></azimuthProcessing>
        <rangeProcessing>%<numberOfLooks>5</numberOfLooks></rangeProcessing></swathProcParams></swathProcParamsList></processingInformation>
        </imageAnnotation><geolocationGrid><geolocationGridPointList>%</geolocationGridPointList></geolocationGrid><coordinateConversion>
        <coordinateConversionList><coordinateConversion><azimuthTime>%</azimuthTime><slantRangeTime>%</slantRangeTime><sr0>%</sr0><gr0>0</gr0>
        <srgrCoefficients>0 %</srgrCoefficients><grsrCoefficients>% %</grsrCoefficients></coordinateConversion></coordinateConversionList>
        </coordinateConversion></product>)",
                header, orbit(), timeAt(0), 2 * nearRange / lightSpeed, spacing, spacing, lineSeconds, 1 / lineSeconds, samples, lines,
                degrees(incidenceAt(width / 2)), looks, looks, tiePoints(), timeAt(0), 2 * nearRange / lightSpeed, nearRange,
                parabola(middle, width / 2, far, width), nearRange, parabola(width / 2, middle, width, far));
}

int main() {
    const fs::path product = "radarScene.SAFE";
    // The annotation, calibration and measurement files share this name. The last line is lines -
    // 1 intervals after the first, so end is 10:00:00.441912.
    const std::string name = "s1a-iw-grd-vv-20200601t100000-20200601t100000-000001-000001-001", end = timeAt((lines - 1) * lineSeconds);
    const std::string header = fill(R"(<adsHeader><missionId>S1A</missionId><productType>GRD</productType><polarisation>VV</polarisation>
        <mode>IW</mode><swath>IW</swath><startTime>%</startTime><stopTime>%</stopTime><absoluteOrbitNumber>1</absoluteOrbitNumber>
        <missionDataTakeId>1</missionDataTakeId></adsHeader>)", timeAt(0), end);
    // With pixels of 100, a gain of 100 calibrates to 100² / 100² = 1 everywhere. The closing tag
    // belongs to an element that the template below opens.
    const std::string gains = "<pixel>0 200 399</pixel><sigmaNought>100 100 100</sigmaNought><betaNought>100 100 100</betaNought>"
                              "<gamma>100 100 100</gamma></calibrationVector>";
    // Must come before the streams, which don't create folders and would fail silently.
    fs::create_directories(product / "annotation/calibration");
    std::ofstream(product / "manifest.safe") << R"(<XFDU><unit textInfo="Sentinel-1 IW Level-1 GRD Product"/>
        <software name="Sentinel-1 IPF" version="003.31"/><orbitReference><orbitNumber type="start">1</orbitNumber>
        <relativeOrbitNumber type="start">1</relativeOrbitNumber><cycleNumber>1</cycleNumber></orbitReference></XFDU>)";
    std::ofstream(product / "annotation" / (name + ".xml")) << annotation(header);
    // The same gains at the first and last line keep the calibration constant in between.
    std::ofstream(product / "annotation/calibration" / ("calibration-" + name + ".xml"))
        << fill("<calibration>%<calibrationVectorList><calibrationVector><azimuthTime>%</azimuthTime><line>0</line>%<calibrationVector>"
                "<azimuthTime>%</azimuthTime><line>%</line>%</calibrationVectorList></calibration>",
                header, timeAt(0), gains, end, lines - 1, gains);

    // With cells of 1 and the top at 0, map coordinates are the sample and the negative line.
    makeScene(product / "measurement" / (name + ".tiff"),
              {.columns = samples, .rows = lines, .type = rstPixelU16, .left = 0, .bottom = -lines, .cellSize = 1, .reference = 0},
              [](int32_t, int32_t, int32_t) { return 100; });
    // The grid starts 0.01 degrees west and south of the image and extends beyond its other sides.
    // The hill is 200 high at column 300 and row 250, loses 2 per cell, so 100 remain 50 cells
    // away, and ends after 100 cells, within the image.
    makeScene("heights.tif",
              {.columns = 700, .rows = 500, .left = degrees(nearAngle) - 0.01, .bottom = -0.01, .cellSize = 0.0001, .reference = 4326},
              [](int32_t column, int32_t row, int32_t) { return std::max(0.0, 200 - 2 * std::hypot(column - 300, row - 250)); });
}
