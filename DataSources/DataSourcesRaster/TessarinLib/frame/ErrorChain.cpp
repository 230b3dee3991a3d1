#include "frame/ErrorChain.h"
#include <algorithm>
#include "frame/libraryModule.h"
#include "frame/stringResources.h"

inline namespace tessarin {

namespace {

// URLs of protected data contain a key after the "?", or user and password before the host.
String withoutCredentials(String text) {
    for (int32_t at = text.Find(L"://"); at >= 0; at = text.Find(L"://", at + 3)) {
        int32_t query = at, end = at, host = at + 3;
        while (text[end] && !wcschr(L" \t\r\n]\"'<>", text[end])) ++end;
        while (query < end && text[query] != L'?') ++query;
        if (query < end) text.Remove(query + 1, end - query - 1);
        for (int32_t i = host; i < query && text[i] != L'/'; ++i)
            if (text[i] == L'@') host = i + 1;
        text.Remove(at + 3, host - at - 3);
    }
    return text;
}

}

namespace RasterUtil {

HRESULT ChainError(ILog* log, int32_t logCode, HRESULT hr, const GUID& iid, const wchar_t* source, const wchar_t* description,
                   const wchar_t* detail) {
    String message = description && *description ? String(description) : LoadErrorString(hr);
    if (detail && *detail) message += String(L" [") + detail + L"]";
    ComPtr<IErrorChain> chain;
    if (SUCCEEDED(HxCreateInstance(CLSID_ErrorChain, chain))) chain->Add(hr, 0, BString(source), iid, BString(withoutCredentials(message)));
    if (const auto code = query<ILogCode>(log)) code->PutCode(logCode);
    if (const auto error = query<ILogError>(log)) error->PutError(hr, 0x8000);
    return hr;
}

HRESULT ChainError(ILog* log, HRESULT hr, const GUID& iid, const wchar_t* source) {
    return ChainError(log, -1, hr, iid, source, nullptr, nullptr);
}
HRESULT ChainError(ILog* log, HRESULT hr, const GUID& iid, const wchar_t* source, const wchar_t* detail) {
    return ChainError(log, -1, hr, iid, source, nullptr, detail);
}
HRESULT ChainError(ILog* log, HRESULT hr, const GUID& iid, const wchar_t* source, const wchar_t* description, const wchar_t* detail) {
    return ChainError(log, -1, hr, iid, source, description, detail);
}
HRESULT ChainError(HRESULT hr, const GUID& iid, const wchar_t* source) {
    return ChainError(nullptr, -1, hr, iid, source, nullptr, nullptr);
}
HRESULT ChainError(HRESULT hr, const GUID& iid, const wchar_t* source, const wchar_t* detail) {
    return ChainError(nullptr, -1, hr, iid, source, nullptr, detail);
}
HRESULT ChainError(HRESULT hr, const GUID& iid, const wchar_t* source, const wchar_t* description, const wchar_t* detail) {
    return ChainError(nullptr, -1, hr, iid, source, description, detail);
}

HRESULT ClearErrors() {
    ComPtr<IErrorChain> chain;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_ErrorChain, chain));
    return chain->Clear();
}

String LoadErrorString(HRESULT hr, bool noSystemMessage) {
    const auto errors = errorMessages();
    const auto error = std::find_if(errors.rbegin(), errors.rend(), [hr](const ErrorMessage& message) { return message.code == hr; });
    if (error != errors.rend()) {
        String text;
        return text.LoadStringW(resourceModule(), error->text.id) ? text : String(error->text.text);
    }
    return noSystemMessage ? String(L"") : SystemMessage(hr);
}

String LoadStringW(uint32_t identifier) {
    String text(L"");
    text.LoadStringW(resourceModule(), identifier);
    return text;
}

}

}
