#include "util/BandIndexes.h"
#include <cmath>
#include <map>
#include <vector>
#include "frame/Conversions.h"
#include "functions/Values.h"
#include "util/ArrayConversions.h"
#include "util/RasterDB.h"

inline namespace tessarin {

namespace {

constexpr HRESULT bandNotFound = HRESULT(0x8004825A), noWavelengths = HRESULT(0x8004825B), noSuchWavelength = HRESULT(0x8004825C);
constexpr double wellKnownTolerance = 60;  // nanometres

void removeBlankNames(IStringArray* names) {
    int32_t count = 0;
    names->get_Count(&count);
    for (int32_t i = count - 1; i >= 0; --i) {
        BString name;
        if (SUCCEEDED(names->get_Element(i, &name)) && RemoveSpaces(String(name)).Trim().IsEmpty()) names->Remove(i);
    }
}

template <class Array> int32_t countOf(Array* array) {
    int32_t count = 0;
    if (array) array->get_Count(&count);
    return count;
}

HRESULT matchNames(IRasterBandCollection* bands, int32_t bandCount, IStringArray* names, bool mustMatch, std::vector<int32_t>& indexes) {
    std::map<String, int32_t, StringLess> indexByName;
    for (int32_t i = 0; i < bandCount; ++i) {
        ComPtr<IRasterBand> band;
        BString name;
        if (FAILED(bands->Item(i, &band)) || !band || FAILED(band->get_Bandname(&name)) || name.IsEmpty()) return E_INVALIDARG;
        indexByName.emplace(String(name), i);
    }
    for (int32_t i = 0, count = countOf(names); i < count; ++i) {
        BString name;
        RETURN_IF_FAILED(names->get_Element(i, &name));
        const auto found = indexByName.find(String(name));
        if (found != indexByName.end()) indexes.push_back(found->second);
        else if (mustMatch) return bandNotFound;
        else indexes.push_back(std::min(i, bandCount - 1));
    }
    return S_OK;
}

bool wavelength(IRasterKeyProperties* properties, const wchar_t* name, int32_t band, double& value) {
    Variant property;
    if (properties->GetBandProperty(BString(name), band, &property) != S_OK || property.IsEmpty()
        || FAILED(ChangeVariantType(&property, &property, 0, VT_R8)))
        return false;
    value = property.dblVal;
    return true;
}

HRESULT matchWavelengths(IRasterBandCollection* bands, int32_t bandCount, IDoubleArray* wavelengths, double tolerance, bool mustMatch,
                         std::vector<int32_t>& indexes) {
    const auto properties = query<IRasterKeyProperties>(bands);
    if (!properties) return E_INVALIDARG;
    std::vector<double> centres(size_t(bandCount), NAN);
    for (int32_t i = 0; i < bandCount; ++i) {
        double minimum = 0, maximum = 0;
        const bool isKnown = wavelength(properties.get(), RasterDB::c_name_WavelengthMin, i, minimum)
                             && wavelength(properties.get(), RasterDB::c_name_WavelengthMax, i, maximum);
        if (isKnown && (minimum + maximum) / 2 >= 0) centres[size_t(i)] = (minimum + maximum) / 2;
        else if (mustMatch) return noWavelengths;
    }
    for (int32_t i = 0, count = countOf(wavelengths); i < count; ++i) {
        double target = 0, minDistance = INFINITY;
        RETURN_IF_FAILED(wavelengths->get_Element(i, &target));
        int32_t nearest = -1;
        for (int32_t band = 0; band < bandCount; ++band)
            if (const double distance = std::abs(target - centres[size_t(band)]); distance < minDistance) {
                minDistance = distance;
                nearest = band;
            }
        if (mustMatch && !(minDistance <= tolerance)) return noSuchWavelength;
        indexes.push_back(nearest >= 0 ? nearest : std::min(i, bandCount - 1));
    }
    return S_OK;
}

ComPtr<IDoubleArray> centresOf(const RasterDB::WavelengthInfo& info, int32_t maxCount) {
    auto centres = createObject<IDoubleArray>(CLSID_DoubleArray);
    for (int32_t i = 0; centres && i < std::min(maxCount, 4); ++i)
        if (info.centres[i] > 0) centres->Add(info.centres[i]);
    return centres;
}

}

HRESULT ComputeBandIndexes(IRasterBandCollection* bands, IStringArray* names, IDoubleArray* wavelengths, const wchar_t* combination,
                           double tolerance, norvMissingBandAction action, const wchar_t* reserved, ILongArray** result) {
    if (!bands) return E_INVALIDARG;
    RETURN_IF_FAILED(answer(nullptr, result));
    int32_t bandCount = 0;
    RETURN_IF_FAILED(bands->get_Count(&bandCount));
    if (names) removeBlankNames(names);
    const bool mustMatch = action == norvMissingBandFail;
    const bool byName = countOf(names) > 0, byWavelength = countOf(wavelengths) > 0;
    if (!byName && !byWavelength) {
        for (const auto* info = RasterDB::c_WellKnownPrimaryWavelengths; combination && info->name; ++info)
            if (CompareNoCase(info->name, combination) == 0)
                return ComputeBandIndexes(bands, nullptr, centresOf(*info, bandCount).get(), nullptr, wellKnownTolerance, action, reserved,
                                          result);
        return S_FALSE;
    }
    if (bandCount < 1) return E_INVALIDARG;
    std::vector<int32_t> indexes;
    RETURN_IF_FAILED(byName ? matchNames(bands, bandCount, names, mustMatch, indexes)
                            : matchWavelengths(bands, bandCount, wavelengths, tolerance, mustMatch, indexes));
    return LongToArray(indexes.data(), int32_t(indexes.size()), result);
}

HRESULT ComputeRGBBandIndices(IRasterBandCollection* bands, int32_t* red, int32_t* green, int32_t* blue) {
    if (!red || !green || !blue) return E_POINTER;
    if (!bands) return E_INVALIDARG;
    *red = 0;
    *green = 1;
    *blue = 2;
    for (const auto* info = RasterDB::c_WellKnownPrimaryWavelengths; info->name; ++info) {
        if (!(info->centres[0] > 0 && info->centres[1] > 0 && info->centres[2] > 0)) continue;
        ComPtr<ILongArray> indexes;
        const HRESULT status = ComputeBandIndexes(bands, nullptr, centresOf(*info, 3).get(), nullptr, wellKnownTolerance,
                                                  norvMissingBandFail, nullptr, &indexes);
        if (status == noWavelengths) break;
        if (FAILED(status) || countOf(indexes.get()) < 3) continue;
        indexes->get_Element(0, red);
        indexes->get_Element(1, green);
        indexes->get_Element(2, blue);
        return S_OK;
    }
    return E_FAIL;
}

HRESULT IsEmptyExtent(IEnvelope* extent, int16_t* answer) {
    if (answer) *answer = VARIANT_FALSE;
    if (!extent) return E_INVALIDARG;
    VARIANT_BOOL isEmpty = VARIANT_FALSE;
    RETURN_IF_FAILED(extent->get_IsEmpty(&isEmpty));
    if (isEmpty) return S_OK;
    WKSEnvelope box;
    RETURN_IF_FAILED(extent->QueryWKSEnvelope(&box));
    if (!(box.xmax > box.xmin && box.ymax > box.ymin)) return S_FALSE;
    const auto tester = createObject<IPlaceholderTest>(CLSID_PlaceholderTest);
    if (!tester
        || (tester->Test(box.xmin, box.ymax, nullptr) != S_OK && tester->Test(box.xmax - box.xmin, box.ymax - box.ymin, nullptr) != S_OK))
        return S_FALSE;
    if (answer) *answer = VARIANT_TRUE;
    return S_OK;
}

}
