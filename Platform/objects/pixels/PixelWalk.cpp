#include "objects/pixels/PixelWalk.h"
#include <algorithm>
#include <atomic>
#include <sched.h>
#include <thread>
#include <vector>
#include "com/errorInfo.h"
#include "com/factory.h"
#include "objects/base/base.h"
#include "objects/pixels/PixelPlane.h"
#include "objects/pixels/access.h"
#include "objects/pixels/filters.h"
#include "objects/pixels/formats.h"
#include "objects/pixels/pixelBlock.h"
#include "objects/property/ValueObject.h"
#include "objects/raster/band.h"
#include "objects/raster/bandCollection.h"
#include "objects/raster/editing.h"
#include "objects/raster/raster.h"
#include "objects/raster/rasterDataset.h"
#include "yorb/yorb.h"

inline namespace tessarin {

namespace {

constexpr int64_t blockBytes = 8 << 20;

struct Layout {
    int64_t width = 0, height = 0, columns = 0, rows = 0;   // of the pixels, of a block
    int64_t across() const { return (width + columns - 1) / columns; }
    int64_t blocks() const { return across() * ((height + rows - 1) / rows); }
};

// Whole rows of tiles when they fit into a block, else as many tiles side by side as do.
HRESULT layOut(IRasterProps* properties, IRasterDataset* dataset, int32_t planes, Layout& layout) {
    int32_t width = 0, height = 0, tileWidth = 0, tileHeight = 0;
    rstPixelType type = rstPixelUnknown;
    RETURN_IF_FAILED(properties->get_Width(&width));
    RETURN_IF_FAILED(properties->get_Height(&height));
    RETURN_IF_FAILED(properties->get_PixelType(&type));
    if (width < 1 || height < 1) return E_PENDING;
    if (const auto tiles = query<IRasterDataset3>(dataset)) {
        tiles->get_BlockWidth(&tileWidth);
        tiles->get_BlockHeight(&tileHeight);
    }
    tileWidth = tileWidth > 0 ? std::min(tileWidth, 4096) : 256;
    tileHeight = tileHeight > 0 ? std::min(tileHeight, 4096) : 256;
    const int64_t pixelBytes = std::max<int64_t>(1, int64_t(bytesPerPixel(type)) * planes), pixels = std::max<int64_t>(blockBytes / pixelBytes, 1);
    layout = {width, height, width, tileHeight};
    if (layout.columns * layout.rows > pixels) layout.columns = std::max<int64_t>(pixels / layout.rows / tileWidth, 1) * tileWidth;
    else layout.rows = std::max<int64_t>(pixels / layout.columns / tileHeight, 1) * tileHeight;
    return S_OK;
}

// Source: IRaster or IRawPixels, which read alike. Each worker takes the next block that nobody has.
template <class Source> HRESULT readBlocks(Source* source, const Layout& layout, int32_t worker, std::atomic<int64_t>& next, const BlockUse& use) {
    ComPtr<IPnt> size, corner;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_Pnt, size));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_Pnt, corner));
    ComPtr<IPixelBlock> block;
    int64_t lastColumns = 0, lastRows = 0;
    for (int64_t index; (index = next++) < layout.blocks();) {
        if (YorbThreading::IsCanceled()) return E_ABORT;
        const int64_t x = index % layout.across() * layout.columns, y = index / layout.across() * layout.rows;
        const int64_t columns = std::min(layout.columns, layout.width - x), rows = std::min(layout.rows, layout.height - y);
        if (!block || columns != lastColumns || rows != lastRows) {
            size->PutCoords(double(lastColumns = columns), double(lastRows = rows));
            RETURN_IF_FAILED(source->CreatePixelBlock(size.get(), &block));
        }
        corner->PutCoords(double(x), double(y));
        RETURN_IF_FAILED(source->Read(corner.get(), block.get()));
        RETURN_IF_FAILED(use(block.get(), {worker, index}));
    }
    return S_OK;
}

template <class Source> HRESULT walk(const std::vector<ComPtr<Source>>& sources, const Layout& layout, const BlockUse& use) {
    std::atomic<int64_t> next = 0;
    std::vector<HRESULT> results(sources.size(), S_OK);
    std::vector<ComPtr<IErrorInfo>> reasons(sources.size());
    const auto work = [&](size_t worker) {
        results[worker] = guarded([&] { return readBlocks(sources[worker].get(), layout, int32_t(worker), next, use); });
        if (results[worker] < 0) next = layout.blocks();   // the others end, too
    };
    const ComPtr<ITrackCancel> tracker = ScopedOperation::Current();
    std::vector<std::jthread> threads;
    for (size_t worker = 1; worker < sources.size(); ++worker)
        threads.emplace_back([&, worker] {
            const ScopedOperation operation(tracker.get());
            work(worker);
            GetErrorInfo(0, &reasons[worker]);   // belongs to the thread, which ends here
        });
    work(0);
    threads.clear();   // waits for them
    const auto failed = std::find_if(results.begin(), results.end(), [](HRESULT result) { return result < 0; });
    if (failed == results.end()) return S_OK;
    if (const auto& reason = reasons[size_t(failed - results.begin())]) SetErrorInfo(0, reason.get());
    return *failed;
}

// Reading files side by side pays when there is enough to read; other datasets may be computed by objects that serve one thread.
size_t workersFor(IRasterDataset* dataset, const Layout& layout, int32_t workers) {
    return query<IGdalDataset>(dataset) ? size_t(std::clamp<int64_t>(layout.blocks() / 2, 1, std::max(workers, 1))) : 1;
}

}

int32_t usefulWorkers() {
    cpu_set_t allowed;   // a process may be held to some of the processors
    const int count = sched_getaffinity(0, sizeof allowed, &allowed) == 0 ? CPU_COUNT(&allowed) : 1;
    return std::clamp(count, 1, 8);
}

HRESULT walkRaster(IRaster* raster, int32_t workers, const BlockUse& use) {
    const auto properties = query<IRasterProps>(raster);
    if (!properties) return E_INVALIDARG;
    int32_t planes = 1;
    Layout layout;
    ComPtr<IRasterDataset> dataset;
    if (const auto bands = query<IRasterBandCollection>(raster)) bands->get_Count(&planes);
    if (const auto raster2 = query<IRaster2>(raster)) raster2->get_RasterDataset(&dataset);
    RETURN_IF_FAILED(layOut(properties.get(), dataset.get(), planes, layout));

    std::vector<ComPtr<IRaster>> sources{raster};
    // A filter belongs to one thread, and pending edits to this raster.
    ComPtr<IPixelFilter> filter;
    VARIANT_BOOL isEdited = VARIANT_FALSE;
    if (const auto operation = query<IPixelOperation>(raster)) operation->get_PixelFilter(&filter);
    if (const auto edit = query<ITransactionalRasterEdit>(raster)) edit->get_IsEnabled(&isEdited);
    const auto original = query<IClone>(raster);
    const size_t count = filter || isEdited || !original ? 1 : workersFor(dataset.get(), layout, workers);
    while (sources.size() < count) {
        ComPtr<IClone> copy;
        if (original->Clone(&copy) < 0 || !query<IRaster>(copy)) break;
        sources.push_back(query<IRaster>(copy));
    }
    return walk(sources, layout, use);
}

HRESULT walkBand(IRasterBand* band, int32_t workers, const BlockUse& use) {
    const auto properties = query<IRasterProps>(band);
    const auto pixels = query<IRawPixels>(band);
    if (!properties || !pixels) return E_INVALIDARG;
    Layout layout;
    ComPtr<IRasterDataset> dataset;
    band->get_RasterDataset(&dataset);
    RETURN_IF_FAILED(layOut(properties.get(), dataset.get(), 1, layout));
    return walk(std::vector<ComPtr<IRawPixels>>(workersFor(dataset.get(), layout, workers), pixels), layout, use);
}

}
