// The raster object model: base classes of the rasters, bands, datasets, names and geodata transforms in the modules, with masks, block
// cursors and record streams.
#pragma once
#include "raster/BasicRaster.h"
#include "raster/BasicRasterBand.h"
#include "raster/BasicRasterDataset.h"
#include "raster/BasicRasterName.h"
#include "raster/BasicXform.h"
#include "raster/BitMask.h"
#include "raster/FilteredRaster.h"
#include "raster/ObjectLock.h"
#include "raster/PixelBlockCursorImpl.h"
#include "raster/PixelBlockLoaderHelper.h"
#include "raster/RLE.h"
#include "raster/RasterBandCollection.h"
#include "raster/RasterIO.h"
#include "raster/RasterScan.h"
