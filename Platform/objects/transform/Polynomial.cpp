/*
 * Evaluates, fits, inverts and stores pairs of polynomials that map one plane to another. Fitting
 * normalises source and target points, solves for both coordinates at once with leastSquares, and
 * then either multiplies the normalisation back into the coefficients (order 1) or keeps it in
 * frame and offset (orders 2 and 3). Evaluation depends on that split, as does plain, which
 * expands higher orders into ordinary coefficients. Both fit and load zero the coefficients beyond
 * the order, because comparison covers the whole arrays.
 */
#include "objects/transform/Polynomial.h"
#include "objects/transform/LeastSquares.h"

inline namespace tessarin {

namespace {

// The terms are sorted by degree, so a polynomial of order 1, 2 or 3 uses the first 3, 6 or 10 of
// them.
Polynomial::Terms powers(double u, double v) {
    const double uu = u * u, uv = u * v, vv = v * v;
    return {1, u, v, uu, uv, vv, uu * u, uu * v, u * vv, vv * v};
}

}

WKSPoint Polynomial::at(const WKSPoint& point) const {
    // Order 1 ignores frame and offset, so its coefficients must apply to unnormalised
    // coordinates.
    if (order == 1) return {x[0] + x[1] * point.x + x[2] * point.y, y[0] + y[1] * point.x + y[2] * point.y};
    const WKSPoint framePoint = frame.normalise(point);
    const Terms terms = powers(framePoint.x, framePoint.y);
    WKSPoint sum{0, 0};
    for (int i = 0; i < termCount(order); ++i) {
        sum.x += x[i] * terms[i];
        sum.y += y[i] * terms[i];
    }
    return {sum.x + offset.x, sum.y + offset.y};
}

Tangent Polynomial::tangentAt(const WKSPoint& point) const {
    const auto [u, v] = frame.normalise(point);
    const Terms alongU{0, 1, 0, 2 * u, v, 0, 3 * u * u, 2 * u * v, v * v}, alongV{0, 0, 1, 0, u, 2 * v, 0, u * u, 2 * u * v, 3 * v * v};
    Tangent result{at(point)};
    for (int i = 1; i < termCount(order); ++i) {
        // By the chain rule, u and v change by frame.scale per unit of x and y, so derivatives
        // along u and v need that factor.
        const WKSPoint factor{x[i] * frame.scale, y[i] * frame.scale};
        result.alongX = plus(result.alongX, alongU[i], factor);
        result.alongY = plus(result.alongY, alongV[i], factor);
    }
    return result;
}

bool Polynomial::operator==(const Polynomial& other) const {
    return order == other.order && x == other.x && y == other.y && frame == other.frame && offset.x == other.offset.x
           && offset.y == other.offset.y;
}
bool Polynomial::isIdentity() const { return order == 1 && *this == Polynomial(); }

Polynomial Polynomial::plain() const {
    if (order == 1) return *this;
    // ((x - a) s)^i ((y - b) s)^j, multiplied out
    static constexpr int exponents[10][2] = {{0, 0}, {1, 0}, {0, 1}, {2, 0}, {1, 1}, {0, 2}, {3, 0}, {2, 1}, {1, 2}, {0, 3}};
    static constexpr double binomials[4][4] = {{1}, {1, 1}, {1, 2, 1}, {1, 3, 3, 1}};
    // Index of x^i y^j in Terms: the terms of lower degree come first, then j counts within the
    // degree. For xy² this is 3 * 4 / 2 + 2 = 8.
    const auto termOf = [](int i, int j) { return (i + j) * (i + j + 1) / 2 + j; };
    Polynomial result;
    result.order = order;
    result.x = result.y = Terms{};
    for (int term = 0; term < termCount(order); ++term) {
        const auto [m, n] = exponents[term];
        for (int i = 0; i <= m; ++i)
            for (int j = 0; j <= n; ++j) {
                // With frame.x = 100 and a scale of 0.1, a coefficient of 1 for u² contributes 100
                // to the constant, -2 to x and 0.01 to x².
                const double factor = binomials[m][i] * binomials[n][j] * std::pow(-frame.x, m - i) * std::pow(-frame.y, n - j)
                                      * std::pow(frame.scale, m + n);
                result.x[termOf(i, j)] += factor * x[term];
                result.y[termOf(i, j)] += factor * y[term];
            }
    }
    result.x[0] += offset.x;
    result.y[0] += offset.y;
    return result;
}

bool Polynomial::fit(const std::vector<WKSPoint>& source, const std::vector<WKSPoint>& target, int order, Polynomial& result) {
    const int32_t rows = int32_t(source.size()), columns = termCount(order);
    if (rows < columns) return false;
    const PointNormalisation from(source), to(target);
    std::vector<double> matrix, sides(2 * size_t(rows)), solutions;
    matrix.reserve(size_t(rows) * columns);
    for (int32_t i = 0; i < rows; ++i) {
        const WKSPoint sourcePoint = from.normalise(source[i]), targetPoint = to.normalise(target[i]);
        const Terms terms = powers(sourcePoint.x, sourcePoint.y);
        matrix.insert(matrix.end(), terms.begin(), terms.begin() + columns);
        sides[i] = targetPoint.x;
        sides[size_t(rows) + i] = targetPoint.y;
    }
    if (!leastSquares(std::move(matrix), rows, columns, std::move(sides), solutions)) return false;
    Polynomial polynomial;
    polynomial.order = order;
    polynomial.x = polynomial.y = Terms{};
    for (int i = 0; i < columns; ++i) {
        polynomial.x[i] = solutions[i] / to.scale;
        polynomial.y[i] = solutions[size_t(columns) + i] / to.scale;
    }
    if (order == 1) {
        const auto unframe = [&](Terms& terms, double offset) {
            terms[1] *= from.scale;
            terms[2] *= from.scale;
            // terms[1] and terms[2] must already be scaled here. For from.x = 100, from.y = 0, a
            // scale of 0.1, offset 50 and terms (0, 20, 0), the result is (-150, 2, 0), which maps
            // 100 to 50.
            terms[0] += offset - terms[1] * from.x - terms[2] * from.y;
        };
        unframe(polynomial.x, to.x);
        unframe(polynomial.y, to.y);
    } else {
        polynomial.frame = from;
        polynomial.offset = {to.x, to.y};
    }
    result = polynomial;
    return true;
}

bool Polynomial::inverted(Polynomial& inverse) const {
    const double determinant = x[1] * y[2] - x[2] * y[1];
    // The determinant divided by this product is the sine of the angle between the two rows, so
    // the test measures how nearly parallel they are, whatever the scale of the map.
    const double size = std::hypot(x[1], x[2]) * std::hypot(y[1], y[2]);
    if (order != 1 || !(std::abs(determinant) > 1e-12 * size)) return false;
    Polynomial result;
    result.x[1] = y[2] / determinant;
    result.x[2] = -x[2] / determinant;
    result.y[1] = -y[1] / determinant;
    result.y[2] = x[1] / determinant;
    // The inverse must take the old translation back to 0, hence the inverted linear part applied
    // to it and negated.
    result.x[0] = -(result.x[1] * x[0] + result.x[2] * y[0]);
    result.y[0] = -(result.y[1] * x[0] + result.y[2] * y[0]);
    inverse = result;
    return true;
}

HRESULT Polynomial::save(IStream* stream) const {
    RETURN_IF_FAILED(HxStreamWrite(stream, int32_t(order)));
    for (int i = 0; i < termCount(order); ++i) {
        RETURN_IF_FAILED(HxStreamWrite(stream, x[i]));
        RETURN_IF_FAILED(HxStreamWrite(stream, y[i]));
    }
    for (const double value : {frame.x, frame.y, frame.scale, offset.x, offset.y}) RETURN_IF_FAILED(HxStreamWrite(stream, value));
    return S_OK;
}

HRESULT Polynomial::load(IStream* stream) {
    int32_t newOrder = 0;
    RETURN_IF_FAILED(HxStreamRead(stream, newOrder));
    // Checked before the loop uses it, since order 4 would already have 15 terms for arrays of 10.
    if (newOrder < 1 || newOrder > 3) return E_FAIL;
    order = newOrder;
    x = y = Terms{};
    for (int i = 0; i < termCount(order); ++i) {
        RETURN_IF_FAILED(HxStreamRead(stream, x[i]));
        RETURN_IF_FAILED(HxStreamRead(stream, y[i]));
    }
    for (double* value : {&frame.x, &frame.y, &frame.scale, &offset.x, &offset.y}) RETURN_IF_FAILED(HxStreamRead(stream, *value));
    return S_OK;
}

}
