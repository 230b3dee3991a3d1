/*
 * Describes sea clutter by a K-distribution and derives from it how improbable a bright intensity
 * is. fitKDistribution estimates mean and shape, refining the shape with solveKDistributionShape;
 * it takes logarithms, so the sample should hold only positive values, as trimSample returns them.
 * Thresholds, integrals and KDistributionTail all rest on logDensity and logArea, which work with
 * logarithms because the densities far out are too small for a double. The histogram functions are
 * independent of the fit: they count values in equal bins, and findHistogramValley searches such
 * counts for a dip.
 */
#include "sar/detection/DetectionStatistics.h"
#include <iomanip>
#include <numeric>
#include <boost/math/special_functions/digamma.hpp>
#include "sar/detection/DiagnosticLog.h"

inline namespace tessarin {

namespace ShipDetectionUtil {

namespace {

constexpr double nan = std::numeric_limits<double>::quiet_NaN(), infinity = std::numeric_limits<double>::infinity();
constexpr double largestShape = 100;  // a sea as uniform as this cannot be distinguished from one without any variation

// log K(order, z), where K is the modified Bessel function of the second kind: half the integral of exp(order t - z cosh t) over all t. The
// integrand has one peak with steep sides, so that a sum of equal steps is exact. K itself would be too large a number for large orders.
double logBesselK(double order, double z) {
    // The exponent is greatest where order = z sinh t. Its value there is taken out of every term
    // and added again at the end, so that the terms start at 1 and cannot overflow. A negative
    // order merely moves the peak to negative t.
    const double peak = std::asinh(order / z), height = order * peak - z * std::cosh(peak);
    // The peak is about 1 / sqrt(hypot(order, z)) wide, and the step must stay below that. For
    // order 99 and z 20 it is about 0.07.
    const double step = std::min(0.25, 0.7 / std::sqrt(std::hypot(order, z)));
    // The term at the peak itself, from which the sum proceeds in both directions.
    double sum = 1;
    for (const double direction : {step, -step}) {
        const double growth = std::exp(direction);
        // exp(t) is carried along by multiplication, and cosh t follows from it and its
        // reciprocal, which leaves one exponential per step.
        double exponential = std::exp(peak), term = 1;
        for (double t = peak; term > 1e-17 * sum;) {
            t += direction;
            exponential *= growth;
            sum += term = std::exp(order * t - z * (exponential + 1 / exponential) / 2 - height);
        }
    }
    return height + std::log(sum * step / 2);
}

double logDensity(double x, double mean, double shape, double looks) {
    // A density of zero. Without this, x = 0 would lead to a division by zero.
    if (x <= 0 || x == infinity) return -infinity;
    const double y = looks * shape * x / mean;
    return std::log(2 / x) - std::lgamma(looks) - std::lgamma(shape) + (looks + shape) / 2 * std::log(y) +
           logBesselK(shape - looks, 2 * std::sqrt(y));
}

// Exact if the density is an exponential function between the two points. The result is a logarithm, like the densities.
double logArea(double logDensityA, double logDensityB, double width) {
    const double top = std::max(logDensityA, logDensityB), fall = std::abs(logDensityA - logDensityB);
    // Both densities are zero here, and `fall` would be NaN.
    if (top == -infinity) return top;
    // For densities 1 and exp(-2) at distance 1, the area is (1 - exp(-2)) / 2 = 0.43. Nearly
    // equal densities are treated as a rectangle, which avoids 0 / 0.
    return top + std::log(width * (fall < 1e-12 ? 1 : -std::expm1(-fall) / fall));
}

double logOfSum(double a, double b) {
    // Only the ratio of the two leaves the logarithm: ln 3 and ln 1 give ln 3 + ln(1 + 1/3) = ln
    // 4. Two zeros are handled apart because their difference would be NaN.
    return a == -infinity && b == -infinity ? a : std::max(a, b) + std::log1p(std::exp(-std::abs(a - b)));
}

}

std::vector<double> trimSample(std::vector<double> sample, double fraction, double factor) {
    // The negated test also removes NaN, which would break the ordering that nth_element needs.
    std::erase_if(sample, [](double value) { return !(value > 0); });
    if (sample.empty()) return sample;
    if (factor > 0) {
        const auto middle = sample.begin() + sample.size() / 2;
        std::nth_element(sample.begin(), middle, sample.end());
        // From 1, 2, 3, 4 and 100 with factor 10, the limit is 30 and 100 goes. A fraction of 0.5
        // then leaves 1 and 2.
        std::erase_if(sample, [limit = *middle * factor](double value) { return value > limit; });
    }
    const size_t newSize = saturated<uint32_t>(double(sample.size()) * fraction);
    // Moves the smallest `newSize` values to the front, so that resize cuts off the largest.
    // `fraction` must not exceed 1, or resize would append zeros.
    if (newSize < sample.size()) std::nth_element(sample.begin(), sample.begin() + newSize, sample.end());
    sample.resize(newSize);
    return sample;
}

double computeMean(const std::vector<double>& sample) { return std::accumulate(sample.begin(), sample.end(), 0.0) / double(sample.size()); }

double computeVariance(const std::vector<double>& sample, double mean) {
    double sum = 0;
    for (const double value : sample) sum += (value - mean) * (value - mean);
    // Divides by the full count, not by one less.
    return sum / double(sample.size());
}

double computeMedian(std::vector<double>& sample) {
    if (sample.empty()) return nan;
    const auto middle = sample.begin() + sample.size() / 2;
    std::nth_element(sample.begin(), middle, sample.end());
    // nth_element leaves no larger value before the middle, so the greatest there is the other
    // central value: 4, 1, 3, 2 gives (3 + 2) / 2.
    return sample.size() % 2 ? *middle : (*middle + *std::max_element(sample.begin(), middle)) / 2;
}

KDistribution fitKDistribution(const std::vector<double>& sample, double looks) {
    if (sample.empty()) return {nan, nan};
    const double mean = computeMean(sample), variance = computeVariance(sample, mean);
    // Solves variance / mean² = (1 + 1 / looks) (1 + 1 / shape) - 1 for the shape. With 4 looks,
    // mean 1 and variance 0.5 it is 5 / (2 - 1) = 5.
    const double estimate = (looks + 1) / (variance * looks / (mean * mean) - 1);
    // A variance at or below that of speckle alone, 1 / looks for mean 1, gives an infinite or
    // negative estimate. Such a sea counts as uniform.
    if (!(estimate > 0 && estimate <= largestShape)) return {mean, largestShape};
    double logSum = 0;
    for (const double value : sample) logSum += std::log(value);
    // The logarithms weigh bright outliers less than the variance does. A zero in the sample makes
    // this moment infinite, and the solver then returns the estimate.
    const double shape = solveKDistributionShape(estimate, std::log(mean) - logSum / double(sample.size()), looks, 1e-16, 1e-8);
    // A root more than a factor of 100 away from the estimate is not accepted.
    return {mean, shape > estimate / 100 && shape < estimate * 100 ? std::min(shape, largestShape) : estimate};
}

double solveKDistributionShape(double start, double logMoment, double looks, double functionTolerance, double bracketTolerance) {
    if (!std::isfinite(logMoment) || looks <= 0) return start;
    const double constant = std::log(looks) - boost::math::digamma(looks) - logMoment;
    const auto function = [&](double shape) { return std::log(shape) - boost::math::digamma(shape) + constant; };
    double a = 0.9 * start, b = 1.1 * start, atA = function(a), atB = function(b);
    // Widens the interval until the function changes sign in it: from 5, first 4.5 to 5.5, then
    // 4.05 to 6.05. For large shapes the function flattens out, so an end that is already close
    // enough to zero is accepted.
    for (int widenings = 0; !(atA * atB <= 0); ++widenings) {
        if (widenings == 1001) return start;
        if (std::abs(atA) < functionTolerance) return a;
        if (std::abs(atB) < functionTolerance) return b;
        atA = function(a *= 0.9);
        atB = function(b *= 1.1);
    }
    for (int iteration = 0; iteration < 1000; ++iteration) {
        if (std::abs(a - b) < bracketTolerance) return (a + b) / 2;
        // The straight line through both ends crosses zero at x. It then replaces the end where
        // the function has the same sign, so that the root stays enclosed.
        const double x = (atA * b - atB * a) / (atA - atB), atX = function(x);
        if (std::abs(atX) < functionTolerance) return x;
        (atX * atA < 0 ? b : a) = x;
        (atX * atA < 0 ? atB : atA) = atX;
    }
    return start;
}

double kDistributionPdf(double x, double mean, double shape, double looks) { return std::exp(logDensity(x, mean, shape, looks)); }

double integrateKDistributionPdfStep(double a, double b, double mean, double shape, double looks) {
    if (a == b) return 0;
    return std::exp(logArea(logDensity(a, mean, shape, looks), logDensity(b, mean, shape, looks), std::abs(b - a)));
}

double integrateKDistributionPdf(double a, double b, double mean, double shape, double looks, double relativeTolerance) {
    if (a == b) return 0;
    if (b < a) std::swap(a, b);
    // A whole number of steps, none longer than mean / (10 looks shape). If that limit is 0.005,
    // an interval of 0.012 is divided into 3 steps of 0.004.
    const double step = (b - a) / (std::floor((b - a) / (mean / looks / shape / 10)) + 1);
    double sum = 0;
    for (double x = a;; x += step) {
        const double piece = integrateKDistributionPdfStep(x, x + step, mean, shape, looks);
        if (std::isnan(piece)) {
            logLine("NAN FOUND:", std::setprecision(16), "\nx=", x, "\ndx=", step, "\nmu=", mean, "\nnu=", shape, "\nL=", looks);
            throw std::runtime_error("figure out this NaN");
        }
        sum += piece;
        // Starting from 0, the first piece is 0 and so is the sum; the strict comparison lets the
        // loop go on.
        if (sum * relativeTolerance > piece || x + step >= b) return sum;
    }
}

double computeKDistributionThreshold(double exponent, double mean, double shape, double looks) {
    // No ordinary intensity exceeds this value, so an unknown sea yields no detections.
    if (!std::isfinite(mean) || !std::isfinite(shape) || mean <= 0) return std::numeric_limits<double>::max();
    const double probability = std::pow(10, -exponent), step = mean / 100;
    std::vector<std::pair<double, double>> pieces;
    double logDensityA = logDensity(mean, mean, shape, looks);
    // The search starts at the mean, so the threshold is never below it. Each density serves two
    // neighbouring pieces and is computed once.
    for (double x = mean; x < 1000 * mean; x += step) {
        const double logDensityB = logDensity(x + step, mean, shape, looks), piece = std::exp(logArea(logDensityA, logDensityB, step));
        // Pieces this small no longer matter: for exponent 6, the loop ends at 1e-12.
        if (pieces.size() >= 2 && piece <= probability * probability) break;
        pieces.emplace_back(x, piece);
        logDensityA = logDensityB;
    }
    // Adds up from the far end, smallest pieces first, until the tail reaches the probability. The
    // threshold is the start of the piece before that, which lies one step further out.
    double tail = pieces.back().second;
    for (size_t k = pieces.size() - 1; k-- > 0;) {
        tail += pieces[k].second;
        if (tail >= probability) return pieces[k + 1].first;
    }
    // Reached if even the whole tail above the mean is less probable than requested, as with
    // exponent 0.
    logLine("WARNING -- found no meaningful threshold value");
    return pieces.back().first;
}

constexpr double rootStep = 0.02, largestRoot = 40;  // up to 1600 times the mean

KDistributionTail::KDistributionTail(double shape, double looks) : logTail(size_t(largestRoot / rootStep) + 1) {
    const auto intensity = [](size_t k) { return double(k) * rootStep * double(k) * rootStep; };
    // Filled from the top down, since each entry is the next one plus the area between them.
    size_t k = logTail.size() - 1;
    double logDensityB = logDensity(intensity(k), 1, shape, looks);
    logTail[k] = logDensityB - std::log(std::sqrt(looks * shape) / largestRoot);  // the density falls by this rate there
    // Entry 0 keeps its initial 0, the logarithm of 1: clutter always exceeds zero intensity. The
    // cap at 0 below stops rounding errors from giving probabilities above 1.
    while (--k > 0) {
        const double logDensityA = logDensity(intensity(k), 1, shape, looks);
        logTail[k] = std::min(logOfSum(logTail[k + 1], logArea(logDensityA, logDensityB, intensity(k + 1) - intensity(k))), 0.0);
        logDensityB = logDensityA;
    }
}

double KDistributionTail::logProbability(double intensityOverMean) const {
    const double position = std::sqrt(std::max(intensityOverMean, 0.0)) / rootStep;
    // Intensity 1.0201 has the root 1.01 and the position 50.5, halfway between entries 50 and 51.
    // Beyond the table, the line through its last two entries is continued.
    const size_t k = std::min<size_t>(saturated<uint32_t>(position), logTail.size() - 2);
    return logTail[k] + (position - double(k)) * (logTail[k + 1] - logTail[k]);
}

Histogram computeHistogram(const std::vector<double>& values, int32_t bins, double minimum, double maximum) {
    if (bins <= 0) return {};
    // The bins would have no width, so one bin takes all values.
    if (minimum == maximum) return {{minimum}, {int32_t(values.size())}};
    // Slightly wider, so that the largest value is inside the last bin.
    const double margin = 10 * std::numeric_limits<double>::epsilon(), lo = minimum * (1 - margin), hi = maximum * (1 + margin);
    const double width = (hi - lo) / bins;
    Histogram histogram{{}, std::vector<int32_t>(size_t(bins))};
    for (int32_t k = 0; k < bins; ++k) histogram.centres.push_back(lo + (k + 0.5) * width);
    for (const double value : values) {
        // Also skips NaN, which fails both comparisons.
        if (!(minimum <= value && value <= maximum)) continue;
        const int32_t bin = saturated<int32_t>((value - lo) * (1 / width));
        if (bin >= 0 && bin < bins) ++histogram.counts[size_t(bin)];
        else logLine("invalid bin number: bin=", bin, ", minVal=", lo, ", maxVal=", hi, ", value=", value);
    }
    return histogram;
}

Histogram computeLog10Histogram(const std::vector<double>& values, int32_t bins) {
    // There is no smallest or largest element to dereference. computePositiveLog10Histogram relies
    // on this when no value is positive.
    if (values.empty()) return {};
    std::vector<double> logs(values.size());
    std::transform(values.begin(), values.end(), logs.begin(), [](double value) { return std::log10(value); });
    return computeHistogram(logs, bins, *std::min_element(logs.begin(), logs.end()), *std::max_element(logs.begin(), logs.end()));
}

Histogram computePositiveLog10Histogram(const std::vector<double>& values, int32_t bins) {
    std::vector<double> positive;
    std::copy_if(values.begin(), values.end(), std::back_inserter(positive), [](double value) { return value > 0; });
    return computeLog10Histogram(positive, bins);
}

int32_t findHistogramValley(const std::vector<int32_t>& counts, double fraction, int32_t maxBin) {
    const int32_t bins = int32_t(counts.size());
    // A valley needs two bins on either side.
    if (bins < 5) return -1;
    std::vector<int32_t> smoothCounts = counts;
    // Reads the original counts, so that smoothing does not accumulate from bin to bin: 8, 2, 6
    // turns the 2 into 4.5, cut to 4. The two end bins stay as they are.
    for (int32_t k = 1; k < bins - 1; ++k) smoothCounts[k] = int32_t((double(counts[k - 1]) + counts[k + 1]) * 0.25 + counts[k] * 0.5);
    const double minCount = std::accumulate(counts.begin(), counts.end(), 0.0) * fraction;
    int32_t start = bins - 3;
    while (start > 0 && !(smoothCounts[start] >= minCount)) --start;
    // No bin is high enough, so the search covers the whole histogram.
    if (start == 0) start = bins - 3;
    for (int32_t last = start; last >= 2; --last) {
        int32_t first = last;
        while (first > 2 && smoothCounts[first - 1] == smoothCounts[last]) --first;
        const auto higher = [&](int32_t k) { return smoothCounts[k] > smoothCounts[last]; };
        const bool isWide = last - first >= 4;  // not a random dip, so that stray values may be next to it
        // For equal bins 10 to 14 the centre is 12. With `maxBin` 11 the result is 11; with 9 it
        // would lie below the run, which is therefore skipped.
        const int32_t valley = std::min((first + last) / 2, maxBin);
        if (valley >= first && higher(first - 1) && higher(last + 1) && (isWide || (higher(first - 2) && higher(last + 2)))) return valley;
        // Continues below the run of equal bins instead of testing parts of it again.
        last = first;
    }
    return -1;
}

}

}
