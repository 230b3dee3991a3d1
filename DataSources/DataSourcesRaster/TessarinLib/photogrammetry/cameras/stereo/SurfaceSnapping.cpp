// Intersects the vertical line through a point with the surface that both images show.
#include <algorithm>
#include <cmath>
#include "photogrammetry/cameras/stereo/ImageProjection.h"
#include "photogrammetry/cameras/stereo/PyramidLevels.h"
#include "photogrammetry/cameras/stereo/SearchRegion.h"
#include "photogrammetry/cameras/stereo/StereoImages.h"

// Finds the height at a fixed x and y where the windows around the projected point match best in
// both images. The elevation model is asked first; if it gives no height, a Sightline is set up
// and handed by reference from the coarse pyramid levels to the search at full resolution, each
// stage starting at the height the previous one left in it. The window affine and the height step
// must be computed before any search or region loading, since both depend on them. Searches report
// through their score, and the callers here judge them by that rather than by the returned
// HRESULT.
inline namespace tessarin {

namespace NORV {

namespace {

// These share the result parameter with the correlation scores. 9999 comes with S_OK, the other
// two come with E_FAIL.
constexpr int32_t fromElevationModel = 9999, outsideImage = 11, cancelled = 13;

// Without a tracker nothing is ever cancelled. The result is overwritten only on cancellation, so
// a score already in it survives the check.
bool isCancelled(ICancelTracker* tracker, int32_t& result) {
    VARIANT_BOOL stopped = VARIANT_FALSE;
    if (tracker) tracker->get_IsCancelled(&stopped);
    if (stopped != VARIANT_FALSE) result = cancelled;
    return stopped != VARIANT_FALSE;
}

// The guess, moved one unit towards the model's centre and rounded to whole units: nearby points then start at the same height.
double startHeight(double guess, double centre, double unit) {
    // With unit 5 and centre 100, guesses of 83 and 84 move to 88 and 89, and both become 90.
    // Rounding the absolute value treats heights below zero the same way: with that centre, -83
    // gives -80.
    const double height = guess <= centre ? guess + unit : guess - unit;
    return std::copysign(std::trunc(std::abs(height) / unit + 0.5), height) * unit;
}

// Rounds to tenths, below 1 to one significant digit.
double roundedStep(double step) {
    // 1.26 becomes 1.3, and 0.037 becomes 0.04 because the factor grows to 100. The step must be
    // positive, since the loop would not end for zero; findHeightStep checks this before the call.
    double digits = 10;
    while (step * digits < 1) digits *= 10;
    return std::trunc(step * digits + 0.5) / digits;
}

WKSPoint operator-(const WKSPoint& a, const WKSPoint& b) { return {a.x - b.x, a.y - b.y}; }
double squared(const WKSPoint& a) { return a.x * a.x + a.y * a.y; }

bool isInside(const WKSPoint& pixel, int32_t width, int32_t height) {
    // Rounds to the nearest pixel, with saturation so that a projection far outside the image
    // cannot overflow the integer.
    const int32_t column = saturated<int32_t>(pixel.x + 0.5), row = saturated<int32_t>(pixel.y + 0.5);
    return column >= 0 && row >= 0 && column < width && row < height;
}

}

// The vertical line through the point, and the state of the search along it. The searches move z,
// whereas the start pixels stay the projections of the first height.
struct StereoPair::Sightline {
    double x = 0, y = 0, z = 0;
    double unit = 0;  // ten times the height difference per pixel of parallax
    double heightStep = 0;  // moves the line's projection by a pixel, in the image where it moves most
    ImageProjection left{}, right{};
    WKSPoint startLeft{}, startRight{};

    // The function refers to this object and to the projection, so it must not outlive either. It
    // takes x and y from the line but the height from its argument.
    LineInImage in(const ImageProjection& image) const {
        return [this, &image](double height, WKSPoint& pixel) { return image.toPixel({x, y, height}, pixel); };
    }

    // Measures in two passes, because the movement per height unit need not be constant. If one
    // unit of 5 moves the right projection by 8 pixels and the left by 6, the right image is used
    // and the first estimate is 5 / 8 = 0.625. If that height then moves the pixel by 1.25, the
    // step is 0.625 / 1.25 = 0.5.
    bool findHeightStep() {
        WKSPoint lowerLeft, lowerRight, lowerPixel;
        if (!left.toPixel({x, y, z - unit}, lowerLeft) || !right.toPixel({x, y, z - unit}, lowerRight)) return false;
        const double leftMove = squared(lowerLeft - startLeft), rightMove = squared(lowerRight - startRight);
        const bool useRight = rightMove > leftMove;
        const double heightPerPixel = unit / std::sqrt(useRight ? rightMove : leftMove);
        if (!(useRight ? right : left).toPixel({x, y, z - heightPerPixel}, lowerPixel)) return false;
        const double step = heightPerPixel / std::sqrt(squared(lowerPixel - (useRight ? startRight : startLeft)));
        // A projection that does not move leads to a division by zero. Infinite and NaN steps must
        // stop here, before they are rounded.
        if (!std::isfinite(step) || !(step > 0)) return false;
        heightStep = roundedStep(step);
        return true;
    }
};

// The affine is passed as a pointer to the member, not as a copy, and is null when the right
// window needs no resampling. A minimum contrast of 0 stands for a contrast test that is switched
// off. Both can change from point to point, so each stage asks for the settings anew.
WindowSettings StereoPair::windowSettings() const {
    return {m_halfWindowWidth, m_halfWindowHeight, m_wideWindowGrowth, m_lateralSearchRadius, m_minScore,
            m_useContrastTest ? m_minContrast : 0, m_resampleRightWindow ? m_windowAffine : nullptr};
}

// The rotation and scale between the images at this point: a point on the ray of each image, one unit lower, is projected into the other.
bool StereoPair::findWindowAffine(const Sightline& line) {
    const auto project = [](const ImageProjection& from, const WKSPoint& pixel, double height, const ImageProjection& to, WKSPoint& out) {
        WKSPointZ ground;
        return from.toGround(pixel, height, ground) && to.toPixel(ground, out);
    };
    const double low = line.z - line.unit;
    WKSPoint inRight, inLeft;
    if (!project(line.left, line.startLeft, low, line.right, inRight) || !project(line.right, line.startRight, low, line.left, inLeft))
        return false;
    // Both differences show the same ground segment at the lower height, from the point on the
    // right image's ray to the point on the left image's ray. Comparing its two pictures gives
    // rotation and scale.
    WKSPoint leftMove = line.startLeft - inLeft, rightMove = inRight - line.startRight;
    const auto isTooShort = [&] { return !(squared(leftMove) >= 1 && squared(rightMove) >= 1); };
    // Less than a pixel is too short for a reliable direction. The rays through the pixels just
    // found are then followed back to the starting height, which gives another segment seen in
    // both images. The negated test also treats NaN as too short.
    if (isTooShort()) {
        WKSPoint backLeft, backRight;
        if (!project(line.right, inRight, line.z, line.left, backLeft) || !project(line.left, inLeft, line.z, line.right, backRight))
            return false;
        leftMove = backLeft - inLeft;
        rightMove = inRight - backRight;
        if (isTooShort()) return false;
    }
    // The angle comes from the cross and dot products. A left move of (10, 0) and a right move of
    // (0, 10.5) give scale 1.05 and 90 degrees, hence the affine 0, -1.05, 1.05, 0.
    const double scale = std::sqrt(squared(rightMove) / squared(leftMove));
    const double angle = std::atan2(leftMove.x * rightMove.y - leftMove.y * rightMove.x,
                                    leftMove.x * rightMove.x + leftMove.y * rightMove.y);
    // Differences below 2 percent in scale and 0.02 radians in angle are ignored: the identity is
    // stored, and the windows are compared without resampling.
    m_resampleRightWindow = asVariantBool(std::abs(1 / scale - 1) >= 0.02 || std::abs(angle) >= 0.02);
    const double cosine = m_resampleRightWindow ? scale * std::cos(angle) : 1, sine = m_resampleRightWindow ? scale * std::sin(angle) : 0;
    m_windowAffine[0] = m_windowAffine[3] = cosine;
    m_windowAffine[1] = -sine;
    m_windowAffine[2] = sine;
    return true;
}

// The point's height is written only on success, so after a failure the caller's guess is still
// there as the start for the correlation.
HRESULT StereoPair::SnapToSurfaceFromDEM(WKSPointZ* point) {
    if (!point) return E_POINTER;
    RETURN_IF_FAILED(PreparedCorrelation());
    const auto sensor = query<ISensorXform>(m_leftXform);
    const auto xform2 = query<IGeodataXform2>(m_leftXform);
    const auto rasterXform = query<IRasterXform>(m_leftXform);
    ComPtr<IRaster> elevation;
    if (!sensor || !xform2 || !rasterXform || sensor->get_DEM(&elevation) < 0 || !elevation) return E_FAIL;
    VARIANT_BOOL oldSetting = VARIANT_FALSE;
    double z = 0;
    rasterXform->get_ApplyDEM(&oldSetting);  // GenerateStereoRasterPair may have switched it off
    rasterXform->put_ApplyDEM(VARIANT_TRUE);
    const HRESULT status = xform2->GetZ(point->x, point->y, &z);
    // Restored before the status is examined, so that the transform gets its setting back whether
    // or not a height was found.
    rasterXform->put_ApplyDEM(oldSetting);
    if (status != S_OK) return E_FAIL;
    point->z = z;
    return S_OK;
}

HRESULT StereoPair::SnapToSurfaceFromCorrelation(WKSPointZ* point, int32_t* result, ICancelTracker* tracker, bool wantImagePoints,
                                                 WKSPoint* leftImagePoint, WKSPoint* rightImagePoint) {
    if (!point || !result) return E_POINTER;
    RETURN_IF_FAILED(PreparedCorrelation());
    if (SnapToSurfaceFromDEM(point) == S_OK) {
        *result = fromElevationModel;
        return S_OK;
    }
    return guarded([&]() -> HRESULT {
        const double unit = 10 * m_deltaScale[2];
        Sightline line{.x = point->x, .y = point->y, .z = startHeight(point->z, m_initialPosition[2], unit), .unit = unit};
        const auto reference = referenceOf(m_leftXform.get());
        if (line.left.open(m_leftXform.get(), reference.get(), m_leftRawRaster.get()) < 0 ||
            line.right.open(m_rightXform.get(), reference.get(), m_rightRawRaster.get()) < 0 ||
            !line.left.toPixel({line.x, line.y, line.z}, line.startLeft) || !line.right.toPixel({line.x, line.y, line.z}, line.startRight))
            return E_FAIL;
        if (!isInside(line.startLeft, m_leftWidth, m_leftHeight) || !isInside(line.startRight, m_rightWidth, m_rightHeight)) {
            *result = outsideImage;
            return E_FAIL;
        }
        if (!findWindowAffine(line) || !line.findHeightStep()) return E_FAIL;
        // The regions depend on the height step and the window affine, so they are loaded after
        // both are known.
        if (m_regionalBuffers) RETURN_IF_FAILED(loadSearchRegions(line, tracker, *result));

        int32_t steps = m_topLevelSteps;
        // Every second level is searched, from coarse to fine: a top level of 4 gives scales 16
        // and 4. Full resolution is left to findExactHeight, and with a top level of 0 the loop
        // does not run.
        for (int32_t level = m_topLevel; level >= 2; level -= 2) {
            OneLayerVerticalCorrelation(steps, level, line, *result);
            if (isCancelled(tracker, *result)) return E_FAIL;
            // A negative number of steps requests the wide search, which also tries shifted
            // windows. It is the fallback if the plain search scores too low.
            if (*result < m_minScore) OneLayerVerticalCorrelation(-steps, level, line, *result);
            if (*result < m_minScore) return E_FAIL;
            steps = m_levelSteps;
        }
        RETURN_IF_FAILED(findExactHeight(steps, point->z, line, tracker, *result));
        if (*result == fromElevationModel) --*result;  // 9999 would indicate a height from the elevation model

        // The image points are computed from the point itself, so it needs its final height first.
        point->z = line.z;
        if (!wantImagePoints || !leftImagePoint || !rightImagePoint) return S_OK;
        return line.left.toImage(*point, *leftImagePoint) && line.right.toImage(*point, *rightImagePoint) ? S_OK : E_FAIL;
    });
}

// The last stage, at full resolution.
HRESULT StereoPair::findExactHeight(int32_t steps, double guess, Sightline& line, ICancelTracker* tracker, int32_t& result) {
    // The height about which the last accepted search was centred. The loop at the end compares it
    // with the height found.
    double searchStart = line.z;
    const SearchPlan narrow(windowSettings(), steps, 1);
    LastLayerVerticalCorrelation(narrow, line, result);
    // Keeps the previous result unless the new score is at least `minScore`.
    const auto searchAbout = [&](const SearchPlan& plan, double height, int32_t minScore) {
        // The search overwrites the line's height, so the old one is kept for an attempt that is
        // rejected. The separate score protects the result in the same way.
        const double oldZ = line.z;
        int32_t score = 0;
        line.z = height;
        LastLayerVerticalCorrelation(plan, line, score);
        const bool isGood = score >= minScore;
        if (isGood) {
            result = score;
            searchStart = height;
        } else {
            line.z = oldZ;
        }
        return isGood;
    };
    // The start may be further from a good guess than one search reaches. Higher pyramid levels, if any, have compensated for that.
    if (m_topLevel == 0) searchAbout(narrow, guess, std::max(result, m_minScore));
    if (result < m_minScore) {
        if (isCancelled(tracker, result)) return E_FAIL;
        LastLayerVerticalCorrelation(SearchPlan(windowSettings(), -steps, 1), line, result);
        if (result < m_minScore) return E_FAIL;
        // The wide search also accepts shifted windows, which match at many heights. The smaller the shift, the fewer heights match.
        SearchPlan closer(windowSettings(), -2, 1);
        // The radius is halved before each search, in integers: 6 leads to searches with 3, 1 and
        // 0. The first one that scores too low ends the loop, and the match of the previous radius
        // stays.
        do closer.lateralRadius /= 2;
        while (searchAbout(closer, line.z, m_minScore) && closer.lateralRadius > 0);
    }
    // If the best match is at the end of the searched heights, its peak is beyond that.
    const double reach = steps * line.heightStep * (1 - 1e-9);
    // With 5 steps of 0.3 and a start at 90, a best match at 91.5 lies at the end and starts a new
    // search about 91.5. The tiny reduction of the reach absorbs rounding errors in the
    // difference. A new search must score at least as well as the current result, and four rounds
    // are the limit.
    for (int round = 0; round < 4 && std::abs(line.z - searchStart) >= reach && searchAbout(narrow, line.z, result); ++round) {}
    return S_OK;
}

HRESULT StereoPair::OneLayerVerticalCorrelation(int32_t steps, int32_t level, Sightline& line, int32_t& score) {
    const WindowSettings settings = windowSettings();
    // Full-resolution pixels per pixel of this level, 16 at level 4. It is passed along because
    // the height step is that of full resolution.
    const int32_t scale = 1 << level;
    return searchHeight(settings, SearchPlan(settings, steps, scale), scale, line.heightStep, left().region(level), right().region(level),
                        line.in(line.left), line.in(line.right), line.z, score);
}

// At full resolution, only the strips that the line's windows can touch are in memory.
HRESULT StereoPair::LastLayerVerticalCorrelation(const SearchPlan& plan, Sightline& line, int32_t& score) {
    // A low score from the start, because findExactHeight looks at the score and not at the
    // HRESULT when a projection or a read fails.
    score = 1;
    const WindowSettings settings = windowSettings();
    ImageRegion strips[2];
    std::unique_ptr<uint16_t[]> buffers[2];
    for (const Image& image : {left(), right()}) {
        const LineInImage project = line.in(image.side ? line.left : line.right);
        const double reach = plan.steps * line.heightStep;
        WKSPoint ends[2];
        if (!project(line.z + reach, ends[0]) || !project(line.z - reach, ends[1])) return E_FAIL;
        // Half the window, the largest sideways shift and one pixel for rounding: halves of 7 and
        // 5 with a radius of 2 give 10.
        int32_t margin = std::max(plan.halfWidth, plan.halfHeight) + plan.lateralRadius + 1;
        // A resampled right window is rotated and scaled, so it reaches as far as its scaled half
        // diagonal. Halves of 7 and 5 at scale 1.1 give 1.1 * hypot(8, 6) = 11, and with the 2
        // extra pixels a margin of 13.
        if (!image.side && settings.affine)
            margin = 2
                     + saturated<int32_t>(
                         std::hypot(settings.affine[0], settings.affine[1]) * std::hypot(plan.halfWidth + 1, plan.halfHeight + 1) + 0.5);
        const auto [left, right] = std::minmax({saturated<int32_t>(ends[0].x + 0.5), saturated<int32_t>(ends[1].x + 0.5)});
        const auto [top, bottom] = std::minmax({saturated<int32_t>(ends[0].y + 0.5), saturated<int32_t>(ends[1].y + 0.5)});
        const SearchRegion strip{left - margin, top - margin, right - left + 2 * margin + 1, bottom - top + 2 * margin + 1};
        // The strip is not cut at the image border: if any part of it lies outside, the whole
        // search fails.
        if (!SearchRegion{0, 0, image.width, image.height}.contains(strip)) {
            score = outsideImage;
            return E_FAIL;
        }
        ImageRegion& region = strips[image.side + 1];
        // Pixels already loaded for the region are used directly. Otherwise the strip is read into
        // a local buffer, which has to live until searchHeight has returned.
        const ImageRegion oldRegion = image.region(0);
        if (m_regionalBuffers && SearchRegion{oldRegion.left, oldRegion.top, oldRegion.width, oldRegion.height}.contains(strip)) {
            region = oldRegion;
            continue;
        }
        auto& buffer = buffers[image.side + 1];
        buffer.reset(new uint16_t[size_t(strip.width) * size_t(strip.height)]);
        BandReader pixels(m_gdalReadAvailable ? image.gdalRaster.get() : image.rawRaster.get(),
                          m_gdalReadAvailable ? image.gdalDataset.get() : nullptr);
        RETURN_IF_FAILED(pixels.open(m_bandIndex));
        RETURN_IF_FAILED(pixels.read(strip.left, strip.top, strip.width, strip.height, buffer.get()));
        region = {buffer.get(), strip.width, strip.height, strip.width, strip.left, strip.top};
    }
    return searchHeight(settings, plan, 1, line.heightStep, strips[0], strips[1], line.in(line.left), line.in(line.right), line.z, score);
}

HRESULT StereoPair::loadSearchRegions(const Sightline& line, ICancelTracker* tracker, int32_t& result) {
    const WindowSettings settings = windowSettings();
    // Three times the reach of the top-level search. With level 4, 4 steps and a height step of
    // 0.5 this is 3 * 4 * 16 * 0.5 = 96 to either side.
    const double range = 3.0 * m_topLevelSteps * (1 << m_topLevel) * line.heightStep;
    for (const Image& image : {left(), right()}) {
        const LineInImage project = line.in(image.side ? line.left : line.right);
        ProjectedLine picture{.lowest = {}, .start = image.side ? line.startLeft : line.startRight, .highest = {}};
        double reach = range;  // halved until both ends can be projected
        while (!project(line.z - reach, picture.lowest) || !project(line.z + reach, picture.highest))
            if ((reach /= 2) < line.heightStep) return E_FAIL;
        WindowSettings window = settings;
        // Only the right window is resampled, so the left region is computed without the affine.
        if (image.side) window.affine = nullptr;
        const SearchRegion region = regionAbout(picture, image.width, image.height, m_topLevel, m_topLevelSteps, window, !image.side);
        if (isCancelled(tracker, result)) return E_FAIL;
        const ImageRegion buffer = image.region(0);
        if (SearchRegion{buffer.left, buffer.top, buffer.width, buffer.height}.contains(region)) continue;  // loaded for the previous point

        auto* const levels = image.levelPixels.levels;
        image.levelWidth[0] = image.levelHeight[0] = 0;  // holds nothing until the read has succeeded
        BandReader pixels(m_gdalReadAvailable ? image.gdalRaster.get() : image.rawRaster.get(),
                          m_gdalReadAvailable ? image.gdalDataset.get() : nullptr);
        if (pixels.open(m_bandIndex) < 0 || pixels.read(region.left, region.top, region.width, region.height, levels[0].get()) < 0)
            return E_FAIL;
        if (isCancelled(tracker, result)) return E_FAIL;
        int32_t width = region.width, height = region.height;
        // Each level is reduced from the one before, so the order matters, and width and height
        // always describe the level just written. The offsets are the region's corner shifted
        // right, rounding down: 1001 becomes 500 at level 1 and 250 at level 2.
        for (int32_t level = 0; level < m_topLevel; ++level) {
            uint16_t* target = levels[level + 1].get();
            ReducePyramidLevel(levels[level].get(), &target, width, height, &width, &height);
            image.levelWidth[level + 1] = width;
            image.levelHeight[level + 1] = height;
            image.levelOffsetX[level + 1] = region.left >> (level + 1);
            image.levelOffsetY[level + 1] = region.top >> (level + 1);
        }
        image.levelOffsetX[0] = region.left;
        image.levelOffsetY[0] = region.top;
        // A size other than 0 marks the buffer as loaded, so it is set after all levels are
        // complete. After an earlier exit it is still 0, and the next call reads the region again.
        image.levelWidth[0] = region.width;
        image.levelHeight[0] = region.height;
        if (isCancelled(tracker, result)) return E_FAIL;
        // The left image alone decides about the contrast test for both. This must happen before
        // the searches, which get the setting through windowSettings.
        if (image.side)
            m_useContrastTest = asVariantBool(
                GetRasterPixelMinMaxRange(levels[0].get(), region.width, region.height, m_minPixelValue, m_minContrast) == S_OK);
    }
    return S_OK;
}

}

}
