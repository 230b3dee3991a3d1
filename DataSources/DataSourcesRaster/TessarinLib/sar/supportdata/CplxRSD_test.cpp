/*
 * Checks how complex Sentinel-1 products are loaded, how their burst parameters are derived, and
 * how the image, Doppler and container classes treat ownership and refused input. Loaded applies a
 * test's changes to the fixture's product and passes the metadata to CplxRSDFactory; a null result
 * means that the product was refused. Tests therefore assert that data is set before they read the
 * sub-swath or the source bands. Expected numbers follow from the fixture, so a change there
 * shifts them.
 */
#include "sar/foundation/Band.h"
#include "sar/supportdata/CplxData.h"
#include "sar/supportdata/CplxRSDS1.h"
#include "sar/supportdata/Sentinel1Fixture.h"

inline namespace tessarin {

using namespace sentinel1_fixture;

namespace {

// Owns the data through a raw pointer and must not be copied, since both copies would delete the
// same data.
struct Loaded {
    explicit Loaded(const Properties& changes = {}, const char* platform = nullptr) : metadata(complexProduct(changes)) {
        RSD::AppParameters settings;
        settings.productLevel = "Level-1";
        settings.datasetIdentifier = "reference";
        settings.operatorName = SARSysCnst::SAR_OPERATOR_ESD;
        settings.numericParameters["PixelDataType"] = rstPixelC16;
        if (platform) settings.textParameters[SARSysCnst::SENSOR_PLATFORM] = platform;
        data = CplxRSDFactory::NewCplxRSD(metadata, settings, nullptr);
    }
    // Also runs with a null pointer, after a refused product or once LoadsBursts has deleted the
    // data itself, so the call has to accept null.
    ~Loaded() { CplxRSD::DeleteCplxRSD(&data); }
    // Needs loaded data with a sub-swath IW1, because the pointer is dereferenced here; the cast
    // throws std::bad_cast for another type.
    const CplxRSDS1::SubswathInfoS1& swath() const { return dynamic_cast<const CplxRSDS1::SubswathInfoS1&>(*data->GetSubswathInfo("IW1")); }

    Metadata metadata;
    CplxRSD* data;
};

TEST(CplxRSD, LoadsBursts) {
    for (const char* platform : {"SENTINEL-1", "S1"}) {
        Loaded loaded({}, platform);
        ASSERT_TRUE(loaded.data) << platform;
        const auto& data = dynamic_cast<const CplxRSDS1&>(*loaded.data);
        EXPECT_EQ(data.GetNumberOfBursts(0), 1u);
        // Samples are 5 ns apart and the first is at 0.0025 s: 0.0025 + 1010 * 5e-9 = 0.00250505.
        EXPECT_NEAR(data.GetSlantRangeTime(1010, 1), 0.00250505, 1e-14);
        EXPECT_EQ(data.GetSlantRangeTime(0, 0), -1);
        EXPECT_FALSE(data.GetSubswathInfo("IW"));
        const auto& swath = loaded.swath();
        EXPECT_NEAR(swath.referenceTime[0][10], 1.5, 1e-9);
        // 1000 samples further in range the time has grown by 0.0005 s, so one value per burst
        // would not be enough.
        EXPECT_NEAR(swath.referenceTime[0][1010], 1.5005, 1e-9);
        EXPECT_EQ(swath.firstValidSample, 10);
        EXPECT_EQ(swath.lastValidSample, 1990);
        // 1500 valid lines span 1499 intervals, 2.998 s. Near day 59000 a double resolves only
        // about 0.6 microseconds, hence the wider tolerance.
        EXPECT_NEAR((swath.lastValidLineTime - swath.firstValidLineTime) * 86400, 1499 * 0.002, 1e-5);

        std::string bands;
        for (const auto& [key, entry] : loaded.data->GetRSD()->GetAllSourceBands()) bands += key + " " + entry.name + "\n";
        EXPECT_EQ(bands, "IW1_reference_VH_I rl_IW1_VH_reference_2020-06-01\nIW1_reference_VH_Q im_IW1_VH_reference_2020-06-01\n"
                         "IW1_reference_VV_I rl_IW1_VV_reference_2020-06-01\nIW1_reference_VV_Q im_IW1_VV_reference_2020-06-01\n");
        EXPECT_TRUE(CplxRSDFactory::DeleteCplxRSD(&loaded.data));
        EXPECT_FALSE(loaded.data);
    }
}

TEST(CplxRSD, RefusesWhatHasNoUsableBursts) {
    const auto line = [](const char* first) { return burst(firstLineTime, repeat(first, 1500), repeat("1990", 1500)); };
    // In the first case the rate begins 5e-16 s after the slant range time, which passes as
    // rounding; in the second the gap is too large. Lines marked -1 are legitimate, so a burst
    // without a valid line still loads, while a list with one entry for 1500 lines does not.
    const struct {
        const char* what;
        Properties changes;
        bool loads;
    } cases[] = {
        {"rounded origin", {{"AzimuthFmRates", fmRate(0.005)}, {"SlantRangeTime", "0.0049999999999995"}}, true},
        {"record that begins later", {{"AzimuthFmRates", fmRate(0.0051)}}, false},
        {"no rate", {{"AzimuthFmRates", "{}"}}, false},
        {"no antenna pattern", {{"AntennaPatternList", "{}"}}, false},
        {"first valid sample past the burst", {{"Bursts", line("2000")}}, false},
        {"lines missing", {{"Bursts", burst(firstLineTime, "10", "1990")}}, false},
        {"no time", {{"Bursts", burst("", repeat("10", 1500), repeat("1990", 1500))}}, false},
        {"no valid line", {{"Bursts", line("-1")}}, true},
        {"wider than the image", {{"Burst_Cols", "2001"}}, false},
    };
    for (const auto& c : cases) EXPECT_EQ(Loaded(c.changes).data != nullptr, c.loads) << c.what;
}

// Four bursts, two estimates: the others are between or beyond them, and the centre of the third burst is exactly at the last estimate.
TEST(CplxRSD, BurstsWithoutAnEstimate) {
    // The bursts start 1 s apart, and invalid and valid lines alternate in them, so 250 of 500 are
    // valid. There is a rate for every burst; only the Doppler centroid has fewer records than
    // bursts.
    std::string bursts, rates;
    for (const char* time : {"10:00:00", "10:00:01", "10:00:02", "10:00:03"}) {
        bursts += (bursts.empty() ? "" : ", ") + burst(fill("2020-06-01T%", {time}), repeat("-1 10", 250), repeat("-1 1990", 250));
        rates += (rates.empty() ? "" : ", ") + fmRate(0.005);
    }
    const std::string estimates = centroid(firstLineTime, "0 0 0") + ", " + centroid("2020-06-01T10:00:02.499", "100 0 0");
    const Loaded loaded({{"Burst_Rows", "500"}, {"Bursts", bursts}, {"AzimuthFmRates", rates}, {"DopplerCentroid", estimates}});
    ASSERT_TRUE(loaded.data);
    const auto& swath = loaded.swath();
    EXPECT_EQ(swath.dopplerCentroid[0][0], 0);
    // The first two bursts take the two estimates unchanged, in order. Interpolated by time, this
    // one would get 100 * 1.499 / 2.499, about 60.
    EXPECT_EQ(swath.dopplerCentroid[1][0], 100);
    EXPECT_NEAR(swath.dopplerCentroid[2][0], 100, 0.01);
    // The centre is 3.499 s after the first estimate, on the straight line through both, which
    // gives about 140 Hz.
    EXPECT_NEAR(swath.dopplerCentroid[3][0], 100 * 3.499 / 2.499, 0.01);
    EXPECT_EQ(swath.firstValidLines[3], 1);
    EXPECT_EQ(swath.lastValidLines[3], 250);  // as many lines on as are valid
    // Four bursts have five boundaries; at one degree less per burst, the last is at 50 - 4 = 46.
    ASSERT_EQ(swath.tiePointLatitudes.GetRows(), 5u);
    EXPECT_NEAR(swath.tiePointLatitudes[4][0], 46, 1e-6);  // two rows of the product, 50 and 49 degrees, extrapolated
}

TEST(CplxRSD, OtherSatellitesHaveNoBursts) {
    struct ICEYE : Metadata {
        ICEYE() : Metadata(product()) { sensorName = "ICEYE"; }
    };
    RSD::AppParameters settings;
    // The metadata is a temporary that is gone after this statement, so the data must not refer to
    // it later.
    CplxRSD* data = CplxRSDFactory::NewCplxRSD(ICEYE(), settings, nullptr);
    ASSERT_TRUE(data);
    EXPECT_EQ(data->GetOperatorName(), "UNKNOWN");
    EXPECT_EQ(data->GetNumberOfSubswath() + data->GetNumberOfBursts(0), 0u);
    // The factory declines to delete data without bursts and leaves the pointer as it is, so the
    // base class has to release it.
    EXPECT_FALSE(CplxRSDFactory::DeleteCplxRSD(&data));
    ASSERT_TRUE(data);
    EXPECT_TRUE(CplxRSD::DeleteCplxRSD(&data));
    EXPECT_FALSE(data);
}

TEST(CplxRSD, SegmentsOfCalibrationVectors) {
    const std::vector<double> values(3, 1.);
    const CplxRSD::CalibrationVector vector(59000, 0, {0, 100, 200}, {values, values, values, values});
    // Three points bound two segments: 100 opens the second, 250 is beyond the last point but
    // still counts as the second, and -5 is before the first point.
    for (const auto& [pixel, segment] : {std::pair(50, 0), {100, 1}, {250, 1}, {-5, -1}}) EXPECT_EQ(vector.GetIndexOfPixel(pixel), segment);
}

TEST(CplxData, ImagesOwnWhatTheyHold) {
    const Loaded loaded;
    ASSERT_TRUE(loaded.data);
    const auto& bands = loaded.data->GetRSD()->GetAllSourceBands();
    Band &real = *bands.at("IW1_reference_VV_I").band, &imaginary = *bands.at("IW1_reference_VV_Q").band;
    const auto newMetadata = [&] { return CplxData::SLCImageMetadata::NewSLCImageMetadata(loaded.data, "IW1"); };
    EXPECT_FALSE(CplxData::SLCImageMetadata::NewSLCImageMetadata(loaded.data, "IW2"));
    auto* metadata = newMetadata();
    ASSERT_TRUE(metadata);
    EXPECT_EQ(metadata->GetPRF(), 1700);
    EXPECT_NEAR(metadata->GetOnewayTimeTo1stRangePixel(), 0.0025, 1e-12);
    EXPECT_NEAR(metadata->GetSceneCenterAzimuthTime(), 36001, 1e-3);
    EXPECT_EQ(metadata->GetApproxRadarCenterOrigin()->y, 750);
    // The centre is two seconds after the start and falls on the next day, where the seconds of
    // the day begin again: 1, not 86401.
    const Loaded atMidnight({{"StartTime", "2020-06-01T23:59:59.000000"}, {"StopTime", "2020-06-02T00:00:03.000000"}});
    const std::unique_ptr<CplxData::SLCImageMetadata> late(CplxData::SLCImageMetadata::NewSLCImageMetadata(atMidnight.data, "IW1"));
    ASSERT_TRUE(late);
    EXPECT_NEAR(late->GetSceneCenterAzimuthTime(), 1, 1e-3);

    // The arrays belong to series, which frees them at the end of the test, so the orbit must not.
    std::unique_ptr<double[]> series[4];
    double* samples[4];
    for (int i = 0; i < 4; ++i) samples[i] = (series[i] = std::make_unique<double[]>(1)).get();
    Orbit* orbit = Orbit::NewOrbit(&samples[0], &samples[1], &samples[2], &samples[3], 1, false);
    // Bands of different polarisations are refused, and the metadata stays with the caller. The
    // next call succeeds, takes it over and sets the pointer to null.
    EXPECT_FALSE(CplxData::NewCplxData(*bands.at("IW1_reference_VH_Q").band, real, &metadata, "2020-06-01", "IW1", orbit));
    ASSERT_TRUE(metadata);
    CplxData* image = CplxData::NewCplxData(imaginary, real, &metadata, "2020-06-01", "IW1", orbit);
    EXPECT_TRUE(Orbit::DeleteOrbit(&orbit));
    ASSERT_TRUE(image);
    EXPECT_FALSE(metadata);
    EXPECT_EQ(image->GetName(), "IW1_VV_reference_2020-06-01");
    EXPECT_EQ(image->GetOperatorName(), "Spectral Diversity");
    // Covers construction and assignment; the copy must keep its own orbit and metadata when image
    // is deleted below.
    CplxData copy = *image;
    copy = *image;
    EXPECT_NE(copy.GetOrbit(), image->GetOrbit());
    EXPECT_TRUE(CplxData::DeleteCplxData(&image));
    EXPECT_TRUE(copy.GetOrbit());
    EXPECT_EQ(copy.GetSLCImageMetadata()->GetDoppler()->GetCoefDCFreqA1(), 100000);

    auto* container = CplxProductContainer::NewCplxProductContainer(true, copy, copy, "pair");
    ASSERT_TRUE(container && container->GetSecondarySubProductInfo());
    EXPECT_TRUE(container->AddBand("a", "key"));
    EXPECT_FALSE(container->AddBand("b", "key"));
    // One comparison for two results: the first name is kept under its key, and an unknown key
    // gives an empty string.
    EXPECT_EQ(container->GetBandName("key") + container->GetBandName("other"), "a");
    EXPECT_TRUE(CplxProductContainer::DeleteCplxProductContainer(&container));
    EXPECT_FALSE(CplxProductContainer::NewCplxProductContainer(true, copy, copy, ""));
}

TEST(CplxData, DopplerOverAnImage) {
    using Doppler = CplxData::Doppler;
    // Coefficients 1, 2 and 3 at position 2: 1 + 2 * 2 + 3 * 4 = 17.
    EXPECT_EQ(Doppler::PixelToDopplerCentroidFrequency(2, 1, 2, 3, 3), 17);
    EXPECT_TRUE(std::isnan(Doppler::PixelToDopplerCentroidFrequency(1e-11, 1, 2, 3, 3)));
    EXPECT_DOUBLE_EQ(Doppler::MaximumDopplerChange(300, 1700), 420);
    const CplxData::Window window{10, 0, 99, 0};
    for (const auto& [a1, constant] : {std::pair(0., true), {1e-3, false}}) {  // 0.098 Hz over the window, 0.03 Hz allowed
        std::unique_ptr<Doppler> doppler(Doppler::NewDoppler(NAN, a1, 0));
        // The return value is true for both slopes, so the verdict has to be read from the object.
        // The unset A0 becomes 0 either way.
        EXPECT_TRUE(Doppler::CheckConstantDopperFrequency(window, *doppler, 2, 300, 5, 1e-3, 0, 300.1));
        EXPECT_EQ(doppler->IsDCFreqConstant(), constant);
        EXPECT_EQ(doppler->GetCoefDCFreqA0(), 0);
        EXPECT_EQ(doppler->IsDCFreqValid(), constant);
    }
}

}

}
