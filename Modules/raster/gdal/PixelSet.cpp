/*
 * Keeps a band's pixel set in square tiles, so that a tile with a uniform state needs no bits. Put
 * changes the tiles under a window and drops their bits once they are full or empty; Cut and Join
 * apply the set to the mask of a caller's plane. They share visitTiles, which splits a window at
 * the tile borders. Flags are converted to or from a packed mask on the way. Windows must lie
 * within the band.
 */
#include "Modules/raster/gdal/PixelSet.h"
#include <algorithm>
#include <optional>
#include "Modules/raster/gdal/MaskFlags.h"

inline namespace tessarin {

// Rounds up: a width of 600 gives 599 / 256 + 1 = 3 columns, the last one 88 pixels wide.
PixelSet::PixelSet(int32_t width, int32_t height, bool hasAll)
    : width(width),
      height(height),
      columns((width - 1) / side + 1),
      tiles(size_t(columns) * size_t((height - 1) / side + 1), hasAll ? All : None) {}

// Visits the tiles under a window with the part of each that lies in it.
template <class Visit> void PixelSet::visitTiles(const PixelWindow& window, Visit&& visit) const {
    for (int32_t row = window.y / side; row <= (window.y + window.height - 1) / side; ++row)
        for (int32_t column = window.x / side; column <= (window.x + window.width - 1) / side; ++column) {
            // Tiles at the right and bottom edges end with the band. Their rows of bits are as
            // long as this reduced width, so it is also the pitch.
            const PixelWindow tile{column * side, row * side, std::min(side, width - column * side), std::min(side, height - row * side)};
            PixelWindow part;
            part.x = std::max(tile.x, window.x);
            part.y = std::max(tile.y, window.y);
            part.width = std::min(tile.x + tile.width, window.x + window.width) - part.x;
            part.height = std::min(tile.y + tile.height, window.y + window.height) - part.y;
            visit(size_t(row) * size_t(columns) + size_t(column), tile, part);
        }
}

void PixelSet::Put(const PixelWindow& window, const PixelPlane& plane, int32_t x, int32_t y) {
    visitTiles(window, [&](size_t index, const PixelWindow& tile, const PixelWindow& part) {
        if (!plane.mask && tiles[index] == All) return;
        const size_t pitch = size_t(tile.width), count = pitch * size_t(tile.height);
        std::vector<uint8_t>& bits = pieces[index];
        // The tile was uniform until now. Its state is spread over the new bits first, or the
        // pixels outside the window would be lost from a full tile.
        if (bits.empty()) {
            bits.resize(count / 8 + 1);
            MaskBits::fill(bits.data(), 0, count, tiles[index] == All);
        }
        for (int32_t row = part.y; row < part.y + part.height; ++row) {
            // At x = 300 in row 10, the tile starts at 256, so the bit is 10 * 256 + 44 = 2604.
            const size_t first = size_t(row - tile.y) * pitch + size_t(part.x - tile.x);
            const size_t from = size_t(y + row - window.y) * size_t(plane.width) + size_t(x + part.x - window.x);
            if (plane.mask) MaskBits::combine<MaskBits::Copied>(bits.data(), first, plane.mask, from, size_t(part.width));
            else MaskBits::fill(bits.data(), first, size_t(part.width), true);
        }
        // Keeps the rule that only tiles with Some have an entry in pieces: show reads it with
        // at(), and operator== compares the entries.
        tiles[index] = MaskBits::isFull(bits.data(), 0, count) ? All : MaskBits::any(bits.data(), 0, count) ? Some : None;
        if (tiles[index] != Some) pieces.erase(index);
    });
}

// A uniform tile matters only in its decisive state: None clears bits for Cut, All sets them for
// Join. The opposite state would change nothing.
template <class Operation>
void PixelSet::show(Coverage decisive, const PixelWindow& window, const PixelPlane& plane, int32_t x, int32_t y) const {
    visitTiles(window, [&](size_t index, const PixelWindow& tile, const PixelWindow& part) {
        const size_t pitch = size_t(plane.width), first = size_t(y + part.y - window.y) * pitch + size_t(x + part.x - window.x);
        if (tiles[index] == Some)
            MaskBits::combineRows<Operation>(plane.mask, first, pitch, pieces.at(index).data(),
                                             size_t(part.y - tile.y) * size_t(tile.width) + size_t(part.x - tile.x), size_t(tile.width),
                                             size_t(part.width), size_t(part.height));
        else if (tiles[index] == decisive)
            for (size_t row = 0; row < size_t(part.height); ++row)
                MaskBits::fill(plane.mask, first + row * pitch, size_t(part.width), decisive == All);
    });
}

void PixelSet::Cut(const PixelWindow& window, const PixelPlane& plane, int32_t x, int32_t y) const {
    show<MaskBits::Intersected>(None, window, plane, x, y);
}

void PixelSet::Join(const PixelWindow& window, const PixelPlane& plane, int32_t x, int32_t y) const {
    show<MaskBits::United>(All, window, plane, x, y);
}

void PixelSet::Put(const PixelWindow& window, const Flags& flags) {
    std::vector<uint8_t> mask(flags.size() / 8 + 1);
    writeMaskFlags(mask.data(), 0, flags.data(), flags.size());
    Put(window, {nullptr, mask.data(), window.width, window.height}, 0, 0);
}

Flags PixelSet::Get(const PixelWindow& window) const {
    Flags flags(size_t(window.width) * size_t(window.height));
    std::vector<uint8_t> mask(flags.size() / 8 + 1);
    // The mask starts with zeros, so joining leaves just the set's pixels.
    Join(window, {nullptr, mask.data(), window.width, window.height}, 0, 0);
    readMaskFlags(mask.data(), 0, flags.data(), flags.size());
    return flags;
}

// Whole tiles count: a window inside the filled part of a mixed tile still gives Some. The window
// must not be empty, as the first tile provides the value.
PixelSet::Coverage PixelSet::Of(const PixelWindow& window) const {
    std::optional<Coverage> coverage;
    visitTiles(window, [&](size_t index, const PixelWindow&, const PixelWindow&) {
        coverage = !coverage || *coverage == tiles[index] ? tiles[index] : Some;
    });
    return *coverage;
}

}
