/*
 * Compares objects through IClone and sends them through a memory stream, so that tests can check
 * what survives saving.
 */
#pragma once
#include "platform.h"
#include "program.h"

inline namespace tessarin {

namespace testing_support {

using tessarin::check;
using tessarin::create;
using tessarin::need;

inline bool areEqual(const ComPtr<IUnknown>& a, const ComPtr<IUnknown>& b) {  // according to IClone
    VARIANT_BOOL equal = VARIANT_FALSE;
    check(need<IClone>(a)->IsEqual(need<IClone>(b).get(), &equal));
    return equal;
}

template <class T> ComPtr<T> stored(const ComPtr<T>& object) {  // saved to a stream and loaded again
    ComPtr<IObjectStream> stream;
    check(CreateMemoryStream(nullptr, &stream, 1));
    check(SaveObject(object.get(), stream.get(), 0));
    // Saving leaves the position behind the object, so loading needs the stream rewound first.
    check(stream->Seek(0, 0, nullptr));
    ComPtr<T> result;
    check(LoadObject(stream.get(), result));
    return result;
}

}

}
