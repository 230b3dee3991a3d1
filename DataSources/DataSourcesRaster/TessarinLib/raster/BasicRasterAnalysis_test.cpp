/*
 * Checks the analysis grid and the correction that makes cells square. The grid is reached through
 * its public interface, while the correction is called directly on a subclass that exposes it
 * along with the fields it rewrites. Steps within a test build on the state that earlier ones
 * leave behind.
 */
#include <gmock/gmock.h>
#include "Modules/testing/testing.h"
#include "raster/raster.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

class OpenRaster : public ComObject<OpenRaster, BasicRaster> {
public:
    explicit OpenRaster(const RasterSpec& spec) { AppendBands(query<IRasterBandCollection>(makeDataset(spec)).get()); }
    HRESULT GetClassID(GUID*) override { return E_NOTIMPL; }
    using BasicRaster::AdjustExtent;
    using BasicRaster::extent;
    using BasicRaster::height;
    using BasicRaster::width;
};

}

TEST(BasicRasterAnalysis, SnapsToWholeCells) {
    const auto raster = makeRaster({.columns = 20, .rows = 20, .cellSize = 3});
    const auto analysis = query<IRasterAnalysisProps>(raster);
    double cell = 0;
    ComPtr<IEnvelope> extent, again;
    analysis->get_PixelWidth(&cell);
    EXPECT_EQ(cell, 3);  // that of the bands, unless one is set

    EXPECT_EQ(analysis->put_PixelWidth(0), E_INVALIDARG);
    // No extent is stored yet, so there is nothing to snap: the size is kept and S_FALSE reported.
    EXPECT_EQ(analysis->put_PixelWidth(1), S_FALSE);
    analysis->put_PixelHeight(1);
    ASSERT_EQ(analysis->putref_AnalysisExtent(makeEnvelope(0, 0, 10.5, 10.5).get()), S_OK);
    analysis->get_AnalysisExtent(&extent);
    // 10.5 + 0.9999 is cut to 11 cells both ways. The left and upper edges stay, so the bottom
    // moves to 10.5 - 11 = -0.5.
    EXPECT_EQ(extentText(extent.get()), "0 -0.5 11 10.5");
    analysis->putref_AnalysisExtent(makeEnvelope(0, 0, 10, 10).get());
    analysis->get_AnalysisExtent(&extent);
    EXPECT_EQ(extentText(extent.get()), "0 0 10 10");
    analysis->get_AnalysisExtent(&again);
    EXPECT_EQ(extent.get(), again.get());
}

TEST(BasicRasterAnalysis, MakesCellsSquare) {
    const auto raster = makeObject<OpenRaster>(RasterSpec{.columns = 10, .rows = 10});
    // In the first case the cell sides differ by about 5e-7 of their length, below the limit of
    // 1e-6, so nothing changes. That also leaves the 10 by 10 cells from which the second case
    // starts.
    const struct { double top; int32_t rows; const char* extent; } cases[] = {{10.000005, 10, "0 0 10 10.000005"}, {20, 20, "0 0 10 20"}};
    for (const auto& c : cases) {
        raster->put_Extent(makeEnvelope(0, 0, 10, c.top).get());
        raster->AdjustExtent();
        EXPECT_EQ(raster->width, 10);
        EXPECT_EQ(raster->height, c.rows);
        EXPECT_EQ(extentText(raster->extent.get()), c.extent);
    }
}

TEST(BasicRasterAnalysis, ReportsMissingCells) {
    ComPtr<IRaster> raster;
    HxCreateInstance(CLSID_Raster, raster);
    ComPtr<IPnt> size;
    EXPECT_EQ(query<IRasterProps>(raster)->MeanCellSize(&size), RASTER_E_CELLSIZE);
    EXPECT_EQ(query<IRasterPrivate>(makeRaster())->AdjustCellsize(&size), S_FALSE);  // no sensor model
}

}
