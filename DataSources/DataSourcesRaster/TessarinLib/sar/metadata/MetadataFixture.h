// Radar properties in memory, written as JSON: strings, numbers, flags, objects and arrays as in products.
#pragma once
#include <gmock/gmock.h>
#include "Modules/testing/testing.h"
#include "sar/metadata/MetadataNode.h"

inline namespace tessarin {

using namespace testing_support;

inline ComPtr<RadarSupportData> makeProperties(const char* json) {
    auto properties = makeObject<RadarSupportData>();
    check(properties->Load(String(json)));
    return properties;
}

inline ComPtr<IJSONObjectEx> makeJSON(const char* json) {
    const auto object = create<IJSONObjectEx>(CLSID_JSONObject);
    check(object->Parse(BString(String(json))));
    return object;
}

// The values that could not be read, as "key 0, other 1".
inline std::string statusText(const MetadataUtil::MetadataStatus& status) {
    std::string text;
    for (const auto& [key, entry] : status) {
        EXPECT_FALSE(entry.first) << key;
        text += (text.empty() ? "" : ", ") + key + " " + std::to_string(entry.second);
    }
    return text;
}

}
