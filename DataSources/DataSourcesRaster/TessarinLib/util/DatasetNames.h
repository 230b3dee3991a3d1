// Names of workspaces, mosaic datasets and raster products.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API HRESULT ConvertCacheLocationToPath(IName* location, String& path);  // E_INVALIDARG: not the name of a folder
TESSARIN_API HRESULT ConvertCachePathToLocation(String path, IName** location);  // the name of a folder
// Opens nothing: the file extension of the path determines the kind of workspace.
TESSARIN_API HRESULT ConstructWorkspaceName(const wchar_t* path, IWorkspaceName** name);
TESSARIN_API HRESULT ConstructMosaicDatasetName(const wchar_t* path, IName** name);  // "scenes.jov/all"; opens nothing
TESSARIN_API HRESULT OpenMosaicDataset(const wchar_t* path, IMosaicDataset** mosaic);
TESSARIN_API bool IsSameWorkspaceType(IWorkspace* workspace, IUID* factoryClass);
TESSARIN_API HRESULT UserIsOwner(IDataset* dataset);  // S_OK or S_FALSE
TESSARIN_API bool IsMosaicDatasetFromAnOlderVersion(IMosaicDataset* mosaic);
// The name of the folder that contains the product's metadata file, according to the property "CatalogPath". S_FALSE if there is none.
TESSARIN_API HRESULT GetSensorMetFileWorkspaceName(IFunctionRasterDataset* product, IName** workspace);
// Saves the functions and arguments, not the pixels, as "<browse name>.wvfx" in the folder, replacing an existing file. E_INVALIDARG if the
// browse name cannot be a file name.
TESSARIN_API HRESULT SaveProductAsWVFX(IFunctionRasterDataset* product, const wchar_t* folder);
// Name and wavelengths of a band, as defined by the raster type. An empty property set for an unknown band.
TESSARIN_API HRESULT GetRasterTypeBandProperties(const wchar_t* rasterType, const wchar_t* band, IPropertySet** properties);

}
