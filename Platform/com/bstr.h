#pragma once
#include <algorithm>
#include <compare>
#include <concepts>
#include <cstddef>
#include "com/types.h"

inline namespace tessarin {

// A BSTR is a length-prefixed, null-terminated wchar_t*, with 32-bit characters in memory. Interface methods read string arguments up to
// their null character and never free them, so constants can be passed: props->SetProperty(L"Unit"_bstr, value). A string that is kept or
// freed, above all that of a VARIANT, must be allocated: Variant(L"Amplitude").
template <size_t size> struct ConstantBstr {
    consteval ConstantBstr(const wchar_t (&characters)[size]) { std::ranges::copy(characters, text); }
    uint32_t length = size - 1;
    wchar_t text[size];
};
template <ConstantBstr constant> constexpr BSTR operator""_bstr() { return const_cast<wchar_t*>(constant.text); }
BSTR SysAllocString(const wchar_t* text);  // null if text is null or memory is exhausted
BSTR SysAllocStringLen(const wchar_t* text, uint32_t length);  // text null: `length` null characters
void SysFreeString(BSTR text);  // null allowed
uint32_t SysStringLen(BSTR text);  // in characters; 0 for null. Stored lengths count 16-bit units: Utf16Length

class BString {  // owns one BSTR, which may be null
public:
    BString() = default;
    BString(const wchar_t* text);
    BString(const String& text);
    BString(const BString&);
    BString(BString&&) noexcept;
    BString& operator=(BString other) noexcept;  ~BString();
    operator BSTR() const { return held; }  // still owned by this object; also serves as const wchar_t*
    BSTR* operator&();  // for out-parameters: frees the old string first
    void Attach(BSTR text);  BSTR Detach();  BSTR Copy() const;  // Copy: for the caller to free
    uint32_t Length() const;  bool IsEmpty() const;  bool IsNull() const;
private:
    BSTR held = nullptr;
};

// BString and String are compared by their characters, with each other and with plain strings on either side. As templates, these
// operators take precedence over comparing the pointers to which both classes convert.
int32_t CompareText(const wchar_t* a, const wchar_t* b);  // by character code; 0 if equal; null is treated as empty
template <class A, class B>
concept Texts = (std::same_as<A, BString> || std::same_as<A, String> || std::same_as<B, BString> || std::same_as<B, String>)
                && std::convertible_to<const A&, const wchar_t*> && std::convertible_to<const B&, const wchar_t*>;
template <class A, class B> requires Texts<A, B> bool operator==(const A& a, const B& b) { return CompareText(a, b) == 0; }
template <class A, class B> requires Texts<A, B>
std::strong_ordering operator<=>(const A& a, const B& b) { return CompareText(a, b) <=> 0; }

}
