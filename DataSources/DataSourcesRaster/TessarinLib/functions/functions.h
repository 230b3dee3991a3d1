// The raster function framework: the bases of raster functions and their arguments, and what walks, opens and describes function raster datasets.
#pragma once
#include "functions/Values.h"
#include "functions/arguments/BasicFunctionArguments.h"
#include "functions/base/BasicFunction.h"
#include "functions/base/BasicProperties.h"
#include "functions/inputs/Footprints.h"
#include "functions/inputs/SynchronizeConstantZ.h"
#include "functions/multidimensional/FunctionDatasets.h"
#include "functions/templates/RasterValues.h"
#include "functions/tree/FunctionTree.h"
#include "functions/tree/Maintenance.h"
