#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// The bands of a raster or dataset. Those of a dataset cannot be changed: E_FAIL.
struct IRasterBandCollection : IUnknown {
    static constexpr GUID iid = "{7ACA3D10-0629-11D2-8D24-0000F8780535}"_guid;
    // index: negative appends
    virtual HRESULT Add(IRasterBand* band, int32_t index) = 0;
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT Clear() = 0;
    virtual HRESULT Remove(int32_t index) = 0;                                 // negative: the last; S_FALSE outside the list
    virtual HRESULT get_BandIndex(BSTR name, int32_t* index) = 0;              // case-sensitive; -1 and E_FAIL if there is none
    virtual HRESULT get_BandByName(BSTR name, IRasterBand** band) = 0;
    virtual HRESULT get_Bands(IEnumRasterBand** bands) = 0;
    virtual HRESULT Item(int32_t index, IRasterBand** band) = 0;               // zero-based; outside: null and E_FAIL
    virtual HRESULT SaveAs(BSTR name, IWorkspace* workspace, BSTR format, IDataset** dataset) = 0;   // as ISaveAs does
    // Appended bands still refer to the pixels of their own dataset. A raster shows only one slice of multidimensional data: AppendBands
    // returns E_INVALIDARG if another slice is selected on `other`. To combine dates, save each and combine the copies, or open
    // NETCDF:"file":variable, which has all dates as bands.
    virtual HRESULT AppendBand(IRasterBand* band) = 0;
    virtual HRESULT AppendBands(IRasterBandCollection* other) = 0;
};

// Iterates over the bands of a collection.
struct IEnumRasterBand : IUnknown {
    static constexpr GUID iid = "{FF5429C1-061C-4C45-8E41-81CF32B5E3F2}"_guid;
    virtual HRESULT Next(IRasterBand** band) = 0;                              // null and S_FALSE at the end
    virtual HRESULT Reset() = 0;
};

// Implements IRasterBandEnumInit, IEnumRasterBand and IEnumDataset.
inline constexpr GUID CLSID_EnumRasterBand = "{BC25E124-168B-11D2-8D25-0000F8780535}"_guid;

// Sets the bands over which an IEnumRasterBand iterates.
struct IRasterBandEnumInit : IUnknown {
    static constexpr GUID iid = "{C1696133-EE4E-4CB6-B99E-6791412C0475}"_guid;
    virtual HRESULT Init(IRasterBandCollection* bands) = 0;
};

// Iterates over the slices of a raster. Each is returned as a raster of its own.
struct IEnumRaster : IUnknown {
    static constexpr GUID iid = "{FE75D32B-DAF5-465A-BF74-7CB46ED73A6F}"_guid;
    virtual HRESULT Next(IRaster** raster) = 0;                                // null and S_FALSE at the end
};

// Implements IRasterList and IEnumRaster. Created by IMultidimensionalRaster2::get_Rasters.
inline constexpr GUID CLSID_EnumRaster = "{F6903353-D391-42C7-99C4-7195560249A0}"_guid;

// The slices of an IEnumRaster as a list.
struct IRasterList : IUnknown {
    static constexpr GUID iid = "{F0600C72-3980-4E95-9AD0-D6C02B747C37}"_guid;
    virtual HRESULT Reset() = 0;
    virtual HRESULT get_Rasters(IArray** rasters) = 0;                         // one per slice
    virtual HRESULT putref_Raster(IMultidimensionalRaster* raster) = 0;        // the raster whose slices are returned
    virtual HRESULT get_Count(int32_t* count) = 0;
};

// The index of the slice that a definition describes. Implemented by multidimensional definitions.
struct ISingleRasterDefinition : IUnknown {
    static constexpr GUID iid = "{472DD2CD-C4E8-48E9-90A2-FBCC22BEC75C}"_guid;
    // zero-based; S_FALSE if no index was set
    virtual HRESULT get_SliceIndex(int32_t* index) = 0;
};

// initially empty; implements IAggregationDefinition (pixels/multidimensional.h)
inline constexpr GUID CLSID_AggregationDefinition = "{DE5E388C-9132-43CE-858B-9A811C7A1DB6}"_guid;

}
