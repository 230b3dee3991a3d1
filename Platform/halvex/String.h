#pragma once
#include <concepts>
#include <cstdarg>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>
#include "com/bstr.h"
#include "com/types.h"

inline namespace tessarin {

// One argument of String::Format. Its C++ type determines its kind, the format letter only how it is written.
struct FormatArgument {
    enum Kind : uint8_t { Signed, Unsigned, Real, Wide, Narrow, Address } kind;
    uint8_t size = 8;  // of a number, in bytes
    union { int64_t integer; double real; const wchar_t* wide; const char* narrow; const void* address; };

    template <class T> FormatArgument(const T& value) {
        if constexpr (std::is_enum_v<T>) *this = FormatArgument(static_cast<std::underlying_type_t<T>>(value));
        else if constexpr (std::is_integral_v<T>) {
            kind = std::is_signed_v<T> ? Signed : Unsigned;
            size = sizeof(T);
            integer = int64_t(value);
        }
        else if constexpr (std::is_floating_point_v<T>) { kind = Real; real = double(value); }
        else if constexpr (requires { { value.c_str() } -> std::convertible_to<const char*>; }) { kind = Narrow; narrow = value.c_str(); }
        else if constexpr (requires { { value.c_str() } -> std::convertible_to<const wchar_t*>; }) { kind = Wide; wide = value.c_str(); }
        else if constexpr (std::convertible_to<const T&, const wchar_t*>) { kind = Wide; wide = value; }
        else if constexpr (std::convertible_to<const T&, const char*>) { kind = Narrow; narrow = value; }
        else { kind = Address; address = value; }
    }
};

// A wide string with value semantics. The null string is also empty, but differs from L"" for IsNull and when it is stored.
class String {
public:
    String() noexcept = default;  // null
    String(const wchar_t* text);  // null stays null
    String(const wchar_t* text, int32_t limit);  // at most limit characters
    explicit String(const char* text);  // UTF-8, as String816
    explicit String(const std::wstring& text);
    String(const BString& text);
    String(const String&) = default;
    String(String&& other) noexcept : String() { Swap(other); }
    String& operator=(String other) noexcept { Swap(other); return *this; }
    ~String() = default;
    operator const wchar_t*() const { return text.c_str(); }  // never null: L"" for the null string; text[i] uses this, too
    BSTR ToBSTR() const;  // new, owned by the caller; null only if out of memory
    std::string ToUtf8() const;

    int32_t Length() const { return int32_t(text.length()); }
    bool IsEmpty() const { return text.empty(); }
    bool IsNull() const { return null; }
    void Clear() { *this = String(); }
    void Reserve(int32_t length);  void Swap(String& other) noexcept { text.swap(other.text); std::swap(null, other.null); }
    String& operator+=(const wchar_t* text);  String& operator+=(wchar_t character);

    int32_t Compare(const wchar_t* other) const;  // as CompareText
    int32_t CompareNoCase(const wchar_t* other) const;
    bool BeginsWithNoCase(const wchar_t* start) const;

    int32_t Find(const wchar_t* substring, int32_t start = 0) const;  // index or -1
    int32_t Find(wchar_t character, int32_t start = 0) const;
    int32_t FindNoCase(const wchar_t* substring, int32_t start = 0) const;
    int32_t ReverseFind(wchar_t character) const;
    bool FindWholeWord(const wchar_t* word) const;  // case-insensitive; words are letters and digits: "VV" is one in "s1a-iw-grd-vv_1"

    String Left(int32_t count) const;
    String Mid(int32_t start, int32_t count = -1) const;
    String Right(int32_t count) const;  // clipped, never out of range
    String& Remove(int32_t start, int32_t count);
    int32_t Replace(const wchar_t* from, const wchar_t* to);  // every occurrence, case-sensitive; returns how many
    int32_t Replace(wchar_t from, wchar_t to);
    String& Trim(const wchar_t* characters = nullptr);
    String& TrimLeft(const wchar_t* characters = nullptr);
    String& TrimRight(const wchar_t* characters = nullptr);  // null: white space
    String& MakeLower();  String& MakeUpper();

    int32_t AsLong() const;  // leading integer after white space; 0 if there is none or it is out of range
    double AsDouble() const;  // leading number, 0 if there is none. Reads ".", and "," if it is the decimal point of the current locale

    // Format letters: %s wide string, %S and %hs narrow, %c, %d %i %u %x %X with l (32 bits), ll or I64 (64 bits), %f %e %g %lf %lg, %p (16
    // upper-case hexadecimal digits), flags, width, precision, and numbered inserts %1!s!, %2!d!. The decimal point is always ".". A null
    // string pointer writes "(null)". Format knows each argument's type: integers of any width and strings of any kind are allowed.
    template <class... Args> String& Format(const wchar_t* format, const Args&... args) {
        if constexpr (sizeof...(Args) == 0) return FormatList(format, nullptr, 0);
        else {
            const FormatArgument list[]{FormatArgument(args)...};
            return FormatList(format, list, sizeof...(Args));
        }
    }
    String& FormatV(const wchar_t* format, va_list arguments);  // for functions with "..."; relies on the format letters

    bool LoadStringW(HMODULE module, uint32_t id);  // string resource; false and unchanged if missing
    HRESULT Write(IStream* stream) const;  // record: 32-bit count of 16-bit units (-1: null), then UTF-16 little-endian
    HRESULT Read(IStream* stream);

private:
    String& FormatList(const wchar_t* format, const FormatArgument* arguments, size_t count);

    std::wstring text;
    bool null = true;  // if true, text is empty
};
template <class A, class B> requires Texts<A, B> String operator+(const A& a, const B& b) { return String(a) += b; }
// Only for wchar_t: text + 5 is pointer arithmetic.
template <std::same_as<wchar_t> Character> String operator+(String text, Character character) { return text += character; }
using StringArray = std::vector<String>;

// Splits at each of the delimiter characters. tidy trims white space around items and drops empty ones. An empty string has no items.
class DelimitedList {
public:
    DelimitedList(const wchar_t* text, const wchar_t* delimiters, bool tidy = true);
    DelimitedList(const wchar_t* text, const wchar_t* delimiters, bool trim, bool skipEmpty);
    DelimitedList(const wchar_t* text, wchar_t delimiter, bool tidy = true);
    int32_t Count() const;
    const String& Item(int32_t index) const;  // throws std::out_of_range
    const String* begin() const;  const String* end() const;
private:
    StringArray items;
};

}
