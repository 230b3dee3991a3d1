// Converts elements of a product's XML files to support data, as specified in tables.
#pragma once
#include <span>
#include <string>
#include <string_view>
#include <vector>
#include <pugixml.hpp>
#include "Modules/radar/radarProduct.h"
#include "objects/radar/supportData.h"

inline namespace tessarin {

// One member of a record. Written as a space-separated list of names:
//     time                              text of the child element or attribute "time"; missing ones are left out
//     time=a/b  value=.  zone=a/@units  text found elsewhere: along a path, of the element itself, of an attribute
//     #count=n  %offset                 as a JSON integer, as a number with a decimal point
//     position{x y z}                   a record
//     bounds=list[item first last]      a list with a record for each "item" in "list"
struct RecordMember {
    enum Kind : uint8_t { Text, Integer, Number, Record, List } kind = Text;
    std::string name, path, element;
    std::vector<RecordMember> members;
};
std::vector<RecordMember> ParseMembers(std::string_view text);
RadarRecord MakeRecord(const pugi::xml_node& node, const std::vector<RecordMember>& members);

struct RadarProperty {
    enum Form : uint8_t {
        Text,      // unchanged
        Whole,     // digits only
        First,     // the first of several numbers
        Flag,      // "true" or "false"
        Record,
        Records,   // the last name of the path repeats in a list element; without the list the property is missing
        Repeated,  // the last name repeats next to other elements; without one the property is missing
    } form;
    const wchar_t* name;
    const char *path, *members = "";
};
void WriteProperties(RadarSupportData& data, const pugi::xml_node& root, std::span<const RadarProperty> properties);
void WriteText(RadarSupportData& data, const std::wstring& name, RadarProperty::Form form, const std::string& text);
void WriteRecords(RadarSupportData& data, const std::wstring& name, const pugi::xml_node& list, const char* element, const char* members);

// By path; namespace prefixes are ignored.
pugi::xml_node FindElement(pugi::xml_node node, std::string_view path);
std::string TextAt(const pugi::xml_node& node, std::string_view path);  // including inner elements, space-separated
size_t CountItems(std::string_view text);  // separated by white space

}
