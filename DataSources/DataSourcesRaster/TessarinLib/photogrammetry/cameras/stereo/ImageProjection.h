#pragma once
#include "objects/spatialref/Projection.h"
#include "platform.h"

inline namespace tessarin {

namespace NORV {

// Transforms ground points to pixels of one image and back. Pixels are columns and rows, integers at their centres. False if a point cannot
// be transformed.
class ImageProjection {
public:
    // Ground points are in `groundReference`, whatever the transform's own reference is. `raw` is the image in its stored columns and rows.
    HRESULT open(IGeodataXform* xform, ISpatialReference* groundReference, IRaster* raw);

    bool toImage(const WKSPointZ& ground, WKSPoint& imagePoint) const;  // in the transform's own image coordinates
    bool toPixel(const WKSPointZ& ground, WKSPoint& pixel) const;
    bool toGround(const WKSPoint& pixel, double z, WKSPointZ& ground) const;

private:
    ComPtr<ISensorXform2> sensor;
    Projection intoOwn, outOfOwn;
    WKSPoint first{0, 0};  // centre of the upper left pixel
    WKSPoint cellSize{1, 1};
};

}

}
