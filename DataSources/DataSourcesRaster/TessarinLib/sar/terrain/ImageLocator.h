// Finds the image positions of very many ground points, each close to the previous one.
#pragma once
#include <vector>
#include "frame/api.h"
#include "sar/foundation/PosVector.h"

inline namespace tessarin {

class RSD;

// Returns the same positions as findInImage, tens of times faster. Threads may share a locator, but not a position.
class TESSARIN_API ImageLocator {
public:
    // Also finds points up to `margin` columns to either side of the image. In images with bursts, lines are extrapolated from the burst
    // that contains `line`. Throws std::runtime_error without an orbit.
    ImageLocator(const RSD& rsd, double margin, int64_t line = 0);

    struct Position {
        double line = NAN, column = NAN;
        double seconds = 0, groundRange = NAN;  // since the first line; in metres. The next search starts from both
        PosVector satellite;
    };
    bool find(const PosVector& ground, Position& position) const;  // position: in, that of a nearby point, or a new one
    bool findClosestApproach(const PosVector& ground, Position& position) const;  // only the satellite, the time and the line
    // The point near `ground` that has the same time and slant range but lies on the ellipsoid raised by `height`.
    bool moveToHeight(const PosVector& ground, const Position& position, double height, PosVector& point) const;

private:
    struct Track {  // one second of the orbit, as polynomials of the time in it
        PosVector position[4], velocity[4];
    };
    struct Ranges {  // slant ranges as a polynomial of ground ranges, at one time
        double seconds, origin;
        std::vector<double> coefficients;
    };
    const Track& trackAt(double seconds, double& fraction) const;
    bool findColumn(double slantRange, Position& position) const;

    std::vector<Track> tracks;
    std::vector<Ranges> ranges;  // empty: columns are equal steps of slant range
    double start = NAN;          // seconds from the first line to the first track
    double firstLine = 0, firstSeconds = 0;  // of the burst
    double linesPerSecond = NAN, nearRange = NAN, spacing = NAN, samples = NAN, margin = NAN;
    bool nearRangeOnLeft = true;
};

}
