// Filling out-parameters: E_POINTER for a null one.
#pragma once
#include <concepts>
#include <type_traits>
#include "platform.h"

inline namespace tessarin {

template <class T> requires (!std::same_as<T, BSTR>) HRESULT answer(const std::type_identity_t<T>& value, T* out) {
    if (!out) return E_POINTER;
    *out = value;
    return S_OK;
}

inline HRESULT answer(const wchar_t* text, BSTR* out) {  // a new text, never null
    if (!out) return E_POINTER;
    *out = SysAllocString(text ? text : L"");
    return *out ? S_OK : E_OUTOFMEMORY;
}

template <class T> HRESULT answer(const ComPtr<T>& object, T** out) { return object.copyTo(out); }  // null too

inline VARIANT_BOOL asVariantBool(bool value) { return value ? VARIANT_TRUE : VARIANT_FALSE; }

}
