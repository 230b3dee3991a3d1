/*
 * Copies, compares and converts the values that properties, arrays and stored fields hold. Nested
 * objects are copied and compared through their own Clone and IsEqual; a per-thread depth counter
 * bounds that descent, and per-thread caches let an object that is reached twice be handled once.
 * Before a value is stored, persistableForm replaces objects by something that can be saved,
 * working on a copy so that the caller's array stays as it is. The array functions read SAFEARRAY
 * memory as one flat block, so the element size must match the VARTYPE.
 */
#include "objects/property/fields.h"
#include <cstring>
#include <functional>
#include <map>
#include <tuple>
#include "com/nesting.h"
#include "halvex/text.h"
#include "objects/json/json.h"
#include "objects/property/arrays.h"
#include "objects/property/propertySet.h"
#include "objects/workspace/dataset.h"
#include "objects/workspace/names.h"

inline namespace tessarin {

namespace {

class NestingLevel {   // stops the recursion through objects that contain themselves
public:
    // The destructor does not run for an object whose constructor throws, so the count is taken
    // back here. Otherwise each refused descent would leave the thread one level deeper for good.
    NestingLevel() { if (++depth > NestingLimit) { --depth; throw ComError(E_FAIL); } }
    ~NestingLevel() { --depth; }
private:
    // Copying and comparing share this counter, so their levels add up to the same limit within a
    // thread.
    static inline thread_local int depth = 0;
};

// Results of the current outermost call. Lists can each hold the next one twice: forty nested ones then have 2^40 elements.
template <class Key, class Result> class ResultCache {
public:
    ResultCache() { ++depth; }
    // The outermost call clears the map, also when an exception unwinds it. Results kept longer
    // would be outdated once an object changes, and the keys would keep their objects alive.
    ~ResultCache() { if (--depth == 0) results.clear(); }
    // The result points into the map. Adding entries to a std::map does not move existing ones, so
    // the pointer stays usable until the outermost call ends.
    const Result* find(const Key& key) const {
        const auto found = results.find(key);
        return found == results.end() ? nullptr : std::addressof(found->second);
    }
    void keep(const Key& key, const Result& result) { results.emplace(key, result); }
private:
    static inline thread_local int depth = 0;
    static inline thread_local std::map<Key, Result> results;
};
struct ByAddress {  // holds a reference: a freed address could be reused for another object
    ComPtr<IUnknown> object;
    // std::less orders unrelated pointers reliably, which the built-in < does not promise. The
    // pointers must come from query<IUnknown>, because other interface pointers of one object can
    // differ.
    bool operator<(const ByAddress& other) const { return std::less<>()(object.get(), other.object.get()); }
};

// Calls visit(element value) for each element of an array of plain numbers; false for other arrays.
template <class Visitor> bool eachNumber(const void* data, size_t count, VARTYPE type, Visitor&& visit) {
    // The argument only carries the element type; its value is not used.
    const auto visitAs = [&](auto element) {
        const auto* values = static_cast<const decltype(element)*>(data);
        for (size_t i = 0; i < count; ++i) visit(values[i]);
        return true;
    };
    switch (type) {
        case VT_I1: return visitAs(int8_t{});
        case VT_UI1: return visitAs(uint8_t{});
        case VT_I2: return visitAs(int16_t{});
        case VT_UI2: return visitAs(uint16_t{});
        case VT_I4: case VT_INT: return visitAs(int32_t{});
        case VT_UI4: case VT_UINT: return visitAs(uint32_t{});
        case VT_I8: return visitAs(int64_t{});
        case VT_UI8: return visitAs(uint64_t{});
        case VT_R4: return visitAs(float{});
        case VT_R8: case VT_DATE: return visitAs(double{});
        // VT_BOOL, VT_CY and VT_DECIMAL end up here too, so they do not count as plain numbers.
        default: return false;
    }
}

template <class T> Variant newArray(VARTYPE type, const T* values, size_t count) {
    // SAFEARRAYBOUND has a 32-bit count. Without this check 2^32 + 1 elements would be cut to 1.
    if (count > UINT32_MAX) throw std::bad_alloc();
    const SAFEARRAYBOUND bound{uint32_t(count), 0};
    Variant result;
    result.parray = SafeArrayCreate(type, 1, &bound);
    if (!result.parray) throw std::bad_alloc();
    // Set only after the array exists, so that the Variant does not claim an array with a null
    // pointer.
    result.vt = VT_ARRAY | type;
    void* data = nullptr;
    if (values && count > 0 && SafeArrayAccessData(result.parray, &data) >= 0) std::memcpy(data, values, count * sizeof(T));
    return result;
}

}

size_t sizeOfValue(VARTYPE type) {
    switch (type) {
        case VT_I1: case VT_UI1: return 1;
        case VT_I2: case VT_UI2: case VT_BOOL: return 2;
        case VT_I4: case VT_UI4: case VT_INT: case VT_UINT: case VT_R4: return 4;
        case VT_DECIMAL: return 16;
        case VT_VARIANT: return sizeof(VARIANT);
        // Doubles, dates and 64-bit integers, and also strings and interface pointers, which take
        // 8 bytes in a 64-bit process.
        default: return 8;
    }
}

// Multiplies the lengths of the dimensions: bounds 0 to 2 and 1 to 4 give 3 * 4 = 12. A null
// array, one without dimensions or one with an empty dimension gives 0.
size_t elementCount(SAFEARRAY* array) {
    size_t count = array && SafeArrayGetDim(array) > 0 ? 1 : 0;
    for (uint32_t dimension = 1; array && dimension <= SafeArrayGetDim(array); ++dimension) {
        int32_t low = 0, high = -1;
        SafeArrayGetLBound(array, dimension, &low);
        SafeArrayGetUBound(array, dimension, &high);
        // The difference is taken in 64 bits, since high - low + 1 can exceed the range of
        // int32_t.
        count *= size_t(int64_t(high) - low + 1);
    }
    return count;
}

HRESULT eachElement(const VARIANT& array, const std::function<HRESULT(const VARIANT&)>& visit) {
    SAFEARRAY* list = !(array.vt & VT_ARRAY) ? nullptr : array.vt & VT_BYREF ? *array.pparray : array.parray;
    void* data = nullptr;
    if (!list || SafeArrayAccessData(list, &data) < 0) return E_INVALIDARG;
    // Strips the VT_ARRAY and VT_BYREF flags and leaves the element type.
    const VARTYPE type = array.vt & 0xFFF;
    const size_t size = sizeOfValue(type), count = elementCount(list);
    HRESULT result = S_OK;
    for (size_t i = 0; i < count && result == S_OK; ++i) {
        const uint8_t* element = static_cast<const uint8_t*>(data) + i * size;
        if (type == VT_VARIANT) { result = visit(*reinterpret_cast<const VARIANT*>(element)); continue; }
        // A shallow wrapper: a string or object in it still belongs to the array, so it is not
        // cleared here and the visitor must copy what it wants to keep.
        VARIANT value{};
        value.vt = type;
        std::memcpy(value.bytes, element, size);
        result = visit(value);
    }
    SafeArrayUnaccessData(list);
    return result;
}

Variant ownedValue(const VARIANT& value) {
    if (!(value.vt & VT_BYREF) || !value.byref) return Variant(value);
    const VARTYPE type = VARTYPE(value.vt & ~VT_BYREF);
    // A reference to a VARIANT may lead to one more reference, such as to a number. A second
    // reference to a VARIANT gives an empty value, which also ends the recursion for a VARIANT
    // that refers to itself.
    if (type == VT_VARIANT) return value.pvarVal->vt == (VT_BYREF | VT_VARIANT) ? Variant() : ownedValue(*value.pvarVal);
    // Borrows the referenced data without owning it; the Variant made from it below takes the
    // copy.
    VARIANT plainValue{};
    plainValue.vt = type;
    if (type & VT_ARRAY) plainValue.parray = *value.pparray;
    else std::memcpy(plainValue.bytes, value.byref, sizeOfValue(type));
    return Variant(plainValue);
}

ComPtr<IUnknown> deepCopy(IUnknown* object) {
    const bool isCopied = query<IPropertySet>(object) || query<IArray>(object) || query<IStringArray>(object) || query<IDoubleArray>(object)
                          || query<ILongArray>(object) || query<IVariantArray>(object) || query<IPropertySetArray>(object)
                          || query<IValueHolder>(object) || query<IJSONObject>(object) || query<IJSONArray>(object);
    // An object outside the list above is shared even if it has IClone.
    const auto original = isCopied ? query<IClone>(object) : nullptr;
    if (!original) return object;
    const NestingLevel level;
    ResultCache<ByAddress, ComPtr<IUnknown>> copies;
    const ByAddress identity{query<IUnknown>(original)};
    // An object that occurs twice below the outermost one gets a single copy, so the copy has the
    // same sharing as the original.
    if (const auto* found = copies.find(identity)) return *found;
    ComPtr<IClone> copy;
    if (const HRESULT result = original->Clone(&copy); result < 0) throw ComError(result);
    // Kept only after Clone has returned. An object that contains itself is therefore not found on
    // the way down and runs into the nesting limit.
    copies.keep(identity, query<IUnknown>(copy));
    return query<IUnknown>(copy);
}
// Arrays are not searched for objects: their elements are copied as Variant copies them.
Variant deepCopy(const Variant& value) { return value.vt == VT_UNKNOWN && value.punkVal ? Variant(deepCopy(value.punkVal)) : value; }

// Expects two different, non-null objects, as sameValue has already settled the rest. A property
// set equals only another property set, and a comparison that fails counts as unequal.
static bool areEqual(IUnknown* a, IUnknown* b, bool anyCase) {
    VARIANT_BOOL equal = VARIANT_FALSE;
    if (const auto first = query<IPropertySet>(a)) {
        const auto second = query<IPropertySet>(b);
        const auto first2 = anyCase ? query<IPropertySet2>(a) : nullptr;
        return second && (first2 ? first2->IsEqualNoCase(second.get(), &equal) : first->IsEqual(second.get(), &equal)) >= 0 && equal;
    }
    const auto first = query<IClone>(a), second = query<IClone>(b);
    return first && second && first->IsEqual(second.get(), &equal) >= 0 && equal;
}
bool sameValue(IUnknown* a, IUnknown* b, bool anyCase) {
    if (!a || !b || sameObject(a, b)) return sameObject(a, b);
    const NestingLevel level;
    ResultCache<std::tuple<ByAddress, ByAddress, bool>, bool> results;
    // anyCase is part of the key because the same two objects can be equal without regard to case
    // and different with it.
    const std::tuple pair{ByAddress{query<IUnknown>(a)}, ByAddress{query<IUnknown>(b)}, anyCase};
    if (const bool* found = results.find(pair)) return *found;
    const bool equal = areEqual(a, b, anyCase);
    results.keep(pair, equal);
    return equal;
}
bool sameValue(const Variant& a, const Variant& b, bool anyCase) {
    // Types must match exactly: the int32_t 3 and the double 3.0 are different values.
    if (a.vt != b.vt) return false;
    if (a.vt == VT_UNKNOWN) return sameValue(a.punkVal, b.punkVal, anyCase);
    if (a.vt == VT_BSTR && anyCase) return CompareNoCase(a.bstrVal, b.bstrVal) == 0;
    // NaN is the only double that differs from itself, so this makes two NaN equal.
    if (a.vt == VT_R8 && a.dblVal != a.dblVal) return b.dblVal != b.dblVal;
    return a == b;
}

ComPtr<IUnknown> persistableForm(IUnknown* object) {
    // Tested before the general case at the end, so that a dataset is stored by name even if it
    // can be saved itself.
    if (const auto dataset = query<IDataset>(object)) {
        ComPtr<IName> name;
        dataset->get_FullName(&name);
        return query<IPersistStream>(name) ? query<IUnknown>(name) : nullptr;
    }
    if (const auto holder = query<IXMLHolder>(object)) {   // the form of the object that it holds
        ComPtr<IUnknown> content;
        holder->get_Object(&content);
        return persistableForm(content.get());
    }
    return query<IPersistStream>(object) || query<IPersistClass>(object) ? ComPtr<IUnknown>(object) : nullptr;
}
Variant persistableForm(const Variant& value) {
    if (value.vt == VT_UNKNOWN || value.vt == VT_DISPATCH) return Variant(persistableForm(value.punkVal));
    // The loop below replaces elements in place, so it needs an array of its own.
    Variant result = ownedValue(value);
    if (result.vt != (VT_ARRAY | VT_VARIANT) && result.vt != (VT_ARRAY | VT_UNKNOWN)) return result;
    void* data = nullptr;
    const size_t count = elementCount(result.parray);
    if (SafeArrayAccessData(result.parray, &data) < 0) return result;
    for (size_t i = 0; i < count; ++i) {
        if (result.vt == (VT_ARRAY | VT_VARIANT)) {
            VARIANT& element = static_cast<VARIANT*>(data)[i];
            // The recursion also reaches arrays inside the elements. The new form is complete
            // before the old element is cleared.
            Variant form = persistableForm(Variant(element));
            VariantClear(&element);
            element = form.Detach();
        }
        else {
            IUnknown*& element = static_cast<IUnknown**>(data)[i];
            ComPtr<IUnknown> form = persistableForm(element);
            if (element) element->Release();
            // The array takes over the reference that form held, so no AddRef is needed after the
            // old element's Release.
            element = form.detach();
        }
    }
    SafeArrayUnaccessData(result.parray);
    return result;
}

// A single number gives a list of one. After a false result the list may hold the numbers found
// before the unsuitable element.
bool numbersOf(const VARIANT& value, std::vector<double>& numbers) {
    numbers.clear();
    if (value.vt == (VT_BYREF | VT_VARIANT)) return numbersOf(*value.pvarVal, numbers);
    const auto addNumber = [&](auto number) { numbers.push_back(double(number)); };
    if (!(value.vt & VT_ARRAY)) return eachNumber(value.vt & VT_BYREF ? value.byref : value.bytes, 1, value.vt & 0xFFF, addNumber);
    SAFEARRAY* array = value.vt & VT_BYREF ? *value.pparray : value.parray;
    void* data = nullptr;
    if (!array || SafeArrayAccessData(array, &data) < 0) return false;
    const size_t count = elementCount(array);
    numbers.reserve(count);
    bool numeric = true;
    if ((value.vt & 0xFFF) == VT_VARIANT) {
        // Elements may differ in type: the int32_t 3 and the double 0.5 give 3.0 and 0.5. The
        // first element that is no plain number, including a nested array or a reference, ends the
        // loop.
        for (size_t i = 0; i < count && numeric; ++i) {
            const VARIANT& element = static_cast<const VARIANT*>(data)[i];
            numeric = !(element.vt & (VT_ARRAY | VT_BYREF)) && eachNumber(element.bytes, 1, element.vt, addNumber);
        }
    }
    else numeric = eachNumber(data, count, value.vt & 0xFFF, addNumber);
    SafeArrayUnaccessData(array);
    return numeric;
}

Variant arrayValue(const double* values, size_t count) { return newArray(VT_R8, values, count); }
Variant arrayValue(const int32_t* values, size_t count) { return newArray(VT_I4, values, count); }
Variant arrayValue(const std::vector<String>& texts) {
    Variant result = newArray<BSTR>(VT_BSTR, nullptr, texts.size());
    void* data = nullptr;
    if (SafeArrayAccessData(result.parray, &data) >= 0)
        for (size_t i = 0; i < texts.size(); ++i)
            if (!(static_cast<BSTR*>(data)[i] = SysAllocString(texts[i]))) throw std::bad_alloc();
    return result;
}

HRESULT takeArray(const Variant& value, std::vector<double>& list) { return numbersOf(value, list) ? S_OK : E_FAIL; }
HRESULT takeArray(const Variant& value, std::vector<int32_t>& list) {
    std::vector<double> numbers;
    if (!numbersOf(value, numbers)) return E_FAIL;
    list.clear();
    list.reserve(numbers.size());
    for (const double number : numbers) {
        // Written as a negated range test so that NaN, for which both comparisons are false, is
        // refused as well.
        if (!(number >= INT32_MIN && number <= INT32_MAX)) return E_FAIL;
        list.push_back(int32_t(number));
    }
    return S_OK;
}
// Accepts arrays of BSTR only; numbers are not turned into text.
HRESULT takeArray(const Variant& value, std::vector<String>& list) {
    SAFEARRAY* array = value.Array();
    void* data = nullptr;
    if (!array || (value.vt & 0xFFF) != VT_BSTR || SafeArrayAccessData(array, &data) < 0) return E_FAIL;
    const auto* texts = static_cast<const BSTR*>(data);
    list.assign(texts, texts + elementCount(array));
    return SafeArrayUnaccessData(array);
}

HRESULT findValue(IXMLSerializeData* data, const wchar_t* name, Variant& value) {
    int32_t index = -1;
    RETURN_IF_FAILED(data->Find(const_cast<BSTR>(name), &index));
    // S_FALSE leaves value untouched. The readField functions return on anything but S_OK, which
    // is how a missing element keeps the field's previous content.
    return index < 0 ? S_FALSE : data->GetValue(index, value.Out());
}

}
