/*
 * Tests the shared behaviour of BasicXform through a small subclass whose Transform only doubles
 * or halves coordinates, so that expected positions can be worked out by hand. The elevation
 * models are made in memory, mostly as a plane whose height follows from x and y, which makes
 * interpolated heights exact. The subclass also records the height in force at each successful
 * call and can be told to fail at one x. With these the tests cover cell sizes, extents, height
 * lookup with and without a prepared grid, 3D points, the geoid and footprints.
 */
#include <cmath>
#include <gmock/gmock.h>
#include "Modules/testing/testing.h"
#include "raster/BasicXform.h"

inline namespace tessarin {

using namespace testing_support;
using testing::DoubleNear;
using testing::ElementsAre;

namespace {

// Image to map doubles the coordinates. Points at x = unreachable cannot be transformed.
struct DoublingXform : ComObject<DoublingXform, BasicXform> {
    // NaN equals nothing, so by default no point fails.
    double unreachable = NAN;
    std::vector<double> heights;  // at which Transform was called

    using BasicXform::grid;
    using BasicXform::InitGeoid;

    HRESULT get_IsIdentity(VARIANT_BOOL* identity) override { *identity = IsIdentity(); return S_OK; }
    HRESULT Transform(norvTransformDirection direction, int32_t count, WKSPoint* points) override {
        // Checks the whole batch before any point is changed, so a failed call leaves the
        // coordinates alone and records no height.
        for (int32_t i = 0; i < count; ++i)
            if (points[i].x == unreachable) return E_FAIL;
        heights.push_back(get_Z());
        const double factor = direction == norvTransformForward ? 2.0 : 0.5;
        for (int32_t i = 0; i < count; ++i) points[i] = {points[i].x * factor, points[i].y * factor};
        return S_OK;
    }
    HRESULT Clone(IClone**) override { return E_NOTIMPL; }
    HRESULT Assign(IClone*) override { return E_NOTIMPL; }
    HRESULT GetClassID(GUID*) override { return E_NOTIMPL; }
    HRESULT Load(IStream*) override { return E_NOTIMPL; }
    HRESULT Save(IStream*, BOOL) override { return E_NOTIMPL; }
};

// From (95, 95) to (115, 115) with cells of 1: the height rises by 1 per cell to the east and by 10 to the south.
double slope(double x, double y) { return (x - 95.5) + 10 * (114.5 - y); }

// Cell (8, 9) has the height 98, and slope gives the same at its centre, (103.5, 105.5). An empty
// function must not be called, hence the check before the call; without one, no cell is missing.
ComPtr<IRaster> slopingDEM(std::function<bool(int32_t column, int32_t row)> isMissing = {}) {
    return makeRaster(
        {.columns = 20, .rows = 20, .type = rstPixelF32, .left = 95, .bottom = 95, .value = [=](int32_t column, int32_t row, int32_t) {
             return isMissing && isMissing(column, row) ? NAN : column + 10.0 * row;
         }});
}

// Returns the raster so that a test can create it in the call and still hold it for later checks.
ComPtr<IRaster> with(DoublingXform& xform, ComPtr<IRaster> dem) {
    xform.putref_DEM(dem.get());
    return dem;
}

std::array<double, 4> cornersOf(IEnvelope* extent) {
    std::array<double, 4> box{};
    extent->QueryCoords(&box[0], &box[1], &box[2], &box[3]);
    return box;
}

}

TEST(BasicXform, ScalesCellsByTheirArea) {
    // The centre of the extent has x = 5, so making 5 unreachable forces the second case onto
    // another place. The last case has no extent and cannot transform at 0; it still expects S_OK,
    // but with sizes of 0.
    const struct { double width, height; ComPtr<IEnvelope> extent; double unreachable, newWidth, newHeight; const char* what; } cases[] = {
        {1, 1, makeEnvelope(0, 0, 10, 10), NAN, 2, 2, "plain"},
        {1, 3, makeEnvelope(0, 0, 10, 10), 5, 2, 6, "no way at the centre: the corner decides"},
        {0, 5, makeEnvelope(0, 0, 10, 10), NAN, 0, 5, "no cell size"},
        {1, 1, nullptr, 0, 0, 0, "nowhere possible"},
    };
    for (const auto& c : cases) {
        const auto xform = makeObject<DoublingXform>();
        xform->unreachable = c.unreachable;
        double width = c.width, height = c.height;
        EXPECT_EQ(query<IGeodataXform>(xform)->TransformCellsize(norvTransformForward, &width, &height, c.extent.get()), S_OK);
        EXPECT_THAT((std::array{width, height}), ElementsAre(DoubleNear(c.newWidth, 1e-12), DoubleNear(c.newHeight, 1e-12))) << c.what;
    }
}

TEST(BasicXform, LabelsWhatItMoves) {
    const auto xform = makeObject<DoublingXform>();
    const auto map = spatialReference(32632);
    xform->putref_SpatialReference(map.get());
    const auto extent = makeEnvelope(1, 2, 3, 4);
    ComPtr<ISpatialReference> reference;
    EXPECT_EQ(xform->TransformExtent(norvTransformForward, extent.get()), S_OK);
    EXPECT_EQ(extentText(extent.get()), "2 4 6 8");
    extent->get_SpatialReference(&reference);
    EXPECT_EQ(reference.get(), map.get());
    // Also brings the coordinates back to 1 2 3 4, from which the next part starts.
    EXPECT_EQ(xform->TransformExtent(norvTransformReverse, extent.get()), S_OK);
    extent->get_SpatialReference(&reference);
    EXPECT_NE(reference.get(), map.get());

    // Now the right edge of the extent cannot be transformed. The call has to fail without leaving
    // a half-moved extent.
    xform->unreachable = 3;
    EXPECT_EQ(xform->TransformExtent(norvTransformForward, extent.get()), E_FAIL);
    EXPECT_EQ(extentText(extent.get()), "1 2 3 4");
    // Uses 3.5 because 3 is unreachable by now. The results go to a second array, and the input
    // has to stay as it was.
    double pairs[] = {1, 2, 3.5, 4}, moved[4];
    EXPECT_EQ(xform->TransformPointsFF(norvTransformForward, 2, pairs, moved), S_OK);
    EXPECT_THAT(moved, ElementsAre(2, 4, 7, 8));
    EXPECT_THAT(pairs, ElementsAre(1, 2, 3.5, 4));
}

TEST(BasicXform, EqualsTransformsWithTheSameReference) {
    const auto xform = makeObject<DoublingXform>(), other = makeObject<DoublingXform>();
    for (const auto& each : {xform, other}) each->putref_SpatialReference(spatialReference(4326).get());
    VARIANT_BOOL equal = VARIANT_FALSE;
    EXPECT_EQ(xform->IsEqual(other.get(), &equal), S_OK);
    other->putref_SpatialReference(spatialReference(3857).get());
    EXPECT_EQ(xform->IsEqual(other.get(), &equal), S_FALSE);
    // An object of another kind is merely unequal, not an error.
    EXPECT_EQ(xform->IsEqual(query<IClone>(makeEnvelope(0, 0, 1, 1)).get(), &equal), S_FALSE);
    EXPECT_EQ(xform->IsEqual(xform.get(), &equal), S_OK);
    EXPECT_EQ(equal, VARIANT_TRUE);
}

TEST(BasicXform, ChecksItsSettings) {
    const auto xform = makeObject<DoublingXform>();
    int32_t size = 0;
    EXPECT_EQ(xform->put_Tolerance(0), E_INVALIDARG);
    EXPECT_EQ(xform->put_GridSize(0), E_INVALIDARG);
    // The rejected 0 must not have replaced the default.
    EXPECT_EQ(xform->get_GridSize(&size), S_OK);
    EXPECT_EQ(size, 32);
    // The return code carries the answer too, so a null pointer is accepted.
    EXPECT_EQ(xform->get_Approximation(nullptr), S_OK);
    xform->put_Approximation(VARIANT_FALSE);
    EXPECT_EQ(xform->get_Approximation(nullptr), S_FALSE);
    // Both start as true, so that a false can only come from the calls.
    VARIANT_BOOL identity = VARIANT_TRUE, supported = VARIANT_TRUE;
    xform->get_IsIdentity(&identity);
    EXPECT_EQ(identity, VARIANT_FALSE);
    xform->put_RequireDEM(VARIANT_TRUE);
    xform->get_IsIdentity(&identity);
    EXPECT_EQ(identity, VARIANT_TRUE) << "without the elevation model that it needs";
    xform->IsSupportedAtVersion(norvVeltisVersion(1), &supported);
    EXPECT_EQ(supported, VARIANT_FALSE);
}

TEST(BasicXform, TakesHeightsFromTheConstantOrTheElevationModel) {
    const auto xform = makeObject<DoublingXform>();
    double z = 0;
    xform->put_ConstantZ(5);
    EXPECT_EQ(xform->GetZ(100, 100, &z), S_OK);
    EXPECT_EQ(z, 5);
    // The constant can itself be the marker for a missing height, and then there is none to
    // return.
    xform->put_ConstantZ(-9999);
    EXPECT_EQ(xform->GetZ(100, 100, &z), S_FALSE);

    // Cell (5, 5), centred on (100.5, 109.5), is missing.
    const auto dem = with(*xform, slopingDEM([](int32_t column, int32_t row) { return column == 5 && row == 5; }));
    // None of the expected heights comes from this constant: a gap is reported as missing or
    // bridged by a search that finds a cell.
    xform->put_ConstantZ(3);
    xform->put_ZFactor(2);
    xform->put_ZOffset(10);
    // The heights are those of the model, before factor and offset. For (99.7, 110.2), column 4.7
    // and row 4.8 give the upper left cell (4, 4) with 44; its lower right neighbour is the
    // missing one, so 44 is used without interpolation.
    const struct { double x, y; bool nearest; HRESULT status; double height; const char* what; } cases[] = {
        {103.5, 105.5, false, S_OK, slope(103.5, 105.5), "a cell's centre"},
        {104, 105, false, S_OK, slope(104, 105), "between four cells"},
        {103.2, 105.1, false, S_OK, slope(103.2, 105.1), "anywhere"},
        {100.7, 109.3, false, S_FALSE, -9999, "the upper left neighbour is missing"},
        {100.7, 109.3, true, S_OK, 5 + 10 * 1, "the first sample four cells to the north"},
        {99.7, 110.2, false, S_OK, 4 + 10 * 4, "another neighbour is missing: the upper left one"},
        {90, 100, false, S_FALSE, -9999, "outside"},
        {90, 100.5, true, S_OK, slope(95.5, 100.5), "outside: the nearest edge"},
        {95.2, 100.5, true, S_OK, slope(95.5, 100.5), "in the outer half of an edge cell"},
    };
    // Each case runs once on the model and once on the prepared grid, and both ways have to agree.
    for (const auto& c : cases)
        for (const bool prepared : {false, true}) {
            xform->Finish();
            // Two cells of margin extend this area to 95 and 115 on both axes, so the grid's cells
            // coincide with those of the model.
            if (prepared) { ASSERT_EQ(xform->Prepare(0, 1, 1, makeEnvelope(97, 97, 113, 113).get()), S_OK); }
            EXPECT_EQ(c.nearest ? xform->GetNearestZ(c.x, c.y, &z) : xform->GetZ(c.x, c.y, &z), c.status) << c.what << prepared;
            // A missing height stays at -9999, without factor and offset.
            EXPECT_NEAR(z, c.status == S_OK ? c.height * 2 + 10 : c.height, 1e-3) << c.what << prepared;
        }
}

TEST(BasicXform, KeepsHeightsOfTheAreaThatItPrepared) {
    const auto xform = makeObject<DoublingXform>();
    VARIANT_BOOL prepared = VARIANT_FALSE;
    EXPECT_EQ(xform->Prepare(0, 1, 1, nullptr), S_OK);
    EXPECT_EQ(xform->Prepared(0, 1, 1, nullptr, &prepared), S_OK) << "nothing to prepare without an elevation model";

    const auto dem = with(*xform, slopingDEM());
    // The margin makes this 98 to 112.4 by 98 to 107, hence 14 columns after rounding and 9 rows.
    const auto area = makeEnvelope(100, 100, 110.4, 105);
    EXPECT_EQ(xform->Prepared(0, 1, 1, area.get(), &prepared), S_FALSE);
    EXPECT_EQ(xform->Prepare(0, 1, 1, nullptr), E_INVALIDARG);
    ASSERT_EQ(xform->Prepare(0, 1, 1, area.get()), S_OK);
    EXPECT_EQ(xform->grid.columns, 14);
    EXPECT_EQ(xform->grid.rows, 9);
    EXPECT_NEAR(xform->grid.values[0], slope(98.5, 106.5), 1e-4) << "anchored at the top left corner";
    int32_t columns = 0;
    ComPtr<IEnvelope> extent;
    // Preparing changes the size and extent of the raster for a while; afterwards it must look as
    // before.
    const auto properties = query<IRasterProps>(dem);
    properties->get_Width(&columns);
    properties->get_Extent(&extent);
    EXPECT_EQ(columns, 20);
    EXPECT_EQ(extentText(extent.get()), "95 95 115 115");

    // Here ready is the answer of Prepared, and reused tells whether Prepare keeps the grid. The
    // grid starts at 98, so Prepared accepts an xmin from 97.5 on, while Prepare reads again below
    // 99.5. That is why 98.4 and 97.6 are ready but not reused.
    const struct { double xmin, cellSize; bool ready, reused; const char* what; } requests[] = {
        {100, 1, true, true, "the same"},
        {99.5, 1, true, true, "half a cell more"},
        {98.4, 1, true, false, "into the margin"},
        {97.6, 1, true, false, "not half a cell beyond the grid"},
        {97, 1, false, false, "a cell beyond the grid"},
        {100, 2, true, true, "coarser cells"},
        {100, 0.98, false, false, "finer cells"},
    };
    for (const auto& request : requests) {
        const auto requestArea = makeEnvelope(request.xmin, 100, 110.4, 105);
        // Each request has to meet the same grid, not the one that the previous request left.
        xform->Finish();
        ASSERT_EQ(xform->Prepare(0, 1, 1, area.get()), S_OK);
        EXPECT_EQ(xform->Prepared(0, request.cellSize, request.cellSize, requestArea.get(), &prepared), request.ready ? S_OK : S_FALSE)
            << request.what;
        ASSERT_EQ(xform->Prepare(0, request.cellSize, request.cellSize, requestArea.get()), S_OK);
        // A grid read for another request starts elsewhere: at 96.4 for an xmin of 98.4, or at
        // 98.04 for cells of 0.98.
        EXPECT_EQ(xform->grid.xmin == 98 && xform->grid.cellWidth == 1, request.reused) << request.what;
    }

    xform->Finish();
    // Half a unit is less than a cell, so the area grows by 2.5 on each side to 5.5 units, which
    // rounds to 6 columns.
    ASSERT_EQ(xform->Prepare(0, 1, 1, makeEnvelope(100, 100, 100.5, 105).get()), S_OK);
    EXPECT_EQ(xform->grid.columns, 6) << "a narrow area is widened to cells";
    const auto flat =
        with(*xform, makeRaster({.columns = 20, .rows = 20, .type = rstPixelF32, .left = 95, .bottom = 95, .value = [](int, int, int) {
                                     return 7.0;
                                 }}));
    EXPECT_EQ(xform->Prepared(0, 1, 1, nullptr, &prepared), S_FALSE) << "heights of another model";
    // With the model switched off, Prepare succeeds but drops the grid, so that no heights from it
    // are used.
    xform->put_ApplyDEM(VARIANT_FALSE);
    EXPECT_EQ(xform->Prepare(0, 1, 1, area.get()), S_OK);
    EXPECT_EQ(xform->grid.values, nullptr);
}

TEST(BasicXform, ConvertsTheCellSizeOfTheElevationModel) {
    // The limits are wide because a degree of longitude is shorter than one of latitude: near 45
    // degrees north, 0.001 degrees are about 79 m to the east and 111 m to the north.
    const struct {
        int32_t model;
        double left, bottom, cellSize;
        int32_t map;
        double xmin, ymin, xmax, ymax, cellLow, cellHigh;
    } cases[] = {
        {4326, 9, 45.1, 0.001, 32632, 501000, 5001000, 503000, 5003000, 70, 115},  // degrees on a map in metres
        {32632, 500000, 5000000, 100, 4326, 9.01, 45.16, 9.03, 45.18, 0.0008, 0.0014},
    };
    for (const auto& c : cases) {
        const auto xform = makeObject<DoublingXform>();
        xform->putref_SpatialReference(spatialReference(c.map).get());
        const auto dem = with(*xform, makeRaster({.columns = 100,
                                                  .rows = 100,
                                                  .type = rstPixelF32,
                                                  .left = c.left,
                                                  .bottom = c.bottom,
                                                  .cellSize = c.cellSize,
                                                  .wkid = c.model}));
        const auto area = makeEnvelope(c.xmin, c.ymin, c.xmax, c.ymax);  // in map space, but without a reference
        // Sizes of 0 ask for the cell size of the model, which has to be converted to map units.
        ASSERT_EQ(xform->Prepare(0, 0, 0, area.get()), S_OK);
        EXPECT_GT(xform->grid.cellWidth, c.cellLow) << c.map;
        EXPECT_LT(xform->grid.cellWidth, c.cellHigh) << c.map;
        EXPECT_EQ(xform->ComputeMinimumMaximumZ(area.get(), 0, 0), S_OK) << c.map;
    }
}

TEST(BasicXform, CapsTheGridOfALargeArea) {
    const auto xform = makeObject<DoublingXform>();
    const auto dem = with(*xform, slopingDEM());
    // Asks for 1.8 million cells each way. The cells are enlarged until about 4100 by 4100 remain,
    // and the limit of 17 million leaves room for the margins.
    ASSERT_EQ(xform->Prepare(0, 1e-5, 1e-5, makeEnvelope(96, 96, 114, 114).get()), S_OK);
    EXPECT_LE(double(xform->grid.columns) * xform->grid.rows, 17e6);
}

TEST(BasicXform, FindsTheRangeOfHeights) {
    const auto xform = makeObject<DoublingXform>();
    EXPECT_EQ(xform->ComputeMinimumMaximumZ(nullptr, 0, 0), E_INVALIDARG);
    // The upper left quarter of the model below: columns 0 to 9 and rows 0 to 9, with heights from
    // 200 to 200 + 9 + 90 = 299.
    const auto area = makeEnvelope(95, 105, 105, 115);
    EXPECT_EQ(xform->ComputeMinimumMaximumZ(area.get(), 0, 0), S_FALSE);
    // Starting at 200 keeps 0 outside the range, without which the constant would not become the
    // mean.
    const auto dem = with(*xform, makeRaster({.columns = 20, .rows = 20, .type = rstPixelF32, .left = 95, .bottom = 95,
                                              .value = [](int32_t column, int32_t row, int32_t) { return 200.0 + column + 10 * row; }}));
    double minimum = 0, maximum = 0, z = 0;
    ASSERT_EQ(xform->ComputeMinimumMaximumZ(area.get(), 0, 0), S_OK);
    xform->get_MinimumZ(&minimum);
    xform->get_MaximumZ(&maximum);
    xform->get_ConstantZ(&z);
    EXPECT_EQ(minimum, 200);
    EXPECT_EQ(maximum, 299);
    EXPECT_NEAR(z, 249.5, 1e-6) << "a constant Z of 0 that no cell has becomes the mean";
    // Sizes in degrees, where the model's are in metres: of large areas, and of those within a cell.
    for (const auto& [part, highest] : {std::pair(area, 299), {makeEnvelope(95.2, 114.2, 95.8, 114.8), 200}}) {
        // Cells this small would mean ten million columns for the first area; the number is capped
        // at 1000. The second area lies within the top left cell, so its lowest and highest
        // heights are both 200.
        ASSERT_EQ(xform->ComputeMinimumMaximumZ(part.get(), 1e-6, 1e-6), S_OK);
        xform->get_MinimumZ(&minimum);
        xform->get_MaximumZ(&maximum);
        EXPECT_EQ(minimum, 200);
        EXPECT_EQ(maximum, highest);
    }
    // The area does not touch the model, and the range found before must not survive.
    EXPECT_EQ(xform->ComputeMinimumMaximumZ(makeEnvelope(0, 0, 10, 10).get(), 0, 0), S_FALSE);
    xform->get_MinimumZ(&minimum);
    EXPECT_EQ(minimum, -9999);
}

TEST(BasicXform, MovesEveryPointAtItsOwnHeight) {
    const auto xform = makeObject<DoublingXform>();
    xform->put_ConstantZ(7);
    // The first point brings its own height, the second has none and there is no model yet, so it
    // takes the constant 7.
    WKSPointZ points[] = {{2, 4, 250}, {6, 8, NAN}};
    ASSERT_EQ(xform->Transform3D(norvTransformReverse, 2, points), S_OK);
    EXPECT_THAT(xform->heights, ElementsAre(250, 7));
    EXPECT_EQ(points[0].x, 1);
    EXPECT_EQ(points[0].z, 250);
    EXPECT_EQ(points[1].y, 4);
    EXPECT_EQ(points[1].z, 7);

    const auto dem = with(*xform, slopingDEM());
    xform->unreachable = 1;
    // The first point gets its height from the ground, the second fails at x = 1 and the third is
    // never reached.
    WKSPointZ more[] = {{103.5, 105.5, -9999}, {1, 1, 1}, {4, 4, 4}};
    EXPECT_EQ(xform->MapToImage(3, more), E_FAIL);
    EXPECT_NEAR(more[0].z, slope(103.5, 105.5), 1e-4) << "the ground below it";
    EXPECT_EQ(more[2].x, 4) << "behind the failure";
    EXPECT_EQ(xform->MapToImage(0, more), S_FALSE);

    double z = 0;
    VARIANT_BOOL apply = VARIANT_FALSE;
    // The settings have to be back in place even though the last conversion stopped halfway.
    xform->get_ConstantZ(&z);
    xform->get_ApplyDEM(&apply);
    EXPECT_EQ(z, 7);
    EXPECT_EQ(apply, VARIANT_TRUE);
}

TEST(BasicXform, BringsImagePointsToTheGround) {
    const auto xform = makeObject<DoublingXform>();
    const auto dem = with(*xform, slopingDEM());
    // Doubled, the second point lands on (104, 102), where the slope gives 8.5 + 125 = 133.5. The
    // first keeps its own height, and the third fails.
    WKSPointZ points[] = {{50, 51, 12}, {52, 51, NAN}, {3, 3, 5}};
    xform->unreachable = 3;
    // A point that fails does not fail the call; it is marked with NaN and the others are still
    // converted.
    EXPECT_EQ(xform->ImageToMap(3, points), S_OK);
    EXPECT_EQ(points[0].x, 100);
    EXPECT_EQ(points[0].z, 12) << "the height is known";
    EXPECT_NEAR(points[1].z, slope(104, 102), 0.02);
    EXPECT_TRUE(std::isnan(points[2].x)) << "no image position passes for one on the ground";
    EXPECT_EQ(xform->ImageToMap(0, points), S_FALSE);
}

TEST(BasicXform, CorrectsHeightsByTheGeoid) {
    const auto xform = makeObject<DoublingXform>();
    xform->put_ConstantZ(100);
    double z = 0;
    EXPECT_EQ(xform->GetZ(0, 0, &z), S_OK);
    EXPECT_EQ(z, 100) << "an unknown coordinate system has no place on the geoid";
    xform->putref_SpatialReference(spatialReference(4326).get());
    EXPECT_EQ(xform->GetZ(0, 0, &z), S_OK);
    // The geoid lies about 17.16 m above the ellipsoid at this position, and the correction
    // applies without being switched on first.
    EXPECT_NEAR(z, 117.16, 0.05);
    xform->put_CorrectGeoid(VARIANT_FALSE);
    EXPECT_EQ(xform->GetZ(0, 0, &z), S_OK);
    EXPECT_EQ(z, 100);
}

TEST(BasicXform, OutlinesAnArea) {
    const auto xform = makeObject<DoublingXform>();
    const auto area = makeEnvelope(0, 0, 400, 100);
    ComPtr<IGeometry> outline;
    ComPtr<IEnvelope> box;
    int32_t points = 0;
    // The outline of 400 by 100 is 1000 units long. Cut into 100 pieces it has sides of 10 units,
    // and the closing point makes 101.
    ASSERT_EQ(xform->ComputeFootprint(norvTransformReverse, area.get(), 100, &outline), S_OK);
    query<IPointCollection>(outline)->get_PointCount(&points);
    outline->get_Envelope(&box);
    EXPECT_EQ(points, 101) << "sides of at most 10 units";
    EXPECT_THAT(cornersOf(box.get()), ElementsAre(0, 0, 200, 50));
    // The area passed in must not be moved along with its outline.
    EXPECT_EQ(extentText(area.get()), "0 0 400 100");
    EXPECT_EQ(xform->ComputeFootprint(norvTransformReverse, area.get(), 0, &outline), S_OK) << "not densified";
    EXPECT_EQ(xform->ComputeFootprint(norvTransformReverse, area.get(), 1, nullptr), E_POINTER);
    EXPECT_EQ(xform->ComputeFootprint(norvTransformReverse, nullptr, 1, &outline), E_INVALIDARG);
}

}
