/*
 * Records written pixels by tiles of 256 x 256, each of which goes from Empty, perhaps through
 * Partly, to Full and never back. Add advances the states; Cut and ForEachGap read them. The map
 * pieces has an entry for exactly the tiles that are Partly, and missing counts those not yet
 * Full, so the three must change together.
 */
#include "Modules/raster/gdal/Coverage.h"
#include <algorithm>
#include "pixelops/MaskBits.h"

inline namespace tessarin {

// The divisions round up: a width of 257 needs two columns. The tiles start as Empty, the zero
// value, and missing takes its count from states, which must therefore be declared before it.
Coverage::Coverage(int32_t width, int32_t height)
    : width(width),
      height(height),
      columns((width - 1) / side + 1),
      rows((height - 1) / side + 1),
      states(size_t(columns) * size_t(rows)),
      missing(states.size()) {}

// Tiles at the right and lower edge are cut to the raster: with a width of 300 the second column
// is 44 wide.
PixelWindow Coverage::tileAt(int32_t column, int32_t row) const {
    return {column * side, row * side, std::min(side, width - column * side), std::min(side, height - row * side)};
}

// Visits the tiles under a window with the part of each that lies in it.
template <class Visit> void Coverage::visitTiles(const PixelWindow& window, Visit&& visit) const {
    for (int32_t row = window.y / side; row <= (window.y + window.height - 1) / side; ++row)
        for (int32_t column = window.x / side; column <= (window.x + window.width - 1) / side; ++column) {
            const PixelWindow tile = tileAt(column, row);
            PixelWindow part;
            part.x = std::max(tile.x, window.x);
            part.y = std::max(tile.y, window.y);
            part.width = std::min(tile.x + tile.width, window.x + window.width) - part.x;
            part.height = std::min(tile.y + tile.height, window.y + window.height) - part.y;
            visit(size_t(row) * size_t(columns) + size_t(column), tile, part);
        }
}

void Coverage::Add(const PixelWindow& window) {
    visitTiles(window, [&](size_t index, const PixelWindow& tile, const PixelWindow& part) {
        if (states[index] == Full) return;
        bool full = part.width == tile.width && part.height == tile.height;
        if (!full) {
            std::vector<uint8_t>& written = pieces[index];
            // The first resize fills with zeros; later ones have the same size and keep the bits.
            // Rows follow each other without padding, so in a tile 44 wide, column 3 of row 2 is
            // bit 91.
            written.resize(size_t(tile.width) * size_t(tile.height) / 8 + 1);
            for (int32_t row = part.y - tile.y; row < part.y - tile.y + part.height; ++row)
                MaskBits::fill(written.data(), size_t(row) * size_t(tile.width) + size_t(part.x - tile.x), size_t(part.width), true);
            // Several pieces may fill the tile together, which only the bits can tell.
            full = MaskBits::isFull(written.data(), 0, size_t(tile.width) * size_t(tile.height));
        }
        states[index] = full ? Full : Partly;
        if (full) pieces.erase(index), --missing;
    });
}

// x and y say where the window's first pixel lies in the plane. A tile that is Full leaves the
// mask alone, one that is Partly keeps the bits set in both, and an Empty one clears its part.
void Coverage::Cut(const PixelWindow& window, const PixelPlane& plane, int32_t x, int32_t y) const {
    visitTiles(window, [&](size_t index, const PixelWindow& tile, const PixelWindow& part) {
        if (states[index] == Full) return;
        // With a window from column 250 and x = 0, the tile starting at 256 begins at column 6 of
        // the plane.
        const size_t pitch = size_t(plane.width), first = size_t(y + part.y - window.y) * pitch + size_t(x + part.x - window.x);
        if (states[index] == Partly)
            MaskBits::combineRows<MaskBits::Intersected>(plane.mask, first, pitch, pieces.at(index).data(),
                                                         size_t(part.y - tile.y) * size_t(tile.width) + size_t(part.x - tile.x),
                                                         size_t(tile.width), size_t(part.width), size_t(part.height));
        else
            for (size_t row = 0; row < size_t(part.height); ++row)
                MaskBits::fill(plane.mask, first + row * pitch, size_t(part.width), false);
    });
}

// The bits are laid out with the tile's own width as row length. The pointer leads into pieces and
// ends with the Add that completes the tile.
void Coverage::ForEachGap(const std::function<void(const PixelWindow&, const uint8_t*)>& visit) const {
    for (size_t index = 0; index < states.size(); ++index)
        if (states[index] != Full)
            visit(tileAt(int32_t(index % size_t(columns)), int32_t(index / size_t(columns))),
                  states[index] == Partly ? pieces.at(index).data() : nullptr);
}

}
