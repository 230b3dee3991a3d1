// Qualified table names, and names of formats.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// "WVM_<name>_<suffix>"; in remote databases preceded by the database and owner from the name.
TESSARIN_API HRESULT ConstructTableName(norvWorkspaceType type, const wchar_t* name, const wchar_t* suffix, BSTR* result);
// name: "database.owner.table". Parts that are missing leave their output unchanged; S_FALSE for more than three parts.
TESSARIN_API HRESULT ParseTableName(const wchar_t* name, BSTR* database, BSTR* owner, BSTR* table);
TESSARIN_API HRESULT QualifyTableName(const wchar_t* database, const wchar_t* owner, const wchar_t* table, BSTR* result);
TESSARIN_API bool IsDBaseTable(ITable* table);  // whether the table's workspace is a folder of dBase tables
// Whether the raster is a cache of rendered tiles, not of data.
TESSARIN_API bool IsMapCacheDataset(IRaster* raster);
TESSARIN_API bool IsMapCacheDataset(IRasterDataset* dataset);
TESSARIN_API bool IsMapCacheDataset(const wchar_t* format);
TESSARIN_API bool IsNonGDALFormat(const wchar_t* format);  // whether the bands of the format are committed one by one
TESSARIN_API HRESULT DeriveRasterFormat(const wchar_t* path, BSTR* format);  // from the path alone: "TIFF"

}
