#pragma once
#include <string>

inline namespace tessarin {

// HostPath for files and folders that are created, replaced, moved or deleted: does not try the extension in lower and upper case.
std::string ExactHostPath(const wchar_t* path);

}
