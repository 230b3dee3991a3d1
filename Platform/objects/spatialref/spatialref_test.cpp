/*
 * Checks coordinate systems, their texts, units, horizons and datum shifts through the interfaces
 * of the object model. Small helpers turn codes and texts into references through the factory, and
 * the tests query these for the further interfaces that they need. Expected values are either
 * exact constants or results of PROJ's own tools, compared with a tolerance. The set of default
 * transformations is shared by the factories, so a test that adds to it has to remove its entries
 * again.
 */
#include <gtest/gtest.h>
#include <cmath>
#include <fstream>
#include <thread>
#include <vector>
#include "Modules/testing/testing.h"
#include "platform.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

// EXPECT is used here and in fromCode because ASSERT can only leave a function that returns void.
// After a failure the caller still gets a pointer, but a null one.
ComPtr<ISpatialReferenceFactory2> factory() {
    ComPtr<ISpatialReferenceFactory2> newFactory;
    EXPECT_EQ(HxCreateInstance(CLSID_SpatialReferenceEnvironment, newFactory), S_OK);
    return newFactory;
}
ComPtr<ISpatialReference> fromCode(int32_t code) {
    ComPtr<ISpatialReference> reference;
    EXPECT_EQ(factory()->CreateSpatialReference(code, &reference), S_OK) << code;
    return reference;
}
// The result of the call is ignored on purpose: a text that can't be read is a valid case and
// shows as a null reference.
ComPtr<ISpatialReference> fromText(const wchar_t* text) {
    ComPtr<ISpatialReference> reference;
    factory()->CreateFromText(const_cast<BSTR>(text), &reference);
    return reference;
}
// Tells three cases apart: -1 for no reference, 0 for a reference without a code, otherwise the
// code itself.
int32_t codeOf(const ComPtr<ISpatialReference>& reference) {
    int32_t code = -1;
    if (reference) reference->get_FactoryCode(&code);
    return code;
}

}

TEST(SpatialReference, KindsShowInTheirInterfaces) {
    ComPtr<ISpatialReference> unknown, image;
    HxCreateInstance(CLSID_UnknownCoordinateSystem, unknown);
    HxCreateInstance(CLSID_ImageCoordinateSystem, image);
    const auto geographic = fromCode(4326), projected = fromCode(32633);
    // The order of the queries gives the columns of the vectors below; a new interface needs a new
    // column in all four of them.
    const auto answers = [](const ComPtr<ISpatialReference>& reference) {
        return std::vector<bool>{bool(query<IGeographicCoordinateSystem>(reference)),
                                 bool(query<IProjectedCoordinateSystem2>(reference)),
                                 bool(query<IImageCoordinateSystem>(reference)),
                                 bool(query<IUnknownSpatialReference>(reference)),
                                 bool(query<ISpatialReferenceComparison>(reference)),
                                 bool(query<IVerticalAccess>(reference)),
                                 bool(query<IPrecisionSwitch>(reference)),
                                 bool(query<IOwnPrecision>(reference)),
                                 bool(query<ISpatialReferenceExport>(reference)),
                                 bool(query<IProjectionFileText>(reference))};
    };
    EXPECT_EQ(answers(geographic), (std::vector<bool>{1, 0, 0, 0, 1, 1, 1, 0, 1, 1}));
    // The fifth column is 0 only here, because projected systems are compared through
    // IProjectedCoordinateSystem2, the second column.
    EXPECT_EQ(answers(projected), (std::vector<bool>{0, 1, 0, 0, 0, 1, 1, 0, 1, 1}));
    EXPECT_EQ(answers(image), (std::vector<bool>{0, 0, 1, 0, 1, 0, 0, 0, 0, 0}));
    // An unknown reference can be exported as text, but has no content for projection files and no
    // precision switch. Its marker IOwnPrecision takes the place of the switch.
    EXPECT_EQ(answers(unknown), (std::vector<bool>{0, 0, 0, 1, 1, 0, 0, 1, 1, 0}));
}

// Definitions are kept until the process ends.
TEST(SpatialReference, GiantTextsAreRefused) {
    // The text is split where the name of the system goes, so that only the length of the name
    // differs: 100 characters are accepted, 200000 are refused.
    const std::wstring
        start = L"GEOGCS[\"",
        rest =
            L"\",DATUM[\"D_WGS_1984\",SPHEROID[\"WGS_1984\",6378137.0,298.257223563]],PRIMEM[\"Greenwich\",0.0],UNIT[\"Degree\",0.0174532925199433]]";
    ComPtr<ISpatialReference> reference;
    EXPECT_EQ(factory()->CreateFromText(BString((start + std::wstring(100, L'x') + rest).c_str()), &reference), S_OK);
    reference.reset();
    // Failure codes have their top bit set and are negative as an HRESULT, so this accepts
    // whichever error is returned, but not S_FALSE.
    EXPECT_LT(factory()->CreateFromText(BString((start + std::wstring(200000, L'x') + rest).c_str()), &reference), 0);
}

TEST(SpatialReference, TextsOfAnyAgeFindTheirCode) {
    // Most texts contain no code, so it has to be found from the definition, even where names are
    // spelled differently or axes are swapped. The rows with -1 must give no reference at all.
    // That includes EPSG:4978, which is a registered code but a geocentric system, neither
    // geographic nor projected.
    const std::pair<const wchar_t*, int32_t> cases[] = {
        {L"EPSG:32633", 32633},
        {L"+proj=utm +zone=33 +datum=WGS84 +units=m", 32633},
        {L"GEOGCS[\"GCS_WGS_1984\",DATUM[\"D_WGS_1984\",SPHEROID[\"WGS_1984\",6378137.0,298.257223563]],PRIMEM[\"Greenwich\",0.0],UNIT[\"Degree\",0.0174532925199433]]",
         4326},
        {L"PROJCS[\"ETRS_1989_LAEA\",GEOGCS[\"GCS_ETRS_1989\",DATUM[\"D_ETRS_1989\",SPHEROID[\"GRS_1980\",6378137.0,298.257222101]],PRIMEM[\"Greenwich\",0.0],UNIT[\"Degree\",0.0174532925199433]],"
         L"PROJECTION[\"Lambert_Azimuthal_Equal_Area\"],PARAMETER[\"False_Easting\",4321000.0],PARAMETER[\"False_Northing\",3210000.0],PARAMETER[\"Central_Meridian\",10.0],"
         L"PARAMETER[\"Latitude_Of_Origin\",52.0],UNIT[\"Meter\",1.0]]",
         3035},
        {L"Projection    UTM\nZone          33\nDatum         WGS84\nSpheroid      WGS84\nUnits         METERS\nZunits        NO\nXshift        0.0\nYshift        0.0\nParameters\n",
         32633},
        // With the axes in the opposite order to the database
        {L"GEOGCS[\"DHDN\",DATUM[\"Deutsches_Hauptdreiecksnetz\",SPHEROID[\"Bessel 1841\",6377397.155,299.1528128]],"
         L"PRIMEM[\"Greenwich\",0],UNIT[\"degree\",0.0174532925199433],AXIS[\"Longitude\",EAST],AXIS[\"Latitude\",NORTH]]",
         4314},
        {L"PROJCS[\"MGI / Austria GK East\",GEOGCS[\"MGI\",DATUM[\"Militar_Geographische_Institut\","
         L"SPHEROID[\"Bessel 1841\",6377397.155,299.1528128]],PRIMEM[\"Greenwich\",0],UNIT[\"degree\",0.0174532925199433]],"
         L"PROJECTION[\"Transverse_Mercator\"],PARAMETER[\"latitude_of_origin\",0],PARAMETER[\"central_meridian\",16.3333333333333],"
         L"PARAMETER[\"scale_factor\",1],PARAMETER[\"false_easting\",0],"
         L"PARAMETER[\"false_northing\",-5000000],UNIT[\"metre\",1],AXIS[\"Easting\",EAST],AXIS[\"Northing\",NORTH]]",
         31256},
        {L"Roads", -1},
        {L"", -1},
        {L"GEOGCS[\"broken", -1},
        {L"EPSG:4978", -1},
    };
    for (const auto& [text, code] : cases) EXPECT_EQ(codeOf(fromText(text)), code) << String(text).ToUtf8();
    // The UTM codes are the first and last zones of both hemispheres: 32601 to 32660 in the north,
    // 32701 to 32760 in the south.
    for (const int32_t code : {4326, 3857, 32601, 32660, 32701, 32760, 54030}) EXPECT_EQ(codeOf(fromCode(code)), code);
    ComPtr<ISpatialReference> none;
    EXPECT_EQ(factory()->CreateSpatialReference(999999, &none), E_INVALIDARG);
}

TEST(SpatialReference, ExportsReadBackEqual) {
    ComPtr<ISpatialReference> unknown;
    HxCreateInstance(CLSID_UnknownCoordinateSystem, unknown);
    const auto withHeights = fromText(L"EPSG:32633+5773"), ellipsoidal = fromCode(4979);
    // Each system has something that a text could lose: 4807 counts from Paris in grads, the
    // Lambert projection on a sphere is given by parameters alone, two systems have heights above
    // sea level or the ellipsoid, and the last has no position on the Earth.
    for (const auto& reference : {fromCode(4326), fromCode(2056), fromCode(4807), fromText(L"+proj=laea +lat_0=10 +lon_0=20 +ellps=sphere"),
                                  withHeights, ellipsoidal, unknown}) {
        BString text, prj;
        int32_t bytes = 0;
        ASSERT_EQ(query<ISpatialReferenceExport>(reference)->Export(&text, &bytes), S_OK);
        // UTF-16 takes two bytes for each unit of the string, and the terminating null isn't
        // counted.
        EXPECT_EQ(bytes, int32_t(2 * text.Length()));
        EXPECT_TRUE(areEqual(fromText(text), reference)) << String(text).ToUtf8();
        // The unknown reference doesn't implement this interface and skips the block.
        if (const auto file = query<IProjectionFileText>(reference)) {
            ASSERT_EQ(file->ExportPrj(&prj), S_OK);
            EXPECT_EQ(String(prj).Find(L"\n"), -1);
            EXPECT_TRUE(areEqual(fromText(prj), reference)) << String(prj).ToUtf8();
        }
        EXPECT_TRUE(areEqual(stored(reference), reference));
    }
    // Two pairs that must differ, since the comparisons above would also pass if everything
    // counted as equal. The first pair differs only in its heights, the second in its datum.
    EXPECT_FALSE(areEqual(withHeights, fromCode(32633)));
    EXPECT_FALSE(areEqual(fromCode(4258), fromCode(4326)));

    const testing_support::TemporaryFolder folder;
    BString prj;
    query<IProjectionFileText>(fromCode(32633))->ExportPrj(&prj);
    // The stream is a temporary that ends with this statement, so the file is written and closed
    // before CreateFromFile opens it. The added line break checks that the reader copes with one
    // after the text.
    std::ofstream(folder / "a.prj") << String(prj).ToUtf8() << "\n";
    ComPtr<ISpatialReference> read;
    EXPECT_EQ(factory()->CreateFromFile(String((folder / "a.prj").c_str()).ToBSTR(), &read), S_OK);
    EXPECT_EQ(codeOf(read), 32633);
}

TEST(SpatialReference, UnitsAreExact) {
    // The factors are compared without a tolerance. The US survey foot, 1200 / 3937 = 0.3048006096
    // m, and the foot of 0.3048 m differ by only two millionths, which still makes 0.6 m at a
    // coordinate of 1000000. The last case is a yard of 36 inches, with 39.370147 inches to the
    // metre, or about 0.9143984 m.
    const std::tuple<int32_t, int32_t, double> cases[] = {{32633, 9001, 1.0},
                                                          {2263, 9003, 1200.0 / 3937.0},
                                                          {2222, 9002, 0.3048},
                                                          {27291, 9040, 36 / 39.370147}};
    for (const auto& [system, unitCode, factor] : cases) {
        ComPtr<IUnit> unit;
        ASSERT_EQ(query<IProjectedCoordinateSystem>(fromCode(system))->get_CoordinateUnit(&unit), S_OK);
        int32_t code = 0;
        double metres = 0;
        unit->get_FactoryCode(&code);
        // Stops the test here, because the next line uses the queried pointer.
        ASSERT_TRUE(query<ILinearUnit>(unit));
        query<ILinearUnit>(unit)->get_MetersPerUnit(&metres);
        EXPECT_EQ(code, unitCode);
        EXPECT_EQ(metres, factor);
    }
    ComPtr<IUnit> degree;
    double radians = 0;
    query<IGeographicCoordinateSystem>(fromCode(4326))->get_CoordinateUnit(&degree);
    query<IAngularUnit>(degree)->get_RadiansPerUnit(&radians);
    EXPECT_EQ(radians, 0.017453292519943295);
}

TEST(SpatialReference, VerticalSystemsTellTheirDatum) {
    ComPtr<IVerticalCoordinateSystem> geoid, ellipsoidal;
    ASSERT_EQ(factory()->CreateVerticalCoordinateSystem(5773, &geoid), S_OK);
    ComPtr<IUnknown> datum;
    geoid->get_Datum(&datum);
    // A height above sea level has a vertical datum and must not pass for a geodetic one, so both
    // answers are checked.
    EXPECT_TRUE(query<IVerticalDatum>(datum));
    EXPECT_FALSE(query<IDatum>(datum));
    EXPECT_TRUE(query<IAuthorityInfo>(geoid));

    ASSERT_EQ(query<IVerticalAccess>(fromCode(4979))->get_VerticalCoordinateSystem(&ellipsoidal), S_OK);
    // The getter also returns S_OK when there is no vertical system, so the pointer needs a check
    // of its own.
    ASSERT_TRUE(ellipsoidal);
    ellipsoidal->get_Datum(&datum);
    ASSERT_TRUE(query<IDatum>(datum));
    ComPtr<IDatum> horizontal;
    query<IGeographicCoordinateSystem>(fromCode(4326))->get_Datum(&horizontal);
    // The ellipsoidal heights of 4979 are counted from the same datum as the longitudes and
    // latitudes of 4326.
    EXPECT_TRUE(areEqual(datum, horizontal));
    EXPECT_FALSE(areEqual(geoid, ellipsoidal));
    EXPECT_TRUE(areEqual(stored(geoid), geoid));
}

// Expected heights: cs2cs EPSG:4979 to EPSG:4326+5773.
TEST(SpatialReference, HeightsMoveWhenAsked) {
    // With the flag, the height above the ellipsoid becomes one above the geoid, which lies about
    // 46.5 m higher than the ellipsoid here: 100 - 46.508681 = 53.491319. Without it, z stays at
    // 100 although the target has another vertical system, and the call still succeeds.
    for (const bool flagged : {true, false}) {
        const auto point = makePoint(9.7, 47.5, fromCode(4979).get());
        point->put_Z(100);
        EXPECT_EQ(query<IDatumProjection2>(point)->ProjectFlagged(fromText(L"EPSG:4326+5773").get(), flagged ? norvProjectVertical : 0),
                  S_OK);
        double z = 0;
        point->get_Z(&z);
        EXPECT_NEAR(z, flagged ? 53.491319 : 100, 1e-6);
    }
}

TEST(SpatialReference, LongitudesBeginAtTheLeft) {
    const auto target = fromCode(4326);
    // The initial range from -180 to 180 can't hold 350, so the left longitude has to move.
    // Starting at 0, the range reaches 360 and holds the envelope.
    EXPECT_EQ(query<IGeographicHorizon>(target)->FitLongitudeRange(0, -10, 350, 10), S_OK);
    double left = -1;
    query<IGeographicHorizon>(target)->get_LeftLongitude(VARIANT_TRUE, &left);
    EXPECT_EQ(left, 0);
    // Half of the western extent of web Mercator is longitude -90. In a range that begins at 0,
    // this becomes -90 + 360 = 270.
    const auto point = makePoint(-20037508.342789244 / 2, 0, fromCode(3857).get());
    point->Project(target.get());
    double x = 0;
    point->get_X(&x);
    EXPECT_NEAR(x, 270, 1e-9);
    ComPtr<IClone> copy;
    // The left longitude is part of the state that a clone takes over.
    query<IClone>(target)->Clone(&copy);
    query<IGeographicHorizon>(copy)->get_LeftLongitude(VARIANT_TRUE, &left);
    EXPECT_EQ(left, 0);
}

TEST(SpatialReference, HorizonHoldsTheAreaOfUse) {
    WKSEnvelope horizon;
    query<IProjectedHorizon>(fromCode(3857))->QueryHorizon(&horizon);
    // Compared exactly: the limit is half the circumference of a sphere with a radius of 6378137
    // m, pi * 6378137.
    EXPECT_EQ(horizon.xmin, -20037508.342789244);
    EXPECT_EQ(horizon.ymax, 20037508.342789244);
    query<IProjectedHorizon>(fromCode(32633))->QueryHorizon(&horizon);
    // 166021 and 833979 are the edges of a UTM zone at the equator, each 333979 m from the central
    // meridian at 500000. The horizon must go beyond them, and beyond the northern limit of the
    // zone too.
    EXPECT_LT(horizon.xmin, 166021);
    EXPECT_GT(horizon.xmax, 833979);
    EXPECT_LE(horizon.ymin, 0);
    EXPECT_GT(horizon.ymax, 9329005);
    query<IProjectedHorizon>(fromCode(5070))->QueryHorizon(&horizon);
    EXPECT_LT(horizon.ymin, -900000);  // southern Mexico lies beyond the area of use
    query<IProjectedHorizon>(fromCode(2169))->QueryHorizon(&horizon);
    // The box is centred on (80000, 100000) and extends 230 km to either side and 330 km up and
    // down, so the horizon of this national map must include negative coordinates.
    EXPECT_TRUE(horizon.xmin < -150000 && horizon.xmax > 310000 && horizon.ymin < -230000 && horizon.ymax > 430000);

    const auto reference = fromCode(2169);
    WKSEnvelope domain;
    // This has to come before the query: a new reference has no domain and returns NaN, for which
    // all the comparisons below would be false. The horizon still holds the values of 2169 from
    // above.
    reference->SetDefaultXYResolution();
    // The method takes both x limits before the y limits, so the fields are passed one by one
    // rather than in the order of an envelope.
    reference->QueryXYDomain(&domain.xmin, &domain.xmax, &domain.ymin, &domain.ymax);
    EXPECT_TRUE(domain.xmin < horizon.xmin && domain.xmax > horizon.xmax && domain.ymin < horizon.ymin && domain.ymax > horizon.ymax);
}

// Expected positions: cs2cs. Eastings of national maps are prefixed with the zone number.
TEST(SpatialReference, MapsShowAllThatTheyReach) {
    // Stops short of the poles, which Mercator would send to infinity.
    const WKSEnvelope world{-180, -85, 180, 85};
    // Only the x range is checked. A central meridian of 150 puts the edge of the map at -30,
    // inside the box, so the result must span the full width instead of the distance between the
    // projected corners. On the national maps, one side of the box is the central meridian:
    // 39500000 is zone 39 before a false easting of 500000. In the last row the right side is
    // 3500075 rather than 3500000, because the datum shift moves the meridian by 75 m.
    const struct { const wchar_t* map; WKSEnvelope area; double left, right; } cases[] = {
        {L"+proj=robin +lon_0=150 +datum=WGS84", world, -17005833, 17005833},
        {L"+proj=moll +lon_0=180 +datum=WGS84", world, -18040096, 18040096},
        {L"+proj=eqc +lon_0=11 +datum=WGS84", world, -20037508, 20037508},
        {L"+proj=robin +datum=WGS84", {0, 10, 360, 60}, -16927606, 16927606},  // continues at the other edge of the map
        {L"EPSG:3832", world, -20037508, 20037508},  // Mercator round 150 degrees, meant for the Pacific
        {L"EPSG:4527", {116, 39, 117, 40}, 39413373, 39500000},  // Beijing
        {L"EPSG:4647", {8, 50, 9, 51}, 32428333, 32500000},
        {L"+proj=tmerc +lon_0=9 +x_0=3500000 +ellps=bessel +towgs84=598.1,73.7,418.2,0.202,0.045,-2.455,6.7",  // with its own datum shift
         {8, 50, 9, 51}, 3428379, 3500075}};
    for (const auto& [map, area, left, right] : cases) {
        const auto box = makeEnvelope(area.xmin, area.ymin, area.xmax, area.ymax, fromCode(4326).get());
        ASSERT_EQ(box->Project(fromText(map).get()), S_OK);
        WKSEnvelope coordinates;
        box->QueryWKSEnvelope(&coordinates);
        EXPECT_NEAR(coordinates.xmin, left, 2) << String(map).ToUtf8();
        EXPECT_NEAR(coordinates.xmax, right, 2) << String(map).ToUtf8();
    }
}

// Expected shift: cct with EPSG:1777, DHDN to WGS 84 (2), at 9 E 49 N.
TEST(DatumTransformation, WorksEitherWayRound) {
    const auto from = fromCode(4314), to = fromCode(4326);
    const auto environment = factory();
    ComPtr<ITransformation> found;
    // Starts with the opposite of the expected value, so the check below fails if the method
    // doesn't set it.
    norvTransformDirection direction = norvTransformReverse;
    ASSERT_EQ(environment->FindTransformation(VARIANT_FALSE, from.get(), to.get(), makeEnvelope(8, 48, 10, 50, from.get()).get(), &found,
                                              &direction),
              S_OK);
    ASSERT_TRUE(found);
    EXPECT_EQ(direction, norvTransformForward);
    EXPECT_EQ(query<ITransformationUsability>(found)->IsUsable(), S_OK);
    VARIANT_BOOL fits = VARIANT_FALSE;
    // The references are passed in the opposite order to the search above: a transformation
    // applies to a pair whichever way round it is.
    query<ITransformationSettings>(environment)->IsTransformationApplicable(VARIANT_FALSE, to.get(), from.get(), found.get(), &fits);
    EXPECT_EQ(fits, VARIANT_TRUE);

    // direction 0 both ways: the references decide
    const auto point = makePoint(9, 49, from.get());
    ASSERT_EQ(query<IDatumProjection>(point)->ProjectWith(to.get(), norvTransformForward, found.get(), VARIANT_FALSE, 0, 0), S_OK);
    double x = 0, y = 0;
    point->QueryCoords(&x, &y);
    // At 49 degrees north a degree is roughly 73000 m of longitude and 111000 m of latitude. A
    // shift of over 100 m proves that the datum really changed, and that the numbers weren't just
    // given a new reference.
    EXPECT_GT(std::hypot((x - 9) * 73000, (y - 49) * 111000), 100);
    // Goes back with the same transformation and the same direction argument. A tolerance of 1e-8
    // degrees is about a millimetre.
    ASSERT_EQ(query<IDatumProjection>(point)->ProjectWith(from.get(), norvTransformForward, found.get(), VARIANT_FALSE, 0, 0), S_OK);
    point->QueryCoords(&x, &y);
    EXPECT_NEAR(x, 9, 1e-8);
    EXPECT_NEAR(y, 49, 1e-8);
    EXPECT_TRUE(areEqual(stored(found), found));

    // 32633 is based on 4326, so there is nothing to transform. The search succeeds and has to
    // clear the pointer, which still holds the earlier result.
    ASSERT_EQ(environment->FindTransformation(VARIANT_FALSE, fromCode(32633).get(), to.get(), nullptr, &found, &direction), S_OK);
    EXPECT_FALSE(found) << "one geographic system needs none";
}

TEST(DatumTransformation, SetsFindPairsBothWays) {
    const auto from = fromCode(4314), to = fromCode(4326);
    ComPtr<ITransformation> found;
    norvTransformDirection direction{};
    // The result isn't checked here; if nothing is found, shift is null and the ASSERT below ends
    // the test.
    factory()->FindTransformation(VARIANT_FALSE, from.get(), to.get(), nullptr, &found, &direction);
    const auto shift = query<IGeoTransformation>(found);
    ASSERT_TRUE(shift);

    ComPtr<IGeoTransformationOperationSet> set, same;
    query<IDefaultTransformations>(factory())->get_Transformations(&set);
    query<IDefaultTransformations>(factory())->get_Transformations(&same);
    // Two factories return one set, so entries outlive the factory that they were added through.
    // The count of 1 below relies on the set being empty when this test starts.
    EXPECT_TRUE(sameObject(set.get(), same.get()));
    set->Set(norvTransformForward, shift.get());
    // Another object with equal content, which shows that entries are compared by value and not by
    // identity.
    set->Set(norvTransformForward, stored(shift).get());
    int32_t count = 0;
    set->get_Count(&count);
    EXPECT_EQ(count, 1) << "equal pairs stay single";
    ComPtr<IGeoTransformation> got;
    // Asks for the pair from 4326 to 4314, while the entry was added forward from 4314 to 4326. It
    // is found all the same, and the direction tells the caller to use it in reverse.
    set->Get(query<IGeographicCoordinateSystem>(to).get(), query<IGeographicCoordinateSystem>(from).get(), &direction, &got);
    EXPECT_TRUE(got);
    EXPECT_EQ(direction, norvTransformReverse);
    const auto withHeights = fromText(L"EPSG:4326+5773");
    EXPECT_EQ(set->Get(query<IGeographicCoordinateSystem>(from).get(), query<IGeographicCoordinateSystem>(withHeights).get(), &direction,
                       &got),
              S_OK);
    EXPECT_TRUE(got) << "whatever heights are counted from there";
    EXPECT_EQ(set->Remove(norvTransformForward, shift.get()), S_OK);
    // Removing an entry that is no longer there isn't an error.
    EXPECT_EQ(set->Remove(norvTransformForward, shift.get()), S_FALSE);
    set->Reset();
    // The only entry has been removed, so the first Next finds nothing. It must also clear got,
    // which still holds the transformation from the last Get.
    EXPECT_EQ(set->Next(&direction, &got), S_FALSE);
    EXPECT_FALSE(got);
}

TEST(DatumTransformation, WithHeightsMovesBoth) {
    // Both parts differ: the horizontal datum, and the heights, which change from the ellipsoid to
    // the geoid. One composite transformation has to cover them.
    const auto from = fromCode(4979), to = fromText(L"EPSG:4258+5773");
    ComPtr<ITransformation> found;
    norvTransformDirection direction{};
    ASSERT_EQ(factory()->FindTransformation(VARIANT_TRUE, from.get(), to.get(), nullptr, &found, &direction), S_OK);
    ASSERT_TRUE(query<IHVCompositeDatumTransformation>(found));
    const auto point = makePoint(9.7, 47.5, from.get());
    point->put_Z(100);
    ASSERT_EQ(query<IDatumProjection>(point)->ProjectWith(to.get(), norvTransformForward, found.get(), VARIANT_FALSE, 0, 0), S_OK);
    double z = 0;
    point->get_Z(&z);
    // Practically the same height as in HeightsMoveWhenAsked, since the geoid is the same and the
    // two datums nearly coincide.
    EXPECT_NEAR(z, 53.4913, 0.01);
}

TEST(SpatialReference, ServesManyThreads) {
    // All threads share these two references, while each creates its own points. That is what the
    // test puts under load.
    const auto from = fromCode(4326), to = fromCode(32633);
    std::vector<std::thread> threads;
    std::atomic<int> right = 0;
    for (int i = 0; i < 8; ++i)
        threads.emplace_back([&] {
            for (int j = 0; j < 200; ++j) {
                const auto point = makePoint(15, 0, from.get());
                double x = 0;
                // Longitude 15 is the central meridian of zone 33, so x must be its false easting,
                // 500000. Failed calls and wrong results both leave the counter behind, which the
                // final check notices: 8 threads * 200 rounds = 1600.
                if (point->Project(to.get()) == S_OK && point->get_X(&x) == S_OK && std::abs(x - 500000) < 1e-6) ++right;
            }
        });
    // The threads use local variables by reference, so they must end before the counter is read
    // and before the test returns.
    for (auto& thread : threads) thread.join();
    EXPECT_EQ(right, 1600);
}

}
