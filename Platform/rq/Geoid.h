#pragma once
#include <vector>

inline namespace tessarin {

// Heights of the EGM96 geoid above the WGS 84 ellipsoid, read into memory once and shared by all callers.
class Geoid {
public:
    static const Geoid* egm96();  // null if the grid is not installed

    // In metres, for positions in degrees with any longitude; NaN for latitudes beyond the poles.
    double bilinear(double longitude, double latitude) const;
    double naturalSpline(double longitude, double latitude) const;  // smooth: uses the 6 x 6 nodes around the position

private:
    struct Cell {  // the node to the south-west, and the fractions of the distance to the next ones
        int row, column;
        double up, right;
    };
    bool read(const char* path);
    bool find(double longitude, double latitude, Cell& cell) const;
    double node(int row, int column) const;  // continues across the poles and the antimeridian

    int rows = 0, columns = 0;  // from the south pole to the north pole; eastwards, without a second copy of the first column
    double west = 0, step = 0;
    std::vector<float> heights;
};

}
