#pragma once
#include "com/types.h"

inline namespace tessarin {

// rows are locked by another process: callers wait 300 ms and try again
inline constexpr HRESULT TABLE_E_LOCKED        = HRESULT(0x8004021B);
inline constexpr HRESULT TABLE_E_SCHEMA_LOCKED = HRESULT(0x8004022D);  // the schema is; same treatment
inline constexpr HRESULT TABLE_E_VALUE_REFUSED = HRESULT(0x80040658);  // put_Value: the field cannot take such a value; row copies skip it
inline constexpr HRESULT WORKSPACE_E_CONNECT   = HRESULT(0x8004800A);  // "Failed to open a GeoDatabase connection"
inline constexpr HRESULT DATASET_E_EXISTS      = HRESULT(0x80048008);  // "Raster dataset already exists"
inline constexpr HRESULT DATASET_E_MISSING     = HRESULT(0x80070002);  // no such workspace, dataset, table or row

enum norvDatasetType : int32_t {
    norvDatasetTypeNone = -1, norvDatasetTypeUnknown = 0,   // 0 is never owned by anybody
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
