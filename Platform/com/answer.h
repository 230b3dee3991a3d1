// Helpers for the return values of interface methods, which never throw, and return E_POINTER for a null out-parameter.
#pragma once
#include <concepts>
#include <exception>
#include <type_traits>
#include "com/unknown.h"
#include "com/variant.h"
#include "halvex/locale.h"

inline namespace tessarin {

// Adds the text of an exception to the thread's error chain and returns its code.
HRESULT reportException(const std::exception& error);

// Runs the body of an interface method and converts exceptions into its return value. Methods that allocate memory or call other methods
// need it. While the body runs, this thread uses the C locale, since the libraries that it calls need "." as the decimal separator. This
// also affects callbacks into the caller's code.
template <class Work> HRESULT guarded(Work&& work) {
    const ScopedPlainLocale plain;
    try {
        if constexpr (std::is_void_v<decltype(work())>) { work(); return S_OK; }
        else return work();
    }
    catch (const std::exception& error) { return reportException(error); }
    catch (...) { return E_FAIL; }
}

inline VARIANT_BOOL asVariantBool(bool value) { return value ? VARIANT_TRUE : VARIANT_FALSE; }

// For one-line getters: stores the value in the caller's out-parameter.
template <class T> requires (!std::same_as<T, BSTR>) HRESULT answer(const std::type_identity_t<T>& value, T* out) {
    if (!out) return E_POINTER;
    *out = value;
    return S_OK;
}
template <std::same_as<bool> Flag> HRESULT answer(Flag value, VARIANT_BOOL* out) { return answer(asVariantBool(value), out); }
inline HRESULT answer(const wchar_t* text, BSTR* out) {  // a new string, never null on success
    if (!out) return E_POINTER;
    *out = SysAllocString(text ? text : L"");
    return *out ? S_OK : E_OUTOFMEMORY;
}
template <class T> HRESULT answer(const ComPtr<T>& object, T** out) { return object.copyTo(out); }  // object may be null

// Returns the object as another of its interfaces, with a new reference. Null on failure.
template <class I, class T> HRESULT queryTo(T* object, I** out) {
    RETURN_IF_FAILED(answer(nullptr, out));
    return object ? object->QueryInterface(I::iid, reinterpret_cast<void**>(out)) : E_INVALIDARG;
}
template <class I, class T> HRESULT queryTo(const ComPtr<T>& object, I** out) { return queryTo(object.get(), out); }

}
