#pragma once
#include <string>
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// Base64 without line breaks; read back with StrmUtil::DecodeStreamFromBase64.
std::string toBase64(const void* data, size_t size);

// The bytes that SaveObject writes, as Base64, and back. An object that cannot be saved: E_NOINTERFACE.
HRESULT objectToBase64(IUnknown* object, std::string& text);
HRESULT objectFromBase64(const wchar_t* text, ComPtr<IUnknown>& object);

}
