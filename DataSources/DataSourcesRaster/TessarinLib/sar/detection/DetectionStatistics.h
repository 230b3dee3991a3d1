// Statistics of radar intensities, which are linear here, not in decibels.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace ShipDetectionUtil {

// Removes values that are not positive, then those above `factor` times the median (0: no limit), and returns the lower `fraction` of the
// rest, in any order.
TESSARIN_API std::vector<double> trimSample(std::vector<double> sample, double fraction, double factor);
TESSARIN_API double computeMean(const std::vector<double>& sample);  // NaN for an empty sample
TESSARIN_API double computeVariance(const std::vector<double>& sample, double mean);
// Reorders the sample. For an even count, the mean of the two central values.
TESSARIN_API double computeMedian(std::vector<double>& sample);

// The K-distribution of sea clutter. The smaller the shape parameter, the more the backscatter of the sea varies, in addition to speckle.
struct KDistribution {
    double mean, shape;
};
TESSARIN_API KDistribution fitKDistribution(const std::vector<double>& sample, double looks);  // NaN for an empty sample; shapes up to 100
// Solves ln v - digamma(v) + ln looks - digamma(looks) - logMoment = 0 for the shape v. Returns `start` if no root is found.
TESSARIN_API double solveKDistributionShape(double start, double logMoment, double looks, double functionTolerance,
                                            double bracketTolerance);
TESSARIN_API double kDistributionPdf(double x, double mean, double shape, double looks);
TESSARIN_API double integrateKDistributionPdfStep(double a, double b, double mean, double shape, double looks);
// Integrates in steps from the smaller bound up, until a step adds less than relativeTolerance of the sum. Throws if the density is NaN.
TESSARIN_API double integrateKDistributionPdf(double a, double b, double mean, double shape, double looks, double relativeTolerance);
// The intensity that clutter exceeds with a probability of 10^-exponent; the largest double if `mean` or `shape` is unknown.
TESSARIN_API double computeKDistributionThreshold(double exponent, double mean, double shape, double looks);

// Logarithm of the probability that clutter exceeds an intensity. For a bright ship, the probability is far below the smallest double.
class TESSARIN_API KDistributionTail {
public:
    KDistributionTail(double shape, double looks);
    double logProbability(double intensityOverMean) const;

private:
    std::vector<double> logTail;  // at equal steps of the square root of the intensity, over which it is almost linear
};

struct Histogram {
    std::vector<double> centres;
    std::vector<int32_t> counts;
};
TESSARIN_API Histogram computeHistogram(const std::vector<double>& values, int32_t bins, double minimum, double maximum);
// The centres are logarithms. All values must be above 0; computePositiveLog10Histogram ignores other values.
TESSARIN_API Histogram computeLog10Histogram(const std::vector<double>& values, int32_t bins);
TESSARIN_API Histogram computePositiveLog10Histogram(const std::vector<double>& values, int32_t bins);
// Searches downwards from the last bin that holds at least `fraction` of all counts, and returns the index of the first valley, or -1. If
// several equal bins form the valley, this is the central one, but at most `maxBin`. Valleys that begin above `maxBin` are skipped.
TESSARIN_API int32_t findHistogramValley(const std::vector<int32_t>& counts, double fraction, int32_t maxBin = INT32_MAX);

// Samples the values of a scene for statistics. A few million, evenly spread, are as good as all, and take far less time and memory.
class SampleCollector {
public:
    explicit SampleCollector(uint64_t candidates) : SampleCollector(candidates, candidates) {}
    // For one of several collectors that share the candidates. `partSize`: the number of candidates that this collector receives.
    SampleCollector(uint64_t candidates, uint64_t partSize) : stride(1 + candidates / (1 << 22)) { values.reserve(partSize / stride + 1); }
    void add(double value) {
        if (left == 0) values.push_back(value), left = stride;
        --left;
    }
    std::vector<double> values;

private:
    uint64_t stride, left = 0;  // left: values to skip before the next sample
};

}

}
