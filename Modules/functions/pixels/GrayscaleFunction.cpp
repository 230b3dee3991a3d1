/*
 * Adds up the bands of a raster, each with its weight, into a single band. define fixes the
 * weights and reduces the output to one band; Read collects the weighted input planes in terms,
 * joins their masks and computes the sums piece by piece. The sum is not divided by the total
 * weight: weights 1 and 1 turn 100 and 50 into 150.
 */
#include "Modules/functions/pixels/PixelFunction.h"
#include "pixelops/PixelLoop.h"

inline namespace tessarin {

namespace {

template <class Pixel, class Number> PIXEL_LOOP void addWeighted(const Pixel* pixels, Number* sums, size_t count, Number weight) {
    for (size_t i = 0; i < count; ++i) sums[i] += weight * Number(pixels[i]);
}

class GrayscaleFunction final : public StoredByClass<GrayscaleFunction, PixelFunction> {
public:
    static constexpr GUID classId = CLSID_GrayscaleFunction;
    HRESULT Read(IPnt* topLeft, IRaster* grid, IPixelBlock* block) override;

    // Names and wavelengths of single bands do not fit their sum.
    HRESULT GetBandProperty(BSTR, int32_t, VARIANT* value) override { return value ? S_FALSE : E_POINTER; }
    HRESULT GetAllBandProperties(int32_t, IStringArray** names, IVariantArray** values) override {
        if (!names || !values) return E_POINTER;
        *names = nullptr;
        *values = nullptr;
        return S_FALSE;
    }

protected:
    HRESULT define(RasterFunctionArguments& values, IRasterInfo* info) override;

private:
    struct Term { double weight; PixelPlane plane; };
    std::vector<double> weights;  // one per band; bands without one are ignored
    // The planes point into the input block that Read holds, so they are of no use after it
    // returns.
    std::vector<Term> terms;  // of the block that is read
};

HRESULT GrayscaleFunction::define(RasterFunctionArguments& values, IRasterInfo* info) {
    int32_t bands = 0;
    RETURN_IF_FAILED(info->get_BandCount(&bands));
    // The three default weights add up to 1: 100, 50 and 200 give 29.9 + 29.35 + 22.8 = 82.05.
    // With fewer than three bands, the first is taken alone.
    if (!values.has(L"Weights")) weights = bands < 3 ? std::vector<double>{1} : std::vector<double>{0.299, 0.587, 0.114};
    else if (!values.numbers(L"Weights", weights) || int32_t(weights.size()) > bands) return invalid(L"Weights");
    // Read takes the mask from the first band with a weight, so there has to be one. An empty list
    // fails here too.
    if (std::all_of(weights.begin(), weights.end(), [](double weight) { return weight == 0; })) return invalid(L"Weights");
    RETURN_IF_FAILED(makeNumeric(info));
    return info->put_BandCount(1);
}

HRESULT GrayscaleFunction::Read(IPnt* topLeft, IRaster* grid, IPixelBlock* block) {
    ComPtr<IPixelBlock> pixels;
    const PixelPlane to = planeOf(block, 0);
    RETURN_IF_FAILED(readInput(topLeft, grid, block, &pixels));
    terms.clear();
    for (size_t band = 0; band < weights.size(); ++band) {
        const PixelPlane from = planeOf(pixels.get(), int32_t(band));
        if (!from || !to || from.values != to.values) return E_INVALIDARG;
        // A band of weight 0 has no say in the mask either, though its plane has to exist.
        if (weights[band] == 0) continue;
        // A pixel stays valid only where each weighted band is valid.
        if (terms.empty()) copyMask(from, to);
        else if (to.mask && from.mask) IntersectMask(to.mask, from.mask, int32_t(from.maskBytes()));
        terms.push_back({weights[band], from});
    }
    const auto compute = [&](size_t first, size_t count, auto* sums) {
        using Number = std::remove_pointer_t<decltype(sums)>;
        std::fill_n(sums, count, Number(0));
        for (const auto& [weight, plane] : terms)
            visitElementType(plane.type,
                             [&](auto zero) { addWeighted(plane.template as<decltype(zero)>() + first, sums, count, Number(weight)); });
    };
    // float holds each 16-bit integer exactly; wider types need double.
    return isShortInteger(to.type) ? computePixels<float>(to, compute) : computePixels<double>(to, compute);
}

const RegisterClass<GrayscaleFunction> registration{CLSID_GrayscaleFunction, L"GrayscaleFunction"};

}

}
