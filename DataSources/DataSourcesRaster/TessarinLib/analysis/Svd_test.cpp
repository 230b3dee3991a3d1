/*
 * Checks the decomposition by its defining properties instead of by stored factors: the factors
 * must multiply back to the input, w must be descending and not negative, and v must be
 * orthogonal. Further tests cover the cutoff of the pseudoinverse, the handling of sizes and
 * indexes in SvdMatrix, and the count of cache references around the life of a RawPixelHelper.
 */
#include <gtest/gtest.h>
#include <random>
#include "Modules/testing/testing.h"
#include "analysis/analysis.h"

inline namespace tessarin {

namespace {

SvdMatrix matrix(const std::vector<std::vector<double>>& rows) {
    SvdMatrix matrix(int32_t(rows.size()), int32_t(rows[0].size()));
    // The result of SetRow is not looked at: a row whose length differs from the first one would
    // stay 0.
    for (size_t i = 0; i < rows.size(); ++i) matrix.SetRow(int32_t(i), rows[i]);
    return matrix;
}

void expectNear(const SvdMatrix& a, const SvdMatrix& b, double tolerance) {
    // A failed ASSERT leaves only this helper, before entries outside the smaller matrix could be
    // read; the calling test goes on.
    ASSERT_EQ(a.GetHeight(), b.GetHeight());
    ASSERT_EQ(a.GetWidth(), b.GetWidth());
    for (int32_t i = 0; i < a.GetHeight(); ++i)
        for (int32_t j = 0; j < a.GetWidth(); ++j) EXPECT_NEAR(a(i, j), b(i, j), tolerance) << i << ' ' << j;
}

}

TEST(Svd, FactorsGiveTheMatrixBack) {
    std::mt19937 random(5);
    // One negative value, an unsorted diagonal, equal singular values, rank 1, rank 0, and zeros
    // on the whole diagonal. The random sizes below add tall, wide and square matrices.
    std::vector<SvdMatrix> cases = {matrix({{-3}}),           matrix({{1, 0, 0}, {0, 3, 0}, {0, 0, 2}}),
                                    matrix({{2, 0}, {0, 2}}), matrix({{1, 2}, {2, 4}, {3, 6}}),
                                    matrix({{0, 0}, {0, 0}}), matrix({{0, 1, 0}, {0, 0, 1}, {0, 0, 0}})};
    for (const auto& [rows, columns] : {std::pair(3, 3), {8, 5}, {4, 7}, {20, 20}}) {
        SvdMatrix& a = cases.emplace_back(rows, columns);
        for (int32_t i = 0; i < rows; ++i)
            for (int32_t j = 0; j < columns; ++j) a(i, j) = double(random() % 2000) / 100 - 10;
    }
    for (const SvdMatrix& a : cases) {
        SCOPED_TRACE(testing::Message() << a.GetHeight() << " x " << a.GetWidth());
        SvdMatrix u, v;
        std::vector<double> w;
        ASSERT_TRUE(Svd().Decompose(a, u, w, v, true));
        // All three start as zeros and are summed up over k. u is checked only through the
        // product, because the seven columns of length 4 from the 4 x 7 case cannot all be
        // orthonormal.
        SvdMatrix product(a.GetHeight(), a.GetWidth()), square(a.GetWidth(), a.GetWidth()), identity(a.GetWidth(), a.GetWidth());
        for (int32_t k = 0; k < a.GetWidth(); ++k) {
            EXPECT_GE(w[size_t(k)], 0);
            if (k > 0) { EXPECT_LE(w[size_t(k)], w[size_t(k) - 1]); }
            identity(k, k) = 1;
            for (int32_t j = 0; j < a.GetWidth(); ++j) {
                for (int32_t i = 0; i < a.GetHeight(); ++i) product(i, j) += u(i, k) * w[size_t(k)] * v(j, k);
                for (int32_t i = 0; i < a.GetWidth(); ++i) square(i, j) += v(i, k) * v(j, k);
            }
        }
        expectNear(product, a, 1e-9);
        expectNear(square, identity, 1e-12);
    }
    SvdMatrix u, v;
    std::vector<double> w;
    // The NaN spreads through the bidiagonal form and is not negligible there, so the iteration
    // runs into its limit.
    EXPECT_FALSE(Svd().Decompose(matrix({{std::nan(""), 1}, {1, 2}}), u, w, v, true));
}

TEST(Svd, PseudoInverseDropsWhatIsNearlyNothing) {
    SvdMatrix inverse;
    ASSERT_TRUE(Svd().PseudoInvert(matrix({{2, 0}, {0, 0.00005}, {0, 0}}), inverse));
    expectNear(inverse, matrix({{0.5, 0, 0}, {0, 0, 0}}), 1e-12);
    // Exactly on the limit, the value is still inverted.
    ASSERT_TRUE(Svd().PseudoInvert(matrix({{0.0001}}), inverse));
    EXPECT_DOUBLE_EQ(inverse(0, 0), 1e4);
}

TEST(SvdMatrix, RowsAndColumns) {
    SvdMatrix a = matrix({{1, 2, 3}, {4, 5, 6}});
    std::vector<double> values;
    EXPECT_TRUE(a.GetCol(2, values));
    EXPECT_EQ(values, (std::vector<double>{3, 6}));
    EXPECT_FALSE(a.GetCol(3, values));
    EXPECT_FALSE(a.SetRow(0, {1, 2}));
    EXPECT_EQ(a * std::vector<double>({1, 0, 2}), (std::vector<double>{7, 16}));
    EXPECT_TRUE((a * std::vector<double>({1, 0})).empty());
    EXPECT_TRUE(a.Transpose() == matrix({{1, 4}, {2, 5}, {3, 6}}));
    a.Resize(2, 3);
    EXPECT_EQ(a(1, 2), 6) << "the same size";
    a(0, 0) = std::nan("");
    EXPECT_TRUE(a != a);
    // A new size clears everything, even entries that exist in both sizes.
    a.Resize(3, 3);
    EXPECT_EQ(a(1, 2), 0);
}

TEST(RawPixelHelper, HoldsTheCachesOfAllBands) {
    const auto dataset = testing_support::makeDataset({.bands = 2});
    const auto bands = testing_support::need<IRasterBandCollection>(dataset);
    // Counts relative to a first reading, so the test does not depend on references that exist
    // before the helper.
    const auto references = [&](int32_t band) {
        ComPtr<IRasterBand> item;
        int32_t count = -1;
        testing_support::check(bands->Item(band, &item));
        testing_support::check(testing_support::need<IRawPixels>(item)->get_NumCacheRefs(&count));
        return count;
    };
    const int32_t before = references(1);
    {
        const RawPixelHelper helper(bands.get());
        EXPECT_EQ(references(0), before + 1);
        EXPECT_EQ(references(1), before + 1);
    }
    EXPECT_EQ(references(1), before);
    const RawPixelHelper none(nullptr);
}

}
