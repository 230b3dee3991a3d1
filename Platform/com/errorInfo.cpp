#include "com/errorInfo.h"
#include <deque>
#include <new>
#include <stdexcept>
#include <string_view>
#include "com/answer.h"
#include "com/factory.h"
#include "halvex/text.h"

inline namespace tessarin {

namespace {

constexpr size_t MaxEntries = 1000;

struct Entry { HRESULT code; GUID iid; String source, message; };

HRESULT copyText(const String& text, BSTR* out) {
    if (!out) return E_POINTER;
    *out = text.IsNull() ? nullptr : text.ToBSTR();
    return S_OK;
}

class Chain;
Chain* threadChain(bool make);

// The read methods, which are the same for Chain and CurrentErrorChain.
class ChainReader : public Implements<IErrorChain, IErrorInfo, IErrorRecords, IErrorMessages> {
public:
    HRESULT GetGUID(GUID* iid) override {
        if (!iid) return E_POINTER;
        const Entry* entry = at(0);
        *iid = entry ? entry->iid : GUID_NULL;
        return S_OK;
    }
    HRESULT GetSource(BSTR* source) override { return copyText(at(0) ? at(0)->source : String(), source); }
    HRESULT GetDescription(BSTR* description) override { return copyText(at(0) ? at(0)->message : String(), description); }

    HRESULT GetRecordCount(uint32_t* count) override {
        if (!count) return E_POINTER;
        const std::deque<Entry>* list = entries();
        *count = list ? uint32_t(list->size()) : 0;
        return S_OK;
    }
    HRESULT GetBasicErrorInfo(uint32_t index, ERRORINFO* info) override {
        if (!info) return E_POINTER;
        *info = {};
        const Entry* entry = at(index);
        if (!entry) return DISP_E_BADINDEX;
        info->hrError = entry->code;
        info->iid = entry->iid;
        return S_OK;
    }
    HRESULT GetErrorInfo(uint32_t index, LCID locale, IErrorInfo** info) override;

    HRESULT get_Count(int32_t* count) override { return GetRecordCount(reinterpret_cast<uint32_t*>(count)); }
    HRESULT get_Message(int32_t index, BSTR* message) override {
        if (!message) return E_POINTER;
        *message = nullptr;
        const Entry* entry = at(uint32_t(index));
        return entry ? copyText(entry->message, message) : DISP_E_BADINDEX;
    }

    virtual const std::deque<Entry>* entries() = 0;  // newest first; null: none

private:
    const Entry* at(uint32_t index) {
        const std::deque<Entry>* list = entries();
        return list && index < list->size() ? &(*list)[index] : nullptr;
    }
};

class Chain final : public ComObject<Chain, ChainReader> {
public:
    HRESULT Add(HRESULT code, int32_t, BSTR source, const GUID& iid, BSTR message) override {
        try {
            list.push_front({code, iid, source, message});
            if (list.size() > MaxEntries) list.pop_back();
        } catch (const std::bad_alloc&) {}  // the caller's error code matters more than its entry
        return code;
    }
    HRESULT Clear() override { list.clear(); return S_OK; }

    const std::deque<Entry>* entries() override { return &list; }

private:
    std::deque<Entry> list;
};

// Created by the factory: reads and writes the chain of the calling thread.
class CurrentErrorChain final : public ComObject<CurrentErrorChain, ChainReader> {
public:
    HRESULT Add(HRESULT code, int32_t reserved, BSTR source, const GUID& iid, BSTR message) override {
        if (Chain* chain = threadChain(true)) chain->Add(code, reserved, source, iid, message);
        return code;
    }
    HRESULT Clear() override {
        if (Chain* chain = threadChain(false)) chain->Clear();
        return S_OK;
    }

    const std::deque<Entry>* entries() override {
        Chain* chain = threadChain(false);
        return chain ? chain->entries() : nullptr;
    }
};

HRESULT ChainReader::GetErrorInfo(uint32_t index, LCID, IErrorInfo** info) {
    if (!info) return E_POINTER;
    *info = nullptr;
    const Entry* entry = at(index);
    if (!entry) return DISP_E_BADINDEX;
    ComPtr<Chain> chain = makeObject<Chain>();
    chain->Add(entry->code, 0, BString(entry->source), entry->iid, BString(entry->message));
    *info = chain.detach();
    return S_OK;
}

// A plain pointer, since errors are still reported while a thread's objects are destroyed; Owner then releases what is left.
thread_local IErrorInfo* threadInfo = nullptr;

void replaceInfo(IErrorInfo* info) {
    struct Owner { ~Owner() { if (IErrorInfo* last = std::exchange(threadInfo, nullptr)) last->Release(); } };
    thread_local Owner owner;
    static_cast<void>(owner);
    if (info) info->AddRef();
    if (IErrorInfo* old = std::exchange(threadInfo, info)) old->Release();
}

Chain* threadChain(bool make) {
    if (!threadInfo && !make) return nullptr;
    if (auto* chain = dynamic_cast<Chain*>(threadInfo)) return chain;
    const ComPtr<Chain> chain = makeObject<Chain>();
    if (threadInfo) {  // error information of another class becomes the chain's oldest entry
        GUID iid{};
        BString source, message;
        threadInfo->GetGUID(&iid);
        threadInfo->GetSource(&source);
        threadInfo->GetDescription(&message);
        chain->Add(E_FAIL, 0, source, iid, message);
    }
    replaceInfo(chain.get());
    return chain.get();
}

const RegisterClass<CurrentErrorChain> registration{CLSID_ErrorChain, L"ErrorChain"};

}

HRESULT GetErrorInfo(uint32_t, IErrorInfo** info) {
    if (!info) return E_POINTER;
    *info = std::exchange(threadInfo, nullptr);
    return *info ? S_OK : S_FALSE;
}

HRESULT SetErrorInfo(uint32_t, IErrorInfo* info) {
    if (!dynamic_cast<CurrentErrorChain*>(info)) replaceInfo(info);  // CurrentErrorChain refers to the thread's chain, which is already set
    return S_OK;
}

HRESULT reportException(const std::exception& error) {
    if (dynamic_cast<const std::bad_alloc*>(&error) || dynamic_cast<const std::length_error*>(&error)) return E_OUTOFMEMORY;
    const auto* const failure = dynamic_cast<const ComError*>(&error);
    const HRESULT code = failure ? failure->Error() : E_FAIL;
    try {
        // Without the code and source line of a failed call: with them, the text would grow each time the exception is thrown again.
        std::string_view text = error.what();
        if (failure) text = text.substr(0, text.rfind(failure->ComError::what()));
        const String reason = String816(text).TrimRight();  // OpenCV's messages end with a line break
        if (!reason.IsEmpty()) threadChain(true)->Add(code, 0, nullptr, GUID_NULL, BString(reason));
    } catch (const std::bad_alloc&) {}  // the code is returned without the text
    return code;
}

}
