// The analysis grid, which is used by tools, and the two corrections of the raster's own cells.
#include <algorithm>
#include <cmath>
#include "raster/BasicRaster.h"
#include "raster/BasicRasterHelpers.h"
#include "util/CellSizeProjection.h"

inline namespace tessarin {

using namespace rasterobject;

HRESULT BasicRaster::MeanCellSize(IPnt** size) {
    RETURN_IF_FAILED(answer(nullptr, size));
    RETURN_IF_FAILED(EvaluateSelf());
    if (!extent || width < 1 || height < 1) return RASTER_E_CELLSIZE;
    // NaN stands for a side that was never read. If get_Width or get_Height fails without writing,
    // the negated comparisons below are true for NaN and the call ends in RASTER_E_CELLSIZE.
    double extentWidth = NAN, extentHeight = NAN;
    extent->get_Width(&extentWidth);
    extent->get_Height(&extentHeight);
    if (!(extentWidth > 0) || !(extentHeight > 0)) return Error(RASTER_E_CELLSIZE);
    ComPtr<IPnt> point;
    RETURN_IF_FAILED(makePnt(extentWidth / width, extentHeight / height, point));
    return point.copyTo(size);
}

HRESULT BasicRaster::put_PixelWidth(double cellX) {
    if (!(cellX > 0)) return E_INVALIDARG;
    RETURN_IF_FAILED(EvaluateSelf());
    // Tells UpdateAnalysisProps to keep this size instead of taking one from the bands.
    // PutPixelWidth does not touch the flag, so a size stored through it alone can be replaced by
    // the next update.
    analysisCellSizeSet = true;
    return PutPixelWidth(cellX);
}

HRESULT BasicRaster::put_PixelHeight(double cellY) {
    if (!(cellY > 0)) return E_INVALIDARG;
    RETURN_IF_FAILED(EvaluateSelf());
    analysisCellSizeSet = true;
    return PutPixelHeight(cellY);
}

HRESULT BasicRaster::PutPixelWidth(double cellX) {
    analysisCellWidth = cellX;
    return AdjustAnalysisExtent();
}

HRESULT BasicRaster::PutPixelHeight(double cellY) {
    analysisCellHeight = cellY;
    return AdjustAnalysisExtent();
}

HRESULT BasicRaster::get_PixelWidth(double* cellX) {
    if (!cellX) return E_POINTER;
    RETURN_IF_FAILED(EvaluateSelf());
    return GetPixelSize(cellX, nullptr);
}

HRESULT BasicRaster::get_PixelHeight(double* cellY) {
    if (!cellY) return E_POINTER;
    RETURN_IF_FAILED(EvaluateSelf());
    return GetPixelSize(nullptr, cellY);
}

HRESULT BasicRaster::GetPixelSize(double* cellX, double* cellY) {
    // Both fields go to the default as soon as one of them is not positive, and the result stays
    // in them for later calls and for AdjustAnalysisExtent.
    if (!(analysisCellWidth > 0) || !(analysisCellHeight > 0)) GetDefaultPixelSize(&analysisCellWidth, &analysisCellHeight);
    if (cellX) *cellX = analysisCellWidth;
    if (cellY) *cellY = analysisCellHeight;
    return S_OK;
}

HRESULT BasicRaster::get_AnalysisExtent(IEnvelope** result) {
    RETURN_IF_FAILED(answer(nullptr, result));
    RETURN_IF_FAILED(EvaluateSelf());
    return GetAnalysisExtent(result);
}

HRESULT BasicRaster::GetAnalysisExtent(IEnvelope** result) {
    if (!result) return E_POINTER;
    // Filled on first use and then kept. Callers receive the stored envelope itself, so a change
    // they make to it changes the analysis extent.
    if (!analysisExtent) GetDefaultIntersectExtent(&analysisExtent);
    return analysisExtent.copyTo(result);
}

HRESULT BasicRaster::putref_AnalysisExtent(IEnvelope* envelope) {
    if (IsEmptyExtent(envelope)) return E_INVALIDARG;
    RETURN_IF_FAILED(EvaluateSelf());
    analysisExtentSet = true;
    return PutAnalysisExtent(envelope);
}

HRESULT BasicRaster::MakePermanent() { return S_OK; }

HRESULT BasicRaster::PutAnalysisExtent(IEnvelope* envelope) {
    // An empty envelope clears the stored extent, and the next GetAnalysisExtent asks for the
    // default again. putref_AnalysisExtent turns such input away before it gets here.
    analysisExtent.reset();
    if (IsEmptyExtent(envelope)) return S_FALSE;
    // Project and the snapping change the envelope in place, which must not reach the caller's
    // object.
    analysisExtent = copyOf(envelope);
    ComPtr<ISpatialReference> reference;
    get_SpatialReference(&reference);
    if (analysisExtent) analysisExtent->Project(reference.get());
    return AdjustAnalysisExtent();
}

HRESULT BasicRaster::AdjustAnalysisExtent() {
    // Cell size and extent can arrive in any order. Until all three values are there this does
    // nothing and returns S_FALSE; the setter that supplies the last one snaps the extent.
    if (!(analysisCellWidth > 0) || !(analysisCellHeight > 0) || !analysisExtent) return S_FALSE;
    const WKSEnvelope box = cornersOf(analysisExtent.get());
    if (std::isnan(box.xmin)) return S_FALSE;
    // Adding 0.9999 before the cut to an integer rounds up to whole cells but forgives a tiny
    // excess: with cells of 1, a width of 10.00005 gives 10.99995 and so 10 columns, while 10.2
    // gives 11.
    const int32_t columns = saturated<int32_t>((box.xmax - box.xmin) / analysisCellWidth + 0.9999);
    const int32_t rows = saturated<int32_t>((box.ymax - box.ymin) / analysisCellHeight + 0.9999);
    return analysisExtent->PutCoords(box.xmin, box.ymax - rows * analysisCellHeight, box.xmin + columns * analysisCellWidth, box.ymax);
}

// Recomputes what has not been set explicitly and brings what has been set into the raster's
// spatial reference. The cell size comes first, because projecting it needs the extent in its old
// reference, before the second block projects that too.
HRESULT BasicRaster::UpdateAnalysisProps() {
    if (useAnalysisProps != VARIANT_TRUE) return S_OK;
    ComPtr<ISpatialReference> reference;
    get_SpatialReference(&reference);

    if (!analysisCellSizeSet) {
        analysisCellWidth = analysisCellHeight = 0;
        for (const ComPtr<IRasterBand>& band : bands) {
            ComPtr<IPnt> size;
            ComPtr<IEnvelope> area;
            double x = 0, y = 0;
            if (auto properties = query<IRasterProps>(band)) properties->MeanCellSize(&size);
            if (auto geoDataset = query<IGeoDataset>(band)) geoDataset->get_Extent(&area);
            if (!size || FAILED(size->QueryCoords(&x, &y))) continue;
            if (geodataXform) geodataXform->TransformCellsize(norvTransformForward, &x, &y, area.get());
            // Width and height grow separately to the coarsest value found: bands of 2 by 5 and 3
            // by 4 give 3 by 5.
            analysisCellWidth = std::max(analysisCellWidth, x);
            analysisCellHeight = std::max(analysisCellHeight, y);
        }
    } else {
        // If only one side was set, the cell becomes square.
        if (!(analysisCellWidth > 0)) analysisCellWidth = analysisCellHeight;
        if (!(analysisCellHeight > 0)) analysisCellHeight = analysisCellWidth;
        ComPtr<IEnvelope> area;
        ComPtr<ISpatialReference> areaSystem;
        get_AnalysisExtent(&area);
        if (area) area->get_SpatialReference(&areaSystem);
        if (areaSystem && reference) ProjectCellSize(analysisCellWidth, analysisCellHeight, areaSystem.get(), reference.get(), area.get());
    }

    if (!analysisExtentSet) {
        analysisExtent.reset();
        for (const ComPtr<IRasterBand>& band : bands) {
            ComPtr<IEnvelope> bandExtent;
            if (auto geoDataset = query<IGeoDataset>(band)) geoDataset->get_Extent(&bandExtent);
            const ComPtr<IEnvelope> copy = copyOf(bandExtent.get());
            if (!copy) continue;
            // What remains is the area common to the bands, still in their own coordinates. It is
            // transformed once after the loop, whereas cell sizes are transformed band by band.
            if (analysisExtent) analysisExtent->Intersect(copy.get());
            else analysisExtent = copy;
        }
        if (analysisExtent && geodataXform) geodataXform->TransformExtent(norvTransformForward, analysisExtent.get());
    } else if (analysisExtent) {
        analysisExtent->Project(reference.get());
    }
    return AdjustAnalysisExtent();
}

HRESULT BasicRaster::AdjustExtent() {
    if (width < 1 || height < 1 || !extent) return S_OK;
    const WKSEnvelope box = cornersOf(extent.get());
    const double cellX = (box.xmax - box.xmin) / width, cellY = (box.ymax - box.ymin) / height;
    const double cell = std::min(cellX, cellY);
    // The test of the smaller side comes first, so cellY is above zero when it divides. Cells that
    // are square to within a millionth are left as they are.
    if (!(cell > 0) || std::fabs(1 - cellX / cellY) <= 1e-6) return S_OK;
    // The smaller side becomes the cell, so the finer resolution is kept: 10 by 10 cells over 10
    // by 20 units measure 1 by 2, and turn into 20 rows of cells of 1.
    width = cellsAcross(box.xmax - box.xmin, cell);
    height = cellsAcross(box.ymax - box.ymin, cell);
    extent->PutCoords(box.xmin, box.ymax - height * cell, box.xmin + width * cell, box.ymax);
    Invalidate();
    return S_OK;
}

HRESULT BasicRaster::AdjustCellsize(IPnt** size) {
    if (size) *size = nullptr;
    if (!extent || !query<ISensorXform>(geodataXform)) return S_FALSE;
    double cellX = nativeCellWidth, cellY = nativeCellHeight;
    geodataXform->TransformCellsize(norvTransformForward, &cellX, &cellY, extent.get());
    if (!(cellX > 0) || !(cellY > 0)) return S_FALSE;  // not possible anywhere in the extent
    const WKSEnvelope box = cornersOf(extent.get());
    // Rounds to the nearest count: 100 units with cells of 3 give 33.33 + 0.5, so 33 columns. The
    // point handed back still holds 3, not 100 / 33.
    RETURN_IF_FAILED(put_Width(saturated<int32_t>((box.xmax - box.xmin) / cellX + 0.5)));
    RETURN_IF_FAILED(put_Height(saturated<int32_t>((box.ymax - box.ymin) / cellY + 0.5)));
    if (!size) return S_OK;
    ComPtr<IPnt> point;
    RETURN_IF_FAILED(makePnt(cellX, cellY, point));
    return point.copyTo(size);
}

}
