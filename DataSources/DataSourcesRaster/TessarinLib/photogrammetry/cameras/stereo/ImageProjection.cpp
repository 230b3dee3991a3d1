#include "photogrammetry/cameras/stereo/ImageProjection.h"
#include <cmath>

inline namespace tessarin {

namespace NORV {

HRESULT ImageProjection::open(IGeodataXform* xform, ISpatialReference* groundReference, IRaster* raw) {
    sensor = query<ISensorXform2>(xform);
    const auto grid = query<IRasterProps>(raw);
    if (!sensor || !grid) return E_FAIL;
    ComPtr<ISpatialReference> own;
    RETURN_IF_FAILED(xform->get_SpatialReference(&own));
    RETURN_IF_FAILED(Projection::find(groundReference, own.get(), nullptr, false, intoOwn));
    outOfOwn = intoOwn.reversed();

    ComPtr<IEnvelope> extent;
    WKSEnvelope box;
    int32_t columns = 0, rows = 0;
    RETURN_IF_FAILED(grid->get_Extent(&extent));
    RETURN_IF_FAILED(grid->get_Width(&columns));
    RETURN_IF_FAILED(grid->get_Height(&rows));
    if (!extent || extent->QueryWKSEnvelope(&box) != S_OK || columns < 1 || rows < 1) return E_FAIL;
    cellSize = {(box.xmax - box.xmin) / columns, (box.ymax - box.ymin) / rows};
    first = {box.xmin + cellSize.x / 2, box.ymax - cellSize.y / 2};
    return cellSize.x > 0 && cellSize.y > 0 ? S_OK : E_FAIL;
}

bool ImageProjection::toImage(const WKSPointZ& ground, WKSPoint& place) const {
    WKSPoint own{ground.x, ground.y};
    if (!intoOwn.isIdentity()) intoOwn.project(1, &own);
    WKSPointZ moved{own.x, own.y, ground.z};
    if (sensor->MapToImage(1, &moved) != S_OK) return false;
    place = {moved.x, moved.y};
    return std::isfinite(place.x) && std::isfinite(place.y);
}

bool ImageProjection::toPixel(const WKSPointZ& ground, WKSPoint& pixel) const {
    if (!toImage(ground, pixel)) return false;
    pixel = {(pixel.x - first.x) / cellSize.x, (first.y - pixel.y) / cellSize.y};
    return true;
}

bool ImageProjection::toGround(const WKSPoint& pixel, double z, WKSPointZ& ground) const {
    WKSPointZ moved{first.x + pixel.x * cellSize.x, first.y - pixel.y * cellSize.y, z};
    if (sensor->ImageToMap(1, &moved) != S_OK) return false;
    WKSPoint place{moved.x, moved.y};
    if (!outOfOwn.isIdentity()) outOfOwn.project(1, &place);
    ground = {place.x, place.y, z};
    return std::isfinite(place.x) && std::isfinite(place.y);
}

}

}
