#pragma once
#include <vector>
#include "com/stream.h"
#include "halvex/records.h"

inline namespace tessarin {

// A sequence of points: all points of a multipoint, a line, or a ring.
struct Part {
    std::vector<WKSPoint> points;
    std::vector<double> heights;  // empty until a height is defined
    bool isHole = false;          // an interior ring; its outer ring precedes it
    bool isSimple = false;        // known to be simple (for rings: without intersections); any change of points resets it
    bool isPlaced = false;        // `isHole` is known; otherwise the positions of all rings decide which ones are holes

    size_t size() const { return points.size(); }
    double height(size_t index) const { return heights.empty() ? NAN : heights[index]; }
    void putHeight(size_t index, double height);
    void append(const WKSPoint& point, double height);
    bool isClosed() const;
    void close();  // appends the first point unless the ring is closed
};
using Parts = std::vector<Part>;
bool arePlaced(const Parts& rings);

void include(WKSEnvelope& box, const WKSPoint& point);  // ignores points with NaN coordinates
WKSEnvelope boxOf(const Part& part);
Part ringOf(const WKSEnvelope& box, int32_t segmentsPerSide = 1);  // clockwise from the lower left corner; no points for an empty box
double areaWithin(const Part& ring);  // never negative

// Splits each edge into equal pieces no longer than `maxLength`.
void densify(Part& part, bool isRing, double maxLength);

bool samePart(const Part& a, const Part& b);
HRESULT writePart(IStream* stream, const Part& part);
HRESULT readPart(IStream* stream, Part& part);

}
