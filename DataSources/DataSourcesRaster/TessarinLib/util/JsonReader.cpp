/*
 * Wraps a parsed JSON object in getters that return a fallback when the member is missing. All
 * constructors end in the one for BString, which parses the text once. The object is kept even if
 * parsing fails, so isValid is the way to learn of that.
 */
#include "util/JsonReader.h"
#include "frame/Conversions.h"

inline namespace tessarin {

namespace {

// A string_view need not end in a null character, so the key is copied to a std::wstring first.
BString keyOf(std::wstring_view key) { return BString(String(std::wstring(key))); }

// Removes white space at both ends only: " a b \n" becomes "a b". Blank text becomes an empty
// string.
std::wstring trimmed(const std::wstring& text) {
    constexpr const wchar_t* space = L" \t\r\v\n";
    const size_t first = text.find_first_not_of(space);
    return first == text.npos ? std::wstring() : text.substr(first, text.find_last_not_of(space) - first + 1);
}

}

// `valid` is declared before `object` and thus initialised first, so it can be set only in the
// body.
JSON::JSON(const BString& text) : object(createObject<IJSONObject>(CLSID_JSONObject)) { valid = object && SUCCEEDED(object->Parse(text)); }
JSON::JSON(const String& text) : JSON(BString(text)) {}
JSON::JSON(std::string_view text) : JSON(String816(text)) {}

bool JSON::getBool(std::wstring_view key, bool fallback) const {
    VARIANT_BOOL value = VARIANT_FALSE, found = VARIANT_FALSE;
    return object && SUCCEEDED(object->GetBoolean(keyOf(key), &value, &found)) && found ? value != VARIANT_FALSE : fallback;
}

int JSON::getInt(std::wstring_view key, int fallback) const {
    int32_t value = 0;
    VARIANT_BOOL found = VARIANT_FALSE;
    return object && SUCCEEDED(object->GetLong(keyOf(key), &value, &found)) && found ? value : fallback;
}

double JSON::getDouble(std::wstring_view key, double fallback) const {
    // Read as text and then converted. The fallback applies to a missing member, not to text that
    // is no number.
    BString text;
    VARIANT_BOOL found = VARIANT_FALSE;
    return object && SUCCEEDED(object->GetString(keyOf(key), &text, &found)) && found ? ToDouble(String(text)) : fallback;
}

std::wstring JSON::getString(std::wstring_view key, std::wstring fallback) {
    BString text;
    VARIANT_BOOL found = VARIANT_FALSE;
    // A null text gives an empty string, not the fallback. The fallback itself is returned
    // untrimmed.
    return object && SUCCEEDED(object->GetString(keyOf(key), &text, &found)) && found
               ? trimmed(text.IsNull() ? L"" : static_cast<const wchar_t*>(text))
               : fallback;
}

String JSON::getBString(std::wstring_view key, const String& fallback) {
    return String(getString(key, static_cast<const wchar_t*>(fallback)));
}

void JSON::getDoubleList(std::wstring_view key, std::vector<double>& values, size_t position) const {
    ComPtr<IJSONArray> list;
    VARIANT_BOOL found = VARIANT_FALSE;
    int32_t count = 0;
    if (!object || FAILED(object->GetArray(keyOf(key), &list, &found)) || !found || FAILED(list->get_Count(&count))) return;
    // The vector only grows. Three numbers from position 2 on enlarge a vector of one element to
    // five, with zeros in the new places.
    if (values.size() < position + size_t(count)) values.resize(position + size_t(count));
    for (int32_t i = 0; i < count; ++i) {  // an element that is not a number keeps its position
        BString text;
        if (SUCCEEDED(list->GetString(i, &text, &found)) && found) values[position + size_t(i)] = ToDouble(String(text));
    }
}

}
