/*
 * Keeps a snapshot of the settings passed to a sub-raster, so that one comparison with the current
 * settings shows whether they must be passed again.
 */
#pragma once
#include "raster/BasicRaster.h"
#include "raster/BasicRasterHelpers.h"
#include "raster/BasicRasterPlanes.h"

inline namespace tessarin {

// The properties of a raster that were last passed to one of the sub-rasters through which it reads.
struct BasicRaster::SubRasterState {
    // No real raster has a size of -1, so a new state differs from any actual one.
    int32_t width = -1, height = -1;
    rstPixelType pixelType = rstPixelUnknown;
    rstResamplingTypes resampleMethod = rstResampleUnknown;
    WKSEnvelope corners;
    ComPtr<ISpatialReference> reference;
    ComPtr<IGeoTransformationOperationSet> transformations;
    ComPtr<IMultidimensionalDefinition> definition;
    uint32_t noDataRevision = 0;

    // References, transformations and definition are compared by pointer: an equal but separate
    // object counts as a change, and an object edited in place does not.
    bool operator==(const SubRasterState& other) const {
        return width == other.width && height == other.height && pixelType == other.pixelType && resampleMethod == other.resampleMethod
            && corners.xmin == other.corners.xmin && corners.ymin == other.corners.ymin && corners.xmax == other.corners.xmax
            && corners.ymax == other.corners.ymax && reference.get() == other.reference.get()
            && transformations.get() == other.transformations.get() && definition.get() == other.definition.get()
            && noDataRevision == other.noDataRevision;
    }
};

}
