/*
 * Masks the cells of a block that lie outside a shape, or inside it. put or putRaster sets the
 * shape and drops what was derived from the former one; clip then works out where the block lies
 * and takes the cheapest way that fits. A block within a rectangle is left alone, a rectangle in
 * the grid's reference removes rows and columns, a raster's frame in another reference is looked
 * up cell by cell, and other shapes are projected and rasterized. The outline and the footprint
 * function are kept between calls, so clip changes the object's state.
 */
#include "Modules/functions/pixels/MapArea.h"
#include "Modules/functions/pixels/FootprintDataset.h"
#include "pixelops/MaskBits.h"
#include "raster/FilteredRaster.h"
#include "util/SpatialReferences.h"

inline namespace tessarin {

HRESULT MapArea::put(IGeometry* area) {
    polygon.reset();
    rectangle.reset();
    frame.reset();
    rasterColumns = rasterRows = 0;
    // No real cell has size 0, so the next projectTo builds a new outline.
    outlineCellSize = 0;
    // Without an area, polygon stays null and clip leaves blocks unchanged.
    if (!area) return S_OK;
    VARIANT_BOOL isEmpty = VARIANT_TRUE;
    area->get_IsEmpty(&isEmpty);
    if (isEmpty) return E_INVALIDARG;
    // Only an envelope sets rectangle, on which the shortcuts in clip depend; a polygon takes the
    // long way even if it is a box.
    if (const auto box = query<IEnvelope>(area)) {
        const auto shape = createObject<IRectangleShape>(CLSID_Polygon);
        if (!shape) return E_FAIL;
        RETURN_IF_FAILED(shape->SetRectangle(box.get()));
        polygon = query<IGeometry>(shape);
        RETURN_IF_FAILED(polygon->get_Envelope(&rectangle));  // the box itself may be a live one
    }
    else if (query<IPolygon>(area) && query<IArea>(area)) polygon = area;
    return polygon ? S_OK : E_INVALIDARG;
}

// Cells whose centre lies on the edge belong to the raster, whichever way it is rounded.
HRESULT MapArea::putRaster(IEnvelope* extent, int32_t columns, int32_t rows) {
    constexpr double sliver = 1e-6;  // of a cell
    ComPtr<IEnvelope> box;
    double width = 0, height = 0;
    RETURN_IF_FAILED(CloneAs(extent, &box));
    RETURN_IF_FAILED(box->get_Width(&width));
    RETURN_IF_FAILED(box->get_Height(&height));
    // With 100 columns over 1000 units, the margin is 0.00001 units, far too little to reach the
    // next cell's centre.
    RETURN_IF_FAILED(box->Expand(sliver * width / columns, sliver * height / rows, VARIANT_FALSE));
    RETURN_IF_FAILED(put(box.get()));
    // Set after put, which resets both to 0.
    rasterColumns = columns;
    rasterRows = rows;
    return S_OK;
}

// Most blocks lie within the frame of their raster. This is checked in the frame's own coordinates: a frame around the whole Earth has no
// outline on some grids.
bool MapArea::covers(const WKSEnvelope& bounds, ISpatialReference* reference) const {
    if (!rectangle) return false;
    ComPtr<ISpatialReference> system;
    WKSEnvelope outer, inner = bounds;
    rectangle->get_SpatialReference(&system);
    if (system.get() != reference && IsValidSpatialReference(system.get()) && IsValidSpatialReference(reference)) {
        const auto box = makeEnvelope(bounds.xmin, bounds.ymin, bounds.xmax, bounds.ymax, reference);
        if (box->Project(system.get()) != S_OK || FAILED(box->QueryWKSEnvelope(&inner))) return false;
    }
    if (FAILED(rectangle->QueryWKSEnvelope(&outer))) return false;
    const bool isRound = query<IGeographicCoordinateSystem>(system) && outer.xmax - outer.xmin > 359.999;  // no longitude lies outside
    // On a frame from -180 to 180, a block from 170 to 190 is covered, so only latitudes are
    // compared.
    return (isRound || (inner.xmin >= outer.xmin && inner.xmax <= outer.xmax)) && inner.ymin >= outer.ymin && inner.ymax <= outer.ymax;
}

// Long edges bend with the projection: the outline follows them to a hundredth of a cell.
HRESULT MapArea::projectTo(ISpatialReference* reference, double cellSize) {
    const bool isSameReference = outlineReference.get() == reference || IsSameSpatialReference(outlineReference.get(), reference);
    // Blocks of one grid share a cell size and reference, so the outline is built once for them.
    if (cellSize == outlineCellSize && isSameReference) return S_OK;
    ComPtr<ISpatialReference> source;
    ComPtr<IGeometry> projectedPolygon = polygon;
    polygon->get_SpatialReference(&source);
    if (IsValidSpatialReference(source.get()) && IsValidSpatialReference(reference) && !IsSameSpatialReference(source.get(), reference)) {
        // The original polygon has to keep its reference, since each new grid projects from it
        // again.
        RETURN_IF_FAILED(CloneAs(polygon.get(), &projectedPolygon));
        const auto projection = query<IDatumProjection2>(projectedPolygon);
        if (!projection) return E_NOINTERFACE;
        RETURN_IF_FAILED(projection->ProjectFlaggedWith(reference, norvTransformForward, nullptr, VARIANT_FALSE, 0, cellSize / 100,
                                                        norvProjectDensified));
    }
    outline = PolygonRasterizer();
    RETURN_IF_FAILED(PolygonRasterizer::RasterizeDomain(projectedPolygon.get(), &outline));
    outlineReference = reference;
    outlineCellSize = cellSize;
    return S_OK;
}

bool MapArea::isFrameOn(ISpatialReference* reference) const {
    ComPtr<ISpatialReference> system;
    if (!rectangle) return false;
    rectangle->get_SpatialReference(&system);
    // If either reference is unknown, the coordinates are compared as they are.
    return !IsValidSpatialReference(system.get()) || !IsValidSpatialReference(reference) || IsSameSpatialReference(system.get(), reference);
}

// In its own spatial reference, a rectangle removes whole rows and columns. Grids begin at any longitude, and it may lie at both ends.
HRESULT MapArea::clipToFrame(const WKSEnvelope& bounds, double fullTurn, IPixelBlock* block) const {
    WKSEnvelope frameBox;
    int32_t width = 0, height = 0, planes = 0, next = 0;
    block->get_Width(&width);
    block->get_Height(&height);
    block->get_Planes(&planes);
    RETURN_IF_FAILED(rectangle->QueryWKSEnvelope(&frameBox));
    const double cellWidth = (bounds.xmax - bounds.xmin) / width, cellHeight = (bounds.ymax - bounds.ymin) / height;
    const auto firstCell = [](double distance, double cell, int32_t count) {  // whose centre lies that far from the start, or farther
        // With cells of 10, a distance of 25 gives ceil(2.5 - 0.5) = 2, the cell whose centre is
        // at 25; 26 gives 3. The clamp keeps a frame beyond the block within 0 to count.
        return saturated<int32_t>(std::clamp(std::ceil(distance / cell - 0.5), 0.0, double(count)));
    };
    // Rows from top up to, but without, bottom stay. If the frame lies above or below the block,
    // both limits coincide and all rows are cleared.
    const int32_t top = firstCell(bounds.ymax - frameBox.ymax, cellHeight, height),
                  bottom = std::max(top, firstCell(bounds.ymax - frameBox.ymin, cellHeight, height));
    std::vector<std::pair<int32_t, int32_t>> outside;  // columns
    // The shifts place the frame from left to right, so next only grows and the gaps between the
    // copies are collected. For a block from 0 to 360 in cells of 1 and a frame from -10 to 10,
    // columns 0 to 9 and 350 to 359 stay. Without a full turn, the second and third pass find
    // nothing new.
    for (const double shift : {fullTurn, 0.0, -fullTurn}) {
        const int32_t first = std::max(next, firstCell(frameBox.xmin - shift - bounds.xmin, cellWidth, width)),
                      end = std::max(next, firstCell(frameBox.xmax - shift - bounds.xmin, cellWidth, width));
        if (first < end && next < first) outside.emplace_back(next, first);
        if (first < end) next = end;
    }
    if (next < width) outside.emplace_back(next, width);
    for (int32_t i = 0; i < planes; ++i) {
        const PixelPlane plane = planeOf(block, i);
        const auto clear = [&](int32_t row, int32_t column, size_t count) {
            // Mask bits run on from row to row without padding, so whole rows can be cleared in
            // one go.
            MaskBits::fill(plane.mask, size_t(row) * size_t(width) + size_t(column), count, false);
        };
        if (!plane || !plane.mask) return E_INVALIDARG;
        clear(0, 0, size_t(top) * size_t(width));
        clear(bottom, 0, size_t(height - bottom) * size_t(width));
        for (int32_t row = top; row < bottom; ++row)
            for (const auto& [first, end] : outside) clear(row, first, size_t(end - first));
    }
    return S_OK;
}

// In some spatial references, the outline of a frame is unreliable: each cell is looked up, like those of stored pixels.
HRESULT MapArea::clipToCells(IPnt* topLeft, IRaster* grid, IPixelBlock* block) {
    int32_t width = 0, height = 0, planes = 0;
    ComPtr<IPixelBlock> cells;
    block->get_Width(&width);
    block->get_Height(&height);
    block->get_Planes(&planes);
    // Built on first use and kept until put is called. The member is set only after Bind has
    // succeeded, so a failure leaves nothing half-made behind.
    if (!frame) {
        const auto dataset = makeObject<FootprintDataset>();
        ComPtr<IRasterFunction> newFrame;
        RETURN_IF_FAILED(dataset->Define(rasterColumns, rasterRows, rectangle.get()));
        RETURN_IF_FAILED(HxCreateInstance(CLSID_IdentityFunction, newFrame));
        RETURN_IF_FAILED(newFrame->Bind(dataset->asUnknown()));
        frame = newFrame;
    }
    RETURN_IF_FAILED(makeBlock(1, width, height, rstPixelU8, cells));
    RETURN_IF_FAILED(frame->Read(topLeft, grid, cells.get()));
    for (int32_t i = 0; i < planes; ++i) BitMask(block, i).Intersect(BitMask(cells.get(), 0), 0, 0, 0, 0, width, height);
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
    // Image coordinates cannot be compared with a map area, so nothing is clipped.
    if (query<IImageCoordinateSystem>(reference)) return S_OK;
    block->get_Width(&width);
    block->get_Height(&height);
    block->get_Planes(&planes);
    if (columns < 1 || rows < 1 || width < 1 || height < 1) return E_INVALIDARG;

    const double cellWidth = (box.xmax - box.xmin) / columns, cellHeight = (box.ymax - box.ymin) / rows;
    // topLeft counts cells of the grid, rows downwards: with cells of 10 from xmin 1000, column 5
    // starts at 1050.
    const double left = box.xmin + column * cellWidth, top = box.ymax - row * cellHeight;
    const WKSEnvelope bounds{left, top - height * cellHeight, left + width * cellWidth, top};
    // The shortcuts serve only keepsInside; clearing the inside needs the outline.
    if (keepsInside && covers(bounds, reference.get())) return S_OK;
    const double fullTurn = GetFullTurn(reference.get());
    if (keepsInside && isFrameOn(reference.get())) return clipToFrame(bounds, fullTurn, block);
    // Only putRaster makes rasterColumns positive, so this is a raster's frame in another
    // reference.
    if (keepsInside && rasterColumns > 0) return clipToCells(topLeft, grid, block);
    RETURN_IF_FAILED(projectTo(reference.get(), std::min(cellWidth, cellHeight)));
    // One bit per cell, rounded up to bytes: 10 by 10 cells take 13.
    inside.assign((size_t(width) * size_t(height) + 7) / 8, 0);
    // grids begin at any longitude, and an area may lie at both ends
    for (int32_t shift = fullTurn ? -1 : 0; shift <= (fullTurn ? 1 : 0); ++shift) {
        const auto shiftedBox = makeEnvelope(bounds.xmin + shift * fullTurn, bounds.ymin, bounds.xmax + shift * fullTurn, bounds.ymax);
        // the outline is empty if the area is outside the spatial reference
        if (outline.Init(cellWidth, cellHeight, shiftedBox.get(), -1, 0) == E_PENDING) break;
        for (Run run; outline.Next(&run) == S_OK;) {
            // col1 is the last column of the run, hence the added 1. Runs may reach beyond the
            // block, and unclipped they would spill into the next row's bits: at width 256, 250 to
            // 300 becomes 250 up to, but without, 256.
            const int32_t first = std::max(run.col0, 0), end = std::min(run.col1, width - 1) + 1;
            if (first >= end || run.row < 0 || run.row >= height) continue;
            MaskBits::fill(inside.data(), size_t(run.row) * size_t(width) + size_t(first), size_t(end - first), true);
        }
    }
    const uint8_t flip = keepsInside ? 0 : 0xFF;
    for (int32_t i = 0; i < planes; ++i) {
        const PixelPlane plane = planeOf(block, i);
        if (!plane || !plane.mask) return E_INVALIDARG;
        // The AND keeps pixels masked that were invalid before.
        for (size_t byte = 0; byte < inside.size(); ++byte) plane.mask[byte] &= inside[byte] ^ flip;
    }
    return S_OK;
}

}
