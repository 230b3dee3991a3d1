/*
 * Provides the server and portal objects of a process without a server, each registered under its
 * CLSID so that HxCreateInstance can create it. Name objects keep the text they are given but
 * cannot be opened, and the lookups of identities, tokens and extensions answer null through
 * answerNull. The working parts turn JSON into objects: ReadConnectionFile copies the members of a
 * JSON file into a property set, and HttpRequest fetches a URL and returns the parsed reply. Both
 * clear the output first and fill it only at the end, so a failure in between leaves null.
 */
#include "com/answer.h"
#include "objects/server/server.h"
#include <cpl_http.h>
#include <cstdlib>
#include <memory>
#include "com/factory.h"
#include "com/variant.h"
#include "halvex/text.h"
#include "objects/json/json.h"
#include "objects/property/propertySet.h"
#include "os/files.h"

inline namespace tessarin {

namespace {

// Checked before the buffer is allocated. It also keeps the length within the int32_t that Read
// takes.
constexpr int64_t LargestConnectionFile = 1 << 20;

// Checks all pointers before it writes to the first one. If GetToken gets a token pointer but a
// null referer, for example, it returns E_POINTER and leaves the token untouched. Otherwise every
// output becomes null and the given status is returned, which may be a success code such as
// S_FALSE.
template <class... Out> HRESULT answerNull(HRESULT status, Out**... out) {
    if (!(out && ...)) return E_POINTER;
    ((*out = nullptr), ...);
    return status;
}

class ServerConnectionManager final : public ComObject<ServerConnectionManager, IServerConnectionManager> {
public:
    // Collects the members in a local property set and hands it over after the last one, so the
    // caller gets either the whole file or nothing.
    HRESULT ReadConnectionFile(BSTR path, IPropertySet** properties) override {
        RETURN_IF_FAILED(answer(nullptr, properties));
        File file(path);
        if (!file.Open(1, 1, 0, 0, 0)) return DATASET_E_MISSING;
        const int64_t length = file.GetLength64();
        if (length > LargestConnectionFile) return E_FAIL;
        std::string text(size_t(length), 0);
        // Shortens the text to the bytes that were really read, so that no trailing zeros reach
        // the parser if Read returns less than the length.
        text.resize(size_t(file.Read(text.data(), int32_t(length))));

        ComPtr<IJSONObject> json;
        ComPtr<IPropertySet> result;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_JSONObject, json));
        RETURN_IF_FAILED(HxCreateInstance(CLSID_PropertySet, result));
        // Whatever code the parser fails with, callers see E_FAIL, as the interface promises.
        if (FAILED(json->Parse(BString(String816(text))))) return E_FAIL;
        int32_t count = 0;
        json->get_Count(&count);
        for (int32_t i = 0; i < count; ++i) {
            BString name;
            Variant value;
            RETURN_IF_FAILED(json->GetMember(i, &name, value.Out()));
            RETURN_IF_FAILED(result->SetProperty(name, value));
        }
        return result.copyTo(properties);
    }
    HRESULT get_HostingConnection(IName** name) override { return answerNull(E_FAIL, name); }
};

// The common part of both names. There is no server to connect to.
template <class Self, class Interface> class ServerName : public ComObject<Self, Interface> {
public:
    HRESULT put_NameString(BSTR newText) override { text = newText; return S_OK; }
    HRESULT get_NameString(BSTR* out) override { return answer(text, out); }
    HRESULT Open(IUnknown** object) override { return answerNull(E_FAIL, object); }
private:
    String text;
};

class ServerConnectionName final : public ServerName<ServerConnectionName, IServerConnectionName> {
public:
    HRESULT putref_ConnectionProperties(IPropertySet* newProperties) override { properties = newProperties; return S_OK; }
private:
    ComPtr<IPropertySet> properties;
};

class ServerObjectName final : public ServerName<ServerObjectName, IServerObjectName> {
public:
    HRESULT putref_ConnectionName(IName* name) override { connection = name; return S_OK; }
    HRESULT put_ServiceName(BSTR newName) override { service = newName; return S_OK; }
    HRESULT put_ServiceType(BSTR newType) override { type = newType; return S_OK; }
private:
    ComPtr<IName> connection;
    String service, type;
};

class PortalIdentity final : public ComObject<PortalIdentity, IPortalIdentity> {
public:
    HRESULT get_Identity(BSTR* text) override { return answerNull(S_FALSE, text); }
};

class TokenProvider final : public ComObject<TokenProvider, ITokenProvider> {
public:
    HRESULT GetToken(BSTR, BSTR* token, BSTR* referer) override { return answerNull(S_FALSE, token, referer); }
};

class EnvironmentManager final : public ComObject<EnvironmentManager, IEnvironmentManager> {
public:
    HRESULT FindExtension(IUID*, IUnknown** found) override { return answerNull(E_FAIL, found); }
};

class DeepLearningSettings final : public ComObject<DeepLearningSettings, IDeepLearningSettings> {
public:
    // Reads the environment at each call and caches nothing. An unset variable and an empty one
    // give the same empty string with S_OK, so callers have to check the text, not the status. The
    // caller owns the returned string.
    HRESULT get_ModelsFolder(BSTR* folder) override {
        if (!folder) return E_POINTER;
        const char* path = std::getenv("NORV_MODELS");
        *folder = String816(path ? path : "").ToBSTR();
        return S_OK;
    }
};

class HttpRequest final : public ComObject<HttpRequest, IHttpRequest> {
public:
    HRESULT Request(BSTR url, IPropertySet* parameters, IJSONObject** reply) override {
        RETURN_IF_FAILED(answer(nullptr, reply));
        String address = url;
        if (!address.BeginsWithNoCase(L"http://") && !address.BeginsWithNoCase(L"https://")) return E_INVALIDARG;
        if (parameters) RETURN_IF_FAILED(appendQuery(parameters, address));

        const char* const options[]{"TIMEOUT=30", nullptr};
        // The deleter frees the result on every return below. The reply text is only a view into
        // its buffer, so the result has to live until Parse is done.
        const std::unique_ptr<CPLHTTPResult, decltype(&CPLHTTPDestroyResult)> result(CPLHTTPFetch(address.ToUtf8().c_str(),
                                                                                                  const_cast<char**>(options)),
                                                                                     CPLHTTPDestroyResult);
        // A transfer error, an error message from the library and a reply without a body all count
        // as no response.
        if (!result || result->nStatus != 0 || result->pszErrBuf || !result->pabyData) return E_FAIL;
        ComPtr<IJSONObject> json;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_JSONObject, json));
        const std::string_view text(reinterpret_cast<const char*>(result->pabyData), size_t(result->nDataLen));
        return SUCCEEDED(json->Parse(BString(String816(text)))) ? json.copyTo(reply) : E_FAIL;
    }

private:
    static HRESULT appendQuery(IPropertySet* parameters, String& address) {
        Variant names, values;
        RETURN_IF_FAILED(parameters->GetAllProperties(names.Out(), values.Out()));
        // Stays -1 if there is no array of names, so the loop does not run and the address keeps
        // its form.
        int32_t last = -1;
        if (names.Array()) SafeArrayGetUBound(names.Array(), 1, &last);
        for (int32_t i = 0; i <= last; ++i) {
            BString name;
            Variant value;
            RETURN_IF_FAILED(SafeArrayGetElement(names.Array(), &i, &name));
            RETURN_IF_FAILED(SafeArrayGetElement(values.Array(), &i, value.Out()));
            // Looks for the question mark anew each time: the first parameter adds it unless the
            // URL already has a query, and later ones follow with an ampersand.
            address += address.Find(L'?') < 0 ? L'?' : L'&';
            address += UTF8Util::UrlEncodeValue(name) + L"=" + UTF8Util::UrlEncodeValue(value.Text());
        }
        return S_OK;
    }
};

const RegisterClass<ServerConnectionManager> connectionManager{CLSID_ServerConnectionManager, L"ServerConnectionManager"};
const RegisterClass<ServerConnectionName> connectionName{CLSID_ServerConnectionName, L"ServerConnectionName"};
const RegisterClass<ServerObjectName> objectName{CLSID_ServerObjectName, L"ServerObjectName"};
const RegisterClass<PortalIdentity> portalIdentity{CLSID_PortalIdentity, L"PortalIdentity"};
const RegisterClass<TokenProvider> tokenProvider{CLSID_TokenProvider, L"TokenProvider"};
const RegisterClass<EnvironmentManager> environmentManager{CLSID_EnvironmentManager, L"EnvironmentManager"};
const RegisterClass<HttpRequest> httpRequest{CLSID_HttpRequest, L"HttpRequest"};
const RegisterClass<DeepLearningSettings> deepLearningSettings{CLSID_DeepLearningSettings, L"DeepLearningSettings"};

}

}
