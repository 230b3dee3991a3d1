#pragma once
#include "objects/geometry/geometry.h"
#include "objects/transform/PlainXform.h"

inline namespace tessarin {

// Pairs of points to which a transform is fitted, as two live collections: callers may empty and refill them.
class ControlPoints {
public:
    ControlPoints() = default;
    ControlPoints(const ControlPoints& other) : source(cloneOf(other.source)), target(cloneOf(other.target)) {}
    ControlPoints& operator=(const ControlPoints& other) {
        source = cloneOf(other.source);
        target = cloneOf(other.target);
        return *this;
    }

    // Copies the points; the arguments may be the collections held here. E_INVALIDARG unless both have the same number of points, and at
    // least `minPairs` usable pairs.
    HRESULT set(IPointCollection* newSource, IPointCollection* newTarget, int32_t minPairs);
    void clear() { source = target = nullptr; }
    HRESULT copyTo(IPointCollection** sourceOut, IPointCollection** targetOut) const;  // S_FALSE and null when there are none

    struct Pairs { std::vector<WKSPoint> source, target; };
    Pairs pairs() const;  // the pairs with finite coordinates
    ComPtr<ISpatialReference> knownTargetReference() const;  // null unless it is geographic or projected

    // Root mean square error of `xform` at the pairs, in the units of the transformed points.
    HRESULT fitError(IGeodataXform* xform, norvTransformDirection direction, double* error) const;

    HRESULT save(IStream* stream) const;
    HRESULT load(IStream* stream);

private:
    ComPtr<IPointCollection> source, target;
};

// Normalises points to a box of at most 2 by 2 around the origin: sums over map coordinates would lose precision.
struct PointNormalisation {
    double x = 0, y = 0, scale = 1;
    PointNormalisation() = default;
    explicit PointNormalisation(const std::vector<WKSPoint>& points);
    WKSPoint normalise(const WKSPoint& point) const { return {(point.x - x) * scale, (point.y - y) * scale}; }
    WKSPoint denormalise(const WKSPoint& point) const { return {point.x / scale + x, point.y / scale + y}; }
    bool operator==(const PointNormalisation&) const = default;
};

}
