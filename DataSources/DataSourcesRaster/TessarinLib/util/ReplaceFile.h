#pragma once
#include <string>
#include "platform.h"

inline namespace tessarin {

// Replaces the whole content of a small local file. The old file is unchanged until the new one is complete.
HRESULT replaceFile(const wchar_t* path, const std::string& content);

}
