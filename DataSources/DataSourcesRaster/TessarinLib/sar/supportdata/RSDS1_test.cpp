/*
 * Tests RSDS1 on small products built in memory by the fixture, with a few properties changed per
 * test. The expected numbers follow from the fixture's defaults, so a change there has to be
 * carried through here. Loading, refusals, looks and pulse frequencies need no more than the
 * loaded object; the Doppler tests also pass the metadata, which the static readers take as an
 * argument. One test writes rasters to a temporary folder to follow them through calibration and
 * to check that loading leaves no references behind.
 */
#include "sar/foundation/SARProduct.h"
#include "sar/supportdata/Sentinel1Fixture.h"

inline namespace tessarin {

using namespace sentinel1_fixture;
using testing::IsEmpty;

namespace {

TEST(RSDS1, LoadsAProduct) {
    const auto rsd = load();
    ASSERT_TRUE(rsd);
    // Light speed over the radar frequency in Hz: 299792458 / 5405000000.
    EXPECT_NEAR(rsd->GetWaveLength(), 0.0554657646623, 1e-12);
    EXPECT_DOUBLE_EQ(rsd->GetRadarFrequency(), 5.405);
    // Half the two-way path of 0.0053 s: 299792458 * 0.0053 / 2.
    EXPECT_NEAR(rsd->GetSlantRangeToFirstPixel(), 794450.0137, 1e-6);
    // Lines per day: 86400 s / 0.002 s.
    EXPECT_NEAR(rsd->GetLineTimeIntervalMJDInverse(), 43200000, 1e-3);
    EXPECT_THAT((std::vector{rsd->GetFirstNearLatitude(), rsd->GetFirstNearLongitude(), rsd->GetFirstFarLatitude(),
                             rsd->GetFirstFarLongitude(), rsd->GetLastNearLatitude(), rsd->GetLastNearLongitude(),
                             rsd->GetLastFarLatitude(), rsd->GetLastFarLongitude()}),
                testing::Pointwise(testing::DoubleNear(1e-9), {50., 10., 50., 12., 49., 10., 49., 12.}));
    EXPECT_EQ(rsd->GetAverageHeight(), 100);
    EXPECT_EQ(rsd->GetENL(), 4.4);
    EXPECT_FALSE(rsd->IsOrbitOnWest());
    size_t rows = 0, columns = 0;
    EXPECT_TRUE(rsd->GetTiePointGridDimension(rows, columns));
    // Two rows and two columns, 2 * 10 + 2, from the four tie points.
    EXPECT_EQ(rows * 10 + columns, 22u);
    int64_t height = 0, width = 0;
    EXPECT_FALSE(rsd->GetSceneDimension(height, width));
    EXPECT_EQ(rsd->GetSatelliteName(), "SENTINEL-1A");
    // The product has one conversion, with the coefficients 0 and 2, so index 1 falls back to the
    // empty list.
    EXPECT_EQ(rsd->GetCoordConversionSR2GRCoefficients(0), (RSD::Numbers{0, 2}));
    EXPECT_THAT(rsd->GetCoordConversionSR2GRCoefficients(1), IsEmpty());

    ASSERT_TRUE(rsd->RevalidateInputs());
    EXPECT_EQ(rsd->GetENL(), 4.4);
}

TEST(RSDS1, RefusesWhatOperatorsCannotUse) {
    // Each case changes one property, so a refusal can be put down to it. The type stays GRD,
    // which is why complex pixels or a false SrgrConversionApplied fail. lastRow has to follow
    // Rows, as the tie points would otherwise not end at the last line.
    const struct {
        Properties changes;
        int lastRow;
        bool loads;
    } cases[] = {
        {{{"Polarisations", "VV"}}, 999, true},
        {{{"Rows", "198"}}, 197, false},  // too short for a heading
        {{{"Rows", "199"}}, 198, true},
        {{{"MissionId", "S1D"}}, 999, false},
        {{{"PixelValue", "Complex"}}, 999, false},
        {{{"SrgrConversionApplied", "false"}}, 999, false},
        {{{"BistaticDelayCorrectionApplied", "false"}}, 999, false},
        {{{"IncidenceAngleMidSwath", "90.5"}}, 999, false},
        {{{"MissionDataTakeId", "0"}}, 999, false},
        {{{"AzimuthPixelSpacing", "0"}}, 999, false},
        {{{"OrbitStateVectors", "{}"}}, 999, false},
        {{{"AntennaPatternList", "{}"}}, 999, true},  // an invalid pattern is omitted
    };
    for (const auto& c : cases) EXPECT_EQ(load(c.changes, c.lastRow) != nullptr, c.loads) << c.changes.begin()->first << &c - cases;
}

TEST(RSDS1, LooksOfImages) {
    // All three properties have to change together, or validation refuses the product and there is
    // no object to ask.
    EXPECT_EQ(load({{"ProductType", "SLC"}, {"PixelValue", "Complex"}, {"SrgrConversionApplied", "false"}})->GetENL(), 1);
    // IW has no looks of its own, so the averages over all swaths count: 1 by 5.
    EXPECT_EQ(load({{"Swath", "IW"}})->GetENL(), 4.4);
    // EW has rows for 1 by 3 and 2 by 6 looks, not for the fixture's 1 by 5.
    EXPECT_TRUE(std::isnan(load({{"Mode", "EW"}})->GetENL()));
}

TEST(RSDS1, PulseRepetitionFrequencies) {
    EXPECT_EQ(load({{"DownlinkInformationList", R"({"swath": "IW1", "prf": "1700"}, {"swath": "IW2", "prf": "1500"})"}})->GetAveragePRF(),
              1600);
    // One without a swath: no mean of the others.
    EXPECT_TRUE(std::isnan(
        load({{"DownlinkInformationList", R"({"swath": "IW1", "prf": "1700"}, {"prf": "1500"})"}})->GetAveragePRF()));
}

TEST(RSDS1, AntennaPatterns) {
    const auto rsd = load({{"AntennaPatternList", R"({"swath": "IW1", "azimuthTime": "2020-06-01T10:00:00", "roll": "1",
        "terrainHeight": "10", "elevationAngle": "20 21", "incidenceAngle": "30 31", "slantRangeTime": "0.005 0.006",
        "elevationPattern": "1 2 3 4"}, {"swath": "IW4"})"}});
    ASSERT_TRUE(rsd);
    ASSERT_EQ(rsd->GetSizeAntennaPatternList(), 1u);
    EXPECT_EQ(rsd->GetAntennaPattern(0)->GetSwath(), "IW1");
}

TEST(RSDS1, BandsOfMeasurementsNotYetCalibrated) {
    const TemporaryFolder folder;
    std::vector<ComPtr<IRaster>> rasters;
    for (const wchar_t* name : {L"vh", L"VV"}) {  // one gain for all pixels
        // The first file is written while rasters is still empty and gets 2 throughout, the second
        // gets 6.
        const auto dataset = makeFile(folder / name, {.columns = 4096, .rows = 1024, .type = rstPixelF32,
                                                      .value = [&](int32_t, int32_t, int32_t) { return rasters.empty() ? 2 : 6; }});
        ComPtr<IRadarSupportData> data;
        check(need<IRasterKeyProperties>(dataset)->SetBandProperty(L"BandName"_bstr, 0, Variant(name)));
        check(need<IRadarDataset>(dataset)->CreateSupportData(&data));
        // Only gains for Beta0 are supplied, which is why the request for Sigma0 below must fail
        // and the one for Beta0 succeeds.
        check(static_cast<RadarSupportData*>(data.get())->Load(String(fill(R"({"SAR_Product_MissionId": "RCM-1",
            "SAR_Calibration_Beta_CalibrationVectors:%": {"stepSize": 10000, "numberOfValues": 1, "gains": "2"}})",
            {SARUtilString::ToString(BString(name))}).c_str())));
        rasters.push_back(fullRaster(dataset.get()));
    }
    const Metadata metadata(product({{"Rows", "1024"}, {"Cols", "4096"}}));
    const auto loadAs = [&](const char* calibration) {
        RSD::AppParameters settings;
        settings.inputRasters.assign(rasters.begin(), rasters.end());
        settings.textParameters = {{"RequiredMeasurementData", "true"}, {"MeasurementDataCalibrationRequired", "true"},
                                   {"RequestedCalibrationType", calibration}};
        return load(metadata, std::move(settings));
    };
    const auto references = [&] {
        std::vector<uint32_t> counts;
        // Release returns the count that remains, so the pair reads the count and leaves it as it
        // was.
        for (const auto& raster : rasters) raster->AddRef(), counts.push_back(uint32_t(raster->Release()));
        return counts;
    };
    const auto before = references();
    EXPECT_FALSE(loadAs("Sigma0"));
    EXPECT_EQ(references(), before);
    auto rsd = loadAs("Beta0");
    ASSERT_TRUE(rsd);
    // The order is that of Polarisations, VV VH, not that of the rasters, and the lower case vh
    // still finds its band.
    EXPECT_THAT(rsd->GetSourceBandNames(), testing::ElementsAre("Band_IW1_VV_Amplitude", "Band_IW1_VH_Amplitude"));
    for (const auto& file : rsd->GetMeasurementFileNames()) EXPECT_TRUE(rsd->GetAllSourceBands().contains(file)) << file;
    ASSERT_EQ(rsd->GetSourceBands().size(), 2u);
    // 2 * 2 / 2 = 2 for VH and 6 * 6 / 2 = 18 for VV.
    for (const auto& [name, value] : {std::pair("Band_IW1_VH", 2), {"Band_IW1_VV", 18}}) {  // the square of the pixel, by the gain
        Band* band = rsd->GetSourceBands().at(name);
        EXPECT_EQ(band->GetUnit(), "intensity");
        const auto raster = ComPtr<IRaster>::adopt(band->GetBandRaster(SARSysCnst::CalibrationBeta0));
        ASSERT_TRUE(raster);
        EXPECT_EQ(readPixels(raster.get(), 7, 5, 1, 1)[0], value) << name;
        EXPECT_NO_THROW(SARProduct(band, {}, SARSysCnst::DataTypeFloat32, "", "Gamma0_VV", "intensity"));  // its name has no calibration
    }
    rsd.reset();
    EXPECT_EQ(references(), before);
}

TEST(RSDS1, DopplerCentroids) {
    const std::string estimate = R"({"azimuthTime": "2020-06-01T10:00:00", "t0": "0.005", "dataDcRmsError": "1",
        "fineDceAzimuthStartTime": "2020-06-01T10:00:00", "fineDceAzimuthStopTime": "2020-06-01T10:00:01", "dataDcPolynomial": "1 2 3",
        "geometryDcPolynomial": "4 5 6", "fineDceList": [{"slantRangeTime": "0.0053", "frequency": "7"}]})";
    // The first coefficient tells the polynomials apart: 1 from the data, 4 from the geometry. The
    // lower case name checks that the method is compared without regard to case.
    for (const auto& [method, first] : {std::pair("data analysis", 1), {"Orbit and Attitude", 4}}) {
        const Metadata metadata(product({{"DopplerCentroid", estimate}, {"DcMethod", method}}));
        const auto rsd = load(metadata);
        ASSERT_TRUE(rsd);
        // No estimates are cached before the first list is made.
        EXPECT_FALSE(rsd->GetDopplerCentroidCoefficients("IW1", 0));
        EXPECT_THAT(RSDS1::GetDCEstimatePolynomialList("IW2", metadata, *rsd), IsEmpty());
        // The first round reads the tree, the second the cache; both must agree.
        for (int round = 0; round < 2; ++round) {
            const auto polynomials = RSDS1::GetDCEstimatePolynomialList("IW1", metadata, *rsd);
            ASSERT_EQ(polynomials.size(), 1u);
            size_t count = 0;
            EXPECT_EQ(polynomials[0]->GetDCPolynomialCoefficients(count)[0], first);
            EXPECT_EQ(polynomials[0]->GetTime0(), 0.005);
        }
        const auto coefficients = rsd->GetDopplerCentroidCoefficients("IW1", 0);
        size_t count = 0;
        ASSERT_TRUE(coefficients);
        EXPECT_EQ(coefficients->GetCoefficients(count)[0], 4);
        EXPECT_EQ(coefficients->GetZeroDopplerTimeMJD(), rsd->GetStartTimeMJD());
        EXPECT_FALSE(rsd->GetDopplerCentroidEstimate("IW1", 1));
        RSD::List<RSD::DopplerCentroidCoefficients> list;
        EXPECT_TRUE(rsd->GetDopplerCentroidCoefficientsList("IW1", list));
        EXPECT_FALSE(rsd->GetDopplerCentroidCoefficientsList("IW1", list));
        EXPECT_EQ(list.size(), 1u);
    }
    // The second record has only t0, so it spoils the whole list, and the valid first one must not
    // be cached either.
    const Metadata broken(product({{"DopplerCentroid", estimate + R"(, {"t0": "0.005"})"}}));
    const auto rsd = load(broken);
    EXPECT_THAT(RSDS1::GetDCEstimatePolynomialList("IW1", broken, *rsd), IsEmpty());
    EXPECT_FALSE(rsd->GetDopplerCentroidEstimate("IW1", 0));
}

TEST(RSDS1, AzimuthFmRates) {
    const std::string rate = R"({"azimuthTime": "2020-06-01T10:00:00", "t0": "0.005", "azimuthFmRatePolynomial": "-2000 1 2"})";
    const auto rates = RSDS1::GetAzimuthFmRateList(Metadata(product({{"AzimuthFmRates", rate}})));
    ASSERT_EQ(rates.size(), 1u);
    // One sum checks all four fields: -2000 + 1 + 2 + 0.005.
    EXPECT_EQ(rates[0].c0 + rates[0].c1 + rates[0].c2 + rates[0].t0, -1996.995);
    EXPECT_THAT(RSDS1::GetAzimuthFmRateList(Metadata(product({{"AzimuthFmRates", rate + R"(, {"azimuthFmRatePolynomial": "1 2"})"}}))),
                IsEmpty());
}

}

}
