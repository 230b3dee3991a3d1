// Opening the workspace, raster dataset, table or name at a path.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Whether a program has installed its own reader for NITF files (norvDataSourcesNITF.NITFWorkspaceFactory), and the reader accepts the
// file. Without such a reader, NITF files are opened like all others. workspace and dataset receive the opened objects; dataset is ignored
// if workspace is null.
TESSARIN_API bool IsNITFDataset(const wchar_t* path, IWorkspace** workspace = nullptr, IRasterDataset** dataset = nullptr);
TESSARIN_API HRESULT CreateRasterWorkspace(const wchar_t* path, IWorkspace** workspace);  // the folder that contains the file

namespace RasterUtil {

// A folder, a geodatabase, or memory: "in_memory" and "memory".
TESSARIN_API HRESULT OpenRasterWorkspace(const wchar_t* path, IWorkspace** workspace);
// A file, a URL, the name of a subdataset, or a raster in a geodatabase: "scenes.jov/north".
TESSARIN_API HRESULT OpenRasterDataset(const wchar_t* path, IRasterDataset** dataset);
// The name of the raster or mosaic dataset at the path. A raster is opened to get its name. E_INVALIDARG for other types.
TESSARIN_API HRESULT GetDatasetName(norvDatasetType type, const wchar_t* path, IName** name);
TESSARIN_API HRESULT GetCompleteName(IName* name, BSTR* text);  // of a dataset, with its folder
// The file that contains the image. For the formats "DIMAP" and "RS2", the folder of that file: all files in it belong to the image.
TESSARIN_API String ExtractDatasetName(BString format, BString path);
// A file .dbf, .shp, .csv or .txt, or a table in a geodatabase: "scenes.jov/places".
TESSARIN_API HRESULT OpenTable(const wchar_t* path, ITable** table);
TESSARIN_API bool IsReadOnly(ComPtr<IDataset> dataset);  // false for all but remote databases
TESSARIN_API bool IsReadOnly(ComPtr<IName> name);
TESSARIN_API HRESULT CreateRasterType(const wchar_t* name, IRasterType** type);  // by its name

}

}
