#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// The description of a raster without its pixels: georeferencing, grid, pixel type, storage. The class is CLSID_RasterInfo
// (pixels/rasterInfoParts.h).
struct IRasterInfo : IUnknown {
    static constexpr GUID iid = "{94058B85-ACF1-49BA-A2A7-A9CCC6F4C26A}"_guid;
    virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;   // that of the extent
    virtual HRESULT put_SpatialReference(ISpatialReference* reference) = 0;
    virtual HRESULT get_Extent(IEnvelope** extent) = 0;
    virtual HRESULT put_Extent(IEnvelope* extent) = 0;
    virtual HRESULT get_CellSize(IPnt** size) = 0;
    virtual HRESULT put_CellSize(IPnt* size) = 0;
    virtual HRESULT get_Origin(IPoint** origin) = 0;                           // the extent's lower-left corner
    virtual HRESULT get_NativeExtent(IEnvelope** extent) = 0;                  // of the native space (IGeoDataset2); may be null
    virtual HRESULT put_NativeExtent(IEnvelope* extent) = 0;
    virtual HRESULT get_NativeSpatialReference(ISpatialReference** reference) = 0;   // may be null
    virtual HRESULT put_NativeSpatialReference(ISpatialReference* reference) = 0;
    virtual HRESULT get_GeodataXform(IGeodataXform** xform) = 0;               // may be null
    virtual HRESULT put_GeodataXform(IGeodataXform* xform) = 0;
    virtual HRESULT get_BandCount(int32_t* count) = 0;                         // below 1 when unknown
    virtual HRESULT put_BandCount(int32_t count) = 0;
    virtual HRESULT get_PixelType(rstPixelType* type) = 0;                     // -1 when unknown
    virtual HRESULT put_PixelType(rstPixelType type) = 0;
    virtual HRESULT get_NoData(VARIANT* value) = 0;                            // VT_EMPTY when there is none
    virtual HRESULT put_NoData(VARIANT value) = 0;
    // The extent divided by the cell size, rounded. A number that is set applies until the extent or the cell size changes.
    virtual HRESULT get_Columns(int32_t* columns) = 0;
    virtual HRESULT put_Columns(int32_t columns) = 0;
    virtual HRESULT get_Rows(int32_t* rows) = 0;
    virtual HRESULT put_Rows(int32_t rows) = 0;
    virtual HRESULT get_BlockWidth(int32_t* width) = 0;                        // of the stored tiles
    virtual HRESULT put_BlockWidth(int32_t width) = 0;
    virtual HRESULT get_BlockHeight(int32_t* height) = 0;
    virtual HRESULT put_BlockHeight(int32_t height) = 0;
    // The first and the last level that can be read, stored or not: 1 and 30 for the datasets of this library. Level 1 is half size.
    virtual HRESULT get_FirstPyramidLevel(int32_t* level) = 0;
    virtual HRESULT put_FirstPyramidLevel(int32_t level) = 0;
    virtual HRESULT get_MaximumPyramidLevel(int32_t* level) = 0;
    virtual HRESULT put_MaximumPyramidLevel(int32_t level) = 0;
    virtual HRESULT get_Statistics(int32_t band, IRasterStatistics** statistics) = 0;   // null when there are none
    // Whether the dataset reads on any grid, so that rasters over it do not resample: true for some computed datasets.
    virtual HRESULT get_ResamplesItself(VARIANT_BOOL* resamples) = 0;
    virtual HRESULT put_Format(BSTR format) = 0;
};

}
