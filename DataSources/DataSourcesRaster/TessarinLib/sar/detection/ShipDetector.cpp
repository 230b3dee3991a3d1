#include "sar/detection/ShipDetector.h"
#include "sar/detection/ChannelIslands.h"
#include "sar/detection/DetectionStatistics.h"
#include "sar/detection/DiagnosticLog.h"
#include "sar/detection/InParallel.h"

inline namespace tessarin {

namespace ShipDetectionUtil {

std::vector<int32_t> ChannelIslands::compact() {
    std::vector<int32_t> newLabels(boxes.size(), -1);
    if (boxes.size() < 2) return newLabels;
    newLabels[0] = 0;
    int32_t count = 1;
    for (size_t label = 1; label < boxes.size(); ++label) {
        if (boxes[label].empty()) continue;
        boxes[size_t(count)] = boxes[label];
        newLabels[label] = count++;
    }
    for (int32_t label = 1; label < int32_t(newLabels.size()); ++label)  // in ascending order, so that each new label is already free
        if (const int32_t newLabel = newLabels[size_t(label)]; newLabel > 0 && newLabel != label)
            boxes[size_t(newLabel)].visit([&](int32_t i, int32_t j) { if (labels(i, j) == label) labels(i, j) = newLabel; });
    boxes.resize(size_t(count));
    return newLabels;
}

namespace {

void findGlobalOutliers(ChannelIslands& channel, const TwoDimCharArray& mask, signed char validValue, const ShipDetector& settings) {
    std::vector<std::vector<double>> parts(size_t((mask.nj + rowsAtOnce - 1) / rowsAtOnce));
    inParallel(int64_t(parts.size()), [&](int64_t part) {
        const uint64_t count = uint64_t(rowsAtOnce) * uint64_t(mask.ni), first = uint64_t(part) * count;
        SampleCollector collector(mask.size(), count);
        for (uint64_t k = first; k < std::min(first + count, mask.size()); ++k)
            if (const double value = channel.values[k]; mask[k] == validValue && value >= settings.minValue && value <= settings.maxValue)
                collector.add(value);
        parts[size_t(part)] = std::move(collector.values);
    });
    std::vector<double> sample;
    for (const auto& part : parts) sample.insert(sample.end(), part.begin(), part.end());
    constexpr double looksOfScenes = 5;  // regardless of the product
    const KDistribution sea = fitKDistribution(trimSample(std::move(sample), 0.99, 100), looksOfScenes);
    const std::string& name = channel.name;
    const bool crossPolarised = name.size() > 2 && name[name.size() - 1] != name[name.size() - 2];
    const double threshold = computeKDistributionThreshold(crossPolarised ? 2 : 4, sea.mean, sea.shape, settings.numLooks);
    logLine("global threshold = ", threshold);
    growIslandsAboveThreshold(channel.labels, channel.boxes, channel.values, mask, validValue, threshold);
}

// Keeps only islands that are more than ten times as bright as the ring around them.
void removeBlendedIslands(ChannelIslands& channel, const TwoDimCharArray& mask, signed char validValue, int32_t ringWidth) {
    TwoDimIntArray& labels = channel.labels;
    std::vector<int32_t> reachedPixels;  // the islands, then one ring after the other, whose pixels are labelled -1
    const int32_t islands = int32_t(channel.boxes.size());
    for (int32_t label = 1; label < islands; ++label)
        channel.visitIsland(label, [&](int32_t i, int32_t j) { reachedPixels.push_back(labels.ij2l(i, j)); });
    const size_t islandPixels = reachedPixels.size();
    size_t begin = 0;
    for (int32_t ring = 0; ring < ringWidth; ++ring) {
        const size_t end = reachedPixels.size();
        for (; begin < end; ++begin) {
            const int32_t i = reachedPixels[begin] % labels.ni, j = reachedPixels[begin] / labels.ni;
            DataUtilities::bbox{i, i, j, j}.widened(1, labels.ni, labels.nj).visit([&](int32_t column, int32_t row) {
                const int32_t k = labels.ij2l(column, row);
                if (labels[k] || mask[k] != validValue) return;
                labels[k] = -1;
                reachedPixels.push_back(k);
            });
        }
    }

    const auto valueAtRank = [](std::vector<double>& sample, size_t rank) {
        std::nth_element(sample.begin(), sample.begin() + rank, sample.end());
        return sample[rank];
    };
    std::vector<char> standsOut(channel.boxes.size());
    constexpr int32_t batch = 256;
    inParallel((islands + batch - 1) / batch, [&](int64_t item) {
        std::vector<double> island, ring;
        for (int32_t label = int32_t(item) * batch; label < std::min((int32_t(item) + 1) * batch, islands); ++label) {
            if (channel.boxes[size_t(label)].empty()) continue;
            island.clear(), ring.clear();
            channel.boxes[size_t(label)].widened(ringWidth, labels.ni, labels.nj).visit([&](int32_t i, int32_t j) {
                const int32_t pixelLabel = labels(i, j);
                if (pixelLabel == label) island.push_back(channel.values(i, j));
                if (pixelLabel < 0) ring.push_back(channel.values(i, j));
            });
            standsOut[size_t(label)] = ring.size() * 2 >= island.size() && ring.size() >= size_t(2 * ringWidth + 1) &&
                                       valueAtRank(island, 9 * island.size() / 10) > 10 * valueAtRank(ring, 2 * ring.size() / 3);
        }
    });
    for (int32_t label = 1; label < islands; ++label)
        if (!standsOut[size_t(label)]) channel.remove(label);
    for (size_t k = islandPixels; k < reachedPixels.size(); ++k) labels[reachedPixels[k]] = 0;
    channel.compact();
}

std::vector<int32_t> overlappingIslands(const ChannelIslands& channel, int32_t label, const ChannelIslands& other) {
    std::vector<int32_t> result;
    channel.visitIsland(label, [&](int32_t i, int32_t j) {
        if (const int32_t found = other.labels(i, j); found && (result.empty() || result.back() != found)) result.push_back(found);
    });
    std::sort(result.begin(), result.end());
    result.erase(std::unique(result.begin(), result.end()), result.end());
    return result;
}

// Removes islands that no other channel shows, except for strong ones. With `merge`, islands connected by one of another channel are
// merged.
void confirmAcrossChannels(std::vector<ChannelIslands>& channels, bool merge) {
    if (channels.size() < 2) return;
    for (ChannelIslands& channel : channels) {
        int32_t cleared = 0;
        const int32_t entries = int32_t(channel.boxes.size());
        for (int32_t label = 1; label < entries; ++label) {
            if (channel.boxes[size_t(label)].empty() || channel.boxes[size_t(label)].strong) continue;
            bool confirmed = false;
            for (ChannelIslands& other : channels) {
                if (&other == &channel) continue;
                const std::vector<int32_t> matches = overlappingIslands(channel, label, other);
                confirmed |= !matches.empty();
                for (size_t k = 1; merge && k < matches.size(); ++k) {
                    DataUtilities::bbox& mergedBox = other.boxes[size_t(matches[0])];
                    other.visitIsland(matches[k], [&](int32_t i, int32_t j) { mergedBox.extend(i, j); });
                    other.relabel(matches[k], matches[0]);
                }
            }
            if (!confirmed) channel.remove(label), ++cleared;
        }
        logLine("correlateOutlierPixels(): cleared ", cleared, " boxes on channel ", channel.name, " out of ", entries, ", remaining ",
                entries - cleared);
        channel.compact();
    }
}

// A bright peak causes streaks along rows and columns. Removes pixels that are streaks in the first channel, and in all others that have
// an island there.
void removeStreaks(std::vector<ChannelIslands>& channels) {
    std::vector<TwoDimCharArray> flags;
    for (const ChannelIslands& channel : channels)
        flagIslandStreakPixels(flags.emplace_back(channel.labels.ni, channel.labels.nj, 0), channel.labels, channel.boxes, channel.values);
    std::vector<int32_t> streaks;
    for (const DataUtilities::bbox& box : channels[0].boxes)
        box.visit([&](int32_t i, int32_t j) {
            bool shared = flags[0](i, j);
            for (size_t c = 1; shared && c < channels.size(); ++c) shared = !channels[c].labels(i, j) || flags[c](i, j);
            if (shared) streaks.push_back(flags[0].ij2l(i, j));
        });
    for (ChannelIslands& channel : channels)
        for (const int32_t k : streaks) channel.labels[k] = 0;
}

}

void ShipDetector::doWork(const std::vector<TwoDimDoubleArray>& values, TwoDimCharArray& mask, signed char validValue,
                          signed char excludedValue, const std::vector<std::string>& channelNames, Boxes& boxes) const {
    shrinkValidArea(mask, borderWidth, validValue, excludedValue);
    std::vector<ChannelIslands> channels;
    channels.reserve(values.size());
    for (size_t c = 0; c < values.size(); ++c) {
        ChannelIslands& channel = channels.emplace_back(values[c], channelNames[c]);
        findGlobalOutliers(channel, mask, validValue, *this);
        logLine("Found ", channel.boxes.size() - 1, " outlier islands, based on global stats, on channel ", channel.name);
        removeBlendedIslands(channel, mask, validValue, 6);
        logLine("Left with ", channel.boxes.size() - 1, " outlier islands,  after filtering based on neighborhood info, on channel ",
                channel.name);
    }
    confirmAcrossChannels(channels, false);
    for (ChannelIslands& channel : channels) keepLocalOutliers(channel, mask, validValue, *this);
    confirmAcrossChannels(channels, true);

    if (!channels.empty()) removeStreaks(channels);
    mask.reset(0);
    for (const ChannelIslands& channel : channels)
        for (const DataUtilities::bbox& box : channel.boxes)
            box.visit([&](int32_t i, int32_t j) { if (channel.labels(i, j)) mask(i, j) = 1; });
    boxes = channels.size() == 1 ? channels[0].boxes : matchedBoxes(channels);
}

void ShipDetector::doWork(const std::vector<TwoDimDoubleArray>& channels, TwoDimCharArray& mask, TwoDimCharArray& boxMask,
                          signed char validValue, signed char excludedValue, const std::vector<std::string>& channelNames,
                          Boxes& boxes) const {
    doWork(channels, mask, validValue, excludedValue, channelNames, boxes);
    boxMask.reset(0);
    drawFrames(boxMask, boxes, -50);
}

// One box per ship, although each channel has its own.
Boxes ShipDetector::matchedBoxes(const std::vector<ChannelIslands>& channels) const {
    struct Island {
        size_t channel, label;
        bool operator==(const Island&) const = default;
    };
    std::vector<Boxes> boxes;
    std::vector<std::vector<std::vector<Island>>> partners;
    for (const ChannelIslands& channel : channels) {
        boxes.push_back(channel.boxes);
        partners.emplace_back(channel.boxes.size());
    }
    const auto eachIsland = [&](auto&& visit) {
        for (size_t c = 0; c < boxes.size(); ++c)
            for (size_t label = 1; label < boxes[c].size(); ++label)
                if (!boxes[c][label].empty()) visit(Island{c, label}, boxes[c][label], partners[c][label]);
    };
    eachIsland([&](Island island, auto&, auto& matches) {
        for (size_t d = island.channel + 1; d < channels.size(); ++d)
            for (const int32_t label : overlappingIslands(channels[island.channel], int32_t(island.label), channels[d])) {
                matches.push_back({d, size_t(label)});
                partners[d][size_t(label)].push_back(island);
            }
    });

    Boxes ships(1);
    eachIsland([&](Island, auto& box, auto& matches) {
        if (!matches.empty()) return;
        if (box.strong) ships.push_back(box);
        box.clear();
    });
    eachIsland([&](Island island, auto&, auto& matches) {
        if (matches.size() != 1 || matches[0].channel < island.channel) return;
        auto& matchPartners = partners[matches[0].channel][matches[0].label];
        if (matchPartners == std::vector{island}) matchPartners.clear();
    });
    if (channels.size() == 2)
        eachIsland([&](Island, auto& box, auto& matches) {  // islands that the other channel shows in parts
            if (matches.size() < 2) return;
            ships.push_back(box);
            box.clear();
            for (const Island& part : matches) boxes[part.channel][part.label].clear();
            matches.clear();
        });
    eachIsland([&](Island, auto& box, auto& matches) {
        if (matches.empty()) return;
        const DataUtilities::bbox* choice = &box;
        int32_t extentI = box.iMax - box.iMin, extentJ = box.jMax - box.jMin;
        for (const Island& partner : matches) {
            const DataUtilities::bbox& other = boxes[partner.channel][partner.label];
            if (other.empty()) continue;
            const int32_t otherI = other.iMax - other.iMin, otherJ = other.jMax - other.jMin;
            if (otherI > extentI && otherJ > extentJ && !tooLarge(otherI, otherJ)) choice = &other, extentI = otherI, extentJ = otherJ;
        }
        if ((extentI >= minSizeI || extentJ >= minSizeJ) && !tooLarge(extentI, extentJ)) ships.push_back(*choice);
    });
    return ships;
}

}

}
