/*
 * Checks how radar terrain flattening gives image pixels the lit area of the ground they show,
 * from the overlap of one quadrilateral with a pixel up to whole tiles. The scene tests follow one
 * path: build a RadarScene, lay artificial ground around it with addTerrain, wrap it in a Scene
 * with sceneOf and let integrate pick the routine for the image's coordinates. The resulting tile
 * is compared with values worked out by hand, with another method or with another tile. The
 * terrain has to be set before integrate runs, and the product must outlive the Scene, which
 * merely points to it.
 */
#include <gmock/gmock.h>
#include <numbers>
#include <numeric>
#include "Modules/testing/testing.h"
#include "sar/terrain/CellGeometry.h"
#include "sar/terrain/FacetAreas.h"
#include "sar/terrain/ImageLocator.h"
#include "sar/terrain/MapImage.h"
#include "sar/terrain/PixelSums.h"
#include "sar/terrain/RadarSceneFixture.h"
#include "sar/terrain/TerrainModel.h"

inline namespace tessarin {

using namespace TerrainFlattening;
using namespace testing_support;

namespace {

constexpr double radians = std::numbers::pi / 180;

// Ground around the scene, whose height is a function of latitude and longitude.
void addTerrain(RadarScene& scene, const std::function<double(double, double)>& height, double cellSize = 0.0005, double left = 4) {
    // The raster spans latitudes -0.1 to 0.3 and 0.4 degrees of longitude from left, by default 4
    // to 4.4.
    constexpr double bottom = -0.1, size = 0.4;
    // 0.4 / 0.0005 need not come out as exactly 800 in floating point. Rounding keeps a quotient
    // just below it from losing a row and a column.
    const auto cells = int32_t(std::lround(size / cellSize));
    std::vector<ComPtr<IRaster>> rasters{makeRaster(
        {.columns = cells, .rows = cells, .type = rstPixelF32, .left = left, .bottom = bottom, .cellSize = cellSize, .wkid = 4326,
         .value = [&](int32_t column, int32_t row, int32_t) {
             // Row 0 is the northernmost, so latitude falls as rows rise. Heights are taken at the
             // middles of cells: with cells of 0.0005, row 0 lies at 0.3 - 0.00025 = 0.29975.
             return height(bottom + size - (row + 0.5) * cellSize, left + (column + 0.5) * cellSize);
         }})};
    ITerrainModel* model = TerrainModelFactory::NewTerrainModel(rasters, nullptr, "DEFAULT");
    ASSERT_TRUE(scene.SetTerrainModel(&model));
}

// Both bounds on height start at 0 and highest raises the upper one; the ridge test passes its
// peak of 900. The pixel area of 100 is what the flat ground test divides by, while the map tests
// expect 400 from their 20 m cells in spite of it.
Scene sceneOf(const RadarScene& product, double highest = 0) {
    Scene scene;
    scene.rsd = &product;
    scene.demMinHeight = 0;
    scene.demMaxHeight = highest;
    // Tests recognise pixels without a result by comparing with exactly this number.
    scene.outputNoData = -9999;
    scene.pixelArea = 100;
    scene.gamma0Requested = scene.sigma0Requested = true;
    return scene;
}

// Areas begin at 0 and angles at NAN, so an angle left untouched differs from a real 0. The braces
// fill TileGeometry by position: two areas, the mask, five angles. Reordering its members could
// still compile and mix up the grids.
TileGeometry emptyTile(const TileWindow& window) {
    const Grid<double> areas(window.rows, window.columns, 0), angles(window.rows, window.columns, NAN);
    return {areas, areas, {window.rows, window.columns, 0}, angles, angles, angles, angles, angles};
}

TileGeometry integrate(const Scene& scene, const TileWindow& window, const OverlapPercentage& margins = {0.1, 0.1, 0.1, 0.1}) {
    TileGeometry tile = emptyTile(window);
    const auto coordinate = scene.rsd->GetInputDataCoordinate();
    // ASSERT_TRUE leaves by a plain return, which a function with a result cannot do. After a
    // failure here the caller still gets the tile and goes on to its own checks.
    EXPECT_TRUE(coordinate == SARSysCnst::CoordinateRadar     ? IntegrateDEMinterp(scene, window, margins, tile)
                : coordinate == SARSysCnst::CoordinateTerrain ? IntegrateDEMortho(scene, window, margins, tile)
                                                              : IntegrateDEMellipse(scene, window, margins, tile));
    return tile;
}

TEST(Flattening, OverlapOfQuadrilateralsAndPixels) {
    // Here pixel (0, 0) reaches from 0 to 1 on both axes. The square has sides of 1 around the
    // corner (1, 1), so four pixels get 0.5 * 0.5 = 0.25 each, and pixel (2, 0), which starts
    // beyond 1.5, gets nothing.
    const ImagePoint square[] = {{0.5, 0.5}, {1.5, 0.5}, {1.5, 1.5}, {0.5, 1.5}};
    for (const auto& [column, row, part] : {std::tuple(0, 0, 0.25), {1, 0, 0.25}, {0, 1, 0.25}, {1, 1, 0.25}, {2, 0, 0.0}})
        EXPECT_DOUBLE_EQ(ComputeQuadPixelOverlap(column, row, square), part) << column << ' ' << row;
    // The diamond joins the middles of the pixel's edges, so it fills half the pixel. The same
    // corners in reverse order must give 0.5 and not -0.5, because the direction of travel around
    // a quadrilateral may not matter.
    const ImagePoint diamond[] = {{0.5, 0}, {1, 0.5}, {0.5, 1}, {0, 0.5}}, reversed[] = {{0, 0.5}, {0.5, 1}, {1, 0.5}, {0.5, 0}};
    EXPECT_DOUBLE_EQ(ComputeQuadPixelOverlap(0, 0, diamond), 0.5);
    EXPECT_DOUBLE_EQ(ComputeQuadPixelOverlap(0, 0, reversed), 0.5);
    // The area is clipped to the unit pixel: of the segment from 0.5 to 1.5 the part up to 1
    // counts, and its height of 2 counts as 1, giving 0.5 * 1.
    EXPECT_DOUBLE_EQ(ComputeAreaUnderSegment(0.5, 2, 1.5, 2), 0.5);
    EXPECT_DOUBLE_EQ(ComputeAreaUnderSegment(0, 0, 1, 1), 0.5);
    // The line reaches height 1 at 0.5. Up to there the mean height is 0.75, giving 0.375; the
    // other half is full and gives 0.5.
    EXPECT_DOUBLE_EQ(ComputeAreaUnderSegment(0, 0.5, 1, 1.5), 0.875);  // leaves the pixel half-way
    // Segments have to run from left to right; this one runs from 1 back to 0.
    EXPECT_THROW(ComputeAreaUnderSegment(1, 0, 0, 0), std::runtime_error);
}

TEST(Flattening, CellsAreSharedOutOverPixels) {
    NodeGrid nodes(3, 2);  // the second cell lies over the upper half of the first
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 2; ++column) {
            Node& node = nodes[row][column];
            node.line = std::array{1.5, 0.5, 1.0}[size_t(row)];
            node.column = 0.5 + column;
            node.isPlaced = true;
        }
    Node &cell = nodes[1][0], &shadow = nodes[2][0];
    cell.gamma0Area = shadow.gamma0Area = 100;
    cell.sigma0Area = 200;
    cell.flags = ComputedNode | LayoverNode;
    shadow.flags = ShadowNode;
    int32_t seen = 0;
    // The callback gets a band of the tile: sums counts rows from the start of the band, so
    // firstRow must be added to get the row in the tile.
    ASSERT_TRUE(distributeCells(nodes, {0, 0, 3, 3}, [&](int32_t firstRow, int32_t rows, const Grid<PixelSum>& sums) {
        for (int row = 0; row < rows; ++row)
            for (int column = 0; column < 3; ++column, ++seen) {
                const PixelSum& sum = sums[row][column];
                const bool covered = firstRow + row < 2 && column < 2;
                // The first cell is as large as a pixel and centred on the corner (1, 1), so four
                // pixels get weight 0.25 and 100 * 0.25 = 25 of area. The shadow adds another 0.25
                // to covered in row 0, but nothing to weight or area, although its own area is set
                // to 100.
                EXPECT_DOUBLE_EQ(sum.weight, covered ? 0.25 : 0);
                EXPECT_DOUBLE_EQ(sum.covered, !covered ? 0 : firstRow + row == 0 ? 0.5 : 0.25);  // shadows too
                EXPECT_DOUBLE_EQ(sum.gamma0Area, covered ? 25 : 0);
                EXPECT_EQ(sum.maskClass(), !covered ? NotDistorted : firstRow + row == 0 ? LayoverAndShadow : Layover);
            }
    }));
    // Proves that the bands cover the 3 by 3 tile. Without this count, a callback that was not
    // called would pass unnoticed.
    EXPECT_EQ(seen, 9);
}

TEST(Flattening, FacetsGoToThePixelsAroundThem) {
    Scene scene;
    const TileWindow window{10, 20, 2, 3};
    TileGeometry tile{{2, 3, 0}, {}, {2, 3, 0}, {2, 3, 0}, {}, {}, {}, {}};
    FacetSums sums(window, tile);
    Facet facet{.line = 10, .column = 20.5, .gamma0Area = 8, .localIncidenceAngle = 40, .maskClass = Shadow};
    EXPECT_TRUE(SaveIlluminatedArea(scene, facet, sums));
    facet.maskClass = Foreshortened;
    // Column 22 gets the share 1 - 0.75 = 0.25, which is 2 of the area and 10 of the angle. The
    // rest belongs to column 23 and is dropped, not moved inwards.
    facet.column = 22.75;  // a part is outside the tile
    EXPECT_TRUE(SaveIlluminatedArea(scene, facet, sums));
    // A facet without area is refused and must leave the sums and the mask as they are.
    facet.gamma0Area = 0;
    EXPECT_FALSE(SaveIlluminatedArea(scene, facet, sums));
    // The first facet lies midway between columns 20 and 21, so its 8 splits into 4 and 4, and its
    // angle of 40 into 20 and 20. Angles are thus stored as weighted sums.
    EXPECT_THAT(std::vector(tile.illuminatedArea.begin(), tile.illuminatedArea.end()), testing::ElementsAre(4, 4, 2, 0, 0, 0));
    EXPECT_THAT(std::vector(tile.localIncidenceAngleGrid.begin(), tile.localIncidenceAngleGrid.end()),
                testing::ElementsAre(20, 20, 10, 0, 0, 0));
    EXPECT_THAT(std::vector(tile.layoverShadowMask.begin(), tile.layoverShadowMask.end()),
                testing::ElementsAre(Shadow, Shadow, Foreshortened, Shadow, Shadow, Foreshortened));

    Grid<double> areas(8, 8, 0);
    // This variant spreads a facet more widely but must keep its total of 16. Pixel (3, 3) is 0.5
    // away along both axes and gets nine times as much as pixel (2, 2), which is 1.5 away.
    EXPECT_TRUE(SaveIlluminatedArea2(16, 3.5, 3.5, {0, 0, 8, 8}, areas));
    EXPECT_NEAR(std::accumulate(areas.begin(), areas.end(), 0.0), 16, 1e-12);
    EXPECT_NEAR(areas[3][3] / areas[2][2], 9, 1e-12);
    // In the corner of the tile the whole area stays with the one pixel. The result in [7][0] also
    // shows that the line is passed before the column.
    EXPECT_TRUE(SaveIlluminatedArea2(5, 7, 0, {0, 0, 8, 8}, areas));
    EXPECT_EQ(areas[7][0], 5);
}

TEST(Flattening, PixelsBetweenNodes) {
    NodeGrid nodes(4, 5);
    for (int row = 0; row < 4; ++row)
        for (int column = 0; column < 5; ++column) {
            // Values rise evenly, by 10 a row and 1 a column, so interpolation has an exact answer
            // and a swapped or shifted axis shows at once.
            nodes[row][column].gamma0Area = float(10 * row + column);
            nodes[row][column].depressionAngle = 50;
            nodes[row][column].flags = int8_t(ComputedNode | (column == 4 ? ShadowNode : 0) | (row == 0 && column == 4 ? LayoverNode : 0));
        }
    // A node that was not computed spoils the pixels that need it. Here that is the pixel in row
    // 2, column 0, which must keep the -1 the tile was filled with.
    nodes[3][0].flags = 0;
    TileGeometry tile{{3, 4, -1}, {}, {3, 4, 0}, {}, {}, {}, {}, {3, 4, -1}};
    // The origins differ by 0.075, three quarters of a pixel. A cell's value belongs to its
    // middle, half a pixel to the right of its node and half above, which leaves 0.25 to the right
    // and 0.5 down.
    ASSERT_TRUE(interpolateNodesOntoImagePixels(nodes, {50, 10, 0.1, 0.1}, {50, 10.075, 0.1, 0.1}, tile));
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 4; ++column) {  // half a node further down, a quarter to the right
            const bool known = row < 2 || column > 0;
            // For row 1, column 2 this is 10 + 5 + 2 + 0.25 = 17.25. Column 3 draws on shadow
            // nodes in column 4 and is interpolated all the same.
            EXPECT_NEAR(tile.illuminatedArea[row][column], known ? 10 * row + 5 + column + 0.25 : -1, 1e-6) << row << ' ' << column;
            // The look angle is the complement of the depression angle: 90 - 50 = 40.
            EXPECT_NEAR(tile.lookAngleGrid[row][column], known ? 40 : -1, 1e-6);
            // Flags of the nodes around a pixel are combined, so column 3 sees the shadow of
            // column 4, and in row 0 its layover as well. Other pixels read NoGeometry here.
            EXPECT_EQ(tile.layoverShadowMask[row][column], column < 3 ? NoGeometry : row == 0 ? LayoverAndShadow : Shadow);
        }
}

TEST(Flattening, BothWaysFindTheSameArea) {
    RadarScene product(100, 120);
    // Heights run from -40 to 40, and the steepest rise along one axis is 20 * 800 / 111e3, about
    // 0.14.
    addTerrain(product, [](double latitude, double longitude) { return 20 * std::sin(800 * latitude) + 20 * std::sin(800 * longitude); },
               0.0001);  // denser than the image
    const TileWindow window{20, 20, 60, 80};
    const Scene scene = sceneOf(product, 40);
    const TileGeometry exact = integrate(scene, window);
    TileGeometry rough = emptyTile(window);
    // IntegrateDEM adds to what the grids hold, and a sum that starts at NAN stays NAN.
    for (auto* angles : {&rough.localIncidenceAngleGrid, &rough.foreshorteningRatioGrid, &rough.terrainSlopeGrid, &rough.lookAngleGrid})
        angles->fill(0);
    ASSERT_TRUE(IntegrateDEM(scene, window, {0.1, 0.1, 0.1, 0.1}, rough));
    for (const auto grid : {&TileGeometry::illuminatedArea, &TileGeometry::sigma0Area, &TileGeometry::localIncidenceAngleGrid,
                            &TileGeometry::lookAngleGrid}) {
        const auto total = [&](const TileGeometry& tile) { return std::accumulate((tile.*grid).begin(), (tile.*grid).end(), 0.0); };
        // The two methods share out areas differently between neighbouring pixels, so totals over
        // the tile are compared, to 1 percent, and not single pixels.
        EXPECT_NEAR(total(rough) / total(exact), 1, 0.01);
    }
}

TEST(Flattening, CellsAsTheRadarSeesThem) {
    // At this place x points up, y east and z north. The cell is 10 m by 10 m, and a positive rise
    // lifts its eastern edge, which turns the surface away from the satellite.
    const auto view = [](double towards) {  // over the equator, rising by this much towards the satellite in the east, 45 degrees up
        const double a = 6378137;
        const auto corners = [&](double rise) { return Corners{{a, 0, 0}, {a, 0, 10}, {a + rise, 10, 0}, {a + rise, 10, 10}}; };
        return geometryOf(corners(towards), corners(0), {a + 7e5, 7e5, 0});
    };
    // The slopes are 45 degrees for 10 m and 63.4 for 20 m. From the 45 degrees on flat ground
    // this gives local angles of 45 - 45 = 0, 45 + 63.4 = 108.4 and 45 - 63.4 = -18.4.
    const CellGeometry flat = view(0), facing = view(-10), away = view(20), steep = view(-20);  // facing: at right angles to the look
    EXPECT_NEAR(flat.surfaceArea, 100, 1e-6);
    // The lit area is the surface times the cosine of the local angle: 70.7 of 100 on flat ground,
    // and the whole surface where the look is at right angles to it.
    EXPECT_NEAR(flat.illuminatedArea, 100 * std::sqrt(0.5), 0.01);
    EXPECT_NEAR(flat.localIncidenceAngle, 45, 0.01);
    EXPECT_EQ(flat.flags, ComputedNode);
    EXPECT_NEAR(facing.localIncidenceAngle, 0, 0.01);
    EXPECT_NEAR(facing.illuminatedArea, facing.surfaceArea, 0.01);
    EXPECT_NEAR(facing.terrainSlope, 45, 0.01);
    EXPECT_EQ(view(-5).flags, ComputedNode | FacingNode);
    EXPECT_EQ(away.flags, ComputedNode | ShadowNode);
    // Beyond 90 degrees the cosine would be negative; ground in shadow has to count as 0 instead.
    EXPECT_EQ(away.illuminatedArea, 0);
    EXPECT_GT(away.localIncidenceAngle, 90);
    EXPECT_EQ(steep.flags, ComputedNode | LayoverNode);
    // The sign tells layover from ordinary slopes: the surface is tilted past the right angle to
    // the look.
    EXPECT_LT(steep.localIncidenceAngle, 0);
}

TEST(Flattening, ManyPointsAreFoundAsOne) {
    struct Conversion : CoordinateConversion {
        Conversion(double time, double offset) {
            azimuthTimeMJD = time;
            // Slant range in metres as a polynomial of ground range: 3000 m gives 850000 + 1650 +
            // 0.9, plus the offset.
            groundToSlant = {850000 + offset, 0.55, 1e-7};
            groundRangeOrigin = 0;
        }
    };
    for (const bool nearRangeOnLeft : {true, false})
        for (const bool isGroundRange : {true, false})
            for (const bool downwards : {true, false}) {
                RadarScene scene;
                scene.nearRangeOnLeft = nearRangeOnLeft;
                scene.slantRangeToGroundRangeCoeffsExist = isGroundRange;
                // The second record comes one second later and 30 m further out, so taking the
                // nearest record instead of interpolating would shift the columns.
                scene.coordinateConversions = {new Conversion(59000, 0), new Conversion(59000 + 1 / 86400.0, 30)};
                if (downwards) scene.FlyDownwards();
                const ImageLocator locator(scene, 10);
                // Kept from point to point, so find has to succeed whatever position the preceding
                // point left here.
                ImageLocator::Position many;
                for (const double line : {0.0, 400.0, 999.0})
                    for (const double column : {0.0, 300.0, 799.0}) {
                        double latitude = 0, longitude = 0;
                        ImagePosition one;
                        PosVector ground, lowered;
                        // Makes a point at 700 m from a known line and column. Both searches must
                        // then lead back to that line and column, within 0.002 of a pixel.
                        ASSERT_TRUE(findOnGround(scene, line, column, 700, latitude, longitude));
                        ASSERT_TRUE(findInImage(scene, 700, latitude, longitude, one));
                        ASSERT_TRUE(SARUtil::GeoToXYZWGS84(700, latitude, longitude, &ground));
                        ASSERT_TRUE(locator.find(ground, many));
                        EXPECT_NEAR(many.line, one.line, 2e-3);
                        EXPECT_NEAR(many.column, one.column, 2e-3);
                        EXPECT_NEAR(many.line, line, 2e-3);
                        EXPECT_NEAR(many.column, column, 2e-3);
                        double seaLatitude = 0, seaLongitude = 0;
                        ASSERT_TRUE(findOnGround(scene, line, column, 0, seaLatitude, seaLongitude));
                        ASSERT_TRUE(SARUtil::GeoToXYZWGS84(0, seaLatitude, seaLongitude, &ground));
                        PosVector high;
                        ASSERT_TRUE(SARUtil::GeoToXYZWGS84(700, latitude, longitude, &high));
                        // Lowering a point must keep its place in the image, not its latitude and
                        // longitude. The goal is therefore the sea-level point found for the same
                        // line and column, to within 0.1 m.
                        ASSERT_TRUE(locator.moveToHeight(high, many, 0, lowered));
                        const PosVector error = lowered - ground;
                        EXPECT_LT(std::hypot(error.x, error.y, error.z), 0.1);
                    }
            }
}

TEST(Flattening, FlatGroundIsEvenUpToTheEdges) {
    for (const bool downwards : {false, true})
        for (const bool nearRangeOnLeft : {true, false}) {
            RadarScene product(300, 240);
            product.nearRangeOnLeft = nearRangeOnLeft;
            if (downwards) product.FlyDownwards();
            addTerrain(product, [](double, double) { return 0.0; });
            const TileGeometry tile = integrate(sceneOf(product), {0, 0, 300, 240});
            // Lines are 10 m apart below the satellite; here, nearer to the axis of its orbit, a little less.
            const double expected = std::cos(product.GetFirstNearLongitude() * radians);
            for (int32_t row = 0; row < 300; ++row)
                for (int32_t column = 0; column < 240; ++column) {
                    const double slope = std::tan(tile.referenceIncidenceAngleGrid[row][column] * radians);
                    // A pixel of 100 square metres in slant range covers 100 / sin of ground, and
                    // facing the look 100 / tan. Multiplying by the tangent removes the change
                    // across the image. At about 4 degrees of longitude the cosine is 0.997, so
                    // the tolerance of 0.001 is fine enough to notice if it were left out.
                    ASSERT_NEAR(tile.illuminatedArea[row][column] * slope / 100, expected, 0.001) << row << ' ' << column;
                    ASSERT_EQ(tile.layoverShadowMask[row][column], NotDistorted);
                    ASSERT_EQ(tile.terrainSlopeGrid[row][column], 0);
                }
        }
}

TEST(Flattening, WholeNumbersAreTheMiddlesOfPixels) {
    RadarScene product(100, 120);
    double latitude = 0, longitude = 0;
    ASSERT_TRUE(findOnGround(product, 50, 60, 0, latitude, longitude));
    addTerrain(product, [&](double y, double x) { return std::exp(-1e7 * (std::pow(y - latitude, 2) + std::pow(x - longitude, 2))); },
               0.0001);  // a mound of a metre
    const auto areas = integrate(sceneOf(product, 1), {0, 0, 100, 120}).illuminatedArea;
    double sum = 0, line = 0, column = 0;
    for (int32_t row = 0; row < 100; ++row)
        for (int32_t pixel = 0; pixel < 120; ++pixel) {
            // Row 0 is far from the mound and shows the flat value of the same column. The
            // absolute value keeps the brighter front and the darker back from cancelling out.
            const double change = std::abs(areas[row][pixel] - areas[0][pixel]);
            sum += change;
            line += change * row;
            column += change * pixel;
        }
    // If whole numbers were the edges of pixels, the centre would be off by half a pixel, well
    // outside these tolerances.
    EXPECT_NEAR(line / sum, 50, 0.1);
    EXPECT_NEAR(column / sum, 60, 0.2);
}

TEST(Flattening, TilesFitTogetherWhereRidgesThrowShadows) {
    RadarScene product(300, 400);
    double latitude = 0, ridge = 0;
    ASSERT_TRUE(findOnGround(product, 150, 150, 0, latitude, ridge));
    // The sides fall by 1.8 m per metre, so the ridge ends 900 / 1.8 = 500 m from its crest.
    addTerrain(product, [&](double, double longitude) { return std::max(0.0, 900 - std::abs(longitude - ridge) * 111e3 * 1.8); });
    const Scene scene = sceneOf(product, 900);
    // The crest's ground position, column 150, is 20 columns before the right tile. A margin of
    // 0.1 would add 19 of its 190 columns; a margin of 1 takes in the ridge whose shadow falls
    // into the tile.
    const TileGeometry whole = integrate(scene, {0, 0, 300, 400}), right = integrate(scene, {100, 170, 150, 190}, {0.1, 0.1, 1, 0});
    int classes[6] = {};  // the ridge appears left of the right tile
    for (int32_t row = 0; row < 150; ++row)
        for (int32_t column = 0; column < 190; ++column) {
            const int8_t shown = right.layoverShadowMask[row][column];
            // The class serves as an index, so its values have to stay within 0 to 5.
            ++classes[shown];
            ASSERT_EQ(shown, whole.layoverShadowMask[row + 100][column + 170]) << row << ' ' << column;
            ASSERT_NEAR(right.illuminatedArea[row][column], whole.illuminatedArea[row + 100][column + 170], 0.01);
            // Holds in both directions: shadow and missing geometry have no area, and a pixel that
            // is merely in layover keeps one.
            EXPECT_EQ(shown == Shadow || shown == LayoverAndShadow || shown == NoGeometry, right.illuminatedArea[row][column] == -9999);
        }
    // These counts make sure that the comparisons above met shadows and plain ground at all.
    EXPECT_GT(classes[Shadow], 1000);
    EXPECT_GT(classes[NotDistorted], 1000);
    EXPECT_GT(std::count(whole.layoverShadowMask.begin(), whole.layoverShadowMask.end(), LayoverAndShadow), 1000);
}

TEST(Flattening, BurstsCountTheirOwnLines) {
    RadarScene even(270, 200), inBursts(300, 200);  // the second burst begins 120 lines after the first, which has 150
    inBursts.linesPerBurst = 150;
    // The bursts overlap by 30 lines of time, and 120 + 150 = 270 lines of the even image cover
    // both.
    inBursts.burstTimes = {59000, 59000 + 120 * inBursts.GetLineTimeIntervalMJD()};
    const auto hills = [](double latitude, double longitude) { return 50 + 50 * std::sin(2000 * latitude) * std::sin(1500 * longitude); };
    for (RadarScene* scene : {&even, &inBursts}) addTerrain(*scene, hills);
    const TileGeometry expected = integrate(sceneOf(even, 100), {120, 0, 150, 200});
    const TileGeometry burst = integrate(sceneOf(inBursts, 100), {150, 0, 150, 200});
    for (int32_t row = 0; row < 150; ++row)
        for (int32_t column = 0; column < 200; ++column)
            // Times are full dates, whose last digit differs.
            ASSERT_NEAR(burst.illuminatedArea[row][column], expected.illuminatedArea[row][column], 0.1) << row << ' ' << column;

    for (const auto& [line, found] : {std::pair(20, 20), {140, 140}, {200, 230}}) {
        double latitude = 0, longitude = 0;
        ImagePosition position;
        ASSERT_TRUE(findOnGround(even, line, 100, 0, latitude, longitude));
        ASSERT_TRUE(findInImage(inBursts, 0, latitude, longitude, position));
        EXPECT_NEAR(position.line, found, 1e-3);
    }
}

TEST(Flattening, GroundWithoutHeightsIsNoData) {
    RadarScene product(100, 100);
    // The heights themselves are NAN; the raster has cells everywhere in the scene.
    addTerrain(product, [](double, double) { return NAN; });
    const TileGeometry tile = integrate(sceneOf(product), {0, 0, 100, 100});
    EXPECT_EQ(std::count(tile.illuminatedArea.begin(), tile.illuminatedArea.end(), -9999), 100 * 100);
    EXPECT_EQ(std::count(tile.layoverShadowMask.begin(), tile.layoverShadowMask.end(), NoGeometry), 100 * 100);
}

TEST(Flattening, PixelsAtTheEdgeOfHeightsShowWholePixels) {
    RadarScene product(200, 200);
    double latitude = 0, longitude = 0;
    ASSERT_TRUE(findOnGround(product, 100, 100, 0, latitude, longitude));
    // The hole has a radius of 0.003 degrees, about 333 m, which makes some 350,000 square metres.
    addTerrain(product, [&](double y, double x) { return std::hypot(y - latitude, x - longitude) < 0.003 ? NAN : 0; });
    const TileGeometry tile = integrate(sceneOf(product), {0, 0, 200, 200});
    int32_t known = 0;
    for (int32_t row = 0; row < 200; ++row)
        for (int32_t column = 0; column < 200; ++column) {
            if (tile.illuminatedArea[row][column] == -9999) continue;
            // A pixel partly over the hole must either be scaled up to a whole pixel or be no
            // data. A bare sum over half a pixel would give 0.5 here.
            ASSERT_NEAR(tile.illuminatedArea[row][column] / tile.illuminatedArea[0][0], 1, 0.02) << row << ' ' << column;
            ASSERT_NEAR(tile.sigma0Area[row][column] / tile.sigma0Area[0][0], 1, 0.02) << row << ' ' << column;
            ++known;
        }
    // At 100 square metres or more to a pixel, the hole can take about 3,500 of the 40,000 pixels.
    // The bounds catch a hole that was filled as well as one that spread.
    EXPECT_GT(known, 35000);
    EXPECT_LT(known, 39000);
}

TEST(Flattening, ImagesOnTheMapKeepTheirGrid) {
    for (const auto coordinate : {SARSysCnst::CoordinateTerrain, SARSysCnst::CoordinateEllipsoid})
        for (const bool inMetres : {true, false}) {
            RadarScene product(1000, 800);
            product.inputDataCoordinate = coordinate;
            product.sceneHeight = 200, product.sceneWidth = 150;
            addTerrain(product, [](double, double) { return 0.0; });
            // Around 0.05 north, 4.25 east; in zone 31 that is 639 km, 5.5 km.
            const double cell = inMetres ? 20 : 20 / 111e3;
            product.inputRasters = {makeRaster({.columns = 150, .rows = 200, .type = rstPixelF32, .left = inMetres ? 637500.0 : 4.24,
                                                .bottom = inMetres ? 3500.0 : 0.03, .cellSize = cell, .wkid = inMetres ? 32631 : 4326})};
            const Scene scene = sceneOf(product);
            double height = 0, width = 0;
            ASSERT_TRUE(ComputeMeasurementRasterCellSize_geoRaster(scene, height, width));
            // The cell size comes back in degrees for both kinds of map, even where the raster is
            // in metres.
            EXPECT_NEAR(height * 111e3, 20, 0.2);
            EXPECT_NEAR(width * 111e3, 20, 0.2);
            EXPECT_NEAR(mapPixelArea(product), 400, 4);
            const TileGeometry tile = integrate(scene, {0, 0, 200, 150});
            for (int32_t row = 0; row < 200; ++row)
                for (int32_t column = 0; column < 150; ++column) {
                    const double cosine = std::cos(tile.referenceIncidenceAngleGrid[row][column] * radians);
                    // On a map the ground area is fixed at 20 * 20 = 400, and facing the look it
                    // shrinks by the cosine. The tangent of the radar images plays no part here.
                    ASSERT_NEAR(tile.illuminatedArea[row][column] / cosine / 400, 1, 0.01) << row << ' ' << column << ' ' << inMetres;
                    ASSERT_EQ(tile.layoverShadowMask[row][column], NotDistorted);
                }
        }
}

// These images displace ground by its height: on a slope, each metre shows ground that is higher still.
TEST(Flattening, ImagesOnTheMapHaveAllPixelsOfMountains) {
    struct Ground { double height, slope, meridian = 0; };
    // In the last case the image runs from 175.746 + 4.24 = 179.986 to 180.013 degrees, so the
    // tile itself lies across the meridian. The slope rises from about 45 to 445 m over the tile's
    // columns.
    for (const auto& [height, slope, meridian] : {Ground{1000, 0}, {-700, 0}, {0, 0.5}, {1000, 0, 175.746}}) {  // the last over 180 degrees
        RadarScene product(1000, 800, 10, meridian);
        product.inputDataCoordinate = SARSysCnst::CoordinateEllipsoid;
        product.sceneHeight = 200, product.sceneWidth = 150;
        addTerrain(product, [&](double, double longitude) { return height + slope * 111e3 * (longitude - 4.25); }, 0.0005, meridian + 4);
        product.inputRasters = {makeRaster({.columns = 150, .rows = 200, .type = rstPixelF32, .left = meridian + 4.24, .bottom = 0.03,
                                            .cellSize = 20 / 111e3, .wkid = 4326})};
        // The bounds on height stay at 0 here, and ground at 1000 or -700 m must fill the tile
        // nevertheless.
        const TileGeometry tile = integrate(sceneOf(product), {80, 60, 40, 40});
        EXPECT_EQ(std::count(tile.illuminatedArea.begin(), tile.illuminatedArea.end(), -9999), 0)
            << height << ' ' << slope << ' ' << meridian;
    }
}

}

}
