// The raster object model: what the rasters, bands, datasets, names and geodata transforms of the modules derive from, and the masks, block
// walks and record streams that go with them.
#pragma once
#include "raster/BasicRaster.h"
#include "raster/FilteredRaster.h"
#include "raster/RasterBandCollection.h"
