/*
 * Converts between geometry objects and WKB bytes by way of OGR shapes, handing the caller's
 * spatial reference to shapeOf on the way back.
 */
#include "objects/geometry/wkb.h"
#include "objects/geometry/Topology.h"

inline namespace tessarin {

std::string ToWkb(IGeometry* geometry) {
    const OgrShape shape = geometry ? ogrShape(geometry) : nullptr;
    if (!shape) return {};
    // The buffer is sized beforehand because exportToWkb writes into it without being told its
    // length.
    std::string bytes(shape->WkbSize(), '\0');
    const OGRErr result = shape->exportToWkb(wkbNDR, reinterpret_cast<unsigned char*>(bytes.data()), wkbVariantIso);
    return result == OGRERR_NONE ? bytes : std::string();
}

ComPtr<IGeometry> FromWkb(const void* bytes, size_t size, ISpatialReference* reference) {
    const QuietShapes quiet;
    OGRGeometry* ogrGeometry = nullptr;
    const OGRErr result = bytes ? OGRGeometryFactory::createFromWkb(bytes, nullptr, &ogrGeometry, size) : OGRERR_CORRUPT_DATA;
    const OgrShape shape(ogrGeometry);
    return result == OGRERR_NONE && shape ? shapeOf(*shape, reference) : nullptr;
}

}
