// The pixels of complex bursts, also between two pixels. The steered antenna gives every line of a burst another carrier frequency, so they
// are moved without it.
#pragma once
#include <opencv2/core.hpp>
#include "sar/supportdata/CplxRSDS1.h"

inline namespace tessarin {

using ComplexPixels = cv::Mat_<cv::Vec2d>;  // real and imaginary part

// Multiplied into the spectrum of `count` samples this delays them by `shift`. False for NaN, no samples, and a length below two reals a
// sample.
bool makeShiftFactors(double shift, double* factors, uint64_t count, uint64_t length);
// Complex values as pairs of reals, the first by the second.
bool multiplySpectrum(double* spectrum, const double* factors, uint64_t reals);

// May be read by several threads.
class BurstPixels {
public:
    // Throws std::invalid_argument when the raster is not the image. Where it lies on the map doesn't matter: its own pixels are read.
    BurstPixels(IRaster* raster, const CplxRSDS1::SubswathInfoS1& swath);

    const CplxRSDS1::SubswathInfoS1& GetSwath() const { return *swath; }

    // Lines of the window count from the burst's first. Beyond the burst all is 0.
    ComplexPixels Read(size_t burst, const cv::Rect& window) const;
    ComplexPixels ReadWithoutCarrier(size_t burst, const cv::Rect& window) const;
    ComplexPixels ReadMoved(size_t burst, const cv::Rect& window, cv::Point2d by) const;  // pixel (x, y) from (x + by.x, y + by.y)
    double GetFrequency(size_t burst, double sample, double line) const;                  // of the carrier, in hertz

private:
    struct Carrier {
        double centroid, rate, middle;  // Hz, Hz/s, and the time in the burst where the frequency is the centroid
    };
    Carrier carrierAt(size_t burst, double sample) const;
    void turn(ComplexPixels& pixels, size_t burst, cv::Point2d corner, double direction) const;  // with (1) or against (-1) the carrier

    ComPtr<IRaster> raster;
    const CplxRSDS1::SubswathInfoS1* swath;
    mutable std::mutex reading;
};

}
