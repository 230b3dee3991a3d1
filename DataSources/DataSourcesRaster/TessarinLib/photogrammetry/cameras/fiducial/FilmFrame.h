#pragma once
#include <algorithm>
#include <vector>
#include "photogrammetry/cameras/fiducial/FiducialOrientation.h"

inline namespace tessarin {

namespace FiducialUtil {

struct FilmMark {  // a mark on the film and in the image
    WKSPoint film, image;  // micrometres; column and row
    int32_t quality = 0;  // 0 rejected, 11 not found, from 58 on found
    int32_t location = 0;  // id of the frame position where it is expected

    static constexpr int32_t missing = 11, barely = 58;
    bool isFound() const { return quality > missing; }
};

// The marks of one film: where they were found in the image, and whether their places fit each other and the film.
class FilmFrame {
public:
    FilmFrame(std::vector<FilmMark> marks, int32_t columns, int32_t rows, double pixelSize)
        : marks(std::move(marks)), columns(columns), rows(rows), pixelSize(pixelSize), tolerance(std::max(15.0, 3500 / pixelSize)),
          shortest(0.33 * std::min(columns, rows)) {}

    std::vector<FilmMark> marks;

    int32_t keepConsistent();  // rejects marks that contradict the two that agree best; how many are left
    bool fits(size_t mark) const;  // beside these two
    bool predictMissing();  // from the marks that were found
    // Fits the way from image to film to the marks that were surely found; the others get the places that follow. Sigma in pixels.
    bool solve(FilmAffine& orientation, double& sigma);

private:
    int32_t rejectAll();
    double imageDistance(size_t a, size_t b) const { return marks[a].image.Distance(marks[b].image); }
    double filmDistance(size_t a, size_t b) const { return marks[a].film.Distance(marks[b].film); }
    bool agrees(size_t mark, double largestTurn) const;

    int32_t columns, rows;
    double pixelSize, tolerance, shortest;  // the last two in pixels
    size_t first = 0, second = 0;  // the two marks that others are checked against
};

}

}
