/*
 * Checks what a raster derives from the bands appended to it: its grid, pixel type, NoData values
 * and band names. Most tests start from an empty raster, append the bands of small generated
 * datasets and compare short texts for the grid or the pixels, where a dot stands for a NoData
 * pixel. They also check which values put by the caller outlast a later change of the bands, and
 * that grid and coordinate mapping follow when the bands are replaced. The helpers leave results
 * unchecked, so a failed call shows up as a difference in the compared text or numbers.
 */
#include <gmock/gmock.h>
#include "Modules/testing/testing.h"
#include "pixelops/noData.h"
#include "raster/raster.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

ComPtr<IRaster> newRaster() {
    ComPtr<IRaster> raster;
    HxCreateInstance(CLSID_Raster, raster);
    return raster;
}

// Hands over the band collection of the dataset as a whole, so one call can add several bands.
void append(const ComPtr<IRaster>& raster, const ComPtr<IRasterDataset>& dataset) {
    query<IRasterBandCollection>(raster)->AppendBands(query<IRasterBandCollection>(dataset).get());
}

std::string gridOf(const ComPtr<IRaster>& raster) {  // "columns rows: extent"
    const auto properties = query<IRasterProps>(raster);
    int32_t columns = 0, rows = 0;
    ComPtr<IEnvelope> extent;
    properties->get_Width(&columns);
    properties->get_Height(&rows);
    properties->get_Extent(&extent);
    return std::to_string(columns) + ' ' + std::to_string(rows) + ": " + extentText(extent.get());
}

std::vector<double> noDataOf(const ComPtr<IRaster>& raster) {
    Variant value, element;
    query<IRasterProps>(raster)->get_NoDataValue(value.Out());
    std::vector<double> values;
    // The upper bound stays -1 if the raster has no array of NoData values, so the loop is skipped
    // and the result is empty.
    int32_t last = -1;
    if (value.IsArray()) SafeArrayGetUBound(value.Array(), 1, &last);
    for (int32_t i = 0; i <= last; ++i) {
        GetSafeArrayElement(value, i, element);
        values.push_back(double(element));
    }
    return values;
}

Variant arrayOf(const std::vector<double>& numbers) {
    // The bound holds the count first and then the lower index, 0. An empty vector therefore gives
    // an array without elements, which is not the same as an empty Variant.
    const SAFEARRAYBOUND bound{uint32_t(numbers.size()), 0};
    Variant value;
    value.parray = SafeArrayCreate(VT_R8, 1, &bound);
    value.vt = VT_ARRAY | VT_R8;
    void* data = nullptr;
    SafeArrayAccessData(value.parray, &data);
    std::copy(numbers.begin(), numbers.end(), static_cast<double*>(data));
    return value;
}

}

TEST(BasicRasterDefaults, ChoosesCellsFromItsBands) {
    const auto fine = makeDataset({.columns = 10, .rows = 10, .cellSize = 10}),
               coarse = makeDataset({.columns = 3, .rows = 3, .cellSize = 30});
    // The datasets cover 0 to 100 and 0 to 90, so the extent is that of the larger one in each
    // case. The mean of 10 and 30 is 20, which gives 100 / 20 = 5 cells; a size of 30 would give
    // 3.33, which becomes 4 cells.
    const struct { norvCellsizeType type; const char* grid; } cases[] = {
        {norvCellsizeLargest, "4 4: 0 0 100 100"},  // 30 does not fit: cells of 25
        {norvCellsizeSmallest, "10 10: 0 0 100 100"},
        {norvCellsizeFirst, "10 10: 0 0 100 100"},
        {norvCellsizeMean, "5 5: 0 0 100 100"},
        {norvCellsizeLast, "4 4: 0 0 100 100"},
    };
    for (const auto& c : cases) {
        const auto raster = newRaster();
        query<IRasterPrivate>(raster)->put_CellsizeType(c.type);
        append(raster, fine);
        append(raster, coarse);
        EXPECT_EQ(gridOf(raster), c.grid) << c.type;
    }
}

TEST(BasicRasterDefaults, KeepsWhatTheCallerPut) {
    const auto raster = newRaster();
    const auto properties = query<IRasterProps>(raster);
    append(raster, makeDataset({.columns = 4, .rows = 4}));
    properties->put_Extent(makeEnvelope(1, 1, 3, 3).get());
    properties->put_Width(2);
    properties->put_Height(2);
    // Extent, width and height were all put by the caller, so the larger dataset must not change
    // them. It shows only after ResetToDefault.
    append(raster, makeDataset({.columns = 9, .rows = 9}));
    EXPECT_EQ(gridOf(raster), "2 2: 1 1 3 3");
    query<IRasterDefaultProps>(raster)->ResetToDefault();
    EXPECT_EQ(gridOf(raster), "9 9: 0 0 9 9");
}

TEST(BasicRasterDefaults, FollowsNewBands) {
    const auto raster = newRaster();
    const auto bands = query<IRasterBandCollection>(raster);
    append(raster, makeDataset({.columns = 4, .rows = 4}));
    int32_t column = 0, row = 0;
    // Mapping a point before the bands are replaced makes the raster use its first grid, so a
    // mapping kept from then would show below.
    query<IRaster2>(raster)->MapToPixel(3.5, 0.5, &column, &row);
    EXPECT_EQ(column, 3);

    bands->Clear();
    append(raster, makeDataset({.columns = 2, .rows = 2, .left = 100, .cellSize = 5}));
    EXPECT_EQ(gridOf(raster), "2 2: 100 0 110 10");
    // With the left edge at 100 and cells of 5, x = 106 lies 1.2 cells in, which is column 1. The
    // old grid would give another column.
    query<IRaster2>(raster)->MapToPixel(106, 4, &column, &row);
    EXPECT_EQ(column, 1);
    EXPECT_EQ(pixels(raster.get()), "0 1 / 10 11");

    // The one band has index 0, so index 1 removes nothing and gives S_FALSE.
    EXPECT_EQ(bands->Remove(1), S_FALSE);
    bands->Remove(-1);
    ComPtr<IEnvelope> extent;
    EXPECT_EQ(query<IRasterProps>(raster)->get_Extent(&extent), E_UNEXPECTED);
}

TEST(BasicRasterDefaults, WidensPixelTypeAndNoData) {
    const auto raster = newRaster();
    append(raster, makeDataset({.type = rstPixelU8, .noData = 7}));
    append(raster, makeDataset({.type = rstPixelS16, .noData = -1}));
    rstPixelType type = rstPixelUnknown;
    query<IRasterProps>(raster)->get_PixelType(&type);
    // U8 cannot hold -1, while S16 holds that and all values of U8. Each band still keeps its own
    // NoData value, in the order of the bands.
    EXPECT_EQ(type, rstPixelS16);
    EXPECT_THAT(noDataOf(raster), testing::ElementsAre(7, -1));
}

TEST(BasicRasterDefaults, TakesNoDataForEachBand) {
    const auto raster = makeRaster({.columns = 3, .rows = 1, .bands = 3, .value = [](int32_t column, int32_t, int32_t) { return column; }});
    const auto properties = query<IRasterProps>(raster);
    ASSERT_EQ(properties->put_NoDataValue(arrayOf({0, 1})), S_OK);
    // Two numbers for three bands: the last one is repeated. Every band holds 0 1 2, so the first
    // loses its 0 and the other two lose their 1.
    EXPECT_THAT(noDataOf(raster), testing::ElementsAre(0, 1, 1));
    EXPECT_EQ(pixels(raster.get()), ". 1 2 | 0 . 2 | 0 . 2");
    EXPECT_EQ(properties->put_NoDataValue(arrayOf({})), E_INVALIDARG);

    // If the NoData value of a raster is removed, its bands stay without one, whatever bands are added.
    properties->put_NoDataValue(Variant(2.0));
    properties->put_NoDataValue(Variant());
    EXPECT_THAT(noDataOf(raster), testing::IsEmpty());
    // The added band brings its own NoData value and keeps it, so only its 1 is masked.
    append(raster, makeDataset({.columns = 3, .rows = 1, .noData = 1}));
    EXPECT_EQ(pixels(raster.get()), "0 1 2 | 0 1 2 | 0 1 2 | 0 . 2");
}

TEST(BasicRasterDefaults, FindsBandsByName) {
    const auto bands = query<IRasterBandCollection>(makeRaster({.bands = 2}));
    int32_t index = 9;
    EXPECT_EQ(bands->get_BandIndex(L"Band_2"_bstr, &index), S_OK);
    EXPECT_EQ(index, 1);
    // Names are compared with regard to case. A name that is not found also sets the index to -1
    // instead of leaving the earlier 1.
    EXPECT_EQ(bands->get_BandIndex(L"band_2"_bstr, &index), E_FAIL);
    EXPECT_EQ(index, -1);
}

}
