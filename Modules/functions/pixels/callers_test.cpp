// Functions of the library that use these raster functions.
#include <cmath>
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"
#include "pixelops/pixelops.h"
#include "util/util.h"

inline namespace tessarin {

using namespace testing_support;

// Bands 1 to 3 stretched from 0-5 to 0-255: 0 255 51 51, 0 255 102 102 and 0 255 153 153. Their sum by weight is 0 255 93 93, with a mean
// of 110.25.
TEST(FunctionCallers, GammaOfAStretchedImage) {
    // The values are listed band by band. Band 0, with its four nines, isn't among the bands
    // chosen below, so it must not influence the result. In the others, 0 and 5 fix the range,
    // which gives a scale of 51.
    const auto image = makeRaster({.columns = 2, .rows = 2, .bands = 4, .type = rstPixelS16,
                                   .values = {9, 9, 9, 9, 0, 5, 1, 1, 0, 5, 2, 2, 0, 5, 3, 3}});
    const auto bands = create<ILongArray>(CLSID_LongArray);
    for (const int32_t band : {1, 2, 3}) bands->Add(band);
    // The mean named above is (0 + 255 + 93 + 93) / 4 = 110.25. The tolerance is narrow enough to
    // notice if the stretched values were not rounded the same way.
    EXPECT_NEAR(ComputeGamma(query<IRasterBandCollection>(image).get(), bands.get(), 0), 1.222876, 1e-6);
}

TEST(FunctionCallers, ClipADatasetToAPolygon) {
    const auto dataset = makeDataset({.columns = 5, .rows = 4, .type = rstPixelS16, .wkid = 3857});
    const auto triangle = create<IPointCollection>(CLSID_Polygon);
    for (const WKSPoint& corner : {WKSPoint{1, -2}, {9, -2}, {1, 3}}) triangle->AddPoint(makePoint(corner.x, corner.y).get());
    need<IGeometry>(triangle)->putref_SpatialReference(spatialReference(3857).get());
    ComPtr<IFunctionRasterDataset> clipped;
    ComPtr<IEnvelope> extent;
    ASSERT_EQ(ClipDataset(dataset.get(), need<IGeometry>(triangle).get(), &clipped), S_OK);
    need<IGeoDataset>(clipped)->get_Extent(&extent);
    // The overlap of the two envelopes: the triangle reaches from 1 to 9 and from -2 to 3, the
    // dataset from 0 to 5 and from 0 to 4. The dataset's top row and first column drop out.
    EXPECT_EQ(extentText(extent.get()), "1 0 5 3");
    // A cell stays if its centre lies inside. In the first row the centre at 1.5 is left of 1.8,
    // but the one at 2.5 isn't; in the last row the centres from 1.5 to 4.5 are all left of 5.
    EXPECT_EQ(pixels(clipped.get()), "11 . . . / 21 22 . . / 31 32 33 34");  // row by row the line meets x = 1.8, 3.4 and 5
}

TEST(FunctionCallers, ClipADatasetToAPolygonInDegrees) {
    // The cell size is the length of a degree on the equator in this map's metres, so the columns
    // span the longitudes 0 to 4. The square from 1 to 3 degrees has to keep columns 1 and 2,
    // although it comes in another spatial reference.
    const auto dataset = makeDataset({.columns = 4, .rows = 1, .cellSize = 111319.49, .wkid = 3857});
    const auto square = create<IPointCollection>(CLSID_Polygon);
    for (const WKSPoint& corner : {WKSPoint{1, 0}, {3, 0}, {3, 1}, {1, 1}}) square->AddPoint(makePoint(corner.x, corner.y).get());
    need<IGeometry>(square)->putref_SpatialReference(spatialReference(4326).get());
    ComPtr<IFunctionRasterDataset> clipped;
    ASSERT_EQ(ClipDataset(dataset.get(), need<IGeometry>(square).get(), &clipped), S_OK);
    EXPECT_EQ(pixels(clipped.get()), "1 2");
}

// The centre of each column's ten degrees: from 5 to 355.
TEST(FunctionCallers, TakeGridsInLongitudesFrom0To360) {
    const auto world = makeDataset({.columns = 36, .rows = 2, .type = rstPixelS16, .left = 0, .bottom = -10, .cellSize = 10, .wkid = 4326,
                                    .value = [](int32_t column, int32_t, int32_t) { return 10 * column + 5; }});
    const struct {
        double west, east;
        const char* expected;
    } clips[] = {{-100, -80, "265 275"}, {-20, 20, "345 355"}, {260, 280, "265 275"}};
    // West of Greenwich, 360 has to be added to find the columns: -100 to -80 becomes 260 to 280,
    // which is columns 26 and 27 with the values 265 and 275. The last clip names the same area
    // directly. The middle one crosses longitude 0, so it needs columns from both ends of the
    // grid.
    for (const auto& [west, east, expected] : clips) {
        const auto area = create<IRectangleShape>(CLSID_Polygon);
        check(area->SetRectangle(makeEnvelope(west, -10, east, 10, spatialReference(4326).get()).get()));
        check(need<IGeometry>(area)->putref_SpatialReference(spatialReference(4326).get()));
        ComPtr<IFunctionRasterDataset> clipped;
        ASSERT_EQ(ClipDataset(world.get(), need<IGeometry>(area).get(), &clipped), S_OK) << west;
        // The text is searched and not compared as a whole, because the clip may contain further
        // columns.
        EXPECT_NE(pixels(clipped.get()).find(expected), std::string::npos) << west << ": " << pixels(clipped.get());
        // Both sides are truth values: the clip across longitude 0 must begin with the columns 5
        // and 15, and the other two must not.
        EXPECT_EQ(pixels(clipped.get()).find("5 15 ") == 0, west == -20) << pixels(clipped.get());  // at the grid's other end as well
    }

    double height = 0;
    ASSERT_EQ(GetZ(fullRaster(world.get()).get(), makePoint(-89.5, 1, spatialReference(4326).get()).get(), false, &height), S_OK);
    // Longitude -89.5 is 270.5, between the column centres 265 and 275. As the values equal the
    // longitudes, interpolation gives 270.5, while the nearest cell would give 275 and miss the
    // tolerance.
    EXPECT_NEAR(height, 270.5, 0.6);
    const auto map = fullRaster(world.get());
    const auto grid = need<IRasterProps>(map);
    constexpr double degree = 111319.49079327357;
    check(grid->put_SpatialReference(spatialReference(3857).get()));
    // The same grid read on a map in metres. Four columns from -100 to -60 degrees are ten degrees
    // wide each, so they coincide with the grid's columns 26 to 29.
    check(grid->put_Extent(makeEnvelope(-100 * degree, 0, -60 * degree, 10 * degree, spatialReference(3857).get()).get()));
    check(grid->put_Width(4));
    check(grid->put_Height(1));
    EXPECT_EQ(pixels(map.get()), "265 275 285 295");
}

// Shapes projected to a spatial reference that is cut open where they lie. Each column of a world map contains the longitude of its centre.
TEST(FunctionCallers, ClipWhereTheMapEnds) {
    constexpr double degree = 20037508.342789244 / 180;
    // Column 0 is centred on -175 and column 35 on 175, the two neighbours of the date line.
    const auto longitudes = [](int32_t column, int32_t, int32_t) { return 10 * column - 175; };
    const auto belt = makeDataset({.columns = 36, .rows = 1, .type = rstPixelS16, .left = -180 * degree, .cellSize = 10 * degree,
                                   .wkid = 3857, .value = longitudes}),
               world = makeDataset({.columns = 4, .rows = 4, .left = -180 * degree, .bottom = -180 * degree, .cellSize = 90 * degree,
                                    .wkid = 3857}),
               fiji = makeDataset({.columns = 2, .rows = 1, .left = 300000, .bottom = 8000000, .cellSize = 100000, .wkid = 32760}),
               alps = makeDataset({.columns = 2, .rows = 1, .left = 400000, .bottom = 5200000, .cellSize = 100000, .wkid = 32632}),
               kansas = makeDataset({.columns = 2, .rows = 1, .left = 0, .bottom = 2000000, .cellSize = 100000, .wkid = 5070}),
               antarctica = makeDataset({.columns = 2, .rows = 1, .left = 1000000, .bottom = 1000000, .cellSize = 100000, .wkid = 3031}),
               degrees = makeDataset({.columns = 2, .rows = 1, .left = -180, .bottom = 0, .cellSize = 180, .cellHeight = 10, .wkid = 4326}),
               berne = makeDataset({.columns = 2, .rows = 1, .left = 2600000, .bottom = 1200000, .cellSize = 10000, .wkid = 2056}),
               malaya = makeDataset({.columns = 2, .rows = 1, .left = 400000, .bottom = 400000, .cellSize = 10000, .wkid = 3375}),
               alaska = makeDataset({.columns = 2, .rows = 1, .left = 800000, .bottom = 500000, .cellSize = 8000, .wkid = 26931});
    // The area is in the units of wkid. The expected values are those of the valid pixels, row by
    // row; an empty list means that the clip succeeds but shows nothing.
    struct Case { const char* what; ComPtr<IRasterDataset> dataset; int32_t wkid; WKSEnvelope area; std::vector<double> expected; };
    // The first map is centred on 150 degrees east, so its 20 to 40 degrees are the longitudes 170
    // to 190. That is column 35 and, beyond the date line, column 0, listed in the dataset's
    // order. Round the southern pole, the whole last row of the world map is needed, 30 to 33.
    // Where 0 and 1 are expected, the area surrounds both pixels of a small dataset, yet its
    // outline can't be projected completely to the dataset's map.
    const Case cases[] = {
        {"over the date line", belt, 3832, {20 * degree, 0, 40 * degree, 10 * degree}, {-175, 175}},
        {"round the southern pole", world, 3031, {-3e6, -3e6, 3e6, 3e6}, {30, 31, 32, 33}},
        {"on the other side of the Earth", fiji, 4326, {-20, -20, 20, 20}, {}},
        {"round the other pole", antarctica, 3413, {-5e6, -5e6, 5e6, 5e6}, {}},
        {"nearly the world, on a transverse map", alps, 4326, {-170, -80, 170, 80}, {0, 1}},
        {"the same from another map", alps, 3857, {-170 * degree, -130 * degree, 170 * degree, 130 * degree}, {0, 1}},
        {"half the world, on a conic map", kansas, 3857, {-180 * degree, -130 * degree, 0, 130 * degree}, {0, 1}},
        {"the same at the pole", antarctica, 3857, {-170 * degree, -170 * degree, 170 * degree, 130 * degree}, {0, 1}},
        {"all of a map", degrees, 3857, {-180 * degree, -180 * degree, 180 * degree, 180 * degree}, {0, 1}},
        {"the world, on a map of another datum", berne, 4326, {-180, -90, 180, 90}, {0, 1}},
        {"half the world, on an oblique map", malaya, 4326, {0, -89, 179, 89}, {0, 1}},
        {"all of a map that lacks the pole", alaska, 3857, {-180 * degree, -180 * degree, 180 * degree, 180 * degree}, {0, 1}},
    };
    for (const Case& test : cases) {
        const auto area = create<IRectangleShape>(CLSID_Polygon);
        const auto reference = spatialReference(test.wkid);
        ComPtr<IFunctionRasterDataset> clipped;
        check(area->SetRectangle(makeEnvelope(test.area.xmin, test.area.ymin, test.area.xmax, test.area.ymax, reference.get()).get()));
        check(need<IGeometry>(area)->putref_SpatialReference(reference.get()));
        // Success is required even if the area and the dataset don't meet.
        ASSERT_EQ(ClipDataset(test.dataset.get(), need<IGeometry>(area).get(), &clipped), S_OK) << test.what;
        // Invalid pixels are read as NaN. Taking them out makes the comparison independent of the
        // clip's extent, but it still shows missing, additional or swapped pixels.
        std::vector<double> valid = readPixels(fullRaster(clipped.get()).get());
        std::erase_if(valid, [](double value) { return std::isnan(value); });
        EXPECT_EQ(valid, test.expected) << test.what;
    }
}

// Grids in known longitudes, read at single positions in other spatial references. The coordinates come from gdaltransform.
TEST(FunctionCallers, ProjectGridsAtTheEdgesOfTheirMaps) {
    // Rows count from the top. The climate grid covers the longitudes 0 to 360, and dateLine goes
    // on to 210 beyond the date line.
    struct Grid { int32_t wkid; double left, bottom, cellSize; int32_t columns, rows; };
    const Grid climate{4326, 0, -90, 10, 36, 18}, dateLine{4326, 150, -30, 10, 6, 6}, america{4326, -140, 10, 10, 10, 6},
        pole{3413, -2000000, -2000000, 1000000, 4, 4};
    struct Case { const char* what; Grid grid; int32_t wkid; double x, y; int32_t column, row; };
    // In the first case, 95 degrees west is 265, which is in column 26; y is 5 degrees north, 85
    // degrees below the top edge, hence row 8. In the second, 175 degrees west is 185, 35 degrees
    // from the left edge at 150, hence column 3. The third is the same place given on a map
    // centred on 150 degrees east, and so must find the same cell.
    const Case cases[] = {
        {"95 degrees west of a grid from 0 to 360", climate, 3857, -10575351.625361, 557305.257274577, 26, 8},
        {"175 degrees west, beyond the date line", dateLine, 3857, -19480910.8888229, 557305.257274577, 3, 2},
        {"185 degrees east, on a map round the Pacific", dateLine, 3832, 3896182.17776457, 553583.846815765, 3, 2},
        {"Mexico on the map of the United States", america, 5070, 102181.530494118, 218657.57603069, 4, 4},
        {"Canada on it", america, 5070, -1920513.9651901, 3831975.54611699, 1, 1},
        {"120 degrees east, 85 north", pole, 4326, 120, 85, 2, 1},
        {"170 degrees west, 80 north", pole, 4326, -170, 80, 1, 1},
    };
    for (const Case& test : cases) {
        const Grid& grid = test.grid;
        // The value tells both row and column: 826 is row 8, column 26. This works as long as a
        // grid has fewer than 100 columns.
        const auto raster = makeRaster({.columns = grid.columns, .rows = grid.rows, .type = rstPixelS16, .left = grid.left,
                                        .bottom = grid.bottom, .cellSize = grid.cellSize, .wkid = grid.wkid,
                                        .value = [](int32_t column, int32_t row, int32_t) { return 100 * row + column; }});
        const auto map = need<IRasterProps>(raster);
        const auto reference = spatialReference(test.wkid);
        // Half the side of the area that is read, in degrees or metres. It is tiny beside cells of
        // ten degrees or 1,000 km, so the single pixel shows the cell around the position.
        const double reach = test.wkid == 4326 ? 0.001 : 100;
        check(map->put_SpatialReference(reference.get()));
        check(map->put_Extent(makeEnvelope(test.x - reach, test.y - reach, test.x + reach, test.y + reach, reference.get()).get()));
        check(map->put_Width(1));
        check(map->put_Height(1));
        EXPECT_EQ(pixels(raster.get()), std::to_string(100 * test.row + test.column)) << test.what;
    }
}

TEST(FunctionCallers, MaskADatasetByAMaskedOne) {
    // The last value is NaN and thus invalid from the start; it has to remain so through both
    // masks.
    const auto dataset = makeDataset({.columns = 4, .rows = 2, .type = rstPixelF32, .values = {0, 1, 1.5, 2, 3, 4, 5, NAN}});
    ComPtr<IRasterFunctionArguments> arguments;
    ComPtr<IFunctionRasterDataset> same, masked, twice;
    check(CreateFunctionArguments({{L"Raster", Variant(dataset)}}, &arguments));
    // ConstructMaskFRD is given a function dataset, so the plain dataset is wrapped in a function
    // that leaves its pixels as they are.
    check(CreateFunctionDataset(CLSID_IdentityFunction, arguments.get(), nullptr, &same));
    ASSERT_EQ(ConstructMaskFRD(same.get(), Variant(1), Variant(2), &masked), S_OK);
    // Both limits belong to the masked range: 1 and 2 disappear along with 1.5.
    EXPECT_EQ(pixels(masked.get()), "0 . . . / 3 4 5 .");
    ASSERT_EQ(ConstructMaskFRD(masked.get(), Variant(4), Variant(4), &twice), S_OK);
    // The second mask takes out 4 and keeps what the first one took out. Its range is a single
    // value.
    EXPECT_EQ(pixels(twice.get()), "0 . . . / 3 . 5 .");
}

}
