#pragma once
#include <memory>
#include <utility>
#include <vector>
#include "com/types.h"
#include "halvex/String.h"

inline namespace tessarin {

// A node of a document; false if empty. It is cheap to copy, and valid only as long as its document.
class XmlNode {
public:
    XmlNode() = default;
    explicit XmlNode(void* node) : node(node) {}
    explicit operator bool() const { return node != nullptr; }
    String Name() const;                                                    // with its prefix, as it is written: "Camera:PrincipalPoint"
    // the text of all descendants, each part trimmed, joined by spaces
    String Text() const;
    String Attribute(const wchar_t* name) const;                            // empty when missing
    std::vector<std::pair<String, String>> Attributes() const;              // in order, including namespace declarations
    std::vector<XmlNode> Children() const;                                  // elements, in order
    // XPath. Namespace prefixes are compared literally; a malformed path finds nothing.
    std::vector<XmlNode> Select(const wchar_t* path) const;
private:
    void* node = nullptr;
};
// An XML document. Copies of this object share the document.
class XmlDocument {
public:
    bool Load(const String& text);                                          // false if it is not XML; the document is then empty
    bool LoadFile(const String& path);                                      // also "/vsi" paths, and files in any encoding
    XmlNode Root() const;
    std::vector<XmlNode> Select(const wchar_t* path) const;                 // "/x:xmpmeta/rdf:RDF/rdf:Description"
private:
    std::shared_ptr<void> document;
};

}
