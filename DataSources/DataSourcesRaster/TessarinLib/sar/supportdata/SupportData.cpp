/*
 * Reads, creates and copies the property set of a radar dataset, given either the dataset or a
 * raster made from it. The entry points reach the dataset through datasetOf and return E_FAIL if
 * there is none. CopySupportData finds the set of the source, creates an empty one on the target
 * and transfers the properties by name.
 */
#include "sar/supportdata/SupportData.h"
#include "objects/workspace/RasterSaving.h"

inline namespace tessarin {

namespace {

ComPtr<IRadarDataset> datasetOf(IUnknown* object) {
    auto dataset = query<IRasterDataset>(object);
    if (!dataset)
        if (const auto raster = query<IRaster2>(object)) raster->get_RasterDataset(&dataset);
    return query<IRadarDataset>(dataset);
}

// Support data refer to the lines and columns of the image, except for products that were delivered in map coordinates.
bool areValidFor(IUnknown* object, IRadarSupportData* data) {
    const auto raster = query<IRaster>(object);
    if (!raster || showsWholeGrid(raster.get())) return true;
    Variant type;
    data->GetProperty(L"SAR_Product_ProductType"_bstr, type.Out());
    const String productType(type.Text());
    return productType == L"GEO" || productType == L"GEC" || productType == L"GCC" || productType == L"GCD";
}

}

namespace RadarUtil {

HRESULT FindSupportData(IUnknown* object, IRadarSupportData** data) {
    const auto dataset = datasetOf(object);
    return dataset ? dataset->get_SupportData(data) : E_FAIL;
}

HRESULT ConstructSupportData(IUnknown* object, IRadarSupportData** data) {
    const auto dataset = datasetOf(object);
    return dataset ? dataset->CreateSupportData(data) : E_FAIL;
}

HRESULT CopySupportData(IUnknown* source, IUnknown* target) {
    ComPtr<IRadarSupportData> from, to;
    ComPtr<IStringArray> names;
    int32_t count = 0;
    // The source is tested completely before the target is touched, because ConstructSupportData
    // replaces what the target already has.
    if (FAILED(FindSupportData(source, &from)) || !from || FAILED(from->GetPropertyNames(&names)) || !names
        || FAILED(names->get_Count(&count)) || count == 0 || !areValidFor(source, from.get()))
        return S_FALSE;
    if (FAILED(ConstructSupportData(target, &to)) || !to) return S_FALSE;
    HRESULT result = S_OK;
    for (int32_t i = 0; i < count; ++i) {
        BString name;
        Variant value;
        // S_FALSE is a success code too, so GetProperty is compared with S_OK: with any other
        // answer the property is skipped.
        if (FAILED(names->get_Element(i, &name)) || from->GetProperty(name, &value) != S_OK) continue;
        const HRESULT status = to->SetProperty(name, value);
        // After the statuses S_OK, E_FAIL and E_POINTER the result is E_FAIL; the loop still tries
        // the remaining names.
        if (SUCCEEDED(result) && FAILED(status)) result = status;
    }
    return result;
}

}

}
