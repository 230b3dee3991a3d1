// Addresses of services, and connections to servers. Names of servers and services don't open here (objects/server/server.h), so that what
// leads to one fails.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// properties: the settings of that server
TESSARIN_API bool RunningInServerEnvironment(IPropertySet** properties = nullptr);
TESSARIN_API String GetProxyName();  // the folder of raster proxy files

namespace RasterUtil {

// "https://host/veltis/rest/services/City/Roads/ImageServer" has the server "https://host/veltis/rest/services" and the service
// "City/Roads". trailing: what stands behind the last slash, if the type is not the end. False for other addresses.
TESSARIN_API bool ParseYWHServiceURL(String url, String serviceType, String& server, String& service, String* trailing = nullptr);
TESSARIN_API bool ParseImageServiceURL(String url, String& server, String& service, String* trailing = nullptr);
TESSARIN_API bool IsImageServiceURL(const wchar_t* url);
TESSARIN_API bool IsFeatureServiceURL(const wchar_t* url);
TESSARIN_API bool IsPortalItemURL(const String& url);
// With the token that the address holds or the portal gives.
TESSARIN_API HRESULT CreateServerConnectionProperties(const wchar_t* url, const wchar_t* user, const wchar_t* password,
                                                      IPropertySet** properties);
TESSARIN_API HRESULT GetImageServerObject(IPropertySet* connection, const wchar_t* service, IName** name);
TESSARIN_API HRESULT GetImageProcessingServerObject(IPropertySet* connection, const wchar_t* service, IName** name);
TESSARIN_API HRESULT GetImageProcessingServerObject(const wchar_t* server, const wchar_t* user, const wchar_t* password,
                                                    const wchar_t* service, IName** name);
TESSARIN_API HRESULT GetInServerConnection(IUnknown** connection);  // to the server that this process runs in
// How a service of the online image servers is set up, and the path of its data if that opens here. E_FAIL for others.
TESSARIN_API HRESULT GetYulkServiceConfiguration(String url, IJSONObject** configuration);
TESSARIN_API HRESULT GetYulkServiceData(String url, BSTR* path);

}

}
