#include "objects/pixels/PixelWalk.h"
#include <algorithm>
#include <cmath>
#include <vector>
#include "com/factory.h"
#include "objects/base/base.h"
#include "objects/function/functionDataset.h"
#include "objects/pixels/PixelPlane.h"
#include "objects/pixels/access.h"
#include "objects/pixels/filters.h"
#include "objects/pixels/formats.h"
#include "objects/pixels/pixelBlock.h"
#include "objects/raster/band.h"
#include "objects/raster/bandCollection.h"
#include "objects/raster/editing.h"
#include "objects/raster/raster.h"
#include "objects/raster/rasterDataset.h"
#include "objects/transform/transform.h"
#include "yorb/workers.h"

inline namespace tessarin {

namespace {

constexpr int64_t blockBytes = 8 << 20;
constexpr int64_t allBytes = 64 << 20;  // of the blocks of all workers: wide rows of many bands make large ones
constexpr int64_t cachedBytes = 64 << 20;  // of whole rows of a file: still cached when the block to the right is read

struct Layout {
    int64_t width = 0, height = 0, columns = 0, rows = 0;   // width, height: of the raster; columns, rows: of a block
    int64_t pixelBytes = 1;
    int64_t across() const { return (width + columns - 1) / columns; }
    int64_t blocks() const { return across() * ((height + rows - 1) / rows); }
};

// Whether neighbours in a row may be in different rows of a file: after a transform, or with functions, which may contain one.
bool mayBeRotated(IUnknown* pixels, IRasterDataset* dataset) {
    ComPtr<IGeodataXform> xform;
    VARIANT_BOOL isIdentity = VARIANT_TRUE;
    if (const auto raster = query<IRaster2>(pixels)) raster->get_GeodataXform(&xform);
    if (xform) xform->get_IsIdentity(&isIdentity);
    return !isIdentity || query<IFunctionRasterDataset>(dataset);
}

// Whole rows of tiles if they fit into a block, otherwise as many adjacent tiles as do. Files stored in rows decompress a whole row for
// each block that has a part of it: their blocks have as many pixels in whole rows. Pixels that may be rotated are read in squares.
HRESULT chooseLayout(IRasterProps* properties, IRasterDataset* dataset, int32_t planes, Layout& layout) {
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
    const bool isInRows = tileWidth >= width;
    tileWidth = tileWidth > 0 ? std::min(tileWidth, 4096) : 256;
    tileHeight = tileHeight > 0 ? std::min(tileHeight, 4096) : 256;
    const int64_t pixelBytes = std::max<int64_t>(1, int64_t(bytesPerPixel(type)) * planes),
                  pixels = std::max<int64_t>(blockBytes / pixelBytes, 1);
    layout = {width, height, width, tileHeight, pixelBytes};
    if (mayBeRotated(properties, dataset)) {
        int32_t bands = planes;  // files and functions read all bands to get one
        if (const auto collection = query<IRasterBandCollection>(dataset)) collection->get_Count(&bands);
        const int64_t maxSide = cachedBytes / std::max(bytesPerPixel(type) * bands, 1) / width, side = int64_t(std::sqrt(double(pixels)));
        layout.columns = layout.rows = std::clamp(maxSide, std::min<int64_t>(side, 256), side);
    } else if (layout.columns * layout.rows > pixels) {
        layout.columns = std::max<int64_t>(pixels / layout.rows / tileWidth, 1) * tileWidth;
        if (isInRows && layout.columns < width) {
            layout.rows = std::max<int64_t>(layout.columns * layout.rows / width, 1);
            layout.columns = width;
        }
    } else layout.rows = std::max<int64_t>(pixels / layout.columns / tileHeight, 1) * tileHeight;
    return S_OK;
}

// Reads the pixels for one worker. Source: IRaster or IRawPixels, which have the same methods for this.
template <class Source> class BlockReader {
public:
    explicit BlockReader(const ComPtr<Source>& source) : source(source) {}

    HRESULT read(const Layout& layout, const BlockPosition& position, const BlockVisitor& visitor) {
        const int64_t x = position.index % layout.across() * layout.columns, y = position.index / layout.across() * layout.rows;
        const int64_t columns = std::min(layout.columns, layout.width - x), rows = std::min(layout.rows, layout.height - y);
        if (!corner) {
            RETURN_IF_FAILED(HxCreateInstance(CLSID_Pnt, size));
            RETURN_IF_FAILED(HxCreateInstance(CLSID_Pnt, corner));
        }
        if (!block || columns != lastColumns || rows != lastRows) {
            size->PutCoords(double(lastColumns = columns), double(lastRows = rows));
            RETURN_IF_FAILED(source->CreatePixelBlock(size.get(), &block));
        }
        corner->PutCoords(double(x), double(y));
        RETURN_IF_FAILED(source->Read(corner.get(), block.get()));
        return visitor(block.get(), position);
    }

private:
    ComPtr<Source> source;
    ComPtr<IPnt> size, corner;
    ComPtr<IPixelBlock> block;
    int64_t lastColumns = 0, lastRows = 0;
};

template <class Source> HRESULT walk(const std::vector<ComPtr<Source>>& sources, const Layout& layout, const BlockVisitor& visitor) {
    std::vector<BlockReader<Source>> readers(sources.begin(), sources.end());
    return runWorkers(layout.blocks(), int32_t(readers.size()), [&](int64_t index, int32_t worker) {
        return readers[size_t(worker)].read(layout, {worker, index}, visitor);
    });
}

// Reading files in parallel pays if there is enough to read; other datasets may be computed by objects that can be used by one thread only.
size_t workersFor(IRasterDataset* dataset, const Layout& layout, int32_t workers) {
    const int64_t maxWorkers = std::min(layout.blocks() / 2, allBytes / (layout.columns * layout.rows * layout.pixelBytes));
    return query<IGdalDataset>(dataset) ? size_t(std::clamp<int64_t>(maxWorkers, 1, std::max(workers, 1))) : 1;
}

}

HRESULT walkRaster(IRaster* raster, int32_t workers, const BlockVisitor& visitor) {
    const auto properties = query<IRasterProps>(raster);
    if (!properties) return E_INVALIDARG;
    int32_t planes = 1;
    Layout layout;
    ComPtr<IRasterDataset> dataset;
    if (const auto bands = query<IRasterBandCollection>(raster)) bands->get_Count(&planes);
    if (const auto raster2 = query<IRaster2>(raster)) raster2->get_RasterDataset(&dataset);
    RETURN_IF_FAILED(chooseLayout(properties.get(), dataset.get(), planes, layout));

    std::vector<ComPtr<IRaster>> sources{raster};
    // A filter can be used by one thread only, and pending edits belong to this raster.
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
    return walk(sources, layout, visitor);
}

HRESULT walkBand(IRasterBand* band, int32_t workers, const BlockVisitor& visitor) {
    const auto properties = query<IRasterProps>(band);
    const auto pixels = query<IRawPixels>(band);
    if (!properties || !pixels) return E_INVALIDARG;
    Layout layout;
    ComPtr<IRasterDataset> dataset;
    band->get_RasterDataset(&dataset);
    RETURN_IF_FAILED(chooseLayout(properties.get(), dataset.get(), 1, layout));
    return walk(std::vector<ComPtr<IRawPixels>>(workersFor(dataset.get(), layout, workers), pixels), layout, visitor);
}

}
