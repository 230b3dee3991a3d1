#pragma once
#include "platform.h"

template <class T> ComPtr<T> createObject(const GUID& clsid) {  // empty when the factory fails
    ComPtr<T> object;
    HxCreateInstance(clsid, object);
    return object;
}
