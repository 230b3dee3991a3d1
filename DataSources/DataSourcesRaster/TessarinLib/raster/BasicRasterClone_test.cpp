/*
 * Rasters are cloned, split into single bands or given new bands, and then judged by the pixels
 * that they deliver. Pixels are compared as text, with slashes between rows, bars between bands
 * and a dot for NoData. The generated values are 100 * band + 10 * row + column, so each number
 * tells where it came from. A small filter reveals for which raster it was last prepared.
 */
#include <gmock/gmock.h>
#include "Modules/testing/testing.h"
#include "raster/raster.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

// Writes the width that it was prepared for to the first pixel.
class SizedFilter : public ComObject<SizedFilter, IPixelFilter, IPixelFilterPreparation, IClone> {
public:
    HRESULT GetSize(int32_t* columns, int32_t* rows) override { *columns = *rows = 1; return S_OK; }
    HRESULT GetCenterPosition(int32_t* column, int32_t* row) override { *column = *row = 0; return S_OK; }
    // The value is cast to a byte, which suffices for the widths of 4 and 2 used here.
    HRESULT Filter(IPixelBlock* block) override { planeOf(block, 0).as<uint8_t>()[0] = uint8_t(columns); return S_OK; }
    HRESULT Prepare(int32_t width, int32_t, IEnvelope*) override { columns = width; return S_OK; }
    HRESULT PrepareBlock(IPnt*, int32_t, int32_t) override { return S_OK; }
    // The copy starts with a width of 0 instead of taking over the current one, so a clone can
    // only show a width from its own preparation.
    HRESULT Clone(IClone** copy) override { return ComPtr<IClone>(makeObject<SizedFilter>()).copyTo(copy); }
    HRESULT Assign(IClone*) override { return E_NOTIMPL; }
    HRESULT IsEqual(IClone*, VARIANT_BOOL*) override { return E_NOTIMPL; }
    HRESULT IsIdentical(IClone*, VARIANT_BOOL*) override { return E_NOTIMPL; }
    int32_t columns = 0;
};

ComPtr<IRaster> cloneOf(const ComPtr<IRaster>& raster) {
    ComPtr<IClone> copy;
    query<IClone>(raster)->Clone(&copy);
    return query<IRaster>(copy);
}

}

TEST(BasicRasterClone, ShowsTheSamePixels) {
    const auto raster = makeRaster({.columns = 6, .rows = 4, .bands = 2});
    const auto properties = query<IRasterProps>(raster);
    // In a raster of 6 by 4, this covers columns 2 to 4 and, since y points up, rows 1 and 2 from
    // the top. A size of 3 by 2 keeps one pixel per unit.
    properties->put_Extent(makeEnvelope(2, 1, 5, 3).get());
    properties->put_Width(3);
    properties->put_Height(2);
    properties->put_PixelType(rstPixelF32);
    properties->put_NoDataValue(Variant(13.0));
    const auto clone = cloneOf(raster);
    // The dot stands for 13, the NoData value. In the second band 113 stays, being a different
    // value.
    EXPECT_EQ(pixels(clone.get()), "12 . 14 / 22 23 24 | 112 113 114 / 122 123 124");
    rstPixelType type = rstPixelUnknown;
    query<IRasterProps>(clone)->get_PixelType(&type);
    EXPECT_EQ(type, rstPixelF32);

    ComPtr<IEnvelope> original, cloned;  // one analysis extent for both
    query<IRasterAnalysisProps>(raster)->get_AnalysisExtent(&original);
    query<IRasterAnalysisProps>(clone)->get_AnalysisExtent(&cloned);
    EXPECT_EQ(original.get(), cloned.get());

    VARIANT_BOOL equal = VARIANT_TRUE;
    EXPECT_EQ(query<IClone>(raster)->IsEqual(query<IClone>(clone).get(), &equal), S_FALSE);
    EXPECT_EQ(query<IClone>(raster)->IsEqual(query<IClone>(raster).get(), &equal), S_OK);
}

TEST(BasicRasterClone, PreparesItsFilterForItself) {
    const auto raster = makeRaster({.columns = 4, .rows = 1});
    query<IPixelOperation>(raster)->putref_PixelFilter(makeObject<SizedFilter>().get());
    const auto clone = cloneOf(raster);
    // This read prepares the filter for a width of 4 before the clone uses its own.
    EXPECT_EQ(pixels(raster.get()), "4 1 2 3");
    query<IRasterProps>(clone)->put_Extent(makeEnvelope(0, 0, 2, 1).get());
    query<IRasterProps>(clone)->put_Width(2);
    EXPECT_EQ(pixels(clone.get()), "2 1");
    // A filter shared by both might still hold the clone's width of 2.
    EXPECT_EQ(pixels(raster.get()), "4 1 2 3");
}

TEST(BasicRasterClone, GivesRastersOfSingleBands) {
    const auto raster = makeRaster({.columns = 4, .rows = 2, .bands = 3});
    query<IRasterProps>(raster)->put_Extent(makeEnvelope(1, 0, 3, 2).get());
    query<IRasterProps>(raster)->put_Width(2);
    ComPtr<IRaster> second;
    ASSERT_EQ(query<IRasterImpl>(raster)->GetRaster(1, &second), S_OK);
    // The raster of band 1 keeps the extent of the whole: columns 1 and 2 of both rows, each with
    // 100 added.
    EXPECT_EQ(pixels(second.get()), "101 102 / 111 112");
    // Bands are counted from 0, so 2 is the last one.
    EXPECT_EQ(query<IRasterImpl>(raster)->GetRaster(3, &second), E_INVALIDARG);
}

TEST(BasicRasterClone, KeepsNothingOfReplacedBands) {
    const auto dataset = makeDataset({.columns = 2, .rows = 1});
    const auto raster = makeRaster();
    const auto view = query<IRaster2>(raster);
    Variant value;
    // Reading a pixel first gives the raster something of the old bands that it could wrongly
    // keep.
    ASSERT_EQ(view->GetPixelValue(0, 1, 0, value.Out()), S_OK);
    ASSERT_EQ(view->putref_AttributeTable(makeTable(memoryWorkspace().get(), L"classes", {{L"Value", norvFieldInteger}}).get()), S_OK);
    query<IRasterBandCollection>(raster)->Clear();
    // Without bands the answer is an error and not the value read before.
    EXPECT_EQ(view->GetPixelValue(0, 1, 0, value.Out()), E_PENDING);
    query<IRasterBandCollection>(raster)->AppendBands(query<IRasterBandCollection>(dataset).get());
    ComPtr<ITable> table;
    view->get_AttributeTable(&table);
    // The table had been set explicitly, and Clear must forget that too; the new band has none to
    // offer.
    EXPECT_FALSE(table);
    EXPECT_EQ(pixels(raster.get()), "0 1");
}

}
