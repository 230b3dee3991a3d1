/*
 * Serves a raster dataset whose pixels are held by a MemoryStore. Create checks the grid,
 * describes the bands, allocates the store and then sets the map grid; AdoptGrid takes the last
 * two steps for a grid that comes later. BuildPyramid has the store derive coarser levels, and
 * RefreshRasterBlocks derives them again once the count of pixel changes differs from the one
 * noted before the last build. Both hold levelLock meanwhile. The members memory and store share
 * one object.
 */
#include "Modules/raster/MemoryRasterDataset.h"
#include "Modules/raster/Raster.h"
#include "Modules/raster/Resampling.h"
#include "pixelops/pixelops.h"

inline namespace tessarin {

static const RegisterClass<MemoryRasterDataset> registration{CLSID_MemoryRasterDataset, L"MemoryRasterDataset"};

HRESULT MemoryRasterDataset::Open(IWorkspace*, BSTR) { return RASTER_E_OPEN; }  // there is no file to open

HRESULT MemoryRasterDataset::Create(IWorkspace* owner, BSTR datasetName, BSTR, IPoint* lowerLeft, int32_t columns, int32_t rows,
                                    double cellWidth, double cellHeight, int32_t newBandCount, rstPixelType type,
                                    ISpatialReference* reference, VARIANT_BOOL, IRasterStorageDef* definition) {
    if (columns < 0 || rows < 0 || newBandCount < 1 || !bytesPerPixel(type)) return E_INVALIDARG;
    // Zero columns or rows are accepted: the bands are described, but no pixels are allocated
    // here.
    const bool hasGrid = columns > 0 && rows > 0;
    double x = 0, y = 0;
    // Written as !(size > 0) so that NaN is refused along with zero and negative cell sizes.
    if (hasGrid && (!lowerLeft || !(cellWidth > 0) || !(cellHeight > 0))) return E_INVALIDARG;
    if (lowerLeft) RETURN_IF_FAILED(lowerLeft->QueryCoords(&x, &y));
    ResetState();
    workspace = owner;
    name = browseName = BString(datasetName ? datasetName : L"");
    format = L"MEM";
    blockWidth = blockHeight = 128;
    if (definition) definition->get_TileWidth(&blockWidth), definition->get_TileHeight(&blockHeight);

    std::vector<BandDescription> descriptions(size_t(newBandCount), {String(), type, Variant(), rstRepresentationContinuous});
    if (newBandCount == 1) descriptions[0].name = name;
    SetBands(descriptions);
    if (hasGrid) RETURN_IF_FAILED(makeStore(columns, rows));
    // The point is the lower left corner: 10 columns of width 2 from x = 5 reach to x = 25.
    return SetMapGrid(columns, rows, {x, y, x + columns * cellWidth, y + rows * cellHeight}, reference);
}

// Allocates by bandCount and pixelType, so the bands must have been set before.
HRESULT MemoryRasterDataset::makeStore(int32_t columns, int32_t rows) {
    memory = std::make_shared<MemoryStore>();
    if (const HRESULT result = memory->Create(columns, rows, bandCount, pixelType); FAILED(result)) {
        ResetState();
        return result;
    }
    // Assigned after the allocation has succeeded, so that store does not refer to one without
    // planes.
    store = memory;
    return S_OK;
}

HRESULT MemoryRasterDataset::AdoptGrid(const RasterRequest& grid) {
    RETURN_IF_FAILED(makeStore(grid.columns, grid.rows));
    ComPtr<ISpatialReference> reference;
    get_SpatialReference(&reference);
    return SetMapGrid(grid.columns, grid.rows, grid.extent, reference.get());
}

HRESULT MemoryRasterDataset::get_CompleteName(BSTR* text) { return get_Name(text); }

HRESULT MemoryRasterDataset::get_Metadata(IPropertySet** document) {
    if (!document) return E_POINTER;
    std::lock_guard guard(lock);
    if (metadata) return CloneAs(metadata.get(), document);
    return HxCreateInstance(CLSID_XmlPropertySet, IPropertySet::iid, reinterpret_cast<void**>(document));
}

HRESULT MemoryRasterDataset::put_Metadata(IPropertySet* document) {
    std::lock_guard guard(lock);
    return CloneAs(document, &metadata);
}

HRESULT MemoryRasterDataset::buildLevels(int32_t count) {
    return guarded([&] {
        // Noted before the pixels are read: if some are written during the build, the counts
        // differ and the next refresh builds again.
        levelState = PixelChanges();
        rstResamplingTypes method = rstResampleNearest;
        get_PyramidResamplingMethod(&method);
        std::vector<BandSampling> samplings;
        for (StoredRasterBand* band : storedBands) samplings.push_back({methodFor(method, band->IsThematic()), band->StoredNoData()});
        return memory->BuildLevels(count, samplings);
    });
}

HRESULT MemoryRasterDataset::BuildPyramid(int32_t level, rstResamplingTypes method) {
    if (!memory) return E_PENDING;
    // A negative level asks for the first one at which both sides have at most 256 pixels; a
    // raster that small already gets 0.
    if (level < 0)
        for (level = 0; levelSize(width, level) > 256 || levelSize(height, level) > 256;) ++level;
    if (level > 30) return E_INVALIDARG;
    std::lock_guard guard(levelLock);
    pyramidResamplingMethod = method == rstResampleUnknown ? rstResampleNearest : method;
    RETURN_IF_FAILED(buildLevels(level));
    pyramidLevel = level;
    return S_OK;
}

HRESULT MemoryRasterDataset::RefreshRasterBlocks() {
    const FilteredRaster::PixelChange change;
    std::lock_guard guard(levelLock);
    if (memory && memory->LevelCount() && levelState != PixelChanges()) buildLevels(memory->LevelCount());
    return S_OK;
}

HRESULT MemoryRasterDataset::Close() {
    ResetState();
    memory.reset();
    return S_OK;
}

}
