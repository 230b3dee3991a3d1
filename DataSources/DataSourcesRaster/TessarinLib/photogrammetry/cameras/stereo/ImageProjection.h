#pragma once
#include "objects/spatialref/Projection.h"
#include "platform.h"

inline namespace tessarin {

namespace NORV {

// Leads from the ground to the pixels of one image and back. Pixels are columns and rows, whole numbers at their centres. False where there
// is no way.
class ImageProjection {
public:
    // Ground points are in `groundReference`, whatever the transform's own system is. `raw` is the image over its stored columns and rows.
    HRESULT open(IGeodataXform* xform, ISpatialReference* groundReference, IRaster* raw);

    bool toImage(const WKSPointZ& ground, WKSPoint& place) const;  // in the transform's own image coordinates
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
