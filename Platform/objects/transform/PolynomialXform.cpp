/*
 * Maps points between two planes in both directions by polynomials of order 1 to 3. A usable
 * direction has an exact polynomial, or a guess from which Transform inverts the opposite
 * direction by Newton iteration. Definitions from control points, envelopes or coefficients
 * replace both directions and call completeDirections to derive what is missing.
 * PassThroughControlPoints can then add interpolated residuals to the forward direction, and since
 * the iteration evaluates the same sum, reverse results follow them; a new definition drops them.
 * Loading restores the directions as stored and recomputes the residuals from the control points.
 */
#include <optional>
#include "objects/geometry/Part.h"
#include "objects/transform/ControlPoints.h"
#include "objects/transform/Polynomial.h"

inline namespace tessarin {

namespace {

class PolynomialXform final : public PlainXform<PolynomialXform, IPolynomialXform> {
public:
    static constexpr GUID classId = CLSID_PolynomialXform;

    HRESULT DefineFromControlPoints(IPointCollection* source, IPointCollection* target, int32_t newOrder) override {
        if (newOrder < 1 || newOrder > 3) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            RETURN_IF_FAILED(points.set(source, target, Polynomial::termCount(newOrder)));
            const ControlPoints::Pairs pairs = points.pairs();
            order = newOrder;
            forward = backward = {};
            forward.fit(pairs.source, pairs.target, order);
            // Only one direction becomes exact by fitting. The backward fit is the fallback for
            // source points that do not determine the forward one; otherwise, above order 1, it
            // merely supplies the start of the iteration. At order 1, completeDirections computes
            // the inverse directly.
            if (!forward.exact) backward.fit(pairs.target, pairs.source, order);
            else if (order > 1) backward.fitGuess(pairs.target, pairs.source, order);
            completeDirections();
            if (const auto targetReference = points.knownTargetReference()) reference = targetReference;
            return S_OK;
        });
    }

    HRESULT DefineFromEnvelopes(IEnvelope* source, IEnvelope* target) override {
        if (!source || !target) return E_INVALIDARG;
        WKSEnvelope from, to;
        RETURN_IF_FAILED(source->QueryWKSEnvelope(&from));
        RETURN_IF_FAILED(target->QueryWKSEnvelope(&to));
        // A source without width or height yields infinity or NaN here, and a target without them
        // yields 0; the check below refuses both, as the latter would have no inverse.
        const double xScale = (to.xmax - to.xmin) / (from.xmax - from.xmin), yScale = (to.ymax - to.ymin) / (from.ymax - from.ymin);
        if (!std::isfinite(xScale) || !std::isfinite(yScale) || xScale == 0 || yScale == 0) return E_INVALIDARG;
        Polynomial affine;
        // Maps the lower corner to the lower corner: x from 0 to 100 onto 500 to 700 gives the
        // scale 2 and the constant 500.
        affine.x = {to.xmin - from.xmin * xScale, xScale, 0};
        affine.y = {to.ymin - from.ymin * yScale, 0, yScale};
        define(affine, std::nullopt, 1);
        return S_OK;
    }

    HRESULT DefineFromCoefficients(VARIANT forwardValue, VARIANT reverseValue, int32_t newOrder) override {
        if (newOrder < 1 || newOrder > 3) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            std::optional<Polynomial> newForward, newBackward;
            // Both values are read into locals first, so that an invalid one leaves the current
            // definition untouched.
            RETURN_IF_FAILED(read(forwardValue, newOrder, newForward));
            RETURN_IF_FAILED(read(reverseValue, newOrder, newBackward));
            // Two values without arrays reset the transform to the identity of order 1, whatever
            // order was asked for.
            if (!newForward && !newBackward) define(Polynomial(), std::nullopt, 1);
            else define(newForward, newBackward, newOrder);
            return S_OK;
        });
    }

    HRESULT get_Order(int32_t* out) override { return answer(order, out); }

    HRESULT get_Coefficients(norvTransformDirection direction, VARIANT* coefficients) override {
        if (!coefficients) return E_POINTER;
        VariantInit(coefficients);
        return guarded([&]() -> HRESULT {
            const Direction& mapping = of(direction);
            std::optional<Polynomial> polynomial = mapping.exact;
            if (!polynomial) {
                Polynomial fittedPolynomial;
                if (!fitOver(direction, fittedPolynomial)) return E_FAIL;
                polynomial = fittedPolynomial;
            }
            *coefficients = write(polynomial->plain());
            return S_OK;
        });
    }

    HRESULT get_ControlPoints(IPointCollection** source, IPointCollection** target) override { return points.copyTo(source, target); }
    HRESULT get_FitError(norvTransformDirection direction, double* error) override { return points.fitError(this, direction, error); }

    HRESULT PassThroughControlPoints() override {
        // Only the forward direction receives residuals. S_FALSE reports that there are none, and
        // the transform then continues with the polynomial alone.
        return guarded([&] { return forward.passThrough(points.pairs()) ? S_OK : S_FALSE; });
    }

    HRESULT get_IsIdentity(VARIANT_BOOL* identity) override {
        return answer(forward.exact && forward.exact->isIdentity(), identity);
    }

    // Curved edges extend beyond the corners. The iterative inverse may fail for some of their points, and uses only the corners.
    HRESULT TransformExtent(norvTransformDirection direction, IEnvelope* extent) override {
        const std::optional<Polynomial>& exact = of(direction).exact;
        return transformCorners(pointTransform(direction), extent, referenceOf(direction).get(), exact && exact->order > 1 ? 128 : 1);
    }

    HRESULT Transform(norvTransformDirection direction, int32_t count, WKSPoint* inOut) override {
        if (count <= 0) return S_OK;
        if (!inOut) return E_POINTER;
        const Direction& mapping = of(direction);
        if (mapping.exact) {
            const Polynomial& polynomial = *mapping.exact;
            if (polynomial.order == 1) {
                const double x0 = polynomial.x[0], x1 = polynomial.x[1], x2 = polynomial.x[2], y0 = polynomial.y[0], y1 = polynomial.y[1],
                             y2 = polynomial.y[2];
                for (int32_t i = 0; i < count; ++i)
                    inOut[i] = {x0 + x1 * inOut[i].x + x2 * inOut[i].y, y0 + y1 * inOut[i].x + y2 * inOut[i].y};
            } else if (mapping.residuals) {
                for (int32_t i = 0; i < count; ++i) inOut[i] = plus(polynomial.at(inOut[i]), 1, mapping.residuals->at(inOut[i]).point);
            } else {
                for (int32_t i = 0; i < count; ++i) inOut[i] = polynomial.at(inOut[i]);
            }
            return S_OK;
        }
        // Without a polynomial of its own, this direction is computed by undoing the other one,
        // which takes an exact polynomial there and a guess here.
        const Direction& other = direction == norvTransformForward ? backward : forward;
        if (!other.exact || !mapping.guess) return E_FAIL;
        return guarded([&]() -> HRESULT {
            // The iteration can fail at any point, so it works on a copy, and inOut changes only
            // if all succeed. Points whose x is NaN are passed through unchanged.
            std::vector<WKSPoint> results(inOut, inOut + count);
            for (WKSPoint& point : results)
                if (!std::isnan(point.x) && !undo(other, *mapping.guess, point)) return E_FAIL;
            std::copy(results.begin(), results.end(), inOut);
            return S_OK;
        });
    }

    bool sameParameters(const PolynomialXform& other) const { return forward == other.forward && backward == other.backward; }
    HRESULT saveParameters(IStream* stream) const {
        RETURN_IF_FAILED(HxStreamWrite(stream, order));
        RETURN_IF_FAILED(forward.save(stream));
        RETURN_IF_FAILED(backward.save(stream));
        return points.save(stream);
    }
    HRESULT loadParameters(IStream* stream) {
        RETURN_IF_FAILED(HxStreamRead(stream, order));
        if (order < 1 || order > 3) return E_FAIL;
        uint8_t flags[2]{};
        RETURN_IF_FAILED(forward.load(stream, flags[0]));
        RETURN_IF_FAILED(backward.load(stream, flags[1]));
        // The points must be loaded before PassThroughControlPoints, which computes the residuals
        // from them.
        RETURN_IF_FAILED(points.load(stream));
        return flags[0] & hasResiduals ? PassThroughControlPoints() : S_OK;
    }

private:
    static constexpr uint8_t hasResiduals = 4;  // flag of a stored direction; the residuals are recomputed from the control points

    struct Direction {
        std::optional<Polynomial> exact;
        std::optional<Polynomial> guess;  // where the iterative inverse of the other direction begins
        std::optional<GridSurface> residuals = std::nullopt;  // interpolated residuals of `exact` at the control points

        void fit(const std::vector<WKSPoint>& source, const std::vector<WKSPoint>& target, int order) {
            fitInto(exact, source, target, order);
        }
        void fitGuess(const std::vector<WKSPoint>& source, const std::vector<WKSPoint>& target, int order) {
            fitInto(guess, source, target, order);
        }
        // False, without residuals, for order 1, if the points don't fill a grid, or if the surface through them folds.
        bool passThrough(const ControlPoints::Pairs& pairs) {
            residuals = std::nullopt;
            if (!exact || exact->order == 1) return false;
            std::vector<WKSPoint> errors;
            for (size_t i = 0; i < pairs.source.size(); ++i) errors.push_back(plus(pairs.target[i], -1, exact->at(pairs.source[i])));
            if (residuals.emplace().fit(pairs.source, errors)) {
                // The sign of area tells whether the map mirrors the plane. Where it differs from
                // the sign at the first control point, or the area is 0, the surface folds and has
                // no unique inverse nearby. Since residuals is set by now, tangentAt includes
                // them. A map that mirrors everywhere passes, as the product of two negatives is
                // positive.
                const double sign = tangentAt(pairs.source[0]).area();
                if (std::ranges::all_of(residuals->positions(), [&](const WKSPoint& point) { return tangentAt(point).area() * sign > 0; }))
                    return true;
            }
            residuals = std::nullopt;
            return false;
        }
        Tangent tangentAt(const WKSPoint& point) const {
            const Tangent base = exact->tangentAt(point), residual = residuals ? residuals->at(point) : Tangent{};
            // The derivative of a sum is the sum of the derivatives, so undo can treat polynomial
            // and residuals as one function.
            return {plus(base.point, 1, residual.point), plus(base.alongX, 1, residual.alongX), plus(base.alongY, 1, residual.alongY)};
        }
        // The guess is left out: it sets where the iteration starts, not the mapping.
        bool operator==(const Direction& other) const { return exact == other.exact && !residuals == !other.residuals; }
        HRESULT save(IStream* stream) const {
            // The value 1 marks exact, 2 guess and 4 residuals. A forward direction with residuals
            // and no guess stores 1 + 4 = 5, a backward one with only a guess stores 2.
            RETURN_IF_FAILED(HxStreamWrite(stream, uint8_t(exact.has_value() | guess.has_value() << 1 | (residuals ? hasResiduals : 0))));
            if (exact) RETURN_IF_FAILED(exact->save(stream));
            return guess ? guess->save(stream) : S_OK;
        }
        HRESULT load(IStream* stream, uint8_t& flags) {
            RETURN_IF_FAILED(HxStreamRead(stream, flags));
            exact = guess = std::nullopt;
            if (flags & 1) RETURN_IF_FAILED(exact.emplace().load(stream));
            return flags & 2 ? guess.emplace().load(stream) : S_OK;
        }
    private:
        static void fitInto(std::optional<Polynomial>& fitted, const std::vector<WKSPoint>& source, const std::vector<WKSPoint>& target,
                            int order) {
            Polynomial polynomial;
            fitted = std::nullopt;
            if (Polynomial::fit(source, target, order, polynomial)) fitted = polynomial;
        }
    };

    const Direction& of(norvTransformDirection direction) const { return direction == norvTransformForward ? forward : backward; }

    void define(const std::optional<Polynomial>& newForward, const std::optional<Polynomial>& newBackward, int32_t newOrder) {
        forward = {newForward, std::nullopt};
        backward = {newBackward, std::nullopt};
        order = newOrder;
        // Control points of an earlier definition do not belong to these polynomials; if they
        // stayed, fitOver would fit over an unrelated area.
        points.clear();
        completeDirections();
    }

    // The missing direction is the inverse of the other one.
    void completeDirections() {
        // Both pairings are tried, as either side may be the one that was given. Two exact
        // directions are kept without a check that they are inverses.
        for (auto [direction, opposite] : {std::pair(&forward, &backward), std::pair(&backward, &forward)}) {
            if (!direction->exact || opposite->exact) continue;
            Polynomial inverse;
            if (direction->exact->inverted(inverse)) opposite->exact = inverse;
            else if (order > 1 && !opposite->guess) {
                // The first three coefficients of a normalised polynomial refer to u and v, so
                // plain comes first. Cut down to order 1, it is the tangent of the polynomial at
                // (0, 0), whose inverse starts the iteration. If that is singular, there is no
                // guess and Transform returns E_FAIL for the direction.
                Polynomial linear = direction->exact->plain();
                linear.order = 1;
                if (linear.inverted(inverse)) opposite->guess = inverse;
            }
        }
    }

    // Newton iteration from the guess to the position that the other direction transforms to `point`.
    static bool undo(const Direction& other, const Polynomial& guess, WKSPoint& point) {
        WKSPoint position = guess.at(point);
        // One normalised unit in coordinates of the position. It keeps the tolerance above 0 near
        // the origin: at (3000, 1000) with a unit of 500, the iteration ends at a move of 4.5e-6
        // or less.
        const double unit = 1 / other.exact->frame.scale;
        for (int round = 0; round < 50; ++round) {
            const auto plane = other.tangentAt(position);
            const double area = plane.area(), dx = point.x - plane.point.x, dy = point.y - plane.point.y;
            // Cramer's rule for the step that would remove dx and dy if the map were linear. For
            // alongX (2, 0), alongY (0, -2) and the difference (6, 4), area is -4 and move is (3,
            // -2). An area of 0 gives infinity or NaN, which the next line refuses.
            const WKSPoint move{(dx * plane.alongY.y - dy * plane.alongY.x) / area, (dy * plane.alongX.x - dx * plane.alongX.y) / area};
            if (!std::isfinite(move.x) || !std::isfinite(move.y)) return false;
            position = {position.x + move.x, position.y + move.y};
            if (std::hypot(move.x, move.y) <= 1e-9 * (std::abs(position.x) + std::abs(position.y) + unit)) {  // convergence is quadratic
                point = position;
                return true;
            }
        }
        return false;
    }

    // Fits coefficients for a direction that has none of its own, over the control points, or without these over an image of ordinary size.
    bool fitOver(norvTransformDirection direction, Polynomial& result) {
        const norvTransformDirection other = direction == norvTransformForward ? norvTransformReverse : norvTransformForward;
        WKSEnvelope box{0, -10000, 10000, 0};
        const ControlPoints::Pairs pairs = points.pairs();
        if (!pairs.source.empty()) {
            box = {};
            for (const WKSPoint& point : pairs.source) include(box, point);
        }
        std::vector<WKSPoint> image;
        for (int i = 0; i <= 10; ++i)
            for (int j = 0; j <= 10; ++j)
                image.push_back({std::lerp(box.xmin, box.xmax, i / 10.0), std::lerp(box.ymin, box.ymax, j / 10.0)});
        std::vector<WKSPoint> map = image;
        // Residuals are ignored here, so the fit inverts the polynomial alone. Without a forward
        // polynomial, Transform iterates.
        if (forward.exact) for (WKSPoint& point : map) point = forward.exact->at(point);
        else if (Transform(norvTransformForward, int32_t(map.size()), map.data()) < 0) return false;
        return other == norvTransformForward ? Polynomial::fit(map, image, order, result) : Polynomial::fit(image, map, order, result);
    }

    static HRESULT read(const VARIANT& value, int32_t order, std::optional<Polynomial>& polynomial) {
        // No array means that the caller leaves this direction out; polynomial stays empty and
        // that is no error.
        if (!(value.vt & VT_ARRAY)) return S_OK;
        SAFEARRAY* const array = value.vt & VT_BYREF ? *value.pparray : value.parray;
        const int32_t terms = Polynomial::termCount(order);
        VARTYPE type = VT_EMPTY;
        if (!array || SafeArrayGetVartype(array, &type) < 0 || type != VT_R8) return E_INVALIDARG;
        const uint32_t dimensions = SafeArrayGetDim(array);
        const auto length = [array](uint32_t dimension) {
            int32_t low = 0, high = -1;
            SafeArrayGetLBound(array, dimension, &low);
            SafeArrayGetUBound(array, dimension, &high);
            return high - low + 1;
        };
        // Order 2 accepts 6 by 2 or a flat 12. Both have the same memory layout, because the first
        // dimension of a SAFEARRAY varies fastest: all of x, then all of y.
        const bool fits = dimensions == 2 ? length(1) == terms && length(2) == 2 : dimensions == 1 && length(1) == 2 * terms;
        void* data = nullptr;
        if (!fits || SafeArrayAccessData(array, &data) < 0) return E_INVALIDARG;
        const double* const numbers = static_cast<const double*>(data);
        Polynomial result;
        result.order = order;
        result.x = result.y = Polynomial::Terms{};
        std::copy_n(numbers, terms, result.x.begin());
        std::copy_n(numbers + terms, terms, result.y.begin());
        SafeArrayUnaccessData(array);
        polynomial = result;
        return S_OK;
    }

    static VARIANT write(const Polynomial& polynomial) {
        const uint32_t terms = uint32_t(Polynomial::termCount(polynomial.order));
        const SAFEARRAYBOUND bounds[] = {{terms, 0}, {2, 0}};
        VARIANT value;
        VariantInit(&value);
        value.parray = SafeArrayCreate(VT_R8, 2, bounds);
        if (!value.parray) throw std::bad_alloc();
        // The type is set only once the array exists, so value stays empty if creation fails. The
        // array then belongs to whoever receives the VARIANT.
        value.vt = VT_ARRAY | VT_R8;
        void* data = nullptr;
        SafeArrayAccessData(value.parray, &data);
        std::copy_n(polynomial.x.begin(), terms, static_cast<double*>(data));
        std::copy_n(polynomial.y.begin(), terms, static_cast<double*>(data) + terms);
        SafeArrayUnaccessData(value.parray);
        return value;
    }

    // The order of the current definition, which fitOver also uses for a direction without
    // coefficients.
    int32_t order = 1;
    // A new object is the identity in both directions, so neither needs the iteration.
    Direction forward{Polynomial(), std::nullopt}, backward{Polynomial(), std::nullopt};
    ControlPoints points;
};

const RegisterClass<PolynomialXform> registration{CLSID_PolynomialXform, L"PolynomialXform"};

}

}
