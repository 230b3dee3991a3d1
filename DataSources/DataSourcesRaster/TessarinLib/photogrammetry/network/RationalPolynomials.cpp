/*
 * Fits rational polynomial camera models, in which line and sample are each a quotient of two
 * cubic polynomials in normalised ground coordinates. The fit scales the points to the range -1 to
 * 1, multiplies out the denominators to get linear equations, and repeats the least squares
 * solution with weights from the last denominators until it settles. Line and sample are solved
 * separately. The reverse model comes from the same fit, fed with a grid of points sent through
 * the forward model.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <vector>
#include "photogrammetry/network/PmLib.h"

inline namespace tessarin {

namespace {

// Positions in the array of 90 values: five offsets, five scales in the same order, then four
// blocks of 20 coefficients. The fit relies on the scales being adjacent when it checks them.
enum Rpc : int {
    LineOffset,
    SampleOffset,
    LatitudeOffset,
    LongitudeOffset,
    HeightOffset,
    LineScale,
    SampleScale,
    LatitudeScale,
    LongitudeScale,
    HeightScale,
    LineNumerator = 10,
    LineDenominator = 30,
    SampleNumerator = 50,
    SampleDenominator = 70
};

constexpr int unknowns = 39;  // 20 numerator coefficients, then the denominator's without its constant

// Accumulates the normal equations for either line or sample, keeping the upper triangle only, 39
// * 40 / 2 = 780 elements. Since solve overwrites both arrays, an object serves for one solution.
struct PackedSystem {
    double matrix[unknowns * (unknowns + 1) / 2]{}, right[unknowns]{};

    static const int* rows() {
        static const auto table = [] {
            std::array<int, unknowns> offsets;
            // Gives the offset to which the column is added. Row 0 has 39 elements, and for row 1
            // the offset is 1 * 76 / 2 = 38, so (1, 1) is at 39.
            for (int i = 0; i < unknowns; ++i) offsets[i] = i * (77 - i) / 2;
            return offsets;
        }();
        return table.data();
    }
    void add(const double terms[20], double value, double weight) {
        double row[unknowns];
        std::copy_n(terms, 20, row);
        // From value = numerator / denominator, with the denominator's constant fixed at 1,
        // follows value = numerator - value * (the other denominator terms). That is linear in all
        // 39 unknowns.
        for (int k = 1; k < 20; ++k) row[19 + k] = -value * terms[k];
        double* element = matrix;
        for (int i = 0; i < unknowns; ++i) {
            const double weightedTerm = weight * row[i];
            for (int j = i; j < unknowns; ++j) *element++ += weightedTerm * row[j];
            right[i] += weightedTerm * value;
        }
    }
    // Numerator coefficients that correlate strongly with others are held near 0; right becomes the solution.
    bool solve() {
        bool isCorrelated[unknowns]{};
        // The inverse is taken from a copy, because matrix is still needed for the solution
        // itself.
        double inverse[std::size(matrix)];
        std::copy(std::begin(matrix), std::end(matrix), inverse);
        // A matrix that cannot be inverted counts as correlated throughout, so the additions below
        // get a chance to make it solvable.
        if (pmlibResolveWide(inverse, rows(), unknowns, 0, unknowns) || pmlibInverldWide(inverse, rows(), unknowns, 0, unknowns))
            std::fill(std::begin(isCorrelated), std::end(isCorrelated), true);
        else {
            const auto q = [&](int i, int j) { return inverse[rows()[i] + j]; };
            for (int i = 0; i < 19; ++i)
                for (int j = i + 1; j < unknowns; ++j)
                    if (std::abs(q(i, j)) / std::sqrt(q(i, i) * q(j, j)) > 0.86) isCorrelated[i] = isCorrelated[j] = true;
        }
        // Coefficients of the denominator can be marked as well, but only the indexes 0 to 18
        // receive the addition.
        for (int i = 0; i < 19; ++i)
            if (isCorrelated[i]) matrix[rows()[i] + i] += 1e-4;
        return !pmlibResolveWide(matrix, rows(), unknowns, 0, unknowns) && !pmlibSolutionWide(matrix, rows(), unknowns, 0, unknowns, right);
    }
};

struct Normalised { double terms[20], line, sample; };

bool setRange(double rpc[90], int offset, int scale, const double* values, int stride, int count) {
    double low = values[0], high = values[0];
    for (int i = 1; i < count; ++i) {
        low = std::min(low, values[size_t(i) * stride]);
        high = std::max(high, values[size_t(i) * stride]);
    }
    // Middle and half width map the values to -1 to 1: longitudes from 10 to 10.4 give offset 10.2
    // and scale 0.2. A half width below 1e-5 is reported as no variation, because the scale
    // becomes a divisor.
    rpc[offset] = (low + high) / 2;
    rpc[scale] = (high - low) / 2;
    return rpc[scale] >= 1e-5;
}

double dot20(const double* coefficients, const double* terms) { return std::inner_product(terms, terms + 20, coefficients, 0.0); }

}

// Fixes the order of the 20 terms for all four polynomials, so changing it would change the
// meaning of every stored coefficient. The coordinates must already be normalised.
void getErrorEquation(const double* latitude, const double* longitude, const double* height, double t[20]) {
    const double P = *latitude, L = *longitude, H = *height;
    const double terms[20]{1,         L,         P,         H,         L * P,     L * H,     P * H,     L * L,     P * P,     H * H,
                           P * L * H, L * L * L, L * P * P, L * H * H, L * L * P, P * P * P, P * H * H, L * L * H, P * P * H, H * H * H};
    std::copy_n(terms, 20, t);
}

// Evaluates a single polynomial, without offsets, scales or division, so a caller divides two
// results to get a normalised line or sample.
double ApplyRPC(const double coefficients[20], const double* latitude, const double* longitude, const double* height) {
    double terms[20];
    getErrorEquation(latitude, longitude, height, terms);
    return dot20(coefficients, terms);
}

bool pmlibFitRPC(const double* ground, const double* image, int n, double* rms, double rpc[90]) {
    // A negative n means -n points and asks to keep the offsets and scales already in rpc. If one
    // of those scales is too small, all are computed anew.
    const int count = n < 0 ? -(n + 1) + 1 : n;
    if (count < 100) return false;
    const bool keep = n < 0 && std::all_of(rpc + LineScale, rpc + HeightScale + 1, [](double scale) { return std::abs(scale) >= 1e-5; });
    if (!keep) {
        std::fill_n(rpc, 90, 0.0);
        // The operator & evaluates both sides, unlike &&, so every offset and scale is set even if
        // an earlier range fails.
        const bool groundVaries = setRange(rpc, LongitudeOffset, LongitudeScale, ground, 3, count)
                                  & setRange(rpc, LatitudeOffset, LatitudeScale, ground + 1, 3, count)
                                  & setRange(rpc, HeightOffset, HeightScale, ground + 2, 3, count);
        const bool imageVaries = setRange(rpc, SampleOffset, SampleScale, image, 2, count)
                                 & setRange(rpc, LineOffset, LineScale, image + 1, 2, count);
        if (!groundVaries || !imageVaries) return false;
    }
    // Small image scales suggest units such as degrees, as in the reverse model, where 0.1 would
    // be far too coarse.
    const double tolerance = rpc[LineScale] < 10.0 && rpc[SampleScale] < 10.0 ? 1e-6 : 0.1;
    rpc[LineDenominator] = rpc[SampleDenominator] = 1.0;

    std::vector<Normalised> points(count);
    for (int i = 0; i < count; ++i) {
        const double P = (ground[3 * size_t(i) + 1] - rpc[LatitudeOffset]) / rpc[LatitudeScale];
        const double L = (ground[3 * size_t(i)] - rpc[LongitudeOffset]) / rpc[LongitudeScale];
        const double H = (ground[3 * size_t(i) + 2] - rpc[HeightOffset]) / rpc[HeightScale];
        getErrorEquation(&P, &L, &H, points[i].terms);
        points[i].sample = (image[2 * size_t(i)] - rpc[SampleOffset]) / rpc[SampleScale];
        points[i].line = (image[2 * size_t(i) + 1] - rpc[LineOffset]) / rpc[LineScale];
    }

    double previousRms = 0;
    for (int pass = 0; pass < 5; ++pass) {
        // Both systems are built anew in each pass. Dividing by the squared denominator turns the
        // errors of the multiplied equations back into errors of the quotient, and the first pass
        // has no denominator yet.
        PackedSystem sample, line;
        for (const Normalised& point : points) {
            const double sampleDenominator = pass ? dot20(rpc + SampleDenominator, point.terms) : 1,
                         lineDenominator = pass ? dot20(rpc + LineDenominator, point.terms) : 1;
            sample.add(point.terms, point.sample, 1 / (sampleDenominator * sampleDenominator));
            line.add(point.terms, point.line, 1 / (lineDenominator * lineDenominator));
        }
        if (!sample.solve() || !line.solve()) return false;
        // Measures how far the constant terms moved, in image units. It must come before the
        // copies below, which replace the old values.
        const double change = std::hypot((rpc[SampleNumerator] - sample.right[0]) * rpc[SampleScale],
                                         (rpc[LineNumerator] - line.right[0]) * rpc[LineScale]);
        std::copy_n(line.right, 20, rpc + LineNumerator);
        std::copy_n(line.right + 20, 19, rpc + LineDenominator + 1);
        std::copy_n(sample.right, 20, rpc + SampleNumerator);
        std::copy_n(sample.right + 20, 19, rpc + SampleDenominator + 1);

        double squares = 0;
        for (const Normalised& point : points) {
            const double lineError = (dot20(rpc + LineNumerator, point.terms) / dot20(rpc + LineDenominator, point.terms) - point.line)
                                     * rpc[LineScale];
            const double sampleError =
                (dot20(rpc + SampleNumerator, point.terms) / dot20(rpc + SampleDenominator, point.terms) - point.sample) * rpc[SampleScale];
            squares += lineError * lineError + sampleError * sampleError;
        }
        *rms = std::sqrt(squares / count);
        // The first pass has nothing to compare with. If the limits are not met after five passes
        // the function still returns true, so the caller has to judge the fit by rms.
        if (pass > 0 && change < tolerance && std::abs(*rms - previousRms) < tolerance) return true;
        previousRms = *rms;
    }
    return true;
}

bool ComputeReverseRPC(const double forward[90], double* rms, double reverse[90]) {
    std::vector<double> image, ground;
    // The grid has 5 * 13 * 13 = 845 points, well above the 100 the fit requires, and reaches 0.99
    // of the range in each direction.
    for (int h = -2; h <= 2; ++h)
        for (int p = -6; p <= 6; ++p)
            for (int l = -6; l <= 6; ++l) {
                const double H = h * 0.495, P = p * 0.165, L = l * 0.165;
                double terms[20];
                getErrorEquation(&P, &L, &H, terms);
                const double sample = dot20(forward + SampleNumerator, terms) / dot20(forward + SampleDenominator, terms);
                const double line = dot20(forward + LineNumerator, terms) / dot20(forward + LineDenominator, terms);
                if (!std::isfinite(sample) || !std::isfinite(line)) return false;
                // The roles are exchanged: sample, line and height become the ground input, and
                // longitude and latitude the image to be fitted. In the result the longitude slots
                // therefore describe sample, and the line slots latitude.
                image.insert(image.end(),
                             {sample * forward[SampleScale] + forward[SampleOffset], line * forward[LineScale] + forward[LineOffset],
                              H * forward[HeightScale] + forward[HeightOffset]});
                ground.insert(ground.end(), {L * forward[LongitudeScale] + forward[LongitudeOffset],
                                             P * forward[LatitudeScale] + forward[LatitudeOffset]});
            }
    return pmlibFitRPC(image.data(), ground.data(), int(ground.size() / 2), rms, reverse);
}

}
