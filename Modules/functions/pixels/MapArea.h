#pragma once
#include "pixelops/pixelops.h"

// A polygon or rectangle that decides which cells of a block stay valid, on grids in any coordinate system. A cell lies where its centre does.
class MapArea {
public:
    HRESULT put(IGeometry* area);  // null: everywhere. E_INVALIDARG: it has no inside
    // Makes the cells outside of the area invalid, or those inside of it.
    HRESULT clip(bool keepsInside, IPnt* topLeft, IRaster* grid, IPixelBlock* block);

private:
    HRESULT projectTo(ISpatialReference* reference);

    ComPtr<IGeometry> polygon;
    PolygonRasterizer outline;  // in the coordinates of the last grid
    ComPtr<ISpatialReference> outlineReference;
    bool isProjected = false;
    std::vector<uint8_t> inside;  // a bit a cell of the block
};
