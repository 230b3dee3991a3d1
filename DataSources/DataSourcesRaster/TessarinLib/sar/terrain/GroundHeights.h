// Terrain heights around a part of an image.
#pragma once
#include "sar/terrain/FlatteningStages.h"

inline namespace tessarin {

namespace TerrainFlattening {

// Degrees. East may exceed 180, so that a box across that meridian is in one piece.
struct GeographicBox {
    double south = 1e30, north = -1e30, west = 1e30, east = -1e30;

    void add(double latitude, double longitude);  // shifts longitudes by full turns towards those in the box
    bool operator==(const GeographicBox&) const = default;
    bool crosses(const GeographicBox& other) const {
        return south <= other.north && other.south <= north && west <= other.east && other.west <= east;
    }
};

// Cell (row, column) lies at latitude top - row * rowStep and longitude left + column * columnStep, in degrees.
struct HeightGrid {
    double top = NAN, left = NAN, rowStep = NAN, columnStep = NAN;
    Grid<double> heights;  // ellipsoidal; NaN where unknown

    double at(double row, double column) const;  // interpolated; NaN outside, and if one of the four heights around is unknown
};

// A tile with its margins, clipped to the image.
TileWindow widened(const TileWindow& tile, const OverlapPercentage& margins, const RSD& rsd);
// The area that a part of an image can show at any terrain height. Lines are those of the burst that contains `burstLine`.
GeographicBox groundOf(const Scene& scene, const TileWindow& window, int64_t burstLine);
// The terrain model's cells in and next to a box, in its own grid. Empty if it does not reach the box. Throws std::runtime_error.
HeightGrid readHeights(const Scene& scene, const GeographicBox& box);

}

}
