#include "Modules/functions/pixels/PixelFunction.h"
#include "pixelops/MaskBits.h"

namespace {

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
    if constexpr (std::is_integral_v<Pixel>) {
        low = std::max(std::ceil(low), double(std::numeric_limits<Pixel>::min()));
        high = std::min(std::floor(high), double(std::numeric_limits<Pixel>::max()));
    }
    first = low <= high ? Pixel(low) : Pixel();
    last = low <= high ? Pixel(high) : Pixel();
    return low <= high;
}

class MaskFunction final : public StoredByClass<MaskFunction, PixelFunction> {
public:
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
    if (!values.numbers(L"NoDataRange", range) || range.size() != 2 || !(range[0] <= range[1])) return invalid(L"NoDataRange");
    return query<IRasterInfoBands>(info)->ClearStatsHistograms();
}

HRESULT MaskFunction::Read(IPnt* topLeft, IRaster* grid, IPixelBlock* block) {
    int32_t planes = 0;
    RETURN_IF_FAILED(BasicFunction::Read(topLeft, grid, block));
    RETURN_IF_FAILED(block->get_Planes(&planes));
    for (int32_t i = 0; i < planes; ++i) {
        const PixelPlane plane = planeOf(block, i);
        if (!plane || !plane.mask) return E_INVALIDARG;
        visitElementType(plane.type, [&](auto zero) {
            decltype(zero) low{}, high{};
            if (rangeOf(range[0], range[1], low, high)) maskRange(plane.as<decltype(zero)>(), plane.mask, plane.count(), low, high);
        });
    }
    return S_OK;
}

const RegisterClass<MaskFunction> registration{CLSID_MaskFunction, L"MaskFunction"};

}
