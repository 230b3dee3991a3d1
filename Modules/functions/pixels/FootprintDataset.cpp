/*
 * Builds a one-band dataset that has a grid but no stored pixels. Define passes the grid to the
 * base class together with a store that answers each read by setting mask bits.
 */
#include "Modules/functions/pixels/FootprintDataset.h"

inline namespace tessarin {

namespace {

class ValidPixels final : public PixelStore {
public:
    // Only the mask is written; pixel values stay as the caller left them.
    HRESULT Read(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) override {
        for (const BandPlane& band : bands)
            BitMask(band.plane.width, band.plane.height, band.plane.mask, false).SetValid(x, y, window.width, window.height);
        return S_OK;
    }
    HRESULT Write(const PixelWindow&, std::span<const BandPlane>, int32_t, int32_t) override { return STG_E_ACCESSDENIED; }
    // Nothing is stored, so any level can be served directly.
    int32_t FindLevel(int32_t level) const override { return level; }
};

}

HRESULT FootprintDataset::Define(int32_t columns, int32_t rows, IEnvelope* extent) {
    WKSEnvelope box;
    ComPtr<ISpatialReference> reference;
    RETURN_IF_FAILED(extent->QueryWKSEnvelope(&box));
    RETURN_IF_FAILED(extent->get_SpatialReference(&reference));
    SetBands({{L"Frame", rstPixelU8, Variant()}});
    return SetMapGrid(columns, rows, box, reference.get(), std::make_shared<ValidPixels>());
}

}
