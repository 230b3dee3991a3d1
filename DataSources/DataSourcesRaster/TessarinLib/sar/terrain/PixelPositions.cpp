/*
 * Finds where the image shows a point of the ground, and, building on that, which terrain appears
 * at a given image position. The second task is a search: a guessed pixel is geocoded, gets its
 * height from the terrain and is projected back into the image, and the remaining distance moves
 * the next guess.
 */
#include <algorithm>
#include <random>
#include "sar/foundation/ITerrainModel.h"
#include "sar/supportdata/rsd.h"
#include "sar/terrain/FlatteningStages.h"
#include "sar/terrain/ImagePosition.h"
#include "sar/terrain/TiePointGeocoding.h"

inline namespace tessarin {

namespace TerrainFlattening {

bool GetPixelPosition(const Scene& scene, double height, double latitude, double longitude, double& azimuthIndex, double& rangeIndex) {
    ImagePosition position;
    const bool found = scene.rsd && findInImage(*scene.rsd, height, latitude, longitude, position);
    // Written even if nothing was found, so only the return value tells whether the indices can be
    // used.
    azimuthIndex = position.line;
    rangeIndex = position.column;
    return found;
}

// The geocoding knows the ground of a pixel only roughly. The search moves the pixel until the terrain there appears at the wanted
// position.
bool GetTruePixelPosition(const Scene& scene, const TiePointGeocoding* geocoding, double line, double sample, double& azimuthIndex,
                          double& rangeIndex) {
    constexpr double closeEnough = 2;  // pixels
    constexpr int maxSteps = 70, maxTrials = 4;
    azimuthIndex = rangeIndex = NAN;
    const ITerrainModel* terrain = scene.rsd ? scene.rsd->GetTerrainModel() : nullptr;
    if (!geocoding || !terrain || std::isnan(line) || std::isnan(sample)) return false;
    const double lastLine = double(scene.rsd->GetNumberOfLines() - 1), lastSample = double(scene.rsd->GetNumberOfSamples() - 1);
    if (!(lastLine >= 1 && lastSample >= 1)) return false;

    struct Guess {
        double line, sample;
        double shownLine = NAN, shownSample = NAN, error = NAN;  // where the image shows the ground of that pixel
    };
    const auto evaluate = [&](double guessedLine, double guessedSample) {
        Guess guess{std::clamp(guessedLine, 0.0, lastLine), std::clamp(guessedSample, 0.0, lastSample)};
        double latitude = NAN, longitude = NAN, height = scene.demNoData;
        // The error stays NaN unless all steps succeed, and that is how the search recognizes a
        // guess without terrain.
        if (geocoding->GetGeoPosition(guess.line, guess.sample, latitude, longitude) &&
            terrain->GetElevation(latitude, longitude, height) && height != scene.demNoData &&
            GetPixelPosition(scene, height, latitude, longitude, guess.shownLine, guess.shownSample))
            guess.error = std::hypot(line - guess.shownLine, sample - guess.shownSample);
        return guess;
    };
    // One generator per thread avoids locking, but its state carries over from call to call.
    thread_local std::minstd_rand random;
    std::uniform_real_distribution<> fraction(0, 1);
    Guess best = evaluate(line, sample);
    // The negated comparison lets a NaN error into the loop, where it ends the search.
    for (int step = 0; !(best.error < closeEnough); ++step) {
        if (std::isnan(best.error) || step == maxSteps) return false;
        double down = line - best.shownLine, across = sample - best.shownSample;
        Guess next{best.line, best.sample};
        for (int trial = 0; trial < maxTrials; ++trial) {
            next = evaluate(best.line + down, best.sample + across);
            if (next.error < best.error) break;
            if (!std::isnan(next.error) && trial + 1 < maxTrials) down /= 2, across /= 2;
        }
        // A random part of the step breaks out of loops.
        if (next.error >= best.error) next = evaluate(best.line + down * fraction(random), best.sample + across * fraction(random));
        // Accepted even if it is worse than before, since this is how the search leaves a dead
        // end.
        best = next;
    }
    // This is the position where the terrain appears, less than two pixels from the wanted one,
    // and not the guessed pixel.
    azimuthIndex = best.shownLine;
    rangeIndex = best.shownSample;
    return true;
}

}

}
