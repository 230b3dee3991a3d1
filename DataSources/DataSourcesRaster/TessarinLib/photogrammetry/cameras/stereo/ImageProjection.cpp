/*
 * Chains a map projection, a sensor model and the raster's grid to get from ground points to
 * pixels, and runs the same chain backwards for the way back. open() must succeed first, since it
 * sets the sensor, both projections and the grid that the other methods use. Heights bypass the
 * map projection, which only changes x and y.
 */
#include "photogrammetry/cameras/stereo/ImageProjection.h"
#include <cmath>

inline namespace tessarin {

namespace NORV {

HRESULT ImageProjection::open(IGeodataXform* xform, ISpatialReference* groundReference, IRaster* raw) {
    sensor = query<ISensorXform2>(xform);
    const auto grid = query<IRasterProps>(raw);
    if (!sensor || !grid) return E_FAIL;
    ComPtr<ISpatialReference> xformReference;
    RETURN_IF_FAILED(xform->get_SpatialReference(&xformReference));
    RETURN_IF_FAILED(Projection::find(groundReference, xformReference.get(), nullptr, false, intoOwn));
    outOfOwn = intoOwn.reversed();

    ComPtr<IEnvelope> extent;
    WKSEnvelope box;
    int32_t columns = 0, rows = 0;
    RETURN_IF_FAILED(grid->get_Extent(&extent));
    RETURN_IF_FAILED(grid->get_Width(&columns));
    RETURN_IF_FAILED(grid->get_Height(&rows));
    if (!extent || extent->QueryWKSEnvelope(&box) != S_OK || columns < 1 || rows < 1) return E_FAIL;
    cellSize = {(box.xmax - box.xmin) / columns, (box.ymax - box.ymin) / rows};
    // Rows count downwards while y increases upwards, so the first centre is half a cell below
    // ymax. An extent from 0 to 100 with 50 columns gives cells of 2 and a first centre at x = 1.
    first = {box.xmin + cellSize.x / 2, box.ymax - cellSize.y / 2};
    return cellSize.x > 0 && cellSize.y > 0 ? S_OK : E_FAIL;
}

bool ImageProjection::toImage(const WKSPointZ& ground, WKSPoint& imagePoint) const {
    WKSPoint mapPoint{ground.x, ground.y};
    if (!intoOwn.isIdentity()) intoOwn.project(1, &mapPoint);
    WKSPointZ point{mapPoint.x, mapPoint.y, ground.z};
    if (sensor->MapToImage(1, &point) != S_OK) return false;
    imagePoint = {point.x, point.y};
    // The projection reports no failure here, so unusable coordinates are caught by this test.
    // `imagePoint` has been overwritten by then.
    return std::isfinite(imagePoint.x) && std::isfinite(imagePoint.y);
}

bool ImageProjection::toPixel(const WKSPointZ& ground, WKSPoint& pixel) const {
    if (!toImage(ground, pixel)) return false;
    // `pixel` still holds image coordinates on the right-hand side.
    pixel = {(pixel.x - first.x) / cellSize.x, (first.y - pixel.y) / cellSize.y};
    return true;
}

bool ImageProjection::toGround(const WKSPoint& pixel, double z, WKSPointZ& ground) const {
    WKSPointZ point{first.x + pixel.x * cellSize.x, first.y - pixel.y * cellSize.y, z};
    if (sensor->ImageToMap(1, &point) != S_OK) return false;
    WKSPoint mapPoint{point.x, point.y};
    if (!outOfOwn.isIdentity()) outOfOwn.project(1, &mapPoint);
    // Returns the requested z, not the one in `point` after the call.
    ground = {mapPoint.x, mapPoint.y, z};
    return std::isfinite(mapPoint.x) && std::isfinite(mapPoint.y);
}

}

}
