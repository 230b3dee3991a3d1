// Products of ICEYE and Capella, from their metadata to the support data.
#include "Modules/testing/testing.h"
#include "sar/foundation/Band.h"
#include "sar/foundation/SARSupportData.h"
#include "sar/metadata/CapellaMetadata.h"
#include "sar/metadata/ICEYEMetadata.h"
#include "sar/metadata/MetadataFixture.h"
#include "sar/supportdata/rsd.h"

// Loads small made-up products through RSDFactory and compares the support data with numbers
// worked out by hand. The tests start from a complete product text, iceye or capella, and alter it
// by text replacement. load turns the text into a metadata tree and asks the factory for an RSD,
// which is null when the product is refused. For the tests that bind files, withMeasurements
// supplies a raster with a named band.
inline namespace tessarin {

using testing::ElementsAre;
using testing::Pair;

namespace {

// Support data with a single metadata tree. The active pointer is raw, so the entry in the map has
// to keep the tree alive once the constructor's own pointer is gone. The key is VV for Capella as
// well, whatever the polarisation of the product.
template<class Tree> struct Metadata : ISARSupportData {
    explicit Metadata(const char* json) {
        auto tree = std::make_shared<Tree>(makeProperties(json).get());
        sensorName = tree->GetSensorName();
        activeMetadata = tree.get();
        metadataByName["VV"] = tree;
    }
    std::string GetSwath() const override { return {}; }
    bool SetDefaultActiveAbstractMetadata(const char*) override { return false; }
    bool SetSARSupportDataName(const char*) override { return false; }
};

using Replacements = std::vector<std::pair<std::string, std::string>>;  // text of the product, and its replacement

template<class Tree> std::unique_ptr<RSD> load(std::string json, const Replacements& replacements, RSD::AppParameters& settings) {
    // Replacements run in turn, each on the text that the one before has left, and change the
    // first occurrence alone. Search texts therefore carry quotes or other context where a bare
    // word could match too early.
    for (const auto& [from, to] : replacements) {
        const size_t at = json.find(from);
        // A text that is not found would leave the product as it was, and the test would prove
        // nothing.
        if (at == std::string::npos) throw std::invalid_argument(from);
        json.replace(at, from.size(), to);
    }
    settings.productLevel = "Level-1";
    settings.numericParameters["PixelDataType"] = rstPixelF32;
    // The factory receives the address of this pointer and could exchange the object, so the
    // pointer is deleted as it stands after the call.
    auto* parameters = new RSD::Parameters;
    std::unique_ptr<RSD> rsd(RSDFactory::NewRSD(Metadata<Tree>(json.c_str()), settings, &parameters));
    delete parameters;
    return rsd;
}

// For tests without measurements, which have no use for the settings after the load.
template<class Tree> std::unique_ptr<RSD> load(const std::string& json, const Replacements& replacements = {}) {
    RSD::AppParameters settings;
    return load<Tree>(json, replacements, settings);
}

// Nine vectors, a second apart, at a speed of 7500 m/s. ICEYE writes numbers as strings.
std::string orbit(const char* quote) {
    std::string text;
    // The second is one digit appended to "10:00:0", so this scheme allows ten vectors at most.
    // These run from 10:00:00 to 10:00:08 and enclose the acquisition times of both products.
    for (int i = 0; i < 9; ++i) {
        const auto number = [&](double value) { return quote + ShortestText(value).ToUtf8() + quote; };
        // A circle with a radius of 7000 km: at 7500 m/s the angle grows by 7500 / 7000000 radian
        // a second. The velocity is the derivative of the position, so its length is 7500 in each
        // vector, and so is the mean that the Capella code takes.
        const double angle = i * 7500 / 7e6;
        text += (i ? ", " : "") + (R"({"time": "2020-06-01T10:00:0)" + std::to_string(i)) + R"(", "position": {"x": )" +
                number(7e6 * std::cos(angle)) + R"(, "y": )" + number(0) + R"(, "z": )" + number(7e6 * std::sin(angle)) +
                R"(}, "velocity": {"x": )" + number(-7500 * std::sin(angle)) + R"(, "y": )" + number(0) + R"(, "z": )" +
                number(7500 * std::cos(angle)) + "}}";
    }
    return R"("SAR_Product_OrbitStateVectors": [)" + text + "]";
}

// The acquisition lasts from second 2 to 6 and the lines from 3 to 5, so that mixing up the two
// pairs would show. The slant range of 1 disagrees with the slant range time of 0.004 s, which
// reveals the one that counts.
const std::string iceye = R"({"SAR_Product_AcquisitionPrf": "3000", "SAR_Product_StartTime": "2020-06-01T10:00:02",
    "SAR_Product_StopTime": "2020-06-01T10:00:06", "SAR_Product_FirstLineUtcTime": "2020-06-01T10:00:03",
    "SAR_Product_LastLineUtcTime": "2020-06-01T10:00:05", "SAR_Product_AcquisitionMode": "stripmap", "SAR_Product_AvgSceneHeight": "166",
    "SAR_Product_AzimuthTimeInterval": "0.001", "SAR_Product_AzimuthPixelSpacing": "2.5", "SAR_Product_RangePixelSpacing": "2.5",
    "SAR_Product_Rows": "2000", "SAR_Product_Cols": "5000", "SAR_Product_IncidenceNear": "15", "SAR_Product_IncidenceCenter": "17",
    "SAR_Product_IncidenceFar": "19", "SAR_Product_SlantRangeTime": "0.004", "SAR_Product_SlantRangeToFirstPixel": "1",
    "SAR_Product_RangeSamplingRate": "100000000", "SAR_Product_RadarFrequency": "9650000000", "SAR_Product_Polarisation": "VV",
    "SAR_Product_LookSide": "RIGHT", "SAR_Product_OrbitDirection": "Descending", "SAR_Product_ProductLevel": "GRD",
    "SAR_Product_ProductFile": "Product.tif", "SAR_Product_Heading": "190", "SAR_Product_CoordCenter": "2500 1000 49.5 11",
    "SAR_Product_CoordFirstNear": "1 1 50 12", "SAR_Product_CoordFirstFar": "5000 1 50 10", "SAR_Product_CoordLastNear": "1 2000 49 12",
    "SAR_Product_CoordLastFar": "5000 2000 49 10", "SAR_Product_IncidenceAngleCoefficients": {"ground_range_origin": "0"},
    "SAR_Product_CoordinateConversion": [{"azimuthTime": "2020-06-01T10:00:03", "gr0": "0", "sr0": "600000", "slantRangeTime": "0.004",
        "grsrCoefficients": "600000 0.3 0.000001"}], )" + orbit("\"") + "}";

TEST(ICEYESupportData, TellsWhatTheProductSays) {
    const auto rsd = load<MetadataUtil::ICEYEMetadata>(iceye);
    ASSERT_TRUE(rsd);
    EXPECT_EQ(rsd->GetSensorCode(), SARSysCnst::SensorICEYE);
    EXPECT_EQ(rsd->GetProductType(), "GRD");
    EXPECT_EQ(rsd->GetFirstFarLongitude(), 10);
    EXPECT_EQ(rsd->GetSceneCentreLatitude(), 49.5);
    // The product says 166 and LoadMetadata stores that, but the loaded support data reports 0.
    EXPECT_EQ(rsd->GetAverageHeight(), 0);
    // In 0.004 s, light travels there and back over 599584.916 m: 0.004 * 299792458 / 2. The 1
    // from the product does not survive.
    EXPECT_NEAR(rsd->GetSlantRangeToFirstPixel(), 599584.916, 1e-6);
    // Times are kept in days, so a difference turned into seconds carries some rounding, which the
    // tolerance allows for.
    EXPECT_NEAR((rsd->GetTimeFirstLineMJD() - rsd->GetStartTimeMJD()) * 86400, 1, 1e-5);  // lines are timed by their zero Doppler
    EXPECT_NEAR((rsd->GetStopTimeMJD() - rsd->GetTimeLastLineMJD()) * 86400, 1, 1e-5);
    // The interval is the one stated by the product. Dividing the 2 s between first and last line
    // by 1999 gaps would give 0.0010005, well outside the tolerance.
    EXPECT_NEAR(rsd->GetLineTimeIntervalMJD() * 86400, 0.001, 1e-12);

    // Both times come from the same text, 10:00:03, so they can be compared exactly.
    EXPECT_EQ(rsd->GetCoordinateConversionAzimuthTimeMJD(0), rsd->GetTimeFirstLineMJD());
    EXPECT_THAT(rsd->GetCoordConversionGR2SRCoefficients(0), ElementsAre(600000, 0.3, 0.000001));
    EXPECT_EQ(rsd->GetCoordConversionSR2GRCoefficients(0).size(), 3);
    EXPECT_TRUE(rsd->SlantRangeToGroundRangeCoeffsExist());
    // The product has one conversion, so index 1 is past the end.
    EXPECT_TRUE(std::isnan(rsd->GetCoordinateConversionAzimuthTimeMJD(1)));
    EXPECT_TRUE(rsd->GetCoordConversionSR2GRCoefficients(1).empty());
}

TEST(ICEYESupportData, FindsTheSideOfNearRange) {
    const std::string nearColumn = "\"1 1 50 12\"", farColumn = "\"5000 1 50 10\"";
    // The first two cases differ in the corners alone: near range changes sides while the orbit
    // stays where it is. In the others both corners are in column 1, and reversing either look
    // side or pass turns both answers round. The third case has the look side and pass of the
    // first but the opposite near side, which shows that the corners overrule them.
    const struct {
        Replacements replacements;
        bool orbitOnWest, nearRangeOnLeft;
    } cases[] = {
        {{}, false, true},
        {{{nearColumn, "\"5000 1 50 12\""}, {farColumn, "\"1 1 50 10\""}}, false, false},
        {{{farColumn, "\"1 1 50 10\""}}, false, false},  // the corners are undecided: look side and pass decide
        {{{farColumn, "\"1 1 50 10\""}, {"RIGHT", "left"}}, true, true},
        {{{farColumn, "\"1 1 50 10\""}, {"Descending", "ASCENDING"}}, true, true},
    };
    for (const auto& c : cases) {
        const auto rsd = load<MetadataUtil::ICEYEMetadata>(iceye, c.replacements);
        // The difference of the addresses is the index of the case, printed on failure.
        ASSERT_TRUE(rsd) << &c - cases;
        EXPECT_EQ(rsd->IsOrbitOnWest(), c.orbitOnWest) << &c - cases;
        EXPECT_EQ(rsd->IsNearRangeOnLeft(), c.nearRangeOnLeft) << &c - cases;
    }
}

TEST(ICEYESupportData, RefusesWhatItCannotUse) {
    // Each case spoils one thing in a product that loads otherwise. Renaming an item to
    // SAR_Product_Other removes it. The corner with three numbers and the latitude of 90.5 fail in
    // readPosition, and the last line moved to 10:00:03 coincides with the first. A near incidence
    // of 18 exceeds the 17 at the centre.
    const Replacements cases[] = {
        {{"\"VV\"", "\"HH\""}},
        {{"\"GRD\"", "\"grd\""}},
        {{"RIGHT", ""}},
        {{"stripmap", "stripmap "}},
        {{"\"166\"", "\"15000.5\""}},
        {{"\"1 1 50 12\"", "\"1 1 50\""}},
        {{"\"1 1 50 12\"", "\"1 1 90.5 12\""}},
        {{"SAR_Product_Heading", "SAR_Product_Other"}},
        {{"IncidenceNear\": \"15", "IncidenceNear\": \"18"}},
        {{"T10:00:05", "T10:00:03"}},
        {{"SAR_Product_IncidenceAngleCoefficients", "SAR_Product_Other"}},
        {{"SAR_Product_OrbitStateVectors", "SAR_Product_Other"}},
        {{"600000 0.3", "0 0"}},
        {{"\"2000\"", "\"1\""}},
    };
    // ValidateInputs throws on some of these, yet load must return null, so the exception may not
    // reach the test.
    for (const auto& replacements : cases) EXPECT_FALSE(load<MetadataUtil::ICEYEMetadata>(iceye, replacements)) << replacements[0].second;
    // The height limit itself is still accepted, unlike the 15000.5 above.
    EXPECT_TRUE(load<MetadataUtil::ICEYEMetadata>(iceye, {{"\"166\"", "\"15000\""}}));
    EXPECT_FALSE(load<MetadataUtil::CapellaMetadata>(iceye));
}

// An operator that reads calibrated measurements.
RSD::AppParameters withMeasurements(const wchar_t* band) {
    // As large as the ICEYE image, 5000 columns by 2000 rows. The Capella tests change their
    // product to this size.
    const auto dataset = makeDataset({.columns = 5000, .rows = 2000, .type = rstPixelF32});
    check(need<IRasterKeyProperties>(dataset)->SetBandProperty(L"BandName"_bstr, 0, Variant(band)));
    RSD::AppParameters settings;
    settings.textParameters = {{"RequiredMeasurementData", "true"}, {"MeasurementDataCalibrationRequired", "true"},
                               {"MeasurementDataCalibrated", "true"}, {"RequestedCalibrationType", "Beta0"}};
    settings.inputRasters = {fullRaster(dataset.get())};
    return settings;
}

TEST(ICEYESupportData, BindsItsOnlyFile) {
    // load takes the settings by reference and may change them, so each product gets its own.
    auto settings = withMeasurements(L"vv"), wrong = withMeasurements(L"vh");
    const auto rsd = load<MetadataUtil::ICEYEMetadata>(iceye, {}, settings);
    ASSERT_TRUE(rsd);
    // The list of measurement files has the name in small letters, while the source bands below
    // are found under the spelling of the product.
    EXPECT_THAT(rsd->GetMeasurementFiles(), ElementsAre(Pair("VV", "product.tif")));
    EXPECT_TRUE(rsd->GetAllSourceBands().contains("Product.tif"));
    EXPECT_THAT(rsd->GetSourceBandNames(), ElementsAre("Band__VV_Amplitude_Beta0"));
    // The raster offers a band for VH, which this product does not have.
    EXPECT_FALSE(load<MetadataUtil::ICEYEMetadata>(iceye, {}, wrong));
}

// The product is on the map but also carries a slant plane geometry, so replacing GEO by SLC is
// enough to switch from one path to the other. The two disagree on the interval, range and
// spacing, which makes it visible where a value came from.
const std::string capella = R"json({"SAR_Product_ID": "CAPELLA_SM_HH_1", "SAR_Product_TypeOfProduct": "GEO",
    "SAR_Product_Polarisations": "HH",
    "SAR_Product_StartTimestamp": "2020-06-01T10:00:03.000000000Z", "SAR_Product_StopTimestamp": "2020-06-01T10:00:04.000000000Z",
    "SAR_Product_AzResolution": 2.25, "SAR_Product_RgResolution": 0.5, "SAR_Product_PixelSpacingRow": 1.5,
    "SAR_Product_PixelSpacingColumn": 0.75, "SAR_Product_Rows": 6000, "SAR_Product_Cols": 7000,
    "SAR_Product_CenterFrequencyCollect": 9650000000.0, "SAR_Product_ObservationDirection": "left", "SAR_Product_OrbitState": "Ascending",
    "SAR_Product_CenterPixel": {"incidence_angle": 30.5, "target_position": [6378137.0, 0.0, 0.0]},
    "SAR_Product_TerrainModels": [{"type": "reprojection", "name": "ExplicitInflatedWGS84(123.5)"}],
    "SAR_Product_ImageGeometry": {"type": "slant_plane", "first_line_time": "2020-06-01T10:00:03.250000000Z", "delta_line_time": 0.0005,
        "range_to_first_sample": 853217.25, "delta_range_sample": 0.25}, )json" + orbit("") + "}";

TEST(CapellaSupportData, ImagesOnTheMapGetARangeGeometry) {
    const auto rsd = load<MetadataUtil::CapellaMetadata>(capella);
    ASSERT_TRUE(rsd);
    EXPECT_EQ(rsd->GetAverageHeight(), 123.5);
    // 2.25 m at 7500 m/s take 0.0003 s, and the acquisition lasts 1 s: 3333 whole intervals and
    // one line more.
    EXPECT_EQ(rsd->GetNumberOfLines(), 3334);
    // Never set for an image on the map, whose 6000 rows and 7000 columns appear as the scene's
    // dimensions below.
    EXPECT_EQ(rsd->GetNumberOfSamples(), -1);
    EXPECT_EQ(rsd->GetSlantRangeToFirstPixel(), 100000);
    EXPECT_EQ(rsd->GetProductType(), "GRD");
    // GEO is in terrain coordinates, 1; the GEC products below are in ellipsoid coordinates, 0.
    EXPECT_EQ(rsd->GetInputDataCoordinate(), 1);
    int64_t height = 0, width = 0;
    EXPECT_TRUE(rsd->GetSceneDimension(height, width));
    EXPECT_EQ(height + width, 13000);
    EXPECT_NEAR(rsd->GetWaveLength(), 0.0310665759, 1e-9);
    EXPECT_NEAR(rsd->GetCellHeight(), 1.5 / 6378137 * SARSysCnst::RAD_TO_DEG, 1e-12);
    // Follows from looking left on an ascending pass. The slant plane geometry, which would put
    // near range on the left, is ignored here.
    EXPECT_FALSE(rsd->IsNearRangeOnLeft());

    // In the first name no number can be read after the bracket. The second is not the expected
    // plane, so its 5 is not taken for a height.
    for (const auto& [name, expected] : std::map<std::string, double>{{"ExplicitInflatedWGS84(x)", 0}, {"Other(5)", 0}}) {
        const auto other = load<MetadataUtil::CapellaMetadata>(capella, {{"ExplicitInflatedWGS84(123.5)", name}, {"GEO", "GEC"}});
        ASSERT_TRUE(other);
        EXPECT_EQ(other->GetAverageHeight(), expected);
        EXPECT_EQ(other->GetInputDataCoordinate(), 0);
    }
    // In turn: a plane without a bracket, a centre with one coordinate instead of three, an
    // unknown pass, an acquisition that stops when it starts, and an orbit vector without a
    // readable time. The dot after the seconds keeps the fourth from matching the orbit vectors.
    const Replacements wrong[] = {{{"84(123.5)", "84"}}, {{"[6378137.0, 0.0,", "["}}, {{"Ascending", "up"}}, {{"T10:00:04.", "T10:00:03."}},
                                  {{"2020-06-01T10:00:05\"", "x\""}}};
    for (const auto& replacements : wrong)
        EXPECT_FALSE(load<MetadataUtil::CapellaMetadata>(capella, replacements)) << replacements[0].second;
}

TEST(CapellaSupportData, ImagesInTheSlantPlaneBringTheirOwn) {
    const auto rsd = load<MetadataUtil::CapellaMetadata>(capella, {{"GEO", "SLC"}});
    ASSERT_TRUE(rsd);
    EXPECT_TRUE(rsd->IsSLC());
    EXPECT_EQ(rsd->GetNumberOfLines(), 6000);
    EXPECT_EQ(rsd->GetNumberOfSamples(), 7000);
    EXPECT_EQ(rsd->GetSlantRangeToFirstPixel(), 853217.25);
    // The sample spacing of the geometry, in place of the range resolution of 0.5.
    EXPECT_EQ(rsd->GetRangePixelSpacing(), 0.25);
    EXPECT_NEAR((rsd->GetTimeFirstLineMJD() - rsd->GetStartTimeMJD()) * 86400, 0.25, 1e-5);
    // The geometry's own interval; the estimate from the orbit would be 0.0003 s.
    EXPECT_NEAR(rsd->GetLineTimeIntervalMJD() * 86400, 0.0005, 1e-12);
    // Set by setSlantPlane, although the same look side and pass gave the opposite for the image
    // on the map.
    EXPECT_TRUE(rsd->IsNearRangeOnLeft());

    // Another type of geometry does not stop the load, but its first range is not taken over.
    const auto spotlight = load<MetadataUtil::CapellaMetadata>(capella, {{"GEO", "SLC"}, {"slant_plane", "pfa"}});
    ASSERT_TRUE(spotlight);
    EXPECT_TRUE(std::isnan(spotlight->GetSlantRangeToFirstPixel()));
}

TEST(CapellaSupportData, BindsTheFileOfItsPolarisation) {
    auto settings = withMeasurements(L"HH"), complex = withMeasurements(L"HH");
    // Makes the image as large as the raster from withMeasurements, 2000 rows by 5000 columns.
    const Replacements size{{"6000", "2000"}, {"7000", "5000"}};
    const auto rsd = load<MetadataUtil::CapellaMetadata>(capella, size, settings);
    ASSERT_TRUE(rsd);
    EXPECT_THAT(rsd->GetMeasurementFiles(), ElementsAre(Pair("HH", "capella_sm_hh_1")));
    ASSERT_EQ(rsd->GetSourceBands().count("Band__HH"), 1u);
    EXPECT_EQ(rsd->GetSourceBands().at("Band__HH")->GetNumOfLines(), 2000u);
    // The single real-valued band that served the GEO product is not enough for an SLC.
    EXPECT_FALSE(load<MetadataUtil::CapellaMetadata>(capella, {size[0], size[1], {"GEO", "SLC"}}, complex));

    // The HV raster comes first although the product lists HH first, so the bands have to be
    // matched by name and not by position.
    auto both = withMeasurements(L"HV");
    both.inputRasters.push_back(withMeasurements(L"HH").inputRasters[0]);
    const auto dual = load<MetadataUtil::CapellaMetadata>(capella, {size[0], size[1], {"\"HH\"", "\"HH HV\""}}, both);
    ASSERT_TRUE(dual);
    // The product's name contains HH; the file for HV results from replacing that part.
    EXPECT_THAT(dual->GetMeasurementFiles(), ElementsAre(Pair("HH", "capella_sm_hh_1"), Pair("HV", "capella_sm_hv_1")));
    EXPECT_THAT(dual->GetSourceBandNames(), ElementsAre("Band__HH_Amplitude_Beta0", "Band__HV_Amplitude_Beta0"));
}

}

}
