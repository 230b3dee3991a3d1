#pragma once
#include <vector>
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// Reads a raster through its transform: what is warped, projected, or off the dataset's cells.
struct IRasterXformer : IUnknown {
    static constexpr GUID iid = "{9DDCE4E9-D076-4DFC-B157-0924DE623897}"_guid;
    // How far a pixel may lie from its place, in native pixels, or in its own when these are larger: 0.1 at birth, 0 is exact.
    // IRasterPrivate::get_RasterXFormerProps tells it.
    virtual HRESULT get_ApproximationTolerance(double* pixels) = 0;
    virtual HRESULT put_ApproximationTolerance(double pixels) = 0;
    // An object that programs may keep here; nothing goes by it.
    virtual HRESULT get_PixelResampler(IUnknown** resampler) = 0;
    virtual HRESULT putref_PixelResampler(IUnknown* resampler) = 0;
    // not counted, since the raster holds this object
    virtual HRESULT putref_Raster(IRaster* raster) = 0;
    // needed after the raster has another transform, or other datum transformations; null keeps the raster
    virtual HRESULT Reset(IRaster* raster) = 0;
    virtual HRESULT Read(IPnt* topLeft, IPixelBlock* block) = 0;
};
// Where a raster's cells lie on its dataset's pixels. Every IRasterXformer here answers it.
struct INativeCellFinder : IUnknown {
    static constexpr GUID iid = "{5C0B7A52-0E0D-4B77-9B0C-6A7D0F6B1E35}"_guid;
    // The native pixel on which the raster's first cell lies, worked out from a block. E_INVALIDARG when the cells of the block are no
    // native pixels. A block tells two when it crosses the longitude at which the dataset begins: the first is that of its first cell.
    virtual HRESULT FindCorners(int32_t column, int32_t row, int32_t width, int32_t height, std::vector<WKSPoint>& corners) = 0;
};
// A raster makes its own at the first such read.
inline constexpr GUID CLSID_RasterXformer = "{779BCAAD-7557-4AAE-A2A9-1A4B19573AD4}"_guid;

// Shows a dataset in the coordinates of its image, for one dataset after the other.
struct IImageCoordinateSystemHelper : IUnknown {
    static constexpr GUID iid = "{DCBAFE95-3BC7-48E9-BF48-48FC6D7489D8}"_guid;
    // false, as at birth: only images with a sensor model have image coordinates
    virtual HRESULT put_IncludePlainImages(VARIANT_BOOL include) = 0;
    virtual HRESULT putref_RasterDataset(IRasterDataset* dataset) = 0;
    // An IImageCoordinateSystem; null and S_FALSE for datasets without image coordinates.
    virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;
    // Switches the dataset to image coordinates, or back. S_FALSE when it has none.
    virtual HRESULT put_Enabled(VARIANT_BOOL enabled) = 0;
    virtual HRESULT Reset() = 0;                                                  // switches it back
    virtual HRESULT get_RasterDataset(IRasterDataset** dataset) = 0;              // the same object
    virtual HRESULT putref_Raster(IRaster* raster) = 0;                           // only keeps it alive
    // which way up things stand in the image; S_FALSE when that is unknown
    virtual HRESULT GetTopAngle(IEnvelope* extent, double* degrees) = 0;
};
inline constexpr GUID CLSID_ImageCoordinateSystemHelper = "{359173CC-4E8A-4335-A2BD-32335577AFAE}"_guid;

// The switch itself. Every raster dataset here has it, for the helper alone.
struct IImageCoordinateMode : IUnknown {
    static constexpr GUID iid = "{6E000044-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT put_ImageCoordinates(VARIANT_BOOL enabled) = 0;
    virtual HRESULT get_ImageCoordinates(VARIANT_BOOL* enabled) = 0;
};

}
