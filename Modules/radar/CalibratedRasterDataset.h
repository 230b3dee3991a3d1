#pragma once
#include <functional>
#include "Modules/raster/StoredRasterDataset.h"

inline namespace tessarin {

// Converts pixels of one band from their stored values to 32-bit floats. image: a raster of that band at native size, without a transform.
// Called on any thread.
using CalibrateBlock = std::function<HRESULT(IPnt* topLeft, IRaster* image, IPixelBlock* input, IPixelBlock* output)>;

// The bands of a product's raster, calibrated on reading. The calibration tables refer to columns and rows of the image, so pixels are
// calibrated there before they are transformed to map coordinates or resampled.
class CalibratedRasterDataset final : public ComObject<CalibratedRasterDataset, StoredRasterDataset> {
public:
    HRESULT Wrap(IRaster* raster, const CalibrateBlock& calibrate);
    HRESULT CreateView(IRaster* raster, IRaster** view);  // on the grid of `raster`

    using StoredRasterDataset::Create;
    HRESULT Open(IWorkspace*, BSTR) override { return E_NOTIMPL; }
    HRESULT Create(IWorkspace*, BSTR, BSTR, IPoint*, int32_t, int32_t, double, double, int32_t, rstPixelType, ISpatialReference*,
                   VARIANT_BOOL, IRasterStorageDef*) override {
        return E_NOTIMPL;
    }
    HRESULT get_CompleteName(BSTR* text) override { return get_Name(text); }
    HRESULT get_IsEditable(VARIANT_BOOL* editable) override { return answer(VARIANT_FALSE, editable); }
    HRESULT Close() override { ResetState(); return S_OK; }
};

// Creates a raster with one band of another raster, as stored in the file.
HRESULT CreateImage(IRaster* raster, int32_t band, IRaster** image);

}
