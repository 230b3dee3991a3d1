#pragma once
#include <algorithm>
#include <vector>
#include "photogrammetry/cameras/fiducial/FiducialOrientation.h"

inline namespace tessarin {

namespace FiducialUtil {

struct FilmMark {  // a mark on the film and in the image
    WKSPoint film, image;  // micrometres; column and row
    int32_t quality = 0;  // 0: rejected, 11: not found, from 58 on: found
    int32_t location = 0;  // ID of the frame position where the mark is expected

    static constexpr int32_t missing = 11, lowestFound = 58;
    bool isFound() const { return quality > missing; }
};

// The marks of one film: their positions in the image, and whether these are consistent with each other and with the film.
class FilmFrame {
public:
    FilmFrame(std::vector<FilmMark> marks, int32_t columns, int32_t rows, double pixelSize)
        : marks(std::move(marks)), columns(columns), rows(rows), pixelSize(pixelSize), tolerance(std::max(15.0, 3500 / pixelSize)),
          shortest(0.33 * std::min(columns, rows)) {}

    std::vector<FilmMark> marks;

    int32_t keepConsistent();  // rejects marks that contradict the two that agree best; returns how many are left
    bool fits(size_t mark) const;  // whether the mark is consistent with the two that agree best
    bool predictMissing();  // computes the image positions of missing marks from the others
    // Fits the transform from image to film to the marks with a quality above 58, without outliers, and computes the image positions of the
    // other marks from it. sigma: in pixels.
    bool solve(FilmAffine& orientation, double& sigma);

private:
    int32_t rejectAll();
    double imageDistance(size_t a, size_t b) const { return marks[a].image.Distance(marks[b].image); }
    double filmDistance(size_t a, size_t b) const { return marks[a].film.Distance(marks[b].film); }
    bool agrees(size_t mark, double maxDifference) const;

    int32_t columns, rows;
    double pixelSize, tolerance, shortest;  // the last two in pixels
    size_t first = 0, second = 0;  // the two marks that others are checked against
};

}

}
