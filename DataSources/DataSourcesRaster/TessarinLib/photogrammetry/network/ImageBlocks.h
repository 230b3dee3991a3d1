#pragma once
#include <utility>
#include <vector>

inline namespace tessarin {

// Divides an image set into overlapping blocks that grow from the strongest pairs, and returns how many images are in at least one of them.
// To join a block, an image needs at least minimumCommon of the block's tie points. Images left over join the smallest block of their
// best connected neighbour. tiePointState: working memory with one int per tie point, -1 everywhere at the end.
int buildImageBlocks(int minCommonTiePoints, int blockSize, int numImages, int numTiePoints, int maxImageObsCount,
                     const std::vector<std::vector<std::pair<int, int>>>& imagePairs, int* tiePointState, const int* obsTiePoint,
                     const std::vector<std::vector<int>>& tiePointImages, const std::vector<std::vector<int>>& imageObs,
                     std::vector<std::vector<int>>& blocks);

}
