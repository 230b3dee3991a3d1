#pragma once
#include "com/types.h"
#include "objects/forward.h"

inline namespace tessarin {

// Makes the four tables; used by the geodatabase raster dataset and by tests. DATASET_E_EXISTS when one is there already.
HRESULT CreateRasterTables(IWorkspace* workspace, const wchar_t* columnName);

}
