#include <cstring>
#include "analysis/segments/SegmentAttributes.h"
#include "raster/BasicRasterHelpers.h"

inline namespace tessarin {

using rasterobject::shapeOf;

HRESULT SegmentAttributes::MergeBlocks(IPixelBlock* first, IPixelBlock* second, IPixelBlock* output) const {
    if (!first || !second || !output) return E_POINTER;
    return guarded([&] {
        const auto a = shapeOf(first), b = shapeOf(second);
        const auto init = query<IPixelBlockInit>(output);
        if (output == first || output == second || a.width != b.width || a.height != b.height || !init) return E_FAIL;
        RETURN_IF_FAILED(init->Initialize(a.planes + b.planes, a.width, a.height, std::max(a.type, b.type)));
        // A pixel is valid if it is valid in its own band and in the first band of both inputs.
        const auto stack = [&](IPixelBlock* source, int32_t band, int32_t outputBand) {
            BitMask mask(output, outputBand);
            mask.Copy(BitMask(source, band), 0, 0, 0, 0, 0, 0);
            for (IPixelBlock* input : {first, second}) mask.Intersect(BitMask(input, 0), 0, 0, 0, 0, 0, 0);
            return CopyBand(source, band, output, outputBand);
        };
        for (int32_t band = 0; band < a.planes; ++band) RETURN_IF_FAILED(stack(first, band, band));
        for (int32_t band = 0; band < b.planes; ++band) RETURN_IF_FAILED(stack(second, band, a.planes + band));
        return S_OK;
    });
}

// Integers keep their bits if sizes are equal, and their sign if the target is larger. If the pixel types differ, only valid pixels are
// copied.
HRESULT SegmentAttributes::CopyBand(IPixelBlock* source, int32_t sourceBand, IPixelBlock* target, int32_t targetBand) const {
    if (!source || !target) return E_POINTER;
    const PixelPlane from = planeOf(source, sourceBand), to = planeOf(target, targetBand);
    if (!from || !to) return E_FAIL;
    const auto isSupported = [](const PixelPlane& plane) {
        return plane.type >= rstPixelU8 && plane.type <= rstPixelF64 && plane.values == 1;
    };
    if (!isSupported(from) || !isSupported(to)) return E_NOTIMPL;
    if (from.width != to.width || from.height != to.height || from.type > to.type) return E_FAIL;
    const PixelPlane maskPlane = planeOf(source, 0);  // the first band's mask applies to all
    if (from.type == to.type) {
        std::memcpy(to.data, from.data, from.count() * size_t(bytesPerPixel(from.type)));
        return S_OK;
    }
    visitElementType(from.type, [&](auto a) {
        visitElementType(to.type, [&](auto b) {
            const auto* const input = from.as<decltype(a)>();
            auto* const output = to.as<decltype(b)>();
            if constexpr (std::integral<decltype(a)> || std::floating_point<decltype(b)>)
                for (size_t i = 0; i < from.count(); ++i)
                    if (maskPlane.isValid(i)) output[i] = static_cast<decltype(b)>(input[i]);
        });
    });
    return S_OK;
}

}
