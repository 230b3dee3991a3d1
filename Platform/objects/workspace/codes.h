#pragma once
#include "com/types.h"

inline namespace tessarin {

enum norvDatasetType : int32_t {
    norvDatasetTypeNone = -1, norvDatasetTypeUnknown = 0,   // no dataset has these two
    norvDatasetTypeOther = 1,                               // workspaces, tables and all without a code of their own
    norvDatasetTypeRaster = 12, norvDatasetTypeRasterBand = 13, norvDatasetTypeRasterCatalog = 16, norvDatasetTypeMosaic = 29
};
enum norvWorkspaceType : int32_t { norvWorkspaceFolder = 0, norvWorkspaceLocalDatabase = 1, norvWorkspaceRemoteDatabase = 2 };
enum norvFieldType : int32_t {
    norvFieldSmallInteger = 0, norvFieldInteger = 1, norvFieldSingle = 2, norvFieldDouble = 3,  // 0 to 3 are plain numbers
    norvFieldText = 4, norvFieldDate = 5, norvFieldObjectId = 6, norvFieldGeometry = 7, norvFieldBlob = 8, norvFieldRaster = 9
};
enum norvSQLFunctionName : int32_t { norvSQLMinimum = 0, norvSQLMaximum, norvSQLCount, norvSQLSum, norvSQLAverage };

}
