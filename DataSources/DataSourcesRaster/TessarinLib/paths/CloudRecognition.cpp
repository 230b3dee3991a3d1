#include "paths/CloudRecognition.h"
#include <cwchar>
#include "paths/CloudConnections.h"
#include "paths/PathGrammar.h"

inline namespace tessarin {

namespace {

bool begins(const String& text, const wchar_t* start) { return text.BeginsWithNoCase(start); }
bool holds(const String& text, const wchar_t* part) { return text.FindNoCase(part) > 0; }  // after the start
bool isWebAddress(const String& text) { return begins(text, L"http://") || begins(text, L"https://"); }

bool isInStore(const wchar_t* path) {
    const auto classifier = createObject<ICloudPathClassifier>(CLSID_CloudPathClassifier);
    return classifier && classifier->Test(BString(path), nullptr) == S_OK;
}

bool isCloudAddress(const String& url) {
    if (holds(url, L"/veltis/services/") || holds(url, L"/veltis/rest/services/")) return false;
    for (const wchar_t* host : {L".amazonaws.com", L".core.windows.net", L".core.usgovcloudapi.net", L".core.chinacloudapi.cn",
                                L".core.cloudapi.de", L"storage.googleapis.com", L".aliyuncs.com", L"/webhdfs/v1/"})
        if (holds(url, host)) return true;
    if (holds(url, L"veltis-object-store") && RasterUtil::IsKestrelon()) return true;
    return isInStore(url);
}

// True if nothing in the path could refer to a store. This quick test is sufficient for nearly every path.
bool isPlainFile(const wchar_t* path) {
    if (*path == L'<' || (*path == L'/' && (wcsncmp(path, L"/vsi", 4) == 0 || LowerCase(path[1]) == L'c'))) return false;
    for (const wchar_t* at = path; *at; ++at)
        if ((*at == L':' && at != path + 1) || (*at == L'.' && LowerCase(at[1]) == L'y')) return false;
    return true;
}

}

namespace RasterUtil {

bool IsCloudStorage(const wchar_t* path) {
    if (!path || !*path || isPlainFile(path)) return false;
    const String text(path);
    if (begins(text, L"/cloudStores/")) return true;
    if (isWebAddress(text)) return isCloudAddress(text);
    String file = IsMRFString(path) ? ExtractSourceFromMRF(path) : text;
    if (IsSubDataset(file)) file = ExtractFileName(file);
    if (IsChainedDataset(file)) file = ExtractFileName(file);
    if (file.Left(4) == L"/vsi" && file.Left(7) != L"/vsimem") return isInStore(file);
    const int32_t connection = file.FindNoCase(L".ywq");
    return connection > 0 && FileExists(file.Left(connection + 4));
}

bool IsCloudVRK(const wchar_t* path, bool probe) {
    if (!path || IsMRFString(path)) return false;
    ComPtr<IRasterCloudStorage> storage;
    BString object;
    if (FAILED(GetCloudStorage(path, &storage, &object)) || !storage) return false;
    const String extension = FileSystemPath(path).GetExtension();
    if (!extension.IsEmpty()) return extension.CompareNoCase(L".vrk") == 0;
    if (!probe && !IsCloudDeepCrawl(path)) return false;
    VARIANT_BOOL exists = VARIANT_FALSE;
    return storage->FileExists(BString(String(object) + L"/conf.json"), &exists) == S_OK && exists;
}

bool IsCloudDeepCrawl(const wchar_t* path) {
    ComPtr<IRasterCloudStorage> storage;
    ComPtr<IJSONObject> description, options;
    BString object, value;
    VARIANT_BOOL found = VARIANT_FALSE;
    if (!path || FAILED(GetCloudStorage(path, &storage, &object)) || !storage || FAILED(storage->get_ConnectionDescription(&description))
        || !description || FAILED(description->GetObject(L"options"_bstr, &options, &found)) || !options
        || FAILED(options->GetString(L"VLT_DEEP_CRAWL"_bstr, &value, &found)) || !found || value.IsEmpty())
        return false;
    for (const wchar_t* no : {L"NO", L"FALSE", L"OFF", L"0"})
        if (CompareNoCase(value, no) == 0) return false;
    return true;
}

bool IsS3CompatibleProvider(const wchar_t* provider) {
    for (const wchar_t* name : {L"Amazon", L"Huawei", L"MinIO", L"Ozone"})
        if (provider && CompareNoCase(provider, name) == 0) return true;
    return false;
}

bool InsideRasterStore(const wchar_t* path) {
    const String text(path);
    if (text.FindNoCase(L".quv") >= 0 || text.FindNoCase(L".ywd") >= 0 || text.IsEmpty() || text[0] == L'$' || text[0] == L'%'
        || text[0] == L'/' || isWebAddress(text) || !PathIsRelativeW(path))
        return false;
    int32_t cut = text.Find(L'/');
    if (cut < 0) cut = text.Find(L'\\');
    const String first = cut < 0 ? text : text.Left(cut);
    if (first.CompareNoCase(L"in_memory") == 0 || first.CompareNoCase(L"memory") == 0) return false;
    VARIANT_BOOL isMemory = VARIANT_FALSE;
    const auto factory = createObject<IWorkspaceFactory>(CLSID_InMemoryWorkspaceFactory);
    return !(factory && SUCCEEDED(factory->IsWorkspace(BString(first), &isMemory)) && isMemory == VARIANT_TRUE);
}

bool ParseToken(const wchar_t* url, BString& token, BString& referer) {
    const String text(url);
    for (const String& item : DelimitedList(text.Mid(text.Find(L'?') + 1), L"&", true)) {
        const DelimitedList parts(item, L"=", true);
        if (parts.Count() != 2) continue;
        const String value = item.Mid(item.Find(L'=') + 1);  // may end in "="
        if (parts.Item(0).CompareNoCase(L"token") == 0) token = BString(value);
        else if (parts.Item(0).CompareNoCase(L"referer") == 0) referer = BString(value);
    }
    return !token.IsEmpty() || !referer.IsEmpty();
}

bool RemoveToken(String& url) {
    const int32_t start = url.FindNoCase(L"&referer=");
    if (start <= 0) return false;
    const int32_t end = url.Find(L'&', start + 8);
    url = end < 0 ? url.Left(start) : url.Left(start) + url.Mid(end);
    return true;
}

bool IsKestrelon() {
    const auto manager = createObject<IServerConnectionManager>(CLSID_ServerConnectionManager);
    ComPtr<IName> name;
    ComPtr<IUnknown> server;
    VARIANT_BOOL answer = VARIANT_FALSE;
    if (!manager || FAILED(manager->get_HostingConnection(&name)) || !name || FAILED(name->Open(&server))) return false;
    const auto edition = query<IServerEdition>(server);
    return edition && SUCCEEDED(edition->get_IsKestrelon(&answer)) && answer;
}

HRESULT ParseObjectStore(const wchar_t* path, BSTR* store, BSTR* remainder) {
    if (!path || !*path) return E_INVALIDARG;
    if (!store) return E_POINTER;
    String text(path);
    text.Replace(L'\\', L'/');
    if (text[0] == L'/') text = text.Mid(1);
    const int32_t slash = text.Find(L'/');
    if (remainder) *remainder = (slash > 0 ? text.Mid(slash) : String(L"")).ToBSTR();
    *store = (slash > 0 ? text.Left(slash) : text).ToBSTR();
    return S_OK;
}

}

}
