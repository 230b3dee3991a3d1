/*
 * Checks rasters put together from bands: reading, NoData, transforms, reprojection, slices, type
 * conversion and writing. The tests build small datasets or blocks, set properties through the
 * raster's interfaces and compare the resulting pixels as text. In that text a bar separates
 * bands, a slash separates rows, and a dot is a cell without a value. Unless a test passes its own
 * values, a cell holds 100 * band + 10 * row + column, so a wrong result shows which cell was read
 * instead. Local subclasses replace the source of the pixels or make inherited methods callable.
 */
#include <gmock/gmock.h>
#include "Modules/testing/testing.h"
#include "raster/raster.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

// The bands may belong to different datasets, and their order here is the band order of the
// raster.
ComPtr<IRaster> rasterOver(const std::vector<ComPtr<IRasterBand>>& bands) {
    ComPtr<IRaster> raster;
    HxCreateInstance(CLSID_Raster, raster);
    for (const auto& band : bands) query<IRasterBandCollection>(raster)->AppendBand(band.get());
    return raster;
}

}

TEST(BasicRaster, ReadsBandsOfSeveralDatasets) {
    // The second dataset needs a signed type because its values, -column - row, go below zero.
    const auto a = makeDataset({.columns = 3, .rows = 2, .bands = 2}),
               b = makeDataset({.columns = 3, .rows = 2, .type = rstPixelS16, .value = [](int32_t column, int32_t row, int32_t) {
                                    return -column - row;
                                }});
    // The bands of a are deliberately separated by one of b, so reading must restore the order
    // after grouping bands by dataset.
    const auto raster = rasterOver({bandOf(a.get(), 0), bandOf(b.get(), 0), bandOf(a.get(), 1)});
    EXPECT_EQ(pixels(raster.get()), "0 1 2 / 10 11 12 | 0 -1 -2 / -1 -2 -3 | 100 101 102 / 110 111 112");

    ComPtr<IRasterDataset> common;
    EXPECT_EQ(query<IRaster2>(raster)->get_RasterDataset(&common), S_OK);
    // The call succeeds but gives null, since no single dataset holds all three bands.
    EXPECT_FALSE(common);

    // What is set on the raster is passed to every dataset, also after the first read.
    const auto properties = query<IRasterProps>(raster);
    // Covers columns 1 and 2 of the lower row: a gives 11 and 12, b gives -1 - 1 = -2 and -2 - 1 =
    // -3.
    properties->put_Extent(makeEnvelope(1, 0, 3, 1).get());
    properties->put_Width(2);
    properties->put_Height(1);
    EXPECT_EQ(pixels(raster.get()), "11 12 | -2 -3 | 111 112");
    ASSERT_EQ(properties->put_NoDataValue(Variant(-3.0)), S_OK);
    // Only b holds -3, so one cell of its band becomes empty and the bands of a stay as they were.
    EXPECT_EQ(pixels(raster.get()), "11 12 | -2 . | 111 112");
}

TEST(BasicRaster, PlacesSeveralDatasetsByTheTransformThatIsPut) {
    const RasterSpec spec{.columns = 3, .rows = 1};
    const auto a = makeDataset(spec), b = makeDataset(spec);
    const auto raster = rasterOver({bandOf(a.get(), 0), bandOf(b.get(), 0)});
    ASSERT_EQ(pixels(raster.get()), "0 1 2 | 0 1 2");
    ComPtr<IPolynomialXform> shift;
    HxCreateInstance(CLSID_PolynomialXform, shift);
    // Stretches 3 columns over 30 map units, so one cell is 10 units wide and column 1 starts at x
    // = 1010.
    shift->DefineFromEnvelopes(makeEnvelope(0, 0, 3, 1).get(), makeEnvelope(1000, 2000, 1030, 2010).get());
    ASSERT_EQ(query<IRaster2>(raster)->put_GeodataXform(shift.get()), S_OK);
    ASSERT_EQ(query<IRasterProps>(raster)->put_Extent(makeEnvelope(1010, 2000, 1040, 2010).get()), S_OK);
    // The extent from 1010 to 1040 covers columns 1 and 2 and one cell past the right edge, which
    // stays empty in both datasets.
    EXPECT_EQ(pixels(raster.get()), "1 2 . | 1 2 .");
    ASSERT_EQ(query<IRasterPrivate>(raster)->RemoveGeodataXform(), S_OK);
    // Without the transform the raster shows its original window again, although an extent was put
    // in the meantime.
    EXPECT_EQ(pixels(raster.get()), "0 1 2 | 0 1 2");
}

TEST(BasicRaster, LeavesBandsEmptyThatItsReferenceCannotShow) {
    const RasterSpec here{.columns = 4, .rows = 4, .left = 10, .bottom = 50, .wkid = 4326, .value = [](int32_t, int32_t, int32_t) {
                              return 5;
                          }};
    // The first dataset is centred on 12 E, 52 N. This one is centred on 168 W, 52 S, the exact
    // opposite point of the globe.
    RasterSpec antipode = here;
    antipode.left = -170;
    antipode.bottom = -54;
    const auto a = makeDataset(here), b = makeDataset(antipode);
    const auto raster = rasterOver({bandOf(a.get(), 0), bandOf(b.get(), 0)});
    const auto properties = query<IRasterProps>(raster);
    ComPtr<ISpatialReferenceFactory2> factory;
    ComPtr<ISpatialReference> globe;
    HxCreateInstance(CLSID_SpatialReferenceEnvironment, factory);
    // An orthographic projection shows only the half of the globe around its centre, so the second
    // dataset has no position in it.
    factory->CreateFromText(L"+proj=ortho +lat_0=52 +lon_0=12 +datum=WGS84"_bstr, &globe);
    ASSERT_EQ(properties->put_SpatialReference(globe.get()), S_OK);
    ASSERT_EQ(properties->put_Extent(makeEnvelope(-1000, -1000, 1000, 1000, globe.get()).get()), S_OK);
    properties->put_Width(2);
    properties->put_Height(1);
    // A band that cannot be projected must not make the whole read fail: it is left empty while
    // the other one is filled.
    EXPECT_EQ(pixels(raster.get()), "5 5 | . .");
}

TEST(BasicRaster, ReadsPastItsEdges) {
    const auto raster = makeRaster({.columns = 2, .rows = 2, .noData = 77});
    // Filled with 5 beforehand, so a cell that the read forgets would show up as a valid 5.
    const auto block = makeBlock(1, 4, 4, rstPixelU8, std::vector<double>(16, 5));
    // Starting at -1, -1 puts raster cell 0, 0 at block cell 1, 1, with a ring of outside cells
    // around the 2 by 2 raster.
    ASSERT_EQ(raster->Read(makePnt(-1, -1).get(), block.get()), S_OK);
    EXPECT_EQ(pixelsOfBlock(block.get()), ". . . . / . 0 1 . / . 10 11 . / . . . .");
    // Outside cells are not only masked: their value is also set to the NoData value.
    EXPECT_EQ(planeOf(block.get(), 0).as<uint8_t>()[0], 77);

    const auto twoPlanes = makeBlock(2, 1, 1, rstPixelU8, {5, 6});
    EXPECT_EQ(raster->Read(makePnt(0, 0).get(), twoPlanes.get()), E_INVALIDARG);
    // A block with more planes than the raster has bands is refused before anything is written to
    // it.
    EXPECT_EQ(pixelsOfBlock(twoPlanes.get()), "5 | 6");
}

TEST(BasicRaster, GathersPackedPixelsFromSlices) {
    // Hands out a fixed list of rasters one after another; get_Count gives their number without
    // moving the position.
    class Slices : public ComObject<Slices, IEnumRaster, IRasterList> {
    public:
        explicit Slices(std::vector<ComPtr<IRaster>> rasters) : rasters(std::move(rasters)) {}
        // At the end the caller's pointer is left untouched, and S_FALSE is the only sign that
        // nothing was returned.
        HRESULT Next(IRaster** raster) override { return next < rasters.size() ? rasters[next++].copyTo(raster) : S_FALSE; }
        HRESULT Reset() override { next = 0; return S_OK; }
        HRESULT get_Rasters(IArray**) override { return E_NOTIMPL; }
        HRESULT putref_Raster(IMultidimensionalRaster*) override { return E_NOTIMPL; }
        HRESULT get_Count(int32_t* count) override { *count = int32_t(rasters.size()); return S_OK; }
    private:
        std::vector<ComPtr<IRaster>> rasters;
        size_t next = 0;
    };
    // Overrides get_Rasters, so the pixels come from four slices and not from the band that is
    // appended below. Each call builds a new enumerator, which starts at the first slice.
    class SlicedRaster : public ComObject<SlicedRaster, BasicRaster> {
    public:
        HRESULT GetClassID(GUID*) override { return E_NOTIMPL; }
        HRESULT get_Rasters(IEnumRaster** result) override {
            std::vector<ComPtr<IRaster>> rasters;
            for (const auto& values : {std::vector<double>{10, 11}, {20, NAN}, {30, 31}, {40, 41}})
                rasters.push_back(makeRaster({.columns = 2, .rows = 1, .type = rstPixelU16, .values = values}));
            return ComPtr<IEnumRaster>(makeObject<Slices>(rasters)).copyTo(result);
        }
    };
    const auto raster = makeObject<SlicedRaster>();
    raster->AppendBand(bandOf(makeDataset({.columns = 2, .rows = 1, .type = rstPixelU16}).get(), 0).get());

    // One row more than is checked: the fourth slice does not fit into three values and must not be written anywhere.
    const auto block = makeBlock(1, 2, 1, rstPixelType(0x305));
    ASSERT_EQ(raster->Read(makePnt(0, 0).get(), block.get()), S_OK);
    const PixelPlane plane = planeOf(block.get(), 0);
    // The values of one pixel lie together: 10, 20, 30 from the first column of three slices, then
    // 11, 0, 31 from the second. The NAN of the second slice becomes 0.
    EXPECT_THAT(std::vector<uint16_t>(plane.as<uint16_t>(), plane.as<uint16_t>() + 6), testing::ElementsAre(10, 20, 30, 11, 0, 31));
    // One missing value among three does not make the whole pixel invalid.
    EXPECT_TRUE(plane.isValid(0) && plane.isValid(1));
}

TEST(BasicRaster, CopiesPlanesOfAnotherType) {
    // The using declaration lets the test call CopyPixelBlock directly.
    class Copier : public ComObject<Copier, BasicRaster> {
    public:
        HRESULT GetClassID(GUID*) override { return E_NOTIMPL; }
        using BasicRaster::CopyPixelBlock;
    };
    const auto raster = makeObject<Copier>();
    const auto from = makeBlock(1, 3, 1, rstPixelF32, {1.2, NAN, 300}), bytes = makeBlock(2, 3, 1, rstPixelU8, {1, 2, 3, 4, 5, 6});
    EXPECT_EQ(raster->CopyPixelBlock(from.get(), 0, bytes.get(), 1), S_OK);
    // Plane 0 of the target is untouched. In plane 1, 1.2 becomes 1, NAN becomes an invalid cell,
    // and 300 is limited to 255, the largest byte.
    EXPECT_EQ(pixelsOfBlock(bytes.get()), "1 2 3 | 1 . 255");
    // Source and target must have the same size: 3 columns do not go into 2.
    EXPECT_EQ(raster->CopyPixelBlock(from.get(), 0, makeBlock(1, 2, 1, rstPixelF32).get(), 0), E_INVALIDARG);
}

TEST(BasicRaster, ReachesPixelsWithoutABlockRoad) {
    // Makes the external read and write callable, to test them apart from the usual Read.
    class Outsider : public ComObject<Outsider, BasicRaster> {
    public:
        HRESULT GetClassID(GUID*) override { return E_NOTIMPL; }
        using BasicRaster::ReadExternal;
        using BasicRaster::WriteExternal;
    };
    const auto dataset = makeDataset({.columns = 4, .rows = 1, .bands = 2});
    const auto raster = makeObject<Outsider>();
    raster->AppendBands(query<IRasterBandCollection>(dataset).get());
    raster->put_Width(2);
    const auto block = makeBlock(2, 2, 1, rstPixelU8);
    for (const auto& [left, expected] : {std::pair{1, "1 2 | 101 102"}, {2, "2 3 | 102 103"}}) {  // follows the raster's window
        raster->put_Extent(makeEnvelope(left, 0, left + 2, 1).get());
        ASSERT_EQ(raster->ReadExternal(makePnt(0, 0).get(), block.get()), S_OK);
        EXPECT_EQ(pixelsOfBlock(block.get()), expected);
    }
    // The last extent starts at x = 2, so raster column 1 is dataset column 3, and 7 and 8 land in
    // the last cell of each band.
    ASSERT_EQ(raster->WriteExternal(makePnt(1, 0).get(), makeBlock(2, 1, 1, rstPixelU8, {7, 8}).get()), S_OK);
    EXPECT_EQ(pixels(dataset.get()), "0 1 2 7 | 100 101 102 8");
}

}
