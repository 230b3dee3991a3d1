// Finds very many points of the ground in an image, each near the one before.
#pragma once
#include <vector>
#include "frame/api.h"
#include "sar/foundation/PosVector.h"

inline namespace tessarin {

class RSD;

// Answers what findInImage does, tens of times faster. Threads may share one; each keeps positions of its own.
class TESSARIN_API ImageLocator {
public:
    // Also finds what lies up to `margin` pixels beside the image. Lines count on from those of the burst that holds `line`, where an image
    // has bursts. Throws std::runtime_error without an orbit.
    ImageLocator(const RSD& rsd, double margin, int64_t line = 0);

    struct Position {
        double line = NAN, column = NAN;
        double seconds = 0, groundRange = NAN;  // since the first line, and metres from near range; where the next search begins
        PosVector satellite;
    };
    bool find(const PosVector& ground, Position& position) const;  // from the position of a point near by, or from a new one
    bool findPassage(const PosVector& ground, Position& position) const;  // only the satellite, the time and the line
    // Where the satellite saw that time's range on an ellipsoid this much above the earth's own, near the given ground.
    bool lower(const PosVector& ground, const Position& position, double height, PosVector& point) const;

private:
    struct Track {  // a second of the orbit, as polynomials of that second
        PosVector position[4], velocity[4];
    };
    struct Ranges {  // slant ranges as a polynomial of ground ranges, at one time
        double seconds, origin;
        std::vector<double> coefficients;
    };
    const Track& trackAt(double seconds, double& fraction) const;
    bool findColumn(double slantRange, Position& position) const;

    std::vector<Track> tracks;
    std::vector<Ranges> ranges;  // none: columns are even steps of slant range
    double start = NAN;          // seconds from the first line to the first track
    double firstLine = 0, firstSeconds = 0;  // of the burst
    double linesPerSecond = NAN, nearRange = NAN, spacing = NAN, samples = NAN, margin = NAN;
    bool nearRangeOnLeft = true;
};

}
