// Finds the points of the terrain that a radar sees at one slant range, in the plane across the flight path.
#pragma once
#include <memory>
#include <vector>
#include "frame/api.h"
#include "platform.h"
#include "sar/foundation/PosVector.h"

inline namespace tessarin {

class ITerrainModel;

// Points are Earth-centred coordinates in metres. Heights are cached, so each thread needs an object of its own.
class TESSARIN_API DemLineIntersector {
public:
    // Throws std::invalid_argument for null, std::runtime_error for a model that does not have exactly one raster.
    explicit DemLineIntersector(const ITerrainModel* model);

    // Returns several points in layover. For ranges beyond the terrain, extrapolates from the two points at the nearer end.
    std::vector<PosVector> Intersect(double slantRange, const PosVector& satellite, const VelVector& velocity) const;

private:
    static constexpr int tileSize = 256;
    struct Line;  // along a row or a column of the raster

    float cellHeight(int column, int row) const;  // outside the raster: that of the nearest cell; NaN if missing
    PosVector cellPoint(int column, int row) const;
    PosVector pointAt(double latitude, double longitude) const;
    double findOnPlane(bool alongRow, double fixedCoordinate, const PosVector& satellite, const VelVector& normal) const;

    ComPtr<IRaster> raster;
    int columns = 0, rows = 0, tileColumns = 0;
    double west = NAN, north = NAN, cellWidth = NAN, cellSizeY = NAN;
    mutable std::vector<std::unique_ptr<float[]>> tiles;
};

}
