/*
 * Checks the coordinate conversions by a round trip and at awkward points, and the geoid heights
 * against known values. The geocentric tests use formulas alone, while the geoid test needs an
 * installed EGM96 grid. It follows a transformation through its life: refused before loading,
 * usable afterwards, reversible, and finally deleted.
 */
#include "rq/rq.h"
#include <gtest/gtest.h>
#include <cmath>

inline namespace tessarin {

namespace {
constexpr double a = 6378137, e2 = 0.0066943799901413165, degree = M_PI / 180;
}

TEST(Geocentric, FindsItsWayBackFromAnyHeight) {
    for (const double height : {-50000.0, 0.0, 8848.0, 7e5, 2.02e7})
        for (double latitude = -90; latitude <= 90; latitude += 7.5)
            for (const double longitude : {-179.0, 0.0, 33.3}) {
                double x, y, z, lat, lon, h;
                rq_curv_to_cart(a, e2, latitude * degree, longitude * degree, height, &x, &y, &z);
                rq_cart_to_curv(a, e2, x, y, z, &lat, &lon, &h);
                EXPECT_NEAR(lat, latitude * degree, 1e-12) << latitude << " at " << height;
                EXPECT_NEAR(h, height, 1e-6);
                // Near a pole a tiny shift changes the longitude a lot, so the difference is
                // scaled by the cosine of the latitude, as a distance would be.
                EXPECT_NEAR(std::cos(lat) * (lon - longitude * degree), 0, 1e-12);
            }
}

TEST(Geocentric, StaysFiniteInTheMiddle) {
    // The centre, a point on the axis just inside the south pole, one almost on the axis, and one
    // deep inside, where the iteration has to limit its result.
    for (const auto& [x, z] : {std::pair{0.0, 0.0}, std::pair{0.0, -6356752.0}, std::pair{1e-9, 0.0}, std::pair{1000.0, 1000.0}}) {
        // Starting with NaN shows that the function writes all three results.
        double lat = NAN, lon = NAN, h = NAN;
        rq_cart_to_curv(a, e2, x, 0, z, &lat, &lon, &h);
        EXPECT_TRUE(std::isfinite(lat) && std::isfinite(h));
        EXPECT_EQ(lon, 0);
    }
    double lat = 0, lon = 0, h = 0;
    rq_cart_to_curv(a, e2, NAN, 1, 1, &lat, &lon, &h);
    // NaN in x must reach all results and not be mistaken for a point on the axis; the zeros set
    // before would reveal a value left unwritten.
    EXPECT_TRUE(std::isnan(lat) && std::isnan(lon) && std::isnan(h));
}

// Expected heights: cs2cs from EPSG:4326+5773 to EPSG:4979.
TEST(Geoid, AgreesWithProj) {
    rq_object* const geoid = rq_factory_verttran(110007);
    EXPECT_EQ(rq_verttran_p(geoid), 0);
    double heights[] = {100, 100, 100, 100, 100};
    // Pairs of longitude and latitude: a place, the same place one turn further, the south pole, a
    // latitude beyond the pole, and a huge longitude.
    const double places[] = {9.7, 47.5, 369.7, 47.5, -179.99, -90, 5, 91, 5e100, 47.5};
    EXPECT_EQ(rq_vert2_to_vert1(geoid, 5, places, heights), 0);
    // The geoid is not loaded yet, so the refused call must leave the heights alone.
    EXPECT_EQ(heights[0], 100);
    ASSERT_EQ(rq_verttran_load_constants(geoid, 1), 1);
    EXPECT_EQ(rq_vert2_to_vert1(geoid, 5, places, heights), 1);
    // The geoid lies 46.508681 m above the ellipsoid here, which is added to 100.
    EXPECT_NEAR(heights[0], 146.508681, 1e-5);
    EXPECT_NEAR(heights[1], heights[0], 1e-9);
    EXPECT_NEAR(heights[2], 100 - 29.534, 0.001);
    EXPECT_TRUE(std::isnan(heights[3]));
    EXPECT_NEAR(heights[4], 100, 107);  // somewhere on the globe
    EXPECT_EQ(rq_vert1_to_vert2(geoid, 1, places, heights), 1);
    // Subtracting the same geoid height brings back the value from before.
    EXPECT_NEAR(heights[0], 100, 1e-9);

    rq_object* const smooth = rq_factory_object_from_string_by_type(0x80000, "110084");
    ASSERT_TRUE(smooth);
    heights[0] = 100;
    rq_vert2_to_vert1(smooth, 1, places, heights);
    EXPECT_NEAR(heights[0], 146.487884, 1e-5);  // a natural spline through the nodes around it
    // Both coordinates are multiples of 0.25 degrees and thus a node of a 15-minute grid, where
    // both methods must return the stored height.
    const double node[] = {10, 47.5};
    double atNode[] = {0, 0};
    rq_vert2_to_vert1(geoid, 1, node, &atNode[0]);
    rq_vert2_to_vert1(smooth, 1, node, &atNode[1]);
    EXPECT_NEAR(atNode[0], atNode[1], 1e-9);
    rq_verttran_del(smooth);
    rq_verttran_del(geoid);
    rq_verttran_del(nullptr);
    EXPECT_FALSE(rq_factory_verttran(4326));
}

}
