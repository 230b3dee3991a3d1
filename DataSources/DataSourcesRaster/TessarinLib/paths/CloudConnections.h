// Connecting to the storage of a cloud path, and converting connection descriptions to options of the storage layer.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

namespace RasterUtil {

// Connects to the store of the path. objectPath: the path in the store; connectionPath: the connection file, if there is one.
TESSARIN_API HRESULT GetCloudStorage(const wchar_t* path, IRasterCloudStorage** storage, BSTR* objectPath, BSTR* connectionPath = nullptr);
// Converts "/vsis3/bucket/a.tif" to the "serverPath" of the first connection to an S3-compatible store, followed by "/a.tif"; likewise for
// "/vsiaz" and "/vsigs". Null if there is no such connection.
TESSARIN_API BSTR GetCloudStorePathFromVsiPath(const wchar_t* path, ComPtr<IJSONArray> connections);
TESSARIN_API String GetSAS(const wchar_t* url);  // the parameters of the shared access signature, or an empty string
// Adds "endpoint" and "options" to the description, according to its "connectionString". Existing options are kept.
TESSARIN_API HRESULT RemapCloudStoreInfo(const wchar_t* provider, IJSONObject* description);

}

}
