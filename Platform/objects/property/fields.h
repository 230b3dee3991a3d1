// Writes and reads single values of an object's state in streams and XML elements, and converts values of properties and arrays.
#pragma once
#include <algorithm>
#include <concepts>
#include <functional>
#include <tuple>
#include <utility>
#include <vector>
#include "com/factory.h"
#include "com/stream.h"
#include "com/variant.h"
#include "objects/base/base.h"
#include "objects/property/arrays.h"
#include "objects/streams/streams.h"
#include "objects/xml/xml.h"

inline namespace tessarin {

// A copy that owns its value. A value passed by reference (VT_BYREF) is dereferenced.
Variant ownedValue(const VARIANT& value);
// Copies nested property sets, arrays, value holders and JSON values; all other objects are shared. Throws ComError(E_FAIL) if nested
// deeper than 256.
Variant deepCopy(const Variant& value);
ComPtr<IUnknown> deepCopy(IUnknown* object);
// A copy made by IClone, or the object itself if it does not implement IClone.
template <class T> ComPtr<T> cloneOf(const ComPtr<T>& object) {
    const auto original = query<IClone>(object);
    ComPtr<IClone> copy;
    if (original)
        if (const HRESULT result = original->Clone(&copy); result < 0) throw ComError(result);
    return copy ? query<T>(copy) : object;
}
// Property sets and objects with IClone are compared by value, other objects by identity. anyCase: strings are case-insensitive.
bool sameValue(const Variant& a, const Variant& b, bool anyCase = false);
bool sameValue(IUnknown* a, IUnknown* b, bool anyCase = false);

// The form in which an object can be stored in a stream or document: a dataset's full name, or the object itself; null if it cannot be
// stored.
ComPtr<IUnknown> persistableForm(IUnknown* object);
Variant persistableForm(const Variant& value);
// read back with Variant::Read
inline HRESULT writeValue(IStream* stream, const Variant& value) { return persistableForm(value).Write(stream, false); }

// Converts a number, or an array of any numeric type, to doubles; false for anything else.
bool numbersOf(const VARIANT& value, std::vector<double>& numbers);
size_t elementCount(SAFEARRAY* array);   // over all dimensions
size_t sizeOfValue(VARTYPE type);          // bytes of one element in memory
// Calls `visit` for each element of an array, with a value that is valid only during the call. The first result other than S_OK ends the
// iteration and is returned. E_INVALIDARG if `array` is not an array.
HRESULT eachElement(const VARIANT& array, const std::function<HRESULT(const VARIANT& element)>& visit);
// New one-dimensional arrays.
Variant arrayValue(const double* values, size_t count);
Variant arrayValue(const int32_t* values, size_t count);
Variant arrayValue(const std::vector<String>& texts);
inline Variant arrayValue(const std::vector<double>& list) { return arrayValue(list.data(), list.size()); }
inline Variant arrayValue(const std::vector<int32_t>& list) { return arrayValue(list.data(), list.size()); }
HRESULT takeArray(const Variant& value, std::vector<double>& list);
HRESULT takeArray(const Variant& value, std::vector<int32_t>& list);
HRESULT takeArray(const Variant& value, std::vector<String>& list);

template <class T> concept PlainField = std::integral<T> || std::floating_point<T> || std::is_enum_v<T>;

template <PlainField T> bool sameField(const T& a, const T& b) { return a == b || (a != a && b != b); }   // NaN equals NaN here
inline bool sameField(const String& a, const String& b) { return a == b; }
inline bool sameField(const Variant& a, const Variant& b) { return sameValue(a, b); }
template <class T> bool sameField(const ComPtr<T>& a, const ComPtr<T>& b) {
    return sameValue(query<IUnknown>(a).get(), query<IUnknown>(b).get());
}
template <class T> bool sameField(const std::vector<T>& a, const std::vector<T>& b) {
    return std::equal(a.begin(), a.end(), b.begin(), b.end(), [](const T& x, const T& y) { return sameField(x, y); });
}
template <class... T> bool sameFields(const std::tuple<T&...>& a, const std::tuple<T&...>& b) {
    return [&]<size_t... i>(std::index_sequence<i...>) { return (sameField(std::get<i>(a), std::get<i>(b)) && ...); }
    (std::index_sequence_for<T...>{});
}

template <PlainField T> HRESULT writeField(IStream* stream, const T& field) {
    if constexpr (std::is_enum_v<T>) return HxStreamWrite(stream, std::underlying_type_t<T>(field));
    else if constexpr (std::same_as<T, bool>) return HxStreamWrite(stream, uint8_t(field));
    else return HxStreamWrite(stream, field);
}
template <PlainField T> HRESULT readField(IStream* stream, T& field) {
    if constexpr (std::is_enum_v<T>) {
        std::underlying_type_t<T> value{};
        RETURN_IF_FAILED(HxStreamRead(stream, value));
        field = T(value);
        return S_OK;
    }
    else if constexpr (std::same_as<T, bool>) {
        uint8_t value = 0;
        RETURN_IF_FAILED(HxStreamRead(stream, value));
        field = value != 0;
        return S_OK;
    }
    else return HxStreamRead(stream, field);
}
inline HRESULT writeField(IStream* stream, const String& field) { return HxStreamWrite(stream, field); }
inline HRESULT readField(IStream* stream, String& field) { return HxStreamRead(stream, field); }
inline HRESULT writeField(IStream* stream, const Variant& field) { return writeValue(stream, field); }
inline HRESULT readField(IStream* stream, Variant& field) { return field.Read(stream, false); }
template <class T> HRESULT writeField(IStream* stream, const ComPtr<T>& field) {
    return SaveObject(persistableForm(query<IUnknown>(field).get()).get(), stream, 0);
}
template <class T> HRESULT readField(IStream* stream, ComPtr<T>& field) { return LoadObject(stream, field); }

// Lists: a count, then the elements. Memory grows with the bytes that are read, so that a damaged count cannot exhaust it.
template <class T> HRESULT writeField(IStream* stream, const std::vector<T>& list) {
    RETURN_IF_FAILED(HxStreamWrite(stream, uint32_t(list.size())));
    if constexpr (PlainField<T>) {
        constexpr size_t maxCount = size_t(1) << 28;
        for (size_t start = 0; start < list.size(); start += maxCount)
            RETURN_IF_FAILED(HxStreamWrite(stream, list.data() + start, uint32_t(std::min(maxCount, list.size() - start) * sizeof(T))));
    }
    else for (const T& element : list) RETURN_IF_FAILED(writeField(stream, element));
    return S_OK;
}
template <class T> HRESULT readField(IStream* stream, std::vector<T>& list) {
    uint32_t count = 0;
    RETURN_IF_FAILED(HxStreamRead(stream, count));
    list.clear();
    if constexpr (PlainField<T>) {
        while (list.size() < count) {
            const size_t start = list.size(), part = std::min<size_t>(count - start, std::max<size_t>(65536, start));
            list.resize(start + part);
            uint32_t got = 0;
            RETURN_IF_FAILED(HxStreamRead(stream, list.data() + start, uint32_t(part * sizeof(T)), &got));
            if (got != part * sizeof(T)) return E_FAIL;
        }
    }
    else for (uint32_t i = 0; i < count; ++i) {
        list.emplace_back();
        RETURN_IF_FAILED(readField(stream, list.back()));
    }
    return S_OK;
}

// XML: one child element per value. If the element is missing, reading leaves the field unchanged.
HRESULT findValue(IXMLSerializeData* data, const wchar_t* name, Variant& value);   // S_FALSE when there is no such child

template <PlainField T> HRESULT writeField(IXMLSerializeData* data, const wchar_t* name, const T& field) {
    if constexpr (std::same_as<T, bool>) return data->AddValue(const_cast<BSTR>(name), Variant(field));
    else if constexpr (std::floating_point<T>) return data->AddValue(const_cast<BSTR>(name), Variant(double(field)));
    else return data->AddValue(const_cast<BSTR>(name), Variant(int32_t(field)));
}
template <PlainField T> HRESULT readField(IXMLSerializeData* data, const wchar_t* name, T& field) {
    Variant value;
    const HRESULT found = findValue(data, name, value);
    if (found != S_OK) return found;
    if constexpr (std::floating_point<T>) field = T(double(value));
    else if constexpr (std::same_as<T, bool>) field = int32_t(value) != 0;
    else field = T(int32_t(value));
    return S_OK;
}
inline HRESULT writeField(IXMLSerializeData* data, const wchar_t* name, const String& field) {
    return data->AddString(const_cast<BSTR>(name), const_cast<BSTR>(static_cast<const wchar_t*>(field)));
}
inline HRESULT readField(IXMLSerializeData* data, const wchar_t* name, String& field) {
    Variant value;
    const HRESULT found = findValue(data, name, value);
    if (found == S_OK) field = value.IsText() ? value.Text() : String(L"");   // an empty element has no type
    return found;
}
inline HRESULT writeField(IXMLSerializeData* data, const wchar_t* name, const Variant& field) {
    return data->AddValue(const_cast<BSTR>(name), field);
}
inline HRESULT readField(IXMLSerializeData* data, const wchar_t* name, Variant& field) { return findValue(data, name, field); }
template <class T> HRESULT writeField(IXMLSerializeData* data, const wchar_t* name, const std::vector<T>& list) {
    return data->AddValue(const_cast<BSTR>(name), arrayValue(list));
}
template <class T> HRESULT readField(IXMLSerializeData* data, const wchar_t* name, std::vector<T>& list) {
    Variant value;
    const HRESULT found = findValue(data, name, value);
    return found == S_OK ? takeArray(value, list) : found;
}
template <class T> HRESULT writeField(IXMLSerializeData* data, const wchar_t* name, const ComPtr<T>& field) {
    return data->AddObject(const_cast<BSTR>(name), persistableForm(query<IUnknown>(field).get()).get());
}
template <class T> HRESULT readField(IXMLSerializeData* data, const wchar_t* name, ComPtr<T>& field) {
    int32_t index = -1;
    RETURN_IF_FAILED(data->Find(const_cast<BSTR>(name), &index));
    if (index < 0) return S_FALSE;
    ComPtr<IUnknown> object;
    RETURN_IF_FAILED(data->GetObject(index, nullptr, nullptr, &object));
    field = query<T>(object);
    return object && !field ? E_FAIL : S_OK;
}
// Lists of objects are stored as one array object.
template <class T> HRESULT writeField(IXMLSerializeData* data, const wchar_t* name, const std::vector<ComPtr<T>>& list) {
    ComPtr<IArray> array;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_ObjectArray, array));
    for (const ComPtr<T>& element : list) RETURN_IF_FAILED(array->Add(query<IUnknown>(element).get()));
    return writeField(data, name, array);
}
template <class T> HRESULT readField(IXMLSerializeData* data, const wchar_t* name, std::vector<ComPtr<T>>& list) {
    ComPtr<IArray> array;
    const HRESULT found = readField(data, name, array);
    if (found != S_OK || !array) return found;
    int32_t count = 0;
    RETURN_IF_FAILED(array->get_Count(&count));
    list.clear();
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IUnknown> element;
        RETURN_IF_FAILED(array->get_Element(i, &element));
        list.push_back(query<T>(element));
        if (element && !list.back()) return E_FAIL;
    }
    return S_OK;
}

}
