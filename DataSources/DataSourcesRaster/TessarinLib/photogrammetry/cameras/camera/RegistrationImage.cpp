/*
 * Brings bands with different value ranges into a form in which their edges can be compared. The
 * raster is first reduced to one band if it has three or more, then read in a single block, which
 * OpenCV uses in place. Missing pixels are filled before the contrast is stretched, because they
 * would otherwise determine the range. The gradient is a separate step that callers apply to the
 * prepared image.
 */
#include "photogrammetry/cameras/camera/RegistrationImage.h"
#include <cstring>
#include <opencv2/imgproc.hpp>

inline namespace tessarin {

namespace {

// Types of less than 8 bits are treated as one byte per pixel, like rstPixelU8.
int depthOf(rstPixelType type) {  // -1: not supported
    switch (type) {
        case rstPixelU1: case rstPixelU2: case rstPixelU4: case rstPixelU8: return CV_8U;
        case rstPixelS8: return CV_8S;
        case rstPixelU16: return CV_16U;
        case rstPixelS16: return CV_16S;
        case rstPixelS32: return CV_32S;
        case rstPixelF32: return CV_32F;
        case rstPixelF64: return CV_64F;
        default: return -1;
    }
}

// A raster with one or two bands, or whose bands cannot be counted, stays as it is, and this
// counts as success.
HRESULT reduceBands(ComPtr<IRaster>& raster) {
    int32_t bands = 0;
    const auto collection = query<IRasterBandCollection>(raster);
    if (!collection || collection->get_Count(&bands) < 0 || bands < 3) return S_OK;
    ComPtr<IRasterFunctionArguments> arguments;
    ComPtr<IFunctionRasterDataset> functionDataset;
    RETURN_IF_FAILED(CreateFunctionArguments({{L"Raster", Variant(raster)}}, &arguments));
    RETURN_IF_FAILED(CreateFunctionDataset(CLSID_GrayscaleFunction, arguments.get(), nullptr, &functionDataset));
    const auto dataset = query<IRasterDataset2>(functionDataset);
    raster.reset();
    return dataset ? dataset->CreateFullRaster(&raster) : E_NOINTERFACE;
}

cv::Mat validPixels(const PixelPlane& plane) {
    // Whole mask bytes are compared at once and the remaining pixels singly: of 20 pixels, 16 are
    // covered by two bytes and 4 are tested alone, so unused bits in the last byte have no
    // influence.
    const size_t count = plane.count(), wholeBytes = count / 8;
    bool isComplete = !plane.mask || std::all_of(plane.mask, plane.mask + wholeBytes, [](uint8_t byte) { return byte == 0xFF; });
    for (size_t pixel = wholeBytes * 8; pixel < count; ++pixel) isComplete = isComplete && plane.isValid(pixel);
    if (isComplete) return {};
    cv::Mat valid(plane.height, plane.width, CV_8U);
    for (size_t pixel = 0; pixel < count; ++pixel) valid.data[pixel] = plane.isValid(pixel) ? 255 : 0;
    return valid;
}

}

cv::Mat PrepareRegistrationImage(IRaster* raster, cv::Mat* valid) {
    ComPtr<IRaster> image = raster;
    ComPtr<IPixelBlock> block;
    int32_t columns = 0, rows = 0;
    if (!raster || reduceBands(image) < 0) return {};
    const auto properties = query<IRasterProps>(image);
    const auto size = createObject<IPnt>(CLSID_Pnt), corner = createObject<IPnt>(CLSID_Pnt);
    if (!properties || !size || !corner || properties->get_Width(&columns) < 0 || properties->get_Height(&rows) < 0 || columns < 1 ||
        rows < 1 || size->PutCoords(columns, rows) < 0 || image->CreatePixelBlock(size.get(), &block) < 0 ||
        image->Read(corner.get(), block.get()) < 0)
        return {};
    const PixelPlane plane = planeOf(block.get(), 0);
    const int depth = plane && plane.values == 1 ? depthOf(plane.type) : -1;
    if (depth < 0 || plane.width != columns || plane.height != rows) return {};
    // The matrix borrows the memory of the block, so block must outlive it. For the same reason
    // the pixels are cloned before the missing ones are filled.
    const cv::Mat pixels(rows, columns, depth, plane.data), mask = validPixels(plane);
    cv::Mat filledPixels = pixels, result;
    if (!mask.empty()) {
        filledPixels = pixels.clone();
        filledPixels.setTo(cv::mean(pixels, mask), ~mask);
    }
    cv::normalize(filledPixels, result, 0, 255, cv::NORM_MINMAX, CV_8U);
    cv::createCLAHE(40, {8, 8})->apply(result, result);
    if (valid) *valid = mask;
    return result;
}

cv::Mat ComputeGradientMagnitude(const cv::Mat& image) {
    cv::Mat x, y, magnitude;
    cv::Sobel(image, x, CV_32F, 1, 0, 5);
    cv::Sobel(image, y, CV_32F, 0, 1, 5);
    // The mean of the absolute slopes, not the Euclidean length: slopes of 30 and -40 give 35.
    cv::addWeighted(cv::abs(x), 0.5, cv::abs(y), 0.5, 0, magnitude);
    return magnitude;
}

}
