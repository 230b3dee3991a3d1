// Projected reads against GDAL's own warper.
#include <algorithm>
#include <atomic>
#include <cmath>
#include <ctime>
#include <thread>
#include <gdal_priv.h>
#include <gdalwarper.h>
#include <gmock/gmock.h>
#include "Modules/testing/testing.h"
#include "objects/transform/PlainXform.h"

// Checks what a raster shows, writes and saves once its spatial reference, extent, size or pixel
// transform differs from that of its source. Expected values come either from GDAL working on the
// same grid or from sources whose values encode their own position, such as a column or a
// longitude, so that a misplaced pixel gives a measurable difference. The view is set up through
// IRasterProps, with the spatial reference before the extent and the size, and only then read.
// Pixels come back as doubles row by row, with NaN where there is nothing to show. The tests at
// the end deal with block cursors and the query parser and need no projection.
inline namespace tessarin {

using namespace testing_support;

namespace {

// Smooth hills, so that a wrong position shows as a wrong value.
double hills(int32_t column, int32_t row, int32_t) { return std::round(1000 + 300 * std::sin(column / 40.0) + 200 * std::cos(row / 30.0)); }

// Warps the file onto exactly the grid that the raster under test reports, so both results can be
// compared index by index. Pixels that the source does not reach come back as -1, which cannot be
// mistaken for a value of hills, since that never falls below 500.
std::vector<double> warpWithGdal(const std::filesystem::path& path, int32_t wkid, IRasterProps* grid, GDALResampleAlg method) {
    int32_t columns, rows;
    ComPtr<IEnvelope> extent;
    WKSEnvelope box;
    grid->get_Width(&columns);
    grid->get_Height(&rows);
    grid->get_Extent(&extent);
    extent->QueryWKSEnvelope(&box);
    GDALAllRegister();
    GDALDatasetH source = GDALOpen(path.c_str(), GA_ReadOnly);
    GDALDatasetH target = GDALCreate(GDALGetDriverByName("MEM"), "", columns, rows, 1, GDT_Float64, nullptr);
    // Row 0 lies at ymax and the last term is negative, because rows run downwards while y grows
    // upwards.
    double geo[6] = {box.xmin, (box.xmax - box.xmin) / columns, 0, box.ymax, 0, (box.ymin - box.ymax) / rows};
    OGRSpatialReference reference;
    reference.importFromEPSG(wkid);
    // EPSG defines 4326 with latitude first. The geotransform above has x as longitude, so without
    // this the two axes would be swapped in the warp.
    reference.SetAxisMappingStrategy(OAMS_TRADITIONAL_GIS_ORDER);
    GDALSetGeoTransform(target, geo);
    GDALSetSpatialRef(target, OGRSpatialReference::ToHandle(&reference));
    GDALSetRasterNoDataValue(GDALGetRasterBand(target, 1), -1);
    // The declared no-data value alone does not change the pixels of a new band. The fill makes
    // those that the warp leaves untouched read as -1.
    GDALFillRaster(GDALGetRasterBand(target, 1), -1, 0);
    // The error limit of 0.0 makes GDAL transform each pixel exactly, so that the differences
    // measured later are not due to an approximation on its side.
    EXPECT_EQ(GDALReprojectImage(source, nullptr, target, nullptr, method, 0, 0.0, nullptr, nullptr, nullptr), CE_None);
    std::vector<double> values(size_t(columns) * size_t(rows));
    EXPECT_EQ(GDALRasterIO(GDALGetRasterBand(target, 1), GF_Read, 0, 0, columns, rows, values.data(), columns, rows, GDT_Float64, 0, 0),
              CE_None);
    GDALClose(target);
    GDALClose(source);
    return values;
}

}

// Shows a UTM image in degrees and compares it with GDAL in two ways: which pixels have a value at
// all, and how far the values differ where both have one.
TEST(RasterXformer, ProjectsAsGdalDoes) {
    const TemporaryFolder folder;
    const auto dataset = makeFile(folder / "a.tif", {.columns = 400,
                                                     .rows = 300,
                                                     .type = rstPixelS16,
                                                     .left = 400000,
                                                     .bottom = 5200000,
                                                     .cellSize = 100,
                                                     .wkid = 32633,
                                                     .value = hills});
    // The hills rise by at most 300 / 40 = 7.5 per column and 200 / 30 = 6.7 per row. A tolerance
    // of 12 thus lets nearest neighbour pick the cell beside the expected one, while 2 holds the
    // interpolating methods to a fraction of a cell. The case of 50 by 35 pixels skips about eight
    // source cells from one pixel to the next.
    struct Case { rstResamplingTypes method; GDALResampleAlg gdal; double tolerance; int32_t columns = 350, rows = 250; };
    for (const Case& test : {Case{rstResampleNearest, GRA_NearestNeighbour, 12},
                             {rstResampleNearest, GRA_NearestNeighbour, 12, 50, 35},
                             {rstResampleBilinear, GRA_Bilinear, 2},
                             {rstResampleCubic, GRA_Cubic, 2}}) {
        // A new raster for each case, so that no size or method is left over from the previous
        // one.
        const auto raster = fullRaster(dataset.get());
        const auto props = query<IRasterProps>(raster);
        ASSERT_EQ(props->put_SpatialReference(spatialReference(4326).get()), S_OK);
        props->put_Width(test.columns);
        props->put_Height(test.rows);
        raster->put_ResampleMethod(test.method);
        const std::vector<double> own = readPixels(raster.get()), gdal = warpWithGdal(folder / "a.tif", 4326, props.get(), test.gdal);
        ASSERT_EQ(own.size(), gdal.size());
        size_t valid = 0, onlyOne = 0;
        double largest = 0;
        for (size_t i = 0; i < own.size(); ++i) {
            // The inequality is true when just one side has no value: NaN here, -1 from GDAL.
            // Pixels that are empty on both sides count neither as valid nor as different.
            if (std::isnan(own[i]) != (gdal[i] == -1)) ++onlyOne;
            else if (!std::isnan(own[i])) ++valid, largest = std::max(largest, std::fabs(own[i] - gdal[i]));
        }
        // Guards the checks below, which an almost empty result would pass. Of 350 * 250 = 87500
        // pixels, more than 78750 must have a value.
        EXPECT_GT(valid, own.size() * 9 / 10);
        EXPECT_LT(onlyOne, 40u) << test.method;  // pixels on the very edge
        EXPECT_LE(largest, test.tolerance) << test.method;
    }
}

// The centre of the image is the pole, where neighbouring pixels are half the world apart.
TEST(RasterXformer, ShowsTheWorldFromThePole) {
    const TemporaryFolder folder;
    const auto dataset = makeFile(folder / "a.tif", {.columns = 360,
                                                     .rows = 180,
                                                     .type = rstPixelS16,
                                                     .left = -180,
                                                     .bottom = -90,
                                                     .cellSize = 1,
                                                     .wkid = 4326,
                                                     .value = hills});
    const auto raster = fullRaster(dataset.get());
    const auto props = query<IRasterProps>(raster);
    ASSERT_EQ(props->put_SpatialReference(spatialReference(3031).get()), S_OK);
    props->put_Width(200);
    props->put_Height(200);
    const std::vector<double> own = readPixels(raster.get()),
                              gdal = warpWithGdal(folder / "a.tif", 3031, props.get(), GRA_NearestNeighbour);
    ASSERT_EQ(own.size(), gdal.size());
    size_t wrong = 0;
    // The negated comparison also counts NaN as wrong, since any comparison with NaN is false.
    // Writing > 12 instead would let missing pixels pass.
    for (size_t i = 0; i < own.size(); ++i) wrong += !(std::fabs(own[i] - gdal[i]) <= 12);
    // Up to 400 of the 40000 pixels may differ, which leaves room for the surroundings of the pole
    // and for the seam at 180 degrees.
    EXPECT_LT(wrong, own.size() / 100);
}

namespace {

// Each pixel contains the longitude of its centre.
ComPtr<IRasterDataset> makeLongitudes(double left, double right, double cellSize, int32_t wkid = 4326) {
    // Eighteen rows of 10 degrees reach from pole to pole. The cast truncates, so the span has to
    // be a whole multiple of cellSize. With left = 0 and cellSize = 10, column 18 holds 0 + 18.5 *
    // 10 = 185.
    return makeDataset({.columns = int32_t((right - left) / cellSize), .rows = 18, .type = rstPixelF64, .left = left, .bottom = -90,
                        .cellSize = cellSize, .cellHeight = 10, .wkid = wkid,
                        .value = [=](int32_t column, int32_t, int32_t) { return left + (column + 0.5) * cellSize; }});
}

// Gives the raster a view centred on the origin of the map, with the half sizes in units of wkid.
// The extent is set after the spatial reference it is expressed in. There are 18 rows, so on a map
// of degrees they coincide with those of makeLongitudes.
ComPtr<IRaster> worldMap(IRasterDataset* dataset, int32_t wkid, double halfWidth, double halfHeight, int32_t columns) {
    const auto raster = fullRaster(dataset);
    const auto props = need<IRasterProps>(raster);
    const auto reference = spatialReference(wkid);
    check(props->put_SpatialReference(reference.get()));
    check(props->put_Extent(makeEnvelope(-halfWidth, -halfHeight, halfWidth, halfHeight, reference.get()).get()));
    check(props->put_Width(columns));
    check(props->put_Height(18));
    return raster;
}

}

TEST(RasterXformer, ShowsAGridFrom0To360OnEveryMapOfTheWorld) {
    const auto grid = makeLongitudes(0, 360, 0.5);
    struct Map { int32_t wkid; double halfWidth, halfHeight; };
    // The half sizes are those of the whole world on each map: degrees for the first two, metres
    // for the others.
    for (const Map& map : {Map{4326, 180, 90}, {4269, 180, 90}, {3857, 20037508.3, 20037508.3}, {8857, 17243959, 8392927}})
        for (const int32_t columns : {36, 2000})
            for (const rstResamplingTypes method : {rstResampleNearest, rstResampleBilinear}) {
                const auto raster = worldMap(grid.get(), map.wkid, map.halfWidth, map.halfHeight, columns);
                check(raster->put_ResampleMethod(method));
                const std::vector<double> middle = readPixels(raster.get(), 0, 9, columns, 1);  // just south of the equator
                // Pixel i is centred on longitude (i + 0.5) * 360 / columns - 180, but the grid
                // counts from 0 to 360. The remainder removes whole turns: for i = 0 of 36 the map
                // says -175, a cell holding 185.25 differs by 360.25, and 0.25 is left. NaN counts
                // as wrong here too.
                size_t wrong = 0;
                for (int32_t i = 0; i < columns; ++i)
                    wrong += !(std::fabs(std::remainder(middle[size_t(i)] - ((i + 0.5) * 360 / columns - 180), 360)) < 1);
                // With 2000 columns the centres at -0.09 and 0.09 degrees lie between the cells
                // holding 359.75 and 0.25. A bilinear blend of these two is no longitude near 0,
                // so two such pixels also fit into the allowance.
                EXPECT_LE(wrong, 2u) << map.wkid << " " << columns << " " << method;  // on round maps the ends lie outside the Earth
            }

    // With wkid 0 the view has to work from the coordinates alone. The first two pixels are
    // centred on -175 and -165, which the grid holds as 185 and 195.
    const auto named = worldMap(makeLongitudes(0, 360, 10, 0).get(), 4326, 180, 90, 36);  // many files leave the coordinate system out
    EXPECT_THAT(readPixels(named.get(), 0, 0, 2, 1), testing::ElementsAre(185, 195));
}

// The world covers few pixels, and there is nothing around it.
TEST(RasterXformer, ShowsTheWorldFromAfarWithoutDelay) {
    // The view is 6e8 m wide at 300 pixels, so each pixel covers 2000 km and the Earth only about
    // a dozen of them across.
    const auto raster = worldMap(makeLongitudes(-180, 180, 10).get(), 3035, 3e8, 2e8, 300);
    // Replaces the 18 rows of worldMap, which makes the pixels square: 4e8 m / 200 = 2000 km.
    check(need<IRasterProps>(raster)->put_Height(200));
    // Measures processor time rather than elapsed time, so that waiting for other programs does
    // not count.
    const auto measure = [&] {
        const std::clock_t start = std::clock();
        readPixels(raster.get());
        return std::clock() - start;
    };
    // The smaller of two runs leaves out what only the first read has to prepare. It must be taken
    // before the tolerance is changed below, since both measurements use the same raster.
    const std::clock_t usual = std::min(measure(), measure());
    ComPtr<IRasterXformer> xformer;
    check(need<IRaster2>(raster)->get_RasterXformer(&xformer));
    check(xformer->put_ApproximationTolerance(0));
    // Comparing with a second measurement instead of a fixed time keeps the test independent of
    // the speed of the machine.
    EXPECT_LT(usual, 4 * measure());  // each pixel on its own
}

namespace {

// A bent image with a ridge between the nodes of the first steps. It counts the points that are transformed.
class BentXform final : public PlainXform<BentXform, IGeodataXform> {
public:
    static constexpr GUID classId{};
    // Shared by all objects of the class, so it counts however many of them the raster works with.
    // A test has to reset it before the read it wants to measure.
    static inline int32_t sought = 0;

    HRESULT get_IsIdentity(VARIANT_BOOL* identity) override { return answer(false, identity); }
    // Only x is moved, by an amount that depends on y alone, so the two directions undo each other
    // exactly. At y = 510 the forward direction subtracts 3.6 + 6 = 9.6 and the other one adds it
    // again. Points are counted in both directions.
    HRESULT Transform(norvTransformDirection direction, int32_t count, WKSPoint* points) override {
        for (int32_t i = 0; i < count; ++i) points[i].x += (direction == norvTransformForward ? -1 : 1) * bend(points[i].y);
        sought += count; return S_OK;
    }
    // Objects have no state of their own, so any two are equal and there is nothing to save or
    // load.
    bool sameParameters(const BentXform&) const { return true; }
    HRESULT saveParameters(IStream*) const { return S_OK; }
    HRESULT loadParameters(IStream*) { return S_OK; }

    // A parabola that reaches 13.9 at y = 1000, plus a ridge 6 high at y = 510 that falls to half
    // its height about 59 units to either side. A coarse interpolation follows the parabola well
    // but can step over the ridge.
    static double bend(double y) { return y * y / 72000 + 6 * std::exp(-(y - 510) * (y - 510) / 5000); }
};

}

// Two demands that pull against each other: few points may be transformed, yet the ridge of
// BentXform must not be missed.
TEST(RasterXformer, SeeksFewPlacesInViewsFromAfar) {
    const auto raster = makeRaster({.columns = 1000, .rows = 1000, .type = rstPixelS16,
                                    .value = [](int32_t column, int32_t, int32_t) { return column; }});
    // Each of the 50 by 50 view pixels covers 20 by 20 image pixels.
    constexpr int32_t side = 50, cell = 1000 / side;
    const auto props = need<IRasterProps>(raster);
    check(need<IRaster2>(raster)->put_GeodataXform(makeObject<BentXform>().get()));
    check(props->put_Extent(makeEnvelope(0, 0, 1000, 1000).get()));
    check(props->put_Width(side));
    check(props->put_Height(side));
    // Setting the transform and the extent may already transform points, so counting starts just
    // before the read.
    BentXform::sought = 0;
    const std::vector<double> values = readPixels(raster.get());
    // Fewer than 625 points for 2500 pixels, so most positions have to be interpolated.
    EXPECT_LT(BentXform::sought, side * side / 4);
    for (int32_t i = 0; i < side * side; ++i) {
        // The place in the image that belongs to the centre of pixel i. Rows run downwards, hence
        // 1000 minus the row's offset. For i = 0 the centre is x = 10, y = 990, and the bend of
        // 13.6 leads to 23.6.
        const double x = (i % side + 0.5) * cell + BentXform::bend(1000 - (i / side + 0.5) * cell);
        if (std::fabs(x - 1000) < cell) continue;  // the edge itself
        // A value is the number of its column, whose centre lies 0.5 further right. The tolerance
        // is a tenth of a view pixel for the position plus half an image pixel for picking the
        // nearest one, 2.5 in all. Right of 1000 the image has ended and the pixel must be empty.
        EXPECT_TRUE(x > 1000 ? std::isnan(values[size_t(i)]) : std::fabs(values[size_t(i)] + 0.5 - x) <= 0.1 * cell + 0.5) << i;
    }
}

// A camera 200 m above flat land shows the roof of a tower of 40 m displaced. The tower is between the nodes of the coarse grid.
TEST(RasterXformer, SeesTowersOfTheHeights) {
    constexpr int32_t side = 400;
    const auto reference = spatialReference(32633);
    const auto camera = makePoint(side / 2, side / 2, reference.get());
    const auto film = create<IPolynomialXform>(CLSID_PolynomialXform);
    const auto frame = create<IFrameXform>(CLSID_FrameXform);
    check(camera->put_Z(200));
    // Moves the origin of the picture from its corner to its centre, below the camera. With a
    // focal length of 200 at a height of 200, one film unit is one metre on the ground.
    check(film->DefineFromEnvelopes(makeEnvelope(0, 0, side, side).get(), makeEnvelope(-200, -200, 200, 200).get()));
    check(need<IGeodataXform>(frame)->putref_SpatialReference(reference.get()));
    check(frame->putref_CameraPosition(camera.get()));
    check(frame->put_FocalLength(200));
    check(frame->putref_InteriorOrientation(need<IGeodataXform>(film).get()));
    // The tower covers x from 340 to 350 and y from 220 to 230: columns 68 and 69 of 5 m, and rows
    // 34 and 35 counted from the top at 400.
    const auto heights = makeRaster({.columns = 80, .rows = 80, .type = rstPixelF32, .cellSize = 5, .wkid = 32633,
                                     .value = [](int32_t column, int32_t row, int32_t) {
                                         return (column == 68 || column == 69) && (row == 34 || row == 35) ? 40 : 0;
                                     }});
    check(need<ISensorXform>(frame)->putref_DEM(heights.get()));
    const auto raster = makeRaster({.columns = side, .rows = side, .type = rstPixelS16,
                                    .value = [](int32_t column, int32_t, int32_t) { return column; }});
    check(need<IRaster2>(raster)->put_GeodataXform(need<IGeodataXform>(frame).get()));
    check(need<IRasterProps>(raster)->put_Extent(makeEnvelope(0, 0, side, side, reference.get()).get()));
    check(need<IRasterProps>(raster)->put_Width(side));
    check(need<IRasterProps>(raster)->put_Height(side));
    const std::vector<double> seen = readPixels(raster.get());
    // Pixel 345 is centred 145.5 m east of the camera. The roof is only 160 m below it, so it
    // appears at 145.5 * 200 / 160 = 181.9 from the centre, in column 381.9 of the picture.
    EXPECT_NEAR(seen[175 * side + 345], 200 + 145.5 * 200 / (200 - 40), 1);
    // On flat land the picture and the map coincide, so the tower must not disturb pixels that are
    // not on it.
    EXPECT_NEAR(seen[175 * side + 300], 300, 1);
}

// On maps whose longitudes begin elsewhere: a whole row of pixels, and single ones at both of its ends.
TEST(RasterXformer, WritesWhereTheMapShowsIt) {
    std::vector<double> row(36);
    for (size_t i = 0; i < row.size(); ++i) row[i] = double(i);
    for (const int32_t wkid : {4326, 4269})
        for (const auto& [left, right] : {std::pair{0., 360.}, {-180., 180.}, {160., 200.}}) {
            // The grid from 160 to 200 covers just four columns of the map, two at each end,
            // because it crosses 180 degrees. All others are empty.
            const auto grid = makeLongitudes(left, right, 10);
            const auto raster = worldMap(grid.get(), wkid, 180, 90, 36);
            // Serves as the expectation for pixels that are not written, and tells which ones the
            // grid does not cover.
            const std::vector<double> before = readPixels(raster.get());
            // Writes the lowest row in one piece. This has to succeed even where the grid covers
            // only part of the row.
            ASSERT_EQ(need<IRasterEdit>(raster)->Write(makePnt(0, 17).get(), makeBlock(1, 36, 1, rstPixelF64, row).get()), S_OK);
            const auto edit = need<ITransactionalRasterEdit>(raster);
            check(edit->Enable(1));
            check(edit->Begin());
            // Columns 0 and 35 touch the 180th meridian from either side. They are neighbours in
            // the grid from 0 to 360 but opposite ends of the one from -180.
            for (const int32_t column : {0, 35}) ASSERT_EQ(edit->SetPixelValue(column, 3, Variant(-1)), S_OK);
            edit->End();
            const std::vector<double> after = readPixels(raster.get());
            size_t wrong = 0;
            for (size_t i = 0; i < after.size(); ++i) {
                // Row 17 holds the block, the two ends of row 3 hold -1, and the rest is
                // unchanged. Pixels outside the grid are tested separately in the next line,
                // because NaN differs from every expected value.
                const double expected = i / 36 == 17 ? row[i % 36] : i == 3 * 36 || i == 3 * 36 + 35 ? -1 : before[i];
                wrong += std::isnan(before[i]) ? !std::isnan(after[i]) : after[i] != expected;
            }
            EXPECT_EQ(wrong, 0u) << wkid << " " << left;
        }

    const auto resampled = worldMap(makeLongitudes(0, 360, 30).get(), 4269, 180, 90, 4);  // its cells hit the centre of every third pixel
    // A map pixel of 90 degrees spans three cells of 30. Although its centre is that of a cell,
    // writing it would leave the cells beside it unchanged, so it has to be refused.
    EXPECT_EQ(need<IRasterEdit>(resampled)->Write(makePnt(0, 0).get(), makeBlock(1, 1, 1, rstPixelF64, {1}).get()), E_INVALIDARG);
}

// Many grids have the centre of a cell, not its edge, on the first longitude.
TEST(RasterXformer, KeepsTheCellsOfGridsRoundTheWorld) {
    for (const double left : {0., -5., -185., -180., -180.1})
        for (const int32_t wkid : {4326, 4269}) {
            // The left edges put the seam on a cell's edge (0, -180), in the middle of a cell (-5,
            // -185) or slightly off an edge (-180.1).
            const auto raster = fullRaster(makeLongitudes(left, left + 360, 10).get());
            const auto props = need<IRasterProps>(raster);
            ComPtr<IEnvelope> extent;
            WKSEnvelope box;
            ASSERT_EQ(props->put_SpatialReference(spatialReference(wkid).get()), S_OK);
            check(props->get_Extent(&extent));
            check(extent->QueryWKSEnvelope(&box));
            // The view may begin at most half a cell away from -180. It is moved by whole cells
            // only: a grid from -5 has edges at -185 and -175 but none at -180.
            EXPECT_LE(std::fabs(box.xmin + 180), 5) << left;
            const std::vector<double> row = readPixels(raster.get(), 0, 0, 36, 1);
            // Each pixel must show the cell with the same centre, up to whole turns. The narrow
            // tolerance rules out any shift or blending.
            for (int32_t i = 0; i < 36; ++i)
                EXPECT_NEAR(std::remainder(row[size_t(i)] - (box.xmin + 10 * i + 5), 360), 0, 1e-6) << left << " " << wkid;
            // Writing is accepted only if pixels and cells correspond one to one, so this also
            // shows that the grid was kept. The values are those just read.
            EXPECT_EQ(need<IRasterEdit>(raster)->Write(makePnt(0, 0).get(), makeBlock(1, 36, 1, rstPixelF64, row).get()), S_OK) << left;
        }
}

TEST(RasterXformer, ShowsTheExtentThatIsAskedFor) {
    const auto raster = fullRaster(makeLongitudes(0, 360, 10).get());
    const auto props = need<IRasterProps>(raster);
    // The extent straddles the edge of the grid at 0. Four pixels of 10 degrees are centred on
    // -15, -5, 5 and 15, of which the first two are stored as 345 and 355.
    check(props->put_Extent(makeEnvelope(-20, -90, 20, 90, spatialReference(4326).get()).get()));
    check(props->put_Width(4));
    EXPECT_THAT(readPixels(raster.get(), 0, 0, 4, 1), testing::ElementsAre(345, 355, 5, 15));
}

TEST(RasterXformer, PastesAcrossTheFirstLongitude) {
    const auto grid = makeLongitudes(0, 360, 60);
    // The left cell, from -60 to 0, holds -1 and belongs to the last cell of the grid, from 300 to
    // 360. The right one holds -2 and belongs to the first.
    const auto patch = makeDataset({.columns = 2, .rows = 18, .type = rstPixelF64, .left = -60, .bottom = -90, .cellSize = 60,
                                    .cellHeight = 10, .wkid = 4326, .value = [](int32_t column, int32_t, int32_t) { return -1 - column; }});
    const auto edit = need<ITransactionalRasterEdit>(fullRaster(grid.get()));
    check(edit->Enable(1));
    check(edit->Begin());
    ASSERT_EQ(edit->CopyFrom(fullRaster(patch.get()).get()), S_OK);
    check(edit->End());
    // Read through a new raster, so the values must have reached the dataset and not just the
    // raster that was edited.
    EXPECT_THAT(readPixels(fullRaster(grid.get()).get(), 0, 0, 6, 1), testing::ElementsAre(-2, 90, 150, 210, 270, -1));
}

// Its pixel coordinates are not degrees, although the spatial reference says so.
TEST(RasterXformer, SavesAPictureWiderThanTheWorld) {
    const TemporaryFolder folder;
    const auto raster = makeRaster({.columns = 800, .rows = 2, .type = rstPixelU16});
    check(need<IRasterProps>(raster)->put_SpatialReference(spatialReference(4326).get()));
    ComPtr<IDataset> saved;
    ASSERT_EQ(need<ISaveAs>(raster)->SaveAs(L"a.tif"_bstr, openFolder(folder.path()).get(), L"TIFF"_bstr, &saved), S_OK);
    // Were the 800 columns taken for degrees, they would be wrapped or cut at 360. The saved file
    // has to repeat them all.
    EXPECT_EQ(pixels(need<IUnknown>(saved).get()), pixels(raster.get()));
}

TEST(RasterXformer, ReadsRotatedPicturesOnTheMap) {
    const TemporaryFolder folder;
    GDALAllRegister();
    double geo[6] = {100, 0, 10, 200, 10, 0};  // columns run to the north, rows to the east
    GDALDatasetH file = GDALCreate(GDALGetDriverByName("GTiff"), (folder / "a.tif").c_str(), 3, 2, 1, GDT_Byte, nullptr);
    uint8_t values[] = {1, 2, 3, 4, 5, 6};
    GDALSetGeoTransform(file, geo);
    ASSERT_EQ(GDALRasterIO(GDALGetRasterBand(file, 1), GF_Write, 0, 0, 3, 2, values, 3, 2, GDT_Byte, 0, 0), CE_None);
    GDALClose(file);
    const auto raster = fullRaster(openDataset(folder / "a.tif").get());
    const auto props = query<IRasterProps>(raster);
    // The picture has 3 columns and 2 rows, but on the map it is 2 pixels wide and 3 high.
    props->put_Width(2);
    props->put_Height(3);
    // The northernmost row shows the last picture column, 3 from the first row and 6 from the
    // second, since y grows with the column and x with the row.
    EXPECT_EQ(pixels(raster.get()), "3 6 / 2 5 / 1 4");
}

// One without a pyramid.
TEST(RasterXformer, ShowsPixelsOfALargeImageWhereGdalDoes) {
    const TemporaryFolder folder;
    GDALAllRegister();
    // 4200 / 590 is about 7.12, not a whole number, so the picked pixels are unevenly spaced and
    // the rounding of positions matters.
    constexpr int32_t side = 4200, few = 590;
    std::vector<uint8_t> values(size_t(side) * side);
    std::vector<double> expected(size_t(few) * few);
    // Neighbours differ by 7 along a row and 13 down a column, modulo 256, so picking the pixel
    // beside the right one changes the value.
    for (size_t i = 0; i < values.size(); ++i) values[i] = uint8_t(i % side * 7 + i / side * 13);
    GDALDatasetH file = GDALCreate(GDALGetDriverByName("GTiff"), (folder / "a.tif").c_str(), side, side, 1, GDT_Byte, nullptr);
    GDALRasterBandH band = GDALGetRasterBand(file, 1);
    ASSERT_EQ(GDALRasterIO(band, GF_Write, 0, 0, side, side, values.data(), side, side, GDT_Byte, 0, 0), CE_None);
    // Reading into a smaller buffer makes GDAL pick nearest pixels, which gives the expected
    // result directly.
    ASSERT_EQ(GDALRasterIO(band, GF_Read, 0, 0, side, side, expected.data(), few, few, GDT_Float64, 0, 0), CE_None);
    GDALClose(file);
    const auto raster = fullRaster(openDataset(folder / "a.tif").get());
    check(need<IRasterProps>(raster)->put_Width(few));
    check(need<IRasterProps>(raster)->put_Height(few));
    // Compared as a whole, because a failing EXPECT_EQ would try to print the vectors of 348100
    // values.
    EXPECT_TRUE(readPixels(raster.get()) == expected);
}

// The row crosses the image from corner to corner, which does not fit into memory.
TEST(RasterXformer, ReadsAWholeRowOfALargeTurnedImage) {
    const TemporaryFolder folder;
    GDALAllRegister();
    constexpr int32_t side = 50000, middle = side / 2;
    // Tiles that are never written take no space in a sparse file and read as 0, so an image of
    // 2.5 billion pixels can be created quickly. The options are arrays because GDALCreate takes
    // pointers to non-constant text.
    char tiled[] = "TILED=YES", sparse[] = "SPARSE_OK=TRUE", large[] = "BLOCKXSIZE=1024", high[] = "BLOCKYSIZE=1024";
    char* options[] = {tiled, sparse, large, high, nullptr};
    // x is column plus row and y is row minus column, a turn by 45 degrees. The middle row of the
    // map, y = 0, therefore follows the diagonal of the image.
    double geo[6] = {0, 1, 1, 0, -1, 1};
    uint8_t value = 7;
    GDALDatasetH file = GDALCreate(GDALGetDriverByName("GTiff"), (folder / "a.tif").c_str(), side, side, 1, GDT_Byte, options);
    GDALSetGeoTransform(file, geo);
    // GDAL spreads the single value over a square of 40 by 40 pixels that begins at the centre,
    // where the middle row passes through its diagonal.
    ASSERT_EQ(GDALRasterIO(GDALGetRasterBand(file, 1), GF_Write, middle, middle, 40, 40, &value, 1, 1, GDT_Byte, 0, 0), CE_None);
    GDALClose(file);
    const auto raster = fullRaster(openDataset(folder / "a.tif").get());
    int32_t columns = 0, rows = 0;
    query<IRasterProps>(raster)->get_Width(&columns);
    query<IRasterProps>(raster)->get_Height(&rows);
    // The second read starts at the centre, where the square begins, and must agree with the same
    // part of the whole row.
    const auto row = readPixels(raster.get(), 0, rows / 2, columns, 1), part = readPixels(raster.get(), columns / 2, rows / 2, 100, 1);
    EXPECT_GT(std::count(row.begin(), row.end(), 7), 20);
    EXPECT_TRUE(std::equal(part.begin(), part.end(), row.begin() + columns / 2));
}

TEST(RasterXformer, TakesAllPixelsIntoASingleCell) {  // whose centre is that of a pixel
    const auto raster = makeRaster({.columns = 3, .rows = 3, .values = {10, 10, 10, 10, 100, 10, 10, 10, 10}});
    raster->put_ResampleMethod(rstResampleAverage);
    query<IRasterProps>(raster)->put_Width(1);
    query<IRasterProps>(raster)->put_Height(1);
    // The mean of all nine pixels is (8 * 10 + 100) / 9 = 20. Taking only the pixel at the common
    // centre would give 100.
    EXPECT_EQ(pixels(raster.get()), "20");
}

// Beyond the pole there is nothing, but the row next to it is complete.
TEST(RasterXformer, ReadsUpToThePole) {
    const auto raster = makeRaster({.columns = 80, .rows = 80, .left = -4e5, .bottom = -4e5, .cellSize = 1e4, .wkid = 3031});
    const auto props = query<IRasterProps>(raster);
    ASSERT_EQ(props->put_SpatialReference(spatialReference(4326).get()), S_OK);
    // Two rows of one degree, centred on latitudes -89.5 and -90.5. The second latitude does not
    // exist, so its 36 pixels, from index 36 on, must be empty.
    ASSERT_EQ(props->put_Extent(makeEnvelope(-180, -91, 180, -89, spatialReference(4326).get()).get()), S_OK);
    props->put_Width(36);
    props->put_Height(2);
    const std::vector<double> values = readPixels(raster.get());
    for (size_t i = 0; i < values.size(); ++i) EXPECT_EQ(std::isnan(values[i]), i >= 36) << i;
}

// Many threads share the work on a large block.
TEST(RasterXformer, LargeBlocksAreLikeSmallOnes) {
    const auto dataset = makeDataset({.columns = 500,
                                      .rows = 500,
                                      .type = rstPixelF32,
                                      .left = 400000,
                                      .bottom = 5200000,
                                      .cellSize = 100,
                                      .wkid = 32633,
                                      .value = [](int32_t column, int32_t row, int32_t band) {
                                          // Scatters empty patches of 5 by 3 cells over the image,
                                          // so that the handling of missing neighbours is compared
                                          // as well.
                                          return (column / 5 + row / 3) % 7 ? hills(column, row, band) : NAN;
                                      }});
    const auto raster = fullRaster(dataset.get());
    const auto props = query<IRasterProps>(raster);
    // Neither size is a multiple of 50: the last strip has only 13 rows, which is why its height
    // is limited below.
    constexpr int32_t columns = 701, rows = 613, few = 50;
    ASSERT_EQ(props->put_SpatialReference(spatialReference(4326).get()), S_OK);
    props->put_Width(columns);
    props->put_Height(rows);
    // Cubic interpolation needs cells beyond a strip's own edge. A strip that did not fetch them
    // would differ from the whole at its first and last rows.
    raster->put_ResampleMethod(rstResampleCubic);
    const std::vector<double> whole = readPixels(raster.get());
    for (int32_t row = 0; row < rows; row += few) {
        const std::vector<double> part = readPixels(raster.get(), 0, row, columns, std::min(few, rows - row));
        for (size_t i = 0; i < part.size(); ++i) {
            const double value = whole[size_t(row) * columns + i];
            // Empty pixels must be the same in both. Values may differ slightly, since positions
            // can be approximated from other nodes in a smaller block.
            ASSERT_TRUE(std::isnan(part[i]) ? std::isnan(value) : std::fabs(part[i] - value) < 1) << row << ' ' << i;
        }
    }
}

// On a slope of 10 per cell.
TEST(RasterXformer, TilesFitTogether) {
    const auto raster = makeRaster({.columns = 400, .rows = 300, .type = rstPixelF64, .left = 10, .bottom = 45, .cellSize = 0.0003,
                                    .wkid = 4326, .value = [](int32_t column, int32_t row, int32_t) { return 10 * (column + row); }});
    const auto props = need<IRasterProps>(raster);
    constexpr int32_t side = 32;
    int32_t columns = 0, rows = 0;
    double largest = 0;
    ASSERT_EQ(props->put_SpatialReference(spatialReference(3857).get()), S_OK);
    check(raster->put_ResampleMethod(rstResampleBilinear));
    check(props->get_Width(&columns));
    check(props->get_Height(&rows));
    const std::vector<double> whole = readPixels(raster.get());
    // Only complete tiles are compared. What remains at the right and lower edges is left out.
    for (int32_t top = 0; top + side <= rows; top += side)
        for (int32_t left = 0; left + side <= columns; left += side) {
            const std::vector<double> tile = readPixels(raster.get(), left, top, side, side);
            for (int32_t i = 0; i < side * side; ++i)
                largest = std::max(largest, std::fabs(tile[size_t(i)] - whole[size_t((top + i / side) * columns + left + i % side)]));
        }
    // At 10 per cell, 0.05 along one axis is a shift of 0.005 cells, far less than would show as a
    // seam between tiles.
    EXPECT_LT(largest, 0.05);
}

// Trackers may serve one thread only.
TEST(RasterXformer, SavesAreCancelledOnTheirOwnThread) {
    class Tracker final : public ComObject<Tracker, ITrackCancel> {
    public:
        // Agrees twice and refuses from the third call on. A call from another thread is
        // remembered for good, so one is enough to fail the test.
        HRESULT Continue(VARIANT_BOOL* goOn) override {
            isElsewhere = isElsewhere || std::this_thread::get_id() != own;
            return answer(++asked < 3, goOn);
        }
        HRESULT get_Progressor(IUnknown** progressor) override { return answer(ComPtr<IUnknown>(), progressor); }
        HRESULT put_Progressor(IUnknown*) override { return S_OK; }
        // Atomic because the calls this test looks for would come from other threads, possibly at
        // once.
        std::atomic<bool> isElsewhere = false;
        std::atomic<int> asked = 0;
    private:
        // Taken when the object is made, which is on the thread that also starts the save.
        const std::thread::id own = std::this_thread::get_id();
    };
    const TemporaryFolder folder;
    const auto raster = makeRaster({.columns = 1000, .rows = 2000, .left = 400000, .bottom = 5200000, .cellSize = 100, .wkid = 32633});
    ASSERT_EQ(query<IRasterProps>(raster)->put_SpatialReference(spatialReference(4326).get()), S_OK);
    raster->put_ResampleMethod(rstResampleCubic);
    const auto tracker = makeObject<Tracker>();
    // The save is not handed the tracker as an argument, so this object has to exist until the
    // call has returned.
    const ScopedOperation operation(tracker.get());
    ComPtr<IRasterDataset> saved;
    EXPECT_EQ(query<ISaveAs2>(raster)->SaveAsRasterDataset(L"a.tif"_bstr, openFolder(folder.path()).get(), L"TIFF"_bstr,
                                                           create<IRasterStorageDef>(CLSID_RasterStorageDef).get(), &saved),
              RASTER_E_CANCELLED);
    // Exactly three: after the refusal the save must not ask again.
    EXPECT_EQ(tracker->asked, 3);
    EXPECT_FALSE(tracker->isElsewhere);
}

TEST(RasterXformer, LabelsAreNeverMixed) {
    const auto dataset = makeDataset({.columns = 2, .rows = 1, .values = {10, 20}});
    const auto band = bandOf(dataset);
    // Set before the raster is made from the dataset. It must prevail over the bilinear method
    // chosen below.
    band->put_RepresentationType(rstRepresentationThematic);
    const auto raster = fullRaster(dataset.get());
    raster->put_ResampleMethod(rstResampleBilinear);
    query<IRasterProps>(raster)->put_Width(6);
    query<IRasterProps>(raster)->put_Height(1);
    // Bilinear interpolation would give about 13.3 and 16.7 for the two pixels in the middle,
    // which are no labels of the image.
    EXPECT_EQ(pixels(raster.get()), "10 10 10 20 20 20");
}

TEST(RasterCursor, WalksBlocksCutToTheRaster) {
    const auto raster = makeRaster({.columns = 5, .rows = 3});
    ComPtr<IRasterCursor> cursor;
    ASSERT_EQ(query<IRaster2>(raster)->CreateCursorEx(makePnt(3, 2).get(), &cursor), S_OK);
    std::string seen;
    HRESULT more = S_OK;
    // The cursor stands on its first block from the start, so Next is called only after a block
    // has been read. S_FALSE reports the end.
    for (; more == S_OK; more = cursor->Next(0)) {
        ComPtr<IPixelBlock> block;
        ASSERT_EQ(cursor->get_PixelBlock(&block), S_OK);
        seen += "[" + pixelsOfBlock(block.get()) + "]";
    }
    EXPECT_EQ(more, S_FALSE);
    // Blocks go from left to right, then down. Of 3 by 2 pixels each, those at the right keep 2
    // columns and those at the bottom 1 row.
    EXPECT_EQ(seen, "[0 1 2 / 10 11 12][3 4 / 13 14][20 21 22][23 24]");
}

TEST(RasterQueryParser, TestsProperties) {
    const auto raster = makeRaster({.columns = 5, .bands = 3});
    query<IRasterKeyProperties>(raster)->SetProperty(L"SensorName"_bstr, Variant(L"It's one"));
    ComPtr<IRasterQueryParser> parser;
    ASSERT_EQ(HxCreateInstance(CLSID_RasterQueryParser, parser), S_OK);
    struct Case { const wchar_t* text; HRESULT expected; };
    // Names and texts are compared without regard to case, and a doubled quote stands for a single
    // one. A condition on a property the raster lacks is not met, nor is a text that cannot be
    // parsed.
    for (const Case& test : {Case{L"bandcount = 3", S_OK},
                             {L"BandCount <> 3 OR Columns >= 5", S_OK},
                             {L"NOT (BandCount = 3 AND Columns < 6)", S_FALSE},
                             {L"SensorName = 'it''s ONE'", S_OK},
                             {L"CloudCover < 10", S_FALSE},
                             {L"BandCount =", S_FALSE},
                             {L"(BandCount = 3", S_FALSE},
                             {L"", S_FALSE}}) {
        // The result is not checked here, as some texts are broken on purpose. What counts is that
        // Test then answers S_FALSE.
        parser->Parse(BString(test.text));
        EXPECT_EQ(parser->Test(query<IUnknown>(raster).get()), test.expected) << String(test.text).ToUtf8();
    }
}

TEST(RasterQueryParser, TakesLongAndBrokenTexts) {
    const auto raster = makeRaster({.bands = 3});
    ComPtr<IRasterQueryParser> parser;
    ASSERT_EQ(HxCreateInstance(CLSID_RasterQueryParser, parser), S_OK);
    String text = L"BandCount = 3";
    // Makes 20001 conditions in a row. A parser that went one call deeper for each of them could
    // exhaust the stack, and one that copied the rest of the text each time would take too long.
    for (int i = 0; i < 20000; ++i) text += L" AND BandCount = 3";
    const std::clock_t start = std::clock();
    EXPECT_EQ(parser->Parse(BString(text)), S_OK);
    EXPECT_LT(std::clock() - start, CLOCKS_PER_SEC);
    EXPECT_EQ(parser->Test(query<IUnknown>(raster).get()), S_OK);
    // The quote is never closed, so the text ends in the middle of a value.
    EXPECT_EQ(parser->Parse(L"A='x"_bstr), E_INVALIDARG);
}

}
