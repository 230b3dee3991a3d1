/*
 * Reduces the first band of a raster to edge strengths and a mask of valid pixels, and finds
 * points of one such image in another by correlating patches. Read fills both matrices and Resize
 * changes them together, because Corners combines them pixel by pixel. Find cuts its search window
 * from the other image by the bounds of its own, so both images must have the same size before it
 * is called.
 */
#include "Modules/matching/GradientImage.h"
#include <opencv2/imgproc.hpp>

inline namespace tessarin {

namespace {

// A patch has 2 * 16 + 1 = 33 pixels on each side. Corners and Find share this number, so a patch
// around any corner fits into the image.
constexpr int half = 16;  // size of a patch on each side of its centre

HRESULT readFirstBand(IRaster* raster, cv::Mat& values, cv::Mat& valid) {
    // One block is reused for all stripes, which limits memory for large rasters. With 1200 rows
    // the stripes start at 0, 512 and 1024, and only 176 rows are taken from the last.
    constexpr int32_t stripe = 512;
    const auto properties = query<IRasterProps>(raster);
    int32_t columns = 0, rows = 0;
    if (!properties) return E_INVALIDARG;
    RETURN_IF_FAILED(properties->get_Width(&columns));
    RETURN_IF_FAILED(properties->get_Height(&rows));
    if (columns < 1 || rows < 1) return E_INVALIDARG;
    values = cv::Mat(rows, columns, CV_32F, cv::Scalar(0));
    valid = cv::Mat(rows, columns, CV_8U, cv::Scalar(0));
    ComPtr<IPnt> pnt;
    ComPtr<IPixelBlock> block;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_Pnt, pnt));
    RETURN_IF_FAILED(pnt->PutCoords(columns, std::min(stripe, rows)));
    RETURN_IF_FAILED(raster->CreatePixelBlock(pnt.get(), &block));
    for (int32_t top = 0; top < rows; top += stripe) {
        RETURN_IF_FAILED(pnt->PutCoords(0, top));
        RETURN_IF_FAILED(raster->Read(pnt.get(), block.get()));
        const PixelPlane plane = planeOf(block.get(), 0);
        const bool isNumber = plane && visitElementType(plane.type, [&](auto element) {
            for (int32_t row = 0; row < std::min(stripe, rows - top); ++row)
                for (int32_t column = 0; column < columns; ++column) {
                    const size_t pixel = size_t(row) * size_t(plane.width) + size_t(column);
                    const float value = float(plane.as<decltype(element)>()[pixel * size_t(plane.values)]);
                    // Skipped pixels keep 0 in both matrices. A NaN or infinity must not get in,
                    // as the blur would spread it to its neighbours.
                    if (!plane.isValid(pixel) || !std::isfinite(value)) continue;
                    values.at<float>(top + row, column) = value;
                    valid.at<uint8_t>(top + row, column) = 255;
                }
        });
        if (!isNumber) return E_NOTIMPL;
    }
    return S_OK;
}

// Offset of the maximum of a parabola through three neighbours from the middle one.
float peakOffset(float before, float middle, float after) {
    // Negative if the middle is a peak. For 0.6, 0.9 and 0.8 it is -0.4, and the offset is -0.2 /
    // -0.8 = 0.25, towards the higher neighbour. If no neighbour exceeds the middle, the offset is
    // at most half a pixel.
    const float bend = before - 2 * middle + after;
    return bend < 0 ? (before - after) / (2 * bend) : 0;
}

}

HRESULT GradientImage::Read(IRaster* raster) {
    cv::Mat values, dx, dy;
    RETURN_IF_FAILED(readFirstBand(raster, values, valid));
    // Gaps get the mean of the valid pixels, since their zeros could make strong false edges. This
    // has to precede the blur, which mixes neighbours.
    values.setTo(cv::mean(values, valid), ~valid);
    cv::GaussianBlur(values, values, {5, 5}, 1);
    cv::Sobel(values, dx, CV_32F, 1, 0);
    cv::Sobel(values, dy, CV_32F, 0, 1);
    cv::magnitude(dx, dy, edges);
    cv::sqrt(edges, edges);  // so that a few strong edges do not dominate
    return S_OK;
}

void GradientImage::Resize(cv::Size size) {
    cv::resize(edges, edges, size, 0, 0, cv::INTER_AREA);
    // Nearest neighbour keeps the mask at 0 or 255, without values in between.
    cv::resize(valid, valid, size, 0, 0, cv::INTER_NEAREST);
}

std::vector<cv::Point2f> GradientImage::Corners(int32_t count) const {
    std::vector<cv::Point2f> corners;
    const cv::Rect inner = cv::Rect({0, 0}, Size()) & cv::Rect(half, half, Size().width - 2 * half, Size().height - 2 * half);
    if (inner.empty()) return corners;
    cv::Mat validCentres, mask(Size(), CV_8U, cv::Scalar(0));
    // A pixel remains only if the whole patch around it is valid. Erosion ignores what lies beyond
    // the image border, so the inner rectangle is needed as well.
    cv::erode(valid, validCentres, cv::getStructuringElement(cv::MORPH_RECT, {2 * half + 1, 2 * half + 1}));
    validCentres(inner).copyTo(mask(inner));
    // The minimum distance follows from the area per corner. An image of 320 x 240 has an inner
    // area of 288 x 208, so 400 corners are at least 0.6 * 12.2 = 7.3 pixels apart. The count must
    // be positive.
    cv::goodFeaturesToTrack(edges, corners, count, 0.001, 0.6 * std::sqrt(double(inner.area()) / count), mask, 5);
    return corners;
}

std::optional<cv::Point2f> GradientImage::Find(cv::Point2f point, const GradientImage& other, int32_t radius, double similarity) const {
    const cv::Point middle(cvRound(point.x), cvRound(point.y));
    const cv::Rect imageRect({0, 0}, Size()), patch(middle.x - half, middle.y - half, 2 * half + 1, 2 * half + 1);
    const cv::Rect window = imageRect & cv::Rect(patch.x - radius, patch.y - radius, patch.width + 2 * radius, patch.height + 2 * radius);
    if ((patch & imageRect) != patch) return {};
    cv::Mat scores;
    // There is one score for each position of the patch in the window, 129 x 129 for a radius of
    // 64 unless the border cuts the window. The coefficient ignores differences in offset and gain
    // between the two images.
    cv::matchTemplate(other.edges(window), edges(patch), scores, cv::TM_CCOEFF_NORMED);
    double best = 0;
    cv::Point peak;
    cv::minMaxLoc(scores, nullptr, &best, nullptr, &peak);
    // at the edge, the actual maximum may be outside
    if (best < similarity || peak.x < 1 || peak.y < 1 || peak.x >= scores.cols - 1 || peak.y >= scores.rows - 1) return {};
    const auto score = [&](int x, int y) { return scores.at<float>(peak.y + y, peak.x + x); };
    // Measured from the window's actual corner, so it holds for windows cut at the border too:
    // with a patch at 10 and a window from 0, a peak at 16 is a shift of 6. It is added to the
    // point before rounding, which keeps the point's fraction.
    const cv::Point shift = window.tl() + peak - patch.tl();
    return point
           + cv::Point2f(float(shift.x) + peakOffset(score(-1, 0), score(0, 0), score(1, 0)),
                         float(shift.y) + peakOffset(score(0, -1), score(0, 0), score(0, 1)));
}

}
