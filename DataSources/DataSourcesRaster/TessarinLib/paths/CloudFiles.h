// Operations on files and folders, local and in cloud stores.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

// resolvedPath: the path in the store; for a local file, the path itself.
TESSARIN_API bool FileExistsHelper(const wchar_t* path, String* resolvedPath = nullptr);
TESSARIN_API bool FolderExistsHelper(const wchar_t* path, String* resolvedPath = nullptr);
TESSARIN_API bool CopyFileHelper(const wchar_t* source, const wchar_t* destination, bool failIfExists);
TESSARIN_API bool MoveFileHelper(const wchar_t* source, const wchar_t* destination);
TESSARIN_API bool DeleteFileHelper(const wchar_t* path);
// E_FAIL for local paths. Each object has one local copy, which every call replaces, and which remains until it is deleted explicitly.
TESSARIN_API HRESULT DownloadCloudFileToTemp(const wchar_t* path, BSTR* localPath);

}

}
