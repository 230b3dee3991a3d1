/*
 * Declares a point shape that keeps its coordinates and height by value. All of them start as NaN,
 * so a default-constructed point is empty and has no height until the setters or readShape fill
 * it.
 */
#pragma once
#include <cmath>
#include "objects/geometry/Shape.h"

inline namespace tessarin {

class Point final : public ComObject<Point, Shape<Point, IPoint>> {
public:
    static constexpr GUID classId = CLSID_Point;
    Point() = default;
    Point(double x, double y, double z, ISpatialReference* newReference);

    HRESULT get_GeometryType(norvGeometryType* type) override;
    HRESULT get_Envelope(IEnvelope** box) override;
    HRESULT get_IsEmpty(VARIANT_BOOL* empty) override;
    HRESULT QueryCoords(double* x, double* y) override;
    HRESULT PutCoords(double x, double y) override;
    HRESULT get_X(double* value) override;
    HRESULT put_X(double value) override;
    HRESULT get_Y(double* value) override;
    HRESULT put_Y(double value) override;
    HRESULT get_Z(double* value) override;
    HRESULT put_Z(double value) override;

    /* The densification is ignored, as a point has no edges to divide. */
    void apply(const Projection& projection, const Densification&);
    bool sameShape(const Point& other) const;
    HRESULT writeShape(IStream* stream) const;
    HRESULT readShape(IStream* stream);
    /* Clears the value only; zAware stays as it is. */
    void dropHeights() { z = NAN; }
    bool allHeightsDefined() const { return !std::isnan(z); }

private:
    WKSPoint position{NAN, NAN};
    double z = NAN;
};

/* On success the caller owns the returned reference and must release it. */
HRESULT newPoint(const WKSPoint& position, ISpatialReference* reference, IPoint** point);

}
