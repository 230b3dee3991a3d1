/*
 * Keeps a metadata document as an XML tree and gives access to its elements by paths such as
 * a/b[1]/c[@k='v']. split turns a path into Steps, and follow walks them down from the root,
 * creating missing elements on request; find joins the two for reading. Calls that return or
 * compare whole lists first copy paths and texts into an ordinary PropertySet, through collect and
 * asPropertySet. Load and save exchange the tree as text, and a tree is replaced only by one that
 * parsed completely.
 */
#include <charconv>
#include <unordered_map>
#include "halvex/text.h"
#include "objects/metadata/metadata.h"
#include "objects/property/ValueObject.h"
#include "objects/property/propertySet.h"
#include "objects/xml/XmlParser.h"

inline namespace tessarin {

namespace {

// Comments and processing instructions survive loading and saving. Text of white space alone is
// kept only if it is the single child of its element, so indentation is dropped. The XML
// declaration is not kept either, so SaveMetadataDocument writes one.
constexpr unsigned parseOptions = pugi::parse_default | pugi::parse_comments | pugi::parse_pi | pugi::parse_ws_pcdata_single;
// Limits the index in a path, because follow creates all earlier siblings too: without a limit,
// one short path could fill the memory.
constexpr int32_t maxSiblings = 100000;

// One step of a path: an element name, and which of the elements with that name is meant.
struct Step {
    std::string name, attribute, value;   // [@attribute='value']
    int32_t index = -1;                   // [index]

    // A step has an index or an attribute condition, not both: "band[2]" gives the index 2, and
    // "item[@id='7']" gives the attribute id and the value 7.
    static bool parse(std::string_view text, Step& step) {
        const size_t bracket = text.find('[');
        step.name = text.substr(0, bracket);
        if (!isXmlName(step.name)) return false;
        if (bracket == std::string_view::npos) return true;
        if (text.back() != ']') return false;
        const std::string_view predicate = text.substr(bracket + 1, text.size() - bracket - 2);
        if (predicate.empty() || predicate[0] != '@') {
            // The end must be reached, which refuses "1x". from_chars accepts a minus sign, hence
            // the test for negative values.
            const auto [end, error] = std::from_chars(predicate.data(), predicate.data() + predicate.size(), step.index);
            return error == std::errc() && end == predicate.data() + predicate.size() && step.index >= 0 && step.index < maxSiblings;
        }
        const size_t equals = predicate.find('=');
        // At least "=" and two quotes must follow the attribute name. This also keeps the length
        // calculated for the value from wrapping below zero: "@a=''" has 5 characters, and gives 5
        // - 2 - 3 = 0.
        if (equals == std::string_view::npos || predicate.size() < equals + 3) return false;
        step.attribute = predicate.substr(1, equals - 1);
        const char quote = predicate[equals + 1];
        step.value = predicate.substr(equals + 2, predicate.size() - equals - 3);
        return isXmlName(step.attribute) && (quote == '\'' || quote == '"') && predicate.back() == quote;
    }
    // pugixml returns an empty value for a missing attribute, so [@a=''] also matches elements
    // without that attribute.
    bool matches(const pugi::xml_node& element) const { return attribute.empty() || element.attribute(attribute.c_str()).value() == value; }
};

class XmlPropertySet final : public PersistentObject<XmlPropertySet, IPropertySet, IXmlPropertySet, IXmlPathReader> {
public:
    static constexpr GUID classId = CLSID_XmlPropertySet;

    XmlPropertySet() : document(std::make_shared<pugi::xml_document>()) { document->append_child("metadata"); }
    // Copies the tree itself; copying the pointer would let changes to one object show in the
    // other.
    XmlPropertySet(const XmlPropertySet& other) : PersistentObject(), document(std::make_shared<pugi::xml_document>()) {
        document->reset(*other.document);
    }
    XmlPropertySet& operator=(XmlPropertySet&&) = default;
    bool equals(const XmlPropertySet& other) const { return treeText(*document) == treeText(*other.document); }

    HRESULT load(IStream* stream) {
        String text;
        RETURN_IF_FAILED(HxStreamRead(stream, text));
        return parse(text);
    }
    HRESULT save(IStream* stream) const { return HxStreamWrite(stream, text()); }
    HRESULT parse(const String& text) {
        // The current document stays untouched if the new text cannot be parsed.
        const auto newDocument = parseXml(static_cast<const wchar_t*>(text), parseOptions);
        if (!newDocument) return E_FAIL;
        document = newDocument;
        return S_OK;
    }
    String text() const { return String816(std::string_view(treeText(*document))); }

    // Names are the paths of all elements that contain text.
    HRESULT get_Count(int32_t* count) override {
        if (!count) return E_POINTER;
        return guarded([&] { *count = int32_t(collect().size()); });
    }
    HRESULT GetProperty(BSTR path, VARIANT* value) override {
        if (!value) return E_POINTER;
        VariantInit(value);
        return guarded([&]() -> HRESULT {
            // A malformed path fails like a missing element. An element without text succeeds with
            // an empty string.
            const pugi::xml_node element = find(path);
            if (!element) return E_FAIL;
            *value = Variant(static_cast<const wchar_t*>(fromXml(element.text().get()))).Detach();
            return S_OK;
        });
    }
    HRESULT GetProperties(VARIANT names, VARIANT* values) override {
        if (!values) return E_POINTER;
        return asPropertySet([&](IPropertySet* set) { return set->GetProperties(names, values); });
    }
    HRESULT GetAllProperties(VARIANT* names, VARIANT* values) override {
        return asPropertySet([&](IPropertySet* set) { return set->GetAllProperties(names, values); });
    }
    HRESULT SetProperty(BSTR path, VARIANT value) override { return SetText(path, value, 0, 0, VARIANT_TRUE); }
    HRESULT SetProperties(VARIANT names, VARIANT values) override {
        ComPtr<IPropertySet> set;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_PropertySet, set));
        // The temporary set takes the two lists first, so if it refuses them the document is
        // unchanged. A failure in the loop below leaves the earlier paths written.
        RETURN_IF_FAILED(set->SetProperties(names, values));
        return guarded([&]() -> HRESULT {
            std::vector<String> paths;
            RETURN_IF_FAILED(takeArray(ownedValue(names), paths));
            for (const String& path : paths) {
                Variant value;
                RETURN_IF_FAILED(set->GetProperty(BString(path), value.Out()));
                RETURN_IF_FAILED(SetProperty(BString(path), value));
            }
            return S_OK;
        });
    }
    using PersistentObject::IsEqual;
    HRESULT IsEqual(IPropertySet* other, VARIANT_BOOL* equal) override {
        RETURN_IF_FAILED(answer(VARIANT_FALSE, equal));
        if (!other) return S_OK;
        // Two objects of this class are compared as whole trees, attributes included. Any other
        // property set is compared by paths and texts only.
        if (const auto* otherSet = dynamic_cast<XmlPropertySet*>(other))
            return guarded([&] { *equal = equals(*otherSet) ? VARIANT_TRUE : VARIANT_FALSE; });
        return asPropertySet([&](IPropertySet* set) { return set->IsEqual(other, equal); });
    }
    HRESULT RemoveProperty(BSTR path) override {
        return guarded([&] {
            const pugi::xml_node element = find(path);
            // The root cannot be removed, since every path starts from it. A missing element or
            // malformed path also gives S_FALSE.
            return element && element != root() && element.parent().remove_child(element) ? S_OK : S_FALSE;
        });
    }

    HRESULT CountElements(BSTR path, int32_t* count) override {
        RETURN_IF_FAILED(answer(0, count));
        return guarded([&]() -> HRESULT {
            std::vector<Step> steps;
            if (!split(path, steps)) return E_INVALIDARG;
            if (steps.empty()) { *count = 1; return S_OK; }
            // follow returns a single element, so the last step is taken off and its matches are
            // counted below the parent. With an index the result is 1 or 0: for three b elements,
            // b[1] gives 1 and b[3] gives 0.
            const Step leaf = steps.back();
            steps.pop_back();
            int32_t matchCount = 0;
            for (const pugi::xml_node& element : follow(steps, false).children(leaf.name.c_str())) matchCount += leaf.matches(element);
            *count = leaf.index < 0 ? matchCount : leaf.index < matchCount;
            return S_OK;
        });
    }
    HRESULT SetText(BSTR path, VARIANT value, int32_t, int32_t, VARIANT_BOOL create) override {
        return guarded([&]() -> HRESULT {
            std::vector<Step> steps;
            Variant text;
            if (!split(path, steps)) return E_INVALIDARG;
            // Converted before follow, so a value that cannot become text leaves no new empty
            // elements behind.
            RETURN_IF_FAILED(VariantChangeTypeEx(&text, &value, LOCALE_USER_DEFAULT, 0, VT_BSTR));
            const pugi::xml_node element = follow(steps, create != 0);
            if (!element) return S_FALSE;
            // Replaces only the text; child elements stay.
            element.text() = xmlName(text.bstrVal).c_str();
            return S_OK;
        });
    }
    HRESULT get_KeepsToItself(VARIANT_BOOL* keeps) override { return answer(VARIANT_FALSE, keeps); }
    HRESULT SetAttribute(BSTR path, BSTR name, VARIANT value, int32_t mode) override {
        return guarded([&]() -> HRESULT {
            std::vector<Step> steps;
            Variant text;
            const std::string attributeName = xmlName(name);
            if (!split(path, steps) || !isXmlName(attributeName)) return E_INVALIDARG;
            RETURN_IF_FAILED(VariantChangeTypeEx(&text, &value, LOCALE_USER_DEFAULT, 0, VT_BSTR));
            pugi::xml_node element;
            // Adds a new last sibling even if a matching element exists. Only the name of the last
            // step is used, not its index or condition. Other modes, and an empty path, take the
            // element that follow finds or creates.
            if (mode == appendMode && !steps.empty()) {
                const std::string elementName = steps.back().name;
                steps.pop_back();
                element = follow(steps, true).append_child(elementName.c_str());
            }
            else element = follow(steps, true);
            if (!element) return E_INVALIDARG;
            pugi::xml_attribute attribute = element.attribute(attributeName.c_str());
            if (!attribute) attribute = element.append_attribute(attributeName.c_str());
            attribute = xmlName(text.bstrVal).c_str();
            return S_OK;
        });
    }
    HRESULT GetText(BSTR path, BSTR* text) override {
        if (!text) return E_POINTER;
        *text = nullptr;
        // A missing element reads as empty text here, unlike in GetProperty; CountElements can
        // tell the two apart.
        return guarded([&] {
            *text = fromXml(find(path).text().get()).ToBSTR();
            if (!*text) throw std::bad_alloc();
        });
    }

private:
    static constexpr int32_t appendMode = 3;

    pugi::xml_node root() const { return document->document_element(); }

    // False for a malformed path. A path that begins with "/" must begin with this document's root.
    bool split(const wchar_t* path, std::vector<Step>& steps) const {
        const std::string text = xmlName(path);
        // No steps means the root itself.
        if (text.empty()) return true;
        const bool isAbsolute = text[0] == '/';
        size_t start = isAbsolute;
        bool inBrackets = false;
        char quote = 0;
        for (size_t i = start; i <= text.size(); ++i) {
            // A slash is assumed after the end, so the last step is handled like the others.
            const char character = i < text.size() ? text[i] : '/';
            // Must come first: inside quotes, brackets and slashes are plain text, so
            // "a[@p='x/y']/b" has two steps. A quote still open at the end makes the path
            // malformed.
            if (quote) { if (character == quote && i < text.size()) quote = 0; else if (i == text.size()) return false; continue; }
            if (inBrackets && (character == '\'' || character == '"')) quote = character;
            else if (character == '[') inBrackets = true;
            else if (character == ']') inBrackets = false;
            else if (character == '/' && !inBrackets) {
                if (!Step::parse(std::string_view(text).substr(start, i - start), steps.emplace_back())) return false;
                start = i + 1;
            }
        }
        // With a bracket still open, the assumed slash did not end the last step, so that step was
        // never parsed. The depth limit also bounds the recursion in collect.
        if (inBrackets || steps.size() > maxXmlDepth) return false;
        if (isAbsolute) {
            // There is at least one step here, since the assumed slash adds one. In a new document
            // "/metadata/a" and "a" mean the same element, but "metadata/a" looks for a metadata
            // element below the root.
            if (steps.front().name != root().name()) return false;
            steps.erase(steps.begin());
        }
        return true;
    }
    pugi::xml_node follow(const std::vector<Step>& steps, bool create) const {
        pugi::xml_node element = root();
        for (const Step& step : steps) {
            pugi::xml_node found;
            // Counts only children that match the step, and goes on counting while missing ones
            // are created.
            int32_t position = 0;
            for (const pugi::xml_node& child : element.children(step.name.c_str()))
                if (step.matches(child) && (step.index < 0 || position++ == step.index)) { found = child; break; }
            if (!found && !create) return found;
            // With one band present, band[2] arrives here with position 1: the first new element
            // takes position 1, the second takes 2 and is the result.
            while (!found) {   // creates earlier siblings first
                pugi::xml_node newElement = element.append_child(step.name.c_str());
                // Lets the same path find this element next time instead of adding another.
                if (!step.attribute.empty()) newElement.append_attribute(step.attribute.c_str()) = step.value.c_str();
                if (step.index < 0 || position++ == step.index) found = newElement;
            }
            element = found;
        }
        return element;
    }
    pugi::xml_node find(const wchar_t* path) const {
        std::vector<Step> steps;
        return split(path, steps) ? follow(steps, false) : pugi::xml_node();
    }

    using Texts = std::vector<std::pair<std::string, std::string>>;   // path, text
    Texts collect() const {
        Texts texts;
        collect(root(), "", texts);
        return texts;
    }
    // Visits parents before children. Two b elements below a give "a/b" and "a/b[1]", and split
    // and follow lead each path back to its element, since a step without an index takes the first
    // match.
    static void collect(const pugi::xml_node& parent, const std::string& prefix, Texts& texts) {
        std::unordered_map<std::string, int32_t> counts;
        for (const pugi::xml_node& element : parent.children()) {
            if (element.type() != pugi::node_element) continue;
            std::string path = prefix + element.name();
            // Counted before the text is tested, because elements without text also take up a
            // position in follow.
            if (const int32_t index = counts[element.name()]++; index > 0) path += '[' + std::to_string(index) + ']';
            if (*element.text().get()) texts.emplace_back(path, element.text().get());
            collect(element, path + '/', texts);
        }
    }
    // The action works on a copy built for this call, so changes it made there would not reach the
    // document.
    template <class Action> HRESULT asPropertySet(Action&& action) const {
        return guarded([&]() -> HRESULT {
            ComPtr<IPropertySet> set;
            RETURN_IF_FAILED(HxCreateInstance(CLSID_PropertySet, set));
            for (const auto& [path, text] : collect())
                RETURN_IF_FAILED(
                    set->SetProperty(BString(fromXml(path.c_str())), Variant(static_cast<const wchar_t*>(fromXml(text.c_str())))));
            return action(set.get());
        });
    }

    std::shared_ptr<pugi::xml_document> document;
};

const RegisterClass<XmlPropertySet> registration{CLSID_XmlPropertySet, L"XmlPropertySet"};

}

HRESULT LoadMetadataDocument(const String& xml, IPropertySet** document) {
    RETURN_IF_FAILED(answer(nullptr, document));
    return guarded([&]() -> HRESULT {
        const auto newDocument = makeObject<XmlPropertySet>();
        RETURN_IF_FAILED(newDocument->parse(xml));
        *document = ComPtr<IPropertySet>(newDocument).detach();
        return S_OK;
    });
}

HRESULT SaveMetadataDocument(IPropertySet* document, String& xml) {
    // Accepts only documents of this class; null and other property sets give E_INVALIDARG.
    const auto* document2 = dynamic_cast<XmlPropertySet*>(document);
    return document2 ? guarded([&] { xml = L"<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n" + document2->text(); }) : E_INVALIDARG;
}

}
