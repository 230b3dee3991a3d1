#pragma once
#include "Modules/raster/MemoryStore.h"
#include "Modules/raster/StoredRasterDataset.h"

inline namespace tessarin {

// A dataset with its pixels in memory. It exists as long as there are references to it or one of its bands.
class MemoryRasterDataset final : public ComObject<MemoryRasterDataset, StoredRasterDataset> {
public:
    using StoredRasterDataset::answers;

    HRESULT Open(IWorkspace* owner, BSTR datasetName) override;
    HRESULT Create(IWorkspace* owner, BSTR datasetName, BSTR datasetFormat, IPoint* lowerLeft, int32_t columns, int32_t rows,
                   double cellWidth, double cellHeight, int32_t newBandCount, rstPixelType type, ISpatialReference* reference,
                   VARIANT_BOOL keep, IRasterStorageDef* definition) override;
    using StoredRasterDataset::Create;

    HRESULT get_CompleteName(BSTR* text) override;
    HRESULT get_Metadata(IPropertySet** document) override;
    HRESULT put_Metadata(IPropertySet* document) override;
    HRESULT BuildPyramid(int32_t level, rstResamplingTypes method) override;
    HRESULT RefreshRasterBlocks() override;
    HRESULT Close() override;

protected:
    HRESULT AdoptGrid(const RasterRequest& grid) override;

private:
    HRESULT makeStore(int32_t columns, int32_t rows);
    HRESULT buildLevels(int32_t count);
    std::shared_ptr<MemoryStore> memory;
    std::mutex levelLock;  // while levels are built
    int64_t levelState = 0;  // PixelChanges() before they were built
};

}
