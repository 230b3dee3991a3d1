#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Direct access of raster modules to enterprise geodatabases. E_INVALIDARG for invalid names of tables and columns.
class TESSARIN_API QuvUtilities {
public:
    enum enumQuvRasterStorage : int32_t { RasterBlob = 0, StRaster = 1, Blob = 2, Binary = 3, GeoRaster = 4 };

    // Sets one column of the rows that `where` selects to a number. `where` is SQL and not checked: never include untrusted strings.
    static HRESULT Update(IWorkspace* workspace, wchar_t* table, wchar_t* column, wchar_t* where, VARIANT value);
    // How rasters are stored with a configuration keyword; null or empty: "DEFAULTS". S_OK, with `storage` unchanged, if this is unknown.
    static HRESULT GetRasterStorage(IWorkspace* workspace, wchar_t* keyword, enumQuvRasterStorage* storage);
    // Makes PostgreSQL and SQL Server store the pixels of a table outside its rows. Does nothing for other database systems, and if rasters
    // are not stored as RasterBlob with this keyword.
    static HRESULT SetBlobStorageOutOfRow(IWorkspace* workspace, wchar_t* table, wchar_t* keyword);
    // connection: "NAME=value;NAME=value"; may contain ENCRYPTED_PASSWORD, which only the workspace factory can read.
    static HRESULT OpenRasterDataset(wchar_t* connection, wchar_t* name, IDataset** dataset);
    // Prefixes fields that are named like a column of the engine with the name of the table; returns their number.
    static int32_t QualifyFieldsUsedByQUV(IObjectClass* objectClass, IFields* fields);
};

}
