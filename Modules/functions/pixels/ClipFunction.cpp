/*
 * Cuts a raster to an extent and, if one is given, to a geometry, by clearing mask bits and
 * leaving pixel values as they are. define settles the arguments first: it snaps the extent to the
 * input's cells and hands it to one MapArea, the geometry to another. Read then lets the base
 * class fill the block and passes it through both areas, so it depends on a define that has
 * succeeded.
 */
#include "Modules/functions/pixels/MapArea.h"
#include "Modules/functions/pixels/PixelFunction.h"
#include "objects/property/ValueObject.h"
#include "util/GeometryTransforms.h"
#include "util/SpatialReferences.h"

inline namespace tessarin {

namespace {

enum ClippingType : int32_t { keepInside = 1, keepOutside = 2 };

class ClipFunction final : public StoredByClass<ClipFunction, PixelFunction, IClippingFunction> {
public:
    ClipFunction() { m_invalidKeyProperties.clear(); }
    static constexpr GUID classId = CLSID_ClipFunction;
    HRESULT Read(IPnt* topLeft, IRaster* grid, IPixelBlock* block) override;

protected:
    HRESULT define(RasterFunctionArguments& values, IRasterInfo* info) override;

private:
    MapArea frame, area;
    int32_t type = keepInside;
};

// Extends the box to whole cells of the input: pixels keep their positions and are not resampled.
HRESULT growToCells(IRasterInfo* input, IEnvelope* extent) {
    ComPtr<IEnvelope> inputExtent;
    ComPtr<IPnt> cellSize;
    WKSEnvelope grid, box;
    double width = 0, height = 0;
    RETURN_IF_FAILED(input->get_Extent(&inputExtent));
    RETURN_IF_FAILED(input->get_CellSize(&cellSize));
    if (!inputExtent || !cellSize) return E_INVALIDARG;
    RETURN_IF_FAILED(cellSize->QueryCoords(&width, &height));
    RETURN_IF_FAILED(inputExtent->QueryWKSEnvelope(&grid));
    RETURN_IF_FAILED(extent->QueryWKSEnvelope(&box));
    constexpr double tolerance = 1e-6;
    // Edges become cell numbers counted from the input's left edge. With cells 10 wide from 0, a
    // box from 25 to 47 gives floor(2.5) = 2 and ceil(4.7) = 5, so it grows to 20 to 50. The
    // tolerance keeps an edge at 2.9999999 cells from adding a whole column.
    const double left = std::floor((box.xmin - grid.xmin) / width + tolerance),
                 right = std::ceil((box.xmax - grid.xmin) / width - tolerance);
    const double top = std::floor((grid.ymax - box.ymax) / height + tolerance),
                 bottom = std::ceil((grid.ymax - box.ymin) / height - tolerance);
    // The test is negated so that NaN fails too, as a cell width of 0 can produce. Cell numbers
    // may be negative, since the box may reach beyond the input.
    if (!(right - left >= 1 && right - left < INT32_MAX && bottom - top >= 1 && bottom - top < INT32_MAX)) return E_INVALIDARG;
    return extent->PutCoords(grid.xmin + left * width, grid.ymax - bottom * height, grid.xmin + right * width, grid.ymax - top * height);
}

HRESULT ClipFunction::define(RasterFunctionArguments& values, IRasterInfo* info) {
    ComPtr<IEnvelope> argumentExtent, extent;
    ComPtr<ISpatialReference> reference, extentReference;
    VARIANT_BOOL isEmpty = VARIANT_TRUE;
    type = values.choice(L"ClippingType", keepInside);
    if (type != keepInside && type != keepOutside) return invalid(L"ClippingType");
    const auto shape = values.object<IGeometry>(L"ClippingGeometry");
    // Without a geometry, area stays empty and clips nothing; a value that is set but yields no
    // geometry is an error.
    if ((!shape && values.has(L"ClippingGeometry")) || FAILED(area.put(shape.get()))) return invalid(L"ClippingGeometry");

    values.GetValue(L"Extent", &argumentExtent);
    // A copy, since projecting and snapping change it in place.
    if (!argumentExtent || FAILED(CloneAs(argumentExtent.get(), &extent))) return invalid(L"Extent");
    info->get_SpatialReference(&reference);
    extent->get_SpatialReference(&extentReference);
    const bool needsProjection = IsValidSpatialReference(extentReference.get()) && IsValidSpatialReference(reference.get());
    if (needsProjection && FAILED(RasterUtil::Project(reference.get(), extent.get()))) return invalid(L"Extent");
    extent->get_IsEmpty(&isEmpty);
    if (isEmpty || FAILED(growToCells(info, extent.get()))) return invalid(L"Extent");
    RETURN_IF_FAILED(extent->putref_SpatialReference(reference.get()));
    RETURN_IF_FAILED(putMapExtent(info, extent.get()));
    int32_t columns = 0, rows = 0;
    info->get_Columns(&columns);
    info->get_Rows(&rows);
    RETURN_IF_FAILED(frame.putRaster(extent.get(), columns, rows));
    // The input's statistics also count pixels that are now cut away.
    return query<IRasterInfoBands>(info)->ClearStatsHistograms();
}

HRESULT ClipFunction::Read(IPnt* topLeft, IRaster* grid, IPixelBlock* block) {
    RETURN_IF_FAILED(BasicFunction::Read(topLeft, grid, block));
    return guarded([&]() -> HRESULT {
        RETURN_IF_FAILED(frame.clip(true, topLeft, grid, block));
        // The type applies to the geometry alone; cells outside the extent are removed in either
        // case.
        return area.clip(type == keepInside, topLeft, grid, block);
    });
}

const RegisterClass<ClipFunction> registration{CLSID_ClipFunction, L"ClipFunction"};

}

}
