/*
 * Clears the mask bits of pixels whose stored values lie in a closed range, so that they count as
 * invalid. Binding runs through the base class, which calls define to check the pixel type and
 * keep the range. Read then gets the input in its own type, masks each plane and only afterwards
 * converts it to the output type. It uses the range kept by the last successful bind.
 */
#include "Modules/functions/pixels/PixelFunction.h"
#include "pixelops/MaskBits.h"

inline namespace tessarin {

namespace {

// Bits are only ever cleared, so pixels that were already invalid stay invalid. A NaN pixel fails
// both comparisons and keeps its bit.
template <class Pixel> PIXEL_LOOP void maskRange(const Pixel* pixels, uint8_t* mask, size_t count, Pixel low, Pixel high) {
    for (size_t start = 0; start < count; start += 64) {
        const size_t length = std::min<size_t>(64, count - start);
        alignas(64) uint8_t inside[64] = {};
        uint8_t any = 0;
        for (size_t i = 0; i < length; ++i) any |= inside[i] = (pixels[start + i] >= low) & (pixels[start + i] <= high);
        if (any) MaskBits::write(mask, start, length, MaskBits::read(mask, start, length) & ~MaskBits::pack(inside));
    }
}

// The values of the pixel type from low to high; false when there are none.
template <class Pixel> bool rangeOf(double low, double high, Pixel& first, Pixel& last) {
    // Integer bounds round inwards: 0.5 to 2.5 becomes 1 to 2, but 0.2 to 0.8 becomes 1 to 0,
    // which matches nothing. Clamping keeps the casts below in range: for unsigned 8-bit pixels,
    // 300 to 400 becomes 300 to 255, again nothing.
    if constexpr (std::is_integral_v<Pixel>) {
        low = std::max(std::ceil(low), double(std::numeric_limits<Pixel>::min()));
        high = std::min(std::floor(high), double(std::numeric_limits<Pixel>::max()));
    }
    first = low <= high ? Pixel(low) : Pixel();
    last = low <= high ? Pixel(high) : Pixel();
    return low <= high;
}

class MaskFunction final : public StoredByClass<MaskFunction, PixelFunction, IValueMaskFunction> {
public:
    MaskFunction() { m_invalidKeyProperties.clear(); }
    static constexpr GUID classId = CLSID_MaskFunction;
    HRESULT Read(IPnt* topLeft, IRaster* grid, IPixelBlock* block) override;

protected:
    HRESULT define(RasterFunctionArguments& values, IRasterInfo* info) override;

private:
    std::vector<double> range;
};

HRESULT MaskFunction::define(RasterFunctionArguments& values, IRasterInfo* info) {
    rstPixelType type = rstPixelUnknown;
    info->get_PixelType(&type);
    if (valuesPerPixel(type) != 1 || !visitElementType(type, [](auto) {})) return invalid(L"Raster");
    // The negated comparison rejects NaN bounds as well as reversed ones.
    if (!values.numbers(L"NoDataRange", range) || range.size() != 2 || !(range[0] <= range[1])) return invalid(L"NoDataRange");
    return query<IRasterInfoBands>(info)->ClearStatsHistograms();
}

HRESULT MaskFunction::Read(IPnt* topLeft, IRaster* grid, IPixelBlock* block) {
    ComPtr<IPixelBlock> pixels;
    int32_t planes = 0;
    RETURN_IF_FAILED(readInput(topLeft, grid, block, &pixels));  // the range refers to stored values, whatever the output type
    RETURN_IF_FAILED(block->get_Planes(&planes));
    for (int32_t i = 0; i < planes; ++i) {
        const PixelPlane from = planeOf(pixels.get(), i), to = planeOf(block, i);
        if (!from || !from.mask || !to) return E_INVALIDARG;
        visitElementType(from.type, [&](auto zero) {
            decltype(zero) low{}, high{};
            if (rangeOf(range[0], range[1], low, high)) maskRange(from.as<decltype(zero)>(), from.mask, from.count(), low, high);
        });
        // The input was read into the output block itself, so masking in place has finished this
        // plane.
        if (from.data == to.data) continue;
        RETURN_IF_FAILED(Convert(from.data, to.data, from.type, to.type, int32_t(from.count()), 0, from.values, to.values));
        copyMask(from, to);
    }
    return S_OK;
}

const RegisterClass<MaskFunction> registration{CLSID_MaskFunction, L"MaskFunction"};

}

}
