/*
 * Fits and inverts small geometric models: rotations, 3 by 3 matrices, similarities and affine
 * functions of the plane, the epipolar relation of two images, and the point nearest to two rays.
 * The functions keep no state and hand results back through the caller's arrays. fitPlanes serves
 * both the affine fit and the starting angle of the epipolar fit, and the two-point affine case is
 * built on the similarity. Of the two searches for outliers, one fits once and sets weights to 0,
 * while the other reweights and fits again until its deviation settles.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <new>
#include <utility>
#include "photogrammetry/network/PmLib.h"

inline namespace tessarin {

namespace {

double dot(const double a[3], const double b[3]) { return a[0] * b[0] + a[1] * b[1] + a[2] * b[2]; }

struct Similarity { double a, b, c, d; };  // X = a + c x - d y, Y = b + d x + c y

double distance(const Similarity& fit, const double* source, const double* target) {
    return std::hypot(fit.a + fit.c * source[0] - fit.d * source[1] - target[0], fit.b + fit.d * source[0] + fit.c * source[1] - target[1]);
}

// Fits two planes c0 + c1 x + c2 y to values by least squares; false if the points are on a line.
template <class Row> bool fitPlanes(int n, Row row, double first[3], double second[3]) {
    double x, y, u, v, mean[4]{}, xx = 0, xy = 0, yy = 0, xu = 0, yu = 0, xv = 0, yv = 0;
    for (int i = 0; i < n; ++i) {
        row(i, x, y, u, v);
        mean[0] += x / n;  mean[1] += y / n;  mean[2] += u / n;  mean[3] += v / n;
    }
    for (int i = 0; i < n; ++i) {
        row(i, x, y, u, v);
        x -= mean[0];  y -= mean[1];  u -= mean[2];  v -= mean[3];  // with a distant origin, the sums would lose precision
        xx += x * x;  xy += x * y;  yy += y * y;
        xu += x * u;  yu += y * u;  xv += x * v;  yv += y * v;
    }
    const double determinant = xx * yy - xy * xy;
    // Comparing with the squared sum of xx and yy makes the test independent of the units. For a
    // narrow strip of points the limit is reached when its width is about 1e-7 of its length.
    // Identical points give 0 <= 0 and are refused too.
    if (determinant <= 1e-14 * (xx + yy) * (xx + yy)) return false;  // because of rounding, it is seldom exactly 0
    first[1] = (yy * xu - xy * yu) / determinant;  first[2] = (xx * yu - xy * xu) / determinant;
    second[1] = (yy * xv - xy * yv) / determinant;  second[2] = (xx * yv - xy * xv) / determinant;
    // The planes were fitted to centred values; this moves their constants back to the original
    // origin.
    first[0] = mean[2] - first[1] * mean[0] - first[2] * mean[1];
    second[0] = mean[3] - second[1] * mean[0] - second[2] * mean[1];
    return true;
}

}

void pmlibRotateMatrix(const double angles[3], double r[9], int16_t mode) {
    const double sk = std::sin(angles[2]), ck = std::cos(angles[2]);
    // Mode 0 takes omega from angles[0] and phi from angles[1]; the other modes swap them. Any
    // value except 0 and 2 acts like mode 1. With mode 0 and only kappa = 90 degrees, the rows are
    // about (0, -1, 0), (1, 0, 0) and (0, 0, 1).
    if (mode == 0) {
        const double so = std::sin(angles[0]), co = std::cos(angles[0]), sp = std::sin(angles[1]), cp = std::cos(angles[1]);
        r[0] = cp * ck;  r[1] = -cp * sk;  r[2] = sp;
        r[3] = co * sk + so * sp * ck;  r[4] = co * ck - so * sp * sk;  r[5] = -so * cp;
        r[8] = co * cp;
    } else {
        const double sp = mode == 2 ? -std::sin(angles[0]) : std::sin(angles[0]), cp = std::cos(angles[0]);
        const double so = std::sin(angles[1]), co = std::cos(angles[1]);
        r[0] = so * sp * sk + ck * cp;  r[1] = so * sp * ck - sk * cp;  r[2] = co * sp;
        r[3] = sk * co;  r[4] = ck * co;  r[5] = -so;
        r[8] = co * cp;
    }
    // The rest of the third row is the cross product of the first two, so both branches must have
    // filled r[0] to r[5] before this point.
    r[6] = r[1] * r[5] - r[2] * r[4];
    r[7] = r[2] * r[3] - r[5] * r[0];
}

int16_t pmlibCom3x3_Reverse(double m[9]) {
    // All cofactors are formed before `m` is overwritten. The first three, multiplied by the first
    // row of `m`, give the determinant.
    const double cofactors[9]{m[4] * m[8] - m[5] * m[7], m[5] * m[6] - m[3] * m[8], m[3] * m[7] - m[4] * m[6],
                              m[2] * m[7] - m[1] * m[8], m[0] * m[8] - m[2] * m[6], m[1] * m[6] - m[0] * m[7],
                              m[1] * m[5] - m[2] * m[4], m[2] * m[3] - m[0] * m[5], m[0] * m[4] - m[1] * m[3]};
    const double determinant = dot(m, cofactors);
    // Only a determinant of exactly 0 is refused, and `m` is then unchanged. A nearly singular
    // matrix still gets an inverse, with very large elements.
    if (determinant == 0.0) return 1;
    // The indices of the cofactors are swapped because the inverse is their transposed matrix
    // divided by the determinant.
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j) m[3 * i + j] = cofactors[3 * j + i] / determinant;
    return 0;
}

int16_t pmlibReverse3Symmetry(double m[9]) {
    // Reads only the diagonal and the upper triangle, but writes both halves of the inverse. The
    // other cofactors must also be formed before the first assignment to `m`.
    const double c00 = m[4] * m[8] - m[5] * m[5], c01 = m[2] * m[5] - m[1] * m[8], c02 = m[1] * m[5] - m[2] * m[4];
    const double determinant = m[0] * c00 + m[1] * c01 + m[2] * c02;
    if (determinant == 0.0) return 1;
    const double c11 = m[0] * m[8] - m[2] * m[2], c12 = m[1] * m[2] - m[0] * m[5], c22 = m[0] * m[4] - m[1] * m[1];
    m[0] = c00 / determinant;
    m[1] = m[3] = c01 / determinant;
    m[2] = m[6] = c02 / determinant;
    m[4] = c11 / determinant;
    m[5] = m[7] = c12 / determinant;
    m[8] = c22 / determinant;
    return 0;
}

// Angle and scale come from differences to the first point, the shift from the means. For source
// (0, 0), (1, 0) and target (0, 0), (0, 2) without mirroring, a = 0 and b = 2, so the angle is 90
// degrees, the scale 2 and the shift 0. When mirrored, the result describes the target with its y
// negated. `target` is only read.
int16_t pmlibGeneralSimilarity(int n, const double* source, double* target, double out[4], int mirror) {
    if (n < 2) return 1;
    const double sign = mirror < 0 ? -1 : 1;  // of y in the target
    double a = 0, b = 0, targetSquares = 0, sourceSquares = 0;
    // The sums start with the first point because the loop begins at the second.
    double sums[4]{source[0], source[1], target[0], sign * target[1]};
    for (int i = 1; i < n; ++i) {
        const double dx = source[2 * i] - source[0], dy = source[2 * i + 1] - source[1];
        const double dX = target[2 * i] - target[0], dY = sign * target[2 * i + 1] - sign * target[1];
        a += dx * dX + dy * dY;
        b += dx * dY - dy * dX;
        targetSquares += dX * dX + dY * dY;
        sourceSquares += dx * dx + dy * dy;
        sums[0] += source[2 * i];  sums[1] += source[2 * i + 1];
        sums[2] += target[2 * i];  sums[3] += sign * target[2 * i + 1];
    }
    if (sourceSquares == 0.0) return 1;  // all source points are identical
    for (double& sum : sums) sum *= 1.0 / n;
    // The scale is the ratio of the root sums of squared distances from the first point, so that
    // point has more influence than the others. If all target points are identical, scale and
    // angle are 0.
    const double angle = std::atan2(b, a), scale = std::sqrt(targetSquares / sourceSquares);
    out[0] = sums[2] - scale * (sums[0] * std::cos(angle) - sums[1] * std::sin(angle));
    out[1] = sums[3] - scale * (sums[1] * std::cos(angle) + sums[0] * std::sin(angle));
    out[2] = scale;
    out[3] = angle;
    return 0;
}

double pmlibAffineFunction(int n, const double* source, double* target, double coefficients[6]) {
    if (n < 2) return -1.0;
    if (n == 2) {
        double similarity[4];
        if (pmlibGeneralSimilarity(2, source, target, similarity, -1)) return -2.0;
        const double c = similarity[2] * std::cos(similarity[3]), s = similarity[2] * std::sin(similarity[3]);
        // Two points fix only four of the six coefficients, so a mirrored similarity supplies the
        // rest. It gives -Y = shift + s x + c y, hence the reversed signs in the second row.
        const double fit[6]{similarity[0], c, -s, -similarity[1], -s, -c};
        std::copy_n(fit, 6, coefficients);
        return 0.0;
    }
    double fit[6];
    if (!fitPlanes(n, [&](int i, double& x, double& y, double& u, double& v) {
            x = source[2 * i]; y = source[2 * i + 1]; u = target[2 * i]; v = target[2 * i + 1];
        }, fit, fit + 3)) return -2.0;
    std::copy_n(fit, 6, coefficients);
    // Three points determine the six coefficients completely, so no error is left to measure.
    if (n == 3) return 0.0;
    double squares = 0;
    for (int i = 0; i < n; ++i) {
        const double x = source[2 * i], y = source[2 * i + 1];
        const double vx = fit[0] + fit[1] * x + fit[2] * y - target[2 * i], vy = fit[3] + fit[4] * x + fit[5] * y - target[2 * i + 1];
        squares += vx * vx + vy * vy;
    }
    // The divisor counts coordinates, not points: four points that are each off by 1 in x and 0 in
    // y give sqrt(4 / 8), about 0.71.
    return std::sqrt(squares / (2.0 * n));
}

int16_t pmlibReverseAffine(double c[6]) {
    const double determinant = c[1] * c[5] - c[2] * c[4];
    if (determinant == 0.0) return 1;
    // Collected in a local array because each new coefficient needs several old ones. For X = 2 +
    // 4x, Y = 3 + y the determinant is 4, and the inverse is x = -0.5 + 0.25X, y = -3 + Y.
    const double inverse[6]{(c[2] * c[3] - c[5] * c[0]) / determinant, c[5] / determinant, -c[2] / determinant,
                            (c[4] * c[0] - c[1] * c[3]) / determinant, -c[4] / determinant, c[1] / determinant};
    std::copy_n(inverse, 6, c);
    return 0;
}

int16_t pmlibSimilarBlundStd(int n, const double* source, const double* target, double* weight, double* sigma) {
    if (n < 3) return 1;
    double normal[16]{}, right[4]{}, squares = 0;
    for (int i = 0; i < n; ++i) {
        // The raised weight is written back to the caller. A point with weight 0 from an earlier
        // call therefore takes part again with 0.6.
        const double w = weight[i] = std::max(weight[i], 0.6);
        const double x = source[2 * i], y = source[2 * i + 1], X = target[2 * i], Y = target[2 * i + 1];
        // The two equations of a point, for X and Y. The unknowns are in the order of Similarity,
        // which is built from the solution below.
        const double rows[2][4]{{1, 0, x, -y}, {0, 1, y, x}};
        for (int r = 0; r < 4; ++r) {
            for (int c = r; c < 4; ++c) normal[4 * r + c] += w * (rows[0][r] * rows[0][c] + rows[1][r] * rows[1][c]);
            right[r] += w * (rows[0][r] * X + rows[1][r] * Y);
        }
        squares += w * (X * X + Y * Y);
    }
    double solution[4];
    std::copy_n(right, 4, solution);
    pmlibSym1DimDecompose(4, normal);
    pmlibSym1DimSolution(4, normal, solution);
    double remainder = squares;
    // For a least squares solution, the weighted squares of the residuals equal the squares of the
    // observations minus right * solution, so no second pass over the points is needed.
    for (int r = 0; r < 4; ++r) remainder -= right[r] * solution[r];
    // Each point gives two equations and there are four unknowns, hence 2n - 4. At least three
    // points keep this above 0.
    const double deviation = std::sqrt(std::max(remainder, 0.0) / (2.0 * n - 4));  // rounding can make a perfect fit negative
    *sigma = deviation;
    if (deviation < 2.0) return 0;

    // The three worst points come first. Worse points after the 16th replace one of them without shifting the others.
    const Similarity fit{solution[0], solution[1], solution[2], solution[3]};
    std::array<std::pair<double, int>, 16> worstPoints;
    const int worstCount = std::min(n, 16);
    for (int i = 0; i < worstCount; ++i) worstPoints[i] = {distance(fit, source + 2 * i, target + 2 * i), i};
    for (int k = 0; k < 3; ++k)
        for (int i = k + 1; i < worstCount; ++i)
            if (worstPoints[i].first > worstPoints[k].first) std::swap(worstPoints[i], worstPoints[k]);
    for (int i = worstCount; i < n; ++i) {
        const double d = distance(fit, source + 2 * i, target + 2 * i);
        for (int k = 0; k < 3; ++k)
            if (d > worstPoints[k].first) { worstPoints[k] = {d, i}; break; }
    }
    // From here on the caller's sigma is the rejection limit, not the deviation: a deviation of 3
    // gives 7.2, 6 gives 10.8 and 12 gives 14.4.
    const double threshold = *sigma = deviation * (deviation > 10.0 ? 1.2 : deviation > 5.0 ? 1.8 : 2.4);
    const int minCounts[3]{0, 5, 7};  // there must be more points than this to reject the first, second and third
    int16_t rejected = 0;
    // With up to five points only the first candidate can be rejected, with six or seven also the
    // second, and from eight on all three.
    for (int k = 0; k < 3; ++k)
        if (n > minCounts[k] && worstPoints[k].first > threshold) { weight[worstPoints[k].second] = 0.0; ++rejected; }
    return rejected;
}

int16_t pmlibEpipoBlundStd(int n, std::vector<EpipoPointPair>* pairs, double parameters[10], int orientationMode, int singlePass,
                           double* sigma) {
    *sigma = -1.0;
    if (!pairs || pairs->size() < 8 || !parameters || n < 8 || size_t(n) > pairs->size()) return 2;
    if (singlePass && n < 10) return 1;
    EpipoPointPair* const list = pairs->data();

    // The approximate rotation between the images, from an affine fit around their centre.
    double cx = 0, cy = 0;
    // Half of the largest coordinate found in either image stands for the centre. The search
    // starts at 0, so negative coordinates have no effect.
    for (int i = 0; i < n; ++i) {
        cx = std::max({cx, list[i].x1, list[i].x2});
        cy = std::max({cy, list[i].y1, list[i].y2});
    }
    cx /= 2;  cy /= 2;
    // The zeros matter: if the pairs are on a line, fitPlanes leaves them as they are and the
    // angle becomes 0.
    double a[3]{}, b[3]{};
    fitPlanes(n, [&](int i, double& x, double& y, double& u, double& v) {
        x = list[i].x2 - cx; y = list[i].y2 - cy; u = list[i].x1 - cx; v = list[i].y1 - cy;
    }, a, b);
    const double alpha = std::atan2(-b[1], a[1]), beta = std::atan2(a[2], b[2]);
    // Both estimates describe the same rotation. Near a half turn their signs can differ: 3.1 and
    // -3.1 would average to 0, so the sizes are averaged and the sign of alpha is used, which
    // gives 3.1.
    const double angle = std::abs(alpha) > 2.0 ? std::copysign((std::abs(alpha) + std::abs(beta)) / 2, alpha) : (alpha + beta) / 2;
    parameters[9] = -angle;
    if (orientationMode == 0) {
        const double size = std::abs(angle);
        const int direction = size < 0.785398 || size > 2.3561940000000003 ? 1 : -1;
        // The larger shift tells how the images lie, but a rotation near a quarter turn exchanges
        // the axes. An angle of 0 with shifts of 100 in x and 5 in y gives side by side; the same
        // shifts at 90 degrees give the reverse.
        orientationMode = std::abs(a[0]) > std::abs(b[0]) ? direction : -direction;
    }
    const bool horizontal = orientationMode > 0;

    std::vector<double> weights;
    try { weights.assign(n, 1.0); } catch (const std::bad_alloc&) { return 3; }
    // The matrix is determined only up to a factor, so the coefficient of y2, or of x2 for images
    // one above the other, is fixed at 1. This leaves eight unknowns, with the difference of that
    // coordinate as the observation.
    const auto design = [&](const EpipoPointPair& p, double row[8]) {  // returns the observation
        const double values[8]{p.x1 * p.x2, p.x1 * p.y2, p.y1 * p.x2, p.y1 * p.y2, p.x1, p.y1, horizontal ? p.x2 : p.y2, 1};
        std::copy_n(values, 8, row);
        return horizontal ? p.y1 - p.y2 : p.x1 - p.x2;
    };
    double solution[8];
    const auto finish = [&](double deviation) -> int16_t {
        const double* const f = solution;
        // Reverses the arrangement made in `design`: the observation moves to the other side,
        // which subtracts 1 from the coefficient of y1 or x1. The result satisfies (x1, y1, 1) *
        // matrix * (x2, y2, 1) = 0 for a perfect pair.
        const double matrix[9]{f[0], f[1], horizontal ? f[4] : f[4] - 1.0, f[2], f[3], horizontal ? f[5] - 1.0 : f[5],
                               horizontal ? f[6] : 1.0, horizontal ? 1.0 : f[6], f[7]};
        std::copy_n(matrix, 9, parameters);
        *sigma = deviation;
        return 0;
    };

    double limit = 8.3, previousSigma = -1.0;
    for (int pass = 1;; ++pass) {
        double normal[64]{}, right[8]{}, squares = 0, row[8];
        for (int i = 0; i < n; ++i) {
            const double l = design(list[i], row), w = weights[i];
            for (int r = 0; r < 8; ++r) {
                for (int c = r; c < 8; ++c) normal[8 * r + c] += w * row[r] * row[c];
                right[r] += w * row[r] * l;
            }
            squares += w * l * l;
        }
        // On failure the matrix part of `parameters` is not written, though the angle already is.
        // sigma is that of the last complete pass, or -1 if there was none.
        if (pmlibSymInverse8(normal)) { *sigma = previousSigma; return 3; }
        // The products below read whole rows, so the upper triangle of the inverse is copied to
        // the lower one.
        for (int r = 0; r < 8; ++r)
            for (int c = 0; c < r; ++c) normal[8 * r + c] = normal[8 * c + r];
        double remainder = squares;
        for (int r = 0; r < 8; ++r) {
            solution[r] = 0;
            for (int c = 0; c < 8; ++c) solution[r] += normal[8 * r + c] * right[c];
        }
        for (int r = 0; r < 8; ++r) remainder -= right[r] * solution[r];
        // Eight pairs fit the eight unknowns without redundancy. Returning here also avoids the
        // division by n - 8.
        if (n == 8) return finish(0.0);

        const double deviation = std::max(1e-8, std::sqrt(std::abs(remainder) / (n - 8)));
        if (singlePass) return finish(deviation);
        bool stop = pass == 12;
        // The first time the deviation settles, the fit ends only if it is below 0.5. Otherwise
        // the limit drops to 6.5 and the passes go on until it settles again, or until pass 12.
        if (!stop && pass >= 5 && std::abs(deviation - previousSigma) < 0.02) {
            stop = deviation < 0.5 || limit == 6.5;
            limit = 6.5;
        }
        if (stop) {
            // The flags are written only on this path. A single pass, exactly eight pairs, too few
            // good pairs or an error leave them as the caller set them.
            for (int i = 0; i < n; ++i) list[i].isBlunder = weights[i] < 1.0;
            return finish(deviation);
        }

        int goodCount = 0;
        for (int i = 0; i < n; ++i) {
            const double l = design(list[i], row);
            double v = -l, q = 0;
            for (int r = 0; r < 8; ++r) {
                v += row[r] * solution[r];
                for (int c = 0; c < 8; ++c) q += row[r] * normal[8 * r + c] * row[c];
            }
            // Share of the observation that the others can check. A pair that largely determines
            // the solution has a small residual anyway, so dividing by this share makes its error
            // visible.
            const double redundancy = std::max(1e-8, std::abs(1 - weights[i] * q));
            // The variance as it would be without this pair, so that a gross error does not hide
            // itself by enlarging the deviation.
            const double variance = std::max(1e-8, std::abs(remainder - weights[i] * v * v / redundancy) / (n - 9));
            const double test = v * v / (variance * redundancy);
            // Weights are set anew in each pass, so a pair can recover its full weight. A test
            // value of 9 gives about 0.002 in the first two passes and 0.26 later, since the
            // exponent falls from 2.2 to 1.5.
            if (test < limit) { weights[i] = 1.0; ++goodCount; }
            else weights[i] = std::exp(-0.05 * std::pow(test, pass <= 2 ? 2.2 : 1.5));
        }
        // With fewer good pairs than unknowns, another pass would rest on suspect pairs, so the
        // present solution is kept.
        if (goodCount < 8) return finish(deviation);
        previousSigma = deviation;
    }
}

int16_t pmlibSpaceRayIntersection(const double ray1[6], const double ray2[6], double point[3]) {
    double d1[3], d2[3], baseline[3];
    for (int i = 0; i < 3; ++i) {
        // Each ray starts at its second point and is directed towards its first. It is treated as
        // an endless line, so t1 and t2 may be negative or above 1.
        d1[i] = ray1[i] - ray1[3 + i];
        d2[i] = ray2[i] - ray2[3 + i];
        baseline[i] = ray2[3 + i] - ray1[3 + i];
    }
    const double d11 = dot(d1, d1), d22 = dot(d2, d2), d12 = dot(d1, d2), w1 = dot(d1, baseline), w2 = dot(d2, baseline);
    const double determinant = d11 * d22 - d12 * d12;
    // This is also 0 if the two points of a ray coincide; `point` is then not written.
    if (determinant == 0.0) return 1;
    // The rays (1, 0, 0), (0, 0, 0) and (3, 1, 2), (3, 0, 2) give w1 = 3, w2 = 0 and a determinant
    // of 1, so t1 = 3 and t2 = 0. The closest points are (3, 0, 0) and (3, 0, 2), and the result
    // is (3, 0, 1).
    const double t1 = (d22 * w1 - d12 * w2) / determinant, t2 = (d12 * w1 - d11 * w2) / determinant;
    for (int i = 0; i < 3; ++i) point[i] = ((ray1[3 + i] + t1 * d1[i]) + (ray2[3 + i] + t2 * d2[i])) / 2;
    return 0;
}

}
