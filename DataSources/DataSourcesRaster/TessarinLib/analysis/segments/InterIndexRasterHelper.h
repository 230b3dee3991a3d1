#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// The index raster of segments that extend over several tiles, stored next to a segmented raster: its name, properties and positions.
class TESSARIN_API InterIndexRasterHelper {
public:
    void CreateInterIndexFnFromSegmFn(const String& segmented, String& companion) const;  // "a.tif": "a_interIndex.tif"
    HRESULT OpenRaster(const String& path, IRaster** raster) const;
    // AddInfo and GetInfo use key properties of the raster's dataset; E_FAIL if it does not support them. GetInfo also fails if one is
    // missing. largestSegment: in pixels.
    HRESULT AddInfo(IRaster* raster, int32_t tileSize, int32_t interSegments, double largestSegment) const;
    HRESULT GetInfo(IRaster* raster, int32_t& tileSize, int32_t& interSegments, double& largestSegment) const;
    // The extent of `block` in map coordinates. origin: the pixel of the raster at which the block begins.
    HRESULT ComputeBlockExtent(IPnt* origin, IRaster* raster, IPixelBlock* block, double& xmin, double& xmax, double& ymin,
                               double& ymax) const;
    HRESULT ComputePosition(IEnvelope* envelope, IRaster* raster, IPnt* position) const;  // the pixel nearest to the upper-left corner
};

}
