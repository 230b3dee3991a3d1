/*
 * Numbers the connected islands of non-zero elements in an array, then joins or filters them by
 * label. labelIslands is the base of the other two functions: it replaces the elements by labels
 * and yields a size per label, with index 0 for the background. mergeNearbyIslands redirects
 * labels through a parent table, and filterIslandsBySize sets rejected ones to 0. Neither
 * renumbers, so gaps may remain among the labels.
 */
#include "sar/detection/IslandLabels.h"
#include <numeric>
#include "sar/detection/DiagnosticLog.h"

inline namespace tessarin {

namespace ShipDetectionUtil {

namespace {

// Equal sizes give the lowest label; without an island the result is 0, since counts[0] is 0.
int32_t labelOfLargest(const std::vector<uint64_t>& counts) {
    return int32_t(std::max_element(counts.begin(), counts.end()) - counts.begin());
}
}

void labelIslands(TwoDimIntArray& array, std::vector<uint64_t>& counts) {
    constexpr int32_t pending = -1;
    for (int32_t& element : array.data) element = element ? pending : 0;
    counts.assign(1, 0);
    const int64_t size = int64_t(array.size());
    std::vector<int32_t> stack;
    for (int64_t first = 0; first < size; ++first) {
        if (array.data[first] != pending) continue;
        const int32_t label = int32_t(counts.size());
        counts.push_back(0);
        const auto addPixel = [&](int64_t position) {
            if (position < 0 || position >= size || array.data[position] != pending) return;
            // Labelling before the push keeps a pixel from entering the stack twice.
            array.data[position] = label;
            ++counts.back();
            stack.push_back(int32_t(position));
        };
        addPixel(first);
        while (!stack.empty()) {
            const int64_t position = stack.back();
            stack.pop_back();
            for (const int64_t neighbour : {position + 1, position - 1, position + array.ni, position - array.ni}) addPixel(neighbour);
        }
    }
}

MergedIslands mergeNearbyIslands(TwoDimIntArray& array) {
    std::vector<uint64_t> counts;
    labelIslands(array, counts);
    std::vector<int32_t> parent(counts.size());
    std::iota(parent.begin(), parent.end(), 0);
    // Follows the parents to the label that stands for the group, shortening the path on the way.
    const auto root = [&](int32_t label) {
        while (parent[label] != label) label = parent[label] = parent[parent[label]];
        return label;
    };
    for (int32_t j = 0; j < array.nj; ++j)
        for (int32_t i = 0; i < array.ni; ++i) {
            const int32_t label = array(i, j);
            if (!label) continue;
            for (int32_t row = j; row <= std::min(j + 2, array.nj - 1); ++row)  // the rows above were already compared with this pixel
                for (int32_t column = std::max(i - 2, 0); column <= std::min(i + 2, array.ni - 1); ++column) {
                    const int32_t neighbour = array(column, row);
                    if (!neighbour || neighbour == label) continue;
                    // The smaller root wins, so a group ends with its smallest label: if 1 meets 3
                    // and then 2 meets 3, first parent[3] and then parent[2] become 1.
                    const auto [smaller, larger] = std::minmax({root(label), root(neighbour)});
                    parent[larger] = smaller;
                }
        }
    // A group's label is below those merged into it and takes over their pixels.
    for (int32_t label = 0; label < int32_t(counts.size()); ++label)
        if (const int32_t group = root(label); group != label) counts[group] += std::exchange(counts[label], 0);
    for (int32_t& label : array.data) label = root(label);

    MergedIslands islands{labelOfLargest(counts), int32_t(counts.size()) - 1};
    while (islands.highestLabel > 0 && !counts[islands.highestLabel]) --islands.highestLabel;
    logLine("flagOutlierIslands(): index of largest island is ", islands.largest, " with size ", counts[islands.largest], " or ",
            double(counts[islands.largest]) / double(array.size()), ", max island index is ", islands.highestLabel);
    return islands;
}

int32_t filterIslandsBySize(TwoDimIntArray& array, int32_t minSize, int32_t maxSize) {
    std::vector<uint64_t> counts;
    labelIslands(array, counts);
    std::vector<bool> isKept(counts.size(), true);
    for (size_t label = 1; label < counts.size(); ++label) {
        // A count set to 0 can't win below, whereas a too large island keeps its count: sizes 5,
        // 40 and 900 with limits 10 and 500 leave label 2 but return 3.
        if (minSize > 1 && counts[label] < uint64_t(minSize)) counts[label] = 0;
        isKept[label] = counts[label] && !(maxSize > 0 && counts[label] > uint64_t(maxSize));
    }
    for (int32_t& label : array.data)
        if (!isKept[label]) label = 0;
    return labelOfLargest(counts);
}

}

}
