// Key properties of a stored dataset: the property set holds them, those of the bands as one list under "BandProperties".
#include "Modules/raster/StoredRasterDataset.h"
#include "util/util.h"

// Reads and changes the properties of a dataset and of its bands. The base class gets each call to
// get or set one first; for a band its S_FALSE means that it has no answer, and then the band's
// own property set is used. Each change runs inside a MetadataUpdate and ends in propertyAltered,
// which notes what changed once the change itself has succeeded.
inline namespace tessarin {

namespace {

constexpr BSTR bandPropertiesName = L"BandProperties"_bstr;
constexpr BSTR bandNameName = L"BandName"_bstr;

bool isName(const wchar_t* a, const wchar_t* b) { return CompareNoCase(a, b) == 0; }
bool isEmptyText(BSTR text) { return !text || !*text; }

}

HRESULT StoredRasterDataset::propertyAltered(const wchar_t* name, int32_t band) {
    static constexpr const wchar_t* baseNames[] = {L"KIND", L"BAND_COUNT", L"HAS_TABLE", L"HAS_XFORM"};  // recreated for each dataset
    // The four names are passed over for the dataset alone; a band's property called KIND is still
    // recorded.
    if (band == PropertyChanges::ofDataset
        && std::any_of(std::begin(baseNames), std::end(baseNames), [&](const wchar_t* baseName) { return isName(name, baseName); }))
        return S_OK;
    std::lock_guard guard(lock);
    changedProperties.Add(name, band);
    hasChanges = true;
    return S_OK;
}

// A list of band properties is taken over as a deep copy, and anything but a list under that name
// is refused before something changes.
HRESULT StoredRasterDataset::SetProperty(BSTR key, VARIANT value) {
    const MetadataUpdate update(*this);
    Variant newValue(value);
    if (!isEmptyText(key) && isName(key, bandPropertiesName)) {  // two datasets must not share the property sets of their bands
        const auto bandList = query<IArray>(newValue.Object());
        if (!bandList) return E_INVALIDARG;
        ComPtr<IArray> copy;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_PersistableArray, copy));
        int32_t count = 0;
        bandList->get_Count(&count);
        for (int32_t i = 0; i < count; ++i) {
            ComPtr<IUnknown> element;
            ComPtr<IPropertySet> properties;
            bandList->get_Element(i, &element);
            // A missing element is added as null, so that those after it keep their places in the
            // list.
            if (element) RETURN_IF_FAILED(CloneAs(element.get(), &properties));
            RETURN_IF_FAILED(copy->Add(properties.get()));
        }
        newValue = Variant(copy);
    }
    RETURN_IF_FAILED(BasicRasterDataset::SetProperty(key, newValue));
    return propertyAltered(key);
}

HRESULT StoredRasterDataset::RemoveProperty(BSTR key) {
    const MetadataUpdate update(*this);
    RETURN_IF_FAILED(BasicRasterDataset::RemoveProperty(key));
    return propertyAltered(key);
}

// S_FALSE says that the band has no property set; with make, a missing one is to be created.
HRESULT StoredRasterDataset::bandProperties(int32_t band, ComPtr<IPropertySet>& properties, bool make) {
    std::lock_guard guard(lock);
    ComPtr<IPropertySet> keyProperties;
    RETURN_IF_FAILED(get_PropertySet(&keyProperties));
    properties = propertiesOfBand(keyProperties.get(), band, make);
    return properties ? S_OK : S_FALSE;
}

HRESULT StoredRasterDataset::GetBandProperty(BSTR key, int32_t band, VARIANT* value) {
    const HRESULT status = BasicRasterDataset::GetBandProperty(key, band, value);
    if (status != S_FALSE) return status;
    ComPtr<IPropertySet> properties;
    if (bandProperties(band, properties, false) == S_OK && properties->GetProperty(key, value) == S_OK) return S_OK;
    // A band without a BandName property still answers with the name it carries itself.
    if (!isName(key, bandNameName)) return S_FALSE;
    BString bandName;
    storedBands[size_t(band)]->get_Bandname(&bandName);
    *value = Variant(bandName).Detach();
    return S_OK;
}

HRESULT StoredRasterDataset::SetBandProperty(BSTR key, int32_t band, VARIANT value) {
    const MetadataUpdate update(*this);
    const HRESULT status = BasicRasterDataset::SetBandProperty(key, band, value);
    if (status != S_FALSE) return status;
    ComPtr<IPropertySet> properties;
    // With make set, even S_FALSE is a failure, since there is no set to write to.
    if (const HRESULT result = bandProperties(band, properties, true); result != S_OK) return FAILED(result) ? result : E_FAIL;
    RETURN_IF_FAILED(properties->SetProperty(key, value));
    // A text put as BandName also renames the band, which is how get_BandIndex finds it under that
    // name. Other types of value are stored without renaming.
    if (isName(key, bandNameName) && Variant(value).IsText()) storedBands[size_t(band)]->Rename(Variant(value).Text());
    return propertyAltered(key, band);
}

HRESULT StoredRasterDataset::RemoveBandProperty(BSTR key, int32_t band) {
    const MetadataUpdate update(*this);
    if (isEmptyText(key) || band < 0 || band >= bandCount) return E_INVALIDARG;
    ComPtr<IPropertySet> properties;
    if (bandProperties(band, properties, false) != S_OK) return S_FALSE;
    RETURN_IF_FAILED(properties->RemoveProperty(key));
    return propertyAltered(key, band);
}

HRESULT StoredRasterDataset::GetAllBandProperties(int32_t band, IStringArray** names, IVariantArray** values) {
    if (!names || !values) return E_POINTER;
    *names = nullptr;
    *values = nullptr;
    if (band < 0 || band >= bandCount) return E_INVALIDARG;
    ComPtr<IPropertySet> properties;
    // A band without a property set is listed from a new, empty one, which is not attached to the
    // band.
    if (bandProperties(band, properties, false) != S_OK) RETURN_IF_FAILED(HxCreateInstance(CLSID_PropertySet, properties));
    return RasterKeyPropertiesHelper::GetAllProperties(properties.get(), names, values);
}

}
