/*
 * Presents one output band of a function raster dataset and leaves the computing to that dataset.
 * Binding the function pushes a new description into the band, while pixels, the attribute table
 * and the size in image space are requested from the dataset when needed. Statistics, histogram
 * and colormap come from the function's raster information unless a caller has set them. The
 * band's own lock guards these parts and the description.
 */
#include "Modules/functions/datasets/FunctionRasterBand.h"
#include "Modules/functions/datasets/FunctionRasterDataset.h"

inline namespace tessarin {

FunctionRasterBand::FunctionRasterBand(FunctionRasterDataset& dataset, int32_t index) : dataset(dataset), index(index) {
    rasterDataset = &dataset;
}

// The dataset calls this for its current bands each time the function is bound. Parts that a
// caller has set are dropped as well, since they belonged to the previous output.
void FunctionRasterBand::Describe(const Description& description) {
    const std::lock_guard guard(lock);
    name = browseName = description.name;
    pixelType = description.type;
    noData = description.noData;
    representationType = description.representation;
    width = description.columns;
    height = description.rows;
    geodataXform = description.xform;
    extent = nativeExtent = description.extent;
    uniqueValues.reset();
    statsHistogram.reset();
    analysisStatsHistogram.reset();
    alteredParts = 0;
}

// Rasters read this value when they are created or copied, and call nothing else that would bind the function.
HRESULT FunctionRasterBand::get_NoDataValue(VARIANT* value) {
    dataset.Output();
    return DatasetBand::get_NoDataValue(value);
}

HRESULT FunctionRasterBand::get_Width(int32_t* columns) {
    // ImageCells gives null if image space does not apply; then the size from Describe is the
    // answer.
    const auto image = dataset.ImageCells();
    return image ? answer(image->width, columns) : DatasetBand::get_Width(columns);
}
HRESULT FunctionRasterBand::get_Height(int32_t* rows) {
    const auto image = dataset.ImageCells();
    return image ? answer(image->height, rows) : DatasetBand::get_Height(rows);
}
HRESULT FunctionRasterBand::get_NativeExtent(IEnvelope** result) {
    const auto image = dataset.ImageCells();
    return image ? CloneAs(image->extent.get(), result) : DatasetBand::get_NativeExtent(result);
}

// Statistics, histogram and colormap

template <class T> HRESULT FunctionRasterBand::adoptDescribed(uint32_t part, ComPtr<T>& member, const ComPtr<T>& functionValue) {
    const std::lock_guard guard(lock);
    // A value set by a caller wins over that of the function until the next Describe.
    if (!(alteredParts & part)) member = functionValue;
    flags |= part;
    // The part's own bit is set even if there is no value, and the bit eight places higher tells
    // whether there is one. For a part with value 2, these are the bits 2 and 512.
    flags = member ? flags | part << 8 : flags & ~(part << 8);
    return S_OK;
}

HRESULT FunctionRasterBand::AlterStatistics(IRasterStatistics* newStatistics) {
    const std::lock_guard guard(lock);
    // Marked under the same lock as the change, so that a concurrent InitializeStats cannot put
    // the function's statistics in its place.
    alteredParts |= statisticsPart;
    return BasicRasterBand::AlterStatistics(newStatistics);
}

HRESULT FunctionRasterBand::AlterHistogram(IRasterHistogram* newHistogram) {
    const std::lock_guard guard(lock);
    alteredParts |= histogramPart;
    return BasicRasterBand::AlterHistogram(newHistogram);
}

HRESULT FunctionRasterBand::put_Colormap(IRasterColormap* newColormap) {
    const std::lock_guard guard(lock);
    alteredParts |= colormapPart;
    return BasicRasterBand::put_Colormap(newColormap);
}

HRESULT FunctionRasterBand::InitializeStats() {
    ComPtr<IRasterStatistics> functionStatistics;
    // Fetched before adoptDescribed takes the band's lock. A binding thread holds the dataset's
    // computing lock when it takes the band's lock in Describe; the opposite order here could
    // deadlock.
    if (const auto output = dataset.Output()) output->get_Statistics(index, &functionStatistics);
    return adoptDescribed(statisticsPart, statistics, functionStatistics);
}

HRESULT FunctionRasterBand::InitializeHistogram() {
    ComPtr<IRasterHistogram> functionHistogram;
    if (const auto output = query<IRasterInfoBands>(dataset.Output())) output->get_Histogram(index, &functionHistogram);
    return adoptDescribed(histogramPart, histogram, functionHistogram);
}

HRESULT FunctionRasterBand::InitializeColormap() {
    ComPtr<IRasterColormap> functionColormap;
    // Only the first band has the colormap, just as describeBands calls only that band thematic
    // because of it.
    if (const auto output = index == 0 ? query<IRasterInfoBands>(dataset.Output()) : nullptr) output->get_Colormap(&functionColormap);
    return adoptDescribed(colormapPart, colormap, functionColormap);
}

// Pixels

HRESULT FunctionRasterBand::ReadBasic(IPnt* topLeft, IPixelBlock* block) { return dataset.ReadNative(topLeft, 0, {&index, 1}, block); }

HRESULT FunctionRasterBand::ReadBlockBasic(int32_t blockColumn, int32_t blockRow, int32_t level, IPixelBlock* block) {
    // The dataset reads lists of bands; this is a list with the band's own index as its single
    // element.
    return dataset.ReadNativeBlock(blockColumn, blockRow, level, {&index, 1}, block);
}

HRESULT FunctionRasterBand::CreateDefaultRaster(IRaster** raster) {
    RETURN_IF_FAILED(BasicRasterBand::CreateDefaultRaster(raster));
    // Turns off resampling in the new raster, as for rasters that the dataset creates itself.
    return dataset.PrepareRaster(*raster);
}

// Copying the band, and the attribute table, which is the dataset's

HRESULT FunctionRasterBand::Copy(BSTR copyName, IWorkspace* workspace, IDataset** copy) {
    return copyAs(FunctionRasterDataset::copyFormat, copyName, workspace, copy);
}

HRESULT FunctionRasterBand::HasTable(VARIANT_BOOL* has) {
    ComPtr<ITable> table;
    // The status is ignored: without a table the pointer stays null, and the answer is false
    // rather than an error.
    get_AttributeTable(&table);
    return answer(asVariantBool(bool(table)), has);
}

HRESULT FunctionRasterBand::get_AttributeTable(ITable** table) { return dataset.GetVAT(table); }

}
