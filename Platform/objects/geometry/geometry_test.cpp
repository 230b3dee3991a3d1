/*
 * Tests geometry objects through their COM interfaces: envelopes, projections, polygons with
 * holes, and round trips through streams and WKB. Small helpers build shapes from plain
 * coordinates and read back boxes, areas, points or stored bytes, so that a test is mainly a set
 * of inputs with expected numbers. Calls such as Project, Union and Simplify change the object
 * they are called on, so a test builds a new shape where it needs the old state again. Some
 * polygons get their rings directly and others come from WKB; the two treat nested rings
 * differently, which the Polygon tests rely on.
 */
#include <gtest/gtest.h>
#include <cmath>
#include <ctime>
#include <vector>
#include "Modules/testing/testing.h"
#include "objects/geometry/wkb.h"
#include "platform.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

// Helpers that return a value check with EXPECT because ASSERT returns without one and compiles
// only in void functions. After a failure the test goes on with whatever came back; the code in
// the message tells which reference it was.
ComPtr<ISpatialReference> referenceOf(int32_t code) {
    ComPtr<ISpatialReference> reference;
    EXPECT_EQ(create<ISpatialReferenceFactory>(CLSID_SpatialReferenceEnvironment)->CreateSpatialReference(code, &reference), S_OK) << code;
    return reference;
}

WKSEnvelope boxOf(const ComPtr<IEnvelope>& envelope) {
    WKSEnvelope box;
    EXPECT_EQ(envelope->QueryWKSEnvelope(&box), S_OK);
    return box;
}
// With a tolerance of 0 the numbers must match exactly. A NaN in the box fails at any tolerance,
// so an empty box can't pass for a real one.
void expectBox(const WKSEnvelope& box, const WKSEnvelope& expected, double tolerance) {
    EXPECT_NEAR(box.xmin, expected.xmin, tolerance);
    EXPECT_NEAR(box.ymin, expected.ymin, tolerance);
    EXPECT_NEAR(box.xmax, expected.xmax, tolerance);
    EXPECT_NEAR(box.ymax, expected.ymax, tolerance);
}
// VARIANT_TRUE is -1, which turns into true on return; comparing it with 1 would fail.
template <class T> bool isEmpty(const ComPtr<T>& shape) {
    VARIANT_BOOL empty = VARIANT_FALSE;
    EXPECT_EQ(query<IGeometry>(shape)->get_IsEmpty(&empty), S_OK);
    return empty;
}
// Starts at -1, so that a call that fails and writes nothing doesn't look like an area of zero.
template <class T> double areaOf(const ComPtr<T>& shape) {
    double area = -1;
    EXPECT_EQ(query<IArea>(shape)->get_Area(&area), S_OK);
    return area;
}

// Each ring is first filled as a polygon of its own and then added to the whole. Holes aren't
// marked as such: a ring inside another one becomes a hole by its place. The reference is set last
// and only on the whole, so the parts come without one.
ComPtr<IPolygon> polygonOf(const std::vector<std::vector<WKSPoint>>& rings, ISpatialReference* reference = nullptr) {
    const auto whole = create<IPolygon>(CLSID_Polygon);
    for (const auto& ring : rings) {
        const auto single = create<IPointCollection>(CLSID_Polygon);
        single->SetPoints(int32_t(ring.size()), ring.data());
        EXPECT_EQ(query<IGeometryCollection>(whole)->AddGeometry(query<IGeometry>(single).get()), S_OK);
    }
    whole->putref_SpatialReference(reference);
    return whole;
}
// Runs up, right, down and back, so clockwise, and repeats the first point as the fifth. All
// squares turn the same way, even those that serve as holes.
std::vector<WKSPoint> square(double x, double y, double size) {
    return {{x, y}, {x, y + size}, {x + size, y + size}, {x + size, y}, {x, y}};
}

// The points of all rings come in one row with nothing between them. For two squares, 0 to 4 are
// the first ring and 5 to 9 the second.
std::vector<WKSPoint> pointsOf(const ComPtr<IUnknown>& shape) {
    const auto points = query<IPointCollection>(shape);
    int32_t count = 0;
    points->get_PointCount(&count);
    std::vector<WKSPoint> all(size_t(count), WKSPoint{});
    EXPECT_EQ(points->QueryPoints(0, count, all.data()), S_OK);
    return all;
}

// The bytes are copied into the string while the stream still exists, as GetMemory only gives a
// pointer to them.
std::string storedForm(IUnknown* object) {
    ComPtr<IObjectStream> stream;
    EXPECT_EQ(CreateMemoryStream(nullptr, &stream, 1), S_OK);
    EXPECT_EQ(SaveObject(object, stream.get(), 0), S_OK);
    void* data = nullptr;
    int32_t size = 0;
    query<IMemoryBlobStream>(stream)->GetMemory(&data, &size);
    return {static_cast<const char*>(data), size_t(size)};
}
// Gives null when loading fails, which the tests with shortened bytes rely on.
ComPtr<IUnknown> restored(const std::string& bytes) {
    const auto stream = create<IMemoryBlobStream>(CLSID_MemoryBlobStream);
    stream->ImportMemory(bytes.data(), int32_t(bytes.size()));
    ComPtr<IUnknown> object;
    return LoadObject(stream.get(), object) < 0 ? nullptr : object;
}

}

TEST(Envelope, KnowsEmptyFromFlat) {
    const auto box = create<IEnvelope>(CLSID_Envelope);
    double width = 0;
    EXPECT_TRUE(isEmpty(box));
    box->get_Width(&width);
    EXPECT_TRUE(std::isnan(width));
    // Sets three of the four sides. The box must stay empty until the last one is known; then it
    // is a single point at (5, 5), flat but not empty.
    for (const auto put : {&IEnvelope::put_XMin, &IEnvelope::put_YMin, &IEnvelope::put_XMax}) (box.get()->*put)(5);
    EXPECT_TRUE(isEmpty(box));
    box->put_YMax(5);
    EXPECT_FALSE(isEmpty(box));
    // The corners come in the wrong order and must be sorted: x from 10 and 0 to 0..10, y from 8
    // and 4 to 4..8.
    box->PutCoords(10, 8, 0, 4);
    expectBox(boxOf(box), {0, 4, 10, 8}, 0);
    // One NaN empties the whole box, so xmin is NaN too although 0 was given for it.
    box->PutCoords(0, NAN, 1, 1);
    EXPECT_TRUE(std::isnan(boxOf(box).xmin));
}

TEST(Envelope, CombinesPlainNumbers) {
    // {} has to act as an empty box here: joined with {5, 5, 6, 6} it gives just that box and not
    // {0, 0, 6, 6}. Boxes that only touch have a flat box in common, {1, 0, 1, 1}, while separate
    // ones have an empty one.
    struct Case { WKSEnvelope a, b, together, common; };
    for (const Case& each :
         {Case{{0, 0, 4, 4}, {2, 3, 9, 9}, {0, 0, 9, 9}, {2, 3, 4, 4}}, Case{{0, 0, 1, 1}, {5, 5, 6, 6}, {0, 0, 6, 6}, {}},
          Case{{0, 0, 1, 1}, {1, 0, 2, 1}, {0, 0, 2, 1}, {1, 0, 1, 1}}, Case{{}, {5, 5, 6, 6}, {5, 5, 6, 6}, {}},
          Case{{5, 5, 6, 6}, {}, {5, 5, 6, 6}, {}}}) {
        const auto box = [](const WKSEnvelope& e) { return makeEnvelope(e.xmin, e.ymin, e.xmax, e.ymax); };
        auto a = box(each.a), b = box(each.b);
        a->Union(b.get());
        EXPECT_TRUE(areEqual(a, box(each.together)));
        // Union has changed a, so it is built again before Intersect.
        a = box(each.a);
        a->Intersect(b.get());
        EXPECT_TRUE(areEqual(a, box(each.common)));
    }
    const auto box = makeEnvelope(0, 0, 10, 20);
    // With VARIANT_TRUE the numbers are factors around the centre (5, 10): the width grows from 10
    // to 20, giving x from -5 to 15, and the height shrinks from 20 to 10, giving y from 5 to 15.
    box->Expand(2, 0.5, VARIANT_TRUE);
    expectBox(boxOf(box), {-5, 5, 15, 15}, 1e-12);
    // With VARIANT_FALSE each side moves by the distance itself. The x range -5..15 would become
    // 6..4, and a box turned inside out counts as empty.
    box->Expand(-11, 0, VARIANT_FALSE);
    EXPECT_TRUE(isEmpty(box));
}

// Expected numbers: cs2cs, and for boxes the extremes of the densely projected outline.
TEST(Projecting, AgreesWithProj) {
    struct Case { int32_t code; double x, y; };
    for (const Case& each : {Case{32632, 552719.288431, 5260967.174356}, Case{31468, 4326820.225383, 5264956.333433},
                             Case{2056, 2770365.916728, 1263482.370643}, Case{27700, 1280517.444018, -199983.263532}}) {
        const auto point = makePoint(9.7, 47.5, referenceOf(4326).get());
        const auto target = referenceOf(each.code);
        ASSERT_EQ(point->Project(target.get()), S_OK);
        double x = 0, y = 0;
        point->QueryCoords(&x, &y);
        EXPECT_NEAR(x, each.x, 2e-6) << each.code;
        EXPECT_NEAR(y, each.y, 2e-6) << each.code;
        ComPtr<ISpatialReference> label;
        point->get_SpatialReference(&label);
        EXPECT_TRUE(sameObject(label.get(), target.get()));
    }
}

TEST(Projecting, OnlyLabelsWithoutTwoPlacesOnEarth) {
    // A reference can be missing, or be there without saying where on Earth it lies. Either way
    // nothing can be computed, yet Project succeeds.
    const auto unknown = create<ISpatialReference>(CLSID_UnknownCoordinateSystem);
    const auto known = referenceOf(32633);
    const ComPtr<ISpatialReference> none;
    for (const auto& [from, to] : {std::pair{none, known}, std::pair{known, none}, std::pair{unknown, known}, std::pair{known, unknown}}) {
        const auto point = makePoint(9, 47, from.get());
        EXPECT_EQ(point->Project(to.get()), S_OK);
        double x = 0;
        point->get_X(&x);
        // Compared exactly, because the coordinates must not be touched at all.
        EXPECT_EQ(x, 9);
        ComPtr<ISpatialReference> label;
        point->get_SpatialReference(&label);
        // The point takes over the new label, but a null target leaves it the one it had.
        EXPECT_TRUE(sameObject(label.get(), to ? to.get() : from.get()));
    }
}

TEST(Projecting, BoxesFollowTheirOutline) {
    constexpr double half = 20037508.342789244;
    struct Case { const char* what; int32_t from, to; WKSEnvelope box, expected; double tolerance; };
    // Projecting the four corners isn't enough for these boxes. In zone 33 the lowest y, 6651411,
    // comes from the middle of the edge at 60 degrees, on the central meridian 15. A box around a
    // pole has to reach latitude 90 and all longitudes though no corner does. Over the
    // antimeridian the result runs on to 180.456877 instead of jumping to -180. Latitudes that web
    // Mercator can't show end at the border of its square, half.
    const Case cases[] = {
        {"the world fits into web Mercator", 4326, 3857, {-180, -90, 180, 90}, {-half, -half, half, half}, 1e-6},
        {"and back", 3857, 4326, {-half, -half, half, half}, {-180, -85.0511287798066, 180, 85.0511287798066}, 1e-9},
        {"the top edge bulges between the corners",
         4326,
         32633,
         {12, 60, 18, 61},
         {332705.178876, 6651411.190363, 667294.821124, 6766502.990171},
         1e-5},
        {"longitudes up to 360 reach both ends of the map", 4326, 3857, {0, 0, 360, 60}, {-half, 0, half, 8399737.889818}, 1e-5},
        {"the edge of a world map", 4326, 54009, {-180, -90, 180, 90}, {-18040095.696, -9020047.848, 18040095.696, 9020047.848}, 0.1},
        {"over the antimeridian", 32601, 4326, {100000, 5000000, 300000, 5100000}, {177.839832, 45.040405, 180.456877, 46.024353}, 1e-3},
        {"round the pole", 3413, 4326, {-1000000, -1000000, 1000000, 1000000}, {-180, 76.998816, 180, 90}, 1e-6},
        {"a pole that the map never reaches", 3413, 3857, {-2e6, -2e6, 2e6, 2e6}, {-half, 9429372.842, half, half}, 1e-2},
        {"Alaska on the map of all states", 4326, 5070, {-170, 54, -140, 72}, {-4564218.538, 4114505.908, -2141629.837, 6515585.893}, 1e-3},
    };
    for (const Case& each : cases) {
        const auto from = referenceOf(each.from);
        const auto box = makeEnvelope(each.box.xmin, each.box.ymin, each.box.xmax, each.box.ymax, from.get());
        EXPECT_EQ(box->Project(referenceOf(each.to).get()), S_OK);
        SCOPED_TRACE(each.what);
        expectBox(boxOf(box), each.expected, each.tolerance);
    }
    // This box starts at x = 3e7, beyond the edge of the map at about 2e7. No part of it is on
    // Earth, so Project succeeds and leaves an empty box.
    const auto far = makeEnvelope(3e7, 0, 4e7, 1e6, referenceOf(3857).get());
    EXPECT_EQ(far->Project(referenceOf(4326).get()), S_OK);
    EXPECT_TRUE(isEmpty(far));
}

// A geostationary satellite sees up to 81 degrees from the point below it; the corners of its image show no Earth.
TEST(Projecting, BoxesHoldAWholeDisk) {
    constexpr double degree = 111319.490793, north = 16213801;  // on web Mercator
    struct Case { const wchar_t* view; double west, east; };
    // The limits are lon_0 plus and minus 81: 45.5 gives -35.5 and 126.5. For -137 the western one
    // would be -218, past the antimeridian, so all longitudes are expected.
    for (const Case& each : {Case{L"+proj=geos +h=35785831 +lon_0=0", -81, 81}, Case{L"+proj=geos +h=35785831 +lon_0=45.5", -35.5, 126.5},
                             Case{L"+proj=geos +h=35786023 +lon_0=-137 +sweep=x", -180, 180}})
        for (const auto& [target, expected] : {std::pair(4326, WKSEnvelope{each.west, -81, each.east, 81}),
                                               {3857, WKSEnvelope{each.west * degree, -north, each.east * degree, north}}}) {
            ComPtr<ISpatialReference> view;
            create<ISpatialReferenceFactory2>(CLSID_SpatialReferenceEnvironment)->CreateFromText(BString(each.view), &view);
            const auto disk = makeEnvelope(-5.5e6, -5.5e6, 5.5e6, 5.5e6, view.get());
            EXPECT_EQ(disk->Project(referenceOf(target).get()), S_OK);
            SCOPED_TRACE(String(each.view).ToUtf8());
            // The tolerance follows the unit of the target: 0.01 degrees, or 1000 metres, which is
            // about 0.009 degrees of longitude on web Mercator.
            expectBox(boxOf(disk), expected, target == 4326 ? 0.01 : 1000);
        }
}

// The pole of the Earth lies on the equator of such a grid.
TEST(Projecting, BoxesMayHaveAnotherPole) {
    ComPtr<ISpatialReference> arctic;
    const auto factory = create<ISpatialReferenceFactory2>(CLSID_SpatialReferenceEnvironment);
    check(factory->CreateFromText(L"+proj=ob_tran +o_proj=longlat +o_lat_p=0 +lon_0=180 +R=6371229"_bstr, &arctic));
    const auto degrees = referenceOf(4326);
    struct Case { const char* what; ComPtr<ISpatialReference> from, to; WKSEnvelope box, expected; };
    // The Earth's pole is at (0, 0) of the grid. The corners of the first box are acos(cos 30° ·
    // cos 30°) = 41.41 degrees away from it, hence the latitude 90 - 41.41 = 48.59. The box beside
    // the pole comes as near as 10 degrees, hence 80, and its farthest corner is 20.59 away, hence
    // 69.41. Longitudes 330 to 390 mean the same as -30 to 30, and latitudes of ±91 are held at
    // ±90.
    for (const Case& each : {Case{"round the pole", arctic, degrees, {-30, -30, 30, 30}, {-180, 48.59, 180, 90}},
                             Case{"in other turns", arctic, degrees, {330, -30, 390, 30}, {-180, 48.59, 180, 90}},
                             Case{"beside it", arctic, degrees, {10, -5, 20, 5}, {-116.74, 69.41, -63.26, 80}},
                             Case{"the world", arctic, degrees, {-180, -90, 180, 90}, {-180, -90, 180, 90}},
                             Case{"the world the other way", degrees, arctic, {-180, -90, 180, 90}, {-180, -90, 180, 90}},
                             Case{"with rows on the poles", degrees, referenceOf(4301), {-1, -91, 359, 91}, {-180, -90, 180, 90}}}) {
        SCOPED_TRACE(each.what);
        const auto box = makeEnvelope(each.box.xmin, each.box.ymin, each.box.xmax, each.box.ymax, each.from.get());
        EXPECT_EQ(box->Project(each.to.get()), S_OK);
        expectBox(boxOf(box), each.expected, 0.01);
    }
    const auto world = polygonOf({{{-180, -90}, {-180, 90}, {180, 90}, {180, -90}, {-180, -90}}}, arctic.get());
    EXPECT_EQ(query<IDatumProjection2>(world)->ProjectFlagged(degrees.get(), norvProjectDensified), S_OK);
    // The area is in square degrees. The whole world has 360 · 180 = 64800, and the tolerance
    // allows about 3 percent for an outline made of straight pieces.
    EXPECT_NEAR(areaOf(world), 360 * 180, 2000);
}

TEST(Projecting, MultipointKeepsItsPlaces) {
    const auto points = create<IPointCollection>(CLSID_Multipoint);
    // The second point is 90.2 degrees from the central meridian 15 and the third has no place at
    // all. Both must keep their slots, or the fourth point would no longer be at index 3.
    const WKSPoint given[] = {{15, 47}, {105.2, 0}, {NAN, NAN}, {16, 48}};
    points->SetPoints(4, given);
    query<IGeometry>(points)->putref_SpatialReference(referenceOf(4326).get());
    EXPECT_EQ(query<IDatumProjection2>(points)->ProjectFlagged(referenceOf(32633).get(), 0x87), S_OK);
    const auto moved = pointsOf(points);
    ASSERT_EQ(moved.size(), 4u);
    // Longitude 15 is the central meridian of zone 33, where x is 500000 by definition.
    EXPECT_NEAR(moved[0].x, 500000, 1e-6);
    EXPECT_TRUE(std::isnan(moved[2].x));
    EXPECT_GT(moved[3].x, moved[0].x);
}

TEST(Projecting, PolygonsBendAndEndAtTheHorizon) {
    const auto world = polygonOf({{{-180, -90}, {-180, 90}, {180, 90}, {180, -90}, {-180, -90}}}, referenceOf(4326).get());
    EXPECT_EQ(world->Project(referenceOf(3857).get()), S_OK);
    // The poles lie at infinity on this map, so the area is finite only because the outline ends
    // at the square of side 2 · 20037508.
    EXPECT_NEAR(areaOf(world), std::pow(2 * 20037508.342789244, 2), 1e8);

    const auto strip = polygonOf({{{-60, 60}, {60, 60}, {60, 50}, {-60, 50}, {-60, 60}}}, referenceOf(4326).get());
    EXPECT_EQ(query<IDatumProjection2>(strip)->ProjectFlagged(referenceOf(3035).get(), 7), S_OK);
    // an equal-area projection
    EXPECT_NEAR(areaOf(strip) / 1e12, 2 * M_PI / 3 * 6.371007181 * 6.371007181 * (std::sin(M_PI / 3) - std::sin(5 * M_PI / 18)), 0.05);

    // The pole is inside this square, but in degrees it is a whole edge of the map and not a
    // point.
    const auto ice = polygonOf({square(-1e6, -1e6, 2e6)}, referenceOf(3413).get());
    EXPECT_EQ(ice->Project(referenceOf(4326).get()), S_OK);
    VARIANT_BOOL contained = VARIANT_FALSE;
    double x = 0;
    ComPtr<IEnvelope> box;
    ice->get_Envelope(&box);
    box->get_XMin(&x);
    // The longitude is counted from the polygon's own western end, so the check holds wherever the
    // outline was cut. Latitude 89 tests that the area reaches up towards the pole.
    query<IRelationalTest>(ice)->Contains(makePoint(x + 100, 89).get(), &contained);
    EXPECT_EQ(contained, VARIANT_TRUE);

    // Long edges between few corners: from North America to Siberia
    const auto north = polygonOf({{{-120, 20}, {-120, 80}, {80, 80}, {80, 20}, {-120, 20}}}, referenceOf(4326).get());
    const auto inland = makePoint(-105, 55);
    check(inland->putref_SpatialReference(referenceOf(4326).get()));
    // Both shapes have to be moved to the same map before Contains can compare them.
    for (const auto& shape : {query<IGeometry>(north), query<IGeometry>(inland)}) EXPECT_EQ(shape->Project(referenceOf(3347).get()), S_OK);
    query<IRelationalTest>(north)->Contains(inland.get(), &contained);
    EXPECT_EQ(contained, VARIANT_TRUE);
}

// Far from their centre, these maps show no Earth.
TEST(Projecting, MapsOfTheWorldFillAllLongitudes) {
    const struct { const wchar_t* map; int32_t target; } cases[] = {
        {L"+proj=sinu", 4326}, {L"+proj=sinu", 4314}, {L"+proj=sinu +lon_0=-90", 4326}, {L"EPSG:3979", 4326}};
    for (const auto& [map, target] : cases) {
        ComPtr<ISpatialReference> reference;
        check(create<ISpatialReferenceFactory2>(CLSID_SpatialReferenceEnvironment)->CreateFromText(BString(map), &reference));
        // The square reaches 1e10 from the origin in each direction, hundreds of times the size of
        // any of these maps. What is left must be the whole world, 64800 square degrees.
        const auto extent = polygonOf({square(-1e10, -1e10, 2e10)}, reference.get());
        EXPECT_EQ(query<IDatumProjection2>(extent)->ProjectFlagged(referenceOf(target).get(), norvProjectDensified), S_OK);
        EXPECT_NEAR(areaOf(extent), 360 * 180, 100) << String(map).ToUtf8();
    }
}

TEST(Projecting, ShapesAroundAPoleReachFromEdgeToEdge) {
    // The pole is inside but off centre: x runs from -3.1e6 to 2.9e6, y from -2.9e6 to 3.1e6. The
    // corner farthest from the pole, (-3.1e6, 3.1e6), sets the northern limit of -51.15.
    const auto scene = polygonOf({square(-3.1e6, -2.9e6, 6e6)}, referenceOf(3031).get());
    EXPECT_EQ(query<IDatumProjection2>(scene)->ProjectFlagged(referenceOf(4326).get(), norvProjectDensified), S_OK);
    ComPtr<IEnvelope> extent;
    check(scene->get_Envelope(&extent));
    expectBox(boxOf(extent), {-180, -90, 180, -51.15}, 0.01);
}

// Grids whose cells are centred on the poles reach beyond them.
TEST(Projecting, WorldsBeyondThePolesStayOnTheMap) {
    // Half a degree too far at each pole, and also past -180 in the west. The bound below is
    // loose: the Earth has about 5.1e14 square metres, so losing one hemisphere would fail.
    const auto world = polygonOf({{{-180.5, -90.5}, {-180.5, 90.5}, {179.5, 90.5}, {179.5, -90.5}}}, referenceOf(4326).get());
    EXPECT_EQ(query<IDatumProjection2>(world)->ProjectFlagged(referenceOf(54009).get(), norvProjectDensified), S_OK);
    EXPECT_GT(areaOf(world), 3e14);
}

// In longitudes, ice around a pole ends along a meridian. Some holes lie across it. Both maps are equal-area.
TEST(Projecting, IceAroundAPoleKeepsItsHoles) {
    // The first hole contains the pole itself, the second lies in a corner away from it.
    const auto ice = polygonOf({square(-3e6, -3e6, 6e6), square(-1e6, -8e5, 2e6), square(-2.5e6, -2.5e6, 1e6)});
    // A floe crosses the line x = 0, but its two holes stay 1e5 clear of it on either side. With y
    // at 2e6 and at -3e6 the floes lie on opposite sides of the pole, so one of them is across the
    // cut whichever of the two meridians that is.
    const auto floe = [](double y) { return polygonOf({square(-5e5, y, 1e6), square(-4e5, y + 1e5, 3e5), square(1e5, y + 1e5, 3e5)}); };
    for (const auto& polygons : {std::vector{ice}, {floe(2e6), floe(-3e6)}}) {
        const auto whole = create<IGeometryCollection>(CLSID_Polygon);
        for (const auto& polygon : polygons) check(whole->AddGeometry(polygon.get()));
        check(query<IGeometry>(whole)->putref_SpatialReference(referenceOf(6932).get()));
        // Cutting and dividing edges adds points. They need heights as well, or get_ZSimple below
        // would not be true.
        check(query<IZOperations>(whole)->SetConstantZ(2));
        const double area = areaOf(whole);
        EXPECT_EQ(query<IDatumProjection2>(whole)->ProjectFlagged(referenceOf(6933).get(), norvProjectDensified), S_OK);
        // The ratio of the areas stays near 1 only if the holes are still holes: one that was lost
        // or filled would change it by more than half a percent.
        EXPECT_NEAR(areaOf(whole) / area, 1, 5e-3);
        VARIANT_BOOL allHeights = VARIANT_FALSE;
        query<IZAwareGeometry>(whole)->get_ZSimple(&allHeights);
        EXPECT_EQ(allHeights, VARIANT_TRUE);
    }
}

TEST(Projecting, OutlinesAreCutWhereTheMapIsCut) {
    constexpr double half = 20037508.342789244, degree = half / 180;
    struct Case { const char* what; WKSEnvelope box; int32_t target; double least, most; };
    // A degree of longitude is as wide everywhere on web Mercator, so the boxes from 177 to 183
    // and from 181 to 187 must have the same area, wherever they are cut. In the last case the
    // height 4498797.2 is half minus 15538711.1, the y of latitude 80: the outline ends at the
    // square and not at 87. The wide bounds around the pole only tell a sensible shape from one
    // that vanished or exploded.
    const Case cases[] = {
        {"over the date line", {177, 0, 183, 10}, 3857, 6 * degree * 1118889.9, 6 * degree * 1118890.1},
        {"beyond it", {181, 0, 187, 10}, 3857, 6 * degree * 1118889.9, 6 * degree * 1118890.1},
        {"from 0 to 360", {0, 0, 360, 10}, 3857, 2 * half * 1118889.9, 2 * half * 1118890.1},
        {"the world round a pole", {-180, -90, 180, 90}, 3413, 1e14, 4e15},
        {"the world on a northern cone", {-180, -90, 180, 90}, 3347, 1e14, 4e15},
        {"Alaska on the map of all states", {-170, 54, -140, 72}, 5070, 3.036e12, 3.038e12},
        {"beyond the square of web maps", {0, 80, 10, 87}, 3857, 10 * degree * 4498797.2, 10 * degree * 4498797.3},
    };
    for (const Case& each : cases) {
        ComPtr<IGeometryCollection> parts;
        const auto box = makeEnvelope(each.box.xmin, each.box.ymin, each.box.xmax, each.box.ymax, referenceOf(4326).get());
        ASSERT_EQ(box->ProjectOutline(0, 100, referenceOf(each.target).get(), norvTransformForward, nullptr, &parts), S_OK);
        // Adds up all the parts, since a box over the cut may come back in several.
        const double area = areaOf(parts);
        EXPECT_GE(area, each.least) << each.what;
        EXPECT_LE(area, each.most) << each.what;
    }
}

// The maps don't reach these coasts.
TEST(Projecting, DividesNoShortEdges) {
    const std::clock_t start = std::clock();
    for (const auto& [code, longitude] : {std::pair(25832, -78), {2056, 100}}) {
        std::vector<WKSPoint> coast;
        for (int i = 0; i < 3000; ++i) {
            // 1000 · angle advances by a third of a turn per point, so the radius goes through 2,
            // 2.17 and 1.83 again and again. The result is a ragged coast of 3000 short edges.
            const double angle = i * M_PI / 1500, radius = 2 + 0.2 * std::sin(1000 * angle);
            coast.push_back({longitude + radius * std::cos(angle), radius * std::sin(angle)});
        }
        const auto land = polygonOf({coast}, referenceOf(4326).get());
        EXPECT_EQ(query<IDatumProjection>(land)->ProjectWith(referenceOf(code).get(), norvTransformForward, nullptr, VARIANT_FALSE, 0, 100),
                  S_OK);
    }
    // Covers both rounds, including the building of the coasts. Dividing each edge in search of
    // the end of the map would take far longer.
    EXPECT_LT(std::clock() - start, CLOCKS_PER_SEC);
}

TEST(Polygon, PartsAreLive) {
    const auto polygon = polygonOf({square(0, 0, 10), square(2, 2, 2)});
    ComPtr<IGeometry> ring;
    ASSERT_EQ(query<IGeometryCollection>(polygon)->get_Geometry(0, &ring), S_OK);
    // The ring is not a copy: moving its first point moves that of the polygon.
    EXPECT_EQ(query<IPointCollection>(ring)->UpdatePoint(0, makePoint(-5, 0).get()), S_OK);
    const auto points = pointsOf(polygon);
    EXPECT_EQ(points[0].x, -5);
    EXPECT_EQ(points[4].x, -5) << "the closing point follows the first one";
    EXPECT_EQ(points[5].x, 2);

    auto moved = points;
    for (WKSPoint& point : moved) point.x += 100;
    // Setting as many points as before keeps the division into rings, here 5 and 5. The ring
    // fetched earlier also stays connected and reads -5 + 100 = 95.
    EXPECT_EQ(query<IPointCollection>(polygon)->SetPoints(int32_t(moved.size()), moved.data()), S_OK);
    int32_t parts = 0, segments = 0;
    query<IGeometryCollection>(polygon)->get_GeometryCount(&parts);
    query<ISegmentCollection>(polygon)->get_SegmentCount(&segments);
    EXPECT_EQ(parts, 2);
    EXPECT_EQ(segments, 8);
    EXPECT_EQ(pointsOf(ring)[0].x, 95);

    // Ten points without heights get 0 to 9, one step each, so that each height tells which point
    // it came from.
    query<IZOperations>(polygon)->FillZsBetween(0, 9);
    EXPECT_EQ(query<IPointCollection>(polygon)->RemovePoints(0, 1), S_OK);
    WKSPointZ closing;
    // The first ring now has four points, so its closing point is at 3. It must equal the former
    // second point, (100, 10) with height 1.
    EXPECT_EQ(query<IPointCollectionZ>(polygon)->QueryPointsZ(3, 1, &closing), S_OK);
    EXPECT_TRUE(closing.x == 100 && closing.y == 10 && closing.z == 1) << "the closing point follows the new first one";
}

TEST(Polygon, MeasuresAndMends) {
    EXPECT_DOUBLE_EQ(areaOf(polygonOf({square(500000, 5e6, 10), square(500002, 5000002, 2)})), 96) << "a hole, whichever way it turns";
    // The edges cross at (1, 1). Taken as drawn, the two triangles turn in opposite directions and
    // cancel out; after Simplify each counts as 1.
    const auto bowTie = polygonOf({{{0, 0}, {2, 2}, {2, 0}, {0, 2}, {0, 0}}});
    const auto topology = query<IGeometryTopology>(bowTie);
    VARIANT_BOOL simple = VARIANT_TRUE;
    topology->get_IsSimple(&simple);
    EXPECT_EQ(simple, VARIANT_FALSE);
    EXPECT_EQ(topology->Simplify(), S_OK);
    EXPECT_DOUBLE_EQ(areaOf(bowTie), 2);
    topology->get_IsKnownSimple(&simple);
    EXPECT_EQ(simple, VARIANT_TRUE);
    // Any edit must drop the knowledge that the polygon is simple, even though Simplify has just
    // been run.
    query<IPointCollection>(bowTie)->UpdatePoint(1, makePoint(9, 9).get());
    topology->get_IsKnownSimple(&simple);
    EXPECT_EQ(simple, VARIANT_FALSE);
    // All points are on one line, so there is no area to keep, and S_FALSE says so.
    EXPECT_EQ(query<IGeometryTopology>(polygonOf({{{0, 0}, {1, 1}, {2, 2}, {0, 0}}}))->Simplify(), S_FALSE);

    ComPtr<IGeometry> common;
    const auto ring = polygonOf({square(0, 0, 10), square(4, 4, 2)});
    // The box covers 5..10 in both directions, 25, less the quarter of the hole from 5 to 6, which
    // leaves 24.
    ASSERT_EQ(query<IGeometryTopology>(ring)->Intersect(makeEnvelope(5, 5, 20, 20).get(), 4, &common), S_OK);
    EXPECT_DOUBLE_EQ(areaOf(common), 24);
    // Shapes that don't meet give an empty geometry and S_OK, not null.
    ASSERT_EQ(query<IGeometryTopology>(ring)->Intersect(makeEnvelope(50, 50, 60, 60).get(), 4, &common), S_OK);
    EXPECT_TRUE(isEmpty(common));
}

ComPtr<IGeometryCollection> readWkb(const std::string& wkb) {
    return query<IGeometryCollection>(FromWkb(wkb.data(), wkb.size(), nullptr));
}

TEST(Polygon, MergesNeighboursAndOverlaps) {
    const std::vector<WKSPoint> forest = square(0, 0, 9), clearing = square(2, 2, 6), pond = square(4, 4, 2);
    const std::vector<WKSPoint> angle{{0, 0}, {0, 9}, {9, 9}, {9, 6}, {3, 6}, {3, 0}};
    const std::vector<WKSPoint> otherAngle{{9, 6}, {9, 0}, {3, 0}, {3, 3}, {6, 3}, {6, 6}};
    struct Case {
        const char* what;
        std::vector<std::vector<std::vector<WKSPoint>>> polygons;
        double area, simpleArea;
    };
    // The pieces of the first two cases fit together without overlap: 45 + 27 + 9 and 45 + 32 + 4,
    // both 81. In the third, 81 + 81 + 4 = 166 counts the shared 4 by 4 corner and the pond twice;
    // merged, 166 - 16 - 4 = 146 remain.
    for (const Case& each : {Case{"two surround a third", {{angle}, {otherAngle}, {square(3, 3, 3)}}, 81, 81},
                             Case{"polygons fill holes", {{forest, clearing}, {clearing, pond}, {pond}}, 81, 81},
                             Case{"overlaps", {{forest}, {square(5, 5, 9)}, {pond}}, 166, 146}}) {
        SCOPED_TRACE(each.what);
        const auto whole = create<IGeometryCollection>(CLSID_Polygon);
        // Polygons read from WKB keep their own outlines and holes. The pond inside the forest
        // therefore adds its area, where a ring added by polygonOf would become a hole.
        for (const auto& rings : each.polygons)
            check(whole->AddGeometry(query<IGeometry>(readWkb(ToWkb(polygonOf(rings).get()))).get()));
        EXPECT_DOUBLE_EQ(areaOf(whole), each.area);
        EXPECT_EQ(query<IGeometryTopology>(whole)->Simplify(), S_OK);
        EXPECT_DOUBLE_EQ(areaOf(whole), each.simpleArea);
    }
}

TEST(Polygon, KeepsTheHolesOfFiles) {
    // A polygon starts with 9 bytes, and a ring of five points takes 4 + 5 · 16 = 84, so the
    // second ring begins at 93. The length 9 for the prefix is needed because a string made from
    // the literal alone would end at its first zero byte.
    const std::string wkb = ToWkb(polygonOf({square(0, 0, 10), square(4, 4, 2)}).get()), collection("\1\7\0\0\0\1\0\0\0", 9);
    EXPECT_DOUBLE_EQ(areaOf(readWkb(wkb.substr(0, 9) + wkb.substr(93) + wkb.substr(9, 84))), 96) << "the hole is stored first";
    EXPECT_DOUBLE_EQ(areaOf(readWkb(collection + wkb)), 96);
    EXPECT_FALSE(readWkb(collection + ToWkb(makePoint(0, 0).get())));
    const auto edited = readWkb(wkb);
    ComPtr<IGeometry> hole;
    edited->get_Geometry(1, &hole);
    // Moved away from the land, the ring is no hole any more and adds its area: 100 + 4.
    query<IPointCollection>(hole)->SetPoints(5, square(20, 0, 2).data());
    EXPECT_DOUBLE_EQ(areaOf(edited), 104) << "the hole was moved outside";

    const auto land = readWkb(ToWkb(polygonOf({square(0, 0, 10)}).get())), island = readWkb(ToWkb(polygonOf({square(4, 4, 2)}).get()));
    check(land->AddGeometry(query<IGeometry>(island).get()));
    // The stream must keep the island as a polygon of its own. If only bare rings were stored, it
    // would come back as a hole and (5, 5) would be outside.
    const auto copy = query<IPolygon>(restored(storedForm(land.get())));
    VARIANT_BOOL contained = VARIANT_FALSE;
    query<IRelationalTest>(copy)->Contains(makePoint(5, 5).get(), &contained);
    EXPECT_EQ(contained, VARIANT_TRUE) << "polygons that were read may overlap";
    query<IGeometryTopology>(copy)->Simplify();
    EXPECT_DOUBLE_EQ(areaOf(copy), 100);
}

TEST(Polygon, ContainsItsBorder) {
    const auto ring = polygonOf({square(0, 0, 10), square(4, 4, 2)});
    const auto contains = [&](const ComPtr<IUnknown>& other) {
        VARIANT_BOOL contained = VARIANT_FALSE;
        EXPECT_EQ(query<IRelationalTest>(ring)->Contains(query<IGeometry>(other).get(), &contained), S_OK);
        return contained == VARIANT_TRUE;
    };
    EXPECT_TRUE(contains(makePoint(0, 5)));
    EXPECT_TRUE(contains(makePoint(10, 10)));
    EXPECT_TRUE(contains(makePoint(4, 5)));
    EXPECT_FALSE(contains(makePoint(5, 5)));
    EXPECT_FALSE(contains(makePoint(10.001, 5)));
    // This box shares the edge x = 4 with the hole and is still contained; the next one reaches
    // into the hole and isn't.
    EXPECT_TRUE(contains(makeEnvelope(0, 0, 4, 10)));
    EXPECT_FALSE(contains(makeEnvelope(3, 3, 5, 5)));
}

TEST(Shapes, ComeBackFromStreamsAndWkb) {
    const auto reference = referenceOf(32633);
    const auto lines = create<IPointCollectionZ>(CLSID_Polyline);
    // The second point has no height. That gap has to survive each round trip.
    const WKSPointZ solid[] = {{1, 2, 3}, {4, 5, NAN}, {7, 8, 9}};
    lines->SetPointsZ(3, solid);
    const auto cloud = create<IPointCollectionZ>(CLSID_Multipoint);
    cloud->SetPointsZ(3, solid);
    const auto point = makePoint(1.25, -7, reference.get());
    point->put_Z(12);
    const std::pair<const char*, ComPtr<IUnknown>> shapes[] = {{"polygon", polygonOf({square(0, 0, 10), square(4, 4, 2)}, reference.get())},
                                                               {"line", lines},
                                                               {"multipoint", cloud},
                                                               {"point", point},
                                                               {"empty", create<IPoint>(CLSID_Point)}};
    for (const auto& [name, shape] : shapes) {
        SCOPED_TRACE(name);
        const std::string bytes = storedForm(shape.get());
        ComPtr<IClone> copy;
        ASSERT_EQ(query<IClone>(shape)->Clone(&copy), S_OK);
        EXPECT_EQ(storedForm(copy.get()), bytes);
        ASSERT_TRUE(restored(bytes));
        EXPECT_TRUE(areEqual(restored(bytes), shape));
        // Data cut off at any of these lengths must be refused, not loaded halfway. Length 0 is
        // left out of the check.
        for (size_t length = 0; length < bytes.size(); length += 3) EXPECT_FALSE(restored(bytes.substr(0, length)) && length > 0) << length;

        ComPtr<ISpatialReference> label;
        query<IGeometry>(shape)->get_SpatialReference(&label);
        const std::string wkb = ToWkb(query<IGeometry>(shape).get());
        ASSERT_FALSE(wkb.empty());
        const auto read = FromWkb(wkb.data(), wkb.size(), label.get());
        ASSERT_TRUE(read);
        // Comparing bytes also works for the missing height and the empty point, where comparing
        // numbers would fail because NaN differs from itself.
        EXPECT_EQ(ToWkb(read.get()), wkb);
        EXPECT_FALSE(FromWkb(wkb.data(), wkb.size() - 1, nullptr));
    }
}

TEST(Shapes, FillHeights) {
    const auto lines = create<IPointCollectionZ>(CLSID_Polyline);
    const WKSPointZ given[] = {{0, 0, NAN}, {1, 0, 50}, {2, 0, NAN}};
    lines->SetPointsZ(3, given);
    // Only gaps are filled: the ends take 10 and 20, and the 50 between them stays although it is
    // outside that range.
    query<IZOperations>(lines)->FillZsBetween(10, 20);
    WKSPointZ filled[3];
    lines->QueryPointsZ(0, 3, filled);
    EXPECT_EQ(filled[0].z, 10);
    EXPECT_EQ(filled[1].z, 50);
    EXPECT_EQ(filled[2].z, 20);
    VARIANT_BOOL aware = VARIANT_FALSE;
    query<IZAwareGeometry>(lines)->get_ZAware(&aware);
    EXPECT_EQ(aware, VARIANT_TRUE);
}

TEST(Envelope, OutlineHasAnArea) {
    const auto box = makeEnvelope(12, 47, 13, 48, referenceOf(4326).get());
    ComPtr<IGeometryCollection> parts;
    ASSERT_EQ(box->ProjectOutline(0, 100, referenceOf(3035).get(), norvTransformForward, nullptr, &parts), S_OK);
    ComPtr<IGeometry> ring;
    ASSERT_EQ(parts->get_Geometry(0, &ring), S_OK);
    // One degree by one degree at this latitude, in square metres on an equal-area map; the
    // tolerance is about 0.1 percent.
    EXPECT_NEAR(areaOf(ring), 8372.6e6, 10e6);
    // Without a target the outline stays in degrees, so its area is exactly 1.
    ASSERT_EQ(box->ProjectOutline(0, 100, nullptr, norvTransformForward, nullptr, &parts), S_OK);
    EXPECT_DOUBLE_EQ(areaOf(parts), 1);
}

}
