/*
 * Turns the flat observation arrays into lists per image and per tie point, then counts for each
 * image how many observations it shares with each other image. The counting can run in parallel
 * because each pass writes to the entry of its own image.
 */
#include "photogrammetry/network/TiePointIndex.h"
#include <algorithm>
#include <exception>

inline namespace tessarin {

TiePointIndex::TiePointIndex(int numImages, int numTiePoints, int numObs, const int* obsImage, const int* obsTiePoint)
    : imageObs(numImages), tiePointImages(numTiePoints), tiePointObs(numTiePoints), imagePairs(numImages) {
    for (int o = 0; o < numObs; ++o) {
        tiePointImages[obsTiePoint[o]].push_back(obsImage[o]);
        tiePointObs[obsTiePoint[o]].push_back(o);
        imageObs[obsImage[o]].push_back(o);
    }
    for (const auto& list : imageObs) maxImageObsCount = std::max(maxImageObsCount, int(list.size()));

    std::exception_ptr failure;  // out of memory; an exception that left the loop would end the process
    #pragma omp parallel if (numImages >= 200)
    {
        std::vector<int> counts, partners;
        #pragma omp for schedule(dynamic, 1)
        for (int i = 0; i < numImages; ++i) {
            try {
                // The counters belong to the thread and are already zero from the previous image,
                // so this allocates just once.
                counts.resize(numImages);
                partners.clear();
                for (int o : imageObs[i])
                    for (int j : tiePointImages[obsTiePoint[o]])
                        if (j != i && counts[j]++ == 0) partners.push_back(j);
                std::sort(partners.begin(), partners.end());
                imagePairs[i].reserve(partners.size());
                // Resets just the counters that were touched. Sharing tie points 4 and 7 gives
                // images 0 and 1 a count of 2 in both directions.
                for (int j : partners) imagePairs[i].emplace_back(j, std::exchange(counts[j], 0));
            }
            catch (...) {
                #pragma omp critical
                failure = std::current_exception();
            }
        }
    }
    if (failure) std::rethrow_exception(failure);
}

}
