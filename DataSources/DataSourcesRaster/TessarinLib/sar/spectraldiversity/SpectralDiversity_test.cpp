/*
 * Checks the measurement of shifts between two burst images from end to end, and the operator's
 * helper functions with numbers worked out by hand. Synthetic images with a known shift are made
 * from random ground, wrapped with matching metadata in a parameter set, and given to an operator
 * that a small owner deletes again. A measurement needs a fixed order: create the operator, call
 * Execute, compute the tiles at its origins, and only then read the shifts. The image size, burst
 * times and line time describe the same scene in pixels and in metadata, so they have to change
 * together.
 */
#include <complex>
#include <random>
#include "sar/foundation/Band.h"
#include "sar/spectraldiversity/SpectralDiversityOperator.h"
#include "sar/supportdata/Sentinel1Fixture.h"

inline namespace tessarin {

using namespace sentinel1_fixture;

namespace {

using Operator = SpectralDiversityOperator;
using Complex = std::complex<float>;

// Bursts start 452 lines apart but are 512 long, so neighbours share 60 lines of ground. The image
// stores them one below the other without merging, which makes 1536 lines.
constexpr int bursts = 3, linesPerBurst = 512, samples = 2000, burstDistance = 452, lines = bursts * linesPerBurst;
constexpr int reach = 8;  // lines and samples that a point on the ground spreads over
constexpr double lineTime = 0.002;

// Every line of a burst is given samples 0 to 1999 as its limits, which is the full width. The
// caller owns the result.
Metadata* metadata(const std::string& swath) {
    std::string list, rates;
    // The times are 0.904 s apart, which is burstDistance times lineTime: 452 * 0.002.
    for (const char* time : {"10:00:00.000", "10:00:00.904", "10:00:01.808"}) {
        list += (list.empty() ? "" : ", ") + burst(fill("2020-06-01T%", {time}), repeat("0", linesPerBurst), repeat("1999", linesPerBurst));
        rates += (rates.empty() ? "" : ", ") + fmRate(0.005);
    }
    std::string json = complexProduct({{"Rows", std::to_string(lines)}, {"Burst_Rows", std::to_string(linesPerBurst)}, {"Bursts", list},
                                       {"AzimuthFmRates", rates}, {"DopplerCentroid", centroid(firstLineTime, "0 0 0") + ", " +
                                           centroid("2020-06-01T10:00:01", "0 0 0")}}, lines - 1);
    // Stepping over the three characters just written is what ends the loop when swath is "IW1"
    // itself; otherwise the same place would be found again and again.
    for (size_t at = 0; (at = json.find("IW1", at)) != std::string::npos; at += 3) json.replace(at, 3, swath);
    return new Metadata(json);
}

// A sinc under a squared cosine that falls to zero at reach, so cutting it off there leaves no
// jump. At a distance of 4 the taper is 0.5. The sinc's centre is set to 1 to avoid dividing zero
// by zero.
double spread(double distance, double bandwidth) {  // of a point, in an image that uses this part of its bandwidth
    if (std::abs(distance) >= reach) return 0;
    const double x = M_PI * bandwidth * distance, taper = std::cos(M_PI * 0.5 * distance / reach);
    return (std::abs(x) < 1e-9 ? 1 : std::sin(x) / x) * taper * taper;
}

// Speckled ground, seen in three bursts by an antenna that is steered forward while it takes each.
ComPtr<IRaster> makeImage(uint32_t ground, double lineShift, double sampleShift) {
    // The ground is larger than the image by reach on each side, so the taps below stay inside it:
    // the last line starts at 1415 and reads up to 1430 of 1432 lines.
    constexpr int groundLines = (bursts - 1) * burstDistance + linesPerBurst + 2 * reach, groundSamples = samples + 2 * reach;
    // The number of the ground is the seed. Equal numbers give the same speckle and hence images
    // that correlate; different numbers give unrelated ones.
    std::mt19937 random(ground);
    std::normal_distribution<float> normal;
    std::vector<Complex> points(groundSamples), rows(size_t(groundLines) * samples);
    for (int y = 0; y < groundLines; ++y) {
        for (Complex& point : points) point = {normal(random), normal(random)};
        for (int tap = 0; tap < 2 * reach; ++tap) {
            // The weight is greatest at tap 8 - sampleShift, so a positive shift moves the ground
            // towards higher samples. This pass works across samples, and the lines are filtered
            // further down.
            const auto weight = float(spread(reach - tap - sampleShift, 0.8));
            for (int x = 0; x < samples; ++x) rows[size_t(y) * samples + x] += weight * points[x + tap];
        }
    }
    // Combines both rates as their product over their difference, about 1556 Hz per second. Ground
    // shared by two bursts is seen 452 lines apart within them, so its frequencies differ by about
    // 1406 Hz.
    const double steering = 2 * (1.59 * M_PI / 180) * 7000 / 0.0554657646623, rate = -2000 * steering / (-2000 - steering);

    const auto dataset = makeDataset({.columns = samples, .rows = lines, .type = rstPixelC16});
    const auto block = makeBlock(1, samples, lines, rstPixelC16);
    const PixelPlane plane = planeOf(block.get(), 0);
    std::fill_n(plane.mask, plane.maskBytes(), uint8_t(0xFF));
    for (int line = 0; line < lines; ++line) {
        const int inBurst = line % linesPerBurst, first = line / linesPerBurst * burstDistance + inBurst;
        std::vector<Complex> out(samples);
        for (int tap = 0; tap < 2 * reach; ++tap) {
            const double distance = reach - tap - lineShift;
            // The frequency belongs to the point on the ground, not to the output line, so it is
            // taken from the point's own place in the burst. It is 0 in the middle and about 797
            // Hz at the ends. It turns a shift into a phase that differs between bursts.
            const double frequency = rate * (inBurst + tap - reach - linesPerBurst * 0.5) * lineTime;  // when the point was in the centre
            const Complex weight(std::polar(spread(distance, 0.65), 2 * M_PI * frequency * distance * lineTime));
            const Complex* row = &rows[size_t(first + tap) * samples];
            for (int x = 0; x < samples; ++x) out[size_t(x)] += weight * row[x];
        }
        int16_t* parts = plane.as<int16_t>() + size_t(line) * samples * 2;
        // Real and imaginary parts alternate. The factor keeps typical values in the hundreds,
        // where rounding to integers matters little.
        for (const Complex& pixel : out)
            for (float part : {pixel.real(), pixel.imag()}) *parts++ = int16_t(std::lround(part * 500));
    }
    const auto band = bandOf(dataset);
    check(need<IRawPixels>(band)->Write(makePnt(0, 0).get(), block.get()));
    placeOnMap(dataset.get(), samples * 2.5, lines * 14.0);
    return fullRaster(dataset.get());
}

std::string extentOf(const ComPtr<IRaster>& raster) {
    ComPtr<IEnvelope> extent;
    check(need<IRasterProps>(raster)->get_Extent(&extent));
    return extentText(extent.get());
}

// One swath's input to the operator. The parameter maps hold plain pointers to the metadata, which
// known owns, so the object has to outlive an operator made from it.
struct Images : Operator::Parameters {
    explicit Images(const std::string& swath, ComPtr<IRaster> reference = makeRaster(), ComPtr<IRaster> secondary = makeRaster()) {
        for (const char* role : {"reference", "secondary"})
            supportDataByRole["VV"][role] = known.emplace_back(metadata(swath)).get();
        appParameters.productLevel = "Level-1";
        appParameters.numericParameters["PixelDataType"] = rstPixelC16;
        appParameters.inputRastersByName = {{"VV_reference", {"first", reference}}, {"VV_secondary", {"second", secondary}}};
        for (const char* key : {Operator::c_pRegistrationWindowHeightKey, Operator::c_pRegistrationWindowWidthKey})
            appParameters.textParameters[key] = "256";
    }
    // Members are destroyed before the base class, so without this the base would be left with
    // pointers to metadata that is already gone.
    ~Images() override { supportDataByRole.clear(); }  // they are this fixture's own

    std::vector<std::unique_ptr<Metadata>> known;
};

struct Made {
    explicit Made(const Operator::ParameterSets& sets) : made(Operator::NewSpectralDiversityOperator(sets)) {}
    ~Made() { Operator::DeleteSpectralDiversityOperator(&made); }
    // Computes every tile, since the shifts are read only after that, and stops computing at the
    // first failure. The content of the small output tile is not looked at. An empty list of tiles
    // has to be refused.
    bool measure() const {
        struct Target : Band {
            Target() { bandType = Detected; }
        } band;
        ImageTile tile(&band, makeBlock(1, 2, 2, rstPixelF32).get(), {.fullTileWidth = 2, .fullTileHeight = 2});
        EXPECT_FALSE(made->ComputeTileStack({0, 0, 512, linesPerBurst}, {}));
        bool measured = true;
        for (const auto& [x, y] : made->GetTileOrigins())
            measured = measured && made->ComputeTileStack({x, y, 512, linesPerBurst}, {&tile});
        return measured;
    }

    Operator* made;
};

TEST(SpectralDiversity, MeasuresTheShiftOfAnImage) {
    const auto reference = makeImage(1, 0, 0), secondary = makeImage(1, 1.03, 0.4);
    for (const char* estimator : {"Periodogram", "Average"}) {
        Images images("IW1", reference, secondary);
        images.appParameters.textParameters[Operator::c_pESDEstimatorKey] = estimator;
        const Made one({{"IW1", &images}});
        ASSERT_TRUE(one.made && one.made->Execute());
        EXPECT_EQ(one.made->GetTileOrigins().size(), 12u);  // 4 next to each other in every burst
        ASSERT_TRUE(one.measure());
        // One line of shift turns the phase between two bursts by about 2.8 cycles, so 0.001 line
        // is roughly one degree. The range shift has no such help and gets a wider tolerance.
        EXPECT_NEAR(one.made->GetOverallAzimuthShift(), 1.03, 0.001) << estimator;
        EXPECT_NEAR(one.made->GetOverallRangeShift(), 0.4, 0.05) << estimator;
        EXPECT_NEAR(one.made->GetOffsets().at("VV_IW1").azimuth, 1.03, 0.001);
        EXPECT_FALSE(one.made->Execute());
    }
    for (const auto& image : {reference, secondary}) EXPECT_EQ(extentOf(image), "0 0 5000 21504");  // georeferenced as before
    // Unrelated ground passes Execute, which does not judge the content; the failure has to show
    // while tiles are computed.
    Images others("IW1", reference, makeImage(2, 0, 0));
    const Made one({{"IW1", &others}});
    ASSERT_TRUE(one.made && one.made->Execute());
    EXPECT_FALSE(one.measure());
}

// The shifts have to come back exactly as supplied, while computing the tiles still succeeds.
TEST(SpectralDiversity, SuppliedShiftsAreNotMeasured) {
    Images images("IW1");
    images.appParameters.flagParameters = {{Operator::c_pUserSuppliedAZShiftKey, true}, {Operator::c_pUserSuppliedRNGShiftKey, true}};
    images.appParameters.realParameters = {{Operator::c_pOverallAZShiftPixelsKey, 2.5}, {Operator::c_pOverallRNGShiftPixelsKey, -1}};
    const Made one({{"IW1", &images}});
    ASSERT_TRUE(one.made && one.made->Execute() && one.measure());
    EXPECT_EQ(one.made->GetOverallAzimuthShift(), 2.5);
    EXPECT_EQ(one.made->GetOverallRangeShift(), -1);
}

TEST(SpectralDiversity, LinksImagesThatAreNear) {
    using Links = std::vector<std::pair<int64_t, int64_t>>;
    // Two swaths with a reference and a secondary each give images 0 to 3. A limit of 2 drops only
    // the pair 0 and 3; a limit of 1 counts as none.
    for (const auto& [baseline, links] : {std::pair(2, Links{{0, 1}, {0, 2}, {1, 2}, {1, 3}, {2, 3}}),
                                          {1, Links{{0, 1}, {0, 2}, {0, 3}, {1, 2}, {1, 3}, {2, 3}}}}) {
        Images first("IW1"), second("IW2");
        // Set for IW1 alone, yet expected to hold for the links of all four images.
        first.appParameters.numericParameters[Operator::c_pMaxTemporalBaselineKey] = baseline;
        const Made one({{"IW1", &first}, {"IW2", &second}});
        ASSERT_TRUE(one.made && one.made->Execute());
        EXPECT_EQ(one.made->GetLinks(), links);
        EXPECT_EQ(one.made->GetNumberOfBursts("reference", "VV", "IW2"), 3u);
        EXPECT_EQ(one.made->GetNumberOfBursts("reference", "VH", "IW2"), 0u);
    }
}

TEST(SpectralDiversity, RefusesImagesThatDoNotFit) {
    EXPECT_FALSE(Made({}).made);
    EXPECT_FALSE(Made({{"IW1", nullptr}}).made);
    const RSD::Parameters plain;
    EXPECT_FALSE(Made({{"IW1", &plain}}).made);
    Images images("IW1");
    EXPECT_FALSE(Made({{"IW2", &images}}).made);
    // Shows that the same images are accepted under their own swath, so the refusals around it
    // come from the one thing changed each time.
    EXPECT_TRUE(Made({{"IW1", &images}}).made);
    images.appParameters.textParameters[Operator::c_pRegistrationWindowHeightKey] = "1024";
    EXPECT_FALSE(Made({{"IW1", &images}}).made);  // higher than a burst
    images.supportDataByRole["VV"].erase("secondary");
    // Takes back the window height of 1024, so that the missing secondary image is the reason for
    // the refusal.
    images.appParameters.textParameters.clear();
    EXPECT_FALSE(Made({{"IW1", &images}}).made);
}

TEST(SpectralDiversity, ReadsItsSettings) {
    RSD::AppParameters from;
    from.textParameters = {{Operator::c_pWeightFunctionKey, "LINEAR"}, {Operator::c_pPolarizationsKey, "vv,hh,XX,VV"},
                           {Operator::c_pRegistrationWindowHeightKey, "500"}, {Operator::c_pRegistrationWindowWidthKey, "1024"},
                           {Operator::c_pWindowOversamplingFactorKey, "512"}, {Operator::c_pIntegrationNetworkMethodKey, "l2"}};
    from.realParameters[Operator::c_pCoherenceThresholdKey] = 1.5;
    from.numericParameters = {{Operator::c_pMaxTemporalBaselineKey, 0}, {Operator::c_pNumWinPerOverlapForESDKey, 21}};
    from.flagParameters[Operator::c_pUserSuppliedRNGShiftKey] = true;
    SpectralDiversitySettings settings;
    settings.Read(from);
    EXPECT_EQ(settings.weightFunction, CplxRSD::WeightLinear);
    EXPECT_EQ(settings.polarizations, (std::vector<std::string>{"HH", "VV"}));
    EXPECT_EQ(settings.windowHeight, 512u);
    EXPECT_EQ(settings.windowWidth, 1024u);
    EXPECT_EQ(settings.oversampling, 128u);
    EXPECT_EQ(settings.networkMethod, SpectralDiversitySettings::MethodL2);
    EXPECT_EQ(settings.coherenceThreshold, 0.3);
    EXPECT_EQ(settings.maxTemporalBaseline, -1);
    EXPECT_EQ(settings.windowsPerOverlap, 10u);
    EXPECT_FALSE(settings.rangeShiftSupplied);
}

TEST(SpectralDiversity, WeightsOfCoherence) {
    const auto weight = [](int kind, double coherence, bool& ok) {
        return Operator::WeightFunction::GetWeight(CplxRSD::WeightFunction(kind), coherence, 0.2, &ok);
    };
    bool ok = false;
    // The first four cases give the root, the value itself, 1 and the square of 0.25, all exact in
    // binary. The last one equals the threshold and gets 0, which is still a valid result.
    for (const auto& [kind, coherence, expected] :
         {std::tuple(0, 0.25, 0.5), {1, 0.25, 0.25}, {2, 0.25, 1.}, {3, 0.25, 0.0625}, {2, 0.2, 0.}}) {
        EXPECT_EQ(weight(kind, coherence, ok), expected);
        EXPECT_TRUE(ok);
    }
    EXPECT_TRUE(std::isnan(weight(0, 1.2, ok)));
    EXPECT_FALSE(ok);
    EXPECT_EQ(weight(7, 0.5, ok), 0);
    EXPECT_FALSE(ok);
}

TEST(SpectralDiversity, PhasesThatDelay) {
    std::vector<double> factors(8, 5);
    EXPECT_FALSE(Operator::ComputeShiftPhaseArray(1, factors.data(), 4, 7));
    EXPECT_EQ(factors[0], 5);
    EXPECT_TRUE(Operator::ComputeShiftPhaseArray(1, factors.data(), 4, 8));
    // Four complex factors need eight numbers, which is why 7 was refused above. A delay of 1 in 4
    // turns each frequency by another -90 degrees: 1, -i, -1, i.
    EXPECT_THAT(factors, testing::Pointwise(testing::DoubleNear(1e-15), {1., 0., 0., -1., -1., 0., 0., 1.}));
    double spectrum[] = {1, 2, 3, 4, 5};
    const double turn[] = {0, 1, 0, 1, 0};
    // Multiplying by i turns 1 + 2i into -2 + i and 3 + 4i into -4 + 3i. The fifth number has no
    // partner and stays 5.
    EXPECT_TRUE(Operator::MultiplySpectrumByShiftFactor(spectrum, turn, 5));
    EXPECT_THAT(spectrum, testing::ElementsAre(-2, 1, -4, 3, 5));
}

TEST(SpectralDiversity, CountsTiles) {
    // Segments are rounded down, not towards zero: -1 lies in segment -1, where plain integer
    // division would give 0.
    for (const auto& [position, expected] : {std::pair(-1, -1), {511, 0}, {512, 1}, {-512, -1}, {-513, -2}}) {
        int64_t segment = 0;
        EXPECT_TRUE(Operator::GetNumTileSegments(position, 0, 512, segment));
        EXPECT_EQ(segment, expected);
    }
    uint64_t rows = 0, columns = 0;
    // Both counts are rounded up: 12000 / 1502 gives 8 rows and 25000 / 512 gives 49 columns,
    // packed into 849 below.
    EXPECT_TRUE(Operator::ComputeNumOfTiles(12000, 25000, 1502, 512, rows, columns));
    EXPECT_EQ(rows * 100 + columns, 849u);
    EXPECT_FALSE(Operator::ComputeNumOfTiles(12000, 25000, 1, 512, rows, columns));
}

}

}
