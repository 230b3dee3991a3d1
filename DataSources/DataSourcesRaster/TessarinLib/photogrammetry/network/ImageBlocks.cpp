/*
 * Seeds blocks from the strongest image pairs and lets each grow greedily, adding the image that
 * shares most tie points with the block until the size is reached or the overlap gets too thin.
 * Images already placed may be taken again, which is how blocks come to overlap. A second stage
 * attaches leftover images to finished blocks. All seeds share the state array and the inBlock
 * flags, so each attempt must reset them before the next one starts.
 */
#include "photogrammetry/network/ImageBlocks.h"
#include <algorithm>
#include <cstdint>

inline namespace tessarin {

namespace {

struct Edge { int first, second, count; };

void sortByStrength(std::vector<Edge>& edges) {
    std::stable_sort(edges.begin(), edges.end(), [](const Edge& a, const Edge& b) { return a.count > b.count; });
}

}

int buildImageBlocks(int minCommonTiePoints, int blockSize, int numImages, int numTiePoints, int maxImageObsCount,
                     const std::vector<std::vector<std::pair<int, int>>>& imagePairs, int* state, const int* obsTiePoint,
                     const std::vector<std::vector<int>>& tiePointImages, const std::vector<std::vector<int>>& imageObs,
                     std::vector<std::vector<int>>& blocks) {
    std::vector<Edge> edges;  // the two strongest pairs of every image
    for (int i = 0; i < numImages; ++i) {
        if (imagePairs[i].empty()) continue;
        std::vector<int> counts;
        for (const auto& [j, count] : imagePairs[i]) counts.push_back(count);
        std::sort(counts.rbegin(), counts.rend());
        // Ties at the threshold all pass: counts 90, 70, 70, 10 give 70 and keep three pairs. A
        // pair is taken only from the list of its lower index, so it must be strong for that
        // image.
        const int threshold = counts.size() > 2 ? counts[1] : counts.back();
        for (const auto& [j, count] : imagePairs[i]) if (j > i && count >= threshold) edges.push_back({i, j, count});
    }
    sortByStrength(edges);

    // State of a tie point: n if n images of the block see it, -1 if fewer than two do, 0 if it is not used to find further images.
    std::fill_n(state, numTiePoints, -1);
    std::vector<std::vector<int>> blocksOf(numImages);
    std::vector<uint8_t> inBlock(numImages);
    std::vector<int> matches(numImages), block, usedTiePoints;
    usedTiePoints.reserve(std::min(size_t(std::max(blockSize, 0)) * size_t(maxImageObsCount) / 4, size_t(numTiePoints)));
    int assignedCount = 0;
    const auto assign = [&](int image, size_t index) {
        blocksOf[image].push_back(int(index));
        if (blocksOf[image].size() == 1) ++assignedCount;
    };
    for (const Edge& edge : edges) {
        if (assignedCount >= numImages) break;
        if (!blocksOf[edge.first].empty() && !blocksOf[edge.second].empty()) continue;
        block = {edge.first, edge.second};
        inBlock[edge.first] = inBlock[edge.second] = 1;
        usedTiePoints.clear();
        for (int o : imageObs[edge.first]) {
            const int t = obsTiePoint[o];
            const auto& images = tiePointImages[t];
            if (std::find(images.begin(), images.end(), edge.second) != images.end()) { state[t] = 2; usedTiePoints.push_back(t); }
            // A tie point seen by two images in total cannot lead to a third, so it gets 0. It is
            // still listed as used, because the clean-up resets only listed points.
            if (images.size() == 2) { if (state[t] < 0) usedTiePoints.push_back(t); state[t] = 0; }
        }
        while (int(block.size()) < blockSize) {
            for (int t : usedTiePoints)
                if (state[t] > 0)
                    for (int image : tiePointImages[t]) if (!inBlock[image]) ++matches[image];
            int bestImage = -1, maxMatches = 0;
            for (int image = 0; image < numImages; ++image) {
                // Reading a counter also zeroes it for the next round; on equal counts the lowest
                // image index wins.
                const int count = std::exchange(matches[image], 0);
                if (count > maxMatches) { maxMatches = count; bestImage = image; }
            }
            if (bestImage < 0 || maxMatches < minCommonTiePoints) break;
            block.push_back(bestImage);
            inBlock[bestImage] = 1;
            for (int o : imageObs[bestImage]) {
                const int t = obsTiePoint[o];
                const auto& images = tiePointImages[t];
                if (state[t] < 0) {
                    // inBlock already includes the new image, so two means that it and one earlier
                    // member see the point.
                    if (std::count_if(images.begin(), images.end(), [&](int image) { return inBlock[image]; }) >= 2) {
                        state[t] = 2;
                        usedTiePoints.push_back(t);
                    }
                } else if (state[t] > 0) ++state[t];
                // Once all its images are in the block, a point has none left to propose.
                if (state[t] == int(images.size())) state[t] = 0;
            }
        }
        for (int image : block) inBlock[image] = 0;
        for (int t : usedTiePoints) state[t] = -1;
        const auto isNew = [&](int image) { return blocksOf[image].empty(); };
        // A rejected block leaves its unplaced images to later seeds. With blockSize 50, 24 images
        // are too few, and 25 pass only if at least 5 of them had no block yet.
        if (int(block.size()) < blockSize / 2 || std::count_if(block.begin(), block.end(), isNew) < 5) continue;
        for (int image : block) assign(image, blocks.size());
        blocks.push_back(block);
    }

    while (!blocks.empty() && assignedCount < numImages) {  // an image left over joins the smallest block of its best connected neighbour
        // Each round places one image, which can then serve as neighbour in the next, so chains of
        // leftovers are followed. Images without a positive count to a placed one stay out.
        Edge strongest{-1, -1, 0};
        for (int k = 0; k < numImages; ++k)
            if (blocksOf[k].empty())
                for (const auto& [j, count] : imagePairs[k]) if (!blocksOf[j].empty() && count > strongest.count) strongest = {k, j, count};
        if (strongest.first < 0) break;
        const auto& choices = blocksOf[strongest.second];
        const int smallestBlock = *std::min_element(choices.begin(), choices.end(),
                                                    [&](int a, int b) { return blocks[a].size() < blocks[b].size(); });
        blocks[smallestBlock].push_back(strongest.first);
        assign(strongest.first, size_t(smallestBlock));
    }
    return assignedCount;
}
}
