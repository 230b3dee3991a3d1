#pragma once
#include <memory>
#include <utility>
#include <vector>
#include "com/types.h"
#include "halvex/String.h"

inline namespace tessarin {

// A node of a document; an empty one is false. It is cheap to copy, and needs its document.
class XmlNode {
public:
    XmlNode() = default;
    explicit XmlNode(void* node) : node(node) {}
    explicit operator bool() const { return node != nullptr; }
    String Name() const;                                                    // with its prefix, as it is written: "Camera:PrincipalPoint"
    // of everything below: the pieces are trimmed and joined by blanks
    String Text() const;
    String Attribute(const wchar_t* name) const;                            // empty when missing
    std::vector<std::pair<String, String>> Attributes() const;              // in order, those that declare namespaces included
    std::vector<XmlNode> Children() const;                                  // elements, in order
    // XPath. Prefixes match as they are written; a malformed path finds nothing.
    std::vector<XmlNode> Select(const wchar_t* path) const;
private:
    void* node = nullptr;
};
// An XML document. Copies share it.
class XmlDocument {
public:
    bool Load(const String& text);                                          // false for what is no XML; the document is empty then
    bool LoadFile(const String& path);                                      // also "/vsi" paths, and files in any coding
    XmlNode Root() const;
    std::vector<XmlNode> Select(const wchar_t* path) const;                 // "/x:xmpmeta/rdf:RDF/rdf:Description"
private:
    std::shared_ptr<void> document;
};

}
