#pragma once
#include <string>
#include "com/unknown.h"
#include "objects/forward.h"

inline namespace tessarin {

// Base64 without line breaks; read back with StrmUtil::DecodeStreamFromBase64.
std::string toBase64(const void* data, size_t size);

// Convert an object to the bytes that SaveObject writes, in Base64, and back. E_NOINTERFACE if the object cannot be saved.
HRESULT objectToBase64(IUnknown* object, std::string& text);
HRESULT objectFromBase64(const wchar_t* text, ComPtr<IUnknown>& object);

}
