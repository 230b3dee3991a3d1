/*
 * Measures the shift between two images in two stages. correlateBursts compares the brightness of
 * windows in each burst, which finds large shifts but with limited precision. compareOverlaps then
 * takes the shift found so far, forms an interferogram in both bursts of each overlap and compares
 * their phases; solvePhases turns these into the small shift that is left. combineShifts merges
 * weighted shifts for both stages. The measurements run as independent items on several workers
 * and share only data that they read.
 */
#include "sar/spectraldiversity/ShiftEstimation.h"
#include <numeric>
#include "sar/spectraldiversity/SpectralDiversityOperator.h"

inline namespace tessarin {

namespace {

// Brightness has twice the bandwidth of the complex pixels, so it needs twice as many samples. The mean is subtracted.
cv::Mat1d doubledBrightness(const ComplexPixels& pixels) {
    const int height = pixels.rows, width = pixels.cols;
    // The inverse transform below divides by four times as many pixels as went in, so the
    // brightness comes out smaller by a constant factor. findCorrelationPeak divides by the energy
    // of both images, which cancels it.
    ComplexPixels spectrum, padded(height * 2, width * 2, cv::Vec2d());
    cv::dft(pixels, spectrum);
    for (const int y : {0, height / 2})
        for (const int x : {0, width / 2}) {  // negative frequencies stay at the far end
            // For a width of 8, columns 0 to 3 keep their place and columns 4 to 7 move to 12 to
            // 15 of the 16. The gap between them stays 0. This needs a spectrum centred on
            // frequency 0, so the carrier must have been removed.
            const cv::Rect from(x, y, x ? width - x : width / 2, y ? height - y : height / 2);
            spectrum(from).copyTo(padded(from + cv::Point(x ? width : 0, y ? height : 0)));
        }
    cv::dft(padded, padded, cv::DFT_INVERSE | cv::DFT_SCALE);
    cv::Mat1d brightness(padded.size());
    std::transform(padded.begin(), padded.end(), brightness.begin(), [](const cv::Vec2d& pixel) { return pixel.dot(pixel); });
    brightness -= cv::mean(brightness)[0];
    return brightness;
}

double kernel(double distance, double reach) {  // a windowed sinc function for interpolation; 0 from `reach` on
    if (std::abs(distance) >= reach) return 0;
    if (std::abs(distance) < 1e-9) return 1;
    // The taper lets the sinc fade to 0 at `reach`; a plain sinc cut off there would leave a jump
    // in the interpolated values.
    const double taper = std::cos(M_PI * 0.5 * distance / reach);
    return std::sin(M_PI * distance) / (M_PI * distance) * taper * taper;
}

// The offset of the interpolated maximum from the centre, about one at most. `neighbours` holds the values around the highest one.
cv::Point2d refinePeak(const cv::Mat1d& neighbours, uint64_t oversampling, double& height) {
    // The division is between integers, so the centre is a whole index: 4 for 9 columns.
    const cv::Point2d middle(neighbours.cols / 2, neighbours.rows / 2);
    const auto valueAt = [&](cv::Point2d offset) {
        double sum = 0;
        for (int y = 0; y < neighbours.rows; ++y) {
            double row = 0;
            for (int x = 0; x < neighbours.cols; ++x) row += neighbours(y, x) * kernel(x - middle.x - offset.x, middle.x + 1);
            sum += row * kernel(y - middle.y - offset.y, middle.y + 1);
        }
        return sum;
    };
    cv::Point2d peak;
    const double step = 1 / double(oversampling);
    // Climbs in steps of 0.5, 0.25 and so on, as long as one of the four directions is higher, and
    // halves the step when none is. An oversampling of 8 ends with steps of 0.125. Only a strictly
    // higher value counts as a move, so the search cannot circle between equal points.
    for (double size = 0.5; size >= step; size /= 2)
        for (bool moved = true; moved;) {
            moved = false;
            for (const cv::Point2d& move : {cv::Point2d(size, 0), cv::Point2d(-size, 0), cv::Point2d(0, size), cv::Point2d(0, -size)}) {
                const cv::Point2d next = peak + move;
                if (std::max(std::abs(next.x), std::abs(next.y)) <= 1 && valueAt(next) > valueAt(peak)) peak = next, moved = true;
            }
        }
    // This is the height at the last grid point; the parabola below refines only the position.
    height = valueAt(peak);
    const auto vertex = [&](cv::Point2d move) {  // of a parabola through the neighbours
        const double before = valueAt(peak - move), after = valueAt(peak + move), curvature = before - 2 * height + after;
        // The result is in units of the step. Values of 0.8, 1 and 0.9 give a curvature of -0.3
        // and a vertex at 0.5 * -0.1 / -0.3, about 0.17 towards the higher neighbour. Without a
        // real maximum the grid point is kept.
        return curvature < 0 ? std::clamp(0.5 * (before - after) / curvature, -1., 1.) : 0;
    };
    return peak + cv::Point2d(vertex({step, 0}), vertex({0, step})) * step;
}

struct Overlap {
    size_t burst;  // and the next one
    int64_t lines;  // from the start of the first burst to that of the second
    cv::Rect area;  // valid in both, in the first burst
};

int64_t linesBetween(const CplxRSDS1::SubswathInfoS1& swath, size_t first, size_t second) {
    // The times are in days, and so is the interval with the suffix MJD; azimuthTimeInterval, used
    // for frequencies, is in seconds. Rounding removes the small errors of the time difference.
    return std::llround((swath.firstLineTimes[second] - swath.firstLineTimes[first]) / swath.azimuthTimeIntervalMJD);
}

std::vector<Overlap> findOverlaps(const CplxRSDS1::SubswathInfoS1& swath) {
    std::vector<Overlap> overlaps;
    for (size_t burst = 0; burst + 1 < swath.numberOfBursts; ++burst) {
        // A negative first valid line marks a burst without valid lines.
        if (swath.firstValidLines[burst] < 0 || swath.firstValidLines[burst + 1] < 0) continue;
        const int64_t lines = linesBetween(swath, burst, burst + 1);
        // Adding `lines` turns lines of the next burst into lines of this one. If the next burst
        // starts 1300 lines later and both are valid from 20 to 1480, the overlap runs from 1320
        // to 1480, which is 161 lines.
        const int64_t top = std::max(swath.firstValidLines[burst], swath.firstValidLines[burst + 1] + lines);
        const int64_t bottom = std::min(swath.lastValidLines[burst], swath.lastValidLines[burst + 1] + lines);
        const int64_t samples = swath.lastValidSample - swath.firstValidSample + 1;
        if (bottom > top && samples > 1)
            overlaps.push_back({burst, lines, cv::Rect(int(swath.firstValidSample), int(top), int(samples), int(bottom - top + 1))});
    }
    return overlaps;
}

// How many lines earlier than in the reference image a burst of the second image begins, relative to its first burst.
double burstDelay(const BurstPixels& reference, const BurstPixels& secondary, size_t burst) {
    // If burst 3 starts 4000 lines after the first burst in the reference but 3998 in the second
    // image, the delay is 2, and the same ground lies two lines further down in the second image's
    // burst. An offset between the first bursts themselves is not included; it is part of the
    // measured shift.
    return double(linesBetween(reference.GetSwath(), 0, burst) - linesBetween(secondary.GetSwath(), 0, burst));
}

// The product of one image with the conjugate of the other, summed over small cells, and the largest magnitude that each sum can have.
struct Interferogram {
    std::vector<std::complex<double>> cells;
    std::vector<double> powers;

    Interferogram(const ComplexPixels& a, const ComplexPixels& b) {
        // Cells at the right and lower edge can be smaller. `b` must have the size of `a`, because
        // only the size of `a` is checked.
        constexpr int height = 4, width = 16;
        for (int top = 0; top < a.rows; top += height)
            for (int left = 0; left < a.cols; left += width) {
                std::complex<double> sum;
                double powerA = 0, powerB = 0;
                for (int y = top; y < std::min(top + height, a.rows); ++y)
                    for (int x = left; x < std::min(left + width, a.cols); ++x) {
                        const cv::Vec2d &pixelA = a(y, x), &pixelB = b(y, x);
                        sum += std::complex(pixelA[0], pixelA[1]) * std::complex(pixelB[0], -pixelB[1]);
                        powerA += pixelA.dot(pixelA);
                        powerB += pixelB.dot(pixelB);
                    }
                cells.push_back(sum);
                // By the Cauchy-Schwarz inequality the magnitude of the sum cannot exceed this, so
                // their ratio lies between 0 and 1.
                powers.push_back(std::sqrt(powerA * powerB));
            }
    }
};

template<typename Result> std::vector<Result> collect(size_t items, const std::function<std::optional<Result>(size_t)>& work) {
    // Each item writes only to its own slot, so no lock is needed, and the results keep the order
    // of the items whichever worker finishes first.
    std::vector<std::optional<Result>> results(items);
    const HRESULT status = runWorkers(int64_t(items), usefulWorkers(), [&](int64_t item, int32_t) {
        results[size_t(item)] = work(size_t(item));
        return S_OK;
    });
    if (FAILED(status)) throw ComError(status);
    std::vector<Result> values;
    for (const auto& result : results)
        if (result) values.push_back(*result);
    return values;
}

}

std::optional<CorrelationPeak> findCorrelationPeak(const ComplexPixels& reference, const ComplexPixels& secondary,
                                                   const SpectralDiversitySettings& settings) {
    cv::Mat1d a = doubledBrightness(reference), b = doubledBrightness(secondary);
    const double scale = std::sqrt(a.dot(a) * b.dot(b));
    // Written as a negation so that NaN is rejected too.
    if (!(scale > 0)) return {};
    cv::dft(a, a);
    cv::dft(b, b);
    // The flag conjugates the second factor, the reference. The peak therefore lies at the
    // position in the second image minus that in the reference.
    cv::mulSpectrums(b, a, a, 0, true);
    cv::dft(a, a, cv::DFT_INVERSE | cv::DFT_SCALE);
    cv::Point maximum;
    cv::minMaxLoc(a, nullptr, nullptr, nullptr, &maximum);

    const cv::Point reach(int(settings.rangeAccuracy / 2), int(settings.azimuthAccuracy / 2));
    cv::Mat1d neighbours(2 * reach.y + 1, 2 * reach.x + 1);
    // The correlation is circular, so a peak near the edge has neighbours on the opposite side.
    // Adding the size before the remainder keeps the index from being negative.
    for (int y = 0; y < neighbours.rows; ++y)
        for (int x = 0; x < neighbours.cols; ++x)
            neighbours(y, x) = a((maximum.y + y - reach.y + a.rows) % a.rows, (maximum.x + x - reach.x + a.cols) % a.cols);
    double height = 0;
    const cv::Point2d peak = cv::Point2d(maximum) + refinePeak(neighbours, settings.oversampling, height);
    // Positions in the upper half are negative shifts, and the halving undoes the doubled
    // sampling. With 128 columns from a window of 64, position 125 becomes -3 and then -1.5
    // samples. Shifts beyond half a window therefore cannot be told apart.
    const auto shift = [](double position, int size) { return (position > size / 2 ? position - size : position) / 2; };
    return CorrelationPeak{shift(peak.y, a.rows), shift(peak.x, a.cols), height / scale};
}

std::vector<CorrelationPeak> correlateBursts(const BurstPixels& reference, const BurstPixels& secondary,
                                             const SpectralDiversitySettings& settings) {
    const auto& swath = reference.GetSwath();
    // Only bursts that both images have are compared.
    const size_t bursts = std::min(swath.numberOfBursts, secondary.GetSwath().numberOfBursts);
    const auto width = int(settings.windowWidth), height = int(settings.windowHeight);
    const auto windows = settings.windowsPerOverlap;
    const double slack = double(swath.lastValidSample - swath.firstValidSample + 1 - width);
    return collect<CorrelationPeak>(bursts * windows, [&](size_t item) -> std::optional<CorrelationPeak> {
        const size_t burst = item / windows;
        if (swath.firstValidLines[burst] < 0) return {};
        // With 900 samples of slack and three windows the offsets are 150, 450 and 750.
        const double offset = slack * (double(item % windows) + 0.5) / double(windows);  // evenly spaced; the windows may overlap
        const cv::Rect window(int(double(swath.firstValidSample) + offset),
                              int((swath.firstValidLines[burst] + swath.lastValidLines[burst] + 1 - height) / 2), width, height);
        // Moves the window to the same ground in the second image, so that the peak holds only the
        // shift that is common to the bursts.
        const double delay = burstDelay(reference, secondary, burst);
        auto peak = findCorrelationPeak(reference.ReadWithoutCarrier(burst, window),
                                        secondary.ReadWithoutCarrier(burst, window + cv::Point(0, int(delay))), settings);
        return peak && peak->height >= settings.peakThreshold ? peak : std::nullopt;
    });
}

std::vector<OverlapPhase> compareOverlaps(const BurstPixels& reference, const BurstPixels& secondary, cv::Point2d shift,
                                          const SpectralDiversitySettings& settings) {
    const auto& swath = reference.GetSwath();
    const auto overlaps = findOverlaps(swath);
    const auto windows = settings.windowsPerOverlap;
    return collect<OverlapPhase>(overlaps.size() * windows, [&](size_t item) -> std::optional<OverlapPhase> {
        const Overlap& overlap = overlaps[item / windows];
        if (overlap.burst + 1 >= secondary.GetSwath().numberOfBursts) return {};
        cv::Rect window = overlap.area;
        // Samples left over by the division are not used.
        window.width /= int(windows);
        window.x += window.width * int(item % windows);
        if (window.empty()) return {};
        // The same ground in the next burst. Both windows have the same size, so equal cell
        // indices mean equal ground in the loop below.
        const cv::Rect nextWindow = window - cv::Point(0, int(overlap.lines));
        const auto interferogram = [&](size_t burst, const cv::Rect& area) {
            // Both images keep their carrier here. A remaining azimuth shift then turns the phase
            // in proportion to the carrier frequency, which differs between the two bursts.
            const cv::Point2d by = shift + cv::Point2d(0, burstDelay(reference, secondary, burst));
            return Interferogram(reference.Read(burst, area), secondary.ReadShifted(burst, area, by));
        };
        const auto first = interferogram(overlap.burst, window), second = interferogram(overlap.burst + 1, nextWindow);

        std::complex<double> sum;
        double coherentPower = 0, power = 0;
        for (size_t i = 0; i < first.cells.size(); ++i) {
            // Subtracts the phase of the first interferogram from that of the second. What both
            // bursts see alike, such as terrain, cancels out; the effect of the remaining shift
            // stays, because the frequencies differ.
            sum += second.cells[i] * std::conj(first.cells[i]);
            coherentPower += std::sqrt(std::abs(first.cells[i]) * std::abs(second.cells[i]));
            power += std::sqrt(first.powers[i] * second.powers[i]);
        }
        const double sample = window.x + window.width * 0.5, line = window.y + window.height * 0.5;
        const double frequency = reference.GetFrequency(overlap.burst + 1, sample, line - double(overlap.lines)) -
                                 reference.GetFrequency(overlap.burst, sample, line);
        // A difference of 5000 Hz and an interval of 0.002 s give 10 turns per line, so the phase
        // repeats every 0.1 lines and only remaining shifts within 0.05 lines are unambiguous.
        const double turnsPerLine = frequency * swath.azimuthTimeInterval;
        // Must come before the divisions: a window without signal has a sum and a power of 0.
        // Rounding can lift the coherence slightly above 1, hence the limit.
        if (!(std::abs(sum) > 0) || !(std::abs(turnsPerLine) > 0)) return {};
        return OverlapPhase{sum / std::abs(sum), turnsPerLine, std::min(coherentPower / power, 1.)};
    });
}

std::optional<WeightedShift> solvePhases(const std::vector<OverlapPhase>& phases, const SpectralDiversitySettings& settings) {
    std::vector<std::pair<OverlapPhase, double>> weightedPhases;
    std::vector<WeightedShift> shifts;
    double totalWeight = 0, maxTurns = 0;
    for (const auto& phase : phases) {
        const double weight = SpectralDiversityOperator::WeightFunction::GetWeight(settings.weightFunction, phase.coherence,
                                                                                   settings.coherenceThreshold, nullptr);
        if (!(weight > 0)) continue;
        weightedPhases.emplace_back(phase, weight);
        // The angle lies within half a turn, so each window gives the smallest shift that explains
        // its phase. Needs turnsPerLine other than 0, which compareOverlaps ensures.
        shifts.push_back({std::arg(phase.direction) / (2 * M_PI * phase.turnsPerLine), weight});
        totalWeight += weight;
        maxTurns = std::max(maxTurns, std::abs(phase.turnsPerLine));
    }
    if (shifts.empty()) return {};
    if (settings.estimator == SpectralDiversitySettings::EstimatorAverage)
        return combineShifts(std::move(shifts), SpectralDiversitySettings::MethodL2, 0);

    // The shift that aligns the phases of all windows, found in steps of a small part of a turn.
    const auto agreement = [&](double shift) {
        double sum = 0;
        for (const auto& [phase, weight] : weightedPhases)
            sum += weight * std::real(phase.direction * std::polar(1., -2 * M_PI * phase.turnsPerLine * shift));
        return sum;
    };
    const int steps = int(settings.oversampling);
    const double step = 1 / (maxTurns * steps);
    double peak = 0;
    // Covers half a turn of the fastest window to either side: with 10 turns per line and 50
    // steps, from -0.05 to 0.05 lines in steps of 0.002. The search starts from 0, which wins
    // unless another shift is strictly better.
    for (int i = -steps / 2; i <= steps / 2; ++i)
        if (agreement(i * step) > agreement(peak)) peak = i * step;
    const double before = agreement(peak - step), after = agreement(peak + step), curvature = before - 2 * agreement(peak) + after;
    return WeightedShift{curvature < 0 ? peak + 0.5 * step * (before - after) / curvature : peak, totalWeight};
}

std::optional<WeightedShift> combineShifts(std::vector<WeightedShift> shifts, SpectralDiversitySettings::NetworkMethod method,
                                           double near) {
    const auto sumWeights = [&] {
        return std::accumulate(shifts.begin(), shifts.end(), 0., [](double total, const auto& entry) { return total + entry.weight; });
    };
    double total = sumWeights();
    if (!(total > 0)) return {};
    if (method != SpectralDiversitySettings::MethodL2) {
        std::sort(shifts.begin(), shifts.end(), [](const auto& a, const auto& b) { return a.shift < b.shift; });
        double cumulativeWeight = 0;
        // Weights 1, 1 and 3 on the shifts 0, 1 and 2 have half their total at 2.5. The running
        // sums are 1, 2 and 5, so the median is 2. The order of the sorting matters, since the sum
        // grows with each entry visited.
        const auto middle = std::find_if(shifts.begin(), shifts.end(),
                                         [&](const auto& entry) { return (cumulativeWeight += entry.weight) >= total / 2; });
        const double median = middle->shift;
        if (method == SpectralDiversitySettings::MethodL1) return WeightedShift{median, total};
        // The entry of the median has a distance of 0 and stays, so the new total is above 0 as
        // long as no weight is negative.
        std::erase_if(shifts, [&](const auto& entry) { return std::abs(entry.shift - median) > near; });
        total = sumWeights();
    }
    double mean = 0;
    for (const auto& entry : shifts) mean += entry.shift * entry.weight / total;
    return WeightedShift{mean, total};
}

}
