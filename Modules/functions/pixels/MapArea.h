#pragma once
#include "pixelops/pixelops.h"

inline namespace tessarin {

// A polygon or rectangle that decides which cells of a block stay valid, on grids in any coordinate system of the map. A cell lies where
// its centre does. Grids in the space of an image lose none.
class MapArea {
public:
    HRESULT put(IGeometry* area);  // null: everywhere. E_INVALIDARG: it has no inside
    HRESULT putRaster(IEnvelope* extent, int32_t columns, int32_t rows);  // the place of its cells, exactly on all maps
    // Makes the cells outside of the area invalid, or those inside of it.
    HRESULT clip(bool keepsInside, IPnt* topLeft, IRaster* grid, IPixelBlock* block);

private:
    bool covers(const WKSEnvelope& place, ISpatialReference* reference) const;
    bool isFrameOn(ISpatialReference* reference) const;
    HRESULT clipToFrame(const WKSEnvelope& place, double turn, IPixelBlock* block) const;
    HRESULT clipToCells(IPnt* topLeft, IRaster* grid, IPixelBlock* block);
    HRESULT projectTo(ISpatialReference* reference, double cellSize);

    ComPtr<IGeometry> polygon;
    ComPtr<IEnvelope> rectangle;  // null: the area has another shape
    int32_t rasterColumns = 0, rasterRows = 0;  // 0: the area is not that of a raster
    ComPtr<IRasterFunction> frame;  // reads cells that are valid within the raster; made for the first grid on another map
    PolygonRasterizer outline;  // in the coordinates of the last grid
    ComPtr<ISpatialReference> outlineReference;
    double outlineCellSize = 0;  // 0: no outline yet
    std::vector<uint8_t> inside;  // a bit a cell of the block
};

}
