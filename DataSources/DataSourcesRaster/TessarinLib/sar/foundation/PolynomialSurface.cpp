/*
 * Builds the shared lists of polynomial terms and evaluates surfaces over them. The general
 * Evaluate multiplies each coefficient by its term, while the subclasses never look at the terms:
 * they use nested products with fixed coefficient indices. Those indices follow the order in which
 * StandardTerms::get fills its lists, so the lists and the formulas must change together. Until
 * coefficients are set, evaluation yields NaN.
 */
#include "sar/foundation/PolynomialSurface.h"
#include <algorithm>

inline namespace tessarin {

const FXYSum::StandardTerms& FXYSum::StandardTerms::get() {
    using namespace Functions;
    // The object is created on first use and never deleted, so surfaces that keep pointers to its
    // lists can still use them while other statics are destroyed.
    static const auto& lists = *[] {
        const auto one = new FXY_1;
        const auto x = new FXY_X;
        const auto y = new FXY_Y;
        const auto xy = new FXY_XY;
        const auto x2y = new FXY_X2Y;
        const auto xy2 = new FXY_XY2;
        const auto x3y = new FXY_X3Y;
        const auto x2y2 = new FXY_X2Y2;
        const auto xy3 = new FXY_XY3;
        const auto x3y2 = new FXY_X3Y2;
        const auto x2y3 = new FXY_X2Y3;
        const auto x3y3 = new FXY_X3Y3;
        // The list is taken by value, so the base list stays as it is and its terms keep their
        // indices in the longer one.
        const auto extended = [](Terms list, std::initializer_list<const FXY*> more) {
            list.insert(list.end(), more);
            return list;
        };
        auto result = new StandardTerms;
        result->linear = {one, x, y};
        result->bilinear = {one, x, y, xy};
        result->quadric = {one, x, y, new FXY_X2, xy, new FXY_Y2};
        result->biquadric = extended(result->quadric, {x2y, xy2, x2y2});
        // Index 6 is x^3 here but x^2*y in the biquadric list, so coefficients of one kind cannot
        // be used for the other.
        result->cubic = extended(result->quadric, {new FXY_X3, x2y, xy2, new FXY_Y3});
        result->bicubic = extended(result->cubic, {x3y, x2y2, xy3, x3y2, x2y3, x3y3});
        result->fullQuartic = extended(result->cubic, {new FXY_X4, x3y, x2y2, xy3, new FXY_Y4});
        // Adds 10 terms to the 15 of the full quartic, which gives all 5 x 5 products of powers 0
        // to 4.
        result->upToX4Y4 = extended(result->fullQuartic, {new FXY_X4Y, x3y2, x2y3, new FXY_XY4, new FXY_X4Y2, x3y3, new FXY_X2Y4,
                                                          new FXY_X4Y3, new FXY_X3Y4, new FXY_X4Y4});
        return result;
    }();
    return lists;
}

FXYSum::FXYSum(const Terms* terms, int32_t degree) : terms(terms), degree(degree) {
    // Evaluate dereferences the list and its terms without checks and relies on this test.
    if (!terms || terms->empty() || std::count(terms->begin(), terms->end(), nullptr))
        throw std::invalid_argument("Invalid input argument.");
}

double FXYSum::Evaluate(double x, double y) const {
    if (coefficients.size() != terms->size()) return NAN;
    double sum = 0;
    for (size_t i = 0; i < coefficients.size(); ++i) sum += coefficients[i] * (*terms)[i]->Evaluate(x, y);
    return sum;
}

double FXYSum::Linear::Evaluate(double x, double y) const {
    const auto& c = coefficients;
    return c.size() == 3 ? c[0] + c[1] * x + c[2] * y : NAN;
}

double FXYSum::BiLinear::Evaluate(double x, double y) const {
    const auto& c = coefficients;
    // With coefficients 1, 2, 3, 4 at (2, 3): 1 + 3*3 + 2*(2 + 4*3) = 38.
    return c.size() == 4 ? c[0] + c[2] * y + x * (c[1] + c[3] * y) : NAN;
}

double FXYSum::Quadric::Evaluate(double x, double y) const {
    const auto& c = coefficients;
    return c.size() >= 6 ? c[0] + y * (c[2] + c[5] * y) + x * (c[1] + c[4] * y + c[3] * x) : NAN;
}

double FXYSum::BiQuadric::Evaluate(double x, double y) const {
    const auto& c = coefficients;
    if (c.size() < 9) return NAN;
    return c[0] + y * (c[2] + y * c[5]) + x * (c[1] + y * (c[4] + y * c[7]) + x * (c[3] + y * (c[6] + y * c[8])));
}

double FXYSum::Cubic::Evaluate(double x, double y) const {
    const auto& c = coefficients;
    if (c.size() < 10) return NAN;
    return c[0] + y * (c[2] + y * (c[5] + y * c[9])) + x * (c[1] + y * (c[4] + y * c[8]) + x * (c[3] + y * c[7] + x * c[6]));
}

double FXYSum::BiCubic::Evaluate(double x, double y) const {
    const auto& c = coefficients;
    if (c.size() < 16) return NAN;
    // Grouped by powers of x, each factor being a cubic in y: c[6], c[10], c[13] and c[15] belong
    // to x^3 times 1, y, y^2 and y^3.
    return c[0] + y * (c[2] + y * (c[5] + y * c[9]))
         + x * (c[1] + y * (c[4] + y * (c[8] + y * c[12]))
                + x * (c[3] + y * (c[7] + y * (c[11] + y * c[14])) + x * (c[6] + y * (c[10] + y * (c[13] + y * c[15])))));
}

}
