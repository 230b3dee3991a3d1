// How far one complex image lies beside another: by what both look like, and by the phases where two bursts see the same ground.
#pragma once
#include <complex>
#include <optional>
#include "sar/spectraldiversity/BurstPixels.h"
#include "sar/spectraldiversity/SpectralDiversitySettings.h"

inline namespace tessarin {

struct CorrelationPeak {
    double azimuth, range;  // lines and samples that the second image has to be followed by
    double height;          // 1: the same image, 0: another one
};
// Compares the brightness in two windows without carrier. Empty where there is nothing to see.
std::optional<CorrelationPeak> findCorrelationPeak(const ComplexPixels& reference, const ComplexPixels& secondary,
                                                   const SpectralDiversitySettings& settings);
// The peaks of the windows in the middle of all bursts, as far as they reach the settings' threshold.
std::vector<CorrelationPeak> correlateBursts(const BurstPixels& reference, const BurstPixels& secondary,
                                             const SpectralDiversitySettings& settings);

// What a window in the overlap of two bursts tells. The interferograms of the two differ by this phase, which grows with the shift that is
// left: by one turn every 1 / turnsPerLine lines.
struct OverlapPhase {
    std::complex<double> direction;  // of length 1
    double turnsPerLine, coherence;
};
// Moves the second image back by `shift` (samples, lines) first.
std::vector<OverlapPhase> compareOverlaps(const BurstPixels& reference, const BurstPixels& secondary, cv::Point2d shift,
                                          const SpectralDiversitySettings& settings);

struct WeightedShift {
    double shift, weight;
};
// The lines that are left, and the sum of all weights. Empty when no window has any.
std::optional<WeightedShift> solvePhases(const std::vector<OverlapPhase>& phases, const SpectralDiversitySettings& settings);
// One shift for all: the median (L1), the mean (L2), or the mean of what lies near the median.
std::optional<WeightedShift> combineShifts(std::vector<WeightedShift> shifts, SpectralDiversitySettings::NetworkMethod method, double near);

}
