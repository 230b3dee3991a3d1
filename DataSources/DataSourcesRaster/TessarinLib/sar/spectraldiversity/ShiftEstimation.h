// The shift between two complex images: from the correlation of their brightness, and from the phases in the overlaps of their bursts.
#pragma once
#include <complex>
#include <optional>
#include "sar/spectraldiversity/BurstPixels.h"
#include "sar/spectraldiversity/SpectralDiversitySettings.h"

inline namespace tessarin {

struct CorrelationPeak {
    double azimuth, range;  // lines and samples: position in the second image minus that in the first
    double height;          // 1: identical images, 0: unrelated ones
};
// Correlates the brightness of two windows without carrier. Empty if the brightness of one of them is constant.
std::optional<CorrelationPeak> findCorrelationPeak(const ComplexPixels& reference, const ComplexPixels& secondary,
                                                   const SpectralDiversitySettings& settings);
// The peaks of windows along the centre line of each burst, if they reach the settings' threshold.
std::vector<CorrelationPeak> correlateBursts(const BurstPixels& reference, const BurstPixels& secondary,
                                             const SpectralDiversitySettings& settings);

// Result of a window in the overlap of two bursts. The interferograms of the two bursts differ by a phase that grows with the remaining
// azimuth shift, by a full turn every 1 / turnsPerLine lines.
struct OverlapPhase {
    std::complex<double> direction;  // the phase, as a complex number of length 1
    double turnsPerLine, coherence;
};
// Compares the overlaps of two images, after moving the second image back by `shift` (samples, lines).
std::vector<OverlapPhase> compareOverlaps(const BurstPixels& reference, const BurstPixels& secondary, cv::Point2d shift,
                                          const SpectralDiversitySettings& settings);

struct WeightedShift {
    double shift, weight;
};
// The remaining azimuth shift in lines, and the sum of all weights. Empty if no window has a weight above 0.
std::optional<WeightedShift> solvePhases(const std::vector<OverlapPhase>& phases, const SpectralDiversitySettings& settings);
// Combines all shifts: weighted median (L1), weighted mean (L2), or weighted mean of those within `near` of the median (L1L2).
std::optional<WeightedShift> combineShifts(std::vector<WeightedShift> shifts, SpectralDiversitySettings::NetworkMethod method, double near);

}
