#pragma once
#include "com/unknown.h"
#include "objects/forward.h"
#include "objects/workspace/names.h"

inline namespace tessarin {

struct IServerConnectionManager : IUnknown {  // connections of the server that this process runs in
    static constexpr GUID iid = "{6C000012-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    // ".ywh": a JSON object of names and values; DATASET_E_MISSING, E_FAIL when malformed
    virtual HRESULT ReadConnectionFile(BSTR path, IPropertySet** properties) = 0;
    virtual HRESULT get_HostingConnection(IName** name) = 0;  // fails outside a server process
};
struct IServerEdition : IUnknown {  // what the hosting server may do
    static constexpr GUID iid = "{6C000013-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    virtual HRESULT get_IsKestrelon(VARIANT_BOOL* answer) = 0;
};
struct IServerConnectionName : IName {  // names a server, and the service on it
    static constexpr GUID iid = "{6C000014-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    using Extends = IName;
    virtual HRESULT putref_ConnectionProperties(IPropertySet* properties) = 0;
};
struct IServerObjectName : IName {  // Open connects
    static constexpr GUID iid = "{6C000015-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    using Extends = IName;
    virtual HRESULT putref_ConnectionName(IName* connection) = 0;
    virtual HRESULT put_ServiceName(BSTR name) = 0;
    virtual HRESULT put_ServiceType(BSTR type) = 0;  // "ImageServer"
};
struct IPortalIdentity : IUnknown {  // who is signed in to the portal
    static constexpr GUID iid = "{6C000016-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    virtual HRESULT get_Identity(BSTR* text) = 0;
};
struct ITokenProvider : IUnknown {  // access tokens for addresses
    static constexpr GUID iid = "{6C000017-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    virtual HRESULT GetToken(BSTR url, BSTR* token, BSTR* referer) = 0;
};
struct IEnvironmentManager : IUnknown {  // finds the extensions of the process
    static constexpr GUID iid = "{6C000018-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    virtual HRESULT FindExtension(IUID* extension, IUnknown** found) = 0;  // CLSID_ServerEnvironment: answers IServerEnvironment
};
struct IServerEnvironment : IUnknown {
    static constexpr GUID iid = "{6C000019-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    virtual HRESULT get_Properties(IPropertySet** properties) = 0;
};
struct IHttpRequest : IUnknown {  // really fetches, 30 s at most, certificates checked
    static constexpr GUID iid = "{6C00001A-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    // parameters as query: f=json; no answer or no JSON: E_FAIL
    virtual HRESULT Request(BSTR url, IPropertySet* parameters, IJSONObject** answer) = 0;
};
struct IDeepLearningSettings : IUnknown {  // where trained models lie
    static constexpr GUID iid = "{6C00001B-83D4-4E0B-9C57-2D6A1E94B7F0}"_guid;
    virtual HRESULT get_ModelsFolder(BSTR* folder) = 0;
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
