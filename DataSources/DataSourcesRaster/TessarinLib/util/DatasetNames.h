// Names of workspaces, mosaic datasets and raster products.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API HRESULT ConvertCacheLocationToPath(IName* location, String& path);
TESSARIN_API HRESULT ConvertCachePathToLocation(String path, IName** location);
TESSARIN_API HRESULT ConstructWorkspaceName(const wchar_t* path, IWorkspaceName** name);
TESSARIN_API HRESULT ConstructMosaicDatasetName(const wchar_t* path, IName** name);
TESSARIN_API HRESULT OpenMosaicDataset(const wchar_t* path, IMosaicDataset** mosaic);
TESSARIN_API bool IsSameWorkspaceType(IWorkspace* workspace, IUID* factoryClass);
TESSARIN_API HRESULT UserIsOwner(IDataset* dataset);  // S_OK or S_FALSE
TESSARIN_API bool IsMosaicDatasetFromAnOlderVersion(IMosaicDataset* mosaic);
TESSARIN_API HRESULT GetSensorMetFileWorkspaceName(IFunctionRasterDataset* product, IName** workspace);
TESSARIN_API HRESULT SaveProductAsWVFX(IFunctionRasterDataset* product, const wchar_t* folder);
TESSARIN_API HRESULT GetRasterTypeBandProperties(const wchar_t* rasterType, const wchar_t* band, IPropertySet** properties);

}
