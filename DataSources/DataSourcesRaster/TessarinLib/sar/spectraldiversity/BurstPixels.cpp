/*
 * Reads windows of complex pixels from the raster of a sub-swath, in which the bursts lie one
 * below the other. Read is the basis: ReadWithoutCarrier turns its pixels back by the phase of the
 * carrier, and ReadShifted resamples that result through its Fourier transform and puts the
 * carrier back. The carrier comes from tables of the sub-swath, interpolated between samples.
 * Threads can share one object because the raster is used under a lock and the other steps work on
 * local matrices.
 */
#include "sar/spectraldiversity/BurstPixels.h"
#include <stdexcept>

inline namespace tessarin {

namespace {

constexpr int margin = 16;  // pixels read around a window and cut off again, because shifting by the spectrum distorts them

void require(HRESULT code) {
    if (FAILED(code)) throw ComError(code);
}

template<typename Part> void copyPixels(const PixelPlane& plane, cv::Mat_<cv::Vec2d> out) {
    const auto* parts = plane.as<Part>();
    for (int y = 0; y < out.rows; ++y)
        for (int x = 0; x < out.cols; ++x) {
            const size_t pixel = size_t(y) * size_t(plane.width) + size_t(x);
            // Invalid pixels are skipped and so keep the 0 with which Read fills its matrix.
            if (plane.isValid(pixel)) out(y, x) = {double(parts[2 * pixel]), double(parts[2 * pixel + 1])};
        }
}

bool copyComplex(const PixelPlane& plane, cv::Mat_<cv::Vec2d> out) {
    switch (plane.type) {
    case rstPixelC16: copyPixels<int16_t>(plane, out); return true;
    case rstPixelC32: copyPixels<int32_t>(plane, out); return true;
    case rstPixelC64: copyPixels<float>(plane, out); return true;
    case rstPixelC128: copyPixels<double>(plane, out); return true;
    default: return false;
    }
}

// Shifts every row to the left by the same fraction of a pixel.
void advanceRows(ComplexPixels& pixels, double by) {
    if (by == 0) return;
    std::vector<double> factors(size_t(pixels.cols) * 2);
    // The factors describe a delay, so the negative value moves the content to the left. The shift
    // is circular: what leaves a row on one side comes back on the other.
    makeShiftFactors(-by, factors.data(), uint64_t(pixels.cols), factors.size());
    cv::dft(pixels, pixels, cv::DFT_ROWS);
    for (int y = 0; y < pixels.rows; ++y) multiplySpectrum(pixels[y]->val, factors.data(), factors.size());
    cv::dft(pixels, pixels, cv::DFT_ROWS | cv::DFT_INVERSE | cv::DFT_SCALE);
}

}

bool makeShiftFactors(double shift, double* factors, uint64_t count, uint64_t length) {
    // Halving `length` instead of doubling `count` avoids an overflow for huge counts.
    if (!factors || std::isnan(shift) || !count || length / 2 < count) return false;
    const double step = -2 * M_PI * shift / double(count);
    for (uint64_t k = 0; k < count; ++k) {  // the upper half stands for negative frequencies
        // A count of 4 gives the frequencies 0, 1, -2, -1, and a count of 5 gives 0, 1, 2, -2, -1.
        const double angle = step * (k < (count + 1) / 2 ? double(k) : double(k) - double(count));
        factors[2 * k] = std::cos(angle);
        factors[2 * k + 1] = std::sin(angle);
    }
    return true;
}

bool multiplySpectrum(double* spectrum, const double* factors, uint64_t reals) {
    if (!spectrum || !factors || reals < 2) return false;
    for (uint64_t i = 0; i + 1 < reals; i += 2) {
        // Both parts are copied first, because the next assignment overwrites the real part that
        // the imaginary part still needs.
        const double real = spectrum[i], imaginary = spectrum[i + 1];
        spectrum[i] = real * factors[i] - imaginary * factors[i + 1];
        spectrum[i + 1] = imaginary * factors[i] + real * factors[i + 1];
    }
    return true;
}

// Only the address of the sub-swath is kept, so it must outlive this object. The transform is
// removed before the size is read, so that the check below sees the plain pixel grid.
BurstPixels::BurstPixels(IRaster* image, const CplxRSDS1::SubswathInfoS1& swath) : swath(&swath) {
    require(CloneAs(image, &raster));
    if (const auto rasterImpl = query<IRasterPrivate>(raster)) rasterImpl->RemoveGeodataXform();
    int32_t columns = 0, rows = 0;
    const auto properties = query<IRasterProps>(raster);
    if (!properties || FAILED(properties->get_Width(&columns)) || FAILED(properties->get_Height(&rows)) ||
        uint64_t(columns) != swath.GetNumberOfSamples() || uint64_t(rows) != swath.GetNumberOfLines() ||
        swath.linesPerBurst * swath.numberOfBursts > uint64_t(rows))
        throw std::invalid_argument("Invalid input argument(s).");
}

BurstPixels::Carrier BurstPixels::carrierAt(size_t burst, double sample) const {
    const double last = double(swath->samplesPerBurst - 1);
    const double position = std::clamp(sample, 0., last);
    // Ends one entry early so that index + 1 stays inside the table. With 100 samples, sample 99
    // gives index 98 and fraction 1, which is entry 99. Needs at least two samples per burst.
    const auto index = size_t(std::min(position, last - 1));
    const double fraction = position - double(index);
    const auto value = [&](const CplxRSDS1::Table<double>& table) {
        return std::lerp(table[burst][index], table[burst][index + 1], fraction);
    };
    return {value(swath->dopplerCentroid), value(swath->dopplerCentroidRate), value(swath->referenceTime)};
}

double BurstPixels::GetFrequency(size_t burst, double sample, double line) const {
    const Carrier carrier = carrierAt(burst, sample);
    return carrier.centroid + carrier.rate * (line * swath->azimuthTimeInterval - carrier.middle);
}

void BurstPixels::rotatePhase(ComplexPixels& pixels, size_t burst, cv::Point2d corner, double direction) const {
    for (int x = 0; x < pixels.cols; ++x) {
        const Carrier carrier = carrierAt(burst, corner.x + x);
        for (int y = 0; y < pixels.rows; ++y) {
            const double time = (corner.y + y) * swath->azimuthTimeInterval - carrier.middle;
            // The integral of the frequency in GetFrequency over time, counted from
            // carrier.middle. The two formulas must be changed together.
            const double turns = (carrier.centroid + carrier.rate * 0.5 * time) * time;
            // Whole turns do not change the phase; dropping them keeps the angle small and the
            // sine and cosine precise.
            const double angle = direction * 2 * M_PI * (turns - std::floor(turns));
            const double factor[] = {std::cos(angle), std::sin(angle)};
            multiplySpectrum(pixels(y, x).val, factor, 2);
        }
    }
}

ComplexPixels BurstPixels::Read(size_t burst, const cv::Rect& window) const {
    ComplexPixels pixels(window.size(), cv::Vec2d());
    const cv::Rect burstArea(0, 0, int(swath->samplesPerBurst), int(swath->linesPerBurst));
    // Only the part inside the burst is read, since the lines beyond it in the raster belong to
    // the neighbouring bursts.
    const cv::Rect area = window & burstArea;
    if (burst >= swath->numberOfBursts || area.empty()) return pixels;
    ComPtr<IPnt> size, corner;
    ComPtr<IPixelBlock> block;
    require(HxCreateInstance(CLSID_Pnt, size));
    require(HxCreateInstance(CLSID_Pnt, corner));
    require(size->PutCoords(area.width, area.height));
    require(corner->PutCoords(area.x, double(burst * swath->linesPerBurst) + area.y));
    const std::scoped_lock lock(reading);
    require(raster->CreatePixelBlock(size.get(), &block));
    require(raster->Read(corner.get(), block.get()));
    // The selected part is a view of `pixels`, so the copy lands at the right place and the
    // surroundings stay 0.
    require(copyComplex(planeOf(block.get(), 0), pixels(area - window.tl())) ? S_OK : E_NOTIMPL);
    return pixels;
}

ComplexPixels BurstPixels::ReadWithoutCarrier(size_t burst, const cv::Rect& window) const {
    ComplexPixels pixels = Read(burst, window);
    rotatePhase(pixels, burst, window.tl(), -1);
    return pixels;
}

ComplexPixels BurstPixels::ReadShifted(size_t burst, const cv::Rect& window, cv::Point2d by) const {
    // The whole pixels are handled by moving the window, and the spectrum only does the rest. A
    // shift of -0.25 becomes an offset of -1 and an advance of 0.75.
    const cv::Point offset(int(std::floor(by.x)), int(std::floor(by.y)));
    ComplexPixels pixels = ReadWithoutCarrier(burst, {window.x + offset.x - margin, window.y + offset.y - margin, window.width + 2 * margin,
                                                      window.height + 2 * margin});
    advanceRows(pixels, by.x - offset.x);
    // Transposed, the columns become rows, so the same function can shift them along the lines.
    ComplexPixels columns = pixels.t();
    advanceRows(columns, by.y - offset.y);
    ComplexPixels result = ComplexPixels(columns.t())(cv::Rect(margin, margin, window.width, window.height)).clone();
    // The carrier is evaluated at the positions the pixels were taken from, not at those of the
    // window, so the phase is that of the image between its pixels.
    rotatePhase(result, burst, cv::Point2d(window.tl()) + by, 1);
    return result;
}

}
