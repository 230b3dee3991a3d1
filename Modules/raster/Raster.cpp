#include "Modules/raster/Raster.h"
#include <typeinfo>

inline namespace tessarin {

HRESULT Raster::GetClassID(GUID* clsid) { return answer(CLSID_Raster, clsid); }

static const RegisterClass<Raster> registration{CLSID_Raster, L"Raster"};

HRESULT RasterRequest::ReadFrom(IRaster* asking) {
    if (!asking) return E_INVALIDARG;
    raster = asking;
    if (typeid(*asking) != typeid(Raster)) return readThroughInterfaces();
    Raster& own = static_cast<Raster&>(*asking);
    if (!own.extent || own.width < 1 || own.height < 1) return E_PENDING;
    own.extent->QueryWKSEnvelope(&extent);
    columns = own.width;
    rows = own.height;
    method = own.resampleMethod;
    hint = own.resamplingHint;
    bands = {own.bands.Data(), size_t(own.bands.Count())};
    noData = &own.GetNoData();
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
    askedBands.resize(size_t(std::max(count, 0)));
    for (int32_t i = 0; i < count; ++i) RETURN_IF_FAILED(collection->Item(i, &askedBands[size_t(i)]));
    bands = askedBands;
    props->get_NoDataValue(askedNoData.Out());
    noData = &askedNoData;
    return S_OK;
}

HRESULT RasterRequest::FindBands(const BaseArray<ComPtr<IRasterBand>>& all, std::vector<int32_t>& indexes) const {
    indexes.reserve(bands.size());
    for (const ComPtr<IRasterBand>& wanted : bands) {
        int32_t index = 0;
        while (index < all.Count() && all[index].get() != wanted.get()) ++index;
        for (int32_t i = 0; index == all.Count() && i < all.Count(); ++i)
            if (sameObject(all[i].get(), wanted.get())) index = i;
        if (index == all.Count()) return E_INVALIDARG;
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
