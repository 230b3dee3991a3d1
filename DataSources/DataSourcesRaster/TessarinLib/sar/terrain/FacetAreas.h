// Areas of small pieces of ground, and their way into the pixels around a position.
#pragma once
#include <mutex>
#include "sar/terrain/CellView.h"
#include "sar/terrain/FlatteningStages.h"

inline namespace tessarin {

namespace TerrainFlattening {

// The area of a piece of ground as the satellite sees it (gamma nought) and as it is (sigma nought), in square metres. What faces away
// counts too. False, and NaN, without a corner.
TESSARIN_API bool ComputeIlluminatedArea(const Corners& ground, const PosVector& satellite, double& gamma0Area, double& sigma0Area);

struct Facet {
    double line = NAN, column = NAN;  // of its first corner in the image
    double gamma0Area = NAN, sigma0Area = NAN;
    double localIncidenceAngle = NAN, foreshortening = NAN, terrainSlope = NAN, lookAngle = NAN;  // NaN adds nothing
    int8_t maskClass = NoGeometry;
};

// A tile while its facets come in, from any number of threads.
struct FacetSums {
    FacetSums(const TileWindow& window, TileGeometry& geometry)
        : window(window), geometry(geometry), weights(window.rows, window.columns, 0), locks(size_t(window.rows)) {}

    TileWindow window;
    TileGeometry& geometry;
    Grid<double> weights;
    std::vector<std::mutex> locks;  // one a row
};

// Shares a facet out by its distance from the four pixels around it. False, and nothing done, without an area.
TESSARIN_API bool SaveIlluminatedArea(const Scene& scene, const Facet& facet, FacetSums& sums);
// Shares an area out over the 16 pixels around a position, by the inverse square of their distance.
TESSARIN_API bool SaveIlluminatedArea2(double area, double line, double column, const TileWindow& window, Grid<double>& areas);

}

}
