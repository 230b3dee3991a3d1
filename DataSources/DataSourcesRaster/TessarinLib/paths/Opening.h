// From a path to the workspace, raster dataset, table or name behind it.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Whether a program has brought a reader of its own for NITF files (norvDataSourcesNITF.NITFWorkspaceFactory), and it takes this one.
// Without it such files are opened like all others. Opens what is asked for.
TESSARIN_API bool IsNITFDataset(const wchar_t* path, IWorkspace** workspace = nullptr, IRasterDataset** dataset = nullptr);
TESSARIN_API HRESULT CreateRasterWorkspace(const wchar_t* path, IWorkspace** workspace);  // the folder that the file lies in

namespace RasterUtil {

// A folder, a geodatabase, or memory: "in_memory" and "memory".
TESSARIN_API HRESULT OpenRasterWorkspace(const wchar_t* path, IWorkspace** workspace);
// A file, an address, the name of a subdataset, or a raster in a geodatabase: "scenes.jov/north".
TESSARIN_API HRESULT OpenRasterDataset(const wchar_t* path, IRasterDataset** dataset);
// Of a raster, which is opened for it, or of a mosaic dataset. Other types: E_INVALIDARG.
TESSARIN_API HRESULT GetDatasetName(norvDatasetType type, const wchar_t* path, IName** name);
TESSARIN_API HRESULT GetCompleteName(IName* name, BSTR* text);  // of a dataset, with its folder
// The file in which the image lies; of "DIMAP" and "RS2" the folder, which belongs to the image as a whole.
TESSARIN_API String ExtractDatasetName(BString format, BString path);
// A file .dbf, .shp, .csv or .txt, or a table in a geodatabase: "scenes.jov/places".
TESSARIN_API HRESULT OpenTable(const wchar_t* path, ITable** table);
TESSARIN_API bool IsReadOnly(ComPtr<IDataset> dataset);  // false for all but remote databases
TESSARIN_API bool IsReadOnly(ComPtr<IName> name);
TESSARIN_API HRESULT CreateRasterType(const wchar_t* name, IRasterType** type);  // by its name

}

}
