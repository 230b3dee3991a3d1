// What kind of dataset stands at a path. Attributes of 0 ask the file system.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API bool IsRasterFile(const wchar_t* path, uint32_t attributes = 0);
TESSARIN_API bool IsRasterDataset(const wchar_t* path, uint32_t attributes = 0);
TESSARIN_API bool ValidateExtension(const wchar_t* path, const wchar_t* extension);
TESSARIN_API bool IsDirTypeRasterFast(const wchar_t* path);
TESSARIN_API bool IsNORVCacheDataset(const wchar_t* path);
TESSARIN_API bool IsNORVZMB(const wchar_t* path);
TESSARIN_API bool IsNorvGrid(const wchar_t* path);
TESSARIN_API bool IsWorkspace(const wchar_t* path);
TESSARIN_API bool IsMosaicDataset(const wchar_t* path);
TESSARIN_API bool CanBuildSensorProduct(const wchar_t* path);
TESSARIN_API bool IsSensorDataset(const wchar_t* path, VARIANT_BOOL activeTemplatesOnly, VARIANT_BOOL metadataFilesOnly,
                                  IArray** products = nullptr);
TESSARIN_API bool IsSTACItemJSON(const wchar_t* text);
TESSARIN_API bool ContainsModelVariable(const wchar_t* text);
TESSARIN_API bool IsCubeProjection(ISpatialReference* reference);

// Tells by the names in it whether a folder is one raster: a grid, a tile cache or a sensor product.
class RasterFolder {
public:
    explicit RasterFolder(const wchar_t* path);
    void see(const wchar_t* name, bool isFolder);  // every entry that is not hidden
    bool isRaster() const;
private:
    StringArray products;
    uint32_t found = 0;
};

namespace RasterUtil {

TESSARIN_API String GetInternalSensorProductExtensions();
TESSARIN_API bool IsInternalSensorProductExtension(const wchar_t* path);
TESSARIN_API bool IsInternalSensorProductExtensionFast(const wchar_t* path);
TESSARIN_API bool IsSidecarFile(const wchar_t* path);
TESSARIN_API bool IsElevation(IRaster* raster);
TESSARIN_API HRESULT AsElevation(IRaster* raster);
TESSARIN_API bool IsTrajectoryDataset(IUnknown* object);

}

}
