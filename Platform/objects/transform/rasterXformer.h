#pragma once
#include <vector>
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

struct IRasterXformer : IUnknown {
    static constexpr GUID iid = "{9DDCE4E9-D076-4DFC-B157-0924DE623897}"_guid;
    // in native pixels, 0.1 at birth, 0 = exact; carried from raster to raster as "ApproximationTolerance"
    virtual HRESULT get_ApproximationTolerance(double* pixels) = 0;
    virtual HRESULT put_ApproximationTolerance(double pixels) = 0;
    // carried as "PixelResampler"; answers IClone; may be null
    virtual HRESULT get_PixelResampler(IUnknown** resampler) = 0;
    virtual HRESULT putref_PixelResampler(IUnknown* resampler) = 0;
    // held WEAKLY, or raster and transformer never die
    virtual HRESULT putref_Raster(IRaster* raster) = 0;
    // after a change of transform, datum transformations or resampling method
    virtual HRESULT Reset(IRaster* raster) = 0;
    virtual HRESULT Read(IPnt* topLeft, IPixelBlock* block) = 0;
};
struct INativeCellFinder : IUnknown {             // answered by the transformer of rasters
    static constexpr GUID iid = "{5C0B7A52-0E0D-4B77-9B0C-6A7D0F6B1E35}"_guid;
    // Where the raster's upper left corner lies on its dataset's pixels, as a block sees it whose cells are such pixels. It sees two
    // corners when it crosses the longitude at which the dataset begins; the first is that of its first cell. E_INVALIDARG: its cells are
    // resampled.
    virtual HRESULT FindCorners(int32_t column, int32_t row, int32_t width, int32_t height, std::vector<WKSPoint>& corners) = 0;
};
// one per raster, made on its first warped read
inline constexpr GUID CLSID_RasterXformer = "{779BCAAD-7557-4AAE-A2A9-1A4B19573AD4}"_guid;

struct IImageCoordinateSystemHelper : IUnknown {  // shows a dataset in the coordinates of its image
    static constexpr GUID iid = "{DCBAFE95-3BC7-48E9-BF48-48FC6D7489D8}"_guid;
    // the first setting, given 0 before the dataset: images without a sensor model have no image coordinates; false at birth
    virtual HRESULT put_IncludePlainImages(VARIANT_BOOL include) = 0;
    virtual HRESULT putref_RasterDataset(IRasterDataset* dataset) = 0;            // binds
    // exactly S_OK with an IImageCoordinateSystem when the dataset has one; S_FALSE and null: a plain dataset
    virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;
    // -1 switches the bound dataset to image coordinates, 0 back
    virtual HRESULT put_Enabled(VARIANT_BOOL enabled) = 0;
    virtual HRESULT Reset() = 0;                                                  // the dataset's own coordinates again
    virtual HRESULT get_RasterDataset(IRasterDataset** dataset) = 0;              // the same dataset; plain datasets pass through unchanged
    virtual HRESULT putref_Raster(IRaster* raster) = 0;                           // keeps the raster alive as long as the helper; S_OK
    virtual HRESULT GetTopAngle(IEnvelope* extent, double* degrees) = 0;          // S_OK ends the caller's search; S_FALSE = go on
};
// new for each dataset
inline constexpr GUID CLSID_ImageCoordinateSystemHelper = "{359173CC-4E8A-4335-A2BD-32335577AFAE}"_guid;

struct IImageCoordinateMode : IUnknown {          // answered by every raster dataset, for the helper alone
    static constexpr GUID iid = "{6E000044-1FB0-492E-BAB1-4151B6C88A8C}"_guid;
    virtual HRESULT put_ImageCoordinates(VARIANT_BOOL enabled) = 0;
    virtual HRESULT get_ImageCoordinates(VARIANT_BOOL* enabled) = 0;
};

}
