#include "Modules/radar/CalibratedRasterDataset.h"
#include <algorithm>
#include <mutex>
#include "Modules/raster/BlockSampler.h"
#include "Modules/raster/Raster.h"
#include "pixelops/MaskBits.h"
#include "pixelops/pixelops.h"
#include "raster/BasicRasterHelpers.h"

inline namespace tessarin {

namespace {

class CalibratedPixels final : public PixelStore {
public:
    CalibratedPixels(ComPtr<IRasterDataset3> source, StorageBlock block, int32_t columns, int32_t tileRows, rstPixelType type,
                     std::vector<ComPtr<IRaster>> images, Variant noData, CalibrateBlock calibrate)
        : source(std::move(source)), block(block), columns(columns), tileRows(tileRows), type(type), images(std::move(images)),
          noData(std::move(noData)), calibrate(std::move(calibrate)) {}

    HRESULT Read(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) override {
        Blocks blocks = takeBlocks();
        const int32_t stripRows = std::max(262144 / window.width, tileRows);  // the processor's cache holds these pixels
        for (const BandPlane& band : bands)
            for (int32_t top = 0; top < window.height; top += stripRows) {
                const PixelWindow strip{window.x, window.y + top, window.width, std::min(stripRows, window.height - top)};
                RETURN_IF_FAILED(readStrip(strip, band, x, y + top, blocks));
            }
        const std::lock_guard guard(lock);
        idleBlocks.push_back(std::move(blocks));
        return S_OK;
    }
    HRESULT Write(const PixelWindow&, std::span<const BandPlane>, int32_t, int32_t) override { return STG_E_ACCESSDENIED; }
    StorageBlock Block() const override { return block; }
    int32_t FindLevel(int32_t) const override { return 0; }

private:
    struct Blocks { ComPtr<IPixelBlock> input, output; };

    Blocks takeBlocks() {
        const std::lock_guard guard(lock);
        if (idleBlocks.empty()) return {};
        Blocks blocks = std::move(idleBlocks.back());
        idleBlocks.pop_back();
        return blocks;
    }

    HRESULT readStrip(const PixelWindow& window, const BandPlane& target, int32_t x, int32_t y, Blocks& blocks) {
        IRaster* const image = images[size_t(target.band)].get();
        ComPtr<IPnt> corner;
        RETURN_IF_FAILED(rasterobject::makePnt(window.x, window.y, corner));
        RETURN_IF_FAILED(rasterobject::reuseBlock({1, window.width, window.height, type}, blocks.input));
        RETURN_IF_FAILED(rasterobject::reuseBlock({1, window.width, window.height, rstPixelF32}, blocks.output));
        {
            // Products store whole rows. Threads that read parts of a row take turns: the next one finds it unpacked. Nothing called here
            // locks this mutex again.
            std::unique_lock rowLock(rowMutex, std::defer_lock);
            if (window.width < columns) rowLock.lock();
            RETURN_IF_FAILED(source->ReadPyramidBlock(corner.get(), 0, image, blocks.input.get()));
        }
        RETURN_IF_FAILED(maskInput(target.band, planeOf(blocks.input.get(), 0)));
        RETURN_IF_FAILED(calibrate(corner.get(), image, blocks.input.get(), blocks.output.get()));
        copy(planeOf(blocks.output.get(), 0), target.plane, x, y);
        return S_OK;
    }

    HRESULT maskInput(int32_t band, const PixelPlane& plane) const {  // by the raster's own NoData value
        Variant value;
        if (noData.IsEmpty() || FAILED(GetNoDataElement(noData, band, value)) || !value.IsNumeric()) return S_OK;
        return Mask(plane.mask, plane.data, plane.type, value, int32_t(plane.count()));
    }

    static void copy(const PixelPlane& from, const PixelPlane& to, int32_t x, int32_t y) {
        for (int32_t row = 0; row < from.height; ++row) {
            const size_t source = size_t(row) * size_t(from.width), target = size_t(row + y) * size_t(to.width) + size_t(x);
            std::copy_n(from.as<float>() + source, from.width, to.as<float>() + target);
            MaskBits::combine<MaskBits::Copied>(to.mask, target, from.mask, source, size_t(from.width));
        }
    }

    ComPtr<IRasterDataset3> source;
    StorageBlock block;  // of the source
    int32_t columns;
    int32_t tileRows;  // that are unpacked together
    rstPixelType type;  // of its pixels
    std::vector<ComPtr<IRaster>> images;
    Variant noData;
    CalibrateBlock calibrate;
    std::mutex lock, rowMutex;
    std::vector<Blocks> idleBlocks;  // of earlier reads: new memory costs more than the pixels
};

}

HRESULT CreateImage(IRaster* raster, int32_t index, IRaster** result) {
    ComPtr<IRasterDataset> dataset;
    ComPtr<IRasterBand> band;
    ComPtr<IRaster> image;
    const auto bands = query<IRasterBandCollection>(raster);
    const auto raster2 = query<IRaster2>(raster);
    if (!bands || !raster2) return E_INVALIDARG;
    RETURN_IF_FAILED(raster2->get_RasterDataset(&dataset));
    const auto dataset3 = query<IRasterDataset3>(dataset);
    if (!dataset3) return E_FAIL;
    RETURN_IF_FAILED(dataset3->CreateRaster(&image));
    RETURN_IF_FAILED(bands->Item(index, &band));
    RETURN_IF_FAILED(query<IRasterBandCollection>(image)->AppendBand(band.get()));
    RETURN_IF_FAILED(query<IRasterPrivate>(image)->RemoveGeodataXform());
    return image.copyTo(result);
}

HRESULT CalibratedRasterDataset::Wrap(IRaster* raster, const CalibrateBlock& calibrate) {
    ComPtr<IRasterDataset> dataset;
    const auto collection = query<IRasterBandCollection>(raster);
    int32_t count = 0, columns = 0, rows = 0;
    RETURN_IF_FAILED(collection->get_Count(&count));
    RETURN_IF_FAILED(query<IRaster2>(raster)->get_RasterDataset(&dataset));
    const auto source = query<IRasterDataset3>(dataset);
    const auto geoDataset2 = query<IGeoDataset2>(dataset);
    if (!source || !geoDataset2 || count < 1) return E_FAIL;

    std::vector<ComPtr<IRaster>> images(static_cast<size_t>(count));
    std::vector<BandDescription> descriptions;
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IRasterBand> band;
        BString bandName;
        RETURN_IF_FAILED(CreateImage(raster, i, &images[size_t(i)]));
        RETURN_IF_FAILED(collection->Item(i, &band));
        RETURN_IF_FAILED(band->get_Bandname(&bandName));
        descriptions.push_back({String(bandName), rstPixelF32, Variant(), rstRepresentationContinuous});
    }
    const auto props = query<IRasterProps>(images[0]);
    Variant noData;
    ComPtr<IEnvelope> imageExtent;
    ComPtr<IGeodataXform> xform;
    WKSEnvelope box;
    rstPixelType type = rstPixelUnknown;
    RETURN_IF_FAILED(props->get_PixelType(&type));
    RETURN_IF_FAILED(props->get_Width(&columns));
    RETURN_IF_FAILED(props->get_Height(&rows));
    RETURN_IF_FAILED(geoDataset2->get_NativeExtent(&imageExtent));
    RETURN_IF_FAILED(imageExtent->QueryWKSEnvelope(&box));
    RETURN_IF_FAILED(geoDataset2->get_GeodataXform(&xform));
    query<IRasterProps>(raster)->get_NoDataValue(noData.Out());
    source->get_BlockWidth(&blockWidth);
    source->get_BlockHeight(&blockHeight);
    permanent = false;
    SetBands(descriptions);
    const int32_t tileRows = blockWidth < columns ? std::max(blockHeight, 1) : 1;
    RasterRequest request;
    NativePixels pixels;
    WKSEnvelope area;
    RETURN_IF_FAILED(request.ReadFrom(images[0].get()));
    if (auto* const storedDataset = dynamic_cast<StoredRasterDataset*>(source.get()))
        RETURN_IF_FAILED(storedDataset->GetNativePixels(request, pixels, area));
    store = std::make_shared<CalibratedPixels>(source, pixels.block, columns, tileRows, type, std::move(images), noData, calibrate);
    return SetGrid(columns, rows, xform.get(), box);
}

HRESULT CalibratedRasterDataset::CreateView(IRaster* raster, IRaster** result) {
    ComPtr<IRaster> view;
    ComPtr<IGeodataXform> xform;
    ComPtr<ISpatialReference> reference;
    ComPtr<IEnvelope> area;
    rstResamplingTypes method = rstResampleNearest;
    int32_t columns = 0, rows = 0;
    const auto from = query<IRasterProps>(raster);
    RETURN_IF_FAILED(CreateFullRaster(&view));
    const auto to = query<IRasterProps>(view);
    RETURN_IF_FAILED(query<IRaster2>(raster)->get_GeodataXform(&xform));
    if (xform) RETURN_IF_FAILED(query<IRaster2>(view)->put_GeodataXform(xform.get()));
    RETURN_IF_FAILED(from->get_SpatialReference(&reference));
    if (reference) RETURN_IF_FAILED(to->put_SpatialReference(reference.get()));
    RETURN_IF_FAILED(from->get_Extent(&area));
    RETURN_IF_FAILED(from->get_Width(&columns));
    RETURN_IF_FAILED(from->get_Height(&rows));
    RETURN_IF_FAILED(to->put_Extent(area.get()));
    RETURN_IF_FAILED(to->put_Width(columns));
    RETURN_IF_FAILED(to->put_Height(rows));
    RETURN_IF_FAILED(raster->get_ResampleMethod(&method));
    RETURN_IF_FAILED(view->put_ResampleMethod(method));
    return view.copyTo(result);
}

}
