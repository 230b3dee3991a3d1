#pragma once
#include <utility>
#include <vector>
#include "com/types.h"
#include "halvex/String.h"

class XmlNode {                                                             // a light handle into its document; an empty one is false
public:
    explicit operator bool() const;
    String Name() const;                                                    // qualified, as written: "Camera:PrincipalPoint"
    String Text() const;                                                    // everything below: pieces trimmed, joined by one blank
    String Attribute(const wchar_t* name) const;                            // empty when missing
    std::vector<std::pair<String, String>> Attributes() const;              // in order, namespace declarations included
    std::vector<XmlNode> Children() const;                                  // elements, in order
    std::vector<XmlNode> Select(const wchar_t* path) const;                 // XPath; prefixes match as they are written
};
class XmlDocument {
public:
    bool Load(const String& text);                                          // false on a parse error, the document is then empty
    bool LoadFile(const String& path);
    XmlNode Root() const;
    std::vector<XmlNode> Select(const wchar_t* path) const;                 // "/x:xmpmeta/rdf:RDF/rdf:Description"
};
