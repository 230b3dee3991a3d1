// Addresses of services, and connections to servers.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API bool RunningInServerEnvironment(IPropertySet** properties = nullptr);
TESSARIN_API String GetProxyName();  // the folder of raster proxy files

namespace RasterUtil {

TESSARIN_API bool ParseYWHServiceURL(String url, String serviceType, String& server, String& service, String* trailing = nullptr);
TESSARIN_API bool ParseImageServiceURL(String url, String& server, String& service, String* trailing = nullptr);
TESSARIN_API bool IsImageServiceURL(const wchar_t* url);
TESSARIN_API bool IsFeatureServiceURL(const wchar_t* url);
TESSARIN_API bool IsPortalItemURL(const String& url);
TESSARIN_API HRESULT CreateServerConnectionProperties(const wchar_t* url, const wchar_t* user, const wchar_t* password,
                                                      IPropertySet** properties);
TESSARIN_API HRESULT GetImageServerObject(IPropertySet* connection, const wchar_t* service, IName** name);
TESSARIN_API HRESULT GetImageProcessingServerObject(IPropertySet* connection, const wchar_t* service, IName** name);
TESSARIN_API HRESULT GetImageProcessingServerObject(const wchar_t* server, const wchar_t* user, const wchar_t* password,
                                                    const wchar_t* service, IName** name);
TESSARIN_API HRESULT GetInServerConnection(IUnknown** connection);
TESSARIN_API HRESULT GetYulkServiceConfiguration(String url, IJSONObject** configuration);
TESSARIN_API HRESULT GetYulkServiceData(String url, BSTR* path);

}

}
