#pragma once
#include <string>
#include "platform.h"

inline namespace tessarin {

// The whole content of a small local file. The old file stays as it was until the new one is complete.
HRESULT replaceFile(const wchar_t* path, const std::string& content);

}
