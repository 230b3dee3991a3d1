#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// How to store a new dataset: pyramids, compression, tiles, grid. Used when the dataset is created.
struct IRasterStorageDef : IUnknown {
    static constexpr GUID iid = "{30B9828A-85A6-4228-A7A4-7AFB8A9842CC}"_guid;
    virtual HRESULT get_PyramidLevel(int32_t* level) = 0;                      // 0: no pyramids; -1: as many as needed
    virtual HRESULT put_PyramidLevel(int32_t level) = 0;
    virtual HRESULT get_PyramidResamplingMethod(rstResamplingTypes* method) = 0;
    virtual HRESULT put_PyramidResamplingMethod(rstResamplingTypes method) = 0;
    virtual HRESULT get_BuildPyramids(VARIANT_BOOL* build) = 0;                // whether the level is not 0
    // false sets level 0; true sets -1 if the level is 0
    virtual HRESULT put_BuildPyramids(VARIANT_BOOL build) = 0;
    virtual HRESULT get_CompressionType(norvRasterCompressionType* type) = 0;
    virtual HRESULT put_CompressionType(norvRasterCompressionType type) = 0;
    // Percent for JPEG. For LERC the maximum error: 0 is lossless.
    virtual HRESULT get_CompressionQuality(int32_t* quality) = 0;
    virtual HRESULT put_CompressionQuality(int32_t quality) = 0;
    virtual HRESULT get_TileWidth(int32_t* columns) = 0;                       // used in files only if Tiled is true, or in a COG
    virtual HRESULT put_TileWidth(int32_t columns) = 0;
    virtual HRESULT get_TileHeight(int32_t* rows) = 0;                         // likewise; COG and IMAGINE files ignore non-square sizes
    virtual HRESULT put_TileHeight(int32_t rows) = 0;
    virtual HRESULT get_CellSize(IPnt** size) = 0;                             // null unless set; not used by this library
    virtual HRESULT put_CellSize(IPnt* size) = 0;
    // A corner of a cell in map coordinates; null unless set. Geodatabases align their tiles with this corner.
    virtual HRESULT get_Origin(IPoint** origin) = 0;
    virtual HRESULT put_Origin(IPoint* origin) = 0;
    virtual HRESULT get_Tiled(VARIANT_BOOL* tiled) = 0;
    virtual HRESULT put_Tiled(VARIANT_BOOL tiled) = 0;
    // "NAME=value" items, separated by ";": "MDLAYOUT=Transposed", "PACKETSIZE=8"; for files also those of GDAL's driver, such as
    // "COMPRESS=ZSTD". Unknown items are ignored.
    virtual HRESULT get_CreationOptions(BSTR* options) = 0;
    virtual HRESULT put_CreationOptions(BSTR options) = 0;
};
// Initially pyramid level -1, nearest neighbour, no compression, quality 75, tiles of 128 × 128, not tiled, no options. Implements
// IRasterStorageDef, IRasterStorageQuality and IClone.
inline constexpr GUID CLSID_RasterStorageDef = "{82ABC602-67F9-4042-BEE1-645B0139FD70}"_guid;

// Can adapt a definition to the raster before a save. The class in this library does nothing.
struct IStorageDefPreparer : IUnknown {
    static constexpr GUID iid = "{69BB542E-1A66-425E-A24C-3FF958C14B47}"_guid;
    virtual HRESULT Prepare(IRaster* raster, IRasterStorageDef* definition) = 0;
};
inline constexpr GUID CLSID_StorageDefPreparer = "{5FA55460-8075-4CB9-B2E3-1AF1E421F703}"_guid;

// Estimates how many bundles, the files of a tile cache, a raster fills. A bundle has 8 × 8 tiles of dimension × dimension pixels.
struct IBundleEstimator : IUnknown {
    static constexpr GUID iid = "{61C1AEB7-3FA3-4B27-B373-44201FAEF50B}"_guid;
    virtual HRESULT get_DefaultDimension(int32_t* dimension) = 0;              // 512
    // If there are several bundles, they can be written in parallel. E_INVALIDARG if the type is unknown or any other number is below 1.
    virtual HRESULT Estimate(rstPixelType type, int32_t values, int32_t columns, int32_t rows, int32_t dimension, int32_t* bundles) = 0;
};
inline constexpr GUID CLSID_BundleEstimator = "{279E1054-FE80-4CD2-81AF-AFB9A4D5ECDD}"_guid;

}
