#pragma once
#include <utility>
#include <vector>

inline namespace tessarin {

// Which images have which tie points, from the observation arrays. Lists of observations are ascending.
struct TiePointIndex {
    std::vector<std::vector<int>> imageObs, tiePointImages, tiePointObs;
    std::vector<std::vector<std::pair<int, int>>> imagePairs;  // for each image: the other images, with the number of shared observations
    int maxImageObsCount = 0;

    TiePointIndex(int numImages, int numTiePoints, int numObs, const int* obsImage, const int* obsTiePoint);

    template <class Builder> void moveTo(Builder& builder) {
        builder.imageObs = std::move(imageObs);
        builder.tiePointImages = std::move(tiePointImages);
        builder.tiePointObs = std::move(tiePointObs);
        builder.imagePairs = std::move(imagePairs);
        builder.maxImageObsCount = maxImageObsCount;
    }
};

}
