#pragma once
#include <unordered_map>
#include <vector>
#include "Modules/raster/PixelStore.h"

inline namespace tessarin {

using Flags = std::vector<uint8_t>;  // a pixel each: 0 or 1

// Some pixels of a band. Tiles of which it has all or none take no memory. (x, y) is the plane's pixel for the window's first one.
class PixelSet {
public:
    enum Coverage : uint8_t { None, Some, All };
    static constexpr int32_t side = 256;  // of a tile

    PixelSet(int32_t width, int32_t height, bool hasAll);
    void Put(const PixelWindow& window, const PixelPlane& plane, int32_t x, int32_t y);  // has each pixel now that the plane's mask has
    void Cut(const PixelWindow& window, const PixelPlane& plane, int32_t x, int32_t y) const;  // the mask loses what the set lacks
    void Join(const PixelWindow& window, const PixelPlane& plane, int32_t x, int32_t y) const;  // the mask gets what the set has
    void Put(const PixelWindow& window, const Flags& flags);
    Flags Get(const PixelWindow& window) const;
    Coverage Of(const PixelWindow& window) const;  // of the tiles under it
    bool HasAll() const { return Of({0, 0, width, height}) == All; }
    bool operator==(const PixelSet& other) const = default;

private:
    template <class Visit> void visitTiles(const PixelWindow& window, Visit&& visit) const;
    template <class Operation> void show(Coverage decisive, const PixelWindow& window, const PixelPlane& plane, int32_t x, int32_t y) const;

    int32_t width, height, columns;
    std::vector<Coverage> tiles;
    std::unordered_map<size_t, std::vector<uint8_t>> pieces;  // a bit a pixel, of tiles that it has in part
};

}
