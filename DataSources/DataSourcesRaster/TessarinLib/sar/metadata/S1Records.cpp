/*
 * Fills Sentinel-1 records from texts of blank-separated words, and an orbit's state vector from a
 * JSON object. The text constructors split first, check the number of words, and return early when
 * it doesn't fit, leaving the remaining fields as they were initialised.
 */
#include "frame/Conversions.h"
#include "sar/foundation/SARUtilString.h"
#include "sar/metadata/S1GeneralAnnotation.h"

inline namespace tessarin {

namespace MetadataUtil {

namespace {

using Items = std::vector<std::string>;

Items split(const std::string& text) {
    Items items;
    SARUtilString::Tokenize(" ", text.c_str(), items);
    return items;
}

std::string join(Items::const_iterator first, Items::const_iterator last) {
    std::string text;
    for (auto item = first; item != last; ++item) text += (item == first ? "" : " ") + *item;
    return text;
}

double toNumber(const std::string& text) { return ToDouble(String(text.c_str())); }
bool isTrue(const std::string& text) { return SARUtilString::Compare(true, text.c_str(), "true") == 0; }

}

// One part may itself contain blanks, so fields are counted from both ends. In "256 a b c d 5" the
// noise format is "b c", the calibration format "d" and the rate 5.
S1DataFormat::S1DataFormat(const std::string& text) {
    const Items items = split(text);
    if (items.size() < 5 || !SARUtilString::ToInteger(items[0].c_str(), BaqBlockLength_)) return;
    EchoFormat_ = items[1];
    NoiseFormat_ = join(items.begin() + 2, items.end() - 2);
    CalibrationFormat_ = items.end()[-2];
    MeanBitRate_ = toNumber(items.back());
}

S1PointingStatusList::S1PointingStatusList(const std::string& text) {
    const Items items = split(text);
    // Five words leave at least one for the mode, between the time and the three flags.
    if (items.size() < 5) return;
    AzimuthTime_ = items[0];
    AOCSOpMode_ = join(items.begin() + 1, items.end() - 3);
    RollErrorFlag_ = isTrue(items.end()[-3]);
    PitchErrorFlat_ = isTrue(items.end()[-2]);
    YawErrorFlag_ = isTrue(items.back());
}

S1RangeDecimation::S1RangeDecimation(const std::string& text) {
    const Items items = split(text);
    if (items.size() != 3) return;
    DecimationFilterBandwidth_ = toNumber(items[0]);
    SamplingFrequencyAfterDecimation_ = toNumber(items[1]);
    SARUtilString::ToInteger(items[2].c_str(), FilterLength_);
}

S1Sw::S1Sw(std::pair<std::string, std::string> timeAndValue)
    : Value_(toNumber(timeAndValue.second)), AzimuthTime_(std::move(timeAndValue.first)) {}

Owned<std::vector<const S1Sw*>> S1DownlinkValues::readWindows(const wchar_t* key) {
    const Items items = split(read<std::string>(key, Optional));
    Owned<std::vector<const S1Sw*>> windows;
    windows.edit().reserve(items.size() / 2);
    // An odd number of words can't be paired, so the loop never starts and the list stays empty.
    for (size_t i = 0; items.size() % 2 == 0 && i < items.size(); i += 2) windows.edit().push_back(new S1Sw({items[i], items[i + 1]}));
    return windows;
}

HRESULT S1Orbit::Init(IJSONObjectEx* object) {
    if (!object) return E_FAIL;
    std::string text;
    int16_t found = 0;
    if (SUCCEEDED(TryGetValueFromString(object, L"time", text, found))) setTime(text);
    for (const wchar_t* name : {L"position", L"velocity"}) {
        ComPtr<IJSONObjectEx> vector;
        TryGetJSONObject(object, name, &vector, found);
        double* value = axesOf(name);
        // The pointer advances even if an axis can't be read, so a missing y doesn't shift z into
        // its place.
        for (const wchar_t* axis : {L"x", L"y", L"z"}) TryGetValueFromString(vector.get(), axis, *value++, found);
    }
    return S_OK;
}

}

}
