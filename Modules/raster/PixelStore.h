// Where the pixels of a stored dataset lie: in a file, in memory, in the tiles of a geodatabase.
#pragma once
#include <span>
#include "platform.h"

inline namespace tessarin {

// A window of native pixels, inside the grid of its level. Level 1 is half size, rounded up.
struct PixelWindow {
    int32_t x = 0, y = 0, width = 0, height = 0;
    int32_t level = 0;
    int32_t slice = 0;  // of multidimensional data
};

struct BandPlane {
    int32_t band = 0;
    PixelPlane plane;  // of the stored pixel type, with a mask
};

// Any number of threads read at once; who writes waits for them.
class PixelStore {
public:
    virtual ~PixelStore() = default;

    // Fills the window into each plane, whose pixel (x, y) takes the window's first one: values and mask bits. Pixels that hold a NoData
    // value may come as valid: the dataset looks at the values.
    virtual HRESULT Read(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) = 0;
    virtual HRESULT Write(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) = 0;

    virtual int32_t FindLevel(int32_t level) const = 0;  // the coarsest stored level that is not coarser than this one
};

inline int32_t levelSize(int32_t size, int32_t level) { return int32_t((int64_t(size) + (int64_t(1) << level) - 1) >> level); }

}
