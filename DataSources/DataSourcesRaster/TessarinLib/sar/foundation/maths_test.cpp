/*
 * Checks the numeric helpers against answers worked out by hand: cropping, grid interpolation,
 * vectors, polynomial fits and their inverses, small linear systems, sums of x and y terms, and
 * positions on the globe. A helper that cannot answer is expected to show it in its result, as
 * false, NaN, a null pointer or an empty list, while invalid constructor arguments throw. Matrices
 * and arrays handed out as raw pointers go into unique_ptr, since the caller owns them. The tests
 * share no state.
 */
#include <cmath>
#include <gmock/gmock.h>
#include <memory>
#include "sar/foundation/GeoPosVector.h"
#include "sar/foundation/MathUtils.h"
#include "sar/foundation/PolynomialSurface.h"

inline namespace tessarin {

using testing::DoubleNear;
using testing::ElementsAre;
using testing::IsNan;
using DenseMatrix = MathUtils::Matrix;

// The upper limit comes before the lower one, so Crop(5, 0, 10) has an empty range and fails. A
// failure still writes the output, with a mark that depends on the type: NaN for double, -1 for
// int64_t, 0 for size_t. With size_t the return value is therefore needed to tell failure from a
// real 0.
TEST(MathUtils, cropsAndRounds) {
    double real;
    int64_t whole;
    size_t size;
    EXPECT_TRUE(MathUtils::Crop(5.0, 10.0, 0.0, real) && real == 5);
    EXPECT_TRUE(MathUtils::Crop(int64_t(-1), int64_t(10), int64_t(0), whole) && whole == 0);
    EXPECT_TRUE(!MathUtils::Crop(5.0, 0.0, 10.0, real) && std::isnan(real));
    EXPECT_TRUE(!MathUtils::Crop(int64_t(5), int64_t(0), int64_t(10), whole) && whole == -1);
    EXPECT_TRUE(!MathUtils::Crop(size_t(5), size_t(0), size_t(10), size) && size == 0);
    EXPECT_TRUE(MathUtils::FloorAndCrop(7.9, size_t(5), size_t(0), size) && size == 5);
    EXPECT_TRUE(!MathUtils::FloorAndCrop(NAN, size_t(5), size_t(1), size) && size == 0);
    // This is 1.5 times 2^63, too large for int64_t but within size_t, so the conversion must not
    // pass through the signed type.
    EXPECT_EQ(MathUtils::FloorSizeT(9223372036854775808.0 * 1.5), 13835058055282163712u);
    EXPECT_EQ(MathUtils::FloorInt64(-1.5), -2);
}

TEST(MathUtils, interpolatesInAGrid) {
    const double grid[] = {0, 1, 2, 10, 11, 12};
    // Fractions of 0.5 give the mean of four neighbours: at column 1 that is (1 + 2 + 11 + 12) / 4
    // = 6.5. In the last column only 2 and 12 remain to be averaged, while the last row has
    // nothing below it and gives NaN.
    const auto at = [&](size_t column, size_t row) { return MathUtils::Interpolate2DGridData(grid, 0.5, 0.5, 6, column, row, 3, 2); };
    EXPECT_EQ(at(1, 0), 6.5);
    EXPECT_EQ(at(2, 0), 7);  // nothing of the next row
    EXPECT_THAT(at(0, 1), IsNan());
    EXPECT_THAT(at(3, 0), IsNan());
}

TEST(MathUtils, vectors) {
    const PosVector a(1, 2, 3), b(-2, 0, 5);
    PosVector product, tiny(0, 0, 1e-17);
    ASSERT_TRUE(MathUtils::CrossProduct(&product, &a, &b));
    EXPECT_EQ(MathUtils::InnerProduct(&product, &a), 0);
    EXPECT_EQ(product.z, 4);
    EXPECT_TRUE(MathUtils::NormalizeVector(&product));
    EXPECT_NEAR(MathUtils::InnerProduct(&product, &product), 1, 1e-15);
    // Both parts must be false: a length of 1e-17 is too short to normalise, and the call then
    // leaves the vector invalid.
    EXPECT_FALSE(MathUtils::NormalizeVector(&tiny) || tiny.IsValid());
    EXPECT_FALSE((a / 0).IsValid());
    // Division by 0 returns an invalid vector, but the assigning form leaves its operand as it
    // was.
    auto kept = a;
    EXPECT_EQ((kept /= 0).y, 2);
}

TEST(MathUtils, fitsPolynomials) {
    // Points on 1 + 2x + 3x^2, so x = 2 gives 17. Coefficients run from the constant upwards, here
    // and in ComputePolynomialValue.
    const double x[] = {1, 2, 3}, y[] = {6, 17, 34};
    const std::unique_ptr<DenseMatrix> powers(MathUtils::CreateVandermondeMatrix(x, 3, 2));
    ASSERT_TRUE(powers);
    size_t count = 0;
    const std::unique_ptr<double[]> fitted(MathUtils::PolyFit(y, *powers, 3, count));
    ASSERT_EQ(count, 3);
    EXPECT_THAT(std::vector(fitted.get(), fitted.get() + 3), ElementsAre(DoubleNear(1, 1e-12), DoubleNear(2, 1e-12), DoubleNear(3, 1e-12)));
    EXPECT_EQ(MathUtils::ComputePolynomialValue({1, 2, 3}, 2), 17);
    EXPECT_THAT(MathUtils::ComputePolynomialValue({}, 2), IsNan());

    const Functions::FX_1 one;
    const Functions::FX_X3 cube;
    // Pairs of x and value on 5 + 2x^3: x = 2 gives 21. The weights come back in the order of the
    // functions passed in.
    const double first[] = {0, 5}, second[] = {1, 7}, third[] = {2, 21};
    const double* samples[] = {first, second, third};
    std::vector<double> weights;
    ASSERT_TRUE(MathUtils::ApproximateFX({&one, &cube}, samples, 3, weights));
    EXPECT_THAT(weights, ElementsAre(DoubleNear(5, 1e-12), DoubleNear(2, 1e-12)));
}

TEST(MathUtils, invertsPolynomials) {
    double y0 = NAN;
    std::vector<double> inverse;
    // The inverse gets as many terms as the input, so the trailing 0 is what brings out the cubic
    // term: x = y - y^2 + 2y^3.
    MathUtils::invertTaylorSeries(0, {0, 1, 1, 0}, y0, inverse);  // x + x^2
    EXPECT_EQ(y0, 0);
    EXPECT_THAT(inverse, ElementsAre(0, 1, -1, 2));
    MathUtils::invertTaylorSeries(0, {0, 1, -1. / 2, 1. / 3, -1. / 4, 1. / 5}, y0, inverse);  // the logarithm of 1 + x
    EXPECT_THAT(inverse, ElementsAre(0, 1, DoubleNear(1. / 2, 1e-12), DoubleNear(1. / 6, 1e-12), DoubleNear(1. / 24, 1e-12),
                                     DoubleNear(1. / 120, 1e-12)));

    // y = 7 + 4(x - 100) turns into x = 100 + 0.25(y - 7). The constant 7 goes to y0 and 100
    // becomes the first term of the inverse.
    MathUtils::invertPolyFit(100, {7, 4}, y0, inverse, 10, 1);
    EXPECT_EQ(y0, 7);
    EXPECT_THAT(inverse, ElementsAre(100, DoubleNear(0.25, 1e-12)));
    for (const auto step : {0.0, -1.0, double(NAN)}) {
        MathUtils::invertPolyFit(100, {7, 4}, y0, inverse, 10, step);
        EXPECT_TRUE(inverse.empty()) << step;
    }
    MathUtils::invertPolyFit(100, {7, 4}, y0, inverse, 1e6, 1e-9);  // a million billion samples
    EXPECT_THAT(inverse, ElementsAre(100, DoubleNear(0.25, 1e-12)));
}

TEST(MathUtils, fitsCellsIntoARectangle) {
    const struct {
        int width, height, n, columns, rows;
    } cases[] = {{200, 100, 8, 4, 2}, {100, 100, 9, 3, 3}, {0, 100, 9, 0, 0}, {100, 100, 0, 0, 0}};
    for (const auto& c : cases) {
        // Starting from -1 shows that a refused case sets both to 0 instead of leaving them alone.
        // Eight cells in 200 x 100 become 4 x 2 squares of 50.
        int columns = -1, rows = -1;
        EXPECT_EQ(MathUtils::FitDimension(c.width, c.height, c.n, columns, rows), c.columns > 0);
        EXPECT_EQ(std::pair(columns, rows), std::pair(c.columns, c.rows)) << c.width << " x " << c.height;
    }
}

TEST(MathUtils, solvesSystems) {
    const double equations[][2] = {{0, 2}, {1, 1}, {2, 0}}, right[] = {4, 3, 2};  // x = 1, y = 2
    const double* rows[] = {equations[0], equations[1], equations[2]};
    double x[2];
    EXPECT_TRUE(MathUtils::SolveAXEqB(rows, right, x, 3, 3, 2));
    EXPECT_THAT(x, ElementsAre(DoubleNear(1, 1e-12), DoubleNear(2, 1e-12)));
    EXPECT_TRUE(MathUtils::SolveAXEqBSVD(rows, right, x, 2, 2, 2));
    EXPECT_THAT(x, ElementsAre(DoubleNear(1, 1e-12), DoubleNear(2, 1e-12)));
    // One equation cannot settle two unknowns. The solution of the previous call must not linger
    // in x, so it is overwritten with NaN.
    EXPECT_FALSE(MathUtils::SolveAXEqB(rows, right, x, 1, 1, 2));
    EXPECT_THAT(x, ElementsAre(IsNan(), IsNan()));
}

TEST(Matrix, solves) {
    // Values are stored column by column, and GetMatrixElementAt takes the column first. A null
    // solution becomes an empty list, which is what the cases without an answer expect.
    const auto solve = [](std::vector<double> a, size_t rows, std::vector<double> b) {
        const DenseMatrix matrix(a.data(), rows, a.size()), right(b.data(), b.size(), b.size());
        const std::unique_ptr<DenseMatrix> solution(matrix.Solve(right));
        std::vector<double> x;
        for (size_t i = 0; solution && i < solution->GetRowDimension(); ++i) x.push_back(solution->GetMatrixElementAt(0, i));
        return x;
    };
    EXPECT_THAT(solve({2, 1, 1, 3}, 2, {4, 7}), ElementsAre(DoubleNear(1, 1e-12), DoubleNear(2, 1e-12)));
    EXPECT_THAT(solve({1, 1, 1, 1, 2, 3}, 3, {3, 5, 7}), ElementsAre(DoubleNear(1, 1e-12), DoubleNear(2, 1e-12)));  // least squares
    EXPECT_THAT(solve({1, 1, 1, 2, 2, 2}, 3, {3, 5, 7}), ElementsAre());  // columns that depend on each other
    EXPECT_THAT(solve({0, 1, 1, 0}, 2, {4, 7}), ElementsAre());  // a 0 on the diagonal
    EXPECT_THAT(solve({2, 1, 1, 3}, 2, {4, 7, 8}), ElementsAre());
}

TEST(Matrix, shapes) {
    const double values[] = {1, 2, 3, 4, 5, 6};  // 3 rows of 2 columns
    const DenseMatrix matrix(values, 3, 6);
    EXPECT_EQ(matrix.GetMatrixElementAt(1, 0), 4);
    EXPECT_THAT(matrix.GetMatrixElementAt(2, 0), IsNan());
    // The second result holds rows 1 and 2 of column 1, that is 5 and 6. A request that reaches
    // beyond row 2 gets null instead.
    const std::unique_ptr<DenseMatrix> transposed(matrix.Transpose()), lower(matrix.GetSubMatrix(1, 1, 2, 1));
    EXPECT_EQ(transposed->GetMatrixElementAt(0, 1), 4);
    EXPECT_EQ(lower->GetMatrixElementAt(0, 1), 6);
    EXPECT_EQ(matrix.GetSubMatrix(1, 0, 3, 1), nullptr);
    const int64_t outside[] = {0, -1};
    EXPECT_EQ(matrix.GetSubMatrix(outside, 1, 0, 2), nullptr);
    const double square[] = {2, 1, 1, 3};
    EXPECT_NEAR(DenseMatrix(square, 2, 4).Determinant(), 5, 1e-12);
    EXPECT_THROW(DenseMatrix(values, 2, 3), std::invalid_argument);
    EXPECT_THROW(DenseMatrix(values, 1, 1), std::invalid_argument);

    size_t columns, rows;
    auto copy = matrix.GetCopyOfMatrixArray(columns, rows);
    // With true the matrix takes over the array and clears the caller's pointer, so nothing here
    // may delete it.
    const DenseMatrix adopted(copy, columns, rows, true);
    EXPECT_EQ(copy, nullptr);
    EXPECT_EQ(adopted.GetMatrixElementAt(1, 2), 6);
}

TEST(FXYSum, closedFormsAgreeWithTheirTerms) {
    const auto& lists = FXYSum::StandardTerms::get();
    const FXYSum::Linear linear(&lists.linear, 1);
    const FXYSum::BiLinear bilinear(&lists.bilinear, 2);
    const FXYSum::Quadric quadric(&lists.quadric, 2);
    const FXYSum::BiQuadric biquadric(&lists.biquadric, 4);
    const FXYSum::Cubic cubic(&lists.cubic, 3);
    const FXYSum::BiCubic bicubic(&lists.bicubic, 6);
    for (const FXYSum* surface : std::initializer_list<const FXYSum*>{&linear, &bilinear, &quadric, &biquadric, &cubic, &bicubic}) {
        auto& coefficients = const_cast<FXYSum*>(surface)->coefficients;
        EXPECT_THAT(surface->Evaluate(2, 3), IsNan());
        // The coefficients 1, 2, 5, 10 and so on all differ, so a closed form that mixes up two
        // terms is noticed. Until they are added their number does not match the terms, hence the
        // NaN above.
        for (size_t i = 0; i < surface->GetTerms().size(); ++i) coefficients.push_back(double(i * i + 1));
        // The qualified call bypasses virtual dispatch and runs the general sum over the terms,
        // the yardstick for the closed form.
        EXPECT_DOUBLE_EQ(surface->Evaluate(2, 3), surface->FXYSum::Evaluate(2, 3)) << coefficients.size();
    }
    // Total powers up to 4 give 1 + 2 + 3 + 4 + 5 = 15 terms; five powers of x times five of y
    // give 25.
    EXPECT_EQ(lists.fullQuartic.size(), 15);
    EXPECT_EQ(lists.upToX4Y4.size(), 25);
    EXPECT_EQ(lists.upToX4Y4.back()->Evaluate(2, 3), 16 * 81);
    EXPECT_THROW(FXYSum(nullptr, 1), std::invalid_argument);
}

TEST(GeoPosVector, staysOnTheGlobe) {
    EXPECT_THROW(GeoPosVector(91, 0), std::invalid_argument);
    GeoPosVector unset, corner(90, 180);
    // A refused Set leaves the old position in place, so corner is still valid afterwards.
    EXPECT_FALSE(unset.IsValid() || corner.Set(NAN, 0));
    EXPECT_TRUE(corner.IsValid());
    const std::pair<double, double> longitudes[] = {{-720.25, 0}, {359, -1},    {540.5, 180}, {-190, 170},
                                                    {190, -170},  {-180, -180}, {180, 180}};
    for (const auto& [given, normal] : longitudes) EXPECT_EQ(GeoPosVector::NormalizeLongitude(given), normal) << given;
}

}
