/*
 * Estimates the affine orientation that takes image pixels to film coordinates, and uses its
 * inverse to predict where the film's marks appear in the image. An orientation comes from the
 * caller or is derived from the image size, the pixel size and the axis direction; the pixel size
 * can in turn be estimated from templates or film marks. The getters share one stored orientation,
 * and some of them compute it on demand. The image has to be set first, because a new one discards
 * the pixel size and the readiness of earlier orientations.
 */
#include "photogrammetry/cameras/fiducial/FiducialOrientation.h"
#include <algorithm>
#include "photogrammetry/cameras/fiducial/RawImage.h"
#include "photogrammetry/network/PmLib.h"

inline namespace tessarin {

namespace FiducialUtil {

namespace {

bool returnOrientation(const FilmAffine& from, double* to) {
    if (!to) return false;
    std::copy(from.begin(), from.end(), to);
    return true;
}
// pmlibReverseAffine works in place and returns 0 on success, so `from` is taken by value to keep
// the caller's orientation intact.
bool returnInverse(FilmAffine from, double* to) { return to && pmlibReverseAffine(from.data()) == 0 && returnOrientation(from, to); }

// The location id opposite to a mark on the film, counter-clockwise in steps of 45 degrees.
int32_t oppositeOf(const WKSPoint& mark) { return int32_t(mark.Angle() * 4 / M_PI + 4.5) % positionCount; }

// Removes templates that cannot be prepared, and moves those of the wrong kind to the next position clockwise.
void assignLocations(std::vector<FiducialTemplate>& templates, int32_t parity) {
    std::erase_if(templates, [](FiducialTemplate& pattern) { return !pattern.TemplatePreparation(); });
    for (FiducialTemplate& pattern : templates)
        if (const int32_t location = pattern.location(); location >= 0 && location % 2 != parity)
            pattern.SetTemplateLocaID((location + positionCount - 1) % positionCount);
}

}

// Returns true only if at least one template was copied. The copies are collected separately, so a
// failing one leaves `to` unchanged, whereas an empty collection clears `to` and still gives
// false.
bool AutoFiducialOrientation::take(FiducialTemplateCollection* from, std::vector<FiducialTemplate>& to) {
    if (!from) return false;
    return guarded([&]() -> HRESULT {
        std::vector<FiducialTemplate> copies(from->Count());
        for (int32_t i = 0; i < from->Count(); ++i) RETURN_IF_FAILED(from->GetTemplate(i, &copies[i]));
        to = std::move(copies);
        return to.empty() ? S_FALSE : S_OK;
    }) == S_OK;
}

bool AutoFiducialOrientation::SetRasterImage(IRaster* newImage) {
    if (!newImage) return false;
    ComPtr<IRaster> raw;
    // The old image is released before the new one is checked, so after a failure there is none
    // and predictMarks() refuses to work.
    image = ComPtr<IRaster>();
    if (Convert2RawImageRaster(newImage, &raw) != S_OK || !raw) return false;
    const auto grid = query<IRasterProps>(raw);
    const auto collection = query<IRasterBandCollection>(raw);
    if (!grid || !collection || grid->get_Width(&columns) < 0 || grid->get_Height(&rows) < 0 || columns <= 1 || rows <= 1 ||
        collection->get_Count(&bands) < 0)
        return false;
    image = std::move(raw);
    isInitialReady = isFinalReady = false;
    measuredCount = predictedCount = 0;
    // Zero means unknown and makes createInitialOrientation() work the size out, so a size from
    // the caller has to be set after the image.
    pixelSize = 0;
    return true;
}

bool AutoFiducialOrientation::SetFilmFiducials(int32_t count, const WKSPoint* points) {
    if (count > maxMarks || (count > 0 && !points)) return false;
    // A negative count is treated as 0, which removes the marks; `points` may then be null, as
    // nothing is read from it.
    markCount = std::max(count, 0);
    std::copy_n(points, markCount, film.begin());
    return true;
}

void AutoFiducialOrientation::SetPixelSizeInMicron(double size) {
    pixelSize = size;
    pixelSizeSource = PixelSizeSource::Caller;
}

bool AutoFiducialOrientation::SetInitialOrientation(const double* parameters) {
    if (!parameters) return false;
    std::copy_n(parameters, orientation.size(), orientation.begin());
    orientationSource = OrientationSource::Caller;
    return isInitialReady = true;
}

bool AutoFiducialOrientation::setAxes(tagFCSID direction) {
    // Only an estimate depends on the axis direction and has to be computed again; an orientation
    // from the caller is kept.
    if (axes != direction && orientationSource == OrientationSource::Estimate) isInitialReady = false;
    axes = direction;
    return createInitialOrientation();
}
void AutoFiducialOrientation::SetFiduAxisDirection(tagFCSID direction) {
    // Without a ready orientation the direction is just stored, and the estimate waits until a
    // getter needs it.
    if (isInitialReady) setAxes(direction);
    else axes = direction;
}

bool AutoFiducialOrientation::prepareTemplates() {
    if (std::min<int64_t>(templateNumber, int64_t(sides.size() + corners.size())) < 1) return false;
    assignLocations(sides, 0);
    assignLocations(corners, 1);
    // Larger frames have marks of both kinds, which may look alike.
    if (markCount > 4 && sides.empty() != corners.empty()) {
        auto &emptyList = sides.empty() ? sides : corners, &otherList = sides.empty() ? corners : sides;
        // The step has to be chosen before push_back(), which changes what sides.empty() returns.
        // A corner template at 1 is copied to side 0, and a side template at 0 to corner 1.
        const int32_t step = sides.empty() ? positionCount - 1 : 1;
        emptyList.push_back(otherList.front());
        emptyList.front().SetTemplateLocaID((emptyList.front().location() + step) % positionCount);
    }
    // Preparation may have removed templates and the step above may have added one, so the number
    // is taken anew.
    templateNumber = int32_t(sides.size() + corners.size());
    return true;
}

bool AutoFiducialOrientation::createInitialOrientation() {
    const auto& a = orientation;
    if (isInitialReady) {
        // (a[1], a[4]) and (a[2], a[5]) are the film distances covered by one column and one row;
        // the pixel size is the mean of their lengths. With 25, 0 and 0, -25 it is 25.
        if (pixelSize == 0) pixelSize = (std::hypot(a[1], a[4]) + std::hypot(a[2], a[5])) / 2;
        return true;
    }
    constexpr int32_t smallestScan = 2100;
    if (pixelSize == 0 && !estimatePixelSize()) return false;
    if (columns < smallestScan || rows < smallestScan) return false;

    // The frame is assumed to be the largest square in the centre of the image.
    const int32_t side = std::min(columns, rows), left = (columns - side) / 2, top = (rows - side) / 2;
    // Pixel centres are integers, so the outer edges lie half a pixel further out. For 9001
    // columns and 8000 rows, left is 500 and the frame runs from 499.5 to 8500.5. That is 8001
    // pixels, which is why the half width uses columns - 2 * left and not `side`.
    const double right = columns - left - 0.5, bottom = rows - top - 0.5;
    const double halfWidth = (columns - 2 * left) * pixelSize / 2, halfHeight = (rows - 2 * top) * pixelSize / 2;
    const double pixels[]{left - 0.5, top - 0.5, right, top - 0.5, right, bottom, left - 0.5, bottom};  // from the upper left, clockwise
    const WKSPoint frame[]{{-halfWidth, halfHeight}, {halfWidth, halfHeight}, {halfWidth, -halfHeight}, {-halfWidth, -halfHeight}};
    // The number of corners by which the film frame is shifted against the image. With 3, the
    // image's upper left corner gets frame[3], the film's lower left, and its upper right gets
    // frame[0].
    const int32_t turns = axes == FCS_NoChange ? 3 : axes - 1;
    double filmPoints[8];
    for (int32_t i = 0; i < 4; ++i) {
        const WKSPoint& corner = frame[(i + turns) % 4];
        filmPoints[2 * i] = corner.x;
        filmPoints[2 * i + 1] = corner.y;
    }
    if (pmlibAffineFunction(4, pixels, filmPoints, orientation.data()) < 0) return false;
    orientationSource = OrientationSource::Estimate;
    return isInitialReady = true;
}

// Prefers the distance between two templates of the same photograph and otherwise falls back on
// the layout of the film marks. Only pixelSize and its source are changed.
bool AutoFiducialOrientation::estimatePixelSize() {
    if (markCount < 2) return false;
    if (!sides.empty() && !corners.empty()) {
        // Two templates from one scanned photograph are as far apart as their marks on the film.
        WKSPoint side{}, corner{};
        sides.front().GetFiducialCenter(&side);
        corners.front().GetFiducialCenter(&corner);
        const String photo = sides.front().photoName();
        const double distance = side.Distance(corner);
        // Unnamed photographs must not count as the same one, and a distance of 0 cannot be
        // divided by.
        if (distance > 0 && !photo.IsEmpty() && photo == corners.front().photoName()) {
            const auto markOpposite = [&](const FiducialTemplate& to) {
                return std::find_if(film.begin(), film.begin() + markCount,
                                    [&](const WKSPoint& mark) { return oppositeOf(mark) == to.location(); });
            };
            const auto first = markOpposite(sides.front()), second = markOpposite(corners.front()), end = film.begin() + markCount;
            // A template without a matching film mark ends the estimate; the film layout is not
            // tried in that case.
            if (first == end || second == end) return false;
            // Marks 150,000 apart on the film and 6,000 apart in the templates give a pixel size
            // of 25.
            pixelSize = first->Distance(*second) / distance;
            pixelSizeSource = PixelSizeSource::Templates;
            return true;
        }
    }
    // Marks are at the film's edge, and scans are a little larger than the film.
    double cornerSum = 0, sideSum = 0;
    int32_t cornerCount = 0, sideCount = 0;
    for (int32_t i = 0; i < markCount; ++i) {
        const bool isCorner = oppositeOf(film[i]) % 2;
        (isCorner ? cornerSum : sideSum) += std::hypot(film[i].x, film[i].y);
        ++(isCorner ? cornerCount : sideCount);
    }
    const double size = double(columns) + rows;
    // Both spans estimate the width of the square of marks: a corner mark is half a diagonal from
    // the centre, a side mark half a width. `size` adds both image dimensions, so the factors
    // below contain a 2. Side marks at 110,000 in an image of 9000 by 9000 give 220,000 / 18,000 *
    // 2.06, about 25.2.
    const double cornerSpan = cornerCount ? M_SQRT2 * cornerSum / cornerCount / size : 0,
                 sideSpan = sideCount ? 2 * sideSum / sideCount / size : 0;
    if (!cornerCount) pixelSize = sideSpan * 2.06;
    else if (!sideCount) pixelSize = cornerSpan * 2.084;
    else if (std::abs(cornerSpan / sideSpan - 1) <= 0.02) pixelSize = (cornerSpan + sideSpan) * 1.034;
    else pixelSize = cornerSpan * 1.11 + sideSpan * 1.055;
    pixelSizeSource = PixelSizeSource::FilmLayout;
    return true;
}

bool AutoFiducialOrientation::predictMarks() {
    // A copy, because the inversion overwrites its argument and the stored orientation must keep
    // leading from pixels to film.
    FilmAffine toImage = orientation;
    if (!image || !isInitialReady || markCount < 1 || pmlibReverseAffine(toImage.data())) return false;
    for (int32_t i = 0; i < markCount; ++i) {
        const auto [x, y] = film[i];
        // Marks beyond the image are placed on its edge: with 9000 columns, 9100 becomes 8999.
        predicted[i] = {std::clamp(toImage[0] + toImage[1] * x + toImage[2] * y, 0.0, columns - 1.0),
                        std::clamp(toImage[3] + toImage[4] * x + toImage[5] * y, 0.0, rows - 1.0)};
    }
    predictedCount = markCount;
    // Earlier measurements are dropped, so GetMeasuredFiducials() falls back on the new
    // predictions.
    measuredCount = 0;
    return true;
}

bool AutoFiducialOrientation::GetInitOrientationPars(double* parameters, tagFCSID direction) {
    return (isInitialReady && axes == direction ? true : setAxes(direction)) && returnOrientation(orientation, parameters);
}
// The result points into this object and is overwritten by the next prediction. If only the
// prediction fails, `parameters` is already filled and the count is 0.
WKSPoint* AutoFiducialOrientation::GetInitAffineAndFiducials(int32_t* count, double* parameters, tagFCSID direction) {
    if (!count || !parameters || !GetInitOrientationPars(parameters, direction)) return nullptr;
    *count = 0;
    if (!predictMarks()) return nullptr;
    *count = predictedCount;
    return predicted.data();
}
// Unlike the const getters below, this may first compute the estimate and thereby change the
// object.
bool AutoFiducialOrientation::GetReverseInitOrientation(double* parameters) {
    return createInitialOrientation() && returnInverse(orientation, parameters);
}
bool AutoFiducialOrientation::GetFiduOrientationPars(double* parameters) const {
    return (isInitialReady || isFinalReady) && returnOrientation(orientation, parameters);
}
bool AutoFiducialOrientation::GetReverseFiduOrientation(double* parameters) const {
    return isInitialReady && returnInverse(orientation, parameters);
}

WKSPointZ* AutoFiducialOrientation::GetMeasuredFiducials(int32_t* count, double* sigmaOut) {
    if (!count || !sigmaOut) return nullptr;
    *count = measuredCount;
    if (measuredCount < 1) {
        if (predictedCount < 1) return nullptr;
        // Predictions stand in for missing measurements, with 0 as the third value. The count
        // still refers to measurements, so it does not include them.
        for (int32_t i = 0; i < predictedCount; ++i) measured[i] = {predicted[i].x, predicted[i].y, 0};
    }
    *sigmaOut = sigma;
    return measured.data();
}

}

}
