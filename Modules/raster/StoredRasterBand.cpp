#include "Modules/raster/StoredRasterBand.h"
#include <cmath>
#include "Modules/raster/StoredRasterDataset.h"

inline namespace tessarin {

StoredRasterBand::StoredRasterBand(StoredRasterDataset& dataset, int32_t index, const BandDescription& description)
    : dataset(dataset), index(index) {
    rasterDataset = &dataset;
    name = browseName = description.name;
    pixelType = description.type;
    noData = description.noData;
    representationType = description.representation;
}

Variant StoredRasterBand::StoredNoData() const {
    std::lock_guard guard(lock);
    return noData;
}

bool StoredRasterBand::IsThematic() {
    VARIANT_BOOL has = VARIANT_FALSE;
    return representationType == rstRepresentationThematic || (HasColormap(&has), has != VARIANT_FALSE);
}

void StoredRasterBand::Place(int32_t columns, int32_t rows, IGeodataXform* xform, IEnvelope* mapExtent, IEnvelope* imageExtent) {
    std::lock_guard guard(lock);
    width = columns;
    height = rows;
    geodataXform = xform;
    extent = mapExtent;
    nativeExtent = imageExtent;
}

void StoredRasterBand::Rename(const String& newName) {
    std::lock_guard guard(lock);
    name = browseName = newName;
    changes |= NameChange;
}

void StoredRasterBand::DropStatistics() {
    {
        std::lock_guard guard(lock);  // not while the dataset stores it
        uniqueValues.reset();
        statsHistogram.reset();
        analysisStatsHistogram.reset();
    }
    VARIANT_BOOL has = VARIANT_FALSE;
    if (HasStatistics(&has); has) AlterStatistics(static_cast<IRasterStatistics*>(nullptr));
    if (HasHistogram(&has); has) AlterHistogram(static_cast<IRasterHistogram*>(nullptr));
}

uint32_t StoredRasterBand::TakeChanges() {
    std::lock_guard guard(lock);
    return std::exchange(changes, 0);
}

HRESULT StoredRasterBand::changed(Change change, HRESULT result) {
    if (result < 0) return result;
    {
        std::lock_guard guard(lock);
        changes |= change;
    }
    const HRESULT stored = dataset.BandChanged(index, change);
    return FAILED(stored) ? stored : result;
}

HRESULT StoredRasterBand::AlterStatistics(IRasterStatistics* value) {
    return changed(StatisticsChange, BasicRasterBand::AlterStatistics(value));
}
HRESULT StoredRasterBand::AlterHistogram(IRasterHistogram* value) {
    return changed(HistogramChange, BasicRasterBand::AlterHistogram(value));
}
HRESULT StoredRasterBand::put_Colormap(IRasterColormap* value) { return changed(ColormapChange, BasicRasterBand::put_Colormap(value)); }
HRESULT StoredRasterBand::put_RepresentationType(rstRepresentationType type) {
    return changed(RepresentationChange, BasicRasterBand::put_RepresentationType(type));
}
HRESULT StoredRasterBand::put_NoDataValue(VARIANT value) { return changed(NoDataChange, BasicRasterBand::put_NoDataValue(value)); }

HRESULT StoredRasterBand::ReadBasic(IPnt* topLeft, IPixelBlock* block) {
    double x = 0, y = 0;
    if (!topLeft || !block) return E_INVALIDARG;
    topLeft->QueryCoords(&x, &y);
    return dataset.ReadNative({int32_t(std::floor(x)), int32_t(std::floor(y))}, {&index, 1}, block);
}

HRESULT StoredRasterBand::WriteBasic(IPnt* topLeft, IPixelBlock* block) {
    double x = 0, y = 0;
    if (!topLeft || !block) return E_INVALIDARG;
    topLeft->QueryCoords(&x, &y);
    return dataset.WriteNative(int32_t(std::floor(x)), int32_t(std::floor(y)), {&index, 1}, false, block);
}

HRESULT StoredRasterBand::ReadBlockBasic(int32_t blockColumn, int32_t blockRow, int32_t level, IPixelBlock* block) {
    int32_t blockWidth = 0, blockHeight = 0;
    if (!block || level < 0) return E_INVALIDARG;
    dataset.get_BlockWidth(&blockWidth);
    dataset.get_BlockHeight(&blockHeight);
    return dataset.ReadNative({blockColumn * blockWidth, blockRow * blockHeight, 0, 0, level}, {&index, 1}, block);
}

HRESULT StoredRasterBand::WriteBlockBasic(int32_t blockColumn, int32_t blockRow, int32_t level, IPixelBlock* block) {
    int32_t blockWidth = 0, blockHeight = 0;
    if (!block || level != 0) return E_INVALIDARG;
    dataset.get_BlockWidth(&blockWidth);
    dataset.get_BlockHeight(&blockHeight);
    return dataset.WriteNative(blockColumn * blockWidth, blockRow * blockHeight, {&index, 1}, false, block);
}

HRESULT StoredRasterBand::InitializeStats() {
    std::lock_guard guard(lock);
    if (!(flags & statisticsPart) && !statistics) dataset.LoadStatistics(index, statistics);
    return BasicRasterBand::InitializeStats();
}

HRESULT StoredRasterBand::InitializeHistogram() {
    std::lock_guard guard(lock);
    if (!(flags & histogramPart) && !histogram) dataset.LoadHistogram(index, histogram);
    return BasicRasterBand::InitializeHistogram();
}

HRESULT StoredRasterBand::InitializeColormap() {
    std::lock_guard guard(lock);
    if (!(flags & colormapPart) && !colormap) dataset.LoadColormap(index, colormap);
    return BasicRasterBand::InitializeColormap();
}

HRESULT StoredRasterBand::Commit() { return dataset.CommitBands(); }
HRESULT StoredRasterBand::Flush() { return dataset.RefreshRasterBlocks(); }

HRESULT StoredRasterBand::HasTable(VARIANT_BOOL* has) {
    if (!has) return E_POINTER;
    *has = dataset.HasAttributeTable() ? VARIANT_TRUE : VARIANT_FALSE;
    return S_OK;
}

HRESULT StoredRasterBand::get_AttributeTable(ITable** table) {
    if (!table) return E_POINTER;
    *table = nullptr;
    return dataset.HasAttributeTable() ? dataset.GetVAT(table) : S_OK;
}

}
