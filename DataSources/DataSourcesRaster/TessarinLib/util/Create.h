#pragma once
#include "platform.h"

inline namespace tessarin {

template <class T> ComPtr<T> createObject(const GUID& clsid) {  // empty when the factory fails
    ComPtr<T> object;
    HxCreateInstance(clsid, object);
    return object;
}

}
