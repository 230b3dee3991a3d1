// The raster that everybody works with, and what a dataset must know of a raster that asks for pixels.
#pragma once
#include <span>
#include "raster/raster.h"

inline namespace tessarin {

class Raster : public ComObject<Raster, BasicRaster, IRasterSources> {
public:
    HRESULT GetClassID(GUID* clsid) override;
    HRESULT get_Sources(IArray** sources) override;  // an item for each dataset; its name may be changed through INameHolder
    HRESULT put_Sources(IArray* sources) override;  // opens the names that were changed; S_FALSE when none was

private:
    friend class RasterRequest;
};

// The grid, bands and settings of a raster in one look. A raster of ours is read in place: this runs for every block, however small.
class RasterRequest {
public:
    HRESULT Look(IRaster* raster);  // E_PENDING when the raster has no extent or size yet

    WKSEnvelope extent;  // in the raster's own coordinates
    int32_t columns = 0, rows = 0;
    rstResamplingTypes method = rstResampleNearest;
    norvRasterResamplingHint hint = norvResamplingHintDefault;
    std::span<const ComPtr<IRasterBand>> bands;
    const VARIANT& NoData() const { return *noData; }
    ComPtr<IMultidimensionalDefinition> Definition() const;
    // Where the raster's bands stand among those of a dataset. E_INVALIDARG: one of them is not there, or not any more.
    HRESULT FindBands(const BaseArray<ComPtr<IRasterBand>>& all, std::vector<int32_t>& indexes) const;

    double CellWidth() const { return (extent.xmax - extent.xmin) / columns; }
    double CellHeight() const { return (extent.ymax - extent.ymin) / rows; }

private:
    HRESULT ask();
    IRaster* raster = nullptr;
    const VARIANT* noData = nullptr;
    Variant askedNoData;
    std::vector<ComPtr<IRasterBand>> askedBands;
};

}
