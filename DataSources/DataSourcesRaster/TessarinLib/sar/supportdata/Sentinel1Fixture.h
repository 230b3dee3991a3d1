// A small Sentinel-1 product in memory, which tests can modify.
#pragma once
#include "sar/foundation/SARSupportData.h"
#include "sar/metadata/MetadataFixture.h"
#include "sar/supportdata/RSDS1.h"

// Builds the JSON text of a small product and loads it through RSDFactory. product joins its
// defaults with the changes of a test, Metadata makes a tree of the text, and load hands this to
// the factory with fixed settings. complexProduct puts its own defaults for an SLC image between
// those of product and the changes. The text helpers write single records of such products from
// templates.
inline namespace tessarin {

namespace sentinel1_fixture {

using Properties = std::map<std::string, std::string>;

// The implicit constructors let one braced list mix text and numbers. A double is written with six
// decimals, so 0.01 becomes 0.010000 and smaller digits are lost.
struct Item : std::string {
    Item(const std::string& text) : std::string(text) {}
    Item(const char* text) : std::string(text) {}
    Item(double number) : std::string(std::to_string(number)) {}
    Item(int number) : std::string(std::to_string(number)) {}
};
inline std::string fill(std::string text, const std::vector<Item>& items) {  // replaces each %
    size_t at = 0;
    for (const Item& item : items) {
        // The search goes on behind the inserted text, so a % within an item stays: "%-%" with a%
        // and 1 gives a%-1. There must be a % for each item, since replace throws when find
        // returns npos.
        at = text.find('%', at);
        text.replace(at, 1, item);
        at += item.size();
    }
    return text;
}

// A small product, with properties as JSON. `changes` replace or add some; `lastRow` is the line of the last tie points.
inline std::string product(const Properties& changes = {}, int lastRow = 999) {
    const std::string start = "2020-06-01T10:00:00.000000";
    Properties values{{"ProductType", "GRD"}, {"MissionId", "S1A"}, {"Mode", "IW"}, {"Swath", "IW1"}, {"Polarisations", "VV VH"},
                 {"AbsoluteOrbitNumber", "2603"}, {"MissionDataTakeId", "11707"}, {"StartTime", start},
                 {"StopTime", "2020-06-01T10:00:02.000000"}, {"Rows", "1000"}, {"Cols", "2000"}, {"PixelValue", "Detected"},
                 {"OutputPixels", "16 bit Unsigned Integer"}, {"AzimuthFrequency", "500"}, {"AzimuthTimeInterval", "0.002"},
                 {"IncidenceAngleMidSwath", "38"}, {"SlantRangeTime", "0.0053"}, {"ZeroDopMinusAcqTime", "0"}, {"SliceNumber", "1"},
                 {"AzimuthPixelSpacing", "10"}, {"RangePixelSpacing", "10"}, {"BistaticDelayCorrectionApplied", "true"},
                 {"SrgrConversionApplied", "true"}, {"ReferenceRange", "800000"}, {"CycleNumber", "33"}, {"RelOrbitNumberStart", "7"},
                 {"AscendingNodeTime", "2020-06-01T09:30:00"}, {"Pass", "Descending"}, {"PlatformHeading", "-167"},
                 {"RadarFrequency", "5405000000"}, {"RangeSamplingRate", "64345238"}};
    const std::string at = "{\"azimuthTime\": \"" + start + "\", ";
    std::string orbit, points;
    const char* times[] = {"09:59:20", "09:59:30", "09:59:40", "09:59:50", "10:00:00", "10:00:10", "10:00:20", "10:00:30", "10:00:40"};
    for (const char*& time : times) {  // a circle over the equator
        // Each step of 10 s turns by 0.01, which at radius 7e6 is a path of 7e4, in keeping with
        // the speed of 7e3 below.
        const double angle = double(&time - times) * 0.01;
        orbit += fill(R"(%{"time": "2020-06-01T%.000000", "position": {"x": "%", "y": "0", "z": "%"},
                         "velocity": {"x": "%", "y": "0", "z": "%"}})",
                      {orbit.empty() ? "" : ", ", time, 7e6 * std::cos(angle), 7e6 * std::sin(angle), -7e3 * std::sin(angle),
                       7e3 * std::cos(angle)});
    }
    // Tie points at the four corners. The samples are fixed at 0 and 1999 and do not follow a
    // changed Cols; the last line comes from lastRow, which has to be passed along with a changed
    // Rows.
    for (int line : {0, lastRow})
        for (int sample : {0, 1999})
            points += fill(R"(%%"line": "%", "pixel": "%", "latitude": "%", "longitude": "%", "incidenceAngle": "%",
                              "elevationAngle": "25", "height": "0", "slantRangeTime": "0.0053"})",
                           {points.empty() ? "" : ", ", at, line, sample, line ? 49 : 50, sample ? 12 : 10, sample ? 46 : 30});
    const auto looks = [](int count) {
        return fill(R"({"lookBandwidth": "1000", "lookOverlap": "0", "processingBandwidth": "1000", "totalBandwidth": "1000",
                        "windowCoefficient": "0.75", "windowType": "Hamming", "numberOfLooks": "%"})", {count});
    };
    // Objects without the outer brackets, which are added when the text is joined. One look in
    // azimuth and five in range lead to the ENL of 4.4.
    Properties lists{
        {"CoordinateConversion", at + R"("gr0": "0", "slantRangeTime": "0.0053", "sr0": "800000", "grsrCoefficients": "800000 0.5",
                                      "srgrCoefficients": "0 2"})"},
        {"OrbitStateVectors", orbit},
        {"GeolocationGridPoints", points},
        {"TerrainHeights", at + R"("value": "100"})"},
        {"SwathProcParamsList", R"({"swath": "IW1", "processorScalingFactor": "1", "azimuthProcessing": )" + looks(1) +
                                    R"(, "rangeProcessing": )" + looks(5) + "}"},
    };
    // The first character decides: a value starting with { replaces or adds a list, anything else
    // is written as quoted text. So Rows 199 becomes "199", and OrbitStateVectors {} becomes a
    // list of one empty object.
    for (const auto& [key, value] : changes) (value.starts_with("{") ? lists : values)[key] = value;
    std::string json;
    for (const auto& [key, value] : values) json += fill(R"(%"SAR_Product_%": "%")", {json.empty() ? "{" : ", ", key, value});
    for (const auto& [key, value] : lists) json += fill(R"(, "SAR_Product_%": [%])", {key, value});
    return json + "}";
}

// activeMetadata points into the object itself, so a copy would still refer to the tree of the
// original; pass it by reference.
struct Metadata : ISARSupportData {
    explicit Metadata(const std::string& json) : tree(makeProperties(json.c_str()).get(), "/p/product.tiff") {
        sensorName = tree.GetSensorName();
        activeMetadata = &tree;
    }
    std::string GetSwath() const override { return {}; }
    bool SetDefaultActiveAbstractMetadata(const char*) override { return false; }
    bool SetSARSupportDataName(const char*) override { return false; }

    MetadataUtil::Sentinel1Metadata tree;
};

inline std::unique_ptr<RSD> load(const ISARSupportData& metadata, RSD::AppParameters settings = {}) {
    settings.productLevel = "Level-1";
    settings.numericParameters["PixelDataType"] = rstPixelF32;
    auto* parameters = new RSD::Parameters;
    std::unique_ptr<RSD> rsd(RSDFactory::NewRSD(metadata, settings, &parameters));
    // On success the new object must have taken the parameters and set the pointer to null. After
    // a refusal they may still be here, and deleting null does nothing.
    EXPECT_TRUE(!rsd || !parameters);
    delete parameters;
    return rsd;
}
// The temporary Metadata ends with this call, so the result must not refer to it. Tests that also
// need the metadata keep one of their own.
inline std::unique_ptr<RSD> load(const Properties& changes = {}, int lastRow = 999) { return load(Metadata(product(changes, lastRow))); }

inline std::string repeat(const std::string& text, size_t count) {
    std::string result;
    for (size_t i = 0; i < count; ++i) result += (i ? " " : "") + text;
    return result;
}

// Has to equal the StartTime of product, so that bursts, rates and centroids begin with the first
// line.
constexpr const char* firstLineTime = "2020-06-01T10:00:00.000000";

inline std::string burst(const std::string& time, const std::string& first, const std::string& last) {
    return fill(R"({"azimuthTime": "%", "azimuthAnxTime": "1800", "sensingTime": "%", "byteOffset": "100",
                    "firstValidSample": "%", "lastValidSample": "%"})",
                {time, time, first, last});
}
inline std::string fmRate(double t0) {
    return fill(R"({"azimuthTime": "%", "t0": "%", "azimuthFmRatePolynomial": "-2000 0 0"})", {firstLineTime, std::to_string(t0)});
}
// Both polynomials are the same, so DcMethod makes no difference to the coefficients.
inline std::string centroid(const std::string& time, const std::string& polynomial) {
    return fill(R"({"azimuthTime": "%", "t0": "0.005", "dataDcRmsError": "1", "fineDceAzimuthStartTime": "%",
                    "fineDceAzimuthStopTime": "%", "dataDcPolynomial": "%", "geometryDcPolynomial": "%"})",
                {time, time, time, polynomial, polynomial});
}

// A complex image with a burst of 1500 lines.
inline std::string complexProduct(const Properties& changes = {}, int lastRow = 1499) {
    // The first three properties have to agree for an SLC product to be valid. Rows, Burst_Rows
    // and the lengths of the two lists in the burst belong together, as does lastRow, which is
    // Rows - 1.
    Properties values{{"ProductType", "SLC"}, {"PixelValue", "Complex"}, {"SrgrConversionApplied", "false"}, {"Rows", "1500"},
                 {"AzimuthSteeringRate", "1.59"}, {"DcMethod", "Data Analysis"}, {"SlantRangeTime", "0.005"},
                 {"RangePixelSpacing", "1.49896229"}, {"Burst_Rows", "1500"}, {"Burst_Cols", "2000"},
                 {"Bursts", burst(firstLineTime, repeat("10", 1500), repeat("1990", 1500))},
                 {"AzimuthFmRates", fmRate(0.005)}, {"DopplerCentroid", centroid(firstLineTime, "100 100000 0")},
                 {"DownlinkInformationList", R"({"swath": "IW1", "prf": "1700"})"},
                 {"AntennaPatternList", R"({"swath": "IW1", "azimuthTime": "2020-06-01T10:00:00", "roll": "1", "terrainHeight": "10",
                     "elevationAngle": "20 21", "incidenceAngle": "30 31", "slantRangeTime": "0.005 0.006",
                     "elevationPattern": "1 2 3 4"})"}};
    for (const auto& [key, value] : changes) values[key] = value;
    return product(values, lastRow);
}

}

}
