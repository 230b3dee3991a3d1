/*
 * Binds the pixel functions to small rasters with known values and compares what they compute,
 * written as text, with texts worked out by hand. The helpers build on each other: a function is
 * created and bound, its raster info describes the output, a grid is made from that info, and a
 * block is read on this grid. In the texts a dot is a pixel without a value, a slash starts a new
 * row and a bar a new band. Binding comes before info and reading, since both depend on the
 * arguments. The last tests turn to the argument objects and how they take values from table rows.
 */
#include <gmock/gmock.h>
#include "Modules/testing/TestFunction.h"
#include "Modules/testing/testing.h"
#include "functions/templates/TemplateUpdate.h"
#include "util/ObjectPersistence.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

// Corners are given without repeating the first one at the end. With wkid 0 the polygon gets no
// spatial reference at all.
Variant polygon(std::initializer_list<WKSPoint> corners, int32_t wkid = 0) {
    const auto shape = create<IPointCollection>(CLSID_Polygon);
    for (const WKSPoint& corner : corners) check(shape->AddPoint(makePoint(corner.x, corner.y).get()));
    if (wkid) need<IGeometry>(shape)->putref_SpatialReference(spatialReference(wkid).get());
    return Variant(shape);
}

// Call this after Bind: gridOf and computed take the size, type and position of the output from
// the answer.
ComPtr<IRasterInfo> infoOf(IRasterFunction* function) {
    ComPtr<IRasterInfo> info;
    check(function->get_RasterInfo(&info));
    return info;
}

// A raster that defines a grid: the whole output of the function.
ComPtr<IRaster> gridOf(IRasterFunction* function) {
    const auto info = infoOf(function);
    ComPtr<IEnvelope> extent;
    ComPtr<ISpatialReference> reference;
    int32_t columns = 0, rows = 0;
    check(info->get_Extent(&extent));
    check(info->get_SpatialReference(&reference));
    check(info->get_Columns(&columns));
    check(info->get_Rows(&rows));
    // Extent, columns and rows are all taken from the function, so one cell of the grid is one
    // cell of the output and the expected texts show values in their own places.
    const auto grid = makeRaster();
    const auto props = need<IRasterProps>(grid);
    // Rasters made without a wkid can lack a reference, so a null one is left out.
    if (reference) check(props->put_SpatialReference(reference.get()));
    check(props->put_Extent(extent.get()));
    check(props->put_Width(columns));
    check(props->put_Height(rows));
    return grid;
}

// All of the output, and one column beyond it on the left.
std::string computed(IRasterFunction* function) {
    const auto info = infoOf(function);
    int32_t columns = 0, rows = 0, bands = 0;
    rstPixelType type = rstPixelUnknown;
    info->get_Columns(&columns);
    info->get_Rows(&rows);
    info->get_BandCount(&bands);
    info->get_PixelType(&type);
    // The block is one column wider than the output and is read from column -1. An output of 3 by
    // 2 cells gives a block of 4 by 2, whose rows each begin with a dot. A function that writes
    // beyond its extent, or shifts its pixels by one, changes the text.
    const auto block = makeBlock(bands, columns + 1, rows, type);
    check(function->Read(makePnt(-1, 0).get(), gridOf(function).get(), block.get()));
    return pixelsOfBlock(block.get());
}

// The arguments may be an arguments object or the raster itself: one test passes a dataset
// straight to the identity function.
ComPtr<IRasterFunction> bound(const GUID& clsid, IUnknown* arguments) {
    const auto function = create<IRasterFunction>(clsid);
    check(function->Bind(arguments));
    return function;
}
ComPtr<IRasterFunction> bound(const GUID& clsid, NamedValues values) { return bound(clsid, makeArguments(values).get()); }
std::string computed(const GUID& clsid, NamedValues values) { return computed(bound(clsid, values).get()); }

// Hands each read on to the base class and counts it, so that a test can tell how often a function
// bound to it looks at the pixels.
class CountingFunction final : public TestFunction<CountingFunction> {
public:
    HRESULT Read(IPnt* topLeft, IRaster* grid, IPixelBlock* block) override {
        // Counted before the base class runs, so a read that fails counts too.
        ++reads; return BasicFunction::Read(topLeft, grid, block);
    }
    int reads = 0;
};

// Values run along the rows, and NAN stands for a pixel without a value: this is 0 10 20 / 30 .
// 50. They stay small enough for each type tried, down to eight bits with a sign.
const RasterSpec small{.columns = 3, .rows = 2, .values = {0, 10, 20, 30, NAN, 50}};
// Values are listed band after band: 10 20, then 100 40, then 50 and a missing pixel. The gap in
// the last band shows whether a function looks at that band.
const RasterSpec threeBands{.columns = 2, .rows = 1, .bands = 3, .values = {10, 20, 100, 40, 50, NAN}};

}

TEST(PixelFunctions, ComputeValidPixelsOfEveryType) {
    // The expected texts are the same for each type, so integers and floating-point numbers must
    // lead to equal results. The highest value used is 100, below the 127 at which S8 ends.
    for (const rstPixelType type : {rstPixelU8, rstPixelS8, rstPixelU16, rstPixelS16, rstPixelU32, rstPixelS32, rstPixelF32, rstPixelF64}) {
        RasterSpec spec = small, bands = threeBands;
        spec.type = bands.type = type;
        const Variant one(makeDataset(spec)), three(makeDataset(bands));
        EXPECT_EQ(computed(CLSID_IdentityFunction, {{L"Raster", one}}), ". 0 10 20 / . 30 . 50") << type;
        // Both ends of the range belong to it: 20 is hidden by the upper end itself, 10 lies
        // inside from 9.5 on, while 0, 30 and 50 stay.
        EXPECT_EQ(computed(CLSID_MaskFunction, {{L"Raster", one}, {L"NoDataRange", doubles({9.5, 20})}}), ". 0 . . / . 30 . 50") << type;
        // An output minimum above the maximum turns the values round. The input runs from 0 to 50,
        // so 10 becomes 100 - 10 * 2 = 80 and 50 becomes 0.
        EXPECT_EQ(computed(CLSID_StretchFunction, {{L"Raster", one}, {L"OutputMinimum", Variant(100)}, {L"OutputMaximum", Variant(0)}}),
                  ". 100 80 60 / . 40 . 0") << type;
        // Bands may be taken in any order and more than once; each copy keeps the gaps of its own
        // band.
        EXPECT_EQ(computed(CLSID_ExtractBandFunction, {{L"Raster", three}, {L"Bands", longs({2, 0, 2})}}), ". 50 . | . 10 20 | . 50 .")
            << type;
        // There may be fewer weights than bands: 0.5 * 10 + 0.25 * 100 = 30 and 0.5 * 20 + 0.25 *
        // 40 = 20. The third band has no weight, so its gap doesn't hide the second pixel.
        EXPECT_EQ(computed(CLSID_GrayscaleFunction, {{L"Raster", three}, {L"Weights", doubles({0.5, 0.25})}}), ". 30 20") << type;
        // With a third weight the first pixel gains 0.5 * 50 and becomes 55. The second has no
        // value in that band and so none in the result.
        EXPECT_EQ(computed(CLSID_GrayscaleFunction, {{L"Raster", three}, {L"Weights", doubles({0.5, 0.25, 0.5})}}), ". 55 .") << type;
    }
}

TEST(PixelFunctions, LimitPixelsToTheirOutputType) {
    // Results beyond the type stop at its highest value instead of wrapping round. With a maximum
    // of 30, an input of 30 becomes 18 and is cut to 15 in four bits; with 500 it becomes 300 and
    // is cut to 255. F32 keeps the fractions.
    const struct { rstPixelType type; double maximum; const char* pixels;
    } cases[] = {{rstPixelU4, 30, ". 0 6 12 / . 15 . 15"},
                 {rstPixelU8, 500, ". 0 100 200 / . 255 . 255"},
                 {rstPixelF32, 1, ". 0 0.2 0.4 / . 0.6 . 1"}};
    for (const auto& c : cases) {
        const auto function = create<IRasterFunction>(CLSID_StretchFunction);
        // The output type is set before Bind, which is when the function works out its raster
        // info.
        function->put_PixelType(c.type);
        ASSERT_EQ(function->Bind(makeArguments({{L"Raster", Variant(makeDataset(small))}, {L"OutputMaximum", Variant(c.maximum)}}).get()),
                  S_OK);
        EXPECT_EQ(computed(function.get()), c.pixels);
    }
}

TEST(PixelFunctions, ShowFourBitsAsTheyAreSaved) {
    // 200 doesn't fit into four bits and must show as 15, the value that a saved copy could hold.
    const Variant input(makeDataset({.columns = 3, .rows = 1, .values = {1, 15, 200}}));
    for (const GUID& function : {CLSID_IdentityFunction, CLSID_MaskFunction}) {
        const auto narrow = create<IRasterFunction>(function);
        const auto dataset = create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
        narrow->put_PixelType(rstPixelU4);
        // The range hides the 1 for the mask function. The identity function gets the same
        // arguments but has no use for the range.
        ASSERT_EQ(dataset->Init(narrow.get(), makeArguments({{L"Raster", input}, {L"NoDataRange", doubles({1, 1})}}).get()), S_OK);
        // The first pixel is 1 for one function and a dot for the other. Either takes one
        // character and a space, so dropping two characters leaves the pixels that both share.
        EXPECT_EQ(pixels(dataset.get()).substr(2), "15 15");
    }
}

TEST(PixelFunctions, MaskStoredValuesWhateverTheOutputType) {
    const auto function = create<IRasterFunction>(CLSID_MaskFunction);
    function->put_PixelType(rstPixelU8);
    // The range 0.5 to 255 is compared with the stored numbers, before they are converted. 0.6 and
    // 255 are hidden, while 300 lies outside the range and stays, although it becomes 255 in the
    // output. Masking after the conversion would hide it too.
    const auto input = makeDataset({.columns = 4, .rows = 1, .type = rstPixelF32, .values = {0.4, 0.6, 255, 300}});
    ASSERT_EQ(function->Bind(makeArguments({{L"Raster", Variant(input)}, {L"NoDataRange", doubles({0.5, 255})}}).get()), S_OK);
    EXPECT_EQ(computed(function.get()), ". 0 . . 255");
}

// Masked: 20 in the first band. Of the last and the first band, the columns from 1 on: 11 21 31 / 51 61 71 and 10 . 30 / 50 60 70.
TEST(PixelFunctions, ChainThroughDatasets) {
    // Wraps one function with its arguments in a dataset, which then serves as the raster of the
    // next step. A read at the end of the chain thus passes through each function before it.
    const auto apply = [](const GUID& function, const Variant& raster, const wchar_t* name, const Variant& value) {
        ComPtr<IFunctionRasterDataset> dataset;
        check(CreateFunctionDataset(function, makeArguments({{L"Raster", raster}, {name, value}}).get(), nullptr, &dataset));
        return Variant(dataset);
    };
    const Variant input(makeDataset(
        {.columns = 4, .rows = 2, .bands = 3, .type = rstPixelS16, .noData = -1, .value = [](int32_t column, int32_t row, int32_t band) {
             // The division is between integers: bands 0 and 1 hold the same numbers and band 2
             // holds numbers higher by one. A mix-up of the first and last band therefore shows.
             return 40 * row + 10 * column + band / 2;
         }}));
    // The last band has 21 where the first has 20, so this masks a pixel in one of the two bands
    // that are used later.
    Variant chain = apply(CLSID_MaskFunction, input, L"NoDataRange", doubles({20, 20}));
    chain = apply(CLSID_ExtractBandFunction, chain, L"Bands", longs({2, 0}));
    chain = apply(CLSID_ClipFunction, chain, L"Extent", Variant(makeEnvelope(1, 0, 4, 2)));
    // The mean of 11 and 10 is 10.5, which becomes 11 in whole numbers; likewise 60.5 becomes 61,
    // so halves go up here. The masked 20 leaves a gap, though the other band has 21 there.
    chain = apply(CLSID_GrayscaleFunction, chain, L"Weights", doubles({0.5, 0.5}));
    // Three columns are left after clipping. The read starts one to the left and ends one to the
    // right, so both ends of the output are checked.
    EXPECT_EQ(pixels(fullRaster(chain.Object().get()).get(), -1, 0, 5, 2), ". 11 . 31 . / . 51 61 71 .");
    // Reads the last cell alone: the offsets of a small block must pass through the chain as those
    // of a large one do.
    EXPECT_EQ(pixels(fullRaster(chain.Object().get()).get(), 2, 1, 1, 1), "71");
}

TEST(PixelFunctions, ClipToWholeCellsAndPolygons) {
    // With no values given, a cell holds ten times its row plus its column, counted from the top
    // left. The raster covers 10 to 14 and 20 to 24, so 11 is the cell from 11 to 12 and from 22
    // to 23.
    const Variant input(makeDataset({.columns = 4, .rows = 4, .left = 10, .bottom = 20, .wkid = 3857}));
    const Variant triangle = polygon({{10, 20}, {14, 20}, {10, 24}}, 3857);
    const auto extent = [reference = spatialReference(3857)](double xmin, double ymin, double xmax, double ymax) {
        return Variant(makeEnvelope(xmin, ymin, xmax, ymax, reference.get()));
    };
    // An extent that cuts through cells grows to whole ones: 11.2 to 12.9 becomes 11 to 13. One
    // that reaches beyond the raster keeps its size and is empty there. Type 1 keeps what lies in
    // the polygon and type 2 what lies outside. Cells whose centre is on the slanted edge count as
    // inside: 11, at (11.5, 22.5), is kept by the first and hidden by the second.
    const struct { Variant extent, geometry; int32_t type; const char *outputExtent, *pixels; } cases[] = {
        {extent(11, 21, 13, 23), {}, 1, "11 21 13 23", ". 11 12 / . 21 22"},
        {extent(11.2, 21.3, 12.9, 22.9), {}, 1, "11 21 13 23", ". 11 12 / . 21 22"},
        {extent(13, 23, 15, 25), {}, 1, "13 23 15 25", ". . . / . 3 ."},
        {extent(10, 20, 14, 24), triangle, 1, "10 20 14 24", ". 0 . . . / . 10 11 . . / . 20 21 22 . / . 30 31 32 33"},
        {extent(11, 21, 13, 23), triangle, 2, "11 21 13 23", ". . 12 / . . ."}};
    for (const auto& c : cases) {
        // The first three cases pass an empty geometry, which must act like none: the extent alone
        // clips.
        const auto function = bound(CLSID_ClipFunction, {{L"Raster", input}, {L"Extent", c.extent}, {L"ClippingGeometry", c.geometry},
                                                         {L"ClippingType", Variant(c.type)}});
        ComPtr<IEnvelope> outputExtent;
        infoOf(function.get())->get_Extent(&outputExtent);
        EXPECT_EQ(extentText(outputExtent.get()), c.outputExtent);
        EXPECT_EQ(computed(function.get()), c.pixels) << c.outputExtent;
        // The block starts with numbers in it, so pixels that Read fails to clear would show. A
        // position that isn't a number is no error, but no cell lies there.
        const auto nowhere = makeBlock(1, 2, 2, rstPixelU8, {1, 2, 3, 4});
        EXPECT_EQ(function->Read(makePnt(0, NAN).get(), gridOf(function.get()).get(), nowhere.get()), S_OK);
        EXPECT_EQ(pixelsOfBlock(nowhere.get()), ". . / . .");
    }
}

// At half the resolution, the centre of the last cell is on the edge.
TEST(PixelFunctions, ShowTheSameCellsInEveryTile) {
    // Thirds have no exact binary form, so sums of them can fall on either side of 1, where the
    // extent ends. The cell must come out the same whichever tile it is read in.
    const RasterSpec thirds{.columns = 3, .rows = 2, .cellSize = 1 / 3.0, .wkid = 4326};
    RasterSpec wider = thirds, coarse = thirds;
    wider.columns = 4;
    // The second coarse cell runs from 2/3 to 4/3, which puts its centre at 1. That point is where
    // column 3 and row 1 of the wider raster begin, hence the value 13, and the constant is 13 too
    // so that one text serves both functions.
    coarse.columns = 2, coarse.rows = 1, coarse.cellSize = 2 / 3.0;
    const Variant extent(makeEnvelope(0, 0, 1, 2 / 3.0, spatialReference(4326).get()));
    for (const auto& function : {bound(CLSID_ClipFunction, {{L"Raster", Variant(makeDataset(wider))}, {L"Extent", extent}}),
                                 bound(CLSID_ConstantFunction, {{L"Raster", Variant(makeDataset(thirds))}, {L"Constant", Variant(13)}})})
        for (const int32_t first : {0, 1}) {
            // The same cell is read once as the second of a tile that starts at 0 and once as the
            // first of a tile that starts at 1.
            const auto block = makeBlock(1, 2 - first, 1, rstPixelU8);
            check(function->Read(makePnt(first, 0).get(), makeRaster(coarse).get(), block.get()));
            // The wider tile begins with another number of two digits, which is cut off together
            // with its space.
            EXPECT_EQ(pixelsOfBlock(block.get()).substr(first ? 0 : 3), "13");
        }
}

// Each cell contains the longitude of its centre.
TEST(PixelFunctions, ClipAcrossTheFirstLongitude) {
    // The extent is given in longitudes that the raster may not have: -20 to 0 lies at 340 to 360
    // in the first one, and 180 to 200 at -180 to -160 in the second. The expected values are the
    // longitudes of the source, so the centre at 190 shows -170.
    const struct { double first, left, right; const char* pixels; } cases[] = {
        {0, -20, 40, ". 350 10 30"}, {-180, 160, 200, ". 170 -170"}, {-180, -200, -160, ". 170 -170"}};
    for (const auto& c : cases) {
        // 18 cells of 20 degrees close the circle, so the last column borders on the first.
        const auto world = makeDataset({.columns = 18, .rows = 1, .type = rstPixelF32, .left = c.first, .cellSize = 20, .wkid = 4326,
                                        .value = [&](int32_t column, int32_t, int32_t) { return c.first + 20 * column + 10; }});
        const Variant area(makeEnvelope(c.left, 0, c.right, 20, spatialReference(4326).get()));
        EXPECT_EQ(computed(CLSID_ClipFunction, {{L"Raster", Variant(world)}, {L"Extent", area}}), c.pixels) << c.left;
    }
}

// In this zone the 50th parallel runs through 5 538 631 m in the middle, and 17 km further north at the ends of the polygon's edge.
TEST(PixelFunctions, ClipAlongEdgesThatBendWithTheProjection) {
    // The two cells have their centres at 5 545 000 and 5 535 000 m, on either side of the
    // parallel in the middle of the zone. If the edge were drawn straight between its projected
    // ends, it would pass north of both and the upper cell would stay. With the edge bent, only
    // the lower one, 10, is left.
    const Variant input(makeDataset({.columns = 1, .rows = 2, .left = 495000, .bottom = 5530000, .cellSize = 10000, .wkid = 32633}));
    const auto function = bound(CLSID_ClipFunction, {{L"Raster", input},
                                                     {L"Extent", Variant(makeEnvelope(495000, 5530000, 505000, 5550000))},
                                                     {L"ClippingGeometry", polygon({{9, 45}, {21, 45}, {21, 50}, {9, 50}}, 4326)}});
    EXPECT_EQ(computed(function.get()), ". . / . 10");
}

TEST(PixelFunctions, ShowTheWholeWorldOnEveryGrid) {
    // Constants end at the extent of their raster. This one covers the whole Earth, so no cell of
    // the grids below may come out empty.
    const Variant world(makeDataset({.columns = 4, .rows = 2, .left = -180, .bottom = -90, .cellSize = 90, .wkid = 4326}));
    const auto function = bound(CLSID_ConstantFunction, {{L"Raster", world}, {L"Constant", Variant(5)}});
    const auto block = makeBlock(1, 2, 2, rstPixelF32);
    // The pole is the corner where the four cells meet, so the block touches all longitudes.
    const RasterSpec southPole{.columns = 2, .rows = 2, .left = -1e6, .bottom = -1e6, .cellSize = 1e6, .wkid = 3031};
    // The centres at 150 km and 250 km lie about 3.2 and 2.3 degrees west of the zone's middle at
    // 177 degrees west. The 180th meridian therefore runs between the two columns.
    const RasterSpec dateLine{.columns = 2, .rows = 2, .left = 1e5, .bottom = 1e6, .cellSize = 1e5, .wkid = 32601};
    for (const RasterSpec& grid : {southPole, dateLine}) {
        ASSERT_EQ(function->Read(makePnt(0, 0).get(), makeRaster(grid).get(), block.get()), S_OK);
        EXPECT_EQ(pixelsOfBlock(block.get()), "5 5 / 5 5") << grid.wkid;
    }
}

TEST(PixelFunctions, StretchByAllPixels) {
    // A hundred pixels of 5000 sit in one corner of 3.6 million; the rest are 0 or 70. A range
    // taken from a part of the raster could miss them and would make 70 the highest value, shown
    // as 255.
    const auto value = [](int32_t column, int32_t row, int32_t) { return column < 10 && row < 10 ? 5000.0 : 70.0 * (column > 20); };
    const auto input = makeDataset({.columns = 3000, .rows = 1200, .type = rstPixelS16, .value = value});
    const auto function = bound(CLSID_StretchFunction, {{L"Raster", Variant(input)}});
    const auto block = makeBlock(1, 1, 1, rstPixelS16);
    // 70 * 255 / 5000 is 3.57, which rounds to 4.
    check(function->Read(makePnt(1500, 600).get(), gridOf(function.get()).get(), block.get()));
    EXPECT_EQ(pixelsOfBlock(block.get()), "4");  // 70 of 5000, though the centre has nothing higher
}

// Most sources unpack or compute all their bands for one.
TEST(PixelFunctions, StretchByOneLookAtAllBandsWithoutStatistics) {
    // The bands hold 0 5, 25 50, 7 8 and a gap with 9. They differ in range, so a range taken from
    // the wrong band gives other results.
    const auto input = makeDataset({.columns = 2, .rows = 1, .bands = 4, .type = rstPixelS16, .values = {0, 5, 25, 50, 7, 8, NAN, 9}});
    const auto statistics = create<IRasterStatistics>(CLSID_RasterStatistics);
    check(statistics->put_Minimum(0));
    check(statistics->put_Maximum(100));
    // The second band gets a range from 0 to 100 that its pixels don't fill. If its 25 and 50 come
    // out unchanged, the statistics were used instead of the pixels.
    check(need<IRasterBandEdit>(bandOf(input, 1))->AlterStatistics(statistics.get()));
    const auto function = makeObject<CountingFunction>();
    const auto source = create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
    // The counting function sits between the input and the stretch, so reads made for the sake of
    // the ranges pass through it.
    check(source->Init(function.get(), input.get()));
    const auto stretch = bound(CLSID_StretchFunction, {{L"Raster", Variant(source)}, {L"OutputMaximum", Variant(100)}});
    // Checked before computed, which reads again. The three bands without statistics must share
    // the one look taken while binding.
    EXPECT_EQ(function->reads, 1);
    // A band with a single value has a range without width: its 9 becomes the output minimum, 0,
    // instead of a division by zero.
    EXPECT_EQ(computed(stretch.get()), ". 0 100 | . 25 50 | . 0 100 | . . 0");
}

// Statistics of the band include pixels that the raster masks.
TEST(PixelFunctions, HeedWhatTheirRasterHides) {
    const auto dataset = makeDataset(
        {.columns = 4, .rows = 1, .bands = 2, .type = rstPixelS16, .values = {-9999, 0, 5, 10, -9999, 1, 2, 3}});
    // Computed while nothing marks -9999 as missing, so both minimums are -9999. The order
    // matters: the value is hidden afterwards, and by the raster alone.
    check(need<IDatasetStatistics>(dataset)->ComputeStatistics(0));
    const auto raster = fullRaster(dataset.get());
    check(need<IRasterProps>(raster)->put_NoDataValue(Variant(-9999)));
    const Variant input(raster);
    // Bands come out in the order asked for, and the pixel hidden by the raster stays hidden in
    // each.
    EXPECT_EQ(computed(CLSID_ExtractBandFunction, {{L"Raster", input}, {L"Bands", longs({1, 0})}}), ". . 1 2 3 | . . 0 5 10");
    // Each band is stretched by what can be seen, such as 0 to 10 in the first. With the minimum
    // of -9999, its 0, 5 and 10 would all come out close to 100.
    EXPECT_EQ(computed(CLSID_StretchFunction, {{L"Raster", input}, {L"OutputMaximum", Variant(100)}}), ". . 0 50 100 | . . 0 50 100");
}

TEST(PixelFunctions, ComputeEveryValueOfTheirType) {
    const TemporaryFolder folder;
    // The stretch reaches both 0 and the highest value of the type, with a gap beside them. The
    // gap can't be told by setting a number aside, as both ends are real results. The long number
    // is merely how 2147483647 prints with six digits.
    const struct { rstPixelType type; double maximum; const char* pixels; } cases[] = {
        {rstPixelS16, 32767, "0 . 32767"}, {rstPixelS32, 2147483647, "0 . 2.14748e+09"}, {rstPixelU8, 255, "0 . 255"}};
    for (const auto& c : cases) {
        // The input marks its gaps with 77; in the output these have to remain gaps, whatever
        // numbers the stretch produces.
        const auto input = makeDataset({.columns = 3, .rows = 1, .type = c.type, .values = {0, NAN, 100}, .noData = 77});
        ComPtr<IFunctionRasterDataset> stretched, constant;
        ComPtr<IDataset> copy;
        const auto function = create<IRasterFunction>(CLSID_ConstantFunction);
        check(CreateFunctionDataset(CLSID_StretchFunction,
                                    makeArguments({{L"Raster", Variant(input)}, {L"OutputMaximum", Variant(c.maximum)}}).get(),
                                    nullptr, &stretched));
        EXPECT_EQ(pixels(query<IUnknown>(stretched).get()), c.pixels);
        // The number of the type keeps the names of the files in the folder apart.
        const String name = String().Format(L"%d.tif", int32_t(c.type));
        check(need<ISaveAs>(stretched)->SaveAs(BString(name), openFolder(folder.path()).get(), L"TIFF"_bstr, &copy));
        // The saved copy must give the same text, so the gap has to survive the file as well.
        EXPECT_EQ(pixels(query<IUnknown>(copy).get()), c.pixels);

        // Set before Init, which binds the function, so the constant has to come out in this type
        // up to its highest value.
        check(function->put_PixelType(c.type));
        check(HxCreateInstance(CLSID_FunctionRasterDataset, constant));
        check(constant->Init(function.get(), makeArguments({{L"Raster", Variant(makeDataset({.columns = 1, .rows = 1}))},
                                                            {L"Constant", Variant(c.maximum)}}).get()));
        // The first four characters, the zero and the gap, are dropped. What is left is the
        // highest value, the single pixel of this dataset.
        EXPECT_EQ(pixels(query<IUnknown>(constant).get()), std::string(c.pixels).substr(4));
    }
}

TEST(PixelFunctions, StretchMagnitudesAndNothing) {
    const auto complex = makeDataset({.columns = 2, .rows = 1, .type = rstPixelC64});
    const auto block = makeBlock(1, 2, 1, rstPixelC64);
    const PixelPlane plane = planeOf(block.get(), 0);
    // Each pixel is a pair of floats, the real and the imaginary part: 3 and 4 have the magnitude
    // 5, 6 and 8 the magnitude 10. The stretch works on these, so they become 0 and 255.
    std::copy_n(std::initializer_list<float>{3, 4, 6, 8}.begin(), 4, plane.as<float>());
    // The mask has a bit for each pixel, so this one byte marks both as valid.
    plane.mask[0] = 0xFF;
    const auto band = bandOf(complex);
    check(need<IRawPixels>(band)->Write(makePnt(0, 0).get(), block.get()));
    // Without a given range the output runs from 0 to 255.
    EXPECT_EQ(computed(CLSID_StretchFunction, {{L"Raster", Variant(complex)}}), ". 0 255");
    // Without a valid pixel there is no range to stretch by. Binding must still succeed, and the
    // output stays empty.
    EXPECT_EQ(computed(CLSID_StretchFunction, {{L"Raster", Variant(makeDataset({.columns = 2, .rows = 1, .values = {NAN, NAN}}))}}),
              ". . .");
}

TEST(PixelFunctions, FillTheGridWithConstants) {
    // 7 marks missing pixels in this input. A constant of 7 must show nevertheless, since the
    // function takes the grid from the raster and not its pixels.
    const auto input = makeDataset({.columns = 2, .rows = 1, .type = rstPixelU8, .noData = 7, .left = 5});
    const auto info = infoOf(bound(CLSID_IdentityFunction, input.get()).get());
    // The output type follows the constant rather than the U8 of the raster. 7, 1 and -2.5 are
    // exact in F32; 0.1 is not and comes out in F64. A list gives one band for each number.
    const struct { Variant constant; rstPixelType type; const char* pixels;
    } cases[] = {{Variant(7), rstPixelF32, ". 7 7"},
                 {doubles({1, -2.5}), rstPixelF32, ". 1 1 | . -2.5 -2.5"},
                 {Variant(0.1), rstPixelF64, ". 0.1 0.1"}};
    for (const auto& c : cases)
        for (const auto& grid : {std::pair{L"Raster", Variant(input)}, std::pair{L"RasterInfo", Variant(info)}}) {
            const auto arguments = create<IConstantFunctionArguments>(CLSID_ConstantFunctionArguments);
            arguments->put_Value(c.constant);
            // The same object is filled through two interfaces: the constant through its own
            // property, the grid by name.
            need<IRasterFunctionArguments>(arguments)->PutValue(BString(grid.first), grid.second);
            const auto function = bound(CLSID_ConstantFunction, arguments.get());
            rstPixelType type = rstPixelUnknown;
            infoOf(function.get())->get_PixelType(&type);
            EXPECT_EQ(type, c.type);
            EXPECT_EQ(computed(function.get()), c.pixels) << String(grid.first).ToUtf8();
        }
}

// Grids in image space are not limited by the extent in map coordinates, at which constants end.
TEST(PixelFunctions, FillImagesWithConstants) {
    // The raster begins at 1000 in map coordinates, far from the image grid at 0 to 2. If its
    // extent limited the grid, both pixels would be empty.
    const auto function = bound(CLSID_ConstantFunction, {{L"Raster", Variant(makeDataset({.left = 1000}))}, {L"Constant", Variant(7)}});
    const auto system = create<IImageCoordinateSystem>(CLSID_ImageCoordinateSystem);
    const auto identity = create<IGeodataXform>(CLSID_IdentityXform);
    check(system->Define(create<IGeodataXform>(CLSID_PolynomialXform).get(), makeEnvelope(0, 0, 2, 1).get(), makePnt(1, 1).get()));
    // The image coordinate system is the spatial reference of a transformation that changes
    // nothing. Giving this to the raster below puts its grid into image space.
    check(identity->putref_SpatialReference(need<ISpatialReference>(system).get()));
    const auto image = makeRaster({.columns = 2, .rows = 1});
    check(need<IRaster2>(image)->put_GeodataXform(identity.get()));
    const auto block = makeBlock(1, 2, 1, rstPixelF32);
    check(function->Read(makePnt(0, 0).get(), image.get(), block.get()));
    EXPECT_EQ(pixelsOfBlock(block.get()), "7 7");
}

// One degree at the equator is 111 319.49 m.
TEST(PixelFunctions, ReprojectToSquareCells) {
    // The cells are one degree wide and cover 0 to 3 degrees east and 1 degree on each side of the
    // equator. That near to it, Mercator hardly stretches: the degree north is 111 325 m, about 6
    // m longer than the one east.
    const auto input = makeDataset({.columns = 3, .rows = 2, .bottom = -1, .wkid = 4326});
    const auto function = bound(CLSID_ReprojectFunction,
                                {{L"Raster", Variant(input)}, {L"SpatialReference", Variant(spatialReference(3857))}});
    ComPtr<IEnvelope> extent;
    ComPtr<ISpatialReference> reference;
    WKSEnvelope box;
    int32_t code = 0;
    infoOf(function.get())->get_Extent(&extent);
    infoOf(function.get())->get_SpatialReference(&reference);
    reference->get_FactoryCode(&code);
    extent->QueryWKSEnvelope(&box);
    EXPECT_EQ(code, 3857);
    EXPECT_NEAR(box.xmin, 0, 1);
    EXPECT_NEAR(box.xmax, 3 * 111319.49, 50);
    EXPECT_NEAR(box.ymax, 111325.14, 50);
    // The cells are nearly the same size in both systems, so each keeps its value and none is
    // doubled or lost.
    EXPECT_EQ(computed(function.get()), ". 0 1 2 / . 10 11 12");
}

// Rows beyond a pole, cuts at the edge of a map and outlines off the Earth make cells neither tiny nor huge. Mercator's metres are shorter
// than those of other maps, in Tromso by two thirds.
TEST(PixelFunctions, ReprojectedRastersKeepTheirResolution) {
    constexpr int32_t mollweide = 54009, sinusoid = 54008, satellite = 54049;  // that sees a side of the Earth
    constexpr int32_t pacific = 8859, azimuthal = 53032;  // the world round 150 degrees, and as a disk
    // The cell width is in units of the target, degrees for 4326 and metres for the rest. Some can
    // be checked by hand: 200 km on the satellite's disk are 1.8 degrees at 111 km each, and 100 m
    // of a web map at 69.6 degrees north are 100 * cos(69.6) = 35 m on the ground. Rasters of 19
    // rows from -95 reach 5 degrees beyond either pole.
    const struct { const char* what; RasterSpec world; int32_t target; double cell; } cases[] = {
        {"from 0 to 360", {.columns = 36, .rows = 18, .bottom = -90, .cellSize = 10, .wkid = 4326}, mollweide, 888000},
        {"with rows on the poles", {.columns = 36, .rows = 19, .left = -5, .bottom = -95, .cellSize = 10, .wkid = 4326}, mollweide, 865000},
        {"on another datum", {.columns = 36, .rows = 19, .left = -5, .bottom = -95, .cellSize = 10, .wkid = 4269}, mollweide, 865000},
        {"round another meridian", {.columns = 36, .rows = 18, .left = -180, .bottom = -90, .cellSize = 10, .wkid = 4326}, pacific, 887000},
        {"whose outline ends in a point", {.columns = 36, .rows = 18, .left = -180, .bottom = -90, .cellSize = 10, .wkid = 4326}, azimuthal,
         1333000},
        {"up to 60 degrees, on that disk",
         {.columns = 36, .rows = 12, .left = -180, .bottom = -60, .cellSize = 10, .wkid = 4326}, azimuthal, 1559000},
        {"whose corners lie beside the Earth",
         {.columns = 36, .rows = 18, .left = -20016000, .bottom = -10008000, .cellSize = 1112000, .wkid = sinusoid}, 3857, 1505000},
        {"a hair narrower than its map",
         {.columns = 36, .rows = 18, .left = -17243959.06, .bottom = -8392927.6, .cellSize = 957997.63, .cellHeight = 932547.42,
          .wkid = pacific}, 4326, 9.866},
        {"Tromso from a web map", {.left = 2.1e6, .bottom = 1.096e7, .cellSize = 100, .wkid = 3857}, 32633, 35},
        {"and back", {.left = 652000, .bottom = 7733000, .cellSize = 35, .wkid = 32633}, 3857, 100},
        {"into a zone", {.columns = 36, .rows = 18, .left = -180, .bottom = -90, .cellSize = 10, .wkid = 4326}, 32633, 1372000},
        {"beyond a zone", {.columns = 20, .rows = 15, .left = 170, .bottom = -10, .wkid = 4326}, 32633, 111300},
        {"whose outline hardly lies on the Earth",
         {.columns = 36, .rows = 18, .left = -20037500, .bottom = -10001960, .cellSize = 1113194, .cellHeight = 1111328, .wkid = sinusoid},
         4326,
         10},
        {"a full disk", {.columns = 55, .rows = 55, .left = -5.5e6, .bottom = -5.5e6, .cellSize = 2e5, .wkid = satellite}, 4326, 1.8}};
    for (const auto& [what, world, target, cell] : cases) {
        const auto function = bound(CLSID_ReprojectFunction,
                                    {{L"Raster", Variant(makeDataset(world))}, {L"SpatialReference", Variant(spatialReference(target))}});
        ComPtr<IPnt> size;
        double width = 0, height = 0;
        infoOf(function.get())->get_CellSize(&size);
        size->QueryCoords(&width, &height);
        // A twentieth is allowed either way, so 888 000 passes from 843 600 to 932 400. Cells that
        // are tiny or huge fall far outside.
        EXPECT_NEAR(width, cell, cell / 20) << what;
    }
}

TEST(PixelFunctions, ReprojectToDegreesFromAnyMap) {
    // This map is a globe turned so that the North Pole lies at 6.55 degrees of its own latitude.
    // A grid around that point holds the pole, and its box in true degrees goes round the Earth
    // and up to 90.
    const wchar_t* const arctic = L"+proj=ob_tran +o_proj=longlat +o_lat_p=6.55 +lon_0=180 +R=6371229";
    // The quarter's far corner, 25 degrees up and across, is 30.2 degrees from the pole, hence its
    // lowest latitude of 59.8. A scale of 1000 makes cells of 10 000 m on the last map 10 m on the
    // ground. That is 0.00009 degrees of latitude or 0.000127 of longitude at 45 degrees north,
    // and the expected width lies between these.
    const struct { const char* what; const wchar_t* map; RasterSpec grid; double cell; WKSEnvelope expected; } cases[] = {
        {"a weather model whose equator runs through the Arctic", arctic,
         {.columns = 100, .rows = 100, .left = -25, .bottom = -25, .cellSize = 0.5}, 0.5, {-180, 50, 180, 90}},
        {"a quarter of it", arctic, {.columns = 50, .rows = 50, .cellSize = 0.5}, 0.5, {-180, 59.8, 180, 90}},
        {"the Atlantic up to the edge of a satellite's disk", L"+proj=geos +h=35786023 +lon_0=-75 +sweep=x",
         {.columns = 16, .rows = 44, .left = 2.3e6, .bottom = 3e5, .cellSize = 1e5}, 1.42, {-53.5, 2.7, 0.6, 58.4}},
        {"a map with a broken scale factor", L"+proj=tmerc +lon_0=9 +k=1000",
         {.columns = 210, .rows = 330, .bottom = 5e9, .cellSize = 1e4}, 0.000107, {9, 45.1354, 9.0267, 45.1651}}};
    for (const auto& [what, map, grid, cell, expected] : cases) {
        SCOPED_TRACE(what);
        ComPtr<ISpatialReference> reference;
        check(create<ISpatialReferenceFactory2>(CLSID_SpatialReferenceEnvironment)->CreateFromText(BString(map), &reference));
        const auto input = makeDataset(grid);
        // A RasterSpec names its system by number, and these maps have none. The reference made
        // from the text is therefore attached afterwards.
        check(need<IGeoDatasetSchemaEdit>(input)->AlterSpatialReference(reference.get()));
        const auto info = infoOf(bound(CLSID_ReprojectFunction, {{L"Raster", Variant(input)},
                                                                 {L"SpatialReference", Variant(spatialReference(4326))}}).get());
        ComPtr<IPnt> size;
        ComPtr<IEnvelope> extent;
        WKSEnvelope box;
        double width = 0, height = 0;
        info->get_CellSize(&size);
        info->get_Extent(&extent);
        size->QueryCoords(&width, &height);
        extent->QueryWKSEnvelope(&box);
        // The width is held to a fiftieth, while the box may be off by one and a half cells, as
        // its edges depend on how the outline falls on whole cells.
        EXPECT_NEAR(width, cell, cell / 50);
        EXPECT_NEAR(box.xmin, expected.xmin, 1.5 * cell);
        EXPECT_NEAR(box.ymin, expected.ymin, 1.5 * cell);
        EXPECT_NEAR(box.xmax, expected.xmax, 1.5 * cell);
        EXPECT_NEAR(box.ymax, expected.ymax, 1.5 * cell);
    }
}

TEST(PixelFunctions, AreBoundToNothingWhenBindFails) {
    const Variant input(makeDataset(small)), none;
    // Expected where the arguments hold no raster at all, because the name is missing or the value
    // is a number.
    constexpr HRESULT cannotOpen = HRESULT(0x80048018);
    // The input has one band, which makes band 1, band -1 and a second weight invalid. A range
    // needs two numbers in rising order, and complex pixels have no order to compare by. An extent
    // 1e10 cells wide has more columns than an int32_t can count. The text 4326 is no spatial
    // reference object, and latitudes from 100 on can't be projected. Cases without a message of
    // their own must at least name the function.
    const struct {
        GUID function;
        const wchar_t* name;
        Variant value;
        const wchar_t* other;
        Variant otherValue;
        HRESULT result;
        const char* message = "Function'";
    } cases[] = {{CLSID_IdentityFunction, L"Other", input, L"x", none, cannotOpen},
                 {CLSID_ExtractBandFunction, L"Raster", Variant(5), L"Bands", longs({0}), cannotOpen},
                 {CLSID_ExtractBandFunction, L"Raster", input, L"Bands", longs({0, 1}), E_INVALIDARG},
                 {CLSID_ExtractBandFunction, L"Raster", input, L"Bands", longs({-1}), E_INVALIDARG},
                 {CLSID_ExtractBandFunction, L"Raster", input, L"Bands", none, E_INVALIDARG},
                 {CLSID_ConstantFunction, L"Raster", input, L"Constant", Variant(L"high"), E_INVALIDARG},
                 {CLSID_ConstantFunction, L"RasterInfo", Variant(create<IRasterInfo>(CLSID_RasterInfo)), L"Constant", Variant(1),
                  E_INVALIDARG},
                 {CLSID_ConstantFunction, L"Raster", Variant(create<IRaster>(CLSID_Raster)), L"Constant", Variant(1), E_INVALIDARG},
                 {CLSID_StretchFunction, L"Raster", input, L"StretchType", Variant(3), E_INVALIDARG},
                 {CLSID_GrayscaleFunction, L"Raster", input, L"Weights", doubles({0.5, 0.5}), E_INVALIDARG},
                 {CLSID_MaskFunction, L"Raster", input, L"NoDataRange", doubles({1}), E_INVALIDARG},
                 {CLSID_MaskFunction, L"Raster", input, L"NoDataRange", doubles({2, 1}), E_INVALIDARG},
                 {CLSID_MaskFunction, L"Raster", Variant(makeDataset({.type = rstPixelC64})), L"NoDataRange", doubles({1, 2}),
                  E_INVALIDARG},
                 {CLSID_ClipFunction, L"Raster", input, L"Extent", Variant(create<IEnvelope>(CLSID_Envelope)), E_INVALIDARG},
                 {CLSID_ClipFunction, L"Raster", input, L"Extent", Variant(makeEnvelope(0, 0, 1e10, 1)), E_INVALIDARG},
                 {CLSID_ReprojectFunction, L"Raster", input, L"SpatialReference", Variant(L"4326"), E_INVALIDARG},
                 {CLSID_ReprojectFunction, L"Raster", Variant(makeDataset({.bottom = 100, .wkid = 4326})), L"SpatialReference",
                  Variant(spatialReference(3857)), E_INVALIDARG, "outside the range"}};
    for (const auto& c : cases) {
        const auto failing = create<IRasterFunction>(c.function);
        VARIANT_BOOL valid = VARIANT_TRUE;
        // Clears the error of this thread, so a message found below can't be left over from the
        // case before.
        SetErrorInfo(0, nullptr);
        EXPECT_EQ(failing->Bind(makeArguments({{c.name, c.value}, {c.other, c.otherValue}}).get()), c.result) << &c - cases;
        failing->get_Valid(&valid);
        EXPECT_FALSE(valid) << &c - cases;
        // A function whose Bind failed must refuse to read instead of using what it took from the
        // arguments before it failed.
        EXPECT_EQ(failing->Read(makePnt(0, 0).get(), makeRaster().get(), makeBlock(1, 1, 1, rstPixelU8).get()), E_PENDING) << &c - cases;
        ComPtr<IErrorInfo> error;
        BString message;
        // Fetched after Read, so the reason given by Bind has to be still there: the last case
        // looks for a text about the projection. The call also takes the error off the thread.
        GetErrorInfo(0, &error);
        ASSERT_TRUE(error) << &c - cases;
        error->GetDescription(&message);
        EXPECT_THAT(String(message).ToUtf8(), testing::HasSubstr(c.message)) << &c - cases;
    }
}

TEST(PixelFunctions, RefuseTextsThatAreNoNumbers) {
    const Variant input(makeDataset(small)), extent(makeEnvelope(0, 0, 1, 1));
    // Spaces around a number are accepted, and an empty text is no error. Names of options are
    // refused, as is a decimal comma, which would otherwise risk being read as 10.
    const struct {
        GUID function;
        const wchar_t *name, *text;
        HRESULT result;
    } cases[] = {{CLSID_ClipFunction, L"ClippingType", L" 2 ", S_OK},
                 {CLSID_ClipFunction, L"ClippingType", L"", S_OK},
                 {CLSID_ClipFunction, L"ClippingType", L"Outside", E_INVALIDARG},
                 {CLSID_StretchFunction, L"StretchType", L"5", S_OK},
                 {CLSID_StretchFunction, L"StretchType", L"MinimumMaximum", E_INVALIDARG},
                 {CLSID_StretchFunction, L"OutputMaximum", L"10.5", S_OK},
                 {CLSID_StretchFunction, L"OutputMaximum", L"", S_OK},
                 {CLSID_StretchFunction, L"OutputMaximum", L"10,5", E_INVALIDARG},
                 {CLSID_StretchFunction, L"OutputMinimum", L"10,5", E_INVALIDARG},
                 {CLSID_GeometricFunction, L"ConstantZ", L"10,5", E_INVALIDARG}};
    for (const auto& c : cases) {
        // Extent is there for the clip cases and is passed to the other functions as well.
        const auto arguments = makeArguments({{L"Raster", input}, {L"Extent", extent}, {c.name, Variant(c.text)}});
        EXPECT_EQ(create<IRasterFunction>(c.function)->Bind(arguments.get()), c.result) << String(c.text).ToUtf8();
    }
}

namespace {

// Goes through the text and back into a new object, so whatever the XML leaves out is missing from
// the result.
ComPtr<IUnknown> throughXml(IUnknown* object) {
    BString text;
    ComPtr<IUnknown> read;
    check(SaveAsXmlString(object, L"Object", &text));
    check(DeserializeObject(text, &read));
    return read;
}

ComPtr<IUnknown> throughJson(IUnknown* object) {
    const auto converter = create<IRasterJSONConverter>(CLSID_RasterJSONConverter);
    ComPtr<IJSONObject> json, parsed;
    ComPtr<IUnknown> read;
    BString text, type;
    check(converter->ToJSON(object, &json));
    // The JSON is written out and parsed again, so values must survive as text and not merely as
    // objects in memory.
    check(json->ToText(0, &text));
    check(HxCreateInstance(CLSID_JSONObject, parsed));
    check(parsed->Parse(text));
    // The converter has to be told which type to make, so the name is asked of the original
    // object.
    check(need<IJSONRasterSerialize>(object)->get_TypeName(&type));
    check(converter->ToObject(parsed.get(), type, &read));
    return read;
}

}

TEST(PixelFunctions, ComputeTheSameAfterEveryWayOfStoring) {
    const Variant input(makeDataset({.columns = 3, .rows = 2, .bands = 3, .wkid = 4326}));
    // No pixels are listed here: the originals set what the copies must compute. The values mix
    // whole numbers, fractions, lists, shapes and spatial references, since each kind is stored
    // differently.
    const struct { GUID function; NamedValues values; } cases[] = {
        {CLSID_IdentityFunction, {}},
        {CLSID_ConstantFunction, {{L"Constant", doubles({1.5, 2})}}},
        {CLSID_ExtractBandFunction, {{L"Bands", longs({2, 0})}}},
        {CLSID_StretchFunction, {{L"OutputMinimum", Variant(10)}, {L"OutputMaximum", Variant(20.0)}, {L"StretchType", Variant(5)}}},
        {CLSID_GrayscaleFunction, {{L"Weights", doubles({0.25, 0.5})}}},
        {CLSID_MaskFunction, {{L"NoDataRange", doubles({1, 11})}}},
        {CLSID_ClipFunction, {{L"Extent", Variant(makeEnvelope(1, 0, 3, 2, spatialReference(4326).get()))},
                              {L"ClippingGeometry", polygon({{0, 0}, {3, 0}, {0, 3}}, 4326)}, {L"ClippingType", Variant(2)}}},
        {CLSID_ReprojectFunction, {{L"SpatialReference", Variant(spatialReference(3857))}}}};
    for (const auto& c : cases) {
        // The constant function has an arguments class of its own, so this is the one that has to
        // be stored for it.
        const bool isConstant = c.function == CLSID_ConstantFunction;
        const auto arguments = create<IRasterFunctionArguments>(isConstant ? CLSID_ConstantFunctionArguments
                                                                           : CLSID_RasterFunctionArguments);
        for (const auto& [name, value] : c.values) check(arguments->PutValue(BString(name), value));
        const auto function = create<IRasterFunction>(c.function);
        // The umlaut shows whether letters beyond ASCII survive each format.
        function->put_Description(L"Käse"_bstr);
        // With F32, fractions such as the constant 1.5 show in the pixels; a whole-number type
        // could round a damaged value to the right one.
        function->put_PixelType(rstPixelF32);
        // The first pair are the originals, followed by the copies from storage, XML and JSON. The
        // originals must stay first, as the loop takes its expected text from them.
        const std::pair<ComPtr<IUnknown>, ComPtr<IUnknown>> copies[] = {{query<IUnknown>(function), query<IUnknown>(arguments)},
                                                                        {query<IUnknown>(stored(function)),
                                                                         query<IUnknown>(stored(arguments))},
                                                                        {throughXml(function.get()), throughXml(arguments.get())},
                                                                        {throughJson(function.get()), throughJson(arguments.get())}};
        std::string expected;
        for (const auto& [functionCopy, argumentsCopy] : copies) {
            const auto copy = need<IRasterFunction>(functionCopy);
            BString description;
            copy->get_Description(&description);
            EXPECT_EQ(description, BString(L"Käse"));
            // The raster is added after copying, so storing covers the other arguments and each
            // copy is bound to the same pixels.
            need<IRasterFunctionArguments>(argumentsCopy)->PutValue(L"Raster"_bstr, input);
            ASSERT_EQ(copy->Bind(argumentsCopy.get()), S_OK) << String(ClassName(c.function)).ToUtf8();
            const std::string pixels = computed(copy.get());
            // Empty on the first pass alone; from then on the text of the originals is kept.
            if (expected.empty()) expected = pixels;
            EXPECT_EQ(pixels, expected) << String(ClassName(c.function)).ToUtf8();
        }
    }
}

TEST(ExtractBandFunction, TakesThePropertiesOfItsBandsAlong) {
    const auto input = makeDataset({.bands = 3});
    // Set on the third band, counted from 0. Taking bands 1 and 2 makes it the second band of the
    // output, so the property must be found under the new number 1.
    check(need<IRasterKeyProperties>(input)->SetBandProperty(L"WavelengthMin"_bstr, 2, Variant(700)));
    const auto function = bound(CLSID_ExtractBandFunction, {{L"Raster", Variant(input)}, {L"Bands", longs({1, 2})}});
    Variant value;
    EXPECT_EQ(need<IRasterKeyProperties>(function)->GetBandProperty(L"WavelengthMin"_bstr, 1, value.Out()), S_OK);
    EXPECT_EQ(value, Variant(700));
}

TEST(RasterFunctionArguments, TellWhatStandsForTheRaster) {
    const auto arguments = create<IRasterFunctionArguments>(CLSID_RasterFunctionArguments);
    const auto path = need<IPathFunctionArguments>(arguments);
    ComPtr<IUnknown> object;
    Variant text;
    // S_FALSE tells that nothing stands for the raster, which is no failure.
    EXPECT_EQ(need<IRasterNameArguments>(arguments)->get_RasterName(&object), S_FALSE);
    ASSERT_EQ(path->put_Path(Variant(L"/data/a.nc")), S_OK);
    // A path doesn't count as the name of a raster: it is returned by get_Path alone.
    EXPECT_EQ(need<IRasterNameArguments>(arguments)->get_RasterName(&object), S_FALSE);
    EXPECT_EQ(path->get_Path(text.Out()), S_OK);
    EXPECT_EQ(text, Variant(L"/data/a.nc"));
    const auto dataset = makeDataset();
    // A raster given by name takes the place of the path. From here on get_Path still succeeds but
    // returns an empty value.
    arguments->PutValue(L"Raster"_bstr, Variant(dataset));
    EXPECT_EQ(path->get_Path(text.Out()), S_OK);
    EXPECT_TRUE(text.IsEmpty());
    EXPECT_EQ(need<IRasterNameArguments>(arguments)->get_RasterName(&object), S_OK);
    EXPECT_TRUE(sameObject(object.get(), dataset.get()));
}

TEST(ConstantFunctionArguments, FollowTheRowsThroughATemplate) {
    // The numbers are kept as text, so the update must also turn them into numbers.
    const auto table = makeTable(memoryWorkspace().get(), L"constants", {{L"Values", norvFieldText}}, {{Variant(L"1.5")}, {Variant(L"3")}});
    const auto grid = makeDataset({.columns = 1, .rows = 1});
    const auto constants = [](const Variant& value) {
        const auto arguments = create<IRasterFunctionArguments>(CLSID_ConstantFunctionArguments);
        check(arguments->PutValue(L"Constant"_bstr, value));
        return arguments;
    };
    // The template has a variable in place of the constant, while the arguments hold the 7 of an
    // earlier state. Update brings in what the variable stands for in the given row.
    const auto templateArguments = constants(Variant(makeVariable(L"@Field.Values"))), arguments = constants(Variant(7));
    const auto controls = create<IPropertySet>(CLSID_PropertySet);
    const auto names = create<IStringArray>(CLSID_StringArray);
    names->Add(L"Constant"_bstr);
    // Names the arguments that Update may replace; the raster isn't among them.
    check(PutRFxArgParamsToUpdate(controls.get(), names.get()));
    ComPtr<IRow> row;
    // Rows are counted from 1, so this is the second one, with the text 3.
    check(table->GetRow(2, &row));
    EXPECT_LT(arguments->Update(row.get(), controls.get(), templateArguments.get()), 0);  // no grid: it could not be bound
    Variant value;
    arguments->GetValue(L"Constant"_bstr, value.Out());
    // The failed update must leave the old constant in place rather than a half-made change.
    EXPECT_EQ(value, Variant(7));
    check(arguments->PutValue(L"Raster"_bstr, Variant(grid)));
    EXPECT_EQ(arguments->Update(row.get(), controls.get(), templateArguments.get()), S_OK);
    EXPECT_EQ(computed(bound(CLSID_ConstantFunction, arguments.get()).get()), ". 3");
}

TEST(RasterFunctionArguments, TakeValuesFromTheFieldsOfARow) {
    const TemporaryFolder folder;
    // The file holds the values 0 and 1, so a stretch shows its output minimum and maximum
    // directly.
    makeFile(folder / "a.tif", {.columns = 2, .rows = 1, .type = rstPixelF32});
    const auto table = makeTable(memoryWorkspace().get(), L"items",
                                 {{L"Path", norvFieldText}, {L"Highest", norvFieldText}, {L"Lowest", norvFieldInteger}},
                                 {{Variant(String((folder / "a.tif").c_str())), Variant(L" 7.5 "), Variant(2)}});
    ComPtr<IRow> row;
    check(table->GetRow(1, &row));
    const auto variable = [](const wchar_t* name, const Variant& value = {}) {
        const auto newVariable = create<IRasterFunctionVariable>(CLSID_RasterFunctionVariable);
        newVariable->put_Name(BString(name));
        newVariable->put_Value(value);
        return newVariable;
    };
    // The names test how fields are found: upper and lower case may differ, and a name that is no
    // field can still have an alias that is one. A variable whose field doesn't exist keeps its
    // own value, here 1.
    const auto raster = variable(L"@field.path"), highest = variable(L"Highest"), other = variable(L"@Field.Other", Variant(1));
    ComPtr<IStringArray> aliases;
    // Marks the text of the field as the path of a dataset that has to be opened.
    raster->put_IsDataset(VARIANT_TRUE);
    highest->get_Aliases(&aliases);
    aliases->Add(L"@Field.Highest"_bstr);
    // The minimum is a variable whose value is another variable, and the inner one names the
    // field. Resolving has to go through both.
    const auto arguments = makeArguments({{L"Raster", Variant(raster)}, {L"OutputMaximum", Variant(highest)}, {L"Other", Variant(other)},
                                     {L"OutputMinimum", Variant(variable(L"Lowest", Variant(variable(L"@Field.Lowest"))))}});
    const auto values = create<IPropertySet>(CLSID_PropertySet);
    Variant value;
    // Fills the variables from the row and also notes in the property set what was found.
    ASSERT_EQ(arguments->Resolve(row.get(), values.get()), S_OK);
    // The pixels 0 and 1 become 2 and 7.5, the two limits from the row, the second read from a
    // text with spaces around it.
    EXPECT_EQ(computed(bound(CLSID_StretchFunction, arguments.get()).get()), ". 2 7.5");
    // The value is filed under the name that matched the field, here the alias, and as a number
    // rather than the text of the row.
    EXPECT_EQ(values->GetProperty(L"@Field.Highest"_bstr, value.Out()), S_OK);
    EXPECT_EQ(value, Variant(7.5));
    EXPECT_EQ(other->get_Value(value.Out()), S_OK);
    EXPECT_EQ(value, Variant(1));

    row->put_Value(0, Variant(L"/nowhere/b.tif"));
    // The lowest value changes along with the path, so the last check can tell a fresh result from
    // the first one.
    row->put_Value(2, Variant(3));
    EXPECT_LT(arguments->Resolve(row.get(), nullptr), 0);  // a raster that is not there
    raster->get_Value(value.Out());
    EXPECT_TRUE(value.IsEmpty());  // rather than that of the row before
    row->put_Value(0, Variant(String((folder / "a.tif").c_str())));
    // The same arguments are resolved again after the failure. They must therefore still hold
    // their variables and not the values once found, and the property set may be left out.
    EXPECT_EQ(arguments->Resolve(row.get(), nullptr), S_OK);
    EXPECT_EQ(computed(bound(CLSID_StretchFunction, arguments.get()).get()), ". 3 7.5");
}

}
