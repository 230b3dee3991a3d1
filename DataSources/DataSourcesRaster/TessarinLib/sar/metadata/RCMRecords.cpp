/*
 * Fills the members of RADARSAT Constellation records that need more than one plain keyed read.
 * The reading methods supply initial values for members while a record is constructed, whereas
 * Init runs from the constructor body of RCMImageAttribute. Outcomes go back through the callbacks
 * as HRESULT and found, so a fallback value doesn't hide what the read reported.
 */
#include "sar/metadata/RCMRecords.h"
#include "frame/Conversions.h"
#include "sar/foundation/SARUtilString.h"

inline namespace tessarin {

namespace MetadataUtil {

// The fallback changes only the text; result and found still tell attempt how the read went.
std::string RCMPerPole::readPole() {
    std::string pole;
    attempt(L"pole", Required, nullptr, [&](auto* from, int16_t& found) {
        const HRESULT result = TryGetValueFromString(from, L"pole", pole, found);
        if (pole.empty()) pole = "All Polarizations";
        return result;
    });
    return pole;
}

RCMGRDBurstMap::Bursts RCMGRDBurstMap::readBursts() {
    Bursts bursts;
    readEach<RCMBurstAttribute>(L"burstAttributes", Required, [&](auto burst) {
        // The pointer is released only after push_back, so if that throws, the smart pointer still
        // frees the burst.
        bursts.edit()[burst->GetBeam()].push_back(burst.get());
        burst.release();
    });
    return bursts;
}

HRESULT RCMImageAttribute::Init(IJSONObjectEx* object) {
    return eachMember(object, [&](const String& member, const Variant& value) -> HRESULT {
        if (value.vt != VT_BSTR || !value.bstrVal) return S_OK;
        const std::string name = member.ToUtf8(), text = SARUtilString::ToString(value.bstrVal);
        const bool isFile = name.starts_with("ipdf"), isMean = name.starts_with("mean");
        std::vector<std::string> parts, numbers;
        if (!isFile && !isMean && !name.starts_with("sigma")) return S_OK;
        // Splits "mean:HH" into "mean" and "HH"; a key without exactly two parts is skipped, not
        // reported as an error.
        if (!SARUtilString::Tokenize(":", name.c_str(), parts) || parts.size() != 2) return S_OK;
        if (isFile) { Ipdf_[parts[1]] = text; return S_OK; }

        if (!SARUtilString::Tokenize(" ", text.c_str(), numbers) && !isMean) return E_INVALIDARG;
        auto& statistics = (isMean ? Mean_ : Sigma_)[parts[1]];
        // Starting from three NaN, "12.5" gives {NaN, NaN, 12.5} and "0.5 0.7" gives {0.5, 0.7,
        // NaN}. Any other count of numbers leaves all three NaN.
        statistics.assign(3, SARSysCnst::DOUBLE_NAN);
        const auto number = [&](size_t i) { return ToDouble(String(numbers[i].c_str())); };
        if (numbers.size() == 1) statistics[2] = number(0);  // of a detected image
        else if (numbers.size() == 2) statistics = {number(0), number(1), SARSysCnst::DOUBLE_NAN};  // of a complex one
        return S_OK;
    });
}

RCMPositioningInformation::Corner RCMPositioningInformation::readCorner(const wchar_t* member, const wchar_t* property) {
    ComPtr<IJSONObjectEx> corner;
    const wchar_t* key = either(member, property);
    attempt(key, Optional, nullptr, [&](auto* from, int16_t& found) {
        const HRESULT result = TryGetJSONObject(from, key, &corner, found);
        // This compares pointers, not text: it holds when either chose the member name, so a
        // missing corner is reported here only for the object form.
        if (from && !corner && key == member) set_status(L"positioningInformation", member, false, 0);
        return result;
    });
    return corner ? new RCMMapTiePoint(corner.get()) : nullptr;
}

Owned<const RCMGeolocationGrid*> RCMGeographicInformation::readGrid() {
    ComPtr<IJSONArray> points;
    // The array is fetched only to test that it exists; RCMGeolocationGrid then reads the same
    // property itself.
    return readArray(L"SAR_Product_GeolocationGridPoints", Optional, points) ? readPart<RCMGeolocationGrid>() : nullptr;
}

}

}
