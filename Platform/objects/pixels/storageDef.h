#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// How a new dataset is stored; read when it is created. The identifiers {5AA61692-EB96-4DCD-9FB9-310869D5620D} and
// {27CEA6D0-6D18-4ED4-AE3A-0861AD0CAF4B} (extended storage definition) name the same operations: one interface here.
struct IRasterStorageDef : IUnknown {
    static constexpr GUID iid = "{30B9828A-85A6-4228-A7A4-7AFB8A9842CC}"_guid;
    virtual HRESULT get_PyramidLevel(int32_t* level) = 0;                      // 0: no pyramids; -1: as many as needed
    virtual HRESULT put_PyramidLevel(int32_t level) = 0;                       // 0 also before a cloud-optimised copy, which makes its own
    virtual HRESULT get_PyramidResamplingMethod(rstResamplingTypes* method) = 0;
    virtual HRESULT put_PyramidResamplingMethod(rstResamplingTypes method) = 0;
    virtual HRESULT get_BuildPyramids(VARIANT_BOOL* build) = 0;                // true when the level is not 0
    // the pyramid flag of a plain save: false puts level 0, true -1 unless there is a level
    virtual HRESULT put_BuildPyramids(VARIANT_BOOL build) = 0;
    virtual HRESULT get_CompressionType(norvRasterCompressionType* type) = 0;
    virtual HRESULT put_CompressionType(norvRasterCompressionType type) = 0;
    // percent for JPEG; for LERC the largest error, 0 loses nothing
    virtual HRESULT get_CompressionQuality(int32_t* quality) = 0;
    virtual HRESULT put_CompressionQuality(int32_t quality) = 0;
    virtual HRESULT get_TileWidth(int32_t* columns) = 0;                       // tile dimensions 1 and 2
    virtual HRESULT put_TileWidth(int32_t columns) = 0;
    virtual HRESULT get_TileHeight(int32_t* rows) = 0;
    virtual HRESULT put_TileHeight(int32_t rows) = 0;
    virtual HRESULT get_CellSize(IPnt** size) = 0;                             // null when not put: 1.0 × 1.0 where a size is needed
    virtual HRESULT put_CellSize(IPnt* size) = 0;
    // a corner of the cell grid on the map (the geodatabase: upper left of the origin cell); null when not put
    virtual HRESULT get_Origin(IPoint** origin) = 0;
    virtual HRESULT put_Origin(IPoint* origin) = 0;
    virtual HRESULT get_Tiled(VARIANT_BOOL* tiled) = 0;
    virtual HRESULT put_Tiled(VARIANT_BOOL tiled) = 0;
    // "NAME=value" items joined by ";": "MDLAYOUT=Transposed", "PACKETSIZE=8"
    virtual HRESULT get_CreationOptions(BSTR* options) = 0;
    virtual HRESULT put_CreationOptions(BSTR options) = 0;
};
// Raster storage definition. At birth: pyramid level -1, nearest neighbour, no compression, quality 75, tiles 128 × 128, not tiled, no
// options. Adds IClone.
inline constexpr GUID CLSID_RasterStorageDef = "{82ABC602-67F9-4042-BEE1-645B0139FD70}"_guid;

// Storage-definition preparer: may fit the definition to the raster before a save; callers ignore the result. Does nothing, S_OK.
struct IStorageDefPreparer : IUnknown {
    static constexpr GUID iid = "{69BB542E-1A66-425E-A24C-3FF958C14B47}"_guid;
    virtual HRESULT Prepare(IRaster* raster, IRasterStorageDef* definition) = 0;
};
inline constexpr GUID CLSID_StorageDefPreparer = "{5FA55460-8075-4CB9-B2E3-1AF1E421F703}"_guid;

// Bundle estimator. A bundle is 8 × 8 tiles of dimension × dimension pixels.
struct IBundleEstimator : IUnknown {
    static constexpr GUID iid = "{61C1AEB7-3FA3-4B27-B373-44201FAEF50B}"_guid;
    virtual HRESULT get_DefaultDimension(int32_t* dimension) = 0;              // default bundle dimension: 512
    // bundles that cover the
    virtual HRESULT Estimate(rstPixelType type, int32_t values, int32_t columns, int32_t rows, int32_t dimension, int32_t* bundles) = 0;
// raster; more of them can be written side by side. A count below 1: E_INVALIDARG
};
inline constexpr GUID CLSID_BundleEstimator = "{279E1054-FE80-4CD2-81AF-AFB9A4D5ECDD}"_guid;

}
