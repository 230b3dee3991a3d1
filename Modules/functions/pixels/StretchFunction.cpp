#include "Modules/functions/pixels/PixelFunction.h"
#include "pixelops/PixelLoop.h"

namespace {

constexpr int32_t minimumMaximum = 5;  // the one stretch type

struct Line { double inputMinimum = 0, scale = 0, outputMinimum = 0, low = 0, high = 0; };

template <class Pixel, class Number> PIXEL_LOOP void stretch(const Pixel* pixels, Number* numbers, size_t count, const Line& line) {
    const Number inputMinimum = Number(line.inputMinimum), scale = Number(line.scale), outputMinimum = Number(line.outputMinimum);
    const Number low = Number(line.low), high = Number(line.high);
    for (size_t i = 0; i < count; ++i) {
        const Number number = (Number(pixels[i]) - inputMinimum) * scale + outputMinimum;
        numbers[i] = number < low ? low : number > high ? high : number;
    }
}

// The result stays with the band. One band at a time: for a whole raster, statistics of the first band would do.
HRESULT estimateStatistics(IRaster* raster, int32_t band) {
    const auto bands = query<IRasterImpl>(raster);
    ComPtr<IRaster> single;
    if (!bands) return E_NOINTERFACE;
    RETURN_IF_FAILED(bands->GetRaster(band, &single));
    return ComputeStatsHistogram(query<IRasterBandCollection>(single).get());
}

class StretchFunction final : public StoredByClass<StretchFunction, PixelFunction> {
public:
    static constexpr GUID classId = CLSID_StretchFunction;
    HRESULT Read(IPnt* topLeft, IRaster* grid, IPixelBlock* block) override;

protected:
    HRESULT openInput(RasterFunctionArguments& values, ComPtr<IRaster>& input) override;
    HRESULT define(RasterFunctionArguments& values, IRasterInfo* info) override;

private:
    HRESULT addLine(IRasterBand* band);
    double outputMinimum = 0, outputMaximum = 255;
    std::vector<Line> lines;  // one a band
};

HRESULT StretchFunction::openInput(RasterFunctionArguments& values, ComPtr<IRaster>& input) {
    int32_t type = minimumMaximum, count = 0;
    RETURN_IF_FAILED(PixelFunction::openInput(values, input));
    values.GetValue(L"StretchType", &type, minimumMaximum);
    if (type != minimumMaximum) return invalid(L"StretchType");
    values.GetValue(L"OutputMinimum", &outputMinimum, 0);
    values.GetValue(L"OutputMaximum", &outputMaximum, 255);
    if (!std::isfinite(outputMinimum)) return invalid(L"OutputMinimum");
    if (!std::isfinite(outputMaximum)) return invalid(L"OutputMaximum");

    const auto bands = query<IRasterBandCollection>(input);
    RETURN_IF_FAILED(bands->get_Count(&count));
    lines.clear();
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IRasterBand> band;
        RETURN_IF_FAILED(bands->Item(i, &band));
        if (!HasStatistics(band.get())) RETURN_IF_FAILED(estimateStatistics(input.get(), i));
        RETURN_IF_FAILED(addLine(band.get()));
    }
    return S_OK;
}

// Statistics may come from a part of the pixels: what lies beyond them takes the nearest end.
HRESULT StretchFunction::addLine(IRasterBand* band) {
    ComPtr<IRasterStatistics> statistics;
    double minimum = 0, maximum = 0;
    if (FAILED(GetStatistics(band, &statistics)) || !statistics) return invalid(L"Raster");
    RETURN_IF_FAILED(statistics->get_Minimum(&minimum));
    RETURN_IF_FAILED(statistics->get_Maximum(&maximum));
    const double scale = maximum > minimum ? (outputMaximum - outputMinimum) / (maximum - minimum) : 0;
    lines.push_back({minimum, scale, outputMinimum, std::min(outputMinimum, outputMaximum), std::max(outputMinimum, outputMaximum)});
    return S_OK;
}

HRESULT StretchFunction::define(RasterFunctionArguments&, IRasterInfo* info) { return computesNumbers(info); }

HRESULT StretchFunction::Read(IPnt* topLeft, IRaster* grid, IPixelBlock* block) {
    ComPtr<IPixelBlock> pixels;
    RETURN_IF_FAILED(readInput(topLeft, grid, block, &pixels));
    for (size_t band = 0; band < lines.size(); ++band) {
        const PixelPlane from = planeOf(pixels.get(), int32_t(band)), to = planeOf(block, int32_t(band));
        if (!from || !to || from.values != to.values) return E_INVALIDARG;
        HRESULT result = E_NOTIMPL;
        visitElementType(from.type, [&](auto zero) {
            using Pixel = decltype(zero);
            const auto compute = [&](size_t first, size_t count, auto* numbers) { stretch(from.as<Pixel>() + first, numbers, count, lines[band]); };
            const bool isShort = isShortInteger(from.type) && isShortInteger(to.type);
            result = isShort ? computePixels<float>(to, compute) : computePixels<double>(to, compute);
        });
        RETURN_IF_FAILED(result);
        copyMask(from, to);
    }
    return S_OK;
}

const RegisterClass<StretchFunction> registration{CLSID_StretchFunction, L"StretchFunction"};

}
