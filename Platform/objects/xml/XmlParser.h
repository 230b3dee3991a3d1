// Reading and writing of pugixml trees, shared by the folders that keep documents in them.
#pragma once
#include <memory>
#include <string>
#include <pugixml.hpp>
#include "com/nesting.h"
#include "com/types.h"
#include "halvex/String.h"

inline namespace tessarin {

inline constexpr size_t maxXmlDepth = NestingLimit;   // nested elements

// Null for text that is not XML, has no element, or is nested too deeply. Document type definitions and entities are never followed.
// Unless the bytes are Unicode, the XML declaration specifies their encoding.
std::shared_ptr<pugi::xml_document> parseXml(std::string_view bytes, unsigned options = pugi::parse_default);
std::shared_ptr<pugi::xml_document> parseXml(const wchar_t* text, unsigned options = pugi::parse_default);

bool isUtf8(std::string_view bytes);  // ignores the encoding in the declaration, which is outdated in many files

// UTF-8 without declaration; in one line, or indented.
std::string treeText(const pugi::xml_node& tree, const char* indent = nullptr);

bool isXmlName(std::string_view name);   // whether an element or attribute may have this name
std::string xmlName(const wchar_t* name);   // UTF-8
inline String fromXml(const char* text) { return String(text); }
std::string_view localName(std::string_view qualifiedName);   // after the prefix

// Read and write whole files. Reading also accepts "/vsi" paths. An existing file is replaced only when the new one is complete.
bool readWholeFile(const wchar_t* path, std::string& bytes);
HRESULT writeWholeFile(const wchar_t* path, const std::string& bytes);

}
