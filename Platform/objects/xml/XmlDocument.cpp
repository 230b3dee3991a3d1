/*
 * Wraps pugixml trees for reading, so that callers deal only with strings and light node handles.
 * A handle is a bare pointer that nodeOf turns back into a pugixml node for the call; the document
 * object shares ownership of the tree that the parser made. Names and paths are converted to UTF-8
 * on the way in, and results are converted back on the way out.
 */
#include "objects/xml/XmlDocument.h"
#include "halvex/text.h"
#include "objects/xml/XmlParser.h"

inline namespace tessarin {

namespace {

pugi::xml_node nodeOf(void* node) { return pugi::xml_node(static_cast<pugi::xml_node_struct*>(node)); }

void collectText(const pugi::xml_node& node, String& text) {   // the depth is limited by the parser
    if (node.type() == pugi::node_pcdata || node.type() == pugi::node_cdata) {
        // Whitespace between elements trims to nothing and is skipped, so it adds no extra spaces:
        // "<a> x <b>y</b> </a>" gives "x y".
        const String piece = fromXml(node.value()).Trim();
        if (piece.IsEmpty()) return;
        if (!text.IsEmpty()) text += L' ';
        text += piece;
    }
    for (const pugi::xml_node& child : node.children()) collectText(child, text);
}

std::vector<XmlNode> select(const pugi::xml_node& node, const wchar_t* path) {
    std::vector<XmlNode> found;
    if (!node || !path) return found;
    try {
        // A path may also match attributes or text nodes; these are left out, because a handle
        // stands for an element here.
        for (const pugi::xpath_node& match : node.select_nodes(xmlName(path).c_str()))
            if (match.node().type() == pugi::node_element) found.emplace_back(match.node().internal_object());
    }
    catch (const pugi::xpath_exception&) {}
    return found;
}

}

String XmlNode::Name() const { return fromXml(nodeOf(node).name()); }
String XmlNode::Text() const {
    String text = L"";
    collectText(nodeOf(node), text);
    return text;
}
String XmlNode::Attribute(const wchar_t* name) const { return fromXml(nodeOf(node).attribute(xmlName(name).c_str()).value()); }
std::vector<std::pair<String, String>> XmlNode::Attributes() const {
    std::vector<std::pair<String, String>> result;
    for (const pugi::xml_attribute& attribute : nodeOf(node).attributes())
        result.emplace_back(fromXml(attribute.name()), fromXml(attribute.value()));
    return result;
}
std::vector<XmlNode> XmlNode::Children() const {
    std::vector<XmlNode> elements;
    for (const pugi::xml_node& child : nodeOf(node).children())
        if (child.type() == pugi::node_element) elements.emplace_back(child.internal_object());
    return elements;
}
std::vector<XmlNode> XmlNode::Select(const wchar_t* path) const { return select(nodeOf(node), path); }

bool XmlDocument::Load(const String& text) {
    document = parseXml(static_cast<const wchar_t*>(text));
    return document != nullptr;
}
bool XmlDocument::LoadFile(const String& path) {
    std::string bytes;
    // A file that cannot be read also drops the document loaded before, so old content is not
    // taken for the new.
    document = readWholeFile(path, bytes) ? parseXml(bytes) : nullptr;
    return document != nullptr;
}
XmlNode XmlDocument::Root() const {
    // The pointer was stored as void from a shared pointer to pugi::xml_document, so this cast
    // gives back the original type, and the tree is still destroyed properly.
    return document ? XmlNode(static_cast<const pugi::xml_document*>(document.get())->document_element().internal_object()) : XmlNode();
}
std::vector<XmlNode> XmlDocument::Select(const wchar_t* path) const {
    return document ? select(*static_cast<const pugi::xml_document*>(document.get()), path) : std::vector<XmlNode>();
}

}
