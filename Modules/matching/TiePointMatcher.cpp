/*
 * Finds points that show the same ground in two rasters, and removes pairs that do not fit from
 * two lists of points. Match reduces both rasters to edge images of the first one's size, matches
 * corners there and back, keeps the pairs that agree on one projective transform, and converts the
 * reference positions to the reference's own pixels. PutParameter changes what later calls of
 * Match use. Filter depends on its arguments alone.
 */
#include <opencv2/calib3d.hpp>
#include "Modules/matching/GradientImage.h"
#include "objects/property/ValueObject.h"

inline namespace tessarin {

namespace {

// Entries with the same index belong together, so both lists must grow and shrink in step. While
// matching, both are in pixels of the band's size, even if the reference has another.
struct Pairs { std::vector<cv::Point2f> band, reference; };  // column and row; pixel centres have integer coordinates

class TiePoint final : public ComObject<TiePoint, ITiePoint> {
public:
    TiePoint(cv::Point2f band, cv::Point2f reference) : band(band), reference(reference) {}
    HRESULT get_BandPoint(IPoint** point) override { return returnPoint(band, point); }
    HRESULT get_ReferencePoint(IPoint** point) override { return returnPoint(reference, point); }
private:
    // Rows count downwards and y upwards, so column 12 and row 30 become the point (12, -30). Each
    // call makes a new point, so a caller that moves it does not change the pair.
    static HRESULT returnPoint(cv::Point2f position, IPoint** point) {
        RETURN_IF_FAILED(answer(nullptr, point));
        return guarded([&] { *point = makePoint(double(position.x), -double(position.y)).detach(); });
    }
    const cv::Point2f band, reference;
};

// Errors of OpenCV are turned into result codes here, inside guarded, so that lack of memory can
// be told from other failures.
template <class Work> HRESULT guardedImages(Work&& work) {
    return guarded([&]() -> HRESULT {
        try { return work(); }
        catch (const cv::Exception& error) { return error.code == cv::Error::StsNoMem ? E_OUTOFMEMORY : E_FAIL; }
    });
}

class TiePointMatcher final : public ComObject<TiePointMatcher, ITiePointMatcher> {
public:
    // Only 2 is accepted, and nothing is stored, as there is no other method to choose.
    HRESULT put_Setting(int32_t value) override { return value == 2 ? S_OK : E_INVALIDARG; }

    // Returns S_FALSE for an unknown name, which still counts as success, but E_INVALIDARG for a
    // known name with a value out of range. The former setting then stays in force.
    HRESULT PutParameter(BSTR name, VARIANT value) override {
        // Accepted without effect: whole images are matched, by a single method and without sampling.
        static constexpr const wchar_t* ignoredNames[] = {L"ScaleRatioThreshold", L"SampleBlockSize", L"SampleBlockCount",
                                                          L"MinimumMatchBlocks",  L"CorrelatorName",  L"ComputeStatsHistograms",
                                                          L"FrameCamera"};
        const auto isName = [&](const wchar_t* expected) { return CompareText(name, expected) == 0; };
        return guarded([&]() -> HRESULT {
            const Variant newValue(value);
            if (isName(L"Similarity")) {
                const String level = newValue.Text();
                // 0 stands for an unknown level and is never stored.
                const double newSimilarity = level == L"LOW" ? 0.35 : level == L"MEDIUM" ? 0.5 : level == L"HIGH" ? 0.7 : 0;
                if (newSimilarity == 0) return E_INVALIDARG;
                similarity = newSimilarity;
                return S_OK;
            }
            if (isName(L"MatchPointDensity") || isName(L"SearchRadius")) {
                const int32_t number(newValue);
                // The upper bound also keeps twice the density, the number of corners asked for,
                // far within the range of int32_t.
                if (number < 1 || number > 100000) return E_INVALIDARG;
                (isName(L"SearchRadius") ? radius : density) = number;
                return S_OK;
            }
            return std::any_of(std::begin(ignoredNames), std::end(ignoredNames), isName) ? S_OK : S_FALSE;
        });
    }

    // Rasters with nothing in common are no error: the result is S_OK and an empty array. The
    // array is handed over only when it is complete, so a failure on the way leaves no partial
    // result.
    HRESULT Match(IRaster* band, IRaster* reference, IArray** tiePoints) override {
        RETURN_IF_FAILED(answer(nullptr, tiePoints));
        if (!band || !reference) return E_INVALIDARG;
        return guardedImages([&]() -> HRESULT {
            GradientImage bandEdges, referenceEdges;
            RETURN_IF_FAILED(bandEdges.Read(band));
            RETURN_IF_FAILED(referenceEdges.Read(reference));
            const cv::Size size = bandEdges.Size(), referenceSize = referenceEdges.Size();
            // Find needs images of equal size. This also brings the same ground to about the same
            // position if both rasters cover the same area, so that the search radius can be
            // counted in pixels of the band.
            if (size != referenceSize) referenceEdges.Resize(size);
            const Pairs pairs = consistent(matchBothWays(bandEdges, referenceEdges));

            ComPtr<IArray> points;
            RETURN_IF_FAILED(HxCreateInstance(CLSID_ObjectArray, points));
            const float scaleX = float(referenceSize.width) / float(size.width), scaleY = float(referenceSize.height) / float(size.height);
            for (size_t i = 0; i < pairs.band.size(); ++i) {
                // Pixel centres are integers, so the image begins at -0.5, and scaling has to
                // start from there. With a reference twice as wide, column 10 becomes 10.5 * 2 -
                // 0.5 = 20.5, the middle of columns 20 and 21. Without the halves it would be 20,
                // half a pixel off.
                const cv::Point2f position((pairs.reference[i].x + 0.5f) * scaleX - 0.5f, (pairs.reference[i].y + 0.5f) * scaleY - 0.5f);
                RETURN_IF_FAILED(points->Add(makeObject<TiePoint>(pairs.band[i], position)->asUnknown()));
            }
            *tiePoints = points.detach();
            return S_OK;
        });
    }

    // Removes outliers: pairs that deviate from the common projective transform by more than the tolerance, in pixels, and by more than
    // most others.
    HRESULT Filter(IPointCollection* band, IPointCollection* reference, int32_t mode, double tolerance) override {
        // Written as a negation so that a tolerance of NaN is refused too.
        if (!band || !reference || mode != 1 || !(tolerance > 0)) return E_INVALIDARG;
        return guardedImages([&]() -> HRESULT {
            int32_t count = 0, referenceCount = 0;
            RETURN_IF_FAILED(band->get_PointCount(&count));
            RETURN_IF_FAILED(reference->get_PointCount(&referenceCount));
            if (count != referenceCount) return E_INVALIDARG;
            if (count < 5) return S_OK;  // four always fit
            std::vector<WKSPoint> from(size_t(count), WKSPoint{}), to(from);
            RETURN_IF_FAILED(band->QueryPoints(0, count, from.data()));
            RETURN_IF_FAILED(reference->QueryPoints(0, count, to.data()));
            std::vector<cv::Point2d> source, target, mapped;
            for (const WKSPoint& point : from) source.emplace_back(point.x, point.y);
            for (const WKSPoint& point : to) target.emplace_back(point.x, point.y);
            std::vector<uint8_t> fits;
            // Least median of squares needs no threshold, but more than half of the pairs must be
            // good. It marks as fitting those whose deviation is in line with the median, so very
            // exact data can leave slightly worse pairs unmarked.
            const cv::Mat model = cv::findHomography(source, target, cv::LMEDS, 0, fits);
            if (!model.empty()) cv::perspectiveTransform(source, mapped, model);
            // Runs backwards, because a removal shifts the points behind it: the indices still to
            // come stay valid.
            for (int32_t i = count - 1; i >= 0; --i) {
                const size_t pair = size_t(i);
                // A pair stays if either test accepts it: with a tolerance of 0.5, one that is off
                // by 0.3 is kept even if it was not marked. Without a model nothing can be
                // confirmed, and all pairs are removed.
                if (!model.empty() && (fits[pair] || cv::norm(mapped[pair] - target[pair]) <= tolerance)) continue;
                RETURN_IF_FAILED(band->RemovePoints(i, 1));
                RETURN_IF_FAILED(reference->RemovePoints(i, 1));
            }
            return S_OK;
        });
    }

private:
    Pairs matchBothWays(const GradientImage& band, const GradientImage& reference) const {
        const std::vector<cv::Point2f> corners = band.Corners(2 * density);  // about half of them find a match
        // Each corner has a slot of its own, so the threads need no lock, and the pairs come out
        // in the order of the corners however the work is divided.
        std::vector<std::optional<cv::Point2f>> matches(corners.size());
        cv::parallel_for_({0, int(corners.size())}, [&](const cv::Range& range) {
            for (int i = range.start; i < range.end; ++i) {
                const cv::Point2f corner = corners[size_t(i)];
                const auto match = band.Find(corner, reference, radius, similarity);
                // The search back from the match has to end within a pixel of the corner.
                // Ambiguous places, such as repeated patterns, often lead elsewhere and are
                // dropped.
                const auto reverseMatch = match ? reference.Find(*match, band, radius, similarity) : std::nullopt;
                if (reverseMatch && cv::norm(*reverseMatch - corner) < 1) matches[size_t(i)] = match;
            }
        });
        Pairs pairs;
        for (size_t i = 0; i < corners.size(); ++i)
            if (matches[i]) {
                pairs.band.push_back(corners[i]);
                pairs.reference.push_back(*matches[i]);
            }
        return pairs;
    }

    // Images of different scenes have matches, too, but no transform that many of them share.
    static Pairs consistent(const Pairs& pairs) {
        constexpr double tolerance = 3;  // pixels: lenses of one camera differ by that much
        constexpr size_t fewest = 10;
        Pairs inliers;
        // A projective transform fits any four pairs in general position, so agreement among very
        // few proves nothing.
        if (pairs.band.size() < fewest) return inliers;
        std::vector<uint8_t> fits;
        if (cv::findHomography(pairs.band, pairs.reference, cv::RANSAC, tolerance, fits).empty()) return inliers;
        for (size_t i = 0; i < fits.size(); ++i)
            if (fits[i]) {
                inliers.band.push_back(pairs.band[i]);
                inliers.reference.push_back(pairs.reference[i]);
            }
        // Both limits apply: of 200 pairs, 50 have to agree, but of 30 pairs 10, not 7. Otherwise
        // the result is empty, since a small group can agree by chance.
        return inliers.band.size() < std::max(fewest, pairs.band.size() / 4) ? Pairs() : inliers;
    }

    // The settings of a new object. 200 is the number of matches aimed at, from 400 corners. The
    // radius is in pixels of the band, and 0.5 is the same as MEDIUM.
    int32_t density = 200, radius = 64;
    double similarity = 0.5;
};

const RegisterClass<TiePointMatcher> registration{CLSID_TiePointMatcher, L"TiePointMatcher"};

}

}
