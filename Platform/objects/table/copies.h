#pragma once
#include "objects/property/ValueObject.h"

inline namespace tessarin {

namespace tables {

// Returns a copy of the object, or the object itself if it cannot be copied.
template <class T> ComPtr<T> copyOf(const ComPtr<T>& object) {
    ComPtr<IClone> copy;
    if (auto source = query<IClone>(object); source && source->Clone(&copy) == S_OK) return query<T>(copy);
    return object;
}

template <class T> bool sameValue(const ComPtr<T>& a, const ComPtr<T>& b) {
    if (sameObject(a.get(), b.get())) return true;
    VARIANT_BOOL equal = VARIANT_FALSE;
    if (auto left = query<IClone>(a)) left->IsEqual(query<IClone>(b).get(), &equal);
    return equal != VARIANT_FALSE;
}

}

}
