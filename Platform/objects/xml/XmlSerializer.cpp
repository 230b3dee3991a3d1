#include <cstring>
#include "halvex/text.h"
#include "objects/function/template.h"
#include "objects/property/ValueObject.h"
#include "objects/property/base64.h"
#include "objects/xml/XmlParser.h"
#include "objects/xml/XmlValues.h"
#include "objects/xml/xml.h"

inline namespace tessarin {

namespace {

struct Document {   // shared by the elements of one document
    std::shared_ptr<pugi::xml_document> tree;
    BString nameSpace;
};

HRESULT createByName(const wchar_t* name, ComPtr<IUnknown>& object) {
    GUID clsid{};
    if (!name || !*name || CLSIDFromProgID(name, &clsid) < 0) return REGDB_E_CLASSNOTREG;
    return HxCreateInstance(clsid, object);
}

// Objects without XML persistence are written as a holder.
ComPtr<IUnknown> writableForm(IUnknown* object) {
    if (query<IXMLSerialize>(object)) return object;
    ComPtr<IXMLHolder> holder;
    return HxCreateInstance(CLSID_XMLHolder, holder) >= 0 && holder->put_Object(object) == S_OK ? query<IUnknown>(holder) : nullptr;
}

class SerializeData final : public ComObject<SerializeData, IXMLSerializeData> {
public:
    SerializeData(const Document& document, const pugi::xml_node& element) : document(document), element(element) {
        for (const pugi::xml_node& child : element.children()) if (child.type() == pugi::node_element) children.push_back(child);
    }

    static HRESULT write(const Document& document, pugi::xml_node element, IUnknown* object) {
        if (!object) return S_OK;
        const NestingLevel level;
        if (level.isTooDeep()) return E_FAIL;
        const auto form = writableForm(object);
        if (!form) return E_NOINTERFACE;
        const auto data = makeObject<SerializeData>(document, element);
        RETURN_IF_FAILED(query<IXMLSerialize>(form)->Serialize(data.get()));
        if (!typeOf(element).empty()) return S_OK;
        GUID clsid{};
        const auto persist = query<IPersist>(form);
        const wchar_t* name = persist && persist->GetClassID(&clsid) >= 0 ? ClassName(clsid) : nullptr;
        return name ? data->put_TypeName(const_cast<BSTR>(name)) : E_FAIL;
    }
    // The element's own type takes precedence over typeName.
    static HRESULT read(const Document& document, const pugi::xml_node& element, const wchar_t* typeName, ComPtr<IUnknown>& object) {
        const NestingLevel level;
        if (level.isTooDeep()) return E_FAIL;
        const std::string_view type = typeOf(element);
        if (type.empty() && !element.first_child()) return S_OK;
        const String name = type.empty() ? String(typeName ? typeName : L"") : String816(localName(type));
        ComPtr<IUnknown> newObject;
        RETURN_IF_FAILED(createByName(name.IsEmpty() ? String816(localName(element.name())) : name, newObject));
        const auto content = query<IXMLSerialize>(newObject);
        if (!content) return E_NOINTERFACE;
        RETURN_IF_FAILED(content->Deserialize(makeObject<SerializeData>(document, element).get()));
        object = newObject;
        return S_OK;
    }

    HRESULT put_TypeName(BSTR name) override { return guarded([&] { typeName = xmlName(name); putType(); }); }
    HRESULT put_TypeNamespace(BSTR name) override { return guarded([&] { typeNamespace = xmlName(name); putType(); }); }
    HRESULT get_DocumentNamespace(BSTR* name) override {
        if (!name) return E_POINTER;
        *name = SysAllocString(document.nameSpace);
        return *name ? S_OK : E_OUTOFMEMORY;
    }
    HRESULT AddString(BSTR name, BSTR text) override {
        return add(name, [&](pugi::xml_node child) {
            if (text && *text) child.text() = xmlName(text).c_str();
            return S_OK;
        });
    }
    HRESULT AddValue(BSTR name, VARIANT value) override {
        if (value.vt == VT_UNKNOWN || value.vt == VT_DISPATCH) return AddObject(name, value.punkVal);
        return add(name, [&](pugi::xml_node child) { return writeXmlValue(child, value); });
    }
    HRESULT AddObject(BSTR name, IUnknown* object) override {
        return add(name, [&](pugi::xml_node child) { return write(document, child, object); });
    }

    HRESULT get_Count(int32_t* count) override { return answer(int32_t(children.size()), count); }
    HRESULT Find(BSTR name, int32_t* index) override {
        RETURN_IF_FAILED(answer(-1, index));
        return guarded([&] {
            const std::string elementName = xmlName(name);
            for (size_t i = 0; i < children.size(); ++i)
                if (localName(children[i].name()) == localName(elementName)) { *index = int32_t(i); return; }
        });
    }
    HRESULT GetString(int32_t index, BSTR* text) override {
        if (!text) return E_POINTER;
        *text = nullptr;
        if (!has(index)) return E_INVALIDARG;
        return guarded([&] {
            *text = fromXml(children[index].text().get()).ToBSTR();
            if (!*text) throw std::bad_alloc();
        });
    }
    HRESULT GetValue(int32_t index, VARIANT* value) override {
        if (!value) return E_POINTER;
        VariantInit(value);
        if (!has(index)) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            const pugi::xml_node& child = children[index];
            Variant childValue;
            const HRESULT result = readXmlValue(child, childValue);
            if (result < 0) return result;
            if (result == S_FALSE) {
                const bool isObject = !typeOf(child).empty() || std::any_of(child.begin(), child.end(), [](const auto& node) {
                    return node.type() == pugi::node_element;
                });
                ComPtr<IUnknown> object;
                if (isObject || !child.first_child()) {
                    RETURN_IF_FAILED(SerializeData::read(document, child, nullptr, object));
                    childValue = Variant(object);
                }
                else childValue = Variant(static_cast<const wchar_t*>(fromXml(child.text().get())));
            }
            *value = childValue.Detach();
            return S_OK;
        });
    }
    HRESULT GetObject(int32_t index, BSTR type, BSTR, IUnknown** object) override {
        RETURN_IF_FAILED(answer(nullptr, object));
        if (!has(index)) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            ComPtr<IUnknown> newObject;
            RETURN_IF_FAILED(SerializeData::read(document, children[index], type, newObject));
            *object = newObject.detach();
            return S_OK;
        });
    }

private:
    class NestingLevel {
    public:
        NestingLevel() { objects = depth++ == 0 ? 1 : objects + 1; }
        ~NestingLevel() { --depth; }
        bool isTooDeep() const { return depth > int(maxXmlDepth) || objects > maxObjects; }
    private:
        static constexpr int maxObjects = 200000;  // XML has no references: lists that hold the next one twice are practically endless
        static inline thread_local int depth = 0, objects = 0;
    };

    template <class Fill> HRESULT add(BSTR name, Fill&& fill) {
        return guarded([&]() -> HRESULT {
            const std::string tag = xmlName(name);
            if (!isXmlName(tag)) return E_INVALIDARG;
            const pugi::xml_node child = element.append_child(tag.c_str());
            const HRESULT result = fill(child);
            if (result < 0) element.remove_child(child);
            else children.push_back(child);
            return result;
        });
    }
    void putType() {
        if (typeName.empty()) return;
        const bool isForeign = !typeNamespace.empty() && typeNamespace != xmlName(document.nameSpace);
        if (isForeign) attribute("xmlns:type") = typeNamespace.c_str();
        attribute("xsi:type") = ((isForeign ? "type:" : "norv:") + typeName).c_str();
    }
    pugi::xml_attribute attribute(const char* name) {
        const pugi::xml_attribute found = element.attribute(name);
        return found ? found : element.append_attribute(name);
    }
    bool has(int32_t index) const { return index >= 0 && size_t(index) < children.size(); }

    Document document;
    pugi::xml_node element;
    std::vector<pugi::xml_node> children;
    std::string typeName, typeNamespace;
};

class XmlWriter final : public ComObject<XmlWriter, IXMLWriter> {
public:
    HRESULT put_Stream(IStream* newStream) override { stream = newStream; return S_OK; }
    HRESULT put_Header(VARIANT_BOOL write) override { hasHeader = write != 0; return S_OK; }
    ComPtr<IStream> stream;
    bool hasHeader = true;
};

class XmlReader final : public ComObject<XmlReader, IXMLReader> {
public:
    HRESULT put_Stream(IStream* newStream) override { stream = newStream; return S_OK; }
    ComPtr<IStream> stream;
};

class XmlSerializer final : public ComObject<XmlSerializer, IXMLSerializer, IXMLSerializerOption> {
public:
    HRESULT WriteObject(IXMLWriter* writer, IPropertySet*, BSTR elementName, BSTR documentNamespace, IUnknown* object) override {
        const XmlWriter* target = dynamic_cast<XmlWriter*>(writer);
        if (!target || !object || !elementName || !*elementName) return E_INVALIDARG;
        if (!target->stream) return E_UNEXPECTED;
        return guarded([&]() -> HRESULT {
            const Document document{std::make_shared<pugi::xml_document>(),
                                    BString(documentNamespace && *documentNamespace ? documentNamespace : c_bstr_xml_ns_norv)};
            pugi::xml_node root = document.tree->append_child(xmlName(elementName).c_str());
            root.append_attribute("xmlns:xsi") = "http://www.w3.org/2001/XMLSchema-instance";
            root.append_attribute("xmlns:xs") = "http://www.w3.org/2001/XMLSchema";
            root.append_attribute("xmlns:norv") = xmlName(document.nameSpace).c_str();
            RETURN_IF_FAILED(SerializeData::write(document, root, object));
            std::string bytes = treeText(*document.tree, isIndented ? "  " : nullptr);
            if (target->hasHeader)
                bytes.insert(0, isIndented ? "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n" : "<?xml version=\"1.0\" encoding=\"UTF-8\"?>");
            if (bytes.size() > UINT32_MAX) return E_OUTOFMEMORY;
            return HxStreamWrite(target->stream.get(), bytes.data(), uint32_t(bytes.size()));
        });
    }
    HRESULT ReadObject(IXMLReader* reader, IUnknown** object) override {
        RETURN_IF_FAILED(answer(nullptr, object));
        const XmlReader* source = dynamic_cast<XmlReader*>(reader);
        if (!source) return E_INVALIDARG;
        if (!source->stream) return E_UNEXPECTED;
        return guarded([&]() -> HRESULT {
            std::string bytes;
            char buffer[65536];
            for (uint32_t bytesRead = 0;; bytes.append(buffer, bytesRead)) {
                RETURN_IF_FAILED(source->stream->Read(buffer, sizeof buffer, &bytesRead));
                if (bytesRead == 0) break;
            }
            return readDocument(parseXml(bytes, parseOptions), object);
        });
    }
    HRESULT LoadFromText(BSTR xml, IPropertySet*, IUnknown*, IUnknown** object) override {
        RETURN_IF_FAILED(answer(nullptr, object));
        return guarded([&] { return readDocument(parseXml(xml, parseOptions), object); });
    }
    HRESULT Indent() override { isIndented = true; return S_OK; }

private:
    static constexpr unsigned parseOptions = pugi::parse_default | pugi::parse_ws_pcdata_single;   // keeps strings of spaces

    static HRESULT readDocument(const std::shared_ptr<pugi::xml_document>& tree, IUnknown** object) {
        if (!tree) return E_FAIL;
        const pugi::xml_node root = tree->document_element();
        Document document{tree, BString(c_bstr_xml_ns_norv)};
        const std::string_view type = typeOf(root), prefix = type.substr(0, type.size() - localName(type).size());
        if (prefix.size() > 1) {
            const pugi::xml_attribute xmlns = root.attribute(("xmlns:" + std::string(prefix.substr(0, prefix.size() - 1))).c_str());
            if (*xmlns.value()) document.nameSpace = BString(fromXml(xmlns.value()));
        }
        ComPtr<IUnknown> newObject;
        RETURN_IF_FAILED(SerializeData::read(document, root, nullptr, newObject));
        if (!newObject) return E_FAIL;
        *object = newObject.detach();
        return S_OK;
    }
    bool isIndented = false;
};

class XmlHolder final : public ComObject<XmlHolder, IXMLHolder, IObjectReference, IXMLSerialize> {
public:
    HRESULT get_Object(IUnknown** out) override { return object.copyTo(out); }
    HRESULT put_Object(IUnknown* newObject) override {
        if (newObject && !persistableForm(newObject)) return E_NOINTERFACE;
        object = newObject;
        return S_OK;
    }
    HRESULT Serialize(IXMLSerializeData* data) override {
        if (!data) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            RETURN_IF_FAILED(data->put_TypeName(L"XMLHolder"_bstr));
            std::string text;
            if (object) RETURN_IF_FAILED(objectToBase64(object.get(), text));
            return data->AddString(L"Bytes"_bstr, BString(String816(std::string_view(text))));
        });
    }
    HRESULT Deserialize(IXMLSerializeData* data) override {
        if (!data) return E_INVALIDARG;
        return guarded([&]() -> HRESULT {
            int32_t index = -1;
            BString text;
            RETURN_IF_FAILED(data->Find(L"Bytes"_bstr, &index));
            if (index < 0) return E_FAIL;
            RETURN_IF_FAILED(data->GetString(index, &text));
            ComPtr<IUnknown> newObject;
            if (text.Length() > 0) RETURN_IF_FAILED(objectFromBase64(text, newObject));
            object = newObject;
            return S_OK;
        });
    }

private:
    ComPtr<IUnknown> object;
};

class XmlTypeMapper final : public ComObject<XmlTypeMapper, IXMLTypeMapper> {
public:
    HRESULT CreateObject(BSTR typeName, BSTR, IUnknown** object) override {
        RETURN_IF_FAILED(answer(nullptr, object));
        ComPtr<IUnknown> newObject;
        RETURN_IF_FAILED(createByName(typeName, newObject));
        *object = newObject.detach();
        return S_OK;
    }
    HRESULT GetTypeName(const GUID& classId, BSTR* typeName) override {
        if (!typeName) return E_POINTER;
        const wchar_t* name = ClassName(classId);
        *typeName = SysAllocString(name);
        return !name ? S_FALSE : *typeName ? S_OK : E_OUTOFMEMORY;
    }
};

const RegisterClass<XmlWriter> writer{CLSID_XMLWriter, L"XMLWriter"};
const RegisterClass<XmlReader> reader{CLSID_XMLReader, L"XMLReader"};
const RegisterClass<XmlSerializer> serializer{CLSID_XMLSerializer, L"XMLSerializer"};
const RegisterClass<XmlHolder> holder{CLSID_XMLHolder, L"XMLHolder"};
const RegisterClass<XmlTypeMapper> mapper{CLSID_XMLTypeMapper, L"XMLTypeMapper"};

}

BString XmlNamespaceUtil::GetDocumentNamespace(IXMLSerializeData* data) {
    BString name;
    if (data) data->get_DocumentNamespace(&name);
    return name.IsNull() ? BString(c_bstr_xml_ns_norv) : name;
}

}
