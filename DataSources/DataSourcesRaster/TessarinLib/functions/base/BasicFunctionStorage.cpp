/*
 * Stores the name, description and pixel type of a function as a binary stream, as XML and as
 * JSON, and restores them. The stream has a fixed order that depends on its version, so Save and
 * Load must change together. XML and JSON are looked up by name, and a missing element leaves the
 * member as it was.
 */
#include "frame/xmlNames.h"
#include "functions/base/BasicFunction.h"
#include "util/EnumerationNames.h"

inline namespace tessarin {

// Functions have no other pixel types. Higher codes contain the number of values per pixel: a corrupt one would create huge blocks.
static bool isPixelType(int32_t code) { return code >= rstPixelUnknown && code <= rstPixelD36; }

// Stored record: version, name, description, pixel type. Older records begin with the pixel type, followed from version 2 on by the name.

HRESULT BasicFunction::IsDirty() { return S_OK; }
HRESULT BasicFunction::GetSizeMax(ULARGE_INTEGER*) { return S_OK; }

HRESULT BasicFunction::Save(IStream* stream, BOOL) {
    if (!stream) return E_POINTER;
    // A result below 1, such as the -1 entries, ends the save before anything is written.
    constexpr int16_t versions[]{-1, -1, -1, -1, 3, 4};
    const int16_t version = HxStreamGetSaveVersion(HxStreamGetDocumentVersion(stream), int32_t(std::size(versions)), versions);
    if (version < 1) return E_FAIL;
    RETURN_IF_FAILED(HxStreamWrite(stream, version));
    RETURN_IF_FAILED(HxStreamWrite(stream, m_name));
    RETURN_IF_FAILED(HxStreamWrite(stream, m_description));
    // Versions 3 and 4 are written alike, with the pixel type last, where Load expects it from
    // version 3 on.
    return HxStreamWrite(stream, m_pixelType);
}

HRESULT BasicFunction::Load(IStream* stream) {
    if (!stream) return E_POINTER;
    int16_t version = 0;
    rstPixelType type = rstPixelUnknown;
    RETURN_IF_FAILED(HxStreamRead(stream, version));
    if (version < 0 || version > 4) return E_FAIL;
    // Version 1 holds the type alone and version 2 the type and the name, so here the type has to
    // be read before the texts.
    if (version < 3) RETURN_IF_FAILED(HxStreamRead(stream, type));
    // The number is the first version that contains the text: version 2 yields the name but no
    // description.
    const std::pair<int16_t, String*> texts[]{{int16_t(2), &m_name}, {int16_t(3), &m_description}};
    for (const auto& [since, member] : texts) {
        if (version < since) continue;
        String text;
        RETURN_IF_FAILED(HxStreamRead(stream, text));
        // An empty stored text does not erase the member's present value.
        if (!text.IsEmpty()) *member = text;
    }
    if (version >= 3) RETURN_IF_FAILED(HxStreamRead(stream, type));
    // The code is checked before it reaches m_pixelType, which therefore keeps its old value on
    // failure. The texts may already have been replaced by then.
    if (!isPixelType(type)) return E_FAIL;
    m_pixelType = type;
    return S_OK;
}

HRESULT BasicFunction::get_MinNamespaceSupported(BSTR* text) { return answer(c_xml_ns_norv_10, text); }
HRESULT BasicFunction::Serialize(IXMLSerializeData*) { return E_NOTIMPL; }

// The caller supplies the type name, because get_TypeName of this class returns E_NOTIMPL.
HRESULT BasicFunction::Serialize(IXMLSerializeData* data, BSTR typeName) {
    if (!data) return E_POINTER;
    RETURN_IF_FAILED(data->put_TypeName(typeName));
    RETURN_IF_FAILED(data->put_TypeNamespace(XmlNamespaceUtil::GetDocumentNamespace(data)));
    RETURN_IF_FAILED(data->AddString(c_bstr_xml_element_Name, BString(m_name)));
    RETURN_IF_FAILED(data->AddString(c_bstr_xml_element_Description, BString(m_description)));
    return data->AddString(c_bstr_xml_element_PixelType, ConvertPixelTypeToXMLString(m_pixelType));
}

HRESULT BasicFunction::Deserialize(IXMLSerializeData* data) {
    if (!data) return E_POINTER;
    String pixelType;
    const std::pair<BSTR, String*> texts[]{
        {c_bstr_xml_element_Name, &m_name}, {c_bstr_xml_element_Description, &m_description}, {c_bstr_xml_element_PixelType, &pixelType}};
    for (const auto& [element, member] : texts) {
        int32_t index = -1;
        BString text;
        RETURN_IF_FAILED(data->Find(element, &index));
        // A negative index marks a missing element, and the member keeps its value. An element
        // that is present but has no text sets an empty string, unlike in Load.
        if (index < 0) continue;
        RETURN_IF_FAILED(data->GetString(index, &text));
        *member = String(text ? text : L"");
    }
    // The string is still null if the element was missing, so the present pixel type is kept.
    if (!pixelType.IsNull()) m_pixelType = ConvertXMLStringToPixelType(pixelType);
    return S_OK;
}

HRESULT BasicFunction::get_TypeName(BSTR*) { return E_NOTIMPL; }

HRESULT BasicFunction::SerializeJSONObject(IPropertySet*, IJSONObjectEx* json) {
    if (!json) return E_INVALIDARG;
    RETURN_IF_FAILED(json->PutString(AsJSONName(c_xml_element_PixelType), ConvertPixelTypeToXMLString(m_pixelType)));
    RETURN_IF_FAILED(json->PutString(AsJSONName(c_xml_element_Name), BString(m_name)));
    return json->PutString(AsJSONName(c_xml_element_Description), BString(m_description));
}

HRESULT BasicFunction::DeserializeJSONObject(IPropertySet*, IJSONObjectEx* json) {
    if (!json) return E_INVALIDARG;
    Variant type;
    // Accepts the text form that SerializeJSONObject writes as well as a 32-bit integer code.
    // Integers outside the permitted range and values of other kinds are skipped without an error.
    if (json->GetValue(AsJSONName(c_xml_element_PixelType), &type, nullptr) == S_OK) {
        if (type.IsText()) m_pixelType = ConvertXMLStringToPixelType(type.Text());
        else if (type.vt == VT_I4 && isPixelType(type.lVal)) m_pixelType = rstPixelType(type.lVal);
    }
    const std::pair<const wchar_t*, String*> texts[]{{c_xml_element_Name, &m_name}, {c_xml_element_Description, &m_description}};
    for (const auto& [key, member] : texts) {
        BString text;
        // A member changes just when its key is found, so partial JSON updates part of the
        // function.
        if (json->GetString(AsJSONName(key), &text, nullptr) == S_OK) *member = text;
    }
    return S_OK;
}

}
