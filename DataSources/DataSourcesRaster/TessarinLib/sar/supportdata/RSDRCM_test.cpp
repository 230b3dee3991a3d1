/*
 * Loads RCM products from metadata made in memory. makeProduct() builds one valid product as JSON
 * and applies changes to it, load() passes it through Metadata to the RSDFactory and gives null if
 * it is refused, and measure() adds a raster to read. The first six tests go this way and look at
 * the resulting RSD; the last two call records of RSDRCM directly. Many expected numbers follow
 * from those in makeProduct(), so the two must be changed together.
 */
#include "sar/supportdata/RSDRCM.h"
#include "sar/foundation/Band.h"
#include "sar/foundation/SARSupportData.h"
#include "sar/metadata/MetadataFixture.h"

inline namespace tessarin {

using testing::ElementsAre;

namespace {

using Properties = std::map<const wchar_t*, const wchar_t*>;

// Presents the properties as the active metadata of an RCM sensor. activeMetadata points into the
// object itself, so a copy would still refer to the tree of the original.
struct Metadata : ISARSupportData {
    explicit Metadata(IRadarSupportData* properties) : tree(properties) {
        sensorName = "RCM";
        activeMetadata = &tree;
    }
    std::string GetSwath() const override { return {}; }
    bool SetDefaultActiveAbstractMetadata(const char*) override { return false; }
    bool SetSARSupportDataName(const char*) override { return false; }

    MetadataUtil::RCMMetadata tree;
};

// Close to the rate at which accelerationOf() keeps a satellite on a circle of 7000 km near the x
// axis, with flattening and rotation included: the root of 1.1583e-6. The fit would not reproduce
// the circle with a rate that contradicts that model.
constexpr double angularSpeed = 1.076262e-3, speed = 7e6 * angularSpeed;  // of a satellite in orbit around the Earth

// A GRD product of an ascending pass: 1001 lines, the latest on top, seen from a circle over the equator. The orbit ends 1.5 s too early,
// its positions are known to half a metre, and its velocities to 0.3 m/s.
ComPtr<RadarSupportData> makeProduct(const Properties& changes = {}) {
    std::string orbit, points;
    for (int i = 0; i < 8; ++i) {
        // The times run from -2 s to 8.5 s around 10:00:00, while the latest line is at 10 s. The
        // velocity error is -0.3 for two vectors, then +0.3 for the next two, and so on.
        const double seconds = 1.5 * i - 2, angle = seconds * angularSpeed, error = 0.6 * (i / 2 % 2) - 0.3;
        char text[400];
        // The two times before 10:00:00 are written out. The others get a single digit of seconds
        // after "10:00:0", so this works only below 10 s. The buffer holds 400 characters, and a
        // longer vector would be cut off.
        std::snprintf(text, sizeof text, R"(%s{"time": "2020-06-01T%s", "position": {"x": "%.9f", "y": "0", "z": "%.9f"},
            "velocity": {"x": "%.9f", "y": "0", "z": "%.9f"}})", i ? "," : "",
            seconds < 0 ? (i ? "09:59:59.5" : "09:59:58.0") : ("10:00:0" + std::to_string(seconds)).c_str(),
            7e6 * std::cos(angle) + i % 2 - 0.5, 7e6 * std::sin(angle), error - speed * std::sin(angle), error + speed * std::cos(angle));
        orbit += text;
    }
    for (int i = 0; i < 8; ++i)
        points += (i ? "," : "") + ("{\"line\": \"" + std::to_string(i / 4 * 1000) + "\", \"pixel\": \"" + std::to_string(i % 4 * 100) +
                                    "\", \"latitude\": \"" + std::to_string(50 - i / 4) + "\", \"longitude\": \"" +
                                    std::to_string(10 + i % 4) + "\", \"height\": \"" + std::to_string(i) + "\"}");
    // The first line is 10 s later than the last, so the 1000 steps between the 1001 lines take
    // -0.01 s each. The second Doppler rate estimate lacks its coefficients and must be dropped
    // without harm to the product.
    const auto product = makeProperties((R"({"SAR_Product_ProductID": "PK1.a-b", "SAR_Product_DocumentID": "d",
        "SAR_Product_Classification": "UNCLASSIFIED", "SAR_Product_MissionId": "rcm-2", "SAR_Product_Sensor": "SAR",
        "SAR_Product_BeamMode": "Medium", "SAR_Product_BeamModeDefinitionID": "4294967295", "SAR_Product_BeamModeVersion": "3",
        "SAR_Product_BeamModeMnemonic": "16M5", "SAR_Product_PolarizationDataMode": "Single", "SAR_Product_DownlinkSegmentID": "12_a_b",
        "SAR_Product_FacilityID": "F-1", "SAR_Product_StartTime": "2020-06-01T09:59:59", "SAR_Product_RadarFrequency": "5.405e9",
        "SAR_Product_AntennaPointing": "Right", "SAR_Product_PassDirection": "Ascending", "SAR_Product_OrbitDataSource": "Definitive",
        "SAR_Product_OrbitDataFileName": "orbit", "SAR_Product_ProductType": "GRD", "SAR_Product_Polarisations": "HH",
        "SAR_Product_ProcessingFacility": "F-1", "SAR_Product_ProcessingTime": "2020-06-01T12:00:00", "SAR_Product_SoftwareVersion": "1",
        "SAR_Product_FirstLineUtcTime": "2020-06-01T10:00:10", "SAR_Product_LastLineUtcTime": "2020-06-01T10:00:00",
        "SAR_Product_NumberOfLinesProcessed": [{"pole": "HH", "value": "1001"}], "SAR_Product_Chirp": [{"pole": "HH", "pulse": "1"}],
        "SAR_Product_CoordinateConversion": [{"slantRangeTime": "0.005", "gr0": "0", "azimuthTime": "2020-06-01T10:00:05",
                                              "grsrCoefficients": "750000 0.4 1e-7"}],
        "SAR_Product_DynamicProcessingParameterFile": [{"file": "1"}, {"file": "2"}, {"file": "3"}, {"file": "4"}, {"file": "5"}],
        "SAR_Product_ProductFormat": "GeoTIFF", "SAR_Product_SampleType": "Magnitude Detected", "SAR_Product_SampledLineSpacing": "70",
        "SAR_Product_RangePixelSpacing": "20", "SAR_Product_EllipsoidName": "WGS84", "SAR_Product_GeodeticTerrainHeight": "0",
        "SAR_Product_SemiMajorAxis": "6378137", "SAR_Product_SemiMinorAxis": "6356752.314", "SAR_Product_DatumShiftParameters": "0 0 0",
        "SAR_Product_ImageAttributes": [{"incAngFarRng": "40", "incAngNearRng": "30", "slantRangeFarEdge": "760000",
            "slantRangeNearEdge": "750000", "numLines": "1001", "samplesPerLine": "301",
            "ipdf:HH": "a.tif", "mean:HH": "5", "sigma:HH": "1"}],
        "SAR_Product_DopplerCentroid": [{"pole": "HH", "dopplerCentroidEstimate": [{"burst": "0", "dopplerAmbiguity": "0",
            "timeOfDopplerCentroidEstimate": "2020-06-01T10:00:05", "dopplerCentroidReferenceTime": "0.005",
            "dopplerCentroidCoefficients": "1 2", "dopplerCentroidConfidence": "1"}]}],
        "SAR_Product_DopplerRate": [{"pole": "HH", "dopplerRateEstimate": [{"timeOfDopplerRateEstimate": "2020-06-01T10:00:05",
            "dopplerRateReferenceTime": "0.005", "dopplerRateCoefficients": "-2000 3"}, {"dopplerRateReferenceTime": "0"}]}],
        "SAR_Product_GeolocationGridPoints": [)" + points + R"(], "SAR_Product_OrbitStateVectors": [)" + orbit + "]}").c_str());
    // The map compares its keys by address and not by text. A property should therefore be named
    // once in a set of changes, as equal literals may count as two keys.
    for (const auto& [name, value] : changes) check(product->SetProperty(BString(name), Variant(value)));
    return product;
}

// Null means that the product was refused. The metadata live only until the return, while the RSD
// goes on.
std::unique_ptr<RSD> load(IRadarSupportData* properties, RSD::AppParameters settings = {}) {
    auto* parameters = new RSD::Parameters("Ship Detection");
    settings.numericParameters["PixelDataType"] = rstPixelF32;
    const Metadata metadata(properties);
    std::unique_ptr<RSD> rsd(RSDFactory::NewRSD(metadata, settings, &parameters));
    // Deletes whatever pointer the call has left in parameters.
    delete parameters;
    return rsd;
}

TEST(RSDRCM, imageOfAnAscendingPass) {
    const auto rsd = load(makeProduct().get());
    ASSERT_TRUE(rsd);
    // This is -0.01 s in days: -0.01 / 86400.
    EXPECT_NEAR(rsd->GetLineTimeIntervalMJD(), -1.1574e-7, 1e-11);
    EXPECT_NEAR(rsd->GetAzimuthTimeIntervalSeconds(), -0.01, 1e-7);
    EXPECT_TRUE(rsd->IsNearRangeOnLeft());
    EXPECT_TRUE(rsd->IsOrbitOnWest());
    EXPECT_TRUE(rsd->HasImageBeenFlippedLeftRightOrTopBottom());
    EXPECT_EQ(rsd->LineNumbersIncreaseWithAzimuthTime(), RSD::OrderDecreasing);
    EXPECT_EQ(rsd->SampleNumbersIncreaseWithRangeTime(), RSD::OrderIncreasing);
    EXPECT_EQ(rsd->GetFirstNearLongitude(), 10);
    EXPECT_EQ(rsd->GetLastFarLongitude(), 13);
    EXPECT_EQ(rsd->GetLastFarLatitude(), 49);
    // The mean of the heights 0 to 7 of the tie points.
    EXPECT_EQ(rsd->GetAverageHeight(), 3.5);
    EXPECT_EQ(rsd->GetNumberOfGeoLocationGridPoints(), 8);
    EXPECT_THAT(rsd->GetCoordConversionGR2SRCoefficients(0), ElementsAre(750000, 0.4, 1e-7));
    // There is only one conversion, and an index past the end gives an empty list.
    EXPECT_TRUE(rsd->GetCoordConversionGR2SRCoefficients(1).empty());
    // The conversion is given for 10:00:05, 5 s before the first line.
    EXPECT_NEAR(rsd->GetCoordinateConversionAzimuthTimeMJD(0), rsd->GetTimeFirstLineMJD() - 5 / 86400.0, 1e-9);

    // The orbit is extended along its circle until it covers the latest line.
    const auto* orbit = rsd->GetOrbitStateVectors();
    const auto* last = orbit->GetOrbitStateVector(orbit->GetNumberOfOrbitStateVectors() - 1);
    // The product has eight vectors; a ninth, 1.5 s after the last, reaches the line at 10:00:10.
    EXPECT_EQ(orbit->GetNumberOfOrbitStateVectors(), 9);
    EXPECT_GE(last->GetTimeMJD(), rsd->GetTimeFirstLineMJD() - 1e-10);
    EXPECT_NEAR(std::hypot(last->GetPosition().x, last->GetPosition().z), 7e6, 0.6);
    for (size_t i = 0; i < 9; ++i) {
        const double angle = (1.5 * double(i) - 2) * angularSpeed;
        const auto& velocity = orbit->GetOrbitStateVector(i)->GetVelocity();
        // The products' velocities are off by 0.3 m/s, so they would fail this limit without
        // fitVelocities(). The ninth vector has to meet it too.
        EXPECT_NEAR(velocity.vx, -speed * std::sin(angle), 0.1) << i;
        EXPECT_NEAR(velocity.vz, speed * std::cos(angle), 0.1) << i;
    }
}

TEST(RSDRCM, imageOfADescendingPassBeginsAtFarRange) {
    Properties changes{{L"SAR_Product_PassDirection", L"Descending"}};
    EXPECT_FALSE(load(makeProduct(changes).get()));  // the first line would be the latest
    // With the times exchanged, the earliest line is on top, as a descending pass requires.
    changes[L"SAR_Product_FirstLineUtcTime"] = L"2020-06-01T10:00:00";
    changes[L"SAR_Product_LastLineUtcTime"] = L"2020-06-01T10:00:10";
    const auto rsd = load(makeProduct(changes).get());
    ASSERT_TRUE(rsd);
    EXPECT_FALSE(rsd->IsNearRangeOnLeft());
    EXPECT_FALSE(rsd->IsOrbitOnWest());
    // Near range is on the right, where the tie points have longitude 13.
    EXPECT_EQ(rsd->GetFirstNearLongitude(), 13);
    EXPECT_EQ(rsd->GetLastFarLongitude(), 10);
}

// Its one band, of 4096 x 1024 pixels, and an operator that reads it.
RSD::AppParameters measure(const ComPtr<RadarSupportData>& product, int32_t wkid = 0) {
    // Changes the product itself, whose size has to match the raster. Whatever is loaded from it
    // afterwards has 1024 lines of 4096 samples.
    check(product->SetJSON(L"SAR_Product_ImageAttributes", LR"([{"incAngFarRng": "40", "incAngNearRng": "30", 
        "slantRangeFarEdge": "760000", "slantRangeNearEdge": "750000", "numLines": "1024", "samplesPerLine": "4096",
        "ipdf:HH": "a.tif", "mean:HH": "5", "sigma:HH": "1"}])"));
    const auto dataset = makeDataset({.columns = 4096, .rows = 1024, .type = rstPixelF32, .cellSize = 10, .wkid = wkid});
    // The lower case is deliberate input: the band still has to be found for the polarisation HH.
    check(need<IRasterKeyProperties>(dataset)->SetBandProperty(L"BandName"_bstr, 0, Variant(L"hh")));
    RSD::AppParameters settings;
    settings.textParameters = {{"RequiredMeasurementData", "true"}, {"MeasurementDataCalibrationRequired", "true"},
                               {"MeasurementDataCalibrated", "true"}, {"RequestedCalibrationType", "beta0"}};
    settings.inputRasters = {fullRaster(dataset.get())};
    return settings;
}

TEST(RSDRCM, imageOnTheMapHasCornersOnly) {
    const auto product = makeProduct({{L"SAR_Product_ProductType", L"GCD"}, {L"SAR_Product_PassDirection", L"Descending"}});
    // An empty value takes the tie points away, so that positions can only come from the corners
    // of the map.
    check(product->SetProperty(L"SAR_Product_GeolocationGridPoints"_bstr, Variant()));
    const auto map = makeJSON(R"({"positioningInformation": {
        "upperLeftCorner": {"latitude": "50", "longitude": "10", "height": "1"},
        "upperRightCorner": {"latitude": "50.1", "longitude": "11", "height": "2"},
        "lowerRightCorner": {"latitude": "49.1", "longitude": "11.1", "height": "3"},
        "lowerLeftCorner": {"latitude": "49", "longitude": "10.1", "height": "8"}}})");
    check(product->SetProperty(L"SAR_Product_MapProjection"_bstr, Variant(map.get())));
    const auto rsd = load(product.get());
    ASSERT_TRUE(rsd);
    EXPECT_FALSE(rsd->HasImageBeenFlippedLeftRightOrTopBottom());
    // The line times still run backwards as in makeProduct(). A descending GRD product is refused
    // with them, but this type is not flipped and its lines count as increasing.
    EXPECT_EQ(rsd->LineNumbersIncreaseWithAzimuthTime(), RSD::OrderIncreasing);
    // The mean of the corner heights 1, 2, 3 and 8.
    EXPECT_EQ(rsd->GetAverageHeight(), 3.5);
    // Upper right is first and far, lower left is last and near.
    EXPECT_EQ(rsd->GetFirstFarLatitude(), 50.1);
    EXPECT_EQ(rsd->GetLastNearLongitude(), 10.1);
    EXPECT_TRUE(rsd->IsNearRangeOnLeft());
    EXPECT_FALSE(rsd->IsOrbitOnWest());
    EXPECT_FALSE(rsd->GetGeoLocationGrid());
    EXPECT_TRUE(load(product.get(), measure(product, 32632)));  // with its pixels
    EXPECT_TRUE(std::isnan(rsd->GetSlantRangeToFirstPixel()));
}

TEST(RSDRCM, complexImagesAreToldByTheirType) {
    // The mixed image has only a magnitude, which takes the other branch of SetStatistics(). All
    // three count as SLC, but only GRC lies in ground range and so has coefficients, although each
    // product brings a conversion.
    const struct {
        const wchar_t *type, *sample, *attributes;
        bool inSlantRange;
    } cases[] = {{L"SLC", L"Complex", LR"("mean:HH": "0.1 -0.2", "sigma:HH": "30 31")", true},
                 {L"MLC", L"Mixed", LR"("mean:HH": "5", "sigma:HH": "1")", true},
                 {L"GRC", L"Complex", LR"("mean:HH": "0.1 -0.2", "sigma:HH": "30 31")", false}};
    for (const auto& image : cases) {
        const auto product = makeProduct({{L"SAR_Product_ProductType", image.type}, {L"SAR_Product_SampleType", image.sample}});
        const auto attributes = LR"([{"incAngFarRng": "40", "incAngNearRng": "30", "slantRangeFarEdge": "760000",
            "slantRangeNearEdge": "750000", "numLines": "1001", "samplesPerLine": "301", "ipdf:HH": "a.tif", )" +
                                std::wstring(image.attributes) + L"}]";
        check(product->SetJSON(L"SAR_Product_ImageAttributes", attributes.c_str()));
        const auto rsd = load(product.get());
        // The difference of the addresses is the index of the failing case.
        ASSERT_TRUE(rsd) << &image - cases;
        EXPECT_TRUE(rsd->IsSLC());
        EXPECT_NE(rsd->SlantRangeToGroundRangeCoeffsExist(), image.inSlantRange) << &image - cases;
    }
}

TEST(RSDRCM, bindsARasterToItsPolarisation) {
    const auto product = makeProduct();
    RSD::AppParameters settings = measure(product);
    // Takes the rasters out and leaves an empty list, while the settings still ask for measurement
    // data.
    const auto rasters = std::exchange(settings.inputRasters, {});
    EXPECT_FALSE(load(product.get(), settings));  // without a raster
    settings.inputRasters = rasters;
    const auto rsd = load(product.get(), settings);
    ASSERT_TRUE(rsd);
    ASSERT_EQ(rsd->GetSourceBands().size(), 1);
    // The raster's band name "hh" has become the polarisation HH in the name of the band.
    EXPECT_EQ(rsd->GetSourceBands().begin()->first, "Band_001_HH");
    EXPECT_TRUE(rsd->GetAllSourceBands().contains("UNKNOWN_HH"));
}

TEST(RSDRCM, refusesWhatBreaksTheFormat) {
    // Each case breaks one rule of an otherwise valid product. Some are near misses: 4294967296 is
    // one above the largest definition id, "definitive" and "GeoTiff" differ only in case, and the
    // last case gives the first and last line the same time.
    const Properties cases[] = {
        {{L"SAR_Product_DownlinkSegmentID", L"12_"}},
        {{L"SAR_Product_DownlinkSegmentID", L"a_b"}},
        {{L"SAR_Product_AntennaPointing", L"Left"}},
        {{L"SAR_Product_MissionId", L"RCM-4"}},
        {{L"SAR_Product_BeamModeDefinitionID", L"4294967296"}},
        {{L"SAR_Product_OrbitDataSource", L"definitive"}},
        {{L"SAR_Product_ProductType", L"GRX"}},
        {{L"SAR_Product_ProductFormat", L"GeoTiff"}},
        {{L"SAR_Product_ProductID", L"a/b"}},
        {{L"SAR_Product_LastLineUtcTime", L"2020-06-01T10:00:10"}},
    };
    for (const auto& changes : cases) EXPECT_FALSE(load(makeProduct(changes).get())) << &changes - cases;

    // Three vectors are enough to start fitVelocities(), but with equal times its quotient is 0 /
    // 0. The vectors then keep their own velocities, and the orbit must be refused later on.
    const auto atOneTime = makeProduct();
    const std::wstring vector = LR"({"time": "2020-06-01T10:00:00", "position": {"x": "7e6", "y": "0", "z": "0"},
        "velocity": {"x": "0", "y": "0", "z": "7500"}})";
    check(atOneTime->SetJSON(L"SAR_Product_OrbitStateVectors", (L"[" + vector + L"," + vector + L"," + vector + L"]").c_str()));
    EXPECT_FALSE(load(atOneTime.get()));
}

TEST(RSDRCM, readsItsSource) {
    // The product is released at the end of this statement, so the tree has to hold on to what it
    // needs.
    const MetadataUtil::RCMMetadata tree(makeProduct().get());
    const auto source = RSDRCM::SourceAttributesRCM::NewSourceAttributesRCM(*tree.GetSourceAttributes(), 1001);
    ASSERT_TRUE(source);
    EXPECT_EQ(source->GetDataSegmentID(), 12);
    EXPECT_EQ(source->GetUniqueDownLinkSegmentID(), "a_b");
    EXPECT_EQ(source->GetSatellite(), "rcm-2");
    // One line is too few, and the exception of the constructor arrives here as null.
    EXPECT_FALSE(RSDRCM::SourceAttributesRCM::NewSourceAttributesRCM(*tree.GetSourceAttributes(), 1));
}

TEST(RSDRCM, tiePointsStandInRows) {
    RSD::Numbers heights, latitudes, longitudes, columns;
    for (int i = 0; i < 12; ++i) {
        heights.push_back(i + 1);
        latitudes.push_back(50 + i / 100.0);
        longitudes.push_back(10 + i / 100.0);
        columns.push_back(i % 4 * 10);
    }
    const auto make = [&](const RSD::Numbers& rows) {
        // Shortens the lists to the number of rows, so that each case breaks only the rule it is
        // meant for.
        const auto cut = [&](RSD::Numbers list) { list.resize(rows.size()); return list; };
        return RSDRCM::GeographicInformationRCM::GeoLocationGridRCM::NewGeoLocationGridRCM(cut(heights), cut(latitudes), cut(longitudes),
                                                                                           cut(columns), rows);
    };
    const auto grid = make({0, 0, 0, 0, 100, 100, 100, 100, 200, 200, 200, 200});
    ASSERT_TRUE(grid);
    EXPECT_EQ(grid->GetImageTiePointsMap().size(), 3);
    // Point 6 of the lists, counted from 0: column 6 % 4 * 10 = 20, and height 7.
    EXPECT_EQ(grid->GetImageTiePointsMap().at(100).at(2), std::tuple(20, 50.06, 10.06, 7));
    EXPECT_EQ(grid->GetAverageEllipsoidalHeight(), 6.5);
    // The rows fall from 50 to 20; the next two cases have rows of unequal length and a single
    // row.
    EXPECT_FALSE(make({0, 0, 0, 0, 50, 50, 50, 50, 20, 20, 20, 20}));
    EXPECT_FALSE(make({0, 0, 0, 0, 0, 100, 100, 100, 100}));
    EXPECT_FALSE(make({0, 0, 0, 0}));
}

}

}
