// Rasters stored in geodatabases as tiles: PloxRasterAttr is such a raster, the other classes are its parts.
#pragma once
#include "storage/geodatabase/PloxRasterAttr.h"
#include "storage/geodatabase/PloxRasterInsert.h"
#include "storage/geodatabase/PloxRasterUpdate.h"
