// Services of a server or portal for the processes that it hosts. This library has no such server: names cannot be opened, extensions are
// not found (E_FAIL), identities and tokens are null (S_FALSE). Connection files, IHttpRequest and IDeepLearningSettings work.
#pragma once
#include "com/unknown.h"
#include "objects/forward.h"
#include "objects/workspace/names.h"

inline namespace tessarin {

// The connections to servers.
struct IServerConnectionManager : IUnknown {
    static constexpr GUID iid = "{6C000012-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    // Reads a .ywh file, a JSON object of names and values. DATASET_E_MISSING if it cannot be opened, E_FAIL if it is not a JSON object
    // or is larger than 1 MiB.
    virtual HRESULT ReadConnectionFile(BSTR path, IPropertySet** properties) = 0;
    virtual HRESULT get_HostingConnection(IName** name) = 0;  // the name of the server that hosts this process
};
// The edition of the hosting server. Not implemented in this library.
struct IServerEdition : IUnknown {
    static constexpr GUID iid = "{6C000013-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    virtual HRESULT get_IsKestrelon(VARIANT_BOOL* answer) = 0;
};
// The name of a server.
struct IServerConnectionName : IName {
    static constexpr GUID iid = "{6C000014-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    using Extends = IName;
    virtual HRESULT putref_ConnectionProperties(IPropertySet* properties) = 0;
};
// The name of a service on a server.
struct IServerObjectName : IName {
    static constexpr GUID iid = "{6C000015-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    using Extends = IName;
    virtual HRESULT putref_ConnectionName(IName* connection) = 0;
    virtual HRESULT put_ServiceName(BSTR name) = 0;
    virtual HRESULT put_ServiceType(BSTR type) = 0;  // "ImageServer"
};
// The user who is signed in at the portal.
struct IPortalIdentity : IUnknown {
    static constexpr GUID iid = "{6C000016-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    virtual HRESULT get_Identity(BSTR* text) = 0;
};
// Provides the tokens that URLs of the portal require.
struct ITokenProvider : IUnknown {
    static constexpr GUID iid = "{6C000017-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    virtual HRESULT GetToken(BSTR url, BSTR* token, BSTR* referer) = 0;
};
// Finds the extensions of this process.
struct IEnvironmentManager : IUnknown {
    static constexpr GUID iid = "{6C000018-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    virtual HRESULT FindExtension(IUID* extension, IUnknown** found) = 0;  // IServerEnvironment for CLSID_ServerEnvironment
};
// The settings of the hosting server. Not implemented in this library.
struct IServerEnvironment : IUnknown {
    static constexpr GUID iid = "{6C000019-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    virtual HRESULT get_Properties(IPropertySet** properties) = 0;
};
// Fetches JSON from the web, with a timeout of 30 seconds, and checks certificates.
struct IHttpRequest : IUnknown {
    static constexpr GUID iid = "{6C00001A-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    // The parameters are appended to the URL as its query. E_FAIL if there is no response, or if it is not a JSON object.
    virtual HRESULT Request(BSTR url, IPropertySet* parameters, IJSONObject** answer) = 0;
};
// The folder of trained models, specified by the environment variable NORV_MODELS.
struct IDeepLearningSettings : IUnknown {
    static constexpr GUID iid = "{6C00001B-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    virtual HRESULT get_ModelsFolder(BSTR* folder) = 0;  // empty if the variable is not set
};
inline constexpr GUID CLSID_ServerConnectionManager = "{6C000022-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid,
                      CLSID_ServerConnectionName = "{6C000024-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid,
                      CLSID_ServerObjectName = "{6C000025-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid,
                      CLSID_PortalIdentity = "{6C000026-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid,
                      CLSID_TokenProvider = "{6C000027-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid,
                      CLSID_EnvironmentManager = "{6C000028-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid,
                      CLSID_ServerEnvironment = "{6C000029-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid,
                      CLSID_HttpRequest = "{6C00002A-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid,
                      CLSID_DeepLearningSettings = "{6C00002B-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
}
