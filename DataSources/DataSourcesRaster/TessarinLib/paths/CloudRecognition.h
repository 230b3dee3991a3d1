// Distinguishing cloud paths from others. Most functions only check the string: those that connect to a store or server say so.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

TESSARIN_API bool IsCloudStorage(const wchar_t* path);  // connects only for URLs with "veltis-object-store"
TESSARIN_API bool IsCloudVRK(const wchar_t* path, bool probe = true);  // connects; probe: also checks folders without extension
TESSARIN_API bool IsCloudDeepCrawl(const wchar_t* path);  // connects; whether the store's option VLT_DEEP_CRAWL is on
TESSARIN_API bool IsS3CompatibleProvider(const wchar_t* provider);
// Whether the path is relative, is not in a memory workspace, and contains no connection file (.quv, .ywd).
TESSARIN_API bool InsideRasterStore(const wchar_t* path);
// The values of "token" and "referer" in a URL; false if it has neither.
TESSARIN_API bool ParseToken(const wchar_t* url, BString& token, BString& referer);
TESSARIN_API bool RemoveToken(String& url);  // removes "&referer=…", but not the token
TESSARIN_API bool IsKestrelon();  // connects to the server that runs this process
// Splits "/store/folder/a.tif" into "store" and "/folder/a.tif".
TESSARIN_API HRESULT ParseObjectStore(const wchar_t* path, BSTR* store, BSTR* remainder = nullptr);

}

}
