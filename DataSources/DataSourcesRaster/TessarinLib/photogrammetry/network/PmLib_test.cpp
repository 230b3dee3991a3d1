/*
 * Checks the routines of PmLib.h against inputs whose answers are known beforehand: equation
 * solvers, plane transforms with blunder detection, ray intersection, image matching, rational
 * polynomials and satellite ray corrections. Most tests build data from a chosen solution, run the
 * routine and compare within a tolerance, and many then probe the return codes for degenerate
 * input. The tests share no state, and their random data comes from fixed seeds. In the first
 * solver test the order of calls matters, because the routines overwrite their arrays and two of
 * the inverses start from the factors left there.
 */
#include <gtest/gtest.h>
#include <cmath>
#include <random>
#include "photogrammetry/network/PmLib.h"

inline namespace tessarin {

namespace {

std::vector<double> positiveDefinite(int n) {  // full storage; the lower triangle holds a marker value that must not change
    std::mt19937 random(7);
    std::uniform_real_distribution<double> values(-1, 1);
    std::vector<double> factor(n * n), matrix(n * n, -777.0);
    for (double& value : factor) value = values(random);
    for (int i = 0; i < n; ++i)
        for (int j = i; j < n; ++j) {
            // A factor times its transpose has no negative eigenvalue, and n on the diagonal lifts
            // every eigenvalue to at least n. The matrix is therefore well conditioned, which the
            // tight tolerances below depend on.
            matrix[i * n + j] = i == j ? n : 0;
            for (int k = 0; k < n; ++k) matrix[i * n + j] += factor[i * n + k] * factor[j * n + k];
        }
    return matrix;
}

TEST(EquationSolvers, SolveAndInvertInEveryStorage) {
    constexpr int n = 8;
    const std::vector<double> matrix = positiveDefinite(n);
    // Reads the upper triangle for either order of the indices, so the marker -777 never enters
    // the expected values.
    const auto a = [&](int i, int j) { return matrix[std::min(i, j) * n + std::max(i, j)]; };
    std::vector<double> x(n), b(n);
    for (int i = 0; i < n; ++i) x[i] = i - 2.5;
    for (int i = 0; i < n; ++i)
        for (int j = 0; j < n; ++j) b[i] += a(i, j) * x[j];

    std::vector<int> rows(n);
    std::vector<double> packed;
    for (int i = 0; i < n; ++i) {
        // Offsets are stored less i, so that element (i, j) is at rows[i] + j for j >= i. With n =
        // 8, row 1 begins at index 8 and rows[1] is 7, which puts (1, 1) at 7 + 1 = 8.
        rows[i] = int(packed.size()) - i;
        for (int j = i; j < n; ++j) packed.push_back(a(i, j));
    }
    // Every storage form gets its own copy of the matrix and of the right side, because
    // decomposition and solution work in place.
    std::vector<double> eight = matrix, any = matrix, band = packed, b8 = b, bn = b, bw = b;
    ASSERT_EQ(pmlibSymDecompose8(eight.data()), 0);
    ASSERT_EQ(pmlibSymSolution8(eight.data(), b8.data()), 0);
    ASSERT_EQ(pmlibSym1DimDecompose(n, any.data()), 0);
    ASSERT_EQ(pmlibSym1DimSolution(n, any.data(), bn.data()), 0);
    ASSERT_EQ(pmlibResolveWide(band.data(), rows.data(), n, 0, n), 0);
    ASSERT_EQ(pmlibSolutionWide(band.data(), rows.data(), n, 0, n, bw.data()), 0);
    for (int i = 0; i < n; ++i) {
        EXPECT_NEAR(b8[i], x[i], 1e-12);
        EXPECT_NEAR(bn[i], x[i], 1e-12);
        EXPECT_NEAR(bw[i], x[i], 1e-12);
    }
    // The inverse for size 8 starts from the matrix itself, so the factors are replaced first. The
    // other two inverses start from the factors that their decompositions left in any and band.
    eight = matrix;
    ASSERT_EQ(pmlibSymInverse8(eight.data()), 0);
    ASSERT_EQ(pmlibSym1DimInverseLD(n, any.data()), 0);
    ASSERT_EQ(pmlibInverldWide(band.data(), rows.data(), n, 0, n), 0);
    for (int i = 0; i < n; ++i)
        for (int j = i; j < n; ++j) {
            // Row i of the matrix times column j of the inverse must give the identity. The other
            // two storages are then compared with this verified inverse, and the lower triangles
            // must still hold the marker.
            double product = 0;
            for (int k = 0; k < n; ++k) product += a(i, k) * eight[std::min(k, j) * n + std::max(k, j)];
            EXPECT_NEAR(product, i == j, 1e-12);
            EXPECT_NEAR(any[i * n + j], eight[i * n + j], 1e-14);
            EXPECT_NEAR(band[rows[i] + j], eight[i * n + j], 1e-14);
            if (i != j) { EXPECT_EQ(eight[j * n + i], -777.0); EXPECT_EQ(any[j * n + i], -777.0); }
        }
}

TEST(EquationSolvers, SolveABandFromAnInnerRow) {
    constexpr int n = 5, width = 2, start = 1;
    std::vector<int> rows(n);
    // Full rows of n serve as band storage here, since only rows[i] + j matters. A width of 2
    // covers the diagonal and one neighbour.
    for (int i = 0; i < n; ++i) rows[i] = i * n;
    std::vector<double> matrix(n * n, 0.0);
    // Row 0 lies before the start row. The 99 here and in b[0] must survive both calls.
    matrix[0] = 99;
    for (int i = start; i < n; ++i) {
        matrix[i * n + i] = 4;
        if (i + 1 < n) matrix[i * n + i + 1] = 1;
    }
    // Row 1 sums to 4 + 1 = 5, rows 2 and 3 to 1 + 4 + 1 = 6, and row 4 to 1 + 4 = 5.
    double b[n]{99, 5, 6, 6, 5};  // the solution is 1 everywhere
    ASSERT_EQ(pmlibResolveWide(matrix.data(), rows.data(), width, start, n), 0);
    ASSERT_EQ(pmlibSolutionWide(matrix.data(), rows.data(), width, start, n, b), 0);
    EXPECT_EQ(matrix[0], 99);
    EXPECT_EQ(b[0], 99);
    for (int i = start; i < n; ++i) EXPECT_NEAR(b[i], 1, 1e-15);
}

TEST(PlaneTransforms, AffineFits) {
    double c[6];
    double pair[4]{0, 0, 1, 0}, onto[4]{10, 20, 10, 22};
    EXPECT_EQ(pmlibAffineFunction(2, pair, onto, c), 0.0);
    // Two points leave an affine transform undetermined, and the expected result is a mirrored
    // similarity: x' = 10 + 2y and y' = 20 + 2x. Its determinant is 0 * 0 - 2 * 2 = -4, and it
    // takes (1, 0) to (10, 22).
    const double mirrored[6]{10, 0, 2, 20, 2, 0};
    for (int i = 0; i < 6; ++i) EXPECT_NEAR(c[i], mirrored[i], 1e-12);

    // One corner moves by 0.4 in x. The best affine fit spreads this as 0.1 over the four corners,
    // so the squares sum to 0.04, and the root of 0.04 / 8 coordinates is 0.0707107.
    double square[8]{0, 0, 1, 0, 1, 1, 0, 1}, moved[8]{0, 0, 1, 0, 1.4, 1, 0, 1};
    EXPECT_NEAR(pmlibAffineFunction(4, square, moved, c), 0.0707107, 1e-7);

    // Large northings with a spread of a few hundred units would lose digits in normal equations
    // formed from raw coordinates. The fit has to stay within 1e-6 for each of them.
    for (const double northing : {0.0, 500000.0, 4200000.0, 9000000.0}) {
        double from[10], to[10];
        for (int i = 0; i < 5; ++i) {
            const double x = from[2 * i] = 500000 + 40 * i, y = from[2 * i + 1] = northing + 30 * i * i;
            to[2 * i] = 7 + 0.5 * (x - 500000) - 0.1 * (y - northing);
            to[2 * i + 1] = 9 + 0.2 * (x - 500000) - 0.5 * (y - northing);
        }
        EXPECT_LT(pmlibAffineFunction(5, from, to, c), 1e-6) << northing;
        EXPECT_NEAR(c[0] + c[1] * from[8] + c[2] * from[9], to[8], 1e-6) << northing;
        // All points now lie on one line, so no affine transform is determined. The result must be
        // -2 even where a large northing rounds the points slightly off that line.
        for (int i = 0; i < 5; ++i) from[2 * i + 1] = northing + 0.3 * i;
        EXPECT_EQ(pmlibAffineFunction(5, from, to, c), -2.0) << northing;
    }

    double line[6]{0, 0, 1, 1, 2, 2}, one[4]{3, 3, 3, 3}, kept[6]{1, 2, 3, 4, 5, 6};
    EXPECT_EQ(pmlibAffineFunction(3, line, square, kept), -2.0);
    EXPECT_EQ(pmlibAffineFunction(2, one, onto, kept), -2.0);
    // A failed fit must leave the caller's coefficients alone.
    EXPECT_EQ(kept[5], 6);
    double similarity[4];
    EXPECT_EQ(pmlibGeneralSimilarity(2, one, onto, similarity, 0), 1);
}

TEST(PlaneTransforms, SimilarityFindsItsBlunder) {
    const double source[12]{0, 0, 100, 0, 100, 100, 0, 100, 50, 50, 50, 0};
    double target[12], weights[6]{0.2, 1, 1, 1, 1, 1}, sigma;
    for (int i = 0; i < 12; ++i) target[i] = 2 * source[i] + (i % 2 ? -5 : 10);
    EXPECT_EQ(pmlibSimilarBlundStd(6, source, target, weights, &sigma), 0);
    EXPECT_LT(sigma, 0.001);  // and a number: rounding must not take the sum of squares below 0

    // Index 8 is the x of the fifth point. The weights are input and output, so the first one is
    // set again before the second call, which must bring the displaced point to 0.
    target[8] += 60;
    weights[0] = 0.2;
    EXPECT_EQ(pmlibSimilarBlundStd(6, source, target, weights, &sigma), 1);
    EXPECT_NEAR(sigma, 23.04258, 1e-5);
    const double expected[6]{0.6, 1, 1, 1, 0, 1};
    for (int i = 0; i < 6; ++i) EXPECT_EQ(weights[i], expected[i]);
}

TEST(PlaneTransforms, EpipolarMatrixFindsItsBlunders) {
    std::mt19937 random(3);
    std::uniform_real_distribution<double> coordinate(0, 1000), depth(4, 9);
    std::vector<EpipoPointPair> pairs(60);
    for (EpipoPointPair& pair : pairs) {  // cameras side by side, the second turned a little
        // The shift along x depends on depth and y stays equal, so before the turn by 0.02
        // matching points lie on the same horizontal line.
        const double x = coordinate(random), y = coordinate(random), shift = 900 / depth(random);
        pair = {0, x, y, (x - shift) * std::cos(0.02) - y * std::sin(0.02), (x - shift) * std::sin(0.02) + y * std::cos(0.02)};
    }
    // The epipolar lines run almost along x, so a move of 80 in y takes these two points well off
    // their lines.
    for (int i : {5, 17}) pairs[i].y2 += 80;
    double parameters[10], sigma;
    ASSERT_EQ(pmlibEpipoBlundStd(60, &pairs, parameters, 0, 0, &sigma), 0);
    EXPECT_LT(sigma, 0.01);
    for (size_t i = 0; i < pairs.size(); ++i) EXPECT_EQ(pairs[i].isBlunder, i == 5 || i == 17) << i;
    const EpipoPointPair& p = pairs[30];
    const double first[3]{p.x1, p.y1, 1}, second[3]{p.x2, p.y2, 1};
    double zero = 0;
    // The first nine parameters form a matrix by rows, with the first image's point on the left
    // and the second's on the right. The product is 0 for a matching pair.
    for (int i = 0; i < 3; ++i) for (int j = 0; j < 3; ++j) zero += first[i] * parameters[3 * i + j] * second[j];
    EXPECT_NEAR(zero, 0, 1e-6);

    EXPECT_EQ(pmlibEpipoBlundStd(60, &pairs, nullptr, 0, 0, &sigma), 2);
    EXPECT_EQ(sigma, -1.0);
    EXPECT_EQ(pmlibEpipoBlundStd(9, &pairs, parameters, 0, 1, &sigma), 1);
    // Eight pairs fix the matrix up to its scale and leave no redundancy, so sigma is exactly 0.
    EXPECT_EQ(pmlibEpipoBlundStd(8, &pairs, parameters, 0, 0, &sigma), 0);
    EXPECT_EQ(sigma, 0.0);
}

TEST(PlaneTransforms, RaysMeet) {
    // Each ray is given by two points on it. The second has x = 2 and z = 1 throughout.
    const double first[6]{1, 0, 0, 0, 0, 0}, second[6]{2, 1, 1, 2, 2, 1};  // one along x, one along y a unit above
    double point[3];
    EXPECT_EQ(pmlibSpaceRayIntersection(first, second, point), 0);
    // The rays pass at (2, 0, 0) and (2, 0, 1), and the result is the midpoint. A ray paired with
    // itself has no single nearest point and returns 1.
    EXPECT_NEAR(point[0], 2, 1e-15);  EXPECT_NEAR(point[1], 0, 1e-15);  EXPECT_NEAR(point[2], 0.5, 1e-15);
    EXPECT_EQ(pmlibSpaceRayIntersection(first, first, point), 1);
}

TEST(PointMatching, FindsAShiftedPoint) {
    constexpr int size = 200;
    const auto pattern = [](int x, int y) { return uint8_t((x * x / 7 + 3 * y + x * y / 11 + y * y / 5) % 128 + 40); };
    std::vector<uint8_t> first(size * size), second(size * size);
    // The second image at (x, y) shows what the first has at (x + 6, y + 3), so the point (100,
    // 100) is found at (94, 97).
    for (int y = 0; y < size; ++y)
        for (int x = 0; x < size; ++x) { first[y * size + x] = pattern(x, y); second[y * size + x] = pattern(x + 6, y + 3); }
    const std::vector<uint8_t> before = first;
    double x = 100, y = 100;
    // The score is truncated to a whole number, so rounding can turn a perfect correlation into
    // 99.
    EXPECT_GE(pmlibSPtMatch(first.data(), size, size, second.data(), size, size, 100, 100, &x, &y), 99);
    EXPECT_NEAR(x, 94, 0.5);
    EXPECT_NEAR(y, 97, 0.5);
    EXPECT_EQ(first, before);
    x = y = 100;
    // A point 5 pixels from the left edge is inside the margin of 6, so the score is 0 and the
    // starting position stays.
    EXPECT_EQ(pmlibSPtMatch(first.data(), size, size, second.data(), size, size, 5, 100, &x, &y), 0);
    EXPECT_EQ(x, 100);
}

TEST(RationalPolynomials, FitsAffineImages) {
    std::vector<double> ground, image;
    // The grid has 4 * 5 * 5 = 100 points, exactly the minimum that the fit accepts, so a count of
    // 99 is refused below.
    for (int h = 0; h < 4; ++h)
        for (int y = 0; y < 5; ++y)
            for (int x = 0; x < 5; ++x) {
                ground.insert(ground.end(), {10 + 0.1 * x, 50 + 0.1 * y, 100.0 * h});
                image.insert(image.end(), {1000.0 * x + 2 * h, 2000 - 900.0 * y + h});
            }
    double rpc[90], rms;
    EXPECT_TRUE(pmlibFitRPC(ground.data(), image.data(), 100, &rms, rpc));
    EXPECT_LT(rms, 0.1);
    EXPECT_FALSE(pmlibFitRPC(ground.data(), image.data(), 99, &rms, rpc));
    // With every height equal the height scale would be 0, and the fit must refuse it.
    for (size_t i = 2; i < ground.size(); i += 3) ground[i] = 5;
    EXPECT_FALSE(pmlibFitRPC(ground.data(), image.data(), 100, &rms, rpc));
}

TEST(RationalPolynomials, InvertsAModel) {
    double forward[90]{5000, 6000, 30, 110, 500, 5000, 6000, 0.08, 0.1, 500}, reverse[90], rms;
    // Within a block of 20, index 1 is longitude, 2 latitude, 3 height, 11 longitude cubed and 15
    // latitude cubed.
    forward[10 + 2] = -0.98;  forward[10 + 1] = 0.02;  forward[10 + 3] = 0.01;  forward[10 + 15] = 0.001;
    forward[50 + 1] = 0.97;  forward[50 + 2] = 0.03;  forward[50 + 3] = -0.01;  forward[50 + 11] = 0.001;
    forward[30] = forward[70] = 1;
    ASSERT_TRUE(ComputeReverseRPC(forward, &rms, reverse));
    EXPECT_LT(rms, 1e-6);
    EXPECT_NEAR(reverse[0], 30, 1e-12);
    EXPECT_NEAR(reverse[1], 110, 1e-12);
    // The sampling grid reaches 6 * 0.165 = 0.99 of the forward range, so the latitude scale is
    // 0.08 * 0.99 = 0.0792. In the reverse model latitude takes the line slots and longitude the
    // sample slots.
    EXPECT_NEAR(reverse[5], 0.0792, 1e-12);
    EXPECT_NEAR(reverse[6], 0.099, 1e-12);
    // The sample denominator is now 0 everywhere, so the quotients are not finite.
    forward[70] = 0;
    EXPECT_FALSE(ComputeReverseRPC(forward, &rms, reverse));
}

TEST(SatelliteRays, Corrections) {
    const double position[3]{7e6, 0, 0}, velocity[3]{0, 7500, 0}, down[3]{-2, 0, 0};
    double out[3];
    satFortSpeedAberratCorrectVect(position, velocity, down, out);
    EXPECT_NEAR(out[0], -0.99999999968, 1e-11);
    // Most of this is 7500 divided by the speed of light, about 2.50e-5, against the direction of
    // flight. The input has length 2 and the result length 1.
    EXPECT_NEAR(out[1], -2.5170304e-5, 1e-12);

    std::mt19937 random(1);
    std::uniform_real_distribution<double> coordinate(-7e6, 7e6);
    for (int i = 0; i < 100; ++i) {  // a nadir look is unchanged
        const double place[3]{coordinate(random), coordinate(random), coordinate(random)}, nadir[3]{-place[0], -place[1], -place[2]};
        SatAtmosphereCorrectVector(place, nadir, out, i % 2);
        for (int k = 0; k < 3; ++k) EXPECT_NEAR(out[k], nadir[k] / getDisVector(place, 3), 1e-9);
    }
    double weights[4];
    EXPECT_TRUE(getEqualInterLagrangeCoef(2.5, 1, 1, 4, weights));
    EXPECT_NEAR(weights[0] + weights[1] + weights[2] + weights[3], 1, 1e-14);
    // Four nodes reproduce a cubic exactly. Measured from the first node they lie at 0, 1, 2 and
    // 3, and the position 2.5 at 1.5, so the cubes must combine to 3.375.
    EXPECT_NEAR(weights[1] + 8 * weights[2] + 27 * weights[3], 1.5 * 1.5 * 1.5, 1e-14);
}

}

}
