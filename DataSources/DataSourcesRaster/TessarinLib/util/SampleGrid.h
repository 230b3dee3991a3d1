#pragma once
#include <vector>
#include "platform.h"
#include "util/RasterPropertyHelper.h"

inline namespace tessarin {

// Reads a raster as a small grid over its whole extent. The raster's own size is restored when this object is destroyed.
class SampleGrid {
public:
    SampleGrid(IRaster* raster, double budget);  // budget: the approximate maximum number of cells
    HRESULT read(ComPtr<IPixelBlock>& block) const;  // S_FALSE for a raster without cells
    void resize() const;  // call it after a change that restored the raster's own size

    int32_t columns = 0, rows = 0;
private:
    RasterPropertyHelper saved;
    ComPtr<IRaster> raster;
    ComPtr<IRasterProps> properties;
    bool isSmaller = false;
};

// The centres of the valid cells in map coordinates, with their values as heights. False for pixel types that cannot contain heights.
bool validCentres(const PixelPlane& plane, IEnvelope* extent, std::vector<WKSPointZ>& points);

}
