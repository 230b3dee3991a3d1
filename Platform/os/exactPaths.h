#pragma once
#include <string>

inline namespace tessarin {

// HostPath for what is created, replaced, moved or deleted: the extension counts as it is written.
std::string ExactHostPath(const wchar_t* path);

}
