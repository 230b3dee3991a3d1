#pragma once
#include <functional>
#include "Modules/raster/StoredRasterDataset.h"

inline namespace tessarin {

// Turns pixels of one band as the file holds them into 32-bit floats. The image is a raster of that band at native size, without a
// transform. Called on any thread.
using CalibrateBlock = std::function<HRESULT(IPnt* topLeft, IRaster* image, IPixelBlock* input, IPixelBlock* output)>;

// The bands of a product's raster, calibrated while they are read. Their tables belong to columns and rows of the image, so that pixels are
// calibrated there, and placed on the map or resampled afterwards.
class CalibratedRasterDataset final : public ComObject<CalibratedRasterDataset, StoredRasterDataset> {
public:
    HRESULT Wrap(IRaster* raster, const CalibrateBlock& calibrate);
    HRESULT CreateView(IRaster* raster, IRaster** view);  // on the grid of the raster that it covers

    using StoredRasterDataset::Create;
    HRESULT Open(IWorkspace*, BSTR) override { return E_NOTIMPL; }
    HRESULT Create(IWorkspace*, BSTR, BSTR, IPoint*, int32_t, int32_t, double, double, int32_t, rstPixelType, ISpatialReference*,
                   VARIANT_BOOL, IRasterStorageDef*) override {
        return E_NOTIMPL;
    }
    HRESULT get_CompleteName(BSTR* text) override { return get_Name(text); }
    HRESULT get_IsEditable(VARIANT_BOOL* editable) override { return answer(VARIANT_FALSE, editable); }
    HRESULT Close() override { return Forget(), S_OK; }
};

// A raster of one band of a raster, as the file holds it.
HRESULT CreateImage(IRaster* raster, int32_t band, IRaster** image);

}
