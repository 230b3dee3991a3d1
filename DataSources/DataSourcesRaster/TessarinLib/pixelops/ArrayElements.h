// One-dimensional arrays of numbers as C++ spans and vectors.
#pragma once
#include <cstring>
#include <span>
#include <type_traits>
#include <vector>
#include "platform.h"

inline namespace tessarin {

template <class T> inline constexpr VARTYPE elementVariantType = std::is_same_v<T, double>    ? VT_R8
                                                                 : std::is_same_v<T, int32_t> ? VT_I4
                                                                                              : VT_UI1;

// The elements in place, valid as long as the array exists; empty if the value is not an array of T.
template <class T> std::span<T> elementsOf(const VARIANT& array) {
    void* data = nullptr;
    int32_t low = 0, high = -1;
    if ((array.vt & ~VT_BYREF) != (VT_ARRAY | elementVariantType<T>)) return {};
    SAFEARRAY* elements = array.vt & VT_BYREF ? *array.pparray : array.parray;
    if (!elements || SafeArrayAccessData(elements, &data) < 0) return {};
    SafeArrayUnaccessData(elements);
    SafeArrayGetLBound(elements, 1, &low);
    SafeArrayGetUBound(elements, 1, &high);
    return {static_cast<T*>(data), size_t(high - low + 1)};
}

template <class T> HRESULT makeArray(const std::vector<T>& numbers, VARIANT* array) {
    const SAFEARRAYBOUND bound{uint32_t(numbers.size()), 0};
    VARIANT newArray{};
    newArray.vt = VT_ARRAY | elementVariantType<T>;
    newArray.parray = SafeArrayCreate(elementVariantType<T>, 1, &bound);
    if (!newArray.parray) return E_OUTOFMEMORY;
    if (!numbers.empty()) std::memcpy(elementsOf<T>(newArray).data(), numbers.data(), numbers.size() * sizeof(T));
    *array = newArray;
    return S_OK;
}

}
