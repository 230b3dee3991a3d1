#pragma once
#include "raster/raster.h"
#include "raster/BasicRasterBand.h"

class FunctionRasterDataset;

// One band of what a function computes. It stays the same object when the function is bound again, since rasters hold it.
class FunctionRasterBand final : public ComObject<FunctionRasterBand, BasicRasterBand, IRasterBandEdit> {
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
        ComPtr<IGeodataXform> place;
        ComPtr<IEnvelope> extent;
    };
    void Describe(const Description& description);  // forgets what was computed from the old pixels

    // BasicRasterBand and IRasterBandEdit. What was not altered follows the raster information of the function.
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

    // IDataset
    HRESULT get_FullName(IName** fullName) override;
    HRESULT get_Category(BSTR* category) override;
    HRESULT CanCopy(VARIANT_BOOL* can) override;
    HRESULT Copy(BSTR copyName, IWorkspace* workspace, IDataset** copy) override;
    HRESULT CanDelete(VARIANT_BOOL* can) override;
    HRESULT Delete() override;
    HRESULT CanRename(VARIANT_BOOL* can) override;
    HRESULT Rename(BSTR newName) override;

    // IRasterBand, IRasterDataset
    HRESULT HasTable(VARIANT_BOOL* has) override;
    HRESULT get_AttributeTable(ITable** table) override;
    HRESULT get_Format(BSTR* format) override;
    HRESULT get_SensorType(BSTR* type) override;
    HRESULT get_CompressionType(BSTR* type) override;
    HRESULT OpenFromFile(BSTR source) override;
    HRESULT get_CompleteName(BSTR* completeName) override;

private:
    template <class T> HRESULT follow(uint32_t part, ComPtr<T>& member, const ComPtr<T>& described);

    FunctionRasterDataset& dataset;
    const int32_t index;
    uint32_t altered = 0;  // parts that somebody put here
};
