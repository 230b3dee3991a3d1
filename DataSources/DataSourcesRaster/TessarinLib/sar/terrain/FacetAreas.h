// Areas of terrain facets, and their distribution to the pixels around a position.
#pragma once
#include <mutex>
#include "sar/terrain/CellGeometry.h"
#include "sar/terrain/FlatteningStages.h"

inline namespace tessarin {

namespace TerrainFlattening {

// The area of a facet in square metres: as seen by the satellite (gamma nought), and of the surface itself (sigma nought). Parts that face
// away are included. False and NaN if a corner is unknown.
TESSARIN_API bool ComputeIlluminatedArea(const Corners& ground, const PosVector& satellite, double& gamma0Area, double& sigma0Area);

struct Facet {
    double line = NAN, column = NAN;  // of its first corner in the image
    double gamma0Area = NAN, sigma0Area = NAN;
    double localIncidenceAngle = NAN, foreshortening = NAN, terrainSlope = NAN, lookAngle = NAN;  // NaN is ignored
    int8_t maskClass = NoGeometry;
};

// Accumulates the facets of a tile, from any number of threads.
struct FacetSums {
    FacetSums(const TileWindow& window, TileGeometry& geometry)
        : window(window), geometry(geometry), weights(window.rows, window.columns, 0), locks(size_t(window.rows)) {}

    TileWindow window;
    TileGeometry& geometry;
    Grid<double> weights;
    std::vector<std::mutex> locks;  // one per row
};

// Distributes a facet to the four pixels around it, weighted bilinearly. False, without any change, if it has no area or position.
TESSARIN_API bool SaveIlluminatedArea(const Scene& scene, const Facet& facet, FacetSums& sums);
// Distributes an area to the 16 pixels around a position, weighted by the inverse square of their distance.
TESSARIN_API bool SaveIlluminatedArea2(double area, double line, double column, const TileWindow& window, Grid<double>& areas);

}

}
