#pragma once
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// Changes the pixels that a raster reads, block by block.
struct IPixelFilter : IUnknown {
    static constexpr GUID iid = "{90E3DE9D-4FFF-4575-B833-3AD29A57EECA}"_guid;
    // size of the kernel; 1 × 1 for filters that process single pixels
    virtual HRESULT GetSize(int32_t* columns, int32_t* rows) = 0;
    virtual HRESULT GetCenterPosition(int32_t* column, int32_t* row) = 0;      // in the kernel, zero-based
    // changes the block in place
    virtual HRESULT Filter(IPixelBlock* block) = 0;
};
// The filter of a raster.
struct IPixelOperation : IUnknown {
    static constexpr GUID iid = "{467F7216-8AC1-4AAC-98BB-E656C135567A}"_guid;
    virtual HRESULT get_PixelFilter(IPixelFilter** filter) = 0;                // null and S_OK when there is none
    // null removes the filter; later reads apply the new one
    virtual HRESULT putref_PixelFilter(IPixelFilter* filter) = 0;
};

// Passes the raster to its filter. The filter must not hold a reference to the raster, since the raster holds the filter. Not implemented
// in this library.
struct IPixelFilterBinding : IUnknown {
    static constexpr GUID iid = "{0ED41A27-9699-4B09-8F7A-9D757D939E55}"_guid;
    virtual HRESULT Bind(IRaster* raster) = 0;
};
// Optional interface of filters: gives them the raster's size and extent, and the position of each block before it is filtered.
struct IPixelFilterPreparation : IUnknown {
    static constexpr GUID iid = "{ED30705B-437A-4FF4-93B3-F1947C70668B}"_guid;
    virtual HRESULT Prepare(int32_t columns, int32_t rows, IEnvelope* extent) = 0;   // extent and size of the whole raster
    virtual HRESULT PrepareBlock(IPnt* topLeft, int32_t width, int32_t height) = 0;   // before each read; includes the kernel's border
};
// Optional interface to skip a filter. Not implemented in this library.
struct IPixelFilterBypass : IUnknown {
    static constexpr GUID iid = "{245DB576-4AD1-4AFC-9D4B-60F2796C9CBF}"_guid;
    // not 0: the block remains as it was read
    virtual HRESULT get_IsBypassed(int32_t* bypassed) = 0;
};
// One filter per band. Not implemented in this library.
struct IPixelFilterCollection : IUnknown {
    static constexpr GUID iid = "{B6C6883C-5487-4B5A-9162-AC8E2DA34F5A}"_guid;
    virtual HRESULT get_Filter(int32_t index, IPixelFilter** filter) = 0;
};
// A number that the library's filters (BasicFilter) keep. It has no effect in this library.
struct IFilterAccess : IUnknown {
    static constexpr GUID iid = "{0FA9645D-3E70-44F4-9CBF-6285C2CA32B1}"_guid;
    virtual HRESULT get_Access(norvFilterAccessType* access) = 0;
    virtual HRESULT put_Access(norvFilterAccessType access) = 0;
};

// Invalidates pixels whose value is in any of the ranges, band by band.
struct IValueRanges : IUnknown {
    static constexpr GUID iid = "{2F07BE89-35D7-4CF3-BE0D-2F13E56948F0}"_guid;
    virtual HRESULT AddRange(double low, double high) = 0;                     // both ends inclusive
};
// Implements IPixelFilter and IValueRanges; initially without ranges.
inline constexpr GUID CLSID_ValueRangeFilter = "{2AA277E1-0772-4941-A322-F07B2B6AE782}"_guid;

// Invalidates pixels whose centre is outside the extent.
struct IClipFilter : IUnknown {
    static constexpr GUID iid = "{D76523AE-2C53-4632-A830-E49CEE75687C}"_guid;
    virtual HRESULT put_Mode(int32_t mode) = 0;                                // 1 clips; 0 (default) does nothing
    virtual HRESULT put_Extent(IEnvelope* extent) = 0;                         // in the raster's coordinates; copied
};
// Implements IPixelFilter, IPixelFilterPreparation, IClipFilter and IClone.
inline constexpr GUID CLSID_ClipFilter = "{2B08339D-8880-449B-B148-C06A9251781E}"_guid;

}
