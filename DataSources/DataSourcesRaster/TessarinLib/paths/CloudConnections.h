// From a cloud path to its storage, and from connection descriptions to the options of the storage layer.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

// Connects to the store that the path leads into. objectPath: the place in it; connectionPath: the connection file, if there is one.
TESSARIN_API HRESULT GetCloudStorage(const wchar_t* path, IRasterCloudStorage** storage, BSTR* objectPath, BSTR* connectionPath = nullptr);
// "/vsis3/bucket/a.tif" as the path below the first connection to such a store: its "serverPath" and "/a.tif". Null: there is none.
TESSARIN_API BSTR GetCloudStorePathFromVsiPath(const wchar_t* path, ComPtr<IJSONArray> connections);
TESSARIN_API String GetSAS(const wchar_t* url);  // the signature parameters, or empty
// Puts "endpoint" and "options" into the description, as its "connectionString" tells them. Options that are there stay.
TESSARIN_API HRESULT RemapCloudStoreInfo(const wchar_t* provider, IJSONObject* description);

}

}
