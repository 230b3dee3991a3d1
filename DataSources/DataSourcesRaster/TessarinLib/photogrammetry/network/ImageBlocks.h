#pragma once
#include <utility>
#include <vector>

inline namespace tessarin {

// Divides an image set into overlapping blocks that grow from the strongest pairs, and answers how many images lie in one or more of them.
// An image joins by minimumCommon tie points of the block. tiePointState lends one int a tie point and holds -1 everywhere at the end.
int buildImageBlocks(int minimumCommon, int blockSize, int numImages, int numTiePoints, int maxImageObsCount,
                     const std::vector<std::vector<std::pair<int, int>>>& imagePairs, int* tiePointState, const int* obsTiePoint,
                     const std::vector<std::vector<int>>& tiePointImages, const std::vector<std::vector<int>>& imageObs,
                     std::vector<std::vector<int>>& blocks);

}
