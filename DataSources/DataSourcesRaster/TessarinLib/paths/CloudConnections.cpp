/*
 * Opens the store behind a cloud path, translates paths between two notations, picks signature
 * parameters out of a URL, and turns a connection description into storage options. The functions
 * are independent of each other and share just the small JSON and text helpers at the top. Those
 * helpers treat a failed read like a missing entry, so errors in a description appear as absent
 * values. RemapCloudStoreInfo changes the description it is given, in steps, so a failure midway
 * can leave part of the result in it.
 */
#include "paths/CloudConnections.h"
#include "paths/CloudRecognition.h"
#include "paths/PathGrammar.h"

inline namespace tessarin {

namespace {

// A missing entry and an empty string look the same to the caller, and both are treated as "not
// set".
String textOf(IJSONObject* json, const wchar_t* name) {
    BString value;
    VARIANT_BOOL found = VARIANT_FALSE;
    return SUCCEEDED(json->GetString(BString(name), &value, &found)) && found ? String(value) : String();
}

// Unlike textOf, this is also true for an entry that is empty or no text, so even an empty option
// takes precedence over a derived one.
bool has(IJSONObject* json, const wchar_t* name) {
    VARIANT_BOOL exists = VARIANT_FALSE;
    return SUCCEEDED(json->Exists(BString(name), &exists)) && exists;
}

bool isOneOf(const wchar_t* text, std::initializer_list<const wchar_t*> names) {
    for (const wchar_t* name : names)
        if (CompareNoCase(text, name) == 0) return true;
    return false;
}

// The Azure and Google names must match as a whole, apart from case: "AzureDataLake" does not
// serve "az".
bool serves(const String& provider, const String& protocol) {
    return (provider.CompareNoCase(L"azure") == 0 && protocol.CompareNoCase(L"az") == 0)
           || (provider.CompareNoCase(L"google") == 0 && protocol.CompareNoCase(L"gs") == 0)
           || (RasterUtil::IsS3CompatibleProvider(provider) && protocol.CompareNoCase(L"s3") == 0);
}

ComPtr<IJSONObject> connectionOf(IJSONObject* description) {  // as an object or as a string
    Variant value;
    VARIANT_BOOL found = VARIANT_FALSE;
    if (FAILED(description->GetValue(L"connectionString"_bstr, &value, &found)) || !found) return nullptr;
    if (!value.IsText()) return query<IJSONObject>(value.Object());
    const auto json = createObject<IJSONObject>(CLSID_JSONObject);
    // Text that is not valid JSON counts as no connection at all.
    return json && SUCCEEDED(json->Parse(value.bstrVal)) ? json : nullptr;
}

}

namespace RasterUtil {

HRESULT GetCloudStorage(const wchar_t* path, IRasterCloudStorage** storage, BSTR* objectPath, BSTR* connectionPath) {
    if (!path) return E_INVALIDARG;
    if (!storage || !objectPath) return E_POINTER;
    if (!IsCloudStorage(path)) return E_FAIL;
    const auto connector = createObject<ICloudStoreConnector>(CLSID_CloudStoreConnector);
    if (!connector) return E_FAIL;
    const bool isMRF = IsMRFString(path);
    // For an MRF string, the source named inside it is opened, not the string itself.
    const HRESULT status = connector->Open(BString(isMRF ? ExtractSourceFromMRF(path) : String(path)), 0);
    RETURN_IF_FAILED(status);
    ComPtr<IUnknown> object;
    RETURN_IF_FAILED(connector->get_Storage(&object));
    const auto store = query<IRasterCloudStorage>(object);
    if (!store) return E_FAIL;
    // With an MRF string, objectPath and connectionPath are left untouched, so the caller should
    // initialize them.
    if (!isMRF) {
        // The object path is joined in the order part 2, root, part 1, part 3, not by number.
        BString part1, part2, part3, root;
        connector->get_Part1(&part1);
        connector->get_Part2(&part2);
        connector->get_Part3(&part3);
        store->get_Root(&root);
        *objectPath = (String(part2) + root + part1 + part3).ToBSTR();
        connector->get_ConnectionPath(connectionPath);
    }
    // Handed over last, so the caller gets no store if an earlier step failed.
    store.copyTo(storage);
    // Open may have succeeded with a code other than S_OK, which is passed on except for MRF
    // strings.
    return isMRF ? S_OK : status;
}

BSTR GetCloudStorePathFromVsiPath(const wchar_t* path, ComPtr<IJSONArray> connections) {
    const String text(path);
    int32_t count = 0;
    if (!connections || FAILED(connections->get_Count(&count)) || !text.BeginsWithNoCase(L"/vsi")) return nullptr;
    // The search starts behind "/vsi". In "/vsis3/bucket/a.tif" the slashes are at 6 and 13, so
    // the protocol is the 2 characters from 4, "s3", and the rest from 13 is "/a.tif".
    const int32_t first = text.Find(L'/', 4), second = first < 0 ? -1 : text.Find(L'/', first + 1);
    // Rejects a missing protocol ("/vsi/bucket/a.tif"), an empty bucket ("/vsis3//a.tif") and a
    // path with nothing behind the bucket.
    if (first <= 4 || second <= first + 1) return nullptr;
    const String protocol = text.Mid(4, first - 4);
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IJSONObject> connection;
        VARIANT_BOOL found = VARIANT_FALSE;
        // An unreadable connection, or one without provider or server path, ends the search
        // instead of being skipped, even if a later one would fit. The order of the array
        // therefore matters.
        if (FAILED(connections->GetObject(i, &connection, &found)) || !connection) return nullptr;
        const String provider = textOf(connection.get(), L"provider"), server = textOf(connection.get(), L"serverPath");
        if (provider.IsEmpty() || server.IsEmpty()) return nullptr;
        // The bucket is dropped without being compared to the connection; the server path takes
        // its place.
        if (serves(provider, protocol)) return (server + text.Mid(second)).ToBSTR();
    }
    return nullptr;
}

String GetSAS(const wchar_t* url) {
    const String text(url);
    String signature(L"");
    // Without a question mark Find gives -1, so the text is read from position 0: a bare parameter
    // list works as well as a whole URL.
    for (const String& item : DelimitedList(text.Mid(text.Find(L'?') + 1), L"&", true)) {
        // An item must consist of exactly a name and a value, and the name must be in the list.
        // "?sv=1&x=2&sig=3" gives "sv=1&sig=3": order and spelling of the kept items do not
        // change.
        const DelimitedList parts(item, L"=", true);
        if (parts.Count() != 2 || !isOneOf(parts.Item(0), {L"sv",    L"sr",  L"st",   L"se",   L"sp",   L"sip",   L"spr",   L"skoid",
                                                           L"sktid", L"skt", L"ske",  L"sks",  L"skv",  L"saoid", L"suoid", L"scid",
                                                           L"sdd",   L"sig", L"rscc", L"rscd", L"rsce", L"rscl",  L"rsct"}))
            continue;
        if (!signature.IsEmpty()) signature += L'&';
        signature += item;
    }
    return signature;
}

HRESULT RemapCloudStoreInfo(const wchar_t* provider, IJSONObject* description) {
    if (!provider || !description) return HRESULT(0x80040308);
    const auto connection = connectionOf(description);
    if (!connection) return E_FAIL;
    const bool isS3 = IsS3CompatibleProvider(provider), isAlibaba = isOneOf(provider, {L"Alibaba"}),
               isAzure = isOneOf(provider, {L"Azure", L"AzureDataLake"});
    String endpoint = textOf(connection.get(), L"regionEndpointUrl");
    if (endpoint.IsEmpty()) {
        const String account = isAzure ? textOf(connection.get(), L"accountEndpoint") : String();
        // With neither an endpoint nor an account there is nothing to convert, and the description
        // stays as it is.
        if (account.IsEmpty()) return S_OK;
        // The prefix selects the service of the account: the account "x" becomes "blob.x" for
        // Azure and "dfs.x" for AzureDataLake.
        endpoint = (isOneOf(provider, {L"Azure"}) ? L"blob." : L"dfs.") + account;
    }
    // Other providers get the endpoint unchanged, including its scheme, and no options.
    if (!isS3 && !isAlibaba && !isAzure) {
        RETURN_IF_FAILED(description->PutString(L"endpoint"_bstr, BString(endpoint)));
        return S_OK;
    }
    String hosting = textOf(connection.get(), L"virtualHosting"), protocol = textOf(connection.get(), L"defaultEndpointsProtocol");
    String storageClass = isAlibaba ? String() : textOf(connection.get(), L"storageClass");
    for (const wchar_t* scheme : {L"https", L"http"}) {
        const String start = String(scheme) + L"://";
        if (!endpoint.BeginsWithNoCase(start)) continue;
        endpoint = endpoint.Mid(start.Length());
        protocol = scheme;
        break;
    }
    RETURN_IF_FAILED(description->PutString(L"endpoint"_bstr, BString(endpoint)));
    bool isPlain = protocol.CompareNoCase(L"http") == 0;
    // Returns before the options are looked up, so that no empty "options" object is added.
    if (!isPlain && hosting.IsEmpty() && storageClass.IsEmpty()) return S_OK;

    ComPtr<IJSONObject> options;
    VARIANT_BOOL found = VARIANT_FALSE;
    // The result is not needed: if there are no options yet, the pointer stays null and a new
    // object is added.
    description->GetObject(L"options"_bstr, &options, &found);
    if (!options) RETURN_IF_FAILED(description->AddNewObject(L"options"_bstr, &options));
    const auto hasAny = [&](std::initializer_list<const wchar_t*> names) {  // existing options take precedence
        for (const wchar_t* name : names)
            if (has(options.get(), name)) return true;
        return false;
    };
    // A key of another provider counts too, not just the one that would be written below.
    if (hasAny({L"AWS_HTTPS", L"OSS_HTTPS", L"CPL_AZURE_USE_HTTPS"})) isPlain = false;
    if (hasAny({L"AWS_VIRTUAL_HOSTING", L"OSS_VIRTUAL_HOSTING"})) hosting.Clear();
    if (hasAny({L"x-amz-storage-class", L"x-ms-access-tier"})) storageClass.Clear();
    const auto put = [&](const wchar_t* name, const wchar_t* value) { return options->PutString(BString(name), BString(value)); };
    // Only the departure from https is written; for https no option is added.
    if (isPlain) RETURN_IF_FAILED(put(isS3 ? L"AWS_HTTPS" : isAlibaba ? L"OSS_HTTPS" : L"CPL_AZURE_USE_HTTPS", L"NO"));
    if (!hosting.IsEmpty() && !isAzure) RETURN_IF_FAILED(put(isS3 ? L"AWS_VIRTUAL_HOSTING" : L"OSS_VIRTUAL_HOSTING", hosting));
    // Alibaba's storage class was left empty above and other providers have returned, so whatever
    // is not S3 here is Azure.
    if (!storageClass.IsEmpty()) RETURN_IF_FAILED(put(isS3 ? L"x-amz-storage-class" : L"x-ms-access-tier", storageClass));
    return S_OK;
}

}

}
