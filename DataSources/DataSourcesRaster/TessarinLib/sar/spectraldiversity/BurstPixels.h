// Reads the pixels of complex bursts, also shifted by fractions of a pixel. The steered antenna gives every line of a burst a different
// carrier frequency, so the carrier is removed before resampling and restored afterwards.
#pragma once
#include <opencv2/core.hpp>
#include "sar/supportdata/CplxRSDS1.h"

inline namespace tessarin {

using ComplexPixels = cv::Mat_<cv::Vec2d>;  // real and imaginary part

// Factors that delay `count` samples by `shift` when multiplied into their spectrum. `length`: the size of the array `factors`. False if
// the shift is NaN, if `count` is 0, or if `length` is below 2 * count.
bool makeShiftFactors(double shift, double* factors, uint64_t count, uint64_t length);
// Multiplies the spectrum by the factors in place. Both hold complex values as pairs of reals.
bool multiplySpectrum(double* spectrum, const double* factors, uint64_t reals);

// Thread-safe.
class BurstPixels {
public:
    // Throws std::invalid_argument if the raster's size does not fit the sub-swath. Its georeferencing is ignored.
    BurstPixels(IRaster* raster, const CplxRSDS1::SubswathInfoS1& swath);

    const CplxRSDS1::SubswathInfoS1& GetSwath() const { return *swath; }

    // Lines of the window are numbered from the first line of the burst. Pixels outside the burst are 0.
    ComplexPixels Read(size_t burst, const cv::Rect& window) const;
    ComplexPixels ReadWithoutCarrier(size_t burst, const cv::Rect& window) const;
    ComplexPixels ReadShifted(size_t burst, const cv::Rect& window, cv::Point2d by) const;  // pixel (x, y) from (x + by.x, y + by.y)
    double GetFrequency(size_t burst, double sample, double line) const;                    // of the carrier, in hertz

private:
    struct Carrier {
        double centroid, rate, middle;  // Hz, Hz/s, and the time in the burst where the frequency is the centroid
    };
    Carrier carrierAt(size_t burst, double sample) const;
    // 1: applies the carrier, -1: removes it
    void rotatePhase(ComplexPixels& pixels, size_t burst, cv::Point2d corner, double direction) const;

    ComPtr<IRaster> raster;
    const CplxRSDS1::SubswathInfoS1* swath;
    mutable std::mutex reading;
};

}
