#pragma once
#include "Modules/raster/DatasetBand.h"
#include "Modules/raster/RasterEditStore.h"
#include "pixelops/statistics.h"
#include "raster/raster.h"

inline namespace tessarin {

class StoredRasterDataset;

struct BandDescription {
    String name;
    rstPixelType type = rstPixelUnknown;
    Variant noData;
    rstRepresentationType representation = rstRepresentationContinuous;
};

struct ComputedStatistics {  // null: not computed
    ComPtr<IRasterStatistics> statistics;
    ComPtr<IRasterHistogram> histogram;
};

// One band of a stored dataset. The dataset reads and writes its pixels and everything else that is stored.
class StoredRasterBand final : public ComObject<StoredRasterBand, DatasetBand, IRasterBandStatisticsStore> {
public:
    StoredRasterBand(StoredRasterDataset& dataset, int32_t index, const BandDescription& description);

    uint32_t AddRef() override { return InternalAddRef(); }
    uint32_t Release() override { return InternalRelease(); }

    // For the dataset.
    Variant StoredNoData() const;
    bool IsThematic();
    void SetGrid(int32_t columns, int32_t rows, IGeodataXform* xform, IEnvelope* mapExtent, IEnvelope* imageExtent);
    using DatasetBand::Rename;
    void Rename(const String& newName);
    void DropStatistics();  // the pixels changed
    // Adopts computed statistics and histograms, unless PixelChanges() of the dataset is no longer `pixelChanges`: then they are outdated.
    // Returns the flags of Change that are to be stored.
    uint32_t AdoptStatistics(int64_t pixelChanges, const ComputedStatistics& results);
    void DiscardOutdatedStatistics();  // discards statistics of pixels that the band no longer shows
    // Adopts what others have stored, except for properties that were set here and are not stored yet. version: MetadataVersion() before
    // the stored properties were read.
    void AdoptMetadata(const Variant& storedNoData, uint64_t version);
    enum Change : uint32_t {
        StatisticsChange = statisticsPart,
        HistogramChange = histogramPart,
        ColormapChange = colormapPart,
        RepresentationChange = 8,
        NoDataChange = 16,
        NameChange = 32
    };
    uint32_t TakeChanges();  // clears and returns the changes to be stored; callers that cannot store them must add them again
    void AddChanges(uint32_t newChanges);
    void ResetAfterFork() { new (&lock) ObjectLock, changes = 0; }  // in a forked process: the parent stores them
    bool HasPendingEdits();
    // Copies pending edits to a plane of stored pixels. Its corner and cell size are in native pixels; a larger cell shows the pixel at its
    // centre.
    HRESULT OverlayEdits(double column, double row, double cellWidth, double cellHeight, const PixelPlane& plane);
    ComPtr<IPendingEdits> PendingEdits() const;  // null while undo levels are 0

    // BasicRasterBand and IRasterBandEdit
    using BasicRasterBand::AlterStatistics;
    using BasicRasterBand::AlterHistogram;
    HRESULT AlterStatistics(IRasterStatistics* newStatistics) override;
    HRESULT AlterHistogram(IRasterHistogram* newHistogram) override;
    HRESULT ReadBasic(IPnt* topLeft, IPixelBlock* block) override;
    HRESULT WriteBasic(IPnt* topLeft, IPixelBlock* block) override;
    HRESULT ReadBlockBasic(int32_t blockColumn, int32_t blockRow, int32_t level, IPixelBlock* block) override;
    HRESULT WriteBlockBasic(int32_t blockColumn, int32_t blockRow, int32_t level, IPixelBlock* block) override;
    HRESULT InitializeStats() override;
    HRESULT InitializeHistogram() override;
    HRESULT InitializeColormap() override;
    HRESULT put_Colormap(IRasterColormap* newColormap) override;
    HRESULT put_RepresentationType(rstRepresentationType type) override;
    HRESULT put_NoDataValue(VARIANT value) override;
    HRESULT Commit() override;  // the pending edits of all bands of the dataset
    HRESULT Flush() override;

    // IRasterBandStatisticsStore
    HRESULT get_PixelState(int64_t* state) override;
    HRESULT PutStatistics(int64_t state, IRasterStatistics* newStatistics, IRasterHistogram* newHistogram) override;

    // IRasterTransaction
    HRESULT put_UndoLevels(int32_t levels) override;
    HRESULT Undo(int32_t steps, int32_t* done) override;

    // IRasterBand
    HRESULT HasTable(VARIANT_BOOL* has) override;
    HRESULT get_AttributeTable(ITable** table) override;

private:
    template <class Put> HRESULT keep(Change change, Put&& put, bool isMeasured = false);

    template <class T> void discard(Change change, uint32_t part, ComPtr<T>& object);  // discards the object, unless it is to be stored

    StoredRasterDataset& dataset;
    const int32_t index;
    uint32_t changes = 0;
};

}
