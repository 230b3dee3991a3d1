// From a path to the workspace, raster dataset, table or name behind it.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API bool IsNITFDataset(const wchar_t* path, IWorkspace** workspace = nullptr, IRasterDataset** dataset = nullptr);
TESSARIN_API HRESULT CreateRasterWorkspace(const wchar_t* path, IWorkspace** workspace);  // the folder that the file lies in

namespace RasterUtil {

TESSARIN_API HRESULT OpenRasterWorkspace(const wchar_t* path, IWorkspace** workspace);
TESSARIN_API HRESULT OpenRasterDataset(const wchar_t* path, IRasterDataset** dataset);
TESSARIN_API HRESULT GetDatasetName(norvDatasetType type, const wchar_t* path, IName** name);
TESSARIN_API HRESULT GetCompleteName(IName* name, BSTR* text);  // of a dataset, with its folder
TESSARIN_API String ExtractDatasetName(BString format, BString path);
TESSARIN_API HRESULT OpenTable(const wchar_t* path, ITable** table);
TESSARIN_API bool IsReadOnly(ComPtr<IDataset> dataset);  // false for all but remote databases
TESSARIN_API bool IsReadOnly(ComPtr<IName> name);
TESSARIN_API HRESULT CreateRasterType(const wchar_t* name, IRasterType** type);

}

}
