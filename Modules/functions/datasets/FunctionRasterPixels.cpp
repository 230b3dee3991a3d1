// How computed pixels reach a raster or a band.
#include "Modules/functions/datasets/FunctionRasterDataset.h"
#include <algorithm>
#include <cstring>
#include <ranges>
#include "Modules/functions/pixels/PointFunction.h"
#include "Modules/functions/sources/BandwiseFunction.h"
#include "Modules/functions/sources/ConcurrentFunction.h"
#include "Modules/raster/PixelStore.h"
#include "Modules/raster/Raster.h"
#include "Modules/raster/StoredRasterDataset.h"
#include "objects/property/ValueObject.h"
#include "pixelops/MaskBits.h"
#include "pixelops/pixelops.h"
#include "raster/BasicRasterHelpers.h"
#include "util/SpatialReferences.h"

inline namespace tessarin {

using rasterobject::BlockShape, rasterobject::reuseBlock, rasterobject::shapeOf;

namespace {

// Whether a raster shows a dataset's pixels where the dataset has them, on whatever map.
bool isProjected(IRaster2* raster, IGeoDataset2* dataset) {
    ComPtr<IGeodataXform> xform, first, own;
    ComPtr<ISpatialReference> reference, ownReference;
    VARIANT_BOOL identity = VARIANT_FALSE, ownIdentity = VARIANT_FALSE;
    int32_t count = 1;
    raster->get_GeodataXform(&xform);
    dataset->get_GeodataXform(&own);
    dataset->get_SpatialReference(&ownReference);
    const auto chain = query<IXformChain>(xform);
    if (chain) chain->get_Count(&count);
    if (chain) chain->get_Item(0, &first);
    else first = xform;
    if (!first || !own || FAILED(first->get_IsIdentity(&identity)) || FAILED(own->get_IsIdentity(&ownIdentity))) return false;
    first->get_SpatialReference(&reference);
    for (int32_t i = 1; i < count; ++i) {
        ComPtr<IGeodataXform> step;
        chain->get_Item(i, &step);
        if (!query<IProjectionXform>(step)) return false;
    }
    return identity && ownIdentity && HasSameCoordinates(reference.get(), ownReference.get());
}

// Whether two bands are stored on the same cells, with as many levels above them.
bool hasSameCells(IRasterBand* first, IRasterBand* second) {
    struct Place {
        ComPtr<IRasterDataset> dataset;
        ComPtr<ISpatialReference> reference;
        WKSEnvelope box;
        int32_t columns = 0, rows = 0, levels = 0;
    } a, b;
    first->get_RasterDataset(&a.dataset);
    second->get_RasterDataset(&b.dataset);
    if (sameObject(a.dataset.get(), b.dataset.get())) return true;
    for (Place* const place : {&a, &b}) {
        ComPtr<IEnvelope> extent;
        const auto stored = query<INativeRasterDataset>(place->dataset) ? query<IGeoDataset>(place->dataset) : nullptr;
        const auto size = query<IRasterProps>(place == &a ? first : second);
        if (!stored || !size || FAILED(stored->get_Extent(&extent)) || FAILED(extent->QueryWKSEnvelope(&place->box))) return false;
        stored->get_SpatialReference(&place->reference);
        size->get_Width(&place->columns);
        size->get_Height(&place->rows);
        if (const auto pyramid = query<IRasterPyramid2>(place->dataset)) pyramid->get_PyramidLevel(&place->levels);
    }
    return a.columns == b.columns && a.rows == b.rows && a.levels == b.levels && a.box.xmin == b.box.xmin && a.box.ymin == b.box.ymin
           && a.box.xmax == b.box.xmax && a.box.ymax == b.box.ymax && HasSameCoordinates(a.reference.get(), b.reference.get());
}

// The dataset that a function computes from, each pixel from that at its place. The first of several that lie on the same cells.
ComPtr<IRasterDataset> inputOf(IRasterFunction* function) {
    ComPtr<IUnknown> input;
    ComPtr<IRasterBand> first;
    ComPtr<IRasterDataset> dataset;
    int32_t count = 0;
    const auto point = query<IPointFunction>(function);
    if (!point || FAILED(point->get_InputRaster(&input))) return {};
    const auto raster = query<IRaster2>(input);
    const auto members = query<IRasterBandCollection>(input);
    if (members) members->get_Count(&count);
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IRasterBand> band;
        if (FAILED(members->Item(i, &band)) || (first && !hasSameCells(first.get(), band.get()))) return {};
        if (!first) first = band;
    }
    if (first) first->get_RasterDataset(&dataset);
    const auto place = query<IGeoDataset2>(dataset);
    return raster && place && isProjected(raster.get(), place.get()) ? dataset : nullptr;
}

// Whether one dataset shows another part of the same map than the other.
bool isClipped(IGeoDataset* dataset, IGeoDataset* input) {
    ComPtr<IEnvelope> own, whole;
    ComPtr<ISpatialReference> reference, inputReference;
    WKSEnvelope a, b;
    dataset->get_SpatialReference(&reference);
    input->get_SpatialReference(&inputReference);
    if (!IsSameSpatialReference(reference.get(), inputReference.get()) || FAILED(dataset->get_Extent(&own))
        || FAILED(input->get_Extent(&whole)) || FAILED(own->QueryWKSEnvelope(&a)) || FAILED(whole->QueryWKSEnvelope(&b)))
        return false;
    return a.xmin != b.xmin || a.ymin != b.ymin || a.xmax != b.xmax || a.ymax != b.ymax;
}

// Gives a raster the cells of a level. corner, cell: of the native pixels on the map
HRESULT layOn(const LevelGrid& grid, const WKSPoint& corner, const WKSPoint& cell, IRaster* raster) {
    ComPtr<ISpatialReference> reference;
    const auto shape = query<IRasterProps>(raster);
    const double left = corner.x + grid.x * cell.x, top = corner.y - grid.y * cell.y;
    const double width = grid.width * grid.cellWidth * cell.x, height = grid.height * grid.cellHeight * cell.y;
    RETURN_IF_FAILED(shape->get_SpatialReference(&reference));
    RETURN_IF_FAILED(shape->put_Extent(makeEnvelope(left, top - height, left + width, top, reference.get()).get()));
    RETURN_IF_FAILED(shape->put_Width(grid.width));
    return shape->put_Height(grid.height);
}

}

HRESULT FunctionRasterDataset::findBands(const AskingRaster& asking, std::vector<int32_t>& indexes) const {
    indexes.reserve(asking.bands.size());
    for (const ComPtr<IRasterBand>& wanted : asking.bands) {
        int32_t index = 0;
        while (index < bands.Count() && bands[index].get() != wanted.get()) ++index;
        for (int32_t i = 0; index == bands.Count() && i < bands.Count(); ++i)
            if (sameObject(bands[i].get(), wanted.get())) index = i;
        if (index == bands.Count()) return E_INVALIDARG;  // also a band that the function does not make any more
        indexes.push_back(index);
    }
    return S_OK;
}

// Most functions compute all their bands at once. They get the block itself when that is what they make.
HRESULT FunctionRasterDataset::read(IPnt* topLeft, IRaster* on, std::span<const int32_t> bandIndexes, IPixelBlock* block) {
    BlockShape shape = shapeOf(block);
    if (shape.planes != int32_t(bandIndexes.size())) return E_INVALIDARG;
    bool isWhole = shape.planes == bandCount && shape.type == pixelType;
    for (int32_t i = 0; isWhole && i < bandCount; ++i) isWhole = bandIndexes[size_t(i)] == i;
    if (isWhole) {
        RETURN_IF_FAILED(content->function->Read(topLeft, on, block));
        return clip(topLeft, on, block);
    }

    const auto bandwise = query<IBandwiseFunction>(content->function);
    if (!bandwise) shape.planes = bandCount;
    shape.type = pixelType;
    RETURN_IF_FAILED(reuseBlock(shape, wholeBlock));
    Variant noData;
    GetNoDataValue(noData.Out());
    RETURN_IF_FAILED(::Clear(noData, query<IPixelBlock3>(wholeBlock).get()));  // as a raster does with its own
    RETURN_IF_FAILED(bandwise ? bandwise->ReadBands(topLeft, on, bandIndexes, wholeBlock.get())
                              : content->function->Read(topLeft, on, wholeBlock.get()));
    for (size_t i = 0; i < bandIndexes.size(); ++i) {
        const PixelPlane from = planeOf(wholeBlock.get(), bandwise ? int32_t(i) : bandIndexes[i]), to = planeOf(block, int32_t(i));
        if (!from || !to) return E_INVALIDARG;
        RETURN_IF_FAILED(Convert(from.data, to.data, from.type, to.type, int32_t(from.count()), 0, from.values, to.values));
        if (to.mask && from.mask) std::copy_n(from.mask, from.maskBytes(), to.mask);
        else if (to.mask) std::fill_n(to.mask, to.maskBytes(), uint8_t(0xFF));
    }
    return clip(topLeft, on, block);
}

// Functions that look at neighbours have values beside their raster, too, which the next one would take for pixels. On other maps this
// takes nearly as long as reading a band, and most functions can do without.
HRESULT FunctionRasterDataset::clip(IPnt* topLeft, IRaster* on, IPixelBlock* block) {
    ComPtr<ISpatialReference> reference;
    if (const auto place = query<IRasterProps>(on)) place->get_SpatialReference(&reference);
    const bool isKnown = IsValidSpatialReference(spatialReference.get());
    if (isKnown != IsValidSpatialReference(reference.get())) return S_OK;
    const bool isOnOwnMap = !isKnown || IsSameSpatialReference(spatialReference.get(), reference.get());
    return isOnOwnMap || !query<IPointFunction>(content->function) ? area.clip(true, topLeft, on, block) : S_OK;
}

// Whether values are masked that may be mixed into others before: by the function, or by a NoData value that it does not know.
bool FunctionRasterDataset::masksByValue(const AskingRaster& on, std::span<const int32_t> bandIndexes) const {
    if (on.method == rstResampleNearest) return false;
    if (query<IValueMaskFunction>(content->function)) return true;
    Variant known;
    output->get_NoData(known.Out());
    for (size_t i = 0; on.NoData().vt != VT_EMPTY && i < bandIndexes.size(); ++i) {
        Variant own, wanted;
        GetNoDataElement(known, bandIndexes[i], own);
        GetNoDataElement(on.NoData(), int32_t(i), wanted);
        if (wanted.IsNumeric() && !(own.IsNumeric() && double(own) == double(wanted))) return true;
    }
    return false;
}

// The transformer of a raster whose cells are not those of the output. Empty, too, where one lies in an image and the other on the map.
ComPtr<IRasterXformer> FunctionRasterDataset::findResampler(IPnt* topLeft, IRaster* asking, IPixelBlock* block) {
    ComPtr<IRasterXformer> xformer;
    ComPtr<ISpatialReference> reference;
    WKSPoint corner;
    std::vector<WKSPoint> corners;
    const auto raster = query<IRaster2>(asking);
    if (!raster || FAILED(topLeft->QueryCoords(&corner.x, &corner.y))) return nullptr;
    if (const auto place = query<IRasterProps>(asking)) place->get_SpatialReference(&reference);
    if (bool(query<IImageCoordinateSystem>(reference)) != ImageCells().has_value()) return nullptr;
    raster->get_RasterXformer(&xformer);
    if (!source) findSource();
    VARIANT_BOOL isThere = VARIANT_TRUE;  // the transformer itself finds cells on other maps that need no sampling
    if (source->raster && SUCCEEDED(showSource(reference.get()))) source->toMap->get_IsIdentity(&isThere);
    if (!isThere) return xformer;
    const auto finder = query<INativeCellFinder>(xformer);
    const BlockShape shape = shapeOf(block);
    const bool isOnOwnCells = !finder || SUCCEEDED(finder->FindCorners(int32_t(corner.x), int32_t(corner.y), shape.width, shape.height,
                                                                       corners));
    return isOnOwnCells ? nullptr : xformer;
}

HRESULT FunctionRasterDataset::ReadRasterBlock(IPnt* topLeft, IRaster* asking, IPixelBlock* block) {
    if (!topLeft || !asking || !block) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        AskingRaster on;
        std::vector<int32_t> indexes;
        IConcurrentFunction::Reader reader;
        ComPtr<IRasterXformer> resampler;
        {
            const ComputingLock::Guard guard(computing);
            if (!guard) return E_UNEXPECTED;
            RETURN_IF_FAILED(Ready());
            RETURN_IF_FAILED(on.Look(asking));
            RETURN_IF_FAILED(findBands(on, indexes));
            if (indexes.empty()) return S_OK;
            const BlockShape shape = shapeOf(block);
            const bool isPlain = shape.type == pixelType && shape.planes == int32_t(indexes.size());
            if (masksByValue(on, indexes)) resampler = findResampler(topLeft, asking, block);
            if (const auto concurrent = isPlain ? query<IConcurrentFunction>(content->function) : nullptr) reader = concurrent->GetReader();
            if (!resampler && !reader) RETURN_IF_FAILED(read(topLeft, asking, indexes, block));
        }
        if (resampler) {  // reads cells that are masked before they are mixed
            RETURN_IF_FAILED(resampler->Read(topLeft, block));
            const ComputingLock::Guard guard(computing);
            if (!guard) return E_UNEXPECTED;
            RETURN_IF_FAILED(clip(topLeft, asking, block));
            return source && source->isCutAcross && !isArea(on.method) ? fillEdges(topLeft, asking, block) : S_OK;
        }
        if (reader) RETURN_IF_FAILED(reader(topLeft, asking, indexes, block));
        return on.NoData().vt == VT_EMPTY ? S_OK : Mask(on.NoData(), query<IPixelBlock3>(block).get());
    });
}

std::optional<FunctionRasterDataset::Cells> FunctionRasterDataset::ImageCells() {
    if (!imageCoordinates) return {};
    const ComputingLock::Guard guard(computing);
    if (!guard) return {};
    if (image) return image;
    const auto helper = createObject<IImageCoordinateSystemHelper>(CLSID_ImageCoordinateSystemHelper);
    const auto place = createObject<IGeodataXform>(CLSID_IdentityXform);
    ComPtr<ISpatialReference> reference;
    ComPtr<IEnvelope> area;
    ComPtr<IPnt> cellSize;
    WKSPoint cell;
    if (!helper || !place || FAILED(helper->putref_RasterDataset(static_cast<IRasterDataset3*>(this)))) return {};
    helper->get_SpatialReference(&reference);
    const auto system = query<IImageCoordinateSystem>(reference);
    if (!system || FAILED(system->get_Extent(&area)) || FAILED(system->get_CellSize(&cellSize)) ||
        FAILED(cellSize->QueryCoords(&cell.x, &cell.y)))
        return {};
    place->putref_SpatialReference(reference.get());
    const WKSEnvelope box = rasterobject::cornersOf(area.get());
    const auto count = [](double length, double size) { return saturated<int32_t>(length / size + 0.5); };
    return image = Cells{place, area, count(box.xmax - box.xmin, cell.x), count(box.ymax - box.ymin, cell.y)};
}

HRESULT FunctionRasterDataset::makeGrid(const Cells& cells, ComPtr<IRaster>& result) {
    ComPtr<IRaster> made;
    RETURN_IF_FAILED(BasicRasterDataset::CreateRaster(0, 0, &made));  // without bands, which would hold this dataset
    const auto place = query<IRaster2>(made);
    const auto properties = query<IRasterProps>(made);
    if (!place || !properties) return E_NOINTERFACE;
    RETURN_IF_FAILED(place->put_GeodataXform(cells.place.get()));
    RETURN_IF_FAILED(properties->put_Extent(cells.extent.get()));
    RETURN_IF_FAILED(properties->put_Width(cells.width));
    RETURN_IF_FAILED(properties->put_Height(cells.height));
    result = made;
    return S_OK;
}

// The grid of the output itself, or of a coarser level of it.
HRESULT FunctionRasterDataset::nativeGrid(int32_t level, IRaster** result) {
    if (level < 0 || level > 30) return E_INVALIDARG;
    if (level != gridLevel) {
        Cells cells = ImageCells().value_or(Cells{geodataXform, extent, width, height});
        cells.width = levelSize(cells.width, level);
        cells.height = levelSize(cells.height, level);
        RETURN_IF_FAILED(makeGrid(cells, grid));
        gridLevel = level;
    }
    return grid.copyTo(result);
}

HRESULT FunctionRasterDataset::ReadNative(IPnt* topLeft, int32_t level, std::span<const int32_t> bandIndexes, IPixelBlock* block) {
    if (!topLeft || !block) return E_INVALIDARG;
    const ComputingLock::Guard guard(computing);
    if (!guard) return E_UNEXPECTED;
    RETURN_IF_FAILED(Ready());
    return guarded([&]() -> HRESULT {
        ComPtr<IRaster> on;
        RETURN_IF_FAILED(nativeGrid(level, &on));
        return readMasked(topLeft, on.get(), bandIndexes, block);
    });
}

HRESULT FunctionRasterDataset::readMasked(IPnt* topLeft, IRaster* on, std::span<const int32_t> bandIndexes, IPixelBlock* block) {
    RETURN_IF_FAILED(read(topLeft, on, bandIndexes, block));
    for (size_t i = 0; i < bandIndexes.size(); ++i) {
        const PixelPlane plane = planeOf(block, int32_t(i));
        const Variant noData = bandIndexes[i] < noDataValues.Count() ? noDataValues[bandIndexes[i]] : Variant();
        if (plane && !noData.IsEmpty()) RETURN_IF_FAILED(Mask(plane.mask, plane.data, plane.type, noData, int32_t(plane.count())));
    }
    return S_OK;
}

// Goes down as long as functions compute each pixel from that at its place: to stored pixels, or to a function that does otherwise.
HRESULT FunctionRasterDataset::findSource() {
    source.emplace();
    ComPtr<IGeoDataset> upper = this;
    std::vector<ComPtr<ISpatialReference>> clippedOn;
    for (ComPtr<IRasterFunction> function = content->function; function;) {
        const ComPtr<IRasterDataset> below = inputOf(function.get());
        const auto lower = query<IGeoDataset>(below);
        if (!lower) break;
        if (isClipped(upper.get(), lower.get())) upper->get_SpatialReference(&clippedOn.emplace_back());
        upper = lower;
        source->dataset = below;
        function.reset();
        if (const auto computed = query<IFunctionRasterDataset>(below)) computed->get_Function(&function);
    }
    if (!source->dataset) return S_OK;
    const auto place = query<IGeoDataset2>(source->dataset);
    const auto all = query<IRasterDataset2>(source->dataset);
    if (!all) return E_NOINTERFACE;
    Cells cells{nullptr, nullptr, 1, 1};
    RETURN_IF_FAILED(place->get_GeodataXform(&cells.place));
    RETURN_IF_FAILED(place->get_Extent(&cells.extent));
    RETURN_IF_FAILED(makeGrid(cells, source->grid));
    ComPtr<ISpatialReference> reference;
    place->get_SpatialReference(&reference);
    source->isCutAcross = std::ranges::any_of(clippedOn, [&](const ComPtr<ISpatialReference>& map) {
        return !IsSameSpatialReference(map.get(), reference.get());
    });
    return all->CreateFullRaster(&source->raster);
}

// Only the part that this dataset shows has a place on every map on which that is seen.
HRESULT FunctionRasterDataset::showSource(ISpatialReference* map) {
    if (source->map.get() == map) return S_OK;
    ComPtr<IRaster> shown;
    RETURN_IF_FAILED(CloneAs(source->raster.get(), &shown));
    const auto place = query<IRasterProps>(shown);
    RETURN_IF_FAILED(place->put_Extent(extent.get()));
    RETURN_IF_FAILED(place->put_SpatialReference(map));
    RETURN_IF_FAILED(query<IRaster2>(shown)->get_GeodataXform(&source->toMap));
    source->map = map;
    return S_OK;
}

// Cells beside an edge that runs through those of the source may be missing. Each takes the nearest pixel, as far as the functions show it.
HRESULT FunctionRasterDataset::fillEdges(IPnt* topLeft, IRaster* asking, IPixelBlock* block) {
    const BlockShape shape = shapeOf(block);
    ComPtr<IRaster> nearest;
    ComPtr<IPixelBlock> pixels;
    const auto isWhole = [&](int32_t band) {
        const PixelPlane plane = planeOf(block, band);
        return MaskBits::isFull(plane.mask, 0, plane.count());
    };
    if (std::ranges::all_of(std::views::iota(0, shape.planes), isWhole)) return S_OK;
    RETURN_IF_FAILED(CloneAs(asking, &nearest));
    RETURN_IF_FAILED(nearest->put_ResampleMethod(rstResampleNearest));
    RETURN_IF_FAILED(makeBlock(shape.planes, shape.width, shape.height, shape.type, pixels));
    RETURN_IF_FAILED(ReadRasterBlock(topLeft, nearest.get(), pixels.get()));
    for (int32_t band = 0; band < shape.planes; ++band) {
        const PixelPlane from = planeOf(pixels.get(), band), to = planeOf(block, band);
        const size_t size = size_t(bytesPerPixel(from.type)) * size_t(from.values);
        for (size_t i = 0; i < from.count(); ++i)
            if (from.isValid(i) && !to.isValid(i)) std::memcpy(to.as<uint8_t>() + i * size, from.as<uint8_t>() + i * size, size);
        std::copy_n(from.mask, from.maskBytes(), to.mask);
    }
    return S_OK;
}

HRESULT FunctionRasterDataset::LookAtPixels(IRaster* asking, NativePixels& pixels, WKSEnvelope& place, ComPtr<IGeodataXform>& xform) {
    const ComputingLock::Guard guard(computing);
    if (!guard) return E_UNEXPECTED;
    RETURN_IF_FAILED(Ready());
    return guarded([&]() -> HRESULT {
        AskingRaster on, all;
        std::vector<int32_t> indexes;
        ComPtr<ISpatialReference> map;
        const auto raster = query<IRaster2>(asking);
        RETURN_IF_FAILED(on.Look(asking));
        RETURN_IF_FAILED(findBands(on, indexes));
        if (!source) findSource();
        if (!source->raster || imageCoordinates || !raster || !isProjected(raster.get(), this)) return S_FALSE;
        query<IRasterProps>(asking)->get_SpatialReference(&map);
        if (FAILED(showSource(map.get()))) return S_FALSE;
        xform = source->toMap;

        RETURN_IF_FAILED(all.Look(source->raster.get()));
        if (auto* const stored = dynamic_cast<StoredRasterDataset*>(source->dataset.get()))
            RETURN_IF_FAILED(stored->LookAtPixels(all, pixels, place));
        else {
            pixels.width = all.columns;
            pixels.height = all.rows;
            place = all.extent;
        }
        pixels.type = pixelType;
        const auto findGrid = [find = pixels.findGrid, columns = pixels.width, rows = pixels.height](int32_t level) {
            return find ? find(level) : LevelGrid::Stretched(columns, rows, level);
        };
        const WKSPoint cell{(place.xmax - place.xmin) / pixels.width, (place.ymax - place.ymin) / pixels.height};
        pixels.read = [this, indexes, findGrid, cell, corner = WKSPoint{place.xmin, place.ymax}, cells = source->grid,
                       slice = slices() ? on.Definition() : nullptr](int32_t column, int32_t row, int32_t level,
                                                                     IPixelBlock* block) -> HRESULT {
            const ComputingLock::Guard guard(computing);
            if (!guard) return E_UNEXPECTED;
            RETURN_IF_FAILED(Ready());
            ComPtr<IPnt> topLeft;
            RETURN_IF_FAILED(rasterobject::makePnt(column, row, topLeft));
            RETURN_IF_FAILED(layOn(findGrid(level), corner, cell, cells.get()));
            if (slice) RETURN_IF_FAILED(query<IMultidimensionalRaster>(cells)->putref_MultidimensionalDefinition(slice.get()));
            return readMasked(topLeft.get(), cells.get(), indexes, block);
        };
        return S_OK;
    });
}

HRESULT FunctionRasterDataset::ReadNativeBlock(int32_t blockColumn, int32_t blockRow, int32_t level, std::span<const int32_t> bandIndexes,
                                               IPixelBlock* block) {
    RETURN_IF_FAILED(Ready());
    ComPtr<IPnt> corner;
    RETURN_IF_FAILED(rasterobject::makePnt(double(blockColumn) * blockWidth, double(blockRow) * blockHeight, corner));
    return ReadNative(corner.get(), level, bandIndexes, block);
}

HRESULT FunctionRasterDataset::ReadPyramidBlock(IPnt* topLeft, int32_t level, IRaster* asking, IPixelBlock* block) {
    if (!topLeft || !asking || !block) return E_INVALIDARG;
    const ComputingLock::Guard guard(computing);
    if (!guard) return E_UNEXPECTED;
    RETURN_IF_FAILED(Ready());
    return guarded([&]() -> HRESULT {
        AskingRaster wanted;
        std::vector<int32_t> indexes;
        RETURN_IF_FAILED(wanted.Look(asking));
        RETURN_IF_FAILED(findBands(wanted, indexes));
        ComPtr<IRaster> on;
        RETURN_IF_FAILED(nativeGrid(level, &on));
        if (const auto cube = slices() ? query<IMultidimensionalRaster>(on) : nullptr)
            RETURN_IF_FAILED(cube->putref_MultidimensionalDefinition(wanted.Definition().get()));
        return indexes.empty() ? S_OK : ReadNative(topLeft, level, indexes, block);
    });
}

HRESULT FunctionRasterDataset::ReadBlock(int32_t blockColumn, int32_t blockRow, int32_t level, IPixelBlock* block) {
    RETURN_IF_FAILED(Ready());
    return guarded([&] {
        std::vector<int32_t> all(static_cast<size_t>(bandCount));
        for (size_t i = 0; i < all.size(); ++i) all[i] = int32_t(i);
        return ReadNativeBlock(blockColumn, blockRow, level, all, block);
    });
}

HRESULT FunctionRasterDataset::get_IsEditable(VARIANT_BOOL* editable) { return answer(VARIANT_FALSE, editable); }
HRESULT FunctionRasterDataset::WriteRasterBlock(IPnt*, IRaster*, int32_t, IPixelBlock*) { return STG_E_ACCESSDENIED; }

}
