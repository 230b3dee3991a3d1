// Key properties: named values in addition to the pixels. They are stored in the dataset's property set.
#include <algorithm>
#include <cmath>
#include <cwchar>
#include <limits>
#include "paths/paths.h"
#include "raster/BasicRasterDataset.h"
#include "util/RasterKeyPropertiesHelper.h"

inline namespace tessarin {

namespace {

bool isNamed(const wchar_t* key, const wchar_t* name) { return CompareNoCase(key, name) == 0; }

ComPtr<IArray> templatesIn(const VARIANT& value) {
    ComPtr<IArray> templates;
    if (value.vt == VT_UNKNOWN) return query<IArray>(value.punkVal);
    return value.vt == VT_BSTR && LoadFunctionTemplates(value.bstrVal, &templates) == S_OK ? templates : nullptr;
}

}

HRESULT BasicRasterDataset::GetProperty(BSTR key, VARIANT* value) {
    if (!value) return E_POINTER;
    if (!key || !*key) return E_INVALIDARG;
    VariantInit(value);
    if (std::wcsncmp(key, L"/metadata/", 10) == 0) {
        ComPtr<IPropertySet> document;
        BString text;
        get_Metadata(&document);
        if (const auto reader = query<IXmlPathReader>(document)) reader->GetText(key, &text);
        if (!text.IsEmpty()) { *value = Variant(text).Detach(); return S_OK; }
    }
    if (int32_t bits = 0; isNamed(key, L"ABPP") && EstimateABPP(&bits) == S_OK) { *value = Variant(bits).Detach(); return S_OK; }
    ComPtr<IPropertySet> properties;
    if (FAILED(get_PropertySet(&properties)) || !properties) return E_PENDING;
    return properties->GetProperty(key, value);
}

HRESULT BasicRasterDataset::SetProperty(BSTR key, VARIANT value) {
    ComPtr<IPropertySet> properties;
    if (FAILED(get_PropertySet(&properties)) || !properties) return E_PENDING;
    if (!key || !*key) return E_INVALIDARG;
    if (!isNamed(key, L"FunctionTemplates")) return properties->SetProperty(key, value);
    BString json;  // null when the value holds no templates
    if (const auto templates = templatesIn(value)) RETURN_IF_FAILED(SaveFunctionTemplates(templates.get(), &json));
    VARIANT text{};
    text.vt = VT_BSTR;
    text.bstrVal = json;
    return properties->SetProperty(key, text);
}

HRESULT BasicRasterDataset::RemoveProperty(BSTR key) {
    ComPtr<IPropertySet> properties;
    if (FAILED(get_PropertySet(&properties)) || !properties) return E_PENDING;
    return key && *key ? properties->RemoveProperty(key) : E_INVALIDARG;
}

HRESULT BasicRasterDataset::GetAllProperties(IStringArray** names, IVariantArray** values) {
    ComPtr<IPropertySet> properties;
    if (FAILED(get_PropertySet(&properties)) || !properties) return E_PENDING;
    if (!names || !values) return E_POINTER;
    *names = nullptr;
    *values = nullptr;
    return RasterKeyPropertiesHelper::GetAllProperties(properties.get(), names, values);
}

// A band provides its own index; other properties are implemented by derived classes.

HRESULT BasicRasterDataset::GetBandProperty(BSTR key, int32_t band, VARIANT* value) {
    if (!key || !*key || band < 0 || band >= bandCount) return E_INVALIDARG;
    if (!value) return E_POINTER;
    if (!isNamed(key, L"SourceBandIndex")) return S_FALSE;
    *value = Variant(band).Detach();
    return S_OK;
}

HRESULT BasicRasterDataset::SetBandProperty(BSTR key, int32_t band, VARIANT) {
    if (!key || !*key || band < 0 || band >= bandCount) return E_INVALIDARG;
    return isNamed(key, L"SourceBandIndex") ? S_OK : S_FALSE;
}

HRESULT BasicRasterDataset::RemoveBandProperty(BSTR, int32_t) { return E_NOTIMPL; }
HRESULT BasicRasterDataset::GetAllBandProperties(int32_t, IStringArray**, IVariantArray**) { return E_NOTIMPL; }

HRESULT BasicRasterDataset::PutFunctionTemplates(IArray* templates) {
    return SetProperty(L"FunctionTemplates"_bstr, Variant(static_cast<IUnknown*>(templates)));
}

HRESULT BasicRasterDataset::GetFunctionTemplates(IArray** templates) {
    RETURN_IF_FAILED(answer(nullptr, templates));
    Variant json;
    GetProperty(L"FunctionTemplates"_bstr, json.Out());
    // Empty if none were set.
    return json.IsText() && !json.Text().IsEmpty() ? LoadFunctionTemplates(json.Text(), templates) : S_FALSE;
}

HRESULT BasicRasterDataset::EstimateABPP(int32_t* bits) {
    RETURN_IF_FAILED(answer(0, bits));
    if (pixelType >= rstPixelU1 && pixelType <= rstPixelU8) return answer(1 << pixelType, bits);
    double minimum = std::numeric_limits<double>::max(), maximum = -minimum;
    for (const auto& band : bands) {
        ComPtr<IRasterStatistics> statistics;
        double value;
        if (FAILED(band->get_Statistics(&statistics)) || !statistics) continue;
        if (SUCCEEDED(statistics->get_Minimum(&value))) minimum = std::min(minimum, value);
        if (SUCCEEDED(statistics->get_Maximum(&value))) maximum = std::max(maximum, value);
    }
    const auto isInteger = [](double value) { return std::isfinite(value) && std::floor(value) == value; };
    if (!(minimum >= 0 && minimum <= maximum) || !isInteger(minimum) || !isInteger(maximum)) return S_FALSE;
    for (double rest = maximum / 2; rest >= 0.99; rest /= 2) ++*bits;
    return S_OK;
}

}
