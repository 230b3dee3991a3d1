#include "objects/xml/XmlValues.h"
#include <charconv>
#include <cstring>
#include <limits>
#include "halvex/text.h"
#include "objects/property/base64.h"
#include "objects/property/fields.h"
#include "objects/xml/XmlParser.h"

inline namespace tessarin {

namespace {

struct TypeName { VARTYPE type; const char* name; };
// The names of XML Schema, if it has the type. Pairs of numbers are complex pixel values.
constexpr TypeName typeNames[] = {{VT_EMPTY, "norv:Empty"},
                                  {VT_NULL, "norv:Null"},
                                  {VT_I1, "xs:byte"},
                                  {VT_UI1, "xs:unsignedByte"},
                                  {VT_I2, "xs:short"},
                                  {VT_UI2, "xs:unsignedShort"},
                                  {VT_I4, "xs:int"},
                                  {VT_UI4, "xs:unsignedInt"},
                                  {VT_I8, "xs:long"},
                                  {VT_UI8, "xs:unsignedLong"},
                                  {VT_INT, "norv:Int"},
                                  {VT_UINT, "norv:UInt"},
                                  {VT_R4, "xs:float"},
                                  {VT_R8, "xs:double"},
                                  {VT_DATE, "norv:Date"},
                                  {VT_BOOL, "xs:boolean"},
                                  {VT_BSTR, "xs:string"},
                                  {VT_CY, "norv:FloatPair"},
                                  {VT_DECIMAL, "norv:DoublePair"},
                                  {VT_VARIANT, "norv:Any"},
                                  {VT_UNKNOWN, "norv:Object"}};
constexpr const char* arrayType = "norv:Values";

const TypeName* byType(VARTYPE type) {
    for (const TypeName& entry : typeNames) if (entry.type == type) return &entry;
    return nullptr;
}
const TypeName* byName(std::string_view name) {
    for (const TypeName& entry : typeNames) if (localName(entry.name) == localName(name)) return &entry;
    return nullptr;
}

template <class T> void append(std::string& text, T value) {
    char buffer[64];
    text.append(buffer, std::to_chars(buffer, buffer + sizeof buffer, value).ptr);
}
bool numberToText(const VARIANT& value, std::string& text) {
    switch (value.vt) {
        case VT_I1: append(text, int32_t(value.cVal)); return true;
        case VT_UI1: append(text, int32_t(value.bVal)); return true;
        case VT_I2: append(text, value.iVal); return true;
        case VT_UI2: append(text, value.uiVal); return true;
        case VT_I4: case VT_INT: append(text, value.lVal); return true;
        case VT_UI4: case VT_UINT: append(text, value.ulVal); return true;
        case VT_I8: append(text, value.llVal); return true;
        case VT_UI8: append(text, value.ullVal); return true;
        case VT_R4: append(text, value.fltVal); return true;
        case VT_R8: case VT_DATE: append(text, value.dblVal); return true;
        case VT_BOOL: text += value.boolVal ? "true" : "false"; return true;
        case VT_CY: case VT_DECIMAL: {
            float floats[2];
            std::memcpy(floats, value.bytes, sizeof floats);
            value.vt == VT_CY ? append(text, floats[0]) : append(text, value.decVal[0]);
            text += ',';
            value.vt == VT_CY ? append(text, floats[1]) : append(text, value.decVal[1]);
            return true;
        }
        default: return false;
    }
}

template <class T> bool parse(std::string_view text, T& value) {
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    return error == std::errc() && end == text.data() + text.size();
}
template <class T> bool parseSmall(std::string_view text, T& value) {
    int32_t wide = 0;
    if (!parse(text, wide) || wide < std::numeric_limits<T>::min() || wide > std::numeric_limits<T>::max()) return false;
    value = T(wide);
    return true;
}
bool textToNumber(std::string_view text, VARTYPE type, VARIANT& value) {
    VariantInit(&value);
    value.vt = type;
    switch (type) {
        case VT_I1: return parseSmall(text, value.cVal);
        case VT_UI1: return parseSmall(text, value.bVal);
        case VT_I2: return parse(text, value.iVal);
        case VT_UI2: return parse(text, value.uiVal);
        case VT_I4: case VT_INT: return parse(text, value.lVal);
        case VT_UI4: case VT_UINT: return parse(text, value.ulVal);
        case VT_I8: return parse(text, value.llVal);
        case VT_UI8: return parse(text, value.ullVal);
        case VT_R4: return parse(text, value.fltVal);
        case VT_R8: case VT_DATE: return parse(text, value.dblVal);
        case VT_BOOL:
            value.boolVal = asVariantBool(text == "true" || text == "1");
            return value.boolVal || text == "false" || text == "0";
        case VT_CY: case VT_DECIMAL: {
            const size_t comma = text.find(',');
            if (comma == std::string_view::npos) return false;
            if (type == VT_DECIMAL) return parse(text.substr(0, comma), value.decVal[0]) && parse(text.substr(comma + 1), value.decVal[1]);
            float floats[2];
            if (!parse(text.substr(0, comma), floats[0]) || !parse(text.substr(comma + 1), floats[1])) return false;
            std::memcpy(value.bytes, floats, sizeof floats);
            return true;
        }
        default: return false;
    }
}

std::string_view trimmed(const char* text) {
    std::string_view view(text);
    const size_t first = view.find_first_not_of(" \t\r\n");
    return first == std::string_view::npos ? std::string_view() : view.substr(first, view.find_last_not_of(" \t\r\n") - first + 1);
}
// Removes the next word from the text, and returns it.
std::string_view nextWord(std::string_view& text) {
    const size_t start = std::min(text.find_first_not_of(" \t\r\n"), text.size()),
                 end = std::min(text.find_first_of(" \t\r\n", start), text.size());
    const std::string_view word = text.substr(start, end - start);
    text.remove_prefix(end);
    return word;
}

void setType(pugi::xml_node element, const char* name) { element.append_attribute("xsi:type") = name; }

HRESULT writeArray(pugi::xml_node element, const VARIANT& value) {
    const VARTYPE type = value.vt & 0xFFF;
    const TypeName* entry = byType(type);
    SAFEARRAY* array = value.vt & VT_BYREF ? *value.pparray : value.parray;
    if (!entry || !array) return E_INVALIDARG;
    setType(element, arrayType);
    element.append_attribute("of") = entry->name;
    std::string bounds;   // of each dimension: its size, and its lower bound unless that is 0
    for (uint32_t dimension = 1; dimension <= SafeArrayGetDim(array); ++dimension) {
        int32_t low = 0, high = -1;
        RETURN_IF_FAILED(SafeArrayGetLBound(array, dimension, &low));
        RETURN_IF_FAILED(SafeArrayGetUBound(array, dimension, &high));
        if (!bounds.empty()) bounds += ' ';
        append(bounds, int64_t(high) - low + 1);
        if (low != 0) bounds += '@', append(bounds, low);
    }
    element.append_attribute("size") = bounds.c_str();
    if (type == VT_UI1) {
        void* data = nullptr;
        RETURN_IF_FAILED(SafeArrayAccessData(array, &data));
        element.text() = toBase64(data, elementCount(array)).c_str();
        return SafeArrayUnaccessData(array);
    }
    if (type == VT_BSTR || type == VT_VARIANT || type == VT_UNKNOWN)
        return eachElement(value, [&](const VARIANT& item) { return writeXmlValue(element.append_child("Item"), item); });
    std::string text;
    RETURN_IF_FAILED(eachElement(value, [&](const VARIANT& item) {
        if (!text.empty()) text += ' ';
        return numberToText(item, text) ? S_OK : E_INVALIDARG;
    }));
    element.text() = text.c_str();
    return S_OK;
}

// The size comes from the document, so it is checked against the content before memory is allocated.
HRESULT readArray(const pugi::xml_node& element, Variant& value) {
    const TypeName* entry = byName(element.attribute("of").value());
    if (!entry) return E_FAIL;
    std::vector<SAFEARRAYBOUND> bounds;
    uint64_t count = 1;
    std::string_view sizes = element.attribute("size").value();
    for (std::string_view word = nextWord(sizes); !word.empty(); word = nextWord(sizes)) {
        SAFEARRAYBOUND bound{};
        const size_t at = word.find('@');
        if (!parse(word.substr(0, at), bound.cElements) || (at != std::string_view::npos && !parse(word.substr(at + 1), bound.lLbound))
            || bounds.size() == 8)
            return E_FAIL;
        if (__builtin_mul_overflow(count, uint64_t(bound.cElements), &count)) return E_FAIL;
        bounds.push_back(bound);
    }
    const std::string_view content = element.text().get();
    const bool hasItems = entry->type == VT_BSTR || entry->type == VT_VARIANT || entry->type == VT_UNKNOWN;
    uint64_t available = content.size();
    if (hasItems) available = uint64_t(std::distance(element.begin(), element.end()));
    if (bounds.empty() || count > available) return E_FAIL;

    Variant array;
    array.parray = SafeArrayCreate(entry->type, uint32_t(bounds.size()), bounds.data());
    if (!array.parray) return E_OUTOFMEMORY;
    array.vt = VT_ARRAY | entry->type;
    void* data = nullptr;
    RETURN_IF_FAILED(SafeArrayAccessData(array.parray, &data));
    if (entry->type == VT_UI1) {
        ComPtr<IMemoryBlobStream> bytes;
        uint32_t bytesRead = 0;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_MemoryBlobStream, bytes));
        RETURN_IF_FAILED(StrmUtil::DecodeStreamFromBase64(String816(content), bytes.get()));
        RETURN_IF_FAILED(bytes->Seek(0, 0, nullptr));
        RETURN_IF_FAILED(bytes->Read(data, uint32_t(count), &bytesRead));
        if (bytesRead != count) return E_FAIL;
    }
    else if (hasItems) {
        pugi::xml_node item = element.first_child();
        for (uint64_t i = 0; i < count; ++i, item = item.next_sibling()) {
            Variant itemValue;
            const HRESULT result = readXmlValue(item, itemValue);
            if (result != S_OK) return result < 0 ? result : E_FAIL;
            if (entry->type == VT_VARIANT) static_cast<VARIANT*>(data)[i] = itemValue.Detach();
            else if (itemValue.vt != entry->type) return E_FAIL;
            else static_cast<void**>(data)[i] = itemValue.Detach().byref;
        }
    }
    else {
        std::string_view words = content;
        uint8_t* target = static_cast<uint8_t*>(data);
        for (uint64_t i = 0; i < count; ++i) {
            VARIANT number;
            if (!textToNumber(nextWord(words), entry->type, number)) return E_FAIL;
            const size_t size = sizeOfValue(entry->type);
            std::memcpy(target, number.bytes, size);
            target += size;
        }
    }
    SafeArrayUnaccessData(array.parray);
    value = std::move(array);
    return S_OK;
}

}

std::string_view typeOf(const pugi::xml_node& element) {
    if (const pugi::xml_attribute type = element.attribute("xsi:type")) return type.value();
    for (const pugi::xml_attribute& attribute : element.attributes()) {
        const std::string_view name = attribute.name();
        if (name.size() > 5 && name.ends_with(":type")) return attribute.value();
    }
    return {};
}

HRESULT writeXmlValue(pugi::xml_node element, const VARIANT& value) {
    if (value.vt & VT_ARRAY) return writeArray(element, value);
    if (value.vt & VT_BYREF) return writeXmlValue(element, ownedValue(value));
    const TypeName* entry = byType(value.vt);
    if (!entry || value.vt == VT_VARIANT) return E_INVALIDARG;
    setType(element, entry->name);
    std::string text;
    if (value.vt == VT_BSTR) text = xmlName(value.bstrVal);
    else if (value.vt == VT_UNKNOWN) {
        if (value.punkVal) RETURN_IF_FAILED(objectToBase64(value.punkVal, text));
    }
    else if (value.vt != VT_EMPTY && value.vt != VT_NULL && !numberToText(value, text)) return E_INVALIDARG;
    if (!text.empty()) element.text() = text.c_str();
    return S_OK;
}

HRESULT readXmlValue(const pugi::xml_node& element, Variant& value) {
    const std::string_view type = typeOf(element);
    if (localName(type) == localName(arrayType)) return readArray(element, value);
    const TypeName* entry = type.empty() ? nullptr : byName(type);
    if (!entry || entry->type == VT_VARIANT) return S_FALSE;
    if (entry->type == VT_BSTR) value = Variant(static_cast<const wchar_t*>(fromXml(element.text().get())));
    else if (entry->type == VT_UNKNOWN) {
        ComPtr<IUnknown> object;
        const std::string_view text = trimmed(element.text().get());
        if (!text.empty()) RETURN_IF_FAILED(objectFromBase64(String816(text), object));
        value = Variant(object);
    }
    else if (entry->type == VT_EMPTY || entry->type == VT_NULL) value = Variant(), value.vt = entry->type;
    else {
        VARIANT number;
        if (!textToNumber(trimmed(element.text().get()), entry->type, number)) return E_FAIL;
        value = Variant(number);
    }
    return S_OK;
}

}
