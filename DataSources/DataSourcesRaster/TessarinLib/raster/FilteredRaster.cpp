/*
 * Reads raster pixels through an optional pixel filter and converts between map and pixel
 * positions. Read calls EvaluateSelf and then ReadBasic, either directly or through ReadFiltered,
 * which enlarges the block for the filter's kernel and crops the result. GetPixelValue, Sample and
 * GetZ take single, unfiltered values from one small cached block, which a revision counter shared
 * by all rasters outdates after edits. Cell size and filter setup are prepared on demand and then
 * kept, so a change of what they derive from has to be followed by Invalidate.
 */
#include "raster/FilteredRaster.h"
#include <algorithm>
#include <atomic>
#include <cmath>
#include "pixelops/copying.h"
#include "pixelops/masking.h"
#include "raster/BasicRasterHelpers.h"
#include "util/SpatialReferences.h"

inline namespace tessarin {

using namespace rasterobject;

// A constructor cannot return an HRESULT. If the point cannot be created it stays null, and
// ReadFiltered and ReadCache report E_OUTOFMEMORY when they need it.
FilteredRaster::FilteredRaster() : geodataXform(makeIdentityXform()) { HxCreateInstance(CLSID_Pnt, scratchPnt); }

FilteredRaster::~FilteredRaster() = default;

// Has nothing to do here. Methods such as Read, UpdatePixelMapXform and GetPixelValue call it
// before they use the raster's state, and return its error if it fails.
HRESULT FilteredRaster::EvaluateSelf() { return S_OK; }
HRESULT FilteredRaster::InitializeXformer() { return S_OK; }

// Reading

HRESULT FilteredRaster::Read(IPnt* topLeft, IPixelBlock* block) {
    return guarded([&]() -> HRESULT {
        if (!topLeft || !block) return E_INVALIDARG;
        RETURN_IF_FAILED(EvaluateSelf());
        return pixelFilter ? ReadFiltered(topLeft, block) : ReadBasic(topLeft, block);
    });
}

// Reads unfiltered pixels with ReadBasic, filters them in place and masks NoData in the result. A
// kernel larger than one pixel needs neighbours outside the block, so the work is then done in
// filterBlock and only the middle is copied to the caller's block.
HRESULT FilteredRaster::ReadFiltered(IPnt* topLeft, IPixelBlock* block) {
    const ComPtr<IPixelFilter> filter = pixelFilter;  // a read may replace it
    const auto preparation = query<IPixelFilterPreparation>(filter);
    // Binding and preparation are done once per filter and raster state, not for each block.
    // Invalidate, put_ResampleMethod and putref_PixelFilter set the flag again.
    if (filterDirty) {
        if (auto binding = query<IPixelFilterBinding>(filter)) binding->Bind(query<IRaster>(this).get());
        if (preparation) {
            int32_t columns = 0, rows = 0;
            Columns(&columns);
            Rows(&rows);
            preparation->Prepare(columns, rows, extent.get());
        }
        filterDirty = false;
    }

    // For filters that use neighbouring pixels, the block is enlarged by the kernel and cropped afterwards.
    BlockShape shape = shapeOf(block);
    // A filter that leaves these values untouched counts as one that needs no neighbours.
    int32_t originColumn = 0, originRow = 0, kernelColumns = 1, kernelRows = 1;
    filter->GetCenterPosition(&originColumn, &originRow);
    filter->GetSize(&kernelColumns, &kernelRows);
    const bool isEnlarged = kernelColumns > 1 || kernelRows > 1;
    ComPtr<IPnt> corner = topLeft;
    ComPtr<IPixelBlock> target = block;
    ComPtr<IBGLPath> region;
    if (isEnlarged) {
        // For a 3 x 3 kernel with its centre at (1, 1), a block of 100 x 100 pixels at (50, 20)
        // becomes one of 102 x 102 at (49, 19). Each requested pixel then has all its neighbours.
        shape.width += kernelColumns - 1;
        shape.height += kernelRows - 1;
        RETURN_IF_FAILED(reuseBlock(shape, filterBlock));
        double x = 0, y = 0;
        topLeft->QueryCoords(&x, &y);
        if (!scratchPnt) return E_OUTOFMEMORY;
        // The shifted corner goes into the raster's own point, so that the caller's topLeft keeps
        // its coordinates.
        scratchPnt->PutCoords(x - originColumn, y - originRow);
        corner = scratchPnt;
        target = filterBlock;
        const auto from = query<IPixelBlockAttachment>(block), to = query<IPixelBlockAttachment>(target);
        // The read sees only the enlarged block, so what is attached to the caller's block has to
        // be attached to that one too.
        if (from && to) {
            from->get_Attached(&region);
            to->put_Attached(region.get());
        }
    }
    if (preparation) preparation->PrepareBlock(corner.get(), shape.width, shape.height);

    RETURN_IF_FAILED(ReadBasic(corner.get(), target.get()));
    // If the read removed the filter, its result is no longer wanted, and the pixels stay as they
    // were read. Otherwise the filter itself may ask to be bypassed.
    int32_t isBypassed = pixelFilter ? 0 : 1;
    if (auto bypass = query<IPixelFilterBypass>(filter); bypass && !isBypassed) bypass->get_IsBypassed(&isBypassed);
    if (!isBypassed) RETURN_IF_FAILED(filter->Filter(target.get()));
    if (isEnlarged) {
        // Pixel (originColumn, originRow) of the enlarged block is pixel (0, 0) of the caller's
        // block, so the region moves back by the same distance that Subset skips.
        if (region) region->Transform(1, 0, -originColumn, 0, 1, -originRow);
        RETURN_IF_FAILED(Subset(originColumn, originRow, target.get(), block));
    }
    // Without filtering there are no newly computed values, so the masking below is not needed.
    if (isBypassed) return S_OK;

    // The filter may have computed the NoData value, or NaN.
    const VARIANT& noData = GetNoData();
    if (noData.vt != VT_EMPTY) Mask(noData, query<IPixelBlock3>(block).get());
    return S_OK;
}

// The index only matters for a filter that is a collection; a single filter is returned for any
// index.
HRESULT FilteredRaster::GetFilter(int32_t index, IPixelFilter** filter) {
    if (!filter) return E_POINTER;
    if (auto collection = query<IPixelFilterCollection>(pixelFilter)) return collection->get_Filter(index, filter);
    return pixelFilter.copyTo(filter);
}

// Map and pixel positions

HRESULT FilteredRaster::Invalidate() {
    // A cell size of 0 is the sign for the position methods to call UpdatePixelMapXform again
    // before they convert anything.
    xformerDirty = filterDirty = true;
    cellWidth = cellHeight = 0;
    DropPixelCache();
    filterBlock.reset();
    return S_OK;
}

void FilteredRaster::DropPixelCache() {
    // With a size of 0, IsCached is false for every position, so the next request has to read.
    cacheColumn = cacheRow = -1;
    cachedColumns = cachedRows = 0;
    pixelCache.reset();
}

// Takes the origin from the upper left corner of the extent, because rows count downwards while y
// grows upwards. An extent that is not known yet gives E_PENDING, and a cell size that is not
// positive gives an error, as the callers divide by it.
HRESULT FilteredRaster::UpdatePixelMapXform() {
    RETURN_IF_FAILED(EvaluateSelf());
    if (!extent) return E_PENDING;
    const WKSEnvelope box = cornersOf(extent.get());
    originX = box.xmin;
    originY = box.ymax;
    RETURN_IF_FAILED(MeanCellSize(&cellWidth, &cellHeight));
    return cellWidth > 0 && cellHeight > 0 ? S_OK : RASTER_E_CELLSIZE;
}

// At a cell width of 1 and an origin of 0, x = 3 is moved slightly down and gives column 2, while
// x = 0 is moved up and stays in column 0 instead of falling to -1.
HRESULT FilteredRaster::MapToPixel(double x, double y, int32_t* column, int32_t* row) {
    if (!column || !row) return E_POINTER;
    if (cellWidth <= 0 || cellHeight <= 0) RETURN_IF_FAILED(UpdatePixelMapXform());
    // A point on the border between two cells belongs to the one towards the origin.
    const auto cellAt = [](double position) { return pixelAt(std::floor(position < 1e-10 ? position + 1e-10 : position - 1e-10)); };
    *column = cellAt((x - originX) / cellWidth);
    *row = cellAt((originY - y) / cellHeight);
    return S_OK;
}

HRESULT FilteredRaster::PixelToMap(int32_t column, int32_t row, double* x, double* y) {
    RETURN_IF_FAILED(ToMapX(column, x));
    return ToMapY(row, y);
}

// Leaves the rounding to pixelAt, without the shift at cell borders that MapToPixel applies.
HRESULT FilteredRaster::ToPixelColumn(double x, int32_t* column) {
    if (!column) return E_POINTER;
    if (cellWidth <= 0) RETURN_IF_FAILED(UpdatePixelMapXform());
    *column = pixelAt((x - originX) / cellWidth);
    return S_OK;
}

HRESULT FilteredRaster::ToPixelRow(double y, int32_t* row) {
    if (!row) return E_POINTER;
    if (cellHeight <= 0) RETURN_IF_FAILED(UpdatePixelMapXform());
    *row = pixelAt((originY - y) / cellHeight);
    return S_OK;
}

// Returns the centre of the cell, hence the 0.5: with an origin of 100 and cells of 10, column 0
// is at 105.
HRESULT FilteredRaster::ToMapX(int32_t column, double* x) {
    if (!x) return E_POINTER;
    if (cellWidth <= 0) RETURN_IF_FAILED(UpdatePixelMapXform());
    *x = (column + 0.5) * cellWidth + originX;
    return S_OK;
}

HRESULT FilteredRaster::ToMapY(int32_t row, double* y) {
    if (!y) return E_POINTER;
    if (cellHeight <= 0) RETURN_IF_FAILED(UpdatePixelMapXform());
    *y = originY - (row + 0.5) * cellHeight;
    return S_OK;
}

// Single values are read from a small cached block. A block whose read failed is not kept.

static std::atomic<uint32_t> pixelRevision = 0;  // any number of rasters may share the bands that one of them edits

// Counting at the end of the object's life outdates blocks that were read before or during the
// edit. The counter is global, so an edit outdates the caches of all rasters, also of those that
// do not share the bands.
FilteredRaster::PixelChange::~PixelChange() { ++pixelRevision; }

bool FilteredRaster::IsCached(int32_t column, int32_t row) const {
    // The differences are taken in 64 bits, because a large column minus a negative cacheColumn
    // would overflow 32 bits.
    return cacheRevision == pixelRevision && column >= cacheColumn && row >= cacheRow
           && int64_t(column) - cacheColumn < cachedColumns && int64_t(row) - cacheRow < cachedRows;
}

HRESULT FilteredRaster::ReadCache(int32_t column, int32_t row, int32_t width, int32_t height) {
    // Taken before the read: if an edit ends while the pixels are being read, the revisions differ
    // and the block is not used again.
    cacheRevision = pixelRevision;
    const auto read = [&]() -> HRESULT {
        if (!scratchPnt) return E_OUTOFMEMORY;
        // The block is created anew only for another size. The scratch point first holds the size
        // and then the position, so the block has to exist before the second PutCoords.
        if (!pixelCache || cachedColumns != width || cachedRows != height) {
            scratchPnt->PutCoords(width, height);
            RETURN_IF_FAILED(CreatePixelBlock(scratchPnt.get(), &pixelCache));
        }
        scratchPnt->PutCoords(column, row);
        return ReadBasic(scratchPnt.get(), pixelCache.get());
    };
    const HRESULT hr = read();
    // The read may have overwritten part of a reused block, so its old position must not remain
    // valid.
    if (FAILED(hr)) {
        DropPixelCache();
        return hr;
    }
    cacheColumn = column;
    cacheRow = row;
    cachedColumns = width;
    cachedRows = height;
    return S_OK;
}

// Returns the value before the pixel filter, since the cache is filled by ReadBasic. An isolated
// request reads just 2 x 2 pixels.
HRESULT FilteredRaster::GetPixelValue(int32_t band, int32_t column, int32_t row, VARIANT* value) {
    if (!value) return E_POINTER;
    RETURN_IF_FAILED(EvaluateSelf());
    if (!IsCached(column, row)) {
        // A caller that continues to the right will probably read the whole row, and the next one.
        constexpr int32_t readAhead = 64;
        // Starting at column 0, a 2 x 2 block serves columns 0 and 1. Column 2 is right behind it,
        // so 64 x 2 pixels are read from there, and the next read starts at column 66. The width
        // of 64 also marks a scan in progress, which lets the start of the next row read ahead at
        // once.
        const bool scanning = (row == cacheRow && column == int64_t(cacheColumn) + cachedColumns)
                              || (row == int64_t(cacheRow) + 1 && cachedColumns == readAhead);
        RETURN_IF_FAILED(ReadCache(column, row, scanning ? readAhead : 2, 2));
    }
    const HRESULT status = pixelCache->GetValue(band, column - cacheColumn, row - cacheRow, value);
    // The pixel is inside the cached block by now, which leaves the band index as the invalid
    // argument.
    return status == E_INVALIDARG ? refuse(status, String().Format(L"The raster has no band at index %d.", band)) : status;
}

// Like GetPixelValue, but the caller can pass the window it is going to sample. The whole window
// is then read at once, and further samples inside it come from the cache.
HRESULT FilteredRaster::Sample(int32_t band, int32_t column, int32_t row, IEnvelope* window, VARIANT* value) {
    if (!value) return E_POINTER;
    RETURN_IF_FAILED(EvaluateSelf());
    if (!IsCached(column, row)) {
        // Without a usable window, the block starts at the requested pixel and keeps the size of
        // the previous one, so that ReadCache can reuse it.
        int64_t left = column, top = row, width = cachedColumns, height = cachedRows;
        if (window) {
            const WKSEnvelope box = cornersOf(window);
            int32_t c0 = 0, r0 = 0, c1 = 0, r1 = 0;
            RETURN_IF_FAILED(ToPixelColumn(box.xmin, &c0));
            RETURN_IF_FAILED(ToPixelRow(box.ymax, &r0));
            RETURN_IF_FAILED(ToPixelColumn(box.xmax, &c1));
            RETURN_IF_FAILED(ToPixelRow(box.ymin, &r1));
            // A window that does not contain the pixel is ignored; reading it would leave the
            // pixel outside the cache, and the indexes passed to GetValue would be wrong. Columns
            // 10 to 19 give a width of 10.
            if (c0 <= column && column <= c1 && r0 <= row && row <= r1) {
                left = c0;
                top = r0;
                width = int64_t(c1) - c0 + 1;
                height = int64_t(r1) - r0 + 1;
            }
        }
        // An empty cache has size 0, which becomes 2 here. The upper limit keeps the 64-bit length
        // within the range of the cast.
        const auto size = [](int64_t length) { return int32_t(std::clamp<int64_t>(length, 2, INT32_MAX)); };
        RETURN_IF_FAILED(ReadCache(int32_t(left), int32_t(top), size(width), size(height)));
    }
    return pixelCache->GetValue(band, column - cacheColumn, row - cacheRow, value);
}

// Reads the first band at the point. Once the arguments are checked, each failure gives S_FALSE
// and leaves z at -9999, so callers have to compare with S_OK instead of using SUCCEEDED.
HRESULT FilteredRaster::GetZ(IPoint* point, double* z) {
    if (!point) return E_INVALIDARG;
    if (!z) return E_POINTER;
    *z = -9999.0;
    ComPtr<ISpatialReference> reference;
    if (geodataXform) geodataXform->get_SpatialReference(&reference);
    // Starting with NaN also catches a point that reports success without setting its coordinates.
    double x = NAN, y = NAN;
    if (point->Project(reference.get()) != S_OK || FAILED(point->QueryCoords(&x, &y)) || std::isnan(x) || std::isnan(y)) return S_FALSE;
    int32_t column = 0, row = 0;
    Variant value;
    if (FAILED(ToPixelColumn(x, &column)) || FAILED(ToPixelRow(y, &row)) || FAILED(GetPixelValue(0, column, row, value.Out())))
        return S_FALSE;
    if (!value.IsNumeric()) return S_FALSE;
    *z = double(value);
    return S_OK;
}

// Georeferencing

HRESULT FilteredRaster::get_GeodataXform(IGeodataXform** xform) {
    if (!xform) return E_POINTER;
    RETURN_IF_FAILED(EvaluateSelf());
    return geodataXform.copyTo(xform);
}

HRESULT FilteredRaster::get_SpatialReference(ISpatialReference** reference) {
    RETURN_IF_FAILED(answer(nullptr, reference));
    return geodataXform ? geodataXform->get_SpatialReference(reference) : E_PENDING;
}

HRESULT FilteredRaster::get_Extent(IEnvelope** result) {
    RETURN_IF_FAILED(answer(nullptr, result));
    // Callers get a copy, so changing it does not move the raster.
    return extent ? CloneAs(extent.get(), result) : E_PENDING;
}

HRESULT FilteredRaster::get_NativeExtent(IEnvelope** result) {
    RETURN_IF_FAILED(answer(nullptr, result));
    RETURN_IF_FAILED(EvaluateSelf());
    if (!extent || !geodataXform) return E_PENDING;
    // Computed on the first request by transforming a copy of the map extent back to native space,
    // then kept. The copy matters because TransformExtent changes the envelope it is given.
    if (!nativeExtent) {
        ComPtr<IEnvelope> copy;
        RETURN_IF_FAILED(CloneAs<IEnvelope>(extent.get(), &copy));
        RETURN_IF_FAILED(geodataXform->TransformExtent(norvTransformReverse, copy.get()));
        nativeExtent = copy;
    }
    return CloneAs(nativeExtent.get(), result);
}

// An identity transform means that native and map space are the same. Otherwise only a projection
// knows its native reference; for other transforms the result is an unknown coordinate system, not
// an error.
HRESULT FilteredRaster::get_NativeSpatialReference(ISpatialReference** reference) {
    RETURN_IF_FAILED(answer(nullptr, reference));
    RETURN_IF_FAILED(EvaluateSelf());
    if (isIdentity(geodataXform.get())) return get_SpatialReference(reference);
    if (query<IProjectionXform>(geodataXform))
        if (auto settings = query<IProjectionXformSettings>(geodataXform)) return settings->get_NativeSpatialReference(reference);
    ComPtr<ISpatialReference> unknownReference;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_UnknownCoordinateSystem, unknownReference));
    return unknownReference.copyTo(reference);
}

// Changes the envelope in place. Without a target it stays as it is, and if the coordinates are
// the same in both references, only the reference is replaced.
HRESULT FilteredRaster::Project(IEnvelope* envelope, ISpatialReference* target) {
    if (!envelope) return E_INVALIDARG;
    if (!target) return S_OK;
    ComPtr<ISpatialReference> envelopeReference;
    envelope->get_SpatialReference(&envelopeReference);
    if (HasSameCoordinates(envelopeReference.get(), target)) return envelope->putref_SpatialReference(target);
    // A datum transformation is looked up between the geographic systems under the two references.
    // If either system or a matching transformation is missing, the plain projection below is
    // used.
    if (geoTransformations && envelopeReference) {
        ComPtr<IGeographicCoordinateSystem> from, to;
        GetGeographicCoordinateSystem(envelopeReference.get(), &from);
        GetGeographicCoordinateSystem(target, &to);
        ComPtr<IGeoTransformation> transformation;
        norvTransformDirection direction = norvTransformForward;
        if (from && to) geoTransformations->Get(from.get(), to.get(), &direction, &transformation);
        // ProjectWith applies the transformation in the direction that matches the two references.
        if (auto projection = query<IDatumProjection>(envelope); projection && transformation)
            return projection->ProjectWith(target, norvTransformForward, transformation.get(), VARIANT_FALSE, 0, 0);
    }
    return envelope->Project(target);
}

// Settings

HRESULT FilteredRaster::get_ResampleMethod(rstResamplingTypes* method) { return answer(resampleMethod, method); }

HRESULT FilteredRaster::put_ResampleMethod(rstResamplingTypes method) {
    if (method == resampleMethod) return S_OK;
    resampleMethod = method;
    // The cached pixels may have been read with the old method. The cell size does not depend on
    // it, so this does less than Invalidate.
    xformerDirty = filterDirty = true;
    DropPixelCache();
    return S_OK;
}

HRESULT FilteredRaster::get_ResamplingHint(norvRasterResamplingHint* hint) { return answer(resamplingHint, hint); }

HRESULT FilteredRaster::put_ResamplingHint(norvRasterResamplingHint hint) {
    resamplingHint = hint;
    return S_OK;
}

HRESULT FilteredRaster::get_PixelFilter(IPixelFilter** filter) { return pixelFilter.copyTo(filter); }

HRESULT FilteredRaster::putref_PixelFilter(IPixelFilter* filter) {
    if (sameObject(filter, pixelFilter.get())) return S_OK;
    pixelFilter = filter;
    // The pixel cache can stay, because it holds unfiltered values. Null removes the filter, and
    // Read then calls ReadBasic directly.
    filterDirty = true;
    return S_OK;
}

HRESULT FilteredRaster::get_GeoTransformations(IGeoTransformationOperationSet** set) { return geoTransformations.copyTo(set); }

HRESULT FilteredRaster::putref_GeoTransformations(IGeoTransformationOperationSet* set) {
    if (sameObject(set, geoTransformations.get())) return S_OK;
    geoTransformations = set;
    return Invalidate();
}

HRESULT FilteredRaster::get_AttributeTable(ITable** table) { return attributeTable.copyTo(table); }

HRESULT FilteredRaster::putref_AttributeTable(ITable* table) {
    attributeTable = table;
    return S_OK;
}

HRESULT FilteredRaster::get_Colormap(IRasterColormap** result) { return colormap.copyTo(result); }

HRESULT FilteredRaster::putref_Colormap(IRasterColormap* map) {
    colormap = map;
    return S_OK;
}

HRESULT FilteredRaster::get_RasterXformer(IRasterXformer** xformer) {
    if (!xformer) return E_POINTER;
    // Gives the transformer a chance to be brought up to date before it is handed out, since
    // Invalidate and put_ResampleMethod only mark it as outdated.
    InitializeXformer();
    return rasterXformer.copyTo(xformer);
}

// Only supported by rasters with bands

HRESULT FilteredRaster::get_RasterDataset(IRasterDataset** dataset) { return answer(nullptr, dataset); }

HRESULT FilteredRaster::CreateCursor(IRasterCursor** cursor) {
    RETURN_IF_FAILED(answer(nullptr, cursor));
    return E_NOTIMPL;
}

// ReadCache gets its block from CreatePixelBlock, so with this default GetPixelValue and Sample
// fail and GetZ returns S_FALSE.
HRESULT FilteredRaster::CreatePixelBlock(IPnt*, IPixelBlock**) { return E_NOTIMPL; }
HRESULT FilteredRaster::CreateCursorEx(IPnt*, IRasterCursor**) { return E_NOTIMPL; }
HRESULT FilteredRaster::put_GeodataXform(IGeodataXform*) { return E_NOTIMPL; }
HRESULT FilteredRaster::get_Statistics(IRasterStatisticsArray**) { return E_NOTIMPL; }
HRESULT FilteredRaster::get_Histograms(IRasterHistogramArray**) { return E_NOTIMPL; }
HRESULT FilteredRaster::AlterStatistics(IRasterStatisticsArray*) { return E_NOTIMPL; }
HRESULT FilteredRaster::AlterHistograms(IRasterHistogramArray*) { return E_NOTIMPL; }
HRESULT FilteredRaster::AlterColormap(IRasterColormap*) { return E_NOTIMPL; }

}
