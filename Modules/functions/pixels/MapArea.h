#pragma once
#include "pixelops/pixelops.h"

inline namespace tessarin {

// A polygon or rectangle that determines which cells of a block stay valid, on grids in any spatial reference. A cell is inside if its
// centre is. On grids in image space all cells stay valid.
class MapArea {
public:
    HRESULT put(IGeometry* area);  // null: everywhere. E_INVALIDARG: it is empty, or not an area
    HRESULT putRaster(IEnvelope* extent, int32_t columns, int32_t rows);  // the area of a raster's cells, exact in all spatial references
    // Makes the cells outside the area invalid, or those inside it if keepsInside is false.
    HRESULT clip(bool keepsInside, IPnt* topLeft, IRaster* grid, IPixelBlock* block);

private:
    bool covers(const WKSEnvelope& bounds, ISpatialReference* reference) const;
    bool isFrameOn(ISpatialReference* reference) const;
    HRESULT clipToFrame(const WKSEnvelope& bounds, double fullTurn, IPixelBlock* block) const;
    HRESULT clipToCells(IPnt* topLeft, IRaster* grid, IPixelBlock* block);
    HRESULT projectTo(ISpatialReference* reference, double cellSize);

    ComPtr<IGeometry> polygon;
    ComPtr<IEnvelope> rectangle;  // null: the area has another shape
    int32_t rasterColumns = 0, rasterRows = 0;  // 0: the area is not that of a raster
    ComPtr<IRasterFunction> frame;  // reads cells that are valid within the raster; created for the first grid in another spatial reference
    PolygonRasterizer outline;  // in the coordinates of the last grid
    ComPtr<ISpatialReference> outlineReference;
    double outlineCellSize = 0;  // 0: no outline yet
    std::vector<uint8_t> inside;  // one bit per cell of the block
};

}
