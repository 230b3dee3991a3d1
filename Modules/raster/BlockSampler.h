// Fills a block of any grid from native pixels, for every read whose cells are not the dataset's own.
#pragma once
#include <functional>
#include <span>
#include <vector>
#include "Modules/raster/PixelStore.h"
#include "Modules/raster/Resampling.h"

inline namespace tessarin {

struct BlockPart { int32_t column = 0, row = 0, columns = 0, rows = 0; };

// Where the centres of a block's pixels lie among the native pixels (pixel 0 covers [0, 1)): known on a grid of nodes, `step` pixels
// apart from the first pixel on, and linear between them.
struct PositionGrid {
    int32_t width = 0, height = 0;  // of the block
    int32_t step = 1, columns = 0, rows = 0;  // of the nodes, which reach past the last pixel or stand on it
    std::vector<WKSPoint> nodes;  // NaN: no native pixel

    // x, y: of the block's corner
    static PositionGrid Affine(int32_t width, int32_t height, double x, double y, double cellWidth, double cellHeight);

    void Resize(int32_t newStep);
    WKSPoint At(int32_t column, int32_t row) const;
    void Row(int32_t row, int32_t firstColumn, int32_t count, double* x, double* y) const;
    WKSEnvelope Bounds(const BlockPart& part) const;  // empty when no position is known
};

// What sampleBlock reads: a dataset's pixels and their levels.
struct NativePixels {
    int32_t width = 0, height = 0;
    rstPixelType type = rstPixelUnknown;
    std::function<int32_t(int32_t level)> findLevel;  // the coarsest level at hand that is not coarser than this one
    // The corner counts pixels of the level; the block has the planes that are wanted.
    std::function<HRESULT(int32_t column, int32_t row, int32_t level, IPixelBlock* block)> read;
    std::function<LevelGrid(int32_t level)> findGrid = {};  // none: levels are stretched over the native pixels
    StorageBlock block = {};  // of level 0
};

// Shows computed pixels on the cells of the stored ones that the functions read: there none was mixed or moved before it is resampled.
// Answered by datasets that compute their pixels.
struct IComputedPixels : IUnknown {
    static constexpr GUID iid = "{B7C52E0A-3D7E-4C1B-9A55-60E4F1D8A723}"_guid;
    // Gives the pixels of a raster's bands and the extent of their cells. xform leads from there to the raster's map. S_FALSE: there are no
    // better cells than the dataset's own.
    virtual HRESULT GetNativePixels(IRaster* asking, NativePixels& pixels, WKSEnvelope& extent, ComPtr<IGeodataXform>& xform) = 0;
};

// The pixel type of a plane for making a block like it, which also tells how many values a pixel has.
inline rstPixelType pixelTypeOf(const PixelPlane& plane) {
    return plane.values == 1 ? plane.type : rstPixelType(plane.values << 8 | plane.type);
}

// Fills the block: every pixel, 0 where it is invalid, and every mask bit. cellWidth, cellHeight: size of its cells in native pixels.
// methods: one for each plane.
HRESULT sampleBlock(const NativePixels& source, const PositionGrid& positions, double cellWidth, double cellHeight,
                    std::span<const rstResamplingTypes> methods, IPixelBlock* block);

}
