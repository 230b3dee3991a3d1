#pragma once
#include <unordered_map>
#include <vector>
#include "Modules/raster/PixelStore.h"

inline namespace tessarin {

using Flags = std::vector<uint8_t>;  // one per pixel: 0 or 1

// A set of pixels of a band. Tiles that it contains completely or not at all take no memory. (x, y) is the position of the window's first
// pixel in the plane.
class PixelSet {
public:
    enum Coverage : uint8_t { None, Some, All };
    static constexpr int32_t side = 256;  // of a tile

    PixelSet(int32_t width, int32_t height, bool hasAll);
    void Put(const PixelWindow& window, const PixelPlane& plane, int32_t x, int32_t y);  // copies the plane's mask; null: all pixels
    void Cut(const PixelWindow& window, const PixelPlane& plane, int32_t x, int32_t y) const;  // clears mask bits that are not in the set
    void Join(const PixelWindow& window, const PixelPlane& plane, int32_t x, int32_t y) const;  // sets mask bits that are in the set
    void Put(const PixelWindow& window, const Flags& flags);
    Flags Get(const PixelWindow& window) const;
    Coverage Of(const PixelWindow& window) const;  // that of the tiles under the window
    bool HasAll() const { return Of({0, 0, width, height}) == All; }
    bool operator==(const PixelSet& other) const = default;

private:
    template <class Visit> void visitTiles(const PixelWindow& window, Visit&& visit) const;
    template <class Operation> void show(Coverage decisive, const PixelWindow& window, const PixelPlane& plane, int32_t x, int32_t y) const;

    int32_t width, height, columns;
    std::vector<Coverage> tiles;
    std::unordered_map<size_t, std::vector<uint8_t>> pieces;  // one bit per pixel, for tiles that it contains partly
};

}
