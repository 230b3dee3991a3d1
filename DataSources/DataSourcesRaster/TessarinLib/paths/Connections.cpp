#include "paths/Connections.h"
#include "frame/frame.h"
#include "paths/CloudRecognition.h"

inline namespace tessarin {

namespace {

constexpr const wchar_t* onlineDomain = L"veltisonline.example";
constexpr const wchar_t* onlineHosts[]{L"iservices", L"tiledimageservices"};

ComPtr<IServerConnectionManager> connectionManager() { return createObject<IServerConnectionManager>(CLSID_ServerConnectionManager); }

String hostOf(const String& url) {
    const int32_t start = url.Find(L"://");
    if (start < 0) return String();
    String host = url.Mid(start + 3);
    for (const wchar_t end : {L'/', L'?', L'#'})
        if (const int32_t at = host.Find(end); at >= 0) host = host.Left(at);
    host = host.Mid(host.ReverseFind(L'@') + 1);  // a user name before "@" is not part of the host
    const int32_t port = host.Find(L':');
    return port < 0 ? host : host.Left(port);
}

bool isOnlineImageServer(const String& url) {
    const String host = hostOf(url), domain = String(L".") + onlineDomain;
    if (host.Length() <= domain.Length() || host.Right(domain.Length()) != domain) return false;
    for (const wchar_t* start : onlineHosts)
        if (host.Left(String(start).Length()) == start) return true;
    return false;
}

bool mentions(const String& text, const wchar_t* part) { return text.FindNoCase(part) >= 0; }

}

bool RunningInServerEnvironment(IPropertySet** properties) {
    if (properties) *properties = nullptr;
    const auto manager = createObject<IEnvironmentManager>(CLSID_EnvironmentManager);
    const auto identifier = createObject<IUID>(CLSID_UID);
    ComPtr<IUnknown> extension;
    if (!manager || !identifier || FAILED(identifier->PutGuid(CLSID_ServerEnvironment))
        || FAILED(manager->FindExtension(identifier.get(), &extension)) || !extension)
        return false;
    if (const auto environment = query<IServerEnvironment>(extension); environment && properties) environment->get_Properties(properties);
    return true;
}

String GetProxyName() {
    const String folder = RasterRegistry(L"Raster\\Environment").GetString(L"TMPDIR", L"");
    if (!folder.IsEmpty()) return folder;
    FileSystemPath path(GetLocalAppDataPath());
    path.AppendFile(L"NORV");
    path.AppendFile(L"rasterproxies");
    return path.Text();
}

namespace RasterUtil {

bool ParseYWHServiceURL(String url, String serviceType, String& server, String& service, String* trailing) {
    url.Trim();
    if (!url.BeginsWithNoCase(L"http://") && !url.BeginsWithNoCase(L"https://")) return false;
    const String marker = L"/" + serviceType;
    int32_t at = url.FindNoCase(marker);
    if (at < 0) return false;
    for (int32_t later; (later = url.Find(marker, at + 1)) >= 0;) at = later;
    const int32_t last = url.ReverseFind(L'/'), question = url.Find(L'?', at);
    if (trailing && last > at && (question < 0 || question > last)) *trailing = url.Mid(last + 1);
    const String prefix = url.Left(at);
    const int32_t services = prefix.FindNoCase(L"/services/");
    if (services < 0) return false;
    server = prefix.Left(services + 9);
    service = prefix.Mid(services + 10);
    return !server.IsEmpty() && !service.IsEmpty();
}

bool ParseImageServiceURL(String url, String& server, String& service, String* trailing) {
    return ParseYWHServiceURL(url, L"ImageServer", server, service, trailing);
}

bool IsImageServiceURL(const wchar_t* url) {
    String server, service;
    return ParseImageServiceURL(String(url), server, service);
}

bool IsFeatureServiceURL(const wchar_t* url) {
    String server, service;
    return ParseYWHServiceURL(String(url), L"FeatureServer", server, service)
           || ParseYWHServiceURL(String(url), L"MapServer", server, service);
}

bool IsPortalItemURL(const String& url) {
    return url.BeginsWithNoCase(L"http")
           && (url.FindNoCase(L"/sharing/rest/content/items") > 0 || url.FindNoCase(L"/sharing/content/items") > 0);
}

HRESULT CreateServerConnectionProperties(const wchar_t* url, const wchar_t* user, const wchar_t* password, IPropertySet** properties) {
    if (!properties) return E_POINTER;
    const auto set = createObject<IPropertySet>(CLSID_PropertySet);
    if (!set) return E_FAIL;
    set->SetProperty(L"CONNECTIONTYPE"_bstr, Variant(2));
    set->SetProperty(L"USER"_bstr, Variant(user));
    set->SetProperty(L"PASSWORD"_bstr, Variant(password));
    set->SetProperty(L"HIDEUSERPROPERTY"_bstr, Variant(true));
    BString identity, token, referer;
    if (const auto portal = createObject<IPortalIdentity>(CLSID_PortalIdentity);
        portal && SUCCEEDED(portal->get_Identity(&identity)) && !identity.IsEmpty())
        set->SetProperty(L"UseSSOIdentityIfPortalOwned"_bstr, Variant(true));
    if (const auto provider = createObject<ITokenProvider>(CLSID_TokenProvider)) provider->GetToken(BString(url), &token, &referer);
    if (token.IsEmpty()) ParseToken(url, token, referer);
    if (token.IsEmpty()) set->SetProperty(L"ConnectWithRequestIdentity"_bstr, Variant(true));
    else {
        set->SetProperty(L"externalToken"_bstr, Variant(static_cast<const wchar_t*>(token)));
        if (!referer.IsEmpty()) set->SetProperty(L"externalReferer"_bstr, Variant(static_cast<const wchar_t*>(referer)));
    }
    return set.copyTo(properties);
}

HRESULT GetImageServerObject(IPropertySet* connection, const wchar_t* service, IName** name) {
    RETURN_IF_FAILED(answer(nullptr, name));
    const auto server = createObject<IServerConnectionName>(CLSID_ServerConnectionName);
    const auto object = createObject<IServerObjectName>(CLSID_ServerObjectName);
    if (!server || !object) return E_FAIL;
    RETURN_IF_FAILED(server->putref_ConnectionProperties(connection));
    object->putref_ConnectionName(server.get());
    object->put_ServiceName(BString(service));
    object->put_ServiceType(L"ImageServer"_bstr);
    ComPtr<IUnknown> serviceObject;
    object->Open(&serviceObject);
    if (!serviceObject) return ChainError(HRESULT(0x8004803D), IName::iid, L"");
    return query<IName>(object).copyTo(name);
}

HRESULT GetImageProcessingServerObject(IPropertySet* connection, const wchar_t* service, IName** name) {
    return GetImageServerObject(connection, service && *service ? service : L"System/RasterProcessing", name);
}

HRESULT GetImageProcessingServerObject(const wchar_t* server, const wchar_t* user, const wchar_t* password, const wchar_t* service,
                                       IName** name) {
    RETURN_IF_FAILED(answer(nullptr, name));
    if (!server || !*server) return E_INVALIDARG;
    ComPtr<IPropertySet> properties;
    if (FileSystemPath(server).GetExtension().CompareNoCase(L".ywh") == 0) {
        const auto manager = connectionManager();
        if (!manager) return E_FAIL;
        RETURN_IF_FAILED(manager->ReadConnectionFile(BString(server), &properties));
    } else {
        String url = String(server).Trim();
        if (!mentions(url, L"http://") && !mentions(url, L"https://")) url.Format(L"http://%s:6080/veltis/services", server);
        else if (!mentions(url, L"/veltis") && !mentions(url, L"/server")) url += L"/veltis/services";
        else if (!mentions(url, L"/services")) url += L"/services";
        RETURN_IF_FAILED(CreateServerConnectionProperties(url, user, password, &properties));
        properties->SetProperty(L"URL"_bstr, Variant(static_cast<const wchar_t*>(url)));
    }
    return GetImageProcessingServerObject(properties.get(), service, name);
}

HRESULT GetInServerConnection(IUnknown** connection) {
    if (!connection) return E_POINTER;
    const auto manager = connectionManager();
    ComPtr<IName> name;
    const HRESULT status = manager ? manager->get_HostingConnection(&name) : E_FAIL;
    if (name) return name->Open(connection);
    SetErrorInfo(0, nullptr);
    return FAILED(status) ? status : E_FAIL;
}

HRESULT GetYulkServiceConfiguration(String url, IJSONObject** configuration) {
    if (!configuration) return E_POINTER;
    if (!isOnlineImageServer(url)) return E_FAIL;
    for (const wchar_t* marker : {L"/veltis/rest/services", L"/veltis/services"}) {
        const int32_t at = url.Find(marker);
        if (at < 0) continue;
        const String administration = url.Left(at) + L"/veltis/rest/admin/services" + url.Mid(at + String(marker).Length());
        const auto request = createObject<IHttpRequest>(CLSID_HttpRequest);
        const auto parameters = createObject<IPropertySet>(CLSID_PropertySet);
        if (!request || !parameters) return E_FAIL;
        parameters->SetProperty(L"f"_bstr, Variant(L"json"));
        return request->Request(BString(administration), parameters.get(), configuration);
    }
    return E_FAIL;
}

HRESULT GetYulkServiceData(String url, BSTR* path) {
    if (!path) return E_POINTER;
    ComPtr<IJSONObject> configuration, properties;
    RETURN_IF_FAILED(GetYulkServiceConfiguration(url, &configuration));
    BString dataPath;
    VARIANT_BOOL found = VARIANT_FALSE;
    ComPtr<IDataset> dataset;
    const auto opener = createObject<IDatasetOpener>(CLSID_DatasetOpener);
    if (!configuration || FAILED(configuration->GetObject(L"properties"_bstr, &properties, &found)) || !properties
        || FAILED(properties->GetString(L"path"_bstr, &dataPath, &found)) || !found || !opener
        || opener->OpenDataset(Variant(static_cast<const wchar_t*>(dataPath)), &dataset) != S_OK)
        return E_FAIL;
    *path = dataPath.Detach();
    return S_OK;
}

}

}
