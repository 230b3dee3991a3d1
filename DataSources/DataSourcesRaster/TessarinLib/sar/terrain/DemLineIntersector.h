// Where a radar sees the ground: the points of the terrain at one slant range in the plane across the flight path.
#pragma once
#include <memory>
#include <vector>
#include "frame/api.h"
#include "platform.h"
#include "sar/foundation/PosVector.h"

inline namespace tessarin {

class ITerrainModel;

// Points are Earth-centred metres. Heights are kept as they are read, so each thread takes an object of its own.
class TESSARIN_API DemLineIntersector {
public:
    // Throws std::invalid_argument without a model, std::runtime_error for a model of other than one raster.
    explicit DemLineIntersector(const ITerrainModel* model);

    // More than one point where slopes overlap in the image. At ranges beyond the terrain, the point on a line through its last two points.
    std::vector<PosVector> Intersect(double slantRange, const PosVector& satellite, const VelVector& velocity) const;

private:
    static constexpr int tileSize = 256;
    struct Line;  // of the raster: along a row or a column

    float cellHeight(int column, int row) const;  // the nearest cell's for a place outside; NaN without one
    PosVector cellPoint(int column, int row) const;
    PosVector pointAt(double latitude, double longitude) const;
    double findOnPlane(bool alongRow, double fixed, const PosVector& satellite, const VelVector& normal) const;

    ComPtr<IRaster> raster;
    int columns = 0, rows = 0, tileColumns = 0;
    double west = NAN, north = NAN, cellWidth = NAN, cellSizeY = NAN;
    mutable std::vector<std::unique_ptr<float[]>> tiles;
};

}
