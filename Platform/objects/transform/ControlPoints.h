#pragma once
#include "objects/geometry/geometry.h"
#include "objects/transform/PlainXform.h"

inline namespace tessarin {

// Pairs of points to which a transform is fitted, as two live collections: they may be emptied and filled again.
class ControlPoints {
public:
    ControlPoints() = default;
    ControlPoints(const ControlPoints& other) : source(cloneOf(other.source)), target(cloneOf(other.target)) {}
    ControlPoints& operator=(const ControlPoints& other) {
        source = cloneOf(other.source);
        target = cloneOf(other.target);
        return *this;
    }

    // Copies; the arguments may be the collections held here. E_INVALIDARG unless there are as many on both sides, and `fewest` usable
    // pairs.
    HRESULT take(IPointCollection* newSource, IPointCollection* newTarget, int32_t fewest);
    void clear() { source = target = nullptr; }
    HRESULT give(IPointCollection** sourceOut, IPointCollection** targetOut) const;  // S_FALSE and null when there are none

    struct Pairs { std::vector<WKSPoint> source, target; };
    Pairs pairs() const;  // those without a NaN
    ComPtr<ISpatialReference> knownTargetReference() const;  // empty for none, an unknown or an image one

    // Root mean square of how far the moved points of one side end from the other side.
    HRESULT fitError(IGeodataXform* xform, norvTransformDirection direction, double* error) const;

    HRESULT save(IStream* stream) const;
    HRESULT load(IStream* stream);

private:
    ComPtr<IPointCollection> source, target;
};

// Moves a cloud of points about its centre into a box of about 2 by 2: sums over map coordinates lose their digits otherwise.
struct Framing {
    double x = 0, y = 0, scale = 1;
    Framing() = default;
    explicit Framing(const std::vector<WKSPoint>& points);
    WKSPoint into(const WKSPoint& point) const { return {(point.x - x) * scale, (point.y - y) * scale}; }
    WKSPoint outOf(const WKSPoint& point) const { return {point.x / scale + x, point.y / scale + y}; }
    bool operator==(const Framing&) const = default;
};

}
