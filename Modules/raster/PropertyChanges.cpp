#include "Modules/raster/PropertyChanges.h"
#include "util/RasterDB.h"
#include "util/RasterKeyPropertiesHelper.h"

inline namespace tessarin {

ComPtr<IPropertySet> propertiesOfBand(IPropertySet* properties, int32_t band, bool make) {
    ComPtr<IPropertySet> found;
    if (RasterKeyPropertiesHelper::GetBandProperties(properties, band, &found) == S_OK || !make) return found;
    const BString listName(RasterDB::c_name_BandProperties);
    Variant held;
    properties->GetProperty(listName, held.Out());
    auto list = query<IArray>(held.Object());
    int32_t count = 0;
    if (list) list->get_Count(&count);
    else if (FAILED(HxCreateInstance(CLSID_PersistableArray, list)) || FAILED(properties->SetProperty(listName, Variant(list)))) return {};
    for (; count <= band; ++count)
        if (FAILED(HxCreateInstance(CLSID_PropertySet, found)) || FAILED(list->Add(found.get()))) return {};
    return found;
}

HRESULT PropertyChanges::CarryOver(IPropertySet* own, IPropertySet* stored) const {
    if (!own || !stored) return E_POINTER;  // a copy that could not be allocated: nothing was removed
    for (const auto& [band, name] : names) {
        const bool isOfBand = band != ofDataset;
        const auto from = isOfBand ? propertiesOfBand(own, band, false) : ComPtr<IPropertySet>(own);
        const auto to = isOfBand ? propertiesOfBand(stored, band, bool(from)) : ComPtr<IPropertySet>(stored);
        const BString key(name);
        Variant value;
        if (from && from->GetProperty(key, value.Out()) == S_OK) RETURN_IF_FAILED(to ? to->SetProperty(key, value) : E_OUTOFMEMORY);
        else if (to) to->RemoveProperty(key);
    }
    return S_OK;
}

}
