// Names of workspaces, mosaic datasets and raster products.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API HRESULT ConvertCacheLocationToPath(IName* location, String& path);  // E_INVALIDARG: not the name of a folder
TESSARIN_API HRESULT ConvertCachePathToLocation(String path, IName** location);  // the name of a folder
// Opens nothing: the ending of the path tells what kind of workspace it is.
TESSARIN_API HRESULT ConstructWorkspaceName(const wchar_t* path, IWorkspaceName** name);
TESSARIN_API HRESULT ConstructMosaicDatasetName(const wchar_t* path, IName** name);  // "scenes.jov/all"; opens nothing
TESSARIN_API HRESULT OpenMosaicDataset(const wchar_t* path, IMosaicDataset** mosaic);
TESSARIN_API bool IsSameWorkspaceType(IWorkspace* workspace, IUID* factoryClass);
TESSARIN_API HRESULT UserIsOwner(IDataset* dataset);  // S_OK or S_FALSE
TESSARIN_API bool IsMosaicDatasetFromAnOlderVersion(IMosaicDataset* mosaic);
// Of the folder with the metadata file of the product, which its property "CatalogPath" names. S_FALSE when there is none.
TESSARIN_API HRESULT GetSensorMetFileWorkspaceName(IFunctionRasterDataset* product, IName** workspace);
// Saves the functions and arguments, not the pixels, as "<browse name>.wvfx" in the folder; such a file is replaced. E_INVALIDARG when the
// browse name cannot be a file name.
TESSARIN_API HRESULT SaveProductAsWVFX(IFunctionRasterDataset* product, const wchar_t* folder);
// Name and wavelengths of a band, as the raster type defines it. An empty set for an unknown band.
TESSARIN_API HRESULT GetRasterTypeBandProperties(const wchar_t* rasterType, const wchar_t* band, IPropertySet** properties);

}
