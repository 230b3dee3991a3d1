#include "com/bstr.h"
#include "com/factory.h"
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <cwchar>

inline namespace tessarin {

ComError::ComError(HRESULT code) : code(code) { std::snprintf(text, sizeof text, "HRESULT 0x%08X", uint32_t(code)); }
HRESULT ComError::Error() const { return code; }
const char* ComError::what() const noexcept { return text; }

HRESULT CoInitialize(void*) { return S_OK; }
void CoUninitialize() {}
void CoFreeUnusedLibraries() {}

// The length is stored in the four bytes before the first character.
BSTR SysAllocStringLen(const wchar_t* text, uint32_t length) {
    const size_t size = size_t(length) * sizeof(wchar_t);
    auto* block = static_cast<wchar_t*>(std::malloc(sizeof(uint32_t) + size + sizeof(wchar_t)));
    if (!block) return nullptr;
    std::memcpy(block, &length, sizeof length);
    const BSTR result = block + 1;
    if (text) std::memcpy(result, text, size);
    else std::memset(result, 0, size);
    result[length] = 0;
    return result;
}

BSTR SysAllocString(const wchar_t* text) { return text ? SysAllocStringLen(text, uint32_t(std::wcslen(text))) : nullptr; }

void SysFreeString(BSTR text) {
    if (text) std::free(text - 1);
}

uint32_t SysStringLen(BSTR text) {
    uint32_t length = 0;
    if (text) std::memcpy(&length, text - 1, sizeof length);
    return length;
}

static BSTR allocateString(const wchar_t* text) {
    const BSTR result = SysAllocString(text);
    if (text && !result) throw std::bad_alloc();
    return result;
}

BString::BString(const wchar_t* text) : held(allocateString(text)) {}
BString::BString(const String& text) : held(text.IsNull() ? nullptr : allocateString(text)) {}
BString::BString(const BString& other) : held(allocateString(other.held)) {}
BString::BString(BString&& other) noexcept : held(other.Detach()) {}
BString& BString::operator=(BString other) noexcept { std::swap(held, other.held); return *this; }
BString::~BString() { SysFreeString(held); }

BSTR* BString::operator&() { Attach(nullptr); return &held; }
void BString::Attach(BSTR text) { SysFreeString(std::exchange(held, text)); }
BSTR BString::Detach() { return std::exchange(held, nullptr); }
BSTR BString::Copy() const { return SysAllocString(held); }
uint32_t BString::Length() const { return held ? uint32_t(std::wcslen(held)) : 0; }
bool BString::IsEmpty() const { return !held || !*held; }
bool BString::IsNull() const { return !held; }

int32_t CompareText(const wchar_t* a, const wchar_t* b) {
    const int order = std::wcscmp(a ? a : L"", b ? b : L"");
    return order < 0 ? -1 : order > 0;
}

}
