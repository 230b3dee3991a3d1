// Rasters in geodatabases, tile by tile: PloxRasterAttr is one of them; the other classes are what it is made of.
#pragma once
#include "storage/geodatabase/PloxRasterAttr.h"
#include "storage/geodatabase/PloxRasterInsert.h"
#include "storage/geodatabase/PloxRasterUpdate.h"
