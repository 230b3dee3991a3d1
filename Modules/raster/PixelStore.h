// Storage for the pixels of a dataset: in a file, in memory, in the tiles of a geodatabase.
#pragma once
#include <span>
#include "platform.h"

inline namespace tessarin {


// A window of native pixels, inside the grid of its level.
struct PixelWindow {
    int32_t x = 0, y = 0, width = 0, height = 0;
    int32_t level = 0;
    int32_t slice = 0;  // of multidimensional data
};

struct BandPlane {
    int32_t band = 0;
    PixelPlane plane;  // of the stored pixel type, with a mask
};

inline int32_t levelSize(int32_t size, int32_t level) { return int32_t((int64_t(size) + (int64_t(1) << level) - 1) >> level); }

// The grid of a pyramid level. All values except its size are in native pixels.
struct LevelGrid {
    int32_t width = 0, height = 0;  // in pixels of the level
    double x = 0, y = 0;  // upper left corner of its first pixel; below 0 if the level begins outside the dataset
    double cellWidth = 1, cellHeight = 1;

    // Each level has half the size of the one before, rounded up, and is stretched over the dataset.
    static LevelGrid Stretched(int32_t columns, int32_t rows, int32_t level) {
        const int32_t width = levelSize(columns, level), height = levelSize(rows, level);
        return {width, height, 0, 0, double(columns) / width, double(rows) / height};
    }
    bool IsWithin(int32_t columns, int32_t rows) const {
        return x >= 0 && y >= 0 && x + width * cellWidth <= columns + 1e-6 * cellWidth
               && y + height * cellHeight <= rows + 1e-6 * cellHeight;
    }
};

// Pixels that are decoded together; 0: unknown.
struct StorageBlock { int32_t width = 0, height = 0; };

// Any number of threads may read at once; writers wait for them.
class PixelStore {
public:
    virtual ~PixelStore() = default;

    // Reads the window into each plane, from the plane's pixel (x, y) on: values and mask bits. Pixels with a NoData value may be returned
    // as valid: the dataset checks the values. E_PENDING if the level has been deleted since it was found.
    virtual HRESULT Read(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) = 0;
    virtual HRESULT Write(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) = 0;

    virtual void ExpectRereads() {}  // the same pixels are likely to be read again: they are worth caching
    virtual StorageBlock Block() const { return {}; }  // of level 0
    virtual int32_t FindLevel(int32_t level) const = 0;  // the coarsest stored level that is not coarser than `level`
    virtual LevelGrid FindGrid(int32_t columns, int32_t rows, int32_t level) const { return LevelGrid::Stretched(columns, rows, level); }
};

}
