/*
 * Reads rows of the finished attribute table and lays the grid of tiles over a raster. The grid
 * first covers the whole raster, either from its corner or, for grid-aligned tiles, from a
 * multiple of the tile size in map coordinates. An envelope then strips outer rows and columns of
 * tiles.
 */
#include "analysis/segments/SegmentAttributes.h"
#include <cmath>
#include "analysis/segments/SegmentPixels.h"

inline namespace tessarin {

namespace {

// A null reference counts as an unknown one. Two unknown references match, but an unknown one does
// not match a known one.
bool areSameReference(ISpatialReference* a, ISpatialReference* b) {
    const bool hasA = a && !rasterobject::isUnknown(a), hasB = b && !rasterobject::isUnknown(b);
    if (!hasA || !hasB) return hasA == hasB;
    const auto clone = query<IClone>(a);
    VARIANT_BOOL equal = VARIANT_FALSE;
    return a == b || (clone && SUCCEEDED(clone->IsEqual(query<IClone>(b).get(), &equal)) && equal);
}

}

void SegmentAttributes::GetActiveAttributes(int32_t segment, std::vector<double>& values) const {
    values.resize(activeCols.size());
    for (size_t i = 0; i < values.size(); ++i) values[i] = attributeTable[size_t(segment) * tableColumns + size_t(activeCols[i])];
}

HRESULT SegmentAttributes::GetTilingParams(IRaster* raster, double& x0, double& y0, int32_t& tilesX, int32_t& tilesY) const {
    return GetTilingParams(nullptr, raster, x0, y0, tilesX, tilesY);
}

HRESULT SegmentAttributes::GetTilingParams(IEnvelope* envelope, IRaster* raster, double& x0, double& y0, int32_t& tilesX,
                                           int32_t& tilesY) const {
    if (!raster) return E_POINTER;
    const auto props = query<IRasterProps>(raster);
    if (!props) return E_FAIL;
    IndexRasterTiles grid{tileWidth, tileHeight};
    RETURN_IF_FAILED(grid.cover(raster));
    ComPtr<IEnvelope> extent;
    ComPtr<IPnt> cell;
    WKSEnvelope box, window;
    double cx = 0, cy = 0;
    RETURN_IF_FAILED(props->get_Extent(&extent));
    RETURN_IF_FAILED(props->MeanCellSize(&cell));
    RETURN_IF_FAILED(extent->QueryCoords(&box.xmin, &box.ymin, &box.xmax, &box.ymax));
    RETURN_IF_FAILED(cell->QueryCoords(&cx, &cy));
    if (envelope) {
        ComPtr<ISpatialReference> rasterReference, envelopeReference;
        props->get_SpatialReference(&rasterReference);
        envelope->get_SpatialReference(&envelopeReference);
        if (!areSameReference(rasterReference.get(), envelopeReference.get())) return E_NOTIMPL;
        RETURN_IF_FAILED(envelope->QueryCoords(&window.xmin, &window.ymin, &window.xmax, &window.ymax));
    }

    x0 = y0 = 0;
    tilesX = grid.columns, tilesY = grid.rows;
    if (gridAlignedTiles) {
        // With tiles of 100 pixels, cells of 2, xmin = 250 and xmax = 650, width is 200 and left
        // is 1. This gives tilesX = 4 - 1 = 3 and x0 = -25.
        const double width = tileWidth * cx, height = tileHeight * cy;
        const double left = std::floor(box.xmin / width), bottom = std::floor(box.ymin / height), top = std::ceil(box.ymax / height);
        tilesX = saturated<int32_t>(std::ceil(box.xmax / width) - left);
        tilesY = saturated<int32_t>(top - bottom);
        x0 = -std::trunc(box.xmin / cx - tileWidth * left + 0.5);
        // Pixel rows count downwards from the top edge but map y grows upwards, so the offset is
        // measured from the top of the grid.
        y0 = -std::trunc(tileHeight * top - box.ymax / cy + 0.5);
    }
    if (envelope) {
        // Tiles dropped at the left or top also move the origin. A merely touching edge is no
        // intersection.
        for (; tilesX > 0 && window.xmin >= box.xmin + (x0 + tileWidth) * cx; --tilesX) x0 += tileWidth;
        for (; tilesY > 0 && box.ymax - (y0 + tileHeight) * cy >= window.ymax; --tilesY) y0 += tileHeight;
        while (tilesX > 0 && box.xmin + (x0 + (tilesX - 1.0) * tileWidth) * cx >= window.xmax) --tilesX;
        while (tilesY > 0 && window.ymin >= box.ymax - (y0 + (tilesY - 1.0) * tileHeight) * cy) --tilesY;
    }
    return tilesX >= 1 && tilesY >= 1 ? S_OK : E_FAIL;
}
}
