/*
 * Turns the COM error information of the current thread into text or into a blob, and rebuilds an
 * error chain from such a blob. A saved error is a property set of four parallel lists, written to
 * a memory stream and exported as a byte array; loading goes the same way backwards. GetErrorInfo
 * takes the error object off the thread, so the reading functions hand it back with SetErrorInfo
 * for later callers.
 */
#include "util/ErrorBlobs.h"
#include "frame/ErrorChain.h"
#include "paths/FunctionTemplates.h"

inline namespace tessarin {

namespace {

// These names are part of the stored format. A blob with other names lacks the lists that
// LoadErrorInfoFromBlob asks for, and gives S_FALSE.
constexpr BSTR codesName = L"HRESULTs"_bstr, sourcesName = L"Sources"_bstr, messagesName = L"Messages"_bstr, identifiersName = L"IIDs"_bstr;

// The same index in all four lists describes one error, so entries are added only together. An
// empty source or message becomes a blank, and an identifier may be null but still takes its
// place.
struct Entries {
    ComPtr<ILongArray> codes = createObject<ILongArray>(CLSID_LongArray);
    ComPtr<IStringArray> sources = createObject<IStringArray>(CLSID_StringArray), messages = createObject<IStringArray>(CLSID_StringArray);
    ComPtr<IArray> identifiers = createObject<IArray>(CLSID_ObjectArray);

    void add(HRESULT code, const BString& source, const BString& message, IUnknown* identifier) {
        codes->Add(code);
        sources->Add(source.IsEmpty() ? L" "_bstr : BSTR(source));
        messages->Add(message.IsEmpty() ? L" "_bstr : BSTR(message));
        identifiers->Add(identifier);
    }
};

template <class T> ComPtr<T> listOf(IPropertySet* properties, BSTR name) {
    Variant value;
    properties->GetProperty(name, value.Out());
    return query<T>(value.Object());
}

template <class T> int32_t countOf(const ComPtr<T>& list) {
    int32_t count = 0;
    list->get_Count(&count);
    return count;
}

// False means that the object lacks this interface or has no messages. text is then untouched, and
// the caller can try the next source.
template <class T> bool joinMessages(IErrorInfo* info, const wchar_t* separator, String& text) {
    const auto messages = query<T>(info);
    int32_t count = 0;
    if (!messages || FAILED(messages->get_Count(&count)) || count <= 0) return false;
    for (int32_t i = 0; i < count; ++i) {
        BString message;
        messages->get_Message(i, &message);
        if (i) text += separator;
        text += message;
    }
    return true;
}

}

String GetErrorInfoAsString(const wchar_t* header, const wchar_t* separator, const wchar_t* trailer) {
    if (!separator || !*separator) separator = L"\n";
    ComPtr<IErrorInfo> info;
    GetErrorInfo(0, &info);
    String text;
    if (info && !joinMessages<IErrorMessages>(info.get(), separator, text) && !joinMessages<IErrorMessages2>(info.get(), separator, text)) {
        BString description;
        info->GetDescription(&description);
        text = String(description);
    }
    // Without this, asking for the text would lose the error for whoever wants to report it next.
    SetErrorInfo(0, info.get());
    if (header && *header) text = String(header) + separator + text;
    if (trailer && *trailer) text = text + separator + trailer;
    return text;
}

namespace RasterUtil {

HRESULT SaveErrorInfoAsBlob(HRESULT hr, VARIANT* blob) {
    if (!blob) return E_POINTER;
    ComPtr<IErrorInfo> info;
    GetErrorInfo(0, &info);
    Entries entries;
    // Entry 0 is the caller's own code, with the code as its text. It exists even if the thread
    // has no error records, and LoadErrorInfoFromBlob relies on its position.
    entries.add(hr, {}, BString(String().Format(LoadStringW(ErrorCodeText), hr)), nullptr);
    if (const auto records = query<IErrorRecords>(info)) {
        uint32_t count = 0;
        records->GetRecordCount(&count);
        for (uint32_t i = 0; i < count; ++i) {
            ERRORINFO basic{};
            ComPtr<IErrorInfo> record;
            BString source, message;
            records->GetBasicErrorInfo(i, &basic);
            if (records->GetErrorInfo(i, 0, &record) == S_OK && record) {
                record->GetSource(&source);
                record->GetDescription(&message);
            }
            const auto identifier = createObject<IUID>(CLSID_UID);
            if (identifier) identifier->put_Value(Variant(StringFromGUID(basic.iid)));
            entries.add(basic.hrError, source, message, identifier.get());
        }
    }
    const auto properties = createObject<IPropertySet>(CLSID_PropertySet);
    const auto bytes = createObject<IMemoryBlobStream>(CLSID_MemoryBlobStream);
    const auto stream = createObject<IObjectStream>(CLSID_ObjectStream);
    if (!properties || !bytes || !stream) return E_OUTOFMEMORY;
    properties->SetProperty(codesName, Variant(entries.codes));
    properties->SetProperty(sourcesName, Variant(entries.sources));
    properties->SetProperty(messagesName, Variant(entries.messages));
    properties->SetProperty(identifiersName, Variant(entries.identifiers));
    ComPtr<IUnknown> storedProperties;
    RETURN_IF_FAILED(ConvertFunctionArgument(properties.get(), 0, &storedProperties));
    RETURN_IF_FAILED(stream->putref_Stream(bytes.get()));
    RETURN_IF_FAILED(SaveObject(storedProperties.get(), stream.get(), 1));
    // The bytes exist only after SaveObject has written through the stream attached above, so the
    // export has to come last.
    RETURN_IF_FAILED(query<IBlobBytes>(bytes)->Export(blob));
    SetErrorInfo(0, info.get());
    return S_OK;
}

// S_FALSE stands for a blob that cannot be read. Otherwise the stored code is returned, so a
// failure code here normally means that loading worked. A property set that is already loaded is
// accepted as well as a byte array.
HRESULT LoadErrorInfoFromBlob(VARIANT blob) {
    ComPtr<IPropertySet> properties;
    if (blob.vt == VT_UNKNOWN) properties = query<IPropertySet>(blob.punkVal);
    else if (blob.vt == (VT_ARRAY | VT_UI1) && blob.parray) {
        const auto bytes = createObject<IBlobBytes>(CLSID_MemoryBlobStream);
        const auto stream = createObject<IObjectStream>(CLSID_ObjectStream);
        if (!bytes || !stream || FAILED(bytes->Import(&blob)) || FAILED(stream->putref_Stream(query<IStream>(bytes).get()))
            || FAILED(LoadObject(stream.get(), properties)))
            return S_FALSE;
    }
    if (!properties) return S_FALSE;
    const auto codes = listOf<ILongArray>(properties.get(), codesName);
    const auto sources = listOf<IStringArray>(properties.get(), sourcesName),
               messages = listOf<IStringArray>(properties.get(), messagesName);
    const auto identifiers = listOf<IArray>(properties.get(), identifiersName);
    if (!codes || !sources || !messages || !identifiers) return S_FALSE;
    const int32_t count = countOf(codes);
    // The loop uses one index for all four lists, so lists of different lengths are refused as a
    // whole.
    if (countOf(sources) != count || countOf(messages) != count || countOf(identifiers) != count) return S_FALSE;
    const auto chain = createObject<IErrorChain>(CLSID_ErrorChain);
    int32_t code = S_OK;
    // Runs backwards so that entry 0 is added last and its code is the one left for the return. An
    // error saved with two records has three entries, added as 2, 1, 0, and the result is the hr
    // given to SaveErrorInfoAsBlob. Empty lists give S_OK.
    for (int32_t i = count - 1; i >= 0; --i) {
        BString source, message;
        ComPtr<IUnknown> identifier;
        codes->get_Element(i, &code);
        sources->get_Element(i, &source);
        messages->get_Element(i, &message);
        identifiers->get_Element(i, &identifier);
        GUID iid{};
        Variant text;
        // Entry 0 is saved without an identifier, so its iid stays all zero.
        if (const auto uid = query<IUID>(identifier); uid && SUCCEEDED(uid->get_Value(text.Out()))) CLSIDFromString(text.Text(), &iid);
        if (chain) chain->Add(code, 0, source, iid, message);
    }
    return code;
}

}

}
