/*
 * Checks the marks found in a scan against their known places on the film, predicts those not
 * found and solves the affine transform from image to film. keepConsistent chooses a base pair,
 * first and second, against which agrees and fits measure other marks, so it has to run before
 * fits. A mark is rejected by setting its quality to 0. Film distances are divided by pixelSize to
 * compare them with distances in pixels.
 */
#include "photogrammetry/cameras/fiducial/FilmFrame.h"
#include <algorithm>
#include "photogrammetry/network/PmLib.h"

inline namespace tessarin {

namespace FiducialUtil {

namespace {

// The angle between the sides a and b, opposite to the third. NaN for a side of length 0.
double angleBetween(double a, double b, double opposite) {
    // The law of cosines: sides 3 and 4 opposite 5 give (9 + 16 - 25) / 24 = 0, a right angle. The
    // clamp keeps rounding on nearly straight triangles from taking the cosine out of range; NaN
    // passes through it.
    return std::acos(std::clamp((a * a + b * b - opposite * opposite) / (2 * a * b), -1.0, 1.0));
}

// Point pairs as the plane transforms take them.
struct Pairs {
    std::vector<double> image, film;
    void add(const WKSPoint& imagePoint, const WKSPoint& filmPoint) {
        image.insert(image.end(), {imagePoint.x, imagePoint.y});
        film.insert(film.end(), {filmPoint.x, filmPoint.y});
    }
    int count() const { return int(image.size() / 2); }
};

// Each output takes three coefficients: the shift, then the factors of x and y.
WKSPoint transformPoint(const FilmAffine& a, const WKSPoint& point) {
    return {a[0] + a[1] * point.x + a[2] * point.y, a[3] + a[4] * point.x + a[5] * point.y};
}

}

int32_t FilmFrame::rejectAll() {
    for (FilmMark& mark : marks) mark.quality = 0;
    return 0;
}

// Compares the triangle of the mark and the base pair in image and film: both distances to the
// pair, and the angle at the mark. The angle limit in radians shrinks with distance: a tolerance
// of 21 pixels and two distances of 2100 allow 21 / 4200 = 0.005. A NaN angle fails the
// comparison, so a mark that coincides with one of the pair does not agree.
bool FilmFrame::agrees(size_t mark, double maxDifference) const {
    const double a = imageDistance(mark, first), b = imageDistance(mark, second);
    const double filmA = filmDistance(mark, first) / pixelSize, filmB = filmDistance(mark, second) / pixelSize;
    const double angleDifference = std::abs(angleBetween(a, b, imageDistance(first, second)) -
                                            angleBetween(filmA, filmB, filmDistance(first, second) / pixelSize));
    return std::abs(a - filmA) <= tolerance && std::abs(b - filmB) <= tolerance &&
           angleDifference <= std::min(tolerance / (filmA + filmB), maxDifference);
}

int32_t FilmFrame::keepConsistent() {
    // Equal indexes mean that there is no base pair, and fits then refuses every mark.
    first = second = 0;
    std::vector<size_t> foundMarks;
    for (size_t i = 0; i < marks.size(); ++i)
        if (marks[i].isFound()) foundMarks.push_back(i);
    if (foundMarks.size() < 2) return rejectAll();

    double minDifference = INFINITY;
    for (size_t p = 0; p < foundMarks.size(); ++p)
        for (size_t q = p + 1; q < foundMarks.size(); ++q) {
            const double distance = filmDistance(foundMarks[p], foundMarks[q]);
            const bool isShort = distance < shortest;
            if (isShort && foundMarks.size() == 2) return rejectAll();
            // At 100 micrometres per pixel, marks 210000 apart on the film should be 2100 pixels
            // apart; if they are found 2103 apart, the difference is 3. The pair with the smallest
            // difference becomes the base, and the earlier one wins a tie.
            const double difference = isShort ? shortest : std::abs(imageDistance(foundMarks[p], foundMarks[q]) - distance / pixelSize);
            if (difference >= minDifference) continue;
            minDifference = difference;
            first = foundMarks[p];
            second = foundMarks[q];
        }
    // Written as a negation so that NaN is rejected too.
    if (!(minDifference <= tolerance)) return rejectAll();

    int32_t consistentCount = 2;
    // The others are compared with the base pair alone, not with each other, so their order does
    // not affect the result.
    for (const size_t mark : foundMarks) {
        if (mark == first || mark == second) continue;
        if (agrees(mark, 0.5)) ++consistentCount;
        else marks[mark].quality = 0;
    }
    return consistentCount;
}

bool FilmFrame::fits(size_t mark) const {
    // INFINITY removes the fixed cap on the angle; the limit that depends on distance still
    // applies.
    return first != second && imageDistance(mark, first) >= shortest && imageDistance(mark, second) >= shortest && agrees(mark, INFINITY);
}

bool FilmFrame::predictMissing() {
    Pairs pairs;
    for (const FilmMark& mark : marks)
        if (mark.isFound()) pairs.add(mark.image, mark.film);
    FilmAffine toImage;
    // Fitted from film to image, the opposite direction to the fit in solve. On failure no
    // position has been changed.
    if (pmlibAffineFunction(pairs.count(), pairs.film.data(), pairs.image.data(), toImage.data()) < 0) return false;
    for (FilmMark& mark : marks) {
        if (mark.isFound()) continue;
        const WKSPoint position = transformPoint(toImage, mark.film);
        // Keeps the prediction on a pixel of the scan: with 2400 columns, 2405 becomes 2399. The
        // quality stays as it was, so a predicted mark does not count as found.
        mark.image = {std::clamp(position.x, 0.0, columns - 1.0), std::clamp(position.y, 0.0, rows - 1.0)};
    }
    return true;
}

bool FilmFrame::solve(FilmAffine& orientation, double& sigma) {
    std::vector<FilmMark*> hits;
    for (FilmMark& mark : marks)
        if (mark.quality > FilmMark::lowestFound) hits.push_back(&mark);
    // Two marks leave no surplus to expose an outlier, so this check needs at least three.
    if (hits.size() >= 3) {
        WKSPoint centre{0, 0};
        for (const FilmMark* mark : hits) centre = {centre.x + mark->image.x / hits.size(), centre.y + mark->image.y / hits.size()};
        Pairs pairs;
        std::vector<double> weights;
        for (const FilmMark* mark : hits) {
            // Rows grow downwards and the film's y upwards, so y is flipped: with the centre at
            // row 1100, row 100 becomes 1000. Film positions are scaled to pixels.
            pairs.add({mark->image.x - centre.x, centre.y - mark->image.y}, {mark->film.x / pixelSize, mark->film.y / pixelSize});
            weights.push_back(mark->quality * 0.01);
        }
        double deviation = 0;
        // The weights are passed in to be adjusted, and a mark whose weight ends below 0.1 is
        // dropped. They share their indexes with hits, so hits may be shortened only after this
        // loop.
        if (pmlibSimilarBlundStd(pairs.count(), pairs.film.data(), pairs.image.data(), weights.data(), &deviation) > 0)
            for (size_t i = 0; i < weights.size(); ++i)
                if (weights[i] < 0.1) hits[i]->quality = 0;
        std::erase_if(hits, [](const FilmMark* mark) { return mark->quality == 0; });
    }
    if (hits.size() < 2) return false;

    Pairs pairs;
    for (const FilmMark* mark : hits) pairs.add(mark->image, mark->film);
    FilmAffine fit;
    // Uses the unflipped image positions, so the affine transform itself contains the change of
    // direction in y.
    const double residual = pmlibAffineFunction(pairs.count(), pairs.image.data(), pairs.film.data(), fit.data());
    FilmAffine toImage = fit;
    // The outputs are assigned only once the fit and its inverse both exist; a failure leaves them
    // untouched.
    if (residual < 0 || pmlibReverseAffine(toImage.data())) return false;
    orientation = fit;
    // The residual is in film units, so the division gives pixels.
    sigma = residual / pixelSize;
    for (FilmMark& mark : marks) {
        if (mark.quality > FilmMark::lowestFound) continue;
        // Unlike in predictMissing, the position is not clamped and may lie outside the scan.
        mark.image = transformPoint(toImage, mark.film);
        mark.quality = 0;
    }
    return true;
}

}

}
