#pragma once
#include "Modules/raster/DatasetBand.h"
#include "raster/raster.h"

inline namespace tessarin {

class FunctionRasterDataset;

// A band of a function raster dataset. It stays the same object if the function is bound again, because rasters keep references to it.
class FunctionRasterBand final : public ComObject<FunctionRasterBand, DatasetBand> {
public:
    FunctionRasterBand(FunctionRasterDataset& dataset, int32_t index);

    uint32_t AddRef() override { return InternalAddRef(); }
    uint32_t Release() override { return InternalRelease(); }

    struct Description {
        String name;
        rstPixelType type;
        Variant noData;
        rstRepresentationType representation;
        int32_t columns, rows;
        ComPtr<IGeodataXform> xform;
        ComPtr<IEnvelope> extent;
    };
    void Describe(const Description& description);  // discards what was computed from the old pixels

    HRESULT get_NoDataValue(VARIANT* value) override;

    // In image space while the dataset's image coordinates are on.
    HRESULT get_Width(int32_t* columns) override;
    HRESULT get_Height(int32_t* rows) override;
    HRESULT get_NativeExtent(IEnvelope** result) override;

    // BasicRasterBand and IRasterBandEdit. What was not altered is taken from the function's raster information.
    HRESULT AlterStatistics(IRasterStatistics* newStatistics) override;
    HRESULT AlterHistogram(IRasterHistogram* newHistogram) override;
    using BasicRasterBand::AlterStatistics;
    using BasicRasterBand::AlterHistogram;
    HRESULT InitializeStats() override;
    HRESULT InitializeHistogram() override;
    HRESULT InitializeColormap() override;
    HRESULT put_Colormap(IRasterColormap* newColormap) override;
    HRESULT ReadBasic(IPnt* topLeft, IPixelBlock* block) override;
    HRESULT ReadBlockBasic(int32_t blockColumn, int32_t blockRow, int32_t level, IPixelBlock* block) override;
    HRESULT CreateDefaultRaster(IRaster** raster) override;

    // IDataset, IRasterBand
    HRESULT Copy(BSTR copyName, IWorkspace* workspace, IDataset** copy) override;
    HRESULT HasTable(VARIANT_BOOL* has) override;
    HRESULT get_AttributeTable(ITable** table) override;

private:
    template <class T> HRESULT adoptDescribed(uint32_t part, ComPtr<T>& member, const ComPtr<T>& functionValue);

    FunctionRasterDataset& dataset;
    const int32_t index;
    uint32_t alteredParts = 0;  // the parts that a caller has set
};

}
