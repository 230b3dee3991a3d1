/*
 * Maps points between two planes with a 3 x 3 matrix followed by a division, and keeps one such
 * matrix for either direction. The matrices come from a fit to control points, from eight
 * coefficients given by the caller, or from a stream; Transform then applies the one for the
 * requested direction. Once one matrix has been fitted forward or given, inverseOf derives the
 * opposite one from it, so that the two belong together. An empty matrix means that this direction
 * has no solution, and Transform and get_Coefficients return E_FAIL for it.
 */
#include <array>
#include <optional>
#include "objects/transform/ControlPoints.h"
#include "objects/transform/LeastSquares.h"

inline namespace tessarin {

namespace {

using Homography = std::array<double, 9>;  // row by row
constexpr Homography identity{1, 0, 0, 0, 1, 0, 0, 0, 1};

// The result applies b first and then a. The elements are summed up in place, so the result has to
// start at zero.
Homography product(const Homography& a, const Homography& b) {
    Homography result{};
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j)
            for (int k = 0; k < 3; ++k) result[3 * i + j] += a[3 * i + k] * b[3 * k + j];
    return result;
}

// Scaled so that its last element is 1 where that is possible: the form of the coefficients.
Homography scaled(Homography matrix) {
    // A common factor in all elements leaves the mapping unchanged, since numerators and
    // denominator grow alike. With a last element of 0 the matrix is returned as it is: it can
    // still transform points, but get_Coefficients refuses it.
    const double last = matrix[8];
    if (last != 0)
        for (double& element : matrix) element /= last;
    return matrix;
}

std::optional<Homography> inverseOf(const Homography& m) {
    // m[a] * m[b] - m[c] * m[d]: far from the map's origin the products are nearly equal, and rounding errors matter.
    const auto cofactor = [&m](int a, int b, int c, int d) {
        // The first fma subtracts the rounded product from the unrounded one; the second fma
        // recovers the error made when this product was rounded. Their sum keeps digits that a
        // plain difference would lose.
        const double second = m[c] * m[d];
        return std::fma(m[a], m[b], -second) + std::fma(-m[c], m[d], second);
    };
    // The adjugate is the inverse times the determinant. Such a factor doesn't matter here, so
    // nothing is divided by the determinant. For a shift by (5, 7), with the rows 1 0 5, 0 1 7 and
    // 0 0 1, the third element is 0 * 7 - 5 * 1 = -5 and the sixth is 5 * 0 - 1 * 7 = -7.
    const Homography adjugate{cofactor(4, 8, 5, 7), cofactor(2, 7, 1, 8), cofactor(1, 5, 2, 4),
                              cofactor(5, 6, 3, 8), cofactor(0, 8, 2, 6), cofactor(2, 3, 0, 5),
                              cofactor(3, 7, 4, 6), cofactor(1, 6, 0, 7), cofactor(0, 4, 1, 3)};
    const double determinant = m[0] * adjugate[0] + m[1] * adjugate[3] + m[2] * adjugate[6];
    // The determinant is compared with the size of its own terms, so the test doesn't depend on
    // the units of the matrix. The negated comparison also rejects NaN, and a zero matrix, since 0
    // > 0 is false.
    const double size = std::abs(m[0] * adjugate[0]) + std::abs(m[1] * adjugate[3]) + std::abs(m[2] * adjugate[6]);
    if (!(std::abs(determinant) > 1e-14 * size)) return std::nullopt;
    return scaled(adjugate);
}

// Linear least squares with normalised coordinates, repeated with the inverse denominators as weights, so that distances are minimised and
// not multiples of them.
std::optional<Homography> fitHomography(const ControlPoints::Pairs& pairs) {
    const int32_t count = int32_t(pairs.source.size());
    const PointNormalisation from(pairs.source), to(pairs.target);
    Homography result = identity;
    for (int round = 0; round < 5; ++round) {
        std::vector<double> matrix, rightSide, solution;
        for (int32_t i = 0; i < count; ++i) {
            const WKSPoint p = from.normalise(pairs.source[i]), q = to.normalise(pairs.target[i]);
            // The equations below are multiplied by the denominator, so their residual is the
            // distance times the denominator. Where that is 2, the weight 0.5 takes the factor out
            // again. The first round starts from the identity and has weights of 1; later rounds
            // use the denominators of the round before.
            const double weight = 1 / (result[6] * p.x + result[7] * p.y + 1);
            if (!std::isfinite(weight)) return std::nullopt;
            // From q.x * (h6 * p.x + h7 * p.y + 1) = h0 * p.x + h1 * p.y + h2, with the unknowns
            // brought to one side. The next row does the same for q.y with h3 to h5.
            for (const double element : {p.x, p.y, 1.0, 0.0, 0.0, 0.0, -q.x * p.x, -q.x * p.y}) matrix.push_back(weight * element);
            for (const double element : {0.0, 0.0, 0.0, p.x, p.y, 1.0, -q.y * p.x, -q.y * p.y}) matrix.push_back(weight * element);
            rightSide.push_back(weight * q.x);
            rightSide.push_back(weight * q.y);
        }
        if (!leastSquares(std::move(matrix), 2 * count, 8, std::move(rightSide), solution)) return std::nullopt;
        // Eight unknowns are solved for; the ninth element keeps the 1 of the identity.
        std::copy(solution.begin(), solution.end(), result.begin());
        // Four pairs give eight equations for eight unknowns, so other weights wouldn't change the
        // solution.
        if (count == 4) break;  // exact
    }
    // The fit holds between normalised coordinates. Read from right to left, the product
    // normalises a source point, applies the fit and brings the result back to target coordinates.
    const Homography normalisation{from.scale, 0, -from.x * from.scale, 0, from.scale, -from.y * from.scale, 0, 0, 1};
    const Homography denormalisation{1 / to.scale, 0, to.x, 0, 1 / to.scale, to.y, 0, 0, 1};
    return scaled(product(denormalisation, product(result, normalisation)));
}

class ProjectiveXform final : public PlainXform<ProjectiveXform, IProjectiveXform> {
public:
    static constexpr GUID classId = CLSID_ProjectiveXform;

    HRESULT DefineFromControlPoints(IPointCollection* source, IPointCollection* target) override {
        return guarded([&]() -> HRESULT {
            RETURN_IF_FAILED(points.set(source, target, 4));
            const ControlPoints::Pairs pairs = points.pairs();
            forward = fitHomography(pairs);
            // If the forward fit fails, the reverse direction is fitted by itself and may still
            // work. The call returns S_OK even if both stay empty; the failure shows up in
            // Transform.
            backward = forward ? inverseOf(*forward) : fitHomography({pairs.target, pairs.source});
            if (const auto targetReference = points.knownTargetReference()) reference = targetReference;
            return S_OK;
        });
    }
    HRESULT get_ControlPoints(IPointCollection** source, IPointCollection** target) override { return points.copyTo(source, target); }
    HRESULT get_FitError(norvTransformDirection direction, double* error) override { return points.fitError(this, direction, error); }

    HRESULT get_Coefficients(norvTransformDirection direction, VARIANT* coefficients) override {
        if (!coefficients) return E_POINTER;
        VariantInit(coefficients);
        const auto& matrix = of(direction);
        // The caller gets eight numbers without the last element, so they describe the matrix only
        // if that element is 1.
        if (!matrix || matrix->back() != 1) return E_FAIL;
        return guarded([&] { *coefficients = arrayValue(matrix->data(), 8).Detach(); });
    }
    HRESULT put_Coefficients(norvTransformDirection direction, VARIANT coefficients) override {
        return guarded([&]() -> HRESULT {
            std::vector<double> numbers;
            // The input is checked before a member changes, so refused coefficients leave the
            // transform as it was.
            if (!(coefficients.vt & VT_ARRAY) || !numbersOf(coefficients, numbers) || numbers.size() != 8) return E_INVALIDARG;
            Homography matrix{};
            std::copy(numbers.begin(), numbers.end(), matrix.begin());
            // This is the element that get_Coefficients leaves out. If the matrix can't be
            // inverted, the opposite direction becomes empty and the call still succeeds.
            matrix[8] = 1;
            (direction == norvTransformForward ? forward : backward) = matrix;
            (direction == norvTransformForward ? backward : forward) = inverseOf(matrix);
            // The control points no longer belong to these matrices.
            points.clear();
            return S_OK;
        });
    }

    HRESULT get_IsIdentity(VARIANT_BOOL* out) override { return answer(forward == identity, out); }
    HRESULT Transform(norvTransformDirection direction, int32_t count, WKSPoint* inOut) override {
        if (count <= 0) return S_OK;
        if (!inOut) return E_POINTER;
        const auto& matrix = of(direction);
        if (!matrix) return E_FAIL;
        const Homography h = *matrix;
        for (int32_t i = 0; i < count; ++i) {
            const auto [x, y] = inOut[i];
            // With h[6] = 0.5 and otherwise the identity, the point (2, 4) has the denominator 0.5
            // * 2 + 1 = 2 and becomes (1, 2).
            const double denominator = h[6] * x + h[7] * y + h[8];
            inOut[i] = {(h[0] * x + h[1] * y + h[2]) / denominator, (h[3] * x + h[4] * y + h[5]) / denominator};
        }
        return S_OK;
    }

    bool sameParameters(const ProjectiveXform& other) const { return forward == other.forward && backward == other.backward; }
    HRESULT saveParameters(IStream* stream) const {
        // Forward comes first, then backward: one byte for presence, followed by nine doubles if
        // it is 1. loadParameters has to read in the same order.
        for (const auto* matrix : {&forward, &backward}) {
            RETURN_IF_FAILED(HxStreamWrite(stream, uint8_t(matrix->has_value())));
            if (*matrix)
                for (const double element : **matrix) RETURN_IF_FAILED(HxStreamWrite(stream, element));
        }
        return points.save(stream);
    }
    HRESULT loadParameters(IStream* stream) {
        for (auto* matrix : {&forward, &backward}) {
            uint8_t present = 0;
            RETURN_IF_FAILED(HxStreamRead(stream, present));
            matrix->reset();
            if (present)
                for (double& element : matrix->emplace()) RETURN_IF_FAILED(HxStreamRead(stream, element));
        }
        return points.load(stream);
    }

private:
    const std::optional<Homography>& of(norvTransformDirection direction) const {
        return direction == norvTransformForward ? forward : backward;
    }

    std::optional<Homography> forward = identity, backward = identity;  // empty: no solution
    ControlPoints points;
};

const RegisterClass<ProjectiveXform> registration{CLSID_ProjectiveXform, L"ProjectiveXform"};

}

}
