/*
 * Tests single templates and a collection read from a table against images whose marks lie at
 * known positions, so that expected sizes and centres can be worked out by hand. The template
 * tests use rasters in memory; the table test writes files and a database to a temporary folder,
 * because there the photographs are found by name.
 */
#include <gtest/gtest.h>
#include "photogrammetry/cameras/fiducial/FilmFixture.h"

inline namespace tessarin {

using namespace testing_support;
using namespace FiducialUtil;

namespace {

// A ring around a position between two pixels.
constexpr WKSPoint ringAt{60.3, 49.6};
// The brightness peaks at 220 on a circle of radius 9 and falls to about 43 at 4 pixels from it,
// over a background of 40. The ring's middle is therefore dark, and its centre follows only from
// the shape.
RasterSpec ring(int32_t columns, int32_t rows) {
    return {.columns = columns, .rows = rows, .value = [](int32_t column, int32_t row, int32_t) {
                return std::round(40 + 180 * std::exp(-std::pow((std::hypot(column - ringAt.x, row - ringAt.y) - 9) / 2, 2)));
            }};
}

std::string sizeOf(const FiducialTemplate& of) {
    int32_t width = 0, height = 0;
    of.GetTemplateSize(&width, &height);
    return std::to_string(width) + " x " + std::to_string(height);
}

}

TEST(FiducialTemplate, IsTwoMillimetresWideUnlessToldOtherwise) {
    const auto photo = makeRaster(ring(130, 110));
    // A width of 0 also discards the height of 40: 2.1 millimetres are 2100 micrometres, and 2100
    // / 20 = 105 pixels.
    EXPECT_EQ(sizeOf(FiducialTemplate(photo.get(), ringAt, 0, 40, L"RC30", L"UL", 20, 0, true)), "105 x 105");
    // A pixel size of 0, or the empty camera ID in the next check, makes the constructor leave the
    // template empty.
    EXPECT_EQ(sizeOf(FiducialTemplate(photo.get(), ringAt, 0, 40, L"RC30", L"UL", 0, 0, true)), "0 x 0");
    EXPECT_EQ(sizeOf(FiducialTemplate(photo.get(), ringAt, 30, 40, L"", L"UL", 20, 0, true)), "0 x 0");
    FiducialTemplate unknown;
    unknown.SetTemplateSize(0, 50);
    EXPECT_EQ(sizeOf(unknown), "105 x 105");
}

TEST(FiducialTemplate, MovesOntoTheMiddleOfItsMark) {
    const auto photo = makeRaster(ring(130, 110));
    // The start is 0.3 columns and 0.4 rows away from the ring's centre, more than the tolerance
    // below, so the test fails if the centre does not move. The lower-case code must still give
    // location 3.
    FiducialTemplate mark(photo.get(), {60, 50}, 61, 61, L"RC30", L"ul", 20, 0, true);
    WKSPoint centre{};
    EXPECT_EQ(mark.GetlocalFiducialCenter(&centre), E_FAIL);
    ASSERT_TRUE(mark.TemplatePreparation());
    EXPECT_TRUE(mark.GetAutoCenterDone());
    EXPECT_EQ(mark.location(), 3);
    const FiducialTemplate copy(mark);  // needs no new preparation
    ASSERT_EQ(copy.GetlocalFiducialCenter(&centre), S_OK);
    // The chip of 61 pixels starts 30 before the given centre, at column 30 and row 20, so the
    // expected local centre is (30.3, 29.6).
    EXPECT_NEAR(centre.x, ringAt.x - 30, 0.05);
    EXPECT_NEAR(centre.y, ringAt.y - 20, 0.05);
}

// Near the photo's edge the chip shrinks and still points at the mark; on the edge there is nothing to search for.
TEST(FiducialTemplate, ShrinksAtTheEdgeOfThePhoto) {
    const auto photo = makeRaster(ring(130, 110));
    // Columns -20 to 40 are cut to 0 to 40, which leaves 41; rows 70 to 130 are cut to 70 to 109,
    // which leaves 40.
    FiducialTemplate near(photo.get(), {10, 100}, 61, 61, L"RC30", L"LL", 20, 0, true),
        on(photo.get(), {0, 50}, 61, 61, L"RC30", L"LL", 20, 0, true);
    WKSPoint centre{};
    int32_t x = 0, y = 0;
    ASSERT_TRUE(near.GetFiducialBias(x, y));
    EXPECT_EQ(sizeOf(near), "41 x 40");
    EXPECT_FALSE(near.GetAutoCenterDone());
    // The mark is at (10, 30) in the chip: 10 is below a third of 41, and 30 is above two thirds
    // of 40.
    EXPECT_EQ(std::pair(x, y), std::pair(1, 2));
    near.GetlocalFiducialCenter(&centre);
    EXPECT_EQ(std::pair(centre.x, centre.y), std::pair(10.0, 30.0));
    EXPECT_FALSE(on.TemplatePreparation());
}

TEST(FiducialTemplate, TablesNameThePhotos) {
    // Declared first and so destroyed last, after the table and the templates that use files in
    // it.
    const TemporaryFolder folder;
    makeFile(folder.path() / "ring.tif", ring(121, 100));
    makeFile(folder.path() / "large.tif", {.columns = 1100, .rows = 10});
    const auto fields = std::vector<std::pair<const wchar_t*, norvFieldType>>{
        {c_Field_FiducialPhoto, norvFieldText}, {c_Field_CameraID, norvFieldText}, {c_Field_FiducialPosition, norvFieldText},
        {c_Field_PixelSize, norvFieldDouble},   {c_Field_Width, norvFieldInteger}, {c_Field_Height, norvFieldInteger}};
    const auto database = makeGeodatabase(folder.path());
    const Variant none;
    const auto table = makeTable(database.get(), L"marks", fields,
                                 {{L"ring.tif", L"RC30", L"UL", 20.0, 41, 31},
                                  {L"\\elsewhere\\ring.tif", L"rc30", L"rm", 20.0, none, none},  // found beside the database
                                  {L"ring.tif", L"RMK", L"LR", 20.0, 41, 41},
                                  {L"ring.tif", L"RC30", L"UL", 20.0, 2000, 31},  // too large, like the next
                                  {L"large.tif", L"RC30", L"UL", 20.0, none, none},
                                  {L"missing.tif", L"RC30", L"UL", 20.0, 41, 31},
                                  {L"ring.tif", none, L"UL", 20.0, 41, 31}});
    FiducialTemplateCollection all, corners, sides, everybodys;
    ASSERT_EQ(all.Read(table.get(), nullptr), S_OK);
    // Only the first three rows are usable; the others fail on size, on a missing file or on a
    // null camera.
    ASSERT_EQ(all.Count(), 3);
    EXPECT_EQ(all.GetCornerTemplates(L"rc30", &corners), S_OK);
    EXPECT_EQ(all.GetMiddleTemplates(L"RC30", &sides), S_OK);
    EXPECT_EQ(all.GetCornerTemplates(L"", &everybodys), S_OK);
    // The corners of RC30 are the first row and its side the second. The empty camera ID adds the
    // LR corner of RMK to the UL corner.
    EXPECT_EQ(std::tuple(corners.Count(), sides.Count(), everybodys.Count()), std::tuple(1, 1, 2));

    // Without a field for it, the mark is in the centre of the photograph.
    FiducialTemplate first;
    WKSPoint centre{};
    ASSERT_EQ(all.GetTemplate(0, &first), S_OK);
    first.GetFiducialCenter(&centre);
    EXPECT_EQ(std::pair(centre.x, centre.y), std::pair(60.0, 49.5));
    EXPECT_EQ(sizeOf(first), "41 x 31");
    EXPECT_EQ(all.GetTemplate(3, &first), E_INVALIDARG);

    const auto poor = makeTable(database.get(), L"poor", {{c_Field_FiducialPhoto, norvFieldText}});
    EXPECT_EQ(all.Read(poor.get(), nullptr), E_INVALIDARG);
    // The three templates from the first table are gone although the second was refused.
    EXPECT_EQ(all.Count(), 0);
}

}
