/*
 * Checks the transforms through their public interfaces: fits to control points, explicit
 * coefficients, projections, chains, cell sizes and the sampling of control points. The tests
 * mostly build synthetic pixel positions, compute their ground positions with a known formula,
 * define a transform from the pairs, and compare its forward and reverse results with that
 * formula. Small helpers create the COM objects and turn results into plain values, so that a
 * failing call is reported where it happens. Several tests also compare a transform with its
 * stored copy, since both must give the same results. GridSurface is tested directly, because its
 * derivatives cannot be reached through an interface.
 */
#include <gtest/gtest.h>
#include <cmath>
#include <vector>
#include "Modules/testing/testing.h"
#include "objects/transform/GridSurface.h"
#include "platform.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

ComPtr<ISpatialReference> referenceOf(int32_t code) {
    ComPtr<ISpatialReference> reference;
    create<ISpatialReferenceFactory>(CLSID_SpatialReferenceEnvironment)->CreateSpatialReference(code, &reference);
    return reference;
}
// The array is passed as a pointer and a count, so an empty vector gives a collection without
// points, which the sampling test fills later.
ComPtr<IPointCollection> cloud(const std::vector<WKSPoint>& points) {
    const auto newPoints = create<IPointCollection>(CLSID_Multipoint);
    newPoints->SetPoints(int32_t(points.size()), points.data());
    return newPoints;
}
// Takes the point by value, because Transform works in place and the callers still need the
// original. Any interface pointer will do, as IGeodataXform is queried here. Calls that are meant
// to fail must use Transform directly, since anything but S_OK is reported as a failure.
WKSPoint moved(const ComPtr<IUnknown>& xform, norvTransformDirection direction, WKSPoint point) {
    EXPECT_EQ(query<IGeodataXform>(xform)->Transform(direction, 1, &point), S_OK);
    return point;
}
// A NaN coordinate fails for any tolerance, so a point that was lost in a transform cannot pass. A
// tolerance of 0 demands equal numbers.
void expectNear(const WKSPoint& point, const WKSPoint& expected, double tolerance) {
    EXPECT_NEAR(point.x, expected.x, tolerance);
    EXPECT_NEAR(point.y, expected.y, tolerance);
}
bool isIdentity(const ComPtr<IUnknown>& xform) {
    VARIANT_BOOL identity = VARIANT_FALSE;
    EXPECT_EQ(query<IGeodataXform>(xform)->get_IsIdentity(&identity), S_OK);
    return identity;
}
// Multiplies the lengths of all dimensions, assuming that each begins at 0. For order 1 the upper
// bounds are 2 and 1, which gives 3 × 2 = 6 numbers. A SAFEARRAY keeps its first index running
// fastest, so the result holds all terms of x, then all of y.
std::vector<double> numbersIn(const Variant& value) {
    void* data = nullptr;
    SafeArrayAccessData(value.Array(), &data);
    int32_t size = 1;
    for (uint32_t i = 1; i <= SafeArrayGetDim(value.Array()); ++i) {
        int32_t high = 0;
        SafeArrayGetUBound(value.Array(), i, &high);
        size *= high + 1;
    }
    return {static_cast<double*>(data), static_cast<double*>(data) + size};
}
// Builds the form with one dimension, which the polynomial accepts besides its own form with two,
// and which is the native one of the projective transform.
Variant listOf(const std::vector<double>& numbers) {
    const SAFEARRAYBOUND bound{uint32_t(numbers.size()), 0};
    Variant value;
    value.parray = SafeArrayCreate(VT_R8, 1, &bound);
    value.vt = VT_ARRAY | VT_R8;
    void* data = nullptr;
    SafeArrayAccessData(value.parray, &data);
    std::copy(numbers.begin(), numbers.end(), static_cast<double*>(data));
    return value;
}

// A tilted image over ground coordinates of ordinary size.
WKSPoint tilted(const WKSPoint& p, double bend) {
    // With bend 0 this is affine, so order 1 reproduces it exactly. With bend 1 it gains an xy
    // term in x and an x² term in y and needs order 2; at (9000, -7000) these terms amount to -6.3
    // and -8.1 metres.
    return {4200000.5 + 0.31 * p.x - 0.02 * p.y + bend * p.x * p.y * 1e-7, 5500000.25 + 0.015 * p.x + 0.29 * p.y - bend * p.x * p.x * 1e-7};
}
// The tests take the first points of this list, so its order matters: the first three are not on
// one line, the first four are the corners, and the first 6 and 10 must determine orders 2 and 3.
// Rows count downwards, therefore y is 0 or negative.
const std::vector<WKSPoint> image{{0, 0},        {9000, 0},    {9000, -7000}, {0, -7000},    {4000, -3000}, {2000, -6000},
                                  {7000, -1000}, {100, -3500}, {8500, -4000}, {5000, -6500}, {3000, -200}};
// The points correspond to the first ones of the image list by index. count must not exceed the 11
// points there, as it is not checked.
std::vector<WKSPoint> ground(size_t count, double bend) {
    std::vector<WKSPoint> points;
    for (size_t i = 0; i < count; ++i) points.push_back(tilted(image[i], bend));
    return points;
}

}

TEST(PolynomialXform, FitsExactlyAndGoesBack) {
    // Each order is tried with the fewest pairs it accepts, 3, 6 and 10, where the fit has no
    // redundancy, and orders 1 and 3 also with all 11, where least squares must still find the
    // exact formula.
    for (const auto& [order, count, bend] :
         {std::tuple{1, 3, 0.0}, std::tuple{1, 11, 0.0}, std::tuple{2, 6, 1.0}, std::tuple{3, 10, 1.0}, std::tuple{3, 11, 1.0}}) {
        // The helpers report failures at their own lines, so the trace tells the cases apart: 206
        // is order 2 with 6 points.
        SCOPED_TRACE(order * 100 + count);
        const auto xform = create<IPolynomialXform>(CLSID_PolynomialXform);
        const auto source = cloud({image.begin(), image.begin() + count}), target = cloud(ground(size_t(count), bend));
        ASSERT_EQ(xform->DefineFromControlPoints(source.get(), target.get(), order), S_OK);
        // This place is not among the control points, so the formula must hold between them, too.
        const WKSPoint place{3333, -2222};
        expectNear(moved(xform, norvTransformForward, place), tilted(place, bend), 1e-6);
        expectNear(moved(xform, norvTransformReverse, tilted(place, bend)), place, 1e-5);
        double error = 1;
        EXPECT_EQ(xform->get_FitError(norvTransformForward, &error), S_OK);
        EXPECT_LT(error, 1e-6);
        EXPECT_TRUE(areEqual(stored(xform), xform));
        expectNear(moved(stored(xform), norvTransformReverse, tilted(place, bend)), place, 1e-5);
        // Two pairs are too few even for order 1, so the same input must be rejected for every
        // order in the list.
        EXPECT_EQ(xform->DefineFromControlPoints(cloud({image[0], image[1]}).get(), cloud({image[0], image[1]}).get(), order),
                  E_INVALIDARG);
    }
}

TEST(PolynomialXform, CoefficientsStandTermAfterTerm) {
    const auto xform = create<IPolynomialXform>(CLSID_PolynomialXform);
    // The six numbers mean x' = 100 + 2x and y' = 500 - 2y, so (3, -4) becomes (106, 508). The
    // empty second argument asks for the inverse of the first.
    ASSERT_EQ(xform->DefineFromCoefficients(listOf({100, 2, 0, 500, 0, -2}), Variant(), 1), S_OK);
    expectNear(moved(xform, norvTransformForward, {3, -4}), {106, 508}, 0);
    expectNear(moved(xform, norvTransformReverse, {106, 508}), {3, -4}, 1e-12);
    Variant coefficients;
    ASSERT_EQ(xform->get_Coefficients(norvTransformReverse, coefficients.Out()), S_OK);
    // Solving the two equations gives x = -50 + 0.5x' and y = 250 - 0.5y'. The zeros are compared
    // exactly as well.
    EXPECT_EQ(numbersIn(coefficients), (std::vector<double>{-50, 0.5, 0, 250, 0, -0.5}));
    // Indices are given in the order of the dimensions, term first: term 2 is y, and 1 selects the
    // y coordinate. This is the last of the six numbers, at 2 + 1 × 3 = 5.
    const int32_t last[] = {2, 1};
    double element = 0;
    SafeArrayGetElement(coefficients.Array(), last, &element);
    EXPECT_EQ(element, -0.5);
    // Order 1 needs 3 terms for each of the two coordinates, so three numbers are only half of
    // them.
    EXPECT_EQ(xform->DefineFromCoefficients(listOf({1, 2, 3}), Variant(), 1), E_INVALIDARG);

    // the coefficients of a fitted transform define the same one again
    xform->DefineFromControlPoints(cloud(image).get(), cloud(ground(image.size(), 1)).get(), 2);
    ASSERT_EQ(xform->get_Coefficients(norvTransformForward, coefficients.Out()), S_OK);
    const auto again = create<IPolynomialXform>(CLSID_PolynomialXform);
    ASSERT_EQ(again->DefineFromCoefficients(coefficients, Variant(), 2), S_OK);
    expectNear(moved(again, norvTransformForward, {3333, -2222}), tilted({3333, -2222}, 1), 1e-5);
    expectNear(moved(again, norvTransformReverse, tilted({3333, -2222}, 1)), {3333, -2222}, 1e-4);
    // The inverse of order 2 is not itself a polynomial, yet coefficients must be returned in the
    // usual form: 6 terms for x and 6 for y.
    ASSERT_EQ(again->get_Coefficients(norvTransformReverse, coefficients.Out()), S_OK);
    EXPECT_EQ(numbersIn(coefficients).size(), 12u);

    // Redefining an object of order 2 this way must leave nothing of the earlier fit behind, so it
    // has to equal a new one.
    EXPECT_EQ(xform->DefineFromCoefficients(Variant(), Variant(), 1), S_OK);
    EXPECT_TRUE(isIdentity(xform));
    EXPECT_TRUE(areEqual(xform, create<IPolynomialXform>(CLSID_PolynomialXform)));
}

TEST(PolynomialXform, AMissingDirectionFailsOnlyWhenUsed) {
    const auto xform = create<IPolynomialXform>(CLSID_PolynomialXform);
    std::vector<WKSPoint> heights;
    // Both target coordinates depend on x alone, so the whole image falls on the line x' = y'.
    // Forward is well defined, with 1000 × 0.01 + 300 = 310, but no position can be recovered from
    // the line.
    for (const WKSPoint& point : image) heights.push_back({point.x * 0.01 + 300, point.x * 0.01 + 300});
    ASSERT_EQ(xform->DefineFromControlPoints(cloud(image).get(), cloud(heights).get(), 1), S_OK);
    expectNear(moved(xform, norvTransformForward, {1000, 5}), {310, 310}, 1e-9);
    WKSPoint point{310, 310};
    EXPECT_LT(xform->Transform(norvTransformReverse, 1, &point), 0);
    // The failed call must not have touched its input.
    EXPECT_EQ(point.x, 310);
}

TEST(PolynomialXform, ControlPointsAreLive) {
    const auto xform = create<IPolynomialXform>(CLSID_PolynomialXform);
    ComPtr<IPointCollection> source, target;
    EXPECT_EQ(xform->get_ControlPoints(&source, &target), S_FALSE);
    // The transform has no reference of its own yet and must take that of the target points.
    const auto map = cloud(ground(3, 0));
    query<IGeometry>(map)->putref_SpatialReference(referenceOf(3035).get());
    xform->DefineFromControlPoints(cloud({image[0], image[1], image[2]}).get(), map.get(), 1);
    ComPtr<ISpatialReference> reference;
    xform->get_SpatialReference(&reference);
    EXPECT_TRUE(query<IProjectedCoordinateSystem>(reference));
    ASSERT_EQ(xform->get_ControlPoints(&source, &target), S_OK);
    // The targets run along rows while the image corners run around the outline. y still fits
    // exactly, but x alternates 10, 20, 10, 20 around the rectangle, for which the best plane is
    // the constant 15. Each point is thus off by 5 in x and 0 in y, so the root mean square error
    // is 5.
    const WKSPoint others[] = {{10, 10}, {20, 10}, {10, 20}, {20, 20}};
    source->SetPoints(4, image.data());
    target->SetPoints(4, others);
    // The transform receives its own collections as input, so it must not clear them before it has
    // read them. The same object must be returned afterwards.
    ASSERT_EQ(xform->DefineFromControlPoints(source.get(), target.get(), 1), S_OK);
    ComPtr<IPointCollection> same;
    xform->get_ControlPoints(&same, nullptr);
    EXPECT_TRUE(sameObject(same.get(), source.get()));
    double error = 0;
    EXPECT_EQ(xform->get_FitError(norvTransformForward, &error), S_OK);
    EXPECT_NEAR(error, 5, 1e-9);
}

TEST(PolynomialXform, ExtentsHoldEdgesThatBulge) {
    // The offset is 0 at x = 0 and x = 20, and 40 at x = 10. The upper edge at y = 12 therefore
    // reaches 52 in its middle while its ends stay at 12, so a box made of the corners alone would
    // miss 40 units.
    const auto bulge = [](const WKSPoint& p) { return WKSPoint{p.x, p.y + 40 - 0.4 * (p.x - 10) * (p.x - 10)}; };
    for (const int order : {2, 3}) {
        std::vector<WKSPoint> places, map;
        for (const double y : {0, 3, 7, 12})
            for (const double x : {0, 6, 13, 20}) places.push_back({x + y / 9, y}), map.push_back(bulge(places.back()));
        const auto xform = create<IPolynomialXform>(CLSID_PolynomialXform);
        ASSERT_EQ(xform->DefineFromControlPoints(cloud(places).get(), cloud(map).get(), order), S_OK);
        const auto box = makeEnvelope(0, 0, 20, 12);
        ASSERT_EQ(xform->TransformExtent(norvTransformForward, box.get()), S_OK);
        WKSEnvelope found;
        check(box->QueryWKSEnvelope(&found));
        EXPECT_NEAR(found.ymax, 52, 1e-6) << order;
        EXPECT_NEAR(found.ymin, 0, 1e-6) << order;
    }
}

// The inverse uses the derivatives. Where these are discontinuous, rasters are transformed pixel by pixel.
TEST(GridSurface, SlopesTellHowPlacesMove) {
    // The spacing is uneven in both directions, so a derivative that ignores the width of its cell
    // shows up as a wrong slope.
    std::vector<WKSPoint> grid, values;
    for (const double y : {-5, -1, 2, 8})
        for (const double x : {0, 2, 3, 7, 9}) grid.push_back({x, y}), values.push_back({std::sin(3 * x + y), std::cos(x - 2 * y)});
    GridSurface surface;
    ASSERT_TRUE(surface.fit(grid, values));
    constexpr double step = 1e-6;
    // A central difference: each field holds how fast that coordinate of the surface changes for
    // one unit of x or y.
    const auto slope = [](const Tangent& from, const Tangent& to) {
        return WKSPoint{(to.point.x - from.point.x) / (2 * step), (to.point.y - from.point.y) / (2 * step)};
    };
    // Multiples of 0.25 are exact in binary, so the samples fall precisely on grid lines such as x
    // = 3, and the two sides of the difference then lie in different cells. A kink there would
    // yield the mean of two slopes, which matches neither. The range also extends at least 4 units
    // beyond the grid on every side.
    for (double x = -4; x <= 13; x += 0.25)
        for (double y = -10; y <= 14; y += 0.25) {
            SCOPED_TRACE(x * 1000 + y);
            const Tangent here = surface.at({x, y});
            expectNear(slope(surface.at({x - step, y}), surface.at({x + step, y})), here.alongX, 1e-4);
            expectNear(slope(surface.at({x, y - step}), surface.at({x, y + step})), here.alongY, 1e-4);
        }
}

TEST(PolynomialXform, LeadsThroughAGridOfControlPoints) {
    const struct { double hill; size_t left; int order; bool leads; } cases[] = {
        {300, 20, 3, true}, {300, 20, 2, true}, {300, 20, 1, false}, {300, 19, 3, false}, {2000, 20, 3, false}};  // a gap, a fold
    for (const auto& [hill, left, order, leads] : cases) {
        SCOPED_TRACE(hill + double(left) + order);
        std::vector<WKSPoint> grid, map;
        for (const double row : {0, -2000, -4000, -4700})
            for (const double column : {0, 2000, 4000, 6000, 8000}) grid.push_back({column, row});
        // Keeping 19 of the 20 points removes the last corner, so the fourth row is incomplete.
        grid.resize(left);
        for (const WKSPoint& point : grid) map.push_back(tilted(point, 1));
        // Index 7 is row -2000, column 4000, an inner point. Its right neighbour is about 620
        // metres away: moved by 300 it stays in order, moved by 2000 it passes the neighbour and
        // the grid folds over.
        map[7].x += hill;  // metres; 2000 pixels are 620
        const auto xform = create<IPolynomialXform>(CLSID_PolynomialXform);
        ASSERT_EQ(xform->DefineFromControlPoints(cloud(grid).get(), cloud(map).get(), order), S_OK);
        // Taken before the call below, to tell whether that call changed anything.
        const auto plain = stored(xform);
        Variant before, after;
        xform->get_Coefficients(norvTransformReverse, before.Out());
        EXPECT_EQ(xform->PassThroughControlPoints(), leads ? S_OK : S_FALSE);
        xform->get_Coefficients(norvTransformReverse, after.Out());
        EXPECT_EQ(areEqual(xform, plain), !leads);
        // The coefficients keep describing the plain polynomial, even when the transform no longer
        // follows it.
        for (size_t i = 0; i < numbersIn(before).size(); ++i)
            EXPECT_NEAR(numbersIn(after)[i], numbersIn(before)[i], 1e-9 * std::abs(numbersIn(before)[i]));
        const auto copy = stored(xform);
        EXPECT_TRUE(areEqual(copy, xform));
        for (size_t i = 0; leads && i < grid.size(); ++i) expectNear(moved(xform, norvTransformForward, grid[i]), map[i], 1e-8);
        // Forward and reverse, across the seams and beyond them, without any discontinuity.
        for (double x = -3000; leads && x <= 11000; x += 250)
            for (double y = -7000; y <= 3000; y += 250) {
                // Going forward through the stored copy and back through the original also shows
                // that both use the same surface. The second comparison moves the place by a
                // millionth of a pixel, so a jump above 1e-5 between neighbouring cells would be
                // noticed.
                const WKSPoint place = moved(copy, norvTransformForward, {x, y});
                expectNear(moved(xform, norvTransformReverse, place), {x, y}, 1e-5);
                expectNear(moved(xform, norvTransformForward, {x + 1e-6, y - 1e-6}), place, 1e-5);
            }
    }
}

TEST(ProjectiveXform, FourPairsAreEnough) {
    // The divisor grows from 1 at the first corner to 1.25 at (9000, -7000) and never nears 0
    // within the image.
    const auto keystone = [](const WKSPoint& p) {
        const double below = 1 + 2e-5 * p.x - 1e-5 * p.y;
        return WKSPoint{4200000 + (0.3 * p.x + 0.01 * p.y) / below, 5500000 + (0.02 * p.x + 0.31 * p.y) / below};
    };
    // Four pairs give 8 equations for the 8 coefficients; with 11 pairs least squares has to reach
    // the same result.
    for (const size_t count : {size_t(4), image.size()}) {
        std::vector<WKSPoint> map;
        for (size_t i = 0; i < count; ++i) map.push_back(keystone(image[i]));
        const auto xform = create<IProjectiveXform>(CLSID_ProjectiveXform);
        EXPECT_TRUE(isIdentity(xform));
        ASSERT_EQ(xform->DefineFromControlPoints(cloud({image.begin(), image.begin() + int(count)}).get(), cloud(map).get()), S_OK);
        expectNear(moved(xform, norvTransformForward, {3333, -2222}), keystone({3333, -2222}), 1e-6);
        expectNear(moved(xform, norvTransformReverse, keystone({3333, -2222})), {3333, -2222}, 1e-5);
        Variant coefficients;
        ASSERT_EQ(xform->get_Coefficients(norvTransformForward, coefficients.Out()), S_OK);
        const auto again = create<IProjectiveXform>(CLSID_ProjectiveXform);
        ASSERT_EQ(again->put_Coefficients(norvTransformForward, coefficients), S_OK);
        // The large offsets enter the coefficients: h0 is 0.3 + 4200000 × 2e-5 = 84.3. Much of
        // this cancels when the numbers are inverted, so the tolerance is ten times wider than
        // above.
        expectNear(moved(again, norvTransformReverse, keystone({3333, -2222})), {3333, -2222}, 1e-4);
        EXPECT_TRUE(areEqual(stored(xform), xform));
    }
}

// Two lenses that see a metre of ground in millimetres, thousands of kilometres from the map's origin.
TEST(ProjectiveXform, LeadsBackFromFarAway) {
    // Products of such coordinates reach 7704000² ≈ 5.9e13, where neighbouring doubles are 1/128
    // apart, while the corners deviate from a square by one or two thousandths. A fit that works
    // with the raw coordinates can lose exactly these deviations.
    const std::vector<WKSPoint> ground{{724000, 7704000}, {724001, 7704000}, {724001, 7704001}, {724000, 7704001}};
    const std::vector<WKSPoint> seen{{724000.02, 7704000.03}, {724001.021, 7704000.03}, {724001.02, 7704001.032}, {724000.022, 7704001.03}};
    const auto xform = create<IProjectiveXform>(CLSID_ProjectiveXform);
    ASSERT_EQ(xform->DefineFromControlPoints(cloud(ground).get(), cloud(seen).get()), S_OK);
    for (size_t i = 0; i < ground.size(); ++i) {
        expectNear(moved(xform, norvTransformForward, ground[i]), seen[i], 1e-4);
        expectNear(moved(xform, norvTransformReverse, seen[i]), ground[i], 1e-4);
    }
}

// Expected numbers: cs2cs.
TEST(ProjectionXform, ProjectsFromItsNativeReference) {
    const auto xform = create<IGeodataXform>(CLSID_ProjectionXform);
    EXPECT_TRUE(isIdentity(xform));
    // Both references are needed before anything is projected; points are longitude first, then
    // latitude.
    query<IProjectionXformSettings>(xform)->putref_NativeSpatialReference(referenceOf(4326).get());
    xform->putref_SpatialReference(referenceOf(32632).get());
    EXPECT_FALSE(isIdentity(xform));
    expectNear(moved(xform, norvTransformForward, {9.7, 47.5}), {552719.288431, 5260967.174356}, 2e-6);
    expectNear(moved(xform, norvTransformReverse, {552719.288431, 5260967.174356}), {9.7, 47.5}, 1e-9);

    const auto box = makeEnvelope(6, 47, 12, 48);
    ASSERT_EQ(xform->TransformExtent(norvTransformForward, box.get()), S_OK);
    double top = 0;
    box->get_YMax(&top);
    // Away from the central meridian at 9 degrees, parallels curve northwards. The box is
    // therefore highest at its upper corners and lowest in the middle of its southern edge.
    const WKSPoint corner = moved(xform, norvTransformForward, {6, 48}), bottom = moved(xform, norvTransformForward, {9, 47});
    EXPECT_NEAR(top, corner.y, 1);
    double low = 0;
    box->get_YMin(&low);
    EXPECT_NEAR(low, bottom.y, 1) << "the southern edge sags below its corners";

    // Latitudes beyond 90 cannot be projected. If all points fail, the call fails and leaves them
    // as they were; one good point is enough for S_OK, and the bad ones become NaN.
    WKSPoint lost[] = {{9, 95}, {9, 97}};
    EXPECT_LT(xform->Transform(norvTransformForward, 2, lost), 0);
    EXPECT_EQ(lost[1].y, 97);
    WKSPoint mixed[] = {{9, 95}, {9, 0}};
    EXPECT_EQ(xform->Transform(norvTransformForward, 2, mixed), S_OK);
    EXPECT_TRUE(std::isnan(mixed[0].x));
    EXPECT_NEAR(mixed[1].x, 500000, 1e-6);
}

TEST(PlainXforms, AreKnownByTheirInterfaces) {
    for (const GUID& clsid :
         {CLSID_IdentityXform, CLSID_ProjectionXform, CLSID_PolynomialXform, CLSID_ProjectiveXform, CLSID_TransformationXform}) {
        const auto xform = create<IGeodataXform>(clsid);
        // The marker interface must identify the identity class alone: a new projection or
        // polynomial also acts as the identity, but does not implement it.
        EXPECT_EQ(bool(query<IIdentityXform>(xform)), clsid == CLSID_IdentityXform);
        EXPECT_FALSE(query<ISensorXform>(xform) || query<IGeodataXform2>(xform) || query<IRasterXform>(xform));
        EXPECT_TRUE(query<IGeodataXformInfo>(xform) && query<ITransformation>(xform));
        ComPtr<ISpatialReference> reference;
        xform->get_SpatialReference(&reference);
        // A new transform has a reference object that stands for an unknown system, not a null
        // pointer.
        EXPECT_TRUE(query<IUnknownSpatialReference>(reference));
        EXPECT_TRUE(areEqual(stored(xform), xform));
    }
}

TEST(SharedArithmetic, ScalesCellsByTheirArea) {
    // The area grows by 8 × 2 = 16, so both sides are multiplied by 4, the square root: 1 × 3
    // becomes 4 × 12. As the centre at x = 50 is refused, the result must come from a corner.
    const PointTransform stretch = [](int32_t count, WKSPoint* points) {
        for (int32_t i = 0; i < count; ++i) {
            if (points[i].x > 40 && points[i].x < 60) return E_FAIL;   // the centre of the extent below
            points[i] = {points[i].x * 8, points[i].y * 2};
        }
        return S_OK;
    };
    double width = 1, height = 3;
    EXPECT_EQ(transformCellsize(stretch, makeEnvelope(0, 0, 100, 100).get(), &width, &height), S_OK);
    EXPECT_NEAR(width, 4, 1e-12);
    EXPECT_NEAR(height, 12, 1e-12);
    EXPECT_EQ(transformCellsize([](int32_t, WKSPoint*) { return E_FAIL; }, nullptr, &width, &height), S_OK);
    EXPECT_EQ(width, 0);
    // The width is still 0 from the failure above. A cell without area gives no ratio, so the
    // height must stay 5 instead of becoming 20 or NaN.
    height = 5;
    EXPECT_EQ(transformCellsize(stretch, nullptr, &width, &height), S_OK);
    EXPECT_EQ(height, 5);
}

TEST(XformChain, RunsThroughItsMembers) {
    const auto chain = create<IXformChain>(CLSID_XformChain);
    EXPECT_TRUE(isIdentity(chain));
    const auto pixels = create<IPolynomialXform>(CLSID_PolynomialXform);
    // Pixel (700, -500) becomes 9 + 0.7 = 9.7 and 48 - 0.5 = 47.5 degrees, the place whose
    // projection was checked above.
    pixels->DefineFromCoefficients(listOf({9, 0.001, 0, 48, 0, 0.001}), Variant(), 1);
    pixels->putref_SpatialReference(referenceOf(4326).get());
    const auto projection = create<IGeodataXform>(CLSID_ProjectionXform);
    projection->putref_SpatialReference(referenceOf(32632).get());
    chain->Append(pixels.get());
    chain->Append(projection.get());
    // The projection was appended without a native reference and takes WGS 1984 from the
    // polynomial before it, so both members must be in place first.
    ASSERT_EQ(chain->Update(), S_OK);
    EXPECT_FALSE(isIdentity(chain));
    expectNear(moved(chain, norvTransformForward, {700, -500}), {552719.288431, 5260967.174356}, 2e-6);
    expectNear(moved(chain, norvTransformReverse, {552719.288431, 5260967.174356}), {700, -500}, 1e-5);

    // the box of the outline, not of corners transformed one by one
    const auto box = makeEnvelope(-3000, -500, 3000, 0);
    ASSERT_EQ(chain->TransformExtent(norvTransformForward, box.get()), S_OK);
    double low = 0;
    box->get_YMin(&low);
    EXPECT_NEAR(low, moved(chain, norvTransformForward, {0, -500}).y, 5);

    ComPtr<IClone> copy;
    ASSERT_EQ(query<IClone>(chain)->Clone(&copy), S_OK);
    EXPECT_TRUE(areEqual(copy, chain));
    // The chain holds this very object, so it changes with it; the clone must own separate members
    // and keep its results.
    pixels->DefineFromCoefficients(Variant(), Variant(), 1);
    expectNear(moved(copy, norvTransformForward, {700, -500}), {552719.288431, 5260967.174356}, 2e-6);
    expectNear(moved(stored(copy), norvTransformForward, {700, -500}), {552719.288431, 5260967.174356}, 2e-6);

    double z = 7;
    EXPECT_EQ(query<IGeodataXform2>(chain)->GetZ(0, 0, &z), S_FALSE);
    // The chain has no sensor model to pass the height to, and must still remember it.
    query<ISensorXform>(chain)->put_ConstantZ(12);
    query<ISensorXform>(chain)->get_ConstantZ(&z);
    EXPECT_EQ(z, 12);
    // A chain that contained itself would never finish transforming.
    EXPECT_EQ(chain->Append(chain.get()), E_INVALIDARG);
    // Removed from the end, because removing index 0 first would turn the projection into index 0.
    // The empty chain then leaves points as they are.
    chain->Remove(1);
    chain->Remove(0);
    expectNear(moved(chain, norvTransformForward, {1, 2}), {1, 2}, 0);
}

TEST(Xform3D, SamplesControlPoints) {
    const auto xform = create<IPolynomialXform>(CLSID_PolynomialXform);
    xform->DefineFromCoefficients(listOf({100, 2, 0, 500, 0, 2}), Variant(), 1);
    const auto imagePoints = cloud({}), mapPoints = cloud({});
    // The extent is on the map and its grid goes back through the transform: (100, 500) belongs to
    // pixel (0, 0), and (300, 300) to (100, -100). A polynomial fitted to the 9 pairs must
    // reproduce the original, here 100 + 6 = 106 and 500 - 8 = 492.
    ASSERT_EQ(create<IControlPointGenerator>(CLSID_Xform3D)
                  ->Sample(xform.get(), makeEnvelope(100, 300, 300, 500).get(), 9, imagePoints.get(), mapPoints.get()),
              S_OK);
    const auto fitted = create<IPolynomialXform>(CLSID_PolynomialXform);
    ASSERT_EQ(fitted->DefineFromControlPoints(imagePoints.get(), mapPoints.get(), 1), S_OK);
    expectNear(moved(fitted, norvTransformForward, {3, -4}), {106, 492}, 1e-9);
    int32_t count = 0;
    imagePoints->get_PointCount(&count);
    EXPECT_EQ(count, 9);

    // A polynomial knows no heights, so z must pass through unchanged.
    WKSPointZ point{3, -4, 77};
    EXPECT_EQ(create<IXform3D>(CLSID_Xform3D)->Transform(xform.get(), 0, 1, &point), S_OK);
    EXPECT_NEAR(point.x, 106, 1e-12);
    EXPECT_EQ(point.z, 77);
}

}
