/*
 * Checks the table of segment attributes from the choice of its columns to its values, along with
 * tiling, stacking of blocks and the companion raster of a segmented one. Most table tests take
 * the same path: used() turns letters into a choice of columns, Compute fills the table, rowsOf()
 * reads the active columns back and expectNear() compares them. Several tests repeat one
 * computation with small tiles, large tiles and Compute_OLD, since the result must not depend on
 * how the raster is cut.
 */
#include <cmath>
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"
#include "analysis/analysis.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

// The order of the letters does not matter, because each one is only searched for. The band
// numbers decide how many columns colour, mean and deviation take.
UsedAttributes used(const char* letters, int32_t segmentationBands = 3, int32_t extraBands = 4) {  // s c m d(eviation) o(mpact) r
    UsedAttributes made;
    const std::string text = letters;
    const auto has = [&](char letter) { return text.find(letter) != std::string::npos; };
    made.UseSize(has('s')), made.UseColor(has('c')), made.UseMean(has('m')), made.UseSigma(has('d')), made.UseCompactness(has('o')),
        made.UseRectangular(has('r'));
    made.SetBandNumbers(segmentationBands, extraBands);
    return made;
}

using Table = std::vector<std::vector<double>>;
// Reads only the active columns, so expected rows leave out columns that are reserved but were not
// asked for.
Table rowsOf(const SegmentAttributes& attributes) {
    Table rows(size_t(attributes.NumActiveSegments()));
    for (size_t i = 0; i < rows.size(); ++i) attributes.GetActiveAttributes(int32_t(i), rows[i]);
    return rows;
}

// The sizes are asserted before anything is indexed. A failed ASSERT leaves only this function,
// and the calling test goes on.
void expectNear(const Table& found, const Table& expected, double tolerance = 1e-12) {
    ASSERT_EQ(found.size(), expected.size());
    for (size_t i = 0; i < found.size(); ++i) {
        ASSERT_EQ(found[i].size(), expected[i].size()) << i;
        for (size_t j = 0; j < found[i].size(); ++j) EXPECT_NEAR(found[i][j], expected[i][j], tolerance) << i << ' ' << j;
    }
}

}

TEST(UsedAttributes, FixTheColumnsOfTheTable) {
    // With 3 and 4 bands the full table has size in column 0, colour in 1 to 3, mean in 4 to 7,
    // deviation in 8 to 11, then compactness and rectangularity. Column 0 exists even if size is
    // not used. Deviation alone also reserves the four mean columns, so it starts at 5 and the
    // table has 9 columns, 4 of them active.
    const struct { const char* letters; int32_t mean, sigma, columns; std::vector<int32_t> active;
    } cases[] = {{"scmdor", 4, 8, 14, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13}},
                 {"d", 1, 5, 9, {5, 6, 7, 8}},
                 {"c", 4, 4, 4, {1, 2, 3}},
                 {"", 1, 1, 1, {}},
                 {"or", 1, 1, 3, {1, 2}}};
    for (const auto& c : cases) {
        const UsedAttributes attributes = used(c.letters);
        std::vector<int32_t> active;
        attributes.GetActiveTableCols(active);
        EXPECT_EQ(std::tuple(attributes.TableColMean(), attributes.TableColSigma(), attributes.TableNumCols()),
                  std::tuple(c.mean, c.sigma, c.columns))
            << c.letters;
        EXPECT_EQ(active, c.active) << c.letters;
    }
    UsedAttributes deviation = used("sd");
    UsedAttributes::Ranges ranges;
    // Values between 10 and 30 deviate by at most half their range, 10, which is reached when half
    // of them lie at each end. The size ranges from 0 to the given 99.
    deviation.ComputeMinMaxRanges({}, {{10, 30}}, 99, ranges);
    EXPECT_EQ(ranges, (UsedAttributes::Ranges{{0, 99}, {0, 10}}));
}

TEST(UsedAttributes, TravelAsJson) {
    ComPtr<IObjectStream> stream;
    check(CreateMemoryStream(nullptr, &stream, 1));
    const auto writer = create<IJSONWriter>(CLSID_JSONWriter);
    check(writer->put_Stream(need<IStream>(stream).get()));
    // WriteToJson adds its members to an object that is already open, so the test begins and ends
    // that object itself.
    check(writer->BeginObject(nullptr));
    ASSERT_EQ(used("sdr").WriteToJson(writer.get()), S_OK);
    check(writer->EndObject());
    // Writing leaves the position at the end of the stream, and the reader has to start at the
    // beginning.
    check(stream->Seek(0, 0, nullptr));
    const auto reader = create<IJSONReader>(CLSID_JSONReader);
    BString text;
    check(reader->put_Stream(need<IStream>(stream).get()));
    check(reader->get_Text(&text));
    // The first case reads back what was just written: one size, four deviations and one
    // rectangularity make 6 active columns. After a refused text no column is active.
    const struct { String json; HRESULT result; int32_t columns;
    } cases[] = {{String(text), S_OK, 6},
                 {L"{\"NumberSegmBands\":3,\"Size\":true}", E_FAIL, 0},
                 {L"{\"NumberSegmBands\":3,\"NumberExtraBands\":1,\"Size\":false}", E_FAIL, 0}};
    for (const auto& c : cases) {
        const auto json = create<IJSONObject>(CLSID_JSONObject);
        check(json->Parse(BString(c.json)));
        UsedAttributes read;
        EXPECT_EQ(read.ReadFromJson(json.get()), c.result) << c.json.ToUtf8();
        EXPECT_EQ(read.NumActiveCols(), c.columns) << c.json.ToUtf8();
    }
}

TEST(SegmentAttributes, Tiles) {
    const auto envelope = [](double xmin, double ymin, double xmax, double ymax) {
        const auto newEnvelope = create<IEnvelope>(CLSID_Envelope);
        check(newEnvelope->PutCoords(xmin, ymin, xmax, ymax));
        return newEnvelope;
    };
    // The raster spans 1000 to 1900 in x and 310 to 730 in y, with cells of 2.
    const auto raster = makeRaster({.columns = 450, .rows = 210, .left = 1000, .bottom = 310, .cellSize = 2});
    // Unaligned tiles of 100 x 50 start at the raster's corner. Aligned ones start at multiples of
    // the tile size counted from the map's origin: the top lies 365 cells up, the next multiple of
    // 50 is 400, so y0 is 365 - 400 = -35. The envelope up to y = 600 starts (730 - 600) / 2 = 65
    // lines down and spans 100 cells each way, which is 1 column and 2 rows. The envelope from x =
    // 2000 misses the raster.
    const struct { bool aligned; ComPtr<IEnvelope> envelope; HRESULT result; double x0, y0; int32_t columns, rows;
    } cases[] = {{false, {}, S_OK, 0, 0, 5, 5},
                 {true, {}, S_OK, 0, -35, 5, 5},
                 {true, envelope(1400, 400, 1600, 600), S_OK, 200, 65, 1, 2},
                 {true, envelope(2000, 400, 2100, 600), E_FAIL, 0, 0, 0, 0},
                 {false, envelope(1e300, 400, 2e300, 600), E_FAIL, 0, 0, 0, 0}};
    for (const auto& c : cases) {
        double x0 = 0, y0 = 0;
        int32_t columns = 0, rows = 0;
        ASSERT_EQ(SegmentAttributes(100, 50, c.aligned).GetTilingParams(c.envelope.get(), raster.get(), x0, y0, columns, rows), c.result);
        if (c.result == S_OK) { EXPECT_EQ(std::tuple(x0, y0, columns, rows), std::tuple(c.x0, c.y0, c.columns, c.rows)); }
    }
    double x0 = 0, y0 = 0;
    int32_t columns = 0, rows = 0;
    // The raster has a spatial reference. An envelope on which none was set is refused, and one
    // with the same reference is accepted.
    const auto placed = makeRaster({.wkid = 32633});
    EXPECT_EQ(SegmentAttributes().GetTilingParams(envelope(0, 0, 1, 1).get(), placed.get(), x0, y0, columns, rows), E_NOTIMPL)
        << "another spatial reference";
    const auto there = envelope(0, 0, 1, 1);
    check(there->putref_SpatialReference(spatialReference(32633).get()));
    EXPECT_EQ(SegmentAttributes().GetTilingParams(there.get(), placed.get(), x0, y0, columns, rows), S_OK);
}

// Blocks, rasters in one tile and rasters in many give the same table.
TEST(SegmentAttributes, ARowForEachSegment) {
    // Of the ten pixels, seven belong to segments 1 to 3. The pixel of identifier 0, the one
    // without a value and the negative one are counted in no row, so row 0 is expected to be all
    // zeros.
    const RasterSpec index = {.columns = 5, .rows = 2, .type = rstPixelS32, .values = {1, 1, 2, 2, 0, 1, 3, 3, NAN, -4}, .noData = -99};
    // The first pixel of segment 1 has the colour 0, 1, 2 and its other two have 5, 15, 25. The
    // expected row has the colour of those two and not an average.
    const RasterSpec colours = {.columns = 5, .rows = 2, .bands = 3, .values = {0,  5,  6,  6, 9, 5, 7,  7,  9,  9, 1,  15, 16, 16, 9,
                                                                                15, 17, 17, 9, 9, 2, 25, 26, 26, 9, 25, 27, 27, 9,  9}};
    const RasterSpec extra = {.columns = 5, .rows = 2, .bands = 2, .type = rstPixelF32,
                              .values = {1, 3, 10, NAN, 0, 2, -1.5, -1.5, 0, 0, 20, NAN, 0, 0, 0, 20, 0, 0, 0, 0}, .noData = -99};
    // The deviation of 1, 3 and 2 is the root of their mean square 14 / 3 less their squared mean
    // 4, so it divides by the count and not by the count less one. In segment 2 the missing value
    // adds nothing to the sum but its pixel counts: 10 / 2 gives a mean of 5.
    const double third = std::sqrt(14. / 3 - 4);
    // Identifier 2 lacks a value in one band, identifier 1 in the other. Both pixels are counted nevertheless.
    const Table expected = {{0, 0, 0, 0, 0, 0, 0, 0},
                            {3, 5, 15, 25, 2, 40. / 3, third, std::sqrt(800.) / 3},
                            {2, 6, 16, 26, 5, 0, 5, 0},
                            {2, 7, 17, 27, -1.5, 0, 0, 0}};
    const auto block = [](const RasterSpec& spec) { return makeBlock(spec.bands, spec.columns, spec.rows, spec.type, spec.values); };
    SegmentAttributes attributes;
    UsedAttributes all = used("scmd");
    ASSERT_EQ(attributes.Compute(block(index).get(), block(colours).get(), block(extra).get(), 4, {}, all), S_OK);
    expectNear(rowsOf(attributes), expected);
    // used() assumed 4 extra bands; Compute has replaced this with the 2 of the block.
    EXPECT_EQ(all.NumExtraBands(), 2);
    // 100 x 100 holds the whole raster in one tile, while the two smaller sizes cut through
    // segments, whose sums must then be joined across tiles.
    for (const auto& [width, height] : {std::pair(100, 100), {2, 1}, {3, 2}})
        for (const bool asBefore : {false, true}) {
            SegmentAttributes tiled(width, height, false);
            const auto compute = [&](auto... arguments) {
                return asBefore ? tiled.Compute_OLD(arguments..., all) : tiled.Compute(arguments..., all);
            };
            ASSERT_EQ(compute(makeRaster(index).get(), makeRaster(colours).get(), makeRaster(extra).get(), 4, std::vector<int32_t>()),
                      S_OK);
            Table found = rowsOf(tiled);
            // Identifier 0 was used then.
            if (asBefore) { EXPECT_EQ(found[0], (std::vector<double>{1, 9, 9, 9, 0, 0, 0, 0})); found[0] = expected[0]; }
            expectNear(found, expected);
        }
}

// From an image of segments to the table that classifiers learn from.
TEST(SegmentAttributes, FromAnImageToItsTable) {
    // The values 1 to 4 cover 8, 9, 3 and 4 pixels. Tiles of 3 x 2 cut through these areas, and
    // each area must still get a single identifier.
    const auto image =
        makeRaster({.columns = 6, .rows = 4, .values = {1, 1, 2, 2, 2, 2, 1, 3, 3, 2, 2, 2, 1, 1, 3, 4, 4, 2, 1, 1, 1, 4, 4, 2}});
    const auto index = makeRaster({.columns = 6, .rows = 4, .type = rstPixelS32, .noData = -1});
    SegmentAttributes attributes(3, 2, false);
    int32_t count = 0;
    double largest = 0;
    ASSERT_EQ(attributes.CreateIndexRasterFromSegmentRaster(image.get(), index.get(), count, largest, false), S_OK);
    UsedAttributes all = used("scmd");
    ASSERT_EQ(attributes.Compute(index.get(), image.get(), image.get(), count, {}, all), S_OK);
    // Identifiers do not follow the image values: row 1 is the area of value 2 and row 2 that of
    // value 1. The image serves as colours and as extra band, so colour and mean both equal the
    // value and the deviation is 0. Row 0 stays empty, which makes five rows for four segments.
    expectNear(rowsOf(attributes), {{0, 0, 0, 0}, {9, 2, 2, 0}, {8, 1, 1, 0}, {3, 3, 3, 0}, {4, 4, 4, 0}});
}

TEST(SegmentAttributes, RowsAreFoundByTheMapper) {
    const auto index = makeBlock(1, 6, 1, rstPixelS32, {4, 5, 6, 8, 9, 1});
    // In the first case the row is the identifier less 5: 5, 6 and 8 go to rows 0, 1 and 3, and 9
    // would be row 4, which is outside the table. In the third the mapper is indexed by
    // identifier: 5 goes to row 1 and 1 to row 2, while -1, 99 and identifiers past its end are
    // dropped. With an empty mapper the identifier is the row.
    const struct { std::vector<int32_t> mapper; int32_t segments; Table expected;
    } cases[] = {{{5, 9}, 4, {{1}, {1}, {0}, {1}}},
                 {{0, 1}, 2, {{0}, {1}}},
                 {{-1, 2, 0, 0, -1, 1, 99}, 3, {{0}, {1}, {1}}},
                 {{}, 5, {{0}, {1}, {0}, {0}, {1}}}};
    SegmentAttributes attributes;
    UsedAttributes size = used("s");
    for (const auto& c : cases) {
        ASSERT_EQ(attributes.Compute(index.get(), nullptr, nullptr, c.segments, c.mapper, size), S_OK);
        expectNear(rowsOf(attributes), c.expected);
    }
}

TEST(SegmentAttributes, RefuseWhatDoesNotFit) {
    const auto index = makeBlock(1, 2, 2, rstPixelS32), colours = makeBlock(3, 2, 2, rstPixelU8), extra = makeBlock(1, 2, 2, rstPixelF32);
    // Each case spoils a single argument of a call that otherwise fits, so the result can be
    // traced to it.
    const struct { const char* name; ComPtr<IPixelBlock> index, colours, extra; int32_t segments; HRESULT result;
    } cases[] = {{"no index", {}, colours, extra, 1, E_POINTER},
                 {"small identifiers", makeBlock(1, 2, 2, rstPixelS16), colours, extra, 1, E_FAIL},
                 {"two colours", index, makeBlock(2, 2, 2, rstPixelU8), extra, 1, E_FAIL},
                 {"deep colours", index, makeBlock(3, 2, 2, rstPixelU16), extra, 1, E_FAIL},
                 {"bits", index, colours, makeBlock(1, 2, 2, rstPixelU1), 1, E_NOTIMPL},
                 {"another size", index, colours, makeBlock(1, 3, 2, rstPixelU8), 1, E_INVALIDARG},
                 {"fewer than none", index, colours, extra, -1, E_OUTOFMEMORY}};
    for (const auto& c : cases) {
        SegmentAttributes attributes;
        // Compute can change the band numbers, so each case starts with a new choice of columns.
        UsedAttributes all = used("scmd");
        EXPECT_EQ(attributes.Compute(c.index.get(), c.colours.get(), c.extra.get(), c.segments, {}, all), c.result) << c.name;
    }
    SegmentAttributes attributes;
    UsedAttributes all = used("scmd");
    // S_FALSE passes a test with SUCCEEDED, so only a comparison with S_OK tells this call from
    // one that filled a table.
    EXPECT_EQ(attributes.Compute(makeRaster({.type = rstPixelS32}).get(), nullptr, nullptr, 0, {}, all), S_FALSE);
}

TEST(SegmentAttributes, Shapes) {
    // A block of 10 x 4 pixels, a pair, a square of 3.
    RasterSpec index = {.columns = 16, .rows = 4, .type = rstPixelS32, .value = [](int32_t column, int32_t row, int32_t) {
                            return column < 10 ? 1 : column < 12 ? (row == 0 ? 2 : 0) : column > 12 && row < 3 ? 3 : 0;
                        }};
    // Three pixels in a row have a variance of 2 / 3, so the square has 4 / 3 in all. The root is
    // about 1.04, which the table caps at 1.
    const double square = std::sqrt(9 / (4. / 3 * 2 * 3.14159265358979));
    // The columns are compactness and rectangularity. The block has variances of 99 / 12 and 15 /
    // 12, together 9.5, and all its pixels lie inside the fitted rectangle. The pair and the
    // square are too compact for a rectangle with the same moments, so they get 0.
    const Table expected = {{0, 0}, {std::sqrt(40 / (9.5 * 2 * 3.14159265358979)), 1}, {1, 0}, {std::min(1.0, square), 0}};
    for (const bool asBefore : {false, true})
        for (const int32_t tile : {3, 64}) {
            SegmentAttributes attributes(tile, tile + 1, false);
            UsedAttributes shapes = used("or");
            const auto raster = makeRaster(index);
            ASSERT_EQ(asBefore ? attributes.Compute_OLD(raster.get(), nullptr, nullptr, 4, {}, shapes)
                               : attributes.Compute(raster.get(), nullptr, nullptr, 4, {}, shapes),
                      S_OK);
            Table found = rowsOf(attributes);
            // Row 0 takes the expected value, so that only the three real segments are compared.
            found[0] = expected[0];
            expectNear(found, expected, 1e-9);

            const auto picture = makeRaster({.columns = 16, .rows = 4, .type = rstPixelF32, .noData = -1});
            ASSERT_EQ(attributes.RenderFittedRectanglesTest(raster.get(), 4, picture.get(), true), S_OK);
            // Column 9 is the last of the block and lies inside its rectangle, 4.5 from the centre
            // against a half side of about 4.94. The pair in columns 10 and 11 has no rectangle,
            // and column 12 is background.
            EXPECT_EQ(pixels(picture.get(), 9, 0, 4, 1), "1 0 0 0");
            const auto colours = makeRaster({.columns = 16, .rows = 4, .bands = 3, .noData = 0});
            ASSERT_EQ(attributes.RenderFittedRectanglesTest(raster.get(), 4, colours.get(), false), S_OK);
            EXPECT_EQ(attributes.RenderFittedRectanglesTest(raster.get(), 5, picture.get(), true), E_FAIL) << "a table too short";
        }
}

// A diagonal is as wide as it is high, everywhere.
TEST(SegmentAttributes, ShapesDoNotDependOnTheirPlace) {
    // Two rows of 60 copies make 120 segments, and identifier 0 adds one more row to the table.
    constexpr int32_t copies = 60, side = 9;
    const auto diagonal = [](int32_t column, int32_t row, int32_t) {
        const int32_t x = column % side, y = row % side;
        // Each copy is a band of 22 pixels in a square of 8. The ninth column and line stay empty
        // and keep the neighbours apart.
        return std::abs(x - y) <= 1 && x < 8 && y < 8 ? 1 + column / side + row / side * copies : 0;
    };
    const auto raster = makeRaster({.columns = copies * side, .rows = 2 * side, .type = rstPixelS32, .value = diagonal});
    SegmentAttributes attributes;
    UsedAttributes shapes = used("or");
    ASSERT_EQ(attributes.Compute(raster.get(), nullptr, nullptr, 2 * copies + 1, {}, shapes), S_OK);
    const Table found = rowsOf(attributes);
    // The comparison has no tolerance. Both variances of a diagonal are equal, and if rounding
    // made one of them larger in some places, the fitted rectangle would turn there and the
    // overlap would change.
    for (size_t i = 2; i < found.size(); ++i) EXPECT_EQ(found[i], found[1]) << i;
}

TEST(SegmentAttributes, BlocksCanBeStacked) {
    const SegmentAttributes attributes;
    const auto output = create<IPixelBlock>(CLSID_PixelBlock);
    // NAN marks a missing pixel, which the text form below shows as a dot.
    const auto bytes = makeBlock(2, 3, 1, rstPixelU8, {200, 1, 2, 7, 8, NAN}), words = makeBlock(1, 3, 1, rstPixelS16, {-5, NAN, 3});
    ASSERT_EQ(attributes.MergeBlocks(bytes.get(), words.get(), output.get()), S_OK);
    rstPixelType type = rstPixelUnknown;
    check(output->get_PixelType(2, &type));
    EXPECT_EQ(type, rstPixelS16);
    // The pixel missing in `words` is missing in all three bands of the result, while the one
    // missing in the second band of `bytes` is missing only there. Each band keeps the pixel type
    // of its source.
    EXPECT_EQ(pixelsOfBlock(output.get()), "200 . 2 | 7 . . | -5 . 3");
    // The output may not be one of the inputs, and both inputs must have the same size.
    EXPECT_EQ(attributes.MergeBlocks(bytes.get(), words.get(), bytes.get()), E_FAIL);
    EXPECT_EQ(attributes.MergeBlocks(bytes.get(), makeBlock(1, 2, 1, rstPixelU8).get(), output.get()), E_FAIL);

    // Integers of the same width are copied bit by bit, so 200 becomes 200 - 256 = -56 and -1
    // becomes 65535. A wider type that holds the value keeps it. Refused copies leave the 0 that
    // the target was made with.
    const struct { rstPixelType from, to; double value; HRESULT result; double expected;
    } cases[] = {{rstPixelU8, rstPixelS8, 200, S_OK, -56},
                 {rstPixelS8, rstPixelU16, -1, S_OK, 65535},
                 {rstPixelU32, rstPixelF64, 4e9, S_OK, 4e9},
                 {rstPixelF32, rstPixelU8, 1, E_FAIL, 0},
                 {rstPixelU1, rstPixelU8, 1, E_NOTIMPL, 0}};
    for (const auto& c : cases) {
        const auto target = makeBlock(1, 1, 1, c.to, {0.0});
        ASSERT_EQ(attributes.CopyBand(makeBlock(1, 1, 1, c.from, {c.value}).get(), 0, target.get(), 0), c.result);
        visitElementType(c.to, [&](auto element) { EXPECT_EQ(double(planeOf(target.get(), 0).as<decltype(element)>()[0]), c.expected); });
    }
    // The bands of `bytes` are numbered 0 and 1, so 2 is past the end.
    EXPECT_EQ(attributes.CopyBand(bytes.get(), 2, output.get(), 0), E_FAIL);
}

TEST(InterIndexRaster, IsKeptBesideTheSegmentedOne) {
    const InterIndexRasterHelper helper;
    // The suffix goes before a TIFF extension, whatever its case. Another extension on a local
    // path is taken as part of the name, so the suffix follows it, but in a URL the suffix goes
    // before that one too.
    const struct { const wchar_t *segmented, *companion;
    } names[] = {{L"C:\\data\\seg.TIFF", L"C:\\data\\seg_interIndex.TIFF"},
                 {L"C:\\data\\seg", L"C:\\data\\seg_interIndex"},
                 {L"/data/out.dat", L"/data/out.dat_interIndex"},
                 {L"/data/out.tif", L"/data/out_interIndex.tif"},
                 {L"HTTPS://a.b/c/d.dat", L"HTTPS://a.b/c/d_interIndex.dat"}};
    for (const auto& [segmented, companion] : names) {
        String found;
        helper.CreateInterIndexFnFromSegmFn(segmented, found);
        EXPECT_EQ(found.ToUtf8(), String(companion).ToUtf8());
    }

    const TemporaryFolder folder;
    makeFile(folder / "a.tif", {.columns = 100, .rows = 100, .type = rstPixelS32});
    ComPtr<IRaster> raster;
    ASSERT_EQ(helper.OpenRaster(String816((folder / "a.tif").c_str()), &raster), S_OK);
    int32_t tileSize = 0, count = 0;
    double largest = 0;
    // A raster to which no information was added must be reported as a failure, not as zeros.
    EXPECT_TRUE(FAILED(helper.GetInfo(raster.get(), tileSize, count, largest)));
    ASSERT_EQ(helper.AddInfo(raster.get(), 512, 0, 125.5), S_OK);
    ASSERT_EQ(helper.GetInfo(raster.get(), tileSize, count, largest), S_OK);
    EXPECT_EQ(std::tuple(tileSize, count, largest), std::tuple(512, 0, 125.5));
    // AddInfo accepts a tile size of 0 but GetInfo then refuses the entry, whereas a count of 0
    // was valid above.
    ASSERT_EQ(helper.AddInfo(raster.get(), 0, 0, 125.5), S_OK);
    EXPECT_EQ(helper.GetInfo(raster.get(), tileSize, count, largest), E_FAIL);

    double xmin = 0, xmax = 0, ymin = 0, ymax = 0;
    ASSERT_EQ(helper.ComputeBlockExtent(makePnt(10, 20).get(), raster.get(), makeBlock(1, 5, 5, rstPixelU8).get(), xmin, xmax, ymin, ymax),
              S_OK);
    EXPECT_EQ(std::tuple(xmin, xmax, ymin, ymax), std::tuple(10, 15, 75, 80));
    const auto window = create<IEnvelope>(CLSID_Envelope);
    check(window->PutCoords(2.5, 0, 50, 98.51));
    const auto pixel = makePnt(0, 0);
    ASSERT_EQ(helper.ComputePosition(window.get(), raster.get(), pixel.get()), S_OK);
    double x = 0, y = 0;
    check(pixel->QueryCoords(&x, &y));
    EXPECT_EQ(std::pair(x, y), std::pair(3.0, 1.0));
}

}
