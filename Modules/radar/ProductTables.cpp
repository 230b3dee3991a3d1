#include "Modules/radar/ProductTables.h"
#include <charconv>
#include <cmath>
#include "objects/xml/XmlParser.h"

inline namespace tessarin {

namespace {

constexpr std::string_view white = " \t\r\n\v\f";

pugi::xml_node childOf(const pugi::xml_node& node, std::string_view name) {
    for (const pugi::xml_node& child : node.children())
        if (name == child.name() || localName(child.name()) == name) return child;
    return {};
}

std::string textOf(const pugi::xml_node& node) {
    if (const pugi::xml_node child = node.first_child(); !child || (!child.next_sibling() && child.type() != pugi::node_element))
        return child.value();
    struct Texts final : pugi::xml_tree_walker {
        bool for_each(pugi::xml_node& part) override {
            if (part.type() == pugi::node_pcdata || part.type() == pugi::node_cdata) (text += text.empty() ? "" : " ") += part.value();
            return true;
        }
        std::string text;
    } texts;
    pugi::xml_node copy = node;
    copy.traverse(texts);
    return std::move(texts.text);
}

bool find(pugi::xml_node node, std::string_view path, std::string& text) {
    const size_t slash = path.rfind('/');
    const std::string lastStep(path.substr(slash + 1));
    if (slash != path.npos) node = FindElement(node, path.substr(0, slash));
    if (lastStep == ".") { text = textOf(node); return bool(node); }
    if (const pugi::xml_node child = lastStep[0] == '@' ? pugi::xml_node() : childOf(node, lastStep)) { text = textOf(child); return true; }
    const pugi::xml_attribute attribute = node.attribute(lastStep.c_str() + (lastStep[0] == '@'));
    text = attribute.value(); return bool(attribute);
}

double numberOf(std::string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of(white), text.size()));
    if (text.starts_with('+')) text.remove_prefix(1);
    double value = NAN;
    return std::from_chars(text.data(), text.data() + text.size(), value).ec == std::errc() ? value : NAN;
}

std::vector<RecordMember> parseMembers(std::string_view& text) {
    std::vector<RecordMember> members;
    const auto word = [&](std::string_view ends) {
        const std::string_view found = text.substr(0, text.find_first_of(ends));
        text.remove_prefix(found.size());
        return std::string(found);
    };
    while (!text.empty()) {
        const char first = text[0];
        if (first == ' ' || first == '}' || first == ']') {
            text.remove_prefix(1);
            if (first != ' ') break;
            continue;
        }
        RecordMember member;
        if (first == '#' || first == '%') {
            member.kind = first == '#' ? RecordMember::Integer : RecordMember::Number;
            text.remove_prefix(1);
        }
        member.path = member.name = word(" ={}[]");
        if (text.starts_with('=')) text.remove_prefix(1), member.path = word(" {}[]");
        if (text.starts_with('{') || text.starts_with('[')) {
            member.kind = text[0] == '{' ? RecordMember::Record : RecordMember::List;
            text.remove_prefix(1);
            if (member.kind == RecordMember::List) member.element = word(" ]");
            member.members = parseMembers(text);
        }
        members.push_back(std::move(member));
    }
    return members;
}

std::vector<RadarRecord> makeRecords(const pugi::xml_node& list, std::string_view element, const std::vector<RecordMember>& members) {
    std::vector<RadarRecord> records;
    for (const pugi::xml_node& child : list.children())
        if (localName(child.name()) == element) records.push_back(MakeRecord(child, members));
    return records;
}

void setJSON(RadarSupportData& data, const wchar_t* name, const String& text) {
    if (FAILED(data.SetJSON(name, text))) throw ComError(RASTER_E_OPEN);
}

}

std::vector<RecordMember> ParseMembers(std::string_view text) { return parseMembers(text); }

RadarRecord MakeRecord(const pugi::xml_node& node, const std::vector<RecordMember>& members) {
    RadarRecord record;
    for (const RecordMember& member : members) {
        const char* const name = member.name.c_str();
        if (member.kind == RecordMember::Record || member.kind == RecordMember::List) {
            const pugi::xml_node inner = FindElement(node, member.path);
            if (!inner) continue;
            if (member.kind == RecordMember::Record) record.Record(name, MakeRecord(inner, member.members));
            else record.List(name, makeRecords(inner, member.element, member.members));
            continue;
        }
        std::string text;
        if (!find(node, member.path, text)) continue;
        if (member.kind == RecordMember::Text) record.Text(name, text);
        else if (const double value = numberOf(text); member.kind == RecordMember::Number) record.Number(name, value);
        else if (std::abs(value) <= INT32_MAX) record.Integer(name, int64_t(value));
        else throw ComError(RASTER_E_OPEN);
    }
    return record;
}

void WriteText(RadarSupportData& data, const std::wstring& name, RadarProperty::Form form, const std::string& text) {
    std::string newText = text;
    if (form == RadarProperty::First) {
        newText.erase(0, newText.find_first_not_of(white));
        newText.erase(std::min(newText.find_first_of(white), newText.size()));
    }
    else if (form == RadarProperty::Whole) {
        if (const double value = numberOf(text); std::abs(value) < 9e15 && text.find_first_of(".eE") != text.npos)
            newText = std::to_string(int64_t(value));
    }
    else if (form == RadarProperty::Flag) {
        const String flag = String(text.c_str()).Trim().MakeLower();
        newText = flag == L"1" || flag == L"true" ? "true" : flag == L"0" || flag == L"false" ? "false" : text;
    }
    data.SetText(name.c_str(), String(newText.c_str()));
}

void WriteRecords(RadarSupportData& data, const std::wstring& name, const pugi::xml_node& list, const char* element, const char* members) {
    if (list) setJSON(data, name.c_str(), RadarRecord::JSON(makeRecords(list, element, ParseMembers(members))));
}

void WriteProperties(RadarSupportData& data, const pugi::xml_node& root, std::span<const RadarProperty> properties) {
    for (const RadarProperty& property : properties) {
        const std::string_view path = property.path;
        if (property.form == RadarProperty::Records || property.form == RadarProperty::Repeated) {
            const size_t slash = path.rfind('/');
            const pugi::xml_node list = slash == path.npos ? root : FindElement(root, path.substr(0, slash));
            const std::string element(path.substr(slash + 1));
            if (property.form == RadarProperty::Records || childOf(list, element))
                WriteRecords(data, property.name, list, element.c_str(), property.members);
            continue;
        }
        if (property.form == RadarProperty::Record) {
            if (const pugi::xml_node node = FindElement(root, path))
                setJSON(data, property.name, MakeRecord(node, ParseMembers(property.members)).JSON());
            continue;
        }
        if (std::string text; find(root, path, text)) WriteText(data, property.name, property.form, text);
    }
}

pugi::xml_node FindElement(pugi::xml_node node, std::string_view path) {
    while (node && !path.empty()) {
        const std::string_view step = path.substr(0, path.find('/'));
        path.remove_prefix(std::min(step.size() + 1, path.size()));
        if (step != ".") node = childOf(node, step);
    }
    return node;
}

std::string TextAt(const pugi::xml_node& node, std::string_view path) {
    std::string text;
    find(node, path, text);
    return String(text.c_str()).Trim().ToUtf8();
}

size_t CountItems(std::string_view text) {
    size_t count = 0;
    for (size_t at = text.find_first_not_of(white); at != text.npos; at = text.find_first_not_of(white, text.find_first_of(white, at)))
        ++count;
    return count;
}

}
