// Converts between image and ground positions, by the orbit of the satellite and the ranges of the pixels.
#pragma once
#include "frame/api.h"
#include "sar/foundation/PosVector.h"

inline namespace tessarin {

class RSD;

// Lines and columns are numbered from 0 and may be fractional; ranges are in metres, positions are Earth-centred coordinates in metres.
struct ImagePosition {
    double line = NAN, column = NAN, slantRange = NAN, time = NAN;
    PosVector satellite;
};

// Finds the image position of a ground point, which may lie outside the image. False and NaN on the side that the radar doesn't see, and
// more than a pixel beside a ground-range image.
TESSARIN_API bool findInImage(const RSD& rsd, double height, double latitude, double longitude, ImagePosition& position);
// Like findInImage, but at any distance to either side: columns are extrapolated linearly, below 0 or past the last one.
bool findExtrapolated(const RSD& rsd, double height, double latitude, double longitude, ImagePosition& position);
// Finds when and at what distance the satellite passed a point: sets all members except the column.
bool findClosestApproach(const RSD& rsd, const PosVector& ground, ImagePosition& position);
// The ground point of given ellipsoidal height that a pixel shows. False and NaN without an orbit, or if the range misses that height.
TESSARIN_API bool findOnGround(const RSD& rsd, double line, double column, double height, double& latitude, double& longitude);
// Like the first findOnGround, for a line that is extrapolated from the burst that contains `burstLine`.
bool findOnGround(const RSD& rsd, int64_t burstLine, double line, double column, double height, double& latitude, double& longitude);

}
