#include "util/BandDefinitions.h"
#include <algorithm>
#include "frame/frame.h"
#include "functions/Values.h"
#include "util/DatasetNames.h"
#include "util/RasterDB.h"
#include "util/RasterPropertyHelper.h"
#include "util/RasterTypes.h"

inline namespace tessarin {

namespace {

ComPtr<IArray> bandsOf(IPropertySet* type) {
    Variant value;
    return type && type->GetProperty(BString(RasterDB::c_name_BandProperties), &value) == S_OK ? query<IArray>(value.Object()) : nullptr;
}

template <class Visit> void eachBand(IArray* bands, Visit&& visit) {  // until the visitor returns true
    int32_t count = 0;
    bands->get_Count(&count);
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IUnknown> element;
        bands->get_Element(i, &element);
        const auto band = query<IPropertySet>(element);
        if (band && visit(band.get())) return;
    }
}

bool isMultispectral(IPropertySet* band) {  // "MS", "MS-1", ...
    String tag;
    return textProperty(band, L"DatasetTag", tag) && (tag.CompareNoCase(L"MS") == 0 || tag.BeginsWithNoCase(L"MS-"));
}

// Visits raster types that define multispectral bands, with the keywords of these definitions. False if no raster types are available.
template <class Visit> bool eachBandDefinition(Visit&& visit) {
    return eachRasterType([&](const String&, IPropertySet* type) {
        const auto bands = bandsOf(type);
        String keyword;
        bool found = false;
        if (!bands || !textProperty(type, L"BandDefinitionKeyword", keyword)) return;
        eachBand(bands.get(), [&](IPropertySet* band) { return found = isMultispectral(band); });
        if (found) visit(keyword, type);
    });
}

ComPtr<IPropertySet> bandOf(const RasterDB::WavelengthInfo& info, int index) {
    auto band = createObject<IPropertySet>(CLSID_PropertySet);
    if (!band) return nullptr;
    band->SetProperty(BString(RasterDB::c_name_BandName), Variant(info.bands[index]));
    band->SetProperty(BString(RasterDB::c_name_WavelengthMin), Variant(info.ranges[index][0]));
    band->SetProperty(BString(RasterDB::c_name_WavelengthMax), Variant(info.ranges[index][1]));
    return band;
}

String withoutAlias(const wchar_t* keyword) {
    const auto environment = createObject<IRasterTypeEnvironment>(CLSID_RasterTypeEnvironment);
    ComPtr<IPropertySet> aliases;
    Variant value;
    if (environment && SUCCEEDED(environment->get_KeywordAliases(&aliases)) && aliases
        && aliases->GetProperty(BString(keyword), &value) == S_OK && !value.IsEmpty()
        && SUCCEEDED(ChangeVariantType(&value, &value, 0, VT_BSTR)))
        return value.Text();
    return String(keyword);
}

}

HRESULT GetBandDefinitionKeywords(IStringArray** keywords, IStringArray** displayNames) {
    if (!keywords) return E_POINTER;
    std::vector<std::pair<String, String>> types;
    const bool hasTypes = eachBandDefinition([&](const String& keyword, IPropertySet* type) {
        String display;
        if (!textProperty(type, L"BandDefinitionFriendlyName", display)) display = keyword;
        types.emplace_back(keyword, display);
    });
    const auto names = createObject<IStringArray>(CLSID_StringArray), displays = createObject<IStringArray>(CLSID_StringArray);
    if (!hasTypes || !names || !displays) return E_FAIL;
    for (const auto* info = RasterDB::c_WellKnownPrimaryWavelengths; info->name; ++info) {
        RETURN_IF_FAILED(names->Add(BString(info->name)));
        RETURN_IF_FAILED(displays->Add(BString(RasterUtil::LoadStringW(uint32_t(info->displayName)))));
    }
    std::stable_sort(types.begin(), types.end(), [](const auto& a, const auto& b) { return a.first.CompareNoCase(b.first) < 0; });
    for (const auto& [keyword, display] : types) {
        RETURN_IF_FAILED(names->Add(BString(keyword)));
        RETURN_IF_FAILED(displays->Add(BString(display)));
    }
    if (displayNames) displays.copyTo(displayNames);
    return names.copyTo(keywords);
}

HRESULT GetBandDefinition(const wchar_t* keyword, IArray** bands) {
    if (!bands) return E_POINTER;
    const auto result = createObject<IArray>(CLSID_ObjectArray);
    if (!result || !createObject<IRasterTypeName>(CLSID_RasterTypeName)) return E_FAIL;
    const String name = withoutAlias(keyword);
    ComPtr<IArray> typeBands = bandsOf(rasterTypeProperties(name).get());
    if (!typeBands)
        eachBandDefinition([&](const String& typeKeyword, IPropertySet* type) {
            if (!typeBands && typeKeyword.CompareNoCase(name) == 0) typeBands = bandsOf(type);
        });
    if (typeBands) {
        eachBand(typeBands.get(), [&](IPropertySet* band) {
            if (!isMultispectral(band)) return false;
            const auto copy = createObject<IPropertySet>(CLSID_PropertySet);
            MergePropertySets(band, copy.get(), _norvPropertySetMergeOptions(0), nullptr, nullptr, nullptr);
            result->Add(copy.get());
            return false;
        });
        return result.copyTo(bands);
    }
    for (const auto* info = RasterDB::c_WellKnownPrimaryWavelengths; info->name; ++info) {
        if (CompareNoCase(info->name, name) != 0) continue;
        for (int i = 0; i < 4; ++i)
            if (info->bands[i] && info->centres[i] >= 0) RETURN_IF_FAILED(result->Add(bandOf(*info, i).get()));
        return result.copyTo(bands);
    }
    return E_INVALIDARG;
}

HRESULT GetBandNames(IUnknown* source, IStringArray** names) {
    if (!names) return E_POINTER;
    const auto result = createObject<IStringArray>(CLSID_StringArray);
    if (!result) return E_FAIL;
    int32_t count = 0;
    if (!source) {
        for (const wchar_t* const* name = RasterDB::c_names_WellKnownBandNames; *name; ++name)
            RETURN_IF_FAILED(result->Add(BString(*name)));
    } else if (const auto bands = query<IRasterBandCollection>(source); bands && SUCCEEDED(bands->get_Count(&count)) && count > 0) {
        for (int32_t i = 0; i < count; ++i) {
            ComPtr<IRasterBand> band;
            BString name;
            if (SUCCEEDED(bands->Item(i, &band)) && band && SUCCEEDED(band->get_Bandname(&name)) && !name.IsEmpty())
                RETURN_IF_FAILED(result->Add(name));
        }
    } else {
        ComPtr<IPropertySet> properties;
        if (const auto type = query<IRasterType>(source)) type->get_PropertySet(&properties);
        const auto typeBands = bandsOf(properties.get());
        if (!typeBands) return E_INVALIDARG;
        eachBand(typeBands.get(), [&](IPropertySet* band) {
            if (String name; textProperty(band, RasterDB::c_name_BandName, name)) result->Add(BString(name));
            return false;
        });
    }
    return result.copyTo(names);
}

HRESULT GetRasterTypeBandProperties(const wchar_t* rasterType, const wchar_t* band, IPropertySet** properties) {
    RETURN_IF_FAILED(answer(nullptr, properties));
    if (!rasterType || !*rasterType || !band || !*band) return E_INVALIDARG;
    const auto bands = bandsOf(rasterTypeProperties(rasterType).get());
    const auto result = createObject<IPropertySet>(CLSID_PropertySet);
    if (!bands || !result) return E_FAIL;
    eachBand(bands.get(), [&](IPropertySet* bandProperties) {
        String name;
        if (!textProperty(bandProperties, RasterDB::c_name_BandName, name) || name.CompareNoCase(band) != 0) return false;
        result->SetProperty(BString(RasterDB::c_name_BandName), Variant(static_cast<const wchar_t*>(name)));
        for (const wchar_t* wavelength : {RasterDB::c_name_WavelengthMin, RasterDB::c_name_WavelengthMax})
            if (Variant value; bandProperties->GetProperty(BString(wavelength), &value) == S_OK && value.vt == VT_R8)
                result->SetProperty(BString(wavelength), value);
        return false;
    });
    return result.copyTo(properties);
}

}
