// Statistics of radar intensities, which are linear here, not in decibels.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace ShipDetectionUtil {

// The positive values without those above `factor` times their median (0: no such limit), and of the rest the lower `fraction`;
// in any order.
TESSARIN_API std::vector<double> trimSample(std::vector<double> sample, double fraction, double factor);
TESSARIN_API double computeMean(const std::vector<double>& sample);  // NaN when empty
TESSARIN_API double computeVariance(const std::vector<double>& sample, double mean);
// Reorders the sample. The mean of the two in the middle for an even count.
TESSARIN_API double computeMedian(std::vector<double>& sample);

// Sea clutter follows a K-distribution: speckle of a number of looks over a sea that varies itself, the more the smaller the shape.
struct KDistribution {
    double mean, shape;
};
TESSARIN_API KDistribution fitKDistribution(const std::vector<double>& sample, double looks);  // NaN for an empty sample; shapes up to 100
// The root of ln v - digamma(v) + ln looks - digamma(looks) - logMoment; `start` when none is found.
TESSARIN_API double solveKDistributionShape(double start, double logMoment, double looks, double functionTolerance,
                                            double bracketTolerance);
TESSARIN_API double kDistributionPdf(double x, double mean, double shape, double looks);
TESSARIN_API double integrateKDistributionPdfStep(double a, double b, double mean, double shape, double looks);
// Adds up steps from the smaller bound on, until one adds less than the tolerance's share. Throws when the density is not a number.
TESSARIN_API double integrateKDistributionPdf(double a, double b, double mean, double shape, double looks, double relativeTolerance);
// The intensity that clutter exceeds with a probability of 10^-exponent; the largest double when the distribution is unknown.
TESSARIN_API double computeKDistributionThreshold(double exponent, double mean, double shape, double looks);

// The probability that clutter exceeds an intensity, in logarithms: a bright ship's is far below the smallest double.
class TESSARIN_API KDistributionTail {
public:
    KDistributionTail(double shape, double looks);
    double logProbability(double intensityOverMean) const;

private:
    std::vector<double> logTail;  // at even steps of the intensity's square root, along which it is nearly straight
};

struct Histogram {
    std::vector<double> centres;
    std::vector<int32_t> counts;
};
TESSARIN_API Histogram computeHistogram(const std::vector<double>& values, int32_t bins, double minimum, double maximum);
// The centres are logarithms. All values must be above 0; computePositiveLog10Histogram leaves out the others.
TESSARIN_API Histogram computeLog10Histogram(const std::vector<double>& values, int32_t bins);
TESSARIN_API Histogram computePositiveLog10Histogram(const std::vector<double>& values, int32_t bins);
// The first valley below the highest bin that holds `fraction` of all counts; -1 without one. Of a run of equal lowest bins, the middle. No
// bin above `highest` is the answer: dips there are passed over, and a run that reaches beyond ends with it.
TESSARIN_API int32_t findHistogramValley(const std::vector<int32_t>& counts, double fraction, int32_t highest = INT32_MAX);

// Collects values of a scene for statistics. A few million, evenly spread, tell as much as all, in a fraction of time and memory.
class SampleCollector {
public:
    explicit SampleCollector(uint64_t candidates) : SampleCollector(candidates, candidates) {}
    // One of several collectors, which share the candidates; `here` of them come to this one.
    SampleCollector(uint64_t candidates, uint64_t here) : stride(1 + candidates / (1 << 22)) { values.reserve(here / stride + 1); }
    void add(double value) {
        if (left == 0) values.push_back(value), left = stride;
        --left;
    }
    std::vector<double> values;

private:
    uint64_t stride, left = 0;  // until the next one is taken
};

}

}
