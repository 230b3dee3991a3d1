// Heights of the ground around a part of an image.
#pragma once
#include "sar/terrain/FlatteningStages.h"

inline namespace tessarin {

namespace TerrainFlattening {

// Degrees. East may lie beyond 180, so that a box over that meridian is one piece.
struct GeographicBox {
    double south = 1e30, north = -1e30, west = 1e30, east = -1e30;

    void add(double latitude, double longitude);  // longitudes are brought next to those that are in
    bool operator==(const GeographicBox&) const = default;
    bool crosses(const GeographicBox& other) const {
        return south <= other.north && other.south <= north && west <= other.east && other.west <= east;
    }
};

// Cell (row, column) lies at latitude top - row * rowStep and longitude left + column * columnStep, in degrees.
struct HeightGrid {
    double top = NAN, left = NAN, rowStep = NAN, columnStep = NAN;
    Grid<double> heights;  // above the ellipsoid; NaN where none is known

    double at(double row, double column) const;  // between the four cells around; NaN without one of them, and outside
};

// A tile with its margins, as far as the image goes.
TileWindow widened(const TileWindow& tile, const OverlapPercentage& margins, const RSD& rsd);
// All that a part of an image may show, whatever the height of its ground. Lines are those of the burst that holds `burstLine`.
GeographicBox groundOf(const Scene& scene, const TileWindow& window, int64_t burstLine);
// The cells of the terrain model's own grid in and next to a box. Empty when the model does not reach there. Throws std::runtime_error.
HeightGrid readHeights(const Scene& scene, const GeographicBox& box);

}

}
