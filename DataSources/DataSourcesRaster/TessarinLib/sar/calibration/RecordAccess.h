// Access to support data, and to the tables created from them.
#pragma once
#include <optional>
#include <span>
#include "frame/Conversions.h"
#include "functions/Values.h"
#include "platform.h"

inline namespace tessarin {

namespace records {

// Creates an object; throws ComError if that fails.
template <class I> ComPtr<I> make(const GUID& clsid) {
    auto object = createObject<I>(clsid);
    if (!object) throw ComError(E_FAIL);
    return object;
}

inline void check(HRESULT result) { if (FAILED(result)) throw ComError(result); }

// A string in support data or key properties; std::nullopt if it is missing, null or of another type.
template <class Source> std::optional<String> textOf(Source* source, const String& name) {
    Variant value;
    if (!source || source->GetProperty(BString(name), value.Out()) != S_OK || !value.IsText() || !value.bstrVal) return std::nullopt;
    return String(value.bstrVal);
}

template <class I, class Source> ComPtr<I> objectOf(Source* source, const String& name) {
    Variant value;
    if (!source || source->GetProperty(BString(name), value.Out()) != S_OK) return {};
    return query<I>(value.Object());
}

inline std::optional<int32_t> longOf(IPropertySet* set, const wchar_t* name) {  // also parses strings
    Variant value;
    if (!set || set->GetProperty(BString(name), value.Out()) != S_OK || value.IsEmpty()) return std::nullopt;
    if (ChangeVariantType(&value, &value, 0, VT_I4) != S_OK) return std::nullopt;
    return value.lVal;
}

// Members of JSON records
inline std::optional<String> memberOf(IJSONObject* record, const wchar_t* name) {
    BString text;
    VARIANT_BOOL found = VARIANT_FALSE;
    if (FAILED(record->GetString(BString(name), &text, &found)) || !found) return std::nullopt;
    return String(text);
}

inline int32_t countOf(IJSONArray* list) {
    int32_t count = 0;
    return SUCCEEDED(list->get_Count(&count)) ? count : 0;
}

inline ComPtr<IJSONObject> recordAt(IJSONArray* list, int32_t index) {  // throws E_FAIL if the element is not a record
    ComPtr<IJSONObject> record;
    list->GetObject(index, &record, nullptr);
    if (!record) throw ComError(E_FAIL);
    return record;
}

// Append the numbers of a string, which are separated by spaces.
inline void append(const String& text, ILongArray* numbers) {
    for (const String& item : DelimitedList(text, L' ')) check(numbers->Add(item.AsLong()));
}
inline void append(const String& text, IDoubleArray* numbers) {
    for (const String& item : DelimitedList(text, L' ')) check(numbers->Add(ToDouble(item)));
}

// A list of numbers in a property set, accessed without copying: the set never changes after its creation.
template <class Array, class Number> class Numbers {
public:
    Numbers() = default;
    Numbers(IPropertySet* set, const wchar_t* name) : array(objectOf<Array>(set, name)) {
        const Number* first = nullptr;
        int32_t count = 0;
        if (array && SUCCEEDED(array->GetData(&first, &count))) numbers = {first, size_t(count)};
    }
    explicit operator bool() const { return bool(array); }
    size_t size() const { return numbers.size(); }
    Number at(int64_t index, Number fallback = 0) const {
        return index >= 0 && index < int64_t(numbers.size()) ? numbers[size_t(index)] : fallback;
    }
    operator std::span<const Number>() const { return numbers; }

private:
    ComPtr<Array> array;
    std::span<const Number> numbers;
};
using Longs = Numbers<ILongArray, int32_t>;
using Doubles = Numbers<IDoubleArray, double>;

inline void put(IPropertySet* set, const wchar_t* name, const Variant& value) { check(set->SetProperty(BString(name), value)); }

}

}
