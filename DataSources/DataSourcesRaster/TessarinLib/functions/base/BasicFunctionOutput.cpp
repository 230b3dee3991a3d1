/*
 * Describes the output raster of a function and reads its input pixels. Define takes what the
 * source description offers, fills gaps from the dataset and the fallback type, aligns the extent
 * to whole cells and writes the result to the helper's raster info. Key properties defined here
 * land in m_keyProperties, where GetProperty finds them ahead of inherited ones. Further methods
 * copy, clear or adjust band details in a given raster info. Read and ComputePixelBlockOffset deal
 * with pixel positions, counted from the top left corner.
 */
#include "functions/base/BasicFunction.h"
#include "functions/Values.h"
#include "pixelops/noData.h"
#include "raster/FilteredRaster.h"
#include "util/GeometryTransforms.h"
#include "util/RasterPropertyHelper.h"
#include "util/SpatialReferences.h"

inline namespace tessarin {

namespace {

constexpr int32_t transposed = 2;  // bit of a multidimensional layout

// A null size leaves both lengths at 0, which isUsable rejects. Callers that divide by a length
// must test isUsable first, as Define and ComputePixelBlockOffset do.
struct Cell {
    double width = 0, height = 0;
    explicit Cell(IPnt* size) { if (size) size->QueryCoords(&width, &height); }
    bool isUsable() const { return width > 0 && height > 0; }
};

// Points on the edge of the dataset are cell centres: adds half a cell. The extent is limited to what the spatial reference can represent.
HRESULT extentOf(IGeoDataset* dataset, ISpatialReference* reference, const Cell& cell, ComPtr<IEnvelope>& extent) {
    ComPtr<IEnvelope> horizon;
    ComPtr<ISpatialReference> datasetReference;
    // S_FALSE passes the caller's failure check; Define then rejects the missing extent in its
    // test for emptiness.
    if (FAILED(dataset->get_Extent(&extent)) || !extent) return S_FALSE;
    extent->get_SpatialReference(&datasetReference);
    // If one of the references is unknown, the coordinates are taken as they are, without
    // projection.
    const bool areKnown = IsValidSpatialReference(datasetReference.get()) && IsValidSpatialReference(reference);
    if (areKnown && !IsSameSpatialReference(datasetReference.get(), reference) && extent->Project(reference) != S_OK) return E_INVALIDARG;
    // Points from x = 0 to x = 100 with cells of 10 give an extent from -5 to 105, which is 11
    // cells for 11 points.
    RETURN_IF_FAILED(extent->Expand(cell.width / 2, cell.height / 2, VARIANT_FALSE));
    // Clipping comes after the expansion, because the added half cell could otherwise reach beyond
    // the horizon again.
    return reference && SUCCEEDED(GetHorizon(reference, &horizon)) ? extent->Intersect(horizon.get()) : S_OK;
}

// Keeps the top left corner and moves the right and bottom edges, so that the extent holds a whole
// number of cells. The cell must be usable, since its lengths are divisors.
HRESULT snapToCells(IEnvelope* extent, const Cell& cell) {
    // With a size of 1, a length of 10.1 gives trunc(10.9) = 10 cells, and 10.3 gives trunc(11.1)
    // = 11. A length of 0.1 gives 0, which is raised to 1, so the result has at least one cell.
    const auto wholeCells = [](double length, double size) {  // rounds up from a fifth of a cell on
        return std::max(std::trunc(length / size + 0.8), 1.0) * size;
    };
    WKSEnvelope box;
    RETURN_IF_FAILED(extent->QueryWKSEnvelope(&box));
    const double width = wholeCells(box.xmax - box.xmin, cell.width), height = wholeCells(box.ymax - box.ymin, cell.height);
    return extent->PutCoords(box.xmin, box.ymax - height, box.xmin + width, box.ymax);
}

// Values missing in a description are derived from the extent, spatial reference and pixel type of the output.
struct Description {
    ComPtr<IGeodataXform> xform;
    ComPtr<IEnvelope> nativeExtent;
    ComPtr<ISpatialReference> nativeReference;
    ComPtr<IMultidimensionalInfo> multidimensionalInfo;
    int32_t bandCount = 0;
    Variant noData;

    // Result codes are ignored: what the source cannot supply stays empty and is left to
    // complete().
    void read(IRasterInfo* source) {
        source->get_NativeExtent(&nativeExtent);
        source->get_NativeSpatialReference(&nativeReference);
        source->get_GeodataXform(&xform);
        source->get_BandCount(&bandCount);
        source->get_NoData(noData.Out());
        if (const auto storage = query<IRasterInfoStorage>(source)) storage->get_MultidimensionalInfo(&multidimensionalInfo);
    }
    // Expects the final extent, reference and pixel type of the output, so it has to run after
    // snapping and after the fallbacks are settled.
    void complete(IEnvelope* extent, ISpatialReference* reference, rstPixelType type) {
        // A clone keeps the native extent a separate object: changing one extent later does not
        // move the other.
        if (!nativeExtent) CloneAs(extent, &nativeExtent);
        if (!nativeReference) nativeReference = reference;
        if (!xform && (xform = createObject<IGeodataXform>(CLSID_IdentityXform))) xform->putref_SpatialReference(reference);
        // A source without a band count still describes one band.
        bandCount = std::max(bandCount, 1);
        if (noData.IsEmpty()) GetNoDataValue(type, noData.Out());
    }
};

// Adds so many columns and rows on every side of the raster.
HRESULT enlarge(IRasterProps* raster, int32_t columns, int32_t rows) {
    ComPtr<IEnvelope> extent;
    ComPtr<IPnt> size;
    int32_t width = 0, height = 0;
    RETURN_IF_FAILED(raster->get_Extent(&extent));
    // The cell size depends on the extent and the pixel counts, so it is read before either of
    // them changes.
    RETURN_IF_FAILED(raster->MeanCellSize(&size));
    RETURN_IF_FAILED(raster->get_Width(&width));
    RETURN_IF_FAILED(raster->get_Height(&height));
    const Cell cell(size.get());
    // Extent and counts must grow together to preserve the cell size. With 100 columns of width 10
    // and a margin of 2, the extent grows from 1000 to 1040 and the width from 100 to 104 columns.
    RETURN_IF_FAILED(extent->Expand(columns * cell.width, rows * cell.height, VARIANT_FALSE));
    RETURN_IF_FAILED(raster->put_Extent(extent.get()));
    RETURN_IF_FAILED(raster->put_Width(width + 2 * columns));
    return raster->put_Height(height + 2 * rows);
}

}

// The source takes precedence; dataset and fallback may be missing if the source supplies the
// extent and the pixel type. The cell size has no substitute and must come from the source.
HRESULT BasicFunction::Define(IRasterInfo* source, IGeoDataset* dataset, rstPixelType fallback) {
    if (!source) return E_INVALIDARG;
    ComPtr<ISpatialReference> reference;
    ComPtr<IEnvelope> sourceExtent, extent;
    ComPtr<IPnt> cellSize;
    rstPixelType type = rstPixelUnknown;
    source->get_SpatialReference(&reference);
    source->get_Extent(&sourceExtent);
    source->get_CellSize(&cellSize);
    source->get_PixelType(&type);
    RETURN_IF_FAILED(CloneAs(sourceExtent.get(), &extent));  // the source may be the live description of an input
    // The reference must be settled before extentOf is called, which projects the dataset's extent
    // into it.
    if (!reference && extent) extent->get_SpatialReference(&reference);
    if (!reference && dataset) dataset->get_SpatialReference(&reference);
    const Cell cell(cellSize.get());
    if (!cell.isUsable()) return E_INVALIDARG;
    if (!extent && dataset) RETURN_IF_FAILED(extentOf(dataset, reference.get(), cell, extent));
    if (type == rstPixelUnknown) type = fallback;
    // Starting with true makes a missing extent and a failed query count as empty.
    VARIANT_BOOL isEmpty = VARIANT_TRUE;
    if (extent) extent->get_IsEmpty(&isEmpty);
    if (isEmpty || type == rstPixelUnknown) return E_INVALIDARG;
    RETURN_IF_FAILED(snapToCells(extent.get(), cell));
    // Assigns the reference without moving coordinates; extentOf has already projected where that
    // was needed.
    RETURN_IF_FAILED(extent->putref_SpatialReference(reference.get()));

    Description description;
    description.read(source);
    description.complete(extent.get(), reference.get(), type);
    ComPtr<IRasterInfo> output;
    if (!m_helper) return E_FAIL;
    // The output is fetched after the checks, so rejected input leaves it unchanged.
    RETURN_IF_FAILED(m_helper->get_RasterInfo(&output));
    RETURN_IF_FAILED(output->put_GeodataXform(description.xform.get()));
    RETURN_IF_FAILED(output->put_Extent(extent.get()));
    RETURN_IF_FAILED(output->put_CellSize(cellSize.get()));
    RETURN_IF_FAILED(output->put_NativeExtent(description.nativeExtent.get()));
    RETURN_IF_FAILED(output->put_NativeSpatialReference(description.nativeReference.get()));
    RETURN_IF_FAILED(output->put_PixelType(type));
    RETURN_IF_FAILED(output->put_BandCount(description.bandCount));
    RETURN_IF_FAILED(output->put_NoData(description.noData));
    const auto storage = query<IRasterInfoStorage>(output);
    // An output that lacks the storage interface is still a success; just the multidimensional
    // part is omitted.
    return storage ? storage->put_MultidimensionalInfo(description.multidimensionalInfo.get()) : S_OK;
}

// The set is created on first use; until then, a null m_keyProperties means that the function has
// no properties of its own.
HRESULT BasicFunction::DefineRasterKeyProperty(BSTR name, VARIANT value) {
    if (!m_keyProperties) RETURN_IF_FAILED(HxCreateInstance(CLSID_PropertySet, m_keyProperties));
    return m_keyProperties->SetProperty(name, value);
}

// Adds one entry to the history that GetProperty reports. After the first call that is the
// function's own history, so repeated calls accumulate entries, and an entry with the same key is
// replaced.
HRESULT BasicFunction::DefineProcessingHistory(const wchar_t* key, IPropertySet* entry) {
    const BSTR name = L"ProcessingHistory"_bstr;
    Variant inherited;
    ComPtr<IPropertySet> history;
    // The inherited set may belong to the input, so the entry goes into a clone. If the property
    // is not found, the Variant holds no object and a new history is started below.
    if (SUCCEEDED(GetProperty(name, &inherited))) CloneAs(inherited.Object().get(), &history);
    if (!history) RETURN_IF_FAILED(HxCreateInstance(CLSID_PropertySet, history));
    RETURN_IF_FAILED(history->SetProperty(BString(key), Variant(entry)));
    return DefineRasterKeyProperty(name, Variant(history));
}

// Replaces the band details of the description with those of the raster. Missing statistics or
// histograms are no error, while a band that cannot be fetched is.
HRESULT BasicFunction::CopyRasterBandInfos(IRaster* raster, IRasterInfo* info) {
    const auto target = query<IRasterInfoBands>(info);
    const auto bands = query<IRasterBandCollection>(raster);
    if (!target || !bands) return E_INVALIDARG;
    int32_t count = 0;
    ComPtr<IRasterColormap> colormap;
    RETURN_IF_FAILED(bands->get_Count(&count));
    if (const auto source = query<IRaster2>(raster)) source->get_Colormap(&colormap);
    // Old statistics go first, since bands that have none would otherwise keep those from before.
    // The band count is set ahead of the loop, whose indexes refer to it.
    RETURN_IF_FAILED(target->ClearStatsHistograms());
    RETURN_IF_FAILED(target->put_Colormap(colormap.get()));
    RETURN_IF_FAILED(target->put_BandCount(count));
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IRasterBand> band;
        ComPtr<IRasterStatistics> statistics;
        ComPtr<IRasterHistogram> histogram;
        VARIANT_BOOL has = VARIANT_FALSE;
        RETURN_IF_FAILED(bands->Item(i, &band));
        if (band->HasStatistics(&has) == S_OK && has && SUCCEEDED(band->get_Statistics(&statistics)))
            target->put_Statistics(i, statistics.get());
        // The variable still holds the answer about statistics; without the reset, a band lacking
        // IRasterBandImpl would be taken to have a histogram.
        has = VARIANT_FALSE;
        if (const auto details = query<IRasterBandImpl>(band)) details->HasHistogram(&has);
        if (has && SUCCEEDED(band->get_Histogram(&histogram))) target->put_Histogram(i, histogram.get());
    }
    return S_OK;
}

// Drops details that describe the previous pixel values. The pixel type must already be the new
// one, because the default NoData value is chosen by it.
HRESULT BasicFunction::RemoveColormapStatsHistograms(IRasterInfo* info) {
    const auto bands = query<IRasterInfoBands>(info);
    if (!bands) return E_INVALIDARG;
    RETURN_IF_FAILED(bands->ClearStatsHistograms());
    RETURN_IF_FAILED(bands->put_AttributeTable(nullptr));
    RETURN_IF_FAILED(bands->put_Colormap(nullptr));
    Variant oldNoData, defaultNoData;
    rstPixelType type = rstPixelUnknown;
    bands->get_NoData(oldNoData.Out());
    bands->get_PixelType(&type);
    // A description without NoData stays without it; an existing value is replaced by the default
    // of the pixel type, if there is one.
    if (oldNoData.IsEmpty()) return S_OK;
    GetNoDataValue(type, defaultNoData.Out());
    return defaultNoData.IsEmpty() ? S_OK : bands->put_NoData(defaultNoData);
}

// Clearing has to come first, or it could discard what is put afterwards. It also rejects an info
// without IRasterInfoBands, so the second query has an interface to find.
HRESULT BasicFunction::PutMinimumMaximum(IRasterInfo* info, double minimum, double maximum) {
    RETURN_IF_FAILED(RemoveColormapStatsHistograms(info));
    // The leading colons select the free function; without them, the name would refer to this
    // method.
    return ::PutMinimumMaximum(query<IRasterInfoBands>(info).get(), minimum, maximum);
}

HRESULT BasicFunction::RemoveTranspose(IRasterInfo* info) {
    const auto storage = query<IRasterInfoStorage>(info);
    ComPtr<IMultidimensionalInfo> multidimensionalInfo;
    if (storage) storage->get_MultidimensionalInfo(&multidimensionalInfo);
    int32_t layout = 0;
    const auto original = query<IMultidimensionalInfo3>(multidimensionalInfo);
    // A missing layout or one that is not transposed needs no change and counts as success.
    if (!original || FAILED(original->get_Layout(&layout)) || !(layout & transposed)) return S_OK;
    ComPtr<IMultidimensionalInfo3> copy;  // the original may belong to the input dataset, whose pixels stay transposed
    if (FAILED(CloneAs(original.get(), &copy))) copy = original;
    // Clears that bit and keeps the others: a layout of 3 becomes 1, and 6 becomes 4.
    copy->put_Layout(layout & ~transposed);
    storage->put_MultidimensionalInfo(copy.get());
    return S_OK;
}

// Reads a block that begins the given margin to the left of and above topLeft, which is in pixels
// of the grid. Near the left or top edge, that start would be negative, so the grid is enlarged
// instead of the start being moved.
HRESULT BasicFunction::Read(IPnt* topLeft, int32_t marginColumns, int32_t marginRows, IRaster* grid, IPixelBlock* block) {
    if (!m_helper) return E_FAIL;
    // Without a margin, the arguments go straight to the helper and are not checked here.
    if (marginColumns == 0 && marginRows == 0) return m_helper->Read(topLeft, nullptr, grid, block);
    const auto raster = query<IRasterProps>(grid);
    if (!topLeft || !raster) return E_INVALIDARG;
    double x = 0, y = 0;
    RETURN_IF_FAILED(topLeft->QueryCoords(&x, &y));
    // Both axes must have room: for pixel (10, 8) and margins of 2, the read starts at (8, 6) on
    // the unchanged grid.
    if (x >= marginColumns && y >= marginRows) {
        ComPtr<IPnt> start;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_Pnt, start));
        RETURN_IF_FAILED(start->PutCoords(x - marginColumns, y - marginRows));
        return m_helper->Read(start.get(), nullptr, grid, block);
    }
    // Must be created before enlarge changes the caller's grid, and stays in scope until the read
    // has returned.
    const RasterPropertyHelper savedGrid(raster.get(), saveRasterGrid);
    RETURN_IF_FAILED(enlarge(raster.get(), marginColumns, marginRows));
    // With x = 1 and a margin of 2, the block should start at column -1. The enlarged grid has 2
    // more columns on the left, so that column now has index 1, equal to x.
    return m_helper->Read(topLeft, nullptr, grid, block);  // in the enlarged raster, the margin begins at this pixel
}

// An m_resampling of 0 switches resampling off whatever flag is passed.
HRESULT BasicFunction::PutResampling(int16_t flag) {
    return m_helper ? m_helper->put_Resampling(m_resampling == 0 ? VARIANT_FALSE : flag) : E_FAIL;
}

// Converts a pixel position in the raster to the column and row of the same place in the grid of
// the info. With a raster xmin of 130, an info xmin of 100, cells of 10 and x = 5, the column is 3
// + 5 = 8. The result can be negative if the raster begins outside the info's extent.
HRESULT BasicFunction::ComputePixelBlockOffset(IPnt* topLeft, IRaster* raster, IRasterInfo* info, int32_t* column, int32_t* row) {
    if (!column || !row) return E_POINTER;
    const auto properties = query<IRasterProps>(raster);
    if (!topLeft || !properties || !info) return E_INVALIDARG;
    ComPtr<IEnvelope> rasterExtent, infoExtent;
    ComPtr<IPnt> rasterCell, infoCell;
    RETURN_IF_FAILED(properties->get_Extent(&rasterExtent));
    RETURN_IF_FAILED(properties->MeanCellSize(&rasterCell));
    RETURN_IF_FAILED(info->get_Extent(&infoExtent));
    RETURN_IF_FAILED(info->get_CellSize(&infoCell));
    const Cell cell(rasterCell.get()), other(infoCell.get());
    if (!infoExtent || !rasterExtent || !cell.isUsable() || !other.isUsable()) return E_INVALIDARG;
    WKSEnvelope from, to;
    double x = 0, y = 0;
    RETURN_IF_FAILED(rasterExtent->QueryWKSEnvelope(&from));
    RETURN_IF_FAILED(infoExtent->QueryWKSEnvelope(&to));
    RETURN_IF_FAILED(topLeft->QueryCoords(&x, &y));

    // The tolerance is relative to the first value, which isUsable has shown to be positive: for a
    // cell of 30, a difference up to 0.0003 is accepted.
    const auto differ = [](double a, double b) { return std::fabs(a - b) > 1e-5 * a; };
    // Cell sizes are compared per axis, and just where the origins differ. Rows count downwards
    // from ymax, so a raster whose ymax is 30 lower, with cells of 10, adds 3 rows. The rounding
    // absorbs small shifts between the grids.
    if ((from.xmin != to.xmin && differ(cell.width, other.width)) || (from.ymax != to.ymax && differ(cell.height, other.height)))
        return E_UNEXPECTED;
    *column = saturated<int32_t>(std::round((from.xmin - to.xmin) / cell.width + x));
    *row = saturated<int32_t>(std::round(y - (from.ymax - to.ymax) / cell.height));
    return S_OK;
}

// A bit survives if it is set in both masks: 12 and 10 give 8. The count is in bytes, not pixels,
// and both buffers must be at least that long.
void BasicFunction::IntersectMask(uint8_t* target, const uint8_t* source, int32_t byteCount) {
    for (int32_t i = 0; i < byteCount; ++i) target[i] &= source[i];
}

// A bit is set if either mask has it: 12 and 10 give 14. The buffers follow the same length rule
// as in IntersectMask.
void BasicFunction::UnionMask(uint8_t* target, const uint8_t* source, int32_t byteCount) {
    for (int32_t i = 0; i < byteCount; ++i) target[i] |= source[i];
}

}
