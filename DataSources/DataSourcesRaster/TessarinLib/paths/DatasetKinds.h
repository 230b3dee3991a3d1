// Determining the kind of dataset at a path. If `attributes` is 0, they are read from the file system.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Files are mostly recognised by extension, folders by content. IsRasterDataset also accepts sensor products and scientific files.
TESSARIN_API bool IsRasterFile(const wchar_t* path, uint32_t attributes = 0);
TESSARIN_API bool IsRasterDataset(const wchar_t* path, uint32_t attributes = 0);
// Whether a file is a raster, for extensions that other kinds of files use, too. For some extensions, the file is read. extension: without
// the dot. Always false for "nc": use IsNetCDF.
TESSARIN_API bool ValidateExtension(const wchar_t* path, const wchar_t* extension);
TESSARIN_API bool IsDirTypeRasterFast(const wchar_t* path);  // whether the folder is a sensor product
TESSARIN_API bool IsNORVCacheDataset(const wchar_t* path);  // a tile cache: a folder
TESSARIN_API bool IsNORVZMB(const wchar_t* path);  // .zmb and .zmbx
TESSARIN_API bool IsNorvGrid(const wchar_t* path);  // a folder with hdr.ywk or stk.ywk
TESSARIN_API bool IsWorkspace(const wchar_t* path);  // a folder that contains a raster, or a URL
TESSARIN_API bool IsMosaicDataset(const wchar_t* path);  // .wvm
TESSARIN_API bool CanBuildSensorProduct(const wchar_t* path);  // by its extension
TESSARIN_API bool IsSensorDataset(const wchar_t* path, VARIANT_BOOL activeTemplatesOnly, VARIANT_BOOL metadataFilesOnly,
                                  IArray** products = nullptr);
TESSARIN_API bool IsSTACItemJSON(const wchar_t* text);
TESSARIN_API bool ContainsModelVariable(const wchar_t* text);  // such as "%name%"
TESSARIN_API bool IsCubeProjection(ISpatialReference* reference);

// Determines from the names in a folder whether it is one raster: a grid, a tile cache or a sensor product.
class RasterFolder {
public:
    explicit RasterFolder(const wchar_t* path);
    void addEntry(const wchar_t* name, bool isFolder);  // call it for every entry that is not hidden
    bool isRaster() const;
private:
    StringArray products;
    uint32_t found = 0;
};

namespace RasterUtil {

TESSARIN_API String GetInternalSensorProductExtensions();  // "sup|rpdef"
TESSARIN_API bool IsInternalSensorProductExtension(const wchar_t* path);
TESSARIN_API bool IsInternalSensorProductExtensionFast(const wchar_t* path);
TESSARIN_API bool IsSidecarFile(const wchar_t* path);  // .aux, .tfw, .prj and others next to a raster
TESSARIN_API bool IsElevation(IRaster* raster);  // by the key property "DataType"
TESSARIN_API HRESULT AsElevation(IRaster* raster);  // sets this property
TESSARIN_API bool IsTrajectoryDataset(IUnknown* object);

}

}
