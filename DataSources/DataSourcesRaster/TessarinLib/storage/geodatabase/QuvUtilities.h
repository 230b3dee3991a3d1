#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// What raster modules ask of an enterprise geodatabase directly. Table and column names are checked before they get into a statement:
// E_INVALIDARG.
class TESSARIN_API QuvUtilities {
public:
    enum enumQuvRasterStorage : int32_t { RasterBlob = 0, StRaster = 1, Blob = 2, Binary = 3, GeoRaster = 4 };

    // Sets one column of the rows that `where` selects to a number. `where` is SQL and not checked: keep texts of others out.
    static HRESULT Update(IWorkspace* workspace, wchar_t* table, wchar_t* column, wchar_t* where, VARIANT value);
    // How the configuration keyword stores rasters; null or empty: "DEFAULTS". Left unchanged, with S_OK, where the workspace cannot tell.
    static HRESULT GetRasterStorage(IWorkspace* workspace, wchar_t* keyword, enumQuvRasterStorage* storage);
    // Lets the database keep the pixels of a table outside its rows, where that is done by a statement.
    static HRESULT SetBlobStorageOutOfRow(IWorkspace* workspace, wchar_t* table, wchar_t* keyword);
    // connection: "NAME=value;NAME=value"; a protected password is read by the workspace factory alone.
    static HRESULT OpenRasterDataset(wchar_t* connection, wchar_t* name, IDataset** dataset);
    // Fields called like a column of the engine's get the table's name in front; answers how many.
    static int32_t QualifyFieldsUsedByQUV(IObjectClass* objectClass, IFields* fields);
};

}
