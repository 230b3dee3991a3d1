// URLs of services, and connections to servers. Names of servers and services cannot be opened by this library (objects/server/server.h):
// functions that open such a name fail.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// properties: receives the settings of the server.
TESSARIN_API bool RunningInServerEnvironment(IPropertySet** properties = nullptr);
TESSARIN_API String GetProxyName();  // the folder of raster proxy files

namespace RasterUtil {

// "https://host/veltis/rest/services/City/Roads/ImageServer" has the server "https://host/veltis/rest/services" and the service
// "City/Roads". trailing: the part after the last slash, if the URL does not end with the type. False for other URLs.
TESSARIN_API bool ParseYWHServiceURL(String url, String serviceType, String& server, String& service, String* trailing = nullptr);
TESSARIN_API bool ParseImageServiceURL(String url, String& server, String& service, String* trailing = nullptr);
TESSARIN_API bool IsImageServiceURL(const wchar_t* url);
TESSARIN_API bool IsFeatureServiceURL(const wchar_t* url);
TESSARIN_API bool IsPortalItemURL(const String& url);
// The properties include the token from the portal or, if there is none, from the URL.
TESSARIN_API HRESULT CreateServerConnectionProperties(const wchar_t* url, const wchar_t* user, const wchar_t* password,
                                                      IPropertySet** properties);
TESSARIN_API HRESULT GetImageServerObject(IPropertySet* connection, const wchar_t* service, IName** name);
TESSARIN_API HRESULT GetImageProcessingServerObject(IPropertySet* connection, const wchar_t* service, IName** name);
TESSARIN_API HRESULT GetImageProcessingServerObject(const wchar_t* server, const wchar_t* user, const wchar_t* password,
                                                    const wchar_t* service, IName** name);
TESSARIN_API HRESULT GetInServerConnection(IUnknown** connection);  // to the server that this process runs in
// E_FAIL unless the URL is that of a service of the online image servers. GetYulkServiceData returns the path of the service's data, or
// E_FAIL if the data cannot be opened.
TESSARIN_API HRESULT GetYulkServiceConfiguration(String url, IJSONObject** configuration);
TESSARIN_API HRESULT GetYulkServiceData(String url, BSTR* path);

}

}
