// Between the pixels of a product's image and the ground, by the orbit of the satellite and the ranges of the pixels.
#pragma once
#include "frame/api.h"
#include "sar/foundation/PosVector.h"

inline namespace tessarin {

class RSD;

// Lines and columns count from 0 and may be fractions; ranges are metres, and so are positions, from the centre of the earth.
struct ImagePosition {
    double line = NAN, column = NAN, slantRange = NAN, time = NAN;
    PosVector satellite;
};

// Where the image shows a place; at most a pixel to either side of the image. False, and NaN, when it shows it nowhere.
TESSARIN_API bool findInImage(const RSD& rsd, double height, double latitude, double longitude, ImagePosition& position);
// The same at any distance to either side: columns then go on evenly, below 0 or past the last one.
bool findBesideImage(const RSD& rsd, double height, double latitude, double longitude, ImagePosition& position);
// When the satellite passed a point, and how far away; all but the column.
bool findPassage(const RSD& rsd, const PosVector& ground, ImagePosition& position);
// The place of a given height over the ellipsoid that a pixel shows. False, and NaN, without an orbit, or when the range misses that
// height.
TESSARIN_API bool findOnGround(const RSD& rsd, double line, double column, double height, double& latitude, double& longitude);
// The same for a line that counts on from those of the burst which holds `burstLine`.
bool findOnGround(const RSD& rsd, int64_t burstLine, double line, double column, double height, double& latitude, double& longitude);

}
