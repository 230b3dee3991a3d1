// Fixtures that create small rasters, datasets, tables, workspaces and functions in one line, and functions to inspect them.
#pragma once
#include "Modules/testing/TemporaryFolder.h"
#include "Modules/testing/WebServer.h"
#include "Modules/testing/functions.h"
#include "Modules/testing/objects.h"
#include "Modules/testing/partialObjects.h"
#include "Modules/testing/printing.h"
#include "Modules/testing/rasters.h"
#include "Modules/testing/tables.h"
#include "Modules/testing/tiffTags.h"
