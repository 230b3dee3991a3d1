/*
 * Implements a wide string that tells null from empty, and a splitter that keeps its pieces as
 * such strings. Searches return -1 when nothing is found, and the cutting methods clip their
 * ranges instead of throwing. Trimming and case changes edit the text in place and return the
 * string, so they can be chained; FindNoCase and FindWholeWord rest on this by lower-casing
 * copies. Write and Read must keep to the same record layout.
 */
#include "halvex/String.h"
#include <algorithm>
#include <cstring>
#include <cwchar>
#include "halvex/text.h"
#include "objects/streams/streams.h"
#include "os/modules.h"

inline namespace tessarin {

namespace {

constexpr wchar_t WhiteSpace[] = L" \t\n\r\v\f";

const wchar_t* orEmpty(const wchar_t* text) { return text ? text : L""; }

}

String::String(const wchar_t* source) : null(!source) {
    if (source) text = source;
}

String::String(const wchar_t* source, int32_t limit) : null(!source) {
    // wcsnlen looks at no more than limit characters, so source needs no final null within them. A
    // limit of 0 or less gives an empty string that is not null.
    if (source && limit > 0) text.assign(source, wcsnlen(source, size_t(limit)));
}

String::String(const char* source) : String(String816(source)) {}
String::String(const std::wstring& source) : text(source.c_str()), null(false) {}  // a string ends at its first null character
String::String(const BString& source) : String(static_cast<const wchar_t*>(source)) {}

BSTR String::ToBSTR() const { return SysAllocStringLen(text.c_str(), uint32_t(text.length())); }
std::string String::ToUtf8() const { return String816Helper::convert(text.c_str()); }

void String::Reserve(int32_t length) {
    if (length > 0) text.reserve(size_t(length));
}

String& String::operator+=(const wchar_t* other) {
    // Appending null leaves a null string null, while appending L"" turns it into an empty one.
    if (!other) return *this;
    text += other;
    null = false;
    return *this;
}

String& String::operator+=(wchar_t character) {
    // A null character is not stored, since the text would be read as ending there, but the string
    // still stops being null.
    if (character) text += character;
    null = false;
    return *this;
}

int32_t String::Compare(const wchar_t* other) const { return CompareText(text.c_str(), other); }
int32_t String::CompareNoCase(const wchar_t* other) const { return ::CompareNoCase(text.c_str(), other); }

bool String::BeginsWithNoCase(const wchar_t* start) const {
    const wchar_t* position = text.c_str();
    for (start = orEmpty(start); *start; ++start, ++position) {
        // A text shorter than start fails here at its final null, so position does not run past
        // the end. An empty or null start matches.
        if (LowerCase(*start) != LowerCase(*position)) return false;
    }
    return true;
}

int32_t String::Find(const wchar_t* substring, int32_t start) const {
    const size_t found = text.find(orEmpty(substring), size_t(std::max(start, 0)));
    return found == std::wstring::npos ? -1 : int32_t(found);
}

int32_t String::Find(wchar_t character, int32_t start) const {
    const size_t found = text.find(character, size_t(std::max(start, 0)));
    return found == std::wstring::npos ? -1 : int32_t(found);
}

int32_t String::FindNoCase(const wchar_t* substring, int32_t start) const {
    // Lower-casing goes character by character and keeps the length, so an index found in the copy
    // fits this string, too.
    return String(*this).MakeLower().Find(String(orEmpty(substring)).MakeLower(), start);
}

int32_t String::ReverseFind(wchar_t character) const {
    const size_t found = text.rfind(character);
    return found == std::wstring::npos ? -1 : int32_t(found);
}

bool String::FindWholeWord(const wchar_t* word) const {
    const String lower = String(*this).MakeLower(), lowerWord = String(orEmpty(word)).MakeLower();
    // Find reports an empty word at the first position it tries, so it must be refused before the
    // loop.
    if (lowerWord.IsEmpty()) return false;
    // Goes on one character after a failed hit, not behind it, so overlapping hits are tried as
    // well. In "vvv vv" the hits for "vv" at 0 and 1 touch another letter, and the one at 4
    // counts.
    for (int32_t at = lower.Find(lowerWord); at >= 0; at = lower.Find(lowerWord, at + 1)) {
        const int32_t end = at + lowerWord.Length();
        if ((at == 0 || !IsWordCharacter(lower[at - 1])) && (end == lower.Length() || !IsWordCharacter(lower[end]))) return true;
    }
    return false;
}

String String::Left(int32_t count) const { return Mid(0, std::max(count, 0)); }

String String::Mid(int32_t start, int32_t count) const {
    // substr throws for a start beyond the length, hence the clamp; it cuts an excessive count
    // itself. The result is not null, even when taken from a null string.
    start = std::clamp(start, 0, Length());
    return String(text.substr(size_t(start), count < 0 ? std::wstring::npos : size_t(count)));
}

// With length 8, a count of 3 gives Mid(5), and a negative count gives Mid(8), which is empty.
String String::Right(int32_t count) const { return Mid(Length() - std::clamp(count, 0, Length())); }

String& String::Remove(int32_t start, int32_t count) {
    start = std::clamp(start, 0, Length());
    if (count > 0) text.erase(size_t(start), size_t(count));
    return *this;
}

int32_t String::Replace(const wchar_t* from, const wchar_t* to) {
    const std::wstring pattern = orEmpty(from), replacement = orEmpty(to);
    if (pattern.empty()) return 0;
    std::wstring result;
    int32_t count = 0;
    size_t start = 0;
    // Searches the old text only, so a replacement that contains the pattern, such as "--" for
    // "-", does not loop forever.
    for (size_t at; (at = text.find(pattern, start)) != std::wstring::npos; start = at + pattern.length(), ++count) {
        result.append(text, start, at - start).append(replacement);
    }
    if (count) text = result.append(text, start);
    return count;
}

int32_t String::Replace(wchar_t from, wchar_t to) {
    // A null character makes an empty string here: with to = 0 the occurrences of from are
    // removed, and with from = 0 nothing changes and the result is 0.
    const wchar_t pattern[]{from, 0}, replacement[]{to, 0};
    return Replace(pattern, replacement);
}

String& String::Trim(const wchar_t* characters) { return TrimRight(characters).TrimLeft(characters); }

String& String::TrimLeft(const wchar_t* characters) {
    text.erase(0, text.find_first_not_of(characters ? characters : WhiteSpace));
    return *this;
}

String& String::TrimRight(const wchar_t* characters) {
    // For a text of nothing but trimmed characters the search gives npos, and npos + 1 wraps to 0,
    // so everything is erased.
    text.erase(text.find_last_not_of(characters ? characters : WhiteSpace) + 1);
    return *this;
}

String& String::MakeLower() {
    for (wchar_t& character : text) character = LowerCase(character);
    return *this;
}

String& String::MakeUpper() {
    for (wchar_t& character : text) character = UpperCase(character);
    return *this;
}

int32_t String::AsLong() const {
    int32_t value = 0;
    return ParseLong(text.c_str(), &value) ? value : 0;
}

double String::AsDouble() const {
    if (std::strcmp(localeconv()->decimal_point, ",") != 0) return StringToValue(text.c_str());
    // Finds the first character after white space that is neither digit nor sign. In " 1,5 m" this
    // is the comma at index 2, and " 1.5 m" gets parsed. In "1.5,2" it is the point, so the text
    // is parsed unchanged.
    const size_t mark = text.find_first_not_of(L"0123456789+-", std::min(text.find_first_not_of(WhiteSpace), text.length()));
    if (mark == std::wstring::npos || text[mark] != L',') return StringToValue(text.c_str());
    std::wstring number = text;
    number[mark] = L'.';
    return StringToValue(number.c_str());
}

bool String::LoadStringW(HMODULE module, uint32_t id) { return ::LoadStringW(module, id, *this); }

HRESULT String::Write(IStream* stream) const {
    if (null) return HxStreamWrite(stream, int32_t(-1));
    // The record counts UTF-16 units, which can be more than Length() where one wchar_t holds a
    // whole code point.
    const std::u16string units = ToUtf16(text.c_str());
    RETURN_IF_FAILED(HxStreamWrite(stream, int32_t(units.length())));
    return HxStreamWrite(stream, units.data(), uint32_t(units.length() * 2));
}

HRESULT String::Read(IStream* stream) {
    int32_t length = 0;
    RETURN_IF_FAILED(HxStreamRead(stream, length));
    if (length == -1) { Clear(); return S_OK; }
    // Checked before allocating, so a damaged count cannot request gigabytes. The product is
    // formed in 64 bits because doubling a large length overflows int32_t.
    if (length < 0 || uint64_t(length) * 2 > HxStreamLeft(stream)) return E_FAIL;
    // The units go into a local buffer first, so a failed read leaves this string as it was.
    std::u16string units(size_t(length), 0);
    RETURN_IF_FAILED(HxStreamRead(stream, units.data(), uint32_t(length) * 2, nullptr));
    *this = FromUtf16(units.data(), uint32_t(length));
    return S_OK;
}

DelimitedList::DelimitedList(const wchar_t* text, const wchar_t* delimiters, bool tidy) : DelimitedList(text, delimiters, tidy, tidy) {}

// A delimiter of 0 makes an empty set, so the text stays one item.
DelimitedList::DelimitedList(const wchar_t* text, wchar_t delimiter, bool tidy)
    : DelimitedList(text, std::wstring(1, delimiter).c_str(), tidy, tidy) {}

DelimitedList::DelimitedList(const wchar_t* text, const wchar_t* delimiters, bool trim, bool skipEmpty) {
    if (!text || !*text) return;
    delimiters = orEmpty(delimiters);
    for (const wchar_t* start = text;;) {
        const wchar_t* end = start + std::wcscspn(start, delimiters);
        const wchar_t *from = start, *to = end;
        if (trim) {
            while (from < to && std::wcschr(WhiteSpace, *from)) ++from;
            while (from < to && std::wcschr(WhiteSpace, to[-1])) --to;
        }
        if (from < to || !skipEmpty) items.emplace_back(from, int32_t(to - from));
        // The end is tested after the item is added, so "b;" also yields the empty item behind its
        // last delimiter, unless empty ones are skipped.
        if (!*end) return;
        start = end + 1;
    }
}

int32_t DelimitedList::Count() const { return int32_t(items.size()); }
// A negative index becomes a huge size_t, so at() throws for it as well.
const String& DelimitedList::Item(int32_t index) const { return items.at(size_t(index)); }
const String* DelimitedList::begin() const { return items.data(); }
const String* DelimitedList::end() const { return items.data() + items.size(); }

}
