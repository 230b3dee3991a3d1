#pragma once
#include <vector>

inline namespace tessarin {

// Heights of the EGM96 geoid above the WGS 84 ellipsoid, read once into memory and shared by everybody.
class Geoid {
public:
    static const Geoid* egm96();  // null when the grid is not installed

    // Metres at degrees, whatever the turn of the longitude; NaN off the globe.
    double bilinear(double longitude, double latitude) const;
    double naturalSpline(double longitude, double latitude) const;  // smooth: through the six nodes around, each way

private:
    struct Cell {  // the node to the south-west, and the way on to the next ones
        int row, column;
        double up, right;
    };
    bool read(const char* path);
    bool find(double longitude, double latitude, Cell& cell) const;
    double node(int row, int column) const;  // over the poles and the antimeridian

    int rows = 0, columns = 0;  // from the south pole to the north pole; eastwards, without a second copy of the first column
    double west = 0, step = 0;
    std::vector<float> heights;
};

}
