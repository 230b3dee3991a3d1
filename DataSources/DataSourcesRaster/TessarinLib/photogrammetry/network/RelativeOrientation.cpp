/*
 * Finds the relative pose of two images from the tie points they share. computeEssential drives
 * the other functions: for each sample of five pairs it turns the null space of the epipolar
 * equations into ten cubic constraints, reduces these to an action matrix and reads candidate
 * essential matrices from its real eigenvectors. Candidates are scored by how many pairs lie near
 * their epipolar lines, and the best of a round is split into two rotations and a direction, among
 * which choosePose decides. The steps hand over plain arrays and depend on common monomial orders,
 * so their index tables must change together.
 */
#include "photogrammetry/network/RelativeOrientation.h"
#include <algorithm>
#include <cmath>
#include <cfloat>
#include <numeric>
#include <opencv2/core.hpp>
#include "photogrammetry/network/FreeNetworkBuilder.h"
#include "photogrammetry/network/NormalEquations.h"

inline namespace tessarin {

// Monomials of the unknowns x, y, z. Quadratic: x2 y2 z2 xy xz yz x y z 1. Linear: x y z 1.
// Cubic: x3 y3 z3 x2y x2z xy2 y2z xz2 yz2 xyz x2 y2 z2 xy xz yz x y z 1.

void multiplyPolynomials(double product[20], const double quadratic[10], const double linear[4]) {
    // Entry [i][j] is the place of quadratic term i times linear term j in the cubic order above.
    // Row 3 is xy, so its column for z holds 9, the place of xyz. xz times y and yz times x land
    // there too, which is why products are added and not assigned.
    static constexpr uint8_t monomial[10][4]{{0, 3, 4, 10}, {5, 1, 6, 11}, {7, 8, 2, 12}, {3, 5, 9, 13}, {4, 9, 7, 14}, {9, 6, 8, 15},
                                             {10, 13, 14, 16}, {13, 11, 15, 17}, {14, 15, 12, 18}, {16, 17, 18, 19}};
    std::fill_n(product, 20, 0.0);
    for (int i = 0; i < 10; ++i)
        for (int j = 0; j < 4; ++j) product[monomial[i][j]] += quadratic[i] * linear[j];
}

namespace {

struct Linear { double c[4]; };
struct Quadratic {
    double c[10]{};
    // Adds to what is already held, so a sum of products is built by repeated calls. Both mixed
    // products of x and y go to index 3, the xy term.
    void add(const Linear& a, const Linear& b, double factor = 1) {
        static constexpr uint8_t monomial[4][4]{{0, 3, 4, 6}, {3, 1, 5, 7}, {4, 5, 2, 8}, {6, 7, 8, 9}};
        for (int i = 0; i < 4; ++i)
            for (int j = 0; j < 4; ++j) c[monomial[i][j]] += factor * a.c[i] * b.c[j];
    }
};

}

void buildFivePointConstraints(const double basis[36], double constraints[200]) {
    Linear e[3][3];
    for (int i = 0; i < 9; ++i) e[i / 3][i % 3] = {{basis[i], basis[9 + i], basis[18 + i], basis[27 + i]}};
    Quadratic square[3][3], half;  // E Et and half its trace
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j)
            for (int k = 0; k < 3; ++k) square[i][j].add(e[i][k], e[j][k]);
    // The half trace must be complete before the diagonal changes below, since it is computed from
    // those same elements.
    for (int i = 0; i < 10; ++i) half.c[i] = 0.5 * (square[0][0].c[i] + square[1][1].c[i] + square[2][2].c[i]);
    std::fill_n(constraints, 200, 0.0);
    double product[20];
    for (int i = 0; i < 3; ++i) for (int k = 0; k < 10; ++k) square[i][i].c[k] -= half.c[k];
    // E Et minus half its trace, times E, is zero for an essential matrix because its two non-zero
    // singular values are equal. Element (i, j) gives row 3 i + j, so element (1, 2) starts at
    // constraints[100].
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j)
            for (int k = 0; k < 3; ++k) {
                multiplyPolynomials(product, square[i][k].c, e[k][j].c);
                for (int m = 0; m < 20; ++m) constraints[20 * (3 * i + j) + m] += product[m];
            }
    for (int k = 0; k < 3; ++k) {  // the determinant, along the first row
        Quadratic minor;
        // The cyclic column indexes carry the cofactor sign: for k = 1 the minor is e[1][2]
        // e[2][0] - e[1][0] e[2][2], so no alternating factor is needed.
        minor.add(e[1][(k + 1) % 3], e[2][(k + 2) % 3]);
        minor.add(e[1][(k + 2) % 3], e[2][(k + 1) % 3], -1);
        multiplyPolynomials(product, minor.c, e[0][k].c);
        for (int m = 0; m < 20; ++m) constraints[180 + m] += product[m];
    }
}

void reduceConstraintMatrix(const double constraints[200], double reduced[100]) {
    // Puts the cubic monomials first, as x3 x2y xy2 y3 x2z xyz y2z xz2 yz2 z3, then x2 xy y2 xz yz
    // z2 x y z 1. buildActionMatrix selects its rows by these positions.
    static constexpr uint8_t order[20]{0, 3, 5, 1, 4, 9, 6, 7, 8, 2, 10, 13, 11, 14, 15, 12, 16, 17, 18, 19};
    double m[10][20];
    for (int i = 0; i < 10; ++i)
        for (int j = 0; j < 20; ++j) m[i][j] = constraints[20 * i + order[j]];
    for (int i = 0; i < 10; ++i) {
        const double pivot = m[i][i];
        // The negated test skips a NaN pivot as well as a tiny one; such a row is neither divided
        // nor subtracted from the rows below.
        if (!(std::abs(pivot) > 0.0001)) continue;
        for (int j = i; j < 20; ++j) m[i][j] /= pivot;
        for (int r = i + 1; r < 10; ++r) {
            const double factor = m[r][i];
            for (int j = i; j < 20; ++j) m[r][j] -= factor * m[i][j];
        }
    }
    for (int i = 9; i > 0; --i)
        for (int r = 0; r < i; ++r) {
            const double factor = m[r][i];
            for (int j = i; j < 20; ++j) m[r][j] -= factor * m[i][j];
        }
    for (int i = 0; i < 10; ++i) std::copy_n(m[i] + 10, 10, reduced + 10 * i);
}

// Multiplication by x on the basis x2 xy y2 xz yz z2 x y z 1, so an eigenvalue is a value of x.
// Six products are cubic, such as x times y2, and are replaced by the negated reduced row of that
// monomial, here row 2. The other four are basis elements themselves: x times z is xz, a one in
// row 8, column 3. Only the ones are written in rows 6 to 9, so action must be zero on entry.
void buildActionMatrix(const double reduced[100], double action[100]) {
    static constexpr int rows[6]{0, 1, 2, 4, 5, 7};
    for (int i = 0; i < 6; ++i)
        for (int j = 0; j < 10; ++j) action[10 * i + j] = -reduced[10 * rows[i] + j];
    action[60] = action[71] = action[83] = action[96] = 1;
}

// Gaussian elimination as a similarity transform: each row operation is paired with the inverse
// operation on the columns, which keeps the eigenvalues. Taking the largest element of the column
// as pivot keeps the factors at most 1 in size.
void reduceToHessenberg(double matrix[100]) {
    const auto a = [&](int i, int j) -> double& { return matrix[10 * i + j]; };
    for (int c = 0; c < 8; ++c) {
        int pivot = c + 1;
        for (int i = c + 2; i < 10; ++i) if (std::abs(a(i, c)) > std::abs(a(pivot, c))) pivot = i;
        const double value = a(pivot, c);
        // A column that is already zero needs no elimination, and dividing by its pivot would give
        // NaN.
        if (std::abs(value) + 1 == 1) continue;
        if (pivot != c + 1) {
            for (int j = c; j < 10; ++j) std::swap(a(pivot, j), a(c + 1, j));
            for (int i = 0; i < 10; ++i) std::swap(a(i, pivot), a(i, c + 1));
        }
        for (int i = c + 2; i < 10; ++i) {
            const double factor = a(i, c) / value;
            a(i, c) = 0;
            for (int j = c + 1; j < 10; ++j) a(i, j) -= factor * a(c + 1, j);
            for (int r = 0; r < 10; ++r) a(r, c + 1) += factor * a(r, i);
        }
    }
}

// Shifted QR iteration that works from the bottom of the matrix up and overwrites h. The active
// block runs from l, below the nearest negligible subdiagonal element, to n - 1. A block of one or
// two rows yields its eigenvalues directly and n shrinks; a larger one gets another sweep.
int hessenbergEigenvalues(double h[100], int n, double real[10], double imaginary[10], double tolerance, int limit) {
    const int stride = n;
    const auto a = [&](int i, int j) -> double& { return h[stride * i + j]; };
    int iterations = 0;
    while (n > 0) {
        int l = n - 1;
        while (l > 0 && std::abs(a(l, l - 1)) > tolerance * (std::abs(a(l - 1, l - 1)) + std::abs(a(l, l)))) --l;
        if (l == n - 1) {
            real[n - 1] = a(n - 1, n - 1);
            imaginary[n - 1] = 0;
            --n;
            iterations = 0;
            continue;
        }
        const double trace = a(n - 2, n - 2) + a(n - 1, n - 1),
                     determinant = a(n - 2, n - 2) * a(n - 1, n - 1) - a(n - 2, n - 1) * a(n - 1, n - 2);
        if (l == n - 2) {
            const double discriminant = trace * trace - 4 * determinant, root = std::sqrt(std::abs(discriminant));
            if (discriminant > 0) {
                // Adding numbers of equal sign gives the larger root without cancellation, and the
                // other follows from the product of the roots. Trace 5 and determinant 6 give 3,
                // then 6 / 3 = 2.
                real[n - 1] = (trace + (trace > 0 ? root : -root)) / 2;
                real[n - 2] = determinant / real[n - 1];
                imaginary[n - 1] = imaginary[n - 2] = 0;
            } else {
                // A double real root also comes here, with root = 0. Trace 2 and determinant 5
                // give root 4 and the pair 1 + 2i, 1 - 2i.
                real[n - 1] = real[n - 2] = trace / 2;
                imaginary[n - 1] = root / 2;
                imaginary[n - 2] = -root / 2;
            }
            n -= 2;
            iterations = 0;
            continue;
        }
        if (iterations++ >= limit) return -1;
        for (int j = l + 2; j < n; ++j) a(j, j - 2) = 0;
        for (int j = l + 3; j < n; ++j) a(j, j - 3) = 0;
        // A double shift: the first column of (H - s1)(H - s2), chased down by reflections of three rows (two at the end).
        for (int k = l; k < n - 1; ++k) {
            const int size = k < n - 2 ? 3 : 2;
            double v[3]{};
            if (k == l) {
                // The two shifts enter only through their sum and product, so a complex pair needs
                // no complex arithmetic. Row l + 2 exists because blocks of two rows were handled
                // above.
                v[0] = a(l, l) * (a(l, l) - trace) + a(l, l + 1) * a(l + 1, l) + determinant;
                v[1] = a(l + 1, l) * (a(l, l) + a(l + 1, l + 1) - trace);
                v[2] = a(l + 1, l) * a(l + 2, l + 1);
            } else for (int i = 0; i < size; ++i) v[i] = a(k + i, k - 1);
            // The sign of v[0] keeps the sum below from cancelling. For v = (3, 4, 0) norm is 5, v
            // becomes (8, 4, 0), and scale is 1 / 40, which is 2 over its squared length 80.
            const double norm = std::copysign(std::sqrt(v[0] * v[0] + v[1] * v[1] + v[2] * v[2]), v[0]);
            if (norm == 0) continue;
            if (k != l) { a(k, k - 1) = -norm; for (int i = 1; i < size; ++i) a(k + i, k - 1) = 0; }
            v[0] += norm;
            const double scale = 1 / (norm * v[0]);
            for (int j = k; j < n; ++j) {
                double t = 0;
                for (int i = 0; i < size; ++i) t += v[i] * a(k + i, j);
                t *= scale;
                for (int i = 0; i < size; ++i) a(k + i, j) -= t * v[i];
            }
            // From the right the reflection reaches row k + 3, where it creates elements that the
            // next k removes.
            for (int r = l; r <= std::min(k + 3, n - 1); ++r) {
                double t = 0;
                for (int i = 0; i < size; ++i) t += v[i] * a(r, k + i);
                t *= scale;
                for (int i = 0; i < size; ++i) a(r, k + i) -= t * v[i];
            }
        }
    }
    return 1;
}

// Solves (action - eigenvalue I) vector = 0 with the last component fixed at 1. The matrix is
// singular at an eigenvalue, so the last pivot is expected to vanish and be skipped; column 9 then
// remains, and its negation gives the other components.
void actionEigenvector(const double action[100], double eigenvalue, double vector[10]) {
    double m[10][10];
    std::copy_n(action, 100, m[0]);
    bool hasPivot[10];
    for (int i = 0; i < 10; ++i) m[i][i] -= eigenvalue;
    for (int i = 0; i < 10; ++i) {
        const double pivot = m[i][i];
        if (!(hasPivot[i] = std::abs(pivot) > 0.001)) continue;
        for (int j = i; j < 10; ++j) m[i][j] /= pivot;
        for (int r = i + 1; r < 10; ++r) {
            const double factor = m[r][i];
            for (int j = i; j < 10; ++j) m[r][j] -= factor * m[i][j];
        }
    }
    for (int i = 9; i > 0; --i) {
        if (!hasPivot[i]) continue;
        for (int r = 0; r < i; ++r) {
            const double factor = m[r][i];
            for (int j = i; j < 10; ++j) m[r][j] -= factor * m[i][j];
        }
    }
    for (int i = 0; i < 9; ++i) vector[i] = -m[i][9];
    vector[9] = 1;
}

int solveActionMatrix(const double action[100], const double basis[36], int& count, double candidates[90]) {
    double matrix[100], real[10], imaginary[10];
    // The reduction overwrites its input, while actionEigenvector needs the original matrix.
    std::copy_n(action, 100, matrix);
    reduceToHessenberg(matrix);
    if (hessenbergEigenvalues(matrix, 10, real, imaginary, 1e-6, 60) < 0) return -1;
    count = 0;
    for (int i = 0; i < 10; ++i) {
        // Only real eigenvalues give real matrices. There are at most ten, which is what
        // candidates has room for.
        if (!(std::abs(imaginary[i]) < 1e-9)) continue;
        double u[10];
        actionEigenvector(action, real[i], u);
        double* const e = candidates + 9 * count++;
        double largest = DBL_MIN;
        for (int k = 0; k < 9; ++k) {
            // Places 6 to 9 of the eigenvector belong to x, y, z and 1, so dividing by u[9]
            // removes its arbitrary scale.
            e[k] = u[6] / u[9] * basis[k] + u[7] / u[9] * basis[9 + k] + u[8] / u[9] * basis[18 + k] + basis[27 + k];
            largest = std::max(largest, std::abs(e[k]));
        }
        for (int k = 0; k < 9; ++k) e[k] /= largest;
    }
    return 1;
}

void decomposeEssential(const double essential[9], double rotation1[9], double rotation2[9], double translation[3]) {
    const cv::SVD svd(cv::Mat(3, 3, CV_64F, const_cast<double*>(essential)));
    const cv::Matx33d u = svd.u, vt = svd.vt, quarter(0, -1, 0, 1, 0, 0, 0, 0, 1);
    cv::Matx33d r1 = u * quarter * vt, r2 = u * quarter.t() * vt;
    // Negating a 3 by 3 matrix flips the sign of its determinant, which turns a reflection into a
    // rotation. This is allowed because E and -E describe the same geometry.
    if (cv::determinant(r1) < 0) r1 = -r1;
    if (cv::determinant(r2) < 0) r2 = -r2;
    std::copy_n(r1.val, 9, rotation1);
    std::copy_n(r2.val, 9, rotation2);
    for (int i = 0; i < 3; ++i) translation[i] = u(i, 2);
}

bool choosePose(int n, const Obs* a, double focalA, const Obs* b, double focalB, const double rotation1[9], const double rotation2[9],
                const double t[3], double rotation[9], double chosenTranslation[3]) {
    for (const double* r : {rotation1, rotation2}) {
        int frontA = 0, frontB = 0, behindA = 0, behindB = 0;
        for (int i = 0; i < n; ++i) {
            const double xa = a[i].x, ya = a[i].y, xb = b[i].x, yb = b[i].y;
            // Each image coordinate gives one linear equation in the point: xa = focalA X / Z
            // becomes focalA X - xa Z = 0. The second image does the same with r X + t, its
            // translation moved to the right side.
            const double rows[4][3]{{focalA, 0, -xa},
                                    {0, focalA, -ya},
                                    {focalB * r[0] - xb * r[6], focalB * r[1] - xb * r[7], focalB * r[2] - xb * r[8]},
                                    {focalB * r[3] - yb * r[6], focalB * r[4] - yb * r[7], focalB * r[5] - yb * r[8]}};
            const double values[4]{0, 0, xb * t[2] - focalB * t[0], yb * t[2] - focalB * t[1]};
            double matrix[6]{}, right[3]{}, pivots[3], multipliers[3], x[3];
            for (int k = 0; k < 4; ++k) addNormalEquation(rows[k], 3, values[k], matrix, right, 1.0);
            factorNormalMatrix(matrix, pivots, multipliers, 3, 3);
            solveNormalEquation(multipliers, pivots, right, x, 3, 3);
            ++(x[2] > 0 ? frontA : behindA);
            ++(r[6] * x[0] + r[7] * x[1] + r[8] * x[2] + t[2] > 0 ? frontB : behindB);
        }
        // Negating t negates the solved points, so a majority behind both cameras means that -t is
        // right. Two rotations thus cover all four poses. A majority in front of one camera and
        // behind the other rejects the rotation.
        const bool inFront = frontA > behindA && frontB > behindB, behind = behindA > frontA && behindB > frontB;
        if (!inFront && !behind) continue;
        std::copy_n(r, 9, rotation);
        for (int i = 0; i < 3; ++i) chosenTranslation[i] = inFront ? t[i] : -t[i];
        return true;
    }
    return false;
}

namespace {

struct PixelPairs { std::vector<double> xa, ya, xb, yb; };

// Counts pairs within 2.25 pixels of their epipolar lines. It may stop early once `best` is out of reach.
int countInliers(const PixelPairs& pairs, const double e[9], double focalA, double focalB, int best) {
    // Multiplying through by both focal lengths lets the matrix act on pixel coordinates directly.
    const double f[9]{e[0], e[1], e[2] * focalA, e[3], e[4], e[5] * focalA, e[6] * focalB, e[7] * focalB, e[8] * focalA * focalB};
    const int n = int(pairs.xa.size());
    int count = 0;
    // Stops once a full score for the remaining pairs could not exceed best. The partial count is
    // then at most best, and the caller's strict comparison rejects it.
    for (int begin = 0; begin < n && count + n - begin > best; begin += 64)
        for (int i = begin; i < std::min(begin + 64, n); ++i) {
            const double xa = pairs.xa[i], ya = pairs.ya[i], xb = pairs.xb[i], yb = pairs.yb[i];
            const double lb0 = f[0] * xa + f[1] * ya + f[2], lb1 = f[3] * xa + f[4] * ya + f[5], lb2 = f[6] * xa + f[7] * ya + f[8];
            const double la0 = f[0] * xb + f[3] * yb + f[6], la1 = f[1] * xb + f[4] * yb + f[7];
            const double error = lb0 * xb + lb1 * yb + lb2;
            // The squared distances in both images are summed: 1.5 pixels in each gives 4.5 and
            // counts, 1.6 in each gives 5.12 and does not.
            count += error * error * (1 / (lb0 * lb0 + lb1 * lb1) + 1 / (la0 * la0 + la1 * la1)) < 5.0625;
        }
    return count;
}

template <class T> void reorder(std::vector<T>& values, const std::vector<int>& order) {
    std::vector<T> result;
    result.reserve(order.size());
    for (int i : order) result.push_back(values[i]);
    values = std::move(result);
}

}

bool FreeNetworkBuilder::computeEssential(int a, int b, double focalA, double focalB, double* rotation, double* translation,
                                          std::vector<Obs>& inA, std::vector<Obs>& inB, std::vector<int>& tiePoints) {
    std::vector<Obs> first, second;
    std::vector<int> matches;
    findTiePointsInCommon(a, b, first, second, matches);
    if (first.size() != matches.size() || second.size() != matches.size()) {  // a tie point seen twice in an image would shift later pairs
        // Relies on t having been seen in image; the position found there indexes tiePointObs[t]
        // as well.
        const auto firstObservation = [&](int t, int image) {
            return obs[tiePointObs[t][std::find(tiePointImages[t].begin(), tiePointImages[t].end(), image) - tiePointImages[t].begin()]];
        };
        first.clear();
        second.clear();
        for (int t : matches) { first.push_back(firstObservation(t, a)); second.push_back(firstObservation(t, b)); }
    }
    const int n = int(matches.size());
    if (n < 5) return false;
    std::vector<int> order(n);
    std::iota(order.begin(), order.end(), 0);
    std::stable_sort(order.begin(), order.end(), [&](int i, int j) { return first[i].x < first[j].x; });
    reorder(first, order);
    reorder(second, order);
    reorder(matches, order);
    PixelPairs pairs;
    for (int i = 0; i < n; ++i) {
        pairs.xa.push_back(first[i].x);  pairs.ya.push_back(first[i].y);
        pairs.xb.push_back(second[i].x);  pairs.yb.push_back(second[i].y);
    }

    for (int round = 0; round < 10; ++round) {
        // Lower than any count, so the first candidate is taken even without inliers. If it is
        // still negative after sampling, essential was never filled and the next round starts.
        int best = -1;
        double essential[9];
        for (int sample = 0; sample < 4000; ++sample) {
            int indexes[5];
            ChoosePoints(n, 5, indexes);
            float inFirst[10], inSecond[10];
            for (int k = 0; k < 5; ++k) {
                inFirst[2 * k] = float(pairs.xa[indexes[k]] / focalA);  inFirst[2 * k + 1] = float(pairs.ya[indexes[k]] / focalA);
                inSecond[2 * k] = float(pairs.xb[indexes[k]] / focalB);  inSecond[2 * k + 1] = float(pairs.yb[indexes[k]] / focalB);
            }
            double basis[36], constraints[200], reduced[100], action[100]{}, candidates[90];
            int count = 0;
            computeFivePointNullSpace(inFirst, inSecond, basis);
            buildFivePointConstraints(basis, constraints);
            reduceConstraintMatrix(constraints, reduced);
            buildActionMatrix(reduced, action);
            if (solveActionMatrix(action, basis, count, candidates) < 0) continue;
            for (int k = 0; k < count; ++k) {
                const int inliers = countInliers(pairs, candidates + 9 * k, focalA, focalB, best);
                if (inliers > best) {
                    best = inliers;
                    std::copy_n(candidates + 9 * k, 9, essential);
                }
            }
        }
        if (best < 0) continue;
        if (const double last = essential[8]; last != 0.0) for (double& element : essential) element /= last;
        double rotation1[9], rotation2[9], direction[3];
        decomposeEssential(essential, rotation1, rotation2, direction);
        if (!choosePose(n, first.data(), focalA, second.data(), focalB, rotation1, rotation2, direction, rotation, translation)) continue;
        // All shared pairs are appended, outliers included, in order of x in the first image, and
        // only on success.
        inA.insert(inA.end(), first.begin(), first.end());
        inB.insert(inB.end(), second.begin(), second.end());
        tiePoints.insert(tiePoints.end(), matches.begin(), matches.end());
        return true;
    }
    return false;
}
}
