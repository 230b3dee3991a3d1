// The standard raster class, and what a dataset needs to know about a raster that reads or writes pixels.
#pragma once
#include <span>
#include "raster/raster.h"

inline namespace tessarin {

class Raster : public ComObject<Raster, BasicRaster, IRasterSources> {
public:
    HRESULT GetClassID(GUID* clsid) override;
    HRESULT get_Sources(IArray** sources) override;  // an item for each dataset; its name may be changed through INameHolder
    HRESULT put_Sources(IArray* sources) override;  // opens the datasets whose names were changed; S_FALSE if no name was changed

private:
    friend class RasterRequest;
};

// The grid, bands and settings of a raster. For a Raster, they are read directly from members: this runs for every block, however small.
class RasterRequest {
public:
    HRESULT ReadFrom(IRaster* source);  // E_PENDING when the raster has no extent or size yet

    WKSEnvelope extent;  // in the raster's own coordinates
    int32_t columns = 0, rows = 0;
    rstResamplingTypes method = rstResampleNearest;
    norvRasterResamplingHint hint = norvResamplingHintDefault;
    std::span<const ComPtr<IRasterBand>> bands;
    const VARIANT& NoData() const { return *noData; }
    ComPtr<IMultidimensionalDefinition> Definition() const;
    // The indexes of the raster's bands among those of a dataset. E_INVALIDARG: one of them is not, or no longer, in the dataset.
    HRESULT FindBands(const BaseArray<ComPtr<IRasterBand>>& datasetBands, std::vector<int32_t>& indexes) const;

    double CellWidth() const { return (extent.xmax - extent.xmin) / columns; }
    double CellHeight() const { return (extent.ymax - extent.ymin) / rows; }

private:
    HRESULT readThroughInterfaces();
    IRaster* raster = nullptr;
    const VARIANT* noData = nullptr;
    Variant noDataCopy;
    std::vector<ComPtr<IRasterBand>> bandPointers;
};

}
