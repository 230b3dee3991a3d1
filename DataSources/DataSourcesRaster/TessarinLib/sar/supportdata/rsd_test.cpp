/*
 * Checks how the support data of a radar image are loaded, linked to rasters and turned into
 * geometry, without a real product on disk. Many of the tests drive Product, which is filled with
 * round numbers; looped cases build a new one each time, as the steps store their results in it.
 * Settings go in through SetProcessParameters, rasters through SetupDataLinks and bands through
 * SetSourceBands, in that order. The later tests check records that stand alone, such as antenna
 * patterns and tie-point grids.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"
#include "sar/foundation/Band.h"
#include "sar/supportdata/AntennaPatternS1.h"
#include "sar/supportdata/GeoLocationGrid.h"
#include "sar/supportdata/cplxRecords.h"
#include "sar/supportdata/rsd.h"

inline namespace tessarin {

using namespace testing_support;
using testing::ElementsAre;
using testing::Pair;

namespace {

// A product of a fictitious family: it loads without metadata, and its steps can be tested one by one.
class Product : public RSD {
public:
    // The values let Init succeed, and they agree with each other: 1000 lines of 0.002 s fill the
    // 2 s from start to stop.
    Product() {
        operatorName = SARSysCnst::STR_GENERIC;
        sensorCode = SARSysCnst::SensorRCM;
        numberOfLines = 1000;
        numberOfSamples = 2000;
        referenceRange = 800000;
        radarFrequency = 5.405e9;
        rangeSamplingRate = 64e6;
        slantRangeTime = 0.0053;
        azimuthTimeIntervalSeconds = 0.002;
        azimuthPixelSpacings = {10.0, 10.2};
        rangePixelSpacings = {2.5};
        pulseRepetitionFrequencies = {{"a", 480}, {"b", 490}};
        incidenceAngleNearRange = 30;
        incidenceAngleMidSwath = 38;
        incidenceAngleFarRange = 46;
        productType = "GRD";
        swath = "001";
        missionDataTakeId = sliceNumber = 1;
        startTime = "2020-06-01T10:00:00";
        stopTime = "2020-06-01T10:00:02";
        // Sets startTimeMJD, on which the orbit times below are based. Init also reads both MJDs
        // before it parses the times itself.
        SetStartAndEndTimeMJDs();
        // The vectors run from 40 s before the start to 40 s after it, 0.01 radian each 10 s; 7e6
        // m times 0.001 radian a second gives the speed of 7e3 m/s. The satellite is at 0.04
        // radian, about 2.3 degrees north, when the first line is taken.
        for (int i = 0; i < 9; ++i) {  // a circle over the equator
            const double angle = i * 0.01;
            auto* vector = OrbitStateVector::NewOrbitStateVector(startTimeMJD + (i - 4) * 10 / 86400.0, 7e6 * std::cos(angle), 0,
                                                                 7e6 * std::sin(angle), -7e3 * std::sin(angle), 0, 7e3 * std::cos(angle));
            AddOrbitStateVectorObject(&vector);
        }
    }

    // An image seen at these slant ranges, over flat terrain.
    void SetScene(double nearRange, double farRange) {
        struct Image : ImageAttributes {
            bool ValidatePixelDataStatistics() const override { return true; }
        };
        struct Scene : SceneAttributes {
            explicit Scene(std::unique_ptr<ImageAttributes> image) { images.push_back(std::move(image)); }
            bool check() override { return true; }
        };
        auto image = std::make_unique<Image>();
        image->SetSlantRangeNearEdge(nearRange);
        image->SetSlantRangeFarEdge(farRange);
        sceneAttributes = std::make_unique<Scene>(std::move(image));
    }

    using RSD::Init;
    using RSD::PopulateFirstAndLastNearFarLatLonFromForwardProjection;
    using RSD::LoadMetadata;
    using RSD::SetProcessParameters;
    using RSD::SetSourceBands;
    using RSD::SetStartAndEndTimeMJDs;
    using RSD::SetupDataLinks;
    using RSD::allSourceBands;
    using RSD::inputRasters;
    using RSD::measurementFiles;
    using RSD::outputDataTypes;
    using RSD::ownsSourceBands;
    using RSD::preferTileSizeColumn;
    using RSD::preferTileSizeRow;

protected:
    // Fixed corners let Init pass without terrain: the first line at 50 degrees north and the last
    // at 49, from 10 to 12 east.
    bool PopulateFirstAndLastNearFarLatLon() override {
        firstNearLatitude = firstFarLatitude = 50;
        lastNearLatitude = lastFarLatitude = 49;
        firstNearLongitude = lastNearLongitude = 10;
        firstFarLongitude = lastFarLongitude = 12;
        return true;
    }
    bool SetCenterLatLonAndCenterHeading() override { return true; }
};

RSD::AppParameters settings(std::map<std::string, std::string> texts = {}) {
    RSD::AppParameters parameters;
    // A valid pixel type, since SetProcessParameters refuses an invalid one; cases can then fail
    // for their own reason.
    parameters.numericParameters["PixelDataType"] = rstPixelF32;
    parameters.textParameters = std::move(texts);
    return parameters;
}

ComPtr<IRaster> measurement(const wchar_t* band, int32_t columns = 40, int32_t rows = 30) {
    const auto dataset = makeDataset({.columns = columns, .rows = rows, .type = rstPixelF32});
    check(need<IRasterKeyProperties>(dataset)->SetBandProperty(L"BandName"_bstr, 0, Variant(band)));
    return fullRaster(dataset.get());
}

TEST(RSDGeometry, MeanPixelSpacings) {
    double azimuth = 0, range = 0;
    EXPECT_TRUE(RSD::ComputePixelSpacing(azimuth, range, {10.0, 10.2}, {2.3}));
    EXPECT_DOUBLE_EQ(azimuth, 10.1);
    EXPECT_DOUBLE_EQ(range, 2.3);
    for (const auto& list : {RSD::Numbers{10.0, 0.0, 10.2}, RSD::Numbers{}}) {
        EXPECT_FALSE(RSD::ComputePixelSpacing(azimuth, range, list, {2.3}));
        EXPECT_TRUE(std::isnan(azimuth) && std::isnan(range));
    }
}

TEST(RSDGeometry, ValuesThatFollowFromTheProduct) {
    Product product;
    ASSERT_TRUE(product.Init(true));
    EXPECT_TRUE(product.Init(true));  // changes no unit a second time
    EXPECT_NEAR(product.GetWaveLength(), 0.0554657646623, 1e-12);
    EXPECT_DOUBLE_EQ(product.GetRadarFrequency(), 5.405);
    EXPECT_DOUBLE_EQ(product.GetRangeSamplingRate(), 64);
    EXPECT_NEAR(product.GetSlantRangeToFirstPixel(), 794450.0137, 1e-6);
    EXPECT_NEAR(product.GetLineTimeIntervalMJDInverse(), 43200000, 1e-3);
    EXPECT_DOUBLE_EQ(product.GetAveragePRF(), 485);
    EXPECT_DOUBLE_EQ(product.GetAzimuthPixelSpacing(), 10.1);

    double box[4];
    EXPECT_TRUE(SARUtil::ComputeImageGeographicBoundaryCoordinates(&product, box, 0, 999, 0, 1999));
    EXPECT_THAT(box, ElementsAre(49, 50, 10, 12));
    SARUtil::PositionData seen;
    // The point lies abreast of the satellite shortly after the start, about 6 degrees east of its
    // track.
    ASSERT_TRUE(SARUtil::GetRadarImagingGeometryInfo(product, 0, 2.3, 6.0, seen));
    const double x = seen.target.x - seen.sensor.x, y = seen.target.y - seen.sensor.y, z = seen.target.z - seen.sensor.z;
    EXPECT_NEAR(seen.slantRange, std::sqrt(x * x + y * y + z * z), 1e-3);
    EXPECT_NEAR(seen.rangeIndex, (seen.slantRange - 794450.0137) / 2.5, 1e-2);
    EXPECT_NEAR(std::atan2(seen.sensor.z, seen.sensor.x), std::atan2(seen.target.z, seen.target.x), 1e-8);  // abreast of the satellite
    // The orbit stays in the plane y = 0 and turns 0.001 radian a second, so the angle times 1000
    // is the time since the equator. Taking off the 40 s at the start and dividing by 0.002 s a
    // line gives the line, about 47 here.
    EXPECT_NEAR(seen.azimuthIndex, (std::atan2(seen.target.z, seen.target.x) * 1000 - 40) / 0.002, 0.1);
    // With 2000 samples, turning the image round maps index i to 1999 - i.
    product.SetIsNearRangeOnLeft(false);
    SARUtil::PositionData mirrored;
    ASSERT_TRUE(SARUtil::GetRadarImagingGeometryInfo(product, 0, 2.3, 6.0, mirrored));
    EXPECT_DOUBLE_EQ(mirrored.rangeIndex, 1999 - seen.rangeIndex);
}

// Projects the corners onto terrain, then maps two of them back to range and line, which must give
// the values that went in.
TEST(RSDGeometry, CornersOverTheTerrain) {
    // Seen from about 622 km up, slant ranges of 800 and 850 km meet the ground roughly 4 to 5
    // degrees from the track. Terrain from 1 to 3 degrees ends short of that and terrain from 20
    // to 32 begins beyond it, so both must fail.
    const struct { double west, width; bool reaches; } terrains[] = {
        {1, 12, true}, {-13, 26, true}, {1, 2, false}, {20, 12, false}};  // degrees; the second lies on both sides of the track
    for (const auto& [west, width, reaches] : terrains) {
        Product product;
        ASSERT_TRUE(product.Init(true));
        product.SetScene(800000, 850000);
        EXPECT_FALSE(product.PopulateFirstAndLastNearFarLatLonFromForwardProjection());  // no terrain
        auto parameters = settings();
        parameters.demRasters = {makeRaster({.columns = int32_t(width * 5), .rows = 40, .type = rstPixelF32, .left = west, .cellSize = 0.2,
                                             .wkid = 4326, .value = [](int32_t, int32_t, int32_t) { return 0.0; }})};
        ASSERT_TRUE(product.SetupDataLinks(parameters));
        ASSERT_EQ(product.PopulateFirstAndLastNearFarLatLonFromForwardProjection(), reaches) << west;
        if (!reaches) continue;
        SARUtil::PositionData seen;
        const double nearLatitude = product.GetFirstNearLatitude(), nearLongitude = product.GetFirstNearLongitude();
        ASSERT_TRUE(SARUtil::GetRadarImagingGeometryInfo(product, 0, nearLatitude, nearLongitude, seen));
        EXPECT_NEAR(seen.slantRange, 800000, 50);
        EXPECT_NEAR(seen.azimuthIndex, 0, 5);
        // The antenna's direction was not set, which counts as looking right; on a northward pass
        // that is east, even where terrain lies west too.
        EXPECT_GT(nearLongitude, 0);
        ASSERT_TRUE(SARUtil::GetRadarImagingGeometryInfo(product, 0, product.GetLastFarLatitude(), product.GetLastFarLongitude(), seen));
        EXPECT_NEAR(seen.slantRange, 850000, 50);
        // The last line's time is the stop time, 2 s / 0.002 s = 1000 intervals after the first.
        EXPECT_NEAR(seen.azimuthIndex, 1000, 5);
    }
}

TEST(RSDAccessors, RefuseWhatBreaksTheirRule) {
    Product product;
    EXPECT_TRUE(product.SetSatellitePassDirection("ascending"));
    EXPECT_EQ(product.GetSatellitePassDirectionCode(), RSD::PassAscending);
    EXPECT_TRUE(product.SetAntennaPointingDirection("Left"));
    // "Left" is accepted but "left" is not, and the refused call also clears the value set before.
    EXPECT_FALSE(product.SetAntennaPointingDirection("left"));
    EXPECT_EQ(product.GetAntennaPointingDirection(), "");
    EXPECT_FALSE(product.SetSliceNumber(0));
    EXPECT_TRUE(product.SetAbsoluteOrbitNumber(0));
    EXPECT_FALSE(product.SetSlantRangeTime(1e-10));
    EXPECT_TRUE(product.SetMetadataVerion(" 2.36"));
    EXPECT_EQ(product.GetMetadataVersion(), "2.36");
    EXPECT_FALSE(product.SetMetadataVerion("  "));
    // A stop before the start is refused, and the start time from the constructor is gone as well.
    EXPECT_FALSE(product.SetStartAndEndTimes("2023-01-01T00:00:10", "2023-01-01T00:00:05"));
    EXPECT_EQ(product.GetStartTime(), "");
    int64_t height = 0, width = 7;
    // No scene dimension has been set, and the call then leaves the caller's width as it was.
    EXPECT_FALSE(product.GetSceneDimension(height, width));
    EXPECT_EQ(width, 7);

    // The value is found by the address of its key, not by the text, so callers must pass the very
    // pointer they stored it with.
    const char key[] = "key", same[] = "key";  // two addresses
    EXPECT_TRUE(product.SetSensorSpecificMetadata(key, "value"));
    EXPECT_EQ(product.GetSensorSpecificMetadata(key), "value");
    EXPECT_EQ(product.GetSensorSpecificMetadata(same), "");
    EXPECT_EQ(RSD::GetPolarizationBandName(RSD::PolarizationDualHHHV), "DUAL_HH_HV");
    EXPECT_EQ(RSD::GetPolarizationBandName(RSD::PolarizationBand(11)), "UNKNOWN");
}

TEST(RSDLoading, TakesTheOperatorsSettings) {
    // -7 is no pixel type, and a scene needs a height of at least 2. Measurement data that must be
    // calibrated need a calibration type, which is all that separates the last two cases; "TRUE"
    // counts as true.
    const struct {
        std::map<std::string, std::string> texts;
        std::map<std::string, int64_t> numbers;
        bool taken;
    } cases[] = {
        {{}, {}, true},
        {{}, {{"PixelDataType", -7}}, false},
        {{}, {{"Input_SceneHeight", 1}}, false},
        {{}, {{"Input_SceneHeight", 2}}, true},
        {{{"SensorPlatform", "nothing"}}, {}, false},
        {{{"RequiredMeasurementData", "TRUE"}, {"MeasurementDataCalibrationRequired", "true"}}, {}, false},
        {{{"RequiredMeasurementData", "TRUE"}, {"MeasurementDataCalibrationRequired", "true"}, {"RequestedCalibrationType", "beta0"}},
         {},
         true},
    };
    for (const auto& c : cases) {
        Product product;
        auto parameters = settings(c.texts);
        for (const auto& [key, value] : c.numbers) parameters.numericParameters[key] = value;
        EXPECT_EQ(product.SetProcessParameters(parameters), c.taken) << &c - cases;
    }
    Product product;
    auto parameters = settings({{"DEMInterpolationMethod", "Nearest Neighbor"}});
    const auto raster = makeRaster();
    parameters.inputRastersByName["a"] = {"text", raster};
    EXPECT_TRUE(product.SetProcessParameters(parameters));
    EXPECT_EQ(product.GetDEMInterpolationMethod(), "Bilinear Interpolation");
    EXPECT_EQ(product.GetOutputPixelDataType(), SARSysCnst::DataTypeFloat32);
    EXPECT_FALSE(product.SetProcessParameters(parameters));  // the raster is there already
    EXPECT_THROW(RSD::Parameters(""), std::invalid_argument);
}

struct NoMetadata : ISARSupportData {
    explicit NoMetadata(const char* name) { sensorName = name; }
    std::string GetSwath() const override { return {}; }
    bool SetDefaultActiveAbstractMetadata(const char*) override { return false; }
    bool SetSARSupportDataName(const char*) override { return false; }
};

TEST(RSDLoading, TakesTheParametersOver) {
    const auto load = [](const char* sensor, const char* setting) {
        auto parameters = std::make_unique<RSD::Parameters>("Ship Detection");
        parameters->appParameters = settings();
        if (setting) parameters->appParameters.textParameters["SensorPlatform"] = setting;
        // Given up as a raw pointer because Load takes it over and clears it on success only. The
        // check below ties the two together, and the delete frees the parameters after a failure
        // or meets null.
        auto* pointer = parameters.release();
        const std::unique_ptr<RSD> rsd(RSDFactory::Load<Product>(NoMetadata(sensor), pointer->appParameters, &pointer));
        EXPECT_EQ(pointer == nullptr, rsd != nullptr);
        delete pointer;
        return rsd ? rsd->GetPlatform() + " " + rsd->GetOperatorSpecificParameters()->GetOperatorName() : "null";
    };
    // The metadata's name is used, or the operator's if that one is unknown; with neither, loading
    // fails.
    EXPECT_EQ(load("RCM-2", nullptr), "RCM-2 Ship Detection");
    EXPECT_EQ(load("unknown", "RCM"), "RCM Ship Detection");
    EXPECT_EQ(load("unknown", nullptr), "null");
}

TEST(RSDLoading, SensorsBringTheirDefaults) {
    RSD::Parameters parameters, other;
    // With no sensor named anywhere, the flag decides: false lets the call pass without adding
    // texts, true makes it fail.
    EXPECT_TRUE(SARSensorUtil::SetSensorSpecificParameters(parameters, false, nullptr, nullptr));
    EXPECT_FALSE(SARSensorUtil::SetSensorSpecificParameters(parameters, true, nullptr, nullptr));
    EXPECT_TRUE(parameters.appParameters.textParameters.empty());
    other.appParameters.textParameters["SensorPlatform"] = "S1A";
    // other is a local object, so the call may read it through the pointer but must leave it with
    // the caller.
    auto* pointer = &other;
    EXPECT_TRUE(SARSensorUtil::SetSensorSpecificParameters(parameters, true, nullptr, &pointer));
    EXPECT_EQ(parameters.appParameters.textParameters["SensorPlatform"], "S1");
    EXPECT_EQ(parameters.appParameters.productLevel, "Level-1");
    EXPECT_EQ(parameters.appParameters.noData.GetNoDataDouble("S1DoubleDefaultOutputNoData"), -9999);
}

TEST(RSDBands, RastersFindTheirPolarisations) {
    // In found, a digit is the raster's place in the input and "-" means none, in the order of the
    // product's polarisations. Names match whatever their case. A request for a polarisation the
    // product lacks falls back to what it has; a requested one without a raster fails, as does a
    // raster that matches nothing.
    const struct {
        std::vector<std::string> polarizations, requested;
        std::vector<const wchar_t*> rasters;
        bool linked;
        std::string files, found;  // which raster each polarisation got
    } cases[] = {
        {{"HH", "VV"}, {}, {L"VV", L"hh"}, true, "HH VV ", "1 0 "},
        {{"VV"}, {"HH"}, {}, true, "VV ", ""},
        {{"HH", "VV"}, {"VV"}, {L"VV"}, true, "VV ", "- 0 "},
        {{"HH", "VV"}, {"HH"}, {L"VV"}, false, "HH ", "- 0 "},
        {{"VV"}, {}, {L"x", L"VV"}, false, "VV ", ""},
    };
    for (const auto& c : cases) {
        Product product;
        ASSERT_TRUE(product.PopulatePolarizationList(c.polarizations));
        auto parameters = settings();
        parameters.requestedPolarizations = c.requested;
        std::vector<ComPtr<IRaster>> rasters;
        // The test keeps its own references, because SetupDataLinks empties the list, on failure
        // too, and identity is compared afterwards.
        for (const auto* name : c.rasters) rasters.push_back(measurement(name)), parameters.inputRasters.push_back(rasters.back());
        EXPECT_EQ(product.SetupDataLinks(parameters), c.linked) << &c - cases;
        EXPECT_TRUE(parameters.inputRasters.empty());
        std::string files, found;
        for (const auto& [polarization, file] : product.measurementFiles) files += polarization + " ";
        for (const auto& raster : product.inputRasters) {
            const auto same = std::find_if(rasters.begin(), rasters.end(), [&](auto& r) { return sameObject(r.get(), raster.get()); });
            found += raster ? std::to_string(same - rasters.begin()) + " " : "- ";
        }
        EXPECT_EQ(files, c.files);
        EXPECT_EQ(found, c.found);
    }
}

TEST(RSDBands, OutputProductsAndTerrain) {
    Product product;
    auto parameters = settings();
    parameters.requestedOutputProducts = {"Gamma0", "", "DN", "Gamma0"};
    parameters.requestedOutputPixelTypes = {{"Gamma0", SARSysCnst::DataTypeInt32}, {"DN", SARSysCnst::DataTypeUInt16}};
    parameters.demRasters = {
        makeRaster({.columns = 20, .rows = 20, .type = rstPixelF32, .left = 10, .bottom = 49, .cellSize = 0.1, .wkid = 4326})};
    ASSERT_TRUE(product.SetupDataLinks(parameters));
    EXPECT_THAT(product.GetRequestedOutputProducts(), ElementsAre("Gamma0", "DN"));
    // Int32 was asked for Gamma0, which stays Float32; DN gets the UInt16 it asked for.
    EXPECT_EQ(product.GetOutputDataType("Gamma0"), SARSysCnst::DataTypeFloat32);
    EXPECT_EQ(product.GetOutputDataType("DN"), SARSysCnst::DataTypeUInt16);
    EXPECT_TRUE(product.GetTerrainModel());
    EXPECT_TRUE(parameters.demRasters.empty());

    parameters.demRasters = {makeRaster({.wkid = 3857})};  // not in degrees
    EXPECT_FALSE(product.SetupDataLinks(parameters));
    EXPECT_TRUE(parameters.demRasters.empty());
}

TEST(RSDBands, BandsOfCalibratedMeasurements) {
    const auto load = [](Product& product, const char* file, const char* calibration) {
        auto parameters = settings({{"RequiredMeasurementData", "true"}, {"MeasurementDataCalibrationRequired", "true"},
                                    {"MeasurementDataCalibrated", "true"}, {"RequestedCalibrationType", calibration}});
        parameters.inputRasters = {measurement(L"vh")};
        product.SetNumberOfLinesAndSamples(30, 40);
        product.preferTileSizeColumn = 16;
        product.preferTileSizeRow = 1024;  // more than there are lines
        product.PopulatePolarizationList({"VH"});
        // The product has no VV, so this file must not turn up among the measurement files.
        product.AddMeasurementFile("a-VV-b.tif");
        product.AddMeasurementFile(file);
        // The order matters: settings first, then the links to rasters and files, then the bands
        // built on them.
        return product.SetProcessParameters(parameters) && product.SetupDataLinks(parameters) && product.SetSourceBands("-");
    };
    Product product, nameless, uncalibrated;
    // With "-" as separator, the underscores hide the polarisation, so loading fails.
    EXPECT_FALSE(load(nameless, "a_VH_b.tif", "Beta0"));
    EXPECT_FALSE(load(uncalibrated, "a-VH-b.tif", "Not Applicable"));
    ASSERT_TRUE(load(product, "a-VH-b.tif", "Beta0"));
    // The name is in lower case here, while allSourceBands keeps the spelling it was given.
    EXPECT_THAT(product.measurementFiles, ElementsAre(Pair("VH", "a-vh-b.tif")));
    EXPECT_THAT(product.GetSourceBandNames(), ElementsAre("Band_001_VH_Amplitude_Beta0"));
    ASSERT_EQ(product.allSourceBands.count("a-VH-b.tif"), 1u);
    Band* band = product.allSourceBands["a-VH-b.tif"].band.get();
    EXPECT_THAT(product.GetSourceBands(), ElementsAre(Pair("Band_001_VH", band)));
    EXPECT_FALSE(product.ownsSourceBands);

    std::vector<ImageTile*> tiles;
    // Column 32 begins the third tile of 16, leaving 40 - 32 = 8 columns; the 1024 rows are cut to
    // the 30 there are.
    ASSERT_TRUE(band->GetImageTiles(SARSysCnst::CalibrationBeta0, {{32, 20}}, tiles));
    EXPECT_EQ(tiles[0]->GetTileWidth(), 8u);
    EXPECT_EQ(tiles[0]->GetTileHeight(), 30u);
    // Row 21 and column 1 of the tile are column 33 of the image, and the raster holds column + 10
    // * row: 33 + 210 = 243.
    EXPECT_EQ(tiles[0]->GetPixelArrayFloatingPoint32Data()[8 * 21 + 1], 33 + 10 * 21);
}

TEST(RSDRecords, DopplerPolynomial) {
    // Initialize with a final true takes the array over, so values becomes null. The stack array
    // further down is passed with false and stays with the test.
    auto* values = new double[3]{1, 2, 3};
    RSD::DCPolynomial polynomial;
    ASSERT_TRUE(polynomial.Initialize(0.005, 0, values, 3, true));
    EXPECT_FALSE(values);
    EXPECT_EQ(polynomial.GetDegree(), 3u);
    EXPECT_FALSE(polynomial.Validate());  // a time of 0 is invalid
    EXPECT_FALSE(polynomial.Validate());
    double more[] = {4, 5}, *pointer = more;
    EXPECT_TRUE(polynomial.Initialize(0.005, 1, pointer, 2, false));
    EXPECT_TRUE(polynomial.Validate());
    // Once validated, the polynomial refuses new values; after the failed checks above it still
    // took them.
    EXPECT_FALSE(polynomial.Initialize(0.005, 1, pointer, 2, false));
    RSD::DCPolynomial fresh;
    EXPECT_THAT([&] { fresh.Initialize(0.005, -1, pointer, 2, false); },
                testing::ThrowsMessage<std::invalid_argument>("Invalid input argument(s)."));
}

TEST(RSDRecords, AntennaPattern) {
    // The four pattern numbers are two complex values, real and imaginary parts in turn, one for
    // each entry of the two-element lists.
    const AntennaPatternS1::Values values{"IW1", "2020-06-01T10:00:00", NAN, 10, {20, 21}, {30, 31}, {0.005, 0.006}, {1, 2, 3, 4}};
    const auto make = [](const AntennaPatternS1::Values& from) {
        return std::unique_ptr<AntennaPatternS1>(AntennaPatternS1::NewAntennaPatternS1(from));
    };
    ASSERT_TRUE(make(values));
    EXPECT_THAT(make(values)->GetElevationPatternArray(), ElementsAre(std::complex(1., 2.), std::complex(3., 4.)));
    EXPECT_EQ(make(values)->GetRoll(), 0);
    auto older = values;
    // As many numbers as list entries means real parts alone, with imaginary parts of 0. Three
    // numbers fit neither form and are refused below.
    older.elevationPattern = {1, 3};
    ASSERT_TRUE(make(older));
    EXPECT_THAT(make(older)->GetElevationPatternArray(), ElementsAre(std::complex(1., 0.), std::complex(3., 0.)));
    auto wrong = values;
    wrong.swath = "IW4";
    EXPECT_FALSE(make(wrong));
    wrong = values;
    wrong.elevationPattern.pop_back();
    EXPECT_FALSE(make(wrong));
}

TEST(RSDRecords, SegmentsOfACalibrationVector) {
    const std::vector<double> three(3);
    const CplxRSDRecords::CalibrationVector vector(1, 0, {0, 100, 200}, {three, three, three, three});
    // A pixel on an inner node belongs to the segment that begins there, so 100 gives 1. Past the
    // last node the last segment is used; before the first the index is -1.
    for (const auto& [pixel, segment] : std::map<int64_t, int64_t>{{50, 0}, {100, 1}, {250, 1}, {-5, -1}})
        EXPECT_EQ(vector.GetIndexOfPixel(pixel), segment);
    EXPECT_THROW(CplxRSDRecords::CalibrationVector(1, 0, {0, 100}, {three, three, three, three}), std::invalid_argument);
}

TEST(RSDRecords, GeographicGridNeedsAnArea) {
    // The grid takes four points but not three, and it refuses lists of unequal length or a
    // coordinate that is the same everywhere.
    const RSD::Numbers four{1, 2, 3, 4}, three{1, 2, 3}, same{5, 5, 5, 5};
    using Grid = RSD::GeographicInformation::GeoLocationGrid;
    const auto make = [](auto&... lists) { return std::unique_ptr<Grid>(Grid::NewGeoLocationGrid(lists...)); };
    double north = 0, east = 0, south = 0, west = 0;
    const auto grid = make(four, four, four, four, four);
    ASSERT_TRUE(grid && grid->GetImageBoundingBox(north, east, south, west));
    EXPECT_EQ(north, 4);
    EXPECT_EQ(west, 1);
    EXPECT_EQ(grid->GetAverageEllipsoidalHeight(), 2.5);
    EXPECT_FALSE(make(three, three, three, three, three));
    EXPECT_FALSE(make(four, same, four, four, four));
    EXPECT_FALSE(make(four, four, three, four, four));
}

TEST(RSDTiePoints, SpreadEvenlyOverTheImage) {
    // Rows at lines 0, 40 and 99; longitudes run across 180 degrees.
    GeoLocationGridS1::TiePoints points;
    // Rows and columns are unevenly spaced on purpose, so the grid has to be resampled; latitude
    // is linear in the line and longitude in the sample, which makes the expected values easy to
    // work out.
    for (size_t line : {0, 40, 99})
        for (size_t sample : {0, 150, 199}) {
            points.lines.push_back(line);
            points.samples.push_back(sample);
            points.latitudes.push_back(50 - double(line) / 100);
            // remainder folds the longitude into -180 to 180: sample 150 gives 180.5, stored as
            // -179.5.
            points.longitudes.push_back(std::remainder(179 + double(sample) / 100, 360));
            points.heights.push_back(0);
            points.elevationAngles.push_back(25);
            points.incidenceAngles.push_back(30 + double(sample) / 10);
            points.times.emplace_back("2020-06-01T10:00:00", 0.005);
        }
    const std::unique_ptr<GeoLocationGridS1> grid(GeoLocationGridS1::NewGeoLocationGridS1(100, 200, points));
    ASSERT_TRUE(grid);
    size_t rows = 0, columns = 0;
    EXPECT_TRUE(grid->GetTiePointGridDimension(rows, columns));
    EXPECT_EQ(rows * 10 + columns, 33u);
    double latitude = 0, longitude = 0, pixel = 0, line = 0;
    ASSERT_TRUE(grid->GetTiePointGeocoding()->GetGeoPosition(40.5, 120.5, latitude, longitude));
    EXPECT_NEAR(latitude, 49.6, 1e-9);
    EXPECT_NEAR(longitude, -179.8, 1e-2);  // the last node stands for the last sample
    ASSERT_TRUE(grid->GetTiePointGeocoding()->GetPixelPosition(latitude, longitude, pixel, line));
    EXPECT_NEAR(pixel, 120.5, 1e-4);
    EXPECT_NEAR(line, 40.5, 1e-4);
    EXPECT_TRUE(grid->GetTiePointGeocoding()->GetPixelPosition(49.02, longitude, pixel, line));
    EXPECT_NEAR(line, 98, 2);  // the last node stands for the last line
    EXPECT_TRUE(grid->GetTiePointGeocoding()->IsCrossingMeridian());

    auto wrong = points;
    wrong.times[4].second = NAN;
    EXPECT_FALSE(GeoLocationGridS1::NewGeoLocationGridS1(100, 200, wrong));
    wrong = points;
    wrong.lines = {0, 0, 0, 99, 99, 99, 99, 99, 99};
    EXPECT_FALSE(GeoLocationGridS1::NewGeoLocationGridS1(100, 200, wrong));
}

}

}
