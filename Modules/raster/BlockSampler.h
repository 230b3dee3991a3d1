// Resamples native pixels to a block on any grid, for all reads whose cells are not the dataset's own.
#pragma once
#include <functional>
#include <span>
#include <vector>
#include "Modules/raster/PixelStore.h"
#include "Modules/raster/Resampling.h"

inline namespace tessarin {

struct BlockPart { int32_t column = 0, row = 0, columns = 0, rows = 0; };

// Positions of the centres of a block's pixels, in native pixels (pixel 0 covers [0, 1)): computed at the nodes of a grid, which are `step`
// pixels apart from the first pixel on, and interpolated linearly between them.
struct PositionGrid {
    int32_t width = 0, height = 0;  // of the block
    int32_t step = 1, columns = 0, rows = 0;  // of the nodes; the last ones are on the last pixel or beyond it
    std::vector<WKSPoint> nodes;  // NaN: no native pixel

    // x, y: the block's upper left corner, in native pixels
    static PositionGrid Affine(int32_t width, int32_t height, double x, double y, double cellWidth, double cellHeight);

    void Resize(int32_t newStep);
    WKSPoint At(int32_t column, int32_t row) const;
    void Row(int32_t row, int32_t firstColumn, int32_t count, double* x, double* y) const;
    WKSEnvelope Bounds(const BlockPart& part) const;  // empty when no position is known
};

// The source of sampleBlock: a dataset's pixels and their pyramid levels.
struct NativePixels {
    int32_t width = 0, height = 0;
    rstPixelType type = rstPixelUnknown;
    std::function<int32_t(int32_t level)> findLevel;  // the coarsest available level that is not coarser than `level`
    // (column, row) is the block's corner in pixels of the level. The block has a plane for each requested band.
    std::function<HRESULT(int32_t column, int32_t row, int32_t level, IPixelBlock* block)> read;
    std::function<LevelGrid(int32_t level)> findGrid = {};  // not set: levels are stretched over the native pixels
    StorageBlock block = {};  // of level 0
};

// Provides computed pixels on the cells of the stored pixels that the functions read. Used where values must be masked before they are
// resampled: otherwise, functions compute on the caller's cells. Implemented by datasets that compute their pixels.
struct IComputedPixels : IUnknown {
    static constexpr GUID iid = "{B7C52E0A-3D7E-4C1B-9A55-60E4F1D8A723}"_guid;
    // Provides access to the pixels of a raster's bands, and the extent of their cells. xform transforms from the coordinates of that
    // extent to the raster's map coordinates. S_FALSE: there are no better cells than the dataset's own.
    virtual HRESULT GetNativePixels(IRaster* raster, NativePixels& pixels, WKSEnvelope& extent, ComPtr<IGeodataXform>& xform) = 0;
};

// The pixel type for creating a block like this plane; it includes the number of values per pixel.
inline rstPixelType pixelTypeOf(const PixelPlane& plane) {
    return plane.values == 1 ? plane.type : rstPixelType(plane.values << 8 | plane.type);
}

// Fills the block: every pixel, 0 where it is invalid, and every mask bit. cellWidth, cellHeight: size of its cells in native pixels.
// methods: one for each plane.
HRESULT sampleBlock(const NativePixels& source, const PositionGrid& positions, double cellWidth, double cellHeight,
                    std::span<const rstResamplingTypes> methods, IPixelBlock* block);

}
