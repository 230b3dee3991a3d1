#include "Modules/functions/pixels/MapArea.h"
#include "pixelops/MaskBits.h"
#include "util/Create.h"
#include "util/GeometryTransforms.h"
#include "util/SpatialReferences.h"

HRESULT MapArea::put(IGeometry* area) {
    polygon.reset();
    isProjected = false;
    if (!area) return S_OK;
    VARIANT_BOOL isEmpty = VARIANT_TRUE;
    area->get_IsEmpty(&isEmpty);
    if (isEmpty) return E_INVALIDARG;
    if (const auto box = query<IEnvelope>(area)) {
        const auto rectangle = createObject<IRectangleShape>(CLSID_Polygon);
        if (!rectangle) return E_FAIL;
        RETURN_IF_FAILED(rectangle->SetRectangle(box.get()));
        polygon = query<IGeometry>(rectangle);
    }
    else if (query<IPolygon>(area) && query<IArea>(area)) polygon = area;
    return polygon ? S_OK : E_INVALIDARG;
}

HRESULT MapArea::projectTo(ISpatialReference* reference) {
    if (isProjected && (outlineReference.get() == reference || IsSameSpatialReference(outlineReference.get(), reference))) return S_OK;
    ComPtr<ISpatialReference> own;
    ComPtr<IGeometry> projected = polygon;
    polygon->get_SpatialReference(&own);
    if (IsValidSpatialReference(own.get()) && IsValidSpatialReference(reference) && !IsSameSpatialReference(own.get(), reference))
        RETURN_IF_FAILED(ShapePreservingProject(polygon.get(), reference, &projected));
    outline = PolygonRasterizer();
    RETURN_IF_FAILED(PolygonRasterizer::RasterizeDomain(projected.get(), &outline));
    outlineReference = reference;
    isProjected = true;
    return S_OK;
}

HRESULT MapArea::clip(bool keepsInside, IPnt* topLeft, IRaster* grid, IPixelBlock* block) {
    if (!polygon) return S_OK;
    const auto raster = query<IRasterProps>(grid);
    if (!topLeft || !raster || !block) return E_INVALIDARG;
    ComPtr<IEnvelope> extent;
    ComPtr<ISpatialReference> reference;
    WKSEnvelope box;
    double column = 0, row = 0;
    int32_t columns = 0, rows = 0, width = 0, height = 0, planes = 0;
    RETURN_IF_FAILED(raster->get_Extent(&extent));
    RETURN_IF_FAILED(extent->QueryWKSEnvelope(&box));
    RETURN_IF_FAILED(raster->get_Width(&columns));
    RETURN_IF_FAILED(raster->get_Height(&rows));
    RETURN_IF_FAILED(topLeft->QueryCoords(&column, &row));
    raster->get_SpatialReference(&reference);
    block->get_Width(&width);
    block->get_Height(&height);
    block->get_Planes(&planes);
    if (columns < 1 || rows < 1 || width < 1 || height < 1) return E_INVALIDARG;
    RETURN_IF_FAILED(projectTo(reference.get()));

    const double cellWidth = (box.xmax - box.xmin) / columns, cellHeight = (box.ymax - box.ymin) / rows;
    const double left = box.xmin + column * cellWidth, top = box.ymax - row * cellHeight;
    const auto frame = makeEnvelope(left, top - height * cellHeight, left + width * cellWidth, top);
    inside.assign((size_t(width) * size_t(height) + 7) / 8, 0);
    if (outline.Init(cellWidth, cellHeight, frame.get(), -1, 0) != E_PENDING)  // nothing is left of an area beyond the coordinate system
        for (Run run; outline.Next(&run) == S_OK;) {
            const int32_t first = std::max(run.col0, 0), end = std::min(run.col1, width - 1) + 1;
            if (first >= end || run.row < 0 || run.row >= height) continue;
            MaskBits::fill(inside.data(), size_t(run.row) * size_t(width) + size_t(first), size_t(end - first), true);
        }
    const uint8_t flip = keepsInside ? 0 : 0xFF;
    for (int32_t i = 0; i < planes; ++i) {
        const PixelPlane plane = planeOf(block, i);
        if (!plane || !plane.mask) return E_INVALIDARG;
        for (size_t byte = 0; byte < inside.size(); ++byte) plane.mask[byte] &= inside[byte] ^ flip;
    }
    return S_OK;
}
