// Reads and writes blocks for rasters whose dataset does neither: plane by plane, through the raw pixels of each band.
#include <cmath>
#include "Modules/raster/BlockSampler.h"
#include "Modules/raster/Raster.h"
#include "pixelops/pixelops.h"

inline namespace tessarin {

namespace {

// Each band may have its own size, extent and pixel type, so both directions first locate the
// raster's grid in the band's pixels. Reading resamples from there, while writing demands that the
// cells coincide.
class ExternalRaster final : public Raster {
public:
    HRESULT GetClassID(GUID* clsid) override { return answer(CLSID_GeneralRaster, clsid); }
    using Raster::Read;
    // the raster that calls this filters the result itself
    HRESULT Read(IPnt* topLeft, IPixelBlock* block) override { return ReadBasic(topLeft, block); }
    HRESULT Write(IPnt* topLeft, IPixelBlock* block) override;

protected:
    HRESULT ReadBasic(IPnt* topLeft, IPixelBlock* block) override;

private:
    struct BandGrid {  // this raster's grid in native pixels of a band
        ComPtr<IRawPixels> pixels;
        int32_t columns = 0, rows = 0;
        rstPixelType type = rstPixelUnknown;
        double left = 0, top = 0, cellWidth = 1, cellHeight = 1;
    };
    HRESULT locateBand(IRasterBand* band, BandGrid& grid);
};

const RegisterClass<ExternalRaster> registration{CLSID_GeneralRaster, L"GeneralRaster"};

// Expresses the raster's corner and cell size in the band's native pixels. For a band with 100
// columns from x = 0 to 1000, a native pixel is 10 wide; a raster with 20 columns from 200 to 600
// then gets left = 20 and cellWidth = 400 / 20 / 10 = 2.
HRESULT ExternalRaster::locateBand(IRasterBand* band, BandGrid& grid) {
    const auto props = query<IRasterProps>(band);
    const auto geoDataset = query<IGeoDataset2>(band);
    grid.pixels = query<IRawPixels>(band);
    if (!props || !geoDataset || !grid.pixels) return E_NOINTERFACE;
    // Extent and size have to be set before any block is read or written; the sizes are also
    // divisors below.
    if (!extent || width < 1 || height < 1) return E_PENDING;
    ComPtr<IEnvelope> box;
    WKSEnvelope bandBox, rasterBox;
    RETURN_IF_FAILED(geoDataset->get_NativeExtent(&box));
    RETURN_IF_FAILED(props->get_Width(&grid.columns));
    RETURN_IF_FAILED(props->get_Height(&grid.rows));
    RETURN_IF_FAILED(props->get_PixelType(&grid.type));
    if (!box || grid.columns < 1 || grid.rows < 1) return E_PENDING;
    box->QueryWKSEnvelope(&bandBox);
    extent->QueryWKSEnvelope(&rasterBox);
    const double nativeWidth = (bandBox.xmax - bandBox.xmin) / grid.columns, nativeHeight = (bandBox.ymax - bandBox.ymin) / grid.rows;
    grid.left = (rasterBox.xmin - bandBox.xmin) / nativeWidth;
    // Measured downwards from the upper edge, because rows count from the top while y grows
    // upwards.
    grid.top = (bandBox.ymax - rasterBox.ymax) / nativeHeight;
    grid.cellWidth = (rasterBox.xmax - rasterBox.xmin) / width / nativeWidth;
    grid.cellHeight = (rasterBox.ymax - rasterBox.ymin) / height / nativeHeight;
    return S_OK;
}

HRESULT ExternalRaster::ReadBasic(IPnt* topLeft, IPixelBlock* block) {
    if (!topLeft || !block) return E_INVALIDARG;
    double x = 0, y = 0;
    topLeft->QueryCoords(&x, &y);
    for (int32_t i = 0; i < bands.Count(); ++i) {
        // The block needs a plane for each band of the raster, in the same order.
        const PixelPlane target = planeOf(block, i);
        BandGrid grid;
        if (!target) return E_INVALIDARG;
        RETURN_IF_FAILED(locateBand(bands[i].get(), grid));
        // Only level 0 is offered, so even a strongly reduced block is computed from
        // full-resolution pixels. The reading function refers to the local grid, which lives until
        // sampleBlock has returned.
        const NativePixels source{grid.columns, grid.rows, grid.type, [](int32_t) { return 0; },
                                  [&](int32_t column, int32_t row, int32_t, IPixelBlock* window) {
                                      ComPtr<IPnt> corner;
                                      RETURN_IF_FAILED(HxCreateInstance(CLSID_Pnt, corner));
                                      corner->PutCoords(column, row);
                                      return grid.pixels->Read(corner.get(), window);
                                  }};
        // These initial values treat a band as continuous and without colours unless it says
        // otherwise. Thematic values and colour indices are codes, for which an average would be
        // meaningless.
        rstRepresentationType representation = rstRepresentationContinuous;
        VARIANT_BOOL hasColors = VARIANT_FALSE;
        bands[i]->get_RepresentationType(&representation);
        bands[i]->HasColormap(&hasColors);
        const rstResamplingTypes method = methodFor(resampleMethod, representation == rstRepresentationThematic || hasColors);
        // Sampled into a block with a single plane, since the next band may need other positions
        // and another method.
        ComPtr<IPixelBlock> plane;
        RETURN_IF_FAILED(makeBlock(1, target.width, target.height, pixelTypeOf(target), plane));
        // The block's corner is given in pixels of this raster. With left = 20 and cellWidth = 2,
        // x = 5 becomes native column 30.
        const auto positions = PositionGrid::Affine(target.width, target.height, grid.left + x * grid.cellWidth,
                                                    grid.top + y * grid.cellHeight, grid.cellWidth, grid.cellHeight);
        RETURN_IF_FAILED(sampleBlock(source, positions, grid.cellWidth, grid.cellHeight, {&method, 1}, plane.get()));
        RETURN_IF_FAILED(CopyPixelBlock(plane.get(), 0, block, i));
    }
    // Applied once to the whole block, after the planes of all bands have been copied into it.
    const VARIANT& value = GetNoData();
    return value.vt == VT_EMPTY ? S_OK : Mask(value, query<IPixelBlock3>(block).get());
}

HRESULT ExternalRaster::Write(IPnt* topLeft, IPixelBlock* block) {
    if (!topLeft || !block) return E_INVALIDARG;
    double x = 0, y = 0;
    topLeft->QueryCoords(&x, &y);
    // The tolerance is in native pixels. Multiplying by the width below compares the whole raster,
    // not one cell: with 1000 columns, a cellWidth of 1.0001 adds up to 1000.1 and is refused.
    const auto isNear = [](double a, double b) { return std::fabs(a - b) <= 0.05; };
    std::vector<BandGrid> grids(static_cast<size_t>(bands.Count()));
    // All bands are checked before the first one is written, so a grid that doesn't fit leaves
    // every band untouched.
    for (size_t i = 0; i < grids.size(); ++i) {
        RETURN_IF_FAILED(locateBand(bands[int32_t(i)].get(), grids[i]));
        const BandGrid& grid = grids[i];
        if (!isNear(grid.cellWidth * width, width) || !isNear(grid.cellHeight * height, height) || !isNear(grid.left, std::round(grid.left))
            || !isNear(grid.top, std::round(grid.top)))
            return E_INVALIDARG;
    }
    for (size_t i = 0; i < grids.size(); ++i) {
        const PixelPlane source = planeOf(block, int32_t(i));
        ComPtr<IPixelBlock> plane;
        ComPtr<IPnt> corner;
        if (!source) return E_INVALIDARG;
        RETURN_IF_FAILED(makeBlock(1, source.width, source.height, pixelTypeOf(source), plane));
        RETURN_IF_FAILED(CopyPixelBlock(block, int32_t(i), plane.get(), 0));
        RETURN_IF_FAILED(HxCreateInstance(CLSID_Pnt, corner));
        // Both parts are made whole separately. An x of 6.97 becomes 7 and a left of 19.98 becomes
        // 20, so the plane is written at native column 27. An x of 6.5 is rounded down to 6.
        corner->PutCoords(std::floor(x + 0.05) + std::round(grids[i].left), std::floor(y + 0.05) + std::round(grids[i].top));
        RETURN_IF_FAILED(grids[i].pixels->Write(corner.get(), plane.get()));
    }
    return S_OK;
}

}

}
