#include "photogrammetry/cameras/fiducial/FilmFrame.h"
#include <algorithm>
#include "photogrammetry/network/PmLib.h"

inline namespace tessarin {

namespace FiducialUtil {

namespace {

// The angle between the sides a and b, opposite to the third. NaN for a side of length 0.
double angleBetween(double a, double b, double opposite) {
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

WKSPoint moved(const FilmAffine& a, const WKSPoint& point) {
    return {a[0] + a[1] * point.x + a[2] * point.y, a[3] + a[4] * point.x + a[5] * point.y};
}

}

int32_t FilmFrame::rejectAll() {
    for (FilmMark& mark : marks) mark.quality = 0;
    return 0;
}

bool FilmFrame::agrees(size_t mark, double largestTurn) const {
    const double a = imageDistance(mark, first), b = imageDistance(mark, second);
    const double filmA = filmDistance(mark, first) / pixelSize, filmB = filmDistance(mark, second) / pixelSize;
    const double turn = std::abs(angleBetween(a, b, imageDistance(first, second)) -
                                 angleBetween(filmA, filmB, filmDistance(first, second) / pixelSize));
    return std::abs(a - filmA) <= tolerance && std::abs(b - filmB) <= tolerance &&
           turn <= std::min(tolerance / (filmA + filmB), largestTurn);
}

int32_t FilmFrame::keepConsistent() {
    first = second = 0;
    std::vector<size_t> found;
    for (size_t i = 0; i < marks.size(); ++i)
        if (marks[i].isFound()) found.push_back(i);
    if (found.size() < 2) return rejectAll();

    double least = INFINITY;
    for (size_t p = 0; p < found.size(); ++p)
        for (size_t q = p + 1; q < found.size(); ++q) {
            const double onFilm = filmDistance(found[p], found[q]);
            const bool isShort = onFilm < shortest;
            if (isShort && found.size() == 2) return rejectAll();
            const double difference = isShort ? shortest : std::abs(imageDistance(found[p], found[q]) - onFilm / pixelSize);
            if (difference >= least) continue;
            least = difference;
            first = found[p];
            second = found[q];
        }
    if (!(least <= tolerance)) return rejectAll();

    int32_t passed = 2;
    for (const size_t mark : found) {
        if (mark == first || mark == second) continue;
        if (agrees(mark, 0.5)) ++passed;
        else marks[mark].quality = 0;
    }
    return passed;
}

bool FilmFrame::fits(size_t mark) const {
    return first != second && imageDistance(mark, first) >= shortest && imageDistance(mark, second) >= shortest && agrees(mark, INFINITY);
}

bool FilmFrame::predictMissing() {
    Pairs pairs;
    for (const FilmMark& mark : marks)
        if (mark.isFound()) pairs.add(mark.image, mark.film);
    FilmAffine toImage;
    if (pmlibAffineFunction(pairs.count(), pairs.film.data(), pairs.image.data(), toImage.data()) < 0) return false;
    for (FilmMark& mark : marks) {
        if (mark.isFound()) continue;
        const WKSPoint place = moved(toImage, mark.film);
        mark.image = {std::clamp(place.x, 0.0, columns - 1.0), std::clamp(place.y, 0.0, rows - 1.0)};
    }
    return true;
}

bool FilmFrame::solve(FilmAffine& orientation, double& sigma) {
    std::vector<FilmMark*> sure;
    for (FilmMark& mark : marks)
        if (mark.quality > FilmMark::lowestFound) sure.push_back(&mark);
    if (sure.size() >= 3) {
        WKSPoint middle{0, 0};
        for (const FilmMark* mark : sure) middle = {middle.x + mark->image.x / sure.size(), middle.y + mark->image.y / sure.size()};
        Pairs pairs;
        std::vector<double> weights;
        for (const FilmMark* mark : sure) {
            pairs.add({mark->image.x - middle.x, middle.y - mark->image.y}, {mark->film.x / pixelSize, mark->film.y / pixelSize});
            weights.push_back(mark->quality * 0.01);
        }
        double deviation = 0;
        if (pmlibSimilarBlundStd(pairs.count(), pairs.film.data(), pairs.image.data(), weights.data(), &deviation) > 0)
            for (size_t i = 0; i < weights.size(); ++i)
                if (weights[i] < 0.1) sure[i]->quality = 0;
        std::erase_if(sure, [](const FilmMark* mark) { return mark->quality == 0; });
    }
    if (sure.size() < 2) return false;

    Pairs pairs;
    for (const FilmMark* mark : sure) pairs.add(mark->image, mark->film);
    FilmAffine fit;
    const double residual = pmlibAffineFunction(pairs.count(), pairs.image.data(), pairs.film.data(), fit.data());
    FilmAffine toImage = fit;
    if (residual < 0 || pmlibReverseAffine(toImage.data())) return false;
    orientation = fit;
    sigma = residual / pixelSize;
    for (FilmMark& mark : marks) {
        if (mark.quality > FilmMark::lowestFound) continue;
        mark.image = moved(toImage, mark.film);
        mark.quality = 0;
    }
    return true;
}

}

}
