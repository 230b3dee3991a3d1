#pragma once
#include <memory>
#include <utility>
#include <vector>
#include "com/types.h"
#include "halvex/String.h"

inline namespace tessarin {

class XmlNode {                                                             // a light handle into its document; an empty one is false
public:
    XmlNode() = default;
    explicit XmlNode(void* node) : node(node) {}
    explicit operator bool() const { return node != nullptr; }
    String Name() const;                                                    // qualified, as written: "Camera:PrincipalPoint"
    String Text() const;                                                    // everything below: pieces trimmed, joined by one blank
    String Attribute(const wchar_t* name) const;                            // empty when missing
    std::vector<std::pair<String, String>> Attributes() const;              // in order, namespace declarations included
    std::vector<XmlNode> Children() const;                                  // elements, in order
    // XPath; prefixes match as they are written. No elements for a malformed one
    std::vector<XmlNode> Select(const wchar_t* path) const;
private:
    void* node = nullptr;
};
class XmlDocument {                                                         // copies share the document
public:
    bool Load(const String& text);                                          // false on a parse error, the document is then empty
    bool LoadFile(const String& path);                                      // also "/vsi" paths; the coding is told by the file
    XmlNode Root() const;
    std::vector<XmlNode> Select(const wchar_t* path) const;                 // "/x:xmpmeta/rdf:RDF/rdf:Description"
private:
    std::shared_ptr<void> document;
};

}
