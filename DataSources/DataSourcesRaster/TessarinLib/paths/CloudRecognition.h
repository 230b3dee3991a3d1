// Telling cloud paths from others. None of these opens a connection unless it says so.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

TESSARIN_API bool IsCloudStorage(const wchar_t* path);
TESSARIN_API bool IsCloudVRK(const wchar_t* path, bool probe = true);
TESSARIN_API bool IsCloudDeepCrawl(const wchar_t* path);
TESSARIN_API bool IsS3CompatibleProvider(const wchar_t* provider);
TESSARIN_API bool InsideRasterStore(const wchar_t* path);
TESSARIN_API bool ParseToken(const wchar_t* url, BString& token, BString& referer);
TESSARIN_API bool RemoveToken(String& url);
TESSARIN_API bool IsKestrelon();
TESSARIN_API HRESULT ParseObjectStore(const wchar_t* path, BSTR* store, BSTR* remainder = nullptr);

}

}
