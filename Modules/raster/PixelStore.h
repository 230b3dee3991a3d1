// Where the pixels of a stored dataset lie: in a file, in memory, in the tiles of a geodatabase.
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

// Where the pixels of a level lie among the native ones, in which all but the size is counted.
struct LevelGrid {
    int32_t width = 0, height = 0;  // in pixels of the level
    double x = 0, y = 0;  // where its first pixel begins; below 0 when the level begins outside the dataset
    double cellWidth = 1, cellHeight = 1;

    // Half the size with every level, rounded up, and stretched over the dataset.
    static LevelGrid Stretched(int32_t columns, int32_t rows, int32_t level) {
        const int32_t width = levelSize(columns, level), height = levelSize(rows, level);
        return {width, height, 0, 0, double(columns) / width, double(rows) / height};
    }
    bool IsWithin(int32_t columns, int32_t rows) const {
        return x >= 0 && y >= 0 && x + width * cellWidth <= columns + 1e-6 * cellWidth
               && y + height * cellHeight <= rows + 1e-6 * cellHeight;
    }
};

// Pixels that are unpacked together; 0: nobody knows.
struct StorageBlock { int32_t width = 0, height = 0; };

// Any number of threads read at once; who writes waits for them.
class PixelStore {
public:
    virtual ~PixelStore() = default;

    // Fills the window into each plane, whose pixel (x, y) takes the window's first one: values and mask bits. Pixels that hold a NoData
    // value may come as valid: the dataset looks at the values. E_PENDING for a level that somebody took away since it was found.
    virtual HRESULT Read(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) = 0;
    virtual HRESULT Write(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) = 0;

    virtual void ExpectRereads() {}  // somebody reads here and there: what he has read is worth keeping
    virtual StorageBlock Block() const { return {}; }  // of level 0
    virtual int32_t FindLevel(int32_t level) const = 0;  // the coarsest stored level that is not coarser than this one
    virtual LevelGrid FindGrid(int32_t columns, int32_t rows, int32_t level) const { return LevelGrid::Stretched(columns, rows, level); }
};

}
