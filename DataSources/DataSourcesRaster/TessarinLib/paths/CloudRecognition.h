// Telling cloud paths from others. Most look at the text alone: what connects to a store or server says so.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

TESSARIN_API bool IsCloudStorage(const wchar_t* path);  // connects for addresses with "veltis-object-store" only
TESSARIN_API bool IsCloudVRK(const wchar_t* path, bool probe = true);  // connects; probe: also looks into folders without an ending
TESSARIN_API bool IsCloudDeepCrawl(const wchar_t* path);  // connects; the store's option VLT_DEEP_CRAWL
TESSARIN_API bool IsS3CompatibleProvider(const wchar_t* provider);
// Whether the path is relative, and leads neither into memory nor through a connection file (.quv, .ywd).
TESSARIN_API bool InsideRasterStore(const wchar_t* path);
// The values of "token" and "referer" in an address; false when it has neither.
TESSARIN_API bool ParseToken(const wchar_t* url, BString& token, BString& referer);
TESSARIN_API bool RemoveToken(String& url);  // takes "&referer=…" out; the token stays
TESSARIN_API bool IsKestrelon();  // connects to the server that runs this process
// "/store/folder/a.tif" is "store" and "/folder/a.tif".
TESSARIN_API HRESULT ParseObjectStore(const wchar_t* path, BSTR* store, BSTR* remainder = nullptr);

}

}
