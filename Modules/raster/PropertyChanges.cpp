/*
 * Copies the changed key properties of a dataset and its bands from one property set to another
 * and leaves the target's other properties alone. A band's properties are a set of their own, held
 * in an array that is itself a property of the dataset's set, so that set is found or made first.
 */
#include "Modules/raster/PropertyChanges.h"
#include "util/RasterDB.h"
#include "util/RasterKeyPropertiesHelper.h"

inline namespace tessarin {

ComPtr<IPropertySet> propertiesOfBand(IPropertySet* properties, int32_t band, bool make) {
    ComPtr<IPropertySet> result;
    if (RasterKeyPropertiesHelper::GetBandProperties(properties, band, &result) == S_OK || !make) return result;
    const BString listName(RasterDB::c_name_BandProperties);
    Variant value;
    properties->GetProperty(listName, value.Out());
    auto list = query<IArray>(value.Object());
    int32_t count = 0;
    if (list) list->get_Count(&count);
    else if (FAILED(HxCreateInstance(CLSID_PersistableArray, list)) || FAILED(properties->SetProperty(listName, Variant(list)))) return {};
    // Fills the gap up to the band: with one set in the list and band 3, sets 1, 2 and 3 are added
    // and the last is returned.
    for (; count <= band; ++count)
        if (FAILED(HxCreateInstance(CLSID_PropertySet, result)) || FAILED(list->Add(result.get()))) return {};
    return result;
}

HRESULT PropertyChanges::CarryOver(IPropertySet* source, IPropertySet* target) const {
    if (!source || !target) return E_POINTER;  // a copy that could not be allocated: nothing was removed
    for (const auto& [band, name] : names) {
        const bool isOfBand = band != ofDataset;
        const auto from = isOfBand ? propertiesOfBand(source, band, false) : ComPtr<IPropertySet>(source);
        // The target gets a new band set only if the source has one; a removal needs none.
        const auto to = isOfBand ? propertiesOfBand(target, band, bool(from)) : ComPtr<IPropertySet>(target);
        const BString key(name);
        Variant value;
        if (from && from->GetProperty(key, value.Out()) == S_OK) RETURN_IF_FAILED(to ? to->SetProperty(key, value) : E_OUTOFMEMORY);
        else if (to) to->RemoveProperty(key);
    }
    return S_OK;
}

}
