#pragma once
#include <vector>
#include "platform.h"
#include "util/RasterPropertyHelper.h"

inline namespace tessarin {

// A raster as a small grid over its whole extent. The raster has its own size again when the grid goes.
class SampleGrid {
public:
    SampleGrid(IRaster* raster, double budget);  // at most about that many cells
    HRESULT read(ComPtr<IPixelBlock>& block) const;  // S_FALSE for a raster without cells
    void resize() const;  // after a change that brought the raster's own size back

    int32_t columns = 0, rows = 0;
private:
    RasterPropertyHelper saved;
    ComPtr<IRaster> raster;
    ComPtr<IRasterProps> properties;
    bool isSmaller = false;
};

// The centres of the valid cells as map points with their values as heights. False for pixel types that hold no heights.
bool validCentres(const PixelPlane& plane, IEnvelope* extent, std::vector<WKSPointZ>& points);

}
