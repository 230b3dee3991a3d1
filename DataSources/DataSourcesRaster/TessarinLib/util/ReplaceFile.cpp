#include "util/ReplaceFile.h"
#include <cstdio>

inline namespace tessarin {

HRESULT replaceFile(const wchar_t* path, const std::string& content) {
    const String beside = GenerateFileName(FileSystemPath(path).GetPath(false), L"new_", L".tmp");
    FILE* const file = OpenFile(beside, "wb");
    if (!file) return E_FAIL;
    const bool written = std::fwrite(content.data(), 1, content.size(), file) == content.size();
    if (std::fclose(file) == 0 && written && std::rename(ExactHostPath(beside).c_str(), ExactHostPath(path).c_str()) == 0) return S_OK;
    DeleteFileW(beside);
    return E_FAIL;
}

}
