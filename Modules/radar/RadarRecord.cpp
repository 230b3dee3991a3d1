#include <charconv>
#include <cmath>
#include "Modules/radar/radarProduct.h"

inline namespace tessarin {

namespace {

bool isSpace(char character) { return character == ' ' || (character >= '\t' && character <= '\r'); }

void appendText(std::string& json, std::string_view text) {
    json += '"';
    const size_t start = json.size();
    bool gap = false;
    for (const char character : text) {
        if (isSpace(character)) {
            gap = json.size() > start;
            continue;
        }
        if (std::exchange(gap, false)) json += ' ';
        if (character == '"' || character == '\\') json += '\\', json += character;
        else if (uint8_t(character) >= ' ') json += character;
    }
    json += '"';
}

void appendNumber(std::string& json, double value) {
    if (!std::isfinite(value)) {
        json += "null";
        return;
    }
    char digits[40];
    const std::string_view text(digits,
                                size_t(std::to_chars(digits, std::end(digits), value, std::chars_format::general, 17).ptr - digits));
    json += text;
    if (text.find_first_of(".e") == text.npos) json += ".0";
}

template <class List, class Append> void appendList(std::string& json, const List& values, const Append& append) {
    json += '[';
    for (const auto& value : values) {
        if (json.back() != '[') json += ',';
        append(value);
    }
    json += ']';
}

}

std::string& RadarRecord::member(const char* name) {
    if (!members.empty()) members += ',';
    appendText(members, name);
    return members += ':';
}

RadarRecord& RadarRecord::Text(const char* name, std::string_view value) { appendText(member(name), value); return *this; }
RadarRecord& RadarRecord::Integer(const char* name, int64_t value) { member(name) += std::to_string(value); return *this; }
RadarRecord& RadarRecord::Number(const char* name, double value) { appendNumber(member(name), value); return *this; }
RadarRecord& RadarRecord::Numbers(const char* name, std::span<const double> values) {
    std::string& json = member(name);
    appendList(json, values, [&](double value) { appendNumber(json, value); });
    return *this;
}
RadarRecord& RadarRecord::Record(const char* name, const RadarRecord& value) {
    (member(name) += '{').append(value.members) += '}';
    return *this;
}
RadarRecord& RadarRecord::List(const char* name, const std::vector<RadarRecord>& values) {
    std::string& json = member(name);
    appendList(json, values, [&](const RadarRecord& value) { (json += '{').append(value.members) += '}'; });
    return *this;
}

String RadarRecord::JSON() const { return String(("{" + members + "}").c_str()); }
String RadarRecord::JSON(const std::vector<RadarRecord>& list) {
    std::string json;
    appendList(json, list, [&](const RadarRecord& value) { (json += '{').append(value.members) += '}'; });
    return String(json.c_str());
}

}
