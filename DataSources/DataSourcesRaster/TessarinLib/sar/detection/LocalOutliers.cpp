/*
 * Removes the bright islands of a channel that the sea clutter around them could explain by
 * chance. keepLocalOutliers first finds or adds a ClutterMap entry for each island, then has the
 * entries measured in parallel, and only then weighs the island's pixels against the fitted
 * distribution. Survivors are renumbered, joined with islands that lie in their streaks, and
 * checked for size. Evidence is indexed by label, so it must be carried over after each call of
 * compact().
 */
#include <map>
#include <mutex>
#include "sar/detection/ChannelIslands.h"
#include "sar/detection/DetectionStatistics.h"
#include "sar/detection/InParallel.h"
#include "sar/detection/ShipDetector.h"

inline namespace tessarin {

namespace ShipDetectionUtil {

namespace {

using Box = DataUtilities::bbox;

struct Clutter {
    int32_t i, j, outer, inner;  // the centre, and the half sizes of the sampled square and of its excluded core
    Box reach;                   // islands around its centre share this clutter
    double mean = 0;
    std::shared_ptr<const KDistributionTail> tail = nullptr;  // null if there is nothing to compare with
};

// Add the entries first and measure them afterwards, because measure() works on those present at
// that time. Callers keep indexes, since push_back may move the entries. The values, mask and
// settings are held by reference and must outlive the map.
class ClutterMap {
public:
    ClutterMap(const TwoDimDoubleArray& values, const TwoDimCharArray& mask, signed char validValue, const ShipDetector& settings)
        : values(values), mask(mask), validValue(validValue), settings(settings) {}

    size_t findOrAdd(int32_t i, int32_t j) {  // the index in `clutter`; `measure` computes the entry
        // Near means within a quarter of the box's extent from its middle: a reach from 90 to 110
        // has the middle 100 and accepts 95 to 105. The first matching entry is taken.
        const auto near = [](int32_t pixel, int32_t low, int32_t high) { return std::abs(pixel - (low + high) / 2) <= (high - low) / 4; };
        const auto entry = std::find_if(clutter.begin(), clutter.end(), [&](const Clutter& other) {
            return near(i, other.reach.iMin, other.reach.iMax) && near(j, other.reach.jMin, other.reach.jMax);
        });
        const size_t index = size_t(entry - clutter.begin());
        if (entry != clutter.end()) return index;
        const bool openSea = (mask.ni > 500 || mask.nj > 500) && isOpenSea(i, j);  // the large core would cover a smaller scene
        const int32_t outer = openSea ? 400 : 200, inner = openSea ? 250 : 10;
        clutter.push_back({i, j, outer, inner, Box{i, i, j, j}.widened(inner, mask.ni, mask.nj)});
        return index;
    }

    void measure() {
        std::mutex tailsMutex;
        std::map<double, std::shared_ptr<const KDistributionTail>> tails;  // by shape
        inParallel(int64_t(clutter.size()), [&](int64_t k) {
            Clutter& entry = clutter[size_t(k)];
            const std::vector<double> sample = sampleAround(entry.i, entry.j, entry.outer, entry.inner);
            if (sample.empty()) return;
            const KDistribution sea = fitKDistribution(sample, settings.numLooks);
            entry.mean = sea.mean;
            // Each call writes its own entry, but the map of tails is shared. Creating a tail
            // under the lock lets entries of exactly equal shape use one object; their different
            // means are divided out in weigh().
            const std::lock_guard guard(tailsMutex);
            auto& tail = tails[sea.shape];
            if (!tail) tail = std::make_shared<KDistributionTail>(sea.shape, settings.numLooks);
            entry.tail = tail;
        });
    }

    std::vector<Clutter> clutter;

private:
    // One pixel with another mask value is enough to deny open sea. The window is clipped to the
    // mask, so the edge of the scene doesn't count against it.
    bool isOpenSea(int32_t i, int32_t j) const {
        for (int32_t row = std::max(j - 250, 0); row <= std::min(j + 400, mask.nj - 1); ++row)
            for (int32_t column = std::max(i - 250, 0); column <= std::min(i + 400, mask.ni - 1); ++column)
                if (mask(column, row) != validValue) return false;
        return true;
    }

    // The valid pixels of a square without its core. The square grows until it contains enough of them.
    std::vector<double> sampleAround(int32_t i, int32_t j, int32_t outer, int32_t inner) const {
        // The full square has 4 * outer * outer pixels and its core 4 * inner * inner, so three
        // quarters must be usable: for 200 and 10, 119700 of 159600. The demand stays the same
        // while the square grows to 240, 288 and so on.
        const int64_t minCount = 3 * (int64_t(outer) * outer - int64_t(inner) * inner);
        for (int pass = 1;; ++pass, outer = int32_t(outer * 1.2)) {
            const int32_t iFirst = std::max(i - outer, 0), iEnd = std::min(i + outer, mask.ni);
            const int32_t jFirst = std::max(j - outer, 0), jEnd = std::min(j + outer, mask.nj);
            const int32_t width = iEnd - iFirst, height = jEnd - jFirst;
            const int32_t iHole = iFirst + width / 2, jHole = jFirst + height / 2;
            const auto visitUsable = [&](auto&& pixel) {
                Box{iFirst, iEnd - 1, jFirst, jEnd - 1}.visit([&](int32_t column, int32_t row) {
                    const bool inHole = column >= iHole - inner && column < iHole + inner && row >= jHole - inner && row < jHole + inner;
                    if (!inHole && mask(column, row) == validValue) pixel(column, row);
                });
            };
            int64_t usableCount = 0;
            visitUsable([&](int32_t, int32_t) { ++usableCount; });
            // Growth ends with enough pixels, at the ninth pass, or once the square spans the
            // whole mask; the sample is then taken from whatever is there.
            if (usableCount < minCount && pass < 9 && (width < mask.ni || height < mask.nj)) continue;
            SampleCollector collector{uint64_t(usableCount)};
            visitUsable([&](int32_t column, int32_t row) {
                // A NaN fails the comparison and is left out.
                if (const double value = values(column, row); value >= settings.minValue && value <= settings.maxValue)
                    collector.add(value);
            });
            return trimSample(std::move(collector.values), 0.99, 100);
        }
    }

    const TwoDimDoubleArray& values;
    const TwoDimCharArray& mask;
    signed char validValue;
    const ShipDetector& settings;
};

struct Evidence {
    double halfMinimum = 0, logProbability = 0;  // logProbability: that clutter alone looks like the island
    size_t pixels = 0;
};

// Adds up to the logarithm of n! times the product of the pixels' tail probabilities: three pixels
// of probability 0.001 each give log(6e-9), about -18.9. The island must have a pixel and the
// clutter a tail.
Evidence weigh(const ChannelIslands& channel, int32_t label, const Clutter& clutter) {
    std::vector<double> island;
    channel.visitIsland(label, [&](int32_t i, int32_t j) { island.push_back(channel.values(i, j)); });
    // Descending order puts the weakest pixel last, where halfMinimum takes it from.
    std::sort(island.rbegin(), island.rend());
    Evidence evidence{island.back() / 2, 0, island.size()};
    for (size_t k = 0; k < island.size(); ++k)
        evidence.logProbability += std::log(double(k + 1)) + clutter.tail->logProbability(island[k] / clutter.mean);
    return evidence;
}

// newLabels maps an old label to its new one; islands without a positive new label lose their
// evidence. Slot 0 keeps its defaults, and `islands` counts it too.
std::vector<Evidence> relabelled(const std::vector<Evidence>& evidence, const std::vector<int32_t>& newLabels, size_t islands) {
    std::vector<Evidence> result(islands);
    for (size_t label = 1; label < newLabels.size(); ++label)
        if (newLabels[label] > 0) result[size_t(newLabels[label])] = evidence[label];
    return result;
}

// The first and last pixel of an island in each of its rows, or in each of its columns.
struct Spans {
    int32_t start;  // of the rows
    std::vector<std::pair<int32_t, int32_t>> lines;

    // A last position of -1 marks a line without pixels.
    Spans(int32_t start, int32_t end) : start(start), lines(size_t(end - start + 1), {std::numeric_limits<int32_t>::max(), -1}) {}
    void extend(int32_t line, int32_t position) {
        auto& [first, last] = lines[size_t(line - start)];
        first = std::min(first, position), last = std::max(last, position);
    }
    // Ties are averaged: if rows 10 to 14 have the lengths 2, 7, 7, 3 and 1, the centre is 11.5.
    double centre() const {  // the mean position of the longest lines
        int32_t longest = -1, count = 0;
        double sum = 0;
        for (size_t k = 0; k < lines.size(); ++k) {
            if (lines[k].second < 0) continue;
            const int32_t length = lines[k].second - lines[k].first;
            if (length > longest) longest = length, count = 0, sum = 0;
            if (length == longest) ++count, sum += double(k);
        }
        return start + (count ? sum / count : 0);
    }
    double reach(double middle) const {
        double farthest = -1;
        for (const auto& [first, last] : lines)
            if (last >= 0) farthest = std::max({farthest, middle - first, last - middle});
        return farthest;
    }
};

// The boxes of the streaks of a large bright island, along its central row and its central column.
std::pair<Box, Box> armsOf(const ChannelIslands& channel, int32_t label, double halfMinimum) {
    const Box& box = channel.boxes[size_t(label)];
    if (box.iMax - box.iMin < 20 && box.jMax - box.jMin < 20) return {};
    Spans rows(box.jMin, box.jMax), columns(box.iMin, box.iMax);
    channel.visitIsland(label, [&](int32_t i, int32_t j) { rows.extend(j, i), columns.extend(i, j); });
    const double iCentre = columns.centre(), jCentre = rows.centre();

    // If brightness falls with the inverse square of the distance, the value times the squared
    // distance is about constant. The profile tests this on the outer half of the central line and
    // up to two lines on either side; a spread above the mean rejects the arm.
    const auto arm = [&](const Spans& lines, double across, double along, bool horizontal) {
        const double reach = lines.reach(along);
        const int32_t line = int32_t(across), lineEnd = horizontal ? channel.labels.nj : channel.labels.ni;
        const auto [first, last] = lines.lines[size_t(line - lines.start)];
        std::vector<double> profile;
        for (int32_t position = first; position <= last; ++position) {
            const double distance = std::abs(position - along);
            if (horizontal ? !(distance > reach / 2) : !(distance >= reach / 2)) continue;
            for (int32_t nearLine = std::max(line - 2, 0); nearLine <= std::min(line + 2, lineEnd - 1); ++nearLine) {
                const int32_t i = horizontal ? position : nearLine, j = horizontal ? nearLine : position;
                if (channel.labels(i, j) == label) profile.push_back(channel.values(i, j) * distance * distance);
            }
        }
        const double mean = computeMean(profile), deviation = std::sqrt(computeVariance(profile, mean));
        if (profile.empty() || mean < 10 || deviation > mean) return Box();
        // The distance at which such a fall reaches halfMinimum, with five deviations as
        // allowance: mean 200, deviation 40 and halfMinimum 1 give the root of 400, so 20. Twice
        // the reach is the limit, 24 for a reach of 12.
        const double length = std::min(std::sqrt((5 * deviation + mean) / halfMinimum), 2 * reach);
        const double iHalf = horizontal ? length : 3, jHalf = horizontal ? 3 : length;
        const auto bound = [](double position, int32_t size) { return std::clamp(saturated<int32_t>(position), 0, size - 1); };
        const int32_t ni = channel.labels.ni, nj = channel.labels.nj;
        return Box{bound(iCentre - iHalf, ni), bound(iCentre + iHalf, ni), bound(jCentre - jHalf, nj), bound(jCentre + jHalf, nj)};
    };
    return {arm(rows, jCentre, iCentre, true), arm(columns, iCentre, jCentre, false)};
}

// An island joins the owner of an arm when its whole box lies in the arm. The evidence isn't
// merged: the owner keeps its own.
void mergeAlongArms(ChannelIslands& channel, const std::vector<Evidence>& evidence) {
    const int32_t islands = int32_t(channel.boxes.size());
    const Boxes oldBoxes = channel.boxes;
    for (int32_t label = 1; label < islands; ++label) {
        if (channel.boxes[size_t(label)].empty()) continue;
        const auto [horizontal, vertical] = armsOf(channel, label, evidence[size_t(label)].halfMinimum);
        if (horizontal.empty() && vertical.empty()) continue;
        for (int32_t other = 1; other < islands; ++other)
            if (other != label && (horizontal.contains(channel.boxes[size_t(other)]) || vertical.contains(channel.boxes[size_t(other)])))
                channel.relabel(other, label);
    }
    // Visiting the old boxes avoids a scan of the whole scene. They may overlap, but extending a
    // box twice by the same pixel changes nothing.
    Boxes newBoxes(oldBoxes.size());
    for (const Box& box : oldBoxes)
        box.visit([&](int32_t i, int32_t j) { if (const int32_t label = channel.labels(i, j)) newBoxes[size_t(label)].extend(i, j); });
    channel.boxes = std::move(newBoxes);
}

}

void keepLocalOutliers(ChannelIslands& channel, const TwoDimCharArray& mask, signed char validValue, const ShipDetector& settings) {
    const double logFalseAlarm = std::log(settings.localFalseAlarmProb);
    std::vector<Evidence> evidence(channel.boxes.size());
    ClutterMap sea(channel.values, mask, validValue, settings);
    std::vector<size_t> clutterIndexes(channel.boxes.size());
    for (size_t label = 1; label < clutterIndexes.size(); ++label)
        if (const Box& box = channel.boxes[label]; !box.empty())
            clutterIndexes[label] = sea.findOrAdd((box.iMin + box.iMax) / 2, (box.jMin + box.jMax) / 2);
    sea.measure();
    for (int32_t label = 1; label < int32_t(clutterIndexes.size()); ++label) {
        if (channel.boxes[size_t(label)].empty()) continue;
        const Clutter& clutter = sea.clutter[clutterIndexes[size_t(label)]];
        if (clutter.tail) evidence[size_t(label)] = weigh(channel, label, clutter);
        // Without a tail the logarithm is still 0, above the limit for a false alarm probability
        // under 1, so the island goes. The negated comparison also removes a NaN.
        if (!(evidence[size_t(label)].logProbability <= logFalseAlarm)) channel.remove(label);
    }
    std::vector<int32_t> newLabels = channel.compact();
    evidence = relabelled(evidence, newLabels, channel.boxes.size());
    mergeAlongArms(channel, evidence);

    for (int32_t label = 1; label < int32_t(channel.boxes.size()); ++label) {
        const Box& box = channel.boxes[size_t(label)];
        if (box.empty()) continue;
        // Merged islands are judged by their joint box. An extent is a difference, so 0 means one
        // pixel: a single pixel goes, and a maxSizeI of 20 admits 21 columns.
        const int32_t extentI = box.iMax - box.iMin, extentJ = box.jMax - box.jMin;
        if ((extentI < 1 && extentJ < 1) || extentI > settings.maxSizeI || extentJ > settings.maxSizeJ) channel.remove(label);
    }
    newLabels = channel.compact();
    evidence = relabelled(evidence, newLabels, channel.boxes.size());
    // Strong demands a probability below the square of the limit, for 1e-6 below 1e-12, and at
    // least five pixels before the merge.
    for (size_t label = 1; label < channel.boxes.size(); ++label)
        channel.boxes[label].strong = 2 * logFalseAlarm > evidence[label].logProbability && evidence[label].pixels > 4;
}

}

}
