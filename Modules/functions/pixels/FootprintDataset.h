#pragma once
#include "Modules/raster/StoredRasterDataset.h"

inline namespace tessarin {

// Shows which cells of any grid lie within a raster: a dataset with the same extent whose pixels are all valid, and not stored.
class FootprintDataset final : public ComObject<FootprintDataset, StoredRasterDataset> {
public:
    HRESULT Define(int32_t columns, int32_t rows, IEnvelope* extent);

    HRESULT Open(IWorkspace*, BSTR) override { return E_NOTIMPL; }
    HRESULT Create(IWorkspace*, BSTR, BSTR, IPoint*, int32_t, int32_t, double, double, int32_t, rstPixelType, ISpatialReference*,
                   VARIANT_BOOL, IRasterStorageDef*) override {
        return E_NOTIMPL;
    }
};

}
