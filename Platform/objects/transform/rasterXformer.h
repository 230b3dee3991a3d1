#pragma once
#include <vector>
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// Reads a raster through its transform if it is warped, projected or not aligned with the dataset's cells.
struct IRasterXformer : IUnknown {
    static constexpr GUID iid = "{9DDCE4E9-D076-4DFC-B157-0924DE623897}"_guid;
    // The largest position error of a pixel, in native pixels, or in the raster's own if these are larger: 0.1 by default, 0 is exact.
    // IRasterPrivate::get_RasterXFormerProps returns it, too.
    virtual HRESULT get_ApproximationTolerance(double* pixels) = 0;
    virtual HRESULT put_ApproximationTolerance(double pixels) = 0;
    // An object that programs may store here; not used by this library.
    virtual HRESULT get_PixelResampler(IUnknown** resampler) = 0;
    virtual HRESULT putref_PixelResampler(IUnknown* resampler) = 0;
    // adds no reference, since the raster owns this object
    virtual HRESULT putref_Raster(IRaster* raster) = 0;
    // needed after the raster's transform or datum transformations have changed; null keeps the raster
    virtual HRESULT Reset(IRaster* raster) = 0;
    virtual HRESULT Read(IPnt* topLeft, IPixelBlock* block) = 0;
};
// The position of a raster's cells on the pixels of its dataset. Every IRasterXformer of this library implements it.
struct INativeCellFinder : IUnknown {
    static constexpr GUID iid = "{5C0B7A52-0E0D-4B77-9B0C-6A7D0F6B1E35}"_guid;
    // corners receives the offset from the raster's cells to native pixels: cell (column, row) is the native pixel (column + x, row + y).
    // E_INVALIDARG if the cells of this block are not native pixels. If the block crosses the longitude at which the dataset begins, there
    // are two offsets: the first one applies to the first cell of the block.
    virtual HRESULT FindCorners(int32_t column, int32_t row, int32_t width, int32_t height, std::vector<WKSPoint>& corners) = 0;
};
// A raster creates its own IRasterXformer at the first read that needs one.
inline constexpr GUID CLSID_RasterXformer = "{779BCAAD-7557-4AAE-A2A9-1A4B19573AD4}"_guid;

// Switches datasets to image coordinates, one dataset at a time.
struct IImageCoordinateSystemHelper : IUnknown {
    static constexpr GUID iid = "{DCBAFE95-3BC7-48E9-BF48-48FC6D7489D8}"_guid;
    // false, the default: only images with a sensor model have image coordinates
    virtual HRESULT put_IncludePlainImages(VARIANT_BOOL include) = 0;
    virtual HRESULT putref_RasterDataset(IRasterDataset* dataset) = 0;
    // An IImageCoordinateSystem; null and S_FALSE for datasets without image coordinates.
    virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;
    // Switches the dataset to image coordinates, or back. S_FALSE if it has no image coordinates.
    virtual HRESULT put_Enabled(VARIANT_BOOL enabled) = 0;
    virtual HRESULT Reset() = 0;                                                  // switches the dataset back to map coordinates
    virtual HRESULT get_RasterDataset(IRasterDataset** dataset) = 0;              // the dataset that was set
    virtual HRESULT putref_Raster(IRaster* raster) = 0;                           // keeps the raster alive; no other effect
    // the direction of the upward vertical in the image, clockwise from the y axis; S_FALSE if it is unknown
    virtual HRESULT GetTopAngle(IEnvelope* extent, double* degrees) = 0;
};
inline constexpr GUID CLSID_ImageCoordinateSystemHelper = "{359173CC-4E8A-4335-A2BD-32335577AFAE}"_guid;

// Switches a dataset to image coordinates. Every raster dataset of this library implements it, only for IImageCoordinateSystemHelper.
struct IImageCoordinateMode : IUnknown {
    static constexpr GUID iid = "{6E000044-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT put_ImageCoordinates(VARIANT_BOOL enabled) = 0;
    virtual HRESULT get_ImageCoordinates(VARIANT_BOOL* enabled) = 0;
};

}
