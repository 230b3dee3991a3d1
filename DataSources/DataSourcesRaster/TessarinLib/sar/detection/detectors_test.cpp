/*
 * Runs the oil spill, ship and shoreline detectors and several mask functions on synthetic radar
 * scenes whose right answer is known by construction. Speckle with a fixed seed serves as the
 * background; the tests then multiply or overwrite chosen pixels to plant slicks, ships, land,
 * islets and lakes. A detector takes the channels with their polarization names in the same order
 * and writes its result into arrays of the caller. Expectations count pixels by mask value, with a
 * tolerance where speckle blurs the result. The last tests use arrays of a few pixels whose result
 * can be worked out by hand.
 */
#include <gmock/gmock.h>
#include <ctime>
#include <fstream>
#include <numeric>
#include <random>
#include "Modules/testing/testing.h"
#include "sar/detection/detection.h"

inline namespace tessarin {

using namespace ShipDetectionUtil;

namespace {

using testing::ElementsAre;

// Gamma distributed intensity of shape `looks` and scale mean / looks has the given mean and a
// standard deviation of mean / sqrt(looks): 48 % of the mean for 4.4 looks, 18 % for 30. The seed
// makes a scene repeatable; channels of one scene need different seeds, or their speckle would be
// identical.
TwoDimDoubleArray speckle(int32_t ni, int32_t nj, double looks, double mean, uint32_t seed) {
    std::mt19937 random(seed);
    std::gamma_distribution<> intensity(looks, mean / looks);
    TwoDimDoubleArray scene(ni, nj, 0);
    for (double& value : scene.data) value = intensity(random);
    return scene;
}

ShipDetector metres10() {  // ships of 30 to 1000 m and a border of 20 m in pixels of 10 m
    ShipDetector detector;
    detector.borderWidth = 2;
    detector.numLooks = 4.4;
    return detector;
}

TEST(DarkSpots, AreFoundOnEvenSeaOnly) {
    struct Case { double looks, darker; int32_t side; double wrong; };  // of the slick's pixels
    for (const Case& slick : {Case{30, 10, 424, 0.001}, {4.4, 4, 671, 0.02}}) {  // 2 and 5 % of the area
        TwoDimDoubleArray sea = speckle(3000, 3000, slick.looks, 0.01, 1);
        const TwoDimCharArray mask(3000, 3000, 1);
        TwoDimCharArray flags(3000, 3000, 0);
        // The braces copy `sea` into a temporary vector, so the scene is still there to be
        // darkened below.
        EXPECT_FALSE(OilSpillDetector().flagDarkSpots(flags, mask, 1, {sea}, {"VV"})) << slick.looks;
        EXPECT_EQ(flags.count(1), 0) << slick.looks;
        for (int32_t j = 1000; j < 1000 + slick.side; ++j)
            for (int32_t i = 700; i < 700 + slick.side; ++i) sea(i, j) /= slick.darker;
        const std::vector<TwoDimDoubleArray> channels{std::move(sea)};
        const double size = slick.side * slick.side;
        EXPECT_TRUE(OilSpillDetector().flagDarkSpots(flags, mask, 1, channels, {"VV"})) << slick.looks;
        // The first count covers the whole scene, the second the slick's square alone. Only
        // together do they limit both missed and false pixels: for the side of 424, each may
        // differ from 179776 by about 180.
        EXPECT_NEAR(flags.count(1), size, size * slick.wrong) << slick.looks;
        EXPECT_NEAR(flags.getTile(700, 1000, slick.side, slick.side).count(1), size, size * slick.wrong) << slick.looks;
        // `flags` still holds the slick from the call before, so a count of 0 afterwards shows
        // that a refused polarization also clears old flags.
        EXPECT_FALSE(OilSpillDetector().flagDarkSpots(flags, mask, 1, channels, {"VH"}));
        EXPECT_EQ(flags.count(1), 0);
    }
}

// The values of pixels at the edge of a slick are then between those of the slick and the sea.
TEST(DarkSpots, AreFoundWhereSpeckleWasAveraged) {
    constexpr int32_t size = 500, side = 80, reach = 3;
    OilSpillDetector detector;
    // One tile covers the whole scene, so sea and slick are judged together.
    detector.tileWidth = detector.tileHeight = size;
    const TwoDimCharArray mask(size, size, 1);
    for (const double looks : {4.4, 30.0})
        for (const bool hasSlick : {false, true}) {
            TwoDimDoubleArray sea = speckle(size, size, looks, 0.01, 2), filtered(size, size, 0);
            for (int32_t j = 100; hasSlick && j < 100 + side; ++j)
                for (int32_t i = 200; i < 200 + side; ++i) sea(i, j) /= 10;
            for (int32_t j = 0; j < size; ++j)
                for (int32_t i = 0; i < size; ++i) {
                    // A window has 7 x 7 pixels. For the first column of the slick, 4 of its 7
                    // columns are slick and 3 are sea, which gives a mean of (4 * 0.001 + 3 *
                    // 0.01) / 7 = 0.0049, about half that of the sea. Dividing by the window's own
                    // size keeps the mean right wherever getTile returns fewer than 49 values.
                    const TwoDimDoubleArray window = sea.getTile(i - reach, j - reach, 2 * reach + 1, 2 * reach + 1);
                    filtered(i, j) = std::accumulate(window.data.begin(), window.data.end(), 0.0) / double(window.size());
                }
            TwoDimCharArray flags(size, size, 0);
            EXPECT_EQ(detector.flagDarkSpots(flags, mask, 1, {filtered}, {"VV"}), hasSlick) << looks;
            if (!hasSlick) continue;
            // Blurred edge pixels may go either way, hence the wide limits: of 6400 slick pixels
            // at least 5760 must be found, and the whole scene may have at most 6720 flagged.
            EXPECT_GE(flags.getTile(200, 100, side, side).count(1), 0.9 * side * side) << looks;
            EXPECT_LE(flags.count(1), 1.05 * side * side) << looks;
        }
}

// Plants ten ships of 20 pixels, 200 m, in a grid of four per row, with widths of 1, 2 and 3
// pixels in turn. Ship 9, for example, begins at i = 100 + 1 * 200 = 300, j = 120 + 2 * 250 = 620
// and is one pixel wide. Diagonal ships of that width have pixels that touch only at their
// corners, and yet each must end up as one box.
TEST(Ships, OfEveryDirectionAndWidth) {
    enum Direction { alongRows, alongColumns, diagonal };
    for (const Direction direction : {alongRows, alongColumns, diagonal}) {
        std::vector<TwoDimDoubleArray> channels{speckle(900, 900, 4.4, 0.02, 5), speckle(900, 900, 4.4, 0.004, 6)};
        for (int32_t ship = 0; ship < 10; ++ship)
            for (int32_t along = 0; along < 20; ++along)
                for (int32_t across = 0; across < 1 + ship % 3; ++across) {
                    const int32_t i0 = 100 + ship % 4 * 200, j0 = 120 + ship / 4 * 250;
                    const int32_t i = i0 + (direction == alongColumns ? across : along);
                    const int32_t j = j0 + (direction == alongRows ? across : direction == alongColumns ? along : along + across);
                    for (TwoDimDoubleArray& channel : channels) channel(i, j) *= 400;
                }
        TwoDimCharArray mask(900, 900, 1);
        Boxes boxes;
        metres10().doWork(channels, mask, 1, 0, {"Sigma0_VV", "Sigma0_VH"}, boxes);
        // Entries of `boxes` can be empty, so the ships are the boxes that are not.
        EXPECT_EQ(std::count_if(boxes.begin(), boxes.end(), [](const auto& box) { return !box.empty(); }), 10) << direction;
    }
}

TEST(Ships, ComeWithMaskAndFrames) {
    TwoDimDoubleArray scene(120, 120, 0);
    for (int32_t j = 0; j < 120; ++j)
        for (int32_t i = 0; i < 120; ++i) {
            const bool ship = i >= 60 && i <= 66 && j >= 50 && j <= 58;
            // The background is -log(u), an exponential distribution, with u taken from a fixed
            // pattern instead of a random generator. Adding 0.5 keeps u above 0 and the logarithm
            // finite; the cap of 2.5 leaves no background pixel near the ship's 200 to 204.
            scene(i, j) = ship ? 200 + (i + j) % 5 : std::min(2.5, -std::log(((37 * i + 61 * j + 13 * i * j) % 101 + 0.5) / 101));
        }
    for (const bool landAtEdge : {true, false}) {  // open sea takes a clutter window larger than this scene
        TwoDimCharArray mask(120, 120, 1), frames(120, 120, 7);
        if (landAtEdge) mask.fillValuesInBox(0, 1, 0, 120, 0, false);
        Boxes boxes;
        metres10().doWork({scene, scene}, mask, frames, 1, 0, {"Sigma0_VV", "Sigma0_VH"}, boxes);
        // The ship has 7 x 9 = 63 pixels. The 192 frame pixels equal a ring of borderWidth = 2
        // around 21 x 23 pixels: 25 * 27 - 21 * 23 = 675 - 483. The rest of `frames` must change
        // from 7 to 0.
        EXPECT_EQ(mask.count(1), 63);
        EXPECT_EQ(frames.count(-50), 192);
        EXPECT_EQ(frames.count(0), 120 * 120 - 192);
        // Element 0 is no ship; ships begin at index 1. The box limits are inclusive and here lie
        // one pixel outside the ship, which spans 60 to 66 and 50 to 58.
        ASSERT_EQ(boxes.size(), 2u);
        EXPECT_THAT(std::vector({boxes[1].iMin, boxes[1].iMax, boxes[1].jMin, boxes[1].jMax}), ElementsAre(59, 67, 49, 59));
    }
    TwoDimCharArray land(120, 120, 0);
    Boxes boxes;
    metres10().doWork({scene, scene}, land, 1, 0, {"Sigma0_VV", "Sigma0_VH"}, boxes);
    // Without a valid pixel there is still element 0, and the mask keeps its values.
    EXPECT_EQ(boxes.size(), 1u);
    EXPECT_EQ(land.count(0), 120 * 120);
}

TEST(Ships, AreWholeAndSeenInAllChannels) {
    struct Patch { int32_t iFirst, iEnd; };
    struct Case {
        const char* name;
        std::vector<Patch> same, cross;  // cross empty: a single channel
        std::vector<Patch> ships;
    };
    // The patches are ranges of columns with an exclusive end. Both single channel cases with two
    // patches have the same gap of 5 pixels and the same second patch of 4; only the length of the
    // first, 25 or 15 pixels, decides whether they become one ship. The last patch has 120 pixels,
    // 1200 m, which exceeds the limit of 1000 m.
    for (const Case& c : {Case{"torn in one channel", {{100, 120}}, {{100, 108}, {112, 120}}, {{100, 120}}},
                          {"two apart", {{100, 108}, {140, 150}}, {{100, 108}, {140, 150}}, {{100, 108}, {140, 150}}},
                          {"seen in one channel only", {{100, 108}, {140, 150}}, {{140, 150}}, {{140, 150}}},
                          {"streak of a large ship", {{100, 125}, {130, 134}}, {}, {{100, 134}}},
                          {"too close to a small ship to tell", {{100, 115}, {120, 124}}, {}, {{100, 115}, {120, 124}}},
                          {"longer than any ship", {{100, 220}}, {}, {}}}) {
        std::vector<TwoDimDoubleArray> channels{speckle(300, 200, 4.4, 0.02, 8)};
        if (!c.cross.empty()) channels.push_back(speckle(300, 200, 4.4, 0.004, 9));
        for (size_t k = 0; k < channels.size(); ++k)
            for (const Patch& patch : k ? c.cross : c.same) channels[k].fillValuesInBox(patch.iFirst, patch.iEnd, 90, 95, 40, false);
        TwoDimCharArray mask(300, 200, 1);
        Boxes boxes;
        metres10().doWork(channels, mask, 1, 0,
                          {channels.size() == 2 ? std::vector<std::string>{"VV", "VH"} : std::vector<std::string>{"VV"}}, boxes);
        std::vector<std::pair<int32_t, int32_t>> found, expected;
        // iMax is inclusive, so 1 is added to compare it with the exclusive end of a patch. The
        // order of the boxes does not matter.
        for (const auto& box : boxes)
            if (!box.empty()) found.emplace_back(box.iMin, box.iMax + 1);
        for (const Patch& ship : c.ships) expected.emplace_back(ship.iFirst, ship.iEnd);
        EXPECT_THAT(found, testing::UnorderedElementsAreArray(expected)) << c.name;
    }
}

TEST(Shorelines, SeparateWaterFromLand) {
    // Water left of column 200, with a ship and a pond-sized islet; a small lake inland.
    TwoDimDoubleArray same = speckle(400, 300, 20, 0.02, 3), cross = speckle(400, 300, 20, 0.0005, 4);
    // Land begins at column 200, except for a lake of 40 x 40 pixels.
    const auto isLand = [](int32_t i, int32_t j) { return i >= 200 && !(i >= 300 && i < 340 && j >= 100 && j < 140); };
    TwoDimCharArray ships(400, 300, 0);
    ships.fillValuesInBox(50, 70, 50, 62, 1, false);
    for (int32_t j = 0; j < 300; ++j)
        for (int32_t i = 0; i < 400; ++i) {
            // Ship pixels get the same brightness as land, so that brightness cannot tell them
            // apart; only the `ships` mask passed to the detector can.
            if (isLand(i, j) || ships(i, j)) same(i, j) *= 2.5, cross(i, j) *= 40;
            if (i >= 100 && i < 120 && j >= 200 && j < 220) same(i, j) *= 2.5, cross(i, j) *= 40;
        }
    TwoDimCharArray water(400, 300, 0);
    // The cross-polarized channel comes first here and second in the next test; the names passed
    // along say which is which.
    const std::vector<TwoDimDoubleArray> channels{cross, same};
    ShorelineDetector().buildMaskFromScratch(channels, water, ships, 5, 9, 0, {"VH", "VV"});
    // 5 marks water and 9 land, and no pixel may keep another value. In the left part, the ship's
    // 240 pixels would break the tolerance of 20 if they counted as land. The strip for the lake
    // begins at column 202 to leave the shoreline two columns of play.
    EXPECT_EQ(water.count(5) + water.count(9), 400 * 300);
    EXPECT_NEAR(water.getTile(0, 0, 200, 300).count(9), 400, 20);   // the islet, not the ship
    EXPECT_EQ(water.getTile(100, 200, 20, 20).count(9), 400);
    EXPECT_LE(water.getTile(202, 0, 198, 300).count(5), 20);        // the lake is too small
    // A pair needs one channel of equal and one of crossed polarization; HH with VV and HV with VH
    // each lack one of them.
    EXPECT_THROW(ShorelineDetector().adjustMask(channels, water, ships, 5, 9, 0, {"HH", "VV"}), std::runtime_error);
    EXPECT_THROW(ShorelineDetector().adjustMask(channels, water, ships, 5, 9, 0, {"HV", "VH"}), std::runtime_error);
}

TEST(Shorelines, AreFoundInSpeckleAndWhereTheRemovalOfNoiseLeftNothing) {
    struct Case { double looks, noise, nothing, wind = 1; };
    ShorelineDetector detector;
    detector.histogramFraction = 0.001;  // a small scene
    for (const auto& [looks, noise, nothing, wind] : {Case{4.4, 0, 0}, {10, 0.0005, 1e-10},  // removed before the calibration
                                                      {10, 0.0005, 1e-5},                    // and after it
                                                      {10, 0.0002, 1e-5, 0.01}}) {           // calm water
        std::vector<TwoDimDoubleArray> channels;
        for (const auto& [sea, land] : {std::pair(0.01, 0.05), {0.0005, 0.01}}) {
            // The argument is evaluated before the channel is added, so the seeds are 5 and 6. The
            // reference is valid until the next emplace_back, which comes after its last use.
            TwoDimDoubleArray& channel = channels.emplace_back(speckle(500, 500, looks, 1, uint32_t(5 + channels.size())));
            for (int32_t j = 0; j < 500; ++j)
                for (int32_t i = 0; i < 500; ++i) {
                    double& value = channel(i, j);
                    // Adds noise to the signal, applies speckle of mean 1 and subtracts the noise
                    // again, so the mean stays that of the signal but dark pixels can fall below
                    // 0. On calm water the second channel has a signal of 0.000005 and a noise of
                    // 0.0002: a pixel is negative for speckle below 0.976, which is about half of
                    // them. These become `nothing`.
                    value = ((i < 300 ? sea * wind : land) + noise) * value - noise;
                    if (value < 0) value = nothing;
                }
        }
        TwoDimCharArray water(500, 500, 0);
        detector.buildMaskFromScratch(channels, water, TwoDimCharArray(500, 500, 0), 5, 9, 0, {"VV", "VH"});
        EXPECT_GE(water.getTile(0, 0, 300, 500).count(5), 0.99 * 300 * 500) << noise << ' ' << nothing << ' ' << wind;
        EXPECT_GE(water.getTile(300, 0, 200, 500).count(9), 0.99 * 200 * 500) << noise << ' ' << nothing << ' ' << wind;
    }
}

TEST(Masks, GrowIslandsFromTheBrightestAndShrinkWater) {
    TwoDimDoubleArray values(12, 3, 0);
    values(1, 1) = 5, values(3, 1) = 9, values(7, 1) = 20;
    TwoDimIntArray labels(12, 3, 0);
    Boxes boxes;
    growIslandsAboveThreshold(labels, boxes, values, TwoDimCharArray(12, 3, 1), 1, 4);
    ASSERT_EQ(boxes.size(), 3u);
    // Islands are numbered by falling brightness, so 20 comes first. The pixels 9 and 5 form one
    // island although the pixel between them is 0, while the three empty pixels between columns 3
    // and 7 separate.
    EXPECT_EQ(boxes[1].iMin, 7);
    EXPECT_EQ(std::pair(boxes[2].iMin, boxes[2].iMax), std::pair(1, 3));

    TwoDimCharArray mask(10, 10, 1);
    mask(0, 0) = 0;
    shrinkValidArea(mask, 2, 1, 7);
    // (3, 2) changes but the diagonal pixel (3, 3) does not: the area taken around the invalid
    // corner pixel is less than a full square of 4 x 4.
    EXPECT_EQ(mask.count(7), 15);
    EXPECT_EQ(mask(3, 2), 7);
    EXPECT_EQ(mask(3, 3), 1);
}

TEST(Masks, FlagStreaksThatAllChannelsShare) {
    TwoDimDoubleArray values(1, 4, 1);
    values(0, 3) = 200;
    const TwoDimIntArray island(1, 4, 1);
    TwoDimCharArray flags(1, 4, 0), shared(1, 4, 0), half(1, 4, 1);
    EXPECT_TRUE(flagIslandStreakPixels(flags, island, values));
    // All four pixels belong to island 1. The three that are far darker than its brightest pixel,
    // 1 against 200, are flagged as streak.
    EXPECT_THAT(flags.data, ElementsAre(1, 1, 1, 0));
    half(0, 0) = 0;
    EXPECT_TRUE(intersectChannelMasks(shared, {flags, half}, {&island, &island}));
    // A pixel is kept where both masks are set: 1110 and 0111 give 0110. A list of islands shorter
    // than that of the masks is refused.
    EXPECT_THAT(shared.data, ElementsAre(0, 1, 1, 0));
    EXPECT_FALSE(intersectChannelMasks(shared, {flags}, {}));
}

TEST(Masks, FromPolygons) {
    const auto split = [](DataUtilities::Polygon polygon) {
        TwoDimCharArray mask(12, 12, 99);
        DataUtilities::applyPolyMask(mask, {polygon}, 1, 2, 3, 4, 0);
        return mask;
    };
    DataUtilities::Polygon square{{2, 2}, {2, 8}, {8, 8}, {8, 2}};
    const TwoDimCharArray mask = split(square);
    // The counts 16 + 48 + 80 make up all 144 pixels: the inside is 1, the outside 2, and a band
    // of 8 * 8 - 4 * 4 pixels along the outline is 3.
    EXPECT_EQ(mask.getTile(4, 4, 4, 4).count(1), 16);
    EXPECT_EQ(mask.count(1), 16);
    EXPECT_EQ(mask.count(3), 48);
    EXPECT_EQ(mask.count(2), 80);
    // The direction of the outline decides which side gets which value, so reversing it gives the
    // inside 2.
    std::reverse(square.begin(), square.end());
    EXPECT_EQ(split(square).count(2), 16);

    constexpr double far = 1e12;  // too far to follow pixel by pixel
    const std::clock_t start = std::clock();
    // This outline runs in the direction of the reversed square, so its inside, left of column 6,
    // gets 2. Columns 6 and 7 are not checked, as they lie along the edge.
    const TwoDimCharArray half = split({{6, -far}, {6, far}, {-far, far}, {-far, -far}});
    EXPECT_EQ(half.getTile(0, 0, 6, 12).count(2), 72);
    EXPECT_EQ(half.getTile(8, 0, 4, 12).count(1), 48);
    // Points that are not finite or far out of range make the whole mask uncertain, 3, rather than
    // inside or outside.
    EXPECT_EQ(split({{NAN, 3}, {INFINITY, 3}, {far, 1e300}}).count(3), 144);
    EXPECT_LT(std::clock() - start, 2 * CLOCKS_PER_SEC);
}

TEST(Masks, FromCellsOfAGrid) {
    TwoDimDoubleArray range(3, 2, 0), azimuth(3, 2, 0);
    // The cell between the first two columns spans range 2 to 6 and azimuth -3 to 4. Cut at row 0
    // it covers 5 x 5 = 25 pixels. The second cell has corners without a range and adds nothing.
    range.data = {2, 6, NAN, 2, 6, NAN};
    azimuth.data = {-3, -3, 0, 4, 4, 4};
    TwoDimCharArray mask(10, 10, 0);
    EXPECT_TRUE(DataUtilities::computeMaskCoveredByLatLonCellsWithValidRangeAzim(mask, 1, range, azimuth));
    EXPECT_EQ(mask.count(1), 25);
    EXPECT_EQ(mask.getTile(2, 0, 5, 5).count(1), 25);
    EXPECT_FALSE(DataUtilities::computeMaskCoveredByLatLonCellsWithValidRangeAzim(mask, 1, range, TwoDimDoubleArray(2, 3, 0)));
}

TEST(DebugFiles, HoldWholeArraysOnly) {
    // The process number keeps test runs in parallel from overwriting each other's file.
    const std::string path = testing::TempDir() + "/detection_pixels_" + std::to_string(getpid());
    const auto read = [&](const char* records) {
        // The temporary stream closes the file at the end of this statement, so readData finds it
        // fully written.
        std::ofstream(path) << "i,j,value,label\n" << records;
        return DebugIO::readData(path);
    };
    const auto [labels, values] = read("0,0,0.5,1\n1,0,1.5,0\n");
    EXPECT_THAT(labels.data, ElementsAre(1, 0));
    EXPECT_THAT(values.data, ElementsAre(0.5, 1.5));
    // No records at all, a first pixel that is absent, negative indices and a record that is too
    // short are each an error, not a partly filled array.
    for (const char* broken : {"", "1,0,1.5,0\n", "-2,-2,0.5,1\n", "0,0\n"}) EXPECT_THROW(read(broken), std::runtime_error) << broken;
    std::remove(path.c_str());
    EXPECT_THROW(DebugIO::readData(path), std::runtime_error);
}

}

}
