#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// The bands in the description of a raster (IRasterInfo).
struct IRasterInfoBands : IUnknown {
    static constexpr GUID iid = "{28E745A8-0617-4EB0-B8BD-272A945ED117}"_guid;
    virtual HRESULT get_BandCount(int32_t* count) = 0;
    virtual HRESULT put_BandCount(int32_t count) = 0;
    virtual HRESULT get_PixelType(rstPixelType* type) = 0;
    virtual HRESULT put_PixelType(rstPixelType type) = 0;
    virtual HRESULT get_NoData(VARIANT* value) = 0;
    virtual HRESULT put_NoData(VARIANT value) = 0;
    virtual HRESULT ClearStatsHistograms() = 0;                                // removes the statistics and histograms of all bands
    // null and S_OK when there are none, also past the last band
    virtual HRESULT get_Statistics(int32_t band, IRasterStatistics** statistics) = 0;
    virtual HRESULT put_Statistics(int32_t band, IRasterStatistics* statistics) = 0;    // one object may be set for all bands
    virtual HRESULT get_Histogram(int32_t band, IRasterHistogram** histogram) = 0;
    virtual HRESULT put_Histogram(int32_t band, IRasterHistogram* histogram) = 0;
    virtual HRESULT get_Colormap(IRasterColormap** colormap) = 0;              // may be null
    virtual HRESULT put_Colormap(IRasterColormap* colormap) = 0;
    // An ITable, or null: IRasterFunction2::RefreshCache then sets the table of the function's input, if the input is computed.
    virtual HRESULT get_AttributeTable(IUnknown** table) = 0;
    virtual HRESULT put_AttributeTable(IUnknown* table) = 0;
    // Copies the description of the raster. Exactly S_OK on success.
    virtual HRESULT Initialize(IRaster* raster) = 0;
};
// Storage and slices in the description of a raster.
struct IRasterInfoStorage : IUnknown {
    static constexpr GUID iid = "{DB36E6A7-50F4-46F6-B87F-D2754698F391}"_guid;
    virtual HRESULT get_MultidimensionalInfo(IMultidimensionalInfo** info) = 0;   // may be null
    virtual HRESULT put_MultidimensionalInfo(IMultidimensionalInfo* info) = 0;
    virtual HRESULT get_Format(BSTR* format) = 0;                              // empty or a format name
    virtual HRESULT put_Format(BSTR format) = 0;
    virtual HRESULT get_PacketSize(int32_t* tiles) = 0;                        // tiles per side of a block
    virtual HRESULT put_PacketSize(int32_t tiles) = 0;
    virtual HRESULT get_PyramidLevels(int32_t* levels) = 0;                    // the number of levels to be built
    virtual HRESULT put_PyramidLevels(int32_t levels) = 0;
};
// Implements IRasterInfo, IRasterInfoBands, IRasterInfoStorage, IClone (deep), IPersistStream and IJSONRasterSerialize. Initially without
// bands, with pixel type -1, and otherwise empty.
inline constexpr GUID CLSID_RasterInfo = "{4F1E5FCA-2334-4280-B109-17B3CAF9290E}"_guid;

}
