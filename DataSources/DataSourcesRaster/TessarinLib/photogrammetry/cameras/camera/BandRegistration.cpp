/*
 * Finds the transform between two bands of a camera in two ways, both writing to a transform that
 * the caller owns. RegisterBandImage aligns gradient images with OpenCV: a transform in its
 * initial state first gets a shift from coarse to fine pyramid levels, while any other supplies
 * the starting matrix itself. EstimateBandXformFromTiePoints fits the transform to matched points
 * instead, so its result can serve as the start for the first. BandXform hides which kind of
 * transform is used and converts between its coefficients and OpenCV matrices.
 */
#include "photogrammetry/cameras/camera/BandRegistration.h"
#include <opencv2/imgproc.hpp>
#include <opencv2/video/tracking.hpp>
#include "objects/property/fields.h"
#include "photogrammetry/cameras/camera/RegistrationImage.h"

inline namespace tessarin {

namespace {

// The descent stops at the first level whose shorter side is 64 pixels or less: 640 x 480 halves
// to 320 x 240, 160 x 120 and 80 x 60, so level 3 is the top.
constexpr int highestLevel = 16, smallestSide = 64;

// The two kinds of transforms that bands are registered with. Coefficients are those from the reference to the band.
class BandXform {
public:
    explicit BandXform(IUnknown* transform) : affine(query<IPolynomialXform>(transform)), projective(query<IProjectiveXform>(transform)) {
        int32_t order = 0;
        // A polynomial of another order is refused, because warp and store handle just the six
        // coefficients of order 1.
        isSupported = affine ? affine->get_Order(&order) >= 0 && order == 1 : bool(projective);
    }
    explicit operator bool() const { return isSupported; }
    bool isAffine() const { return bool(affine); }

    // Compares with a freshly created object of the same class, so a transform that was explicitly
    // set to those same values also counts as new. If either object cannot be had, the answer is
    // false and the coefficients are used as they are.
    bool isNew() const {
        VARIANT_BOOL equal = VARIANT_FALSE;
        const auto xform = affine ? query<IClone>(affine) : query<IClone>(projective);
        const auto newXform = createObject<IClone>(affine ? CLSID_PolynomialXform : CLSID_ProjectiveXform);
        return xform && newXform && xform->IsEqual(newXform.get(), &equal) >= 0 && equal;
    }

    // The matrix between pixels (column, row), as OpenCV counts them.
    HRESULT warp(cv::Mat& matrix) const {
        Variant coefficients;
        std::vector<double> c;
        RETURN_IF_FAILED(affine ? affine->get_Coefficients(norvTransformReverse, &coefficients)
                                : projective->get_Coefficients(norvTransformReverse, &coefficients));
        if (coefficients.vt != (VT_ARRAY | VT_R8) || !numbersOf(coefficients, c) || c.size() < (affine ? 6 : 8)) return E_FAIL;
        // Transforms have y = -row, OpenCV has rows downwards. With x = column, y' = c3 + c4 x +
        // c5 y becomes row' = -c3 - c4 column + c5 row, hence the changed signs wherever just one
        // side of a term involves y.
        if (affine) matrix = (cv::Mat_<float>(2, 3) << c[1], -c[2], c[0], -c[4], c[5], -c[3]);
        else matrix = (cv::Mat_<float>(3, 3) << c[0], -c[1], c[2], -c[3], c[4], -c[5], c[6], -c[7], 1);
        return S_OK;
    }
    // The exact inverse of warp, so a change of sign or order in one needs the same in the other.
    // A shift by 7 columns and 4 rows is stored as 7 and -4. The matrix must hold floats, and
    // three rows if projective.
    HRESULT store(const cv::Mat& matrix) const {
        const auto m = [&](int row, int column) { return double(matrix.at<float>(row, column)); };
        const std::vector<double> c = affine ? std::vector{m(0, 2), m(0, 0), -m(0, 1), -m(1, 2), -m(1, 0), m(1, 1)}
                                             : std::vector{m(0, 0), -m(0, 1), m(0, 2), -m(1, 0), m(1, 1), -m(1, 2), m(2, 0), -m(2, 1)};
        return affine ? affine->DefineFromCoefficients(Variant(), arrayValue(c), 1)
                      : projective->put_Coefficients(norvTransformReverse, arrayValue(c));
    }

    HRESULT define(IPointCollection* band, IPointCollection* reference) const {
        return affine ? affine->DefineFromControlPoints(band, reference, 1) : projective->DefineFromControlPoints(band, reference);
    }
    HRESULT fitError(double& error) const {
        return affine ? affine->get_FitError(norvTransformForward, &error) : projective->get_FitError(norvTransformForward, &error);
    }

private:
    ComPtr<IPolynomialXform> affine;
    ComPtr<IProjectiveXform> projective;
    bool isSupported = false;
};

// Holds the pyramids of both images, with level 0 at full resolution. If either image could not be
// prepared, the pyramids stay empty, and isComplete must be checked before the other methods are
// called, as they index the levels.
class Alignment {
public:
    Alignment(IRaster* band, IRaster* reference) {
        cv::Mat image = PrepareRegistrationImage(band, &validMask), referenceImage = PrepareRegistrationImage(reference);
        if (image.empty() || referenceImage.empty()) return;
        cv::buildPyramid(image, bands, highestLevel);
        cv::buildPyramid(referenceImage, references, highestLevel);
        while (topLevel < highestLevel && std::min(bands[topLevel].cols, bands[topLevel].rows) > smallestSide) ++topLevel;
    }
    bool isComplete() const { return !bands.empty(); }

    // Estimates a shift only, from the smallest pyramid level up; in pixels of full resolution.
    bool findShift(cv::Mat& shift) const {
        shift = cv::Mat::eye(2, 3, CV_32F);
        // Doubling after each level turns the shift into pixels of the next finer one, so that it
        // ends in those of level 0, which is itself left to the caller. A shift of 8 pixels is 1
        // at level 3 and is doubled three times. With a single level the identity remains.
        for (int level = topLevel; level > 0; --level) {
            if (align(level, shift, cv::MOTION_TRANSLATION) == -1) return false;
            shift.at<float>(0, 2) *= 2;
            shift.at<float>(1, 2) *= 2;
        }
        return true;
    }

    double align(int level, cv::Mat& warp, int motion) const {
        cv::Mat mask;
        // The mask has the size of level 0, so the smaller levels are aligned without one.
        if (level == 0 && !validMask.empty()) {  // edges of filled-in pixels must not be aligned
            constexpr int margin = 4;
            cv::erode(validMask, mask, cv::Mat(), {-1, -1}, margin);
        }
        // The reference is the template and the band the input, so the warp leads from reference
        // to band, the direction that BandXform reads and stores. Gradient magnitudes make bands
        // comparable in which the same edge goes from dark to bright or the reverse.
        return cv::findTransformECC(ComputeGradientMagnitude(references[level]), ComputeGradientMagnitude(bands[level]), warp, motion,
                                    {cv::TermCriteria::COUNT + cv::TermCriteria::EPS, iterations(level), 1e-9}, mask, 5);
    }

private:
    int iterations(int level) const {  // 100 for the smallest level, 20 for full resolution
        const int maxRows = bands[0].rows, minRows = bands[topLevel].rows;
        // With a single level the next line would divide zero by zero.
        if (maxRows == minRows) return 100;
        const float size = float(bands[level].rows - minRows) / float(maxRows - minRows);
        // Falls linearly with the number of rows. For 480 rows and a top level of 60, level 1 has
        // 240, so size is 180 / 420 = 0.43 and the result 20 + 45 = 65.
        return 20 - int((1 - size) * -80);
    }

    std::vector<cv::Mat> bands, references;
    cv::Mat validMask;
    int topLevel = 0;
};

ComPtr<ITiePointMatcher> newMatcher(int32_t blockSize) {
    const auto matcher = createObject<ITiePointMatcher>(CLSID_TiePointMatcher);
    if (!matcher) return {};
    matcher->put_Setting(2);
    const std::pair<const wchar_t*, Variant> parameters[]{{L"ScaleRatioThreshold", 0.0},
                                                          {L"SampleBlockSize", blockSize},
                                                          {L"SampleBlockCount", 1},
                                                          {L"MinimumMatchBlocks", 1},
                                                          {L"CorrelatorName", L"WuZMch"},
                                                          {L"ComputeStatsHistograms", true},
                                                          {L"MatchPointDensity", 200},
                                                          {L"SearchRadius", 64},
                                                          {L"FrameCamera", 1},
                                                          {L"Similarity", L"MEDIUM"}};
    for (const auto& [name, value] : parameters) matcher->PutParameter(BString(name), value);
    return matcher;
}

// Parallel collections: the points at the same index belong together, which fitting the transform
// relies on.
struct TiePoints {
    ComPtr<IPointCollection> band = createObject<IPointCollection>(CLSID_Multipoint),
                             reference = createObject<IPointCollection>(CLSID_Multipoint);

    // Stops at the first failure, which can leave a band point without its partner, so the
    // collections must not be used after an error.
    HRESULT addPairs(IArray* points) {
        int32_t count = 0;
        if (!band || !reference || !points) return E_FAIL;
        RETURN_IF_FAILED(points->get_Count(&count));
        for (int32_t i = 0; i < count; ++i) {
            ComPtr<IUnknown> element;
            ComPtr<IPoint> inBand, inReference;
            RETURN_IF_FAILED(points->get_Element(i, &element));
            const auto pair = query<ITiePoint>(element);
            if (!pair) return E_FAIL;
            RETURN_IF_FAILED(pair->get_BandPoint(&inBand));
            RETURN_IF_FAILED(pair->get_ReferencePoint(&inReference));
            RETURN_IF_FAILED(band->AddPoint(inBand.get()));
            RETURN_IF_FAILED(reference->AddPoint(inReference.get()));
        }
        return S_OK;
    }
};

struct PixelSize { int32_t columns = 0, rows = 0; };

// Zero for both sides if either is unavailable, which coverage turns into 0 and thus into a
// refusal.
PixelSize sizeOf(IRaster* raster) {
    PixelSize size;
    const auto properties = query<IRasterProps>(raster);
    if (!properties || properties->get_Width(&size.columns) < 0 || properties->get_Height(&size.rows) < 0) return {};
    return size;
}

// The fraction of an image that the points enclose. The points are in pixels, even if the image has map coordinates.
double coverage(IPointCollection* points, const PixelSize& size) {
    ComPtr<IEnvelope> box;
    WKSEnvelope extent;
    const auto shape = query<IGeometry>(points);
    if (!shape || shape->get_Envelope(&box) < 0 || !box || box->QueryWKSEnvelope(&extent) != S_OK || size.columns < 1 || size.rows < 1)
        return 0;
    // This is the area of the bounding box, however the points are spread within it. In 640 x 480
    // pixels, a box of 500 x 400 gives 0.65. The cast comes first so that the product of the sides
    // cannot overflow 32 bits.
    return (extent.xmax - extent.xmin) * (extent.ymax - extent.ymin) / (double(size.columns) * size.rows);
}

}

HRESULT RegisterBandImage(IRaster* band, IRaster* reference, IUnknown* transform, double* correlation) {
    if (!band || !reference) return E_INVALIDARG;
    const BandXform xform(transform);
    if (!xform) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        cv::Mat warp;
        const bool isNew = xform.isNew();
        if (!isNew) RETURN_IF_FAILED(xform.warp(warp));
        const Alignment alignment(band, reference);
        if (!alignment.isComplete() || (isNew && !alignment.findShift(warp))) return E_FAIL;
        // A homography needs a 3 x 3 matrix, whereas findShift gives 2 x 3.
        if (isNew && !xform.isAffine()) cv::vconcat(warp, cv::Mat(cv::Matx13f(0, 0, 1)), warp);
        const double score = alignment.align(0, warp, xform.isAffine() ? cv::MOTION_AFFINE : cv::MOTION_HOMOGRAPHY);
        // Written as a negation so that NaN is refused as well.
        if (!(score >= 0.2)) return E_FAIL;
        // The transform is first written here, after every check, which is what leaves it
        // unchanged when the images do not match.
        RETURN_IF_FAILED(xform.store(warp));
        if (correlation) *correlation = score;
        return S_OK;
    });
}

HRESULT EstimateBandXformFromTiePoints(IRaster* band, IRaster* reference, IUnknown* transform) {
    if (!band || !reference) return E_INVALIDARG;
    const BandXform xform(transform);
    if (!xform) return E_INVALIDARG;
    const HRESULT result = guarded([&]() -> HRESULT {
        constexpr int32_t minPoints = 30;
        constexpr double smallestCoverage = 0.6, largestError = 1;
        const PixelSize bandSize = sizeOf(band), referenceSize = sizeOf(reference);
        // The longer side of the band is passed as the size of the sample block.
        const auto matcher = newMatcher(std::max(bandSize.columns, bandSize.rows));
        ComPtr<IArray> matches;
        TiePoints points;
        int32_t count = 0;
        double error = 0;
        if (!matcher) return E_FAIL;
        RETURN_IF_FAILED(matcher->Match(band, reference, &matches));
        RETURN_IF_FAILED(points.addPairs(matches.get()));
        RETURN_IF_FAILED(matcher->Filter(points.band.get(), points.reference.get(), 1, 0.5));
        // Counted after the filter, so that the minimum applies to the points that the fit will
        // use.
        RETURN_IF_FAILED(points.band->get_PointCount(&count));
        if (count < minPoints || coverage(points.band.get(), bandSize) < smallestCoverage ||
            coverage(points.reference.get(), referenceSize) < smallestCoverage)
            return E_FAIL;
        // The fit error can only be asked for once the transform is defined, so a fit that turns
        // out too poor has already replaced the old coefficients.
        RETURN_IF_FAILED(xform.define(points.band.get(), points.reference.get()));
        return xform.fitError(error) == S_OK && error < largestError ? S_OK : E_FAIL;
    });
    // Reduces every failure inside to E_FAIL; E_INVALIDARG for bad arguments has been returned
    // before.
    return result < 0 ? E_FAIL : result;
}

}
