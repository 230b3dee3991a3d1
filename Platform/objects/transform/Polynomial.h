#pragma once
#include <array>
#include <vector>
#include "objects/transform/ControlPoints.h"
#include "objects/transform/GridSurface.h"

inline namespace tessarin {

// Two polynomials of order 1 to 3 over the plane. Terms: 1, x, y, x², xy, y², x³, x²y, xy², y³.
struct Polynomial {
    static constexpr int termCount(int order) { return (order + 1) * (order + 2) / 2; }
    using Terms = std::array<double, 10>;

    int order = 1;
    Terms x{0, 1}, y{0, 0, 1};   // for normalised source coordinates
    PointNormalisation frame;    // only above order 1: powers of map coordinates would lose precision
    WKSPoint offset{0, 0};       // added to the result, also to keep precision

    WKSPoint at(const WKSPoint& point) const;
    Tangent tangentAt(const WKSPoint& point) const;
    bool isIdentity() const;
    Polynomial plain() const;    // the same polynomials without normalisation: the coefficients that callers see
    bool operator==(const Polynomial& other) const;

    // False if the points do not determine the polynomials.
    static bool fit(const std::vector<WKSPoint>& source, const std::vector<WKSPoint>& target, int order, Polynomial& result);
    bool inverted(Polynomial& inverse) const;  // false above order 1, and without an inverse

    HRESULT save(IStream* stream) const;
    HRESULT load(IStream* stream);
};

}
