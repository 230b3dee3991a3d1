/*
 * Gives value classes their IClone methods and offers helpers that copy and compare objects
 * through IClone. A class derives from ValueObject with itself as `Self` and supplies copy and
 * equals; the casts to Self reach them without virtual calls.
 */
#pragma once
#include "com/answer.h"
#include "halvex/String.h"
#include "objects/base/base.h"

inline namespace tessarin {

namespace tables {

// A deep copy, or the same object when its class has none.
template <class T> ComPtr<T> copyOf(const ComPtr<T>& object) {
    ComPtr<IClone> copy;
    // Anything but S_OK, even another success code, falls back to sharing the object.
    if (auto source = query<IClone>(object); source && source->Clone(&copy) == S_OK) return query<T>(copy);
    return object;
}

template <class T> bool sameValue(const ComPtr<T>& a, const ComPtr<T>& b) {
    if (sameObject(a.get(), b.get())) return true;
    VARIANT_BOOL equal = VARIANT_FALSE;
    if (auto left = query<IClone>(a)) left->IsEqual(query<IClone>(b).get(), &equal);
    return equal != VARIANT_FALSE;
}

// IClone for a class that has copy(const Self&), a deep one, and equals(const Self&).
template <class Self, class... Bases> class ValueObject : public ComObject<Self, Bases..., IClone> {
public:
    HRESULT Clone(IClone** copy) override {
        if (!copy) return E_POINTER;
        *copy = nullptr;
        return guarded([&] {
            auto made = makeObject<Self>();
            // If this throws, `made` releases the new object and the caller's pointer stays null.
            made->copy(static_cast<Self&>(*this));
            *copy = made.detach();
            return S_OK;
        });
    }
    HRESULT Assign(IClone* source) override {
        // Gives null for a null source as well as for another class, so both are refused.
        auto* other = dynamic_cast<Self*>(source);
        if (!other) return E_INVALIDARG;
        return guarded([&] { if (other != this) static_cast<Self&>(*this).copy(*other); return S_OK; });
    }
    HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override {
        if (!equal) return E_POINTER;
        auto* same = dynamic_cast<Self*>(other);
        *equal = same && static_cast<Self&>(*this).equals(*same) ? VARIANT_TRUE : VARIANT_FALSE;
        return S_OK;
    }
    // Compares identity, not content: a fresh clone is equal but not identical.
    HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) override {
        if (!identical) return E_POINTER;
        *identical = other && sameObject(this, other) ? VARIANT_TRUE : VARIANT_FALSE;
        return S_OK;
    }
};

}

}
