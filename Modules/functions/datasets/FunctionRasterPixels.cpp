// Reading computed pixels for rasters and bands.
#include "Modules/functions/datasets/FunctionRasterDataset.h"
#include <algorithm>
#include <array>
#include "Modules/functions/pixels/PointFunction.h"
#include "Modules/functions/sources/BandwiseFunction.h"
#include "Modules/functions/sources/ConcurrentFunction.h"
#include "Modules/raster/PixelStore.h"
#include "Modules/raster/Raster.h"
#include "objects/property/ValueObject.h"
#include "pixelops/pixelops.h"
#include "raster/BasicRasterHelpers.h"
#include "util/SpatialReferences.h"

// Computes the pixels of a dataset whose content is a raster function. ReadRasterBlock serves a
// raster with its own cells and bands; the native, block and pyramid reads use the output's grid
// or a coarser level and meet in ReadNative. These paths end in read, which runs the function and
// clips, except where ReadRasterBlock hands over to a resampler or a concurrent reader.
// GetNativePixels instead follows point operations down to stored pixels and returns a callback
// that computes in their cells. The kept block, grid and source are shared between calls, so they
// are used under the computing lock, after EnsureBound.
inline namespace tessarin {

using rasterobject::BlockShape, rasterobject::pixelAt, rasterobject::reuseBlock, rasterobject::shapeOf;

namespace {

// Whether a raster returns pixels at their positions in this spatial reference, or transforms them only by projections.
bool isProjected(IRaster2* raster, ISpatialReference* mapReference) {
    ComPtr<IGeodataXform> xform, firstXform;
    ComPtr<ISpatialReference> reference;
    VARIANT_BOOL identity = VARIANT_FALSE;
    int32_t count = 0;
    raster->get_GeodataXform(&xform);
    // Without a chain, the transformation itself is the one that must be an identity.
    firstXform = xform;
    const auto chain = query<IXformChain>(xform);
    if (chain) chain->get_Count(&count);
    // Runs backwards so that firstXform ends as item 0, the only one allowed not to be a
    // projection. A chain of identity, projection, projection passes; identity followed by another
    // kind of transformation returns false at i = 1.
    for (int32_t i = count - 1; i >= 0; --i) {
        firstXform.reset();
        chain->get_Item(i, &firstXform);
        if (i > 0 && !query<IProjectionXform>(firstXform)) return false;
    }
    // An item that could not be fetched leaves firstXform null, which counts as not projected.
    if (!firstXform || FAILED(firstXform->get_IsIdentity(&identity)) || !identity) return false;
    firstXform->get_SpatialReference(&reference);
    return HasSameCoordinates(reference.get(), mapReference);
}

bool hasSameReference(IGeoDataset* first, IGeoDataset* second) {
    ComPtr<ISpatialReference> firstReference, secondReference;
    first->get_SpatialReference(&firstReference);
    second->get_SpatialReference(&secondReference);
    return IsSameSpatialReference(firstReference.get(), secondReference.get());
}

// Compares extents and cell counts exactly, without a tolerance. Two bands whose corners differ
// only by rounding therefore have different cells.
bool hasSameCells(IRasterBand* first, IRasterBand* second) {
    const auto firstDataset = query<IGeoDataset>(first), secondDataset = query<IGeoDataset>(second);
    if (!firstDataset || !secondDataset || !hasSameReference(firstDataset.get(), secondDataset.get())) return false;
    const auto cellsOf = [](IRasterBand* band) {
        ComPtr<IEnvelope> extent;
        int32_t columns = 0, rows = 0;
        if (const auto grid = query<IRasterProps>(band)) {
            grid->get_Extent(&extent);
            grid->get_Width(&columns);
            grid->get_Height(&rows);
        }
        const WKSEnvelope box = rasterobject::cornersOf(extent.get());
        return std::array{box.xmin, box.ymin, box.xmax, box.ymax, double(columns), double(rows)};
    };
    return cellsOf(first) == cellsOf(second);
}

// The input dataset of a function that is a point operation. If several stored datasets have the same cells, the first one.
ComPtr<IRasterDataset> inputOf(IRasterFunction* function) {
    ComPtr<IUnknown> input;
    ComPtr<IRasterBand> firstBand;
    ComPtr<IRasterDataset> dataset;
    ComPtr<ISpatialReference> mapReference;
    int32_t count = 0;
    const auto pointFunction = query<IPointFunction>(function);
    if (!pointFunction || FAILED(pointFunction->get_InputRaster(&input))) return {};
    const auto bands = query<IRasterBandCollection>(input);
    if (bands) bands->get_Count(&count);
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IRasterBand> band;
        ComPtr<IRasterDataset> bandDataset;
        if (FAILED(bands->Item(i, &band)) || FAILED(band->get_RasterDataset(&bandDataset))) return {};
        if (i == 0) {
            firstBand = band;
            dataset = bandDataset;
        }
        const bool isStored = bool(query<INativeRasterDataset>(dataset));
        // Each band is compared with the first one only. Bands of the same dataset object need no
        // further test; bands of different datasets pass only if the first dataset is stored and
        // the cells are equal, since the first dataset then represents the position of all of
        // them.
        if (!sameObject(bandDataset.get(), dataset.get()) && !(isStored && hasSameCells(firstBand.get(), band.get()))) return {};
    }
    const auto raster = query<IRaster2>(input);
    const auto geoDataset = query<IGeoDataset>(dataset);
    if (geoDataset) geoDataset->get_SpatialReference(&mapReference);
    return raster && geoDataset && isProjected(raster.get(), mapReference.get()) ? dataset : nullptr;
}

// Pixels of up to four bits use a byte each, in which functions may set all bits.
void limitToBits(IPixelBlock* block) {
    for (int32_t i = 0; i < shapeOf(block).planes; ++i) {
        const PixelPlane plane = planeOf(block, i);
        if (!plane || plane.type >= rstPixelU8) return;
        // The type value is the exponent of the bit count. Type 2 has 1 << 2 = 4 bits, so the
        // largest value is (1 << 4) - 1 = 15 and a byte of 255 becomes 15.
        const uint8_t largest = uint8_t((1 << (1 << plane.type)) - 1);
        for (uint8_t& pixel : std::span(plane.as<uint8_t>(), plane.count())) pixel = std::min(pixel, largest);
    }
}

}

// Most functions compute all their bands at once. They read into the block itself if it has these bands and the output's pixel type.
HRESULT FunctionRasterDataset::read(IPnt* topLeft, IRaster* outputGrid, std::span<const int32_t> bandIndexes, IPixelBlock* block) {
    BlockShape shape = shapeOf(block);
    if (shape.planes != int32_t(bandIndexes.size())) return E_INVALIDARG;
    bool isWhole = shape.planes == bandCount && shape.type == pixelType;
    // The order counts as well. With three bands, {0, 1, 2} is read in place, while {2, 1, 0} and
    // {0, 1} take the way through wholeBlock.
    for (int32_t i = 0; isWhole && i < bandCount; ++i) isWhole = bandIndexes[size_t(i)] == i;
    if (isWhole) {
        RETURN_IF_FAILED(content->function->Read(topLeft, outputGrid, block));
        limitToBits(block);
        return clip(topLeft, outputGrid, block);
    }

    const auto bandwise = query<IBandwiseFunction>(content->function);
    // A bandwise function computes just the requested bands, so its block keeps the requested
    // number of planes. Other functions need room for every band of the output.
    if (!bandwise) shape.planes = bandCount;
    shape.type = pixelType;
    RETURN_IF_FAILED(reuseBlock(shape, wholeBlock));
    Variant noData;
    GetNoDataValue(noData.Out());
    // The block is reused, so pixels that the function leaves untouched would otherwise show
    // values of an earlier request.
    RETURN_IF_FAILED(::Clear(noData, query<IPixelBlock3>(wholeBlock).get()));  // as rasters do with their own blocks
    RETURN_IF_FAILED(bandwise ? bandwise->ReadBands(topLeft, outputGrid, bandIndexes, wholeBlock.get())
                              : content->function->Read(topLeft, outputGrid, wholeBlock.get()));
    limitToBits(wholeBlock.get());
    for (size_t i = 0; i < bandIndexes.size(); ++i) {
        // A bandwise function has already put the requested bands in order. From others, the plane
        // is picked by band: for {2, 0}, plane 0 of the block is copied from plane 2 of wholeBlock
        // and plane 1 from plane 0.
        const PixelPlane from = planeOf(wholeBlock.get(), bandwise ? int32_t(i) : bandIndexes[i]), to = planeOf(block, int32_t(i));
        if (!from || !to) return E_INVALIDARG;
        // Both planes have equally many pixels, since wholeBlock took its width and height from
        // the block. Only the type may differ.
        RETURN_IF_FAILED(Convert(from.data, to.data, from.type, to.type, int32_t(from.count()), 0, from.values, to.values));
        // A computed plane without a mask has no missing pixels, so all bits of the target mask
        // are set; otherwise bits from before the call would remain.
        if (to.mask && from.mask) std::copy_n(from.mask, from.maskBytes(), to.mask);
        else if (to.mask) std::fill_n(to.mask, to.maskBytes(), uint8_t(0xFF));
    }
    return clip(topLeft, outputGrid, block);
}

// Functions that read neighbouring pixels also return values outside their raster, which the next function would treat as pixels. In other
// spatial references, clipping takes nearly as long as reading a band, and most functions do not need it.
HRESULT FunctionRasterDataset::clip(IPnt* topLeft, IRaster* outputGrid, IPixelBlock* block) {
    ComPtr<ISpatialReference> reference;
    if (const auto props = query<IRasterProps>(outputGrid)) props->get_SpatialReference(&reference);
    const bool isKnown = IsValidSpatialReference(spatialReference.get());
    // If only one of the two spatial references is known, the area cannot be related to the grid
    // and the block stays as it is. If neither is known, they count as the same.
    if (isKnown != IsValidSpatialReference(reference.get())) return S_OK;
    const bool isSameReference = !isKnown || IsSameSpatialReference(spatialReference.get(), reference.get());
    return isSameReference || !query<IPointFunction>(content->function) ? area.clip(true, topLeft, outputGrid, block) : S_OK;
}

// Whether some values must be masked before resampling, which would mix them into others: those that the function masks, or a NoData value
// of the raster that the function does not know.
bool FunctionRasterDataset::masksByValue(const RasterRequest& request, std::span<const int32_t> bandIndexes) const {
    if (request.method == rstResampleNearest) return false;
    if (query<IValueMaskFunction>(content->function)) return true;
    Variant outputNoData;
    output->get_NoData(outputNoData.Out());
    // NoData of the raster is looked up by position in the request, that of the output by band
    // index. If the raster has 0 and the output band -9999 or none, the result is true; if both
    // have 0, the function already knows the value.
    for (size_t i = 0; request.NoData().vt != VT_EMPTY && i < bandIndexes.size(); ++i) {
        Variant bandNoData, rasterNoData;
        GetNoDataElement(outputNoData, bandIndexes[i], bandNoData);
        GetNoDataElement(request.NoData(), int32_t(i), rasterNoData);
        if (rasterNoData.IsNumeric() && !(bandNoData.IsNumeric() && double(bandNoData) == double(rasterNoData))) return true;
    }
    return false;
}

// The raster's transformer if its cells are not those of the output, otherwise null. Also null if only one of the two is in image space.
ComPtr<IRasterXformer> FunctionRasterDataset::findResampler(IPnt* topLeft, IRaster* raster, IPixelBlock* block) {
    ComPtr<IRasterXformer> xformer;
    ComPtr<ISpatialReference> reference;
    WKSPoint corner;
    std::vector<WKSPoint> corners;
    const auto raster2 = query<IRaster2>(raster);
    if (!raster2 || FAILED(topLeft->QueryCoords(&corner.x, &corner.y))) return nullptr;
    if (const auto props = query<IRasterProps>(raster)) props->get_SpatialReference(&reference);
    if (bool(query<IImageCoordinateSystem>(reference)) != ImageCells().has_value()) return nullptr;
    raster2->get_RasterXformer(&xformer);
    VARIANT_BOOL isIdentity = VARIANT_TRUE;  // in other spatial references, the transformer itself finds cells that need no resampling
    // Without a usable source the result is S_FALSE, isIdentity stays true and the decision is
    // left to the cell finder below.
    if (prepareSource(raster2.get()) == S_OK) source->toMap->get_IsIdentity(&isIdentity);
    if (!isIdentity) return xformer;
    const auto finder = query<INativeCellFinder>(xformer);
    const BlockShape shape = shapeOf(block);
    // A transformer that cannot look for cells counts as aligned, so the function is then read
    // directly. If it can, a failed search for the block's corners means that the cells differ and
    // resampling is needed.
    const bool isAligned = !finder
                           || SUCCEEDED(finder->FindCorners(pixelAt(corner.x), pixelAt(corner.y), shape.width, shape.height, corners));
    return isAligned ? nullptr : xformer;
}

// Chooses one of three ways while holding the lock: a resampler if values must be masked before
// they are mixed, a concurrent reader if the function offers one, or else read. The first two run
// after the lock is released, so that other threads can compute meanwhile.
HRESULT FunctionRasterDataset::ReadRasterBlock(IPnt* topLeft, IRaster* raster, IPixelBlock* block) {
    if (!topLeft || !raster || !block) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        RasterRequest request;
        std::vector<int32_t> indexes;
        IConcurrentFunction::Reader reader;
        ComPtr<IRasterXformer> resampler;
        {
            const ComputingLock::Guard guard(computing);
            if (!guard) return E_UNEXPECTED;
            RETURN_IF_FAILED(EnsureBound());
            RETURN_IF_FAILED(request.ReadFrom(raster));
            RETURN_IF_FAILED(request.FindBands(bands, indexes));
            // None of the requested bands exists here, so the block is left unchanged and the call
            // still succeeds.
            if (indexes.empty()) return S_OK;
            const BlockShape shape = shapeOf(block);
            // A concurrent reader writes straight into the caller's block, without the conversion
            // and band selection that read does. So it is used only if the block has the output's
            // pixel type and one plane for each requested band.
            const bool isPlain = shape.type == pixelType && shape.planes == int32_t(indexes.size());
            if (masksByValue(request, indexes)) resampler = findResampler(topLeft, raster, block);
            if (const auto concurrent = isPlain ? query<IConcurrentFunction>(content->function) : nullptr) reader = concurrent->GetReader();
            if (!resampler && !reader) RETURN_IF_FAILED(read(topLeft, raster, indexes, block));
        }
        if (resampler) {  // cells are masked before they are resampled
            RETURN_IF_FAILED(resampler->Read(topLeft, block));
            // The lock was released for resampling and is taken again for clip and fillEdges,
            // which use state of the dataset.
            const ComputingLock::Guard guard(computing);
            if (!guard) return E_UNEXPECTED;
            RETURN_IF_FAILED(clip(topLeft, raster, block));
            return hasCutCells && !isArea(request.method) ? fillEdges(topLeft, raster, block) : S_OK;
        }
        if (reader) RETURN_IF_FAILED(reader(topLeft, raster, indexes, block));
        // Masks pixels equal to the requesting raster's own NoData value, whether they came from
        // read or from the concurrent reader.
        return request.NoData().vt == VT_EMPTY ? S_OK : Mask(request.NoData(), query<IPixelBlock3>(block).get());
    });
}

// The cells of the output in image space, or nothing if the dataset does not use image coordinates
// or the setup fails. Only a success is kept in image, so a failed setup is tried again at the
// next call.
std::optional<FunctionRasterDataset::Cells> FunctionRasterDataset::ImageCells() {
    if (!imageCoordinates) return {};
    const ComputingLock::Guard guard(computing);
    if (!guard) return {};
    if (image) return image;
    const auto helper = createObject<IImageCoordinateSystemHelper>(CLSID_ImageCoordinateSystemHelper);
    const auto xform = createObject<IGeodataXform>(CLSID_IdentityXform);
    ComPtr<ISpatialReference> reference;
    ComPtr<IEnvelope> imageExtent;
    ComPtr<IPnt> cellSize;
    WKSPoint cell;
    if (!helper || !xform || FAILED(helper->putref_RasterDataset(static_cast<IRasterDataset3*>(this)))) return {};
    helper->get_SpatialReference(&reference);
    const auto system = query<IImageCoordinateSystem>(reference);
    if (!system || FAILED(system->get_Extent(&imageExtent)) || FAILED(system->get_CellSize(&cellSize)) ||
        FAILED(cellSize->QueryCoords(&cell.x, &cell.y)))
        return {};
    xform->putref_SpatialReference(reference.get());
    const WKSEnvelope box = rasterobject::cornersOf(imageExtent.get());
    // Half a cell is added before the fraction is dropped. A division that yields 999.9998 thus
    // gives 1000 cells instead of 999.
    const auto count = [](double length, double size) { return saturated<int32_t>(length / size + 0.5); };
    return image = Cells{xform, imageExtent, count(box.xmax - box.xmin, cell.x), count(box.ymax - box.ymin, cell.y)};
}

// The result is assigned only when every property has been set. After a failure the caller still
// has its previous raster, never a half-prepared one.
HRESULT FunctionRasterDataset::makeGrid(const Cells& cells, ComPtr<IRaster>& result) {
    ComPtr<IRaster> newGrid;
    // The dataset itself keeps such a raster in grid. A reference back to the dataset would form a
    // cycle, and neither of them would ever be released.
    RETURN_IF_FAILED(BasicRasterDataset::CreateRaster(0, 0, &newGrid));  // without bands, which would keep a reference to this dataset
    const auto raster2 = query<IRaster2>(newGrid);
    const auto properties = query<IRasterProps>(newGrid);
    if (!raster2 || !properties) return E_NOINTERFACE;
    RETURN_IF_FAILED(raster2->put_GeodataXform(cells.xform.get()));
    RETURN_IF_FAILED(properties->put_Extent(cells.extent.get()));
    RETURN_IF_FAILED(properties->put_Width(cells.width));
    RETURN_IF_FAILED(properties->put_Height(cells.height));
    result = newGrid;
    return S_OK;
}

// The grid of the output itself, or of a coarser level of it.
HRESULT FunctionRasterDataset::nativeGrid(int32_t level, IRaster** result) {
    if (level < 0 || level > 30) return E_INVALIDARG;
    // Only one level is kept, so reads that alternate between two levels build the raster anew
    // each time.
    if (level != gridLevel) {
        Cells cells = ImageCells().value_or(Cells{geodataXform, extent, width, height});
        // The extent stays that of the full output while the counts shrink, so each cell of a
        // coarser level covers more ground.
        cells.width = levelSize(cells.width, level);
        cells.height = levelSize(cells.height, level);
        RETURN_IF_FAILED(makeGrid(cells, grid));
        // Set after makeGrid has succeeded, so that gridLevel and grid still belong together if it
        // fails.
        gridLevel = level;
    }
    return grid.copyTo(result);
}

// The position is in pixels of the given level, not of the full output. The lock is held to the
// end because the level's raster and the function's block are shared.
HRESULT FunctionRasterDataset::ReadNative(IPnt* topLeft, int32_t level, std::span<const int32_t> bandIndexes, IPixelBlock* block) {
    if (!topLeft || !block) return E_INVALIDARG;
    const ComputingLock::Guard guard(computing);
    if (!guard) return E_UNEXPECTED;
    RETURN_IF_FAILED(EnsureBound());
    return guarded([&]() -> HRESULT {
        ComPtr<IRaster> levelGrid;
        RETURN_IF_FAILED(nativeGrid(level, &levelGrid));
        return readMasked(topLeft, levelGrid.get(), bandIndexes, block);
    });
}

HRESULT FunctionRasterDataset::readMasked(IPnt* topLeft, IRaster* outputGrid, std::span<const int32_t> bandIndexes, IPixelBlock* block) {
    RETURN_IF_FAILED(read(topLeft, outputGrid, bandIndexes, block));
    for (size_t i = 0; i < bandIndexes.size(); ++i) {
        const PixelPlane plane = planeOf(block, int32_t(i));
        // Bands beyond the end of the list have no NoData value and are not masked.
        const Variant noData = bandIndexes[i] < noDataValues.Count() ? noDataValues[bandIndexes[i]] : Variant();
        if (plane && !noData.IsEmpty()) RETURN_IF_FAILED(Mask(plane.mask, plane.data, plane.type, noData, int32_t(plane.count())));
    }
    return S_OK;
}

// Follows a chain of point operations down to the stored pixels.
HRESULT FunctionRasterDataset::findSource() {
    // Set before the search, so that a fruitless search is remembered too: prepareSource searches
    // only while source has no value.
    source.emplace();
    ComPtr<IRasterDataset> dataset;
    bool isClipped = false;
    // For a function on a function dataset on a stored dataset, the first pass finds the function
    // dataset and goes on with its function; the second finds the stored one, which has no
    // function, and the loop ends. A null from inputOf ends it as well.
    for (ComPtr<IRasterFunction> function = content->function; function;) {
        isClipped |= bool(query<IClippingFunction>(function));
        dataset = inputOf(function.get());
        function.reset();
        if (const auto functionDataset = query<IFunctionRasterDataset>(dataset)) functionDataset->get_Function(&function);
    }
    source->dataset = dynamic_cast<StoredRasterDataset*>(dataset.get());
    if (!source->dataset) return S_FALSE;
    // Clipping in another spatial reference than that of the stored pixels can run through the
    // middle of their cells. ReadRasterBlock then fills the edges after resampling. The flag is
    // only ever set here, not cleared.
    hasCutCells |= isClipped && !hasSameReference(this, source->dataset.get());
    return source->dataset->CreateFullRaster(&source->raster);
}

// Sets up the source in the spatial reference of the requesting raster. S_FALSE: there is no source, or the raster does not use map
// coordinates.
HRESULT FunctionRasterDataset::prepareSource(IRaster2* raster) {
    if (!source) RETURN_IF_FAILED(findSource());
    if (!source->raster || imageCoordinates || !isProjected(raster, spatialReference.get())) return S_FALSE;
    ComPtr<ISpatialReference> mapReference;
    query<IRasterProps>(raster)->get_SpatialReference(&mapReference);
    // Compares the objects, not their content. The same spatial reference object reuses the
    // transformation; a different one sets it up again, even if it is equal.
    if (source->mapReference.get() == mapReference.get()) return S_OK;
    ComPtr<IRaster> rasterCopy;
    // The spatial reference is changed on a copy, since GetNativePixels still reads its request
    // from source->raster as it was created.
    RETURN_IF_FAILED(CloneAs(source->raster.get(), &rasterCopy));
    const auto props = query<IRasterProps>(rasterCopy);
    RETURN_IF_FAILED(props->put_Extent(extent.get()));  // the rest of the source may be outside the area of the spatial reference
    RETURN_IF_FAILED(props->put_SpatialReference(mapReference.get()));
    RETURN_IF_FAILED(query<IRaster2>(rasterCopy)->get_GeodataXform(&source->toMap));
    // Remembered last, so that a failure above does not make the next call take an unfinished
    // transformation for a ready one.
    source->mapReference = mapReference;
    return S_OK;
}

// Where an edge cuts through cells of the source, cells next to it may be missing. They get the nearest pixel, if the functions return it.
HRESULT FunctionRasterDataset::fillEdges(IPnt* topLeft, IRaster* raster, IPixelBlock* block) {
    const BlockShape shape = shapeOf(block);
    ComPtr<IRaster> nearestRaster;
    ComPtr<IPixelBlock> pixels;
    // Counted over all planes in 64 bits. A block of 256 x 256 with 3 planes has 196608 pixels; if
    // 196600 are valid, 8 are missing and the second request is needed.
    int64_t missingCount = int64_t(shape.width) * shape.height * shape.planes;
    for (int32_t i = 0; i < shape.planes; ++i) missingCount -= BitMask(block, i).CountValidBits64();
    if (missingCount == 0) return S_OK;
    // The method is changed on a copy, so the caller's raster keeps its own.
    RETURN_IF_FAILED(CloneAs(raster, &nearestRaster));
    RETURN_IF_FAILED(nearestRaster->put_ResampleMethod(rstResampleNearest));
    RETURN_IF_FAILED(makeBlock(shape.planes, shape.width, shape.height, shape.type, pixels));
    RETURN_IF_FAILED(ReadRasterBlock(topLeft, nearestRaster.get(), pixels.get()));
    // A pixel that the functions do not return with nearest lies outside their area, so a value
    // that resampling spread there is dropped.
    for (int32_t i = 0; i < shape.planes; ++i) BitMask(block, i).Intersect(BitMask(pixels.get(), i), 0, 0, 0, 0, shape.width, shape.height);
    // The resampled pixels are laid over the nearest ones. Where the block has a valid pixel it
    // wins, and where it has none the nearest pixel remains. The result is then copied back into
    // the caller's block.
    RETURN_IF_FAILED(Mosaic(0, 0, rstMosaicLast, nullptr, block, pixels.get()));
    return ::Copy(0, 0, pixels.get(), block);
}

// Gives the caller the stored pixels' levels and cells together with a reader that returns
// computed values in them. S_FALSE means that there is no such source and the raster has to be
// read in another way.
HRESULT FunctionRasterDataset::GetNativePixels(IRaster* raster, NativePixels& pixels, WKSEnvelope& box, ComPtr<IGeodataXform>& xform) {
    const ComputingLock::Guard guard(computing);
    if (!guard) return E_UNEXPECTED;
    RETURN_IF_FAILED(EnsureBound());
    return guarded([&]() -> HRESULT {
        RasterRequest request, sourceRequest;
        std::vector<int32_t> indexes;
        RETURN_IF_FAILED(request.ReadFrom(raster));
        RETURN_IF_FAILED(request.FindBands(bands, indexes));
        if (prepareSource(query<IRaster2>(raster).get()) != S_OK) return S_FALSE;
        RETURN_IF_FAILED(sourceRequest.ReadFrom(source->raster.get()));
        RETURN_IF_FAILED(source->dataset->GetNativePixels(sourceRequest, pixels, box));
        // If the grid of the coarsest level found does not lie within the stored pixels, its outer
        // cells are cut by the edge, and later resampled reads have to fill them.
        hasCutCells |= !pixels.findGrid(pixels.findLevel(30)).IsWithin(pixels.width, pixels.height);
        xform = source->toMap;
        ComPtr<IGeodataXform> georef;
        RETURN_IF_FAILED(source->dataset->get_GeodataXform(&georef));
        // Rows count downwards, so the origin is the upper left corner with ymax. The cell size is
        // that of the stored pixels at full resolution.
        const WKSPoint corner{box.xmin, box.ymax},
                       cell{(box.xmax - box.xmin) / pixels.width, (box.ymax - box.ymin) / pixels.height};
        pixels.type = pixelType;
        // Replaces the reader of the stored dataset, whose findGrid is copied first. The lambda
        // holds this as a plain pointer, so the dataset must outlive the pixels it was given to.
        pixels.read = [this, indexes, georef, corner, cell, findGrid = pixels.findGrid,
                       slice = cubeInfo() ? request.Definition() : nullptr](
                          int32_t column, int32_t row, int32_t level, IPixelBlock* block) -> HRESULT {
            // The callback runs after GetNativePixels has returned and released its lock, possibly
            // on another thread.
            const ComputingLock::Guard guard(computing);
            if (!guard) return E_UNEXPECTED;
            RETURN_IF_FAILED(EnsureBound());
            ComPtr<IPnt> topLeft;
            ComPtr<IRaster> outputGrid;
            const LevelGrid cells = findGrid(level);
            // Offsets and cell sizes of a level are in stored pixels. With corner.x = 1000, cell.x
            // = 10, cells.x = 4, a width of 50 and a cellWidth of 2, left is 1040 and right is
            // 1040 + 50 * 2 * 10 = 2040.
            const double left = corner.x + cells.x * cell.x, right = left + cells.width * cells.cellWidth * cell.x,
                         top = corner.y - cells.y * cell.y, bottom = top - cells.height * cells.cellHeight * cell.y;
            RETURN_IF_FAILED(makeGrid({georef, makeEnvelope(left, bottom, right, top, nullptr), cells.width, cells.height}, outputGrid));
            RETURN_IF_FAILED(rasterobject::makePnt(column, row, topLeft));
            if (slice) RETURN_IF_FAILED(query<IMultidimensionalRaster>(outputGrid)->putref_MultidimensionalDefinition(slice.get()));
            return readMasked(topLeft.get(), outputGrid.get(), indexes, block);
        };
        return S_OK;
    });
}

HRESULT FunctionRasterDataset::ReadNativeBlock(int32_t blockColumn, int32_t blockRow, int32_t level, std::span<const int32_t> bandIndexes,
                                               IPixelBlock* block) {
    RETURN_IF_FAILED(EnsureBound());
    ComPtr<IPnt> corner;
    // Multiplied as double, because the position can exceed int32_t: column 70000 with blocks
    // 32768 wide starts at 2293760000.
    RETURN_IF_FAILED(rasterobject::makePnt(double(blockColumn) * blockWidth, double(blockRow) * blockHeight, corner));
    return ReadNative(corner.get(), level, bandIndexes, block);
}

// Reads from a level of the output's grid; the raster supplies only the bands and, for
// multidimensional data, the slice.
HRESULT FunctionRasterDataset::ReadPyramidBlock(IPnt* topLeft, int32_t level, IRaster* raster, IPixelBlock* block) {
    if (!topLeft || !raster || !block) return E_INVALIDARG;
    const ComputingLock::Guard guard(computing);
    if (!guard) return E_UNEXPECTED;
    RETURN_IF_FAILED(EnsureBound());
    return guarded([&]() -> HRESULT {
        RasterRequest request;
        std::vector<int32_t> indexes;
        RETURN_IF_FAILED(request.ReadFrom(raster));
        RETURN_IF_FAILED(request.FindBands(bands, indexes));
        ComPtr<IRaster> levelGrid;
        // This is the same object that nativeGrid returns again inside ReadNative, which is how
        // the slice set on it reaches the function. The lock must be held across both steps, or
        // another thread could switch the level or slice in between.
        RETURN_IF_FAILED(nativeGrid(level, &levelGrid));
        if (const auto cube = cubeInfo() ? query<IMultidimensionalRaster>(levelGrid) : nullptr)
            RETURN_IF_FAILED(cube->putref_MultidimensionalDefinition(request.Definition().get()));
        return indexes.empty() ? S_OK : ReadNative(topLeft, level, indexes, block);
    });
}

HRESULT FunctionRasterDataset::ReadBlock(int32_t blockColumn, int32_t blockRow, int32_t level, IPixelBlock* block) {
    // Needed before bandCount is used for the list of bands.
    RETURN_IF_FAILED(EnsureBound());
    return guarded([&] {
        std::vector<int32_t> bandIndexes(static_cast<size_t>(bandCount));
        // All bands in their order let read compute directly into the block if its pixel type
        // fits.
        for (size_t i = 0; i < bandIndexes.size(); ++i) bandIndexes[i] = int32_t(i);
        return ReadNativeBlock(blockColumn, blockRow, level, bandIndexes, block);
    });
}

HRESULT FunctionRasterDataset::get_IsEditable(VARIANT_BOOL* editable) { return answer(VARIANT_FALSE, editable); }
// The pixels are results of a function, so writing is refused whatever the arguments are.
HRESULT FunctionRasterDataset::WriteRasterBlock(IPnt*, IRaster*, int32_t, IPixelBlock*) { return STG_E_ACCESSDENIED; }

}
