/*
 * Gathers what a dataset needs to know about a raster before it reads or writes pixels: extent,
 * size, resampling, bands and NoData value. The standard raster class is read directly from its
 * members, other implementations through their interfaces, and both paths fill the same fields.
 * FindBands then translates the raster's bands into indexes within a dataset. The request holds
 * plain pointers, so the raster must outlive it.
 */
#include "Modules/raster/Raster.h"
#include <typeinfo>

inline namespace tessarin {

HRESULT Raster::GetClassID(GUID* clsid) { return answer(CLSID_Raster, clsid); }

static const RegisterClass<Raster> registration{CLSID_Raster, L"Raster"};

HRESULT RasterRequest::ReadFrom(IRaster* source) {
    if (!source) return E_INVALIDARG;
    raster = source;
    // The exact type is compared, so that a class derived from Raster goes through its interfaces
    // and any overrides there take effect.
    if (typeid(*source) != typeid(Raster)) return readThroughInterfaces();
    Raster& rasterImpl = static_cast<Raster&>(*source);
    if (!rasterImpl.extent || rasterImpl.width < 1 || rasterImpl.height < 1) return E_PENDING;
    rasterImpl.extent->QueryWKSEnvelope(&extent);
    columns = rasterImpl.width;
    rows = rasterImpl.height;
    method = rasterImpl.resampleMethod;
    hint = rasterImpl.resamplingHint;
    // A view of the raster's own array, not a copy: it holds only while the raster's bands stay
    // unchanged.
    bands = {rasterImpl.bands.Data(), size_t(rasterImpl.bands.Count())};
    noData = &rasterImpl.GetNoData();
    return S_OK;
}

HRESULT RasterRequest::readThroughInterfaces() {
    const auto props = query<IRasterProps>(raster);
    const auto collection = query<IRasterBandCollection>(raster);
    if (!props || !collection) return E_INVALIDARG;
    ComPtr<IEnvelope> box;
    RETURN_IF_FAILED(props->get_Extent(&box));
    if (!box) return E_PENDING;
    RETURN_IF_FAILED(box->QueryWKSEnvelope(&extent));
    RETURN_IF_FAILED(props->get_Width(&columns));
    RETURN_IF_FAILED(props->get_Height(&rows));
    if (columns < 1 || rows < 1) return E_PENDING;
    raster->get_ResampleMethod(&method);
    if (const auto control = query<IRasterResamplingControl>(raster)) control->get_ResamplingHint(&hint);
    int32_t count = 0;
    collection->get_Count(&count);
    bandPointers.resize(size_t(std::max(count, 0)));
    for (int32_t i = 0; i < count; ++i) RETURN_IF_FAILED(collection->Item(i, &bandPointers[size_t(i)]));
    bands = bandPointers;
    props->get_NoDataValue(noDataCopy.Out());
    noData = &noDataCopy;
    return S_OK;
}

HRESULT RasterRequest::FindBands(const BaseArray<ComPtr<IRasterBand>>& datasetBands, std::vector<int32_t>& indexes) const {
    indexes.reserve(bands.size());
    for (const ComPtr<IRasterBand>& band : bands) {
        int32_t index = 0;
        while (index < datasetBands.Count() && datasetBands[index].get() != band.get()) ++index;
        // Runs only if no pointer matched: one COM object can have different pointers for its
        // interfaces. A match changes index, which ends the loop.
        for (int32_t i = 0; index == datasetBands.Count() && i < datasetBands.Count(); ++i)
            if (sameObject(datasetBands[i].get(), band.get())) index = i;
        if (index == datasetBands.Count()) return E_INVALIDARG;
        indexes.push_back(index);
    }
    return S_OK;
}

ComPtr<IMultidimensionalDefinition> RasterRequest::Definition() const {
    ComPtr<IMultidimensionalDefinition> definition;
    if (const auto multidimensional = query<IMultidimensionalRaster>(raster)) multidimensional->get_MultidimensionalDefinition(&definition);
    return definition;
}

}
