/*
 * Writes the content to a temporary file in the folder of the target and then renames it over the
 * target.
 */
#include "util/ReplaceFile.h"
#include <cstdio>
#include <filesystem>
#include "os/filePermissions.h"

inline namespace tessarin {

HRESULT replaceFile(const wchar_t* path, const std::string& content) {
    std::error_code error;
    const std::filesystem::path target = std::filesystem::weakly_canonical(ExactHostPath(path), error);  // a symbolic link is kept
    const String tempPath = GenerateFileName(String(target.parent_path().c_str()), L"new_", L".tmp");
    FILE* const file = OpenFile(tempPath, "wb");
    if (!file) return E_FAIL;
    const bool isWritten = std::fwrite(content.data(), 1, content.size(), file) == content.size();
    // Closing comes first because buffered data may reach the disk only then; a failed close must
    // prevent the rename.
    if (std::fclose(file) == 0 && isWritten && RenameOver(ExactHostPath(tempPath), target)) return S_OK;
    DeleteFileW(tempPath);
    return E_FAIL;
}

}
