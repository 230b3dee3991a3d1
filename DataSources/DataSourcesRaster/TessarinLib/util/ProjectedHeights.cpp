// Effects of a change of the spatial reference on an elevation raster, determined on a small grid of samples.
#include <cmath>
#include "util/SampleGrid.h"
#include "util/SpatialReferenceHelper.h"

inline namespace tessarin {

namespace {

struct Edge { int32_t left = 0, right = 0, top = 0, bottom = 0; };  // cells between the edges and the first and last valid cell

// Searches row by row from both ends for the first and the last valid cell. left and right are the
// columns of just these two cells, not the smallest margins over all rows. In a 10 by 8 grid with
// first valid cell 23 (column 3, row 2) and last valid cell 56 (column 6, row 5), the edge is left
// 3, right 3, top 2, bottom 2.
bool findEdge(const uint8_t* mask, int32_t width, int32_t height, Edge& edge) {
    const int64_t count = int64_t(width) * height;
    // The highest bit of a byte is its first pixel: pixel 10 is tested in byte 1 with 0x80 >> 2 =
    // 0x20. Without a mask, every cell is valid.
    const auto isValid = [mask](int64_t pixel) { return !mask || mask[pixel / 8] & 0x80 >> pixel % 8; };
    int64_t first = 0, last = count - 1;
    while (first < count && !isValid(first)) ++first;
    // From here on a valid cell is known to exist, which is what ends the backward search below.
    if (first >= count) return false;
    while (!isValid(last)) --last;
    edge = {int32_t(first % width), width - 1 - int32_t(last % width), int32_t(first / width), height - 1 - int32_t(last / width)};
    return true;
}

ComPtr<ISpatialReference> referenceOf(IEnvelope* extent) {
    ComPtr<ISpatialReference> reference;
    if (extent) extent->get_SpatialReference(&reference);
    return reference;
}

// The reference is only assigned here, as the one the coordinates are already in; moving the
// points is left to ProjectSamples. The points need Z awareness, since their heights are to be
// projected along with x and y.
HRESULT pointSet(const std::vector<WKSPointZ>& points, ISpatialReference* reference, ComPtr<IPointCollectionZ>& result) {
    result = createObject<IPointCollectionZ>(CLSID_Multipoint);
    const auto shape = query<IGeometry>(result);
    const auto heights = query<IZAwareGeometry>(result);
    if (!shape || !heights) return E_FAIL;
    RETURN_IF_FAILED(heights->put_ZAware(VARIANT_TRUE));
    RETURN_IF_FAILED(result->SetPointsZ(int32_t(points.size()), points.data()));
    return shape->putref_SpatialReference(reference);
}

}

namespace RasterUtil {

// *edge must be null or an array from new[], because it is deleted first; the caller owns the new
// array of left, right, top and bottom. S_FALSE, for an empty size or a mask without valid cells,
// leaves *edge null.
HRESULT SpatialReferenceHelper::ComputeNodataEdgeWith(unsigned char* mask, int32_t width, int32_t height, int32_t** edge) {
    if (!edge) return E_POINTER;
    delete[] *edge;
    *edge = nullptr;
    Edge cells;
    if (width < 1 || height < 1 || !findEdge(mask, width, height, cells)) return S_FALSE;
    *edge = new (std::nothrow) int32_t[4]{cells.left, cells.right, cells.top, cells.bottom};
    return *edge ? S_OK : E_OUTOFMEMORY;
}

HRESULT SpatialReferenceHelper::ComputeNodataEdgeWith(IRaster* raster, int32_t** edge) {
    if (!raster || !edge) return E_POINTER;
    const SampleGrid grid(raster, INFINITY);
    ComPtr<IPixelBlock> block;
    // S_FALSE from the reading also ends the method, since there is no block to evaluate then.
    if (const HRESULT status = grid.read(block); status != S_OK) return status;
    const PixelPlane plane = planeOf(block.get(), 0);
    // Must start as null, because the overload for masks deletes the array it is given. The
    // caller's pointer is replaced only on S_OK.
    int32_t* newEdge = nullptr;
    const HRESULT result = ComputeNodataEdgeWith(plane.mask, plane.width, plane.height, &newEdge);
    if (result == S_OK) *edge = newEdge;
    return result;
}

// Describes the projected heights as a cubic surface over the target's x and y, and computes the
// extents of the valid cells and of the whole raster there. Valid cell centres are projected as 3D
// points, and the surface is fitted to them. S_FALSE means that there were too few samples, and
// leaves the outputs untouched.
HRESULT SpatialReferenceHelper::Compute3DTransParamters(IRaster* raster, ComPtr<ISpatialReference> target, IDoubleArray** parameters,
                                                        IEnvelope** dataExtent, IEnvelope** fullExtent) {
    if (!raster || !parameters || !dataExtent || !fullExtent) return E_POINTER;
    ComPtr<IPixelBlock> block;
    ComPtr<IEnvelope> extent;
    int32_t columns = 0, rows = 0;
    {
        // The grid lives only in this block and is gone before the extent is read, so its size is
        // copied out for the later steps.
        const SampleGrid grid(raster, 65536);
        if (const HRESULT status = grid.read(block); status != S_OK) return status;
        columns = grid.columns;
        rows = grid.rows;
    }
    const auto properties = query<IRasterProps>(raster);
    RETURN_IF_FAILED(properties->get_Extent(&extent));
    const PixelPlane plane = planeOf(block.get(), 0);
    std::vector<WKSPointZ> samples;
    // A cubic polynomial in x and y has 1 + 2 + 3 + 4 = 10 terms, so fewer than 10 samples cannot
    // determine it.
    if (!validCentres(plane, extent.get(), samples) || samples.size() < 10) return S_FALSE;

    ComPtr<IPointCollectionZ> points;
    RETURN_IF_FAILED(pointSet(samples, referenceOf(extent.get()).get(), points));
    RETURN_IF_FAILED(ProjectSamples(raster, target.get(), query<IGeometry>(points).get()));
    const auto projectedPoints = query<IPointCollection>(points);
    // Counted again, because the fit and the buffers below must go by the points that are left
    // after the projection.
    int32_t count = 0;
    RETURN_IF_FAILED(projectedPoints->get_PointCount(&count));
    if (count < 10) return S_FALSE;

    ComPtr<IEnvelope> fullEnvelope, dataEnvelope;
    WKSEnvelope box;
    RETURN_IF_FAILED(query<IGeometry>(points)->get_Envelope(&fullEnvelope));
    RETURN_IF_FAILED(fullEnvelope->QueryWKSEnvelope(&box));
    // The envelope runs through cell centres, so it is widened by about half a cell on each side:
    // centres of 100 columns that span 990 units give 4.95.
    const double halfWidth = (box.xmax - box.xmin) * 0.5 / columns, halfHeight = (box.ymax - box.ymin) * 0.5 / rows;
    box = {box.xmin - halfWidth, box.ymin - halfHeight, box.xmax + halfWidth, box.ymax + halfHeight};
    // The data envelope takes the box as it is now; the nodata cells at the edges are added
    // afterwards, for the full envelope only. Rows count from the top, so bottom belongs to ymin
    // and top to ymax.
    if (Edge edge; findEdge(plane.mask, columns, rows, edge)) {
        RETURN_IF_FAILED(CloneAs(extent.get(), &dataEnvelope));
        RETURN_IF_FAILED(dataEnvelope->PutCoords(box.xmin, box.ymin, box.xmax, box.ymax));
        const double width = (box.xmax - box.xmin) / columns, height = (box.ymax - box.ymin) / rows;
        box = {box.xmin - edge.left * width, box.ymin - edge.bottom * height, box.xmax + edge.right * width, box.ymax + edge.top * height};
    }
    RETURN_IF_FAILED(fullEnvelope->PutCoords(box.xmin, box.ymin, box.xmax, box.ymax));
    // Both extents are handed over before the fit, so they can be set even if a later step fails
    // and parameters is not.
    dataEnvelope.copyTo(dataExtent);
    fullEnvelope.copyTo(fullExtent);

    samples.resize(size_t(count));
    RETURN_IF_FAILED(points->QueryPointsZ(0, count, samples.data()));
    std::vector<WKSPoint> positions, heights;
    for (const WKSPointZ& sample : samples) {
        positions.push_back({sample.x, sample.y});
        // The transform maps 2D points to 2D points. With the height in both target coordinates,
        // the coefficients of either one describe the surface, and the loop below reads just one
        // set.
        heights.push_back({sample.z, sample.z});
    }
    const auto from = createObject<IPointCollection>(CLSID_Multipoint), to = createObject<IPointCollection>(CLSID_Multipoint);
    const auto surface = createObject<IPolynomialXform>(CLSID_PolynomialXform);
    const auto result = createObject<IDoubleArray>(CLSID_DoubleArray);
    if (!from || !to || !surface || !result) return E_FAIL;
    RETURN_IF_FAILED(from->SetPoints(count, positions.data()));
    RETURN_IF_FAILED(to->SetPoints(count, heights.data()));
    RETURN_IF_FAILED(surface->DefineFromControlPoints(from.get(), to.get(), 3));
    Variant coefficients;
    RETURN_IF_FAILED(surface->get_Coefficients(norvTransformForward, &coefficients));
    for (int32_t term = 0; term < 10; ++term) {
        const int32_t index[]{term, 0};
        double value = 0;
        if (!coefficients.Array() || FAILED(SafeArrayGetElement(coefficients.Array(), index, &value))) return E_FAIL;
        RETURN_IF_FAILED(result->Add(value));
    }
    return result.copyTo(parameters);
}

// Uses the raster's transformation for both the horizontal and the vertical datum, if there is one.
HRESULT SpatialReferenceHelper::ProjectSamples(IRaster* raster, ISpatialReference* target, IGeometry* samples) {
    const auto shape = query<IDatumProjection2>(samples);
    ComPtr<IGeoTransformationOperationSet> set;
    ComPtr<IHVCompositeDatumTransformation> composite;
    if (const auto raster2 = query<IRaster2>(raster)) raster2->get_GeoTransformations(&set);
    if (set && SUCCEEDED(GeHVCompositeDatumTransformation(set.get(), target, nullptr, &composite)) && composite)
        return shape->ProjectFlaggedWith(target, norvTransformForward, composite.get(), VARIANT_FALSE, 0, 0,
                                         norvProjectDensified | norvProjectVertical);
    return shape->ProjectFlagged(target, norvProjectVertical);
}

HRESULT SpatialReferenceHelper::ComputeVerticalProjectionAccuracy(IRaster* raster, ComPtr<ISpatialReference> target, double* x, double* y,
                                                                  double* planimetric, double* height) {
    if (!raster || !x || !y || !planimetric || !height) return E_POINTER;
    const auto properties = query<IRasterProps>(raster);
    if (!properties) return E_FAIL;
    // Declared before the grid and therefore destroyed after it, so the saved state is restored
    // last, also when the method returns early.
    const RasterPropertyHelper savedGrid(raster, saveRasterGrid | saveRasterXform);  // restoring the grid alone would add a projection
    const SampleGrid grid(raster, 256);
    const auto readSamples = [&](std::vector<WKSPointZ>& samples) -> HRESULT {
        ComPtr<IPixelBlock> block;
        ComPtr<IEnvelope> extent;
        // S_FALSE has to become a failure, or RETURN_IF_FAILED would let the caller go on without
        // samples.
        if (const HRESULT status = grid.read(block); status != S_OK) return FAILED(status) ? status : E_FAIL;
        // Read on every call, since the extent changes with the raster's spatial reference between
        // the two readings.
        RETURN_IF_FAILED(properties->get_Extent(&extent));
        return validCentres(planeOf(block.get(), 0), extent.get(), samples) && !samples.empty() ? S_OK : E_FAIL;
    };
    std::vector<WKSPointZ> oldSamples, newSamples;
    RETURN_IF_FAILED(readSamples(oldSamples));
    ComPtr<IEnvelope> extent;
    ComPtr<IPointCollectionZ> points;
    RETURN_IF_FAILED(properties->get_Extent(&extent));
    RETURN_IF_FAILED(pointSet(oldSamples, referenceOf(extent.get()).get(), points));
    RETURN_IF_FAILED(ProjectSamples(raster, target.get(), query<IGeometry>(points).get()));

    RETURN_IF_FAILED(properties->put_SpatialReference(target.get()));
    grid.resize();
    RETURN_IF_FAILED(readSamples(newSamples));
    // Samples are paired by index, which makes sense only if both readings found the same number
    // of valid cells.
    if (newSamples.size() != oldSamples.size()) return E_FAIL;
    double dx2 = 0, dy2 = 0, dz2 = 0;
    for (size_t i = 0; i < oldSamples.size(); ++i) {
        const double dx = newSamples[i].x - oldSamples[i].x, dy = newSamples[i].y - oldSamples[i].y, dz = newSamples[i].z - oldSamples[i].z;
        dx2 += dx * dx;
        dy2 += dy * dy;
        dz2 += dz * dz;
    }
    // The results are root mean squares, and planimetric joins both axes: a single sample with dx
    // = 3 and dy = 4 gives x = 3, y = 4 and planimetric = 5. The count is not 0, because
    // readSamples fails without samples.
    const double count = double(oldSamples.size());
    *x = std::sqrt(dx2 / count);
    *y = std::sqrt(dy2 / count);
    *planimetric = std::sqrt((dx2 + dy2) / count);
    *height = std::sqrt(dz2 / count);
    return S_OK;
}
}

}
