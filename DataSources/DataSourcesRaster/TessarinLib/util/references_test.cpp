/*
 * Tests the handling of spatial references: reading them from codes, texts and files, comparing
 * them with and without their vertical part, and using them to project cell sizes, extents and
 * points. The last part covers the transforms between pixels and map coordinates. Many of the
 * functions change their arguments in place, among them cell sizes, points and the references
 * themselves. The tests therefore reset values or create new objects between calls, and the order
 * of some steps matters.
 */
#include <cmath>
#include <fstream>
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"
#include "util/CellSizeProjection.h"
#include "util/GeometryTransforms.h"
#include "util/ProjectionHelper.h"
#include "util/SpatialReferenceHelper.h"
#include "util/SpatialReferences.h"
#include "util/VerticalSystems.h"

inline namespace tessarin {

using namespace testing_support;

namespace {
// A code of 0 leaves the extent without a spatial reference, as the pixel and plain map boxes
// below need.
ComPtr<IEnvelope> makeExtent(double xMin, double yMin, double xMax, double yMax, int32_t wkid = 0) {
    const auto extent = createObject<IEnvelope>(CLSID_Envelope);
    extent->PutCoords(xMin, yMin, xMax, yMax);
    if (wkid) query<IGeometry>(extent)->putref_SpatialReference(spatialReference(wkid).get());
    return extent;
}

// The result code is dropped, so a failed parse shows only as a null reference; callers that
// depend on it assert the pointer first.
ComPtr<ISpatialReference> parse(const Variant& text) {
    ComPtr<ISpatialReference> reference;
    RasterUtil::ParseSRS(text, &reference);
    return reference;
}
}

TEST(References, Compare) {
    // Code 0 gives a reference object that exists but describes no known system, so it must count
    // as invalid just as null does.
    const auto utm = spatialReference(32633), geographic = spatialReference(4326), unknown = spatialReference(0);
    EXPECT_TRUE(IsValidSpatialReference(utm.get()));
    EXPECT_FALSE(IsValidSpatialReference(nullptr));
    EXPECT_FALSE(IsValidSpatialReference(unknown.get()));
    EXPECT_TRUE(IsSameSpatialReference(utm.get(), spatialReference(32633).get()));
    EXPECT_FALSE(IsSameSpatialReference(utm.get(), geographic.get()));
    EXPECT_TRUE(IsEqualLeftLongitudeNoNames(utm.get(), utm.get()));
    EXPECT_FALSE(IsEqualLeftLongitudeNoNames(utm.get(), geographic.get()));
    EXPECT_EQ(CompareSpatialReference(utm.get(), spatialReference(32633).get()), S_OK);
    const auto raster = makeRaster({.wkid = 32633});
    // With an unknown reference there is nothing to project from or to, so the answer is no
    // although the two differ.
    EXPECT_FALSE(NeedReproject(unknown.get(), raster.get()));
    EXPECT_FALSE(NeedReproject(utm.get(), raster.get()));
    EXPECT_TRUE(NeedReproject(geographic.get(), raster.get()));
}

TEST(References, ComeFromCodesTextsAndFiles) {
    const TemporaryFolder folder;
    BString projection;
    ASSERT_EQ(GetPrjString(spatialReference(32633).get(), &projection), S_OK);
    // The temporary stream closes at the end of the statement, so the file is complete before it
    // is parsed.
    std::ofstream(folder / "a.prj") << String(projection).ToUtf8();
    const auto expected = spatialReference(32633);
    // The same system as a number, as digits in a text, as the path of a file and as the
    // definition itself. Three of them are strings, which the parser has to tell apart by their
    // content.
    const Variant sources[] = {Variant(32633), Variant(L"32633"), Variant(String((folder / "a.prj").c_str())), Variant(String(projection))};
    for (const auto& source : sources) {
        const auto reference = parse(source);
        ASSERT_TRUE(reference);
        EXPECT_TRUE(IsSameSpatialReference(reference.get(), expected.get()));
    }
}

TEST(References, VerticalSystems) {
    // The text holds the horizontal code, a semicolon and then the vertical code.
    const auto with = parse(Variant(L"4326;5773")), without = spatialReference(4326);
    ASSERT_TRUE(with);
    EXPECT_TRUE(RasterUtil::HasVCS(with.get()));
    EXPECT_FALSE(RasterUtil::HasVCS(without.get()));
    // A vertical system on one side only counts as a difference, while two references without one
    // are the same.
    EXPECT_FALSE(RasterUtil::IsVCSSame(with.get(), without.get()));
    EXPECT_TRUE(RasterUtil::IsVCSSame(without.get(), without.get()));
    EXPECT_GE(RasterUtil::GetSRSBrowseName(with.get()).Find(L" / VCS: "), 0) << RasterUtil::GetSRSBrowseName(with.get()).ToUtf8();
    EXPECT_EQ(RasterUtil::GetSRSBrowseName(nullptr), L"Unknown");
    int32_t code = 0;
    RasterUtil::SpatialReferenceHelper helper(with.get());
    EXPECT_TRUE(helper.HasVertical());
    EXPECT_EQ(helper.GetVerticalWKID(&code), S_OK);
    EXPECT_EQ(code, 5773);
    // Without a vertical system on the other side there is nothing to convert to, so no projection
    // is needed; a different vertical code does need one.
    EXPECT_FALSE(helper.NeedVerticalProj(without.get()));
    EXPECT_TRUE(helper.NeedVerticalProj(parse(Variant(L"4326;5703")).get()));
    BString authority, model, name, datum, unit;
    // Both start at values other than the expected 0 and 1, so the checks below also prove that
    // they were written.
    double shift = -1;
    int direction = 0;
    ASSERT_EQ(helper.GetHeightModelFullInfo(&code, &authority, &model, &name, &datum, &unit, &shift, &direction), S_OK);
    EXPECT_EQ(String(model), L"gravity_related_height");
    EXPECT_EQ(String(datum), L"EGM96 geoid");
    EXPECT_EQ(String(unit), L"meter");
    EXPECT_EQ(shift, 0);
    EXPECT_EQ(direction, 1);
    // Copying from a reference without a vertical system removes the one in the target. This
    // changes the reference used throughout the test, so it has to come last.
    ASSERT_EQ(RasterUtil::CopyVCS(without.get(), with.get()), S_OK);
    EXPECT_FALSE(RasterUtil::HasVCS(with.get()));
}

TEST(References, VerticalSystemsComeFromCodesTextsAndFiles) {
    const TemporaryFolder folder;
    // The definition written to the file holds both parts, and parsing it for a vertical system
    // must pick out only that one.
    const auto both = parse(Variant(L"4326;5773"));
    BString projection;
    ASSERT_EQ(GetPrjString(both.get(), &projection), S_OK);
    std::ofstream(folder / "a.prj") << String(projection).ToUtf8();
    const Variant sources[] = {Variant(5773), Variant(L"5773"), Variant(String((folder / "a.prj").c_str())), Variant(String(projection))};
    for (const auto& source : sources) {
        ComPtr<IVerticalCoordinateSystem> vertical;
        ASSERT_EQ(RasterUtil::ParseVCS(source, &vertical), S_OK);
        const auto reference = spatialReference(4326);
        // Changes the reference in place. Passing null, as below, takes the vertical system off
        // again.
        ASSERT_EQ(RasterUtil::SetVCS(reference.get(), vertical.get()), S_OK);
        EXPECT_TRUE(RasterUtil::IsVCSSame(reference.get(), both.get())) << source.Text().ToUtf8();
        ASSERT_EQ(RasterUtil::SetVCS(reference.get(), nullptr), S_OK);
        EXPECT_FALSE(RasterUtil::HasVCS(reference.get()));
    }
    ComPtr<IVerticalCoordinateSystem> ellipsoidal;  // heights above the ellipsoid of ETRS 1989
    ASSERT_EQ(RasterUtil::ParseVCS(Variant(115701), &ellipsoidal), S_OK);
    // Heights above an ellipsoid belong to one datum. 4326 is based on WGS 1984 and refuses them,
    // while 25832 is based on ETRS 1989 and accepts them.
    EXPECT_EQ(RasterUtil::SetVCS(spatialReference(4326).get(), ellipsoidal.get()), E_FAIL);
    EXPECT_EQ(RasterUtil::SetVCS(spatialReference(25832).get(), ellipsoidal.get()), S_OK);
}

TEST(References, DatumsCompare) {
    // Reduces a reference to its geographic system, so projected codes can be compared by the
    // datum beneath them.
    const auto geographic = [](int32_t code) {
        ComPtr<IGeographicCoordinateSystem> system;
        check(GetGeographicCoordinateSystem(spatialReference(code).get(), &system));
        return system;
    };
    // 32633 is a projection of WGS 1984 and 25832 one of ETRS 1989, so each matches the geographic
    // system of its own datum. The two geographic systems differ from each other.
    for (const auto& [first, second, expected] : {std::tuple(4326, 32633, true), {25832, 4258, true}, {4326, 4258, false}})
        EXPECT_EQ(CompareDatums(geographic(first).get(), geographic(second).get()), expected) << first << ' ' << second;
    EXPECT_FALSE(CompareDatums(geographic(4326).get(), nullptr));
}

TEST(References, CellSizesInOtherUnits) {
    // Metres in one degree along the equator: 2 * pi * 6378137 / 360.
    const double degree = 111319.49079327357;
    const auto degrees = spatialReference(4326), metres = spatialReference(3857), feet = spatialReference(2225);  // US survey feet
    // A US survey foot is 1200 / 3937 metres, so 10 feet become 12000 / 3937, about 3.048. Equal
    // references, or two null ones, leave the size as it is.
    const struct { ISpatialReference *from, *to; double cell, expected; } cases[] = {
        {degrees.get(), degrees.get(), 0.5, 0.5}, {degrees.get(), metres.get(), 1, degree}, {metres.get(), degrees.get(), degree, 1},
        {feet.get(), metres.get(), 10, 12000. / 3937}, {nullptr, nullptr, 3, 3}};
    for (const auto& c : cases) {
        double x = c.cell, y = c.cell;
        // Takes S_FALSE as well as S_OK, unlike the exact comparisons further down.
        EXPECT_TRUE(SUCCEEDED(ProjectCellSize(x, y, c.from, c.to, nullptr)));
        EXPECT_NEAR(x, c.expected, c.expected * 1e-9);
        EXPECT_NEAR(y, c.expected, c.expected * 1e-9);
    }
    double x = 10, y = 10;
    // The box touches the zone's central meridian at an easting of 500000 and lies near 45 degrees
    // north.
    const auto area = makeExtent(500000, 5000000, 510000, 5010000, 32633);
    ASSERT_EQ(ProjectCellSize(area.get(), degrees.get(), x, y), S_OK);
    // Ten metres are about 0.00009 degrees northward but 0.000127 eastward, as the meridians
    // converge. The tolerance admits about 0.000088 to 0.000128, so both sizes and those between
    // them pass.
    EXPECT_NEAR(x, 10 / degree * 1.2, 2e-5);  // between the sizes east and north at 45 degrees
    // The call above left degrees in both variables, so they have to be set again.
    x = y = 10;
    // With an extent a missing target is an error, whereas the overload above accepts two null
    // references.
    EXPECT_EQ(ProjectCellSize(area.get(), nullptr, x, y), E_FAIL);
}

// Boxes that extend beyond the target's area of use, across the 180th meridian or round the world.
TEST(References, CellSizesOfLargeAreas) {
    constexpr double degree = 111319.49079327357;
    // Away from the equator a degree is shorter eastward. At 54 degrees north it measures about
    // 65400 by 111300 metres, whose geometric mean of 85300 is close to the 85400 expected for the
    // second box. The last two boxes straddle the equator and keep the full length.
    const struct { WKSEnvelope area; int32_t target; double expected;
    } cases[] = {{{-125, 24, -66, 50}, 5070, 98500},
                 {{-140, 47, -113, 61}, 3005, 85400},
                 {{177, -3, 183, 3}, 3857, degree},
                 {{0, -5, 360, 5}, 3857, degree}};
    for (const auto& [area, target, expected] : cases) {
        double x = 1, y = 1;
        EXPECT_EQ(ProjectCellSize(makeExtent(area.xmin, area.ymin, area.xmax, area.ymax, 4326).get(), spatialReference(target).get(), x, y),
                  S_OK)
            << target;
        // Only x is compared, within one percent.
        EXPECT_NEAR(x, expected, expected / 100) << target << " from " << area.xmin;
    }
    // 0.01 degrees at the equator are about 1113.2 metres. The box crosses the 180th meridian, and
    // a width measured the wrong way round the world would give a very different size.
    double x = 0.01, y = 0.01;
    ASSERT_EQ(ProjectCellSize2(norvRasterCellSizeProjectionEnum(3), makeExtent(179, -1, 181, 1, 4326).get(), spatialReference(3857).get(),
                               x, y),
              S_OK);
    EXPECT_NEAR(x, degree / 100, 1);
}

TEST(References, CompareHeightsOnlyWhenAsked) {
    const auto plain = spatialReference(4326), heights = parse(Variant(L"4326;5773"));
    // The vertical system is left out of the comparison unless the last argument asks for it.
    EXPECT_TRUE(IsSameSpatialReference(plain.get(), heights.get()));
    EXPECT_TRUE(IsSameSpatialReference(heights.get(), heights.get(), VARIANT_TRUE));
    EXPECT_FALSE(IsSameSpatialReference(plain.get(), heights.get(), VARIANT_TRUE));
    const auto dataset = makeDataset({.wkid = 4326});
    // The dataset already has the same horizontal system, yet the reference with heights has to
    // replace the stored one, as reading it back shows.
    ASSERT_EQ(ValidateSpatialReference(dataset.get(), heights.get()), S_OK);
    ComPtr<ISpatialReference> stored;
    query<IGeoDataset>(dataset)->get_SpatialReference(&stored);
    EXPECT_TRUE(RasterUtil::HasVCS(stored.get()));
}

TEST(References, ShapesKeepTheirCourse) {
    // The parallels of this box are curves in the target projection. Projecting only the four
    // corners would turn them into straight chords and change the area.
    const auto europe = makeExtent(-10, 35, 30, 70, 4326);
    ComPtr<IGeometry> projected;
    double area = 0;
    ASSERT_EQ(ShapePreservingProject(europe.get(), spatialReference(3035).get(), &projected), S_OK);
    // The target is an equal-area projection, so the planar area can be compared with that on the
    // ellipsoid. 2 * pi / 9 is the box's 40 degrees of longitude in radians, and the radius is in
    // thousands of kilometres, which gives about 10.4 million square kilometres.
    query<IArea>(projected)->get_Area(&area);
    // The area between the authalic latitudes.
    EXPECT_NEAR(area / 1e12, 2 * 3.14159265 / 9 * 6.371007181 * 6.371007181 * (std::sin(1.2196) - std::sin(0.6087)), 0.02);
}

TEST(References, PixelsToMap) {
    // The origin (100, 200) is the upper left corner, and pixel coordinates refer to centres.
    // Pixel (0, 0) with cells of 10 lies at 100 + 5 = 105 and 200 - 5 = 195. A cell size of zero
    // leaves the point as it is and answers S_FALSE.
    const struct { double x, y; norvTransformDirection direction; double cell, toX, toY; HRESULT result;
    } cases[] = {{0, 0, norvTransformForward, 10, 105, 195, S_OK},
                 {105, 195, norvTransformReverse, 10, 0, 0, S_OK},
                 {7, 7, norvTransformForward, 0, 7, 7, S_FALSE}};
    for (const auto& c : cases) {
        const auto point = createObject<IPoint>(CLSID_Point);
        point->PutCoords(c.x, c.y);
        EXPECT_EQ(RasterUtil::TransformPoint(100, 200, c.cell, c.cell, c.direction, point.get()), c.result);
        double x, y;
        point->QueryCoords(&x, &y);
        EXPECT_DOUBLE_EQ(x, c.toX);
        EXPECT_DOUBLE_EQ(y, c.toY);
    }
    // The ring is left open, with three points and no closing one, and its points must still be
    // transformed one by one.
    const auto openRing = createObject<IPointCollection>(CLSID_Polygon);
    WKSPoint corners[] = {{0, 0}, {1, 0}, {0, 1}};
    openRing->SetPoints(3, corners);
    EXPECT_EQ(RasterUtil::Transform(100, 200, 10, 10, norvTransformForward, query<IGeometry>(openRing).get()), S_OK);
    openRing->QueryPoints(0, 3, corners);
    // Column 1 lies at 100 + 1.5 * 10 = 115, and row 1 at 200 - 1.5 * 10 = 185.
    EXPECT_TRUE(corners[1].x == 115 && corners[2].y == 185);
    double conversion = 0;
    EXPECT_EQ(RasterUtil::ScaleToMapConversion(spatialReference(32633).get(), 1, &conversion), S_OK);
    // At a scale of 1 the result is the length of an inch in the reference's unit, here metres.
    EXPECT_DOUBLE_EQ(conversion, 0.0254);
}

// Map coordinates become columns and rows, the centre of the first pixel being (0, 0).
TEST(References, MapToPixels) {
    // Covers 100 to 140 across and 200 to 230 upward, so the centre of the first pixel is (105,
    // 225).
    const auto dataset = makeDataset({.columns = 4, .rows = 3, .left = 100, .bottom = 200, .cellSize = 10});
    ComPtr<IGeodataXform> xform;
    ASSERT_EQ(RasterUtil::ComputePixelXform(dataset.get(), &xform), S_OK);
    // The second point is the lower right corner, half a cell beyond the last centre: (140 - 105)
    // / 10 = 3.5 and (225 - 200) / 10 = 2.5.
    WKSPoint points[] = {{105, 225}, {140, 200}};
    ASSERT_EQ(xform->Transform(norvTransformForward, 2, points), S_OK);
    EXPECT_NEAR(points[0].x, 0, 1e-9);
    EXPECT_NEAR(points[0].y, 0, 1e-9);
    EXPECT_NEAR(points[1].x, 3.5, 1e-9);
    EXPECT_NEAR(points[1].y, 2.5, 1e-9);
    // The map box is in pixel coordinates. The first extent becomes columns -0.5 to 3.5 and lies
    // within it; the second becomes 9.5 to 13.5, beyond its edge at 5, and is reported as
    // crossing.
    const auto map = makeExtent(-5, -5, 5, 5);
    EXPECT_FALSE(RasterUtil::CrossesAntimeridian(makeExtent(100, 200, 140, 230).get(), map.get(), xform.get()));
    EXPECT_TRUE(RasterUtil::CrossesAntimeridian(makeExtent(200, 200, 240, 230).get(), map.get(), xform.get()));
}

TEST(References, RastersLoseTheirTransform) {
    const auto dataset = makeDataset();
    // Gives the dataset a transform, which has to be there before the raster is made from it.
    placeOnMap(dataset.get(), 40, 30);
    const auto raster = fullRaster(dataset.get());
    ComPtr<IGeodataXform> removed, again;
    ASSERT_EQ(RasterUtil::RemoveGeodataXform(raster.get(), &removed), S_OK);
    EXPECT_TRUE(removed);
    ComPtr<IEnvelope> extent;
    check(need<IRasterProps>(raster)->get_Extent(&extent));
    // Without the transform the extent is back in pixel units, four columns by three rows.
    EXPECT_EQ(extentText(extent.get()), "0 0 4 3");
    // Removing again still succeeds but returns no transform, so callers have to check the pointer
    // and not only the result.
    EXPECT_EQ(RasterUtil::RemoveGeodataXform(raster.get(), &again), S_OK);
    EXPECT_FALSE(again);
}

TEST(References, CoveredAreas) {
    // Shifted by 5 of 10 columns, the rasters share half their area. The threshold is inclusive:
    // 0.5 passes and 0.6 does not.
    const auto left = makeRaster({.columns = 10, .rows = 10}), right = makeRaster({.columns = 10, .rows = 10, .left = 5});
    EXPECT_TRUE(RasterUtil::Covered(query<IGeoDataset>(left).get(), query<IGeoDataset>(right).get(), 0.5));
    EXPECT_FALSE(RasterUtil::Covered(query<IGeoDataset>(left).get(), query<IGeoDataset>(right).get(), 0.6));
}

TEST(References, GeometriesProject) {
    const auto point = createObject<IPoint>(CLSID_Point);
    // The easting of 500000 lies on the central meridian of the zone, 15 degrees east, and the
    // northing corresponds to 45 degrees north.
    point->PutCoords(500000, 4982950.4);
    query<IGeometry>(point)->putref_SpatialReference(spatialReference(32633).get());
    // Projects in place, so the point now holds degrees. The way back below starts from this
    // result and would be meaningless if this step failed.
    ASSERT_EQ(RasterUtil::Project(query<IGeometry>(point).get(), spatialReference(4326).get()), S_OK);
    double x, y;
    point->QueryCoords(&x, &y);
    EXPECT_NEAR(x, 15, 1e-9);
    EXPECT_NEAR(y, 45, 1e-3);

    RasterUtil::ProjectionHelper helper;
    int16_t geographicMissing = 0, verticalMissing = 0;
    ASSERT_EQ(helper.Project(query<IGeometry>(point).get(), spatialReference(32633).get(), &geographicMissing, &verticalMissing), S_OK);
    point->QueryCoords(&x, &y);
    // The round trip has to return to the starting coordinates within a millimetre.
    EXPECT_NEAR(x, 500000, 1e-3);
    EXPECT_NEAR(y, 4982950.4, 1e-3);
}

}
