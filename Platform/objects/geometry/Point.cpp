/*
 * Implements a single position with an optional height, in which NaN marks a value that is not
 * set. The setters store what they are given without checks, and emptiness is derived from the
 * coordinates on each request instead of being kept as a flag. makePoint and newPoint create
 * points without a height for other code and turn a lack of memory into a null pointer or an error
 * code.
 */
#include "objects/geometry/Point.h"
#include "com/factory.h"
#include "objects/geometry/Envelope.h"

inline namespace tessarin {

static const RegisterClass<Point> registration{CLSID_Point, L"Point"};

Point::Point(double x, double y, double height, ISpatialReference* newReference) : position{x, y}, z(height) {
    reference = newReference;
    // A point made with a NaN height starts out without Z.
    zAware = !std::isnan(height);
}

HRESULT Point::get_GeometryType(norvGeometryType* type) { return answer(norvGeometryPoint, type); }

HRESULT Point::get_Envelope(IEnvelope** box) {
    if (!box) return E_POINTER;
    *box = makeEnvelope(position.x, position.y, position.x, position.y, reference.get()).detach();
    return *box ? S_OK : E_OUTOFMEMORY;
}

// One missing coordinate is enough: after put_X alone, a new point is still empty until put_Y
// follows.
HRESULT Point::get_IsEmpty(VARIANT_BOOL* empty) { return answer(std::isnan(position.x) || std::isnan(position.y), empty); }

HRESULT Point::QueryCoords(double* x, double* y) {
    if (!x || !y) return E_POINTER;
    *x = position.x;
    *y = position.y;
    return S_OK;
}

HRESULT Point::PutCoords(double x, double y) {
    position = {x, y};
    return S_OK;
}

HRESULT Point::get_X(double* value) { return answer(position.x, value); }

HRESULT Point::put_X(double value) {
    position.x = value;
    return S_OK;
}

HRESULT Point::get_Y(double* value) { return answer(position.y, value); }

HRESULT Point::put_Y(double value) {
    position.y = value;
    return S_OK;
}

HRESULT Point::get_Z(double* value) { return answer(z, value); }

HRESULT Point::put_Z(double value) {  // a defined height makes any shape Z-aware
    z = value;
    // Setting NaN later does not switch Z-awareness off again.
    zAware |= !std::isnan(value);
    return S_OK;
}

void Point::apply(const Projection& projection, const Densification&) {
    // Projects in place as an array of one; the height takes part only if the point is Z-aware.
    projection.project(1, &position, zAware ? &z : nullptr);
}

bool Point::sameShape(const Point& other) const {
    // The spatial reference plays no part in this comparison.
    return sameNumber(position.x, other.position.x) && sameNumber(position.y, other.position.y) && sameNumber(z, other.z);
}

HRESULT Point::writeShape(IStream* stream) const {
    // The record is x, y, z as three doubles; readShape must keep this order.
    RETURN_IF_FAILED(HxStreamWrite(stream, position.x));
    RETURN_IF_FAILED(HxStreamWrite(stream, position.y));
    return HxStreamWrite(stream, z);
}

HRESULT Point::readShape(IStream* stream) {
    RETURN_IF_FAILED(HxStreamRead(stream, position.x));
    RETURN_IF_FAILED(HxStreamRead(stream, position.y));
    return HxStreamRead(stream, z);
}

ComPtr<IPoint> makePoint(double x, double y, ISpatialReference* reference) {
    try { return makeObject<Point>(x, y, NAN, reference); }
    catch (const std::bad_alloc&) { return nullptr; }
}

HRESULT newPoint(const WKSPoint& position, ISpatialReference* reference, IPoint** point) {
    if (!point) return E_POINTER;
    *point = makePoint(position.x, position.y, reference).detach();
    return *point ? S_OK : E_OUTOFMEMORY;
}

}
