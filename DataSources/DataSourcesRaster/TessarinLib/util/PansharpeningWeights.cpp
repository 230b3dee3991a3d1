/*
 * Supplies the weights with which multispectral bands are combined to imitate a panchromatic band,
 * and lists the raster types that have such weights. They come from a small built-in table or from
 * the properties of a raster type, where each pansharpening method has a key of its own holding
 * numbers separated by spaces. The list for the user interface is built on the general one.
 */
#include "util/PansharpeningWeights.h"
#include <algorithm>
#include "frame/Conversions.h"
#include "util/ArrayConversions.h"
#include "util/RasterTypes.h"

inline namespace tessarin {

namespace {

// Null marks a type without weights, which GetMsToPanWeights reports as E_INVALIDARG.
const wchar_t* weightsKey(norvPansharpeningType type) {
    switch (type) {
        case norvPansharpenIHS: return L"MsToPanWeightsIHS";
        case norvPansharpenBrovey: return L"MsToPanWeightsBrovey";
        case norvPansharpenNorv: return L"MsToPanWeightsNorv";
        case norvPansharpenGramSchmidt: return L"MsToPanWeightsGramSchmidt";
        default: return nullptr;
    }
}

struct KnownWeights { const wchar_t* name; double weights[4]; };  // for Gram-Schmidt alone
// Each row adds up to 1, for example 0.326 + 0.645 + 0.029 + 0.
constexpr KnownWeights knownWeights[]{{L"UltraCam", {0.326, 0.645, 0.029, 0}}, {L"UNKNOWN", {0.166, 0.167, 0.167, 0.5}}};

}

HRESULT GetMsToPanWeights(const wchar_t* rasterType, norvPansharpeningType type, IDoubleArray** weights) {
    if (!rasterType) return E_INVALIDARG;
    if (!weights) return E_POINTER;
    const wchar_t* const key = weightsKey(type);
    if (!key) return E_INVALIDARG;
    // The table goes before the properties, but only for this method; with another one, even
    // "UltraCam" is looked up in the properties.
    if (type == norvPansharpenGramSchmidt)
        for (const KnownWeights& entry : knownWeights)
            if (CompareNoCase(rasterType, entry.name) == 0) return DoubleToArray(entry.weights, 4, weights);
    String text;
    if (!textProperty(rasterTypeProperties(rasterType).get(), key, text) || text.IsEmpty()) return E_INVALIDARG;
    std::vector<double> values;
    for (const String& piece : DelimitedList(text, L" ", true)) values.push_back(ToDouble(piece));
    return DoubleToArray(values.data(), int32_t(values.size()), weights);
}

HRESULT GetPansharpeningRasterTypes(IStringArray** names) {
    if (!names) return E_POINTER;
    StringArray typeNames;
    const bool hasTypes = eachRasterType([&](const String& name, IPropertySet* properties) {
        String text;
        for (const auto type : {norvPansharpenGramSchmidt, norvPansharpenNorv, norvPansharpenBrovey, norvPansharpenIHS})
            if (textProperty(properties, weightsKey(type), text)) {
                // One key is enough, and leaving the loop keeps a type with several keys from
                // being listed twice.
                typeNames.push_back(name);
                break;
            }
    });
    const auto list = createObject<IStringArray>(CLSID_StringArray);
    if (!hasTypes || !list) return E_FAIL;
    // Its weights are in the table, so the search through the properties need not find it; it is
    // added before sorting to get its place in the order.
    typeNames.push_back(L"UltraCam");
    std::stable_sort(typeNames.begin(), typeNames.end(), StringLess());
    for (const String& name : typeNames) RETURN_IF_FAILED(list->Add(BString(name)));
    return list.copyTo(names);
}

HRESULT GetPansharpeningRasterTypesForGUI(IStringArray** names) {
    RETURN_IF_FAILED(answer(nullptr, names));
    ComPtr<IStringArray> types;
    GetPansharpeningRasterTypes(&types);
    // Without a list the result is S_OK and null, so callers must test the pointer too.
    if (!types) return S_OK;
    const auto list = createObject<IStringArray>(CLSID_StringArray);
    if (!list) return E_FAIL;
    RETURN_IF_FAILED(list->Add(L"UNKNOWN"_bstr));
    RETURN_IF_FAILED(CopyStrings(types.get(), list.get()));
    return list.copyTo(names);
}

}
