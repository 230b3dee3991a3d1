#include <opencv2/calib3d.hpp>
#include "Modules/matching/GradientImage.h"
#include "objects/property/ValueObject.h"

inline namespace tessarin {

namespace {

struct Pairs { std::vector<cv::Point2f> band, reference; };  // column and row; pixel centres have integer coordinates

class TiePoint final : public ComObject<TiePoint, ITiePoint> {
public:
    TiePoint(cv::Point2f band, cv::Point2f reference) : band(band), reference(reference) {}
    HRESULT get_BandPoint(IPoint** point) override { return returnPoint(band, point); }
    HRESULT get_ReferencePoint(IPoint** point) override { return returnPoint(reference, point); }
private:
    static HRESULT returnPoint(cv::Point2f place, IPoint** point) {
        RETURN_IF_FAILED(answer(nullptr, point));
        return guarded([&] { *point = makePoint(double(place.x), -double(place.y)).detach(); });
    }
    const cv::Point2f band, reference;
};

template <class Work> HRESULT guardedImages(Work&& work) {
    return guarded([&]() -> HRESULT {
        try { return work(); }
        catch (const cv::Exception& error) { return error.code == cv::Error::StsNoMem ? E_OUTOFMEMORY : E_FAIL; }
    });
}

class TiePointMatcher final : public ComObject<TiePointMatcher, ITiePointMatcher> {
public:
    HRESULT put_Setting(int32_t value) override { return value == 2 ? S_OK : E_INVALIDARG; }

    HRESULT PutParameter(BSTR name, VARIANT value) override {
        // Accepted without effect: whole images are matched, by a single method and without sampling.
        static constexpr const wchar_t* accepted[] = {L"ScaleRatioThreshold", L"SampleBlockSize", L"SampleBlockCount",
                                                      L"MinimumMatchBlocks",  L"CorrelatorName",  L"ComputeStatsHistograms",
                                                      L"FrameCamera"};
        const auto is = [&](const wchar_t* known) { return CompareText(name, known) == 0; };
        return guarded([&]() -> HRESULT {
            const Variant given(value);
            if (is(L"Similarity")) {
                const String level = given.Text();
                const double wanted = level == L"LOW" ? 0.35 : level == L"MEDIUM" ? 0.5 : level == L"HIGH" ? 0.7 : 0;
                if (wanted == 0) return E_INVALIDARG;
                similarity = wanted;
                return S_OK;
            }
            if (is(L"MatchPointDensity") || is(L"SearchRadius")) {
                const int32_t number(given);
                if (number < 1 || number > 100000) return E_INVALIDARG;
                (is(L"SearchRadius") ? radius : density) = number;
                return S_OK;
            }
            return std::any_of(std::begin(accepted), std::end(accepted), is) ? S_OK : S_FALSE;
        });
    }

    HRESULT Match(IRaster* band, IRaster* reference, IArray** tiePoints) override {
        RETURN_IF_FAILED(answer(nullptr, tiePoints));
        if (!band || !reference) return E_INVALIDARG;
        return guardedImages([&]() -> HRESULT {
            GradientImage bandEdges, referenceEdges;
            RETURN_IF_FAILED(bandEdges.Read(band));
            RETURN_IF_FAILED(referenceEdges.Read(reference));
            const cv::Size size = bandEdges.Size(), own = referenceEdges.Size();
            if (size != own) referenceEdges.Resize(size);
            const Pairs pairs = consistent(matchBothWays(bandEdges, referenceEdges));

            ComPtr<IArray> found;
            RETURN_IF_FAILED(HxCreateInstance(CLSID_ObjectArray, found));
            const float scaleX = float(own.width) / float(size.width), scaleY = float(own.height) / float(size.height);
            for (size_t i = 0; i < pairs.band.size(); ++i) {
                const cv::Point2f place((pairs.reference[i].x + 0.5f) * scaleX - 0.5f, (pairs.reference[i].y + 0.5f) * scaleY - 0.5f);
                RETURN_IF_FAILED(found->Add(makeObject<TiePoint>(pairs.band[i], place)->asUnknown()));
            }
            *tiePoints = found.detach();
            return S_OK;
        });
    }

    // Removes outliers: pairs that deviate from the common projective transform by more than the tolerance, in pixels, and by more than
    // most others.
    HRESULT Filter(IPointCollection* band, IPointCollection* reference, int32_t mode, double tolerance) override {
        if (!band || !reference || mode != 1 || !(tolerance > 0)) return E_INVALIDARG;
        return guardedImages([&]() -> HRESULT {
            int32_t count = 0, other = 0;
            RETURN_IF_FAILED(band->get_PointCount(&count));
            RETURN_IF_FAILED(reference->get_PointCount(&other));
            if (count != other) return E_INVALIDARG;
            if (count < 5) return S_OK;  // four always fit
            std::vector<WKSPoint> from(size_t(count), WKSPoint{}), to(from);
            RETURN_IF_FAILED(band->QueryPoints(0, count, from.data()));
            RETURN_IF_FAILED(reference->QueryPoints(0, count, to.data()));
            std::vector<cv::Point2d> source, target, mapped;
            for (const WKSPoint& point : from) source.emplace_back(point.x, point.y);
            for (const WKSPoint& point : to) target.emplace_back(point.x, point.y);
            std::vector<uint8_t> fits;
            const cv::Mat model = cv::findHomography(source, target, cv::LMEDS, 0, fits);
            if (!model.empty()) cv::perspectiveTransform(source, mapped, model);
            for (int32_t i = count - 1; i >= 0; --i) {
                const size_t pair = size_t(i);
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
        std::vector<std::optional<cv::Point2f>> found(corners.size());
        cv::parallel_for_({0, int(corners.size())}, [&](const cv::Range& range) {
            for (int i = range.start; i < range.end; ++i) {
                const cv::Point2f corner = corners[size_t(i)];
                const auto there = band.Find(corner, reference, radius, similarity);
                const auto back = there ? reference.Find(*there, band, radius, similarity) : std::nullopt;
                if (back && cv::norm(*back - corner) < 1) found[size_t(i)] = there;
            }
        });
        Pairs pairs;
        for (size_t i = 0; i < corners.size(); ++i)
            if (found[i]) {
                pairs.band.push_back(corners[i]);
                pairs.reference.push_back(*found[i]);
            }
        return pairs;
    }

    // Images of different scenes have matches, too, but no transform that many of them share.
    static Pairs consistent(const Pairs& pairs) {
        constexpr double reach = 3;  // pixels: lenses of one camera differ by that much
        constexpr size_t fewest = 10;
        Pairs kept;
        if (pairs.band.size() < fewest) return kept;
        std::vector<uint8_t> fits;
        if (cv::findHomography(pairs.band, pairs.reference, cv::RANSAC, reach, fits).empty()) return kept;
        for (size_t i = 0; i < fits.size(); ++i)
            if (fits[i]) {
                kept.band.push_back(pairs.band[i]);
                kept.reference.push_back(pairs.reference[i]);
            }
        return kept.band.size() < std::max(fewest, pairs.band.size() / 4) ? Pairs() : kept;
    }

    int32_t density = 200, radius = 64;
    double similarity = 0.5;
};

const RegisterClass<TiePointMatcher> registration{CLSID_TiePointMatcher, L"TiePointMatcher"};

}

}
